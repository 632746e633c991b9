/*
 * Tests points and lines against the border of a plane, cylinder or cone face by flattening that
 * border into segments. Find builds the object: a round face first gets its range from SetRange,
 * as PlaceOf needs the middle and the radius, and then each edge is added. IsInside counts the
 * segments that a ray crosses, and Cross returns to the true curve only where the point is too
 * near a segment to tell. AnyPlaceOn intersects a line with the unbounded surface and passes the
 * places found on to IsInside.
 */
#include "lean/FlatBorder.h"

#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <ElCLib.hxx>
#include <ElSLib.hxx>
#include <GCPnts_TangentialDeflection.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <cmath>
#include <numbers>

// Up to this distance a place counts as lying on the border, and thus as not inside.
static constexpr double OnBorder = 1e-7;

std::unique_ptr<FlatBorder> FlatBorder::Find(const TopoDS_Face& iFace) {
  std::unique_ptr<FlatBorder> border(new FlatBorder(iFace));
  // The surface types are numbered plane, cylinder, cone and then the others, so one comparison
  // turns away all the rest.
  if (border->_Surface.GetType() > GeomAbs_Cone || (!border->IsPlane() && !border->SetRange())) return nullptr;
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next()) border->AddEdge(TopoDS::Edge(edge.Current()));
  return border;
}

FlatBorder::FlatBorder(const TopoDS_Face& iFace) : _Face(iFace), _Surface(BRep_Tool::Surface(iFace)) {}

// Of a round face, which must have room beside it.
bool FlatBorder::SetRange() {
  constexpr double room = 1e-3, mostNarrowing = 10;
  double lowU, highU, lowV, highV;
  BRepTools::UVBounds(_Face, lowU, highU, lowV, highV);
  _Middle = (lowU + highU) / 2;
  // On a cone the second parameter runs along the slope, so the radius grows with the sine of the
  // half angle.
  const auto radiusAt = [this](double iV) {
    return _Surface.GetType() == GeomAbs_Cylinder ? _Surface.Cylinder().Radius()
                                                  : _Surface.Cone().RefRadius() + iV * std::sin(_Surface.Cone().SemiAngle());
  };
  const double low = radiusAt(lowV), high = radiusAt(highV);
  _Radius = std::max(std::abs(low), std::abs(high));
  // Radii of different sign mean that the tip lies within the face. A face that goes all the way
  // round leaves no gap in which the angle could jump unnoticed.
  if (low * high <= 0 || highU - lowU > 2 * std::numbers::pi - room) return false;
  // Radii of 2 and 10 give 5, which is accepted; 1 and 10 give 10, which is not.
  _Narrowing = _Radius / std::min(std::abs(low), std::abs(high));
  return _Narrowing < mostNarrowing;
}

gp_XY FlatBorder::PlaceOf(const gp_Pnt& iPoint) const {
  double u = 0, v = 0;
  if (IsPlane()) {
    ElSLib::Parameters(_Surface.Plane(), iPoint, u, v);
    return {u, v};
  }
  if (_Surface.GetType() == GeomAbs_Cylinder)
    ElSLib::Parameters(_Surface.Cylinder(), iPoint, u, v);
  else
    ElSLib::Parameters(_Surface.Cone(), iPoint, u, v);
  // Unrolls the surface. The angle is taken within half a turn of the face's middle, so the jump
  // lies opposite the face. For a face from 5.5 to 7.0 the middle is 6.25, and an angle of 0.5
  // becomes 6.78.
  return {_Radius * ElCLib::InPeriod(u, _Middle - std::numbers::pi, _Middle + std::numbers::pi), v};
}

// In the surface's parameters.
bool FlatBorder::IsStraight(const TopoDS_Edge& iEdge) const {
  constexpr double same = 1e-6;
  const BRepAdaptor_Curve curve(iEdge);
  if (curve.GetType() == GeomAbs_Line) return true;
  // A circle about the axis keeps its second parameter and so becomes a level line when unrolled.
  // On a plane it stays curved.
  if (IsPlane() || curve.GetType() != GeomAbs_Circle) return false;
  const gp_Ax1 axis = _Surface.GetType() == GeomAbs_Cylinder ? _Surface.Cylinder().Axis() : _Surface.Cone().Axis();
  return curve.Circle().Axis().IsParallel(axis, same) && gp_Lin(axis).Distance(curve.Circle().Location()) < same;
}

void FlatBorder::AddEdge(const TopoDS_Edge& iEdge) {
  constexpr double turn = 0.2, sag = 0.01;
  if (iEdge.Orientation() == TopAbs_INTERNAL || iEdge.Orientation() == TopAbs_EXTERNAL || BRep_Tool::Degenerated(iEdge)) return;
  const bool isStraight = IsStraight(iEdge);
  // The ends are taken from the vertices and not from the curve, so that edges which share a
  // vertex join without a gap. A gap would spoil the count of crossings.
  std::vector<gp_XY> places{PlaceOf(BRep_Tool::Pnt(TopExp::FirstVertex(iEdge)))};
  std::vector<double> params;
  if (!isStraight) {
    const BRepAdaptor_Curve& curve = _Curves.emplace_back(iEdge);
    const GCPnts_TangentialDeflection steps(curve, turn, sag, 3);
    params.push_back(curve.FirstParameter());
    // The first and the last step are skipped, as the vertices stand for them.
    for (int k = 2; k < steps.NbPoints(); ++k) {
      places.push_back(PlaceOf(steps.Value(k)));
      params.push_back(steps.Parameter(k));
    }
    params.push_back(curve.LastParameter());
  }
  places.push_back(PlaceOf(BRep_Tool::Pnt(TopExp::LastVertex(iEdge))));
  for (std::size_t k = 1; k < places.size(); ++k)
    if (isStraight)
      _Segments.push_back({places[k - 1], places[k]});
    else
      _Segments.push_back({places[k - 1], places[k], 3 * sag * _Narrowing, _Curves.size() - 1, params[k - 1], params[k]});
}

// A ray along the first parameter crosses the border an odd number of times.
bool FlatBorder::IsInside(const gp_XY& iPlace) const {
  gp_XY place = iPlace;
  // The caller gives an angle, while the segments are stored as lengths at the largest radius.
  if (!IsPlane()) place.SetX(_Radius * ElCLib::InPeriod(iPlace.X(), _Middle - std::numbers::pi, _Middle + std::numbers::pi));
  bool isInside = false;
  for (const Segment& segment : _Segments) {
    const Crossing crossing = Cross(segment, place);
    if (crossing == Crossing::OnBorder) return false;
    if (crossing == Crossing::Odd) isInside = !isInside;
  }
  return isInside;
}

// Where the place may lie between the segment and the edge, this is followed more closely.
FlatBorder::Crossing FlatBorder::Cross(const Segment& iSegment, const gp_XY& iPlace) const {
  constexpr double closer = 3;  // halves bulge by less than that part
  // Within this distance the segment can't tell on which side of the true edge the place lies.
  const double near = OnBorder + iSegment.Bulge;
  if (std::min(iSegment.From.Y(), iSegment.To.Y()) > iPlace.Y() + near ||
      std::max(iSegment.From.Y(), iSegment.To.Y()) < iPlace.Y() - near)
    return Crossing::Even;
  const gp_XY way = iSegment.To - iSegment.From, from = iPlace - iSegment.From;
  const double length = way.SquareModulus(), share = length > 0 ? std::clamp(from * way / length, 0., 1.) : 0;
  if ((from - way * share).SquareModulus() > near * near) {
    // An end level with the place counts as below it, so a vertex shared by two segments isn't
    // counted twice. For a segment from (0, 0) to (4, 2) and the place (1, 1) the crossing lies at
    // 2, beyond 1, hence Odd.
    const bool isCrossed = (iSegment.From.Y() > iPlace.Y()) != (iSegment.To.Y() > iPlace.Y());
    return isCrossed && from.X() < way.X() * from.Y() / way.Y() ? Crossing::Odd : Crossing::Even;
  }
  // Straight segments have no bulge and end here, so their unset curve number is never used below.
  if (iSegment.Bulge < OnBorder) return Crossing::OnBorder;
  // The bulge shrinks to a third each time: from 0.03 it takes 12 halvings to fall below OnBorder,
  // which ends the recursion.
  const double middle = (iSegment.First + iSegment.Last) / 2, bulge = iSegment.Bulge / closer;
  const gp_XY between = PlaceOf(_Curves[iSegment.Curve].Value(middle));
  const Crossing first = Cross({iSegment.From, between, bulge, iSegment.Curve, iSegment.First, middle}, iPlace),
                 second = Cross({between, iSegment.To, bulge, iSegment.Curve, middle, iSegment.Last}, iPlace);
  if (first == Crossing::OnBorder || second == Crossing::OnBorder) return Crossing::OnBorder;
  // Two crossings cancel each other, so only the parity of both halves is passed on.
  return first == second ? Crossing::Even : Crossing::Odd;
}

// Gives the number of places and their distances along the line, measured from its location. Only
// that many entries of oWays are set, and their order isn't fixed: where square is negative, as a
// cone allows, the larger one comes first.
int FlatBorder::Intersect(const gp_Lin& iLine, double (&oWays)[2]) const {
  constexpr double parallel = 1e-9;
  const gp_Vec along(iLine.Direction());
  if (IsPlane()) {
    const gp_Vec normal(_Surface.Plane().Axis().Direction());
    const double slope = along * normal;
    if (std::abs(slope) < parallel) return 0;
    oWays[0] = gp_Vec(iLine.Location(), _Surface.Plane().Location()) * normal / slope;
    return 1;
  }
  // As far from the axis as the radius is there.
  const bool isCylinder = _Surface.GetType() == GeomAbs_Cylinder;
  const gp_Ax3 frame = isCylinder ? _Surface.Cylinder().Position() : _Surface.Cone().Position();
  const double growth = isCylinder ? 0 : std::tan(_Surface.Cone().SemiAngle());
  const gp_Vec axis(frame.Direction()), from(frame.Location(), iLine.Location());
  const double height = from * axis, rise = along * axis,
               radius = (isCylinder ? _Surface.Cylinder().Radius() : _Surface.Cone().RefRadius()) + growth * height;
  const gp_Vec out = from - axis * height, way = along - axis * rise;
  // Terms of square * t² + 2 * half * t + rest = 0. A line square to the axis of a cylinder of
  // radius 5, starting 13 away and aimed at the axis, has 1, -13 and 144, which gives the places 8
  // and 18.
  const double square = way.SquareMagnitude() - growth * growth * rise * rise, half = out * way - growth * rise * radius,
               rest = out.SquareMagnitude() - radius * radius;
  // The line runs parallel to the axis of a cylinder or to a slope of the cone. The equation is
  // then linear, or has no single solution.
  if (std::abs(square) < parallel * parallel) {
    if (std::abs(half) < parallel) return 0;
    oWays[0] = -rest / (2 * half);
    return 1;
  }
  const double root = half * half - square * rest;
  // A line that only touches the surface counts as missing it.
  if (root <= 0) return 0;
  oWays[0] = (-half - std::sqrt(root)) / square;
  oWays[1] = (-half + std::sqrt(root)) / square;
  return 2;
}

bool FlatBorder::AnyPlaceOn(const gp_Lin& iLine, double iLow, double iHigh, const std::function<bool(double)>& iVisit) const {
  double ways[2];
  const int count = Intersect(iLine, ways);
  for (int k = 0; k < count; ++k) {
    if (ways[k] < iLow || ways[k] > iHigh) continue;
    gp_XY place = PlaceOf(iLine.Location().Translated(gp_Vec(iLine.Direction()) * ways[k]));
    // PlaceOf has multiplied the angle by the radius and IsInside will do so again, so it is
    // undone here.
    if (!IsPlane()) place.SetX(place.X() / _Radius);
    if (IsInside(place) && iVisit(ways[k])) return true;
  }
  return false;
}
