#pragma once

#include "topology/ZorTopOperator.h"

// How smoothly a wire passes its vertices. Its ends are no such vertices, unless it is closed.
class ZorPlatformAPI ZorTopWireContinuity : public ZorTopOperator {
 public:
  ZorTopWireContinuity(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire)
      : ZorTopOperator(iFactory, iTopData), _Wire(iWire) {}
  int RunOperator() override;
  int GivesBodyAsResult() override { return 0; }

  int GetNumberOfVertices() const { return static_cast<int>(_Joints.size()); }  // they count from 1, in travel order
  ZorVertex* GetVertex(int iVertex) const { return At(iVertex).Vertex; }
  // 0 a corner, 1 one tangent, 2 one curvature too, 3 one curve that just goes on.
  int GetContinuity(int iVertex) const { return At(iVertex).Continuity; }
  double GetDeviation(int iVertex) const { return At(iVertex).Deviation; }  // degrees between the tangents
  int GetLowestContinuity() const;                                          // 3 without vertices

 private:
  struct Joint {
    ZorVertex* Vertex;
    int Continuity;
    double Deviation;
  };
  const Joint& At(int iVertex) const { return _Joints.at(static_cast<std::size_t>(iVertex) - 1); }
  ZorHandle<ZorBody> _Wire;
  std::vector<Joint> _Joints;
};
ZorPlatformAPI ZorTopWireContinuity* ZorCreateTopWireContinuity(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire);
