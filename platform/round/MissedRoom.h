#pragma once

#include "round/RoundingTask.h"

// Where the ball has room on the edges that are asked for, as the solid is given: what of that is sharp in the end was missed.
// Room that it has only beyond a groove beside its edge counts on request: no order of strips leads there.
class ZorPlatformAPI MissedRoom {
 public:
  MissedRoom(const TopoDS_Shape& iSolid, const RoundingTask& iTask, bool iIsPastGrooves = false);
  double FindShare(const RoundedSolid& iRounded) const;
  TopTools_MapOfShape FindEdges(const RoundedSolid& iRounded) const;  // of those asked for, on which something was missed

 private:
  struct Place {
    gp_Vec Point;
    double Length, Radius;
    TopoDS_Edge Edge;
  };
  std::vector<Place> FindPlaces(const RoundedSolid& iRounded) const;

  std::vector<Place> _Places;
  double _Length = 0;
};
