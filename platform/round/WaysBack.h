#pragma once

#include <deque>

#include "round/RoundingView.h"

// A strip may be sewn in soundly and spoil the skin all the same: it covers a place where a ball has room, for one. Its caller's
// check tells that in the end. Then the solid goes back to how it was before that strip.
class WaysBack {
 public:
  explicit WaysBack(const RoundingView& iView) : _View(iView), _Solid(iView.Solid) {}
  void Keep(const std::vector<StripCluster>& iClusters);  // before these are sewn in

  // The first sewing that is to blame for any of these faults, and the edges beside them whose strips are: only of those that
  // came with it, as the others may not come again, or of all. What came after it is forgotten.
  struct Way {
    RoundingProgress Before;
    std::vector<TopoDS_Edge> Spoilers;
  };
  std::optional<Way> Take(const std::vector<gp_Pnt>& iFaults, const SkinCheck& iFindFaults, bool iAreAllBlamed);
  // Whether strips came near places where others had spoilt the skin before, since this was asked last.
  bool IsSewnAtFaults();
  void ForgetBeyond(const RoundingProgress& iProgress);
  void ForgetBefore(const RoundingProgress& iProgress);
  void Clear() {
    _Sewn.clear();
    _Known = 0;
  }

 private:
  struct SewnCluster {
    std::vector<TopoDS_Edge> Edges;
    std::vector<TopoDS_Face> Faces;
    double Radius;
    Bnd_Box Box;                               // round its faces
    std::vector<std::vector<Bnd_Box>> Places;  // round parts of each face; made when first asked for
  };
  struct Sewing {
    RoundingProgress Before;
    std::vector<SewnCluster> Clusters;
    bool IsSoundBefore = false;  // as far as it was checked
  };
  struct Blame {
    std::size_t Sewing;
    const SewnCluster* Of = nullptr;
  };
  std::optional<std::size_t> FindSpoiling(std::vector<gp_Pnt>& ioFaults, const SkinCheck& iFindFaults);
  Blame FindBlame(const gp_Pnt& iPlace, std::size_t iFrom, std::size_t iTo);
  static double DistanceTo(SewnCluster& ioCluster, const gp_Pnt& iPlace, double iMost);
  static std::vector<TopoDS_Edge> FindEdgesToBlame(const SewnCluster& iCluster, const gp_Pnt& iPlace);

  const RoundingView _View;
  const SharpSolid& _Solid;
  std::deque<Sewing> _Sewn;     // large ones, which stay where they are
  std::vector<gp_Pnt> _Faults;  // that were taken back
  std::size_t _Known = 0;       // sewings that were looked at for these
};
