/*
 * Runs curves parallel to a wire on a skin, and straight ways across a skin to its border, and
 * compares them with lengths and positions worked out by hand. Make couples a distance tool with a
 * parallel tool and runs the operator; a null body means that no parallel exists on that side. The
 * square test also passes its outer parallel on to a disconnect operation, which splits the sheet
 * along it.
 */
#include "project/ZorTopParallel.h"

#include "build/ZorTopSkin.h"
#include "cut/ZorHybDisconnect.h"
#include "geodesic/ZorExtrapDirOnShell.h"
#include "geometry/ZorLaw.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorTopBuilder.h"

namespace {

class Parallels : public Operators {
 protected:
  // Gives the parallel of iWire on iSkin at a constant distance. In these tests mode 0 yields
  // nothing past the border of the skin, while mode 1 continues beyond it.
  ZorBody* Make(ZorBody* iWire, ZorBody* iSkin, int iSide, double iDistance, int iMode = 0) {
    ZorListVal<ZorMathPoint2D> pairs;
    // Both ends of the law carry the same value, so the distance doesn't vary along the wire.
    for (const double param : {-1e6, 1e6}) pairs.Append({param, iDistance});
    const std::unique_ptr<ZorTopDistanceTool> distance(ZorCreateTopEuclidianDistanceTool(iSide, Factory->CreateLaw(pairs)));
    // The parallel tool is built on the distance tool's raw pointer. Declared second, it is
    // destroyed first.
    const std::unique_ptr<ZorTopParallelTool> tool(CreateExtrapolParallelTool(distance.get(), iSkin, iMode));
    return Run(ZorCreateTopParallel(Factory, nullptr, iWire, tool.get()));
  }
  static double LengthOf(const ZorBody* iBody) { return iBody ? ZorDynMassProperties3D(iBody).GetLength() : 0; }
};

}  // namespace

// A square of 10 mm, counter-clockwise on a sheet: outside with quarters of circles, inside smaller with sharp corners.
TEST_F(Parallels, RunOutsideAndInsideASquare) {
  // Leaves 20 mm around the square, so the parallel at 3 mm stays on the sheet.
  const ZorSurLimits limits({-20, -20}, {30, 30});
  ZorBody* const sheet = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(ZorMathPlane()), &limits));
  ZorBody* const square = MakePolyline({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {0, 0, 0}});
  const ZorBody* const outside = Make(square, sheet, -1, 3);
  ASSERT_TRUE(outside);
  EXPECT_TRUE(outside->GetDomain(1)->IsClosed());
  EXPECT_NEAR(LengthOf(outside), 40 + Zor2PI * 3, 1e-4);
  const ZorBody* const inside = Make(square, sheet, 1, 3);
  ASSERT_TRUE(inside);
  EXPECT_TRUE(inside->GetDomain(1)->IsClosed());
  // Each side loses 3 mm at both ends: 4 * (10 - 6) = 16.
  EXPECT_NEAR(LengthOf(inside), 16, 1e-4);
  // At 5.5 mm a side would be 10 - 11 = -1 long, so nothing is left.
  EXPECT_EQ(Make(square, sheet, 1, 5.5), nullptr);
  // The ring between them is cut out of the sheet.
  const std::unique_ptr<ZorHybDisconnect> cut(
      ZorCreateTopDisconnectShell(Factory, nullptr, sheet, const_cast<ZorBody*>(outside)));
  cut->Run();
  ASSERT_TRUE(cut->GetResult());
  // Side 1 covers the square, four strips of 10 by 3 and four quarter discs of radius 3: 100 + 120
  // + 28.27.
  double area = 0;
  for (const ZorFace* face : cut->GetResult()->GetCells<ZorFace>())
    if (cut->GetCorrespondingSide(face) == 1) area += face->GetArea();
  EXPECT_NEAR(area, 100 + 40 * 3 + ZorPI * 9, 1e-3);
}

// Beside the rim of a cylinder of radius 5 runs a circle on its side, and past the upper end nothing, or a wider circle.
TEST_F(Parallels, FollowACylinder) {
  const ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeCylinder({0, 0, 0}, 5, 10));
  ZorListPtrZorCell round;
  for (ZorFace* face : solid->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() != ZorType::Plane) round.Append(face);
  ZorBody* const tube = ZorTopBuilder(Factory).CreateBody(round);
  ZorListPtrZorCell rim;
  // The lower rim and any edge running up the tube start near z = 0, so only the upper rim passes.
  for (ZorEdge* edge : tube->GetCells<ZorEdge>())
    if (edge->GetBoundingBox().GetLow().Z > 9) rim.Append(edge);
  ZorBody* const wire = ZorTopBuilder(Factory).CreateBody(rim);
  wire->GetDomain(1)->Complete();
  int found = 0;
  // Which side points down the tube is left open; exactly one must give a circle, at z = 10 - 4 =
  // 6.
  for (const int side : {1, -1})
    if (const ZorBody* const circle = Make(wire, tube, side, 4)) {
      found++;
      EXPECT_NEAR(LengthOf(circle), Zor2PI * 5, 1e-4);
      for (const ZorVertex* vertex : circle->GetCells<ZorVertex>()) EXPECT_NEAR(vertex->GetMathPoint().Z, 6, 1e-5);
    }
  EXPECT_EQ(found, 1);
  // Now both sides must succeed, at z = 6 or z = 14.
  for (const int side : {1, -1}) {
    const ZorBody* const circle = Make(wire, tube, side, 4, 1);
    ASSERT_TRUE(circle);
    EXPECT_NEAR(std::abs(CellOf<ZorVertex>(circle)->GetMathPoint().Z - 10), 4, 1e-5);
  }
}

TEST_F(Parallels, WaysLeadToTheBorder) {
  const ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorListPtrZorCell faces;  // without the bottom
  for (ZorFace* face : box->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetHigh().Z > 1) faces.Append(face);
  ZorBody* const skin = ZorTopBuilder(Factory).CreateBody(faces);
  ZorVertex* const start = CellOf<ZorVertex>(MakeVertex({4, 5, 10}));
  const ZorBody* const way = Run(ZorCreateExtrapDirOnShell(Factory, nullptr, skin, start, {1, 0, 0}));
  ASSERT_TRUE(way);
  // From x = 4 it is 6 to the edge at x = 10, then 10 down the wall to the open border at z = 0.
  EXPECT_NEAR(LengthOf(way), 6 + 10, 1e-6);
  // This start floats 2 above the top, so the operator must throw instead of projecting it.
  ZorVertex* const away = CellOf<ZorVertex>(MakeVertex({4, 5, 12}));
  EXPECT_EQ(ErrorOf([&] { Run(ZorCreateExtrapDirOnShell(Factory, nullptr, skin, away, {1, 0, 0})); }), "TopOpInNotLyingOn");
}
