/*
 * Gathers narrow faces into groups that could be removed to make way for a fillet.
 * FindFaceNeighbours turns the ridges of the skin into a map of adjacent faces, SpreadSmoothly
 * widens the kept and permitted faces across smooth edges, and FindNarrowGroups grows groups over
 * that map and drops those that aren't sharp anywhere or aren't free to change.
 */
#include "round/NarrowGroups.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "geometry/ZorSurface.h"

namespace {

constexpr double smoothTurn = 0.17;  // radians; no fillet is made where the skin turns by less

struct NeighboursOfFace {
  std::unordered_map<ZorFace*, bool> IsSharp;  // along any of the common edges
};
using FaceNeighbours = std::unordered_map<ZorFace*, NeighboursOfFace>;

FaceNeighbours FindFaceNeighbours(const MeshedSkin& iSkin) {
  FaceNeighbours neighbours;
  for (const MeshedSkin::Ridge& ridge : iSkin.FindRidges()) {
    const bool isSharp = ridge.Normals[0] * ridge.Normals[1] < std::cos(smoothTurn);
    for (const int side : {0, 1}) {
      // A new entry starts as false. One sharp ridge marks the pair for good, however many smooth
      // ones they share.
      bool& isAnySharp = neighbours[ridge.Faces[side]].IsSharp[ridge.Faces[1 - side]];
      isAnySharp = isAnySharp || isSharp;
    }
  }
  return neighbours;
}

// With all that goes on smoothly from them.
std::unordered_set<ZorFace*> SpreadSmoothly(const ZorListPtr<ZorFace>& iFaces, const FaceNeighbours& iNeighbours) {
  std::unordered_set<ZorFace*> reached(iFaces.begin(), iFaces.end());
  std::vector<ZorFace*> open(iFaces.begin(), iFaces.end());
  while (!open.empty()) {
    const auto known = iNeighbours.find(open.back());
    open.pop_back();
    if (known == iNeighbours.end()) continue;
    // Insertion succeeds once per face, so the search ends even where smooth faces form a ring.
    for (const auto& [face, isSharp] : known->second.IsSharp)
      if (!isSharp && reached.insert(face).second) open.push_back(face);
  }
  return reached;
}

}  // namespace

bool CanGrow(const ZorFace& iFace) {
  const int type = iFace.GetSurface()->GetTypeCode();
  return type == ZorType::Plane || type == ZorType::Cylinder || type == ZorType::Cone || type == ZorType::Sphere ||
         type == ZorType::Torus;
}

std::vector<ZorListPtr<ZorFace>> FindNarrowGroups(const BallMap& iMap, const ZorListPtr<ZorFace>& iKept,
                                                  const ZorListPtr<ZorFace>& iOnly) {
  const std::vector<ZorFace*> narrow = iMap.FindNarrowFaces();
  if (narrow.empty()) return {};
  const FaceNeighbours neighbours = FindFaceNeighbours(iMap.GetSkin());
  const std::unordered_set<ZorFace*> kept = SpreadSmoothly(iKept, neighbours), only = SpreadSmoothly(iOnly, neighbours);
  // An empty list of permitted faces means no restriction; being kept wins over being permitted.
  const auto mayChange = [&](ZorFace* iFace) { return !kept.contains(iFace) && (only.empty() || only.contains(iFace)); };
  std::unordered_set<ZorFace*> open(narrow.begin(), narrow.end());
  std::vector<ZorListPtr<ZorFace>> groups;
  for (ZorFace* const start : narrow) {
    if (open.erase(start) == 0) continue;
    ZorListPtr<ZorFace> group = start;
    bool isInTheWay = false, isFree = true;
    // The list grows while it is walked, and counts from 1. A face without known neighbours makes
    // the group unfree, as nothing could close its gap.
    for (int i = 1; i <= group.Size(); i++) {
      const auto known = neighbours.find(group[i]);
      isFree = isFree && mayChange(group[i]) && known != neighbours.end();
      if (known == neighbours.end()) continue;
      for (const auto& [face, isSharp] : known->second.IsSharp) {
        isInTheWay = isInTheWay || isSharp;
        // Narrow neighbours join over sharp and smooth edges alike, and leave the open set so that
        // no face is in two groups. Other neighbours would have to grow over the gap, so they must
        // be free to change and of a kind that can.
        if (open.erase(face) > 0)
          group.Append(face);
        else if (group.Locate(face) == 0)
          isFree = isFree && mayChange(face) && CanGrow(*face);
      }
    }
    if (isInTheWay && isFree) groups.push_back(group);
  }
  // Stable, so groups of equal size keep the order in which their first faces were found.
  std::ranges::stable_sort(groups, {}, [](const ZorListPtr<ZorFace>& iGroup) { return iGroup.Size(); });
  return groups;
}
