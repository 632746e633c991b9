/*
 * Answers closest-point, nearby-triangle, ray and tangent-sphere questions about a mesh through a
 * tree whose nodes have up to four parts. The constructor collects the triangles, Build sorts them
 * into leaves of at most four with boxes around every part, and the corners are then copied in, so
 * later changes to the mesh do not show here. Each search keeps the parts still to be looked at in
 * a Waiting stack, drops those beyond its current limit and tests four boxes at once. Without
 * triangles there are no nodes, and the searches find nothing.
 */
#include "mesh/ZorPolyMeshTree.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <span>

#include "mesh/TriangleKernels.h"
#ifdef __SSE2__
#include <emmintrin.h>
#endif

// Boxes are single precision and relative to the middle of the mesh: four fit one register. They are widened by more than what
// rounding can do to them and to a question, so they never hide a triangle; triangles themselves are tested in double precision.
namespace {

using Float4 [[gnu::vector_size(16)]] = float;
using Int4 [[gnu::vector_size(16)]] = int;

// A coordinate no larger than the half size rounds to single precision with an error of at most
// 2^-24 of that size, a sixteenth of this margin.
constexpr double RoundingMargin = 0x1p-20;  // of the half size of the mesh
constexpr int Bins = 16;

Float4 Load(const float (&iValues)[4]) { return *reinterpret_cast<const Float4*>(iValues); }
Float4 Spread(float iValue) { return Float4{iValue, iValue, iValue, iValue}; }
Float4 Least(Float4 iFirst, Float4 iSecond) { return iFirst < iSecond ? iFirst : iSecond; }
Float4 Greatest(Float4 iFirst, Float4 iSecond) { return iFirst > iSecond ? iFirst : iSecond; }
Float4 Size(Float4 iValue) { return Greatest(iValue, -iValue); }
// One bit for each place that is set.
unsigned BitsOf(Int4 iPlaces) {
#ifdef __SSE2__
  return static_cast<unsigned>(_mm_movemask_ps(reinterpret_cast<__m128>(iPlaces)));
#else
  return (iPlaces[0] & 1U) | (iPlaces[1] & 2U) | (iPlaces[2] & 4U) | (iPlaces[3] & 8U);
#endif
}

struct Bounds {
  Float4 Low = Spread(std::numeric_limits<float>::infinity()), High = Spread(-std::numeric_limits<float>::infinity());
  void Add(const Bounds& iOther) {
    Low = Least(Low, iOther.Low);
    High = Greatest(High, iOther.High);
  }
  float HalfArea() const {
    const Float4 size = High - Low;
    return size[0] * size[1] + size[1] * size[2] + size[2] * size[0];
  }
};

}  // namespace

// Bounds of a triangle. Their fourth place is free and holds its number, as the bits of an ordinary float: sums with tiny ones
// are slow.
struct ZorPolyMeshTree::Item {
  Bounds Box;
  Float4 Middle() const { return Box.Low + Box.High; }  // twice the centre
  // Number 1 becomes 0x40000001, a float just above 2. Numbers below 0x3F800000 stay finite this
  // way; from there on the bits would mean infinity or no number.
  void SetNumber(int iNumber) { Box.Low[3] = std::bit_cast<float>(iNumber + OrdinaryBits); }
  int GetNumber() const { return std::bit_cast<int>(Box.Low[3]) - OrdinaryBits; }

 private:
  static constexpr int OrdinaryBits = 0x40000000;
};

namespace {

// Bounds and number of the items whose middles fall into one slice of an axis.
struct Slice {
  Bounds Box;
  int Count = 0;
  void Add(const Slice& iOther) {
    Box.Add(iOther.Box);
    Count += iOther.Count;
  }
  // The count is tested first because an empty box has an infinite area, and infinity times 0 is
  // no number.
  float Cost() const { return Count ? Box.HalfArea() * static_cast<float>(Count) : 0; }
};

// Divides the items so that the boxes of both parts cost the least to search (area x number), across any axis; when asked so,
// simply by number where their middles spread most.
template <class Item>
Item* Divide(Item* iFirst, Item* iLast, bool iByCount) {
  Bounds middles;
  for (const Item* item = iFirst; item != iLast; item++) middles.Add({item->Middle(), item->Middle()});
  const Float4 extent = middles.High - middles.Low;
  int axis = extent[0] >= extent[1] && extent[0] >= extent[2] ? 0 : extent[1] >= extent[2] ? 1 : 2;
  const auto halve = [&] {
    const auto middleOf = [axis](const Item& item) { return item.Box.Low[axis] + item.Box.High[axis]; };
    Item* const half = iFirst + (iLast - iFirst) / 2;
    std::nth_element(iFirst, half, iLast,
                     [&](const Item& first, const Item& second) { return middleOf(first) < middleOf(second); });
    return half;
  };
  if (iByCount || !(extent[axis] > 0)) return halve();

  Slice slices[3][Bins];
  const Float4 low = middles.Low;
  // An axis whose spread is a thousandth of the widest or less keeps scale 0: its items share
  // slice 0 and it offers no cut.
  Float4 scale = {};
  for (int across = 0; across < 3; across++)
    if (extent[across] > 1e-3F * extent[axis]) scale[across] = Bins / extent[across];
  const auto sliceOf = [&](const Item& item, int across) {
    // With low 0 and extent 8 the scale is 2, so a middle at 3 goes to slice 6. The highest middle
    // would get 16 and is held back to 15.
    return std::min(static_cast<int>((item.Middle()[across] - low[across]) * scale[across]), Bins - 1);
  };
  for (const Item* item = iFirst; item != iLast; item++)
    for (int across = 0; across < 3; across++) {
      Slice& slice = slices[across][sliceOf(*item, across)];
      slice.Box.Add(item->Box);
      slice.Count++;
    }
  float leastCost = std::numeric_limits<float>::infinity();
  int best = 0;
  for (int across = 0; across < 3; across++) {
    if (scale[across] == 0) continue;
    // The costs from each slice upward are gathered first, from the top. The second walk adds up
    // what lies below, so the 15 cuts of an axis are priced without going over the items again.
    float costAbove[Bins];
    Slice above;
    for (int slice = Bins - 1; slice > 0; slice--) {
      above.Add(slices[across][slice]);
      costAbove[slice] = above.Cost();
    }
    Slice below;
    for (int slice = 1; slice < Bins; slice++) {
      below.Add(slices[across][slice - 1]);
      // A cut with nothing on one side would hand the same items down unchanged, so it does not
      // count.
      if (!below.Count || below.Count == iLast - iFirst || below.Cost() + costAbove[slice] >= leastCost) continue;
      leastCost = below.Cost() + costAbove[slice];
      best = slice;
      axis = across;
    }
  }
  // Coordinates near the limit of the numbers leave no cost to compare.
  if (!best) return halve();
  // Uses the same slice computation that counted the items, so both parts are sure to hold
  // something.
  return std::partition(iFirst, iLast, [&](const Item& item) { return sliceOf(item, axis) < best; });
}

// To a place that is no number every box is near, also those that hold nothing.
bool IsPlaceOfModel(const ZorMathPoint& iPlace) { return std::isfinite(iPlace.X + iPlace.Y + iPlace.Z); }

// Deeper than this, nodes are halved by number: searches can rely on a short stack.
constexpr int DeepestByCost = 32;
// Taking a part and pushing its four adds three at each level of the way down, and 3 * (32 + 32) +
// 4 gives 196 places. Halving brings any int count of items to a leaf in fewer than 32 levels.
constexpr int StackSize = 3 * (DeepestByCost + 32) + 4;

}  // namespace

// Parts of the tree that a search has still to look at. Each is one number, the distance above the part: bits of floats that are
// not negative sort as the floats do.
class ZorPolyMeshTree::Waiting {
 public:
  Waiting() { _Stack[0] = 0; }  // the root
  // Takes the next part that is not farther away. False when there is none.
  bool Pop(float iLimit) {
    while (_Size > 0) {
      const std::uint64_t next = _Stack[--_Size];
      // The limit may have dropped since this part was pushed. The search goes on below it,
      // because only the parts of one node are in order among themselves.
      if (std::bit_cast<float>(static_cast<std::uint32_t>(next >> 32)) > iLimit) continue;
      _Part = static_cast<Part>(next);
      return true;
    }
    return false;
  }
  // A leaf is the complement of the place of its last triangle, so that even place 0 gives a
  // negative number. For -11 the last place is 10: the block is 10 / 4 = 2, its triangles start at
  // place 8 and there are 10 % 4 + 1 = 3 of them.
  bool IsLeaf() const { return _Part < 0; }
  const Node& GetNode(const ZorPolyMeshTree& iTree) const { return iTree._Nodes[static_cast<std::size_t>(_Part)]; }
  const Leaf& GetLeaf(const ZorPolyMeshTree& iTree) const { return iTree._Leaves[static_cast<std::size_t>(~_Part / Width)]; }
  std::span<const Triangle> GetTriangles(const ZorPolyMeshTree& iTree) const {
    const int last = ~_Part;
    return {&iTree._Triangles[static_cast<std::size_t>(last / Width * Width)], static_cast<std::size_t>(last % Width + 1)};
  }

  // The parts of a node that are set in the bits; the nearest goes on top.
  void Push(unsigned iBits, Float4 iDistances, const Part (&iParts)[Width]) {
    const int first = _Size;
    for (unsigned left = iBits; left && _Size < StackSize; left &= left - 1) {
      const int part = std::countr_zero(left);
      const std::uint64_t distance = std::bit_cast<std::uint32_t>(iDistances[part]);
      int place = _Size++;
      for (; place > first && _Stack[place - 1] >> 32 < distance; place--) _Stack[place] = _Stack[place - 1];
      _Stack[place] = distance << 32 | static_cast<std::uint32_t>(iParts[part]);
    }
  }

 private:
  int _Size = 1;
  Part _Part = 0;
  std::uint64_t _Stack[StackSize];
};

ZorPolyMeshTree::ZorPolyMeshTree(const ZorIPolyMesh& iMesh, const ZorMathBox* iRegion) {
  const std::span<const ZorPolyTriangle> triangles = iMesh.GetTriangles();
  std::vector<int> kept;
  kept.reserve(triangles.size());
  for (int number = 1; number <= iMesh.GetLargestTriangle(); number++) {
    if (!iMesh.IsTriangle(number)) continue;
    ZorMathBox box;
    for (const int vertex : iMesh.GetTriangle(number).Vertex) box.AddInside(iMesh.GetPoint(vertex));
    if (iRegion && !iRegion->IsIntersecting(box, 0)) continue;
    kept.push_back(number);
    _Box.AddInside(box);
  }
  if (kept.empty()) return;
  const ZorMathVector diagonal = _Box.GetHigh() - _Box.GetLow();
  _Centre = _Box.GetLow() + 0.5 * diagonal;
  _Size = std::max({diagonal.X, diagonal.Y, diagonal.Z}) / 2;
  const double margin = std::max(_Size * RoundingMargin, 1e-30);

  std::vector<Item> items(kept.size());
  for (std::size_t place = 0; place < kept.size(); place++) {
    Item& item = items[place];
    for (const int vertex : iMesh.GetTriangle(kept[place]).Vertex) {
      const ZorMathVector corner = iMesh.GetPoint(vertex) - _Centre;
      const Float4 low = {static_cast<float>(corner.X - margin), static_cast<float>(corner.Y - margin),
                          static_cast<float>(corner.Z - margin), 0};
      const Float4 high = {static_cast<float>(corner.X + margin), static_cast<float>(corner.Y + margin),
                           static_cast<float>(corner.Z + margin), 0};
      item.Box.Add({low, high});
    }
    // Comes after the corners, since each Add keeps the lesser fourth place and would replace the
    // number by 0.
    item.SetNumber(kept[place]);
  }
  _NumberOfTriangles = static_cast<int>(kept.size());
  _Triangles.reserve(items.size() * 3 / 2);
  _Nodes.reserve(items.size() / 2 + 1);
  // Build changes the order of the items and settles the place of each triangle, so the corners
  // can only be filled in afterwards. Places with number 0 are padding that completes a block of
  // four.
  Build(items.data(), items.data() + items.size(), 0);
  _Leaves.resize(_Triangles.size() / Width);
  for (std::size_t place = 0; place < _Triangles.size(); place++) {
    Triangle& triangle = _Triangles[place];
    if (triangle.Number == 0) continue;
    for (int corner = 0; corner < 3; corner++) {
      triangle.Corner[corner] = iMesh.GetPoint(iMesh.GetTriangle(triangle.Number).Vertex[corner]);
      const ZorMathVector relative = triangle.Corner[corner] - _Centre;
      float(&inLeaf)[3][Width] = _Leaves[place / Width].Corner[corner];
      inLeaf[0][place % Width] = static_cast<float>(relative.X);
      inLeaf[1][place % Width] = static_cast<float>(relative.Y);
      inLeaf[2][place % Width] = static_cast<float>(relative.Z);
    }
  }
}

// Makes the node of these items and all below it; answers its place.
int ZorPolyMeshTree::Build(Item* iFirst, Item* iLast, int iDepth) {
  Item* limits[Width + 1] = {iFirst, iLast};
  Bounds boxes[Width];
  const auto measure = [&](int part) {
    boxes[part] = {};
    for (const Item* item = limits[part]; item != limits[part + 1]; item++) boxes[part].Add(item->Box);
  };
  measure(0);
  int parts = 1;
  while (parts < Width) {
    int largest = -1;
    for (int part = 0; part < parts; part++)
      if (limits[part + 1] - limits[part] > Width && (largest < 0 || boxes[part].HalfArea() > boxes[largest].HalfArea()))
        largest = part;
    if (largest < 0) break;
    Item* const middle = Divide(limits[largest], limits[largest + 1], iDepth > DeepestByCost);
    // Makes room behind the divided part: with limits a, b, c and part 0 divided at m they become
    // a, m, b, c.
    std::copy_backward(limits + largest + 1, limits + parts + 1, limits + parts + 2);
    std::copy_backward(boxes + largest + 1, boxes + parts, boxes + parts + 1);
    limits[largest + 1] = middle;
    parts++;
    measure(largest);
    measure(largest + 1);
  }

  const auto place = _Nodes.size();
  Node node = {};
  // Takes its place before any child does, so the root is node 0, where Waiting starts. The
  // children make _Nodes grow and may move it, so the node is filled in as a local copy and stored
  // at the end.
  _Nodes.push_back(node);
  for (int part = 0; part < Width; part++) {
    // A place without items keeps part number 0, which is the root's; its empty box is what stops
    // a search from going there.
    const Bounds box = part < parts ? boxes[part] : Bounds();
    if (part < parts) {
      const auto count = static_cast<int>(limits[part + 1] - limits[part]);
      if (count <= Width) {
        node.Parts[part] = ~(static_cast<Part>(_Triangles.size()) + count - 1);
        for (const Item* item = limits[part]; item != limits[part + 1]; item++) _Triangles.push_back({{}, item->GetNumber()});
        _Triangles.resize((_Triangles.size() + Width - 1) / Width * Width);
      } else {
        node.Parts[part] = Build(limits[part], limits[part + 1], iDepth + 1);
      }
    }
    for (int axis = 0; axis < 3; axis++) {
      node.Low[axis][part] = box.Low[axis];
      node.High[axis][part] = box.High[axis];
    }
  }
  _Nodes[place] = node;
  return static_cast<int>(place);
}

// Goes through the triangles within a squared distance, nearer boxes of a node first, and hands
// each foot to iTest, whose answer is the new squared bound. A smaller answer narrows the search,
// the same one keeps it going and a negative one ends it.
template <class Accept, class Test>
void ZorPolyMeshTree::Approach(const ZorMathPoint& iPoint, double iSquareBound, const Accept& iAccept, const Test& iTest) const {
  if (_Nodes.empty() || !(iSquareBound >= 0) || !IsPlaceOfModel(iPoint)) return;
  const ZorMathVector point = iPoint - _Centre;
  const Float4 place[3] = {Spread(static_cast<float>(point.X)), Spread(static_cast<float>(point.Y)),
                           Spread(static_cast<float>(point.Z))};
  // Rounding can make a squared distance to a box too large by less than this share.
  const auto limitOf = [](double bound) { return static_cast<float>(std::min(bound * (1 + 1e-6) + 1e-37, 1e38)); };

  const auto distancesTo = [&](const auto& lows, const auto& highs, float margin) {
    Float4 distances = {};
    for (int axis = 0; axis < 3; axis++) {
      const Float4 gap = Greatest(Greatest(lows(axis) - place[axis], place[axis] - highs(axis)) - Spread(margin), Float4{});
      distances += gap * gap;
    }
    return distances;
  };

  double bound = iSquareBound;
  float limit = limitOf(bound);
  // The boxes of nodes were widened when they were built but the corners in leaves were not, so
  // only the latter get this margin.
  const auto margin = static_cast<float>(_Size * RoundingMargin);
  for (Waiting waiting; waiting.Pop(limit);) {
    if (waiting.IsLeaf()) {
      const auto& corners = waiting.GetLeaf(*this).Corner;
      const auto lowest = [&](int axis) {
        return Least(Least(Load(corners[0][axis]), Load(corners[1][axis])), Load(corners[2][axis]));
      };
      const auto highest = [&](int axis) {
        return Greatest(Greatest(Load(corners[0][axis]), Load(corners[1][axis])), Load(corners[2][axis]));
      };
      const Float4 distances = distancesTo(lowest, highest, margin);
      const std::span<const Triangle> triangles = waiting.GetTriangles(*this);
      for (std::size_t number = 0; number < triangles.size(); number++) {
        const Triangle& tested = triangles[number];
        ZorPolyFoot foot;
        // The box test comes first because it is already paid for. iAccept may still be asked
        // about a triangle that the exact distance then rules out. A distance equal to the bound
        // passes.
        if (distances[number] > limit || !iAccept(tested.Number) || !FootOnTriangle(iPoint, tested.Corner, 0, foot) ||
            foot.SquareDistance > bound)
          continue;
        foot.Triangle = tested.Number;
        bound = iTest(foot);
        limit = limitOf(bound);
      }
      continue;
    }
    const Node& node = waiting.GetNode(*this);
    const Float4 distances =
        distancesTo([&](int axis) { return Load(node.Low[axis]); }, [&](int axis) { return Load(node.High[axis]); }, 0);
    waiting.Push(BitsOf(distances <= Spread(limit)), distances, node.Parts);
  }
}

template <class Accept>
int ZorPolyMeshTree::FindClosestOf(const ZorMathPoint& iPoint, double iSquareBound, const Accept& iAccept,
                                   ZorPolyFoot& oFoot) const {
  ZorPolyFoot best;
  best.SquareDistance = iSquareBound;
  best.Triangle = std::numeric_limits<int>::max();
  Approach(iPoint, iSquareBound, iAccept, [&](const ZorPolyFoot& foot) {
    // Feet that get here are no farther than the best, so the second condition decides between
    // equal distances: the lowest number wins, whatever the order of the tree. The huge number put
    // in at the start lets a triangle exactly at the bound count.
    if (foot.SquareDistance < best.SquareDistance || foot.Triangle < best.Triangle) best = foot;
    return best.SquareDistance;
  });
  if (best.Triangle == std::numeric_limits<int>::max()) return 0;
  oFoot = best;
  return 1;
}

int ZorPolyMeshTree::FindClosest(const ZorMathPoint& iPoint, double iSquareBound, ZorPolyFoot& oFoot) const {
  return FindClosestOf(
      iPoint, iSquareBound, [](int) { return true; }, oFoot);
}

int ZorPolyMeshTree::FindClosest(const ZorMathPoint& iPoint, double iSquareBound, const std::function<bool(int)>& iAccept,
                                 ZorPolyFoot& oFoot) const {
  return FindClosestOf(iPoint, iSquareBound, iAccept, oFoot);
}

int ZorPolyMeshTree::FindNear(const ZorMathPoint& iPoint, double iSquareBound) const {
  int found = 0;
  Approach(
      iPoint, iSquareBound, [](int) { return true; },
      [&](const ZorPolyFoot& foot) {
        found = foot.Triangle;
        return -1.0;  // nothing else is near enough
      });
  return found;
}

void ZorPolyMeshTree::VisitNear(const ZorMathPoint& iPoint, double iSquareBound, const std::function<bool(int)>& iAccept,
                                const std::function<void(const ZorPolyFoot&)>& iVisit) const {
  Approach(iPoint, iSquareBound, iAccept, [&](const ZorPolyFoot& foot) {
    iVisit(foot);
    // The bound stays as it was, so every accepted triangle within it is visited, in the order of
    // the search and not by distance.
    return iSquareBound;
  });
}

namespace {

// Tells which of a leaf's triangles a ray may cross: all of them at once, in single precision. What is within its rounding
// passes.
class LeafFilter {
 public:
  // The start lies on the ray, near the mesh.
  LeafFilter(const RayFrame& iFrame, const Float4 (&iStart)[3], float iSize)
      : _Axes(iFrame.GetAxes()), _Rounding(Spread(iSize * 0x1p-19F)) {
    const auto [first, second] = iFrame.GetShears();
    _Shears[0] = Spread(static_cast<float>(first));
    _Shears[1] = Spread(static_cast<float>(second));
    for (std::size_t axis = 0; axis < 3; axis++) _Start[axis] = iStart[_Axes[axis]];
  }

  unsigned Find(const float (&iCorners)[3][3][4]) const {
    Float4 x[3], y[3], sum = _Rounding;
    for (int corner = 0; corner < 3; corner++) {
      const Float4 along = Load(iCorners[corner][_Axes[2]]) - _Start[2];
      x[corner] = Load(iCorners[corner][_Axes[0]]) - _Start[0] - _Shears[0] * along;
      y[corner] = Load(iCorners[corner][_Axes[1]]) - _Start[1] - _Shears[1] * along;
      sum += Size(x[corner]) + Size(y[corner]);
    }
    // Twice the areas between the ray and each side.
    const Float4 first = x[2] * y[1] - y[2] * x[1], second = x[0] * y[2] - y[0] * x[2], third = x[1] * y[0] - y[1] * x[0];
    // The ray passes inside when the three areas share a sign, whichever way the triangle turns.
    // Areas 3, 2 and 4 pass; 3, -2 and 4 do not, unless the -2 is within the slack, which grows
    // with the coordinates as the rounding of their products does.
    const Float4 slack = _Rounding * sum;
    return BitsOf(~((Least(Least(first, second), third) < -slack) & (Greatest(Greatest(first, second), third) > slack)));
  }

 private:
  std::array<int, 3> _Axes;
  Float4 _Start[3], _Shears[2], _Rounding;
};

}  // namespace

// Adds the hits to what ioHits already holds, in no order of distance. With iOnlyNearest each
// nearer hit shortens the ray and so spares parts of the tree, but farther hits found earlier or
// in the same leaf stay in the list, so the caller has to pick the smallest parameter.
void ZorPolyMeshTree::FindHits(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection, double iFrom, double iTo,
                               std::vector<ZorPolyHit>& ioHits, bool iOnlyNearest) const {
  if (_Nodes.empty() || iDirection.SquareNorm() == 0 || !IsPlaceOfModel(iOrigin)) return;
  // The part of the ray inside the mesh's box, so that single precision suffices from there on.
  const double origin[3] = {iOrigin.X - _Centre.X, iOrigin.Y - _Centre.Y, iOrigin.Z - _Centre.Z};
  const double direction[3] = {iDirection.X, iDirection.Y, iDirection.Z};
  const double half[3] = {_Box.GetHigh().X - _Centre.X, _Box.GetHigh().Y - _Centre.Y, _Box.GetHigh().Z - _Centre.Z};
  const double margin = _Size * RoundingMargin;
  double from = iFrom, to = iTo, inverses[3];
  for (int axis = 0; axis < 3; axis++) {
    inverses[axis] = 1 / direction[axis];
    if (direction[axis] == 0) {
      // The ray runs parallel to these two faces: either it misses the box altogether or the axis
      // sets no limit. Going on could multiply 0 by infinity.
      if (std::abs(origin[axis]) > half[axis] + margin) return;
      continue;
    }
    const double low = (-half[axis] - margin - origin[axis]) * inverses[axis];
    const double high = (half[axis] + margin - origin[axis]) * inverses[axis];
    from = std::max(from, std::min(low, high));
    to = std::min(to, std::max(low, high));
  }
  if (!(from <= to)) return;

  // Lengths are measured along the steepest axis, which keeps them at the scale of the mesh
  // however long the direction is. For direction (0, 3, 4) the inverse on the second axis is 4 /
  // 3: a face 6 away is met at length 8, which is 2 in the parameter. The clamp below keeps an
  // axis with direction 0 finite.
  const double steepest = std::max({std::abs(direction[0]), std::abs(direction[1]), std::abs(direction[2])});
  Float4 start[3], inverse[3];
  bool isBackwards[3];
  for (int axis = 0; axis < 3; axis++) {
    start[axis] = Spread(static_cast<float>(origin[axis] + from * direction[axis]));
    inverse[axis] = Spread(static_cast<float>(std::clamp(steepest * inverses[axis], -1e12, 1e12)));
    isBackwards[axis] = inverse[axis][0] < 0;
  }
  const auto lengthTo = [&](double end) { return Spread(static_cast<float>((end - from) * steepest * (1 + 1e-6) + margin)); };
  Float4 length = lengthTo(to);

  const RayFrame frame(iOrigin, iDirection);
  const LeafFilter filter(frame, start, static_cast<float>(_Size));
  for (Waiting waiting; waiting.Pop(length[0]);) {
    if (waiting.IsLeaf()) {
      const std::span<const Triangle> triangles = waiting.GetTriangles(*this);
      // The filter answers for four places, but a leaf may hold fewer; with 3 triangles the mask
      // is 7 and drops the padding.
      unsigned met = filter.Find(waiting.GetLeaf(*this).Corner) & ((1U << triangles.size()) - 1);
      for (; met; met &= met - 1) {
        const Triangle& tested = triangles[static_cast<std::size_t>(std::countr_zero(met))];
        ZorPolyRayTriangleCrossing crossing;
        if (!frame.Cross(tested.Corner, crossing) || crossing.Parameter < iFrom || crossing.Parameter > iTo) continue;
        ioHits.push_back({tested.Number, crossing.Parameter});
        if (iOnlyNearest && crossing.Parameter < to) length = lengthTo(to = crossing.Parameter);
      }
      continue;
    }
    const Node& node = waiting.GetNode(*this);
    // The latest entry and the earliest exit bound the piece of the ray inside a box. Entry starts
    // at 0, so a box around the start has distance 0 and none gets a negative one, which Push
    // could not sort.
    Float4 entry = {}, exit = length;
    for (int axis = 0; axis < 3; axis++) {
      const float(&near)[Width] = isBackwards[axis] ? node.High[axis] : node.Low[axis];
      const float(&far)[Width] = isBackwards[axis] ? node.Low[axis] : node.High[axis];
      entry = Greatest((Load(near) - start[axis]) * inverse[axis], entry);
      exit = Least(exit, (Load(far) - start[axis]) * inverse[axis]);
    }
    waiting.Push(BitsOf(entry <= exit), entry, node.Parts);
  }
}

// Looks for the smallest sphere that passes through iPoint, has its centre along iDirection and
// meets a triangle that iJudge agrees to. All these spheres touch at the point and a smaller one
// lies inside a larger one, so what the best sphere does not reach can be left out for good.
// oContact is written only on success.
int ZorPolyMeshTree::FindTangentSphere(const ZorMathPoint& iPoint, const ZorMathDirection& iDirection,
                                       const SphereLimits& iLimits, const SphereJudge& iJudge,
                                       ZorPolySphereContact& oContact) const {
  if (_Nodes.empty() || !(iLimits.Bound > 0) || !IsPlaceOfModel(iPoint)) return 0;
  const ZorMathVector point = iPoint - _Centre;
  const double start[3] = {point.X, point.Y, point.Z}, direction[3] = {iDirection.X, iDirection.Y, iDirection.Z};
  const Float4 margin = Spread(static_cast<float>(iLimits.Margin));
  Float4 place[3], slope[3], centre[3];
  for (int axis = 0; axis < 3; axis++) {
    place[axis] = Spread(static_cast<float>(start[axis]));
    slope[axis] = Spread(static_cast<float>(direction[axis]));
  }
  // The best sphere so far, as boxes are compared with it.
  double best = std::min(iLimits.Bound, 4 * _Size + (iPoint - _Centre).Norm());
  float squareRadius, limit;
  // The centre moves with the radius, so both are renewed together after each change of best. The
  // first call has to come before the loop, as limit has no value until then.
  const auto shrink = [&] {
    for (int axis = 0; axis < 3; axis++) centre[axis] = Spread(static_cast<float>(start[axis] + best * direction[axis]));
    const double radius = best * (1 + 1e-6) + _Size * RoundingMargin;
    squareRadius = static_cast<float>(radius * radius);
    limit = static_cast<float>(radius);
  };
  shrink();

  int isFound = 0;
  for (Waiting waiting; waiting.Pop(limit);) {  // no smaller sphere meets a part than the radius that it waits with
    if (waiting.IsLeaf()) {
      for (const Triangle& tested : waiting.GetTriangles(*this)) {
        const ZorMathVector corners[3] = {tested.Corner[0] - iPoint, tested.Corner[1] - iPoint, tested.Corner[2] - iPoint};
        ZorPolySphereContact contact;
        if (!MeetTangentSphere(iDirection, corners, contact.Radius, contact.Weight)) continue;
        if (contact.Radius > best) {
          ZorPolyTriangleFoot foot;
          // The contact itself is too large, but the triangle may still come within the margin of
          // the best sphere. It then goes to iJudge, which may answer with a radius below the
          // best.
          const double reach = best + iLimits.Margin;
          if (iLimits.Margin == 0 || !FootOnTriangle(iPoint + best * iDirection, tested.Corner, 0, foot) ||
              foot.SquareDistance > reach * reach)
            continue;
        }
        contact.Triangle = tested.Number;
        const double radius = iJudge(contact, best);
        if (!(radius < best)) continue;
        best = radius;
        oContact = contact;
        oContact.Radius = radius;
        if (best <= iLimits.Enough) return 1;
        isFound = 1;
        shrink();
      }
      continue;
    }
    const Node& node = waiting.GetNode(*this);
    // Through a point at distance d from iPoint and height h over the tangent plane goes the
    // sphere of radius d * d / (2 * h): a point 3 across and 1 up gives 10 / 2 = 5. The shortest
    // distance and the greatest height of a box therefore give a radius that no contact in it can
    // undercut.
    Float4 toPoint = {}, toCentre = {}, height = {};
    for (int axis = 0; axis < 3; axis++) {
      const Float4 low = Load(node.Low[axis]) - margin, high = Load(node.High[axis]) + margin;
      const Float4 fromPoint = Greatest(Greatest(low - place[axis], place[axis] - high), Float4{});
      const Float4 fromCentre = Greatest(Greatest(low - centre[axis], centre[axis] - high), Float4{});
      toPoint += fromPoint * fromPoint;
      toCentre += fromCentre * fromCentre;
      height += Greatest((low - place[axis]) * slope[axis], (high - place[axis]) * slope[axis]);
    }
    // A box without height lies wholly on the far side of the tangent plane, where no such sphere
    // gets. Its quotient below is no usable distance and must not reach the stack.
    const unsigned isNear = BitsOf((toCentre <= Spread(squareRadius)) & (height > Float4{}));
    waiting.Push(isNear, toPoint / (2 * height) * (1 - 1e-5F), node.Parts);
  }
  return isFound;
}
