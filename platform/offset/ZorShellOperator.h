#pragma once

#include <optional>

#include "offset/ZorOffsetOperator.h"

// Hollows a solid: what stays is the wall between two offsets of its faces, both counted outwards, so that the first is negative
// as a rule. Openings have no wall. Where a face goes over into one smoothly the wall ends round, so that it keeps its thickness
// up to the border. Sides: 0 the first offset, 1 the second.
class ZorPlatformAPI ZorShellOperator : public ZorOffsetOperator {
 public:
  ZorShellOperator(ZorBody* iSolid, ZorTopData* iTopData, double iFirst, double iSecond)
      : ZorOffsetOperator(iSolid, iTopData, {iFirst, iSecond}) {}
  ZorShellOperator(ZorBody* iSolid, double iFirst, double iSecond, ZorQelJournalList* iJournal)
      : ZorShellOperator(iSolid, nullptr, iFirst, iSecond) {
    SetJournal(iJournal);
  }
  void AppendOpening(const ZorListPtr<ZorFace>& iFaces) { _Openings.Append(iFaces); }
  void AppendSpecialOffset(const ZorListPtr<ZorFace>& iFaces, double iFirst, double iSecond) {
    SetValues(iFaces, {iFirst, iSecond});
  }
  // Whether faces that continue an opening smoothly are open, too: yes by default.
  void SetOpeningFacesPropagation(unsigned char iMode) { _OpeningsSpread = iMode != 0; }
  // Their neighbours close over them: mode 0 in the first offset, else in the second.
  void SetMandatoryFacesToRemove(const ZorListPtr<ZorFace>& iFaces, short iMode) { _RemovedFaces[iMode != 0].Append(iFaces); }
  int RunOperator() override;

  // After a failure.
  void GetFacesToRegularise(ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oNumbers, short iSide) const {
    GetRegularisable(iSide != 0, oFaces, oNumbers);
  }
  void GetTrickyFaces(ZorListPtr<ZorFace>& oFaces, short iSide, short = 0) const { GetRefused(iSide != 0, oFaces); }
  void GetFacesToIgnore(ZorListPtr<ZorFace>& oFaces, short) const { oFaces = {}; }  // none is ever left out
  void GetOpenFaceListAfterPropag(ZorListPtr<ZorFace>& oFaces) const;

  // The solid may be made of another one with faces that take the offset. On a side that doesn't move, that one stands then.
  void SetUnregularizedBody(ZorBody* iBody) { _UnregularizedBody = iBody; }
  void AppendUnregularizedOpening(const ZorListPtr<ZorFace>& iFaces) { _UnregularizedOpenings.Append(iFaces); }

  // Above 0, faces of the result that go on from each other on one surface become one.
  void SetSimplificationLevel(short iLevel) { _SimplificationLevel = iLevel; }

 private:
  struct Side;
  Side MoveSide(int iSide, const FaceValue& iValue, double iWayOfOpenings);
  std::optional<Side> MoveRaised(int iSide, const FaceValue& iValue, double iThickness);

  ZorListPtr<ZorFace> _Openings, _UnregularizedOpenings, _RemovedFaces[2];
  ZorHandle<ZorBody> _UnregularizedBody;
  bool _OpeningsSpread = true;
  short _SimplificationLevel = 0;
};
