/*
 * Tessellates a support's body, moves it into the draft frame and spreads it over a regular grid
 * of cells. New decides which triangles stay out of the grid: degenerate ones, those on existing
 * drafts or ground faces and, if a switch asks for it, those that are moldable already. The
 * orientations it finds for the faces are kept with the grid, since the normals in the
 * tessellation infos need them, both in New and in later calls of GetNormal. The infos are bare
 * pointers in the static polyhedron, and the destructor deletes them.
 */
#include "AutoDraft/ZorAutoDraftPolyhedronInRegularGrid.h"

#include <algorithm>
#include <cmath>

#include "Registration/ZorBrindleLoad.h"
#include "math/ZorMathConstants.h"
#include "topology/ZorTopTools.h"

using Grid = ZorAutoDraftPolyhedronInRegularGrid;

const char* Grid::GetClassNameW() const { return "ZorAutoDraftPolyhedronInRegularGrid"; }
Grid* Grid::AsDraftPolyhedronInRegularGrid() { return this; }
// Reports no collision, whatever the element, and leaves the list untouched.
bool Grid::Collide(ZorAutoBaseStructuringElement*, ZorListPtrZorAutoBaseCollision&, short) { return false; }

// Cells that go with the cone: low and wide.
static std::array<double, 3> ChooseCellSizes(const ZorMathBox& iBox, double iScale) {
  constexpr double smallest = 1;
  // At most 8 layers and 16 columns each way, and no size below 1, so that a flat box gets no
  // empty cells. A box of 160 x 80 x 40 with scale 0.1 gives height 40 / 8 = 5, width max(0.5, 1)
  // = 1 and so cells of 10 x 5 x 5.
  constexpr int layers = 8, columns = 16;
  const ZorMathVector extent = iBox.GetHigh() - iBox.GetLow();
  const double height = extent.Z > layers ? extent.Z / layers : smallest;
  const double width = std::max(height * iScale, smallest);
  return {std::max(width, extent.X / columns), std::max(width, extent.Y / columns), height};
}

// Triangles and vertices count from 1. Each vertex holds a chain of infos, so the next one is
// fetched before the current one is deleted.
static void DeleteInfos(const ZorAutoBaseStaticPolyhedron& iPolyhedron) {
  for (int triangle = 1; triangle <= iPolyhedron.GetNumberOfTriangles(); triangle++) delete iPolyhedron.GetTriangleInfo(triangle);
  for (int vertex = 1; vertex <= iPolyhedron.GetNumberOfVertices(); vertex++)
    for (auto* info = static_cast<ZorTessCldTessVertexInfo*>(iPolyhedron.GetVertex(vertex)); info;)
      delete std::exchange(info, info->Next());
}

namespace {
using Orientations = std::unordered_map<const ZorFace*, int>;

Orientations FindOrientations(const ZorBody* iBody) {
  Orientations orientations;
  for (const ZorFace* const face : iBody->GetCells<ZorFace>()) {
    short onSurface = 1, inShell = 0;
    face->GetSurface(&onSurface);
    ZorTopTools::GetShell(iBody, face, &inShell);
    // The sense of the surface in the face and that of the face in the shell make one factor: -1
    // and -1 cancel out to 1.
    orientations[face] = onSurface * inShell;
  }
  return orientations;
}

bool FindNormal(const ZorAutoBaseStaticPolyhedron& iPolyhedron, const Orientations& iOrientations, int iVertex,
                const ZorFace* iFace, ZorMathVector& oNormal) {
  // A vertex where faces meet has several infos in its chain, and iFace picks the one whose normal
  // counts. With no face, no such info or no known orientation the answer is false and oNormal is
  // not set.
  for (auto* info = static_cast<const ZorTessCldTessVertexInfo*>(iPolyhedron.GetVertex(iVertex)); info; info = info->Next()) {
    if (!iFace || info->GetFace() != iFace) continue;
    const auto orientation = iOrientations.find(iFace);
    if (orientation == iOrientations.end()) return false;
    oNormal = static_cast<double>(orientation->second) * *info->GetNormal();
    return true;
  }
  return false;
}

ZorAutoDraftTriangle GetPlaces(const ZorAutoBaseStaticPolyhedron& iPolyhedron, int iTriangle, int (&oVertices)[3]) {
  iPolyhedron.GetTriangle(iTriangle, oVertices);
  return {{iPolyhedron.GetVertexPosition(oVertices[0]), iPolyhedron.GetVertexPosition(oVertices[1]),
           iPolyhedron.GetVertexPosition(oVertices[2])}};
}

// Each corner lies where the face leaves the mould.
bool IsMoldable(const ZorAutoBaseStaticPolyhedron& iPolyhedron, const Orientations& iOrientations, int iTriangle,
                const ZorFace* iFace, const ZorMathVector& iPull, double iSine) {
  int corners[3];
  iPolyhedron.GetTriangle(iTriangle, corners);
  // All three corners must lean enough. With a sine of 0.0995 a product of -0.2 passes and one of
  // -0.05 does not. A corner without a normal fails too, so its triangle stays in the grid.
  return std::ranges::all_of(corners, [&](int corner) {
    ZorMathVector normal;
    return FindNormal(iPolyhedron, iOrientations, corner, iFace, normal) && normal * iPull <= -iSine;
  });
}
}  // namespace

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
  // Faces whose triangles stay out of the grid: existing drafts, to which the ground faces are
  // added.
  ZorListPtrZorFace open = ZorPersistentFace::GetListPOfPersistentFacesRepresentation(
      iOracle->RetrieveThreadContext(), iSupport->GetPersistentBody(), iSupport->GetExistingDraftFaces());
  open.Append(iSupport->GetGroundFaces());
  Orientations orientations = FindOrientations(body);
  const bool onlyUnmoldable = ZorSwitch.OnlyUnmolTriangles && iSupport->GetMoldability() == PartlyMoldable;
  // The normals in the infos are not moved into the draft frame, so the Z axis of that frame is
  // brought back to them. Side -1 pulls the other way.
  const ZorMathVector pull = iFromDraftFrame * ZorMathVector(0, 0, iSupport->GetSide() == -1 ? -1 : 1);
  // iScale is a slope, the tangent of the angle, while the products of normals need its sine: 0.1
  // gives about 0.0995.
  const double sine = std::sin(std::atan(iScale));
  const double resolution = iOracle->Tolerance().Length();
  for (int triangle = 1; triangle <= polyhedron->GetNumberOfTriangles(); triangle++) {
    int corners[3];
    ZorFace* const face = static_cast<const ZorTessCldTessTriangleInfo*>(polyhedron->GetTriangleInfo(triangle))->GetFace();
    if (ZorAutoDraftConeTriangleIntersection::IsDegenerate(GetPlaces(*polyhedron, triangle, corners), resolution) ||
        open.Locate(face) || (onlyUnmoldable && IsMoldable(*polyhedron, orientations, triangle, face, pull, sine)))
      excluded.Append(triangle);
  }
  const ZorMathBox box = polyhedron->GetBox();
  const auto [sizeX, sizeY, sizeZ] = ChooseCellSizes(box, iScale);
  auto grid = ZorAutoBaseOrientedPolyhedronInGrid::New(iOracle, std::move(polyhedron), box, iToDraftFrame, iFromDraftFrame, sizeX,
                                                       sizeY, sizeZ, &excluded);
  if (grid) return std::unique_ptr<Grid>(new Grid(iOracle, iSupport, std::move(grid), std::move(orientations)));
  DeleteInfos(*polyhedron);
  return nullptr;
}

// _LastVisits takes its size from _Grid, so _Grid has to be initialised before it. The extra place
// lets a triangle's number, which starts at 1, serve as index.
Grid::ZorAutoDraftPolyhedronInRegularGrid(ZorTopOracle* iOracle, ZorAutoDraftPolyLineSupport* iSupport,
                                          std::unique_ptr<ZorAutoBaseOrientedPolyhedronInGrid> iGrid, Orientations iOrientations)
    : ZorAutoBaseCollidablePolyhedron(iOracle),
      _Support(iSupport),
      _Grid(std::move(iGrid)),
      _Orientations(std::move(iOrientations)),
      _LastVisits(static_cast<std::size_t>(_Grid->GetStaticPolyhedron().GetNumberOfTriangles()) + 1) {}

// Members are destroyed after this body has run, so the static polyhedron is still there to lead
// to its infos.
Grid::~ZorAutoDraftPolyhedronInRegularGrid() { DeleteInfos(GetStaticPolyhedron()); }

bool Grid::GetNormal(int iVertex, const ZorFace* iFace, ZorMathVector& oNormal) const {
  return FindNormal(GetStaticPolyhedron(), _Orientations, iVertex, iFace, oNormal);
}

// oVertices receives the vertex numbers that GetNormal takes, in the order of the returned
// corners.
ZorAutoDraftTriangle Grid::GetTriangle(int iTriangle, int (&oVertices)[3]) const {
  return GetPlaces(GetStaticPolyhedron(), iTriangle, oVertices);
}
