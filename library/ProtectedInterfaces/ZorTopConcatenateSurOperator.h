#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// Replaces neighbouring faces by one on a spline surface. Made for two faces that are a body of their own, or for lists of faces
// of any body, each of which is a grid of patches; options that the other kind alone has do nothing.
class ZorBrindleAPI ZorTopConcatenateSurOperator : public ZorTopOperator {
 public:
  virtual void SetTolerance(double iTolerance) = 0;  // mm that the shape may move; negative, the default: as little as it takes
  virtual int SetDeformationTolerance(double iTolerance) = 0;
  // Of two faces, why they can't be joined: 0 they can, 1 the body has several domains, 2 it is no skin, 3 it has other faces, 4
  // a surface is no spline, 5 both lie on the same one, 6 a face isn't the whole of its surface, 7 they don't share one edge.
  virtual int CheckConcatenation() = 0;
  virtual int ComputeDeformation(double& oDeformation) = 0;  // before the run; 0 when they can be joined
  virtual void GetDeformation(double& oDeformation) = 0;     // mm
  virtual void GetBoundaryGap(double& oGap) = 0;             // half the distance between two faces at their common edge
  // 1 when u runs along the rows of the grid. The grid is laid out from the first face of a list that has a direction.
  virtual void SetFaceDirection(ZorFace* iFace, int iDirection) = 0;
  virtual void SetNoShapeOptimisation() = 0;
  virtual void SetObjectiveContinuity(int iDerivatives) = 0;  // over the former edges: 2 between two faces, 1 in grids by default
  virtual void SetKindOfContinuity(int iIsGeometric) = 0;
  virtual void SetMaxAngle(const double& iAngle) = 0;  // radians between neighbours; 0, the default, sets no bound
  virtual void GetAngleThreshold(double& oAngle) = 0;  // the largest that was met
  // 1 lets a list be joined although another face lies on one of its surfaces, unless that face touches a list.
  virtual void SetKeepFacesOnSharedSurfaces(int iMode) = 0;

 protected:
  ZorTopConcatenateSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
};

// Null when anything is missing. The run answers 0, or the code of the step that failed, and then there is no result.
ZorBrindleAPI ZorTopConcatenateSurOperator* ZorCreateTopConcatenateSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                               ZorBody* iSkin, ZorCell* iFirst, ZorCell* iSecond);
// An array of lists. The run answers how many lists and grids could not be joined; their faces stay as they are. The result is
// the body itself when none could.
ZorBrindleAPI ZorTopConcatenateSurOperator* ZorCreateTopConcatenateSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                               ZorBody* iBody, int iNumberOfLists,
                                                                               const ZorListPtrZorFace* iLists);
extern "C" ZorBrindleAPI ZorTopConcatenateSurOperator* ZorLoadTopConcatenateSurOperator(ZorQelStream& ioStream);
extern "C" ZorBrindleAPI ZorTopConcatenateSurOperator* ZorLoadTopConcatenateSurOperatorAdv(ZorQelStream& ioStream);
