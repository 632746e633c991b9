/*
 * Keeps a set of counters and copies of preview scans as a streamable attribute, so that two runs
 * can be compared number by number. While a run goes on, the Add and Report methods raise counters
 * through one shared helper, and the setters overwrite them with totals found elsewhere. Records
 * of parts of a run can then be added to that of the whole, and the expected record is asked to
 * check the resulting one. Counters that start at -1 keep "nobody counted" apart from "counted,
 * and found none", so a setter given 0 says more than no call at all.
 */
#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "ZorAutoBaseScan.h"
#include "geometry/ZorQelAttribute.h"
#include "system/ZorList.h"

class ZorGeoFactory;

// What a run counts, saved with its result, for a replay to tell whether it does the same work. -1: not counted.
class ZorBrindleTested ZorVLXAutoBaseCheckData : public ZorQelStreamAttribute {
 public:
  ~ZorVLXAutoBaseCheckData() override;
  const ZorQelAttrId& GetQelAttrId() const override { return GetId(); }
  void Dump(ZorQelOutput& ioOutput) const override;
  ZorQelAttributeDef& GetAttributeDef() const override;
  void Stream(ZorQelStream& ioStream) override;
  void UnStream(ZorQelStream& ioStream) override;  // records of any version

  static const ZorQelAttrId& GetId();
  static short ZorQelAttrIdSecureInit();  // 1 when the class is registered already

  void SetNumberOfEdgesFilletedByManualBackup(int iCount) { _EdgesFilletedByManualBackup = iCount; }
  int GetNumberOfEdgesFilletedByManualBackup() const { return _EdgesFilletedByManualBackup; }
  // All attempts come first and the successful ones second, the other way round from
  // SetNumberOfSewedZones; both are plain ints, so the compiler won't notice a swap.
  void SetNumberOfSewings(int iAll, int iSuccessful) {
    _Sewings = iAll;
    _SuccessfulSewings = iSuccessful;
  }
  int GetNumberOfSewings() const { return _Sewings; }
  int GetNumberOfSuccessfulSewings() const { return _SuccessfulSewings; }
  void SetNumberOfSewedZones(int iSewn, int iToSew) {
    _SewnZones = iSewn;
    _ZonesToSew = iToSew;
  }
  int GetNumberOfSewedZones() const { return _SewnZones; }
  int GetNumberOfZonesToSew() const { return _ZonesToSew; }
  void AddSuccessfullyBuiltSphere() { Count(_Spheres); }
  void SetNumberOfSuccessfullyBuiltSpheres(int iCount) { _Spheres = iCount; }
  int GetNumberOfSuccessfullyBuiltSpheres() const { return _Spheres; }
  void AddSuccessfullyBuiltMultiCvCorner() { Count(_MultiCvCorners); }
  void SetNumberOfSuccessfullyBuiltMultiCvCorners(int iCount) { _MultiCvCorners = iCount; }
  int GetNumberOfSuccessfullyBuiltMultiCvCorners() const { return _MultiCvCorners; }
  // Adds up the values of the states, not how many there were: 10 and then 20 give 30, in either
  // order. A first state of 0 still turns -1 into 0.
  void ReportNewProgressBarState(int iState) { Count(_ProgressCheckSum, iState); }
  void SetProgressBarCheckSum(int iSum) { _ProgressCheckSum = iSum; }
  int GetProgressBarCheckSum() const { return _ProgressCheckSum; }
  void SetNumberOfRemainingConicalFaces(int iCount) { _RemainingConicalFaces = iCount; }
  int GetNumberOfRemainingConicalFaces() const { return _RemainingConicalFaces; }
  void AddCreatedLinearZone() { Count(_CreatedLinearZones); }
  void SetNumberOfCreatedLinearZones(int iCount) { _CreatedLinearZones = iCount; }
  int GetNumberOfCreatedLinearZones() const { return _CreatedLinearZones; }
  void AddCreatedHardZone() { Count(_CreatedHardZones); }
  // Takes back one that was added before. It lowers the counter directly, without the lift from -1
  // that Count gives, so it must follow an addition: 1 becomes 0, which still reads as counted.
  void RemoveCreatedHardZone() { --_CreatedHardZones; }
  void SetNumberOfCreatedHardZones(int iCount) { _CreatedHardZones = iCount; }
  int GetNumberOfCreatedHardZones() const { return _CreatedHardZones; }
  void AddFailedLinearZone() { Count(_FailedLinearZones); }
  void SetNumberOfFailedLinearZones(int iCount) { _FailedLinearZones = iCount; }
  int GetNumberOfFailedLinearZones() const { return _FailedLinearZones; }
  void AddFailedHardZone() { Count(_FailedHardZones); }
  void SetNumberOfFailedHardZones(int iCount) { _FailedHardZones = iCount; }
  int GetNumberOfFailedHardZones() const { return _FailedHardZones; }
  void AddSuccessfulMetaOperation() { Count(_SuccessfulMetaOperations); }
  void SetNumberOfSuccessfulMetaOperations(int iCount) { _SuccessfulMetaOperations = iCount; }
  int GetNumberOfSuccessfulMetaOperations() const { return _SuccessfulMetaOperations; }

  void SetCheckPreview(const ZorListPtrZorAutoBaseScan& iScans);  // adds copies
  // Adds what was counted here there: of a part of a run to the whole.
  void AddToOtherCheckData(ZorVLXAutoBaseCheckData& ioOther) const;
  // Asked of what is expected; writes every difference to the standard output. Scans are compared when there is a factory.
  bool CheckResultCheckData(const ZorVLXAutoBaseCheckData& iResult, const ZorGeoFactory* iFactory) const;
  ZorVLXAutoBaseCheckData* GetAsVLXAutoBaseCheckData() { return this; }

 private:
  using Counter = int ZorVLXAutoBaseCheckData::*;
  struct RecordedCounter {
    Counter Value;
    unsigned Since;  // the version that brought it
  };
  static const RecordedCounter RecordedCounters[];
  static constexpr unsigned CurrentVersion = 7;
  // Lifts -1 to 0 before it adds, or the first event would be lost: -1 becomes 1, not 0, and 1
  // then becomes 2.
  static void Count(int& ioCounter, int iMore = 1) { ioCounter = std::max(ioCounter, 0) + iMore; }
  // Has three outcomes: test for a value first, since an optional that holds false is itself true
  // in a condition.
  std::optional<bool> IsSamePreview(const ZorVLXAutoBaseCheckData& iResult, double iTolerance) const;  // none: a scan is missing

  unsigned _Version = CurrentVersion;  // of the record that was read
  bool _ChecksPreview = false;
  // Owned here and freed with the record; as the pointers are unique, the record can't be copied
  // member by member.
  std::vector<std::unique_ptr<ZorAutoBaseScan>> _Preview;
  // Starts at 0 like _RemainingConicalFaces, so for these two an unset counter can't be told from
  // a count of none.
  int _EdgesFilletedByManualBackup = 0;
  int _Sewings = -1, _SuccessfulSewings = -1;
  int _Spheres = -1, _MultiCvCorners = -1;
  int _ProgressCheckSum = -1;
  int _RemainingConicalFaces = 0;
  int _CreatedLinearZones = -1, _CreatedHardZones = -1, _FailedLinearZones = -1, _FailedHardZones = -1;
  int _SuccessfulMetaOperations = -1;
  int _SewnZones = -1, _ZonesToSew = -1;
};
