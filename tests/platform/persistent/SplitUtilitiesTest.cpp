/*
 * Cuts bodies by skins, takes the parts asunder and sorts their faces into sets by where they lie,
 * then removes whole holes from a plate. Areas worked out by hand tell whether each set got the
 * right faces. In the location of a set, -1 is the side that the cutter's normal looks to and 1
 * the side behind it, while faces that coincide get 10 on the solid and 0 on the parting. The sets
 * belong to the caller, and Areas deletes them, so all other questions to a set come before that
 * call.
 */
#include "PersistentFixture.h"
#include "build/ZorTopBoundary.h"
#include "build/ZorTopSkin.h"
#include "persistent/ZorAutoBaseRemoveFace.h"
#include "persistent/ZorAutoBaseSplitUtilities.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorTopBuilder.h"

namespace {

class SplitUtilities : public PersistentBodies {
 protected:
  ZorBody* MakeSquare(const ZorMathPoint& iCentre, const ZorMathVector& iNormal, double iHalf) const {
    const ZorSurLimits limits({-iHalf, -iHalf}, {iHalf, iHalf});
    return Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(ZorMathPlane(iCentre, iNormal)), &limits));
  }
  // Area at each location; removes the sets.
  static std::map<int, double> Areas(const ZorListPtrZorAutoBaseSplitFaceSet& iSets) {
    std::map<int, double> areas;
    for (const ZorAutoBaseSplitFaceSet* set : iSets) {
      ZorListPtrZorFace faces;
      ZorRawCollint orientations;
      set->GetFaceList(faces, orientations);
      for (const ZorFace* face : faces) areas[set->GetLocation()] += face->GetArea();
      // After this the list holds dead pointers. It may only be filled anew, never read.
      delete set;
    }
    return areas;
  }
  // The splitting keeps to this oracle by its address, so the oracle has to be declared first.
  ZorTopOracle Oracle{nullptr, ZorGetTolerance(Factory), &Context, &Cells};
  ZorAutoBaseSplitUtilities Splitting{&Oracle, &Context};
};

}  // namespace

// A tube of radius 5 and length 20 between two planes that look at each other, 8 mm apart.
TEST_F(SplitUtilities, BandsAreCutBetweenTheirEnds) {
  ZorBody* const solid = MakeBody(MakeCylinder({0, 0, 0}, 5, 20));
  ZorListPtrZorCell round;
  for (ZorFace* face : solid->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() != ZorType::Plane) round.Append(face);
  ZorBody* const band = ZorTopBuilder(Factory).CreateBody(round);
  // The lower plane looks up and the upper one down, so the band between z = 6 and z = 14 is in
  // front of both.
  ZorListPtrZorBody cutters = MakeSquare({0, 0, 6}, {0, 0, 1}, 20);
  cutters.Append(MakeSquare({0, 0, 14}, {0, 0, -1}, 20));
  const auto journal = MakeJournal();
  ZorListPtrZorAutoBaseSplitFaceSet sets;
  ZorListPtrZorEdge edges;
  const ZorBody* const cut = Splitting.MultiIntersectAndDisconnect(journal, band, cutters, sets, edges);
  ASSERT_TRUE(cut);
  EXPECT_EQ(sets.Size(), 3);
  // Each of the two planes cuts each half of the tube once.
  EXPECT_EQ(edges.Size(), 4);
  for (const ZorAutoBaseSplitFaceSet* set : sets) {
    const bool isInside = set->GetLocation() == -1;
    // The two answers are added as numbers: the middle set touches both cutters, the outer ones
    // only the one beside them.
    EXPECT_EQ(set->IsIntersectedBy(cutters[1], journal) + set->IsIntersectedBy(cutters[2], journal), isInside ? 2 : 1);
    ZorListPtrZorCell vertices;
    set->GetAllCells(vertices, 0);
    // Two halves joined along two seams, with a vertex at both ends of each seam.
    EXPECT_EQ(vertices.Size(), 4);
    EXPECT_EQ(set->GetPersistentFaces().Size(), 2);
  }
  const std::map<int, double> areas = Areas(sets);
  EXPECT_NEAR(areas.at(-1), Zor2PI * 5 * 8, 1e-4);
  // Both outer bands have location 1, so their lengths of 6 add up to 12.
  EXPECT_NEAR(areas.at(1), Zor2PI * 5 * 12, 1e-4);

  // Without cutters the band stays whole at -1, and the edges of the first call are cleared from
  // the list.
  Splitting.MultiIntersectAndDisconnect(journal, band, {}, sets, edges);
  EXPECT_EQ(edges.Size(), 0);
  EXPECT_NEAR(Areas(sets).at(-1), Zor2PI * 5 * 20, 1e-4);
}

// A box of 10 x 10 x 10 at height 4, by a plane that is 2 mm wider all round and looks up.
TEST_F(SplitUtilities, SolidsPartAlongASkin) {
  ZorBody* const solid = MakeBody(MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorBody* const parting = MakeSquare({5, 5, 4}, {0, 0, 1}, 7);
  const auto journal = MakeJournal();
  ZorListPtrZorAutoBaseSplitFaceSet ofSolid, ofParting;
  ZorListPtrZorFace pairs;
  ASSERT_TRUE(Splitting.IntersectAndDisconnect(journal, solid, parting, ofSolid, 1, ofParting, nullptr, pairs));
  std::map<int, double> areas = Areas(ofSolid);
  // The upper part has the top and four walls of 10 x 6, the lower one the bottom and four walls
  // of 10 x 4. The cut itself is not counted here.
  EXPECT_NEAR(areas[-1], 100 + 4 * 60, 1e-6);
  EXPECT_NEAR(areas[1], 100 + 4 * 40, 1e-6);
  areas = Areas(ofParting);
  // The parting has 14 x 14 = 196. The 100 inside the box get -1 and the rim of 96 gets 1.
  EXPECT_NEAR(areas[1], 196 - 100, 1e-6);
  EXPECT_NEAR(areas[-1], 100, 1e-6);
  // Pairs are for faces that lie on each other, and here the skin only crosses the walls.
  EXPECT_EQ(pairs.Size(), 0);

  ZorAutoBaseSplitUtilities::Side upper, lower;
  ZorBody* cut = nullptr;
  ZorListPtrZorEdge edges;
  ZorListPtrZorFace faces;
  ASSERT_TRUE(Splitting.AutoFilletPartingSplit(solid, parting, upper, lower, cut, journal, edges, faces));
  EXPECT_EQ(edges.Size(), 4);
  EXPECT_EQ(faces.Size(), 1);
  EXPECT_TRUE(cut->Contains(faces[1]));
  // Each part is closed by the piece of the parting inside the box: 340 + 100 = 440 above and 260
  // + 100 = 360 below. What is one side's own part is the other part for the opposite side.
  for (const auto& [body, area] :
       {std::pair(upper.Part, 440.0), {lower.OtherPart, 440.0}, {lower.Part, 360.0}, {upper.OtherPart, 360.0}}) {
    EXPECT_EQ(body->GetNumberOfDomains(), 1);
    EXPECT_NEAR(ZorDynMassProperties3D(body).GetArea(), area, 1e-6);
    EXPECT_EQ(ZorGetBoundingWires(Factory, nullptr, body), nullptr);  // closed, and all normals look inwards
  }
  // One that ends inside the solid parts nothing, and the journal doesn't tell otherwise.
  const auto silent = MakeJournal();
  // This one reaches only to x = 7 in a box that goes to 10. The split must fail and leave the
  // journal empty, so that a caller can go on with it.
  ZorBody* const narrow = MakeSquare({0, 5, 4}, {0, 0, 1}, 7);
  EXPECT_FALSE(Splitting.AutoFilletPartingSplit(solid, narrow, upper, lower, cut, silent, edges, faces));
  EXPECT_EQ(silent->GetNumberOfEntries(), 0);
}

// A parting that lies on the top of the box and is wider by 2 mm on one side.
TEST_F(SplitUtilities, FacesThatCoverEachOtherMakePairs) {
  for (const double up : {1.0, -1.0}) {
    ZorBody* const solid = MakeBody(MakeBox({0, 0, 0}, {10, 10, 10}));
    ZorBody* const parting = MakeSquare({6, 5, 10}, {0, 0, up}, 6);
    const auto journal = MakeJournal();
    ZorListPtrZorAutoBaseSplitFaceSet ofSolid, ofParting;
    ZorListPtrZorFace pairs;
    ASSERT_TRUE(Splitting.IntersectAndDisconnect(journal, solid, parting, ofSolid, 1, ofParting, nullptr, pairs));
    // The list is flat: the face of the parting comes first and the face of the solid that it
    // covers second.
    ASSERT_EQ(pairs.Size(), 2);
    EXPECT_NE(pairs[1], pairs[2]);
    EXPECT_NEAR(pairs[1]->GetArea(), 100, 1e-6);
    for (const int side : {1, 2}) {
      ZorQelJournal::Objects origins;
      journal->FindFirsts(pairs[side], origins);
      // The journal has no entry for a face that was never cut, so the face counts as its own
      // origin.
      if (origins.Size() == 0) origins.Append(pairs[side]);  // untouched
      ASSERT_EQ(origins.Size(), 1);
      EXPECT_TRUE((side == 1 ? parting : solid)->Contains(static_cast<ZorCell*>(origins[1])));
    }
    for (const ZorAutoBaseSplitFaceSet* set : ofParting) {
      ZorListPtrZorFace faces;
      ZorRawCollint senses;
      set->GetFaceList(faces, senses);
      ZorMathDirection normal;
      faces[1]->GetNormal(faces[1]->GetInsideParam(), normal);
      // The sense in the set undoes any turning of the face, so the product points the way of the
      // parting's normal for both values of up.
      EXPECT_NEAR(normal.Z * senses[1], up, 1e-9);
    }
    std::map<int, double> areas = Areas(ofSolid);
    EXPECT_NEAR(areas[10], 100, 1e-6);
    areas = Areas(ofParting);
    EXPECT_NEAR(areas[0], 100, 1e-6);
    // The parting has 12 x 12 = 144, of which 100 lie on the top of the box.
    EXPECT_NEAR(areas[1], 144 - 100, 1e-6);
  }
}

TEST_F(SplitUtilities, HolesGoAndTheirNeighboursStay) {
  ZorPersistentBody* const plate = Persist(MakeBody(MakeDrilledPlate(40, 20, 5, 2, 2)));
  ZorListPtrZorPersistentFace faces, round;
  plate->GetAllFaces(faces);
  for (ZorPersistentFace* face : faces)
    if (face->GetFaceRepresentation(&Context, plate)->GetSurface()->GetTypeCode() != ZorType::Plane) round.Append(face);
  ASSERT_EQ(round.Size(), 4);
  ZorAutoBaseRemoveFace removal(&Context, nullptr, plate, round);
  ASSERT_EQ(removal.Run(), 0);
  EXPECT_EQ(removal.GetTrickyPersistentFaces().Size(), 0);
  // The round faces must have no piece in the result and the others exactly one, so closing the
  // holes neither divides nor replaces a neighbour.
  for (ZorPersistentFace* face : faces) EXPECT_EQ(PiecesOf(face, removal.GetResult()).Size(), round.Locate(face) > 0 ? 0 : 1);
  // Only the first face may go now, which is none of those asked for. The run fails and names all
  // four as the obstacle.
  removal.SetAllowedPersistentFacesToRemove(faces[1]);
  EXPECT_NE(removal.Run(), 0);
  EXPECT_EQ(removal.GetTrickyPersistentFaces().Size(), 4);
}
