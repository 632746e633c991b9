/*
 * Checks that persistent cells survive real operators: cuts, assembling, splitting, fillets,
 * filling and offsets. The operator writes a journal, the fixture's MoveOn carries the cells over
 * to the result with it, and ExpectFoundAgain compares the outcome with plain geometry that knows
 * nothing of the journal. Each step needs a journal of its own, because it describes the way from
 * one body to the next. Offsets move their cells, so that test compares places and directions
 * instead.
 */
#include "PersistentFixture.h"
#include "build/ZorTopSkin.h"
#include "cut/ZorHybAssemble.h"
#include "cut/ZorHybSplit.h"
#include "fill/ZorTopologicalAutomaticFill.h"
#include "offset/ZorThick.h"
#include "persistent/ZorPersistentUtilities.h"
#include "support/MachinedParts.h"

namespace {

class PersistentCells : public PersistentBodies {
 protected:
  // Whether the new face lies in the old one, told by a point inside it; +1 or -1 when their normals agree or not.
  static int Compare(const ZorFace* iOld, const ZorFace* iNew) {
    // One point stands for the whole face. That is enough as long as the operator cuts at the old
    // borders, so that a new face lies wholly inside or wholly outside the old one.
    const ZorSurParam inside = iNew->GetInsideParam();
    const ZorMathPoint point = iNew->GetSurface()->EvalPoint(inside);
    ZorSurParam place;
    // The box is asked first, as it rules out most faces cheaply. GetParam then fails if the point
    // is not on the old surface.
    if (!iOld->GetBoundingBox().IsContaining(point, 0.001) || !iOld->GetSurface()->GetParam(point, place)) return 0;
    ZorMathDirection oldNormal, newNormal;
    if (!iOld->GetNormal(place, oldNormal) || !iNew->GetNormal(inside, newNormal)) return 0;
    const double cosine = oldNormal * newNormal;
    if (std::abs(cosine) < 1 - 1e-6) return 0;
    // A point on the right surface may still be beyond the border or in a hole of the old face;
    // position 1 is taken as that.
    if (ZorTopologicalOperator(nullptr, nullptr).CalculatePosition(iOld, place) == 1) return 0;
    return cosine > 0 ? 1 : -1;
  }
  static int Compare(const ZorEdge* iOld, const ZorEdge* iNew) {
    ZorCrvParam middle, place;
    // The middle of the new edge is the test point, away from the vertices, where several edges
    // would match.
    middle.SetParam(0.5, iNew->GetLimits());
    if (!iOld->GetEdgeCurve()->GetParam(iNew->GetEdgeCurve()->EvalPoint(middle.GetValue()), place)) return 0;
    if (!iOld->GetLimits().IsContaining(place)) return 0;
    // An edge that merely crosses the old one at this point has another direction and counts as no
    // match. Otherwise the sign tells whether both run the same way.
    const double cosine = iOld->GetTangent(place) * iNew->GetTangent(middle);
    return std::abs(cosine) < 1 - 1e-6 ? 0 : cosine > 0 ? 1 : -1;
  }

  // Every cell of the first body is found again in the result: by the pieces that lie in it, and no others.
  template <class Cell>
  void ExpectFoundAgain(ZorPersistentBody* iFrom, ZorPersistentBody* iResult) {
    const ZorListPtr<Cell> news = iResult->GetBody(&Context)->GetCells<Cell>();
    ZorListPtr<ZorPersistentCell> cells;
    iFrom->GetAllCells(cells, ZorDimensionOf<Cell>);
    int missing = 0, strange = 0, turned = 0;
    for (const ZorPersistentCell* cell : cells) {
      int oldSide = 0;
      const auto* const old = static_cast<Cell*>(cell->GetCellRepresentation(&Context, iFrom, &oldSide));
      // A failed ASSERT leaves only this helper; the calling test goes on.
      ASSERT_TRUE(old);
      ZorRawCollint sides;
      ZorListPtr<ZorCell> pieces = PiecesOf(cell, iResult, &sides);
      for (Cell* candidate : news) {
        const int sense = Compare(old, candidate), place = pieces.Locate(candidate);
        // Locate gives 0 for a cell that isn't in the list. So a match by geometry without a place
        // is missing, and a place without a match is strange.
        missing += sense != 0 && !place;
        strange += sense == 0 && place;
        // The side of a piece must be the old side times the sense. If the old cell had side -1
        // and the new one runs against it, the piece needs 1.
        turned += sense != 0 && place && sides[place] != sense * oldSide;
      }
    }
    EXPECT_EQ(missing, 0);
    EXPECT_EQ(strange, 0);
    EXPECT_EQ(turned, 0);
  }
};

}  // namespace

TEST_F(PersistentCells, AreFoundAgainInCutParts) {
  // These two counts show that the parts really lose and divide faces, for otherwise the
  // comparisons could pass without testing much.
  int divided = 0, gone = 0;
  for (unsigned seed = 1; seed <= 6; seed++) {
    SCOPED_TRACE(seed);
    ZorPersistentBody* const part = Persist(MakeBody(MakeMachinedPart(seed)));
    ZorPersistentBody* last = part;
    const ZorMathBox box = part->GetBody(&Context)->GetBoundingBox();
    const auto at = [&](double x, double y, double z) {
      const ZorMathPoint low = box.GetLow(), high = box.GetHigh();
      // Takes fractions of the part's bounding box, so the tools fit a part of any size. Values
      // below 0 or above 1 stick out, which keeps tool faces off the outer faces.
      return gp_Pnt(low.X + x * (high.X - low.X), low.Y + y * (high.Y - low.Y), low.Z + z * (high.Z - low.Z));
    };
    // A slot that cuts faces in pieces, then a corner with all that stands there.
    for (const TopoDS_Shape& tool :
         {MakeBox(at(0.31, -0.1, 0.41), at(0.43, 1.1, 1.1)), MakeBox(at(0.71, 0.63, -0.1), at(1.1, 1.1, 1.1))}) {
      const auto journal = MakeJournal();
      ZorBody* const result = Subtract(last->GetBody(&Context), MakeBody(tool), journal);
      ASSERT_TRUE(result);
      ZorPersistentBody* const next = MoveOn(last, result, journal);
      // The body between is removed once the next one has its cells. The part itself must stay,
      // since the comparisons go back to it.
      if (last != part) Cells.RemoveBody(last);
      last = next;
      // Compared with the first part and not with the body before, so the cells have to come
      // through both journals.
      ExpectFoundAgain<ZorFace>(part, last);
      ExpectFoundAgain<ZorEdge>(part, last);
    }
    ZorListPtrZorPersistentFace faces;
    part->GetAllFaces(faces);
    for (const ZorPersistentFace* face : faces) {
      const int pieces = PiecesOf(face, last).Size();
      divided += pieces > 1;
      gone += pieces == 0;
    }
  }
  EXPECT_GT(divided, 5);
  EXPECT_GT(gone, 10);
}

TEST_F(PersistentCells, AreFoundAgainInSkins) {
  const auto makeSquare = [&](double side) {
    const ZorSurLimits limits({0, 0}, {10, 10});
    // With side -1 the first axis is turned, so the square covers x from -10 to 0 and its normal
    // points down.
    ZorPlane* const plane = Factory->CreatePlane(ZorMathPlane({0, 0, 0}, ZorMathVector(side, 0, 0), ZorMathVector(0, 1, 0)));
    return Run(ZorCreateTopSkin(Factory, nullptr, plane, &limits));
  };
  // Two squares that meet at x = 0, the second one with its normal downwards: one edge stands for both borders.
  ZorPersistentBody *const right = Persist(makeSquare(1)), *const left = Persist(makeSquare(-1));
  auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  ZorListPtr<ZorBody> squares(right->GetBody(&Context));
  squares.Append(left->GetBody(&Context));
  // MoveOn makes the persistent result and brings the cells of the right square only. Those of the
  // left one are added to the same result by the next call.
  ZorPersistentBody* const both = MoveOn(right, Run(ZorCreateTopAssemble(Factory, &data, squares)), journal);
  left->CreateCellsRepresentationFromJournal(&Context, both, journal, &Spy, 0);
  ExpectFoundAgain<ZorFace>(right, both);
  ExpectFoundAgain<ZorFace>(left, both);
  ExpectFoundAgain<ZorEdge>(right, both);
  ExpectFoundAgain<ZorEdge>(left, both);
  // Four borders each, less the one that they share: 4 + 4 - 1 = 7.
  EXPECT_EQ(both->GetBody(&Context)->GetCells(1).Size(), 7);

  // Cut at y = 4, so that both faces lose a part.
  journal = MakeJournal();
  // The operators write to the journal held by the data, so it has to be exchanged here. Otherwise
  // the split would be reported in the journal of the assembly.
  data.SetJournal(journal);
  const ZorSurLimits limits({-30, -30}, {30, 30});
  ZorBody* const cutter =
      Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(ZorMathPlane({0, 4, 0}, {0, 1, 0})), &limits));
  ZorPersistentBody* const rest =
      MoveOn(both, Run(ZorCreateTopSplitShell(Factory, &data, both->GetBody(&Context), cutter, 1)), journal);
  // The two squares were never linked to the split result themselves. Their cells get there
  // because the assembled body uses the same ones.
  for (ZorPersistentBody* origin : {right, left, both}) {
    ExpectFoundAgain<ZorFace>(origin, rest);
    ExpectFoundAgain<ZorEdge>(origin, rest);
  }
}

TEST_F(PersistentCells, LoseWhatAFilletTakesAway) {
  ZorPersistentBody* const box = Persist(MakeBody(MakeBox({0, 0, 0}, {30, 20, 10})), 1, 0, 0);
  const auto journal = MakeJournal();
  ZorBody* const rounded = Round(box->GetBody(&Context), {1, 2, 5}, 2, journal);
  ZorPersistentBody* const result = MoveOn(box, rounded, journal);
  // The faces beside the rounded edges shrink but remain the same persistent faces.
  ExpectFoundAgain<ZorFace>(box, result);
  // The new faces are nobody's until they get persistent cells of their own.
  EXPECT_FALSE(result->DoAllZorFacesHaveAnAttachedPersistentFace(&Context));
  result->CreateCellsFromZorBody(&Context);
  EXPECT_TRUE(result->DoAllZorFacesHaveAnAttachedPersistentFace(&Context));
  ZorListPtrZorPersistentFace faces;
  result->GetAllFaces(faces);
  // One persistent face for each kernel face: those carried over are not made a second time.
  EXPECT_EQ(faces.Size(), rounded->GetCells(2).Size());
}

// How a zone is built: the hole of a skin is filled by a face on the borders that both know, and sewn into it.
TEST_F(PersistentCells, JoinAZoneWithItsNeighbours) {
  ZorBody* const box = MakeBody(MakeBox({0, 0, 0}, {30, 20, 10}));
  ZorFace* const lid = box->GetCells<ZorFace>()[6];
  ZorPersistentBody* const skin = Persist(ZorPersistentUtilities::RemoveFaces(box, lid), 1, 0, 0);
  ZorListPtr<ZorPersistentCell> border;
  // The skin has persistent faces only, so the edges around the hole get their cells here. They
  // are what ties the zone to the skin.
  for (ZorCell* edge : lid->GetBoundary()) border.Append(skin->AddZorCell(&Context, edge));

  auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  ZorBody* const ring = skin->CreateExtractBody(&Context, border);
  ZorPersistentBody* const zone =
      Cells.CreatePersistentBody(&Context, Run(ZorCreateTopologicalAutomaticFill(Factory, &data, ring, {}, 1)));
  // Only the border cells are carried into the zone. The filling face comes from no face of the
  // skin and gets its own cell further down.
  skin->CreateCellsListRepresentationFromJournal(&Context, border, zone, journal, &Spy, 0, nullptr);
  ExpectFoundAgain<ZorEdge>(skin, zone);
  for (const ZorPersistentCell* edge : border) EXPECT_EQ(PiecesOf(edge, zone).Size(), 1);
  zone->CreateCellsFromZorBody(&Context, 1, 0, 0);

  journal = MakeJournal();
  data.SetJournal(journal);
  ZorListPtr<ZorBody> parts(skin->GetBody(&Context));
  parts.Append(zone->GetBody(&Context));
  // Takes the cells of the skin along; the call after it adds those of the zone. Without both,
  // some faces of the whole would have no persistent face.
  ZorPersistentBody* const whole = MoveOn(skin, Run(ZorCreateTopAssemble(Factory, &data, parts)), journal);
  zone->CreateCellsRepresentationFromJournal(&Context, whole, journal, &Spy, 0);
  EXPECT_TRUE(whole->DoAllZorFacesHaveAnAttachedPersistentFace(&Context));
  // A closed shell shows that the face was sewn to all the borders of the hole and not just laid
  // beside them.
  EXPECT_TRUE(whole->GetBody(&Context)->GetDomain(1)->IsClosed());
  ExpectFoundAgain<ZorFace>(skin, whole);
  ExpectFoundAgain<ZorFace>(zone, whole);
  ExpectFoundAgain<ZorEdge>(skin, whole);
  ExpectFoundAgain<ZorEdge>(zone, whole);
}

TEST_F(PersistentCells, StandForTheirOffsets) {
  ZorPersistentBody* const box = Persist(MakeBody(MakeBox({0, 0, 0}, {30, 20, 10})));
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  ZorThick thick(&data, box->GetBody(&Context));
  thick.SetDefaultOffsetValue(2);
  EXPECT_EQ(thick.Run(), 1);
  ZorPersistentBody* const result = MoveOn(box, thick.GetResult(), journal);
  ZorListPtr<ZorPersistentCell> cells;
  box->GetAllCells(cells);
  ASSERT_EQ(cells.Size(), 6 + 12 + 8);
  for (const ZorPersistentCell* cell : cells) {
    ZorRawCollint sides;
    const ZorListPtr<ZorCell> pieces = PiecesOf(cell, result, &sides);
    // Exactly one piece each, for edges and vertices too.
    ASSERT_EQ(pieces.Size(), 1);
    const ZorMathBox old = cell->GetCellRepresentation(&Context, box)->GetBoundingBox(), now = pieces[1]->GetBoundingBox();
    const double move =
        (now.GetLow() + (now.GetHigh() - now.GetLow()) / 2).DistanceTo(old.GetLow() + (old.GetHigh() - old.GetLow()) / 2);
    // The centre of a face moves by 2, that of an edge by 2 * sqrt(2), about 2.83, and a vertex by
    // 2 * sqrt(3), about 3.46, as one, two or three faces push it.
    EXPECT_NEAR(move, 2 * std::sqrt(3 - cell->GetDimension()), 1e-6);
    // Whichever way the new cell runs, the side makes up for it.
    if (const auto* const edge = dynamic_cast<const ZorEdge*>(pieces[1])) {
      const auto* const before = static_cast<const ZorEdge*>(cell->GetCellRepresentation(&Context, box));
      // The old direction, the new direction and the side multiply to something positive, so a new
      // edge that runs backwards must have side -1.
      EXPECT_GT(before->GetTangent(before->GetStartParam()) * edge->GetTangent(edge->GetStartParam()) * sides[1], 0);
    }
  }
}
