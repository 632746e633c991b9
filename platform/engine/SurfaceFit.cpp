/*
 * Turns a surface given as a formula in two parameters into one B-spline surface within a
 * tolerance. SideOf reads from an engine surface where a parameter breaks and how smoothly it goes
 * on there. FitSurface chooses the knots of each direction on its own, halving arcs until one
 * polynomial follows the surface at a few values of the other parameter. It then interpolates a
 * grid over both and measures the deviation. The knots get only a share of the tolerance, and a
 * result that is too far off leads to another round with a smaller share.
 */
#include "engine/SurfaceFit.h"

#include <BSplCLib.hxx>
#include <BSplSLib.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <algorithm>
#include <cmath>
#include <optional>

namespace {

using Bounds = ZorSurFittingToNurbsSur::Bounds;

// The tolerance is tested between the places where the spline meets the surface; elsewhere the deviation is hardly greater.
constexpr double Margin = 0.9;
constexpr int UsualDegree = 5, HighestDegree = 14;
constexpr double ShortestArc = 1.0 / 2048;  // of the way between two breaks: what jumps there is never followed

// What a fit may cost. Smooth surfaces need a dozen arcs between two breaks at most, and a hundred on the whole; kinks across
// both directions need them without number.
constexpr int MostArcs = 400, MostArcsBetweenBreaks = 20;
constexpr int MostPatches = 20000, MostPatchesBetweenBreaks = 4;

// The surface along one of its parameters. The other one takes a few values that stand for all.
struct FitDirection {
  // Both are references into the caller's formula, which must outlive this and each ArcTest made
  // from it.
  const SurfaceFormula& Surface;
  const SurfaceFormula::Side& Side;
  bool IsU;
  std::vector<double> Others;

  gp_Pnt At(double iParam, double iOther) const { return IsU ? Surface.Value(iParam, iOther) : Surface.Value(iOther, iParam); }
};

// Values and multiplicities belong together by index, and n values bound n - 1 arcs.
struct Knots {
  int Degree = 0;
  std::vector<double> Values;
  std::vector<int> Multiplicities;
  int GetArcs() const { return static_cast<int>(Values.size()) - 1; }
};

// Both ends and the middles of some intervals. The step keeps the middles to 12 at most: 30 breaks
// give a step of 3, hence 10 middles and 12 places in all.
std::vector<double> SpreadOver(const std::vector<double>& iBreaks) {
  std::vector<double> places{iBreaks.front()};
  constexpr std::size_t most = 12;
  const std::size_t step = iBreaks.size() / most + 1;
  for (std::size_t i = 0; i + 1 < iBreaks.size(); i += step) places.push_back((iBreaks[i] + iBreaks[i + 1]) / 2);
  places.push_back(iBreaks.back());
  return places;
}

// Tests whether one polynomial can follow the surface between two parameters: it runs through some places of it and is compared
// between them.
class ArcTest {
 public:
  ArcTest(const FitDirection& iDirection, int iDegree, double iTolerance) : _Direction(iDirection), _Tolerance(iTolerance) {
    // Chebyshev nodes, moved from -1..1 to 0..1, keep the error of the interpolation even. None
    // lies on an end: degree 1 gives about 0.146 and 0.854. So the ends are tested as well as the
    // middles between nodes.
    for (int i = 0; i <= iDegree; i++) _Nodes.push_back((1 - std::cos(M_PI * (i + 0.5) / (iDegree + 1))) / 2);
    std::vector<double> places{0, 1};
    for (std::size_t i = 1; i < _Nodes.size(); i++) places.push_back((_Nodes[i - 1] + _Nodes[i]) / 2);
    for (const double place : places) {
      _Tests.push_back({place, std::vector<double>(_Nodes.size(), 1)});
      // Lagrange weights: the polynomial's value at the test place is the sum of the node values
      // times these. They depend on the relative place only, so one set serves arcs of whatever
      // length.
      for (std::size_t i = 0; i < _Nodes.size(); i++)
        for (std::size_t j = 0; j < _Nodes.size(); j++)
          if (j != i) _Tests.back().Weights[i] *= (place - _Nodes[j]) / (_Nodes[i] - _Nodes[j]);
    }
  }
  bool IsOneArc(double iFrom, double iTo) const {
    const auto at = [&](double ratio, double other) { return _Direction.At(iFrom + ratio * (iTo - iFrom), other).XYZ(); };
    std::vector<gp_XYZ> places(_Nodes.size());
    for (const double other : _Direction.Others) {
      std::ranges::transform(_Nodes, places.begin(), [&](double node) { return at(node, other); });
      for (const Test& test : _Tests) {
        gp_XYZ interpolated;
        for (std::size_t i = 0; i < places.size(); i++) interpolated += places[i] * test.Weights[i];
        if ((interpolated - at(test.Place, other)).Modulus() > _Tolerance) return false;
      }
    }
    return true;
  }

 private:
  struct Test {
    double Place;
    std::vector<double> Weights;  // of the nodes
  };
  const FitDirection& _Direction;
  double _Tolerance;
  std::vector<double> _Nodes;
  std::vector<Test> _Tests;
};

// Stops when there are more arcs than allowed.
Knots ChooseKnots(const FitDirection& iDirection, int iDegree, double iTolerance, int iMostArcs) {
  const std::vector<double>& breaks = iDirection.Side.Breaks;
  // Two poles are enough along a straight side, so the breaks within it and the degree asked for
  // don't matter.
  if (iDirection.Side.IsStraight) return {1, {breaks.front(), breaks.back()}, {2, 2}};
  const ArcTest test(iDirection, iDegree, iTolerance);
  Knots knots{iDegree, {breaks.front()}, {iDegree + 1}};
  for (std::size_t i = 0; i + 1 < breaks.size() && knots.GetArcs() <= iMostArcs; i++) {
    // A stack of right ends still to be reached, the nearest on top. If 0 to 1 fails, 0.5 is
    // pushed; once 0 to 0.5 passes, 0.5 becomes a knot and 0.5 to 1 is tried next. The knots thus
    // come out rising.
    std::vector<double> ends{breaks[i + 1]};
    double from = breaks[i];
    while (!ends.empty() && knots.GetArcs() <= iMostArcs) {
      // An arc no longer than the shortest is taken untested. Without this a jump would be halved
      // for ever; with it halving ends after 11 times, as 2048 is 2 to the 11th.
      if (ends.back() - from > ShortestArc * (breaks[i + 1] - breaks[i]) && !test.IsOneArc(from, ends.back())) {
        ends.push_back((from + ends.back()) / 2);
        continue;
      }
      from = ends.back();
      ends.pop_back();
      // A knot of multiplicity m leaves degree - m continuous derivatives. Where an arc was only
      // halved the knot is simple; at a break it lets go what the surface lets go: degree 5 with 2
      // shared derivatives gives multiplicity 3, with none 5. The clamp matters for low degrees,
      // where the difference may fall below 1.
      const int shared = ends.empty() ? iDirection.Side.Shared[i + 1] : iDegree - 1;
      knots.Values.push_back(from);
      knots.Multiplicities.push_back(std::clamp(iDegree - shared, 1, iDegree));
    }
  }
  // The last knot was added like an inner one and needs full multiplicity for the spline to end
  // there. When the loop stopped early this isn't the last break, which the caller must tell from
  // the number of arcs.
  knots.Multiplicities.back() = iDegree + 1;
  return knots;
}

// The same knots in the engine's arrays, which count from 1, with the flat sequence that repeats
// each knot by its multiplicity.
struct EngineKnots {
  explicit EngineKnots(const Knots& iKnots)
      : Values(1, static_cast<int>(iKnots.Values.size())), Multiplicities(1, static_cast<int>(iKnots.Values.size())) {
    std::ranges::copy(iKnots.Values, Values.begin());
    std::ranges::copy(iKnots.Multiplicities, Multiplicities.begin());
    Flat = new TColStd_HArray1OfReal(1, BSplCLib::KnotSequenceLength(Multiplicities, iKnots.Degree, false));
    BSplCLib::KnotSequence(Values, Multiplicities, iKnots.Degree, false, Flat->ChangeArray1());
    // As many places as the spline has poles, so the interpolation has one solution to look for.
    // Degree 1 with knots 0 and 1, each double, gives the flat knots 0, 0, 1, 1 and 4 - 1 - 1 = 2
    // places, at 0 and 1.
    Places = new TColStd_HArray1OfReal(1, Flat->Length() - iKnots.Degree - 1);
    BSplCLib::BuildSchoenbergPoints(iKnots.Degree, Flat->Array1(), Places->ChangeArray1());
  }
  TColStd_Array1OfReal Values;
  TColStd_Array1OfInteger Multiplicities;
  Handle(TColStd_HArray1OfReal) Flat, Places;  // where the spline meets the surface
};

// Between the places where the spline meets the surface, and on the borders, one of which may be the widest part of a cone.
std::vector<double> FindTests(const TColStd_HArray1OfReal& iPlaces) {
  // Places 0, 0.4 and 1 give the tests 0, 0.2, 0.7 and 1.
  std::vector<double> tests{iPlaces.First()};
  for (int i = 1; i < iPlaces.Length(); i++) tests.push_back((iPlaces.Value(i) + iPlaces.Value(i + 1)) / 2);
  tests.push_back(iPlaces.Last());
  return tests;
}

// The spline through a grid of places, with its largest deviation between them.
Handle(Geom_BSplineSurface) Interpolate(const SurfaceFormula& iSurface, const Knots& iU, const Knots& iV, double& oDeviation) {
  const EngineKnots u(iU), v(iV);
  // Holds points of the surface at first; the interpolation replaces them with the poles.
  TColgp_Array2OfPnt poles(1, u.Places->Length(), 1, v.Places->Length());
  for (int i = 1; i <= u.Places->Length(); i++)
    for (int j = 1; j <= v.Places->Length(); j++) poles(i, j) = iSurface.Value(u.Places->Value(i), v.Places->Value(j));
  int problem = 0;
  BSplSLib::Interpolate(iU.Degree, iV.Degree, u.Flat->Array1(), v.Flat->Array1(), u.Places->Array1(), v.Places->Array1(), poles,
                        problem);
  // The deviation isn't set in this case, so the caller must look at the handle first.
  if (problem != 0) return {};
  const Handle(Geom_BSplineSurface) spline =
      new Geom_BSplineSurface(poles, u.Values, v.Values, u.Multiplicities, v.Multiplicities, iU.Degree, iV.Degree);
  oDeviation = 0;
  const std::vector<double> testsV = FindTests(*v.Places);
  for (const double atU : FindTests(*u.Places))
    for (const double atV : testsV) oDeviation = std::max(oDeviation, spline->Value(atU, atV).Distance(iSurface.Value(atU, atV)));
  return spline;
}

// Few arcs of a higher degree where many of the usual one are too many.
std::optional<Knots> ChooseKnotsWithin(const FitDirection& iDirection, const Bounds& iBounds, double iTolerance) {
  // Across a simple knot a spline has one continuous derivative less than its degree, hence the
  // lowest degree is one above the continuity asked for.
  const int lowest = iBounds.Continuity + 1, highest = std::min(iBounds.MaxDegree, HighestDegree);
  const int affordable = MostArcs + MostArcsBetweenBreaks * static_cast<int>(iDirection.Side.Breaks.size());
  // A limit of 0 or less means that the bounds set none. Then only the cost counts: with 2 breaks
  // 400 + 20 * 2 = 440 arcs.
  const int most = iBounds.MaxArcs > 0 ? std::min(iBounds.MaxArcs, affordable) : affordable;
  // One arc has no inner knot at which continuity could be lost, so the lowest degree isn't asked
  // for here.
  if (iDirection.Side.IsStraight && highest >= 1) return ChooseKnots(iDirection, 1, iTolerance, most);
  // With a highest degree of 14 this tries 5, 8, 11 and 14; with 4 it tries 4 only.
  for (int degree = std::min(highest, UsualDegree); degree >= lowest && degree <= highest; degree += 3) {
    Knots knots = ChooseKnots(iDirection, degree, iTolerance, most);
    if (knots.GetArcs() <= most) return knots;
    // Higher degrees serve to keep a limit set by the bounds. Without one, going beyond the
    // affordable number ends the search.
    if (iBounds.MaxArcs <= 0) break;
  }
  return std::nullopt;
}

}  // namespace

// The given surface must be a swept one, as both callers have made sure. Null tells them that its
// curve isn't a periodic spline and needs no cutting. The curve is copied because Segment changes
// it in place.
static Handle(Geom_BSplineCurve) CutOut(const Handle(Geom_Surface) & iSwept, double iFrom, double iTo) {
  const auto closed = Handle(Geom_BSplineCurve)::DownCast(Handle(Geom_SweptSurface)::DownCast(iSwept)->BasisCurve());
  if (closed.IsNull() || !closed->IsPeriodic()) return {};
  const Handle(Geom_BSplineCurve) part = Handle(Geom_BSplineCurve)::DownCast(closed->Copy());
  part->Segment(iFrom, iTo);
  return part;
}

// The engine loses the knots of a part that runs on over the start of a closed spline, unless the part is cut out.
static GeomAdaptor_Surface CutOut(const GeomAdaptor_Surface& iSurface) {
  // Index 0 is U and 1 is V.
  const double low[] = {iSurface.FirstUParameter(), iSurface.FirstVParameter()},
               high[] = {iSurface.LastUParameter(), iSurface.LastVParameter()};
  const Handle(Geom_Surface) surface = iSurface.Surface();
  try {
    if (const auto spline = Handle(Geom_BSplineSurface)::DownCast(surface);
        !spline.IsNull() && (spline->IsUPeriodic() || spline->IsVPeriodic())) {
      const Handle(Geom_BSplineSurface) part = Handle(Geom_BSplineSurface)::DownCast(spline->Copy());
      part->Segment(low[0], high[0], low[1], high[1]);
      return GeomAdaptor_Surface(part);
    }
    // An extrusion has its curve along U, a revolution along V, so each cuts another range. The
    // new range is read from the part, whose parameters may lie a period away from those asked
    // for.
    if (const auto extruded = Handle(Geom_SurfaceOfLinearExtrusion)::DownCast(surface); !extruded.IsNull())
      if (const Handle(Geom_BSplineCurve) part = CutOut(surface, low[0], high[0]); !part.IsNull())
        return {new Geom_SurfaceOfLinearExtrusion(part, extruded->Direction()), part->FirstParameter(), part->LastParameter(),
                low[1], high[1]};
    if (const auto turned = Handle(Geom_SurfaceOfRevolution)::DownCast(surface); !turned.IsNull())
      if (const Handle(Geom_BSplineCurve) part = CutOut(surface, low[1], high[1]); !part.IsNull())
        return {new Geom_SurfaceOfRevolution(part, turned->Axis()), low[0], high[0], part->FirstParameter(),
                part->LastParameter()};
  } catch (const Standard_Failure&) {  // more than a turn: other knots are found on the way then
  }
  return iSurface;
}

SurfaceFormula::Side SideOf(const GeomAdaptor_Surface& iSurface, bool iIsU) {
  const GeomAdaptor_Surface surface = CutOut(iSurface);
  const double low = iIsU ? iSurface.FirstUParameter() : iSurface.FirstVParameter();
  const double high = iIsU ? iSurface.LastUParameter() : iSurface.LastVParameter();
  const auto find = [&](GeomAbs_Shape smoothness) {
    TColStd_Array1OfReal breaks(1, (iIsU ? surface.NbUIntervals(smoothness) : surface.NbVIntervals(smoothness)) + 1);
    iIsU ? surface.UIntervals(breaks, smoothness) : surface.VIntervals(breaks, smoothness);
    // If the range starts at 7 and the part at 1, each break moves by 6.
    const double turn = low - breaks.First();  // a part may be cut out a period away
    for (double& param : breaks) param += turn;
    // The ends are set exactly, so that no rounding from the shift remains in them.
    breaks.ChangeFirst() = low;
    breaks.ChangeLast() = high;
    return std::vector<double>(breaks.begin(), breaks.end());
  };
  SurfaceFormula::Side side{find(GeomAbs_CN), {}, false};
  const std::vector<double> notSecond = find(GeomAbs_C2), notFirst = find(GeomAbs_C1);
  // Relative to the whole range: for 0 to 100 breaks count as the same within 1e-7.
  const double same = 1e-9 * (side.Breaks.back() - side.Breaks.front());
  const auto isIn = [&](const std::vector<double>& list, double param) {
    return std::ranges::any_of(list, [&](double other) { return std::abs(other - param) <= same; });
  };
  // 0 where the first derivative jumps, 1 where only the second does, 2 where a higher one does.
  // Both ends are in the lists, too, and get 0; ChooseKnots doesn't read the first and overwrites
  // the multiplicity that comes of the last.
  for (const double param : side.Breaks) side.Shared.push_back(isIn(notFirst, param) ? 0 : isIn(notSecond, param) ? 1 : 2);
  const GeomAbs_SurfaceType type = iSurface.GetType();
  side.IsStraight = type == GeomAbs_Plane ||
                    (!iIsU && (type == GeomAbs_Cylinder || type == GeomAbs_Cone || type == GeomAbs_SurfaceOfExtrusion));
  return side;
}

SurfaceFit FitSurface(const SurfaceFormula& iSurface, const Bounds& iU, const Bounds& iV, double iTolerance) {
  // Each direction is judged at places spread over the breaks of the other.
  const FitDirection u{iSurface, iSurface.U, true, SpreadOver(iSurface.V.Breaks)},
      v{iSurface, iSurface.V, false, SpreadOver(iSurface.U.Breaks)};
  const int mostPatches =
      MostPatches + MostPatchesBetweenBreaks * static_cast<int>(iSurface.U.Breaks.size() * iSurface.V.Breaks.size());
  // Shares of 0.4, 0.1, 0.025, 0.00625 and 0.0015625 are tried. Less than half at first, since the
  // deviations of both directions add up in the grid.
  for (double share = 0.4; share > 1e-3; share /= 4) {
    const std::optional<Knots> knotsU = ChooseKnotsWithin(u, iU, share * iTolerance);
    const std::optional<Knots> knotsV = ChooseKnotsWithin(v, iV, share * iTolerance);
    // A smaller share would ask for finer knots still, so there is no point in going on.
    if (!knotsU || !knotsV || knotsU->GetArcs() * knotsV->GetArcs() > mostPatches) return {};
    SurfaceFit fit;
    fit.Spline = Interpolate(iSurface, *knotsU, *knotsV, fit.Deviation);
    // With a tolerance of 0.01 the measured deviation may be 0.009 at most.
    if (!fit.Spline.IsNull() && fit.Deviation <= Margin * iTolerance) return fit;
  }
  return {};
}
