#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "RecognitionFixture.h"

namespace {

// On the faces of a box with sides of 10.
class ExtractsOnFaces : public Recognition {
 protected:
  struct Place {
    int Face;
    double Ratio;  // along the face; above 1 it lies outside
  };
  ZorFace* GetFace(int iNumber) const {
    return Box->GetPolyLineSupport(iNumber)->GetFaces()[1]->GetFaceRepresentation(&Context, Box->GetBody());
  }
  ZorAutoBasePolyLineExtract* MakeExtract(const std::vector<Place>& iPlaces) {
    std::vector<ZorMathPoint> points;
    for (const Place& place : iPlaces) {
      const ZorFace* const face = GetFace(place.Face);
      points.push_back(face->GetSurface()->EvalPoint(face->GetLimits()->GetParam(place.Ratio, 0.5)));
    }
    ZorAutoBaseFrontier frontier = MakeFrontier(points, false);
    for (std::size_t i = 0; i < points.size(); i++) {
      ZorFace* const face = GetFace(iPlaces[i].Face);
      ZorSurParam param;
      EXPECT_EQ(face->GetSurface()->GetParam(points[i], param), 1);
      frontier.Nodes[i]->SetUVWContexts(
          ZorAutoBaseUVWContextSet::NewFromUVContexts({ZorAutoBaseUVContext(param.U, param.V, face, 1)}));
    }
    Lines.push_back(std::make_unique<ZorAutoBasePolyLine>(&Oracle, nullptr));
    Lines.back()->InitFromFrontier(&frontier, nullptr, false, nullptr);
    ZorAutoBasePolyLineExtractContainer* const container = Lines.back()->GetExtractContainer();
    auto extract = container->CreateExtract(1, static_cast<int>(points.size()));
    ZorAutoBasePolyLineExtract* const made = extract.get();
    container->AddExtract(std::move(extract));
    return made;
  }

  std::unique_ptr<ZorAutoBaseAtomicOperation> Box = Treat(MakeBox({0, 0, 0}, {10, 10, 10}));
  std::vector<std::unique_ptr<ZorAutoBasePolyLine>> Lines;
};

TEST_F(ExtractsOnFaces, CouplesFindTheFacesAtTheirEnds) {
  struct Case {
    double LastOfFirst, FirstOfSecond;
    int Mode, First, Second;
  };
  for (const Case& now : {Case{0.5, 0.5, 1, 2, 3}, {0.5, 0.5, 0, 1, 4}, {1.5, 0.5, 1, 1, 4}, {0.5, 1.5, 1, 1, 4}}) {
    ZorAutoBasePolyLineExtractCouple couple(&Oracle, 1);
    couple.SetExtract(1, MakeExtract({{1, 0.5}, {2, now.LastOfFirst}}));
    couple.SetExtract(2, MakeExtract({{3, now.FirstOfSecond}, {4, 0.5}}));
    ZorFace *first = nullptr, *second = nullptr;
    ASSERT_TRUE(couple.FindEndFaces(&Context, Box->GetBody(), first, second, now.Mode));
    EXPECT_EQ(first, GetFace(now.First));
    EXPECT_EQ(second, GetFace(now.Second));
  }
}

TEST_F(ExtractsOnFaces, GivePlacesAtADistanceFromTheirEnds) {
  const ZorAutoBasePolyLineExtract* const extract = MakeExtract({{1, 0.1}, {1, 0.3}, {1, 0.5}, {1, 0.7}});
  for (const int end : {-1, 1})
    for (const double distance : {0.5, 1.9, 50.}) {
      const auto context = extract->CreateUVContextAtDistance(end, distance);
      ASSERT_TRUE(context);
      ZorMathPoint from, place;
      extract->GetExtremity(end)->GetPoint(from);
      ASSERT_EQ(context->EvalPoint(place), S_OK);
      EXPECT_NEAR(place.DistanceTo(from), std::min(distance, extract->GetLength() / 3), 1e-9);
    }
}

}  // namespace
