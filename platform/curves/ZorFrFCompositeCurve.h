#pragma once

#include <memory>

#include "geometry/ZorLimitedCurve.h"
#include "geometry/ZorMassProperties1D.h"
#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"

// A place on a composite curve.
struct ZorFrFCCvParam {
  int Curve = -1;  // from 0
  ZorCrvParam Param;
};

// A wire as one curve: those of its edges in travel order, each with its limits and the sense in which the wire runs it. They are
// the curves on which the edges were built, no edge curves. They count from 0.
class ZorPlatformAPI ZorFrFCompositeCurve : public ZorQelVirtual {
 public:
  explicit ZorFrFCompositeCurve(const ZorDomain* iWire);
  int GetNumberOfCurves() const { return static_cast<int>(_Pieces.size()); }
  const ZorLimitedCurve& GetPiece(int iCurve) const { return _Pieces.at(static_cast<std::size_t>(iCurve)); }
  ZorEdge* GetEdge(int iCurve) const { return _Edges.at(static_cast<std::size_t>(iCurve)); }
  // Of a place on one of the curves or on an edge curve around it. Where edges share a curve, the one whose limits hold it, or
  // else come next to it. Curve -1 for a stranger.
  ZorFrFCCvParam FindPlace(const ZorCrvParam& iParam) const;
  ZorFrFCCvParam FindNearest(const ZorMathPoint& iPoint, double& oDistance) const;

 private:
  std::vector<ZorLimitedCurve> _Pieces;
  std::vector<ZorHandle<ZorCurve>> _Kept;
  std::vector<ZorHandle<ZorEdge>> _Edges;
};
// Null when the body's first domain is no wire with edges. The caller deletes it. The two numbers make no difference.
ZorPlatformAPI ZorFrFCompositeCurve* CreateCompositeCurve(const ZorBody* iBody, int = -1, int = -1);
ZorPlatformAPI ZorFrFCompositeCurve* CreateCompositeCurve(const ZorBody* iBody, ZorListPtrZorEdge& oEdges, int = -1, int = -1);

// Global parameters of a composite curve: parts of the whole length, from 0 to 1 along the wire. It needs the curve while it
// lives; a shared one it keeps.
class ZorPlatformAPI ZorFrFCompositeCurveMapping : public ZorQelVirtual {
 public:
  explicit ZorFrFCompositeCurveMapping(const ZorFrFCompositeCurve* iCurve);
  explicit ZorFrFCompositeCurveMapping(std::shared_ptr<const ZorFrFCompositeCurve> iCurve)
      : ZorFrFCompositeCurveMapping(iCurve.get()) {
    _Kept = std::move(iCurve);
  }
  const ZorFrFCompositeCurve* GetCompositeCurve() const { return _Curve; }
  double GetLength() const { return _Length; }
  const std::vector<double>& GetBounds() const { return _Bounds; }  // where each curve begins, and 1

  double GetGlobalParam(const ZorFrFCCvParam& iPlace) const;
  // Beyond the ends, or those of the curve asked for, the nearest one.
  ZorFrFCCvParam GetPlace(double iGlobalParam) const;
  ZorFrFCCvParam GetPlaceOnCurve(double iGlobalParam, int iCurve) const;
  ZorMathPoint EvalPoint(double iGlobalParam) const;
  ZorMathVector EvalFirstDeriv(double iGlobalParam) const;

 private:
  const ZorFrFCompositeCurve* _Curve;
  std::shared_ptr<const ZorFrFCompositeCurve> _Kept;
  std::vector<ZorMassProperties1D> _Lengths;
  std::vector<double> _Bounds;
  double _Length = 0;
};
// Null for a curve without length. The caller deletes it.
ZorPlatformAPI ZorFrFCompositeCurveMapping* CreatePreciseCompositeCurveMapping(const ZorFrFCompositeCurve* iCurve);
ZorPlatformAPI ZorFrFCompositeCurveMapping* CreatePreciseCompositeCurveMapping(
    std::shared_ptr<const ZorFrFCompositeCurve> iCurve);
