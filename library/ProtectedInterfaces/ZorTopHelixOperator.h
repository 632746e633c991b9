#pragma once

#include "ZorTopCurveOperator.h"

class ZorLaw;

// Builds a wire along a helix. Angles are radians. Options come before Run.
class ZorBrindleAPI ZorTopHelixOperator : public ZorTopCurveOperator {
 public:
  ZorTopHelixOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ZorTopHelixOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal);
  ~ZorTopHelixOperator() override;

  // Makes it conical: the angle between axis and cone, below a right angle, and whether it widens (1) or narrows (-1).
  virtual int SetTaperAngle(double iAngle) = 0;
  virtual int SetTaperAngleOrientation(int iOrientation) = 0;
  // The distance from the axis follows an open wire that goes through the helix's origin, in a plane that holds the axis. Raises
  // when they don't fit together; the profile is forgotten then.
  virtual int SetProfile(ZorBody* iProfile, ZorBody* iPlane) = 0;
  // The height for each angle, in place of a constant pitch.
  virtual int SetPitchLaw(ZorLaw* iLaw) = 0;
};

// A helix from the origin, a body of one vertex, about the axis, a wire of one line, which an orientation of -1 turns over. Seen
// against the axis it turns counterclockwise, or clockwise with a sense of -1. The pitch is the advance in a turn. Inputs are
// checked by Run, which answers 1 without an axis line, 2 without origin, and raises when other inputs are refused. The caller
// deletes the operator.
ZorBrindleAPI ZorTopHelixOperator* ZorCreateTopHelixOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iAxis,
                                                             int iAxisOrientation, ZorBody* iOrigin, double iStartAngle,
                                                             double iEndAngle, double iPitch, int iTrigoOrientation);
// The same helix at once: the wire body, which stays in the factory, or null.
ZorBrindleAPI ZorBody* ZorCreateTopHelix(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iAxis, int iAxisOrientation,
                                         ZorBody* iOrigin, double iStartAngle, double iEndAngle, double iPitch,
                                         int iTrigoOrientation);

// Rebuilds the operator from its record, or answers null.
extern "C" ZorBrindleAPI ZorTopHelixOperator* ZorLoadTopHelixOperator(ZorQelStream& ioStream);
