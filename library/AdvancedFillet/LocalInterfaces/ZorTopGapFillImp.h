#pragma once

#include <optional>

#include "GapOutline.h"
#include "topology/ZorTopOperator.h"

class ZorTopGapFillImp : public ZorExtTopOperator {
 public:
  ZorTopGapFillImp(ZorBody* iBody, ZorFace* iFirstCap, ZorFace* iSecondCap) : _Body(iBody), _Caps{iFirstCap, iSecondCap} {}
  int RunOperator() override;
  void SetPartingElement(ZorBody* iParting) { _Parting = ZorHandle<ZorBody>(iParting); }
  ZorBody* GetResultBody() const { return _ResultBody; }

 private:
  ZorBody* FillGap(ZorTopData& ioTopData) const;  // null when it can't be done
  ZorTemporary<ZorBody> Fill(const GapHalf& iHalf) const;
  // Whether the filling's normals look to the same side as those of the face that the half continues.
  bool LooksLike(const ZorFace* iFace, const ZorBody* iHalf, const ZorBody* iFilling) const;

  ZorHandle<ZorBody> _Body;
  ZorHandle<ZorFace> _Caps[2];
  std::optional<ZorHandle<ZorBody>> _Parting;
  ZorRemovable<ZorBody> _ResultBody;
};
