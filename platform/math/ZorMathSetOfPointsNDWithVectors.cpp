/*
 * Two sets of one dimension are kept in step, the vector at an index belonging to the point at the
 * same index. Whatever changes the number or order of the points is therefore done to both.
 */
#include "math/ZorMathSetOfPointsNDWithVectors.h"

#include <cstring>

void ZorMathSetOfPointsNDWithVectors::InsertPoint(int iIndex, const double* iPoint, const double* iVector) {
  const std::vector<double> none(static_cast<std::size_t>(GetDimension()));
  _Points.InsertPoint(iIndex, iPoint);
  _Vectors.InsertPoint(iIndex, iVector ? iVector : none.data());
}

void ZorMathSetOfPointsNDWithVectors::RemovePoint(int iIndex) {
  _Points.RemovePoint(iIndex);
  _Vectors.RemovePoint(iIndex);
}

void ZorMathSetOfPointsNDWithVectors::RemoveMultiplePoints(double iTolerance) {
  ZorMathSetOfPointsND kept = _Points;
  kept.RemoveMultiplePoints(iTolerance);
  // They are those of the whole set in the same order, bit by bit: a point that isn't a number equals nothing.
  const std::size_t size = static_cast<std::size_t>(GetDimension()) * sizeof(double);
  ZorMathSetOfPointsND vectors(GetDimension(), kept.GetNumberOfPoints());
  // A dropped point can't match the next kept one: it lies within the tolerance of the last kept
  // point, the other beyond it. If B goes from A, B, C, B is skipped and C brings its own vector.
  for (int i = 0, next = 0; next < kept.GetNumberOfPoints(); i++) {
    if (std::memcmp(kept.GetPoint(next), _Points.GetPoint(i), size) != 0) continue;
    vectors.AddPoint(_Vectors.GetPoint(i));
    next++;
  }
  _Points = std::move(kept);
  _Vectors = std::move(vectors);
}

void ZorMathSetOfPointsNDWithVectors::AutoInvert() {
  _Points.AutoInvert();
  _Vectors.AutoInvert();
  for (int i = 0; i < GetNumberOfPoints(); i++) {
    // GetPoint gives read-only coordinates, so a copy is negated and written back.
    std::vector<double> vector(_Vectors.GetPoint(i), _Vectors.GetPoint(i) + GetDimension());
    for (double& coordinate : vector) coordinate = -coordinate;
    _Vectors.SetPoint(i, vector.data());
  }
}
