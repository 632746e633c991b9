/*
 * Hangs leaning strips from chains of rim edges and joins them into faces with common side edges.
 * ChainRim puts loose edges in order; Hang then builds a surface for each edge, a corner between
 * neighbours and sides at free ends, lets CloseTips settle how far down the sides go, and only
 * then makes the faces. Levels grow downwards along the strips, so the smaller of two levels is
 * the higher place. Results pile up in the members, so one object can hang several chains, and its
 * strips stay in the order of the edges.
 */
#include "lean/DraftSkins.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepLib.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_ConicalSurface.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <gp_Circ.hxx>
#include <gp_Pln.hxx>

// Edges are linked through shared vertices, not through points that merely coincide, and in the
// sense of their orientation. Where several unused edges go on from a vertex, the first in the
// input is taken.
std::vector<RimChain> ChainRim(const std::vector<RimEdge>& iEdges) {
  TopTools_IndexedMapOfShape vertices;
  std::vector<std::vector<std::size_t>> starting, ending;
  std::vector<int> starts, ends;
  const auto note = [&](const TopoDS_Vertex& iVertex) {
    const int index = vertices.Add(iVertex) - 1;
    starting.resize(vertices.Extent());
    ending.resize(vertices.Extent());
    return index;
  };
  for (std::size_t k = 0; k < iEdges.size(); ++k) {
    starts.push_back(note(TopExp::FirstVertex(iEdges[k].Edge, true)));
    starting[starts[k]].push_back(k);
    ends.push_back(note(TopExp::LastVertex(iEdges[k].Edge, true)));
    ending[ends[k]].push_back(k);
  }
  std::vector<char> isUsed(iEdges.size());
  std::vector<RimChain> chains;
  // The first pass starts only at edges that no other edge leads to; what is left after it belongs
  // to rings, which may start anywhere. Without this order an open chain could be entered in its
  // middle and fall into two.
  for (const bool isRing : {false, true})
    for (std::size_t first = 0; first < iEdges.size(); ++first) {
      if (isUsed[first] || (!isRing && !ending[starts[first]].empty())) continue;
      RimChain chain;
      for (std::size_t at = first;;) {
        isUsed[at] = 1;
        chain.Edges.push_back(iEdges[at]);
        const std::vector<std::size_t>& next = starting[ends[at]];
        const auto found = std::ranges::find_if(next, [&](std::size_t iNext) { return !isUsed[iNext]; });
        // Set anew at each step, so the value that stays is whether the last edge ends where the
        // first one starts.
        chain.IsClosed = ends[at] == starts[first];
        if (found == next.end()) break;
        at = *found;
      }
      chains.push_back(chain);
    }
  return chains;
}

// Along the ruling, while DepthBelow measures along the levels; Cosine converts between them. With
// 0.8, a drop of 8 needs a ruling of 10. A positive _Length overrides the level.
double DraftSkins::LengthBelow(const DraftWay::Span& iSpan) const {
  return _Length > 0 ? _Length : (_Level - iSpan.Low) / _Way.Cosine;
}
double DraftSkins::DepthBelow(const TopoDS_Vertex& iTop) const {
  return _Length > 0 ? _Length * _Way.Cosine : _Level - _Way.LevelOf(iTop);
}

void DraftSkins::Hang(const RimChain& iRim) {
  const std::size_t count = iRim.Edges.size();
  std::vector<DraftStrip> strips;
  std::optional<Closing> closing;
  for (const RimEdge& edge : iRim.Edges) {
    const double length = LengthBelow(_Way.SpanOf(edge.Edge));
    if (length < 1e-6) throw DraftFailure{"an edge lies below its strip", edge.Edge};
    strips.push_back(HangStrip(_Way, edge.Edge, edge.Wall, length));
    if (!strips.back().IsPlane && !strips.back().IsCone) strips.back().Depth = length * _Way.Cosine;
    // Only in a ring of one or two edges is a closing cone handled here; longer rims are left to
    // CloseTips.
    if (!strips.back().IsCone || !iRim.IsClosed || count > 2) continue;
    const Handle(Geom_ConicalSurface) cone = Handle(Geom_ConicalSurface)::DownCast(strips.back().Surface);
    const double tip = _Way.LevelOf(cone->Apex());
    // Goes on if the cone doesn't narrow along its axis or the strip ends before the tip. From
    // level 0, a length of 10 with a Cosine of 0.8 reaches level 8: a tip at 12 does no harm, one
    // at 6 must be closed.
    if (cone->SemiAngle() >= 0 || tip >= _Way.LevelOf(strips.back().Ends[0]) + length * _Way.Cosine + 1e-6) continue;
    if (!_BeforeTip || count != 2) throw DraftFailure{"a cone closes above the ground", edge.Edge};
    if (!closing) closing = CloseCone(edge, strips.back(), tip);
  }
  std::vector<DraftCorner> corners(count);  // behind each strip
  for (std::size_t k = 0; k < count; ++k) {
    if (k + 1 == count && !iRim.IsClosed) break;
    // Corner k lies between strip k and the next one, and in a ring the last corner leads back to
    // strip 0. A ring of one strip meets itself there.
    const DraftStrip &before = strips[k], &behind = strips[(k + 1) % count];
    corners[k] = StartCorner(_Way, before.Ends[1], {before.Surface, before.Params[1], before.Normal[1]},
                             {behind.Surface, behind.Params[0], behind.Normal[0]}, before.Ruling[1]);
  }
  std::vector<Outline> outlines(count);
  if (!iRim.IsClosed) {
    // A free end has no corner, so CloseTips adds nothing there, and its side has to be put in
    // here.
    outlines[0].From.push_back(EndRim(iRim.Edges[0], strips[0], 0));
    outlines[count - 1].To.push_back(EndRim(iRim.Edges[count - 1], strips[count - 1], 1));
    _Ends.push_back(outlines[0].From[0].Edge);
    _Ends.push_back(outlines[count - 1].To[0].Edge);
  }
  CloseTips(strips, iRim.IsClosed, corners, outlines, closing);
  for (std::size_t k = 0; k < count; ++k) {
    const DraftStrip& strip = strips[k];
    _Strips.push_back(
        MakeFace(strip.Surface, strip.Edge, strip.Image, strip.Params[0], strip.Tangent[0], strip.Ruling[0], outlines[k]));
    _Faces.Append(_Strips.back());
  }
}

// Strips that come to an end too early are closed there, the highest end first; from there on their neighbours meet each other.
// Then all sides are known.
void DraftSkins::CloseTips(const std::vector<DraftStrip>& iStrips, bool iIsClosed, std::vector<DraftCorner>& ioCorners,
                           std::vector<Outline>& ioOutlines, const std::optional<Closing>& iClosing) {
  const int count = int(iStrips.size());
  std::vector<int> next(count), before(count);
  for (int k = 0; k < count; ++k) {
    // Neighbours are kept as links, so that a strip that has ended can be taken out; -1 stands for
    // a free end.
    next[k] = k + 1 < count ? k + 1 : iIsClosed ? 0 : -1;
    before[k] = k > 0 ? k - 1 : iIsClosed ? count - 1 : -1;
  }
  // One side serves both strips at a corner. It goes to the neighbour linked at the moment, so it
  // must be added before the links change.
  const auto addSide = [&](int iCorner, const DraftSide& iSide) {
    ioOutlines[iCorner].To.push_back(iSide);
    ioOutlines[next[iCorner]].From.push_back(iSide);
  };
  std::vector<char> isDone(count);
  // Each round ends one strip, and at least two are left over. Tips are searched afresh each time,
  // because a closed strip gives its neighbours a new corner.
  for (int left = count; left > 2; --left) {
    int first = -1;
    DraftTip tip;
    for (int k = 0; k < count; ++k) {
      if (isDone[k] || next[k] < 0 || before[k] < 0) continue;
      const DraftCorner &from = ioCorners[before[k]], &to = ioCorners[k];
      const double level = std::max(_Way.LevelOf(from.Top) + DepthBelow(from.Top), _Way.LevelOf(to.Top) + DepthBelow(to.Top));
      const std::optional<DraftTip> found = FindTip(_Way, iStrips[k], from, to, level);
      if (!found || (first >= 0 && _Way.LevelOf(found->Point) >= _Way.LevelOf(tip.Point))) continue;
      first = k;
      tip = *found;
    }
    if (first < 0) break;
    const int a = before[first], b = next[first];
    const TopoDS_Vertex vertex = MakeDraftVertex(tip.Point);
    BRep_Builder().UpdateVertex(vertex, 1e-6);
    // Both sides of the ending strip run down to the same vertex, which is how MakeFace recognises
    // a tip.
    for (const int k : {a, first})
      addSide(k, ioCorners[k].MakeSide(_Way, _Way.LevelOf(tip.Point) - _Way.LevelOf(ioCorners[k].Top), vertex));
    isDone[first] = 1;
    ++_Twists;
    // If strip 1 of 0, 1 and 2 ends, strip 0 is now followed by 2, and corner 0 starts again at
    // the tip between those two. Their outlines thus get a second side below the first.
    next[a] = b;
    before[b] = a;
    const auto placeOn = [&](const DraftStrip& iStrip, const gp_Pnt2d& iParams) {
      const gp_Pnt2d params = iStrip.IsPlane ? ParamsOnPlane(iStrip.Surface, tip.Point) : iParams;
      return SkinPlace{iStrip.Surface, params, iStrip.NormalAt(params, _Way.Pull)};
    };
    ioCorners[a] = StartCorner(_Way, vertex, placeOn(iStrips[a], tip.Params[0]), placeOn(iStrips[b], tip.Params[2]), _Way.Along);
  }
  // The corners still in use get their last side: to the closing of the cone if there is one, else
  // down to the deepest of what the corner and its two strips ask for.
  for (int k = 0; k < count; ++k)
    if (!isDone[k] && next[k] >= 0)
      addSide(k, iClosing ? ioCorners[k].MakeSide(_Way, iClosing->Level - _Way.LevelOf(ioCorners[k].Top), iClosing->End)
                          : ioCorners[k].MakeSide(
                                _Way, std::max({DepthBelow(ioCorners[k].Top), iStrips[k].Depth, iStrips[next[k]].Depth})));
}

// Both halves of the cone end in its tip, or a little beyond a disk on the way there.
DraftSkins::Closing DraftSkins::CloseCone(const RimEdge& iRim, const DraftStrip& iStrip, double iTip) {
  const Handle(Geom_ConicalSurface) cone = Handle(Geom_ConicalSurface)::DownCast(iStrip.Surface);
  ++_Twists;
  // The disk stays clear of the rim: at most nine tenths of the way up from the tip. With 5
  // requested and a tip 4 below the rim, it lies 3.6 before the tip. Hang calls this only with
  // _BeforeTip set.
  const double before = std::min(*_BeforeTip, 0.9 * (iTip - _Way.LevelOf(iStrip.Ends[0])));
  if (!(before > 0)) return {iTip, MakeDraftVertex(cone->Apex())};
  constexpr double wider = 1.01;  // than the cone there
  const gp_Ax2 axes(cone->Apex().Translated(_Way.Along * -before), gp_Dir(_Way.Along.Reversed()));
  const gp_Circ ring(axes, wider * before * std::tan(std::abs(cone->SemiAngle())));
  const TopoDS_Wire border = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(ring).Edge());
  _FlatEnds.push_back({BRepBuilderAPI_MakeFace(gp_Pln(gp_Ax3(axes)), border), iRim.Wall});
  _Faces.Append(_FlatEnds.back().Face);
  // The sides end halfway between disk and tip, so the strips pass through the disk, which is
  // slightly wider than the cone. No common end vertex is given in this case.
  return {iTip - before / 2, {}};
}

// Sides that end in one vertex need no edge below. The face looks where the wall did.
TopoDS_Face DraftSkins::MakeFace(const Handle(Geom_Surface) & iOn, const TopoDS_Edge& iUpper, const Handle(Geom2d_Curve) & iImage,
                                 const gp_Pnt2d& iParams, const gp_Vec& iTangent, const gp_Vec& iDown,
                                 const Outline& iSides) const {
  BRep_Builder make;
  TopoDS_Face face;
  make.MakeFace(face, iOn, 1e-7);
  gp_Pnt point;
  gp_Vec u, v;
  iOn->D1(iParams.X(), iParams.Y(), point, u, v);
  // The outline must have the face on its left, seen against the surface's normal.
  const bool isLeft = ((u ^ v) ^ iTangent) * iDown > 0;
  const bool isPlane = IsPlane(iOn), isRing = iSides.From[0].Edge.IsSame(iSides.To[0].Edge);
  TopoDS_Wire wire;
  make.MakeWire(wire);
  if (!iUpper.IsNull()) {
    make.Add(wire, iUpper);
    if (!isPlane) make.UpdateEdge(iUpper, iImage, face, BRep_Tool::Tolerance(iUpper));
  }
  for (const DraftSide& side : iSides.To) make.Add(wire, side.Edge.Oriented(TopAbs_FORWARD));
  for (const DraftSide& side : iSides.From) make.Add(wire, side.Edge.Oriented(TopAbs_REVERSED));
  if (!isPlane && isRing)
    for (std::size_t k = 0; k < iSides.To.size(); ++k) {
      const Handle(Geom2d_Curve)& to = iSides.To[k].Image[0], &from = iSides.From[k].Image[1];
      // A single strip around a ring has one edge as both its sides, with two images on the
      // surface. The first belongs to the forward use; if the wire is reversed below, the two uses
      // change places and so must the images.
      make.UpdateEdge(iSides.To[k].Edge, isLeft ? to : from, isLeft ? from : to, face, 1e-7);
    }
  else if (!isPlane) {
    for (const DraftSide& side : iSides.To) make.UpdateEdge(side.Edge, side.Image[0], face, BRep_Tool::Tolerance(side.Edge));
    for (const DraftSide& side : iSides.From) make.UpdateEdge(side.Edge, side.Image[1], face, BRep_Tool::Tolerance(side.Edge));
  }

  const DraftSide &from = iSides.From.back(), &to = iSides.To.back();
  const gp_Pnt2d start = from.Foot[1], end = to.Foot[0];
  // In a ring both sides share their end vertex too, but there the foot is a closed curve and not
  // a point.
  const bool isTip = from.End.IsSame(to.End) && !isRing;
  if (!isTip && isPlane) {
    BRepBuilderAPI_MakeEdge foot(from.End, to.End);
    if (!foot.IsDone()) throw DraftFailure{"a strip has no width", iUpper};
    make.Add(wire, foot.Edge().Oriented(TopAbs_REVERSED));
  } else if (!isPlane && start.Distance(end) > 1e-9) {
    TopoDS_Edge foot;
    make.MakeEdge(foot);
    // The direction has unit length, so the parameter is the distance on the parameter plane: from
    // (0, 0) to (3, 4) the range is 0 to 5.
    make.UpdateEdge(foot, new Geom2d_Line(start, gp_Dir2d(gp_Vec2d(start, end))), face, 1e-7);
    make.Range(foot, face, 0, start.Distance(end));
    make.Add(foot, from.End.Oriented(TopAbs_FORWARD));
    make.Add(foot, to.End.Oriented(TopAbs_REVERSED));
    if (isTip) {  // of a cone
      // All of this foot lies in the apex, so it has an image on the surface but no curve in
      // space.
      make.Degenerated(foot, true);
    } else {
      // The vertex may lie slightly off the end of the foot on this surface. Its tolerance is
      // widened to cover the gap with a tenth to spare.
      for (const auto& [vertex, params] : {std::pair(from.End, start), std::pair(to.End, end)})
        make.UpdateVertex(vertex, std::max(1e-7, 1.1 * BRep_Tool::Pnt(vertex).Distance(iOn->Value(params.X(), params.Y()))));
      if (!BRepLib::BuildCurve3d(foot, 1e-7)) throw DraftFailure{"a strip can't be closed", iUpper};
    }
    make.Add(wire, foot.Oriented(TopAbs_REVERSED));
  }
  wire.Closed(true);
  // With the strip on the right, wire and face are both reversed: the wire to bound the right
  // region, the face to look the other way.
  make.Add(face, isLeft ? wire : wire.Reversed());
  return isLeft ? face : TopoDS::Face(face.Reversed());
}
