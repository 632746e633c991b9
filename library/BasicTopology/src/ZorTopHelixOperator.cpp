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
  return helix->Run() == 0 ? helix->GetResult() : nullptr;
}

namespace {

// The helix's own block of a record. The flags tell which objects travel with it.
struct HelixRecord {
  short Version = -1, BuildMode = ZorTopHelixOperatorVq3::ConstantPitch;
  std::int32_t AxisOrientation = 1, Sense = 1, TaperOrientation = 1;
  double StartAngle = 0, EndAngle = 0, Pitch = 0, TaperAngle = 0;
  short HasAxis = 0, HasOrigin = 0, HasProfile = 0, HasPlane = 0, HasLaw = 0;

  explicit HelixRecord(ZorQelStream& ioStream) {
    ioStream.OpenReadStreamHeader(1);
    ioStream.ReadShort("iVersion", Version);
    if (Version == 1) {
      ioStream.ReadLong("HelixAxisOrientation", AxisOrientation);
      ioStream.ReadDouble("StartAngle", StartAngle);
      ioStream.ReadDouble("EndAngle", EndAngle);
      ioStream.ReadDouble("Pitch", Pitch);
      ioStream.ReadLong("TrigoOrientation", Sense);
      ioStream.ReadDouble("TaperAngle", TaperAngle);
      ioStream.ReadLong("TaperAngleOrientation", TaperOrientation);
      ioStream.ReadShort("BuildMode", BuildMode);
      ioStream.ReadShort("HelixAxisBodyNotNull", HasAxis);
      ioStream.ReadShort("HelixOriginBodyNotNull", HasOrigin);
      if (BuildMode == ZorTopHelixOperatorVq3::ProfileOrLaw) {
        ioStream.ReadShort("ProfBodyNotNull", HasProfile);
        ioStream.ReadShort("ProfPlaneBodyNotNull", HasPlane);
        ioStream.ReadShort("ProfPitchCompositeLawNotNull", HasLaw);
      }
    }
    ioStream.CloseReadStreamHeader();
  }
};

// The next input, when there is one of that kind.
template <class T>
T* Take(const ZorListPtrZorIQelObject& iInputs, short iIsThere, int& ioPosition) {
  T* const object = iIsThere ? dynamic_cast<T*>(iInputs.GetOrNull(ioPosition)) : nullptr;
  if (object) ioPosition++;
  return object;
}

}  // namespace

ZorTopHelixOperator* ZorLoadTopHelixOperator(ZorQelStream& ioStream) {
  ZorLoadedCurve base(ioStream);
  const HelixRecord record(ioStream);
  if (!base.Factory || record.Version != 1) {
    ZorQelnull();
    return nullptr;
  }
  int position = 1;
  ZorBody* const axis = Take<ZorBody>(base.Second, record.HasAxis, position);
  ZorBody* const origin = Take<ZorBody>(base.Second, record.HasOrigin, position);
  ZorBody* const profile = Take<ZorBody>(base.Second, record.HasProfile, position);
  ZorBody* const plane = Take<ZorBody>(base.Second, record.HasPlane, position);
  ZorLaw* const law = Take<ZorLaw>(base.Second, record.HasLaw, position);

  std::unique_ptr<ZorTopHelixOperator> helix(ZorCreateTopHelixOperator(base.Factory, &base.TopData, axis, record.AxisOrientation,
                                                                       origin, record.StartAngle, record.EndAngle, record.Pitch,
                                                                       record.Sense));
  helix->SetTaperAngle(record.TaperAngle);
  helix->SetTaperAngleOrientation(record.TaperOrientation);
  if (profile || plane) helix->SetProfile(profile, plane);
  if (law) helix->SetPitchLaw(law);
  base.Restore(helix.get());
  return helix.release();
}
