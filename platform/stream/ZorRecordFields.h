#pragma once

#include <algorithm>

#include "stream/ZorQelStream.h"

// How an operator records its values: a plain struct names each of them once, for writing and reading.
//
//   struct Record { double Length = 0; int Mode = 0; void Fields(ZorRecordFields& ioFields) { ioFields(Length, Mode); } };
//   ZorWriteRecord(ioStream, Record{_Length, _Mode});                       // in WriteInput, after the base's
//   if (!base.Factory || !ZorReadRecord(ioStream, record)) return nullptr;  // in the loader
//
// The type of a value is that of its field: neither it nor the order may change. What comes later needs a new version,
// `static constexpr short Version = 2;` (it is 1 without that line), and `if (ioFields.GetVersion() >= 2) ioFields(Later);`.
class ZorRecordFields {
 public:
  enum Way { Writing, Reading };
  ZorRecordFields(ZorQelStream& ioStream, Way iWay, int iVersion) : _Stream(ioStream), _Way(iWay), _Version(iVersion) {}
  int GetVersion() const { return _Version; }  // of the record

  template <class... Values>
  void operator()(Values&... ioValues) {
    (Pass(ioValues), ...);
  }
  // One field or more for each entry, with their number in front.
  template <class Entry>
  void List(std::vector<Entry>& ioEntries) {
    auto count = static_cast<std::int32_t>(ioEntries.size());
    Pass(count);
    List(ioEntries, count);
  }
  // The same when the number stands elsewhere. A damaged record may tell any: only what is there is read.
  template <class Entry>
  void List(std::vector<Entry>& ioEntries, std::int32_t iCount) {
    if (_Way == Writing) {
      for (Entry& entry : ioEntries) Pass(entry);
      return;
    }
    const std::size_t bytes = _Stream.GetBytes().size();  // a block in place of an entry is not passed over
    const std::size_t most = std::min(static_cast<std::size_t>(std::max(iCount, 0)), bytes);
    ioEntries.clear();
    while (ioEntries.size() < most && !_Stream.IsAtEndOfBlock()) Pass(ioEntries.emplace_back());
  }

 private:
  using Stream = ZorQelStream;
  void Pass(std::int16_t& ioValue) { Pass(ioValue, &Stream::WriteShort, &Stream::ReadShort); }
  void Pass(std::uint16_t& ioValue) { Pass(ioValue, &Stream::WriteUShort, &Stream::ReadUShort); }
  void Pass(std::int32_t& ioValue) { Pass(ioValue, &Stream::WriteLong, &Stream::ReadLong); }
  void Pass(std::uint32_t& ioValue) { Pass(ioValue, &Stream::WriteULong, &Stream::ReadULong); }
  void Pass(bool& ioValue) { Pass(ioValue, &Stream::WriteBoolean, &Stream::ReadBoolean); }
  void Pass(float& ioValue) { Pass(ioValue, &Stream::WriteFloat, &Stream::ReadFloat); }
  void Pass(double& ioValue) { Pass(ioValue, &Stream::WriteDouble, &Stream::ReadDouble); }
  void Pass(ZorMathVector& ioValue) { Pass(ioValue, &Stream::WriteVector, &Stream::ReadVector); }
  void Pass(ZorMathPoint& ioValue) { Pass(ioValue, &Stream::WritePoint, &Stream::ReadPoint); }
  void Pass(ZorMathTransformation& ioValue) { Pass(ioValue, &Stream::WriteTransformation, &Stream::ReadTransformation); }
  void Pass(std::vector<std::int32_t>& ioValue) { Pass(ioValue, &Stream::WriteLongArray, &Stream::ReadLongArray); }
  void Pass(std::vector<double>& ioValue) { Pass(ioValue, &Stream::WriteDoubleArray, &Stream::ReadDoubleArray); }
  void Pass(ZorListPtr<ZorBody>& ioValue) { Pass(ioValue, &Stream::WriteBodyList, &Stream::ReadBodyList); }
  template <class Value, std::size_t Size>
  void Pass(Value (&ioValues)[Size]) {
    for (Value& value : ioValues) Pass(value);
  }
  template <class Part>
  void Pass(Part& ioPart) {
    ioPart.Fields(*this);
  }
  template <class Value, class Write, class Read>
  void Pass(Value& ioValue, Write iWrite, Read iRead) {
    _Way == Writing ? (_Stream.*iWrite)("", ioValue) : (_Stream.*iRead)("", ioValue);
  }

  Stream& _Stream;
  Way _Way;
  int _Version;
};

// The number that a record's block begins with, in the type of its field.
template <class Record>
constexpr auto ZorGetRecordVersion() {
  if constexpr (requires { Record::Version; })
    return Record::Version;
  else
    return std::int16_t{1};
}

// The fields alone, without a block.
template <class Record>
void ZorWriteFields(ZorQelStream& ioStream, Record iRecord) {
  ZorRecordFields(ioStream, ZorRecordFields::Writing, ZorGetRecordVersion<Record>())(iRecord);
}
template <class Record>
void ZorReadFields(ZorQelStream& ioStream, Record& ioRecord, int iVersion = ZorGetRecordVersion<Record>()) {
  ZorRecordFields(ioStream, ZorRecordFields::Reading, iVersion)(ioRecord);
}

// A block with the version and the fields.
template <class Record>
void ZorWriteRecord(ZorQelStream& ioStream, const Record& iRecord) {
  auto version = ZorGetRecordVersion<Record>();
  ioStream.OpenWriteStreamHeader(1);
  ZorRecordFields(ioStream, ZorRecordFields::Writing, version)(version);
  ZorWriteFields(ioStream, iRecord);
  ioStream.CloseWriteStreamHeader();
}

// Answers the version. Above the last known one, that which is written unless told, it answers 0 and reads nothing. What the
// block has no field for keeps its value.
template <class Record>
int ZorReadRecord(ZorQelStream& ioStream, Record& ioRecord, int iLastVersion = ZorGetRecordVersion<Record>()) {
  std::int32_t version = 0;
  ioStream.OpenReadStreamHeader(1);
  ioStream.ReadLong("iVersion", version);
  if (version < 1 || version > iLastVersion) version = 0;
  if (version) ZorReadFields(ioStream, ioRecord, version);
  ioStream.CloseReadStreamHeader();
  return version;
}
