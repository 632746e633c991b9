/*
 * Tests how the points of neighbouring polylines are paired, with a small finder that takes the
 * point straight across as partner. The subclass supplies the cell sizes, the segmentations near a
 * point, the choice of a partner and the couple itself, while Run of the base class drives them.
 * The steps share the dynamic data of the points: collecting leaves a grade there, and choosing
 * reads it.
 */
#include "AutoBase/ZorAutoBaseCoupleFinder.h"

#include <cmath>

#include "DebugSwitches.h"
#include "RecognitionFixture.h"
#include "support/CapturedOutput.h"

namespace {

using Point = ZorAutoBasePolyPoint;
using Couples = std::vector<std::unique_ptr<ZorAutoBasePolyPointCouple>>;

// Partners lie across, at the same x.
class AcrossFinder : public ZorAutoBaseCoupleFinder {
 public:
  AcrossFinder(ZorTopOracle* iOracle, int iNbExcluded) : ZorAutoBaseCoupleFinder(iOracle, 1) { _NbExcludedAtEnds = iNbExcluded; }
  void ComputeCellSizes(std::array<double, 3>& oSizes) override { oSizes = {1.5, 1.5, 1.5}; }
  void CollectCandidateSegmentations(Point* iPoint, ZorListPtrZorAutoBasePolyLineSegmentation& ioSegmentations) override {
    const ZorMathPoint place = GetPlace(iPoint);
    ZorMathBox box;
    box.AddInside(place);
    // A reach of 1.6 takes in the line at distance 1, with the neighbours one step to either side,
    // but not the line at 50.
    box.Inflate(1.6);
    ZorListPtr<Point> points;
    GetPointsInBox(box, points);
    for (Point* const point : points) {
      // Without this the point would find itself, with a grade of 0, and win.
      if (point->GetPolyLine() == iPoint->GetPolyLine()) continue;
      ZorAutoBaseCouplingDynamicData* const data = point->GetCouplingDynamicData();
      data->GetGrade().Set(iPoint, GetPlace(point).X - place.X);
      // Several points in the box can belong to one segmentation, which must be listed once.
      if (!ioSegmentations.Locate(data->GetSegmentation())) ioSegmentations.Append(data->GetSegmentation());
    }
  }
  Point* ChoosePartner(Point*, const ZorListPtr<Point>& iBefore, const ZorListPtr<Point>& iAfter) override {
    Point* best = nullptr;
    double smallest = 1e10;
    // Both lists are read with the same index, so they must be equally long. Of two equal grades
    // the first one met wins, and without any entries the result is null.
    for (int i = 1; i <= iBefore.Size(); ++i)
      for (Point* const point : {iBefore[i], iAfter[i]}) {
        const double grade = std::abs(point->GetCouplingDynamicData()->GetGrade().GetValue());
        if (grade >= smallest) continue;
        smallest = grade;
        best = point;
      }
    return best;
  }
  ZorAutoBasePolyPointCouple* CreateCouple(Point* iFirst, Point* iSecond) override {
    // The finder owns the couples. The points keep plain pointers to them, which stay valid when
    // the vector grows.
    Made.push_back(std::make_unique<ZorAutoBasePolyPointCouple>(Oracle(), GetKind()));
    int side = 0;
    for (Point* const point : {iFirst, iSecond}) {
      Made.back()->SetPoint(++side, point, point->GetCouplingDynamicData()->GetSegmentation());
      point->AddCouple(Made.back().get());
    }
    return Made.back().get();
  }
  Couples Made;
};

TEST_F(Recognition, PointsAreCoupledWithThoseAcross) {
  for (const int excluded : {0, 1}) {
    std::vector<std::unique_ptr<ZorAutoBasePolyLine>> lines;
    std::vector<std::unique_ptr<ZorAutoBasePolyLineSegmentation>> owned;
    ZorListPtrZorAutoBasePolyLineSegmentation segmentations;
    for (const double y : {0., 1., 50.}) {  // the last one is out of reach
      std::vector<ZorMathPoint> places;
      // The line at y = 1 runs backwards: x = i is its point 151 - i.
      for (int i = 1; i <= 150; ++i) places.emplace_back(y == 1 ? 151 - i : i, y, 0);
      ZorAutoBaseFrontier frontier = MakeFrontier(places, false);
      lines.push_back(std::make_unique<ZorAutoBasePolyLine>(&Oracle, nullptr));
      lines.back()->InitFromFrontier(&frontier, nullptr, false, nullptr);
      owned.push_back(lines.back()->CreateSegmentation());
      segmentations.Append(owned.back().get());
    }
    AcrossFinder finder(&Oracle, excluded);
    finder.SetSegmentations(segmentations);
    ZorListPtrZorAutoBasePolyPointCouple couples;
    const Switched on({"ZorAutoFilletCoupling"});
    const CapturedOutput output;
    finder.Run(couples);
    // With one point left out at each end 148 couples remain, and the first joins point 2 with
    // point 149, both at x = 2. A pair appears once, although either of its points could have
    // found the other.
    ASSERT_EQ(couples.Size(), 150 - 2 * excluded);
    EXPECT_EQ(CountShownLines(output.Get()), couples.Size()) << "are shown";
    for (int i = 1; i <= couples.Size(); ++i) {
      EXPECT_EQ(couples[i]->GetPoint(1), lines[0]->GetPolyPoint(i + excluded));
      EXPECT_EQ(couples[i]->GetPoint(2), lines[1]->GetPolyPoint(151 - i - excluded));
    }
  }
}

}  // namespace
