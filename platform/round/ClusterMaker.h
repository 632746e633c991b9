#pragma once

#include "round/HoldUps.h"
#include "round/KnownFills.h"
#include "round/StripKind.h"

// Makes the faces that clusters put into the solid.
class ClusterMaker {
 public:
  ClusterMaker(const RoundingView& iView, const StripKind& iKind, RoundingPlan& ioPlan, HoldUps& ioHoldUps)
      : _View(iView), _Solid(iView.Solid), _Kind(iKind), _Plan(ioPlan), _HoldUps(ioHoldUps) {}
  // False where an end can't be closed, or nothing is gained: chains are then refused, and tips bad.
  bool Make(StripCluster& ioCluster) const;

 private:
  struct Ends;
  Ends FindEnds(const StripCluster& iCluster) const;
  EndMakerPtr MakerOf(int iChain, int iEnd) const;  // of a strip alone; null where it meets others
  bool EndWays(const StripCluster& iCluster, const Ends& iEnds) const;
  bool EndSurfaces(StripCluster& ioCluster, const Ends& iEnds) const;
  bool MakeStrip(int iChain, StripCluster& ioCluster, const Ends& iEnds) const;
  bool IsGain(const StripChain& iChain, const std::vector<TopoDS_Face>& iStops) const;

  const RoundingView _View;
  const SharpSolid& _Solid;
  const StripKind& _Kind;
  RoundingPlan& _Plan;
  HoldUps& _HoldUps;
  mutable KnownFills _Fills;
};
