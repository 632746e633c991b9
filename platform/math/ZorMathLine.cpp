/*
 * Projects points onto a line and finds the closest pair of two lines, working in lengths and
 * dividing by the unit length to get parameters.
 */
#include "math/ZorMathLine.h"

double ZorMathLine::Project(const ZorMathPoint& iPoint, ZorMathPoint& oFoot) const {
  const double length = (iPoint - _Origin) * _Direction;
  const double param = _UnitLength == 0 ? 0 : length / _UnitLength;
  oFoot = EvalPoint(param);
  return param;
}

double ZorMathLine::DistanceTo(const ZorMathPoint& iPoint) const {
  ZorMathPoint foot;
  Project(iPoint, foot);
  return iPoint.DistanceTo(foot);
}

int ZorMathLine::DistanceTo(const ZorMathLine& iOther, double& oDistance, double& oParam, double& oOtherParam) const {
  ZorMathPoint foot;
  // A line made from one point twice has no direction to cross with, so it counts like a parallel
  // one.
  const int crossing = _UnitLength != 0 && iOther._UnitLength != 0 && !_Direction.IsParallel(iOther._Direction);
  double param = 0;
  if (crossing) {
    const ZorMathVector normal = _Direction ^ iOther._Direction;
    // For the x axis and a line along y through (3, 0, 5) this gives 3, and the distance becomes
    // 5.
    param = ((iOther._Origin - _Origin) ^ iOther._Direction) * normal / normal.SquareNorm() / _UnitLength;
  } else if (iOther._UnitLength == 0) {
    // The other line is a single point, so its foot is the nearest place. In the remaining cases
    // the parameter stays 0, this line's origin.
    param = Project(iOther._Origin, foot);
  }
  // Projecting gives the other parameter to the last digits even where the lines are nearly parallel and the first one is poor.
  const ZorMathPoint nearest = EvalPoint(param);
  oOtherParam = iOther.Project(nearest, foot);
  oParam = param;
  oDistance = nearest.DistanceTo(foot);
  return crossing;
}
