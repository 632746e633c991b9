/*
 * Turns values told at single places or along lines into a value anywhere in space. SmoothField
 * solves one system of linear equations while it is built, and afterwards only sums up the weights
 * found there. ValueRange goes round it: what the field is told passes through Stretch first, and
 * what it answers through Limit. LevelField solves nothing; it keeps straight segments and takes a
 * weighted mean over them for each question.
 */
#include "offset/ValueField.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

namespace {

double Cube(const gp_XYZ& iWay) {
  const double length = iWay.Modulus();
  return length * length * length;
}

// Directions in which the places extend: two when they lie in a plane, one on a line.
std::vector<gp_XYZ> FindExtents(const std::vector<gp_XYZ>& iPlaces) {
  constexpr double flat = 1e-9;  // in relation to their size
  Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
  for (const gp_XYZ& place : iPlaces) {
    const Eigen::Vector3d way(place.X(), place.Y(), place.Z());
    spread += way * way.transpose() / static_cast<double>(iPlaces.size());
  }
  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(spread);
  std::vector<gp_XYZ> extents;
  // The solver sorts its eigenvalues upwards, so the widest direction comes first here.
  for (int i = 2; i >= 0; i--)
    if (axes.eigenvalues()[i] > flat) {
      const Eigen::Vector3d axis = axes.eigenvectors().col(i);
      extents.emplace_back(axis.x(), axis.y(), axis.z());
    }
  return extents;
}

}  // namespace

// The cubes of the distances from the told places, and a linear function, make the sum that bends least of all with these values.
SmoothField::SmoothField(const std::vector<ToldValue>& iTold) {
  for (const ToldValue& told : iTold) _Centre += told.Place / static_cast<double>(iTold.size());
  // _Size starts at 1 and can only grow, so ToOwn never divides by zero, even with a single place.
  for (const ToldValue& told : iTold) _Size = std::max(_Size, (told.Place - _Centre).Modulus());
  std::vector<gp_XYZ> places;
  for (const ToldValue& told : iTold) places.push_back(ToOwn(told.Place));
  // A direction without extent has to be left out: its column would be zeros and the matrix
  // singular.
  const std::vector<gp_XYZ> extents = FindExtents(places);
  const int values = static_cast<int>(iTold.size()), size = values + 1 + static_cast<int>(extents.size());
  Eigen::MatrixXd matrix = Eigen::MatrixXd::Zero(size, size);
  Eigen::VectorXd right = Eigen::VectorXd::Zero(size);
  const auto set = [&](int iRow, int iColumn, double iValue) { matrix(iRow, iColumn) = matrix(iColumn, iRow) = iValue; };
  for (int i = 0; i < values; i++) {
    // Only these rows get a right side. The zeros left below make the weights sum to zero and
    // balance along each extent.
    right[i] = iTold[i].Value;
    for (int j = 0; j < i; j++) set(i, j, Cube(places[i] - places[j]));
    set(i, values, 1);
    for (int axis = 0; axis < std::ssize(extents); axis++) set(i, values + 1 + axis, places[i] * extents[axis]);
  }
  const Eigen::VectorXd solution = matrix.partialPivLu().solve(right);
  for (int i = 0; i < values; i++) _Sources.push_back({places[i], solution[i]});
  _Constant = solution[values];
  for (int axis = 0; axis < std::ssize(extents); axis++) _Linear += extents[axis] * solution[values + 1 + axis];
}

double SmoothField::At(const gp_XYZ& iPlace) const {
  const gp_XYZ place = ToOwn(iPlace);
  double value = _Constant + _Linear * place;
  for (const ToldValue& source : _Sources) value += source.Value * Cube(place - source.Place);
  return value;
}

double ValueRange::Limit(double iStretched) const {
  const double ratio = std::clamp(iStretched, 0., 1.);
  // Half way this gives 0.125 * (10 - 0.5 * 12) = 0.5. Slope and bend are zero at both ends.
  return Low + (High - Low) * ratio * ratio * ratio * (10 - ratio * (15 - 6 * ratio));
}
double ValueRange::Stretch(double iValue) const {
  double low = 0, high = 1;
  // Limit rises from Low to High, so halving finds its inverse; fifty rounds leave an error of
  // about 1e-15.
  for (int round = 0; round < 50; round++) (Limit((low + high) / 2) < iValue ? low : high) = (low + high) / 2;
  return (low + high) / 2;
}

LevelField::LevelField(const std::vector<std::vector<ToldValue>>& iLines) {
  for (const std::vector<ToldValue>& line : iLines)
    for (std::size_t i = 1; i < line.size(); i++) {
      const gp_XYZ way = line[i].Place - line[i - 1].Place;
      const double length = way.Modulus();
      // Two equal places in a row have no direction to divide out.
      if (length > 0)
        _Segments.push_back(
            {line[i - 1].Place, way / length, length, line[i - 1].Value, (line[i].Value - line[i - 1].Value) / length});
    }
}

// Each bit of a line weighs as the inverse cube of its distance, which makes the weight of a line the inverse square of its own.
double LevelField::At(const gp_XYZ& iPlace) const {
  double weights = 0, sum = 0;
  for (const Segment& segment : _Segments) {
    const gp_XYZ way = iPlace - segment.Start;
    const double foot = way * segment.Along, square = (way - segment.Along * foot).SquareModulus();
    const double from = -foot, to = segment.Length - foot;  // seen from the foot
    const double toStart = std::sqrt(square + from * from), toEnd = std::sqrt(square + to * to);
    const double atFoot = segment.Value + segment.Slope * foot;
    const bool isBeside = from * to < 0;
    // On the segment itself the weight would be infinite, so the segment's own value is the
    // answer.
    if (toStart * toEnd == 0 || (isBeside && square < 1e-20 * segment.Length * segment.Length))
      return segment.Value + segment.Slope * std::clamp(foot, 0., segment.Length);
    // Beyond the ends the first form would subtract nearly equal numbers and divide by a square
    // that may be zero. The second is the same weight without either: from 1 to 3 with square 0 it
    // gives 8 / (3 * 6) = 0.44.
    const double weight = isBeside ? (to / toEnd - from / toStart) / square
                                   : (to * to - from * from) / (toStart * toEnd * (to * toStart + from * toEnd));
    weights += weight;
    // The slope adds its own integral, as the far end of a segment weighs less than the near one.
    sum += atFoot * weight + segment.Slope * (1 / toStart - 1 / toEnd);
  }
  return sum / weights;
}
