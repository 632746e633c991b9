/*
 * Creates spiral operators, fresh from the caller's inputs or from a stream for replay. Both ways
 * go through ZorCreateTopSpiralOperator, which sets support, origin and axis; the end of the
 * spiral is set afterwards, by the caller or from the build mode in the record.
 */
#include "ZorTopSpiralOperator.h"

#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopSpiralOperatorVq7.h"

ZorTopSpiralOperator::ZorTopSpiralOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopCurveOperator(iFactory, iTopData) {}
ZorTopSpiralOperator::~ZorTopSpiralOperator() = default;

ZorTopSpiralOperator* ZorCreateTopSpiralOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSupport,
                                                 ZorBody* iOrigin, const ZorMathVector& iAngleAxis, double iStartRadius,
                                                 unsigned char iIsCounterclockwise) {
  if (!iFactory || !iSupport || !iOrigin) return nullptr;
  // Only the value 1 means counterclockwise; 0 and 2 alike give -1.
  auto spiral = std::make_unique<ZorTopSpiralOperatorVq7>(iFactory, iTopData, iStartRadius, iIsCounterclockwise == 1 ? 1 : -1);
  // The support has to come first, because SetOriginAndAxis checks the origin against the surface
  // found here.
  spiral->SetSupportShell(iSupport);
  spiral->SetOriginAndAxis(iOrigin, iAngleAxis);
  return spiral.release();
}

ZorTopSpiralOperator* ZorLoadTopSpiralOperator(ZorQelStream& ioStream) {
  using Spiral = ZorTopSpiralOperatorVq7;
  ZorLoadedCurve base(ioStream);
  Spiral::Record record;
  if (!base.Factory || !ZorReadRecord(ioStream, record)) {
    ZorQelnull();
    return nullptr;
  }
  // Bodies 1 and 2 are support and origin, in the order in which
  // RequireDefinitionOfInputAndOutputObjects adds them. A recorded orientation of -1 compares as
  // false and becomes -1 again.
  ZorTopSpiralOperator* const spiral =
      ZorCreateTopSpiralOperator(base.Factory, &base.TopData, base.GetInputBody(1), base.GetInputBody(2), record.AngleAxis,
                                 record.StartRadius, record.Orientation == 1);
  if (!spiral) return nullptr;
  if (record.BuildMode == Spiral::EndAngleAndEndRadius) spiral->SetEndAngleAndEndRadius(record.EndAngle, record.EndRadius);
  if (record.BuildMode == Spiral::EndAngleAndPitch) spiral->SetEndAngleAndPitch(record.EndAngle, record.Pitch);
  if (record.BuildMode == Spiral::EndRadiusAndPitch) spiral->SetEndRadiusAndPitch(record.EndRadius, record.Pitch);
  base.Restore(spiral);
  return spiral;
}
