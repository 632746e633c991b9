/*
 * Cuts a tool shape back, along given lines or where it meets faces of the target, and remembers
 * what each of its first cells became. Both kinds of cut split faces of the tool, sort the pieces
 * into connected groups and hand the chosen groups to Take, which replaces the tool and carries
 * the record on, so cuts can follow one another. A cut that returns false leaves tool and record
 * as they were. Translate comes last: it turns a result told in cells of the trimmed tool into one
 * told in cells of the first.
 */
#include "cut/ToolTrimmer.h"

#include <BOPTools_AlgoTools3D.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <IntTools_Context.hxx>
#include <ShapeBuild_ReShape.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <numeric>

#include "cut/ShapeSplitting.h"
#include "engine/ZorShapeParts.h"

namespace {

template <class Shapes>
TopoDS_Compound Gather(const Shapes& iShapes) {
  TopoDS_Compound all;
  BRep_Builder().MakeCompound(all);
  for (const TopoDS_Shape& shape : iShapes) BRep_Builder().Add(all, shape);
  return all;
}

// Numbers of connected groups; what lies beyond a wall is another one.
template <class IsWall>
std::vector<std::size_t> GroupFaces(const std::vector<TopoDS_Shape>& iFaces, const IsWall& iIsWall) {
  // Each face starts alone, and every edge that isn't a wall joins the groups of the faces that
  // have it. The smallest index names a group, so callers can use it as an index into lists as
  // long as iFaces.
  std::vector<std::size_t> groups(iFaces.size());
  std::iota(groups.begin(), groups.end(), std::size_t{0});
  const auto rootOf = [&](std::size_t iFace) {
    while (groups[iFace] != iFace) iFace = groups[iFace];
    return iFace;
  };
  // The first face found at each edge; later ones are joined to it.
  TopTools_DataMapOfShapeInteger first;
  for (std::size_t i = 0; i < iFaces.size(); i++)
    for (TopExp_Explorer edge(iFaces[i], TopAbs_EDGE); edge.More(); edge.Next()) {
      if (iIsWall(edge.Current())) continue;
      if (const int* const other = first.Seek(edge.Current())) {
        const std::size_t own = rootOf(i), joined = rootOf(static_cast<std::size_t>(*other));
        groups[std::max(own, joined)] = std::min(own, joined);
      } else {
        first.Bind(edge.Current(), static_cast<int>(i));
      }
    }
  // Until here an entry may lead to the root over several steps; now it names the root itself.
  for (std::size_t i = 0; i < iFaces.size(); i++) groups[i] = rootOf(i);
  return groups;
}

// The same surface with a margin round the face, as far as it goes.
TopoDS_Face Widen(const TopoDS_Face& iFace, double iMargin) {
  // The result is a rectangle in the surface's parameters: holes and the course of the border are
  // lost.
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  double low[2], high[2], lowest[2], highest[2];
  BRepTools::UVBounds(iFace, low[0], high[0], low[1], high[1]);
  surface->Bounds(lowest[0], highest[0], lowest[1], highest[1]);
  gp_Pnt point;
  gp_Vec along[2];
  // The derivatives in the middle turn the margin from a length into parameters: on a cylinder of
  // radius 5 a margin of 10 becomes 2 radians along u.
  surface->D1((low[0] + high[0]) / 2, (low[1] + high[1]) / 2, point, along[0], along[1]);
  for (const int way : {0, 1}) {
    // The lower bound avoids a division by zero where the surface has no extent in this direction.
    double more = iMargin / std::max(along[way].Magnitude(), 1e-6);
    if (way == 0 ? surface->IsUPeriodic() : surface->IsVPeriodic()) {
      // Each side takes at most 0.45 of what is free, so a tenth of it stays open and the face
      // doesn't overlap itself: a quarter turn leaves 270 degrees free and grows by at most 121.5
      // on each side.
      more = std::min(more, 0.45 * (highest[way] - lowest[way] - (high[way] - low[way])));
      low[way] -= more;
      high[way] += more;
    } else {
      low[way] = std::max(low[way] - more, lowest[way]);
      high[way] = std::min(high[way] + more, highest[way]);
    }
  }
  const BRepBuilderAPI_MakeFace wide(surface, low[0], high[0], low[1], high[1], BRep_Tool::Tolerance(iFace));
  return wide.IsDone() ? wide.Face() : iFace;
}

// The diagonal of the bounding box, about 5 for sides of 3, 4 and 0. A triangulation isn't used,
// even if there is one.
double SizeOf(const TopoDS_Shape& iShape) {
  Bnd_Box box;
  BRepBndLib::Add(iShape, box, false);
  return std::sqrt(box.SquareExtent());
}

}  // namespace

ToolTrimmer::ToolTrimmer(const TopoDS_Shape& iTarget, const TopoDS_Shape& iTool, double iTolerance)
    : _Target(iTarget), _Tool(iTool), _Tolerance(iTolerance) {
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX}) TopExp::MapShapes(iTool, kind, _Cells);
  // The map counts from 1, so _Images[i - 1] belongs to _Cells(i). At first each cell is its own
  // image.
  for (int i = 1; i <= _Cells.Size(); i++) _Images.push_back({_Cells(i)});
}

std::vector<TopoDS_Shape> ToolTrimmer::ImagesOf(const TopoDS_Shape& iCell) const {
  // A cell that the first tool doesn't have gets index 0 and so no images.
  const int at = _Cells.FindIndex(iCell);
  return at > 0 ? _Images[static_cast<std::size_t>(at) - 1] : std::vector<TopoDS_Shape>();
}

void ToolTrimmer::Take(const std::vector<TopoDS_Shape>& iFaces, const Images& iImages) {
  _Tool = Gather(iFaces);
  // Taken from the new tool, so that what a cut dropped leaves the record too. A cell that lost
  // everything keeps an empty list.
  TopTools_IndexedMapOfShape present;
  TopExp::MapShapes(_Tool, present);
  for (std::vector<TopoDS_Shape>& images : _Images) {
    std::vector<TopoDS_Shape> next;
    // The record goes one step further from the images of the cut before, and so always leads from
    // the first tool to the present one.
    for (const TopoDS_Shape& old : images)
      for (const TopoDS_Shape& image : iImages(old))
        if (present.Contains(image)) next.push_back(image);
    images = next;
  }
}

bool ToolTrimmer::CutAlong(const std::vector<TopoDS_Edge>& iOutline, const std::vector<TopoDS_Shape>& iReplaced) {
  // The lines are tried alone first. That fails, for example, when one of them ends inside a face;
  // then the neighbours of the replaced faces have to help close the border.
  if (!iOutline.empty() && CutAlong(iOutline, {}, {})) return true;
  gp_Pnt inside;
  gp_Pnt2d place;
  // PointInFace returns 0 when it has found a point.
  if (iReplaced.empty() ||
      BOPTools_AlgoTools3D::PointInFace(TopoDS::Face(iReplaced.front()), inside, place, new IntTools_Context) != 0)
    return false;
  return CutAlong(iOutline, FindNeighbours(iOutline, iReplaced), inside);
}

// Without neighbours only what lies right of a line goes; with them only what lies left of one stays, or else the part next to
// the point.
bool ToolTrimmer::CutAlong(const std::vector<TopoDS_Edge>& iOutline, const std::vector<TopoDS_Face>& iNeighbours,
                           const gp_Pnt& iInside) {
  TopTools_ListOfShape arguments, tools;
  arguments.Append(_Tool);
  for (const TopoDS_Edge& line : iOutline) tools.Append(line);
  // Parts of one shape aren't cut by each other: for wide faces that would take nearly all the time, and nobody asks for it.
  if (!iNeighbours.empty()) tools.Append(Gather(iNeighbours));
  if (tools.IsEmpty()) return false;
  ShapeSplitting splitting(arguments, tools, _Tolerance);
  if (!splitting.IsDone()) return false;

  // For each piece of the outline the sign that it comes with, and for each edge how often the
  // pieces of the tool hold it.
  TopTools_DataMapOfShapeInteger lines, uses;
  // Pieces of the tool's own edges, to tell them from edges that a neighbour has cut into it.
  TopTools_MapOfShape own;
  for (const TopoDS_Edge& line : iOutline)
    for (const TopoDS_Shape& piece : splitting.PiecesOf(line)) lines.Bind(piece, SignOf(piece));
  for (const TopoDS_Edge& edge : EdgesIn(_Tool))
    for (const TopoDS_Shape& piece : splitting.PiecesOf(edge)) own.Add(piece);
  std::vector<TopoDS_Shape> pieces;
  for (TopExp_Explorer face(_Tool, TopAbs_FACE); face.More(); face.Next())
    for (const TopoDS_Shape& piece : splitting.PiecesOf(face.Current())) pieces.push_back(piece);
  for (const TopoDS_Shape& piece : pieces)
    for (TopExp_Explorer edge(piece, TopAbs_EDGE); edge.More(); edge.Next()) {
      if (edge.Current().Orientation() == TopAbs_INTERNAL) return false;  // a line that ends inside a face
      if (!uses.IsBound(edge.Current())) uses.Bind(edge.Current(), 0);
      uses.ChangeFind(edge.Current())++;
    }

  enum class Lot { Open, Kept, Gone };
  // Without neighbours the lines are the only walls. With them, each edge that doesn't come from
  // the tool's own ones is a wall too.
  const std::vector<std::size_t> groups = GroupFaces(
      pieces, [&](const TopoDS_Shape& iEdge) { return lines.IsBound(iEdge) || (!iNeighbours.empty() && !own.Contains(iEdge)); });
  std::vector<Lot> lots(pieces.size(), Lot::Open);
  bool hasLots = false;
  for (std::size_t i = 0; i < pieces.size(); i++)
    for (TopExp_Explorer edge(pieces[i], TopAbs_EDGE); edge.More(); edge.Next()) {
      const int* const line = lines.Seek(edge.Current());
      // An edge used once lies on the border of the tool: nothing beyond it could be cut off.
      if (!line || uses.Find(edge.Current()) < 2) continue;
      // The piece left of a line has it in the same sense: for a line of sign 1 the piece that
      // holds it with 1 is kept, and the one across it, which holds it with -1, goes.
      const Lot lot = *line == SignOf(edge.Current()) ? Lot::Kept : Lot::Gone;
      // A group that would be both kept and dropped isn't separated by the lines, so there is no
      // clear answer.
      if (lots[groups[i]] != Lot::Open && lots[groups[i]] != lot) return false;
      lots[groups[i]] = lot;
      hasLots = true;
    }
  if (!hasLots && iNeighbours.empty()) return true;  // the tool ends there already
  // No line tells the side here, so the group of the piece nearest to the point stays and the
  // others go.
  if (!hasLots) {
    const TopoDS_Vertex inside = BRepBuilderAPI_MakeVertex(iInside);
    const auto distanceOf = [&](const TopoDS_Shape& iPiece) { return BRepExtrema_DistShapeShape(inside, iPiece).Value(); };
    const auto nearest = std::ranges::min_element(pieces, {}, distanceOf);
    lots[groups[static_cast<std::size_t>(nearest - pieces.begin())]] = Lot::Kept;
  }
  std::vector<TopoDS_Shape> kept;
  // With one group Kept, one Gone and one Open, the first and the last stay when there are no
  // neighbours, but only the first when there are.
  for (std::size_t i = 0; i < pieces.size(); i++)
    if (lots[groups[i]] == Lot::Kept || (lots[groups[i]] == Lot::Open && iNeighbours.empty())) kept.push_back(pieces[i]);
  if (kept.empty()) return false;
  Take(kept, [&](const TopoDS_Shape& iOld) { return splitting.PiecesOf(iOld); });
  return true;
}

// Faces across the border of the replaced ones, where no line runs, wide enough to meet the tool.
std::vector<TopoDS_Face> ToolTrimmer::FindNeighbours(const std::vector<TopoDS_Edge>& iOutline,
                                                     const std::vector<TopoDS_Shape>& iReplaced) const {
  // The maps compare without orientation, so a line matches its edge in either sense; but it has
  // to be the same edge, not just one in the same place.
  TopTools_MapOfShape lines, replaced, found;
  for (const TopoDS_Edge& line : iOutline) lines.Add(line);
  for (const TopoDS_Shape& face : iReplaced) replaced.Add(face);
  TopTools_IndexedDataMapOfShapeListOfShape around;
  TopExp::MapShapesAndAncestors(_Target, TopAbs_EDGE, TopAbs_FACE, around);
  std::vector<TopoDS_Face> neighbours;
  for (const TopoDS_Shape& face : iReplaced)
    for (const TopoDS_Edge& edge : EdgesIn(face)) {
      // An edge with a line needs no neighbour to cut there. One that the target doesn't have
      // would make FindFromKey throw.
      if (lines.Contains(edge) || !around.Contains(edge)) continue;
      // Add tells whether the face is new, so one that shares several edges is taken once. The
      // margin is a quarter of the tool's size: 10 for a size of 40.
      for (const TopoDS_Shape& other : around.FindFromKey(edge))
        if (!replaced.Contains(other) && found.Add(other)) neighbours.push_back(Widen(TopoDS::Face(other), SizeOf(_Tool) / 4));
    }
  return neighbours;
}

bool ToolTrimmer::CutCaps(const std::vector<TopoDS_Shape>& iCaps) {
  // The caps are named by cells of the first tool; cuts before this one may have replaced them, so
  // their present images are looked up.
  TopTools_MapOfShape isCap;
  for (const TopoDS_Shape& cap : iCaps)
    for (const TopoDS_Shape& image : ImagesOf(cap)) isCap.Add(image);
  std::vector<TopoDS_Shape> caps, others;
  for (TopExp_Explorer face(_Tool, TopAbs_FACE); face.More(); face.Next())
    (isCap.Contains(face.Current()) ? caps : others).push_back(face.Current());
  TopTools_ListOfShape arguments, tools;
  Bnd_Box reach;
  for (const TopoDS_Shape& cap : caps) {
    arguments.Append(cap);
    BRepBndLib::Add(cap, reach);
  }
  // Faces whose box lies apart from that of the caps can't cut them and would only cost time.
  for (const TopoDS_Face& face : FacesIn(_Target)) {
    Bnd_Box box;
    BRepBndLib::Add(face, box, false);
    if (!box.IsOut(reach)) tools.Append(face);
  }
  if (arguments.IsEmpty() || tools.IsEmpty()) return false;
  ShapeSplitting splitting(arguments, tools, _Tolerance);
  if (!splitting.IsDone()) return false;

  // The other faces learn of the pieces of their common edges.
  const Handle(ShapeBuild_ReShape) exchange = new ShapeBuild_ReShape;
  TopTools_MapOfShape own, inner;
  for (const TopAbs_ShapeEnum kind : {TopAbs_VERTEX, TopAbs_EDGE})
    for (const TopoDS_Shape& part : PartsOfKind(Gather(caps), kind)) {
      const std::vector<TopoDS_Shape> pieces = splitting.PiecesOf(part.Oriented(TopAbs_FORWARD));
      for (const TopoDS_Shape& piece : pieces) own.Add(piece);
      // An uncut cell needs no exchange; a split one gives way to a compound of its pieces.
      if (pieces.size() == 1 && pieces.front().IsSame(part)) continue;
      exchange->Replace(part.Oriented(TopAbs_FORWARD), pieces.size() == 1 ? pieces.front() : TopoDS_Shape(Gather(pieces)));
    }
  std::vector<TopoDS_Shape> faces;
  for (const TopoDS_Shape& other : others) {
    faces.push_back(exchange->Apply(other));
    // Collected after the exchange, so that these are the same edges that the pieces of the caps
    // have.
    for (const TopoDS_Edge& edge : EdgesIn(faces.back())) inner.Add(edge);
  }
  std::vector<TopoDS_Shape> pieces;
  for (const TopoDS_Shape& cap : caps)
    for (const TopoDS_Shape& piece : splitting.PiecesOf(cap)) pieces.push_back(piece);
  // The walls are the new edges, where the target cuts the caps; across pieces of the caps' own
  // edges the groups hang together.
  const std::vector<std::size_t> groups = GroupFaces(pieces, [&](const TopoDS_Shape& iEdge) { return !own.Contains(iEdge); });
  std::vector<bool> isKept(pieces.size(), false);
  // A group stays when it hangs on one of the other faces. The flag stands at the group's index,
  // so one such piece keeps them all.
  for (std::size_t i = 0; i < pieces.size(); i++)
    for (const TopoDS_Edge& edge : EdgesIn(pieces[i])) isKept[groups[i]] = isKept[groups[i]] || inner.Contains(edge);
  for (std::size_t i = 0; i < pieces.size(); i++)
    if (isKept[groups[i]]) faces.push_back(pieces[i]);
  // No piece of a cap was kept.
  if (faces.size() == others.size()) return false;
  // Faces beside the caps were changed by the exchange and not by the splitting, so each kind has
  // to be followed its own way.
  Take(faces, [&](const TopoDS_Shape& iOld) {
    if (iOld.ShapeType() == TopAbs_FACE && !isCap.Contains(iOld)) return std::vector{exchange->Apply(iOld)};
    return splitting.PiecesOf(iOld);
  });
  return true;
}

void ToolTrimmer::Translate(TrimSewResult& ioResult) const {
  TopTools_MapOfShape refused;
  for (const TopoDS_Shape& cell : ioResult.Refused) refused.Add(cell);
  // The set above holds the old entries; the list is filled anew with cells of the first tool.
  ioResult.Refused.clear();
  for (int i = 1; i <= _Cells.Size(); i++) {
    const std::vector<TopoDS_Shape>& images = _Images[static_cast<std::size_t>(i) - 1];
    if (std::ranges::any_of(images, [&](const TopoDS_Shape& iImage) { return refused.Contains(iImage); }))
      ioResult.Refused.push_back(_Cells(i));
    // Joins two steps: from the first tool's cell to its images in the trimmed tool, and from
    // these to the result. A cell that was trimmed away gets an empty list.
    TopTools_ListOfShape last;
    for (const TopoDS_Shape& image : images)
      if (const TopTools_ListOfShape* const next = ioResult.Images.Seek(image))
        for (const TopoDS_Shape& shape : *next) last.Append(shape);
    // Without a shape there is nothing that the images could belong to.
    if (!ioResult.Shape.IsNull()) ioResult.Images.Bind(_Cells(i), last);
  }
}
