#pragma once

#include "math/ZorMath3x3Matrix.h"
#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// Lengths, areas and volumes of a body or cell. Its mass is what its own dimension has: a wire its length, a skin its area, a
// solid its volume, of density 1.
class ZorPlatformAPI ZorDynMassProperties3D : public ZorQelVirtual {
 public:
  explicit ZorDynMassProperties3D(const ZorBody* iBody) : _Body(iBody) {}
  explicit ZorDynMassProperties3D(const ZorCell* iCell) : _Cell(iCell) {}
  double GetLength() const;  // of all its edges
  double GetArea() const;    // of all its faces
  double GetVolume() const;
  ZorMathPoint GetCenter() const;       // of gravity
  ZorMath3x3Matrix GetInertia() const;  // about the centre, along the axes of space

 private:
  ZorListPtr<ZorCell> GetCells(int iDimension) const;
  struct Mass;
  Mass Measure() const;
  const ZorBody* _Body = nullptr;
  const ZorCell* _Cell = nullptr;
};
// Null without body or cell.
ZorPlatformAPI ZorDynMassProperties3D* ZorDynCreateMassProperties3D(ZorTopData* iTopData, const ZorBody* iBody);
ZorPlatformAPI ZorDynMassProperties3D* ZorDynCreateMassProperties3D(ZorTopData* iTopData, const ZorCell* iCell);
