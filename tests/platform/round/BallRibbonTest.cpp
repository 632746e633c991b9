#include "round/BallRibbon.h"

#include <gtest/gtest.h>
#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_CylindricalSurface.hxx>

#include "support/CellShapes.h"

// Areas of ribbons against closed forms: of a torus round which the ball's centre runs, of cylinders, of a cone.

static int FaceAt(const FaceNet& iNet, const gp_Pnt& iPoint) {
  for (int face = 0; face < iNet.GetFaceCount(); face++)
    if (BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(iPoint).Vertex(), iNet.GetFace(face).Face).Value() < 1e-6)
      return face;
  ADD_FAILURE() << "no face there";
  return 0;
}

// Seen from the far side of a pillar the farthest place looks like a foot too.
TEST(FaceNet, FindsTheNearestFootFromAnyOther) {
  const FaceNet net(BRepBuilderAPI_NurbsConvert(MakeCylinder({0, 0, 0}, 20, 30)).Shape(), 1e-3);
  const int wall = FaceAt(net, {20, 0, 15});
  for (const double angle : {0.5, 2.0, 3.5, 5.0}) {
    const gp_Vec out(std::cos(angle), std::sin(angle), 0), up(0, 0, 15);
    for (const double turn : {0.1, 1.5, M_PI}) {
      const gp_Pnt2d near = net.FindFoot(wall, out.Rotated(gp::OZ(), turn) * 20 + up);
      const gp_Pnt2d foot = net.FindFoot(wall, out * 23 + up, &near);
      EXPECT_LT((net.Evaluate(wall, foot).Point - out * 20 - up).Magnitude(), 1e-5) << angle << " from " << turn;
    }
  }
}

// A wall may lie over the seam of its surface, and its borders be drawn in another turn than the surface tells.
TEST(FaceNet, FindsFeetWithinWallsOverASeam) {
  const Handle(Geom_CylindricalSurface) round = new Geom_CylindricalSurface(gp_Ax3(), 20);
  for (const double turn : {0.0, 2 * M_PI}) {
    const FaceNet net(BRepBuilderAPI_MakeFace(round, turn - 1, turn + 1, 0, 30, 1e-7).Face(), 1e-3);
    for (const double angle : {-2.0, -0.5, 0.5, 2.0}) {
      const gp_Pnt2d foot = net.FindFoot(0, gp_Vec(23 * std::cos(angle), 23 * std::sin(angle), 15));
      EXPECT_EQ(net.IsInside(0, foot, 0), std::abs(angle) < 1) << angle << " in the turn from " << turn;
    }
  }
}

static Ribbon MakeRibbonBetween(const FaceNet& iNet, const std::vector<gp_Pnt>& iFaces, RibbonRequest iRequest) {
  for (std::size_t i = 0; i < iFaces.size(); i++) iRequest.Faces[i] = {FaceAt(iNet, iFaces[i])};
  return MakeRibbon(iNet, iRequest);
}

// Of a ball of radius 1 in a right-angled valley along x.
static BallStation MakeStation(double iPlace, double iTurn, double iAside = 0) {
  BallStation station;
  station.Centre = {iPlace, 1 + iAside, 1};
  station.Along = {1, 0, 0};
  station.Radius = 1;
  for (const int wall : {0, 1}) {
    station.Normal[wall] = gp_Vec(0, wall, 1 - wall).Rotated(gp::OX(), iTurn);
    station.Point[wall] = station.Centre - station.Normal[wall];
    station.Speed[wall] = station.Along;
  }
  return station;
}

// Past openings the ball goes in short steps. Beside a patch that turns, a straight one is a spline, too, but with few spans: the
// engine looks at each of them for every edge that it cuts the strip with.
TEST(BallRibbon, StraightPatchesHaveFewSpans) {
  constexpr double length = 20, step = 0.2;
  BallStrip strip;
  strip.Patches.resize(2);
  for (double place = 0; place < length + step / 2; place += step) {
    strip.Patches[0].Stations.push_back(MakeStation(place, 0));
    strip.Patches[0].Length.push_back(place);
  }
  strip.Patches[1] = {{MakeStation(length, 0), MakeStation(length + 1, 0.1)}, {0, 1}};
  const auto surface = Handle(Geom_BSplineSurface)::DownCast(MakeStripSurfaces(strip)[0].Surface);
  ASSERT_FALSE(surface.IsNull());
  EXPECT_LE(surface->NbVKnots(), 6);
  for (const double place : {0.0, 7.3, length})
    for (const double across : {0.0, 0.3, 1.0}) {
      const gp_Pnt point = surface->Value(across, place);
      EXPECT_NEAR(point.X(), place, 1e-9);
      EXPECT_NEAR(std::hypot(point.Y() - 1, point.Z() - 1), 1, 1e-9);
    }
}

// What a ball leaves on a way that all but runs straight is a cylinder, also where the start is off by less than counts, or free:
// no torus so large that a file, which rounds its middle, moves the surface.
TEST(BallRibbon, HardlyBentStripsAreNoTori) {
  constexpr double length = 20, bend = 5e-8;
  const auto makeStrip = [](double iAside, double iSlope, double iBend) {
    BallStrip strip;
    strip.Patches.resize(1);
    for (const double place : {0.0, length / 2, length}) {
      BallStation station = MakeStation(place, 0, place > 0 ? iBend * place * place / 2 : iAside);
      station.Along = {1, place > 0 ? iBend * place : iSlope, 0};
      strip.Patches[0].Stations.push_back(station);
      strip.Patches[0].Length.push_back(place);
    }
    return MakeStripSurfaces(strip)[0].Kind;
  };
  EXPECT_EQ(makeStrip(0, 0, 0), StripSurface::Form::Cylinder);
  EXPECT_EQ(makeStrip(7e-7, -1.2e-7, 0), StripSurface::Form::Cylinder);
  EXPECT_EQ(makeStrip(0, 0, bend), StripSurface::Form::Free);
}

// The tracks lie on their supports, with the edge's own parameter.
static void ExpectSound(const FaceNet& iNet, const Ribbon& iRibbon) {
  ASSERT_FALSE(iRibbon.Cells.Faces.empty());
  EXPECT_TRUE(IsValid(iRibbon.Cells.MakeShell()));
  for (const StripTrack& track : iRibbon.Cells.Tracks) {
    const BRepAdaptor_Curve curve(track.Edge);
    for (const double share : {0.0, 0.31, 0.77, 1.0}) {
      const double param = curve.FirstParameter() + share * (curve.LastParameter() - curve.FirstParameter());
      const gp_Pnt2d place = track.OnSupport->Value(param);
      EXPECT_LT(iNet.GetFace(track.Face).Surface->Value(place.X(), place.Y()).Distance(curve.Value(param)), 1e-3);
    }
  }
}

class BossOnPlate : public testing::Test {
 protected:
  const TopoDS_Shape Solid = Divide(Fuse(MakeBox({-50, -50, -10}, {50, 50, 0}), MakeCylinder({0, 0, 0}, 20, 30)));
  const FaceNet Net{Solid, 1e-3};
  const double Torus = 2 * M_PI * 5 * (25 * M_PI / 2 - 5);  // a quarter of the tube, the centre 25 from the axis
  Ribbon Make(const std::vector<RibbonLimit>& iLimits, const gp_Vec& iHelp) const {
    RibbonRequest request;
    request.Radius = 5;
    request.Limits = iLimits;
    request.Help = iHelp;
    return MakeRibbonBetween(Net, {{45, 45, 0}, {20, 0, 15}}, request);
  }
  // Across the foot at an angle, its engine normal the way round.
  static TopoDS_Face Disk(double iAngle) {
    const gp_Dir round(-std::sin(iAngle), std::cos(iAngle), 0);
    const gp_Pnt middle(22.5 * std::cos(iAngle), 22.5 * std::sin(iAngle), 2.5);
    return BRepBuilderAPI_MakeFace(gp_Pln(middle, round), -4, 4, -4, 4).Face();
  }
};

TEST_F(BossOnPlate, HasATorusAtItsFoot) {
  const Ribbon ribbon = Make({}, {20, 0, 0});
  ExpectSound(Net, ribbon);
  EXPECT_TRUE(ribbon.Way.IsClosed);
  EXPECT_EQ(ribbon.Sign, 1);
  EXPECT_NEAR(Torus, 1076.621, 1e-3);
  EXPECT_NEAR(AreaOf(ribbon.Cells.MakeShell()), Torus, 1e-3);
}

// The wall's halves meet at the edge's ends.
TEST_F(BossOnPlate, ClosesFromAnyStart) {
  for (const int face : {FaceAt(Net, {20, 0, 15}), FaceAt(Net, {-20, 0, 15})})
    for (const int border : Net.GetFace(face).Borders) {
      if (Net.KindOf(Net.GetBorder(border).Edge) != -1) continue;
      for (const double ratio : {0.0, 0.4, 1.0}) {
        const BallRoller roller(Net, 5, 1);
        const BallStrip strip = roller.Roll(roller.StartAtEdge(border, ratio));
        EXPECT_TRUE(strip.IsClosed) << ratio;
        EXPECT_EQ(strip.Patches.size(), 2) << "one for each half of the wall";
        double length = 0;
        for (const BallPatch& patch : strip.Patches) length += patch.Length.back();
        EXPECT_NEAR(length, 2 * M_PI * 25, 1e-3);
      }
    }
}

// A hair beyond the border of the wall's half, on its surface: the ball never gets there again.
TEST_F(BossOnPlate, ClosesFromBesideTheFace) {
  for (const int border : Net.GetFace(FaceAt(Net, {20, 0, 15})).Borders) {
    if (Net.KindOf(Net.GetBorder(border).Edge) != -1) continue;
    for (const double ratio : {0.0, 1.0}) {
      const BallRoller roller(Net, 5, 1);
      BallStation start = roller.StartAtEdge(border, ratio);
      const gp_Vec centre = start.Centre, along = start.Along;
      for (const double away : {1e-3, -1e-3}) {
        ASSERT_TRUE(roller.Touch(start, centre + along * away, along));
        const BallStrip strip = roller.Roll(start);
        EXPECT_TRUE(strip.IsClosed) << ratio << " " << away;
        double length = 0;
        for (const BallPatch& patch : strip.Patches) length += patch.Length.back();
        EXPECT_NEAR(length, 2 * M_PI * 25, 1e-3);
      }
    }
  }
}

TEST_F(BossOnPlate, DisksKeepTheirSides) {
  const double quarter = Torus / 4;
  struct {
    int Sides[2];
    double Area;
  } const cases[] = {{{1, -1}, quarter}, {{-1, 1}, 3 * quarter}, {{0, 0}, quarter}};
  for (const auto& [sides, area] : cases) {
    const Ribbon ribbon = Make({{Disk(0.3), sides[0]}, {Disk(0.3 + M_PI / 2), sides[1]}}, {15, 15, 0});
    ExpectSound(Net, ribbon);
    EXPECT_NEAR(AreaOf(ribbon.Cells.MakeShell()), area, 1e-3);
    EXPECT_EQ(ribbon.Borders.size(), 2);
  }
}

// Past the ends of its supports, up to slanted planes: the area that a cylinder has between them.
TEST(BallRibbon, IsCutBySlantedSkins) {
  const FaceNet net(MakeBox({-40, -30, -30}, {40, 0, 0}), 1e-3);
  RibbonRequest request;
  request.Radius = 5;
  request.Overrun = 4;
  for (const double side : {1, -1})
    request.Limits.push_back(
        {BRepBuilderAPI_MakeFace(gp_Pln({side * 45, -5, -5}, gp_Dir(side, 0, 0.5)), -60, 60, -60, 60).Face(), 0});
  const Ribbon ribbon = MakeRibbonBetween(net, {{0, -15, 0}, {0, 0, -15}}, request);
  ASSERT_FALSE(ribbon.Cells.Faces.empty());
  EXPECT_EQ(ribbon.Sign, -1);
  // Both planes stand at 45 - h/2 in the height h above the axis, which is 5 sin(a) over the quarter: 2 (45 * pi/2 - 5/2) * 5
  EXPECT_NEAR(AreaOf(ribbon.Cells.MakeShell()), 2 * 5 * (45 * M_PI / 2 - 2.5), 1e-3);
  EXPECT_EQ(ribbon.Borders.size(), 2);
}

// Of a chamfered rim: the faces beside the chamfer share no edge.
TEST(BallRibbon, NeedsNoCommonEdge) {
  const TopoDS_Shape block = MakeBox({-50, -50, -30}, {50, 50, 0});
  const FaceNet net(Cut(block, MakeBox({-60, 49, -1}, {60, 60, 10})), 1e-3);
  RibbonRequest request;
  request.Radius = 5;
  request.Sign = -1;
  const Ribbon ribbon = MakeRibbonBetween(net, {{0, 0, 0}, {0, 50, -15}}, request);
  ExpectSound(net, ribbon);
  EXPECT_NEAR(AreaOf(ribbon.Cells.MakeShell()), M_PI / 2 * 5 * 100, 1e-3);
}

TEST(BallRibbon, ConsumesAFace) {
  const TopoDS_Shape block = MakeBox({-50, -50, -30}, {50, 50, 0});
  const FaceNet slot(Cut(block, MakeBox({-60, -5, -10}, {60, 5, 10})), 1e-3);
  const Ribbon half = MakeRibbonBetween(slot, {{0, -5, -2}, {0, 5, -2}, {0, 0, -10}}, {});
  ExpectSound(slot, half);
  EXPECT_EQ(half.Sign, 1);
  EXPECT_NEAR(AreaOf(half.Cells.MakeShell()), M_PI * 5 * 100, 1e-3);

  const FaceNet rib(MakeBox({-50, -3, 0}, {50, 3, 20}), 1e-3);
  const Ribbon top = MakeRibbonBetween(rib, {{0, -3, 10}, {0, 3, 10}, {0, 0, 20}}, {});
  ExpectSound(rib, top);
  EXPECT_EQ(top.Sign, -1);
  EXPECT_NEAR(AreaOf(top.Cells.MakeShell()), M_PI * 3 * 100, 1e-3);
}

// Its walls would meet at the origin.
static TopoDS_Shape MakeOpeningSlot(double iSlope) {
  BRepBuilderAPI_MakePolygon floor({20, -20 * iSlope, 0}, {80, -80 * iSlope, 0}, {80, 80 * iSlope, 0}, {20, 20 * iSlope, 0},
                                   true);
  const TopoDS_Shape tool = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(floor.Wire()), gp_Vec(0, 0, 60)).Shape();
  return Cut(MakeBox({0, -50, -10}, {100, 50, 50}), tool);
}

// There the ball grows, and leaves a part of a cone round the line of its centres.
TEST(BallRibbon, GrowsBetweenWallsThatOpen) {
  const double slope = 0.2, sine = slope / std::sqrt(1 + slope * slope);
  const FaceNet slot(MakeOpeningSlot(slope), 1e-3);
  const Ribbon ribbon = MakeRibbonBetween(slot, {{50, -50 * slope, 40}, {50, 50 * slope, 40}, {50, 0, 0}}, {});
  ExpectSound(slot, ribbon);
  // Seen from the apex, for a centre at x = 1: its distance, that of the contacts, and the angle round the axis between a wall's
  // and the floor's.
  const gp_Vec centre(1, 0, sine), wall = centre + gp_Vec(-sine, std::sqrt(1 - sine * sine), 0) * sine, ground(1, 0, 0);
  const double reach = std::sqrt(centre.SquareMagnitude() - sine * sine) / centre.Magnitude();
  const double angle = (wall ^ centre).Angle(ground ^ centre);
  const double from = ribbon.Way.Patches.front().Stations.front().Centre.Magnitude(),
               to = ribbon.Way.Patches.back().Stations.back().Centre.Magnitude();
  EXPECT_GT(std::abs(to - from), 30);
  const double expected = angle * sine / centre.Magnitude() * std::abs(to * to - from * from) * reach * reach;
  EXPECT_NEAR(AreaOf(ribbon.Cells.MakeShell()), expected, 1e-3 * expected);
  const StripSurface surface = MakeStripSurfaces(ribbon.Way)[0];
  for (const double across : {0.1, 0.4, 0.5, 0.8})
    for (const double along : {0.07, 0.52, 0.93}) {
      const gp_Pnt2d place = surface.PlaceAt(across, along * surface.Length);
      const gp_Vec point(surface.Surface->Value(place.X(), place.Y()).XYZ());
      EXPECT_NEAR(std::sin(point.Angle(centre)), sine / centre.Magnitude(), 1e-6);
    }
}

// On the surfaces of the walls it may go on past the slot's end, but no farther than to where they meet.
TEST(BallRibbon, ShrinksToNothingAtMost) {
  const FaceNet slot(MakeOpeningSlot(0.2), 1e-3);
  BallRoller roller(slot, 10, 1, 3);
  roller.Overrun = 40;
  const std::vector<int> faces[] = {{FaceAt(slot, {50, -10, 40})}, {FaceAt(slot, {50, 10, 40})}, {FaceAt(slot, {50, 0, 0})}};
  const BallStrip strip = roller.Roll(roller.StartBetween(faces, nullptr));
  ASSERT_FALSE(strip.Patches.empty());
  EXPECT_LT(std::min(strip.Patches.front().Stations.front().Centre.X(), strip.Patches.back().Stations.back().Centre.X()), 10);
  for (const BallPatch& patch : strip.Patches)
    for (const BallStation& station : patch.Stations) EXPECT_GT(station.Radius, 0);
}
