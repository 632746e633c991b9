/*
 * Makes new versions of the faces that strips end on and puts them into the solid in its present
 * state. JoinCaps and ExtendCaps both go over the tips of the clusters' chains, collect old faces
 * with their replacements, and exchange them all at once at the end. Their result maps old cells
 * to new ones, where an empty list marks an edge that is gone. Joined faces need one more step
 * after the exchange, in which CoverGapsOfJoined widens tolerances and completes that map.
 */
#include "round/CapFaces.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <array>

#include "engine/ZorShapeParts.h"
#include "offset/MovedSheet.h"
#include "round/JoinedFaces.h"
#include "round/SkinExchange.h"

namespace {

// The greatest distance from a few places along an edge to a surface within its bounds.
double GapBetween(const TopoDS_Edge& iEdge, const Handle(Geom_Surface) & iSurface) {
  const BRepAdaptor_Curve curve(iEdge);
  ShapeAnalysis_Surface surface(iSurface);
  double gap = 0;
  for (const double ratio : {0.0, 0.5, 1.0}) {
    // The projection leaves its distance in Gap(), which is why the point that it returns isn't
    // used.
    surface.ValueOfUV(curve.Value((1 - ratio) * curve.FirstParameter() + ratio * curve.LastParameter()), 1e-7);
    gap = std::max(gap, surface.Gap());
  }
  return gap;
}

// A gap of 0.01 gives the edge a tolerance of 0.011 and its corners 0.0121, so that a corner
// always holds the end of its edge.
constexpr double Cover = 1.1;  // of a gap by an edge, and of that by its corners

// A corner that is as wide as such a gap may cover a whole edge, as of a step no higher than a hair: no file keeps that.
bool CoversEdges(const SharpSolid& iSolid, const TopoDS_Face& iJoined) {
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iJoined);
  return std::ranges::any_of(EdgesIn(iJoined), [&](const TopoDS_Edge& iEdge) {
    // The tolerance that CoverGapsOfJoined would give to the corners. If an edge at either end is
    // shorter than that, the faces have to stay apart.
    const double width = Cover * Cover * GapBetween(iEdge, surface);
    if (width <= BRep_Tool::Tolerance(iEdge)) return false;
    return std::ranges::any_of(std::array{TopExp::FirstVertex(iEdge), TopExp::LastVertex(iEdge)}, [&](const TopoDS_Vertex& iEnd) {
      return std::ranges::any_of(iSolid.EdgesAt(iSolid.FindVertex(iEnd)),
                                 [&](int iNext) { return iSolid.LengthOf(iNext) < width; });
    });
  });
}

// Faces that are nearly in one plane leave edges a little off it when they become one. Copies of these, with a tolerance that
// covers the gap, take their place; all cells that change with them get images.
void CoverGapsOfJoined(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Shape>& iJoined, TrimSewResult& ioResult) {
  BRep_Builder make;
  BRepTools_ReShape exchange;
  TopTools_DataMapOfShapeReal gaps;
  for (const TopoDS_Shape& face : iJoined)
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
      // Without its orientation, so that the edge is the same key from either side.
      const TopoDS_Shape edge = edges.Current().Oriented(TopAbs_FORWARD);
      const double gap = Cover * GapBetween(TopoDS::Edge(edge), BRep_Tool::Surface(TopoDS::Face(face)));
      if (gap <= BRep_Tool::Tolerance(TopoDS::Edge(edge)) || !gaps.Bind(edge, gap)) continue;
      for (TopoDS_Iterator end(edge); end.More(); end.Next()) {
        const TopoDS_Vertex vertex = TopoDS::Vertex(end.Value().Oriented(TopAbs_FORWARD));
        // A copy takes the greater tolerance, as the solid from before still uses the old vertex.
        // Where several edges meet there they share one copy, which keeps the greatest value.
        if (!exchange.IsRecorded(vertex)) exchange.Replace(vertex, vertex.EmptyCopied());
        make.UpdateVertex(TopoDS::Vertex(exchange.Value(vertex)), Cover * gap);
      }
    }
  if (gaps.IsEmpty()) return;
  // Exchanging the vertices rebuilds the edges and faces that hold them. Only from here on does
  // exchange.Value() give an edge's new version, so the edges get their tolerance after this.
  ioResult.Shape = exchange.Apply(ioResult.Shape);
  for (TopTools_DataMapOfShapeReal::Iterator edge(gaps); edge.More(); edge.Next())
    make.UpdateEdge(TopoDS::Edge(exchange.Value(edge.Key())), edge.Value());
  // The images recorded by the join still name cells from before this exchange.
  for (TopTools_DataMapOfShapeListOfShape::Iterator cell(ioResult.Images); cell.More(); cell.Next())
    for (TopoDS_Shape& image : cell.ChangeValue()) image = exchange.Value(image);
  TopTools_IndexedMapOfShape old;
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE}) TopExp::MapShapes(iSolid, kind, old);
  // Neighbours of the joined faces changed too, merely through their corners. Cells with an entry
  // are passed over, among them the edges that vanished, whose empty lists have to stay empty.
  for (int i = 1; i <= old.Extent(); ++i) {
    const TopoDS_Shape &cell = old(i), image = exchange.Value(cell);
    if (ioResult.Images.IsBound(cell) || image.IsSame(cell)) continue;
    ioResult.Images.Bind(cell, {});
    ioResult.Images.ChangeFind(cell).Append(image);
  }
}

// The same face on a surface that holds its own one.
TopoDS_Face PutOn(const Handle(Geom_Surface) & iSurface, const TopoDS_Face& iFace) {
  // Keeps the edges themselves, so that the faces beside stay connected, and gives each a trace on
  // the new surface. The old trace serves again, which needs a surface with the same parameters
  // wherever the old one was.
  BRep_Builder make;
  TopoDS_Face face;
  make.MakeFace(face, iSurface, BRep_Tool::Tolerance(iFace));
  for (TopExp_Explorer part(iFace, TopAbs_EDGE); part.More(); part.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(part.Current());
    double from, to;
    // A seam has two traces on one face, and a single one is carried over here. The null face
    // tells the caller to leave the old one in place.
    if (BRep_Tool::IsClosed(edge, iFace)) return {};
    const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(edge, iFace, from, to);
    make.UpdateEdge(edge, trace, iSurface, {}, BRep_Tool::Tolerance(edge));
    make.Range(edge, iSurface, {}, from, to);  // at a pole no curve in space tells it
  }
  for (TopoDS_Iterator wire(iFace.Oriented(TopAbs_FORWARD)); wire.More(); wire.Next()) make.Add(face, wire.Value());
  return face;
}

}  // namespace

// The result has neither shape nor images when no pair of faces was joined.
TrimSewResult JoinCaps(const RoundingView& iView, const std::vector<StripCluster>& iClusters) {
  TopTools_DataMapOfShapeShape joined;  // null for those that went into others
  TrimSewResult result;
  const auto join = [&](int iEdge) {
    const std::vector<int>& borders = iView.Solid.Net().BordersOf(iEdge);
    // Only a smooth edge between two sides can vanish; a sharp one still bounds both faces.
    if (borders.size() != 2 || !iView.Solid.Net().IsSmooth(borders[0])) return;
    const int first = iView.Solid.Net().GetBorder(borders[0]).Face, second = iView.Solid.Net().GetBorder(borders[1]).Face;
    const TopoDS_Face &kept = iView.Solid.Net().GetFace(first).Face, &gone = iView.Solid.Net().GetFace(second).Face;
    // A face takes part in one join at most, as its entry would otherwise name a face that has
    // itself been replaced.
    if (first == second || joined.IsBound(kept) || joined.IsBound(gone)) return;
    const TopoDS_Face face = JoinPlanarFaces(iView.Solid.Net(), first, second);
    if (face.IsNull() || CoversEdges(iView.Solid, face)) return;
    joined.Bind(kept, face);
    // Tells the exchange to drop this face, while its image below still leads to the joined one.
    joined.Bind(gone, TopoDS_Shape());
    for (const TopoDS_Face& old : {kept, gone}) {
      result.Images.Bind(old, {});
      result.Images.ChangeFind(old).Append(face);
    }
    // The two faces may touch along several edges, and all of these vanish with the join, not just
    // the one that led here.
    for (const int border : iView.Solid.Net().GetFace(first).Borders)
      if (const int mate = iView.Solid.Net().GetBorder(border).Mate;
          mate >= 0 && iView.Solid.Net().GetBorder(mate).Face == second)
        result.Images.Bind(iView.Solid.Net().GetEdge(iView.Solid.Net().GetBorder(border).Edge), {});
  };
  for (const StripCluster& cluster : iClusters)
    for (const int chain : cluster.Chains)
      for (const StripTip& tip : iView.Plan.Chains[chain].Tips) {
        // A tip counts only if at least one edge at its vertex has a kind whose product with the
        // chain's sign is positive.
        if (tip.Edge < 0 || tip.How != StripFinish::Cap || std::ranges::none_of(iView.Solid.EdgesAt(tip.Vertex), [&](int iEdge) {
              return iView.Solid.Net().KindOf(iEdge) * iView.Plan.Chains[chain].Of.Sign > 0;
            }))
          continue;
        const std::vector<int> caps = iView.Solid.FindCaps(tip.Vertex, tip.Edge);
        // Both sides of the edge have to be caps of this tip, so faces beside the strip's own edge
        // aren't drawn in unless they are caps too.
        for (const int edge : iView.Solid.EdgesAt(tip.Vertex))
          if (std::ranges::all_of(iView.Solid.Net().BordersOf(edge), [&](int iBorder) {
                return std::ranges::find(caps, iView.Solid.Net().GetBorder(iBorder).Face) != caps.end();
              }))
            join(edge);
      }
  if (joined.IsEmpty()) return {};
  result.Shape = ExchangeFaces(iView.Progress.Shape, joined);
  std::vector<TopoDS_Shape> faces;
  for (TopTools_DataMapOfShapeShape::Iterator face(joined); face.More(); face.Next())
    if (!face.Value().IsNull()) faces.push_back(face.Value());
  // Works on the exchanged shape and extends the images, so it has to follow both.
  CoverGapsOfJoined(iView.Progress.Shape, faces, result);
  return result;
}

TrimSewResult ExtendCaps(const RoundingView& iView, const std::vector<StripCluster>& iClusters) {
  TopTools_DataMapOfShapeShape extended;
  TrimSewResult result;
  for (const StripCluster& cluster : iClusters)
    for (const int index : cluster.Chains)
      for (const StripTip& tip : iView.Plan.Chains[index].Tips) {
        // Planes and other surfaces that aren't free-form are left alone here.
        if (tip.Edge < 0 || tip.How != StripFinish::Cap || tip.Cap < 0 || !iView.Solid.IsFreeForm(tip.Cap)) continue;
        const double radius = iView.Plan.Chains[index].Radius;
        const TopoDS_Face& old = iView.Solid.Net().GetFace(tip.Cap).Face;
        const Handle(Geom_Surface) surface = BRep_Tool::Surface(old);
        const double gap = GapBetween(tip.End.Edge, surface);
        // Below a thousandth of the radius the strip's end counts as lying on the surface. A face
        // that was extended for one tip isn't extended again for another.
        if (gap < 1e-3 * radius || extended.IsBound(old)) continue;
        // Longer than the gap by half of it and a radius: a gap of 2 with a radius of 5 asks for
        // 8.
        const Handle(Geom_Surface) longer = ExtendSurface(surface, 1.5 * gap + radius);
        // The longer surface has to close at least nine tenths of the gap, so a gap of 2 may leave
        // 0.2. Otherwise the face stays as it was.
        if (longer == surface || GapBetween(tip.End.Edge, longer) > 0.1 * gap) continue;
        const TopoDS_Face face = PutOn(longer, old);
        if (face.IsNull()) continue;
        extended.Bind(old, face);
        result.Images.Bind(old, {});
        result.Images.ChangeFind(old).Append(face);
      }
  if (extended.IsEmpty()) return {};
  result.Shape = ExchangeFaces(iView.Progress.Shape, extended);
  return result;
}
