/*
 * Rebuilds a solid from moved faces whose borders may cross themselves. Each invalid face is split
 * into parts that know how often the border runs round them, the parts are cut at each other, and
 * the pieces become walls between cells. From the outside, at depth 0, each wall passed adds or
 * takes its turns, and the cells with a positive depth make up the new solid. UntangleFaces runs
 * this in order and empties the shape first, so an early return leaves it null and the images as
 * they were; only at the end are these traced to the new pieces.
 */
#include "offset/UntangledFaces.h"

#include <BOPAlgo_Builder.hxx>
#include <BOPAlgo_BuilderFace.hxx>
#include <BOPAlgo_MakerVolume.hxx>
#include <BOPTools_AlgoTools.hxx>
#include <BOPTools_AlgoTools2D.hxx>
#include <BOPTools_AlgoTools3D.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <IntTools_Context.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>

#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"
#include "offset/CellWalls.h"

namespace {

// Each step adds an angle between minus and plus half a turn, so the samples must be dense enough
// that none goes farther round the place.
constexpr int StepsPerEdge = 64;

// A part of a moved face that the face's border runs round so many times: once as a rule, the other way round where the border
// has crossed itself.
struct Part {
  TopoDS_Face Shape;
  TopoDS_Shape Face;
  // Not 0, as such areas lie outside the border and are dropped. A border like an 8 gives one part
  // with 1 and one with -1.
  int Turns;
};

// Adds up the signed angles under which the border is seen from the place, in the parameters of
// the surface: a sum of 2 pi is one turn, -2 pi one the other way. The face must be forward, since
// the explorer would pass its reversal on to the edges and flip the result.
int CountTurns(const TopoDS_Face& iFace, const gp_Pnt2d& iPlace) {
  double angle = 0;
  for (TopExp_Explorer explorer(iFace, TopAbs_EDGE); explorer.More(); explorer.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(explorer.Current());
    double low = 0, high = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, iFace, low, high);
    if (curve.IsNull()) continue;
    gp_XY before = curve->Value(low).XY() - iPlace.XY();
    for (int i = 1; i <= StepsPerEdge; i++) {
      const gp_XY after = curve->Value(low + (high - low) * i / StepsPerEdge).XY() - iPlace.XY();
      angle += std::atan2(before ^ after, before * after) * (edge.Orientation() == TopAbs_REVERSED ? -1 : 1);
      before = after;
    }
  }
  return static_cast<int>(std::lround(angle / (2 * M_PI)));
}

void AddPartsOf(const TopoDS_Face& iFace, const Handle(IntTools_Context) & iContext, std::vector<Part>& ioParts) {
  const TopoDS_Face face = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  BOPAlgo_Builder crossings;
  // Splits the border's edges where they cross. Degenerated ones have no curve in space to
  // intersect, so they are left out and join the split ones unchanged below.
  for (const TopoDS_Edge& edge : EdgesIn(face))
    if (!BRep_Tool::Degenerated(edge)) crossings.AddArgument(edge.Oriented(TopAbs_FORWARD));
  crossings.Perform(EngineProgress());
  if (crossings.HasErrors()) return;
  TopoDS_Face plain;
  BRep_Builder().MakeFace(plain, BRep_Tool::Surface(face), BRep_Tool::Tolerance(face));
  TopTools_ListOfShape uses;
  for (const TopoDS_Edge& edge : EdgesIn(crossings.Shape())) {
    BOPTools_AlgoTools2D::BuildPCurveForEdgeOnFace(edge, plain, iContext);
    // In both senses, so that the areas on either side of an edge can close, whichever way the
    // border runs there.
    for (const TopAbs_Orientation sense : {TopAbs_FORWARD, TopAbs_REVERSED}) uses.Append(edge.Oriented(sense));
  }
  for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
    if (BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) uses.Append(edge.Current());
  BOPAlgo_BuilderFace builder;
  builder.SetFace(plain);
  builder.SetShapes(uses);
  builder.SetAvoidInternalShapes(true);
  builder.Perform(EngineProgress());
  for (const TopoDS_Shape& area : builder.Areas()) {
    gp_Pnt inside;
    gp_Pnt2d place;
    if (BOPTools_AlgoTools3D::PointInFace(TopoDS::Face(area), inside, place, iContext) != 0) continue;
    // Turns are counted along the original border, taken as forward; the part gets the orientation
    // of the moved face back.
    if (const int turns = CountTurns(face, place); turns != 0)
      ioParts.push_back({TopoDS::Face(area.Oriented(iFace.Orientation())), iFace, turns});
  }
}

// Cuts parts at each other: those of tangled faces and what lies beside them, since the engine is slow with many.
class CutParts {
 public:
  // Starts with the tangled parts and two rings of faces round them. Where a cut changes an edge,
  // the faces that share it must be cut too, or they would no longer meet there. All is then cut
  // again from the original parts, until no face joins. Without a tangled part nothing is cut, and
  // IsDone is false.
  explicit CutParts(const std::vector<Part>& iParts) {
    std::vector<char> isCut(iParts.size());
    TopTools_IndexedMapOfShape edges;  // of those that are cut, or have changed
    for (const Part& part : iParts)
      if (!part.Face.IsSame(part.Shape)) TopExp::MapShapes(part.Face, TopAbs_EDGE, edges);
    TopTools_IndexedMapOfShape wider;  // by one more face all round
    for (const Part& part : iParts)
      if (const std::vector<TopoDS_Edge> own = EdgesIn(part.Face);
          std::ranges::any_of(own, [&](const TopoDS_Edge& iEdge) { return edges.Contains(iEdge); }))
        for (const TopoDS_Edge& edge : own) wider.Add(edge);
    edges = wider;
    for (bool hasGrown = true; hasGrown;) {
      hasGrown = false;
      for (std::size_t i = 0; i < iParts.size(); i++) {
        if (isCut[i]) continue;
        const std::vector<TopoDS_Edge> own = EdgesIn(iParts[i].Shape);
        isCut[i] = !iParts[i].Face.IsSame(iParts[i].Shape) ||
                   std::ranges::any_of(own, [&](const TopoDS_Edge& iEdge) { return edges.Contains(iEdge); });
        hasGrown = hasGrown || isCut[i];
      }
      if (!hasGrown) return;
      _Cut = std::make_unique<BOPAlgo_Builder>();
      for (std::size_t i = 0; i < iParts.size(); i++)
        if (isCut[i]) _Cut->AddArgument(iParts[i].Shape);
      _Cut->Perform(EngineProgress());
      if (_Cut->HasErrors()) return;
      edges.Clear();
      for (std::size_t i = 0; i < iParts.size(); i++)
        if (isCut[i])
          for (const TopoDS_Edge& edge : EdgesIn(iParts[i].Shape))
            if (!_Cut->Modified(edge).IsEmpty()) edges.Add(edge);
    }
  }
  bool IsDone() const { return _Cut && !_Cut->HasErrors(); }
  TopTools_ListOfShape ImagesOf(const TopoDS_Shape& iShape) const {
    TopTools_ListOfShape images = _Cut->Modified(iShape);
    // Parts that weren't cut, or came out unchanged, stand for themselves.
    if (images.IsEmpty()) images.Append(iShape);
    return images;
  }

 private:
  mutable std::unique_ptr<BOPAlgo_Builder> _Cut;
};

// Cells between parts, each with the number of times that the faces enclose it; 0 is what lies outside.
class Depths {
 public:
  explicit Depths(const CellWalls& iCells) : _Cells(iCells), _Turns(iCells.Walls.Extent()), _AreWrong(iCells.Walls.Extent()) {}
  void AddPart(int iWall, int iTurns, bool iIsTurned) {
    // Walls are numbered from 1. Turns of parts that share a wall add up: two faces that lie on
    // each other with opposite senses give 0, and the wall parts nothing.
    _Turns[iWall - 1] += iIsTurned ? -iTurns : iTurns;
    if (iTurns < 0) _AreWrong[iWall - 1] = 1;
  }

  // False when the faces enclose nothing, or don't close.
  bool Run() {
    _Depths.assign(_Cells.GetNumberOfCells() + 1, std::nullopt);
    _Depths[0] = 0;
    for (bool hasChanged = true; hasChanged;) {
      hasChanged = false;
      for (int wall = 1; wall <= std::ssize(_Turns); wall++) {
        const CellWalls::Sides& sides = _Cells.SidesOf(wall);
        std::optional<int>&above = _Depths[sides.Above], &below = _Depths[sides.Below];
        const int turns = _Turns[wall - 1];
        // Two ways to a cell must lead to the same depth, else the faces don't close. A wall with
        // the same cell on both sides must therefore have 0 turns.
        if (above && below && *below != *above + turns) return false;
        if (above.has_value() == below.has_value()) continue;
        // A wall with 1 turn and the outside above gives depth 1 below; with -1 turn it gives -1,
        // which isn't inside. Cells that are never reached have no depth and count as outside.
        if (above)
          below = *above + turns;
        else
          above = *below - turns;
        hasChanged = true;
      }
    }
    DropTurned();
    return std::ranges::any_of(_Depths, [](const std::optional<int>& iDepth) { return iDepth && *iDepth > 0; });
  }
  bool IsInside(int iCell) const { return _Depths[iCell].value_or(0) > 0; }

 private:
  // What has turned round in two directions seems enclosed, but most of its walls are wrong.
  void DropTurned() {
    std::vector<int> balances(_Depths.size());
    // A cell with four wrong walls and two right ones comes to -2 and is dropped; with three of
    // each it stays.
    for (int wall = 1; wall <= std::ssize(_Turns); wall++)
      for (const int cell : {_Cells.SidesOf(wall).Above, _Cells.SidesOf(wall).Below})
        balances[cell] += _AreWrong[wall - 1] ? -1 : 1;
    for (std::size_t cell = 1; cell < balances.size(); cell++)
      if (balances[cell] < 0) _Depths[cell] = 0;
  }
  const CellWalls& _Cells;
  std::vector<int> _Turns;      // by which each wall parts depths
  std::vector<char> _AreWrong;  // within a border that has turned round
  std::vector<std::optional<int>> _Depths;
};

}  // namespace

void UntangleFaces(MovedFacesResult& ioMoved) {
  const TopoDS_Shape tangled = ioMoved.Shape;
  ioMoved.Shape.Nullify();
  const Handle(IntTools_Context) context = new IntTools_Context;
  const BRepCheck_Analyzer check(tangled);
  std::vector<Part> parts;
  for (const TopoDS_Face& face : FacesIn(tangled))
    if (check.IsValid(face))
      parts.push_back({face, face, 1});
    else
      AddPartsOf(face, context, parts);

  const CutParts cut(parts);
  if (!cut.IsDone()) return;
  const auto imagesOf = [&](const TopoDS_Shape& iShape) { return cut.ImagesOf(iShape); };
  BOPAlgo_MakerVolume maker;
  // The parts have already been cut at each other, so the maker needn't intersect them again.
  maker.SetIntersect(false);
  // A map, since parts that coincide can share a piece, which must go in once.
  TopTools_IndexedMapOfShape walls;
  for (const Part& part : parts)
    for (const TopoDS_Shape& image : imagesOf(part.Shape)) walls.Add(image);
  for (int wall = 1; wall <= walls.Extent(); wall++) maker.AddArgument(walls(wall));
  maker.SetAvoidInternalShapes(true);
  maker.Perform(EngineProgress());
  if (maker.HasErrors()) return;
  const CellWalls cells(maker.Shape());
  Depths depths(cells);
  for (const Part& part : parts)
    for (const TopoDS_Shape& image : imagesOf(part.Shape))
      if (const int wall = cells.Walls.FindIndex(image); wall > 0) {
        // A wall may be oriented against the part it comes from, also where two parts share it.
        // Its turns then count the other way.
        const bool isTurned = BOPTools_AlgoTools::IsSplitToReverse(cells.Walls(wall), part.Shape, context);
        depths.AddPart(wall, part.Turns, isTurned);
      }
  if (!depths.Run()) return;
  ioMoved.Shape = cells.Gather([&](int iCell) { return depths.IsInside(iCell); });
  if (ioMoved.Shape.IsNull()) return;

  TopTools_IndexedMapOfShape left;
  TopExp::MapShapes(ioMoved.Shape, left);
  for (TopTools_DataMapIteratorOfDataMapOfShapeListOfShape old(ioMoved.Images); old.More(); old.Next()) {
    TopTools_ListOfShape images;
    const auto add = [&](const TopoDS_Shape& iShape) {
      // The map ignores orientation, so what is looked up in it is the shape as the new solid has
      // it.
      for (const TopoDS_Shape& image : imagesOf(iShape))
        if (left.Contains(image)) images.Append(left(left.FindIndex(image)));
    };
    for (const TopoDS_Shape& image : old.Value())
      if (image.ShapeType() != TopAbs_FACE) {
        add(image);
      } else {
        // A tangled face isn't itself an argument of the cut, so its images are found through all
        // its parts.
        for (const Part& part : parts)
          if (part.Face.IsSame(image)) add(part.Shape);
      }
    // Only the value changes, not the keys, so the iterator stays valid. What has vanished keeps
    // an empty list.
    ioMoved.Images.ChangeFind(old.Key()) = images;
  }
}
