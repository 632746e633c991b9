#include <Adaptor3d_CurveOnSurface.hxx>
#include <ElCLib.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorFootPoints.h"
#include "math/ZorMathConstants.h"

namespace {

constexpr int LeastSteps = 4;             // between two knots
constexpr int LeastLevel = 4;             // samples at one distance make a stretch
constexpr int MostHalvings = 12;          // of a step on a tight turn
constexpr double TurnOfStep = ZorPI / 9;  // a step turns the tangent by less
constexpr double JustInside = 1e-10;      // of a smooth run: far enough from a kink to see this side's tangent

// A place on the curve, made ready: with a point P, the slope of the square distance is 2 (Point - P) . First.
struct Sample {
  double Param;
  gp_Pnt Point;
  gp_Vec First, Second;
  bool FollowsKink;  // after a kink; the sample before it is the same place seen from the other side

  double Slope(const gp_Pnt& iPoint) const { return gp_Vec(iPoint, Point).Dot(First); }
  double Bend(const gp_Pnt& iPoint) const { return First.SquareMagnitude() + gp_Vec(iPoint, Point).Dot(Second); }
  double SlopeByLength(const gp_Pnt& iPoint) const {
    const double speed = First.Magnitude();
    return speed > 0 ? Slope(iPoint) / speed : 0;
  }
};

// Whether the tangent turns by more than half a step may.
bool IsTurning(const Sample& iFrom, const Sample& iTo) {
  static const double least = std::cos(TurnOfStep / 2), most = TurnOfStep * TurnOfStep;
  const double fromSquare = iFrom.First.SquareMagnitude(), toSquare = iTo.First.SquareMagnitude();
  if (iFrom.First.Dot(iTo.First) < least * std::sqrt(fromSquare * toSquare)) return true;
  // Where the turn is tighter between them, both ends turn already.
  const double step = iTo.Param - iFrom.Param;
  return step * step * iFrom.First.CrossSquareMagnitude(iFrom.Second) > most * fromSquare * fromSquare ||
         step * step * iTo.First.CrossSquareMagnitude(iTo.Second) > most * toSquare * toSquare;
}

// Whether the curve between two samples is farther from the point than the bound: it turns too little to be much longer than its
// chord.
bool IsBeyond(const gp_Pnt& iPoint, const Sample& iFrom, const Sample& iTo, double iBound) {
  return iPoint.Distance(iFrom.Point) + iPoint.Distance(iTo.Point) - 1.1 * iFrom.Point.Distance(iTo.Point) > 2 * iBound;
}

Handle(Adaptor3d_Curve) MakeAdaptor(const ZorCurve* iCurve, const ZorMathInterval& iLimits) {
  while (const auto* edgeCurve = dynamic_cast<const ZorEdgeCurve*>(iCurve)) iCurve = edgeCurve->GetReferenceCurve();
  if (const auto* pcurve = dynamic_cast<const ZorPCurve*>(iCurve))
    return new Adaptor3d_CurveOnSurface(new Geom2dAdaptor_Curve(EnginePCurveOf(pcurve), iLimits.Low, iLimits.High),
                                        new GeomAdaptor_Surface(EngineSurfaceOf(pcurve->GetSurface())));
  return new GeomAdaptor_Curve(EngineCurveOf(iCurve), iLimits.Low, iLimits.High);
}

}  // namespace

struct ZorCurveFeet::Data {
  Handle(Adaptor3d_Curve) Curve;
  ZorMathInterval Limits;
  double Resolution;
  std::optional<gp_Dir> Direction;
  GeomAbs_CurveType Kind = GeomAbs_OtherCurve;  // a line or circle is answered in closed form, all else from samples
  gp_Lin Line;
  gp_Circ Circle;
  bool IsClosed = false;
  std::vector<Sample> Samples;
  std::vector<ZorCurveMinimum> Minima;  // kept for their memory
  std::vector<ZorMathInterval> Stretches;

  void Project(gp_Vec& ioVector) const {
    if (Direction) ioVector -= gp_Vec(*Direction) * ioVector.Dot(*Direction);
  }
  Sample Evaluate(double iParam) const {
    Sample sample{iParam, {}, {}, {}, false};
    Curve->D2(iParam, sample.Point, sample.First, sample.Second);
    if (Direction) {
      gp_Vec place(sample.Point.XYZ());
      Project(place);
      sample.Point.SetXYZ(place.XYZ());
      Project(sample.First);
      Project(sample.Second);
    }
    return sample;
  }
  void TakeSamples();
  void AddSmoothRun(double iLow, double iHigh);
  void AddStep(const Sample& iFrom, const Sample& iTo, int iHalvings);
  double FindRoot(const gp_Pnt& iPoint, const Sample& iBelow, const Sample& iAbove) const;
  std::optional<Sample> FindTurn(const gp_Pnt& iPoint, const Sample& iFrom, const Sample& iTo) const;
  void AddMinimum(const gp_Pnt& iPoint, double iParam, bool iIsFoot, std::vector<ZorCurveMinimum>& ioMinima) const;
  void Search(const ZorMathPoint& iPoint, bool iOnlyNearest, std::vector<ZorCurveMinimum>& oMinima,
              std::vector<ZorMathInterval>& oStretches) const;
  void SearchLine(const gp_Pnt& iPoint, std::vector<ZorCurveMinimum>& oMinima) const;
  void SearchCircle(const gp_Pnt& iPoint, std::vector<ZorCurveMinimum>& oMinima, std::vector<ZorMathInterval>& oStretches) const;
  void SearchSamples(const gp_Pnt& iPoint, bool iOnlyNearest, std::vector<ZorCurveMinimum>& oMinima,
                     std::vector<ZorMathInterval>& oStretches) const;
};

ZorCurveFeet::ZorCurveFeet(const ZorCurve* iCurve, const ZorMathInterval& iLimits, double iResolution,
                           const ZorMathVector* iDirection)
    : _Data(std::make_unique<Data>()) {
  _Data->Limits = iLimits;
  _Data->Resolution = iResolution;
  if (iDirection) _Data->Direction = gp_Dir(ToEngine(*iDirection));
  CallEngine("feet on a curve", [&] {
    _Data->Curve = MakeAdaptor(iCurve, iLimits);
    if (!iDirection) _Data->Kind = _Data->Curve->GetType();
    if (_Data->Kind == GeomAbs_Line)
      _Data->Line = _Data->Curve->Line();
    else if (_Data->Kind == GeomAbs_Circle)
      _Data->Circle = _Data->Curve->Circle();
    else
      _Data->TakeSamples();
  });
}

ZorCurveFeet::~ZorCurveFeet() = default;

ZorMathPoint ZorCurveFeet::EvalPoint(double iParam) const { return FromEngine(_Data->Curve->Value(iParam)); }

std::size_t ZorCurveFeet::GetSize() const { return sizeof(Data) + _Data->Samples.capacity() * sizeof(Sample); }

void ZorCurveFeet::FindMinima(const ZorMathPoint& iPoint, std::vector<ZorCurveMinimum>& oMinima,
                              std::vector<ZorMathInterval>& oStretches) {
  _Data->Search(iPoint, false, oMinima, oStretches);
}

void ZorCurveFeet::Data::Search(const ZorMathPoint& iPoint, bool iOnlyNearest, std::vector<ZorCurveMinimum>& oMinima,
                                std::vector<ZorMathInterval>& oStretches) const {
  oMinima.clear();
  oStretches.clear();
  gp_Vec place(ToEngine(iPoint).XYZ());
  Project(place);
  const gp_Pnt point(place.XYZ());
  if (Kind == GeomAbs_Line)
    SearchLine(point, oMinima);
  else if (Kind == GeomAbs_Circle)
    SearchCircle(point, oMinima, oStretches);
  else
    SearchSamples(point, iOnlyNearest, oMinima, oStretches);
}

ZorCurveMinimum ZorCurveFeet::FindNearest(const ZorMathPoint& iPoint) {
  _Data->Search(iPoint, true, _Data->Minima, _Data->Stretches);
  ZorCurveMinimum nearest;
  for (const ZorCurveMinimum& minimum : _Data->Minima)
    if (minimum.Distance < nearest.Distance) nearest = minimum;
  for (const ZorMathInterval& stretch : _Data->Stretches) {
    const double distance = EvalPoint(stretch.Low).DistanceTo(iPoint);
    if (distance < nearest.Distance) nearest = {stretch.Low, distance, true};
  }
  return nearest;
}

void ZorCurveFeet::Data::SearchLine(const gp_Pnt& iPoint, std::vector<ZorCurveMinimum>& oMinima) const {
  const double foot = ElCLib::Parameter(Line, iPoint);
  const double param = std::clamp(foot, Limits.Low, Limits.High);
  oMinima.push_back({param, ElCLib::Value(param, Line).Distance(iPoint), std::abs(foot - param) <= Resolution});
}

void ZorCurveFeet::Data::SearchCircle(const gp_Pnt& iPoint, std::vector<ZorCurveMinimum>& oMinima,
                                      std::vector<ZorMathInterval>& oStretches) const {
  if (gp_Lin(Circle.Axis()).Distance(iPoint) <= Resolution) {
    oStretches.push_back(Limits);
    return;
  }
  const double slack = Resolution / Circle.Radius();
  const bool isWhole = Limits.High - Limits.Low >= Zor2PI - slack;
  double foot = ElCLib::Parameter(Circle, iPoint);
  foot += Zor2PI * std::ceil((Limits.Low - foot) / Zor2PI);  // from the low limit on
  if (foot <= Limits.High) {
    oMinima.push_back({foot, ElCLib::Value(foot, Circle).Distance(iPoint), true});
    return;
  }
  if (isWhole) {  // in the gap that rounding leaves at the seam
    oMinima.push_back({Limits.Low, ElCLib::Value(Limits.Low, Circle).Distance(iPoint), true});
    return;
  }
  // On the far side of an arc both ends may be minima: the distance falls towards the foot, up to half a turn away from it.
  const double beyondHigh = foot - Limits.High, beforeLow = Limits.Low + Zor2PI - foot;
  if (beforeLow <= ZorPI) oMinima.push_back({Limits.Low, ElCLib::Value(Limits.Low, Circle).Distance(iPoint), beforeLow <= slack});
  if (beyondHigh <= ZorPI)
    oMinima.push_back({Limits.High, ElCLib::Value(Limits.High, Circle).Distance(iPoint), beyondHigh <= slack});
}

void ZorCurveFeet::Data::TakeSamples() {
  const int count = Curve->NbIntervals(GeomAbs_C1);
  TColStd_Array1OfReal kinks(1, count + 1);
  Curve->Intervals(kinks, GeomAbs_C1);
  for (int i = 1; i <= count; i++) AddSmoothRun(kinks(i), kinks(i + 1));
  IsClosed = Samples.front().Point.Distance(Samples.back().Point) <= Resolution;
}

// Samples stand on every knot and between them as close as the curve turns, so that the slope changes sign once from one to the
// next but for a few cases that `FindTurn` sees.
void ZorCurveFeet::Data::AddSmoothRun(double iLow, double iHigh) {
  const double nudge = (iHigh - iLow) * JustInside;
  const Handle(Adaptor3d_Curve) run = Curve->Trim(iLow, iHigh, 0);
  const int count = run->NbIntervals(GeomAbs_C3);
  TColStd_Array1OfReal knots(1, count + 1);
  run->Intervals(knots, GeomAbs_C3);
  Samples.push_back(Evaluate(iLow + nudge));
  Samples.back().FollowsKink = true;
  for (int i = 1; i <= count; i++) {
    const double from = knots(i), length = knots(i + 1) - from;
    for (int k = 1; k <= LeastSteps; k++)
      AddStep(Samples.back(), Evaluate(i == count && k == LeastSteps ? iHigh - nudge : from + length * k / LeastSteps),
              MostHalvings);
  }
}

// Halved until it turns little, seen from its middle as well: a tight turn may be a thousandth of a span.
void ZorCurveFeet::Data::AddStep(const Sample& iFrom, const Sample& iTo, int iHalvings) {
  const Sample from = iFrom;  // the samples move when they grow
  const Sample middle = Evaluate((from.Param + iTo.Param) / 2);
  // Where the curve stands still, as at the pole of its surface, its tangents are rounding.
  const bool isStill = from.Point.Distance(middle.Point) + middle.Point.Distance(iTo.Point) < Resolution * 1e-3;
  if (iHalvings > 0 && !isStill && (IsTurning(from, middle) || IsTurning(middle, iTo))) {
    AddStep(from, middle, iHalvings - 1);
    AddStep(middle, iTo, iHalvings - 1);
  } else {
    Samples.push_back(iTo);
  }
}

// The slope is negative below and positive above: there is a minimum between.
double ZorCurveFeet::Data::FindRoot(const gp_Pnt& iPoint, const Sample& iBelow, const Sample& iAbove) const {
  double low = iBelow.Param, high = iAbove.Param;
  const double lowSlope = iBelow.Slope(iPoint), highSlope = iAbove.Slope(iPoint);
  double param = low + (high - low) * (-lowSlope / (highSlope - lowSlope));
  for (int i = 0; i < 60; i++) {
    const Sample sample = Evaluate(param);
    const double slope = sample.Slope(iPoint), bend = sample.Bend(iPoint);
    (slope < 0 ? low : high) = param;
    double next = bend > 0 ? param - slope / bend : low;
    if (!(next > low && next < high)) next = (low + high) / 2;
    const double step = std::abs(next - param);
    param = next;
    if (step * sample.First.Magnitude() < 1e-10 || step <= 1e-15 * std::abs(param)) break;
  }
  return param;
}

// Between two samples with slopes of one sign that first run towards zero and then away from it: the place where the slope is
// nearest to zero, when it has changed its sign there.
std::optional<Sample> ZorCurveFeet::Data::FindTurn(const gp_Pnt& iPoint, const Sample& iFrom, const Sample& iTo) const {
  const double sign = iFrom.Slope(iPoint) > 0 ? 1 : -1;
  const double fromBend = sign * iFrom.Bend(iPoint), toBend = sign * iTo.Bend(iPoint);
  if (fromBend >= 0 || toBend <= 0) return {};
  // The slope bends away from zero, so it stays beyond its own tangents: where they meet before zero there is nothing to find.
  const double fromSlope = sign * iFrom.Slope(iPoint), toSlope = sign * iTo.Slope(iPoint);
  const double meeting = (fromSlope - toSlope + toBend * (iTo.Param - iFrom.Param)) / (toBend - fromBend);
  if (fromSlope + fromBend * meeting > 0) return {};
  double low = iFrom.Param, high = iTo.Param;
  for (int i = 0; i < 40; i++) {
    const Sample middle = Evaluate((low + high) / 2);
    if (sign * middle.Slope(iPoint) < 0) return middle;
    (sign * middle.Bend(iPoint) < 0 ? low : high) = middle.Param;
  }
  return {};
}

void ZorCurveFeet::Data::AddMinimum(const gp_Pnt& iPoint, double iParam, bool iIsFoot,
                                    std::vector<ZorCurveMinimum>& ioMinima) const {
  const gp_Pnt place = Evaluate(iParam).Point;
  // A minimum on a sample is met from both sides.
  if (!ioMinima.empty() && Evaluate(ioMinima.back().Param).Point.Distance(place) < Resolution * 1e-3 &&
      std::abs(ioMinima.back().Param - iParam) < (Limits.High - Limits.Low) / 2) {
    ioMinima.back().IsFoot |= iIsFoot;
    return;
  }
  ioMinima.push_back({iParam, place.Distance(iPoint), iIsFoot});
}

void ZorCurveFeet::Data::SearchSamples(const gp_Pnt& iPoint, bool iOnlyNearest, std::vector<ZorCurveMinimum>& oMinima,
                                       std::vector<ZorMathInterval>& oStretches) const {
  const std::size_t count = Samples.size();
  const double startSlope = Samples.front().SlopeByLength(iPoint), endSlope = Samples.back().SlopeByLength(iPoint);
  if (IsClosed ? endSlope <= 0 && startSlope >= 0 : startSlope >= 0)
    AddMinimum(iPoint, Limits.Low, IsClosed || startSlope <= Resolution, oMinima);

  const auto isBeyondNearest = [&](const Sample& from, const Sample& to) {
    return iOnlyNearest && std::ranges::any_of(oMinima, [&](const ZorCurveMinimum& minimum) {
             return IsBeyond(iPoint, from, to, minimum.Distance);
           });
  };
  std::size_t levelSince = 0;  // samples from here on are at one distance
  for (std::size_t i = 0; i < count; i++) {
    const Sample& sample = Samples[i];
    const bool isLevel = std::abs(sample.SlopeByLength(iPoint)) <= Resolution / 10;
    if (!isLevel || i + 1 == count) {
      const std::size_t end = isLevel ? i + 1 : i;  // one past the last level one
      if (end - levelSince >= LeastLevel && Samples[levelSince].Point.Distance(Samples[levelSince + 1].Point) > Resolution)
        oStretches.push_back({Samples[levelSince].Param, Samples[end - 1].Param});
      levelSince = i + 1;
    }
    if (i == 0) continue;
    const Sample& before = Samples[i - 1];
    const double slopeBefore = before.Slope(iPoint), slope = sample.Slope(iPoint);
    if (sample.FollowsKink) {
      if (slopeBefore <= 0 && slope >= 0) AddMinimum(iPoint, before.Param, true, oMinima);
    } else if (slopeBefore <= 0 && slope > 0) {
      if (!isBeyondNearest(before, sample)) AddMinimum(iPoint, FindRoot(iPoint, before, sample), true, oMinima);
    } else if (slopeBefore * slope > 0) {
      if (const std::optional<Sample> turn = FindTurn(iPoint, before, sample))
        AddMinimum(iPoint, slope > 0 ? FindRoot(iPoint, *turn, sample) : FindRoot(iPoint, before, *turn), true, oMinima);
    }
  }
  if (!IsClosed && endSlope <= 0) AddMinimum(iPoint, Limits.High, endSlope >= -Resolution, oMinima);

  for (const ZorMathInterval& stretch : oStretches)
    std::erase_if(oMinima,
                  [&](const ZorCurveMinimum& minimum) { return minimum.Param >= stretch.Low && minimum.Param <= stretch.High; });
}
