#pragma once

#include "round/ClusterSewer.h"
#include "round/FailedClusters.h"
#include "round/RolledStrips.h"
#include "round/WaysBack.h"

// Changes the solid: clusters are sewn in as far as that works, and all that rounds know follows its cells. Nobody else does.
class SolidSewing {
 public:
  SolidSewing(const RoundingView& iView, SharpSolid& ioSolid, RoundingProgress& ioProgress, RoundingNotes& ioNotes,
              RolledStrips& ioRolled, HoldUps& ioHoldUps)
      : _View(iView),
        _Solid(ioSolid),
        _Progress(ioProgress),
        _Rolled(ioRolled),
        _Sewer(iView, ioNotes),
        _HoldUps(ioHoldUps),
        _Failed(iView, ioProgress, ioNotes, ioHoldUps),
        _WaysBack(iView) {}

  void Read();                                          // the solid as it has become
  bool IsChanged() const { return !_Changed.empty(); }  // since it was read

  // All clusters at once; where that fails those away from the bad cells first, and each of the others alone, in its
  // surroundings.
  void Sew(const std::vector<StripCluster>& iClusters, bool iIsRest = false);
  void SewReady(const std::vector<StripCluster>& iClusters);
  // Another solid in its place, with the clusters that were sewn in.
  void Accept(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters = {});
  void GoBackTo(const RoundingProgress& iProgress);
  void ForgetTries();   // which strips couldn't be sewn, and how others rolled
  void ForgetFormer();  // strips as well: with no way back before this

  FailedClusters& Failed() { return _Failed; }
  WaysBack& Ways() { return _WaysBack; }

 private:
  void SewApart(const std::vector<StripCluster>& iClusters, const std::vector<Bnd_Box>& iBadPlaces, bool iIsRest);
  void RenewEdges(const TrimSewResult& iResult);
  void RefuseBeyondStops(const TrimSewResult& iResult, const StripCluster& iCluster);
  void KeepOpenEnd(const StripChain& iChain, int iEnd);
  void RenewStrips(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters);
  void RenewLinks(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters);

  const RoundingView _View;
  SharpSolid& _Solid;
  RoundingProgress& _Progress;
  RolledStrips& _Rolled;
  ClusterSewer _Sewer;
  const HoldUps& _HoldUps;
  FailedClusters _Failed;
  WaysBack _WaysBack;             // none beside edges that nobody checks
  std::vector<Bnd_Box> _Changed;  // places, since the solid was read
};
