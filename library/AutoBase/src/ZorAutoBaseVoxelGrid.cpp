/*
 * Sorts triangles into the cells of a regular grid and finds them again by cell. The builder lays
 * the grid over a box, AddTriangle notes an entry for each cell that a triangle may touch, and
 * DetachContent sorts the entries once into packed arrays. GetTriangles then goes straight to a
 * row, which the first two indices give, and searches it for the layer, the third index. Triangles
 * outside the grid go to border cells instead of being lost.
 */
#include "AutoBase/ZorAutoBaseVoxelGrid.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>
#include <tuple>

namespace {

using Coordinates = std::array<double, 3>;
Coordinates CoordinatesOf(const ZorMathPoint& iPoint) { return {iPoint.X, iPoint.Y, iPoint.Z}; }

// Limits the cells along one axis as well as the number of rows, because the content keeps an
// array element for each row, even an empty one.
constexpr double MostRows = 1 << 26;

// Looks for a gap between a triangle and boxes of one size: along the coordinate axes, and between the outlines of both seen
// along them. Nearly touching is taken for touching, so that no rounding hides a triangle from its cell.
class GapTest {
 public:
  GapTest(const Coordinates (&iCorners)[3], const Coordinates& iBoxSize) {
    double reach[3];  // the largest coordinates in play
    for (int axis = 0; axis < 3; ++axis) {
      const auto [low, high] = std::minmax({iCorners[0][axis], iCorners[1][axis], iCorners[2][axis]});
      reach[axis] = std::max(std::abs(low), std::abs(high)) + iBoxSize[axis];
      _Extent[axis] = Shadow(low, high, iBoxSize[axis] / 2, reach[axis]);
    }
    for (int axis = 0; axis < 3; ++axis)
      for (int edge = 0; edge < 3; ++edge) {
        const int a = (axis + 1) % 3, b = (axis + 2) % 3;
        const Coordinates &from = iCorners[edge], &to = iCorners[(edge + 1) % 3];
        Outline& outline = _Outlines[axis][edge];
        // (A, B) is perpendicular to the side. Seen along axis 2, with corners (0, 0), (4, 0), (0,
        // 3) and unit boxes, the first side gives A = 0, B = -4 and projections 0, 0, -12. Half a
        // box adds 2, so the shadow runs from -14 to 2. A centre with second coordinate 4.5
        // projects to -18 and is apart, while 3.5 gives -14 and touches.
        outline.A = to[b] - from[b];
        outline.B = from[a] - to[a];
        const auto project = [&](int corner) { return outline.A * iCorners[corner][a] + outline.B * iCorners[corner][b]; };
        const auto [low, high] = std::minmax({project(0), project(1), project(2)});
        const double sizeA = std::abs(outline.A), sizeB = std::abs(outline.B);
        // A side seen as a single point has A = B = 0. Its shadow is just 0, where each centre
        // falls too, so it rules nothing out.
        outline.Across = Shadow(low, high, (sizeA * iBoxSize[a] + sizeB * iBoxSize[b]) / 2, sizeA * reach[a] + sizeB * reach[b]);
      }
  }

  // For a box with its centre there.
  bool IsApartAlong(int iAxis, const Coordinates& iCentre) const { return _Extent[iAxis].IsApart(iCentre[iAxis]); }
  bool IsApartSeenAlong(int iAxis, const Coordinates& iCentre) const {
    const double a = iCentre[(iAxis + 1) % 3], b = iCentre[(iAxis + 2) % 3];
    return std::any_of(std::begin(_Outlines[iAxis]), std::end(_Outlines[iAxis]),
                       [&](const Outline& outline) { return outline.Across.IsApart(outline.A * a + outline.B * b); });
  }

 private:
  // Of the triangle on a direction, widened by half a box and the rounding of sums of that size.
  struct Shadow {
    double Low = 0, High = 0;
    Shadow() = default;
    Shadow(double iLow, double iHigh, double iHalfBox, double iReach)
        : Low(iLow - iHalfBox - 1e-15 * iReach), High(iHigh + iHalfBox + 1e-15 * iReach) {}
    bool IsApart(double iCentre) const { return iCentre < Low || iCentre > High; }
  };
  struct Outline {  // across one side of the triangle, in the plane of the two other axes
    double A, B;
    Shadow Across;
  };
  Shadow _Extent[3];
  Outline _Outlines[3][3];
};

// With the grid's origin at 0, where rounding is least.
GapTest MakeGapTest(const ZorAutoBaseVoxelGrid& iGrid, const ZorMathPoint& iFirst, const ZorMathPoint& iSecond,
                    const ZorMathPoint& iThird) {
  const ZorMathVector origin = iGrid.GetOrigin() - ZorMathPoint();
  return GapTest({CoordinatesOf(iFirst - origin), CoordinatesOf(iSecond - origin), CoordinatesOf(iThird - origin)},
                 {iGrid.GetCellSize(0), iGrid.GetCellSize(1), iGrid.GetCellSize(2)});
}

// Leaves the grid's origin out, as MakeGapTest does; both must use the same frame.
Coordinates CentreOf(const ZorAutoBaseVoxelGrid& iGrid, int iI, int iJ, int iK) {
  return {(iI + 0.5) * iGrid.GetCellSize(0), (iJ + 0.5) * iGrid.GetCellSize(1), (iK + 0.5) * iGrid.GetCellSize(2)};
}

int IndexOf(double iCoordinate, double iOrigin, double iSize, int iCount, bool iClamp) {
  constexpr double most = std::numeric_limits<int>::max() - 1;
  // Clamped before the cast, since a double beyond the range of int can't be converted. The limit
  // is one short of the largest int, which leaves room for the step below.
  int index = static_cast<int>(std::clamp(std::floor((iCoordinate - iOrigin) / iSize), -most, most));
  // Division and multiplication round differently, so the index is checked against the cell's own
  // bounds. With origin 10 and size 2, coordinate 15 gives index 2, whose cell runs from 14 to 16.
  const double low = index * iSize + iOrigin;
  if (low > iCoordinate)
    index--;
  else if (iCoordinate > low + iSize)
    index++;
  return iClamp ? std::clamp(index, 0, iCount - 1) : index;
}

}  // namespace

ZorMathPoint ZorAutoBaseVoxelGrid::GetFarCorner() const {
  return {_Origin[0] + _Counts[0] * _CellSize[0], _Origin[1] + _Counts[1] * _CellSize[1], _Origin[2] + _Counts[2] * _CellSize[2]};
}

// Without iClamp the indices may lie outside the grid; with it, a point outside gets the nearest
// border cell.
int ZorAutoBaseVoxelGrid::GetCellIndices(const ZorMathPoint& iPoint, int& oI, int& oJ, int& oK, bool iClamp) const {
  oI = IndexOf(iPoint.X, _Origin[0], _CellSize[0], _Counts[0], iClamp);
  oJ = IndexOf(iPoint.Y, _Origin[1], _CellSize[1], _Counts[1], iClamp);
  oK = IndexOf(iPoint.Z, _Origin[2], _CellSize[2], _Counts[2], iClamp);
  return 0;
}

int ZorAutoBaseVoxelGrid::GetTriangleCellRange(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond,
                                               const ZorMathPoint& iThird, int& oIMin, int& oIMax, int& oJMin, int& oJMax,
                                               int& oKMin, int& oKMax) const {
  int i[3], j[3], k[3];
  GetCellIndices(iFirst, i[0], j[0], k[0], true);
  GetCellIndices(iSecond, i[1], j[1], k[1], true);
  GetCellIndices(iThird, i[2], j[2], k[2], true);
  std::tie(oIMin, oIMax) = std::minmax({i[0], i[1], i[2]});
  std::tie(oJMin, oJMax) = std::minmax({j[0], j[1], j[2]});
  std::tie(oKMin, oKMax) = std::minmax({k[0], k[1], k[2]});
  return 0;
}

bool ZorAutoBaseVoxelGrid::IsTriangleInCell(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, const ZorMathPoint& iThird,
                                            int iI, int iJ, int iK) const {
  // Twelve directions are tried: the three axes and, seen along each of them, across the three
  // sides of the outline. True means that none shows a gap, which is less than a proof of contact.
  const GapTest test = MakeGapTest(*this, iFirst, iSecond, iThird);
  const Coordinates centre = CentreOf(*this, iI, iJ, iK);
  for (int axis = 0; axis < 3; ++axis)
    if (test.IsApartAlong(axis, centre) || test.IsApartSeenAlong(axis, centre)) return false;
  return true;
}

double ZorAutoBaseVoxelGrid::SquareDistanceToCell(const ZorMathPoint& iPoint, int iI, int iJ, int iK) const {
  const Coordinates point = CoordinatesOf(iPoint);
  const int cell[3] = {iI, iJ, iK};
  double sum = 0;
  for (int axis = 0; axis < 3; ++axis) {
    const double low = cell[axis] * _CellSize[axis] + _Origin[axis];
    // The distance to the nearer face, or 0 between the faces. For unit cell (0, 0, 0), origin 0
    // and point (3, 0.5, -2) the gaps are 2, 0 and 2, and the sum is 8.
    const double gap = std::max({low - point[axis], point[axis] - (low + _CellSize[axis]), 0.0});
    sum += gap * gap;
  }
  return sum;
}

std::span<const int> ZorAutoBaseVoxelGridContent::GetTriangles(int iI, int iJ, int iK) const {
  // iK needs no check, because the search doesn't find a layer outside the grid.
  if (iI < 0 || iI >= _Grid.GetNumberOfCells(0) || iJ < 0 || iJ >= _Grid.GetNumberOfCells(1)) return {};
  const std::size_t row =
      static_cast<std::size_t>(iI) * static_cast<std::size_t>(_Grid.GetNumberOfCells(1)) + static_cast<std::size_t>(iJ);
  const Cell *const first = _Cells.data() + _Rows[row], *const last = _Cells.data() + _Rows[row + 1];
  const Cell* const cell = std::lower_bound(first, last, iK, [](const Cell& other, int layer) { return other.Layer < layer; });
  if (cell == last || cell->Layer != iK) return {};
  // cell[1] exists even for the last cell, because DetachContent appends a closing one. The span
  // points into this content and must not outlive it.
  return std::span(_Triangles).subspan(cell->First, cell[1].First - cell->First);
}

std::unique_ptr<ZorAutoBaseVoxelGridBuilder> ZorAutoBaseVoxelGridBuilder::New(ZorTopOracle* iOracle, const ZorMathBox& iBox,
                                                                              double iSizeX, double iSizeY, double iSizeZ) {
  const double sizes[3] = {iSizeX, iSizeY, iSizeZ};
  double low[3], high[3], origin[3];
  int counts[3];
  if (!iBox.GetLimits(low, high)) return nullptr;
  for (int axis = 0; axis < 3; ++axis) {
    // Written as a negation so that NaN is refused too.
    if (!(sizes[axis] > 0)) return nullptr;
    const double extent = high[axis] - low[axis], count = std::max(1.0, std::ceil(extent / sizes[axis]));
    if (!(count <= MostRows)) return nullptr;
    counts[axis] = static_cast<int>(count);
    // What the whole cells have over the box is shared between both ends: for 0 to 10 with size 3,
    // four cells span 12, and the origin is -1.
    origin[axis] = low[axis] - (count * sizes[axis] - extent) / 2;
  }
  // Multiplied as doubles, since the product may exceed int.
  if (static_cast<double>(counts[0]) * counts[1] > MostRows) return nullptr;
  const ZorAutoBaseVoxelGrid grid({origin[0], origin[1], origin[2]}, iSizeX, iSizeY, iSizeZ, counts[0], counts[1], counts[2]);
  return std::unique_ptr<ZorAutoBaseVoxelGridBuilder>(new ZorAutoBaseVoxelGridBuilder(iOracle, grid));
}

// GetTriangles computes the same number on its own, so both must change together.
std::size_t ZorAutoBaseVoxelGridBuilder::RowOf(int iI, int iJ) const {
  return static_cast<std::size_t>(iI) * static_cast<std::size_t>(_Grid.GetNumberOfCells(1)) + static_cast<std::size_t>(iJ);
}

HRESULT ZorAutoBaseVoxelGridBuilder::AddTriangle(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond,
                                                 const ZorMathPoint& iThird, int iTriangle) {
  if (_IsDetached) {
    ZorQelnull();
    return E_FAIL;
  }
  int iMin, iMax, jMin, jMax, kMin, kMax;
  _Grid.GetTriangleCellRange(iFirst, iSecond, iThird, iMin, iMax, jMin, jMax, kMin, kMax);
  const std::size_t before = _Entries.size();

  // A gap seen along the third axis rules a whole row out.
  const GapTest test = MakeGapTest(_Grid, iFirst, iSecond, iThird);
  for (int i = iMin; i <= iMax; ++i)
    for (int j = jMin; j <= jMax; ++j) {
      // Any layer would do here, since the three tests on the next line use only the first two
      // coordinates.
      Coordinates centre = CentreOf(_Grid, i, j, kMin);
      if (test.IsApartAlong(0, centre) || test.IsApartAlong(1, centre) || test.IsApartSeenAlong(2, centre)) continue;
      for (int k = kMin; k <= kMax; ++k) {
        centre = CentreOf(_Grid, i, j, k);
        if (!test.IsApartAlong(2, centre) && !test.IsApartSeenAlong(0, centre) && !test.IsApartSeenAlong(1, centre))
          _Entries.push_back({RowOf(i, j), k, iTriangle});
      }
    }

  // Falls back to the whole clamped range, so that the triangle can still be found.
  if (_Entries.size() == before)  // it lies outside the grid
    for (int i = iMin; i <= iMax; ++i)
      for (int j = jMin; j <= jMax; ++j)
        for (int k = kMin; k <= kMax; ++k) _Entries.push_back({RowOf(i, j), k, iTriangle});
  return S_OK;
}

std::unique_ptr<ZorAutoBaseVoxelGridContent> ZorAutoBaseVoxelGridBuilder::DetachContent() {
  // Works once: later calls return null, and AddTriangle fails from then on.
  if (std::exchange(_IsDetached, true)) return nullptr;
  const std::vector<Entry> entries = [this] {
    std::vector<Entry> sorted = std::exchange(_Entries, {});
    std::sort(sorted.begin(), sorted.end(), [](const Entry& first, const Entry& second) {
      return std::tie(first.Row, first.Layer, first.Triangle) < std::tie(second.Row, second.Layer, second.Triangle);
    });
    return sorted;
  }();

  std::unique_ptr<ZorAutoBaseVoxelGridContent> content(new ZorAutoBaseVoxelGridContent(_Grid));
  content->_Rows.assign(RowOf(_Grid.GetNumberOfCells(0), 0) + 1, 0);
  content->_Triangles.reserve(entries.size());
  for (std::size_t i = 0; i < entries.size(); ++i) {
    if (i == 0 || entries[i].Row != entries[i - 1].Row || entries[i].Layer != entries[i - 1].Layer) {
      content->_Cells.push_back({entries[i].Layer, i});
      // Counted one place further on, so that the sum below turns counts into starts: rows with 2,
      // 0 and 1 cells give 0, 2, 0, 1 and then 0, 2, 2, 3.
      content->_Rows[entries[i].Row + 1]++;
    }
    content->_Triangles.push_back(entries[i].Triangle);
  }
  // Closes the range of the last cell; it is not counted and belongs to no row.
  content->_Cells.push_back({0, entries.size()});
  std::partial_sum(content->_Rows.begin(), content->_Rows.end(), content->_Rows.begin());
  return content;
}
