#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <unordered_set>
#include <vector>

#include "math/ZorMathPoint.h"
#include "math/ZorMathTransformation.h"
#include "math/ZorMathVector.h"
#include "system/ZorBaseUnknown.h"
#include "system/ZorExport.h"
#include "system/ZorList.h"
#include "system/ZorString.h"

class ZorBody;
class ZorExtQelReplay;
class ZorGeoFactory;

class ZorPlatformAPI ZorQelStreamImpl {
 public:
  ZorExtQelReplay* GetAssociatedQelReplay() const { return _Replay; }
  void SetAssociatedQelReplay(ZorExtQelReplay* iReplay) { _Replay = iReplay; }

 private:
  ZorExtQelReplay* _Replay = nullptr;
};

// A replay record: nested blocks of typed fields, written and read in one order. Labels only name a field.
// A read past the end of its block, or of a field of another type, leaves the caller's value; integers of all widths are one type
// as long as the value fits. Closing a block skips what was not read. Bytes may come from anywhere: every count is checked
// against what is left.
class ZorPlatformAPI ZorQelStream {
 public:
  explicit ZorQelStream(ZorGeoFactory* iFactory = nullptr);                  // to write
  ZorQelStream(std::span<const std::byte> iBytes, ZorGeoFactory* iFactory);  // to read; the bytes are copied
  ZorQelStream(const ZorQelStream&) = delete;
  ZorQelStream& operator=(const ZorQelStream&) = delete;
  std::span<const std::byte> GetBytes() const { return _Bytes; }

  void OpenWriteStreamHeader(int iKind);
  void CloseWriteStreamHeader();
  // Passes over unread fields. When the open block holds no further one, it was left open by a reader that refused it: the block
  // after it is opened in its place.
  void OpenReadStreamHeader(int iKind);
  void CloseReadStreamHeader();
  int IsAtEndOfBlock() const;
  int IsDamaged() const { return _IsDamaged; }  // a block or field did not fit what was there
  // Why a loader could make nothing of the record.
  void SetRefusal(const char* iReason) { _Refusal = iReason; }
  const char* GetRefusal() const { return _Refusal.GetText(); }

  void WriteShort(const char* iLabel, std::int16_t iValue);
  void ReadShort(const char* iLabel, std::int16_t& ioValue);
  void WriteUShort(const char* iLabel, std::uint16_t iValue);
  void ReadUShort(const char* iLabel, std::uint16_t& ioValue);
  void WriteLong(const char* iLabel, std::int32_t iValue);
  void ReadLong(const char* iLabel, std::int32_t& ioValue);
  void WriteULong(const char* iLabel, std::uint32_t iValue);
  void ReadULong(const char* iLabel, std::uint32_t& ioValue);
  void WriteBoolean(const char* iLabel, bool iValue);
  void ReadBoolean(const char* iLabel, bool& ioValue);
  void WriteFloat(const char* iLabel, float iValue);
  void ReadFloat(const char* iLabel, float& ioValue);
  void WriteDouble(const char* iLabel, double iValue);
  void ReadDouble(const char* iLabel, double& ioValue);
  void WriteVector(const char* iLabel, const ZorMathVector& iValue);
  void ReadVector(const char* iLabel, ZorMathVector& ioValue);
  void WritePoint(const char* iLabel, const ZorMathPoint& iValue);
  void ReadPoint(const char* iLabel, ZorMathPoint& ioValue);
  void WriteTransformation(const char* iLabel, const ZorMathTransformation& iValue);
  void ReadTransformation(const char* iLabel, ZorMathTransformation& ioValue);
  void WriteLongArray(const char* iLabel, std::span<const std::int32_t> iValues);
  void ReadLongArray(const char* iLabel, std::vector<std::int32_t>& ioValues);
  void WriteDoubleArray(const char* iLabel, std::span<const double> iValues);
  void ReadDoubleArray(const char* iLabel, std::vector<double>& ioValues);
  void WriteText(const char* iLabel, const char* iText);
  void ReadText(const char* iLabel, ZorString& ioText);
  void WriteBodyList(const char* iLabel, const ZorListPtr<ZorBody>& iBodies);  // by tag
  void ReadBodyList(const char* iLabel, ZorListPtr<ZorBody>& ioBodies);        // unknown tags come back null

  // Bodies that lists have named so far, each once: a reader elsewhere needs them.
  const ZorListPtr<ZorBody>& GetNamedBodies() const { return _NamedBodies; }
  // Objects of the model that stand in the record, by tag.
  int IsStored(std::uint32_t iTag) const { return _StoredTags.count(iTag) > 0; }
  void SetStored(std::uint32_t iTag) { _StoredTags.insert(iTag); }
  // What a reader makes without an owner: it lives as long as the stream. Null is passed over.
  void KeepAlive(ZorBaseUnknown* iObject) { _Kept.emplace_back(iObject); }
  void Append(const ZorQelStream& iOther);  // its blocks and fields follow here

  ZorGeoFactory* GetFactory() const { return _Factory; }  // where tags are looked up, or null
  void SetFactory(ZorGeoFactory* iFactory) { _Factory = iFactory; }
  ZorQelStreamImpl* GetImpl() { return &_Impl; }

 private:
  struct Item {  // a field or block
    char Type = 0;
    std::size_t Start = 0, Size = 0;  // of its contents
  };
  std::size_t GetEndOfBlock() const { return _Blocks.empty() ? _Bytes.size() : _Blocks.back(); }
  bool FindItem(Item& oItem);
  bool ReadField(char iType, Item& oItem);
  void WriteBytes(const void* iBytes, std::size_t iSize);
  template <class T>
  void Write(char iType, const T& iValue);
  template <class T>
  void Read(char iType, T& ioValue);
  template <class T>
  void ReadInteger(T& ioValue);
  template <class T>
  void WriteArray(char iType, std::span<const T> iValues);
  template <class T>
  bool ReadArray(char iType, std::vector<T>& ioValues);
  bool ReadTags(std::vector<std::int32_t>& oTags);

  std::vector<std::byte> _Bytes;
  std::vector<std::size_t> _Blocks;  // writing: where the open blocks' sizes stand; reading: where they end
  std::size_t _Position = 0;
  bool _IsDamaged = false;
  ZorString _Refusal;
  ZorGeoFactory* _Factory;
  ZorListPtr<ZorBody> _NamedBodies;
  std::unordered_set<std::uint32_t> _StoredTags;
  std::vector<ZorHandle<ZorBaseUnknown>> _Kept;
  ZorQelStreamImpl _Impl;
};
using ZorMathStream = ZorQelStream;
