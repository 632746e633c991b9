/*
 * Hands out the stored radius data; ReadRadiusData reads nothing and reports failure.
 */
#include "ZorAutoFilletRadiusManager.h"

HRESULT ZorAutoFilletRadiusManager::ReadRadiusData() { return E_FAIL; }

void ZorAutoFilletRadiusManager::GetFilletRadiusData(ZorListPtrZorAutoFilletRadiusData& oRadii) { oRadii = _FilletRadiusData; }
