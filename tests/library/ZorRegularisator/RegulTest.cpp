/*
 * Runs ZorRegul, which replaces faces that bend too sharply for an offset, and compares the
 * outcome with geometry worked out by hand. The fixture supplies rounded blocks and a parabolic
 * trough, and makes regularisators that share one Data and one Journal. A test names the problem
 * faces, calls Run, and then reads the result, the images of the old faces or the faces that were
 * refused. Several tests pass the result on to ZorThick, because a thickening that succeeds shows
 * that the new faces take the offset. ZorRegulGrid is also tried by itself, on the trough.
 */
#include "ZorRegul.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include "ZorRegularisator/ZorRegulGrid.h"
#include "offset/ZorThick.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Replay.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"

class Regul : public Operators {
 protected:
  // A block with upright edges rounded by a radius of 3.
  ZorBody* MakeRoundedBlock(int iCount = 1) const {
    const TopoDS_Shape block = MakeBox({0, 0, 0}, {60, 50, 40});
    BRepFilletAPI_MakeFillet rounding(block);
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(block, TopAbs_EDGE, edges);
    for (int i = 1, done = 0; i <= edges.Size() && done < iCount; i++) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges(i));
      const gp_Pnt start = BRep_Tool::Pnt(TopExp::FirstVertex(edge)), end = BRep_Tool::Pnt(TopExp::LastVertex(edge));
      // Edges of the box are either level or 40 high, so a bound of 1 parts them clearly. Level
      // ones don't count towards iCount.
      if (std::abs(start.Z() - end.Z()) < 1) continue;
      rounding.Add(3, edge);
      done++;
    }
    return ZorCreateBodyFromShape(Factory, rounding.Shape());
  }
  // z = x x / 4, from x = -10 to 10.
  ZorBody* MakeTrough() const {
    // The heights 25, -25, 25 put the middle at 25/4 - 25/2 + 25/4 = 0 and the ends at 25 = 10 *
    // 10 / 4. Along y the surface is straight, from 0 to 20.
    TColgp_Array2OfPnt poles(1, 3, 1, 2);
    for (const int row : {1, 2, 3})
      for (const int side : {1, 2}) poles(row, side) = gp_Pnt(10 * row - 20, 20 * side - 20, row == 2 ? -25 : 25);
    return ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), Precision::Confusion()).Face());
  }
  // The sign that turns a distance upwards into one along the normal, so that a test needn't know
  // which way the surface was laid.
  static double UpwardsOf(const ZorFace* iFace) {
    ZorMathDirection normal;
    iFace->GetNormal(iFace->GetInsideParam(), normal);
    return normal.Z > 0 ? 1 : -1;
  }
  // Stops at the first face that isn't a plane, so with several fillets it gives just one of them.
  // Null if the body has planes only.
  static ZorFace* RoundFaceOf(const ZorBody* iBody) {
    for (ZorFace* face : iBody->GetCells<ZorFace>())
      if (face->GetSurface()->GetTypeCode() != ZorType::Plane) return face;
    return nullptr;
  }
  // Normals of a solid point into it.
  std::unique_ptr<ZorRegul> MakeRegul(ZorBody* iBody, double iOffset, double iDeviation) {
    // The regularisator is given the address of Data, so it must not outlive the fixture. For a
    // solid a positive offset means inwards here, while ZorThick takes a negative one for the same
    // move.
    auto regul = std::make_unique<ZorRegul>(&Data, iBody);
    regul->SetOffsetValue(iOffset);
    regul->SetDeviationAllowed(iDeviation);
    return regul;
  }

  // Members are initialised in the order of their declaration: Journal and Newest have to stand
  // before Data, which is built from them.
  const ZorHandle<ZorQelJournalList> Journal = MakeJournal();
  const ZorHandle<ZorSoftwareConfiguration> Newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorTopData Data{Newest, Journal};
};

// The fillet can't be moved inwards by 5; what takes its place can.
TEST_F(Regul, AFilletBecomesOneThatTakesTheOffset) {
  // A radius of 3 less an offset of 5 would leave -2, so a round face in its place needs a radius
  // of 5 or more.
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
  // Walks across the fillet at half its length, from one border to the other, and keeps the
  // greatest distance to the new body.
  for (int i = 0; i <= 20; i++) {
    const ZorMathPoint point = fillet->GetSurface()->EvalPoint(fillet->GetLimits()->GetParam(i / 20., 0.5));
    deviation = std::max(deviation, ZorFindNearestOnBody(result, point).Distance);
  }
  // Take an arc of radius 5 whose centre lies e behind that of the fillet, on the diagonal. The
  // gap is e - 2 in the middle and 2 - e / sqrt(2) at the ends. Both are equal at e = 2.343, which
  // leaves 0.343 as the least possible.
  EXPECT_GT(deviation, 0.343);  // no face that takes the offset lies nearer
  EXPECT_LT(deviation, 2);

  {
    // The braces end the thickening before the body it works on is removed from the factory.
    ZorThick inwards(&Data, result);
    inwards.SetDefaultOffsetValue(-5);
    EXPECT_EQ(ErrorOf([&] { inwards.Run(); }), "");
    ASSERT_TRUE(inwards.GetResult());
    // Each pair of opposite sides comes closer by 10. The tolerance leaves room for an edge that
    // is still slightly round, if the new radius is above 5.
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(inwards.GetResult())), 50 * 40 * 30, 100);
  }
  Factory->Remove(result, 1);  // nobody holds it any more
  // The list still holds the image from the first call, so a size of 0 shows that it is emptied as
  // well.
  regul->GetFacesImages(old, images);
  EXPECT_EQ(images.Size(), 0);
}

// Older callers read them by the places of their faces, also where several have become one.
TEST_F(Regul, OlderLevelsGetAnImageForEachFace) {
  // The last level before the change and the first one with it. The int{} gives both entries of
  // the list the same type, without which the loop wouldn't compile.
  for (const int level : {ZorQelVersionLevel_Regul_SplitLargeFaces - 1, int{ZorQelVersionLevel_Regul_SplitLargeFaces}}) {
    Data = ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(level)), Journal);
    ZorBody* const block = MakeRoundedBlock();
    ZorFace* const fillet = RoundFaceOf(block);
    const auto regul = MakeRegul(block, 5, 2);
    regul->SetProblemFace(fillet, 1);
    ASSERT_EQ(ErrorOf([&] { regul->Run(); }), "");
    ZorListPtrZorFace faces(fillet), images;
    // The same face twice: below the level it yields two equal images, from the level on a single
    // one. Comparing the first image with the last fits both cases.
    faces.Append(fillet);
    regul->GetFacesImages(faces, images);
    ASSERT_EQ(images.Size(), level < ZorQelVersionLevel_Regul_SplitLargeFaces ? 2 : 1);
    EXPECT_EQ(images[1], images[images.Size()]);
    EXPECT_EQ(images[1], RoundFaceOf(regul->GetResult()));
  }
}

// One of radius 5 lies 0.828 away at most.
TEST_F(Regul, AFilletGrowsNoMoreThanTheDeviationAllows) {
  ZorBody* const block = MakeRoundedBlock();
  const auto regul = MakeRegul(block, 5, 0.9);
  regul->SetProblemFace(RoundFaceOf(block), 1);
  ASSERT_EQ(ErrorOf([&] { regul->Run(); }), "");
  // The area that a fillet takes from a square corner: the square over its radius less a quarter
  // of a disc, which is 5.37 for a radius of 5.
  const auto lostAt = [](double iRadius) { return (1 - ZorPI / 4) * iRadius * iRadius; };
  const double lost = (60 * 50 * 40 - VolumeOf(ZorGetShapeOfBody(regul->GetResult()))) / 40;
  EXPECT_GT(lost, 0.99 * lostAt(5));
  // A tangent fillet of radius r lies (r - 3) * 0.414 away from the old one, so a deviation of 0.9
  // ends at r = 5.17, just below 5.2.
  EXPECT_LT(lost, lostAt(5.2));
}

// A deviation of 0.3 is less than the 0.343 that any round face taking the offset needs, so Run
// has to fail.
TEST_F(Regul, AFaceThatMustStayNearIsLeftAndNamed) {
  ZorBody* const block = MakeRoundedBlock();
  ZorFace* const fillet = RoundFaceOf(block);
  const int objects = Factory->GetNumberOfObjects();
  const auto regul = MakeRegul(block, 5, 0.3);
  regul->SetProblemFace(fillet, 1);
  EXPECT_EQ(ErrorOf([&] { regul->Run(); }), "TopOpInRegulOffsetFailure_ERR_6952");
  EXPECT_FALSE(regul->GetResult());
  // Starts with a face in the list to show that the refused ones are appended behind it and that
  // the return value counts just the new ones.
  ZorListPtrZorFace tricky(CellOf<ZorFace>(block));
  EXPECT_EQ(regul->GetRegulTrickyFaces(tricky), 1);
  ASSERT_EQ(tricky.Size(), 2);
  EXPECT_EQ(tricky[2], fillet);
  // A failed run may leave some objects in the factory, but not the remains of all its attempts.
  EXPECT_LE(Factory->GetNumberOfObjects(), objects + 100);
}

// Each group stands on the body that the one before has led to.
TEST_F(Regul, FacesApartAreReplacedOneAfterTheOther) {
  ZorBody* const block = MakeRoundedBlock(4);
  // With 0 the deviation doesn't bind: the run must succeed, though no fillet of radius 3 can take
  // the offset without moving by at least 0.343.
  const auto regul = MakeRegul(block, 5, 0);
  ZorListPtrZorFace fillets, images;
  for (ZorFace* face : block->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() != ZorType::Plane) fillets.Append(face);
  for (ZorFace* fillet : fillets) regul->SetProblemFace(fillet, 1);
  ASSERT_EQ(ErrorOf([&] { regul->Run(); }), "");
  // One new face for each fillet: 6 planes and 4 round faces before and after.
  EXPECT_EQ(regul->GetResult()->GetCells<ZorFace>().Size(), block->GetCells<ZorFace>().Size());
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(regul->GetResult())));
  ExpectCompleteJournal(Journal, {block}, regul->GetResult());
  regul->GetFacesImages(fillets, images);
  EXPECT_EQ(images.Size(), 4);
}

TEST_F(Regul, FacesThatMeetSharplyAreRefused) {
  ZorBody* const block = MakeRoundedBlock();
  const auto regul = MakeRegul(block, 5, 0);
  for (ZorFace* face : block->GetCells<ZorFace>()) regul->SetProblemFace(face, 1);
  // ErrorOf would give the message alone; the diagnoses have to be read from the caught error.
  // Should it be of another type, the cast to a reference throws and the test fails.
  try {
    regul->Run();
    ADD_FAILURE();
  } catch (const ZorXHContext& caught) {
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    dynamic_cast<ZorTopOpInError&>(*caught.Get()).GetDiagnosisList(diagnoses, 1);
    ASSERT_EQ(diagnoses.Size(), 1);
    EXPECT_STREQ(diagnoses[1]->GetMsgId(), "TopOpInRegulOffsetFacesAdj_ERR_6951");
  }
}

// Waves along x and y, of 80 by 80. What a success tells must hold: the new faces take the offset, also those parts that no cut
// has come round.
TEST_F(Regul, WavyFacesTakeTheOffsetAfterwards) {
  // A ridge, or a valley if Height is negative, that falls off as exp(-a * a), where a is the
  // distance from Place in units of Width.
  struct Wave {
    double Place, Width, Height;
    bool IsAlongX;
  };
  // The radius at a crest is about Width * Width / (2 * Height): 49 / 14 = 3.5 for the first wave
  // and 64 / 12 = 5.3 for the widest, so the waves are too sharp for 8.
  const struct {
    std::vector<Wave> Waves;
    double Offset;
  } cases[] = {{{{-12, 7, 7, false}, {14, 7, -6, true}}, 8},
               {{{-12, 7, 7, false}, {14, 7, -6, true}}, -8},
               {{{-15, 6, 5, false}, {15, 6, 5, false}, {0, 8, 6, true}}, 8}};
  constexpr int count = 21;
  for (const auto& [waves, offset] : cases)
    for (const bool isLocal : {false, true}) {
      SCOPED_TRACE(testing::Message() << waves.size() << " waves " << offset << (isLocal ? " local" : ""));
      TColgp_Array2OfPnt points(1, count, 1, count);
      for (int i = 1; i <= count; i++)
        for (int j = 1; j <= count; j++) {
          // 21 points at steps of 4, from -40 to 40 both ways.
          gp_Pnt& point = points(i, j) = gp_Pnt(4 * i - 44, 4 * j - 44, 0);
          for (const Wave& wave : waves) {
            const double away = ((wave.IsAlongX ? point.Y() : point.X()) - wave.Place) / wave.Width;
            point.SetZ(point.Z() + wave.Height * std::exp(-away * away));
          }
        }
      GeomAPI_PointsToBSplineSurface surface;
      surface.Interpolate(points);
      ZorBody* const skin = ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(surface.Surface(), 1e-6).Face());
      ZorThick first(&Data, skin);
      first.SetDefaultOffsetValue(offset);
      // Makes sure that the skin as it stands can't be thickened; otherwise the success at the end
      // would prove nothing.
      EXPECT_NE(ErrorOf([&] { first.Run(); }), "");
      const auto regul = MakeRegul(skin, offset, 0);
      regul->SetLocalRegularization(isLocal);
      regul->SetProblemFace(CellOf<ZorFace>(skin), 1);
      ASSERT_EQ(ErrorOf([&] { regul->Run(); }), "");
      ZorThick second(&Data, regul->GetResult());
      second.SetDefaultOffsetValue(offset);
      EXPECT_EQ(ErrorOf([&] { second.Run(); }), "");
    }
}

TEST_F(Regul, RunsAreReplayedElsewhere) {
  ZorBody* const block = MakeRoundedBlock();
  const std::string report = ReplayElsewhere([&] {
    const auto regul = MakeRegul(block, 5, 2);
    regul->SetProblemFace(RoundFaceOf(block), 1);
    regul->Run();
  });
  // An empty report means that there was no tool to replay with, which is no failure of the run.
  if (report.empty()) GTEST_SKIP() << "example-replay isn't built";
  EXPECT_EQ(report, "1 the same, 0 different, 0 refused");
}

// A ball of 1.2 offsets touches the trough where sqrt(x x + 4) is its radius.
TEST_F(Regul, TheGridFindsWhatBendsTooMuch) {
  ZorBody* const trough = MakeTrough();
  const ZorFace* const face = CellOf<ZorFace>(trough);
  const double upwards = UpwardsOf(face);
  // Downwards the trough opens out and nothing fails. Upwards the radius at its bottom is 2, less
  // than the offset of 4.
  EXPECT_TRUE(ZorRegulGrid(Newest, Factory, face, -4 * upwards).GetFailingAtoms().empty());
  const ZorRegulGrid grid(Newest, Factory, face, 4 * upwards);
  EXPECT_EQ(grid.GetFailingAtoms().size(), 20u);
  EXPECT_EQ(grid.GetClusters().size(), 1u);
  const std::vector<ZorRegulSquare> squares = grid.FindSquares();
  ASSERT_EQ(squares.size(), 1u);
  // The ball has a radius of 1.2 * 4 = 4.8, which gives x = sqrt(23.04 - 4) = 4.36 on either side
  // of the bottom.
  EXPECT_NEAR(face->GetSurface()->EvalPoint(squares[0].Box.GetLow()).X, -std::sqrt(4.8 * 4.8 - 4), 0.01);
  EXPECT_NEAR(face->GetSurface()->EvalPoint(squares[0].Box.GetHigh()).X, std::sqrt(4.8 * 4.8 - 4), 0.01);
}

// Only the bottom of the trough is replaced, or all of it.
TEST_F(Regul, ATroughIsReplacedInPartOrWhole) {
  for (const bool isLocal : {true, false}) {
    ZorBody* const trough = MakeTrough();
    ZorFace* const face = CellOf<ZorFace>(trough);
    // The grid takes a bare face, but here the offset belongs to the body, so the orientation of
    // the face within its domain enters the sign too.
    const double towards = UpwardsOf(face) * trough->GetDomain(1)->GetOrientation(face);
    const auto regul = MakeRegul(trough, 4 * towards, 0);
    regul->SetLocalRegularization(isLocal);
    regul->SetProblemFace(face, 1);
    ASSERT_EQ(ErrorOf([&] { regul->Run(); }), "") << isLocal;
    ZorBody* const result = regul->GetResult();
    // Replaced in part, the trough keeps a flank on either side of the new bottom.
    EXPECT_EQ(result->GetCells<ZorFace>().Size(), isLocal ? 3 : 1);
    EXPECT_EQ(result->GetNumberOfDomains(), 1);
    const ZorMathBox box = result->GetBoundingBox();
    // The outer borders have to stay where they were, whichever way the face was replaced.
    EXPECT_NEAR(box.GetLow().Y, 0, 0.01);
    EXPECT_NEAR(box.GetHigh().Y, 20, 0.01);
    EXPECT_NEAR(box.GetHigh().X, 10, 0.01);
    ZorThick moved(&Data, result);
    moved.SetDefaultOffsetValue(4 * towards);
    EXPECT_EQ(ErrorOf([&] { moved.Run(); }), "") << isLocal;
  }
}
