/*
 * Turns two end points and their derivatives into a cubic Bezier curve over 0 to 1, in space or in
 * a surface's parameter plane.
 */
#include "curves/ZorCubicPiece.h"

#include <Geom2d_BezierCurve.hxx>
#include <Geom_BezierCurve.hxx>

#include "engine/ZorEngineAccess.h"

ZorCurve* ZorCreateCubicPiece(ZorGeoFactory* iFactory, const ZorMathPoint& iStart, const ZorMathVector& iStartVector,
                              const ZorMathPoint& iEnd, const ZorMathVector& iEndVector) {
  TColgp_Array1OfPnt poles(1, 4);
  poles(1) = ToEngine(iStart);
  // A cubic Bezier starts with three times the step from its first pole to the second, hence the
  // thirds: a start derivative of (3, 0, 0) sets this pole 1 further along x.
  poles(2) = ToEngine(iStart + iStartVector / 3);
  poles(3) = ToEngine(iEnd - iEndVector / 3);
  poles(4) = ToEngine(iEnd);
  return iFactory->CreateEngineCurve(MakeEngineRef(new Geom_BezierCurve(poles)), {0, 1});
}

ZorPCurve* ZorCreateCubicPiece(ZorGeoFactory* iFactory, ZorSurface* iSurface, const ZorSurParam& iStart,
                               const ZorMathVector2D& iStartVector, const ZorSurParam& iEnd, const ZorMathVector2D& iEndVector) {
  const auto pole = [&](const ZorSurParam& param, const ZorMathVector2D& vector, double share) {
    // Point and vector are added before the division, so that both go through the same change of
    // scale.
    return gp_Pnt2d((param.U + vector.X * share) / iSurface->GetScaleU(), (param.V + vector.Y * share) / iSurface->GetScaleV());
  };
  TColgp_Array1OfPnt2d poles(1, 4);
  poles(1) = pole(iStart, iStartVector, 0);
  poles(2) = pole(iStart, iStartVector, 1 / 3.0);
  poles(3) = pole(iEnd, iEndVector, -1 / 3.0);
  poles(4) = pole(iEnd, iEndVector, 0);
  return iFactory->CreateEnginePCurve(MakeEngineRef(new Geom2d_BezierCurve(poles)), iSurface, {0, 1});
}
