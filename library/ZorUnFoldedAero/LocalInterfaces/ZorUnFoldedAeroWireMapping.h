#pragma once

#include <memory>
#include <optional>

#include "curves/ZorFrFCompositeCurve.h"

// The one wire of a body as a curve. Places are told by the curve of an edge, counted from 0, and the parameter there; or as
// parts of the whole length, from 0 to 1.
class ZorUnFoldedAeroWireMapping {
 public:
  using Place = ZorFrFCCvParam;
  // Null unless the body is one wire with a length.
  static std::unique_ptr<ZorUnFoldedAeroWireMapping> Create(ZorBody* iBody);

  ZorBody* GetBody() const { return _Body; }
  ZorWire* GetWire() const { return _Wire; }
  bool IsClosed() const { return _Wire->IsClosed() != 0; }
  const ZorFrFCompositeCurve& GetCurve() const { return *_Curve; }
  const ZorFrFCompositeCurveMapping& GetMapping() const { return *_Mapping; }
  Place GetEnd(bool iIsLast) const { return _Mapping->GetPlace(iIsLast ? 1 : 0); }
  // As records tell it: a parameter, and the number of an edge from 1, which gets rounded. None when there is no such edge.
  std::optional<Place> GetPlace(double iParam, double iEdge) const;

  struct Local {
    ZorMathPoint Point;
    ZorMathDirection Tangent;  // along the wire
  };
  Local Eval(const Place& iPlace) const { return Eval(*_Curve, iPlace); }
  static Local Eval(const ZorFrFCompositeCurve& iCurve, const Place& iPlace);

  // The nearest foot, also past an end by the resolution. None where an end is nearer, unless the wire bends round the point
  // there and such feet are wanted.
  std::optional<Place> FindFoot(const ZorMathPoint& iPoint, bool iAlsoFartherThanEnd = true) const;
  // The one that the point has when it moves away from another with that foot; none past an end or a corner.
  std::optional<Place> FollowFoot(const ZorMathPoint& iPoint, const Place& iFrom) const;
  // Where the wire crosses a plane, nearest to the plane's origin.
  std::optional<Place> FindCrossing(const Local& iPlane) const;

 private:
  ZorUnFoldedAeroWireMapping(ZorBody* iBody);
  bool IsFoot(const ZorMathPoint& iPoint, const Local& iLocal) const;

  ZorHandle<ZorBody> _Body;
  ZorWire* _Wire;
  std::unique_ptr<ZorFrFCompositeCurve> _Curve;
  std::unique_ptr<ZorFrFCompositeCurveMapping> _Mapping;
};
