#pragma once

#include "topology/ZorTopOperator.h"

// Takes faces out of a solid and lets their neighbours grow over the holes: rounds, holes, pockets, bosses. Result null when they
// can't all go, unless a part will do.
class ZorPlatformAPI ZorFaceRemover : public ZorTopOperator {
 public:
  ZorFaceRemover(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSolid, const ZorListPtr<ZorFace>& iFaces)
      : ZorTopOperator(iFactory, iTopData), _Solid(iSolid), _Faces(iFaces) {}
  void AllowPartialRemoval(int iMode) { _MayBePartial = iMode != 0; }
  int RunOperator() override;
  const ZorListPtr<ZorFace>& GetTrickyFaces() const { return _TrickyFaces; }  // those that stay

 private:
  ZorBody* Remove(const ZorListPtr<ZorFace>& iFaces, ZorQelJournalList* ioJournal, ZorListPtr<ZorFace>* oStaying = nullptr) const;
  ZorBody* RemoveInnerLoops(const ZorListPtr<ZorFace>& iFaces, ZorQelJournalList* ioJournal) const;
  std::vector<ZorListPtr<ZorFace>> GroupFaces() const;  // those that touch

  ZorHandle<ZorBody> _Solid;
  ZorListPtr<ZorFace> _Faces, _TrickyFaces;
  bool _MayBePartial = false;
};
