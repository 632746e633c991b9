#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "math/ZorMathPoint.h"

// Curves and surfaces as the mesher sees them. One object serves one thread.

struct SurfaceDerivatives {
  ZorMathVector U, V, UU, UV, VV;
};

class MeshSurface {
 public:
  virtual ~MeshSurface() = default;
  virtual ZorMathPoint Point(double iU, double iV) const = 0;
  // The unit normal too, U x V; false where there is none.
  virtual bool PointAndNormal(double iU, double iV, ZorMathPoint& oPoint, ZorMathVector& oNormal) const = 0;
  virtual SurfaceDerivatives Derivatives(double iU, double iV) const = 0;
  virtual bool IsFlat() const = 0;
  // Parameters between the two where curvature may jump, in rising order. Direction 0 is u.
  virtual void FindBreaks(int iDirection, double iLow, double iHigh, std::vector<double>& oBreaks) const = 0;
};

struct CurveDerivatives {
  ZorMathPoint Point;
  ZorMathVector First, Second;
};

class MeshCurve {
 public:
  virtual ~MeshCurve() = default;
  virtual CurveDerivatives Derivatives(double iParam) const = 0;
  virtual bool IsStraight() const = 0;
  // Parameters between the two where the tangent jumps, and those where only the curvature may.
  virtual void FindBreaks(double iLow, double iHigh, std::vector<double>& oKinks, std::vector<double>& oBreaks) const = 0;
};

// What a mesh has to keep. Lengths may be infinite.
struct MeshLimits {
  double Sag, Step, Angle;
  double LeastLength = 0;  // nothing shorter is divided
  double EdgeSag = 1e300;  // along the edges of the model, where that is to be less
  int LeastLines[2] = {2, 2};
  std::function<double(const ZorMathPoint&, double iEnough)> StepAt = {};  // none: the step holds everywhere

  bool IsTooLong(double iLength, const ZorMathPoint& iMiddle) const {
    return iLength > Step && (!StepAt || iLength > StepAt(iMiddle, iLength));
  }
};

// The points of a polyline along the curve within the limits, by their parameters from the low to the high end. Empty when they
// would be more than any memory should be asked for.
std::vector<double> DivideCurve(const MeshCurve& iCurve, double iLow, double iHigh, const MeshLimits& iLimits);
