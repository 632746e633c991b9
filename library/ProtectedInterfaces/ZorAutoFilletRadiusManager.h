#pragma once

#include "ZorAutoFilletRadiusData.h"
#include "ZorBrindleExport.h"
#include "system/ZorBaseUnknown.h"
#include "system/ZorQelVirtual.h"

// Where an application keeps the radii of single edges. It derives its own, which reads them, and hands the list to the automatic
// fillet.
class ZorBrindleAPI ZorAutoFilletRadiusManager : public ZorQelVirtual {
 public:
  virtual HRESULT ReadRadiusData();  // E_FAIL here
  virtual void GetFilletRadiusData(ZorListPtrZorAutoFilletRadiusData& oRadii);

 protected:
  ZorListPtrZorAutoFilletRadiusData _FilletRadiusData;
};
