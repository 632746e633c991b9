/*
 * Keeps the persistent cells of one body and carries them over to other bodies. Cells enter
 * through MakeCells or AddZorCell, which reuse what the factory already knows, and all writing
 * goes through SetPieces or AddPieces of the persistent cell, which also keep _Cells up to date.
 * After an operator, MovePieces works out from the journal which cells of the target continue the
 * old pieces, and the callers either add that to the target or replace what stood here. Reading
 * goes through FindPieces, so a persistent cell can be found here before it is listed in _Cells.
 */
#include "persistent/ZorPersistentBody.h"

#include <algorithm>

#include "persistent/CellSense.h"
#include "persistent/JournalTrail.h"
#include "system/ZorError.h"

ZorPersistentBody::ZorPersistentBody(ZorPersistentCellFactory& iFactory, ZorBody* iBody)
    : ZorOwnedByPersistentCellFactory(iFactory), _Body(iBody) {}
ZorPersistentBody::~ZorPersistentBody() = default;

// Without a context the factories are not compared and the body is returned as it is. With one, a
// body from another factory counts as absent, and the methods that ask here then do nothing or
// return nothing.
ZorBody* ZorPersistentBody::GetBody(const ZorAutoBaseThreadContext* iContext) const {
  const bool isForeign = _Body && iContext && iContext->GetFactory() != _Body->GetFactory();
  return isForeign ? nullptr : static_cast<ZorBody*>(_Body);
}
void ZorPersistentBody::Freeze() { FreezeZorBody(_Body); }

// Persistent cells that the factory knows from other bodies are taken over, so that a cell shared
// by two bodies keeps its identity. A new one is made when there is none.
void ZorPersistentBody::MakeCells(const ZorListPtr<ZorCell>& iCells) {
  for (ZorCell* cell : iCells) {
    ZorListPtr<ZorPersistentCell> known = GetPersistentCellFactoryRef().GetPersistentCells(cell);
    if (known.Size() == 0) known.Append(GetPersistentCellFactoryRef().CreateCell(cell->GetDimension()));
    for (ZorPersistentCell* persistent : known) {
      if (persistent->FindToldPieces(this)) continue;
      // For a cell shared with another body this brings its pieces and sides from there. A
      // persistent cell just made has none, and starts with the cell itself at side 1.
      const Pieces pieces = persistent->FindPieces(this);
      persistent->SetPieces(this, pieces.empty() ? Pieces{{cell, 1}} : pieces);
    }
  }
}

void ZorPersistentBody::CreateCellsFromZorBody(const ZorAutoBaseThreadContext* iContext, int iFaces, int iEdges, int iVertices) {
  const ZorBody* const body = GetBody(iContext);
  if (!body) return ZorQelnull();
  if (iFaces) MakeCells(body->GetCells(2));
  if (iEdges) MakeCells(body->GetCells(1));
  if (iVertices) MakeCells(body->GetCells(0));
}
void ZorPersistentBody::CreateDomainDimAndBorderCellsFromBodyDomains(const ZorAutoBaseThreadContext* iContext) {
  const ZorBody* const body = GetBody(iContext);
  if (!body) return ZorQelnull();
  for (int dimension = 3; dimension >= 0; dimension--) {
    const ZorListPtr<ZorDomain> domains = body->GetDomains(dimension, dimension);
    if (domains.Size() == 0) continue;
    // There are no persistent cells above dimension 2 here, hence the cap: domains of dimension 3
    // and 2 both give faces and edges, those of dimension 1 edges and vertices, those of dimension
    // 0 vertices.
    MakeCells(body->GetCells(std::min(dimension, 2)));
    if (dimension > 0) MakeCells(body->GetCells(std::min(dimension, 2) - 1));
  }
}

// The side is part of the match. When a cell stands here for a persistent one at 1 and is added at
// -1, that one is passed over and a second persistent cell is made, so one cell can stand for
// both.
ZorPersistentCell* ZorPersistentBody::AddZorCell(const ZorAutoBaseThreadContext* iContext, ZorCell* iCell, int iSide) {
  if (!iCell || !GetBody(iContext)) {
    ZorQelnull();
    return nullptr;
  }
  const auto isOnThatSide = [&](const ZorPersistentCell::Piece& piece) { return piece.Cell == iCell && piece.Side == iSide; };
  for (ZorPersistentCell* known : GetPersistentCellFactoryRef().GetPersistentCells(iCell)) {
    const Pieces pieces = known->FindPieces(this);
    if (std::ranges::none_of(pieces, isOnThatSide)) continue;
    // The match was deduced from other bodies; writing it down enters the persistent cell into
    // _Cells.
    if (!known->FindToldPieces(this)) known->SetPieces(this, pieces);
    return known;
  }
  ZorPersistentCell* const added = GetPersistentCellFactoryRef().CreateCell(iCell->GetDimension());
  added->SetPieces(this, {{iCell, static_cast<short>(iSide)}});
  return added;
}
ZorPersistentEdge* ZorPersistentBody::AddZorEdge(const ZorAutoBaseThreadContext* iContext, ZorEdge* iEdge, int iSide) {
  return static_cast<ZorPersistentEdge*>(AddZorCell(iContext, iEdge, iSide));
}
ZorPersistentVertex* ZorPersistentBody::AddZorVertex(const ZorAutoBaseThreadContext* iContext, ZorVertex* iVertex) {
  return static_cast<ZorPersistentVertex*>(AddZorCell(iContext, iVertex));
}

void ZorPersistentBody::GetAllCells(ZorListPtr<ZorPersistentCell>& oCells, int iDimension) const {
  oCells.Empty();
  for (ZorPersistentCell* cell : _Cells)
    if (iDimension < 0 || cell->GetDimension() == iDimension) oCells.Append(cell);
}
void ZorPersistentBody::GetAllFaces(ZorListPtr<ZorPersistentFace>& oFaces) const {
  oFaces.Empty();
  for (ZorPersistentCell* cell : _Cells)
    if (ZorPersistentFace* const face = cell->CastToFace()) oFaces.Append(face);
}
bool ZorPersistentBody::Contains(const ZorPersistentCell* iCell) const { return iCell && !iCell->FindPieces(this).empty(); }
// Climbs through the unions of unions, so a piece for one far above is enough.
bool ZorPersistentBody::ContainsWhole(const ZorPersistentCell* iCell) const {
  return Contains(iCell) ||
         (iCell && std::ranges::any_of(iCell->_Unions, [this](const ZorPersistentCell* whole) { return ContainsWhole(whole); }));
}
ZorListPtr<ZorCell> ZorPersistentBody::GetAllZorCells(const ZorAutoBaseThreadContext* iContext, int iDimension) const {
  const ZorBody* const body = GetBody(iContext);
  return body ? body->GetCells(iDimension) : ZorListPtr<ZorCell>();
}
// The factory is asked, not this body: a face counts as soon as some persistent cell stands for
// it, even if _Cells lacks it. When there is no body to look at, the list is empty and the answer
// is true.
bool ZorPersistentBody::DoAllZorFacesHaveAnAttachedPersistentFace(const ZorAutoBaseThreadContext* iContext) const {
  return std::ranges::all_of(GetAllZorCells(iContext, 2), [&](const ZorCell* face) {
    return GetPersistentCellFactoryRef().GetPersistentCells(face).Size() > 0;
  });
}

ZorListPtr<ZorPersistentCell> ZorPersistentBody::FindKnownCells() const {
  ZorListPtr<ZorPersistentCell> cells;
  ZorCellIndex seen;
  const auto add = [&](ZorPersistentCell* cell) {
    if (seen.Add(cell)) cells.Append(cell);
  };
  for (ZorPersistentCell* cell : _Cells) add(cell);
  if (_Body)
    for (const ZorCell* cell : _Body->GetCells())
      for (ZorPersistentCell* known : GetPersistentCellFactoryRef().GetPersistentCells(cell)) add(known);
  return cells;
}

// What became of the pieces, as far as the target holds it.
ZorPersistentBody::Pieces ZorPersistentBody::MovePieces(const Pieces& iPieces, const ZorBody& iTarget, const JournalTrail& iTrail,
                                                        const ZorTopJournalSpy& iSpy) {
  Pieces moved;
  // A piece can become several: when F is split into F1 and F2 and the target has both, both are
  // added. A successor that the target lacks is dropped, and one reached twice keeps the side
  // found first. The side is multiplied by the sense of the new cell against the old, so -1 with a
  // reversed successor gives 1.
  for (const ZorPersistentCell::Piece& piece : iPieces) {
    const auto add = [&](ZorCell* cell) {
      const auto isThere = [cell](const ZorPersistentCell::Piece& other) { return other.Cell == cell; };
      if (iTarget.Contains(cell) && std::ranges::none_of(moved, isThere))
        moved.push_back({cell, static_cast<short>(piece.Side * FindSenseAgainst(piece.Cell, cell))});
    };
    add(piece.Cell);  // whatever the journal says: it may still be there
    if (!iTrail.IsSilentAbout(piece.Cell)) std::ranges::for_each(iSpy.FindSuccessors(iTrail, piece.Cell), add);
  }
  return moved;
}

void ZorPersistentBody::CreateCellsListRepresentationFromJournal(const ZorAutoBaseThreadContext* iContext,
                                                                 const ZorListPtr<ZorPersistentCell>& iCells,
                                                                 ZorPersistentBody* ioTarget, const ZorQelJournalList* iJournal,
                                                                 const ZorTopJournalSpy* iSpy, int, const void*) {
  if (!ioTarget || !ioTarget->GetBody(iContext) || !iSpy) return ZorQelnull();
  const JournalTrail trail(iJournal);
  // AddPieces keeps what the target already has for the cell, so several source bodies can be
  // moved on to one target in turn. A cell without successors there leaves the target unchanged.
  for (ZorPersistentCell* cell : iCells)
    if (cell) cell->AddPieces(ioTarget, MovePieces(cell->FindPieces(this), *ioTarget->_Body, trail, *iSpy));
}
void ZorPersistentBody::CreateCellsRepresentationFromJournal(const ZorAutoBaseThreadContext* iContext,
                                                             ZorPersistentBody* ioTarget, const ZorQelJournalList* iJournal,
                                                             const ZorTopJournalSpy* iSpy, int) {
  CreateCellsListRepresentationFromJournal(iContext, FindKnownCells(), ioTarget, iJournal, iSpy);
}

// Here the new pieces replace the old ones, because the same body held both. It covers the cells
// listed in _Cells, not those that FindPieces could merely deduce.
void ZorPersistentBody::UpdateViewWithJournal(const ZorQelJournalList* iJournal, const ZorTopJournalSpy* iSpy) {
  if (!_Body || !iSpy) return ZorQelnull();
  const JournalTrail trail(iJournal);
  for (ZorPersistentCell* cell : std::vector<ZorPersistentCell*>(_Cells))  // those that lose all pieces leave it
    cell->SetPieces(this, MovePieces(cell->FindPieces(this), *_Body, trail, *iSpy));
}

void ZorPersistentBody::CopyCellsListRepresentation(ZorPersistentBody* ioTarget, const ZorListPtr<ZorPersistentCell>& iCells) {
  for (ZorPersistentCell* cell : iCells.Size() > 0 ? iCells : FindKnownCells())
    if (cell) cell->CopyRepresentation(this, ioTarget);
}
