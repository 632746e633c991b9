// Joins grids of 10 to 10,000 patches, each on a surface of its own. The time for each patch should not grow.

#include <memory>

#include "Support.h"
#include "ZorTopConcatenateSurOperator.h"
#include "topology/ZorTopBuilder.h"

namespace {

// Times the joining of a flat grid of unit faces at four sizes, to show how the cost for each
// patch changes with their number. Grid makes the vertices first, then the edges, then the faces,
// since each stage looks up what the one before has stored. Neighbouring faces share their edge,
// so the faces form one connected body, Skin. For each size, main builds a grid in a container of
// its own and runs new joining operators on all its faces.
class Grid {
 public:
  Grid(ZorGeoFactory* iFactory, int iColumns, int iRows) : _Factory(iFactory), _Builder(iFactory), _Columns(iColumns) {
    for (int row = 0; row <= iRows; row++)
      for (int column = 0; column <= iColumns; column++) _Vertices.push_back(_Builder.CreateVertex(ZorMathPoint(column, row, 0)));
    // Null stands where no edge leaves the last column or row, so that both lists keep the
    // vertices' numbering and Place serves all three.
    for (int row = 0; row <= iRows; row++)
      for (int column = 0; column <= iColumns; column++) {
        _Across.push_back(column < iColumns ? MakeEdge(At(column, row), At(column + 1, row)) : nullptr);
        _Along.push_back(row < iRows ? MakeEdge(At(column, row), At(column, row + 1)) : nullptr);
      }
    ZorListPtrZorCell faces;
    for (int row = 0; row < iRows; row++)
      for (int column = 0; column < iColumns; column++) faces.Append(MakeFace(column, row));
    Skin = _Builder.CreateBody(faces);
  }
  ZorBody* Skin;

 private:
  // Counts row by row with one more vertex than columns: with 5 columns, place (2, 1) is 2 + 1 * 6
  // = 8.
  std::size_t Place(int iColumn, int iRow) const { return static_cast<std::size_t>(iColumn + iRow * (_Columns + 1)); }
  ZorVertex* At(int iColumn, int iRow) const { return _Vertices[Place(iColumn, iRow)]; }
  ZorEdge* MakeEdge(ZorVertex* iFrom, ZorVertex* iTo) {
    ZorLine* const line = _Factory->CreateLine(iFrom->GetPoint(), iTo->GetPoint());
    ZorEdgeCurve* const curve = _Factory->CreateSimCurve(line);
    return _Builder.CreateEdge(curve, 1, iFrom, curve->CreateParam(0), iTo, curve->CreateParam(1));
  }
  ZorFace* MakeFace(int iColumn, int iRow) {
    // Runs around the face, the last two edges backwards. The edge between faces (0, 0) and (1, 0)
    // is thus used with 1 by the first and -1 by the second.
    const ZorCellUse edges[] = {{_Across[Place(iColumn, iRow)], 1, nullptr},
                                {_Along[Place(iColumn + 1, iRow)], 1, nullptr},
                                {_Across[Place(iColumn, iRow + 1)], -1, nullptr},
                                {_Along[Place(iColumn, iRow)], -1, nullptr}};
    ZorPlane* const plane =
        _Factory->CreatePlane(ZorMathPlane(At(iColumn, iRow)->GetMathPoint(), ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0)));
    return _Builder.CreateFace(plane, 1, ZorListPtr<ZorDomain>(_Builder.CreateWire(edges)));
  }

  ZorGeoFactory* _Factory;
  ZorTopBuilder _Builder;
  int _Columns;
  std::vector<ZorVertex*> _Vertices;
  std::vector<ZorEdge*> _Across, _Along;
};

}  // namespace

int main() {
  for (const auto& [columns, rows] : {std::pair(5, 2), std::pair(10, 10), std::pair(40, 25), std::pair(100, 100)}) {
    ZorGeoFactory* const factory = ZorCreateQelContainer();
    ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
    const Grid grid(factory, columns, rows);
    const ZorListPtrZorFace faces = grid.Skin->GetCells<ZorFace>();
    // Creating and destroying the operator counts in the time, as each run needs a fresh one.
    const auto timeOf = [&](int runs, const auto& work) {
      return TimeOf(runs, [&] {
        const std::unique_ptr<ZorTopConcatenateSurOperator> joining(
            ZorCreateTopConcatenateSurOperator(factory, &data, grid.Skin, 1, &faces));
        joining->SetTolerance(0.01);
        work(*joining);
      });
    };
    double deformation = 0;
    const double laidOut = timeOf(3, [&](ZorTopConcatenateSurOperator& joining) { joining.ComputeDeformation(deformation); });
    const double whole = timeOf(1, [](ZorTopConcatenateSurOperator& joining) { joining.Run(); });
    const int patches = columns * rows;
    // Milliseconds times 1000 over patches gives microseconds: 50 ms for 10,000 patches are 5 us
    // for each.
    std::printf("%5d patches: laid out and fitted %8.2f ms, %.2f us for each; with the new body %8.2f ms, %.2f us for each\n",
                patches, laidOut, 1000 * laidOut / patches, whole, 1000 * whole / patches);
    ZorCloseQelContainer(factory);
  }
}
