#pragma once

#include <algorithm>

#include "persistent/ZorAutoBaseThreadContext.h"
#include "persistent/ZorPersistentCellFactory.h"
#include "topology/ZorBody.h"

class ZorPersistentEdge;
class ZorQelOutput;

// Components from 0 to 15.
struct ZorAutoBaseColor {
  int Red = 0, Green = 0, Blue = 0, Alpha = 0;
};

// An identity above bodies. It stands in each persistent body as none, one or several cells, its pieces, each with a side:
// whether the piece runs with the persistent cell (+1) or against it (-1). It outlives the bodies that it was made on.
//
// Where nobody has told what stands for it, it is represented by those of its pieces elsewhere that the body holds too: cells
// that an operator leaves alone are the same in its result.
//
// Contexts say in which geometry factory the body is asked for; null is as good as the body's own.
class ZorPlatformAPI ZorPersistentCell : public ZorOwnedByPersistentCellFactory {
 public:
  ~ZorPersistentCell() override;
  int GetDimension() const { return _Dimension; }
  ZorPersistentVertex* CastToVertex();  // null when it is something else
  ZorPersistentEdge* CastToEdge();
  ZorPersistentFace* CastToFace();

  // Both outputs are filled anew.
  void GetRepresentationInContainer(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                    ZorListPtr<ZorCell>& oCells, ZorRawCollint* oSides = nullptr) const;
  // In the place of all that stood for it there. Null takes it out.
  void SetRepresentationInContainer(const ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioBody, ZorCell* iCell,
                                    int iSide = 1, const void* = nullptr);
  void CopyRepresentation(const ZorPersistentBody* iFrom, ZorPersistentBody* ioTo);  // the pieces that both bodies hold
  void InvertRepresentationInContainer(const ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioBody);

  // The oldest body that it stands in and that is still there, and its first piece there.
  ZorPersistentBody* GetDefaultContainer() const;
  ZorCell* GetCellRepresentation(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody = nullptr,
                                 int* oSide = nullptr) const;

  const ZorListPtr<ZorPersistentCell>& GetChildren() const { return _Children; }  // of a union
  void SetColor(const ZorAutoBaseColor& iColor) { _Color = iColor; }
  const ZorAutoBaseColor& GetColor() const { return _Color; }

  static ZorPersistentCell* GetUniquePersistentCellFromZorCell(ZorPersistentCellFactory* iFactory, ZorCell* iCell,
                                                               int iMakesOne = 1);
  static ZorListPtr<ZorPersistentCell> GetPersistentCellListFromZorCell(const ZorPersistentCellFactory* iFactory,
                                                                        const ZorCell* iCell);
  // What stands for them in the body, each cell once.
  static ZorListPtr<ZorCell> GetListPOfPersistentCellsRepresentation(const ZorAutoBaseThreadContext* iContext,
                                                                     const ZorPersistentBody* iBody,
                                                                     const ZorListPtr<ZorPersistentCell>& iCells);

 protected:
  friend class ZorPersistentCellFactory;
  friend class ZorPersistentBody;
  friend class ZorPersistentCellsJournal;
  ZorPersistentCell(ZorPersistentCellFactory& iFactory, int iDimension);

  struct Piece {
    ZorHandle<ZorCell> Cell;
    short Side = 1;
  };
  using Pieces = std::vector<Piece>;
  struct Representation {
    ZorPersistentBody* Container;  // null: wherever the cell stands
    Pieces Cells;
  };
  Pieces FindPieces(const ZorPersistentBody* iBody) const;
  const Pieces* FindToldPieces(const ZorPersistentBody* iBody) const;
  void SetPieces(ZorPersistentBody* ioBody, Pieces iPieces);  // none takes it out of the body
  void AddPieces(ZorPersistentBody* ioBody, const Pieces& iPieces);

 private:
  void Forget(const ZorCell* iCell);

  std::vector<Representation> _Representations;  // the oldest first
  ZorListPtr<ZorPersistentCell> _Children;
  ZorListPtr<ZorPersistentCell> _Unions;  // whose child it is
  ZorAutoBaseColor _Color;
  int _Dimension;
};

class ZorPlatformAPI ZorPersistentVertex : public ZorPersistentCell {
 public:
  ZorVertex* GetVertexRepresentation(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody = nullptr) const;

 private:
  friend class ZorPersistentCellFactory;
  explicit ZorPersistentVertex(ZorPersistentCellFactory& iFactory) : ZorPersistentCell(iFactory, 0) {}
};

class ZorPlatformAPI ZorPersistentEdge : public ZorPersistentCell {
 public:
  ZorEdge* GetEdgeRepresentation(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody = nullptr,
                                 int* oSide = nullptr) const;
  void GetEdgeRepresentationInContainer(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                        ZorListPtr<ZorEdge>& oEdges, ZorRawCollint* oSides = nullptr) const;
  static ZorPersistentEdge* GetUniquePersistentEdgeFromZorEdge(ZorPersistentCellFactory* iFactory, ZorEdge* iEdge,
                                                               int iMakesOne = 1);

 private:
  friend class ZorPersistentCellFactory;
  explicit ZorPersistentEdge(ZorPersistentCellFactory& iFactory) : ZorPersistentCell(iFactory, 1) {}
};

class ZorPlatformAPI ZorPersistentFace : public ZorPersistentCell {
 public:
  ZorFace* GetFaceRepresentation(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody = nullptr,
                                 int* oSide = nullptr) const;
  void GetFaceRepresentationInContainer(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                        ZorListPtr<ZorFace>& oFaces, ZorRawCollint* oSides = nullptr) const;
  static ZorPersistentFace* GetUniquePersistentFaceFromZorFace(ZorPersistentCellFactory* iFactory, ZorFace* iFace,
                                                               int iMakesOne = 1);
  static ZorPersistentFace* GetPersistentFaceFromZorFace(ZorPersistentCellFactory* iFactory, ZorFace* iFace) {
    return GetUniquePersistentFaceFromZorFace(iFactory, iFace, 0);
  }
  static ZorListPtr<ZorPersistentFace> GetPersistentFaceListFromZorFace(const ZorPersistentCellFactory* iFactory,
                                                                        const ZorFace* iFace);
  // One for each face, made on demand; each once.
  static ZorListPtr<ZorPersistentFace> GetPersistentFaces(ZorPersistentCellFactory* iFactory, const ZorListPtr<ZorFace>& iFaces);
  static ZorListPtr<ZorFace> GetListPOfPersistentFacesRepresentation(const ZorAutoBaseThreadContext* iContext,
                                                                     const ZorPersistentBody* iBody,
                                                                     const ZorListPtr<ZorPersistentFace>& iFaces);

 private:
  friend class ZorPersistentCellFactory;
  explicit ZorPersistentFace(ZorPersistentCellFactory& iFactory) : ZorPersistentCell(iFactory, 2) {}
};

// Faces that belong together, each with its side. It lives above bodies as they do.
class ZorPlatformAPI ZorPersistentShell : public ZorOwnedByPersistentCellFactory {
 public:
  const ZorListPtr<ZorPersistentFace>& GetPersistentFaces(ZorRawCollint* oSides = nullptr) const;
  bool Contains(const ZorPersistentCell* iFace) const { return std::ranges::find(_Faces, iFace) != _Faces.end(); }
  void SetColor(const ZorAutoBaseColor& iColor);  // and its faces
  const ZorAutoBaseColor& GetColor() const { return _Color; }
  void Dump(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody, ZorQelOutput& ioOutput) const;

 private:
  friend class ZorPersistentCellFactory;
  ZorPersistentShell(ZorPersistentCellFactory& iFactory, const ZorListPtr<ZorPersistentFace>& iFaces,
                     const ZorRawCollint& iSides);
  ZorListPtr<ZorPersistentFace> _Faces;
  ZorRawCollint _Sides;  // 0: as the face stands in the body
  ZorAutoBaseColor _Color;
};

using ZorListPtrZorPersistentCell = ZorListPtr<ZorPersistentCell>;
using ZorListPtrZorPersistentVertex = ZorListPtr<ZorPersistentVertex>;
using ZorListPtrZorPersistentEdge = ZorListPtr<ZorPersistentEdge>;
using ZorListPtrZorPersistentFace = ZorListPtr<ZorPersistentFace>;
using ZorListPtrZorPersistentShell = ZorListPtr<ZorPersistentShell>;
