#pragma once

#include <istream>
#include <memory>

#include "topology/ZorTopOperator.h"

// Reads a replay file and makes its operators again, each with its inputs in a factory of its own. Nothing in the file is
// trusted: what is damaged or makes no sense is refused.
//
//   ZorReplayReader reader(stream);
//   while (reader.Next())
//     if (ZorQelOperator* replayed = reader.GetOperator()) ...
class ZorPlatformAPI ZorReplayReader {
 public:
  // The stream must be seekable and outlive the reader. The library is the one that knows the stream factories of the records.
  explicit ZorReplayReader(std::istream& ioStream, const char* iLibrary = "ZorBrindle");
  ZorReplayReader(const ZorReplayReader&) = delete;
  ZorReplayReader& operator=(const ZorReplayReader&) = delete;
  ~ZorReplayReader();

  int GetNumberOfRecords() const { return static_cast<int>(_Records.size()); }
  int IsDamaged() const { return _IsDamaged; }  // no replay file, or one that breaks off
  bool Next();                                  // to the next record; false at the end

  // Of the present record. The operator lives until the next one; null when the record is refused.
  const char* GetOperatorId() const { return _OperatorId.GetText(); }
  ZorQelOperator* GetOperator() const;
  const char* GetRefusal() const { return _Refusal.GetText(); }                       // why it was refused
  int HasOutput() const { return _Next > 0 && _Records[_Next - 1].Output.Size > 0; }  // the recorded run came to an end
  // Compares what the operator has made with what the recorded run had. True when that run has left nothing to compare.
  bool CompareOutput(ZorQelOutput& ioReport);

 private:
  struct Place {
    std::uint64_t Position = 0, Size = 0;  // no size: not there
    std::uint32_t Checksum = 0;
  };
  struct Record {
    Place Input, Output;
  };
  struct Replay;
  std::vector<std::byte> Load(const Place& iPlace);
  void MakeOperator(Replay& ioReplay);

  std::istream& _Stream;
  std::string _Library;
  std::vector<Record> _Records;
  std::size_t _Next = 0;
  bool _IsDamaged = false;
  ZorString _OperatorId, _Refusal;
  std::unique_ptr<Replay> _Replay;
};
