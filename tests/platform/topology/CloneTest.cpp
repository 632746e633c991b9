/*
 * Copies bodies through the two managers, one with a transformation and one without, and reads the
 * images back as engine shapes to measure them. Bodies are added first, then the run makes the
 * images, and only then can they be read.
 */
#include <gtest/gtest.h>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "engine/ZorEngineBridge.h"
#include "support/Solids.h"
#include "topology/ZorCloneManager.h"

TEST(TransfoManager, ScalesSolidsOfEveryKind) {
  const TestFactory factory = MakeFactory();
  constexpr double Scale = 2.5;
  // Swaps x and y while scaling, so the determinant is -2.5 * 2.5 * 2.5 = -15.625. The volume must
  // grow by 15.625 and stay positive.
  const ZorMathTransformation map({{0, Scale, 0}, {Scale, 0, 0}, {0, 0, Scale}}, {7, 8, 9});  // mirrors too
  for (const SolidModel& model : ClosedFaceModels()) {
    SCOPED_TRACE(model.Name);
    ZorBody* const body = ZorCreateBodyFromShape(factory.get(), model.Shape);
    ZorTransfoManager images(map, factory.get());
    images.Add(body);
    images.Run();
    const auto* const image = static_cast<const ZorBody*>(images.ReadImage(body));
    const TopoDS_Shape shape = ZorGetShapeOfBody(image);
    EXPECT_TRUE(IsValid(shape));
    const double expected = VolumeOf(model.Shape) * Scale * Scale * Scale;
    EXPECT_NEAR(VolumeOf(shape), expected, 1e-6 * expected);
  }
}

// A vertex may need more room than the gap that it bridges, where its edges run side by side.
TEST(CloneManager, VerticesKeepTheirTolerance) {
  const TestFactory factory = MakeFactory();
  BRepBuilderAPI_MakePolygon outline(gp_Pnt(0, 0, 0), gp_Pnt(10, 0, 0), gp_Pnt(10, 1, 0), true);
  // Only the corner at the origin gets the wide tolerance. The check below tells it from the other
  // two, at x = 10, by its x below 5.
  BRep_Builder().UpdateVertex(outline.FirstVertex(), 2e-3);
  ZorBody* const body = ZorCreateBodyFromShape(factory.get(), BRepBuilderAPI_MakeFace(outline.Wire(), true).Shape());
  ZorCloneManager copies(factory.get());
  copies.Add(body);
  copies.Run();
  const TopoDS_Shape copy = ZorGetShapeOfBody(static_cast<const ZorBody*>(copies.ReadImage(body)));
  int corners = 0;
  for (TopExp_Explorer corner(copy, TopAbs_VERTEX); corner.More(); corner.Next(), corners++) {
    const TopoDS_Vertex vertex = TopoDS::Vertex(corner.Current());
    EXPECT_NEAR(BRep_Tool::Tolerance(vertex), BRep_Tool::Pnt(vertex).X() < 5 ? 2e-3 : 1e-7, 1e-8);
  }
  // The explorer meets a vertex once for each edge that holds it: three edges with two ends each.
  EXPECT_EQ(corners, 6);
}
