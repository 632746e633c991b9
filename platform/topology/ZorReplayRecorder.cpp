#include "topology/ZorReplayRecorder.h"

#include <atomic>
#include <fstream>
#include <mutex>

#include "topology/ZorModelStream.h"
#include "topology/ZorReplayFile.h"

// Where records go. Made on first need, for operators that run before main.
namespace {
struct Target {
  std::mutex Lock;
  std::ofstream File;
  std::ostream* Stream = nullptr;
  std::uint32_t LastNumber = 0;
  bool IsGood = true;
  std::atomic<bool> IsOn = false;
  std::atomic<bool> HasMissed = false;  // a run that can't be recorded
};
}  // namespace
static Target& GetTarget() {
  static Target target;
  return target;
}
static thread_local int runningOperators = 0;
static constexpr double usualResolution = 0.001;  // mm, for operators without factory

static void Begin(Target& ioTarget, std::ostream& ioStream) {
  ioStream.write(ZorReplaySignature, sizeof ZorReplaySignature);
  ioStream.flush();
  ioTarget.Stream = &ioStream;
  ioTarget.LastNumber = 0;
  ioTarget.IsGood = ioStream.good();
  ioTarget.HasMissed = false;
  ioTarget.IsOn = true;
}

bool ZorReplayRecorder::Start(const char* iFile) {
  Stop();
  Target& target = GetTarget();
  const std::lock_guard guard(target.Lock);
  target.File.open(iFile, std::ios::binary | std::ios::trunc);
  if (!target.File) return false;
  Begin(target, target.File);
  return target.IsGood;
}

void ZorReplayRecorder::Start(std::ostream& ioStream) {
  Stop();
  Target& target = GetTarget();
  const std::lock_guard guard(target.Lock);
  Begin(target, ioStream);
}

bool ZorReplayRecorder::Stop() {
  Target& target = GetTarget();
  const std::lock_guard guard(target.Lock);
  target.IsOn = false;
  target.Stream = nullptr;
  if (target.File.is_open()) target.File.close();
  target.IsGood = target.IsGood && target.File.good();
  target.File.clear();
  const bool isMisleading = target.HasMissed.exchange(false) && target.LastNumber == 0;
  return std::exchange(target.IsGood, true) && !isMisleading;
}

void ZorReplayRecorder::Miss() { GetTarget().HasMissed = true; }

bool ZorReplayRecorder::IsOn() { return GetTarget().IsOn; }

// Answers the number of the run, a new one for number 0; 0 when nothing was written.
static std::uint32_t WriteChunk(ZorReplayChunk::Content iKind, std::uint32_t iNumber, const ZorQelStream& iStream) {
  Target& target = GetTarget();
  const std::span<const std::byte> bytes = iStream.GetBytes();
  ZorReplayChunk chunk;
  chunk.Kind = iKind;
  chunk.Checksum = ZorGetChecksum(bytes);
  chunk.Size = bytes.size();
  const std::lock_guard guard(target.Lock);
  if (!target.Stream || !target.IsGood) return 0;
  chunk.Number = iNumber ? iNumber : ++target.LastNumber;
  target.Stream->write(reinterpret_cast<const char*>(&chunk), sizeof chunk);
  target.Stream->write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  target.Stream->flush();
  target.IsGood = target.Stream->good();
  return target.IsGood ? chunk.Number : 0;
}

// The first block of a record: what makes the operator again. With a reason instead of inputs when it can't be recorded as it is,
// so that nobody misses it without knowing why.
static void WriteHead(ZorQelStream& ioStream, const ZorQelOperator& iOperator, const ZorExtQelReplay& iReplay, short iFirst,
                      short iSecond, const char* iReason) {
  const auto* const top = dynamic_cast<const ZorTopOperator*>(&iOperator);
  const ZorGeoFactory* const factory = top ? top->GetFactory() : nullptr;
  ioStream.OpenWriteStreamHeader(1);
  ioStream.WriteText("OperatorId", iOperator.GetOperatorId().GetText());
  ioStream.WriteText("StreamFactory", iReplay.IsA());
  ioStream.WriteShort("First", iFirst);
  ioStream.WriteShort("Second", iSecond);
  ioStream.WriteDouble("Resolution", factory ? factory->GetResolution() : usualResolution);
  ioStream.WriteText("Reason", iReason);
  ioStream.CloseWriteStreamHeader();
}

ZorReplayRecorder::Recording::Recording(ZorQelOperator& iOperator) : _Operator(iOperator) {
  if (++runningOperators > 1 || !IsOn()) return;
  try {
    short first = 0, second = 0;
    const auto replay = ZorHandle<ZorExtQelReplay>::Adopt(iOperator.IsRecordable(first, second));
    if (!replay) {
      Miss();
      return;
    }
    ZorQelStream stream;
    try {
      WriteHead(stream, iOperator, *replay, first, second, "");
      iOperator.WriteInput(stream);
      _Number = WriteChunk(ZorReplayChunk::Input, 0, stream);
    } catch (ZorXHContext& refused) {
      ZorQelStream instead;
      WriteHead(instead, iOperator, *replay, first, second, ZorGetRefusal(*refused.Get()).GetText());
      WriteChunk(ZorReplayChunk::Input, 0, instead);
    }
  } catch (...) {
    ZorQelnull();
  }
}

ZorReplayRecorder::Recording::~Recording() { --runningOperators; }

void ZorReplayRecorder::Recording::WriteOutput() {
  if (_Number == 0) return;
  try {
    ZorQelStream own, stream;
    _Operator.WriteOutput(own);
    const auto* const top = dynamic_cast<const ZorTopOperator*>(&_Operator);
    const ZorBody* const result = top ? top->_Result : nullptr;
    ZorModelWriter model;
    model.Add(result);
    for (const ZorBody* body : own.GetNamedBodies()) model.Add(body);
    stream.OpenWriteStreamHeader(1);
    stream.WriteLong("iVersion", ZorReplayOutputVersion);
    stream.WriteULong("Result", result ? result->GetPersistentTag() : 0);
    model.Write(stream);
    stream.CloseWriteStreamHeader();
    stream.Append(own);
    WriteChunk(ZorReplayChunk::Output, _Number, stream);
  } catch (ZorXHContext&) {  // the record stays without output
  } catch (...) {
    ZorQelnull();
  }
}
