/*
 * Keeps one radius for concave and one for convex, both 0 until set, behind a virtual lookup that
 * derived classes can vary by face pair.
 */
#pragma once

#include "Registration/ZorBrindleTested.h"

class ZorFace;

// The radii of an automatic fillet.
class ZorBrindleTested ZorAutoFilletRadiiSpecification {
 public:
  // Virtual so that deleting a derived specification through a pointer to this class destroys all
  // of it.
  virtual ~ZorAutoFilletRadiiSpecification() = default;
  virtual double GetRadius(const ZorFace* iFirst, const ZorFace* iSecond, int iConvexity) const;  // 0 unless it is +1 or -1

  double GetConcaveRadius() const { return _ConcaveRadius; }
  double GetConvexRadius() const { return _ConvexRadius; }
  void SetConcaveRadius(double iRadius) { _ConcaveRadius = iRadius; }
  void SetConvexRadius(double iRadius) { _ConvexRadius = iRadius; }

 private:
  double _ConcaveRadius = 0, _ConvexRadius = 0;
};
