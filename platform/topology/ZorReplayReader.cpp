/*
 * Reads recorded operator runs back, makes each operator anew and compares its output with the
 * recorded one. The constructor walks the chunk heads and notes only where the bytes of each input
 * and output lie. Next loads one input, and MakeOperator builds a factory, a stream factory and
 * the operator from it. CompareOutput reads the recorded output of that same record into a factory
 * of its own. Next has to come first, since GetOperator and CompareOutput work on the record that
 * it chose.
 */
#include "topology/ZorReplayReader.h"

#include <map>

#include "stream/LibraryLoader.h"
#include "topology/ZorModelStream.h"
#include "topology/ZorReplayFile.h"

// A factory that closes with all that is in it.
namespace {
struct FactoryCloser {
  void operator()(ZorGeoFactory* iFactory) const { ZorCloseQelContainer(iFactory); }
};
using OwnFactory = std::unique_ptr<ZorGeoFactory, FactoryCloser>;
}  // namespace

static OwnFactory MakeFactory(double iResolution) {
  static constexpr double finest = 1e-9, coarsest = 1e3;
  // NaN fails both comparisons and gives no factory, like a value out of range.
  return OwnFactory(iResolution >= finest && iResolution <= coarsest ? ZorCreateQelContainer(iResolution) : nullptr);
}

// What one record needs, in the order in which it is made; it goes in the reverse order.
struct ZorReplayReader::Replay {
  Replay(std::span<const std::byte> iBytes) : Stream(iBytes, nullptr) {}
  double Resolution = 0;
  OwnFactory Factory;
  ZorQelStream Stream;
  ZorHandle<ZorExtQelReplay> StreamFactory;
  std::unique_ptr<ZorQelOperator> Operator;
};

ZorReplayReader::ZorReplayReader(std::istream& ioStream, const char* iLibrary) : _Stream(ioStream), _Library(iLibrary) {
  _Stream.seekg(0, std::ios::end);
  const std::streamoff end = _Stream.tellg();
  _Stream.seekg(0);
  char signature[sizeof ZorReplaySignature];
  _IsDamaged = !_Stream.read(signature, sizeof signature) || std::memcmp(signature, ZorReplaySignature, sizeof signature) != 0;
  std::map<std::uint32_t, std::size_t> runs;
  for (auto position = static_cast<std::uint64_t>(sizeof signature); !_IsDamaged && position < static_cast<std::uint64_t>(end);) {
    ZorReplayChunk chunk;
    _Stream.seekg(static_cast<std::streamoff>(position));
    _IsDamaged = !_Stream.read(reinterpret_cast<char*>(&chunk), sizeof chunk) || chunk.Start != ZorReplayChunk::Mark;
    position += sizeof chunk;
    // Size is compared with what is left, as position + Size could overflow. In a file of 100
    // bytes the first head ends at 8 + 24 = 32, so its chunk may hold up to 68.
    if (_IsDamaged || chunk.Size > static_cast<std::uint64_t>(end) - position) {
      // Records found before the damage are kept, and Next still gives them.
      _IsDamaged = true;
      break;
    }
    const Place place{position, chunk.Size, chunk.Checksum};
    if (chunk.Kind == ZorReplayChunk::Input) {
      // A number that comes again points to the newer input, which then gets the outputs that
      // follow.
      runs[chunk.Number] = _Records.size();
      _Records.push_back({place, {}});
    } else if (const auto run = runs.find(chunk.Number); run != runs.end()) {
      _Records[run->second].Output = place;
    }
    position += chunk.Size;
  }
}

ZorReplayReader::~ZorReplayReader() = default;

// The bytes of a chunk; none when they are damaged.
std::vector<std::byte> ZorReplayReader::Load(const Place& iPlace) {
  std::vector<std::byte> bytes(iPlace.Size);
  // A read that failed before leaves its flags set, and later reads would fail as well until they
  // are cleared.
  _Stream.clear();
  _Stream.seekg(static_cast<std::streamoff>(iPlace.Position));
  _Stream.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  if (!_Stream || ZorGetChecksum(bytes) != iPlace.Checksum) bytes.clear();
  return bytes;
}

static ZorHandle<ZorExtQelReplay> MakeStreamFactory(const char* iLateType, const char* iLibrary) {
  const GUID id = ZorICreateInstance::ClassId();
  void* creator = ZorInstantiateInterface(iLateType, id);
  // The type may live in a library that isn't loaded yet, so it is asked for again after loading.
  if (!creator && ZorLoadLibrary(iLibrary)) creator = ZorInstantiateInterface(iLateType, id);
  if (!creator) return nullptr;
  const auto creation = ZorHandle<ZorICreateInstance>::Adopt(static_cast<ZorICreateInstance*>(creator));
  void* made = nullptr;
  if (creation->CreateInstance(&made) != S_OK || !made) return nullptr;
  // Any late type may stand in the record; only a stream factory makes operators.
  const auto object = ZorHandle<ZorBaseUnknown>::Adopt(static_cast<ZorBaseUnknown*>(made));
  return dynamic_cast<ZorExtQelReplay*>(static_cast<ZorBaseUnknown*>(object));
}

bool ZorReplayReader::Next() {
  _Replay.reset();
  _OperatorId = _Refusal = ZorString();
  if (_Next == _Records.size()) return false;
  _Replay = std::make_unique<Replay>(Load(_Records[_Next++].Input));
  try {
    MakeOperator(*_Replay);
  } catch (ZorXHContext& refused) {
    _Refusal = ZorGetRefusal(*refused.Get());
  }
  // A refused record still counts: Next gives true, GetOperator gives null and _Refusal holds the
  // reason. Only the end of the records gives false.
  return true;
}

void ZorReplayReader::MakeOperator(Replay& ioReplay) {
  ZorQelStream& stream = ioReplay.Stream;
  ZorString streamFactory, reason;
  std::int16_t first = 0, second = 0;
  if (stream.GetBytes().empty()) ZorRefuseRecord("bytes are damaged");
  stream.OpenReadStreamHeader(1);
  stream.ReadText("OperatorId", _OperatorId);
  stream.ReadText("StreamFactory", streamFactory);
  stream.ReadShort("First", first);
  stream.ReadShort("Second", second);
  stream.ReadDouble("Resolution", ioReplay.Resolution);
  stream.ReadText("Reason", reason);
  stream.CloseReadStreamHeader();
  if (!ZorIsPlainName(_OperatorId.GetText())) {
    _OperatorId = ZorString();
    ZorRefuseRecord("no operator id");
  }
  if (!reason.IsNull()) ZorRefuseRecord((std::string("not recorded, ") + reason.GetText()).c_str());
  ioReplay.Factory = MakeFactory(ioReplay.Resolution);
  if (!ioReplay.Factory) ZorRefuseRecord("resolution out of range");
  ioReplay.StreamFactory = MakeStreamFactory(streamFactory.GetText(), _Library.c_str());
  if (!ioReplay.StreamFactory) ZorRefuseRecord("unknown stream factory");
  // The stream is given both factories before the loader below reads the operator from it.
  stream.SetFactory(ioReplay.Factory.get());
  stream.GetImpl()->SetAssociatedQelReplay(ioReplay.StreamFactory);
  ioReplay.Operator.reset(ioReplay.StreamFactory->MakeOperator(_OperatorId, stream, first, second));
  if (!ioReplay.Operator) ZorRefuseRecord(*stream.GetRefusal() ? stream.GetRefusal() : "the operator's loader gives nothing");
}

ZorQelOperator* ZorReplayReader::GetOperator() const { return _Replay ? _Replay->Operator.get() : nullptr; }

bool ZorReplayReader::CompareOutput(ZorQelOutput& ioReport) {
  if (!GetOperator() || !HasOutput()) return true;
  // Declared before the stream and the recorded journal, so that it is closed after them.
  const OwnFactory factory = MakeFactory(_Replay->Resolution);
  // _Next already stands past the current record, hence the - 1.
  ZorQelStream stream(Load(_Records[_Next - 1].Output), factory.get());
  std::int32_t version = 0;
  std::uint32_t result = 0;
  try {
    stream.OpenReadStreamHeader(1);
    stream.ReadLong("iVersion", version);
    stream.ReadULong("Result", result);
    ZorModelReader(factory.get()).Read(stream);
    stream.CloseReadStreamHeader();
  } catch (ZorXHContext& refused) {
    ioReport << "Recorded output is damaged: " << refused.what() << "\n";
    return false;
  }
  ZorTopCheckJournal recorded(dynamic_cast<ZorBody*>(factory->FindObject(result)));
  const bool isTopValid = GetOperator()->ValidateTopOutput(&recorded, ioReport);
  // ValidateOutput is called first, so the operator's own comparison runs even when the one above
  // has failed.
  return GetOperator()->ValidateOutput(stream, ioReport, version) && isTopValid;
}
