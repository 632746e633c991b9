#pragma once

#include <vector>

#include "Distance/ZorDistancePointOnCell.h"
#include "ZorDistanceFacet.h"

// A face, edge or vertex in small pieces, each of which knows its parameters: triangles, segments or the point itself. A face
// that can't be meshed has none.
class ZorDistanceCellTess {
 public:
  struct Piece {
    int Corners[3] = {0, 0, 0};
    int Size = 0;
    double Deviation = 0;  // how far the true cell may lie from it
    double Length = 0;     // of the longest side
  };

  ZorDistanceCellTess(ZorCell* iCell, double iSag);
  const ZorDistanceTree& GetTree() const { return _Tree; }
  int GetNumberOfPieces() const { return static_cast<int>(_Pieces.size()); }
  const Piece& GetPiece(int iPiece) const { return _Pieces[static_cast<std::size_t>(iPiece)]; }
  const std::vector<ZorMathPoint>& GetPoints() const { return _Points; }
  const std::vector<ZorSurParam>& GetParams() const { return _Params; }  // of the points; on an edge U alone
  ZorDistanceFacet GetFacet(const Piece& iPiece, const ZorDistancePlacement* iPlacement = nullptr) const;
  double GetDeviation() const { return _Deviation; }  // the largest of all
  // The parameters of a point on a triangle or segment.
  ZorSurParam FindParam(const Piece& iPiece, const ZorMathPoint& iPoint) const;

 private:
  void AddFace(ZorFace* iFace, double iSag);
  void AddEdge(ZorEdge* iEdge, double iSag);
  std::vector<ZorDistanceDirSet> FindNormals(const ZorSurface& iSurface) const;
  std::vector<ZorMathPoint> _Points;
  std::vector<ZorSurParam> _Params;
  std::vector<Piece> _Pieces;
  ZorDistanceTree _Tree;
  double _Deviation = 0;
};
