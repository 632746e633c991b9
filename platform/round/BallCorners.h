#pragma once

#include "round/ChainStrips.h"
#include "round/EndMaker.h"

class HoldUps;

// Strips that meet at a corner end at the ball that touches all faces there, or at two balls where four faces meet.
EndMakerPtr EndAtBall(const SharpSolid& iSolid, const StripCorner& iCorner, double iRadius, HoldUps& ioHoldUps);
EndMakerPtr EndAtBallPair(const SharpSolid& iSolid, const StripCorner& iCorner, double iRadius, HoldUps& ioHoldUps);

// What both have in common.
// The strip near the corner, without its other end where it comes back there.
std::vector<StripSpot> SpotsAtCorner(const SharpSolid& iSolid, const std::vector<TipRef>& iAll, const TipRef& iStrip,
                                     const gp_Vec& iCorner, double iRadius);
// At the section of the ball there. None where the strip doesn't come to that; false where nothing of it is left.
std::optional<bool> EndStripAtBall(const SharpSolid& iSolid, const TipRef& iStrip, const std::vector<StripSpot>& iSpots,
                                   double iRadius, const gp_Vec& iCentre, const BallContact (&iContacts)[3],
                                   const TopoDS_Vertex (&iCorners)[3], bool iIsAtTurn);
// No ball fits: unless something holds it up, a short strip stays sharp, else none may end like this.
void RefuseBall(const SharpSolid& iSolid, const std::vector<TipRef>& iStrips, double iRadius, HoldUps& ioHoldUps);
