/*
 * Declares the kind of strip that a rolling ball leaves, behind the common interface StripKind.
 * Its methods are const, yet Roll fills the chain it is given and adds to the shared store of
 * rolled strips.
 */
#pragma once

#include "round/RolledStrips.h"
#include "round/StripKind.h"

// Strips that a ball leaves as it rolls along edges.
class BallKind : public StripKind {
 public:
  // The view is copied, but the solid and the rolled strips are only referred to: both have to
  // outlive this object.
  BallKind(const RoundingView& iView, RolledStrips& ioRolled) : _View(iView), _Solid(iView.Solid), _Rolled(ioRolled) {}
  bool IsRolled() const override { return true; }
  bool Roll(StripChain& ioChain) const override;
  double SizeAt(const TipRef& iTip, const std::vector<TipRef>& iAll) const override;  // the ball's radius there
  BallStation Between(const StripChain& iChain, const BallStation& iFrom, const BallStation& iTo, double iShare) const override;
  EndMakerPtr EndAtCorner(const StripCorner& iCorner, HoldUps& ioHoldUps) const override;

 private:
  bool RollFromEdgeToEdge(StripChain& ioChain) const;
  bool RollAnew(StripChain& ioChain, const std::vector<RadiusPlace>& iPlaces) const;
  std::vector<int> FindCornerEdges(int iVertex, const SharpChain& iOf) const;
  bool IsPartOfEdge(const StripChain& iChain) const;
  bool IsHeldUp(const StripChain& iChain) const;
  BallRoller MakeRoller(const StripChain& iChain, double iRadius) const;
  BallStation StartAtStep(const StripChain& iChain) const;

  const RoundingView _View;
  const SharpSolid& _Solid;
  RolledStrips& _Rolled;  // also in former rounds
};
