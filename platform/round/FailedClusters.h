#pragma once

#include "round/HoldUps.h"
#include "round/RoundingNotes.h"

// Clusters that couldn't be made or sewn, and what the next rounds do otherwise for that: strips stop before the trouble, part at
// what holds them up, or stay sharp.
class FailedClusters {
 public:
  FailedClusters(const RoundingView& iView, RoundingProgress& ioProgress, RoundingNotes& ioNotes, HoldUps& ioHoldUps)
      : _View(iView), _Solid(iView.Solid), _Progress(ioProgress), _Notes(ioNotes), _HoldUps(ioHoldUps) {}
  // One that couldn't be made. An end that can't be closed gets another finish in the next round; a ribbon without any such end
  // stays sharp. False where nothing changes.
  bool Retry(const StripCluster& iCluster);
  // One that couldn't be sewn. While the solid changes elsewhere it isn't given up: it may fit later.
  void LearnFrom(const StripCluster& iCluster, std::vector<Bnd_Box> iBadPlaces, const std::vector<Bnd_Box>& iChanged);
  void Refuse(const StripChain& iChain);
  // For one that can't be rolled. False where it wasn't held between the faces beside its edges, and stays sharp.
  bool StopInsteadOfNarrow(const StripChain& iChain);

  // The bad places of one that failed before, with nothing changed beside it since; null for others.
  const std::vector<Bnd_Box>* FindKnown(const StripCluster& iCluster) const;
  void ForgetAt(const std::vector<Bnd_Box>& iPlaces);
  void Clear() { _Failures.clear(); }

 private:
  struct Failure {
    std::vector<TopoDS_Shape> Edges;
    std::vector<StripFinish> Ends;
    std::vector<Bnd_Box> Reach, BadPlaces;
    bool IsOf(const Failure& iOther) const;  // the same cluster
  };
  Failure Describe(const StripCluster& iCluster) const;
  bool LeadsPast(const StripChain& iChain) const;
  bool RunOnPastGaps(const StripCluster& iCluster);
  bool ShutOpenings(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  bool StopAtGaps(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  bool StopPastOpenings(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  bool PartAtOpenings(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  bool StopAtCuts(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  bool StopAtCorner(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  bool ChangeStops(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  bool StopBeforeFarCaps(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  bool RefuseBesidePin(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  bool StopBeforeLostMitres(const StripCluster& iCluster);
  bool EndsBesideCap(const StripTip& iTip) const;
  bool LetStop(const StripChain& iChain, const StripTip& iTip);  // false where it did
  bool ReachUnevenly(int iVertex) const;
  bool PartMitre(int iVertex);
  void RefuseAt(const StripChain& iChain, const Bnd_Box& iPlace);

  const RoundingView _View;
  const SharpSolid& _Solid;
  RoundingProgress& _Progress;
  RoundingNotes& _Notes;
  HoldUps& _HoldUps;
  std::vector<Failure> _Failures;  // also of former rounds
};
