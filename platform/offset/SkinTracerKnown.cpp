#include <algorithm>
#include <array>
#include <cmath>

#include "offset/SkinTracer.h"
#include "stream/ZorWatchedRun.h"

namespace {

constexpr double SharpestTurn = 0.95;      // cosine between two spots of an edge
constexpr double LeastRoomOfKnown = 0.25;  // for a step, in ways
constexpr int MostStepsBesideKnown = 15000;
constexpr int FirstPieces = 4, MostPieces = 64;

}  // namespace

// Where its sheets all but touch they don't tell where they cross: a spot stays where it is known, if it lies on both.
bool SkinTracer::StayWhereTouching(const Course& iWay, Spot& ioSpot, const gp_XYZ& iAlong) const {
  constexpr double touching = 0.02;  // sine of the angle
  ioSpot.Along = iAlong;
  for (const int side : {0, 1}) {
    const FreePlaces::Height height = _Free.Measure(iWay.Sheets[side], ioSpot.Point, ioSpot.Places[side]);
    ioSpot.Normals[side] = height.Normal;
    if (std::abs(height.Value) > _Beside) return false;
  }
  return iWay.Smooth < 0 && (ioSpot.Normals[0] ^ ioSpot.Normals[1]).Modulus() < touching;
}

// An edge of a settled skin as a path without corners; none where its sheets don't meet there.
std::optional<SkinTracer::Path> SkinTracer::ReadKnown(const MovedSkin& iKnown, int iEdge) const {
  const MovedEdge& edge = iKnown.Edges[iEdge];
  Path path{{-1, -1}, {}, {}, {}};
  for (const int side : {0, 1}) {
    const MovedFace& face = iKnown.Faces[edge.Sides[side].Face];
    path.Way.Sheets[side] = _Free.SheetOf(edge.Sides[side].Face);
    for (const auto& loop : face.Loops)
      for (const MovedUse& use : loop)
        if (use.Edge == iEdge) path.Sides[side] = (use.IsForward ? 1 : -1) * (face.Sheet.Side > 0 ? 1 : -1);
  }
  const bool goesOver =
      iEdge < std::ssize(_Lines) && _Skin.Edges[iEdge].IsSmooth && std::ranges::all_of(std::array{0, 1}, [&](int iSide) {
        return _Skin.Edges[iEdge].Sides[iSide].Face == edge.Sides[iSide].Face;
      });
  if (edge.IsSmooth && !goesOver) return {};
  if (goesOver) path.Way.Smooth = _Lines[iEdge];
  if (IsTurned(path.Way)) {
    std::swap(path.Way.Sheets[0], path.Way.Sheets[1]);
    std::swap(path.Sides[0], path.Sides[1]);
  }
  const gp_XYZ start = iKnown.Vertices[edge.Ends[0]].Now, end = iKnown.Vertices[edge.Ends[1]].Now;
  const double length = (end - start).Modulus();
  const double margin = std::min(0.25, 4 * _Beside / std::max(length, _Beside));
  const auto pointAt = [&](double iRatio) {
    return iKnown.FindStation(edge, edge.Places[0] + iRatio * (edge.Places[1] - edge.Places[0])).Point;
  };
  for (int pieces = FirstPieces; pieces <= MostPieces; pieces *= 2) {
    path.Spots.clear();
    for (int i = 0; i <= pieces; i++) {
      const double ratio = margin + (1 - 2 * margin) * i / pieces, next = ratio + margin / 4;
      const gp_XYZ point = pointAt(ratio), along = pointAt(next) - point;
      if (along.Modulus() < 1e-9) return {};
      Spot spot{point, {}, {}, {}, 0};
      for (const int side : {0, 1}) spot.Places[side] = _Free.StartFor(path.Way.Sheets[side], point);
      if (path.Way.Smooth >= 0) spot.Param = _Skin.FindOnGuide(_Skin.Edges[path.Way.Smooth], point);
      const Spot known = spot;
      if (!Settle(path.Way, spot, point, along.Normalized()) || (spot.Point - point).Modulus() > _Beside) {
        spot = known;
        if (!StayWhereTouching(path.Way, spot, along.Normalized())) return {};
      }
      path.Spots.push_back(spot);
    }
    if (std::ranges::adjacent_find(path.Spots, [](const Spot& iFirst, const Spot& iSecond) {
          return iFirst.Along * iSecond.Along < SharpestTurn;
        }) == path.Spots.end())
      return path;
  }
  return {};
}

// Whether another sheet lies where one of the edge has to be, or none while the other one of the edge goes on beyond it;
// strictly, whether that isn't free for any reason.
bool SkinTracer::IsWrongAt(const Path& iPath, const Spot& iSpot, bool iIsStrict) const {
  const double aside = FindAside(iPath.Way, iSpot);
  const auto ask = [&](int iSide, int iSign) {
    return Find(iPath.Way.Sheets[iSide], iSpot.Point + Across(iSpot, iSide) * (iSign * iPath.Sides[iSide] * aside));
  };
  return std::ranges::any_of(std::array{0, 1}, [&](int iSide) {
    const FreePlaces::Answer answer = ask(iSide, 1);
    if (answer.IsFree) return false;
    if (iIsStrict) return true;
    if (answer.Face < 0) return ask(1 - iSide, 1).IsFree && ask(1 - iSide, -1).IsFree;
    return _Free.SheetOf(answer.Face) != iPath.Way.Sheets[1 - iSide];
  });
}

// In steps in which nothing else can come near. For short ways these are countless.
bool SkinTracer::IsWrong(const Path& iPath, bool iIsStrict) {
  for (std::size_t i = 0; i < iPath.Spots.size(); i++) {
    const Spot& spot = iPath.Spots[i];
    if (IsWrongAt(iPath, spot, iIsStrict)) return true;
    if (i + 1 == iPath.Spots.size()) break;
    const gp_XYZ way = iPath.Spots[i + 1].Point - spot.Point;
    const double length = way.Modulus();
    for (double gone = FindRoom(iPath.Way, spot.Point, LeastRoomOfKnown); gone < length;) {
      if (_Steps++ > _MostSteps) return true;
      Spot between = spot;
      between.Point += way * (gone / length);
      if (!Settle(iPath.Way, between, between.Point, way / length) || IsWrongAt(iPath, between, iIsStrict)) return true;
      gone += FindRoom(iPath.Way, between.Point, LeastRoomOfKnown);
    }
  }
  return false;
}

// Free-form faces that go on beyond a sharp ridge soon lie where nobody expects them. Whether some do; a ball may help there.
SkinTracer::FarRuns SkinTracer::FindFarRuns() {
  constexpr double farthest = 2.25;  // in ways: where a face ends the edge of two others that meet over a wedge of 60 degrees
  FarRuns runs = FarRuns::None;
  _Hiding.clear();
  for (const Path& path : _Paths) {
    if (std::ranges::all_of(path.Way.Sheets, [&](int iSheet) { return _Skin.Faces[iSheet].Sheet.IsElementary(); })) continue;
    for (const Spot& spot : path.Spots) {
      if (ZorFindNearestOnBody(&_Solid, FromEngine(gp_Pnt(spot.Point)), farthest * _Free.GetLongestWay()).Cell) continue;
      const std::vector<int> near = _Free.FindRidgesNear(spot.Point);
      _Hiding.insert(near.begin(), near.end());
      runs = std::max(runs, path.Known >= 0 ? FarRuns::AsKnown : FarRuns::New);
    }
  }
  return runs;
}

SkinTracer::Exit SkinTracer::ExitOf(int iPath, int iEnd) const {
  const Path& path = _Paths[iPath];
  const int sign = iEnd == 0 ? 1 : -1;
  Exit exit{path.Way, iEnd == 0 ? path.Spots.front() : path.Spots.back(), {sign * path.Sides[0], sign * path.Sides[1]}, iPath};
  exit.First.Along *= sign;
  return exit;
}

// The corner there with all that leaves it, among it the known edges; none where these don't fit.
std::optional<SkinTracer::Node> SkinTracer::MakeNodeWith(const std::vector<Exit>& iKnown, const gp_XYZ& iPoint) const {
  Node node = MakeNode(iPoint);
  for (const double aside : {4., 16., 64., 1., 2.}) {
    node.Exits.clear();
    FindExits(node, aside * _Beside);
    const auto take = [&](const Exit& iExit) {
      const auto same = std::ranges::find_if(node.Exits, [&](const Exit& iOther) {
        return iOther.Path < 0 && iOther.Way == iExit.Way && iOther.First.Along * iExit.First.Along > 0.5;
      });
      if (same != node.Exits.end()) *same = iExit;
      return same != node.Exits.end();
    };
    if (AreSheetsClosed(node) && std::ranges::all_of(iKnown, take)) return node;
  }
  return {};
}

void SkinTracer::ReadKnownEdges(const MovedSkin& iKnown, const std::set<int>& iDoubtful, KnownEdges& oEdges) {
  std::set<int> corners, rounded;  // of ridges round which a ball rolls now, and the faces there
  for (const auto& [ridge, pipe] : _Roundings.OfEdges)
    for (const int end : iKnown.Edges[ridge].Ends) {
      corners.insert(end);
      for (const int face : iKnown.FacesAt(end)) rounded.insert(face);
    }
  const std::ptrdiff_t old = std::ssize(_Skin.Faces) - std::ssize(_Roundings.OfEdges) - std::ssize(_Roundings.OfVertices);
  for (int number = 0; number < std::ssize(iKnown.Edges); number++) {
    ZorGoOn();
    if (IsTooLong()) return;
    const MovedEdge& edge = iKnown.Edges[number];
    if (edge.IsDead || edge.IsPole || edge.IsFree()) continue;
    const int first = edge.Sides[0].Face, second = edge.Sides[1].Face;
    const bool isKnown = std::max(first, second) < old && !_Roundings.OfEdges.contains(number);
    if (isKnown && _Free.SheetOf(first) == _Free.SheetOf(second)) continue;
    for (const int end : edge.Ends) oEdges.AtVertices[end].push_back(number);
    if (corners.contains(edge.Ends[0]) || corners.contains(edge.Ends[1])) continue;
    if (!isKnown || iKnown.Faces[first].IsVanishing || iKnown.Faces[second].IsVanishing ||
        std::ranges::any_of(edge.Ends, [&](int iEnd) { return iKnown.Misses(iEnd); }))
      continue;
    const bool isDoubtful = iDoubtful.contains(first) || iDoubtful.contains(second);
    const std::optional<Path> path = ReadKnown(iKnown, number);
    if (!path || ((rounded.contains(first) || rounded.contains(second)) && IsWrong(*path, true)) ||
        (isDoubtful && IsWrong(*path, false)))
      continue;
    oEdges.Paths[number] = static_cast<int>(_Paths.size());
    _Paths.push_back(*path);
    if (!isDoubtful) _Paths.back().Known = number;
  }
}

std::optional<SkinTracer::Node> SkinTracer::MakeKnownNode(const MovedSkin& iKnown, int iVertex, const KnownEdges& iEdges) const {
  const std::vector<int>& edges = iEdges.AtVertices.at(iVertex);
  const gp_XYZ point = iKnown.Vertices[iVertex].Now;
  std::vector<Exit> exits;
  for (const int edge : edges)
    for (const int end : {0, 1})
      if (const auto path = iEdges.Paths.find(edge); path != iEdges.Paths.end() && iKnown.Edges[edge].Ends[end] == iVertex)
        exits.push_back(ExitOf(path->second, end));
  if (!std::ranges::all_of(edges, [&](int iEdge) { return iEdges.Paths.contains(iEdge); })) return MakeNodeWith(exits, point);
  std::set<int> sheets;
  for (const int face : iKnown.FacesAt(iVertex)) sheets.insert(_Free.SheetOf(face));
  return Node{point, {sheets.begin(), sheets.end()}, exits, iVertex};
}

// Takes over the corners and edges of a skin that was settled as a whole, but for edges of doubtful faces that don't hold. Where
// some edges of a corner are left out, the others go, too, unless they fit what is to be found there.
void SkinTracer::Adopt(const MovedSkin& iKnown, const std::set<int>& iDoubtful) {
  KnownEdges edges;
  ReadKnownEdges(iKnown, iDoubtful, edges);
  if (IsTooLong()) return;
  _Steps = 0;
  _MostSteps = (HasRoundings() ? 4 : 1) * MostStepsBesideKnown;
  std::map<int, Node> nodes;  // of vertices
  std::set<int> open;
  for (const auto& [vertex, own] : edges.AtVertices) open.insert(vertex);
  while (!open.empty()) {
    const int vertex = *open.begin();
    open.erase(open.begin());
    nodes.erase(vertex);
    const std::vector<int>& own = edges.AtVertices.at(vertex);
    if (std::ranges::none_of(own, [&](int iEdge) { return edges.Paths.contains(iEdge); })) continue;
    if (const std::optional<Node> node = MakeKnownNode(iKnown, vertex, edges)) {
      nodes[vertex] = *node;
      continue;
    }
    for (const int edge : own) {
      const auto path = edges.Paths.find(edge);
      if (path == edges.Paths.end()) continue;
      _Paths[path->second].Spots.clear();
      edges.Paths.erase(path);
      for (const int end : iKnown.Edges[edge].Ends)
        if (end != vertex) open.insert(end);
    }
  }
  std::map<int, int> numbers;
  for (const auto& [vertex, node] : nodes) {
    numbers[vertex] = static_cast<int>(_Nodes.size());
    _Nodes.push_back(node);
  }
  for (const auto& [edge, path] : edges.Paths)
    for (const int end : {0, 1}) _Paths[path].Nodes[end] = numbers.at(iKnown.Edges[edge].Ends[end]);
  _Known = &iKnown;
}
