/*
 * Works out how far the faces of a few plain solids can be offset before a surface folds, and
 * compares this with radii known by hand. A body is made from each solid, the surface of every
 * face is checked on its own, and the smallest finite threshold is kept for either side of the
 * matter. The senses in the body's table tell on which side that is.
 */
#include "offset/ZorMaxOffset.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <gp_Elips.hxx>

#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorBodyTable.h"

using MaxOffset = Operators;

// A surface folds at its smallest radius on each side: towards the matter, or away from it. 0 where nothing limits the offset.
TEST_F(MaxOffset, EachSideIsLimitedByItsSmallestRadius) {
  // The smallest radius of an ellipse is at the ends of its long axis: 5 * 5 / 10 = 2.5.
  const TopoDS_Wire ellipse = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(gp_Elips(gp::XOY(), 10, 5)).Edge());
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    double Inwards, Outwards;
  } cases[] = {
      {"box", MakeBox({0, 0, 0}, {1, 2, 3}), 0, 0},
      {"sphere", MakeSphere({0, 0, 0}, 7), 7, 0},
      {"cylinder", MakeCylinder({0, 0, 0}, 5, 20), 5, 0},
      {"elliptic cylinder", BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(ellipse).Face(), gp_Vec(0, 0, 20)).Shape(), 2.5, 0},
      {"torus", BRepPrimAPI_MakeTorus(10, 3).Shape(), 3, 10 - 3},
  };
  for (const auto& [name, solid, inwards, outwards] : cases) {
    SCOPED_TRACE(name);
    const ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    double least[2] = {1e300, 1e300};
    for (const ZorFace* face : body->GetCells<ZorFace>()) {
      short sense = 1;
      ZorMaxOffset check(Factory, nullptr, face->GetSurface(&sense), {});
      check.Run();
      // The normals of a solid's faces point into its matter.
      const bool pointsInwards = sense * body->GetTable().SensesOf(body->GetTable().IndexOf(face)).front() > 0;
      for (const auto& [threshold, sign] :
           {std::pair(check.GetPositiveThreshold(), 1), std::pair(check.GetNegativeThreshold(), -1)}) {
        if (threshold.Kind == ZorMaxOffset::None) continue;
        ASSERT_EQ(threshold.Kind, ZorMaxOffset::Finite);
        // A positive offset along a normal into the matter goes inwards, and so does a negative
        // one where the normal points outwards; both belong in the first place.
        double& smallest = least[(sign == 1) == pointsInwards ? 0 : 1];
        smallest = std::min(smallest, sign * threshold.Offset);
        EXPECT_TRUE(check.CheckOffset(0.99 * threshold.Offset));
        EXPECT_FALSE(check.CheckOffset(threshold.Offset));
      }
    }
    // A side without a finite threshold still has 1e300 and counts as 0, as in the table.
    EXPECT_NEAR(least[0] < 1e300 ? least[0] : 0, inwards, 1e-6);
    EXPECT_NEAR(least[1] < 1e300 ? least[1] : 0, outwards, 1e-6);
  }
}
