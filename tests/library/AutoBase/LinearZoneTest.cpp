/*
 * Follows a band between two poly-lines from its extracts to its finished surface. Extracts are
 * put into tracks, two side tracks and two link tracks form a ring round a zone, and the zone
 * makes their common vertices and a constructor. Building goes from the sides to the zone: the
 * side tracks need their edges before the surface can be made, and the link tracks get theirs from
 * the surface. Further tests cut the surface back, carry it on with caps, and try ghosts, fills
 * and grown skins by themselves.
 */
#include "AutoBase/ZorAutoBaseLinearZone.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <gp_Circ.hxx>
#include <gp_Pln.hxx>

#include "AutoBase/ZorAutoBaseG2SkinExtrapol.h"
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBaseGhostTrack.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseLinearZoneConstructor.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoOpConstructionContext.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "DebugSwitches.h"
#include "LinearZoneFixture.h"
#include "geometry/ZorLaw.h"
#include "support/CapturedOutput.h"

namespace {

// The tracks round a band, and its zone ready to be built.
struct Sides {
  // Does the set-up in the order the zone needs: extracts into the side tracks, tracks into the
  // zone, then the inits of both ends, the common vertices and at last the constructor with what
  // it has to wait for. Extract -1 of the couple is the one that was set as number 2. The zone
  // keeps pointers to the tracks in here, so this object has to stay as long as the zone is used.
  Sides(ZorTopOracle* iOracle, ZorAutoBaseLinearZone& ioZone, const ZorAutoBasePolyLineExtractCouple& iCouple)
      : Plus(iOracle), Minus(iOracle), LinkPlus(iOracle), LinkMinus(iOracle) {
    Plus.SetExtract(iCouple.GetExtract(1));
    Minus.SetExtract(iCouple.GetExtract(-1));
    ioZone.SetTracks(&Plus, &Minus, &LinkPlus, &LinkMinus);
    InitPlus.reset(ioZone.CreateInit(1));
    InitMinus.reset(ioZone.CreateInit(-1));
    ioZone.CreateTrackGeoVertices();
    ioZone.CreateDefaultConstructor();
    ioZone.GetConstructor()->SetExpectations();
  }
  // ABlendJoinsTheSideTracks takes this struct apart by position, so the order of the members
  // matters to it.
  ZorAutoBasePolyLineExtractTrack Plus, Minus;
  ZorAutoBaseLinkTrack LinkPlus, LinkMinus;
  std::unique_ptr<ZorAutoBaseLinearZoneInit> InitPlus, InitMinus;
};

TEST_F(LinearZones, ExtractsMeasureTheirRuns) {
  std::vector<ZorMathPoint> places;
  for (int i = 1; i <= 20; i++) places.emplace_back(i, 0, 0);
  const ZorAutoBasePolyLine& line = MakeLine(places);
  struct Case {
    int First, Last, HalfCount;
    double Middle;
  };
  // The points lie 1 apart, so the length is the difference of the indices. An even number of
  // points has its middle between two of them: 1 to 4 gives 2.5. The half count is 0 below three
  // points, then at least 3, and grows for longer runs: nine points give (9 - 1) / 2 = 4, while
  // eight still give 3.
  for (const Case& now :
       {Case{4, 4, 0, 4}, {4, 5, 0, 4.5}, {1, 3, 3, 2}, {1, 4, 3, 2.5}, {1, 8, 3, 4.5}, {1, 9, 4, 5}, {1, 10, 4, 5.5}}) {
    const Extract* const extract = MakeExtract(line, now.First, now.Last);
    EXPECT_EQ(extract->GetHalfPointCount(), now.HalfCount) << now.Last;
    EXPECT_EQ(extract->GetLength(), now.Last - now.First);
    ZorMathPoint middle;
    EXPECT_TRUE(extract->GetMiddlePoint(middle));
    EXPECT_EQ(middle, ZorMathPoint(now.Middle, 0, 0)) << now.Last;
  }

  Extract* const run = MakeExtract(line, 5, 12);
  // Sharing just the end point 12 is no overlap. Sharing the step from 11 to 12 is one.
  EXPECT_FALSE(run->Overlaps(MakeExtract(line, 12, 15)));
  EXPECT_TRUE(run->Overlaps(MakeExtract(line, 11, 15)));
  ZorAutoBasePolyPoint* beyond = nullptr;
  // The second result is the next point of the line outside of the run, here 4 before 5.
  EXPECT_EQ(run->GetExtremity(-1, &beyond), line.GetPolyPoint(5));
  EXPECT_EQ(beyond, line.GetPolyPoint(4));
  const ZorMathPoint first(6.5, 1, 0), last(10, 1, 0);  // beside 6 and 7, and beside 10 itself
  // The place is taken along the line, whatever its distance from it. Counted from the start, 5
  // and 6 come before 6.5; counted from the end it is 7 to 12, which makes 6.
  EXPECT_EQ(run->CountPointsBefore(&Context, first, -1), 2);
  EXPECT_EQ(run->CountPointsBefore(&Context, first, 1), 6);
  ZorListPtrZorAutoBasePolyPoint points;
  run->GetPolyPointsBetween(&Context, points, &first, &last);
  ASSERT_GE(points.Size(), 1);
  EXPECT_EQ(points[1], line.GetPolyPoint(7));
  // Point 10 lies right at the second limit and is left out, so the result ends with 9.
  EXPECT_EQ(points[points.Size()], line.GetPolyPoint(9));
  EXPECT_EQ(run->SquareDistanceTo({9, 3, 0}), 9);
  run->DeactivateInnerPoints();
  // Points that were deactivated don't count any more. The nearest one left is 11, 2 along the
  // line and 3 beside it, which gives 4 + 9 instead of 9.
  EXPECT_EQ(run->SquareDistanceTo({9, 3, 0}), 9 + 4);  // 11 and 12 are left, and 5 and 6
}

TEST_F(LinearZones, ATrackJoinsItsExtracts) {
  std::vector<ZorMathPoint> places;
  for (int i = 0; i < 9; i++) places.emplace_back(i, 0, 0);
  const ZorAutoBasePolyLine& line = MakeLine(places);
  ZorAutoBasePolyLineExtractTrack track(&Oracle);
  ZorListPtr<Extract> extracts = MakeExtract(line, 1, 5);
  extracts.Append(MakeExtract(line, 5, 9));
  track.SetExtracts(extracts);
  // A track that has its extracts refuses to get others.
  EXPECT_THROW(track.SetExtract(extracts[1]), ZorXHContext);
  ZorListPtrZorAutoBasePolyPoint points;
  track.GetPolyPoints(points);
  ASSERT_EQ(points.Size(), 9);  // the common one stands once
  for (int i = 1; i <= 9; i++) EXPECT_EQ(points[i], line.GetPolyPoint(i));
  EXPECT_EQ(track.GetMeanSquareSpacing(), 1);
  // The last point is at x = 8, so the distance is 2 and its square 4.
  EXPECT_EQ(track.SquareDistanceTo({10, 0, 0}), 4);
  EXPECT_FALSE(track.IsClosed());
  for (const int end : {-1, 1}) {
    ZorMathVector tangent;
    EXPECT_EQ(track.GetEndTangent(end, tangent), S_OK);
    // Both tangents point the way the track runs. The one at the start is not turned outwards.
    EXPECT_EQ(tangent, ZorMathVector(1, 0, 0));
    ZorMathPoint place;
    EXPECT_EQ(track.GetEndPosition(end, place), S_OK);
    EXPECT_EQ(place.X, end < 0 ? 0 : 8);
  }

  ZorAutoBasePolyLineExtractTrack mixed(&Oracle);
  extracts.Append(MakeExtract(MakeLine(places), 1, 5));
  // The third extract has the same places but belongs to another poly-line. The track is a fresh
  // one, so it is the mixture that makes it throw.
  EXPECT_THROW(mixed.SetExtracts(extracts), ZorXHContext);
}

TEST_F(LinearZones, TheRingRunsRoundTheBand) {
  for (const bool isClosed : {false, true}) {
    auto* const couple = new ZorAutoBasePolyLineExtractCouple(&Oracle, 1);
    couple->SetExtract(1, MakeExtract(MakeLine({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}, isClosed)));
    couple->SetExtract(2, MakeExtract(MakeLine({{2, 1, 0}, {1, 1, 0}, {0, 1, 0}}, isClosed)));
    ZorListPtrZorAutoBaseBuildableObject objects;
    const std::unique_ptr<ZorAutoBaseLinearZone> zone(couple->CreateZone(objects));
    ZorAutoBasePolyLineExtractTrack plus(&Oracle), minus(&Oracle);
    plus.SetExtract(couple->GetExtract(1));
    minus.SetExtract(couple->GetExtract(-1));
    ZorAutoBaseLinkTrack linkPlus(&Oracle), linkMinus(&Oracle);
    zone->SetTracks(&plus, &minus, &linkPlus, &linkMinus);
    const std::unique_ptr<ZorAutoBaseLinearZoneInit> initPlus(zone->CreateInit(1)), initMinus(zone->CreateInit(-1));
    // Needs all four tracks in the zone: here neighbours in the ring get one vertex in common,
    // which the comparisons below rely on.
    zone->CreateTrackGeoVertices();

    // Round the ring come plus, link plus, minus and link minus. Each track starts at the vertex
    // where the one before it ends.
    EXPECT_EQ(linkPlus.GetStartVertex(), plus.GetEndVertex());
    EXPECT_EQ(linkPlus.GetEndVertex(), minus.GetStartVertex());
    EXPECT_EQ(linkMinus.GetStartVertex(), minus.GetEndVertex());
    EXPECT_EQ(linkMinus.GetEndVertex(), plus.GetStartVertex());
    // A closed band meets itself: each side goes on in itself.
    EXPECT_NE(plus.GetStartVertex(), minus.GetEndVertex());
    for (ZorAutoBasePolyLineExtractTrack* const side : {&plus, &minus}) {
      EXPECT_EQ(side->GetStartVertex() == side->GetEndVertex(), isClosed);
      EXPECT_EQ(side->IsClosed(), isClosed);
      for (const int direction : {1, -1}) {
        // A closed side has no free end and is its own continuation in both directions. An open
        // one has two free ends and no continuation.
        EXPECT_EQ(zone->IsFreeEnd(side, direction), !isClosed);
        EXPECT_EQ(side->GetContinuationTrack(direction), isClosed ? side : nullptr);
      }
    }
    EXPECT_EQ(zone->GetEndOfLinkTrack(&linkMinus), -1);
    EXPECT_EQ(zone->HasExtremityAtEnd(1), !isClosed);
    if (isClosed) continue;

    // The end points of an init are given against the sense of the link track there. Link plus
    // goes from (2, 0, 0) to (2, 1, 0), while the init at end +1 begins at (2, 1, 0) and ends at
    // (2, 0, 0).
    for (const auto& [init, first, second] : {std::tuple(initPlus.get(), ZorMathPoint(2, 1, 0), ZorMathPoint(2, 0, 0)),
                                              std::tuple(initMinus.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(0, 1, 0))}) {
      ZorAutoBasePolyPoint *begins = nullptr, *ends = nullptr;
      ASSERT_EQ(init->GetEndPoints(begins, ends), S_OK);
      EXPECT_EQ(begins->GetContext()->GetPoint(), first);
      EXPECT_EQ(ends->GetContext()->GetPoint(), second);
    }

    // The corner at end +1 builds the vertices there.
    ZorAutoBaseHardZone corner(&Oracle, nullptr);
    ZorAutoBaseHardZoneInit cornerInit(&Oracle, &corner);
    // Has to come before ConnectTracks(), which hands the corner on to the side tracks as the
    // builder of their vertices.
    initPlus->SetHardZoneInit(&cornerInit);
    ZorListPtrZorAutoBaseBuildableObject made;
    zone->ConnectTracks(made);
    EXPECT_EQ(plus.GetEndVertexBuilder(1), &cornerInit);
    EXPECT_EQ(plus.GetEndVertexBuilder(-1), nullptr);
    // The minus side runs back, so at end +1 of the band lies its start. That is why the corner
    // shows up at -1 here and at 1 for the plus side.
    EXPECT_EQ(minus.GetEndVertexBuilder(-1), &cornerInit);
    EXPECT_EQ(minus.GetEndVertexBuilder(1), nullptr);
    // The end without a corner counts as connected too, though it has no builder.
    EXPECT_TRUE(plus.IsEndConnected(-1) && plus.IsEndConnected(1));
    initPlus->CreateConstructor();
    initPlus->GetConstructor()->SetExpectations();
    // The constructor of the init has to wait for the corner that was set for it.
    EXPECT_EQ(initPlus->GetConstructor()->GetExpected().GetOrNull(1), &cornerInit);
  }
}

TEST_F(LinearZones, AreShownByTheirTracks) {
  auto* const couple = new ZorAutoBasePolyLineExtractCouple(&Oracle, 1);
  couple->SetExtract(1, MakeExtract(MakeLine({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}})));
  couple->SetExtract(2, MakeExtract(MakeLine({{2, 1, 0}, {1, 1, 0}, {0, 1, 0}})));
  ZorListPtrZorAutoBaseBuildableObject objects;
  const std::unique_ptr<ZorAutoBaseLinearZone> zone(couple->CreateZone(objects));
  const Sides sides(&Oracle, *zone, *couple);
  const Switched debugMode({});
  const CapturedOutput output;
  zone->ROdeShow();
  // Two side tracks of three points have two steps each. The link tracks have no geometry yet and
  // add nothing.
  EXPECT_EQ(CountShownLines(output.Get()), 4);
  // The label stands at the middle of the band, halfway between (1, 0, 0) and (1, 1, 0).
  const std::string inTheMiddle = "zone " + std::to_string(zone->GetTag()) + " (1.000000, 0.500000, 0.000000)";
  EXPECT_NE(output.Get().find(inTheMiddle), std::string::npos) << output.Get();
}

TEST_F(LinearZones, TheSurfacePullsMoreWithAutomaticSetback) {
  ZorAutoBaseLinearZone zone(&Oracle);
  ZorListPtr<ZorLaw> laws;
  zone.GetSetbackLaws(&Context, laws, 1);
  ASSERT_EQ(laws.Size(), 1);
  EXPECT_EQ(laws[1]->Eval(0.3), std::numbers::sqrt2);
  ZorTopOracle old(nullptr, ZorGetTolerance(Factory.get()), &Context, &Cells);  // before all version levels
  ZorAutoBaseLinearZone oldZone(&old);
  oldZone.GetSetbackLaws(&Context, laws, -1);
  // The list is used again and its first entry is now the new law, so the earlier ones must have
  // been dropped. Otherwise this would still give the root of 2.
  EXPECT_EQ(laws[1]->Eval(0.3), 1);
}

TEST_F(LinearZones, CountAsLinearOnly) {
  class Counting : public ZorTopOracle {
   public:
    using ZorTopOracle::ZorTopOracle;
    // Hands out the counters of this oracle, so that the zones made with it count into data the
    // test can read.
    ZorVLXAutoBaseCheckData* ReadCheckData() override { return &Data; }
    ZorVLXAutoBaseCheckData Data;
  } oracle(nullptr, ZorGetTolerance(Factory.get()), &Context, &Cells);
  ZorAutoBaseHardZone hard(&oracle, nullptr);
  ZorAutoBaseLinearZone linear(&oracle), failed(&oracle);
  failed.OnFailure();
  // Two linear zones were made as well, but they must not appear among the hard ones.
  EXPECT_EQ(oracle.Data.GetNumberOfCreatedHardZones(), 1);
  EXPECT_EQ(oracle.Data.GetNumberOfCreatedLinearZones(), 2);
  EXPECT_EQ(oracle.Data.GetNumberOfFailedHardZones(), -1);
  EXPECT_EQ(oracle.Data.GetNumberOfFailedLinearZones(), 1);
}

// Two extract tracks whose ends lie apart, with ghosts between them. The surfaces beside them lean by 45 degrees.
TEST_F(LinearZones, AGhostLeavesAlongTheSurfaces) {
  class Zone : public ZorAutoBaseZone {
   public:
    using ZorAutoBaseZone::ZorAutoBaseZone;
    const char* GetTypeName() override { return "Zone"; }
  } zone(&Oracle);
  // Gives the normals a length of 1: 0.5 + 0.5 under the root.
  const double lean = std::sqrt(0.5);
  ZorAutoBasePolyLineExtractTrack first(&Oracle), second(&Oracle);
  first.SetExtract(MakeExtract(MakeLine({{0, 0, 0}, {5, 0, 0}}, false, {0, -lean, lean})));
  second.SetExtract(MakeExtract(MakeLine({{5, 8, 0}, {0, 8, 0}}, false, {0, lean, lean})));
  ZorAutoBaseGhostTrack ghost(&Oracle), other(&Oracle);
  // The order makes the ring: each ghost stands between the two extract tracks, so the first one
  // leads from (5, 0, 0) to (5, 8, 0).
  for (ZorAutoBaseTrack* const track : std::initializer_list<ZorAutoBaseTrack*>{&first, &ghost, &second, &other})
    zone.AddTrack(track, 1);
  zone.CreateTrackGeoVertices();
  ZorListPtrZorAutoBaseBuildableObject made;
  zone.ConnectTracks(made);
  for (ZorAutoBasePolyLineExtractTrack* const track : {&first, &second}) {
    EXPECT_TRUE(track->IsEndConnected(-1) && track->IsEndConnected(1));
    // As their constructors leave them: on a straight edge, with its vertices at the ends.
    ZorTopBuilder builder(Factory.get());
    ZorVertex* vertices[2];
    for (const int end : {-1, 1}) {
      ZorMathPoint place;
      track->GetEndPosition(end, place);
      vertices[end > 0] = builder.CreateVertex(place);
    }
    ZorPersistentBody* const body =
        Cells.CreatePersistentBody(&Context, builder.CreateBody(MakeEdge(Factory.get(), vertices[0], vertices[1])));
    // The ghost takes its ends from its neighbours. So both need a track with a reference body,
    // and vertices that are represented in that body, before the ghost can be built.
    auto* const geoTrack = new ZorAutoBaseGeoTrack(&Oracle);
    geoTrack->SetReferenceBody(body);
    track->SetGeoTrack(geoTrack);
    for (const int end : {-1, 1}) {
      track->GetVertex(end)->_Vertex = Cells.CreatePersistentVertex();
      track->GetVertex(end)->_Vertex->SetRepresentationInContainer(&Context, body, vertices[end > 0]);
    }
  }

  ghost.CreateBasicConstructor();
  ghost.GetConstructor()->SetExpectations();
  // It waits for the two tracks it lies between.
  EXPECT_EQ(ghost.GetConstructor()->GetExpected().Size(), 2);
  ZorAutoBaseConstructionContext construction(&Oracle, &Context);
  ghost.GetConstructor()->Build(&construction, nullptr);
  ASSERT_EQ(ghost.GetStatus(), ZorAutoFilletBuilt);
  ZorVertex *start = nullptr, *end = nullptr;
  ASSERT_TRUE(ghost.GetGeoTrack()->FindExtremities(&Context, ghost.GetReferenceBody(), start, end));
  EXPECT_LT(start->GetMathPoint().DistanceTo({5, 0, 0}), 1e-9);
  EXPECT_LT(end->GetMathPoint().DistanceTo({5, 8, 0}), 1e-9);
  // The vertex shared with the next track must also be known in the ghost's own body, and as the
  // very vertex where its edge ends.
  EXPECT_EQ(ghost.GetEndVertex()->_Vertex->GetVertexRepresentation(&Context, ghost.GetReferenceBody()), end);
  ZorListPtrZorCell edges;
  ghost.GetGeoTrack()->GetEdgesInContainer(&Context, ghost.GetReferenceBody(), edges);
  ASSERT_EQ(edges.Size(), 1);
  const auto* const edge = static_cast<const ZorEdge*>(edges[1]);
  // At right angles to the normal (0, -lean, lean) beside the first track: -0.5 + 0.5 = 0. The
  // ghost therefore rises from the first track and comes down to the second, instead of running
  // straight across.
  EXPECT_LT((edge->GetTangent(edge->GetStartParam()) - ZorMathVector(0, lean, lean)).Norm(), 1e-9);
  EXPECT_LT((edge->GetTangent(edge->GetEndParam()) - ZorMathVector(0, lean, -lean)).Norm(), 1e-9);
}

// Four poly-lines round a rectangle inside the top of a box: tracks on the top, and a fill between them. Taken the other way
// round they ask for what lies outside of the ring: the fill would fold back.
TEST_F(LinearZones, AHardZoneFillsTheRingOfItsTracks) {
  for (const bool foldsBack : {false, true}) {
    const auto operation = TreatPlate();
    ZorMathPoint corners[] = {{5, 5, 5}, {25, 5, 5}, {25, 15, 5}, {5, 15, 5}};
    // Reversing the corners turns the sense of the whole ring, while the places stay the same.
    if (foldsBack) std::ranges::reverse(corners);
    ZorAutoBaseHardZone zone(&Oracle, nullptr);
    std::vector<std::unique_ptr<ZorAutoBasePolyLineExtractTrack>> tracks;
    for (int i = 0; i < 4; i++) {
      tracks.push_back(std::make_unique<ZorAutoBasePolyLineExtractTrack>(&Oracle));
      tracks.back()->SetExtract(MakeExtractOn(*operation, corners[i], corners[(i + 1) % 4]));
      tracks.back()->SetBody(operation->GetPersistentSkin());
      zone.AddTrack(tracks.back().get(), 1);
    }
    zone.CreateTrackGeoVertices();
    zone.CreateDefaultConstructor();
    zone.GetConstructor()->SetExpectations();
    EXPECT_EQ(zone.GetConstructor()->GetExpected().Size(), 4);
    ZorAutoOpConstructionContext construction(&Oracle, &Context);
    for (const auto& track : tracks) {
      // The tracks must be built before the zone, which fills between their edges. They succeed in
      // both senses; only the fill depends on the sense.
      track->GetConstructor()->Build(&construction, nullptr);
      ASSERT_EQ(track->GetStatus(), ZorAutoFilletBuilt);
      // Building a track finds the face of the plate on side 1. The other side is empty until the
      // fill exists and is checked below.
      EXPECT_NE(track->GetGeoTrack()->GetPieceSideFace(1, 1), nullptr);
    }
    zone.GetConstructor()->Build(&construction, nullptr);
    ASSERT_EQ(zone.GetStatus() == ZorAutoFilletBuilt, !foldsBack);
    if (foldsBack) continue;
    const ZorBody* const fill = zone.GetResultBody()->GetBody(&Context);
    ASSERT_EQ(fill->GetCells(2).Size(), 1);
    // The ring is 20 by 10.
    EXPECT_NEAR(fill->GetCells<ZorFace>()[1]->GetArea(), 200, 0.01);
    for (const auto& track : tracks) EXPECT_NE(track->GetGeoTrack()->GetPieceSideFace(1, -1), nullptr);
  }
}

TEST_F(LinearZones, ABlendJoinsTheSideTracks) {
  const auto operation = TreatPlate();
  auto* const couple = MakeCoupleOn(*operation);
  ZorListPtrZorAutoBaseBuildableObject objects;
  const std::unique_ptr<ZorAutoBaseLinearZone> zone(couple->CreateZone(objects));
  Sides sides(&Oracle, *zone, *couple);
  auto& [plus, minus, linkPlus, linkMinus, initPlus, initMinus] = sides;
  EXPECT_EQ(zone->GetConstructor()->GetExpected().Size(), 4);  // sides and ends
  ZorAutoOpConstructionContext construction(&Oracle, &Context);
  // Starts out empty. The construction is told to use it, and the setback and the cap further down
  // work on the same body.
  ZorPersistentBody* const target = Cells.CreatePersistentBody(&Context, Factory->CreateBody());
  construction.SetConstructionBody(target);
  for (ZorAutoBasePolyLineExtractTrack* const side : {&plus, &minus}) {
    side->SetBody(operation->GetPersistentSkin());
    side->GetConstructor()->Build(&construction, nullptr);
    ASSERT_EQ(side->GetStatus(), ZorAutoFilletBuilt);
  }
  // Not as long as one of them doesn't know where it ends.
  ZorPersistentVertex* const end = std::exchange(plus.GetVertex(1)->_Vertex, nullptr);
  zone->GetConstructor()->Build(&construction, nullptr);
  EXPECT_NE(zone->GetStatus(), ZorAutoFilletBuilt);
  plus.GetVertex(1)->_Vertex = end;
  zone->GetConstructor()->Build(&construction, nullptr);
  ASSERT_EQ(zone->GetStatus(), ZorAutoFilletBuilt);
  double area = 0;
  for (const ZorFace* const face : zone->GetResultBody()->GetBody(&Context)->GetCells<ZorFace>()) area += face->GetArea();
  // The lines are 20 long and 10 apart.
  EXPECT_NEAR(area, 200, 0.01);
  // Each end has the edge across the band there.
  for (ZorAutoBaseLinkTrack* const link : {&linkPlus, &linkMinus}) {
    // Nobody has built the link tracks. They got their pieces from the surface when the zone was
    // built.
    ASSERT_TRUE(link->HasGeoTrackPieces());
    ZorListPtrZorCell edges;
    link->GetGeoTrack()->GetEdgesInContainer(&Context, link->GetReferenceBody(), edges);
    ASSERT_EQ(edges.Size(), 1);
    const auto* const edge = static_cast<const ZorEdge*>(edges[1]);
    EXPECT_NEAR(edge->GetLength(), 10, 0.001);
    EXPECT_NEAR(edge->GetStartVertex()->GetMathPoint().X, link == &linkPlus ? 25 : 5, 0.001);
    ZorVertex *begins = nullptr, *ends = nullptr;
    ASSERT_TRUE(link->GetGeoTrack()->FindExtremities(&Context, link->GetReferenceBody(), begins, ends));
    // The two ends are crossed in opposite directions, as the ring demands: link plus from y = 5
    // to 15, link minus back from 15 to 5.
    EXPECT_NEAR(begins->GetMathPoint().Y, link == &linkPlus ? 5 : 15, 0.001);
    EXPECT_NEAR(ends->GetMathPoint().Y, link == &linkPlus ? 15 : 5, 0.001);
  }

  zone->SetCapSurfacesRequested();
  const CapturedOutput output;
  // Cuts 6 off at end -1, where the band begins at x = 5. The cutting plane therefore stands at x
  // = 11, which the output shows. The capture has to start before this call.
  zone->CreateSetbackBody(-1, 6, target, 50);
  const std::string plane = "Vud MathPlane : - Origin (11.000000, 5.000000, 5.000000) - Normal (1.000000, ";
  EXPECT_NE(output.Get().find(plane), std::string::npos) << output.Get();
  double left = 0;
  for (const ZorFace* const face : target->GetBody(&Context)->GetCells<ZorFace>()) left += face->GetArea();
  EXPECT_NEAR(left, 200 - 6 * 10, 0.01);
  ZorVertex *first = nullptr, *last = nullptr;
  ASSERT_TRUE(linkMinus.GetGeoTrack()->FindExtremities(&Context, target, first, last));
  // The link track at that end has moved to the new border of the surface in the target.
  EXPECT_NEAR(first->GetMathPoint().X, 5 + 6, 0.001);

  // A cap carries the band on, wider where it is told to be.
  linkPlus.SetEndLength(1, 3);
  // The cap is to reach 4 beyond the edge, and one end of the edge was made 3 longer above. So its
  // area is (10 + 3) * 4 = 52.
  linkPlus.SetCapSurfaceRequest(zone->GetPersistentShell(), 1, 4);
  bool hasFailed = false;
  ZorListPtrZorPersistentCell cells;
  const ZorPersistentShell* const cap = linkPlus.GetCapSurface(target, nullptr, hasFailed, cells, false, nullptr);
  EXPECT_FALSE(hasFailed);
  ASSERT_NE(cap, nullptr);
  double capArea = 0;
  for (const ZorPersistentFace* const face : cap->GetPersistentFaces()) {
    // The cap is built into the target body, so each of its faces must be found there.
    const ZorFace* const found = face->GetFaceRepresentation(&Context, target);
    ASSERT_NE(found, nullptr);
    capArea += found->GetArea();
  }
  EXPECT_NEAR(capArea, (10 + 3) * 4, 0.01);
}

// Just before an end of the track the points pass that end, turn round and come back to it.
TEST_F(LinearZones, ATrackLeavesOutLoopsAtItsEnds) {
  class Zone : public ZorAutoBaseZone {
   public:
    using ZorAutoBaseZone::ZorAutoBaseZone;
    const char* GetTypeName() override { return "Zone"; }
  };
  const auto operation = TreatPlate();
  // Point 6 lies just short of x = 25. Then the line passes the end, turns through points 7, 8 and
  // 9 and is back at the end with point 10, where the extract stops.
  std::vector<ZorMathPoint> places = {{3, 5, 5},  {5, 5, 5},  {10, 5, 5}, {15, 5, 5}, {20, 5, 5}, {24.9998, 5, 5},
                                      {27, 7, 5}, {25, 9, 5}, {23, 7, 5}, {25, 5, 5}, {27, 5, 5}};
  // The number only labels the messages. What moves the loop is the reversal of the places after
  // the first round: in the second one the extract starts at x = 25 and the loop follows at once.
  for (const int end : {1, -1}) {
    ZorAutoBaseFrontier frontier = MakeFrontier(places, false);
    frontier.Support = operation->GetPolyLineSupport(1);
    ZorAutoBasePolyLine line(&Oracle, operation.get());
    line.InitFromFrontier(&frontier, nullptr, false, nullptr);
    Extract* const extract = MakeExtract(line, 2, 10);
    ZorAutoBasePolyLineExtractCouple next(&Oracle, 1);
    next.SetExtract(1, MakeExtract(line, 10, 11));
    // The rest of the line goes on as another extract, so the track has a neighbour at this end.
    extract->SetNeighbourExtract(1, next.GetExtract(1));
    ZorAutoBasePolyLineExtractTrack track(&Oracle);
    track.SetExtract(extract);
    track.SetBody(operation->GetPersistentSkin());
    Zone zone(&Oracle);
    zone.AddTrack(&track, 1);
    // The zone has just one track and makes no common vertices here, so the track gets two of its
    // own.
    track.SetVertices(new ZorAutoBaseGeoVertex(&Oracle), new ZorAutoBaseGeoVertex(&Oracle));
    track.CreateBasicConstructor();
    ZorAutoOpConstructionContext construction(&Oracle, &Context);
    track.GetConstructor()->Build(&construction, nullptr);
    ASSERT_EQ(track.GetStatus(), ZorAutoFilletBuilt) << end;
    double length = 0;
    for (const ZorEdge* const edge : track.GetReferenceBody()->GetBody(&Context)->GetCells<ZorEdge>())
      length += edge->GetLength();
    // The straight way from x = 5 to 25. With the loop in it the edges would be longer.
    EXPECT_NEAR(length, 20, 0.01) << end;
    std::ranges::reverse(places);
  }
}

TEST_F(LinearZones, ASkinGrowsOnlyOverItsOwnEdges) {
  ZorTopBuilder builder(Factory.get());
  std::vector<ZorVertex*> corners;
  for (const auto& [x, y] : {std::pair(0, 0), {4, 0}, {4, 3}, {0, 3}})
    corners.push_back(builder.CreateVertex(ZorMathPoint(x, y, 0)));
  std::vector<ZorEdge*> edges;
  ZorPersistentBody* const skin =
      Cells.CreatePersistentBody(&Context, builder.CreateBody(MakePolygon(Factory.get(), corners, edges)));
  ZorPersistentBody* const other =
      Cells.CreatePersistentBody(&Context, builder.CreateBody(MakeEdge(Factory.get(), corners[0], corners[2])));
  // This edge lies across the skin, from corner to corner, but belongs to another body. The run
  // must fail and leave no result.
  ZorAutoBaseG2SkinExtrapol stranger(&Oracle, skin, other->AddZorEdge(&Context, other->GetBody(&Context)->GetCells<ZorEdge>()[1]),
                                     2);
  EXPECT_EQ(stranger.Run(), E_FAIL);
  EXPECT_EQ(stranger.GetResult(), nullptr);
  ZorAutoBaseG2SkinExtrapol growth(&Oracle, skin, skin->AddZorEdge(&Context, edges[0]), 2);
  ASSERT_EQ(growth.Run(), S_OK);
  // The skin is 4 by 3 and grows by 2 over an edge of length 4, so only the 3 becomes 5. Growing
  // over one of the other two edges would give (4 + 2) * 3 instead.
  EXPECT_NEAR(growth.GetResult()->GetBody(&Context)->GetCells<ZorFace>()[1]->GetArea(), 4 * (3 + 2), 1e-6);
}

// The floor under the strip is divided just where it would be cut. There it can't be: half its length goes.
TEST_F(LinearZones, AStripIsNotCutAtACornerOfItsBorder) {
  // Lets the test choose whether the zone counts as limited by the input body. The result has to
  // be the same for both.
  class OnInput : public ZorAutoBaseLinearZone {
   public:
    using ZorAutoBaseLinearZone::ZorAutoBaseLinearZone;
    bool IsRelimitedByInputBody() override { return IsLimited; }
    bool IsLimited = false;
  };
  for (const bool isLimited : {false, true}) {
    BRepBuilderAPI_Sewing sewing;
    // Two faces sewn together at x = 11. The band starts at x = 5 and is to lose 6, so the cut
    // would fall right on their common edge.
    for (const auto& [from, to] : {std::pair{0, 11}, {11, 30}})
      sewing.Add(BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, 5), gp::DZ()), from, to, 0, 20).Face());
    sewing.Perform();
    const auto operation = Treat(sewing.SewedShape());
    auto* const couple = MakeCoupleOn(*operation);
    OnInput zone(&Oracle);
    zone.IsLimited = isLimited;
    // The zone is not made by the couple here, so it has to be given the couple before the tracks
    // are set up from it.
    zone.SetExtractCouple(couple);
    Sides sides(&Oracle, zone, *couple);
    ZorAutoOpConstructionContext construction(&Oracle, &Context);
    ZorPersistentBody* const target = Cells.CreatePersistentBody(&Context, Factory->CreateBody());
    construction.SetConstructionBody(target);
    for (ZorAutoBasePolyLineExtractTrack* const side : {&sides.Plus, &sides.Minus}) {
      side->SetBody(operation->GetPersistentSkin());
      side->GetConstructor()->Build(&construction, nullptr);
    }
    zone.GetConstructor()->Build(&construction, nullptr);
    ASSERT_EQ(zone.GetStatus(), ZorAutoFilletBuilt);
    zone.SetCapSurfacesRequested();
    zone.CreateSetbackBody(-1, 6, target, 50);
    double area = 0;
    for (const ZorFace* const face : target->GetBody(&Context)->GetCells<ZorFace>()) area += face->GetArea();
    // A cut of 6 would leave 14 * 10. Half of the length of 20 goes instead, which leaves 10 * 10.
    EXPECT_NEAR(area, 10 * 10, 0.01) << isLimited;
  }
}

// At the end of a strip that is an arc of radius 10.
TEST_F(LinearZones, CapsReachNoFartherThanTheirEdgeIsWide) {
  // Fills in what the display asks for, so that the length can be computed on an object without
  // any zone.
  class Constructor : public ZorAutoBaseLinearZoneConstructor2 {
   public:
    using ZorAutoBaseLinearZoneConstructor2::ZorAutoBaseLinearZoneConstructor2;
    int GetDisplayGroup() override { return 0; }
    void GetColor(ZorAutoBaseColor&) override {}
  } const constructor(&Oracle);
  // 179 and 181 lie on both sides of the half circle. There the tangent grows without bound and
  // then turns negative, so the chord has to be used instead.
  for (const double degrees : {20, 90, 130, 179, 181, 300}) {
    const double half = degrees * ZorPI / 360, chord = 20 * std::sin(half);
    const TopoDS_Edge arc = BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(), 10), 0, 2 * half);
    const ZorBody* const wire = ZorCreateBodyFromShape(Factory.get(), BRepBuilderAPI_MakeWire(arc).Wire());
    // Up to 120 degrees the length comes from where the tangents at both ends of the arc meet, 10
    // * tan(half) away; beyond that from the chord. At 120 both are 17.32, so there is no jump.
    // The method returns twice this: for 90 degrees 2 * 10 = 20.
    const double expected = degrees < 120 ? 10 * std::tan(half) : chord;
    EXPECT_NEAR(constructor.ComputeCapExtrapolationLength(wire), 2 * expected, 1e-9) << degrees;
  }
}

// Caps go on from where a surface ends: a ring gets none, whatever its constructor asks for.
TEST_F(LinearZones, ASurfaceWithoutEndsHasNoCaps) {
  // Hands out a ready body instead of making surfaces. It asks for caps either way and differs
  // only in whether an end edge is listed, so any difference in the result comes from that edge.
  class Constructor : public ZorAutoBaseLinearZoneConstructor2 {
   public:
    Constructor(ZorTopOracle* iOracle, ZorPersistentBody* iBody, bool iHasEnd)
        : ZorAutoBaseLinearZoneConstructor2(iOracle), _Body(iBody), _HasEnd(iHasEnd) {}
    int GetDisplayGroup() override { return 0; }
    void GetColor(ZorAutoBaseColor&) override {}
    ZorPersistentBody* CreateSurfaces(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*,
                                      Surfaces& oSurfaces) override {
      ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
      if (_HasEnd) oSurfaces.EndEdges[0].Append(_Body->AddZorEdge(context, _Body->GetBody(context)->GetCells<ZorEdge>()[1]));
      oSurfaces.CapMode = 1;
      oSurfaces.IsCapRequested = true;
      return _Body;
    }

   private:
    ZorPersistentBody* _Body;
    bool _HasEnd;
  };
  for (const bool hasEnd : {false, true}) {
    const auto operation = TreatPlate();
    auto* const couple = MakeCoupleOn(*operation);
    ZorListPtrZorAutoBaseBuildableObject objects;
    const std::unique_ptr<ZorAutoBaseLinearZone> zone(couple->CreateZone(objects));
    Sides sides(&Oracle, *zone, *couple);
    ZorPersistentBody* const band = Cells.CreatePersistentBody(
        &Context, ZorCreateBodyFromShape(Factory.get(), BRepBuilderAPI_MakeFace(gp_Pln(), 0, 10, 0, 10).Face()));
    band->CreateCellsFromZorBody(&Context);
    // Takes the place of the default constructor that the zone got from its sides. It has to know
    // the zone as its object, since building it sets the status that is checked below.
    auto* const constructor = new Constructor(&Oracle, band, hasEnd);
    constructor->SetBuildableObject(zone.get());
    zone->SetConstructor(constructor);
    ZorAutoOpConstructionContext construction(&Oracle, &Context);
    // The side tracks have not been built. The surfaces given out by this constructor don't use
    // them.
    constructor->Build(&construction, nullptr);
    ASSERT_EQ(zone->GetStatus(), ZorAutoFilletBuilt);
    // A single listed end edge is enough for both link tracks to be asked for a cap. Without one
    // neither is.
    for (ZorAutoBaseLinkTrack* const link : {&sides.LinkPlus, &sides.LinkMinus}) EXPECT_EQ(link->IsCapSurfaceRequested(), hasEnd);
  }
}

}  // namespace
