/*
 * Gives tests a fixture that owns a geometry factory and builds small bodies in it. Points and
 * lines come straight from the factory, while a wire needs an operator, which Run executes, checks
 * and deletes. ErrorOf serves the opposite case, where an action is expected to throw.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "build/ZorTopVertex.h"
#include "build/ZorTopWire.h"
#include "engine/ZorEngineBridge.h"
#include "system/ZorError.h"
#include "topology/ZorBody.h"

// A factory of its own for each test.
class Operators : public testing::Test {
 protected:
  // Runs after the members of a derived fixture are gone, so their destructors can still use the
  // factory.
  ~Operators() override { ZorCloseQelContainer(Factory); }

  // Runs an operator that a creation function has made, and answers its result.
  template <class Operator>
  static ZorBody* Run(Operator* iOperator) {
    // Owns the operator from here on, so it is deleted even when running it throws. A nonzero
    // return only marks the test as failed: the result is still fetched.
    const std::unique_ptr<Operator> operation(iOperator);
    EXPECT_EQ(operation->Run(), 0);
    return operation->GetResult();
  }
  // The key of the error that it raises, or nothing.
  template <class Action>
  static std::string ErrorOf(const Action& iAction) {
    try {
      iAction();
    } catch (ZorXHContext& caught) {
      // Exceptions of other types pass through to the test.
      return caught.Get()->GetMsgId();
    }
    return "";
  }

  ZorBody* MakeVertex(const ZorMathPoint& iPoint) const {
    return ZorCreateVertex(Factory, nullptr, Factory->CreatePoint(iPoint));
  }
  ZorLine* MakeLine(const ZorMathPoint& iFrom, const ZorMathPoint& iTo) const {
    return Factory->CreateLine(Factory->CreatePoint(iFrom), Factory->CreatePoint(iTo));
  }
  ZorBody* MakeWire(const std::vector<ZorCurve*>& iCurves) const {
    return Run(ZorCreateTopWire(Factory, nullptr, static_cast<int>(iCurves.size()), iCurves.data(), nullptr, nullptr));
  }
  ZorBody* MakePolyline(const std::vector<ZorMathPoint>& iPoints) const {
    std::vector<ZorCurve*> lines;
    // Starts at 1 to pair each point with the one before: three points give two lines.
    // Neighbouring lines meet by coordinates alone, as MakeLine creates new end points each time.
    for (std::size_t i = 1; i < iPoints.size(); i++) lines.push_back(MakeLine(iPoints[i - 1], iPoints[i]));
    return MakeWire(lines);
  }
  template <class Cell>
  static Cell* CellOf(const ZorBody* iBody, int iPos = 1) {
    return iBody->GetCells<Cell>()[iPos];
  }

  ZorGeoFactory* const Factory = ZorCreateQelContainer();
};

// Its directions are those of x and y.
inline ZorMathPlane LevelPlane(const ZorMathPoint& iOrigin) {
  return ZorMathPlane(iOrigin, ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0));
}

inline void ExpectNear(const ZorMathPoint& iPoint, const ZorMathPoint& iExpected, double iTolerance) {
  // The coordinates go into the message because the distance alone doesn't show which way the
  // point is off.
  EXPECT_LE(iPoint.DistanceTo(iExpected), iTolerance) << "(" << iPoint.X << ", " << iPoint.Y << ", " << iPoint.Z << ") is not ("
                                                      << iExpected.X << ", " << iExpected.Y << ", " << iExpected.Z << ")";
}
