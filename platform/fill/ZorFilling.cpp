#include "fill/ZorFilling.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <TopoDS.hxx>

#include "fill/CreatedBody.h"
#include "fill/HeightSurface.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr int StepsPerEdge = 48;
constexpr int CellsTried[] = {8, 16, 28};
constexpr double Margin = 0.1;       // beyond all places, in parts of their extent
constexpr double WidestMiss = 0.01;  // of an edge, in the same parts: what misses it by more is no fill

}  // namespace

int ZorFilling::AddEdge(const ZorEdge* iEdge, const ZorFace* iFace, double iTolerance) {
  if (!iEdge) return 1;
  CallEngine("edge of a filling", [&] {
    const RingSide side{TopoDS::Edge(ShapeOf(iEdge)), iFace ? TopoDS::Face(ShapeOf(iFace)) : TopoDS_Face()};
    for (const RingPoint& point : RingOutline({side}).Sample(StepsPerEdge))
      _Places.push_back({FromEngine(gp_Pnt(point.Point)), FromEngine(gp_Vec(point.Normal)), iTolerance, true});
  });
  _Origins.emplace_back(const_cast<ZorEdge*>(iEdge));
  return 0;
}

int ZorFilling::Add(const ZorEdge* iEdge, int, double iTolerance, int) { return AddEdge(iEdge, nullptr, iTolerance); }

int ZorFilling::Add(const ZorEdge* iEdge, const ZorFace* iFace, int iContinuity, double iTolerance, int, double) {
  if (iContinuity > 0 && !iFace) return 1;
  return AddEdge(iEdge, iContinuity > 0 ? iFace : nullptr, iTolerance);
}

int ZorFilling::Add(const ZorPoint* iPoint, double iTolerance) {
  if (!iPoint) return 1;
  _Places.push_back({iPoint->GetMathPoint(), ZorMathVector(0, 0, 0), iTolerance, false});
  return 0;
}

namespace {

template <class Places>
std::vector<RingPoint> ToRingPoints(const Places& iPlaces) {
  std::vector<RingPoint> points;
  for (const auto& place : iPlaces)
    points.push_back({ToEngine(place.Point).XYZ(), ToEngine(place.Normal).XYZ(), place.Tolerance});
  return points;
}

}  // namespace

ZorSurface* ZorFilling::GetInitialSurface() {
  if (_InitialSurface) return _InitialSurface;
  CallEngine("plane of a filling", [&] {
    if (const std::optional<ViewFrame> view = FindView(ToRingPoints(_Places)))
      _InitialSurface = GetFactory()->CreatePlane(
          ZorMathPlane(FromEngine(gp_Pnt(view->Origin)), FromEngine(gp_Vec(view->X)), FromEngine(gp_Vec(view->Y))));
  });
  return _InitialSurface;
}

int ZorFilling::IsInitialSurfacePlane() { return GetInitialSurface() && _InitialSurface->GetTypeCode() == ZorType::Plane; }

void ZorFilling::SetInitialSurface(ZorSurface* iSurface, int) { _InitialSurface = iSurface; }

int ZorFilling::RunOperator() {
  if (_Places.empty()) ZorRaise(ZorErrors::TopOpInNull);
  if (!GetInitialSurface()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
  if (!IsInitialSurfacePlane()) ZorRaiseNotImplemented("filling from a surface that isn't a plane");
  CallEngine("filling", [&] {
    const std::vector<RingPoint> points = ToRingPoints(_Places);
    const ZorMathPlane plane = static_cast<const ZorPlane&>(*_InitialSurface).GetMathPlane();
    const ViewFrame view = MakeView(points, ToEngine(plane.GetNormal()).XYZ());
    Handle(Geom_Surface) surface;
    const auto isWithin = [&](const RingPoint& point, double iTolerance) {
      const gp_XYZ local = view.ToLocal(point.Point);
      return surface->Value(local.X(), local.Y()).Distance(gp_Pnt(point.Point)) <= iTolerance;
    };
    for (const int cells : CellsTried) {
      surface = FitHeight(points, view, cells, Margin);
      if (surface.IsNull()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
      if (std::ranges::all_of(points, [&](const RingPoint& point) { return isWithin(point, point.Tolerance); })) break;
    }
    double extent = 0;
    for (const RingPoint& point : points) extent = std::max(extent, (point.Point - view.Origin).Modulus());
    for (std::size_t i = 0; i < points.size(); i++)
      if (_Places[i].IsOnEdge && !isWithin(points[i], std::max(points[i].Tolerance, WidestMiss * extent)))
        ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(surface, Precision::Confusion()).Face();
    ZorQelJournal::Objects origins;
    for (const ZorHandle<ZorGeometry>& origin : _Origins) origins.Append(origin);
    SetResult(ImportCreated(GetFactory(), face, {{face, origins}}, GetJournal()));
  });
  return 0;
}

ZorFace* ZorFilling::Face() const { return _Result ? _Result->GetCells<ZorFace>()[1] : nullptr; }

ZorFilling* ZorCreateFilling(ZorGeoFactory* iFactory, ZorTopData* iTopData) {
  return iFactory ? new ZorFilling(iFactory, iTopData) : nullptr;
}
