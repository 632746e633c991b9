#pragma once

#include <memory>
#include <vector>

#include "AutoDraft/ZorAutoDraftHardZoneSubSubSector.h"

class ZorAutoBasePolyLineSupport;
class ZorAutoDraftHardZoneSubSectorUtilities;

// A run of strips round a corner. They are joined to one skin, the cone envelope, which is cut where it meets the other ones of
// the corner and the ground. Those of a corner stand in a ring. Steps answer E_FAIL when they fail, and a second time.
class ZorBrindleTested ZorAutoDraftHardZoneSubSector : public ZorOracleObject {
 public:
  using SubSubSectors = std::vector<std::unique_ptr<ZorAutoDraftHardZoneSubSubSector>>;
  ZorAutoDraftHardZoneSubSector(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, ZorAutoBasePolyLineSupport* iSupport,
                                SubSubSectors iSubSubSectors, int iSide, ZorAutoDraftTool* iTool);
  ZorAutoDraftHardZoneSubSector(const ZorAutoDraftHardZoneSubSector&) = delete;
  ZorAutoDraftHardZoneSubSector& operator=(const ZorAutoDraftHardZoneSubSector&) = delete;
  ~ZorAutoDraftHardZoneSubSector() override;
  const char* GetClassNameW() const override;

  HRESULT ComputeConeEnvelopBodies(ZorPersistentCellsJournal* ioCellsJournal, double iLength);
  HRESULT ComputeSupportAndConeEnvelopBodies();
  HRESULT ComputeSupportAndConeEnvelopBodiesWithFlag(bool iFlag);  // instead of the last one in older versions
  HRESULT SplitConeEnvelopBody();

  void SetNext(ZorAutoDraftHardZoneSubSector* iNext) { _Next = iNext; }
  void SetSectionFlag() { _SectionFlag = true; }                              // it is cut by its own support too
  int GetSide() const { return _Side; }                                       // of the track in the corner
  ZorPersistentBody* GetConeEnvelopBody() const { return _ConeEnvelopBody; }  // null without strips
  ZorPersistentBody* GetSplitResultBody() const { return _SplitResultBody; }
  void GetSideTrackFaces(ZorListPtrZorPersistentFace& ioFaces) const;

 private:
  class Surroundings;
  using Way = ZorAutoDraftHardZoneSubSectorUtilities;
  bool SplitReflectSupports();
  HRESULT AssembleSupport(ZorPersistentBody* iSupport, const ZorListPtrZorPersistentBody& iParts, const ZorListPtrZorFace& iFaces,
                          bool iIsOnePiece);
  ZorListPtrZorFace FindCrossedFaces(const ZorShell* iShell, const ZorListPtrZorFace& iFaces) const;
  bool IsCutByOwnSupport() const { return !_Next || _Next == this || _SectionFlag; }
  bool FollowWires(Way& ioWay, std::vector<ZorTemporary<ZorBody>>& ioWires, bool iFlag) const;
  bool FollowAll(Way& ioWay, ZorBody* iEnvelope, const ZorListPtrZorEdge& iBorder) const;
  bool FollowOneAfterAnother(Way& ioWay, ZorBody* iEnvelope, const ZorListPtrZorEdge& iBorder) const;
  void AddCuttingWires(ZorBody* iEnvelope, ZorBody* iOther, const ZorListPtrZorEdge& iBorder,
                       std::vector<ZorTemporary<ZorBody>>& ioWires) const;

  ZorAutoBaseThreadContext* _ThreadContext;
  ZorAutoBasePolyLineSupport* _Support;
  ZorPersistentBody* _ConeEnvelopBody = nullptr;
  ZorPersistentBody* _SplitResultBody = nullptr;
  ZorPersistentBody* _SupportBody = nullptr;  // in older versions maybe the envelope itself
  ZorAutoDraftTool* _Tool;
  ZorAutoDraftHardZoneSubSector* _Next = nullptr;
  SubSubSectors _SubSubSectors;
  int _Side;
  std::optional<ZorMathPoint> _Origin;  // on the line that the strips hang from
  bool _SectionFlag = false;
  ZorListPtrZorPersistentFace _ReflectSplitFaces;  // that reflect lines have cut
  ZorListPtrZorPersistentBody _ReflectSplits;      // what is left of them
};
