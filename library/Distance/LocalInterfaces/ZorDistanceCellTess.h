#pragma once

#include <memory>
#include <vector>

#include "Distance/ZorDistancePointOnCell.h"
#include "ZorDistanceFacet.h"
#include "mesh/ZorIPolyMesh.h"

// A face, edge or vertex in small pieces, each of which knows its parameters: triangles, segments or the point itself. A face
// that can't be meshed has none.
class ZorDistanceCellTess {
 public:
  struct Piece {
    int Corners[3] = {0, 0, 0};
    int Size = 0;
    double Deviation = 0;  // how far the true cell may lie from it
    double Length = 0;     // of the longest side
    int Triangle = 0;      // its number in the mesh of a face
  };

  // Of any cell. With a region, what lies outside isn't in the tree.
  static std::unique_ptr<ZorDistanceCellTess> New(ZorCell* iCell, double iSag, const ZorMathBox* iRegion = nullptr);
  virtual ~ZorDistanceCellTess() = default;
  const ZorDistanceTree& GetTree() const { return _Tree; }
  int GetNumberOfPieces() const { return static_cast<int>(_Pieces.size()); }
  const Piece& GetPiece(int iPiece) const { return _Pieces[static_cast<std::size_t>(iPiece)]; }
  ZorIPolyMesh* GetTriangles() const { return _Triangles; }  // of a face; else null
  int FindPiece(int iTriangle) const {
    return static_cast<int>(std::ranges::lower_bound(_Pieces, iTriangle, {}, &Piece::Triangle) - _Pieces.begin());
  }
  ZorDistanceFacet GetFacet(const Piece& iPiece, const ZorDistancePlacement* iPlacement = nullptr) const;
  double GetDeviation() const { return _Deviation; }  // the largest of all
  // The parameters of a point on a triangle or segment.
  ZorSurParam FindParam(const Piece& iPiece, const ZorMathPoint& iPoint) const;

 protected:
  ZorDistanceCellTess() = default;
  void BuildTree(const ZorMathBox* iRegion, std::span<const ZorDistanceDirSet> iNormals = {});
  ZorHandle<ZorIPolyMesh> _Triangles;
  std::vector<ZorMathPoint> _Points;
  std::vector<ZorSurParam> _Params;  // of the points; on an edge U alone
  std::vector<Piece> _Pieces;

 private:
  ZorDistanceTree _Tree;
  double _Deviation = 0;
};

class ZorDistanceFaceMesh final : public ZorDistanceCellTess {
 public:
  ZorDistanceFaceMesh(ZorFace* iFace, double iSag, const ZorMathBox* iRegion);

 private:
  std::vector<ZorDistanceDirSet> FindNormals(const ZorSurface& iSurface) const;
};
class ZorDistanceEdgeMesh final : public ZorDistanceCellTess {
 public:
  ZorDistanceEdgeMesh(ZorEdge* iEdge, double iSag, const ZorMathBox* iRegion);
};
class ZorDistanceVertexMesh final : public ZorDistanceCellTess {
 public:
  explicit ZorDistanceVertexMesh(const ZorVertex* iVertex);
};
