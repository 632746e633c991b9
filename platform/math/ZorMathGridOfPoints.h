#pragma once

#include <vector>

#include "math/ZorMathPoint.h"

// Points in rows and columns. Positions run from 0; u counts fastest.
class ZorPlatformAPI ZorMathGridOfPoints {
 public:
  ZorMathGridOfPoints() = default;
  ZorMathGridOfPoints(int iNumberU, int iNumberV) { SetSize(iNumberU, iNumberV); }
  void SetSize(int iNumberU, int iNumberV);  // all at the origin
  int GetNumberU() const { return _NumberU; }
  int GetNumberV() const { return _NumberV; }
  const ZorMathPoint& GetPoint(int iU, int iV) const { return _Points[PlaceOf(iU, iV)]; }
  void SetPoint(int iU, int iV, const ZorMathPoint& iPoint) { _Points[PlaceOf(iU, iV)] = iPoint; }

 private:
  std::size_t PlaceOf(int iU, int iV) const;
  int _NumberU = 0, _NumberV = 0;
  std::vector<ZorMathPoint> _Points;
};
