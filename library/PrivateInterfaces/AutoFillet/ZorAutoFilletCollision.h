#pragma once

#include "AutoBase/ZorAutoBaseCollidablePolyhedron.h"
#include "AutoBase/ZorAutoBaseCollision.h"
#include "math/ZorMathPoint.h"

class ZorAutoBasePolyLineSupport;
class ZorFace;

// A point of a support on which balls are laid: on side +1 where the normal points to, on side -1 beneath. A third ball, of side
// 0, may have the point for its centre.
class ZorBrindleTested ZorAutoFilletStructuringElement final : public ZorAutoBaseStructuringElement {
 public:
  ZorAutoFilletStructuringElement* AsFilletStructuringElement() override;

  ZorAutoBasePolyLineSupport* Support = nullptr;
  bool IsKnownColliding = false;
  ZorMathVector Normal;
  ZorMathPoint Point;
  double SquareCentredRadius = 0;
  ZorFace* Face = nullptr;
};

// Where a ball on one support goes deepest into another one, the obstacle.
class ZorBrindleTested ZorAutoFilletCollision final : public ZorAutoBaseCollision {
 public:
  ZorAutoFilletCollision(ZorAutoBasePolyLineSupport* iSupport, ZorAutoBasePolyLineSupport* iObstacle, int iSide, double iRadius)
      : ZorAutoBaseCollision(iSupport, iObstacle), Side(iSide), Radius(iRadius) {}
  ZorAutoFilletCollision* AsFilletCollision() override;
  ZorAutoBasePolyLineSupport* GetSupport() const { return static_cast<ZorAutoBasePolyLineSupport*>(GetFirstObject()); }
  ZorAutoBasePolyLineSupport* GetObstacle() const { return static_cast<ZorAutoBasePolyLineSupport*>(GetSecondObject()); }
  bool IsSameContact(const ZorAutoFilletCollision& iOther) const {
    return GetObstacle() == iOther.GetObstacle() && Side == iOther.Side;
  }

  int Side;
  double Radius;
  double SquareDistance = 0;  // from the ball's centre
  double Penetration = 0;
  ZorMathVector Vector;    // from the ball's centre to the contact
  bool IsInterior = true;  // not on a free border of the obstacle
};
