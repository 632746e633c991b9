/*
 * Checks the wires that bound an open skin, the removal of faces that opens it, and circular
 * disks. Seeded random parts lose some faces, and the border of the rest is compared with a
 * separate count of the edges that have one face left. Plates and disks add cases with lengths,
 * areas and loop counts known beforehand.
 */
#include <random>

#include "build/ZorBodyOfCells.h"
#include "build/ZorRemoveFacesInShell.h"
#include "build/ZorTopBoundary.h"
#include "support/JournalCheck.h"
#include "support/MachinedParts.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorTopTools.h"

using Boundary = Operators;

// Random skins of parts: the loops hold each edge with one face once, lead from edge to edge, and have that face on their left.
TEST_F(Boundary, RunsRoundWhatIsLeftOfASkin) {
  for (unsigned seed = 1; seed <= 6; seed++) {
    SCOPED_TRACE(seed);
    ZorBody* const part = ZorCreateBodyFromShape(Factory, MakeMachinedPart(seed));
    std::mt19937 random(seed);
    ZorListPtrZorCell gone;
    for (ZorCell* face : part->GetCells(2))
      if (random() % 3 == 0) gone.Append(face);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    ZorBody* const rest = Run(ZorCreateRemoveFacesInShell(Factory, &data, part, gone));
    EXPECT_EQ(rest->GetCells(2).Size() + gone.Size(), part->GetCells(2).Size());
    ExpectCompleteJournal(journal, {part}, rest);

    ZorBody* const border = ZorGetBoundingWires(Factory, nullptr, rest);
    ASSERT_TRUE(border);
    int edges = 0, free = 0;
    for (const ZorEdge* edge : rest->GetCells<ZorEdge>()) {
      ZorListPtrZorFace faces;
      // An edge with one face left in the rest is on the border. This count doesn't use the
      // border, so it can check it.
      free += ZorTopTools::GetBnddFacesOnShell(edge, nullptr, rest, faces) == 1;
    }
    for (const ZorDomain* loop : border->GetDomains(1, 1)) {
      const std::vector<ZorDirectedEdge> ways = ZorGetDirectedEdges(loop);
      for (std::size_t i = 0; i < ways.size(); i++, edges++) {
        // The modulo leads from the last edge back to the first, so the loop has to be closed.
        EXPECT_EQ(ways[i].GetLastVertex(), ways[(i + 1) % ways.size()].GetFirstVertex());
        ZorListPtrZorFace faces;
        EXPECT_EQ(ZorTopTools::GetBnddFacesOnShell(ways[i].Edge, nullptr, rest, faces), 1);
        short sense = 0;
        ZorTopTools::GetShell(rest, faces[1], &sense);
        // Three signs: how the loop runs along the edge, on which side of the edge the face lies,
        // and how the shell uses the face. A product of 1 means left, since reversing two of them
        // together changes nothing.
        EXPECT_EQ(ways[i].Orientation * ways[i].Edge->GetSide(faces[1]) * sense, 1);
      }
    }
    EXPECT_EQ(edges, free);
    EXPECT_EQ(border->GetCells(1).Size(), free);
    // The part still has all its faces, as the removal works on a result of its own.
    EXPECT_EQ(ZorGetBoundingWires(Factory, nullptr, part), nullptr);  // closed
  }
}

// A null among the faces to remove takes no other one along.
TEST_F(Boundary, FacesThatNobodyNamedStay) {
  ZorListPtrZorCell gone;
  gone.Append(static_cast<ZorCell*>(nullptr));
  for (unsigned seed = 5000; seed < 5010; seed++) {
    SCOPED_TRACE(seed);
    ZorBody* const part = ZorCreateBodyFromShape(Factory, MakeMachinedPart(seed));
    const ZorBody* const rest = Run(ZorCreateRemoveFacesInShell(Factory, nullptr, part, gone));
    EXPECT_EQ(rest->GetCells(2).Size(), part->GetCells(2).Size());
  }
}

// The top of a plate with three holes, and two halves of a square that touch at a corner alone.
TEST_F(Boundary, HasADomainForEachLoop) {
  const ZorBody* const plate = ZorCreateBodyFromShape(Factory, MakeDrilledPlate(80, 20, 5, 4, 3));
  int loops = 0;
  for (ZorFace* face : plate->GetCells<ZorFace>()) {
    const ZorBody* const border = ZorGetBoundingWires(Factory, nullptr, CreateBodyMonoShellMonoFace(face, Factory));
    // Only the top and bottom pass: 80 * 20 less three holes leaves about 1449, while the largest
    // side has 400. Their border is the outline of 200 and three circles of radius 4.
    if (face->GetArea() > 1000) {
      EXPECT_EQ(border->GetNumberOfDomains(), 4);
      EXPECT_NEAR(ZorDynMassProperties3D(border).GetLength(), 200 + 3 * Zor2PI * 4, 1e-6);
    }
    loops += border->GetNumberOfDomains();
  }
  // Four loops on both the top and the bottom, one on each of the four sides, and two for the wall
  // of each hole.
  EXPECT_EQ(loops, 2 * 4 + 4 + 6);
}

TEST_F(Boundary, DisksAreAsLargeAsTheirCircle) {
  // The centre (4, 5, -3) lies in this plane, as its coordinates add up to 6 like those of (1, 2,
  // 3).
  const ZorMathPlane plane({1, 2, 3}, {1, 1, 1});
  ZorBody* const disk = ZorCreateCircularBody(Factory, {4, 5, -3}, Factory->CreatePlane(plane), 7);
  const ZorDynMassProperties3D properties(disk);
  EXPECT_NEAR(properties.GetArea(), ZorPI * 49, 1e-6);
  ExpectNear(properties.GetCenter(), {4, 5, -3}, 1e-9);
  ZorMathDirection normal;
  CellOf<ZorFace>(disk)->GetNormal(CellOf<ZorFace>(disk)->GetInsideParam(), normal);
  EXPECT_NEAR(normal * plane.GetNormal(), 1, 1e-12);
}
