/*
 * Supplies the Newton steps that bring two places on faces, edges or vertices nearer to each
 * other. NewtonStep picks a case by the dimensions of the two supports, and the five cases with
 * some freedom meet in Step, which solves for a move of both places, shortens it until it fits and
 * halves it while the distance grows. When that fails or no longer changes anything, TakeNearest
 * tries the nearest place to the other side instead. The steps compare with the current distance
 * of the base class, so InitNewton has to measure it first.
 */
#include "ZorDistanceBodyBodyConvergeGen.h"

#include <algorithm>
#include <cmath>

#include "ZorPairSystem.h"
#include "stream/ZorQelVersionLevel.h"

namespace {

// One place of the pair: where the step starts and where it leads.
struct Side {
  ZorTopoEval* Eval;
  // Stays untouched, so that GoBack can begin again from here. Moved is the copy that travels.
  const ZorTopoEvalParam* Start;
  ZorTopoEvalParam* Moved;
  // 2 on a face, 1 on an edge, 0 on a vertex. It also tells how many entries of Step and of the
  // tangents count.
  int Freedom;
  ZorMovingPoint Place;
  double Step[2] = {0, 0};
  double Share = 1;  // of the step that fits
  int IsChanged = 0;

  Side(ZorTopoEval* iEval, const ZorTopoEvalParam* iStart)
      : Eval(iEval), Start(iStart), Moved(iEval->CreateParam(iStart)), Freedom(iEval->GetParamSupportDimension(iStart)) {}

  // Newton's method needs first and second derivatives along the free directions, so a face and an
  // edge are evaluated up to the second. A vertex has no direction and needs its point alone.
  bool Evaluate() {
    if (Freedom == 2) {
      ZorSurEvalLocal local;
      if (!Eval->Evaluate(Start, ZorSurEvalCommand::Point | ZorSurEvalCommand::First | ZorSurEvalCommand::Second, local))
        return false;
      Place = ZorMovingPoint(local);
    } else if (Freedom == 1) {
      ZorCrvEvalLocal local;
      if (!Eval->MonoParEvaluate(Start, ZorCrvEvalCommand::EvalUpToSecondDerivative, local)) return false;
      Place = ZorMovingPoint(local);
    } else {
      double coords[3] = {0, 0, 0};
      ZorCell* cell = nullptr;
      if (!Eval->EvalPoint(Start, coords, cell) || !cell) return false;
      Place = ZorMovingPoint(ZorMathPoint(coords[0], coords[1], coords[2]));
    }
    return true;
  }

  // Share and IsChanged receive the outcome. A vertex doesn't move, so there they keep 1 and 0,
  // and it never shortens the step of the other side.
  void Move() {
    ZorTopoEvalClosePointDiagnostics diagnostic;
    if (Freedom == 2) Eval->MoveParam(Moved, Step[0], Step[1], diagnostic, Share, IsChanged);
    if (Freedom == 1) Eval->MoveMonoParam(Moved, Step[0], diagnostic, Share, IsChanged);
  }
  // The place returns to the start before the shorter step is made; otherwise the shorter step
  // would be added to the longer one.
  void GoBack(double iShare) {
    Eval->SetParam(Moved, Start);
    for (double& step : Step) step *= iShare;
  }
  double GetStepNorm() const { return std::hypot(Step[0], Step[1]); }
  // A tangent of almost no length means that the surface or curve doesn't advance in that
  // direction, which makes the system singular. For a vertex the range is empty and the answer is
  // false.
  bool IsAtPole() const {
    return std::any_of(Place.First, Place.First + Freedom, [](const ZorMathVector& tangent) { return tangent.Norm() < 1e-9; });
  }
};

// Places made on an edge or vertex stay there.
bool HasFace(ZorTopoEval* iEval, const ZorTopoEvalParam* iParam) {
  // The support is changed on a copy, because the question mustn't alter the caller's param.
  ZorTopoEvalParam* const free = iEval->CreateParam(iParam);
  free->ForceOnlyFaceSupport();
  return iEval->GetParamSupportDimension(free) == 2;
}

// Along the edge from there. Null for a vertex.
ZorTopoEvalParam* SlideToNearest(ZorTopoEval* iEval, const ZorTopoEvalParam* iFrom, const ZorMathPoint& iPoint) {
  ZorTopoEvalParam* const place = iEval->CreateParam(iFrom);
  constexpr int MostSteps = 20;
  for (int count = 0; count < MostSteps; count++) {
    // The former pass may have ended on a vertex. Going back to the wider support lets the next
    // step leave it again, and if there is no edge to go back to, the dimension test returns null.
    place->ForceOnlyFaceSupport();
    if (iEval->GetParamSupportDimension(place) != 1) return nullptr;
    ZorCrvEvalLocal local;
    if (!iEval->MonoParEvaluate(place, ZorCrvEvalCommand::EvalUpToSecondDerivative, local)) return nullptr;
    double step[4];
    // The target is a fixed point without freedom, so the edge's step is the first entry. If the
    // solver gives up, the place reached so far is returned, and the caller measures whether it is
    // any better.
    if (ZorPairSystem(ZorMovingPoint(iPoint), ZorMovingPoint(local)).FindStepToNearest(true, step) != ZorMathOK) break;
    ZorTopoEvalClosePointDiagnostics diagnostic;
    double share = 1;
    int isChanged = 0;
    iEval->MoveMonoParam(place, step[0], diagnostic, share, isChanged);
    if (std::abs(share * step[0]) < 1e-9) break;  // it is there, or pushes against an end
    // A step that doesn't fit is made again with the part that does: a step of 0.4 with a share of
    // 0.25 becomes 0.1.
    if (share < 1) iEval->MoveMonoParam(place, share * step[0], diagnostic, share, isChanged);
  }
  return place;
}

// Two faces are compared by their normals and two edges by their tangents. An edge is parallel to
// a face when its tangent is at a right angle to the normal, within 1e-6 radians. A vertex has no
// direction, so it is parallel to nothing.
bool AreParallel(const Side& iFirst, const Side& iSecond) {
  if (iFirst.Freedom == 0 || iSecond.Freedom == 0) return false;
  const auto normalOf = [](const Side& side) { return side.Place.First[0] ^ side.Place.First[1]; };
  constexpr double Angle = 1e-6;
  if (iFirst.Freedom == iSecond.Freedom)
    return iFirst.Freedom == 2 ? normalOf(iFirst).IsParallel(normalOf(iSecond))
                               : iFirst.Place.First[0].IsParallel(iSecond.Place.First[0]);
  // The freedoms differ here and neither is 0, so one side is a face and the other an edge.
  const Side &face = iFirst.Freedom == 2 ? iFirst : iSecond, &edge = iFirst.Freedom == 2 ? iSecond : iFirst;
  return std::abs(normalOf(face).GetAngleTo(edge.Place.First[0]) - ZorPIBY2) < Angle;
}

void GoBack(Side& ioFirst, Side& ioSecond, double iShare) {
  ioFirst.GoBack(iShare);
  ioSecond.GoBack(iShare);
}

// Moves both by their steps, shortened alike until both fit. Where one can't move at all both stand still and take what they
// stand on, which bounds the next step. False when that is nothing new.
bool MoveTogether(Side& ioFirst, Side& ioSecond) {
  constexpr int MostPasses = 20;
  constexpr double Nothing = 1e-8;  // a share of a step that is none
  for (int pass = 0; pass < MostPasses; pass++) {
    ioFirst.Move();
    ioSecond.Move();
    // The smaller share applies to both, which keeps the direction of the combined step. If one
    // side fits half of its step and the other all of it, both steps are halved and tried again
    // from the start.
    const double share = std::min(ioFirst.Share, ioSecond.Share);
    if (share == 1) return true;
    if (share < Nothing) break;
    GoBack(ioFirst, ioSecond, share);
  }
  for (Side* side : {&ioFirst, &ioSecond}) {
    // A side that couldn't move but has changed its support keeps that. The others return to their
    // start and make a step of zero length, so that they stand still.
    if (side->IsChanged && side->Share < Nothing) continue;
    side->GoBack(0);
    side->Move();
  }
  return ioFirst.IsChanged || ioSecond.IsChanged;
}

}  // namespace

HRESULT ZorDistanceBodyBodyConvergeGen::InitNewton() {
  // Measure writes the current distance, against which the first step will be compared. A pair
  // that can't be evaluated is refused here, before Converge begins.
  if (!GetFactory() || !_Param1 || !_Param2 || !HasEvaluators() || !Measure(_Param1, _Param2, _Distance)) {
    ZorQelnull();
    return E_FAIL;
  }
  // The best pair is settled before the supports are widened below. A configuration under the
  // level asked for next keeps the supports as they came.
  UpdateBest();
  if (GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "ZorDistanceBodyBodyConvergeGen::InitNewton") <
      ZorQelVersionLevel_DistanceBodyBody_FpControlForTessMaxAngle)
    return S_OK;
  // From a border the way may lead back into the face.
  _Param1->ForceOnlyFaceSupport();
  _Param2->ForceOnlyFaceSupport();
  return S_OK;
}

int ZorDistanceBodyBodyConvergeGen::ConvergenceCriteria(double iNewDistance, double iOldDistance, double iTolerance) {
  ZorQelOutput& out = ZorQelOutput::GetOut();
  // This test comes first, so a tiny growth counts as settled and not as a setback. With a
  // tolerance of 0.01 and an old distance of 5, a new one of 5.005 gives 1, 4 gives 2 and 6 gives
  // 0. A distance that isn't a number fails all the comparisons and gives 0 as well.
  if (std::abs(iNewDistance - iOldDistance) <= iTolerance || std::abs(iNewDistance) <= iTolerance) {
    out << "---> StopIt CONVERGE OK ZorFabs(iNewDistance - iOlddistance) <= iTolConv\n";
    return 1;
  }
  if (iNewDistance < iOldDistance) return 2;
  out << "---> StopIt : Decreasing distance: New = " << iNewDistance << " > Old = " << iOldDistance << "\n";
  return 0;
}

ZorMathDiagnostic ZorDistanceBodyBodyConvergeGen::UpdateBest() {
  // A current pair that is no better leaves the best one alone. It is a failure if it is worse by
  // more than the tolerance; an equal distance is OK, which is also the outcome when the first
  // step fails right after the start.
  if (_BestDistance <= _Distance)
    return _Distance - _BestDistance > ZorGetTolerance(GetFactory()).Parameter() ? ZorMathFailure : ZorMathOK;
  if (!HasEvaluators()) return ZorMathFailure;
  // Copies into the existing best params, which must have been created by CreateFirstData. Taking
  // over the pointers would tie the best pair to the current one.
  _TopoEval1->SetParam(_BestParam1, _Param1);
  _TopoEval2->SetParam(_BestParam2, _Param2);
  _BestDistance = _Distance;
  return ZorMathOK;
}

ZorMathDiagnostic ZorDistanceBodyBodyConvergeGen::NewtonStep(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond,
                                                             ZorTopoEvalParam*& oFirst, ZorTopoEvalParam*& oSecond,
                                                             double& oDistance, int& oIsChanged) {
  if (!HasEvaluators()) return ZorMathFailure;
  // Step counts its own nesting with this, so it has to start from 0 for each Newton step.
  _StepDepth = 0;
  oIsChanged = 0;
  ZorQelOutput& out = ZorQelOutput::GetOut();
  const int first = _TopoEval1->GetParamSupportDimension(iFirst), second = _TopoEval2->GetParamSupportDimension(iSecond);
  ZorMathDiagnostic diagnostic = ZorMathOK;
  // The sum identifies most pairs, whichever side comes first: 4 is face and face, 3 is edge and
  // face, 1 is vertex and edge. A sum of 2 may be two edges or a vertex and a face, so the two
  // edges are tested before it.
  if (first + second == 4) {
    out << " >>> SUR-SUR case <<< \n";
    diagnostic = NewtonStepSurSur(iFirst, iSecond, oFirst, oSecond, oDistance, oIsChanged);
  } else if (first + second == 3) {
    out << " >>> CRV-SUR case <<< \n";
    diagnostic = NewtonStepPCrvSur(iFirst, iSecond, oFirst, oSecond, oDistance, oIsChanged);
  } else if (first == 1 && second == 1) {
    out << " >>> CRV-CRV case <<< \n";
    diagnostic = NewtonStepPCrvPCrv(iFirst, iSecond, oFirst, oSecond, oDistance, oIsChanged);
  } else if (first + second == 2) {
    out << " >>> PT-SUR case <<< \n";
    diagnostic = NewtonStepPtSur(iFirst, iSecond, oFirst, oSecond, oDistance, oIsChanged);
  } else if (first + second == 1) {
    out << " >>> PT-CRV case <<< \n";
    diagnostic = NewtonStepPtPCrv(iFirst, iSecond, oFirst, oSecond, oDistance, oIsChanged);
  } else {
    out << " >>> PT-PT case <<< \n";
    oFirst = iFirst;
    oSecond = iSecond;
    if (!Measure(iFirst, iSecond, oDistance)) return ZorMathFailure;
  }
  const bool hasFailed = diagnostic != ZorMathOK;
  // A step that reached another support or really changed the distance goes straight to Converge
  // for judgement, even if the distance grew. The rest are at a standstill, where another place
  // may still be nearer.
  if (!hasFailed && (oIsChanged || std::abs(oDistance - _Distance) > Settled)) return ZorMathOK;
  // Step may have left its outputs half moved, so the search below begins from the input pair and
  // its known distance.
  if (hasFailed) {
    oFirst = iFirst;
    oSecond = iSecond;
    oDistance = _Distance;
    oIsChanged = 0;
  }
  // If nothing nearer turns up, a failure stays a failure and ends the loop, while a standstill
  // returns OK and is then found to be settled by ConvergenceCriteria.
  return TakeNearest(oFirst, oSecond, oDistance, hasFailed) ? ZorMathOK : diagnostic;
}

// A place that has come to a border or end moves no farther than that leads, though the way may go back from there; and Newton's
// steps fail where there is none. When no place on either side is nearer to the other one, the pair is as near as it gets.
bool ZorDistanceBodyBodyConvergeGen::TakeNearest(ZorTopoEvalParam*& ioFirst, ZorTopoEvalParam*& ioSecond, double& ioDistance,
                                                 bool iAlsoInFaces) {
  // The least gain worth a change, so that rounding can't keep the search going. At a resolution
  // of 0.001 the distance has to shrink by more than 0.000001.
  const double gain = GetFactory()->GetResolution() * 1e-3;
  const auto improve = [&](ZorTopoEval* eval, ZorTopoEvalParam*& param, ZorTopoEval* otherEval, ZorTopoEvalParam* other) {
    // In a face the Newton step has already looked around, so a face is searched again just when
    // that step failed.
    if (!iAlsoInFaces && eval->GetParamSupportDimension(param) == 2) return false;
    double coords[3];
    ZorCell* cell = nullptr;
    if (!otherEval->EvalPoint(other, coords, cell)) return false;
    // Here param refers to ioFirst or ioSecond itself, so Measure below sees the candidate at
    // once. That is why the former param has to be put back when the candidate is null or not
    // nearer.
    ZorTopoEvalParam* const former = param;
    param = HasFace(eval, former) ? eval->CreateParam(coords, ZorNearestOnly)
                                  : SlideToNearest(eval, former, {coords[0], coords[1], coords[2]});
    double distance = 0;
    const bool isNearer = param && Measure(ioFirst, ioSecond, distance) && distance < ioDistance - gain;
    if (isNearer)
      ioDistance = distance;
    else
      param = former;
    return isNearer;
  };
  // The second side is tried if the first brought nothing, so one call changes at most one place.
  // The other gets its turn in a later step.
  return improve(_TopoEval1, ioFirst, _TopoEval2, ioSecond) || improve(_TopoEval2, ioSecond, _TopoEval1, ioFirst);
}

ZorMathDiagnostic ZorDistanceBodyBodyConvergeGen::NewtonStepSurSur(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond,
                                                                   ZorTopoEvalParam*& oFirst, ZorTopoEvalParam*& oSecond,
                                                                   double& oDistance, int& oIsChanged) {
  return Step(2, 2, iFirst, iSecond, oFirst, oSecond, oDistance, oIsChanged);
}
ZorMathDiagnostic ZorDistanceBodyBodyConvergeGen::NewtonStepPCrvSur(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond,
                                                                    ZorTopoEvalParam*& oFirst, ZorTopoEvalParam*& oSecond,
                                                                    double& oDistance, int& oIsChanged) {
  return Step(1, 2, iFirst, iSecond, oFirst, oSecond, oDistance, oIsChanged);
}
ZorMathDiagnostic ZorDistanceBodyBodyConvergeGen::NewtonStepPCrvPCrv(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond,
                                                                     ZorTopoEvalParam*& oFirst, ZorTopoEvalParam*& oSecond,
                                                                     double& oDistance, int& oIsChanged) {
  return Step(1, 1, iFirst, iSecond, oFirst, oSecond, oDistance, oIsChanged);
}
ZorMathDiagnostic ZorDistanceBodyBodyConvergeGen::NewtonStepPtSur(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond,
                                                                  ZorTopoEvalParam*& oFirst, ZorTopoEvalParam*& oSecond,
                                                                  double& oDistance, int& oIsChanged) {
  return Step(0, 2, iFirst, iSecond, oFirst, oSecond, oDistance, oIsChanged);
}
ZorMathDiagnostic ZorDistanceBodyBodyConvergeGen::NewtonStepPtPCrv(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond,
                                                                   ZorTopoEvalParam*& oFirst, ZorTopoEvalParam*& oSecond,
                                                                   double& oDistance, int& oIsChanged) {
  return Step(0, 1, iFirst, iSecond, oFirst, oSecond, oDistance, oIsChanged);
}

ZorMathDiagnostic ZorDistanceBodyBodyConvergeGen::Step(int iLowest, int iHighest, ZorTopoEvalParam* iFirst,
                                                       ZorTopoEvalParam* iSecond, ZorTopoEvalParam*& oFirst,
                                                       ZorTopoEvalParam*& oSecond, double& oDistance, int& oIsChanged) {
  oIsChanged = 0;
  if (!HasEvaluators()) return ZorMathFailure;
  // The first entry finds 0 and the one from a perturbed start finds 1; a third would find 2 and
  // is refused.
  if (_StepDepth++ > 1) return ZorMathFailure;
  Side first(_TopoEval1, iFirst), second(_TopoEval2, iSecond);
  if (std::min(first.Freedom, second.Freedom) != iLowest || std::max(first.Freedom, second.Freedom) != iHighest) {
    ZorQelnull();
    return ZorMathFailure;
  }
  // The outputs are the travelling copies, so each move made below shows in Measure(oFirst,
  // oSecond) without further assignment.
  oFirst = first.Moved;
  oSecond = second.Moved;
  if (!first.Evaluate() || !second.Evaluate()) return ZorMathFailure;

  ZorQelOutput& out = ZorQelOutput::GetOut();
  const auto startPerturbed = [&](const char* trace) {
    out << trace;
    // Perturbs copies, since the input params are still the current pair. The nested call replaces
    // the outputs with its own but goes on comparing with the distance of the unperturbed pair.
    ZorTopoEvalParam *const one = _TopoEval1->CreateParam(iFirst), *const other = _TopoEval2->CreateParam(iSecond);
    if (!_TopoEval1->PerturbParam(one) || !_TopoEval2->PerturbParam(other)) return ZorMathSingularSystem;
    return Step(iLowest, iHighest, one, other, oFirst, oSecond, oDistance, oIsChanged);
  };
  const ZorPairSystem system(first.Place, second.Place);
  double step[4];
  ZorMathDiagnostic diagnostic = system.FindStepToNearest(false, step);
  if (diagnostic == ZorMathSingularSystem) {
    // Over parallel ground one place follows the other.
    Side &follower = first.Freedom > second.Freedom ? first : second, &leader = &follower == &first ? second : first;
    // The side with more freedom follows; with equal freedom it is the second. The follower goes
    // to the place nearest to the leader's point, and the leader stays where it is.
    const double coords[] = {leader.Place.Point.X, leader.Place.Point.Y, leader.Place.Point.Z};
    ZorTopoEvalParam* const nearest = AreParallel(first, second) && HasFace(follower.Eval, follower.Start)
                                          ? follower.Eval->CreateParam(coords, ZorNearestOnly)
                                          : nullptr;
    if (nearest) {
      out << "---> Parallelism !!! \n";
      (&follower == &first ? oFirst : oSecond) = nearest;
      return Measure(oFirst, oSecond, oDistance) ? ZorMathOK : ZorMathFailure;
    }
    const bool isOlder =
        GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "ZorDistanceBodyBodyConvergeGen::NewtonStepSurSur") <
        ZorQelVersionLevel_DistanceBodyBody_NewConvergenceDirectionPlanePlane;
    const bool isBetweenFaces = iLowest == 2 && !AreParallel(first, second);
    // The perturbed start is allowed on the first entry alone, which keeps the nesting at two.
    // Below the configuration level asked for above, two faces that aren't parallel take this way
    // too, not just places at a pole.
    if (_StepDepth == 1 && (first.IsAtPole() || second.IsAtPole() || (isOlder && isBetweenFaces)))
      return startPerturbed("---> ZorMathSingularSystem, PerturbParam !!! \n");
    out << "---> ZorMathSingularSystem !!! \n";
    diagnostic = system.FindStepToNearest(true, step);
  }
  if (diagnostic != ZorMathOK) return diagnostic;
  // The solution lists the first side's parameters and then the second's. For an edge and a face,
  // entry 0 belongs to the edge and entries 1 and 2 to the face.
  std::copy_n(step, first.Freedom, first.Step);
  std::copy_n(step + first.Freedom, second.Freedom, second.Step);

  const ZorTolerance& tolerance = ZorGetTolerance(GetFactory());
  while (MoveTogether(first, second)) {
    oIsChanged = first.IsChanged || second.IsChanged;
    if (!Measure(oFirst, oSecond, oDistance)) return ZorMathFailure;
    // A place that has just come to an edge or vertex stands where that one is, up to the resolution away.
    if (oDistance - _Distance <= (oIsChanged ? tolerance.Length() : tolerance.Parameter())) return ZorMathOK;
    // The left side is the length the halved step would have: from 0.4 it goes to 0.2, then 0.1,
    // until it drops below the tolerance. The negated form also stops on a length that isn't a
    // number.
    if (!(std::hypot(first.GetStepNorm(), second.GetStepNorm()) / 2 >= tolerance.Parameter())) return ZorMathFailure;
    out << "Looping again\n";
    GoBack(first, second, 0.5);
  }
  return ZorMathFailure;
}
