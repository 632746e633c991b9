/*
 * Builds point bodies, either at once through the free functions or through an operator object
 * that the caller configures and runs. The functions put a ZorTopPointOperatorVq3 on the stack,
 * give it the inputs of one build mode and call Compute with that mode, so nothing is derived from
 * which inputs happen to be set. The loader goes the other way and makes an operator from a
 * stream, for points given by coordinates.
 */
#include "ZorTopPointOperator.h"

#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopPointOperatorVq3.h"
#include "topology/ZorBody.h"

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

// A null wire or origin raises in its setter, before Compute starts.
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

// The result is one body that can hold several points, as the edges of the wire are searched in
// turn.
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
  // For (u, v) outside the limits of both surface and face, Compute returns 1 and the result stays
  // the null it set at its start.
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
  // The base part is read before the record, in the order in which WriteInput writes them.
  ZorLoadedBase base(ioStream);
  ZorTopPointOperatorVq3::Record record;
  if (!base.Factory || !ZorReadRecord(ioStream, record)) {
    ZorQelnull();
    return nullptr;
  }
  if (!record.IsSetXYZ) ZorRaiseNotImplemented("replay of a point that is not given by coordinates");

  // Held by unique_ptr until the end, so an error raised while restoring doesn't leak the
  // operator.
  auto loaded = std::make_unique<ZorTopPointOperatorVq3>(base.Factory, &base.TopData);
  loaded->SetXYZ(record.Coordinates.X, record.Coordinates.Y, record.Coordinates.Z);
  base.Restore(loaded.get());
  loaded->RequireExtensible()->SetNoInputObjects();
  return loaded.release();
}
