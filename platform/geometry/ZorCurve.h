#pragma once

#include <compare>

#include "geometry/ZorEngineRef.h"
#include "geometry/ZorIQelObject.h"
#include "geometry/ZorKnotVector.h"
#include "math/ZorMathInterval.h"
#include "math/ZorMathLine.h"
#include "math/ZorMathPoint.h"
#include "math/ZorMathVector.h"

class ZorCurve;
class ZorCrvLimits;
class ZorPCurve;
class ZorSurface;

// A parameter knows its curve and the arc it lies on. Ordered by arc, then value.
class ZorPlatformAPI ZorCrvParam {
 public:
  ZorCrvParam() = default;
  ZorCrvParam(double iValue, int iArc, ZorCurve* iCurve) : _Value(iValue), _Arc(iArc), _Curve(iCurve) {}
  double GetValue() const { return _Value; }
  int GetArc() const { return _Arc; }
  ZorCurve* GetCurve() const { return _Curve; }
  void SetParam(double iRatio, const ZorCrvLimits& iLimits);  // ratio 0 is the low end
  friend bool operator==(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond) {
    return iFirst._Arc == iSecond._Arc && iFirst._Value == iSecond._Value;
  }
  friend std::partial_ordering operator<=>(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond) {
    if (iFirst._Arc != iSecond._Arc) return iFirst._Arc <=> iSecond._Arc;
    return iFirst._Value <=> iSecond._Value;
  }

 private:
  double _Value = 0;
  int _Arc = 1;
  ZorCurve* _Curve = nullptr;
};
// Whether two parameters stand for one point, within the tolerance in length (null: the length resolution).
ZorPlatformAPI int IsEqualForCrvParam(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond, const ZorCurve* iCurve,
                                      const double* iTolerance = nullptr);

// An interval of parameters, ends included. Empty by default.
class ZorPlatformAPI ZorCrvLimits {
 public:
  ZorCrvLimits() = default;
  ZorCrvLimits(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond, int iVerificationMode = 1);  // mode 1 puts them in order
  int IsEmpty() const { return !_IsSet; }
  const ZorCrvParam& GetLow() const { return _Low; }
  const ZorCrvParam& GetHigh() const { return _High; }
  void SetLow(const ZorCrvParam& iLow);
  void SetHigh(const ZorCrvParam& iHigh);
  void AddInside(const ZorCrvParam& iParam);
  void SetToUnion(const ZorCrvLimits& iOther);
  int IsContaining(const ZorCrvParam& iParam) const;
  int SetToIntersection(const ZorCrvLimits& iOther);  // 0 when nothing is left

 private:
  ZorCrvParam _Low, _High;
  bool _IsSet = false;
};

// What to evaluate: the sum of these.
struct ZorCrvEvalCommand {
  static constexpr int EvalPoint = 1, EvalFirstDerivative = 2, EvalSecondDerivative = 4, EvalUpToSecondDerivative = 7;
};
struct ZorCrvEvalLocal {
  ZorMathPoint Point;
  ZorMathVector First, Second;  // by parameter, not by length
};

// A curve in space. Its parameters are those of the engine's curve behind it.
class ZorPlatformAPI ZorCurve : public ZorGeometry {
  ZorDeclareClass;
  ZorCrvLimits GetLimits() const;     // its own; finite, also on a line
  ZorCrvLimits GetMaxLimits() const;  // how far it can be prolonged as it is; a turn on periodic curves
  void SetLimits(const ZorCrvLimits& iLimits);
  ZorCrvParam CreateParam(double iValue, int iArc = 1) const;
  // Number of solutions within the resolution and the own limits, the first one in oParam. A line is asked all along, and the
  // place where a closed curve meets itself counts once.
  int GetParam(const ZorMathPoint& iPoint, ZorCrvParam& oParam) const;
  virtual ZorCrvEvalLocal Eval(const ZorCrvParam& iParam, int iCommand = ZorCrvEvalCommand::EvalPoint) const;
  ZorMathPoint EvalPoint(double iValue) const { return Eval(CreateParam(iValue)).Point; }
  // The local foot of the point to which Newton steps lead from the start, kept within the part.
  double FindFootNear(const ZorMathPoint& iPoint, double iStart, const ZorMathInterval& iPart) const;
  virtual ZorMathBox ComputeBox(const ZorMathInterval& iPart) const;
  int IsClosed() const;  // ends of its own limits meet
  int IsPeriodic() const;
  int GetTypeCode() const override;
  int IsInfinite() const override;  // an end lies beyond the model

  const ZorEngineRef& GetEngineCurve() const { return _Engine; }  // in space; empty on p-curves and edge curves

 protected:
  friend class ZorGeoFactory;
  ZorCurve(ZorGeoFactory* iFactory, const ZorEngineRef& iEngineCurve, const ZorMathInterval& iLimits);
  ZorMathBox ComputeBoundingBox() const override { return ComputeBox(_Limits); }

  // Where the engine's curve is defined. An unbounded one ends at that distance from its parameter 0.
  struct Domain {
    double Low = 0, High = 0;
    bool IsPeriodic = false;
  };
  friend class ZorEdgeCurve;
  virtual Domain GetDomain(double iFar) const;

  ZorEngineRef _Engine;
  ZorMathInterval _Limits;
};

class ZorPlatformAPI ZorLine : public ZorCurve {
  ZorDeclareClass;
  ZorMathLine GetMathLine() const;  // through the point of parameter 0, unit direction: parameters are lengths
  int GetTypeCode() const override { return ZorType::Line; }

 protected:
  friend class ZorGeoFactory;
  using ZorCurve::ZorCurve;
};

class ZorPlatformAPI ZorCircle : public ZorCurve {
  ZorDeclareClass;
  ZorMathPoint GetCenter() const;
  double GetRadius() const;
  ZorMathDirection GetNormal() const;  // the circle turns about it, right-handed
  int GetTypeCode() const override { return ZorType::Circle; }

 protected:
  friend class ZorGeoFactory;
  using ZorCurve::ZorCurve;
};

// A spline, rational or not. Closed ones count as clamped where they begin.
class ZorPlatformAPI ZorNurbsCurve : public ZorCurve {
  ZorDeclareClass;
  int IsRational() const;
  ZorKnotVector GetKnots() const;
  std::vector<ZorMathPoint> GetControlPoints() const;
  std::vector<double> GetWeights() const;  // one for each control point; empty when it isn't rational
  int GetTypeCode() const override { return ZorType::NurbsCurve; }

 protected:
  friend class ZorGeoFactory;
  using ZorCurve::ZorCurve;
};
