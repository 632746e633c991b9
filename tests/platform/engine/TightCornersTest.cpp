#include <gtest/gtest.h>

#include <BRepCheck_Analyzer.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include "engine/TightCorners.h"

// As the engine leaves them where surfaces nearly touch.
TEST(TightCorners, GoToWhereTheirEdgesMeet) {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(10, 20, 30).Shape();
  TopTools_IndexedMapOfShape corners;
  TopExp::MapShapes(box, TopAbs_VERTEX, corners);
  const TopoDS_Vertex &wide = TopoDS::Vertex(corners(1)), &kept = TopoDS::Vertex(corners(2));
  const gp_Pnt place = BRep_Tool::Pnt(wide), other = BRep_Tool::Pnt(kept).Translated({0.05, 0, 0});
  BRep_Builder().UpdateVertex(wide, place.Translated({0, 0.05, 0.02}), 0.1);
  BRep_Builder().UpdateVertex(kept, other, 0.1);
  TightenCorners(box, [&](const TopoDS_Vertex& vertex) { return vertex.IsSame(kept); });
  EXPECT_LT(BRep_Tool::Pnt(wide).Distance(place), 1e-9);
  EXPECT_LE(BRep_Tool::Tolerance(wide), 1e-6);
  EXPECT_EQ(BRep_Tool::Pnt(kept).Distance(other), 0);
  EXPECT_EQ(BRep_Tool::Tolerance(kept), 0.1);
  EXPECT_TRUE(BRepCheck_Analyzer(box).IsValid());
}
