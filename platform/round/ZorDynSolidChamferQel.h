#pragma once

#include "round/ZorDynChamferRibbon.h"
#include "round/ZorDynSolidXQel.h"

// The engine of chamfers. The result is the body with its edges cut off.
class ZorPlatformAPI ZorDynSolidChamferQel : public ZorDynSolidXQel {
  ZorDeclareClass;
  ZorDynSolidChamferQel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);
  ~ZorDynSolidChamferQel() override;
  int RunOperator() override;

  void Append(ZorDynChamferRibbon* iRibbon) { _Ribbons.Append(iRibbon); }

  // Kept for who asks: a strip follows its edges as far as they go on, and leaves nothing to fill.
  void SetReconfigFillFunction() { _HasReconfigFill = true; }
  bool HasReconfigFillFunction() const { return _HasReconfigFill; }
  void SetFilletLongPropagation() { _HasLongPropagation = true; }
  bool HasFilletLongPropagation() const { return _HasLongPropagation; }

 private:
  ZorListPtr<ZorDynChamferRibbon> _Ribbons;
  bool _HasReconfigFill = false, _HasLongPropagation = false;
};
