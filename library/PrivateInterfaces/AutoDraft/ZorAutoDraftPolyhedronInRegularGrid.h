#pragma once

#include <unordered_map>
#include <vector>

#include "AutoBase/ZorAutoBasePolyhedronInGrid.h"
#include "AutoDraft/ZorAutoDraftConeTriangleIntersection.h"
#include "AutoDraft/ZorAutoDraftPolyLineSupport.h"

// A support as an obstacle for draft cones, in the draft frame.
class ZorBrindleTested ZorAutoDraftPolyhedronInRegularGrid : public ZorAutoBaseCollidablePolyhedron {
 public:
  // The scale is the tangent of the draft angle. Null when the support can't be tessellated. Faces that are drafts already are no
  // obstacles.
  static std::unique_ptr<ZorAutoDraftPolyhedronInRegularGrid> New(ZorTopOracle* iOracle, double iSag,
                                                                  ZorAutoDraftPolyLineSupport* iSupport, double iScale,
                                                                  const ZorMathTransformation& iToDraftFrame,
                                                                  const ZorMathTransformation& iFromDraftFrame);
  ~ZorAutoDraftPolyhedronInRegularGrid() override;
  const char* GetClassNameW() const override;
  bool Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) override;
  ZorAutoDraftPolyhedronInRegularGrid* AsDraftPolyhedronInRegularGrid() override;

  ZorAutoDraftPolyLineSupport* GetSupport() const { return _Support; }
  const ZorAutoBaseOrientedPolyhedronInGrid& GetGrid() const { return *_Grid; }
  const ZorAutoBaseStaticPolyhedron& GetStaticPolyhedron() const { return _Grid->GetStaticPolyhedron(); }
  ZorFace* GetFace(int iTriangle) const {
    return static_cast<const ZorTessCldTessTriangleInfo*>(GetStaticPolyhedron().GetTriangleInfo(iTriangle))->GetFace();
  }
  ZorAutoDraftTriangle GetTriangle(int iTriangle, int (&oVertices)[3]) const;
  ZorAutoDraftTriangle GetTriangle(int iTriangle) const {
    int vertices[3];
    return GetTriangle(iTriangle, vertices);
  }
  const ZorTessCldTessVertexInfo* GetVertexInfo(int iVertex) const {
    return static_cast<const ZorTessCldTessVertexInfo*>(GetStaticPolyhedron().GetVertex(iVertex));
  }
  // Of the shell at a vertex, in the model frame; false when the vertex isn't on the face.
  bool GetNormal(int iVertex, const ZorFace* iFace, ZorMathVector& oNormal) const;

  // Calls iVisit(triangle) for each triangle that a cone may meet, once, until it answers false. The cone opens from the apex
  // along Z (orientation 1) or against it, with the scale as tangent.
  template <class Visit>
  void VisitTriangles(const ZorMathPoint& iApex, int iOrientation, double iScale, const Visit& iVisit) const;

 private:
  ZorAutoDraftPolyhedronInRegularGrid(ZorTopOracle* iOracle, ZorAutoDraftPolyLineSupport* iSupport,
                                      std::unique_ptr<ZorAutoBaseOrientedPolyhedronInGrid> iGrid,
                                      std::unordered_map<const ZorFace*, int> iOrientations);

  ZorAutoDraftPolyLineSupport* _Support;
  std::unique_ptr<ZorAutoBaseOrientedPolyhedronInGrid> _Grid;
  std::unordered_map<const ZorFace*, int> _Orientations;  // of the surfaces in the shell
  mutable std::vector<int> _LastVisits;                   // of each triangle
  mutable int _Visits = 0;
};

template <class Visit>
void ZorAutoDraftPolyhedronInRegularGrid::VisitTriangles(const ZorMathPoint& iApex, int iOrientation, double iScale,
                                                         const Visit& iVisit) const {
  const ZorAutoBaseVoxelGrid& grid = _Grid->GetGrid();
  int i = 0, j = 0, layer = 0;
  grid.GetCellIndices(iApex, i, j, layer, true);
  ++_Visits;
  for (; layer >= 0 && layer < grid.GetNumberOfCells(2); layer += iOrientation) {
    const double end = grid.GetOrigin().Z + grid.GetCellSize(2) * (iOrientation > 0 ? layer + 1 : layer);
    const double radius = std::max((end - iApex.Z) * iOrientation, 0.) * iScale;
    const ZorMathVector reach(radius, radius, 0);
    int low[3], high[3];
    grid.GetCellIndices(iApex - reach, low[0], low[1], low[2], true);
    grid.GetCellIndices(iApex + reach, high[0], high[1], high[2], true);
    for (i = low[0]; i <= high[0]; i++)
      for (j = low[1]; j <= high[1]; j++)
        for (const int triangle : _Grid->GetTriangles(i, j, layer)) {
          int& last = _LastVisits[static_cast<std::size_t>(triangle)];
          if (std::exchange(last, _Visits) != _Visits && !iVisit(triangle)) return;
        }
  }
}
