#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopOperator.h"

class ZorTopPropagationEdge;

// A fillet along two chains of edges that narrows to the vertex where both end. Such fillets aren't made yet: the run answers 1
// and there is no result, so that callers close the place in another way.
class ZorPlatformAPI ZorTopPointEndedFilletManager : public ZorTopOperator {
 public:
  ZorTopPointEndedFilletManager(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
  void SetVertexInCommun(ZorVertex* iVertex) { _Vertex = iVertex; }
  ZorVertex* GetVertexInCommun() const { return _Vertex; }
  void SetPropagationEdgeList(const ZorListPtr<ZorTopPropagationEdge>& iChains) { _Chains = iChains; }
  const ZorListPtr<ZorTopPropagationEdge>& GetPropagationEdgeList() const { return _Chains; }
  void SetDistanceForExtrapolation(double iDistance) { _Distance = iDistance; }
  double GetDistanceForExtrapolation() const { return _Distance; }
  void SetInputBody(ZorBody* iBody) { _Body = iBody; }
  ZorBody* GetInputBody() const { return _Body; }
  void SetContinuityExtrapolation(int iMode) { _Continuity = iMode; }
  int GetContinuityExtrapolation() const { return _Continuity; }
  int GetColor() const { return 0; }  // which of its two colours the result gets
  int RunOperator() override;

 private:
  ZorVertex* _Vertex = nullptr;
  ZorListPtr<ZorTopPropagationEdge> _Chains;
  double _Distance = 0;
  ZorBody* _Body = nullptr;
  int _Continuity = 0;
};
