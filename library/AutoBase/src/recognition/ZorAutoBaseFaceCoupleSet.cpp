/*
 * Keeps faces with a signed number each and treats two faces as coupled when their numbers are
 * opposite, such as 3 and -3. SetFaces replaces the whole list, and the queries read it. Until it
 * has run, they answer false.
 */
#include "AutoBase/ZorAutoBaseFaceCoupleSet.h"

#include <algorithm>

using FaceCoupleSet = ZorAutoBaseFaceCoupleSet;

const char* FaceCoupleSet::GetClassNameW() const { return "ZorAutoBaseFaceCoupleSet"; }

void FaceCoupleSet::SetFaces(const ZorListPtrZorFace& iFaces, const ZorRawCollint& iNumbers) {
  _Faces.clear();
  // Null faces are skipped while the index still advances, so a number stays with the face at its
  // own position.
  for (int i = 1; i <= iFaces.Size(); ++i)
    if (iFaces[i]) _Faces.push_back({ZorHandle<ZorFace>(iFaces[i]), iNumbers[i]});
}
bool FaceCoupleSet::AreCoupled(const ZorListPtrZorFace& iFirst, const ZorListPtrZorFace& iSecond) const {
  for (const NumberedFace& first : _Faces)
    for (const NumberedFace& second : _Faces)
      if (first.Number == -second.Number && iFirst.Locate(first.Face) && iSecond.Locate(second.Face)) return true;
  return false;
}
bool FaceCoupleSet::ContainsAnyFace(const ZorListPtrZorFace& iFaces) const {
  return std::any_of(_Faces.begin(), _Faces.end(), [&](const NumberedFace& known) { return iFaces.Locate(known.Face) > 0; });
}
bool FaceCoupleSet::ContainsAnyPersistentFace(const ZorListPtrZorPersistentFace& iFaces) const {
  for (const NumberedFace& known : _Faces)
    for (ZorPersistentFace* const face :
         ZorPersistentFace::GetPersistentFaceListFromZorFace(Oracle()->GetPersistentCellFactory(), known.Face))
      if (iFaces.Locate(face)) return true;
  return false;
}
