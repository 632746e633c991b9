/*
 * Tests how the corner between two bands finds its places, and how constructors take over bodies
 * and edges that operators made. The first test lays two bands along a pair of bent polylines,
 * closes a corner zone with four tracks, and then calls single steps of the constructor: one
 * filters candidate places, the others assign the places to the vertices of the tracks. The second
 * test works on one face of a box and needs no zones. Local subclasses open the inherited methods
 * that are called directly.
 */
#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"
#include "AutoBase/ZorAutoBaseHardZoneInitConstructor.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "LinearZoneFixture.h"
#include "topology/ZorQelJournal.h"

namespace {

// Two bands of width 2 meet in a bend. Its inner side runs through (0, 0), the outer one through (2, 2).
TEST_F(LinearZones, CornerPlacesLieOnTheTracksRoundTheCorner) {
  class Constructor : public ZorAutoBaseHardZoneInitConstructor {
   public:
    using ZorAutoBaseHardZoneInitConstructor::Candidates;
    using ZorAutoBaseHardZoneInitConstructor::ChainBoundaryCurves2;
    using ZorAutoBaseHardZoneInitConstructor::ChainBoundaryCurves3;
    using ZorAutoBaseHardZoneInitConstructor::CornerPlaces;
    using ZorAutoBaseHardZoneInitConstructor::FilterCornerCandidates;
    using ZorAutoBaseHardZoneInitConstructor::ZorAutoBaseHardZoneInitConstructor;
    void Build(ZorAutoBaseConstructionContext*, ZorPersistentCellsJournal*) override {}
  } constructor(&Oracle);
  std::vector<ZorMathPoint> inner, outer;
  // Points count from 1. The inner line has 21 points with its bend at 11, the outer one 25 with
  // its bend at 13. Inner points 8 and 14 are (-3, 0) and (0, -3), outer points 8 and 18 are (2,
  // -3) and (-3, 2), so the extracts below stop both bands 3 before the inner bend.
  for (int x = -10; x <= 0; ++x) inner.emplace_back(x, 0, 0);
  for (int y = -1; y >= -10; --y) inner.emplace_back(0, y, 0);
  for (int y = -10; y <= 2; ++y) outer.emplace_back(2, y, 0);
  for (int x = 1; x >= -10; --x) outer.emplace_back(x, 2, 0);
  const ZorAutoBasePolyLine &innerLine = MakeLine(inner), &outerLine = MakeLine(outer);

  // Both end at the bend with +1.
  struct Band {
    Band(ZorTopOracle* iOracle, Extract* iPlus, Extract* iMinus) : Plus(iOracle), Minus(iOracle) {
      auto* const couple = new ZorAutoBasePolyLineExtractCouple(iOracle, 1);
      couple->SetExtract(1, iPlus);
      couple->SetExtract(2, iMinus);
      Zone.SetExtractCouple(couple);
      Plus.SetExtract(iPlus);
      Minus.SetExtract(iMinus);
      Zone.SetTracks(&Plus, &Minus, &LinkPlus, &LinkMinus);
      // The init and the opposite track are made last, from a zone and a link track that are
      // already set up.
      Init.reset(Zone.CreateInit(1));
      Opposite.reset(ZorAutoBaseLinkTrack::CreateOppositeTrack(&LinkPlus, true));
    }
    // Plus has to stay the first member: the link tracks and the zone get their oracle from it
    // while they are being built. Init and Opposite come after the objects they were made from, so
    // they are destroyed before them.
    ZorAutoBasePolyLineExtractTrack Plus, Minus;
    ZorAutoBaseLinkTrack LinkPlus{Plus.Oracle()}, LinkMinus{Plus.Oracle()};
    ZorAutoBaseLinearZone Zone{Plus.Oracle()};
    std::unique_ptr<ZorAutoBaseLinearZoneInit> Init;
    std::unique_ptr<ZorAutoBaseLinkTrack> Opposite;
  };
  Band first(&Oracle, MakeExtract(innerLine, 1, 8), MakeExtract(outerLine, 18, 25));
  Band second(&Oracle, MakeExtract(outerLine, 1, 8), MakeExtract(innerLine, 14, 21));
  ZorAutoBasePolyLineExtractTrack between(&Oracle), around(&Oracle);
  between.SetExtract(MakeExtract(innerLine, 8, 14));
  around.SetExtract(MakeExtract(outerLine, 8, 18));
  ZorAutoBaseHardZone corner(&Oracle, nullptr);
  ZorAutoBaseHardZoneInit init(&Oracle, &corner);
  constructor.SetBuildableObject(&init);
  // The tracks go round the corner: across the first band, along the inner side, across the second
  // band and back along the outer side. The opposite link tracks enter with -1, the two along the
  // bend with 1.
  corner.AddTrack(first.Opposite.get(), -1);
  corner.AddTrack(&between, 1);
  corner.AddTrack(second.Opposite.get(), -1);
  corner.AddTrack(&around, 1);
  for (ZorAutoBaseZone* const zone : std::initializer_list<ZorAutoBaseZone*>{&first.Zone, &second.Zone, &corner})
    zone->CreateTrackGeoVertices();

  // The box ends at height 0 and reaches 20 to each side, so its sixth face serves as the plane
  // under both bands. The parameters of a place are looked up on that face, and a place that has
  // none fails the test.
  ZorFace* const ground = MakeBox(Factory.get(), ZorMathPoint(-20, -20, -1), ZorMathPoint(20, 20, 0))->GetCells<ZorFace>()[6];
  const auto at = [&](double x, double y) {
    ZorSurParam param;
    EXPECT_TRUE(ground->GetSurface()->GetParam(ZorMathPoint(x, y, 0), param));
    return ZorAutoBaseUVContext(param.U, param.V, ground, 1);
  };
  struct Case {
    double X, Y;        // between both bands
    double FarX, FarY;  // beyond the first one; that of the second one is right
    HRESULT Result;
    bool IsFarLeft;
  };
  // The first band ends at x = -3. A place at -4.5 is 1.5 inside it and still passes, one at -8.5
  // is 5.5 inside and fails. A far place that doesn't fit, such as (0.5, 5), is dropped on its own
  // and the result remains S_OK.
  for (const Case& now : {Case{0.2, -0.2, 0.5, 1.8, S_OK, true},
                          {0.2, -0.2, 0.5, 5, S_OK, false},
                          {0, 0, 1, 2, S_OK, true},            // on the points of the tracks themselves
                          {-4.5, 0, 0.5, 1.8, S_OK, true},     // a little way into the first band
                          {-8.5, 0, 0.5, 1.8, E_FAIL, false},  // too far
                          {5, 5, 0.5, 1.8, E_FAIL, false}}) {
    // The order matters: beyond the first band, beyond the second one, then between both. On
    // failure the filter empties all three.
    Constructor::Candidates candidates{at(now.FarX, now.FarY), at(2.1, 0.5), at(now.X, now.Y)};
    EXPECT_EQ(constructor.FilterCornerCandidates(&Context, first.Init.get(), second.Init.get(), &between, candidates), now.Result)
        << now.X;
    EXPECT_EQ(candidates[0].has_value(), now.IsFarLeft) << now.X;
    EXPECT_EQ(candidates[1].has_value(), now.Result == S_OK) << now.X;
    EXPECT_EQ(candidates[2].has_value(), now.Result == S_OK) << now.X;
  }

  // The bands meet on the inner side, then on the outer one, where both had a place of their own.
  Constructor::CornerPlaces places;
  const auto indexOf = [&](ZorAutoBaseGeoVertex* vertex) { return places.Indices[places.Vertices.Locate(vertex)]; };
  // The common place gets number 2 and goes to both ends of the inner track. The far places get 1
  // and 3: the outer track ends at the first band, at (-3, 2), and starts at the second, at (2,
  // -3).
  Constructor::ChainBoundaryCurves3(first.Init.get(), second.Init.get(), {at(0, 2), at(2, 0), at(0, 0)}, places);
  ASSERT_EQ(places.Vertices.Size(), 4);
  EXPECT_EQ(indexOf(between.GetStartVertex()), 2);
  EXPECT_EQ(indexOf(between.GetEndVertex()), 2);
  EXPECT_EQ(indexOf(around.GetEndVertex()), 1);
  EXPECT_EQ(indexOf(around.GetStartVertex()), 3);
  // These vertices have their places already, so the number of places stays at 3.
  Constructor::ChainBoundaryCurves2(first.Init.get(), second.Init.get(), {at(0, 2), at(2, 0)}, places);
  EXPECT_EQ(places.Contexts.size(), 3U);
  // With the bands swapped the outer track is the one between them. Its two ends give up 3 and 1
  // for one new place, number 4, while the inner side keeps its own.
  Constructor::ChainBoundaryCurves3(second.Init.get(), first.Init.get(), {std::nullopt, std::nullopt, at(2, 2)}, places);
  EXPECT_EQ(places.Vertices.Size(), 4);
  EXPECT_EQ(indexOf(around.GetStartVertex()), 4);
  EXPECT_EQ(indexOf(around.GetEndVertex()), 4);
  EXPECT_EQ(indexOf(between.GetEndVertex()), 2);
}

TEST_F(LinearZones, ConstructorsTakeOverTheResultsOfOperators) {
  class Constructor : public ZorAutoBaseFillZoneConstructor {
   public:
    using ZorAutoBaseFillZoneConstructor::ZorAutoBaseFillZoneConstructor;
    using ZorAutoBaseHardZoneConstructor::CreatePersistentBody;
    using ZorAutoBaseHardZoneConstructor::GetEdgesFromFace;
  } const constructor(&Oracle);
  ZorFace* const face = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(1, 2, 3))->GetCells<ZorFace>()[6];
  ZorListPtrZorPersistentFace faces[2];
  short orientations[2] = {};
  for (const bool isInverted : {false, true}) {
    ZorBody* body = ZorTopBuilder(Factory.get()).CreateBody(face);
    const ZorPersistentBody* const made = constructor.CreatePersistentBody(&Cells, body, isInverted, nullptr);
    // The body handed in is the one kept, inverted or not, so the orientation can be read from it
    // below.
    EXPECT_EQ(made->GetBody(&Context), body);
    made->GetAllFaces(faces[isInverted]);
    ZorTopTools::GetShell(body, face, &orientations[isInverted]);
  }
  // Inverting changes how the face lies in its shell and not which face it is: both bodies give
  // the same persistent face, with orientations of opposite sign.
  EXPECT_EQ(faces[0][1], faces[1][1]);
  EXPECT_EQ(orientations[0], -orientations[1]);

  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  ZorListPtrZorEdge edges;
  // The result tells whether the journal has a report on the face, the list which edges came from
  // it. An empty journal gives false. A created vertex gives true but adds nothing to the list,
  // and the edge reported after it is then the single entry.
  EXPECT_FALSE(constructor.GetEdgesFromFace(face, journal, edges, false));
  ZorEdge* const edge = static_cast<ZorEdge*>(face->GetOwnDomains()[1]->GetCell(1));
  journal->Report(ZorQelJournal::Creation, ZorListPtr<ZorGeometry>(face), ZorListPtr<ZorGeometry>(edge->GetStartVertex()));
  EXPECT_TRUE(constructor.GetEdgesFromFace(face, journal, edges, false));
  EXPECT_EQ(edges.Size(), 0);
  journal->Report(ZorQelJournal::Creation, ZorListPtr<ZorGeometry>(face), ZorListPtr<ZorGeometry>(edge));
  EXPECT_TRUE(constructor.GetEdgesFromFace(face, journal, edges, false));
  ASSERT_EQ(edges.Size(), 1);
  EXPECT_EQ(edges[1], edge);
}

}  // namespace
