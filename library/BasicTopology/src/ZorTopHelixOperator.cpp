/*
 * Creates helix operators, either for the caller to run, run at once for just the body, or rebuilt
 * from a stream. Creation passes through one function that packs the angles, pitch and
 * orientations into a shape. The loader reads a record, picks the inputs it announces from one
 * list and then applies taper, profile and law through the setters.
 */
#include "ZorTopHelixOperator.h"

#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopHelixOperatorVq3.h"

ZorTopHelixOperator::ZorTopHelixOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopCurveOperator(iFactory, iTopData) {}
ZorTopHelixOperator::ZorTopHelixOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal)
    : ZorTopCurveOperator(iFactory, iJournal) {}
ZorTopHelixOperator::~ZorTopHelixOperator() = default;

ZorTopHelixOperator* ZorCreateTopHelixOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iAxis,
                                               int iAxisOrientation, ZorBody* iOrigin, double iStartAngle, double iEndAngle,
                                               double iPitch, int iTrigoOrientation) {
  return new ZorTopHelixOperatorVq3(iFactory, iTopData, iAxis, iOrigin,
                                    {.AxisOrientation = iAxisOrientation,
                                     .StartAngle = iStartAngle,
                                     .EndAngle = iEndAngle,
                                     .Pitch = iPitch,
                                     .Sense = iTrigoOrientation});
}

ZorBody* ZorCreateTopHelix(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iAxis, int iAxisOrientation, ZorBody* iOrigin,
                           double iStartAngle, double iEndAngle, double iPitch, int iTrigoOrientation) {
  const std::unique_ptr<ZorTopHelixOperator> helix(ZorCreateTopHelixOperator(iFactory, iTopData, iAxis, iAxisOrientation, iOrigin,
                                                                             iStartAngle, iEndAngle, iPitch, iTrigoOrientation));
  // The operator is gone after this line; the caller gets just the body, or null when the run
  // returned anything but 0.
  return helix->Run() == 0 ? helix->GetResult() : nullptr;
}

// The next input, when there is one of that kind.
template <class T>
static T* Take(const ZorListPtrZorIQelObject& iInputs, short iIsThere, int& ioPosition) {
  // The position moves on only when an object was taken, so absent inputs leave no gap: with axis,
  // origin and law recorded, the law is found at 3.
  T* const object = iIsThere ? dynamic_cast<T*>(iInputs.GetOrNull(ioPosition)) : nullptr;
  if (object) ioPosition++;
  return object;
}

ZorTopHelixOperator* ZorLoadTopHelixOperator(ZorQelStream& ioStream) {
  ZorLoadedCurve base(ioStream);
  ZorTopHelixOperatorVq3::Record record;
  if (!base.Factory || !ZorReadRecord(ioStream, record)) {
    ZorQelnull();
    return nullptr;
  }
  int position = 1;
  // These calls depend on each other through the position and must keep the order in which the
  // operator declares its inputs.
  ZorBody* const axis = Take<ZorBody>(base.Second, record.HasAxis, position);
  ZorBody* const origin = Take<ZorBody>(base.Second, record.HasOrigin, position);
  ZorBody* const profile = Take<ZorBody>(base.Second, record.HasProfile, position);
  ZorBody* const plane = Take<ZorBody>(base.Second, record.HasPlane, position);
  ZorLaw* const law = Take<ZorLaw>(base.Second, record.HasLaw, position);

  const ZorHelixShape& shape = record.Shape;
  std::unique_ptr<ZorTopHelixOperator> helix(ZorCreateTopHelixOperator(base.Factory, &base.TopData, axis, shape.AxisOrientation,
                                                                       origin, shape.StartAngle, shape.EndAngle, shape.Pitch,
                                                                       shape.Sense));
  helix->SetTaperAngle(shape.TaperAngle);
  helix->SetTaperAngleOrientation(shape.TaperOrientation);
  // The setters also switch the operator away from constant pitch, so they are called only for
  // inputs that were there.
  if (profile || plane) helix->SetProfile(profile, plane);
  if (law) helix->SetPitchLaw(law);
  base.Restore(helix.get());
  return helix.release();
}
