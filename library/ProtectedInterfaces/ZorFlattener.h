#pragma once

#include "ZorBrindleExport.h"
#include "system/ZorList.h"

class ZorFace;

// Gives every vertex of a skin's mesh a place (u, v) in the plane. Vertices count from 0. A strategy answers only what it
// overrides: anything else but `SetCurrentFace` and `AcceptInternalBoundarie` raises "TopOpIntNotImplemented".
class ZorBrindleAPI ZorFlattener {
 public:
  virtual ~ZorFlattener();
  // Imposed places, (u, v) for each vertex, before the run. 0 when they can be taken.
  virtual int SetConstrainedUV(ZorRawCollint* iVertices, ZorRawColldouble* iUV, ZorRawColldouble* iAngles);
  virtual int SetConstrainedUV(ZorRawCollint* iVertices, ZorRawColldouble* iUV);
  virtual int Run(double*) = 0;  // 0 when every vertex has its place
  // From here on non-zero is success.
  virtual void GetUVLimits(double* oLimits);  // smallest and largest u, smallest and largest v
  virtual int GetXYZforUV(double iU, double iV, double& oX, double& oY, double& oZ);
  virtual int GetUVforVertex(int iVertex, double& oU, double& oV);
  // The one for which places are asked next, where a vertex has several.
  virtual void SetCurrentFace(ZorFace* iFace);
  // Distortions are around 1, which is none.
  virtual int ComputeDistortion(int iVertex, double& oFirst, double& oSecond, double& oThird);
  virtual int GetDistortionforUV(double iU, double iV, double& oDistortion);
  virtual int GetDistortionforVertex(int iVertex, double& oDistortion);
  virtual int ApplyCorrectionRatio(double iRatio, double& oFirst, double& oSecond, double& oThird);
  virtual int DistributeDistortion(double iRatio, double& oFirst, double& oSecond, double& oThird);
  virtual void AcceptInternalBoundarie(unsigned char iIsAccepted);
};
