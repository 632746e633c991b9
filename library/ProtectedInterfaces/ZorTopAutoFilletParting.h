#pragma once

#include "ZorBrindleExport.h"
#include "system/ZorQelVirtual.h"

class ZorAutoFilletParting;
class ZorBody;

// A body that cuts the automatic fillet: the fillets end on it. The operator that gets it takes its content over; that of one
// that no operator gets stays with the caller. A copy has a content of its own, on the same body.
class ZorBrindleAPI ZorTopAutoFilletParting : public ZorQelVirtual {
 public:
  explicit ZorTopAutoFilletParting(ZorAutoFilletParting* iParting = nullptr) : _Parting(iParting) {}
  ZorTopAutoFilletParting(const ZorTopAutoFilletParting& iOther);
  ZorTopAutoFilletParting& operator=(const ZorTopAutoFilletParting& iOther);
  ZorAutoFilletParting* StealAutoFilletPartingImpl();  // once; null afterwards

 private:
  ZorAutoFilletParting* _Parting;
};

ZorBrindleAPI ZorTopAutoFilletParting* ZorCreateTopAutoFilletCrossParting(ZorBody* iCuttingBody);
