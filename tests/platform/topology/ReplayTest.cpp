/*
 * Checks that runs of an operator can be recorded, read back and run again with the same outcome,
 * and that records which are damaged or don't fit are refused. Hover writes its input and its
 * place; HoverFactory reads the input fields in the same order and builds a new Hover from them.
 * Once that has run, CompareOutput sets its outcome against the recorded one. The recorder is
 * shared state that takes in runs between Start and Stop, so a test that starts it must also stop
 * it.
 */
#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "engine/ZorEngineBridge.h"
#include "support/Solids.h"
#include "topology/ZorReplayFile.h"
#include "topology/ZorReplayReader.h"
#include "topology/ZorReplayRecorder.h"
#include "topology/ZorTopBuilder.h"

namespace {

// Makes a vertex above a point inside a face of its body. The face travels by tag alone.
class Hover : public ZorTopOperator {
 public:
  Hover(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorFace* iFace, double iHeight)
      : ZorTopOperator(iFactory, iTopData), _Body(iBody), _Face(iFace), _Height(iHeight) {}
  const ZorString& GetOperatorId() const override {
    static const ZorString id("Hover");
    return id;
  }
  // Declares the body alone. MakeOperator gets it back as the first object of the second list, and
  // finds the face in the loaded factory.
  void RequireDefinitionOfInputAndOutputObjects() override {
    AddInputBody(_Body, 32);
    ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
  }
  // What the base class writes comes first, because MakeOperator calls LoadInOutput before it
  // reads these fields. A field added here needs its counterpart there, at the same place.
  void WriteInput(ZorQelStream& ioStream) override {
    ZorTopOperator::WriteInput(ioStream);
    ioStream.OpenWriteStreamHeader(1);
    ioStream.WriteShort("iVersion", 1);
    ioStream.WriteULong("Face", _Face->GetPersistentTag());
    ioStream.WriteDouble("Height", _Height);
    ioStream.CloseWriteStreamHeader();
  }
  void WriteOutput(ZorQelStream& ioStream) override {
    ZorTopOperator::WriteOutput(ioStream);
    ioStream.WritePoint("Place", Place);
  }
  // Reads the place that WriteOutput added after the base part. The comparison is exact: a place
  // 0.5 off gives "moved by 0.5" and false, and the line is written also when nothing moved.
  bool ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int) override {
    ZorMathPoint recorded;
    ioStream.ReadPoint("Recorded", recorded);
    ioReport << "moved by " << recorded.DistanceTo(Place) << "\n";
    return recorded.DistanceTo(Place) == 0;
  }
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  int RunOperator() override {
    if (_Inner) _Inner->Run();
    const ZorSurParam inside = _Face->GetInsideParam();
    ZorMathDirection normal;
    _Face->GetNormal(inside, normal);
    Place = _Face->GetSurface()->EvalPoint(inside) + normal * (_Height + Drift);
    ZorTopBuilder builder(GetFactory());
    SetResult(builder.CreateBody(ZorListPtr<ZorCell>(builder.CreateVertex(Place))));
    return 0;
  }
  ZorMathPoint Place;
  ZorTopOperator* _Inner = nullptr;
  // Static, so it also reaches operators that the reader has built. A test that sets it must put
  // it back to 0.
  static inline double Drift = 0;  // what a later release would change

 private:
  ZorBody* _Body;
  ZorFace* _Face;
  double _Height;
};

class HoverFactory : public ZorExtQelReplay {
  ZorDeclareClass;
  ZorQelOperator* MakeOperator(const ZorString& iId, ZorQelStream& ioStream, short iFirst, short iSecond) override {
    // The pair must be the one that IsRecordable gives, 1 and 2; with another id or pair the
    // record is refused.
    if (!(iId == ZorString("Hover")) || iFirst != 1 || iSecond != 2) return nullptr;
    ZorGeoFactory* factory = nullptr;
    ZorTopData topData;
    ZorBodyFreezeMode freezeMode = 1;
    ZorListPtr<ZorIQelObject> first, second;
    ZorBody* result = nullptr;
    ZorTopOperator::LoadInOutput(ioStream, factory, topData, freezeMode, first, second, result);
    if (!factory) return nullptr;
    std::int16_t version = -1;
    std::uint32_t tag = 0;
    double height = 0;
    ioStream.OpenReadStreamHeader(1);
    ioStream.ReadShort("iVersion", version);
    ioStream.ReadULong("Face", tag);
    ioStream.ReadDouble("Height", height);
    ioStream.CloseReadStreamHeader();
    auto* const body = dynamic_cast<ZorBody*>(second.GetOrNull(1));
    auto* const face = dynamic_cast<ZorFace*>(factory->FindObject(tag));
    // The casts give null for a missing object as well as for one of another kind, so a tag that
    // leads to no face ends here and not in RunOperator.
    if (version != 1 || !body || !face) return nullptr;
    auto* const made = new Hover(factory, &topData, body, face, height);
    made->SetFreezeMode(freezeMode);
    made->DefineInputAndOutputObjects(first, second, result);
    return made;
  }
};
ZorImplementClass(HoverFactory, 1, ZorExtQelReplay, "ZorNull");

ZorExtQelReplay* Hover::IsRecordable(short& oFirst, short& oSecond) {
  oFirst = 1;
  oSecond = 2;
  return new HoverFactory;
}

class HoverFactoryCreate : public ZorBaseUnknown {
  ZorDeclareClass;
};
ZorImplementClass(HoverFactoryCreate, 3, ZorBaseUnknown, "HoverFactory");
class HoverFactoryTie : public ZorICreateInstance {
 public:
  HRESULT CreateInstance(void** oObject) override {
    *oObject = new HoverFactory;
    return S_OK;
  }
};
// Set before the tests run, so that HoverFactory can be created by its name when a record is read.
// RebuildsOperatorsWithTheirInputs checks that it is 1.
const int filled = ZorFillDictionary(
    HoverFactoryCreate::MetaObject(), ZorICreateInstance::MetaObject(),
    [](ZorBaseUnknown*) -> ZorBaseUnknown* { return new HoverFactoryTie; }, nullptr, 1);

// A file with `iRuns` runs on a cylinder, each one millimetre higher than the one before.
std::string RecordRuns(int iRuns) {
  // Factory and body end with this function. Only the bytes remain, so a reader must bring back
  // the body from them.
  const TestFactory factory = MakeFactory();
  ZorBody* const body = ZorCreateBodyFromShape(factory.get(), MakeCylinder({0, 0, 0}, 5, 10));
  ZorTopData topData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(1801)));
  std::ostringstream file;
  ZorReplayRecorder::Start(file);
  for (int run = 1; run <= iRuns; ++run) Hover(factory.get(), &topData, body, body->GetCells<ZorFace>()[1], run).Run();
  EXPECT_TRUE(ZorReplayRecorder::Stop());
  return file.str();
}

}  // namespace

TEST(Replay, RebuildsOperatorsWithTheirInputs) {
  ASSERT_EQ(filled, 1);
  std::istringstream file(RecordRuns(3));
  ZorReplayReader reader(file);
  ASSERT_EQ(reader.GetNumberOfRecords(), 3);
  EXPECT_FALSE(reader.IsDamaged());
  for (int run = 1; run <= 3; ++run) {
    ASSERT_TRUE(reader.Next());
    EXPECT_STREQ(reader.GetOperatorId(), "Hover");
    auto* const replayed = dynamic_cast<Hover*>(reader.GetOperator());
    ASSERT_TRUE(replayed);
    EXPECT_EQ(replayed->GetTopData()->GetSoftwareConfiguration()->GetLevel(), 1801);
    EXPECT_EQ(replayed->Run(), 0);
    std::ostringstream text;
    ZorQelOutput report(&text);
    EXPECT_TRUE(reader.CompareOutput(report)) << text.str();
    EXPECT_EQ(text.str(), "moved by 0\n");
  }
  EXPECT_FALSE(reader.Next());
  EXPECT_FALSE(reader.GetOperator());
}

TEST(Replay, TellsWhenTheResultIsAnother) {
  std::istringstream file(RecordRuns(1));
  ZorReplayReader reader(file);
  ASSERT_TRUE(reader.Next() && reader.GetOperator());
  // Set after the recording and taken back right after the run, so only the replayed place moves,
  // by 0.5.
  Hover::Drift = 0.5;
  reader.GetOperator()->Run();
  Hover::Drift = 0;
  std::ostringstream text;
  ZorQelOutput report(&text);
  EXPECT_FALSE(reader.CompareOutput(report));
  EXPECT_NE(text.str().find("box"), std::string::npos) << text.str();
}

TEST(Replay, RecordsTheOutermostRunOnly) {
  const TestFactory factory = MakeFactory();
  ZorBody* const body = ZorCreateBodyFromShape(factory.get(), MakeCylinder({0, 0, 0}, 5, 10));
  ZorFace* const face = body->GetCells<ZorFace>()[1];
  Hover outer(factory.get(), nullptr, body, face, 1), inner(factory.get(), nullptr, body, face, 2);
  outer._Inner = &inner;
  std::stringstream file;
  ZorReplayRecorder::Start(file);
  // The inner operator runs within the outer run, and the last run comes after Stop, so three runs
  // make one record.
  outer.Run();
  ZorReplayRecorder::Stop();
  outer.Run();  // recording is off
  ZorReplayReader reader(file);
  EXPECT_EQ(reader.GetNumberOfRecords(), 1);
}

TEST(Replay, TellsWhyAnOperatorIsNotRecorded) {
  const TestFactory factory = MakeFactory(), other = MakeFactory();
  ZorBody* const stranger = ZorCreateBodyFromShape(other.get(), MakeCylinder({0, 0, 0}, 5, 10));
  std::stringstream file;
  ZorReplayRecorder::Start(file);
  // The run itself must succeed even though it can't be recorded. The record still exists, but
  // gives a reason instead of an operator.
  EXPECT_EQ(Hover(factory.get(), nullptr, stranger, stranger->GetCells<ZorFace>()[1], 1).Run(), 0);
  ZorReplayRecorder::Stop();
  ZorReplayReader reader(file);
  ASSERT_TRUE(reader.Next());
  EXPECT_FALSE(reader.GetOperator());
  EXPECT_NE(std::string(reader.GetRefusal()).find("another factory"), std::string::npos) << reader.GetRefusal();
}

TEST(Replay, RecordsASecondRunAfterTheFirstResultIsGone) {
  const TestFactory factory = MakeFactory();
  ZorBody* const body = ZorCreateBodyFromShape(factory.get(), MakeCylinder({0, 0, 0}, 5, 10));
  Hover hover(factory.get(), nullptr, body, body->GetCells<ZorFace>()[1], 1);
  std::stringstream file;
  ZorReplayRecorder::Start(file);
  hover.Run();
  // The second recording must not trip over the removed result of the first run.
  factory->Remove(hover.GetResult(), 1);
  hover.Run();
  ZorReplayRecorder::Stop();
  ZorReplayReader reader(file);
  EXPECT_TRUE(reader.Next() && reader.Next() && reader.GetOperator());
}

TEST(Replay, ReadsInTheSameFactoryByTag) {
  const TestFactory factory = MakeFactory();
  ZorBody* const body = ZorCreateBodyFromShape(factory.get(), MakeCylinder({0, 0, 0}, 5, 10));
  ZorQelStream record(factory.get());
  Hover(factory.get(), nullptr, body, body->GetCells<ZorFace>()[1], 1).WriteInput(record);
  // Counted with the body in place: its tags are found in this factory, so reading must make
  // nothing new.
  const int before = factory->GetNumberOfObjects();
  ZorQelStream reader(record.GetBytes(), factory.get());
  const std::unique_ptr<ZorQelOperator> loaded(
      ZorHandle<HoverFactory>::Adopt(new HoverFactory)->MakeOperator("Hover", reader, 1, 2));
  EXPECT_TRUE(loaded);
  EXPECT_EQ(factory->GetNumberOfObjects(), before);
}

TEST(Replay, RefusesARecordWhoseTagsAreTaken) {
  const TestFactory factory = MakeFactory(), other = MakeFactory();
  ZorBody* const body = ZorCreateBodyFromShape(factory.get(), MakeCylinder({0, 0, 0}, 5, 10));
  ZorQelStream record(factory.get());
  Hover(factory.get(), nullptr, body, body->GetCells<ZorFace>()[1], 1).WriteInput(record);
  // In an empty factory this point takes a tag that the record needs. The refusal must leave the
  // factory as it was, with the point alone.
  other->CreatePoint(ZorMathPoint{1, 2, 3});
  ZorQelStream reader(record.GetBytes(), other.get());
  EXPECT_FALSE(ZorHandle<HoverFactory>::Adopt(new HoverFactory)->MakeOperator("Hover", reader, 1, 2));
  EXPECT_EQ(other->GetNumberOfObjects(), 1);
  EXPECT_STREQ(reader.GetRefusal(), "tag is taken");
}

TEST(Replay, FindsDamageByTheChecksumAndTheRestOfTheFile) {
  std::string file = RecordRuns(2);
  // Flips one bit in the first record; the byte cut off below belongs to the output of the second.
  // Each kind of damage must stay with its own record.
  file[200] = static_cast<char>(file[200] ^ 4);
  file.pop_back();
  std::istringstream stream(file);
  ZorReplayReader reader(stream);
  EXPECT_TRUE(reader.IsDamaged());  // the last output breaks off
  ASSERT_EQ(reader.GetNumberOfRecords(), 2);
  ASSERT_TRUE(reader.Next());
  EXPECT_FALSE(reader.GetOperator());
  EXPECT_STREQ(reader.GetRefusal(), "bytes are damaged");
  ASSERT_TRUE(reader.Next());
  EXPECT_TRUE(reader.GetOperator());
  EXPECT_FALSE(reader.HasOutput());
}

// Changes bytes inside the chunks and puts the checksums right again.
static std::string Damage(std::string iFile, std::mt19937_64& ioRandom) {
  const auto pick = [&](std::size_t count) { return std::uniform_int_distribution<std::size_t>(0, count - 1)(ioRandom); };
  for (std::size_t changes = 1 + pick(3); changes > 0; --changes) {
    // The widest change writes 8 bytes, so the place keeps clear of the end: in a file of 100
    // bytes the last choice is 91, which reaches byte 98.
    char* const place = &iFile[pick(iFile.size() - 8)];
    const std::uint64_t bits = ioRandom();
    switch (pick(4)) {
      case 0:
        *place = static_cast<char>(*place ^ (1 << pick(8)));
        break;
      case 1:
        *place = static_cast<char>(bits);
        break;
      case 2:
        std::memset(place, pick(2) ? 0xff : 0, 4);
        break;
      default:
        std::memcpy(place, &bits, 8);
    }
  }
  // Goes from chunk to chunk: after the signature, each is a header followed by Size bytes. With
  // wrong checksums the reader would refuse the records at once, and its deeper checks would stay
  // untried.
  for (std::size_t position = sizeof ZorReplaySignature; position + sizeof(ZorReplayChunk) <= iFile.size();) {
    ZorReplayChunk chunk;
    std::memcpy(&chunk, &iFile[position], sizeof chunk);
    const std::size_t start = position + sizeof chunk;
    // Size itself may have been changed. The subtraction can't wrap round, since the loop has made
    // sure that the header fits. The chunks from here on are left as they are.
    if (chunk.Size > iFile.size() - start) break;
    chunk.Checksum = ZorGetChecksum(std::as_bytes(std::span(iFile).subspan(start, chunk.Size)));
    std::memcpy(&iFile[position], &chunk, sizeof chunk);
    position = start + chunk.Size;
  }
  return iFile;
}

// BRINDLE_FUZZ sets another number of files.
TEST(Replay, DamagedRecordsAreRefusedOrRun) {
  const char* const wanted = std::getenv("BRINDLE_FUZZ");
  const int files = wanted ? std::atoi(wanted) : 2000;
  const std::string good = RecordRuns(1);
  // A fixed seed gives the same files each time, so a failure can be repeated.
  std::mt19937_64 random(1);
  int refused = 0;
  for (int count = 0; count < files; ++count) {
    std::istringstream file(Damage(good, random));
    ZorReplayReader reader(file);
    while (reader.Next()) {
      if (!reader.GetOperator()) {
        ++refused;
        continue;
      }
      // An operator built from damaged input may fail, but only with the library's own exception;
      // another one fails the test.
      try {
        reader.GetOperator()->Run();
        ZorQelOutput silent(nullptr);
        reader.CompareOutput(silent);
      } catch (ZorXHContext&) {
      }
    }
  }
  // With 2000 files, at least 201 refusals show that the damage does reach the reader's checks.
  EXPECT_GT(refused, files / 10);
}
