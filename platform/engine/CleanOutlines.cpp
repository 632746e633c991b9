/*
 * Repairs faces whose outlines touch or run back on themselves. Edges with almost no length are
 * dropped and their ends drawn together, edges of a face that run together become one, and faces
 * with slits are built anew from their other edges. Each step works on the result of the one
 * before and gathers its changes in a reshape context, which applies them to the whole shape, so
 * that neighbouring faces get the same new cells. The steps that drop edges or close slits give
 * back the shape they were handed when their result fails a final check.
 */
#include "engine/CleanOutlines.h"

#include <BOPAlgo_BuilderFace.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepLib.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <ElCLib.hxx>
#include <Extrema_ExtPC.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <Precision.hxx>
#include <ShapeBuild_ReShape.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>

#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"

namespace {

// The edges of a face's outlines, each as often as it stands there.
std::vector<TopoDS_Edge> OutlineOf(const TopoDS_Face& iFace) {
  std::vector<TopoDS_Edge> outline;
  for (TopoDS_Iterator wire(iFace); wire.More(); wire.Next()) {
    // A face may also hold vertices directly, beside its wires.
    if (wire.Value().ShapeType() != TopAbs_WIRE) continue;
    for (TopoDS_Iterator edge(wire.Value()); edge.More(); edge.Next()) outline.push_back(TopoDS::Edge(edge.Value()));
  }
  return outline;
}

using Ends = std::pair<const void*, const void*>;
// The two vertices are put in order of their addresses, so an edge from A to B and one from B to A
// give equal pairs. Orientation and location are not looked at.
Ends EndsOf(const TopoDS_Edge& iEdge) {
  const TopoDS_Vertex first = TopExp::FirstVertex(iEdge), last = TopExp::LastVertex(iEdge);
  return std::minmax<const void*>(first.TShape().get(), last.TShape().get());
}

// An edge in the place of two that run together. In the faces that knew only the second its curve there is taken on.
TopoDS_Edge JoinEdges(const TopoDS_Edge& iOne, const TopoDS_Edge& iOther, const TopTools_ListOfShape& iFacesOfOther) {
  const BRep_Builder builder;
  // The empty copy keeps the curves and the tolerance but has no vertices, so these are added
  // again. Working on a copy leaves the original edge as it is for the context to replace.
  TopoDS_Edge joined = TopoDS::Edge(iOne.EmptyCopied().Oriented(TopAbs_FORWARD));
  for (TopoDS_Iterator vertex(iOne.Oriented(TopAbs_FORWARD)); vertex.More(); vertex.Next()) builder.Add(joined, vertex.Value());
  // The direction is read from the first vertices, which only works for edges with two different
  // ends. The caller leaves out closed ones.
  const bool runAlike = TopExp::FirstVertex(iOne).IsSame(TopExp::FirstVertex(iOther));
  const double tolerance = std::max(BRep_Tool::Tolerance(iOne), BRep_Tool::Tolerance(iOther));
  for (const TopoDS_Shape& shape : iFacesOfOther) {
    const TopoDS_Face& face = TopoDS::Face(shape);
    double from = 0, to = 0;
    // The face knows the first edge too, and the curve that it has there stays.
    if (!BRep_Tool::CurveOnSurface(joined, face, from, to).IsNull()) continue;
    Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(iOther, face, from, to);
    if (curve.IsNull()) continue;
    if (!runAlike) {
      // Both ends are converted on the curve as it was, before it is turned. On a line, the range
      // 1 to 4 becomes -4 to -1.
      const double first = curve->ReversedParameter(to);
      to = curve->ReversedParameter(from);
      from = first;
      curve = curve->Reversed();
    }
    builder.UpdateEdge(joined, curve, face, tolerance);
    builder.Range(joined, face, from, to);
    // The curve comes from another edge, so neither its range nor its parameters need match those
    // of the joined one. Without clearing these marks the two calls after the loop would take the
    // edge as already in order.
    builder.SameRange(joined, false);
    builder.SameParameter(joined, false);
  }
  BRepLib::SameRange(joined, Precision::PConfusion() / 1000);  // it takes ranges for equal that differ by less
  BRepLib::SameParameter(joined, tolerance);
  return joined;
}

// Edges of one face that run together become one, in all faces.
TopoDS_Shape JoinEdgesThatRunTogether(const TopoDS_Shape& iShape) {
  const Handle(ShapeBuild_ReShape) context = new ShapeBuild_ReShape;
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  for (const TopoDS_Face& face : FacesIn(iShape)) {
    std::vector<std::pair<Ends, TopoDS_Edge>> edges;
    // Degenerated edges have no curve in space to compare. The orientations after REVERSED are
    // INTERNAL and EXTERNAL, which don't bound the face.
    for (const TopoDS_Edge& edge : OutlineOf(face))
      if (!BRep_Tool::Degenerated(edge) && edge.Orientation() <= TopAbs_REVERSED)
        edges.emplace_back(EndsOf(edge), TopoDS::Edge(edge.Oriented(TopAbs_FORWARD)));
    // Brings edges with the same ends next to each other, so the loop need only compare
    // neighbours.
    std::ranges::stable_sort(edges, {}, &std::pair<Ends, TopoDS_Edge>::first);
    for (std::size_t i = 1; i < edges.size(); i++) {
      const TopoDS_Edge &one = edges[i - 1].second, &other = edges[i].second;
      // Left out are edges with different ends, closed edges, whose direction the vertices can't
      // tell, and an edge that stands twice in the outline, as seams and slits do.
      if (edges[i - 1].first != edges[i].first || edges[i].first.first == edges[i].first.second || one.IsSame(other)) continue;
      // An edge that has been replaced already, perhaps by way of a neighbouring face, isn't
      // joined a second time. The costlier comparison of the curves comes last.
      if (context->IsRecorded(one) || context->IsRecorded(other) || !RunTogether(one, other)) continue;
      // Filled at the first pair that is joined, and thus also the sign that something has
      // changed: while it is empty the shape is returned as it came.
      if (faces.IsEmpty()) TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, faces);
      const TopoDS_Edge joined = JoinEdges(one, other, faces.FindFromKey(other));
      const bool runAlike = TopExp::FirstVertex(one).IsSame(TopExp::FirstVertex(other));
      context->Replace(one, joined);
      // Where the second edge ran the other way, the joined one takes its place reversed, so the
      // outlines that used it keep their direction.
      context->Replace(other, joined.Oriented(runAlike ? TopAbs_FORWARD : TopAbs_REVERSED));
    }
  }
  return faces.IsEmpty() ? iShape : context->Apply(iShape);
}

// A seam has two curves in the parameters of its face, a period apart; along a slit both are the same.
bool IsSlit(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace) {
  // For an edge that a face has twice, the orientation selects which of its two curves is
  // returned.
  const auto middle = [&](TopAbs_Orientation iSense) {
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(iEdge.Oriented(iSense)), iFace, from, to);
    return curve.IsNull() ? gp_Pnt2d() : curve->Value((from + to) / 2);
  };
  const gp_Pnt2d one = middle(TopAbs_FORWARD), other = middle(TopAbs_REVERSED);
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  double lowU = 0, highU = 0, lowV = 0, highV = 0;
  surface->Bounds(lowU, highU, lowV, highV);
  // Far less than a period, far more than two curves of one line differ.
  constexpr double share = 0.1;
  // Around a cylinder the period is about 6.28, so the limit in U is 0.628: the two curves of a
  // seam are 6.28 apart and fail, those of a slit nearly coincide and pass. V has practically no
  // bounds there and doesn't decide.
  return std::abs(one.X() - other.X()) < share * (highU - lowU) && std::abs(one.Y() - other.Y()) < share * (highV - lowV);
}

std::vector<TopoDS_Edge> FindSlits(const TopoDS_Face& iFace) {
  std::vector<const void*> met;
  const std::vector<TopoDS_Edge> outline = OutlineOf(iFace);
  for (const TopoDS_Edge& edge : outline) met.push_back(edge.TShape().get());
  std::ranges::sort(met);
  std::vector<TopoDS_Edge> slits;
  // Without an edge that stands twice there can be no slit, which settles most plain faces before
  // any curve is looked at.
  if (std::ranges::adjacent_find(met) == met.end()) return slits;
  // Of the two uses only the forward one is taken, so each slit is listed once.
  for (const TopoDS_Edge& edge : outline)
    if (std::ranges::count(met, edge.TShape().get()) == 2 && edge.Orientation() == TopAbs_FORWARD &&
        !BRep_Tool::Degenerated(edge) && IsSlit(edge, iFace))
      slits.push_back(edge);
  return slits;
}

// A slit may run over the seam, so that what it leads to lies in the next period. Without the slit it has to come back.
TopoDS_Edge BringIntoPeriod(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, ShapeBuild_ReShape& ioContext) {
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  double from = 0, to = 0, lowU = 0, highU = 0, lowV = 0, highV = 0;
  const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(iEdge, iFace, from, to);
  // An edge with two curves on the face is a seam and lies rightly at both ends of the period.
  if (curve.IsNull() || BRep_Tool::IsClosed(iEdge, iFace)) return iEdge;
  surface->Bounds(lowU, highU, lowV, highV);
  const gp_Pnt2d middle = curve->Value((from + to) / 2);
  // The middle of the curve decides for the whole of it. With U from 0 to 6.283 and a middle at 7,
  // the place within the period is 0.717, so the curve moves back by 6.283. A direction without a
  // period isn't moved.
  const gp_Vec2d back(surface->IsUPeriodic() ? ElCLib::InPeriod(middle.X(), lowU, highU) - middle.X() : 0,
                      surface->IsVPeriodic() ? ElCLib::InPeriod(middle.Y(), lowV, highV) - middle.Y() : 0);
  if (back.Magnitude() < Precision::PConfusion()) return iEdge;
  const TopoDS_Edge forward = TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD));
  // The moved curve goes on a copy, as the edge itself still belongs to the shape that is returned
  // if closing fails.
  TopoDS_Edge moved = TopoDS::Edge(forward.EmptyCopied());
  for (TopoDS_Iterator vertex(forward); vertex.More(); vertex.Next()) BRep_Builder().Add(moved, vertex.Value());
  BRep_Builder().UpdateEdge(moved, Handle(Geom2d_Curve)::DownCast(curve->Translated(back)), iFace, BRep_Tool::Tolerance(iEdge));
  // The context learns of the copy too, so that the neighbouring face, which isn't built anew,
  // shares it.
  ioContext.Replace(forward, moved);
  return TopoDS::Edge(moved.Oriented(iEdge.Orientation()));
}

// Whether the edge between two faces goes on from both of its ends.
bool IsPieceOfLongerEdge(const TopoDS_Edge& iEdge, const std::vector<TopoDS_Edge>& iOutline,
                         const TopTools_IndexedDataMapOfShapeListOfShape& iFaces) {
  // Another edge at this end has to lie between the same two faces. The count of two relies on a
  // map that lists a face once for each edge, even where the edge stands twice in it.
  const auto goesOnFrom = [&](const TopoDS_Vertex& iEnd) {
    return std::ranges::any_of(iOutline, [&](const TopoDS_Edge& iOther) {
      if (iOther.IsSame(iEdge)) return false;
      const TopTools_ListOfShape &own = iFaces.FindFromKey(iEdge), &others = iFaces.FindFromKey(iOther);
      return (TopExp::FirstVertex(iOther).IsSame(iEnd) || TopExp::LastVertex(iOther).IsSame(iEnd)) && own.Extent() == 2 &&
             others.Extent() == 2 && others.Contains(own.First()) && others.Contains(own.Last());
    });
  };
  return goesOnFrom(TopExp::FirstVertex(iEdge)) && goesOnFrom(TopExp::LastVertex(iEdge));
}

// Closed faces can't be cut beside such edges. Where a face has two between the same ends, two of its outlines touch: they would
// be taken for a single one with a slit. A narrow notch has one alone, and needs it, unless a longer edge goes on beside it.
std::vector<TopoDS_Edge> FindNeedlessEdges(const TopoDS_Face& iFace, const TopTools_IndexedDataMapOfShapeListOfShape& iFaces) {
  const std::vector<TopoDS_Edge> edges = EdgesIn(iFace);
  std::vector<TopoDS_Edge> needless = edges;
  std::erase_if(needless, [](const TopoDS_Edge& iEdge) { return !HasNoLength(iEdge); });
  // On a face with a seam all short edges are needless; the finer choice below is for faces
  // without one.
  if (needless.empty() ||
      std::ranges::any_of(edges, [&](const TopoDS_Edge& iEdge) { return BRepTools::IsReallyClosed(iEdge, iFace); }))
    return needless;
  // The pairs are counted in a copy, because the list itself is being rearranged while edges are
  // erased from it.
  const std::vector<TopoDS_Edge> all = needless;
  std::erase_if(needless, [&](const TopoDS_Edge& iEdge) {
    const bool isRing = TopExp::FirstVertex(iEdge).IsSame(TopExp::LastVertex(iEdge));
    // An edge stays in the shape when it has two different ends, no other short edge joins these,
    // and it isn't a piece of a longer edge.
    return !isRing && std::ranges::count(all, EndsOf(iEdge), EndsOf) < 2 && !IsPieceOfLongerEdge(iEdge, edges, iFaces);
  });
  return needless;
}

// Two outlines that meet almost in a point leave edges there that are no longer than the gaps between others. Their ends become
// one vertex.
TopoDS_Shape DropEdgesWithoutLength(const TopoDS_Shape& iShape) {
  if (std::ranges::none_of(EdgesIn(iShape), HasNoLength)) return iShape;
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndUniqueAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, faces);
  std::vector<TopoDS_Edge> dropped;
  for (const TopoDS_Face& face : FacesIn(iShape))
    for (const TopoDS_Edge& edge : FindNeedlessEdges(face, faces)) dropped.push_back(edge);
  if (dropped.empty()) return iShape;
  const Handle(ShapeBuild_ReShape) context = new ShapeBuild_ReShape;
  DrawTogether(dropped, *context);
  const TopoDS_Shape repaired = context->Apply(iShape);
  // Taking edges out must neither open nor close the shape, and the checker has to accept the
  // result. Otherwise the short edges stay.
  return HasFreeEdges(repaired) == HasFreeEdges(iShape) && BRepCheck_Analyzer(repaired).IsValid() ? repaired : iShape;
}

TopoDS_Shape CloseSlits(const TopoDS_Shape& iShape) {
  const TopoDS_Shape joined = JoinEdgesThatRunTogether(iShape);
  const Handle(ShapeBuild_ReShape) context = new ShapeBuild_ReShape;
  bool hasChanged = false;
  for (const TopoDS_Face& met : FacesIn(joined)) {
    // Turned forward, so that the edges have the orientation that the face itself gives them,
    // however it is used in the shape.
    const TopoDS_Face face = TopoDS::Face(met.Oriented(TopAbs_FORWARD));
    const std::vector<TopoDS_Edge> slits = FindSlits(face);
    if (slits.empty()) continue;
    TopTools_ListOfShape rest;
    for (const TopoDS_Edge& edge : OutlineOf(face))
      if (std::ranges::none_of(slits, [&](const TopoDS_Edge& iSlit) { return iSlit.IsSame(edge); }))
        rest.Append(BringIntoPeriod(edge, face, *context));
    hasChanged = true;
    // An outline of nothing but slits encloses no area, so the face goes altogether.
    if (rest.IsEmpty()) {
      context->Remove(face);
      continue;
    }
    // The builder finds the areas that the remaining edges bound. There may be several, where a
    // slit had linked two outlines, so they replace the face together in a compound.
    BOPAlgo_BuilderFace builder;
    builder.SetFace(face);
    builder.SetShapes(rest);
    builder.Perform(EngineProgress());
    // One face that can't be built gives up the whole step, the joined edges included.
    if (builder.HasErrors() || builder.Areas().IsEmpty()) return iShape;
    TopoDS_Compound pieces;
    BRep_Builder().MakeCompound(pieces);
    for (const TopoDS_Shape& piece : builder.Areas()) BRep_Builder().Add(pieces, piece);
    context->Replace(face, pieces);
  }
  if (!hasChanged) return joined;
  const TopoDS_Shape closed = context->Apply(joined);
  return HasFreeEdges(closed) == HasFreeEdges(iShape) ? closed : iShape;
}

}  // namespace

bool RunTogether(const TopoDS_Edge& iOne, const TopoDS_Edge& iOther) {
  const BRepAdaptor_Curve one(iOne), other(iOther);
  // The two tolerances add up, since each curve may stray by its own. Below 2e-7, twice the
  // engine's confusion, the limit doesn't go.
  const double limit = std::max(BRep_Tool::Tolerance(iOne) + BRep_Tool::Tolerance(iOther), 2 * Precision::Confusion());
  Extrema_ExtPC nearest;
  nearest.Initialize(other, other.FirstParameter(), other.LastParameter());
  // Three places between the ends are tried, the middle first. The ends are not looked at here;
  // JoinEdgesThatRunTogether has matched the vertices before it asks.
  for (const double ratio : {0.5, 0.25, 0.75}) {
    const gp_Pnt place = one.Value(one.FirstParameter() + ratio * (one.LastParameter() - one.FirstParameter()));
    nearest.Perform(place);
    if (!nearest.IsDone()) return false;
    // Only feet where the distance has an extremum are found. With none the value stays huge and
    // the edges count as apart.
    double least = RealLast();
    for (int i = 1; i <= nearest.NbExt(); i++) least = std::min(least, nearest.SquareDistance(i));
    if (least > limit * limit) return false;
  }
  return true;
}

bool HasNoLength(const TopoDS_Edge& iEdge) {
  // 100 times 1e-7, that is 1e-5.
  const double leastLength = 100 * Precision::Confusion();
  const TopoDS_Vertex first = TopExp::FirstVertex(iEdge), last = TopExp::LastVertex(iEdge);
  if (BRep_Tool::Degenerated(iEdge) || first.IsNull() || last.IsNull()) return false;
  const BRepAdaptor_Curve curve(iEdge);
  const gp_Pnt from = curve.Value(curve.FirstParameter()), to = curve.Value(curve.LastParameter());
  // The distance of the ends is cheap and rules out most edges. It isn't enough alone: a full
  // circle starts and ends in one point, so the length along the curve has to be small as well.
  return from.SquareDistance(to) <= leastLength * leastLength && GCPnts_AbscissaPoint::Length(curve) < leastLength;
}

void DrawTogether(const std::vector<TopoDS_Edge>& iEdges, ShapeBuild_ReShape& ioContext) {
  for (const TopoDS_Edge& edge : iEdges) {
    // The ends are asked of the context, as an earlier edge may have replaced them. With short
    // edges A-B and B-C, the first makes M out of A and B, and the second then joins M with C.
    const TopoDS_Shape ends[] = {ioContext.Apply(TopExp::FirstVertex(edge).Oriented(TopAbs_FORWARD)),
                                 ioContext.Apply(TopExp::LastVertex(edge).Oriented(TopAbs_FORWARD))};
    ioContext.Remove(edge);
    // A ring, or an edge whose ends earlier ones have drawn together, needs no new vertex.
    if (ends[0].IsSame(ends[1])) continue;
    const TopoDS_Vertex &first = TopoDS::Vertex(ends[0]), &last = TopoDS::Vertex(ends[1]);
    const gp_Pnt one = BRep_Tool::Pnt(first), other = BRep_Tool::Pnt(last);
    TopoDS_Vertex joined;
    // In the middle, with half the distance added to the larger tolerance, so the new vertex
    // covers both old ones. Ends 1e-5 apart with tolerances of 1e-7 give 5.1e-6.
    BRep_Builder().MakeVertex(joined, gp_Pnt((one.XYZ() + other.XYZ()) / 2),
                              std::max(BRep_Tool::Tolerance(first), BRep_Tool::Tolerance(last)) + one.Distance(other) / 2);
    for (const TopoDS_Shape& end : ends) ioContext.Replace(end, joined);
  }
}

void ExchangeImages(ShapeBuild_ReShape& ioContext, TopTools_DataMapOfShapeListOfShape& ioImages) {
  for (TopTools_DataMapOfShapeListOfShape::Iterator cell(ioImages); cell.More(); cell.Next()) {
    TopTools_ListOfShape images;
    // An image that the context has removed comes back null and is dropped, so a cell may be left
    // with an empty list.
    for (const TopoDS_Shape& image : cell.Value())
      if (const TopoDS_Shape now = ioContext.Apply(image); !now.IsNull()) images.Append(now);
    cell.ChangeValue() = images;
  }
}

// Short edges go first: once their ends are one vertex, edges that they kept apart have the same
// ends and can be recognised as running together.
TopoDS_Shape CleanOutlines(const TopoDS_Shape& iShape) { return CloseSlits(DropEdgesWithoutLength(iShape)); }
