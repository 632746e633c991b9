#pragma once

#include <memory>

#include "round/EndMaker.h"

class HoldUps;

// What depends on the kind of strip: of a ball, or a chamfer.
class StripKind {
 public:
  virtual ~StripKind() = default;
  virtual bool IsRolled() const = 0;  // by a ball, which may turn on the spot
  // Makes the way along the chain, whose tips get their order. False where there is none.
  virtual bool Roll(StripChain& ioChain) const = 0;
  // Strips that end on each other at a vertex must have one size there; without it the largest goes first.
  virtual double SizeAt(const TipRef& iTip, const std::vector<TipRef>& iAll) const = 0;
  virtual BallStation Between(const StripChain& iChain, const BallStation& iFrom, const BallStation& iTo,
                              double iShare) const = 0;
  virtual std::unique_ptr<EndMaker> EndAtCorner(const StripCorner& iCorner, HoldUps& ioHoldUps) const = 0;
};
