// Meshes solids and asks their triangles, against what one would do without this library: the engine's own mesher, and trying
// every triangle. Takes STEP files; without any, a plate with holes.

#include <BRepBuilderAPI_Copy.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRep_Tool.hxx>
#include <IMeshTools_Parameters.hxx>
#include <Poly_Triangulation.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <random>
#include <string>

#include "Support.h"
#include "engine/ZorEngineBridge.h"
#include "mesh/ZorPolyMeshTree.h"
#include "mesh/ZorTessPolyMeshTessellator.h"

namespace {

// Meshes a solid at three sags with the library's tessellator and with the engine's mesher, then
// times questions to the mesh. Compare builds a tree over the mesh as the last sag leaves it and
// sends rays and points through it. The same questions are put to every triangle in turn, but for
// far fewer rays and points, so the times are compared for each question.
int MeshByEngine(const TopoDS_Shape& iShape, double iSag) {
  // The mesher stores its triangles in the faces of the shape. A copy without them lets each timed
  // run start from nothing and leaves iShape as it was.
  const TopoDS_Shape copy = BRepBuilderAPI_Copy(iShape, false, false).Shape();
  IMeshTools_Parameters parameters;
  parameters.Deflection = iSag;
  parameters.Angle = ZorPIBY4;
  parameters.InParallel = true;
  const BRepMesh_IncrementalMesh mesher(copy, parameters);
  int triangles = 0;
  for (TopExp_Explorer face(copy, TopAbs_FACE); face.More(); face.Next()) {
    TopLoc_Location location;
    const auto mesh = BRep_Tool::Triangulation(TopoDS::Face(face.Current()), location);
    // A face that could not be meshed has no triangulation and adds nothing to the count.
    if (!mesh.IsNull()) triangles += mesh->NbTriangles();
  }
  return triangles;
}

void Compare(const std::string& iName, const TopoDS_Shape& iShape) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  const ZorBody* const body = ZorCreateBodyFromShape(factory, iShape);
  const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  ZorTessPolyMeshVertexAttributeLayer layer;
  std::printf("%s\n", iName.c_str());
  for (const double sag : {0.5, 0.05, 0.005}) {
    // Sag and angle are the same as those given to the engine, so that the two meshes can be
    // compared.
    const ZorTessSettings settings(static_cast<float>(sag), 1e30f, static_cast<float>(ZorPIBY4));
    int engineTriangles = 0, diagnostic = 0;
    const double ours = TimeOf(5, [&] { diagnostic = ZorTessPolyMeshTessellator::Compute(body, settings, 6, mesh, &layer); });
    const double engine = TimeOf(sag < 0.01 ? 1 : 3, [&] { engineTriangles = MeshByEngine(iShape, sag); });
    std::printf("  sag %-5g %8d triangles in %7.1f ms   engine %8d in %8.1f ms   %5.1f times as long%s\n", sag,
                mesh->GetNumberOfTriangles(), ours, engineTriangles, engine, engine / ours, diagnostic ? "   FAILED" : "");
  }

  // The timed trees are thrown away; the next line builds the one that answers the questions.
  const double building = TimeOf(5, [&] { const ZorPolyMeshTree tree(*mesh); });
  const ZorPolyMeshTree tree(*mesh);
  const ZorMathPoint low = tree.GetBox().GetLow();
  const ZorMathVector size = tree.GetBox().GetHigh() - low;
  std::mt19937 random(1);
  // Shares of the box's size, reaching a fifth beyond it on each side: on a box from 0 to 100 the
  // points lie between -20 and 120. So some questions come from outside the box.
  std::uniform_real_distribution<double> share(-0.2, 1.2);
  std::vector<ZorMathPoint> points;
  for (int point = 0; point < 20000; point++)
    points.push_back(low + ZorMathVector(share(random) * size.X, share(random) * size.Y, share(random) * size.Z));

  constexpr std::size_t Tried = 20;  // by hand
  std::vector<ZorPolyHit> hits;
  std::size_t hitsByHand = 0;
  const double rays = TimeOf(3, [&] {
    // Emptied in each run, so that the hits of repeated runs do not pile up.
    hits.clear();
    // Each ray starts at one point and is directed at the next.
    for (std::size_t ray = 1; ray < points.size(); ray++)
      tree.FindHits(points[ray - 1], points[ray] - points[ray - 1], 0, 1e30, hits);
  });
  const ZorPolyRayTriangleIntersector crossing;
  const double raysByHand = TimeOf(1, [&] {
    for (std::size_t ray = 1; ray <= Tried; ray++)
      for (const ZorPolyTriangle& triangle : mesh->GetTriangles()) {
        ZorPolyRayTriangleCrossing found;
        const auto [a, b, c] = triangle.Vertex;
        // A triangle whose first vertex is 0 is passed over, and the test stands first so that no
        // point is fetched for it.
        hitsByHand += a && crossing.Run(points[ray - 1], points[ray] - points[ray - 1], mesh->GetPoint(a), mesh->GetPoint(b),
                                        mesh->GetPoint(c), found) == S_OK;
      }
  });
  double sum = 0;
  const double feet = TimeOf(3, [&] {
    for (const ZorMathPoint& point : points) {
      ZorPolyFoot foot;
      tree.FindClosest(point, ZordoubleMax, foot);
      sum += foot.SquareDistance;
    }
  });
  const ZorPolyPointTriangleDistance distance;
  const double feetByHand = TimeOf(1, [&] {
    for (std::size_t point = 0; point < Tried; point++) {
      ZorPolyTriangleFoot foot;
      // Squares are compared, which gives the same nearest triangle without taking roots.
      double best = ZordoubleMax;
      for (const ZorPolyTriangle& triangle : mesh->GetTriangles()) {
        const auto [a, b, c] = triangle.Vertex;
        if (a && distance.Run(points[point], mesh->GetPoint(a), mesh->GetPoint(b), mesh->GetPoint(c), foot) == S_OK)
          best = std::min(best, foot.SquareDistance);
      }
      sum += best;
    }
  });
  const double number = static_cast<double>(points.size()), tried = static_cast<double>(Tried);
  std::printf("  tree over %d triangles built in %.1f ms\n", tree.GetNumberOfTriangles(), building);
  // Times are in milliseconds, hence the factor 1e3: 40 ms for 20000 points are 2 us for each.
  std::printf("  ray        %7.2f us   every triangle %9.1f us   %6.0f times as long\n", rays / number * 1e3,
              raysByHand / tried * 1e3, raysByHand / tried / (rays / number));
  std::printf("  next point %7.2f us   every triangle %9.1f us   %6.0f times as long\n", feet / number * 1e3,
              feetByHand / tried * 1e3, feetByHand / tried / (feet / number));
  if (sum < 0 || hitsByHand > hits.size() * Tried) std::printf("  impossible\n");  // keeps the results in use
  ZorCloseQelContainer(factory);
}

}  // namespace

int main(int iCount, char** iArguments) {
  if (iCount < 2) Compare("plate with 36 holes", DrilledPlate(6));
  return MeasureFiles(iCount, iArguments, Compare);
}
