#include "round/StripOpenings.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <TopTools_MapOfShape.hxx>
#include <algorithm>
#include <deque>
#include <set>

#include "engine/ZorShapeParts.h"
#include "round/StripSplitting.h"

namespace {

// A strip as it was cut.
struct CutStrip {
  StripFaces Strip;
  std::vector<TopoDS_Face> Tools;
  StripSplitting Splitting;
};

bool AreAlike(const TopoDS_Edge& iFirst, const TopoDS_Edge& iSecond) {
  const auto hasNone = [](const TopoDS_Edge& iEdge) { return iEdge.IsNull() || BRep_Tool::Degenerated(iEdge); };
  if (hasNone(iFirst) || hasNone(iSecond)) return hasNone(iFirst) && hasNone(iSecond);
  constexpr int steps = 6;
  const BRepAdaptor_Curve first(iFirst), second(iSecond);
  const auto at = [](const BRepAdaptor_Curve& iCurve, int iStep) {
    return iCurve.Value(iCurve.FirstParameter() + (iCurve.LastParameter() - iCurve.FirstParameter()) * iStep / steps);
  };
  for (int step = 0; step <= steps; ++step)
    if (at(first, step).Distance(at(second, step)) > 1e-7) return false;
  return true;
}
bool AreAlike(const TopoDS_Face& iFirst, const TopoDS_Face& iSecond) {
  const auto areEdgesAlike = [](const TopoDS_Edge& iOne, const TopoDS_Edge& iOther) { return AreAlike(iOne, iOther); };
  return iFirst.IsSame(iSecond) || std::ranges::equal(EdgesIn(iFirst), EdgesIn(iSecond), areEdgesAlike);
}
bool AreAlike(const StripFaces& iFirst, const StripFaces& iSecond) {
  const auto areTracksAlike = [](const StripTrack& iOne, const StripTrack& iOther) { return AreAlike(iOne.Edge, iOther.Edge); };
  return iFirst.Faces.size() == iSecond.Faces.size() && std::ranges::equal(iFirst.Tracks, iSecond.Tracks, areTracksAlike) &&
         AreAlike(iFirst.Ends[0].Edge, iSecond.Ends[0].Edge) && AreAlike(iFirst.Ends[1].Edge, iSecond.Ends[1].Edge);
}

// The cells of the other one, on the faces of this net.
void TakeCells(const StripFaces& iOther, StripFaces& ioStrip) {
  ioStrip.Faces = iOther.Faces;
  for (std::size_t i = 0; i < ioStrip.Tracks.size(); ++i) ioStrip.Tracks[i].Edge = iOther.Tracks[i].Edge;
  std::ranges::copy(iOther.Ends, ioStrip.Ends);
}

// Those that begin at its rim, and those behind a further rim.
std::set<int> FacesWithin(const SharpSolid& iSolid, const BallStrip::Opening& iOpening) {
  std::set<int> first, all;
  const auto addNeighbours = [&](int iFace, bool iIsSharp, std::set<int>& ioFaces) {
    for (const int border : iSolid.Net().GetFace(iFace).Borders) {
      const int mate = iSolid.Net().GetBorder(border).Mate;
      if (mate < 0 || (iIsSharp && iSolid.Net().IsSmooth(border))) continue;
      if (const int face = iSolid.Net().GetBorder(mate).Face; !iSolid.Net().GetBox(face).IsOut(iOpening.Place))
        ioFaces.insert(face);
    }
  };
  addNeighbours(iOpening.Face, false, first);
  for (const int face : first) addNeighbours(face, true, all);
  all.merge(first);
  return all;
}

// Whether all cuts were found: no piece lies in the open and on the same wall as well.
bool IsWhollyCut(const SharpSolid& iSolid, const StripChain& iChain, const StripSplitting& iSplitting) {
  TopTools_MapOfShape pieces[2][2];  // of the tracks, by wall, in the open and on it
  for (const StripTrack& track : iChain.Cells.Tracks)
    for (const TopoDS_Shape& piece : iSplitting.PiecesOf(track.Edge)) {
      double from, to;
      BRep_Tool::Range(TopoDS::Edge(piece), from, to);
      const bool isOnWall = iSolid.Net().IsInside(track.Face, track.OnSupport->Value((from + to) / 2), 1e-3 * iChain.Radius);
      pieces[track.Wall][isOnWall ? 1 : 0].Add(piece);
    }
  return std::ranges::all_of(iChain.Cells.Faces, [&](const TopoDS_Face& iFace) {
    return std::ranges::all_of(iSplitting.PiecesOf(iFace), [&](const TopoDS_Shape& iPiece) {
      const std::vector<TopoDS_Edge> around = EdgesIn(iPiece);
      const auto hasAny = [&](const TopTools_MapOfShape& iEdges) {
        return std::ranges::any_of(around, [&](const TopoDS_Edge& iEdge) { return iEdges.Contains(iEdge); });
      };
      return std::ranges::none_of(pieces, [&](const auto& iOfWall) { return hasAny(iOfWall[0]) && hasAny(iOfWall[1]); });
    });
  });
}

// To cut a strip takes longer than all else, and a solid that isn't rounded well enough is rounded again, with changes at few
// places: each thread keeps what it has cut last.
StripSplitting SplitStrip(const SharpSolid& iSolid, StripChain& ioChain, const std::vector<TopoDS_Face>& iTools) {
  constexpr std::size_t mostKept = 64;
  thread_local std::deque<CutStrip> kept;
  const bool isAlone = std::ranges::all_of(ioChain.Tips, [](const StripTip& iTip) {  // else others have its cells too
    return iTip.End.Edge.IsNull() && iTip.End.Corners[0].IsNull() && iTip.End.Corners[1].IsNull();
  });
  const auto areToolsAlike = [](const TopoDS_Face& iOne, const TopoDS_Face& iOther) { return AreAlike(iOne, iOther); };
  const auto known = std::ranges::find_if(kept, [&](const CutStrip& iCut) {
    return isAlone && std::ranges::equal(iCut.Tools, iTools, areToolsAlike) && AreAlike(iCut.Strip, ioChain.Cells);
  });
  if (known != kept.end()) {
    TakeCells(known->Strip, ioChain.Cells);
    return known->Splitting;
  }
  std::optional<StripSplitting> best;
  for (const double tolerance : {1e-5, 1e-4, 1e-6}) {
    StripSplitting next(ioChain.Cells, iTools, tolerance * ioChain.Radius);
    const bool isDone = next.IsDone() && IsWhollyCut(iSolid, ioChain, next);
    if (isDone || !best) best = std::move(next);
    if (isDone) break;
  }
  if (isAlone) kept.push_back({ioChain.Cells, iTools, *best});
  if (kept.size() > mostKept) kept.pop_front();
  return *best;
}

}  // namespace

void TrimAtOpenings(const SharpSolid& iSolid, StripChain& ioChain) {
  if (ioChain.Way.Openings.empty()) return;
  std::set<int> walls;
  for (const BallPatch& patch : ioChain.Way.Patches)
    for (int i = 0; i < 2; ++i) walls.insert(patch.Stations[0].On[i].Face);
  std::set<int> faces;
  for (const BallStrip::Opening& opening : ioChain.Way.Openings) faces.merge(FacesWithin(iSolid, opening));
  std::vector<TopoDS_Face> within;
  for (const int face : faces)
    if (!walls.contains(face)) within.push_back(iSolid.Net().GetFace(face).Face);
  if (within.empty()) return;
  const StripSplitting splitting = SplitStrip(iSolid, ioChain, within);
  if (!splitting.IsDone()) return;

  // In the open a track has no wall.
  StripFaces trimmed;
  TopTools_MapOfShape open, edges;
  for (const StripTrack& track : ioChain.Cells.Tracks)
    for (const TopoDS_Shape& piece : splitting.PiecesOf(track.Edge)) {
      double from, to;
      BRep_Tool::Range(TopoDS::Edge(piece), from, to);
      if (iSolid.Net().IsInside(track.Face, track.OnSupport->Value((from + to) / 2), 1e-3 * ioChain.Radius)) {
        trimmed.Tracks.push_back(track);
        trimmed.Tracks.back().Edge = TopoDS::Edge(piece);
      } else {
        open.Add(piece);
      }
    }
  for (std::size_t f = 0; f < ioChain.Cells.Faces.size(); ++f)
    for (const TopoDS_Shape& piece : splitting.PiecesOf(ioChain.Cells.Faces[f])) {
      const std::vector<TopoDS_Edge> around = EdgesIn(piece);
      if (std::ranges::any_of(around, [&](const TopoDS_Edge& iEdge) { return open.Contains(iEdge); })) continue;
      trimmed.Faces.push_back(TopoDS::Face(piece));
      trimmed.Supports.push_back(ioChain.Cells.Supports[f]);
      for (const TopoDS_Edge& edge : around) edges.Add(edge);
    }
  if (trimmed.Faces.empty()) return;
  std::erase_if(trimmed.Tracks, [&](const StripTrack& iTrack) { return !edges.Contains(iTrack.Edge); });
  for (int tip = 0; tip < 2; ++tip) {
    StripEnd& end = trimmed.Ends[tip] = ioChain.Cells.Ends[tip];
    if (end.Edge.IsNull()) continue;
    const std::vector<TopoDS_Shape> pieces = splitting.PiecesOf(end.Edge);
    if (pieces.size() != 1 || !edges.Contains(pieces[0])) return;
    end.Edge = TopoDS::Edge(pieces[0]);
    for (TopoDS_Vertex& corner : end.Corners) corner = TopoDS::Vertex(splitting.PiecesOf(corner)[0]);
  }
  ioChain.Cells = trimmed;
}
