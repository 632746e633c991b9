/*
 * Tests the place that a face names as its inside, its exact limits in surface parameters, and
 * faces built by hand on planes, cylinders and spheres. The engine's own classifier judges whether
 * a place is inside, and border points taken in small steps judge the limits. Outlines are chosen
 * to be hard: thin slivers, a comb and a ring of tiny width. Hand-built faces go from vertices
 * over edges and a wire to the face, in that order.
 */
#include <gtest/gtest.h>
#include <BRepClass_FaceClassifier.hxx>
#include <TopoDS.hxx>

#include <cmath>

#include "engine/ZorEngineBridge.h"
#include "support/Bodies.h"
#include "support/Models.h"
#include "support/Solids.h"
#include "system/ZorError.h"
#include "topology/ZorTopTools.h"

namespace {

class Faces : public testing::Test {
 protected:
  // Puts the corners at z = 0 and lets the polygon helper join them. The list of edges is only
  // there because the helper fills one.
  ZorFace* MakeOutline(const std::vector<ZorMathPoint2D>& iCorners) {
    std::vector<ZorVertex*> corners;
    for (const ZorMathPoint2D& corner : iCorners) corners.push_back(Builder.CreateVertex(ZorMathPoint(corner.X, corner.Y, 0)));
    std::vector<ZorEdge*> edges;
    return MakePolygon(Factory.get(), corners, edges);
  }
  // By the engine, which knows nothing of our search.
  static bool IsInside(ZorFace* iFace, const ZorSurParam& iParam, double iTolerance) {
    // The engine converts whole bodies, so the face is wrapped in a temporary one and then dug out
    // of the resulting shape by following first children.
    const ZorBody* body = ZorTopBuilder(iFace->GetFactory()).CreateBody(iFace);
    const TopoDS_Shape shape = ZorGetShapeOfBody(body);
    TopoDS_Shape face = shape;
    while (face.ShapeType() != TopAbs_FACE) face = TopoDS_Iterator(face).Value();
    // Our parameters include the scale of the surface, which has to be divided out before the
    // engine can use them.
    const gp_Pnt2d place(iParam.U / iFace->GetSurface()->GetScaleU(), iParam.V / iFace->GetSurface()->GetScaleV());
    // A place within the tolerance of the border counts as on it, not as in it. The tolerance thus
    // acts as the clearance that the place must have.
    const bool isInside = BRepClass_FaceClassifier(TopoDS::Face(face), place, iTolerance).State() == TopAbs_IN;
    // Otherwise each call would leave another body in the factory.
    iFace->GetFactory()->Remove(const_cast<ZorBody*>(body), 0);
    return isInside;
  }

  const TestFactory Factory = MakeFactory();
  ZorTopBuilder Builder{Factory.get()};
};

TEST_F(Faces, PlaceInsideAnyOutline) {
  // The base strip is 0.5 high and 41 long. The loop adds 21 teeth from right to left, each 0.1
  // wide and 9.5 high, and the outline closes from (0.9, 0.5) to the origin.
  std::vector<ZorMathPoint2D> comb{{0, 0}, {41, 0}};
  for (int tooth = 20; tooth >= 0; tooth--) {
    comb.push_back({2.0 * tooth + 1, 0.5});
    comb.push_back({2.0 * tooth + 1, 10});
    comb.push_back({2.0 * tooth + 0.9, 10});
    comb.push_back({2.0 * tooth + 0.9, 0.5});
  }
  // The clearances lie well below what the shapes allow. The square could give 5 and is asked for
  // 1.5, and the needle is about 0.0014 wide and is asked for 0.0001.
  const struct {
    const char* Name;
    std::vector<ZorMathPoint2D> Corners;
    double Clearance;  // that it must have
  } cases[] = {{"square", {{0, 0}, {10, 0}, {10, 10}, {0, 10}}, 1.5},
               {"corner", {{0, 0}, {10, 0}, {10, 1}, {1, 1}, {1, 10}, {0, 10}}, 0.05},
               {"sliver", {{0, 0}, {1000, 700}, {1000, 700.01}}, 1e-4},
               {"needle across", {{0, 0}, {500, 500}, {499.999, 500.001}, {-0.001, 0.001}}, 1e-4},
               {"comb", comb, 0.01}};
  for (const auto& test : cases) {
    ZorFace* face = MakeOutline(test.Corners);
    EXPECT_TRUE(IsInside(face, face->GetInsideParam(), test.Clearance)) << test.Name;
  }
}

// A ring so thin that chords of its circles cross.
TEST_F(Faces, PlaceInsideAThinRing) {
  const ZorTemporary<ZorPlane> plane(Factory->CreatePlane(ZorMathPlane(ZorMathPoint(), ZorMathVector(0, 0, 1))));
  ZorListPtr<ZorDomain> loops;
  const double radii[] = {50, 49.9999};
  for (const int ring : {0, 1}) {
    // The inner circle gets a turned y axis, so it runs clockwise and bounds a hole. Both frames
    // share the x axis, so the angles 0 and pi still fall on the two vertices below.
    const ZorMathPlane frame(ZorMathPoint(), ZorMathVector(1, 0, 0), ZorMathVector(0, ring ? -1 : 1, 0));
    const ZorTemporary<ZorCircle> circle(Factory->CreateCircle(frame, radii[ring]));
    ZorEdgeCurve* curve = ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory.get())->CreateSimCurve(circle.get());
    ZorVertex* ends[] = {Builder.CreateVertex(ZorMathPoint(radii[ring], 0, 0)),
                         Builder.CreateVertex(ZorMathPoint(-radii[ring], 0, 0))};
    std::vector<ZorCellUse> halves;
    // The first half goes from angle 0 to pi, the second from pi to 2 pi and back to the first
    // vertex, so the two edges close the ring.
    for (const int half : {0, 1})
      halves.push_back({Builder.CreateEdge(curve, 1, ends[half], curve->CreateParam(half * ZorPI), ends[1 - half],
                                           curve->CreateParam((half + 1) * ZorPI)),
                        1, nullptr});
    loops.Append(Builder.CreateWire(halves));
  }
  ZorFace* face = Builder.CreateFace(plane.get(), 1, loops);
  // The ring is centred on the origin, so the distance from there tells whether the place lies
  // between the two circles, a gap of only 0.0001.
  const double radius = (face->GetSurface()->EvalPoint(face->GetInsideParam()) - ZorMathPoint()).Norm();
  EXPECT_GT(radius, 49.9999);
  EXPECT_LT(radius, 50);
  // The outer loop reports 1 and the hole -1.
  EXPECT_EQ(face->GetOwnDomains()[1]->GetLocation(), 1);
  EXPECT_EQ(face->GetOwnDomains()[2]->GetLocation(), -1);

  ZorSurLimits limits;
  ZorTopTools::Get2DExactBoundingBox(face, limits);
  // With the lower limits negated, all four extents should equal the outer radius.
  for (const double extent : {-limits.GetLow().U, -limits.GetLow().V, limits.GetHigh().U, limits.GetHigh().V})
    EXPECT_NEAR(extent, 50, 1e-6);
}

// Against the border itself, followed in small steps.
TEST_F(Faces, LimitsEncloseTheBorderExactly) {
  for (const PartModel& model : PartModels()) {
    const TopoDS_Shape part = ReadPart(model.Name);
    if (part.IsNull()) GTEST_SKIP() << "no " << model.Name;
    double worst = 0;
    const ZorBody* body = ZorCreateBodyFromShape(Factory.get(), part);
    for (const ZorFace* face : body->GetCells<ZorFace>()) {
      ZorSurLimits walked;
      for (const ZorEdge* edge : ZorTopTools::GetAllEdges(face)) {
        const ZorPCurve* curve = edge->GetPCurve(face);
        // Gives 2001 places per edge, both ends included. The parameter belongs to the edge's own
        // curve and must be converted before the curve on this face can take it.
        for (int step = 0; step <= 2000; step++) {
          ZorCrvParam param;
          param.SetParam(step / 2000.0, edge->GetLimits());
          walked.AddInside(curve->EvalSurParam(edge->GetEdgeCurve()->Convert(param, curve)));
        }
      }
      ZorSurLimits limits;
      ZorTopTools::Get2DExactBoundingBox(face, limits);
      // Checks one direction: no border point may lie outside the limits. The value gathered below
      // checks the other, that the limits are not wider than needed.
      EXPECT_TRUE(limits.IsContaining(walked, 1e-9));
      // In millimetres.
      ZorSurEvalLocal local;
      // The lengths of the first derivatives in the middle of the face turn differences in
      // parameters into distances in space.
      face->GetSurface()->Eval(limits.GetParam(0.5, 0.5), ZorSurEvalCommand::First, local);
      const ZorSurParam low = limits.GetLow(), high = limits.GetHigh(), nearLow = walked.GetLow(), nearHigh = walked.GetHigh();
      worst = std::max({worst, std::max(nearLow.U - low.U, high.U - nearHigh.U) * local.U.Norm(),
                        std::max(nearLow.V - low.V, high.V - nearHigh.V) * local.V.Norm()});
    }
    EXPECT_LT(worst, 1e-4) << model.Name;
    const ZorMathBox& box = body->GetBoundingBox();
    EXPECT_LE(box.GetLow().DistanceTo(ZorMathPoint(model.Low[0], model.Low[1], model.Low[2])), 0.01) << model.Name;
    EXPECT_LE(box.GetHigh().DistanceTo(ZorMathPoint(model.High[0], model.High[1], model.High[2])), 0.01) << model.Name;
  }
}

TEST_F(Faces, PlaceInsideEveryFaceOfSolids) {
  std::vector<std::pair<std::string, TopoDS_Shape>> shapes;
  for (const SolidModel& model : ClosedFaceModels()) shapes.emplace_back(model.Name, model.Shape);
  for (unsigned seed = 1; seed <= 12; seed++) shapes.emplace_back("random " + std::to_string(seed), MakeRandomSolid(seed));
  // A model that cannot be read is left out here, and the remaining shapes are still tested.
  for (const PartModel& model : PartModels())
    if (const TopoDS_Shape part = ReadPart(model.Name); !part.IsNull()) shapes.emplace_back(model.Name, part);
  for (const auto& [name, shape] : shapes) {
    const ZorBody* body = ZorCreateBodyFromShape(Factory.get(), shape);
    int number = 0;
    for (ZorFace* face : body->GetCells<ZorFace>())
      EXPECT_TRUE(IsInside(face, face->GetInsideParam(), 1e-9)) << name << ", face " << ++number;
  }
}

// Two half faces on one surface, whose common edges need a curve on either side of the seam. All curves are made here.
TEST_F(Faces, RoundFacesBuiltByHand) {
  constexpr double radius = 5, height = 8;
  const TestFactory& factory = Factory;
  // Serves only as the source of a cylindrical surface, on which the faces below are built anew.
  const ZorBody* tool = ZorCreateBodyFromShape(factory.get(), MakeCylinder({0, 0, 0}, radius, height));
  ZorSurface* round = nullptr;
  for (const ZorFace* face : tool->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() == ZorType::Cylinder) round = face->GetSurface();
  ASSERT_TRUE(round);

  // At x = radius and x = -radius, below and above.
  ZorVertex* corners[2][2];
  ZorEdge *upright[2], *arcs[2][2];
  for (const int level : {0, 1})
    for (const int side : {0, 1})
      corners[level][side] = Builder.CreateVertex(ZorMathPoint(side ? -radius : radius, 0, level * height));
  // Both half faces use these two lines, once in each sense.
  for (const int side : {0, 1}) upright[side] = MakeEdge(factory.get(), corners[0][side], corners[1][side]);
  for (const int level : {0, 1}) {
    const ZorMathPlane frame(ZorMathPoint(0, 0, level * height), ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0));
    const ZorTemporary<ZorCircle> circle(factory->CreateCircle(frame, radius));
    ZorEdgeCurve* curve = ZorGeoFactoryProtected::GetFactoryProtectedInterface(factory.get())->CreateSimCurve(circle.get());
    // Half 0 runs from x = radius over positive y to the other side, half 1 returns over negative
    // y. Each arc therefore starts at the corner with its own number.
    for (const int half : {0, 1})
      arcs[level][half] = Builder.CreateEdge(curve, 1, corners[level][half], curve->CreateParam(half * ZorPI),
                                             corners[level][1 - half], curve->CreateParam((half + 1) * ZorPI));
  }
  // Whichever edge comes first.
  for (const int start : {0, 1, 2, 3}) {
    ZorListPtr<ZorCell> halves;
    for (const int half : {0, 1}) {
      // Along the lower arc, up at its far end, back along the upper arc and down at the near end.
      // For half 0 that means up at upright[1] and down at upright[0], and for half 1 the reverse.
      std::vector<ZorCellUse> loop{{arcs[0][half], 1, nullptr},
                                   {upright[1 - half], 1, nullptr},
                                   {arcs[1][half], -1, nullptr},
                                   {upright[half], -1, nullptr}};
      // Moves the starting edge and keeps the cyclic order, so the four rounds describe the same
      // border.
      std::rotate(loop.begin(), loop.begin() + start, loop.end());
      ZorFace* face = Builder.CreateFace(round, 1, ZorListPtr<ZorDomain>(Builder.CreateWire(loop)));
      halves.Append(face);
      EXPECT_NEAR(face->GetArea(), ZorPI * radius * height, 1e-6) << "from edge " << start;
      const ZorSurLimits limits = *face->GetLimits();
      // U is measured as a length along the circle: half a turn at radius 5 is 5 pi, not pi.
      EXPECT_NEAR(limits.GetHigh().U - limits.GetLow().U, ZorPI * radius, 1e-9);
      const ZorMathPoint inside = face->GetSurface()->EvalPoint(face->GetInsideParam());
      // Half 0 must lie at positive y and half 1 at negative y. Equal area and limits alone would
      // not show a mix-up of the two.
      EXPECT_GT(inside.Y * (half ? -1 : 1), 0);
    }
  }
}

// From one pole over the meridian of x to the other one and back over the opposite meridian. The face lies left of that, seen
// with its own normal, so a turned normal gives the other half.
TEST_F(Faces, HalfSpheresBuiltByHand) {
  constexpr double radius = 5;
  const ZorBody* tool = ZorCreateBodyFromShape(Factory.get(), MakeSphere({0, 0, 0}, radius));
  ZorSurface* sphere = tool->GetCells<ZorFace>()[1]->GetSurface();
  // With -z as the first axis and x as the second, angle 0 is the lower pole, pi / 2 is (5, 0, 0),
  // pi is the upper pole and 3 pi / 2 is (-5, 0, 0).
  const ZorTemporary<ZorCircle> circle(
      Factory->CreateCircle(ZorMathPlane(ZorMathPoint(), ZorMathVector(0, 0, -1), ZorMathVector(1, 0, 0)), radius));
  ZorEdgeCurve* curve = ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory.get())->CreateSimCurve(circle.get());
  ZorVertex* poles[] = {Builder.CreateVertex(ZorMathPoint(0, 0, -radius)), Builder.CreateVertex(ZorMathPoint(0, 0, radius))};
  std::vector<ZorCellUse> loop;
  for (const int half : {0, 1})
    loop.push_back({Builder.CreateEdge(curve, 1, poles[half], curve->CreateParam(half * ZorPI), poles[1 - half],
                                       curve->CreateParam((half + 1) * ZorPI)),
                    1, nullptr});
  // The same loop of edges is used for both faces, so only the normal decides between them. Going
  // up at (5, 0, 0), left as seen from outside is negative y, which the outward normal must give.
  // The turned one must give positive y.
  for (const short normal : {1, -1}) {
    ZorFace* face = Builder.CreateFace(sphere, normal, ZorListPtr<ZorDomain>(Builder.CreateWire(loop)));
    const ZorMathPoint inside = sphere->EvalPoint(face->GetInsideParam());
    EXPECT_NEAR(inside.DistanceTo(ZorMathPoint()), radius, 1e-9);
    EXPECT_LT(inside.Y * normal, 0);
    // Half of 4 pi r squared, about 157.08 for radius 5.
    EXPECT_NEAR(face->GetArea(), 2 * ZorPI * radius * radius, 1e-4);
  }
}

TEST_F(Faces, EdgeMustLieOnTheSurface) {
  // The line starts on the plane z = 0 and ends 5 above it. One end on the surface is not enough,
  // and the face must be refused with an exception.
  ZorVertex *low = Builder.CreateVertex(ZorMathPoint(0, 0, 0)), *high = Builder.CreateVertex(ZorMathPoint(10, 0, 5));
  const ZorCellUse loop[] = {{MakeEdge(Factory.get(), low, high), 1, nullptr}};
  const ZorTemporary<ZorPlane> plane(Factory->CreatePlane(ZorMathPlane(ZorMathPoint(), ZorMathVector(0, 0, 1))));
  EXPECT_THROW(Builder.CreateFace(plane.get(), 1, ZorListPtr<ZorDomain>(Builder.CreateWire(loop))), ZorXHContext);
}

}  // namespace
