#pragma once

#include <array>

#include "mesh/MeshGeometry.h"

// Points on a part of a surface, just dense enough for triangles between them to keep the limits. Its units stretch the
// parameters so that the sides of these triangles are about one unit long everywhere and in all directions: bends and speed of
// the surface are measured at some places, and the parameters run slower where more points are wanted.
class SurfaceLattice {
 public:
  // The box of parameters that it covers; both extents must be positive.
  SurfaceLattice(const MeshSurface& iSurface, const MeshLimits& iLimits, const double (&iLow)[2], const double (&iHigh)[2]);

  double ToUnits(int iAxis, double iParam) const { return Map(_Places[iAxis], _Units[iAxis], iParam); }
  double ToParam(int iAxis, double iUnits) const { return Map(_Units[iAxis], _Places[iAxis], iUnits); }
  double GetLength(int iAxis) const { return _Units[iAxis].back(); }  // in units

  // Parameters of the points inside the box. First come a few far apart, then those between, so that each finds triangles of
  // about its own size.
  std::vector<std::array<double, 2>> ListPoints() const;
  // No denser than the step asks for at each place.
  std::vector<std::array<double, 2>> ListPointsByPlace() const;
  // More points than any memory should be asked for.
  bool IsTooFine() const;

 private:
  // How far the surface bends away from the tangent plane, by its second derivatives along the normal.
  struct Bend {
    double U = 0, UV = 0, V = 0;
  };
  static double Map(const std::vector<double>& iFrom, const std::vector<double>& iTo, double iValue);
  static double CountCells(int iAxis, double iUnits);
  static double LargestAlongU(double iAlongV);

  void ChoosePlaces(int iAxis, double iLow, double iHigh);
  void Measure();
  void ChooseCells(double (&oCells)[2]) const;
  void ShareSag();
  void Stretch();
  std::array<int, 2> GetCells() const;
  int CoarseningAt(int iAxis, double iParamAcross) const;
  struct Lines;
  Lines MakeLines() const;
  void ListPointsByPlace(const Lines& iLines, int iColumn, int iRow, int iSize,
                         std::vector<std::array<double, 2>>& ioPoints) const;

  std::size_t PartsAlong(int iAxis) const { return _Places[iAxis].size() - 1; }
  double ExtentAlong(int iAxis) const { return _Places[iAxis].back() - _Places[iAxis].front(); }
  double WantedAt(int iAxis, std::size_t iAlong, std::size_t iAcross) const {
    return _Wanted[iAxis == 0 ? iAlong * PartsAlong(1) + iAcross : iAcross * PartsAlong(1) + iAlong]
                  [static_cast<std::size_t>(iAxis)];
  }

  const MeshSurface& _Surface;
  const MeshLimits& _Limits;
  // The box is cut into parts, with one measurement in each; v runs fastest.
  std::vector<double> _Places[2], _Units[2];  // borders of the parts
  std::vector<Bend> _Bends;
  Bend _Most;
  double _Length[2] = {0, 0};                  // of the box in space
  std::vector<std::array<double, 2>> _Wanted;  // sides of triangles per parameter, in both directions
};
