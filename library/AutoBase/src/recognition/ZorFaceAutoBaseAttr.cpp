/*
 * Gives the face attribute its id and a single definition, made on the first call and shared.
 */
#include "AutoBase/ZorFaceAutoBaseAttr.h"

#include "Registration/ZorBrindleLoad.h"

const ZorQelAttrId& ZorFaceAutoBaseAttr::GetQelAttrId() const { return ZorAttributeId.ZorFaceAutoBaseAttr; }

ZorQelAttributeDef& ZorFaceAutoBaseAttr::GetAttributeDef() const {
  static ZorQelAttributeDef definition;
  return definition;
}
