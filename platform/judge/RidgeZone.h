#pragma once

#include <functional>
#include <vector>

#include "judge/MeshedSkin.h"
#include "math/ZorBoxTree.h"

// The space around edges in which a skin may change, as far as the turn of the skin there demands.
class RidgeZone {
 public:
  // How far from an edge where the skin turns by that much (radians); 0 leaves it out. Edges that are nearer to each other than
  // `iJoined` turn the skin together.
  using Reach = std::function<double(const MeshedSkin::Ridge& iRidge, double iTurn)>;
  RidgeZone(const MeshedSkin& iSkin, double iJoined, const Reach& iReach);
  // With a depth also whether one edge explains that so much has gone or come there.
  bool Holds(const ZorMathPoint& iPoint, double iDepth = 0) const;

 private:
  std::vector<MeshedSkin::Ridge> _Ridges;
  std::vector<double> _Reaches;
  ZorBoxTree _Tree;
};
