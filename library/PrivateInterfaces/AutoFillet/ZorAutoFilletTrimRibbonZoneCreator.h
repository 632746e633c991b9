/*
 * Declares a creator that turns a skeleton bone into zones in one of two ways: a single fill that
 * takes in the corners at both ends, or a fillet fitted to the wall alone.
 */
#pragma once

#include "AutoBase/ZorAutoBaseLinearZoneCreator.h"

class ZorAutoBasePolyLineSupport;
class ZorAutoConstantFilletTool;

// Takes walls at whose ends two fillets run along one more support.
class ZorBrindleTested ZorAutoFilletTrimRibbonZoneCreator : public ZorAutoBaseLinearZoneCreator {
 public:
  ZorAutoFilletTrimRibbonZoneCreator(ZorTopOracle* iOracle, ZorAutoBaseBuildableObjectsInstanciator* iInstanciator,
                                     ZorAutoConstantFilletTool* iTool)
      : ZorAutoBaseLinearZoneCreator(iOracle, iInstanciator), _Tool(iTool) {}
  const char* GetClassNameW() const override;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override;
  HRESULT CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                      ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;

  void SetFitOption(bool iFits) { _Fits = iFits; }  // a fillet of its own for the wall, not one fill with both corners

 private:
  HRESULT CreateFillZone(ZorAutoBaseSkeletonBone* iBone, ZorListPtr<ZorAutoBaseZone>& ioZones,
                         ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects);
  HRESULT CreateFittingZone(ZorAutoBaseSkeletonBone* iBone, ZorListPtr<ZorAutoBaseZone>& ioZones,
                            ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects);
  // On success the third support is the further one that both fillets at this end run along; it is
  // handed out as const, for reading only.
  bool IsTrimEnd(const ZorAutoBaseSkeletonBone* iBone, int iEnd, const ZorAutoBasePolyLineSupport*& oThirdSupport) const;
  // Reports the ends separately, so a wall trimmed at one end can be told from one trimmed at
  // both.
  void ComputeTrimEnds(const ZorAutoBaseSkeletonBone* iBone, bool& oIsPlus, bool& oIsMinus) const;

  // Not owned: no destructor here frees it, so it must outlive its use by the creator.
  ZorAutoConstantFilletTool* _Tool;
  // Off until SetFitOption is called, which makes the common fill the default.
  bool _Fits = false;
};
