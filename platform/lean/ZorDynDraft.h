#pragma once

#include "lean/ZorDynSolidDraftQel.h"

// Leans faces of a body, or makes the strips for it: add domains, set what the engine offers, run.
class ZorPlatformAPI ZorDynDraft : public ZorTopOperator {
 public:
  // Takes the caller's reference to the engine over.
  ZorDynDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDynSolidDraftQel* iEngine);
  ~ZorDynDraft() override;

  void Add(ZorDynDraftDomain* iDomain);
  void SetUntwistDraftFillFunction(ZorDynFillFunction iFunction);

 private:
  ZorDynSolidDraftQel* GetEngine();
};
