/*
 * Checks the operator that unrolls a skin from a straight line along z, on half cylinders and
 * plates whose flat measures can be worked out by hand. The tests build a skin with the shared
 * fixture, give the operator an origin and a direction, run it and read boxes, areas or vertices
 * of the result. Without a fixed border, places along the line come out as X and distances from it
 * as Y. Parting the skin at a second line depends on two environment variables, which must be set
 * before the run and removed after it, or later tests in the process would see them.
 */
#include "ZorTopShellExpansion.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <TopExp_Explorer.hxx>

#include "Fixture.h"
#include "ZorFlattener.h"
#include "build/ZorBodyOfCells.h"
#include "topology/ZorTopBuilder.h"

class ShellExpansion : public Unfolding {
 protected:
  // The reference line passes through iOrigin along z, parallel to the axis of the half cylinders.
  // Both setters come before Run, which fails with TopOpIntInvalidInput when neither has been
  // called.
  std::unique_ptr<ZorTopShellExpansion> MakeExpansion(ZorBody* iSkin, const ZorMathPoint& iOrigin) {
    std::unique_ptr<ZorTopShellExpansion> expansion(ZorCreateTopShellExpansion(Factory, &Data, iSkin));
    expansion->SetOriginOnReference(iOrigin);
    expansion->SetReferenceVector({0, 0, 1});
    return expansion;
  }
};

// From its straight border a half cylinder is unrolled to the rectangle that it is.
TEST_F(ShellExpansion, UnrollsAHalfCylinderFromItsBorder) {
  ZorBody* const skin = BodyOf(MakeHalfCylinder(100, 300));
  const std::unique_ptr<ZorTopShellExpansion> expansion = MakeExpansion(skin, {100, 0, 0});
  ASSERT_EQ(expansion->Run(), 0);
  const ZorBody* const flat = expansion->GetResult();
  ASSERT_TRUE(flat);
  // The height along the line becomes the size in X. The half circumference, π · 100 = 314.159,
  // becomes the size in Y, and 300 times that is the area of 94247.8.
  const ZorMathVector size = flat->GetBoundingBox().GetHigh() - flat->GetBoundingBox().GetLow();
  EXPECT_NEAR(size.X, 300, 0.1);
  EXPECT_NEAR(size.Y, 314.159, 0.1);
  EXPECT_NEAR(size.Z, 0, 1e-5);
  EXPECT_NEAR(AreaOfBody(flat), 94247.8, 30);
}

// The border that is to stay does so from end to end, on whichever side of the skin.
TEST_F(ShellExpansion, KeepsAFixedBorder) {
  ZorBody* const skin = BodyOf(MakeHalfCylinder(100, 300));
  for (const double x : {100.0, -100.0}) {
    ZorEdge* const border = StraightEdge(skin, x);
    // The origin stays at x = 100 for both borders. For the border at x = -100 it is therefore the
    // initial location, not the origin, that decides where the result lies.
    const std::unique_ptr<ZorTopShellExpansion> byWire = MakeExpansion(skin, {100, 0, 0}),
                                                byEdge = MakeExpansion(skin, {100, 0, 0});
    // The same border is given in two ways, as a wire body of one edge and as a vertex with its
    // edge and no face. Both must lead to the same place.
    byWire->SetInitialLocation(CreateBodyMonoWireMonoEdge(border, Factory));
    EXPECT_EQ(byEdge->SetInitialLocation(border->GetStartVertex(), border, nullptr), 0);
    for (ZorTopShellExpansion* const expansion : {byWire.get(), byEdge.get()}) {
      ASSERT_EQ(expansion->Run(), 0);
      const ZorMathBox& box = expansion->GetResult()->GetBoundingBox();
      // Low and high X agree, so the result stands upright in the plane that touches the cylinder
      // at the border. It goes from the border at y = 0 to y = 314.159, and z keeps its height of
      // 300.
      EXPECT_NEAR(box.GetLow().X, x, 0.1);
      EXPECT_NEAR(box.GetHigh().X, x, 0.1);
      EXPECT_NEAR(box.GetLow().Y, 0, 0.1);
      EXPECT_NEAR(box.GetHigh().Y, 314.159, 0.1);
      EXPECT_NEAR(box.GetHigh().Z, 300, 0.1);
    }
  }
}

// A plane that is unrolled stays what it is, also beyond notches and holes: seen from the line through its lower border.
TEST_F(ShellExpansion, CrossesHolesAndGoesRoundNotches) {
  // A corner {100, 90} becomes the point (90, 0, 100). The plate thus lies in the plane y = 0,
  // with its lower border on the z axis, where the reference line is.
  const auto makeWire = [](const std::vector<std::pair<double, double>>& corners) {  // along the line, and away from it
    BRepBuilderAPI_MakePolygon polygon;
    for (const auto& [along, away] : corners) polygon.Add(gp_Pnt(away, 0, along));
    polygon.Close();
    return polygon.Wire();
  };
  // The hole's corners run round the opposite way to those of the border, as a face needs it for
  // an inner wire. An empty list stands for a plate without a hole.
  const struct {
    const char* Name;
    std::vector<std::pair<double, double>> Border, Hole;
  } plates[] = {{"a hole", {{0, 0}, {100, 0}, {100, 90}, {0, 90}}, {{40, 30}, {40, 60}, {60, 60}, {60, 30}}},
                {"a notch at the high end", {{0, 0}, {100, 0}, {100, 40}, {60, 40}, {60, 50}, {100, 50}, {100, 90}, {0, 90}}, {}},
                {"a notch at the low end", {{0, 0}, {100, 0}, {100, 90}, {0, 90}, {0, 50}, {40, 50}, {40, 40}, {0, 40}}, {}}};
  for (const auto& [name, border, hole] : plates) {
    SCOPED_TRACE(name);
    BRepBuilderAPI_MakeFace face(makeWire(border), true);
    if (!hole.empty()) face.Add(makeWire(hole));
    ZorBody* const skin = BodyOf(face.Face());
    const std::unique_ptr<ZorTopShellExpansion> expansion = MakeExpansion(skin, {0, 0, 0});
    ASSERT_EQ(expansion->Run(), 0);
    const ZorBody* const flat = expansion->GetResult();
    ASSERT_TRUE(flat);
    const ZorListPtrZorVertex before = skin->GetCells<ZorVertex>(), after = flat->GetCells<ZorVertex>();
    // The lists count from 1, and vertices are paired by their index, so this relies on the flat
    // body keeping the order of the skin.
    for (int i = 1; i <= before.Size(); i++) {
      const ZorMathPoint &from = before[i]->GetMathPoint(), &to = after[i]->GetMathPoint();
      EXPECT_NEAR(to.X, from.Z, 1e-3);
      // The side of the line on which the plate comes to lie is left open, hence the absolute
      // value. The corner (90, 0, 100) may go to X = 100 with Y = 90 or Y = -90.
      EXPECT_NEAR(std::abs(to.Y), from.X, 1e-3);
    }
  }
}

// A half cylinder that is parted in its middle: both quarters lie in the rectangle that the whole is.
TEST_F(ShellExpansion, UnrollsBothHalvesFromALineEach) {
  ZorBody* const skin = BodyOf(MakeHalfCylinder(100, 300));
  ZorBody* const middle = MakePolyline({{0, 100, 0}, {0, 100, 300}});
  // The second line gets the far border at x = -100 as its point, opposite the origin of the first
  // at x = 100. The wire between them, at (0, 100), halves the arc.
  const auto run = [&] {
    std::unique_ptr<ZorTopShellExpansion> expansion = MakeExpansion(skin, {100, 0, 0});
    expansion->SetSecondReference(middle, {0, 0, 1}, {-100, 0, 0});
    // An ASSERT would not compile here, as it returns nothing from a lambda that has to return the
    // operator.
    EXPECT_EQ(expansion->Run(), 0);
    return expansion;
  };
  // This run has to come before the variables are set, since it shows that a second reference
  // alone leaves the result in one domain.
  EXPECT_EQ(run()->GetResult()->GetNumberOfDomains(), 1) << "outside debug mode it makes no difference";
  setenv("ZorMathDebugMode", "1", 1);
  setenv("Qel_ShellExpansion_2Ref", "1", 1);
  const std::unique_ptr<ZorTopShellExpansion> parted = run();
  // The variables go before the next ASSERT, which could leave the test early and would then keep
  // them set for the tests that follow.
  unsetenv("Qel_ShellExpansion_2Ref");
  unsetenv("ZorMathDebugMode");
  const ZorBody* const flat = parted->GetResult();
  ASSERT_EQ(flat->GetNumberOfDomains(), 2);
  EXPECT_NEAR(AreaOfBody(flat), 94247.8, 30);
  const ZorMathVector size = flat->GetBoundingBox().GetHigh() - flat->GetBoundingBox().GetLow();
  EXPECT_NEAR(size.X, 300, 0.1);
  EXPECT_NEAR(size.Y, 314.159, 0.1);
  // Each quarter is about 157.08 wide in Y. The first ends where the second begins, and the 0.1
  // lets them touch at the middle.
  EXPECT_LT(flat->GetDomain(1)->GetBoundingBox().GetHigh().Y, flat->GetDomain(2)->GetBoundingBox().GetLow().Y + 0.1);
}

// A border of the far half stays where it is, and both halves go with it.
TEST_F(ShellExpansion, PlacesBothHalves) {
  ZorBody* const skin = BodyOf(MakeHalfCylinder(100, 300));
  ZorBody* const middle = MakePolyline({{0, 100, 0}, {0, 100, 300}});
  ZorEdge* const border = StraightEdge(skin, -100);
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Data.GetSoftwareConfiguration()));
  // The journal has to be in Data before MakeExpansion, which hands the address of Data to the
  // operator.
  Data = ZorTopData(Data.GetSoftwareConfiguration(), journal);
  setenv("ZorMathDebugMode", "1", 1);
  setenv("Qel_ShellExpansion_2Ref", "1", 1);
  const std::unique_ptr<ZorTopShellExpansion> expansion = MakeExpansion(skin, {100, 0, 0});
  expansion->SetSecondReference(middle, {0, 0, 1}, {-100, 0, 0});
  EXPECT_EQ(expansion->SetInitialLocation(border->GetStartVertex(), border, nullptr), 0);
  // A failure here must not end the test, as the variables still have to be removed below.
  EXPECT_EQ(expansion->Run(), 0);
  unsetenv("Qel_ShellExpansion_2Ref");
  unsetenv("ZorMathDebugMode");
  const ZorBody* const flat = expansion->GetResult();
  ASSERT_EQ(flat->GetNumberOfDomains(), 2);
  const ZorMathBox& box = flat->GetBoundingBox();
  // The far border at x = -100 is held, so both halves lie in the plane x = -100, and together
  // they cover the whole width from y = 0 to 314.159.
  EXPECT_NEAR(box.GetLow().X, -100, 0.1);
  EXPECT_NEAR(box.GetHigh().X, -100, 0.1);
  EXPECT_NEAR(box.GetLow().Y, 0, 0.1);
  EXPECT_NEAR(box.GetHigh().Y, 314.159, 0.1);
  // Every cell of the result must have a first cell in the journal, and the first cells may come
  // from the skin or from the wire that parts it.
  for (ZorCell* const cell : flat->GetCells()) {
    ZorQelJournal::Objects origins;
    journal->FindFirsts(cell, origins);
    EXPECT_GE(origins.Size(), 1);
    for (ZorGeometry* const origin : origins)
      EXPECT_TRUE(skin->Contains(static_cast<ZorCell*>(origin)) || middle->Contains(static_cast<ZorCell*>(origin)));
  }
  // Points of both halves go to it and back.
  for (const double angle : {0.5, 2.5}) {
    // The middle is at an angle of π / 2 = 1.571, so 0.5 is a point of the near half and 2.5 one
    // of the far half.
    ZorBody *const point = MakeVertex({100 * std::cos(angle), 100 * std::sin(angle), 70}), *image = nullptr, *back = nullptr;
    expansion->RunTransfer(point, image, nullptr, 0);
    ASSERT_TRUE(image);
    // The held border is at the angle π, so Y is the length of the arc from there: 100 · (π - 0.5)
    // = 264.16 for the first point and 100 · (π - 2.5) = 64.16 for the second. The height of 70
    // stays.
    ExpectNear(CellOf<ZorVertex>(image)->GetMathPoint(), {-100, 100 * (M_PI - angle), 70}, 0.1);
    expansion->RunTransfer(image, back, nullptr, 1);
    ASSERT_TRUE(back);
    ExpectNear(CellOf<ZorVertex>(back)->GetMathPoint(), CellOf<ZorVertex>(point)->GetMathPoint(), 1e-3);
  }
}

TEST_F(ShellExpansion, RefusesAFaceAcrossTheLine) {
  const TopoDS_Shape half = BRepPrimAPI_MakeCylinder(100, 300, M_PI).Shape();
  ZorBody* const solid = BodyOf(half);
  ZorListPtrZorCell faces;  // the round one and an end
  // The planes of the cut reach up to z = 300 and the upper end lies there, so of the planes only
  // the lower end passes. It is square to the line along z, and the run is refused for it.
  for (ZorFace* const face : solid->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() != ZorType::Plane || face->GetBoundingBox().GetHigh().Z < 1) faces.Append(face);
  const std::unique_ptr<ZorTopShellExpansion> expansion =
      MakeExpansion(ZorTopBuilder(Factory).CreateBody(faces, nullptr), {100, 0, 0});
  EXPECT_EQ(ErrorOf([&] { expansion->Run(); }), "TopOpInShExpansionFaceNormalToRef_ERR_7692");
  // A solid is accepted when the operator is made and refused at the first setter, whereas a null
  // body is refused at once.
  const std::unique_ptr<ZorTopShellExpansion> ofSolid(ZorCreateTopShellExpansion(Factory, &Data, solid));
  EXPECT_EQ(ErrorOf([&] { ofSolid->SetReferenceVector({0, 0, 1}); }), "TopOpInFrFSUInvalidSkin_ERR_7672");
  EXPECT_EQ(ErrorOf([&] { ZorCreateTopShellExpansion(Factory, &Data, nullptr); }), "TopOpInNull");
  // Here neither origin nor direction is set, and it is Run that complains.
  const std::unique_ptr<ZorTopShellExpansion> withoutLine(
      ZorCreateTopShellExpansion(Factory, &Data, BodyOf(MakeHalfCylinder(100, 300))));
  EXPECT_EQ(ErrorOf([&] { withoutLine->Run(); }), "TopOpIntInvalidInput");
}

// What a strategy doesn't override.
TEST_F(ShellExpansion, FlattenersAnswerOnlyWhatTheyCan) {
  // Run is all that this one overrides, so the calls below reach the base class. Two of them throw
  // there, while the last two must pass without doing so.
  struct Plain : ZorFlattener {
    int Run(double*) override { return 0; }
  } flattener;
  double limits[4];
  ZorRawCollint vertices;
  ZorRawColldouble uv;
  EXPECT_EQ(ErrorOf([&] { flattener.GetUVLimits(limits); }), "TopOpIntNotImplemented");
  EXPECT_EQ(ErrorOf([&] { flattener.SetConstrainedUV(&vertices, &uv); }), "TopOpIntNotImplemented");
  flattener.SetCurrentFace(nullptr);
  flattener.AcceptInternalBoundarie(1);
}
