#pragma once

#include <memory>
#include <optional>

#include "ZorRayBoxTree.h"
#include "mesh/ZorPolyMeshTree.h"
#include "mesh/ZorTessSettings.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "topology/ZorBody.h"

// A body as rays see it, in its own coordinates; all its placements share it. What a ray has not come near is not meshed.
class ZorPickShape {
 public:
  ZorPickShape(const ZorBody* iBody, const ZorTessSettings& iSettings, ZorSoftwareConfiguration* iConfiguration)
      : _Body(const_cast<ZorBody*>(iBody)), _Settings(iSettings), _Configuration(iConfiguration) {}

  ZorBody* GetBody() const { return _Body; }
  const ZorTessSettings& GetSettings() const { return _Settings; }
  // Begins anew when the body has changed since the last ray.
  void Refresh();

  struct Mesh {
    ZorHandle<ZorIPolyMesh> Triangles;
    std::optional<ZorPolyMeshTree> Tree;
  };
  struct Cell {
    ZorCell* Object;
    // Made by the first ray that comes near. Empty when the cell can't be meshed.
    std::optional<std::vector<ZorMathPoint>> Polyline = {};  // of an edge
    std::unique_ptr<Mesh> Surface = {};                      // of a face
    std::vector<ZorGeometry*> Owners = {};                   // made by the first hit
  };
  std::vector<Cell>& GetCells() { return _Cells; }
  // Both tell places in the list of cells. Edges have a tree of their own: without an aperture no ray hits them.
  const ZorRayBoxTree& GetTree() const { return _Tree; }
  const ZorRayBoxTree& GetEdgeTree() const { return _EdgeTree; }

  const std::vector<ZorMathPoint>& GetPolyline(Cell& ioEdge) const;
  const Mesh& GetMesh(Cell& ioFace) const;
  // All faces in one tree, quicker to ask than face by face. Made once rays have come often enough to pay for it, and only for
  // closed skins; null otherwise.
  struct Whole {
    ZorHandle<ZorIPolyMesh> Triangles;
    ZorPolyMeshTree Tree;
    std::vector<int> Cells;  // of each triangle
  };
  const Whole* FindWhole();
  // The wires, shells and volumes above the cell, and the body, each once.
  const std::vector<ZorGeometry*>& GetOwners(Cell& ioCell) const;

 private:
  ZorHandle<ZorBody> _Body;
  ZorTessSettings _Settings;
  ZorSoftwareConfiguration* _Configuration;
  std::uint64_t _ChangeMark = 0;
  std::vector<Cell> _Cells;  // vertices, edges, faces
  ZorRayBoxTree _Tree, _EdgeTree;
  std::optional<Whole> _Whole;
  std::size_t _RaysBeforeWhole = 0;

  bool IsClosedSkin() const;
  void MakeWhole();
};
