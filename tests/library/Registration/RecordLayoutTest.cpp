/*
 * Pins down, digit by digit, the binary records in which operators keep their settings, so that a
 * change of layout shows as a failed comparison. Typically a test creates an operator, moves its
 * settings off their initial values and gives it to a shared check. That check compares the
 * written fields and the output before a run, then loads a second operator from the same digits
 * and wants them back unchanged. Records of earlier layouts are loaded directly and must come out
 * in the present one. Pick operators go through the replay recorder and reader instead, and are
 * run as well.
 */
#include <BRepPrimAPI_MakeBox.hxx>
#include <cstdio>
#include <cstdlib>
#include <sstream>

#include "Registration/ZorOperatorIds.h"
#include "ZorComputePointOnWire.h"
#include "ZorCreateGeodesicLinePtPt.h"
#include "ZorCreateTop3DCorner.h"
#include "ZorDisconnectWireFromSetOfPlane.h"
#include "ZorDistanceBodyBody.h"
#include "ZorHybridVariableOffsetOpe.h"
#include "ZorPickOperator.h"
#include "ZorProjectionWireWire.h"
#include "ZorRegul.h"
#include "ZorTopCompensation.h"
#include "ZorTopConcatenateCrvOperator.h"
#include "ZorTopConcatenateSurOperator.h"
#include "ZorTopCrvToNurbsCrvOperator.h"
#include "ZorTopEdgePropagation.h"
#include "ZorTopExtractEdge.h"
#include "ZorTopExtractFace.h"
#include "ZorTopGeodesicLineOperator.h"
#include "ZorTopHelixOperator.h"
#include "ZorTopPConicOperator.h"
#include "ZorTopPlaneOperator.h"
#include "ZorTopPolarExtremumOperator.h"
#include "ZorTopSpiralOperator.h"
#include "ZorTopSplineOperator.h"
#include "ZorTopSurToNurbsSurOperator.h"
#include "ZorTopUnFoldedAeroOperator.h"
#include "ZorUnFoldedAeroReportLaw.h"
#include "library/BasicTopology/Fixture.h"
#include "topology/ZorReplayReader.h"
#include "topology/ZorReplayRecorder.h"

namespace {

// What operators write behind the base record, field by field in hexadecimal digits.
class RecordLayout : public BasicTopology {
 protected:
  // Each byte gives exactly two lower-case digits, with a leading zero where needed. The offsets
  // in the tests and the pairwise reading in Reload rely on this.
  static std::string ToText(std::span<const std::byte> iBytes) {
    std::string text;
    for (const std::byte byte : iBytes) {
      // Two digits and the terminating null that snprintf adds.
      char digits[3];
      std::snprintf(digits, sizeof digits, "%02x", std::to_integer<unsigned>(byte));
      text += digits;
    }
    return text;
  }
  // The expected texts have blanks between fields for the reader's eye only. They must go before a
  // comparison, and before Reload, which cuts the text into pairs and would otherwise get out of
  // step.
  static std::string WithoutBlanks(std::string iText) {
    std::erase(iText, ' ');
    return iText;
  }
  // The qualified call bypasses virtual dispatch, so only the part that all operators share is
  // written, even for a derived operator. The bytes are copied out because the stream ends with
  // this method.
  std::vector<std::byte> GetBase(ZorTopOperator& ioOperator) {
    ZorQelStream base(Factory);
    ioOperator.ZorTopOperator::WriteInput(base);
    return {base.GetBytes().begin(), base.GetBytes().end()};
  }
  // Writes the whole record, then skips as many bytes as the base part alone takes. This holds
  // only while an operator writes its base first, and equally long both times.
  std::string GetInput(ZorTopOperator& ioOperator) {
    ZorQelStream record(Factory);
    ioOperator.WriteInput(record);
    return ToText(record.GetBytes().subspan(GetBase(ioOperator).size()));
  }
  std::string GetOutput(ZorTopOperator& ioOperator) {
    ZorQelStream record(Factory);
    ioOperator.WriteOutput(record);
    return ToText(record.GetBytes());
  }
  // What an operator writes that was loaded from these fields, with the inputs of the given one.
  std::string Reload(ZorTopOperator& ioOperator, const std::string& iFields) {
    // The fields alone can't be loaded: the reader expects a base record first. Taking it from the
    // given operator also lends the loaded one its inputs, while its settings come from the
    // digits.
    std::vector<std::byte> record = GetBase(ioOperator);
    // Two digits make one byte, so the text must be free of blanks and of even length. "7b01"
    // becomes the bytes 0x7b and 0x01.
    for (std::size_t i = 0; i < iFields.size(); i += 2)
      record.push_back(static_cast<std::byte>(std::stoi(iFields.substr(i, 2), nullptr, 16)));
    ZorQelStream reader(record, Factory);
    short first = 0, second = 0;
    // This has to come before MakeOperator, which is given both numbers as this call leaves them,
    // along with the replay that it returns.
    const auto replay = ZorHandle<ZorExtQelReplay>::Adopt(ioOperator.IsRecordable(first, second));
    const std::unique_ptr<ZorQelOperator> loaded(replay->MakeOperator(ioOperator.GetOperatorId(), reader, first, second));
    // No operator means that the record was not accepted, which tests for unknown versions expect
    // as "refused". An operator of a type outside ZorTopOperator would end the test with
    // std::bad_cast.
    return loaded ? GetInput(dynamic_cast<ZorTopOperator&>(*loaded)) : "refused";
  }
  // Takes the operator over. Before a run its output has fixed values.
  void Expect(ZorTopOperator* iOperator, const char* iInput, const char* iOutput = "") {
    // The operator is deleted when this method returns, so a test can't use its pointer
    // afterwards. Whatever else it needs from the operator, such as a Reload of older fields, has
    // to come before.
    const std::unique_ptr<ZorTopOperator> written(iOperator);
    // A failure here leaves this method only; the test that called it goes on with its next
    // operator.
    ASSERT_TRUE(written);
    SCOPED_TRACE(written->GetOperatorId().GetText());
    const std::string input = WithoutBlanks(iInput);
    EXPECT_EQ(GetInput(*written), input);
    EXPECT_EQ(GetOutput(*written), WithoutBlanks(iOutput));
    // Writing again what was read shows that reader and writer agree on order and width. A field
    // that the reader skips or mixes up comes back with another value, provided the test gave it
    // one that differs from the initial value.
    EXPECT_EQ(Reload(*written, input), input);
  }

  // Members are initialised in the order of their declaration, after the base class that provides
  // the factory. Floor must follow Skin, from whose cells it is made. Some tests also expect
  // numbers of cells as literals, so keep the order and put further bodies at the end.
  ZorBody* const Origin = Point(0, 0, 0);
  ZorBody* const Aside = Point(10, 0, 0);
  ZorBody* const Corner = Point(4, 8, 0);
  ZorBody* const Axis = Polyline({{0, 0, 0}, {0, 0, 10}});
  ZorBody* const Path = Polyline({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}});
  ZorBody* const Skin = SkinOf(BRepPrimAPI_MakeBox(gp_Pnt(-20, -20, 0), gp_Pnt(20, 20, 10)).Shape());
  ZorBody* const Floor = BodyOf(CellsAtHeight<ZorFace>(Skin, 0));
};

}  // namespace

// The fields in front of the model section; the second and third hold the factory's identity.
TEST_F(RecordLayout, BaseRecord) {
  // The level is chosen to be easy to find in the record: 2001 is 0x7d1, which stands low byte
  // first as d1070000.
  ZorTopData data = DataOfLevel(2001);
  const std::unique_ptr<ZorTopOperator> line(ZorCreateTopLineOperatorFromPoints(Factory, &data, Origin, Aside));
  line->SetFreezeMode(0);
  const std::string base = ToText(GetBase(*line));
  // Digits 4 to 19 are the eight bytes of the length and are left out, as are digits 26 to 45, two
  // fields of ten digits each. The comparison resumes at digit 46 and covers the remaining 70
  // digits of interest.
  EXPECT_EQ(base.substr(0, 4) + base.substr(20, 6), "7b01730100");
  EXPECT_EQ(base.substr(46, 70), WithoutBlanks("6cd1070000 6200 6c00000000 4900000000 49020000000300000007000000 4c00000000"));
}

TEST_F(RecordLayout, Lines) {
  // The direction has length 3 and is expected back as 1, 2, 2. It is recorded as given, not as a
  // unit vector, and a change that normalises it earlier would show here.
  ZorTopLineOperator* const direct = ZorCreateTopLineOperatorFromDirection(Factory, &Data, Origin, {1, 2, 2}, 6);
  direct->SetStartLimit(-2);
  direct->SetClosure(1);
  direct->SetSupport(Path);
  Expect(direct,
         "7b010d00000000000000 730100 6c01000000 6c22000000 7b013100000000000000 730100 730100 6400000000000000c0 "
         "640000000000001840 76000000000000f03f00000000000000400000000000000040");
  Expect(ZorCreateTopLineOperatorAngledTangentToWire(Factory, &Data, Origin, Path, Floor, 8, 0.5),
         "7b010d00000000000000 730100 6c00000000 6c00000000 7b012100000000000000 730100 730300 640000000000000000 "
         "640000000000002040 64000000000000e03f");
}

TEST_F(RecordLayout, Points) {
  // Coordinates set after creation go into the fields themselves, as one point of 24 bytes behind
  // its marker, rather than being referred to as a body.
  ZorTopPointOperator* const point = ZorCreateTopPointOperator(Factory, &Data);
  point->SetXYZ(1, 2, 3);
  Expect(point, "7b012100000000000000 730100 6c01000000 70000000000000f03f00000000000000400000000000000840");
}

TEST_F(RecordLayout, Helices) {
  ZorTopHelixOperator* const helix = ZorCreateTopHelixOperator(Factory, &Data, Axis, -1, Aside, 1, 9, 5, 1);
  helix->SetTaperAngle(0.25);
  helix->SetTaperAngleOrientation(-1);
  Expect(helix,
         "7b010d00000000000000 730100 6c00000000 6c00000000 7b013f00000000000000 730100 6cffffffff 64000000000000f03f "
         "640000000000002240 640000000000001440 6c01000000 64000000000000d03f 6cffffffff 730000 730100 730100");
  // With a law the record grows from 0x3f to 0x48 bytes, which is nine more, or three short fields
  // of three bytes each. The pairs of the law, such as 5 and 25, are not among the fields.
  ZorTopHelixOperator* const byLaw = ZorCreateTopHelixOperator(Factory, &Data, Axis, 1, Aside, 0, 9, 5, -1);
  ZorListVal<ZorMathPoint2D> pairs;
  // The pairs are (0, 0), (5, 25) and (9, 81). The last angle is the same 9 that the helix was
  // created with.
  for (const double angle : {0, 5, 9}) pairs.Append({angle, angle * angle});
  byLaw->SetPitchLaw(Factory->CreateLaw(pairs));
  Expect(
      byLaw,
      "7b010d00000000000000 730100 6c00000000 6c00000000 7b014800000000000000 730100 6c01000000 640000000000000000 "
      "640000000000002240 640000000000001440 6cffffffff 640000000000000000 6c01000000 730100 730100 730100 730000 730000 730100");
}

TEST_F(RecordLayout, Spirals) {
  // All three start out equal, so that differences between their records come from the one setter
  // that each of them gets.
  const auto make = [&] { return ZorCreateTopSpiralOperator(Factory, &Data, Floor, Origin, {1, 0, 0}, 3, 1); };
  ZorTopSpiralOperator *const toRadius = make(), *const byAngle = make(), *const byRadius = make();
  // The setter decides the mode, 1, 2 or 3 in the record, and what the last two numbers mean: 9
  // and 5 are angle and radius here, 9 and 2 angle and pitch next, 5 and 2 radius and pitch last.
  // Without the mode the pairs could not be told apart.
  toRadius->SetEndAngleAndEndRadius(9, 5);
  byAngle->SetEndAngleAndPitch(9, 2);
  byRadius->SetEndRadiusAndPitch(5, 2);
  Expect(toRadius,
         "7b010d00000000000000 730100 6c00000000 6c00000000 7b013f00000000000000 730100 "
         "76000000000000f03f00000000000000000000000000000000 640000000000000840 6c01000000 730100 640000000000002240 "
         "640000000000001440");
  Expect(byAngle,
         "7b010d00000000000000 730100 6c00000000 6c00000000 7b013f00000000000000 730100 "
         "76000000000000f03f00000000000000000000000000000000 640000000000000840 6c01000000 730200 640000000000002240 "
         "640000000000000040");
  Expect(byRadius,
         "7b010d00000000000000 730100 6c00000000 6c00000000 7b013f00000000000000 730100 "
         "76000000000000f03f00000000000000000000000000000000 640000000000000840 6c01000000 730300 640000000000001440 "
         "640000000000000040");
}

TEST_F(RecordLayout, Conics) {
  const auto make = [&] { return ZorCreateTopPConicOperator(Factory, &Data, Floor, Origin, Aside); };
  ZorTopPConicOperator *const byTangents = make(), *const byIntersection = make(), *const byPoints = make();
  byTangents->SetTangentsAndParameter({1, 1, 0}, {1, -1, 0}, 0.25);
  byIntersection->SetTangentIntersectionAndParameter(Corner, 0.75);
  // Turns the short field before the last number from 1 to 0. The other two conics keep it at 1,
  // so both values are covered.
  byIntersection->SetRelimitation(false);
  byPoints->SetPassingPointsAndTangent(Corner, Point(6, 7, 0), {1, 1, 0}, 2);
  Expect(byTangents,
         "7b010d00000000000000 730100 6c00000000 6c00000000 7b014d00000000000000 730100 730200 "
         "76000000000000f03f000000000000f03f0000000000000000 76000000000000f03f000000000000f0bf0000000000000000 "
         "64000000000000d03f 730100 64fca9f1d24d62503f");
  Expect(byIntersection,
         "7b010d00000000000000 730100 6c00000000 6c00000000 7b011b00000000000000 730100 730300 64000000000000e83f 730000 "
         "64fca9f1d24d62503f");
  Expect(byPoints,
         "7b010d00000000000000 730100 6c00000000 6c00000000 7b013000000000000000 730100 730600 "
         "76000000000000f03f000000000000f03f0000000000000000 6c02000000 730100 64fca9f1d24d62503f");
}

TEST_F(RecordLayout, Splines) {
  ZorBody* const points[] = {Origin, Aside};
  const ZorMathVector tangents[] = {{0, 1, 0}, {0, 2, 0}}, curvatures[] = {{0, 0, 1}, {0, 0, 2}};
  const int impositions[] = {2, 6};
  // Vectors are grouped by kind, not by point: both tangents, then both curvatures, then both
  // impositions. The plain spline below lacks them all and takes 25 bytes; four vectors of 25
  // bytes and two integers of 5 add 110, which gives the 135, or 0x87, of this record.
  Expect(ZorCreateTopStableSplineOperator(Factory, &Data, 2, points, tangents, curvatures, impositions),
         "7b010d00000000000000 730100 6c00000000 6c00000000 7b018700000000000000 730100 6c02000000 730000 6c01000000 730100 "
         "730100 730100 760000000000000000000000000000f03f0000000000000000 76000000000000000000000000000000400000000000000000 "
         "7600000000000000000000000000000000000000000000f03f 76000000000000000000000000000000000000000000000040 6c02000000 "
         "6c06000000");
  ZorTopSplineOperator* const plain = ZorCreateTopSplineOperator(Factory, &Data, 2, points);
  // The mode is the short field behind the number of points, 0 for the spline above and 1 here.
  // The three fields at the end are 0, for arrays that were not given.
  plain->SetSplineMode(1);
  Expect(plain,
         "7b010d00000000000000 730100 6c00000000 6c00000000 7b011900000000000000 730100 6c02000000 730100 6c00000000 730000 "
         "730000 730000");
}

TEST_F(RecordLayout, Corners) {
  const auto make = [&] { return CreateTop3DCorner(Factory, &Data, Axis, Path, 2); };
  ZorTopCorner *const automatic = make(), *const directed = make();
  for (const int input : {1, 2}) {
    directed->SetCurvatureOrientation(input == 1 ? 1 : -1, input);
    directed->SetTangentOrientation(input == 1 ? -1 : 1, input);
  }
  directed->SetBeginOfCorner(2);
  directed->SetTensions({0.5, 2});
  // An initial direction is written as three separate numbers of 9 bytes, not as one vector. The
  // record grows by 27 bytes, from 0x43 to 0x5e, and the flag in front of the direction changes
  // from 1 to 0.
  directed->SetInitialDirection({0, 1, 0});
  Expect(automatic,
         "7b014300000000000000 730100 640000000000000040 6c00000000 6c00000000 6c00000000 6c00000000 6c00000000 6c00000000 "
         "6c00000000 64000000000000f03f 64000000000000f03f 6201");
  Expect(directed,
         "7b015e00000000000000 730100 640000000000000040 6c01000000 6cffffffff 6cffffffff 6c01000000 6c02000000 6c00000000 "
         "6c00000000 64000000000000e03f 640000000000000040 6200 640000000000000000 64000000000000f03f 640000000000000000");
}

TEST_F(RecordLayout, Planes) {
  const auto make = [&] { return ZorCreateTopPlaneByLineAngularOperator(Factory, &Data, Floor, Path, 0.5); };
  ZorTopPlaneOperator *const plain = make(), *const directed = make();
  // The reference normal is optional. Without it a 0 ends the record; with it the 0 becomes 1 and
  // a vector of 25 bytes follows, so 0x12 becomes 0x2b.
  directed->SetNormPlaneRef({0, 0, 1});
  Expect(plain, "7b011200000000000000 730100 730000 64000000000000e03f 730000");
  Expect(directed,
         "7b012b00000000000000 730100 730000 64000000000000e03f 730100 7600000000000000000000000000000000000000000000f03f");
}

TEST_F(RecordLayout, Geodesics) {
  // The first length is negative on purpose: its sign has to survive, as does the direction, which
  // is not of unit length.
  Expect(ZorCreateTopGeodesicLineOperatorFromDirection(Factory, &Data, Skin, Origin, {1, 2, 0}, -3, 4),
         "7b012e00000000000000 730100 6400000000000008c0 640000000000001040 76000000000000f03f00000000000000400000000000000000");
  ZorTopGeodesicPtPt* const between = ZorCreateGeodesicLinePtPt(Factory, &Data, Origin, Aside, Skin);
  between->SetLengths(2, 3);
  Expect(between, "7b011500000000000000 730100 640000000000000040 640000000000000840");
}

TEST_F(RecordLayout, PointsOnWires) {
  Expect(ZorCreateComputePointOnWire(Factory, &Data, Path, 0.25), "7b010c00000000000000 730100 64000000000000d03f",
         "7b011c00000000000000 730100 70000000000000000000000000000000000000000000000000");
}

TEST_F(RecordLayout, Extractions) {
  // The operators get the addresses of these lists, which therefore live until the end of the
  // test, longer than either operator.
  const ZorListPtrZorCell edges = Path->GetCells(1), faces = Floor->GetCells(2);
  auto* const joined = new ZorTopExtractEdge(Factory, &Data, &edges, 0);
  joined->DoEdgeAssembly();
  Expect(joined, "7b010b00000000000000 730100 730000 6c01000000");
  Expect(new ZorTopExtractFace(Factory, &Data, &faces, 1), "7b010b00000000000000 730100 730100 6c00000000");
}

TEST_F(RecordLayout, EdgePropagations) {
  ZorTopEdgePropagation* const propagation = ZorCreateTopEdgePropagation(Factory, &Data, Floor, Floor->GetCells<ZorEdge>()[1]);
  propagation->SetReferenceFace(Floor->GetCells<ZorFace>()[1], -1);
  propagation->SetBoundaryMode(1);
  propagation->SetContinuity(2);
  const double tolerances[] = {0.0625, 0.03125, 0.5};
  // Kinds of tolerance count from 0, while the lists of cells above count from 1: Floor has a
  // single face, and it is taken with [1]. The tolerances are powers of two, so their digits are
  // exact and free of rounding.
  for (int kind = 0; kind < 3; kind++) propagation->SetTolerance(kind, tolerances[kind]);
  Expect(propagation,
         "7b012a00000000000000 730200 730100 730200 64000000000000b03f 64000000000000a03f 64000000000000e03f 730100 73ffff",
         "7b011b00000000000000 730400 730000 730000 640000000000000000 640000000000000000");
}

TEST_F(RecordLayout, PolarExtrema) {
  Expect(ZorCreateTopPolarExtremumOperator(Factory, &Data, Path, Floor, Corner, {0, 1, 0}, MaxPolarRadius),
         "7b012b00000000000000 730100 760000000000000000000000000000f03f0000000000000000 6c02000000 6c29000000 6c29000000",
         "7b011900000000000000 730100 490100000000000000 4401000000000000000000f0bf");
}

TEST_F(RecordLayout, Concatenations) {
  ZorTopConcatenateCrvOperator* const edges = ZorCreateTopConcatenateCrvOperator(Factory, &Data, Path);
  edges->SetTolerance(0.25);
  edges->SetConcatenationMode(1);
  Expect(edges, "7b011100000000000000 730100 64000000000000d03f 6c01000000");

  const ZorListPtrZorFace faces = Skin->GetCells<ZorFace>();
  ZorTopConcatenateSurOperator* const two = ZorCreateTopConcatenateSurOperator(Factory, &Data, Skin, faces[1], faces[3]);
  two->SetTolerance(0.25);
  Expect(two, "7b010c00000000000000 730100 64000000000000d03f");

  // The lists differ in length, two faces and one, so that the sizes at the end of the record, 2
  // and then 1, show which list comes first. The number of lists itself stands right behind the
  // version.
  ZorListPtrZorFace lists[] = {ZorListPtrZorFace(faces[1]), ZorListPtrZorFace(faces[2])};
  lists[0].Append(faces[3]);
  ZorTopConcatenateSurOperator* const grid = ZorCreateTopConcatenateSurOperator(Factory, &Data, Skin, 2, lists);
  grid->SetTolerance(0.25);
  grid->SetObjectiveContinuity(2);
  grid->SetKindOfContinuity(0);
  grid->SetNoShapeOptimisation();
  grid->SetMaxAngle(0.5);
  Expect(grid,
         "7b013600000000000000 730100 6c02000000 6c00000000 6c00000000 64000000000000d03f 64000000000000e03f 6c02000000 "
         "49020000000200000001000000");
}

TEST_F(RecordLayout, Conversions) {
  ZorTopCrvToNurbsCrvOperator* const curve =
      ZorCreateTopCrvToNurbsCrvOperator(Factory, &Data, Path, static_cast<ZorCell*>(Path->GetCells<ZorEdge>()[2]));
  curve->SetTolerance(0.25);
  curve->SetMaxDegree(5);
  curve->SetMaxArcs(7);
  curve->Set3DOutputDimension(1);
  curve->SetRationalAbility(1);
  curve->SetSideContinuity(2);
  curve->StoreCheckInformation();
  Expect(curve,
         "7b013400000000000000 730100 6c01000000 6c00000000 64000000000000d03f 6c05000000 6c07000000 6c01000000 6c01000000 "
         "6c02000000 6c01000000");

  const ZorListPtrZorFace faces = Skin->GetCells<ZorFace>();
  ZorTopSurToNurbsSurOperator* const surface = ZorCreateTopSurToNurbsSurOperator(Factory, &Data, Skin, &faces);
  surface->SetTolerance(0.25);
  // Degrees and arcs get four different values, 5 to 8, so that an exchange of U and V, or of
  // degree and arcs, can't pass unnoticed.
  surface->SetMaxDegreeU(5);
  surface->SetMaxDegreeV(6);
  surface->SetMaxArcsU(7);
  surface->SetMaxArcsV(8);
  surface->SetRational(0);
  surface->SetSideContinuity(2);
  surface->StoreCheckInfo();
  Expect(surface,
         "7b012f00000000000000 730200 64000000000000d03f 6c05000000 6c06000000 6c07000000 6c08000000 6c00000000 6c02000000 "
         "6c01000000");
}

// The first ones had no orientation of the reference face, and no continuity at the sides.
TEST_F(RecordLayout, EarlierVersions) {
  const std::unique_ptr<ZorTopOperator> propagation(
      ZorCreateTopEdgePropagation(Factory, &Data, Floor, Floor->GetCells<ZorEdge>()[1]));
  const std::string tolerances = "64000000000000b03f 64000000000000a03f 64000000000000e03f ";
  // The old record has 0x27 bytes and the new one 0x2a. The three bytes more are the orientation
  // at the end, which becomes 1 when the record doesn't tell it.
  EXPECT_EQ(Reload(*propagation, WithoutBlanks("7b012700000000000000 730100 730100 730200 " + tolerances + "730000")),
            WithoutBlanks("7b012a00000000000000 730200 730100 730200 " + tolerances + "730000 730100"));

  const ZorListPtrZorFace faces = Skin->GetCells<ZorFace>();
  const std::unique_ptr<ZorTopOperator> surface(ZorCreateTopSurToNurbsSurOperator(Factory, &Data, Skin, &faces));
  const std::string bounds = "64000000000000d03f 6c05000000 6c06000000 6c07000000 6c08000000 6c01000000 ";
  // Here the new field is not the last one. Continuity goes in as 0 in front of the check
  // information, so the reader has to know the version to give the final 1 of the old record to
  // the right setting.
  EXPECT_EQ(Reload(*surface, WithoutBlanks("7b012a00000000000000 730100 " + bounds + "6c01000000")),
            WithoutBlanks("7b012f00000000000000 730200 " + bounds + "6c00000000 6c01000000"));
}

TEST_F(RecordLayout, Distances) {
  using Distance = ZorDistanceBodyBody;
  const auto make = [&] {
    return ZorCreateDistanceBodyBody(Factory, &Data, Origin, Path, Distance::Maximum, Distance::General, 1);
  };
  ZorDistanceBodyBody *const whole = make(), *const cells = make();
  whole->SetReferencePoint({1, 2, 3});
  // Each list of cells is written as its count and then its numbers: one vertex for Origin, three
  // for Path. That is four integers of 5 bytes more than the record without cells, 0x44 against
  // 0x30. The numbers are literals and rest on the order in which the fixture makes its bodies.
  cells->SetTargetCells(Origin->GetCells(0), Path->GetCells(0));
  Expect(whole,
         "7b013000000000000000 730400 730100 730200 64000000000000f03f 640000000000000040 640000000000000840 6201 6c00000000 "
         "6c00000000",
         "70000000000000000000000000000000000000000000000000 70000000000000000000000000000000000000000000000000 "
         "640000008080844e41 6200");
  Expect(cells,
         "7b014400000000000000 730400 730100 730200 640000000000000000 640000000000000000 640000000000000000 6200 6c01000000 "
         "6c02000000 6c03000000 6c17000000 6c1b000000 6c20000000",
         "70000000000000000000000000000000000000000000000000 70000000000000000000000000000000000000000000000000 "
         "640000008080844e41 6200");
}

TEST_F(RecordLayout, Unfolding) {
  ZorRawColldouble angles, abscissae;
  for (const double angle : {0.5, 0.25}) angles.Append(angle);
  for (const double abscissa : {0.0, 1.0}) abscissae.Append(abscissa);
  const auto make = [&] {
    ZorTopUnFoldedAeroOperator* const unfolding = ZorCreateTopUnFoldedAeroOperator(Factory, &Data);
    unfolding->SetBodyToTransform(Origin);
    unfolding->SetRefCurves(Path, Axis);
    unfolding->SetSurfSupports(Skin, Floor);
    return unfolding;
  };
  // Declared ahead of the operator that is given its address, and still there when Expect deletes
  // that operator.
  const std::unique_ptr<ZorUnFoldedAeroReportLaw> law(ZorCreateUnFoldedAeroGlobalReportLaw(Factory, Newest, Axis, Path));
  ZorTopUnFoldedAeroOperator* const full = make();
  full->SetSpnCurves(Axis, Path);
  full->SetShellTarget(Floor);
  full->SetInitPoint(Aside, Corner);
  full->SetMAPVectors({0, 1, 0}, {0, 0, 1});
  full->SetCompensation(1, angles, abscissae);
  full->SetWhichSens(2);
  full->SetActivateMapping(1);
  full->SetDistanceToProject(0.5);
  full->SetReportLaw(law.get());
  // Compared with the bare operator below, 0x3a or 58 bytes, this record has two vectors (50
  // bytes), two angles and two abscissae (36) and four numbers of the law (36) more. That makes
  // 180, or 0xb4. Counts and flags are there in both, as 0 where nothing was set.
  Expect(full,
         "7b01b400000000000000 730600 6201 760000000000000000000000000000f03f0000000000000000 "
         "7600000000000000000000000000000000000000000000f03f 6c01000000 6c02000000 64000000000000e03f 64000000000000d03f "
         "6c02000000 640000000000000000 64000000000000f03f 6200 6201 6201 6200 6201 730200 6201 64000000000000e03f 6201 6201 "
         "6c01000000 6c02000000 640000000000000000 640000000000000000 64000000000000f03f 64000000000000f03f");
  const std::string none = "6200 6c00000000 6c00000000 6c00000000 6200 ", distance = "64000000000000f0bf ";
  // The joined text is a temporary, but it lives until the end of the whole statement, so the
  // pointer stays valid throughout Expect. The distance is -1 as long as nobody sets it.
  Expect(make(), ("7b013a00000000000000 730600 " + none + "6201 6200 6200 6200 730000 6200 " + distance +
                  "6200 6200 6c00000000 6c00000000")
                     .c_str());

  ZorTopCompensation* const compensation = ZorCreateTopCompensation(Factory, &Data, Floor, Axis);
  compensation->SetBodyToCompensate(Path);
  compensation->SetAngleCompensation(angles, abscissae);
  compensation->SetApplyMode(2);
  Expect(compensation,
         "7b013b00000000000000 730100 6c01000000 6c02000000 64000000000000e03f 64000000000000d03f 6c02000000 640000000000000000 "
         "64000000000000f03f 6c02000000");
  ZorProjectionWireWire* const projection = ZorCreateProjectionWireWire(Factory, &Data, Path, Axis);
  projection->SetInitPoints(Aside, Origin);
  projection->SetSamplingMode(3);
  Expect(projection, "7b010a00000000000000 730200 6c03000000 6200");
  ZorListPtr<ZorIQelObject> planes;
  planes.Append(Floor);
  // Wires, plane and list are all inputs, and there is nothing else to set. Behind the base record
  // only the version is left, three bytes long.
  Expect(ZorCreateDisconnectWireFromSetOfPlane(Factory, &Data, Path, Floor, Axis, &planes), "7b010300000000000000 730100");
}

// The first ones had no corner check, then no spines, initial points and report law; the shells were told by their number.
TEST_F(RecordLayout, EarlierUnfoldings) {
  const std::unique_ptr<ZorTopUnFoldedAeroOperator> unfolding(ZorCreateTopUnFoldedAeroOperator(Factory, &Data));
  unfolding->SetBodyToTransform(Origin);
  unfolding->SetRefCurves(Path, Axis);
  unfolding->SetSurfSupports(Skin, Floor);
  // The two oldest records have no flags for the shells, yet the results below expect both as
  // present. They can be found only because this operator, whose base record is lent to the old
  // fields, has them.
  unfolding->SetShellStart(Skin);
  unfolding->SetShellTarget(Floor);
  const std::string none = "6200 6c00000000 6c00000000 6c00000000 6200 ", rest = "730100 6200 640000000000000040 ";
  const auto expect = [&](const std::string& size, const std::string& fields, const std::string& now) {
    // The length has eight bytes, low byte first, so two digits and seven zero bytes are enough
    // for sizes below 256. Each size must match its fields: version 1 has 3 + 19 + 14 = 36 bytes,
    // or 0x24.
    const std::string written = "7b01" + size + "00000000000000 " + fields;
    EXPECT_EQ(Reload(*unfolding, WithoutBlanks(written)), WithoutBlanks("7b013a00000000000000 730600 " + now)) << fields;
  };
  const std::string noLaw = "6c00000000 6c00000000";
  // Version 1 gains four flags, an empty last pair and an empty law. What follows moves behind the
  // new flags unchanged, up to the present 58 bytes, or 0x3a.
  expect("24", "730100 " + none + rest, none + "6200 6200 6201 6201 " + rest + "6200 6200 " + noLaw);
  expect("26", "730200 " + none + "6201 " + rest, none + "6201 6200 6201 6201 " + rest + "6200 6200 " + noLaw);
  expect("2c", "730300 " + none + "6201 6200 6201 6201 " + rest, none + "6201 6200 6201 6201 " + rest + "6200 6200 " + noLaw);
  expect("2e", "730400 " + none + "6201 6200 6201 6201 " + rest + "6200",
         none + "6201 6200 6201 6201 " + rest + "6200 6200 " + noLaw);
  // A law was only said to be there.
  EXPECT_EQ(
      Reload(*unfolding, WithoutBlanks("7b013000000000000000 730500 " + none + "6201 6200 6201 6201 " + rest + "6200 6201")),
      WithoutBlanks(
          "7b015e00000000000000 730600 " + none + "6201 6200 6201 6201 " + rest +
          "6200 6201 6c01000000 6c02000000 640000000000000000 640000000000000000 64000000000000f03f 64000000000000f03f"));
  // Version 6 is the present one. A record with a higher number must not be read as if its fields
  // were known, so no operator comes of it.
  EXPECT_EQ(Reload(*unfolding, WithoutBlanks("7b010300000000000000 730700")), "refused");

  const std::unique_ptr<ZorTopOperator> projection(ZorCreateProjectionWireWire(Factory, &Data, Path, Axis));
  // The first version had nothing but its number. The sampling mode and the flag behind it come
  // out as 0, which takes the length from 3 to 10 bytes.
  EXPECT_EQ(Reload(*projection, WithoutBlanks("7b010300000000000000 730100")),
            WithoutBlanks("7b010a00000000000000 730200 6c00000000 6200"));
}

// Bodies that are no inputs to the run stand by their tags.
TEST_F(RecordLayout, VariableOffsets) {
  ZorHybridVariableOffsetOpe* const offset = ZorCreateTopHybridVariableOffset(&Data, Skin);
  // These are passed by address because a null pointer has a meaning of its own: no value given.
  // Axis shows it below, with two 0 fields where Path has a 1 and a number twice.
  const double two = 2, half = 0.5;
  offset->AppendSubBody(Floor, -1, Floor->GetCells<ZorFace>(), &two);
  offset->AppendWireBody(Path, &half, &two);
  offset->AppendWireBody(Axis, nullptr, nullptr);
  offset->AppendVertexBody(Aside, 2);
  offset->AppendMediumWireBody(Polyline({{1, 1, 0}, {2, 2, 0}}), 0.5);
  offset->SetLayDownTolerance(0.5);
  offset->SetTangentMultiConstantAllowedMode(1);
  const std::string input = GetInput(*offset);
  // Tags are asked for rather than written down as literals, so this test doesn't depend on how
  // many objects were made before. The bytes are taken as they lie in memory, which agrees with
  // the record on machines that store the low byte first.
  const auto tag = [](const ZorIQelObject* iObject) {
    const std::uint32_t value = iObject->GetPersistentTag();
    return "4c" + ToText(std::as_bytes(std::span(&value, 1)));
  };
  const std::string half64 = "64000000000000e03f", two64 = "640000000000000040", none = "730000", one = "730100";
  const std::string fields = "730700 6c01000000" + tag(Floor) + "73ffff" + one + two64 + "6c01000000" +
                             tag(Floor->GetCells<ZorFace>()[1]) + "6c02000000" + tag(Path) + one + half64 + one + two64 +
                             tag(Axis) + none + none + "6c01000000" + tag(Aside) + two64 + none + one + none + none + one +
                             "730300" + half64 + "6c01000000";
  // Twenty digits are the marker and the length, which are passed over along with whatever follows
  // the listed fields. Those digits are still covered by the next line, where they must survive
  // loading and writing.
  EXPECT_EQ(input.substr(20, WithoutBlanks(fields).size()), WithoutBlanks(fields));
  Expect(offset, input.c_str());
}

TEST_F(RecordLayout, RegularisedFaces) {
  auto* const regul = new ZorRegul(&Data, Skin);
  ZorFace* const face = Skin->GetCells<ZorFace>()[1];
  regul->SetProblemFace(face, 2);
  regul->SetOffsetValue(0.5);
  regul->SetDeviationAllowed(2);
  // Set here, yet the record of the first version below comes back with a 0 for it. Settings come
  // from the fields that are read, never from the operator that lends its base.
  regul->SetLocalRegularization(1);
  const std::uint32_t tag = face->GetPersistentTag();
  const std::string problems = "6c01000000 6c" + ToText(std::as_bytes(std::span(&tag, 1))) + "6c02000000",
                    lengths = "64000000000000e03f 640000000000000040 6c00000000";
  // The first version doesn't know of parts, and faces that are gone are passed over.
  EXPECT_EQ(Reload(*regul, WithoutBlanks("7b012900000000000000 730100 " + problems + lengths)),
            WithoutBlanks("7b012b00000000000000 730200 " + problems + lengths + "6200"));
  EXPECT_EQ(Reload(*regul, WithoutBlanks("7b010300000000000000 730300")), "refused");
  // Comes last because Expect deletes the operator that the two lines above still need. Its final
  // flag is 1, from the local regularization.
  Expect(regul, WithoutBlanks("7b012b00000000000000 730200 " + problems + lengths + "6201").c_str());
}

// Pick operators record themselves when they go, in debug mode.
TEST_F(RecordLayout, Picks) {
  constexpr const char* switches[] = {"ZorMathDebugMode", "ZorPickOperatorRecordMode"};
  // Both switches have to be on before the operator is created and until it is gone. They are
  // removed afterwards, since the environment belongs to the whole process and so to other tests
  // as well.
  for (const char* one : switches) setenv(one, "1", 1);
  std::stringstream file;
  ZorReplayRecorder::Start(file);
  {
    // The inner block ends the life of this operator, and with it comes the record. That must
    // happen after Start and before Stop.
    const std::unique_ptr<ZorPickOperator> pick(ZorCreatePickOperator(*Newest));
    // The first has no arguments and leaves the body where it is. The second has the same axes but
    // moves by 30 along x.
    const ZorMathTransformation here, there({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {30, 0, 0});
    const ZorTessSettings settings(0.5f, 4, 0.25f);
    pick->AddBody(Path, &here, &settings, 7);
    pick->AddBodyInstance(&there, 8);
    pick->SetMaxDepthLevel(2);
    pick->SetApertureRadius(0.5);
    pick->Pick({5, 0.25, -5}, {0, 0, 1});
  }
  ZorReplayRecorder::Stop();
  for (const char* one : switches) unsetenv(one);
  ZorReplayReader reader(file);
  // Next has to come first, as it makes the operator available. Without one the test ends here,
  // before the pointer is followed.
  ASSERT_TRUE(reader.Next() && reader.GetOperator());
  auto& replayed = dynamic_cast<ZorTopOperator&>(*reader.GetOperator());
  EXPECT_EQ(
      GetInput(replayed),
      WithoutBlanks(
          "7b014801000000000000 530100 6c02000000 6c01000000 6c0f000000 "
          "74000000000000f03f000000000000000000000000000000000000000000000000000000000000f03f0000000000000000000000000000000000"
          "00000000000000000000000000f03f000000000000000000000000000000000000000000000000 6201 730100 660000003f 6600008040 "
          "660000803e 4c07000000 6c01000000 6c1d000000 "
          "74000000000000f03f000000000000000000000000000000000000000000000000000000000000f03f0000000000000000000000000000000000"
          "00000000000000000000000000f03f0000000000003e4000000000000000000000000000000000 6200 4c08000000 6c01000000 "
          "700000000000001440000000000000d03f00000000000014c0 7600000000000000000000000000000000000000000000f03f 4c01000000 "
          "64000000000000e03f 6c00000000"));
  // The inputs are compared before the run and the output after it. The pick passes the first edge
  // of Path at a distance of 0.25, inside the aperture of 0.5, and meets its height after 5. The
  // instance with number 8 lies between x = 30 and 40, out of reach, so only number 7 is found.
  replayed.Run();
  EXPECT_EQ(
      GetOutput(replayed),
      WithoutBlanks(
          "6c01000000 700000000000001440000000000000d03f00000000000014c0 7600000000000000000000000000000000000000000000f03f "
          "4c01000000 64000000000000e03f 6c03000000 6c09000000 640000000000001440 64000000000000d03f 64000000000000f03f "
          "6c01000000 4c07000000 6c02000000 640000000000001440 64000000000000d03f 64000000000000f03f 6c01000000 4c07000000 "
          "6c01000000 640000000000001440 64000000000000d03f 64000000000000f03f 6c01000000 4c07000000"));
}
