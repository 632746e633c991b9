#pragma once

#include <cstdint>
#include <string_view>

#include "Registration/ZorBrindleLoad.h"
#include "stream/ZorQelOutput.h"
#include "system/ZorList.h"

class ZorAutoBaseThreadContext;
class ZorBody;
class ZorGeoFactory;
class ZorPersistentBody;
class ZorPersistentCell;
class ZorPersistentShell;

// The environment variables that switch debugging of the automatic operators on.
inline constexpr std::string_view ZorAutoOpSwitches[] = {"ZorAutoBaseFrontier",
                                                         "ZorAutoBasePerfo",
                                                         "ZorAutoFilletBreakTracks",
                                                         "ZorAutoFilletConstructionBody",
                                                         "ZorAutoFilletCoupling",
                                                         "ZorAutoFilletDisableBlend",
                                                         "ZorAutoFilletDisableFillet",
                                                         "ZorAutoFilletDisableKeepFaceLimitation",
                                                         "ZorAutoFilletDisableMultiCv",
                                                         "ZorAutoFilletDisablePowerFill",
                                                         "ZorAutoFilletDisableSphere",
                                                         "ZorAutoFilletDumpPreview",
                                                         "ZorAutoFilletDumpZones",
                                                         "ZorAutoFilletEnableSweep",
                                                         "ZorAutoFilletEnableTurningBackEdge",
                                                         "ZorAutoFilletExtractCouple",
                                                         "ZorAutoFilletG1ByG1Extrapolation",
                                                         "ZorAutoFilletGeomFe",
                                                         "ZorAutoFilletGroupSurfaces",
                                                         "ZorAutoFilletHighCurvatureFailure",
                                                         "ZorAutoFilletInputBody",
                                                         "ZorAutoFilletJournal",
                                                         "ZorAutoFilletMultiThread",
                                                         "ZorAutoFilletNoClean",
                                                         "ZorAutoFilletNoCleanNewerUnused",
                                                         "ZorAutoFilletNoRadiusLimit",
                                                         "ZorAutoFilletNoSewing",
                                                         "ZorAutoFilletNoSpam",
                                                         "ZorAutoFilletNoTightWall",
                                                         "ZorAutoFilletOnlyOneAutoFillet",
                                                         "ZorAutoFilletReconvergence",
                                                         "ZorAutoFilletRelimitFreeFilletByInputBody",
                                                         "ZorAutoFilletRemoveInternalLoops",
                                                         "ZorAutoFilletShow",
                                                         "ZorAutoFilletShowEdgesBetweenTwoSmoothSkins",
                                                         "ZorAutoFilletUltimateBackup",
                                                         "ZorFilletAssistantGenerateHTML",
                                                         "ZorWallThicknessWithTritangency"};

// One question of the debug facility, asked like a function: whether any of its switches or trace channels is on.
class ZorBrindleTested ZorAutoOpQuery {
 public:
  using Channel = ZorMathDebug* ZorTraceTable::*;
  // An unknown name doesn't compile.
  consteval ZorAutoOpQuery(std::initializer_list<std::string_view> iSwitches, Channel iFirst = nullptr, Channel iSecond = nullptr)
      : _Channels{iFirst, iSecond} {
    for (const std::string_view name : iSwitches) {
      std::size_t place = 0;
      while (ZorAutoOpSwitches[place] != name) place++;
      _Switches |= std::uint64_t{1} << place;
    }
  }
  bool operator()() const;

 private:
  std::uint64_t _Switches = 0;  // a bit for each place in the list of switches
  Channel _Channels[2];
};

// Switches and timing of the automatic fillet, the automatic draft and the wall-thickness analysis. Each run begins with Init.
// Outside debug mode everything is off. Several threads may run operators at once: each has its own timing, all share the
// switches. Silencing the output is for one thread at a time. What is to be displayed belongs to the run too.
class ZorBrindleTested ZorAUTOOPDEBUG {
 public:
  static void Init();   // reads all switches, forgets the timing
  static void Clean();  // writes the timing report to the modeller output

  static constexpr ZorAutoOpQuery IsPolyLineFrontierViewDebugEnabled{{"ZorAutoBaseFrontier"}, &ZorTraceTable::ZorPOLYFRTR};
  static constexpr ZorAutoOpQuery IsCldMatchingDebugEnabled{{"ZorAutoFilletCoupling"}, &ZorTraceTable::ZorAFCOUPLING};
  static constexpr ZorAutoOpQuery IsNoCleanDebugEnabled{{"ZorAutoFilletNoClean"}};
  static constexpr ZorAutoOpQuery IsAutoFilletInputBodyEnabled{{"ZorAutoFilletInputBody"}};
  static constexpr ZorAutoOpQuery IsDumpZonesDebugEnabled{{"ZorAutoFilletDumpZones"}};
  static constexpr ZorAutoOpQuery IsJournalDebugEnabled{{"ZorAutoFilletJournal"}};
  static constexpr ZorAutoOpQuery IsReconvergenceDebugEnabled{{"ZorAutoFilletReconvergence"}};
  static constexpr ZorAutoOpQuery IsGroupSurfacesDebugEnabled{{"ZorAutoFilletGroupSurfaces"}};
  static constexpr ZorAutoOpQuery IsNoSewingDebugEnabled{{"ZorAutoFilletNoSewing"}, &ZorTraceTable::ZorAFNOSEW};
  static constexpr ZorAutoOpQuery IsShowPolyhedronEnabled{{}, &ZorTraceTable::ZorADSHRFPOL};
  static constexpr ZorAutoOpQuery IsNoCleanNewerUnusedEnabled{
      {"ZorAutoFilletNoCleanNewerUnused", "ZorAutoFilletCoupling", "ZorAutoFilletExtractCouple"}};
  static constexpr ZorAutoOpQuery IsNoRadiusLimitEnabled{{"ZorAutoFilletNoRadiusLimit"}};
  static constexpr ZorAutoOpQuery AreSweepZoneEnabled{{"ZorAutoFilletEnableSweep"}};
  static constexpr ZorAutoOpQuery AreTurningBackZoneZoneEnabled{{"ZorAutoFilletEnableTurningBackEdge"}};
  static constexpr ZorAutoOpQuery AreFilletZoneDisabled{{"ZorAutoFilletDisableFillet"}};
  static constexpr ZorAutoOpQuery ArePowerFillZoneDisabled{{"ZorAutoFilletDisablePowerFill"}};
  static constexpr ZorAutoOpQuery AreMultiCvZoneDisabled{{"ZorAutoFilletDisableMultiCv"}};
  static constexpr ZorAutoOpQuery AreBlendZoneDisabled{{"ZorAutoFilletDisableBlend"}};
  static constexpr ZorAutoOpQuery AreSphereZoneDisabled{{"ZorAutoFilletDisableSphere"}};
  static constexpr ZorAutoOpQuery IsDumpPreviewEnabled{{"ZorAutoFilletDumpPreview"}};
  static constexpr ZorAutoOpQuery IsShowEnabled{{"ZorAutoFilletShow"}, &ZorTraceTable::ZorAFSHOW};
  static constexpr ZorAutoOpQuery IsKeepSurfaceLimitationDisabled{{"ZorAutoFilletDisableKeepFaceLimitation"}};
  static constexpr ZorAutoOpQuery IsG1ByG1ExtrapolationEnabled{{"ZorAutoFilletG1ByG1Extrapolation"}};
  static constexpr ZorAutoOpQuery IsGeomFeActivated{{"ZorAutoFilletGeomFe"}};
  static constexpr ZorAutoOpQuery IsBreakTracksEnabled{{"ZorAutoFilletBreakTracks"}};
  static constexpr ZorAutoOpQuery IsExtractCoupleDebugEnabled{{"ZorAutoFilletExtractCouple"}};
  static constexpr ZorAutoOpQuery RelimitFreeFilletByInputBody{{"ZorAutoFilletRelimitFreeFilletByInputBody"}};
  static constexpr ZorAutoOpQuery WallThicknessWithTritangency{{"ZorWallThicknessWithTritangency"}};
  static constexpr ZorAutoOpQuery IsNoSpamEnabled{{"ZorAutoFilletNoSpam"}};
  static constexpr ZorAutoOpQuery IsPerfoEnabled{{"ZorAutoBasePerfo"}};
  static constexpr ZorAutoOpQuery IsUltimateBackupEnabled{{"ZorAutoFilletUltimateBackup"}};
  static constexpr ZorAutoOpQuery IsTightWallCouplingDisabled{{"ZorAutoFilletNoTightWall"}};
  static constexpr ZorAutoOpQuery IsMultiThreadEnabled{{"ZorAutoFilletMultiThread"}};
  static constexpr ZorAutoOpQuery ForceHighCurvatureFailure{{"ZorAutoFilletHighCurvatureFailure"}};
  static constexpr ZorAutoOpQuery IsFilletAssistantGenerateHTMLEnabled{{"ZorFilletAssistantGenerateHTML"}};
  static constexpr ZorAutoOpQuery IsRemoveInternalLoopsEnabled{{"ZorAutoFilletRemoveInternalLoops"}};
  static constexpr ZorAutoOpQuery IsOnlyOneAutoFilletEnabled{{"ZorAutoFilletOnlyOneAutoFillet"}};
  static constexpr ZorAutoOpQuery ShowEdgesBetweenTwoSmoothSkins{{"ZorAutoFilletShowEdgesBetweenTwoSmoothSkins"}};
  static constexpr ZorAutoOpQuery IsConstructionBodyDebugEnabled{
      {"ZorAutoFilletConstructionBody", "ZorAutoFilletNoSewing"}, &ZorTraceTable::ZorAFCTRBODY, &ZorTraceTable::ZorAFNOSEW};
  // What a run works on stays in the factory then.
  static constexpr ZorAutoOpQuery AreWorkBodiesKept{
      {"ZorAutoFilletConstructionBody", "ZorAutoFilletNoSewing", "ZorAutoFilletNoClean"},
      &ZorTraceTable::ZorAFCTRBODY,
      &ZorTraceTable::ZorAFNOSEW};
  static constexpr ZorAutoOpQuery ShouldKeepInputBodyVisible{
      {"ZorAutoFilletCoupling", "ZorAutoFilletShow", "ZorAutoFilletExtractCouple"},
      &ZorTraceTable::ZorAFCOUPLING,
      &ZorTraceTable::ZorAFSHOW};
  static constexpr bool IsEnhancedMultiCvEnabled() { return true; }

  // The tags of the only objects to build, from "ZorAutoFilletBuildOnly". Read once in the process.
  static bool IsInBuildOnlyMode();
  static void GetBuildOnlyObjectTags(ZorRawCollint& oTags);

  static bool IsFilletFirstFilletThrowEnabled() { return _FirstFilletThrow; }
  static bool _FirstFilletThrow;

  // Around a call of an operator: times it, and silences the modeller output unless it is to be kept. Calls don't nest: an inner
  // one takes the place of the outer one.
  static void CallOperator(const char* iName, int iKeepOutput = 0);
  static void EndCallOperator(const char* iName);
  static void DisableQelout(int iKeepOutput = 0);
  static void RestoreQelout();
  static void DisplayOperatorsCumulatedCPU(ZorQelOutput& ioOutput);

  static void SetFactory(ZorGeoFactory* iFactory);
  static void SetReferenceBodyForDisplay(ZorBody* iBody);  // to which texts are attached
  static ZorBody* ReadReferenceBodyForDisplay();
  static void CheckPoint(const char* iName);  // tells how far the run is, when the frontiers of poly-lines are traced

  // Cells to be looked at together, by the number of their group.
  static void AddCell(int iGroup, ZorPersistentCell* iCell);
  static void AddShell(int iGroup, const ZorPersistentShell* iShell);  // its faces; null for none
  // Leaves a body for each group in the factory.
  static void CreateGroupBodies(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody);
};

// The same as long as it lives, so that an error ends the call too.
class ZorAutoOpCall {
 public:
  explicit ZorAutoOpCall(const char* iName, int iKeepOutput = 0) : _Name(iName) {
    ZorAUTOOPDEBUG::CallOperator(iName, iKeepOutput);
  }
  ZorAutoOpCall(const ZorAutoOpCall&) = delete;
  ZorAutoOpCall& operator=(const ZorAutoOpCall&) = delete;
  ~ZorAutoOpCall() { ZorAUTOOPDEBUG::EndCallOperator(_Name); }

 private:
  const char* _Name;
};
