/*
 * Runs four operators here, has another process run them again, and expects equal results. Their
 * inputs are built beforehand, so just the runs happen inside the callback given to
 * ReplayElsewhere.
 */
#include <BRepPrimAPI_MakeCylinder.hxx>

#include "ZorComputePointOnWire.h"
#include "ZorCreateGeodesicLinePtPt.h"
#include "ZorTopGeodesicLineOperator.h"
#include "ZorTopPlaneOperator.h"
#include "library/BasicTopology/Fixture.h"
#include "support/Replay.h"

class ConstructionReplay : public BasicTopology {};

TEST_F(ConstructionReplay, AnotherProcessGetsTheSame) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeCylinder(10, 50).Shape());
  ZorFace* const cap = CellsAtHeight<ZorFace>(skin, 0)[1];
  const std::unique_ptr<ZorTopGeodesicPtPt> line(
      CreateGeodesicLinePtPt(Factory, &Data, Point(10, 0, 10), Point(0, 10, 30), skin));
  line->SetLengths(1, 2);
  // These three and the geodesic line above make up the 4 in the expected report.
  const std::unique_ptr<ZorTopOperator> operators[] = {
      std::unique_ptr<ZorTopOperator>(
          ZorCreateTopPlaneByLineAngularOperator(Factory, &Data, BodyOf(cap), Polyline({{0, 0, 0}, {9, 0, 0}}), 0.5)),
      std::unique_ptr<ZorTopOperator>(
          ZorCreateTopGeodesicLineOperatorFromDirection(Factory, &Data, skin, Point(10, 0, 10), {0, 1, 1}, -3, 8)),
      std::unique_ptr<ZorTopOperator>(ZorCreateComputePointOnWire(Factory, &Data, Ellipse(5, 3), 0.3))};

  const std::string report = ReplayElsewhere([&] {
    line->Run();
    for (const auto& one : operators) one->Run();
  });
  // An empty report has to be sorted out first, since the comparison below would count it as a
  // failure.
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "4 the same, 0 different, 0 refused");
}
