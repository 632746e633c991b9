#include "AutoBase/ZorVLXAutoBaseCheckData.h"

#include "Registration/ZorBrindleLoad.h"
#include "geometry/ZorGeoFactory.h"
#include "stream/ZorQelOutput.h"
#include "stream/ZorQelStream.h"
#include "system/ZorError.h"

using CheckData = ZorVLXAutoBaseCheckData;

const CheckData::RecordedCounter CheckData::RecordedCounters[] = {{&CheckData::_EdgesFilletedByManualBackup, 1},
                                                                  {&CheckData::_Sewings, 1},
                                                                  {&CheckData::_Spheres, 2},
                                                                  {&CheckData::_MultiCvCorners, 3},
                                                                  {&CheckData::_ProgressCheckSum, 4},
                                                                  {&CheckData::_RemainingConicalFaces, 5},
                                                                  {&CheckData::_CreatedLinearZones, 6},
                                                                  {&CheckData::_CreatedHardZones, 6},
                                                                  {&CheckData::_FailedLinearZones, 6},
                                                                  {&CheckData::_FailedHardZones, 6},
                                                                  {&CheckData::_SuccessfulMetaOperations, 7}};

CheckData::~ZorVLXAutoBaseCheckData() = default;

ZorQelAttribute* ZorCreateAutoBaseCheckData() { return new CheckData; }

const ZorQelAttrId& CheckData::GetId() { return ZorAttributeId.ZorVLXAutoBaseCheckData; }

static ZorQelAttributeDef definition;
ZorQelAttributeDef& CheckData::GetAttributeDef() const { return definition; }

short CheckData::ZorQelAttrIdSecureInit() {
  ZorQelAttrId id;
  return id.SecureInit("ZorVLXAutoBaseCheckData", "NoAppDef", ZorQelStreamAttribute::_UAID, 1, ZorCreateAutoBaseCheckData, 0,
                       definition);
}

void CheckData::Stream(ZorQelStream& ioStream) {
  ioStream.WriteULong("", CurrentVersion);
  for (const RecordedCounter& counter : RecordedCounters) ioStream.WriteLong("", this->*counter.Value);
}

void CheckData::UnStream(ZorQelStream& ioStream) {
  ioStream.ReadULong("", _Version);
  for (const RecordedCounter& counter : RecordedCounters)
    if (counter.Since <= std::max(_Version, 1u)) ioStream.ReadLong("", this->*counter.Value);
}

void CheckData::SetCheckPreview(const ZorListPtrZorAutoBaseScan& iScans) {
  _ChecksPreview = true;
  for (const ZorAutoBaseScan* const scan : iScans) _Preview.push_back(scan ? scan->Clone() : nullptr);
}

void CheckData::AddToOtherCheckData(CheckData& ioOther) const {
  const auto add = [&](Counter counter) {
    if (this->*counter > 0) Count(ioOther.*counter, this->*counter);
  };
  for (const RecordedCounter& counter : RecordedCounters) add(counter.Value);
  add(&CheckData::_SuccessfulSewings);
}

void CheckData::Dump(ZorQelOutput& ioOutput) const {
  const auto write = [&](const char* name, int value) { ioOutput << name << " = " << value << "\n"; };
  const auto writeCounted = [&](const char* name, int value, int uncounted) {
    if (value != uncounted) write(name, value);
  };
  ioOutput << "ATTRIBUT DE CHECK AUTOFILLET / AUTODRAFT\n";
  ioOutput << "Version = " << _Version << "\n";
  write("CheckPreview", _ChecksPreview);
  writeCounted("NumberOfEdgesFilletedByManualBackup", _EdgesFilletedByManualBackup, 0);
  write("NumberOfSewings", _Sewings);
  write("NumberOfSuccessfulSewings", _SuccessfulSewings);
  write("NumbersOfSuccsessfulSewingZones", _SewnZones);
  write("NumbersOfZonesToSew", _ZonesToSew - std::max(_FailedLinearZones, 0) - std::max(_FailedHardZones, 0));
  writeCounted("NumberOfSuccessfullyBuiltSpheres", _Spheres, -1);
  writeCounted("NumberOfSuccessfullyBuiltMultiCvCorners", _MultiCvCorners, -1);
  writeCounted("ProgressBarCheckSum", _ProgressCheckSum, -1);
  writeCounted("NumberOfCreatedLinearZones", _CreatedLinearZones, -1);
  writeCounted("NumberOfFailedLinearZones", _FailedLinearZones, -1);
  writeCounted("NumberOfCreatedHardZones", _CreatedHardZones, -1);
  writeCounted("NumberOfFailedHardZones", _FailedHardZones, -1);
  writeCounted("NumberOfRemainingConicalFaces", _RemainingConicalFaces, 0);
  writeCounted("NumberOfSuccessfulMetaOperations", _SuccessfulMetaOperations, 0);
}

std::optional<bool> CheckData::IsSamePreview(const CheckData& iResult, double iTolerance) const {
  ZorQelOutput& out = ZorQelOutput::GetOut();
  if (!iResult._ChecksPreview) {
    out << "Preview not recorded in result\n";
    return false;
  }
  if (iResult._Preview.size() != _Preview.size()) {
    out << "CheckVLXAutoBase ##### Preview mapping mismatch (Not same number of scans\n";
    return false;
  }
  for (std::size_t scan = 0; scan < _Preview.size(); ++scan) {
    if (!_Preview[scan]) {
      ZorQelnull();
      return {};
    }
    if (!_Preview[scan]->IsEqualTo(iResult._Preview[scan].get(), iTolerance)) {
      out << "CheckVLXAutoBase ##### Preview mapping mismatch\n";
      return false;
    }
  }
  out << "CheckVLXAutoBase ##### Preview mapping successful\n";
  return true;
}

bool CheckData::CheckResultCheckData(const CheckData& iResult, const ZorGeoFactory* iFactory) const {
  static const bool checksProgress = ZorMathDebug::_integerGetEnv("ZorCheckProgressBar") == 1;
  static const int conicalTolerance = ZorMathDebug::_integerGetEnv("ZorAutoDraftConicalFacesTolerance");
  static const bool isAlwaysGood = ZorMathDebug::_integerGetEnv("ZorAutoBaseNoCheckDataValidate") != 0;

  ZorQelOutput& out = ZorQelOutput::GetOut();
  out << "\n########## ZorVLXAutoBaseCheckData::CheckResultCheckData ###########\n";
  bool isGood = true;
  if (_ChecksPreview && iFactory) {
    const std::optional<bool> isSame = IsSamePreview(iResult, iFactory->GetResolution());
    if (!isSame) return false;
    isGood = *isSame;
  }

  const auto tell = [&](const char* what, Counter counter) {
    out << "CheckVLXAutoBase ##### " << what << " (" << iResult.*counter << "/" << this->*counter << " awaited)\n";
  };
  const auto check = [&](const char* what, Counter counter, bool isAccepted) {
    if (this->*counter < 0 || isAccepted) return;
    tell(what, counter);
    isGood = false;
  };
  const auto isSame = [&](Counter counter) { return iResult.*counter == this->*counter; };
  // Nothing failed and nothing counted are the same.
  const auto failedAlike = [&](Counter counter) { return isSame(counter) || (iResult.*counter == -1 && this->*counter == 0); };
  check("not same number of edges filleted by backup", &CheckData::_EdgesFilletedByManualBackup,
        isSame(&CheckData::_EdgesFilletedByManualBackup));
  // Fewer sewings than before are as good.
  check("not same number of TrimSew called", &CheckData::_Sewings, iResult._Sewings >= 0 && iResult._Sewings <= _Sewings);
  check("not same number of successfully called spheres", &CheckData::_Spheres, isSame(&CheckData::_Spheres));
  check("not same number of successfully called MultiCvCorners", &CheckData::_MultiCvCorners,
        isSame(&CheckData::_MultiCvCorners));
  check("Invalid progressbar shecksum", &CheckData::_ProgressCheckSum, !checksProgress || isSame(&CheckData::_ProgressCheckSum));
  if (!isSame(&CheckData::_RemainingConicalFaces)) {
    tell("not same number of remaining conical faces", &CheckData::_RemainingConicalFaces);
    if (conicalTolerance != 0) out << "ZorAutoDraftConicalFacesTolerance = " << conicalTolerance << "\n";
    if (std::abs(iResult._RemainingConicalFaces - _RemainingConicalFaces) > conicalTolerance) isGood = false;
  }
  check("not same number of created linear zones", &CheckData::_CreatedLinearZones, isSame(&CheckData::_CreatedLinearZones));
  check("not same number of created hard zones", &CheckData::_CreatedHardZones, isSame(&CheckData::_CreatedHardZones));
  check("not same number of failed linear zones", &CheckData::_FailedLinearZones, failedAlike(&CheckData::_FailedLinearZones));
  check("not same number of failed hard zones", &CheckData::_FailedHardZones, failedAlike(&CheckData::_FailedHardZones));
  check("not same number of sucessful meta operations", &CheckData::_SuccessfulMetaOperations,
        isSame(&CheckData::_SuccessfulMetaOperations));

  if (isAlwaysGood && !isGood)
    out << "CheckVLXAutoBase ##### Check is KO but forced to OK because ZorAutoBaseNoCheckDataValidate has been set\n";
  out << "\n########## END OF ZorVLXAutoBaseCheckData::CheckResultCheckData ###########\n";
  return isGood || isAlwaysGood;
}
