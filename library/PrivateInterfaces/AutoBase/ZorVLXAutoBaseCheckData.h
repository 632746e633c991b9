#pragma once

#include <algorithm>

// What a run counts, for a replay to tell whether it does the same work. -1: not counted.
class ZorVLXAutoBaseCheckData {
 public:
  void AddCreatedLinearZone() { Count(_CreatedLinearZones); }
  void AddCreatedHardZone() { Count(_CreatedHardZones); }
  void RemoveCreatedHardZone() { --_CreatedHardZones; }
  void AddFailedLinearZone() { Count(_FailedLinearZones); }
  void AddFailedHardZone() { Count(_FailedHardZones); }
  int GetNumberOfCreatedLinearZones() const { return _CreatedLinearZones; }
  int GetNumberOfCreatedHardZones() const { return _CreatedHardZones; }
  int GetNumberOfFailedLinearZones() const { return _FailedLinearZones; }
  int GetNumberOfFailedHardZones() const { return _FailedHardZones; }

 private:
  static void Count(int& ioCounter) { ioCounter = std::max(ioCounter, 0) + 1; }
  int _CreatedLinearZones = -1, _CreatedHardZones = -1, _FailedLinearZones = -1, _FailedHardZones = -1;
};
