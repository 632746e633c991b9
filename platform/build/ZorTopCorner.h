#pragma once

#include "build/ZorTopTangentCurveOperator.h"

// What is built of the circle that touches both inputs.
enum ZorCircleMode : int {
  ZorCircleDirect = 0,         // the shorter arc between the contacts
  ZorCircleComplementary = 1,  // the longer one
  ZorCircleAngular = 2,        // an arc between two angles (degrees) from the first contact on, in the sense of the direct one
  ZorCircleComplete = 3
};

// A corner between two inputs: an arc of given radius that touches both. There may be several, one result each; of an input the
// tangent side tells whether the corner runs with it (1) or against it (-1), the curvature side whether the centre lies left (1)
// or right (-1) of it. The virtual operations keep this order.
class ZorPlatformAPI ZorTopCorner : public ZorTopTangentCurveOperator {
 public:
  ZorTopCorner(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iInputs)
      : ZorTopTangentCurveOperator(iFactory, iTopData, iInputs) {}

  // A walk over the corners: `RewindCorners(); while (NextCorner()) ...`
  virtual void RewindCorners() = 0;
  virtual int NextCorner() = 0;                                         // 0 at the end
  virtual ZorBody* GetCurrentCorner(ZorQelJournalList* ioJournal) = 0;  // fills the journal, when given
  virtual int GetStartInput(int& oInput) = 0;                           // of the current corner: 1 or 2
  // Sides that are wanted: 1, -1, or 0 for both. The third is for operators with three inputs.
  virtual void SetCurvatureOrientations(int iFirst, int iSecond, int iThird) = 0;
  virtual void SetBeginOfCorner(int iInput) = 0;  // on which input it starts: 1, also for 0, or 2
  virtual void GetBeginOfCorner(int& oInput) = 0;
  virtual void GetCurvatureOrientations(int& oFirst, int& oSecond, int& oThird) = 0;
  // Whether inputs are cut at the corner and joined with it. Only 0, which leaves them alone, is there yet.
  virtual void SetSupportTrimmingMode(int iMode) = 0;
  virtual void GetSupportTrimmingMode(int& oMode) = 0;
  virtual void SetCircleMode(ZorCircleMode iMode, double iStart, double iEnd) = 0;
  virtual void GetCircleMode(ZorCircleMode& oMode, double& oStart, double& oEnd) = 0;
  virtual int ComputeCorner() = 0;  // what the run does
  // The corner with these sides of its inputs, and that number among those which share them; null when there is none. Thirds are
  // for operators with three inputs.
  virtual ZorBody* GetCornerFromInner(int iTangent1, int iTangent2, int iTangent3, int iCurvature1, int iCurvature2,
                                      int iCurvature3, int iDiscriminationIndex, ZorQelJournalList* ioJournal) = 0;
  // Of corners between inputs that lie in no common plane. Others answer 1.
  virtual int SetInitialDirection(const ZorMathDirection& iDirection) = 0;  // along which the corner looks round
  virtual int GetDirection(ZorMathDirection& oDirection, bool& oIsAutomatic) = 0;
  virtual int SetTensions(const double (&iTensions)[2]) = 0;  // lengths of the tangents at its start and end
  virtual int GetIndCurCorner() = 0;                          // of the current corner, from 1; 0 when there is none
};
