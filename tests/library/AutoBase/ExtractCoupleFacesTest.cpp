/*
 * Places extracts on real faces and checks the faces and surface places found from them. Points
 * are evaluated on a face, made into a frontier whose nodes carry their surface parameters, and
 * turned into a polyline with one extract over its whole length. Couples then look for the faces
 * at their ends, and single extracts give a place at a distance from an end. The last test does
 * this across the jump in the parameters of a cylinder.
 */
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
  // Takes the first face of a support and returns its representation in the body of the box, so
  // that faces compare equal by pointer with those the couples find in the same body.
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
      // The nodes need their parameters and face before the polyline is made from the frontier,
      // because the searches below work on these contexts.
      frontier.Nodes[i]->SetUVWContexts(
          ZorAutoBaseUVWContextSet::NewFromUVContexts({ZorAutoBaseUVContext(param.U, param.V, face, 1)}));
    }
    // Kept by the fixture, since the container of the line owns the extract that is returned as a
    // plain pointer.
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
  // The first extract runs from face 1 to 2, the second from 3 to 4. Mode 1 asks for the ends that
  // meet, 2 and 3, and mode 0 for the outer ones, 1 and 4. If a point at a meeting end lies
  // outside its face (ratio 1.5), mode 1 falls back to the outer ends of both, even when just one
  // of them is outside.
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
  // On a side of 10 these ratios lie at 1, 3, 5 and 7, so the extract is 6 long. The distance is
  // limited to a third of that: 0.5 and 1.9 are kept, 50 becomes 2.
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

// Round a cylinder of radius 10, over the line where its parameters begin again.
TEST_F(ExtractsOnFaces, GoOnWhereAClosedSurfaceBeginsAgain) {
  const auto operation = Treat(MakeCylinder({0, 0, 0}, 10, 20));
  for (ZorFace* const face : operation->GetPersistentSkin()->GetBody(&Context)->GetCells<ZorFace>()) {
    // The flat ends have no parameter that begins again, so only the round face is tried.
    if (face->GetSurface()->IsATypeOf(ZorType::Plane)) continue;
    ZorAutoBaseFrontier frontier;
    for (int i = -4; i <= 4; i++) {
      const double angle = (i + 0.5) / 4;
      const ZorMathPoint point(10 * std::cos(angle), 10 * std::sin(angle), 5);
      ZorSurParam param;
      ASSERT_EQ(face->GetSurface()->GetParam(point, param), 1);
      frontier.Nodes.push_back(std::make_unique<PlainNode>(point, point - ZorMathPoint(0, 0, 5)));
      frontier.Nodes.back()->SetUVWContexts(
          ZorAutoBaseUVWContextSet::NewFromUVContexts({ZorAutoBaseUVContext(param.U, param.V, face, 1)}));
    }
    ZorAutoBasePolyLine line(&Oracle, nullptr);
    line.InitFromFrontier(&frontier, nullptr, false, nullptr);
    const auto extract = line.GetExtractContainer()->CreateExtract(3, 9);  // from just before the line on
    // Point 3 is at the angle -0.375, and 3.5 along a radius of 10 adds 0.35, giving -0.025. That
    // falls between the nodes at -0.125 and 0.125, whose parameters differ by nearly a whole turn.
    const auto context = extract->CreateUVContextAtDistance(-1, 3.5);
    ASSERT_TRUE(context);
    ZorMathPoint place;
    ASSERT_EQ(context->EvalPoint(place), S_OK);
    EXPECT_NEAR(place.Y, 10 * std::sin(-1.5 / 4 + 0.35), 0.1);
    // Interpolating the raw parameters across the jump would land on the far side of the cylinder,
    // where x is negative.
    EXPECT_GT(place.X, 9);
  }
}

}  // namespace
