/*
 * Brings a shape into the engine as a body and ties its cells to what they came from. New edges
 * made from a face are attached to its surface where they really lie on it, and the journal, if
 * given, learns the origins of faces, edges and vertices. FindFaceOf goes the other way, from a
 * shape to the face of a body.
 */
#include "round/NewCells.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <TopoDS.hxx>
#include <algorithm>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeImport.h"

namespace {

// If it does.
void LieOn(ZorEdge* ioEdge, const ZorFace* iFace) {
  ZorSurface* const surface = iFace->GetSurface();
  ZorEdgeCurve* const curve = ioEdge->GetEdgeCurve();
  ZorPCurve* onSurface = curve->GetPCurve(surface);
  // A curve that already exists on this surface is reused; otherwise one is taken from the shape
  // and checked before it is added.
  if (!onSurface) {
    const TopoDS_Edge& edge = TopoDS::Edge(ShapeOf(ioEdge));
    const Handle(Geom_Surface) under = EngineSurfaceOf(surface);
    double low = 0, high = 0;
    const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(edge, under, TopLoc_Location(), low, high);
    if (trace.IsNull()) return;
    for (const double ratio : {0.2, 0.5, 0.8}) {  // planes get the shadow of any edge
      const double param = low + ratio * (high - low);
      const gp_Pnt2d place = trace->Value(param);
      const gp_Pnt point = BRepAdaptor_Curve(edge).Value(param);
      // Three inner points have to agree in space, within twice the edge's tolerance and a small
      // constant: 2.1e-5 for a tolerance of 1e-5. One that doesn't leaves the edge as it was.
      if (under->Value(place.X(), place.Y()).Distance(point) > 1e-6 + 2 * BRep_Tool::Tolerance(edge)) return;
    }
    onSurface = ioEdge->GetFactory()->CreateEnginePCurve(MakeEngineRef(trace), surface, {low, high});
    curve->AddMember({onSurface, onSurface->GetLimits(), 1});
  }
  ioEdge->AddSupport(iFace, 1, onSurface);
}

}  // namespace

ZorBody* ImportNewCells(ZorGeoFactory* iFactory, const TopoDS_Shape& iShape, const std::vector<CellOrigin>& iOrigins,
                        ZorQelJournalList* ioJournal) {
  ZorShapeImport import(iFactory);
  ZorBody* const body = import.ImportBody(iShape);
  import.Keep();
  std::unordered_map<const ZorCell*, ZorListPtr<ZorGeometry>> originsOf;
  for (const CellOrigin& origin : iOrigins) {
    ZorCell* const cell = import.Find(origin.Image);
    if (!cell) continue;
    for (ZorCell* each : origin.Origins) {
      if (!each) continue;
      // Several records may name the same image, so origins are gathered here without duplicates
      // and reported once at the end.
      if (originsOf[cell].Locate(each) == 0) originsOf[cell].Append(each);
      const auto* const face = dynamic_cast<const ZorFace*>(each);
      if (auto* const edge = dynamic_cast<ZorEdge*>(cell); edge && face) LieOn(edge, face);
    }
  }
  if (!ioJournal) return body;
  // Needed for the journal alone, and before the reports, which read these lists. Adding a vertex
  // to the map while an edge's list is walked is fine: references into an unordered_map outlive a
  // rehash.
  for (ZorVertex* vertex : body->GetCells<ZorVertex>())  // from what the edges that end there are made of
    for (const ZorEdge* edge : vertex->GetEdges())
      for (ZorGeometry* origin : originsOf[edge])
        if (originsOf[vertex].Locate(origin) == 0) originsOf[vertex].Append(origin);
  // Faces come first, then edges, then vertices. A cell without a known origin is reported with an
  // empty list.
  for (const int dimension : {2, 1, 0})
    for (ZorCell* cell : body->GetCells(dimension)) ioJournal->ReportCreation(originsOf[cell], cell);
  return body;
}

ZorFace* FindFaceOf(const ZorBody* iBody, const TopoDS_Shape& iShape) {
  using Faces = NCollection_DataMap<TopoDS_Shape, ZorFace*, TopTools_ShapeMapHasher>;
  // Many ask for one body after another: each thread keeps the last one's, as it stood.
  thread_local std::pair<std::uint64_t, Faces> last;
  // The change mark alone decides whether the map still fits, so another body or a changed one
  // rebuilds it. A shape that isn't a face of the body gives null.
  if (last.first != iBody->GetChangeMark()) {
    last.second.Clear();
    for (ZorFace* face : iBody->GetCells<ZorFace>()) last.second.Bind(ShapeOf(face), face);
    last.first = iBody->GetChangeMark();
  }
  ZorFace* const* const face = last.second.Seek(iShape);
  return face ? *face : nullptr;
}
