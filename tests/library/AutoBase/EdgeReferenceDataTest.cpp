/*
 * Checks how reference points of edges are computed and put in order. Points whose x values lie
 * close together form a run that is sorted by y and then z, while the runs themselves follow x.
 * The point itself comes from an edge or, without one, from a list of cells.
 */
#include "AutoBase/ZorAutoBaseEdgeReferenceData.h"

#include <gtest/gtest.h>

#include "support/Bodies.h"
#include "support/Solids.h"
#include "system/ZorError.h"

namespace {

using EdgeData = ZorAutoBaseEdgeReferenceData;

std::vector<int> FindOrder(const std::vector<ZorMathPoint>& iPoints, double iTolerance) {
  // Sized once, because the list holds pointers to the items and a growing vector would move them.
  std::vector<EdgeData> items(iPoints.size());
  EdgeData::List list;
  for (std::size_t i = 0; i < items.size(); ++i) {
    items[i].SetPoint(iPoints[i]);
    list.Append(&items[i]);
  }
  ZorRawCollint order;
  EdgeData::ComputeOrder(list, order, iTolerance);
  return {order.begin(), order.end()};
}

TEST(EdgeReferenceData, PointsCloseInXAreOrderedByYThenZ) {
  using Order = std::vector<int>;
  EXPECT_EQ(FindOrder({}, 0.001), Order{});
  EXPECT_EQ(FindOrder({{0, 5, 0}, {0, 1, 0}, {3, 0, 0}}, 0.001), (Order{2, 1, 3}));
  // The fourth point has the smallest x. The others share x = 1, so y puts the third first, and z
  // = 2 puts the second before the first.
  EXPECT_EQ(FindOrder({{1, 1, 9}, {1, 1, 2}, {1, 0, 5}, {0, 9, 9}}, 0.001), (Order{4, 3, 2, 1}));
  // A gap of the tolerance itself begins no run, but goes on with one.
  EXPECT_EQ(FindOrder({{0.5, 0, 0}, {0, 5, 0}}, 0.5), (Order{2, 1}));
  // From x = 0 to 0.25 a run begins, and the gap of exactly 0.5 to 0.75 continues it, so y alone
  // decides: 0, 3, 5.
  EXPECT_EQ(FindOrder({{0.75, 0, 0}, {0.25, 3, 0}, {0, 5, 0}}, 0.5), (Order{1, 2, 3}));
}

TEST(EdgeReferenceData, AnEdgeStandsInItsMiddleOrBetweenCells) {
  const TestFactory factory = MakeFactory();
  const ZorBody* const box = MakeBox(factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(2, 4, 6));
  EdgeData data;
  double sum = 0;
  for (const ZorEdge* const edge : box->GetCells<ZorEdge>()) {
    data.Init(edge, {});
    sum += data.GetPoint().DistanceTo({1, 2, 3});
  }
  // Four edges along each side: half the diagonal of the face across it.
  EXPECT_NEAR(sum, 4 * (std::sqrt(4 + 9) + std::sqrt(1 + 9) + std::sqrt(1 + 4)), 1e-9);
  // Without an edge the eight corners of the box give its centre. With neither edge nor cells
  // there is no place to compute, and Init throws.
  data.Init(nullptr, box->GetCells(0));
  EXPECT_LT(data.GetPoint().DistanceTo({1, 2, 3}), 1e-9);
  EXPECT_THROW(data.Init(nullptr, {}), ZorXHContext);
}

}  // namespace
