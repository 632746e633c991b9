#include "stream/ZorQelStream.h"

#include <bit>
#include <cstring>
#include <limits>
#include <utility>

// The bytes of a record. A field is the letter of its type and its value; arrays and texts have the number of their entries (32
// bits) in front; a block is its letter, its kind (8 bits), the size of its contents (64 bits) and the contents.
static_assert(std::endian::native == std::endian::little, "records hold little-endian numbers");

static constexpr char blockType = '{', shortType = 's', unsignedShortType = 'S', longType = 'l', unsignedLongType = 'L',
                      booleanType = 'b', floatType = 'f', doubleType = 'd', vectorType = 'v', pointType = 'p',
                      transformationType = 't', longArrayType = 'I', doubleArrayType = 'D', textType = 'T';

// The size of a field's value, or of one entry of an array; 0 for an unknown letter.
static std::size_t GetEntrySize(char iType) {
  switch (iType) {
    case booleanType:
    case textType:
      return 1;
    case shortType:
    case unsignedShortType:
      return 2;
    case longType:
    case unsignedLongType:
    case floatType:
    case longArrayType:
      return 4;
    case doubleType:
    case doubleArrayType:
      return 8;
    case vectorType:
    case pointType:
      return 24;
    case transformationType:
      return 96;
    default:
      return 0;
  }
}
static bool IsArray(char iType) { return iType == longArrayType || iType == doubleArrayType || iType == textType; }

ZorQelStream::ZorQelStream(ZorGeoFactory* iFactory) : _Factory(iFactory) {}
ZorQelStream::ZorQelStream(std::span<const std::byte> iBytes, ZorGeoFactory* iFactory)
    : _Bytes(iBytes.begin(), iBytes.end()), _Factory(iFactory) {}

void ZorQelStream::WriteBytes(const void* iBytes, std::size_t iSize) {
  const auto* const bytes = static_cast<const std::byte*>(iBytes);
  _Bytes.insert(_Bytes.end(), bytes, bytes + iSize);
}

void ZorQelStream::OpenWriteStreamHeader(int iKind) {
  const char head[] = {blockType, static_cast<char>(iKind)};
  WriteBytes(head, sizeof head);
  _Blocks.push_back(_Bytes.size());
  const std::uint64_t size = 0;
  WriteBytes(&size, sizeof size);
}

void ZorQelStream::CloseWriteStreamHeader() {
  if (_Blocks.empty()) return;
  const std::uint64_t size = _Bytes.size() - _Blocks.back() - sizeof size;
  std::memcpy(&_Bytes[_Blocks.back()], &size, sizeof size);
  _Blocks.pop_back();
}

void ZorQelStream::Append(const ZorQelStream& iOther) {
  WriteBytes(iOther._Bytes.data(), iOther._Bytes.size());
  _NamedBodies.Append(iOther._NamedBodies);
  _NamedBodies.RemoveDuplicates();
}

// What stands at the position, without moving. False at the end of the block; what does not fit there ends the block too.
bool ZorQelStream::FindItem(Item& oItem) {
  const std::size_t end = GetEndOfBlock();
  if (_Position >= end) return false;
  oItem.Type = static_cast<char>(_Bytes[_Position]);
  oItem.Start = _Position + 1;
  const std::size_t left = end - oItem.Start;
  const auto readCount = [&](std::size_t iOffset, auto& oCount) {
    if (left < iOffset + sizeof oCount) return false;
    std::memcpy(&oCount, &_Bytes[oItem.Start + iOffset], sizeof oCount);
    oItem.Start += iOffset + sizeof oCount;
    return true;
  };
  bool fits = false;
  if (oItem.Type == blockType) {
    std::uint64_t size = 0;
    fits = readCount(1, size) && size <= end - oItem.Start;
    oItem.Size = size;
  } else if (IsArray(oItem.Type)) {
    std::uint32_t count = 0;
    fits = readCount(0, count) && count <= (end - oItem.Start) / GetEntrySize(oItem.Type);
    oItem.Size = count * GetEntrySize(oItem.Type);
  } else {
    oItem.Size = GetEntrySize(oItem.Type);
    fits = oItem.Size > 0 && oItem.Size <= left;
  }
  if (fits) return true;
  _IsDamaged = true;
  _Position = end;
  return false;
}

void ZorQelStream::OpenReadStreamHeader(int) {
  for (;;) {
    for (Item item; FindItem(item);) {
      _Position = item.Start;
      if (item.Type == blockType) {
        _Blocks.push_back(item.Start + item.Size);
        return;
      }
      _Position += item.Size;
    }
    if (_Blocks.empty()) break;
    CloseReadStreamHeader();
  }
  _Blocks.push_back(_Bytes.size());  // an empty one: its fields keep their presets
}

void ZorQelStream::CloseReadStreamHeader() {
  if (_Blocks.empty()) return;
  _Position = _Blocks.back();
  _Blocks.pop_back();
}

int ZorQelStream::IsAtEndOfBlock() const { return _Position >= GetEndOfBlock(); }

// Moves past the next field. A block that stands there instead stays for whoever opens it.
bool ZorQelStream::ReadField(char iType, Item& oItem) {
  if (!FindItem(oItem) || oItem.Type == blockType) return false;
  _Position = oItem.Start + oItem.Size;
  if (oItem.Type == iType) return true;
  _IsDamaged = true;
  return false;
}

template <class T>
void ZorQelStream::Write(char iType, const T& iValue) {
  static_assert(std::is_trivially_copyable_v<T>);
  WriteBytes(&iType, 1);
  WriteBytes(&iValue, sizeof iValue);
}

// T has the size of the type's entries.
template <class T>
void ZorQelStream::Read(char iType, T& ioValue) {
  Item item;
  if (ReadField(iType, item)) std::memcpy(static_cast<void*>(&ioValue), &_Bytes[item.Start], sizeof ioValue);
}

template <class T>
void ZorQelStream::ReadInteger(T& ioValue) {
  Item item;
  if (!FindItem(item) || item.Type == blockType) return;
  _Position = item.Start + item.Size;
  const auto take = [&]<class Recorded>(Recorded recorded) {
    std::memcpy(&recorded, &_Bytes[item.Start], sizeof recorded);
    if (std::in_range<T>(recorded))
      ioValue = static_cast<T>(recorded);
    else
      _IsDamaged = true;
  };
  switch (item.Type) {
    case shortType:
      return take(std::int16_t());
    case unsignedShortType:
      return take(std::uint16_t());
    case longType:
      return take(std::int32_t());
    case unsignedLongType:
      return take(std::uint32_t());
    default:
      _IsDamaged = true;
  }
}

template <class T>
void ZorQelStream::WriteArray(char iType, std::span<const T> iValues) {
  if (iValues.size() > std::numeric_limits<std::uint32_t>::max()) ZorFatalError("array too long for a record");
  Write(iType, static_cast<std::uint32_t>(iValues.size()));
  WriteBytes(iValues.data(), iValues.size_bytes());
}

template <class T>
bool ZorQelStream::ReadArray(char iType, std::vector<T>& ioValues) {
  Item item;
  if (!ReadField(iType, item)) return false;
  ioValues.resize(item.Size / sizeof(T));
  if (item.Size > 0) std::memcpy(ioValues.data(), &_Bytes[item.Start], item.Size);
  return true;
}
bool ZorQelStream::ReadTags(std::vector<std::int32_t>& oTags) { return ReadArray(longArrayType, oTags); }

void ZorQelStream::WriteShort(const char*, std::int16_t iValue) { Write(shortType, iValue); }
void ZorQelStream::ReadShort(const char*, std::int16_t& ioValue) { ReadInteger(ioValue); }
void ZorQelStream::WriteUShort(const char*, std::uint16_t iValue) { Write(unsignedShortType, iValue); }
void ZorQelStream::ReadUShort(const char*, std::uint16_t& ioValue) { ReadInteger(ioValue); }
void ZorQelStream::WriteLong(const char*, std::int32_t iValue) { Write(longType, iValue); }
void ZorQelStream::ReadLong(const char*, std::int32_t& ioValue) { ReadInteger(ioValue); }
void ZorQelStream::WriteULong(const char*, std::uint32_t iValue) { Write(unsignedLongType, iValue); }
void ZorQelStream::ReadULong(const char*, std::uint32_t& ioValue) { ReadInteger(ioValue); }
void ZorQelStream::WriteFloat(const char*, float iValue) { Write(floatType, iValue); }
void ZorQelStream::ReadFloat(const char*, float& ioValue) { Read(floatType, ioValue); }
void ZorQelStream::WriteDouble(const char*, double iValue) { Write(doubleType, iValue); }
void ZorQelStream::ReadDouble(const char*, double& ioValue) { Read(doubleType, ioValue); }

void ZorQelStream::WriteBoolean(const char*, bool iValue) { Write(booleanType, static_cast<std::uint8_t>(iValue)); }
void ZorQelStream::ReadBoolean(const char*, bool& ioValue) {
  std::uint8_t value = ioValue;  // any byte may stand there, a bool may not hold it
  Read(booleanType, value);
  ioValue = value != 0;
}

void ZorQelStream::WriteVector(const char*, const ZorMathVector& iValue) { Write(vectorType, iValue); }
void ZorQelStream::ReadVector(const char*, ZorMathVector& ioValue) { Read(vectorType, ioValue); }
void ZorQelStream::WritePoint(const char*, const ZorMathPoint& iValue) { Write(pointType, iValue); }
void ZorQelStream::ReadPoint(const char*, ZorMathPoint& ioValue) { Read(pointType, ioValue); }
void ZorQelStream::WriteTransformation(const char*, const ZorMathTransformation& iValue) { Write(transformationType, iValue); }
void ZorQelStream::ReadTransformation(const char*, ZorMathTransformation& ioValue) { Read(transformationType, ioValue); }

void ZorQelStream::WriteLongArray(const char*, std::span<const std::int32_t> iValues) { WriteArray(longArrayType, iValues); }
void ZorQelStream::ReadLongArray(const char*, std::vector<std::int32_t>& ioValues) { ReadArray(longArrayType, ioValues); }
void ZorQelStream::WriteDoubleArray(const char*, std::span<const double> iValues) { WriteArray(doubleArrayType, iValues); }
void ZorQelStream::ReadDoubleArray(const char*, std::vector<double>& ioValues) { ReadArray(doubleArrayType, ioValues); }

void ZorQelStream::WriteText(const char*, const char* iText) {
  WriteArray(textType, std::span<const char>(iText, iText ? std::strlen(iText) : 0));
}
void ZorQelStream::ReadText(const char*, ZorString& ioText) {
  Item item;
  if (ReadField(textType, item)) ioText = std::string(reinterpret_cast<const char*>(_Bytes.data() + item.Start), item.Size);
}
