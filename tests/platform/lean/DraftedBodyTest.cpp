#include "lean/DraftedBody.h"

#include <gtest/gtest.h>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <numbers>

#include "lean/Isocline.h"
#include "support/Solids.h"

// Half a disc whose top is cut in two. Where that line goes, the round edges at its end become one, too.
TEST(JoinedPieces, LeaveWhatIsGivenAsItWas) {
  const TopoDS_Shape disc = BRepPrimAPI_MakeCylinder(10, 5, std::numbers::pi).Solid();
  // The class that joins faces moves curves that lie a turn below the first one.
  for (TopExp_Explorer face(disc, TopAbs_FACE); face.More(); face.Next())
    for (TopExp_Explorer edge(face.Current(), TopAbs_EDGE); edge.More(); edge.Next())
      if (double first = 0, last = 0;
          !Handle(Geom_CylindricalSurface)::DownCast(BRep_Tool::Surface(TopoDS::Face(face.Current()))).IsNull())
        BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), TopoDS::Face(face.Current()), first, last)
            ->Translate(gp_Vec2d(-2 * std::numbers::pi, 0));
  ASSERT_TRUE(IsValid(disc));
  const TopoDS_Edge line = BRepBuilderAPI_MakeEdge(gp_Pnt(3, 0, 5), gp_Pnt(3, std::sqrt(91), 5));
  const IsoclineCut cut = CutAlongLines(disc, {{line, {}}});
  ASSERT_EQ(cut.Lines.size(), 1);
  TopTools_MapOfShape between;
  between.Add(cut.Lines[0].Edge);
  const JoinedPieces joined = JoinAcross(cut.Shape, between);
  EXPECT_FALSE(joined.Shape.IsSame(cut.Shape));
  EXPECT_TRUE(IsValid(joined.Shape));
  EXPECT_TRUE(IsValid(cut.Shape));
}
