/*
 * Implements points that are free, tied to a curve, edge curve or surface, or grouped, and a law
 * that interpolates between pairs of numbers. A tied point evaluates its carrier once, during
 * construction, and keeps the position beside the carrier and parameter. GetPointOn then finds,
 * for a given curve or surface, the point that was made on it.
 */
#include "geometry/ZorPoint.h"

#include <algorithm>
#include <cmath>

#include "geometry/ZorGeoFactory.h"
#include "geometry/ZorLaw.h"

ZorImplementClass(ZorPoint, 1, ZorGeometry, "QelGeom");
ZorImplementClass(ZorPointOnCurve, 1, ZorPoint, "QelGeom");
ZorImplementClass(ZorPointOnEdgeCurve, 1, ZorPointOnCurve, "QelGeom");
ZorImplementClass(ZorPointOnSurface, 1, ZorPoint, "QelGeom");
ZorImplementClass(ZorMacroPoint, 1, ZorPoint, "QelGeom");
ZorImplementClass(ZorLaw, 1, ZorGeometry, "QelGeom");

ZorPoint::ZorPoint(ZorGeoFactory* iFactory, const ZorMathPoint& iPosition) : ZorGeometry(iFactory), _Position(iPosition) {}
void ZorPoint::Set(const ZorPoint* iPoint) { Set(iPoint->_Position); }
void ZorPoint::Set(const ZorMathPoint& iPoint) {
  _Position = iPoint;
  // The cached box was computed from the old position.
  ForgetBoundingBox();
}
ZorListPtr<ZorPoint> ZorPoint::GetPoints() { return this; }
// A free point knows of no curve or surface, even if it happens to lie on one.
ZorPoint* ZorPoint::GetPointOn(const ZorGeometry*) { return nullptr; }
int ZorPoint::IsInfinite() const { return ZorIsBeyondModel(GetFactory(), _Position); }
ZorMathBox ZorPoint::ComputeBoundingBox() const {
  ZorMathBox box;
  box.AddInside(_Position);
  return box;
}

ZorPointOnCurve::ZorPointOnCurve(ZorGeoFactory* iFactory, ZorCurve* iCurve, const ZorCrvParam& iParam)
    : ZorPoint(iFactory, iCurve->Eval(iParam).Point), _Curve(iCurve), _Param(iParam) {}
int ZorPointOnCurve::IsInfinite() const {
  // A far parameter counts only on an infinite curve; on a finite one a large value can be quite
  // ordinary.
  return ZorPoint::IsInfinite() || (std::abs(_Param.GetValue()) >= GetFactory()->GetModelSize() && _Curve->IsInfinite());
}
ZorPoint* ZorPointOnCurve::GetPointOn(const ZorGeometry* iCurveOrSurface) {
  // Compares identity, not shape: another curve through the same place answers null.
  return iCurveOrSurface == _Curve.Get() ? this : nullptr;
}

// The base class works with the reference curve, so the parameter is converted to that one first.
// The arguments are used here because _EdgeCurve isn't initialised until the base is complete.
ZorPointOnEdgeCurve::ZorPointOnEdgeCurve(ZorGeoFactory* iFactory, ZorEdgeCurve* iEdgeCurve, const ZorCrvParam& iParam)
    : ZorPointOnCurve(iFactory, iEdgeCurve->GetReferenceCurve(), iEdgeCurve->Convert(iParam, iEdgeCurve->GetReferenceCurve())),
      _EdgeCurve(iEdgeCurve) {}
ZorPoint* ZorPointOnEdgeCurve::GetPointOn(const ZorGeometry* iCurveOrSurface) {
  // Answers for the edge curve as well as for its reference curve.
  return iCurveOrSurface == _EdgeCurve.Get() ? this : ZorPointOnCurve::GetPointOn(iCurveOrSurface);
}

ZorPointOnSurface::ZorPointOnSurface(ZorGeoFactory* iFactory, ZorSurface* iSurface, const ZorSurParam& iParam)
    : ZorPoint(iFactory, iSurface->EvalPoint(iParam)), _Surface(iSurface), _Param(iParam) {}
int ZorPointOnSurface::IsInfinite() const {
  // The distance from the parameter origin is what counts, so one far parameter is enough.
  return ZorPoint::IsInfinite() || (std::hypot(_Param.U, _Param.V) >= GetFactory()->GetModelSize() && _Surface->IsInfinite());
}
ZorPoint* ZorPointOnSurface::GetPointOn(const ZorGeometry* iCurveOrSurface) {
  return iCurveOrSurface == _Surface.Get() ? this : nullptr;
}

// The list counts from 1. The macro point stands where its first point stands, or at a default
// position when the list is empty.
ZorMacroPoint::ZorMacroPoint(ZorGeoFactory* iFactory, const ZorListPtr<ZorPoint>& iPoints)
    : ZorPoint(iFactory, iPoints.Size() > 0 ? iPoints[1]->GetMathPoint() : ZorMathPoint()) {
  for (ZorPoint* point : iPoints) _Points.emplace_back(point);
}
ZorListPtr<ZorPoint> ZorMacroPoint::GetPoints() {
  ZorListPtr<ZorPoint> points;
  for (const ZorUse<ZorPoint>& point : _Points) points.Append(point.Get());
  return points;
}
// Answers the member that lies on the geometry, not the macro point itself; with several, the
// first in list order wins.
ZorPoint* ZorMacroPoint::GetPointOn(const ZorGeometry* iCurveOrSurface) {
  for (const ZorUse<ZorPoint>& point : _Points)
    if (ZorPoint* const found = point->GetPointOn(iCurveOrSurface)) return found;
  return nullptr;
}

ZorLaw::ZorLaw(ZorGeoFactory* iFactory, const ZorListVal<ZorMathPoint2D>& iPairs)
    : ZorGeometry(iFactory), _Pairs(iPairs.begin(), iPairs.end()) {
  // Eval needs the pairs sorted by X. Pairs with equal X keep their given order, which lets them
  // form a jump.
  std::ranges::stable_sort(_Pairs, {}, &ZorMathPoint2D::X);
}
double ZorLaw::Eval(double iParam) const {
  if (_Pairs.empty()) return 0;
  // Finds the first pair beyond iParam. At a jump the last of the equal pairs therefore holds:
  // with (0, 0), (1, 5), (1, 8), (2, 10) the value at 1 is 8, while just below 1 it nears 5.
  const auto after = std::ranges::upper_bound(_Pairs, iParam, {}, &ZorMathPoint2D::X);
  // Outside the pairs the law stays constant at the nearest end.
  if (after == _Pairs.begin()) return _Pairs.front().Y;
  if (after == _Pairs.end()) return _Pairs.back().Y;
  const ZorMathPoint2D& before = *std::prev(after);
  // The X of after is greater than iParam and that of before is not, so the divisor is above zero.
  // Pairs (0, 2) and (10, 6) give 2 + 4 * 5 / 10 = 4 at 5.
  return before.Y + (after->Y - before.Y) * (iParam - before.X) / (after->X - before.X);
}
ZorMathInterval ZorLaw::GetLimits() const {
  // The sorting in the constructor puts the lowest and highest X at the ends.
  return _Pairs.empty() ? ZorMathInterval{} : ZorMathInterval{_Pairs.front().X, _Pairs.back().X};
}
