#include "lean/DraftedBody.h"

#include <gtest/gtest.h>
#include <BOPAlgo_Builder.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <cmath>
#include <numbers>
#include <vector>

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

// What stands side by side below a round wall goes on in that, and becomes one face with it, but no closed one.
TEST(JoinedPieces, NoEdgeStaysWithinRoundOnes) {
  struct Piece {
    double From, To, Low;  // degrees and height
  };
  const struct {
    const char* Name;
    std::vector<Piece> Pieces;
    int Seams, Faces;
  } cases[] = {{"quarters below a half", {{0, 90, 0}, {90, 180, 0}, {0, 180, 10}}, 2, 1},
               {"halves below one that is turned", {{0, 180, 0}, {180, 360, 0}, {90, 270, 10}}, 2, 2}};
  for (const auto& [name, pieces, seams, faces] : cases) {
    BOPAlgo_Builder glue;
    for (const auto& [from, to, low] : pieces)
      glue.AddArgument(BRepBuilderAPI_MakeFace(gp_Cylinder(gp::XOY(), 5), from * M_PI / 180, to * M_PI / 180, low, low + 10));
    glue.Perform();
    const BRep_Builder make;
    TopoDS_Shell skin;
    make.MakeShell(skin);
    for (TopExp_Explorer face(glue.Shape(), TopAbs_FACE); face.More(); face.Next()) make.Add(skin, face.Current());
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    TopExp::MapShapesAndAncestors(skin, TopAbs_EDGE, TopAbs_FACE, owners);
    TopTools_MapOfShape level;
    for (int k = 1; k <= owners.Extent(); ++k)
      if (owners(k).Extent() == 2 && BRepAdaptor_Curve(TopoDS::Edge(owners.FindKey(k))).GetType() == GeomAbs_Circle)
        level.Add(owners.FindKey(k));
    ASSERT_EQ(level.Extent(), seams) << name;
    TopTools_IndexedMapOfShape joined;
    TopExp::MapShapes(JoinAcross(skin, level).Shape, TopAbs_FACE, joined);
    EXPECT_EQ(joined.Extent(), faces) << name;
  }
}
