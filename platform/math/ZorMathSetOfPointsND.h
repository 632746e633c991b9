#pragma once

#include <vector>

#include "math/ZorMathPoint.h"

// Points of one dimension in order, often those of a polyline. Indices run from 0; one that doesn't exist is a fatal error.
class ZorPlatformAPI ZorMathSetOfPointsND {
 public:
  explicit ZorMathSetOfPointsND(int iDimension, int iCapacity = 0);
  ZorMathSetOfPointsND(const ZorMathSetOfPointsND&) = default;
  ZorMathSetOfPointsND& operator=(const ZorMathSetOfPointsND&) = default;
  virtual ~ZorMathSetOfPointsND() = default;

  int GetDimension() const { return _Dimension; }
  int GetNumberOfPoints() const { return static_cast<int>(_Coordinates.size()) / _Dimension; }
  // Good until the set changes.
  const double* GetPoint(int iIndex) const { return &_Coordinates[First(iIndex)]; }

  void AddPoint(const double* iPoint);
  void AddPoint(const ZorMathPoint& iPoint);  // for sets of dimension 3
  void SetPoint(int iIndex, const double* iPoint);
  void InsertPoint(int iIndex, const double* iPoint);  // stands at that index afterwards; the number of points is one too
  void RemovePoint(int iIndex);
  void Reset();

  // Drops each point that lies within the tolerance of the last one kept before it: the first of a cluster stays, and a closed
  // polyline stays closed.
  void RemoveMultiplePoints(double iTolerance);
  // Index of the nearest point, the first of equals; -1 and ZorMathInfinite for an empty set.
  int DistanceMin(const double* iPoint, double& oDistance) const;
  double Length() const;  // of the polyline
  virtual void AutoInvert();

 private:
  std::size_t First(int iIndex) const;

  int _Dimension;
  std::vector<double> _Coordinates;
};

// A polyline with tangents at its ends. The zero vector means that there is none.
class ZorPlatformAPI ZorMathSetOfPointsNDTwoTangents : public ZorMathSetOfPointsND {
 public:
  using ZorMathSetOfPointsND::ZorMathSetOfPointsND;

  void SetFirstTangent(const double* iTangent);
  void SetLastTangent(const double* iTangent);
  // Null when there is none.
  const double* GetFirstTangent() const { return _First.empty() ? nullptr : _First.data(); }
  const double* GetLastTangent() const { return _Last.empty() ? nullptr : _Last.data(); }
  void AutoInvert() override;  // the tangents change places and sense

 private:
  std::vector<double> _First;
  std::vector<double> _Last;
};
