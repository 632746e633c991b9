#pragma once

#include <memory>

#include "ZorBrindleExport.h"
#include "cut/ZorGenericHealing.h"

// A generic healing that brings its own base healing.
class ZorBrindleAPI ZorAdvGenericHealing : public ZorGenericHealing {
 public:
  // Body and shell may come later. Null when the platform has no healing.
  static ZorAdvGenericHealing* ZorCreateAdvGenericHealing(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                          ZorShell* iShell);
  // Takes the caller's reference to the extension over.
  ZorAdvGenericHealing(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorExtTopOperator* iExtension);
  ~ZorAdvGenericHealing() override;

 private:
  std::unique_ptr<ZorBaseHealing> _OwnBase;
};
