#pragma once

#include "AutoBase/ZorAutoBaseHardZoneCreator.h"

class ZorAutoBaseSkeleton;

// Turns a skeleton into zones. Each element goes to the first creator, in the order of the list, that takes it.
class ZorBrindleTested ZorAutoBaseZoneCreatorSet : public ZorOracleObject {
 public:
  ZorAutoBaseZoneCreatorSet(ZorTopOracle* iOracle, ZorAutoBaseBuildableObjectsInstanciator* iInstanciator)
      : ZorOracleObject(iOracle), _Instanciator(iInstanciator) {}
  ZorAutoBaseZoneCreatorSet(const ZorAutoBaseZoneCreatorSet&) = delete;
  ZorAutoBaseZoneCreatorSet& operator=(const ZorAutoBaseZoneCreatorSet&) = delete;
  virtual bool IsExcluded(ZorAutoBaseSkeletonElement* iElement);  // no zone is made of it; false by default

  void SetBodyOfCreators(ZorPersistentBody* iBody);
  void SetBodyOfCreatorsDraft(const ZorListPtrZorPersistentBody& iBodies);
  // Appends all that is made, with tracks connected; the caller's.
  void CreateZones(const ZorAutoBaseSkeleton* iSkeleton, ZorListPtr<ZorAutoBaseZone>& ioZones,
                   ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects);
  ZorAutoBaseBuildableObjectsInstanciator* GetInstanciator() const { return _Instanciator; }

 protected:
  void RegisterCreator(ZorAutoBaseSingleZoneCreator* iCreator) { _Creators.Append(iCreator); }  // stays the caller's

 private:
  ZorListPtr<ZorAutoBaseSingleZoneCreator> _Creators;
  ZorAutoBaseBuildableObjectsInstanciator* _Instanciator;
};
