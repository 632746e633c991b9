/*
 * Checks how zones and the tracks around them work together: shared vertices, neighbours, caps,
 * sewing, journals and the order of building. The fixture turns a box into 6 zones with 24 link
 * tracks, and Links and EdgeOf lead from a box edge to its tracks and back, so that the box's own
 * topology gives the expected answers. Tests that need a special state add tracks, zones or
 * corners of their own. Places in lists count from 1, whereas At counts from 0. Sides and ends are
 * 1 or -1.
 */
#include "AutoBase/ZorAutoBaseZone.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBaseHardZone.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "persistent/ZorAutoBaseObjectBuilder.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "support/Bodies.h"
#include "support/Solids.h"
#include "topology/ZorTopTools.h"

namespace {

// Each face of a box is a zone. Along each edge the two zones have a pair of link tracks that run as the edge does, so that one
// ring runs along it and the other one against it.
class Zones : public testing::Test {
 protected:
  class Zone : public ZorAutoBaseZone {
   public:
    using ZorAutoBaseZone::ZorAutoBaseZone;
    const char* GetTypeName() override { return "Zone"; }
  };
  // Reports success at once without making any geometry. It uses neither argument of Build, so a
  // null journal will do.
  class Maker : public ZorAutoBaseConstructor {
   public:
    using ZorAutoBaseConstructor::ZorAutoBaseConstructor;
    void Build(ZorAutoBaseConstructionContext*, ZorPersistentCellsJournal*) override { SetBuilt(); }
    void SetExpectations() override {}
  };

  Zones() {
    Body->CreateCellsFromZorBody(&Thread, 1, 1, 1);
    for (ZorFace* const face : Box->GetCells<ZorFace>()) {
      Made.push_back(std::make_unique<Zone>(&Oracle));
      const ZorDomain* const loop = face->GetOwnDomains()[1];
      for (int i = 1; i <= loop->GetNumberOfCells(); ++i) {
        short orientation = 0;
        auto* const edge = static_cast<ZorEdge*>(loop->GetCell(i, &orientation));
        // The reference goes into the map, where a new edge starts as null. The first face at an
        // edge puts its track there as the master; the second face finds it and gets the opposite
        // track. With 6 faces of 4 edges that makes 12 masters and 12 followers.
        ZorAutoBaseLinkTrack*& first = Links[edge];
        ZorAutoBaseLinkTrack* const link =
            first ? ZorAutoBaseLinkTrack::CreateOppositeTrack(first, true) : new ZorAutoBaseLinkTrack(&Oracle);
        if (!first) first = link;
        Tracks.emplace_back(link);
        EdgeOf[link] = edge;
        Made.back()->AddTrack(link, orientation);
      }
    }
  }
  ZorAutoBaseZone* At(int iFace) { return Made[static_cast<std::size_t>(iFace)].get(); }
  ZorAutoBaseTrack* TrackOf(const ZorAutoBaseZone* iZone, int iPlace) {
    ZorListPtr<ZorAutoBaseTrack> tracks;
    iZone->GetTracks(tracks);
    return tracks[iPlace];
  }
  void Build(ZorAutoBaseZone* ioZone) {
    ioZone->SetConstructor(new Maker(&Oracle));
    ioZone->GetConstructor()->Build(&Context, nullptr);
  }

  // The order of the members matters: initializers use members above them, as Oracle does with
  // Configuration, Factory, Thread and Cells. On the way out Made and Tracks go first, while
  // Oracle is still there.
  TestFactory Factory = MakeFactory();
  ZorAutoBaseThreadContext Thread{Factory.get()};
  ZorHandle<ZorSoftwareConfiguration> Configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorPersistentCellFactory Cells{Configuration};
  ZorTopOracle Oracle{Configuration, ZorGetTolerance(Factory.get()), &Thread, &Cells};
  ZorAutoBaseConstructionContext Context{&Oracle, &Thread};
  ZorBody* Box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(2, 3, 4));
  ZorPersistentBody* Body = Cells.CreatePersistentBody(&Thread, Box);
  std::map<const ZorEdge*, ZorAutoBaseLinkTrack*> Links;  // the master of each pair
  std::map<const ZorAutoBaseTrack*, const ZorEdge*> EdgeOf;
  std::vector<std::unique_ptr<ZorAutoBaseTrack>> Tracks;
  std::vector<std::unique_ptr<ZorAutoBaseZone>> Made;
};

TEST_F(Zones, TracksThatMeetShareTheirVertex) {
  for (const auto& zone : Made) zone->CreateTrackGeoVertices();
  std::map<const ZorAutoBaseGeoVertex*, const ZorVertex*> corners;
  std::set<const ZorVertex*> met;
  for (const auto& track : Tracks) {
    const ZorEdge* const edge = EdgeOf[track.get()];
    for (const int end : {-1, 1}) {
      const ZorVertex* const corner = end < 0 ? edge->GetStartVertex() : edge->GetEndVertex();
      // emplace keeps the first entry, so a geo vertex that turns up again at another corner of
      // the box gives the earlier corner and fails.
      EXPECT_EQ(corners.emplace(track->GetVertex(end), corner).first->second, corner);
      met.insert(corner);
    }
  }
  // The 24 tracks have 48 ends, and 6 of them meet in each corner. With 8 geo vertices for 8
  // corners each corner has exactly one; a track with a vertex of its own would raise the number.
  EXPECT_EQ(corners.size(), 8u);
  EXPECT_EQ(met.size(), 8u);
  EXPECT_EQ(corners.count(nullptr), 0u);
}

TEST_F(Zones, TracksGoOnRoundTheRingAndInTheNextZone) {
  for (const auto& track : Tracks) {
    const ZorEdge* const edge = EdgeOf[track.get()];
    for (const int direction : {-1, 1}) {
      const ZorVertex* const corner = direction < 0 ? edge->GetStartVertex() : edge->GetEndVertex();
      // Is 1 where the neighbour runs the same way round and -1 where it runs against the track.
      // With direction 1, the neighbour then starts in the corner for 1 and ends there for -1;
      // with direction -1 it is the other way about.
      int relativeSide = 0;
      const ZorEdge* const neighbour = EdgeOf[track->GetNeighbourTrack(direction, &relativeSide)];
      // Where both run the same way round, the end of one is the start of the other.
      EXPECT_EQ(relativeSide * direction > 0 ? neighbour->GetStartVertex() : neighbour->GetEndVertex(), corner);
      // Three edges meet in the corner: the track, its neighbour, and the one on which the next zone goes on.
      const ZorEdge* const next = EdgeOf[track->GetContinuationTrack(direction)];
      // A box corner has just 3 edges, so one that touches it and is neither of the other two must
      // be the third.
      EXPECT_TRUE(next->GetStartVertex() == corner || next->GetEndVertex() == corner);
      EXPECT_NE(next, edge);
      EXPECT_NE(next, neighbour);
    }
  }
  EXPECT_THROW(At(0)->GetNextTrack(TrackOf(At(1), 1), 1), ZorXHContext);
  EXPECT_THROW(At(0)->GetNextTrack(TrackOf(At(0), 1), 2), ZorXHContext);
}

TEST_F(Zones, ARingOfOneTrackIsItsOwnNeighbour) {
  Zone zone(&Oracle);
  ZorAutoBaseTrack track(&Oracle);
  zone.AddTrack(&track, -1);
  EXPECT_EQ(zone.GetNextTrack(&track, 1), &track);
  EXPECT_EQ(zone.GetNextTrack(&track, -1), &track);
  // The ring holds no link track, so the search gives null instead of going round again.
  EXPECT_EQ(zone.FindNextLinkTrack(&track, 1), nullptr);
  track.SetZone(1, At(0));  // the first zone stays
  EXPECT_EQ(track.GetSide(&zone), -1);
  EXPECT_THROW(track.GetSide(At(0)), ZorXHContext);
}

TEST_F(Zones, AreReachedThroughLinkTracks) {
  ZorListPtrZorAutoBaseZone zones;
  At(0)->GetNeighbourZones(zones, false, false, false);
  EXPECT_EQ(zones.Size(), 4);
  EXPECT_EQ(zones.Locate(At(1)), 0);  // opposite faces have no edge in common
  EXPECT_EQ(At(0)->GetLinkTrackTowards(zones[1])->GetOtherZone(At(0)), zones[1]);
  // The walk starts with the zone itself, goes on to its 4 neighbours and reaches the opposite
  // face through them, which is why At(1) comes last.
  At(0)->GetConnectedZones(zones, false);
  EXPECT_EQ(zones.Size(), 6);
  EXPECT_EQ(zones[1], At(0));
  EXPECT_EQ(zones[6], At(1));
  // The zones are still marked from the first walk, so a second one finds nothing until the marks
  // are cleared.
  At(0)->GetConnectedZones(zones, false);
  EXPECT_EQ(zones.Size(), 0);

  for (const auto& zone : Made) zone->SetMark(false);
  // With true, the walk below stops at links that have a cap requested. All 4 tracks of At(0) have
  // one, so only At(0) itself is found.
  for (int i = 1; i <= 4; ++i) static_cast<ZorAutoBaseLinkTrack*>(TrackOf(At(0), i))->SetCapSurfaceRequest(nullptr, 1, 1);
  At(0)->GetConnectedZones(zones, true);
  EXPECT_EQ(zones.Size(), 1);
}

TEST_F(Zones, AreToBeSewnWhileTheyHaveAShell) {
  struct Case {
    bool IsBuilt, HasShell, IsDeactivated, IsDegenerated, IsSewn, Expected;
  };
  // A zone that is built, has a shell and is neither deactivated nor sewn is to be sewn; each of
  // the next 4 cases breaks one of these conditions. In the sixth a deactivated zone counts
  // because it is degenerated too, even unbuilt and without a shell. The last is degenerated but
  // sewn already, which rules it out.
  for (const Case& now : {Case{true, true, false, false, false, true},
                          {false, true, false, false, false, false},
                          {true, false, false, false, false, false},
                          {true, true, true, false, false, false},
                          {true, true, false, false, true, false},
                          {false, false, true, true, false, true},
                          {true, true, false, true, true, false}}) {
    Zone zone(&Oracle);
    if (now.HasShell) zone.SetPersistentShell(Body->CreatePersistentShell(&Thread), 1);
    if (now.IsBuilt) Build(&zone);
    zone.SetDeactivated(now.IsDeactivated);
    zone.SetDegenerated(now.IsDegenerated);
    zone.SetSewn(now.IsSewn);
    EXPECT_EQ(zone.GetSewingState(), now.Expected);
    // The shell is handed out only after the build: in the second case it has been set, yet the
    // zone answers null.
    EXPECT_EQ(zone.GetPersistentShell() != nullptr, now.HasShell && now.IsBuilt);
  }
}

TEST_F(Zones, OnlyEndsWithoutANeighbourAreCapped) {
  class Capped : public ZorAutoBaseTrack {
   public:
    using ZorAutoBaseTrack::ZorAutoBaseTrack;
    ZorPersistentShell* GetCapSurface(ZorPersistentBody* ioBody, ZorPersistentCellsJournal*, bool& ioHasFailed,
                                      ZorListPtrZorPersistentCell& oCells, bool, ZorPersistentBody*) override {
      ioHasFailed = Fails;
      ioBody->GetAllCells(oCells, 0);
      return Fails ? nullptr : Shell;
    }
    ZorPersistentShell* Shell = nullptr;
    bool Fails = false;
  };
  Zone zone(&Oracle);
  Capped first(&Oracle), second(&Oracle);
  first.Shell = second.Shell = Body->CreatePersistentShell(&Thread);
  zone.AddTrack(&first, 1);
  zone.AddTrack(&second, -1);
  ZorListPtrZorPersistentShell shells;
  ZorRawCollint sides;
  ZorListPtrZorPersistentCell cells;
  EXPECT_TRUE(zone.GetCapSurfaces(shells, sides, cells, Body, nullptr, false, nullptr));
  ASSERT_EQ(shells.Size(), 2);
  // The sides follow the shells, so place 2 has the side of the second track. Each track adds the
  // 8 box vertices to cells, which makes 16.
  EXPECT_EQ(sides[2], -1);
  EXPECT_EQ(cells.Size(), 16);
  first.Fails = true;
  // One failing track spoils the whole answer: the shell of the second track is not kept either.
  EXPECT_FALSE(zone.GetCapSurfaces(shells, sides, cells, Body, nullptr, false, nullptr));
  EXPECT_EQ(shells.Size(), 0);

  // Nobody asks the link tracks for a cap whose other zones are sewn, or will be in the same trial.
  for (const auto& neighbour : Made) neighbour->SetSewn(true);
  EXPECT_TRUE(At(0)->GetCapSurfaces(shells, sides, cells, nullptr, nullptr, false, nullptr));
}

TEST_F(Zones, ANeededCapThatCannotBeMadeIsAFailure) {
  ZorListPtrZorPersistentShell shells;
  ZorRawCollint sides;
  ZorListPtrZorPersistentCell cells;
  EXPECT_TRUE(At(0)->GetCapSurfaces(shells, sides, cells, Body, nullptr, false, nullptr));
  auto* const link = static_cast<ZorAutoBaseLinkTrack*>(TrackOf(At(0), 1));
  link->SetCapSurfaceRequest(Body->CreatePersistentShell(&Thread), 1, 1);
  EXPECT_FALSE(At(0)->GetCapSurfaces(shells, sides, cells, Body, nullptr, false, nullptr));  // no edges to begin at
  link->SetGeoTrack(ZorAutoBaseGeoTrack::CreateFlagged(&Oracle));
  EXPECT_TRUE(At(0)->GetCapSurfaces(shells, sides, cells, Body, nullptr, false, nullptr));
}

TEST_F(Zones, NewFacesComeFromTheFacesBesideTheTracks) {
  ZorFace* const top = Box->GetCells<ZorFace>()[6];
  const ZorEdge* const edge = ZorTopTools::GetAllEdges(top)[1];
  ZorListPtrZorAutoBaseTrackPiece pieces = new ZorAutoBaseTrackPiece(&Oracle);
  pieces[1]->SetEdge(ZorPersistentEdge::GetUniquePersistentEdgeFromZorEdge(&Cells, const_cast<ZorEdge*>(edge), 1), 1);
  auto* const geoTrack = new ZorAutoBaseGeoTrack(&Oracle);
  geoTrack->SetPieces(pieces);
  geoTrack->SetReferenceBody(Body);
  ZorAutoBaseTrack* const track = Links[edge];
  // The face has to be set on the side of the track's own zone, which is that of whichever face
  // met the edge first in the fixture.
  const int side = track->GetSide(track->GetZone());
  pieces[1]->SetFace(side, ZorPersistentFace::GetPersistentFaceFromZorFace(&Cells, top));
  geoTrack->SetSideBody(side, Body);
  track->SetGeoTrack(geoTrack);

  // A surface that an operator has made on the edge.
  ZorBody* const made = MakePages(Factory.get(), {0.5}, {1});
  ZorPersistentBody* const result = Cells.CreatePersistentBody(&Thread, made);
  ZorCell* const face = made->GetCells(2)[1];
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  journal->ReportCreation(const_cast<ZorEdge*>(edge), face);
  for (const bool withGeoTracks : {true, false}) {
    // Both journals are new in each pass, so the second pass cannot see what the first has
    // reported.
    ZorPersistentCellsJournal cellsJournal(&Cells, nullptr, &Thread);
    track->GetZone()->ReportConstructionJournal(&Thread, &cellsJournal, journal, result, withGeoTracks);
    const auto told = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
    cellsJournal.FillQelJournal(told, Body, result, 1);
    ZorQelJournal::Objects origins;
    told->FindFirsts(face, origins);
    ASSERT_EQ(origins.Size(), 1);
    // With geo tracks the edge is replaced by the face beside it; without them the edge stays the
    // origin.
    EXPECT_EQ(origins[1], withGeoTracks ? static_cast<const ZorGeometry*>(top) : edge);
  }
}

TEST_F(Zones, LinkTracksLeaveTheirDataToTheMaster) {
  for (const auto& [edge, master] : Links) {
    // Whichever track of the pair is asked, the master is the same, and the other zone is told
    // from the zone given, not from the track.
    ZorAutoBaseLinkTrack* const follower = master->GetOppositeTrack();
    EXPECT_EQ(follower->GetMasterTrack(), master);
    EXPECT_EQ(master->GetMasterTrack(), master);
    EXPECT_EQ(follower->GetOtherZone(follower->GetZone()), master->GetZone());
    EXPECT_EQ(master->GetOtherZone(follower->GetZone()), master->GetZone());
  }
  ZorAutoBaseLinkTrack* const master = Links.begin()->second;
  ZorAutoBaseLinkTrack* const follower = master->GetOppositeTrack();
  auto* const geoTrack = ZorAutoBaseGeoTrack::CreateFlagged(&Oracle);
  follower->SetGeoTrack(geoTrack);
  EXPECT_EQ(master->GetGeoTrack(), geoTrack);
  ZorAutoBasePolyLineSupport* support = nullptr;
  EXPECT_FALSE(master->IsLaidDown(support));
  // The master counts as laid down once the zone across from it is sewn.
  follower->GetZone()->SetSewn(true);
  EXPECT_TRUE(master->IsLaidDown(support));
}

TEST_F(Zones, WhetherAPairIsCappedIsSettledOnce) {
  // Makes a pair whose geo track has iPieces pieces and returns the follower. The first two checks
  // ask the master, which shows that the pair shares the decision.
  const auto pair = [&](int iPieces) {
    auto* const first = new ZorAutoBaseLinkTrack(&Oracle);
    Tracks.emplace_back(first);
    Tracks.emplace_back(ZorAutoBaseLinkTrack::CreateOppositeTrack(first, true));
    auto* const geoTrack = new ZorAutoBaseGeoTrack(&Oracle);
    ZorListPtrZorAutoBaseTrackPiece pieces;
    for (int i = 0; i < iPieces; ++i) pieces.Append(new ZorAutoBaseTrackPiece(&Oracle));
    geoTrack->SetPieces(pieces);
    first->SetGeoTrack(geoTrack);
    return first->GetOppositeTrack();
  };
  ZorAutoBaseLinkTrack* const cancelled = pair(1);
  // The first word counts: a cancelled pair refuses a later request, and further down a requested
  // one stays requested after a cancel.
  cancelled->CancelCapSurface();
  cancelled->SetCapSurfaceRequest(nullptr, 1, 1);
  EXPECT_FALSE(cancelled->GetOppositeTrack()->IsCapSurfaceRequested());
  ZorAutoBaseLinkTrack* const asked = pair(2);
  asked->SetCapSurfaceRequest(nullptr, 1, 1);
  asked->CancelCapSurface();
  EXPECT_TRUE(asked->GetOppositeTrack()->IsCapSurfaceRequested());
  Oracle.ActivateOracleSwitch(1);  // only where the track is one edge
  // With the switch on, a request is taken for 1 piece and dropped for 0 or 2, although the pair
  // of 2 above was accepted before.
  for (const int pieces : {0, 1, 2}) {
    ZorAutoBaseLinkTrack* const link = pair(pieces);
    link->SetCapSurfaceRequest(nullptr, 1, 1);
    EXPECT_EQ(link->IsCapSurfaceRequested(), pieces == 1) << pieces;
  }
}

TEST_F(Zones, TracksAreBuiltOnceTheirZoneIs) {
  for (const auto& [edge, master] : Links) master->CreateConstructor();
  for (const auto& zone : Made) zone->SetConstructor(new Maker(&Oracle));
  ZorListPtrZorAutoBaseBuildableObject objects;
  // Only the tracks are handed over. Their zones have to be built on the way, although nothing
  // appends them.
  for (const auto& track : Tracks) objects.Append(track.get());
  ZorRawCollint sizes;
  sizes.Append(objects.Size());
  ZorAutoBaseObjectBuilder builder(&Oracle, &Context);
  builder.AppendObjects(objects, sizes);
  builder.Run();
  for (const auto& track : Tracks) EXPECT_EQ(track->GetStatus(), ZorAutoFilletBuilt);
  for (const auto& [edge, master] : Links) EXPECT_EQ(master->GetZone()->GetStatus(), ZorAutoFilletBuilt);
}

TEST_F(Zones, EndsOfATrackOutsideAPairAreBoundaryCells) {
  ZorAutoBaseLinkTrack free(&Oracle);
  const ZorHandle<ZorAutoBaseGeoVertex> start = new ZorAutoBaseGeoVertex(&Oracle), end = new ZorAutoBaseGeoVertex(&Oracle);
  start->_Vertex = Cells.CreatePersistentVertex();
  end->_Vertex = Cells.CreatePersistentVertex();
  free.SetVertices(start, end);
  ZorListPtrZorPersistentCell cells = Body->CreatePersistentShell(&Thread)->GetPersistentFaces()[1];
  free.GetBoundaryCells(cells);
  EXPECT_EQ(cells.Size(), 1);  // untouched
  free.SetModeFlag(true);
  free.GetBoundaryCells(cells);
  // The call replaces the list by the two ends. Had it appended them, the face from before would
  // make 3.
  ASSERT_EQ(cells.Size(), 2);
  EXPECT_EQ(cells[1], start->_Vertex);
  // A track that closes has no ends.
  for (ZorPersistentVertex* const vertex : {start->_Vertex, end->_Vertex})
    vertex->SetRepresentationInContainer(&Thread, Body, Box->GetCells(0)[1]);
  // Both vertices now stand for the same box vertex in Body, so start and end fall together.
  free.GetBoundaryCells(cells);
  EXPECT_EQ(cells.Size(), 0);
}

TEST_F(Zones, CornersKnowTheirPairsInOrder) {
  ZorAutoBaseHardZone zone(&Oracle, nullptr);
  // Both name the same zone, and the one made last becomes its init.
  ZorAutoBaseHardZoneInit replaced(&Oracle, &zone), init(&Oracle, &zone);
  EXPECT_EQ(zone.GetInit(), &init);
  ZorAutoBaseLinearZoneInit a(&Oracle, nullptr, 1), b(&Oracle, nullptr, -1), c(&Oracle, nullptr, 1);
  init.AddLinearZoneInitPair(&a, &b, nullptr);
  init.AddLinearZoneInitPair(&b, &c, nullptr);
  // A pair without a second end adds no pair track, so 3 calls give 2.
  init.AddLinearZoneInitPair(&c, nullptr, nullptr);
  EXPECT_TRUE(init.HasLinearZoneInitPair(&a, &b));
  EXPECT_FALSE(init.HasLinearZoneInitPair(&b, &a));
  EXPECT_TRUE(init.HasLinearZoneInitPair(&b, &c));
  // The ends are listed in a row that begins a, b, b, c. The two b stand side by side but belong
  // to different pairs, so the search must go pair by pair.
  EXPECT_FALSE(init.HasLinearZoneInitPair(&b, &b));
  EXPECT_EQ(init.GetPairTracks().Size(), 2);
  EXPECT_EQ(a.GetHardZoneInit(), &init);

  const ZorHandle<ZorAutoBaseGeoVertex> vertex = new ZorAutoBaseGeoVertex(&Oracle), other = new ZorAutoBaseGeoVertex(&Oracle);
  ZorPersistentVertex* const made = Cells.CreatePersistentVertex();
  init.AddVertex(vertex, made);
  // A second entry for the same geo vertex does not replace the first.
  init.AddVertex(vertex, Cells.CreatePersistentVertex());
  EXPECT_EQ(a.GetCornerVertex(vertex), made);
  EXPECT_EQ(a.GetCornerVertex(other), nullptr);
}

}  // namespace
