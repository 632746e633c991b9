#pragma once

#include "round/RoundingView.h"
#include "round/VolumeChange.h"

// A new edge that has shrunk into one place, or into what it may be off by, from which it may still come back in a tiny loop: the
// solid couldn't be handed over with it.
bool HasVanished(const TopoDS_Edge& iEdge, const FaceNet& iBefore);

// Tells whether clusters were sewn in well.
class SewnJudge {
 public:
  explicit SewnJudge(const RoundingView& iView) : _View(iView), _Solid(iView.Solid) {}
  // A closed, valid solid whose volume changed about as the rounded edges let expect. The target is the part of it that was
  // there.
  bool IsSound(const TrimSewResult& iResult, const TopoDS_Shape& iTarget, const std::vector<StripCluster>& iClusters,
               std::vector<Bnd_Box>& oBadPlaces) const;
  // New edges at which two faces nearly go on into each other.
  int CountNewKinks(const TrimSewResult& iResult, double iRadius) const;

 private:
  std::vector<TopoDS_Shape> FindKinks(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters,
                                      const std::vector<TopoDS_Shape>& iNewFaces) const;
  std::vector<TopoDS_Shape> FindLost(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters,
                                     const std::vector<TopoDS_Shape>& iGone) const;

  const RoundingView _View;
  const SharpSolid& _Solid;
  mutable VolumeMeter _Volumes;
};
