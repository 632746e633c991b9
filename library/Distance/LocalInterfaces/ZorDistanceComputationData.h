#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "Distance/ZorCanonicalDistanceMinCellCell.h"
#include "ZorDistanceCellTess.h"
#include "ZorDistanceOutline.h"

class ZorVolumePosition;

// A body made ready for distances. What a search needs is made when it first needs it, and stays for later ones: an outline that
// is enough for most pairs of bodies that lie apart, then boxes around all cells, and meshes of those that it comes near.
class ZorDistanceComputationData {
 public:
  explicit ZorDistanceComputationData(const ZorBody* iBody);
  ~ZorDistanceComputationData();
  bool IsOf(const ZorBody* iBody) const;  // and the body has not changed since

  const ZorBody* GetBody() const { return _Body; }
  bool IsInfinite() const { return _IsInfinite; }
  const ZorDistanceOutline* GetOutline();  // null for bodies that are infinite or have no vertices

  void PrepareCells();  // for everything below; harmless when they are ready
  // Faces, then edges, then vertices without edges.
  ZorCell* GetCell(int iCell) const { return _Cells[static_cast<std::size_t>(iCell)]; }
  const ZorDistanceCellTess& GetMesh(int iCell);
  // Meshes that are made from now on hold nothing outside; those there were are forgotten.
  void SetRegion(const ZorMathBox& iRegion);
  // Faces without a mesh that the search needed.
  const std::vector<ZorFace*>& GetMissingFaces() const { return _MissingFaces; }
  void ForgetMissingFaces() { _MissingFaces.clear(); }
  enum class Form { Line, Plane, Ruled, Round };
  Form GetForm(int iCell) const { return _Forms[static_cast<std::size_t>(iCell)]; }
  const ZorCanonicalForm& GetCanonicalForm(int iCell);        // endless lines have none
  const ZorDistanceOutline::Part& GetOutlinePart(int iCell);  // where there is an outline
  const ZorDistanceTree& GetFaceTree() const { return _FaceTree; }
  const ZorDistanceTree& GetLineTree() const { return _LineTree; }  // of edges, and vertices without edges
  const std::vector<int>& GetUnboundedCells() const { return _Unbounded; }
  const std::vector<ZorVertex*>& GetVertices() const { return _Vertices; }  // all but those at infinite ends
  const ZorDistanceTree& GetVertexTree() const { return _VertexTree; }
  const std::vector<ZorListPtrZorCell>& GetDomainVertices() const { return _DomainVertices; }  // of each domain that has some
  bool HasVolumes() const { return !_Volumes.empty(); }
  // The volume that holds the point, which is not on any border; or null.
  ZorCell* FindVolumeAround(const ZorMathPoint& iPoint);

 private:
  const ZorBody* _Body;
  std::uint64_t _ChangeMark;
  std::uint32_t _Tag;
  double _Sag = 0;
  bool _IsInfinite, _HasCells = false;
  std::unique_ptr<ZorDistanceOutline> _Outline;
  std::vector<ZorCell*> _Cells;
  std::vector<std::unique_ptr<ZorDistanceCellTess>> _Meshes;
  std::optional<ZorMathBox> _Region;
  std::vector<std::unique_ptr<ZorDistanceOutline::Part>> _OutlineParts;
  std::vector<ZorFace*> _MissingFaces;
  std::vector<Form> _Forms;
  std::vector<ZorCanonicalForm> _CanonicalForms;
  std::vector<int> _Unbounded;
  std::vector<ZorVertex*> _Vertices;
  std::vector<ZorListPtrZorCell> _DomainVertices;
  std::vector<std::unique_ptr<ZorVolumePosition>> _Volumes;  // null for one with an open shell, which has no inside
  ZorDistanceTree _FaceTree, _LineTree, _VertexTree;
};
