#pragma once

#include "geometry/ZorEdgeCurve.h"

// A point, maybe known as one on a curve or surface.
class ZorPlatformAPI ZorPoint : public ZorGeometry {
  ZorDeclareClass;
  const ZorMathPoint& GetMathPoint() const { return _Position; }
  void Set(const ZorPoint* iPoint);  // takes its coordinates
  void Set(const ZorMathPoint& iPoint);
  virtual ZorListPtr<ZorPoint> GetPoints();                          // of a macro point its points, else itself
  virtual ZorPoint* GetPointOn(const ZorGeometry* iCurveOrSurface);  // the one of them that was made on it, or null
  int GetTypeCode() const override { return ZorType::Point; }
  int IsInfinite() const override;  // beyond the model, or the far end of unbounded geometry

 protected:
  friend class ZorGeoFactory;
  ZorPoint(ZorGeoFactory* iFactory, const ZorMathPoint& iPosition);
  ZorMathBox ComputeBoundingBox() const override;
  ZorMathPoint _Position;
};

class ZorPlatformAPI ZorPointOnCurve : public ZorPoint {
  ZorDeclareClass;
  ZorCurve* GetCurve() const { return _Curve; }
  ZorCrvParam GetParam() const { return _Param; }
  ZorPoint* GetPointOn(const ZorGeometry* iCurveOrSurface) override;
  int GetTypeCode() const override { return ZorType::PointOnCurve; }
  int IsInfinite() const override;

 protected:
  friend class ZorGeoFactory;
  ZorPointOnCurve(ZorGeoFactory* iFactory, ZorCurve* iCurve, const ZorCrvParam& iParam);
  ZorUse<ZorCurve> _Curve;
  ZorCrvParam _Param;
};

// GetCurve answers the reference curve, GetParam a parameter on it.
class ZorPlatformAPI ZorPointOnEdgeCurve : public ZorPointOnCurve {
  ZorDeclareClass;
  ZorEdgeCurve* GetEdgeCurve() const { return _EdgeCurve; }
  ZorPoint* GetPointOn(const ZorGeometry* iCurveOrSurface) override;
  int GetTypeCode() const override { return ZorType::PointOnEdgeCurve; }

 protected:
  friend class ZorGeoFactory;
  ZorPointOnEdgeCurve(ZorGeoFactory* iFactory, ZorEdgeCurve* iEdgeCurve, const ZorCrvParam& iParam);
  ZorUse<ZorEdgeCurve> _EdgeCurve;
};

class ZorPlatformAPI ZorPointOnSurface : public ZorPoint {
  ZorDeclareClass;
  ZorSurface* GetSurface() const { return _Surface; }
  ZorSurParam GetParam() const { return _Param; }
  ZorPoint* GetPointOn(const ZorGeometry* iCurveOrSurface) override;
  int GetTypeCode() const override { return ZorType::PointOnSurface; }
  int IsInfinite() const override;

 protected:
  friend class ZorGeoFactory;
  ZorPointOnSurface(ZorGeoFactory* iFactory, ZorSurface* iSurface, const ZorSurParam& iParam);
  ZorUse<ZorSurface> _Surface;
  ZorSurParam _Param;
};

// The points of one vertex on its neighbours, which may lie apart within the tolerance.
class ZorPlatformAPI ZorMacroPoint : public ZorPoint {
  ZorDeclareClass;
  ZorListPtr<ZorPoint> GetPoints() override;
  ZorPoint* GetPointOn(const ZorGeometry* iCurveOrSurface) override;
  int GetTypeCode() const override { return ZorType::MacroPoint; }

 protected:
  friend class ZorGeoFactory;
  ZorMacroPoint(ZorGeoFactory* iFactory, const ZorListPtr<ZorPoint>& iPoints);

 private:
  std::vector<ZorUse<ZorPoint>> _Points;
};
