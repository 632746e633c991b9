#include "round/ChamferStrip.h"

#include <BRepAdaptor_Curve.hxx>
#include <algorithm>
#include <cmath>

#include "round/SmallSystem.h"

namespace {

// A point of the sharp edge, with derivatives by its length.
struct EdgePlace {
  double Param;  // within the edge
  gp_Vec Point, Along, Bend;
};

// A condition on a contact in the plane across the edge: on which side of a line it lies, and how that moves along the edge.
struct Condition {
  gp_Vec Normal;
  double Gap, Drift;
};

class ChamferWay {
 public:
  ChamferWay(const FaceNet& iNet, const ChamferSize& iSize) : _Net(iNet), _Size(iSize) {}

  BallStrip Run(const std::vector<ChamferEdge>& iEdges, bool iIsClosed) {
    BallStrip strip;
    strip.IsClosed = iIsClosed;
    strip.IsFlat = true;
    for (std::size_t k = 0; k < iEdges.size(); ++k) {
      _Edge = iEdges[k];
      _Curve.Initialize(_Net.GetEdge(_Net.GetBorder(_Edge.Borders[0]).Edge));
      const double from = _Edge.IsReversed ? _Curve.LastParameter() : _Curve.FirstParameter(),
                   to = _Edge.IsReversed ? _Curve.FirstParameter() : _Curve.LastParameter();
      BallPatch patch;
      if (iIsClosed || k > 0 || !AddPiece(patch, from - OverrunAt(from), from)) patch = {};
      if (!AddPiece(patch, from, to)) return {};
      const BallPatch whole = patch;
      if (!iIsClosed && k + 1 == iEdges.size() && !AddPiece(patch, to, to + OverrunAt(to))) patch = whole;
      strip.Patches.push_back(patch);
    }
    return strip;
  }

 private:
  // In the edge's parameter, in running direction.
  double OverrunAt(double iParam) const {
    constexpr double sizes = 4;
    gp_Pnt point;
    gp_Vec way;
    _Curve.D1(iParam, point, way);
    double step = sizes * _Size.Largest() / way.Magnitude();
    if (_Curve.GetType() == GeomAbs_Circle)  // not round into its own start
      step = std::min(step, 0.4 * (2 * M_PI - std::abs(_Curve.LastParameter() - _Curve.FirstParameter())));
    return _Edge.IsReversed ? -step : step;
  }

  // Past its ends the edge goes on as a circle or straight.
  EdgePlace PlaceAt(double iParam) const {
    EdgePlace place;
    place.Param = std::clamp(iParam, _Curve.FirstParameter(), _Curve.LastParameter());
    const double at = _Curve.GetType() == GeomAbs_Circle ? iParam : place.Param;
    gp_Pnt point;
    gp_Vec way, turn;
    _Curve.D2(at, point, way, turn);
    const double speed = way.Magnitude();
    place.Along = way / speed;
    place.Point = gp_Vec(point.XYZ()) + way * (iParam - at);
    if (at == iParam) place.Bend = (turn - place.Along * (place.Along * turn)) / (speed * speed);
    if (_Edge.IsReversed) place.Along.Reverse();
    return place;
  }

  // On the support, as if it were flat.
  BallContact GuessContact(int iSide, const EdgePlace& iPlace, gp_Vec& oInward) const {
    const FaceBorder& border = _Net.GetBorder(_Edge.Borders[iSide]);
    gp_Pnt2d params;
    gp_Vec2d way;
    border.Curve->D1(iPlace.Param, params, way);
    const SurfacePoint at = _Net.Evaluate(border.Face, params);
    const double sense = (border.IsReversed ? -1 : 1) * _Net.GetFace(border.Face).Sign;
    oInward = at.Normal ^ ((at.U * way.X() + at.V * way.Y()) * sense);  // the face lies on the left
    oInward.Normalize();
    return {border.Face, params.Translated(at.ParamsOf(iPlace.Point - at.Point + oInward * _Size.Lengths[iSide]))};
  }

  // Moves the contact until it lies in the plane across the edge and meets the condition. Its derivatives are by the edge's
  // length.
  template <class Ask>
  bool Settle(BallStation& ioStation, int iSide, const EdgePlace& iPlace, const Ask& iAsk) const {
    constexpr int mostTurns = 30;
    BallContact& contact = ioStation.On[iSide];
    for (int turn = 0; turn < mostTurns; ++turn) {
      const SurfacePoint at = _Net.Evaluate(contact.Face, contact.Params);
      if (!at.IsGood) return false;
      const gp_Vec out = at.Point - iPlace.Point;
      const Condition condition = iAsk(at.Point);
      const double scaleU = at.U.Magnitude(), scaleV = at.V.Magnitude();
      const auto solve = [&](double iAlong, double iAcross, gp_Vec2d& oStep) {
        double rows[2][3] = {{at.U * iPlace.Along / scaleU, at.V * iPlace.Along / scaleV, iAlong},
                             {at.U * condition.Normal / scaleU, at.V * condition.Normal / scaleV, iAcross}};
        double step[2];
        if (!SolveSmallSystem(rows, step)) return false;
        oStep = gp_Vec2d(step[0] / scaleU, step[1] / scaleV);
        return true;
      };
      gp_Vec2d step;
      if (std::max(std::abs(out * iPlace.Along), std::abs(condition.Gap)) < 1e-11 * _Size.Largest() + 1e-12) {
        if (!solve(1 - out * iPlace.Bend, condition.Drift, step)) return false;
        ioStation.Way[iSide] = step;
        ioStation.Point[iSide] = at.Point;
        ioStation.Speed[iSide] = at.U * step.X() + at.V * step.Y();
        return ioStation.Speed[iSide] * iPlace.Along > 0.01;  // tighter than the edge's bend it would turn back
      }
      if (!solve(-(out * iPlace.Along), -condition.Gap, step)) return false;
      const double longest = (at.U * step.X() + at.V * step.Y()).Magnitude();
      contact.Params.Translate(step * std::min(1.0, 2 * _Size.Largest() / (longest + 1e-300)));
    }
    return false;
  }

  BallStation StationAt(double iParam) const {
    BallStation station;
    const EdgePlace place = PlaceAt(iParam);
    gp_Vec inward[2];
    for (int i = 0; i < 2; ++i) station.On[i] = GuessContact(i, place, inward[i]);
    const auto askLength = [&](int iSide) {
      return [&, iSide](const gp_Vec& iPoint) {
        const gp_Vec out = iPoint - place.Point;
        const double length = out.Magnitude();
        return Condition{out / length, length - _Size.Lengths[iSide], out * place.Along / length};
      };
    };
    if (!Settle(station, 0, place, askLength(0))) return {};
    if (_Size.Angle == 0) {
      if (!Settle(station, 1, place, askLength(1))) return {};
    } else {
      // The strip's line leaves the first track at the angle with the way back to the edge.
      const gp_Vec back = (place.Point - station.Point[0]) / _Size.Lengths[0],
                   backTurn = (place.Along - station.Speed[0]) / _Size.Lengths[0];
      const double high = (place.Along ^ back) * inward[1] > 0 ? std::sin(_Size.Angle) : -std::sin(_Size.Angle),
                   far = std::cos(_Size.Angle);
      const gp_Vec line = back * far + (place.Along ^ back) * high,
                   lineTurn = backTurn * far + ((place.Bend ^ back) + (place.Along ^ backTurn)) * high;
      const gp_Vec normal = place.Along ^ line, normalTurn = (place.Bend ^ line) + (place.Along ^ lineTurn);
      const auto ask = [&](const gp_Vec& iPoint) {
        const gp_Vec out = iPoint - station.Point[0];
        return Condition{normal, out * normal, station.Speed[0] * normal - out * normalTurn};
      };
      if (!Settle(station, 1, place, ask)) return {};
    }
    // From the edge's length to that of the centre.
    station.Centre = station.Point[0] + station.Point[1] - place.Point;
    const gp_Vec way = station.Speed[0] + station.Speed[1] - place.Along;
    const double speed = way.Magnitude();
    if (way * place.Along < 0.01) return {};
    station.Along = way / speed;
    station.Radius = _Size.Largest();
    for (int i = 0; i < 2; ++i) {
      station.Way[i] /= speed;
      station.Speed[i] /= speed;
      const gp_Vec to = station.Centre - station.Point[i], turn = station.Along - station.Speed[i];
      station.Normal[i] = to.Normalized();
      station.Turn[i] = (turn - station.Normal[i] * (station.Normal[i] * turn)) / to.Magnitude();
    }
    station.Fit = BallFit::Good;
    return station;
  }

  bool AddPiece(BallPatch& ioPatch, double iFrom, double iTo) const {
    const BallStation from = StationAt(iFrom), to = StationAt(iTo);
    if (!from.IsGood() || !to.IsGood()) return false;
    if (ioPatch.Stations.empty()) ioPatch.Append(from, 0);
    return Split(ioPatch, from, to, iFrom, iTo, 0);
  }

  // Until the curves between the stations run along the tracks.
  bool Split(BallPatch& ioPatch, const BallStation& iFrom, const BallStation& iTo, double iFromParam, double iToParam,
             int iDepth) const {
    constexpr int deepest = 10;
    const double middleParam = (iFromParam + iToParam) / 2;
    const BallStation middle = StationAt(middleParam);
    if (!middle.IsGood()) return false;
    const double length = BallStep(iFrom, iTo), share = BallStep(iFrom, middle) / length;
    double error = (CentreBetween(iFrom, iTo, length, share) - middle.Centre).Magnitude();
    for (int i = 0; i < 2; ++i) {
      const gp_Vec between = CubicBetween(iFrom.Point[i], iFrom.Speed[i], iTo.Point[i], iTo.Speed[i], length, share);
      const gp_Pnt2d params = ParamsBetween(iFrom, iTo, i, length, share);
      error = std::max({error, (between - middle.Point[i]).Magnitude(),
                        (_Net.Evaluate(middle.On[i].Face, params).Point - middle.Point[i]).Magnitude()});
    }
    const bool isCurved = _Curve.GetType() != GeomAbs_Line;
    if (error < 1e-5 * _Size.Largest() && !(isCurved && iDepth == 0)) {
      ioPatch.Append(iTo, length);
      return true;
    }
    return iDepth < deepest && Split(ioPatch, iFrom, middle, iFromParam, middleParam, iDepth + 1) &&
           Split(ioPatch, middle, iTo, middleParam, iToParam, iDepth + 1);
  }

  const FaceNet& _Net;
  const ChamferSize _Size;
  ChamferEdge _Edge{};
  BRepAdaptor_Curve _Curve;
};

}  // namespace

BallStrip MakeChamferStrip(const FaceNet& iNet, const std::vector<ChamferEdge>& iEdges, const ChamferSize& iSize,
                           bool iIsClosed) {
  return ChamferWay(iNet, iSize).Run(iEdges, iIsClosed);
}
