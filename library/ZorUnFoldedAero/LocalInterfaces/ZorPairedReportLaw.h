#pragma once

#include <vector>

#include "ZorUnFoldedAeroReportLaw.h"
#include "ZorUnFoldedAeroWireMapping.h"
#include "math/ZorMathPoint.h"

// All laws of this library: places that belong together, as parts of both wires' lengths. Between two pairs lengths are shared
// out evenly; outside them nothing is carried.
class ZorPairedReportLaw final : public ZorUnFoldedAeroReportLaw {
 public:
  enum Type : int { Global = 1, Isotopological = 2, Mapping3D = 3, CCVMapping3D = 4 };
  using Pairs = std::vector<ZorMathPoint2D>;  // folded, flat; the folded ones rise

  ZorPairedReportLaw(int iType, ZorBody* iFolded, ZorBody* iFlat);
  ZorPairedReportLaw(int iType, ZorBody* iFolded, ZorBody* iFlat, const Pairs& iPairs);

  int GetLawType() const override { return _Type; }
  long ReportFDToFP(ZorUnFoldedVertex* iFolded, ZorUnFoldedVertex*& oFlat) override;
  long ReportFPToFD(ZorUnFoldedVertex* iFlat, ZorUnFoldedVertex*& oFolded) override;
  const Pairs& GetPairs() const { return _Pairs; }

 private:
  bool AddEdges();
  bool AddPointsOfEdges();
  bool AddPlacesOfWires();
  int _Type;
  std::unique_ptr<ZorUnFoldedAeroWireMapping> _Folded, _Flat;
  Pairs _Pairs;
};
