/*
 * Exchanges edges and faces of a solid for others, while parts that hold nothing exchanged stay
 * the same shapes. The public functions fill a map from an old edge or face to the list that takes
 * its place, where an empty list takes it out. ExchangeEdges then rebuilds what lies above and
 * enters the faces that it had to copy in the same map, so Images tells of both kinds.
 * DivideTouchingEdges only looks for places and leaves the cutting to DivideEdges. That gives each
 * of two touching edges a vertex of its own, which JoinTouchingVertices can make one afterwards.
 */
#include "round/DividedEdges.h"

#include <BOPAlgo_BuilderFace.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Extrema_ExtPC.hxx>
#include <Precision.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>

#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"

namespace {

// A piece of an edge, on the same curves.
TopoDS_Edge MakePieceOfEdge(const TopoDS_Edge& iEdge, const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd, double iFrom,
                            double iTo) {
  // The empty copy keeps the curve in space and those on the faces but no vertices, so a piece
  // fits the same faces without new geometry. The edge is taken forward, hence iStart belongs to
  // the lower parameter, iFrom.
  BRep_Builder make;
  TopoDS_Edge piece = TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD).EmptyCopied());
  make.Add(piece, iStart.Oriented(TopAbs_FORWARD));
  make.Add(piece, iEnd.Oriented(TopAbs_REVERSED));
  make.Range(piece, iFrom, iTo);
  return piece;
}

// The shape with other edges in the loops of its faces. Those that others hold too stay one.
TopoDS_Shape ExchangeEdges(const TopoDS_Shape& iShape, TopTools_DataMapOfShapeListOfShape& ioImages) {
  // An edge without an image stays, and the walk doesn't go down to its vertices.
  if (iShape.ShapeType() == TopAbs_EDGE) return iShape;
  BRep_Builder make;
  TopoDS_Shape copy = iShape.Oriented(TopAbs_FORWARD).EmptyCopied();
  bool isChanged = false;
  // Parts come without the orientation and location of the whole: the copy has these itself, and
  // they would count twice.
  for (TopoDS_Iterator part(iShape, false, false); part.More(); part.Next()) {
    // The map ignores orientation, so both faces beside an edge find the same pieces and stay
    // joined. A face met a second time finds the copy entered below.
    if (const TopTools_ListOfShape* const images = ioImages.Seek(part.Value())) {  // of an edge or a face
      isChanged = true;
      std::vector<TopoDS_Shape> pieces(images->begin(), images->end());
      // With pieces 0 to 2, 2 to 5 and 5 to 10, a reversed edge is passed from 10 down to 0, so 5
      // to 10 has to come first.
      if (part.Value().Orientation() == TopAbs_REVERSED) std::ranges::reverse(pieces);  // loops keep their order
      for (const TopoDS_Shape& piece : pieces) make.Add(copy, piece.Oriented(part.Value().Orientation()));
      continue;
    }
    const TopoDS_Shape exchanged = ExchangeEdges(part.Value(), ioImages);
    isChanged = isChanged || !exchanged.IsSame(part.Value());
    make.Add(copy, exchanged);
  }
  // Giving back the shape itself, not its equal copy, keeps it shared and lets the caller's IsSame
  // see that nothing changed.
  if (!isChanged) return iShape;
  // An empty copy doesn't take over this flag.
  copy.Closed(iShape.Closed());
  if (iShape.ShapeType() == TopAbs_FACE) {
    ioImages.Bind(iShape, {});
    ioImages.ChangeFind(iShape).Append(copy);
  }
  return copy.Oriented(iShape.Orientation());
}

// Edges that the face has on both sides, or inside it. A seam, as on a full cylinder, also comes
// twice, but it has two curves on the surface and bounds the face, so IsClosed keeps it out.
TopTools_MapOfShape FindSlits(const TopoDS_Face& iFace) {
  TopTools_MapOfShape known, slits;
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next()) {
    const bool isTwice = !known.Add(edge.Current()) && !BRep_Tool::IsClosed(TopoDS::Edge(edge.Current()), iFace);
    if (isTwice || edge.Current().Orientation() == TopAbs_INTERNAL) slits.Add(edge.Current());
  }
  return slits;
}

// The loops that edges make, each the way it runs; none where it isn't clear how they go on.
std::vector<TopoDS_Wire> MakeLoops(std::vector<TopoDS_Edge> iEdges) {
  BRep_Builder make;
  std::vector<TopoDS_Wire> loops;
  // Edges are used up as loops take them. No edges give no loops either, so the caller has to tell
  // that from a failure.
  while (!iEdges.empty()) {
    TopoDS_Wire& loop = loops.emplace_back();
    make.MakeWire(loop);
    const TopoDS_Vertex start = TopExp::FirstVertex(iEdges[0], true);
    TopoDS_Vertex at = start;
    do {
      const auto beginsThere = [&](const TopoDS_Edge& iEdge) { return TopExp::FirstVertex(iEdge, true).IsSame(at); };
      const auto next = std::ranges::find_if(iEdges, beginsThere);
      // Exactly one edge may go on from here. Where two begin at one vertex, as in a figure of
      // eight, the choice would be a guess, and one unclear place gives up all the loops.
      if (next == iEdges.end() || std::find_if(next + 1, iEdges.end(), beginsThere) != iEdges.end()) return {};
      make.Add(loop, *next);
      at = TopExp::LastVertex(*next, true);
      iEdges.erase(next);
    } while (!at.IsSame(start));
    loop.Closed(true);
  }
  return loops;
}

// The parts of faces that only hang together in a vertex.
void PartPinchedFaces(TrimSewResult& ioResult) {
  // Runs after ExchangeEdges, as it reads the new faces from the images. They are gathered first
  // and exchanged in one go at the end.
  TopTools_DataMapOfShapeListOfShape parts;
  for (TopTools_DataMapOfShapeListOfShape::Iterator image(ioResult.Images); image.More(); image.Next()) {
    if (image.Key().ShapeType() != TopAbs_FACE) continue;
    const TopoDS_Face face = TopoDS::Face(image.Value().First());
    const auto isPinched = [](const TopoDS_Shape& iLoop) {
      TopTools_IndexedDataMapOfShapeListOfShape edges;
      TopExp::MapShapesAndUniqueAncestors(iLoop, TopAbs_VERTEX, TopAbs_EDGE, edges);
      // A loop that passes a vertex once has two edges there, one that passes it twice has four.
      // Each loop is counted alone, so an outline and a hole that share a vertex don't make a
      // pinched face.
      return std::ranges::any_of(edges, [](const TopTools_ListOfShape& iEdges) { return iEdges.Extent() > 2; });
    };
    TopTools_ListOfShape outline;
    bool isAnyPinched = false;
    for (TopoDS_Iterator loop(face); loop.More(); loop.Next()) {
      isAnyPinched = isAnyPinched || isPinched(loop.Value());
      for (TopoDS_Iterator edge(loop.Value()); edge.More(); edge.Next()) outline.Append(edge.Value());
    }
    if (!isAnyPinched) continue;
    BOPAlgo_BuilderFace builder;
    builder.SetFace(face);
    builder.SetShapes(outline);
    builder.Perform(EngineProgress());
    // Where the builder fails or finds no area, the face stays whole.
    if (!builder.HasErrors() && !builder.Areas().IsEmpty()) parts.Bind(face, builder.Areas());
    // The image of the old face has to name the final parts, not the face between that is gone
    // from the shape.
    if (parts.IsBound(face)) image.ChangeValue() = builder.Areas();
  }
  if (!parts.IsEmpty()) ioResult.Shape = ExchangeEdges(ioResult.Shape, parts);
}

// Vertices of a face in the place of another one, to that.
void FindTouchingVertices(const TopoDS_Shape& iFace, TopTools_DataMapOfShapeShape& ioKept) {
  // Sorted by X, only neighbours need comparing: two points are at least as far apart as their X,
  // so the inner loop can stop at the first that is too far on.
  TopTools_IndexedMapOfShape all;
  TopExp::MapShapes(iFace, TopAbs_VERTEX, all);
  std::vector<TopoDS_Vertex> vertices;
  for (int i = 1; i <= all.Extent(); ++i) vertices.push_back(TopoDS::Vertex(all(i).Oriented(TopAbs_FORWARD)));
  const auto lowest = [](const TopoDS_Vertex& iVertex) { return BRep_Tool::Pnt(iVertex).X(); };
  std::ranges::sort(vertices, {}, lowest);
  for (std::size_t i = 0; i < vertices.size(); ++i)
    for (std::size_t k = i + 1; k < vertices.size() && lowest(vertices[k]) - lowest(vertices[i]) <= Precision::Confusion(); ++k)
      if (BRep_Tool::Pnt(vertices[i]).IsEqual(BRep_Tool::Pnt(vertices[k]), Precision::Confusion()) &&
          !ioKept.IsBound(vertices[i]) && !ioKept.IsBound(vertices[k]))
        ioKept.Bind(vertices[k], vertices[i]);
}

// The edge of an outline on which a point lies, unless it ends there.
void DivideAt(const TopoDS_Shape& iOutline, const gp_Pnt& iPoint, EdgeParams& ioPlaces) {
  constexpr double near = 1e-6;
  for (TopoDS_Iterator each(iOutline); each.More(); each.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(each.Value()));
    const Extrema_ExtPC feet(iPoint, curve);
    // Only nearest points count, not farthest ones, and the distance is compared squared. A point
    // at an end of the edge needs no division, as a vertex is there already.
    for (int k = 1; feet.IsDone() && k <= feet.NbExt(); ++k)
      if (const Extrema_POnCurv& foot = feet.Point(k); feet.IsMin(k) && feet.SquareDistance(k) < near * near &&
                                                       curve.Value(curve.FirstParameter()).Distance(iPoint) > near &&
                                                       curve.Value(curve.LastParameter()).Distance(iPoint) > near)
        return void(ioPlaces.Bind(each.Value(), {foot.Parameter()}));
  }
}

}  // namespace

// The parameters must rise and lie strictly between the ends. On a range of 0 to 10, 2 and 5 give
// the pieces 0 to 2, 2 to 5 and 5 to 10, and neighbours share the vertex made between them.
TrimSewResult DivideEdges(const TopoDS_Shape& iSolid, const EdgeParams& iParams) {
  TrimSewResult result;
  for (EdgeParams::Iterator edge(iParams); edge.More(); edge.Next()) {
    const TopoDS_Edge whole = TopoDS::Edge(edge.Key().Oriented(TopAbs_FORWARD));
    double from, to;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(whole, from, to);
    TopoDS_Vertex start, end;
    TopExp::Vertices(whole, start, end);
    TopTools_ListOfShape pieces;
    for (const double param : edge.Value()) {
      TopoDS_Vertex between;
      BRep_Builder().MakeVertex(between, curve->Value(param), BRep_Tool::Tolerance(whole));
      pieces.Append(MakePieceOfEdge(whole, start, between, from, param));
      start = between;
      from = param;
    }
    pieces.Append(MakePieceOfEdge(whole, start, end, from, to));
    result.Images.Bind(edge.Key(), pieces);
  }
  result.Shape = ExchangeEdges(iSolid, result.Images);
  return result;
}

TrimSewResult DivideTouchingEdges(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Shape>& iFaces) {
  EdgeParams places;
  for (const TopoDS_Shape& each : iFaces) {
    // A single outline has no other to touch.
    if (each.NbChildren() < 2) continue;
    const TopoDS_Face face = TopoDS::Face(each.Oriented(TopAbs_FORWARD));
    for (TopoDS_Iterator outline(face); outline.More(); outline.Next()) {
      // With one outline alone on the surface, the classifier tells whether a point lies on just
      // that one. Each outline has its turn, so a touch is found from either side.
      TopoDS_Face alone = TopoDS::Face(face.EmptyCopied());
      BRep_Builder().Add(alone, outline.Value());
      const BRepTopAdaptor_FClass2d within(alone, Precision::PConfusion());
      for (TopoDS_Iterator other(face); other.More(); other.Next())
        for (TopoDS_Iterator edge(other.Value()); edge.More() && !other.Value().IsSame(outline.Value()); edge.Next()) {
          double from, to;
          const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Value()), face, from, to);
          const double middle = (from + to) / 2;
          if (within.Perform(curve->Value(middle), false) != TopAbs_ON) continue;
          places.Bind(edge.Value(), {middle});
          // The outline touched is divided at the same place, so that both have a vertex there.
          DivideAt(outline.Value(), BRepAdaptor_Curve(TopoDS::Edge(edge.Value())).Value(middle), places);
        }
    }
  }
  return DivideEdges(iSolid, places);
}

TrimSewResult RejoinEdges(const TopoDS_Shape& iSolid, const std::vector<gp_Pnt>& iPoints) {
  TrimSewResult result;
  TopTools_IndexedDataMapOfShapeListOfShape edgesAt;
  TopExp::MapShapesAndUniqueAncestors(iSolid, TopAbs_VERTEX, TopAbs_EDGE, edgesAt);
  result.Shape = iSolid;
  for (int k = 1; k <= edgesAt.Extent(); ++k) {
    const TopoDS_Vertex& vertex = TopoDS::Vertex(edgesAt.FindKey(k));
    const gp_Pnt place = BRep_Tool::Pnt(vertex);
    // At a vertex with a third edge the joint has to stay.
    if (edgesAt(k).Extent() != 2 ||
        std::ranges::none_of(iPoints, [&](const gp_Pnt& iPoint) { return iPoint.IsEqual(place, 1e-9); }))
      continue;
    TopoDS_Edge first = TopoDS::Edge(edgesAt(k).First().Oriented(TopAbs_FORWARD)),
                second = TopoDS::Edge(edgesAt(k).Last().Oriented(TopAbs_FORWARD));
    // Both edges are forward, so the first must end at the vertex and the second begin there for
    // their ranges to follow each other.
    if (!TopExp::LastVertex(first).IsSame(vertex)) std::swap(first, second);
    double from, to, middle, middleAfter;
    // Pieces of one edge still share its curve, and one ends at exactly the parameter where the
    // next begins. An edge joined in this pass waits for the next: of 0 to 2, 2 to 5 and 5 to 10,
    // one joint goes now and the other when EdgeDivider::Rejoin calls again.
    if (BRep_Tool::Curve(first, from, middle) != BRep_Tool::Curve(second, middleAfter, to) || middle != middleAfter ||
        result.Images.IsBound(first) || result.Images.IsBound(second))
      continue;
    TopTools_ListOfShape whole;
    whole.Append(MakePieceOfEdge(first, TopExp::FirstVertex(first), TopExp::LastVertex(second), from, to));
    result.Images.Bind(first, whole);
    // The whole takes the place of the first in the loops, so the second just goes.
    result.Images.Bind(second, {});
  }
  if (!result.Images.IsEmpty()) result.Shape = ExchangeEdges(iSolid, result.Images);
  return result;
}

TrimSewResult JoinTouchingVertices(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Shape>& iFaces) {
  TrimSewResult result;
  result.Shape = iSolid;
  TopTools_DataMapOfShapeShape kept;
  for (const TopoDS_Shape& face : iFaces) FindTouchingVertices(face, kept);
  if (kept.IsEmpty()) return result;
  const auto keptFor = [&](const TopoDS_Vertex& iVertex) {
    const TopoDS_Shape* const other = kept.Seek(iVertex);
    if (!other) return iVertex;
    // The kept vertex must reach over all that the other one covered, so its tolerance grows by
    // the distance between them. It is changed in place, for whatever else holds it, too.
    const double reach = BRep_Tool::Tolerance(iVertex) + BRep_Tool::Pnt(iVertex).Distance(BRep_Tool::Pnt(TopoDS::Vertex(*other)));
    BRep_Builder().UpdateVertex(TopoDS::Vertex(*other), reach);
    return TopoDS::Vertex(*other);
  };
  for (const TopoDS_Edge& edge : EdgesIn(iSolid)) {
    const TopoDS_Vertex ends[] = {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)};
    if (!kept.IsBound(ends[0]) && !kept.IsBound(ends[1])) continue;
    double from, to;
    BRep_Tool::Range(edge, from, to);
    const TopoDS_Vertex start = keptFor(ends[0]), end = keptFor(ends[1]);
    result.Images.Bind(edge, {});
    // Its two ends became one vertex. An edge that was closed before, such as a circle, stays.
    if (start.IsSame(end) && !ends[0].IsSame(ends[1])) continue;  // it has no length
    result.Images.ChangeFind(edge).Append(MakePieceOfEdge(edge, start, end, from, to));
  }
  result.Shape = ExchangeEdges(iSolid, result.Images);
  PartPinchedFaces(result);
  return result;
}

TrimSewResult CloseSlits(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iFaces) {
  TrimSewResult result;
  for (const TopoDS_Face& face : iFaces) {
    // Take a square with a square hole and a slit between them: its loop passes 4 + 1 + 4 + 1
    // edges. Without the slit 8 are left, and MakeLoops gives two loops of 4.
    const TopTools_MapOfShape slits = FindSlits(face);
    if (slits.IsEmpty()) continue;
    const TopoDS_Shape old = face.Oriented(TopAbs_FORWARD);
    TopoDS_Shape whole = old.EmptyCopied();
    bool isClear = true;
    for (TopoDS_Iterator loop(old); loop.More(); loop.Next()) {
      if (loop.Value().ShapeType() != TopAbs_WIRE) {  // a place inside the face
        BRep_Builder().Add(whole, loop.Value());
        continue;
      }
      std::vector<TopoDS_Edge> edges;
      bool isSlit = false;
      for (TopoDS_Iterator edge(loop.Value()); edge.More(); edge.Next()) {
        isSlit = isSlit || slits.Contains(edge.Value());
        if (!slits.Contains(edge.Value())) edges.push_back(TopoDS::Edge(edge.Value()));
      }
      const std::vector<TopoDS_Wire> loops = isSlit ? MakeLoops(edges) : std::vector{TopoDS::Wire(loop.Value())};
      // A loop of nothing but slits may vanish. Edges left over that make no clear loops leave the
      // whole face as it was, since it would lose an outline.
      isClear = isClear && (edges.empty() || !loops.empty());
      for (const TopoDS_Wire& each : loops) BRep_Builder().Add(whole, each);
    }
    if (!isClear) continue;
    result.Images.Bind(old, {});
    result.Images.ChangeFind(old).Append(whole);
    // The slits get empty images, so that whoever follows an edge through the result learns that
    // it is gone.
    for (TopTools_MapOfShape::Iterator slit(slits); slit.More(); slit.Next()) result.Images.Bind(slit.Value(), {});
  }
  if (!result.Images.IsEmpty()) result.Shape = ExchangeEdges(iSolid, result.Images);
  return result;
}
