#include "AutoFillet/ZorAutoFilletPolyLineSupport.h"

#include "AutoBase/ZorAutoBaseUtilities.h"
#include "stream/ZorQelVersionLevel.h"

using Support = ZorAutoFilletPolyLineSupport;

const char* Support::GetClassNameW() const { return "ZorAutoFilletPolyLineSupport"; }
ZorAutoFilletPolyLineSupport* Support::AsFilletSupport() { return this; }
int Support::GetNbConfrontationSides() { return 2 * static_cast<int>(_ConfrontableFaces.size()); }

bool Support::SetFaces(const ZorListPtrZorPersistentFace& iFaces, ZorAutoTool* iTool) {
  ZorAutoBasePolyLineSupport::SetFaces(iFaces, iTool);
  return ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle()) &&
         ZorAutoFilletConfrontableFaces::CreateForSupport(this, _ConfrontableFaces, iTool);
}

bool Support::FindConfrontableFaces(ZorFace* iFirst, ZorFace* iSecond, int& oConvexity, int* oSide, bool& oHasFilletAtEnd,
                                    int iConvexity) const {
  if (oSide) *oSide = 0;
  const bool mustMatch = iConvexity != 0 && Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP4);
  int sidesBefore = 0;
  for (const auto& pair : _ConfrontableFaces) {
    int side = 0;
    const bool isFound = pair->AreConfrontable(iFirst, iSecond, side, oHasFilletAtEnd);
    if (isFound && (!mustMatch || pair->GetConvexity() == iConvexity)) {
      oConvexity = pair->GetConvexity();
      if (oSide) *oSide = sidesBefore + side;
      return true;
    }
    sidesBefore += 2;
  }
  return false;
}
