/*
 * Marks cells with attributes of one id and takes them off again on destruction, unless the cell
 * carries a different attribute by then.
 */
#include "persistent/ZorAutoBaseAttributeManager.h"

#include "system/ZorError.h"

ZorAutoBaseAttributeManager::~ZorAutoBaseAttributeManager() {
  for (const Mark& mark : _Marks)
    if (mark.Cell->GetAttribute(_Id) == mark.Attribute) mark.Cell->RemoveAttribute(_Id);
}

void ZorAutoBaseAttributeManager::PutAttribute(ZorCell* ioCell, ZorQelAttribute* iAttribute) {
  // Another id is refused, since the destructor looks up only _Id.
  if (!ioCell || !iAttribute || iAttribute->GetQelAttrId() != _Id) return ZorQelnull();
  ioCell->PutAttribute(iAttribute);
  _Marks.push_back({ioCell, iAttribute});
}
ZorQelAttribute* ZorAutoBaseAttributeManager::GetAttribute(const ZorCell* iCell) const {
  return iCell ? iCell->GetAttribute(_Id) : nullptr;
}
