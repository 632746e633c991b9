#pragma once

#include <span>

#include "persistent/ZorPersistentCell.h"
#include "persistent/ZorTopJournalSpy.h"

class ZorCloneManager;

// A body with the persistent cells that stand in it. Its faces, edges and vertices become persistent ones when they are asked for
// or added; after every operator the cells are moved on to the result through the operator's journal.
class ZorPlatformAPI ZorPersistentBody : public ZorOwnedByPersistentCellFactory {
 public:
  ~ZorPersistentBody() override;
  ZorBody* GetBody(const ZorAutoBaseThreadContext* iContext) const;  // null in a foreign factory, and once it is removed
  virtual ZorPersistentSkin* GetPersistentSkin() { return nullptr; }
  void Freeze();

  // A persistent cell for each face, edge or vertex: those that it stands for already, else a new one.
  void CreateCellsFromZorBody(const ZorAutoBaseThreadContext* iContext, int iFaces = 1, int iEdges = 0, int iVertices = 0);
  // For the cells of its domains and those that bound them.
  void CreateDomainDimAndBorderCellsFromBodyDomains(const ZorAutoBaseThreadContext* iContext);
  // The persistent cell that this one stands for here on that side, or a new one.
  ZorPersistentCell* AddZorCell(const ZorAutoBaseThreadContext* iContext, ZorCell* iCell, int iSide = 1);
  ZorPersistentEdge* AddZorEdge(const ZorAutoBaseThreadContext* iContext, ZorEdge* iEdge, int iSide = 1);
  ZorPersistentVertex* AddZorVertex(const ZorAutoBaseThreadContext* iContext, ZorVertex* iVertex);

  // Those that were made, added or moved here, in that order. Lists are filled anew.
  void GetAllCells(ZorListPtr<ZorPersistentCell>& oCells, int iDimension = -1) const;
  void GetAllFaces(ZorListPtr<ZorPersistentFace>& oFaces) const;
  bool Contains(const ZorPersistentCell* iCell) const;       // something stands for it here
  bool ContainsWhole(const ZorPersistentCell* iCell) const;  // or something stands for a union that it is in
  ZorListPtr<ZorCell> GetAllZorCells(const ZorAutoBaseThreadContext* iContext, int iDimension) const;
  bool DoAllZorFacesHaveAnAttachedPersistentFace(const ZorAutoBaseThreadContext* iContext) const;

  // Parts of it, on the same cells. Sides are those against the persistent cells; without them the cells stand as they do here.
  // Null when nothing stands for them. Connected faces make one shell, connected edges one wire.
  ZorBody* CreateExtractBody(const ZorAutoBaseThreadContext* iContext, const ZorListPtr<ZorPersistentCell>& iCells,
                             const ZorRawCollint* iSides = nullptr, int = 0) const;
  ZorBody* CreateExtractBodyFromShells(const ZorListPtr<ZorPersistentShell>& iShells, const ZorRawCollint& iSides, int = 0) const;
  ZorPersistentBody* CreatePersistentExtractBody(ZorAutoBaseThreadContext* iContext, const ZorListPtr<ZorPersistentCell>& iCells,
                                                 int = 1, int = 1) const;
  ZorPersistentShell* CreatePersistentShell(const ZorAutoBaseThreadContext* iContext, int = 1);  // of all faces; null without one
  // One shell for all faces that smooth edges join. With faces given, those that hold one of them.
  void CreateSmoothSkins(const ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorPersistentShell>& oShells,
                         const ZorListPtr<ZorPersistentFace>* iFaces = nullptr);

  // A skin or wire on the same cells with the other orientation, so that the journal has nothing to tell. Raises on a solid.
  ZorPersistentBody* Invert(ZorAutoBaseThreadContext* iContext, ZorQelJournalList* ioJournal);
  // A copy whose cells stand for the same persistent cells; the journal leads from each cell to its copy.
  ZorPersistentBody* SmartDuplicate(ZorAutoBaseThreadContext* iContext, ZorQelJournalList* ioJournal,
                                    const ZorListPtr<ZorPersistentCell>* iCells = nullptr);
  // A body where the edges round the vertices of these shells meet again, within the resolution, at the vertex: a sewn body has
  // vertices that stand for ends a little apart. Null when there are none, or none where the edges would meet.
  ZorPersistentBody* CreateFatVertexFreeBody(ZorAutoBaseThreadContext* iContext, const ZorListPtr<ZorPersistentShell>& iShells,
                                             int = 1);
  // The target gets the domains and represents the merged cells too. Nothing is sewn: a cell that both know has pieces of both.
  bool MergeBodyInto(const ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioTarget, ZorQelJournalList* = nullptr,
                     const ZorListPtr<ZorPersistentCell>* = nullptr);

  // Moves what stands here on to the target, which an operator has made from this body and maybe others. The journal and the spy
  // tell what became of each piece; pieces that the operator left alone are the same there. Sides stay those against the
  // persistent cell.
  void CreateCellsRepresentationFromJournal(const ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioTarget,
                                            const ZorQelJournalList* iJournal, const ZorTopJournalSpy* iSpy, int = 0);
  void CreateCellsListRepresentationFromJournal(const ZorAutoBaseThreadContext* iContext,
                                                const ZorListPtr<ZorPersistentCell>& iCells, ZorPersistentBody* ioTarget,
                                                const ZorQelJournalList* iJournal, const ZorTopJournalSpy* iSpy, int = 0,
                                                const void* = nullptr);
  void UpdateViewWithJournal(const ZorQelJournalList* iJournal, const ZorTopJournalSpy* iSpy);  // after a change in place
  void CopyCellsListRepresentation(ZorPersistentBody* ioTarget, const ZorListPtr<ZorPersistentCell>& iCells);  // none: all

 protected:
  friend class ZorPersistentCellFactory;
  friend class ZorPersistentCell;
  friend class ZorPersistentCellsJournal;
  ZorPersistentBody(ZorPersistentCellFactory& iFactory, ZorBody* iBody);

 private:
  using Pieces = ZorPersistentCell::Pieces;
  void MakeCells(const ZorListPtr<ZorCell>& iCells);
  ZorListPtr<ZorPersistentCell> FindKnownCells() const;  // that stand here, whether anybody has told so or not
  static Pieces MovePieces(const Pieces& iPieces, const ZorBody& iTarget, const JournalTrail& iTrail,
                           const ZorTopJournalSpy& iSpy);
  int FindSide(const ZorPersistentCell::Piece& iPiece) const;
  ZorPersistentBody* CreateFromClones(ZorAutoBaseThreadContext* iContext, const ZorCloneManager& iClones);
  ZorPersistentBody* CreateAlike(ZorAutoBaseThreadContext* iContext, ZorBody* iBody);
  ZorPersistentShell* CreateShell(std::span<ZorFace* const> iFaces);

  ZorHandle<ZorBody> _Body;
  std::vector<ZorPersistentCell*> _Cells;
};

// One on a single shell.
class ZorPlatformAPI ZorPersistentSkin : public ZorPersistentBody {
 public:
  ZorPersistentSkin* GetPersistentSkin() override { return this; }
  ZorShell* GetShell(const ZorAutoBaseThreadContext* iContext) const;  // null when it has none or several

 private:
  friend class ZorPersistentCellFactory;
  using ZorPersistentBody::ZorPersistentBody;
};

using ZorListPtrZorPersistentBody = ZorListPtr<ZorPersistentBody>;
using ZorListPtrZorPersistentSkin = ZorListPtr<ZorPersistentSkin>;
