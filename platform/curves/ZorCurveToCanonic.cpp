/*
 * Tests whether a curve is really a line or a circular arc by checking 65 samples against the
 * candidate shape. With a surface it tests instead for a straight line in the parameter plane. Run
 * does the work and stores result and limits, which GetResult hands out, so limits and tolerance
 * must be settled before Run. A null result, not the return value, tells that nothing was
 * recognised.
 */
#include "curves/ZorCurveToCanonic.h"

#include <array>
#include <cmath>
#include <optional>

namespace {

constexpr std::size_t SampleCount = 65;  // odd, so that one stands in the middle
using CurveSamples = std::array<ZorMathPoint, SampleCount>;

// Samples are spaced evenly by parameter, not by length: limits 0 to 128 put sample 32 at 64.
ZorCrvParam ParamOfSample(const ZorCurve* iCurve, const ZorCrvLimits& iLimits, std::size_t iSample) {
  const double low = iLimits.GetLow().GetValue(), high = iLimits.GetHigh().GetValue();
  return iCurve->CreateParam(low + (high - low) * static_cast<double>(iSample) / (SampleCount - 1), iLimits.GetLow().GetArc());
}

// The candidate joins the first and last samples. A curve whose ends meet within the tolerance
// gives no usable direction and is no line.
bool IsLine(const CurveSamples& iSamples, double iTolerance) {
  if (iSamples.front().DistanceTo(iSamples.back()) <= iTolerance) return false;
  const ZorMathLine line(iSamples.front(), iSamples.back() - iSamples.front());
  double before = 0;
  for (const ZorMathPoint& sample : iSamples) {
    ZorMathPoint foot;
    const double param = line.Project(sample, foot);
    if (foot.DistanceTo(sample) > iTolerance || param - before < -iTolerance) return false;  // or runs back on itself
    before = param;
  }
  return true;
}

struct Arc {
  ZorMathPlane Plane;  // the first direction points to the start
  double Radius = 0;
  double Angle = 0;
};

// The circle goes through samples 0, 21 and 43 rather than the last one, so that a full circle,
// whose ends coincide, still gives three distinct points.
std::optional<Arc> FindArc(const CurveSamples& iSamples, double iTolerance) {
  const ZorMathPoint &start = iSamples.front(), &second = iSamples[SampleCount / 3], &third = iSamples[2 * SampleCount / 3];
  const ZorMathVector toSecond = second - start, toThird = third - start, normal = toSecond ^ toThird;
  const double squareNormal = normal.SquareNorm();
  // The squared normal holds the squared sine of the angle between both chords, so this refuses a
  // sine up to 1e-12 whatever the size of the curve.
  if (squareNormal <= 1e-24 * toSecond.SquareNorm() * toThird.SquareNorm() || squareNormal == 0) return {};
  // Centre of the circle through three points. With chords (2, 0, 0) and (0, 2, 0) the normal is
  // (0, 0, 4), and the centre lies at (1, 1, 0) from the start.
  const ZorMathPoint centre =
      start + ((normal ^ toSecond) * toThird.SquareNorm() + (toThird ^ normal) * toSecond.SquareNorm()) / (2 * squareNormal);
  // The second direction is the normal crossed with the first, so angles begin at 0 at the start
  // and grow the way the samples run.
  Arc arc{ZorMathPlane(centre, start - centre, normal ^ (start - centre)), centre.DistanceTo(start), 0};
  for (const ZorMathPoint& sample : iSamples) {
    const ZorMathPoint2D place = arc.Plane.Project(sample);
    const double radius = std::hypot(place.X, place.Y);
    // Combines the error in radius with the height off the plane into the distance from the circle
    // in space.
    if (std::hypot(radius - arc.Radius, (sample - centre) * arc.Plane.GetNormal()) > iTolerance) return {};
    double angle = std::atan2(place.Y, place.X);
    // The arc tangent jumps at half a turn, so whole turns are added to stay near the angle
    // before: after 3.1, a raw -3.1 becomes about 3.18.
    angle += Zor2PI * std::round((arc.Angle - angle) / Zor2PI);  // the next sample is less than half a turn on
    if ((angle - arc.Angle) * arc.Radius < -iTolerance) return {};
    arc.Angle = angle;
  }
  // An overrun within the tolerance, measured along the arc, counts as one full turn and is cut
  // back to it.
  if (arc.Angle > Zor2PI + iTolerance / arc.Radius) return {};
  arc.Angle = std::min(arc.Angle, Zor2PI);
  return arc;
}

}  // namespace

ZorCurveToCanonic::ZorCurveToCanonic(ZorGeoFactory* iFactory, ZorCurve* iCurve, const ZorCrvLimits& iLimits, ZorSurface* iSurface)
    : _Factory(iFactory),
      _Curve(iCurve),
      _Limits(iLimits.IsEmpty() ? iCurve->GetLimits() : iLimits),
      _Surface(iSurface),
      _Tolerance(iFactory->GetResolution()) {}

int ZorCurveToCanonic::Run() {
  _Result = nullptr;
  if (_Surface) {
    RecogniseOnSurface();
    return 0;
  }
  if (dynamic_cast<ZorLine*>(_Curve) || dynamic_cast<ZorCircle*>(_Curve)) {
    _Result = _Curve;
    _ResultLimits = _Limits;
    return 0;
  }
  CurveSamples samples;
  for (std::size_t i = 0; i < SampleCount; i++) samples[i] = _Curve->Eval(ParamOfSample(_Curve, _Limits, i)).Point;
  double length = 0;
  if (IsLine(samples, _Tolerance)) {
    _Result = _Factory->CreateLine(ZorMathLine(samples.front(), samples.back() - samples.front()));
    length = samples.front().DistanceTo(samples.back());
  } else if (const std::optional<Arc> arc = FindArc(samples, _Tolerance)) {
    _Result = _Factory->CreateCircle(arc->Plane, arc->Radius);
    length = arc->Angle;
  }
  if (!_Result) return 0;
  // Both shapes are built to start at the first sample, so the limits begin at 0 and end at the
  // chord length or the swept angle.
  _ResultLimits = ZorCrvLimits(_Result->CreateParam(0), _Result->CreateParam(length));
  return 0;
}

void ZorCurveToCanonic::RecogniseOnSurface() {
  auto* pcurve = dynamic_cast<ZorPCurve*>(_Curve);
  if (const auto* edgeCurve = dynamic_cast<ZorEdgeCurve*>(_Curve)) pcurve = edgeCurve->GetPCurve(_Surface);
  // A curve that belongs to another surface is of no use here; the points in space are then
  // located on this surface instead.
  if (pcurve && pcurve->GetSurface() != _Surface) pcurve = nullptr;
  if (pcurve == _Curve && pcurve->IsPLine()) {
    _Result = _Curve;
    _ResultLimits = _Limits;
    return;
  }
  const auto locate = [&](std::size_t iSample, ZorSurParam& oParam) {
    const ZorCrvParam param = ParamOfSample(_Curve, _Limits, iSample);
    if (!pcurve) return _Surface->GetParam(_Curve->Eval(param).Point, oParam) != 0;
    const auto* edgeCurve = dynamic_cast<const ZorEdgeCurve*>(_Curve);
    oParam = pcurve->EvalSurParam(edgeCurve ? edgeCurve->Convert(param, pcurve) : param);
    return true;
  };
  ZorSurParam start, end;
  if (!locate(0, start) || !locate(SampleCount - 1, end)) return;
  const ZorMathVector2D way(end.U - start.U, end.V - start.V);
  // Equal ends in the parameter plane leave no direction to compare with.
  if (way.SquareNorm() == 0) return;
  for (std::size_t i = 1; i + 1 < SampleCount; i++) {
    ZorSurParam param;
    if (!locate(i, param)) return;
    // The sample's foot on the straight line between the ends, as a share of its length. The
    // deviation is then measured between points in space, because the tolerance is a length and
    // surface parameters need not be.
    const double ratio = (ZorMathVector2D(param.U - start.U, param.V - start.V) * way) / way.SquareNorm();
    const ZorMathPoint onLine = _Surface->EvalPoint({start.U + ratio * way.X, start.V + ratio * way.Y});
    if (ratio < 0 || ratio > 1 || onLine.DistanceTo(_Surface->EvalPoint(param)) > _Tolerance) return;
  }
  _Result = _Factory->CreatePLine(_Surface, start, end);
  _ResultLimits = _Result->GetLimits();
}

void ZorCurveToCanonic::GetResult(ZorCurve*& oCurve, ZorCrvLimits& oLimits) const {
  oCurve = _Result;
  oLimits = _ResultLimits;
}

ZorCurveToCanonic* ZorCreateCurveToCanonic(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, ZorCurve* iCurve,
                                           const ZorCrvLimits& iLimits, ZorSurface* iSurface, int iSkill) {
  if (!iFactory || !iCurve) return nullptr;
  auto recognition = std::make_unique<ZorCurveToCanonic>(iFactory, iCurve, iLimits, iSurface);
  // Any other skill leaves Run to the caller, who can set the tolerance first.
  if (iSkill == 0) recognition->Run();
  return recognition.release();
}
