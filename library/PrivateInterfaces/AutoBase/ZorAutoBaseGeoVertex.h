#pragma once

#include <optional>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorPersistentBody.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBaseGeoVertex;

using ZorListPtrZorAutoBaseGeoVertex = ZorListPtr<ZorAutoBaseGeoVertex>;

// The persistent vertex where tracks meet, shared by all of them. It begins without a holder and dies with the last one
// (ZorHandle).
class ZorBrindleTested ZorAutoBaseGeoVertex : public ZorOracleObject {
 public:
  explicit ZorAutoBaseGeoVertex(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
  ZorAutoBaseGeoVertex(const ZorAutoBaseGeoVertex&) = delete;
  ZorAutoBaseGeoVertex& operator=(const ZorAutoBaseGeoVertex&) = delete;
  void AddRef() { ++_RefCount; }
  int Release();  // the number of holders that are left

  HRESULT GetMathPoint(const ZorAutoBaseThreadContext* iContext, ZorMathPoint& oPoint) const;  // of the vertex in its body
  // Three numbers that constructors leave here, the normal of a surface too. Nothing to do with the point above.
  void SetMathPoint(const ZorMathPoint& iPoint) { _Point = iPoint; }
  const ZorMathPoint* GetStoredPoint() const { return _Point ? &*_Point : nullptr; }

  ZorPersistentVertex* _Vertex = nullptr;
  ZorPersistentBody* _Container = nullptr;  // where it is looked at

 private:
  ~ZorAutoBaseGeoVertex() override;

  std::optional<ZorMathPoint> _Point;
  int _RefCount = 0;
};
