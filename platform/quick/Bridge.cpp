/*
 * Translates Open CASCADE shapes into bodies and cells, and back. On the way in, an Importer
 * descends from solids to vertices, makes one cell for each distinct shape and leaves the shape in
 * the cell's cache. On the way out, the ShapeOf functions return the cached shape or build it from
 * the cells below and cache it, except for domains, whose shapes are built anew each time. The
 * cache owns its shapes, so references from ShapeOf end when it is cleared.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepLib.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <BRepTools_WireExplorer.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopoDS.hxx>
#include <map>

#include "../../../../shared/design/cut_closed_faces.hxx"
#include "engine/ZorEngineAccess.h"
#include "system/ZorError.h"
#include "topology/ZorTopBuilder.h"

namespace {
// Serves one import. The shape map ignores orientation, so an edge that two faces use in opposite
// directions is found as the same cell, and the faces are joined by it.
struct Importer {
  ZorGeoFactory* F; ZorTopBuilder B;
  TopTools_DataMapOfShapeInteger Index; std::vector<ZorCell*> Cells;
  std::map<const Standard_Transient*, ZorSurface*> Surfaces;
  ZorCell* Find(const TopoDS_Shape& s) { return Index.IsBound(s) ? Cells[static_cast<std::size_t>(Index.Find(s))] : nullptr; }
  // The index is bound before the cell is added, when the size is still the new cell's place. The
  // shape is cached forward, since its orientation belongs to each use and is kept in the domain
  // entry.
  template <class T> T* Keep(const TopoDS_Shape& s, T* c) { Index.Bind(s, static_cast<int>(Cells.size())); Cells.push_back(c); c->GetShapeCache().Put(new TopoDS_Shape(s.Oriented(TopAbs_FORWARD))); return c; }
  ZorSurface* Surface(const Handle(Geom_Surface)& s) { auto& k = Surfaces[s.get()]; if (!k) k = F->CreateEngineSurface(MakeEngineRef(s)); return k; }
  ZorVertex* Vertex(const TopoDS_Vertex& v) { if (auto* c = Find(v)) return static_cast<ZorVertex*>(c); return Keep(v, B.CreateVertex(FromEngine(BRep_Tool::Pnt(v)))); }
  ZorEdge* Edge(const TopoDS_Edge& e) {
    if (auto* c = Find(e)) return static_cast<ZorEdge*>(c);
    double a, b; const Handle(Geom_Curve) curve = BRep_Tool::Curve(e, a, b);
    ZorListVal<ZorEdgeCurveMember> m; ZorCurve* c = F->CreateEngineCurve(MakeEngineRef(curve), {a, b}); m.Append({c, c->GetLimits(), 1});
    ZorEdgeCurve* ec = F->CreateEdgeCurve(m, BRep_Tool::Tolerance(e)); F->Remove(c, 1);
    // Taken forward, so that the start vertex goes with parameter a and the end vertex with b,
    // however the edge was oriented where it was met.
    const TopoDS_Edge f = TopoDS::Edge(e.Oriented(TopAbs_FORWARD));
    ZorVertex *s = Vertex(TopExp::FirstVertex(f)), *t = Vertex(TopExp::LastVertex(f));
    ZorEdge* edge = B.CreateEdge(ec, 1, s, ec->CreateParam(a), t, ec->CreateParam(b)); F->Remove(ec, 1);
    return Keep(e, edge);
  }
  ZorFace* Face(const TopoDS_Face& g) {
    if (auto* c = Find(g)) return static_cast<ZorFace*>(c);
    // The face is read forward; Shell records its orientation.
    const TopoDS_Face f = TopoDS::Face(g.Oriented(TopAbs_FORWARD));
    ZorSurface* s = Surface(BRep_Tool::Surface(f));
    for (TopExp_Explorer x(f, TopAbs_EDGE); x.More(); x.Next()) {
      const TopoDS_Edge e = TopoDS::Edge(x.Current());
      if (BRep_Tool::Degenerated(e)) continue;
      double a, b; const Handle(Geom2d_Curve) p = BRep_Tool::CurveOnSurface(e, f, a, b);
      // An edge curve is asked for its parameter curve by surface, so two faces on one surface
      // would share it. Where an edge lies at u = 0 for one face and at u = 2 pi for the other,
      // the curves are about 6.28 apart, and this face gets a surface object of its own. This has
      // to be settled before the loops below add curves on it.
      if (ZorPCurve* known = Edge(e)->GetEdgeCurve()->GetPCurve(s); known && EnginePCurveOf(known)->Value(a).Distance(p->Value(a)) > 1e-6) { s = F->CreateEngineSurface(MakeEngineRef(BRep_Tool::Surface(f))); break; }
    }
    ZorListPtr<ZorDomain> loops;
    for (TopExp_Explorer w(f, TopAbs_WIRE); w.More(); w.Next()) {
      ZorDomain* loop = B.CreateDomain(1);
      // This explorer goes from edge to connected edge, so the loop's entries are in running
      // order. Degenerated edges have no curve in space and are left out.
      for (BRepTools_WireExplorer x(TopoDS::Wire(w.Current()), f); x.More(); x.Next()) {
        const TopoDS_Edge e = x.Current();
        if (BRep_Tool::Degenerated(e)) continue;
        ZorEdge* edge = Edge(e);
        double a, b; const Handle(Geom2d_Curve) p = BRep_Tool::CurveOnSurface(e, f, a, b);
        if (!edge->GetEdgeCurve()->GetPCurve(s)) { ZorPCurve* pc = F->CreateEnginePCurve(MakeEngineRef(p), s, {a, b}); edge->GetEdgeCurve()->AddMember({pc, pc->GetLimits(), 1}); F->Remove(pc, 1); }
        loop->AddCell(edge, e.Orientation() == TopAbs_FORWARD ? 1 : -1);
      }
      loops.Append(loop);
    }
    ZorFace* face = B.CreateFace(s, 1, loops);
    for (ZorDomain* l : loops) F->Remove(l, 1);
    return Keep(g, face);
  }
  // The sign is the reverse of that for edges: a forward face is entered as -1. ShapeOf for
  // domains of dimension 2 undoes this, so the two must change together. Given a lone face, the
  // explorer visits that face itself.
  ZorShell* Shell(const TopoDS_Shape& s) { auto* d = static_cast<ZorShell*>(B.CreateDomain(2)); for (TopExp_Explorer x(s, TopAbs_FACE); x.More(); x.Next()) d->AddCell(Face(TopoDS::Face(x.Current())), x.Current().Orientation() == TopAbs_FORWARD ? -1 : 1); return d; }
};
}  // namespace
ZorBody* ZorCreateBodyFromShape(ZorGeoFactory* F, const TopoDS_Shape& in) {
  if (in.IsNull()) ZorRaise(__FILE__, __LINE__, 0, "TopOpInNull", "ZorTopologicalOperators");
  const TopoDS_Shape s = divideClosed(in);
  // One importer for the whole shape, so that solids, shells and loose wires share the cells they
  // have in common.
  Importer I{F, ZorTopBuilder(F), {}, {}, {}};
  ZorBody* body = F->CreateBody();
  for (TopExp_Explorer x(s, TopAbs_SOLID); x.More(); x.Next()) { ZorListPtr<ZorDomain> shells; for (TopExp_Explorer y(x.Current(), TopAbs_SHELL); y.More(); y.Next()) shells.Append(I.Shell(y.Current())); ZorVolume* v = I.B.CreateVolume(shells); for (ZorDomain* d : shells) F->Remove(d, 1); v->GetShapeCache().Put(new TopoDS_Shape(x.Current())); ZorDomain* l = I.B.CreateDomain(3); l->AddCell(v, 1); body->AddDomain(l); F->Remove(l, 1); }
  // In this and the following loops the third argument skips what lies inside a larger shape
  // already read, so a face of a solid does not come back as a loose face.
  for (TopExp_Explorer x(s, TopAbs_SHELL, TopAbs_SOLID); x.More(); x.Next()) { ZorDomain* d = I.Shell(x.Current()); body->AddDomain(d); }
  for (TopExp_Explorer x(s, TopAbs_FACE, TopAbs_SHELL); x.More(); x.Next()) { ZorDomain* d = I.Shell(x.Current()); body->AddDomain(d); }
  for (TopExp_Explorer x(s, TopAbs_WIRE, TopAbs_FACE); x.More(); x.Next()) { ZorDomain* d = I.B.CreateDomain(1); for (TopExp_Explorer y(x.Current(), TopAbs_EDGE); y.More(); y.Next()) d->AddCell(I.Edge(TopoDS::Edge(y.Current())), y.Current().Orientation() == TopAbs_FORWARD ? 1 : -1); body->AddDomain(d); }
  for (TopExp_Explorer x(s, TopAbs_EDGE, TopAbs_WIRE); x.More(); x.Next()) { ZorDomain* d = I.B.CreateDomain(1); d->AddCell(I.Edge(TopoDS::Edge(x.Current())), 1); body->AddDomain(d); }
  // The body caches the shape after the division, which is the one its cells were made from.
  body->GetShapeCache().Put(new TopoDS_Shape(s));
  return body;
}
const TopoDS_Shape& ShapeOf(const ZorCell* c) {
  if (void* s = c->GetShapeCache().Get()) return *static_cast<TopoDS_Shape*>(s);
  BRep_Builder b;
  if (const auto* v = dynamic_cast<const ZorVertex*>(c)) { TopoDS_Vertex t; b.MakeVertex(t, ToEngine(v->GetMathPoint()), 1e-7); c->GetShapeCache().Put(new TopoDS_Shape(t)); }
  else if (const auto* e = dynamic_cast<const ZorEdge*>(c)) {
    TopoDS_Edge t; const auto l = e->GetLimits(); const auto curve = EngineCurveOf(e->GetEdgeCurve());
    // The orientation tells whether the edge runs with its curve. The shape is built along the
    // curve, with the vertex at the low parameter forward and the other reversed; for -1 the
    // vertices are swapped here and the finished edge is turned round.
    short o; e->GetEdgeCurve(&o);
    if (!curve.IsNull()) b.MakeEdge(t, curve, 1e-7); else b.MakeEdge(t);
    for (const auto& m : e->GetEdgeCurve()->GetMembers()) if (auto* p = dynamic_cast<ZorPCurve*>(m.Curve)) b.UpdateEdge(t, EnginePCurveOf(p), EngineSurfaceOf(p->GetSurface()), TopLoc_Location(), 1e-7);
    b.Add(t, ShapeOf(o == 1 ? e->GetStartVertex() : e->GetEndVertex()).Oriented(TopAbs_FORWARD)); b.Add(t, ShapeOf(o == 1 ? e->GetEndVertex() : e->GetStartVertex()).Oriented(TopAbs_REVERSED));
    b.Range(t, l.GetLow().GetValue(), l.GetHigh().GetValue());
    // Without a curve in space, one is computed from the parameter curves, so these and the range
    // have to be set first.
    if (curve.IsNull()) BRepLib::BuildCurve3d(t);
    if (o == -1) t.Reverse();
    c->GetShapeCache().Put(new TopoDS_Shape(t));
  } else if (const auto* f = dynamic_cast<const ZorFace*>(c)) {
    TopoDS_Face t; b.MakeFace(t, EngineSurfaceOf(f->GetSurface()), 1e-7);
    for (ZorDomain* l : f->GetOwnDomains()) b.Add(t, ShapeOf(l));
    c->GetShapeCache().Put(new TopoDS_Shape(t));
  }
  return *static_cast<TopoDS_Shape*>(c->GetShapeCache().Get());
}
TopoDS_Shape ShapeOf(const ZorDomain* d) {
  BRep_Builder b;
  // Reversing flips the orientation that the cached shape has, on a copy, so the cache itself is
  // not changed.
  if (d->GetDimension() == 1) { TopoDS_Wire w; b.MakeWire(w); for (const auto& e : d->GetEntries()) { TopoDS_Shape s = ShapeOf(e.Cell); if (e.Orientation == -1) s.Reverse(); b.Add(w, s); } return w; }
  if (d->GetDimension() == 2) { TopoDS_Shell w; b.MakeShell(w); for (const auto& e : d->GetEntries()) { TopoDS_Shape s = ShapeOf(e.Cell); if (e.Orientation == 1) s.Reverse(); b.Add(w, s); } return w; }
  TopoDS_Compound w; b.MakeCompound(w); for (const auto& e : d->GetEntries()) b.Add(w, ShapeOf(e.Cell)); return w;
}
const TopoDS_Shape& ShapeOf(const ZorBody* x) {
  // Built at the first request and then reused, so later requests cost nothing.
  if (!x->GetShapeCache().Get()) { BRep_Builder b; TopoDS_Compound w; b.MakeCompound(w); for (int i = 1; i <= x->GetNumberOfDomains(); i++) b.Add(w, ShapeOf(x->GetDomain(i))); x->GetShapeCache().Put(new TopoDS_Shape(w)); }
  return *static_cast<TopoDS_Shape*>(x->GetShapeCache().Get());
}
TopoDS_Shape ZorGetShapeOfBody(const ZorBody* b) { return ShapeOf(b); }

void ZorEngineShape::Forget() { delete static_cast<TopoDS_Shape*>(_Shape); _Shape = nullptr; }
// The first shape stays and a later one is deleted, so callers must go on with the returned
// pointer. The pointer already held must not be put again, as it would be deleted while still in
// use.
void* ZorEngineShape::Put(void* s) { if (!_Shape) _Shape = s; else delete static_cast<TopoDS_Shape*>(s); return _Shape; }
