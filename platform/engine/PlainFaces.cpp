/*
 * Exchanges free-form and swept faces for ones on the plane, cylinder or cone that they follow
 * closely enough. FindPlainSurface looks for such a surface; MoveToSurface draws the edges' curves
 * on it, ordinary edges through Trail and then those at a cone's tip through TrailTips, before it
 * builds and checks the face. These steps write into the edges they are given, even where no face
 * results. MakeFacesPlain therefore works on a copy, and at the end clears curves on surfaces that
 * have gone out of use.
 */
#include "engine/PlainFaces.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepLib.hxx>
#include <BRepTools.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRepTools_WireExplorer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomProjLib.hxx>
#include <Precision.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <Standard_Failure.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>
#include <set>

#include "engine/KnownSurface.h"
#include "engine/SurfaceTrace.h"
#include "engine/ZorShapeParts.h"

namespace {

// Gives the edge a curve on the surface, within half a turn of the middle.
bool Trail(const TopoDS_Edge& iEdge, const Handle(Geom_Surface) & iSurface, double iMiddle, double iDeviation) {
  constexpr int steps = 4 * 22;  // the engine checks every fourth place
  double low = 0, high = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, low, high);
  if (curve.IsNull()) return false;
  double tolerance = 1e-7;
  const bool isExact = GeomAdaptor_Curve(curve).GetType() <= GeomAbs_Circle;  // the engine is rough with others
  const Handle(Geom2d_Curve) trail = isExact ? GeomProjLib::Curve2d(curve, low, high, iSurface, tolerance)
                                             : TraceOnSurface(new ShapeAnalysis_Surface(iSurface), curve, low, high);
  if (trail.IsNull()) return false;
  // For a middle of 6, a trail whose own middle is at 0.2 gets round(5.8 / 6.28) = 1 turn and
  // moves to 6.48, so that the edges of a face meet in one turn.
  const double turns = std::round((iMiddle - trail->Value((low + high) / 2).X()) / (2 * M_PI));
  trail->Translate(gp_Vec2d(2 * M_PI * turns, 0));
  // Readers take one that runs a hair before the place where the surface begins for one at its end, a whole turn away.
  constexpr double hair = 1e-9;
  for (const double end : {low, high})
    if (const double beside = std::remainder(trail->Value(end).X(), 2 * M_PI); std::abs(beside) < hair)
      trail->Translate(gp_Vec2d(-beside, 0));
  double away = 0;
  for (int k = 0; k <= steps; ++k) {
    const double param = low + (high - low) * k / steps;
    const gp_Pnt2d place = trail->Value(param);
    // Both curves are read at the same parameter, so a trail that runs ahead of its edge counts as
    // away, too.
    away = std::max(away, iSurface->Value(place.X(), place.Y()).Distance(curve->Value(param)));
  }
  if (away > std::max(2 * iDeviation, BRep_Tool::Tolerance(iEdge))) return false;
  const BRep_Builder make;
  make.UpdateEdge(iEdge, trail, iSurface, {}, 1.5 * away);
  for (TopoDS_Iterator vertex(iEdge); vertex.More(); vertex.Next())
    make.UpdateVertex(TopoDS::Vertex(vertex.Value()), BRep_Tool::Tolerance(iEdge));
  return true;
}

// Of the edges that are one point in space: at the tip of a cone they join the traces of those beside them.
bool TrailTips(const TopoDS_Face& iForward, const Handle(Geom_Surface) & iSurface) {
  const GeomAdaptor_Surface surface(iSurface);
  if (surface.GetType() != GeomAbs_Cone) return false;
  // Where the radius, RefRadius + V * sin(SemiAngle), comes to 0: for 5 and 30 degrees at V = -10.
  const double tip = -surface.Cone().RefRadius() / std::sin(surface.Cone().SemiAngle());
  const auto turnAt = [&](const TopoDS_Edge& iEdge, bool iIsStart) {
    double low = 0, high = 0;
    const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(iEdge, iSurface, {}, low, high);
    return trace.IsNull() ? NAN : trace->Value((iEdge.Orientation() == TopAbs_REVERSED) == iIsStart ? high : low).X();
  };
  for (TopoDS_Iterator wire(iForward); wire.More(); wire.Next()) {
    std::vector<TopoDS_Edge> edges;
    // The explorer goes from edge to connected edge, so those before and after in the list are
    // neighbours; a plain iterator promises no such order.
    for (BRepTools_WireExplorer each(TopoDS::Wire(wire.Value()), iForward); each.More(); each.Next())
      edges.push_back(each.Current());
    for (std::size_t k = 0; k < edges.size(); ++k) {
      if (!BRep_Tool::Degenerated(edges[k])) continue;
      double from = turnAt(edges[(k + edges.size() - 1) % edges.size()], false), to = turnAt(edges[(k + 1) % edges.size()], true);
      // The trace follows the edge itself, not the wire.
      if (edges[k].Orientation() == TopAbs_REVERSED) std::swap(from, to);
      // Written so that NAN, from a neighbour without a trace, fails as well.
      if (!(std::abs(to - from) > 1e-9)) return false;
      const BRep_Builder make;
      // The direction has unit length, so parameters are distances: from 4 to 1 the line runs
      // towards -1, with the range 0 to 3.
      make.UpdateEdge(edges[k], new Geom2d_Line({from, tip}, {to > from ? 1. : -1., 0}), iSurface, {}, 0);
      make.Range(edges[k], iSurface, {}, 0, std::abs(to - from));
    }
  }
  return true;
}

ParamBox FindBounds(const TopoDS_Face& iFace) {
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  return box;
}

// The plane, cylinder or cone that a free or swept face lies on; else null.
Handle(Geom_Surface) FindPlainSurface(const TopoDS_Face& iFace, double iDeviation) {
  if (BRepAdaptor_Surface(iFace, false).GetType() < GeomAbs_BezierSurface) return {};
  const Handle(Geom_Surface) known = RecogniseSurface(BRep_Tool::Surface(iFace), FindBounds(iFace), iDeviation);
  return known.IsNull() || GeomAdaptor_Surface(known).GetType() > GeomAbs_Cone ? nullptr : known;
}

PlainFace MoveToSurface(const TopoDS_Face& iForward, const Handle(Geom_Surface) & iSurface, double iDeviation) {
  PlainFace plain;
  if (iSurface.IsNull()) return plain;
  const Handle(Geom_Surface) old = BRep_Tool::Surface(iForward);
  const gp_XY inside = FindBounds(iForward).At(0.5, 0.5);
  gp_Pnt point;
  gp_Vec along, across, nextAlong, nextAcross;
  old->D1(inside.X(), inside.Y(), point, along, across);
  // The same point on both surfaces: it tells whether their normals agree, and its first parameter
  // tells which turn the trails belong to.
  const gp_Pnt2d place = ShapeAnalysis_Surface(iSurface).ValueOfUV(point, Precision::Confusion());
  iSurface->D1(place.X(), place.Y(), point, nextAlong, nextAcross);

  TopTools_MapOfShape edges;
  bool hasTip = false;
  for (TopExp_Explorer edge(iForward, TopAbs_EDGE); edge.More(); edge.Next()) {
    // The map ignores orientation, so an edge met twice is a seam; such closed faces are left as
    // they are.
    if (!edges.Add(edge.Current())) return plain;
    hasTip = hasTip || BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()));
  }
  const bool isPlane = GeomAdaptor_Surface(iSurface).GetType() == GeomAbs_Plane;
  // Edges on planes need no stored curve, as the library projects them when asked.
  for (TopTools_MapOfShape::Iterator edge(edges); edge.More() && !isPlane; edge.Next()) {
    if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Value())) &&
        !Trail(TopoDS::Edge(edge.Value()), iSurface, place.X(), iDeviation))
      return plain;
    plain.Traces.push_back({TopoDS::Edge(edge.Value()), iSurface});
  }
  // This reads the traces of neighbours, so it has to follow the loop.
  if (hasTip && !TrailTips(iForward, iSurface)) return plain;

  plain.IsReversed = (along ^ across) * (nextAlong ^ nextAcross) < 0;
  const BRep_Builder make;
  TopoDS_Face face;
  make.MakeFace(face, iSurface, BRep_Tool::Tolerance(iForward));
  // Seen from the other side, the outline runs the other way round.
  for (TopoDS_Iterator wire(iForward); wire.More(); wire.Next())
    make.Add(face, plain.IsReversed ? wire.Value().Reversed() : wire.Value());
  if (BRepCheck_Analyzer(face).IsValid()) plain.Face = face;
  return plain;
}

}  // namespace

PlainFace FindPlainFace(const TopoDS_Face& iForward, double iDeviation) {
  return MoveToSurface(iForward, FindPlainSurface(iForward, iDeviation), iDeviation);
}

TopoDS_Shape MakeFacesPlain(const TopoDS_Shape& iShape) {
  constexpr double deviation = 5e-7, smoothAngle = 1e-4;
  std::vector<Handle(Geom_Surface)> plainOnes;
  for (const TopoDS_Face& face : FacesIn(iShape)) plainOnes.push_back(FindPlainSurface(face, deviation));
  if (std::ranges::all_of(plainOnes, [](const auto& iSurface) { return iSurface.IsNull(); })) return iShape;
  // Topology is copied and geometry shared, so the edges of iShape keep their own curves and
  // tolerances.
  const TopoDS_Shape copy = BRepBuilderAPI_Copy(iShape, false, false).Shape();
  const Handle(BRepTools_ReShape) exchange = new BRepTools_ReShape;
  std::vector<PlainFace::Trace> gone;
  TopTools_ListOfShape edges;
  auto known = plainOnes.begin();
  for (const TopoDS_Face& face : FacesIn(copy)) try {
      const TopoDS_Face forward = TopoDS::Face(face.Oriented(TopAbs_FORWARD));
      // The iterator moves on before the call can throw, so faces and surfaces stay paired as long
      // as both shapes list their faces in the same order.
      const PlainFace plain = MoveToSurface(forward, *known++, deviation);
      if (plain.Face.IsNull()) {
        gone.insert(gone.end(), plain.Traces.begin(), plain.Traces.end());
        continue;
      }
      // Reversed wires in a reversed face leave the edges running as before, so they still match
      // the neighbouring faces.
      exchange->Replace(forward, plain.Face.Oriented(plain.IsReversed ? TopAbs_REVERSED : TopAbs_FORWARD));
      for (const TopoDS_Edge& edge : EdgesIn(forward)) {
        gone.push_back({edge, BRep_Tool::Surface(forward)});
        edges.Append(edge);
      }
    } catch (const Standard_Failure&) {  // it stays as it is
    }
  const TopoDS_Shape made = exchange->Apply(copy);
  // A surface may still carry another face, whose edges need their curves, so removal waits until
  // the final faces are known. Passing a null curve removes the one on that surface.
  std::set<const Geom_Surface*> used;
  for (const TopoDS_Face& face : FacesIn(made)) used.insert(BRep_Tool::Surface(face).get());
  for (const PlainFace::Trace& trace : gone)
    if (!used.contains(trace.Surface.get())) BRep_Builder().UpdateEdge(trace.Edge, Handle(Geom2d_Curve)(), trace.Surface, {}, 0);
  // Edges record smoothness per pair of surfaces, so those of exchanged faces need it anew.
  BRepLib::EncodeRegularity(made, edges, smoothAngle);
  return made;
}
