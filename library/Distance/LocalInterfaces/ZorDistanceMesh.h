#pragma once

#include <vector>

#include "ZorDistanceFacet.h"
#include "ZorDistanceSite.h"

// A face, edge or vertex in small pieces, each of which knows its parameters: triangles, segments or the point itself.
class ZorDistanceMesh {
 public:
  struct Border {
    ZorEdge* Edge = nullptr;  // along this side of the piece
    double Params[2] = {0, 0};
  };
  struct Piece {
    int Corners[3] = {0, 0, 0};
    int Size = 0;
    double Deviation = 0;  // how far the true cell may lie from it
    double Length = 0;     // of the longest side
    Border Borders[3];     // side i runs from corner i to the next one
  };

  ZorDistanceMesh(ZorCell* iCell, double iSag);
  const ZorDistanceTree& GetTree() const { return _Tree; }
  const Piece& GetPiece(int iPiece) const { return _Pieces[static_cast<std::size_t>(iPiece)]; }
  const std::vector<ZorMathPoint>& GetPoints() const { return _Points; }
  const std::vector<ZorSurParam>& GetParams() const { return _Params; }  // of the points of a face
  ZorDistanceFacet GetFacet(const Piece& iPiece, const ZorDistancePlacement* iPlacement = nullptr) const;
  ZorDistanceFacet GetSide(const Piece& iPiece, int iSide, const ZorDistancePlacement* iPlacement = nullptr) const;
  double GetDeviation() const { return _Deviation; }  // the largest of all
  bool IsFlat() const { return _IsFlat; }
  // The parameters of a point on a triangle.
  ZorSurParam FindParam(const Piece& iPiece, const ZorMathPoint& iPoint) const;

 private:
  void AddFace(ZorFace* iFace, double iSag);
  void AddEdge(ZorEdge* iEdge, double iSag);
  std::vector<ZorMathPoint> _Points;
  std::vector<ZorSurParam> _Params;
  std::vector<Piece> _Pieces;
  ZorDistanceTree _Tree;
  double _Deviation = 0;
  bool _IsFlat = false;
};
