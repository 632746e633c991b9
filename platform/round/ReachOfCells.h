#pragma once

#include <NCollection_DataMap.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <vector>

#include "round/PlaceBoxes.h"

// The engine looks for common points of cells whose boxes meet, which for free ones takes long. Most of them lie apart.
class ReachOfCells {
 public:
  explicit ReachOfCells(double iReach) : _Reach(iReach) {}
  bool AreApart(const TopoDS_Shape& iCell, const TopoDS_Shape& iFace);  // an edge or a face, and a face

 private:
  struct BoxedPart {
    FacePart Part;
    Bnd_Box Box;
  };
  const std::vector<BoxedPart>& PartsOf(const TopoDS_Shape& iCell);

  const double _Reach;
  NCollection_DataMap<TopoDS_Shape, std::vector<BoxedPart>, TopTools_ShapeMapHasher> _Parts;
};
