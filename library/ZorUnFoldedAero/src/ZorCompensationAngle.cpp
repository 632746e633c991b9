#include "ZorCompensationAngle.h"

#include <algorithm>
#include <cmath>

#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroAttributes.h"
#include "ZorWireImage.h"
#include "build/ZorTopVertex.h"
#include "search/ZorBodySearch.h"

static constexpr int MostSteps = 50;
static constexpr double StepOfDerivative = 1e-4, GoodEnough = 1e-10;
static constexpr double SmallestCosine = 1e-12;

static ZorLaw* CreateLaw(ZorGeoFactory* iFactory, const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissae) {
  const auto isFinite = [](double value) { return std::isfinite(value); };
  if (!std::ranges::all_of(iAngles, isFinite) || !std::ranges::all_of(iAbscissae, isFinite)) return nullptr;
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
                                                                   const ZorRawColldouble& iAbscissae, Slope iSlope) {
  const ZorListPtr<ZorFace> faces = iSupport ? iSupport->GetCells<ZorFace>() : ZorListPtr<ZorFace>();
  const auto* const plane = faces.Size() ? dynamic_cast<const ZorPlane*>(faces[1]->GetSurface()) : nullptr;
  std::unique_ptr<ZorUnFoldedAeroWireMapping> wire = ZorUnFoldedAeroWireMapping::Create(iWire);
  if (!plane || !wire) return nullptr;
  ZorLaw* const law = CreateLaw(iWire->GetFactory(), iAngles, iAbscissae);
  if (!law) return nullptr;
  return std::unique_ptr<ZorCompensationAngle>(new ZorCompensationAngle(plane->GetMathPlane(), std::move(wire), law, iSlope));
}

// Past the ends of the wire the distance is that from its tangent, so that the plane stays in one piece.
std::optional<ZorMathPoint> ZorCompensationAngle::Eval(const ZorMathPoint& iPoint) const {
  const ZorBodyPlace nearest = ZorFindNearestOnBody(_Wire->GetBody(), iPoint);
  const ZorUnFoldedAeroWireMapping::Place place = _Wire->GetCurve().FindPlace(nearest.CurveParam);
  const ZorUnFoldedAeroWireMapping::Local foot = _Wire->Eval(place);
  const double distance = _Plane.GetNormal() * ((iPoint - foot.Point) ^ foot.Tangent);
  const double angle = _Law->Eval(_Wire->GetMapping().GetGlobalParam(place));
  if (_Slope == Tangent && std::cos(angle) <= SmallestCosine) return std::nullopt;
  return iPoint + foot.Tangent * (distance * (_Slope == Tangent ? std::tan(angle) : std::sin(angle)));
}

std::optional<ZorMathPoint> ZorCompensationAngle::ReverseEval(const ZorMathPoint& iPoint) const {
  const ZorMathVector u = _Plane.GetFirstDirection(), v = _Plane.GetSecondDirection();
  ZorMathPoint point = iPoint;
  for (int step = 0; step < MostSteps; step++) {
    const std::optional<ZorMathPoint> image = Eval(point);
    if (!image) break;
    const ZorMathVector miss = iPoint - *image;
    if (miss.Norm() <= GoodEnough) return point;
    const auto derive = [&](const ZorMathVector& way) {
      const auto after = Eval(point + way * StepOfDerivative), before = Eval(point - way * StepOfDerivative);
      return after && before ? (*after - *before) / (2 * StepOfDerivative) : ZorMathVector(0, 0, 0);
    };
    const ZorMathVector byU = derive(u), byV = derive(v);
    const double a = byU * u, b = byV * u, c = byU * v, d = byV * v, turn = a * d - b * c;
    if (!(std::abs(turn) > 1e-12)) break;
    point += u * ((miss * u * d - miss * v * b) / turn) + v * ((miss * v * a - miss * u * c) / turn);
  }
  return std::nullopt;
}

namespace {

using Slide = std::function<std::optional<ZorMathPoint>(const ZorMathPoint&)>;

// Places and points that a mapping has left on the wire and its edges go with them.
void CarryPlaces(const ZorUnFoldedAeroWireMapping& iWire, const Slide& iSlide, ZorBody* ioResult) {
  const std::unique_ptr<ZorUnFoldedAeroWireMapping> result = ZorUnFoldedAeroWireMapping::Create(ioResult);
  const int count = iWire.GetCurve().GetNumberOfCurves();
  if (!result || result->GetCurve().GetNumberOfCurves() != count) return;
  ZorMathSetOfPointsND given(3), carried(3);
  ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(iWire.GetWire(), given);
  for (int i = 0; i < given.GetNumberOfPoints(); i++) {
    const int curve = static_cast<int>(std::lround(given.GetPoint(i)[1])) - 1;
    if (curve < 0 || curve >= count) return;
    const std::optional<ZorMathPoint> image = iSlide(iWire.GetCurve().GetPiece(curve).Curve->EvalPoint(given.GetPoint(i)[0]));
    if (!image) return;
    double distance;
    const ZorUnFoldedAeroWireMapping::Place place = result->GetCurve().FindNearest(*image, distance);
    carried.AddPoint(ZorMathPoint(place.Param.GetValue(), place.Curve + 1, 0));
  }
  if (carried.GetNumberOfPoints()) ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(result->GetWire(), carried);
  for (int edge = 0; edge < count; edge++) {
    ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(iWire.GetCurve().GetEdge(edge), given);
    carried.Reset();
    for (int i = 0; i < given.GetNumberOfPoints(); i++) {
      const double* const point = given.GetPoint(i);
      if (const std::optional<ZorMathPoint> image = iSlide({point[0], point[1], point[2]})) carried.AddPoint(*image);
    }
    if (carried.GetNumberOfPoints())
      ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(result->GetCurve().GetEdge(edge), carried);
  }
}

ZorBody* MovePoint(const ZorBody* iBody, const Slide& iSlide, const ZorTopData& iTopData) {
  ZorVertex* const vertex = iBody->GetCells<ZorVertex>()[1];
  const std::optional<ZorMathPoint> image = iSlide(vertex->GetMathPoint());
  if (!image) return nullptr;
  ZorGeoFactory* const factory = iBody->GetFactory();
  ZorBody* const result = ZorCreateVertex(factory, nullptr, factory->CreatePoint(*image));
  if (iTopData.GetJournal())
    iTopData.GetJournal()->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(vertex),
                                  ZorListPtr<ZorGeometry>(result->GetCells<ZorVertex>()[1]));
  return result;
}

ZorBody* MoveWire(ZorBody* iBody, ZorBody* iSupport, const Slide& iSlide, const ZorTopData& iTopData) {
  const std::unique_ptr<ZorUnFoldedAeroWireMapping> wire = ZorUnFoldedAeroWireMapping::Create(iBody);
  if (!wire) return nullptr;
  const auto map = [&](const ZorMathPoint& point, const ZorUnFoldedAeroWireMapping::Place&) { return iSlide(point); };
  const ZorWireImage image(*wire, map, true);
  ZorBody* const result = image.IsWhole() ? image.CreateBody(iSupport, iTopData) : nullptr;
  if (result) CarryPlaces(*wire, iSlide, result);
  return result;
}

}  // namespace

ZorBody* ZorCompensationAngle::MoveBody(ZorBody* iBody, ZorBody* iSupport, bool iGoesBack, const ZorTopData& iTopData) const {
  if (!iBody || iBody->GetNumberOfDomains() != 1 || iBody->GetDimension() > 1) return nullptr;
  const auto slide = [&](const ZorMathPoint& point) { return iGoesBack ? ReverseEval(point) : Eval(point); };
  return iBody->GetDimension() == 0 ? MovePoint(iBody, slide, iTopData) : MoveWire(iBody, iSupport, slide, iTopData);
}
