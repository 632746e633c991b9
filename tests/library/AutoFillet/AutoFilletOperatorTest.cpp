/*
 * Builds small solids and open skins with Open CASCADE, turns them into bodies of the modeller and
 * checks what the automatic fillet operator does with them. A test creates an operator on a body,
 * sets radii, faces, partings and limits, calls Run and then looks at the error id, the warning,
 * the result body or the objects left in the factory. The fixture supplies the shared factory and
 * data, the way through a written record and back, and the list of living objects. Options have to
 * be set before Run. The tests that compare object lists first remove the result body, as it
 * belongs to the factory and outlives its operator. Expected volumes are worked out by hand from
 * the path of the rolling ball.
 */
#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeSolid.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepFilletAPI_MakeChamfer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Solid.hxx>
#include <cmath>
#include <cstdlib>
#include <gp_Pln.hxx>
#include <sstream>

#include "ZorAutoBaseScan.h"
#include "ZorAutoFilletScan.h"
#include "ZorTopAutoFilletParting.h"
#include "ZorTopMetaAutoFillet.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelProgressBar.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/CapturedOutput.h"
#include "support/OpenSkin.h"
#include "support/Operators.h"
#include "support/Replay.h"
#include "support/Solids.h"

namespace {

// The skin without the face of that number, from 1.
TopoDS_Shape Open(const TopoDS_Shape& iSolid, int iFace) {
  // The captured number is counted down by one per face asked about, so the answer is yes just
  // once, when it reaches zero. With 6 the sixth face goes; this relies on each face being asked
  // about once and in order.
  return OpenSkin(iSolid, [&](const TopoDS_Face&) { return --iFace == 0; });
}

class AutoFilletOperator : public Operators {
 protected:
  // Each call makes a new body in the factory, so two calls give two cubes whose faces and edges
  // are different objects.
  ZorBody* MakeCube() const { return ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 100, 100})); }
  std::unique_ptr<ZorTopAutoFillet> Create(ZorBody* iBody, double iConvexRadius, double iConcaveRadius) {
    return std::unique_ptr<ZorTopAutoFillet>(ZorCreateTopAutoFillet(Factory, &Data, iBody, iConvexRadius, iConcaveRadius));
  }
  // The bytes are copied out because the stream that holds them ends with this method.
  std::vector<std::byte> Write(ZorTopOperator& ioOperator) const {
    ZorQelStream stream(Factory);
    ioOperator.WriteInput(stream);
    return {stream.GetBytes().begin(), stream.GetBytes().end()};
  }
  // The pointer is null if the record is refused, so a test has to check it before use.
  std::unique_ptr<ZorTopAutoFillet> Load(std::span<const std::byte> iBytes) const {
    ZorQelStream stream(iBytes, Factory);
    return std::unique_ptr<ZorTopAutoFillet>(ZorLoadTopAutoFillet(stream));
  }
  static std::string DumpOf(ZorTopOperator& ioOperator) {
    std::ostringstream text;
    ZorQelOutput output(&text);
    ioOperator.Dump(output);
    return text.str();
  }

  // A new point serves as a probe: its tag bounds the search, which relies on tags that grow with
  // each new object. The loop stops before that tag, so the probe itself isn't listed and two
  // calls with nothing made in between give equal lists.
  std::vector<std::uint32_t> ListObjects() const {
    const std::uint32_t newest = ZorTemporary<ZorPoint>(Factory->CreatePoint(ZorMathPoint()))->GetPersistentTag();
    std::vector<std::uint32_t> tags;
    for (std::uint32_t tag = 1; tag < newest; tag++)
      if (Factory->FindObject(tag)) tags.push_back(tag);
    return tags;
  }

  // Has to stand before Data, which is built from it: members are initialised in the order of
  // their declaration.
  ZorHandle<ZorSoftwareConfiguration> Configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  // Operators made by Create get the address of this object, so all those of one test share one
  // configuration.
  ZorTopData Data{Configuration};
};

TEST_F(AutoFilletOperator, RefusesRadiiThatAreNone) {
  ZorBody* const cube = MakeCube();
  // Not a number fails every comparison, so a plain test for "less than the limit" would let it
  // pass; infinity passes a lower limit too. Both have to be refused like zero and negative
  // values.
  for (const double radius : {0.0, 1e-6, -5.0, std::nan(""), HUGE_VAL}) {
    EXPECT_EQ(ErrorOf([&] { Create(cube, radius, 5)->Run(); }), "TopOpInAutoFilletTooSmallInputRadius_6125") << radius;
    EXPECT_EQ(ErrorOf([&] { Create(cube, 5, radius)->Run(); }), "TopOpInAutoFilletTooSmallInputRadius_6125") << radius;
    const auto fillet = Create(cube, 5, 5);
    // The same bad radius twice, once tied to an edge and once tied to nothing.
    ZorAutoFilletRadiusData withEdge{nullptr, CellOf<ZorEdge>(cube), radius}, without{nullptr, nullptr, radius};
    fillet->SetRadData(&withEdge);
    EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "TopOpInAutoFilletTooSmallInputRadius_6125") << radius;
    // This has to take the place of the data set before. Were the entry with the edge still in
    // force, the next run would fail with the same error again.
    fillet->SetRadData(&without);  // says nothing
    fillet->SetPreviewOnly(true);
    EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "") << radius;
    // One level below the one that brought radii for single edges. There the bad radius of the
    // edge is ignored, and the run succeeds with the two general radii of 5.
    ZorTopData older(
        ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(ZorQelVersionLevel_AutoFillet_MultiRadius - 1)));
    const std::unique_ptr<ZorTopAutoFillet> withoutOwnRadii(ZorCreateTopAutoFillet(Factory, &older, cube, 5, 5));
    withoutOwnRadii->SetRadData(&withEdge);
    withoutOwnRadii->SetPreviewOnly(true);
    EXPECT_EQ(ErrorOf([&] { withoutOwnRadii->Run(); }), "") << radius;
  }
}

TEST_F(AutoFilletOperator, ComesBackFromItsRecord) {
  ZorBody* const cube = MakeCube();
  const std::unique_ptr<ZorTopVLXAutoFillet> fillet(ZorCreateTopVLXAutoFillet(Factory, &Data, cube, 5, 3));
  fillet->AddKeepFace(CellOf<ZorFace>(cube, 2));
  fillet->AddKeepFace(nullptr);  // isn't counted
  fillet->AddRemoveFace(CellOf<ZorFace>(cube, 3));
  fillet->AddRemoveFace(CellOf<ZorFace>(cube, 4));
  fillet->AddOnlyFace(CellOf<ZorFace>(cube, 5));
  const std::unique_ptr<ZorTopAutoFilletParting> parting(ZorCreateTopAutoFilletCrossParting(MakeCube()));
  fillet->AddPartingElement(parting.get());
  fillet->FitTrimRibbon(true);
  fillet->SetDoNotForceParanoidMode();
  fillet->SetMinRadiusForCheck(0.5);
  fillet->SetFatalMinRadiusForCheck(0.25);
  // The first pass records the operator without a radius for a single edge, the second with one,
  // so both forms of the record are read back.
  for (const bool isNewer : {false, true}) {
    ZorAutoFilletRadiusData radius{nullptr, CellOf<ZorEdge>(cube, 7), 2};
    if (isNewer) fillet->SetRadData(&radius);
    const std::vector<std::byte> bytes = Write(*fillet);
    const std::unique_ptr<ZorTopAutoFillet> loaded = Load(bytes);
    ASSERT_NE(loaded, nullptr);
    // The dump compares what the operators hold in readable form; writing the loaded one again
    // then shows that no byte got lost or changed its place.
    EXPECT_EQ(DumpOf(*loaded), DumpOf(*fillet));
    EXPECT_EQ(Write(*loaded), bytes);
    // Records cut off after 0, 7, 14 and so on bytes. Loading may give null or an operator, which
    // is deleted at once, but an exception or a crash would fail the test.
    for (std::size_t size = 0; size < bytes.size(); size += 7) Load(std::span(bytes).first(size));  // harmless, whatever it gives
  }
}

// Whoever looks for the cause of a failure runs its record.
TEST_F(AutoFilletOperator, FailsFromItsRecordToo) {
  // Returns nothing because ASSERT_TRUE leaves the enclosing function with a plain return; it ends
  // this lambda, not the whole test.
  const auto expectSameError = [&](ZorTopAutoFillet& fillet) {
    // Written before the run, so that the loaded operator starts from the same state as the first
    // one did.
    const std::unique_ptr<ZorTopAutoFillet> loaded = Load(Write(fillet));
    ASSERT_TRUE(loaded);
    const std::string error = ErrorOf([&] { fillet.Run(); });
    EXPECT_NE(error, "");
    EXPECT_EQ(ErrorOf([&] { loaded->Run(); }), error);
  };
  // The cube is 100 wide: a ball of radius 51 needs 102 and doesn't fit, and 1e9 is beyond the
  // whole model.
  for (const double radius : {0.0, std::nan(""), 51.0, 1e9}) {
    SCOPED_TRACE(radius);
    expectSameError(*Create(MakeCube(), radius, 5));
  }
  ZorBody* const cube = MakeCube();
  const auto fillet = Create(cube, 5, 5);
  fillet->AddKeepFace(CellOf<ZorFace>(cube, 2));
  // A parting without a body can be added but makes the run fail. The record has to keep that it
  // was there, or the loaded operator would succeed.
  const std::unique_ptr<ZorTopAutoFilletParting> withoutBody(ZorCreateTopAutoFilletCrossParting(nullptr));
  fillet->AddPartingElement(withoutBody.get());
  expectSameError(*fillet);
}

TEST_F(AutoFilletOperator, GivesTheSameInAnotherProcess) {
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, Open(MakeBox({0, 0, 0}, {100, 60, 40}), 6));
  for (const auto& [body, isPreview] : {std::pair(MakeCube(), true), {skin, true}, {skin, false}}) {
    const auto fillet = Create(body, 5, 5);
    fillet->SetPreviewOnly(isPreview);
    // Runs the operator here and has the run repeated by another process, which reports how many
    // results agree. An empty report means that there was no program to do so, and the test is
    // skipped.
    const std::string report = ReplayElsewhere([&] { fillet->Run(); });
    if (report.empty()) GTEST_SKIP() << "example-replay is not built";
    EXPECT_EQ(report, "1 the same, 0 different, 0 refused") << (body == skin) << isPreview;
  }
}

TEST_F(AutoFilletOperator, LeavesNothingInTheModelButItsResult) {
  ZorBody* const cube = MakeCube();
  const std::vector<std::uint32_t> before = ListObjects();
  for (const double radius : {10.0, 60.0}) {  // the larger one is refused
    // Not const, as the operator is deleted by hand before the objects are listed; what it holds
    // until its end would be counted otherwise.
    auto fillet = Create(cube, radius, radius);
    fillet->SetPreviewOnly(true);
    // The error is dropped on purpose: a refused run has to clean up as well as a successful one.
    ErrorOf([&] { fillet->Run(); });
    // Without this the result itself would appear as a new object. After the refused run there is
    // none to remove.
    if (ZorBody* const result = fillet->GetResult()) Factory->Remove(result, 1);
    fillet.reset();
    EXPECT_EQ(ListObjects(), before) << radius;
  }
}

// Nor the pieces of the cube on both sides of a parting.
TEST_F(AutoFilletOperator, LeavesNothingOfWhatAPartingCuts) {
  // The wall is a square of the plane x = 50, far larger than the cube, so it cuts the cube into
  // two halves.
  ZorBody *const cube = MakeCube(), *const wall = ZorCreateBodyFromShape(
                                        Factory,
                                        BRepBuilderAPI_MakeFace(gp_Pln({50, 0, 0}, gp::DX()), -999, 999, -999, 999).Shape());
  // Listed after the wall was made, so the wall counts as something that was there before.
  const std::vector<std::uint32_t> before = ListObjects();
  for (const bool isPreview : {false, true}) {
    const std::unique_ptr<ZorTopAutoFilletParting> parting(ZorCreateTopAutoFilletCrossParting(wall));
    auto fillet = Create(cube, 10, 10);
    fillet->AddPartingElement(parting.get());
    fillet->SetPreviewOnly(isPreview);
    ASSERT_EQ(fillet->Run(), 0);
    Factory->Remove(fillet->GetResult(), 1);
    fillet.reset();
    EXPECT_EQ(ListObjects(), before) << isPreview;
  }
}

// Here a full round is tried that can't be made. Only what warnings are about may stay: edges.
TEST_F(AutoFilletOperator, LeavesNoFacesOfWhatFailed) {
  // The plate is 4 thick, but balls of radius 3 on its two sides would need 6. So the fillets of
  // opposite edges run into each other, and a full round is the way to join them.
  ZorBody* const plate = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 4}));
  auto fillet = Create(plate, 3, 3);
  // One edge gets a radius of its own that differs from its neighbours.
  ZorAutoFilletRadiusData smaller{nullptr, CellOf<ZorEdge>(plate, 3), 1.5};
  fillet->SetRadData(&smaller);
  ASSERT_EQ(fillet->Run(), 0);
  Factory->Remove(fillet->GetResult(), 1);
  fillet.reset();
  for (const std::uint32_t tag : ListObjects()) {
    const auto* const body = dynamic_cast<const ZorBody*>(Factory->FindObject(tag));
    // Passes for objects that aren't bodies, for the plate itself and for bodies without faces. A
    // body with faces would be a leftover; the result was removed above, so it can't be taken for
    // one.
    EXPECT_TRUE(!body || body == plate || body->GetCells(2).Size() == 0);
  }
}

// The edges of a hole that stays as it is aren't rounded: the recognition works on the plate without it.
TEST_F(AutoFilletOperator, LeavesNoPlateWithoutItsHole) {
  ZorBody* const plate =
      ZorCreateBodyFromShape(Factory, Cut(MakeBox({0, 0, 0}, {100, 100, 20}), MakeCylinder({50, 50, 0}, 10, 20)));
  std::vector<std::uint32_t> before;
  for (int run = 0; run < 2; run++) {  // what the plate keeps on demand is there after the first one
    // Taken anew in each pass, so that the final comparison covers the second run alone. What the
    // first run added to the plate for good is in the second list already.
    before = ListObjects();
    auto fillet = Create(plate, 5, 5);
    // The hole is the one cylindrical surface of the plate, so the surface type is enough to find
    // its face.
    for (ZorFace* const face : plate->GetCells<ZorFace>())
      if (face->GetSurface()->IsATypeOf(ZorType::Cylinder)) fillet->AddKeepFace(face);
    fillet->SetPreviewOnly(true);
    ASSERT_EQ(fillet->Run(), 0);
    Factory->Remove(fillet->GetResult(), 1);
  }
  EXPECT_EQ(ListObjects(), before);
}

// The user may stop a run when all is made already.
TEST_F(AutoFilletOperator, StoppedRunsLeaveNothing) {
  struct Bar : ZorQelProgressBar {
    explicit Bar(double iLast) : Last(iLast) {}
    // Returning false asks the operator to stop. It does so at the first report that reaches Last.
    bool OnProgress(double iProgress) override { return iProgress < Last; }
    double Last;
  };
  ZorBody* const cube = MakeCube();
  const std::vector<std::uint32_t> before = ListObjects();
  for (const bool isPreview : {false, true})
    for (double last = 1; last <= 30; last += 4) {  // the first pass ends at 30
      // A new bar for each run, with limits of 1, 5, 9 up to 29, so the stop comes at eight
      // different stages of the work.
      const auto bar = ZorHandle<Bar>::Adopt(new Bar(last));
      auto fillet = Create(cube, 10, 10);
      fillet->SetPreviewOnly(isPreview);
      // Gives the bar the whole range of the operator, 0 to 100, so that Last can be read as a
      // percentage of the run.
      fillet->GetTopExtensible(0)->SetParentProgressBar(bar, 0, 100);
      // The interruption comes out as an error of its own, not as a normal return without a
      // result.
      EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "TopOpInterrupted") << last;
      EXPECT_EQ(fillet->GetResult(), nullptr);
      fillet.reset();
      EXPECT_EQ(ListObjects(), before) << last << isPreview;
    }
}

// What each version of the record has, and the objects that follow the body.
TEST_F(AutoFilletOperator, ReadsRecordsOfAllVersions) {
  ZorBody *const cube = MakeCube(), *const cutter = MakeCube();
  // Writes a record by hand in the layout of the given version: first the part common to operators
  // with its inputs, then a block of counts, radii and flags. The counts may contradict the
  // inputs, which is how the refused records below are made.
  const auto load = [&](std::int16_t version, std::int32_t keepFaces, std::int32_t partings) {
    ZorTopOperator base(Factory, &Data);
    base.AddInputBody(cube, 32);
    // The cutter goes in once, however many partings are claimed. With a claim of two, the second
    // one would have to be the face.
    if (partings > 0) base.AddInputBody(cutter, 32);
    base.AddInputObject(CellOf<ZorFace>(cube, 6), 32);
    ZorQelStream stream(Factory);
    base.WriteInput(stream);
    stream.OpenWriteStreamHeader(1);
    stream.WriteShort("iVersion", version);
    stream.WriteLong("NbKeepFaces", keepFaces);
    stream.WriteLong("NbRemoveFaces", 0);
    // Each version adds fields to those before it. A field written for a version that doesn't have
    // it would shift everything behind it.
    if (version >= 3) stream.WriteLong("NbOnlyFaces", 0);
    if (version >= 4) stream.WriteLong("NbPartingElements", partings);
    stream.WriteDouble("ConvexRadius", 4);
    stream.WriteDouble("ConcaveRadius", 6);
    for (int i = 0; i < 5; i++) stream.WriteDouble("", 0);
    // Of these eight flags just the fifth is true; the dump is expected to show it as the blend
    // for linear zones.
    for (int i = 0; i < 8; i++) stream.WriteBoolean("", i == 4);
    if (version >= 2) stream.WriteBoolean("FitTrimRibbon", true);
    for (int i = 0; version >= 5 && i < 2; i++) stream.WriteBoolean("", i == 0);
    // Two pairs of a flag and a limit, with limits 1 and 2, so that mixing up the plain and the
    // fatal curvature check would show in the dump.
    for (int i = 0; version >= 6 && i < 2; i++) {
      stream.WriteBoolean("", true);
      stream.WriteDouble("", i + 1);
    }
    stream.CloseWriteStreamHeader();
    return Load(stream.GetBytes());
  };
  const std::string face = std::to_string(CellOf<ZorFace>(cube, 6)->GetPersistentTag());
  for (std::int16_t version = 1; version <= 6; version++) {
    // The comparison gives 0 or 1 as the number of partings: below version 4 the record has no
    // such count, so the cutter is left out there.
    const std::unique_ptr<ZorTopAutoFillet> fillet = load(version, 1, version >= 4);
    ASSERT_NE(fillet, nullptr) << version;
    const std::string text = DumpOf(*fillet);
    const auto has = [&](const std::string& part) { return text.find(part) != std::string::npos; };
    EXPECT_TRUE(has("Keep Faces : " + face + " \n")) << text;
    EXPECT_TRUE(has("Convex Radius : 4\nConcave Radius : 6\nUse Blend For Linear Zones : TRUE")) << text;
    // Checks both directions: the text has to be there from version 4 on and must be absent
    // before. The lines below do the same for their versions.
    EXPECT_EQ(has("PartingElements : " + std::to_string(cutter->GetPersistentTag())), version >= 4) << text;
    EXPECT_EQ(has("Fit Trim Ribbon : TRUE"), version >= 2) << text;
    EXPECT_EQ(has("DoNotForceParanoidMode : TRUE"), version >= 5) << text;
    EXPECT_EQ(has("CurvatureCheck : TRUE, 1\nFatalCurvatureCheck : TRUE, 2"), version >= 6) << text;
  }
  // Bad records give null and no exception: first versions outside the known range, then counts
  // that are too large, negative or lead to an object of the wrong kind.
  EXPECT_EQ(load(0, 1, 0), nullptr);
  EXPECT_EQ(load(8, 1, 0), nullptr);
  EXPECT_EQ(load(6, 2, 0), nullptr);  // more than there are
  EXPECT_EQ(load(6, -1, 0), nullptr);
  EXPECT_EQ(load(6, 0, 2), nullptr);  // a face is no cutting body
}

TEST_F(AutoFilletOperator, TellsWhatItCannotRoundOrDoubts) {
  const TopoDS_Shape cube = MakeBox({0, 0, 0}, {100, 100, 100});
  // Rounds the first edge that the explorer meets, with radius 5, and leaves the other edges
  // sharp.
  const auto roundOneEdge = [](const TopoDS_Shape& solid) {
    BRepFilletAPI_MakeFillet rounding(solid);
    rounding.Add(5, TopoDS::Edge(TopExp_Explorer(solid, TopAbs_EDGE).Current()));
    return rounding.Shape();
  };
  // The inner box touches no side of the cube, so its walls form a second shell inside the first.
  const TopoDS_Shape rounded = roundOneEdge(cube), hollow = Cut(cube, MakeBox({30, 30, 30}, {70, 70, 70}));
  const TopoDS_Shape drilled = Cut(cube, MakeCylinder({50, 50, 0}, 10, 100));
  // The bore ends at depth 5, where spheres of the same radius go on tangentially. They cut the
  // outer faces in circles of radius sqrt(100 - 25), about 8.66, so the bore itself has no sharp
  // rim.
  const TopoDS_Shape smoothEnds =
      Cut(Cut(Cut(cube, MakeCylinder({50, 50, 5}, 10, 90)), MakeSphere({50, 50, 5}, 10)), MakeSphere({50, 50, 95}, 10));
  // The axes are 20 apart and both radii are 10, so the holes touch along the line x = 40, where
  // the solid has no thickness.
  const TopoDS_Shape twoHoles = Cut(Cut(cube, MakeCylinder({30, 50, 0}, 10, 100)), MakeCylinder({50, 50, 0}, 10, 100));
  // A slab 8 thick that stands free up to y = 40. Balls of radius 4.5 on both sides need 9 and
  // overlap; with 3.5 they need 7 and have room.
  const TopoDS_Shape thinWall = Fuse(roundOneEdge(MakeBox({0, 0, 0}, {8, 100, 100})), MakeBox({0, 40, 0}, {60, 100, 100}));
  // Keeps the shape but turns its surfaces into splines, so an existing fillet or hole has to be
  // recognised by its form and not by its surface type.
  const auto withSplines = [](const TopoDS_Shape& solid) { return BRepBuilderAPI_NurbsConvert(solid).Shape(); };
  // An empty error or warning means that none may come. Around the limit, a ball of radius 49
  // needs 98 on a face 100 wide and passes, while one of 51 needs 102 and is refused.
  const struct {
    const char* Name;
    TopoDS_Shape Shape;
    double Radius;
    std::string Error, Warning;
  } cases[] = {
      {"a ball that just fits", cube, 49, "", ""},
      {"a ball smaller than the resolution", cube, 5e-4, "", ""},
      {"a hole of the same radius", drilled, 10, "", ""},
      {"the same hole of splines", withSplines(drilled), 10, "", ""},
      {"a hole that opens smoothly", smoothEnds, 10, "", ""},
      {"a round fillet of the same radius", roundOneEdge(MakeCylinder({0, 0, 0}, 30, 50)), 5, "",
       "TopOpInAutoFilletExistingSameRadiusFillet_6122"},
      {"a ball wider than the faces", cube, 51, "TopOpInAutoFilletTooBigInputRadius_6126", ""},
      {"a ball wider than the model", cube, 1e9, "TopOpInAutoFilletTooBigInputRadius_6126", ""},
      {"no sharp edge", MakeSphere({0, 0, 0}, 50), 5, "TopOpInAutoFilletNoFilletToBeDone_ERR_8053", ""},
      {"a fillet of the same radius", rounded, 5, "", "TopOpInAutoFilletExistingSameRadiusFillet_6122"},
      {"the same fillet of splines", withSplines(rounded), 5, "", "TopOpInAutoFilletExistingSameRadiusFillet_6122"},
      {"a fillet of another radius", rounded, 6, "", ""},
      {"two shells", hollow, 5, "", "TopOpInAutoFilletMultipleShells_ERR_8063"},
      {"holes that touch in a line", twoHoles, 2, "TopOpInAutoFilletNonManifold_ERR_8061", ""},
      {"a wall thinner than two balls", thinWall, 4.5, "", "TopOpInAutoFilletComputeAdjacent_ERR_8062"},
      {"the same wall with small ones", thinWall, 3.5, "", ""},
      {"a skin that the ball just fits", Open(cube, 6), 49, "", ""},
      {"a skin with too small faces", Open(cube, 6), 51, "TopOpInAutoFilletTooBigInputRadius_6126", ""},
      {"a skin without sharp edges", Open(MakeCylinder({0, 0, 0}, 50, 50), 1), 5, "TopOpInAutoFilletNoFilletToBeDone_ERR_8053",
       ""},
      {"a skin with a fillet of the same radius", Open(rounded, 7), 5, "", "TopOpInAutoFilletExistingSameRadiusFillet_6122"},
  };
  for (const auto& one : cases) {
    const auto fillet = Create(ZorCreateBodyFromShape(Factory, one.Shape), one.Radius, one.Radius);
    fillet->SetWarningMode(701);
    fillet->SetPreviewOnly(true);
    EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), one.Error) << one.Name;
    // The handle takes over the warning and releases it. It is empty if the run gave none, which
    // is why the id is read conditionally.
    const auto warning = ZorHandle<ZorTopOpInError>::Adopt(fillet->GetWarning());
    EXPECT_EQ(warning ? warning->GetMsgId() : std::string(), one.Warning) << one.Name;
  }
}

// The caller changes an option and runs the same operator again.
TEST_F(AutoFilletOperator, ForgetsItsResultWhenTheNextRunFails) {
  const std::vector<std::byte> record = Write(*Create(MakeCube(), 5, 5));
  // The three loaders make different kinds of operator from the same record, and all of them have
  // to drop the old result.
  for (const auto load : {ZorLoadTopAutoFillet, ZorLoadTopSingleAutoFillet, ZorLoadTopMetaAutoFillet}) {
    // A new stream for each loader, since reading moves on through the record.
    ZorQelStream stream(record, Factory);
    const std::unique_ptr<ZorTopAutoFillet> fillet(load(stream));
    ASSERT_EQ(fillet->Run(), 0);
    EXPECT_NE(fillet->GetResult(), nullptr);
    // All fillets of the cube bend with radius 5, below the fatal limit of 6, so now none is
    // accepted.
    fillet->SetFatalMinRadiusForCheck(6);
    EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "TopOpInAutoFilletNoFilletCouldBeCreated_6127");
    // A result left from the first run would look like that of the second.
    EXPECT_EQ(fillet->GetResult(), nullptr) << fillet->GetOperatorId().GetText();
  }
}

// Also where it is so large that it isn't even tried.
TEST_F(AutoFilletOperator, NamesTheRadiusThatDoesNotFit) {
  // The cube has convex edges alone, so the message has to name the convex radius and not the
  // concave 1.
  for (const double radius : {51., 1000.}) {
    const auto fillet = Create(MakeCube(), radius, 1);
    try {
      fillet->Run();
      // Reached if Run returns, which would mean that the radius was accepted.
      ADD_FAILURE() << radius;
    } catch (const ZorXHContext& caught) {
      EXPECT_EQ(caught.Get()->GetParameter(1), radius == 51 ? "51" : "1000");
    }
  }
}

// What was recorded is the result itself, the cube with its 12 edges, or nothing.
TEST_F(AutoFilletOperator, ComparesItsResultWithARecordedOne) {
  ZorBody* const cube = MakeCube();
  const std::unique_ptr<ZorTopVLXAutoFillet> fillet(ZorCreateTopVLXAutoFillet(Factory, &Data, cube, 10, 10));
  const auto expectReport = [&](ZorBody* recorded, bool isSame, const std::vector<std::string>& lines) {
    std::ostringstream text;
    ZorQelOutput report(&text);
    ZorTopCheckJournal journal(recorded);
    EXPECT_EQ(fillet->ValidateTopOutput(&journal, report), isSame);
    // The added newline makes each expected text reach to the end of its line in the report, so a
    // longer number there doesn't match.
    for (const std::string& line : lines) EXPECT_NE(text.str().find(line + "\n"), std::string::npos) << line << text.str();
  };
  // Before the first run both sides are missing; the check has to say so and return false.
  expectReport(nullptr, false, {"<** No computed result", "<** No expected result to compared with result"});
  ASSERT_EQ(fillet->Run(), 0);
  expectReport(nullptr, false, {"<** No expected result to compared with result", "   VLXCheckData : KO"});
  // Compared with itself the result agrees. It has no sharp edges left, as all 12 of the cube were
  // rounded.
  expectReport(fillet->GetResult(), true, {"Number of sharp edges in reference = 0", "   VLXCheckData : OK"});
  expectReport(cube, false, {"Number of sharp edges in result = 0", "Number of sharp edges in reference = 12"});
  std::ostringstream text;
  ZorQelOutput report(&text);
  EXPECT_EQ(fillet->CheckOutput(report), 0);
  EXPECT_EQ(text.str(), "   BodyResult existence : OK\n");
}

// Two fillets meet where a sharp edge ends that would go on as one of them.
TEST_F(AutoFilletOperator, WarnsOfEdgesThatEndAtTheirOwnFillet) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {100, 60, 40});
  BRepFilletAPI_MakeFillet rounding(box);
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
    // Edges are picked by their middle points: the upper one along x gets radius 5, the upright
    // one at its end radius 8. Both end in the corner (100, 0, 40), where a third edge stays
    // sharp.
    if (middle.IsEqual({50, 0, 40}, 1)) rounding.Add(5, TopoDS::Edge(edge.Current()));
    if (middle.IsEqual({100, 0, 20}, 1)) rounding.Add(8, TopoDS::Edge(edge.Current()));
  }
  const TopoDS_Shape rounded = rounding.Shape(), withSplines = BRepBuilderAPI_NurbsConvert(rounded).Shape();
  // The third value is true where the new radius equals one of the two fillets already there, 5 or
  // 8. With 3 there is nothing to snap to.
  for (const auto& [solid, radius, isWarned] : {std::tuple{rounded, 5.0, true},
                                                {rounded, 8.0, true},
                                                {rounded, 3.0, false},
                                                {withSplines, 5.0, true},
                                                {withSplines, 3.0, false}}) {
    const auto fillet = Create(ZorCreateBodyFromShape(Factory, solid), radius, radius);
    fillet->SetWarningMode(701);
    fillet->SetPreviewOnly(true);
    ASSERT_EQ(ErrorOf([&] { fillet->Run(); }), "");
    const auto warning = ZorHandle<ZorTopOpInError>::Adopt(fillet->GetWarning());
    ASSERT_TRUE(warning);
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    warning->GetDiagnosisList(diagnoses, 1);
    // The warning gathers several diagnoses, so each is looked for by its id, whatever their
    // order.
    const auto isTold = [&](const std::string& key) {
      return std::ranges::any_of(diagnoses, [&](const ZorQelDiagnosis* one) { return one->GetMsgId() == key; });
    };
    EXPECT_EQ(isTold("TopOpInAutoFilletSnapping_ERR_8055"), isWarned) << radius;
    EXPECT_TRUE(isTold("TopOpInAutoFilletTooManyFilletsInInput_6121")) << radius;  // it lies inside a smooth surface
  }
}

// The ball finds its way on the upper face, but not on the low one beside it.
TEST_F(AutoFilletOperator, SaysThatNoFilletCouldBeMade) {
  ZorBody* const plate = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 100, 4}));
  // The cast holds as long as the nearest cell is a face, so the points have to lie inside a face
  // and away from its edges.
  const auto faceAt = [&](const ZorMathPoint& point) { return static_cast<ZorFace*>(ZorFindNearestOnBody(plate, point).Cell); };
  const auto fillet = Create(plate, 5, 5);
  fillet->AddOnlyFace(faceAt({50, 50, 4}));
  // This side is 4 high, but a ball of radius 5 would touch it 5 below the upper face, which is
  // beyond its lower border.
  fillet->AddOnlyFace(faceAt({0, 50, 2}));
  try {
    fillet->Run();
    ADD_FAILURE();
  } catch (const ZorXHContext& caught) {
    EXPECT_STREQ(caught.Get()->GetMsgId(), "TopOpInAutoFilletNoFilletCouldBeCreated_6127");
    EXPECT_EQ(caught.Get()->GetParameter(1), "5");
  }
}

// All fillets of a box or cylinder bend with their radius; one edge of the box has a smaller one.
TEST_F(AutoFilletOperator, MindsTheLeastRadiusAskedFor) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {100, 60, 40}), cylinder = MakeCylinder({0, 0, 0}, 30, 50);
  const std::string few = "TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128",
                    low = "TopOpInAutoFilletLowCurvatureGenerated_6124";
  // With radius 5 all round, a least radius of 4 is kept and one of 6 is missed by every fillet.
  // With one edge at 2 and a limit of 3, just that edge falls short: a warning if the limit isn't
  // fatal, and a result without its fillet if it is.
  const struct {
    TopoDS_Shape Shape;
    double EdgeRadius, Least;
    bool IsFatal;
    std::string Error, Warning;
  } cases[] = {{box, 5, 4, false, "", ""},
               {box, 5, 6, false, "", low},
               {box, 2, 3, false, "", low},
               {box, 5, 4, true, "", ""},
               {box, 5, 6, true, "TopOpInAutoFilletNoFilletCouldBeCreated_6127", ""},
               {box, 2, 3, true, "", few},
               {Open(box, 6), 5, 4, false, "", ""},
               {Open(box, 6), 5, 6, false, "", low},
               {Open(box, 6), 5, 6, true, "TopOpInAutoFilletNoFilletCouldBeCreated_6127", ""},
               {cylinder, 5, 6, false, "", low},
               {cylinder, 5, 6, true, "TopOpInAutoFilletNoFilletCouldBeCreated_6127", ""}};
  for (const auto& one : cases) {
    // The index of the case, taken from its address in the table; this needs the loop to use a
    // reference and not a copy.
    SCOPED_TRACE(std::to_string(&one - cases));
    ZorBody* const body = ZorCreateBodyFromShape(Factory, one.Shape);
    const auto fillet = Create(body, 5, 5);
    // Declared outside the condition, so that the address given to the operator stays valid
    // through the run.
    ZorAutoFilletRadiusData radius{nullptr, CellOf<ZorEdge>(body), one.EdgeRadius};
    if (one.EdgeRadius < 5) fillet->SetRadData(&radius);
    one.IsFatal ? fillet->SetFatalMinRadiusForCheck(one.Least) : fillet->SetMinRadiusForCheck(one.Least);
    fillet->SetWarningMode(701);
    EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), one.Error);
    // A result has to exist exactly when no error is expected; a mere warning doesn't take it
    // away.
    EXPECT_EQ(fillet->GetResult() != nullptr, one.Error.empty());
    const auto warning = ZorHandle<ZorTopOpInError>::Adopt(fillet->GetWarning());
    EXPECT_EQ(warning ? warning->GetMsgId() : std::string(), one.Warning);
  }
}

// On each face of a cube the tracks run at the distance of the radius from its borders.
TEST_F(AutoFilletOperator, PreviewShowsWhereFilletsWouldBegin) {
  ZorBody* const cube = MakeCube();
  const auto fillet = Create(cube, 10, 10);
  fillet->SetPreviewOnly(true);
  ASSERT_EQ(fillet->Run(), 0);
  ASSERT_NE(fillet->GetResult(), nullptr);
  // In preview mode the result body exists but is empty. What was found comes as polylines
  // instead.
  EXPECT_EQ(fillet->GetResult()->GetNumberOfDomains(), 0);
  // The first call hands the tracks over to the caller, who deletes them; a second call has
  // nothing more to give.
  const std::unique_ptr<ZorAutoFilletScan> tracks(fillet->GetFilletTracksPolyLines());
  ASSERT_NE(tracks, nullptr);
  EXPECT_EQ(fillet->GetFilletTracksPolyLines(), nullptr);
  EXPECT_GE(tracks->GetNumberOfScans(), 6);
  // Scans and their points are both numbered from 1.
  for (int scan = 1; scan <= tracks->GetNumberOfScans(); scan++)
    for (int i = 1; i <= tracks->GetNumberOfPointsInScan(scan); i++) {
      ZorMathPoint point;
      ZorMathVector normal;
      tracks->GetPoint(scan, i, point, normal);
      // For the point (10, 40, 100) the depths are 10, 40 and 0, sorted 0, 10, 40. The least says
      // that the point lies on a face, the second how far it is from the nearest border of that
      // face.
      std::vector<double> depths;  // below the nearest faces of each direction
      for (const double coordinate : {point.X, point.Y, point.Z}) depths.push_back(std::min(coordinate, 100 - coordinate));
      std::ranges::sort(depths);
      EXPECT_NEAR(depths[0], 0, 1e-3);
      EXPECT_NEAR(depths[1], 10, 0.1);
    }
}

// Fillets of a skin end on the parting as well: each of the eight strips along a box without its lid that the plane x = 50 cuts.
TEST_F(AutoFilletOperator, FilletsOfSkinsEndOnPartings) {
  const auto round = [&](const double iAt) {
    ZorBody* const skin = ZorCreateBodyFromShape(Factory, Open(MakeBox({0, 0, 0}, {100, 60, 40}), 6));
    const std::unique_ptr<ZorTopAutoFilletParting> parting(ZorCreateTopAutoFilletCrossParting(
        ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(gp_Pln({iAt, 0, 0}, gp::DX()), -99, 99, -99, 99).Shape())));
    const auto fillet = Create(skin, 5, 5);
    fillet->AddPartingElement(parting.get());
    const std::string error = ErrorOf([&] { fillet->Run(); });
    // A failed run counts as 0 faces, so the pair can be compared without asking for a result that
    // isn't there.
    return std::pair(error, fillet->GetResult() ? fillet->GetResult()->GetCells(2).Size() : 0);
  };
  // Five faces of the open box, eight strips for its sharp edges and four corners where three
  // strips meet. Two of the strips run along x and are split in two by the parting, which adds 2.
  EXPECT_EQ(round(50), std::pair(std::string(), 5 + 8 + 4 + 2));
  // The box ends at x = 100, so a plane at 150 cuts nothing and is refused.
  EXPECT_EQ(round(150).first, "TopOpInPartingCannotBeUsed_ERR_6105");
}

TEST_F(AutoFilletOperator, WritesItsPreviewOnRequest) {
  for (const char* const wish : {"0", "1"}) {
    // The last argument overwrites a value that is there already; with 0 the second wish wouldn't
    // take effect over an existing one.
    for (const char* const variable : {"ZorMathDebugMode", "ZorAutoFilletDumpPreview"}) setenv(variable, wish, 1);
    // Has to exist before the run, as it gathers what is written from here on.
    const CapturedOutput output;
    const auto fillet = Create(MakeCube(), 10, 10);
    fillet->SetPreviewOnly(true);
    fillet->Run();
    // Taken back right after the run, so that later tests of this process don't write previews
    // too.
    for (const char* const variable : {"ZorMathDebugMode", "ZorAutoFilletDumpPreview"}) unsetenv(variable);
    for (const char* const name : {"FilletScan", "NonFilletScan"})
      EXPECT_EQ(output.Get().find(name) != std::string::npos, *wish == '1') << name;
  }
}

// Four corners of a cube.
TopoDS_Shape MakeTetrahedron(double iEdge) {
  // Any two of the corners differ by this side in exactly two coordinates, so they are side times
  // the root of 2 apart: for an edge of 100 the side is about 70.71.
  const double side = iEdge / std::sqrt(2);
  const gp_Pnt corners[] = {{0, 0, 0}, {side, side, 0}, {side, 0, side}, {0, side, side}};
  // Each triangle is made with edges of its own. Sewing joins the equal ones, without which there
  // would be four loose faces and no closed shell.
  BRepBuilderAPI_Sewing sewing;
  // Step i takes three corners in a row and leaves out the one before them: 0, 1, 2 at first, then
  // 1, 2, 3. So all four faces come up once.
  for (int i = 0; i < 4; ++i)
    sewing.Add(BRepBuilderAPI_MakeFace(
        BRepBuilderAPI_MakePolygon(corners[i], corners[(i + 1) % 4], corners[(i + 2) % 4], true).Wire(), true));
  sewing.Perform();
  TopoDS_Solid solid = BRepBuilderAPI_MakeSolid(TopoDS::Shell(sewing.SewedShape()));
  // The triangles don't all wind the same way round, so the solid might be inside out; this turns
  // it so that its inside is the finite part.
  BRepLib::OrientClosedSolid(solid);
  return solid;
}

TEST_F(AutoFilletOperator, RoundsSolids) {
  struct Case {
    const char* Name;
    TopoDS_Shape Solid;
    double Radius, Volume;
    int Faces, Edges, Vertices;
  };
  // A block has 6 faces, 12 strips and 8 corners afterwards, 26 in all, with 3 vertices at each
  // corner. For the tetrahedron it is 4 + 6 + 4 = 14 faces and 4 * 3 = 12 vertices.
  for (const Case& now : {Case{"cube", MakeBox({0, 0, 0}, {100, 100, 100}), 10, 975587.014, 26, 48, 24},
                          Case{"box", MakeBox({0, 0, 0}, {100, 60, 40}), 5, 235875.4, 26, 48, 24},
                          Case{"tetrahedron", MakeTetrahedron(100), 5, 111445.319, 14, 24, 12}}) {
    const auto fillet = Create(ZorCreateBodyFromShape(Factory, now.Solid), now.Radius, now.Radius);
    EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "") << now.Name;
    ZorBody* const result = fillet->GetResult();
    ASSERT_NE(result, nullptr) << now.Name;
    // The tolerance is relative, a millionth of the volume: about 1 for the cube of 100.
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(result)), now.Volume, 1e-6 * now.Volume) << now.Name;
    EXPECT_EQ(result->GetCells(2).Size(), now.Faces) << now.Name;
    EXPECT_EQ(result->GetCells(1).Size(), now.Edges) << now.Name;
    EXPECT_EQ(result->GetCells(0).Size(), now.Vertices) << now.Name;
  }
}

// A bevel narrower than the ball is gone afterwards: the result is what a ball inside the plain block reaches, also where much of
// the bevel lies in corners, from which the ball stays farther away. A kept bevel stays.
TEST_F(AutoFilletOperator, RollsOverNarrowBevels) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {40, 12, 10});
  BRepFilletAPI_MakeChamfer bevels(block);
  for (TopExp_Explorer edge(block, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    // Both ends of an upper edge lie at height 10, which sums to 20. Upright edges give 10 and
    // lower ones 0, so just the four upper edges are bevelled.
    if (curve.Value(curve.FirstParameter()).Z() + curve.Value(curve.LastParameter()).Z() > 19.9)
      bevels.Add(0.3, TopoDS::Edge(edge.Current()));
  }
  const double r = 3, x = 40 - 2 * r, y = 12 - 2 * r, z = 10 - 2 * r;  // the ball's centre runs in a box of this size
  // A box swept by a ball: the core of 34 * 6 * 4, slabs of thickness r on its six sides, quarter
  // cylinders along its edges and eight parts of a ball at its corners. Together that is about
  // 4357 of the block's 4800.
  const double rounded = x * y * z + 2 * r * (x * y + y * z + z * x) + M_PI * r * r * (x + y + z) + 4 * M_PI / 3 * r * r * r;
  for (const bool isKept : {false, true}) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, bevels.Shape());
    const auto fillet = Create(body, r, r);
    // The bevels lean by 45 degrees, so their normals have a Z of about 0.71; upper and lower
    // faces have 1 and the sides 0.
    const auto slopes = [](const ZorFace* face) {
      ZorMathDirection normal;
      face->GetNormal(face->GetInsideParam(), normal);
      return std::abs(normal.Z) > 0.1 && std::abs(normal.Z) < 0.9;
    };
    ZorListPtrZorFace bevelled;
    for (ZorFace* const face : body->GetCells<ZorFace>())
      if (slopes(face)) bevelled.Append(face);
    ASSERT_EQ(bevelled.Size(), 4);
    if (isKept)
      for (ZorFace* const face : bevelled) fillet->AddKeepFace(face);
    ASSERT_EQ(ErrorOf([&] { fillet->Run(); }), "");
    ASSERT_TRUE(fillet->GetResult());
    const double volume = VolumeOf(ZorGetShapeOfBody(fillet->GetResult()));
    ZorListPtrZorFace passed;
    fillet->GetPotentiallyMissingSliversAndCracks(passed);
    if (isKept) {
      // Beside a kept bevel the upper edges keep material that the ball would have taken away, so
      // the volume is clearly larger.
      EXPECT_GT(volume, rounded + 10);
    } else {
      // Measured against the plain block, not the bevelled one: a trace of the bevel in the result
      // would show as missing volume.
      EXPECT_NEAR(volume, rounded, 0.01);
      for (ZorFace* const face : bevelled) EXPECT_TRUE(passed.Locate(face)) << "the caller learns what has gone";
    }
  }
}

// What the ball leaves of the rims: by the theorem of Pappus, the corner's area times the way of its centre.
TEST_F(AutoFilletOperator, RoundsTheRimsOfACylinder) {
  const auto fillet = Create(ZorCreateBodyFromShape(Factory, MakeCylinder({0, 0, 0}, 30, 50)), 4, 4);
  ASSERT_EQ(ErrorOf([&] { fillet->Run(); }), "");
  ASSERT_NE(fillet->GetResult(), nullptr);
  const double square = 16, quarter = M_PI * 4;  // of the corner's section, and of the disk in it
  // The square's middle runs at radius 30 - 2 = 28. The ball's centre is at 26, and the quarter
  // disk's centre of mass lies 16 / (3 * pi), about 1.7, farther out. One rim loses about 628.
  const double removed = 2 * M_PI * (square * 28 - quarter * (26 + 16 / (3 * M_PI)));
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(fillet->GetResult())), M_PI * 900 * 50 - 2 * removed, 1);
}

// Edges of both convexities, straight and round. Each ball lies on its own side and has its own radius.
TEST_F(AutoFilletOperator, RoundsABossAndAHole) {
  const TopoDS_Shape plate = MakeBox({-50, -50, -40}, {50, 50, 0});
  // The boss starts inside the plate, so the two overlap and fuse cleanly, and rises 40 above it.
  // The cylinder for the hole sticks out on both sides, so no thin skin is left at its ends.
  const TopoDS_Shape boss = Fuse(plate, MakeCylinder({0, 0, -10}, 20, 50)), hole = Cut(plate, MakeCylinder({0, 0, -50}, 20, 90));
  for (const auto& [convex, concave] : {std::pair{4.0, 4.0}, {4.0, 2.0}, {2.0, 5.0}}) {
    const double r = convex, x = 100 - 2 * r, z = 40 - 2 * r;  // the ball's centre runs round a box of this size
    const double rounded = x * x * z + 2 * r * (x * x + 2 * x * z) + M_PI * r * r * (2 * x + z) + 4 * M_PI / 3 * r * r * r,
                 bar = M_PI * 400 * 40;
    // Between a corner's square and the disk in it, turned about the axis: outside of the radius 20, or inside for -1.
    const auto turn = [](double iRadius, int iSide) {
      // The area of a quarter disk and the distance of its centre of mass from the ball's centre.
      const double disk = M_PI * iRadius * iRadius / 4, middle = 4 * iRadius / (3 * M_PI);
      // Pappus again: each area times the way of its middle, the square minus the disk. For radius
      // 4 on the inner side this gives about 412, for radius 2 on the outer side about 110.
      return 2 * M_PI * (iRadius * iRadius * (20 + iSide * iRadius / 2) - disk * (20 + iSide * (iRadius - middle)));
    };
    // The boss gains material at its concave foot, outside of the radius 20, and loses some at its
    // convex top, inside of it. The hole has two convex rims and no concave edge, so the second
    // radius plays no part there.
    for (const auto& [shape, volume] :
         {std::pair{boss, rounded + bar + turn(concave, 1) - turn(convex, -1)}, {hole, rounded - bar - 2 * turn(convex, 1)}}) {
      const auto fillet = Create(ZorCreateBodyFromShape(Factory, shape), convex, concave);
      ASSERT_EQ(ErrorOf([&] { fillet->Run(); }), "");
      ASSERT_NE(fillet->GetResult(), nullptr);
      EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(fillet->GetResult())), volume, 1) << convex << " " << concave;
    }
  }
}

// The wall between two holes has no thickness where they touch: rims are rounded up to there, all other edges wholly.
TEST_F(AutoFilletOperator, RoundsSolidsWhoseHolesTouch) {
  const double x = 100, y = 60, z = 20, r = 2, hole = 10;
  const TopoDS_Shape drilled = Cut(MakeBox({0, 0, 0}, {x, y, z}), MakeCylinder({40, 30, 0}, hole, z));
  // The axes are 20 apart with radii of 10, so the holes touch along the line x = 50.
  const auto fillet = Create(ZorCreateBodyFromShape(Factory, Cut(drilled, MakeCylinder({60, 30, 0}, hole, z))), r, r);
  ASSERT_EQ(ErrorOf([&] { fillet->Run(); }), "");
  ASSERT_NE(fillet->GetResult(), nullptr);
  const TopoDS_Shape& rounded = ZorGetShapeOfBody(fillet->GetResult());
  EXPECT_TRUE(IsValid(rounded));
  const double inner = x + y + z - 6 * r;  // edges of the box that the ball's centre fills
  // The corners lose eight cubes of side r less one ball, about 30. The edges lose a square less a
  // quarter disk along 4 * 168, about 577.
  const double corners = 8 * r * r * r - 4 * M_PI / 3 * r * r * r, edges = 4 * inner * (1 - M_PI / 4) * r * r;
  // Four rims, upper and lower for each hole, as if rounded all the way round: about 225 in all.
  const double rims = 4 * 2 * M_PI * r * r * ((hole + r / 2) - M_PI / 4 * (hole + r - 4 * r / (3 * M_PI)));
  const double rest = x * y * z - 2 * M_PI * hole * hole * z - corners - edges;
  // The rims can't be finished where the holes touch, so no exact volume is known. More than 70
  // percent of the full rims has to be gone, but less than all of them.
  EXPECT_LT(VolumeOf(rounded), rest - 0.7 * rims);
  EXPECT_GT(VolumeOf(rounded), rest - rims);
}

}  // namespace
