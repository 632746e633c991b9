/*
 * Builds the two strips that round both rims of a step fading to nothing at a tip. At places along
 * the lower rim PairFinder finds two balls, one at each floor, that touch each other at the wall;
 * FindRow gathers them, and MakeStrip lays a B-spline surface through the arcs of each ball. The
 * row ends where the step is as high as both radii together, which FindStepBalls finds beforehand,
 * or at a second tip. MakeStepFaces bounds the strips as faces that share one edge. Empty results
 * tell of failure.
 */
#include "fillet/PointedFillet.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <BSplCLib.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_BSplineSurface.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <cmath>

#include "fillet/CurvesThrough.h"
#include "fillet/SmallSystem.h"

namespace {

constexpr int samplesOfEdge = 50;

struct RimPoint {
  gp_Vec Point, Along;  // away from the tip
  // Numbers of faces in the FaceNet, taken from the step edge that the point lies on.
  int Wall, Floor;
};

// The edges must come in order from the tip, since each is turned to start at its end nearer to
// where the last one stopped.
std::vector<RimPoint> SampleRim(const std::vector<StepEdge>& iRim, const gp_Pnt& iTip) {
  std::vector<RimPoint> points;
  gp_Pnt end = iTip;
  for (const StepEdge& step : iRim) {
    const BRepAdaptor_Curve curve(step.Edge);
    double from = curve.FirstParameter(), to = curve.LastParameter();
    if (curve.Value(to).Distance(end) < curve.Value(from).Distance(end)) std::swap(from, to);
    // Later edges leave out their first sample, which would repeat the last point before it: two
    // edges give 51 + 50 = 101 points.
    for (int i = points.empty() ? 0 : 1; i <= samplesOfEdge; ++i) {
      gp_Pnt point;
      gp_Vec along;
      curve.D1(from + (to - from) * i / samplesOfEdge, point, along);
      // Without a derivative there is no direction to normalize. The rim is cut off here, and
      // stays empty if this happens at its very start.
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
    // A crossing counts in the direction of the normal, from behind to in front. Equal distances
    // here are both 0, which would divide zero by zero below.
    if (before > 0 || after < 0 || before == after) continue;
    RimPoint point = iRim[i];
    // Distances of -1 and 3 give a share of 0.25. Direction and faces stay those of the farther
    // sample.
    point.Point = iRim[i - 1].Point + (iRim[i].Point - iRim[i - 1].Point) * (before / (before - after));
    return point;
  }
  return {};
}

// Rim 0 is the upper one and rim 1 the lower, and radii and balls are numbered alike. Lengths are
// measured over the straight pieces between samples of the lower rim, so those from FindLength and
// GetWholeLength fit what FindAt expects. The net is kept by reference and must outlive the
// finder.
class PairFinder {
 public:
  PairFinder(const FaceNet& iNet, const FadingStep& iStep)
      : _Net(iNet),
        _Rims{SampleRim(iStep.Rims[0], iStep.Tip), SampleRim(iStep.Rims[1], iStep.Tip)},
        _Radii{iStep.Radii[0], iStep.Radii[1]},
        _Sum(_Radii[0] + _Radii[1]) {}

  bool IsFadingAgain() const {
    return !_Rims[0].empty() && !_Rims[1].empty() && (_Rims[0].back().Point - _Rims[1].back().Point).Magnitude() < 1e-6;
  }
  // Of the lower rim, up to where the step is as high as both radii; 0 when it doesn't become so.
  double FindLength() const {
    double length = 0, heightBefore = 0;
    for (std::size_t i = 1; i < _Rims[1].size(); ++i) {
      const double step = (_Rims[1][i].Point - _Rims[1][i - 1].Point).Magnitude();
      const std::optional<Section> section = FindSection(_Rims[1][i]);
      if (!section) return 0;
      // Height is taken as linear between samples: with radii 2 and 3, heights of 4 and 6 put the
      // end halfway along the piece.
      if (section->Height >= _Sum) return length + step * (_Sum - heightBefore) / (section->Height - heightBefore);
      length += step;
      heightBefore = section->Height;
    }
    return 0;
  }
  gp_Vec GetLastPoint() const { return _Rims[1].back().Point; }
  double GetWholeLength() const {
    double length = 0;
    for (std::size_t i = 1; i < _Rims[1].size(); ++i) length += (_Rims[1][i].Point - _Rims[1][i - 1].Point).Magnitude();
    return length;
  }
  // Where both touch the wall, at the end, or each other at the wall.
  std::optional<StepBalls> FindAt(double iLength, bool iIsEnd) const {
    double left = iLength;
    for (std::size_t i = 1; i < _Rims[1].size(); ++i) {
      const RimPoint &from = _Rims[1][i - 1], &to = _Rims[1][i];
      const double step = (to.Point - from.Point).Magnitude();
      // The last piece takes whatever is left, so a length that rounding puts a hair beyond the
      // rim still finds a place.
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

  // Projects onto the whole surface regardless of the face's borders, so the parameters may lie
  // outside the face. EnterNext deals with that.
  gp_Pnt2d ParamsNear(int iFace, const gp_Vec& iPoint) const {
    return ShapeAnalysis_Surface(BRep_Tool::Surface(_Net.GetFace(iFace).Face)).ValueOfUV(gp_Pnt(iPoint.XYZ()), 1e-7);
  }
  std::optional<Section> FindSection(const RimPoint& iLower) const {
    // The plane across the lower rim cuts the upper one, so both points belong to one section.
    const std::optional<RimPoint> upper = CrossRim(_Rims[0], iLower.Point, iLower.Along);
    if (!upper) return {};
    const SurfacePoint floor = _Net.Evaluate(iLower.Floor, ParamsNear(iLower.Floor, iLower.Point)),
                       wall = _Net.Evaluate(iLower.Wall, ParamsNear(iLower.Wall, iLower.Point));
    if (!floor.IsGood || !wall.IsGood) return {};
    // Taking out the part along the floor's normal leaves a direction level with the floor, even
    // at a leaning wall. Where the normals nearly agree, too little is left to normalize.
    const gp_Vec out = wall.Normal - floor.Normal * (wall.Normal * floor.Normal);
    if (out.Magnitude() < SmoothAngle) return {};
    return Section{*upper, floor.Normal, out.Normalized(), (upper->Point - iLower.Point) * floor.Normal};
  }

  // As between level floors at an upright wall, then exactly. The contacts may lie beside the next edges of the rims.
  std::optional<StepBalls> Find(const RimPoint& iLower, bool iIsEnd) const {
    constexpr int mostFaces = 4;
    const std::optional<Section> section = FindSection(iLower);
    if (!section) return {};
    // For radii 2 and 3 and height 1 the centres are 5 apart, 4 of it in height, so sqrt(25 - 16)
    // = 3 sideways. The floor contacts then start 1.2 and 1.8 off the rims, and the touch 1 * 3 /
    // 5 = 0.6 above the lower floor. The clamp keeps the root real.
    const double height = std::clamp(section->Height, 0.0, _Sum), below = _Sum - height;
    const gp_Vec aside = section->Out * (std::sqrt(_Sum * _Sum - below * below) / _Sum);
    const gp_Vec between = iLower.Point + section->Up * (height * _Radii[1] / _Sum);
    BallContact contacts[3] = {{section->Upper.Floor, ParamsNear(section->Upper.Floor, section->Upper.Point - aside * _Radii[0])},
                               {iLower.Floor, ParamsNear(iLower.Floor, iLower.Point + aside * _Radii[1])},
                               {iLower.Wall, ParamsNear(iLower.Wall, between)}};
    std::optional<StepBalls> balls = Solve(contacts, iLower.Point, iLower.Along, iIsEnd);
    // Each turn solves afresh from the contacts on their new faces. It stops when none needs to
    // move, and after four solutions in all the last one stands.
    for (int turn = 1; turn < mostFaces && balls && EnterNext(contacts); ++turn)
      balls = Solve(contacts, iLower.Point, iLower.Along, iIsEnd);
    return balls;
  }
  // Those that lie beyond a smooth edge of their face. False when there is none.
  bool EnterNext(BallContact (&ioContacts)[3]) const {
    bool isAny = false;
    for (BallContact& contact : ioContacts) {
      if (_Net.IsInside(contact.Face, contact.Params, 1e-4 * _Sum)) continue;
      int nearest = -1;
      // Starting from _Sum leaves out borders farther off than both radii together.
      double smallest = _Sum;
      for (const int border : _Net.GetFace(contact.Face).Borders) {
        if (!_Net.IsSmooth(border)) continue;
        const double distance = _Net.DistanceTo(border, contact.Params);
        if (distance >= smallest) continue;
        smallest = distance;
        nearest = border;
      }
      if (nearest < 0) continue;
      const gp_Vec point = _Net.Evaluate(contact.Face, contact.Params).Point;
      const int next = _Net.GetBorder(_Net.GetBorder(nearest).Mate).Face;
      const gp_Pnt2d params = ParamsNear(next, point);
      // The neighbour must hold the point too, with ten times the slack of the first test;
      // otherwise the contact stays on its face.
      if (!_Net.IsInside(next, params, 1e-3 * _Sum)) continue;
      contact = {next, params};
      isAny = true;
    }
    return isAny;
  }

  // Both balls touch each other at the wall, with their centres in the plane across; at the end they touch the wall there too.
  std::optional<StepBalls> Solve(BallContact (&ioContacts)[3], const gp_Vec& iAt, const gp_Vec& iAlong, bool iIsEnd) const {
    // Newton's method on six unknowns, two parameters for each contact, which are moved in place.
    // Along the row, three equations put the wall point where the balls touch, one keeps the
    // centres _Sum apart, and two hold them in the plane through iAt across iAlong. At the end,
    // three per ball ask that its centre be reached from the wall point along the wall's normal as
    // well; iAt and iAlong then play no part, so the pair can slide to where it fits.
    constexpr int mostTurns = 30;
    for (int turn = 0; turn < mostTurns; ++turn) {
      SurfacePoint points[3];
      for (int i = 0; i < 3; ++i) {
        points[i] = _Net.Evaluate(ioContacts[i].Face, ioContacts[i].Params);
        if (!points[i].IsGood) return {};
      }
      // Inside of the matter, and outside.
      const double offsets[2] = {-_Radii[0], _Radii[1]}, shares[2] = {_Radii[1] / _Sum, _Radii[0] / _Sum};
      StepBalls balls;
      for (int i = 0; i < 2; ++i) {
        balls.OnFloors[i] = points[i].Point;
        balls.Centres[i] = points[i].Point + points[i].Normal * offsets[i];
      }
      balls.Between = points[2].Point;
      const gp_Vec apart = balls.Centres[1] - balls.Centres[0];
      // The touch lies _Radii[0] away from the first centre, so the shares are crossed: radii 2
      // and 3 weigh the centres 0.6 and 0.4.
      const gp_Vec miss = balls.Between - balls.Centres[0] * shares[0] - balls.Centres[1] * shares[1];
      double rows[6][7] = {}, steps[6], scales[6];
      for (int column = 0; column < 6; ++column) {
        const int i = column / 2;
        const SurfacePoint& point = points[i];
        const gp_Vec& way = column % 2 == 0 ? point.U : point.V;
        const gp_Vec& turned = column % 2 == 0 ? point.NormalU : point.NormalV;
        scales[column] = way.Magnitude();
        // A centre moves with its contact and with the turning of the normal there. Dividing by
        // the scale makes each unknown a length, however the surface is parametrized.
        const auto movedBy = [&](double iOffset) { return (way + turned * iOffset) / scales[column]; };
        if (iIsEnd) {
          // A ball's centre depends on its own floor contact and, with the opposite sign, on the
          // wall contact; the column of the other floor stays zero.
          for (int ball = 0; ball < 2; ++ball)
            for (int k = 0; k < 3 && (i == 2 || i == ball); ++k)
              rows[3 * ball + k][column] = movedBy(offsets[ball]).Coord(k + 1) * (i == 2 ? -1 : 1);
          continue;
        }
        const gp_Vec moved = movedBy(i == 2 ? 0 : offsets[i]), ofMiss = i == 2 ? moved : moved * -shares[i];
        for (int k = 0; k < 3; ++k) rows[k][column] = ofMiss.Coord(k + 1);
        if (i == 2) continue;
        // This is the derivative of (apart * apart - _Sum * _Sum) / (2 * _Sum), whose negative
        // stands on the right side below. Both must be changed together.
        rows[3][column] = apart * moved * (i == 0 ? -1 : 1) / _Sum;
        rows[4 + i][column] = moved * iAlong;
      }
      if (iIsEnd) {
        for (int row = 0; row < 6; ++row)
          rows[row][6] = (points[2].Point + points[2].Normal * offsets[row / 3] - balls.Centres[row / 3]).Coord(row % 3 + 1);
      } else {
        for (int k = 0; k < 3; ++k) rows[k][6] = -miss.Coord(k + 1);
        rows[3][6] = -(apart.SquareMagnitude() - _Sum * _Sum) / (2 * _Sum);
        for (int i = 0; i < 2; ++i) rows[4 + i][6] = (iAt - balls.Centres[i]) * iAlong;
      }
      if (!SolveSmallSystem(rows, steps)) return {};
      double largest = 0;
      for (const double step : steps) largest = std::max(largest, std::abs(step));
      // Tested before the step is applied, so the balls returned belong to exactly the contacts
      // stored with them.
      if (largest < 1e-9 * _Sum) {
        for (int i = 0; i < 2; ++i) balls.Floors[i] = ioContacts[i];
        balls.Wall = ioContacts[2];
        return balls;
      }
      // Long steps are shortened together, which keeps their direction: with _Sum 5 and a largest
      // step of 10 the share is 0.25, a move of 2.5.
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
  // _Sum is computed from _Radii and must stay declared after it, as members are initialized in
  // order of declaration.
  const double _Radii[2], _Sum;
};

// Which balls there are along the step, from its tip to the end, or to the other tip.
struct BallRow {
  std::vector<StepBalls> Balls;  // without the tips
  gp_Vec Tips[2];
  bool HasTwoTips;

  // With 23 balls and two tips there are 25 places: At gives null for 0 and 24, and ShareAt(12) is
  // 0.5.
  int Size() const { return int(Balls.size()) + (HasTwoTips ? 2 : 1); }
  const StepBalls* At(int iPlace) const {  // null at a tip
    return iPlace == 0 || iPlace > int(Balls.size()) ? nullptr : &Balls[iPlace - 1];
  }
  double ShareAt(int iPlace) const { return double(iPlace) / (Size() - 1); }
};

// A smooth way through rows of values at equal steps; its poles take their place. False when there is none.
bool Interpolate(int iCount, int iDimension, std::vector<double>& ioValues, TColStd_Array1OfReal& oKnots,
                 TColStd_Array1OfInteger& oTimes) {
  // The values lie row after row, iDimension numbers each, and there are as many poles as rows.
  // Both output arrays must come with bounds 1 to iCount - 2.
  TColStd_Array1OfReal params(1, iCount), flatKnots(1, iCount + 4);
  TColStd_Array1OfInteger orders(1, iCount);
  orders.Init(0);
  oTimes.Init(1);
  oTimes(1) = oTimes(iCount - 2) = 4;
  for (int i = 1; i <= iCount; ++i) params(i) = double(i - 1) / (iCount - 1);
  // The second parameter and the last but one are no knots: for iCount 7 the knots are 0, 2/6,
  // 3/6, 4/6 and 1. With fourfold ends that makes 4 + 3 + 4 = 11 flat knots, the iCount + 4 that a
  // cubic needs.
  for (int i = 1; i <= iCount - 2; ++i) oKnots(i) = i == 1 ? 0 : i == iCount - 2 ? 1 : params(i + 1);
  BSplCLib::KnotSequence(oKnots, oTimes, flatKnots);
  int problem = 0;
  BSplCLib::Interpolate(3, flatKnots, params, orders, iDimension, ioValues[0], problem);
  return problem == 0;
}

// Where the balls touch each other both strips go on smoothly: their common border runs a little aslant to the balls, so it takes
// part in telling the plane that touches both.
std::vector<gp_Vec> FindNormalsBetween(const BallRow& iRow) {
  const int count = iRow.Size();
  std::vector<double> values;
  for (int i = 0; i < count; ++i) {
    const gp_Vec point = iRow.At(i) ? iRow.At(i)->Between : iRow.Tips[i > 0];
    for (int k = 1; k <= 3; ++k) values.push_back(point.Coord(k));
  }
  TColStd_Array1OfReal knots(1, count - 2);
  TColStd_Array1OfInteger times(1, count - 2);
  std::vector<gp_Vec> normals(count);
  if (!Interpolate(count, 3, values, knots, times)) return {};
  TColgp_Array1OfPnt poles(1, count);
  for (int i = 0; i < count; ++i) poles(i + 1) = gp_Pnt(values[3 * i], values[3 * i + 1], values[3 * i + 2]);
  const Handle(Geom_BSplineCurve) border = new Geom_BSplineCurve(poles, knots, times, 3);
  for (int i = 1; i < count; ++i) {
    const StepBalls* const balls = iRow.At(i);
    // Normals at tips stay zero, and MakeStrip doesn't read them there.
    if (!balls) continue;
    gp_Pnt point;
    gp_Vec along;
    border->D1(iRow.ShareAt(i), point, along);
    const gp_Vec apart = balls->Centres[1] - balls->Centres[0];
    // The line between the centres is normal to both balls where they touch. Without its part
    // along the border, the plane it stands on contains the border's direction.
    normals[i] = (apart - along * (apart * along / along.SquareMagnitude())).Normalized();
  }
  return normals;
}

// The middle pole of an arc: in its plane, and in those that touch the strip at both of its ends.
std::optional<gp_Vec> FindPole(const gp_Vec& iCentre, const gp_Vec& iFrom, const gp_Vec& iTo, const gp_Vec& iNormalAtTo) {
  // Solves for the step from iFrom to the pole, where three planes meet: the one touching at
  // iFrom, the one through iTo with the given normal, and the arc's own. For centre (0, 0), iFrom
  // (1, 0), iTo (0, 1) and normal (0, 1) in the plane, the step is (0, 1) and the pole (1, 1).
  const gp_Vec from = (iFrom - iCentre).Normalized(), across = ((iFrom - iCentre) ^ (iTo - iCentre)).Normalized();
  double rows[3][4], point[3];
  for (int k = 0; k < 3; ++k) {
    rows[0][k] = from.Coord(k + 1);
    rows[1][k] = iNormalAtTo.Coord(k + 1);
    rows[2][k] = across.Coord(k + 1);
  }
  rows[0][3] = 0;
  rows[1][3] = (iTo - iFrom) * iNormalAtTo;
  rows[2][3] = 0;
  if (!SolveSmallSystem(rows, point)) return {};
  return iFrom + gp_Vec(point[0], point[1], point[2]);
}

// Arcs of one ball from its floor to the other ball, with a smooth way from each to the next.
Handle(Geom_BSplineSurface) MakeStrip(const BallRow& iRow, const std::vector<gp_Vec>& iNormals, int iBall) {
  // U runs from the floor at 0 to the other ball at 1, and V from the first tip at 0 to the end of
  // the row at 1. MakeStepFaces relies on this for its borders.
  constexpr int dimension = 12;  // three poles, each multiplied by its weight
  const int count = iRow.Size();
  std::vector<double> values;
  const auto add = [&](const gp_Vec& iPole, double iWeight) {
    for (int k = 1; k <= 3; ++k) values.push_back(iPole.Coord(k) * iWeight);
    values.push_back(iWeight);
  };
  for (int i = 0; i < count; ++i) {
    const StepBalls* const balls = iRow.At(i);
    if (!balls) {
      // The arc has shrunk to a point, so its three poles fall together and this side of the
      // surface is degenerate.
      for (int k = 0; k < 3; ++k) add(iRow.Tips[i > 0], 1);
      continue;
    }
    const gp_Vec &centre = balls->Centres[iBall], &floor = balls->OnFloors[iBall];
    const bool isEnd = !iRow.HasTwoTips && i + 1 == count;
    // Where both balls touch the wall, the ball's own radius is the normal, which makes the last
    // section a true arc of the ball.
    const std::optional<gp_Vec> pole = FindPole(centre, floor, balls->Between, isEnd ? balls->Between - centre : iNormals[i]);
    if (!pole) return {};
    add(floor, 1);
    // The middle weight of a circular arc is the cosine of half its angle, about 0.707 for a
    // quarter circle.
    add(*pole, std::cos((floor - centre).Angle(balls->Between - centre) / 2));
    add(balls->Between, 1);
  }
  TColStd_Array1OfReal knots(1, count - 2);
  TColStd_Array1OfInteger times(1, count - 2);
  if (!Interpolate(count, dimension, values, knots, times)) return {};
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

// How the section that the strip ends with runs over it, at the section's own parameter.
Handle(Geom2d_Curve)
    PlaceSection(const TopoDS_Edge& iSection, const gp_Vec& iCentre, const gp_Vec& iFloor, const gp_Vec& iBetween) {
  constexpr int pieces = 24;
  const BRepAdaptor_Curve curve(iSection);
  const double from = curve.FirstParameter(), to = curve.LastParameter(), whole = (iFloor - iCentre).Angle(iBetween - iCentre);
  std::vector<gp_Pnt2d> places;
  for (int i = 0; i <= pieces; ++i) {
    // Sampled at the edge's own parameter, so an edge that starts at the wall gives places from 1
    // down to 0.
    const gp_Vec out = gp_Vec(curve.Value(from + (to - from) * i / pieces).XYZ()) - iCentre;
    const double angle = std::clamp((iFloor - iCentre).Angle(out), 0.0, whole);
    // A rational arc doesn't run evenly with its angle: over 90 degrees, the point at 30 lies at
    // sin 15 / (sin 15 + sin 30) = 0.341 and not at 0.333.
    const double before = std::sin(angle / 2), after = std::sin((whole - angle) / 2);
    places.emplace_back(before / (before + after), 1);
  }
  return CurveThrough(places, from, to);
}

TopoDS_Vertex MakeVertex(const gp_Vec& iPoint) {
  TopoDS_Vertex vertex;
  BRep_Builder().MakeVertex(vertex, gp_Pnt(iPoint.XYZ()), 1e-7);
  return vertex;
}
// The curve must run over 0 to 1 from iStart to iEnd, as nothing here checks it; the iso lines of
// MakeStrip's surfaces have that range.
TopoDS_Edge MakeBorder(const Handle(Geom_Curve) & iCurve, const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd) {
  BRep_Builder make;
  TopoDS_Edge edge;
  make.MakeEdge(edge, iCurve, 1e-7);
  make.Range(edge, 0, 1);
  make.Add(edge, iStart.Oriented(TopAbs_FORWARD));
  make.Add(edge, iEnd.Oriented(TopAbs_REVERSED));
  return edge;
}
// Nothing but a point.
TopoDS_Edge MakeTip(const TopoDS_Vertex& iAt, const TopoDS_Face& iFace, double iPlace) {
  // The edge has no curve in space. On the face it runs along V = iPlace with U from 0 to 1, and
  // it starts and ends at the same vertex, so the wire closes where a side of the strip is a
  // point.
  BRep_Builder make;
  TopoDS_Edge edge;
  make.MakeEdge(edge);
  make.Degenerated(edge, true);
  make.UpdateEdge(edge, new Geom2d_Line({0, iPlace}, {1, 0}), iFace, 1e-7);
  make.Range(edge, iFace, 0, 1);
  make.Add(edge, iAt.Oriented(TopAbs_FORWARD));
  make.Add(edge, iAt.Oriented(TopAbs_REVERSED));
  return edge;
}

// The steps must be equal, because ShareAt takes place i to lie at i / pieces. Either kind of row
// has pieces + 1 places: a tip, pieces - 1 balls, then iEnd or the second tip.
BallRow FindRow(const PairFinder& iFinder, const FadingStep& iStep, const StepBalls* iEnd) {
  constexpr int fewest = 24, most = 96;
  const double length = iEnd ? iFinder.FindLength() : iFinder.GetWholeLength();
  // One piece for each sum of the radii, within the limits: a length of 200 with radii 2 and 3
  // gives 40.
  const int pieces = std::clamp(int(length / (iStep.Radii[0] + iStep.Radii[1])), fewest, most);
  BallRow row{{}, {gp_Vec(iStep.Tip.XYZ()), {}}, !iEnd};
  if (!iEnd) row.Tips[1] = iFinder.GetLastPoint();
  for (int i = 1; i < pieces; ++i) {
    const std::optional<StepBalls> balls = iFinder.FindAt(length * i / pieces, false);
    if (!balls) return {};
    row.Balls.push_back(*balls);
  }
  if (iEnd) row.Balls.push_back(*iEnd);
  return row;
}

}  // namespace

// A length of 0 means that the step doesn't grow high enough or that a section was missing on the
// way. Otherwise the length is a first guess, from which Solve lets the pair slide to its place.
std::optional<StepBalls> FindStepBalls(const FaceNet& iNet, const FadingStep& iStep) {
  const PairFinder finder(iNet, iStep);
  const double length = finder.FindLength();
  return length > 0 ? finder.FindAt(length, true) : std::nullopt;
}

// A null iEnd stands for a step with two tips. Sections must be given both or not at all, share
// their vertex at the wall, and come with an iEnd, whose balls place them on the strips.
StepFaces MakeStepFaces(const FaceNet& iNet, const FadingStep& iStep, const StepBalls* iEnd, const TopoDS_Edge (&iSections)[2]) {
  const PairFinder finder(iNet, iStep);
  if (!iEnd && !finder.IsFadingAgain()) return {};
  const BallRow row = FindRow(finder, iStep, iEnd);
  if (row.Balls.empty()) return {};
  const std::vector<gp_Vec> normals = FindNormalsBetween(row);
  if (normals.empty()) return {};

  BRep_Builder make;
  const TopoDS_Vertex tip = MakeVertex(row.Tips[0]);
  TopoDS_Vertex between;
  if (!iSections[0].IsNull())
    TopExp::CommonVertex(iSections[0], iSections[1], between);
  else
    between = MakeVertex(iEnd ? iEnd->Between : row.Tips[1]);
  if (between.IsNull()) return {};
  TopoDS_Edge common;
  StepFaces result;
  for (const int ball : {0, 1}) {
    const Handle(Geom_BSplineSurface) surface = MakeStrip(row, normals, ball);
    if (surface.IsNull()) return {};
    // Taken from the first strip and used for both: each interpolates the same touching points
    // with weight 1 at U = 1, so their borders coincide.
    if (common.IsNull()) common = MakeBorder(surface->UIso(1), tip, between);
    TopoDS_Face face;
    make.MakeFace(face, surface, 1e-7);

    TopoDS_Edge section = iSections[ball];
    TopoDS_Vertex onFloor = between;
    bool isFromFloor = true;
    if (!section.IsNull()) {
      TopoDS_Vertex ends[2];
      TopExp::Vertices(section, ends[0], ends[1]);
      isFromFloor = !ends[0].IsSame(between);
      onFloor = ends[isFromFloor ? 0 : 1];
      section.Orientation(TopAbs_FORWARD);
      // Copies of an edge share their data, so the caller's section gains this curve on the strip
      // as well.
      make.UpdateEdge(section, PlaceSection(section, iEnd->Centres[ball], iEnd->OnFloors[ball], iEnd->Between), face, 1e-7);
    } else if (iEnd) {
      onFloor = MakeVertex(iEnd->OnFloors[ball]);
      section = MakeBorder(surface->VIso(1), onFloor, between);
      make.UpdateEdge(section, new Geom2d_Line({0, 1}, {1, 0}), face, 1e-7);
    } else {
      section = MakeTip(between, face, 1);
    }
    const TopoDS_Edge track = MakeBorder(surface->UIso(0), tip, onFloor);
    make.UpdateEdge(track, new Geom2d_Line({0, 0}, {0, 1}), face, 1e-7);
    make.UpdateEdge(common, new Geom2d_Line({1, 0}, {0, 1}), face, 1e-7);

    TopoDS_Wire wire;
    make.MakeWire(wire);
    // The wire goes round the parameter square: along V = 0, up U = 1, back along V = 1 and down U
    // = 0. A section that starts at the floor has U growing, so it is reversed.
    make.Add(wire, MakeTip(tip, face, 0));
    make.Add(wire, common.Oriented(TopAbs_FORWARD));
    make.Add(wire, section.Oriented(isFromFloor ? TopAbs_REVERSED : TopAbs_FORWARD));
    make.Add(wire, track.Oriented(TopAbs_REVERSED));
    wire.Closed(true);
    make.Add(face, wire);

    const StepBalls& middle = row.Balls[row.Balls.size() / 2];
    gp_Pnt point;
    gp_Vec across, along;
    // The tip holds place 0, so the ball at index k stands at place k + 1.
    surface->D1(0.5, row.ShareAt(int(row.Balls.size() / 2) + 1), point, across, along);
    // The first ball lies inside the matter, so its strip must face away from the centre; the
    // second lies outside, so its strip faces towards its centre.
    const double outwards = (across ^ along) * (gp_Vec(point.XYZ()) - middle.Centres[ball]) * (ball == 0 ? 1 : -1);
    result.Faces[ball] = TopoDS::Face(face.Oriented(outwards > 0 ? TopAbs_FORWARD : TopAbs_REVERSED));
    result.Tracks[ball] = track;
  }
  return result;
}

// Without an end pair a row between two tips is tried, which needs rims that meet again. No
// sections are passed, so new edges are made at the end.
TopoDS_Shell MakePointedFillet(const FaceNet& iNet, const FadingStep& iStep) {
  const std::optional<StepBalls> end = FindStepBalls(iNet, iStep);
  const StepFaces fillet = MakeStepFaces(iNet, iStep, end ? &*end : nullptr, {});
  if (fillet.Faces[0].IsNull() || fillet.Faces[1].IsNull()) return {};
  BRep_Builder make;
  TopoDS_Shell shell;
  make.MakeShell(shell);
  for (const TopoDS_Face& face : fillet.Faces) make.Add(shell, face);
  return shell;
}
