#pragma once

#include "AutoBase/ZorAutoBaseCollidablePolyhedron.h"
#include "persistent/ZorPersistentBody.h"

class ZorAutoBasePolyLine;
class ZorAutoDraftPolyLineSupport;
class ZorAutoFilletPolyLineSupport;
class ZorAutoTool;

// A region of the shell under treatment: faces on which poly-lines lie. Each operation derives its own and numbers them by their
// place in the shell's list, from 1.
class ZorBrindleTested ZorAutoBasePolyLineSupport : public ZorOracleObject {
 public:
  ZorAutoBasePolyLineSupport(ZorTopOracle* iOracle, ZorPersistentBody* iBody, ZorShell* iShell);
  ZorAutoBasePolyLineSupport(const ZorAutoBasePolyLineSupport&) = delete;
  ZorAutoBasePolyLineSupport& operator=(const ZorAutoBasePolyLineSupport&) = delete;
  ~ZorAutoBasePolyLineSupport() override;
  const char* GetClassNameW() const override;
  // Once. A region that is not manifold attaches an error to the oracle. The tool is for kinds that look for more; their answer
  // tells whether they found it.
  virtual bool SetFaces(const ZorListPtrZorPersistentFace& iFaces, ZorAutoTool* iTool = nullptr);
  virtual ZorAutoFilletPolyLineSupport* AsFilletSupport();
  virtual ZorAutoDraftPolyLineSupport* AsDraftSupport();
  virtual int GetNbConfrontationSides();

  // The one that the face's attribute names; a face without is a null notice.
  static ZorAutoBasePolyLineSupport* GetFromFace(const ZorFace* iFace);

  int GetNumber() const { return _Number; }  // 0 until it has one
  void SetNumber(int iNumber) { _Number = iNumber; }
  void SetMarked(bool iIs) { _Marked = iIs; }
  bool IsMarked() const { return _Marked; }
  ZorPersistentBody* GetPersistentBody() const { return _Body; }
  ZorShell* GetShell() const { return _Shell; }
  const ZorListPtrZorPersistentFace& GetFaces() const { return _Faces; }
  void GetPersistentFaces(ZorListPtrZorPersistentCell& oFaces) const { oFaces = _Faces; }

  const ZorListPtrZorEdge& GetBorderEdges() const { return _BorderEdges; }          // with one face of the region
  const ZorListPtrZorEdge& GetFreeBorderEdges() const { return _FreeBorderEdges; }  // and no other one of the shell
  bool HasFreeBorder() const { return _FreeBorderEdges.Size() > 0; }
  void GetFreeBorderFaces(ZorListPtrZorFace& oFaces) const;
  bool HasInnerSharpEdges() const { return _InnerSharpEdges.Size() > 0; }
  void GetInnerSharpEdges(ZorListPtrZorEdge& ioEdges) const { ioEdges.Append(_InnerSharpEdges); }
  // With the vertices where they end.
  void GetCommonBorderEdges(const ZorAutoBasePolyLineSupport* iOther, ZorListPtrZorEdge& oEdges,
                            ZorListPtrZorVertex* oVertices = nullptr) const;
  bool HasUniformBorderSharpness() const;  // some border edges have two faces, and all of them the same convexity

  void AddPolyLine(ZorAutoBasePolyLine* iPolyLine) { _PolyLines.Append(iPolyLine); }
  void RemovePolyLine(ZorAutoBasePolyLine* iPolyLine) { _PolyLines.Remove(iPolyLine); }
  const ZorListPtr<ZorAutoBasePolyLine>& GetPolyLines() const { return _PolyLines; }

  // A skin on the same faces, as they stand in the persistent body; the caller's.
  ZorBody* CreateBody(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody) const;
  ZorBody* GetBody(ZorAutoBaseThreadContext* iContext);  // the same, kept for each factory
  void ReleaseBodies();
  ZorPersistentBody* GetPersistentExtractBody();
  double GetArea();  // -1 without a body

  // What the neighbours' probes are tested against.
  ZorAutoBaseCollidablePolyhedron* GetPolyhedronInGrid() const { return _PolyhedronInGrid.get(); }
  void SetPolyhedronInGrid(std::unique_ptr<ZorAutoBaseCollidablePolyhedron> iPolyhedron) {
    _PolyhedronInGrid = std::move(iPolyhedron);
  }
  void DeletePolyhedronInGrid() { _PolyhedronInGrid.reset(); }

 private:
  void ComputeEdges();

  struct CachedBody {
    ZorHandle<ZorGeoFactory> Factory;
    ZorTemporary<ZorBody> Body;
  };
  bool _Marked = false;
  ZorListPtrZorPersistentFace _Faces;
  ZorListPtrZorEdge _BorderEdges, _FreeBorderEdges, _InnerSharpEdges;
  std::vector<ZorHandle<ZorEdge>> _HeldEdges;  // all of these
  ZorListPtr<ZorAutoBasePolyLine> _PolyLines;
  ZorPersistentBody* _Body;
  ZorHandle<ZorShell> _Shell;
  int _Number = 0;
  std::vector<CachedBody> _Bodies;
  ZorPersistentBody* _ExtractBody = nullptr;
  double _Area = -1;
  std::unique_ptr<ZorAutoBaseCollidablePolyhedron> _PolyhedronInGrid;
};
using ZorListPtrZorAutoBasePolyLineSupport = ZorListPtr<ZorAutoBasePolyLineSupport>;

// The supports of a shell. It may own them.
class ZorBrindleTested ZorAutoBasePolyLineSupportSet : public ZorOracleObject {
 public:
  ZorAutoBasePolyLineSupportSet(ZorTopOracle* iOracle, bool iOwnsSupports)
      : ZorOracleObject(iOracle), _OwnsSupports(iOwnsSupports) {}
  ZorAutoBasePolyLineSupportSet(const ZorAutoBasePolyLineSupportSet&) = delete;
  ZorAutoBasePolyLineSupportSet& operator=(const ZorAutoBasePolyLineSupportSet&) = delete;
  ~ZorAutoBasePolyLineSupportSet() override;
  const ZorListPtrZorAutoBasePolyLineSupport& GetSupports() const { return _Supports; }
  void SetSupports(const ZorListPtrZorAutoBasePolyLineSupport& iSupports) { _Supports = iSupports; }

 private:
  ZorListPtrZorAutoBasePolyLineSupport _Supports;
  bool _OwnsSupports;
};
