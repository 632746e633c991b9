#pragma once

#include <memory>
#include <vector>

#include "topology/ZorBody.h"

class MissedRoom;

struct ZorEdgeOfBall {
  ZorEdge* Edge;
  double Radius;
};
// Whether each ball has room along its edge, or along one that meets it at a vertex, over at least so many radii. Others hardly
// ever become round.
ZorPlatformAPI std::vector<bool> ZorFindEdgesWithRoom(const ZorBody& iBody, const std::vector<ZorEdgeOfBall>& iEdges,
                                                      double iLeastRoom = 0);

// Those that lie beside an edge within the strip of a ball that has room there, as the walls of a hole that it passes.
ZorPlatformAPI ZorListPtrZorFace ZorFindFacesInStrips(const ZorBody& iBody, const std::vector<ZorEdgeOfBall>& iEdges,
                                                      const ZorListPtrZorFace& iFaces);

// The places where balls have room along their edges, and what of them is still sharp on a rounded body.
class ZorPlatformAPI ZorRoomOfBalls {
 public:
  ZorRoomOfBalls(const ZorBody& iBody, std::vector<ZorEdgeOfBall> iEdges);
  ~ZorRoomOfBalls();
  double FindMissedShare(const ZorBody& iRounded) const;
  std::vector<ZorEdge*> FindMissedEdges(const ZorBody& iRounded) const;

 private:
  const std::vector<ZorEdgeOfBall> _Edges;
  std::unique_ptr<const MissedRoom> _Room;
};
