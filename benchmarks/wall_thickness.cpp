// Measures the wall thickness of solids: by the operator with one and with eight threads, and by trying every triangle for each
// point. Takes STEP files; without any, plates with more and more holes.

#include <cstdlib>
#include <memory>
#include <string>

#include "Support.h"
#include "ZorTopWallThickness.h"
#include "engine/ZorEngineBridge.h"
#include "mesh/ZorPolyTriangleTests.h"
#include "mesh/ZorTessPolyMeshTessellator.h"

namespace {

// The radius of the sphere that touches the surface at the point and meets one of the triangles: the height of its centre is
// closed in on until the nearest triangle is as far away as the point.
double FitSphereByAll(const ZorIPolyMesh& iMesh, const ZorMathPoint& iPoint, const ZorMathVector& iNormal, double iLargest) {
  // A contact nearer than this counts as the point itself. The sphere then fits, and the division
  // below would have almost nothing to divide by.
  constexpr double Apart = 1e-3;
  double radius = iLargest;
  const ZorPolyPointTriangleDistance distance;
  for (int step = 0; step < 20; step++) {
    ZorPolyTriangleFoot foot, nearest;
    // Starting from the sphere's own radius lets only triangles that reach inside it count. If
    // none does, the contact stays at the point and the loop ends with the radius as it is.
    nearest.SquareDistance = radius * radius;
    const ZorMathPoint centre = iPoint + radius * iNormal;
    ZorMathPoint contact = iPoint;
    for (const ZorPolyTriangle& triangle : iMesh.GetTriangles()) {
      if (!triangle.Vertex[0]) continue;
      const ZorMathPoint &a = iMesh.GetPoint(triangle.Vertex[0]), &b = iMesh.GetPoint(triangle.Vertex[1]),
                         &c = iMesh.GetPoint(triangle.Vertex[2]);
      if (distance.Run(centre, a, b, c, foot) != S_OK || foot.SquareDistance >= nearest.SquareDistance) continue;
      nearest = foot;
      // The weights of a triangle's corners add up to 1, so that of the first corner needs no term
      // of its own.
      contact = a + foot.Weight[1] * (b - a) + foot.Weight[2] * (c - a);
    }
    const ZorMathVector way = contact - iPoint;
    if (way.SquareNorm() < Apart * Apart) break;
    // The sphere through the contact that touches at the point, from |way - r * normal| = r; the
    // normal must have length 1. With the opposite wall straight across at 10, this gives 100 / (2
    // * 10) = 5, half the thickness.
    const double smaller = way.SquareNorm() / (2 * (way * iNormal));
    // Written as a negation so that a result that is not a number ends the loop too, as does a
    // gain below a millionth.
    if (!(smaller < radius * (1 - 1e-6))) break;
    radius = smaller;
  }
  return radius;
}

void SetThreads(int iThreads) {
  // The last argument overwrites earlier values, which matters because the thread count changes
  // between runs of one operator.
  setenv("ZorMathDebugMode", "1", 1);
  setenv("QelMULTITHREAD", "1", 1);
  setenv("ZorWallThickness_NbThreads", std::to_string(iThreads).c_str(), 1);
}

void Measure(const std::string& iName, const TopoDS_Shape& iShape) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
  ZorBody* const body = ZorCreateBodyFromShape(factory, iShape);
  for (const double sag : {0.1, 0.01}) {
    const std::unique_ptr<ZorTopWallThickness3D> operation(ZorCreateTopWallThickness3D(factory, &data, body));
    const double size = (body->GetBoundingBox().GetHigh() - body->GetBoundingBox().GetLow()).Norm();
    operation->SetTessellationSettings(sag, size / 200);
    std::unique_ptr<ZorWallThicknessPolyhedralBody> result;
    // Each run replaces the result before it, so the points counted further down are those of the
    // last run, by spheres with eight threads.
    const auto run = [&] {
      operation->Run();
      result.reset(operation->DetachResultingPolyhedralBody());
    };
    SetThreads(1);
    // Timed apart from the repeats, so that what only a first run costs doesn't blur the later
    // figures.
    const double first = TimeOf(1, run);
    const double one = TimeOf(3, run);
    // Rays are timed while one thread is still set, to compare with the spheres above. The method
    // must be set back before the eight threads are timed, or their gain would compare two
    // methods.
    operation->UseNormalRayMethod();
    const double rays = TimeOf(3, run);
    operation->UseSphereMethod();
    SetThreads(8);
    const double eight = TimeOf(5, run);

    // The triangles to try come from the same sag, and are made outside the timing.
    ZorIPolyMesh walls;
    ZorTessPolyMeshTessellator::Compute(body, ZorTessSettings(static_cast<float>(sag), 1e30f, static_cast<float>(ZorPIBY4)), 6,
                                        &walls, nullptr);
    const double points = result->GetStatistics().GetNbSamples();
    int tried = 0;
    const double byAll = TimeOf(1, [&] {
      // One point from each face, up to 100 faces, as trying all triangles is slow. The cost is
      // divided by the points really tried.
      for (int i = 1; i <= result->GetNbFaces() && tried < 100; i++) {
        const ZorWallThicknessPolyhedralFace& face = *result->GetFace(i);
        // Half the diagonal as the largest radius lets the first sphere be as wide as the whole
        // part.
        FitSphereByAll(walls, face.GetMesh()->GetPoint(1), face.GetVertexAttribute(1)->Normal, size / 2);
        tried++;
      }
    });
    // Times are in ms, hence the factor 1000 for us. 50 ms for 10000 points are 5 us each; 100 ms
    // for 100 tried points are 1000 us each, 200 times as much.
    std::printf(
        "%-24s sag %-5g %7d triangles %7.0f points   first run %7.1f ms, again %7.1f ms   8 threads %7.1f ms: %4.1f times   "
        "a point %6.2f us, by a ray %6.2f us, trying all %9.1f us: %6.0f times\n",
        iName.c_str(), sag, walls.GetNumberOfTriangles(), points, first, one, eight, one / eight, 1000 * one / points,
        1000 * rays / points, 1000 * byAll / tried, byAll / tried / (one / points));
  }
  ZorCloseQelContainer(factory);
}

}  // namespace

int main(int iCount, char** iArguments) {
  ZorQelOutput::GetOut().SetStream(nullptr);
  if (iCount < 2)
    for (const int rows : {3, 6, 12}) Measure("plate, " + std::to_string(rows * rows) + " holes", DrilledPlate(rows));
  return MeasureFiles(iCount, iArguments, Measure);
}
