/*
 * Finds short ways over the skin of a body between two points. The constructor tessellates the
 * body and numbers the sides of the triangles, so that two neighbours share one side. Find then
 * searches a graph of points spread over those sides, pulls the coarse way straight and lays it
 * onto mesh vertices where that costs next to nothing. Of keeps the last prepared skin for further
 * searches.
 */
#include "ZorSkinWays.h"

#include <algorithm>
#include <queue>

#include "mesh/ZorTessPolyMeshTessellator.h"

static std::size_t Index(int iPlace) { return static_cast<std::size_t>(iPlace); }

ZorSkinWays::ZorSkinWays(const ZorBody* iBody) : _Vertices(iBody->GetCells<ZorVertex>()) {
  const ZorMathBox& box = iBody->GetBoundingBox();
  const auto size = static_cast<float>((box.GetHigh() - box.GetLow()).Norm());
  // The settings grow with the diagonal of the body's box. When the tessellation fails, _Tree
  // stays null and Find answers with an empty way.
  if (ZorTessPolyMeshTessellator::Compute(iBody, ZorTessSettings(size / 300, size / 12, 0.6f), 1, &_Mesh, nullptr) != 0) return;
  _Tree = std::make_unique<ZorPolyMeshTree>(_Mesh);
  std::map<std::pair<int, int>, int> known;
  // Triangles are numbered from 1, so entry 0 stays unused.
  _SidesOf.resize(Index(_Mesh.GetLargestTriangle()) + 1);
  for (int triangle = 1; triangle <= _Mesh.GetLargestTriangle(); triangle++)
    for (int side = 0; side < 3; side++) _SidesOf[Index(triangle)][Index(side)] = FindSide(triangle, side, known);
}

// Each thread keeps its last skin and replaces it when the body's change mark differs from the
// kept one. A caller that still holds the former skin can go on using it, since the pointer is
// shared.
std::shared_ptr<const ZorSkinWays> ZorSkinWays::Of(const ZorBody* iBody) {
  thread_local std::shared_ptr<const ZorSkinWays> kept;
  thread_local std::uint64_t mark = 0;
  if (!kept || mark != iBody->GetChangeMark()) {
    kept = std::make_shared<const ZorSkinWays>(iBody);
    mark = iBody->GetChangeMark();
  }
  return kept;
}

int ZorSkinWays::FindSide(int iTriangle, int iSide, std::map<std::pair<int, int>, int>& ioKnown) {
  const ZorPolyTriangle& triangle = _Mesh.GetTriangle(iTriangle);
  // Sorted ends give one key for both senses: a side from 7 to 3 and its neighbour's from 3 to 7
  // are both found as (3, 7).
  const std::pair<int, int> ends = std::minmax(triangle.Vertex[iSide], triangle.Vertex[(iSide + 1) % 3]);
  const auto [found, isNew] = ioKnown.emplace(ends, static_cast<int>(_Sides.size()));
  if (isNew) _Sides.push_back({_Mesh.GetPoint(ends.first), _Mesh.GetPoint(ends.second), {ends.first, ends.second}});
  Side& side = _Sides[Index(found->second)];
  // The triangle that creates the side takes the first place, the neighbour that finds it again
  // the second. A side on an open border keeps its second place unset.
  side.Triangles[isNew ? 0 : 1] = iTriangle;
  return found->second;
}

ZorMathPoint ZorSkinWays::PositionOf(int iPoint) const {
  // Point numbers run through the sides in blocks of PointsOfSide. With blocks of 3, point 7 would
  // be the middle one of side 2, at 2/4 of its length; the ends themselves are never points.
  const Side& side = _Sides[Index(iPoint / PointsOfSide)];
  return side.From + (side.To - side.From) * (iPoint % PointsOfSide + 1) / (PointsOfSide + 1);
}

// Each point moves on its side to where its two neighbours see it in one line.
static double PullStraight(std::vector<ZorMathPoint>& ioWay, const std::vector<std::pair<ZorMathPoint, ZorMathPoint>>& iSides) {
  double length = ZorMathInfinite;
  for (int sweep = 0; sweep < 200; sweep++) {
    for (std::size_t i = 1; i + 1 < ioWay.size(); i++) {
      const auto& [from, to] = iSides[i - 1];
      const ZorMathVector along = to - from;
      // Gives 0 at the start of the side and 1 at its end.
      const auto footOf = [&](const ZorMathPoint& point) { return (point - from) * along / along.SquareNorm(); };
      const double first = footOf(ioWay[i - 1]), last = footOf(ioWay[i + 1]);
      const double before = ioWay[i - 1].DistanceTo(from + along * first), after = ioWay[i + 1].DistanceTo(from + along * last);
      // The nearer neighbour's foot weighs more: feet at 0.2 and 0.8 with distances 1 and 3 give
      // (0.2 * 3 + 0.8 * 1) / 4 = 0.35. The clamp holds the point on its side; with both distances
      // 0 it stays where it is.
      if (before + after > 0) ioWay[i] = from + along * std::clamp((first * after + last * before) / (before + after), 0.0, 1.0);
    }
    double now = 0;
    for (std::size_t i = 1; i < ioWay.size(); i++) now += ioWay[i].DistanceTo(ioWay[i - 1]);
    if (length - now < 1e-5 * now) return now;
    length = now;
  }
  return length;
}

// Pulling straight stops a little short of the limit, so a way that should turn at a vertex only
// runs close by it. Here such points move onto the vertex if the detour through it costs no more
// than the slack.
void ZorSkinWays::RestAtVertices(const std::vector<const Side*>& iCrossed, double iSlack, std::vector<ZorMathPoint>& ioWay) {
  const auto lengthOf = [&](std::size_t first, std::size_t last) {
    double length = 0;
    for (std::size_t i = first; i < last; i++) length += ioWay[i].DistanceTo(ioWay[i + 1]);
    return length;
  };
  for (std::size_t first = 1; first + 1 < ioWay.size(); first++)
    for (const int end : {0, 1}) {
      // The way has its end point in front of the crossed sides, so point first lies on side first
      // - 1.
      const int vertex = iCrossed[first - 1]->Ends[end];
      const ZorMathPoint corner = end == 0 ? iCrossed[first - 1]->From : iCrossed[first - 1]->To;
      std::size_t behind = first + 1;  // all sides before it meet in the vertex
      while (behind + 1 < ioWay.size() &&
             std::ranges::find(iCrossed[behind - 1]->Ends, vertex) != std::end(iCrossed[behind - 1]->Ends))
        behind++;
      if (corner.DistanceTo(ioWay[first - 1]) + corner.DistanceTo(ioWay[behind]) <= lengthOf(first - 1, behind) + iSlack)
        for (std::size_t i = first; i < behind; i++) ioWay[i] = corner;
    }
}

ZorSkinWays::Way ZorSkinWays::Find(const ZorMathPoint& iFrom, const ZorMathPoint& iTo) const {
  ZorPolyFoot from, to;
  if (!_Tree || !_Tree->FindClosest(iFrom, ZorMathInfinite, from) || !_Tree->FindClosest(iTo, ZorMathInfinite, to)) return {};
  if (from.Triangle == to.Triangle) return {iFrom.DistanceTo(iTo), iTo - iFrom};

  std::vector<double> length(_Sides.size() * PointsOfSide, ZorMathInfinite);
  std::vector<int> before(length.size(), -1);
  struct Open {
    double Least, Length;  // with the straight way to the end, and so far
    int Point;
    // With std::greater the queue hands out the entry with the smallest Least first.
    bool operator>(const Open& iOther) const { return Least > iOther.Least; }
  };
  std::priority_queue<Open, std::vector<Open>, std::greater<>> open;
  // Inside a triangle the way is straight, so all points on its three sides can be reached
  // directly. A point is queued again whenever a shorter way to it turns up.
  const auto leave = [&](int triangle, const ZorMathPoint& position, double way, int point) {
    for (const int side : _SidesOf[Index(triangle)])
      for (int next = side * PointsOfSide; next < (side + 1) * PointsOfSide; next++) {
        const ZorMathPoint place = PositionOf(next);
        const double there = way + position.DistanceTo(place);
        if (next == point || there >= length[Index(next)]) continue;
        length[Index(next)] = there;
        before[Index(next)] = point;
        open.push({there + place.DistanceTo(iTo), there, next});
      }
  };
  leave(from.Triangle, iFrom, 0, -1);
  int last = -1;
  double best = ZorMathInfinite;
  // Least is a lower bound, as no way beats the straight line; once the smallest one reaches best,
  // nothing left in the queue can improve it.
  while (!open.empty() && open.top().Least < best) {
    const Open here = open.top();
    open.pop();
    // An outdated entry: a shorter way to this point was found after it had been queued.
    if (here.Length > length[Index(here.Point)]) continue;
    const ZorMathPoint position = PositionOf(here.Point);
    for (const int triangle : _Sides[Index(here.Point / PointsOfSide)].Triangles) {
      if (triangle == to.Triangle && here.Least < best) {
        best = here.Least;
        last = here.Point;
      }
      // Triangle 0 means that the side has no neighbour there.
      if (triangle) leave(triangle, position, here.Length, here.Point);
    }
  }
  if (last < 0) return {};

  // Collected backwards, so index 0 is the end and the last index the start; the sides follow the
  // same order.
  std::vector<ZorMathPoint> way{iTo};
  std::vector<std::pair<ZorMathPoint, ZorMathPoint>> sides;
  std::vector<const Side*> crossed;
  for (int point = last; point >= 0; point = before[Index(point)]) {
    way.push_back(PositionOf(point));
    crossed.push_back(&_Sides[Index(point / PointsOfSide)]);
    sides.emplace_back(crossed.back()->From, crossed.back()->To);
  }
  way.push_back(iFrom);
  Way found{PullStraight(way, sides), iTo - iFrom};
  RestAtVertices(crossed, 1e-5 * found.Length, way);
  // A start beside a side has a first piece without length.
  for (std::size_t i = way.size() - 1; i > 0; i--)
    if (way[i - 1].DistanceTo(iFrom) > 1e-3 * found.Length) {
      found.Start = way[i - 1] - iFrom;
      break;
    }
  // Runs from the start towards the end, so the corners come in the order of travel.
  for (std::size_t i = way.size() - 1; i-- > 1;)
    for (const int end : {0, 1}) {
      const int vertex = crossed[i - 1]->Ends[end];
      const double near = 1e-6 * found.Length;
      // The mesh vertices numbered up to _Vertices.Size() stand for the body's vertices in the
      // same order. A corner at the start or the end of the way is not a turn.
      if (vertex > _Vertices.Size() || way[i].DistanceTo(_Mesh.GetPoint(vertex)) > near ||
          std::min(way[i].DistanceTo(iFrom), way[i].DistanceTo(iTo)) <= near)
        continue;
      // Neighbouring sides often share the vertex, which would otherwise be listed several times
      // in a row.
      if (found.Corners.empty() || found.Corners.back() != _Vertices[vertex]) found.Corners.push_back(_Vertices[vertex]);
    }
  return found;
}
