/*
 * Translates between the program's knot vectors, points and weights and the engine's spline curves
 * and surfaces. Reading goes through a clamped form of the engine geometry, so that knots and
 * control points match what ZorKnotVector describes; curves derive it at each call, surfaces keep
 * it until they are redefined. Writing goes through MakeSpline, which checks the input, raises an
 * error when it does not fit, and otherwise builds the engine object that the factory or Redefine
 * takes over.
 */
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColStd_Array2OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorGeoFactory.h"
#include "system/ZorNamedErrors.h"

ZorImplementClass(ZorNurbsCurve, 1, ZorCurve, "QelGeom");
ZorImplementClass(ZorNurbsSurface, 1, ZorSurface, "QelGeom");

namespace {

ZorKnotVector MakeKnotVector(int iDegree, const TColStd_Array1OfReal& iKnots, const TColStd_Array1OfInteger& iMultiplicities) {
  return ZorKnotVector(iDegree, {iKnots.begin(), iKnots.end()}, {iMultiplicities.begin(), iMultiplicities.end()});
}

// Splines that begin somewhere inside their first arc have other control points than clamped ones.
bool IsClamped(int iDegree, const TColStd_Array1OfInteger& iMultiplicities) {
  return iMultiplicities.First() == iDegree + 1 && iMultiplicities.Last() == iDegree + 1;
}

// The result may be the very object that the curve uses, so callers must only read it.
Handle(Geom_BSplineCurve) ClampedFormOf(const ZorCurve* iCurve) {
  const Handle(Geom_Curve) curve = EngineCurveOf(iCurve);
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(curve);
  if (spline.IsNull()) return GeomConvert::CurveToBSplineCurve(curve);
  if (!spline->IsPeriodic() && IsClamped(spline->Degree(), spline->Multiplicities())) return spline;
  // Works on a copy, because the next two calls change the spline in place and the curve itself
  // must keep its periodic or unclamped form.
  const auto clamped = Handle(Geom_BSplineCurve)::DownCast(spline->Copy());
  clamped->SetNotPeriodic();
  // Cutting the spline to its own full range leaves its shape alone but raises the end knots to
  // multiplicity degree + 1. Segment needs a spline that is no longer periodic to give that result
  // over the whole range, hence the order.
  clamped->Segment(clamped->FirstParameter(), clamped->LastParameter(), Precision::PConfusion());
  return clamped;
}

// Follows the same path as for curves: converted, handed out as it is, or clamped on a copy. One
// direction that is periodic or unclamped is enough to need the copy.
Handle(Geom_BSplineSurface) ClampedFormOf(const ZorSurface* iSurface) {
  const Handle(Geom_Surface) surface = EngineSurfaceOf(iSurface);
  const auto spline = Handle(Geom_BSplineSurface)::DownCast(surface);
  if (spline.IsNull()) return GeomConvert::SurfaceToBSplineSurface(surface);
  if (!spline->IsUPeriodic() && !spline->IsVPeriodic() && IsClamped(spline->UDegree(), spline->UMultiplicities()) &&
      IsClamped(spline->VDegree(), spline->VMultiplicities()))
    return spline;
  const auto clamped = Handle(Geom_BSplineSurface)::DownCast(spline->Copy());
  clamped->SetUNotPeriodic();
  clamped->SetVNotPeriodic();
  double lowU, highU, lowV, highV;
  clamped->Bounds(lowU, highU, lowV, highV);
  clamped->Segment(lowU, highU, lowV, highV);
  return clamped;
}

// The knots in the engine's own arrays, which count from 1 here. Both arrays take their length
// from the number of knots, so the multiplicities must be equally many; MakeSpline makes sure of
// that with IsValid before it builds one.
struct EngineKnots {
  explicit EngineKnots(const ZorKnotVector& iKnots) : Knots(1, Count(iKnots)), Multiplicities(1, Count(iKnots)) {
    std::ranges::copy(iKnots.GetKnots(), Knots.begin());
    std::ranges::copy(iKnots.GetMultiplicities(), Multiplicities.begin());
  }
  static int Count(const ZorKnotVector& iKnots) { return static_cast<int>(iKnots.GetKnots().size()); }
  TColStd_Array1OfReal Knots;
  TColStd_Array1OfInteger Multiplicities;
};

[[noreturn]] void RaiseInvalidInput() { ZorRaise<ZorGeometricObjectsInputError>(ZorErrors::TopOpIntInvalidInput); }

// NaN fails the first comparison and infinite values the second. An empty list passes, which
// stands for a spline without weights.
bool ArePositive(const std::vector<double>& iWeights) {
  return std::ranges::all_of(iWeights, [](double weight) { return weight > 0 && weight < ZorMathInfinite; });
}

ZorEngineRef MakeSpline(const ZorKnotVector& iKnots, const std::vector<ZorMathPoint>& iPoints,
                        const std::vector<double>& iWeights) {
  // Everything is checked before the arrays are sized and filled from it. With degree 2 and
  // multiplicities 3, 1, 3 the knots ask for 7 - 3 = 4 points, and for either 4 weights or none.
  if (!iKnots.IsValid() || iKnots.GetNumberOfControlPoints() != iPoints.size() ||
      (!iWeights.empty() && iWeights.size() != iPoints.size()) || !ArePositive(iWeights))
    RaiseInvalidInput();
  const EngineKnots knots(iKnots);
  TColgp_Array1OfPnt points(1, static_cast<int>(iPoints.size()));
  std::ranges::transform(iPoints, points.begin(), [](const ZorMathPoint& point) { return ToEngine(point); });
  TColStd_Array1OfReal weights(1, points.Length());
  // When no weights were given, the copy below writes nothing and these ones remain.
  weights.Init(1);
  std::ranges::copy(iWeights, weights.begin());
  ZorEngineRef spline;
  CallEngine("spline from control points", [&] {  // equal weights make no rational curve
    spline = MakeEngineRef(new Geom_BSplineCurve(points, weights, knots.Knots, knots.Multiplicities, iKnots.GetDegree()));
  });
  return spline;
}

ZorEngineRef MakeSpline(const ZorKnotVector& iKnotsU, const ZorKnotVector& iKnotsV, const ZorMathGridOfPoints& iPoints,
                        const std::vector<double>& iWeights) {
  const int numberU = iPoints.GetNumberU(), numberV = iPoints.GetNumberV();
  // The weights form one flat list, so their number must be the product of both counts; it is
  // taken in size_t to keep it from overflowing an int.
  if (!iKnotsU.IsValid() || !iKnotsV.IsValid() || iKnotsU.GetNumberOfControlPoints() != numberU ||
      iKnotsV.GetNumberOfControlPoints() != numberV || !ArePositive(iWeights) ||
      (!iWeights.empty() && iWeights.size() != static_cast<std::size_t>(numberU) * static_cast<std::size_t>(numberV)))
    RaiseInvalidInput();
  const EngineKnots knotsU(iKnotsU), knotsV(iKnotsV);
  TColgp_Array2OfPnt points(1, numberU, 1, numberV);
  TColStd_Array2OfReal weights(1, numberU, 1, numberV);
  auto weight = iWeights.begin();
  // The weights are read with u running fastest, so the nesting of the loops matters. With numberU
  // = 3, the weight for u = 2, v = 2 is the fifth in the list. The grid counts from 0, the
  // engine's arrays from 1.
  for (int v = 1; v <= numberV; v++)
    for (int u = 1; u <= numberU; u++) {
      points(u, v) = ToEngine(iPoints.GetPoint(u - 1, v - 1));
      weights(u, v) = iWeights.empty() ? 1 : *weight++;
    }
  ZorEngineRef spline;
  CallEngine("spline surface from control points", [&] {  // equal weights make no rational surface
    spline = MakeEngineRef(new Geom_BSplineSurface(points, weights, knotsU.Knots, knotsV.Knots, knotsU.Multiplicities,
                                                   knotsV.Multiplicities, iKnotsU.GetDegree(), iKnotsV.GetDegree()));
  });
  return spline;
}

}  // namespace

int ZorNurbsCurve::IsRational() const { return ClampedFormOf(this)->IsRational(); }
ZorKnotVector ZorNurbsCurve::GetKnots() const {
  const Handle(Geom_BSplineCurve) spline = ClampedFormOf(this);
  return MakeKnotVector(spline->Degree(), spline->Knots(), spline->Multiplicities());
}
std::vector<ZorMathPoint> ZorNurbsCurve::GetControlPoints() const {
  const Handle(Geom_BSplineCurve) spline = ClampedFormOf(this);
  std::vector<ZorMathPoint> points;
  for (const gp_Pnt& point : spline->Poles()) points.push_back(FromEngine(point));
  return points;
}
std::vector<double> ZorNurbsCurve::GetWeights() const {
  const Handle(Geom_BSplineCurve) spline = ClampedFormOf(this);
  // The engine has no weight array for a curve that is not rational, so this must come before
  // reading it. The empty list fits CreateNurbsCurve, which takes it as all ones.
  if (!spline->IsRational()) return {};
  return {spline->Weights()->begin(), spline->Weights()->end()};
}

// Each control point, weight and knot query on the surface may come through here, and
// GetControlPoints asks once per point; keeping the form spares a conversion each time.
const ZorNurbsSurface::Form& ZorNurbsSurface::GetForm() const {
  return _Form.Get([&] {
    const Handle(Geom_BSplineSurface) spline = ClampedFormOf(this);
    return std::make_unique<Form>(Form{MakeEngineRef(spline),
                                       MakeKnotVector(spline->UDegree(), spline->UKnots(), spline->UMultiplicities()),
                                       MakeKnotVector(spline->VDegree(), spline->VKnots(), spline->VMultiplicities())});
  });
}

// The cast is unchecked: it holds only for references made from a spline surface, as GetForm makes
// them.
static const Geom_BSplineSurface& SplineOf(const ZorEngineRef& iRef) {
  return *static_cast<const Geom_BSplineSurface*>(static_cast<Standard_Transient*>(iRef.Get()));
}
int ZorNurbsSurface::IsRational() const {
  return SplineOf(GetForm().Clamped).IsURational() || SplineOf(GetForm().Clamped).IsVRational();
}
// Indices count from 1, as in the engine, while those of the grid from GetControlPoints count from
// 0.
ZorMathPoint ZorNurbsSurface::GetControlPoint(int iU, int iV) const {
  return FromEngine(SplineOf(GetForm().Clamped).Pole(iU, iV));
}
double ZorNurbsSurface::GetWeight(int iU, int iV) const { return SplineOf(GetForm().Clamped).Weight(iU, iV); }
ZorMathGridOfPoints ZorNurbsSurface::GetControlPoints() const {
  ZorMathGridOfPoints points(GetKnotsU().GetNumberOfControlPoints(), GetKnotsV().GetNumberOfControlPoints());
  for (int v = 0; v < points.GetNumberV(); v++)
    for (int u = 0; u < points.GetNumberU(); u++) points.SetPoint(u, v, GetControlPoint(u + 1, v + 1));
  return points;
}

void ZorNurbsSurface::Redefine(const ZorKnotVector& iKnotsU, const ZorKnotVector& iKnotsV, const ZorMathGridOfPoints& iPoints,
                               const std::vector<double>& iWeights) {
  ReplaceEngineSurface(MakeSpline(iKnotsU, iKnotsV, iPoints, iWeights),
                       ZorSurLimits({iKnotsU.GetKnots().front(), iKnotsV.GetKnots().front()},
                                    {iKnotsU.GetKnots().back(), iKnotsV.GetKnots().back()}, 0));
  // Knots and control points are read from the kept form, so without this they would go on
  // describing the old surface.
  _Form.Forget();
}

ZorNurbsCurve* ZorGeoFactory::CreateNurbsCurve(const ZorKnotVector& iKnots, const std::vector<ZorMathPoint>& iPoints,
                                               const std::vector<double>& iWeights) {
  // Made in a statement of its own, so that the knots are known to be valid, and thus not empty,
  // when their front and back are read as limits.
  const ZorEngineRef spline = MakeSpline(iKnots, iPoints, iWeights);
  return static_cast<ZorNurbsCurve*>(CreateEngineCurve(spline, {iKnots.GetKnots().front(), iKnots.GetKnots().back()}));
}
ZorNurbsSurface* ZorGeoFactory::CreateNurbsSurface(const ZorKnotVector& iKnotsU, const ZorKnotVector& iKnotsV,
                                                   const ZorMathGridOfPoints& iPoints, const std::vector<double>& iWeights) {
  // Input that does not fit raises an error in MakeSpline, before the factory is asked to create
  // anything.
  return static_cast<ZorNurbsSurface*>(CreateEngineSurface(MakeSpline(iKnotsU, iKnotsV, iPoints, iWeights)));
}
