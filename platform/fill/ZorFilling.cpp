/*
 * Lays a face through edges and points and follows the normals of the faces given with edges. The
 * Add methods gather everything in _Places; RunOperator fits a surface over a plane or another
 * initial surface with more and more cells, checks it and imports the face with the edges as its
 * origins. SetRoom has to come before the edges, since AddEdge turns normals by the shell it knows
 * then. The first request for the initial surface fixes the plane, so all places should be there
 * by then.
 */
#include "fill/ZorFilling.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <TopoDS.hxx>
#include <functional>

#include "fill/CreatedBody.h"
#include "fill/DeformedSurface.h"
#include "fill/HeightSurface.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr int StepsPerEdge = 48;
// Tried in this order until all tolerances are met; MakeRoom uses the first alone.
constexpr int CellsOfHeight[] = {8, 16, 28};
constexpr double Margin = 0.1;       // beyond all places, in parts of their extent
constexpr double WidestMiss = 0.01;  // of an edge, in the same parts: what misses it by more is no fill
constexpr int StepsOfRoom = 32;      // each way over a face that makes room

}  // namespace

int ZorFilling::AddEdge(const ZorEdge* iEdge, const ZorFace* iFace, double iTolerance) {
  if (!iEdge) return 1;
  CallEngine("edge of a filling", [&] {
    const RingSide side{TopoDS::Edge(ShapeOf(iEdge)), iFace ? TopoDS::Face(ShapeOf(iFace)) : TopoDS_Face()};
    // 48 steps give 49 places, ends included. The index arithmetic below counts on these being the
    // last ones in the list.
    for (const RingPoint& point : RingOutline({side}).Sample(StepsPerEdge))
      _Places.push_back({FromEngine(gp_Pnt(point.Point)), FromEngine(gp_Vec(point.Normal)), iTolerance, true});
    // Leaves only the lambda, so the edge is still noted among the origins.
    if (!_Shell || !iFace) return;
    // One place near the middle of the edge decides for all 49, which keeps their normals on one
    // side.
    const double sense = FindSense(iFace, _Places[_Places.size() - StepsPerEdge / 2]);
    for (std::size_t i = _Places.size() - StepsPerEdge - 1; i < _Places.size(); i++) _Places[i].Normal *= sense;
  });
  _Origins.emplace_back(const_cast<ZorEdge*>(iEdge));
  return 0;
}

void ZorFilling::SetRoom(double iOffset, const ZorShell* iShell) {
  _Room = iOffset;
  _Shell = iShell;
}

// Of the place's normal against the oriented one of the face.
double ZorFilling::FindSense(const ZorFace* iFace, const Place& iPlace) const {
  ZorSurParam param;
  ZorMathDirection normal;
  if (!iFace->GetSurface()->GetParam(iPlace.Point, param) || !iFace->GetNormal(param, normal))
    ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
  // With a product of 0.98 and an orientation of -1 the answer is -1, and AddEdge flips the
  // normals.
  return normal * iPlace.Normal * _Shell->GetOrientation(iFace) > 0 ? 1 : -1;
}

int ZorFilling::Add(const ZorEdge* iEdge, int, double iTolerance, int) { return AddEdge(iEdge, nullptr, iTolerance); }

int ZorFilling::Add(const ZorEdge* iEdge, const ZorFace* iFace, int iContinuity, double iTolerance, int, double) {
  // A continuity above 0 asks for the face's normals, however high it is. At 0 the face is left
  // out and only the position counts.
  if (iContinuity > 0 && !iFace) return 1;
  return AddEdge(iEdge, iContinuity > 0 ? iFace : nullptr, iTolerance);
}

int ZorFilling::Add(const ZorPoint* iPoint, double iTolerance) {
  if (!iPoint) return 1;
  // The null normal leaves the tangent open, and the false keeps the point out of the last check
  // in RunOperator.
  _Places.push_back({iPoint->GetMathPoint(), ZorMathVector(0, 0, 0), iTolerance, false});
  return 0;
}

namespace {

// Keeps the order, on which RunOperator relies when it looks up the point of a place by its
// number.
template <class Places>
std::vector<RingPoint> ToRingPoints(const Places& iPlaces) {
  std::vector<RingPoint> points;
  for (const auto& place : iPlaces)
    points.push_back({ToEngine(place.Point).XYZ(), ToEngine(place.Normal).XYZ(), place.Tolerance});
  return points;
}

// Seen from there, with X along the places: a narrow face then bends in one parameter alone.
ViewFrame MakeViewAlong(const std::vector<RingPoint>& iPoints, const gp_XYZ& iUp) {
  ViewFrame view = MakeView(iPoints, iUp);
  double square[2] = {0, 0}, product = 0;
  for (const RingPoint& point : iPoints) {
    const gp_XYZ local = view.ToLocal(point.Point);
    square[0] += local.X() * local.X();
    square[1] += local.Y() * local.Y();
    product += local.X() * local.Y();
  }
  // The direction in which the places spread most. Places at (1, 1) and (-1, -1) give atan2(4, 0)
  // / 2, thus 45 degrees.
  const double turn = std::atan2(2 * product, square[0] - square[1]) / 2;
  view.X = view.X * std::cos(turn) + view.Y * std::sin(turn);
  // Taken from the X just turned, so that the axes stay at right angles.
  view.Y = view.Z.Crossed(view.X);
  return view;
}

// Places of a face that takes the offset: one that is as even as can be is laid through the places moved by it, and brought back.
// It then bends by the offset more than that one.
std::vector<RingPoint> MakeRoom(const std::vector<RingPoint>& iPoints, const gp_XYZ& iUp, double iOffset, double iTolerance) {
  std::vector<RingPoint> moved;
  for (const RingPoint& point : iPoints)
    if (point.IsTangent()) moved.push_back({point.Point + point.Normal * iOffset, point.Normal, point.Tolerance});
  // An empty answer, here or when the fit fails, makes RunOperator raise an error.
  if (moved.empty()) return {};
  const ViewFrame view = MakeViewAlong(moved, iUp);
  const Handle(Geom_BSplineSurface) surface = FitHeight(moved, view, CellsOfHeight[0], Margin);
  if (surface.IsNull()) return {};
  // Turns the surface's normals to the side of the places' normals, or the way back would add the
  // offset a second time.
  const double side = moved.front().Normal * view.Z > 0 ? 1 : -1;
  double low[] = {1e300, 1e300}, high[] = {-1e300, -1e300};  // the surface is only known between the places
  for (const RingPoint& point : moved) {
    const gp_XYZ local = view.ToLocal(point.Point);
    for (const int way : {0, 1}) {
      low[way] = std::min(low[way], local.Coord(way + 1));
      high[way] = std::max(high[way], local.Coord(way + 1));
    }
  }
  // How far the places reach in some directions.
  constexpr int directions = 32;
  const auto reach = [](int iDirection, double iX, double iY) {
    const double angle = 2 * M_PI * iDirection / directions;
    return iX * std::cos(angle) + iY * std::sin(angle);
  };
  // Largest extent of the places in each direction: 0 gives the highest x, 8 the highest y. A grid
  // point that exceeds none of them lies, but for the slack, within a polygon close around the
  // places.
  double reaches[directions];
  for (int direction = 0; direction < directions; direction++) {
    reaches[direction] = -1e300;
    for (const RingPoint& point : moved) {
      const gp_XYZ local = view.ToLocal(point.Point);
      reaches[direction] = std::max(reaches[direction], reach(direction, local.X(), local.Y()));
    }
  }
  // Keeps grid points on the border from being lost to rounding.
  const double slack = 1e-3 * std::max(high[0] - low[0], high[1] - low[1]);
  std::vector<RingPoint> places;
  for (int i = 0; i <= StepsOfRoom; i++)
    for (int j = 0; j <= StepsOfRoom; j++) {
      const double u = low[0] + (high[0] - low[0]) * i / StepsOfRoom, v = low[1] + (high[1] - low[1]) * j / StepsOfRoom;
      bool isBetween = true;
      for (int direction = 0; direction < directions && isBetween; direction++)
        isBetween = reach(direction, u, v) <= reaches[direction] + slack;
      if (!isBetween) continue;
      gp_Pnt point;
      gp_Vec alongU, alongV;
      surface->D1(u, v, point, alongU, alongV);
      const gp_XYZ normal = alongU.Crossed(alongV).Normalized().XYZ() * side;
      places.push_back({point.XYZ() - normal * iOffset, normal, iTolerance});
    }
  return places;
}

}  // namespace

// Makes the plane on the first call and keeps it, so places added later don't move it. Without a
// view nothing is kept, and the next call tries again.
ZorSurface* ZorFilling::GetInitialSurface() {
  if (_InitialSurface) return _InitialSurface;
  CallEngine("plane of a filling", [&] {
    if (const std::optional<ViewFrame> view = FindView(ToRingPoints(_Places)))
      _InitialSurface = GetFactory()->CreatePlane(
          ZorMathPlane(FromEngine(gp_Pnt(view->Origin)), FromEngine(gp_Vec(view->X)), FromEngine(gp_Vec(view->Y))));
  });
  return _InitialSurface;
}

// Asking creates the plane if no surface was set.
int ZorFilling::IsInitialSurfacePlane() { return GetInitialSurface() && _InitialSurface->GetTypeCode() == ZorType::Plane; }

void ZorFilling::SetInitialSurface(ZorSurface* iSurface, int) { _InitialSurface = iSurface; }

namespace {

// The parameters of the points on a face, and the face's surface for a number of cells.
struct Footing {
  std::vector<gp_XY> Places;
  std::function<Handle(Geom_BSplineSurface)(int iCells)> Fit;
};

Footing StandOnPlane(const std::vector<RingPoint>& iPoints, const ViewFrame& iView) {
  // The points are held by reference, so the caller's list must outlive the footing and keep its
  // contents.
  Footing footing{{}, [&iPoints, iView](int iCells) { return FitHeight(iPoints, iView, iCells, Margin); }};
  for (const RingPoint& point : iPoints) {
    const gp_XYZ local = iView.ToLocal(point.Point);
    footing.Places.emplace_back(local.X(), local.Y());
  }
  return footing;
}

Footing StandOnSurface(const std::vector<RingPoint>& iPoints, const Handle(Geom_Surface) & iSurface) {
  const DeformedSurface surface(iSurface, iPoints);
  // The surface is copied into the function, as the local one ends here.
  return {surface.GetPlaces(), [surface](int iCells) { return surface.Fit(iCells, Margin); }};
}

}  // namespace

int ZorFilling::RunOperator() {
  if (_Places.empty()) ZorRaise(ZorErrors::TopOpInNull);
  if (!GetInitialSurface()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
  const bool isPlane = IsInitialSurfacePlane() != 0;
  if (!isPlane && _Room != 0) ZorRaiseNotImplemented("room over a surface that isn't a plane");
  CallEngine("filling", [&] {
    std::vector<RingPoint> points = ToRingPoints(_Places);
    gp_XYZ up;
    if (isPlane) up = ToEngine(static_cast<const ZorPlane&>(*_InitialSurface).GetMathPlane().GetNormal()).XYZ();
    if (_Room != 0) {
      const std::vector<RingPoint> room = MakeRoom(points, up, _Room, GetFactory()->GetResolution());
      if (room.empty()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
      // Appended at the end, so that the first points still match _Places one to one, and before
      // the footing, which needs the full list.
      points.insert(points.end(), room.begin(), room.end());
    }
    // Room, or more than 48 free points, calls for a view along the places.
    const bool isAlong = _Room != 0 || std::ranges::count(_Places, false, &Place::IsOnEdge) > StepsPerEdge;
    const Footing footing = isPlane ? StandOnPlane(points, isAlong ? MakeViewAlong(points, up) : MakeView(points, up))
                                    : StandOnSurface(points, EngineSurfaceOf(_InitialSurface));
    Handle(Geom_BSplineSurface) surface;
    // Reads whichever surface was fitted last, at the parameters that the footing found for the
    // point.
    const auto isWithin = [&](std::size_t iPoint, double iTolerance) {
      const gp_XY& place = footing.Places[iPoint];
      return surface->Value(place.X(), place.Y()).Distance(gp_Pnt(points[iPoint].Point)) <= iTolerance;
    };
    // When even 28 cells miss a tolerance, that last surface is kept and faces the looser check
    // below.
    for (const int cells : CellsOfHeight) {
      surface = footing.Fit(cells);
      if (surface.IsNull()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
      bool isMet = true;
      for (std::size_t i = 0; i < points.size() && isMet; i++) isMet = isWithin(i, points[i].Tolerance);
      if (isMet) break;
    }
    gp_XYZ middle(0, 0, 0);
    for (const RingPoint& point : points) middle += point.Point / static_cast<double>(points.size());
    double extent = 0;
    for (const RingPoint& point : points) extent = std::max(extent, (point.Point - middle).Modulus());
    // Only places on edges can still fail here. With an extent of 50 an edge may be missed by 0.5,
    // or by its own tolerance if that is larger.
    for (std::size_t i = 0; i < _Places.size(); i++)
      if (_Places[i].IsOnEdge && !isWithin(i, std::max(points[i].Tolerance, WidestMiss * extent)))
        ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(surface, Precision::Confusion()).Face();
    ZorQelJournal::Objects origins;
    for (const ZorHandle<ZorGeometry>& origin : _Origins) origins.Append(origin);
    SetResult(ImportCreated(GetFactory(), face, {{face, origins}}, GetJournal()));
  });
  return 0;
}

// Null until RunOperator has set a result.
ZorFace* ZorFilling::Face() const { return _Result ? _Result->GetCells<ZorFace>()[1] : nullptr; }

ZorFilling* ZorCreateFilling(ZorGeoFactory* iFactory, ZorTopData* iTopData) {
  return iFactory ? new ZorFilling(iFactory, iTopData) : nullptr;
}
