/*
 * Finds the places of a surface nearest to a point, and those where a line passes through it.
 * Planes and surfaces turned about an axis are solved in closed form or by the engine's own
 * intersection; the rest get a grid of points and tangents when the object is built. A grid search
 * first writes into a shared buffer what the point or line sees of each node, picks the cells that
 * may hold an answer, and refines from there with Newton's steps. That buffer is overwritten by
 * each grid search, so one object can't serve two of them at once. Inside, parameters are the
 * engine's; callers give and get the surface's own.
 */
#include <ElSLib.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_Line.hxx>
#include <IntCurveSurface_HInter.hxx>
#include <IntCurveSurface_IntersectionPoint.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorFootPoints.h"
#include "math/ZorMathConstants.h"

namespace {

constexpr double TurnOfGridStep = ZorPI / 9;  // a step of the grid turns the tangent by less
// Eighteen steps of 20 degrees make one full turn. A span that bends more than that gets steps
// that turn further than TurnOfGridStep.
constexpr int MostGridSteps = 18;             // between two knots
constexpr int ManyKnots = 24;                 // from here on the knots alone are close enough
// A ratio of lengths, not of parameters: TurnAtPole multiplies each tangent by the width of its
// range before it compares them.
constexpr double NearPole = 0.01;             // one direction is shorter than the other by more
constexpr double Boundless = 10;              // times the longest step
// Also the length below which a tangent, or the distance from an axis, counts as zero because its
// direction means nothing.
constexpr double Still = 1e-10;               // mm: a step as short as this ends a descent

// One direction of the parameter plane.
struct Range {
  double Low = 0, High = 0;
  bool IsClosed = false;  // the surface meets itself there
  std::vector<double> Nodes;

  // Back into the limits: round a closed direction, else to the limit.
  double Confine(double iValue) const {
    // With limits 0 to 10, 12 becomes 2 and -1 becomes 9. The high limit itself comes back as the
    // low one, which is the same place on a closed surface.
    if (IsClosed) return iValue - (High - Low) * std::floor((iValue - Low) / (High - Low));
    return std::clamp(iValue, Low, High);
  }
  // The value itself, or a turn on when the direction is closed and that is nearer.
  double TurnNear(double iValue, double iTarget) const {
    // With limits 0 to 10, 9.5 seen from 0.5 becomes -0.5. The result may lie outside the limits,
    // so it has to go through Confine before the surface is evaluated there.
    return IsClosed ? iValue - (High - Low) * std::round((iValue - iTarget) / (High - Low)) : iValue;
  }
  double Gap(double iFirst, double iSecond) const {
    const double gap = std::abs(iFirst - iSecond);
    // The shorter way round: with limits 0 to 10, 0.5 and 9.5 are 1 apart, not 9. Both values must
    // lie within the limits.
    return IsClosed ? std::min(gap, High - Low - gap) : gap;
  }
};

// A place of the grid, and what a point sees of it: the slopes of half the square distance, or the place across a line.
struct GridNode {
  gp_Pnt Point;
  gp_Vec AlongU, AlongV;
};
struct Seen {
  double SlopeU, SlopeV, SquareDistance;
};

// Whether a slope can be zero between two low and two high corners of a cell, with room for what the corners don't show.
bool HasLevel(double iLow, double iOtherLow, double iHigh, double iOtherHigh, bool iIsLowLimit, bool iIsHighLimit) {
  const auto [least, most] = std::minmax({iLow, iOtherLow, iHigh, iOtherHigh});
  // Corners with slopes 1, 2, 4 and 5 give a room of 1.2, so the cell is kept although no corner
  // is below zero; with 2, 3, 5 and 6 it is dropped. More room costs more descents, less may lose
  // minima between the corners.
  const double room = 0.3 * (most - least);
  // At the border of the surface a minimum needs no zero slope: it is enough that the distance
  // grows inwards from one of the corners on the limit.
  if (iIsLowLimit && std::max(iLow, iOtherLow) > 0) return true;  // climbs from the limit
  if (iIsHighLimit && std::min(iHigh, iOtherHigh) < 0) return true;
  return least - room <= 0 && most + room >= 0;
}

struct Confined {
  double Value;
  double Excess;  // how far outside it lay
};

// For parameters that don't come round again: the distances along an axis or a straight line, and
// the latitude of a sphere's hits.
Confined ConfineLength(double iValue, const Range& iRange) {
  const double value = std::clamp(iValue, iRange.Low, iRange.High);
  return {value, std::abs(value - iValue)};
}

// Of an angle: itself some turns on, else the limit that is reached first.
Confined ConfineAngle(double iValue, const Range& iRange) {
  // Brings the angle to the first turn at or above the low limit. The 1e-12 keeps an angle that
  // rounding put just under the limit from being sent a whole turn on; the max below then lifts it
  // onto the limit.
  const double value = iValue + Zor2PI * std::ceil((iRange.Low - iValue) / Zor2PI - 1e-12);
  if (value <= iRange.High) return {std::max(value, iRange.Low), 0};
  // With limits 0 to 1.57, an angle of 3 is 1.43 past the high end and 3.28 before the low one, so
  // it goes to the high limit. An angle of 5 is only 1.28 before the low one and goes there.
  const double beyondHigh = value - iRange.High, beforeLow = iRange.Low + Zor2PI - value;
  return beyondHigh < beforeLow ? Confined{iRange.High, beyondHigh} : Confined{iRange.Low, beforeLow};
}

}  // namespace

// Works in the engine's parameters throughout. The surface's own appear only in ZorSurfaceMinimum,
// so whatever reads a parameter back from one must divide by the scale first.
struct ZorSurfaceFeet::Data {
  struct Home {
    double HalfU, HalfV;  // to each side of the start
  };
  GeomAdaptor_Surface Surface;
  GeomAbs_SurfaceType Kind = GeomAbs_OtherSurface;
  double ScaleU = 1, ScaleV = 1;  // own parameter / engine's
  double Resolution = 0;
  // IsClosed is found out by TakeGrid alone. It stays false for planes and turned surfaces, whose
  // angles go through ConfineAngle instead.
  Range U, V;
  std::vector<GridNode> Grid;  // column by column
  // One entry for each node, in the order of Grid. Its size is set once by TakeGrid, and its
  // content is that of the latest search.
  std::vector<Seen> Views;
  std::vector<ZorSurfaceMinimum> Minima;  // kept for their memory

  bool IsTurned() const {
    return Kind == GeomAbs_Cylinder || Kind == GeomAbs_Cone || Kind == GeomAbs_Sphere || Kind == GeomAbs_Torus;
  }
  // The distance is measured in space from the place on the surface, so it is right for a place
  // held at a limit too. The flag tells whether that place is a true foot or just the nearest one
  // the limits allow.
  ZorSurfaceMinimum MakeMinimum(const gp_Pnt& iPoint, double iU, double iV, bool iIsFoot) const {
    return {{iU * ScaleU, iV * ScaleV}, Surface.Value(iU, iV).Distance(iPoint), iIsFoot};
  }
  ZorSurfaceMinimum SearchPlane(const gp_Pnt& iPoint) const;
  ZorSurfaceMinimum SearchTurned(const gp_Pnt& iPoint) const;
  void TakeGrid();
  void SpreadNodes(Range& ioRange, bool iAlongU) const;
  // Relies on the nodes of V being complete: one more row would shift the index of each column
  // after the first.
  std::size_t At(std::size_t iColumn, std::size_t iRow) const { return iColumn * V.Nodes.size() + iRow; }
  double BoundCell(const gp_Pnt& iPoint, std::size_t iColumn, std::size_t iRow) const;
  bool IsSamePlace(const ZorSurParam& iFirst, const ZorSurParam& iSecond) const;
  ZorSurfaceMinimum DescendFromNodes(const gp_Pnt& iPoint) const;
  void SearchGrid(const gp_Pnt& iPoint, bool iOnlyNearest, std::vector<ZorSurfaceMinimum>& oMinima);
  void CutElementary(const gp_Lin& iLine, std::vector<ZorSurfaceMinimum>& oHits) const;
  void CutGrid(const gp_Lin& iLine, std::vector<ZorSurfaceMinimum>& oHits);
  ZorSurfaceMinimum FindHitFrom(const gp_Lin& iLine, double iU, double iV) const;
  void TurnAtPole(const gp_Pnt& iPoint, double& ioU, double& ioV) const;
  // From a place down to the minimum. With a home it gives up when the way leads out of it: the minimum is another cell's.
  ZorSurfaceMinimum Descend(const gp_Pnt& iPoint, double iU, double iV, const Home* iHome = nullptr) const;
};

ZorSurfaceFeet::ZorSurfaceFeet(const ZorSurface* iSurface, const ZorSurLimits& iLimits, double iResolution)
    : _Data(std::make_unique<Data>()) {
  _Data->ScaleU = iSurface->GetScaleU();
  _Data->ScaleV = iSurface->GetScaleV();
  _Data->Resolution = iResolution;
  // The limits come in the surface's own parameters, for instance as lengths round a cylinder, and
  // the division turns them into the engine's angles.
  _Data->U.Low = iLimits.GetLow().U / _Data->ScaleU;
  _Data->U.High = iLimits.GetHigh().U / _Data->ScaleU;
  _Data->V.Low = iLimits.GetLow().V / _Data->ScaleV;
  _Data->V.High = iLimits.GetHigh().V / _Data->ScaleV;
  CallEngine("feet on a surface", [&] {
    _Data->Surface.Load(EngineSurfaceOf(iSurface), _Data->U.Low, _Data->U.High, _Data->V.Low, _Data->V.High);
    _Data->Kind = _Data->Surface.GetType();
    // The kind has to be known by now, because it decides whether there is a grid. Later on
    // FindHits takes an empty grid as the sign of a simple surface.
    if (_Data->Kind != GeomAbs_Plane && !_Data->IsTurned()) _Data->TakeGrid();
  });
}

// Defined here, where Data is complete, since a unique_ptr needs the whole type to delete it.
ZorSurfaceFeet::~ZorSurfaceFeet() = default;

std::size_t ZorSurfaceFeet::GetSize() const {
  return sizeof(Data) + _Data->Grid.capacity() * sizeof(GridNode) + _Data->Views.capacity() * sizeof(Seen);
}

// Planes and turned surfaces give just their nearest place, while a grid may give several, sorted
// by parameter.
void ZorSurfaceFeet::FindMinima(const ZorMathPoint& iPoint, std::vector<ZorSurfaceMinimum>& oMinima) {
  oMinima.clear();
  if (_Data->Kind == GeomAbs_Plane)
    oMinima.push_back(_Data->SearchPlane(ToEngine(iPoint)));
  else if (_Data->IsTurned())
    oMinima.push_back(_Data->SearchTurned(ToEngine(iPoint)));
  else
    _Data->SearchGrid(ToEngine(iPoint), false, oMinima);
}

ZorSurfaceMinimum ZorSurfaceFeet::FindNearest(const ZorMathPoint& iPoint) {
  if (_Data->Kind == GeomAbs_Plane) return _Data->SearchPlane(ToEngine(iPoint));
  if (_Data->IsTurned()) return _Data->SearchTurned(ToEngine(iPoint));
  _Data->Minima.clear();
  _Data->SearchGrid(ToEngine(iPoint), true, _Data->Minima);
  // There is at least one: in this mode SearchGrid puts the result of DescendFromNodes in front
  // before it looks at any cell.
  return _Data->Minima.front();
}

ZorSurfaceMinimum ZorSurfaceFeet::FindFrom(const ZorMathPoint& iPoint, const ZorSurParam& iStart) {
  // The closed forms need no start, and Descend can't be used for these kinds: it takes its
  // longest step from the number of nodes, which is zero here.
  if (_Data->Kind == GeomAbs_Plane || _Data->IsTurned()) return FindNearest(iPoint);
  return _Data->Descend(ToEngine(iPoint), _Data->U.Confine(iStart.U / _Data->ScaleU), _Data->V.Confine(iStart.V / _Data->ScaleV));
}

void ZorSurfaceFeet::FindHits(const ZorMathPoint& iPoint, const ZorMathVector& iDirection,
                              std::vector<ZorSurfaceMinimum>& oHits) {
  oHits.clear();
  CallEngine("line through a surface", [&] {
    const gp_Lin line(ToEngine(iPoint), ToEngine(iDirection));
    _Data->Grid.empty() ? _Data->CutElementary(line, oHits) : _Data->CutGrid(line, oHits);
  });
  // By parameter, not along the line. A caller who wants the first hit has to compare the
  // distances, which carry no sign: a hit behind the point counts like one ahead of it.
  std::sort(oHits.begin(), oHits.end(), [](const ZorSurfaceMinimum& first, const ZorSurfaceMinimum& second) {
    return std::pair(first.Param.U, first.Param.V) < std::pair(second.Param.U, second.Param.V);
  });
}

void ZorSurfaceFeet::Data::CutElementary(const gp_Lin& iLine, std::vector<ZorSurfaceMinimum>& oHits) const {
  IntCurveSurface_HInter intersection;
  intersection.Perform(new GeomAdaptor_Curve(new Geom_Line(iLine)), new GeomAdaptor_Surface(Surface));
  for (int i = 1; intersection.IsDone() && i <= intersection.NbPoints(); i++) {
    const IntCurveSurface_IntersectionPoint& hit = intersection.Point(i);
    // The engine may give an angle on another turn than the limits use. Round the axis that
    // concerns all turned surfaces, but in the other direction only the torus, as a sphere's
    // latitude doesn't come round again.
    const Confined u = IsTurned() ? ConfineAngle(hit.U(), U) : ConfineLength(hit.U(), U);
    const Confined v = Kind == GeomAbs_Torus ? ConfineAngle(hit.V(), V) : ConfineLength(hit.V(), V);
    // Within the limits when the nearest place within them is the same point.
    if (Surface.Value(u.Value, v.Value).Distance(hit.Pnt()) > Resolution) continue;
    // The line's direction has unit length, so its parameter at the hit is the distance from its
    // start.
    oHits.push_back({{u.Value * ScaleU, v.Value * ScaleV}, std::abs(hit.W()), true});
  }
}

// Seen along the line, the surface is a map of the plane: the cells that cover the line's point hold the hits. Where the surface
// turns its other side to the viewer, a cell may hold two.
void ZorSurfaceFeet::Data::CutGrid(const gp_Lin& iLine, std::vector<ZorSurfaceMinimum>& oHits) {
  // Any two axes across the line will do, since only the place of zero matters: a node on the line
  // has both coordinates zero.
  const gp_Ax3 frame(iLine.Location(), iLine.Direction());
  for (std::size_t i = 0; i < Grid.size(); i++) {
    const gp_Vec offset(iLine.Location(), Grid[i].Point);
    // Here the slopes hold the two coordinates across the line. The square distance isn't used by
    // this search.
    Views[i] = {offset.Dot(frame.XDirection()), offset.Dot(frame.YDirection()), 0};
  }
  const auto covers = [](double iFirst, double iSecond, double iThird, double iFourth) {
    const auto [least, most] = std::minmax({iFirst, iSecond, iThird, iFourth});
    // The same room as in HasLevel, for a surface that bulges between its corners. Each coordinate
    // is tested by itself, so a cell may pass that the line misses; FindHitFrom then brings no
    // foot, or one that is already known.
    const double room = 0.3 * (most - least);
    return least - room <= 0 && most + room >= 0;
  };
  const auto facesViewer = [&](std::size_t iNode) {
    // The sign tells which side of the surface the line meets at this node. A change of sign
    // between the corners of a cell means that the surface folds over as seen along the line.
    return Grid[iNode].AlongU.Crossed(Grid[iNode].AlongV).Dot(iLine.Direction()) > 0;
  };
  const auto add = [&](double iU, double iV) {
    const ZorSurfaceMinimum hit = FindHitFrom(iLine, iU, iV);
    // Neighbouring cells often lead to the same hit because of the room they are given, so one
    // that is known already is dropped.
    if (hit.IsFoot && std::none_of(oHits.begin(), oHits.end(),
                                   [&](const ZorSurfaceMinimum& other) { return IsSamePlace(other.Param, hit.Param); }))
      oHits.push_back(hit);
  };
  for (std::size_t column = 0; column + 1 < U.Nodes.size(); column++)
    for (std::size_t row = 0; row + 1 < V.Nodes.size(); row++) {
      const std::size_t corners[] = {At(column, row), At(column + 1, row), At(column, row + 1), At(column + 1, row + 1)};
      const auto view = [&](int iCorner) { return Views[corners[iCorner]]; };
      if (!covers(view(0).SlopeU, view(1).SlopeU, view(2).SlopeU, view(3).SlopeU) ||
          !covers(view(0).SlopeV, view(1).SlopeV, view(2).SlopeV, view(3).SlopeV))
        continue;
      add((U.Nodes[column] + U.Nodes[column + 1]) / 2, (V.Nodes[row] + V.Nodes[row + 1]) / 2);
      const bool facing = facesViewer(corners[0]);
      if (facing == facesViewer(corners[1]) && facing == facesViewer(corners[2]) && facing == facesViewer(corners[3])) continue;
      // From the middle, Newton's steps reach one of the two hits beside a fold. Starts from the
      // four corners lie on both sides of it and give the other one a chance.
      for (const std::size_t u : {column, column + 1})
        for (const std::size_t v : {row, row + 1}) add(U.Nodes[u], V.Nodes[v]);
    }
}

ZorSurfaceMinimum ZorSurfaceFeet::FindHitFrom(const ZorMathPoint& iPoint, const ZorMathVector& iDirection,
                                              const ZorSurParam& iStart) {
  // A line can't be made from a null direction. Written as a negation so that a norm that isn't a
  // number ends here too; the answer then carries the start unchanged.
  if (!(iDirection.Norm() > gp::Resolution())) return {iStart};
  return _Data->FindHitFrom({ToEngine(iPoint), ToEngine(iDirection)}, _Data->U.Confine(iStart.U / _Data->ScaleU),
                            _Data->V.Confine(iStart.V / _Data->ScaleV));
}

// Newton's steps in the plane across the line.
ZorSurfaceMinimum ZorSurfaceFeet::Data::FindHitFrom(const gp_Lin& iLine, double iU, double iV) const {
  // Makes the vector across the line as short as it can be. Only first derivatives are used, which
  // is enough because that vector vanishes at a hit.
  double u = iU, v = iV;
  gp_Vec across;
  for (int i = 0; i < 30; i++) {
    gp_Pnt place;
    gp_Vec alongU, alongV;
    Surface.D1(u, v, place, alongU, alongV);
    across = gp_Vec(iLine.Location(), place).Crossed(iLine.Direction());
    const gp_Vec acrossU = alongU.Crossed(iLine.Direction()), acrossV = alongV.Crossed(iLine.Direction());
    const double uu = acrossU.SquareMagnitude(), vv = acrossV.SquareMagnitude(), uv = acrossU.Dot(acrossV);
    const double determinant = uu * vv - uv * uv;
    // The determinant over uu * vv is the squared sine of the angle between the two directions as
    // seen along the line. Near zero the surface is seen edge on or has shrunk to a point, and the
    // step would have no bounds. A zero tangent ends here too.
    if (determinant <= 1e-18 * uu * vv) break;
    const double slopeU = across.Dot(acrossU), slopeV = across.Dot(acrossV);
    // Solves the two linear equations for both steps at once. With uu = 4, vv = 1, uv = 0 and
    // slopes 2 and -1 the steps are -0.5 and 1.
    const double nextU = U.Confine(u + (uv * slopeV - vv * slopeU) / determinant),
                 nextV = V.Confine(v + (uv * slopeU - uu * slopeV) / determinant);
    const bool isStill = std::abs(nextU - u) * alongU.Magnitude() + std::abs(nextV - v) * alongV.Magnitude() < Still;
    u = nextU;
    v = nextV;
    if (isStill) break;
  }
  // A line that misses the surface still gives a place, but not a foot: the last vector across
  // stays longer than the resolution. Callers have to look at IsFoot.
  return MakeMinimum(iLine.Location(), u, v, across.Magnitude() <= Resolution);
}

ZorSurfaceMinimum ZorSurfaceFeet::Data::SearchPlane(const gp_Pnt& iPoint) const {
  double u = 0, v = 0;
  ElSLib::Parameters(Surface.Plane(), iPoint, u, v);
  // The plane's axes are unit and perpendicular, so each parameter can be confined by itself and
  // its excess is a length. With U from 0 to 10, a point at u = 12 goes to 10 with an excess of 2,
  // and is no foot.
  const Confined confinedU = ConfineLength(u, U), confinedV = ConfineLength(v, V);
  return MakeMinimum(iPoint, confinedU.Value, confinedV.Value, std::max(confinedU.Excess, confinedV.Excess) <= Resolution);
}

// On a surface turned about an axis the nearest place lies in the half plane of the point, or in the next one that the limits
// leave; there it is a matter of a line or circle.
ZorSurfaceMinimum ZorSurfaceFeet::Data::SearchTurned(const gp_Pnt& iPoint) const {
  const gp_Ax3 frame = Kind == GeomAbs_Cylinder ? Surface.Cylinder().Position()
                       : Kind == GeomAbs_Cone   ? Surface.Cone().Position()
                       : Kind == GeomAbs_Sphere ? Surface.Sphere().Position()
                                                : Surface.Torus().Position();
  const gp_Vec offset(frame.Location(), iPoint);
  // Measured along the frame's own axes, which keeps the angle right for a left-handed frame as
  // well.
  const double x = offset.Dot(frame.XDirection()), y = offset.Dot(frame.YDirection()), height = offset.Dot(frame.Direction());
  const double radius = std::hypot(x, y);
  // On the axis all angles are equally near, and atan2 would give one that may lie outside the
  // limits.
  const double angle = radius > Still ? std::atan2(y, x) : U.Low;

  const auto searchHalfPlane = [&](double iAngle) {
    const Confined u = ConfineAngle(iAngle, U);
    // The point's distance from the axis as seen in the half plane that was taken. It is the full
    // radius when the limits leave the point's own angle, half of it at 60 degrees off, and
    // negative beyond 90.
    const double inPlane = radius * std::cos(u.Value - angle);
    Confined v{};
    double turnRadius = 0;  // where the foot is
    double lengthOfV = 1;
    switch (Kind) {
      case GeomAbs_Cylinder:
        v = ConfineLength(height, V);
        turnRadius = Surface.Cylinder().Radius();
        break;
      case GeomAbs_Cone: {
        const double slope = Surface.Cone().SemiAngle(), reference = Surface.Cone().RefRadius();
        // Projects the point onto the cone's straight line, which starts at the reference radius
        // and leans by the half angle. With reference 10, an angle of 30 degrees, 12 in the plane
        // and height 4, v is 2 * 0.5 + 4 * 0.866 = 4.46.
        v = ConfineLength((inPlane - reference) * std::sin(slope) + height * std::cos(slope), V);
        // Beyond the apex the sum turns negative, but the excess needs a length.
        turnRadius = std::abs(reference + v.Value * std::sin(slope));
        break;
      }
      case GeomAbs_Sphere:
        lengthOfV = Surface.Sphere().Radius();
        // Seen in the half plane the sphere is a circle about the origin. If the point lies on the
        // far side, the angle passes 90 degrees and is brought to the nearer limit.
        v = ConfineAngle(std::atan2(height, inPlane), V);
        turnRadius = lengthOfV * std::cos(v.Value);
        break;
      default:
        lengthOfV = Surface.Torus().MinorRadius();
        // The same for the torus, whose circle has its centre at the major radius.
        v = ConfineAngle(std::atan2(height, inPlane - Surface.Torus().MajorRadius()), V);
        turnRadius = Surface.Torus().MajorRadius() + lengthOfV * std::cos(v.Value);
    }
    // Excess angles become lengths before they are compared: round the axis by the radius at the
    // foot, along v by lengthOfV. At a pole that radius is zero, so any angle will do there.
    return MakeMinimum(iPoint, u.Value, v.Value, u.Excess * turnRadius <= Resolution && v.Excess * lengthOfV <= Resolution);
  };
  const ZorSurfaceMinimum minimum = searchHalfPlane(angle);
  if (Kind != GeomAbs_Cone) return minimum;
  // A cone's lines run on through the apex to the opposite side, where the nearest place may be.
  // On a tie the point's own side wins.
  const ZorSurfaceMinimum beyondApex = searchHalfPlane(angle + ZorPI);
  return beyondApex.Distance < minimum.Distance ? beyondApex : minimum;
}

void ZorSurfaceFeet::Data::SpreadNodes(Range& ioRange, bool iAlongU) const {
  // Splits where the third derivative jumps, so that within each interval the surface is smooth
  // enough for Newton's steps with second derivatives.
  const int count = iAlongU ? Surface.NbUIntervals(GeomAbs_C3) : Surface.NbVIntervals(GeomAbs_C3);
  TColStd_Array1OfReal knots(1, count + 1);
  iAlongU ? Surface.UIntervals(knots, GeomAbs_C3) : Surface.VIntervals(knots, GeomAbs_C3);
  const Range& across = iAlongU ? V : U;
  const auto tangentAt = [&](double iAlong, double iAcross) {
    gp_Pnt point;
    gp_Vec u, v;
    Surface.D1(iAlongU ? iAlong : iAcross, iAlongU ? iAcross : iAlong, point, u, v);
    return iAlongU ? u : v;
  };
  ioRange.Nodes.push_back(knots(1));
  for (int i = 1; i <= count; i++) {
    const double from = knots(i), length = knots(i + 1) - from;
    double mostTurn = 0;
    // Three lines across the surface, as one alone might run where it is flat. They keep off the
    // borders, where a pole would leave no tangent to measure.
    for (const double ratio : {0.02, 0.5, 0.98}) {
      const double place = across.Low + ratio * (across.High - across.Low);
      double turn = 0;
      gp_Vec before = tangentAt(from + 0.01 * length, place);
      for (const double next : {0.25, 0.5, 0.75, 0.99}) {
        const gp_Vec tangent = tangentAt(from + next * length, place);
        // A vanishing tangent has no angle, and the engine raises an error when asked for one.
        // Such a pair adds no turn.
        if (before.Magnitude() > Still && tangent.Magnitude() > Still) turn += before.Angle(tangent);
        before = tangent;
      }
      mostTurn = std::max(mostTurn, turn);
    }
    // Few intervals get at least four steps each, six or more get two, and from 24 on one will do.
    // A turn of 50 degrees asks for three steps, which become four on a surface with fewer than
    // six intervals.
    const int least = count >= ManyKnots ? 1 : count >= ManyKnots / 4 ? 2 : 4;
    const int steps = std::clamp(static_cast<int>(std::ceil(mostTurn / TurnOfGridStep)), least, MostGridSteps);
    for (int k = 1; k <= steps; k++) ioRange.Nodes.push_back(from + length * k / steps);
  }
}

void ZorSurfaceFeet::Data::TakeGrid() {
  // Both lists of nodes come before the first grid point, because the index of a node depends on
  // the number of rows.
  SpreadNodes(U, true);
  SpreadNodes(V, false);
  for (const double u : U.Nodes)
    for (const double v : V.Nodes) {
      GridNode& node = Grid.emplace_back();
      Surface.D1(u, v, node.Point, node.AlongU, node.AlongV);
    }
  const std::size_t columns = U.Nodes.size(), rows = V.Nodes.size();
  // Closed until one pair of opposite border nodes lies apart. Only positions are compared, within
  // the given limits: half a tube is not closed even if the whole one is.
  U.IsClosed = V.IsClosed = true;
  for (std::size_t row = 0; row < rows; row++)
    U.IsClosed &= Grid[At(0, row)].Point.Distance(Grid[At(columns - 1, row)].Point) <= Resolution;
  for (std::size_t column = 0; column < columns; column++)
    V.IsClosed &= Grid[At(column, 0)].Point.Distance(Grid[At(column, rows - 1)].Point) <= Resolution;
  Views.resize(Grid.size());
}

// Nothing of the cell is nearer than this.
double ZorSurfaceFeet::Data::BoundCell(const gp_Pnt& iPoint, std::size_t iColumn, std::size_t iRow) const {
  const gp_Pnt &first = Grid[At(iColumn, iRow)].Point, &second = Grid[At(iColumn + 1, iRow)].Point,
               &third = Grid[At(iColumn, iRow + 1)].Point, &fourth = Grid[At(iColumn + 1, iRow + 1)].Point;
  const gp_Pnt centre((first.XYZ() + second.XYZ() + third.XYZ() + fourth.XYZ()) / 4);
  const double reach = std::max(
      {centre.SquareDistance(first), centre.SquareDistance(second), centre.SquareDistance(third), centre.SquareDistance(fourth)});
  // The extra fifth allows for a bulge beyond the corners. For a flat square cell of side 1 seen
  // from 5 away, the bound is 5 - 1.2 * 0.707 = 4.15. Close to the cell it may be negative.
  return centre.Distance(iPoint) - 1.2 * std::sqrt(reach);
}

// One point, and so is all between the two: the same parameter, both sides of a seam or a pole. Where the surface overlaps itself
// the way from one to the other leads elsewhere.
bool ZorSurfaceFeet::Data::IsSamePlace(const ZorSurParam& iFirst, const ZorSurParam& iSecond) const {
  const double u = iFirst.U / ScaleU, v = iFirst.V / ScaleV;
  // Across a seam the plain middle of 0.5 and 9.5 would be 5, on the other side of the surface.
  // Brought near first, 9.5 counts as -0.5 and the middle is 0.
  const double otherU = U.TurnNear(iSecond.U / ScaleU, u), otherV = V.TurnNear(iSecond.V / ScaleV, v);
  const gp_Pnt place = Surface.Value(u, v);
  return Surface.Value(iSecond.U / ScaleU, iSecond.V / ScaleV).Distance(place) < Resolution / 10 &&
         Surface.Value(U.Confine((u + otherU) / 2), V.Confine((v + otherV) / 2)).Distance(place) < Resolution / 10;
}

// Between tight turns the slopes may hide the cell of the nearest place; a node beside it still is nearer than those around.
ZorSurfaceMinimum ZorSurfaceFeet::Data::DescendFromNodes(const gp_Pnt& iPoint) const {
  const std::size_t columns = U.Nodes.size(), rows = V.Nodes.size();
  ZorSurfaceMinimum nearest;
  for (std::size_t column = 0; column < columns; column++)
    for (std::size_t row = 0; row < rows; row++) {
      const std::size_t node = At(column, row);
      // A neighbour that doesn't exist is replaced by the node itself, which can't be nearer than
      // itself. With three rows, node 5 is the last of the second column and looks at 2, 8, 4 and
      // 5. The square distances must be those SearchGrid has just written.
      const std::size_t around[] = {column > 0 ? node - rows : node, column + 1 < columns ? node + rows : node,
                                    row > 0 ? node - 1 : node, row + 1 < rows ? node + 1 : node};
      const double square = Views[node].SquareDistance;
      // Only a strictly nearer neighbour rules a node out, so nodes at equal distance all stay,
      // and the nearest node of the grid gets its descent.
      if (std::ranges::any_of(around, [&](std::size_t other) { return Views[other].SquareDistance < square; })) continue;
      double reach = 0;
      for (const std::size_t other : around) reach = std::max(reach, Grid[node].Point.Distance(Grid[other].Point));
      // The surface around the node is taken to reach no further than its farthest neighbour. If
      // even that can't beat the best so far, the descent is spared.
      if (std::sqrt(square) - reach > nearest.Distance) continue;
      const ZorSurfaceMinimum minimum = Descend(iPoint, U.Nodes[column], V.Nodes[row]);
      if (minimum.Distance < nearest.Distance) nearest = minimum;
    }
  return nearest;
}

// Goes down from every cell in which both slopes can be zero.
void ZorSurfaceFeet::Data::SearchGrid(const gp_Pnt& iPoint, bool iOnlyNearest, std::vector<ZorSurfaceMinimum>& oMinima) {
  // Has to come before DescendFromNodes and the choice of cells, which both read the views.
  for (std::size_t i = 0; i < Grid.size(); i++) {
    const gp_Vec offset(iPoint, Grid[i].Point);
    Views[i] = {offset.Dot(Grid[i].AlongU), offset.Dot(Grid[i].AlongV), offset.SquareMagnitude()};
  }
  if (iOnlyNearest) oMinima.push_back(DescendFromNodes(iPoint));
  struct Cell {
    double Bound;
    std::size_t Column, Row;
  };
  std::vector<Cell> cells;
  const std::size_t columns = U.Nodes.size(), rows = V.Nodes.size();
  for (std::size_t column = 0; column + 1 < columns; column++)
    for (std::size_t row = 0; row + 1 < rows; row++) {
      const Seen &first = Views[At(column, row)], &alongU = Views[At(column + 1, row)], &alongV = Views[At(column, row + 1)],
                 &opposite = Views[At(column + 1, row + 1)];
      // The corners are handed over by side: for U the two of the lower column first, for V the
      // two of the lower row. The last flags mark cells on the border, where a minimum may sit
      // without a zero slope.
      if (HasLevel(first.SlopeU, alongV.SlopeU, alongU.SlopeU, opposite.SlopeU, column == 0, column + 2 == columns) &&
          HasLevel(first.SlopeV, alongU.SlopeV, alongV.SlopeV, opposite.SlopeV, row == 0, row + 2 == rows))
        cells.push_back({iOnlyNearest ? BoundCell(iPoint, column, row) : 0, column, row});
    }
  if (iOnlyNearest)
    std::stable_sort(cells.begin(), cells.end(),
                     [](const Cell& first, const Cell& second) { return first.Bound < second.Bound; });

  for (const Cell& cell : cells) {
    // The cells are sorted by bound, so once one can't beat the best distance, none after it can
    // either.
    if (iOnlyNearest && cell.Bound > oMinima.front().Distance) break;
    const double lowU = U.Nodes[cell.Column], highU = U.Nodes[cell.Column + 1], lowV = V.Nodes[cell.Row],
                 highV = V.Nodes[cell.Row + 1];
    if (iOnlyNearest) {
      const double u = oMinima.front().Param.U / ScaleU, v = oMinima.front().Param.V / ScaleV;
      // The best place so far lies in this cell, and going down from its middle would most likely
      // end there again.
      if (u >= lowU && u <= highU && v >= lowV && v <= highV) continue;  // this one's
    }
    // Two widths to each side of the middle: a cell from 2 to 3 starts at 2.5 and lets the descent
    // go from 0.5 to 4.5. That leaves room for a detour, but stops descents that would repeat
    // another cell's work.
    const Home home{2 * (highU - lowU), 2 * (highV - lowV)};
    const ZorSurfaceMinimum minimum = Descend(iPoint, (lowU + highU) / 2, (lowV + highV) / 2, iOnlyNearest ? nullptr : &home);
    // What Descend gives back when it has left its home.
    if (minimum.Distance == ZorMathInfinite) continue;
    if (iOnlyNearest) {
      if (minimum.Distance < oMinima.front().Distance) oMinima.front() = minimum;
      continue;
    }
    if (std::none_of(oMinima.begin(), oMinima.end(),
                     [&](const ZorSurfaceMinimum& other) { return IsSamePlace(other.Param, minimum.Param); }))
      oMinima.push_back(minimum);
  }
  if (oMinima.empty())  // a grid too coarse for the surface: never no answer
    oMinima.push_back(Descend(iPoint, (U.Low + U.High) / 2, (V.Low + V.High) / 2));
  std::sort(oMinima.begin(), oMinima.end(), [](const ZorSurfaceMinimum& first, const ZorSurfaceMinimum& second) {
    return std::pair(first.Param.U, first.Param.V) < std::pair(second.Param.U, second.Param.V);
  });
}

// Near a place where the surface shrinks to a point one parameter may be anything, and its slope tells little: take the one along
// which the way down is steepest.
void ZorSurfaceFeet::Data::TurnAtPole(const gp_Pnt& iPoint, double& ioU, double& ioV) const {
  constexpr int directions = 32;
  gp_Pnt place;
  gp_Vec alongU, alongV;
  Surface.D1(ioU, ioV, place, alongU, alongV);
  // Tangents times the width of the range give lengths of the surface, which compare whatever the
  // parameters measure.
  const double extentU = alongU.Magnitude() * (U.High - U.Low), extentV = alongV.Magnitude() * (V.High - V.Low);
  const bool isPoleInV = extentU < NearPole * extentV;
  // Neither direction has shrunk, so the start stays as it is. That holds as well when both
  // tangents vanish.
  if (!isPoleInV && extentV >= NearPole * extentU) return;
  const Range &turned = isPoleInV ? U : V, &other = isPoleInV ? V : U;
  // The pole is taken to be at the nearer end of the other parameter. With limits 0 to 10, a start
  // at 0 looks towards higher values and one at 10 towards lower ones.
  const double inwards = (isPoleInV ? ioV : ioU) * 2 < other.Low + other.High ? 1 : -1;
  double steepest = 0;
  for (int i = 0; i <= directions; i++) {
    const double param = turned.Low + (turned.High - turned.Low) * i / directions;
    Surface.D1(isPoleInV ? param : ioU, isPoleInV ? ioV : param, place, alongU, alongV);
    // Negative when the distance falls on the way out of the pole. If no direction falls, the
    // parameter keeps its value.
    const double slope = inwards * gp_Vec(iPoint, place).Dot(isPoleInV ? alongV : alongU);
    if (slope >= steepest) continue;
    steepest = slope;
    (isPoleInV ? ioU : ioV) = param;
  }
}

// Newton's steps on the square distance, which never climb and never leave the limits. Where the distance is not convex, or the
// surface shrinks to a point, the steps are those of the tangent plane.
ZorSurfaceMinimum ZorSurfaceFeet::Data::Descend(const gp_Pnt& iPoint, double iU, double iV, const Home* iHome) const {
  // About two steps of the grid: a range of 10 with 5 nodes allows 4. Needs the grid, as there are
  // no nodes without it.
  const double longestU = 2 * (U.High - U.Low) / static_cast<double>(U.Nodes.size()),
               longestV = 2 * (V.High - V.Low) / static_cast<double>(V.Nodes.size());
  double u = iU, v = iV;
  TurnAtPole(iPoint, u, v);
  bool isLevel = true;
  for (int i = 0; i < 60; i++) {
    gp_Pnt place;
    gp_Vec alongU, alongV, bendU, bendV, twist;
    Surface.D2(u, v, place, alongU, alongV, bendU, bendV, twist);
    const gp_Vec offset(iPoint, place);
    const double slopeU = offset.Dot(alongU), slopeV = offset.Dot(alongV);
    // At a limit, with the way down leading outwards, the parameter is held and only the other one
    // moves. A closed direction isn't held, as it runs on across the seam.
    const bool isFixedU = !U.IsClosed && ((u <= U.Low && slopeU > 0) || (u >= U.High && slopeU < 0));
    const bool isFixedV = !V.IsClosed && ((v <= V.Low && slopeV > 0) || (v >= V.High && slopeV < 0));
    // Slope over tangent length is how far the foot is off along that tangent. A place held at a
    // limit usually fails this and is reported as nearest, but not as a foot.
    isLevel = std::abs(slopeU) <= Resolution * alongU.Magnitude() && std::abs(slopeV) <= Resolution * alongV.Magnitude();

    const double squareU = alongU.SquareMagnitude(), squareV = alongV.SquareMagnitude(), mixed = alongU.Dot(alongV);
    // Second derivatives of half the square distance. On a circle of radius 10, by angle, with a
    // point 15 from the centre, uu is 100 + 50 = 150 on the near side, but 100 - 250 = -150 on the
    // far side, where a plain Newton step would climb to the maximum.
    double uu = squareU + offset.Dot(bendU), vv = squareV + offset.Dot(bendV), uv = mixed + offset.Dot(twist);
    const bool isConvex = (isFixedU || uu > 1e-6 * squareU) && (isFixedV || vv > 1e-6 * squareV) &&
                          (isFixedU || isFixedV || uu * vv - uv * uv > 1e-9 * squareU * squareV);
    if (!isConvex) {
      // Without the bends the matrix can't be negative, so the step leads downwards. The small
      // additions keep the determinant above zero when the tangents are parallel or one vanishes.
      uu = squareU * (1 + 1e-9) + 1e-30;
      vv = squareV * (1 + 1e-9) + 1e-30;
      uv = mixed;
    }
    double stepU = 0, stepV = 0;
    if (isFixedU && isFixedV) break;
    if (isFixedU)
      stepV = -slopeV / vv;
    else if (isFixedV)
      stepU = -slopeU / uu;
    else {
      const double determinant = uu * vv - uv * uv;
      stepU = (uv * slopeV - vv * slopeU) / determinant;
      stepV = (uv * slopeU - uu * slopeV) / determinant;
    }
    // Shortens both steps by one factor, which keeps their direction: 6 and 1 with a longest step
    // of 4 become 4 and 0.67.
    const double tooLong = std::max({1.0, std::abs(stepU) / longestU, std::abs(stepV) / longestV});
    if (tooLong < Boundless) {
      stepU /= tooLong;
      stepV /= tooLong;
    } else {  // near a pole one of them is boundless, and must not hold up the other
      // Each direction by itself, without the mixed term, so that the shrunken one can't spoil the
      // step of the other.
      stepU = isFixedU ? 0 : std::clamp(-slopeU / uu, -longestU, longestU);
      stepV = isFixedV ? 0 : std::clamp(-slopeV / vv, -longestV, longestV);
    }

    const double distance = offset.SquareMagnitude();
    double nextU = u, nextV = v;
    // Takes the first step that doesn't lead further from the point. If thirty halvings find none,
    // the place stays as it was, and the test below ends the descent.
    for (int halving = 0; halving < 30; halving++, stepU /= 2, stepV /= 2) {
      nextU = U.Confine(u + stepU);
      nextV = V.Confine(v + stepV);
      if (Surface.Value(nextU, nextV).SquareDistance(iPoint) <= distance) break;
      nextU = u;
      nextV = v;
    }
    // Measured in space by the tangents at the old place, as a parameter step says nothing about
    // length.
    const bool isStill = std::abs(nextU - u) * alongU.Magnitude() + std::abs(nextV - v) * alongV.Magnitude() < Still;
    u = nextU;
    v = nextV;
    if (isStill) break;
    // Measured round the seam for a closed direction, so that crossing it doesn't look like
    // leaving home. The empty result tells SearchGrid to skip this cell.
    if (iHome && (U.Gap(u, iU) > iHome->HalfU || V.Gap(v, iV) > iHome->HalfV)) return {};
  }
  return MakeMinimum(iPoint, u, v, isLevel);
}
