/*
 * Cuts a curve into stretches on which radius and angle, seen from the origin of a plane, each run
 * one way. FindParams gathers the ends, the joints between smooth pieces and the roots of three
 * functions of place and speed, which See supplies. FindParts walks these parameters in order,
 * turns them into polar places, counts the angle on from one to the next and starts a new part
 * where the curve passes the origin.
 */
#include "search/ZorPolarExtremumCoordPCrv.h"

#include <Geom2dAdaptor_Curve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <TColStd_Array1OfReal.hxx>

#include "engine/ZorEngineAccess.h"
#include "math/ZorMathRoots.h"

static constexpr int StepsOfWhole = 64, StepsOfPiece = 16;  // in which extremes are looked for

// Replaces what the list held. One bound more than there are smooth intervals, since both outer
// ends are included.
template <class Adaptor>
static void AppendBreaks(const Adaptor& iCurve, std::vector<double>& ioBreaks) {
  TColStd_Array1OfReal breaks(1, iCurve.NbIntervals(GeomAbs_CN) + 1);
  iCurve.Intervals(breaks, GeomAbs_CN);
  ioBreaks.assign(breaks.begin(), breaks.end());
}

// The ends, and between them the places where one formula ends and the next begins.
static std::vector<double> FindBreaks(const ZorCurve* iCurve, const ZorMathInterval& iLimits) {
  while (const auto* const edgeCurve = dynamic_cast<const ZorEdgeCurve*>(iCurve)) iCurve = edgeCurve->GetReferenceCurve();
  // Stays a single piece when the curve is no parameter curve and has no engine curve.
  std::vector<double> breaks{iLimits.Low, iLimits.High};
  CallEngine("pieces of a curve", [&] {
    if (const auto* const pCurve = dynamic_cast<const ZorPCurve*>(iCurve))
      AppendBreaks(Geom2dAdaptor_Curve(EnginePCurveOf(pCurve), iLimits.Low, iLimits.High), breaks);
    else if (iCurve->GetEngineCurve())
      AppendBreaks(GeomAdaptor_Curve(EngineCurveOf(iCurve), iLimits.Low, iLimits.High), breaks);
  });
  // The outer bounds are set to the limits themselves, so that whatever the engine returned the
  // search neither leaves the limits nor falls short of them.
  breaks.front() = iLimits.Low;
  breaks.back() = iLimits.High;
  return breaks;
}

ZorPolarExtremumCoordPCrv::ZorPolarExtremumCoordPCrv(const ZorCurve* iCurve, const ZorCrvLimits& iLimits,
                                                     const ZorMathPlane& iPolarPlane)
    : _Curve(iCurve), _Limits{iLimits.GetLow().GetValue(), iLimits.GetHigh().GetValue()}, _Plane(iPolarPlane) {}

ZorPolarExtremumCoordPCrv::Sight ZorPolarExtremumCoordPCrv::See(double iParam) const {
  const ZorCrvEvalLocal local =
      _Curve->Eval(_Curve->CreateParam(iParam), ZorCrvEvalCommand::EvalPoint + ZorCrvEvalCommand::EvalFirstDerivative);
  return {_Plane.Project(local.Point) - ZorMathPoint2D(),
          {local.First * _Plane.GetFirstDirection(), local.First * _Plane.GetSecondDirection()}};
}

std::vector<double> ZorPolarExtremumCoordPCrv::FindParams() const {
  const std::vector<double> breaks = FindBreaks(_Curve, _Limits);
  std::vector<double> params = breaks;
  const int pieces = static_cast<int>(breaks.size()) - 1;
  ZorMathRootOptions options;
  // One piece is searched in 64 steps, three in 21 each, and eight in 16 each, where 64 / 8 would
  // give too few.
  options.Steps = std::max(StepsOfPiece, StepsOfWhole / pieces);
  // Half the derivative of the squared radius, so it is zero where the radius turns. The next one
  // is the squared radius times the rate of the angle, zero where the angle turns. At the origin
  // the place is zero, and with it all three functions.
  const auto turnOfRadius = [&](const Sight& sight) { return sight.Place * sight.Speed; };
  const auto turnOfAngle = [&](const Sight& sight) { return sight.Place ^ sight.Speed; };
  const auto heightOverAxis = [&](const Sight& sight) { return sight.Place.Y; };
  const auto append = [&](const auto& function, const ZorMathInterval& piece) {
    const std::vector<double> roots = ZorMathFindRoots([&](double param) { return function(See(param)); }, piece, options);
    params.insert(params.end(), roots.begin(), roots.end());
  };
  // Each piece is searched on its own because the speed may jump at a break, where a function can
  // change sign without a root. The break itself is in the list already.
  for (std::size_t i = 0; i + 1 < breaks.size(); i++) {
    const ZorMathInterval piece{breaks[i], breaks[i + 1]};
    append(turnOfRadius, piece);
    append(turnOfAngle, piece);
    append(heightOverAxis, piece);
  }
  std::sort(params.begin(), params.end());
  // Removes exact repeats; roots that differ by rounding remain as neighbouring places.
  params.erase(std::unique(params.begin(), params.end()), params.end());
  return params;
}

static double AngleOf(const ZorMathVector2D& iDirection) { return std::atan2(iDirection.Y, iDirection.X); }

// Of the curve as it leaves the origin towards the neighbour. Just beside the origin also a kink or a cusp has its direction.
double ZorPolarExtremumCoordPCrv::GetAngleBeside(double iParam, double iNeighbour) const {
  const ZorMathVector2D speed = See(iParam + 1e-11 * (iNeighbour - iParam)).Speed;
  // The speed points towards growing parameters, so towards a smaller neighbour the curve leaves
  // the origin against it.
  return AngleOf(iNeighbour < iParam ? -speed : speed);
}

std::vector<ZorPolarExtremumCoordPCrv::Part> ZorPolarExtremumCoordPCrv::FindParts() const {
  const double resolution = _Curve->GetFactory()->GetResolution();
  // Places within the resolution of the origin are one: the nearest.
  std::vector<ZorPolarPlace> places;
  for (const double param : FindParams()) {
    const ZorMathVector2D place = See(param).Place;
    const ZorPolarPlace next{param, place.Norm(), AngleOf(place)};
    // With a resolution of 0.001, radii of 5, 0.0008, 0.0002, 0.0006 and 4 become 5, 0.0002 and 4.
    if (places.empty() || next.Radius > resolution || places.back().Radius > resolution)
      places.push_back(next);
    else if (next.Radius < places.back().Radius)
      places.back() = next;
  }

  if (places.size() == 1) return {};
  std::vector<Part> parts(1);
  const auto append = [&](ZorPolarPlace place) {
    Part& part = parts.back();
    if (!part.empty()) {
      // Since the line of angle 0 parts the places, they lie at most half a turn from one another, and the middle tells which
      // way.
      const ZorPolarPlace& before = part.back();
      // From angle pi on to the place at angle 0 through a middle at -pi/2: half becomes 3 pi/2
      // and the place 2 pi. Without the middle, the remainder of -pi would lead back to 0.
      const double middle = AngleOf(See((before.Param + place.Param) / 2).Place);
      const double half = before.Angle + std::remainder(middle - before.Angle, Zor2PI);
      place.Angle = half + std::remainder(place.Angle - half, Zor2PI);
    }
    part.push_back(place);
  };
  for (std::size_t i = 0; i < places.size(); i++) {
    ZorPolarPlace place = places[i];
    if (place.Radius > resolution) {
      append(place);
      continue;
    }
    // A place at the origin is used twice: it closes the running part with the angle of arrival,
    // then opens the next with the angle of departure. At the start of the curve the first, still
    // empty part takes it; at the end no new part is opened.
    if (i > 0) {
      place.Angle = GetAngleBeside(place.Param, places[i - 1].Param);
      append(place);
    }
    if (i + 1 < places.size()) {
      if (i > 0) parts.emplace_back();
      place.Angle = GetAngleBeside(place.Param, places[i + 1].Param);
      append(place);
    }
  }
  return parts;
}
