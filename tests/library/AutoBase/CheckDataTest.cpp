/*
 * Checks two kinds of object: scans, which hold points with normals grouped into runs, and check
 * data, a set of counters that can travel with a body as an attribute. The scan tests start from
 * the points of MakeScan, then compare them, turn them into a wire body, print them as code or
 * rebuild them from arrays. The check data is saved and read back, summed, dumped and compared. In
 * a comparison the object called holds what is expected and the argument what was found, and an
 * expected -1 stands for a counter that isn't checked.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "stream/ZorQelStream.h"
#include "support/CapturedOutput.h"
#include "support/Solids.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorModelStream.h"

namespace {

using CheckData = ZorVLXAutoBaseCheckData;
using Scan = ZorAutoBaseScan;

// Two runs: three points on a corner, and one alone.
Scan MakeScan(int iType = 1, double iHeight = 0) {
  Scan scan{Scan::ScanType(iType)};
  // An end with no point since the last one opens no empty run: there are three ends here, yet the
  // generated code below lists runs of 3 and 1. The last run is left unclosed and still counts.
  scan.EndOfScan();
  scan.AddPoint({0, 0, iHeight}, {0, 0, 1});
  scan.AddPoint({3, 0, iHeight}, {0, 0, 1});
  scan.AddPoint({3, 4, iHeight}, {0, 1, 0});
  scan.EndOfScan();
  scan.EndOfScan();
  scan.AddPoint({7, 7, iHeight}, {0, 0, 1});
  return scan;
}

TEST(PreviewScans, AreComparedWithinTheTolerance) {
  const Scan scan = MakeScan();
  const Scan near = MakeScan(1, 0.001), otherType = MakeScan(2);
  Scan longer = MakeScan();
  longer.AddPoint({7, 8, 0}, {0, 0, 1});
  // Each point of near lies 0.001 higher, so a tolerance of 0.001 just accepts it and 0.0009
  // doesn't. With a tolerance of 1 the heights can't matter, which leaves the type, or the extra
  // point, as the reason to differ.
  EXPECT_TRUE(scan.IsEqualTo(&near, 0.001));
  EXPECT_FALSE(scan.IsEqualTo(&near, 0.0009));
  EXPECT_FALSE(scan.IsEqualTo(&otherType, 1));
  EXPECT_FALSE(scan.IsEqualTo(&longer, 1));
}

TEST(PreviewScans, ShowAWireForEachRun) {
  const TestFactory factory = MakeFactory();
  ZorTopData topData;
  const ZorBody* const body = MakeScan().CreateBody(factory.get(), topData);
  ASSERT_NE(body, nullptr);
  EXPECT_EQ(body->GetNumberOfDomains(), 1);
  // The run on the corner gives two edges, 3 and 4 long. The run with a single point adds no edge.
  EXPECT_EQ(body->GetCells(1).Size(), 2);
  EXPECT_NEAR(ZorDynMassProperties3D(body).GetLength(), 3 + 4, 1e-9);
}

TEST(PreviewScans, WriteTheTextThatMakesThemAgain) {
  std::ostringstream text;
  ZorQelOutput output(&text);
  MakeScan().GenerateCode(output, "Wire");
  // ScanStart holds places in the flat list of coordinates, counted from 1: the second run comes
  // after 3 points of 3 numbers, so it starts at 3 * 3 + 1 = 10. Both lists of doubles hold 4 * 3
  // = 12 numbers and break the line after the ninth.
  EXPECT_EQ(
      text.str(),
      "  ZorAutoBaseScan *Wire = NULL;\n  if(!Wire)\n  {\n    int NbPoints = 4;\n"
      "    static int NumberOfPointsByScanTab[2] = {3, 1};\n    ZorListOfInt NumberOfPointsByScan(NumberOfPointsByScanTab, 2);\n"
      "    static int ScanStartTab[2] = {1, 10};\n    ZorListOfInt ScanStart(ScanStartTab, 2);\n"
      "    static double CoordsTab[12] = {0, 0, 0, 3, 0, 0, 3, 4, 0, \n      7, 7, 0};\n    ZorListOfDouble Coords(CoordsTab, "
      "12);\n"
      "    static double NormalsTab[12] = {0, 0, 1, 0, 0, 1, 0, 1, 0, \n      0, 0, 1};\n"
      "    ZorListOfDouble Normals(NormalsTab, 12);\n"
      "    Wire = new ZorAutoBaseScan(NbPoints, NumberOfPointsByScan, ScanStart, Coords, Normals);\n  }\n");
}

TEST(PreviewScans, ComeFromArrays) {
  ZorRawCollint counts, starts;
  ZorRawColldouble coordinates, normals;
  for (const int count : {3, 1, 5}) counts.Append(count);  // the last one isn't there
  for (const int start : {1, 10, 13}) starts.Append(start);
  for (const double value : {0, 0, 0, 3, 0, 0, 3, 4, 0, 7, 7, 0}) coordinates.Append(value);
  for (const double value : {0, 0, 1, 0, 0, 1, 0, 1, 0, 0, 0, 1}) normals.Append(value);
  const Scan expected = MakeScan();
  // The number of points limits what is taken: runs of 3 and 1 use up the 4 points, so the run of
  // 5 that would start at 13 must be dropped. A tolerance of 0 asks for exactly the same
  // coordinates.
  EXPECT_TRUE(Scan(Scan::ScanType(1), 4, counts, starts, coordinates, normals).IsEqualTo(&expected, 0));
}

TEST(CheckData, ComesBackWithTheModel) {
  // The model is read into a second factory, so what is found there can only have come through the
  // stream.
  const TestFactory factory = MakeFactory(), other = MakeFactory();
  ZorBody* const body = factory->CreateBody();
  const auto data = ZorHandle<CheckData>::Adopt(new CheckData);
  data->AddCreatedLinearZone();
  // A removal simply subtracts, so a counter still at -1 goes to -2. An addition treats -1 as
  // nothing counted yet and gives 1, not 0.
  data->RemoveCreatedHardZone();
  data->SetNumberOfSewings(5, 4);
  data->SetNumberOfRemainingConicalFaces(3);
  data->AddSuccessfulMetaOperation();
  body->PutAttribute(data);
  ZorQelStream written(factory.get());
  ZorModelWriter writer;
  writer.Add(body);
  writer.Write(written);
  ZorQelStream read(written.GetBytes(), other.get());
  ZorModelReader(other.get()).Read(read);
  const ZorIQelObject* const again = other->FindObject(body->GetPersistentTag());
  ASSERT_NE(again, nullptr);
  const auto* const found = dynamic_cast<const CheckData*>(again->GetAttribute(CheckData::GetId()));
  ASSERT_NE(found, nullptr);
  EXPECT_EQ(found->GetNumberOfCreatedLinearZones(), 1);
  EXPECT_EQ(found->GetNumberOfCreatedHardZones(), -2);
  EXPECT_EQ(found->GetNumberOfSewings(), 5);
  EXPECT_EQ(found->GetNumberOfSuccessfulSewings(), -1);  // isn't saved
  EXPECT_EQ(found->GetNumberOfRemainingConicalFaces(), 3);
  EXPECT_EQ(found->GetNumberOfSuccessfulMetaOperations(), 1);
}

TEST(CheckData, OlderRecordsHoldFewerCounters) {
  ZorQelStream record;
  // After a leading 3 the record gives up four numbers, in the order checked below. The 5 and the
  // 6 must not be taken for later counters, so the checksum still reads -1.
  record.WriteULong("", 3);
  for (const int value : {1, 2, 3, 4, 5, 6}) record.WriteLong("", value);  // what follows isn't its own
  ZorQelStream read(record.GetBytes(), nullptr);
  CheckData data;
  data.UnStream(read);
  EXPECT_EQ(data.GetNumberOfEdgesFilletedByManualBackup(), 1);
  EXPECT_EQ(data.GetNumberOfSewings(), 2);
  EXPECT_EQ(data.GetNumberOfSuccessfullyBuiltSpheres(), 3);
  EXPECT_EQ(data.GetNumberOfSuccessfullyBuiltMultiCvCorners(), 4);
  EXPECT_EQ(data.GetProgressBarCheckSum(), -1);
  EXPECT_EQ(data.GetNumberOfRemainingConicalFaces(), 0);
}

TEST(CheckData, PartsAddUpToTheWhole) {
  CheckData part, whole;
  part.SetNumberOfSewings(3, 2);
  part.SetNumberOfSewedZones(9, 9);
  // Progress states add up to a checksum, here 10 + 25 = 35, which makes 70 once the part has been
  // added twice.
  part.ReportNewProgressBarState(10);
  part.ReportNewProgressBarState(25);
  whole.AddSuccessfullyBuiltSphere();
  // An unset counter in the whole counts as nothing, so the sewings come to 2 * 3 = 6 and not to
  // 5. An unset one in the part leaves the whole alone, as with the sphere. The sewed zones take
  // no part in the sum, which is why they stay at -1.
  for (int i = 0; i < 2; ++i) part.AddToOtherCheckData(whole);
  EXPECT_EQ(whole.GetNumberOfSewings(), 6);
  EXPECT_EQ(whole.GetNumberOfSuccessfulSewings(), 4);
  EXPECT_EQ(whole.GetProgressBarCheckSum(), 70);
  EXPECT_EQ(whole.GetNumberOfSuccessfullyBuiltSpheres(), 1);
  EXPECT_EQ(whole.GetNumberOfSewedZones(), -1);
}

TEST(CheckData, ADumpTellsWhatWasCounted) {
  std::ostringstream text;
  ZorQelOutput output(&text);
  CheckData().Dump(output);
  const std::string head = "ATTRIBUT DE CHECK AUTOFILLET / AUTODRAFT\nVersion = 7\nCheckPreview = 0\n";
  // The text is compared as a whole, so a changed label or another order of lines fails here.
  EXPECT_EQ(text.str(), head +
                            "NumberOfSewings = -1\nNumberOfSuccessfulSewings = -1\nNumbersOfSuccsessfulSewingZones = -1\n"
                            "NumbersOfZonesToSew = -1\nNumberOfSuccessfulMetaOperations = -1\n");
}

// Each counter alone, expected and found.
TEST(CheckData, DifferencesFailWhereTheyWereCounted) {
  // The second count stays 0 on both sides, so that the first alone decides.
  const auto setSewings = [](CheckData& data, int count) { data.SetNumberOfSewings(count, 0); };
  const auto setSpheres = [](CheckData& data, int count) { data.SetNumberOfSuccessfullyBuiltSpheres(count); };
  const auto setFailed = [](CheckData& data, int count) { data.SetNumberOfFailedHardZones(count); };
  const auto setConical = [](CheckData& data, int count) { data.SetNumberOfRemainingConicalFaces(count); };
  const auto setProgress = [](CheckData& data, int count) { data.SetProgressBarCheckSum(count); };
  // Fewer sewings than expected pass, 3 for 5, but more fail, and so does -1 where some were
  // expected. Spheres fail with 1 for 2. No failed zones expected accepts -1 as well as 0 would
  // mean, but not 1. Conical faces fail with 6 for 5 as long as no tolerance is set, while the
  // progress checksum may differ.
  const struct {
    void (*Set)(CheckData&, int);
    int Expected, Found;
    bool IsGood;
  } cases[] = {{setSewings, 5, 3, true}, {setSewings, 5, 6, false}, {setSewings, 5, -1, false}, {setSewings, -1, 6, true},
               {setSpheres, 2, 2, true}, {setSpheres, 2, 1, false}, {setSpheres, -1, 1, true},  {setFailed, 0, -1, true},
               {setFailed, 0, 1, false}, {setFailed, -1, 1, true},  {setConical, 5, 5, true},   {setConical, 5, 6, false},
               {setProgress, 5, 6, true}};
  for (const auto& one : cases) {
    // A capture for each case keeps the reports apart, so a failure shows just the text of its own
    // case.
    const CapturedOutput output;
    CheckData expected, found;
    one.Set(expected, one.Expected);
    one.Set(found, one.Found);
    EXPECT_EQ(expected.CheckResultCheckData(found, nullptr), one.IsGood) << one.Expected << " " << one.Found << output.Get();
  }
  const CapturedOutput output;
  CheckData expected, found;
  // The successful sewings rise from 5 to 6 too, yet the report names only the number of calls.
  expected.SetNumberOfSewings(5, 5);
  found.SetNumberOfSewings(6, 6);
  expected.CheckResultCheckData(found, nullptr);
  EXPECT_EQ(output.Get(),
            "\n########## ZorVLXAutoBaseCheckData::CheckResultCheckData ###########\n"
            "CheckVLXAutoBase ##### not same number of TrimSew called (6/5 awaited)\n"
            "\n########## END OF ZorVLXAutoBaseCheckData::CheckResultCheckData ###########\n");
}

TEST(CheckData, PreviewsAreComparedWhereThereIsAFactory) {
  const CapturedOutput output;
  const TestFactory factory = MakeFactory();
  // The other scan lies 1 higher, which is enough to differ. Both scans are declared before the
  // check data that points to them, so they outlive it.
  Scan scan = MakeScan(), other = MakeScan(1, 1);
  CheckData expected, same, different, none;
  expected.SetCheckPreview(&scan);
  same.SetCheckPreview(&scan);
  different.SetCheckPreview(&other);
  EXPECT_TRUE(expected.CheckResultCheckData(same, factory.get()));
  EXPECT_FALSE(expected.CheckResultCheckData(different, factory.get()));
  EXPECT_FALSE(expected.CheckResultCheckData(none, factory.get()));
  EXPECT_TRUE(expected.CheckResultCheckData(none, nullptr));
}

// Switches are read once, so each case needs a process of its own.
TEST(CheckData, SwitchesChangeWhatIsAccepted) {
  // In this style each exit check runs the test binary again, so a switch that was already read in
  // this process has no influence. The variables have to be set before the check that needs them.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto check = [](int conicalFaces) {
    CheckData expected, found;
    expected.SetNumberOfRemainingConicalFaces(5);
    found.SetNumberOfRemainingConicalFaces(conicalFaces);
    return expected.CheckResultCheckData(found, nullptr) ? 1 : 0;
  };
  setenv("ZorMathDebugMode", "1", 1);
  setenv("ZorAutoDraftConicalFacesTolerance", "2", 1);
  // The exit code packs two answers: 7 adds 1 if it is accepted, 8 adds 2. A code of 1 therefore
  // means that 7 passes, as 5 + 2, and that 8 is one too many.
  EXPECT_EXIT(std::_Exit(check(7) + 2 * check(8)), testing::ExitedWithCode(1), "");
  // The tolerance of 2 is still set, so if 8 passes now, it is this switch that lets it.
  setenv("ZorAutoBaseNoCheckDataValidate", "1", 1);
  EXPECT_EXIT(std::_Exit(check(8)), testing::ExitedWithCode(1), "");
  // Tests that run later in this process would otherwise inherit the switches.
  for (const char* const name : {"ZorMathDebugMode", "ZorAutoDraftConicalFacesTolerance", "ZorAutoBaseNoCheckDataValidate"})
    unsetenv(name);
}

}  // namespace
