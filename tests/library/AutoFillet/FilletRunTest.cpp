#include "../AutoBase/RecognitionFixture.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"

namespace {

class FilletRun : public Recognition {
 protected:
  void Begin(const TopoDS_Shape& iShape) {
    Tool.SetRadii(5, 10, 1e-4);
    Tool.SetRadiusData({});
    Run.SetTool(&Tool);
    ZorPersistentBody* const body =
        Cells.CreatePersistentBodyHelper(ZorCreateBodyFromShape(Factory.get(), iShape), true, true, false, false);
    ZorListPtrZorAutoBaseAtomicOperation shells;
    Run.Init(body, shells);
    Run.AddAtomicOperations(shells);
  }

  ZorAutoConstantFilletTool Tool{&Oracle};
  ZorAutoFilletBody Run{&Oracle};
};

TEST_F(FilletRun, CountsWhatIsStillSharp) {
  // An L: 18 edges, one of them concave.
  Begin(Cut(MakeBox({0, 0, 0}, {100, 100, 100}), MakeBox({0, 50, 50}, {100, 100, 100})));
  ZorListPtrZorEdge edges;
  ZorRawCollint convexities;
  EXPECT_FALSE(Run.ComputeRemainingSharpEdges(0, &edges, &convexities));
  EXPECT_EQ(edges.Size(), 18);
  EXPECT_EQ(std::ranges::count(convexities, 1), 17);
  EXPECT_EQ(std::ranges::count(convexities, -1), 1);
  EXPECT_TRUE(Run.ComputeRemainingSharpEdges(0));
}

TEST_F(FilletRun, FacesWithoutTracksMayBeSlivers) {
  Begin(MakeBox({0, 0, 0}, {100, 100, 8}));  // no ball of radius 5 fits on the low sides
  Run.CreatePolyLines();
  ZorListPtrZorFace faces;
  Run.ComputePotentiallyMissingSliversAndCracks(faces);
  EXPECT_EQ(faces.Size(), 4);
  for (const ZorFace* const face : faces) EXPECT_NEAR(face->GetArea(), 800, 1e-6);
}

// The larger one of two ways to measure.
TEST_F(FilletRun, LengthsAreThoseOfTheBodyOrTheSmallestRadius) {
  ZorBody* const small = ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {1, 1, 1}));
  Tool.SetRadii(6, 12, 1e-4);
  ZorAutoFilletRadiusData smaller{nullptr, small->GetCells<ZorEdge>()[1], 3}, larger{nullptr, small->GetCells<ZorEdge>()[2], 20};
  ZorListPtrZorAutoFilletRadiusData radii(&smaller);
  radii.Append(&larger);
  Tool.SetRadiusData(radii);
  EXPECT_DOUBLE_EQ(Tool.GetRadiusOrBodyLength(small), 3);
  EXPECT_DOUBLE_EQ(Tool.GetRadiusOrBodyLengthTwoThirds(small), 2);
  EXPECT_DOUBLE_EQ(Tool.GetHalfLargestRadius(), 10);
  EXPECT_DOUBLE_EQ(Tool.GetQuarterOfSmallerRadius(), 1.5);  // of the two for all edges
}

}  // namespace
