#pragma once

#include <optional>

#include "round/RoundingPlan.h"
#include "round/SharpSolid.h"
#include "round/StripCorners.h"
#include "round/StripSpots.h"

// The strips of chains, and where they lie beside the edges.

std::vector<int> ArrangeEdges(const SharpSolid& iSolid, const StripChain& iChain);  // in running order
// Lets the tips know which is which end of the strip.
void AlignTips(const SharpSolid& iSolid, StripChain& ioChain);

// Where the ball is beside that place of the edge.
std::optional<StripSpot> SpotBeside(const SharpSolid& iSolid, const StripChain& iChain, int iEdge, double iRatio);
// Whether no face lies within the ball there.
bool HasRoom(const SharpSolid& iSolid, const StripChain& iChain, int iEdge, double iRatio = 0.5);
// At how many of three places along the edge the ball passes with room, between the edge's own faces unless any will do.
int CountFits(const SharpSolid& iSolid, const StripChain& iChain, int iEdge, bool iIsOnOwnFaces = true);
// Where its ball set out.
std::optional<StripSpot> FindStart(const SharpSolid& iSolid, const StripChain& iChain);
// Whether that place of another one lies on the strip, and where.
bool PassesStart(const StripChain& iChain, const StripSpot& iStart, StripSpot& oOwn);
// The same where both run past openings.
bool RunsOver(const SharpSolid& iSolid, const StripChain& iChain, const StripChain& iOther);
// Whether the edge fades out there, and the ball came as near as it can.
bool RunsOut(const SharpSolid& iSolid, const StripChain& iChain, int iEnd);

// Where the ball has its centre there.
std::optional<StripPlace> PlaceOf(const StripChain& iChain, const gp_Vec& iCentre);
// What lies beyond goes. False where nothing is left.
bool EndStripAt(StripChain& ioChain, int iEnd, StripPlace iPlace);
// The strip then begins, or ends, with that patch; also of its surfaces.
void DropBeyond(StripChain& ioChain, int iEnd, int iPatch);

// As SpotsNear, but none beside the strip's other end: on a rim that is nearly closed both lie side by side.
std::vector<StripSpot> SpotsAtTip(const TipRef& iTip, const gp_Vec& iNear, double iReach);
// Where tracks of two strips cross near a vertex, on a face that both touch.
bool FindCrossing(const SharpSolid& iSolid, const TipRef (&iTips)[2], int iVertex, StripSpot (&oAt)[2], int (&oWalls)[2]);
// Where the plane of a stop cuts the patch at that end of the strip. Empty where it doesn't.
std::vector<StripEnd::Place> CutAtStop(const StripChain& iChain, int iEnd, const StopSection& iStop);
MitreSide SideAt(const StripChain& iChain, const StripSpot& iSpot, int iWall);
