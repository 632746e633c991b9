#pragma once

#include "topology/ZorCloneManager.h"

// Fills an empty body with copies of the domains of others; cells that they share are copied once. The journal leads from each
// cell to its copy.
class ZorPlatformAPI ZorSmartBodyDuplicator : public ZorQelVirtual {
 public:
  ZorSmartBodyDuplicator(ZorBody* ioTarget, ZorBody* iSource, ZorTopData* iTopData);
  ZorSmartBodyDuplicator(ZorBody* ioTarget, const ZorListPtr<ZorCell>& iSource, ZorTopData* iTopData);
  void AddInitialBody(ZorBody* iBody) { _Sources.emplace_back(iBody); }
  // 1 copies the geometry too. Without it the copies stand on the curves and surfaces of the old cells.
  void SetFullDuplication(int iMode) { _CopiesGeometry = iMode != 0; }
  // 1 or 2: copies lie on what the old cells lie on, and on copies of that where there are some.
  void SetDuplicateLyingOn(int iMode) { _CopiesLyingOn = iMode != 0; }
  int Run();  // 0

  ZorCell* GetImage(const ZorCell* iCell) const;  // null for a stranger
  ZorDomain* GetImage(const ZorDomain* iDomain) const;

 private:
  void KeepGeometry(const ZorBody* iSource);
  void CopyLyingOn(const ZorBody* iSource) const;

  ZorHandle<ZorBody> _Target;
  std::vector<ZorHandle<ZorBody>> _Sources;
  ZorTemporary<ZorBody> _OwnSource;  // around single cells
  ZorTopData _TopData;
  ZorCloneManager _Manager;
  bool _CopiesGeometry = false, _CopiesLyingOn = false;
};
// Null without target or source.
ZorPlatformAPI ZorSmartBodyDuplicator* ZorCreateSmartBodyDuplicator(ZorBody* ioTarget, ZorBody* iSource, ZorTopData* iTopData);
ZorPlatformAPI ZorSmartBodyDuplicator* ZorCreateSmartBodyDuplicator(ZorBody* ioTarget, const ZorListPtr<ZorCell>& iSource,
                                                                    ZorTopData* iTopData);
