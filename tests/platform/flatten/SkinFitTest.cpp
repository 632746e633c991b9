/*
 * Checks how ZorSkinFit lays the faces of a folded skin out in a plane. AddPlaces feeds it pairs
 * of a surface parameter and a flat place, a test may then impose an edge or add denser places,
 * and Run solves the layout and returns a status. Curves and surfaces are taken from the fit only
 * after a Run that gave 0, and are compared with the flat places that went in. The strips unroll
 * without stretching, so the expected places follow from plain geometry.
 */
#include "flatten/ZorSkinFit.h"

#include <gtest/gtest.h>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakePrism.hxx>

#include <cmath>

#include "engine/ZorEngineBridge.h"
#include "support/Solids.h"
#include "topology/ZorBodyTable.h"

// Two strips of 50 x 60 mm that meet at an angle.
class SkinFit : public testing::Test {
 protected:
  // Places that lie flat, but for a shift of those inside the second strip.
  void AddPlaces(ZorSkinFit& ioFit, double iShift) const {
    // The samples are the middles of a 10 x 10 grid, from 0.05 to 0.95 of the range, so none lies
    // on the fold and X < 50 tells the strips apart.
    for (const ZorFace* const face : Skin->GetCells<ZorFace>())
      for (int i = 0; i < 100; i++) {
        const ZorSurParam param = face->GetLimits()->GetParam((i / 10 + 0.5) / 10, (i % 10 + 0.5) / 10);
        const ZorMathPoint point = face->GetSurface()->EvalPoint(param);
        // Unrolling keeps the distance from the fold: (65, y, 20) lies hypot(15, 20) = 25 away
        // from it and goes to X = 75.
        const double away = std::hypot(point.X - 50, point.Z);
        ioFit.AddPlace(face, param, {point.X < 50 ? 50 - away : 50 + away, point.Y + (point.X < 50 ? 0 : iShift)});
      }
  }
  ZorEdge* FindFold() const {
    const ZorBodyTable& table = Skin->GetTable();
    // The fold belongs to both strips, an outer edge to one only.
    for (std::size_t edge = 0; edge < table.Edges().size(); edge++)
      if (table.FacesOf(static_cast<int>(edge)).size() == 2) return table.Edges()[edge];
    return nullptr;
  }

  // Must stay above Skin, whose initializer uses it: members are built in the order of
  // declaration.
  const TestFactory Factory = MakeFactory();
  ZorBody* const Skin = ZorCreateBodyFromShape(
      Factory.get(),
      BRepPrimAPI_MakePrism(BRepBuilderAPI_MakePolygon(gp_Pnt(0, 0, 0), gp_Pnt(50, 0, 0), gp_Pnt(80, 0, 40)).Wire(),
                            gp_Vec(0, 60, 0))
          .Shape());
};

TEST_F(SkinFit, FacesMeetAlsoWhereTheirPlacesDisagree) {
  // With 0.5 the strips ask for Y and Y + 0.5 at the same point of the fold, and still have to
  // share one curve there.
  for (const double shift : {0.0, 0.5}) {
    SCOPED_TRACE(shift);
    ZorSkinFit fit(Skin);
    AddPlaces(fit, shift);
    ASSERT_EQ(fit.Run(), 0);
    const ZorMathPlane plane;
    const ZorEdge* const fold = FindFold();
    const ZorCurve* const curve = fit.CreateCurve(fold, plane);
    EXPECT_LE(fit.GetGap(fold), Factory->GetResolution());
    for (const ZorFace* const face : Skin->GetCells<ZorFace>()) {
      const ZorSurface* const surface = fit.CreateSurface(face, plane);
      const ZorPCurve* const border = fold->GetPCurve(face);
      for (const double ratio : {0.0, 0.3, 1.0}) {
        ZorCrvParam param;
        param.SetParam(ratio, fold->GetLimits());
        const ZorMathPoint place = curve->EvalPoint(param.GetValue());
        // Takes the fold's parameter over to the p-curve of this face, so both sides are measured
        // at the same point of the edge.
        EXPECT_LT(surface->EvalPoint(border->EvalSurParam(fold->GetEdgeCurve()->Convert(param, border))).DistanceTo(place), 2e-3);
        EXPECT_NEAR(place.X, 50, shift == 0 ? 1e-6 : 0.1);
      }
    }
  }
}

TEST_F(SkinFit, ImposedEdgesLieWhereTheyWerePut) {
  ZorSkinFit fit(Skin);
  AddPlaces(fit, 0);
  ZorEdge* const fold = FindFold();
  // A slanted line, X = 50 at Y = 0 and 50.6 at Y = 60, while the places from AddPlaces still ask
  // for X = 50.
  const auto place = [&](const ZorCrvParam& param) {
    const ZorMathPoint point = fold->GetEdgeCurve()->EvalPoint(param.GetValue());
    return ZorMathPoint2D(50 + 0.01 * point.Y, point.Y);
  };
  fit.Impose(fold, place);
  ASSERT_EQ(fit.Run(), 0);
  const ZorCurve* const curve = fit.CreateCurve(fold, ZorMathPlane());
  for (const double ratio : {0.0, 0.4, 1.0}) {
    ZorCrvParam param;
    param.SetParam(ratio, fold->GetLimits());
    const ZorMathPoint2D expected = place(param);
    EXPECT_LT(curve->EvalPoint(param.GetValue()).DistanceTo({expected.X, expected.Y, 0}), 1e-5);
  }
}

// A dent of 2 mm in a strip of 50 x 60 mm: its face follows it when it is told where.
TEST_F(SkinFit, FollowsDetailsWhereAsked) {
  ZorSkinFit fit(Skin);
  AddPlaces(fit, 0);
  const ZorFace* const face = Skin->GetCells<ZorFace>()[1];
  const ZorSurface* const surface = face->GetSurface();
  const ZorSurParam middle = face->GetLimits()->GetParam(0.4, 0.6);
  const ZorMathPoint centre = surface->EvalPoint(middle);
  const auto placeOf = [&](const ZorMathPoint& point) {
    return ZorMathPoint2D(point.X, point.Y + 0.3 * std::exp(-std::pow(point.DistanceTo(centre), 2)));
  };
  std::vector<ZorSurParam> around;
  for (int i = -12; i <= 12; i++)
    for (int j = -12; j <= 12; j++) {
      // Reaches 12 * 0.006 = 0.072 of the range each way. The nearest coarse places are 2.5 and 3
      // mm off, where exp(-15.25) leaves no shift to contradict.
      const ZorSurParam param = face->GetLimits()->GetParam(0.4 + i * 0.006, 0.6 + j * 0.006);
      around.push_back(param);
      fit.AddPlace(face, param, placeOf(surface->EvalPoint(param)));
    }
  const auto run = [&] {
    EXPECT_EQ(fit.Run(), 0);
    const ZorSurface* const flat = fit.CreateSurface(face, ZorMathPlane());
    double miss = 0;
    for (const ZorSurParam& param : around) {
      const ZorMathPoint2D place = placeOf(surface->EvalPoint(param));
      miss = std::max(miss, flat->EvalPoint(param).DistanceTo({place.X, place.Y, 0}));
    }
    return miss;
  };
  double miss = run();
  // The first fit has to be too coarse, or the loop below would prove nothing about Refine.
  EXPECT_GT(miss, 0.03);
  for (int step = 0; step < 4 && miss > 0.01; step++) {
    fit.Refine(face, {middle}, 0.4);
    miss = run();
  }
  EXPECT_LT(miss, 0.01);
}

TEST_F(SkinFit, NamesFacesWithoutAMap) {
  ZorSkinFit empty(Skin);
  // The 2 is a status and no count: it also comes back below, where one face is missing.
  EXPECT_EQ(empty.Run(), 2);
  EXPECT_EQ(empty.GetMissing().Size(), 2);
  ZorSkinFit fit(Skin);
  AddPlaces(fit, 0);
  ZorFace* const second = Skin->GetCells<ZorFace>()[2];
  // One place that is not a number spoils a face that has a hundred good ones.
  fit.AddPlace(second, second->GetLimits()->GetParam(0.5, 0.5), {std::nan(""), 0});
  EXPECT_EQ(fit.Run(), 2);
  ASSERT_EQ(fit.GetMissing().Size(), 1);
  EXPECT_EQ(fit.GetMissing()[1], second);
}
