#pragma once

#include <memory>

#include "round/RoundingView.h"

class KnownFills;
class StripKind;

// Closes strips where they end: one alone, or all that meet there. For each StripFinish there is a maker, in a file of its name.
// A cluster is made in three passes over its ends: the balls' ways end, then the surfaces that these leave, and when strips have
// their faces, further ones close what is open between them. A maker does its part in those that concern it. False: the strips
// can't be closed like this. It then says which are refused, and which tips are bad.
class EndMaker {
 public:
  virtual ~EndMaker() = default;
  virtual bool EndWays() { return true; }
  virtual bool EndSurfaces(StripCluster&) { return true; }
  virtual bool Close(StripCluster&) { return true; }
};
using EndMakerPtr = std::unique_ptr<EndMaker>;

class OneStripEnd : public EndMaker {
 public:
  OneStripEnd(const SharpSolid& iSolid, const TipRef& iTip)
      : _Solid(iSolid), _Chain(*iTip.Chain), _End(iTip.End), _Tip(iTip.Tip()) {}

 protected:
  const SharpSolid& _Solid;
  StripChain& _Chain;
  const int _End;  // 0 where its strip begins
  StripTip& _Tip;
};

// Of one strip.
EndMakerPtr EndAtCap(const RoundingView& iView, const TipRef& iTip);
EndMakerPtr EndAtPoint(const SharpSolid& iSolid, const TipRef& iTip);
EndMakerPtr EndAtBorder(const SharpSolid& iSolid, const TipRef& iTip);
EndMakerPtr EndAtJoint(const SharpSolid& iSolid, const TipRef& iTip, const StopSection& iBefore);
// Whether one that stops at its edge's end goes on with a flat face there, for others to turn round it.
bool StopsFlush(const RoundingView& iView, const StripKind& iKind, const TipRef& iTip);
EndMakerPtr EndAtStop(const RoundingView& iView, const StripKind& iKind, const TipRef& iTip);

// Of those that meet. For StripFinish::Ball the kind of strip has its own: see BallCorners.h for balls.
EndMakerPtr EndAtMitre(const SharpSolid& iSolid, int iVertex, const std::vector<TipRef>& iStrips);
EndMakerPtr EndAtStep(const SharpSolid& iSolid, const ChainStep& iStep, const std::vector<TipRef>& iStrips);
EndMakerPtr EndAtStrait(const SharpSolid& iSolid, const Strait& iStrait, const std::vector<TipRef>& iStrips, KnownFills& ioFills);
