/*
 * Checks the queries about which edges and faces meet at a vertex or an edge, on two kinds of
 * body: a closed box and open pages round a spine. Walk turns the cells that a radial iterator
 * gives into a string of letters and checks on the way that neighbours touch, so the tests need
 * only compare or count letters. Lists count from 1.
 */
#include "support/Bodies.h"
#include "support/Operators.h"
#include "topology/ZorBodyQueries.h"
#include "topology/ZorEdgeQueries.h"
#include "topology/ZorRadialIterator.h"

using Neighbourhood = Operators;

// What is met round a vertex: e edge, f face.
static std::string Walk(const ZorBody* iBody, const ZorVertex* iVertex, const ZorEdge* iEdge, const ZorFace* iFace) {
  const std::unique_ptr<ZorRadialIterator> iterator(CreateRadialIterator(iBody, iVertex, iEdge, iFace));
  std::string way;
  const ZorCell* before = nullptr;
  while (const ZorCell* const cell = iterator->Next()) {
    const bool isEdge = cell->GetDimension() == 1;
    way += isEdge ? 'e' : 'f';
    // Two edges in a row mark the step from one fan to the next, so only an edge beside a face
    // must bound it.
    if (before && before->GetDimension() != cell->GetDimension()) {
      const auto* const edge = static_cast<const ZorEdge*>(isEdge ? cell : before);
      EXPECT_NE(edge->GetSide(static_cast<const ZorFace*>(isEdge ? before : cell)), 0);
    }
    before = cell;
  }
  return way;
}

TEST_F(Neighbourhood, TurnsRoundAVertex) {
  const ZorBody* const box = MakeBox(Factory, {0, 0, 0}, {1, 1, 1});
  for (const ZorVertex* vertex : box->GetCells<ZorVertex>()) {
    EXPECT_EQ(Walk(box, vertex, nullptr, nullptr), "efefef");
    const ZorEdge* const edge = vertex->GetEdges()[2];
    const ZorFace* const face = static_cast<ZorFace*>(edge->GetBounded(box)[2].Cell);
    const std::unique_ptr<ZorRadialIterator> iterator(CreateRadialIterator(box, vertex, edge, face));
    EXPECT_EQ(iterator->Next(), edge);
    EXPECT_EQ(iterator->Next(), face);
  }
  // Four pages round a spine: each is a fan of its own from the spine or to it.
  const ZorBody* const pages = MakePages(Factory, {0, 1, 2, 3}, {1, 1, 1, 1});
  const ZorEdge* spine = nullptr;
  for (const ZorEdge* edge : pages->GetCells<ZorEdge>())
    if (edge->GetBounded(pages).Size() == 4) spine = edge;
  const std::string way = Walk(pages, spine->GetStartVertex(), spine, nullptr);
  EXPECT_EQ(std::ranges::count(way, 'f'), 4);
  // Each page adds its face and both its edges at the vertex, so the spine counts four times: 4 *
  // 2 = 8.
  EXPECT_EQ(std::ranges::count(way, 'e'), 8);
}

TEST_F(Neighbourhood, AnglesOfPages) {
  for (const short side : {1, -1})
    for (const double angle : {3.1, 2.0, 0.5, ZorPI}) {
      SCOPED_TRACE(angle);
      const ZorBody* const pages = MakePages(Factory, {0, angle}, {1, side});
      const ZorListPtrZorFace faces = pages->GetCells<ZorFace>();
      for (ZorEdge* edge : pages->GetCells<ZorEdge>()) {
        if (edge->GetBounded(pages).Size() != 2) continue;
        // For pages at 0 and 2.0 radians this is 1.14: the turn away from flat, whichever side the
        // matter lies on.
        EXPECT_NEAR(EvalLocalAngle(edge, faces[1], faces[2], edge->GetStartParam()), ZorPI - angle, 1e-9);
        EXPECT_EQ(ZorTopGetSharpnessContextsForEdgesInList(pages, edge)[0].Second, faces[2]);
        EXPECT_EQ(GetBorderEdgesOnVertex(edge->GetStartVertex(), pages).Size(), 2);
      }
      // Flat is not enough: with side 1 the matter lies above the first page but below the second.
      // At 3.1 the bend of 0.04 already counts as sharp.
      EXPECT_EQ(CommonEdgesBetweenFacesAreSmooth(nullptr, faces, pages), angle == ZorPI && side == -1);
      EXPECT_TRUE(CheckBodyShellConnexity(nullptr, Factory, pages));
      ZorListPtrZorCell expected;
      ZorCXTools::GetExpectedCellsForReporting(pages, 0, expected);
      EXPECT_EQ(expected.Size(), 2 + 6);
    }
}
