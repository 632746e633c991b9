/*
 * Writes the inputs of operators into a record, loads new operators from it and checks that these
 * give the same results when run. MakeLines supplies the lines, Reload does the round trip within
 * one factory, and ReplayElsewhere repeats it in another process. ForeignCurve writes headers with
 * chosen values to test what the reader refuses. The last test changes bytes at random, where each
 * record must either load or be refused in an orderly way.
 */
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <cstdlib>
#include <functional>
#include <random>

#include "Fixture.h"
#include "ZorCreateTop3DCorner.h"
#include "ZorTopHelixOperator.h"
#include "ZorTopPConicOperator.h"
#include "ZorTopSpiralOperator.h"
#include "support/Replay.h"
#include "topology/ZorReplayReader.h"

namespace {

class LineAndPointReplay : public BasicTopology {
 protected:
  struct Ends {
    ZorMathPoint Start, End;
  };
  // Runs the line before its result is read and leaves ownership with the caller. A null line is a
  // failure that yields default ends, so a refused record does not bring down the whole program.
  static Ends RunLine(ZorTopLineOperator* ioLine) {
    Ends ends;
    EXPECT_TRUE(ioLine);
    if (!ioLine) return ends;
    EXPECT_EQ(ioLine->Run(), 0);
    ZorTopBasicTools::GetWireEndPoints(ioLine->GetResult(), ends.Start, ends.End);
    return ends;
  }
  // Written, and read back in the same factory.
  std::unique_ptr<ZorTopLineOperator> Reload(ZorTopOperator& ioOperator) {
    // Both streams use the same factory, so bodies that the record names by tag are found again as
    // the very same objects. The answer is null when the loader refuses the record.
    ZorQelStream record(Factory);
    ioOperator.WriteInput(record);
    ZorQelStream reader(record.GetBytes(), Factory);
    return std::unique_ptr<ZorTopLineOperator>(ZorLoadTopLineOperator(reader));
  }
  // One line of each mode.
  std::vector<std::unique_ptr<ZorTopLineOperator>> MakeLines() {
    ZorBody* const skin = SkinOf(BRepPrimAPI_MakeCylinder(5, 20).Shape());
    // Lies on the bottom rim, 5 from the axis, and so suits the tangent modes too. The normal mode
    // gets a point 10 higher, inside the side and away from its border.
    ZorBody* const point = Point(0, 5, 0);
    ZorListPtrZorCell sides;
    for (ZorFace* face : skin->GetCells<ZorFace>())
      if (dynamic_cast<ZorQuadric*>(face->GetSurface())) sides.Append(face);
    ZorBody *const wire = BodyOf(CellsAtHeight<ZorEdge>(skin, 0)), *const mantle = BodyOf(sides);
    ZorTopLineOperator* const lines[] = {ZorCreateTopLineOperatorFromPoints(Factory, &Data, point, Point(1, 2, 3)),
                                         ZorCreateTopLineOperatorFromDirection(Factory, &Data, point, {1, 2, 2}, 6),
                                         ZorCreateTopLineOperatorTangentToWire(Factory, &Data, point, wire, 7),
                                         ZorCreateTopLineOperatorAngledTangentToWire(Factory, &Data, point, wire, mantle, 8, 0.5),
                                         ZorCreateTopLineOperatorNormalToShell(Factory, &Data, Point(0, 5, 10), mantle, 9),
                                         ZorCreateTopLineInfiniteOperatorFromDirection(Factory, &Data, point, {1, 2, 2}, 1)};
    // The pointers go through an array because an initializer list would have to copy the unique
    // pointers, which is impossible. The vector owns the operators from here on.
    return std::vector<std::unique_ptr<ZorTopLineOperator>>(std::begin(lines), std::end(lines));
  }
};

// Writes a curve header as it is told to.
class ForeignCurve : public ZorTopCurveOperator {
 public:
  ForeignCurve(ZorGeoFactory* iFactory, short iVersion, std::uint32_t iSupportTag)
      : ZorTopCurveOperator(iFactory, static_cast<ZorTopData*>(nullptr)), _Version(iVersion), _SupportTag(iSupportTag) {}
  // Calls the writer of ZorTopOperator directly and passes over that of ZorTopCurveOperator, whose
  // header is written by hand here. Names, types and order of the three fields must match what
  // ZorTopCurveOperator::LoadInOutput reads.
  void WriteInput(ZorQelStream& ioStream) override {
    ZorTopOperator::WriteInput(ioStream);
    ioStream.OpenWriteStreamHeader(1);
    ioStream.WriteShort("iVersion", _Version);
    ioStream.WriteLong("Closure", 3);
    ioStream.WriteULong("SupportTag", _SupportTag);
    ioStream.CloseWriteStreamHeader();
  }

 private:
  short _Version;
  std::uint32_t _SupportTag;
};

}  // namespace

TEST_F(LineAndPointReplay, ReloadedLinesAreTheSame) {
  for (const auto& line : MakeLines()) {
    // Start limit, closure, support and freeze mode are all set explicitly, so that a loader which
    // merely falls back on defaults is noticed.
    line->SetStartLimit(-2);
    line->SetClosure(1);
    ZorBody* const support = Polyline({{0, 0, 0}, {1, 0, 0}});
    line->SetSupport(support);
    line->SetFreezeMode(0);
    const Ends expected = RunLine(line.get());
    const auto reloaded = Reload(*line);
    const Ends actual = RunLine(reloaded.get());
    ExpectNear(actual.Start, expected.Start);
    ExpectNear(actual.End, expected.End);
    // Starts at 0 and null, so a getter that leaves its argument alone cannot pass for a restored
    // value.
    int closure = 0;
    ZorBody* reloadedSupport = nullptr;
    reloaded->GetClosure(closure);
    reloaded->GetSupport(reloadedSupport);
    EXPECT_EQ(closure, 1);
    // Compares pointers: the support must be the same body, not an equal copy.
    EXPECT_EQ(reloadedSupport, support);
    EXPECT_EQ(reloaded->GetFreezeMode(), 0);
  }
}

TEST_F(LineAndPointReplay, EndLimitsOfZeroAndBelowSurvive) {
  // Zero could be mistaken for "not set", and a negative end for an invalid length. The start at
  // -8 lies below both, so the ends do not trade places.
  for (const double end : {0., -3.}) {
    const std::unique_ptr<ZorTopLineOperator> line(
        ZorCreateTopLineOperatorFromDirection(Factory, &Data, Point(0, 0, 0), {1, 0, 0}, 10));
    line->SetStartLimit(-8);
    line->SetEndLimit(end);
    // The reloaded operator is a temporary that lives until the end of this statement, which is
    // long enough because RunLine returns the ends by value.
    const Ends reloaded = RunLine(Reload(*line).get());
    ExpectNear(reloaded.Start, {-8, 0, 0});
    ExpectNear(reloaded.End, {end, 0, 0});
  }
}

// What the record has no place for.
TEST_F(LineAndPointReplay, LostOptions) {
  ZorBody* const point = Point(0, 0, 0);
  const std::unique_ptr<ZorTopLineOperator> between(ZorCreateTopLineOperatorFromPoints(Factory, &Data, point, Point(0, 3, 4)));
  between->SetEndLimit(50);
  // The second point is 5 away, and that is where the reloaded line ends. The limit of 50 leaves
  // no trace.
  ExpectNear(RunLine(Reload(*between).get()).End, {0, 3, 4});
}

TEST_F(LineAndPointReplay, OpenEnds) {
  ZorBody* const point = Point(0, 0, 0);
  const std::unique_ptr<ZorTopLineOperator> infinite(
      ZorCreateTopLineInfiniteOperatorFromDirection(Factory, &Data, point, {1, 0, 0}, 0));
  const ZorMathPoint start = RunLine(infinite.get()).Start;
  // Makes sure that the line really is open backwards; otherwise equal starts would prove little.
  EXPECT_LT(start.X, -1000);
  ExpectNear(RunLine(Reload(*infinite).get()).Start, start);
}

TEST_F(LineAndPointReplay, CurveHeaders) {
  ZorBody* const body = Point(0, 0, 0);
  const ZorCell* const cell = body->GetCells()[1];
  // Version 1 is read with no support or with the tag of a body. Version 2, the tag of a cell and
  // a tag that belongs to nothing are refused.
  const struct {
    short Version;
    std::uint32_t SupportTag;
    bool IsRead;
  } cases[] = {
      {1, 0, true}, {1, body->GetPersistentTag(), true}, {2, 0, false}, {1, cell->GetPersistentTag(), false}, {1, 123456, false}};
  for (const auto& one : cases) {
    ForeignCurve curve(Factory, one.Version, one.SupportTag);
    ZorQelStream record(Factory);
    curve.WriteInput(record);
    ZorQelStream reader(record.GetBytes(), Factory);
    ZorGeoFactory* factory = nullptr;
    ZorTopData topData;
    ZorBodyFreezeMode freezeMode = 0;
    // The values 77 and body mark what the reader has not touched. A refused header must leave
    // them as they are.
    int closure = 77;
    ZorListPtrZorIQelObject first, second;
    ZorBody *result = nullptr, *support = body;
    const unsigned notices = ZorGetQelnullCount();
    ZorTopCurveOperator::LoadInOutput(reader, factory, topData, freezeMode, closure, first, second, result, support);
    EXPECT_EQ(factory, one.IsRead ? Factory : nullptr);
    EXPECT_EQ(closure, one.IsRead ? 3 : 77);
    // Tag 0 clears the support. In the other cases body is expected, either because the tag names
    // it or because nothing was written; factory and closure tell those two apart.
    EXPECT_EQ(support, one.IsRead && one.SupportTag == 0 ? nullptr : body);
    // The counter runs on across the cases, so only the difference counts: one notice for each
    // refused header, none for one that was read.
    EXPECT_EQ(ZorGetQelnullCount() - notices, one.IsRead ? 0u : 1u);
    // Even a readable curve header is not a line, so the line loader answers null in every case.
    EXPECT_FALSE(Reload(curve));
  }
}

TEST_F(LineAndPointReplay, PointsKeepTheirCoordinatesAlone) {
  const std::unique_ptr<ZorTopPointOperator> point(ZorCreateTopPointOperator(Factory, &Data));
  ZorQelStream record(Factory);
  // A point without coordinates cannot be recorded. The same record is used again below and read
  // from its beginning, so the refused attempt must not have left anything in it that disturbs the
  // reader.
  EXPECT_EQ(ErrorOf([&] { point->WriteInput(record); }),
            "TopOpIntNotImplemented record of a point that is not given by coordinates");
  point->SetXYZ(1, 2, 3);
  point->WriteInput(record);
  ZorQelStream reader(record.GetBytes(), Factory);
  const std::unique_ptr<ZorTopPointOperator> loaded(ZorLoadTopPointOperator(reader));
  ASSERT_TRUE(loaded);
  EXPECT_EQ(loaded->Run(), 0);
  double position[3] = {};
  ZorTopBasicTools::GetCoordinatesOfVertexBody(loaded->GetResult(), position);
  ExpectNear(ZorMathPoint(position[0], position[1], position[2]), {1, 2, 3}, 0);
}

TEST_F(LineAndPointReplay, AnotherProcessGetsTheSame) {
  const auto lines = MakeLines();
  const std::unique_ptr<ZorTopPointOperator> point(ZorCreateTopPointOperator(Factory, &Data));
  point->SetXYZ(1, 2, 3);
  // The originals are run inside the callback, and the report counts how their results compare
  // with those of the other process.
  const std::string report = ReplayElsewhere([&] {
    for (const auto& line : lines) line->Run();
    point->Run();
  });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  // Six lines and one point.
  EXPECT_EQ(report, "7 the same, 0 different, 0 refused");
}

TEST_F(LineAndPointReplay, DamagedRecordsNeverCrash) {
  // The bytes are a copy, since the stream they come from ends with the call that wrote them. The
  // loader is kept beside them because a record is read only by the loader of its own kind.
  struct Record {
    std::vector<std::byte> Bytes;
    std::function<ZorTopOperator*(ZorQelStream&)> Load;
  };
  std::vector<Record> records;
  // Takes the operator over and deletes it once its inputs are written, which is why the lines are
  // released from their owners below.
  const auto write = [&](ZorTopOperator* operation, const auto& load) {
    ZorQelStream record(Factory);
    operation->WriteInput(record);
    records.push_back({{record.GetBytes().begin(), record.GetBytes().end()}, load});
    delete operation;
  };
  for (auto& line : MakeLines()) write(line.release(), ZorLoadTopLineOperator);
  ZorTopPointOperator* const point = ZorCreateTopPointOperator(Factory, &Data);
  point->SetXYZ(1, 2, 3);
  write(point, ZorLoadTopPointOperator);

  ZorBody *const origin = Point(0, 0, 0), *const aside = Point(10, 0, 0), *const axis = Polyline({{0, 0, 0}, {0, 0, 10}});
  ZorBody* const floor = BodyOf(CellsAtHeight<ZorFace>(SkinOf(BRepPrimAPI_MakeCylinder(50, 20).Shape()), 0));
  ZorTopHelixOperator* const helix = ZorCreateTopHelixOperator(Factory, &Data, axis, 1, aside, 0, 9, 5, 1);
  ZorListVal<ZorMathPoint2D> pairs;
  for (const double angle : {0, 5, 9}) pairs.Append({angle, angle * angle});
  helix->SetPitchLaw(Factory->CreateLaw(pairs));
  write(helix, ZorLoadTopHelixOperator);
  // A second helix without a pitch law, so both forms of its record are damaged.
  write(ZorCreateTopHelixOperator(Factory, &Data, axis, 1, aside, 0, 9, 5, 1), ZorLoadTopHelixOperator);
  ZorTopSpiralOperator* const spiral = ZorCreateTopSpiralOperator(Factory, &Data, floor, origin, {1, 0, 0}, 3, 1);
  spiral->SetEndAngleAndPitch(9, 2);
  write(spiral, ZorLoadTopSpiralOperator);
  ZorTopPConicOperator* const conic = ZorCreateTopPConicOperator(Factory, &Data, floor, origin, aside);
  conic->SetTangentsAndParameter({1, 1, 0}, {1, -1, 0}, 0.4);
  write(conic, ZorLoadTopPConicOperator);
  write(CreateTop3DCorner(Factory, &Data, axis, Polyline({{0, 1, 0}, {10, 1, 0}}), 2), ZorLoadTop3DCorner);

  // A fixed seed repeats the same sequence of changes, so a failure can be reproduced.
  std::mt19937 random(1);
  // Gives a number from 0 to count - 1. The count must not be 0, as the subtraction would wrap
  // round to a huge range.
  const auto pick = [&](std::size_t count) { return std::uniform_int_distribution<std::size_t>(0, count - 1)(random); };
  int refused = 0, run = 0;
  const char* const wanted = std::getenv("BRINDLE_FUZZ");
  // The number of changes can be set from the environment for a longer or shorter run.
  const int changes = wanted ? std::atoi(wanted) : 3000;
  for (int count = 0; count < changes; count++) {
    const Record& record = records[pick(records.size())];
    std::vector<std::byte> bytes = record.Bytes;
    // Most changes in the operator's own fields, which stand at the end.
    const std::size_t range = pick(4) ? std::min<std::size_t>(200, bytes.size()) : bytes.size();
    // One to three bytes are changed, counted from the end: with 1000 bytes and a range of 200
    // they lie between 800 and 999. Half of the new values are random, and the rest are 0xff or 0,
    // which make extreme lengths, counts and tags.
    for (std::size_t more = 1 + pick(3); more > 0; more--)
      bytes[bytes.size() - 1 - pick(range)] = pick(2) ? std::byte(pick(256)) : std::byte(pick(2) ? 0xff : 0);
    // In the factory that holds the inputs, or in a fresh one that takes them from the record.
    ZorGeoFactory* const factory = pick(2) ? Factory : ZorCreateQelContainer();
    ZorQelStream reader(bytes, factory);
    try {
      // Owned inside the try block, so the operator is gone before its factory is closed below,
      // also when an error is thrown.
      const std::unique_ptr<ZorTopOperator> loaded(record.Load(reader));
      refused += !loaded;
      if (loaded) {
        // Counted before the run, so an operator that loads and then throws counts as both run and
        // refused. What Run returns does not matter here.
        run++;
        loaded->Run();
      }
    } catch (ZorXHContext&) {
      // An error of this type is an orderly refusal. Any other exception leaves the loop and fails
      // the test.
      refused++;
    }
    if (factory != Factory) ZorCloseQelContainer(factory);
  }
  // Both paths must have been taken often enough for the test to mean something: with 3000
  // changes, more than 150 times each.
  EXPECT_GT(refused, changes / 20);
  EXPECT_GT(run, changes / 20);
}
