#include <algorithm>
#include <cmath>
#include <functional>

#include "offset/SkinTracer.h"
#include "stream/ZorWatchedRun.h"

namespace {

constexpr double LongestTurn = 0.95;  // cosine between two spots of an edge
constexpr double LeastRoom = 0.25;    // for a step, in ways
constexpr double SagOfOld = 0.05;     // in ways
constexpr int MostSpots = 4000;       // of an edge: more come where it creeps to and fro

}  // namespace

// How far an edge may be followed before anything else can come near.
double SkinTracer::FindRoom(const Course& iWay, const gp_XYZ& iPoint, double iLeast) const {
  constexpr double most = 20;  // ways
  const double least = iLeast * _Free.GetLongestWay();
  double room = most * _Free.GetLongestWay();
  std::vector<std::pair<double, int>> near;  // by the distance of their boxes
  _Free.VisitReaching(iPoint, room,
                      [&](int iFace, double iDistance) { near.emplace_back(iDistance - _Free.GetReach(iFace), iFace); });
  std::ranges::make_heap(near, std::greater());
  for (; !near.empty(); near.pop_back()) {
    std::ranges::pop_heap(near, std::greater());
    const auto [clear, face] = near.back();
    if (clear >= room || room <= least) break;
    const int sheet = _Free.SheetOf(face);
    if (std::ranges::any_of(iWay.Sheets, [&](int iOwn) { return sheet == iOwn || _Free.IsBesideRounding(face, iOwn); })) continue;
    const double reach = _Free.GetReach(face);
    ZorFace* const cell = _Free.GetCell(face);
    if (!cell) {
      room = clear;
      continue;
    }
    const ZorBodyPlace place = ZorFindNearestOnCell(cell, FromEngine(gp_Pnt(iPoint)), room + reach);
    if (place.Cell) room = std::min(room, place.Distance - reach);
  }
  return std::max(room, least);
}

// A corner that has been found already, from which such an edge comes back.
int SkinTracer::FindNodeBetween(const Course& iWay, const Spot& iFrom, const Spot& iTo) const {
  const gp_XYZ way = iTo.Point - iFrom.Point;
  for (int node = 0; node < std::ssize(_Nodes); node++) {
    const double ratio = (_Nodes[node].Point - iFrom.Point) * way / way.SquareModulus();
    if (ratio <= 0 || ratio > 1 || (iFrom.Point + way * ratio - _Nodes[node].Point).Modulus() > _Beside + 0.02 * way.Modulus())
      continue;
    if (std::ranges::any_of(_Nodes[node].Exits,
                            [&](const Exit& iExit) { return iExit.Way == iWay && iExit.First.Along * way < 0; }))
      return node;
  }
  return -1;
}

// Goes on from the last spot to the next corner, or back to the start. Answers that corner. What comes from a corner and only
// passes its own first spot again leads nowhere.
int SkinTracer::Follow(const Course& iWay, const int (&iSides)[2], std::vector<Spot>& ioSpots, const gp_XYZ* iStart,
                       const gp_XYZ* iFrom, double iLeastRoom) {
  const gp_XYZ start = iStart ? *iStart : ioSpots.front().Point;
  double step = 4 * _Beside, gone = 0;
  double clear = 0;  // of the room at the last spot as much as is certain: it shrinks no faster than the edge goes on
  for (int count = 0; count < MostSpots && _Steps++ < _MostSteps; count++) {
    ZorGoOn();
    const Spot& last = ioSpots.back();
    if (step > std::max(clear, iLeastRoom * _Free.GetLongestWay())) {
      clear = FindRoom(iWay, last.Point, iLeastRoom);
      step = std::min(step, clear);
    }
    Spot next = last;
    next.Point += last.Along * step;
    const bool holds = Settle(iWay, next, next.Point, last.Along) && next.Along * last.Along > LongestTurn &&
                       (next.Point - last.Point).Modulus() < 2 * step && HoldsAt(iWay, next, iSides);
    if (!holds) {
      step /= 2;
      if (step < _Beside / 4) {
        const int node = FindNode(iWay, last, iSides, iFrom, gone);
        if (node == NoCorner) NoteHiding(iWay, next, iSides);
        return node;
      }
      continue;
    }
    if (count > 3) {
      const gp_XYZ way = next.Point - last.Point;
      const double ratio = std::clamp((start - last.Point) * way / way.SquareModulus(), 0., 1.);
      if ((last.Point + way * ratio - start).Modulus() < 0.1 * way.Modulus() + _Beside && (start - last.Point) * last.Along > 0)
        return iStart ? BackAtStart : NoCorner;
    }
    if (const int node = FindNodeBetween(iWay, last, next); node >= 0) return node;
    const double length = (next.Point - last.Point).Modulus();
    gone += length;
    clear -= length;
    ioSpots.push_back(next);
    step *= 2;
  }
  return NoCorner;
}

// Ridges over which faces run on across a place where an edge ends, though no corner is there.
void SkinTracer::NoteHiding(const Course& iWay, const Spot& iSpot, const int (&iSides)[2]) {
  _Hiding.clear();
  _Lost = iWay;
  for (const int side : {0, 1}) {
    const gp_XYZ inside = iSpot.Point + Across(iSpot, side) * (iSides[side] * FindAside(iWay, iSpot));
    const std::vector<int> ridges = _Free.FindCoveringRidges(inside, 0);
    _Hiding.insert(ridges.begin(), ridges.end());
  }
  if (!_Hiding.empty()) return;
  const std::vector<int> ridges = _Free.FindRidgesNear(iSpot.Point);
  _Hiding.insert(ridges.begin(), ridges.end());
}

// Where that leads nowhere it may have passed over a narrow gap.
bool SkinTracer::FollowExit(int iNode, int iExit) {
  constexpr double narrow = 0.03;  // in ways
  return FollowExit(iNode, iExit, LeastRoom) || FollowExit(iNode, iExit, narrow);
}

bool SkinTracer::FollowExit(int iNode, int iExit, double iLeastRoom) {
  const Exit exit = _Nodes[iNode].Exits[iExit];
  Path path{{iNode, -1}, exit.Way, {exit.Sides[0], exit.Sides[1]}, {}};
  path.Spots.push_back(exit.First);
  const gp_XYZ from = _Nodes[iNode].Point;
  path.Nodes[1] = Follow(exit.Way, exit.Sides, path.Spots, nullptr, &from, iLeastRoom);
  if (path.Nodes[1] < 0) return false;
  const int number = static_cast<int>(_Paths.size());
  _Nodes[iNode].Exits[iExit].Path = number;
  const int back = FindExitBack(path.Nodes[1], exit.Way, path.Spots.back(), exit.Sides);
  if (back == Taken && (ReplaceLonger(path, number) || JoinTwin(iNode, path))) return true;
  if (back < 0) {
    NoteHiding(exit.Way, path.Spots.back(), exit.Sides);
    _Nodes[iNode].Exits[iExit].Path = -1;
    return false;
  }
  _Nodes[path.Nodes[1]].Exits[back].Path = number;
  _Paths.push_back(path);
  return true;
}

// An edge that was followed over a narrow gap, since its steps were longer, gives way to the one that ends there.
bool SkinTracer::ReplaceLonger(const Path& iPath, int iNumber) {
  const auto lengthOf = [](const Path& iOne) {
    double length = 0;
    for (std::size_t i = 1; i < iOne.Spots.size(); i++) length += (iOne.Spots[i].Point - iOne.Spots[i - 1].Point).Modulus();
    return length;
  };
  for (Exit& taken : _Nodes[iPath.Nodes[1]].Exits) {
    if (taken.Path < 0 || taken.Path == iNumber || !(taken.Way == iPath.Way) ||
        taken.First.Along * iPath.Spots.back().Along > -0.5)
      continue;
    const int longer = taken.Path;
    if (lengthOf(iPath) > lengthOf(_Paths[longer]) - 4 * _Beside) return false;
    for (const int end : _Paths[longer].Nodes)
      for (Exit& exit : _Nodes[end].Exits)
        if (exit.Path == longer) exit.Path = -1;
    _Paths[longer].Spots.clear();
    taken.Path = iNumber;
    _Paths.push_back(iPath);
    return true;
  }
  return false;
}

// Where sheets nearly touch, a corner may be found twice, a little apart: the edge from the second one arrives where that from
// the first one does. Its other edges then belong to the first one.
bool SkinTracer::JoinTwin(int iNode, const Path& iPath) {
  constexpr double apart = 10;  // in what is taken aside from edges
  Node& gone = _Nodes[iNode];
  const auto isSame = [](const Exit& iFirst, const Exit& iSecond) {
    return iFirst.Way == iSecond.Way && iFirst.First.Along * iSecond.First.Along > 0.5;
  };
  for (const Exit& taken : _Nodes[iPath.Nodes[1]].Exits) {
    if (taken.Path < 0 || taken.Path >= std::ssize(_Paths) || !(taken.Way == iPath.Way)) continue;
    const Path& known = _Paths[taken.Path];
    const int kept = known.Nodes[known.Nodes[0] == iPath.Nodes[1] ? 1 : 0];
    if (kept == iNode || kept < 0 || (_Nodes[kept].Point - gone.Point).Modulus() > apart * _Beside) continue;
    std::vector<Exit> exits = _Nodes[kept].Exits;
    std::vector<int> between, moved;
    bool fits = true;
    for (const Exit& exit : gone.Exits) {
      if (exit.Path < 0 || exit.Path == std::ssize(_Paths)) continue;
      const auto& ends = _Paths[exit.Path].Nodes;
      if (ends[0] + ends[1] == iNode + kept && (ends[0] == kept || ends[1] == kept)) {
        between.push_back(exit.Path);
        std::erase_if(exits, [&](const Exit& iOther) { return iOther.Path == exit.Path; });
        continue;
      }
      moved.push_back(exit.Path);
      const auto same = std::ranges::find_if(exits, [&](const Exit& iOther) { return isSame(iOther, exit); });
      if (same == exits.end())
        exits.push_back(exit);
      else if (same->Path < 0)
        *same = exit;
      else
        fits = false;
    }
    if (!fits) continue;
    for (const int path : between) _Paths[path].Spots.clear();
    for (const int path : moved) std::ranges::replace(_Paths[path].Nodes, iNode, kept);
    _Nodes[kept].Exits = exits;
    _Nodes[kept].Known = -1;
    for (const int sheet : gone.Sheets)
      if (std::ranges::find(_Nodes[kept].Sheets, sheet) == _Nodes[kept].Sheets.end()) _Nodes[kept].Sheets.push_back(sheet);
    gone = {gp_XYZ(1e100, 1e100, 1e100), {}, {}};  // where nothing comes any more
    return true;
  }
  return false;
}

bool SkinTracer::IsKnown(const Course& iWay, const gp_XYZ& iPoint) const {
  return std::ranges::any_of(_Paths, [&](const Path& iPath) {
    if (!(iPath.Way == iWay)) return false;
    for (std::size_t i = 0; i + 1 < iPath.Spots.size(); i++) {
      const gp_XYZ from = iPath.Spots[i].Point, way = iPath.Spots[i + 1].Point - from;
      const double ratio = std::clamp((iPoint - from) * way / std::max(way.SquareModulus(), 1e-30), 0., 1.);
      if ((from + way * ratio - iPoint).Modulus() < 0.15 * way.Modulus() + 4 * _Beside) return true;
    }
    return false;
  });
}

// An edge without a corner gets two.
void SkinTracer::AddRing(const Course& iWay, const int (&iSides)[2], std::vector<Spot> iSpots) {
  const std::size_t half = iSpots.size() / 2;
  const int first = static_cast<int>(_Nodes.size());
  for (const std::size_t place : {std::size_t(0), half})
    _Nodes.push_back({iSpots[place].Point, {iWay.Sheets[0], iWay.Sheets[1]}, {}});
  iSpots.push_back(iSpots.front());
  const auto middle = iSpots.begin() + static_cast<std::ptrdiff_t>(half);
  _Paths.push_back({{first, first + 1}, iWay, {iSides[0], iSides[1]}, {iSpots.begin(), middle + 1}});
  _Paths.push_back({{first + 1, first}, iWay, {iSides[0], iSides[1]}, {middle, iSpots.end()}});
}

void SkinTracer::FollowAllExits() {
  for (std::size_t next = 0; !_Reason && next < _Nodes.size(); next++)
    for (std::size_t exit = 0; !_Reason && exit < _Nodes[next].Exits.size(); exit++) {
      const int corner = static_cast<int>(next), out = static_cast<int>(exit);
      if (_Nodes[next].Exits[exit].Path >= 0 || FollowExit(corner, out)) continue;
      if (IsTooLong() || !LookAgain(corner, out)) _Reason = "open edge";
      exit = std::size_t(-1);  // from the first one
    }
}

// Follows an edge from a spot on it, and all that it leads to.
void SkinTracer::Start(const Course& iWay, const Spot& iSpot) {
  int sides[2];
  if (CrossesAtJoint(iWay) || !FindSides(iWay, iSpot, sides) || IsKnown(iWay, iSpot.Point) || IsBesideSmooth(iWay, iSpot)) return;
  std::vector<Spot> spots{iSpot};
  const int node = Follow(iWay, sides, spots, &iSpot.Point, nullptr, LeastRoom);
  if (node == BackAtStart) return AddRing(iWay, sides, spots);
  if (node < 0 || FindExitBack(node, iWay, spots.back(), sides) == Missing) _Reason = "open edge";
  FollowAllExits();
}

// From where an old edge comes to lie, when it is still there.
void SkinTracer::StartAtEdge(int iEdge) {
  const MovedEdge& edge = _Skin.Edges[iEdge];
  Course way{{_Free.SheetOf(edge.Sides[0].Face), _Free.SheetOf(edge.Sides[1].Face)}, edge.IsSmooth ? _Lines[iEdge] : -1};
  if (way.Sheets[0] == way.Sheets[1]) return;
  if (_Roundings.OfEdges.contains(iEdge)) return;  // two smooth edges have taken its place
  const bool isTurned = IsTurned(way);
  if (isTurned) std::swap(way.Sheets[0], way.Sheets[1]);
  for (const double ratio : {0.5, 0.12, 0.88}) {
    const double param = edge.First + ratio * (edge.Last - edge.First);
    const MovedSkin::GuidePoint on = _Skin.OnGuide(edge, param);
    const MovedSheet& sheet = _Skin.Faces[edge.Sides[0].Face].Sheet;
    const gp_XYZ point = edge.IsSmooth ? on.Point + sheet.Normal(edge.Sides[0].At(ratio)) * sheet.Move : on.Point;
    Spot spot{point, {}, {}, {edge.Sides[isTurned].At(ratio), edge.Sides[!isTurned].At(ratio)}, param};
    if (way.Smooth >= 0 && way.Smooth != iEdge) spot.Param = _Skin.FindOnGuide(_Skin.Edges[way.Smooth], point, param);
    if (Settle(way, spot, point, on.Tangent.Normalized())) Start(way, spot);
  }
}

// From the border of what is free round a point of a sheet.
void SkinTracer::StartBeside(int iSheet, const gp_XYZ& iPoint) {
  gp_XY place = _Free.StartFor(iSheet, iPoint);
  const gp_XYZ normal = _Free.Measure(iSheet, iPoint, place).Normal;
  const gp_XYZ across = normal ^ (std::abs(normal.Z()) < 0.9 ? gp_XYZ(0.1, 0.2, 1) : gp_XYZ(1, 0.1, 0.2));
  gp_XYZ point = iPoint, way = across.Normalized();
  double step = 0.5 * _Free.GetLongestWay();
  while (_Steps++ < _MostSteps && step > _Beside / 2) {
    gp_XYZ next = point + way * step;
    for (int round = 0; round < 2; round++) {
      const FreePlaces::Height height = _Free.Measure(iSheet, next, place);
      next -= height.Normal * (_Free.GetSide() * height.Value);
      way -= height.Normal * (way * height.Normal);
    }
    way.Normalize();
    if (IsFree(iSheet, next))
      point = next;
    else
      step /= 2;
  }
  const std::vector<int> sheets = FindSheetsAt(point, 2 * _Beside);
  const auto start = [&](const Course& iWay) {
    Spot spot{point, {}, {}, {_Free.StartFor(iWay.Sheets[0], point), _Free.StartFor(iWay.Sheets[1], point)}, 0};
    if (iWay.Smooth >= 0) spot.Param = (_Skin.Edges[iWay.Smooth].First + _Skin.Edges[iWay.Smooth].Last) / 2;
    if (Settle(iWay, spot, point, normal ^ way) && (spot.Point - point).Modulus() < 10 * _Beside) Start(iWay, spot);
  };
  for (const int other : sheets)
    if (other != iSheet) start({{std::min(iSheet, other), std::max(iSheet, other)}});
  for (const int edge : FindSmoothAt(sheets, point, 2 * _Beside))
    if (const MovedEdge& smooth = _Skin.Edges[edge];
        _Free.SheetOf(smooth.Sides[0].Face) == iSheet || _Free.SheetOf(smooth.Sides[1].Face) == iSheet)
      start({{_Free.SheetOf(smooth.Sides[0].Face), _Free.SheetOf(smooth.Sides[1].Face)}, edge});
}

// Places all over the old faces, close enough to each other to find small rooms, where they come to lie. None that are near to
// other faces.
std::vector<SkinTracer::OldPlace> SkinTracer::SpreadMovedPlaces(const MeshedSkin& iOld) const {
  constexpr double inWays = 0.25, closer = 0.125;
  constexpr int least = 12, many = 400, mostOnFace = 10000, most = 80000;
  const double way = _Free.GetLongestWay();
  double shortest = way, area = 0;
  std::map<const ZorFace*, int> numbers;
  std::map<const ZorFace*, double> areas = iOld.MeasureAreas();
  for (int face = 0; face < std::ssize(_Skin.Faces); face++) {
    const ZorFace* const cell = _Free.GetCell(face);
    if (!cell) continue;
    numbers[cell] = face;
    shortest = std::min(shortest, std::abs(_Skin.Faces[face].Sheet.Move));
    area += areas[cell];
  }
  // Large faces would take long. Small ones, as those of letters, are looked at more closely.
  const double spacing = std::max(inWays * way, std::sqrt(area / most));
  const auto isLarge = [&](const ZorFace* iFace) { return areas.at(iFace) > many * spacing * spacing; };
  std::vector<MeshedSkin::Place> spread = iOld.Spread(spacing, least, mostOnFace, isLarge);
  const auto onSmall = iOld.Spread(closer * way, least, many, [&](const ZorFace* iFace) { return !isLarge(iFace); });
  spread.insert(spread.end(), onSmall.begin(), onSmall.end());
  std::vector<OldPlace> places;
  for (const MeshedSkin::Place& place : spread) {
    const int face = numbers.at(place.Face), sheet = _Free.SheetOf(face);
    const ZorMathVector move = _Skin.Faces[sheet].Sheet.Move * place.Out;
    const ZorMathPoint moved = place.Point + move;
    if (iOld.GetDistance(moved, shortest) < shortest - 3 * SagOfOld * way) continue;
    const gp_XYZ point = ToEngine(moved).XYZ();
    gp_XY at = _Free.StartFor(sheet, point);
    _Free.Measure(sheet, point, at);
    places.push_back({sheet, point, at});
  }
  return places;
}

// Where nothing old is in the way of a place; much, where nothing is just beyond it either. Flat faces alone are expected to run
// on, whatever they cover.
void SkinTracer::FindTaking(const MeshedSkin& iOld, const OldPlace& iPlace) {
  const bool areFlat = std::ranges::all_of(
      _Skin.Faces, [](const MovedFace& iFace) { return iFace.Old.IsNull() || iFace.Sheet.Type() == GeomAbs_Plane; });
  const double little = areFlat ? 0.4 : 0.03, much = areFlat ? 0.4 : 0.1, clear = 0.999, farther = 0.05, room = 1.04;  // in ways
  const double way = _Free.GetLongestWay();
  const std::vector<int> ridges = _Free.FindCoveringRidges(iPlace.Point, little * way);
  if (ridges.empty()) return;
  if (!ZorFindNearestOnBody(&_Solid, FromEngine(gp_Pnt(iPlace.Point)), clear * way).Cell)
    _Taking.insert(ridges.begin(), ridges.end());
  gp_XY at = iPlace.At;
  const gp_XYZ beyond = iPlace.Point + _Free.Measure(iPlace.Sheet, iPlace.Point, at).Normal * (farther * _Free.GetSide() * way);
  if (iOld.GetDistance(FromEngine(gp_Pnt(beyond)), room * way) < room * way) return;
  const std::vector<int> deep = _Free.FindCoveringRidges(iPlace.Point, much * way);
  _TakingMuch.insert(deep.begin(), deep.end());
  _Taking.insert(deep.begin(), deep.end());
}

// Round corners, where the edge over a ridge ends at a third face: what faces take there is too small for places all over the
// skin.
void SkinTracer::FindTakingAtCorners(const MeshedSkin& iOld) {
  constexpr int turns = 8;
  const double way = _Free.GetLongestWay(), within = 1.005 * way;
  const auto look = [&](int iSheet, const gp_XYZ& iCorner) {
    gp_XY at = _Free.StartFor(iSheet, iCorner);
    const gp_XYZ normal = _Free.Measure(iSheet, iCorner, at).Normal;
    const gp_XYZ across = (normal ^ (std::abs(normal.Z()) < 0.9 ? gp_XYZ(0, 0, 1) : gp_XYZ(1, 0, 0))).Normalized();
    for (int turn = 0; turn < turns; turn++)
      for (const double far : {0.2, 0.4, 0.7}) {
        const double angle = 2 * M_PI * turn / turns;
        gp_XYZ point = iCorner + (across * std::cos(angle) + (normal ^ across) * std::sin(angle)) * (far * way);
        const FreePlaces::Height height = _Free.Measure(iSheet, point, at);
        point -= height.Normal * (_Free.GetSide() * height.Value);
        if (iOld.GetDistance(FromEngine(gp_Pnt(point)), within) < within)
          FindTaking(iOld, {iSheet, point, at});  // else not over the face itself
      }
  };
  for (const Node& node : _Nodes)
    for (const int sheet : node.Sheets) look(sheet, node.Point);
}

// Where a face is free but within no outline, the nearest edge isn't known yet. Whether there are such places. Others are taken
// from the list when they aren't free.
bool SkinTracer::StartWhereMissing(const MeshedSkin& iOld, std::vector<OldPlace>& ioPlaces, Outlines& ioOutlines) {
  std::optional<Outlines> outlines = FindOutlines();
  if (!outlines) return false;
  std::set<int> changed;
  for (const auto& [sheet, loops] : *outlines)
    if (!std::ranges::equal(loops, ioOutlines[sheet], {}, &Loop::Uses, &Loop::Uses)) changed.insert(sheet);
  ioOutlines = std::move(*outlines);
  const auto known = std::ssize(_Paths);
  // What turns out to be a known edge that was found again from another corner is dropped at once.
  const auto hasFound = [&] {
    return std::any_of(_Paths.begin() + known, _Paths.end(), [](const Path& iPath) { return !iPath.Spots.empty(); });
  };
  const auto isCovered = [&](const OldPlace& iPlace) {
    int around = 0;
    for (const Loop& loop : ioOutlines[iPlace.Sheet])
      if (!loop.Outline.empty())  // else it has shrunk into a point
        around += IsWithin(iPlace.Sheet, loop, iPlace.At);
    return around % 2 == 1;
  };
  std::vector<OldPlace> left;
  for (OldPlace& place : ioPlaces) {
    place.IsCovered = place.IsCovered && !changed.contains(place.Sheet);
    if (!place.IsCovered && !_Reason && !hasFound()) place.IsCovered = isCovered(place);
    if (place.IsCovered || _Reason || hasFound()) {
      left.push_back(place);
    } else if (!IsFree(place.Sheet, place.Point)) {
      FindTaking(iOld, place);
    } else {
      StartBeside(place.Sheet, place.Point);
      if (hasFound()) left.push_back(place);  // else nothing is to be found from there
    }
  }
  ioPlaces = std::move(left);
  return !_Reason && hasFound();
}

void SkinTracer::StartAllMissing() {
  const MeshedSkin old(_Solid, SagOfOld * _Free.GetLongestWay());
  std::vector<OldPlace> places = SpreadMovedPlaces(old);
  Outlines outlines;
  while (!_Reason && StartWhereMissing(old, places, outlines)) {
  }
  if (!_Reason) FindTakingAtCorners(old);
}

MovedFacesResult SkinTracer::Run() {
  FollowAllExits();
  for (int edge = 0; !_Reason && edge < std::ssize(_Skin.Edges); edge++)
    if (!_Skin.Edges[edge].IsDead && !_Skin.Edges[edge].IsPole && !_Skin.Edges[edge].IsFree()) StartAtEdge(edge);
  if (!_Reason) StartAllMissing();
  const FarRuns farRuns = !_Reason && _Known ? FindFarRuns() : FarRuns::None;
  if (farRuns == FarRuns::New) _Reason = "free-form face runs on";
  MovedFacesResult result;
  if (_Reason || _Paths.empty())
    result.Reason = _Reason ? _Reason : "nothing left";
  else
    result = Build();
  result.RunsFar = farRuns == FarRuns::AsKnown;
  return result;
}
