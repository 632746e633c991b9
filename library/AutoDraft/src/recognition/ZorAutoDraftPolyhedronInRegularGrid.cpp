#include "AutoDraft/ZorAutoDraftPolyhedronInRegularGrid.h"

#include "math/ZorMathConstants.h"
#include "topology/ZorTopTools.h"

using Grid = ZorAutoDraftPolyhedronInRegularGrid;

const char* Grid::GetClassNameW() const { return "ZorAutoDraftPolyhedronInRegularGrid"; }
Grid* Grid::AsDraftPolyhedronInRegularGrid() { return this; }
bool Grid::Collide(ZorAutoBaseStructuringElement*, ZorListPtrZorAutoBaseCollision&, short) { return false; }

// Cells that go with the cone: low and wide.
static std::array<double, 3> ChooseCellSizes(const ZorMathBox& iBox, double iScale) {
  constexpr double smallest = 1;
  constexpr int layers = 8, columns = 16;
  const ZorMathVector extent = iBox.GetHigh() - iBox.GetLow();
  const double height = extent.Z > layers ? extent.Z / layers : smallest;
  const double width = std::max(height * iScale, smallest);
  return {std::max(width, extent.X / columns), std::max(width, extent.Y / columns), height};
}

static void DeleteInfos(const ZorAutoBaseStaticPolyhedron& iPolyhedron) {
  for (int triangle = 1; triangle <= iPolyhedron.GetNumberOfTriangles(); triangle++) delete iPolyhedron.GetTriangleInfo(triangle);
  for (int vertex = 1; vertex <= iPolyhedron.GetNumberOfVertices(); vertex++)
    for (auto* info = static_cast<ZorTessCldTessVertexInfo*>(iPolyhedron.GetVertex(vertex)); info;)
      delete std::exchange(info, info->Next());
}

std::unique_ptr<Grid> Grid::New(ZorTopOracle* iOracle, double iSag, ZorAutoDraftPolyLineSupport* iSupport, double iScale,
                                const ZorMathTransformation& iToDraftFrame, const ZorMathTransformation& iFromDraftFrame) {
  const ZorBody* const body = iSupport ? iSupport->GetBody(iOracle->RetrieveThreadContext()) : nullptr;
  if (!body) return nullptr;
  const ZorTemporary<ZorCldPolygon> polygon(body->GetFactory()->CreateCldPolygon(nullptr));
  const ZorTessSettings settings(static_cast<float>(iSag), static_cast<float>(ZorMathInfinite), static_cast<float>(ZorPIBY4), 0,
                                 2, 3);
  if (TesselateInCl(body, settings, polygon.get(), 1, 6, 0, iOracle->GetSoftwareConfiguration()) == 1) return nullptr;
  auto polyhedron = ZorAutoBaseStaticPolyhedron::New(iOracle, polygon.get(), 0, true, true, &iToDraftFrame);
  if (!polyhedron) return nullptr;

  ZorRawCollint excluded;
  const ZorListPtrZorFace drafts = ZorPersistentFace::GetListPOfPersistentFacesRepresentation(
      iOracle->RetrieveThreadContext(), iSupport->GetPersistentBody(), iSupport->GetExistingDraftFaces());
  if (drafts.Size() > 0)
    for (int triangle = 1; triangle <= polyhedron->GetNumberOfTriangles(); triangle++)
      if (drafts.Locate(static_cast<const ZorTessCldTessTriangleInfo*>(polyhedron->GetTriangleInfo(triangle))->GetFace()))
        excluded.Append(triangle);
  const ZorMathBox box = polyhedron->GetBox();
  const auto [sizeX, sizeY, sizeZ] = ChooseCellSizes(box, iScale);
  auto grid = ZorAutoBaseOrientedPolyhedronInGrid::New(iOracle, std::move(polyhedron), box, iToDraftFrame, iFromDraftFrame, sizeX,
                                                       sizeY, sizeZ, &excluded);
  if (grid) return std::unique_ptr<Grid>(new Grid(iOracle, iSupport, std::move(grid)));
  DeleteInfos(*polyhedron);
  return nullptr;
}

Grid::ZorAutoDraftPolyhedronInRegularGrid(ZorTopOracle* iOracle, ZorAutoDraftPolyLineSupport* iSupport,
                                          std::unique_ptr<ZorAutoBaseOrientedPolyhedronInGrid> iGrid)
    : ZorAutoBaseCollidablePolyhedron(iOracle),
      _Support(iSupport),
      _Grid(std::move(iGrid)),
      _LastVisits(static_cast<std::size_t>(_Grid->GetStaticPolyhedron().GetNumberOfTriangles()) + 1) {
  const ZorBody* const body = iSupport->GetBody(iOracle->RetrieveThreadContext());
  for (const ZorFace* const face : body->GetCells<ZorFace>()) {
    short onSurface = 1, inShell = 0;
    face->GetSurface(&onSurface);
    ZorTopTools::GetShell(body, face, &inShell);
    _Orientations[face] = onSurface * inShell;
  }
}

Grid::~ZorAutoDraftPolyhedronInRegularGrid() { DeleteInfos(GetStaticPolyhedron()); }

bool Grid::GetNormal(int iVertex, const ZorFace* iFace, ZorMathVector& oNormal) const {
  for (const ZorTessCldTessVertexInfo* info = GetVertexInfo(iVertex); info; info = info->Next()) {
    if (!iFace || info->GetFace() != iFace) continue;
    const auto orientation = _Orientations.find(iFace);
    if (orientation == _Orientations.end()) return false;
    oNormal = static_cast<double>(orientation->second) * *info->GetNormal();
    return true;
  }
  return false;
}

ZorAutoDraftTriangle Grid::GetTriangle(int iTriangle, int (&oVertices)[3]) const {
  const ZorAutoBaseStaticPolyhedron& polyhedron = GetStaticPolyhedron();
  polyhedron.GetTriangle(iTriangle, oVertices);
  return {{polyhedron.GetVertexPosition(oVertices[0]), polyhedron.GetVertexPosition(oVertices[1]),
           polyhedron.GetVertexPosition(oVertices[2])}};
}
