#pragma once

#include <vector>

#include "geometry/ZorGeoFactory.h"
#include "system/ZorQelVirtual.h"

// Joins the pieces of a grid, which touch their neighbours along whole sides, into one spline surface. It stays within the
// tolerance of them all and is as smooth over their sides as asked.
class ZorPlatformAPI ZorSurfacesGridConcatenate : public ZorQelVirtual {
 public:
  struct Cell {
    ZorSurface* Surface = nullptr;
    ZorSurLimits Part;
    bool IsSwapped = false;    // u runs along a column of the grid, v along a row
    bool IsReversedU = false;  // u runs against the grid
    bool IsReversedV = false;
  };
  // The cells stand row by row.
  ZorSurfacesGridConcatenate(ZorGeoFactory* iFactory, int iColumns, std::vector<Cell> iCells);
  ~ZorSurfacesGridConcatenate() override;
  void SetGlobalDeformationTolerance(double iTolerance) { _Tolerance = iTolerance; }  // mm; negative: as little as it takes
  void SetGTolerance(double iAngle) {
    _LargestAngle = iAngle;
  }  // radians, between normals at a side; 0: anything below a right one
  void SetObjectiveContinuity(int iDerivatives) { _Continuity = iDerivatives; }
  // Geometric: where tangent cells can't share a derivative over a side, one tangent plane will do.
  void SetKindOfContinuity(int iIsGeometric) { _IsGeometric = iIsGeometric != 0; }
  // The tolerance is a limit and no longer spent on a simpler surface: as little deformation as it takes.
  void MakeNoShapeOptimization() { _SpendsTolerance = false; }

  // 0 good; 1 neighbours lie apart; 2 their normals do.
  int RunConcatenationCheck();
  double GetAngleThresholdForG1Concatenation() const { return _Angle; }  // the largest angle that the check has met
  double GetLargestGap() const { return _Gap; }
  int Run();                                                    // after the check; 1 when no spline stays within the tolerance
  ZorNurbsSurface* GetResult() const { return _Result; }        // removed with this object unless something lies on it
  double GetGlobalDeformation() const { return _Deformation; }  // mm, at equal places, with half the largest gap
  ZorSurParam Map(int iCell, const ZorSurParam& iPlace) const;  // from a cell's surface to the result

 private:
  // The grid along its rows (columns side by side) or its columns.
  struct Axis {
    std::vector<double> Starts;  // of each row or column, and the end of the last
    int Find(double iParam) const;
  };
  struct Range {
    double Low, High;
    bool IsReversed;
    double At(double iRatio) const { return IsReversed ? High - iRatio * (High - Low) : Low + iRatio * (High - Low); }
    double RatioOf(double iParam) const { return (IsReversed ? High - iParam : iParam - Low) / (High - Low); }
  };
  const Cell& At(int iColumn, int iRow) const { return _Cells[static_cast<std::size_t>(iColumn + iRow * _Columns)]; }
  static Range RangeOf(const Cell& iCell, bool iAcross);
  static ZorSurParam PlaceIn(const Cell& iCell, double iAcross, double iAlong);
  static double SpeedAt(const Cell& iCell, bool iAcross, double iAcrossRatio, double iAlongRatio);
  Axis Measure(bool iAcross) const;
  ZorMathPoint PointOf(int iColumn, int iRow, double iAcross, double iAlong) const;
  ZorMathVector MoveToNeighbours(int iColumn, int iRow, int iStepAcross, int iStepAlong, double iAcross, double iAlong) const;
  ZorMathVector MoveToClose(int iColumn, int iRow, double iAcross, double iAlong) const;

  ZorGeoFactory* _Factory;
  int _Columns, _Rows;
  std::vector<Cell> _Cells;
  double _Tolerance = -1, _LargestAngle = 0;
  int _Continuity = 1;
  bool _IsGeometric = false, _SpendsTolerance = true;
  double _Angle = 0, _Gap = 0, _Deformation = 0;
  Axis _Across, _Along;
  ZorHandle<ZorNurbsSurface> _Result;
};
