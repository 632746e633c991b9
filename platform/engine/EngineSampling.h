/*
 * Adapts the engine's faces and curves to the interfaces of the mesher, which asks for points,
 * derivatives and the parameters where smoothness ends. Results are turned into the mesher's types
 * on the way out. Planes take a shorter path, with one normal computed at construction, and only
 * for them can points be projected back to parameters.
 */
#pragma once

#include <Adaptor3d_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <ElSLib.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopoDS_Face.hxx>
#include <algorithm>

#include "engine/ZorEngineAccess.h"
#include "mesh/MeshGeometry.h"

// Edges and faces of the engine as the mesher sees them.

// Appends what lies strictly between the ends.
inline void CopyInside(const TColStd_Array1OfReal& iParams, double iLow, double iHigh, std::vector<double>& oInside) {
  // The margin keeps out breaks that equal an end but for rounding: between 0 and 10 it is 1e-8.
  const double margin = 1e-9 * (iHigh - iLow);
  for (const double param : iParams)
    if (param > iLow + margin && param < iHigh - margin) oInside.push_back(param);
}

class EngineSurface final : public MeshSurface {
 public:
  // The adaptor isn't restricted to the bounds of the face, so breaks come from the whole surface
  // and FindBreaks has to cut them to the range.
  explicit EngineSurface(const TopoDS_Face& iFace) : _Surface(iFace, false) {
    _IsFlat = _Surface.GetType() == GeomAbs_Plane;
    if (!_IsFlat) return;
    _Plane = _Surface.Plane();
    gp_Pnt point;
    gp_Vec u, v;
    _Surface.D1(0, 0, point, u, v);
    _Normal = FromEngine(u.Crossed(v));
  }
  ZorMathPoint Point(double iU, double iV) const override { return FromEngine(_Surface.Value(iU, iV)); }
  bool PointAndNormal(double iU, double iV, ZorMathPoint& oPoint, ZorMathVector& oNormal) const override {
    if (_IsFlat) {
      oPoint = Point(iU, iV);
      oNormal = _Normal;
      return true;
    }
    gp_Pnt point;
    gp_Vec u, v;
    _Surface.D1(iU, iV, point, u, v);
    oPoint = FromEngine(point);
    oNormal = FromEngine(u.Crossed(v));
    const double size = oNormal.Norm();
    // Measured against the longer derivative, so the scale of the parameters doesn't matter:
    // lengths 1 and 1e-11 fail. Written as a negation so that NaN fails too. On false the point is
    // set, but the normal isn't of unit length.
    if (!(size > 1e-10 * std::max(u.SquareMagnitude(), v.SquareMagnitude()))) return false;
    oNormal /= size;
    return true;
  }
  SurfaceDerivatives Derivatives(double iU, double iV) const override {
    gp_Pnt point;
    gp_Vec u, v, uu, vv, uv;
    _Surface.D2(iU, iV, point, u, v, uu, vv, uv);
    // D2 yields uv last, whereas here it stands before vv.
    return {FromEngine(u), FromEngine(v), FromEngine(uu), FromEngine(uv), FromEngine(vv)};
  }
  bool IsFlat() const override { return _IsFlat; }
  void FindBreaks(int iDirection, double iLow, double iHigh, std::vector<double>& oBreaks) const override {
    const int count = iDirection == 0 ? _Surface.NbUIntervals(GeomAbs_CN) : _Surface.NbVIntervals(GeomAbs_CN);
    // A single interval has no break inside.
    if (count < 2) return;
    TColStd_Array1OfReal params(1, count + 1);
    if (iDirection == 0)
      _Surface.UIntervals(params, GeomAbs_CN);
    else
      _Surface.VIntervals(params, GeomAbs_CN);
    CopyInside(params, iLow, iHigh, oBreaks);
  }
  // Of a plane.
  void Project(const ZorMathPoint& iPoint, double& oU, double& oV) const { ElSLib::Parameters(_Plane, ToEngine(iPoint), oU, oV); }

 private:
  BRepAdaptor_Surface _Surface;
  gp_Pln _Plane;
  ZorMathVector _Normal;
  bool _IsFlat;
};

class EngineCurve final : public MeshCurve {
 public:
  explicit EngineCurve(const Adaptor3d_Curve& iCurve) : _Curve(iCurve) {}  // which must outlive it
  CurveDerivatives Derivatives(double iParam) const override {
    gp_Pnt point;
    gp_Vec first, second;
    _Curve.D2(iParam, point, first, second);
    return {FromEngine(point), FromEngine(first), FromEngine(second)};
  }
  bool IsStraight() const override { return _Curve.GetType() == GeomAbs_Line; }
  void FindBreaks(double iLow, double iHigh, std::vector<double>& oKinks, std::vector<double>& oBreaks) const override {
    // Kinks are where the tangent jumps; a kink also ends a CN interval, so it can appear in both
    // lists.
    for (const auto& [continuity, breaks] : {std::pair(GeomAbs_C1, &oKinks), std::pair(GeomAbs_CN, &oBreaks)}) {
      const int count = _Curve.NbIntervals(continuity);
      if (count < 2) continue;
      TColStd_Array1OfReal params(1, count + 1);
      _Curve.Intervals(params, continuity);
      CopyInside(params, iLow, iHigh, *breaks);
    }
  }

 private:
  const Adaptor3d_Curve& _Curve;
};
