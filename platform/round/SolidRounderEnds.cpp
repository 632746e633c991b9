#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <algorithm>
#include <cmath>
#include <deque>
#include <numeric>

#include "engine/ZorShapeParts.h"
#include "round/SolidRounderRun.h"
#include "round/StripSplitting.h"

// The faces that a cluster puts into the solid. False where an end can't be closed: its chain is then refused and the tip bad.
bool SolidRounderRun::Make(StripCluster& ioCluster) {
  std::set<int> balls, mitres, steps;
  std::set<Strait*> straits;
  for (const int chain : ioCluster.Chains)
    for (const StripTip& tip : _Plan.Chains[chain].Tips) {
      if (tip.Edge >= 0 && tip.How == StripFinish::Ball) {
        const TightTurn* const turn = FindTurn(tip.Vertex);
        balls.insert(turn ? turn->Ends[0] : tip.Vertex);
      }
      if (tip.Edge >= 0 && tip.How == StripFinish::Mitre) mitres.insert(tip.Vertex);
      if (tip.Edge >= 0 && tip.How == StripFinish::Step) steps.insert(tip.Vertex);
      if (tip.Edge >= 0 && tip.How == StripFinish::Strait) straits.insert(FindStrait(chain, tip.Vertex));
    }
  std::map<int, gp_Vec> centres;
  bool isSound = true;
  for (const int vertex : balls) isSound = FitBall(vertex, centres[vertex]) && isSound;
  for (const int vertex : steps) isSound = isSound && EndAtStep(vertex);
  for (Strait* const strait : straits) isSound = isSound && EndAtStrait(*strait);
  if (!isSound) return false;
  for (const int index : ioCluster.Chains)
    for (int tip = 0; tip < 2 && !_Plan.Chains[index].IsClosed; ++tip) {
      StripChain& chain = _Plan.Chains[index];
      const StripTip& end = chain.Tips[tip];
      if (end.How == StripFinish::Joint || end.IsHalfway)
        chain.IsRefused = !(end.IsHalfway ? EndHalfway(chain, tip) : GoOnFromOpenEnd(chain, tip));
      else if (end.How == StripFinish::Stop)
        chain.IsRefused = !CutBack(index, tip);
      chain.Tips[tip].IsBad = chain.IsRefused;
      if (chain.IsRefused) return false;
    }
  for (const int index : ioCluster.Chains) {
    StripChain& chain = _Plan.Chains[index];
    for (int tip = 0; tip < 2 && !chain.IsClosed; ++tip)
      if (chain.Tips[tip].How == StripFinish::Point && !MakePoint(chain, tip)) chain.IsRefused = chain.Tips[tip].IsBad = true;
    if (chain.IsRefused) return false;
    chain.Surfaces = MakeStripSurfaces(chain.Way);
    for (int tip = 0; tip < 2 && !chain.IsClosed; ++tip)
      if ((chain.Tips[tip].How == StripFinish::Cap && !MakeCap(chain, tip)) ||
          (chain.Tips[tip].How == StripFinish::Border && !MakeBorderEnd(chain, tip, ioCluster))) {
        chain.IsRefused = chain.Tips[tip].IsBad = true;
        isSound = false;
      }
  }
  for (const int vertex : mitres) isSound = isSound && MakeMitre(vertex);
  for (const int vertex : balls) isSound = isSound && EndAtCorner(vertex);
  for (const int index : ioCluster.Chains) {
    StripChain& chain = _Plan.Chains[index];
    if (!isSound) break;
    for (StripTip& tip : chain.Tips)  // the strip beyond a mitre has made its edge already
      if (tip.Edge >= 0 && tip.How == StripFinish::Mitre)
        for (const ChainEnd& ending : _Plan.Endings[tip.Vertex])
          if (const StripFaces& cells = _Plan.Chains[ending.Chain].Cells; ending.Chain != index && !cells.Faces.empty())
            tip.End.Edge = cells.Ends[ending.Tip].Edge;
    MakeCells(chain, ioCluster);
    // On a short edge both ends may cross each other.
    const auto isTurned = [](const StripTrack& iTrack) {
      double from, to;
      BRep_Tool::Range(iTrack.Edge, from, to);
      return from >= to;
    };
    if (std::ranges::any_of(chain.Cells.Tracks, isTurned)) {
      chain.IsRefused = true;
      for (StripTip& tip : chain.Tips) tip.IsBad = tip.How == StripFinish::Cap;
      isSound = false;
      break;
    }
    const double length = _Solid.LengthOf(chain.Of);
    double left = 0, rims = 0;
    for (int tip = 0; tip < 2 && !chain.IsClosed; ++tip) {
      const bool isLid = chain.Tips[tip].How == StripFinish::Border && chain.Tips[tip].Beside;
      if (chain.Tips[tip].How != StripFinish::Stop && !isLid) continue;
      const TopoDS_Face face = isLid ? MakeLid(chain, tip) : MakeStop(chain, tip);
      if (face.IsNull()) {
        chain.IsRefused = chain.Tips[tip].IsBad = true;
        isSound = false;
        break;
      }
      ioCluster.Faces.push_back(face);
      if (isLid) {
        ioCluster.Lids.push_back(face);
        continue;
      }
      ioCluster.Stops.push_back(face);
      ioCluster.New.push_back({face, SupportsAt(chain, tip)});
      left += LengthLeftAt(chain, tip);
      for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
        rims += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(TopoDS::Edge(edge.Current())));
    }
    const auto isNeeded = [](const StripTip& iTip) { return iTip.IsHalfway || iTip.How == StripFinish::Ball; };  // by others
    if (_IsGainWanted && length - left < rims && std::ranges::none_of(chain.Tips, isNeeded) &&
        std::ranges::none_of(chain.Of.Edges, [&](int iEdge) { return CountFits(chain, iEdge) == 3; })) {
      chain.IsRefused = true;
      isSound = false;
    }
  }
  for (const Strait* const strait : straits)
    if (isSound && !MakeStrait(*strait, ioCluster)) {
      for (const int index : strait->Chains)
        for (StripTip& tip : _Plan.Chains[index].Tips)
          if (tip.How == StripFinish::Strait) _Plan.Chains[index].IsRefused = tip.IsBad = true;
      isSound = false;
    }
  for (const int vertex : steps)
    if (isSound && !MakeStep(_Plan.Steps.at(vertex), ioCluster)) {
      for (const int index : ioCluster.Chains)
        for (StripTip& tip : _Plan.Chains[index].Tips)
          if (tip.Vertex == vertex) _Plan.Chains[index].IsRefused = tip.IsBad = true;
      isSound = false;
    }
  if (!isSound) return false;
  for (const auto& [vertex, centre] : centres) {
    if (const auto pair = _Plan.Pairs.find(vertex); pair != _Plan.Pairs.end()) {
      if (MakePair(pair->second, ioCluster)) continue;
      for (const ChainEnd& ending : _Plan.Endings[vertex])
        _Plan.Chains[ending.Chain].IsRefused = _Plan.Chains[ending.Chain].Tips[ending.Tip].IsBad = true;
      return false;
    }
    const std::vector<ChainEnd> endings = EndingsAt(vertex);
    std::vector<TopoDS_Edge> arcs;
    for (const ChainEnd& ending : endings) arcs.push_back(_Plan.Chains[ending.Chain].Tips[ending.Tip].End.Edge);
    if (const TightTurn* const turn = FindTurn(vertex)) {
      arcs.push_back(turn->Arc);
      ioCluster.New.push_back({turn->Arc, {_Solid.Net().GetFace(turn->Faces[0]).Face}});
    }
    const TopoDS_Face face = MakeCorner(vertex, centre, arcs);
    if (face.IsNull()) {
      for (const ChainEnd& ending : endings)
        _Plan.Chains[ending.Chain].IsRefused = _Plan.Chains[ending.Chain].Tips[ending.Tip].IsBad = true;
      return false;
    }
    AddCorner(face, endings, ioCluster);
  }
  return true;
}

void SolidRounderRun::AddCorner(const TopoDS_Face& iFace, const std::vector<ChainEnd>& iEndings, StripCluster& ioCluster) const {
  StripCell& corner = ioCluster.New.emplace_back();
  corner.Cell = iFace;
  for (const ChainEnd& ending : iEndings)
    for (const TopoDS_Shape& support : SupportsAt(_Plan.Chains[ending.Chain], ending.Tip)) corner.Supports.push_back(support);
  ioCluster.Faces.push_back(iFace);
  ioCluster.Slack += 2 * std::pow(_Plan.Chains[iEndings[0].Chain].Radius, 3);
}

std::vector<TopoDS_Shape> SolidRounderRun::SupportsAt(const StripChain& iChain, int iTip) const {
  std::vector<TopoDS_Shape> supports;
  for (const int face : iTip == 0 ? iChain.Cells.Supports.front() : iChain.Cells.Supports.back())
    if (face >= 0) supports.push_back(_Solid.Net().GetFace(face).Face);
  return supports;
}

TopoDS_Face SolidRounderRun::MakeCorner(int iVertex, const gp_Vec& iCentre, const std::vector<TopoDS_Edge>& iEdges) const {
  const std::vector<ChainEnd>& endings = _Plan.Endings.at(iVertex);
  return MakeBallFace(iCentre, SizeAt(endings[0], endings), _Plan.Chains[endings[0].Chain].Of.Sign, iEdges);
}

// Between the sharp edge and a strip's section, for each length that the centre runs: the area's own centre runs another one.
static double AreaAcross(const BallStation& iFrom, const BallStation& iTo, bool iIsFlat) {
  const auto shareOf = [&](const auto& iGravityOf) {
    return (iGravityOf(iTo) - iGravityOf(iFrom)).Magnitude() / (iTo.Centre - iFrom.Centre).Magnitude();
  };
  if (iIsFlat)
    return ((iFrom.Point[0] - iFrom.Centre) ^ (iFrom.Point[1] - iFrom.Centre)).Magnitude() / 2 *
           shareOf([](const BallStation& iAt) { return (iAt.Point[0] * 2 + iAt.Point[1] * 2 - iAt.Centre) / 3; });
  // Centre, contacts and edge make a kite, from which the ball's sector goes.
  const double half = std::min(1.5, iFrom.Normal[0].Angle(iFrom.Normal[1]) / 2), kite = std::tan(half), area = kite - half;
  const double away = half < 0.05 ? 1 : (kite * (std::cos(half) + 1 / std::cos(half)) - 2 * std::sin(half)) / 3 / area;
  const double square = (iFrom.Radius * iFrom.Radius + iFrom.Radius * iTo.Radius + iTo.Radius * iTo.Radius) / 3;
  return square * area * shareOf([&](const BallStation& iAt) {
           return iAt.Centre - (iAt.Normal[0] + iAt.Normal[1]).Normalized() * (iAt.Radius * away);
         });
}

// Those that begin at its rim, and those behind a further rim.
std::set<int> SolidRounderRun::FacesWithin(const BallStrip::Opening& iOpening) const {
  std::set<int> first, all;
  const auto addNeighbours = [&](int iFace, bool iIsSharp, std::set<int>& ioFaces) {
    for (const int border : _Solid.Net().GetFace(iFace).Borders) {
      const int mate = _Solid.Net().GetBorder(border).Mate;
      if (mate < 0 || (iIsSharp && _Solid.Net().IsSmooth(border))) continue;
      if (const int face = _Solid.Net().GetBorder(mate).Face; !_Solid.Net().GetBox(face).IsOut(iOpening.Place))
        ioFaces.insert(face);
    }
  };
  addNeighbours(iOpening.Face, false, first);
  for (const int face : first) addNeighbours(face, true, all);
  all.merge(first);
  return all;
}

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

}  // namespace

// To cut a strip takes longer than all else, and a solid that isn't rounded well enough is rounded again, with changes at few
// places: each thread keeps what it has cut last.
StripSplitting SolidRounderRun::SplitStrip(StripChain& ioChain, const std::vector<TopoDS_Face>& iTools) const {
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
    const bool isDone = next.IsDone() && IsWhollyCut(ioChain, next);
    if (isDone || !best) best = std::move(next);
    if (isDone) break;
  }
  if (isAlone) kept.push_back({ioChain.Cells, iTools, *best});
  if (kept.size() > mostKept) kept.pop_front();
  return *best;
}

// Whether all cuts were found: no piece lies in the open and on the same wall as well.
bool SolidRounderRun::IsWhollyCut(const StripChain& iChain, const StripSplitting& iSplitting) const {
  TopTools_MapOfShape pieces[2][2];  // of the tracks, by wall, in the open and on it
  for (const StripTrack& track : iChain.Cells.Tracks)
    for (const TopoDS_Shape& piece : iSplitting.PiecesOf(track.Edge)) {
      double from, to;
      BRep_Tool::Range(TopoDS::Edge(piece), from, to);
      const bool isOnWall = _Solid.Net().IsInside(track.Face, track.OnSupport->Value((from + to) / 2), 1e-3 * iChain.Radius);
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

// Where the strip runs past an opening of a wall, the faces within that one end it: what lies in the open goes.
void SolidRounderRun::TrimAtOpenings(StripChain& ioChain) const {
  if (ioChain.Way.Openings.empty()) return;
  std::set<int> walls;
  for (const BallPatch& patch : ioChain.Way.Patches)
    for (int i = 0; i < 2; ++i) walls.insert(patch.Stations[0].On[i].Face);
  std::set<int> faces;
  for (const BallStrip::Opening& opening : ioChain.Way.Openings) faces.merge(FacesWithin(opening));
  std::vector<TopoDS_Face> within;
  for (const int face : faces)
    if (!walls.contains(face)) within.push_back(_Solid.Net().GetFace(face).Face);
  if (within.empty()) return;
  const StripSplitting splitting = SplitStrip(ioChain, within);
  if (!splitting.IsDone()) return;

  // In the open a track has no wall.
  StripFaces trimmed;
  TopTools_MapOfShape open, edges;
  for (const StripTrack& track : ioChain.Cells.Tracks)
    for (const TopoDS_Shape& piece : splitting.PiecesOf(track.Edge)) {
      double from, to;
      BRep_Tool::Range(TopoDS::Edge(piece), from, to);
      if (_Solid.Net().IsInside(track.Face, track.OnSupport->Value((from + to) / 2), 1e-3 * ioChain.Radius)) {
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

void SolidRounderRun::AddCells(const StripFaces& iCells, double iRadius, StripCluster& ioCluster) const {
  for (std::size_t f = 0; f < iCells.Faces.size(); ++f) {
    ioCluster.Faces.push_back(iCells.Faces[f]);
    StripCell& cell = ioCluster.New.emplace_back();
    cell.Cell = iCells.Faces[f];
    for (const int face : iCells.Supports[f])
      if (face >= 0) cell.Supports.push_back(_Solid.Net().GetFace(face).Face);
  }
  for (const StripTrack& track : iCells.Tracks) {
    const NetFace& support = _Solid.Net().GetFace(track.Face);
    ioCluster.New.push_back({track.Edge, {support.Face}, track.Wall + 1});
    if (support.Surface->GetType() != GeomAbs_Plane && 1.5 * track.Gap < 1e-3 * iRadius)
      ioCluster.Curves.push_back({track.Edge, support.Face, track.OnSupport, std::max(1e-7, 1.5 * track.Gap)});
  }
}

// Where the ball has its centre there.
std::optional<StripPlace> SolidRounderRun::PlaceOf(const StripChain& iChain, const gp_Vec& iCentre) const {
  StripSpot spot;
  const double radius = iChain.Radius;
  if (NearestSpot(SpotsNear(iChain.Way, iCentre, 2 * radius), iCentre, radius, spot) > 0.05 * radius) return {};
  return StripPlace{spot.Patch, spot.Interval, iChain.Way.Patches[spot.Patch].Stations[spot.Interval]};
}

void SolidRounderRun::MakeCells(StripChain& ioChain, StripCluster& ioCluster) const {
  ioChain.Cells =
      MakeStripFaces(_Solid.Net(), ioChain.Way, ioChain.Surfaces, ioChain.Of.Sign, ioChain.Tips[0].End, ioChain.Tips[1].End);
  TrimAtOpenings(ioChain);
  for (int end = 0; end < 2; ++end) {
    StripTip& tip = ioChain.Tips[end];
    tip.End = ioChain.Cells.Ends[end];
    if (tip.How == StripFinish::Cap && tip.Cap >= 0)
      ioCluster.New.push_back({tip.End.Edge, {_Solid.Net().GetFace(tip.Cap).Face}});
  }
  AddCells(ioChain.Cells, ioChain.Radius, ioCluster);
  // The middle of a slanted end stands for it.
  const std::size_t last = ioChain.Way.Patches.size() - 1;
  for (std::size_t p = 0; p <= last; ++p) {
    const BallPatch& patch = ioChain.Way.Patches[p];
    const auto endOf = [&](int iTip, double iWhole) {
      const std::vector<StripEnd::Place>& places = ioChain.Tips[iTip].End.Places;
      return places.empty() || p != (iTip ? last : 0) ? iWhole : places[places.size() / 2].Length;
    };
    const double from = endOf(0, 0), to = endOf(1, patch.Length.back());
    // Over another fillet beside a low wall the area reaches farther than the planes in touch tell.
    const bool isOnOwnFaces = std::ranges::all_of(patch.Stations[0].On, [&](const BallContact& iContact) {
      return std::ranges::any_of(ioChain.Of.Edges, [&](int iEdge) { return _Solid.BorderOn(iEdge, iContact.Face) >= 0; });
    });
    for (std::size_t k = 0; k + 1 < patch.Stations.size(); ++k) {
      const double length = std::min(to, patch.Length[k + 1]) - std::max(from, patch.Length[k]);
      const double area = AreaAcross(patch.Stations[k], patch.Stations[k + 1], ioChain.Way.IsFlat);
      const double change = ioChain.Of.Sign * area * std::max(0.0, length);
      ioCluster.Change += change;
      ioCluster.Slack += (isOnOwnFaces ? 0.2 : 1) * std::abs(change);
    }
  }
  ioCluster.Slack += 3 * std::pow(ioChain.Radius, 3);
}

// Strips of one ball meet where it touches all three faces: each ends at that section. Three of them, or two at a tight turn.
bool SolidRounderRun::FitBall(int iVertex, gp_Vec& oCentre) {
  const std::vector<ChainEnd> endings = EndingsAt(iVertex);
  const int count = int(endings.size());
  TightTurn* const turn = FindTurn(iVertex);
  if (!turn && count == 4) return FitPair(iVertex);
  std::vector<StripChain*> chains;
  for (const ChainEnd& ending : endings) chains.push_back(&_Plan.Chains[ending.Chain]);
  const double radius = SizeAt(endings[0], endings);
  const auto fail = [&] {
    RefuseBall(endings, radius);
    return false;
  };
  const gp_Vec vertex = _Solid.PointOf(iVertex);
  const auto spotsOf = [&](int iEnding) { return SpotsAtCorner(endings, endings[iEnding], vertex, radius); };
  StripSpot first, second;
  if (NearestSpots(spotsOf(0), spotsOf(1), first, second, &vertex, 0.1 * radius) > 0.1 * radius) return fail();
  // The face that both touch, and the two others.
  const auto pointOf = [&](const BallContact& iContact) { return _Solid.Net().Evaluate(iContact.Face, iContact.Params).Point; };
  BallContact contacts[3];
  double nearest = 1e300;
  for (int i = 0; i < 2; ++i)
    for (int j = 0; j < 2; ++j) {
      const BallContact a = ContactAt(chains[0]->Way, first, i), b = ContactAt(chains[1]->Way, second, j);
      const double away = (pointOf(a) - pointOf(b)).Magnitude();
      if (away >= nearest) continue;
      nearest = away;
      contacts[0] = a;
      contacts[1] = ContactAt(chains[0]->Way, first, 1 - i);
      contacts[2] = ContactAt(chains[1]->Way, second, 1 - j);
    }
  if (!TouchThreeFaces(_Solid.Net(), chains[0]->Of.Sign * radius, contacts, oCentre)) return fail();
  TopoDS_Vertex corners[3];
  for (int i = 0; i < 3; ++i) {
    if (!_Solid.Net().IsInside(contacts[i].Face, contacts[i].Params, (turn ? 1e-2 : 1e-3) * radius)) return fail();
    BRep_Builder().MakeVertex(corners[i], gp_Pnt(pointOf(contacts[i]).XYZ()), 1e-7);
  }
  if (turn) turn->Arc = MakeBallArc(oCentre, corners[1], corners[2]);
  for (int k = 0; k < count; ++k) {
    const std::optional<bool> isEnded = EndAtBall(endings[k], spotsOf(k), radius, oCentre, contacts, corners, turn != nullptr);
    if (!isEnded) return fail();
    if (!*isEnded) return false;
  }
  return true;
}

void SolidRounderRun::RefuseBall(const std::vector<ChainEnd>& iEndings, double iRadius) {
  if (FindHoldUps(iEndings)) return;
  const auto lengthOf = [&](const ChainEnd& iEnding) { return _Solid.LengthOf(_Plan.Chains[iEnding.Chain].Of); };
  const ChainEnd& shortest = *std::ranges::min_element(iEndings, {}, lengthOf);
  const bool isTooShort = lengthOf(shortest) < 3 * iRadius;  // it stays sharp, the others end before it
  if (isTooShort) _Plan.Chains[shortest.Chain].IsRefused = true;
  for (const ChainEnd& ending : iEndings)
    if (!isTooShort) _Plan.Chains[ending.Chain].IsRefused = _Plan.Chains[ending.Chain].Tips[ending.Tip].IsBad = true;
}

// Without the other end of a strip that comes back to the corner.
std::vector<StripSpot> SolidRounderRun::SpotsAtCorner(const std::vector<ChainEnd>& iAll, const ChainEnd& iEnding,
                                                      const gp_Vec& iCorner, double iRadius) const {
  const BallStrip& way = _Plan.Chains[iEnding.Chain].Way;
  std::vector<StripSpot> spots = SpotsNear(way, iCorner, 10 * iRadius);
  const bool isLast = iEnding.Tip == 1;
  if (std::ranges::count(iAll, iEnding.Chain, &ChainEnd::Chain) > 1)
    std::erase_if(spots,
                  [&](const StripSpot& iSpot) { return LengthFrom(way, iSpot, isLast) > LengthFrom(way, iSpot, !isLast); });
  return spots;
}

// At the section of the ball there. None where the strip doesn't come to that; false where nothing of it is left.
std::optional<bool> SolidRounderRun::EndAtBall(const ChainEnd& iEnding, const std::vector<StripSpot>& iSpots, double iRadius,
                                               const gp_Vec& iCentre, const BallContact (&iContacts)[3],
                                               const TopoDS_Vertex (&iCorners)[3], bool iIsAtTurn) {
  StripChain& chain = _Plan.Chains[iEnding.Chain];
  const auto pointOf = [&](const BallContact& iContact) { return _Solid.Net().Evaluate(iContact.Face, iContact.Params).Point; };
  StripSpot spot;
  if (NearestSpot(iSpots, iCentre, iRadius, spot) > 0.05 * iRadius) return {};
  StripPlace place{spot.Patch, spot.Interval, chain.Way.Patches[spot.Patch].Stations[spot.Interval]};
  for (int i = 0; i < 2; ++i) {
    const BallContact guess = ContactAt(chain.Way, spot, i);
    int mate = -1;
    double away = 0.2 * iRadius;
    for (int j = 0; j < 3; ++j) {
      const double distance = (pointOf(guess) - pointOf(iContacts[j])).Magnitude();
      if (distance >= away) continue;
      away = distance;
      mate = j;
    }
    if (mate < 0 || (!iIsAtTurn && iContacts[mate].Face != guess.Face)) return {};
    place.Station.On[i] = iContacts[mate];
    chain.Tips[iEnding.Tip].End.Corners[i] = iCorners[mate];
  }
  place.Station.Radius = iRadius;
  place.Station.Growth = place.Station.Swell = 0;
  BallRoller(_Solid.Net(), iRadius, chain.Of.Sign).Complete(place.Station);
  if (!place.Station.IsGood()) return {};
  if (EndWay(chain, iEnding.Tip, place)) return true;
  chain.IsRefused = true;  // shorter than its corners: it stays sharp, the others end before it
  return false;
}

// False where nothing is left. An end that falls on the border between two patches drops the one beyond.
bool SolidRounderRun::EndWay(StripChain& ioChain, int iTip, StripPlace iPlace) {
  std::vector<BallPatch>& patches = ioChain.Way.Patches;
  const std::vector<BallStation>& stations = patches[iPlace.Patch].Stations;
  const std::size_t next = iPlace.Interval + (iTip ? 0 : 1);
  const auto isKept = [&](std::size_t iStation) {  // what lies on the strip's side of the end; the next one may lie at it
    return iStation != next ? (iStation < next) == (iTip == 1)
                            : (stations[iStation].Centre - iPlace.Station.Centre) * iPlace.Station.Along * (iTip ? -1 : 1) >
                                  1e-6 * ioChain.Radius;
  };
  if (!isKept(iTip ? 0 : stations.size() - 1)) {
    if (iTip) {
      patches.resize(iPlace.Patch);
    } else {
      for (int p = 0; p <= iPlace.Patch; ++p) ioChain.Way.StartLength -= patches[p].Length.back();
      patches.erase(patches.begin(), patches.begin() + iPlace.Patch + 1);
    }
    return !patches.empty();
  }
  while (!isKept(iTip ? iPlace.Interval : iPlace.Interval + 1)) iPlace.Interval += iTip ? -1 : 1;
  ioChain.Way = iTip ? PartOf(ioChain.Way, nullptr, &iPlace) : PartOf(ioChain.Way, &iPlace, nullptr);
  return !ioChain.Way.Patches.empty();
}

// The strip ends on the surface of the face that its edge runs into.
bool SolidRounderRun::MakeCap(StripChain& ioChain, int iTip) const {
  StripTip& tip = ioChain.Tips[iTip];
  std::vector<BallContact> faces;
  for (const int cap : _Solid.FindCaps(tip.Vertex, tip.Edge)) faces.push_back({cap, _Solid.PlaceOfVertex(tip.Vertex, cap)});
  const StripCap cap =
      EndOnFace(_Solid.Net(), faces, gp_Pnt(_Solid.PointOf(tip.Vertex).XYZ()), iTip == 1, ioChain.Way, ioChain.Surfaces);
  tip.Cap = cap.Face;
  tip.End.Places = cap.Places;
  tip.IsShort = cap.IsBeyond;
  if (cap.Face < 0) return false;
  for (const SharpSolid::EdgeWay& side : SidesOfCap(tip)) GoOnBeyondCap(ioChain, iTip, side);
  return true;
}

// At a low ledge a strip reaches beyond the face that it ends on, onto the fillet of the ledge's other edge, or farther.
void SolidRounderRun::GoOnBeyondCap(StripChain& ioChain, int iTip, SharpSolid::EdgeWay iSide) const {
  constexpr int mostFaces = 3;
  StripTip& tip = ioChain.Tips[iTip];
  const StripSurface& patch = iTip ? ioChain.Surfaces.back() : ioChain.Surfaces.front();
  int face = tip.Cap;
  for (int count = 0; count < mostFaces; ++count) {
    const auto goesOn = [&](int iEdge) {
      const int border = _Solid.BorderOn(iEdge, face);
      return border >= 0 && iEdge != iSide.Edge && _Solid.Net().IsSmooth(border);
    };
    const std::vector<int>& edges = _Solid.EdgesAt(iSide.Vertex);
    const auto line = std::ranges::find_if(edges, goesOn);
    if (line == edges.end()) return;
    const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(*line));
    const gp_Vec at = _Solid.PointOf(iSide.Vertex);
    const double first = curve.FirstParameter(), last = curve.LastParameter();
    gp_Pnt point;
    gp_Vec along;
    curve.D1(
        (gp_Vec(curve.Value(first).XYZ()) - at).Magnitude() < (gp_Vec(curve.Value(last).XYZ()) - at).Magnitude() ? first : last,
        point, along);
    if (along.Magnitude() < gp::Resolution()) return;
    along.Normalize();
    const int next = _Solid.Net().GetBorder(_Solid.Net().GetBorder(_Solid.BorderOn(*line, face)).Mate).Face;
    if (!EndOnNextFace(_Solid.Net(), patch, ioChain.Radius, next, at, iSide.Way - along * (iSide.Way * along), tip.End.Places))
      return;
    const auto isBeside = [&](int iEdge) { return iEdge != *line && _Solid.IsSharp(iEdge) && _Solid.BorderOn(iEdge, next) >= 0; };
    const auto beside = std::ranges::find_if(edges, isBeside);
    if (beside == edges.end()) return;
    iSide = _Solid.WayAlong(*beside, iSide.Vertex);
    face = next;
  }
}

// The edges along which the face that a strip ends on meets those beside the strip.
std::vector<SharpSolid::EdgeWay> SolidRounderRun::SidesOfCap(const StripTip& iTip) const {
  std::vector<SharpSolid::EdgeWay> sides;
  for (const int edge : _Solid.EdgesAt(iTip.Vertex)) {
    if (edge == iTip.Edge || !_Solid.IsSharp(edge) || _Solid.BorderOn(edge, iTip.Cap) < 0) continue;
    if (std::ranges::none_of(_Solid.Net().BordersOf(iTip.Edge),
                             [&](int iBorder) { return _Solid.BorderOn(edge, _Solid.Net().GetBorder(iBorder).Face) >= 0; }))
      continue;
    if (const SharpSolid::EdgeWay side = _Solid.WayAlong(edge, iTip.Vertex); side.Vertex != iTip.Vertex) sides.push_back(side);
  }
  return sides;
}

// Whether the ends of two strips take each other's place on a short edge between them, at a ledge: the later one then goes on
// over the fillet of the first. One that takes all of it waits for the other.
bool SolidRounderRun::IsLedgeTaken(const StripCluster& iCluster, const std::vector<StripCluster>& iReady) const {
  const auto isCap = [](const StripTip& iTip) { return iTip.Edge >= 0 && iTip.How == StripFinish::Cap && iTip.Cap >= 0; };
  const auto reachOf = [&](const StripTip& iTip, const gp_Vec& iWay) {
    double reach = 0;
    for (const TopoDS_Vertex& corner : iTip.End.Corners)
      if (!corner.IsNull())
        reach = std::max(reach, (gp_Vec(BRep_Tool::Pnt(corner).XYZ()) - _Solid.PointOf(iTip.Vertex)) * iWay / iWay.Magnitude());
    return reach;
  };
  const auto isReady = [&](int iChain) {
    return std::ranges::any_of(
        iReady, [&](const StripCluster& iOther) { return std::ranges::find(iOther.Chains, iChain) != iOther.Chains.end(); });
  };
  for (const int index : iCluster.Chains)
    for (const StripTip& tip : _Plan.Chains[index].Tips) {
      if (!isCap(tip)) continue;
      for (const SharpSolid::EdgeWay& side : SidesOfCap(tip)) {
        const auto others = _Plan.Endings.find(side.Vertex);
        if (others == _Plan.Endings.end()) continue;
        const double left = side.Way.Magnitude() - 0.01 * _Plan.Chains[index].Radius - reachOf(tip, side.Way);
        for (const ChainEnd& ending : others->second) {
          const StripChain& other = _Plan.Chains[ending.Chain];
          if (ending.Chain == index || other.Of.Sign != _Plan.Chains[index].Of.Sign) continue;
          if (left < 0) return true;
          if (isReady(ending.Chain) && isCap(other.Tips[ending.Tip]) &&
              reachOf(other.Tips[ending.Tip], side.Way.Reversed()) > left)
            return true;
        }
      }
    }
  return false;
}

// Whether the edge fades out there, and the ball came as near as it can.
bool SolidRounderRun::RunsOut(const StripChain& iChain, int iTip) const {
  constexpr double noAngle = 1e-3;
  if (iChain.IsClosed || iChain.Way.IsFlat || iChain.Way.Ends[iTip] != BallEnd::Flat) return false;
  const int edge = iChain.Tips[iTip].Edge;
  TopoDS_Vertex ends[2];
  TopExp::Vertices(_Solid.Net().GetEdge(edge), ends[0], ends[1]);
  const int border = _Solid.Net().BordersOf(edge)[0];
  const bool isAtStart = _Solid.FindVertex(ends[0]) == iChain.Tips[iTip].Vertex;
  return std::abs(_Solid.Net().AngleAt(border, isAtStart ? 0 : 1)) < noAngle;
}

bool SolidRounderRun::MakePoint(StripChain& ioChain, int iTip) const {
  BallRoller(_Solid.Net(), ioChain.Radius, ioChain.Of.Sign).AddTip(ioChain.Way, iTip);
  const BallStation& last = iTip ? ioChain.Way.Patches.back().Stations.back() : ioChain.Way.Patches.front().Stations.front();
  return (last.Point[1] - last.Point[0]).Magnitude() < 1e-7;
}

// Where tracks of two strips cross near a vertex, on a face that both touch.
bool SolidRounderRun::FindCrossing(const StripChain* const (&iChains)[2], int iVertex, StripSpot (&oAt)[2],
                                   int (&oWalls)[2]) const {
  const double radius = std::min(iChains[0]->Radius, iChains[1]->Radius);
  std::vector<StripSpot> spots[2];
  for (int k = 0; k < 2; ++k) spots[k] = SpotsNear(iChains[k]->Way, _Solid.PointOf(iVertex), 10 * iChains[k]->Radius);
  double nearest = 0.05 * radius;
  const gp_Vec vertex = _Solid.PointOf(iVertex);
  oWalls[0] = -1;
  for (int i = 0; i < 2; ++i)
    for (int j = 0; j < 2; ++j) {
      StripSpot first, second;
      const double away = NearestSpots(OnTrack(_Solid.Net(), iChains[0]->Way, spots[0], i),
                                       OnTrack(_Solid.Net(), iChains[1]->Way, spots[1], j), first, second, &vertex, nearest);
      if (away >= nearest || ContactAt(iChains[0]->Way, first, i).Face != ContactAt(iChains[1]->Way, second, j).Face) continue;
      nearest = away;
      oAt[0] = first;
      oAt[1] = second;
      oWalls[0] = i;
      oWalls[1] = j;
    }
  return oWalls[0] >= 0;
}

MitreSide SolidRounderRun::SideAt(const StripChain& iChain, const StripSpot& iSpot, int iWall) {
  const BallPatch& patch = iChain.Way.Patches[iSpot.Patch];
  const double from = patch.Length[iSpot.Interval], to = patch.Length[iSpot.Interval + 1];
  return {&iChain.Surfaces[iSpot.Patch], from + iSpot.Share * (to - from), iWall};
}

void SolidRounderRun::DropBeyond(StripChain& ioChain, int iTip, int iPatch) {
  DropPatchesBeyond(iPatch, iTip == 1, ioChain.Way, ioChain.Surfaces);
}

// Two strips on one face that end on each other.
bool SolidRounderRun::MakeMitre(int iVertex) {
  const std::vector<ChainEnd>& endings = _Plan.Endings[iVertex];
  StripChain* const chains[2] = {&_Plan.Chains[endings[0].Chain], &_Plan.Chains[endings[1].Chain]};
  const double radius = chains[0]->Radius;
  const auto fail = [&] {
    for (int k = 0; k < 2; ++k) chains[k]->IsRefused = chains[k]->Tips[endings[k].Tip].IsBad = true;
    return false;
  };
  if (chains[0] == chains[1]) return fail();
  StripSpot at[2];
  int walls[2];
  if (!FindCrossing({chains[0], chains[1]}, iVertex, at, walls)) return fail();
  MitreSide sides[2] = {SideAt(*chains[0], at[0], walls[0]), SideAt(*chains[1], at[1], walls[1])};
  if (!FindMitre(sides[0], sides[1], radius)) return fail();
  TopoDS_Vertex corners[2];
  const StripEnd::Place ends[2] = {sides[0].Places.front(), sides[0].Places.back()};
  for (int i = 0; i < 2; ++i) {
    const gp_Pnt2d place = sides[0].Patch->PlaceAt(ends[i].Across, ends[i].Length);
    BRep_Builder().MakeVertex(corners[i], sides[0].Patch->Surface->Value(place.X(), place.Y()), 1e-7);
  }
  for (int k = 0; k < 2; ++k) {
    StripEnd& end = chains[k]->Tips[endings[k].Tip].End;
    end.Places = sides[k].Places;
    end.Corners[walls[k]] = corners[0];
    end.Corners[1 - walls[k]] = corners[1];
  }
  for (int k = 0; k < 2; ++k) DropBeyond(*chains[k], endings[k].Tip, at[k].Patch);
  return true;
}
