#pragma once

#include "topology/ZorTopOperator.h"

// The skins of a body without some of their faces. The others are the same objects and stand as they did; a shell that falls
// apart makes several. Nothing left gives an empty body.
class ZorPlatformAPI ZorRemoveFacesInShell : public ZorTopOperator {
 public:
  ZorRemoveFacesInShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, const ZorListPtr<ZorCell>& iFaces)
      : ZorTopOperator(iFactory, iTopData), _Body(iBody), _Faces(iFaces) {}
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Body;
  ZorListPtr<ZorCell> _Faces;
};
ZorPlatformAPI ZorRemoveFacesInShell* ZorCreateRemoveFacesInShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                                  const ZorListPtr<ZorCell>& iFaces);
// The same without an operator; null when nothing is left.
ZorPlatformAPI ZorBody* ZorCreateBodyWithoutFaces(const ZorBody* iBody, const ZorListPtr<ZorCell>& iFaces);
