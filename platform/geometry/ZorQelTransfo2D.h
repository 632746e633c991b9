#pragma once

#include "geometry/ZorTolerance.h"
#include "system/ZorQelVirtual.h"

// Moves the parameters (u, v) of a plane. All operations answer 0, or 1 where a point has no image; outputs then stay as they
// are.
class ZorPlatformAPI ZorQelTransfo2D : public ZorQelVirtual {
 public:
  explicit ZorQelTransfo2D(const ZorTolerance& iTolerance) : _Tolerance(iTolerance) {}
  const ZorTolerance& GetTolerance() const { return _Tolerance; }

  // Order 1: the image of the point. Order 2: that of a vector at the point. Others do nothing.
  virtual int Eval(double iU, double iV, int iOrder, double iDU, double iDV, double& oU, double& oV, double& oDU,
                   double& oDV) const = 0;
  // The way back, found in steps: the point of which this is the image, and the vector there, whatever the order.
  virtual int ReverseEval(double iU, double iV, int iOrder, double iDU, double iDV, double& oU, double& oV, double& oDU,
                          double& oDV) const;
  virtual int ReverseEvalPoint(double iU, double iV, double& oU, double& oV) const;
  virtual int ReverseEvalFirstDeriv(double iU, double iV, double iDU, double iDV, double& oDU, double& oDV) const;

 private:
  ZorTolerance _Tolerance;
};

// Makes such a transformation out of something else.
class ZorPlatformAPI ZorQelTransfo2DDefine : public ZorQelVirtual {};
