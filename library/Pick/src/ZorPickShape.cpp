/*
 * Keeps what picking needs of a body: its vertices, edges and faces with two box trees over them,
 * and for each cell a polyline, mesh or owner list worked out on first demand. Refresh fills the
 * cell list that the rest relies on, and starts afresh when the body's change mark differs.
 * FindWhole counts its calls and at length has the face meshes joined into one.
 */
#include "ZorPickShape.h"

#include <algorithm>

#include "mesh/ZorCurveTessellator.h"
#include "mesh/ZorTessPolyMeshTessellator.h"
#include "system/ZorError.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

static constexpr std::size_t RaysForEachFace = 20;

void ZorPickShape::Refresh() {
  if (_ChangeMark == _Body->GetChangeMark()) return;
  _ChangeMark = _Body->GetChangeMark();
  _Cells.clear();
  std::vector<ZorMathBox> boxes, edgeBoxes;  // one for each cell, empty where the other tree has it
  for (const int dimension : {0, 1, 2})
    for (ZorCell* cell : _Body->GetCells(dimension)) {
      _Cells.push_back({cell});
      boxes.push_back(dimension == 1 ? ZorMathBox() : cell->GetBoundingBox());
      edgeBoxes.push_back(dimension == 1 ? cell->GetBoundingBox() : ZorMathBox());
    }
  // Both box lists run parallel to _Cells, so one place means the same cell in either.
  _Tree = ZorRayBoxTree(boxes);
  _EdgeTree = ZorRayBoxTree(edgeBoxes);
  _Whole.reset();
  // With 6 faces this is 120, so the 120th call of FindWhole builds the joined mesh. Without faces
  // it is 0 and none is built.
  _RaysBeforeWhole = RaysForEachFace * static_cast<std::size_t>(_Body->GetCells(2).Size());
}

bool ZorPickShape::IsClosedSkin() const {
  for (int i = 1; i <= _Body->GetNumberOfDomains(); i++)
    if (_Body->GetDomain(i)->GetDimension() < 2) return false;
  return std::ranges::all_of(
      _Cells, [&](const Cell& cell) { return cell.Object->GetDimension() != 1 || cell.Object->GetBounded(_Body).Size() > 1; });
}

// Leaves _Whole empty when the skin is open or a face has no mesh. The countdown has then run out,
// so no new attempt comes before Refresh sees a change.
void ZorPickShape::MakeWhole() {
  if (!IsClosedSkin()) return;
  // Meshes number points and triangles from 1, so entry 0 of each list is a filler.
  std::vector<ZorMathPoint> points(1);
  std::vector<ZorPolyTriangle> triangles(1);
  std::vector<int> cells(1);
  for (std::size_t place = 0; place < _Cells.size(); place++) {
    if (_Cells[place].Object->GetDimension() != 2) continue;
    const ZorIPolyMesh* const mesh = GetMesh(_Cells[place]).Triangles;
    if (!mesh) return;
    // If the first face brings 4 points, the list holds 5 and the second face gets shift 4: its
    // corner 1 becomes point 5.
    const auto shift = static_cast<int>(points.size()) - 1;
    points.insert(points.end(), mesh->GetPoints().begin() + 1, mesh->GetPoints().end());
    for (int triangle = 1; triangle <= mesh->GetLargestTriangle(); triangle++) {
      if (!mesh->IsTriangle(triangle)) continue;
      const int(&corners)[3] = mesh->GetTriangle(triangle).Vertex;
      triangles.push_back({{corners[0] + shift, corners[1] + shift, corners[2] + shift}, {}});
      // Pushed in step with the triangles, so a joined triangle's number gives the place of its
      // face.
      cells.push_back(static_cast<int>(place));
    }
  }
  const auto whole = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  whole->Assign(std::move(points), std::move(triangles));
  _Whole.emplace(whole, ZorPolyMeshTree(*whole), std::move(cells));
}

const ZorPickShape::Whole* ZorPickShape::FindWhole() {
  if (_RaysBeforeWhole > 0 && --_RaysBeforeWhole == 0) MakeWhole();
  return _Whole ? &*_Whole : nullptr;
}

const std::vector<ZorMathPoint>& ZorPickShape::GetPolyline(Cell& ioEdge) const {
  if (ioEdge.Polyline) return *ioEdge.Polyline;
  // Set before the work, so an edge that fails keeps an empty polyline and isn't tried again.
  std::vector<ZorMathPoint>& polyline = ioEdge.Polyline.emplace();
  const auto* const edge = static_cast<const ZorEdge*>(ioEdge.Object);
  try {
    ZorCurveTessellator tessellator(_Settings.GetSag(), _Settings.GetAngle());
    tessellator.SetStep(_Settings.GetStep());
    tessellator.AddCurve(edge->GetEdgeCurve(), edge->GetLimits());
    tessellator.Run();
    if (const ZorMathSetOfPointsND* const points = tessellator.GetCurve())
      for (int i = 0; i < points->GetNumberOfPoints(); i++) {
        const double* const point = points->GetPoint(i);
        polyline.emplace_back(point[0], point[1], point[2]);
      }
  } catch (ZorXHContext&) {
    polyline.clear();  // one edge that can't be seen doesn't hide the others
  }
  return polyline;
}

const ZorPickShape::Mesh& ZorPickShape::GetMesh(Cell& ioFace) const {
  if (ioFace.Surface) return *ioFace.Surface;
  // A face that can't be meshed keeps this entry with null Triangles, which MakeWhole checks for
  // and which prevents another attempt.
  ioFace.Surface = std::make_unique<Mesh>();
  try {
    const ZorTemporary<ZorBody> alone(ZorTopBuilder(_Body->GetFactory()).CreateBody(ZorListPtr<ZorCell>(ioFace.Object)));
    const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
    if (ZorTessPolyMeshTessellator::Compute(alone.get(), _Settings, 6, mesh, nullptr, _Configuration, "Brindle") == 0) {
      ioFace.Surface->Triangles = mesh;
      ioFace.Surface->Tree.emplace(*mesh);
    }
  } catch (ZorXHContext&) {
  }
  return *ioFace.Surface;
}

// Climbs from the cell to what contains it, nearest first. The body always comes last, so an empty
// list can only mean not yet worked out.
const std::vector<ZorGeometry*>& ZorPickShape::GetOwners(Cell& ioCell) const {
  std::vector<ZorGeometry*>& owners = ioCell.Owners;
  if (!owners.empty()) return owners;
  const auto add = [&](ZorGeometry* owner) {
    if (std::ranges::find(owners, owner) == owners.end()) owners.push_back(owner);
  };
  std::vector<ZorCell*> cells{ioCell.Object};
  // The list grows during the loop, so it is walked by index; climb refuses duplicates, which ends
  // the walk.
  for (std::size_t next = 0; next < cells.size(); next++) {
    const auto climb = [&](ZorCell* above) {
      if (above && std::ranges::find(cells, above) == cells.end()) cells.push_back(above);
    };
    ZorCell* const cell = cells[next];
    if (cell->GetDimension() == 3) add(cell);
    for (ZorDomain* domain : cell->GetDomains(_Body)) {
      if (domain->GetDimension() == 1 || domain->GetDimension() == 2) add(domain);
      climb(domain->GetOwner(_Body));
    }
    if (cell->GetDimension() == 0)
      for (const ZorCellUse& use : cell->GetBounded(_Body)) climb(use.Cell);
  }
  add(_Body);
  return owners;
}
