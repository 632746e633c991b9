#pragma once

#include "Registration/ZorBrindleTested.h"
#include "topology/ZorBody.h"

class ZorSoftwareConfiguration;
class ZorTessPolyMeshVertexUV;

// The smallest and the largest principal curvature of a body with one shell, as its surfaces have them at the vertices of a mesh.
// Positive where the skin bends towards its oriented normal.
class ZorBrindleTested ZorEvalBodyExtremeCurvature {
 public:
  ZorEvalBodyExtremeCurvature(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration, ZorBody* iBody, double iSag)
      : _Body(iBody), _Factory(iFactory), _Configuration(iConfiguration), _Sag(iSag) {}
  virtual ~ZorEvalBodyExtremeCurvature();
  int Run();  // 1 when the curvatures are known
  // These too; without curvatures the outputs keep their values.
  int GetMinMaxCurvature(double& ioMin, double& ioMax) const;
  int GetMinCurvatureRadius(double& ioRadius) const;  // longer than any length of the model when all is flat

 private:
  static bool ComputeMinMaxCurvature(const ZorTessPolyMeshVertexUV& iVertex, const ZorShell& iShell, double& oMin, double& oMax);

  ZorBody* _Body;
  ZorGeoFactory* _Factory;
  ZorSoftwareConfiguration* _Configuration;
  double _Sag;
  double _MinCurvature = 0, _MaxCurvature = 0;
  bool _IsComputed = false;
};
