/*
 * Walks the loops of a face edge by edge and makes sure that each edge has a curve on the surface
 * that continues where the previous edge ended. A missing curve is projected from the edge curve;
 * one that fits the surface but lies whole periods away is copied and shifted. LoopTracer carries
 * the run along the last edge and the start of the first loop from step to step, so the outer loop
 * has to come first and edges must come in loop order. New curves are stored in the edge curve by
 * ZorAddSideCurve, which keeps left before right.
 */
#include "topology/ZorLoopCurves.h"

#include <GeomProjLib.hxx>
#include <Geom_ElementarySurface.hxx>
#include <TColStd_HArray1OfReal.hxx>  // the next header needs it

#include <ShapeConstruct_ProjectCurveOnSurface.hxx>
#include <cmath>
#include <optional>

#include "engine/ZorEngineAccess.h"
#include "system/ZorNamedErrors.h"

void ZorAddSideCurve(ZorEdgeCurve* ioCurve, const ZorEdgeCurveMember& iMember, ZorPCurve* iNeighbour, bool iIsRight) {
  if (!iNeighbour || iIsRight) return ioCurve->AddMember(iMember);
  // Keeps the neighbour alive between its replacement and its return as a later member.
  const ZorUse<ZorPCurve> neighbour(iNeighbour);
  // Its orientation is asked for while it is still a member of the edge curve.
  const ZorEdgeCurveMember kept{iNeighbour, iNeighbour->GetLimits(), ioCurve->GetOrientation(iNeighbour)};
  ioCurve->ReplaceMember(iNeighbour, iMember);
  ioCurve->AddMember(kept);
}

namespace {

// All places are in the engine's parameters.
class LoopTracer {
 public:
  // A period of 0 marks a direction that doesn't close, and every later test relies on that.
  LoopTracer(ZorSurface* iSurface, short iOrientation)
      : _Surface(iSurface),
        _Engine(EngineSurfaceOf(iSurface)),
        _Periods{_Engine->IsUPeriodic() ? _Engine->UPeriod() : 0, _Engine->IsVPeriodic() ? _Engine->VPeriod() : 0},
        _Orientation(iOrientation) {}

  // Each edge first gets a curve that fits it, then on periodic surfaces one that fits the loop.
  // The last run starts empty for every loop, while the anchor stays from one loop to the next.
  void Trace(const ZorDomain& iLoop) {
    std::optional<Run> last;
    for (const ZorDomain::Entry& entry : iLoop.GetEntries()) {
      auto* const edge = static_cast<ZorEdge*>(entry.Cell.Get());
      ZorPCurve* curve = Find(edge, entry.Orientation);
      if (curve && !FollowsEdge(edge, curve)) {
        // Taking the edge off the shared edge curve leaves the other edges there with the curve
        // that suits them.
        SeparateCurve(edge);
        curve = nullptr;
      }
      if (!curve) curve = Project(edge, entry.Orientation, last);
      // Without periods there is only one place in the plane for a point, so nothing needs
      // shifting.
      if (!IsPeriodic()) continue;
      Run run = FollowCurve(edge, entry.Orientation, curve);
      // The neighbour's curve may lie on the other side of the seam.
      if (const gp_Vec2d shift = last ? FindShift(*last, run.Start) : gp_Vec2d(); IsTurn(shift)) {
        curve = AddShifted(edge, entry.Orientation, curve, shift);
        run = FollowCurve(edge, entry.Orientation, curve);
      }
      last = run;
      if (!_Anchor) _Anchor = run.Start;
    }
  }

 private:
  // From where to where a loop runs along one edge.
  struct Run {
    // In the sense of the loop: an edge used backwards starts at its own end vertex.
    gp_Pnt2d Start, End;
  };

  bool IsPeriodic() const { return _Periods[0] > 0 || _Periods[1] > 0; }
  static bool IsTurn(const gp_Vec2d& iShift) { return iShift.SquareMagnitude() > 0; }
  bool IsRight(const ZorEdge* iEdge, short iSide) const {
    short onCurve = 1;
    iEdge->GetEdgeCurve(&onCurve);
    // Each reversal changes the side, so two cancel out. With side 1, an edge running against its
    // edge curve (-1) and a face of orientation 1 the product is -1: the right side.
    return iSide * onCurve * _Orientation == -1;
  }
  ZorPCurve* Find(const ZorEdge* iEdge, short iSide) const {
    return iEdge->GetEdgeCurve()->GetPCurve(_Surface, IsRight(iEdge, iSide) ? short{-1} : short{1});
  }

  // Edges on one edge curve may need different curves on the surface: two meridians that meet at a pole do.
  bool FollowsEdge(const ZorEdge* iEdge, const ZorPCurve* iCurve) const {
    const ZorEdgeCurve* const edgeCurve = iEdge->GetEdgeCurve();
    const ZorCrvLimits limits = iCurve->GetLimits();
    const double low = limits.GetLow().GetValue(), high = limits.GetHigh().GetValue(), slack = 1e-9 * (high - low);
    // An end beyond the limits of the curve still counts when the curve, continued to there, stays
    // within the surface and meets the edge curve in space.
    const auto isThere = [&](const ZorCrvParam& end) {
      const ZorCrvParam param = edgeCurve->Convert(end, iCurve);
      if (param.GetValue() >= low - slack && param.GetValue() <= high + slack) return true;
      return IsWithinSurface(iCurve->EvalSurParam(param)) &&
             iCurve->Eval(param).Point.DistanceTo(edgeCurve->Eval(end).Point) <= 2 * edgeCurve->GetTolerance();
    };
    return isThere(iEdge->GetStartParam()) && isThere(iEdge->GetEndParam());
  }
  // A sphere can be evaluated beyond its poles.
  bool IsWithinSurface(const ZorSurParam& iParam) const {
    double low[2], high[2];
    _Engine->Bounds(low[0], high[0], low[1], high[1]);
    // Curves on the surface give scaled parameters, while the engine's bounds are unscaled.
    const double place[] = {iParam.U / _Surface->GetScaleU(), iParam.V / _Surface->GetScaleV()};
    const auto isWithin = [&](int side) {
      const double slack = 1e-9 * (high[side] - low[side]);
      return _Periods[side] > 0 || (place[side] >= low[side] - slack && place[side] <= high[side] + slack);
    };
    return isWithin(0) && isWithin(1);
  }
  void SeparateCurve(ZorEdge* ioEdge) const {
    short onCurve = 1;
    const ZorEdgeCurve* const shared = ioEdge->GetEdgeCurve(&onCurve);
    // All members are kept except those on this surface; the one that the edge lacks is projected
    // afterwards.
    ZorListVal<ZorEdgeCurveMember> members;
    for (const ZorEdgeCurveMember& member : shared->GetMembers()) {
      const auto* const onSurface = dynamic_cast<const ZorPCurve*>(member.Curve);
      if (!onSurface || onSurface->GetSurface() != _Surface) members.Append(member);
    }
    const ZorTemporary<ZorEdgeCurve> own(ioEdge->GetFactory()->CreateEdgeCurve(members, shared->GetTolerance()));
    ioEdge->SetEdgeCurve(own.get(), onCurve);
  }

  Run FollowCurve(const ZorEdge* iEdge, short iSide, const ZorPCurve* iCurve) const {
    const auto place = [&](const ZorCrvParam& param) {
      const ZorSurParam at = iCurve->EvalSurParam(iEdge->GetEdgeCurve()->Convert(param, iCurve));
      return gp_Pnt2d(at.U / _Surface->GetScaleU(), at.V / _Surface->GetScaleV());
    };
    const gp_Pnt2d start = place(iEdge->GetStartParam()), end = place(iEdge->GetEndParam());
    return iSide == 1 ? Run{start, end} : Run{end, start};
  }

  // Where a whole line of parameters is one point in space.
  bool IsPole(const gp_Pnt2d& iPlace) const {
    if (_Periods[0] == 0) return false;
    // Half a turn away the point is the same only at a pole. On a cylinder of radius 5 the two are
    // 10 apart; at the top of a sphere they coincide.
    const gp_Pnt here = _Engine->Value(iPlace.X(), iPlace.Y()), across = _Engine->Value(iPlace.X() + _Periods[0] / 2, iPlace.Y());
    return here.Distance(across) <= _Surface->GetFactory()->GetResolution();
  }
  // The whole turns that bring the start to where the loop has come.
  gp_Vec2d FindShift(const Run& iLast, const gp_Pnt2d& iStart) const {
    return IsPole(iLast.End) ? FindShiftFromPole(iLast, iStart) : RoundToPeriods(gp_Vec2d(iStart, iLast.End));
  }
  gp_Vec2d RoundToPeriods(const gp_Vec2d& iGap) const {
    // Rounding leaves small gaps alone: with a period of 6.28, a gap of 6.2 gives one turn and a
    // gap of 0.3 none.
    const auto round = [](double gap, double period) { return period > 0 ? std::round(gap / period) * period : 0; };
    return {round(iGap.X(), _Periods[0]), round(iGap.Y(), _Periods[1])};
  }
  // From a pole the loop goes on with the face on its left: back over the face when it came up, ahead when it came down.
  gp_Vec2d FindShiftFromPole(const Run& iLast, const gp_Pnt2d& iStart) const {
    // At a pole any U is the same point, so the nearest turn says nothing and the direction has to
    // decide. Going back, the new start ends up less than or exactly one period behind: a jump of
    // 1 with period 6.28 is shifted by -6.28 to -5.28. The small `nothing` turns a jump of 0 into
    // a whole turn instead of none, as for a loop that goes round the entire pole.
    const double period = _Periods[0], jump = iStart.X() - iLast.End.X(), nothing = 1e-9 * period;
    const bool goesBack = (iLast.End.Y() > iLast.Start.Y()) == (_Orientation == 1);
    if (goesBack) return {-std::ceil((jump + nothing) / period) * period, 0};
    return {-std::floor((jump - nothing) / period) * period, 0};
  }

  // The edge's curve in the surface's parameters, with the same parameters along it.
  Handle(Geom2d_Curve) ComputeProjection(const ZorEdge* iEdge, const ZorMathInterval& iPart) const {
    const Handle(Geom_Curve) curve = EngineCurveOf(iEdge->GetEdgeCurve());
    Handle(Geom2d_Curve) projected;
    if (curve.IsNull()) return projected;
    CallEngine("curve of an edge on a surface", [&] {
      double tolerance = iEdge->GetFactory()->GetResolution() / 10;
      // Planes, cylinders, cones, spheres and tori are tried with GeomProjLib first; the general
      // projection follows for other surfaces and when that gave no curve.
      if (_Engine->IsKind(STANDARD_TYPE(Geom_ElementarySurface)))
        projected = GeomProjLib::Curve2d(curve, iPart.Low, iPart.High, _Engine, tolerance);
      if (!projected.IsNull()) return;
      ShapeConstruct_ProjectCurveOnSurface projection;
      projection.Init(_Engine, tolerance);
      Handle(Geom_Curve) copy = curve;
      projection.Perform(copy, iPart.Low, iPart.High, projected);
    });
    return projected;
  }
  bool LiesOn(const ZorEdge* iEdge, const Handle(Geom2d_Curve) & iCurve, const ZorMathInterval& iPart) const {
    const auto largest = ZorHandle<ZorQelInternalTol>::Adopt(ZorGetQelInternalTol(iEdge->GetFactory()))->GetLargest();
    // Both curves are evaluated at the same values, so this also proves that the parameters agree.
    // For a part from 0 to 10 they are 0, 3.1, 7.4 and 10.
    for (const double ratio : {0.0, 0.31, 0.74, 1.0}) {
      const double value = iPart.Low + ratio * (iPart.High - iPart.Low);
      const gp_Pnt2d at = iCurve->Value(value);
      const ZorMathPoint onSurface = FromEngine(_Engine->Value(at.X(), at.Y()));
      if (onSurface.DistanceTo(iEdge->GetEdgeCurve()->EvalPoint(value)) > largest) return false;
    }
    return true;
  }

  // Raises an input error when no curve comes out or it strays from the edge. Otherwise the curve
  // is moved by whole periods to the end of the last edge, or near the anchor for the first edge
  // of an inner loop. The very first edge of all stays where the projection put it.
  ZorPCurve* Project(const ZorEdge* iEdge, short iSide, const std::optional<Run>& iLast) const {
    const ZorCrvLimits limits = iEdge->GetLimits();
    const ZorMathInterval part{limits.GetLow().GetValue(), limits.GetHigh().GetValue()};
    const Handle(Geom2d_Curve) curve = ComputeProjection(iEdge, part);
    if (curve.IsNull() || !LiesOn(iEdge, curve, part)) ZorRaise(ZorErrors::TopOpInNotLyingOn);
    if (IsPeriodic()) {
      const gp_Pnt2d start = curve->Value((iSide == 1 ? iEdge->GetStartParam() : iEdge->GetEndParam()).GetValue());
      gp_Vec2d shift;
      if (iLast)
        shift = FindShift(*iLast, start);
      else if (_Anchor)  // inner loops lie within the outer one
        shift = RoundToPeriods(gp_Vec2d(start, *_Anchor));
      if (IsTurn(shift)) curve->Translate(shift);
    }
    return Add(iEdge, iSide, curve, part, nullptr);
  }
  ZorPCurve* AddShifted(const ZorEdge* iEdge, short iSide, ZorPCurve* iCurve, const gp_Vec2d& iShift) const {
    // Translated makes a new curve, so the neighbour's own stays where its face needs it.
    const auto shifted = Handle(Geom2d_Curve)::DownCast(EnginePCurveOf(iCurve)->Translated(iShift));
    const ZorCrvLimits limits = iCurve->GetLimits();
    return Add(iEdge, iSide, shifted, {limits.GetLow().GetValue(), limits.GetHigh().GetValue()}, iCurve);
  }
  ZorPCurve* Add(const ZorEdge* iEdge, short iSide, const Handle(Geom2d_Curve) & iCurve, const ZorMathInterval& iPart,
                 ZorPCurve* iNeighbour) const {
    ZorEdgeCurve* const edgeCurve = iEdge->GetEdgeCurve();
    const ZorTemporary<ZorPCurve> made(iEdge->GetFactory()->CreateEnginePCurve(MakeEngineRef(iCurve), _Surface, iPart));
    // A shifted copy runs the way its neighbour does; a projected curve shares the parameters of
    // the edge curve and so runs along it.
    const short sense = iNeighbour ? edgeCurve->GetOrientation(iNeighbour) : short{1};
    ZorAddSideCurve(edgeCurve, {made.get(), made->GetLimits(), sense}, iNeighbour, IsRight(iEdge, iSide));
    return made.get();
  }

  ZorSurface* _Surface;
  Handle(Geom_Surface) _Engine;
  double _Periods[2];  // 0 where there is none
  short _Orientation;
  std::optional<gp_Pnt2d> _Anchor;  // where the outer loop starts
};

}  // namespace

void ZorCompleteLoopCurves(ZorSurface* iSurface, short iOrientation, const ZorListPtr<ZorDomain>& iLoops) {
  // One tracer for all loops, so that the anchor set by the first one guides the rest.
  LoopTracer tracer(iSurface, iOrientation);
  for (const ZorDomain* loop : iLoops) tracer.Trace(*loop);
}
