#pragma once

#include <memory>
#include <span>
#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "math/ZorMathBox.h"
#include "persistent/ZorTopOracle.h"

// Equal cells along the axes, with indices from 0 on each.
class ZorBrindleTested ZorAutoBaseVoxelGrid {
 public:
  ZorAutoBaseVoxelGrid(const ZorMathPoint& iOrigin, double iSizeX, double iSizeY, double iSizeZ, int iCountX, int iCountY,
                       int iCountZ)
      : _Origin{iOrigin.X, iOrigin.Y, iOrigin.Z}, _CellSize{iSizeX, iSizeY, iSizeZ}, _Counts{iCountX, iCountY, iCountZ} {}

  ZorMathPoint GetOrigin() const { return {_Origin[0], _Origin[1], _Origin[2]}; }
  ZorMathPoint GetFarCorner() const;
  double GetCellSize(int iAxis) const { return _CellSize[iAxis]; }
  int GetNumberOfCells(int iAxis) const { return _Counts[iAxis]; }

  // A point between two cells belongs to the upper one. Beyond the grid the indices are beyond the cells, unless clamped. Answers
  // 0.
  int GetCellIndices(const ZorMathPoint& iPoint, int& oI, int& oJ, int& oK, bool iClamp) const;
  // The clamped cells of the corners and all between them. Answers 0.
  int GetTriangleCellRange(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, const ZorMathPoint& iThird, int& oIMin,
                           int& oIMax, int& oJMin, int& oJMax, int& oKMin, int& oKMax) const;
  // Touching counts. So does a cell that lies beside the triangle's plane where no other direction shows a gap between them.
  bool IsTriangleInCell(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, const ZorMathPoint& iThird, int iI, int iJ,
                        int iK) const;
  double SquareDistanceToCell(const ZorMathPoint& iPoint, int iI, int iJ, int iK) const;  // 0 inside

 private:
  double _Origin[3], _CellSize[3];
  int _Counts[3];
};

// A grid with the triangles registered in each of its cells, in plain arrays: cells that hold nothing take no room.
class ZorBrindleTested ZorAutoBaseVoxelGridContent {
 public:
  const ZorAutoBaseVoxelGrid& GetGrid() const { return _Grid; }
  // Their numbers in rising order; empty for a cell without triangles and beyond the grid.
  std::span<const int> GetTriangles(int iI, int iJ, int iK) const;

 private:
  friend class ZorAutoBaseVoxelGridBuilder;
  explicit ZorAutoBaseVoxelGridContent(const ZorAutoBaseVoxelGrid& iGrid) : _Grid(iGrid) {}

  struct Cell {
    int Layer;          // its index on the third axis
    std::size_t First;  // of its triangles, which end where those of the next cell begin
  };
  ZorAutoBaseVoxelGrid _Grid;
  std::vector<std::size_t> _Rows;  // the first cell of each row along the third axis, and the end
  std::vector<Cell> _Cells;        // that hold something, and the end
  std::vector<int> _Triangles;
};

class ZorBrindleTested ZorAutoBaseVoxelGridBuilder : public ZorOracleObject {
 public:
  // Cells of these sizes, as many as cover the box, centred on it. Null for an empty box, a size that is not above 0, or more
  // cells than can be counted.
  static std::unique_ptr<ZorAutoBaseVoxelGridBuilder> New(ZorTopOracle* iOracle, const ZorMathBox& iBox, double iSizeX,
                                                          double iSizeY, double iSizeZ);
  const char* GetClassNameW() const override { return "ZorAutoBaseVoxelGridBuilder"; }
  const ZorAutoBaseVoxelGrid& GetGrid() const { return _Grid; }

  // Registers the triangle in every cell that it crosses, one outside the box in the cells at the border nearest to it. 0, or
  // E_FAIL once the content has been taken.
  HRESULT AddTriangle(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, const ZorMathPoint& iThird, int iTriangle);
  std::unique_ptr<ZorAutoBaseVoxelGridContent> DetachContent();  // null the second time

 private:
  ZorAutoBaseVoxelGridBuilder(ZorTopOracle* iOracle, const ZorAutoBaseVoxelGrid& iGrid)
      : ZorOracleObject(iOracle), _Grid(iGrid) {}
  std::size_t RowOf(int iI, int iJ) const;

  struct Entry {
    std::size_t Row;
    int Layer, Triangle;
  };
  ZorAutoBaseVoxelGrid _Grid;
  std::vector<Entry> _Entries;
  bool _IsDetached = false;
};
