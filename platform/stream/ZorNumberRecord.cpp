#include "stream/ZorNumberRecord.h"

#include <cstring>
#include <limits>

static constexpr char refusalKey[] = "QelRecordRefused";

void ZorRefuseRecord(const char* iReason) { ZorRaise<ZorQelInputError>(ZorNamedError{0, refusalKey, "ZorMathStream"}, iReason); }

ZorString ZorGetRefusal(const ZorError& iError) {
  return std::strcmp(iError.GetMsgId(), refusalKey) == 0 ? ZorString(iError.GetParameter(1)) : iError.GetMessage();
}

void ZorNumberWriter::Write(ZorQelStream& ioStream) const {
  ioStream.WriteLongArray("Integers", Integers);
  ioStream.WriteDoubleArray("Reals", Reals);
}

ZorNumberReader::ZorNumberReader(ZorQelStream& ioStream, double iFarthest) : _Farthest(iFarthest) {
  ioStream.ReadLongArray("Integers", _Integers);
  ioStream.ReadDoubleArray("Reals", _Reals);
}

int ZorNumberReader::TakeInteger(int iLow, int iHigh) {
  if (_Integer == _Integers.size()) ZorRefuseRecord("integer missing");
  const int value = _Integers[_Integer++];
  if (value < iLow || value > iHigh) ZorRefuseRecord("integer out of range");
  return value;
}

std::uint32_t ZorNumberReader::TakeTag() {
  return static_cast<std::uint32_t>(
      TakeInteger(std::numeric_limits<std::int32_t>::min(), std::numeric_limits<std::int32_t>::max()));
}

double ZorNumberReader::TakeReal() {
  static constexpr double largest = 2.1e100;  // the engine's infinite is 2e100
  return TakeReal(-largest, largest);
}

double ZorNumberReader::TakeReal(double iLow, double iHigh) {
  if (_Real == _Reals.size()) ZorRefuseRecord("real number missing");
  const double value = _Reals[_Real++];
  if (!(value >= iLow && value <= iHigh)) ZorRefuseRecord("real number out of range");
  return value;
}

int ZorNumberReader::TakeCount(int iLow, std::size_t iIntegersEach, std::size_t iRealsEach) {
  const int count = TakeInteger(iLow, std::numeric_limits<std::int32_t>::max());
  if (static_cast<std::size_t>(count) * iIntegersEach > _Integers.size() - _Integer) ZorRefuseRecord("count too high");
  RequireReals(static_cast<std::size_t>(count) * iRealsEach);
  return count;
}

void ZorNumberReader::RequireReals(std::size_t iCount) const {
  if (iCount > _Reals.size() - _Real) ZorRefuseRecord("count too high");
}
