#include "lean/LeaningWalls.h"

#include <algorithm>
#include <set>

#include "lean/WallLeaner.h"

static double AreaOfAll(const TopTools_MapOfShape& iFaces) {
  double area = 0;
  for (TopTools_MapOfShape::Iterator face(iFaces); face.More(); face.Next()) area += AreaOf(face.Value());
  return area;
}

struct LeaningAttempt {
  LeaningWalls Result;
  std::set<int> Waiting;
  std::set<int> LeftBeside;
};

// Walls may come to stand over others that lean later. Where those don't, they are guarded next time, and all in the end.
// Where more would stay for their sake than lies under others without that, they aren't. Those that lean in the first run must
// have some area: later ones lean no more.
static LeaningAttempt LeanAndWait(const WallLeaner& iStart, const std::set<int>& iHurried, bool iMeetFirst, double iLeastArea) {
  std::set<int> guarded, leaningFirst;
  LeaningAttempt best;
  double most = -1;
  for (bool isFirst = true;; isFirst = false) {
    WallLeaner leaner = iStart;
    const LeaningWalls result = leaner.Run(guarded, iHurried, iMeetFirst);
    if (isFirst && AreaOfAll(result.Leaning) < iLeastArea) return {result, {}, {}};
    std::set<int> covered = leaner.FindCovered(), waiting = leaner.FindWaiting();
    // Those that lean as long as nothing is guarded stay for the sake of that, not as they have waited.
    if (isFirst) leaningFirst = leaner.FindLeaning();
    std::erase_if(waiting, [&](int iWall) { return leaningFirst.contains(iWall); });
    if (const double gain = AreaOfAll(result.Leaning) - leaner.GetAreaOf(covered); gain > most) {
      most = gain;
      best = {result, waiting, leaner.FindLeftBeside()};
    }
    // Another run takes as long again: not for the sake of little.
    constexpr double little = 0.02;  // of what leans
    if (leaner.GetAreaOf(covered) < little * AreaOfAll(result.Leaning)) return best;
    const std::size_t known = guarded.size();
    guarded.merge(covered);
    if (guarded.size() == known) return best;
    for (int wall = 0; !isFirst && wall < leaner.CountWalls(); ++wall) guarded.insert(wall);
  }
}

LeaningWalls LeanWalls(const TopoDS_Shape& iSolids, const TopTools_MapOfShape& iWalls, const TopTools_MapOfShape& iKept,
                       const TopTools_MapOfShape& iWedged, const DraftWay& iWay, bool iIsExact, double iMostCovered,
                       bool iIsAboveParting, std::vector<KnownMove>& ioKnown) {
  const WallLeaner start(iSolids, iWalls, iKept, iWedged, iWay, iIsExact, iMostCovered, iIsAboveParting, ioKnown);
  LeaningAttempt best = LeanAndWait(start, {}, true, 0);
  const auto tryOther = [&](const std::set<int>& iHurried) {
    const double most = AreaOfAll(best.Result.Leaning);
    const LeaningAttempt other = LeanAndWait(start, iHurried, false, most);
    if (AreaOfAll(other.Result.Leaning) > most) best = other;
  };
  if (!best.LeftBeside.empty() && WallLeaner(start).LeanFirst(best.LeftBeside)) tryOther({});
  // It takes as long again, which pays where matter is added above a parting: there steps end on something.
  if (!best.Waiting.empty() && iWay.MayHurry && iWay.IsAdding() && iIsAboveParting) tryOther(best.Waiting);
  return best.Result;
}
