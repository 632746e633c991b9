#include <algorithm>
#include <cmath>
#include <set>

#include "offset/SkinTracer.h"

namespace {

constexpr double LeastSlope = 0.0065;  // sine between an edge and the face that ends it
constexpr double Fading = 0.02;        // of an edge's faces, where they all but touch

}  // namespace

// The point on all these sheets, in the planes that stand on smooth edges.
bool SkinTracer::Meet(const std::vector<int>& iSheets, const std::vector<int>& iSmooth, gp_XYZ& ioPoint, double iMiss) const {
  std::vector<gp_XY> places;
  for (const int sheet : iSheets) places.push_back(_Free.StartFor(sheet, ioPoint));
  std::vector<double> params;
  for (const int edge : iSmooth) params.push_back(_Skin.FindOnGuide(_Skin.Edges[edge], ioPoint));
  double miss = 0;
  for (int round = 0; round < 30; round++) {
    std::vector<StepWish> wishes;
    miss = 0;
    for (std::size_t i = 0; i < iSheets.size(); i++) {
      const FreePlaces::Height height = _Free.Measure(iSheets[i], ioPoint, places[i]);
      wishes.push_back({height.Normal, -_Free.GetSide() * height.Value, 1});
      miss = std::max(miss, std::abs(height.Value));
    }
    for (std::size_t i = 0; i < iSmooth.size(); i++) {
      const MovedEdge& edge = _Skin.Edges[iSmooth[i]];
      params[i] = _Skin.FindOnGuide(edge, ioPoint, params[i]);
      wishes.push_back(_Skin.WishOfWall(edge, params[i], ioPoint));
      wishes.back().Weight = 1;
      miss = std::max(miss, std::abs(wishes.back().Rest));
    }
    const gp_XYZ step = LeastStep(wishes);
    if (step.Modulus() > 10 * _Free.GetLongestWay()) return false;
    ioPoint += step;
    if (step.Modulus() < 1e-10) break;
  }
  return miss < iMiss;
}

std::vector<int> SkinTracer::FindSheetsAt(const gp_XYZ& iPoint, double iWithin) const {
  std::set<int> sheets;
  _Free.VisitReaching(iPoint, iWithin, [&](int iFace, double) {
    const int sheet = _Free.SheetOf(iFace);
    if (sheets.contains(sheet)) return;
    gp_XY place = _Free.StartFor(iFace, iPoint);
    if (std::abs(_Free.Measure(iFace, iPoint, place).Value) < iWithin) sheets.insert(sheet);
  });
  return {sheets.begin(), sheets.end()};
}

bool SkinTracer::IsBesideWall(int iEdge, const gp_XYZ& iPoint, double iWithin) const {
  const MovedEdge& edge = _Skin.Edges[iEdge];
  const double param = _Skin.FindOnGuide(edge, iPoint);
  const MovedSkin::GuidePoint on = _Skin.OnGuide(edge, param);
  const double beyond = std::max({0., edge.First - param, param - edge.Last}) * on.Tangent.Modulus();
  const double ratio = std::clamp((param - edge.First) / (edge.Last - edge.First), 0., 1.);
  const MovedSheet& sheet = _Skin.Faces[edge.Sides[0].Face].Sheet;
  const double height = sheet.Normal(edge.Sides[0].At(ratio)) * (iPoint - on.Point);  // the plane has two sides
  return beyond < 3 * _Free.GetLongestWay() && std::abs(height - sheet.Move) < iWithin + 0.1 * _Free.GetLongestWay() &&
         std::abs(_Skin.WishOfWall(edge, param, iPoint).Rest) < iWithin;
}

double SkinTracer::FindRatio(int iEdge, const gp_XYZ& iPoint) const {
  const MovedEdge& edge = _Skin.Edges[iEdge];
  const double param = _Skin.FindOnGuide(edge, iPoint);
  return std::clamp((param - edge.First) / (edge.Last - edge.First), 0., 1.);
}

// How far the normals of its faces are apart there.
double SkinTracer::FindBend(int iEdge, double iRatio) const {
  const auto normalOn = [&](const MovedSide& iSide) { return _Skin.Faces[iSide.Face].Sheet.Normal(iSide.At(iRatio)); };
  return (normalOn(_Skin.Edges[iEdge].Sides[0]) - normalOn(_Skin.Edges[iEdge].Sides[1])).Modulus();
}

// Whether the faces beside a sharp edge touch each other next to the point, or all the way from there.
bool SkinTracer::FadesAt(int iEdge, const gp_XYZ& iPoint) const { return FindBend(iEdge, FindRatio(iEdge, iPoint)) < Fading; }
bool SkinTracer::FadesUpTo(int iEdge, const gp_XYZ& iPoint, double iRatio) const {
  const double from = FindRatio(iEdge, iPoint);
  return std::ranges::all_of(std::initializer_list<double>{0, 0.25, 0.5, 0.75, 1},
                             [&](double iPart) { return FindBend(iEdge, std::lerp(from, iRatio, iPart)) < Fading; });
}

std::vector<int> SkinTracer::FindSmoothAt(const std::vector<int>& iSheets, const gp_XYZ& iPoint, double iWithin,
                                          bool iMayFade) const {
  std::vector<int> edges;
  for (int number = 0; number < std::ssize(_Skin.Edges); number++) {
    const MovedEdge& edge = _Skin.Edges[number];
    if (edge.IsDead || edge.IsPole || edge.IsFree() || (!edge.IsSmooth && !iMayFade)) continue;
    const int first = _Free.SheetOf(edge.Sides[0].Face), second = _Free.SheetOf(edge.Sides[1].Face);
    if (first == second || std::ranges::find(iSheets, first) == iSheets.end() ||
        std::ranges::find(iSheets, second) == iSheets.end())
      continue;
    if (!edge.IsSmooth && !FadesAt(number, iPoint)) continue;
    if (std::ranges::find(edges, _Lines[number]) == edges.end() && IsBesideWall(number, iPoint, iWithin))
      edges.push_back(_Lines[number]);
  }
  return edges;
}

// From where one of its faces has come to where all of them meet, if they do.
gp_XYZ SkinTracer::FindCornerBeside(int iVertex, const gp_XYZ& iMoved) const {
  std::set<int> sheets;
  for (const int face : _Skin.FacesAt(iVertex)) sheets.insert(_Free.SheetOf(face));
  gp_XYZ corner = iMoved;
  return Meet({sheets.begin(), sheets.end()}, {}, corner, _Beside / 2) ? corner : iMoved;
}

// Ends of edges that no other sheet tells: where all faces touch each other, and where a face bends as tightly as it moves.
// Beyond that it crosses the one that it touched, at an angle that grows from nothing.
std::vector<gp_XYZ> SkinTracer::FindFadingEnds(const Course& iWay, const Spot& iLast) const {
  constexpr int steps = 32, halvings = 30;
  constexpr double farthest = 10;  // ways
  std::vector<gp_XYZ> ends;
  if (iWay.Smooth < 0 && (iLast.Normals[0] ^ iLast.Normals[1]).Modulus() > Fading) return ends;
  for (int number = 0; number < std::ssize(_Skin.Edges); number++) {
    const MovedEdge& edge = _Skin.Edges[number];
    if (edge.IsDead || edge.IsPole || edge.IsFree()) continue;
    const auto& sides = edge.Sides;
    if (std::minmax({_Free.SheetOf(sides[0].Face), _Free.SheetOf(sides[1].Face)}) !=
        std::minmax({iWay.Sheets[0], iWay.Sheets[1]}))
      continue;
    const auto on = [&](double iRatio) { return _Skin.OnGuide(edge, edge.First + iRatio * (edge.Last - edge.First)); };
    const auto movedTo = [&](double iRatio) {
      const MovedSheet& sheet = _Skin.Faces[sides[0].Face].Sheet;
      return on(iRatio).Point + sheet.Normal(sides[0].At(iRatio)) * sheet.Move;
    };
    const auto isNear = [&](const gp_XYZ& iEnd) { return (iEnd - iLast.Point).Modulus() < farthest * _Free.GetLongestWay(); };
    const auto add = [&](const gp_XYZ& iEnd) {
      if ((iEnd - iLast.Point) * iLast.Along > -4 * _Beside) ends.push_back(iEnd);
    };
    for (const int end : {0, 1}) {
      const gp_XYZ moved = movedTo(end);
      const bool fades = !edge.IsSmooth && FindBend(number, end) < LeastSlope;
      if (isNear(moved) && (fades || (edge.IsSmooth && IsFollowed(number, end))))
        add(moved);
      else if (fades && FadesUpTo(number, iLast.Point, end))
        add(FindCornerBeside(edge.Ends[end], moved));
    }
    const auto goesOn = [&](double iRatio) {
      return std::ranges::all_of(sides, [&](const MovedSide& iSide) {
        const MovedSheet& sheet = _Skin.Faces[iSide.Face].Sheet;
        return sheet.GoesOn(iSide.At(iRatio), sheet.Normal(iSide.At(iRatio)) ^ on(iRatio).Tangent);
      });
    };
    for (int step = 0; edge.IsSmooth && step < steps; step++) {
      double low = double(step) / steps, high = double(step + 1) / steps;
      const bool goesOnFirst = goesOn(low);
      if (goesOn(high) == goesOnFirst) continue;
      for (int halving = 0; halving < halvings; halving++) {
        const double middle = (low + high) / 2;
        (goesOn(middle) == goesOnFirst ? low : high) = middle;
      }
      if (const gp_XYZ end = movedTo(low); isNear(end)) add(end);
    }
  }
  return ends;
}

// Where an edge may end, next to its last spot, the nearest place first. What touches one of its sheets may come near well
// before.
std::vector<gp_XYZ> SkinTracer::FindEnds(const Course& iWay, const Spot& iLast, const gp_XYZ* iFrom, double iGone) const {
  const double aside = FindAside(iWay, iLast);
  const bool isFading = iWay.Smooth < 0 && (iLast.Normals[0] ^ iLast.Normals[1]).Modulus() < Fading;
  double most = 0;
  std::vector<gp_XYZ> places;
  const auto look = [&](int iSheet, int iWall, double iSlope) {
    std::vector<int> own{iWay.Sheets[0], iWay.Sheets[1]}, edges;
    if (iWay.Smooth >= 0) edges.push_back(iWay.Smooth);
    if (iSheet >= 0) own.push_back(iSheet);
    if (iWall >= 0) edges.push_back(iWall);
    gp_XYZ point = iLast.Point;
    if (!Meet(own, edges, point, _Beside / 2)) return;
    // What ends at a small angle is seen to end the later.
    if ((point - iLast.Point) * iLast.Along < -4 * _Beside - 2 * aside / iSlope) return;
    if (iSheet >= 0) {  // faces that only touch don't tell where
      Spot end = iLast;
      end.Point = point;
      if (!Settle(iWay, end, point, iLast.Along)) {
        if (!isFading) return;
        end.Along = iLast.Along;
      }
      gp_XY at = _Free.StartFor(iSheet, point);
      if (std::abs(_Free.Measure(iSheet, point, at).Normal * end.Along) < 2 * LeastSlope) return;
    }
    const double distance = (point - iLast.Point).Modulus();
    if (distance >= std::max(most, 2 * aside / iSlope)) return;
    if (iFrom && (point - *iFrom).Modulus() < _Beside && iGone < 3 * distance + 4 * _Beside) return;  // where it began
    places.push_back(point);
  };
  const double way = _Free.GetLongestWay();
  for (const double within : {4 * _Beside, 0.3 * way, 2 * way}) {
    if (within > way && !isFading) break;
    most = 2.5 * within;
    const std::vector<int> sheets = FindSheetsAt(iLast.Point, within);
    for (const int sheet : sheets) {
      gp_XY at = _Free.StartFor(sheet, iLast.Point);
      const double slope = std::abs(_Free.Measure(sheet, iLast.Point, at).Normal * iLast.Along);
      if (slope > LeastSlope) look(sheet, -1, slope);
    }
    for (const int wall : FindSmoothAt(sheets, iLast.Point, within, true)) {
      const MovedEdge& edge = _Skin.Edges[wall];
      if (!edge.IsSmooth && std::minmax({_Free.SheetOf(edge.Sides[0].Face), _Free.SheetOf(edge.Sides[1].Face)}) ==
                                std::minmax({iWay.Sheets[0], iWay.Sheets[1]}))
        continue;  // its own
      const double param = _Skin.FindOnGuide(edge, iLast.Point);
      const double slope = std::abs(_Skin.WishOfWall(edge, param, iLast.Point).Normal * iLast.Along);
      if (slope > LeastSlope) look(-1, wall, slope);
    }
    if (!places.empty()) break;
  }
  const std::vector<gp_XYZ> fading = FindFadingEnds(iWay, iLast);
  places.insert(places.end(), fading.begin(), fading.end());
  std::ranges::sort(places, {}, [&](const gp_XYZ& iPlace) { return (iPlace - iLast.Point).SquareModulus(); });
  return places;
}

// Whether each sheet lies between two edges there, and the one that has come doesn't go on.
bool SkinTracer::IsClosed(const Node& iNode, const Course& iWay, const Spot& iLast, const int (&iSides)[2]) const {
  std::map<int, int> open;
  const auto add = [&](const Course& iCourse, const int(&iOfSheets)[2], int iSign) {
    for (const int side : {0, 1}) open[iCourse.Sheets[side]] += iSign * iOfSheets[side];
  };
  bool hasBack = false;
  for (const Exit& exit : iNode.Exits) {
    add(exit.Way, exit.Sides, 1);
    if (!(exit.Way == iWay)) continue;
    hasBack = hasBack || exit.First.Along * iLast.Along < -0.5;
    if (exit.First.Along * iLast.Along > 0.5) return false;
  }
  if (!hasBack) add(iWay, iSides, -1);
  return std::ranges::all_of(open, [](const auto& iSheet) { return iSheet.second == 0; });
}

// Whether sheets and the planes on smooth edges hold a point on all sides.
bool SkinTracer::HoldPoint(const std::vector<int>& iSheets, const std::vector<int>& iSmooth, const gp_XYZ& iPoint) const {
  constexpr double least = 0.02;
  std::vector<gp_XYZ> normals;
  for (const int sheet : iSheets) {
    gp_XY place = _Free.StartFor(sheet, iPoint);
    normals.push_back(_Free.Measure(sheet, iPoint, place).Normal);
  }
  for (const int number : iSmooth) {
    const MovedEdge& edge = _Skin.Edges[number];
    normals.push_back(_Skin.WishOfWall(edge, _Skin.FindOnGuide(edge, iPoint), iPoint).Normal);
  }
  for (std::size_t i = 0; i < normals.size(); i++)
    for (std::size_t j = 0; j < i; j++)
      for (std::size_t k = 0; k < j; k++)
        if (std::abs((normals[i] ^ normals[j]) * normals[k]) > least) return true;
  return false;
}

// Sheets that all but touch there hardly tell where it lies, but smooth edges between them do.
SkinTracer::Node SkinTracer::MakeNode(const gp_XYZ& iPoint) const {
  Node node{iPoint, FindSheetsAt(iPoint, _Beside / 3), {}};
  const struct {
    double Within, Miss;
  } tries[] = {
      {_Beside / 3, _Beside / 2}, {3 * _Beside, _Beside / 50}, {std::sqrt(_Beside * _Free.GetLongestWay()), _Beside / 50}};
  for (const auto& [within, miss] : tries) {
    const std::vector<int> walls = FindSmoothAt(node.Sheets, iPoint, within);
    gp_XYZ common = iPoint;
    if (!Meet(node.Sheets, walls, common, miss) || (common - iPoint).Modulus() > std::max(_Beside, 1.5 * within)) continue;
    const bool isHeld = HoldPoint(node.Sheets, walls, common);
    if (isHeld || within < _Beside) node.Point = common;
    if (isHeld) break;
  }
  return node;
}

// Of several the first one at which all sheets end.
int SkinTracer::FindNode(const Course& iWay, const Spot& iLast, const int (&iSides)[2], const gp_XYZ* iFrom, double iGone) {
  std::optional<Node> found;
  for (const gp_XYZ& end : FindEnds(iWay, iLast, iFrom, iGone)) {
    Node node = MakeNode(end);
    for (int known = 0; known < std::ssize(_Nodes); known++)
      if ((_Nodes[known].Point - node.Point).Modulus() < _Beside) return known;
    bool isClosed = false;
    for (const double aside : {4., 16., 64., 1., 2.}) {
      node.Exits.clear();
      FindExits(node, aside * _Beside);
      isClosed = IsClosed(node, iWay, iLast, iSides);
      if (isClosed || !found) found = node;
      if (isClosed) break;
    }
    if (isClosed) break;
  }
  if (!found) return NoCorner;
  _Nodes.push_back(*found);
  return static_cast<int>(_Nodes.size()) - 1;
}

// Whether two sheets only seem to cross there: beside an edge over which they go on smoothly they are too near to each other to
// tell.
bool SkinTracer::IsBesideSmooth(const Course& iWay, const Spot& iSpot) const {
  if (iWay.Smooth >= 0) return false;
  const std::vector<int> edges = FindSmoothAt({iWay.Sheets[0], iWay.Sheets[1]}, iSpot.Point, _Beside / 3);
  return std::ranges::any_of(edges, [&](int iEdge) {
    const MovedEdge& edge = _Skin.Edges[iEdge];
    Course smooth{{_Free.SheetOf(edge.Sides[0].Face), _Free.SheetOf(edge.Sides[1].Face)}, iEdge};
    Spot spot = iSpot;
    if (smooth.Sheets[0] != iWay.Sheets[0]) {
      std::swap(spot.Places[0], spot.Places[1]);
      std::swap(spot.Normals[0], spot.Normals[1]);
    }
    spot.Param = _Skin.FindOnGuide(edge, iSpot.Point);
    return GoesOnSmoothly(smooth, spot);
  });
}

// A way out of the corner, if there is one.
void SkinTracer::AddExit(Node& ioNode, const Course& iWay, const gp_XYZ& iAlong, double iAside) const {
  if (CrossesAtJoint(iWay)) return;
  Exit exit{iWay, {}, {}};
  exit.First.Point = ioNode.Point + iAlong * iAside;
  for (const int side : {0, 1}) exit.First.Places[side] = _Free.StartFor(iWay.Sheets[side], ioNode.Point);
  if (iWay.Smooth >= 0) {
    const MovedEdge& edge = _Skin.Edges[iWay.Smooth];
    exit.First.Param = _Skin.FindOnGuide(edge, ioNode.Point);
  }
  if (!Settle(iWay, exit.First, exit.First.Point, iAlong) || (exit.First.Point - ioNode.Point).Modulus() > 2 * iAside ||
      IsBesideSmooth(iWay, exit.First))
    return;
  if (FindSides(iWay, exit.First, exit.Sides)) ioNode.Exits.push_back(exit);
}

// All round a corner, how high sheets lie that touch each other there.
struct SkinTracer::Ring {
  static constexpr int Steps = 36;
  gp_XYZ Normal;
  std::map<int, std::vector<double>> Heights;
  gp_XYZ WayAt(double iStep) const {
    const gp_XYZ across = (Normal ^ (std::abs(Normal.Z()) < 0.9 ? gp_XYZ(0, 0, 1) : gp_XYZ(1, 0, 0))).Normalized();
    const double angle = 2 * M_PI * iStep / Steps;
    return across * std::cos(angle) + (Normal ^ across) * std::sin(angle);
  }
};

const std::vector<double>& SkinTracer::MeasureRound(int iSheet, const gp_XYZ& iCorner, double iAside, Ring& ioRing) const {
  std::vector<double>& heights = ioRing.Heights[iSheet];
  if (!heights.empty()) return heights;
  gp_XY place = _Free.StartFor(iSheet, iCorner + ioRing.WayAt(0) * iAside);
  for (int step = 0; step <= Ring::Steps; step++)
    heights.push_back(_Free.Measure(iSheet, iCorner + ioRing.WayAt(step) * iAside, place).Value);
  return heights;
}

// Sheets that touch each other in a corner may cross beside it: where they are at one height, all round.
std::vector<gp_XYZ> SkinTracer::FindCrossings(int iFirst, int iSecond, const gp_XYZ& iCorner, double iAside, Ring& ioRing) const {
  const std::vector<double>&first = MeasureRound(iFirst, iCorner, iAside, ioRing),
        &second = MeasureRound(iSecond, iCorner, iAside, ioRing);
  std::vector<gp_XYZ> ways;
  for (int step = 1; step <= Ring::Steps; step++) {
    const double before = first[step - 1] - second[step - 1], apart = first[step] - second[step];
    if (before * apart < 0) ways.push_back(ioRing.WayAt(step - 1 + before / (before - apart)));
  }
  return ways;
}

void SkinTracer::FindExits(Node& ioNode, double iAside) const {
  std::vector<gp_XYZ> normals;
  for (const int sheet : ioNode.Sheets) {
    gp_XY place = _Free.StartFor(sheet, ioNode.Point);
    normals.push_back(_Free.Measure(sheet, ioNode.Point, place).Normal);
  }
  std::vector<Ring> rings;
  const auto ringFor = [&](const gp_XYZ& iNormal) -> Ring& {
    const auto known = std::ranges::find_if(
        rings, [&](const Ring& iRing) { return iRing.Normal * iNormal > 0 && (iRing.Normal ^ iNormal).Modulus() < LeastSlope; });
    return known != rings.end() ? *known : rings.emplace_back(Ring{iNormal, {}});
  };
  for (std::size_t first = 0; first < normals.size(); first++)
    for (std::size_t second = first + 1; second < normals.size(); second++) {
      const gp_XYZ along = normals[first] ^ normals[second];
      const Course way{{ioNode.Sheets[first], ioNode.Sheets[second]}};
      if (along.Modulus() >= LeastSlope)
        for (const int sign : {1, -1}) AddExit(ioNode, way, along.Normalized() * sign, iAside);
      else if (normals[first] * normals[second] > 0)
        for (const gp_XYZ& out : FindCrossings(way.Sheets[0], way.Sheets[1], ioNode.Point, iAside, ringFor(normals[first])))
          AddExit(ioNode, way, out, iAside);
    }
  for (const int number : FindSmoothAt(ioNode.Sheets, ioNode.Point, _Beside / 3)) {
    const MovedEdge& edge = _Skin.Edges[number];
    const double param = _Skin.FindOnGuide(edge, ioNode.Point);
    const gp_XYZ along = _Skin.OnGuide(edge, param).Tangent.Normalized();
    const Course way{{_Free.SheetOf(edge.Sides[0].Face), _Free.SheetOf(edge.Sides[1].Face)}, number};
    for (const int sign : {1, -1}) AddExit(ioNode, way, along * sign, iAside);
  }
  LeaveOutSeeming(ioNode);
}

// Sheets that touch each other in a corner seem to cross beside it, too, where a third one lies between them that is narrower
// there than what is taken aside; so do those that go over into each other at a small angle, along the same edge. That shows by
// sheets that don't end between two edges.
void SkinTracer::LeaveOutSeeming(Node& ioNode) const {
  constexpr std::size_t most = 6;
  constexpr double alike = 0.9;
  if (AreSheetsClosed(ioNode)) return;
  std::vector<std::size_t> touching;
  for (std::size_t i = 0; i < ioNode.Exits.size(); i++) {
    const Exit& exit = ioNode.Exits[i];
    gp_XYZ normals[2];
    for (const int side : {0, 1}) {
      gp_XY place = _Free.StartFor(exit.Way.Sheets[side], ioNode.Point);
      normals[side] = _Free.Measure(exit.Way.Sheets[side], ioNode.Point, place).Normal;
    }
    const bool goesOver = std::ranges::any_of(ioNode.Exits, [&](const Exit& iOther) {
      return iOther.Way.Smooth >= 0 && std::ranges::is_permutation(iOther.Way.Sheets, exit.Way.Sheets) &&
             iOther.First.Along * exit.First.Along > alike;
    });
    if (exit.Way.Smooth < 0 && (goesOver || (normals[0] ^ normals[1]).Modulus() < LeastSlope)) touching.push_back(i);
  }
  if (touching.size() > most) return;
  for (unsigned left = 1; left < 1u << touching.size(); left++) {
    Node other{ioNode.Point, ioNode.Sheets, {}};
    for (std::size_t i = 0; i < ioNode.Exits.size(); i++) {
      const auto place = std::ranges::find(touching, i) - touching.begin();
      if (place == std::ssize(touching) || (left >> place & 1) == 0) other.Exits.push_back(ioNode.Exits[i]);
    }
    if (other.Exits.empty() || !AreSheetsClosed(other)) continue;
    ioNode = other;
    return;
  }
}

// Whether each sheet lies between two edges there.
bool SkinTracer::AreSheetsClosed(const Node& iNode) {
  std::map<int, int> open;
  for (const Exit& exit : iNode.Exits)
    for (const int side : {0, 1}) open[exit.Way.Sheets[side]] += exit.Sides[side];
  return std::ranges::all_of(open, [](const auto& iSheet) { return iSheet.second == 0; });
}

// An edge may leave a corner along the border of a sheet, so that only farther away it shows on which side of that it runs.
bool SkinTracer::LookAgain(int iNode, int iExit) {
  Node& node = _Nodes[iNode];
  const auto isSame = [](const Exit& iFirst, const Exit& iSecond) {
    return iFirst.Way == iSecond.Way && iFirst.First.Along * iSecond.First.Along > 0.5;
  };
  for (const double aside : {16., 64., 256.}) {
    Node other{node.Point, node.Sheets, {}};
    FindExits(other, aside * _Beside);
    if (!AreSheetsClosed(other)) continue;
    if (std::ranges::any_of(other.Exits, [&](const Exit& iOther) { return isSame(iOther, node.Exits[iExit]); })) continue;
    bool areAllThere = true;
    for (const Exit& known : node.Exits) {
      if (known.Path < 0) continue;
      const auto same =
          std::ranges::find_if(other.Exits, [&](const Exit& iOther) { return iOther.Path < 0 && isSame(iOther, known); });
      areAllThere = areAllThere && same != other.Exits.end();
      if (same != other.Exits.end()) *same = known;
    }
    if (!areAllThere) continue;
    node = other;
    return true;
  }
  return false;
}

// The way out of a corner by which an edge has come. Where sheets meet at a small angle that one can't be seen from the corner.
int SkinTracer::FindExitBack(int iNode, const Course& iWay, const Spot& iLast, const int (&iSides)[2]) {
  Node& node = _Nodes[iNode];
  for (int exit = 0; exit < std::ssize(node.Exits); exit++)
    if (node.Exits[exit].Way == iWay && node.Exits[exit].First.Along * iLast.Along < -0.5)
      return node.Exits[exit].Path < 0 ? exit : Taken;
  for (const int sheet : iWay.Sheets) {
    if (std::ranges::find(node.Sheets, sheet) != node.Sheets.end()) continue;
    if ((iLast.Point - node.Point).Modulus() > 2 * _Beside) return Missing;
    node.Sheets.push_back(sheet);
  }
  node.Known = -1;
  node.Exits.push_back({iWay, iLast, {-iSides[0], -iSides[1]}});
  node.Exits.back().First.Along.Reverse();
  return static_cast<int>(node.Exits.size()) - 1;
}
