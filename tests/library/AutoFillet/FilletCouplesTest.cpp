/*
 * Tests what couples of polyline extracts and their zones answer about radii, supports and laws.
 * The fixture builds short polylines whose points carry a support they ran into and a side, sets
 * two of them as the extracts of a couple and lets the couple create its zone. The first and the
 * last test do without these polylines: one gets its couples from the fillet tool, the other
 * constructs a wall zone directly.
 */
#include "../AutoBase/RecognitionFixture.h"
#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletStepPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletWallPolyLineExtractCouple.h"
#include "geometry/ZorLaw.h"

namespace {

class FilletCouples : public Recognition {
 protected:
  // Three points that ran into the support with the ball on that side.
  ZorAutoBasePolyLineExtract* AddExtract(ZorAutoBasePolyLineSupport* iCollided, short iSide) {
    Lines.push_back(MakePolyLine({4, 4, 4}, false));
    Extracts.push_back(std::make_unique<ZorAutoBasePolyLineExtract>(&Oracle, Lines.back()->GetExtractContainer()));
    for (int i = 1; i <= 3; i++) {
      // The cast is unchecked and relies on MakePolyLine giving its points contexts of this type.
      auto* const context = static_cast<PlainContext*>(Lines.back()->GetPolyPoint(i)->GetContext());
      context->Collided = iCollided;
      context->Side = iSide;
      Extracts.back()->AddIndex(i, 1);
    }
    return Extracts.back().get();
  }
  template <class Couple>
  std::unique_ptr<ZorAutoBaseLinearZone> MakeZone(Couple* iCouple,
                                                  const std::pair<ZorAutoBasePolyLineSupport*, short> (&iSides)[2]) {
    for (const int i : {0, 1}) iCouple->SetExtract(i + 1, AddExtract(iSides[i].first, iSides[i].second));
    ZorListPtrZorAutoBaseBuildableObject objects;
    return std::unique_ptr<ZorAutoBaseLinearZone>(iCouple->CreateZone(objects));
  }

  std::vector<std::unique_ptr<ZorAutoBasePolyLine>> Lines;
  // Built on the containers of Lines, which is declared earlier and therefore destroyed later.
  std::vector<std::unique_ptr<ZorAutoBasePolyLineExtract>> Extracts;
  const std::unique_ptr<ZorAutoBaseAtomicOperation> Cube = Treat(MakeBox({0, 0, 0}, {10, 10, 10}));
};

TEST_F(FilletCouples, HaveTheRadiiOfTheirBalls) {
  ZorAutoConstantFilletTool tool(&Oracle);
  // Neither 5 nor 10 is expected below, because the radii of the points win: 6 for convexity 1, 12
  // for -1 and 0. Kind 5 gets radius 0 and orientation 0, although its points say 1.
  tool.SetRadii(5, 10, 1e-4);
  const struct {
    int Kind, Convexity;
    double Radius;
  } cases[] = {{1, 1, 6}, {1, -1, 12}, {3, 1, 6}, {3, -1, 12}, {3, 0, 12}, {5, 1, 0}};
  for (const auto& [kind, convexity, radius] : cases) {
    ZorAutoBasePolyPointCouple points(&Oracle, kind);
    points.SetOrientation(convexity);
    points.SetFirstRadius(6);  // of the edges there
    points.SetSecondRadius(12);
    const std::unique_ptr<ZorAutoBasePolyLineExtractCouple> couple(tool.CreateExtractCouple(&points));
    // No case expects -1, so a GetRadius that writes nothing fails even where 0 is wanted.
    double found = -1;
    couple->GetRadius(1, found);
    EXPECT_EQ(found, radius) << kind << " " << convexity;
    EXPECT_EQ(couple->GetKind(), kind);
    EXPECT_EQ(couple->GetOrientation(), kind == 5 ? 0 : convexity);
  }
}

TEST_F(FilletCouples, BlendsOverStepsPullLessBesideTheSmallerRadius) {
  ZorAutoBasePolyLineSupport* const wall = Cube->GetPolyLineSupport(1);
  // With radii 2 and 8 the ratio 4 gives 2.828 / (2.828 + 1) = 0.739 on the first side, and 0.25
  // gives 2.828 / (0.354 + 1) = 2.090 on the second. Ratio 1 would give the square root of 2,
  // which is also expected unless both extracts met one support from opposite sides.
  const struct {
    std::pair<ZorAutoBasePolyLineSupport*, short> Sides[2];
    double First, Second;
  } cases[] = {{{{wall, 1}, {wall, -1}}, 2 * M_SQRT2 / (std::pow(4, 0.75) + 1), 2 * M_SQRT2 / (std::pow(0.25, 0.75) + 1)},
               {{{wall, 1}, {wall, 1}}, M_SQRT2, M_SQRT2},
               {{{wall, 1}, {nullptr, -1}}, M_SQRT2, M_SQRT2},
               {{{wall, 1}, {wall, 0}}, M_SQRT2, M_SQRT2}};
  for (const auto& [sides, first, second] : cases) {
    const auto zone = MakeZone(new ZorAutoFilletStepPolyLineExtractCouple(&Oracle, 2, 8), sides);
    EXPECT_NEAR(zone->GetSetbackFactor(1), first, 1e-12);
    EXPECT_NEAR(zone->GetSetbackFactor(-1), second, 1e-12);
  }
}

TEST_F(FilletCouples, WallsKnowWhatTheBallsRanInto) {
  ZorAutoBasePolyLineSupport *const end = Cube->GetPolyLineSupport(1), *const other = Cube->GetPolyLineSupport(2);
  auto* const couple = new ZorAutoFilletWallPolyLineExtractCouple(&Oracle, 3);
  const auto zone = MakeZone(couple, {{end, 1}, {end, 1}});
  ZorListPtrZorAutoBasePolyLineSupport supports;
  for (int time = 0; time < 2; time++) {  // also when the points say something else by then
    couple->GetSupports(supports);
    ASSERT_EQ(supports.Size(), 1);
    EXPECT_EQ(supports[1], end);
    // The second round still expects end, so the couple has to keep its first answer. Nor may
    // filling the same list again add the support twice.
    static_cast<PlainContext*>(Lines[0]->GetPolyPoint(1)->GetContext())->Collided = other;
  }
}

TEST_F(FilletCouples, BlendsOverWallsAreFirstTriedWithTheRadius) {
  for (const bool isAway : {false, true}) {
    ZorAutoFilletWallLinearZone zone(&Oracle, 3, isAway);
    ZorListPtr<ZorLaw> ofSide, ofBoth;
    zone.GetSetbackLaws(&Context, ofSide, 1);
    zone.GetOptionalLaws(&Context, ofBoth);
    // Entries with the same index form one try. The first has a constant radius of 3 and no
    // setback law, the last a setback law and no radius. With isAway just the last is left, so
    // index 1 means something else there.
    ASSERT_EQ(ofSide.Size(), isAway ? 1 : 2);
    ASSERT_EQ(ofBoth.Size(), ofSide.Size());
    EXPECT_TRUE(ofSide[ofSide.Size()]);
    EXPECT_FALSE(ofBoth[ofBoth.Size()]);
    if (isAway) continue;
    EXPECT_FALSE(ofSide[1]);
    for (const double parameter : {0.0, 0.4, 1.0}) EXPECT_EQ(ofBoth[1]->Eval(parameter), 3);
  }
}

}  // namespace
