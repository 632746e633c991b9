#pragma once

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "cut/ZorTopologicalOperator.h"
#include "persistent/ZorTopOracle.h"

// Around all of a run: what it leaves in the factory and nobody uses goes last.
class ZorAutoFilletSession {
 public:
  explicit ZorAutoFilletSession(ZorGeoFactory* iFactory) : _Marker(iFactory->CreateBody()) { ZorTopRibObject::ResetMaxTag(2); }
  ZorAutoFilletSession(const ZorAutoFilletSession&) = delete;
  ZorAutoFilletSession& operator=(const ZorAutoFilletSession&) = delete;
  ~ZorAutoFilletSession() {
    if (!ZorAUTOOPDEBUG::IsNoCleanNewerUnusedEnabled()) ZorTopologicalOperator::CleanNewerUnused(_Marker.get());
    ZorAUTOOPDEBUG::Clean();
  }

 private:
  ZorTemporary<ZorBody> _Marker;
};
