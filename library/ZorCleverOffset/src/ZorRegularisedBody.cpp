#include "ZorRegularisedBody.h"

// No face can be replaced yet.
bool ZorRegularisedBody::Replace(const ZorTopData&, const ZorListPtrZorFace&, const ZorRawCollint&, const Options&) {
  return false;
}

ZorListPtrZorFace ZorRegularisedBody::FindImages(const ZorListPtrZorFace& iFaces) const {
  if (!IsChanged()) return iFaces;
  ZorListPtrZorFace images;
  for (const ZorFace* face : iFaces)
    if (const auto found = _Images.find(face); found != _Images.end()) images.Append(found->second);
  return images;
}
