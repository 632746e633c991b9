#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

enum ZocTopPointLMode : int {
  ZocTopPointLength = 0,
  ZocTopPointRatio = 1  // of the wire's whole length
};

// Builds bodies made of vertices. What is set decides what is built:
//   coordinates                             the vertex there
//   support wire, origin, length            the vertex at that length along the wire
//   support wire, direction                 the vertices where the wire runs along the direction
//   support surface, (u, v)                 the vertex at that parameter of its first face's surface
//   support shell, origin, length, direction    the vertex at that length on the shell
class ZorBrindleAPI ZorTopPointOperator : public ZorTopOperator {
 public:
  ZorTopPointOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ZorTopPointOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal);
  ~ZorTopPointOperator() override;

  int Run() override = 0;
  virtual int SetDirection(const ZorMathVector& iDirection) = 0;
  virtual int SetLength(double iLength) = 0;
  virtual int SetLengthMode(ZocTopPointLMode iMode) = 0;
  virtual int SetOrigin(ZorBody* iOrigin) = 0;
  virtual int SetSupportBody(ZorBody* iSupport) = 0;
  virtual int SetUV(double iU, double iV) = 0;
  virtual int SetXYZ(double iX, double iY, double iZ) = 0;
};

// Without inputs; deleted by the caller.
ZorBrindleAPI ZorTopPointOperator* ZorCreateTopPointOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);

// Bodies at once. They stay in the factory.
ZorBrindleAPI ZorBody* ZorCreateTopPointXYZ(ZorGeoFactory* iFactory, ZorTopData* iTopData, double iX, double iY, double iZ);
ZorBrindleAPI ZorBody* ZorCreateTopPointOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, double iLength,
                                               ZorBody* iOrigin, ZocTopPointLMode iMode);
ZorBrindleAPI ZorBody* ZorCreateTopPointsTgtOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                                   const ZorMathVector& iDirection);
// Null when (u, v) lies outside the surface. The third argument is not read.
ZorBrindleAPI ZorBody* ZorCreateTopPointUV(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody* iUnused,
                                           ZorBody* iSurface, double iU, double iV);
ZorBrindleAPI ZorBody* ZorCreateTopPointOnSurface(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell,
                                                  const ZorMathVector& iDirection, double iLength, ZorBody* iOrigin);

// Rebuilds the operator from its record, or answers null. Only coordinates are recorded.
extern "C" ZorBrindleAPI ZorTopPointOperator* ZorLoadTopPointOperator(ZorQelStream& ioStream);
