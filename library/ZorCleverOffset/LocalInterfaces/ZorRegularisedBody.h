#pragma once

#include <unordered_map>

#include "geometry/ZorGeoFactory.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// A body some faces of which smoother ones have replaced, so that it takes an offset. The body given stays as it is.
class ZorRegularisedBody {
 public:
  struct Options {
    double Offset = 0;  // along the normals
    bool IsLocal = false, LimitsDeviation = false;
    double Deviation = 0;
  };
  explicit ZorRegularisedBody(ZorBody* iBody) : _First(iBody) {}

  // Faces of the first body, each with the number that its offset was refused with. May be called again, for another offset.
  // False when some face can't be replaced, which may also be an error.
  bool Replace(const ZorTopData& iTopData, const ZorListPtrZorFace& iFaces, const ZorRawCollint& iNumbers,
               const Options& iOptions);

  bool IsChanged() const { return _Body.get() != nullptr; }
  ZorBody* GetBody() const { return _Body ? _Body.get() : _First.operator ZorBody*(); }
  ZorListPtrZorFace FindImages(const ZorListPtrZorFace& iFaces) const;      // of faces of the first body
  const ZorListPtrZorFace& GetTrickyFaces() const { return _TrickyFaces; }  // that couldn't be replaced

 private:
  ZorHandle<ZorBody> _First;
  ZorTemporary<ZorBody> _Body;
  std::unordered_map<const ZorFace*, ZorListPtrZorFace> _Images;
  ZorListPtrZorFace _TrickyFaces;
};
