#include "ZorCompensationAngle.h"

#include <cmath>

#include "search/ZorBodySearch.h"

static constexpr int MostSteps = 50;
static constexpr double StepOfDerivative = 1e-4, GoodEnough = 1e-10;

static ZorLaw* CreateLaw(ZorGeoFactory* iFactory, const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissae) {
  ZorListVal<ZorMathPoint2D> pairs;
  if (iAngles.Size() == 1)
    for (const double end : {0.0, 1.0}) pairs.Append({end, iAngles[1]});
  else if (iAngles.Size() == iAbscissae.Size())
    for (int i = 1; i <= iAngles.Size(); i++) pairs.Append({iAbscissae[i], iAngles[i]});
  else if (iAngles.Size() == 2)
    for (const int end : {0, 1}) pairs.Append({static_cast<double>(end), iAngles[end + 1]});
  return pairs.Size() ? iFactory->CreateLaw(pairs) : nullptr;
}

std::unique_ptr<ZorCompensationAngle> ZorCompensationAngle::Create(const ZorBody* iSupport, ZorBody* iWire,
                                                                   const ZorRawColldouble& iAngles,
                                                                   const ZorRawColldouble& iAbscissae) {
  const ZorListPtr<ZorFace> faces = iSupport ? iSupport->GetCells<ZorFace>() : ZorListPtr<ZorFace>();
  const auto* const plane = faces.Size() ? dynamic_cast<const ZorPlane*>(faces[1]->GetSurface()) : nullptr;
  std::unique_ptr<ZorUnFoldedAeroWireMapping> wire = ZorUnFoldedAeroWireMapping::Create(iWire);
  if (!plane || !wire) return nullptr;
  ZorLaw* const law = CreateLaw(iWire->GetFactory(), iAngles, iAbscissae);
  if (!law) return nullptr;
  return std::unique_ptr<ZorCompensationAngle>(new ZorCompensationAngle(plane->GetMathPlane(), std::move(wire), law));
}

// Past the ends of the wire the distance is that from its tangent, so that the plane stays in one piece.
ZorMathPoint ZorCompensationAngle::Eval(const ZorMathPoint& iPoint) const {
  const ZorBodyPlace nearest = ZorFindNearestOnBody(_Wire->GetBody(), iPoint);
  const ZorUnFoldedAeroWireMapping::Place place = _Wire->GetCurve().FindPlace(nearest.CurveParam);
  const ZorUnFoldedAeroWireMapping::Local foot = _Wire->Eval(place);
  const double distance = _Plane.GetNormal() * ((iPoint - foot.Point) ^ foot.Tangent);
  return iPoint + foot.Tangent * (distance * std::sin(_Law->Eval(_Wire->GetMapping().GetGlobalParam(place))));
}

std::optional<ZorMathPoint> ZorCompensationAngle::ReverseEval(const ZorMathPoint& iPoint) const {
  const ZorMathVector u = _Plane.GetFirstDirection(), v = _Plane.GetSecondDirection();
  ZorMathPoint point = iPoint;
  for (int step = 0; step < MostSteps; step++) {
    const ZorMathVector miss = iPoint - Eval(point);
    if (miss.Norm() <= GoodEnough) return point;
    const auto derive = [&](const ZorMathVector& way) {
      return (Eval(point + way * StepOfDerivative) - Eval(point - way * StepOfDerivative)) / (2 * StepOfDerivative);
    };
    const ZorMathVector byU = derive(u), byV = derive(v);
    const double a = byU * u, b = byV * u, c = byU * v, d = byV * v, turn = a * d - b * c;
    if (!(std::abs(turn) > 1e-12)) break;
    point += u * ((miss * u * d - miss * v * b) / turn) + v * ((miss * v * a - miss * u * c) / turn);
  }
  return std::nullopt;
}
