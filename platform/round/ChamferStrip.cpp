#include "round/ChamferStrip.h"

#include <BRepAdaptor_Curve.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "round/SmallSystem.h"

namespace {

// A point of the sharp edge, with derivatives by its length.
struct EdgePlace {
  double Param;  // within the edge
  double Pace;   // of the edge's own parameter
  gp_Vec Point, Along, Bend;
};

// A condition on a contact in the plane across the edge: on which side of a line it lies, and how that moves along the edge.
struct Condition {
  gp_Vec Normal;
  double Gap, Drift;
};

// Where neighbouring edges or walls turn a little, the sections across both edges differ. Their tracks then go on, or end sooner,
// to where they meet: by so much of the edge's parameter, and there.
struct Joint {
  double Shift[2] = {0, 0};
  BallContact On[2];
};

class ChamferWay {
 public:
  ChamferWay(const FaceNet& iNet, const ChamferSize& iSize) : _Net(iNet), _Size(iSize) {}

  BallStrip Run(const std::vector<ChamferEdge>& iEdges, bool iIsClosed) {
    BallStrip strip;
    strip.IsClosed = iIsClosed;
    strip.IsFlat = true;
    std::vector<std::array<Joint, 2>> joints(iEdges.size());
    for (std::size_t k = iIsClosed ? 0 : 1; k < iEdges.size() && iEdges.size() > 1; ++k) {
      const std::size_t before = k > 0 ? k - 1 : iEdges.size() - 1;
      if (Joint joint[2]; Join({iEdges[before], iEdges[k]}, joint)) {
        joints[before][1] = joint[0];
        joints[k][0] = joint[1];
      }
    }
    for (std::size_t k = 0; k < iEdges.size(); ++k) {
      Enter(iEdges[k]);
      _Joints = joints[k];
      const double from = ParamAt(0), to = ParamAt(1);
      BallPatch patch;
      if (iIsClosed || k > 0 || !AddPiece(patch, from - OverrunAt(from), from)) patch = {};
      if (!AddPiece(patch, from, to)) return {};
      const BallPatch whole = patch;
      if (!iIsClosed && k + 1 == iEdges.size() && !AddPiece(patch, to, to + OverrunAt(to))) patch = whole;
      EndAt(_Joints[0], patch.Stations.front());
      EndAt(_Joints[1], patch.Stations.back());
      strip.Patches.push_back(patch);
    }
    return strip;
  }

 private:
  void Enter(const ChamferEdge& iEdge) {
    _Edge = iEdge;
    _Curve.Initialize(_Net.GetEdge(_Net.GetBorder(_Edge.Borders[0]).Edge));
    _Joints = {};
  }
  // Where the way enters the edge, or leaves it.
  double ParamAt(int iEnd) const { return (iEnd == 1) == _Edge.IsReversed ? _Curve.FirstParameter() : _Curve.LastParameter(); }

  // Of two edges, one after the other. False where their tracks meet anyway, or nowhere near.
  bool Join(const std::array<ChamferEdge, 2>& iEdges, Joint (&oJoints)[2]) {
    constexpr int mostTurns = 12;
    constexpr double mostCut = 0.3;  // of an edge's tracks
    const double precision = 1e-6 * _Size.Largest();
    BallStation at[2];
    const auto look = [&](int iSide) {
      for (int k = 0; k < 2; ++k) {
        Enter(iEdges[k]);
        const double shift = oJoints[k].Shift[iSide];
        if (shift / (ParamAt(k) - ParamAt(1 - k)) > mostCut) return false;
        at[k] = TracksAt(ParamAt(1 - k) + shift, true);
        if (!at[k].IsGood()) return false;
      }
      return true;
    };
    if (!look(0)) return false;
    if ((at[0].Point[0] - at[1].Point[0]).Magnitude() < precision && (at[0].Point[1] - at[1].Point[1]).Magnitude() < precision)
      return false;
    const Mitre mitre{(at[0].Centre + at[1].Centre) / 2, at[0].Along + at[1].Along};
    for (int i = 0; i < 2; ++i) {
      double rest = 1e300;
      for (int turn = 0; turn < mostTurns && rest > precision; ++turn) {
        double steps[2];
        if (!look(i) || !FindMeeting(i, at, mitre, steps, oJoints)) return false;
        rest = 0;
        for (int k = 0; k < 2; ++k) {
          rest = std::max(rest, std::abs(steps[k]) * at[k].Speed[i].Magnitude());
          oJoints[k].Shift[i] += iEdges[k].IsReversed ? -steps[k] : steps[k];
        }
      }
      if (rest > precision) return false;
    }
    return true;
  }

  // The plane between two edges.
  struct Mitre {
    gp_Vec Point, Normal;
  };

  // How far the tracks have to go on to meet, if they are straight, and where that is.
  bool FindMeeting(int iSide, const BallStation (&iAt)[2], const Mitre& iMitre, double (&oSteps)[2], Joint (&oJoints)[2]) const {
    const BallContact &from = iAt[0].On[iSide], &to = iAt[1].On[iSide];
    if (from.Face == to.Face) {
      for (int k = 0; k < 2; ++k) {
        oSteps[k] = (iMitre.Point - iAt[k].Point[iSide]) * iMitre.Normal / (iAt[k].Speed[iSide] * iMitre.Normal);
        oJoints[k].On[iSide] = {from.Face, gp_Pnt2d((from.Params.XY() + to.Params.XY()) / 2)};
      }
      return true;
    }
    // On the edge between their faces, halfway between where they reach it.
    int crease = -1;
    double nearest = 2 * _Size.Largest(), params[2] = {0, 0};
    for (const int border : _Net.GetFace(from.Face).Borders) {
      const int mate = _Net.GetBorder(border).Mate;
      double param = 0;
      if (mate < 0 || _Net.GetBorder(mate).Face != to.Face) continue;
      const double distance = _Net.DistanceTo(border, from.Params, &param);
      if (distance >= nearest) continue;
      nearest = distance;
      params[0] = params[1] = param;
      crease = border;
    }
    if (crease < 0) return false;
    const int borders[2] = {crease, _Net.GetBorder(crease).Mate};
    for (int k = 0; k < 2; ++k)
      if (!CrossBorder(borders[k], iAt[k], iSide, params[k], oSteps[k])) return false;
    for (int k = 0; k < 2; ++k)
      oJoints[k].On[iSide] = {iAt[k].On[iSide].Face, _Net.ParamsOn(borders[k], (params[0] + params[1]) / 2)};
    return true;
  }

  // Where the track, led on straight, crosses a border of its face.
  bool CrossBorder(int iBorder, const BallStation& iAt, int iSide, double& ioParam, double& oStep) const {
    constexpr int turns = 4;
    const FaceBorder& border = _Net.GetBorder(iBorder);
    const gp_Vec way = iAt.Speed[iSide], across = (_Net.Evaluate(border.Face, iAt.On[iSide].Params).Normal ^ way).Normalized();
    for (int turn = 0; turn < turns; ++turn) {
      gp_Pnt2d params;
      gp_Vec2d step;
      border.Curve->D1(ioParam, params, step);
      const SurfacePoint at = _Net.Evaluate(border.Face, params);
      const gp_Vec along = at.U * step.X() + at.V * step.Y(), out = at.Point - iAt.Point[iSide];
      if (std::abs(along * across) < 0.1 * along.Magnitude()) return false;
      const double by = -(out * across) / (along * across);
      ioParam = std::clamp(ioParam + by, border.First, border.Last);
      oStep = (out + along * by) * way / way.SquareMagnitude();
    }
    return true;
  }

  // On a crease both tracks come out a little apart.
  void EndAt(const Joint& iJoint, BallStation& ioStation) const {
    if (iJoint.On[0].Face < 0) return;
    const gp_Vec vertex = ioStation.Point[0] + ioStation.Point[1] - ioStation.Centre;
    for (int i = 0; i < 2; ++i) {
      ioStation.On[i] = iJoint.On[i];
      ioStation.Point[i] = _Net.Evaluate(iJoint.On[i].Face, iJoint.On[i].Params).Point;
    }
    ioStation.Centre = ioStation.Point[0] + ioStation.Point[1] - vertex;
  }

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

  // Past its ends the edge goes on as a circle or straight; to a joint it keeps its bend.
  EdgePlace PlaceAt(double iParam, bool iIsToJoint = false) const {
    EdgePlace place;
    place.Param = std::clamp(iParam, _Curve.FirstParameter(), _Curve.LastParameter());
    const double at = _Curve.GetType() == GeomAbs_Circle ? iParam : place.Param;
    gp_Pnt point;
    gp_Vec way, turn;
    _Curve.D2(at, point, way, turn);
    place.Point = gp_Vec(point.XYZ()) + way * (iParam - at);
    if (iIsToJoint) {
      place.Point += turn * ((iParam - at) * (iParam - at) / 2);
      way += turn * (iParam - at);
    }
    const double speed = way.Magnitude();
    place.Along = way / speed;
    place.Pace = speed;
    if (at == iParam || iIsToJoint) place.Bend = (turn - place.Along * (place.Along * turn)) / (speed * speed);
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

  // Both contacts in the plane across the edge. Derivatives are by its parameter, in running direction.
  BallStation TracksAt(double iParam, bool iIsToJoint) const {
    BallStation station;
    const EdgePlace place = PlaceAt(iParam, iIsToJoint);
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
    for (int i = 0; i < 2; ++i) {
      station.Way[i] *= place.Pace;
      station.Speed[i] *= place.Pace;
    }
    station.Centre = place.Point;
    station.Along = place.Along;
    station.Fit = BallFit::Good;
    return station;
  }

  // Towards a joint the tracks are ahead of the edge, or behind it.
  BallStation StationAt(double iParam) const {
    const double from = ParamAt(0), length = ParamAt(1) - from, share = std::clamp((iParam - from) / length, 0.0, 1.0);
    double shifts[2];
    for (int i = 0; i < 2; ++i) shifts[i] = _Joints[0].Shift[i] * (1 - share) * (1 - share) + _Joints[1].Shift[i] * share * share;
    BallStation station = TracksAt(iParam + shifts[0], shifts[0] != 0);
    const BallStation second = shifts[1] == shifts[0] ? station : TracksAt(iParam + shifts[1], shifts[1] != 0);
    if (!station.IsGood() || !second.IsGood()) return {};
    station.On[1] = second.On[1];
    station.Point[1] = second.Point[1];
    station.Way[1] = second.Way[1];
    station.Speed[1] = second.Speed[1];
    for (int i = 0; i < 2; ++i) {
      const double rate = 1 + 2 * (_Joints[1].Shift[i] * share - _Joints[0].Shift[i] * (1 - share)) / length;
      station.Way[i] *= rate;
      station.Speed[i] *= rate;
    }
    const EdgePlace place = PlaceAt(iParam);
    // From the edge's parameter to the centre's length.
    station.Centre = station.Point[0] + station.Point[1] - place.Point;
    const gp_Vec way = station.Speed[0] + station.Speed[1] - place.Along * place.Pace;
    const double speed = way.Magnitude();
    if (way * place.Along < 0.01 * place.Pace) return {};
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
  std::array<Joint, 2> _Joints;  // at its ends
  BRepAdaptor_Curve _Curve;
};

}  // namespace

BallStrip MakeChamferStrip(const FaceNet& iNet, const std::vector<ChamferEdge>& iEdges, const ChamferSize& iSize,
                           bool iIsClosed) {
  return ChamferWay(iNet, iSize).Run(iEdges, iIsClosed);
}
