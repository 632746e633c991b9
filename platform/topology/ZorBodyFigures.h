#pragma once

#include "stream/ZorQelOutput.h"
#include "topology/ZorBody.h"

// The geometry engine finds nothing wrong with the body: borders are closed, curves lie on their surfaces.
ZorPlatformAPI bool ZorIsSoundBody(const ZorBody& iBody);

// What tells two results apart at a glance.
struct ZorPlatformAPI ZorBodyFigures {
  explicit ZorBodyFigures(const ZorBody& iBody);
  // Within a millionth, lengths and places also within the tolerance.
  bool IsAlike(const ZorBodyFigures& iOther, double iTolerance) const;
  void Dump(ZorQelOutput& ioOutput) const;

  int Cells[4];       // by dimension
  double Length = 0;  // of all edges
  double Area = 0;
  double Volume = 0;
  ZorMathBox Box;
};
