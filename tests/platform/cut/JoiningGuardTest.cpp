/*
 * Checks that a guard lets the joining of faces fail instead of running on, and that it puts a
 * skin's curves back afterwards. Two cylinder pieces are sewn together, and in two of three rounds
 * the rims of the second are shifted on the surface. The handles of its curves are compared
 * before, during and after the guard's life, also when an exception ends it.
 */
#include "cut/JoiningGuard.h"

#include <gtest/gtest.h>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <ShapeUpgrade_UnifySameDomain.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include <utility>

namespace {

std::vector<TopoDS_Shape> CellsIn(const TopoDS_Shape& iShape, TopAbs_ShapeEnum iKind) {
  TopTools_IndexedMapOfShape parts;
  TopExp::MapShapes(iShape, iKind, parts);
  std::vector<TopoDS_Shape> found;
  // The map holds a shared shape once and counts from 1.
  for (int k = 1; k <= parts.Extent(); k++) found.push_back(parts(k));
  return found;
}

// Two pieces of a cylinder beside each other. Where one's rims are apart from the other's on the surface, the engine alone would
// not come back.
TEST(JoiningGuard, EndsSearchesWithoutEnd) {
  const Handle(Geom_CylindricalSurface) cylinder = new Geom_CylindricalSurface(gp_Ax3(), 10);
  for (const auto& [isGaping, isTrimmed] : {std::pair(false, false), {true, false}, {true, true}}) {
    BRepBuilderAPI_Sewing sewing;
    for (const double start : {1., 2.}) sewing.Add(BRepBuilderAPI_MakeFace(cylinder, start, start + 1, 0, 20, 1e-7).Face());
    sewing.Perform();
    const TopoDS_Shape skin = sewing.SewedShape();
    // Two faces of four edges each, with the one between them shared.
    ASSERT_EQ(CellsIn(skin, TopAbs_EDGE).size(), 7U);
    const TopoDS_Face second = TopoDS::Face(CellsIn(skin, TopAbs_FACE).at(1));
    for (const TopoDS_Shape& each : CellsIn(second, TopAbs_EDGE)) {
      const TopoDS_Edge& edge = TopoDS::Edge(each);
      double first = 0, last = 0;
      const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, second, first, last);
      // Along a rim the height is the same at both ends, while the straight sides climb by 20.
      // Only rims are moved.
      if (!isGaping || std::abs(curve->Value(first).Y() - curve->Value(last).Y()) > 1) continue;
      // An angle of 0.3 on a radius of 10 shifts the rim by 3 mm. The curve is a moved copy, so
      // the old one stays as it was.
      Handle(Geom2d_Curve) moved = Handle(Geom2d_Curve)::DownCast(curve->Translated(gp_Vec2d(0.3, 0)));
      if (isTrimmed) moved = new Geom2d_TrimmedCurve(moved, first, last);
      BRep_Builder().UpdateEdge(edge, moved, second, 1e-7);
    }
    const auto findCurves = [&] {
      std::vector<Handle(Geom2d_Curve)> curves;
      double first = 0, last = 0;
      for (const TopoDS_Shape& edge : CellsIn(second, TopAbs_EDGE))
        curves.push_back(BRep_Tool::CurveOnSurface(TopoDS::Edge(edge), second, first, last));
      return curves;
    };
    const auto before = findCurves();
    // Made before the guard, on the same skin.
    ShapeUpgrade_UnifySameDomain joining(skin);
    {
      const JoiningGuard guard(skin);
      // Handles are compared, not shapes: while the guard lives, the face has other curve objects,
      // and later the very same ones as before.
      EXPECT_NE(findCurves(), before);
      if (isGaping)
        EXPECT_THROW(joining.Build(), Standard_Failure);
      else
        joining.Build();
    }
    EXPECT_EQ(findCurves(), before);
    if (!isGaping) {
      EXPECT_EQ(CellsIn(joining.Shape(), TopAbs_FACE).size(), 1U);
    }
    // A joining that fails may have taken curves before; another try needs them.
    try {
      const JoiningGuard guard(skin);
      for (const TopoDS_Shape& edge : CellsIn(skin, TopAbs_EDGE))
        BRep_Builder().UpdateEdge(TopoDS::Edge(edge), Handle(Geom2d_Curve)(), second, 1e-7);
      throw Standard_Failure("it fails");
    } catch (const Standard_Failure&) {
    }
    EXPECT_EQ(findCurves(), before);
  }
}

}  // namespace
