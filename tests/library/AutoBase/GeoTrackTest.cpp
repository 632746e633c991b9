/*
 * Checks tracks made of persistent edges, the bag that holds them and the creator that finds them
 * along the border of a skin. The fixture numbers the four edges round the top of a box from 1 to
 * 4 and keeps the sense in which the rim uses each. Make() turns a choice of these numbers into a
 * track, and the tests then ask it for its ends, edges and side faces. The last two tests go the
 * other way: declarations and knowledges are given to a creator, which has to come up with the
 * tracks itself.
 */
#include <gtest/gtest.h>

#include "AutoBase/ZorAutoBaseGeoTrackBag.h"
#include "AutoBase/ZorAutoBaseGeoTrackKnowledge.h"
#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "support/Bodies.h"
#include "support/Solids.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

namespace {

// Tracks on the rim of a box's top, 2 by 3, which its pieces run round from (0, 0).
class GeoTracks : public testing::Test {
 protected:
  // Takes the edges from the loop of the top and not from the box, so that consecutive numbers
  // meet in a vertex. The orientation has to be kept beside each edge, as an edge may run against
  // the loop.
  GeoTracks() {
    Body->CreateCellsFromZorBody(&Thread, 1, 1, 1);
    const ZorDomain* const rim = Top->GetOwnDomains()[1];
    for (int i = 1; i <= 4; ++i) {
      short orientation = 0;
      auto* const edge = static_cast<ZorEdge*>(rim->GetCell(i, &orientation));
      Edges.Append(ZorPersistentEdge::GetUniquePersistentEdgeFromZorEdge(&Cells, edge, 1));
      Orientations.Append(orientation);
    }
  }
  // Makes a track with one piece per number, in the given order. A sense of -1 turns each piece
  // against the rim. With a top side of 1 or -1 the top is entered as the face on that side of
  // each piece; with 0 the lists of faces and sides stay empty and the pieces know no faces.
  ZorHandle<ZorAutoBaseGeoTrack> Make(const std::vector<int>& iEdges, int iTopSide = 0, int iSense = 1) {
    ZorListPtrZorPersistentEdge edges;
    ZorListPtrZorPersistentFace faces;
    ZorRawCollint orientations, sides;
    for (const int edge : iEdges) {
      edges.Append(Edges[edge]);
      orientations.Append(iSense * Orientations[edge]);
      if (iTopSide) faces.Append(PersistentTop());
      if (iTopSide) sides.Append(iTopSide);
    }
    ZorListPtrZorAutoBaseTrackPiece pieces;
    EXPECT_TRUE(ZorAutoBaseTrackPiece::CreatePieces(&Oracle, edges, orientations, faces, sides, pieces));
    const ZorHandle<ZorAutoBaseGeoTrack> track = new ZorAutoBaseGeoTrack(&Oracle);
    track->SetPieces(pieces);
    track->SetReferenceBody(Body);
    return track;
  }
  ZorPersistentFace* PersistentTop() { return ZorPersistentFace::GetPersistentFaceFromZorFace(&Cells, Top); }

  // The members are initialized in this order and each uses earlier ones: the factory serves the
  // thread context, both serve the oracle, and the box is needed before its top and its persistent
  // body.
  TestFactory Factory = MakeFactory();
  ZorAutoBaseThreadContext Thread{Factory.get()};
  ZorPersistentCellFactory Cells{nullptr};
  ZorTopOracle Oracle{nullptr, ZorGetTolerance(Factory.get()), &Thread, &Cells};
  ZorBody* Box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(2, 3, 4));
  ZorFace* Top = Box->GetCells<ZorFace>()[6];
  ZorPersistentBody* Body = Cells.CreatePersistentBody(&Thread, Box);
  ZorListPtrZorPersistentEdge Edges;
  ZorRawCollint Orientations;
};

TEST_F(GeoTracks, EndsAndWireFollowThePieces) {
  const auto track = Make({2, 3, 4});
  ZorVertex *start = nullptr, *end = nullptr;
  ASSERT_TRUE(track->FindExtremities(&Thread, Body, start, end));
  // The three edges leave out the first one, from whose end they go round to its start.
  const ZorEdge* const first = Edges[1]->GetEdgeRepresentation(&Thread, Body);
  // An orientation above 0 means that the first edge runs with the rim, so the second piece begins
  // at its end vertex. Otherwise the two vertices change places.
  EXPECT_EQ(start, Orientations[1] > 0 ? first->GetEndVertex() : first->GetStartVertex());
  EXPECT_EQ(end, Orientations[1] > 0 ? first->GetStartVertex() : first->GetEndVertex());
  // All four edges close the ring, which leaves no extremities to find.
  EXPECT_FALSE(Make({1, 2, 3, 4})->FindExtremities(&Thread, Body, start, end));

  const ZorPersistentBody* const wire = track->CreateEdgesPersistentBody(&Thread, Body);
  ASSERT_NE(wire, nullptr);
  double length = 0;
  for (const ZorEdge* edge : wire->GetBody(&Thread)->GetCells<ZorEdge>()) length += edge->GetLength();
  // The rim is 2 * (2 + 3) = 10 long, and the wire has all of it but the first edge.
  EXPECT_NEAR(length, 10 - first->GetLength(), 1e-9);
  for (const int i : {2, 3, 4}) EXPECT_TRUE(wire->Contains(Edges[i]));
}

TEST_F(GeoTracks, OrientationsMultiply) {
  const auto track = Make({1, 2}, 0, -1);
  // The edge now stands reversed in the body. Its piece was already turned by the sense of -1, so
  // the two signs cancel out for edge 1, while edge 2 keeps the single turn.
  Edges[1]->SetRepresentationInContainer(&Thread, Body, Edges[1]->GetEdgeRepresentation(&Thread, Body), -1);
  ZorListPtrZorCell edges;
  ZorRawCollint orientations, pieces;
  track->GetEdgesInContainer(&Thread, Body, edges, &orientations, &pieces);
  ASSERT_EQ(edges.Size(), 2);
  EXPECT_EQ(orientations[1], Orientations[1]);
  EXPECT_EQ(orientations[2], -Orientations[2]);
  // The last list tells for each edge found which piece it came from, counted from 1.
  EXPECT_EQ(pieces[2], 2);
}

TEST_F(GeoTracks, FacesAreFoundBesideTheEdges) {
  // The skin has the top as its one face, so no side wall can be found beside an edge, although
  // the walls touch the same edges in the box.
  ZorPersistentBody* const skin = Body->CreatePersistentExtractBody(&Thread, PersistentTop());
  const auto track = Make({1, 2, 3});
  EXPECT_TRUE(track->ComputeSideFaces(&Thread, -1, Body, skin));
  ZorListPtrZorPersistentFace faces;
  track->GetSideFaces(-1, faces);
  track->GetSideFaces(1, faces);
  // Both calls append to the same list, and a piece without a face gives a null entry. So places 1
  // to 3 belong to side -1 and 4 to 6 to side 1, which nobody has computed.
  ASSERT_EQ(faces.Size(), 6);
  for (int i = 1; i <= 6; ++i) EXPECT_EQ(faces[i], i <= 3 ? PersistentTop() : nullptr);

  // Edges that stand nowhere in the first body find nothing, the others still do.
  const auto partly = Make({1, 2});
  Edges[1]->SetRepresentationInContainer(&Thread, Body, nullptr);
  Edges[1]->SetRepresentationInContainer(&Thread, skin, nullptr);
  // False tells that a piece was left without a face. It doesn't undo what was found for the
  // others, as the next check shows.
  EXPECT_FALSE(partly->ComputeSideFaces(&Thread, 1, Body, skin));
  EXPECT_EQ(partly->GetPieceSideFace(2, 1), PersistentTop());
}

TEST_F(GeoTracks, OnlyMissingFacesAreTakenFromATrackOnTheSameEdges) {
  const auto track = Make({1, 2});
  // Three tracks that must be refused: one lacks an edge, one runs the other way, one has a
  // different second edge. The first and the last do know a face for edge 1, yet nothing may be
  // taken over from them.
  EXPECT_FALSE(track->CompleteSideFacesFrom(Make({1}, 1)));
  EXPECT_FALSE(track->CompleteSideFacesFrom(Make({1, 2}, 1, -1)));
  EXPECT_FALSE(track->CompleteSideFacesFrom(Make({1, 3}, 1)));
  EXPECT_EQ(track->GetPieceSideFace(1, 1), nullptr);
  // The order of the pieces doesn't matter, as they are matched by their edges. Only side 1 is
  // filled, because the other track knows nothing about side -1.
  EXPECT_TRUE(track->CompleteSideFacesFrom(Make({2, 1}, 1)));
  EXPECT_EQ(track->GetPieceSideFace(1, 1), PersistentTop());
  EXPECT_EQ(track->GetPieceSideFace(2, 1), PersistentTop());
  EXPECT_EQ(track->GetPieceSideFace(2, -1), nullptr);

  // Edge 1 is common to both and goes. Edge 4 isn't in this track and changes nothing.
  track->RemoveSharedPieces(Make({1, 4}));
  ZorListPtrZorPersistentEdge left;
  track->GetPersistentEdges(left);
  ASSERT_EQ(left.Size(), 1);
  EXPECT_EQ(left[1], Edges[2]);
}

TEST_F(GeoTracks, FacesLeadToEdgesInTheJournal) {
  const auto track = Make({1, 2}, 1);
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  track->ReportSideFaces(&Thread, journal, 1);  // no body for that side yet
  EXPECT_EQ(journal->GetNumberOfEntries(), 0);
  track->SetSideBody(1, Body);
  track->ReportSideFaces(&Thread, journal, 1);
  ZorQelJournal::Objects edges;
  // The journal is asked with the face itself, not with its persistent counterpart, and answers
  // with the edges that represent the pieces in the side body, in the order of the pieces.
  journal->FindLasts(Top, edges);
  ASSERT_EQ(edges.Size(), 2);
  EXPECT_EQ(edges[1], Edges[1]->GetEdgeRepresentation(&Thread, Body));
}

TEST_F(GeoTracks, DiesWithTheLastHolderAndTakesItsBodies) {
  ZorPersistentBody* const owned = Body->CreatePersistentExtractBody(&Thread, PersistentTop());
  ZorAutoBaseGeoTrackBag bag(&Oracle), other(&Oracle);
  {
    const auto track = Make({1});
    track->AddOwnedBody(owned);
    // The same body is handed over twice on purpose; the track must still give it up just once.
    track->AddOwnedBody(owned);
    bag.Add(track, 0);
    bag.Add(Make({2}), 3);
  }
  // The local handles are gone here, so the bag alone keeps both tracks alive. Place 0 is side 1
  // and place 3 is end -1; side -1 was never filled and gives null.
  EXPECT_EQ(bag.GetSideGeoTrack(1), bag.Get(0));
  EXPECT_EQ(bag.GetSideGeoTrack(-1), nullptr);
  EXPECT_EQ(bag.GetEndGeoTrack(-1), bag.Get(3));
  bag.AddAllTo(other);
  // The first call shares the tracks with the other bag and leaves them in this one. The second
  // one finds the places there taken and throws, without harm to what the other bag holds.
  EXPECT_THROW(bag.AddAllTo(other), ZorXHContext);
  bag.RemoveAll();
  EXPECT_NE(owned->GetBody(&Thread), nullptr);
  other.RemoveAll();
  // With the last handle the track dies and its owned body loses its contents. The persistent body
  // itself can still be asked.
  EXPECT_EQ(owned->GetBody(&Thread), nullptr);
}

TEST_F(GeoTracks, AVertexHasItsPointInItsBody) {
  const ZorHandle<ZorAutoBaseGeoVertex> vertex = new ZorAutoBaseGeoVertex(&Oracle);
  ZorVertex* const corner = Box->GetCells<ZorVertex>()[1];
  vertex->_Vertex = Cells.CreatePersistentVertex();
  ZorMathPoint point(7, 7, 7);
  // There is no container yet, and after the next step no representation in it. Both must fail and
  // leave the caller's point as it was.
  EXPECT_EQ(vertex->GetMathPoint(&Thread, point), E_FAIL);
  vertex->_Container = Body;
  EXPECT_EQ(vertex->GetMathPoint(&Thread, point), E_FAIL);
  EXPECT_EQ(point, ZorMathPoint(7, 7, 7));
  vertex->_Vertex->SetRepresentationInContainer(&Thread, Body, corner);
  // No corner of the box has z = 1, so the check below tells the two sources apart: the point
  // comes from the vertex in the body, and the stored one stays separate.
  vertex->SetMathPoint(ZorMathPoint(0, 0, 1));
  EXPECT_EQ(vertex->GetMathPoint(&Thread, point), S_OK);
  EXPECT_EQ(point, corner->GetMathPoint());
  EXPECT_EQ(*vertex->GetStoredPoint(), ZorMathPoint(0, 0, 1));
}

// The top alone: two sides are known, what lies between them follows. Where they touch that is a vertex.
TEST_F(GeoTracks, ARingIsFoundFromTwoSides) {
  ZorPersistentBody* const skin =
      Cells.CreatePersistentBody(&Thread, Body->CreateExtractBody(&Thread, ZorListPtrZorPersistentCell(PersistentTop())));
  short sense = 0;  // the border runs round the normal of the shell, the loop round that of the face
  ZorTopTools::GetShell(skin->GetBody(&Thread), Top, &sense);
  // If the border runs against the loop, places 0, 1, 2, 3 are edges 1, 4, 3, 2. For instance,
  // place 1 gives (4 - 1) % 4 + 1 = 4.
  const auto placeOf = [&](int i) { return sense > 0 ? i + 1 : (4 - i) % 4 + 1; };  // along the border, from 0
  const ZorTopJournalSpy spy(nullptr);
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));  // nothing has happened
  struct Case {
    int Second;                            // where the other known side lies
    std::vector<std::vector<int>> Tracks;  // of the ring
  };
  // The first known side lies at place 0. With the second one at place 1 they touch: the track
  // between them is empty, and the one on the way back gets places 2 and 3. With place 3 it is the
  // other way round.
  for (const Case& now : {Case{2, {{0}, {1}, {2}, {3}}}, {1, {{0}, {}, {1}, {2, 3}}}, {3, {{0}, {1, 2}, {3}, {}}}}) {
    ZorAutoBaseGeoTrackCreator creator(&Oracle, skin, Thread);
    EXPECT_EQ(creator.GetNumberOfBorderLoops(), 1);
    std::vector<std::unique_ptr<ZorAutoBaseGeoTrackDeclaration>> ring;
    for (int i = 0; i < 4; i++) {
      ring.push_back(std::make_unique<ZorAutoBaseGeoTrackDeclaration>(&creator, 1, 0));
      creator.AddDeclaration(ring.back().get());
    }
    // Links each declaration to the next and the last one to the first. These links tell the
    // creator what lies between the two known sides, as the other two declarations get no
    // knowledge of their own.
    for (std::size_t i = 0; i < 4; i++) ZorAutoBaseGeoTrackDeclaration::Link(ring[i].get(), ring[(i + 1) % 4].get());
    ZorAutoBaseGeoTrackFollowThroughJournalKnowledge first(&Oracle, ring[0].get(), &spy, journal,
                                                           ZorListPtrZorPersistentCell(Edges[placeOf(0)]), Body, false);
    ZorAutoBaseGeoTrackFollowThroughJournalKnowledge third(&Oracle, ring[2].get(), &spy, journal,
                                                           ZorListPtrZorPersistentCell(Edges[placeOf(now.Second)]), Body, false);
    creator.AddKnowledge(&first);
    creator.AddKnowledge(&third);
    ASSERT_TRUE(creator.CreateGeoTracks());
    for (std::size_t i = 0; i < 4; i++) {
      const ZorAutoBaseGeoTrack& track = *ring[i]->GetGeoTrack();
      ZorListPtrZorPersistentEdge found;
      ZorRawCollint orientations;
      track.GetPersistentEdges(found, &orientations);
      EXPECT_EQ(track.IsDegenerate(), now.Tracks[i].empty());
      ASSERT_EQ(found.Size(), static_cast<int>(now.Tracks[i].size()));
      for (int k = 1; k <= found.Size(); k++) {
        const int place = placeOf(now.Tracks[i][static_cast<std::size_t>(k) - 1]);
        EXPECT_EQ(found[k], Edges[place]);
        // The track runs along the border. Where that goes against the loop of the face, the
        // orientations read from the loop change their sign.
        EXPECT_EQ(orientations[k], sense * Orientations[place]);
        EXPECT_EQ(track.GetPieceSideFace(k, -1), PersistentTop());
      }
    }
  }
}

// Two tracks that have the second edge in common.
TEST_F(GeoTracks, TheHigherPriorityKeepsCommonEdges) {
  ZorPersistentBody* const skin =
      Cells.CreatePersistentBody(&Thread, Body->CreateExtractBody(&Thread, ZorListPtrZorPersistentCell(PersistentTop())));
  const ZorTopJournalSpy spy(nullptr);
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));  // nothing has happened
  const auto configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorTopOracle newest(configuration, ZorGetTolerance(Factory.get()), &Thread, &Cells);
  struct Case {
    ZorTopOracle* Version;
    int Priority;  // of the first one
    bool IsFound;
    int Left[2];
  };
  // The first track follows edges 1 and 2, the second, of priority 0, edges 2 and 3. A first
  // priority of 2 leaves edge 2 to the first track and the second has one piece; with -1 it is the
  // reverse. Equal priorities can't settle it: the creator returns false and both keep two pieces.
  for (const Case& now : {Case{&newest, 2, true, {2, 1}},
                          {&newest, -1, true, {1, 2}},
                          {&newest, 0, false, {2, 2}},
                          {&Oracle, 2, true, {2, 2}}}) {  // before there were priorities
    ZorAutoBaseGeoTrackCreator creator(now.Version, skin, Thread);
    // The creator and the knowledges get pointers to these, so they sit in an array that doesn't
    // move while the rest is set up.
    ZorAutoBaseGeoTrackDeclaration declarations[] = {{&creator, 1, now.Priority}, {&creator, 1, 0}};
    std::vector<std::unique_ptr<ZorAutoBaseGeoTrackKnowledge>> knowledges;
    for (const int i : {0, 1}) {
      ZorListPtrZorPersistentCell followed = Edges[i + 1];
      followed.Append(Edges[i + 2]);
      knowledges.push_back(std::make_unique<ZorAutoBaseGeoTrackFollowThroughJournalKnowledge>(now.Version, &declarations[i], &spy,
                                                                                              journal, followed, Body, false));
      creator.AddDeclaration(&declarations[i]);
      creator.AddKnowledge(knowledges.back().get());
    }
    EXPECT_EQ(creator.CreateGeoTracks(), now.IsFound);
    for (const int i : {0, 1}) {
      ASSERT_NE(declarations[i].GetGeoTrack(), nullptr);
      EXPECT_EQ(declarations[i].GetGeoTrack()->GetNbPieces(), now.Left[i]) << now.Priority;
    }
  }
}

}  // namespace
