/*
 * Remembers ring fills by their sides and radius, so that a ring asked for again gets its earlier
 * result without another call of FillRing. Sides are compared in order: the same ring begun at
 * another side is filled anew.
 */
#include "round/KnownFills.h"

#include <BRep_Tool.hxx>
#include <algorithm>

#include "round/AlikeCells.h"

// On the same parameters, too.
static bool AreSidesAlike(const RingSide& iOne, const RingSide& iOther) {
  double range[2], other[2];
  BRep_Tool::Range(iOne.Edge, range[0], range[1]);
  BRep_Tool::Range(iOther.Edge, other[0], other[1]);
  return std::ranges::equal(range, other) && iOne.Edge.Orientation() == iOther.Edge.Orientation() &&
         AreAlike(iOne.Edge, iOther.Edge) &&
         (BRep_Tool::Surface(iOne.Support) == BRep_Tool::Surface(iOther.Support) || AreAlike(iOne.Support, iOther.Support));
}

RingFill KnownFills::Fill(const std::vector<RingSide>& iSides, double iRadius) {
  constexpr std::size_t mostKept = 16;
  const auto known = std::ranges::find_if(_Known, [&](const Known& iKnown) {
    return iKnown.Radius == iRadius && std::ranges::equal(iKnown.Sides, iSides, AreSidesAlike);
  });
  if (known != _Known.end()) return known->Made;
  _Known.push_back({iSides, iRadius, FillRing(iSides, {1e-5 * iRadius, 1e-3})});
  // The oldest goes first; a hit doesn't move its entry. The entry just made is at the back and
  // stays.
  if (_Known.size() > mostKept) _Known.pop_front();
  return _Known.back().Made;
}
