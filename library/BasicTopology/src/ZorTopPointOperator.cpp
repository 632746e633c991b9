#include "ZorTopPointOperator.h"

#include "ZorTopPointOperatorVq3.h"

ZorTopPointOperator::ZorTopPointOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
ZorTopPointOperator::ZorTopPointOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal)
    : ZorTopOperator(iFactory, iJournal) {}
ZorTopPointOperator::~ZorTopPointOperator() = default;

int ZorTopPointOperator::Run() { return ZorTopOperator::Run(); }

ZorTopPointOperator* ZorCreateTopPointOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) {
  return new ZorTopPointOperatorVq3(iFactory, iTopData);
}

// These compute directly: nothing is recorded, and the journal has no copies of the inputs.

ZorBody* ZorCreateTopPointXYZ(ZorGeoFactory* iFactory, ZorTopData* iTopData, double iX, double iY, double iZ) {
  ZorTopPointOperatorVq3 point(iFactory, iTopData);
  point.SetXYZ(iX, iY, iZ);
  point.Compute(ZorTopPointOperatorVq3::AtCoordinates);
  return point.GetResult();
}

ZorBody* ZorCreateTopPointOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, double iLength, ZorBody* iOrigin,
                                 ZocTopPointLMode iMode) {
  ZorTopPointOperatorVq3 point(iFactory, iTopData);
  point.SetSupportBody(iWire);
  point.SetLength(iLength);
  point.SetLengthMode(iMode);
  point.SetOrigin(iOrigin);
  point.Compute(ZorTopPointOperatorVq3::OnWire);
  return point.GetResult();
}

ZorBody* ZorCreateTopPointsTgtOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                     const ZorMathVector& iDirection) {
  ZorTopPointOperatorVq3 point(iFactory, iTopData);
  point.SetSupportBody(iWire);
  point.SetDirection(iDirection);
  point.Compute(ZorTopPointOperatorVq3::TangentOnWire);
  return point.GetResult();
}

ZorBody* ZorCreateTopPointUV(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody*, ZorBody* iSurface, double iU,
                             double iV) {
  ZorTopPointOperatorVq3 point(iFactory, iTopData);
  point.SetSupportBody(iSurface);
  point.SetUV(iU, iV);
  point.Compute(ZorTopPointOperatorVq3::OnSurface);
  return point.GetResult();
}

ZorBody* ZorCreateTopPointOnSurface(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell,
                                    const ZorMathVector& iDirection, double iLength, ZorBody* iOrigin) {
  ZorTopPointOperatorVq3 point(iFactory, iTopData);
  point.SetSupportBody(iShell);
  point.SetDirection(iDirection);
  point.SetLength(iLength);
  point.SetOrigin(iOrigin);
  point.Compute(ZorTopPointOperatorVq3::OnShell);
  return point.GetResult();
}

ZorTopPointOperator* ZorLoadTopPointOperator(ZorQelStream& ioStream) {
  ZorGeoFactory* factory = nullptr;
  ZorTopData topData;
  ZorBodyFreezeMode freezeMode = 1;
  ZorListPtrZorIQelObject first, second;
  ZorBody* result = nullptr;
  ZorTopOperator::LoadInOutput(ioStream, factory, topData, freezeMode, first, second, result);
  short version = -1;
  std::int32_t isSetXYZ = 0;
  ZorMathPoint point;
  ioStream.OpenReadStreamHeader(1);
  ioStream.ReadShort("iVersion", version);
  if (version == 1) {
    ioStream.ReadLong("IsSetXYZ", isSetXYZ);
    ioStream.ReadPoint("MathPoint", point);
  }
  ioStream.CloseReadStreamHeader();
  if (!factory || version != 1) {
    ZorQelnull();
    return nullptr;
  }
  if (!isSetXYZ) ZorRaiseNotImplemented("replay of a point that is not given by coordinates");

  auto loaded = std::make_unique<ZorTopPointOperatorVq3>(factory, &topData);
  loaded->SetXYZ(point.X, point.Y, point.Z);
  loaded->SetFreezeMode(freezeMode);
  loaded->DefineInputAndOutputObjects(first, second, result);
  loaded->RequireExtensible()->SetNoInputObjects();
  return loaded.release();
}
