#pragma once

#include "math/ZorMathSetOfPointsND.h"

// Points in order with a vector each, most often a tangent; zero where there is none. Indices run from 0.
class ZorPlatformAPI ZorMathSetOfPointsNDWithVectors {
 public:
  explicit ZorMathSetOfPointsNDWithVectors(int iDimension, int iCapacity = 0)
      : _Points(iDimension, iCapacity), _Vectors(iDimension, iCapacity) {}

  int GetDimension() const { return _Points.GetDimension(); }
  int GetNumberOfPoints() const { return _Points.GetNumberOfPoints(); }
  const ZorMathSetOfPointsND& GetPoints() const { return _Points; }
  const ZorMathSetOfPointsND& GetVectors() const { return _Vectors; }
  const double* GetPoint(int iIndex) const { return _Points.GetPoint(iIndex); }
  const double* GetVector(int iIndex) const { return _Vectors.GetPoint(iIndex); }

  void AddPoint(const double* iPoint, const double* iVector = nullptr) { InsertPoint(GetNumberOfPoints(), iPoint, iVector); }
  void InsertPoint(int iIndex, const double* iPoint, const double* iVector = nullptr);
  void SetVector(int iIndex, const double* iVector) { _Vectors.SetPoint(iIndex, iVector); }
  void RemovePoint(int iIndex);
  // As for points alone.
  void RemoveMultiplePoints(double iTolerance);
  void AutoInvert();  // the vectors turn round

 private:
  ZorMathSetOfPointsND _Points, _Vectors;
};
