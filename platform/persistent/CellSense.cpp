/*
 * Finds whether a new cell runs with or against an old one. FindSenseAgainst picks the comparison
 * by dimension; cells on the same curve or surface are settled by their senses alone, and others
 * by the sign of a scalar product of tangents or normals at a place on the new cell and its
 * nearest foot on the old one.
 */
#include "persistent/CellSense.h"

#include "geometry/ZorFootPoints.h"

// Zero, as for perpendicular directions, counts as +1.
static short SignOf(double iProduct) { return iProduct < 0 ? short{-1} : short{1}; }

static short CompareEdges(const ZorEdge* iOld, const ZorEdge* iNew) {
  short oldSense = 1, newSense = 1;
  const ZorEdgeCurve *const oldCurve = iOld->GetEdgeCurve(&oldSense), *const newCurve = iNew->GetEdgeCurve(&newSense);
  // On a shared curve the two senses decide exactly: 1 and -1 give -1.
  if (oldCurve == newCurve) return static_cast<short>(oldSense * newSense);
  ZorCrvParam middle;
  middle.SetParam(0.5, iNew->GetLimits());
  const ZorCrvLimits limits = iOld->GetLimits();
  // The foot is sought only within the old edge's own limits, not along the whole curve.
  ZorCurveFeet feet(oldCurve, {limits.GetLow().GetValue(), limits.GetHigh().GetValue()},
                    ZorGetTolerance(iOld->GetFactory()).Length());
  const double nearest = feet.FindNearest(newCurve->EvalPoint(middle.GetValue())).Param;
  return SignOf(iOld->GetTangent(oldCurve->CreateParam(nearest)) * iNew->GetTangent(middle));
}

static short CompareFaces(const ZorFace* iOld, const ZorFace* iNew) {
  short oldSense = 1, newSense = 1;
  const ZorSurface *const oldSurface = iOld->GetSurface(&oldSense), *const newSurface = iNew->GetSurface(&newSense);
  if (oldSurface == newSurface) return static_cast<short>(oldSense * newSense);
  // A point known to be inside the face is needed, since the middle of its limits could fall into
  // a hole.
  const ZorSurParam inside = iNew->GetInsideParam();
  ZorSurfaceFeet feet(oldSurface, *iOld->GetLimits(), ZorGetTolerance(iOld->GetFactory()).Length());
  ZorMathDirection oldNormal, newNormal;
  if (!iNew->GetNormal(inside, newNormal) || !iOld->GetNormal(feet.FindNearest(newSurface->EvalPoint(inside)).Param, oldNormal))
    return 1;
  return SignOf(oldNormal * newNormal);
}

short FindSenseAgainst(const ZorCell* iOld, const ZorCell* iNew) {
  const int dimension = iNew->GetDimension();
  // The equal dimensions checked here are what makes the static casts below valid.
  if (iOld == iNew || iOld->GetDimension() != dimension) return 1;
  if (dimension == 1) return CompareEdges(static_cast<const ZorEdge*>(iOld), static_cast<const ZorEdge*>(iNew));
  if (dimension == 2) return CompareFaces(static_cast<const ZorFace*>(iOld), static_cast<const ZorFace*>(iNew));
  return 1;
}
