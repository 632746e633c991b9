#pragma once

#include "round/RoundingNotes.h"
#include "round/SewnJudge.h"

// Boxes round all that the cluster's strips can change.
std::vector<Bnd_Box> FindReach(const RoundingPlan& iPlan, const StripCluster& iCluster);

// Sews clusters into the solid as it is now.
class ClusterSewer {
 public:
  ClusterSewer(const RoundingView& iView, RoundingNotes& ioNotes)
      : _View(iView), _Solid(iView.Solid), _Judge(iView), _Notes(ioNotes) {}
  // All at once. None where that isn't sound; then it tells the bad places, as far as they are known.
  std::optional<TrimSewResult> Sew(const std::vector<StripCluster>& iClusters, std::vector<Bnd_Box>& oBadPlaces);
  void ForgetCuts() { _Cuts.Clear(); }  // as the solid has changed

 private:
  TopoDS_Shape FindSkinAround(const std::vector<StripCluster>& iClusters) const;
  double FindShortestEdge(const StripCluster& iCluster) const;  // that its strips pass
  bool SewInto(const TopoDS_Shape& iTarget, const std::vector<StripCluster>& iClusters, TrimSewResult& oResult,
               std::vector<Bnd_Box>& oBadPlaces);

  const RoundingView _View;
  const SharpSolid& _Solid;
  const SewnJudge _Judge;
  RoundingNotes& _Notes;
  TrimSewCuts _Cuts;  // of strips in the solid
  TrimSewSurfaces _Surfaces;
};
