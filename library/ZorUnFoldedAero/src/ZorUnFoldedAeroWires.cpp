/*
 * Carries a wire from one skin to another by sampling each edge, following the feet of the samples
 * on the spine and mapping them point by point. MapWireBody leads the way: FindPartOverSpine may
 * first cut the wire and leave points and feet in the data, CarryEdges fills the lists, JoinEdges
 * closes small gaps, and the images become a body on the target skin. Entry i of a list belongs to
 * edge i, so edges have to be carried in order. Stored edge numbers count from 1, but Place::Curve
 * counts from 0.
 */
#include <algorithm>
#include <cmath>

#include "Registration/ZorBrindleLoad.h"
#include "ZorProjectionWireWire.h"
#include "ZorShellEdges.h"
#include "ZorSkinMapping.h"
#include "ZorUnFoldedAeroAttributes.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "ZorUnFoldedAeroOperator.h"
#include "ZorUnFoldedAeroToolkitUtilities.h"
#include "ZorUnFoldedAeroTools/ZorPointOfSet.h"
#include "ZorWireImage.h"
#include "ZorWirePairs.h"
#include "ZorWoundWire.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"

using Wire = ZorUnFoldedAeroWireMapping;
using Place = Wire::Place;
using PointSet = ZorMathSetOfPointsND;
using PointSets = ZorListPtr<PointSet>;

// Points of an edge when none are known and none are added, and how few there may be.
static constexpr int AllPoints = 20, FewestPoints = 5;
// In resolutions: how near images come to the edges of the target shell that they belong to.
static constexpr double NearEdge = 2;
// Wires that turn by less than that are smooth.
static constexpr double SmoothAngle = 0.0087266463;

// The order of the two values is fixed: readers of these sets take the parameter from coordinate 0
// and the edge number from coordinate 1.
static void AddPlace(PointSet& ioSet, double iParam, double iEdge) {
  const double values[] = {iParam, iEdge};
  ioSet.AddPoint(values);
}

// Once wires were carried whole, beyond the ends of the spine too, unless something else asked for their feet on it.
bool ZorUnFoldedAeroOperator::FollowsSpine(const ZorUnFoldedAeroDataTransfo& iData) const {
  // These three conditions are asked first and so win over the switch that turns the improvement
  // off, and they hold outside spine mode too.
  if (_InitPoints[0] || _QIntersection || ZorSwitch.UnFoldedAero_ForceQualityImprovement) return true;
  return iData.IsSpnMode() && !ZorSwitch.UnFoldedAero_DesactivateQualityImprovement &&
         (ZorSwitch.UnFoldedAero_QualityImprovementMarching ||
          HasReached(ZorQelVersionLevel_UnFoldedAero_QualityImprovementMarching));
}

// With a fixed number of points there must be more of them when one spine is bent much more than the other.
int ZorUnFoldedAeroOperator::ChooseSampling(const ZorSkinMapping& iMapping) const {
  constexpr int few = 0, many = 3;
  constexpr double straight = 1e-10, muchMore = 100;
  ZorTopData data = _TopData;
  double bends[] = {0, 0};
  ZorUnFoldedAeroToolkitUtilities::MaxWireCurvature(iMapping.GetFrom().GetSpine().GetBody(), bends[0], &data);
  ZorUnFoldedAeroToolkitUtilities::MaxWireCurvature(iMapping.GetTo().GetSpine().GetBody(), bends[1], &data);
  const auto [least, most] = std::minmax({bends[0], bends[1]});
  // Bends of 0.001 and 0.2 differ, as 0.2 is more than 100 times 0.001, but 0.01 and 0.2 don't. A
  // straight spine beside a bent one always differs, and two straight ones never do, which the
  // first test sees to.
  const bool differ = most >= straight && (least < straight || most > muchMore * least);
  return differ || ZorSwitch.UnFoldedAero_ForceBestPreciseMode ? many : few;
}

// Takes out edges of the first wire of which hardly anything is left.
static void DropShortSets(ZorProjectionWireWire& iFeet, double iResolution, PointSets* const (&ioLists)[3]) {
  // Runs from the back so that a removal doesn't shift the entries still to be looked at. The
  // three lists are parallel: the same index leaves all of them, or points and feet would no
  // longer belong together.
  for (int i = ioLists[0]->Size(); i > 0; i--) {
    PointSet points(3);
    ZorMathPoint point;
    for (int j = 0; j < (*ioLists[0])[i]->GetNumberOfPoints(); j++) {
      const double* const place = (*ioLists[0])[i]->GetPoint(j);
      // Lengths are measured in space, since the sets hold only parameters and edge numbers.
      // Points that can't be evaluated don't count.
      if (iFeet.EvalOnWire1(place[0], place[1], point) == S_OK) points.AddPoint(point);
    }
    if (points.Length() > iResolution) continue;
    for (PointSets* const list : ioLists) {
      delete (*list)[i];
      list->RemoveAt(i);
    }
  }
}

// The wire itself when all of it lies there. The journal is told; the data get the feet of each edge of the result.
ZorBody* ZorUnFoldedAeroOperator::FindPartOverSpine(ZorBody* iWire, ZorUnFoldedAeroDataTransfo& ioData, bool iAddsPoints) {
  // The result is either iWire itself or a new body that the caller has to own, so callers must
  // compare the two before they free anything. Null means that the operator couldn't be made or
  // gave no result.
  const ZorSkinMapping& mapping = *ioData.GetMapping();
  // The operator writes to a journal of its own. It is copied to the outer one only when a
  // different body has come out, so a wire that stays whole leaves no entries there.
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(_TopData.GetSoftwareConfiguration()));
  ZorTopData data(_TopData.GetSoftwareConfiguration(), journal);
  const std::unique_ptr<ZorProjectionWireWire> feet(
      ZorCreateProjectionWireWire(_Factory, &data, iWire, mapping.GetFrom().GetSpine().GetBody()));
  if (!feet) return nullptr;
  ZorStopAtCorners(feet.get());
  feet->SetInitPoints(_InitPoints[0], _InitPoints[1]);
  feet->SetComputeExplicitSolution(_ComputeExplicitSolution);
  // Needed only where the points found here are final. When CarryEdge adds points itself, the
  // operator keeps its own sampling mode.
  if (!iAddsPoints) feet->SetSamplingMode(ChooseSampling(mapping));
  feet->SetFreezeMode(0);
  feet->Run();
  if (feet->GetResult() && feet->GetResult() != iWire && _TopData.GetJournal()) journal->Duplicate(_TopData.GetJournal(), 0);
  PointSets *points, *spinePoints, *passages;
  if (feet->GetResult() && feet->GetCorrespondence(points, spinePoints, passages) == S_OK) {
    // MapWireBody uses these lists only when they have one set for each edge of the result. When
    // the counts differ, sets of leftover edges are taken out to bring them into line.
    if (points->Size() != feet->GetResult()->GetCells(1).Size())
      DropShortSets(*feet, _Factory->GetResolution(), {points, spinePoints, passages});
    ioData.SetListOfMarchOf3DPointsFD(points);
    ioData.SetListOfMarchOf3DPointsOnSpnFD(spinePoints);
    ioData.SetListOfMarchOfCuttingPoints(passages);
  }
  return feet->GetResult();
}

// Points.

bool ZorUnFoldedAeroOperator::CarryEdge(int iEdge, ZorCurve* iCurve, PointSet* ioFeet, const ZorWoundWire* iWound,
                                        bool iAddsPoints, ZorUnFoldedListOfSets& ioLists,
                                        ZorUnFoldedAeroDataTransfo& ioData) const {
  // Works on a vector of carried points and writes the sets back only when all of them have an
  // image. On failure folded points, feet and passages are therefore still the ones that came in.
  const ZorSkinMapping* const mapping = GetMapping(ioData);
  PointSet *const folded = ioLists.FoldedPoints.GetOrNull(iEdge), *const flatVectors = ioLists.FlatMAPVectors.GetOrNull(iEdge),
                  *const foldedVectors = ioLists.FoldedMAPVectors.GetOrNull(iEdge);
  // At least one folded point is needed: it gives the edge number that is written back later and
  // the front point that takes the starting vectors.
  if (!_Factory || !mapping || !iCurve || !folded || !folded->GetNumberOfPoints()) return false;
  const Wire& spine = mapping->GetFrom().GetSpine();
  unsigned char hasVectors = flatVectors && foldedVectors;
  ZorMathVector *flatVector = nullptr, *foldedVector = nullptr;
  // May clear hasVectors, namely when the sets don't hold exactly one vector each. The edge is
  // then mapped without vectors.
  if (hasVectors) InitMAPVectorsVq2(hasVectors, flatVector, foldedVector, flatVectors, foldedVectors);
  const std::unique_ptr<ZorMathVector> flatOwner(flatVector), foldedOwner(foldedVector);

  // Has to be read before the set is reset further down.
  const double edge = folded->GetPoint(0)[1];
  std::vector<ZorCarriedPoint> points(static_cast<std::size_t>(folded->GetNumberOfPoints()));
  for (std::size_t i = 0; i < points.size(); i++) {
    const int index = static_cast<int>(i);
    points[i].Param = folded->GetPoint(index)[0];
    // Known feet belong to the points of the same index. With fewer feet than points, the
    // remaining points start without one.
    if (ioFeet && index < ioFeet->GetNumberOfPoints())
      points[i].Foot = spine.GetPlace(ioFeet->GetPoint(index)[0], ioFeet->GetPoint(index)[1]);
  }
  if (hasVectors) {
    points.front().FlatSide = *flatVector;
    points.front().FoldedSide = *foldedVector;
  }
  const auto carry = [&](ZorCarriedPoint& point) {
    const ZorMathPoint from = iCurve->EvalPoint(point.Param);
    if (hasVectors) {
      const double coordinates[] = {from.X, from.Y, from.Z};
      double image[3];
      ZorUnFoldedVertex record(nullptr), *foot = nullptr;
      if (point.Foot) {
        // MAPPoint takes edge numbers from 1. Without a known foot it gets a null record.
        record.Parameter = point.Foot->Param.GetValue();
        record.EdgeNumber = point.Foot->Curve + 1;
        foot = &record;
      }
      ZorMathVector *flat = &point.FlatSide, *side = &point.FoldedSide;
      if (MAPPoint(coordinates, image, foot, ioData, flat, side) != RC_MapPointOK) return false;
      point.Image = {image[0], image[1], image[2]};
    } else {
      // The wound wire maps by place on the wire and needs no foot, while the skin mapping starts
      // from the known foot, if there is one.
      std::optional<ZorMathPoint> image =
          iWound ? iWound->Map(from, {iEdge - 1, iCurve->CreateParam(point.Param)}) : mapping->Map(from, point.Foot);
      // From the nearest foot, when the section at the one next to the last doesn't lead there.
      if (!image && !iWound) image = mapping->Map(from, point.Foot = std::nullopt);
      if (!image) return false;
      point.Image = *image;
    }
    // Without a set for feet there is nowhere to keep them, so the search is skipped. The loop
    // that writes the sets reads feet under the same condition.
    if (!ioFeet) return true;
    // Ends are carried without a look at their feet.
    if (point.Foot) point.Foot = spine.FollowFoot(from, *point.Foot);
    double distance;
    // When following has failed, the nearest place on the spine stands in even if it isn't a true
    // foot. Each carried point thus has a foot, which the writing loop takes without asking.
    if (!point.Foot) point.Foot = spine.GetCurve().FindNearest(from, distance);
    return true;
  };
  if (!ZorCarryPoints(iCurve, carry, iAddsPoints, points)) return false;

  PointSet* const passages = ioLists.CuttingPoints.GetOrNull(iEdge);
  // Reset only now, because the carrying above still read the old parameters, feet and vectors.
  // Folded points, feet and images then grow together, so the same index means the same point in
  // all three.
  for (PointSet* const set : {folded, ioFeet, passages, hasVectors ? flatVectors : nullptr, hasVectors ? foldedVectors : nullptr})
    if (set) set->Reset();
  auto* const flat = new ZorMathSetOfPointsNDTwoTangents(3, static_cast<int>(points.size()));
  for (std::size_t i = 0; i < points.size(); i++) {
    AddPlace(*folded, points[i].Param, edge);
    flat->AddPoint(points[i].Image);
    if (ioFeet) AddPlace(*ioFeet, points[i].Foot->Param.GetValue(), points[i].Foot->Curve + 1);
    const double index = static_cast<double>(i);
    // A passage is the index of the first point whose foot lies on another edge of the spine than
    // the one before: feet on curves 0, 0, 1, 1 leave the single entry 2.
    if (ioFeet && passages && i && points[i].Foot->Curve != points[i - 1].Foot->Curve) passages->AddPoint(&index);
    if (!hasVectors) continue;
    // Vectors are kept as points. Readers subtract ZorMathPoint() again to get the vector back.
    flatVectors->AddPoint(ZorMathPoint() + points[i].FlatSide);
    foldedVectors->AddPoint(ZorMathPoint() + points[i].FoldedSide);
  }
  // Appended, not put at iEdge, so the image is found under its edge number only if edges are
  // carried one after the other from 1. The list takes the new set over until CleanVq2 deletes it.
  ioLists.FlatPoints.Append(flat);
  return true;
}

// Carries one edge with points added where needed. The image goes to the end of FlatPoints, so
// calls have to follow the order of the edges.
long ZorUnFoldedAeroOperator::MAPSetOfPointVq2(int iEdge, ZorCurve* iCurve, PointSet* ioFeet, ZorUnFoldedListOfSets& ioLists,
                                               ZorUnFoldedAeroDataTransfo& ioData) const {
  return CarryEdge(iEdge, iCurve, ioFeet, nullptr, true, ioLists, ioData) ? S_OK : E_FAIL;
}

long ZorUnFoldedAeroOperator::MAPPointVq2(int iEdge, const double* iPoint, ZorCurve* iCurve, double* oFoot, double* oImage,
                                          ZorMathVector*& oFlatVector, ZorMathVector*& oFoldedVector,
                                          ZorUnFoldedListOfSets& iLists, ZorUnFoldedAeroDataTransfo& ioData) const {
  // Cleared before anything can fail, so the caller can delete both after any outcome. Vectors
  // made below belong to the caller.
  oFlatVector = oFoldedVector = nullptr;
  const ZorSkinMapping* const mapping = GetMapping(ioData);
  const PointSet* const folded = iLists.FoldedPoints.GetOrNull(iEdge);
  if (!_Factory || !mapping || !iPoint || !iCurve || !oFoot || !oImage || !folded || !folded->GetNumberOfPoints()) return E_FAIL;
  int before = 0;
  // The index filled in here picks the stored foot and the stored vectors from which the new point
  // starts.
  ZorUnFoldedAeroGeomTools::Bracket(folded, 0, iPoint[0], before, _Factory->GetResolution());
  const Wire& spine = mapping->GetFrom().GetSpine();
  const ZorMathPoint point = iCurve->EvalPoint(iPoint[0]);
  std::optional<Place> foot;
  const PointSets* const allFeet = ioData.GetListOfMarchOf3DPointsOnSpnFD();
  if (const PointSet* const feet = allFeet ? allFeet->GetOrNull(iEdge) : nullptr; feet && before < feet->GetNumberOfPoints())
    foot = spine.GetPlace(feet->GetPoint(before)[0], feet->GetPoint(before)[1]);
  // Starts from the stored foot, which keeps the point on the same stretch of the spine as its
  // neighbours, and searches the whole spine only if that fails. Unlike in CarryEdge, the nearest
  // place doesn't stand in for a missing foot: the call fails.
  if (foot) foot = spine.FollowFoot(point, *foot);
  if (!foot) foot = spine.FindFoot(point);
  if (!foot) return E_FAIL;
  oFoot[0] = foot->Param.GetValue();
  oFoot[1] = foot->Curve + 1;

  const PointSet *const flat = iLists.FlatMAPVectors.GetOrNull(iEdge), *const side = iLists.FoldedMAPVectors.GetOrNull(iEdge);
  // Both vectors or neither: one set that is too short leaves both pointers null.
  if (flat && side && before < std::min(flat->GetNumberOfPoints(), side->GetNumberOfPoints())) {
    oFlatVector = new ZorMathVector(PointOf(*flat, before) - ZorMathPoint());
    oFoldedVector = new ZorMathVector(PointOf(*side, before) - ZorMathPoint());
  }
  // The record is a copy. What MAPPoint may change in it doesn't reach oFoot, which keeps the foot
  // found above.
  ZorUnFoldedVertex record(nullptr), *known = &record;
  record.Parameter = oFoot[0];
  record.EdgeNumber = oFoot[1];
  const double from[] = {point.X, point.Y, point.Z};
  const bool isThere = MAPPoint(from, oImage, known, ioData, oFlatVector, oFoldedVector) == RC_MapPointOK;
  // Below that version level a point without an image still returns S_OK, as results of older
  // levels have to stay the same; callers there can't tell from the code alone.
  return isThere || !HasReached(ZorQelVersionLevel_UnFoldedAero_MapPointFix) ? S_OK : E_FAIL;
}

// Vectors and tangents.

long ZorUnFoldedAeroOperator::InitializeMAPVectorVq2(ZorUnFoldedAeroDataTransfo& ioData, ZorBody* iPoint, ZorMathVector& oFlat,
                                                     ZorMathVector& oFolded, ZorTopData* iTopData) const {
  if (!ioData.GetMAPVector_FP() || !ioData.GetMAPVector_FD()) return E_FAIL;
  // Copies, so the vectors in the data stay as they are while the outputs are handed on for the
  // new evaluation.
  oFlat = *ioData.GetMAPVector_FP();
  oFolded = *ioData.GetMAPVector_FD();
  // Begins as stable and is passed on by name, so the data hold 1 unless the evaluation changes
  // it.
  unsigned char isStable = 1;
  ZorUnFoldedAeroGeomTools::ReEvaluateMAPVector(_Factory, ioData.GetBTL_FD(), ioData.GetBTL_FP(), ioData.GetBTLReportLaw(),
                                                ioData.GetSur_FP(), ioData.GetSur_FD(), iPoint, oFlat, oFolded, isStable,
                                                iTopData);
  ioData.SetMAPVectorStable(isStable);
  return S_OK;
}

long ZorUnFoldedAeroOperator::InitMAPVectorsVq2(unsigned char& ioVectorMode, ZorMathVector*& oFlat, ZorMathVector*& oFolded,
                                                const PointSet* iFlatVectors, const PointSet* iFoldedVectors) {
  if (!iFlatVectors || !iFoldedVectors) return E_FAIL;
  // Only sets with exactly one vector count as starting vectors. Otherwise the outputs stay as the
  // caller gave them, so they must come in as null or as valid pointers.
  if (iFlatVectors->GetNumberOfPoints() == 1 && iFoldedVectors->GetNumberOfPoints() == 1) {
    oFlat = new ZorMathVector(PointOf(*iFlatVectors, 0) - ZorMathPoint());
    oFolded = new ZorMathVector(PointOf(*iFoldedVectors, 0) - ZorMathPoint());
  }
  // The return value is S_OK here too. Callers have to look at the mode to learn whether there are
  // vectors: two sets of 5 with null outputs end with mode 0.
  if (!oFlat || !oFolded) ioVectorMode = 0;
  return S_OK;
}

// At an end of the points, inwards. The second one may lie on the end.
static std::optional<ZorMathVector> FindTangent(ZorGeoFactory* iFactory, const PointSet& iPoints, bool iIsLast) {
  const int count = iPoints.GetNumberOfPoints();
  if (count < 3) return std::nullopt;
  // Counts from the chosen end: of 6 points, index 0 is point 0 at the start and point 5 at the
  // end. The direction found thus points inwards at both ends.
  const auto get = [&](int index) { return PointOf(iPoints, iIsLast ? count - 1 - index : index); };
  const double resolution = iFactory->GetResolution();
  // Points closer than the resolution give no usable direction. The second one is then skipped and
  // points 0, 2 and 3 are used, which takes a fourth point.
  const bool isNear = get(0).DistanceTo(get(1)) <= resolution || get(1).DistanceTo(get(2)) <= resolution;
  if (isNear && count < 4) return std::nullopt;
  const ZorMathPoint points[] = {get(0), get(isNear ? 2 : 1), get(isNear ? 3 : 2)};
  ZorMathDirection tangent(1, 0, 0);
  if (ZorUnFoldedAeroGeomTools::EvalDirectionFromPoints(iFactory, &points[0], &points[1], &points[2], tangent) != S_OK)
    return std::nullopt;
  return tangent;
}

long ZorUnFoldedAeroOperator::EvalExtrimitiesFirstDerivVq2(PointSet& ioFirst, PointSet& ioSecond,
                                                           ZorMathSetOfPointsNDTwoTangents& ioPoints, PointSet&,
                                                           PointSet&) const {
  // Four points are taken out of each set, two behind the first and two before the last, so six
  // leave just the two ends.
  constexpr int fewest = 6;  // so that the ends stay
  const std::optional<ZorMathVector> first = _Factory ? FindTangent(_Factory, ioPoints, false) : std::nullopt,
                                     last = _Factory ? FindTangent(_Factory, ioPoints, true) : std::nullopt;
  if (!first || !last) return E_FAIL;
  // All sets are checked before the first change, so a failure leaves them and the tangents
  // untouched.
  for (const PointSet* const set : {&ioFirst, &ioSecond, static_cast<PointSet*>(&ioPoints)})
    if (set->GetNumberOfPoints() < fewest) return E_FAIL;
  // The last tangent is found inwards, against the run of the points, and is turned round to run
  // along with them like the first.
  const double tangents[2][3] = {{first->X, first->Y, first->Z}, {-last->X, -last->Y, -last->Z}};
  ioPoints.SetFirstTangent(tangents[0]);
  ioPoints.SetLastTangent(tangents[1]);
  // The three sets lose the same indices and so stay parallel. Of points 0 to 5, removing index 1
  // twice takes 1 and 2, then the last but one goes twice, 4 and 3, and 0 and 5 remain.
  for (PointSet* const set : {static_cast<PointSet*>(&ioPoints), &ioFirst, &ioSecond}) {
    for (int i = 0; i < 2; i++) set->RemovePoint(1);
    for (int i = 0; i < 2; i++) set->RemovePoint(set->GetNumberOfPoints() - 2);
  }
  return S_OK;
}

void ZorUnFoldedAeroOperator::InputWireAnalysisVq2(const ZorWire* iWire, ZorRawCollint& oTangentJunctions, int& oCount) {
  const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(iWire);
  // A closed wire counts one more because its last edge meets the first again. Four edges give 5
  // and four junctions if closed, but 4 and three junctions if open. JoinEdges expects this count.
  oCount = static_cast<int>(edges.size()) + (iWire->IsClosed() ? 1 : 0);
  for (int i = 1; i < oCount; i++) {
    const ZorDirectedEdge &before = edges[static_cast<std::size_t>(i) - 1],
                          &after = edges[static_cast<std::size_t>(i) % edges.size()];
    const double angle = before.GetTangent(before.GetLastParam()).GetAngleTo(after.GetTangent(after.GetFirstParam()));
    // Tangents that run straight against each other count as smooth too. Junction i has to end up
    // at index i, so the list must come in empty.
    oTangentJunctions.Append(angle <= SmoothAngle || angle >= M_PI - SmoothAngle);
  }
}

// A wire that is closed may have an image that isn't.
static void JoinEnds(ZorGeoFactory* iFactory, PointSet& ioBefore, PointSet& ioAfter, bool iHasTangent) {
  const int last = ioBefore.GetNumberOfPoints() - 1;
  const ZorMathPoint ends[] = {PointOf(ioBefore, last), PointOf(ioAfter, 0)};
  const double resolution = iFactory->GetResolution();
  // A wider gap is no inaccuracy but a real opening, as between the ends of a closed wire that
  // unrolls, and must stay.
  if (ends[0].DistanceTo(ends[1]) > ZorWidestGapOfImages * resolution) return;
  const ZorMathPoint middle = ends[0] + (ends[1] - ends[0]) / 2;
  const double joint[] = {middle.X, middle.Y, middle.Z};
  // Both ends move to the same point, so the edges built from them meet exactly: ends at 1 and 3
  // on a line both go to 2.
  ioBefore.SetPoint(last, joint);
  ioAfter.SetPoint(0, joint);
  const auto isTiny = [&](const PointSet& set) { return set.Length() < 2 * resolution && set.GetNumberOfPoints() < 3; };
  auto *const before = dynamic_cast<ZorMathSetOfPointsNDTwoTangents*>(&ioBefore),
              *const after = dynamic_cast<ZorMathSetOfPointsNDTwoTangents*>(&ioAfter);
  // From here on only tangents are set. The ends have already been joined, whether or not a common
  // tangent follows.
  if (!iHasTangent || !before || !after || isTiny(ioBefore) || isTiny(ioAfter)) return;
  std::optional<ZorMathVector> incoming = FindTangent(iFactory, ioBefore, true), outgoing = FindTangent(iFactory, ioAfter, false);
  // Turned to run along the wire, so that it can be compared with the outgoing one. If one of the
  // two can't be found the other serves for both; if neither can, the ends stay without a tangent.
  if (incoming) incoming = -*incoming;
  if (!incoming) incoming = outgoing;
  if (!outgoing) outgoing = incoming;
  // Tangents at a right angle or more apart have no sensible mean, so the corner stays.
  if (!incoming || *incoming * *outgoing <= 0) return;
  // The longer edge has more say: with lengths 3 and 1 the incoming tangent weighs three times as
  // much as the outgoing one.
  const ZorMathDirection common(*incoming * ioBefore.Length() + *outgoing * ioAfter.Length());
  const double tangent[] = {common.X, common.Y, common.Z};
  before->SetLastTangent(tangent);
  after->SetFirstTangent(tangent);
}

void ZorUnFoldedAeroOperator::JoinEdges(int iCount, int iNbEdges, const ZorRawCollint& iTangentJunctions,
                                        const PointSets& ioFlatSets, ZorRawCollint& oDegenerated, bool iHasTangents) const {
  const auto isDegenerated = [&](const PointSet& set) { return set.Length() < _Factory->GetResolution(); };
  for (int i = 1; i < iCount && iNbEdges > 0; i++) {
    // The remainders close the ring. With 3 edges and a count of 4, the pairs are 1 and 2, 2 and
    // 3, then 3 and 1. A single closed edge is joined to itself.
    PointSet *const before = ioFlatSets.GetOrNull((i - 1) % iNbEdges + 1), *const after = ioFlatSets.GetOrNull(i % iNbEdges + 1);
    if (!before || !after) return;
    JoinEnds(_Factory, *before, *after, iHasTangents && i <= iTangentJunctions.Size() && iTangentJunctions[i]);
    // Measured after the joint, since moving the ends changes the length.
    oDegenerated.Append(isDegenerated(*before));
  }
  // In an open wire the last edge is no one's predecessor and would be left out. With this there
  // is one entry for each edge, open or closed.
  if (iCount == iNbEdges && ioFlatSets.GetOrNull(iNbEdges)) oDegenerated.Append(isDegenerated(*ioFlatSets[iNbEdges]));
}

void ZorUnFoldedAeroOperator::C0C1OuputWireVq2(int iCount, int iNbEdges, const ZorRawCollint& iTangentJunctions,
                                               const PointSets& ioFlatSets, ZorRawCollint& oDegenerated) const {
  // Common tangents are asked for only below that version level and with both switches off.
  // Otherwise ends are joined in position alone.
  const bool hasTangents = !HasReached(ZorQelVersionLevel_UnFoldedAero_DefaultC1Continuity) &&
                           !ZorSwitch.UnFoldedAero_ForceBestPreciseMode && !ZorSwitch.UnFoldedAero_VectorsExtremitiesReport;
  JoinEdges(iCount, iNbEdges, iTangentJunctions, ioFlatSets, oDegenerated, hasTangents);
}

// What stays known.

long ZorUnFoldedAeroOperator::StickMappingVq2(ZorBody* iResult, int iNbEdges, const ZorUnFoldedListOfSets& iLists,
                                              const ZorUnFoldedAeroDataTransfo&) const {
  if (!_Factory || !iResult || !_TopData.GetSoftwareConfiguration()) return E_FAIL;
  // Nothing needs to be kept then, which isn't an error. MapWireBody therefore sets _RelimitedWire
  // before it calls this.
  if (!_IsOnSupport || !_RelimitedWire) return S_OK;
  const std::unique_ptr<Wire> result = Wire::Create(iResult);
  if (!result) return E_FAIL;
  PointSet from(3), to(3);
  double distance;
  for (int i = 1; i <= std::min({iNbEdges, iLists.FlatPoints.Size(), iLists.FoldedPoints.Size(), iLists.DegeneratedSets.Size()});
       i++)
    for (int j = 0; !iLists.DegeneratedSets[i] && j < iLists.FlatPoints[i]->GetNumberOfPoints(); j++) {
      const Place place = result->GetCurve().FindNearest(PointOf(*iLists.FlatPoints[i], j), distance);
      from.AddPoint(ZorMathPoint(iLists.FoldedPoints[i]->GetPoint(j)[0], i, 0));
      to.AddPoint(ZorMathPoint(place.Param.GetValue(), place.Curve + 1, 0));
    }
  // Entry n of one array belongs to entry n of the other. The pairs are written together above and
  // must not be reordered singly.
  ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(_RelimitedWire->GetDomain(1), from);
  ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(result->GetWire(), to);
  return S_OK;
}

// Points in space on the edges of both wires, if each has one image.
static void LeavePoints(const Wire& iWire, const ZorUnFoldedListOfSets& iLists, const ZorBody* ioResult) {
  const std::vector<ZorDirectedEdge> images = ZorGetDirectedEdges(ioResult->GetDomain(1));
  // Edges and images are paired by index alone below, which holds only if the counts agree and no
  // image was degenerated.
  if (static_cast<int>(images.size()) != iWire.GetCurve().GetNumberOfCurves() || iLists.DegeneratedSets.Locate(1)) return;
  for (std::size_t i = 0; i < images.size(); i++) {
    const int edge = static_cast<int>(i);
    PointSet from(3);
    for (int j = 0; j < iLists.FoldedPoints[edge + 1]->GetNumberOfPoints(); j++)
      from.AddPoint(iWire.GetCurve().GetPiece(edge).Curve->EvalPoint(iLists.FoldedPoints[edge + 1]->GetPoint(j)[0]));
    ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(iWire.GetCurve().GetEdge(edge), from);
    ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(images[i].Edge, *iLists.FlatPoints[edge + 1]);
  }
}

void ZorUnFoldedAeroOperator::CleanVq2(ZorUnFoldedListOfSets& ioLists) {
  // These three lists own their sets; folded points and passages belong to others and stay.
  // Emptying the lists makes a second call harmless, as happens when CarryEdges starts anew and
  // the lists are later destroyed.
  for (PointSets* const list : {&ioLists.FlatPoints, &ioLists.FlatMAPVectors, &ioLists.FoldedMAPVectors}) {
    for (const PointSet* const set : *list) delete set;
    list->Empty();
  }
}

// Wires.

static bool TurnsBack(const PointSet& iPoints) {
  // Compares each step with the one before it. A negative product means a turn of more than a
  // right angle; repeated points give 0 and don't count.
  for (int i = 2; i < iPoints.GetNumberOfPoints(); i++)
    if ((PointOf(iPoints, i) - PointOf(iPoints, i - 1)) * (PointOf(iPoints, i - 1) - PointOf(iPoints, i - 2)) < 0) return true;
  return false;
}

// For a moment an image may run back on itself, as where the wire touches the centre of the spine's bend. More is an error.
static void CheckTurns(ZorGeoFactory* iFactory, const PointSets& iImages) {
  constexpr double moment = 100;  // in resolutions
  for (const PointSet* const image : iImages) {
    // A copy, because points closer than the moment are taken out of it, while the images
    // themselves have to keep theirs to match the folded points.
    PointSet points = *image;
    points.RemoveMultiplePoints(moment * iFactory->GetResolution());
    ZorRawCollint turns;
    if (points.GetNumberOfPoints() > 2) ZorUnFoldedAeroGeomTools::IsSetOfPointTwisted(iFactory, &points, &turns);
  }
}

// Begins with even steps where points are added, or none are known. Each edge begins its search for feet where the last one has
// ended.
bool ZorUnFoldedAeroOperator::CarryEdges(const Wire& iWire, const PointSets& ioFeet, const ZorWoundWire* iWound, bool iAddsPoints,
                                         ZorUnFoldedListOfSets& ioLists, ZorUnFoldedAeroDataTransfo& ioData) const {
  // Images of an earlier try have to go first, or new ones would be appended behind them and no
  // longer be found under their edge number.
  CleanVq2(ioLists);
  for (int i = 1; i <= iWire.GetCurve().GetNumberOfCurves(); i++) {
    const ZorLimitedCurve& piece = iWire.GetCurve().GetPiece(i - 1);
    PointSet &points = *ioLists.FoldedPoints[i], &feet = *ioFeet[i];
    // The number stored with the points is kept and may differ from i. Only an empty set takes i.
    const double edge = points.GetNumberOfPoints() ? points.GetPoint(0)[1] : i;
    if (iAddsPoints || points.GetNumberOfPoints() < FewestPoints) {
      points.Reset();
      for (const ZorCarriedPoint& step : iAddsPoints ? ZorTakeSteps(piece) : ZorTakeSteps(piece, AllPoints))
        AddPlace(points, step.Param, edge);
      while (feet.GetNumberOfPoints() > 1) feet.RemovePoint(1);
    }
    const double ends[2][2] = {{piece.GetFirstParam().GetValue(), edge}, {piece.GetLastParam().GetValue(), edge}};
    // Known points may stop slightly short of the edge's ends. Setting the first and last to the
    // exact limits makes neighbouring edges start and end at the same point of the wire.
    points.SetPoint(0, ends[0]);
    points.SetPoint(points.GetNumberOfPoints() - 1, ends[1]);
    // The previous edge has just been carried, so its set ends with the foot of the point both
    // edges share.
    if (i > 1 && !feet.GetNumberOfPoints()) feet.AddPoint(ioFeet[i - 1]->GetPoint(ioFeet[i - 1]->GetNumberOfPoints() - 1));
    if (!CarryEdge(i, piece.Curve, &feet, iWound, iAddsPoints, ioLists, ioData)) return false;
    const PointSet *const before = ioLists.FlatPoints.GetOrNull(i - 1), *const image = ioLists.FlatPoints[i];
    // Neighbouring edges share that point, so images further apart mean that the mapping has
    // jumped. The closing joint isn't compared, since the image of a closed wire may be open.
    if (before && PointOf(*before, before->GetNumberOfPoints() - 1).DistanceTo(PointOf(*image, 0)) >
                      ZorWidestGapOfImages * _Factory->GetResolution())
      return false;
  }
  return true;
}

// Returns null on failure, with no relimited wire remembered from this or an earlier call. With
// iAddsPoints the points are refined while carrying; without it the known ones are used, or even
// steps where there are too few.
ZorBody* ZorUnFoldedAeroOperator::MapWireBody(ZorBody* iBody, ZorUnFoldedAeroDataTransfo& ioData, const Shells& iShells,
                                              bool iAddsPoints) {
  ForgetWire();
  if (!IsReady() || !GetMapping(ioData)) return nullptr;
  const ZorSkinMapping& mapping = *ioData.GetMapping();
  const bool hasFeet = iAddsPoints || FollowsSpine(ioData);
  ZorBody* const part = hasFeet ? FindPartOverSpine(iBody, ioData, iAddsPoints) : iBody;
  // Owns the part only if it is a new body, since iBody belongs to the caller. Each early return
  // below then frees it.
  ZorTemporary<ZorBody> owner(part == iBody ? nullptr : part);
  const std::unique_ptr<Wire> wire = Wire::Create(part);
  if (!wire) return nullptr;
  const int count = wire->GetCurve().GetNumberOfCurves();

  // Those of the data where there are any.
  struct OwnLists : ZorUnFoldedListOfSets {
    using ZorUnFoldedListOfSets::ZorUnFoldedListOfSets;
    // Frees the images on every way out, including the early returns.
    ~OwnLists() { CleanVq2(*this); }
  } lists(_Factory);
  std::vector<std::unique_ptr<PointSet>> others;
  PointSets allFeet;
  // Sets of the data are taken only when there is one for each edge, as they are found by edge
  // number.
  const bool isTold = hasFeet && ioData.GetListOfMarchOf3DPointsFD() && ioData.GetListOfMarchOf3DPointsFD()->Size() == count;
  for (int i = 1; i <= count; i++) {
    PointSet *points = nullptr, *feet = nullptr, *passages = nullptr;
    if (!isTold ||
        ioData.GetMarchOf3DPointsFromEdgeNumber(i, wire->GetCurve().GetPiece(i - 1).Curve, points, feet, passages, 1) != S_OK) {
      // Empty sets make CarryEdges take even steps. The lists hold plain pointers, so others keeps
      // these sets alive until the end.
      points = others.emplace_back(new PointSet(2)).get();
      feet = others.emplace_back(new PointSet(2)).get();
    }
    lists.FoldedPoints.Append(points);
    lists.CuttingPoints.Append(passages);
    lists.EdgeOrientations.Append(1);
    allFeet.Append(feet);
  }
  if (!CarryEdges(*wire, allFeet, nullptr, iAddsPoints, lists, ioData)) {
    // The wound wire is a second try for wires the skin mapping can't carry, or carries with gaps.
    // CarryEdges drops the images of the first try itself.
    const ZorWoundWire wound(*wire, mapping);
    if (!wound.IsKnown() || !CarryEdges(*wire, allFeet, &wound, iAddsPoints, lists, ioData)) return nullptr;
  }
  // Images shorter than the resolution are left out, since the order of their points says nothing.
  const auto isTwisted = [&](const PointSet* image) { return image->Length() > _Factory->GetResolution() && TurnsBack(*image); };
  _IsTwisted = HasReached(ZorQelVersionLevel_UnFoldedAero_Twist) && std::ranges::any_of(lists.FlatPoints, isTwisted);
  if (_IsTwisted) CheckTurns(_Factory, lists.FlatPoints);

  ZorRawCollint junctions;
  int joints = 0;
  InputWireAnalysisVq2(wire->GetWire(), junctions, joints);
  // Joining comes after the check for turns and before the edges are built, which need the common
  // ends and tangents.
  if (iAddsPoints)
    C0C1OuputWireVq2(joints, count, junctions, lists.FlatPoints, lists.DegeneratedSets);
  else
    JoinEdges(joints, count, junctions, lists.FlatPoints, lists.DegeneratedSets, !ZorSwitch.UnFoldedAero_ForceBestPreciseMode);
  // Edges can be matched to the target shell only if both shells are given; one alone has no
  // effect.
  const bool hasShells = iShells.Start && iShells.Target;
  if (hasShells) {
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(_TopData.GetSoftwareConfiguration()));
    ZorTopData data(_TopData.GetSoftwareConfiguration(), journal);
    ZorUnFoldedAeroToolkitUtilities::FollowTopologicalInformations(_Factory, part, iShells.Start, iShells.Target,
                                                                   mapping.GetTo().GetSkin(), lists.FlatPoints,
                                                                   lists.EdgeOrientations, count, &data);
  }
  ZorWireImage image(*wire);
  for (int i = 1; i <= count; i++) {
    std::vector<double> params;
    for (int j = 0; j < lists.FoldedPoints[i]->GetNumberOfPoints(); j++) params.push_back(lists.FoldedPoints[i]->GetPoint(j)[0]);
    // The cast to a reference throws for another type. It holds because CarryEdge appends sets
    // with two tangents only.
    image.AddEdge(params, dynamic_cast<const ZorMathSetOfPointsNDTwoTangents&>(*lists.FlatPoints[i]));
  }
  for (int i = 1; hasShells && i <= count; i++) {
    ZorWireImage::Edge& edge = image.GetEdges()[static_cast<std::size_t>(i) - 1];
    // Only images that have a curve and come from an edge of the start shell may take over a curve
    // of the target shell.
    if (!edge.Curve.Curve || !ZorLiesOnEdge(wire->GetCurve().GetEdge(i - 1), iShells.Start)) continue;
    const PointSet& points = *lists.FlatPoints[i];
    const int last = points.GetNumberOfPoints() - 1;
    // The first, middle and last image have to lie near the same shell edge. With 5 points the
    // middle one is index 2; with 2 points it is the last again.
    if (const auto curve = ZorFindShellCurve(iShells.Target, PointOf(points, 0), PointOf(points, (last + 1) / 2),
                                             PointOf(points, last), NearEdge * _Factory->GetResolution()))
      edge.Curve = *curve;
  }
  ZorBody* const result = image.CreateBody(mapping.GetTo().GetSkin(), _TopData);
  if (!result) return nullptr;
  // Remembered only once the result exists. Moving the owner keeps a new part alive beyond this
  // call; if part is iBody the owner is empty and the caller must keep the body.
  _RelimitedWire = part;
  _OwnRelimitedWire = std::move(owner);
  // Added points go into arrays on both wires as pairs of places, known points as points in space
  // on the edges. Both read the lists, so this has to come before those are cleaned up.
  if (iAddsPoints)
    StickMappingVq2(result, count, lists, ioData);
  else if (_IsOnSupport)
    LeavePoints(*wire, lists, result);
  return result;
}

// Carries the wire with the points known from the data and adds none between them. A null wire
// gives a null result and E_FAIL.
long ZorUnFoldedAeroOperator::MAPWireBodyNew(ZorBody* iWire, ZorBody*& oResult, ZorUnFoldedAeroDataTransfo& ioData, unsigned char,
                                             ZorBody* iShellStart, ZorBody* iShellTarget) {
  oResult = iWire ? MapWireBody(iWire, ioData, {iShellStart, iShellTarget}, false) : nullptr;
  return oResult ? S_OK : E_FAIL;
}
// Differs from MAPWireBodyNew only in that points are added while carrying, which also makes
// MapWireBody look for feet on the spine in each case.
long ZorUnFoldedAeroOperator::MAPWireVq2(ZorBody* iWire, ZorBody*& oResult, ZorUnFoldedAeroDataTransfo& ioData, unsigned char,
                                         ZorBody* iShellStart, ZorBody* iShellTarget) {
  oResult = iWire ? MapWireBody(iWire, ioData, {iShellStart, iShellTarget}, true) : nullptr;
  return oResult ? S_OK : E_FAIL;
}
