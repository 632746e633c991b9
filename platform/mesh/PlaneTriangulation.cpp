/*
 * Builds a triangulation of whole-number points, forces given segments into it and sorts its
 * triangles into inside and outside. Insert splits the triangle that Locate finds and puts the
 * outer sides into _Waiting, where Legalise flips them until the circle test holds. Fix needs both
 * ends as vertices; it turns crossed sides away, marks the segment in both its triangles and lets
 * Legalise repair the surroundings. FindInside comes after the border has been fixed, since it
 * counts fixed sides. Triangles refer to each other by number, so links in both directions and
 * _TriangleAt have to change together.
 */
#include "mesh/PlaneTriangulation.h"

#include <algorithm>

namespace {

__extension__ using Wide = __int128;

// Corners and sides share the places 0 to 2 in a circle. Side i ends at corner Next(i) and faces
// corner Previous(i): side 2 runs from corner 2 to corner 0 and faces corner 1.
constexpr int Next(int iPlace) { return iPlace == 2 ? 0 : iPlace + 1; }
constexpr int Previous(int iPlace) { return iPlace == 0 ? 2 : iPlace - 1; }

}  // namespace

// The diagonal from vertex 0 to vertex 2 is side 2 of the first triangle and side 0 of the second.
// A new vertex adds two triangles, whether it falls inside one or on a side, hence twice the
// expected points in the reserve.
PlaneTriangulation::PlaneTriangulation(std::size_t iExpectedPoints) {
  _Points.reserve(iExpectedPoints + 4);
  _TriangleAt.reserve(iExpectedPoints + 4);
  _Triangles.reserve(2 * iExpectedPoints + 8);
  _Points = {{0, 0}, {Size, 0}, {Size, Size}, {0, Size}};
  _TriangleAt = {0, 0, 0, 1};
  _Triangles.push_back({{0, 1, 2}, {-1, -1, 1}, {}});
  _Triangles.push_back({{0, 2, 3}, {0, -1, -1}, {}});
}

// Twice the area of the triangle, positive when it runs counter-clockwise. Differences of coordinates have 30 bits.
std::int64_t PlaneTriangulation::Orient(int iFirst, int iSecond, const Point& iThird) const {
  const Point &first = At(iFirst), &second = At(iSecond);
  // Each product stays within 2^60, so the difference fits 64 bits. (0, 0), (4, 0) and (0, 3) give
  // 4 * 3 - 0 = 12; zero means that the three are in line.
  return (second.X - first.X) * (iThird.Y - first.Y) - (second.Y - first.Y) * (iThird.X - first.X);
}

// Each factor below fits 62 bits, each product 124.
bool PlaneTriangulation::IsInCircle(const Triangle& iTriangle, int iVertex) const {
  const Point& point = At(iVertex);
  std::int64_t x[3], y[3];
  for (int corner = 0; corner < 3; corner++) {
    x[corner] = At(iTriangle.Vertex[corner]).X - point.X;
    y[corner] = At(iTriangle.Vertex[corner]).Y - point.Y;
  }
  Wide sum = 0;
  for (int corner = 0; corner < 3; corner++) {
    const int next = Next(corner), previous = Previous(corner);
    sum += static_cast<Wide>(x[corner] * x[corner] + y[corner] * y[corner]) * (x[next] * y[previous] - x[previous] * y[next]);
  }
  // Strictly greater, so that four points on one circle count as settled; otherwise their two
  // diagonals could replace each other without end. For the triangle (0, 0), (2, 0), (0, 2) the
  // point (1, 1) gives 0 + 4 + 4 = 8, while (2, 2), on the circle, gives -32 + 16 + 16 = 0.
  return sum > 0;
}

int PlaneTriangulation::PlaceOf(int iTriangle, int iNeighbour) const {
  const Triangle& triangle = TriangleAt(iTriangle);
  return triangle.Neighbour[0] == iNeighbour ? 0 : triangle.Neighbour[1] == iNeighbour ? 1 : 2;
}

// Puts the triangle there and tells its neighbours and corners.
void PlaneTriangulation::SetTriangle(int iTriangle, const Triangle& iNew) {
  TriangleAt(iTriangle) = iNew;
  for (const int vertex : iNew.Vertex) _TriangleAt[static_cast<std::size_t>(vertex)] = iTriangle;
}

int PlaneTriangulation::AddTriangle(const Triangle& iTriangle) {
  _Triangles.emplace_back();
  SetTriangle(static_cast<int>(_Triangles.size()) - 1, iTriangle);
  return static_cast<int>(_Triangles.size()) - 1;
}

PlaneTriangulation::Location PlaneTriangulation::Locate(const Point& iPoint, int iNear) const {
  int current = iNear;
  // A walk with more steps than there are triangles has met one of them twice, so it is given up
  // for the search through all of them below.
  const std::size_t longestWalk = _Triangles.size() + 4;
  for (std::size_t step = 0; step < longestWalk; step++) {
    const Triangle& triangle = TriangleAt(current);
    std::int64_t area[3];
    int next = -1;
    // Fixed sides can send a walk round in circles; starting at another side each time breaks them.
    for (int turn = 0; turn < 3 && next < 0; turn++) {
      const int side = static_cast<int>((step + static_cast<std::size_t>(turn)) % 3);
      area[side] = Orient(triangle.Vertex[side], triangle.Vertex[Next(side)], iPoint);
      if (area[side] < 0) next = triangle.Neighbour[side];
    }
    if (next >= 0) {
      current = next;
      continue;
    }
    // No side sent the walk on, so all three areas are known. One zero puts the point on that
    // side, two put it at the corner they share: areas 0, 5, 0 mean sides 0 and 2, thus corner 0,
    // answered as 3.
    for (int side = 0; side < 3; side++) {
      if (area[side] != 0) continue;
      if (area[Next(side)] == 0) return {current, 3 + Next(side)};
      if (area[Previous(side)] == 0) return {current, 3 + side};
      return {current, side};
    }
    return {current, -1};
  }
  for (int triangle = 0; triangle < static_cast<int>(_Triangles.size()); triangle++) {
    const int(&corners)[3] = TriangleAt(triangle).Vertex;
    if (Orient(corners[0], corners[1], iPoint) >= 0 && Orient(corners[1], corners[2], iPoint) >= 0 &&
        Orient(corners[2], corners[0], iPoint) >= 0)
      return Locate(iPoint, triangle);
  }
  return {0, -1};
}

int PlaneTriangulation::Insert(const Point& iPoint, const Location& iLocation) {
  const int home = iLocation.Triangle;
  if (iLocation.Feature >= 3) return TriangleAt(home).Vertex[iLocation.Feature - 3];
  const int vertex = static_cast<int>(_Points.size());
  _Points.push_back(iPoint);
  _TriangleAt.push_back(home);
  // A copy, because AddTriangle can move the array and SetTriangle overwrites this place while the
  // old corners and links are still needed.
  const Triangle old = TriangleAt(home);
  const auto relink = [&](int neighbour, int from, int to) {
    if (neighbour >= 0) TriangleAt(neighbour).Neighbour[PlaceOf(neighbour, from)] = to;
  };

  if (iLocation.Feature < 0) {
    const auto [a, b, c] = old.Vertex;
    const int second = static_cast<int>(_Triangles.size()), third = second + 1;
    AddTriangle({{b, c, vertex}, {old.Neighbour[1], third, home}, {old.IsFixed[1], false, false}, old.IsInside});
    AddTriangle({{c, a, vertex}, {old.Neighbour[2], home, second}, {old.IsFixed[2], false, false}, old.IsInside});
    relink(old.Neighbour[1], home, second);
    relink(old.Neighbour[2], home, third);
    SetTriangle(home, {{a, b, vertex}, {old.Neighbour[0], second, third}, {old.IsFixed[0], false, false}, old.IsInside});
    // The new vertex is corner 2 of each piece, so side 0 is the one that faces it and may now
    // fail the circle test.
    _Waiting = {{home, 0}, {second, 0}, {third, 0}};
  } else {
    // On a side: both its triangles are halved.
    const int side = iLocation.Feature, across = old.Neighbour[side], otherSide = PlaceOf(across, home);
    const Triangle other = TriangleAt(across);
    const int a = old.Vertex[side], b = old.Vertex[Next(side)], c = old.Vertex[Previous(side)],
              d = other.Vertex[Previous(otherSide)];
    // Both halves of a fixed side stay fixed, and the pieces keep the inside mark of the triangle
    // they came from, so points can still be added after FindInside.
    const bool isFixed = old.IsFixed[side];
    const int atC = static_cast<int>(_Triangles.size()), atD = atC + 1;
    AddTriangle(
        {{b, c, vertex}, {old.Neighbour[Next(side)], home, atD}, {old.IsFixed[Next(side)], false, isFixed}, old.IsInside});
    AddTriangle({{d, b, vertex},
                 {other.Neighbour[Previous(otherSide)], atC, across},
                 {other.IsFixed[Previous(otherSide)], isFixed, false},
                 other.IsInside});
    relink(old.Neighbour[Next(side)], home, atC);
    relink(other.Neighbour[Previous(otherSide)], across, atD);
    SetTriangle(home, {{c, a, vertex},
                       {old.Neighbour[Previous(side)], across, atC},
                       {old.IsFixed[Previous(side)], isFixed, false},
                       old.IsInside});
    SetTriangle(across, {{a, d, vertex},
                         {other.Neighbour[Next(otherSide)], atD, home},
                         {other.IsFixed[Next(otherSide)], false, isFixed},
                         other.IsInside});
    _Waiting = {{home, 0}, {across, 0}, {atC, 0}, {atD, 0}};
  }
  Legalise();
  // The next Insert without a location starts its walk here, so points that come in neighbouring
  // order are found in few steps.
  _Last = GetTriangleAt(vertex);
  return vertex;
}

// Replaces the side by the other diagonal of its two triangles. The new diagonal is side 2 of both.
void PlaneTriangulation::Flip(int iTriangle, int iSide) {
  const Triangle old = TriangleAt(iTriangle);
  const int across = old.Neighbour[iSide], otherSide = PlaceOf(across, iTriangle);
  const Triangle other = TriangleAt(across);
  const int a = old.Vertex[iSide], b = old.Vertex[Next(iSide)], c = old.Vertex[Previous(iSide)],
            d = other.Vertex[Previous(otherSide)];
  const int toD = other.Neighbour[Next(otherSide)], toC = old.Neighbour[Next(iSide)];
  // Both triangles take the inside mark of the first. That holds as long as the flipped side isn't
  // fixed, since only fixed sides part inside from outside.
  SetTriangle(iTriangle, {{c, a, d},
                          {old.Neighbour[Previous(iSide)], toD, across},
                          {old.IsFixed[Previous(iSide)], other.IsFixed[Next(otherSide)], false},
                          old.IsInside});
  SetTriangle(across, {{d, b, c},
                       {other.Neighbour[Previous(otherSide)], toC, iTriangle},
                       {other.IsFixed[Previous(otherSide)], old.IsFixed[Next(iSide)], false},
                       old.IsInside});
  // Two outer triangles change partners: the one beyond a-d now borders iTriangle, the one beyond
  // b-c borders across. Those beyond c-a and d-b keep theirs and need no new link.
  if (toD >= 0) TriangleAt(toD).Neighbour[PlaceOf(toD, across)] = iTriangle;
  if (toC >= 0) TriangleAt(toC).Neighbour[PlaceOf(toC, iTriangle)] = across;
}

void PlaneTriangulation::Legalise() {
  while (!_Waiting.empty()) {
    // An entry names a triangle and a place, not two ends, so a flip can leave an older entry
    // pointing to another side. That costs no more than a needless test, because the four outer
    // sides of the flipped pair are all put back below.
    const auto [triangle, side] = _Waiting.back();
    _Waiting.pop_back();
    const Triangle& tested = TriangleAt(triangle);
    const int across = tested.Neighbour[side];
    if (across < 0 || tested.IsFixed[side]) continue;
    const int opposite = TriangleAt(across).Vertex[Previous(PlaceOf(across, triangle))];
    // A corner strictly within the circle also means that the quadrangle is convex, so the flip
    // needs no IsConvexAt first.
    if (!IsInCircle(tested, opposite)) continue;
    Flip(triangle, side);
    for (const int outer : {0, 1}) {
      _Waiting.push_back({triangle, outer});
      _Waiting.push_back({across, outer});
    }
  }
}

bool PlaneTriangulation::FindSide(int iStart, int iEnd, Side& oSide) const {
  if (iStart < 4) {
    // The triangles at a corner of the square don't close a circle.
    if (iEnd < 4 || !FindSide(iEnd, iStart, oSide)) return false;
    const int across = TriangleAt(oSide.Triangle).Neighbour[oSide.Place];
    oSide = {across, PlaceOf(across, oSide.Triangle)};
    return true;
  }
  // Turns counter-clockwise round iStart. The answer is the triangle left of the side, which
  // IsInsideLeftOf relies on; the one to the right has the side running the other way and is
  // passed by.
  const int first = GetTriangleAt(iStart);
  int current = first;
  do {
    const Triangle& triangle = TriangleAt(current);
    const int place = triangle.Vertex[0] == iStart ? 0 : triangle.Vertex[1] == iStart ? 1 : 2;
    if (triangle.Vertex[Next(place)] == iEnd) {
      oSide = {current, place};
      return true;
    }
    current = triangle.Neighbour[Previous(place)];
  } while (current >= 0 && current != first);
  return false;
}

// Lists the sides between the vertices; or answers what is in the way.
std::pair<int, int> PlaneTriangulation::FindCrossed(int iStart, int iEnd) {
  _Crossed.clear();
  // Turns round iStart until the direction to iEnd falls between the two sides that meet there.
  // iStart has to be an inner vertex, where the triangles close a circle.
  int current = GetTriangleAt(iStart), side = -1;
  while (side < 0) {
    const Triangle& triangle = TriangleAt(current);
    const int place = triangle.Vertex[0] == iStart ? 0 : triangle.Vertex[1] == iStart ? 1 : 2;
    const int right = triangle.Vertex[Next(place)], left = triangle.Vertex[Previous(place)];
    const std::int64_t fromRight = Orient(iStart, right, iEnd), fromLeft = Orient(iStart, left, iEnd);
    if (fromRight > 0 && fromLeft < 0) {
      side = Next(place);
    } else if (fromRight == 0 && fromLeft < 0) {
      return {right, right};
    } else {
      current = triangle.Neighbour[Previous(place)];
    }
  }
  while (true) {
    const Triangle& triangle = TriangleAt(current);
    const int right = triangle.Vertex[side], left = triangle.Vertex[Next(side)];
    if (triangle.IsFixed[side]) return {right, left};
    _Crossed.emplace_back(right, left);
    const int across = triangle.Neighbour[side], otherSide = PlaceOf(across, current);
    const int opposite = TriangleAt(across).Vertex[Previous(otherSide)];
    if (opposite == iEnd) return {-1, -1};
    const std::int64_t area = Orient(iStart, iEnd, opposite);
    if (area == 0) return {opposite, opposite};
    current = across;
    // Keeps the ends sorted into right and left of the segment. With the opposite corner on the
    // left, the segment leaves between the right end and that corner, otherwise between that
    // corner and the left end.
    side = area > 0 ? Next(otherSide) : Previous(otherSide);
  }
}

bool PlaneTriangulation::IsConvexAt(int iTriangle, int iSide) const {
  const Triangle& triangle = TriangleAt(iTriangle);
  const int across = triangle.Neighbour[iSide];
  const int third = triangle.Vertex[Previous(iSide)], fourth = TriangleAt(across).Vertex[Previous(PlaceOf(across, iTriangle))];
  // The ends of the side must lie strictly on both sides of the other diagonal, or a flip would
  // give a triangle that is empty or turned over. Ends (0, 0) and (4, 0) with corners (5, 2) and
  // (5, -2) give 20 and 4, so this one is hollow.
  return Orient(fourth, third, triangle.Vertex[iSide]) > 0 && Orient(fourth, third, triangle.Vertex[Next(iSide)]) < 0;
}

std::pair<int, int> PlaneTriangulation::Fix(int iStart, int iEnd) {
  Side side;
  if (!FindSide(iStart, iEnd, side)) {
    const std::pair<int, int> obstacle = FindCrossed(iStart, iEnd);
    if (obstacle.first >= 0) return obstacle;
    // Turns the crossed sides out of the way; one in a hollow quadrangle waits until its neighbours have turned.
    std::vector<std::pair<int, int>> turned;
    // The list grows while it is worked off, hence the index and the copied pair. Sides are noted
    // by their ends, because flips change what a triangle's number and places stand for.
    for (std::size_t next = 0; next < _Crossed.size(); next++) {
      const auto [first, second] = _Crossed[next];
      FindSide(first, second, side);
      if (!IsConvexAt(side.Triangle, side.Place)) {
        _Crossed.emplace_back(first, second);
        continue;
      }
      Flip(side.Triangle, side.Place);
      const Triangle& triangle = TriangleAt(side.Triangle);
      // The flip left the new diagonal as side 2, from corner 2 to corner 0. If it still crosses
      // the segment it waits again; an end on the segment gives 0 and settles it, as happens for
      // the segment itself.
      const int from = triangle.Vertex[2], to = triangle.Vertex[0];
      const std::int64_t fromSide = Orient(iStart, iEnd, from), toSide = Orient(iStart, iEnd, to);
      if ((fromSide > 0 && toSide < 0) || (fromSide < 0 && toSide > 0))
        _Crossed.emplace_back(from, to);
      else
        turned.emplace_back(from, to);
    }
    FindSide(iStart, iEnd, side);
    // This has to come before Legalise below, which could otherwise turn the segment away again.
    TriangleAt(side.Triangle).IsFixed[side.Place] = true;
    const int across = TriangleAt(side.Triangle).Neighbour[side.Place];
    TriangleAt(across).IsFixed[PlaceOf(across, side.Triangle)] = true;
    // Repairing one side may have flipped away another in the list, so each is looked up anew.
    for (const auto& [first, second] : turned)
      if (FindSide(first, second, side)) {
        _Waiting.push_back(side);
        Legalise();
      }
    return {-1, -1};
  }
  TriangleAt(side.Triangle).IsFixed[side.Place] = true;
  const int across = TriangleAt(side.Triangle).Neighbour[side.Place];
  TriangleAt(across).IsFixed[PlaceOf(across, side.Triangle)] = true;
  return {-1, -1};
}

bool PlaneTriangulation::IsInsideLeftOf(int iStart, int iEnd) const {
  Side side;
  return FindSide(iStart, iEnd, side) && TriangleAt(side.Triangle).IsInside;
}

bool PlaneTriangulation::FindInside(const std::vector<std::pair<int, int>>& iTwice) {
  const auto separates = [&](const Triangle& triangle, int side) {
    if (!triangle.IsFixed[side]) return false;
    const auto sideEnds = std::minmax(triangle.Vertex[side], triangle.Vertex[Next(side)]);
    return std::none_of(iTwice.begin(), iTwice.end(),
                        [&](const auto& twice) { return std::minmax(twice.first, twice.second) == sideEnds; });
  };
  std::vector<bool> isMet(_Triangles.size());
  // Corner 0 lies outside a border that joins inner vertices, so the marks can start from there.
  std::vector<int> waiting = {GetTriangleAt(0)};
  isMet[static_cast<std::size_t>(waiting[0])] = true;
  TriangleAt(waiting[0]).IsInside = false;
  while (!waiting.empty()) {
    const Triangle& triangle = TriangleAt(waiting.back());
    waiting.pop_back();
    for (int side = 0; side < 3; side++) {
      const int across = triangle.Neighbour[side];
      if (across < 0) continue;
      // The mark changes at each separating side: an outer loop turns outside into inside, and a
      // hole within it turns it back. A side listed in iTwice leaves it as it is.
      const bool isInside = triangle.IsInside != separates(triangle, side);
      if (isMet[static_cast<std::size_t>(across)]) {
        // Two ways to the same triangle disagree, as they do round the loose end of an open
        // border. The marks set so far stay.
        if (TriangleAt(across).IsInside != isInside) return false;
        continue;
      }
      isMet[static_cast<std::size_t>(across)] = true;
      TriangleAt(across).IsInside = isInside;
      waiting.push_back(across);
    }
  }
  return true;
}
