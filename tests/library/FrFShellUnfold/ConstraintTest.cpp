#include <BRepPrimAPI_MakeCone.hxx>
#include <TopExp_Explorer.hxx>

#include "Fixture.h"
#include "build/ZorBodyOfCells.h"
#include "geometry/ZorLaw.h"
#include "math/ZorMathSetOfPointsND.h"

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

// A line that is bent by less than its thickness on paper still tells in which plane it lies.
TEST_F(ImposedWires, BarelyBentImagesTellTheirPlane) {
  ZorMathSetOfPointsND points(3);
  const auto place = [](double ratio) { return ZorMathPoint(300 * ratio, 0.4 * ratio * (1 - ratio), 80); };
  for (int i = 0; i <= 20; i++) points.AddPoint(place(i / 20.0));
  const Unfold unfold = Make(Skin);
  unfold->SetWireImages(MakeStraightWire(), MakeWire({Factory->CreateCurve(&points, nullptr)}), Angles(1), nullptr);
  const ZorBody* const flat = Flatten(unfold);
  ASSERT_TRUE(flat);
  EXPECT_LT(GetLargestMiss(unfold, place), 2e-3);
  EXPECT_NEAR(flat->GetBoundingBox().GetHigh().Z, 80, 1e-5);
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

  const Switch lawless("Kwo_DisableLaw");
  const Unfold even = Make(Skin);
  even->SetWireImages(MakeStraightWire(), MakePolyline({from, to}), Angles(1), &law);
  ASSERT_TRUE(Flatten(even));
  EXPECT_LT(GetLargestMiss(even, [&](double ratio) { return from + (to - from) * ratio; }), 1e-5);
}

// Without constraints, in the debug mode, the skin lies somewhere else.
TEST_F(ImposedWires, CanBeSwitchedOff) {
  const ZorMathPoint from(1000, 500, 70), to(1300, 500, 70);
  const Switch free("Kwo_DisableApplyConstraints");
  const Unfold unfold = Make(Skin);
  unfold->SetWireImages(MakeStraightWire(), MakePolyline({from, to}), Angles(1), nullptr);
  EXPECT_NEAR(AreaOfBody(Flatten(unfold)), M_PI * 100 * 300, 0.5);
  EXPECT_GT(GetLargestMiss(unfold, [&](double ratio) { return from + (to - from) * ratio; }), 100);
}

TEST_F(ImposedWires, FixedEdgesStayWhereTheyAre) {
  const Unfold unfold = Make(Skin);
  unfold->SetCellsToFix(Border);
  ASSERT_TRUE(Flatten(unfold));
  const ZorMathPoint start = Border->GetStartVertex()->GetMathPoint(), end = Border->GetEndVertex()->GetMathPoint();
  EXPECT_LT(GetLargestMiss(unfold, [&](double ratio) { return start + (end - start) * ratio; }), 1e-5);
}

// A wire of its own that runs along the border counts as the border.
TEST_F(ImposedWires, AreLaidOnTheSkin) {
  const ZorMathPoint from(0, 0, 0), to(0, 300, 0);
  const Unfold unfold = Make(Skin);
  unfold->SetWireImages(MakePolyline({{100, 0, 300}, {100, 0, 0}}), MakePolyline({from, to}), Angles(1), nullptr);
  ASSERT_TRUE(Flatten(unfold));
  const bool isUpwards = Border->GetStartVertex()->GetMathPoint().Z < 1;
  EXPECT_LT(GetLargestMiss(unfold, [&](double ratio) { return from + (to - from) * (isUpwards ? 1 - ratio : ratio); }), 1e-5);
}

// The outer border of a cone lies on half a circle, drawn as it is seen from above or from below. The closed cone is torn first.
TEST_F(ImposedWires, MayBeDrawnFromEitherSide) {
  const TopoDS_Shape solid = BRepPrimAPI_MakeCone(50, 100, 100 * std::cos(M_PI / 6)).Shape();
  ZorBody* const cone = BodyOf(TopExp_Explorer(solid, TopAbs_FACE).Current());
  ZorListPtrZorCell edges;
  for (ZorEdge* const edge : cone->GetCells<ZorEdge>())
    if (edge->GetBoundingBox().GetLow().Z > 86) edges.Append(edge);
  ASSERT_EQ(edges.Size(), 2);
  ZorBody* const rim = CreateBodyFromEdges({static_cast<ZorEdge*>(edges[1])}, Factory);
  for (const double side : {1.0, -1.0}) {
    SCOPED_TRACE(side);
    // A quarter of the circle for half of the border.
    const ZorMathPlane plane(ZorMathPoint(), ZorMathVector(1, 0, 0), ZorMathVector(0, side, 0));
    ZorCircle* const circle = Factory->CreateCircle(plane, 200);
    circle->SetLimits({circle->CreateParam(0), circle->CreateParam(M_PI / 2)});
    const Unfold unfold = Make(cone);
    Tear(*unfold, InnerEdges(cone)[1]);
    unfold->SetWireImages(rim, MakeWire({circle}), Angles(1), nullptr);
    const ZorBody* const flat = Flatten(unfold);
    ASSERT_TRUE(flat);
    EXPECT_NEAR(AreaOfBody(flat), 47123.9, 1);
    ZorListPtrZorCell images;
    ASSERT_EQ(unfold->GetCellImage(edges[1], images, 0), 0);
    const auto* const image = static_cast<const ZorEdge*>(images[1]);
    for (const double ratio : {0.0, 0.3, 1.0}) {
      ZorCrvParam param;
      param.SetParam(ratio, image->GetLimits());
      const ZorMathPoint place = image->GetEdgeCurve()->EvalPoint(param.GetValue());
      EXPECT_NEAR(std::hypot(place.X, place.Y), 200, 2e-3);
      EXPECT_GT(place.Y * side, -1e-3);
    }
  }
}

// A dome whose border is drawn together: the rest gives way, and nothing turns over.
TEST_F(ImposedWires, StretchWhatTheyHold) {
  ZorBody* const dome =
      BodyOf(MakeSheet([](double u, double v) { return gp_Pnt(100 * u, 100 * v, 160 * u * (1 - u) * v * (1 - v)); }));
  ZorListPtrZorCell sides;
  for (ZorEdge* const edge : dome->GetCells<ZorEdge>())
    if (edge->GetBoundingBox().GetHigh().Y < 1 || edge->GetBoundingBox().GetLow().Y > 99) sides.Append(edge);
  ASSERT_EQ(sides.Size(), 2);
  const Unfold unfold = Make(dome);
  unfold->SetCellsToFix(sides);
  ZorBody* const flat = Flatten(unfold);
  ASSERT_TRUE(flat);
  const ZorMathBox& box = flat->GetBoundingBox();
  EXPECT_NEAR(box.GetHigh().Y - box.GetLow().Y, 100, 1e-3);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(flat)));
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
