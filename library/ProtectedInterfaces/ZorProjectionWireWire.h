#pragma once

#include "ZorBrindleExport.h"
#include "math/ZorMathSetOfPointsND.h"
#include "topology/ZorTopOperator.h"

struct ZorUnFoldedVertex;

// Pairs each point of a wire with its foot on a second one, from a first pair on and in both senses, as far as the feet go. The
// result is the part of the first wire that has feet, with what lies outside corners of the second one: the wire itself when that
// is all of it.
//
// Edges count from 1 and are passed as numbers that get rounded; parameters are those of the curve under the edge. Operations
// that answer a long give 0, or E_FAIL and nothing.
class ZorBrindleAPI ZorProjectionWireWire : public ZorTopOperator {
 public:
  ZorProjectionWireWire(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}

  // A point near each wire, to choose between several feet. Without them: where the wires cross, else half-way along the first.
  virtual void SetInitPoints(ZorBody* iFirst, ZorBody* iSecond) = 0;
  // Pairs are always exact. 1 adds as many as a smooth curve through the points takes to keep to the first wire.
  virtual void SetComputeExplicitSolution(unsigned char iComputes) = 0;
  virtual void SetSamplingMode(int iMode) = 0;  // 3: a hundred pairs for each edge, else fewer

  virtual ZorWire* GetWire1() = 0;
  virtual ZorWire* GetWire2() = 0;
  virtual void GetInitCellNumbers(int& oFirst,
                                  int& oSecond) = 0;  // the edges of the first pair, that of the result and that of wire 2
  // For each edge of the first wire that has feet: its points (parameter, edge), their feet (parameter, edge), and the indices at
  // which these pass to another edge. The lists and sets are the caller's.
  virtual long GetCorrespondence(ZorListPtr<ZorMathSetOfPointsND>*& oPoints, ZorListPtr<ZorMathSetOfPointsND>*& oFeet,
                                 ZorListPtr<ZorMathSetOfPointsND>*& oPassages) = 0;
  virtual long CreateVertexOnWire1(double iParam, double iEdge, ZorBody*& oVertex) = 0;
  virtual long EvalOnWire1(double iParam, double iEdge, ZorMathPoint& oPoint) = 0;
  virtual long CreateVertexOnWire2(double iParam, double iEdge, ZorBody*& oVertex) = 0;
  virtual long EvalOnWire2(double iParam, double iEdge, ZorMathPoint& oPoint) = 0;
  virtual long MapPoint(const ZorUnFoldedVertex* iPoint, ZorUnFoldedVertex*& oFoot) = 0;  // the new record is the caller's
};

// Null without factory or bodies.
ZorBrindleAPI ZorProjectionWireWire* ZorCreateProjectionWireWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                                 ZorBody* iSecond);
extern "C" ZorBrindleAPI ZorProjectionWireWire* ZorLoadProjectionWireWire(ZorQelStream& ioStream);
