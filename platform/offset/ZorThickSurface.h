#pragma once

#include "offset/ZorOffsetOperator.h"

// The volume between two offsets of a skin, closed along its border by the normals there. The journal's info tells the offset
// that a face belongs to, 1 or 2.
class ZorPlatformAPI ZorThickSurface : public ZorOffsetOperator {
 public:
  ZorThickSurface(ZorTopData* iTopData, ZorBody* iSkin, double iFirst, double iSecond)
      : ZorOffsetOperator(iSkin, iTopData, {iFirst, iSecond}) {}
  void Append(ZorFace* iFace, double iFirst, double iSecond) { SetValues(iFace, {iFirst, iSecond}); }
  // The skin may be made of another one with faces that take the offset. On the side that doesn't move, 0 or 1, the first one
  // stands then.
  void SetInitialSkin(ZorBody* iSkin, int iSide) {
    _InitialSkin = iSkin;
    _InitialSide = iSide;
  }
  int RunOperator() override;

  // After a failure.
  void GetFacesToRegularise(ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oNumbers) const;
  void GetFacesToRegularise(ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oNumbers, short iSide) const {
    GetRegularisable(iSide != 0, oFaces, oNumbers);
  }
  void GetAllTrickyFaces(ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oNumbers) const;
  void GetTrickyFaces(ZorListPtr<ZorFace>& oFaces) const;

  // Kept for who asks: faces that were smooth stay so.
  void SetG1HealingMode(unsigned char iMode) { _HealingMode = iMode; }
  void SetG1HealingTolerance(double iTolerance) { _HealingTolerance = iTolerance; }

 private:
  ZorEdge* FindInitialBorder(ZorEdge* iBorder) const;

  ZorHandle<ZorBody> _InitialSkin;
  int _InitialSide = 0;
  unsigned char _HealingMode = 1;
  double _HealingTolerance = 0;
};

ZorPlatformAPI ZorThickSurface* ZorCreateThickSurface(ZorTopData* iTopData, ZorBody* iSkin, double iFirst, double iSecond,
                                                      short = 1);
