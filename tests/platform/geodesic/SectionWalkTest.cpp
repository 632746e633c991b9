/*
 * Checks walks along the section of a body with a plane, by where they end and how long they are.
 * A start is the place of the body nearest to a given point; from there WalkSection follows the
 * cut in a given direction for a given length. Simple solids give ends that can be worked out by
 * hand, a plate with a hole gives free borders, and generated parts are compared with the length
 * of the section that the engine computes.
 */
#include <BRepAlgoAPI_Section.hxx>
#include <BRepGProp.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <GProp_GProps.hxx>
#include <ShapeAnalysis_FreeBounds.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_HSequenceOfShape.hxx>
#include <gp_Pln.hxx>

#include "geodesic/ZorGeodesicPath.h"
#include "search/ZorBodySearch.h"
#include "support/MachinedParts.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopBuilder.h"

namespace {

class SectionWalk : public Operators {
 protected:
  // From the place of the skin nearest to a point.
  ZorGeodesicPath Walk(const TopoDS_Shape& iShape, const ZorMathPoint& iFrom, const ZorMathDirection& iPlane,
                       const ZorMathVector& iWay, double iLength, bool iPassesBorders = false) {
    const ZorBody* const skin = ZorCreateBodyFromShape(Factory, iShape);
    // Carrier and SurfaceParam belong together: the parameter is one on the surface of that face.
    const ZorBodyPlace start = ZorFindNearestOnBody(skin, iFrom);
    return ZorGeodesicWalker(skin).WalkSection(static_cast<ZorFace*>(start.Carrier), start.SurfaceParam, iPlane, iWay, iLength,
                                               iPassesBorders);
  }
};

}  // namespace

// A quarter turn round a cylinder, a ball and the edge of a box.
TEST_F(SectionWalk, EndsWhereTheSectionDoes) {
  // A quarter of the girth 20 * pi is 5 * pi, which leads from the X axis to the Y axis.
  ExpectNear(Walk(BRepPrimAPI_MakeCylinder(10, 50).Shape(), {10, 0, 20}, {0, 0, 1}, {0, 1, 0}, 5 * M_PI).End, {0, 10, 20}, 1e-9);
  // A circle of latitude: no geodesic.
  ExpectNear(Walk(BRepPrimAPI_MakeSphere(10).Shape(), {8, 0, 6}, {0, 0, 1}, {0, 1, 0}, 4 * M_PI).End, {0, 8, 6}, 1e-9);
  // 6 mm lead to the edge at X = 10, the other 3 go down the side to Z = 7.
  ExpectNear(Walk(BRepPrimAPI_MakeBox(10, 10, 10).Shape(), {4, 5, 10}, {0, 1, 0}, {1, 0, 0}, 9).End, {10, 5, 7}, 1e-9);
  // An ellipse: half its girth leads to the other end of its long axis.
  const double half = 0.5 * 48.44224110273838;  // axes 10 and 5
  // The plane holds Z = sqrt(3) * X, so the start is hypot(5, 8.66) = 10 from the centre: the long
  // half axis. The short one is the radius 5.
  const ZorMathVector plane(std::sqrt(3) / 2, 0, -0.5);
  ExpectNear(Walk(BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, 0, -50), gp::DZ()), 5, 100).Shape(), {5, 0, 5 * std::sqrt(3)}, plane,
                  {0, 1, 0}, half)
                 .End,
             {-5, 0, -5 * std::sqrt(3)}, 1e-8);
}

TEST_F(SectionWalk, StopsAtFreeBordersUnlessItPassesThem) {
  const TopoDS_Shape plate = Cut(BRepPrimAPI_MakeBox(20, 20, 1).Shape(), MakeCylinder({10, 10, -1}, 3, 3));
  const ZorBody* const solid = ZorCreateBodyFromShape(Factory, plate);
  ZorListPtr<ZorCell> top;
  for (ZorFace* face : solid->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetLow().Z > 0.5) top.Append(face);
  ASSERT_EQ(top.Size(), 1);
  const ZorBody* const skin = ZorTopBuilder(Factory).CreateBody(top);
  const ZorBodyPlace start = ZorFindNearestOnBody(skin, {2, 10, 1});
  const ZorGeodesicWalker walker(skin);
  const auto walk = [&](bool passes) {
    return walker.WalkSection(static_cast<ZorFace*>(start.Carrier), start.SurfaceParam, {0, 1, 0}, {1, 0, 0}, 15, passes);
  };
  EXPECT_TRUE(walk(false).IsAtBorder);
  // The hole of radius 3 begins at X = 7, 5 mm after the start at X = 2.
  EXPECT_NEAR(walk(false).Length, 5, 1e-9);
  EXPECT_FALSE(walk(true).IsAtBorder);
  // The 6 mm across the hole count as well: 2 + 15 = 17.
  ExpectNear(walk(true).End, {17, 10, 1}, 1e-9);
}

// All round a part and back to the start, where the engine's section is one ring.
TEST_F(SectionWalk, RunsRoundParts) {
  int rings = 0;
  for (unsigned seed = 1; seed <= 12; seed++) {
    const TopoDS_Shape part = MakeMachinedPart(seed);
    const ZorBody* const body = ZorCreateBodyFromShape(Factory, part);
    const ZorMathBox& box = body->GetBoundingBox();
    const ZorMathPoint centre = box.GetLow() + (box.GetHigh() - box.GetLow()) * 0.47;
    for (const ZorMathDirection& plane : {ZorMathDirection(1, 0.1, 0.05), ZorMathDirection(0.1, 1, 0.07)}) {
      const ZorBodyPlace start = ZorFindNearestOnBody(body, centre + ZorMathVector(0, 0, 1000));
      // The nearest cell can also be an edge or a vertex, which gives no face to start on.
      auto* const face = dynamic_cast<ZorFace*>(start.Cell);
      if (!face) continue;
      BRepAlgoAPI_Section section(part, gp_Pln({start.Point.X, start.Point.Y, start.Point.Z}, {plane.X, plane.Y, plane.Z}));
      Handle(TopTools_HSequenceOfShape) edges = new TopTools_HSequenceOfShape, wires;
      for (TopExp_Explorer edge(section.Shape(), TopAbs_EDGE); edge.More(); edge.Next()) edges->Append(edge.Current());
      // Joins edges whose ends lie within 1e-4, whether or not they share a vertex.
      ShapeAnalysis_FreeBounds::ConnectEdgesToWires(edges, 1e-4, false, wires);
      // With several rings the total length would not be that of the ring walked.
      if (wires->Length() != 1) continue;
      GProp_GProps whole;
      BRepGProp::LinearProperties(section.Shape(), whole);
      // The product with Z is square to the normal, so the way lies in the plane. For a linear
      // shape the mass is its length.
      const ZorGeodesicPath path =
          ZorGeodesicWalker(body).WalkSection(face, start.SurfaceParam, plane, plane ^ ZorMathVector(0, 0, 1), whole.Mass());
      ExpectNear(path.End, start.Point, 1e-4);
      rings++;
    }
  }
  // Of 24 tries some are skipped; this keeps the test from passing with hardly any walk done.
  EXPECT_GE(rings, 6);
}
