#pragma once

#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoFilletSupportGroups.h"
#include "AutoFillet/ZorAutoFilletConfrontableFaces.h"

// The fillet's support. Sharp edges inside of it may be rounded too: then it knows which of its faces confront each other.
class ZorBrindleTested ZorAutoFilletPolyLineSupport : public ZorAutoBasePolyLineSupport {
 public:
  ZorAutoFilletPolyLineSupport(ZorTopOracle* iOracle, ZorPersistentBody* iBody, ZorShell* iShell)
      : ZorAutoBasePolyLineSupport(iOracle, iBody, iShell), _SupportGroups(iOracle) {}
  const char* GetClassNameW() const override;

  // True when a chain of sharp edges inside couldn't be followed.
  bool SetFaces(const ZorListPtrZorPersistentFace& iFaces, ZorAutoTool* iTool = nullptr) override;
  ZorAutoFilletPolyLineSupport* AsFilletSupport() override;
  int GetNbConfrontationSides() override;

  // The first chain, of that convexity unless it is 0, that has the faces on different sides, with the number of the side that
  // holds the first one: from 1, two for each chain.
  bool FindConfrontableFaces(ZorFace* iFirst, ZorFace* iSecond, int& oConvexity, int* oSide, bool& oHasFilletAtEnd,
                             int iConvexity) const;

  bool IsConfronted(const ZorFace* iFace) const { return _PlacesOfFaces.Find(iFace) != ZorCellIndex::Absent; }

  ZorAutoFilletSupportGroups& GetSupportGroups() { return _SupportGroups; }  // that balls on it have touched together

 private:
  ZorAutoFilletConfrontableFaces::List _ConfrontableFaces;
  ZorCellIndex _PlacesOfFaces;                 // in the next one
  std::vector<std::vector<int>> _PairsAtFace;  // their places, in order
  ZorAutoFilletSupportGroups _SupportGroups;
};
