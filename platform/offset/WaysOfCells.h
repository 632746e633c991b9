#pragma once

#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/ZorEngineAccess.h"
#include "offset/MovedFaces.h"
#include "topology/ZorBodyTable.h"

// How far each cell of the original has moved at least, on one side of it.
class WaysOfCells {
 public:
  WaysOfCells(const ZorBody* iBody, const FaceMoves& iMoves) : _Table(iBody->GetTable()) {
    for (const ZorFace* face : _Table.Faces()) {
      _OfFaces.push_back(iMoves.Offset(TopoDS::Face(ShapeOf(face))));
      Longest = std::max(Longest, std::abs(_OfFaces.back()));
    }
  }
  double Of(const ZorCell* iCell, bool iIsOutside) const {
    const int index = _Table.IndexOf(iCell);
    if (iCell->GetDimension() == 2) return OfFace(index, iIsOutside);
    if (iCell->GetDimension() == 1) return OfEdge(index, iIsOutside);
    double least = Longest;
    for (const int edge : _Table.EdgesOf(index)) least = std::min(least, OfEdge(edge, iIsOutside));
    return least;
  }
  double Longest = 0;

 private:
  double OfFace(int iFace, bool iIsOutside) const { return std::max(0., iIsOutside ? _OfFaces[iFace] : -_OfFaces[iFace]); }
  // Nothing moves over what lies beside the border of a skin.
  double OfEdge(int iEdge, bool iIsOutside) const {
    if (_Table.FacesOf(iEdge).size() < 2) return 0;
    double least = Longest;
    for (const ZorBodyTable::FaceUse& use : _Table.FacesOf(iEdge)) least = std::min(least, OfFace(use.Face, iIsOutside));
    return least;
  }
  const ZorBodyTable& _Table;
  std::vector<double> _OfFaces;
};
