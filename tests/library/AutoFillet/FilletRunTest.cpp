/*
 * Drives constant radius fillets on small solids from recognition to the sewn skin and compares
 * the outcome with counts, areas and points that can be worked out by hand. One tool holds the
 * radii and one run holds the zones. Begin links the two and loads a body; after that each test
 * goes only as far as it needs through CreatePolyLines, GenerateBuildableObjects and BuildAndSew,
 * in that order. Two tests leave this path: one hands OnZonesBuilt zones it has put together
 * itself, the other asks only the tool for its lengths.
 */
#include "../AutoBase/RecognitionFixture.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "AutoFillet/ZorAutoFilletTurningBackZone.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "support/FadingStep.h"
#include "topology/ZorDynMassProperties3D.h"

namespace {

// Each test gets a new fixture, so radii, checks and zones don't carry over from one test to the
// next. Begin has to come before any other step of Run.
class FilletRun : public Recognition {
 protected:
  // Unless a test says otherwise, concave edges get twice the radius of convex ones, and no edge
  // has a radius of its own.
  void Begin(const TopoDS_Shape& iShape, double iConvexRadius = 5, double iConcaveRadius = 10) {
    Begin(ZorCreateBodyFromShape(Factory.get(), iShape), iConvexRadius, iConcaveRadius, {});
  }
  // The tool gets its radii before Run sees it. The list of shells starts empty and goes to Init
  // first, then to AddAtomicOperations, so these two calls can't be swapped.
  void Begin(ZorBody* iBody, double iConvexRadius, double iConcaveRadius, const ZorListPtrZorAutoFilletRadiusData& iRadii) {
    Tool.SetRadii(iConvexRadius, iConcaveRadius, 1e-4);
    Tool.SetRadiusData(iRadii);
    Run.SetTool(&Tool);
    ZorPersistentBody* const body = Cells.CreatePersistentBodyHelper(iBody, true, true, false, false);
    ZorListPtrZorAutoBaseAtomicOperation shells;
    Run.Init(body, shells);
    Run.AddAtomicOperations(shells);
  }

  // Declared before Run, which is given its address: members are destroyed in reverse order, so
  // the tool outlives the run.
  ZorAutoConstantFilletTool Tool{&Oracle};
  ZorAutoFilletBody Run{&Oracle};
};

TEST_F(FilletRun, CountsWhatIsStillSharp) {
  // An L: 18 edges, one of them concave.
  Begin(Cut(MakeBox({0, 0, 0}, {100, 100, 100}), MakeBox({0, 50, 50}, {100, 100, 100})));
  ZorListPtrZorEdge edges;
  ZorRawCollint convexities;
  // The result depends on the arguments. With both lists it is false although 18 edges are found,
  // without them it is true, so a caller that passes lists has to look into these.
  EXPECT_FALSE(Run.ComputeRemainingSharpEdges(0, &edges, &convexities));
  EXPECT_EQ(edges.Size(), 18);
  // The L has 6 edges along x and 6 round each end. Only the inner one along x is concave, which
  // leaves 5 + 12 = 17.
  EXPECT_EQ(std::ranges::count(convexities, 1), 17);
  EXPECT_EQ(std::ranges::count(convexities, -1), 1);
  EXPECT_TRUE(Run.ComputeRemainingSharpEdges(0));
}

TEST_F(FilletRun, FacesWithoutTracksMayBeSlivers) {
  Begin(MakeBox({0, 0, 0}, {100, 100, 8}));  // no ball of radius 5 fits on the low sides
  Run.CreatePolyLines();
  ZorListPtrZorFace faces;
  Run.ComputePotentiallyMissingSliversAndCracks(faces);
  // Fillets from above and below would take 5 each from a side that is only 8 high. The four sides
  // measure 100 by 8, hence 800 each; top and bottom with their 10000 must not be listed.
  EXPECT_EQ(faces.Size(), 4);
  for (const ZorFace* const face : faces) EXPECT_NEAR(face->GetArea(), 800, 1e-6);
}

// A band between two corners, both of which would be capped towards it.
TEST_F(FilletRun, ABandBetweenTwoHolesIsGivenUp) {
  // Makes no geometry and only reports success, so that the test alone decides which zones count
  // as built.
  class Maker : public ZorAutoBaseConstructor {
   public:
    using ZorAutoBaseConstructor::ZorAutoBaseConstructor;
    void Build(ZorAutoBaseConstructionContext*, ZorPersistentCellsJournal*) override { SetBuilt(); }
    void SetExpectations() override {}
  };
  class Corner : public ZorAutoBaseZone {
   public:
    using ZorAutoBaseZone::ZorAutoBaseZone;
    const char* GetTypeName() override { return "Corner"; }
  };
  Begin(MakeBox({0, 0, 0}, {100, 100, 100}));
  ZorPersistentShell* const shell = Run.GetInputBody(false)->CreatePersistentShell(&Context);
  ZorAutoBaseConstructionContext construction(&Oracle, &Context);
  // A zone that doesn't pass through here has no constructor at all, which is how the test stages
  // a failure.
  const auto build = [&](ZorAutoBaseZone& zone) {
    zone.SetPersistentShell(shell, 1);
    zone.SetConstructor(new Maker(&Oracle));
    zone.GetConstructor()->Build(&construction, nullptr);
  };
  // Everything below is made anew in each round, since a band that was given up in one must not
  // affect the next.
  for (int failures = 0; failures <= 2; failures++) {
    const auto first = MakePolyLine({4, 4, 4}, false), second = MakePolyLine({4, 4, 4}, false);
    std::vector<std::unique_ptr<ZorAutoBasePolyLineExtract>> extracts;
    auto* const couple = new ZorAutoBasePolyLineExtractCouple(&Oracle, 1);
    for (const auto& line : {first.get(), second.get()}) {
      extracts.push_back(std::make_unique<ZorAutoBasePolyLineExtract>(&Oracle, line->GetExtractContainer()));
      for (int i = 1; i <= 3; i++) extracts.back()->AddIndex(i, 1);
      // The size is read after the push, so the two extracts get the numbers 1 and 2.
      couple->SetExtract(static_cast<int>(extracts.size()), extracts.back().get());
    }
    ZorListPtrZorAutoBaseBuildableObject objects;
    const std::unique_ptr<ZorAutoBaseLinearZone> band(couple->CreateZone(objects));
    ZorAutoBasePolyLineExtractTrack plus(&Oracle), minus(&Oracle);
    plus.SetExtract(couple->GetExtract(1));
    minus.SetExtract(couple->GetExtract(-1));
    ZorAutoBaseLinkTrack links[2]{ZorAutoBaseLinkTrack(&Oracle), ZorAutoBaseLinkTrack(&Oracle)};
    band->SetTracks(&plus, &minus, &links[0], &links[1]);
    build(*band);
    Corner corners[2]{Corner(&Oracle), Corner(&Oracle)};
    std::unique_ptr<ZorAutoBaseLinkTrack> opposites[2];
    ZorListPtrZorAutoBaseZone zones(band.get());
    for (const int end : {0, 1}) {
      // Band and corner see the same link from opposite sides: the band holds the track itself,
      // the corner its opposite.
      opposites[end].reset(ZorAutoBaseLinkTrack::CreateOppositeTrack(&links[end], true));
      corners[end].AddTrack(opposites[end].get(), -1);
      links[end].SetCapSurfaceRequest(nullptr, 1, 1);
      // With 0 failures both corners are built, with 1 only the second one, with 2 neither. The
      // band has to survive the loss of one corner and is given up when both are gone.
      if (end >= failures) build(corners[end]);
      zones.Append(&corners[end]);
    }
    Run.OnZonesBuilt(zones);
    EXPECT_EQ(band->IsDeactivated(), failures == 2) << failures;
    // Marks must not outlast the call, whether the band was given up or not.
    for (const ZorAutoBaseZone* const zone : zones) EXPECT_FALSE(zone->GetMark());
  }
}

// The larger one of two ways to measure.
TEST_F(FilletRun, LengthsAreThoseOfTheBodyOrTheSmallestRadius) {
  ZorBody* const small = ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {1, 1, 1}));
  Tool.SetRadii(6, 12, 1e-4);
  ZorAutoFilletRadiusData smaller{nullptr, small->GetCells<ZorEdge>()[1], 3}, larger{nullptr, small->GetCells<ZorEdge>()[2], 20};
  ZorListPtrZorAutoFilletRadiusData radii(&smaller);
  radii.Append(&larger);
  Tool.SetRadiusData(radii);
  // The unit box yields only the cube root of 1 / 2000000, about 0.008, so the smallest radius
  // wins. That is the 3 of a single edge, not the 6 for all convex ones.
  EXPECT_DOUBLE_EQ(Tool.GetRadiusOrBodyLength(small), 3);
  EXPECT_DOUBLE_EQ(Tool.GetRadiusOrBodyLengthTwoThirds(small), 2);
  ZorBody* const large = ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {2000, 1000, 1000}));
  EXPECT_NEAR(Tool.GetRadiusOrBodyLength(large), 10, 1e-3);  // whose cube is the two millionth part of the box
  EXPECT_NEAR(Tool.GetRadiusOrBodyLengthTwentieth(large), 0.5, 1e-4);
  // Radii of single edges count here: 20 / 2 = 10, where the 12 for all concave edges would give
  // 6.
  EXPECT_DOUBLE_EQ(Tool.GetHalfLargestRadius(), 10);
  EXPECT_DOUBLE_EQ(Tool.GetQuarterOfSmallerRadius(), 1.5);  // of the two for all edges
}

// At both ends of its wall.
TEST_F(FilletRun, AStepThatFadesOutTurnsBack) {
  Begin(MakeFadingStep(), 0.8, 0.8);
  Run.CreatePolyLines();
  Run.GenerateBuildableObjects();
  int corners = 0;
  for (ZorAutoBaseZone* const zone : Run.GetZones()) {
    // The comparison is by text. It also makes the cast below valid, as only zones of that class
    // get past it.
    if (zone->GetClassNameW() != std::string_view("ZorAutoFilletTurningBackZone")) continue;
    ++corners;
    const auto& corner = static_cast<const ZorAutoFilletTurningBackZone&>(*zone);
    // The step is as high there as both radii, and the outer borders of the fillets lie as far apart across it.
    EXPECT_NEAR(corner.GetExtrapolationDistance(), 0.8 * std::sqrt(2), 0.05);
    EXPECT_GT(corner.GetKeptTrackIndex(), 0);
  }
  // Without this count the test would pass if no corner were found, because the loop would then
  // check nothing.
  EXPECT_EQ(corners, 2);
}

TEST_F(FilletRun, FilletsOfACubeEndAtItsCorners) {
  Begin(MakeBox({0, 0, 0}, {100, 100, 100}));
  Run.CreatePolyLines();
  Run.GenerateBuildableObjects();
  ZorPersistentCellsJournal journal(&Cells, Configuration, &Context);
  Run.BuildAndSew(&journal);
  int fillets = 0;
  for (ZorAutoBaseZone* const zone : Run.GetZones()) {
    if (!zone->IsLinear()) continue;
    fillets++;
    // These two stop the test at once, since the area below is read through the result body. A
    // fillet loses 5 at each end, so 90 of 100 remain, times a quarter circle of radius 5: about
    // 706.9.
    ASSERT_EQ(zone->GetStatus(), ZorAutoFilletBuilt);
    ASSERT_TRUE(zone->GetResultBody());
    EXPECT_NEAR(ZorDynMassProperties3D(zone->GetResultBody()->GetBody(&Context)).GetArea(), 90 * M_PI / 2 * 5, 1e-2);
  }
  EXPECT_EQ(fillets, 12);
}

// Two bores through a plate, where the rims of the first one may not change: only what spoils the result is left out.
TEST_F(FilletRun, ZonesThatSpoilTheSkinAreSewnWithoutTheOneToBlame) {
  // A fillet round a circular rim is a torus, so counting those whose box lies strictly inside a
  // range of x tells which bore has been rounded.
  const auto countRings = [](const ZorBody& iBody, double iFrom, double iTo) {
    const ZorListPtrZorFace faces = iBody.GetCells<ZorFace>();
    return std::ranges::count_if(faces, [&](const ZorFace* iFace) {
      const ZorMathBox box = iFace->GetBoundingBox();
      return iFace->GetSurface()->GetTypeCode() == ZorType::Torus && box.GetLow().X > iFrom && box.GetHigh().X < iTo;
    });
  };
  // Objects to any skin with a torus in the left half, so only a result without fillets on the
  // first bore can pass.
  Tool.SetResultCheck([&](const ZorBody& iBody) {
    return countRings(iBody, 0, 50) > 0 ? std::vector<ZorSkinFault>{{"a rim has changed", {{25, 25, 20}}}}
                                        : std::vector<ZorSkinFault>();
  });
  Begin(MakeDrilledPlate(100, 50, 20, 8, 2), 2, 2);
  Run.CreatePolyLines();
  Run.GenerateBuildableObjects();
  ZorPersistentCellsJournal journal(&Cells, Configuration, &Context);
  Run.BuildAndSew(&journal);
  ASSERT_TRUE(Run.GetResultBody());
  EXPECT_FALSE(Tool.ChecksEachRound());
  const ZorBody& result = *Run.GetResultBody()->GetBody(&Context);
  // Both halves matter: the rims to blame stay sharp, and those of the other bore must not be lost
  // with them.
  EXPECT_EQ(countRings(result, 0, 50), 0);
  EXPECT_EQ(countRings(result, 50, 100), 4);
}

// No ball touches all three supports of such a corner: it ends where the borders of the fillets cross.
TEST_F(FilletRun, CornersOfTwoRadiiLieBetweenTheirFillets) {
  ZorBody* const cube = ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {100, 100, 100}));
  // The distances of both ends from the origin add up to 100 only for the three edges that start
  // there; for others the sum is at least 241. The difference in X then picks one of the three.
  const auto isOnXAxis = [](const ZorEdge* edge) {
    return edge->GetStartVertex()->GetMathPoint().DistanceTo({0, 0, 0}) +
                   edge->GetEndVertex()->GetMathPoint().DistanceTo({0, 0, 0}) <
               101 &&
           std::abs(edge->GetStartVertex()->GetMathPoint().X - edge->GetEndVertex()->GetMathPoint().X) > 1;
  };
  const ZorListPtrZorEdge edges = cube->GetCells<ZorEdge>();
  ZorAutoFilletRadiusData wide{nullptr, *std::ranges::find_if(edges, isOnXAxis), 8};
  Begin(cube, 5, 5, &wide);
  Run.CreatePolyLines();
  Run.GenerateBuildableObjects();
  ZorPersistentCellsJournal journal(&Cells, Configuration, &Context);
  Run.BuildAndSew(&journal);
  std::vector<ZorMathPoint> places;
  for (ZorAutoBaseZone* const zone : Run.GetZones()) {
    if (zone->IsLinear()) continue;
    EXPECT_TRUE(zone->IsSewn());
    for (const ZorVertex* const vertex : zone->AsHardZone()->GetInit()->GetCornerBody()->GetBody(&Context)->GetCells<ZorVertex>())
      places.push_back(vertex->GetMathPoint());
  }
  // On the face y = 0 the wide fillet ends at z = 8 and the one along the z axis at x = 5, so they
  // cross at (5, 0, 8). On x = 0 two fillets of radius 5 meet at (0, 5, 5). The corners at x = 100
  // mirror this.
  for (const ZorMathPoint& expected : {ZorMathPoint(5, 0, 8), ZorMathPoint(5, 8, 0), ZorMathPoint(0, 5, 5),
                                       ZorMathPoint(95, 0, 8), ZorMathPoint(95, 8, 0), ZorMathPoint(100, 5, 5)})
    EXPECT_TRUE(std::ranges::any_of(places, [&](const ZorMathPoint& place) { return place.DistanceTo(expected) < 1e-3; }))
        << expected.X << " " << expected.Y << " " << expected.Z;
}

}  // namespace
