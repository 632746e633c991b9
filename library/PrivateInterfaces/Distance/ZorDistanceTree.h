#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "math/ZorMathBox.h"
#include "math/ZorMathTransformation.h"

// Where the second body stands, seen from the first: moved and turned, maybe mirrored. Lengths stay.
class ZorDistancePlacement {
 public:
  ZorDistancePlacement() : ZorDistancePlacement(ZorMathTransformation()) {}
  explicit ZorDistancePlacement(const ZorMathTransformation& iMap) : _Map(iMap) {
    for (int axis = 0; axis < 3; axis++) {
      const ZorMathVector& column = iMap.GetColumn(axis);
      _Spans[axis] = {std::abs(column.X), std::abs(column.Y), std::abs(column.Z)};
    }
  }
  ZorMathPoint operator*(const ZorMathPoint& iPoint) const { return _Map * iPoint; }
  ZorMathVector operator*(const ZorMathVector& iVector) const { return _Map * iVector; }
  // Half the sides of the box around a turned box.
  ZorMathVector TurnHalf(const ZorMathVector& iHalf) const {
    return _Spans[0] * iHalf.X + _Spans[1] * iHalf.Y + _Spans[2] * iHalf.Z;
  }
  ZorMathVector TurnBack(const ZorMathVector& iVector) const {
    return {_Map.GetColumn(0) * iVector, _Map.GetColumn(1) * iVector, _Map.GetColumn(2) * iVector};
  }
  const ZorMathTransformation& GetMap() const { return _Map; }

 private:
  ZorMathTransformation _Map;
  ZorMathVector _Spans[3];
};

// All normals of a piece of surface, in either sense, lie within the angle around the axis. By default nothing is known of them.
struct ZorDistanceDirSet {
  ZorMathVector Axis;
  double Cosine = -1, Sine = 0;  // of the angle
  ZorDistanceDirSet() = default;
  ZorDistanceDirSet(const ZorMathVector& iAxis, double iAngle) : Axis(iAxis), Cosine(std::cos(iAngle)), Sine(std::sin(iAngle)) {}
  bool IsKnown() const { return Cosine > 0; }
  // Whether no normal lies along any direction that differs from the vector by no more than the given angle.
  bool IsOffDirection(const ZorMathVector& iDirection, double iLength, double iCosine, double iSine) const {
    const double least = Cosine * iCosine - Sine * iSine;
    return IsKnown() && least > 0 && std::abs(iDirection * Axis) < iLength * least;
  }
};

// Boxes in a binary tree, for questions about near pairs of two such trees.
class ZorDistanceTree {
 public:
  struct Node {
    ZorMathPoint Centre;
    ZorMathVector Half;
    double Size = 0;  // of the half diagonal, squared
    int Child = -1;   // the first of two neighbours; -1 for a leaf
    int Item = -1;    // of a leaf
    ZorDistanceDirSet Normals;
  };
  ZorDistanceTree() = default;
  // Items are numbered from there. The cones, when there are any, are theirs.
  explicit ZorDistanceTree(std::span<const ZorMathBox> iBoxes, int iFirstItem = 0,
                           std::span<const ZorDistanceDirSet> iNormals = {});
  std::span<const Node> GetNodes() const { return _Nodes; }  // the first one is the root; children come after their parent

 private:
  void Build(std::size_t iNode, std::span<const ZorMathBox> iBoxes, std::span<const ZorMathVector> iMiddles,
             std::span<int> ioItems);
  std::vector<Node> _Nodes;
};

// What a pair has to fall below to be worth a visit. The direction, a unit vector about from the first body to the second, proves
// most pairs too far apart: along that of the nearest pair little else is as near.
class ZorDistanceBound {
 public:
  void SetLength(double iLength) {
    _Length = std::max(iLength, 0.0);
    _Square = _Length * _Length;
  }
  void SetDirection(const ZorMathVector& iDirection, const ZorDistancePlacement& iPlacement) {
    _Direction = iDirection;
    _FirstSpan = {std::abs(iDirection.X), std::abs(iDirection.Y), std::abs(iDirection.Z)};
    const ZorMathTransformation& map = iPlacement.GetMap();
    _SecondSpan = {std::abs(map.GetColumn(0) * iDirection), std::abs(map.GetColumn(1) * iDirection),
                   std::abs(map.GetColumn(2) * iDirection)};
  }
  double GetSquare() const { return _Square; }
  bool IsBeyond(const ZorMathVector& iApart, const ZorMathVector& iFirstHalf, const ZorMathVector& iSecondHalf) const {
    return iApart * _Direction - iFirstHalf * _FirstSpan - iSecondHalf * _SecondSpan >= _Length;
  }

  // The same for points of both, seen from the first body.
  bool IsBeyond(std::span<const ZorMathPoint> iFirst, std::span<const ZorMathPoint> iSecond) const {
    double highest = -ZordoubleMax, lowest = ZordoubleMax;
    for (const ZorMathPoint& point : iFirst) highest = std::max(highest, (point - ZorMathPoint()) * _Direction);
    for (const ZorMathPoint& point : iSecond) lowest = std::min(lowest, (point - ZorMathPoint()) * _Direction);
    return lowest - highest >= _Length;
  }

 private:
  double _Length = ZorMathInfinite, _Square = ZorMathInfinite * ZorMathInfinite;
  ZorMathVector _Direction, _FirstSpan, _SecondSpan;  // none: nothing is proved by it
};

// Calls `iVisit(first item, second item)` for pairs whose boxes are nearer than the bound, of two neighbours the nearer one
// first. The visitor may lower the bound on its way. The order is the same every time. Where surfaces don't meet, they are
// nearest to anything only along their normals: with `iContact`, boxes farther apart than that are left out where no normal leads
// from one to the other. Not in order, neighbours come as they stand in their tree.
template <class Visit>
void ZorVisitNearPairs(const ZorDistanceTree& iFirst, const ZorDistanceTree& iSecond, const ZorDistancePlacement& iPlacement,
                       const ZorDistanceBound& iBound, const Visit& iVisit, double iContact = ZorMathInfinite,
                       bool iIsInOrder = true) {
  struct Pair {
    double SquareGap;
    int First, Second;
  };
  const auto first = iFirst.GetNodes(), second = iSecond.GetNodes();
  if (first.empty() || second.empty()) return;
  // Each step takes one pair away and leaves two for it, a level lower in one of the trees, which are balanced.
  constexpr int Deepest = 128;
  Pair waiting[Deepest];
  int count = 0;
  const auto add = [&](int one, int other) {
    const ZorDistanceTree::Node &a = first[static_cast<std::size_t>(one)], &b = second[static_cast<std::size_t>(other)];
    const ZorMathVector apart = iPlacement * b.Centre - a.Centre;
    if (iBound.IsBeyond(apart, a.Half, b.Half)) return;
    const ZorMathVector reach = iPlacement.TurnHalf(b.Half) + a.Half;
    const double x = std::max(std::abs(apart.X) - reach.X, 0.0), y = std::max(std::abs(apart.Y) - reach.Y, 0.0),
                 z = std::max(std::abs(apart.Z) - reach.Z, 0.0);
    const double squareGap = x * x + y * y + z * z;
    if (squareGap >= iBound.GetSquare()) return;
    if (squareGap > iContact * iContact && (a.Normals.IsKnown() || b.Normals.IsKnown())) {
      const double square = apart.SquareNorm(), length = std::sqrt(square);
      const double sine = (std::sqrt(a.Size) + std::sqrt(b.Size) + iContact) / length;
      const double cosine = std::sqrt(std::max(1 - sine * sine, 0.0));
      if (a.Normals.IsOffDirection(apart, length, cosine, sine)) return;
      if (b.Normals.IsKnown() && b.Normals.IsOffDirection(iPlacement.TurnBack(apart), length, cosine, sine)) return;
    }
    waiting[count++] = {squareGap, one, other};
  };
  add(0, 0);
  while (count > 0) {
    const Pair next = waiting[--count];
    const ZorDistanceTree::Node &a = first[static_cast<std::size_t>(next.First)],
                                &b = second[static_cast<std::size_t>(next.Second)];
    if (next.SquareGap >= iBound.GetSquare()) continue;
    if (a.Child < 0 && b.Child < 0) {
      iVisit(a.Item, b.Item);
      continue;
    }
    const int before = count;
    if (b.Child < 0 || (a.Child >= 0 && a.Size >= b.Size)) {
      add(a.Child + 1, next.Second);
      add(a.Child, next.Second);
    } else {
      add(next.First, b.Child + 1);
      add(next.First, b.Child);
    }
    if (iIsInOrder && count == before + 2 && waiting[before].SquareGap < waiting[before + 1].SquareGap)
      std::swap(waiting[before], waiting[before + 1]);
  }
}
