#pragma once

#include "geometry/ZorQelAttribute.h"
#include "topology/ZorBody.h"

// Puts attributes of one kind on cells, also on those of the caller, for as long as it lives.
class ZorPlatformAPI ZorAutoBaseAttributeManager {
 public:
  explicit ZorAutoBaseAttributeManager(const ZorQelAttrId& iId) : _Id(iId) {}
  ZorAutoBaseAttributeManager(const ZorAutoBaseAttributeManager&) = delete;
  ZorAutoBaseAttributeManager& operator=(const ZorAutoBaseAttributeManager&) = delete;
  ~ZorAutoBaseAttributeManager();  // takes them off, but for those that another one has taken the place of

  void PutAttribute(ZorCell* ioCell, ZorQelAttribute* iAttribute);  // one for several cells will do; takes references of its own
  ZorQelAttribute* GetAttribute(const ZorCell* iCell) const;        // whoever has put it there; null when there is none

 private:
  struct Mark {
    ZorHandle<ZorCell> Cell;
    const ZorQelAttribute* Attribute;
  };
  ZorQelAttrId _Id;
  std::vector<Mark> _Marks;
};
