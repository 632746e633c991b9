#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorPersistentBody.h"
#include "persistent/ZorTopOracle.h"

// Lets a skin grow beyond some of its edges. The result is the caller's.
class ZorBrindleTested ZorAutoBaseG2SkinExtrapol : public ZorOracleObject {
 public:
  ZorAutoBaseG2SkinExtrapol(ZorTopOracle* iOracle, ZorPersistentBody* iBody, const ZorListPtrZorPersistentEdge& iEdges,
                            double iLength)
      : ZorOracleObject(iOracle), _Body(iBody), _Edges(iEdges), _Length(iLength) {}
  const char* GetClassNameW() const override;
  void SetPartialAllowed(bool iIs) { _PartialAllowed = iIs; }
  HRESULT Run();  // 0 when there is a result, else E_FAIL
  ZorPersistentSkin* GetResult() const { return _Result; }

 private:
  ZorPersistentBody* _Body;
  ZorPersistentSkin* _Result = nullptr;
  ZorListPtrZorPersistentEdge _Edges;
  double _Length;
  bool _PartialAllowed = false;
};
