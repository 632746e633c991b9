// Casts rays at solids, against the engine's own intersection with the exact faces. Takes STEP files; without any, a plate with
// holes.

#include <IntCurvesFace_ShapeIntersector.hxx>
#include <memory>
#include <random>

#include "Support.h"
#include "ZorPickOperator.h"
#include "engine/ZorEngineBridge.h"
#include "mesh/ZorTessPolyMeshTessellator.h"

static double Now() {
  // In microseconds, from a clock that doesn't jump when the system's time is set. Whole mesh and
  // first pick are divided by 1000 for printing in milliseconds.
  return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

static void Measure(const char* iName, const TopoDS_Shape& iShape) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  const auto configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  const ZorBody* const body = ZorCreateBodyFromShape(factory, iShape);
  const ZorMathPoint low = body->GetBoundingBox().GetLow(), high = body->GetBoundingBox().GetHigh();
  const double size = (high - low).Norm();
  const ZorTessSettings settings(static_cast<float>(size / 2000), 1e30f, 0.3f);

  struct Line {
    ZorMathPoint From;
    ZorMathDirection Direction;
  };
  // The fixed seed repeats the same rays in each run of a build.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> any(0, 1);
  const auto inside = [&] {
    return ZorMathPoint(low.X + any(random) * (high.X - low.X), low.Y + any(random) * (high.Y - low.Y),
                        low.Z + any(random) * (high.Z - low.Z));
  };
  std::vector<Line> lines;
  for (int i = 0; i < 20000; i++) {
    const ZorMathPoint target = inside();
    const ZorMathDirection direction = inside() - target;
    // Two points of the box are at most its diagonal apart, so with a direction of unit length, a
    // start two diagonals back from the target is outside the box.
    lines.push_back({target - direction * (2 * size), direction});
  }

  ZorIPolyMesh mesh;
  double start = Now();
  ZorTessPolyMeshTessellator::Compute(body, settings, 1, &mesh, nullptr);
  const double whole = Now() - start;
  const std::unique_ptr<ZorPickOperator> pick(ZorCreatePickOperator(*configuration));
  const ZorMathTransformation here;
  pick->AddBody(body, &here, &settings, 1);
  // Timed apart from later rays, since the first pick also pays for meshing that waits until a ray
  // needs it.
  start = Now();
  pick->Pick(lines[0].From, lines[0].Direction);
  const double first = Now() - start;
  const auto timeOfRay = [&](ZorPickOperator& ioPick) {
    for (const Line& line : lines) ioPick.Pick(line.From, line.Direction);  // meshes what the rays come near
    // The same rays a second time, now that their surroundings are meshed, so that the mean holds
    // the search alone.
    const double begin = Now();
    for (const Line& line : lines) ioPick.Pick(line.From, line.Direction);
    return (Now() - begin) / static_cast<double>(lines.size());
  };
  const double ray = timeOfRay(*pick);

  IntCurvesFace_ShapeIntersector exact;
  exact.Load(iShape, 1e-7);
  start = Now();
  constexpr int exactRays = 500;
  // The first 500 rays only; both means are per ray, so they stay comparable. Hits are sought up
  // to 1e6 from the start, which covers the box while three diagonals stay below that.
  for (int i = 0; i < exactRays; i++) {
    const Line& line = lines[static_cast<std::size_t>(i)];
    exact.PerformNearest(
        gp_Lin(gp_Pnt(line.From.X, line.From.Y, line.From.Z), gp_Dir(line.Direction.X, line.Direction.Y, line.Direction.Z)), 0,
        1e6);
  }
  const double engine = (Now() - start) / exactRays;

  const std::unique_ptr<ZorPickOperator> scene(ZorCreatePickOperator(*configuration));
  for (int i = 0; i < 1000; i++) {
    // A cube of ten by ten by ten places, one diagonal apart, so that the boxes don't overlap:
    // number 123 goes to 3, 2 and 1 diagonals along x, y and z. Number 0 stays where the rays were
    // aimed.
    const ZorMathTransformation place({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {i % 10 * size, i / 10 % 10 * size, i / 100 * size});
    i == 0 ? scene->AddBody(body, &place, &settings, 0) : scene->AddBodyInstance(&place, static_cast<std::uint64_t>(i));
  }
  std::printf(
      "%-20s %6d faces %8d triangles   whole mesh %8.1f ms, first pick %7.1f ms   ray %6.2f us, engine %8.1f us: %5.0f times   "
      "1000 bodies %6.2f us\n",
      iName, body->GetCells<ZorFace>().Size(), mesh.GetNumberOfTriangles(), whole / 1000, first / 1000, ray, engine, engine / ray,
      timeOfRay(*scene));
  ZorCloseQelContainer(factory);
}

int main(int iCount, char** iArguments) {
  if (iCount < 2) Measure("drilled plate", DrilledPlate(6));
  return MeasureFiles(iCount, iArguments, Measure);
}
