#include <algorithm>
#include <cmath>
#include <set>

#include "offset/SkinTracer.h"

namespace {

constexpr double LeastSlope = 0.0065;  // sine between an edge and the face that ends it

}  // namespace

// The point on all these sheets, in the planes that stand on smooth edges.
bool SkinTracer::Meet(const std::vector<int>& iSheets, const std::vector<int>& iSmooth, gp_XYZ& ioPoint) const {
  std::vector<gp_XY> places;
  for (const int sheet : iSheets) places.push_back(_Free.StartFor(sheet, ioPoint));
  std::vector<double> params;
  for (const int edge : iSmooth) params.push_back((_Skin.Edges[edge].First + _Skin.Edges[edge].Last) / 2);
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
  return miss < _Beside / 2;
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
  const double param = _Skin.FindOnGuide(edge, iPoint, (edge.First + edge.Last) / 2);
  const MovedSkin::GuidePoint on = _Skin.OnGuide(edge, param);
  const double beyond = std::max({0., edge.First - param, param - edge.Last}) * on.Tangent.Modulus();
  const double ratio = std::clamp((param - edge.First) / (edge.Last - edge.First), 0., 1.);
  const MovedSheet& sheet = _Skin.Faces[edge.Sides[0].Face].Sheet;
  const double height = sheet.Normal(edge.Sides[0].At(ratio)) * (iPoint - on.Point);  // the plane has two sides
  return beyond < 3 * _Free.GetLongestWay() && std::abs(height - sheet.Move) < iWithin + 0.1 * _Free.GetLongestWay() &&
         std::abs(_Skin.WishOfWall(edge, param, iPoint).Rest) < iWithin;
}

std::vector<int> SkinTracer::FindSmoothAt(const std::vector<int>& iSheets, const gp_XYZ& iPoint, double iWithin) const {
  std::vector<int> edges;
  for (int number = 0; number < std::ssize(_Skin.Edges); number++) {
    const MovedEdge& edge = _Skin.Edges[number];
    if (edge.IsDead || edge.IsPole || edge.IsFree() || !edge.IsSmooth) continue;
    const int first = _Free.SheetOf(edge.Sides[0].Face), second = _Free.SheetOf(edge.Sides[1].Face);
    if (first == second || std::ranges::find(iSheets, first) == iSheets.end() ||
        std::ranges::find(iSheets, second) == iSheets.end())
      continue;
    if (IsBesideWall(number, iPoint, iWithin)) edges.push_back(number);
  }
  return edges;
}

// The corner at which an edge ends, next to its last spot. What touches one of its sheets may come near well before.
std::optional<gp_XYZ> SkinTracer::FindEnd(const Course& iWay, const Spot& iLast, const gp_XYZ* iFrom, double iGone) const {
  double nearest = 0;
  gp_XYZ place;
  const auto look = [&](int iSheet, int iWall) {
    std::vector<int> own{iWay.Sheets[0], iWay.Sheets[1]}, edges;
    if (iWay.Smooth >= 0) edges.push_back(iWay.Smooth);
    if (iSheet >= 0) own.push_back(iSheet);
    if (iWall >= 0) edges.push_back(iWall);
    gp_XYZ point = iLast.Point;
    if (!Meet(own, edges, point)) return;
    if (iSheet >= 0) {  // faces that only touch don't tell where
      Spot end = iLast;
      end.Point = point;
      if (!Settle(iWay, end, point, iLast.Along)) return;
      gp_XY at = _Free.StartFor(iSheet, point);
      if (std::abs(_Free.Measure(iSheet, point, at).Normal * end.Along) < 2 * LeastSlope) return;
    }
    const double distance = (point - iLast.Point).Modulus();
    if (distance >= nearest) return;
    if (iFrom && (point - *iFrom).Modulus() < _Beside && iGone < 3 * distance + 4 * _Beside) return;  // where it began
    nearest = distance;
    place = point;
  };
  for (const double within : {4 * _Beside, 0.3 * _Free.GetLongestWay()}) {
    const double most = nearest = 2.5 * within;
    const std::vector<int> sheets = FindSheetsAt(iLast.Point, within);
    for (const int sheet : sheets) {
      gp_XY at = _Free.StartFor(sheet, iLast.Point);
      if (std::abs(_Free.Measure(sheet, iLast.Point, at).Normal * iLast.Along) > LeastSlope) look(sheet, -1);
    }
    for (const int wall : FindSmoothAt(sheets, iLast.Point, within)) {
      const MovedEdge& edge = _Skin.Edges[wall];
      const double param = _Skin.FindOnGuide(edge, iLast.Point, (edge.First + edge.Last) / 2);
      if (std::abs(_Skin.WishOfWall(edge, param, iLast.Point).Normal * iLast.Along) > LeastSlope) look(-1, wall);
    }
    if (nearest < most) return place;
  }
  return {};
}

int SkinTracer::FindNode(const Course& iWay, const Spot& iLast, const gp_XYZ* iFrom, double iGone) {
  const std::optional<gp_XYZ> end = FindEnd(iWay, iLast, iFrom, iGone);
  if (!end) return NoCorner;
  for (int node = 0; node < std::ssize(_Nodes); node++)
    if ((_Nodes[node].Point - *end).Modulus() < _Beside) return node;
  Node node{*end, FindSheetsAt(*end, _Beside / 3), {}};
  gp_XYZ common = *end;
  if (Meet(node.Sheets, FindSmoothAt(node.Sheets, *end, _Beside / 3), common) && (common - *end).Modulus() < _Beside)
    node.Point = common;
  FindExits(node);
  _Nodes.push_back(node);
  return static_cast<int>(_Nodes.size()) - 1;
}

// A way out of the corner, if there is one.
void SkinTracer::AddExit(Node& ioNode, const Course& iWay, const gp_XYZ& iAlong) const {
  const double aside = 4 * _Beside;
  Exit exit{iWay, {}, {}};
  exit.First.Point = ioNode.Point + iAlong * aside;
  for (const int side : {0, 1}) exit.First.Places[side] = _Free.StartFor(iWay.Sheets[side], ioNode.Point);
  if (iWay.Smooth >= 0) {
    const MovedEdge& edge = _Skin.Edges[iWay.Smooth];
    exit.First.Param = _Skin.FindOnGuide(edge, ioNode.Point, (edge.First + edge.Last) / 2);
  }
  if (!Settle(iWay, exit.First, exit.First.Point, iAlong) || (exit.First.Point - ioNode.Point).Modulus() > 2 * aside) return;
  if (FindSides(iWay, exit.First, exit.Sides)) ioNode.Exits.push_back(exit);
}

void SkinTracer::FindExits(Node& ioNode) const {
  std::vector<gp_XYZ> normals;
  for (const int sheet : ioNode.Sheets) {
    gp_XY place = _Free.StartFor(sheet, ioNode.Point);
    normals.push_back(_Free.Measure(sheet, ioNode.Point, place).Normal);
  }
  for (std::size_t first = 0; first < normals.size(); first++)
    for (std::size_t second = first + 1; second < normals.size(); second++) {
      const gp_XYZ along = normals[first] ^ normals[second];
      if (along.Modulus() < LeastSlope) continue;
      for (const int sign : {1, -1}) AddExit(ioNode, {{ioNode.Sheets[first], ioNode.Sheets[second]}}, along.Normalized() * sign);
    }
  for (const int number : FindSmoothAt(ioNode.Sheets, ioNode.Point, _Beside / 3)) {
    const MovedEdge& edge = _Skin.Edges[number];
    const double param = _Skin.FindOnGuide(edge, ioNode.Point, (edge.First + edge.Last) / 2);
    const gp_XYZ along = _Skin.OnGuide(edge, param).Tangent.Normalized();
    for (const int sign : {1, -1})
      AddExit(ioNode, {{_Free.SheetOf(edge.Sides[0].Face), _Free.SheetOf(edge.Sides[1].Face)}, number}, along * sign);
  }
}

// The way out of a corner by which an edge has come. Where sheets meet at a small angle that one can't be seen from the corner.
int SkinTracer::FindExitBack(int iNode, const Course& iWay, const Spot& iLast, const int (&iSides)[2]) {
  Node& node = _Nodes[iNode];
  for (int exit = 0; exit < std::ssize(node.Exits); exit++)
    if (node.Exits[exit].Way == iWay && node.Exits[exit].First.Along * iLast.Along < -0.5)
      return node.Exits[exit].Path < 0 ? exit : Taken;
  const auto isThere = [&](int iSheet) { return std::ranges::find(node.Sheets, iSheet) != node.Sheets.end(); };
  if (!isThere(iWay.Sheets[0]) || !isThere(iWay.Sheets[1])) return Missing;
  node.Exits.push_back({iWay, iLast, {-iSides[0], -iSides[1]}});
  node.Exits.back().First.Along.Reverse();
  return static_cast<int>(node.Exits.size()) - 1;
}
