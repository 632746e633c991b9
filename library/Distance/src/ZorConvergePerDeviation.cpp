/*
 * Moves a pair of points, one on each of two bodies, uphill until their distance stops growing,
 * and keeps the longest pair met. RunOperator calls InitNewton, which puts the given points on
 * their bodies, then Converge, which steps over the faces and, where that gets stuck, along an
 * edge. Climb tries a step on a copy of _Current: Move shifts the leading side, Follow finds the
 * matching place on the other body, and the copy replaces _Current if the distance has grown.
 * SetBest carries the pair into the _Best fields, which the getters read.
 */
#include "ZorConvergePerDeviation.h"

#include <algorithm>
#include <cmath>

#include "ZorDistanceTrace.h"
#include "ZorGeometricSupport.h"
#include "ZorPairSystem.h"
#include "search/ZorFacePosition.h"
#include "topology/ZorOperatorDoor.h"

// Sides[0] belongs to the first body, Sides[1] to the second. Distance doesn't follow the points
// by itself: once one has moved, Measure must run before distances are compared, which Follow does
// at its end.
struct ZorConvergePerDeviation::Pair {
  ZorGeometricSupport Sides[2];
  double Distance = 0;
  void Measure() { Distance = Sides[0].Point.DistanceTo(Sides[1].Point); }
};

namespace {

// A distance has to grow by more than this for a step to count; a change within it, up or down,
// can mean that the pair has settled.
constexpr double TolConverge = 1e-10;

// What carries a point, as far as the steps know it.
enum SupportKind { AtVertex = 0, OnEdge = 1, InFace = 2 };

// The ends are tested before OnEdge is returned, because a side at a vertex has an Edge as well.
// Within the resolution of either end it counts as AtVertex, and Converge then doesn't climb along
// that edge.
SupportKind KindOf(const ZorGeometricSupport& iSide) {
  if (!iSide.Edge) return InFace;
  const double resolution = iSide.Edge->GetFactory()->GetResolution();
  for (const ZorVertex* vertex : {iSide.Edge->GetStartVertex(), iSide.Edge->GetEndVertex()})
    if (vertex && vertex->GetMathPoint().DistanceTo(iSide.Point) <= resolution) return AtVertex;
  return OnEdge;
}

// An error means that nothing was found.
template <class Search>
ZorGeometricSupport Try(const Search& iSearch) {
  try {
    return iSearch();
  } catch (ZorXHContext&) {
    return {};
  }
}
ZorGeometricSupport FindFoot(const ZorBody* iBody, const ZorMathPoint& iPoint) {
  return Try([&] { return ZorGeometricSupport::FindGeometricSupportFromPoint(iBody, iPoint); });
}
ZorGeometricSupport FindNearest(const ZorBody* iBody, const ZorMathPoint& iPoint) {
  return Try([&] { return ZorGeometricSupport::FindMinDistGeometricSupportFromPoint(iBody, iPoint); });
}

// On failure oSide keeps its old value, so calls can be chained with && and ||, and a fallback
// still starts from an intact place.
bool Take(const ZorGeometricSupport& iFound, ZorGeometricSupport& oSide) {
  if (iFound.IsFound()) oSide = iFound;
  return iFound.IsFound();
}

// The edge's end parameters are converted to those of PCurve, because Move compares them with a
// CrvParam on that curve. The side must have an Edge.
ZorCrvLimits LimitsOf(const ZorGeometricSupport& iSide) {
  const ZorEdgeCurve* const edgeCurve = iSide.Edge->GetEdgeCurve();
  return {edgeCurve->Convert(iSide.Edge->GetStartParam(), iSide.PCurve),
          edgeCurve->Convert(iSide.Edge->GetEndParam(), iSide.PCurve)};
}

// Reads the normal at SurParam, not at Point, so the two have to be kept in step whenever a side
// moves.
ZorMathDirection NormalOf(const ZorGeometricSupport& iSide) {
  ZorMathDirection normal;
  iSide.Surface->GetNormal(iSide.SurParam, normal);
  return normal;
}

// Where the normal of a place meets the other body near a point there. What it meets farther away belongs to another pair.
ZorGeometricSupport FollowNormal(const ZorGeometricSupport& iSide, const ZorBody* iBody, const ZorMathPoint& iNear) {
  const ZorGeometricSupport hit =
      Try([&] { return ZorGeometricSupport::FindGeometricSupportFromPoint(iBody, iSide.Point, NormalOf(iSide), iNear); });
  // The allowance grows with the gap: with the points 10 apart, a hit up to 20 from iNear, plus
  // the resolution, is taken and one at 25 is dropped. The resolution leaves some reach when both
  // points coincide.
  const double reach = 2 * iSide.Point.DistanceTo(iNear) + iBody->GetFactory()->GetResolution();
  return hit.IsFound() && hit.Point.DistanceTo(iNear) <= reach ? hit : ZorGeometricSupport();
}

// Whether the second point lies along the first one's normal.
bool CheckOrtho(const ZorGeometricSupport (&iSides)[2]) {
  constexpr double Tolerance = 0.01;  // degrees
  const ZorMathDirection apart(iSides[1].Point - iSides[0].Point);
  const double angle = apart.GetAngleTo(NormalOf(iSides[0])) * ZorRadianToDegree;
  // Both ends of the range pass, since the other body may lie on either side of the skin: 0.005
  // and 179.995 degrees are fine, 0.02 is not.
  const bool isAlong = angle <= Tolerance || angle >= 180 - Tolerance;
  ZorQelOutput::GetOut() << (isAlong ? "---> CheckOrtho OK, AngDegree =  " : "!!!! CheckOrtho KO, AngDegree =  ") << angle
                         << "\n";
  return isAlong;
}

}  // namespace

ZorConvergePerDeviation::ZorConvergePerDeviation(ZorBody* iFirst, ZorBody* iSecond, const ZorMathPoint& iFirstPoint,
                                                 const ZorMathPoint& iSecondPoint, ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopOperator(iFactory, iTopData), _Current(std::make_unique<Pair>()) {
  if (!iFirst || !iSecond || !iFactory || !iTopData || !iTopData->GetSoftwareConfiguration()) {
    ZorQelnull();
    return;
  }
  _Body1 = iFirst;
  _Body2 = iSecond;
  // The start points serve as the result until SetBest replaces them, so GetMathPoints still hands
  // them out after InitNewton has failed.
  _Current->Sides[0].Point = _BestPoint1 = iFirstPoint;
  _Current->Sides[1].Point = _BestPoint2 = iSecondPoint;
  _Current->Measure();
  _BestDistance = _Current->Distance;
}
ZorConvergePerDeviation::~ZorConvergePerDeviation() = default;

void ZorConvergePerDeviation::GetMathPoints(ZorMathPoint& oFirst, ZorMathPoint& oSecond) const {
  oFirst = _BestPoint1;
  oSecond = _BestPoint2;
}
void ZorConvergePerDeviation::GetSupportCells(ZorCell*& oFirst, ZorCell*& oSecond) const {
  oFirst = _BestCell1;
  oSecond = _BestCell2;
}

void ZorConvergePerDeviation::Warn(const char* iKey) {
  AppendWarning(ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(iKey, "ZorTopologicalOperators")));
}

// The return value is 0 on failure too; a failed start or climb shows up as a warning. When the
// climb fails, the pair found by InitNewton remains the result.
int ZorConvergePerDeviation::RunOperator() {
  ZorRequireInModel({_Body1, _Body2});
  ZorQelOutput& out = ZorQelOutput::GetOut();
  out << Rule << "---> InitNewton \n";
  const bool isReady = InitNewton() >= 0;
  out << ShortRule << "Results after exacting (InitNewton):\n" << ShortRule;
  if (!isReady) {
    out << "InitNewton Exacting Failed!!\n";
    Warn("TopOpInDistanceMaxWarning_ERR_5019");
    return 0;
  }
  for (int side = 0; side < 2; side++) {
    const ZorMathPoint& point = _Current->Sides[side].Point;
    out << "Point " << side + 1 << " : X : " << point.X << " Y : " << point.Y << " Z : " << point.Z << "\n";
  }
  out << "Distance :" << _BestDistance << "\n";
  for (int side = 0; side < 2; side++)
    out << "Persistent Tag Surface " << side + 1 << " : " << _Current->Sides[side].Surface->GetPersistentTag() << "\n";
  out << Rule << "---> Converge \n";
  const bool hasConverged = Converge() == ZorMathOK;
  out << (hasConverged ? "Convergence OK!!\n" : "Convergence Failed!!\n");
  if (!hasConverged) Warn("TopOpInDistanceMaxWarning_ERR_5021");
  return 0;
}

HRESULT ZorConvergePerDeviation::InitNewton() {
  if (!GetFactory() || !_Body1 || !_Body2) {
    ZorQelnull();
    return E_FAIL;
  }
  ZorGeometricSupport &first = _Current->Sides[0], &second = _Current->Sides[1];
  if (!Take(FindFoot(_Body1, _BestPoint1), first) && !Take(FindNearest(_Body1, _BestPoint1), first)) return E_FAIL;
  // The first side's normal decides where the second side goes. If it misses, the second start
  // point is dropped onto its own body and the first side is found anew from there, so that the
  // two still belong together; both searches must succeed.
  if (!Take(FollowNormal(first, _Body2, _BestPoint2), second) &&  // it may pass by
      (!Take(FindFoot(_Body2, _BestPoint2), second) || !Take(FindFoot(_Body1, second.Point), first)))
    return E_FAIL;
  _Current->Measure();
  // Lies below any real distance, so SetBest accepts this pair even if it is shorter than the
  // points given to the constructor, or has distance 0.
  _BestDistance = -1;
  SetBest();
  return S_OK;
}

// Success means that at least one step has grown or settled: a later Stuck, or running out of
// steps, doesn't undo it. Being stuck in the very first round is the failure, and then the kinds
// of support are told.
ZorMathDiagnostic ZorConvergePerDeviation::Converge() {
  ZorMathDiagnostic diagnostic = ZorMathFailure;
  constexpr int MostSteps = 100;
  for (int step = 0; step < MostSteps; step++) {
    // From a border the way up may lead back into the face or on to the next one, else along the border.
    Outcome outcome = ClimbOverFaces();
    // The first side's edge is tried before the second's, and the loop ends once one of them is no
    // longer stuck.
    for (int side = 0; side < 2 && outcome == Stuck; side++)
      if (KindOf(_Current->Sides[side]) == OnEdge) outcome = ClimbAlongEdge(side);
    if (outcome != Stuck) diagnostic = ZorMathOK;
    if (outcome == Grown) continue;
    if (diagnostic != ZorMathOK) {
      for (int side = 0; side < 2; side++)
        if (const SupportKind kind = KindOf(_Current->Sides[side]); kind != InFace)
          ZorQelOutput::GetOut() << "Body " << side + 1 << (kind == AtVertex ? " Vertex Case\n" : " Edge Case\n");
    }
    break;
  }
  return diagnostic;
}

ZorConvergePerDeviation::Outcome ZorConvergePerDeviation::ClimbOverFaces() {
  ZorQelOutput::GetOut() << "$$$$$  CASE SUR/SUR  $$$$$\n";
  const auto movingPointOf = [](const ZorGeometricSupport& side) {
    ZorSurEvalLocal local;
    side.Surface->Eval(side.SurParam, ZorSurEvalCommand::Point | ZorSurEvalCommand::First | ZorSurEvalCommand::Second, local);
    return ZorMovingPoint(local);
  };
  const ZorPairSystem system(movingPointOf(_Current->Sides[0]), movingPointOf(_Current->Sides[1]));
  double step[4];
  // The call with true is the fallback for when the one with false yields no step; if both fail,
  // Converge goes on to the edges.
  if (system.FindStepToFarthest(false, step) != ZorMathOK && system.FindStepToFarthest(true, step) != ZorMathOK) return Stuck;
  // The four values are two per side. The second side leads with its own two, from step + 2; the
  // first two go unused because Follow derives the first side anew.
  return Climb(1, false, step + 2);
}

// The distance along an edge has no short formula, on the first skin even less: a parabola through three places tells the summit.
ZorConvergePerDeviation::Outcome ZorConvergePerDeviation::ClimbAlongEdge(int iSide) {
  ZorQelOutput::GetOut() << (iSide == 0 ? "$$$$$  CASE CRV/SUR  $$$$$\n" : "$$$$$  CASE SUR/CRV  $$$$$\n");
  const ZorCrvLimits limits = LimitsOf(_Current->Sides[iSide]);
  const double length = limits.GetHigh().GetValue() - limits.GetLow().GetValue(), nearby = 1e-3 * length;
  // Probes a copy, so _Current stays put. A probe that leaves the edge or finds no partner counts
  // as no change in distance.
  const auto riseAt = [&](double way) {
    Pair pair = *_Current;
    bool hasLeft = false;
    return Move(pair, iSide, true, way, 0, hasLeft) && !hasLeft && Follow(pair, iSide) ? pair.Distance - _Current->Distance : 0;
  };
  const double before = riseAt(-nearby), after = riseAt(nearby);
  // The rise at the present place is 0, which leaves these central differences. With nearby = 1,
  // before = -3 and after = 1, slope is 2 and bend is -2, so the step is 1: the summit of 2x - x *
  // x.
  const double slope = (after - before) / (2 * nearby), bend = (after + before) / (nearby * nearby);
  const double farthest = length / 4;
  // Without a downward bend there is no summit to aim at, so a quarter of the edge is taken
  // uphill, or forwards if the slope is 0. The clamp holds back the huge step that an almost flat
  // parabola would give.
  const double step = bend < 0 ? std::clamp(-slope / bend, -farthest, farthest) : std::copysign(farthest, slope);
  return Climb(iSide, true, &step);
}

// The leader steps and the other side follows. A step after which the distance is smaller is shortened.
ZorConvergePerDeviation::Outcome ZorConvergePerDeviation::Climb(int iLeader, bool iIsOnEdge, const double* iStep) {
  ZorQelOutput& out = ZorQelOutput::GetOut();
  constexpr double Shortest = 1e-4;
  // The shares run 1, 1/4, 1/16 and so on to 1/4096, seven tries in all. A step that can't be
  // made, or finds no partner, is shortened in the same way.
  for (double share = 1; share > Shortest; share /= 4) {
    Pair next = *_Current;
    bool hasLeft = false;
    if (!Move(next, iLeader, iIsOnEdge, share * iStep[0], iIsOnEdge ? 0 : share * iStep[1], hasLeft) || !Follow(next, iLeader))
      continue;
    const double growth = next.Distance - _Current->Distance;
    if (growth > TolConverge) {
      *_Current = next;
      out << "---> ite OK \n";
      SetBest();
      return Grown;
    }
    // A shortened step changes the distance little anywhere, so it proves no summit. Nor does one
    // that left its face or edge, as it ended elsewhere than computed.
    if (share == 1 && !hasLeft && growth >= -TolConverge) {
      out << "---> StopIt CONVERGE OK ZorFabs(Distance - DistanceRef) <= TolConverge\n";
      return Settled;
    }
  }
  out << "---> StopIt : Decreasing distance\n";
  return Stuck;
}

// Where the step leads out of the face or edge, the nearest point of the body takes the side over.
bool ZorConvergePerDeviation::Move(Pair& ioPair, int iSide, bool iIsOnEdge, double iU, double iV, bool& oHasLeft) {
  ZorGeometricSupport& side = ioPair.Sides[iSide];
  // The way is the tangent times the step, a straight line in space from the old point. One longer
  // than _StepMax3D is refused before any search, and Climb then tries a shorter one. A failed
  // search overwrites the side, so callers pass a copy of the pair.
  const auto leave = [&](const ZorMathVector& way, const char* box) {
    oHasLeft = true;
    ZorQelOutput::GetOut() << " Pt" << iSide + 1 << " out of " << box << " -> Step = " << way.Norm() << "\n";
    if (way.Norm() > _StepMax3D) return false;
    side = FindNearest(iSide ? _Body2 : _Body1, side.Point + way);
    if (!side.IsFound()) Warn("TopOpInDistanceMaxWarning_ERR_5020");
    return side.IsFound();
  };
  if (iIsOnEdge) {
    const ZorCrvParam target = side.PCurve->CreateParam(side.CrvParam.GetValue() + iU);
    if (!LimitsOf(side).IsContaining(target))
      return leave(side.PCurve->Eval(side.CrvParam, ZorCrvEvalCommand::EvalFirstDerivative).First * iU, "EdgeBox");
    side.CrvParam = target;
    side.SurParam = side.PCurve->EvalSurParam(target);
  } else {
    const ZorSurParam target{side.SurParam.U + iU, side.SurParam.V + iV};
    // Lying within the limits isn't enough, as the face may fill just a part of them. A Side of 0
    // counts as having left, too.
    if (!side.Face->GetLimits()->IsContaining(target) || ZorFindPosition(side.Face, target).Side >= 0) {
      ZorSurEvalLocal local;
      side.Surface->Eval(side.SurParam, ZorSurEvalCommand::Point | ZorSurEvalCommand::First, local);
      return leave(local.U * iU + local.V * iV, "FaceBox");
    }
    side.TakeFace(side.Face, target);
  }
  // Reached by steps that stayed inside; after leaving, the search has already supplied the point.
  side.Point = side.Surface->EvalPoint(side.SurParam);
  return true;
}

// From the first skin along its normal, from the second one to the nearest foot. Beyond the border of the first skin there is
// none: the pair then stands on that border.
bool ZorConvergePerDeviation::Follow(Pair& ioPair, int iLeader) const {
  ZorGeometricSupport &first = ioPair.Sides[0], &second = ioPair.Sides[1];
  // If the second side leads and has a foot on the first body, that foot completes the pair.
  // Otherwise the first side rules: the second is moved to where the first one's normal meets its
  // body, even if it was the leader.
  if (iLeader == 0 || !Take(FindFoot(_Body1, second.Point), first)) {
    if (iLeader == 1 && !Take(FindNearest(_Body1, second.Point), first)) return false;
    if (!Take(FollowNormal(first, _Body2, second.Point), second)) return false;
    Take(FindFoot(_Body1, second.Point), first);  // another one may be nearer
  }
  ioPair.Measure();
  return true;
}

void ZorConvergePerDeviation::SetBest() {
  ZorQelOutput& out = ZorQelOutput::GetOut();
  out << "---> SetBest \n";
  // Told for the trace alone: a pair that fails this check can still become the best.
  CheckOrtho(_Current->Sides);
  // At equal distance the earlier pair stays.
  const bool isBetter = _Current->Distance > _BestDistance;
  out << (isBetter ? "---> SetBest OK, NewDist =  " : "---> SetBest KO, NewDist =  ") << _Current->Distance
      << (isBetter ? " > OldDist =  " : " < OldDist =  ") << _BestDistance << "\n";
  if (!isBetter) return;
  _BestDistance = _Current->Distance;
  _BestPoint1 = _Current->Sides[0].Point;
  _BestPoint2 = _Current->Sides[1].Point;
  _BestCell1 = _Current->Sides[0].Cell;
  _BestCell2 = _Current->Sides[1].Cell;
}
