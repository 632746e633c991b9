/*
 * Carries points and wires between skins and their flat forms, and compares the images with
 * positions and lengths known from geometry. A cylinder unrolls to radius times angle and height,
 * a ball to radius times longitude and latitude. Many cases use the flat image as input for the
 * way back, so both directions are held to the same formula. Further cases use skins of several
 * faces, a pocket, a sharp edge and a closed tube. Some assign an older software level to Data and
 * pin down how results differ there.
 */
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>

#include "Fixture.h"
#include "ZorUnFoldedAeroOperator.h"
#include "topology/ZorTopBuilder.h"

namespace {

class Mapping : public UnFoldedAero {
 protected:
  // Half a cylinder along z from its straight border at angle 0: the length along x, the height along y.
  State HalfCylinder(double iRadius, double iHeight) const {
    // The surface's first parameter is the angle and its second the height. The reference is a
    // border, so the skin lies on one side of it and no side vector is given.
    return {Patch(new Geom_CylindricalSurface(gp_Ax3(), iRadius), 0, M_PI, 0, iHeight),
            MakePolyline({{iRadius, 0, 0}, {iRadius, 0, iHeight}})};
  }
  State FlatHalfCylinder(double iRadius, double iHeight) const {
    // Half the circumference becomes the width: a radius of 100 gives a rectangle about 314.16
    // wide.
    return {Rectangle(0, M_PI * iRadius, 0, iHeight), MakePolyline({{0, 0, 0}, {0, iHeight, 0}})};
  }
  // Half a sphere over its equator: longitude and latitude.
  State Ball(double iRadius) const {
    // Latitudes stop at 1.5, short of the pole at about 1.571, where the meridians would meet. The
    // equator has skin on both sides, so a vector says that north is the side to pair with y in
    // the flat form.
    return {Patch(new Geom_SphericalSurface(gp_Ax3(), iRadius), 0, M_PI, -1.5, 1.5), Arc(gp::XOY(), iRadius, 0, M_PI), nullptr,
            ZorMathDirection(0, 0, 1)};
  }
  State FlatBall(double iRadius) const {
    return {Rectangle(0, M_PI * iRadius, -1.5 * iRadius, 1.5 * iRadius), MakePolyline({{0, 0, 0}, {M_PI * iRadius, 0, 0}}),
            nullptr, ZorMathDirection(0, 1, 0)};
  }
  static ZorMathPoint OnBall(double iRadius, double iLongitude, double iLatitude) {
    return {iRadius * std::cos(iLatitude) * std::cos(iLongitude), iRadius * std::cos(iLatitude) * std::sin(iLongitude),
            iRadius * std::sin(iLatitude)};
  }
};

}  // namespace

TEST_F(Mapping, PointsOfACylinder) {
  const State folded = HalfCylinder(100, 100), flat = FlatHalfCylinder(100, 100);
  // The last three pairs lie on borders: angles 0 and pi, and height 0. For the pair 2.0 and 99.0
  // the image is (200, 99, 0).
  for (const auto& [angle, height] : {std::pair(0.5, 20.0), {2.0, 99.0}, {3.1, 1.0}, {0.0, 50.0}, {M_PI, 70.0}, {1.0, 0.0}}) {
    const ZorMathPoint point(100 * std::cos(angle), 100 * std::sin(angle), height), image(100 * angle, height, 0);
    ExpectNear(MapPoint(folded, flat, point), image, 1e-6);
    ExpectNear(MapPoint(flat, folded, image), point, 1e-6);
  }
}

TEST_F(Mapping, PointsOfABall) {
  const State folded = Ball(100), flat = FlatBall(100);
  for (const auto& [longitude, latitude] : {std::pair(0.5, 0.3), {0.5, -0.3}, {3.0, 1.4}, {2.0, 0.0}}) {
    // On the flat form x counts along the equator at every latitude, not along the parallel.
    // Longitude 0.5 and latitude -0.3 give (50, -30, 0).
    const ZorMathPoint point = OnBall(100, longitude, latitude), image(100 * longitude, 100 * latitude, 0);
    ExpectNear(MapPoint(folded, flat, point), image, 1e-6);
    ExpectNear(MapPoint(flat, folded, image), point, 1e-6);
  }
}

// The latitude of a great circle inclined by i: tan(latitude) = tan(i) sin(longitude).
TEST_F(Mapping, GreatCircles) {
  for (const double inclination : {0.1, 0.6, 1.2}) {
    // The circle starts at (100, 0, 0) on the equator and climbs to latitude i at a quarter turn.
    // The steepest, 1.2, still stays below the skin's border at 1.5.
    const gp_Dir normal(0, -std::sin(inclination), std::cos(inclination));
    ZorBody* const circle = Arc(gp_Ax2(gp::Origin(), normal, gp::DX()), 100, 0, M_PI);
    const ZorBody* const image = Map(Ball(100), FlatBall(100), circle);
    // At x = 50 pi the sine is 1, so for an inclination of 0.6 the image must reach y = 60 there.
    for (const ZorMathPoint& point : PointsOf(image))
      EXPECT_NEAR(point.Y, 100 * std::atan(std::tan(inclination) * std::sin(point.X / 100)), 2e-4) << inclination;
    ExpectCompleteJournal(Journal, {circle}, image);
  }
}

TEST_F(Mapping, AHelixBecomesStraightAndComesBack) {
  const State folded = HalfCylinder(50, 50), flat = FlatHalfCylinder(50, 50);
  // With a pitch of 100, half a turn climbs 50, the full height of the skin. Unrolled, that is the
  // diagonal of a rectangle of 50 pi by 50, about 164.85 long.
  ZorBody* const helix =
      MakeWire({Factory->CreateHelix(ZorMathLine(ZorMathPoint(), ZorMathVector(0, 0, 1)), {50, 0, 0}, 0, M_PI, 100, 1, 0)});
  ZorBody* const image = Map(folded, flat, helix);
  const double length = std::hypot(50 * M_PI, 50);
  EXPECT_NEAR(LengthOf(image), length, 1e-6);
  // The image has to be a true line and not a curve that merely runs close to one.
  EXPECT_EQ(CellOf<ZorEdge>(image)->GetEdgeCurve()->GetReferenceCurve()->GetTypeCode(), ZorType::Line);
  const ZorBody* const back = Map(flat, folded, image);
  EXPECT_NEAR(LengthOf(back), length, 1e-3);
  for (const ZorMathPoint& point : PointsOf(back)) {
    const double angle = std::atan2(point.Y, point.X);
    ExpectNear(point, {50 * std::cos(angle), 50 * std::sin(angle), 50 * angle / M_PI}, 1e-3);
  }
}

TEST_F(Mapping, ClosedWiresStayClosed) {
  const State folded = HalfCylinder(100, 100), flat = FlatHalfCylinder(100, 100);
  // The ring spans x from 120 to 180, which is wound onto angles from 1.2 to 1.8, well inside the
  // half cylinder.
  ZorBody* const ring = Arc(gp_Ax2(gp_Pnt(150, 50, 0), gp::DZ()), 30, 0, 2 * M_PI);
  ZorBody* const wound = Map(flat, folded, ring);
  EXPECT_TRUE(wound->GetDomain(1)->IsClosed());
  for (const ZorMathPoint& point : PointsOf(wound)) {
    EXPECT_NEAR(std::hypot(point.X, point.Y), 100, 1e-3);
    // Unrolling each point by hand gives back the flat ring: its distance from (150, 50) must
    // still be the radius of 30.
    EXPECT_NEAR(std::hypot(100 * std::atan2(point.Y, point.X) - 150, point.Z - 50), 30, 1e-3);
  }
  const ZorBody* const back = Map(folded, flat, wound);
  EXPECT_TRUE(back->GetDomain(1)->IsClosed());
  EXPECT_NEAR(LengthOf(back), 60 * M_PI, 1e-3);
}

// On a closed tube a wire may run farther than half a turn from the spine, and all round.
TEST_F(Mapping, WiresGoRoundATube) {
  ZorListPtrZorCell round;
  // The shell of the cylinder has flat caps as well; leaving them out keeps a tube open at both
  // ends.
  for (ZorFace* const face : BodyOf(BRepPrimAPI_MakeCylinder(50, 300).Shell())->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() != ZorType::Plane) round.Append(face);
  const std::vector<short> senses(static_cast<std::size_t>(round.Size()), 1);
  // At angle 0 the direction y points to growing angles, and it is paired with x of the flat form.
  // So a positive angle gives a positive x.
  const State tube{ZorTopBuilder(Factory).CreateBody(round, senses.data()), MakePolyline({{50, 0, 0}, {50, 0, 300}}), nullptr,
                   ZorMathDirection(0, 1, 0)};
  // One turn is 100 pi, about 314, so 1000 on either side leaves room for three turns each way.
  const State flat{Rectangle(-1000, 1000, 0, 300), MakePolyline({{0, 0, 0}, {0, 300, 0}}), nullptr, ZorMathDirection(1, 0, 0)};
  const auto makeHelix = [&](double from, double to) {
    return MakeWire({Factory->CreateHelix(ZorMathLine(ZorMathPoint(), ZorMathVector(0, 0, 1)), {50, 0, 0}, from, to, 100, 1, 0)});
  };
  // The ranges pass the line opposite the spine, wind round more than twice (15 radians), nearly
  // close a turn, and cross the far line within a short piece. The highest end, at 16 radians,
  // lies at about 255, still below 300.
  for (const auto& [from, to] : {std::pair(0.5, 4.0), {1.0, 16.0}, {0.1, 6.2}, {3.0, 3.3}}) {
    SCOPED_TRACE(to);
    ZorBody* const helix = makeHelix(from, to);
    ZorBody* const image = Map(tube, flat, helix);
    ExpectCompleteJournal(Journal, {helix}, image);
    // Each radian adds 50 round the tube and 100 / (2 pi) along it, about 52.47 together. From 0.5
    // to 4.0 that makes about 183.65.
    EXPECT_NEAR(LengthOf(image), (to - from) * std::hypot(50, 100 / (2 * M_PI)), 1e-3);
    double nearest = 1e9;
    for (const ZorMathPoint& point : PointsOf(image)) {
      // From the height follows the x that the unrolled helix should have. The image may differ
      // from it by whole turns of 100 pi, since those are the same place on the tube.
      const double turns = (point.X - 50 * 2 * M_PI * point.Y / 100) / (100 * M_PI);
      EXPECT_NEAR(turns, std::round(turns), 1e-5);
      nearest = std::min(nearest, std::abs(point.X));
    }
    // Whatever turn was chosen, some point of the image has to lie within half a turn of the
    // reference at x = 0.
    EXPECT_LE(nearest, 50 * M_PI);
    const ZorBody* const back = Map(flat, tube, image);
    // On the way back whole turns vanish, so the ends must meet those of the original helix
    // wherever the image was laid.
    ExpectNear(PointsOf(back).front(), PointsOf(helix).front(), 1e-3);
    ExpectNear(PointsOf(back).back(), PointsOf(helix).back(), 1e-3);
  }
  // After whole turns points that are far apart have images above each other.
  const ZorBody* const wound = Map(flat, tube, MakePolyline({{-200 * M_PI, 100, 0}, {200 * M_PI, 160, 0}}));
  // The line covers 400 pi in x, which is four turns, while it climbs 60. Winding keeps its
  // length.
  EXPECT_NEAR(LengthOf(wound), std::hypot(400 * M_PI, 60), 1e-3);
  // The ring starts at about 1.107 radians, away from the reference at angle 0. Its image can't
  // close on the flat form: it is as long as one turn, about 314.16.
  ZorBody* const ring = Arc(gp_Ax2(gp_Pnt(0, 0, 70), gp::DZ(), gp_Dir(1, 2, 0)), 50, 0, 2 * M_PI);
  const ZorBody* const opened = Map(tube, flat, ring);
  EXPECT_NEAR(LengthOf(opened), 100 * M_PI, 1e-3);
  ExpectCompleteJournal(Journal, {ring}, opened);
}

// Older levels make do with a fixed number of points.
TEST_F(Mapping, OlderLevelsAreNearlyAsGood) {
  Data = ZorTopData(
      ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(ZorQelVersionLevel_UnFoldedAero_Iteratif - 1)),
      Journal);
  ZorBody* const circle = Arc(gp_Ax2(gp::Origin(), gp_Dir(0, -std::sin(0.6), std::cos(0.6)), gp::DX()), 100, 0, M_PI);
  double worst = 0;
  for (const ZorMathPoint& point : PointsOf(Map(Ball(100), FlatBall(100), circle)))
    worst = std::max(worst, std::abs(point.Y - 100 * std::atan(std::tan(0.6) * std::sin(point.X / 100))));
  // The bounds work from both sides: the image has to be usable, yet an exact one would fail too,
  // as it would mean that the older way wasn't taken.
  EXPECT_LT(worst, 0.05);
  EXPECT_GT(worst, 1e-7);
}

// Past the end of a spine that comes back beside the point. Feet farther away than the end didn't count once.
TEST_F(Mapping, FeetFartherAwayThanTheEnd) {
  // Both states are the same sheet, so each point must map to itself. The point (5, -10) lies
  // about 11 from the spine's first end at (0, 0). Its only square foot is at (60, -10) on the
  // last leg, 55 away, and that foot has to win.
  const State sheet{Rectangle(-150, 150, -150, 150), MakePolyline({{70, -100, 0}, {70, 100, 0}}),
                    MakePolyline({{0, 0, 0}, {0, 100, 0}, {60, 100, 0}, {60, -100, 0}})};
  const ZorMathPoint point(5, -10, 0);
  const auto map = [&] {
    const auto unfolding = Prepare(sheet, sheet, MakeVertex(point));
    // The spine turns at right angles, which the check for smooth curves would refuse.
    unfolding->SetActivateC1Check(0);
    unfolding->Run();
    return CellOf<ZorVertex>(unfolding->GetResult())->GetMathPoint();
  };
  ExpectNear(map(), point, 1e-6);
  Data = ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(
                        new ZorSoftwareConfiguration(ZorQelVersionLevel_UnFoldedAero_CheckRefCurves - 1)),
                    Journal);
  EXPECT_EQ(ErrorOf(map), "TopOpInUnFoldedAero_ERR_6909");
}

// Quick or not, it is the same: on arcs, and where sections are none.
TEST_F(Mapping, QuickSectionsAreExact) {
  // The last skin is the outer upper part of a torus, whose outermost circle has radius 100 + 30.
  const State skins[] = {HalfCylinder(100, 100),
                         Ball(100),
                         {Patch(new Geom_ToroidalSurface(gp_Ax3(), 100, 30), 0, 2, 0, 3), Arc(gp::XOY(), 130, 0, 2)}};
  // One flat form serves all three skins though it doesn't fit each of them: the two images are
  // compared only with each other.
  const State flat = FlatBall(100);
  for (const State& skin : skins) {
    ZorUnFoldedAeroDataTransfo data(&Data);
    SetStates(data, skin, flat);
    ASSERT_EQ(data.InitTransfo(), 1);
    const ZorFace* const face = CellOf<ZorFace>(skin.Skin);
    for (const auto& [u, v] : {std::pair(0.2, 0.3), {0.5, 0.8}, {0.9, 0.6}}) {
      const ZorMathPoint point = face->GetSurface()->EvalPoint(face->GetLimits()->GetParam(u, v));
      const double from[] = {point.X, point.Y, point.Z};
      double images[2][3];
      // The flag is also the index of the image, so the slow way fills row 0 and the quick one row
      // 1.
      for (const unsigned char isQuick : {0, 1}) {
        ZorUnFoldedAeroOperator engine(Factory, &Data);
        engine.SetQIntersection(isQuick);
        ZorUnFoldedVertex* foot = nullptr;
        ZorMathVector *flatVector = nullptr, *vector = nullptr;
        EXPECT_EQ(engine.MAPPoint(from, images[isQuick], foot, data, flatVector, vector), RC_MapPointOK);
      }
      ExpectNear({images[1][0], images[1][1], images[1][2]}, {images[0][0], images[0][1], images[0][2]}, 1e-5);
    }
  }
}

// Cut where it passes from face to face of the other skin; what runs out of it stays whole.
TEST_F(Mapping, WiresLieOnTheFacesOfTheOtherSkin) {
  const State folded = HalfCylinder(100, 100);
  // The halves meet at x = 100 and end at 250, short of the 314 that the whole half cylinder would
  // need.
  const TopoDS_Shape halves[] = {BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), 0, 100, 0, 100).Shape(),
                                 BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), 100, 250, 0, 100).Shape()};
  // Sewing makes the two faces share their common border, so that they form one skin.
  BRepBuilderAPI_Sewing sewing;
  for (const TopoDS_Shape& half : halves) sewing.Add(half);
  sewing.Perform();
  const State flat{BodyOf(sewing.SewedShape()), MakePolyline({{0, 0, 0}, {0, 100, 0}})};
  ASSERT_EQ(flat.Skin->GetCells<ZorFace>().Size(), 2);
  // An arc up to angle 2 has its image from x = 50 to 200 and is cut at 100. Up to angle 3 it
  // reaches 300, beyond the skin, and stays a single edge of length 250.
  const auto map = [&](double last) {
    ZorBody* const arc = Arc(gp_Ax2(gp_Pnt(0, 0, 50), gp::DZ()), 100, 0.5, last);
    const ZorBody* const image = Map(folded, flat, arc);
    ExpectCompleteJournal(Journal, {arc}, image);
    EXPECT_NEAR(LengthOf(image), 100 * (last - 0.5), 1e-6);
    return image->GetCells<ZorEdge>();
  };
  const ZorListPtr<ZorEdge> edges = map(2);
  ASSERT_EQ(edges.Size(), 2);
  for (ZorEdge* edge : edges) EXPECT_EQ(edge->GetSupports(flat.Skin).Size(), 1);
  EXPECT_EQ(map(3).Size(), 1);
}

// Down one wall of it, over its floor and up the other wall, however flat the face around it is.
TEST_F(Mapping, SectionsGoThroughPockets) {
  const TopoDS_Shape block = BRepPrimAPI_MakeBox(gp_Pnt(0, 0, -20), gp_Pnt(100, 100, 0)),
                     pocket = BRepPrimAPI_MakeBox(gp_Pnt(40, 30, -10), gp_Pnt(60, 70, 0));
  const ZorBody* const solid = BodyOf(BRepAlgoAPI_Cut(block, pocket).Shape());
  ZorBody* const skin = Factory->CreateBody();
  // The shell of the solid becomes a body of its own, since a skin is wanted here and not a
  // volume.
  skin->AddDomain(solid->GetCells<ZorVolume>()[1]->GetOwnDomains()[1]);
  ZorBody* const line = MakePolyline({{10, 0, 0}, {10, 100, 0}});
  const ZorMathDirection side(1, 0, 0);
  const State folded{skin, line, nullptr, side}, flat{Rectangle(-200, 200, -10, 110), line, nullptr, side};
  // Lengths start at x = 10. To (75, 50, 0) the section runs 30 to the rim, 10 down, 20 over the
  // floor, 10 up and 15 on: 85, so x is 95. At y = 10 it misses the pocket and runs straight for
  // 65. The middle of the floor is 30 + 10 + 10 = 50 away, at x = 60.
  for (const auto& [point, length] : {std::pair(ZorMathPoint(75, 50, 0), 95.0), {{75, 10, 0}, 75.0}, {{50, 50, -10}, 60.0}}) {
    const ZorMathPoint image(length, point.Y, 0);
    ExpectNear(MapPoint(folded, flat, point), image, 1e-6);
    ExpectNear(MapPoint(flat, folded, image), point, 1e-6);
  }
}

// From an edge of a block the vectors tell which of its faces belongs to which side.
TEST_F(Mapping, SidesOfASharpEdge) {
  const ZorBody* const block = BodyOf(BRepPrimAPI_MakeBox(100, 80, 60).Solid());
  ZorBody* const skin = Factory->CreateBody();
  skin->AddDomain(CellOf<ZorVolume>(block)->GetOwnDomains()[1]);
  // The sheet reaches 200 to either side of the line, so the image would fit on the wrong side too
  // and only its position can tell.
  const State flat{Rectangle(0, 100, -200, 200), MakePolyline({{0, 0, 0}, {100, 0, 0}}), nullptr, ZorMathDirection(0, 1, 0)};
  // Turning the reference round swaps its left and right, but the vectors must still decide the
  // side. From (100, 0, 0) with side z the point is (70, 0, 25), and its image is (30, 25, 0) as
  // in the other cases.
  for (const auto& [from, to] : {std::pair(ZorMathPoint(0, 0, 0), ZorMathPoint(100, 0, 0)), {{100, 0, 0}, {0, 0, 0}}})
    for (const ZorMathDirection& side : {ZorMathDirection(0, 1, 0), ZorMathDirection(0, 0, 1)}) {
      const State folded{skin, MakePolyline({from, to}), nullptr, side};
      const ZorMathPoint point = from + (to - from) * 0.3 + side * 25;
      ExpectNear(MapPoint(folded, flat, point), {30, 25, 0}, 1e-6);
      ExpectNear(MapPoint(flat, folded, {30, 25, 0}), point, 1e-6);
    }
}

// Of a wire that begins beside the skin, the part over it is carried, whichever way it runs.
TEST_F(Mapping, APartOfAWireLiesOverTheSkin) {
  ZorBody* const line = MakePolyline({{0, 0, 0}, {100, 0, 0}});
  // The two sheets are alike, so the image keeps y = 50 and loses only the height of 5. Of x from
  // -50 to 40, the stretch from 0 to 40 lies over the skin.
  const State skin{Rectangle(0, 100, 0, 100), line}, sheet{Rectangle(0, 100, 0, 100), line};
  for (ZorBody* const wire : {MakePolyline({{-50, 50, 5}, {40, 50, 5}}), MakePolyline({{40, 50, 5}, {-50, 50, 5}})}) {
    const ZorBody* const image = Map(skin, sheet, wire);
    EXPECT_NEAR(LengthOf(image), 40, 3e-3);
    ExpectCompleteJournal(Journal, {wire}, image);
    for (const ZorMathPoint& point : PointsOf(image)) EXPECT_NEAR(point.Y, 50, 1e-4);
  }
  // A wire with no part over the skin is refused rather than given an empty image.
  EXPECT_EQ(ErrorOf([&] { Map(skin, sheet, MakePolyline({{-50, 50, 5}, {-10, 50, 5}})); }), "TopOpInUnFoldedAero_ERR_6910");
}
