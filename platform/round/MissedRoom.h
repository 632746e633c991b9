#pragma once

#include "round/RoundingTask.h"

// Where the ball has room on the edges that are asked for, as the solid is given: what of that is sharp in the end was missed.
class ZorPlatformAPI MissedRoom {
 public:
  MissedRoom(const TopoDS_Shape& iSolid, const RoundingTask& iTask);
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
