/*
 * Finds the triangle of a tessellated box that lies nearest to a point, once on the mesh given at
 * creation and once on a mesh and iterator given with the call.
 */
#include "Fixture.h"
#include "ZorDistancePolyPointMeshDistance.h"
#include "mesh/ZorTessPolyMeshTessellator.h"

TEST_F(Distance, FindsTheTriangleNextToAPoint) {
  const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  const ZorTessSettings settings(0.1F, 1e30F, 0.5F);
  ASSERT_EQ(ZorTessPolyMeshTessellator::Compute(BodyOf(MakeBox({0, 0, 0}, {10, 10, 10})), settings, 6, mesh, nullptr), 0);
  EXPECT_FALSE(ZorDistancePolyPointMeshDistance::New(nullptr, nullptr));
  const std::unique_ptr<ZorDistancePolyPointMeshDistance> distance(ZorDistancePolyPointMeshDistance::New(mesh, nullptr));
  ASSERT_TRUE(distance);
  ZorIPolyMeshTriangleIterator triangles(mesh);
  // The point stands 2 above the inside of the top face at z = 10, so the square distance is 4 and
  // the triangle's three corners have z = 10.
  const ZorMathPoint point(4, 3, 12);
  for (const bool isPrepared : {true, false}) {
    EXPECT_EQ(isPrepared ? distance->Compute(0, 0, point) : distance->ComputeOnMesh(0, 0, point, mesh, &triangles), S_OK);
    EXPECT_NEAR(distance->GetResult().SquareDistance, 4, 1e-12);
    for (const int vertex : mesh->GetTriangle(distance->GetTriangle()).Vertex) EXPECT_NEAR(mesh->GetPoint(vertex).Z, 10, 1e-12);
  }
}
