// Lays ever finer meshes of one pressed sheet flat, up to 100,000 triangles. The time for each triangle should hardly grow.
// Beside it the distortion that is left, and that of simply dropping the sheet on its plane.

#include <cmath>
#include <vector>

#include "Support.h"
#include "flatten/ZorParamOperator.h"

namespace {

// 400 mm square, pressed into waves 20 mm high and deep.
struct PressedSheet {
  explicit PressedSheet(int iSteps) {
    constexpr double size = 400, height = 20, waves = 3 * M_PI / size;
    const auto getNormal = [](double x, double y) {
      return ZorMathDirection(-height * waves * std::cos(waves * x) * std::sin(waves * y),
                              -height * waves * std::sin(waves * x) * std::cos(waves * y), 1);
    };
    for (int i = 0; i <= iSteps; i++)
      for (int j = 0; j <= iSteps; j++) {
        const double x = size * i / iSteps, y = size * j / iSteps;
        Positions.insert(Positions.end(), {x, y, height * std::sin(waves * x) * std::sin(waves * y)});
      }
    const auto at = [&](int i, int j) { return i * (iSteps + 1) + j; };
    for (int i = 0; i < iSteps; i++)
      for (int j = 0; j < iSteps; j++)
        Triangles.insert(Triangles.end(), {at(i, j), at(i + 1, j), at(i + 1, j + 1), at(i, j), at(i + 1, j + 1), at(i, j + 1)});
    for (const int vertex : Triangles) {
      const double* const point = &Positions[static_cast<std::size_t>(3 * vertex)];
      const ZorMathDirection normal = getNormal(point[0], point[1]);
      Normals.insert(Normals.end(), {normal.X, normal.Y, normal.Z});
    }
  }
  int GetTriangleCount() const { return static_cast<int>(Triangles.size() / 3); }
  // The root mean square of how much shorter the sides become when they lose their height.
  double GetLossByDropping() const {
    double sum = 0;
    for (std::size_t i = 0; i < Triangles.size(); i++) {
      const double* const from = &Positions[static_cast<std::size_t>(3 * Triangles[i])];
      const double* const to = &Positions[static_cast<std::size_t>(3 * Triangles[i % 3 == 2 ? i - 2 : i + 1])];
      const double flat = std::hypot(to[0] - from[0], to[1] - from[1]);
      sum += std::pow(flat / std::hypot(flat, to[2] - from[2]) - 1, 2);
    }
    return std::sqrt(sum / static_cast<double>(Triangles.size()));
  }
  std::vector<double> Positions, Normals;
  std::vector<int> Triangles;
};

}  // namespace

int main() {
  std::puts("triangles      time   for each   distortion   dropped");
  for (const int steps : {25, 50, 100, 158, 224}) {
    const PressedSheet sheet(steps);
    const int count = sheet.GetTriangleCount();
    ZorParamOperator flattening(sheet.Triangles.data(), nullptr, sheet.Positions.data(), count,
                                static_cast<int>(sheet.Positions.size() / 3), -1);
    flattening.SetCornerNormals(sheet.Normals.data());
    int status = 0;
    const double time = TimeOf(steps < 100 ? 5 : 2, [&] { status = flattening.Run(); });
    double smallest = 0, largest = 0, mean = 0;
    if (status != 0 || !flattening.ComputeDistortion(0, smallest, largest, mean)) {
      std::printf("%9d  not flattened\n", count);
      return 1;
    }
    std::printf("%9d  %5.0f ms  %5.1f us    %5.2f %%     %5.2f %%\n", count, time, 1000 * time / count, 100 * (mean - 1),
                100 * sheet.GetLossByDropping());
  }
}
