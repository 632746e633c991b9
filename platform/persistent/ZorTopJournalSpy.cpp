/*
 * Answers what became of a cell, or where it came from, by walking a trail built from the journal
 * and sifting what it finds. Images pass the dimension and then all the filters that are set,
 * while parents are sifted by dimension alone. Persistent bodies use the same sifting through
 * FindSuccessors, with a trail of their own.
 */
#include "persistent/ZorTopJournalSpy.h"

#include <algorithm>

#include "persistent/JournalTrail.h"

void ZorTopJournalSpy::SetCellsToTakeIntoAccount(const ZorListPtr<ZorCell>& iCells) {
  // Set for an empty list, too: then no image is accepted at all.
  _HasCells = true;
  _Cells = ZorCellIndex(static_cast<std::size_t>(iCells.Size()));
  for (const ZorCell* cell : iCells) _Cells.Add(cell);
}

// Whether the edge lies on the surface of the face. Operators that answer a skin alone don't always give its borders a curve on
// the surfaces beside it.
static bool HasPLine(const ZorCell* iEdge, const ZorCell* iFace) {
  // Other pairs of dimensions have nothing to compare and pass, so the filter doesn't touch them.
  if (iEdge->GetDimension() != 1 || iFace->GetDimension() != 2) return true;
  const auto* const edge = static_cast<const ZorEdge*>(iEdge);
  const ZorSurface* const surface = static_cast<const ZorFace*>(iFace)->GetSurface();
  if (edge->GetEdgeCurve()->GetPCurve(surface)) return true;
  // Without a curve on the surface, five points along the edge must all have parameters there. The
  // middle comes first, and the first failure ends the search. This asks about the surface, not
  // about the limits of the face.
  constexpr double ratios[] = {0.5, 0, 1, 0.25, 0.75};
  return std::ranges::all_of(ratios, [&](double ratio) {
    ZorCrvParam param;
    param.SetParam(ratio, edge->GetLimits());
    ZorSurParam place;
    return surface->GetParam(edge->GetEdgeCurve()->EvalPoint(param.GetValue()), place) != 0;
  });
}

// Whether the child reaches at least as far as the parent in parameters. Passes when one of the
// two isn't a face.
static bool HoldsBoxOf(const ZorCell* iChild, const ZorCell* iParent) {
  if (iChild->GetDimension() != 2 || iParent->GetDimension() != 2) return true;
  // Parameters are lengths on most surfaces.
  const double tolerance = ZorGetTolerance(iChild->GetFactory()).Length();
  return static_cast<const ZorFace*>(iChild)->GetLimits()->IsContaining(*static_cast<const ZorFace*>(iParent)->GetLimits(),
                                                                        tolerance);
}

bool ZorTopJournalSpy::Accepts(const JournalTrail& iTrail, const ZorCell* iParent, const ZorCell* iChild) const {
  if (_HasCells && _Cells.Find(iChild) == ZorCellIndex::Absent) return false;
  if (_IgnoresSeveralParents && iTrail.FindParents(iChild).size() > 1) return false;
  if (_ChecksBoxes && !HoldsBoxOf(iChild, iParent)) return false;
  if (_ChecksPLineOfChild && !HasPLine(iChild, iParent)) return false;
  // The roles are exchanged here: the parent is the edge and the child the face.
  return !_ChecksPLineOfParent || HasPLine(iParent, iChild);
}

std::vector<ZorCell*> ZorTopJournalSpy::FindImages(const JournalTrail& iTrail, const ZorCell* iCell, int iDimension,
                                                   bool iWithCreations) const {
  const std::vector<int> infos(_Infos.begin(), _Infos.end());
  std::vector<ZorCell*> images = iTrail.FindImages(iCell, {_FollowsModifications, iWithCreations, infos});
  std::erase_if(images, [&](const ZorCell* image) {
    // A negative dimension lets all through; SpyCell has replaced -2 before it comes here.
    return (iDimension >= 0 && image->GetDimension() != iDimension) || !Accepts(iTrail, iCell, image);
  });
  return images;
}

std::vector<ZorCell*> ZorTopJournalSpy::FindSuccessors(const JournalTrail& iTrail, const ZorCell* iCell) const {
  // Creations count here in creation mode alone, while SpyCell always follows them.
  return FindImages(iTrail, iCell, iCell->GetDimension(), _FollowsCreations);
}

void ZorTopJournalSpy::SpyCell(const ZorQelJournalList* iJournal, const ZorCell* iCell, ZorListPtr<ZorCell>& oImages) const {
  oImages.Empty();
  if (!iCell) return;
  const int dimension = _Dimension == -2 ? iCell->GetDimension() : _Dimension;
  for (ZorCell* image : FindImages(JournalTrail(iJournal), iCell, dimension, true)) oImages.Append(image);
}

void ZorTopJournalSpy::SpyCellParents(const ZorQelJournalList* iJournal, const ZorCell* iCell,
                                      ZorListPtr<ZorCell>& oParents) const {
  oParents.Empty();
  if (!iCell) return;
  const int dimension = _Dimension == -2 ? iCell->GetDimension() : _Dimension;
  for (ZorCell* parent : JournalTrail(iJournal).FindParents(iCell))
    if (dimension < 0 || parent->GetDimension() == dimension) oParents.Append(parent);
}
