#pragma once

#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <functional>
#include <vector>

// The cells that faces part space into, known by their walls. Cell 0 is what lies outside of all.
class CellWalls {
 public:
  explicit CellWalls(const TopoDS_Shape& iCells);  // solids
  struct Sides {
    int Above = 0, Below = 0;  // along the normal of the wall as it stands in the map
  };
  TopTools_IndexedMapOfShape Walls;
  const Sides& SidesOf(int iWall) const { return _Sides[iWall - 1]; }
  int GetNumberOfCells() const { return _Count; }  // without the one outside

  // The walls between cells that are kept and others, looking out of what is kept, as solids. Null when nothing is.
  TopoDS_Shape Gather(const std::function<bool(int iCell)>& iIsKept) const;

 private:
  int _Count = 0;
  std::vector<Sides> _Sides;
};
