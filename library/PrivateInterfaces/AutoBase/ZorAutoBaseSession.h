#pragma once

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "cut/ZorTopologicalOperator.h"
#include "persistent/ZorTopOracle.h"

// Around all of a run: what it leaves in the factory and nobody uses goes last.
class ZorAutoBaseSession {
 public:
  explicit ZorAutoBaseSession(ZorGeoFactory* iFactory) : _Marker(iFactory->CreateBody()) { ZorTopRibObject::ResetMaxTag(2); }
  ZorAutoBaseSession(const ZorAutoBaseSession&) = delete;
  ZorAutoBaseSession& operator=(const ZorAutoBaseSession&) = delete;
  ~ZorAutoBaseSession() {
    if (!ZorAUTOOPDEBUG::IsNoCleanDebugEnabled() && !ZorAUTOOPDEBUG::IsNoCleanNewerUnusedEnabled())
      ZorTopologicalOperator::CleanNewerUnused(_Marker.get());
    ZorAUTOOPDEBUG::Clean();
  }

 private:
  ZorTemporary<ZorBody> _Marker;
};
