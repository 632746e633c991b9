#include "Fixture.h"
#include "build/ZorBodyOfCells.h"
#include "geometry/ZorLaw.h"

// A half cylinder of radius 100 and length 300, and lines on which its straight border can lie.
class ImposedWires : public Unfolding {
 protected:
  ZorBody* MakeStraightWire() const { return CreateBodyMonoWireMonoEdge(Border, Factory); }
  ZorRawColldouble Angles(int iWires) const {
    ZorRawColldouble angles;
    for (int i = 0; i < 2 * iWires; i++) angles.Append(M_PI / 2);
    return angles;
  }
  // Of the border's image to the line, at the place that belongs to the one on the border.
  double GetLargestMiss(const Unfold& iUnfold, const std::function<ZorMathPoint(double)>& iExpected) const {
    ZorListPtrZorCell images;
    EXPECT_EQ(iUnfold->GetCellImage(Border, images, 0), 0);
    if (images.Size() != 1) return HUGE_VAL;
    const auto* const image = static_cast<const ZorEdge*>(images[1]);
    const double start = Border->GetStartParam().GetValue(), end = Border->GetEndParam().GetValue();
    double miss = 0;
    for (int i = 0; i <= 50; i++)
      miss = std::max(miss, image->GetEdgeCurve()->EvalPoint(std::lerp(start, end, i / 50.0)).DistanceTo(iExpected(i / 50.0)));
    return miss;
  }

  ZorBody* const Skin = BodyOf(MakeHalfCylinder(100, 300));
  ZorEdge* const Border = StraightEdge(Skin, 100);
};

// The border lies exactly on its image, somewhere in space, and the rest beside it as the same rectangle.
TEST_F(ImposedWires, LieExactlyOnTheirImages) {
  const ZorMathPoint from(1000, 500, 70), to = from + ZorMathVector(0, 180, 240);
  const Unfold unfold = Make(Skin);
  unfold->SetWireImages(MakeStraightWire(), MakePolyline({from, to}), Angles(1), nullptr);
  const ZorBody* const flat = Flatten(unfold);
  ASSERT_TRUE(flat);
  EXPECT_LT(GetLargestMiss(unfold, [&](double ratio) { return from + (to - from) * ratio; }), 1e-5);
  EXPECT_NEAR(AreaOfBody(flat), M_PI * 100 * 300, 0.5);
}

// A law moves places along the image; its ends stay.
TEST_F(ImposedWires, FollowTheirLaw) {
  const ZorMathPoint from(0, 0, 0), to(300, 0, 0);
  const auto shift = [](double at) { return at + 0.05 * at * (1 - at); };
  ZorListVal<ZorMathPoint2D> pairs;
  for (int i = 0; i <= 200; i++) pairs.Append({i / 200.0, shift(i / 200.0)});
  ZorLaw* law = Factory->CreateLaw(pairs);
  const Unfold unfold = Make(Skin);
  unfold->SetWireImages(MakeStraightWire(), MakePolyline({from, to}), Angles(1), &law);
  ASSERT_TRUE(Flatten(unfold));
  EXPECT_LT(GetLargestMiss(unfold, [&](double ratio) { return from + (to - from) * shift(ratio); }), 2e-3);
}

TEST_F(ImposedWires, FixedEdgesStayWhereTheyAre) {
  const Unfold unfold = Make(Skin);
  unfold->SetCellsToFix(Border);
  ASSERT_TRUE(Flatten(unfold));
  const ZorMathPoint start = Border->GetStartVertex()->GetMathPoint(), end = Border->GetEndVertex()->GetMathPoint();
  EXPECT_LT(GetLargestMiss(unfold, [&](double ratio) { return start + (end - start) * ratio; }), 1e-5);
}

TEST_F(ImposedWires, RefusesWhatDoesNotBelongTogether) {
  ZorBody* const line = MakePolyline({{0, 0, 0}, {300, 0, 0}});
  ZorBody* const across = MakePolyline({{100, 0, 10}, {0, 0, 10}});
  const struct {
    const char* Name;
    ZorListPtrZorBody Wires, Images;
    int Angles;
    const char* Error;
  } cases[] = {{"no image", MakeStraightWire(), {}, 1, "TopOpIntInvalidInput"},
               {"too few angles", MakeStraightWire(), line, 0, "TopOpIntInvalidInput"},
               {"another number of edges", MakeStraightWire(), MakePolyline({{0, 0, 0}, {100, 0, 0}, {300, 0, 0}}), 1,
                "TopOpIntInvalidInput"},
               {"a wire off the skin", across, line, 1, "TopOpInLayDownNotOnSkin_ERR_6450"},
               {"a wire that is a skin", Skin, line, 1, "TopOpInNonWireBody_ERR_5009"}};
  for (const auto& [name, wires, images, angles, error] : cases) {
    const Unfold unfold = Make(Skin);
    EXPECT_EQ(ErrorOf([&, &from = wires, &to = images, count = angles] {
                unfold->SetWireImages(from, to, Angles(count), nullptr);
                unfold->Run();
              }),
              error)
        << name;
  }
  const Unfold unfold = Make(Skin);
  EXPECT_EQ(ErrorOf([&] { unfold->SetCellsToFix(Skin->GetCells(2)); }), "TopOpInInvalidDimension");
}
