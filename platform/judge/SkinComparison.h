#pragma once

#include "judge/FilletMemory.h"
#include "judge/MeshedSkin.h"
#include "judge/ZorSkinJudge.h"

// Two skins, and what is wrong with the second one. All tolerances are parts of the unit: the radius, the distance, or how far a
// wall of the part's height leans.
class SkinComparison {
 public:
  // Mesh and geometry may be this far apart.
  static double ChooseSag(const ZorBody& iOld, double iUnit);

  SkinComparison(const MeshedSkin& iOld, const ZorBody& iOldBody, const ZorBody& iNewBody, double iUnit);
  void Judge(const ZorAskedFillet& iAsked, FilletMemory& ioMemory);
  void Judge(const ZorAskedOffset& iAsked);
  void Judge(const ZorAskedDraft& iAsked);
  void Judge(const ZorAskedMove& iAsked);
  std::vector<ZorSkinFault> TakeFaults() { return std::move(_Faults); }
  ZorSkinFindings TakeFindings();

 private:
  using Place = MeshedSkin::Place;
  // What holds for every result. Some keep the number of solids and voids; others have at least some voids.
  struct Shells {
    bool AreKept;
    int LeastVoids = 0;
    bool BlamesMet = false;  // also what a skin runs through, not only what is new of it
  };
  void JudgeSolid(const Shells& iShells);
  void JudgeVoids();
  bool IsBlamed(const ZorFace* iFace) const;
  void JudgeRounded(double iWay);
  // On which side of a place a skin runs through itself: 1 outside the matter, -1 within; else 0.
  int FindFold(const MeshedSkin& iSkin, const Place& iPlace) const;
  bool WasFoldedOrThin(const Place& iPlace) const;
  // Else shells are all that can be compared.
  bool CanSeePlaces() const { return _Old.IsWhole() && CanSeePastHoles(); }
  // Small faces without a mesh hide little of the old skin.
  bool CanSeePastHoles() const;
  double FindDepthInBall(const ZorMathPoint& iPoint, bool iIsInside, double iRadius) const;

  void Blame(const char* iWhat, double iLength);  // the whole skin
  void Blame(const char* iWhat, const Place& iPlace, double iLength);

  double _Unit, _Sag, _Size;
  bool _IsSolid;
  const ZorBody &_OldBody, &_NewBody;
  const MeshedSkin& _Old;
  MeshedSkin _New;
  std::vector<ZorSkinFault> _Faults;
  ZorListPtr<ZorFace> _Covered;
  bool _RunsFar = false, _HasFarCorners = false;
  double _Held = 0;
};
