#pragma once

#include "ZorBrindleExport.h"
#include "geometry/ZorQelTransfo2D.h"
#include "topology/ZorTopData.h"

class ZorBody;
class ZorGeoFactory;

// Carries a point or wire through a transformation of its plane. The journal of the top data tells of its cells. Edges of the
// result hold points of theirs as ZorUnFoldedAeroAttributes.h tells: the images of those that the edge before them held, or else
// others that follow the edge.
class ZorBrindleAPI ZorQelTransfo2DApply : public ZorQelVirtual {
 public:
  virtual int Run() = 0;  // 0
  // Null before the run, and when there is none: without mode, for a body of several parts or a skin, or when a point has no
  // image.
  virtual ZorBody* GetResult() = 0;
  virtual void SetBody(ZorBody* iBody) = 0;
  virtual void GetBody(ZorBody*& oBody) = 0;
  virtual void SetApplyMode(int iMode) = 0;  // 1, or 2 for the way back
  virtual int GetApplyMode(int& oMode) = 0;
  virtual void SetTopData(ZorTopData* iTopData) = 0;
  virtual void GetTopData(ZorTopData*& oTopData) = 0;
};

// The transformation is one of ZorCompensationAngle.h. It and the top data stay the caller's.
ZorBrindleAPI ZorQelTransfo2DApply* ZorCreateQelTransfo2DApply(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                               ZorQelTransfo2D* iTransfo);
