#include "math/ZorMathSetOfPoints.h"

#include <array>
#include <utility>

namespace {

// Orthonormal, the one of largest spread about the centre first.
std::array<ZorMathDirection, 3> GetPrincipalDirections(const ZorMathSetOfPoints& iPoints, const ZorMathPoint& iCentre) {
  double spread[3][3] = {};
  for (const ZorMathPoint& point : iPoints) {
    const ZorMathVector offset = point - iCentre;
    const double coordinates[3] = {offset.X, offset.Y, offset.Z};
    for (int row = 0; row < 3; row++)
      for (int column = 0; column < 3; column++) spread[row][column] += coordinates[row] * coordinates[column];
  }

  // Jacobi's method: turns in the coordinate planes until the matrix is diagonal. Seven rounds reach the last digit.
  double directions[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};  // a row each
  constexpr std::pair<int, int> planes[] = {{0, 1}, {0, 2}, {1, 2}};
  for (int round = 0; round < 7; round++)
    for (const auto& [p, q] : planes) {
      if (spread[p][q] == 0) continue;
      const double angle = std::atan(2 * spread[p][q] / (spread[p][p] - spread[q][q])) / 2;
      const double cosine = std::cos(angle), sine = std::sin(angle);
      const auto turn = [&](double& ioFirst, double& ioSecond) {
        const double first = ioFirst;
        ioFirst = cosine * first + sine * ioSecond;
        ioSecond = cosine * ioSecond - sine * first;
      };
      for (auto& row : spread) turn(row[p], row[q]);
      for (int column = 0; column < 3; column++) turn(spread[p][column], spread[q][column]);
      for (int column = 0; column < 3; column++) turn(directions[p][column], directions[q][column]);
    }

  std::array<int, 3> order = {0, 1, 2};
  std::stable_sort(order.begin(), order.end(), [&](int left, int right) { return spread[left][left] > spread[right][right]; });
  const auto direction = [&](int rank) {
    const auto& row = directions[order[static_cast<std::size_t>(rank)]];
    const ZorMathDirection unit(row[0], row[1], row[2]);
    // Either sense is right; the one along the coordinate axes doesn't depend on the way here.
    const double x = std::abs(unit.X), y = std::abs(unit.Y), z = std::abs(unit.Z);
    const double leading = x >= y && x >= z ? unit.X : y >= z ? unit.Y : unit.Z;
    return leading < 0 ? -unit : unit;
  };
  const ZorMathDirection first = direction(0), second = direction(1);
  return {first, second, first ^ second};
}

}  // namespace

int ZorMathSetOfPoints::GetAffineSpace(ZorMathPoint& oOrigin, ZorMathDirection (&oDirections)[3], double iTolerance) const {
  ZorMathVector sum;
  for (const ZorMathPoint& point : *this) sum += point - front();
  oOrigin = empty() ? ZorMathPoint() : front() + sum / static_cast<double>(size());
  const auto directions = GetPrincipalDirections(*this, oOrigin);
  std::copy(directions.begin(), directions.end(), oDirections);

  // Measured on the points: the eigenvalues lose what is small beside the largest one.
  double spreads[3] = {};
  for (const ZorMathPoint& point : *this)
    for (int axis = 0; axis < 3; axis++) spreads[axis] = std::hypot(spreads[axis], (point - oOrigin) * oDirections[axis]);
  if (spreads[0] <= iTolerance) return 0;
  if (spreads[1] <= iTolerance) return 1;
  return spreads[2] < spreads[1] * (1 - 1e-9) ? 2 : 3;
}
