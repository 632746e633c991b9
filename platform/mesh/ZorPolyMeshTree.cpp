#include "mesh/ZorPolyMeshTree.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "mesh/TriangleKernels.h"

// Boxes are single precision and relative to the middle of the mesh: four fit one register. They are widened by more than what
// rounding can do to them and to a question, so they never hide a triangle; triangles themselves are tested in double precision.
namespace {

using Float4 [[gnu::vector_size(16)]] = float;
using Int4 [[gnu::vector_size(16)]] = int;

constexpr double RoundingMargin = 0x1p-20;  // of the half size of the mesh
constexpr int LeafSize = 4;
constexpr int Bins = 8;
constexpr int FewItems = 6;

Float4 Load(const float (&iValues)[4]) { return *reinterpret_cast<const Float4*>(iValues); }
Float4 Spread(float iValue) { return Float4{iValue, iValue, iValue, iValue}; }
Float4 Least(Float4 iFirst, Float4 iSecond) { return iFirst < iSecond ? iFirst : iSecond; }
Float4 Greatest(Float4 iFirst, Float4 iSecond) { return iFirst > iSecond ? iFirst : iSecond; }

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
  float Cost() const { return Count ? Box.HalfArea() * static_cast<float>(Count) : 0; }
};

// Divides the items along the axis on which their middles spread most, so that the boxes of both parts cost the least to search
// (area x number); a few of them, or all when asked so, simply by number.
template <class Item>
Item* Divide(Item* iFirst, Item* iLast, bool iByCount) {
  Bounds middles;
  for (const Item* item = iFirst; item != iLast; item++) middles.Add({item->Middle(), item->Middle()});
  const Float4 extent = middles.High - middles.Low;
  const int axis = extent[0] >= extent[1] && extent[0] >= extent[2] ? 0 : extent[1] >= extent[2] ? 1 : 2;
  const auto middleOf = [axis](const Item& item) { return item.Box.Low[axis] + item.Box.High[axis]; };
  const auto halve = [&] {
    Item* const half = iFirst + (iLast - iFirst) / 2;
    std::nth_element(iFirst, half, iLast,
                     [&](const Item& first, const Item& second) { return middleOf(first) < middleOf(second); });
    return half;
  };
  if (iByCount || iLast - iFirst <= FewItems || !(extent[axis] > 0)) return halve();

  Slice slices[Bins];
  const float low = middles.Low[axis], scale = Bins / extent[axis];
  const auto sliceOf = [&](const Item& item) { return std::min(static_cast<int>((middleOf(item) - low) * scale), Bins - 1); };
  for (const Item* item = iFirst; item != iLast; item++) {
    Slice& slice = slices[sliceOf(*item)];
    slice.Box.Add(item->Box);
    slice.Count++;
  }
  float costAbove[Bins];
  Slice above;
  for (int slice = Bins - 1; slice > 0; slice--) {
    above.Add(slices[slice]);
    costAbove[slice] = above.Cost();
  }
  float leastCost = std::numeric_limits<float>::infinity();
  int best = 0;
  Slice below;
  for (int slice = 1; slice < Bins; slice++) {
    below.Add(slices[slice - 1]);
    if (!below.Count || below.Count == iLast - iFirst || below.Cost() + costAbove[slice] >= leastCost) continue;
    leastCost = below.Cost() + costAbove[slice];
    best = slice;
  }
  // Coordinates near the limit of the numbers leave no cost to compare.
  if (!best) return halve();
  return std::partition(iFirst, iLast, [&](const Item& item) { return sliceOf(item) < best; });
}

// Deeper than this, nodes are halved by number: searches can rely on a short stack.
constexpr int DeepestByCost = 32;
constexpr int StackSize = 3 * (DeepestByCost + 32) + 4;

}  // namespace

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
    item.SetNumber(kept[place]);
  }
  _Triangles.reserve(items.size());
  _Nodes.reserve(items.size() / 2 + 1);
  Build(items.data(), items.data() + items.size(), 0);
  for (Triangle& triangle : _Triangles)
    for (int corner = 0; corner < 3; corner++)
      triangle.Corner[corner] = iMesh.GetPoint(iMesh.GetTriangle(triangle.Number).Vertex[corner]);
}

// Makes the node of these items and all below it; answers its place.
int ZorPolyMeshTree::Build(Item* iFirst, Item* iLast, int iDepth) {
  Item* limits[Width + 1] = {iFirst, iLast};
  int parts = 1;
  while (parts < Width) {
    int largest = 0;
    for (int part = 1; part < parts; part++)
      if (limits[part + 1] - limits[part] > limits[largest + 1] - limits[largest]) largest = part;
    if (limits[largest + 1] - limits[largest] <= LeafSize) break;
    Item* const middle = Divide(limits[largest], limits[largest + 1], iDepth > DeepestByCost);
    std::copy_backward(limits + largest + 1, limits + parts + 1, limits + parts + 2);
    limits[largest + 1] = middle;
    parts++;
  }

  const auto place = _Nodes.size();
  Node node = {};
  _Nodes.push_back(node);
  for (int part = 0; part < Width; part++) {
    Bounds box;
    node.Child[part] = -1;
    node.Count[part] = 0;
    if (part < parts) {
      for (const Item* item = limits[part]; item != limits[part + 1]; item++) box.Add(item->Box);
      const auto count = static_cast<int>(limits[part + 1] - limits[part]);
      if (count <= LeafSize) {
        node.Child[part] = static_cast<int>(_Triangles.size());
        node.Count[part] = count;
        for (const Item* item = limits[part]; item != limits[part + 1]; item++) _Triangles.push_back({{}, item->GetNumber()});
      } else {
        node.Child[part] = Build(limits[part], limits[part + 1], iDepth + 1);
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

template <class Accept, class Test>
void ZorPolyMeshTree::Approach(const ZorMathPoint& iPoint, double iSquareBound, const Accept& iAccept, const Test& iTest) const {
  if (_Nodes.empty() || !(iSquareBound >= 0)) return;
  const ZorMathVector point = iPoint - _Centre;
  const Float4 place[3] = {Spread(static_cast<float>(point.X)), Spread(static_cast<float>(point.Y)),
                           Spread(static_cast<float>(point.Z))};
  // Rounding can make a squared distance to a box too large by less than this share.
  const auto limitOf = [](double bound) { return static_cast<float>(std::min(bound * (1 + 1e-6) + 1e-37, 1e38)); };

  struct Waiting {
    float SquareDistance;
    int Child, Count;
  };
  Waiting stack[StackSize];
  int waiting = 0;
  stack[waiting++] = {0, 0, 0};
  double bound = iSquareBound;
  float limit = limitOf(bound);
  while (waiting) {
    const Waiting next = stack[--waiting];
    if (next.SquareDistance > limit) continue;
    for (int triangle = next.Child; triangle < next.Child + next.Count; triangle++) {
      const Triangle& tested = _Triangles[static_cast<std::size_t>(triangle)];
      ZorPolyFoot foot;
      if (!iAccept(tested.Number) || !FootOnTriangle(iPoint, tested.Corner, 0, foot) || foot.SquareDistance > bound) continue;
      foot.Triangle = tested.Number;
      bound = iTest(foot);
      limit = limitOf(bound);
    }
    if (next.Count) continue;

    const Node& node = _Nodes[static_cast<std::size_t>(next.Child)];
    Float4 distances = {};
    for (int axis = 0; axis < 3; axis++) {
      const Float4 gap = Greatest(Greatest(Load(node.Low[axis]) - place[axis], place[axis] - Load(node.High[axis])), Float4{});
      distances += gap * gap;
    }
    // The nearest goes on top of the stack.
    const int first = waiting;
    for (int part = 0; part < Width; part++) {
      if (!(distances[part] <= limit)) continue;
      int position = waiting++;
      for (; position > first && stack[position - 1].SquareDistance < distances[part]; position--)
        stack[position] = stack[position - 1];
      stack[position] = {distances[part], node.Child[part], node.Count[part]};
    }
  }
}

template <class Accept>
int ZorPolyMeshTree::FindClosestOf(const ZorMathPoint& iPoint, double iSquareBound, const Accept& iAccept,
                                   ZorPolyFoot& oFoot) const {
  ZorPolyFoot best;
  best.SquareDistance = iSquareBound;
  best.Triangle = std::numeric_limits<int>::max();
  Approach(iPoint, iSquareBound, iAccept, [&](const ZorPolyFoot& foot) {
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

void ZorPolyMeshTree::VisitNear(const ZorMathPoint& iPoint, double iSquareBound, const std::function<bool(int)>& iAccept,
                                const std::function<void(const ZorPolyFoot&)>& iVisit) const {
  Approach(iPoint, iSquareBound, iAccept, [&](const ZorPolyFoot& foot) {
    iVisit(foot);
    return iSquareBound;
  });
}

void ZorPolyMeshTree::FindHits(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection, double iFrom, double iTo,
                               std::vector<ZorPolyHit>& ioHits, bool iOnlyNearest) const {
  if (_Nodes.empty() || iDirection.SquareNorm() == 0) return;
  // The part of the ray inside the mesh's box, so that single precision suffices from there on.
  const double origin[3] = {iOrigin.X - _Centre.X, iOrigin.Y - _Centre.Y, iOrigin.Z - _Centre.Z};
  const double direction[3] = {iDirection.X, iDirection.Y, iDirection.Z};
  const double half[3] = {_Box.GetHigh().X - _Centre.X, _Box.GetHigh().Y - _Centre.Y, _Box.GetHigh().Z - _Centre.Z};
  const double margin = _Size * RoundingMargin;
  double from = iFrom, to = iTo;
  for (int axis = 0; axis < 3; axis++) {
    if (direction[axis] == 0) {
      if (std::abs(origin[axis]) > half[axis] + margin) return;
      continue;
    }
    const double low = (-half[axis] - margin - origin[axis]) / direction[axis];
    const double high = (half[axis] + margin - origin[axis]) / direction[axis];
    from = std::max(from, std::min(low, high));
    to = std::min(to, std::max(low, high));
  }
  if (!(from <= to)) return;

  const double steepest = std::max({std::abs(direction[0]), std::abs(direction[1]), std::abs(direction[2])});
  Float4 start[3], inverse[3];
  for (int axis = 0; axis < 3; axis++) {
    const double slope = direction[axis] / steepest;
    start[axis] = Spread(static_cast<float>(origin[axis] + from * direction[axis]));
    inverse[axis] = Spread(static_cast<float>(std::abs(slope) > 1e-12 ? 1 / slope : 1e12));
  }
  const auto lengthTo = [&](double end) { return Spread(static_cast<float>((end - from) * steepest * (1 + 1e-6) + margin)); };
  Float4 length = lengthTo(to);

  const RayFrame frame(iOrigin, iDirection);
  struct Waiting {
    float Entry;
    int Child, Count;
  };
  Waiting stack[StackSize];
  int waiting = 0;
  stack[waiting++] = {0, 0, 0};
  while (waiting) {
    const Waiting next = stack[--waiting];
    if (next.Entry > length[0]) continue;
    for (int triangle = next.Child; triangle < next.Child + next.Count; triangle++) {
      const Triangle& tested = _Triangles[static_cast<std::size_t>(triangle)];
      ZorPolyRayTriangleCrossing crossing;
      if (!frame.Cross(tested.Corner, crossing) || crossing.Parameter < iFrom || crossing.Parameter > iTo) continue;
      ioHits.push_back({tested.Number, crossing.Parameter});
      if (iOnlyNearest && crossing.Parameter < to) length = lengthTo(to = crossing.Parameter);
    }
    if (next.Count) continue;

    const Node& node = _Nodes[static_cast<std::size_t>(next.Child)];
    Float4 entry = {}, exit = length;
    for (int axis = 0; axis < 3; axis++) {
      const Float4 low = (Load(node.Low[axis]) - start[axis]) * inverse[axis];
      const Float4 high = (Load(node.High[axis]) - start[axis]) * inverse[axis];
      entry = Greatest(entry, Least(low, high));
      exit = Least(exit, Greatest(low, high));
    }
    const Int4 isHit = entry <= exit;
    // The nearest goes on top of the stack.
    const int first = waiting;
    for (int part = 0; part < Width; part++) {
      if (!isHit[part] || node.Child[part] < 0) continue;
      int position = waiting++;
      for (; position > first && stack[position - 1].Entry < entry[part]; position--) stack[position] = stack[position - 1];
      stack[position] = {entry[part], node.Child[part], node.Count[part]};
    }
  }
}

int ZorPolyMeshTree::FindTangentSphere(const ZorMathPoint& iPoint, const ZorMathDirection& iDirection,
                                       const SphereLimits& iLimits, const SphereJudge& iJudge,
                                       ZorPolySphereContact& oContact) const {
  if (_Nodes.empty() || !(iLimits.Bound > 0)) return 0;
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
  const auto shrink = [&] {
    for (int axis = 0; axis < 3; axis++) centre[axis] = Spread(static_cast<float>(start[axis] + best * direction[axis]));
    const double radius = best * (1 + 1e-6) + _Size * RoundingMargin;
    squareRadius = static_cast<float>(radius * radius);
    limit = static_cast<float>(radius);
  };
  shrink();

  struct Waiting {
    float Radius;  // no smaller sphere meets the box
    int Child, Count;
  };
  Waiting stack[StackSize];
  int waiting = 0;
  stack[waiting++] = {0, 0, 0};
  int isFound = 0;
  while (waiting) {
    const Waiting next = stack[--waiting];
    if (next.Radius > limit) continue;
    for (int triangle = next.Child; triangle < next.Child + next.Count; triangle++) {
      const Triangle& tested = _Triangles[static_cast<std::size_t>(triangle)];
      const ZorMathVector corners[3] = {tested.Corner[0] - iPoint, tested.Corner[1] - iPoint, tested.Corner[2] - iPoint};
      ZorPolySphereContact contact;
      if (!MeetTangentSphere(iDirection, corners, contact.Radius, contact.Weight)) continue;
      if (contact.Radius > best) {
        ZorPolyTriangleFoot foot;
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
    if (next.Count) continue;

    const Node& node = _Nodes[static_cast<std::size_t>(next.Child)];
    Float4 toPoint = {}, toCentre = {}, height = {};
    for (int axis = 0; axis < 3; axis++) {
      const Float4 low = Load(node.Low[axis]) - margin, high = Load(node.High[axis]) + margin;
      const Float4 fromPoint = Greatest(Greatest(low - place[axis], place[axis] - high), Float4{});
      const Float4 fromCentre = Greatest(Greatest(low - centre[axis], centre[axis] - high), Float4{});
      toPoint += fromPoint * fromPoint;
      toCentre += fromCentre * fromCentre;
      height += Greatest((low - place[axis]) * slope[axis], (high - place[axis]) * slope[axis]);
    }
    // The nearest goes on top of the stack.
    const int first = waiting;
    for (int part = 0; part < Width; part++) {
      if (node.Child[part] < 0 || !(toCentre[part] <= squareRadius) || !(height[part] > 0)) continue;
      const float radius = toPoint[part] / (2 * height[part]) * (1 - 1e-5F);
      int position = waiting++;
      for (; position > first && stack[position - 1].Radius < radius; position--) stack[position] = stack[position - 1];
      stack[position] = {radius, node.Child[part], node.Count[part]};
    }
  }
  return isFound;
}
