#pragma once

#include "ZorBorderCorner.h"
#include "geometry/ZorGeoFactory.h"
#include "topology/ZorTopData.h"

// What mends corners of an offset skin. Each way answers a new body, or raises.
class ZorCornerTreatment {
 public:
  ZorCornerTreatment(ZorBody* iBase, ZorBody* iOffset, const ZorBorderCornerFinder& iFinder, ZorTopData& ioTopData)
      : _Base(iBase), _Offset(iOffset), _Finder(iFinder), _TopData(ioTopData) {}

  // Afterwards the hooking edge continues the edge between both faces, so that it is the first one that ends too early. False
  // when there is no such edge.
  bool Orient(ZorBorderCorner& ioCorner) const;
  // The border that the block shall have: from the far end of its first edge, or from its other corner, to the hooking edge's
  // end.
  ZorTemporary<ZorBody> MakeBorder(const ZorBorderBlock& iBlock) const;
  // A face between the old border and the new one, which continues the first face.
  ZorTemporary<ZorBody> MakePatch(const ZorBorderBlock& iBlock) const;
  // The first face of all these corners, grown and cut back at their new borders and second faces.
  ZorTemporary<ZorBody> GrowFace(const ZorBorderBlock& iCorners) const;

 private:
  ZorEdge* FindSharedEdge(const ZorBorderCorner& iCorner) const;
  ZorTemporary<ZorBody> KeepPart(ZorBody* iSkin, ZorBody* iCutter, const ZorMathPoint& iInside) const;

  ZorBody *_Base, *_Offset;
  const ZorBorderCornerFinder& _Finder;
  ZorTopData& _TopData;
};
