/*
 * Tests how a ribbon is cut between two limiting elements, with ribbons and cutters simple enough
 * to work out the results by hand. A strip computes a flat rectangle and the four geo-tracks on
 * its border, and a gate is a plane polygon standing across it. The cut ribbon owns its strip,
 * takes up to two gates and is built through its constructor, after which it offers an inside
 * body, what was cut off, and the tracks around both. Areas and edge boxes are then compared with
 * the width, the length and the places of the gates.
 */
#include "AutoBase/ZorAutoBaseCutEngineConstructor.h"
#include "AutoBase/ZorAutoBaseCuttingElement.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseRibbon.h"
#include "RecognitionFixture.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "support/Bodies.h"

namespace {

constexpr double Width = 2, Length = 20;

// From (0, 0, 0) to (Length, Width, 0), with side +1 along y = 0 and end +1 at the far end. It stops at its limits, where they
// are set, a millimetre early.
class Strip : public ZorAutoBaseRibbon {
 public:
  using ZorAutoBaseRibbon::ZorAutoBaseRibbon;
  ZorAutoBaseLinearZone* GetLinearZone() override { return &Zone; }
  bool Compute(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal*) override {
    // Counted before the failure, so that failed attempts are seen as well.
    ++NbComputed;
    if (Fails) return false;
    // Whether a limit is set is what counts here, not where it lies. With both set the strip runs
    // from 1 to 19, which lets a test tell this result from a real cut.
    const double start = GetLimit(-1) ? 1 : 0, end = GetLimit(1) ? Length - 1 : Length;
    ZorTopBuilder builder(iContext->GetFactory());
    std::vector<ZorVertex*> corners;
    for (const auto& [x, y] : {std::pair(start, 0.0), {end, 0.0}, {end, Width}, {start, Width}})
      corners.push_back(builder.CreateVertex(ZorMathPoint(x, y, 0)));
    std::vector<ZorEdge*> edges;
    ZorFace* const face = MakePolygon(iContext->GetFactory(), corners, edges);
    ZorPersistentBody* const body = Oracle()->PersistentCellFactory()->CreatePersistentBody(iContext, builder.CreateBody(face));
    body->CreateCellsFromZorBody(iContext, 1, 1, 0);
    SetBody(body);
    // Edges follow the corners: 0 runs along y = 0, 1 across the far end, 2 along y = Width and 3
    // across the near end. Key 0 is thus side +1, key 1 side -1, key 2 end +1 and key 3 end -1.
    // The checks of the sides and ends rely on this order.
    for (const auto& [key, place] : {std::pair(0, 0U), {2, 1U}, {1, 2U}, {3, 3U}}) {
      ZorListPtrZorAutoBaseTrackPiece pieces = new ZorAutoBaseTrackPiece(Oracle());
      pieces[1]->SetEdge(body->AddZorEdge(iContext, edges[place]), 1);
      auto* const geoTrack = new ZorAutoBaseGeoTrack(Oracle());
      geoTrack->SetPieces(pieces);
      geoTrack->SetReferenceBody(body);
      AddGeoTrack(geoTrack, key);
    }
    return true;
  }
  ZorAutoBaseLinearZone Zone{Oracle()};
  int NbComputed = 0;
  bool Fails = false;
};

// A plane across the strip that looks along x, or back.
class Gate : public ZorAutoBaseCuttingElement {
 public:
  Gate(ZorTopOracle* iOracle, double iX, bool iLooksBack) : ZorAutoBaseCuttingElement(iOracle) {
    ZorAutoBaseThreadContext* const context = iOracle->RetrieveThreadContext();
    ZorTopBuilder builder(context->GetFactory());
    std::vector<ZorVertex*> corners;
    // The polygon reaches 5 to each side in y and z, well past the strip. Mirroring y reverses the
    // sense of the corners, which turns the normal from +x to -x.
    for (const auto& [y, z] : {std::pair(-5.0, -5.0), {5.0, -5.0}, {5.0, 5.0}, {-5.0, 5.0}})
      corners.push_back(builder.CreateVertex(ZorMathPoint(iX, iLooksBack ? -y : y, z)));
    std::vector<ZorEdge*> edges;
    Body = iOracle->PersistentCellFactory()->CreatePersistentBody(
        context, builder.CreateBody(MakePolygon(context->GetFactory(), corners, edges)));
  }
  void GetCuttingElement(ZorPersistentBody*& oBody, ZorDomain*&) override { oBody = Body; }
  ZorPersistentBody* Body;
};

class CutRibbons : public Recognition {
 protected:
  void Build(ZorAutoBaseCutEngine& ioEngine) {
    // The constructor has to be created before it can be fetched and run.
    ioEngine.CreateConstructor();
    ioEngine.GetConstructor()->Build(&Construction, &Journal);
  }
  double AreaOf(const ZorPersistentBody* iBody) const {
    double area = 0;
    for (const ZorFace* const face : iBody->GetBody(&Context)->GetCells<ZorFace>()) area += face->GetArea();
    return area;
  }
  // The box of the edges of a geo-track.
  void ExpectPlace(const ZorAutoBaseGeoTrack* iGeoTrack, const ZorPersistentBody* iBody, const ZorMathPoint& iLow,
                   const ZorMathPoint& iHigh) const {
    // A failed ASSERT leaves this helper and not the test that called it.
    ASSERT_NE(iGeoTrack, nullptr);
    ZorListPtrZorCell edges;
    // A track that was cut has edges in the inside body and others in the outside one, so the
    // container decides which are meant. With exactly one edge, its box is that of the whole
    // track.
    iGeoTrack->GetEdgesInContainer(&Context, iBody, edges);
    ASSERT_EQ(edges.Size(), 1) << iLow.X << ' ' << iLow.Y << " to " << iHigh.X << ' ' << iHigh.Y;
    ZorMathPoint low, high;
    edges[1]->GetBoundingBox().GetExtremities(low, high);
    EXPECT_LT(low.DistanceTo(iLow), 1e-3);
    EXPECT_LT(high.DistanceTo(iHigh), 1e-3);
  }
  void ExpectInside(const ZorAutoBaseCutEngine& iEngine, double iFrom, double iTo) const {
    const ZorPersistentBody* const inside = iEngine.GetInsideBody();
    ASSERT_NE(inside, nullptr);
    // From 3 to 15, for example, the area is 2 * 12 = 24.
    EXPECT_NEAR(AreaOf(inside), Width * (iTo - iFrom), 1e-6);
    ExpectPlace(iEngine.GetSideGeoTrack(1), inside, {iFrom, 0, 0}, {iTo, 0, 0});
    ExpectPlace(iEngine.GetSideGeoTrack(-1), inside, {iFrom, Width, 0}, {iTo, Width, 0});
    ExpectPlace(iEngine.GetEndGeoTrack(1), inside, {iTo, 0, 0}, {iTo, Width, 0});
    ExpectPlace(iEngine.GetEndGeoTrack(-1), inside, {iFrom, 0, 0}, {iFrom, Width, 0});
  }

  ZorPersistentCellsJournal Journal{&Cells, Configuration, &Context};
  ZorAutoBaseConstructionContext Construction{&Oracle, &Context};
};

TEST_F(CutRibbons, ARibbonIsComputedOnceAndChecked) {
  Strip strip(&Oracle);
  EXPECT_TRUE(strip.IsValid(&Context, &Journal));
  // The second call must answer from the first result, without computing again.
  EXPECT_TRUE(strip.IsValid(&Context, &Journal));
  EXPECT_EQ(strip.NbComputed, 1);
  // A body that was taken survives the reset, while the geo-tracks of the strip are gone.
  ZorPersistentBody* const taken = strip.TakeBody();
  strip.Reset();
  EXPECT_NE(taken->GetBody(&Context), nullptr);
  EXPECT_EQ(strip.GetGeoTrack(0), nullptr);
  for (const double height : {0.9, 1.1}) {
    strip.Reset();
    // The point stands straight above the strip, so its height is its distance. At 0.9 the strip
    // is accepted, at 1.1 it is refused and its body isn't kept.
    strip.SetCheckPoint(ZorMathPoint(3, 1, height));
    EXPECT_EQ(strip.IsValid(&Context, &Journal), height < 1);
    EXPECT_EQ(strip.GetBody() != nullptr, height < 1);
  }
  // One computation at the start and one after each reset in the loop.
  EXPECT_EQ(strip.NbComputed, 3);
}

TEST_F(CutRibbons, EnginesCutBetweenTheirEnds) {
  // The gates at 3 and 15 look at each other, and what lies in front of both is the inside.
  Gate minus(&Oracle, 3, false), plus(&Oracle, 15, true), innerMinus(&Oracle, 5, false), innerPlus(&Oracle, 12, true);
  ZorAutoBaseCutRibbon ribbon(&Oracle, std::make_unique<Strip>(&Oracle));
  ribbon.SetSideElement(-1, &minus);
  ribbon.SetSideElement(1, &plus);
  Build(ribbon);
  ASSERT_EQ(ribbon.GetStatus(), ZorAutoFilletBuilt);
  ExpectInside(ribbon, 3, 15);
  // After the cut each gate knows the edge it made: the one that the end track of the inside body
  // holds on its side.
  for (const auto& [gate, end] : {std::pair(&minus, -1), {&plus, 1}}) {
    ZorListPtrZorPersistentEdge edges;
    ribbon.GetEndGeoTrack(end)->GetPersistentEdges(edges);
    ASSERT_NE(gate->GetCells(), nullptr);
    EXPECT_EQ(gate->GetCells()->Size(), 1);
    EXPECT_EQ((*gate->GetCells())[1], edges[1]);
    EXPECT_EQ(gate->GetCellsBody(), ribbon.GetInsideBody());
  }
  // What lies beyond each end.
  const ZorPersistentBody* const outside = ribbon.GetOutsideBody(1);
  ASSERT_NE(outside, nullptr);
  // One body holds both remainders, 3 long at the near end and 20 - 15 = 5 at the far end, so its
  // area is 2 * 8 = 16.
  EXPECT_NEAR(AreaOf(outside), Width * (3 + 5), 1e-6);
  for (const auto& [end, from, to] : {std::tuple(-1, 0.0, 3.0), {1, 15.0, Length}}) {
    ASSERT_NE(ribbon.GetSideShell(end), nullptr);
    EXPECT_EQ(ribbon.GetSideShell(end)->GetPersistentFaces().Size(), 1);
    // The ends of a bag are those of its own remainder: for the one from 0 to 3, end +1 is the cut
    // at 3 and end -1 the start of the strip.
    const ZorAutoBaseGeoTrackBag* const bag = ribbon.GetSideObject(end);
    ASSERT_NE(bag, nullptr);
    ExpectPlace(bag->GetSideGeoTrack(1), outside, {from, 0, 0}, {to, 0, 0});
    ExpectPlace(bag->GetSideGeoTrack(-1), outside, {from, Width, 0}, {to, Width, 0});
    ExpectPlace(bag->GetEndGeoTrack(1), outside, {to, 0, 0}, {to, Width, 0});
    ExpectPlace(bag->GetEndGeoTrack(-1), outside, {from, 0, 0}, {from, Width, 0});
  }

  // At one end alone: there the outside is its own, at the other one that of the ribbon.
  ZorAutoBaseRecursiveCutEngine again(&Oracle, &ribbon);
  again.SetSideElement(1, &innerPlus);
  Build(again);
  ASSERT_EQ(again.GetStatus(), ZorAutoFilletBuilt);
  // The inside from 3 to 15 is cut once more at 12. That leaves 12 to 15 as the new outside, with
  // an area of 2 * 3 = 6.
  ExpectInside(again, 3, 12);
  EXPECT_NEAR(AreaOf(again.GetOutsideBody(1)), Width * 3, 1e-6);
  EXPECT_EQ(again.GetOutsideBody(-1), outside);
  EXPECT_EQ(again.GetSideShell(-1), ribbon.GetSideShell(-1));
  EXPECT_NE(again.GetSideObject(1), ribbon.GetSideObject(1));
  // Ends are named -1 and 1, and 0 is refused with an exception.
  EXPECT_THROW(again.GetOutsideBody(0), ZorXHContext);
}

TEST_F(CutRibbons, WithoutACutTheRibbonStopsAtItsLimits) {
  // These look away from each other: between them nothing is inside.
  Gate minus(&Oracle, 3, true), plus(&Oracle, 15, false);
  for (const bool fails : {false, true}) {
    auto strip = std::make_unique<Strip>(&Oracle);
    strip->Fails = fails;
    // The strip moves into the ribbon, so this reference is what still reaches its counter. It
    // holds as long as the ribbon lives.
    const Strip& computed = *strip;
    ZorAutoBaseCutRibbon ribbon(&Oracle, std::move(strip));
    ribbon.SetSideElement(-1, &minus);
    ribbon.SetSideElement(1, &plus);
    Build(ribbon);
    EXPECT_EQ(ribbon.GetStatus(), fails ? ZorAutoFilletFailed : ZorAutoFilletBuilt);
    // The strip is computed once at full length, which gives no inside, and a second time with its
    // limits set. A strip that fails gets the same second attempt before the ribbon is given up.
    EXPECT_EQ(computed.NbComputed, 2);
    if (!fails) ExpectInside(ribbon, 1, Length - 1);
  }
}

TEST_F(CutRibbons, AnEngineKeepsTheCheckPointOfItsRibbon) {
  for (const double height : {0.9, 1.1}) {
    auto strip = std::make_unique<Strip>(&Oracle);
    // The point must be set before the strip is handed over. There are no gates, so the check
    // decides the status by itself.
    strip->SetCheckPoint(ZorMathPoint(3, 1, height));
    ZorAutoBaseCutRibbon ribbon(&Oracle, std::move(strip));
    Build(ribbon);
    EXPECT_EQ(ribbon.GetStatus(), height < 1 ? ZorAutoFilletBuilt : ZorAutoFilletFailed);
    EXPECT_EQ(ribbon.GetInsideBody() != nullptr, height < 1);
  }
}

TEST_F(CutRibbons, WithoutEndsAllOfTheRibbonIsInside) {
  ZorAutoBaseCutRibbon ribbon(&Oracle, std::make_unique<Strip>(&Oracle));
  Build(ribbon);
  EXPECT_EQ(ribbon.GetStatus(), ZorAutoFilletBuilt);
  ExpectInside(ribbon, 0, Length);
  EXPECT_EQ(ribbon.GetOutsideBody(1), nullptr);
}

// A tube of radius 5 and height 4, with gates a quarter turn apart.
TEST_F(CutRibbons, AClosedBandGetsTheCutterThatIsMissing) {
  class Tube : public Strip {
   public:
    using Strip::Strip;
    bool Compute(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal*) override {
      ZorListPtrZorCell round;
      for (ZorFace* const face :
           ZorCreateBodyFromShape(iContext->GetFactory(), MakeCylinder({0, 0, 0}, 5, 4))->GetCells<ZorFace>())
        if (face->GetSurface()->GetTypeCode() != ZorType::Plane) round.Append(face);
      ZorBody* const band = ZorTopBuilder(iContext->GetFactory()).CreateBody(round);
      SetBody(Oracle()->PersistentCellFactory()->CreatePersistentBody(iContext, band));
      GetBody()->CreateCellsFromZorBody(iContext, 1, 1, 0);
      for (const int key : {0, 1}) {
        ZorListPtrZorAutoBaseTrackPiece pieces;
        for (ZorEdge* const edge : band->GetCells<ZorEdge>()) {
          // An edge of a rim bounds one face of the band, a seam between two faces bounds both and
          // is skipped. Key 0 takes the rim at height 0 and key 1 the one at 4. A closed band has
          // no ends, so keys 2 and 3 stay unused.
          if (edge->GetBounded(band).Size() != 1 || edge->GetStartVertex()->GetMathPoint().Z != 4 * key) continue;
          pieces.Append(new ZorAutoBaseTrackPiece(Oracle()));
          pieces[pieces.Size()]->SetEdge(GetBody()->AddZorEdge(iContext, edge), 1);
        }
        auto* const geoTrack = new ZorAutoBaseGeoTrack(Oracle());
        geoTrack->SetPieces(pieces);
        AddGeoTrack(geoTrack, key);
      }
      return true;
    }
  };
  class HalfGate : public ZorAutoBaseCuttingElement {
   public:
    HalfGate(ZorTopOracle* iOracle, const ZorMathVector& iOutwards, bool iIsLate)
        : ZorAutoBaseCuttingElement(iOracle), Outwards(iOutwards), IsLate(iIsLate) {}
    ZorBody* Make() const {
      ZorGeoFactory* const factory = Oracle()->RetrieveThreadContext()->GetFactory();
      ZorTopBuilder builder(factory);
      std::vector<ZorVertex*> corners;
      // The polygon reaches from radius 1 to 9 on one side of the axis, so it meets the wall at
      // radius 5 once and not again on the opposite side. From -1 to 5 it covers the full height.
      for (const auto& [radius, height] : {std::pair(1.0, -1.0), {9.0, -1.0}, {9.0, 5.0}, {1.0, 5.0}})
        corners.push_back(builder.CreateVertex(ZorMathPoint(0, 0, height) + Outwards * radius));
      if (!IsLate) std::reverse(corners.begin(), corners.end());  // they look at each other
      std::vector<ZorEdge*> edges;
      return builder.CreateBody(MakePolygon(factory, corners, edges));
    }
    void GetCuttingElement(ZorPersistentBody*& oBody, ZorDomain*&) override {
      // A late gate leaves the body unset, and the engine has to get it through
      // ComputeEndLimitingBody. One cut alone wouldn't part a closed band, so the second cutter is
      // needed.
      if (!IsLate) oBody = Oracle()->PersistentCellFactory()->CreatePersistentBody(Oracle()->RetrieveThreadContext(), Make());
    }
    void ComputeEndLimitingBody(ZorBody*& oBody) override { oBody = Make(); }
    ZorMathVector Outwards;
    bool IsLate;
  };
  // The tube has edges at 0 and 180 degrees, where the first gate of the second pair stands.
  for (const auto& [first, second] :
       {std::pair(ZorMathVector(0.6, 0.8, 0), ZorMathVector(-0.8, 0.6, 0)), {ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0)}}) {
    HalfGate minus(&Oracle, first, false), plus(&Oracle, second, true);
    ZorAutoBaseCutRibbon ribbon(&Oracle, std::make_unique<Tube>(&Oracle));
    ribbon.SetSideElement(-1, &minus);
    ribbon.SetSideElement(1, &plus);
    Build(ribbon);
    ASSERT_EQ(ribbon.GetStatus(), ZorAutoFilletBuilt);
    // A quarter of the wall is 2 * pi * 5 * 4 / 4, about 31.4. Keeping the wrong side of the gates
    // would give three quarters, about 94.2.
    EXPECT_NEAR(AreaOf(ribbon.GetInsideBody()), Zor2PI * 5 * 4 / 4, 1e-4);
    EXPECT_NE(ribbon.GetEndGeoTrack(-1), nullptr);
    EXPECT_NE(ribbon.GetSideShell(-1), nullptr);
  }
}

}  // namespace
