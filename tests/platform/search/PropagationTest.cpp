/*
 * Follows edges and faces that continue one another over a body, finds the edge where two divided
 * surfaces meet, and analyses the curvature of a cylinder. The edge chain and the face propagation
 * each start from one cell and are run before their results are read. Plates, boxes and cylinders
 * are small enough for the expected chains, counts and curvatures to be worked out by hand. Apart
 * from the two boxes, each test goes through all the cells of its kind, so the result must not
 * depend on where the search starts.
 */
#include "geometry/ZorLocalAnalysis2D.h"
#include "search/ZorAutoFilletMacroEdgeUtilities.h"
#include "search/ZorBodySearch.h"
#include "search/ZorTopPropagationEdge.h"
#include "search/ZorTopPropagationFace.h"
#include "support/Operators.h"
#include "support/Solids.h"

using Propagation = Operators;

// A plate with round ends, 20 mm between their centres: the rim is two straight edges and two half circles of radius 5.
TEST_F(Propagation, FollowsTheRimOfAPlate) {
  // The box is as wide as the cylinders, so its straight sides run on smoothly into the round
  // ends.
  const TopoDS_Shape middle = MakeBox({0, -5, 0}, {20, 5, 4});
  ZorBody* const plate =
      ZorCreateBodyFromShape(Factory, Fuse(Fuse(middle, MakeCylinder({0, 0, 0}, 5, 4)), MakeCylinder({20, 0, 0}, 5, 4)));
  int rims = 0;
  for (ZorEdge* edge : plate->GetCells<ZorEdge>()) {
    const double height = edge->GetStartVertex()->GetMathPoint().Z;
    const std::unique_ptr<ZorTopPropagationEdge> chain(ZorCreatePropagationEdge(Factory, nullptr, plate, edge));
    chain->Run();
    // Only chains of convexity 1 are rims here, so edges that start another kind of chain are
    // passed over.
    if (chain->GetConvexity() != 1) continue;
    rims++;
    EXPECT_EQ(chain->GetStartVertex(), chain->GetEndVertex());
    ZorRawCollint senses;
    const ZorListPtrZorEdge edges = chain->GetEdges(&senses);
    // The edge that the chain starts from keeps its own direction.
    EXPECT_EQ(senses[edges.Locate(edge)], 1);
    double length = 0;
    for (int i = 1; i <= edges.Size(); i++) {
      length += edges[i]->GetLength();
      // Positions count from 1, and the remainder leads from the last edge back to the first: with
      // 4 edges, 4 % 4 + 1 = 1.
      const ZorEdge *const here = edges[i], *const next = edges[i % edges.Size() + 1];
      // An edge with sense 1 is left at its end and another at its start, and the next edge must
      // begin at that same vertex.
      EXPECT_EQ(senses[i] == 1 ? here->GetEndVertex() : here->GetStartVertex(),
                senses[i % edges.Size() + 1] == 1 ? next->GetStartVertex() : next->GetEndVertex());
      // One side of the chain is flat all along, the other upright.
      for (const ZorListPtrZorFace& faces : {chain->GetFirstFaces(), chain->GetSecondFaces()}) {
        // A flat face has next to no height, while the upright ones are 4 high, so 1 tells them
        // apart.
        const auto isFlat = [](const ZorFace* face) {
          const ZorMathBox& box = face->GetBoundingBox();
          return box.GetHigh().Z - box.GetLow().Z < 1;
        };
        EXPECT_EQ(isFlat(faces[i]), isFlat(faces[1]));
      }
    }
    // Two straight edges of 20 and two half circles make 40 + 10 pi, about 71.4.
    EXPECT_NEAR(length, 40 + Zor2PI * 5, 1e-6) << height;
  }
  // Each of the 4 edges of the upper and the lower rim starts a chain, which gives at least 8.
  EXPECT_GE(rims, 8);
}

TEST_F(Propagation, ReachesFaces) {
  ZorBody* const cylinder = ZorCreateBodyFromShape(Factory, MakeCylinder({0, 0, 0}, 5, 4));
  // The cylinder has 4 faces: two halves of the side and two ends. Option 1 with convexity 0 joins
  // the smooth halves, while an end stays alone. Convexity 1 also crosses the rims and reaches all
  // 4, and -1 adds nothing, as no edge is concave.
  const struct {
    int Option;
    short Convexity;
    int Round, Flat;  // faces reached from a half of the side, and from an end
  } cases[] = {{1, 0, 2, 1}, {-1, 0, 1, 1}, {0, 0, 4, 4}, {1, 1, 4, 4}, {1, -1, 2, 1}};
  for (const auto& test : cases)
    for (ZorFace* face : cylinder->GetCells<ZorFace>()) {
      ZorTopPropagationFace* const propagation = ZorCreatePropagationFace(Factory, nullptr, cylinder, face);
      ZorRawCollint options;
      options.Append(test.Option);
      // Option 1 is not passed on, so those cases check what the propagation does by default.
      if (test.Option != 1) propagation->SetOptions(options);
      propagation->SetMode(test.Convexity);
      const bool isFlat = face->GetSurface()->GetTypeCode() == ZorType::Plane;
      const ZorBody* const reached = Run(propagation);
      EXPECT_EQ(reached->GetCells(2).Size(), isFlat ? test.Flat : test.Round);
      EXPECT_TRUE(reached->Contains(face));
    }
}

// Two boxes in a row: the front of one and the top of the other have a corner in common, but no edge.
TEST_F(Propagation, FindsTheEdgeBetweenDividedSurfaces) {
  ZorBody* const body =
      ZorCreateBodyFromShape(Factory, Fuse(MakeBox({0, 0, 0}, {15, 20, 10}), MakeBox({15, 0, 0}, {30, 20, 10})));
  const ZorAutoFilletMacroEdgeUtilities utilities(nullptr, Factory, body);
  // The boxes meet at x = 15. First the places are at 16 and 13, and the edge of the left box is
  // expected, with its middle at 7.5. Shifted by 1 they are at 17 and 14, and it is the edge of
  // the right box, with its middle at 22.5.
  for (const auto& [offset, middle] : {std::pair{0.0, 7.5}, {1.0, 22.5}}) {
    const ZorBodyPlace top = ZorFindNearestOnBody(body, {16 + offset, 1, 10}),
                       front = ZorFindNearestOnBody(body, {13 + offset, 0, 9});
    // The cast gives null if the nearest cell is an edge or a vertex, which the assertion catches.
    ZorFace* const faces[] = {dynamic_cast<ZorFace*>(top.Cell), dynamic_cast<ZorFace*>(front.Cell)};
    ASSERT_TRUE(faces[0] && faces[1]);
    ZorFace* face = nullptr;
    const ZorEdge* const edge = utilities.GetMatchingEdge({top.SurfaceParam, front.SurfaceParam}, faces, 1, face);
    ASSERT_TRUE(edge);
    const ZorMathPoint place = edge->GetStartVertex()->GetMathPoint() +
                               (edge->GetEndVertex()->GetMathPoint() - edge->GetStartVertex()->GetMathPoint()) / 2;
    ExpectNear(place, {middle, 0, 10}, 1e-9);
    // The face handed back is the top beside the edge that was found.
    EXPECT_EQ(face, ZorFindNearestOnBody(body, {middle, 5, 10}).Cell);
    // The edge is convex, so a search for convexity -1 finds none.
    EXPECT_EQ(utilities.GetMatchingEdge({top.SurfaceParam, front.SurfaceParam}, faces, -1, face), nullptr);
  }
}

TEST_F(Propagation, CurvaturesOfACylinder) {
  const ZorBody* const cylinder = ZorCreateBodyFromShape(Factory, MakeCylinder({0, 0, 0}, 5, 4));
  for (const ZorFace* face : cylinder->GetCells<ZorFace>()) {
    if (face->GetSurface()->GetTypeCode() == ZorType::Plane) continue;
    const ZorLocalAnalysis2D analysis(face->GetSurface(), face->GetInsideParam());
    ZorMathDirection normal;
    face->GetSurface()->GetNormal(face->GetInsideParam(), normal);
    const ZorMathPoint point = face->GetSurface()->EvalPoint(face->GetInsideParam());
    // A radius of 5 bends by 1 / 5 = 0.2. The sign is negative where the normal points away from
    // the axis.
    const double bend = normal * ZorMathVector(point.X, point.Y, 0) > 0 ? -0.2 : 0.2;
    double low = 0, high = 0;
    ASSERT_TRUE(analysis.GetCurvatures(low, high));
    // Along the axis the curvature is 0, so it is the higher value if the bend is negative and the
    // lower one if it is positive.
    EXPECT_NEAR(low, std::min(0.0, bend), 1e-12);
    EXPECT_NEAR(high, std::max(0.0, bend), 1e-12);
    // Euler: the square of the cosine to the direction round the axis.
    ZorMathVector2D direction;
    // The direction has 3 along the axis and 4 round it, so its length is 5 and the square of the
    // cosine 16 / 25. The curvature is then 0.128 in size.
    const ZorMathVector slanted = ZorMathVector(0, 0, 1) * 3 + (ZorMathVector(0, 0, 1) ^ normal) * 4;
    // The part along the normal must drop out of the projection without changing the direction.
    ASSERT_TRUE(analysis.ProjectVector(slanted + normal, direction));
    EXPECT_NEAR(analysis.GetCurvatureAlongDirection(direction), bend * 16 / 25, 1e-12);
    // The normal alone has no part in the tangent plane, so there is no direction to give.
    EXPECT_FALSE(analysis.ProjectVector(normal, direction));
  }
}
