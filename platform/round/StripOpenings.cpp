#include "round/StripOpenings.h"

#include <BOPTools_AlgoTools3D.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRep_Tool.hxx>
#include <IntTools_Context.hxx>
#include <TopTools_MapOfShape.hxx>
#include <algorithm>
#include <array>
#include <deque>
#include <iterator>
#include <map>
#include <set>

#include "engine/ZorShapeParts.h"
#include "round/AlikeCells.h"
#include "round/GrownWalls.h"
#include "round/LongerWalls.h"
#include "round/StripSplitting.h"
#include "round/StripSpots.h"

namespace {

// A strip as it was cut.
struct CutStrip {
  StripFaces Strip;
  StripSplitting::Tools Tools;
  StripSplitting Splitting;
};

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

// With these vertices at its ends, where they aren't null, in place of its own.
void ExchangeCorners(const StripChain& iChain, CutStrip& ioCut) {
  BRepTools_ReShape cells;
  bool isAny = false;
  for (const int end : {0, 1})
    for (const int wall : {0, 1}) {
      const TopoDS_Vertex &own = ioCut.Strip.Ends[end].Corners[wall], &given = iChain.Tips[end].End.Corners[wall];
      if (given.IsNull() || own.IsNull() || own.IsSame(given)) continue;
      cells.Replace(own.Oriented(TopAbs_FORWARD), given.Oriented(TopAbs_FORWARD));
      isAny = true;
    }
  if (!isAny) return;
  const auto exchange = [&](auto& ioCell) {
    if (!ioCell.IsNull()) static_cast<TopoDS_Shape&>(ioCell) = cells.Apply(ioCell);
  };
  ioCut.Splitting.Exchange(cells);
  for (TopoDS_Face& face : ioCut.Strip.Faces) exchange(face);
  for (StripTrack& track : ioCut.Strip.Tracks) exchange(track.Edge);
  for (StripEnd& end : ioCut.Strip.Ends) {
    exchange(end.Edge);
    for (TopoDS_Vertex& corner : end.Corners) exchange(corner);
  }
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
CutStrip SplitStrip(const SharpSolid& iSolid, StripChain& ioChain, const StripSplitting::Tools& iTools) {
  constexpr std::size_t mostKept = 64;
  thread_local std::deque<CutStrip> kept;
  // Others may have its corners, too, but not its cells between them.
  const bool isAlone = std::ranges::all_of(ioChain.Tips, [](const StripTip& iTip) { return iTip.End.Edge.IsNull(); });
  const auto areToolsAlike = [](const TopoDS_Face& iOne, const TopoDS_Face& iOther) { return AreAlike(iOne, iOther); };
  const auto known = std::ranges::find_if(kept, [&](const CutStrip& iCut) {
    return isAlone && std::ranges::equal(iCut.Tools.Whole, iTools.Whole, areToolsAlike) &&
           std::ranges::equal(iCut.Tools.Cut, iTools.Cut, areToolsAlike) && AreAlike(iCut.Strip, ioChain.Cells);
  });
  if (known != kept.end()) {
    CutStrip cut = *known;
    ExchangeCorners(ioChain, cut);
    TakeCells(cut.Strip, ioChain.Cells);
    return cut;
  }
  const bool isAtEnd = std::ranges::any_of(ioChain.Tips, &StripTip::IsCut);  // it may stop before that instead
  std::optional<StripSplitting> best;
  for (const double tolerance : {1e-5, 1e-4}) {
    StripSplitting next(ioChain.Cells, iTools, tolerance * ioChain.Radius);
    const bool isDone = next.IsDone() && IsWhollyCut(iSolid, ioChain, next);
    if (isDone || !best) best = std::move(next);
    if (isDone || isAtEnd) break;
  }
  const CutStrip cut{ioChain.Cells, iTools, *best};
  if (isAlone) kept.push_back(cut);
  if (kept.size() > mostKept) kept.pop_front();
  return cut;
}

// Loops of the supports' borders that lie between the strip's tracks and the edge. What interrupts the edge has them on both.
std::vector<std::vector<int>> FindCoveredLoops(const SharpSolid& iSolid, const StripChain& iChain) {
  const FaceNet& net = iSolid.Net();
  const double reach = 3 * iChain.Radius;
  std::map<int, Bnd_Box> places;  // by support
  for (const BallPatch& patch : iChain.Way.Patches)
    for (const BallStation& station : patch.Stations)
      for (const int i : {0, 1}) places[station.On[i].Face].Add(gp_Pnt(station.Point[i].XYZ()));
  const auto isCovered = [&](const gp_Pnt& iPoint, int iFace) {
    const gp_Vec point(iPoint.XYZ());
    StripSpot spot;
    if (NearestSpot(SpotsNear(iChain.Way, point, reach), point, reach, spot) >= reach) return false;
    const BallStation& ball = iChain.Way.Patches[spot.Patch].Stations[spot.Interval];
    return std::ranges::any_of(std::array{0, 1}, [&](int iContact) {
      const BallContact on = ContactAt(iChain.Way, spot, iContact);
      const gp_Vec inwards = ball.Normal[iContact] * (ball.Normal[0] * ball.Normal[1]) - ball.Normal[1 - iContact];
      return on.Face == iFace && (point - net.Evaluate(on.Face, on.Params).Point) * inwards > 0;
    });
  };
  std::vector<int> all;
  for (auto& [face, place] : places) {
    place.Enlarge(iChain.Radius);
    std::vector<int> rims = FindSharpBorders(net, face, place);
    std::erase_if(rims, [&](int iRim) {
      const int mate = net.GetBorder(iRim).Mate;
      if (mate < 0 || places.contains(net.GetBorder(mate).Face)) return true;  // the edge itself
      const BRepAdaptor_Curve curve(net.GetEdge(net.GetBorder(iRim).Edge));
      const double first = curve.FirstParameter(), last = curve.LastParameter();
      return !std::ranges::all_of(std::array{first, (first + last) / 2, last},
                                  [&](double iParam) { return isCovered(curve.Value(iParam), face); });
    });
    all.insert(all.end(), rims.begin(), rims.end());
  }
  std::vector<std::vector<int>> covered = PartRims(net, all);
  std::erase_if(covered, [&](const std::vector<int>& iPart) { return !IsClosedLoop(net, iPart); });
  return covered;
}

// Of such a loop those borders whose walls go on through the strip. Where one only reaches below a support it ends in line with
// the edge. None where a wall can't grow.
std::vector<int> FindRimsThroughEdge(const SharpSolid& iSolid, const StripChain& iChain, std::vector<int> iLoop) {
  const FaceNet& net = iSolid.Net();
  const double hair = 1e-4 * iChain.Radius;
  std::set<int> supports;
  for (const int rim : iLoop) supports.insert(net.GetBorder(rim).Face);
  std::erase_if(iLoop, [&](int iRim) {
    const BRepAdaptor_Curve curve(net.GetEdge(net.GetBorder(iRim).Edge));
    const gp_Vec middle(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2).XYZ());
    return std::ranges::all_of(supports, [&](int iFace) {
      return (net.Evaluate(iFace, net.FindFoot(iFace, middle)).Point - middle).Magnitude() < hair;
    });
  });
  const auto canGrow = [&](int iRim) { return CanGrow(net, iRim, iChain.Of.Sign); };
  return std::ranges::all_of(iLoop, canGrow) ? iLoop : std::vector<int>();
}

// What the strip runs into there: the faces at the vertex that aren't beside the edge, and those that follow them.
std::set<int> FindFacesAtEnd(const SharpSolid& iSolid, const StripChain& iChain, const StripTip& iTip) {
  const gp_Vec vertex = iSolid.PointOf(iTip.Vertex);
  Bnd_Box place;
  for (const StripSpot& spot : SpotsNear(iChain.Way, vertex, 4 * iChain.Radius)) {
    const BallStation& ball = iChain.Way.Patches[spot.Patch].Stations[spot.Interval];
    if (std::abs((spot.Point - vertex) * ball.Along) > 2 * iChain.Radius) continue;
    for (const int i : {0, 1}) {
      const BallContact on = ContactAt(iChain.Way, spot, i);
      place.Add(gp_Pnt(iSolid.Net().Evaluate(on.Face, on.Params).Point.XYZ()));
    }
  }
  std::vector<int> way = iSolid.FindCaps(iTip.Vertex, iTip.Edge);
  std::set<int> faces(way.begin(), way.end());
  for (std::size_t k = 0; k < way.size() && !place.IsVoid(); ++k)
    for (const int border : iSolid.Net().GetFace(way[k]).Borders) {
      const int mate = iSolid.Net().GetBorder(border).Mate, next = mate < 0 ? -1 : iSolid.Net().GetBorder(mate).Face;
      if (next < 0 || iSolid.BorderOn(iTip.Edge, next) >= 0 || iSolid.Net().GetBox(next).IsOut(place)) continue;
      if (faces.insert(next).second) way.push_back(next);
    }
  return faces;
}

// Whether the strip touches a free face along a track, as it does past its edge's end where a wall goes on beyond a seam. It
// doesn't end there, and where surfaces touch in a line the engine may look for their meeting for ever, unless both are plain. A
// torus is plain to plain strips alone.
bool IsBelowTrack(const FaceNet& iNet, const StripChain& iChain, int iFace) {
  const auto isPlain = [](const TopoDS_Face& iOfStrip) {
    return BRepAdaptor_Surface(iOfStrip, false).GetType() <= GeomAbs_Torus;
  };
  const GeomAbs_SurfaceType type = iNet.GetFace(iFace).Surface->GetType();
  if (type < GeomAbs_Torus || (type == GeomAbs_Torus && std::ranges::all_of(iChain.Cells.Faces, isPlain))) return false;
  const auto touches = [&](const BallStation& iBall, int iContact) {
    const gp_Vec& point = iBall.Point[iContact];
    if (iNet.GetBox(iFace).IsOut(gp_Pnt(point.XYZ()))) return false;
    const double hair = 1e-4 * iBall.Radius;
    const gp_Pnt2d foot = iNet.FindFoot(iFace, point);
    const SurfacePoint at = iNet.Evaluate(iFace, foot);
    return at.IsGood && (at.Point - point).Magnitude() < hair && (at.Normal ^ iBall.Normal[iContact]).Magnitude() < SmoothAngle &&
           iNet.IsInside(iFace, foot, hair);
  };
  return std::ranges::any_of(iChain.Way.Patches, [&](const BallPatch& iPatch) {
    return std::ranges::any_of(iPatch.Stations, [&](const BallStation& iBall) { return touches(iBall, 0) || touches(iBall, 1); });
  });
}

// Where a strip adds matter beyond the edge's end, or lays open what matter hid, the faces there go on up to it. These are their
// rims on the wall on which the strip reaches past the first of them; none where all that ends it is there already.
std::vector<int> FindRimsAtEnd(const SharpSolid& iSolid, const StripChain& iChain, const StripTip& iTip) {
  constexpr std::size_t mostRims = 4;
  const FaceNet& net = iSolid.Net();
  const gp_Vec vertex = iSolid.PointOf(iTip.Vertex);
  const double reach = 4 * iChain.Radius;
  StripSpot spot;
  if (NearestSpot(SpotsNear(iChain.Way, vertex, reach), vertex, iChain.Radius, spot) >= reach) return {};
  const gp_Vec& along = iChain.Way.Patches[spot.Patch].Stations[spot.Interval].Along;
  for (const int i : {0, 1}) {
    const BallContact on = ContactAt(iChain.Way, spot, i);
    gp_Vec across = net.Evaluate(on.Face, on.Params).Point - vertex;
    across -= along * (across * along);
    std::vector<int> rims;
    bool isPast = false;
    for (int at = iTip.Vertex, before = iTip.Edge; !isPast && rims.size() < mostRims;) {
      const std::vector<int>& edges = iSolid.EdgesAt(at);
      const auto next =
          std::ranges::find_if(edges, [&](int iEdge) { return iEdge != before && iSolid.BorderOn(iEdge, on.Face) >= 0; });
      if (next == edges.end() || !CanGoOn(net, iSolid.BorderOn(*next, on.Face), iChain.Of.Sign)) break;
      rims.push_back(iSolid.BorderOn(*next, on.Face));
      before = *next;
      at = iSolid.WayAlong(*next, at).Vertex;
      isPast = (iSolid.PointOf(at) - vertex) * across > across.SquareMagnitude();
    }
    if (isPast && rims.size() > 1) return rims;
  }
  return {};
}

// What ends a strip at its openings: walls that run through it, and those that go on up to it.
struct OpeningWalls {
  std::vector<TopoDS_Face> Through;
  std::vector<LongerWall> Longer;
  std::vector<TopoDS_Edge> Rims;  // of these, on the strip's supports
  struct Mouth {                  // of what interrupts the edge: between the walls beyond these borders all is open
    std::vector<int> Rims;
    Bnd_Box Place;
  };
  std::vector<Mouth> Mouths;
};
OpeningWalls FindOpeningWalls(const SharpSolid& iSolid, const StripChain& iChain) {
  const FaceNet& net = iSolid.Net();
  const auto canGoOn = [&](int iRim) { return CanGoOn(net, iRim, iChain.Of.Sign); };
  OpeningWalls result;
  std::set<int> walls, faces, rims;
  for (const BallPatch& patch : iChain.Way.Patches)
    for (int i = 0; i < 2; ++i) walls.insert(patch.Stations[0].On[i].Face);
  for (const BallStrip::Opening& opening : iChain.Way.Openings) {
    Bnd_Box place = opening.Place;
    place.Enlarge(iChain.Radius);
    std::vector<int> near = FindSharpBorders(net, opening.Face, place);
    std::erase_if(near, [&](int iRim) { return !canGoOn(iRim); });
    // Others may begin beside one whose own walls are there already, or can't go on like that.
    const bool isStraight = canGoOn(FindRim(net, opening, 0)) && canGoOn(FindRim(net, opening, 1));
    const std::vector<TopoDS_Face> grown = isStraight ? std::vector<TopoDS_Face>() : MakeGrownWalls(net, opening, iChain.Of.Sign);
    result.Through.insert(result.Through.end(), grown.begin(), grown.end());
    if (grown.empty()) rims.insert(near.begin(), near.end());
    if (!isStraight && grown.empty()) faces.merge(FacesWithin(iSolid, opening));
  }
  for (const std::vector<int>& loop : FindCoveredLoops(iSolid, iChain)) {
    const auto isOnFirst = [&](int iRim) { return net.GetBorder(iRim).Face == net.GetBorder(loop[0]).Face; };
    const bool isOnOne = std::ranges::all_of(loop, isOnFirst);
    if (const std::vector<int> through = isOnOne ? std::vector<int>() : FindRimsThroughEdge(iSolid, iChain, loop);
        !through.empty()) {
      Bnd_Box place;
      for (const int rim : through) BRepBndLib::Add(net.GetEdge(net.GetBorder(rim).Edge), place);
      place.Enlarge(iChain.Radius);
      const std::vector<TopoDS_Face> grown = MakeGrownWalls(net, through, place, iChain.Of.Sign);
      result.Through.insert(result.Through.end(), grown.begin(), grown.end());
      result.Mouths.push_back({through, place});
      continue;
    }
    if (isOnOne && std::ranges::all_of(loop, canGoOn)) {
      if (LeadsOn(net, loop)) rims.insert(loop.begin(), loop.end());  // a pocket is filled, a stud goes
      continue;
    }
    BallStrip::Opening opening{net.GetBorder(loop[0]).Face, {}};
    for (const int rim : loop) BRepBndLib::Add(net.GetEdge(net.GetBorder(rim).Edge), opening.Place);
    faces.merge(FacesWithin(iSolid, opening));
  }
  for (const StripTip& tip : iChain.Tips) {
    if (!tip.IsCut) continue;
    const std::vector<int> ends = FindRimsAtEnd(iSolid, iChain, tip);
    if (ends.empty())
      std::ranges::copy_if(FindFacesAtEnd(iSolid, iChain, tip), std::inserter(faces, faces.end()),
                           [&](int iFace) { return !IsBelowTrack(net, iChain, iFace); });
    else
      std::ranges::copy(MakeLongerWalls(net, ends, iChain.Of.Sign, iChain.Radius), std::back_inserter(result.Longer));
  }
  for (const int face : faces) {
    if (walls.contains(face)) continue;
    result.Through.push_back(net.GetFace(face).Face);
    for (const int border : net.GetFace(face).Borders)
      if (const int mate = net.GetBorder(border).Mate; mate >= 0 && walls.contains(net.GetBorder(mate).Face))
        result.Rims.push_back(net.GetEdge(net.GetBorder(border).Edge));
  }
  for (const std::vector<int>& part : PartRims(net, {rims.begin(), rims.end()}))
    std::ranges::copy(MakeLongerWalls(net, part, iChain.Of.Sign, iChain.Radius), std::back_inserter(result.Longer));
  return result;
}

}  // namespace

void TrimAtOpenings(const SharpSolid& iSolid, StripChain& ioChain) {
  const OpeningWalls walls = FindOpeningWalls(iSolid, ioChain);
  if (walls.Through.empty() && walls.Longer.empty()) return;
  std::vector<TopoDS_Face> longer;
  for (const LongerWall& wall : walls.Longer) longer.push_back(wall.Face);
  const CutStrip cut = SplitStrip(iSolid, ioChain, {walls.Through, longer, walls.Rims});
  const StripSplitting& splitting = cut.Splitting;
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
  const Handle(IntTools_Context) context = new IntTools_Context;
  const auto isInMouth = [&](const TopoDS_Face& iPiece) {
    gp_Pnt inside;
    gp_Pnt2d params;
    return !walls.Mouths.empty() && BOPTools_AlgoTools3D::PointInFace(iPiece, inside, params, context) == 0 &&
           std::ranges::any_of(walls.Mouths, [&](const OpeningWalls::Mouth& iMouth) {
             return !iMouth.Place.IsOut(inside) &&
                    IsBetweenWalls(iSolid.Net(), iMouth.Rims, gp_Vec(inside.XYZ()), ioChain.Of.Sign);
           });
  };
  TopTools_MapOfShape outline;
  for (const TopoDS_Face& face : ioChain.Cells.Faces)
    for (const TopoDS_Edge& edge : EdgesIn(face))
      for (const TopoDS_Shape& piece : splitting.PiecesOf(edge)) outline.Add(piece);
  for (std::size_t f = 0; f < ioChain.Cells.Faces.size(); ++f)
    for (const TopoDS_Shape& piece : splitting.PiecesOf(ioChain.Cells.Faces[f])) {
      const std::vector<TopoDS_Edge> around = EdgesIn(piece);
      if (std::ranges::any_of(around, [&](const TopoDS_Edge& iEdge) { return open.Contains(iEdge); })) continue;
      if (std::ranges::none_of(around, [&](const TopoDS_Edge& iEdge) { return outline.Contains(iEdge); }))
        continue;  // within one
      if (isInMouth(TopoDS::Face(piece))) continue;
      trimmed.Faces.push_back(TopoDS::Face(piece));
      trimmed.Supports.push_back(ioChain.Cells.Supports[f]);
      for (const TopoDS_Edge& edge : around) edges.Add(edge);
    }
  if (trimmed.Faces.empty()) return;
  const TopTools_MapOfShape onStrip = edges;
  for (std::size_t k = 0; k < longer.size(); ++k) {
    TopTools_MapOfShape beyond;
    for (const TopoDS_Shape& piece : splitting.PiecesOf(EdgesIn(cut.Tools.Cut[k])[walls.Longer[k].Top])) beyond.Add(piece);
    for (const TopoDS_Shape& piece : splitting.PiecesOf(cut.Tools.Cut[k])) {
      const std::vector<TopoDS_Edge> around = EdgesIn(piece);
      const auto isAnyIn = [&](const TopTools_MapOfShape& iEdges) {
        return std::ranges::any_of(around, [&](const TopoDS_Edge& iEdge) { return iEdges.Contains(iEdge); });
      };
      if (isAnyIn(beyond) || !isAnyIn(onStrip)) continue;
      trimmed.Faces.push_back(TopoDS::Face(piece));
      trimmed.Supports.push_back({walls.Longer[k].Of, -1, -1});
    }
  }
  std::erase_if(trimmed.Tracks, [&](const StripTrack& iTrack) { return !edges.Contains(iTrack.Edge); });
  for (int tip = 0; tip < 2; ++tip) {
    StripEnd& end = trimmed.Ends[tip] = ioChain.Cells.Ends[tip];
    if (end.Edge.IsNull()) continue;
    const std::vector<TopoDS_Shape> pieces = splitting.PiecesOf(end.Edge);
    if (ioChain.Tips[tip].IsCut) {
      if (std::ranges::any_of(pieces, [&](const TopoDS_Shape& iPiece) { return edges.Contains(iPiece); })) return;
      end = {};
      continue;
    }
    if (pieces.size() != 1 || !edges.Contains(pieces[0])) {
      if (ioChain.Tips[tip].How == StripFinish::Cap) TipRef{&ioChain, tip}.Refuse();
      return;
    }
    end.Edge = TopoDS::Edge(pieces[0]);
    for (TopoDS_Vertex& corner : end.Corners) corner = TopoDS::Vertex(splitting.PiecesOf(corner)[0]);
  }
  ioChain.Cells = trimmed;
}
