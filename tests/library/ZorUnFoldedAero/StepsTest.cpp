/*
 * Drives the engine's mapping of wires from a curved skin to its flat sheet, first by single calls
 * to its steps, then through the whole operation. The shapes have images that can be worked out by
 * hand: a quarter cylinder that unrolls to a rectangle, and a spine with a bend. The steps pass
 * their data through lists of point sets, which the tests fill with addresses of local variables.
 * Some behaviour depends on the configuration level, so the shared data is set to its level before
 * an engine is built on it.
 */
#include <Geom_CylindricalSurface.hxx>
#include <gp_Elips.hxx>

#include "Fixture.h"
#include "ZorUnFoldedAeroAttributes.h"
#include "ZorUnFoldedAeroOperator.h"

namespace {

// The steps by which the engine carries a wire, as a caller may take them one by one.
class Steps : public UnFoldedAero {
 protected:
  using PointSet = ZorMathSetOfPointsND;
  // Data is assigned in place, so its address stays the same, and the journal is carried over.
  // Call this before building an operator on &Data.
  void SetLevel(short iLevel) {
    Data = ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(iLevel)), Journal);
  }
  // Reads three values, so the set must have at least three dimensions.
  static ZorMathPoint PointAt(const PointSet& iSet, int iIndex) {
    const double* const values = iSet.GetPoint(iIndex);
    return {values[0], values[1], values[2]};
  }

  // A quarter of a cylinder along x.
  ZorBody* const Skin = Patch(new Geom_CylindricalSurface(gp_Ax3(gp::Origin(), gp::DX(), gp::DY()), 100), 0, M_PI / 2, 0, 200);
  // The sheet is 50 * pi wide because a quarter turn at radius 100 is that long. Spine lies on the
  // skin at angle 0 and FlatSpine at y = 0, so a point at angle a belongs at a distance of 100 * a
  // from FlatSpine.
  ZorBody *const Sheet = Rectangle(0, 200, 0, 50 * M_PI), *const Spine = MakePolyline({{0, 100, 0}, {200, 100, 0}}),
                 *const FlatSpine = MakePolyline({{0, 0, 0}, {200, 0, 0}});
};

}  // namespace

// An arc across the skin takes the points that its image needs; feet and vectors come with them.
TEST_F(Steps, AnEdgeTakesThePointsItNeeds) {
  ZorUnFoldedAeroDataTransfo data(&Data);
  SetStates(data, {Skin, Spine}, {Sheet, FlatSpine});
  ASSERT_EQ(data.InitTransfo(), 1);
  const ZorUnFoldedAeroOperator engine(Factory, &Data);
  // A plane at 45 degrees to the axis cuts the cylinder in an ellipse, whose image is a sine.
  const gp_Elips cut(gp_Ax2(gp_Pnt(100, 0, 0), gp_Dir(1, -1, 0), gp_Dir(1, 1, 0)), 100 * std::sqrt(2), 100);
  // At an angle t round the axis the ellipse passes through (100 + 100 cos t, 100 cos t, 100 sin
  // t). Unrolled, that is x = 100 + 100 cos t at a distance of 100 t from the spine.
  ZorCurve* const ellipse = CellOf<ZorEdge>(BodyOf(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(cut, 0.2, 1.2).Edge()).Wire()))
                                ->GetEdgeCurve()
                                ->GetReferenceCurve();
  ZorUnFoldedListOfSets lists(Factory);
  // Points and feet have two values each, a parameter and the number of the edge. The vectors are
  // plain space vectors.
  PointSet points(2), feet(2), flatVectors(3), vectors(3);
  for (const double param : {0.2, 0.7, 1.2}) {
    const double place[] = {param, 1};
    points.AddPoint(place);
  }
  lists.FoldedPoints.Append(&points);
  // The second pass starts from the points that the first one refined, and its images become a
  // second entry of FlatPoints. That is why the images are read at 2 there; the list counts from
  // one.
  for (const bool hasVectors : {false, true}) {
    if (hasVectors) {
      // One pair of vectors fixes the side: +z on the skin goes with -y on the sheet. The images
      // therefore change sign in the second pass, from y = 70 to y = -70 for a point at angle 0.7.
      flatVectors.AddPoint(ZorMathPoint(0, -1, 0));
      vectors.AddPoint(ZorMathPoint(0, 0, 1));
      lists.FlatMAPVectors.Append(&flatVectors);
      lists.FoldedMAPVectors.Append(&vectors);
    }
    ASSERT_EQ(engine.MAPSetOfPointVq2(1, ellipse, &feet, lists, data), S_OK);
    const int count = points.GetNumberOfPoints();
    EXPECT_GT(count, 5);
    const PointSet& images = *lists.FlatPoints[hasVectors ? 2 : 1];
    ASSERT_EQ(images.GetNumberOfPoints(), count);
    ASSERT_EQ(feet.GetNumberOfPoints(), count);
    // The single vector given at the start has to grow to one for each point, while a run without
    // vectors must leave the set empty.
    EXPECT_EQ(vectors.GetNumberOfPoints(), hasVectors ? count : 0);
    for (int i = 0; i < count; i++) {
      const ZorMathPoint point = ellipse->EvalPoint(points.GetPoint(i)[0]);
      const double across = 100 * std::atan2(point.Z, point.Y);
      ExpectNear(PointAt(images, i), {point.X, hasVectors ? -across : across, 0}, 1e-6);
    }
  }
  // One more between them.
  const double place[] = {0.61, 1};
  double foot[2], image[3];
  // Both vectors come back as objects that the caller owns, so they are put into unique pointers
  // before an assertion can leave the test.
  ZorMathVector *flat = nullptr, *side = nullptr;
  EXPECT_EQ(engine.MAPPointVq2(1, place, ellipse, foot, image, flat, side, lists, data), S_OK);
  const std::unique_ptr<ZorMathVector> owners[] = {std::unique_ptr<ZorMathVector>(flat), std::unique_ptr<ZorMathVector>(side)};
  ASSERT_TRUE(flat && side);
  const ZorMathPoint point = ellipse->EvalPoint(0.61);
  ExpectNear({image[0], image[1], image[2]}, {point.X, -100 * std::atan2(point.Z, point.Y), 0}, 1e-6);
  EXPECT_EQ(foot[1], 1);
  // FoldedPoints holds a single set, so there is nothing to map at index 2.
  EXPECT_EQ(engine.MAPSetOfPointVq2(2, ellipse, nullptr, lists, data), E_FAIL);
  // The vector sets are local variables of this test, so their lists are emptied before the
  // cleaning step runs over the lists.
  lists.FlatMAPVectors.Empty();
  lists.FoldedMAPVectors.Empty();
  ZorUnFoldedAeroOperator::CleanVq2(lists);
  EXPECT_EQ(lists.FlatPoints.Size(), 0);

  // This data has a configuration but no journal. Both steps must report failure then, whereas the
  // engine with a journal succeeds.
  ZorTopData noJournal(Newest);
  ZorUnFoldedAeroOperator deaf(Factory, &noJournal);
  ZorBody* result = nullptr;
  EXPECT_EQ(deaf.MAPWireVq2(Spine, result, data, 0, nullptr, nullptr), E_FAIL);
  EXPECT_EQ(deaf.SamplingVq2(), E_FAIL);
  EXPECT_EQ(engine.SamplingVq2(), S_OK);
}

// Where a wire is smooth its image once was so too, whatever the mapping did. A corner stays one.
TEST_F(Steps, SmoothJointsOnceStayedSmooth) {
  // The first joint, at x = 10, runs straight on; the second, at x = 20, is a right angle. The
  // analysis marks them 1 and 0.
  ZorBody* const wire = MakePolyline({{0, 0, 0}, {10, 0, 0}, {20, 0, 0}, {20, 10, 0}});
  // The two levels lie on either side of the change in behaviour. Adding 0 makes the second value
  // an int like the first, since a braced list in a loop needs items of one type.
  for (const short level :
       {ZorQelVersionLevel_UnFoldedAero_DefaultC1Continuity - 1, ZorQelVersionLevel_UnFoldedAero_DefaultC1Continuity + 0}) {
    SetLevel(level);
    const ZorUnFoldedAeroOperator engine(Factory, &Data);
    ZorRawCollint junctions, degenerated;
    int count = 0;
    ZorUnFoldedAeroOperator::InputWireAnalysisVq2(static_cast<ZorWire*>(wire->GetDomain(1)), junctions, count);
    ASSERT_EQ(count, 3);
    EXPECT_EQ(junctions[1], 1);
    EXPECT_EQ(junctions[2], 0);
    // Images turn by 0.2 at the first joint, which misses by 0.002. The last one is nearly nothing.
    ZorMathSetOfPointsNDTwoTangents images[] = {ZorMathSetOfPointsNDTwoTangents(3), ZorMathSetOfPointsNDTwoTangents(3),
                                                ZorMathSetOfPointsNDTwoTangents(3)};
    ZorListPtr<PointSet> sets;
    for (ZorMathSetOfPointsNDTwoTangents& set : images) sets.Append(&set);
    for (const double at : {0.0, 5.0, 10.0}) {
      // The first image ends at (0, 0) and the second starts at (0, 0.002), turned by 0.2.
      images[0].AddPoint(ZorMathPoint(at - 10, 0, 0));
      images[1].AddPoint(ZorMathPoint(at * std::cos(0.2), at * std::sin(0.2) + 0.002, 0));
      images[2].AddPoint(images[1].GetPoint(images[1].GetNumberOfPoints() - 1));
    }
    images[2].Reset();
    // Three times the same point gives an image without length, which has to be marked as
    // degenerated below.
    for (int i = 0; i < 3; i++) images[2].AddPoint(images[1].GetPoint(2));
    engine.C0C1OuputWireVq2(count, 3, junctions, sets, degenerated);
    // Both ends move to the middle of the gap: half of 0.002 is 0.001.
    ExpectNear(PointAt(images[0], 2), {0, 0.001, 0}, 1e-12);
    ExpectNear(PointAt(images[1], 0), {0, 0.001, 0}, 1e-12);
    const bool isSmooth = level < ZorQelVersionLevel_UnFoldedAero_DefaultC1Continuity;
    ASSERT_EQ(images[0].GetLastTangent() != nullptr, isSmooth);
    ASSERT_EQ(images[1].GetFirstTangent() != nullptr, isSmooth);
    const double* const tangent = images[0].GetLastTangent();
    // Where tangents are set, they take the mean of the directions 0 and 0.2. At the newer level
    // there is no tangent to read, so the expected value itself is compared and the null pointer
    // is left alone.
    EXPECT_NEAR(isSmooth ? std::atan2(tangent[1], tangent[0]) : 0.1, 0.1, 1e-3);
    // The second joint is a corner, so no common tangent may be set there at either level.
    EXPECT_FALSE(images[1].GetLastTangent());
    ASSERT_EQ(degenerated.Size(), 3);
    EXPECT_EQ(degenerated[2], 0);
    EXPECT_EQ(degenerated[3], 1);
  }
}

// The points lie on a unit circle, 0.1 apart, so the tangents are known: (0, 1) at the start and
// (-sin 0.7, cos 0.7) at the end. The other two sets carry their own index as x, which shows what
// the step keeps of them: the ends and the two middle points, 0, 3, 4 and 7. A second call finds
// just these four and must fail.
TEST_F(Steps, TangentsAtTheEnds) {
  const ZorUnFoldedAeroOperator engine(Factory, &Data);
  ZorMathSetOfPointsNDTwoTangents points(3);
  PointSet others[] = {PointSet(3), PointSet(3)}, unused(3);
  for (int i = 0; i < 8; i++) {
    points.AddPoint(ZorMathPoint(std::cos(i * 0.1), std::sin(i * 0.1), 0));
    for (PointSet& other : others) other.AddPoint(ZorMathPoint(i, 0, 0));
  }
  ASSERT_EQ(engine.EvalExtrimitiesFirstDerivVq2(others[0], others[1], points, unused, unused), S_OK);
  EXPECT_NEAR(points.GetFirstTangent()[1], 1, 1e-3);
  EXPECT_NEAR(points.GetLastTangent()[0], -std::sin(0.7), 1e-3);
  for (const PointSet* const set : {&others[0], &others[1]}) {
    ASSERT_EQ(set->GetNumberOfPoints(), 4);
    for (const int i : {0, 1, 2, 3}) EXPECT_EQ(set->GetPoint(i)[0], std::vector({0, 3, 4, 7})[static_cast<std::size_t>(i)]);
  }
  EXPECT_EQ(engine.EvalExtrimitiesFirstDerivVq2(others[0], others[1], points, unused, unused), E_FAIL) << "too few are left";
}

// Inside a bend of the spine both of its legs have feet. The given points choose one for the image too.
TEST_F(Steps, GivenPointsChooseTheLeg) {
  // The spine goes up along x = 0, round a half circle of radius 30 and down along x = 60.
  ZorBody* const spine =
      BodyOf(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(gp_Pnt(0, 0, 0), gp_Pnt(0, 100, 0)).Edge(),
                                     BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp_Pnt(30, 100, 0), -gp::DZ()), 30),
                                                             gp_Pnt(0, 100, 0), gp_Pnt(60, 100, 0))
                                         .Edge(),
                                     BRepBuilderAPI_MakeEdge(gp_Pnt(60, 100, 0), gp_Pnt(60, 0, 0)).Edge())
                 .Wire());
  // The bend is 30 * pi long, so on the straight spine the second leg starts at 100 + bend.
  const double bend = 30 * M_PI;
  const State bent{Rectangle(-200, 200, -200, 200), spine},
      straight{Rectangle(-100, 400, -200, 200), MakePolyline({{0, 0, 0}, {100, 0, 0}, {100 + bend, 0, 0}, {200 + bend, 0, 0}})};
  for (const bool isFar : {false, true}) {
    const auto unfolding = Prepare(bent, straight, MakePolyline({{20, 20, 0}, {20, 80, 0}}));
    // The wire at x = 20 is 20 away from the near leg and 40 from the far one. On the far leg,
    // which runs downwards, y = 80 comes 20 after the bend and y = 20 comes 80 after it, hence 120
    // + bend and 180 + bend.
    unfolding->SetInitPoint(MakeVertex({20, 50, 0}), MakeVertex({isFar ? 60.0 : 0.0, 50, 0}));
    unfolding->Run();
    const ZorMathBox box = unfolding->GetResult()->GetBoundingBox();
    EXPECT_NEAR(box.GetLow().X, isFar ? 120 + bend : 20, 1e-3);
    EXPECT_NEAR(box.GetHigh().X, isFar ? 180 + bend : 80, 1e-3);
    EXPECT_NEAR(std::abs(box.GetLow().Y), isFar ? 40 : 20, 1e-3);
  }
}

// Once the places that belong together were points on edges.
TEST_F(Steps, OlderLevelsLeavePointsOnEdges) {
  SetLevel(ZorQelVersionLevel_UnFoldedAero_Iteratif - 1);
  // The second argument is a length along the arc, so dividing by the radius gives the angle: 20
  // becomes 0.2.
  const auto onSkin = [](double along, double across) {
    return ZorMathPoint(along, 100 * std::cos(across / 100), 100 * std::sin(across / 100));
  };
  // All three points have the same angle, so the straight edges between them lie on the cylinder.
  const auto mapping =
      Prepare({Skin, Spine}, {Sheet, FlatSpine}, MakePolyline({onSkin(10, 20), onSkin(90, 20), onSkin(190, 20)}));
  mapping->SetActivateMapping(1);
  mapping->Run();
  ZorBody* wire = nullptr;
  // The law needs the part of the wire that was carried, together with its image, so it can be
  // made only after the run.
  mapping->GetRelimitedWire(wire);
  const std::unique_ptr<ZorUnFoldedAeroReportLaw> law(
      ZorCreateUnFoldedAeroMapping3DReportLaw(Factory, Newest, wire, mapping->GetResult()));
  ZorUnFoldedVertex place(Factory);
  // The place is given as a point alone, inside the second edge, which runs from 90 to 190.
  place.PointBody = MakeVertex(onSkin(120, 20));
  ZorUnFoldedVertex* found = nullptr;
  EXPECT_EQ(law->ReportFDToFP(&place, found), S_OK);
  place.Reset();
  const ZorOwnUnFoldedVertex carried(found);
  ASSERT_TRUE(carried);
  ExpectNear(CellOf<ZorVertex>(carried->PointBody)->GetMathPoint(), {120, 20, 0}, 1e-6);
}
