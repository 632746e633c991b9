#pragma once

#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoFillet/ZorAutoFilletParting.h"

class ZorAutoConstantFilletTool;
class ZorQelFilletAssistantGroup;

// What cuts a shell, and what lies beyond. Partings and the skin are not owned.
struct ZorAutoFilletShellPartings {
  ZorListPtrZorAutoFilletParting Partings;
  ZorRawCollint Tags;  // the side of each on which the shell lies
  ZorPersistentBody* OppositeSkin = nullptr;
};

// A shell that the fillet treats.
class ZorBrindleTested ZorAutoFilletShell : public ZorAutoBaseAtomicOperation {
 public:
  using ZorAutoBaseAtomicOperation::ZorAutoBaseAtomicOperation;
  const char* GetClassNameW() const override;
  ZorAutoFilletShell* AsFilletShell() override;
  bool IsValid() override;  // warns of sharp edges inside supports
  double GetPolyLineLength(ZorAutoBasePolyLine* iPolyLine) override;

  void SetFilletTool(ZorAutoConstantFilletTool* iTool);
  void SetPartings(const ZorAutoFilletShellPartings& iPartings) { _Partings = iPartings; }
  const ZorListPtrZorAutoFilletParting& GetPartings() const { return _Partings.Partings; }
  const ZorRawCollint& GetPartingTags() const { return _Partings.Tags; }
  ZorPersistentBody* GetOppositeSkin() const { return _Partings.OppositeSkin; }

  // One for the region, whose faces then know it.
  void AddSupport(const ZorPersistentShell* iRegion, ZorPersistentBody* iSkin, ZorShell* iShell);

  // One for each support, numbered on from the first tag, with their links; those that balls or corners bring together are
  // coupled. Their faces are those of the input body.
  std::vector<std::unique_ptr<ZorQelFilletAssistantGroup>> CreateFilletAssistantGroups(const ZorPersistentBody* iInputBody,
                                                                                       int iFirstTag) const;

 private:
  ZorAutoFilletShellPartings _Partings;
  ZorAutoConstantFilletTool* _FilletTool = nullptr;
};

// A skin that will become a shell under treatment. Its body goes with it, unless it was handed on.
class ZorBrindleTested ZorAutoFilletShellCreationData : public ZorOracleObject {
 public:
  ZorAutoFilletShellCreationData(ZorTopOracle* iOracle, ZorPersistentBody* iBody) : ZorOracleObject(iOracle), _Body(iBody) {}
  ZorAutoFilletShellCreationData(const ZorAutoFilletShellCreationData&) = delete;
  ZorAutoFilletShellCreationData& operator=(const ZorAutoFilletShellCreationData&) = delete;
  ~ZorAutoFilletShellCreationData() override;
  const char* GetClassNameW() const override;

  void AddParting(ZorAutoFilletParting* iParting, int iTag, ZorPersistentBody* iOppositeSkin);
  ZorPersistentBody* GetOppositeSkin() const { return _Partings.OppositeSkin; }  // null where the parting passes it by
  void ReleaseBody() { _OwnsBody = false; }
  ZorPersistentBody* GetBody() const { return _Body; }
  ZorPersistentSkin* GetPersistentSkin() const;
  std::unique_ptr<ZorAutoFilletShellCreationData> Duplicate(ZorPersistentBody* iBody) const;  // with the same partings

  // With a support for each smooth region, and their graph; the shell has the body now. Without the graph when the run has met an
  // error already.
  std::unique_ptr<ZorAutoFilletShell> CreateShell(ZorAutoConstantFilletTool* iTool, ZorPersistentBody* iInputBody);

 private:
  bool _OwnsBody = true;
  ZorPersistentBody* _Body;
  ZorAutoFilletShellPartings _Partings;
};
