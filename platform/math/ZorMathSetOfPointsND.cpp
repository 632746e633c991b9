/*
 * The points lie one after the other in a single row of doubles, so point i starts at i *
 * _Dimension. First turns an index into that offset and reports a fatal error for one out of
 * range. Changes put in or take out whole points, which keeps the row's length a multiple of the
 * dimension, as GetNumberOfPoints needs. The class with two tangents keeps each of them in a
 * vector of its own, empty when there is none.
 */
#include "math/ZorMathSetOfPointsND.h"

#include "math/ZorMathConstants.h"
#include "system/ZorList.h"

namespace {

// Left squared, so that DistanceMin can compare without a root for each point.
double SquareDistance(const double* iFirst, const double* iSecond, int iDimension) {
  double sum = 0;
  for (int axis = 0; axis < iDimension; axis++) {
    const double difference = iFirst[axis] - iSecond[axis];
    sum += difference * difference;
  }
  return sum;
}

// Null and the zero vector both become an empty vector, which the getters answer as null.
// Otherwise the coordinates are copied.
std::vector<double> TangentOrNone(const double* iTangent, int iDimension) {
  if (!iTangent || std::all_of(iTangent, iTangent + iDimension, [](double coordinate) { return coordinate == 0; })) return {};
  return {iTangent, iTangent + iDimension};
}

}  // namespace

// At least 1, because the number of points is found by dividing by it. The capacity is only
// reserved: the set starts empty.
ZorMathSetOfPointsND::ZorMathSetOfPointsND(int iDimension, int iCapacity) : _Dimension(std::max(iDimension, 1)) {
  _Coordinates.reserve(static_cast<std::size_t>(_Dimension) * static_cast<std::size_t>(std::max(iCapacity, 0)));
}

std::size_t ZorMathSetOfPointsND::First(int iIndex) const {
  if (iIndex < 0 || iIndex >= GetNumberOfPoints()) ZorFatalError("point index out of range");
  // Widened before multiplying, so that the product can't overflow an int.
  return static_cast<std::size_t>(iIndex) * static_cast<std::size_t>(_Dimension);
}

void ZorMathSetOfPointsND::AddPoint(const double* iPoint) { InsertPoint(GetNumberOfPoints(), iPoint); }

void ZorMathSetOfPointsND::AddPoint(const ZorMathPoint& iPoint) {
  if (_Dimension != 3) ZorFatalError("point of another dimension");
  _Coordinates.insert(_Coordinates.end(), {iPoint.X, iPoint.Y, iPoint.Z});
}

void ZorMathSetOfPointsND::SetPoint(int iIndex, const double* iPoint) {
  std::copy_n(iPoint, _Dimension, &_Coordinates[First(iIndex)]);
}

void ZorMathSetOfPointsND::InsertPoint(int iIndex, const double* iPoint) {
  // One past the last point is allowed here and appends; First would refuse it.
  const std::size_t position = iIndex == GetNumberOfPoints() ? _Coordinates.size() : First(iIndex);
  // Inserting may shift or reallocate the row that iPoint points into.
  const std::vector<double> point(iPoint, iPoint + _Dimension);  // it may be one of this set, as when a polyline is closed
  _Coordinates.insert(_Coordinates.begin() + static_cast<std::ptrdiff_t>(position), point.begin(), point.end());
}

void ZorMathSetOfPointsND::RemovePoint(int iIndex) {
  const auto position = _Coordinates.begin() + static_cast<std::ptrdiff_t>(First(iIndex));
  _Coordinates.erase(position, position + _Dimension);
}

void ZorMathSetOfPointsND::Reset() { _Coordinates.clear(); }

// Each point is measured from the last one kept, not from its neighbour. With tolerance 1, points
// at 0, 0.6 and 1.2 on a line leave 0 and 1.2.
void ZorMathSetOfPointsND::RemoveMultiplePoints(double iTolerance) {
  std::vector<double> kept;
  kept.reserve(_Coordinates.size());
  for (int index = 0; index < GetNumberOfPoints(); index++) {
    const double* point = GetPoint(index);
    if (kept.empty() || std::sqrt(SquareDistance(point, kept.data() + kept.size() - _Dimension, _Dimension)) > iTolerance)
      kept.insert(kept.end(), point, point + _Dimension);
  }
  // Replaced only now, since the loop reads its points from the old row.
  _Coordinates = std::move(kept);
}

int ZorMathSetOfPointsND::DistanceMin(const double* iPoint, double& oDistance) const {
  int nearest = -1;
  // The square of the answer for an empty set, whose root is taken below. Only a strictly smaller
  // distance replaces it, so the first of equals wins.
  double least = ZorMathInfinite * ZorMathInfinite;
  for (int index = 0; index < GetNumberOfPoints(); index++) {
    const double distance = SquareDistance(iPoint, GetPoint(index), _Dimension);
    if (distance < least) {
      least = distance;
      nearest = index;
    }
  }
  oDistance = std::sqrt(least);
  return nearest;
}

// No segment leads from the last point back to the first; fewer than two points give 0.
double ZorMathSetOfPointsND::Length() const {
  double length = 0;
  for (int index = 1; index < GetNumberOfPoints(); index++)
    length += std::sqrt(SquareDistance(GetPoint(index - 1), GetPoint(index), _Dimension));
  return length;
}

void ZorMathSetOfPointsND::AutoInvert() {
  // The whole row backwards, then each point forwards again.
  std::reverse(_Coordinates.begin(), _Coordinates.end());
  // In two dimensions (1, 2), (3, 4) has become 4, 3, 2, 1 and now turns into (3, 4), (1, 2).
  for (auto point = _Coordinates.begin(); point != _Coordinates.end(); point += _Dimension)
    std::reverse(point, point + _Dimension);
}

void ZorMathSetOfPointsNDTwoTangents::SetFirstTangent(const double* iTangent) {
  _First = TangentOrNone(iTangent, GetDimension());
}

void ZorMathSetOfPointsNDTwoTangents::SetLastTangent(const double* iTangent) { _Last = TangentOrNone(iTangent, GetDimension()); }

void ZorMathSetOfPointsNDTwoTangents::AutoInvert() {
  ZorMathSetOfPointsND::AutoInvert();
  // Run backwards, the polyline starts at its old end, and its tangents point the other way. An
  // empty one stays empty.
  _First.swap(_Last);
  for (double& coordinate : _First) coordinate = -coordinate;
  for (double& coordinate : _Last) coordinate = -coordinate;
}
