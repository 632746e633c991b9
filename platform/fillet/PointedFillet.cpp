#include "fillet/PointedFillet.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRep_Tool.hxx>
#include <BSplCLib.hxx>
#include <Geom_BSplineSurface.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopExp_Explorer.hxx>
#include <algorithm>
#include <cmath>

#include "fillet/SmallSystem.h"

namespace {

constexpr int stationCount = 25, samplesOfEdge = 50;

struct RimPoint {
  gp_Vec Point, Along;  // away from the tip
  int Wall, Floor;
};

std::vector<RimPoint> SampleRim(const std::vector<StepEdge>& iRim, const gp_Pnt& iTip) {
  std::vector<RimPoint> points;
  gp_Pnt end = iTip;
  for (const StepEdge& step : iRim) {
    const BRepAdaptor_Curve curve(step.Edge);
    double from = curve.FirstParameter(), to = curve.LastParameter();
    if (curve.Value(to).Distance(end) < curve.Value(from).Distance(end)) std::swap(from, to);
    for (int i = points.empty() ? 0 : 1; i <= samplesOfEdge; ++i) {
      gp_Pnt point;
      gp_Vec along;
      curve.D1(from + (to - from) * i / samplesOfEdge, point, along);
      if (along.Magnitude() < gp::Resolution()) return points;
      points.push_back({gp_Vec(point.XYZ()), along.Normalized() * (to > from ? 1 : -1), step.Wall, step.Floor});
    }
    end = curve.Value(to);
  }
  return points;
}

// Where the rim crosses the plane first.
std::optional<RimPoint> CrossRim(const std::vector<RimPoint>& iRim, const gp_Vec& iAt, const gp_Vec& iNormal) {
  for (std::size_t i = 1; i < iRim.size(); ++i) {
    const double before = (iRim[i - 1].Point - iAt) * iNormal, after = (iRim[i].Point - iAt) * iNormal;
    if (before > 0 || after < 0 || before == after) continue;
    RimPoint point = iRim[i];
    point.Point = iRim[i - 1].Point + (iRim[i].Point - iRim[i - 1].Point) * (before / (before - after));
    return point;
  }
  return {};
}

// Both balls in a plane across the step.
struct Pair {
  gp_Vec Floors[2], Centres[2], Between;  // contacts with the floors, and with each other on the wall
};

class PairFinder {
 public:
  PairFinder(const FaceNet& iNet, const FadingStep& iStep)
      : _Net(iNet),
        _Rims{SampleRim(iStep.Rims[0], iStep.Tip), SampleRim(iStep.Rims[1], iStep.Tip)},
        _Radii{iStep.Radii[0], iStep.Radii[1]},
        _Sum(_Radii[0] + _Radii[1]) {}

  // The length of the lower rim up to where the step is as high as both radii; 0 when it doesn't become so.
  double FindLength() const {
    double length = 0, heightBefore = 0;
    for (std::size_t i = 1; i < _Rims[1].size(); ++i) {
      const double step = (_Rims[1][i].Point - _Rims[1][i - 1].Point).Magnitude();
      const std::optional<Section> section = FindSection(_Rims[1][i]);
      if (!section) return 0;
      if (section->Height >= _Sum) return length + step * (_Sum - heightBefore) / (section->Height - heightBefore);
      length += step;
      heightBefore = section->Height;
    }
    return 0;
  }
  // The last one at the end.
  std::optional<Pair> FindAt(double iLength, bool iIsEnd) const {
    double left = iLength;
    for (std::size_t i = 1; i < _Rims[1].size(); ++i) {
      const RimPoint &from = _Rims[1][i - 1], &to = _Rims[1][i];
      const double step = (to.Point - from.Point).Magnitude();
      if (left > step && i + 1 < _Rims[1].size()) {
        left -= step;
        continue;
      }
      RimPoint at = to;
      at.Point = from.Point + (to.Point - from.Point) * (left / step);
      at.Along = (from.Along + (to.Along - from.Along) * (left / step)).Normalized();
      return Find(at, iIsEnd);
    }
    return {};
  }

 private:
  struct Section {
    RimPoint Upper;
    gp_Vec Up, Out;  // from the lower floor, and out of the wall
    double Height;
  };
  struct Contact {
    int Face;
    gp_Pnt2d Params;
  };

  gp_Pnt2d ParamsNear(int iFace, const gp_Vec& iPoint) const {
    return ShapeAnalysis_Surface(BRep_Tool::Surface(_Net.GetFace(iFace).Face)).ValueOfUV(gp_Pnt(iPoint.XYZ()), 1e-7);
  }
  std::optional<Section> FindSection(const RimPoint& iLower) const {
    const std::optional<RimPoint> upper = CrossRim(_Rims[0], iLower.Point, iLower.Along);
    if (!upper) return {};
    const SurfacePoint floor = _Net.Evaluate(iLower.Floor, ParamsNear(iLower.Floor, iLower.Point)),
                       wall = _Net.Evaluate(iLower.Wall, ParamsNear(iLower.Wall, iLower.Point));
    if (!floor.IsGood || !wall.IsGood) return {};
    const gp_Vec out = wall.Normal - floor.Normal * (wall.Normal * floor.Normal);
    if (out.Magnitude() < SmoothAngle) return {};
    return Section{*upper, floor.Normal, out.Normalized(), (upper->Point - iLower.Point) * floor.Normal};
  }

  // As between level floors at an upright wall, then exactly.
  std::optional<Pair> Find(const RimPoint& iLower, bool iIsEnd) const {
    const std::optional<Section> section = FindSection(iLower);
    if (!section) return {};
    const double height = std::clamp(section->Height, 0.0, _Sum), below = _Sum - height;
    const gp_Vec aside = section->Out * (std::sqrt(_Sum * _Sum - below * below) / _Sum);
    const gp_Vec between = iLower.Point + section->Up * (height * _Radii[1] / _Sum);
    Contact contacts[3] = {{section->Upper.Floor, ParamsNear(section->Upper.Floor, section->Upper.Point - aside * _Radii[0])},
                           {iLower.Floor, ParamsNear(iLower.Floor, iLower.Point + aside * _Radii[1])},
                           {iLower.Wall, ParamsNear(iLower.Wall, between)}};
    return Solve(contacts, iLower.Point, iLower.Along, iIsEnd);
  }

  // Both balls touch each other at the wall, with their centres in the plane across; at the end they touch the wall there too.
  std::optional<Pair> Solve(Contact (&ioContacts)[3], const gp_Vec& iAt, const gp_Vec& iAlong, bool iIsEnd) const {
    constexpr int mostTurns = 30;
    for (int turn = 0; turn < mostTurns; ++turn) {
      SurfacePoint points[3];
      for (int i = 0; i < 3; ++i) {
        points[i] = _Net.Evaluate(ioContacts[i].Face, ioContacts[i].Params);
        if (!points[i].IsGood) return {};
      }
      // Inside of the matter, and outside.
      const double offsets[2] = {-_Radii[0], _Radii[1]}, shares[2] = {_Radii[1] / _Sum, _Radii[0] / _Sum};
      Pair pair;
      for (int i = 0; i < 2; ++i) {
        pair.Floors[i] = points[i].Point;
        pair.Centres[i] = points[i].Point + points[i].Normal * offsets[i];
      }
      pair.Between = points[2].Point;
      const gp_Vec apart = pair.Centres[1] - pair.Centres[0];
      const gp_Vec miss = pair.Between - pair.Centres[0] * shares[0] - pair.Centres[1] * shares[1];
      double rows[6][7] = {}, steps[6], scales[6];
      for (int column = 0; column < 6; ++column) {
        const int i = column / 2;
        const SurfacePoint& point = points[i];
        const gp_Vec& way = column % 2 == 0 ? point.U : point.V;
        const gp_Vec& turned = column % 2 == 0 ? point.NormalU : point.NormalV;
        scales[column] = way.Magnitude();
        const auto movedBy = [&](double iOffset) { return (way + turned * iOffset) / scales[column]; };
        if (iIsEnd) {
          for (int ball = 0; ball < 2; ++ball)
            for (int k = 0; k < 3 && (i == 2 || i == ball); ++k)
              rows[3 * ball + k][column] = movedBy(offsets[ball]).Coord(k + 1) * (i == 2 ? -1 : 1);
          continue;
        }
        const gp_Vec moved = movedBy(i == 2 ? 0 : offsets[i]), ofMiss = i == 2 ? moved : moved * -shares[i];
        for (int k = 0; k < 3; ++k) rows[k][column] = ofMiss.Coord(k + 1);
        if (i == 2) continue;
        rows[3][column] = apart * moved * (i == 0 ? -1 : 1) / _Sum;
        rows[4 + i][column] = moved * iAlong;
      }
      if (iIsEnd) {
        for (int row = 0; row < 6; ++row)
          rows[row][6] = (points[2].Point + points[2].Normal * offsets[row / 3] - pair.Centres[row / 3]).Coord(row % 3 + 1);
      } else {
        for (int k = 0; k < 3; ++k) rows[k][6] = -miss.Coord(k + 1);
        rows[3][6] = -(apart.SquareMagnitude() - _Sum * _Sum) / (2 * _Sum);
        for (int i = 0; i < 2; ++i) rows[4 + i][6] = (iAt - pair.Centres[i]) * iAlong;
      }
      if (!SolveSmallSystem(rows, steps)) return {};
      double largest = 0;
      for (const double step : steps) largest = std::max(largest, std::abs(step));
      if (largest < 1e-9 * _Sum) return pair;
      const double share = std::min(1.0, _Sum / (2 * largest));
      for (int i = 0; i < 3; ++i) {
        gp_Pnt2d& params = ioContacts[i].Params;
        params.SetCoord(params.X() + share * steps[2 * i] / scales[2 * i],
                        params.Y() + share * steps[2 * i + 1] / scales[2 * i + 1]);
      }
    }
    return {};
  }

  const FaceNet& _Net;
  const std::vector<RimPoint> _Rims[2];
  const double _Radii[2], _Sum;
};

// Arcs of one ball from its floor to the other ball, with a smooth way from each to the next.
Handle(Geom_Surface) MakeStrip(const std::vector<Pair>& iPairs, const gp_Pnt& iTip, int iBall) {
  const int count = int(iPairs.size()) + 1;
  TColStd_Array1OfReal params(1, count), flatKnots(1, count + 4), knots(1, count - 2);
  TColStd_Array1OfInteger orders(1, count), times(1, count - 2);
  orders.Init(0);
  times.Init(1);
  times(1) = times(count - 2) = 4;
  for (int i = 1; i <= count; ++i) params(i) = double(i - 1) / (count - 1);
  for (int i = 1; i <= count - 2; ++i) knots(i) = i == 1 ? 0 : i == count - 2 ? 1 : params(i + 1);
  BSplCLib::KnotSequence(knots, times, flatKnots);

  constexpr int dimension = 12;  // three poles, each multiplied by its weight
  std::vector<double> values;
  const auto add = [&](const gp_Vec& iPole, double iWeight) {
    for (int k = 1; k <= 3; ++k) values.push_back(iPole.Coord(k) * iWeight);
    values.push_back(iWeight);
  };
  for (int k = 0; k < 3; ++k) add(gp_Vec(iTip.XYZ()), 1);
  for (const Pair& pair : iPairs) {
    const gp_Vec &centre = pair.Centres[iBall], from = pair.Floors[iBall] - centre, to = pair.Between - centre;
    const double cosine = std::cos(from.Angle(to) / 2);
    add(pair.Floors[iBall], 1);
    add(centre + (from + to) / (2 * cosine * cosine), cosine);
    add(pair.Between, 1);
  }
  int problem = 0;
  BSplCLib::Interpolate(3, flatKnots, params, orders, dimension, values[0], problem);
  if (problem != 0) return {};
  TColgp_Array2OfPnt poles(1, 3, 1, count);
  TColStd_Array2OfReal weights(1, 3, 1, count);
  for (int j = weights.LowerRow(); j <= weights.UpperRow(); ++j)
    for (int i = 0; i < count; ++i) {
      const double* const pole = &values[dimension * i + 4 * (j - 1)];
      weights(j, i + 1) = pole[3];
      poles(j, i + 1) = gp_Pnt(pole[0] / pole[3], pole[1] / pole[3], pole[2] / pole[3]);
    }
  TColStd_Array1OfReal across(1, 2);
  across(1) = 0;
  across(2) = 1;
  TColStd_Array1OfInteger acrossTimes(1, 2);
  acrossTimes.Init(3);
  return new Geom_BSplineSurface(poles, weights, across, knots, acrossTimes, times, 2, 3);
}

}  // namespace

TopoDS_Shell MakePointedFillet(const FaceNet& iNet, const FadingStep& iStep) {
  const PairFinder finder(iNet, iStep);
  const double length = finder.FindLength();
  if (length == 0) return {};
  std::vector<Pair> pairs;
  for (int i = 1; i < stationCount; ++i) {
    const std::optional<Pair> pair = finder.FindAt(length * i / (stationCount - 1), i + 1 == stationCount);
    if (!pair) return {};
    pairs.push_back(*pair);
  }
  BRepBuilderAPI_Sewing sewing(1e-5);
  for (const int ball : {0, 1}) {
    const Handle(Geom_Surface) surface = MakeStrip(pairs, iStep.Tip, ball);
    if (surface.IsNull()) return {};
    gp_Pnt point;
    gp_Vec across, along;
    surface->D1(0.5, 1, point, across, along);
    const double outwards = (across ^ along) * (gp_Vec(point.XYZ()) - pairs.back().Centres[ball]) * (ball == 0 ? 1 : -1);
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(surface, 1e-6).Face();
    sewing.Add(face.Oriented(outwards > 0 ? TopAbs_FORWARD : TopAbs_REVERSED));
  }
  sewing.Perform();
  const TopExp_Explorer shells(sewing.SewedShape(), TopAbs_SHELL);
  return shells.More() ? TopoDS::Shell(shells.Current()) : TopoDS_Shell();
}
