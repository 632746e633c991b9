/*
 * Gives the distance tests a factory, operator data for a chosen version level and helpers that
 * turn a measurement into a plain Answer. Measure creates an operator that runs at once, and Read
 * copies its results out. A test assigns Data = AtLevel(...) before it creates an operator to
 * choose the level.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "ZorDistanceBodyBody.h"
#include "engine/ZorEngineBridge.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/CapturedOutput.h"
#include "support/Solids.h"

// A factory of its own for each test.
class Distance : public testing::Test {
 protected:
  struct Answer {
    // No real distance is negative, so -1 marks an answer that was never read.
    double Distance = -1;
    ZorMathPoint Points[2];
    ZorCell* Cells[2] = {nullptr, nullptr};
  };

  ZorBody* BodyOf(const TopoDS_Shape& iShape) const { return ZorCreateBodyFromShape(Factory.get(), iShape); }

  Answer Read(ZorDistanceBodyBody& ioOperator) const {
    Answer answer;
    answer.Distance = ioOperator.GetDistance();
    ioOperator.GetSupportCells(answer.Cells[0], answer.Cells[1]);
    ZorPoint* points[2];
    ioOperator.GetLinkPoints(points[0], points[1]);
    for (int side = 0; side < 2; side++) {
      // An operator may hand out no points, and the places then stay at their defaults.
      if (!points[side]) continue;
      answer.Points[side] = points[side]->GetMathPoint();
      // The points were made in the factory for the caller. Once their coordinates are copied they
      // are removed, or each measurement would leave two objects behind.
      Factory->Remove(points[side], 1);
    }
    return answer;
  }

  template <class T>
  Answer Measure(T* iFirst, T* iSecond, ZorDistanceBodyBody::ZorDistanceType iType = ZorDistanceBodyBody::Minimum) {
    const auto mode = iType == ZorDistanceBodyBody::Minimum ? ZorDistanceBodyBody::General : ZorDistanceBodyBody::Perpendicular;
    const std::unique_ptr<ZorDistanceBodyBody> measure(
        ZorCreateDistanceBodyBody(Factory.get(), &Data, iFirst, iSecond, iType, mode, 0));
    // ASSERT_TRUE returns without a value and can't be used in a function that gives back an
    // Answer.
    EXPECT_TRUE(measure);
    return measure ? Read(*measure) : Answer();
  }

  template <class Action>
  static std::string ErrorOf(const Action& iAction) {
    try {
      iAction();
    } catch (ZorXHContext& caught) {
      return caught.Get()->GetMsgId();
    }
    // Nothing was raised. Exceptions of other types pass through to the test.
    return "";
  }

  static ZorTopData AtLevel(int iLevel) {
    return ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(iLevel)));
  }
  // The last of callers who know meshes, but not yet the exact search.
  static constexpr int TessellationLevel = ZorQelVersionLevel_DistanceBodyBody_FaceFaceNewImpl - 1;
  static constexpr int NewestLevel = ZorQelVersionLevel_Newest;

  const CapturedOutput Output;  // every run tells of itself
  const TestFactory Factory = MakeFactory();
  ZorTopData Data = AtLevel(NewestLevel);
};
