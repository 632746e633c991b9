#include "round/SolidRounder.h"

#include <gtest/gtest.h>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeSolid.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepFill.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeHalfSpace.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Ellipse.hxx>
#include <ShapeUpgrade_UnifySameDomain.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <gp_Elips.hxx>

#include <array>
#include <functional>

#include "round/DividedEdges.h"
#include "round/FaceNet.h"
#include "round/MissedRoom.h"
#include "support/CellShapes.h"
#include "support/Models.h"
#include "support/OpenSkin.h"
#include "support/SharpEdges.h"

static TopoDS_Shape MakeOfFaces(const std::vector<TopoDS_Face>& iFaces) {
  BRepBuilderAPI_Sewing sewing;
  for (const TopoDS_Face& face : iFaces) sewing.Add(face);
  sewing.Perform();
  TopoDS_Solid solid = BRepBuilderAPI_MakeSolid(TopoDS::Shell(sewing.SewedShape())).Solid();
  BRepLib::OrientClosedSolid(solid);
  return solid;
}

static TopoDS_Face MakePolygon(const std::vector<gp_Pnt>& iCorners) {
  BRepBuilderAPI_MakePolygon polygon;
  for (const gp_Pnt& corner : iCorners) polygon.Add(corner);
  polygon.Close();
  return BRepBuilderAPI_MakeFace(polygon.Wire()).Face();
}

static TopoDS_Shape MakeOfTriangles(const std::vector<std::array<gp_Pnt, 3>>& iTriangles) {
  std::vector<TopoDS_Face> faces;
  for (const auto& [first, second, third] : iTriangles) faces.push_back(MakePolygon({first, second, third}));
  return MakeOfFaces(faces);
}

static TopoDS_Shape MakeTetrahedron(double iEdge) {
  const double a = iEdge / std::sqrt(8.0);
  const gp_Pnt corners[4] = {{a, a, a}, {a, -a, -a}, {-a, a, -a}, {-a, -a, a}};
  std::vector<std::array<gp_Pnt, 3>> faces;
  for (int k = 0; k < 4; ++k) faces.push_back({corners[k], corners[(k + 1) % 4], corners[(k + 2) % 4]});
  return MakeOfTriangles(faces);
}

static TopoDS_Shape MakeOctahedron(double iEdge) {
  const double a = iEdge / std::sqrt(2.0);
  std::vector<std::array<gp_Pnt, 3>> faces;
  for (const double x : {-a, a})
    for (const double y : {-a, a})
      for (const double z : {-a, a}) faces.push_back({gp_Pnt(x, 0, 0), gp_Pnt(0, y, 0), gp_Pnt(0, 0, z)});
  return MakeOfTriangles(faces);
}

using Choice = std::function<bool(const gp_Pnt& iMiddle)>;

static gp_Pnt MiddleOf(const TopoDS_Edge& iEdge) {
  const BRepAdaptor_Curve curve(iEdge);
  return curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
}

static RoundedSolid Round(const TopoDS_Shape& iSolid, double iRadius, const Choice& iIsAsked, bool iIsGainWanted = false,
                          const SkinCheck& iFindFaults = {}) {
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(iSolid, TopAbs_EDGE, edges);
  std::vector<EdgeToRound> asked;
  for (int k = 1; k <= edges.Extent(); ++k)
    if (const TopoDS_Edge& edge = TopoDS::Edge(edges(k)); iIsAsked(MiddleOf(edge))) asked.push_back({edge, iRadius});
  return RoundEdges(iSolid, asked, iIsGainWanted, iFindFaults);
}

static double MeasureEdges(const TopoDS_Shape& iShape, const Choice& iIsMeant) {
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(iShape, TopAbs_EDGE, edges);
  double length = 0;
  for (int k = 1; k <= edges.Extent(); ++k)
    if (const TopoDS_Edge& edge = TopoDS::Edge(edges(k)); iIsMeant(MiddleOf(edge)))
      length += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(edge));
  return length;
}

static int CountBalls(const TopoDS_Shape& iShape) {
  int balls = 0;
  for (TopExp_Explorer face(iShape, TopAbs_FACE); face.More(); face.Next())
    balls += BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Sphere;
  return balls;
}

static RoundedSolid RoundSharpEdges(const TopoDS_Shape& iSolid, double iRadius, const Choice& iIsAsked = {},
                                    bool iIsGainWanted = false) {
  std::vector<EdgeToRound> sharp;
  const FaceNet net(iSolid, 1e-3);
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
    if (net.KindOf(edge) != 0 && (!iIsAsked || iIsAsked(MiddleOf(net.GetEdge(edge)))))
      sharp.push_back({net.GetEdge(edge), iRadius});
  return RoundEdges(iSolid, sharp, iIsGainWanted);
}

// An edge that is neither smooth nor sharp.
static bool HasKink(const TopoDS_Shape& iShape, double iRadius) {
  const FaceNet net(iShape, 1e-3 * iRadius);
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
    if (net.BordersOf(edge).size() == 2)
      for (const double ratio : {0.02, 0.25, 0.5, 0.75, 0.98}) {
        const double angle = std::abs(net.AngleAt(net.BordersOf(edge)[0], ratio));
        if (angle > SmoothAngle && angle < 0.3) return true;
      }
  return false;
}

struct Half {  // of space, that goes
  gp_Dir Outwards;
  double Away;
};
static TopoDS_Shape MakeBetween(const std::vector<Half>& iHalves, double iInset) {
  TopoDS_Shape solid = MakeBox({-99, -99, -99}, {99, 99, 99});
  for (const auto& [outwards, away] : iHalves) {
    const gp_Pnt at((away - iInset) * outwards.XYZ());
    const TopoDS_Face plane = BRepBuilderAPI_MakeFace(gp_Pln(at, outwards)).Face();
    solid = Cut(solid, BRepPrimAPI_MakeHalfSpace(plane, at.Translated(outwards)).Solid());
  }
  return solid;
}

// All that balls reach which lie inside: the middles of those fill a smaller polyhedron. What they add to that goes by its faces,
// by its edges with their angles, and is one ball more.
TEST(SolidRounder, RoundsCornersOfFourEdges) {
  std::vector<Half> nut{{{0, 0, 1}, 30}, {{0, 0, -1}, 0}}, roof{{{0, 0, -1}, 0}}, askew{{{0, 0, -1}, 0}};
  for (int k = 0; k < 6; ++k) {
    const double x = std::cos(k * M_PI / 3), y = std::sin(k * M_PI / 3);
    nut.insert(nut.end(), {{{x, y, 0}, 40}, {{x, y, 1}, 65 / std::sqrt(2.0)}});
  }
  for (const double side : {-1., 1.}) {  // all through (0, 0, 40)
    roof.insert(roof.end(), {{{side, 0, 1}, 40 / std::sqrt(2.0)}, {{0, side, 2}, 80 / std::sqrt(5.0)}});
    askew.insert(askew.end(), {{{side, 0.2, 1}, 40 / std::sqrt(2.04)}, {{0.3, side, 1 + side / 4}, 0}});
    askew.back().Away = 40 * askew.back().Outwards.Z();
  }
  for (const auto& [halves, radius] : {std::pair(nut, 1.5), {nut, 4.}, {roof, 3.}, {askew, 2.}, {askew, 5.}}) {
    SCOPED_TRACE(radius);
    const TopoDS_Shape middles = MakeBetween(halves, radius);
    double volume = VolumeOf(middles) + AreaOf(middles) * radius + 4 * M_PI / 3 * std::pow(radius, 3);
    const FaceNet net(middles, 1e-3);
    for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
      volume += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(net.GetEdge(edge))) * net.AngleAt(net.BordersOf(edge)[0], 0.5) *
                radius * radius / 2;
    const RoundedSolid rounded = RoundSharpEdges(MakeBetween(halves, 0), radius);
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_FALSE(HasKink(rounded.Shape, radius));
    EXPECT_NEAR(VolumeOf(rounded.Shape), volume, 1e-6 * volume);
  }
}

// What a rounded edge takes away is r r (1 - pi / 4) for each length of a right angle; what is left at the corners is a ball.
TEST(SolidRounder, GivesClosedFormsTheirVolume) {
  const Choice all = [](const gp_Pnt&) { return true; };
  const auto isAtHeight = [](double iHeight) {
    return [iHeight](const gp_Pnt& iMiddle) {
      return std::hypot(iMiddle.X(), iMiddle.Y()) < 21 && std::abs(iMiddle.Z() - iHeight) < 1;
    };
  };
  const double r = 10, side = 100 - 2 * r;
  const double cube = side * side * side + 6 * side * side * r + 3 * side * M_PI * r * r + 4 * M_PI / 3 * r * r * r;
  // Of the tetrahedron the points within r of a smaller one: its faces lie r further in. Between two faces the normals turn by
  // pi - acos(1/3).
  const double inner = 100 - 5 * std::sqrt(24.0), turn = M_PI - std::acos(1.0 / 3);
  const double tetrahedron = inner * inner * inner / std::sqrt(72.0) + std::sqrt(3.0) * inner * inner * 5 +
                             6 * inner * turn / 2 * 25 + 4 * M_PI / 3 * 125;
  // Pappus: the area between a corner and its arc, 25 (1 - pi/4), goes round with its centre of gravity, so far from the corner.
  const double area = 25 * (1 - M_PI / 4), gravity = 5 * (1 - 1 / (6 * (1 - M_PI / 4)));
  const TopoDS_Shape boss = Divide(Fuse(MakeBox({-50, -50, -10}, {50, 50, 0}), MakeCylinder({0, 0, 0}, 20, 40)));
  // Two edges of a corner whose third stays: where both take away, a square with the depth's width, counted once. Round an inner
  // corner that square comes on top.
  const double common = 125 * (5.0 / 3 - M_PI / 2);
  const TopoDS_Shape angle = Cut(MakeBox({-50, -50, 0}, {50, 50, 40}), MakeBox({0, 0, -10}, {60, 60, 50}));
  // A bar of 100 whose section, with that area and outline, has six outer and two inner corners: these are drawn round, then its
  // smooth rims are rounded.
  const auto bar = [common](double iArea, double iOutline) {
    const double rest = 25 * (1 - M_PI / 4), outline = iOutline + 8 * (M_PI / 2 - 2) * 5;
    return 100 * (iArea - 4 * rest) - 2 * outline * rest + 2 * M_PI * common;
  };
  const TopoDS_Shape plate = MakeBox({0, 0, 0}, {100, 100, 50});
  const TopoDS_Shape block = Fuse(MakeBox({-50, -50, -50}, {50, 50, 0}), MakeBox({-20, -20, 0}, {20, 20, 20}));
  const TopoDS_Shape splines = BRepBuilderAPI_NurbsConvert(block).Shape();
  const auto isOneOf = [](const gp_Pnt& iFirst, const gp_Pnt& iSecond) {
    return [=](const gp_Pnt& iMiddle) { return std::min(iMiddle.Distance(iFirst), iMiddle.Distance(iSecond)) < 1e-6; };
  };
  struct {
    const char* Name;
    TopoDS_Shape Solid;
    double Radius;
    Choice IsAsked;
    double Volume;
  } const cases[] = {
      {"cube", MakeBox({0, 0, 0}, {100, 100, 100}), r, all, cube},
      {"tetrahedron", MakeTetrahedron(100), 5, all, tetrahedron},
      {"one edge", MakeBox({0, 0, 0}, {100, 100, 100}), r,
       [](const gp_Pnt& iMiddle) { return iMiddle.X() == 50 && iMiddle.Y() + iMiddle.Z() == 0; },
       1e6 - 100 * 100 * (1 - M_PI / 4)},
      {"mitre", MakeBox({0, 0, 0}, {100, 100, 100}), 5, isOneOf({50, 0, 100}, {0, 50, 100}), 1e6 - 200 * area + common},
      {"mitre in an angle", angle, 5, isOneOf({25, 0, 40}, {0, 25, 40}), 3e5 - 100 * area - common},
      {"edge over a split floor", Cut(Cut(plate, MakeBox({40, 0, 30}, {50, 45, 50})), MakeBox({0, 40, 30}, {100, 50, 50})), 5,
       isOneOf({40, 40, 40}, {50, 40, 40}), 5e5 - 20 * (100 * 10 + 40 * 10) - 2 * 20 * area},
      {"slot little wider than the ball", Cut(plate, MakeBox({40, 0, 20}, {50.5, 100, 50})), 5, all, bar(4685, 360)},
      {"wall whose ends are split from the plate's", Fuse(plate, MakeBox({40, 0, 50}, {60, 100, 80})), 5, all, bar(5600, 360)},
      {"edge that widens spline faces", splines, 5, isOneOf({-20, 0, 0}, {-20, 0, 0}), 5e5 + 32e3 + 40 * area},
      {"foot of a boss", boss, 5, isAtHeight(0), VolumeOf(boss) + 2 * M_PI * area * (20 + gravity)},
      {"rim of a boss", boss, 5, isAtHeight(40), VolumeOf(boss) - 2 * M_PI * area * (20 - gravity)},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Name);
    const RoundedSolid rounded = Round(each.Solid, each.Radius, each.IsAsked);
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_NEAR(VolumeOf(rounded.Shape), each.Volume, 1e-6 * each.Volume);
  }
}

// Where they cross and at their ends one edge waits for the next one all round.
TEST(SolidRounder, RoundsSlotsThatCross) {
  const TopoDS_Shape plate = MakeBox({0, 0, 0}, {100, 100, 50});
  const TopoDS_Shape cross = Cut(Cut(plate, MakeBox({45, 0, 30}, {55, 100, 50})), MakeBox({0, 45, 30}, {100, 55, 50}));
  const RoundedSolid rounded = Round(cross, 2, [](const gp_Pnt&) { return true; });
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(CountSharpEdges(rounded.Shape, 1e-3), 0);
  const double left = VolumeOf(Cut(rounded.Shape, MakeBox({50, -1, -1}, {101, 101, 51})));
  EXPECT_NEAR(left, VolumeOf(rounded.Shape) / 2, 0.1);
  EXPECT_NEAR(left, VolumeOf(Cut(rounded.Shape, MakeBox({-1, 50, -1}, {101, 101, 51}))), 0.1);
}

// The notch puts off the long edges. Rims that were rounded before them would take away the room beside them.
TEST(SolidRounder, RoundsLongEdgesBeforeTheRimsBesideThem) {
  TopoDS_Shape plate = Cut(MakeBox({0, 0, 0}, {200, 50, 100}), MakeBox({160, 25, -1}, {201, 51, 40}));
  for (const double x : {50., 110.}) plate = Cut(plate, MakeCylinder({x, 25, -1}, 10, 102));
  const RoundedSolid rounded = Round(Divide(plate), 9.3, [](const gp_Pnt&) { return true; });
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_TRUE(IsValid(rounded.Shape));
}

// Its round walls are splines, which edges follow less closely in some places than in others.
TEST(SolidRounder, RoundsRimsOfSplineWalls) {
  const TopoDS_Shape part = ReadPart("part-11");
  if (part.IsNull()) GTEST_SKIP() << "the shared models aren't there";
  for (const double radius : {0.1, 0.25, 0.5}) {
    const RoundedSolid rounded = Round(Divide(part), radius, [](const gp_Pnt&) { return true; });
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
  }
}

// The stop is where there is still something to stop at. Of the first two edges the shorter one fades out; the strip along the
// third is longer than the edge, and goes on between other faces.
TEST(SolidRounder, StopsBeforeAnEdgeFadesOut) {
  const struct {
    const char* Part;
    double Radius;
    std::vector<gp_Pnt> Edges;  // their middles
  } cases[] = {{"part-6", 0.809435, {{133.35, 40.96, 139.7}, {134.29, 32.68, 138.76}}},
               {"part-1", 1.4, {{-52.263, -30.172, 100.816}}}};
  for (const auto& [name, radius, middles] : cases) {
    SCOPED_TRACE(name);
    const TopoDS_Shape part = ReadPart(name);
    if (part.IsNull()) GTEST_SKIP() << "the shared models aren't there";
    const RoundedSolid rounded = Round(Divide(part), radius, [&](const gp_Pnt& iMiddle) {
      return std::ranges::any_of(middles, [&](const gp_Pnt& iPoint) { return iPoint.Distance(iMiddle) < 0.01; });
    });
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
  }
}

// A bar with a bevel, bent by a hundred-thousandth: both contacts of a ball pass the bend, one a millionth of a millimetre before
// the other.
TEST(SolidRounder, PassesBendsThatAreHardlyThere) {
  const gp_Vec parts[] = {{20, 0, -2e-4}, {20, 0, 0}};
  const std::vector<gp_Pnt> section{{0, 0, 0.5}, {0, 0.5, 0}, {0, 10, 0}, {0, 10, 8}, {0, 0, 8}};
  BRepBuilderAPI_Sewing sewing;
  gp_Vec start;
  const auto addEnd = [&] {
    BRepBuilderAPI_MakePolygon outline;
    for (const gp_Pnt& corner : section) outline.Add(corner.Translated(start));
    outline.Close();
    sewing.Add(BRepBuilderAPI_MakeFace(outline.Wire()));
  };
  addEnd();
  for (const gp_Vec& part : parts) {
    for (std::size_t i = 0; i < section.size(); ++i) {
      const gp_Pnt first = section[i].Translated(start), second = section[(i + 1) % section.size()].Translated(start);
      sewing.Add(BRepBuilderAPI_MakeFace(
          BRepBuilderAPI_MakePolygon(first, second, second.Translated(part), first.Translated(part), true).Wire()));
    }
    start += part;
  }
  addEnd();
  sewing.Perform();
  TopoDS_Solid bar = BRepBuilderAPI_MakeSolid(TopoDS::Shell(sewing.SewedShape())).Solid();
  BRepLib::OrientClosedSolid(bar);
  const RoundedSolid rounded = RoundSharpEdges(bar, 0.5);
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_TRUE(IsValid(rounded.Shape));
  for (TopExp_Explorer edge(rounded.Shape, TopAbs_EDGE); edge.More(); edge.Next())
    EXPECT_GT(GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(TopoDS::Edge(edge.Current()))), 1e-3);
}

// Two walls that meet at less than a ten-thousandth of a degree, with a round between them that is narrower than what sewing
// moves.
TEST(SolidRounder, PassesFacesWithoutWidth) {
  const double turn = 4e-7, wallY = 10;
  const gp_Ax2 round(gp_Pnt(20, wallY + 1, 0), gp::DZ(), gp_Dir(0, -1, 0));
  const Handle(Geom_Circle) arc = new Geom_Circle(round, 1);
  const TopoDS_Edge bend = BRepBuilderAPI_MakeEdge(arc, 0, turn);
  const gp_Pnt from = arc->Value(0), to = arc->Value(turn), end(40, to.Y() + 20 * std::tan(turn), 0);
  BRepBuilderAPI_MakeWire foot(BRepBuilderAPI_MakeEdge(gp_Pnt(0, wallY, 0), from));
  foot.Add(bend);
  foot.Add(BRepBuilderAPI_MakeEdge(to, end));
  foot.Add(BRepBuilderAPI_MakeEdge(end, gp_Pnt(40, 20, 0)));
  foot.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(40, 20, 0), gp_Pnt(0, 20, 0)));
  foot.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(0, 20, 0), gp_Pnt(0, wallY, 0)));
  for (const bool isPocket : {false, true}) {
    const TopoDS_Shape post = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(foot.Wire()), gp_Vec(0, 0, 1.2));
    const TopoDS_Shape solid = isPocket ? BRepAlgoAPI_Cut(MakeBox({-5, 5, -5}, {45, 25, 1.2}), post).Shape() : post;
    const RoundedSolid rounded = Round(solid, 1, [&](const gp_Pnt& iMiddle) {
      const bool isOnRim = iMiddle.X() > -5 && iMiddle.X() < 45 && iMiddle.Y() > 5 && iMiddle.Y() < 25;
      return isOnRim && std::abs(iMiddle.Z() - (isPocket ? 0 : 1.2)) < 1e-6;
    });
    EXPECT_TRUE(rounded.Left.empty()) << isPocket;
    EXPECT_TRUE(BRepCheck_Analyzer(rounded.Shape).IsValid()) << isPocket;
    const double change = 100 * (1 - M_PI / 4) - 4 * (5. / 3 - M_PI / 2);  // less where the corners are mitred
    EXPECT_NEAR(VolumeOf(rounded.Shape) - VolumeOf(solid), isPocket ? change : -change, 1e-3) << isPocket;
  }
}

// Where the corner of a post stands on a ridge. The flat face at the end of such a strip would be narrower than what sewing
// moves.
TEST(SolidRounder, DoesNotStopOnEdgesThatHardlyTurn) {
  const struct {
    double Height;  // of a ridge between slopes 20 wide
    bool IsRounded;
  } cases[] = {{1, false}, {3, true}};
  for (const auto& [height, isRounded] : cases) {
    BRepBuilderAPI_MakePolygon outline;
    for (const gp_Pnt& corner : {gp_Pnt(0, 0, 0), {40, 0, 0}, {40, 0, 10}, {20, 0, 10 + height}, {0, 0, 10}}) outline.Add(corner);
    outline.Close();
    const TopoDS_Shape roof = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()), gp_Vec(0, 40, 0)).Shape();
    const TopoDS_Wire diamond = BRepBuilderAPI_MakePolygon({20, 15, 5}, {25, 20, 5}, {20, 25, 5}, {15, 20, 5}, true);
    const TopoDS_Shape post = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(diamond), gp_Vec(0, 0, 15)).Shape();
    const RoundedSolid rounded = Round(Divide(Fuse(roof, post)), 0.5, [&](const gp_Pnt& iMiddle) {
      return std::abs(iMiddle.X() - 20) < 1e-6 && std::abs(iMiddle.Z() - 10 - height) < 1e-6 && iMiddle.Y() > 1;
    });
    EXPECT_EQ(rounded.Left.empty(), isRounded) << height;
    EXPECT_TRUE(IsValid(rounded.Shape)) << height;
  }
}

// The ball in a slender tip leaves nearly half of itself.
TEST(SolidRounder, RoundsSharpTips) {
  const gp_Pnt tip(3, 3, 27), feet[3] = {{0, 0, 0}, {12, 0, 0}, {0, 9, 0}};  // over the middle of the circle within
  std::vector<std::array<gp_Pnt, 3>> faces{{feet[0], feet[1], feet[2]}};
  for (int k = 0; k < 3; ++k) faces.push_back({feet[k], feet[(k + 1) % 3], tip});
  const double radius = 0.3, lean = std::atan(3.0 / 27);
  const RoundedSolid rounded = Round(MakeOfTriangles(faces), radius, [](const gp_Pnt& iMiddle) { return iMiddle.Z() > 1; });
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_NEAR(BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(tip).Vertex(), rounded.Shape).Value(),
              radius / std::sin(lean) - radius, 1e-6);
}

// A block whose top bends down beside y = 0, less and less until it is flat at x = 40.
static TopoDS_Shape MakeFadingEdge() {
  TColgp_Array2OfPnt poles(1, 3, 1, 2);
  for (int i = 1; i <= 3; ++i)
    for (int j = 1; j <= 2; ++j) poles(i, j) = gp_Pnt(20 * (i - 1), 20 * (j - 1), i == 1 && j == 2 ? -15 : 0);
  const TopoDS_Face bent = BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), 1e-7).Face();
  const TopoDS_Shape below = BRepPrimAPI_MakePrism(bent, gp_Vec(0, 0, -20)).Shape();
  ShapeUpgrade_UnifySameDomain unify(Fuse(Fuse(below, MakeBox({0, -20, -20}, {80, 0, 0})), MakeBox({40, 0, -20}, {80, 20, 0})));
  unify.Build();
  return unify.Shape();
}

TEST(SolidRounder, StripsRunOutWithTheirEdge) {
  const auto isOnTop = [](const gp_Pnt& iPoint) {
    return iPoint.X() > 1 && iPoint.X() < 79 && std::abs(iPoint.Y()) < 19 && iPoint.Z() > -15;
  };
  for (const double radius : {2., 5., 12.}) {
    const RoundedSolid rounded = Round(MakeFadingEdge(), radius, isOnTop);
    EXPECT_TRUE(rounded.Left.empty()) << radius;
    EXPECT_TRUE(IsValid(rounded.Shape)) << radius;
    const FaceNet net(rounded.Shape, 1e-3);
    for (int edge = 0; edge < net.GetEdgeCount(); ++edge) {
      if (net.BordersOf(edge).empty()) continue;  // nothing but the point
      EXPECT_TRUE(!isOnTop(MiddleOf(net.GetEdge(edge))) || net.IsSmooth(net.BordersOf(edge)[0])) << radius;
    }
  }
}

// A wall with an old fillet at its foot, on the front half of a floor whose back half is given.
static TopoDS_Shape MakeWallOnFloor(const TopoDS_Shape& iBackHalf) {
  const double old = 7;
  const TopoDS_Shape foot = Cut(MakeBox({20 - old, -50, 0}, {20, 0, old}),
                                BRepPrimAPI_MakeCylinder(gp_Ax2({20 - old, -60, old}, {0, 1, 0}), old, 80).Shape());
  const TopoDS_Shape floor = Fuse(MakeBox({-50, -50, -20}, {50, 0, 0}), iBackHalf);
  ShapeUpgrade_UnifySameDomain unify(Fuse(Fuse(floor, MakeBox({20, -50, 0}, {50, 0, 20})), foot));
  unify.Build();
  return unify.Shape();
}

// Where an old fillet runs out on the floor, its rim and the floor's edge begin at one point, with nothing between them. The
// rounding of both goes on into the strips beyond without a kink, also where the old fillet turns nearly as tightly as the ball.
TEST(SolidRounder, StepsOfOldFilletsEndSmoothly) {
  const TopoDS_Shape solid = MakeWallOnFloor(MakeBox({-50, 0, -20}, {50, 50, 0}));
  const auto isAtWall = [](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Y()) < 1e-3 && iMiddle.X() < 40 && iMiddle.X() > 10 && iMiddle.Z() > -1 && iMiddle.Z() < 19;
  };
  for (const double radius : {0.5, 1., 2.}) {
    const RoundedSolid rounded = Round(solid, radius, isAtWall);
    EXPECT_TRUE(rounded.Left.empty()) << radius;
    EXPECT_TRUE(IsValid(rounded.Shape)) << radius;
    EXPECT_FALSE(HasKink(rounded.Shape, radius)) << radius;
  }
}

// The same where the floor's back half bends down, right behind the end of the old fillet or farther away.
TEST(SolidRounder, StepsFollowFloorsThatBend) {
  const auto isAtWall = [](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Y()) < 1e-3 && iMiddle.X() < 40 && iMiddle.X() > 10 && std::abs(iMiddle.Z()) < 19;
  };
  for (const auto& [from, bend] : {std::pair(13.2, 4.), {13.2, 8.}, {14., 4.}, {14., 15.}, {15., 8.}}) {
    const TopoDS_Shape tube = BRepPrimAPI_MakeCylinder(gp_Ax2({from, 0, -bend}, {0, 1, 0}), bend, 50).Shape();
    const TopoDS_Shape below = Fuse(MakeBox({-50, 0, -20}, {from, 50, 0}), MakeBox({from - 1, 0, -20}, {from + bend, 50, -bend}));
    const RoundedSolid rounded = Round(MakeWallOnFloor(Fuse(below, tube)), 2, isAtWall, true);
    EXPECT_TRUE(rounded.Left.empty()) << from << " " << bend;
    EXPECT_TRUE(IsValid(rounded.Shape)) << from << " " << bend;
    EXPECT_FALSE(HasKink(rounded.Shape, 2)) << from << " " << bend;
  }
}

// A boss stands flush on the wall, and a little over the strip's border. There the strip has hardly left the wall.
TEST(SolidRounder, KeepsWallsOffStripsThatHardlyLeaveThem) {
  const double radius = 5;
  const auto isInCorner = [](const gp_Pnt& iMiddle) { return std::abs(iMiddle.X()) + std::abs(iMiddle.Y()) < 1e-3; };
  for (const double overlap : {0.16, 0.3}) {
    ShapeUpgrade_UnifySameDomain unify(Fuse(Fuse(MakeBox({-50, -50, 0}, {50, 0, 40}), MakeBox({0, 0, 0}, {50, 50, 40})),
                                            MakeBox({-40, -20, 40}, {overlap - radius, 0, 50})));
    unify.Build();
    const RoundedSolid rounded = Round(unify.Shape(), radius, isInCorner);
    EXPECT_TRUE(rounded.Left.empty()) << overlap;
    EXPECT_TRUE(IsValid(rounded.Shape)) << overlap;
    EXPECT_FALSE(HasKink(rounded.Shape, radius)) << overlap;
  }
}

// The pocket's corners are tighter than the ball, and its wall is too low for both fillets: along the floor the ball rolls on the
// fillet of the rim, as far as the corners let it.
TEST(SolidRounder, RoundsAPocketBetweenItsCorners) {
  const auto isInPocket = [](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.X() - 30) < 10.1 && std::abs(iMiddle.Y() - 25) < 10.1 && iMiddle.Z() > 15;
  };
  const TopoDS_Shape pocket = Cut(MakeBox({0, 0, 0}, {60, 50, 20}), MakeBox({20, 15, 16}, {40, 35, 30}));
  const RoundedSolid corners =
      Round(pocket, 2, [&](const gp_Pnt& iMiddle) { return isInPocket(iMiddle) && std::abs(iMiddle.Z() - 18) < 0.1; });
  ASSERT_TRUE(corners.Left.empty());
  const RoundedSolid rounded =
      Round(corners.Shape, 3, [&](const gp_Pnt& iMiddle) { return isInPocket(iMiddle) && std::abs(iMiddle.Z() - 18) > 1; });
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(rounded.Left.size(), 4u);
  for (const TopoDS_Edge& edge : rounded.Left) {  // in the corners of the floor
    const gp_Pnt middle = MiddleOf(edge);
    EXPECT_LT(gp_Pnt(std::abs(middle.X() - 30), std::abs(middle.Y() - 25), middle.Z()).Distance({10, 10, 16}), 1);
  }
}

// Round corners of a pocket or a boss: as round as the ball they stay, tighter ones get its radius.
TEST(SolidRounder, TurnsInTightCorners) {
  const double r = 3, depth = 9;
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {60, 40, 20});
  const Choice isInside = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.X() - 30, iMiddle.Y() - 20) < 17; };
  const Choice isUpright = [&](const gp_Pnt& iMiddle) {
    return isInside(iMiddle) && std::abs(std::abs(iMiddle.Z() - 20) - depth / 2) < 1e-3;
  };
  for (const TopoDS_Shape& solid :
       {Cut(block, MakeBox({18, 12, 20 - depth}, {42, 28, 20})), Fuse(block, MakeBox({18, 12, 20}, {42, 28, 20 + depth}))}) {
    const double expected = VolumeOf(Round(solid, r, isInside).Shape);
    for (const double corner : {0.3 * r, r}) {
      const TopoDS_Shape cornered = Round(solid, corner, isUpright).Shape;
      std::vector<EdgeToRound> rims;
      const FaceNet net(cornered, 1e-3);
      for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
        if (net.KindOf(edge) != 0 && isInside(MiddleOf(net.GetEdge(edge)))) rims.push_back({net.GetEdge(edge), r});
      ASSERT_EQ(rims.size(), 16u);
      const RoundedSolid rounded = RoundEdges(cornered, rims, corner < r);
      EXPECT_TRUE(IsValid(rounded.Shape)) << corner;
      EXPECT_TRUE(rounded.Left.empty()) << corner;
      EXPECT_NEAR(VolumeOf(rounded.Shape), expected, 1e-3) << corner;
    }
  }
}

// A rim with one sharp corner, or one where the ball turns on the spot: its strip ends on itself. Uprights that are rounded
// before make the rims smooth; a strip's area goes round them by its centre of gravity.
TEST(SolidRounder, RoundsRimsThatEndOnThemselves) {
  const double r = 5, side = 60, height = 40, rest = 1 - M_PI / 4, area = r * r * rest, gravity = r * (1 - 1 / (6 * rest));
  for (const double corner : {0.0, r}) {
    const auto radiusAt = [&](const gp_Pnt& iMiddle) { return iMiddle.X() + iMiddle.Y() < 1 ? corner : 1.6 * r; };
    TopoDS_Shape solid = MakeBox({0, 0, 0}, {side, side, height});
    double expected = side * side * height;
    for (const gp_Pnt& upright : {gp_Pnt(0, 0, 20), gp_Pnt(side, 0, 20), gp_Pnt(0, side, 20), gp_Pnt(side, side, 20)}) {
      const double radius = radiusAt(upright), turn = M_PI / 2 * (radius - gravity);
      expected += 4 * std::max(radius, r) * area;  // where both rims have no straight part
      if (radius > 0) {
        solid = Round(solid, radius, [&](const gp_Pnt& iMiddle) { return iMiddle.Distance(upright) < 1e-6; }).Shape;
        expected -= radius * radius * rest * height + 2 * turn * area;
      } else {
        expected -= area * (height - 2 * r) + 2 * r * r * r * (1 - M_PI / 6);
      }
    }
    expected -= 8 * side * area;
    const RoundedSolid rounded = RoundSharpEdges(solid, r);
    EXPECT_TRUE(rounded.Left.empty()) << corner;
    EXPECT_TRUE(IsValid(rounded.Shape)) << corner;
    EXPECT_NEAR(VolumeOf(rounded.Shape), expected, 1e-6 * expected) << corner;
  }
}

// Beside the seam between two faces of one cylinder: what a strip doesn't reach stays.
TEST(SolidRounder, KeepsHolesInFacesWithASeam) {
  const TopoDS_Shape plain = Cut(MakeCylinder({0, 0, 0}, 20, 40), MakeBox({-30, -30, -1}, {30, -10, 41}));
  const TopoDS_Shape holed = Cut(plain, MakeBox({-3, 5, 15}, {3, 25, 25}));
  const Choice isAsked = [](const gp_Pnt& iMiddle) { return iMiddle.Distance({-std::sqrt(300), -10, 20}) < 1e-6; };
  const auto change = [&](const TopoDS_Shape& iSolid) { return VolumeOf(Round(iSolid, 1, isAsked).Shape) - VolumeOf(iSolid); };
  EXPECT_LT(change(plain), -1);
  EXPECT_NEAR(change(holed), change(plain), 1e-3);
}

// Edges that were rounded into the walls of a notch end there in a point, from which a rim runs to the next corner: each strip
// waits for one that waits for it.
TEST(SolidRounder, PartsStripsThatWaitForEachOther) {
  const TopoDS_Shape notched = Cut(MakeBox({0, 0, 0}, {60, 40, 20}), MakeBox({20, -1, -1}, {40, 10, 21}));
  const auto isBlended = [](const gp_Pnt& iMiddle) {
    return std::min(iMiddle.Distance({20, 5, 20}), iMiddle.Distance({40, 5, 0})) < 1e-6;
  };
  const TopoDS_Shape blended = Round(notched, 3, isBlended).Shape;
  const RoundedSolid rounded = RoundSharpEdges(blended, 0.1);
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(CountSharpEdges(rounded.Shape, 1e-3), 0);
}

// Where a third wall leans two strips don't end on each other: one ends on that wall, and only the other one stops.
TEST(SolidRounder, StopsOneStripAtALeaningEdge) {
  BRepBuilderAPI_MakePolygon section(gp_Pnt(0, 0, 0), gp_Pnt(40, 0, 0), gp_Pnt(40, 0, 20), gp_Pnt(10, 0, 20), true);
  const TopoDS_Shape wedge = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()).Face(), gp_Vec(0, 40, 0)).Shape();
  const RoundedSolid rounded = Round(wedge, 3, [](const gp_Pnt& iMiddle) {
    return std::min(iMiddle.Distance({25, 0, 20}), iMiddle.Distance({10, 20, 20})) < 1e-6;
  });
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_TRUE(IsValid(rounded.Shape));
  const FaceNet net(rounded.Shape, 1e-3);
  int planes = 0;
  for (int face = 0; face < net.GetFaceCount(); ++face) planes += net.GetFace(face).Surface->GetType() == GeomAbs_Plane;
  EXPECT_EQ(planes, 6 + 1);
}

// Round walls that begin on the edge of a flat one, or go on into it: strips end on the surface of the one beyond the end of the
// other. Where a flat one runs into a round one aslant the ball turns on the spot.
TEST(SolidRounder, RoundsWhereRoundWallsMeetFlatOnes) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {60, 40, 20});
  const std::pair<const char*, TopoDS_Shape> cases[] = {
      {"boss half on the edge", Fuse(block, MakeCylinder({30, 40, 10}, 8, 20))},
      {"lower round end", Fuse(block, MakeCylinder({60, 20, 0}, 20, 12))},
      {"rib from a boss to the end", Fuse(Fuse(block, MakeCylinder({15, 20, 10}, 6, 25)), MakeBox({15, 18, 10}, {60, 22, 30}))}};
  for (const auto& [name, solid] : cases) {
    SCOPED_TRACE(name);
    const TopoDS_Shape divided = Divide(solid);
    const RoundedSolid rounded = RoundSharpEdges(divided, 1);
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_EQ(CountSharpEdges(rounded.Shape, 1e-3), 0);
  }
}

// The floor of a narrow hole and the top of a thin pin, also where these are cones, down or up by 45 degrees.
TEST(SolidRounder, ClosesNarrowHolesWithHalfABall) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {40, 40, 20});
  const double radius = 2.5, wedge = M_PI / 3 * radius * radius * radius;
  const double besideCone = M_PI * (std::sqrt(0.5) - 2.0 / 3) * radius * radius * radius;
  const auto makeCone = [&](double iHeight, const gp_Dir& iWay) {
    return BRepPrimAPI_MakeCone(gp_Ax2({20, 20, iHeight}, iWay), radius, 0, radius).Shape();
  };
  const struct {
    TopoDS_Shape Solid;
    double Height, Change;
  } cases[] = {{Cut(block, MakeCylinder({20, 20, 10}, radius, 20)), 10, wedge},
               {Fuse(block, MakeCylinder({20, 20, 10}, radius, 20)), 30, -wedge},
               {Cut(Cut(block, MakeCylinder({20, 20, 10}, radius, 20)), makeCone(10, -gp::DZ())), 10, besideCone},
               {Fuse(Fuse(block, MakeCylinder({20, 20, 10}, radius, 20)), makeCone(30, gp::DZ())), 30, -besideCone}};
  for (const auto& [solid, height, change] : cases) {
    const auto isRim = [&](const gp_Pnt& iMiddle) { return iMiddle.Distance({20, 20, height}) < 3; };
    const RoundedSolid rounded = RoundSharpEdges(Divide(solid), 3, isRim, true);
    EXPECT_TRUE(rounded.Left.empty()) << height;
    EXPECT_TRUE(IsValid(rounded.Shape)) << height;
    EXPECT_NEAR(VolumeOf(rounded.Shape), VolumeOf(solid) + change, 1e-3) << height;
  }
  // Where the pin's foot is rounded the half ball would begin on that.
  const auto isFoot = [](const gp_Pnt& iMiddle) { return iMiddle.Distance({20, 20, 20}) < 3; };
  const TopoDS_Shape pin = Divide(Fuse(block, MakeCylinder({20, 20, 10}, radius, 14.5))),
                     footed = Divide(Round(pin, 2.1, isFoot).Shape);
  const RoundedSolid rounded = Round(
      footed, 3, [](const gp_Pnt& iMiddle) { return iMiddle.Z() > 24.4; }, true);
  EXPECT_FALSE(HasKink(rounded.Shape, radius));
}

// The ball would touch the floor beyond its border, and the new face fold back over it.
TEST(SolidRounder, LeavesTaperedHolesNarrowerThanTheBall) {
  const TopoDS_Shape hole = BRepPrimAPI_MakeCone(gp_Ax2({20, 20, 20}, gp::DZ()), 4, 5, 10).Shape();
  const auto isRim = [](const gp_Pnt& iMiddle) {
    return iMiddle.Distance({20, 20, 20}) < 4.1 || iMiddle.Distance({20, 20, 30}) < 5.1;
  };
  const TopoDS_Shape rounded = Round(Divide(Cut(MakeBox({0, 0, 0}, {40, 40, 30}), hole)), 9, isRim, true).Shape;
  const FaceNet net(rounded, 1e-3);
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge) EXPECT_LT(std::abs(net.AngleAt(net.BordersOf(edge)[0], 0.5)), 2);
}

// A wall that is missing between round corners: strips along both rims end where these do. What borders the skin then goes round
// the place of the wall, with a quarter of the ball at each corner.
TEST(SolidRounder, EndsWhereTheWallsOfASkinDo) {
  const double length = 60, height = 20, corner = 6, radius = 1.5;
  const TopoDS_Shape solid = Round(MakeBox({0, 0, 0}, {length, 40, height}), corner, [&](const gp_Pnt& iMiddle) {
                               return std::abs(iMiddle.Z() - height / 2) < 1e-6;
                             }).Shape;
  const TopoDS_Shape skin = OpenSkin(solid, [](const TopoDS_Face& iFace) { return FindPointInside(iFace)->Point.Y() <= 1e-6; });
  const RoundedSolid rounded = Round(skin, radius, [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - height / 2) > height / 2 - 1e-6 && iMiddle.Y() > 1e-6;
  });
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(CountSharpEdges(rounded.Shape, 1e-3), 0);
  const FaceNet net(rounded.Shape, 1e-3);
  double border = 0;
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
    if (net.BordersOf(edge).size() == 1) border += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(net.GetEdge(edge)));
  EXPECT_NEAR(border, 2 * (length - 2 * corner) + 2 * height + 2 * M_PI * radius, 1e-4);
}

// A slot or a rib from a width of 6 to one of 20. Where it is too narrow for the ball, that touches both walls and the floor, or
// the top, with the radius that it finds there.
TEST(SolidRounder, RoundsNarrowEndsAsAWhole) {
  const double radius = 8, height = 30, length = 100;
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {100, length, 50});
  const auto makeWedge = [&](double iHeight) {
    BRepBuilderAPI_MakePolygon floor({47, 0, iHeight}, {53, 0, iHeight}, {60, length, iHeight}, {40, length, iHeight}, true);
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(floor.Wire()), gp_Vec(0, 0, height)).Shape();
  };
  const struct {
    TopoDS_Shape Solid;
    double Height, Sign;
  } cases[] = {{Cut(block, makeWedge(50 - height / 2)), 50 - height / 2, 1},
               {Fuse(block, makeWedge(50)), 50 + height, -1},
               {Cut(block, makeWedge(50 - height / 2)), 50 - height / 2, 1}};  // what fills the first one does here, too
  for (const auto& [solid, at, sign] : cases) {
    const RoundedSolid rounded = Round(solid, radius, [&](const gp_Pnt& iMiddle) {
      return std::abs(iMiddle.Z() - at) < 1e-6 && std::abs(iMiddle.Y() - length / 2) < 1e-6;
    });
    EXPECT_TRUE(rounded.Left.empty()) << at;
    EXPECT_TRUE(IsValid(rounded.Shape)) << at;
    const TopoDS_Shape skin = TopExp_Explorer(rounded.Shape, TopAbs_SHELL).Current();
    for (const double y : {5., 30., 60.}) {
      const double fitting = (3 + 0.07 * y) / std::hypot(1, 0.07);
      const TopoDS_Shape centre = BRepBuilderAPI_MakeVertex({50, y, at + sign * fitting}).Shape();
      EXPECT_NEAR(BRepExtrema_DistShapeShape(centre, skin).Value(), fitting, 1e-3) << at << " " << y;
    }
  }
}

// One edge of an octahedron gets a stop at either end. With a large ball most of the edge stays, and the stops have longer
// borders than what goes.
TEST(SolidRounder, LeavesOutStripsThatBringMoreSharpEdgeThanTheyTake) {
  const TopoDS_Shape solid = MakeOctahedron(20);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(solid, TopAbs_EDGE, edges);
  for (const double radius : {2.0, 12.0}) {
    SCOPED_TRACE(radius);
    const std::vector<EdgeToRound> asked{{TopoDS::Edge(edges(1)), radius}};
    const TopoDS_Shape rounded = RoundEdges(solid, asked).Shape;
    EXPECT_FALSE(rounded.IsSame(solid));
    EXPECT_TRUE(IsValid(rounded));
    EXPECT_EQ(RoundEdges(solid, asked, true).Shape.IsSame(solid), radius > 10);
  }
}

// The rim of the hole in the middle is said to be spoilt as soon as it is round. The others stay as they were sewn.
TEST(SolidRounder, TakesBackWhatSpoilsTheSkin) {
  TopoDS_Shape solid = MakeBox({0, 0, 0}, {60, 20, 10});
  for (const double x : {10.0, 30.0, 50.0}) solid = Cut(solid, MakeCylinder({x, 10, -5}, 4, 20));
  solid = Divide(solid);
  std::vector<EdgeToRound> rims;
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(solid, TopAbs_EDGE, edges);
  for (int k = 1; k <= edges.Extent(); ++k)
    if (const gp_Pnt middle = MiddleOf(TopoDS::Edge(edges(k)));
        middle.Z() > 9 && std::abs(middle.X() - 30) < 29 && std::abs(middle.Y() - 10) < 9)
      rims.push_back({TopoDS::Edge(edges(k)), 1});
  const auto isRound = [](const TopoDS_Shape& iShape, double iX) {
    const TopoDS_Vertex rim = BRepBuilderAPI_MakeVertex(gp_Pnt(iX + 4, 10, 10));
    return BRepExtrema_DistShapeShape(rim, iShape).Value() > 0.2;
  };
  int checks = 0;
  const RoundedSolid rounded = RoundEdges(solid, rims, true, [&](const TopoDS_Shape& iShape) {
    ++checks;
    return isRound(iShape, 30) ? std::optional(std::vector{gp_Pnt(34.3, 10, 9.7)}) : std::nullopt;
  });
  EXPECT_TRUE(rounded.IsSound);
  EXPECT_EQ(checks, 2);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_TRUE(isRound(rounded.Shape, 10) && isRound(rounded.Shape, 50));
  EXPECT_FALSE(isRound(rounded.Shape, 30));
  const auto blameAll = [](const TopoDS_Shape&) { return std::optional(std::vector<gp_Pnt>()); };
  EXPECT_FALSE(RoundEdges(solid, rims, true, blameAll).IsSound);
}

// One corner of a pocket, tighter than the ball, may not get its radius. Nobody asked for the edges beside it, along which it
// would.
TEST(SolidRounder, TakesBackWideTurns) {
  const double r = 3, corner = 0.3 * r, inset = corner * (1 - std::sqrt(0.5));
  const TopoDS_Shape pocket = Cut(MakeBox({0, 0, 0}, {60, 40, 20}), MakeBox({18, 12, 11}, {42, 28, 20}));
  const Choice isInside = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.X() - 30, iMiddle.Y() - 20) < 17; };
  const TopoDS_Shape cornered = Round(pocket, corner, [&](const gp_Pnt& iMiddle) {
                                  return isInside(iMiddle) && std::abs(iMiddle.Z() - 15.5) < 1e-3;
                                }).Shape;
  const FaceNet net(cornered, 1e-3);
  std::vector<EdgeToRound> rims;
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
    if (net.KindOf(edge) != 0 && isInside(MiddleOf(net.GetEdge(edge)))) rims.push_back({net.GetEdge(edge), r});
  const gp_Pnt kept(18 + inset, 12 + inset, 15.5), wide(42 - inset, 28 - inset, 15.5);
  const auto isThere = [](const TopoDS_Shape& iShape, const gp_Pnt& iPlace) {
    return BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(iPlace).Vertex(), iShape).Value() < 1e-3;
  };
  int checks = 0;
  const RoundedSolid rounded = RoundEdges(cornered, rims, true, [&](const TopoDS_Shape& iShape) {
    ++checks;
    return isThere(iShape, kept) ? std::nullopt : std::optional(std::vector{kept});
  });
  EXPECT_TRUE(rounded.IsSound);
  EXPECT_LE(checks, 3);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_TRUE(isThere(rounded.Shape, kept));
  EXPECT_FALSE(isThere(rounded.Shape, wide));
}

// A block stands on the floor, so near the wall that the ball can't pass: up to there, and beyond it, the edge is rounded.
TEST(SolidRounder, GoesOnBeyondWhatIsInTheWay) {
  const double length = 60, radius = 2;
  const TopoDS_Shape corner = Fuse(MakeBox({0, 0, 0}, {length, 20, 5}), MakeBox({0, -5, 0}, {length, 0, 20}));
  const TopoDS_Shape solid = Divide(Fuse(corner, MakeBox({25, 0.5, 5}, {35, 10, 12})));
  const gp_Pnt middle(length / 2, 0, 5);
  const RoundedSolid rounded = Round(
      solid, radius, [&](const gp_Pnt& iMiddle) { return iMiddle.IsEqual(middle, 1e-6); }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const double free = length - 10 - 2 * radius, added = VolumeOf(rounded.Shape) - VolumeOf(solid);
  EXPECT_NEAR(added / ((1 - M_PI / 4) * radius * radius), free, 0.5 * radius);
}

// Two blocks leave the ball half a radius between them: that piece is rounded as well, but for a skin that it would spoil. The
// others don't go with it, and reach the ends of the edge. A sound skin is looked at once, when all is done.
TEST(SolidRounder, RoundsShortStretchesUnlessTheySpoilTheSkin) {
  const double radius = 2, change = (1 - M_PI / 4) * radius * radius, leaning = 0.32;  // a stop adds that
  const TopoDS_Shape corner = Fuse(MakeBox({0, 0, 0}, {60, 20, 5}), MakeBox({0, -5, 0}, {60, 0, 20}));
  const TopoDS_Shape solid = Divide(Fuse(Fuse(corner, MakeBox({20, 0.5, 5}, {28, 10, 12})), MakeBox({33, 0.5, 5}, {41, 10, 12})));
  const gp_Pnt between(30.5, 0.2, 5.2);
  for (const bool isSpoiling : {false, true}) {
    int checks = 0;
    const SkinCheck check = [&](const TopoDS_Shape& iShape) -> std::optional<std::vector<gp_Pnt>> {
      ++checks;
      const bool isFilled = BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(between), iShape).Value() == 0;
      return isSpoiling && isFilled ? std::optional(std::vector{between}) : std::nullopt;
    };
    const RoundedSolid rounded = Round(
        solid, radius,
        [](const gp_Pnt& iMiddle) {
          return iMiddle.IsEqual({30, 0, 5}, 1e-6);
        },
        true, check);
    EXPECT_TRUE(IsValid(rounded.Shape) && rounded.IsSound);
    EXPECT_NEAR((VolumeOf(rounded.Shape) - VolumeOf(solid)) / change, isSpoiling ? 35 + 2 * leaning : 36 + 4 * leaning, 0.2);
    EXPECT_EQ(checks == 1, !isSpoiling);
  }
}

// Of a plate's inner corner the upright edge comes first, then those that run round it. A check that can't tell where these spoil
// the skin takes back no more than them.
TEST(SolidRounder, GoesBackWithoutAPlaceToBlame) {
  const double radius = 2, height = 10;
  const TopoDS_Shape solid = Divide(Fuse(MakeBox({0, 0, 0}, {20, 10, height}), MakeBox({0, 0, 0}, {10, 20, height})));
  const gp_Pnt upright(10, 10, height / 2), above(15, 10, height), beside(10, 15, height);
  const SkinCheck check = [&](const TopoDS_Shape& iShape) {
    const bool isSharp = BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(above), iShape).Value() < 1e-6;
    return isSharp ? std::nullopt : std::optional<std::vector<gp_Pnt>>(std::in_place);
  };
  const auto isAsked = [&](const gp_Pnt& iMiddle) {
    return std::ranges::any_of(std::array{upright, above, beside}, [&](const gp_Pnt& iAt) { return iMiddle.IsEqual(iAt, 1e-6); });
  };
  const RoundedSolid rounded = Round(solid, radius, isAsked, true, check);
  EXPECT_TRUE(IsValid(rounded.Shape) && rounded.IsSound);
  EXPECT_NEAR(VolumeOf(rounded.Shape) - VolumeOf(solid), (1 - M_PI / 4) * radius * radius * height, 1e-3);
}

// Where a strip stops before a block, the edge stays sharp from well beyond the ball's last place on. Also at the foot of a
// slope, where the edge is flatter, and somewhat less far where it is nearly flat.
TEST(SolidRounder, StopsOfStretchesLeanFarAhead) {
  const double radius = 2, block = 10;
  struct Foot {
    double Turn, ToBlock, Lean;  // the last in radii
  };
  for (const auto& [turn, toBlock, lean] : {Foot{M_PI / 2, 0.5, 0.2}, Foot{M_PI / 3, 0.5, 0.2}, Foot{M_PI / 8, 0.1, 0.1}}) {
    const gp_Pnt top(0, -15 * std::cos(turn), 5 + 15 * std::sin(turn));
    const TopoDS_Face side = MakePolygon({{0, 20, 0}, {0, 20, 5}, {0, 0, 5}, top, {0, -20, top.Z()}, {0, -20, 0}});
    const TopoDS_Shape corner = BRepPrimAPI_MakePrism(side, gp_Vec(60, 0, 0)).Shape();
    const TopoDS_Shape solid = Divide(Fuse(corner, MakeBox({25, toBlock, 5}, {25 + block, 10, 12})));
    const auto isInCorner = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z() - 5) < 1e-6; };
    const RoundedSolid rounded = Round(solid, radius, isInCorner, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_LT(MeasureEdges(rounded.Shape, isInCorner), block + 2 * radius - 2 * lean * radius) << turn;
  }
}

// However little room they leave it, and wherever that is: the edge doesn't go on sharp past it.
TEST(SolidRounder, FindsRoomBetweenTwoObstacles) {
  const double radius = 2, room = 0.16 * radius;
  const TopoDS_Shape corner = Fuse(MakeBox({0, 0, 0}, {60, 20, 5}), MakeBox({0, -5, 0}, {60, 0, 20}));
  for (const double middle : {30.0, 30.2, 30.4, 30.6}) {
    const double away = radius + room / 2;
    const TopoDS_Shape blocks = Fuse(MakeBox({middle - away - 8, 0.5, 5}, {middle - away, 10, 12}),
                                     MakeBox({middle + away, 0.5, 5}, {middle + away + 8, 10, 12}));
    const auto isInCorner = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z() - 5) < 1e-6; };
    const RoundedSolid rounded = Round(Divide(Fuse(corner, blocks)), radius, isInCorner, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    const auto isBetween = [&](const gp_Pnt& iMiddle) {
      return isInCorner(iMiddle) && std::abs(iMiddle.X() - middle) < room / 2;
    };
    EXPECT_EQ(MeasureEdges(rounded.Shape, isBetween), 0) << middle;
  }
}

// The same round a column on a slope, where the ball runs aslant to the edge. What is in the way touches it from above.
TEST(SolidRounder, FindsRoomAslantToTheEdge) {
  const double radius = 2, room = 0.25 * radius, column = 10, slope = 0.6, turn = 1.4;
  const gp_Vec up(-std::sin(slope), 0, std::cos(slope)), rise(up.Z(), 0, -up.X());
  const auto cornerAt = [&](double iAlong, double iAcross) { return gp_Pnt(0, iAcross, 0).Translated(rise * iAlong); };
  const TopoDS_Face plane = MakePolygon({cornerAt(-40, -30), cornerAt(40, -30), cornerAt(40, 30), cornerAt(-40, 30)});
  const auto raise = [&](double iHeight) { return BRepPrimAPI_MakePrism(plane, up * iHeight).Shape(); };
  const double from = radius + room / 2, to = from + 9;
  gp_Trsf turned;
  turned.SetRotation(gp::OZ(), turn);
  const TopoDS_Shape blocks = BRepBuilderAPI_Transform(
      Fuse(MakeBox({5, -to, -30}, {column + 12, -from, 60}), MakeBox({5, from, -30}, {column + 12, to, 60})), turned);
  const TopoDS_Shape below = BRepAlgoAPI_Common(MakeCylinder({0, 0, -60}, column + 5, 120), raise(0.3 * radius)).Shape();
  const TopoDS_Shape around = Cut(Cut(blocks, MakeCylinder({0, 0, -60}, column + 0.3 * radius, 120)), below);
  const TopoDS_Shape solid = Fuse(Fuse(raise(-10), around), MakeCylinder({0, 0, -2}, column, 40));
  const auto isAtFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(gp_Vec(iMiddle.XYZ()) * up) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - column) < 1e-6;
  };
  const RoundedSolid rounded = Round(Divide(solid), radius, isAtFoot, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const double near = column + 0.05 * radius, beside = turn - 0.1;  // the edge is that far round from the ball
  const gp_Pnt between(near * std::cos(beside), near * std::sin(beside),
                       near * std::cos(beside) * std::tan(slope) + 0.05 * radius);
  EXPECT_GT(BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(between), solid).Value(), 0);
  EXPECT_EQ(BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(between), rounded.Shape).Value(), 0);
}

// Between two pits the tip of an engraved arrow comes just past where the ball rests: on both sides of that it has room.
TEST(SolidRounder, FindsRoomBesideNarrowOpenings) {
  const double radius = 2, pits = 24, bottom = 4.6, tip = 0.97 * radius;
  const TopoDS_Shape corner = Fuse(MakeBox({0, 0, 0}, {60, 20, 5}), MakeBox({0, -5, 0}, {60, 0, 20}));
  const TopoDS_Face arrow = MakePolygon({{30.4, tip, bottom}, {31.1, tip + 0.7, bottom}, {29.7, tip + 0.7, bottom}});
  const TopoDS_Shape holes =
      Fuse(Fuse(MakeBox({28.9 - pits / 2, 1, bottom}, {28.9, 5, 5}), MakeBox({31.9, 1, bottom}, {31.9 + pits / 2, 5, 5})),
           BRepPrimAPI_MakePrism(arrow, gp_Vec(0, 0, 5 - bottom)).Shape());
  const auto isInCorner = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z() - 5) < 1e-6; };
  const RoundedSolid rounded = Round(Divide(Cut(corner, holes)), radius, isInCorner, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(MeasureEdges(rounded.Shape, isInCorner), pits + 0.5 * radius);
}

// The same where the floor is in two pieces that meet just before the block: no more stays than the ball can't reach.
TEST(SolidRounder, StripsGoOnFromWhereOthersStopped) {
  const double length = 60, radius = 2, block = 25;
  for (const double before : {0.2 * radius, 0.7 * radius, 1.2 * radius}) {
    const double joint = block - radius - before;
    const TopoDS_Shape floor = Fuse(MakeBox({0, 0, 0}, {joint, 20, 5}), MakeBox({joint, 0, 0}, {length, 20, 5}));
    const TopoDS_Shape corner = Fuse(floor, MakeBox({0, -5, 0}, {length, 0, 20}));
    const TopoDS_Shape solid = Divide(Fuse(corner, MakeBox({block, 0.5, 5}, {35, 10, 12})));
    const auto isInCorner = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z() - 5) < 1e-6; };
    const RoundedSolid rounded = Round(solid, radius, isInCorner, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_LT(MeasureEdges(rounded.Shape, isInCorner), 10 + radius + 0.1 * radius) << before;
  }
}

// Beside the last strips the ball has room for one more, between curved walls.
TEST(SolidRounder, LooksAgainBesideTheLastStrips) {
  const gp_Pnt rest(-1.45, -9.6304, 3.4767);
  const RoundedSolid rounded = Round(
      Divide(MakeRandomSolid(30026)), 0.3, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(MeasureEdges(rounded.Shape, [&](const gp_Pnt& iMiddle) { return iMiddle.Distance(rest) < 0.01; }), 0);
}

// Where another strip ended, but the next one can't go on from its last ball, that stops beside it, though it is short.
TEST(SolidRounder, ShortStripsStopBesideTheEndsOfOthers) {
  const gp_Pnt rest(3.371, -1.492, 8.94);
  const RoundedSolid rounded = Round(
      Divide(MakeRandomSolid(30029)), 0.7, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(MeasureEdges(rounded.Shape, [&](const gp_Pnt& iMiddle) { return iMiddle.Distance(rest) < 0.01; }), 0);
}

static double MeasureSharpEdges(const TopoDS_Shape& iShape, const Choice& iIsMeant = {}) {
  const FaceNet net(iShape, 1e-3);
  double length = 0;
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
    if (net.KindOf(edge) != 0 && (!iIsMeant || iIsMeant(MiddleOf(net.GetEdge(edge)))))
      length += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(net.GetEdge(edge)));
  return length;
}

// A strip that has to stop before another one is made after that: then it gets as far as there is room.
TEST(SolidRounder, StripsThatStopBeforeOthersComeLater) {
  const TopoDS_Shape rounded = RoundSharpEdges(Divide(MakeRandomSolid(111)), 0.8, {}, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  EXPECT_LT(MeasureSharpEdges(rounded), 35);  // else it would be 42
}

// One on an edge shorter than half a ball that stops at both ends would take of the edges beside it.
TEST(SolidRounder, ShortStripsBetweenStopsComeLater) {
  const auto isNear = [](const gp_Pnt& iMiddle) { return iMiddle.Distance({-6, -6, -6}) < 7; };
  const TopoDS_Shape rounded = RoundSharpEdges(Divide(MakeRandomSolid(51)), 3, isNear, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  EXPECT_LT(MeasureSharpEdges(rounded), 205);  // else it would be 216
}

// Nor does one on a very short edge, here of a slit between a rib and its wall, come before the longer foot below it: it would
// take most of that, also where the foot waits for the edge below the rib, which the ball can't follow up to the wall.
TEST(SolidRounder, ShortStripsComeAfterLongerOnesThatWait) {
  const double radius = 2, height = 2.4, thickness = 1.7, slit = 0.5;
  const TopoDS_Shape wall = MakeBox({-5, -20, -10}, {0, 20, 20});
  const TopoDS_Shape rib = Fuse(MakeBox({0, 0, 0}, {12, thickness, 8}), MakeBox({5, 0, 0}, {12, 8, 8}));
  const TopoDS_Face side = MakePolygon({{0, -1, height - 0.5}, {0, 3, height + 1.5}, {0, 3, 9}, {0, -1, 9}});
  const TopoDS_Shape solid = Cut(Fuse(wall, rib), BRepPrimAPI_MakePrism(side, gp_Vec(slit, 0, 0)).Shape());
  const RoundedSolid rounded = RoundSharpEdges(Divide(solid), radius, {}, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  BRepClass3d_SolidClassifier inFoot(rounded.Shape, {0.1 * radius, -0.1 * radius, height / 2 + 0.2}, 1e-6);
  EXPECT_EQ(inFoot.State(), TopAbs_IN);
}

// Round the foot of a rib one corner of the strip would lie over a hole. Only there do the edges stay sharp: the strips on both
// sides lean up to that corner.
TEST(SolidRounder, ALostCornerLeavesTheOthers) {
  const double radius = 2, along = 8, wide = 1.2;
  const TopoDS_Shape rib = Fuse(MakeBox({0, 0, 0}, {30, 30, 5}), MakeBox({10, 10, 5}, {10 + along, 10 + wide, 12}));
  const TopoDS_Shape solid = Divide(Cut(rib, MakeCylinder({8.7, 5, -1}, 3.1, 10)));
  const auto isAtFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - 5) < 1e-6 &&
           std::max(std::abs(iMiddle.X() - 14) - along / 2, std::abs(iMiddle.Y() - 10.6) - wide / 2) < 1e-6;
  };
  const RoundedSolid rounded = Round(solid, radius, isAtFoot, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(MeasureEdges(rounded.Shape, isAtFoot), 0.04 * radius);
}

// The floor has a sink beside the foot of a wall, which the ball can't pass: its rim cuts the ball's track at two places.
struct FootBesideSink {
  static constexpr double Radius = 2, Sink = 3, Away = 4.2;
  const double Half = std::sqrt(Sink * Sink - (Away - Radius) * (Away - Radius));  // from the middle to these places
  const TopoDS_Shape Corner = Fuse(MakeBox({0, 0, 0}, {60, 20, 5}), MakeBox({0, -5, 0}, {60, 0, 20}));  // before it is sunk

  double MeasureSharp(const TopoDS_Shape& iCorner) const {  // once it is sunk and rounded
    const TopoDS_Shape solid = Divide(Cut(iCorner, BRepPrimAPI_MakeCone(gp_Ax2({30, Away, 5}, {0, 0, -1}), Sink, 1, 3).Solid()));
    const auto isInCorner = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z() - 5) < 1e-6; };
    const RoundedSolid rounded = Round(solid, Radius, isInCorner, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    return MeasureEdges(rounded.Shape, isInCorner);
  }
};

// The edge stays sharp only between these places, also where the strips get to an inlay just before them.
TEST(SolidRounder, StopsLeanOverTheirEdge) {
  const FootBesideSink foot;
  const double rest = foot.Half + 0.05;
  for (const TopoDS_Shape& floor : {foot.Corner, Fuse(foot.Corner, MakeBox({30 - rest, 1.8, 1}, {30 + rest, 2.2, 5}))})
    EXPECT_LT(foot.MeasureSharp(floor), 2 * foot.Half);
}

// A roof's ridge, seen from below, ends at a round opening that is narrower than the ball: the walls end there before the edge
// does. The stop leans as far over the rest as they reach.
TEST(SolidRounder, StopsLeanUpToWhatIsJustAhead) {
  const double radius = 2, bend = 0.8, above = 0.3;
  const TopoDS_Face gable = MakePolygon({{0, 0, 0}, {0, -6, -6}, {0, 6, -6}});
  const TopoDS_Shape roof = Cut(MakeBox({0, -8, -5}, {20, 8, 4}), BRepPrimAPI_MakePrism(gable, gp_Vec(20, 0, 0)).Shape());
  const gp_Ax2 across({0, -9, above - bend}, gp::DY());
  const TopoDS_Shape opening =
      Fuse(BRepPrimAPI_MakeCylinder(across, bend, 18).Shape(), MakeBox({-1, -9, -6}, {bend, 9, above - bend}));
  const auto isRidge = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z()) < 1e-6; };
  const RoundedSolid rounded = Round(Divide(Cut(roof, opening)), radius, isRidge, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const double end = std::sqrt(bend * bend - (bend - above) * (bend - above));
  EXPECT_LT(MeasureEdges(rounded.Shape, isRidge), bend - end);
}

// Round a pin between two walls the strip is shorter along the pin than the ball's way, and one of its ends lies just where the
// pin's skin and its foot are in two pieces: its stops lean there, too. Beside a thick pin the strip has to go on farther for
// that.
TEST(SolidRounder, StopsLeanRoundPins) {
  const double radius = 2, away = radius + 0.02;
  const TopoDS_Shape walls = Fuse(MakeBox({-20, away, 0}, {20, 20, 20}), MakeBox({-20, -20, 0}, {-away, 20, 20}));
  const TopoDS_Shape floor = Fuse(MakeBox({-20, -20, -5}, {20, 20, 0}), walls);
  for (const double pin : {1.5, 1.9, 2.0}) {
    const auto isAtFoot = [&](const gp_Pnt& iMiddle) {
      return std::abs(iMiddle.Z()) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - pin) < 1e-6;
    };
    const RoundedSolid rounded = Round(Divide(Fuse(floor, MakeCylinder({0, 0, -2}, pin, 30))), radius, isAtFoot, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    const double noRoom = 1.5 * M_PI * pin;
    EXPECT_LT(MeasureEdges(rounded.Shape, isAtFoot), noRoom - 2 * 0.5 * radius) << pin;
  }
}

// A pin stands on a wall just above the fillet at the wall's foot, which is hardly wider than the ball. That can't get under the
// pin: in the fillet it turns away along it, and no other strip goes on round the pin's foot.
TEST(SolidRounder, StopsLeanWhereTheBallTurnsAway) {
  const double radius = 2, hollow = 2.1, pin = 1.1, height = 3.35;
  const TopoDS_Shape corner =
      Fuse(Fuse(MakeBox({0, 0, 0}, {5, 20, 12}), MakeBox({0, 0, -3}, {15, 20, 0})), MakeBox({5, 0, 0}, {5 + hollow, 20, hollow}));
  const TopoDS_Shape filled =
      Cut(corner, BRepPrimAPI_MakeCylinder(gp_Ax2({5 + hollow, -1, hollow}, gp::DY()), hollow, 22).Shape());
  const TopoDS_Shape solid = Fuse(filled, BRepPrimAPI_MakeCylinder(gp_Ax2({4, 10, height}, gp::DX()), pin, 5.1).Shape());
  const auto isAtFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.X() - 5) < 1e-6 && std::abs(std::hypot(iMiddle.Y() - 10, iMiddle.Z() - height) - pin) < 1e-3;
  };
  const RoundedSolid rounded = Round(Divide(solid), radius, isAtFoot, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const double withoutRoom = pin * 2 * std::acos((height - hollow) / (pin + radius));
  EXPECT_LT(MeasureEdges(rounded.Shape, isAtFoot), withoutRoom - 0.3 * radius);
}

// The floor has holes, too, whose corners lie just where the strips stop. There they are narrower than any step along a stop's
// border. The floor may go on smoothly into the hole on one side of that.
TEST(SolidRounder, StopsKeepClearOfCornersOfHoles) {
  const FootBesideSink foot;
  for (const auto& [ahead, isRimRound] : {std::pair(0.06, false), std::pair(0.02, true)}) {
    TopoDS_Shape floor = foot.Corner;
    for (const double side : {-1.0, 1.0}) {
      const gp_Pnt tip(30 + side * (foot.Half + ahead), 1.083, -1);
      const gp_Vec rim(-0.3 * side, 0.1, 0);
      const TopoDS_Face hole = MakePolygon({tip, tip.Translated(rim), tip.Translated({-0.3 * side, -0.1, 0})});
      floor = Cut(floor, BRepPrimAPI_MakePrism(hole, gp_Vec(0, 0, 10)).Shape());
      const gp_Pnt middle = tip.Translated(rim / 2 + gp_Vec(0, 0, 6));
      const auto isRim = [&](const gp_Pnt& iMiddle) { return iMiddle.Distance(middle) < 1e-6; };
      if (isRimRound) floor = Round(Divide(floor), 0.05, isRim).Shape;
    }
    EXPECT_LT(foot.MeasureSharp(floor), 2 * foot.Half + 0.1 * foot.Radius) << isRimRound;
  }
}

// Something interrupts the edge at the foot of a wall: a bore, with a groove in the floor or in the wall alone, a rib lower than
// the strip, or a post thinner than it. One strip runs on along both sides, up to that.
TEST(SolidRounder, RunsOnPastWhatInterruptsItsEdge) {
  const double radius = 2;
  const TopoDS_Shape corner = Fuse(MakeBox({0, 0, -5}, {40, 20, 0}), MakeBox({0, -5, -5}, {40, 0, 15}));
  const gp_Ax2 along({0, radius, radius}, {1, 0, 0});
  const TopoDS_Shape bar = Cut(MakeBox({0, 0, 0}, {40, radius, radius}), BRepPrimAPI_MakeCylinder(along, radius, 40).Shape());
  const TopoDS_Shape bore = BRepPrimAPI_MakeCylinder(gp_Ax2({18, -10, -0.3}, {0, 1, 0}), 1.6, 40).Shape();
  const TopoDS_Shape rib = MakeBox({18, 0, 0}, {20, 20, 1}), post = MakeBox({18, 0, 0}, {20, 1, 10});
  const std::pair<TopoDS_Shape, TopoDS_Shape> cases[] = {
      {Cut(corner, bore), bore},
      {Cut(corner, BRepAlgoAPI_Common(bore, MakeBox({0, -9, -9}, {40, 0, 9}))), bore},
      {Fuse(corner, rib), rib},
      {Fuse(corner, post), post}};
  for (const auto& [solid, inTheWay] : cases) {
    const RoundedSolid rounded = Round(
        Divide(solid), radius, [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z()) < 1e-6; }, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_NEAR(VolumeOf(rounded.Shape), VolumeOf(solid) + VolumeOf(Cut(bar, inTheWay)), 1e-3);
  }
}

// A rib ends over a hole, whose rim bulges between the edge at the rib's foot and the ball's track. Past that a stop has no
// place, and right behind it ends the strip.
TEST(SolidRounder, StopsAreAsNearAsARimLetsThem) {
  const double radius = 2, hole = 4.4;
  const TopoDS_Shape plate = Cut(MakeBox({-20, -10, -5}, {20, 30, 0}), MakeCylinder({0, 0, -6}, hole, 10));
  for (const double beside : {0.5, 0.7, 0.9, 1.1, 1.3}) {
    const TopoDS_Shape solid = Divide(Fuse(plate, MakeBox({-beside - 1, 0, 0}, {-beside, 25, 10})));
    const double end = std::sqrt(hole * hole - beside * beside);
    const auto isAtFoot = [&](const gp_Pnt& iMiddle) {
      return std::hypot(iMiddle.X() + beside, iMiddle.Z()) < 1e-6 && iMiddle.Y() > end;
    };
    const RoundedSolid rounded = Round(solid, radius, isAtFoot, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_LT(MeasureEdges(rounded.Shape, isAtFoot), hole - end + 0.05 * radius) << beside;
  }
}

// How far new splines end from their vertices.
static double FindFarthestEnd(const TopoDS_Shape& iRounded, const TopoDS_Shape& iSolid) {
  TopTools_IndexedMapOfShape old;
  TopExp::MapShapes(iSolid, TopAbs_EDGE, old);
  double farthest = -1;
  for (TopExp_Explorer found(iRounded, TopAbs_EDGE); found.More(); found.Next()) {
    const TopoDS_Edge edge = TopoDS::Edge(found.Current().Oriented(TopAbs_FORWARD));
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, from, to);
    if (!curve->IsKind(STANDARD_TYPE(Geom_BSplineCurve)) || old.Contains(edge)) continue;
    farthest = std::max({farthest, curve->Value(from).Distance(BRep_Tool::Pnt(TopExp::FirstVertex(edge))),
                         curve->Value(to).Distance(BRep_Tool::Pnt(TopExp::LastVertex(edge)))});
  }
  return farthest;
}

// A stop's border touches the walls that the ball rests on. If it ended only near its vertex it could cross them beside that, and
// the solid would come back invalid from a file. Beside a cone the strip itself is known less exactly.
TEST(SolidRounder, BordersOfStopsEndInTheirVertices) {
  const double radius = 2;
  const auto makeCylinder = [](const gp_Pnt& iFrom, const gp_Dir& iAxis, double iRadius) {
    return BRepPrimAPI_MakeCylinder(gp_Ax2(iFrom, iAxis), iRadius, 24).Shape();
  };
  const TopoDS_Shape bored = Cut(MakeBox({-10, -10, -10}, {10, 10, 0}), MakeCylinder({0, 0, -5}, 4, 10));
  const TopoDS_Shape crossed = Divide(Cut(bored, makeCylinder({-12, 1, -5.95}, gp::DX(), 1.4)));
  const auto isOnFloor = [](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Z() + 5) < 1e-6; };
  const TopoDS_Shape fluted = Cut(BRepPrimAPI_MakeCone(14, 13.265, 12).Shape(), makeCylinder({14.52, 0, -1}, gp::DZ(), 1.725));
  const gp_Dir outwards(std::cos(0.3), std::sin(0.3), 0);
  const TopoDS_Shape cone = Divide(Cut(fluted, makeCylinder(gp_Pnt(0, 0, 4).Translated(10 * gp_Vec(outwards)), outwards, 3)));
  const auto isAtFlute = [](const gp_Pnt& iMiddle) {
    return std::hypot(iMiddle.X() - 13.43, iMiddle.Y() - 1.34) < 0.4 && iMiddle.Z() > 0 && iMiddle.Z() < 12;
  };
  for (const auto& [solid, isAsked] : {std::pair<TopoDS_Shape, Choice>{crossed, isOnFloor}, {cone, isAtFlute}}) {
    const double farthest = FindFarthestEnd(Round(solid, radius, isAsked, true).Shape, solid);
    EXPECT_GE(farthest, 0);
    EXPECT_LT(farthest, 1e-12);
  }
}

// In a bore hardly wider than the ball that runs round the floor many times as fast as its centre moves. Another bore takes half
// of the floor: the rest is rounded as far as the ball rests on it.
TEST(SolidRounder, StopsOnTheFloorOfANarrowBore) {
  const double radius = 2, bore = 2.05, across = 1.4, below = 0.95, beside = 1;
  const TopoDS_Shape bored = Cut(MakeBox({-10, -10, -10}, {10, 10, 0}), MakeCylinder({0, 0, -5}, bore, 10));
  const gp_Ax2 way({-12, beside, -5 - below}, {1, 0, 0});
  const TopoDS_Shape solid = Divide(Cut(bored, BRepPrimAPI_MakeCylinder(way, across, 24).Shape()));
  const auto isOnFloor = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() + 5) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - bore) < 1e-3;
  };
  const RoundedSolid rounded = Round(solid, radius, isOnFloor, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const double rim = std::sqrt(across * across - below * below) - beside;  // away from the middle
  const double free = 2 * bore * std::acos(rim / (bore - radius));
  EXPECT_LT(MeasureEdges(rounded.Shape, isOnFloor), MeasureEdges(solid, isOnFloor) - free + 0.1 * radius);
}

// Four low ribs lean against a post. Between them the ball rests on the post and the side of a rib, but along the rib's foot it
// leaves that side before it gets to the end: only there the strips of a corner stop.
TEST(SolidRounder, RoundsCornersBetweenRibsThatSlope) {
  const double radius = 2, post = 2.4, half = 0.6, end = 4.7, high = 6, low = 0.4;
  TopoDS_Shape body = Fuse(MakeBox({-15, -15, -5}, {15, 15, 0}), MakeCylinder({0, 0, -1}, post, 11));
  BRepBuilderAPI_MakePolygon side;
  for (const gp_Pnt& corner :
       {gp_Pnt(0, -half, -1), gp_Pnt(end, -half, -1), gp_Pnt(end, -half, low), gp_Pnt(post, -half, high), gp_Pnt(0, -half, high)})
    side.Add(corner);
  side.Close();
  const TopoDS_Shape rib = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(side.Wire()).Face(), gp_Vec(0, 2 * half, 0)).Shape();
  for (int k = 0; k < 4; ++k) {
    gp_Trsf turn;
    turn.SetRotation(gp::OZ(), k * M_PI / 2);
    body = Fuse(body, BRepBuilderAPI_Transform(rib, turn, true).Shape());
  }
  const TopoDS_Shape solid = Divide(body);
  const RoundedSolid rounded = Round(
      solid, radius, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const auto isAtFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z()) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - post) < 1e-3;
  };
  EXPECT_EQ(MeasureEdges(rounded.Shape, isAtFoot), 0);
}

// A hole is in the ball's way, and a pocket farther on. The strips on both sides of the hole come as near to it.
TEST(SolidRounder, StopsLeanOnBothSidesOfAHole) {
  const double radius = 5, hole = 15;
  const TopoDS_Shape plate = Cut(MakeBox({0, 0, 0}, {90, 40, 20}), MakeBox({50, 3, 10}, {85, 30, 30}));
  const auto isOnEdge = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z() - 20) < 1e-6; };
  const RoundedSolid rounded = Round(Divide(Cut(plate, MakeCylinder({hole, 7, -1}, 3, 30))), radius, isOnEdge, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const auto isBesideHole = [&](const gp_Pnt& iMiddle) { return isOnEdge(iMiddle) && std::abs(iMiddle.X() - hole) < radius; };
  const double left = MeasureEdges(rounded.Shape, isBesideHole);
  EXPECT_GT(left, 0);
  EXPECT_NEAR(left, 2 * MeasureEdges(Cut(rounded.Shape, MakeBox({hole, -1, -1}, {91, 41, 21})), isOnEdge), 0.02 * radius);
}

// A bore with a flat side, in which the ball lies almost against the round one: hardly anything is left between that and the end
// of the strip, which stops where a slot takes the flat side.
TEST(SolidRounder, StopsInHollowsAboutAsRoundAsTheBall) {
  const double radius = 2, bore = 2.8, flat = 1.4, high = 12, slot = 8, beside = std::sqrt(bore * bore - flat * flat);
  const TopoDS_Shape pin = Cut(MakeCylinder({0, 0, -1}, bore, high + 2), MakeBox({-5, -5, -2}, {-flat, 5, high + 3}));
  const TopoDS_Shape solid = Divide(Cut(Cut(MakeBox({-8, -8, 0}, {8, 8, high}), pin), MakeBox({-9, -2, slot}, {0, 2, high + 1})));
  const auto isInCorner = [&](const gp_Pnt& iMiddle) { return iMiddle.Distance({-flat, beside, iMiddle.Z()}) < 1e-6; };
  const RoundedSolid rounded = Round(solid, radius, isInCorner, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(MeasureEdges(rounded.Shape, isInCorner), high - slot + 0.05 * radius);
}

// The strip round a hole would cut off the foot of a pin beside it.
TEST(SolidRounder, PinsBesideAnEdgeStay) {
  const gp_Pnt top(0, 4.1, 15.4);
  const TopoDS_Shape plate = Cut(MakeBox({-20, -20, 0}, {20, 20, 10}), MakeCylinder({0, 0, -1}, 2.2, 12));
  const TopoDS_Shape solid = Divide(Fuse(plate, MakeCylinder({top.X(), top.Y(), 10}, 0.9, top.Z() - 10)));
  const RoundedSolid rounded = Round(
      solid, 2, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(top).Vertex(), rounded.Shape).Value(), 1e-3);
}

// Two faces meet on a line from which one rises to the left and falls to the right: there each half has a strip of its own kind,
// which narrows to the middle.
TEST(SolidRounder, RoundsEdgesThatAreConvexHereAndConcaveThere) {
  const double half = 10, depth = 12, rise = 8;
  const gp_Pnt ends[2] = {{-half, 0, 0}, {half, 0, 0}}, far[2] = {{-half, depth, -rise}, {half, depth, rise}};
  const gp_Pnt near[2] = {{-half, -depth, 0}, {half, -depth, 0}};
  const auto below = [](const gp_Pnt& iPoint) { return gp_Pnt(iPoint.X(), iPoint.Y(), -30); };
  const auto makeSide = [&](const std::vector<gp_Pnt>& iTop) {
    std::vector<gp_Pnt> corners = iTop;
    corners.push_back(below(iTop.back()));
    corners.push_back(below(iTop.front()));
    return MakePolygon(corners);
  };
  const TopoDS_Face twisted = BRepFill::Face(BRepBuilderAPI_MakeEdge(ends[0], ends[1]), BRepBuilderAPI_MakeEdge(far[0], far[1]));
  const TopoDS_Shape solid =
      MakeOfFaces({twisted, MakePolygon({near[0], near[1], ends[1], ends[0]}), makeSide({near[0], near[1]}),
                   makeSide({far[0], far[1]}), makeSide({near[0], ends[0], far[0]}), makeSide({near[1], ends[1], far[1]}),
                   MakePolygon({below(near[0]), below(near[1]), below(far[1]), below(far[0])})});
  const auto isInMiddle = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z()) < 1e-6; };
  const RoundedSolid rounded = Round(solid, 1, isInMiddle, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(MeasureEdges(rounded.Shape, isInMiddle), 0.1 * 2 * half);
}

// Balls beyond its ends are looked for as near to each other as the step is long: that would take for ever.
TEST(SolidRounder, LeavesStepsHardlyLongerThanNothing) {
  const double length = 5e-6;
  const TopoDS_Shape solid = Fuse(MakeBox({0, 0, 0}, {30, 20, 5}), MakeBox({10, 0, 4}, {20, length, 5.5}));
  const auto isOfStep = [&](const gp_Pnt& iMiddle) {
    return iMiddle.X() == 10 && iMiddle.Z() >= 5 && iMiddle.Y() > 0 && iMiddle.Y() < length;
  };
  EXPECT_TRUE(IsValid(Round(solid, 2, isOfStep, true).Shape));
}

// Bosses and ribs as high as the radius, or lower: what lies between both of their rims goes as a whole.
TEST(SolidRounder, RoundsStepsAsHighAsTheBall) {
  const double radius = 1;
  for (const double height : {0.8 * radius, radius}) {
    BRepBuilderAPI_MakePolygon section;
    for (const auto& [x, z] : {std::pair(0.0, 0.0),
                               {40.0, 0.0},
                               {40.0, 5.0},
                               {30.0, 5.0},
                               {30.0, 5 + height},
                               {10.0, 5 + height},
                               {10.0, 5.0},
                               {0.0, 5.0}})
      section.Add(gp_Pnt(x, 0, z));
    section.Close();
    const TopoDS_Shape plate = MakeBox({0, 0, 0}, {40, 30, 5});
    const TopoDS_Shape ribbed = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()).Face(), gp_Vec(0, 30, 0)).Shape();
    const TopoDS_Shape boss = BRepPrimAPI_MakeCylinder(gp_Ax2({20, 15, 4}, {0, 0, 1}), 8, 1 + height).Shape();
    const TopoDS_Shape block = MakeBox({10, 8, 4}, {30, 22, 5 + height});
    std::vector<TopoDS_Shape> solids{ribbed, Fuse(plate, boss)};
    if (height == radius) solids.push_back(Fuse(plate, block));
    for (const TopoDS_Shape& solid : solids) {
      const auto isOfStep = [](const gp_Pnt& iMiddle) {
        return iMiddle.Z() > 5 - 1e-6 && std::abs(iMiddle.X() - 20) < 19 && std::abs(iMiddle.Y() - 15) < 14;
      };
      const RoundedSolid rounded = Round(Divide(solid), radius, isOfStep, true);
      EXPECT_TRUE(IsValid(rounded.Shape));
      EXPECT_TRUE(rounded.Left.empty()) << height << ": " << rounded.Left.size();
    }
  }
}

// The second ball touches the wall where the first one's strip begins, or a hair beyond that.
TEST(SolidRounder, RoundsBothRimsOfAWallAsHighAsTwoBalls) {
  const double radius = 1, length = 40;
  for (const double hair : {1e-5, 1e-3}) {
    const double height = 2 * radius - hair;
    const TopoDS_Shape plate = MakeBox({0, 0, 0}, {length, 20, height});
    const auto isAt = [&](double iHeight) {
      return [=](const gp_Pnt& iMiddle) { return iMiddle.IsEqual({length / 2, 0, iHeight}, 1e-6); };
    };
    const RoundedSolid rounded = Round(Round(plate, radius, isAt(0)).Shape, radius, isAt(height));
    EXPECT_TRUE(rounded.Left.empty()) << hair;
    EXPECT_TRUE(IsValid(rounded.Shape)) << hair;
    EXPECT_NEAR(VolumeOf(plate) - VolumeOf(rounded.Shape), 2 * (1 - M_PI / 4) * radius * radius * length, 10 * hair * length)
        << hair;
  }
}

// A countersink too narrow for the ball doesn't make a step of the wall below it.
TEST(SolidRounder, RoundsTheFloorOfADeepBore) {
  const double radius = 1, bore = 1.05, floor = 5;
  for (const double depth : {3.0, 4.0}) {
    const TopoDS_Shape block = MakeBox({-6, -6, 0}, {6, 6, floor + depth + 0.25});
    const TopoDS_Shape bored = Cut(block, BRepPrimAPI_MakeCylinder(gp_Ax2({0, 0, floor}, {0, 0, 1}), bore, depth + 1).Shape());
    const TopoDS_Shape sink = BRepPrimAPI_MakeCone(gp_Ax2({0, 0, floor + depth}, {0, 0, 1}), bore, bore + 0.25, 0.25).Shape();
    const TopoDS_Shape solid = Divide(Cut(bored, sink));
    const auto isOfBore = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.X(), iMiddle.Y()) < 3; };
    const RoundedSolid rounded = Round(solid, radius, isOfBore, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    const auto isOnFloor = [&](const gp_Pnt& iMiddle) {
      return std::abs(iMiddle.Z() - floor) < 1e-6 && std::hypot(iMiddle.X(), iMiddle.Y()) > 0.9 * bore;
    };
    EXPECT_EQ(MeasureEdges(rounded.Shape, isOnFloor), 0) << depth;
    const gp_Pnt onWall(bore * std::cos(1), bore * std::sin(1), floor + depth / 2);
    const BRepExtrema_DistShapeShape wall(BRepBuilderAPI_MakeVertex(onWall).Vertex(), rounded.Shape);
    EXPECT_LT(wall.Value(), 1e-6) << depth;
  }
}

// Of a face hardly too narrow for the strips of both edges beside it one runs over the other. Where a block beside the edge ends
// that, the edge goes on sharp.
TEST(SolidRounder, StopsBesideNarrowFaces) {
  const double radius = 2, width = 0.99 * radius * (std::tan(M_PI / 8) + std::tan(M_PI / 16)), down = width * std::sqrt(0.5);
  const gp_Pnt rim(0, 19, 20), below(0, 19 + down, 20 - down), end(0, below.Y() + 4 * std::tan(M_PI / 8), below.Z() - 4);
  BRepBuilderAPI_MakePolygon section;
  for (const gp_Pnt& corner : {gp_Pnt(), gp_Pnt(0, end.Y(), 0), end, below, rim, gp_Pnt(0, 0, 20)}) section.Add(corner);
  section.Close();
  const TopoDS_Shape bar = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()).Face(), gp_Vec(60, 0, 0)).Shape();
  const TopoDS_Shape solid = Divide(Fuse(bar, MakeBox({40, 2, 19}, {60, 18.5, 25})));
  const auto isBesideFace = [](const gp_Pnt& iMiddle) {
    return iMiddle.Y() + iMiddle.Z() > 38.9 && iMiddle.X() > 4 && iMiddle.X() < 35;
  };
  const RoundedSolid rounded =
      Round(solid, radius, isBesideFace, true, [](const TopoDS_Shape&) { return std::optional<std::vector<gp_Pnt>>(); });
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(MeasureEdges(rounded.Shape, isBesideFace), 0);
}

// A pocket just below an edge, and a letter beside it, leave no room for a strip there. At both ends the edge still meets the
// others in a ball.
TEST(SolidRounder, KeepsTheCornersOfAnEdgeWithAnObstacle) {
  const TopoDS_Shape pocket = Cut(MakeBox({0, 0, 0}, {30, 16, 20}), MakeBox({28.5, 4, 10}, {31, 10, 19.5}));
  const TopoDS_Shape solid = Divide(Fuse(pocket, MakeBox({26, 7, 20}, {29, 9, 20.4})));
  const RoundedSolid rounded = Round(
      solid, 2, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(CountBalls(rounded.Shape), 8);
}

// A hole beside a pocket's floor keeps the ball from the lower end of a corner. Higher up that is rounded all the same, though
// its stop brings more sharp edge than goes: the strips along the rim turn round it.
TEST(SolidRounder, RimsTurnRoundCornersWithAnObstacle) {
  TopoDS_Shape plate = MakeBox({0, 0, 0}, {40, 104, 20});
  for (const double y : {8, 40, 72}) {
    plate = Cut(plate, MakeBox({8, y, 13}, {32, y + 24, 21}));
    plate = Cut(plate, BRepPrimAPI_MakeCylinder(gp_Ax2({-1, y + 2, 15}, {1, 0, 0}), 1, 12).Shape());
  }
  const RoundedSolid rounded = Round(
      Divide(plate), 2, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const FaceNet net(rounded.Shape, 1e-3);
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge) {
    const bool isAtCorner = MiddleOf(net.GetEdge(edge)).Distance({8, 40, 20}) < 3;
    EXPECT_FALSE(isAtCorner && net.KindOf(edge) != 0);
  }
}

// A hole in the floor is where the ball would stand in the corner. The edge up from there is long enough for a strip.
TEST(SolidRounder, ShortEdgesAreRoundedBesideCornersWithoutBall) {
  const double height = 5, radius = 2;
  const TopoDS_Shape walls = Cut(MakeBox({-5, -5, -5}, {30, 30, height}), MakeBox({0, 0, 0}, {31, 31, height + 1}));
  const TopoDS_Shape solid = Divide(Cut(walls, MakeCylinder({radius, radius, -6}, 0.5, 10)));
  const auto isInCorner = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.X(), iMiddle.Y()) < 1e-6; };
  const auto isAsked = [&](const gp_Pnt& iMiddle) {
    return isInCorner(iMiddle) || std::hypot(std::min(iMiddle.X(), iMiddle.Y()), iMiddle.Z()) < 1e-6;
  };
  const RoundedSolid rounded = Round(solid, radius, isAsked);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(MeasureEdges(rounded.Shape, isInCorner), 1.5 * radius);
}

// The same at an outer corner. Beyond their tracks no strip has room there: of all three edges equally little stays, and not most
// of two for the sake of the longest.
TEST(SolidRounder, StopsShareACornerWithoutBall) {
  const double radius = 2, height = 12;
  const TopoDS_Shape solid = Cut(MakeBox({0, 0, 0}, {20, 24, height}), MakeCylinder({radius, radius, height - 1}, 0.3, 5));
  const RoundedSolid rounded = Round(
      Divide(solid), radius, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  for (const int axis : {1, 2, 3}) {
    const auto isLeft = [&](const gp_Pnt& iMiddle) {
      const gp_Vec away(gp_Pnt(0, 0, height), iMiddle);
      return away.Magnitude() < 2 * radius && std::abs(std::abs(away.Coord(axis)) - away.Magnitude()) < 1e-6;
    };
    EXPECT_LT(MeasureEdges(rounded.Shape, isLeft), radius) << axis;
  }
}

// A foot stands flush with the front of a plate that is too thin for the ball. Its upright edges are rounded up to the plate, and
// the strips at the foot of its sides turn round them, as far as they find the plate above.
TEST(SolidRounder, FeetFlushWithAPlateAreRoundedUpToIt) {
  const double radius = 2, side = 12;
  const TopoDS_Shape solid = Fuse(MakeBox({0, 0, 0}, {40, 20, 1.1}), MakeBox({side, 0, -3}, {26, 16, 0}));
  const RoundedSolid rounded = Round(
      Divide(solid), radius, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const auto isAtFoot = [&](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.X() - side, iMiddle.Z()) < 1e-6; };
  EXPECT_LT(MeasureEdges(rounded.Shape, isAtFoot), 0.3 * radius);
}

// A tower stands at the front of a base, and both fronts slope. Where they meet four edges do: the valley beside the tower, the
// only one, is rounded up to there, and the others turn round its end.
TEST(SolidRounder, ValleysGoUpToCornersOfManyEdges) {
  const double height = 10, depth = 30, side = 20;
  const TopoDS_Face base = MakePolygon({{0, -4, 0}, {0, depth, 0}, {0, depth, height}, {0, 0, height}});
  const TopoDS_Face tower = MakePolygon({{0, 0, height}, {0, depth, height}, {0, depth, 25}, {0, -5, 25}});
  const TopoDS_Shape solid =
      Fuse(BRepPrimAPI_MakePrism(base, gp_Vec(40, 0, 0)).Shape(), BRepPrimAPI_MakePrism(tower, gp_Vec(side, 0, 0)).Shape());
  const TopoDS_Shape rounded = RoundSharpEdges(Divide(solid), 2, {}, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  EXPECT_LT(MeasureSharpEdges(rounded), 20);  // else it would be 26
}

// A groove runs out beside an old fillet, where the strips at the foot of the block can't be sewn as they are. All of them meet
// those of its upright edges: one of these, far from there, gets past a hole all the same.
TEST(SolidRounder, TroubleAtOneEndLeavesTheOthersAlone) {
  const double height = 20, radius = 2, groove = 21.5, depth = 1.2;
  const TopoDS_Shape block = Round(MakeBox({0, 0, 0}, {30, 24, height}), radius, [&](const gp_Pnt& iMiddle) {
                               return iMiddle.IsEqual({30, 24, height / 2}, 1e-6);
                             }).Shape;
  const TopoDS_Face profile = MakePolygon({{-1, groove - depth, 0}, {-1, groove, depth}, {-1, groove + depth, 0}});
  const TopoDS_Shape grooved = Cut(block, BRepPrimAPI_MakePrism(profile, gp_Vec(40, 0, 0)).Shape());
  for (const double hole : {0.6, 1.5}) {
    const TopoDS_Shape bore = BRepPrimAPI_MakeCylinder(gp_Ax2({25, radius, height / 2}, {1, 0, 0}), hole, 10).Shape();
    const RoundedSolid rounded = Round(
        Divide(Cut(grooved, bore)), radius, [](const gp_Pnt&) { return true; }, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    const auto isBesideHole = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.X() - 30, iMiddle.Y()) < 1e-6; };
    EXPECT_EQ(MeasureEdges(rounded.Shape, isBesideHole), 0) << hole;
  }
}

// A block, a narrow slot and a hole are in the way. Not every stop can be sewn as near to them as it could be: what one of them
// costs doesn't depend on the others.
TEST(SolidRounder, EachEndOfAStripStopsAsNearAsItCan) {
  const double radius = 2;
  const TopoDS_Shape corner = Fuse(MakeBox({0, 0, 0}, {40, 20, 5}), MakeBox({0, -5, 0}, {40, 0, 20}));
  const auto findLeft = [&](bool iHasBlock, bool iHasHole) {
    TopoDS_Shape solid = Cut(corner, MakeBox({24.6, 0.2, 2.9}, {26.7, 1.2, 6}));
    if (iHasBlock) solid = Fuse(solid, MakeBox({13.4, 0.6, 5}, {16.4, 10, 12}));
    if (iHasHole) solid = Cut(solid, MakeCylinder({32.1, 2.6, -1}, 1.6, 10));
    const auto isInCorner = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z() - 5) < 1e-6; };
    return MeasureEdges(Round(Divide(solid), radius, isInCorner, true).Shape, isInCorner);
  };
  EXPECT_NEAR(findLeft(true, true), findLeft(true, false) + findLeft(false, true) - findLeft(false, false), 0.1 * radius);
}

// Of a hole and two slots only the last one can't be passed: strips end just beside it, on both sides. Of two posts the second
// one is narrow enough to be passed, also by a strip that comes after another one stopped there.
TEST(SolidRounder, StripsEndBeforeWhatStoppedOthers) {
  const double radius = 2, lastSlot = 1;
  const TopoDS_Shape corner = Fuse(MakeBox({0, 0, 0}, {40, 20, 5}), MakeBox({0, -5, 0}, {40, 0, 20}));
  const auto isInCorner = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z() - 5) < 1e-6; };
  const TopoDS_Shape slot = Cut(corner, MakeBox({19.9, 1.4, 2.4}, {21.7, 9.9, 6}));
  const TopoDS_Shape slots = Cut(slot, MakeBox({25, 1.3, 4.2}, {25 + lastSlot, 2, 6}));
  const RoundedSolid beside = Round(Divide(Cut(slots, MakeCylinder({13.3, 3.6, -1}, 2.1, 10))), radius, isInCorner, true);
  EXPECT_TRUE(IsValid(beside.Shape));
  EXPECT_LT(MeasureEdges(beside.Shape, isInCorner), lastSlot);

  const TopoDS_Shape posts = Fuse(MakeBox({9.4, 0.5, 5}, {10, 10, 12}), MakeBox({17.2, 0.9, 5}, {18.5, 10, 12}));
  const RoundedSolid past = Round(Divide(Fuse(corner, posts)), radius, isInCorner, true);
  EXPECT_TRUE(IsValid(past.Shape));
  EXPECT_EQ(MeasureEdges(past.Shape, [&](const gp_Pnt& iMiddle) { return isInCorner(iMiddle) && iMiddle.X() > 12; }), 0);
}

// Between two tori some ribbons have no room for a stop.
TEST(SolidRounder, GoesOnWhereOneStopFails) {
  const RoundedSolid rounded = Round(Divide(MakeRandomSolid(30001)), 0.317351, [](const gp_Pnt&) { return true; });
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(rounded.Left.size(), 4u);
}

// In the usual order some edges stay here, and stops bring others.
TEST(SolidRounder, TriesTheOtherOrderWhereEdgesStaySharp) {
  const TopoDS_Shape solid = Divide(MakeRandomSolid(90018));
  const FaceNet net(solid, 1e-3);
  std::vector<EdgeToRound> sharp;
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
    if (net.KindOf(edge) != 0) sharp.push_back({net.GetEdge(edge), 0.75});
  const RoundedSolid rounded = RoundEdges(solid, sharp, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(CountSharpEdges(rounded.Shape, 1e-3), 0);
}

// Blocks stand side by side before a bar, so near to its top that strips wait for each other there, until none has room.
TEST(SolidRounder, StripsAtManyLedgesDontWaitInVain) {
  const double radius = 1, width = 3.5, gap = 3;
  TopoDS_Shape solid = MakeBox({0, 0, 0}, {30, 10, 3.5});
  for (int block = 0; block < 4; ++block) {
    const double from = gap - 0.5 + block * (width + gap);
    solid = Fuse(solid, MakeBox({from, -2, -1}, {from + width, 0, 3}));
  }
  TopTools_IndexedMapOfShape all;
  TopExp::MapShapes(solid, TopAbs_EDGE, all);
  std::vector<EdgeToRound> edges;
  for (int k = 1; k <= all.Extent(); ++k) edges.push_back({TopoDS::Edge(all(k)), radius});
  const RoundedSolid rounded = RoundEdges(solid, edges, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(MissedRoom(solid, {edges, false, true}).FindShare(rounded), 0.03);
}

// Crowded pins, pockets and blocks take each other's place. In the usual order a little more than here stays sharp.
TEST(SolidRounder, TriesAnotherOrderWhereLittleStaysSharp) {
  TopoDS_Shape solid = Cut(MakeBox({0, 0, 0}, {30, 20, 8}), MakeBox({12, 14, 5}, {16, 21, 30}));
  for (const auto& [y, top] : {std::pair(6, 14), {9, 12}}) solid = Fuse(solid, MakeCylinder({7, double(y), 4}, 2, top - 4));
  solid = Fuse(Cut(solid, MakeBox({18, 12, 3}, {22, 19, 30})), MakeBox({21, 11, 0}, {25, 18, 12}));
  solid = Divide(Fuse(Cut(solid, MakeCylinder({1, 5, -1}, 2.5, 40)), MakeBox({18, 5, 0}, {21, 13, 14})));
  std::vector<EdgeToRound> edges;
  const FaceNet net(solid, 1e-3);
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
    if (net.KindOf(edge) != 0) edges.push_back({net.GetEdge(edge), 2});
  const RoundedSolid rounded = RoundEdges(solid, edges, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(MissedRoom(solid, {edges, false, true}).FindShare(rounded), 0.025);
}

// Between its stops the ball goes almost from end to end, also of an edge that isn't much longer than the ball.
TEST(SolidRounder, StopsAreNearTheEndsOfShortEdges) {
  const double length = 20, radius = 2, half = std::acos(1.0 / 3) / 2;
  const TopoDS_Shape solid = MakeOctahedron(length);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(solid, TopAbs_EDGE, edges);
  const TopoDS_Shape rounded = RoundEdges(solid, {{TopoDS::Edge(edges(1)), radius}}).Shape;
  EXPECT_GT(VolumeOf(solid) - VolumeOf(rounded), 0.85 * length * radius * radius * (std::tan(half) - half));
}

// A rim's fillet runs over a hole beside it, or meets that of the hole's rim: from the top each place is as deep as the deeper
// fillet.
TEST(SolidRounder, PassesHolesAndOtherFilletsOnTheWay) {
  const double radius = 5, hole = 3, step = 0.05;
  const auto depthAt = [&](double iFromEdge) {
    const double in = std::max(0.0, radius - iFromEdge);
    return radius - std::sqrt(radius * radius - in * in);
  };
  for (const bool isHoleRounded : {false, true}) {
    SCOPED_TRACE(isHoleRounded);
    const double away = isHoleRounded ? 12 : 7;
    const TopoDS_Shape plate = Divide(Cut(MakeBox({-20, 0, 0}, {20, 40, 20}), MakeCylinder({0, away, -1}, hole, 30)));
    const RoundedSolid rounded = Round(plate, radius, [&](const gp_Pnt& iMiddle) {
      return iMiddle.Distance({0, 0, 20}) < 1e-3 || (isHoleRounded && iMiddle.Distance({0, away, 20}) < hole + 1e-3);
    });
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
    double gone = 0;
    for (double x = -20 + step / 2; x < 20; x += step)
      for (double y = step / 2; y < 40; y += step) {
        const double fromHole = std::hypot(x, y - away) - hole;
        if (fromHole > 0) gone += std::max(depthAt(y), isHoleRounded ? depthAt(fromHole) : 0) * step * step;
      }
    EXPECT_NEAR(VolumeOf(plate) - VolumeOf(rounded.Shape), gone, 0.2);
  }
}

// At the foot of a wall the fillet fills, and covers holes beside it, in part or wholly. They go on through it, as wide as they
// are. So does what stands beside an edge that is cut back, down to the strip.
TEST(SolidRounder, WallsBesideAnEdgeGoOnUpToTheStrip) {
  const double length = 60, radius = 4, step = 0.02;
  const TopoDS_Shape foot = Fuse(MakeBox({0, 0, 0}, {length, 20, 5}), MakeBox({0, -5, 0}, {length, 0, 20}));
  const TopoDS_Shape block = MakeBox({0, 0, -20}, {length, 20, 5}), rib = MakeBox({28, 1, 4}, {32, 8, 15});
  const auto roundWidth = [](double iRadius, double iFrom) {
    return [=](double iY) { return 2 * std::sqrt(iRadius * iRadius - (iY - iFrom) * (iY - iFrom)); };
  };
  const TopoDS_Shape slot = Cut(foot, MakeBox({28, 1, -1}, {32, 8, 6}));
  const RoundedSolid drilled = Round(Divide(slot), 1, [](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.X() - 30) < 2.1 && iMiddle.Distance({iMiddle.X(), 1, 2.5}) < 1e-6 && iMiddle.X() != 30;
  });
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    double Sign, Low, High;  // from the edge
    std::function<double(double)> Width;
  } cases[] = {
      {"hole, partly covered", Cut(foot, MakeCylinder({30, 4, -1}, 1.5, 10)), 1, 2.5, 5.5, roundWidth(1.5, 4)},
      {"hole, wholly covered", Cut(foot, MakeCylinder({30, 2, -1}, 1, 10)), 1, 1, 3, roundWidth(1, 2)},
      {"slot", slot, 1, 1, 8, [](double) { return 4; }},
      {"slot whose corners were rounded before", drilled.Shape, 1, 1, 8,
       [](double iY) { return 2 + 2 * std::sqrt(1 - std::pow(std::max(0.0, 2 - iY), 2)); }},
      {"pocket", Cut(foot, MakeBox({28, 2, 3}, {32, 8, 6})), 1, 2, 8, [](double) { return 4; }},
      {"rib", Fuse(block, rib), -1, 1, 8, [](double) { return 4; }},
      {"post", Fuse(block, MakeCylinder({30, 4, 4}, 1.5, 10)), -1, 2.5, 5.5, roundWidth(1.5, 4)},
  };
  for (const auto& [name, shape, sign, low, high, width] : cases) {
    SCOPED_TRACE(name);
    const TopoDS_Shape solid = Divide(shape);
    const auto isAsked = [&](const gp_Pnt& iMiddle) { return iMiddle.IsEqual({length / 2, 0, 5}, 1e-6); };
    const RoundedSolid rounded = Round(solid, radius, isAsked, true);
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
    double change = (1 - M_PI / 4) * radius * radius * length;
    for (double y = low + step / 2; y < high; y += step) {
      const double in = std::max(0.0, radius - y);
      change -= (radius - std::sqrt(radius * radius - in * in)) * width(y) * step;
    }
    EXPECT_NEAR(VolumeOf(rounded.Shape) - VolumeOf(solid), sign * change, 0.01);
  }
}

// The fillet at the foot of a round wall passes the grooves in that, whether they part the wall or end above the foot. They go on
// through it, as if they were cut last.
TEST(SolidRounder, GroovesInARoundWallGoOnThroughItsFoot) {
  const double radius = 2, wall = 10;
  const auto isAsked = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z()) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - wall) < 1e-3;
  };
  const auto round = [&](const TopoDS_Shape& iSolid) {
    const RoundedSolid rounded = Round(Divide(iSolid), radius, isAsked, true);
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
    return rounded.Shape;
  };
  const TopoDS_Shape flange = MakeCylinder({0, 0, -2}, 16, 2);
  for (const bool isTapered : {false, true}) {
    const TopoDS_Shape drum = isTapered ? BRepPrimAPI_MakeCone(wall, wall - 1, 10).Shape() : MakeCylinder({0, 0, 0}, wall, 10);
    const TopoDS_Shape plain = Fuse(flange, drum);
    for (const double from : {-5.0, 0.5}) {
      SCOPED_TRACE(testing::Message() << (isTapered ? "tapered" : "straight") << ", grooves from " << from);
      TopoDS_Shape grooved = plain, expected = round(plain);
      for (const double angle : {0.2, 1.0, 2.5, 4.0}) {
        const TopoDS_Shape groove = MakeCylinder({wall * std::cos(angle), wall * std::sin(angle), from}, 1.2, 20);
        grooved = Cut(grooved, groove);
        expected = Cut(expected, groove);
      }
      EXPECT_NEAR(VolumeOf(round(grooved)), VolumeOf(expected), 0.01);
    }
  }
}

// The same where the ball rests on the fillet round a narrow flange, and not on the flange itself.
TEST(SolidRounder, GroovesGoOnThroughAFootBesideARoundRim) {
  const double radius = 2, wall = 10, outer = 12.5;
  const auto round = [&](const TopoDS_Shape& iSolid, double iRim) {
    const auto isOnRim = [&](const gp_Pnt& iMiddle) {
      return std::abs(iMiddle.Z()) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - iRim) < 1e-3;
    };
    const RoundedSolid rounded = Round(Divide(iSolid), radius, isOnRim, true);
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
    return rounded.Shape;
  };
  const TopoDS_Shape flange = round(MakeCylinder({0, 0, -3}, outer, 3), outer);
  const TopoDS_Shape plain = Fuse(flange, MakeCylinder({0, 0, 0}, wall, 10));
  TopoDS_Shape grooved = plain, expected = round(plain, wall);
  for (const double angle : {0.2, 1.0, 2.5, 4.0}) {
    const TopoDS_Shape groove = MakeCylinder({wall * std::cos(angle), wall * std::sin(angle), 0.5}, 1.2, 20);
    grooved = Cut(grooved, groove);
    expected = Cut(expected, groove);
  }
  EXPECT_NEAR(VolumeOf(round(grooved, wall)), VolumeOf(expected), 0.01);
}

// Between a strip and its edge, whose length depends on the height above one of its faces.
static double VolumeAtCorner(double iRadius, const std::function<double(double)>& iLengthAt) {
  constexpr double step = 0.02;
  double volume = 0;
  for (double z = step / 2; z < iRadius; z += step)
    volume += (iRadius - std::sqrt(iRadius * iRadius - (iRadius - z) * (iRadius - z))) * iLengthAt(z) * step;
  return volume;
}

// A chamfer, or step, across the end of an edge is narrower than its strip, which ends on that and on the face beyond.
TEST(SolidRounder, SeveralFacesEndAStripTogether) {
  const double length = 60, radius = 4;
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {length, 20, 20});
  const auto makeChamfered = [&](double iWidth) {
    BRepBuilderAPI_MakePolygon corner(gp_Pnt(-1, -1, 19 - iWidth), gp_Pnt(iWidth + 1, -1, 21), gp_Pnt(-1, -1, 21), true);
    return Cut(block, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(corner.Wire()).Face(), gp_Vec(0, 22, 0)));
  };
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    std::function<double(double)> Missing;  // of the length, by the depth below the top
  } cases[] = {{"narrow chamfer", makeChamfered(1), [](double z) { return std::max(0.0, 1 - z); }},
               {"wide chamfer", makeChamfered(3), [](double z) { return std::max(0.0, 3 - z); }},
               {"step", Cut(block, MakeBox({-1, -1, 18}, {1, 21, 21})), [](double z) { return z < 2 ? 1.0 : 0.0; }}};
  for (const auto& [name, solid, missing] : cases) {
    SCOPED_TRACE(name);
    const auto isAsked = [](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Y()) + std::abs(iMiddle.Z() - 20) < 1e-6; };
    const RoundedSolid rounded = Round(solid, radius, isAsked, true);
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
    const double gone = VolumeAtCorner(radius, [&](double z) { return length - missing(z); });
    EXPECT_NEAR(VolumeOf(solid) - VolumeOf(rounded.Shape), gone, 0.2);
  }
}

// The floor of a bore whose upper half ends before it. Past the ends of its edge the strip touches that half in a line; as an
// extruded spline it kept the engine busy for ever.
TEST(SolidRounder, StripsTouchTheOtherHalfOfABore) {
  const double wall = 1.4, radius = 0.58;
  const TopoDS_Shape step = Cut(MakeBox({-20, -10, -10}, {20, 10, 10}), MakeBox({0, -11, 0}, {21, 11, 11}));
  const Handle(Geom_Circle) circle = new Geom_Circle(gp_Ax2({-21, 0, 0}, gp::DX(), gp::DY()), wall);
  // As files bring it: a third of the circle, and a sixth.
  const gp_XYZ corners[] = {
      {1, 0, 1}, {1, std::sqrt(3.0), 0.5}, {-0.5, std::sqrt(0.75), 1}, {-1, std::sqrt(1 / 3.0), 0.75}, {-1, 0, 0.75}};
  TColgp_Array1OfPnt poles(1, 5);
  TColStd_Array1OfReal weights(1, 5), knots(1, 3);
  TColStd_Array1OfInteger multiplicities(1, 3);
  for (int k = 1; k <= 5; ++k) {
    poles(k).SetCoord(-21, wall * corners[k - 1].X(), wall * corners[k - 1].Y());
    weights(k) = corners[k - 1].Z();
  }
  for (int k = 1; k <= 3; ++k) {
    knots(k) = k == 2 ? 2 * M_PI / 3 : (k - 1) * M_PI / 2;
    multiplicities(k) = k == 2 ? 2 : 3;
  }
  const Handle(Geom_Curve) upper = new Geom_BSplineCurve(poles, weights, knots, multiplicities, 2);
  const auto makeHalf = [&](const TopoDS_Edge& iArc) {
    const TopoDS_Edge across = BRepBuilderAPI_MakeEdge(TopExp::LastVertex(iArc), TopExp::FirstVertex(iArc));
    const TopoDS_Face section = BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(iArc, across).Wire());
    return BRepPrimAPI_MakePrism(section, gp_Vec(21.5, 0, 0)).Shape();
  };
  const TopoDS_Shape solid =
      Cut(Cut(step, makeHalf(BRepBuilderAPI_MakeEdge(upper))), makeHalf(BRepBuilderAPI_MakeEdge(circle, M_PI, 2 * M_PI)));
  const auto isAsked = [&](const gp_Pnt& iMiddle) { return iMiddle.Distance({0.5, 0, -wall}) < 1e-6; };
  const RoundedSolid rounded = Round(solid, radius, isAsked, true);
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_TRUE(IsValid(rounded.Shape));
  const double whole = (1 - M_PI / 4) * radius * radius * M_PI * (wall - 0.223 * radius);  // of the strip, up to both ends
  EXPECT_NEAR(VolumeOf(rounded.Shape) - VolumeOf(solid), whole, 0.1 * whole);
}

// In a corner that a strip fills they grow: the chamfer, and the end of the block beyond.
TEST(SolidRounder, SeveralFacesGrowUpToAStrip) {
  const double length = 60, radius = 4;
  for (const double width : {1.0, 3.0}) {
    SCOPED_TRACE(width);
    const TopoDS_Shape corner = Cut(MakeBox({0, -20, 0}, {length, 20, 40}), MakeBox({-1, 0, 20}, {length + 1, 21, 41}));
    BRepBuilderAPI_MakePolygon below(gp_Pnt(-1, -21, 21 + width), gp_Pnt(width + 10, -21, 10), gp_Pnt(-1, -21, 10), true);
    const TopoDS_Shape solid = Cut(corner, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(below.Wire()).Face(), gp_Vec(0, 42, 0)));
    const auto isAsked = [](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Y()) + std::abs(iMiddle.Z() - 20) < 1e-6; };
    const RoundedSolid rounded = Round(solid, radius, isAsked, true);
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
    const double added = VolumeAtCorner(radius, [&](double z) { return length - std::max(0.0, width - z); });
    EXPECT_NEAR(VolumeOf(rounded.Shape) - VolumeOf(solid), added, 0.2);
  }
}

// Between a hole and an edge the top is narrower than both fillets need, by up to a fifth of a ball.
TEST(SolidRounder, LeavesNoRidgeWhereFilletsMeet) {
  const double radius = 5, hole = 8;
  for (const double wall : {9.9, 9.}) {
    const TopoDS_Shape solid = Divide(Cut(MakeBox({0, 0, 0}, {60, 50, 30}), MakeCylinder({30, hole + wall, -1}, hole, 40)));
    const auto isAsked = [&](const gp_Pnt& iMiddle) {
      return iMiddle.Z() > 29.9 && (iMiddle.Y() < 0.1 || iMiddle.Distance({30, hole + wall, 30}) < hole + 0.1);
    };
    const RoundedSolid rounded = Round(solid, radius, isAsked, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_FALSE(HasKink(rounded.Shape, radius));
  }
}

// The strip along an ellipse has many spans, of which each hole takes something away.
TEST(SolidRounder, PassesHolesAlongAnEllipse) {
  const double radius = 5, hole = 2, beside = 4.5, height = 20;
  const Handle(Geom_Ellipse) rim = new Geom_Ellipse(gp_Ax2({0, 0, height}, {0, 0, 1}), 40, 25);
  const TopoDS_Face top = BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(rim)).Wire());
  const TopoDS_Shape disk = BRepPrimAPI_MakePrism(top, gp_Vec(0, 0, -height)).Shape();
  TopoDS_Shape drilled = disk;
  double missing = 0;
  for (const double angle : {0.6, 0.9, 2.5, 4.0}) {
    gp_Pnt centre;
    gp_Vec along;
    rim->D1(angle, centre, along);
    centre.Translate((gp_Vec(0, 0, 1) ^ along).Normalized() * beside);
    drilled = Cut(drilled, MakeCylinder({centre.X(), centre.Y(), -1}, hole, height + 2));
    const int rings = 40, sectors = 80;
    for (int ring = 0; ring < rings; ++ring)
      for (int sector = 0; sector < sectors; ++sector) {
        const double away = (ring + 0.5) * hole / rings, turn = 2 * M_PI * sector / sectors;
        const gp_Pnt at = centre.Translated(gp_Vec(away * std::cos(turn), away * std::sin(turn), 0));
        const double in = std::max(0.0, radius - GeomAPI_ProjectPointOnCurve(at, rim).LowerDistance());
        missing += (radius - std::sqrt(radius * radius - in * in)) * away * (hole / rings) * (2 * M_PI / sectors);
      }
  }
  const auto goneOf = [&](const TopoDS_Shape& iWhole) {
    const TopoDS_Shape plate = Divide(iWhole);
    const RoundedSolid rounded = Round(plate, radius, [&](const gp_Pnt& iMiddle) {
      return std::abs(iMiddle.Z() - height) < 1e-6 && GeomAPI_ProjectPointOnCurve(iMiddle, rim).LowerDistance() < 1e-3;
    });
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_TRUE(IsValid(rounded.Shape));
    return VolumeOf(plate) - VolumeOf(rounded.Shape);
  };
  EXPECT_GT(missing, 1);
  EXPECT_NEAR(goneOf(disk) - goneOf(drilled), missing, 0.01 * missing);
}

// Three quarters of a disk: the fillet of its rim comes back beside its own start.
TEST(SolidRounder, GoesMoreThanHalfRound) {
  const TopoDS_Shape disk = Cut(MakeCylinder({0, 0, 0}, 30, 20), MakeBox({0, 0, -1}, {40, 40, 21}));
  const RoundedSolid rounded = Round(disk, 3, [](const gp_Pnt&) { return true; });
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_TRUE(IsValid(rounded.Shape));
}

// A rim with one slight kink, from which both ends of its strip stop. Where a groove leaves the ball no room it is held up there.
TEST(SolidRounder, RoundsRimsWithASlightKink) {
  const double kink = 0.0105, turn = 10;
  const gp_Vec along(std::cos(kink), -std::sin(kink), 0), inwards(std::sin(kink), std::cos(kink), 0);
  const gp_Pnt start(25, 0, 0), end = start.Translated(45 * along), centre = end.Translated(turn * inwards);
  const double right = centre.X() + turn;
  BRepBuilderAPI_MakeWire rim(BRepBuilderAPI_MakeEdge(start, end));
  const auto addLine = [&](const gp_Pnt& iFrom, const gp_Pnt& iTo) { rim.Add(BRepBuilderAPI_MakeEdge(iFrom, iTo)); };
  const auto addTurn = [&](const gp_Pnt& iCentre, double iFrom, double iTo) {
    rim.Add(BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(iCentre, gp::DZ()), turn), iFrom, iTo));
  };
  addTurn(centre, -M_PI / 2 - kink, 0);
  addLine({right, centre.Y(), 0}, {right, 40, 0});
  addTurn({centre.X(), 40, 0}, 0, M_PI / 2);
  addLine({centre.X(), 50, 0}, {10, 50, 0});
  addTurn({10, 40, 0}, M_PI / 2, M_PI);
  addLine({0, 40, 0}, {0, 10, 0});
  addTurn({10, 10, 0}, M_PI, 3 * M_PI / 2);
  addLine({10, 0, 0}, start);
  const TopoDS_Shape plate = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(rim.Wire()), gp_Vec(0, 0, 20)).Shape();
  const auto isOnRim = [](const gp_Pnt& iMiddle) {
    return iMiddle.Z() == 20 && (iMiddle.Y() < 46 || iMiddle.Y() > 49.5 || std::abs(iMiddle.X() - 40) > 20);
  };
  for (const bool hasGroove : {false, true}) {
    const RoundedSolid rounded = Round(hasGroove ? Cut(plate, MakeBox({25, 47, 15}, {55, 49, 30})) : plate, 2, isOnRim);
    EXPECT_EQ(rounded.Left.size(), hasGroove) << hasGroove;
    for (const TopoDS_Edge& left : rounded.Left) EXPECT_EQ(MiddleOf(left).Y(), 50);
    EXPECT_TRUE(IsValid(rounded.Shape)) << hasGroove;
  }
}

// The strip of an upright edge ends at a pocket beside it, that of a rim at a boss. The corners beyond get their balls all the
// same, also where the walls are thinner than these.
TEST(SolidRounder, RoundsCornersBehindWhatIsInTheWay) {
  const TopoDS_Shape block = Cut(MakeBox({0, 0, 0}, {30, 20, 40}), MakeBox({0.5, -1, 4}, {5, 2, 9}));
  const double wall = 1.6;
  const TopoDS_Shape tub = Fuse(Cut(MakeBox({0, 0, 0}, {30, 20, 40}), MakeBox({wall, wall, 20}, {30 - wall, 20 - wall, 41})),
                                BRepPrimAPI_MakeCylinder(gp_Ax2({11.5, 1, 32.6}, {0, -1, 0}), 6.65, 4).Shape());
  const auto isOnBlock = [](const gp_Pnt& iMiddle) {
    return (iMiddle.X() == 0 || iMiddle.X() == 30) + (iMiddle.Y() == 0 || iMiddle.Y() == 20) +
               (iMiddle.Z() == 0 || iMiddle.Z() == 40) ==
           2;
  };
  for (const TopoDS_Shape& solid : {block, tub}) {
    const RoundedSolid rounded = Round(solid, 1, isOnBlock, true);
    EXPECT_EQ(CountBalls(rounded.Shape), 8);
    EXPECT_TRUE(IsValid(rounded.Shape));
  }
}

// A plate stands so near a corner of a thin tub that no ball has room between them. The outer rim isn't divided there: as the
// longer one it goes before the inner rim, for which the wall leaves no room then.
TEST(SolidRounder, RimsAreNotDividedJustBesideACorner) {
  const double wall = 1.6, gap = 0.35;
  const TopoDS_Shape tub = Cut(MakeBox({0, 0, 0}, {30, 20, 40}), MakeBox({wall, wall, wall}, {30 - wall, 20 - wall, 41}));
  const RoundedSolid rounded = RoundSharpEdges(Fuse(tub, MakeBox({gap, -3, 33}, {8, 0.2, 39.7})), 1, {}, true);
  const auto isOnRim = [](const gp_Pnt& iMiddle) {
    return iMiddle.Z() == 40 && (iMiddle.X() == 0 || iMiddle.X() == 30 || iMiddle.Y() == 0 || iMiddle.Y() == 20);
  };
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(MeasureEdges(rounded.Shape, isOnRim), 20);
}

// A wall stands on a plate that is hardly thicker than the ball. The strip of the wall's upright edge goes on round the fillet at
// its foot as far as the plate leaves the ball room, and its stop leans over the edge beyond.
TEST(SolidRounder, TurnsRoundFilletsAsFarAsThereIsRoom) {
  const double radius = 2, thickness = 1.05 * radius, front = 20;
  const TopoDS_Shape solid = Fuse(MakeBox({0, 0, 0}, {40, 30, thickness}), MakeBox({front, 0, 0}, {40, 30, 20}));
  const RoundedSolid rounded = Round(
      Divide(solid), radius, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const auto isOnArc = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Y()) < 1e-6 && iMiddle.X() < front - 0.01 * radius && iMiddle.X() > front - radius &&
           std::abs(std::hypot(iMiddle.X() - front + radius, iMiddle.Z() - thickness - radius) - radius) < 1e-6;
  };
  const double most = M_PI / 2 - std::asin(thickness / (2 * radius));  // where it touches the plate's other side
  const double lean = 0.4;                                             // in radii
  EXPECT_NEAR(MeasureEdges(rounded.Shape, isOnArc), (most - lean) * radius, 0.03 * radius);
}

// A strip goes on for a while past the pocket that stops it, but not up to the corner. That is as round as the ball, which turns
// on the spot there.
TEST(SolidRounder, TurnsInRoundCornersFarBehindPockets) {
  const double radius = 2, height = 8, length = 60;
  const auto isUpright = [&](const gp_Pnt& iMiddle) { return iMiddle.Z() == height / 2; };
  TopoDS_Shape plate = Round(MakeBox({0, 0, 0}, {length, 20, height}), radius, isUpright).Shape;
  for (const double x : {16, 44}) plate = Cut(plate, MakeBox({x - 0.5, -1, 3}, {x + 0.5, 1, height - 1.5}));
  const auto isOnRim = [&](const gp_Pnt& iMiddle) { return iMiddle.Z() == height; };
  const RoundedSolid rounded = Round(plate, radius, isOnRim, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(CountBalls(rounded.Shape), 4);
}

// The bore is made in two halves.
static TopoDS_Shape MakeBoredBlock(double iRadius, double iDepth) {
  TopoDS_Shape block = MakeBox({0, 0, 0}, {20, 20, 10});
  for (const double turn : {0.0, M_PI}) {
    const gp_Ax2 axes({10, 10, 10 - iDepth}, gp::DZ(), {std::cos(turn), std::sin(turn), 0});
    block = Cut(block, BRepPrimAPI_MakeCylinder(axes, iRadius, 10, M_PI).Shape());
  }
  return block;
}

// A bore as wide as the ball gets a round floor, also where that was made in two parts.
TEST(SolidRounder, BoresAsWideAsTheBallGetRoundFloors) {
  const double radius = 2, depth = 6;
  const TopoDS_Shape block = MakeBoredBlock(radius, depth);
  const auto isAtFloor = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - 10 + depth) < 1e-6 && iMiddle.Distance({10, 10, 10 - depth}) > 0.9 * radius;
  };
  const RoundedSolid rounded = Round(Divide(block), radius, isAtFloor, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_NEAR(VolumeOf(rounded.Shape) - VolumeOf(block), M_PI / 3 * std::pow(radius, 3), 1e-3);
}

// A bore for a shaft with a flat, in which the ball hardly moves: beyond its wall the way round the floor comes by both corners
// again. The wall may have a seam between these.
TEST(SolidRounder, BoresWithAFlatGetRoundFloors) {
  const double bore = 2.8, flat = bore / 2, depth = 6.2;
  for (const double turn : {0.0, M_PI / 2, M_PI}) {
    const gp_Ax2 axes({10, 10, 10 - depth}, gp::DZ(), {std::cos(turn), std::sin(turn), 0});
    const TopoDS_Shape shaft =
        BRepAlgoAPI_Common(BRepPrimAPI_MakeCylinder(axes, bore, 10).Shape(), MakeBox({10 - flat, 0, 0}, {20, 20, 20})).Shape();
    const auto isInBore = [&](const gp_Pnt& iMiddle) { return iMiddle.Z() < 9.9 && iMiddle.Distance({10, 10, iMiddle.Z()}) < 3; };
    const RoundedSolid rounded = RoundSharpEdges(Divide(Cut(MakeBox({0, 0, 0}, {20, 20, 10}), shaft)), 2, isInBore);
    EXPECT_TRUE(IsValid(rounded.Shape)) << turn;
    EXPECT_EQ(CountBalls(rounded.Shape), 2) << turn;
    EXPECT_EQ(MeasureSharpEdges(rounded.Shape, isInBore), 0) << turn;
  }
}

// Holes in the wall, below the ring on which the ball rests or across it, go on through the round floor.
TEST(SolidRounder, HolesGoOnThroughRoundFloorsOfBores) {
  const double radius = 2, depth = 6;
  const TopoDS_Shape bored = MakeBoredBlock(radius, depth);
  const auto isAtFloor = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - 10 + depth) < 1e-6 && std::abs(iMiddle.Distance({10, 10, 10 - depth}) - radius) < 1e-3;
  };
  const TopoDS_Shape expected = Round(Divide(bored), radius, isAtFloor, true).Shape;
  const gp_Ax2 across({10, 10.4, 5.5}, gp::DX());
  for (const TopoDS_Shape& hole :
       {BRepPrimAPI_MakeCylinder(across, 0.7, 30).Shape(), BRepPrimAPI_MakeCylinder(across, 1.1, 30).Shape(),
        MakeBox({11, 9, 3}, {30, 11, 11}), MakeBox({11, 9, 3}, {30, 11, 5}), MakeBox({10.5, 9.2, 3}, {30, 10.6, 5.5})}) {
    const RoundedSolid rounded = Round(Divide(Cut(bored, hole)), radius, isAtFloor, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_TRUE(rounded.Left.empty());
    EXPECT_NEAR(VolumeOf(rounded.Shape), VolumeOf(Cut(expected, hole)), 1e-3);
  }
}

// A pin reaches beyond the edge of a block, on whose top it stands or in whose side it is set: only what hangs over becomes
// round.
TEST(SolidRounder, PinsThatHangOverGetRoundEnds) {
  const double radius = 2, edge = 8.3;
  const TopoDS_Shape pin = MakeCylinder({10, 10, 4}, radius, 8);
  const TopoDS_Shape onBlock = BRepAlgoAPI_Common(pin, MakeBox({0, 0, 0}, {20, edge, 20})).Shape();
  const TopoDS_Shape round =
      Fuse(MakeSphere({10, 10, 4 + radius}, radius), MakeCylinder({10, 10, 4 + radius}, radius, 8 - radius));
  for (const double top : {4.0, 9.0}) {
    const TopoDS_Shape block = MakeBox({0, 0, 0}, {20, edge, top});
    const auto isEnd = [&](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Z() - 4) < 1e-6 && iMiddle.Y() > edge + 1e-3; };
    const RoundedSolid rounded = Round(Divide(Fuse(block, pin)), radius, isEnd, true);
    EXPECT_TRUE(IsValid(rounded.Shape)) << top;
    EXPECT_TRUE(rounded.Left.empty()) << top;
    EXPECT_NEAR(VolumeOf(rounded.Shape), VolumeOf(Fuse(block, Fuse(onBlock, round))), 1e-3) << top;
  }
}

// A slot with round ends, and a rib, as wide as the ball: that touches both sides at once, and turns half round at each end.
// Nothing is left of the face between the strips, also where it runs out of the block.
TEST(SolidRounder, SlotsAsWideAsTheBallGetRoundFloors) {
  const double radius = 2, length = 12;
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {40, 20, 20});
  const auto makeBar = [&](double iFrom, double iLength) {
    const gp_Pnt low(20 - length / 2, 10 - radius, iFrom);
    return Fuse(MakeCylinder({low.X(), 10, iFrom}, radius, 10), MakeBox(low, {low.X() + iLength, 10 + radius, iFrom + 10}));
  };
  const auto endAt = [&](const TopoDS_Shape& iBar, double iFrom) {
    return Fuse(iBar, MakeCylinder({20 + length / 2, 10, iFrom}, radius, 10));
  };
  const double besideEnd = M_PI / 6 * std::pow(radius, 3), besideLength = (2 - M_PI / 2) * radius * radius;
  const struct {
    TopoDS_Shape Solid;
    double Height, Change;
  } cases[] = {{Cut(block, endAt(makeBar(15, length), 15)), 15, 2 * besideEnd + length * besideLength},
               {Fuse(block, endAt(makeBar(15, length), 15)), 25, -2 * besideEnd - length * besideLength},
               {Cut(block, makeBar(15, 30)), 15, besideEnd + (20 + length / 2) * besideLength}};
  for (const auto& [solid, height, change] : cases) {
    const auto isRim = [&](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Z() - height) < 1e-6 && iMiddle.X() < 39; };
    ShapeUpgrade_UnifySameDomain unify(solid);
    unify.Build();
    const RoundedSolid rounded = RoundSharpEdges(Divide(unify.Shape()), radius, isRim, true);
    EXPECT_TRUE(rounded.Left.empty()) << change;
    EXPECT_TRUE(IsValid(rounded.Shape)) << change;
    EXPECT_NEAR(VolumeOf(rounded.Shape), VolumeOf(solid) + change, 1e-3) << change;
  }
}

// The foot of a tower like a snail's shell: both ends of its strip lie side by side, at a jog lower than the ball.
TEST(SolidRounder, RimsMayComeBackBesideTheirStart) {
  const auto makeArc = [](double iMiddle, double iRadius, double iFrom) {
    const gp_Circ circle(gp_Ax2({iMiddle, 0, 0}, gp::DZ()), iRadius);
    return BRepBuilderAPI_MakeEdge(circle, iFrom, iFrom + M_PI).Edge();
  };
  const TopoDS_Edge jog = BRepBuilderAPI_MakeEdge(gp_Pnt(10, 0, 0), gp_Pnt(10.6, 0, 0));
  const TopoDS_Face outline =
      BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(makeArc(0, 10, 0), makeArc(0.3, 10.3, M_PI), jog).Wire());
  const TopoDS_Shape tower = BRepPrimAPI_MakePrism(outline, gp_Vec(0, 0, 12)).Shape();
  const TopoDS_Shape solid = Divide(Fuse(MakeBox({-20, -20, -5}, {20, 20, 0}), tower));
  const RoundedSolid rounded = Round(
      solid, 1, [](const gp_Pnt& iMiddle) { return iMiddle.Z() == 0 && std::hypot(iMiddle.X(), iMiddle.Y()) < 15; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  // Pappus, and straight on along the jog: what its ends lack and have too much is the same.
  const double area = 1 - M_PI / 4, gravity = 1 - 1 / (6 * area);
  EXPECT_NEAR(VolumeOf(rounded.Shape) - VolumeOf(solid), area * (M_PI * (20.3 + 2 * gravity) + 0.6), 1e-3);
}

// A groove beside the foot of a wall leaves the ball nothing to touch but beside a tenth of the edge.
TEST(SolidRounder, BallsSetOutWhereTheyHaveRoom) {
  const TopoDS_Shape corner = Fuse(MakeBox({0, 0, -5}, {40, 20, 0}), MakeBox({0, -5, -5}, {40, 0, 20}));
  const TopoDS_Shape solid = Cut(corner, MakeBox({5, -2, 0.5}, {41, 1, 3}));
  const RoundedSolid rounded = Round(solid, 1, [](const gp_Pnt& iMiddle) { return iMiddle.IsEqual({20, 0, 0}, 1e-6); });
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_GT(VolumeOf(rounded.Shape) - VolumeOf(solid), (1 - M_PI / 4) * 3);
}

// A block that begins a little under the top of a plate hangs over its rim. The fillets of both edges beside the short one
// between them take each other's place there.
TEST(SolidRounder, RoundsLedgesAboutAsHighAsTheBall) {
  const double radius = 0.9;
  for (const double height : {1.0, 1.3, 1.7})
    for (const TopoDS_Shape& plate : {MakeBox({0, 0, 0}, {40, 40, 20}), MakeCylinder({15, 20, 0}, 25, 20)}) {
      const TopoDS_Shape solid = Divide(Fuse(plate, MakeBox({25, 12, 20 - height}, {48, 28, 32})));
      const RoundedSolid rounded = Round(solid, radius, [](const gp_Pnt&) { return true; });
      EXPECT_TRUE(rounded.Left.empty()) << height;
      EXPECT_TRUE(IsValid(rounded.Shape)) << height;
      const FaceNet net(rounded.Shape, 1e-3 * radius);
      for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
        EXPECT_TRUE(net.BordersOf(edge).size() != 2 || net.IsSmooth(net.BordersOf(edge)[0])) << height;
    }
}

// The fillets of rim and foot need more room than a narrow shoulder has. One that was turned round an axis must not come back
// inside out.
TEST(SolidRounder, NarrowShouldersGoIntoTheirFillets) {
  for (const double width : {1.5, 2.0, 2.4, 3.2}) {
    BRepBuilderAPI_MakePolygon profile;
    for (const gp_Pnt& point : {gp_Pnt(0, 0, 0), gp_Pnt(14, 0, 0), gp_Pnt(14, 0, 20), gp_Pnt(14 + width, 0, 20),
                                gp_Pnt(14 + width, 0, 35), gp_Pnt(0, 0, 35)})
      profile.Add(point);
    profile.Close();
    const TopoDS_Shape shaft = BRepPrimAPI_MakeRevol(BRepBuilderAPI_MakeFace(profile.Wire()), gp::OZ()).Shape();
    const RoundedSolid rounded = RoundSharpEdges(Divide(shaft), 1.3);
    EXPECT_TRUE(rounded.Left.empty()) << width;
    EXPECT_TRUE(IsValid(rounded.Shape)) << width;
    EXPECT_EQ(CountSharpEdges(rounded.Shape, 1e-3), 0) << width;
    for (TopExp_Explorer face(rounded.Shape, TopAbs_FACE); face.More(); face.Next())
      EXPECT_GT(AreaOf(face.Current().Oriented(TopAbs_FORWARD)), 0) << width;
  }
}

// The ball of the larger radius doesn't get round the corner of a rounder edge, but that one's ball does over its fillets.
TEST(SolidRounder, SmallRadiiGoOverLargerOnes) {
  const TopoDS_Shape box = Divide(MakeBox({0, 0, 0}, {100, 60, 40}));
  for (const double own : {1.0, 2.5, 4.0, 8.0}) {
    std::vector<EdgeToRound> edges;
    TopTools_IndexedMapOfShape all;
    TopExp::MapShapes(box, TopAbs_EDGE, all);
    for (int k = 1; k <= all.Extent(); ++k) {
      const TopoDS_Edge& edge = TopoDS::Edge(all(k));
      edges.push_back({edge, MiddleOf(edge).IsEqual({0, 0, 20}, 1e-6) ? own : 5.0});
    }
    const RoundedSolid rounded = RoundEdges(box, edges, true);
    EXPECT_TRUE(rounded.Left.empty()) << own;
    EXPECT_TRUE(IsValid(rounded.Shape)) << own;
    EXPECT_EQ(CountSharpEdges(rounded.Shape, 1e-3), 0) << own;
  }
}

// On the ledge below the rim the ball has room but for a hair: there one that just fits takes its place.
TEST(SolidRounder, TakesBallsThatFit) {
  const double width = 2;
  const TopoDS_Shape box = Cut(MakeBox({0, 0, 0}, {60, 40, 20}), MakeBox({10, 10, 10}, {50, 30, 20}));
  const TopoDS_Shape ledge = Cut(box, MakeBox({10 - width, 10 - width, 15}, {50 + width, 30 + width, 20}));
  const RoundedSolid rounded = Round(
      Divide(ledge), 1.004 * width, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_TRUE(rounded.Left.empty());
}

// A counterbore whose wall is too low for the fillets of rim and foot, with a blind hole in its floor that is too narrow for the
// ball: the rim has one for itself. And a hole beside a domed spline face, whose surface ends at its rim: it goes on for a fillet
// that ends beyond, with its pole.
TEST(SolidRounder, RoundsWhatItCanInTightPlaces) {
  const TopoDS_Shape part = ReadPart("part-6");
  if (part.IsNull()) GTEST_SKIP() << "The shared models aren't there";
  struct Place {
    gp_Pnt At;
    double Size, Reach, Radius;
    std::size_t MostLeft;
    gp_Pnt Drilled;
  };
  for (const Place& place :
       {Place{{232, 50.8, 188.6}, 26, 17, 4.5, 8, {0, 0, -900}}, Place{{158.75, 72.39, 82.55}, 12, 9, 4, 4, {154, 79.2, -100}}}) {
    const gp_XYZ at = place.At.XYZ(), reach(place.Size, place.Size, place.Size);
    const TopoDS_Shape piece = BRepAlgoAPI_Common(part, MakeBox(at - reach, at + reach)).Shape();
    const TopoDS_Shape solid = Divide(Cut(piece, MakeCylinder(place.Drilled, 8.1, 800)));
    const RoundedSolid rounded = Round(
        solid, place.Radius, [&](const gp_Pnt& iMiddle) { return iMiddle.Distance(place.At) < place.Reach; }, true);
    EXPECT_LE(rounded.Left.size(), place.MostLeft);
    EXPECT_TRUE(IsValid(rounded.Shape));
  }
}

// Files keep no parameter ranges of edges: a curve or surface that goes on past its edges comes back as a longer one.
// The lip of a lid: its wall is lower than both fillets beside it, so that the second ball rolls over the first fillet.
TEST(SolidRounder, RoundsLedgesBelowLowWalls) {
  const auto makePocket = [](double iInset, double iFrom) {
    const auto isUpright = [&](const gp_Pnt& iMiddle) { return iMiddle.Z() > iFrom + 0.1 && iMiddle.Z() < 10.9; };
    return Round(MakeBox({iInset, iInset, iFrom}, {50 - iInset, 30 - iInset, 11}), 6 - iInset, isUpright).Shape;
  };
  const TopoDS_Shape lip = Cut(Cut(MakeBox({0, 0, 0}, {50, 30, 10}), makePocket(4, 4)), makePocket(2.8, 8.7));
  const RoundedSolid rounded = Round(
      lip, 1, [](const gp_Pnt& iMiddle) { return iMiddle.Z() > 8; }, true);
  EXPECT_TRUE(BRepCheck_Analyzer(rounded.Shape).IsValid());
  EXPECT_TRUE(rounded.Left.empty()) << rounded.Left.size();
}

// A rib below a block, flush with its wall: the strip along the wall's lower edge ends at the rib, which gets a wall up to it.
TEST(SolidRounder, EndsAtRibsThatStandFlush) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {20, 30, 10}), rib = MakeBox({0, 12, -0.8}, {20, 18, 0});
  const TopoDS_Shape solid = BRepAlgoAPI_Fuse(block, rib).Shape();  // both walls stay faces of their own
  const auto isBesideRib = [](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.X()) < 1e-6 && std::abs(iMiddle.Z()) < 1e-6 && iMiddle.Y() < 12;
  };
  const RoundedSolid rounded = Round(TopExp_Explorer(solid, TopAbs_SOLID).Current(), 2, isBesideRib);
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_TRUE(BRepCheck_Analyzer(rounded.Shape).IsValid());
  EXPECT_NEAR(VolumeOf(solid) - VolumeOf(rounded.Shape), (4 - M_PI) * 12, 1e-4);
}

// With a loop round the face on top that runs to the hole and back.
static TopoDS_Shape MakePlateWithSlit() {
  const TopoDS_Shape plate = Cut(MakeBox({0, 0, 0}, {40, 30, 8}), MakeBox({15, 10, -1}, {25, 20, 9}));
  const auto vertexAt = [&](const gp_Pnt& iPlace) {
    TopExp_Explorer vertex(plate, TopAbs_VERTEX);
    while (BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).Distance(iPlace) > 1e-6) vertex.Next();
    return TopoDS::Vertex(vertex.Current());
  };
  const TopoDS_Edge slit = BRepBuilderAPI_MakeEdge(vertexAt({0, 0, 8}), vertexAt({15, 10, 8})).Edge();
  BRep_Builder make;
  BRepTools_ReShape exchange;
  for (TopExp_Explorer face(plate, TopAbs_FACE); face.More(); face.Next()) {
    const TopoDS_Shape old = face.Current().Oriented(TopAbs_FORWARD);
    if (old.NbChildren() != 2 || BRepExtrema_DistShapeShape(old, vertexAt({0, 0, 8})).Value() > 1e-6) continue;
    TopoDS_Wire loop;
    make.MakeWire(loop);
    for (TopExp_Explorer edge(old, TopAbs_EDGE); edge.More(); edge.Next()) make.Add(loop, edge.Current());
    for (const TopAbs_Orientation way : {TopAbs_FORWARD, TopAbs_REVERSED}) make.Add(loop, slit.Oriented(way));
    loop.Closed(true);
    TopoDS_Shape whole = old.EmptyCopied();
    make.Add(whole, loop);
    exchange.Replace(old, whole);
  }
  return exchange.Apply(plate);
}

TEST(SolidRounder, RoundsRimsOfFacesWithASlit) {
  const TopoDS_Shape plate = MakePlateWithSlit();
  const RoundedSolid rounded = RoundSharpEdges(plate, 1),
                     expected = RoundSharpEdges(Cut(MakeBox({0, 0, 0}, {40, 30, 8}), MakeBox({15, 10, -1}, {25, 20, 9})), 1);
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_TRUE(BRepCheck_Analyzer(rounded.Shape).IsValid());
  EXPECT_NEAR(VolumeOf(rounded.Shape), VolumeOf(expected.Shape), 1e-6);
}

TEST(SolidRounder, ComesBackTheSameFromAFile) {
  const TopoDS_Shape plate = MakeBox({0, 0, 0}, {40, 40, 10});
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
  } cases[] = {{"low disc", Fuse(plate, MakeCylinder({20, 20, 10}, 10, 0.5))},
               {"low ledge", Fuse(plate, MakeBox({0, 0, 10}, {40, 20, 10.5}))}};
  const std::string file = testing::TempDir() + "rounded.stp";
  for (const auto& [name, solid] : cases) {
    const TopoDS_Shape rounded = RoundSharpEdges(solid, 1).Shape;
    ASSERT_TRUE(WriteStepFile(rounded, file));
    const TopoDS_Shape read = ReadStepFile(file);
    ASSERT_FALSE(read.IsNull()) << name;
    EXPECT_EQ(read.ShapeType(), TopAbs_SOLID) << name;
    EXPECT_TRUE(IsValid(read)) << name;
    EXPECT_NEAR(VolumeOf(read), VolumeOf(rounded), 1e-5 * VolumeOf(rounded)) << name;
  }
}

// The ball turns on the spot there, several times. Who reads a file looks for the ends of an edge on its whole curve.
TEST(SolidRounder, CurvesInNarrowHollowsRunRoundOnce) {
  const TopoDS_Shape bore = BRepPrimAPI_MakeCylinder(gp_Ax2({0.3, 20, 0}, gp_Dir(0, 0.1, 1)), 1.3, 30);
  const TopoDS_Shape solid = Cut(MakeBox({0, 0, 0}, {40, 40, 10}), BRepAlgoAPI_Common(bore, MakeBox({-9, 0, 5}, {40, 40, 20})));
  const RoundedSolid rounded = RoundSharpEdges(solid, 1);
  EXPECT_TRUE(rounded.Left.empty());
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(rounded.Shape, TopAbs_EDGE, edges);
  int count = 0;
  for (int k = 1; k <= edges.Extent(); ++k) {
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(edges(k)), from, to);
    if (!curve || !curve->IsKind(STANDARD_TYPE(Geom_BSplineCurve))) continue;
    EXPECT_LT(GCPnts_AbscissaPoint::Length(GeomAdaptor_Curve(curve)), 2 * M_PI * 1.4);
    ++count;
  }
  EXPECT_GT(count, 0);
}

// The foot of a pin touches the strip's border in a point.
TEST(SolidRounder, StripsMayTouchLoopsOfTheirWalls) {
  const TopoDS_Shape solid =
      Fuse(MakeBox({0, 0, 0}, {40, 20, 10}), BRepPrimAPI_MakeCylinder(gp_Ax2({20, 5, 7.5}, -gp::DY()), 1.5, 15));
  const RoundedSolid rounded = Round(solid, 1, [](const gp_Pnt& iMiddle) { return iMiddle.Distance({20, 0, 10}) < 1e-6; });
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_NEAR(VolumeOf(solid) - VolumeOf(rounded.Shape), 40 * (1 - M_PI / 4), 1e-3);
  const std::string file = testing::TempDir() + "touching-pin.stp";
  ASSERT_TRUE(WriteStepFile(rounded.Shape, file));
  const TopoDS_Shape read = ReadStepFile(file);
  EXPECT_TRUE(IsValid(read));
  EXPECT_NEAR(VolumeOf(read), VolumeOf(rounded.Shape), 1e-3);
}

// Beside a ledge lower than two balls the upper one rolls on the lower strip, not between the faces of its edge alone.
TEST(SolidRounder, LedgesAreRoundedUpToAPin) {
  const TopoDS_Shape ledge = Fuse(MakeBox({0, 0, 0}, {40, 40, 10}), MakeBox({0, 0, 10}, {40, 20, 11.9}));
  const RoundedSolid rounded = Round(
      Fuse(ledge, MakeCylinder({20, 20, 9}, 3, 9)), 1, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(BRepCheck_Analyzer(rounded.Shape).IsValid());
  const auto isOfEdge = [](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Y() - 20) + std::abs(iMiddle.Z() - 11.9) < 1e-3; };
  EXPECT_LT(MeasureEdges(rounded.Shape, isOfEdge), 4);
}

// On a ledge narrower than two balls the foot of a wall runs on over the strip of the outer rim.
TEST(SolidRounder, FeetOfWallsAreRoundedOnOverStrips) {
  const double radius = 2, rim = 15.8, wall = 12, ledge = 8;
  const TopoDS_Shape disc = Cut(MakeCylinder({0, 0, 0}, rim, 11), MakeBox({-20, -20, -1}, {-5, 20, 20}));
  const auto isOnRim = [&](const gp_Pnt& iMiddle) {
    return iMiddle.Y() > wall + 0.1 && iMiddle.X() > 0 && std::abs(iMiddle.Z() - ledge) < 1e-3;
  };
  const TopoDS_Shape solid = Round(Cut(disc, MakeBox({-20, wall, ledge}, {20, 20, 20})), radius, isOnRim).Shape;
  const auto countSharpPlaces = [&](const TopoDS_Shape& iShape) {  // of the foot, on the strip
    const FaceNet net(iShape, 1e-3);
    int count = 0;
    for (double x = 7; x < 10; x += 0.25) {
      const double inwards = std::hypot(x, wall) - (rim - radius);
      const gp_Vec place(x, wall, ledge - radius + std::sqrt(radius * radius - inwards * inwards));
      bool isSharp = false;
      for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
        isSharp = isSharp || (net.KindOf(edge) != 0 && net.GapToLine(edge, place) < 0.02);
      count += isSharp;
    }
    return count;
  };
  EXPECT_EQ(countSharpPlaces(solid), 12);
  const RoundedSolid rounded = RoundSharpEdges(solid, radius, {}, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(countSharpPlaces(rounded.Shape), 0);
}

// A slot opens the foot of a bore's wall, lower than the ball: that would roll past. The strip ends on both sides of it.
TEST(SolidRounder, FeetOfNarrowBoresAreRoundedUpToASlot) {
  const double floor = 5, bore = 1.6, radius = 1;
  const TopoDS_Shape bored = Cut(MakeBox({-10, -10, 0}, {10, 10, 10}), MakeCylinder({0, 0, floor}, bore, 10));
  const TopoDS_Shape solid = Divide(Cut(bored, MakeBox({1.25, -5, floor - 1}, {4, 5, floor + 0.7})));
  const auto isAtFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - bore) + std::abs(iMiddle.Z() - floor) < 1e-3;
  };
  const RoundedSolid rounded = Round(solid, radius, isAtFoot, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(MeasureEdges(rounded.Shape, isAtFoot), 0.1 * MeasureEdges(solid, isAtFoot));
}

// As where a wall was turned round by a hair's breadth less than a full turn.
TEST(SolidRounder, PassesWallsAsNarrowAsATolerance) {
  const double height = 5, rim = 20, radius = 1, sliver = 1.1e-3;
  const gp_Circ circle(gp::XOY(), rim);
  BRepBuilderAPI_MakeWire outline;
  for (const auto& [from, to] : {std::pair(0.0, M_PI), {M_PI, 2 * M_PI - sliver / rim}, {2 * M_PI - sliver / rim, 2 * M_PI}})
    outline.Add(BRepBuilderAPI_MakeEdge(circle, from, to).Edge());
  const TopoDS_Shape post = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()), gp_Vec(0, 0, height)).Shape();
  const TopoDS_Shape roof = BRepPrimAPI_MakeCone(gp_Ax2({0, 0, height}, gp::DZ()), rim, 10, 8).Shape();
  const TopoDS_Shape solid = Divide(Fuse(post, roof));
  const auto isOnRim = [&](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Z() - height) < 1e-6; };
  const RoundedSolid rounded = Round(solid, radius, isOnRim, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(MeasureEdges(rounded.Shape, isOnRim), 0);
}

// Many strips share corners here. The trouble lies beside all of them, in what they leave of a face: it costs the nearest one
// alone.
TEST(SolidRounder, TroubleBesideStripsCostsTheNearest) {
  const RoundedSolid rounded = Round(
      Divide(MakeRandomSolid(1110)), 0.3, [](const gp_Pnt&) { return true; }, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const FaceNet net(rounded.Shape, 1e-3);
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
    EXPECT_TRUE(net.KindOf(edge) == 0 || MiddleOf(net.GetEdge(edge)).Distance({0.7, -8.2, -0.55}) > 0.5);
}

// The foot of a lying bar beside a pin whose fillet comes first. Its rim bulges over the line on which the strip of the bar would
// stop: that stops a little earlier, and isn't lost.
TEST(SolidRounder, StopsGiveWayToRimsThatBulge) {
  const TopoDS_Shape bar = BRepPrimAPI_MakeCylinder(gp_Ax2({10, 20, 2.97}, gp::DX()), 3.3, 6.2).Shape();
  const TopoDS_Shape pin = BRepPrimAPI_MakeCylinder(gp_Ax2({19.1, 22, -1}, gp::DZ(), {1, 1, 0}), 1.7, 7).Shape();
  const TopoDS_Shape solid = Fuse(Fuse(MakeBox({0, 0, -10}, {40, 40, 0}), bar), pin);
  const auto isFoot = [](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Z()) < 1e-6 && std::abs(iMiddle.Y() - 21.438) < 1e-3; };
  const auto isAsked = [&](const gp_Pnt& iMiddle) { return isFoot(iMiddle) || iMiddle.Distance({19.1, 22, 0}) < 1.8; };
  const RoundedSolid rounded = RoundSharpEdges(Divide(solid), 2, isAsked, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(MeasureEdges(rounded.Shape, isFoot), 1.2);
}

// A bar lies on the side of a plate, so near its lower edge that the ball can't pass. Up to there that edge goes first: the
// strips at the bar's foot would take its place, far on both sides.
TEST(SolidRounder, LongEdgesAreRoundedUpToWhatStandsBeside) {
  const TopoDS_Shape bar = BRepPrimAPI_MakeCylinder(gp_Ax2({15, -2.5, 1.4}, gp::DZ()), 3, 4.2).Shape();
  const TopoDS_Shape solid = Fuse(MakeBox({0, 0, 0}, {44, 25, 10}), bar);
  const RoundedSolid rounded = RoundSharpEdges(Divide(solid), 2, {}, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const auto isLowerEdge = [](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Y()) + std::abs(iMiddle.Z()) < 1e-6; };
  EXPECT_LT(MeasureEdges(rounded.Shape, isLowerEdge), 1);
  EXPECT_NEAR(VolumeOf(rounded.Shape), VolumeOf(solid), 0.03 * VolumeOf(solid));
}

// A thin pin stands so near an edge that the strip would take its foot: the edge stays sharp only there, and its corners get
// balls.
TEST(SolidRounder, PinsBesideAnEdgeLeaveItsCorners) {
  const double length = 20;
  const TopoDS_Shape pin = BRepPrimAPI_MakeCylinder(gp_Ax2({8, 1, 1.75}, -gp::DY()), 0.7, 3.8).Shape();
  const TopoDS_Shape solid = Fuse(MakeBox({0, 0, 0}, {length, 20, 12}), pin);
  const RoundedSolid rounded = RoundSharpEdges(Divide(solid), 2, {}, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  const auto isBelowPin = [](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Y()) + std::abs(iMiddle.Z()) < 1e-6; };
  const auto isBeside = [&](const gp_Pnt& iMiddle) { return std::abs(iMiddle.X() - length) + std::abs(iMiddle.Y()) < 1e-6; };
  EXPECT_LT(MeasureEdges(rounded.Shape, isBelowPin), length / 4);
  EXPECT_EQ(MeasureEdges(rounded.Shape, isBeside), 0);
}

// Both walls of an edge are parted by one plane that hardly misses its axis: the ball leaves both nearly at once.
TEST(SolidRounder, LeavesNoSliverWhereBothWallsArePartedTogether) {
  const double radius = 1, miss = 2e-3, rim = 4.7;
  const TopoDS_Shape bore = BRepPrimAPI_MakeCone(gp::XOY(), rim, 5, 10).Shape();
  const TopoDS_Shape halves[] = {MakeBox({-20, -20, 0}, {20, miss, 10}), MakeBox({-20, miss, 0}, {20, 20, 10})};
  const TopoDS_Shape solid = Divide(Fuse(Cut(halves[0], bore), Cut(halves[1], bore)));
  const auto isOnRim = [&](const gp_Pnt& iMiddle) {
    return std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - rim) + std::abs(iMiddle.Z()) < 1e-3;
  };
  const RoundedSolid rounded = Round(solid, radius, isOnRim, true);
  EXPECT_EQ(MeasureEdges(rounded.Shape, isOnRim), 0);
  for (TopExp_Explorer edge(rounded.Shape, TopAbs_EDGE); edge.More(); edge.Next())
    EXPECT_GT(GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(TopoDS::Edge(edge.Current()))), 1e-3);
}

// The wall of a valley turns by so little that its halves go on into each other: the ball touches both at once, and is on the
// next part of the floor only when it has left the first half.
TEST(SolidRounder, RoundsValleysWhereTheirWallsHardlyTurn) {
  const double radius = 1, turn = 2.3e-3, length = 10;
  std::vector<TopoDS_Shape> halves;
  for (const double side : {-1, 1}) {
    const double end = side * length;
    const TopoDS_Face wall = MakePolygon({{0, 0, 0}, {end, -turn * length, 0}, {end, length, 0}, {0, length, 0}});
    const TopoDS_Shape floor = MakeBox({std::min(0.0, end), -length, -5}, {std::max(0.0, end), length, 0});
    halves.push_back(Fuse(floor, BRepPrimAPI_MakePrism(wall, gp_Vec(0, 0, 5)).Shape()));
  }
  const auto isInValley = [&](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Y()) + std::abs(iMiddle.Z()) < 0.1; };
  const TopoDS_Shape solid = Divide(Fuse(halves[0], halves[1]));
  ASSERT_NEAR(MeasureEdges(solid, isInValley), 2 * length, 1e-3);
  EXPECT_EQ(MeasureEdges(Round(solid, radius, isInValley, true).Shape, isInValley), 0);
}

// A corner's bend hardly wider than the ball ends a strip along the straight edge before it: there the ball turns almost on the
// spot.
TEST(SolidRounder, StopsLeaveNoSliverBesideTightBends) {
  const double radius = 1, bend = 1.1, height = 5;
  const TopoDS_Shape solid = Round(MakeBox({0, 0, 0}, {20, 10, height}), bend, [&](const gp_Pnt& iMiddle) {
                               return iMiddle.IsEqual({20, 10, height / 2}, 1e-6);
                             }).Shape;
  for (TopExp_Explorer edge(solid, TopAbs_EDGE); edge.More(); edge.Next()) {
    if (!MiddleOf(TopoDS::Edge(edge.Current())).IsEqual({(20 - bend) / 2, 10, height}, 1e-6)) continue;
    const RoundedSolid rounded = RoundEdges(solid, {{TopoDS::Edge(edge.Current()), radius, nullptr, false}});
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_FALSE(rounded.Shape.IsSame(solid));
    for (TopExp_Explorer each(rounded.Shape, TopAbs_EDGE); each.More(); each.Next())
      EXPECT_GT(GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(TopoDS::Edge(each.Current()))), 0.02 * radius);
    break;
  }
}

// Thin ribs lean on a post, and their tops slope down from there: the strips beside a rib go first, up to its top, and the one
// above gets as wide as the rib.
TEST(SolidRounder, RibsThatSlopeDownFromAPostAreRoundedToTheirEdges) {
  const double height = 6;
  for (const auto& [post, half, foot] : {std::array{3.0, 0.9, 2.0}, {4.0, 0.6, 3.6}}) {
    const gp_Pnt toe(post + foot, 0, 0), top(0, 0, height * (post + foot) / foot);
    BRepBuilderAPI_MakePolygon outline;
    for (const gp_Pnt& corner : {gp_Pnt(0, 0, 0), toe, top}) outline.Add(corner.Translated({0, -half, 0}));
    outline.Close();
    const TopoDS_Shape rib = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()), gp_Vec(0, 2 * half, 0)).Shape();
    TopoDS_Shape solid = Fuse(MakeBox({-15, -15, -5}, {15, 15, 0}), BRepPrimAPI_MakeCylinder(post, top.Z() + 3).Shape());
    for (int k = 0; k < 4; ++k) {
      gp_Trsf turn;
      turn.SetRotation(gp::OZ(), k * M_PI / 2);
      solid = Fuse(solid, BRepBuilderAPI_Transform(rib, turn).Shape());
    }
    solid = Divide(solid);
    const auto isAboveRib = [&](const gp_Pnt& iMiddle) {
      const double onTop = gp_Vec(toe, iMiddle).Crossed(gp_Vec(toe, top)).Y();
      return std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - post) + std::abs(onTop) < 1e-3 && std::abs(iMiddle.Y()) < half;
    };
    EXPECT_GT(MeasureEdges(solid, isAboveRib), 2 * half);
    const RoundedSolid rounded = RoundSharpEdges(solid, 2, {}, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_EQ(MeasureEdges(rounded.Shape, isAboveRib), 0);
  }
}

// Of a bar that lies in a plate, too short for its rims: at each corner one strip should wait for the next, all round.
TEST(SolidRounder, StripsInARingDontWaitForEachOther) {
  const TopoDS_Shape bar = BRepPrimAPI_MakeCylinder(gp_Ax2({0, 0, 1}, gp::DY()), 4.4, 3).Shape();
  const TopoDS_Shape solid = Divide(Fuse(MakeBox({-15, -15, -5}, {15, 15, 0}), bar));
  const auto isFoot = [](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z()) < 1e-6 && std::max(std::abs(iMiddle.X()), std::abs(iMiddle.Y())) < 10;
  };
  const RoundedSolid rounded = RoundSharpEdges(solid, 2, {}, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_LT(MeasureSharpEdges(rounded.Shape, isFoot), MeasureEdges(solid, isFoot) / 2);
}

// What sticks out of a wall lower than the ball below its rim: the strip of the rim runs past it. Round its foot others would
// take the place for that, though they could go first, while the rim's wait at the plate's corner.
TEST(SolidRounder, RimsRunPastFeetBeforeTheseAreRounded) {
  TopoDS_Shape plate = Fuse(MakeBox({0, 0, 0}, {60, 15, 9}), MakeBox({50, -15, 0}, {60, 0, 9}));
  for (const double x : {7, 22, 37}) plate = Fuse(plate, MakeBox({x, -4, 1}, {x + 4, 1, 8}));
  const auto isOfRims = [](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Y()) < 1e-6 && (std::abs(iMiddle.Z()) < 1e-6 || std::abs(iMiddle.Z() - 9) < 1e-6);
  };
  const RoundedSolid rounded = RoundSharpEdges(Divide(plate), 2, {}, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(MeasureEdges(rounded.Shape, isOfRims), 0);
}

// Not past them, as past a hole: each of its ends gets a ball, also where the rim could go on round all of the knob.
TEST(SolidRounder, RimsTurnIntoTheFlutesOfAKnob) {
  const int flutes = 3;
  const double top = 14.5, apart = M_PI / 8;
  TopoDS_Shape knob = BRepPrimAPI_MakeCone(18.5, 17, top).Shape();
  for (int k = 0; k < flutes; ++k)
    knob = Cut(knob, MakeCylinder({19.12 * std::cos(k * apart), 19.12 * std::sin(k * apart), 2.5}, 2.24, 20));
  const auto isAtTop = [&](const gp_Pnt& iMiddle) { return iMiddle.Z() > 5 && std::hypot(iMiddle.X(), iMiddle.Y()) > 10; };
  const RoundedSolid rounded = RoundSharpEdges(Divide(knob), 2, isAtTop, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_TRUE(rounded.Left.empty());
  EXPECT_EQ(CountBalls(rounded.Shape), 2 * flutes);
}

// Flutes in a round wall that leans end above its foot, lower than the ball. The strip of the foot runs past them, also where it
// has to stop at both of its ends, as too many edges meet there.
TEST(SolidRounder, FeetRunPastFlutesBetweenTheirStops) {
  const double floor = 2, wall = 10, gap = 4, bore = 4.5;
  TopoDS_Shape hub = BRepPrimAPI_MakeCone(gp_Ax2({0, 0, floor}, gp::DZ()), wall, wall - 1, 12).Shape();
  for (int flute = 1; flute < 6; ++flute) {
    const double angle = flute * M_PI / 3;
    hub = Cut(hub, MakeCylinder({11.5 * std::cos(angle), 11.5 * std::sin(angle), floor + 1}, 2.5, 20));
  }
  const double at = std::sqrt(wall * wall - gap * gap) - std::sqrt(bore * bore - gap * gap);  // through the ends of the foot
  const TopoDS_Shape hole = MakeBox({7, -gap, -1}, {13, gap, floor});
  const TopoDS_Shape solid =
      Divide(Cut(Cut(Fuse(MakeCylinder({0, 0, 0}, 16, floor), hub), hole), MakeCylinder({at, 0, floor}, bore, 1.5)));
  const auto isFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - floor) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - wall) < 1e-6;
  };
  const TopoDS_Shape rounded = RoundSharpEdges(solid, 2, isFoot, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  EXPECT_LT(MeasureSharpEdges(rounded, isFoot), 0.1 * MeasureEdges(solid, isFoot));
}

// Nine upright ones round a knob, that far from its middle and down to that height.
static TopoDS_Shape CutFlutes(const TopoDS_Shape& iKnob, double iAway, double iRadius, double iFoot, double iFirst = 0) {
  constexpr int count = 9;
  TopoDS_Shape knob = iKnob;
  for (int flute = 0; flute < count; ++flute) {
    const double angle = iFirst + flute * 2 * M_PI / count;
    knob = Cut(knob, MakeCylinder({iAway * std::cos(angle), iAway * std::sin(angle), iFoot}, iRadius, 20));
  }
  return knob;
}

// The foot of a knob runs past its flutes, up to a rib that stands in one of them, or to where the wall is cut away too far.
TEST(SolidRounder, FeetRunPastFlutesUpToWhatEndsThem) {
  const double floor = 3, wall = 11, top = 14;
  TopoDS_Shape knob =
      CutFlutes(Fuse(MakeCylinder({0, 0, 0}, 20, floor), MakeCylinder({0, 0, floor - 1}, wall, top - floor + 1)), 11.8, 1.6, 4.3);
  std::vector<TopoDS_Shape> solids{Fuse(knob, MakeBox({-14, 5.2, 1}, {-5, 6.2, top}))};
  for (const double angle : {5 * M_PI / 6, 7 * M_PI / 6}) {
    gp_Trsf turn;
    turn.SetRotation(gp::OZ(), angle);
    knob = Cut(knob, BRepBuilderAPI_Transform(MakeBox({9, -4, 4.3}, {16, 4, 20}), turn).Shape());
    solids.push_back(knob);
  }
  const auto isFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - floor) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - wall) < 1e-6;
  };
  for (const TopoDS_Shape& solid : solids) {
    const TopoDS_Shape rounded = RoundSharpEdges(Divide(solid), 2, isFoot, true).Shape;
    EXPECT_TRUE(IsValid(rounded));
    EXPECT_LT(MeasureSharpEdges(rounded, isFoot), 0.3 * MeasureEdges(solid, isFoot));
  }
}

// A slot below one of the flutes opens the wall wider than that flute is. The foot runs past all others, up to the slot.
TEST(SolidRounder, FeetRunPastFlutesUpToASlotBelowOne) {
  const double floor = 2.2, wall = 12.6;
  const TopoDS_Shape hub = BRepPrimAPI_MakeCone(gp_Ax2({0, 0, 1}, gp::DZ()), wall + 0.2, wall - 1.2, 9).Shape();
  const TopoDS_Shape knob = CutFlutes(Fuse(MakeCylinder({0, 0, 0}, 18, floor), hub), 13.6, 2, floor + 0.3);
  const TopoDS_Shape slot = Fuse(MakeBox({4, -2.75, 0.8}, {10.75, 2.75, 3.55}), MakeCylinder({10.75, 0, 0.8}, 2.75, 2.75));
  const TopoDS_Shape solid = Divide(Cut(knob, slot));
  const auto isFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - floor) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - wall) < 0.1;
  };
  const TopoDS_Shape rounded = RoundSharpEdges(solid, 2, isFoot, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  EXPECT_LT(MeasureSharpEdges(rounded, isFoot), 0.02 * MeasureEdges(solid, isFoot));
}

// What cuts into one of the flutes keeps the strip from its place there. All others are passed, also where the ball could roll on
// round all of the knob.
TEST(SolidRounder, FeetRunPastFlutesBesideOneThatIsCut) {
  const double floor = 2.2, wall = 12.6;
  const TopoDS_Shape hub = BRepPrimAPI_MakeCone(gp_Ax2({0, 0, 1}, gp::DZ()), wall + 0.2, wall - 1.2, 9).Shape();
  const TopoDS_Shape knob = CutFlutes(Fuse(MakeCylinder({0, 0, 0}, 18, floor), hub), 13.6, 2, floor + 0.9, M_PI / 9);
  const auto isFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - floor) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - wall) < 0.1;
  };
  for (const TopoDS_Shape& pocket :
       {MakeBox({-3, 8, floor + 0.3}, {0.5, 16, floor + 1.3}), MakeCylinder({-2, 12, floor + 0.5}, 0.8, 1)}) {
    const TopoDS_Shape solid = Divide(Cut(knob, pocket));
    const TopoDS_Shape rounded = RoundSharpEdges(solid, 2, isFoot, true).Shape;
    EXPECT_TRUE(IsValid(rounded));
    EXPECT_LT(MeasureSharpEdges(rounded, isFoot), 0.2 * MeasureEdges(solid, isFoot));
  }
}

// The floor beside the foot is so narrow that the ball rests on the round rim beyond it. A flute that parts the wall at its seam
// is passed like the others.
TEST(SolidRounder, FeetRunPastFlutesAtTheSeamOfTheWall) {
  const double floor = 4, wall = 12.6, ledge = 1, rim = 3;
  const auto isTop = [&](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Z() - floor) < 1e-6; };
  const TopoDS_Shape plate = RoundSharpEdges(Divide(MakeCylinder({0, 0, 0}, wall + ledge + rim, floor)), rim, isTop).Shape;
  const TopoDS_Shape knob = CutFlutes(
      Fuse(plate, BRepPrimAPI_MakeCone(gp_Ax2({0, 0, 1}, gp::DZ()), wall + 0.3, wall - 0.6, 12).Shape()), 13.6, 2, floor + 0.9);
  const auto isFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - floor) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - wall) < 0.3;
  };
  const TopoDS_Shape solid = Divide(knob), rounded = RoundSharpEdges(solid, 2, isFoot, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  EXPECT_EQ(MeasureSharpEdges(rounded, isFoot), 0);
}

// The feet of the flutes are bevelled: round walls with one axis end the strip there.
TEST(SolidRounder, FeetRunPastFlutesWithABevel) {
  const double floor = 2.2, wall = 12.6, radius = 2, bevel = 0.8;
  const TopoDS_Shape hub = BRepPrimAPI_MakeCone(gp_Ax2({0, 0, 1}, gp::DZ()), wall + 0.2, wall - 1.2, 9).Shape();
  TopoDS_Shape knob = CutFlutes(Fuse(MakeCylinder({0, 0, 0}, 18, floor), hub), 13.6, radius, floor + 0.2 + bevel, M_PI / 9);
  for (int flute = 0; flute < 9; ++flute) {
    const double angle = (2 * flute + 1) * M_PI / 9;
    const gp_Dir outwards(std::cos(angle), std::sin(angle), 0);
    const gp_Ax2 foot(gp_Pnt(13.6 * outwards.XYZ() + gp_XYZ(0, 0, floor + 0.2)), gp::DZ(), outwards);
    knob = Cut(knob, BRepPrimAPI_MakeCone(foot, radius - bevel, radius, bevel).Shape());
  }
  const auto isFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - floor) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - wall) < 0.1;
  };
  const TopoDS_Shape solid = Divide(knob), rounded = RoundSharpEdges(solid, 2, isFoot, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  EXPECT_EQ(MeasureSharpEdges(rounded, isFoot), 0);
}

// Holes with a countersink from below interrupt the foot, and one of them opens a flute there. The others are passed, up to it.
TEST(SolidRounder, FeetRunPastFlutesUpToAGapThatOpensOne) {
  const double floor = 1.3, wall = 13.25;
  const TopoDS_Shape hub = BRepPrimAPI_MakeCone(gp_Ax2({0, 0, floor - 0.3}, gp::DZ()), wall + 0.05, wall - 1.5, 9).Shape();
  TopoDS_Shape knob = CutFlutes(Fuse(MakeCylinder({0, 0, 0}, 18, floor), hub), 14.2, 2.2, floor + 1.2);
  for (const double angle : {0.9, 0.9 + 2 * M_PI / 3}) {
    const gp_Pnt hole(11 * std::cos(angle), 11 * std::sin(angle), 0);
    knob = Cut(Cut(knob, MakeCylinder(hole, 2, 20)), BRepPrimAPI_MakeCone(gp_Ax2(hole, gp::DZ()), 3.8, 2, 1.8).Shape());
  }
  const auto isFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - floor) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - wall) < 0.1;
  };
  const TopoDS_Shape solid = Divide(knob), rounded = RoundSharpEdges(solid, 2, isFoot, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  EXPECT_LT(MeasureSharpEdges(rounded, isFoot), 0.2 * MeasureEdges(solid, isFoot));
}

// Two corners of a box are cut off down to the middle of the edge between them.
TEST(DividedEdges, OutlinesThatTouchInAPointShareTheVertex) {
  TopoDS_Compound corners;
  BRep_Builder().MakeCompound(corners);
  BRep_Builder().Add(corners, MakePolygon({{5, 0, 10}, {0, 5, 10}, {0, 0, 5}}));
  BRep_Builder().Add(corners, MakePolygon({{5, 0, 10}, {10, 0, 5}, {10, 5, 10}}));
  const TopoDS_Shape cut = TrimAndSew(MakeBox({0, 0, 0}, {10, 10, 10}), corners, 1e-3).Shape;
  std::vector<TopoDS_Shape> faces;
  for (TopExp_Explorer face(cut, TopAbs_FACE); face.More(); face.Next()) faces.push_back(face.Current());
  const auto countVertices = [](const TopoDS_Shape& iShape) {
    TopTools_IndexedMapOfShape vertices;
    TopExp::MapShapes(iShape, TopAbs_VERTEX, vertices);
    return vertices.Extent();
  };
  EXPECT_EQ(countVertices(cut), 6 + 6);
  const TopoDS_Shape joined = JoinTouchingVertices(cut, faces).Shape;
  EXPECT_TRUE(IsValid(joined));
  EXPECT_NEAR(VolumeOf(joined), 1000 - 2 * 125 / 6., 1e-6);
  EXPECT_EQ(countVertices(joined), 6 + 5);
}

// The engine tells by the middle of an edge on which side of another outline it lies: here it touches that there.
TEST(SolidRounder, DividesEdgesThatTouchOthersInTheirMiddle) {
  const gp_Circ circle(gp_Ax2({10, 3, 0}, {0, 0, -1}, {1, 0, 0}), 3);
  BRepBuilderAPI_MakeWire hole;
  for (const double from : {0.0, M_PI}) hole.Add(BRepBuilderAPI_MakeEdge(circle, from, from + M_PI));
  const auto find = [](const TopoDS_Shape& iShape, TopAbs_ShapeEnum iKind) {
    TopTools_IndexedMapOfShape parts;
    TopExp::MapShapes(iShape, iKind, parts);
    return std::vector<TopoDS_Shape>(parts.cbegin(), parts.cend());
  };
  for (const bool isTurned : {false, true}) {  // the first edge of the hole counts
    TopoDS_Wire loop;
    BRep_Builder make;
    make.MakeWire(loop);
    std::vector<TopoDS_Shape> edges = find(hole.Wire(), TopAbs_EDGE);
    if (isTurned) std::ranges::reverse(edges);
    for (const TopoDS_Shape& edge : edges) make.Add(loop, edge);
    const TopoDS_Face face =
        BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeFace(MakePolygon({{0, 0, 0}, {30, 0, 0}, {30, 9, 0}, {0, 9, 0}})), loop);
    const TopoDS_Shape divided = DivideTouchingEdges(face, {face}).Shape;
    EXPECT_EQ(find(divided, TopAbs_EDGE).size(), 4u + 2 + 2);
    const TopoDS_Shape joined = JoinTouchingVertices(divided, {divided}).Shape;
    EXPECT_TRUE(IsValid(joined));
    EXPECT_EQ(find(joined, TopAbs_VERTEX).size(), 4u + 2 + 1);
  }
}

// Where two walls meet at a keen angle the ball stops far from their edge, beyond the middle of the others.
TEST(SolidRounder, KeenCornersGetTheirBall) {
  const double width = 10, height = 3, length = 30, inscribed = width * height / (width + height + std::hypot(width, height));
  const TopoDS_Shape prism = BRepPrimAPI_MakePrism(MakePolygon({{0, 0, 0}, {width, 0, 0}, {0, height, 0}}), gp_Vec(0, 0, length));
  const RoundedSolid rounded = Round(prism, 0.9 * inscribed, [](const gp_Pnt&) { return true; });
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(CountBalls(rounded.Shape), 6);
}

// The foot of a round wall between a groove in that and a hole in the floor, which cuts the wall as well: its strip, which runs
// past the hole, nearly meets itself at the groove, but goes on beyond the hole.
TEST(SolidRounder, FeetAreRoundedBetweenAGrooveAndAHole) {
  const double floor = 2, wall = 12;
  const TopoDS_Shape hub = Fuse(MakeCylinder({0, 0, 0}, 18, floor), MakeCylinder({0, 0, 0}, wall, 15));
  const TopoDS_Shape solid = Divide(Cut(Cut(hub, MakeCylinder({11.5, 0, -1}, 1, 20)), MakeCylinder({-12.7, 0, -1}, 1.7, 3.5)));
  const auto isFoot = [&](const gp_Pnt& iMiddle) {
    return std::abs(iMiddle.Z() - floor) < 1e-6 && std::abs(std::hypot(iMiddle.X(), iMiddle.Y()) - wall) < 1e-6;
  };
  const TopoDS_Shape rounded = RoundSharpEdges(solid, 2, isFoot, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  EXPECT_LT(MeasureSharpEdges(rounded, isFoot), 0.02 * MeasureEdges(solid, isFoot));
}

// A clip on a plate leaves a valley that narrows to nothing, and the ball touches the plate beyond a hole beside it. That reaches
// from one wall of the strip to the other, and stays open. A slot may be larger than the ball, but is too narrow for it.
TEST(SolidRounder, RoundsValleysPastHolesBesideThem) {
  const TopoDS_Shape bore = BRepPrimAPI_MakeCylinder(gp_Ax2({-3, 3.5, 0}, gp::DX()), 1.5, 4).Shape();
  for (const TopoDS_Shape& hole : {bore, MakeBox({-4, 2.9, -7}, {1, 4.1, 7})}) {
    const TopoDS_Shape plate = Cut(MakeBox({-3, -12, -8}, {0, 12, 8}), hole);
    const TopoDS_Shape solid = Divide(Fuse(plate, MakeCylinder({2.3, 0, -2.65}, 2.7, 5.3)));
    const double beside = std::sqrt(2.7 * 2.7 - 2.3 * 2.3);
    const auto isValley = [&](const gp_Pnt& iMiddle) { return iMiddle.Distance({0, beside, 0}) < 1e-6; };
    ASSERT_GT(MeasureEdges(solid, isValley), 5);
    const RoundedSolid rounded = RoundSharpEdges(solid, 2, isValley, true);
    EXPECT_TRUE(IsValid(rounded.Shape));
    EXPECT_EQ(MeasureEdges(rounded.Shape, isValley), 0);
    BRepClass3d_SolidClassifier place(rounded.Shape, {1, 3.5, 0}, 1e-6);
    EXPECT_EQ(place.State(), TopAbs_OUT);
  }
}

// The same with a groove round an island, on which the strip would end.
TEST(SolidRounder, RoundsValleysPastGroovesRoundIslands) {
  const auto makePin = [](double iRadius) {
    return BRepPrimAPI_MakeCylinder(gp_Ax2({-0.4, 4.6, 2.6}, gp::DX()), iRadius, 4).Shape();
  };
  const TopoDS_Shape plate = Cut(MakeBox({-3, -12, -8}, {0, 12, 8}), Cut(makePin(2.5), makePin(2.1)));
  const TopoDS_Shape solid = Divide(Fuse(plate, MakeCylinder({2.3, 0, -2.65}, 2.7, 5.3)));
  const double beside = std::sqrt(2.7 * 2.7 - 2.3 * 2.3);
  const auto isValley = [&](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.X(), iMiddle.Y() - beside) < 1e-6; };
  const RoundedSolid rounded = RoundSharpEdges(solid, 2, isValley, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(MeasureEdges(rounded.Shape, isValley), 0);
  BRepClass3d_SolidClassifier place(rounded.Shape, {0.1, 2.3, 2.4}, 1e-6);
  EXPECT_EQ(place.State(), TopAbs_OUT);
}

// Of a block below a plate, turned so that one corner just sticks out. There its upper side is narrower than the strip, which
// also lies below the plate: one flat face across all of that would lie on the other two.
TEST(SolidRounder, StopsDontFoldBackOntoOtherFaces) {
  const double radius = 2, beyond = 0.2;
  gp_Trsf turn;
  turn.SetRotation(gp_Ax1({beyond, -4, 0}, gp::DZ()), 0.15);
  for (const double height : {0.7, 3.0}) {
    const TopoDS_Shape block = BRepBuilderAPI_Transform(MakeBox({beyond - 9, -4, -height}, {beyond, 4, 0}), turn).Shape();
    const TopoDS_Shape solid = Divide(BRepAlgoAPI_Fuse(MakeBox({-12, -12, 0}, {0, 12, 6}), block).Shape());
    const auto isUpright = [&](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Z() + height / 2) < 1e-3; };
    const TopoDS_Shape rounded = RoundSharpEdges(solid, radius, isUpright, true).Shape;
    const FaceNet net(rounded, 1e-3);
    for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
      EXPECT_LT(std::abs(net.AngleAt(net.BordersOf(edge)[0], 0.5)), M_PI - 1e-3) << height;
    const double ofCorner = (1 - M_PI / 4) * radius * radius * height;
    EXPECT_GT(VolumeOf(solid) - VolumeOf(rounded), (height > radius ? 3.9 : 2.99) * ofCorner);
  }
}

// The ball rests on the upper side beyond a groove along the edge. What stands between goes with that.
TEST(SolidRounder, RoundsEdgesPastGroovesAlongThem) {
  const double radius = 2, length = 12;
  const TopoDS_Shape solid = Cut(MakeBox({0, 0, -8}, {length, 12, 0}), MakeBox({-1, 0.3, -0.15}, {length + 1, 1.2, 1}));
  const auto isEdge = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z()) < 1e-6; };
  const TopoDS_Shape rounded = RoundSharpEdges(solid, radius, isEdge, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  EXPECT_EQ(MeasureSharpEdges(rounded, isEdge), 0);
  EXPECT_NEAR(VolumeOf(rounded), length * (12 * 8 - (1 - M_PI / 4) * radius * radius), 1e-3);
}

// A slot through a wall whose ceiling lies level with the floor inside. Where the ball rolls on past the ceiling's edge it
// touches the wall just at the border of a corner, and went to and fro between both thousands of times.
TEST(SolidRounder, BallsDontSlideToAndFroBesideACorner) {
  const double floor = 2.3, wall = -3.7, depth = 0.7;
  const TopoDS_Shape tray = Cut(MakeBox({-10, -6, 0}, {10, 12, 12}), MakeBox({-8, wall, floor}, {8, 10, 13}));
  TopoDS_Shape solid = Divide(Cut(tray, MakeBox({-3, -9, floor - depth}, {0, 4, floor})));
  const auto isBeside = [&](const gp_Pnt& iMiddle, double iHeight) {
    return std::min(std::abs(iMiddle.X()), std::abs(iMiddle.X() + 3)) + std::abs(iMiddle.Z() - iHeight) < 1e-6;
  };
  const auto isFoot = [&](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Y() - wall) + std::abs(iMiddle.Z() - floor) < 1e-6; };
  const auto isCeiling = [&](const gp_Pnt& iMiddle) { return iMiddle.Distance({-1.5, wall, floor}) < 1e-6; };
  const Choice steps[] = {[&](const gp_Pnt& iMiddle) { return isBeside(iMiddle, floor - depth); },
                          [&](const gp_Pnt& iMiddle) { return isBeside(iMiddle, floor) && iMiddle.Y() > wall; },
                          [&](const gp_Pnt& iMiddle) { return isFoot(iMiddle) && !isCeiling(iMiddle); }, isCeiling};
  for (const Choice& step : steps) solid = RoundSharpEdges(solid, 0.6739, step, true).Shape;
  EXPECT_TRUE(IsValid(solid));
  EXPECT_EQ(MeasureEdges(solid, isCeiling), 0);
}

// As a whole, the step would take the foot of the pin beside its edge, and with that all of it.
TEST(SolidRounder, StepsLeavePinsBesideThem) {
  const double ledge = 10, length = 30;
  const TopoDS_Shape grooved = Cut(MakeBox({0, 0, 0}, {length, 20, 14}), MakeBox({-1, -1, 5}, {length + 1, 0.8, ledge}));
  const gp_Ax2 axis({length / 2, 1, ledge + 1}, -gp::DY());
  const TopoDS_Shape solid = Fuse(grooved, BRepPrimAPI_MakeCylinder(axis, 0.8, 8).Shape());
  const auto isOfStep = [&](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Z() - ledge) < 1e-6 && iMiddle.X() == length / 2; };
  const TopoDS_Shape rounded = RoundSharpEdges(solid, 2, isOfStep, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  BRepClass3d_SolidClassifier place(rounded, {length / 2, -6, ledge + 1}, 1e-6);
  EXPECT_EQ(place.State(), TopAbs_IN);
}

// What stands beside a rim, lower than the ball's strip, gets walls up to that: here straight ones where the ball passes, with a
// bow towards the rim.
TEST(SolidRounder, RimsRunPastLettersWithBows) {
  const auto isOnRim = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z() - 10) < 1e-6; };
  TopoDS_Shape solid = MakeBox({0, 0, 0}, {30, 20, 10});
  for (const double x : {10, 18}) {
    const gp_Pnt left(x - 1.5, 1.8, 9), right(x + 1.5, 1.8, 9), top(x, 4, 9);
    const gp_Elips outline(gp_Ax2({x, 1.8, 9}, gp::DZ()), 1.5, 0.8);
    const TopoDS_Wire wire =
        BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(outline, left, right).Edge(), BRepBuilderAPI_MakeEdge(right, top).Edge(),
                                BRepBuilderAPI_MakeEdge(top, left).Edge())
            .Wire();
    solid = Fuse(solid, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(wire).Face(), gp_Vec(0, 0, 1.4)).Shape());
  }
  const RoundedSolid rounded = Round(Divide(solid), 2, isOnRim, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(MeasureEdges(rounded.Shape, isOnRim), 0);
}

// Pockets below both ends of a rim leave the ball no room there. Between them one strip runs past a pit, instead of two that stop
// beside it.
TEST(SolidRounder, RimsRunPastPitsBetweenTheirStops) {
  const auto isOnRim = [](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y(), iMiddle.Z() - 10) < 1e-6; };
  TopoDS_Shape solid = Cut(MakeBox({0, 0, 0}, {30, 20, 10}), MakeCylinder({15, 2.2, 9.5}, 0.8, 1));
  for (const double x : {-1, 22}) solid = Cut(solid, MakeBox({x, -1, 8}, {x + 9, 1, 9.5}));
  const RoundedSolid rounded = Round(Divide(solid), 2, isOnRim, true);
  EXPECT_TRUE(IsValid(rounded.Shape));
  EXPECT_EQ(
      MeasureEdges(rounded.Shape, [&](const gp_Pnt& iMiddle) { return isOnRim(iMiddle) && std::abs(iMiddle.X() - 15) < 4; }), 0);
}

// The rim of a hole in the wall was rounded first, as far as the valley. The ball goes on over that strip: less stays sharp than
// it is wide.
TEST(SolidRounder, ValleysAreRoundedBesideStripsRoundHoles) {
  const double radius = 2, hole = 1.4, floor = 5, wall = 10;
  const gp_Pnt centre(15, wall, floor + 0.46 + hole);
  const TopoDS_Shape stepped = Cut(MakeBox({0, 0, 0}, {30, 20, 20}), MakeBox({-1, -1, floor}, {31, wall, 21}));
  const TopoDS_Shape solid =
      Divide(Cut(stepped, BRepPrimAPI_MakeCylinder(gp_Ax2(centre, gp::DY()).Translated({0, -1, 0}), hole, 20).Shape()));
  const auto isRim = [&](const gp_Pnt& iMiddle) { return std::abs(iMiddle.Distance(centre) - hole) < 1e-6; };
  const auto isValley = [&](const gp_Pnt& iMiddle) { return std::hypot(iMiddle.Y() - wall, iMiddle.Z() - floor) < 1e-6; };
  const TopoDS_Shape rounded = RoundSharpEdges(RoundSharpEdges(solid, radius, isRim, true).Shape, radius, isValley, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  EXPECT_LT(MeasureEdges(rounded, isValley), 2 * (hole + radius));
}

// A valley ends on a wall whose parts lean against each other by a hair. As one plane it would miss corners by more than the
// steps above and below the wall are high, whose edges would lie within these corners then.
TEST(SolidRounder, LeavesLowStepsOnWallsThatHardlyLean) {
  const double lean = 3e-7, step = 1.5e-6, radius = 2;
  const auto extrude = [&](double iLow, double iHigh, double iLength) {
    BRepBuilderAPI_MakePolygon outline;
    for (const auto& [y, z] : {std::pair(lean * (iLow - 10), iLow), {20., iLow}, {20., iHigh}, {lean * (iHigh - 10), iHigh}})
      outline.Add(gp_Pnt(0, y, z));
    outline.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(iLength, 0, 0)).Shape();
  };
  const TopoDS_Shape ground = Fuse(MakeBox({0, 0, 0}, {40, 20, 10}), MakeBox({0, 0, -step}, {10, 20, 0})),
                     solid = Fuse(Fuse(ground, extrude(10, 20, 20)), extrude(20, 20 + step, 10));
  const auto isValley = [](const gp_Pnt& iMiddle) { return iMiddle.Distance({20, 10, 10}) < 1e-3; };
  ASSERT_GT(MeasureEdges(solid, isValley), 19);
  const TopoDS_Shape rounded = Round(solid, radius, isValley, true).Shape;
  EXPECT_TRUE(IsValid(rounded));
  for (TopExp_Explorer each(rounded, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    const double length = GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(edge));
    EXPECT_GT(length, BRep_Tool::Tolerance(TopExp::FirstVertex(edge)));
    EXPECT_GT(length, BRep_Tool::Tolerance(TopExp::LastVertex(edge)));
  }
}
