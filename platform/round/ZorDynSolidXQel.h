#pragma once

#include <memory>
#include <optional>

#include "topology/ZorTopOperator.h"

// What the engines behind fillet and chamfer have in common: they round or cut the edges of a body. The options come from their
// interfaces.
class ZorPlatformAPI ZorDynSolidXQel : public ZorExtTopOperator {
  ZorDeclareClass;
  ZorDynSolidXQel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);
  ~ZorDynSolidXQel() override;

  // The result is the new skin alone, not the body with it.
  void DisableRelimitation(bool iIsDisabled) { _IsSkinAlone = iIsDisabled; }
  // Tells in the journal on which side a track lies: info 101 on the first support, 102 on the second.
  void AddSupportJournalInfo(bool iIsAdded) { _HasSupportInfo = iIsAdded; }
  // Of several solutions the one next to this point.
  void SetBestInInSelectionPoint(const ZorMathPoint& iPoint) { _HelpPoint = iPoint; }

  // Runs on the result. Replaced by each call, and deleted with the engine.
  void SetHealer(ZorTopOperator* iHealer) { _Healer.reset(iHealer); }
  ZorTopOperator* GetHealer() const { return _Healer.get(); }
  void SetCollisionCheckMode(bool iIsChecked) { _IsCollisionChecked = iIsChecked; }
  bool GetCollisionCheckMode() const { return _IsCollisionChecked; }
  void DisableFatEdgesSimplification() { _IsSimplifyingFatEdges = false; }
  bool IsSimplifyingFatEdges() const { return _IsSimplifyingFatEdges; }
  void EnableSuperMaxOption(bool iIsEnabled) { _HasSuperMaxOption = iIsEnabled; }
  bool HasSuperMaxOption() const { return _HasSuperMaxOption; }
  int IsUntwistFillFunctionUsed() const { return 0; }

 protected:
  ZorBody* GetInputBody() const { return _Body; }

  bool _IsSkinAlone = false, _HasSupportInfo = false;
  std::optional<ZorMathPoint> _HelpPoint;

 private:
  ZorHandle<ZorBody> _Body;
  std::unique_ptr<ZorTopOperator> _Healer;
  bool _IsCollisionChecked = false, _IsSimplifyingFatEdges = true, _HasSuperMaxOption = false;
};
