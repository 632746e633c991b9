#include <BRepAdaptor_Curve.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "round/ZorTopPointEndedFilletManager.h"
#include "search/ZorTopPropagationEdge.h"
#include "support/FadingStep.h"
#include "support/Operators.h"
#include "support/SharpEdges.h"

namespace {

class PointedFillet : public Operators {
 protected:
  // Both chains of edges that end there.
  void FindChains(ZorBody* iBody, const ZorMathPoint& iPoint) {
    for (ZorVertex* const vertex : iBody->GetCells<ZorVertex>())
      if (vertex->GetMathPoint().DistanceTo(iPoint) < 1e-6) Tip = vertex;
    ASSERT_TRUE(Tip);
    for (ZorEdge* const edge : Tip->GetEdges()) {
      Found.emplace_back(ZorCreatePropagationEdge(Factory, &Data, iBody, edge));
      Found.back()->Run();
      if (Found.back()->GetConvexity() != 0) Chains.Append(Found.back().get());
    }
    ASSERT_EQ(Chains.Size(), 2);
  }

  ZorTopData Data{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
  ZorVertex* Tip = nullptr;
  std::vector<std::unique_ptr<ZorTopPropagationEdge>> Found;
  ZorListPtr<ZorTopPropagationEdge> Chains;
};

// The centre of the upper ball lies on a cylinder, that of the lower one at its radius, both across a way between the two floors.
// They are the sum of the radii apart, and touch each other at the wall.
TEST_F(PointedFillet, LiesBetweenTwoBallsThatTouch) {
  const double upper = 0.8, lower = 0.5, sum = upper + lower, swell = 100;
  ZorBody* const body = ZorCreateBodyFromShape(Factory, MakeFadingStep());
  FindChains(body, {-40, 0, 0});
  ZorTopPointEndedFilletManager fillet(Factory, &Data);
  fillet.SetInputBody(body);
  fillet.SetVertexInCommun(Tip);
  fillet.SetPropagationEdgeList(Chains);
  fillet.SetRadii(upper, lower);
  ASSERT_EQ(fillet.Run(), 0);
  struct Section {
    double Lower, Apart;  // where the lower ball is, from the tip, and how far both are apart across the wall
  };
  const auto sectionAt = [&](double turn) {  // of the upper floor
    const double below = lower - swell + (swell + upper) * std::cos(turn);
    const double lean = std::atan2(lower * std::sin(turn), upper + lower * std::cos(turn));
    return Section{(swell + upper) * std::sin(turn) - below * std::tan(lean),
                   std::sqrt(std::max(0.0, sum * sum - std::pow(below / std::cos(lean), 2)))};
  };
  const auto apartAtLower = [&](double x) {
    double from = 0, to = 0.5;
    for (int k = 0; k < 50; ++k) (sectionAt((from + to) / 2).Lower < x ? from : to) = (from + to) / 2;
    return sectionAt(from).Apart;
  };
  const TopoDS_Shape skin = ZorGetShapeOfBody(fillet.GetResult());
  EXPECT_TRUE(IsValid(skin));
  int onFloors[2] = {0, 0};
  for (TopExp_Explorer edges(skin, TopAbs_EDGE); edges.More(); edges.Next()) {
    if (BRep_Tool::Degenerated(TopoDS::Edge(edges.Current()))) continue;
    const BRepAdaptor_Curve curve(TopoDS::Edge(edges.Current()));
    const auto at = [&](double share) {
      return curve.Value(curve.FirstParameter() + share * (curve.LastParameter() - curve.FirstParameter()));
    };
    if (std::abs(at(0).X() - at(1).X()) < 1 || std::abs(at(0.5).Y()) < 1e-3) continue;  // across, or on the wall
    const bool isLower = at(0.5).Y() > 0;
    ++onFloors[isLower];
    for (const double share : {0.0, 0.03, 0.2, 0.51, 0.83, 1.0}) {
      const gp_Pnt point = at(share);
      const double x = point.X() + 40;
      if (isLower) {
        EXPECT_NEAR(point.Z(), 0, 1e-5);
        EXPECT_NEAR(point.Y(), apartAtLower(x) * lower / sum, 1e-4) << x;
      } else {
        EXPECT_NEAR(std::hypot(x, point.Z() - swell), swell, 1e-5);
        EXPECT_NEAR(point.Y(), -sectionAt(std::asin(x / swell)).Apart * upper / sum, 1e-4) << x;
      }
    }
  }
  EXPECT_EQ(onFloors[0], 1);
  EXPECT_EQ(onFloors[1], 1);
}

// Where the step is nowhere as high as both radii, the fillet runs on to its other end. A step that doesn't fade out there needs
// to become as high.
TEST_F(PointedFillet, RunsFromTipToTip) {
  const TopoDS_Shape step = MakeFadingStep();
  for (const bool isWhole : {true, false}) {
    ZorBody* const body =
        ZorCreateBodyFromShape(Factory, isWhole ? step : Cut(step, MakeBox({-100, -100, -100}, {-20, 100, 100})));
    Chains.Empty();
    FindChains(body, {40, 0, 0});
    ZorTopPointEndedFilletManager fillet(Factory, &Data);
    fillet.SetInputBody(body);
    fillet.SetVertexInCommun(Tip);
    fillet.SetPropagationEdgeList(Chains);
    fillet.SetRadii(3, 3);
    EXPECT_EQ(fillet.Run(), isWhole ? 0 : 1);
    EXPECT_EQ(fillet.GetResult() != nullptr, isWhole);
    if (!isWhole) continue;
    const TopoDS_Shape skin = ZorGetShapeOfBody(fillet.GetResult());
    EXPECT_TRUE(IsValid(skin));
    EXPECT_EQ(fillet.GetResult()->GetCells<ZorFace>().Size(), 2);
    EXPECT_EQ(CountSharpEdges(skin, 1e-3), 0);
    const ZorMathBox box = fillet.GetResult()->GetBoundingBox();
    EXPECT_NEAR(box.GetLow().X, -40, 1e-3);
    EXPECT_NEAR(box.GetHigh().X, 40, 1e-3);
  }
}

}  // namespace
