#include "lean/ElementaryFaces.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepTools.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomProjLib.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>

#include "offset/MovedSheet.h"

ElementaryFaces::ElementaryFaces(const TopoDS_Shape& iSolid) : _Solid(iSolid) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iSolid, TopAbs_FACE, faces);
  const Handle(BRepTools_ReShape) exchange = new BRepTools_ReShape;
  for (int k = 1; k <= faces.Extent(); ++k) try {
      if (!Exchange(TopoDS::Face(faces(k).Oriented(TopAbs_FORWARD)))) continue;
      const Exchanged& face = _Faces.back();
      exchange->Replace(face.Old, face.New.Oriented(face.IsReversed ? TopAbs_REVERSED : TopAbs_FORWARD));
    } catch (const Standard_Failure&) {  // it stays as it is
    }
  if (!_Faces.empty()) _Solid = exchange->Apply(iSolid);
}

ElementaryFaces::~ElementaryFaces() {
  for (const Trace& trace : _Traces)
    if (!_Used.contains(trace.Surface.get())) BRep_Builder().UpdateEdge(trace.Edge, Handle(Geom2d_Curve)(), trace.Surface, {}, 0);
}

bool ElementaryFaces::Exchange(const TopoDS_Face& iFace) {
  if (BRepAdaptor_Surface(iFace, false).GetType() < GeomAbs_BezierSurface) return false;
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  const Handle(Geom_Surface) old = BRep_Tool::Surface(iFace), surface = RecogniseSurface(old, box);
  if (surface.IsNull() || GeomAdaptor_Surface(surface).GetType() > GeomAbs_Cone) return false;

  const gp_XY inside = box.At(0.5, 0.5);
  gp_Pnt point;
  gp_Vec along, across, nextAlong, nextAcross;
  old->D1(inside.X(), inside.Y(), point, along, across);
  MovedSheet sheet;
  sheet.Set(surface);
  gp_XY place;
  sheet.FindFoot(point.XYZ(), place);
  surface->D1(place.X(), place.Y(), point, nextAlong, nextAcross);

  TopTools_MapOfShape edges;
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
    if (!edges.Add(edge.Current()) || BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) return false;
  const bool isPlane = GeomAdaptor_Surface(surface).GetType() == GeomAbs_Plane;
  for (TopTools_MapOfShape::Iterator edge(edges); edge.More(); edge.Next())
    if (!isPlane && !Trail(TopoDS::Edge(edge.Value()), surface, place.X())) return false;

  const bool isReversed = (along ^ across) * (nextAlong ^ nextAcross) < 0;
  BRep_Builder make;
  TopoDS_Face face;
  make.MakeFace(face, surface, BRep_Tool::Tolerance(iFace));
  for (TopoDS_Iterator wire(iFace); wire.More(); wire.Next()) make.Add(face, isReversed ? wire.Value().Reversed() : wire.Value());
  if (!BRepCheck_Analyzer(face).IsValid()) return false;
  _Faces.push_back({iFace, face, isReversed});
  return true;
}

// Gives the edge a curve on the surface, within half a turn of the middle.
bool ElementaryFaces::Trail(const TopoDS_Edge& iEdge, const Handle(Geom_Surface) & iSurface, double iMiddle) {
  constexpr int steps = 4 * 22;  // the engine checks every fourth place
  double low = 0, high = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, low, high);
  if (curve.IsNull()) return false;
  double tolerance = 1e-7;
  const Handle(Geom2d_Curve) trail = GeomProjLib::Curve2d(curve, low, high, iSurface, tolerance);
  if (trail.IsNull()) return false;
  const double turns = std::round((iMiddle - trail->Value((low + high) / 2).X()) / (2 * M_PI));
  trail->Translate(gp_Vec2d(2 * M_PI * turns, 0));
  double away = 0;
  for (int k = 0; k <= steps; ++k) {
    const double param = low + (high - low) * k / steps;
    const gp_Pnt2d place = trail->Value(param);
    away = std::max(away, iSurface->Value(place.X(), place.Y()).Distance(curve->Value(param)));
  }
  if (away > std::max(2 * ExactDeviation, BRep_Tool::Tolerance(iEdge))) return false;
  const BRep_Builder make;
  _Traces.push_back({iEdge, iSurface});
  make.UpdateEdge(iEdge, trail, iSurface, {}, 1.5 * away);
  for (TopoDS_Iterator vertex(iEdge); vertex.More(); vertex.Next())
    make.UpdateVertex(TopoDS::Vertex(vertex.Value()), BRep_Tool::Tolerance(iEdge));
  return true;
}

TopoDS_Face ElementaryFaces::InPlaceOf(const TopoDS_Face& iFace) const {
  for (const Exchanged& face : _Faces)
    if (face.Old.IsSame(iFace)) return face.New;
  return iFace;
}

void ElementaryFaces::BringBack(MouldDraft& ioDraft) {
  if (ioDraft.Shape.IsNull() || _Faces.empty()) return;
  TopTools_IndexedMapOfShape result;
  TopExp::MapShapes(ioDraft.Shape, TopAbs_FACE, result);
  const Handle(BRepTools_ReShape) exchange = new BRepTools_ReShape;
  for (const Exchanged& face : _Faces) {
    const bool isThere = result.Contains(face.New);
    if (isThere) exchange->Replace(face.New, face.Old.Oriented(face.IsReversed ? TopAbs_REVERSED : TopAbs_FORWARD));
    for (auto* const images : {&ioDraft.Images, &ioDraft.Leaning}) {
      if (!images->IsBound(face.New)) continue;
      if (!isThere) images->Bind(face.Old, images->Find(face.New));
      images->UnBind(face.New);
    }
  }
  ioDraft.Shape = exchange->Apply(ioDraft.Shape);
  for (TopExp_Explorer face(ioDraft.Shape, TopAbs_FACE); face.More(); face.Next())
    _Used.insert(BRep_Tool::Surface(TopoDS::Face(face.Current())).get());
}
