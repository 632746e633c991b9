/*
 * Passes the calls of the flattener interface on to one operator object that is built for a mesh.
 * Nothing is checked, converted or stored on the way, so arguments, results and return codes are
 * the operator's own. Constraints, the run and later questions about places or distortion all meet
 * that same object.
 */
#pragma once

#include "ZorFlattener.h"
#include "ZorSkinMesh.h"
#include "flatten/ZorParamOperator.h"

// Flattens with as little distortion as there can be.
class ZorFlattenerParamStrategy final : public ZorFlattener {
 public:
  explicit ZorFlattenerParamStrategy(const ZorSkinMesh& iMesh);  // which must outlive it
  int SetConstrainedUV(ZorRawCollint* iVertices, ZorRawColldouble* iUV, ZorRawColldouble* iAngles) override {
    return _Operator.SetConstrainedUV(iVertices, iUV, iAngles);
  }
  // As the constraint manager fills them, iUV holds two values for each entry of iVertices, U
  // before V, and a result other than 0 makes the manager raise an error.
  int SetConstrainedUV(ZorRawCollint* iVertices, ZorRawColldouble* iUV) override {
    return _Operator.SetConstrainedUV(iVertices, iUV);
  }
  int Run(double* iArgument) override { return _Operator.Run(iArgument); }
  void GetUVLimits(double* oLimits) override { _Operator.GetUVLimits(oLimits); }
  int GetXYZforUV(double iU, double iV, double& oX, double& oY, double& oZ) override {
    return _Operator.GetXYZforUV(iU, iV, oX, oY, oZ);
  }
  int GetUVforVertex(int iVertex, double& oU, double& oV) override { return _Operator.GetUVforVertex(iVertex, oU, oV); }
  int ComputeDistortion(int iVertex, double& oFirst, double& oSecond, double& oThird) override {
    return _Operator.ComputeDistortion(iVertex, oFirst, oSecond, oThird);
  }
  int GetDistortionforUV(double iU, double iV, double& oDistortion) override {
    return _Operator.GetDistortionforUV(iU, iV, oDistortion);
  }
  int GetDistortionforVertex(int iVertex, double& oDistortion) override {
    return _Operator.GetDistortionforVertex(iVertex, oDistortion);
  }
  int ApplyCorrectionRatio(double iRatio, double& oFirst, double& oSecond, double& oThird) override {
    return _Operator.ApplyCorrectionRatio(iRatio, oFirst, oSecond, oThird);
  }
  int DistributeDistortion(double iRatio, double& oFirst, double& oSecond, double& oThird) override {
    return _Operator.DistributeDistortion(iRatio, oFirst, oSecond, oThird);
  }
  void AcceptInternalBoundarie(unsigned char iIsAccepted) override { _Operator.AcceptInternalBoundarie(iIsAccepted); }

 private:
  // Held by value, so it is built from the mesh with this object and goes with it.
  ZorParamOperator _Operator;
};
