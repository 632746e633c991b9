/*
 * Finds whether a point lies near enough to a ridge of a skin. The constructor gives each ridge a
 * reach and a box that wide; Holds uses the tree of boxes to pick ridges, then measures the
 * distance to the ridge itself.
 */
#include "judge/RidgeZone.h"

#include <algorithm>
#include <cmath>

RidgeZone::RidgeZone(const MeshedSkin& iSkin, double iJoined, const Reach& iReach) : _Ridges(iSkin.FindRidges()) {
  constexpr double mostTurn = 2.8;  // two edges together may seem to turn the skin back on itself
  std::vector<ZorMathBox> boxes(_Ridges.size()), zones(_Ridges.size());
  for (std::size_t i = 0; i < boxes.size(); i++) {
    boxes[i].AddInside(_Ridges[i].From);
    boxes[i].AddInside(_Ridges[i].To);
  }
  const ZorBoxTree tree = iJoined > 0 ? ZorBoxTree(boxes) : ZorBoxTree();
  for (std::size_t i = 0; i < boxes.size(); i++) {
    const MeshedSkin::Ridge& ridge = _Ridges[i];
    double& reach = _Reaches.emplace_back(iReach(ridge, ridge.Normals[0].GetAngleTo(ridge.Normals[1])));
    // The empty box and the reach stay in their lists, so that one index fits ridges, reaches and
    // zones.
    if (reach <= 0) continue;
    zones[i] = boxes[i];
    if (iJoined > 0) {
      ZorMathBox around = boxes[i];
      around.Inflate(iJoined);
      double turn = 0;
      for (const int other : tree.FindMeeting(around))
        for (const ZorMathVector& one : ridge.Normals)
          for (const ZorMathVector& two : _Ridges[static_cast<std::size_t>(other)].Normals)
            turn = std::max(turn, one.GetAngleTo(two));
      // Ridges nearby can only widen the reach.
      reach = std::max(reach, iReach(ridge, std::min(turn, mostTurn)));
    }
    zones[i].Inflate(reach);
  }
  _Tree = ZorBoxTree(zones);
}

bool RidgeZone::Holds(const ZorMathPoint& iPoint, double iDepth) const {
  constexpr double depthInReach = 1.2;
  bool isHeld = false;
  _Tree.Visit([&](const ZorMathBox& iBox, int iPlace) {
    if (isHeld || !iBox.IsContaining(iPoint, 0)) return false;
    if (iPlace < 0) return true;
    const MeshedSkin::Ridge& ridge = _Ridges[static_cast<std::size_t>(iPlace)];
    const ZorMathVector way = ridge.To - ridge.From;
    const double along = std::clamp((iPoint - ridge.From) * way / std::max(way.SquareNorm(), 1e-300), 0.0, 1.0);
    const double distance = iPoint.DistanceTo(ridge.From + along * way);
    // With a reach of 6 a depth of 4 counts as 4.8 and passes; one of 5.5 counts as 6.6 and fails,
    // however near the point is.
    isHeld = std::max(distance, depthInReach * iDepth) <= _Reaches[static_cast<std::size_t>(iPlace)];
    return true;
  });
  return isHeld;
}
