#include "ZorRegul.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <Geom_BezierSurface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "ZorRegularisator/ZorRegulGrid.h"
#include "offset/ZorThick.h"
#include "search/ZorBodySearch.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"

class Regul : public Operators {
 protected:
  // A block with one edge rounded by a radius of 3.
  ZorBody* MakeRoundedBlock() const {
    const TopoDS_Shape block = MakeBox({0, 0, 0}, {60, 50, 40});
    BRepFilletAPI_MakeFillet rounding(block);
    rounding.Add(3, TopoDS::Edge(TopExp_Explorer(block, TopAbs_EDGE).Current()));
    return ZorCreateBodyFromShape(Factory, rounding.Shape());
  }
  static ZorFace* RoundFaceOf(const ZorBody* iBody) {
    for (ZorFace* face : iBody->GetCells<ZorFace>())
      if (face->GetSurface()->GetTypeCode() != ZorType::Plane) return face;
    return nullptr;
  }
  // Normals of a solid point into it.
  std::unique_ptr<ZorRegul> MakeRegul(ZorBody* iBody, double iOffset, double iDeviation) {
    auto regul = std::make_unique<ZorRegul>(&Data, iBody);
    regul->SetOffsetValue(iOffset);
    regul->SetDeviationAllowed(iDeviation);
    return regul;
  }

  const ZorHandle<ZorQelJournalList> Journal = MakeJournal();
  const ZorHandle<ZorSoftwareConfiguration> Newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorTopData Data{Newest, Journal};
};

// The fillet can't be moved inwards by 5; what takes its place can.
TEST_F(Regul, AFilletBecomesOneThatTakesTheOffset) {
  ZorBody* const block = MakeRoundedBlock();
  ZorFace* const fillet = RoundFaceOf(block);
  const auto regul = MakeRegul(block, 5, 2);
  EXPECT_EQ(regul->SetProblemFace(fillet, 1), 1);
  ASSERT_EQ(ErrorOf([&] { regul->Run(); }), "");
  ZorBody* const result = regul->GetResult();
  ASSERT_TRUE(result);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
  ExpectCompleteJournal(Journal, {block}, result);

  ZorListPtrZorFace old(fillet), images;
  EXPECT_EQ(regul->GetFacesImages(old, images), 1);
  ASSERT_EQ(images.Size(), 1);
  EXPECT_TRUE(result->Contains(images[1]));
  double deviation = 0;
  for (int i = 0; i <= 20; i++) {
    const ZorMathPoint point = fillet->GetSurface()->EvalPoint(fillet->GetLimits()->GetParam(i / 20., 0.5));
    deviation = std::max(deviation, ZorFindNearestOnBody(result, point).Distance);
  }
  EXPECT_GT(deviation, 0.343);  // no face that takes the offset lies nearer
  EXPECT_LT(deviation, 2);

  ZorThick inwards(&Data, result);
  inwards.SetDefaultOffsetValue(-5);
  EXPECT_EQ(ErrorOf([&] { inwards.Run(); }), "");
  ASSERT_TRUE(inwards.GetResult());
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(inwards.GetResult())), 50 * 40 * 30, 100);
}

TEST_F(Regul, AFaceThatMustStayNearIsLeftAndNamed) {
  ZorBody* const block = MakeRoundedBlock();
  ZorFace* const fillet = RoundFaceOf(block);
  const int objects = Factory->GetNumberOfObjects();
  const auto regul = MakeRegul(block, 5, 0.3);
  regul->SetProblemFace(fillet, 1);
  EXPECT_EQ(ErrorOf([&] { regul->Run(); }), "TopOpInRegulOffsetFailure_ERR_6952");
  EXPECT_FALSE(regul->GetResult());
  ZorListPtrZorFace tricky(CellOf<ZorFace>(block));
  EXPECT_EQ(regul->GetRegulTrickyFaces(tricky), 1);
  ASSERT_EQ(tricky.Size(), 2);
  EXPECT_EQ(tricky[2], fillet);
  EXPECT_LE(Factory->GetNumberOfObjects(), objects + 100);
}

// A trough z = x x / 4. A ball of 1.2 offsets touches it where sqrt(x x + 4) is its radius.
TEST_F(Regul, TheGridFindsWhatBendsTooMuch) {
  TColgp_Array2OfPnt poles(1, 3, 1, 2);
  for (const int row : {1, 2, 3})
    for (const int side : {1, 2}) poles(row, side) = gp_Pnt(10 * row - 20, 20 * side - 20, row == 2 ? -25 : 25);
  ZorBody* const trough =
      ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), Precision::Confusion()).Face());
  const ZorFace* const face = CellOf<ZorFace>(trough);
  ZorMathDirection normal;
  face->GetNormal(face->GetInsideParam(), normal);
  const double inwards = normal.Z > 0 ? 1 : -1;
  EXPECT_TRUE(ZorRegulGrid(Newest, Factory, face, -4 * inwards).GetFailingAtoms().empty());
  const ZorRegulGrid grid(Newest, Factory, face, 4 * inwards);
  EXPECT_EQ(grid.GetFailingAtoms().size(), 20u);
  EXPECT_EQ(grid.GetClusters().size(), 1u);
  const std::vector<ZorRegulSquare> squares = grid.FindSquares();
  ASSERT_EQ(squares.size(), 1u);
  EXPECT_NEAR(face->GetSurface()->EvalPoint(squares[0].Box.GetLow()).X, -std::sqrt(4.8 * 4.8 - 4), 0.01);
  EXPECT_NEAR(face->GetSurface()->EvalPoint(squares[0].Box.GetHigh()).X, std::sqrt(4.8 * 4.8 - 4), 0.01);

  const auto regul = MakeRegul(trough, 4 * inwards * trough->GetDomain(1)->GetOrientation(face), 0);
  regul->SetLocalRegularization(1);
  regul->SetProblemFace(CellOf<ZorFace>(trough), 1);
  EXPECT_EQ(ErrorOf([&] { regul->Run(); }), "");
  ASSERT_TRUE(regul->GetResult());
  EXPECT_EQ(regul->GetResult()->GetCells<ZorFace>().Size(), 3);
}
