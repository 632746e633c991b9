#pragma once

#include "math/ZorMathAxis.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopOperator.h"

// A shell that a wire leaves when it turns about the third direction of a frame, one face for each edge, two where it closes. Its
// normals: along the wire x the way it turns. The journal tells for each face, edge and vertex what it was before it turned.
class ZorPlatformAPI ZorTopRevol : public ZorTopOperator {
 public:
  ZorTopRevol(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, const ZorMathAxis& iAxis, double iFromDegrees,
              double iToDegrees);
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Wire;
  ZorMathAxis _Axis;
  double _From, _To;
};
// Null when the factory or the wire is missing.
ZorPlatformAPI ZorTopRevol* ZorCreateTopRevol(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                              const ZorMathAxis& iAxis, double iFromDegrees, double iToDegrees);
