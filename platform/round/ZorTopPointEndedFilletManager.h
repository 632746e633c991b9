#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopOperator.h"

class ZorTopPropagationEdge;

// The fillet of a step that fades out: it runs along a convex and a concave chain of edges and narrows to the vertex where both
// end. It begins there and ends where the step is as high as both radii, thus where there is room for a fillet at each chain. Of
// its borders the two that end in the vertex lie on the floors. Where there is no such fillet the run answers 1, without result.
class ZorPlatformAPI ZorTopPointEndedFilletManager : public ZorTopOperator {
 public:
  ZorTopPointEndedFilletManager(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
  void SetVertexInCommun(ZorVertex* iVertex) { _Vertex = iVertex; }
  ZorVertex* GetVertexInCommun() const { return _Vertex; }
  void SetPropagationEdgeList(const ZorListPtr<ZorTopPropagationEdge>& iChains) { _Chains = iChains; }
  const ZorListPtr<ZorTopPropagationEdge>& GetPropagationEdgeList() const { return _Chains; }
  void SetRadii(double iConvexRadius, double iConcaveRadius) {
    _Radii[0] = iConvexRadius;
    _Radii[1] = iConcaveRadius;
  }
  // Kept; the fillet needs no extrapolation.
  void SetDistanceForExtrapolation(double iDistance) { _Distance = iDistance; }
  double GetDistanceForExtrapolation() const { return _Distance; }
  void SetContinuityExtrapolation(int iMode) { _Continuity = iMode; }
  int GetContinuityExtrapolation() const { return _Continuity; }
  void SetInputBody(ZorBody* iBody) { _Body = iBody; }
  ZorBody* GetInputBody() const { return _Body; }
  int GetColor() const { return 0; }  // which of its two colours the result gets
  int RunOperator() override;

 private:
  ZorVertex* _Vertex = nullptr;
  ZorListPtr<ZorTopPropagationEdge> _Chains;
  double _Radii[2] = {0, 0};
  double _Distance = 0;
  ZorBody* _Body = nullptr;
  int _Continuity = 0;
};
