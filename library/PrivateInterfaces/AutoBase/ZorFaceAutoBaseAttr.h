/*
 * Carries a plain pointer that is set at construction and has no setter; whoever reads it from a
 * face must allow for null, and the attribute never deletes the support.
 */
#pragma once

#include "Registration/ZorBrindleTested.h"
#include "geometry/ZorQelAttribute.h"

class ZorAutoBasePolyLineSupport;

// Names the support to which a face under treatment belongs.
class ZorBrindleTested ZorFaceAutoBaseAttr : public ZorQelAttribute {
 public:
  explicit ZorFaceAutoBaseAttr(ZorAutoBasePolyLineSupport* iSupport = nullptr) : _Support(iSupport) {}
  const ZorQelAttrId& GetQelAttrId() const override;
  ZorQelAttributeDef& GetAttributeDef() const override;
  ZorAutoBasePolyLineSupport* GetSupport() const { return _Support; }

 private:
  ZorAutoBasePolyLineSupport* _Support;
};
