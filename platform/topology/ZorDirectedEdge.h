#pragma once

#include <vector>

#include "system/ZorExport.h"

class ZorCrvParam;
class ZorDomain;
class ZorEdge;
class ZorVertex;
struct ZorCellUse;
struct ZorLimitedCurve;
struct ZorMathVector;

// An edge as a way passes it: with orientation 1 from its start to its end, with -1 backwards. First and last follow the way.
struct ZorPlatformAPI ZorDirectedEdge {
  ZorEdge* Edge = nullptr;
  short Orientation = 1;

  ZorVertex* GetFirstVertex() const;
  ZorVertex* GetLastVertex() const;
  bool EndsAt(const ZorVertex* iVertex) const;  // at one of them
  ZorCrvParam GetFirstParam() const;            // on the edge curve
  ZorCrvParam GetLastParam() const;
  ZorMathVector GetTangent(const ZorCrvParam& iParam) const;  // unit, along the way
  ZorLimitedCurve GetCurve() const;                           // its edge curve
  ZorDirectedEdge Reversed() const { return {Edge, static_cast<short>(-Orientation)}; }
  operator ZorCellUse() const;  // as wires are built from them
};

// The edges of a wire or of a face's loop, in its order.
ZorPlatformAPI std::vector<ZorDirectedEdge> ZorGetDirectedEdges(const ZorDomain* iWire);
