#pragma once

#include <vector>

#include "judge/MeshedSkin.h"

// The balls of a fillet: convex edges get the one inside the matter, concave edges the one outside.
struct FilletBalls {
  double Inside, Outside;
};

// Which places of a solid's skin the balls of a fillet touch.
class BallMap {
 public:
  BallMap(const ZorBody& iSolid, const FilletBalls& iBalls);
  const MeshedSkin& GetSkin() const { return _Skin; }

  // One of the balls touches nothing of them, yet comes close to all of them, as to a small chamfer. To walls thinner than the
  // ball, and into deep holes, it doesn't come close: these are no narrow faces.
  std::vector<ZorFace*> FindNarrowFaces() const;
  // What both balls touch belongs to every true result: whether none of it has gone, and nothing has come beside it.
  bool IsSameForBalls(const BallMap& iOther) const;

 private:
  using Place = MeshedSkin::Place;
  struct Miss {
    double Radii;  // by which the ball misses the place
    bool IsInCorner;
  };
  Miss MissAt(const Place& iPlace, int iSide) const;
  bool IsTouched(const Place& iPlace, int iSide) const;
  bool IsNarrow(const std::vector<Place>& iPlaces, int iSide) const;
  bool Holds(const BallMap& iOther) const;

  const ZorBody& _Solid;
  FilletBalls _Balls;
  MeshedSkin _Skin;
  std::vector<std::vector<Place>> _Places;  // by face
};
