#pragma once

#include "round/BallRoller.h"

// A place on a strip as it was sampled: a share of the way between two stations.
struct StripSpot {
  int Patch = 0;
  std::size_t Interval = 0;
  double Share = 0;
  gp_Vec Point;  // the ball's centre, or its contact on a track
};

// Samples of the strip's centre line around a point; on one interval in order.
std::vector<StripSpot> SpotsNear(const BallStrip& iStrip, const gp_Vec& iNear, double iReach);
BallContact ContactAt(const BallStrip& iStrip, const StripSpot& iSpot, int iContact);
// The same places on a track.
std::vector<StripSpot> OnTrack(const FaceNet& iNet, const BallStrip& iStrip, std::vector<StripSpot> iSpots, int iContact);
// Where two lines of samples come nearest to each other. Of several crossings the one next to the point, if any is given. How far
// lines are apart that don't come as near as iMost isn't told exactly, as that takes long.
double NearestSpots(const std::vector<StripSpot>& iFirst, const std::vector<StripSpot>& iSecond, StripSpot& oFirst,
                    StripSpot& oSecond, const gp_Vec* iNear = nullptr, double iMost = 1e300);
// The same for a point, in a strip of that size.
double NearestSpot(const std::vector<StripSpot>& iSpots, const gp_Vec& iPoint, double iSize, StripSpot& oSpot);
// From the strip's start, or its end.
double LengthFrom(const BallStrip& iStrip, const StripSpot& iSpot, bool iIsFromEnd);
// The place at that length of a patch.
StripSpot SpotOnPatch(const BallStrip& iStrip, int iPatch, double iLength);
// The place that lies so far in; false beyond the strip.
bool SpotAt(const BallStrip& iStrip, double iLength, bool iIsFromEnd, StripSpot& oSpot);

// A place on a strip, with the ball there.
struct StripPlace {
  int Patch = 0;
  std::size_t Interval = 0;  // between two stations
  BallStation Station;
};
// The part from one place to another, or to the strip's end. On a ring it may pass the start. Without patches where nothing is
// left.
BallStrip PartOf(const BallStrip& iStrip, const StripPlace* iFrom, const StripPlace* iTo);
