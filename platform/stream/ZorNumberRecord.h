#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "stream/ZorQelStream.h"
#include "system/ZorError.h"
#include "system/ZorExport.h"

// Raises the input error that a record is refused with.
[[noreturn]] ZorPlatformAPI void ZorRefuseRecord(const char* iReason);
// That reason, or what another error says.
ZorPlatformAPI ZorString ZorGetRefusal(const ZorError& iError);

// Integers and reals in the order in which they are put: the compact form of geometry and cells in a record.
struct ZorPlatformAPI ZorNumberWriter {
  void Put(int iValue) { Integers.push_back(iValue); }
  void Put(double iValue) { Reals.push_back(iValue); }
  void PutTag(std::uint32_t iTag) { Integers.push_back(static_cast<std::int32_t>(iTag)); }
  void Write(ZorQelStream& ioStream) const;

  std::vector<std::int32_t> Integers;
  std::vector<double> Reals;
};

// Takes them back. Whatever is missing or out of its range refuses the record.
class ZorPlatformAPI ZorNumberReader {
 public:
  // Coordinates are taken up to the farthest one, whichever way.
  ZorNumberReader(ZorQelStream& ioStream, double iFarthest);
  int TakeInteger(int iLow, int iHigh);
  std::uint32_t TakeTag();
  double TakeReal();  // within the range of the engine's numbers, where squares are finite
  double TakeReal(double iLow, double iHigh);
  double TakeCoordinate() { return TakeReal(-_Farthest, _Farthest); }
  // A number of things that need so many integers and reals each, which must be there.
  int TakeCount(int iLow, std::size_t iIntegersEach, std::size_t iRealsEach);
  void RequireReals(std::size_t iCount) const;  // that many are left
  bool IsAtEnd() const { return _Integer == _Integers.size() && _Real == _Reals.size(); }

 private:
  std::vector<std::int32_t> _Integers;
  std::vector<double> _Reals;
  std::size_t _Integer = 0, _Real = 0;
  double _Farthest;
};
