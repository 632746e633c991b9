#pragma once

#include "AutoBase/ZorAutoBaseBuildableObjectsInstanciator.h"
#include "AutoBase/ZorAutoBuildableObjectsGenerator.h"

class ZorAutoBaseScan;
class ZorAutoBaseSkeleton;
class ZorAutoConstantFilletTool;
struct ZorHardZoneSubdivisionSpec;

class ZorBrindleTested ZorAutoFilletBuildableObjectsInstanciator : public ZorAutoBaseBuildableObjectsInstanciator {
 public:
  using ZorAutoBaseBuildableObjectsInstanciator::ZorAutoBaseBuildableObjectsInstanciator;
  const char* GetClassNameW() const override;
  ZorAutoBaseHardZoneInit* CreateHardZoneInit(ZorAutoBaseHardZone* iHardZone) override;
};

// Couples the points that face each other across a fillet, and has the zones made between them.
class ZorBrindleTested ZorAutoFilletBuildableObjectsGenerator : public ZorAutoBuildableObjectsGenerator {
 public:
  // Kinds of couples. Bitangent ones stand for a fillet that runs between two supports, the others for places where the fillets
  // of two edges meet: over a step, across a wall, or across one as thick as the ball, which they fill together.
  enum Kind { Bitangent = 1, Step = 2, Wall = 3, TightWall = 5 };

  explicit ZorAutoFilletBuildableObjectsGenerator(ZorTopOracle* iOracle);
  const char* GetClassNameW() const override;
  void SetTool(ZorAutoConstantFilletTool* iTool) { _Tool = iTool; }
  void SetSubdivisionSpec(const ZorHardZoneSubdivisionSpec* iSpec) { _SubdivisionSpec = iSpec; }
  void SetUseBlendForLinearZones(bool iUses) { _UsesBlend = iUses; }
  void SetFitTrimRibbon(bool iFits) { _FitsTrimRibbon = iFits; }

  ZorAutoTool* GetTool() override;
  void GenerateForAtomicOperation(ZorAutoBaseAtomicOperation* iOperation, ZorListPtrZorAutoBaseZone& ioZones,
                                  ZorListPtrZorAutoBaseBuildableObject& ioObjects, ZorQelProgressBar* iBar, int iStep) override;

  // The couples are the caller's.
  void FindCouples(ZorAutoBaseAtomicOperation* iOperation, const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations,
                   ZorListPtrZorAutoBasePolyPointCouple& oCouples, int iKind, ZorQelProgressBar* iBar);
  // Couples across a tight wall replace bitangent ones that look the same way, and go where one looks the other way.
  void FilterTightWallCouples(ZorListPtrZorAutoBasePolyPointCouple& ioTightWall,
                              ZorListPtrZorAutoBasePolyPointCouple& ioBitangent) const;
  // Two scans of the fillet's own kind, for all shells: tracks, and borders that stay sharp. Without the points listed.
  void ComputePreviewScans(ZorListPtr<ZorAutoBaseScan>& oScans, const ZorListPtr<ZorAutoBasePolyPoint>* iExcluded);

 private:
  void CreateZones(ZorAutoBaseAtomicOperation& iOperation, const ZorAutoBaseSkeleton& iSkeleton,
                   ZorListPtrZorAutoBaseZone& ioZones, ZorListPtrZorAutoBaseBuildableObject& ioObjects) const;

  ZorAutoConstantFilletTool* _Tool = nullptr;
  const ZorHardZoneSubdivisionSpec* _SubdivisionSpec = nullptr;
  bool _UsesBlend = false, _FitsTrimRibbon = false;
};
