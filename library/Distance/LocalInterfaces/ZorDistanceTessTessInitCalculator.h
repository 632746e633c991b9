#pragma once

#include "ZorDistanceMinExactContext.h"

// Where two cells may be nearest inside both, as their meshes tell.
class ZorDistanceTessTessInitCalculator {
 public:
  ZorDistanceTessTessInitCalculator(ZorDistanceMinExactContext& ioContext, int iFirst, int iSecond);
  void Run();          // each place becomes an init of the context, the nearest about first
  bool FindAnyInit();  // whether there is one

 private:
  struct Part {
    ZorCell* Cell;
    const ZorDistanceCellTess& Mesh;
    const ZorDistanceCellTess::Piece& Piece;
  };
  Part GetPart(int iSide, int iPiece) const;
  void Visit();
  void ComparePieces(const Part& iFirst, const Part& iSecond);
  void ComparePoints(int iDense);

  ZorDistanceMinExactContext& _Context;
  const int _Cells[2];
  const ZorDistanceCellTess* _Meshes[2];
  bool _IsAnyEnough = false, _IsFound = false;
};
// The place of a point on a piece of a cell's mesh.
ZorDistancePointOnCell ZorFindSite(ZorCell* iCell, const ZorDistanceCellTess& iMesh, const ZorDistanceCellTess::Piece& iPiece,
                                   const ZorMathPoint& iPoint);
