/*
 * Moves places on vertices, edges and faces by damped Newton steps: two of them towards the least
 * distance between them, or one to the highest point along a direction. A site holds a cell and up
 * to two parameters with their limits, which Evaluate turns into a point and derivatives.
 * ZorConvergeSites hands two sites to Descent, while ZorClimbSite works on one; both solve for a
 * step with ZorSolvePositive and take it back when it brings no gain. ZorSettleSite comes
 * afterwards, since it needs the computed point, and moves a site from a face to its edge or from
 * an edge to its vertex.
 */
#include "Distance/ZorDistancePointOnCell.h"

#include "search/ZorFacePosition.h"

static constexpr double MostDamping = 1e12;  // so steps have become nothing

ZorDistancePointOnCell ZorDistancePointOnCell::OnVertex(ZorVertex* iVertex) {
  ZorDistancePointOnCell site;
  site.Cell = iVertex;
  site.Point = iVertex->GetMathPoint();
  return site;
}

// Doesn't compute Point; that is left to Evaluate or the caller. iParam is clamped, so 12 on
// limits of 0 to 10 becomes 10. The low limit must not exceed the high one, as std::clamp demands.
ZorDistancePointOnCell ZorDistancePointOnCell::OnEdge(ZorEdge* iEdge, double iParam) {
  ZorDistancePointOnCell site;
  site.Cell = iEdge;
  const ZorCurve* curve = iEdge->GetEdgeCurve();
  while (curve->GetTypeCode() == ZorType::SimCurve) curve = static_cast<const ZorEdgeCurve*>(curve)->GetReferenceCurve();
  // This is the curve beneath any SimCurve layers. The edge's limits and iParam are used on it
  // without conversion.
  site.Curve = curve;
  site.Freedom = 1;
  const ZorCrvLimits limits = iEdge->GetLimits();
  site.Low[0] = limits.GetLow().GetValue();
  site.High[0] = limits.GetHigh().GetValue();
  site.Param[0] = std::clamp(iParam, site.Low[0], site.High[0]);
  return site;
}

// The limits are a plain box in U and V. A site within them may still lie beyond the face's real
// borders, which ZorSettleSite finds out later.
ZorDistancePointOnCell ZorDistancePointOnCell::OnFace(ZorFace* iFace, const ZorSurParam& iParam) {
  ZorDistancePointOnCell site;
  site.Cell = iFace;
  site.Surface = iFace->GetSurface();
  site.Freedom = 2;
  iFace->GetLimits()->GetExtremities(site.Low[0], site.High[0], site.Low[1], site.High[1]);
  site.Param[0] = std::clamp(iParam.U, site.Low[0], site.High[0]);
  site.Param[1] = std::clamp(iParam.V, site.Low[1], site.High[1]);
  return site;
}

namespace {

// A site's point and derivatives, seen from the first body.
struct Local {
  ZorMathPoint Point;
  ZorMathVector First[2], Second[2][2];
};

// ioSite.Point stays in the coordinates of the site's own body, while oLocal goes through
// iPlacement into those of the first body. A null iPlacement means that both are the same.
void Evaluate(ZorDistancePointOnCell& ioSite, const ZorDistancePlacement* iPlacement, Local& oLocal) {
  if (ioSite.Surface) {
    ZorSurEvalLocal local;
    ioSite.Surface->Eval(ioSite.GetSurParam(), ZorSurEvalCommand::Point | ZorSurEvalCommand::First | ZorSurEvalCommand::Second,
                         local);
    ioSite.Point = local.Point;
    oLocal = {local.Point, {local.U, local.V}, {{local.UU, local.UV}, {local.UV, local.VV}}};
  } else if (ioSite.Curve) {
    const ZorCrvEvalLocal local =
        ioSite.Curve->Eval(ioSite.Curve->CreateParam(ioSite.Param[0]), ZorCrvEvalCommand::EvalUpToSecondDerivative);
    ioSite.Point = local.Point;
    oLocal = {local.Point, {local.First, {}}, {{local.Second, {}}, {{}, {}}}};
  } else {
    oLocal.Point = ioSite.Point;
  }
  if (!iPlacement) return;
  oLocal.Point = *iPlacement * oLocal.Point;
  for (int i = 0; i < ioSite.Freedom; i++) {
    oLocal.First[i] = *iPlacement * oLocal.First[i];
    for (int j = 0; j < ioSite.Freedom; j++) oLocal.Second[i][j] = *iPlacement * oLocal.Second[i][j];
  }
}

}  // namespace

// Solves a symmetric system by Cholesky's method. It reads just the lower triangle and overwrites
// it, so callers refill the matrix before another attempt. With rows (1) and (0.5, 1) and values 1
// and 1, the factor's diagonal is 1 and 0.866 and both answers are 0.667. On false ioValues is
// untouched, because substitution starts after the factor is complete.
bool ZorSolvePositive(double (&ioMatrix)[4][4], double (&ioValues)[4], int iSize) {
  for (int row = 0; row < iSize; row++) {
    for (int column = 0; column <= row; column++) {
      double sum = ioMatrix[row][column];
      for (int k = 0; k < column; k++) sum -= ioMatrix[row][k] * ioMatrix[column][k];
      if (row != column) {
        ioMatrix[row][column] = sum / ioMatrix[column][column];
      } else {
        // Written as a negation so that NaN is refused too.
        if (!(sum > 1e-10)) return false;  // the diagonal is about 1
        ioMatrix[row][row] = std::sqrt(sum);
      }
    }
  }
  for (int row = 0; row < iSize; row++) {
    for (int k = 0; k < row; k++) ioValues[row] -= ioMatrix[row][k] * ioValues[k];
    ioValues[row] /= ioMatrix[row][row];
  }
  for (int row = iSize - 1; row >= 0; row--) {
    for (int k = row + 1; k < iSize; k++) ioValues[row] -= ioMatrix[k][row] * ioValues[k];
    ioValues[row] /= ioMatrix[row][row];
  }
  return true;
}

namespace {

// The two sites as one set of variables, measured in lengths.
class Descent {
 public:
  Descent(ZorDistancePointOnCell& ioFirst, ZorDistancePointOnCell& ioSecond, const ZorDistancePlacement& iPlacement,
          double iLongestStep)
      : _Sites{&ioFirst, &ioSecond}, _Placement(iPlacement), _LongestStep(iLongestStep) {
    for (int side = 0; side < 2; side++)
      for (int i = 0; i < _Sites[side]->Freedom; i++) _Variables[_Count++] = {side, i};
  }

  // Works on the square of the distance, so Contact means a length of 1e-10. Both sites are
  // evaluated before the loop, so their points are right even if no step is made.
  double Run() {
    Evaluate(*_Sites[0], nullptr, _Locals[0]);
    Evaluate(*_Sites[1], &_Placement, _Locals[1]);
    double value = GetValue(), damping = 0;
    constexpr int MostSteps = 60;
    constexpr double Settled = 1e-9, Contact = 1e-20;
    for (int step = 0; step < MostSteps && value > Contact; step++) {
      double move[4];
      const double length = FindMove(damping, move);
      if (length < Settled) break;
      // Parameters and derivatives are saved together, because a refused step must restore both
      // for the next FindMove.
      const ZorDistancePointOnCell sites[2] = {*_Sites[0], *_Sites[1]};
      const Local locals[2] = {_Locals[0], _Locals[1]};
      Apply(move);
      const double next = GetValue();
      if (next < value) {
        value = next;
        // Success relaxes the damping towards Newton's pure step: from 1e-3 it goes over 6.25e-5,
        // 3.9e-6 and 2.4e-7 to 0.
        damping = damping > 1e-6 ? damping / 16 : 0;
        continue;
      }
      for (int side = 0; side < 2; side++) {
        *_Sites[side] = sites[side];
        _Locals[side] = locals[side];
      }
      if (damping > 1e8 || length < 100 * Settled) break;
      damping = std::max(16 * damping, 1e-3);
    }
    return std::sqrt(value);
  }

 private:
  struct Variable {
    int Side, Number;
  };
  double GetValue() const { return (_Locals[1].Point - _Locals[0].Point).SquareNorm(); }

  // Newton's step towards the minimum, as changes of the parameters. Answers its length in space.
  double FindMove(double iDamping, double (&oMove)[4]) const {
    // Slopes and curvatures are those of half the square distance. Dividing by a parameter's speed
    // turns them into lengths, so that angles and lengths weigh alike.
    const ZorMathVector apart = _Locals[1].Point - _Locals[0].Point;
    ZorMathVector tangents[4];
    double scales[4], slopes[4];
    int free[4], count = 0;
    for (int i = 0; i < _Count; i++) {
      const auto [side, number] = _Variables[i];
      const ZorDistancePointOnCell& site = *_Sites[side];
      // Apply adds all moves, so a variable that is skipped below needs its 0.
      oMove[i] = 0;
      // The difference shrinks when the first point follows it and the second one runs against it.
      tangents[i] = _Locals[side].First[number] * (side == 0 ? -1.0 : 1.0);
      const double speed = tangents[i].Norm();
      if (speed < 1e-12) continue;  // at a pole
      scales[i] = 1 / speed;
      slopes[i] = tangents[i] * apart * scales[i];
      const double param = site.Param[number];
      // Holds a parameter that sits at a limit and would be pushed beyond it. A positive slope
      // asks for a smaller parameter, hence its pairing with the low limit.
      if ((param <= site.Low[number] && slopes[i] > 0) || (param >= site.High[number] && slopes[i] < 0)) continue;
      free[count++] = i;
    }
    if (count == 0) return 0;
    double curved[4][4];
    for (int row = 0; row < count; row++)
      for (int column = 0; column <= row; column++) {
        const int i = free[row], j = free[column];
        const double scale = scales[i] * scales[j];
        curved[row][column] = tangents[i] * tangents[j] * scale;
        if (_Variables[i].Side != _Variables[j].Side) continue;
        const int side = _Variables[i].Side;
        const double bend = _Locals[side].Second[_Variables[i].Number][_Variables[j].Number] * apart * scale;
        curved[row][column] += side == 0 ? -bend : bend;
      }
    // Where the distance isn't bowl-shaped, more and more damping turns the step downhill.
    double values[4];
    // Example with one variable of curvature -2: the damping grows from 1e-7 by factors of 16,
    // still fails at 1.68 and succeeds at 26.8, where the pivot is 24.8. The upper limit ends the
    // loop even if no damping helps.
    for (double damping = iDamping;; damping = std::max(16 * damping, 1e-7)) {
      double matrix[4][4];
      for (int row = 0; row < count; row++) {
        std::copy_n(curved[row], row + 1, matrix[row]);
        matrix[row][row] += damping;
        values[row] = -slopes[free[row]];
      }
      if (ZorSolvePositive(matrix, values, count) || !(damping <= MostDamping)) break;
    }
    double longest = 0;
    for (int row = 0; row < count; row++) longest = std::max(longest, std::abs(values[row]));
    // The limit holds for the largest single change: 8 and 3 against a limit of 2 become 2 and
    // 0.75. An infinite limit leaves the share at 1.
    const double share = longest > _LongestStep ? _LongestStep / longest : 1;
    for (int row = 0; row < count; row++) oMove[free[row]] = values[row] * share * scales[free[row]];
    return longest * share;
  }

  void Apply(const double (&iMove)[4]) {
    for (int i = 0; i < _Count; i++) {
      const auto [side, number] = _Variables[i];
      ZorDistancePointOnCell& site = *_Sites[side];
      site.Param[number] = std::clamp(site.Param[number] + iMove[i], site.Low[number], site.High[number]);
    }
    if (_Sites[0]->Freedom) Evaluate(*_Sites[0], nullptr, _Locals[0]);
    if (_Sites[1]->Freedom) Evaluate(*_Sites[1], &_Placement, _Locals[1]);
  }

  ZorDistancePointOnCell* _Sites[2];
  const ZorDistancePlacement& _Placement;
  const double _LongestStep;
  Variable _Variables[4];
  int _Count = 0;
  Local _Locals[2];
};

}  // namespace

double ZorConvergeSites(ZorDistancePointOnCell& ioFirst, ZorDistancePointOnCell& ioSecond, const ZorDistancePlacement& iPlacement,
                        double iLongestStep) {
  return Descent(ioFirst, ioSecond, iPlacement, iLongestStep).Run();
}

namespace {

// At a pole one parameter turns on the spot: faces the steepest way up.
void TurnAtPole(ZorDistancePointOnCell& ioSite, const ZorMathVector& iDirection, Local& ioLocal) {
  // Turning has no slope at a pole, so Newton's step couldn't choose a heading. Hence thirteen
  // values from low to high are compared, 30 apart on a range of 0 to 360.
  for (int turning = 0; turning < ioSite.Freedom; turning++) {
    const int leading = 1 - turning;
    if (ioSite.Freedom < 2 || ioLocal.First[turning].Norm() > 1e-9 * ioLocal.First[leading].Norm()) continue;
    constexpr int Tries = 12;
    double steepest = -ZordoubleMax, best = ioSite.Param[turning];
    for (int number = 0; number <= Tries; number++) {
      ioSite.Param[turning] = std::lerp(ioSite.Low[turning], ioSite.High[turning], static_cast<double>(number) / Tries);
      Evaluate(ioSite, nullptr, ioLocal);
      // At its low limit the leading parameter can but grow; otherwise it is taken to shrink. The
      // sign makes this the climb along the open way.
      const double slope = ioLocal.First[leading] * iDirection * (ioSite.Param[leading] <= ioSite.Low[leading] ? 1 : -1);
      if (slope <= steepest) continue;
      steepest = slope;
      best = ioSite.Param[turning];
    }
    ioSite.Param[turning] = best;
    // ioLocal still holds the last try, not the best one.
    Evaluate(ioSite, nullptr, ioLocal);
    return;
  }
}

}  // namespace

// Answers the height in the coordinates of the site's own body. iLongestStep also scales the
// equations, so it has to be finite and above 0.
double ZorClimbSite(ZorDistancePointOnCell& ioSite, const ZorMathVector& iDirection, double iLongestStep) {
  Local local;
  Evaluate(ioSite, nullptr, local);
  TurnAtPole(ioSite, iDirection, local);
  const auto heightOf = [&](const ZorMathPoint& point) { return (point - ZorMathPoint()) * iDirection; };
  double height = heightOf(ioSite.Point), longest = iLongestStep;
  constexpr int MostSteps = 60;
  constexpr double Settled = 1e-9;
  for (int step = 0; step < MostSteps; step++) {
    double scales[2], slopes[2], matrix[4][4], values[4];
    int free[2], count = 0;
    for (int i = 0; i < ioSite.Freedom; i++) {
      const double speed = local.First[i].Norm();
      if (speed < 1e-12) continue;  // at a pole
      scales[i] = 1 / speed;
      slopes[i] = local.First[i] * iDirection * scales[i];
      if ((ioSite.Param[i] <= ioSite.Low[i] && slopes[i] < 0) || (ioSite.Param[i] >= ioSite.High[i] && slopes[i] > 0)) continue;
      free[count++] = i;
    }
    if (count == 0) break;
    // Lengths in units of the longest step. Where the ground isn't bowl-shaped, damping turns the step uphill.
    for (double damping = 0;; damping = std::max(16 * damping, 1e-6)) {
      // Example: near the top of a circle of radius 5 the curvature is about -0.2. With a longest
      // step of 10 the matrix holds 2, and a slope of 0.1 gives the value 0.05, a step of 0.5
      // along the arc.
      for (int row = 0; row < count; row++) {
        for (int column = 0; column <= row; column++)
          matrix[row][column] =
              local.Second[free[row]][free[column]] * iDirection * scales[free[row]] * scales[free[column]] * -iLongestStep;
        matrix[row][row] += damping;
        values[row] = slopes[free[row]];
      }
      if (ZorSolvePositive(matrix, values, count) || !(damping <= MostDamping)) break;
    }
    double length = 0;
    for (int row = 0; row < count; row++) length = std::max(length, std::abs(values[row]) * iLongestStep);
    const double share = length > longest ? longest / length : 1;
    if (length * share < Settled) break;
    const ZorDistancePointOnCell before = ioSite;
    for (int row = 0; row < count; row++) {
      const int i = free[row];
      ioSite.Param[i] =
          std::clamp(ioSite.Param[i] + values[row] * iLongestStep * share * scales[i], ioSite.Low[i], ioSite.High[i]);
    }
    const Local last = local;
    Evaluate(ioSite, nullptr, local);
    if (const double next = heightOf(ioSite.Point); next > height) {
      height = next;
      continue;
    }
    ioSite = before;
    local = last;
    // A refusal shortens the reach for all later steps: after a refused step of 2 they are at most
    // 0.5 long.
    longest = length * share / 4;
    if (longest < 100 * Settled) break;
  }
  return height;
}

// Faces are handled before edges, so a site at a corner goes from face to edge to vertex in one
// call. On false the site was found off its face and must be dropped.
bool ZorSettleSite(ZorDistancePointOnCell& ioSite) {
  constexpr double SamePlace = 1e-6;  // mm
  if (ioSite.Surface) {
    const ZorFacePosition position = ZorFindPosition(static_cast<const ZorFace*>(ioSite.Cell), ioSite.GetSurParam(), &SamePlace);
    if (position.Side > 0) return false;
    if (position.Side == 0 && position.Edge) {
      ioSite = ZorDistancePointOnCell::OnEdge(position.Edge, position.Param.GetValue());
      // OnEdge leaves the point open, but the vertex test below needs it.
      ioSite.Point = ioSite.Curve->EvalPoint(ioSite.Param[0]);
    }
  }
  if (ioSite.Curve) {
    const auto* const edge = static_cast<const ZorEdge*>(ioSite.Cell);
    for (ZorVertex* vertex : {edge->GetStartVertex(), edge->GetEndVertex()})
      if (vertex && vertex->GetMathPoint().DistanceTo(ioSite.Point) <= SamePlace) {
        ioSite = ZorDistancePointOnCell::OnVertex(vertex);
        break;
      }
  }
  return true;
}
