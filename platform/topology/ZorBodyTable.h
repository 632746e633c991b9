#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "math/ZorBoxTree.h"
#include "topology/ZorBody.h"
#include "topology/ZorCellIndex.h"

// The neighbours of every cell of a body, in plain arrays. Cells have an index from 0 within their dimension, in the order of
// GetCells. Inner code walks these spans; the list queries of cells and bodies are covers of them.
//
//   for (const ZorBodyTable::FaceUse& use : table.FacesOf(edgeIndex)) ... table.Faces()[use.Face] ... use.Side
class ZorPlatformAPI ZorBodyTable {
 public:
  struct FaceUse {  // one for each time that the edge stands in a loop
    std::int32_t Face;
    std::int16_t Side;  // +1 the face lies left of the edge
    std::int16_t Loop;  // from 0 in the face
  };
  explicit ZorBodyTable(const ZorBody& iBody);

  std::span<ZorVertex* const> Vertices() const { return _Vertices; }
  std::span<ZorEdge* const> Edges() const { return _Edges; }
  std::span<ZorFace* const> Faces() const { return _Faces; }
  std::span<ZorVolume* const> Volumes() const { return _Volumes; }

  int IndexOf(const ZorCell* iCell) const;  // -1 when the body does not hold it

  std::span<const FaceUse> FacesOf(int iEdge) const { return Row(_FaceUses, _FaceStarts, iEdge); }
  std::span<const std::int32_t> EdgesOf(int iVertex) const {
    return Row(_VertexEdges, _VertexStarts, iVertex);
  }  // a closed one once
  std::span<const std::int32_t> EdgesOfFace(int iFace) const {
    return Row(_FaceEdges, _FaceEdgeStarts, iFace);
  }  // each once, loop order
  // The shells of the body and of its volumes in which the face stands, and its sense in each of them: 2 when it is there in
  // both.
  std::span<ZorShell* const> ShellsOf(int iFace) const { return Row(_FaceShells, _FaceShellStarts, iFace); }
  std::span<const std::int16_t> SensesOf(int iFace) const { return Row(_FaceSenses, _FaceShellStarts, iFace); }

  // The faces, the edges that bound none and the vertices without an edge: all that is to be looked at round a place.
  struct Outside {
    std::vector<ZorCell*> Cells;
    ZorBoxTree Boxes;  // of these
  };
  const Outside& GetOutside() const;

 private:
  template <class T>
  class Numbering;
  class Builder;
  template <class T>
  static std::span<const T> Row(const std::vector<T>& iEntries, const std::vector<std::int32_t>& iStarts, int iRow) {
    const auto row = static_cast<std::size_t>(iRow);
    return {iEntries.data() + iStarts[row], iEntries.data() + iStarts[row + 1]};
  }
  std::vector<ZorVertex*> _Vertices;
  std::vector<ZorEdge*> _Edges;
  std::vector<ZorFace*> _Faces;
  std::vector<ZorVolume*> _Volumes;
  ZorOnDemand<ZorCellIndex> _Index;  // for cells that have another table's place
  std::vector<FaceUse> _FaceUses;
  std::vector<std::int32_t> _VertexEdges, _FaceEdges, _FaceStarts, _VertexStarts, _FaceEdgeStarts, _FaceShellStarts;
  std::vector<ZorShell*> _FaceShells;
  std::vector<std::int16_t> _FaceSenses;
  ZorOnDemand<Outside> _Outside;
};
