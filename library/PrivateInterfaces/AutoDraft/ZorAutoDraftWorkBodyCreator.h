#pragma once

#include "AutoBase/ZorAutoWorkBodyCreator.h"

class ZorAutoDraftShell;
class ZorAutoDraftTool;

// Finds the shells that the draft treats: those of the solid, or, with a parting, the skin on its one side with the parting round
// it, so that drafts can end there.
class ZorBrindleTested ZorAutoDraftWorkBodyCreator : public ZorAutoWorkBodyCreator {
 public:
  explicit ZorAutoDraftWorkBodyCreator(ZorAutoDraftTool* iTool);
  ~ZorAutoDraftWorkBodyCreator() override;
  void CreateAtomicOperations(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells) override;
  // The skin on the other side, when matter is added along a parting: what cuts the drafted skin and closes it. Else null.
  ZorPersistentBody* GetAuxiliaryBody() override;
  void CompleteWorkBody(const ZorListPtr<ZorAutoBaseAtomicOperation>& iShells) override;  // keeps the supports of kept faces
  // When the engine fails to cut the skin at the parting the shells are those of the solid, which can only be drafted at once.
  bool IsUncut() const { return _IsUncut; }

 private:
  ZorListPtr<ZorShell> FindOuterShells(const ZorBody* iBody) const;
  void BuildWithoutParting(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells);
  void AddWholeShells(const ZorListPtr<ZorShell>& iOuter, ZorListPtr<ZorAutoBaseAtomicOperation>& oShells) const;
  void BuildWithPartingBody(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells);
  ZorPersistentSkin* CreateSkinJustAbove(const ZorListPtr<ZorShell>& iOuter) const;
  void BuildBothSides(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells);
  std::unique_ptr<ZorAutoDraftShell> CreateShell() const;

  ZorAutoDraftTool* _Tool;
  ZorPersistentBody* _TrimmingSkin = nullptr;
  bool _IsUncut = false;
};
