#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorAutoBaseBuildableObject.h"
#include "persistent/ZorPersistentBody.h"

class ZorAutoBaseBuildableObjectsInstanciator;
class ZorAutoBaseHardZone;
class ZorAutoBaseHardZoneInit;
class ZorAutoBaseLinearZoneInit;
class ZorAutoBasePolyLineExtract;
class ZorAutoBasePolyLineExtractCouple;
class ZorAutoBasePolyLineExtractTrack;
class ZorAutoBaseSkeletonBone;
class ZorAutoBaseSkeletonCartilage;
class ZorAutoBaseSkeletonElement;
class ZorAutoBaseSkeletonJoint;
class ZorAutoBaseTrack;
class ZorAutoBaseZone;

// Makes the zones of those elements of a skeleton that it takes. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseSingleZoneCreator : public ZorOracleObject {
 public:
  ZorAutoBaseSingleZoneCreator(ZorTopOracle* iOracle, ZorAutoBaseBuildableObjectsInstanciator* iInstanciator)
      : ZorOracleObject(iOracle), _Instanciator(iInstanciator) {}
  ZorAutoBaseSingleZoneCreator(const ZorAutoBaseSingleZoneCreator&) = delete;
  ZorAutoBaseSingleZoneCreator& operator=(const ZorAutoBaseSingleZoneCreator&) = delete;
  const char* GetClassNameW() const override;
  virtual bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) = 0;
  // Appends what it makes, the caller's. 0 or E_FAIL.
  virtual HRESULT CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                              ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) = 0;

  void SetEnabled(bool iIs) { _Enabled = iIs; }
  bool IsEnabled() const { return _Enabled; }
  void SetShellData(ZorOracleObject* iData) { _ShellData = iData; }  // of the shell under treatment
  ZorOracleObject* GetShellData() const { return _ShellData; }
  void SetBodies(const ZorListPtrZorPersistentBody& iBodies) { _Bodies = iBodies; }  // that the tracks lie on
  const ZorListPtrZorPersistentBody& GetBodies() const { return _Bodies; }
  ZorPersistentBody* GetBody(int iPosition) const;  // from 1
  ZorAutoBaseBuildableObjectsInstanciator* GetInstanciator() const { return _Instanciator; }
  const ZorListPtr<ZorAutoBasePolyLineExtractCouple>& GetConsumedCouples() const { return _ConsumedCouples; }

 protected:
  ZorListPtr<ZorAutoBasePolyLineExtractCouple> _ConsumedCouples;  // of bones that have gone into a corner; they belong to no zone

 private:
  bool _Enabled = true;
  ZorOracleObject* _ShellData = nullptr;
  ZorListPtrZorPersistentBody _Bodies;
  ZorAutoBaseBuildableObjectsInstanciator* _Instanciator;
};

// Takes joints. Derived kinds make the zone from what this one offers: tracks, each with its side in the ring, that also become
// the tracks of their cartilages, and pairs of linear-zone ends.
class ZorBrindleTested ZorAutoBaseHardZoneCreator : public ZorAutoBaseSingleZoneCreator {
 public:
  using ZorAutoBaseSingleZoneCreator::ZorAutoBaseSingleZoneCreator;
  const char* GetClassNameW() const override;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override;

 protected:
  // All of them append.
  void CreateCartilageTrack(ZorAutoBaseSkeletonCartilage* iCartilage, ZorListPtr<ZorAutoBaseTrack>& ioTracks,
                            ZorRawCollint& ioSides) const;
  void CreateCartilageTracks(ZorAutoBaseSkeletonJoint* iJoint, ZorListPtr<ZorAutoBaseTrack>& ioTracks,
                             ZorRawCollint& ioSides) const;
  // Round the bone and the joints at both its ends.
  void CreateTracksForBone(ZorAutoBaseSkeletonBone* iBone, ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorRawCollint& ioSides) const;
  void CreateTracksForElement(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseTrack>& ioTracks,
                              ZorRawCollint& ioSides) const;

  // Tells the init which ends of linear zones meet across an extract track of the joint.
  void RegisterNeighbourTracks(ZorAutoBaseSkeletonJoint* iJoint, ZorAutoBaseHardZoneInit* ioInit,
                               const ZorAutoBasePolyLineExtractTrack* iExcludedTrack = nullptr) const;
  // The joint goes to the zone, which has the tracks round it and gets a new init that waits. False without an init.
  bool TakeJoint(ZorAutoBaseSkeletonJoint* iJoint, ZorAutoBaseHardZone* iZone, bool iIsDegenerated,
                 ZorListPtrZorAutoBaseBuildableObject& ioObjects) const;

  // Adds the number of fillets that end in the joints, without bones that are among the elements themselves, and appends their
  // ends by convexity. Usable are ends with such a fillet and gaps with an extract.
  void AnalyseJointsConvexity(const ZorListPtr<ZorAutoBaseSkeletonElement>& iElements, int& ioCount, bool& oAllUsable,
                              bool& oSameConvexity, ZorListPtr<ZorAutoBaseSkeletonCartilage>* ioPlusCartilages = nullptr,
                              ZorListPtr<ZorAutoBaseSkeletonCartilage>* ioMinusCartilages = nullptr) const;
  void AnalyseJointConvexity(ZorAutoBaseSkeletonJoint* iJoint, int& ioCount, bool& oAllUsable, bool& oSameConvexity,
                             ZorListPtr<ZorAutoBaseSkeletonCartilage>* ioPlusCartilages = nullptr,
                             ZorListPtr<ZorAutoBaseSkeletonCartilage>* ioMinusCartilages = nullptr) const;
  // Of a joint, or of a bone with the joints at its ends. All 0 and false where one is missing.
  void AnalyseElementConvexity(ZorAutoBaseSkeletonElement* iElement, int& ioCount, bool& oAllUsable, bool& oSameConvexity,
                               ZorListPtr<ZorAutoBaseSkeletonCartilage>* ioPlusCartilages = nullptr,
                               ZorListPtr<ZorAutoBaseSkeletonCartilage>* ioMinusCartilages = nullptr) const;

 private:
  ZorAutoBasePolyLineExtractTrack* CreateExtractTrack(const ZorListPtr<ZorAutoBasePolyLineExtract>& iExtracts) const;
};
