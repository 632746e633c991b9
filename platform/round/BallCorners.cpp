/*
 * Cuts the strips that meet at a corner back to the ball resting on its faces. SpotsAtCorner
 * narrows a strip to its places near the corner; from these EndStripAtBall takes the one nearest
 * to the ball's centre and puts the ball's own contacts there, so that strip and ball share their
 * corner vertices. RefuseBall handles corners without a fitting ball. Refusals are written into
 * the chains, so they outlast the call.
 */
#include "round/BallCorners.h"

#include <algorithm>
#include <array>

#include "round/ChainStrips.h"
#include "round/HoldUps.h"

std::vector<StripSpot> SpotsAtCorner(const SharpSolid& iSolid, const std::vector<TipRef>& iAll, const TipRef& iStrip,
                                     const gp_Vec& iCorner, double iRadius) {
  const BallStrip& way = iStrip.Chain->Way;
  std::vector<StripSpot> spots = SpotsAtTip(iStrip, iCorner, 10 * iRadius);
  const bool isLast = iStrip.End == 1;
  // A chain listed twice has both ends here: each spot stays with the end that it is nearer to
  // along the way.
  if (std::ranges::count(iAll, iStrip.Chain, &TipRef::Chain) > 1)
    std::erase_if(spots,
                  [&](const StripSpot& iSpot) { return LengthFrom(way, iSpot, isLast) > LengthFrom(way, iSpot, !isLast); });
  // In a hole hardly larger than the ball the way comes round to the corner again, from its other end: there it runs beyond its
  // supports.
  const auto isBeyond = [&](const StripSpot& iSpot) {
    return std::ranges::any_of(std::array{0, 1}, [&](int iContact) {
      const BallContact contact = ContactAt(way, iSpot, iContact);
      return !iSolid.Net().IsInside(contact.Face, contact.Params, iRadius / 2);
    });
  };
  std::erase_if(spots, isBeyond);
  return spots;
}

std::optional<bool> EndStripAtBall(const SharpSolid& iSolid, const TipRef& iStrip, const std::vector<StripSpot>& iSpots,
                                   double iRadius, const gp_Vec& iCentre, const BallContact (&iContacts)[3],
                                   const TopoDS_Vertex (&iCorners)[3], bool iIsAtTurn) {
  StripChain& chain = *iStrip.Chain;
  const auto pointOf = [&](const BallContact& iContact) { return iSolid.Net().Evaluate(iContact.Face, iContact.Params).Point; };
  StripSpot spot;
  // With radius 10 the strip has to pass within 0.5 of the ball's centre.
  if (NearestSpot(iSpots, iCentre, iRadius, spot) > 0.05 * iRadius) return {};
  StripPlace place{spot.Patch, spot.Interval, chain.Way.Patches[spot.Patch].Stations[spot.Interval]};
  for (int i = 0; i < 2; ++i) {
    const BallContact guess = ContactAt(chain.Way, spot, i);
    int mate = -1;
    double away = 0.2 * iRadius;
    // Takes the nearest of the ball's contacts, less than 0.2 radii away; the limit shrinks with
    // each match.
    for (int j = 0; j < 3; ++j) {
      const double distance = (pointOf(guess) - pointOf(iContacts[j])).Magnitude();
      if (distance >= away) continue;
      away = distance;
      mate = j;
    }
    if (mate < 0 || (!iIsAtTurn && iContacts[mate].Face != guess.Face)) return {};
    place.Station.On[i] = iContacts[mate];
    iStrip.Tip().End.Corners[i] = iCorners[mate];
  }
  // The end section is the plain ball's, so its radius no longer changes there, even on a strip of
  // varying radius.
  place.Station.Radius = iRadius;
  place.Station.Growth = place.Station.Swell = 0;
  BallRoller(iSolid.Net(), iRadius, chain.Of.Sign).Complete(place.Station);
  if (!place.Station.IsGood()) return {};
  if (EndStripAt(chain, iStrip.End, place)) return true;
  chain.IsRefused = true;  // shorter than its corners: it stays sharp, the others end before it
  return false;
}

void RefuseBall(const SharpSolid& iSolid, const std::vector<TipRef>& iStrips, double iRadius, HoldUps& ioHoldUps) {
  if (ioHoldUps.FindAt(iStrips)) return;
  constexpr double shortStrip = 2;  // in radii: hardly more is left of it between stops
  const auto lengthOf = [&](const TipRef& iStrip) { return iSolid.LengthOf(iStrip.Chain->Of); };
  // Needs at least one strip. With radius 3 a shortest chain under 6 is refused whole; otherwise
  // every strip is refused at this tip.
  const TipRef& shortest = *std::ranges::min_element(iStrips, {}, lengthOf);
  const bool isTooShort = lengthOf(shortest) < shortStrip * iRadius;  // it stays sharp, the others end before it
  if (isTooShort) shortest.Chain->IsRefused = true;
  for (const TipRef& strip : iStrips)
    if (!isTooShort) strip.Refuse();
}
