/*
 * Finds the local minima of distance between two curves or surfaces. Each is sampled on a regular
 * lattice, sample pairs that no neighbouring pair undercuts become starts, and ZorConvergeSites
 * refines each start. The constructors only store both sites with their parameter ranges;
 * SetLimits replaces those ranges, and Run reads them, so solutions already found stay as they are
 * until the next Run. ZorCreateDistance runs the search at once for skill 0, otherwise the caller
 * has to call Run. Solutions are numbered from 1, nearest first.
 */
#include "Distance/ZorDistanceGeometricOperators.h"

#include "system/ZorError.h"

namespace {

ZorDistancePointOnCell Along(const ZorCurve* iCurve) {
  ZorDistancePointOnCell site;
  site.Curve = iCurve;
  site.Freedom = 1;
  site.Low[0] = iCurve->GetLimits().GetLow().GetValue();
  site.High[0] = iCurve->GetLimits().GetHigh().GetValue();
  return site;
}
ZorDistancePointOnCell Over(const ZorSurface* iSurface) {
  ZorDistancePointOnCell site;
  site.Surface = iSurface;
  site.Freedom = 2;
  iSurface->GetLimits().GetExtremities(site.Low[0], site.High[0], site.Low[1], site.High[1]);
  return site;
}

// Places all over a curve or surface, row after row.
struct Lattice {
  // The default of 1 makes a curve a lattice with a single column, so that the same index
  // arithmetic, row * Counts[1] + column, serves curves and surfaces.
  int Counts[2] = {1, 1};
  std::vector<ZorMathPoint> Points;
  double Step = 0;  // about between neighbours

  explicit Lattice(const ZorDistancePointOnCell& iSite) {
    for (int axis = 0; axis < iSite.Freedom; axis++) Counts[axis] = CountAlong(iSite, axis);
    for (int row = 0; row < Counts[0]; row++)
      for (int column = 0; column < Counts[1]; column++) {
        const ZorSurParam param = ParamAt(iSite, row * Counts[1] + column);
        Points.push_back(iSite.Surface ? iSite.Surface->EvalPoint(param) : iSite.Curve->EvalPoint(param.U));
      }
    // Points are stored row by row, so the first of a row is no neighbour of the one before it and
    // is left out: with 17 columns, point 17 isn't measured against point 16. With a single column
    // each point does follow the previous one. On a surface only gaps along the second parameter
    // count.
    for (std::size_t point = 1; point < Points.size(); point++)
      if (point % static_cast<std::size_t>(Counts[1]) != 0 || Counts[1] == 1)
        Step = std::max(Step, Points[point].DistanceTo(Points[point - 1]));
  }
  // Dividing by the count less one puts places on both limits: of 17 places, 0 gives Low, 8 the
  // middle and 16 High. An axis with a single place gives 0, which is what a curve gets for V.
  ZorSurParam ParamAt(const ZorDistancePointOnCell& iSite, int iPlace) const {
    const auto at = [&](int axis, int number) {
      return Counts[axis] > 1 ? std::lerp(iSite.Low[axis], iSite.High[axis], static_cast<double>(number) / (Counts[axis] - 1))
                              : 0;
    };
    return {at(0, iPlace / Counts[1]), at(1, iPlace % Counts[1])};
  }
  // Calls `iVisit(place)` for those next to it along both parameters.
  template <class Visit>
  void VisitNeighbours(int iPlace, const Visit& iVisit) const {
    const int row = iPlace / Counts[1], column = iPlace % Counts[1];
    // Places on the rim simply have fewer neighbours, so a minimum at a parameter limit can become
    // a start as well. Nothing wraps round on closed curves.
    if (row > 0) iVisit(iPlace - Counts[1]);
    if (row + 1 < Counts[0]) iVisit(iPlace + Counts[1]);
    if (column > 0) iVisit(iPlace - 1);
    if (column + 1 < Counts[1]) iVisit(iPlace + 1);
  }

 private:
  // Splines bend anew from one knot to the next.
  static int CountAlong(const ZorDistancePointOnCell& iSite, int iAxis) {
    // Four places per span and one to close: a spline curve with 10 arcs gets 41, while a surface
    // axis with 10 arcs is cut to 25. Other geometry has 0 spans and gets 17. The cap keeps a
    // surface at 625 points or fewer, which matters because Run compares each point with all of
    // the other side.
    constexpr int Least = 17, PerSpan = 4, Most = 129, MostOnSurface = 25;
    int spans = 0;
    if (const auto* const spline = dynamic_cast<const ZorNurbsCurve*>(iSite.Curve)) spans = spline->GetKnots().GetNumberOfArcs();
    if (const auto* const spline = dynamic_cast<const ZorNurbsSurface*>(iSite.Surface))
      spans = (iAxis == 0 ? spline->GetKnotsU() : spline->GetKnotsV()).GetNumberOfArcs();
    return std::clamp(PerSpan * spans + 1, Least, iSite.Surface ? MostOnSurface : Most);
  }
};

}  // namespace

void ZorGeometricDistance::SetLimits(int iSide, const ZorCrvLimits& iLimits) {
  _Sites[iSide].Low[0] = iLimits.GetLow().GetValue();
  _Sites[iSide].High[0] = iLimits.GetHigh().GetValue();
}
void ZorGeometricDistance::SetLimits(int iSide, const ZorSurLimits& iLimits) {
  ZorDistancePointOnCell& site = _Sites[iSide];
  iLimits.GetExtremities(site.Low[0], site.High[0], site.Low[1], site.High[1]);
}

// A number outside 1 to the number of solutions, as any number is before Run, gives
// ZorMathInfinite instead of reading out of range.
double ZorGeometricDistance::GetDistance(int iSolution) const {
  return iSolution >= 1 && iSolution <= GetNumberOfSolutions() ? _Solutions[static_cast<std::size_t>(iSolution) - 1].Distance
                                                               : ZorMathInfinite;
}

int ZorGeometricDistance::Run() {
  _Solutions.clear();
  const Lattice first(_Sites[0]);
  Lattice second(_Sites[1]);
  // Moves the samples into the coordinates of the first side once, before the pairs are compared.
  // The parameters aren't affected, so ParamAt still fits, and the convergence below gets the
  // placement separately.
  for (ZorMathPoint& point : second.Points) point = _Placement * point;
  const auto squareAt = [&](int one, int other) {
    return (second.Points[static_cast<std::size_t>(other)] - first.Points[static_cast<std::size_t>(one)]).SquareNorm();
  };
  struct Start {
    double Square;
    int Places[2];
  };
  std::vector<Start> starts;
  for (int one = 0; one < static_cast<int>(first.Points.size()); one++)
    for (int other = 0; other < static_cast<int>(second.Points.size()); other++) {
      const double square = squareAt(one, other);
      // One side is held while the other steps to its neighbours, which makes at most eight
      // comparisons. Ties pass, so a flat valley yields many starts rather than none.
      bool isLowest = true;
      second.VisitNeighbours(other, [&](int next) { isLowest = isLowest && squareAt(one, next) >= square; });
      if (isLowest) first.VisitNeighbours(one, [&](int next) { isLowest = isLowest && squareAt(next, other) >= square; });
      if (isLowest) starts.push_back({square, {one, other}});
    }
  // The sort has to come before the cut below, so that the nearest starts are the ones kept. Being
  // stable, it leaves equal ones in lattice order.
  std::ranges::stable_sort(starts, {}, &Start::Square);
  // Between surfaces that run alongside each other there would be no end.
  constexpr std::size_t MostStarts = 64;
  if (starts.size() > MostStarts) starts.resize(MostStarts);
  for (const Start& start : starts) {
    // Each start works on its own copy of the sites, so that converging one doesn't move the
    // limits or parameters of the next.
    ZorDistanceBodyBodyResult pair{0, {_Sites[0], _Sites[1]}};
    const Lattice* const lattices[2] = {&first, &second};
    for (int side = 0; side < 2; side++) {
      const ZorSurParam param = lattices[side]->ParamAt(_Sites[side], start.Places[side]);
      pair.Sites[side].Param[0] = param.U;
      pair.Sites[side].Param[1] = param.V;
    }
    pair.Distance = ZorConvergeSites(pair.Sites[0], pair.Sites[1], _Placement, std::max(first.Step, second.Step));
    constexpr double SamePlace = 1e-6;  // mm
    // Neighbouring starts often converge to the same pair. Both points must agree: pairs that
    // share only one of them are separate solutions.
    const auto isSame = [&](const ZorDistanceBodyBodyResult& known) {
      return known.Sites[0].Point.DistanceTo(pair.Sites[0].Point) < SamePlace &&
             known.Sites[1].Point.DistanceTo(pair.Sites[1].Point) < SamePlace;
    };
    if (pair.Distance < _DistanceMax && std::ranges::none_of(_Solutions, isSame)) _Solutions.push_back(pair);
  }
  // Starts were ordered by the distance of their samples, and converging may change that order.
  std::ranges::stable_sort(_Solutions, {}, &ZorDistanceBodyBodyResult::Distance);
  // Zero is returned even when nothing was found; the number of solutions tells.
  return 0;
}

ZorDistanceCrvSur::ZorDistanceCrvSur(const ZorCurve* iCurve, const ZorSurface* iSurface)
    : ZorGeometricDistance(Along(iCurve), Over(iSurface)) {}
ZorDistanceSurSur::ZorDistanceSurSur(const ZorSurface* iFirst, const ZorSurface* iSecond)
    : ZorGeometricDistance(Over(iFirst), Over(iSecond)) {}
ZorDistanceMinCrvCrvVq2::ZorDistanceMinCrvCrvVq2(const ZorCurve* iFirst, const ZorCurve* iSecond)
    : ZorGeometricDistance(Along(iFirst), Along(iSecond)) {}

// Null geometry gives null before the type is looked at, whereas a type other than 2 raises. The
// unique pointer frees the operator if Run throws; after the release it belongs to the caller.
template <class Operator, class First>
static Operator* Create(const First* iFirst, const ZorSurface* iSecond, int iType, int iSkill) {
  if (!iFirst || !iSecond) return nullptr;
  constexpr int Minimum = 2;
  if (iType != Minimum) ZorRaiseNotImplemented("distance of curves and surfaces that is no minimum");
  auto distance = std::make_unique<Operator>(iFirst, iSecond);
  if (iSkill == 0) distance->Run();
  return distance.release();
}

ZorDistanceCrvSur* ZorCreateDistance(ZorGeoFactory*, ZorSoftwareConfiguration*, const ZorCurve* iCurve,
                                     const ZorSurface* iSurface, int iType, int iSkill) {
  return Create<ZorDistanceCrvSur>(iCurve, iSurface, iType, iSkill);
}
ZorDistanceSurSur* ZorCreateDistance(ZorGeoFactory*, ZorSoftwareConfiguration*, const ZorSurface* iFirst,
                                     const ZorSurface* iSecond, int iType, int iSkill) {
  return Create<ZorDistanceSurSur>(iFirst, iSecond, iType, iSkill);
}
