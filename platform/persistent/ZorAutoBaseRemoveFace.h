#pragma once

#include "persistent/ZorPersistentBody.h"

// Takes faces out of a persistent solid; the neighbours grow over the holes. What stood in the solid stands in the result.
class ZorPlatformAPI ZorAutoBaseRemoveFace : public ZorQelVirtual {
 public:
  ZorAutoBaseRemoveFace(ZorAutoBaseThreadContext* iContext, ZorSoftwareConfiguration* iConfiguration, ZorPersistentBody* iBody,
                        const ZorListPtr<ZorPersistentFace>& iFaces)
      : _Context(iContext), _Configuration(iConfiguration), _Body(iBody), _Faces(iFaces) {}
  void AllowPartialRemoveFace(int iMode = 1) { _MayBePartial = iMode != 0; }  // faces that can't go stay
  // No others go. Without them all may.
  void SetAllowedPersistentFacesToRemove(const ZorListPtr<ZorPersistentFace>& iFaces) { _Allowed = iFaces; }
  // Kept for who asks.
  void SetMatterDirection(int iDirection) { _MatterDirection = iDirection; }
  void SetCollapseFamilyFaces(const ZorListPtr<ZorPersistentFace>& iFaces) { _FamilyFaces = iFaces; }

  int Run();  // 0 when there is a result
  ZorPersistentBody* GetResult() const { return _Result; }
  const ZorListPtr<ZorPersistentFace>& GetTrickyPersistentFaces() const { return _TrickyFaces; }  // those that stay

 private:
  ZorAutoBaseThreadContext* _Context;
  ZorHandle<ZorSoftwareConfiguration> _Configuration;
  ZorPersistentBody* _Body;
  ZorListPtr<ZorPersistentFace> _Faces, _Allowed, _FamilyFaces, _TrickyFaces;
  ZorPersistentBody* _Result = nullptr;
  bool _MayBePartial = false;
  int _MatterDirection = 1;
};
