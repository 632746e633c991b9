#pragma once

#include "ZorDistanceFacet.h"

// A triangle, and the directions in its plane that lead away from it across each side.
class ZorDistanceMinR17Triangle {
 public:
  explicit ZorDistanceMinR17Triangle(const ZorDistanceFacet& iFacet);
  const ZorMathPoint& GetCorner(int iCorner) const { return _Corners[iCorner % 3]; }
  const ZorMathVector& GetNormal() const { return _Normal; }                           // not a unit vector
  const ZorMathVector& GetEdgeNormal(int iSide) const { return _EdgeNormals[iSide]; }  // of the side behind that corner

 private:
  ZorMathPoint _Corners[3];
  ZorMathVector _Normal, _EdgeNormals[3];
};

// The point of a triangle nearest to another one: at a corner, on a side or inside.
class ZorDistanceMinR17PointTriangle {
 public:
  ZorDistanceMinR17PointTriangle(const ZorDistanceMinR17Triangle& iTriangle, const ZorMathPoint& iPoint)
      : _Triangle(iTriangle), _Point(iPoint) {}
  double ComputeSquareDistance(ZorMathPoint& oFoot) const;

 private:
  bool IsBeyondVertex(int iCorner, int iTowards) const {  // seen from the other corner
    const ZorMathPoint& corner = _Triangle.GetCorner(iCorner);
    return (_Point - corner) * (_Triangle.GetCorner(iTowards) - corner) <= 0;
  }
  ZorMathPoint FindFoot() const;
  const ZorDistanceMinR17Triangle& _Triangle;
  const ZorMathPoint _Point;
};
