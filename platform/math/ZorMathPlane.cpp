#include "math/ZorMathPlane.h"

namespace {

// Some direction square to the given one: the coordinate axis that leans on it least, laid into the plane.
ZorMathDirection SquareTo(const ZorMathDirection& iDirection) {
  const double x = std::abs(iDirection.X), y = std::abs(iDirection.Y), z = std::abs(iDirection.Z);
  const ZorMathVector axis = x <= y && x <= z ? ZorMathVector(1, 0, 0) : y <= z ? ZorMathVector(0, 1, 0) : ZorMathVector(0, 0, 1);
  return axis - iDirection * (axis * iDirection);
}

}  // namespace

ZorMathPlane::ZorMathPlane(const ZorMathPoint& iOrigin, const ZorMathVector& iNormal)
    : _Origin(iOrigin), _Normal(iNormal), _Valid(iNormal != ZorMathVector()) {
  _First = SquareTo(_Normal);
  _Second = _Normal ^ _First;
}

ZorMathPlane::ZorMathPlane(const ZorMathPoint& iOrigin, const ZorMathVector& iFirst, const ZorMathVector& iSecond)
    : _Origin(iOrigin), _Valid(SetDirections(iFirst, iSecond)) {
  if (_Valid) return;
  _First = iFirst == ZorMathVector() ? iSecond : iFirst;
  _Second = SquareTo(_First);
  _Normal = _First ^ _Second;
}

ZorMathPlane::ZorMathPlane(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, const ZorMathPoint& iThird)
    : ZorMathPlane(iFirst, iSecond - iFirst, iThird - iFirst) {}

int ZorMathPlane::SetDirections(const ZorMathVector& iFirst, const ZorMathVector& iSecond) {
  if (iFirst.IsParallel(iSecond)) return 0;
  _First = iFirst;
  // Once more, because the first time leaves an error when the two are nearly parallel.
  _Second = iSecond - _First * (iSecond * _First);
  _Second = _Second - _First * (_Second * _First);
  _Normal = _First ^ _Second;
  _Valid = 1;
  return 1;
}

int ZorMathPlane::Intersect(const ZorMathPlane& iOther, ZorMathLine& oLine) const {
  if (_Normal.IsParallel(iOther._Normal)) return 0;
  const ZorMathVector along = _Normal ^ iOther._Normal;
  const ZorMathVector across = along ^ _Normal;  // in this plane, towards the other one
  const double offset = (iOther._Origin - _Origin) * iOther._Normal;
  oLine = ZorMathLine(_Origin + across * (offset / along.SquareNorm()), along);
  return 1;
}

int ZorMathPlane::Intersect(const ZorMathLine& iLine, double& oParamOnLine, ZorMathPoint2D& oParamsOnPlane) const {
  // The step of 1 in the parameter; none for a line made from one point twice.
  const ZorMathVector step = iLine.EvalPoint(1) - iLine.GetOrigin();
  const double rise = step * _Normal;
  if (std::abs(rise) <= 1e-6 * step.Norm()) return 0;
  oParamOnLine = (_Origin - iLine.GetOrigin()) * _Normal / rise;
  oParamsOnPlane = Project(iLine.EvalPoint(oParamOnLine));
  return 1;
}
