#pragma once

#include <memory>
#include <vector>

#include "ZorDistanceMesh.h"
#include "ZorDistanceOutline.h"

class ZorVolumePosition;

// A body made ready for distances. What a search needs is made when it first needs it, and stays for later ones: an outline that
// is enough for most pairs of bodies that lie apart, then boxes around all cells, and meshes of those that it comes near.
class ZorDistanceModel {
 public:
  explicit ZorDistanceModel(const ZorBody* iBody);
  ~ZorDistanceModel();
  bool IsOf(const ZorBody* iBody) const;  // and the body has not changed since

  const ZorBody* GetBody() const { return _Body; }
  const ZorDistanceOutline* GetOutline();  // null for bodies that are infinite or have no vertices

  void PrepareCells();  // for everything below; harmless when they are ready
  // Faces, then edges and vertices that bound nothing.
  ZorCell* GetCell(int iCell) const { return _Cells[static_cast<std::size_t>(iCell)]; }
  int GetNumberOfCells() const { return static_cast<int>(_Cells.size()); }
  const ZorDistanceMesh& GetMesh(int iCell);
  const ZorDistanceTree& GetTree() const { return _Tree; }
  const std::vector<ZorVertex*>& GetVertices() const { return _Vertices; }  // all but those at infinite ends
  const ZorDistanceTree& GetVertexTree() const { return _VertexTree; }
  const std::vector<ZorVertex*>& GetDomainVertices() const { return _DomainVertices; }  // one of each domain
  bool HasVolumes() const { return !_Volumes.empty(); }
  // The volume that holds the point, which is not on any border; or null.
  ZorCell* FindVolumeAround(const ZorMathPoint& iPoint);

 private:
  const ZorBody* _Body;
  std::uint64_t _ChangeMark;
  std::uint32_t _Tag;
  double _Sag = 0;
  bool _HasOutline, _HasCells = false;
  std::unique_ptr<ZorDistanceOutline> _Outline;
  std::vector<ZorCell*> _Cells;
  std::vector<std::unique_ptr<ZorDistanceMesh>> _Meshes;
  std::vector<ZorVertex*> _Vertices, _DomainVertices;
  std::vector<std::unique_ptr<ZorVolumePosition>> _Volumes;  // null for one with an open shell, which has no inside
  ZorDistanceTree _Tree, _VertexTree;
};

struct ZorDistancePair {
  double Distance = ZorMathInfinite;
  ZorDistanceSite Sites[2];  // on the lowest cells that carry the points, or in a volume
  bool IsFound() const { return Sites[0].Cell != nullptr; }
};

// The nearest two points of both bodies; none when they are not nearer than the bound. 0 where they meet or one holds the other.
// Of equally near pairs the same one every time. The reference point picks the place between infinite cells. The pair of an
// earlier search in the same models, wherever they stood then, makes it quicker.
ZorDistancePair ZorFindNearestPair(ZorDistanceModel& ioFirst, ZorDistanceModel& ioSecond, const ZorDistancePlacement& iPlacement,
                                   double iBound = ZorMathInfinite, const ZorMathPoint& iReference = {},
                                   const ZorDistancePair& iEarlier = {});

// The largest distance of a point of the second skin from its nearest foot on the first one. Points without a foot don't count.
ZorDistancePair ZorFindDeviation(ZorDistanceModel& ioFirst, const ZorBody* iSecond, const ZorDistancePlacement& iPlacement);
