/*
 * Builds engine shapes for cells, domains and bodies and keeps each in its owner's cache. ShapeOf
 * looks there first and otherwise calls a builder, which in turn asks ShapeOf for the cells on its
 * border, so neighbours share the same edges and vertices. Shapes of edges and faces follow their
 * curve or surface, even where the cell itself runs against it; SenseOfShape tells which, and
 * orientations are multiplied by it wherever a shape is put to use. Shapes already in a cache may
 * still change: edges widen their vertices, and faces add curves to their edges.
 */
#include <Adaptor3d_CurveOnSurface.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepLib.hxx>
#include <BRepLib_ValidateEdge.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAPI.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Precision.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <mutex>

#include "engine/ZorCellShape.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "topology/ZorBody.h"

// Shapes for cells that have none, from the cell graph alone.

namespace {

// Radians; what the engine's readers take for smooth.
constexpr double smoothEdgeAngle = 0.01;

TopAbs_Orientation ToOrientation(int iSign) { return iSign > 0 ? TopAbs_FORWARD : TopAbs_REVERSED; }

// The curves of an edge in the parameter plane of one surface: one, or two where the surface meets itself along the edge, that of
// the left side first.
struct SurfaceCurves {
  ZorSurface* Surface;
  std::vector<Handle(Geom2d_Curve)> Curves;
};

// Where a straight edge runs on a plane, with the parameters of the edge. Null for others.
Handle(Geom2d_Curve) FindLineOnPlane(const Handle(Geom_Curve) & iCurve, const ZorSurface* iSurface) {
  const Handle(Geom_Line) line = Handle(Geom_Line)::DownCast(iCurve);
  const Handle(Geom_Plane) plane = Handle(Geom_Plane)::DownCast(EngineSurfaceOf(iSurface));
  return line.IsNull() || plane.IsNull() ? Handle(Geom2d_Curve)() : GeomAPI::To2d(line, plane->Pln());
}

struct EdgeCurves {
  std::vector<SurfaceCurves> OnSurfaces;
  bool SharesParameters = true;  // all with the reference curve
};
// Gathers the curves on surfaces that belong to an edge curve and brings them to the edge's
// parameters. A curve is replaced only if its own parameters differ.
EdgeCurves CollectCurves(const ZorEdgeCurve* iEdgeCurve, const ZorCrvLimits& iLimits) {
  EdgeCurves found;
  ZorEdgeCurveIterator members(iEdgeCurve);
  members.SetLeafScan(1);
  while (ZorCurve* member = members.Next()) {
    const auto* const pCurve = dynamic_cast<const ZorPCurve*>(member);
    if (!pCurve) continue;
    // Gives the parameter at a ratio of the limits, on the reference curve and on the curve on the
    // surface.
    const auto convert = [&](double iRatio) {
      ZorCrvParam param;
      param.SetParam(iRatio, iLimits);
      return std::pair(param.GetValue(), iEdgeCurve->Convert(param, pCurve).GetValue());
    };
    const auto [low, from] = convert(0);
    // The middle is compared as well, since two curves may agree at both ends and still run
    // unevenly in between.
    const auto [middle, between] = convert(0.5);
    const auto [high, to] = convert(1);
    // Grows with the size of the parameters, as rounding does: limits of 0 and 99 allow 1e-7.
    const double tolerance = Precision::PConfusion() * (1 + std::abs(low) + std::abs(high));
    // Such a line has the edge's parameters from the start, so it needs no comparison.
    Handle(Geom2d_Curve) curve = FindLineOnPlane(EngineCurveOf(iEdgeCurve), pCurve->GetSurface());
    if (curve.IsNull()) {
      curve = EnginePCurveOf(pCurve);
      if (std::max({std::abs(low - from), std::abs(middle - between), std::abs(high - to)}) > tolerance) {
        curve = Reparametrise(curve, from, to, low, high);
        // Matching the ends doesn't make the parameters agree in between, so BuildEdge has the
        // engine even them out.
        found.SharesParameters = false;
      }
    }
    // A second curve on the same surface makes the edge a seam there. Further ones are dropped, as
    // the engine takes two at most.
    const auto known = std::ranges::find(found.OnSurfaces, pCurve->GetSurface(), &SurfaceCurves::Surface);
    if (known == found.OnSurfaces.end())
      found.OnSurfaces.push_back({pCurve->GetSurface(), {curve}});
    else if (known->Curves.size() < 2)
      known->Curves.push_back(curve);
  }
  return found;
}

void AddCurves(const TopoDS_Edge& ioEdge, const SurfaceCurves& iCurves) {
  const Handle(Geom_Surface) surface = EngineSurfaceOf(iCurves.Surface);
  // The zero leaves the edge's tolerance as it is; BuildEdge measures what is needed afterwards.
  if (iCurves.Curves.size() == 2)
    BRep_Builder().UpdateEdge(ioEdge, iCurves.Curves[0], iCurves.Curves[1], surface, TopLoc_Location(), 0);
  else
    BRep_Builder().UpdateEdge(ioEdge, iCurves.Curves[0], surface, TopLoc_Location(), 0);
}

// How far the curves on surfaces stray from the one in space.
double MeasureGap(const TopoDS_Edge& iEdge, const EdgeCurves& iCurves) {
  double low = 0, high = 0, gap = Precision::Confusion();
  // Runs at once and sets low and high, which the adaptors of the curves on surfaces need below.
  const Handle(Adaptor3d_Curve) inSpace = [&] {
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, low, high);
    return new GeomAdaptor_Curve(curve, low, high);
  }();
  for (const SurfaceCurves& onSurface : iCurves.OnSurfaces) {
    const Handle(Adaptor3d_Surface) surface = new GeomAdaptor_Surface(EngineSurfaceOf(onSurface.Surface));
    for (const Handle(Geom2d_Curve) & curve : onSurface.Curves) {
      const Handle(Adaptor2d_Curve2d) inPlane = new Geom2dAdaptor_Curve(curve, low, high);
      // True compares points at equal parameters, not each with the nearest on the other curve, as
      // the engine expects of an edge's curves.
      BRepLib_ValidateEdge check(inSpace, new Adaptor3d_CurveOnSurface(inPlane, surface), true);
      check.Process();
      // Raises the gap only if this curve strays farther, so the largest remains.
      check.UpdateTolerance(gap);
    }
  }
  return gap;
}

// Vertices are a little larger than what they bridge.
constexpr double gapSlack = 1.01;

// The tolerance reaches the end of each edge that meets here, by the curve in space: one that ends
// 2e-5 away makes it 2.02e-5. BuildEdge may widen it later.
TopoDS_Shape BuildVertex(const ZorVertex& iVertex) {
  const gp_Pnt point = ToEngine(iVertex.GetMathPoint());
  double gap = 0;
  // Both ends are looked at, since a closed edge has the same vertex twice.
  for (const ZorEdge* edge : iVertex.GetEdges())
    for (const auto& [end, param] :
         {std::pair(edge->GetStartVertex(), edge->GetStartParam()), {edge->GetEndVertex(), edge->GetEndParam()}})
      if (end == &iVertex) gap = std::max(gap, point.Distance(ToEngine(edge->GetEdgeCurve()->Eval(param).Point)));
  TopoDS_Vertex vertex;
  BRep_Builder().MakeVertex(vertex, point, std::max(Precision::Confusion(), gapSlack * gap));
  return vertex;
}

// Edges over which two faces go on smoothly carry a mark, which fillets and drafts rely on.
void MarkSmoothness(const ZorEdge& iEdge, const TopoDS_Edge& ioEdge) {
  struct Side {
    ZorSurface* Surface;
    int Sign;  // of the edge's shape in the loop of a face on that surface, seen forward
  };
  std::vector<Side> sides;
  // Only loops of faces count; other domains that hold the edge have no surface to compare.
  for (const ZorDomain* loop : iEdge.GetHolders())
    if (const auto* const face = dynamic_cast<const ZorFace*>(loop->GetOwner()))
      sides.push_back({face->GetSurface(), loop->GetOrientation(&iEdge) * SenseOfShape(&iEdge) * SenseOfShape(face)});
  BRep_Builder builder;
  for (std::size_t first = 0; first < sides.size(); first++)
    for (std::size_t second = first + 1; second < sides.size(); second++) {
      // Makeshift faces with nothing but this edge. The real ones can't be asked for: they would
      // want the shape of this edge, which isn't in the cache before BuildEdge returns, and so go
      // round without end.
      TopoDS_Face faces[2];
      for (const std::size_t side : {0, 1}) {
        const Side& here = sides[side == 0 ? first : second];
        TopoDS_Wire wire;  // tells which of two curves on one surface is meant
        builder.MakeWire(wire);
        builder.Add(wire, ioEdge.Oriented(ToOrientation(here.Sign)));
        builder.MakeFace(faces[side], EngineSurfaceOf(here.Surface), Precision::Confusion());
        builder.Add(faces[side], wire);
      }
      // Neighbours that look the same way run through the edge in opposite senses.
      if (sides[first].Sign == sides[second].Sign) faces[1].Reverse();
      const GeomAbs_Shape continuity = BRepLib::ContinuityOfFaces(ioEdge, faces[0], faces[1], smoothEdgeAngle);
      // Plain C0 is what the engine assumes without a mark. Where three faces meet, each of the
      // three pairs is judged by itself.
      if (continuity > GeomAbs_C0) builder.Continuity(ioEdge, faces[0], faces[1], continuity);
    }
}

// The shape runs along the edge curve, whichever way the edge itself goes. The order counts:
// curves, then their range, then equal parameters, then tolerances, and smoothness last, as it
// reads the finished edge.
TopoDS_Shape BuildEdge(const ZorEdge& iEdge) {
  short sense = 1;
  const ZorEdgeCurve* const edgeCurve = iEdge.GetEdgeCurve(&sense);
  const ZorCrvLimits limits = iEdge.GetLimits();
  const EdgeCurves curves = CollectCurves(edgeCurve, limits);
  const Handle(Geom_Curve) inSpace = EngineCurveOf(edgeCurve);

  BRep_Builder builder;
  TopoDS_Edge edge;
  if (inSpace.IsNull())
    builder.MakeEdge(edge);
  else
    builder.MakeEdge(edge, inSpace, Precision::Confusion());
  const ZorVertex* ends[] = {iEdge.GetStartVertex(), iEdge.GetEndVertex()};
  // An edge that runs against its curve starts at the high limit, while the shape's forward vertex
  // must be at the low one.
  if (sense == -1) std::swap(ends[0], ends[1]);
  for (const int end : {0, 1})
    if (ends[end]) builder.Add(edge, ShapeOf(ends[end]).Oriented(ToOrientation(end == 0 ? 1 : -1)));
  for (const SurfaceCurves& onSurface : curves.OnSurfaces) AddCurves(edge, onSurface);
  // The range is set on the curves that the edge has by now, so it must come after AddCurves.
  builder.Range(edge, limits.GetLow().GetValue(), limits.GetHigh().GetValue());

  // Without a curve in space one is made from those on surfaces, which takes their range.
  if (inSpace.IsNull()) BRepLib::BuildCurve3d(edge);
  if (!curves.SharesParameters) {
    // With the flag set, the engine would take the parameters as equal and do nothing.
    builder.SameParameter(edge, false);
    BRepLib::SameParameter(edge, Precision::Confusion());
  }
  const double tolerance = std::max(MeasureGap(edge, curves), BRep_Tool::Tolerance(edge));
  builder.UpdateEdge(edge, tolerance);
  const BRepAdaptor_Curve curve(edge);
  for (const int end : {0, 1}) {
    if (!ends[end]) continue;
    const TopoDS_Vertex& vertex = TopoDS::Vertex(ShapeOf(ends[end]));
    const gp_Pnt place = curve.Value(end == 0 ? curve.FirstParameter() : curve.LastParameter());
    // A vertex must be as wide as its edge and reach the edge's end: with an edge of 1e-6 and an
    // end 3e-6 away it needs 3.03e-6. This widens the cached vertex, and so its other edges see it
    // too.
    const double needed = std::max(tolerance, gapSlack * place.Distance(BRep_Tool::Pnt(vertex)));
    if (BRep_Tool::Tolerance(vertex) < needed) builder.UpdateVertex(vertex, needed);
  }
  MarkSmoothness(iEdge, edge);
  return edge;
}

// An edge in a loop as the engine wants it: the face's shape seen forward.
struct LoopEdge {
  const ZorEdge* Edge;
  int Sign;  // of the edge's shape in the loop
  gp_Pnt2d Start, End;
};

// The edge was there before this face and may not know its surface yet.
void CompleteCurves(const ZorEdge* iEdge, ZorSurface* iSurface) {
  static std::mutex mutex;                              // several readers may want shapes at once
  if (dynamic_cast<const ZorPlane*>(iSurface)) return;  // the engine makes curves on planes as it needs them
  // Taken before the lock, so that building an edge doesn't hold up others.
  const TopoDS_Edge edge = TopoDS::Edge(ShapeOf(iEdge));
  const std::lock_guard lock(mutex);
  double low = 0, high = 0;
  // Asked under the lock, as another thread may have added the curves meanwhile; adding them twice
  // would change the edge while others use it.
  if (!BRep_Tool::CurveOnSurface(edge, EngineSurfaceOf(iSurface), TopLoc_Location(), low, high).IsNull()) return;
  const EdgeCurves curves = CollectCurves(iEdge->GetEdgeCurve(), iEdge->GetLimits());
  for (const SurfaceCurves& onSurface : curves.OnSurfaces)
    if (onSurface.Surface == iSurface) AddCurves(edge, onSurface);
}

LoopEdge PlaceInLoop(const ZorEdge* iEdge, int iSign, const Handle(Geom_Surface) & iSurface) {
  double low = 0, high = 0;
  // The orientation matters on a seam, where the engine picks one of two curves by it.
  const TopoDS_Edge edge = TopoDS::Edge(ShapeOf(iEdge).Oriented(ToOrientation(iSign)));
  const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, iSurface, TopLoc_Location(), low, high);
  if (curve.IsNull()) throw Standard_Failure("an edge has no curve on the surface of its face");
  // Start and end follow the loop: with a range from 0 to 5 and a negative sign, the edge starts
  // at 5.
  return {iEdge, iSign, curve->Value(iSign > 0 ? low : high), curve->Value(iSign > 0 ? high : low)};
}

// Where a loop jumps in the parameter plane while it stands still in space, the surface has a pole. The engine wants an edge
// there.
TopoDS_Shape BuildPoleEdge(const LoopEdge& iBefore, const LoopEdge& iAfter, const Handle(Geom_Surface) & iSurface) {
  // The vertex where the loop leaves iBefore. Sign tells how the shape runs in the loop, and the
  // sense turns that into the way of the edge itself: two negatives make its end vertex.
  const ZorVertex* const pole =
      iBefore.Sign * SenseOfShape(iBefore.Edge) > 0 ? iBefore.Edge->GetEndVertex() : iBefore.Edge->GetStartVertex();
  const TopoDS_Vertex vertex = TopoDS::Vertex(ShapeOf(pole));
  const double tolerance = BRep_Tool::Tolerance(vertex), jump = iBefore.End.Distance(iAfter.Start);
  const GeomAdaptor_Surface surface(iSurface);
  // Jumps within about the vertex's own size are mere gaps between curves. The resolutions turn
  // that size into steps of the parameters.
  if (jump <= 2 * std::max(surface.UResolution(tolerance), surface.VResolution(tolerance))) return {};
  // Where a surface is narrow, lines that miss each other by their tolerance lie farther apart in its parameters. A pole is wide.
  constexpr double narrow = 1e-5;
  if (std::abs(iBefore.End.X() - iAfter.Start.X()) <= narrow * (surface.LastUParameter() - surface.FirstUParameter()) &&
      std::abs(iBefore.End.Y() - iAfter.Start.Y()) <= narrow * (surface.LastVParameter() - surface.FirstVParameter()))
    return {};
  // At a pole the whole way between the two places is one point in space, so its middle must lie
  // at the vertex. If it doesn't, the jump has another cause and gets no edge.
  const gp_XY middle = (iBefore.End.XY() + iAfter.Start.XY()) / 2;
  if (surface.Value(middle.X(), middle.Y()).Distance(BRep_Tool::Pnt(vertex)) > 2 * tolerance) return {};
  BRep_Builder builder;
  TopoDS_Edge edge;
  builder.MakeEdge(edge);
  // The line's direction has length one, so its parameters from 0 to the jump run from one place
  // to the other: at a sphere's pole, from (0, π/2) to (2π, π/2), they go from 0 to 6.28.
  builder.UpdateEdge(edge, new Geom2d_Line(iBefore.End, gp_Dir2d(gp_Vec2d(iBefore.End, iAfter.Start))), iSurface,
                     TopLoc_Location(), tolerance);
  // Tells the engine that there is no curve in space, only the one vertex at both ends.
  builder.Degenerated(edge, true);
  builder.Add(edge, vertex.Oriented(TopAbs_FORWARD));
  builder.Add(edge, vertex.Oriented(TopAbs_REVERSED));
  builder.Range(edge, 0, jump);
  return edge;
}

// The face always looks along its surface's normal. Where the cell looks the other way, its loops
// are turned round instead, and those who use the shape apply SenseOfShape.
TopoDS_Shape BuildFace(const ZorFace& iFace) {
  short sense = 1;
  ZorSurface* const surface = iFace.GetSurface(&sense);
  const Handle(Geom_Surface) engineSurface = EngineSurfaceOf(surface);
  BRep_Builder builder;
  TopoDS_Face face;
  builder.MakeFace(face, engineSurface, Precision::Confusion());
  for (const ZorDomain* loop : iFace.GetOwnDomains()) {
    std::vector<LoopEdge> edges;
    for (const ZorDomain::Entry& entry : loop->GetEntries()) {
      const auto* const edge = static_cast<const ZorEdge*>(entry.Cell.Get());
      CompleteCurves(edge, surface);
      // Three senses combine: how the loop takes the edge, how the edge runs on its curve and how
      // the face looks on its surface. With 1, -1 and -1 the shape goes forward.
      edges.push_back(PlaceInLoop(edge, entry.Orientation * SenseOfShape(edge) * sense, engineSurface));
    }
    // Turning the signs alone would leave the edges in the wrong order, and each end would be
    // compared with the wrong start below.
    if (sense == -1) std::ranges::reverse(edges);
    TopoDS_Wire wire;
    builder.MakeWire(wire);
    if (edges.size() == 2 && edges[0].Edge == edges[1].Edge) {  // there and back: a line inside the face
      builder.Add(wire, ShapeOf(edges[0].Edge).Oriented(TopAbs_INTERNAL));
      builder.Add(face, wire);
      continue;
    }
    for (std::size_t i = 0; i < edges.size(); i++) {
      builder.Add(wire, ShapeOf(edges[i].Edge).Oriented(ToOrientation(edges[i].Sign)));
      // The last edge is followed by the first, and a lone one by itself. A circle round a
      // cylinder thus jumps from 2π to 0, but the middle of that jump lies on the far side, so no
      // pole is made.
      const TopoDS_Shape pole = BuildPoleEdge(edges[i], edges[(i + 1) % edges.size()], engineSurface);
      if (!pole.IsNull()) builder.Add(wire, pole);
    }
    wire.Closed(true);
    builder.Add(face, wire);
  }
  for (const ZorUse<ZorVertex>& vertex : iFace.GetInnerVertices())
    builder.Add(face, ShapeOf(vertex.Get()).Oriented(TopAbs_INTERNAL));
  return face;
}

// Orientations are turned round here, as for a single face in BuildDomain, because the engine
// wants the faces of a solid to look outwards.
TopoDS_Shape BuildShell(const ZorDomain& iShell) {
  BRep_Builder builder;
  TopoDS_Shell shell;
  builder.MakeShell(shell);
  for (const ZorDomain::Entry& entry : iShell.GetEntries())
    builder.Add(shell, ShapeOf(entry.Cell).Oriented(ToOrientation(-entry.Orientation * SenseOfShape(entry.Cell))));
  // The flag isn't worked out by the builder. Readers of the shape rely on it to tell a closed
  // shell from an open one.
  shell.Closed(!HasFreeEdges(shell));
  return shell;
}

TopoDS_Shape BuildSolid(const ZorVolume& iVolume) {
  BRep_Builder builder;
  TopoDS_Solid solid;
  builder.MakeSolid(solid);
  // Not by ShapeOf, which gives a bare face for a domain of one face, such as a whole sphere,
  // while a solid must consist of shells.
  for (const ZorDomain* shell : iVolume.GetOwnDomains()) builder.Add(solid, BuildShell(*shell));
  return solid;
}

TopoDS_Shape BuildCell(const ZorCell& iCell) {
  switch (iCell.GetDimension()) {
    case 0:
      return BuildVertex(static_cast<const ZorVertex&>(iCell));
    case 1:
      return BuildEdge(static_cast<const ZorEdge&>(iCell));
    case 2:
      return BuildFace(static_cast<const ZorFace&>(iCell));
    default:
      return BuildSolid(static_cast<const ZorVolume&>(iCell));
  }
}

// Entries go in by their order in the domain, each turned as the domain takes it.
TopoDS_Shape BuildWire(const ZorDomain& iWire) {
  BRep_Builder builder;
  TopoDS_Wire wire;
  builder.MakeWire(wire);
  for (const ZorDomain::Entry& entry : iWire.GetEntries())
    builder.Add(wire, ShapeOf(entry.Cell).Oriented(ToOrientation(entry.Orientation * SenseOfShape(entry.Cell))));
  wire.Closed(BRep_Tool::IsClosed(wire));
  return wire;
}

template <class Shapes>
TopoDS_Shape Gather(const Shapes& iShapes) {
  BRep_Builder builder;
  TopoDS_Compound compound;
  builder.MakeCompound(compound);
  for (const TopoDS_Shape& shape : iShapes) builder.Add(compound, shape);
  return compound;
}

TopoDS_Shape BuildDomain(const ZorDomain& iDomain) {
  // A single cell stands for itself, without a wire or shell around it, turned as the domain takes
  // it.
  if (iDomain.GetNumberOfCells() == 1) {
    const ZorDomain::Entry& only = iDomain.GetEntries().front();
    const int outward = iDomain.GetDimension() == 2 ? -1 : 1;
    return ShapeOf(only.Cell).Oriented(ToOrientation(outward * only.Orientation * SenseOfShape(only.Cell)));
  }
  if (iDomain.GetDimension() == 1) return BuildWire(iDomain);
  if (iDomain.GetDimension() == 2) return BuildShell(iDomain);
  // Vertices and volumes have no container of their own kind here, so they go into a compound as
  // they are, without orientation.
  std::vector<TopoDS_Shape> shapes;
  for (const ZorDomain::Entry& entry : iDomain.GetEntries()) shapes.push_back(ShapeOf(entry.Cell));
  return Gather(shapes);
}

template <class Owner, class Build>
const TopoDS_Shape& FindOrBuild(const Owner* iOwner, const Build& iBuild) {
  ZorEngineShape& cache = iOwner->GetShapeCache();
  void* shape = cache.Get();
  // The shape enters the cache only once it is complete, so a builder must not ask, even
  // indirectly, for the shape of its own owner.
  if (!shape) CallEngine("shape of a cell", [&] { shape = cache.Put(new TopoDS_Shape(iBuild(*iOwner))); });
  return *static_cast<const TopoDS_Shape*>(shape);
}

}  // namespace

// Says whether a cell runs along its curve or surface, 1, or against it, -1. Vertices and volumes
// have neither and always give 1.
int SenseOfShape(const ZorCell* iCell) {
  short sense = 1;
  if (iCell->GetDimension() == 1) static_cast<const ZorEdge*>(iCell)->GetEdgeCurve(&sense);
  if (iCell->GetDimension() == 2) static_cast<const ZorFace*>(iCell)->GetSurface(&sense);
  return sense;
}

// Gives the copy a vertex shape in advance, so that ShapeOf finds it and BuildVertex, which sees
// only the edges' ends, doesn't choose a smaller tolerance. A tolerance of 2e-5 at scale 10
// becomes 2e-4.
void KeepTolerance(const ZorVertex* iOriginal, const ZorVertex* iCopy, double iScale) {
  const void* const shape = iOriginal->GetShapeCache().Get();
  // Without a shape the original has no tolerance to hand on, and building one just for that would
  // be wasted.
  if (!shape) return;
  const double tolerance = iScale * BRep_Tool::Tolerance(TopoDS::Vertex(*static_cast<const TopoDS_Shape*>(shape)));
  // BuildVertex gives at least this much anyway.
  if (tolerance <= Precision::Confusion()) return;
  TopoDS_Vertex vertex;
  BRep_Builder().MakeVertex(vertex, ToEngine(iCopy->GetMathPoint()), tolerance);
  iCopy->GetShapeCache().Put(new TopoDS_Shape(vertex));
}

const TopoDS_Shape& ShapeOf(const ZorCell* iCell) { return FindOrBuild(iCell, BuildCell); }
TopoDS_Shape ShapeOf(const ZorDomain* iDomain) { return FindOrBuild(iDomain, BuildDomain); }

const TopoDS_Shape& ShapeOf(const ZorBody* iBody) {
  return FindOrBuild(iBody, [](const ZorBody& body) {
    std::vector<TopoDS_Shape> shapes;
    for (int i = 1; i <= body.GetNumberOfDomains(); i++) shapes.push_back(ShapeOf(body.GetDomain(i)));
    // A body of one domain is that domain's shape, without a compound around it; one without
    // domains gives an empty compound.
    return shapes.size() == 1 ? shapes.front() : Gather(shapes);
  });
}
