#include "cut/ZorKeptCells.h"

#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeSolid.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GC_MakeArcOfCircle.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Plane.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <gp_Circ.hxx>

#include "lean/Isocline.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

class KeptCells : public Operators {
 protected:
  // How many faces of the origin come back. The volume may change within a tolerance.
  int CountKept(const TopoDS_Shape& iShape, ZorBody* iOrigin, double iTolerance = 1e-6) {
    ZorTopData topData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
    const ZorBody* const result = ZorBringBackCells(&topData, ZorCreateBodyFromShape(Factory, iShape), iOrigin);
    if (!result) return 0;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(result)), VolumeOf(iShape), iTolerance);
    int kept = 0;
    for (const ZorFace* const face : iOrigin->GetCells<ZorFace>()) kept += result->Contains(face) != 0;
    return kept;
  }
};

// Corners beyond a place along x go there, and are wide enough for edges that end where they were.
void PutBack(const TopoDS_Shape& ioShape, double iPlace, double iWay) {
  for (TopExp_Explorer each(ioShape, TopAbs_VERTEX); each.More(); each.Next())
    if (gp_Pnt place = BRep_Tool::Pnt(TopoDS::Vertex(each.Current())); place.X() > iPlace) {
      place.SetX(iPlace);
      BRep_Builder().UpdateVertex(TopoDS::Vertex(each.Current()), place, 2 * iWay);
    }
}

// Lines where they lean by 5 degrees cut the round faces, and so the borders of the flat ones.
TEST_F(KeptCells, PiecesOfUntouchedCellsAreJoined) {
  const gp_Ax2 lying(gp_Pnt(10, 0, 10), gp::DX());
  const TopoDS_Shape cylinder = BRepPrimAPI_MakeCylinder(lying, 3, 20), block = MakeBox({0, -10, 0}, {20, 10, 20});
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
  } cases[] = {{"cylinder", cylinder}, {"hole", Cut(block, cylinder)}, {"boss", Fuse(block, cylinder)}};
  for (const auto& one : cases) {
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, one.Solid);  // with halves of round faces
    const TopoDS_Shape shape = ZorGetShapeOfBody(solid);
    std::vector<TopoDS_Face> faces;
    for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) faces.push_back(TopoDS::Face(face.Current()));
    const TopoDS_Shape pieces = CutAtIsoclines(shape, faces, gp_Vec(0, 0, 1), 5 * M_PI / 180).Shape;
    const TopoDS_Shape renewed = BRepBuilderAPI_Copy(pieces, false, false);
    ASSERT_GT(ZorCreateBodyFromShape(Factory, renewed)->GetCells<ZorFace>().Size(), std::ssize(faces));
    EXPECT_EQ(CountKept(pieces, solid), std::ssize(faces)) << one.Name;
    EXPECT_EQ(CountKept(renewed, solid), std::ssize(faces)) << one.Name;
    // With a corner off, three faces of the block have another border.
    if (one.Solid.IsSame(cylinder)) continue;
    EXPECT_EQ(CountKept(Cut(renewed, MakeBox({-1, -11, -1}, {1, -9, 1})), solid), std::ssize(faces) - 3) << one.Name;
  }
}

// Each side of the line between two halves has its own curve on their surface. The solid's own line may know one of them already.
TEST_F(KeptCells, LinesBetweenHalvesServeBoth) {
  const auto make = [this] { return ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeCylinder(3, 20)); };
  ZorBody* const solid = make();
  const TopoDS_Shape twin = ZorGetShapeOfBody(make());
  TopTools_IndexedMapOfShape edges, twinEdges;
  TopExp::MapShapes(ZorGetShapeOfBody(solid), TopAbs_EDGE, edges);
  TopExp::MapShapes(twin, TopAbs_EDGE, twinEdges);
  int lines = 0;
  for (TopExp_Explorer face(twin, TopAbs_FACE); face.More(); face.Next())
    for (int k = 1; k <= twinEdges.Extent(); k++) {
      const TopoDS_Edge edge = TopoDS::Edge(twinEdges(k).Oriented(TopAbs_FORWARD));
      const Handle(Geom_Surface) surface = BRep_Tool::Surface(TopoDS::Face(face.Current()));
      if (!BRep_Tool::IsClosed(edge, surface, {})) continue;
      double low = 0, high = 0;
      const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, surface, {}, low, high);
      BRep_Builder().UpdateEdge(TopoDS::Edge(edges(k)), curve, surface, {}, 1e-7);
      lines++;
    }
  ASSERT_GT(lines, 0);
  EXPECT_EQ(CountKept(Cut(twin, MakeBox({-1, -4, 8}, {1, 4, 12})), solid), 2);  // the flat ones
}

// Splines go round with another speed than circles do.
TEST_F(KeptCells, FlatFacesStayWithinRoundOnesThatAreSplinesNow) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeCylinder(3, 20));
  const TopoDS_Shape spline = BRepBuilderAPI_NurbsConvert(ZorGetShapeOfBody(solid), true);
  EXPECT_EQ(CountKept(Cut(spline, MakeBox({-1, -4, 8}, {1, 4, 12})), solid), 2);
}

// Within the same border it misses the elementary surface that has taken its place by more than its tolerance, also where that
// border is in pieces.
TEST_F(KeptCells, SplinesComeBackWhereTheirSurfacesHaveBeenReplaced) {
  constexpr double side = 10, bulge = 5e-4;
  TColgp_Array2OfPnt poles(1, 3, 1, 3);
  for (int i = 1; i <= 3; i++)
    for (int j = 1; j <= 3; j++)
      poles(i, j) = {(i - 1) * side / 2, (j - 1) * side / 2, side + (i == 2 && j == 2 ? 4 * bulge : 0)};
  BRepBuilderAPI_Sewing sewing;
  sewing.Add(BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), 1e-7).Face());
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {side, side, side});
  for (TopExp_Explorer face(box, TopAbs_FACE); face.More(); face.Next()) {
    const auto inside = FindPointInside(TopoDS::Face(face.Current()));
    if (inside && inside->Point.Z() < side - 1e-6) sewing.Add(face.Current());
  }
  sewing.Perform();
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeSolid(TopoDS::Shell(sewing.SewedShape())).Solid());
  EXPECT_EQ(CountKept(BRepBuilderAPI_Copy(box), solid, bulge * side * side), 6);
  BRepBuilderAPI_MakePolygon foot;
  for (const gp_Pnt& corner :
       {gp_Pnt(0, 0, 0), gp_Pnt(side / 2, 0, 0), gp_Pnt(side, 0, 0), gp_Pnt(side, side, 0), gp_Pnt(0, side, 0)})
    foot.Add(corner);
  foot.Close();
  const TopoDS_Shape inPieces = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(foot.Wire()), gp_Vec(0, 0, side)).Shape();
  EXPECT_EQ(CountKept(inPieces, solid, bulge * side * side), 6);
}

// Two holes that run into each other leave flat faces that only two arcs bound.
TEST_F(KeptCells, FlatFacesWithinTwoArcsComeBack) {
  const auto makeArc = [](double iMiddle, double iFrom) {
    return BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2({0, iMiddle, 0}, gp::DZ()), 2), gp_Pnt(iFrom, 0, 0), gp_Pnt(-iFrom, 0, 0));
  };
  const double waist = std::sqrt(3);
  BRepBuilderAPI_MakeWire foot(makeArc(1, waist), makeArc(-1, -waist));
  ZorBody* const solid =
      ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(foot.Wire()), gp_Vec(0, 0, 5)).Shape());
  EXPECT_EQ(CountKept(BRepBuilderAPI_Copy(ZorGetShapeOfBody(solid)), solid), 4);
}

// Their tolerance may just cover how far the plane beside them lies off.
TEST_F(KeptCells, EdgesStayBesideTheirOwnPlane) {
  constexpr double gap = 1e-6;
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 10, 10}));
  const TopoDS_Shape shape = ZorGetShapeOfBody(solid);
  for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next())
    if (const auto place = FindPointInside(TopoDS::Face(face.Current())); place && place->Outwards.Z() > 0.5) {
      BRep_Builder().UpdateFace(TopoDS::Face(face.Current()), new Geom_Plane({0, 0, 10 + gap}, gp::DZ()), {}, 1e-7);
      for (TopExp_Explorer edge(face.Current(), TopAbs_EDGE); edge.More(); edge.Next())
        BRep_Builder().UpdateEdge(TopoDS::Edge(edge.Current()), gap * 1.000001);
    }
  EXPECT_EQ(CountKept(BRepBuilderAPI_Copy(Cut(shape, MakeBox({4, 4, 5}, {6, 6, 20}))), solid, 1e-3), 5);
}

// The ground has been renewed a hair's breadth below the old one, and goes on beside it.
TEST_F(KeptCells, EdgesStayBesideAPlaneThatMissesThem) {
  constexpr double gap = 5e-7, rough = 1e-6;
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 10, 10}));
  const TopoDS_Shape grown = Fuse(MakeBox({0, 0, -gap}, {10, 10, 10}), MakeBox({10, 0, -gap}, {20, 10, 5}));
  for (const TopoDS_Shape& shape : {ZorGetShapeOfBody(solid), grown})
    for (TopExp_Explorer vertex(shape, TopAbs_VERTEX); vertex.More(); vertex.Next())
      BRep_Builder().UpdateVertex(TopoDS::Vertex(vertex.Current()), rough);
  for (TopExp_Explorer edge(grown, TopAbs_EDGE); edge.More(); edge.Next())
    BRep_Builder().UpdateEdge(TopoDS::Edge(edge.Current()), rough);
  EXPECT_EQ(CountKept(grown, solid), 1);  // the top
}

// A round wall may miss its rims a little more than they allow, as when a spline has become the cylinder that it stands for.
TEST_F(KeptCells, EdgesStayBesideARoundFaceThatMissesThemByAHair) {
  constexpr double rough = 1e-4;
  const struct {
    double Miss;
    int Kept;
  } cases[] = {{0.5 * rough, 4}, {1.08 * rough, 4}, {1.5 * rough, 0}};
  for (const auto& one : cases) {
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeCylinder(3, 20, M_PI / 2));
    const TopoDS_Shape before = ZorGetShapeOfBody(solid), after = BRepPrimAPI_MakeCylinder(3 + one.Miss, 20, M_PI / 2);
    for (const TopoDS_Shape& shape : {before, after}) {
      for (TopExp_Explorer vertex(shape, TopAbs_VERTEX); vertex.More(); vertex.Next())
        BRep_Builder().UpdateVertex(TopoDS::Vertex(vertex.Current()), 2 * rough);
      for (TopExp_Explorer edge(shape, TopAbs_EDGE); edge.More(); edge.Next())
        BRep_Builder().UpdateEdge(TopoDS::Edge(edge.Current()), shape.IsSame(before) ? rough : 2 * rough);
    }
    EXPECT_EQ(CountKept(Cut(after, MakeBox({2, 2, 8}, {4, 4, 12})), solid, 0.1), one.Kept) << one.Miss;
  }
}

// Their corner covers what they miss it by; the solid's own one, in the same place, is narrower.
TEST_F(KeptCells, CornersStayWhereEdgesEndBesideThem) {
  constexpr double beside = 1.5e-7;
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {20, 10, 10}));
  BRepBuilderAPI_MakePolygon foot(gp_Pnt(0, 0, 0), gp_Pnt(20, 0, 0), gp_Pnt(20 + beside, 10, 0), gp_Pnt(0, 10, 0), true);
  const TopoDS_Shape shape = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(foot.Wire()), gp_Vec(0, 0, 10)).Shape();
  PutBack(shape, 20, beside);
  CountKept(shape, solid, 1e-4);
}

// A hole reaches beyond the old border of its face, which lies within its tolerance of the new one.
TEST_F(KeptCells, BordersStayWhereOldOnesWouldCrossAHole) {
  constexpr double wide = 0.3, off = 0.2;
  const TopoDS_Shape old = MakeBox({0, off, 0}, {30, 20, 10});
  for (TopExp_Explorer edge(old, TopAbs_EDGE); edge.More(); edge.Next()) {
    BRep_Builder().UpdateEdge(TopoDS::Edge(edge.Current()), wide);
    for (TopExp_Explorer end(edge.Current(), TopAbs_VERTEX); end.More(); end.Next())
      BRep_Builder().UpdateVertex(TopoDS::Vertex(end.Current()), wide);
  }
  const TopoDS_Shape plate = MakeBox({0, 0, 0}, {30, 20, 10});
  CountKept(Cut(plate, MakeCylinder({15, 5 + off / 2, -1}, 5, 12)), ZorCreateBodyFromShape(Factory, old), 100);
}

// Beside such a corner a round wall isn't sound, until the corner stays. Its other edge comes back all the same.
TEST_F(KeptCells, RoundWallsGoBackBesideCornersThatStay) {
  constexpr double beside = 1.5e-7;
  const auto make = [](double iBeside) {
    const gp_Pnt corners[] = {{0, 0, 0}, {20, 0, 0}, {20 + iBeside, 10, 0}, {0, 10, 0}};
    BRepBuilderAPI_MakeWire foot(BRepBuilderAPI_MakeEdge(GC_MakeArcOfCircle(corners[1], gp_Pnt(22, 5, 0), corners[2]).Value()));
    for (const int k : {2, 3, 0}) foot.Add(BRepBuilderAPI_MakeEdge(corners[k], corners[(k + 1) % 4]));
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(foot.Wire()), gp_Vec(0, 0, 10)).Shape();
  };
  const TopoDS_Shape shape = make(beside);
  PutBack(shape, 20, beside);
  EXPECT_EQ(CountKept(shape, ZorCreateBodyFromShape(Factory, make(0)), 1e-4), 2);
}

// A cone cut beside its axis ends in hyperbolas that look straight. The engine draws them but roughly on other planes than their
// own.
TEST_F(KeptCells, FlatWallsGetNoHyperbolas) {
  constexpr double beside = 2e-4;
  const TopoDS_Shape cone = BRepPrimAPI_MakeCone(gp_Ax2(gp_Pnt(), gp::DX()), 0, 4, 4);
  ZorBody* const solid =
      ZorCreateBodyFromShape(Factory, Cut(Cut(cone, MakeBox({0, -9, beside}, {9, 9, 9})), MakeBox({0, -9, -9}, {1, 9, 9})));
  BRepBuilderAPI_MakePolygon top(gp_Pnt(1, -1, beside), gp_Pnt(1, 1, beside), gp_Pnt(4, 4, beside), gp_Pnt(4, -4, beside), true);
  EXPECT_EQ(CountKept(BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(top.Wire()), gp_Vec(0, 0, -3)), solid), 0);
}

}  // namespace
