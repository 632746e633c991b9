/*
 * Replaces faces of a body by smoother ones and keeps track of what stands for each first face. A
 * repeated call goes on from the body of the last one, while callers keep naming faces of the
 * first body. When a call fails, body and images stay as they were.
 */
#include "ZorRegularisedBody.h"

#include "ZorRegul.h"

bool ZorRegularisedBody::Replace(const ZorTopData& iTopData, const ZorListPtrZorFace& iFaces, const ZorRawCollint& iNumbers,
                                 const Options& iOptions) {
  ZorTopData data = iTopData;
  ZorRegul regularisation(&data, GetBody());
  regularisation.SetOffsetValue(iOptions.Offset);
  regularisation.SetLocalRegularization(iOptions.IsLocal);
  if (iOptions.LimitsDeviation) regularisation.SetDeviationAllowed(iOptions.Deviation);
  // Faces and numbers go by position, counted from 1, and each image gets the number of its face.
  for (int i = 1; i <= iFaces.Size(); i++)
    for (ZorFace* image : FindImages(iFaces[i])) regularisation.SetProblemFace(image, iNumbers[i]);
  try {
    if (regularisation.Run() != 0 || !regularisation.GetResult()) return false;
  } catch (ZorXHContext&) {
    regularisation.GetRegulTrickyFaces(_TrickyFaces);
    throw;
  }
  // Built aside, as FindImages still reads the old map. If A had become B and B now becomes C, A
  // leads to C.
  std::unordered_map<const ZorFace*, ZorListPtrZorFace> images;
  for (ZorFace* face : _First->GetCells<ZorFace>())
    for (ZorFace* before : FindImages(face)) {
      ZorListPtrZorFace one(before), after;
      regularisation.GetFacesImages(one, after);
      for (ZorFace* image : after)
        if (image) images[face].Append(image);
    }
  _Images = std::move(images);
  _Body.reset(regularisation.GetResult());
  return true;
}

ZorListPtrZorFace ZorRegularisedBody::FindImages(const ZorListPtrZorFace& iFaces) const {
  if (!IsChanged()) return iFaces;
  ZorListPtrZorFace images;
  for (const ZorFace* face : iFaces)
    if (const auto found = _Images.find(face); found != _Images.end()) images.Append(found->second);
  return images;
}
