#include "cut/ZorHybAssemble.h"
#include "cut/ZorHybSplit.h"
#include "PersistentFixture.h"
#include "support/MachinedParts.h"

namespace {

class PersistentCells : public PersistentBodies {
 protected:
  // Whether the new face lies in the old one, told by a point inside it; +1 or -1 when their normals agree or not.
  static int Compare(const ZorFace* iOld, const ZorFace* iNew) {
    const ZorSurParam inside = iNew->GetInsideParam();
    const ZorMathPoint point = iNew->GetSurface()->EvalPoint(inside);
    ZorSurParam place;
    if (!iOld->GetBoundingBox().IsContaining(point, 0.001) || !iOld->GetSurface()->GetParam(point, place)) return 0;
    ZorMathDirection oldNormal, newNormal;
    if (!iOld->GetNormal(place, oldNormal) || !iNew->GetNormal(inside, newNormal)) return 0;
    const double cosine = oldNormal * newNormal;
    if (std::abs(cosine) < 1 - 1e-6) return 0;
    if (ZorTopologicalOperator(nullptr, nullptr).CalculatePosition(iOld, place) == 1) return 0;
    return cosine > 0 ? 1 : -1;
  }
  static int Compare(const ZorEdge* iOld, const ZorEdge* iNew) {
    ZorCrvParam middle, place;
    middle.SetParam(0.5, iNew->GetLimits());
    if (!iOld->GetEdgeCurve()->GetParam(iNew->GetEdgeCurve()->EvalPoint(middle.GetValue()), place)) return 0;
    if (!iOld->GetLimits().IsContaining(place)) return 0;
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
      ASSERT_TRUE(old);
      ZorRawCollint sides;
      ZorListPtr<ZorCell> pieces = PiecesOf(cell, iResult, &sides);
      for (Cell* candidate : news) {
        const int sense = Compare(old, candidate), place = pieces.Locate(candidate);
        missing += sense != 0 && !place;
        strange += sense == 0 && place;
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
  for (unsigned seed = 1; seed <= 6; seed++) {
    SCOPED_TRACE(seed);
    ZorPersistentBody* const part = Persist(MakeBody(MakeMachinedPart(seed)));
    ZorPersistentBody* last = part;
    const ZorMathBox box = part->GetBody(&Context)->GetBoundingBox();
    const auto at = [&](double x, double y, double z) {
      const ZorMathPoint low = box.GetLow(), high = box.GetHigh();
      return gp_Pnt(low.X + x * (high.X - low.X), low.Y + y * (high.Y - low.Y), low.Z + z * (high.Z - low.Z));
    };
    // A slot that cuts faces in pieces, then a corner with all that stands there.
    for (const TopoDS_Shape& tool : {MakeBox(at(0.31, -0.1, 0.41), at(0.43, 1.1, 1.1)), MakeBox(at(0.71, 0.63, -0.1), at(1.1, 1.1, 1.1))}) {
      const auto journal = MakeJournal();
      ZorBody* const result = Subtract(last->GetBody(&Context), MakeBody(tool), journal);
      ASSERT_TRUE(result);
      ZorPersistentBody* const next = MoveOn(last, result, journal);
      if (last != part) Cells.RemoveBody(last);
      last = next;
      ExpectFoundAgain<ZorFace>(part, last);
      ExpectFoundAgain<ZorEdge>(part, last);
    }
  }
}
