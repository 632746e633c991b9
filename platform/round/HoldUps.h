#pragma once

#include "round/Stretches.h"
#include "round/StripKind.h"

// Where something is in a strip's way to a corner, though the ball has room there: the part at the corner gets a strip of its
// own, for those of the other edges to meet it there. Each edge is divided once for that.
class HoldUps {
 public:
  HoldUps(const RoundingView& iView, const StripKind& iKind) : _View(iView), _Kind(iKind), _Solid(iView.Solid) {}
  // Both answer false where nothing is.
  bool FindAt(const std::vector<TipRef>& iCorner);
  // Of a strip that can't be sewn as something stands in its way, the parts beside that go on to the corners that it shares with
  // others.
  bool FindAlong(const StripChain& iChain, const std::vector<Bnd_Box>& iBadPlaces);

  // Of a strip that runs past openings and can't be sewn at one of them, the parts on both sides of that. They stop where the
  // ball rests between two openings.
  bool FindAtOpenings(const StripChain& iChain, const std::vector<Bnd_Box>& iBadPlaces);

  // Of a ring that runs past openings and is held up within one edge: there both of its ends stop before a new vertex.
  bool FindInRing(const StripChain& iChain);

  bool HasFound() const { return !_Found.WithRoom.empty(); }
  void Forget() { _Found = {}; }  // what was found in a round
  Division Take();                // to divide the edges there; none where nothing was found

 private:
  bool IsWanted() const { return _View.Task.IsGainWanted && !_View.Task.HasVarying && _Kind.IsRolled(); }
  bool IsPassed(const StripChain& iChain, int iEdge, const Stretch& iStretch) const;

  const RoundingView _View;
  const StripKind& _Kind;
  const SharpSolid& _Solid;
  Division _Found;
  TopTools_MapOfShape _Tried;  // edges
};
