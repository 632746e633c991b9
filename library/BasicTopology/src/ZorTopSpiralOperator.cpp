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
  auto spiral = std::make_unique<ZorTopSpiralOperatorVq7>(iFactory, iTopData, iStartRadius, iIsCounterclockwise == 1 ? 1 : -1);
  spiral->SetSupportShell(iSupport);
  spiral->SetOriginAndAxis(iOrigin, iAngleAxis);
  return spiral.release();
}

ZorTopSpiralOperator* ZorLoadTopSpiralOperator(ZorQelStream& ioStream) {
  using Spiral = ZorTopSpiralOperatorVq7;
  ZorLoadedCurve base(ioStream);
  short version = -1, buildMode = Spiral::Unlimited;
  ZorMathVector angleAxis;
  double startRadius = 0, endAngle = 0, endRadius = 0, pitch = 0;
  std::int32_t orientation = 0;
  ioStream.OpenReadStreamHeader(1);
  ioStream.ReadShort("iVersion", version);
  if (version == 1) {
    ioStream.ReadVector("SpiralAxis", angleAxis);
    ioStream.ReadDouble("StartRadius", startRadius);
    ioStream.ReadLong("TrigoOrientation", orientation);
    ioStream.ReadShort("BuildMode", buildMode);
    if (buildMode == Spiral::EndAngleAndEndRadius || buildMode == Spiral::EndAngleAndPitch)
      ioStream.ReadDouble("EndAngle", endAngle);
    if (buildMode == Spiral::EndAngleAndEndRadius || buildMode == Spiral::EndRadiusAndPitch)
      ioStream.ReadDouble("EndRadius", endRadius);
    if (buildMode == Spiral::EndAngleAndPitch || buildMode == Spiral::EndRadiusAndPitch) ioStream.ReadDouble("Pitch", pitch);
  }
  ioStream.CloseReadStreamHeader();
  if (!base.Factory || version != 1) {
    ZorQelnull();
    return nullptr;
  }
  ZorTopSpiralOperator* const spiral = ZorCreateTopSpiralOperator(base.Factory, &base.TopData, base.GetInputBody(1),
                                                                  base.GetInputBody(2), angleAxis, startRadius, orientation == 1);
  if (!spiral) return nullptr;
  if (buildMode == Spiral::EndAngleAndEndRadius) spiral->SetEndAngleAndEndRadius(endAngle, endRadius);
  if (buildMode == Spiral::EndAngleAndPitch) spiral->SetEndAngleAndPitch(endAngle, pitch);
  if (buildMode == Spiral::EndRadiusAndPitch) spiral->SetEndRadiusAndPitch(endRadius, pitch);
  base.Restore(spiral);
  return spiral;
}
