/*
 * Finds couples of facing points on the polylines of an operation and turns them into fillet zones
 * and buildable objects, or into scans for a preview. Full generation searches by kind, from tight
 * walls and bitangent couples to steps and walls, each later search working on what is left over.
 * The couples are then filtered, gathered into extract couples and joined to a skeleton, from
 * which the zones are created. Points know their couples, and several filters rely on this, so
 * searches must precede them. The preview takes a shorter path with the bitangent search alone.
 */
#include "AutoFillet/ZorAutoFilletBuildableObjectsGenerator.h"

#include <algorithm>
#include <set>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineSupportConnexion.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoBase/ZorAutoBaseTrack.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFillet3XReconvergerConstructor.h"
#include "AutoFillet/ZorAutoFilletFindOffsetCouples.h"
#include "AutoFillet/ZorAutoFilletHardZone.h"
#include "AutoFillet/ZorAutoFilletShell.h"
#include "AutoFillet/ZorAutoFilletZoneCreatorSet.h"
#include "ZorAutoFilletScan.h"
#include "stream/ZorQelVersionLevel.h"
#include "stream/ZorWatchedRun.h"

using Couples = ZorListPtrZorAutoBasePolyPointCouple;
using Generator = ZorAutoFilletBuildableObjectsGenerator;
using Tests = ZorAutoFilletCoupleTests;

const char* ZorAutoFilletBuildableObjectsInstanciator::GetClassNameW() const {
  return "ZorAutoFilletBuildableObjectsInstanciator";
}
ZorAutoBaseHardZoneInit* ZorAutoFilletBuildableObjectsInstanciator::CreateHardZoneInit(ZorAutoBaseHardZone* iHardZone) {
  return new ZorAutoFilletHardZoneInit(Oracle(), iHardZone);
}

Generator::ZorAutoFilletBuildableObjectsGenerator(ZorTopOracle* iOracle) : ZorAutoBuildableObjectsGenerator(iOracle) {}
const char* Generator::GetClassNameW() const { return "ZorAutoFilletBuildableObjectsGenerator"; }
ZorAutoTool* Generator::GetTool() { return _Tool; }

// Sets up a finder for one kind of couple and runs it on the given segmentations. Without a body
// the method returns before touching oCouples; without a tool it returns with the list emptied.
void Generator::FindCouples(ZorAutoBaseAtomicOperation* iOperation,
                            const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations, Couples& oCouples, int iKind,
                            ZorQelProgressBar* iBar) {
  const ZorPersistentSkin* const skin = iOperation ? iOperation->GetPersistentSkin() : nullptr;
  const ZorBody* const body = skin ? skin->GetBody(Oracle()->RetrieveThreadContext()) : nullptr;
  if (!body) return ZorQelnull();
  oCouples.Empty();
  if (!_Tool) return ZorQelnull();

  const bool hasManyRadii = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_MultiRadius);
  // The version switch decides which radius of the tool sets the search distances, so models under
  // the older level keep their results.
  const double radius = hasManyRadii ? _Tool->GetMaxRadius() : _Tool->GetLargerRadius();
  const auto makeFinder = [&]() -> std::unique_ptr<ZorAutoFilletPolyhedralCoupleFinder> {
    const auto make = [&](Tests::Test iTest, double iDistance) {
      auto finder = std::make_unique<ZorAutoFilletPolyhedralCoupleFinder>(Oracle(), iTest, iDistance, iKind);
      finder->SetNumberExcludedAtEnds(1);
      return finder;
    };
    switch (iKind) {
      case Bitangent: {
        auto finder = std::make_unique<ZorAutoFillet3XReconvergerCoupleFinder>(Oracle(), _Tool);
        // Overrides the distances the finder has from the tool; without the switch those stay in
        // force.
        if (hasManyRadii) finder->SetDistances(radius, radius, radius);
        return finder;
      }
      case Step:
        return make(Tests::StepTest, radius);
      case Wall:
        return make(Tests::WallTest, radius);
      case TightWall:
        // Looks half as far again as the other wall test: a radius of 4 gives a distance of 6.
        return make(Tests::TightWallTest, 1.5 * radius);
      default:
        AutoFilletInternalError();
    }
  };
  const std::unique_ptr<ZorAutoFilletPolyhedralCoupleFinder> finder = makeFinder();
  // Declared outside the branch because the finder is given its address and needs it until the run
  // is over. The computation itself is started for tight walls alone.
  ZorAutoFilletFindOffsetCouples offsetFaces(Oracle(), body, _Tool->GetConvexRadius(), _Tool->GetConcaveRadius());
  if (iKind == TightWall) {
    offsetFaces.Run();
    finder->SetFaceFilter(&offsetFaces);
  }
  finder->SetSupportConnexion(static_cast<ZorAutoBasePolyLineSupportConnexion*>(iOperation->GetCreationData()));
  finder->SetSegmentations(iSegmentations);
  // Kind 1 reports as step -31, kind 2 as -32. A caller that passes a bar must have added the step
  // of that number.
  if (iBar) finder->SetProgressBar(iBar, -30 - iKind);  // as its steps are numbered
  finder->Run(oCouples);
}

// Settles conflicts between both kinds at shared points. A tight couple survives if no bitangent
// couple at its two points leads the opposite way, and then it replaces those bitangent couples;
// otherwise it is deleted and they stay. Both lists must be complete beforehand, as the couples
// are looked up through the points.
void Generator::FilterTightWallCouples(Couples& ioTightWall, Couples& ioBitangent) const {
  for (ZorAutoBasePolyPointCouple*& tight : ioTightWall) {
    bool isConsistent = true;
    Couples replaced;
    for (const int side : {1, 2}) {
      const ZorAutoBasePolyPoint* const point = tight->GetPoint(side);
      if (!point) return ZorQelnull();
      ZorMathVector across;
      if (!tight->GetVectorToOtherPoint(point, across)) isConsistent = false;
      Couples bitangent, others;
      point->SplitCouplesByKind(Bitangent, bitangent, others);
      // A negative scalar product means opposite ways. For across (0, 0, 2), a way of (1, 0, 1)
      // gives 2 and agrees, while (1, 0, -1) gives -2 and rejects the tight couple. A right angle
      // gives 0 and still agrees.
      for (const ZorAutoBasePolyPointCouple* const couple : bitangent) {
        ZorMathVector way;
        if (!couple->GetVectorToOtherPoint(point, way) || across * way < 0) isConsistent = false;
      }
      replaced.Append(bitangent);
    }
    if (!isConsistent) {
      // The slot is set to null rather than removed, which keeps the loop over the list valid; the
      // nulls go at the end.
      delete std::exchange(tight, nullptr);
      continue;
    }
    // A bitangent couple that joins both points was collected from each side and would otherwise
    // be deleted twice.
    replaced.RemoveDuplicates();
    // Limits deletion to couples in the caller's list, since the points may know others.
    replaced.Intersect(ioBitangent);
    ioBitangent.Remove(replaced);
    for (const ZorAutoBasePolyPointCouple* const couple : replaced) delete couple;
  }
  ioTightWall.RemoveNulls();
}

namespace {

// Couples of one fillet, point beside point.
struct CoupleRun {
  Couples Members;
  // Supports of the couple the run started from; couples added later don't extend the set.
  std::set<const ZorAutoBasePolyLineSupport*> Supports;
  int Orientation = 0;

  // Midpoint between both points of a couple, so (0, 0, 0) and (4, 0, 0) give (2, 0, 0). Needs
  // both points to be present.
  static ZorMathPoint PlaceOf(const ZorAutoBasePolyPointCouple& iCouple) {
    ZorMathPoint places[2];
    for (const int side : {1, 2}) iCouple.GetPoint(side)->GetPoint(places[side - 1]);
    return places[0] + (places[1] - places[0]) / 2;
  }
  // Largest distance from the first member, which need not be at an end. A straight run of length
  // 10 gives 10 if it was started at an end, but 5 if started in the middle.
  double GetExtent() const {
    double extent = 0;
    for (const ZorAutoBasePolyPointCouple* const couple : Members)
      extent = std::max(extent, PlaceOf(*Members[1]).DistanceTo(PlaceOf(*couple)));
    return extent;
  }
  // Compares each member with each of the other run, so the cost grows with the product of both
  // sizes.
  double DistanceTo(const CoupleRun& iOther) const {
    double nearest = 1e300;
    for (const ZorAutoBasePolyPointCouple* const own : Members)
      for (const ZorAutoBasePolyPointCouple* const other : iOther.Members)
        nearest = std::min(nearest, PlaceOf(*own).DistanceTo(PlaceOf(*other)));
    return nearest;
  }
};

// Collects connected bitangent couples of equal orientation by spreading from a start couple to
// the points beside it. Each couple ends up in one run at most, because it is entered in the known
// set as soon as it is reached.
std::vector<CoupleRun> FindRuns(const Couples& iCouples) {
  std::vector<CoupleRun> runs;
  std::set<const ZorAutoBasePolyPointCouple*> known;
  for (ZorAutoBasePolyPointCouple* const start : iCouples) {
    if (!start->IsOfKind(Generator::Bitangent) || !known.insert(start).second) continue;
    CoupleRun run{start, {}, start->GetOrientation()};
    for (const int side : {1, 2}) run.Supports.insert(start->GetPoint(side)->GetPolyLineSupport());
    // The list grows inside the loop, so it is walked by index and its size is read anew each
    // time. The run is complete when the index catches up with the end.
    for (int i = 1; i <= run.Members.Size(); ++i)
      for (const int side : {1, 2}) {
        ZorAutoBasePolyPoint* const point = run.Members[i]->GetPoint(side);
        // The point itself is included because it can have more than one couple. Neighbours may be
        // null at the ends of a polyline.
        for (ZorAutoBasePolyPoint* const beside : {point->GetNeighbour(-1), point, point->GetNeighbour(1)}) {
          Couples alike, others;
          if (beside) beside->SplitCouplesByKind(Generator::Bitangent, alike, others);
          for (ZorAutoBasePolyPointCouple* const couple : alike)
            if (couple->GetOrientation() == run.Orientation && known.insert(couple).second) run.Members.Append(couple);
        }
      }
    runs.push_back(std::move(run));
  }
  return runs;
}

}  // namespace

// Where a step is hardly higher than two balls, their tracks on its wall nearly touch, and some points there find no partner.
// What is found beyond such a gap belongs to the place where both fillets turn into each other.
static void RemoveStrayCouples(double iRadius, Couples& ioCouples) {
  // The runs are fixed before anything is removed, so the outcome doesn't depend on the order in
  // which strays are met.
  const std::vector<CoupleRun> runs = FindRuns(ioCouples);
  ZorAutoBaseOwnCouples strays;
  for (const CoupleRun& stray : runs) {
    const double extent = stray.GetExtent();
    // A stray is short. With a radius of 5, runs that extend further than 10 are never dropped.
    if (extent > 2 * iRadius) continue;
    // Smaller gaps don't part a fillet.
    double gap = 1e300;
    bool hasMain = false;
    // Looks for the main run of the same fillet, with equal orientation and supports, less than 4
    // radii away and more than twice as long. For a radius of 5 and a stray of extent 4, a run of
    // extent 30 at distance 12 qualifies. The gap is the smallest distance to any such matching
    // run, long or short, so another one at distance 6 would save the stray.
    for (const CoupleRun& run : runs) {
      if (&run == &stray || run.Orientation != stray.Orientation || run.Supports != stray.Supports) continue;
      const double distance = run.DistanceTo(stray);
      gap = std::min(gap, distance);
      hasMain |= distance < 4 * iRadius && run.GetExtent() > 2 * extent;
    }
    if (!hasMain || gap < 2 * iRadius) continue;
    // The second fillet at the step shows as a run of opposite orientation that shares at least
    // one support and is also near. Without one the short run is kept as a fillet piece of its
    // own.
    const bool isAtStep = std::ranges::any_of(runs, [&](const CoupleRun& iRun) {
      return iRun.Orientation == -stray.Orientation &&
             std::ranges::any_of(iRun.Supports, [&](const auto* iSupport) { return stray.Supports.contains(iSupport); }) &&
             iRun.DistanceTo(stray) < 4 * iRadius;
    });
    if (isAtStep) strays.Append(stray.Members);
  }
  ioCouples.Remove(strays);
}

void Generator::GenerateForAtomicOperation(ZorAutoBaseAtomicOperation* iOperation, ZorListPtrZorAutoBaseZone& ioZones,
                                           ZorListPtrZorAutoBaseBuildableObject& ioObjects, ZorQelProgressBar* iBar, int iStep) {
  if (!iOperation || !_Tool) return ZorQelnull();
  ZorAutoBaseProgressBar ownBar(Oracle(), 100, iBar);
  ZorQelProgressBar* const bar = iBar ? &ownBar : nullptr;
  if (bar) {
    // The bitangent search counts as much as the step and wall searches together. The tight-wall
    // search gets no bar and so has no step here.
    bar->AddStep(-31, 2);
    bar->AddStep(-32, 1);
    bar->AddStep(-33, 1);
    iBar->StartStepWithChildBar(iStep, bar);
  }
  Segmentations pieces;
  GetPolyLineSegmentations(*iOperation, pieces, ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle()));
  // This list is kept for the filters and the extraction further down, while the holder it was
  // made from is filled again for the later searches.
  const ZorListPtrZorAutoBasePolyLineSegmentation whole = Hold(std::move(pieces));

  ZorAutoBaseOwnCouples couples, bitangent;
  if (!ZorAUTOOPDEBUG::IsTightWallCouplingDisabled()) FindCouples(iOperation, whole, couples, TightWall, nullptr);
  FindCouples(iOperation, whole, bitangent, Bitangent, bar);
  // Has to come before the lists are merged, because it needs to tell the tight couples from the
  // bitangent ones.
  FilterTightWallCouples(couples, bitangent);
  couples.TakeFrom(bitangent);
  // What stays without a partner may face one over a step, and then across a wall.
  ZorListPtrZorAutoBasePolyLineSegmentation rest = whole;
  for (const int kind : {Step, Wall}) {
    // Cuts the segmentations down to what the couples so far leave free, so the wall search
    // doesn't see points that the step search has paired. This goes on even if the searches are
    // switched off by the subdivision flag.
    CollectSubSegmentations(rest, pieces);
    rest = Hold(std::move(pieces));
    ZorAutoBaseOwnCouples found;
    if (!_SubdivisionSpec || !_SubdivisionSpec->_Flag) FindCouples(iOperation, rest, found, kind, bar);
    couples.TakeFrom(found);
  }
  if (ZorAUTOOPDEBUG::IsCldMatchingDebugEnabled())
    for (int i = 1; i <= iOperation->GetNumberOfPolyLines(); ++i) iOperation->GetPolyLine(i)->ShowPoints({15, 0, 0, 0});

  RemoveNonNearestCouples(whole, Bitangent, couples);
  // Comes after the non-nearest couples are gone, since these could bridge a gap or lengthen a run
  // and so hide a stray.
  RemoveStrayCouples(_Tool->GetMaxRadius(), couples);
  FreeCachedDirections(whole);
  const ZorUnstoppedStep couplesGoToZones;
  ZorListPtr<ZorAutoBasePolyLineExtractCouple> extractCouples;
  CreatePolyLineExtractCouples(
      *iOperation, whole, couples,
      [this](ZorAutoBasePolyPointCouple* reference) { return _Tool->CreateExtractCouple(reference); }, extractCouples);
  couples.Clear();

  ZorListPtr<ZorAutoBasePolyLineExtractContainer> containers;
  for (int i = 1; i <= iOperation->GetNumberOfPolyLines(); ++i) {
    const ZorAutoBasePolyLine* const polyLine = iOperation->GetPolyLine(i);
    // The skeleton needs a container from each polyline, so a single missing one ends the
    // generation before any zone is created.
    if (!polyLine || !polyLine->GetExtractContainer()) return ZorQelnull();
    containers.Append(polyLine->GetExtractContainer());
  }
  ZorAutoBaseSkeleton skeleton(Oracle());
  ZorAutoBaseSkeletonBuilder(Oracle()).CreateSkeleton(containers, extractCouples, skeleton);
  CreateZones(*iOperation, skeleton, ioZones, ioObjects);
}

// Configures the zone creators from the operation and the generator's options, then lets them turn
// the skeleton into zones and tracks. The settings must be complete before the creators run.
// Operations that aren't fillet shells yield nothing.
void Generator::CreateZones(ZorAutoBaseAtomicOperation& iOperation, const ZorAutoBaseSkeleton& iSkeleton,
                            ZorListPtrZorAutoBaseZone& ioZones, ZorListPtrZorAutoBaseBuildableObject& ioObjects) const {
  ZorAutoFilletShell* const shell = iOperation.AsFilletShell();
  if (!shell) return ZorQelnull();
  ZorAutoFilletBuildableObjectsInstanciator instanciator(Oracle());
  ZorAutoFilletZoneCreatorSet creators(Oracle(), &instanciator, _Tool, shell);
  ZorPersistentBody* const inputBody = iOperation.GetInputBody();
  // With free borders the creators work on the whole input body instead of the operation's skin,
  // and the linear zone creators are told so by the same condition below.
  creators.SetBodyOfCreators(HasFreeBorders() ? inputBody : iOperation.GetPersistentSkin());
  creators.SetBitangentCreatorData(inputBody);
  creators.SetLinearZoneCreatorsFlag(HasFreeBorders());
  creators.SetShellOnAllCreators(iOperation.GetCreationData());
  creators.SetBitangentCreatorOption(_UsesBlend);
  creators.SetTrimRibbonCreatorOption(_FitsTrimRibbon);
  ZorListPtr<ZorAutoBaseTrack> tracks;
  creators.CreateZones(&iSkeleton, ioZones, tracks, ioObjects);
  // Tracks come before zones in the object list.
  ioObjects.Append(tracks);
  ioObjects.Append(ioZones);
  // Extract couples used up by the creators are deleted here, after the zones are finished, so the
  // caller must not use them afterwards.
  ZorListPtr<ZorAutoBasePolyLineExtractCouple> consumed;
  creators.GetCreatedZoneLists(consumed);
  for (const ZorAutoBasePolyLineExtractCouple* const couple : consumed) delete couple;
}

// Fills two new scans, one for fillet tracks and one for other borders, over all atomic
// operations. Tight walls, steps and walls aren't searched and no couples are filtered, so the
// preview can differ from the generated zones.
void Generator::ComputePreviewScans(ZorListPtr<ZorAutoBaseScan>& oScans, const ZorListPtr<ZorAutoBasePolyPoint>* iExcluded) {
  oScans.Empty();
  // The order is relied on below, where position 1 is dumped as the fillet scan and position 2 as
  // the other.
  oScans.Append(new ZorAutoFilletScan(ZorAutoFilletScan::FilletTracks));
  oScans.Append(new ZorAutoFilletScan(ZorAutoFilletScan::NonFilletBorders));
  for (ZorAutoBaseAtomicOperation* const operation : GetAtomicOperations()) {
    Segmentations pieces;
    GetPolyLineSegmentations(*operation, pieces, false);
    ZorAutoBaseOwnCouples couples;
    // The polylines get no couples passed when they fill the scans, so the search must be done
    // first and its couples kept until the loop below has ended.
    FindCouples(operation, Hold(std::move(pieces)), couples, Bitangent, nullptr);
    for (int i = 1; i <= operation->GetNumberOfPolyLines(); ++i) operation->GetPolyLine(i)->FillPreviewScans(oScans, iExcluded);
  }
  if (!ZorAUTOOPDEBUG::IsDumpPreviewEnabled()) return;
  oScans[1]->GenerateCode(ZorQelOutput::GetOut(), "FilletScan");
  oScans[2]->GenerateCode(ZorQelOutput::GetOut(), "NonFilletScan");
}
