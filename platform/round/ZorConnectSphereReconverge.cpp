/*
 * Solves for the contacts of one or two balls on three surfaces, where the middle contact is
 * shared. Run checks the input and calls Solve, which starts from the given places, steps all
 * three contacts together until each ball's two contacts agree on its centre, and then brings the
 * parameters into the turn of the limits. The contacts are meant to be read when GetDiagnostic
 * gives 1, for a failed run may leave old or partly written ones.
 */
#include "round/ZorConnectSphereReconverge.h"

#include <GeomAdaptor_Surface.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "round/FaceNet.h"
#include "round/SmallSystem.h"
#include "system/ZorNamedErrors.h"

// One ball is the case of two with the same tool and the same sign on the middle surface: from the
// shared contact both get the same centre, so they are one.
ZorConnectSphereReconverge::ZorConnectSphereReconverge(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                       ZorSurface* iFirst, int iFirstSign, const ZorSurLimits& iFirstLimits,
                                                       const ZorSurParam& iFirstStart, ZorSurface* iMiddle, int iMiddleSign,
                                                       const ZorSurLimits& iMiddleLimits, const ZorSurParam& iMiddleStart,
                                                       ZorSurface* iLast, int iLastSign, const ZorSurLimits& iLastLimits,
                                                       const ZorSurParam& iLastStart, const ZorConstantFilletTool* iTool,
                                                       bool iMayLeaveLimits)
    : ZorConnectSphereReconverge(iFactory, iConfiguration, iFirst, iFirstSign, iFirstLimits, iFirstStart, iTool, iMiddle,
                                 iMiddleSign, iMiddleSign, iMiddleLimits, iMiddleStart, iLast, iLastSign, iLastLimits, iLastStart,
                                 iTool, iMayLeaveLimits) {}

ZorConnectSphereReconverge::ZorConnectSphereReconverge(
    ZorGeoFactory*, ZorSoftwareConfiguration*, ZorSurface* iFirst, int iFirstSign, const ZorSurLimits& iFirstLimits,
    const ZorSurParam& iFirstStart, const ZorConstantFilletTool* iFirstTool, ZorSurface* iMiddle, int iMiddleSignOfFirst,
    int iMiddleSignOfLast, const ZorSurLimits& iMiddleLimits, const ZorSurParam& iMiddleStart, ZorSurface* iLast, int iLastSign,
    const ZorSurLimits& iLastLimits, const ZorSurParam& iLastStart, const ZorConstantFilletTool* iLastTool, bool iMayLeaveLimits)
    : _Supports{{ZorHandle<ZorSurface>(iFirst), iFirstLimits, iFirstStart},
                {ZorHandle<ZorSurface>(iMiddle), iMiddleLimits, iMiddleStart},
                {ZorHandle<ZorSurface>(iLast), iLastLimits, iLastStart}},
      _Tools{iFirstTool, iLastTool},
      _Signs{{iFirstSign, iMiddleSignOfFirst}, {iMiddleSignOfLast, iLastSign}},
      _MayLeaveLimits(iMayLeaveLimits) {}

int ZorConnectSphereReconverge::Run() {
  // Reset first, so that the diagnostic is 0 also after a run that raises.
  _IsFound = false;
  for (const Support& support : _Supports)
    if (!support.Surface) ZorRaise(ZorErrors::TopOpInNull);
  for (const ZorConstantFilletTool* tool : _Tools) {
    if (!tool) ZorRaise(ZorErrors::TopOpInNull);
    if (!(tool->GetRadius() > 0)) ZorRaise(ZorErrors::TopOpInTooSmallLength);
  }
  CallEngine("ball on three surfaces", [&] { _IsFound = Solve(); });
  return 0;
}

namespace {

// A surface moved by the ball's radius: where the centre lies for a contact, and how it follows the contact's steps in space.
struct MovedPoint {
  // U and V are divided by the length of the surface's own derivatives, so the unknowns are
  // lengths in space and not parameters. This keeps the system even when one surface has
  // parameters in radians and another in millimetres.
  gp_Vec Centre, U, V;
  MovedPoint(const SurfacePoint& iAt, double iOffset)
      : Centre(iAt.Point + iAt.Normal * iOffset),
        U((iAt.U + iAt.NormalU * iOffset) / iAt.U.Magnitude()),
        V((iAt.V + iAt.NormalV * iOffset) / iAt.V.Magnitude()) {}
};

// The moved surface keeps the sense of every direction: the ball isn't rounder than the surface lets it be.
bool HasRoom(const SurfacePoint& iAt, double iOffset) {
  const gp_Vec u = iAt.U + iAt.NormalU * iOffset, v = iAt.V + iAt.NormalV * iOffset, normal = iAt.U ^ iAt.V;
  // Both tests are needed. In a cylinder of radius 5 a ball of 6 scales one direction by -0.2 and
  // the other by 1, and the product is negative. In a sphere of 5 both are -0.2: the product 0.04
  // passes, but the sum -0.4 fails.
  return (u ^ v) * normal > 0 && ((u ^ iAt.V) + (iAt.U ^ v)) * normal > 0;
}

// The same place of a closed surface in the turn that the limits lie in.
double TurnNear(double iParam, double iPeriod, double iLow, double iHigh) {
  // With period 360 and limits 350 to 370, 5 is nearly one period below the middle and becomes
  // 365.
  return iParam - iPeriod * std::round((iParam - (iLow + iHigh) / 2) / iPeriod);
}

}  // namespace

// Newton: each ball has one centre for both of its contacts.
bool ZorConnectSphereReconverge::Solve() {
  constexpr int mostTurns = 50;
  GeomAdaptor_Surface surfaces[3];
  gp_Pnt2d params[3];
  double offsets[2][2], size = 0;
  for (int i = 0; i < 3; ++i) {
    const ZorSurface& surface = *_Supports[i].Surface;
    surfaces[i].Load(EngineSurfaceOf(&surface));
    params[i].SetCoord(_Supports[i].Start.U / surface.GetScaleU(), _Supports[i].Start.V / surface.GetScaleV());
  }
  for (int ball = 0; ball < 2; ++ball) {
    size = std::max(size, _Tools[ball]->GetRadius());
    // A ball of radius 3 behind the surface, sign -1, has its centre at -3 along the normal.
    for (int side = 0; side < 2; ++side) offsets[ball][side] = _Signs[ball][side] * _Tools[ball]->GetRadius();
  }
  for (int turn = 0; turn < mostTurns; ++turn) {
    SurfacePoint at[3];
    for (int i = 0; i < 3; ++i) {
      at[i] = EvaluateSurface(surfaces[i], params[i], 1);
      if (!at[i].IsGood) return false;
    }
    // Six equations, three coordinates for each ball, for six steps, two on each surface. The
    // seventh column is the right side.
    double rows[6][7] = {}, gap = 0, step[6], longest = 0;
    for (int ball = 0; ball < 2; ++ball) {
      const MovedPoint first(at[ball], offsets[ball][0]), second(at[ball + 1], offsets[ball][1]);
      const gp_Vec between = second.Centre - first.Centre;
      gap += between.Magnitude();
      for (int k = 0; k < 3; ++k) {
        // The first ball fills columns 0 to 3, the second 2 to 5. Columns 2 and 3 belong to the
        // middle contact, and this overlap ties the balls together.
        double* const row = rows[3 * ball + k] + 2 * ball;
        row[0] = first.U.Coord(k + 1);
        row[1] = first.V.Coord(k + 1);
        row[2] = -second.U.Coord(k + 1);
        row[3] = -second.V.Coord(k + 1);
        rows[3 * ball + k][6] = between.Coord(k + 1);
      }
    }
    // The gap is the sum over both balls: for radius 10 it must fall below 1.01e-8.
    if (gap < 1e-9 * size + 1e-10) {
      for (int ball = 0; ball < 2; ++ball)
        for (int side = 0; side < 2; ++side)
          if (!HasRoom(at[ball + side], offsets[ball][side])) return false;
      break;
    }
    // The last turn may still find the gap closed, but takes no step, as nothing would test it.
    if (turn + 1 == mostTurns || !SolveSmallSystem(rows, step)) return false;
    for (const double each : step) longest = std::max(longest, std::abs(each));
    // Holds back wild steps where the system is nearly singular. With radius 10 and gap 5 a step
    // may be 45 long, so a longest one of 90 is halved for all contacts alike. A longest of 0
    // gives a share of 1.
    const double share = std::min(1.0, (gap + 4 * size) / longest);
    for (int i = 0; i < 3; ++i)
      params[i].Translate(gp_Vec2d(share * step[2 * i] / at[i].U.Magnitude(), share * step[2 * i + 1] / at[i].V.Magnitude()));
  }
  for (int i = 0; i < 3; ++i) {
    const auto& [surface, given, start] = _Supports[i];
    const ZorSurLimits limits = given.IsEmpty() ? surface->GetLimits() : given;
    ZorSurParam& param = _Params[i];
    param = {params[i].X() * surface->GetScaleU(), params[i].Y() * surface->GetScaleV()};
    // The period is scaled like the parameter. This must come before the test of the limits, or a
    // contact one turn away would be refused.
    if (surfaces[i].IsUPeriodic())
      param.U = TurnNear(param.U, surfaces[i].UPeriod() * surface->GetScaleU(), limits.GetLow().U, limits.GetHigh().U);
    if (surfaces[i].IsVPeriodic())
      param.V = TurnNear(param.V, surfaces[i].VPeriod() * surface->GetScaleV(), limits.GetLow().V, limits.GetHigh().V);
    if (!_MayLeaveLimits && !limits.IsContaining(param, 1e-9 * size)) return false;
  }
  return true;
}
