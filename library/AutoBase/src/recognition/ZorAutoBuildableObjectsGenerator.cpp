/*
 * Turns the atomic operations of an operation into zones and buildable objects.
 * SetAtomicOperationsOf fills the list that GenerateAll walks through, so it has to come first.
 * The other methods are steps on the way there: poly-lines become segmentations, these are split
 * further, couples of points that don't lead to the nearest opposite segmentation are thrown out,
 * and extract couples are built from the rest. Segmentations are handed on by unique pointers
 * until Hold takes them over for the generator.
 */
#include "AutoBase/ZorAutoBuildableObjectsGenerator.h"

#include <chrono>
#include <limits>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseOperation.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "DebugDisplay.h"
#include "stream/ZorQelVersionLevel.h"

using Generator = ZorAutoBuildableObjectsGenerator;
using Couples = ZorListPtrZorAutoBasePolyPointCouple;
using Segmentation = ZorAutoBasePolyLineSegmentation;

// The caller owns what comes out. With iSplits the whole segmentation dies at the end of its round
// and only its pieces are handed over; without it the whole one is the single piece.
void Generator::GetPolyLineSegmentations(const ZorAutoBaseAtomicOperation& iOperation, Segmentations& oSegmentations,
                                         bool iSplits) {
  oSegmentations.clear();
  for (int i = 1; i <= iOperation.GetNumberOfPolyLines(); ++i) {
    std::unique_ptr<Segmentation> whole = iOperation.GetPolyLine(i)->CreateSegmentation();
    Segmentations pieces;
    if (iSplits)
      whole->SplitByConfrontation(pieces);
    else
      pieces.push_back(std::move(whole));
    for (auto& piece : pieces) oSegmentations.push_back(std::move(piece));
  }
}
// Does nothing here. The squared distance comes by reference and before the minimum is looked for,
// so changing it changes which segmentation counts as nearest.
void Generator::OnNearestSegmentation(double&, int, const Couples&, ZorAutoBasePolyPoint*) {}

void Generator::SetAtomicOperationsOf(const ZorAutoBaseOperation* iOperation) {
  // A null operation is reported and leaves the former list as it is.
  if (!iOperation) return ZorQelnull();
  _AtomicOperations.Empty();
  for (int i = 1; i <= iOperation->GetNumberOfAtomicOperations(); ++i)
    _AtomicOperations.Append(iOperation->GetAtomicOperation(i));
}

// Takes over ownership and gives back plain pointers in the same order. They are valid only as
// long as _Segmentations keeps the objects.
ZorListPtrZorAutoBasePolyLineSegmentation Generator::Hold(Segmentations iSegmentations) {
  ZorListPtrZorAutoBasePolyLineSegmentation held;
  for (auto& segmentation : iSegmentations) {
    held.Append(segmentation.get());
    _Segmentations.push_back(std::move(segmentation));
  }
  return held;
}

// Entry i of oCounts is the number of objects of atomic operation i, which allows oObjects to be
// cut up again: with counts 2, 0, 3 the objects 1 and 2 belong to the first operation and 3 to 5
// to the third.
void Generator::GenerateAll(ZorListPtrZorAutoBaseZone& oZones, ZorListPtrZorAutoBaseBuildableObject& oObjects,
                            ZorRawCollint& oCounts) {
  oZones.Empty();
  oObjects.Empty();
  oCounts.Empty();
  ZorQelProgressBar* const current = Oracle()->ReadProgressBar();
  ZorQelProgressBar bar(current);
  // Step numbers are the positions of the operations, the same i that GenerateForAtomicOperation
  // gets along with the bar.
  for (int i = 1; i <= _AtomicOperations.Size(); ++i) bar.AddStep(i, 1);
  current->StartStepWithChildBar(-3, &bar);
  for (int i = 1; i <= _AtomicOperations.Size(); ++i) {
    ZorListPtrZorAutoBaseZone zones;
    ZorListPtrZorAutoBaseBuildableObject objects;
    GenerateForAtomicOperation(_AtomicOperations[i], zones, objects, &bar, i);
    oZones.Append(zones);
    oObjects.Append(objects);
    oCounts.Append(objects.Size());
  }
  // These show what was recognised, and nothing is to be built then.
  if (ZorAUTOOPDEBUG::IsCldMatchingDebugEnabled() || ZorAUTOOPDEBUG::IsExtractCoupleDebugEnabled()) AutoFilletInternalError();
}

void Generator::CollectSubSegmentations(const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations,
                                        Segmentations& oSubSegmentations) {
  oSubSegmentations.clear();
  for (Segmentation* const segmentation : iSegmentations) {
    Segmentations pieces;
    segmentation->SplitUncoupled(pieces);
    for (auto& piece : pieces) oSubSegmentations.push_back(std::move(piece));
  }
}

// Groups the couples of one point by the root segmentation on their other side and appends those
// that don't go to the nearest root. With couples to A at distance 5, B at 3 and A at 4, A keeps
// 16 and B 9, so B is nearest and couples 1 and 3 are appended. ioResult is not emptied, so calls
// for several points add up.
void Generator::GetNonNearestCouples(ZorAutoBasePolyPoint* iPoint, const Couples& iCouples, Couples& ioResult) {
  struct Opposite {
    const Segmentation* Root;
    double SquareDistance = std::numeric_limits<double>::max();
    int Position = 0;
  };
  std::vector<Opposite> opposites;
  std::vector<const Segmentation*> roots;
  for (int i = 1; i <= iCouples.Size(); ++i) {
    // The side is 1 or 2, so 3 - side is the other one. 0 means that the point isn't in the couple
    // at all.
    const int side = iCouples[i]->GetSide(iPoint);
    if (!side) AutoFilletInternalError();
    // Runs parallel to iCouples but counts from 0, hence the - 1 in the last loop.
    roots.push_back(iCouples[i]->GetRootSegmentation(3 - side));
    auto opposite =
        std::find_if(opposites.begin(), opposites.end(), [&](const auto& known) { return known.Root == roots.back(); });
    if (opposite == opposites.end()) opposite = opposites.insert(opposite, Opposite{roots.back()});
    ZorMathVector way;
    iCouples[i]->GetVectorToOtherPoint(iPoint, way);
    if (way.SquareNorm() >= opposite->SquareDistance) continue;
    opposite->SquareDistance = way.SquareNorm();
    opposite->Position = i;
  }
  // With a single opposite segmentation, or no couple, there is nothing farther away to drop.
  if (opposites.size() < 2) return;
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors))
    for (Opposite& opposite : opposites) OnNearestSegmentation(opposite.SquareDistance, opposite.Position, iCouples, iPoint);
  // On equal distances the segmentation that was met first in iCouples wins.
  const auto nearest = std::min_element(opposites.begin(), opposites.end(), [](const Opposite& first, const Opposite& second) {
    return first.SquareDistance < second.SquareDistance;
  });
  for (int i = 1; i <= iCouples.Size(); ++i)
    if (roots[static_cast<std::size_t>(i) - 1] != nearest->Root) ioResult.Append(iCouples[i]);
}
// Deletes the couples that it removes, so no one may use them afterwards. It is enough that one of
// the two points finds a couple not nearest.
void Generator::RemoveNonNearestCouples(const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations, int iKind,
                                        Couples& ioCouples) {
  Couples removed;
  for (const Segmentation* const segmentation : iSegmentations)
    for (int i = 1; i <= segmentation->GetNbPolyPoints(); ++i) {
      ZorAutoBasePolyPoint* const point = segmentation->GetPolyPoint(i);
      Couples ofKind, others;
      point->SplitCouplesByKind(iKind, ofKind, others);
      GetNonNearestCouples(point, ofKind, removed);
    }
  // Both points of a couple can report it. Without this it would be deleted twice.
  removed.RemoveDuplicates();
  ioCouples.Remove(removed);
  const bool isShown = ZorAUTOOPDEBUG::IsCldMatchingDebugEnabled();
  for (const ZorAutoBasePolyPointCouple* const couple : removed) {
    if (isShown) couple->Show({15, 15, 15});
    delete couple;
  }
}

// The caches sit in the points, so anything else that uses the same points loses them too.
void Generator::FreeCachedDirections(const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations) {
  for (const Segmentation* const segmentation : iSegmentations)
    for (int i = 1; i <= segmentation->GetNbPolyPoints(); ++i) segmentation->GetPolyPoint(i)->ClearTangentCache();
}

void Generator::CreatePolyLineExtractCouples(ZorAutoBaseAtomicOperation& iOperation,
                                             const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations,
                                             const Couples& iCouples, const ZorAutoBaseExtractCoupleFactory& iFactory,
                                             ZorListPtr<ZorAutoBasePolyLineExtractCouple>& oExtractCouples) {
  ZorAutoBaseUnifiedPointCouplesBuilder builder(Oracle(), iCouples, iSegmentations);
  builder.SetExtractCoupleFactory(iFactory);
  // Other operations keep the builder's own settings for both checks. A draft shell has its
  // neighbours checked only from two bodies on.
  if (iOperation.AsDraftShell()) {
    builder.SetSameOrientationCheck(false);
    builder.SetNeighbourCheck(iOperation.GetNumberOfBodies() >= 2);
  }
  const auto start = std::chrono::steady_clock::now();
  builder.Run(oExtractCouples);
  const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
  ZorQelOutput::GetOut() << "ZorAutoBuildableObjectsGenerator::CreatePolyLineExtractCouples lasted "
                         << static_cast<int>(elapsed.count()) << " ms\n";
  if (!ZorAUTOOPDEBUG::IsExtractCoupleDebugEnabled()) return;
  for (int i = 1; i <= oExtractCouples.Size(); ++i) oExtractCouples[i]->Show(MixColor(i));
}
