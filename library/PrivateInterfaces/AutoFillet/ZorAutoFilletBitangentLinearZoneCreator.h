#pragma once

#include "AutoBase/ZorAutoBaseLinearZoneCreator.h"

class ZorAutoFilletShell;

// Takes the bones along which a ball rolls between two supports.
class ZorBrindleTested ZorAutoFilletBitangentLinearZoneCreator : public ZorAutoBaseLinearZoneCreator {
 public:
  ZorAutoFilletBitangentLinearZoneCreator(ZorTopOracle* iOracle, ZorAutoBaseBuildableObjectsInstanciator* iInstanciator,
                                          ZorAutoFilletShell* iShell)
      : ZorAutoBaseLinearZoneCreator(iOracle, iInstanciator), _Shell(iShell) {}
  const char* GetClassNameW() const override;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override;
  void AssignConstructor(ZorAutoBaseLinearZone* ioZone) override;
  // They end on the parting that they reach.
  void HandleFreeEnds(ZorAutoBaseThreadContext* iContext, ZorAutoBaseLinearZone* ioZone, bool iIsPlusFree,
                      bool iIsMinusFree) override;

  void SetInputBody(ZorPersistentBody* iBody) { _InputBody = iBody; }  // of the shell

 private:
  ZorAutoFilletShell* _Shell;
  ZorPersistentBody* _InputBody = nullptr;
};
