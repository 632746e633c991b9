/*
 * Reads the points and knots of a spline face into a Grid, writes such grids back, and checks
 * codes, surfaces, areas and vertices. Read and Write wrap one operator each, and a Grid that Read
 * returned is what the tests change and hand to Write. The two share nothing but the body and that
 * Grid. Cell lists and control points count from 1 here, while SetPoint counts from 0.
 */
#include "ZorTopExtractFace.h"
#include "ZorTopGridToNupbsSurOperator.h"
#include "ZorTopNupbsSurToGridOperator.h"
#include "ZorTopSurToNurbsSurOperator.h"
#include "build/ZorTopSkin.h"
#include "library/BasicTopology/Fixture.h"
#include "support/Solids.h"

class SurfaceGrid : public BasicTopology {
 protected:
  // A skin of one face on the whole surface.
  ZorBody* SkinOn(ZorSurface* iSurface) {
    const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(Factory, &Data, iSurface, nullptr));
    skin->SetFreezeMode(0);
    skin->Run();
    return skin->GetResult();
  }
  ZorNurbsSurface* Sheet(int iNumberU, int iNumberV) {
    ZorMathGridOfPoints points(iNumberU, iNumberV);
    for (int u = 0; u < iNumberU; u++)
      for (int v = 0; v < iNumberV; v++) points.SetPoint(u, v, {10.0 * u, 10.0 * v, 2.0 * ((u * v) % 3)});
    // The first argument of a knot vector is one less than the number of points: Sheet(4, 3) takes
    // 3 over 0 to 2 in u and 2 over 0 to 1 in v. The grids that don't fit, further down, break
    // this rule.
    return Factory->CreateNurbsSurface(ZorKnotVector(iNumberU - 1, 0, 2), ZorKnotVector(iNumberV - 1, 0, 1), points);
  }
  struct Grid {
    ZorMathGridOfPoints Points;
    ZorKnotVector U, V;
  };
  Grid Read(ZorBody* iSkin) {
    const std::unique_ptr<ZorTopNupbsSurToGridOperator> reading(
        ZorCreateTopNupbsSurToGridOperator(Factory, &Data, iSkin, iSkin->GetCells(2)[1]));
    EXPECT_EQ(reading->Run(), 0);
    Grid grid;
    const ZorKnotVector *u = nullptr, *v = nullptr;
    reading->GetGridOfPoints(grid.Points);
    reading->GetKnotVectors(u, v);
    // Copied by value, so the grid stays whole when the operator goes at the return.
    grid.U = *u;
    grid.V = *v;
    return grid;
  }
  int Write(ZorBody* iSkin, const Grid& iGrid) {
    const std::unique_ptr<ZorTopGridToNupbsSurOperator> writing(
        ZorCreateTopGridToNupbsSurOperator(Factory, &Data, iSkin, iSkin->GetCells(2)[1], iGrid.Points, &iGrid.U, &iGrid.V));
    ZorSurface* surface = nullptr;
    writing->GetNupbsSurface(surface);
    EXPECT_FALSE(surface);
    const int code = writing->Run();
    writing->GetNupbsSurface(surface);
    // After a success this is the surface the face has by then, which needn't be the one it had
    // before the run. Any other code leaves null.
    EXPECT_EQ(surface, code == 0 ? iSkin->GetCells<ZorFace>()[1]->GetSurface() : nullptr);
    return code;
  }
};

// A face of a part, read and written to another one, becomes the same; a sheet pulled up at a corner takes its edges along.
TEST_F(SurfaceGrid, ComesBackAsItWasAndFollowsItsPoints) {
  ZorBody* const ball = SkinOf(MakeSphere({0, 0, 0}, 20));
  const std::unique_ptr<ZorTopSurToNurbsSurOperator> conversion(
      ZorCreateTopSurToNurbsSurOperator(Factory, &Data, ball, ball->GetCells(2)[1]));
  // A Grid has points and knots but no place for weights, so the spline must do without them.
  conversion->SetRational(0);
  conversion->Run();
  // Writing wants the face in a body of its own; a skin of several faces is refused with 1, as the
  // box below shows.
  ZorTopExtractFace extraction(Factory, &Data, conversion->GetResult()->GetCells<ZorFace>()[1], 0);
  extraction.Run();
  ZorBody* const half = extraction.GetResult();
  ZorFace* const face = half->GetCells<ZorFace>()[1];
  const double area = face->GetArea();
  const Grid grid = Read(half);
  EXPECT_EQ(Write(half, grid), 0);
  EXPECT_NEAR(face->GetArea(), area, 1e-6 * area);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(half)));

  ZorNurbsSurface* const surface = Sheet(4, 3);
  ZorBody* const sheet = SkinOn(surface);
  Grid pulled = Read(sheet);
  // This corner was at (30, 20, 0). The other three have u * v = 0 and so lie at height 0, which
  // makes 50 the highest vertex afterwards.
  pulled.Points.SetPoint(3, 2, {40, 30, 50});
  EXPECT_EQ(Write(sheet, pulled), 0);
  EXPECT_EQ(sheet->GetCells<ZorFace>()[1]->GetSurface(), surface);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(sheet)));
  double highest = 0;
  for (const ZorVertex* vertex : sheet->GetCells<ZorVertex>()) highest = std::max(highest, vertex->GetMathPoint().Z);
  EXPECT_NEAR(highest, 50, 1e-9);
}

TEST_F(SurfaceGrid, OthersOnTheSurfaceKeepTheirs) {
  ZorNurbsSurface* const surface = Sheet(4, 3);
  ZorBody *const first = SkinOn(surface), *const second = SkinOn(surface);
  Grid grid = Read(first);
  const double area = second->GetCells<ZorFace>()[1]->GetArea();
  grid.Points.SetPoint(0, 0, {-30, -30, 0});
  EXPECT_EQ(Write(first, grid), 0);
  EXPECT_GT(first->GetCells<ZorFace>()[1]->GetArea(), area + 100);
  second->Touch();
  EXPECT_EQ(second->GetCells<ZorFace>()[1]->GetSurface(), surface);
  // Control point (1, 1) is point (0, 0) of the grid. It stays at the origin because the first
  // face got another surface, whereas a sheet alone on its surface, as above, is changed in place.
  EXPECT_EQ(surface->GetControlPoint(1, 1), ZorMathPoint(0, 0, 0));
}

TEST_F(SurfaceGrid, TellsWhatDoesNotFit) {
  ZorBody* const sheet = SkinOn(Sheet(4, 3));
  ZorBody* const box = SkinOf(MakeBox({0, 0, 0}, {1, 2, 3}));
  const Grid good = Read(sheet);
  Grid tooMany = good, short_ = good, unlike = good;
  // Knots for five points in u, where the grid has four.
  tooMany.U = ZorKnotVector(4, 0, 2);
  short_.U = ZorKnotVector(3, 0, 1);  // the face goes on to 2
  // Four points in v against knots for three.
  unlike.Points = ZorMathGridOfPoints(4, 4);
  EXPECT_EQ(Write(sheet, tooMany), 2);
  EXPECT_EQ(Write(sheet, short_), 2);
  EXPECT_EQ(Write(sheet, unlike), 2);
  EXPECT_EQ(Write(box, good), 1);
  ZorTopExtractFace side(Factory, &Data, box->GetCells<ZorFace>()[1], 0);
  side.Run();
  // The same side gives 1 within the box and 3 alone, so the body is judged before the kind of
  // surface.
  EXPECT_EQ(Write(side.GetResult(), good), 3);
  const std::unique_ptr<ZorTopNupbsSurToGridOperator> plane(
      ZorCreateTopNupbsSurToGridOperator(Factory, &Data, side.GetResult(), side.GetResult()->GetCells(2)[1]));
  EXPECT_EQ(plane->Run(), 2);
  EXPECT_FALSE(ZorCreateTopNupbsSurToGridOperator(nullptr, &Data, sheet, sheet->GetCells(2)[1]));
}
