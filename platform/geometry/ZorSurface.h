#pragma once

#include "geometry/ZorCurve.h"
#include "math/ZorMathAxis.h"
#include "math/ZorMathGridOfPoints.h"
#include "math/ZorMathPlane.h"
#include "system/ZorOnDemand.h"

class ZorSurfaceFeet;

struct ZorSurParam {
  double U = 0, V = 0;
  friend bool operator==(const ZorSurParam&, const ZorSurParam&) = default;
};

// A box of parameters, ends included. Empty by default.
class ZorPlatformAPI ZorSurLimits {
 public:
  ZorSurLimits() = default;
  ZorSurLimits(const ZorSurParam& iFirst, const ZorSurParam& iSecond, int iVerificationMode = 1);  // mode 1 puts them in order
  int IsEmpty() const { return !_IsSet; }
  const ZorSurParam& GetLow() const { return _Low; }
  const ZorSurParam& GetHigh() const { return _High; }
  void GetExtremities(double& oLowU, double& oHighU, double& oLowV, double& oHighV) const;
  ZorSurParam GetParam(double iRatioU, double iRatioV) const;
  void AddInside(const ZorSurParam& iParam);
  void SetToUnion(const ZorSurLimits& iOther);
  int SetToIntersection(const ZorSurLimits& iOther);  // 0 when nothing is left
  int IsContaining(const ZorSurParam& iParam, double iTolerance = 0) const;
  int IsContaining(const ZorSurLimits& iOther, double iTolerance = 0) const;
  int IsIntersecting(const ZorSurLimits& iOther, double iTolerance = 0) const;

 private:
  ZorSurParam _Low, _High;
  bool _IsSet = false;
};

// What to evaluate: the sum of these.
struct ZorSurEvalCommand {
  static constexpr int Point = 1, First = 2, Normal = 4, Second = 8;
};
struct ZorSurEvalLocal {
  ZorMathPoint Point;
  ZorMathVector U, V, UU, UV, VV;
  ZorMathDirection Normal;  // U x V made unit
};

// A surface. On planes, cylinders, cones, spheres and tori parameters are lengths (angle times the radius of the reference
// circle); elsewhere they are those of the engine's surface. `_ScaleU`, `_ScaleV` = own parameter / engine's parameter.
class ZorPlatformAPI ZorSurface : public ZorGeometry {
  ZorDeclareClass;
  ~ZorSurface() override;
  ZorSurLimits GetLimits() const;  // its own, finite
  ZorSurLimits GetMaxLimits() const;
  void SetLimits(const ZorSurLimits& iLimits);
  // None 0, found 1 or 2, several 3. Simple surfaces are asked beyond their own limits too, round ones within a turn from there.
  int GetParam(const ZorMathPoint& iPoint, ZorSurParam& oParam) const;
  int Eval(const ZorSurParam& iParam, int iCommand,
           ZorSurEvalLocal& oLocal) const;  // 0 when a normal was asked and there is none
  ZorMathPoint EvalPoint(const ZorSurParam& iParam) const;
  int GetNormal(const ZorSurParam& iParam, ZorMathDirection& oNormal) const;  // 0 when there is none; limits at poles are found
  int IsClosedU() const;
  int IsClosedV() const;
  ZorMathBox ComputeBox(const ZorSurLimits& iPart) const;
  virtual ZorSurface* GetBaseSurface() const;  // under an offset or draft surface, else itself
  int GetTypeCode() const override;
  int IsInfinite() const override;  // a corner lies beyond the model

  const ZorEngineRef& GetEngineSurface() const { return _Engine; }
  double GetScaleU() const { return _ScaleU; }
  double GetScaleV() const { return _ScaleV; }

 protected:
  friend class ZorGeoFactory;
  ZorSurface(ZorGeoFactory* iFactory, const ZorEngineRef& iEngineSurface, const ZorSurLimits& iLimits);
  void ReplaceEngineSurface(const ZorEngineRef& iEngineSurface, const ZorSurLimits& iLimits);  // by one of its kind
  ZorMathBox ComputeBoundingBox() const override { return ComputeBox(_Limits); }

  ZorEngineRef _Engine;
  ZorSurLimits _Limits;
  double _ScaleU = 1, _ScaleV = 1;

 private:
  int FindParam(const ZorMathPoint& iPoint, ZorSurParam& oParam) const;  // where there is no closed form
  mutable std::atomic<ZorSurfaceFeet*> _Feet{nullptr};
};

class ZorPlatformAPI ZorPlane : public ZorSurface {
  ZorDeclareClass;
  ZorMathPlane GetMathPlane() const;  // its (u, v) are the surface's parameters
  int GetTypeCode() const override { return ZorType::Plane; }

 protected:
  friend class ZorGeoFactory;
  using ZorSurface::ZorSurface;
};

// Cylinder, cone or sphere.
class ZorPlatformAPI ZorQuadric : public ZorSurface {
  ZorDeclareClass;
  ZorMathAxis GetAxis() const;  // third direction along the axis; u turns from the first to the second
  double GetRadius() const;     // of a cone: at v = 0
  double GetHalfAngle() const;  // of a cone, signed: positive when it widens with v; else 0
  int GetTypeCode() const override;

 protected:
  friend class ZorGeoFactory;
  using ZorSurface::ZorSurface;
};

class ZorPlatformAPI ZorOffsetSurface : public ZorSurface {
  ZorDeclareClass;
  ZorSurface* GetBaseSurface() const override { return _Base; }
  double GetOffset() const;  // along the base surface's normal
  int GetTypeCode() const override { return ZorType::OffsetSurface; }

 protected:
  friend class ZorGeoFactory;
  ZorOffsetSurface(ZorGeoFactory* iFactory, const ZorEngineRef& iEngineSurface, const ZorSurLimits& iLimits, ZorSurface* iBase);

 private:
  ZorUse<ZorSurface> _Base;
};

// A spline surface, rational or not. Closed ones count as clamped where they begin.
class ZorPlatformAPI ZorNurbsSurface : public ZorSurface {
  ZorDeclareClass;
  int IsRational() const;
  // Its own ones, which stay where they are until it is redefined.
  const ZorKnotVector& GetKnotsU() const { return GetForm().KnotsU; }
  const ZorKnotVector& GetKnotsV() const { return GetForm().KnotsV; }
  ZorMathPoint GetControlPoint(int iU, int iV) const;  // from 1
  double GetWeight(int iU, int iV) const;              // 1 when it isn't rational
  ZorMathGridOfPoints GetControlPoints() const;
  // Another shape in place, or an error and the old one. Weights in the order of the grid. Its limits become those of the knots;
  // what lies on it is not told.
  void Redefine(const ZorKnotVector& iKnotsU, const ZorKnotVector& iKnotsV, const ZorMathGridOfPoints& iPoints,
                const std::vector<double>& iWeights = {});
  int GetTypeCode() const override { return ZorType::NurbsSurface; }

 protected:
  friend class ZorGeoFactory;
  using ZorSurface::ZorSurface;

 private:
  struct Form {
    ZorEngineRef Clamped;  // the engine's surface, or a clamped twin of a closed one
    ZorKnotVector KnotsU, KnotsV;
  };
  const Form& GetForm() const;
  ZorOnDemand<Form> _Form;
};
