#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

enum ZocTopPolarExtremum : int {
  AllPolarExtrema = 0,
  MinPolarRadius = 1,
  MaxPolarRadius = 2,
  MinPolarAngle = 3,
  MaxPolarAngle = 4
};

// Measures a planar wire in polar coordinates: its smallest and largest distance from an origin and angle from an axis, counted
// about the plane's normal. All domains of the wire body count.
//
// The angles are the sides of the narrowest sector that holds the wire, which runs from the smallest to the largest angle. They
// lie in (-pi, pi], so that a wire across the back of the axis may go from 170 to -170 degrees. A wire all round the origin
// answers -pi and pi.
class ZorBrindleAPI ZorTopPolarExtremumOperator : public ZorTopOperator {
 public:
  ZorTopPolarExtremumOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}

  // The value, and a body with the places where the wire reaches it: points, or portions where it runs along the circle or ray.
  // The body is then the caller's. The journal, which may be null, tells them from the origin and the wire's cells.
  // An extremum that wasn't asked for answers null and leaves the value.
  virtual ZorBody* GetMinAngle(ZorQelJournalList* ioJournal, double& oValue) = 0;
  virtual ZorBody* GetMaxAngle(ZorQelJournalList* ioJournal, double& oValue) = 0;
  virtual ZorBody* GetMinRadius(ZorQelJournalList* ioJournal, double& oValue) = 0;
  virtual ZorBody* GetMaxRadius(ZorQelJournalList* ioJournal, double& oValue) = 0;
};

// The shell gives the plane, in which origin and axis are projected. Null when a body is missing or empty. Raises
// "TopOpInNonWireBody_ERR_5009", "TopOpInPolarExtremumDirPerpendicularToPlane_ERR_6651" when angles are asked for, and the errors
// of planar shells. The run raises "TopOpIntInvalidInput" for a wire that leaves the plane.
ZorBrindleAPI ZorTopPolarExtremumOperator* ZorCreateTopPolarExtremumOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                             ZorBody* iWire, ZorBody* iShell, ZorBody* iOrigin,
                                                                             const ZorMathVector& iPolarAxis,
                                                                             ZocTopPolarExtremum iKind);
extern "C" ZorBrindleAPI ZorTopPolarExtremumOperator* ZorLoadTopPolarExtremumOperator(ZorQelStream& ioStream);
