#include "offset/ZorThick.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_GTransform.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeSolid.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepLib.hxx>
#include <BRepOffsetAPI_ThruSections.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Hyperbola.hxx>
#include <Geom_OffsetSurface.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <array>
#include <gp.hxx>
#include <gp_GTrsf.hxx>

#include "build/ZorTopSkin.h"
#include "offset/OffsetBody.h"
#include "offset/TracedSkin.h"
#include "support/JournalCheck.h"
#include "support/Models.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorTopBuilder.h"

namespace {

class Thick : public Operators {
 protected:
  ZorBody* Enter(const TopoDS_Shape& iShape) const { return ZorCreateBodyFromShape(Factory, iShape); }
  ZorBody* Offset(ZorBody* iBody, double iOffset, ZorQelJournalList* iJournal = nullptr) const {
    ZorTopData data(nullptr, iJournal);
    ZorThick thick(&data, iBody, 0);
    thick.SetDefaultOffsetValue(iOffset);
    EXPECT_EQ(thick.Run(), 1);
    return thick.GetResult();
  }
  static double VolumeOf(const ZorBody* iBody) { return ZorBodyFigures(*iBody).Volume; }
  // Whether all faces of a solid have moved by the offset, as the volume between both skins tells.
  void ExpectAllMoved(const ZorBody* iSolid, const MovedFacesResult& iMoved, double iOffset) const {
    ASSERT_FALSE(iMoved.Shape.IsNull()) << iMoved.Reason;
    EXPECT_TRUE(IsValid(iMoved.Shape));
    const ZorBodyFigures before(*iSolid), after(*Enter(iMoved.Shape));
    const double swept = (before.Area + after.Area) / 2 * iOffset;
    EXPECT_NEAR(after.Volume - before.Volume, swept, 1e-3 * std::abs(swept));
  }
  // None where nothing could move.
  static std::vector<MovedFacesResult> MoveAndMend(const ZorBody* iBody, const FaceMoves& iMoves) {
    const MovedFacesResult settled = MoveFaces(ZorGetShapeOfBody(iBody), iMoves);
    EXPECT_TRUE(settled.Skin);
    if (!settled.Skin) return {};
    return MendMovedFaces(iBody, iMoves, *settled.Skin, settled.Refused, MendingWay::Usual);
  }
  // Those whose middles are wanted.
  static TopoDS_Shape RoundEdges(const TopoDS_Shape& iSolid, double iRadius, bool (*iIsWanted)(const gp_Pnt&)) {
    BRepFilletAPI_MakeFillet fillet(iSolid);
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(iSolid, TopAbs_EDGE, edges);
    for (int i = 1; i <= edges.Extent(); i++) {
      const BRepAdaptor_Curve curve(TopoDS::Edge(edges(i)));
      if (iIsWanted(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2))) fillet.Add(iRadius, curve.Edge());
    }
    return fillet.Shape();
  }
  // On a plate of 80 x 80 x 20, with a fillet round its foot; a square one also has its upright edges rounded.
  static TopoDS_Shape MakePost(double iHalfWidth, double iRadius) {
    const bool isSquare = iHalfWidth > iRadius;
    const TopoDS_Shape post = isSquare ? MakeBox({-iHalfWidth, -iHalfWidth, 10}, {iHalfWidth, iHalfWidth, 50})
                                       : MakeCylinder({0, 0, 10}, iHalfWidth, 40);
    const TopoDS_Shape plate = Fuse(MakeBox({-40, -40, 0}, {40, 40, 20}), post);
    BRepFilletAPI_MakeFillet fillet(plate);
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(plate, TopAbs_EDGE, edges);
    for (int i = 1; i <= edges.Extent(); i++) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges(i));
      const gp_Pnt start = BRep_Tool::Pnt(TopExp::FirstVertex(edge)), end = BRep_Tool::Pnt(TopExp::LastVertex(edge));
      const bool isFoot = start.Z() == 20 && end.Z() == 20, isUpright = isSquare && std::abs(start.Z() - end.Z()) > 1;
      if (std::abs(start.X()) < 39 && (isFoot || isUpright)) fillet.Add(iRadius, edge);
    }
    return fillet.Shape();
  }
};

}  // namespace

TEST_F(Thick, SolidsGrowAndShrinkByTheirFormulas) {
  const double pi = M_PI;
  const struct {
    const char* Name;
    TopoDS_Shape Shape;
    double Offset, Volume;
  } cases[] = {
      {"box", MakeBox({0, 0, 0}, {10, 10, 10}), 5, 20 * 20 * 20},
      {"cylinder", MakeCylinder({0, 0, 0}, 10, 20), 2, pi * 12 * 12 * 24},
      {"cylinder inwards", MakeCylinder({0, 0, 0}, 10, 20), -2, pi * 8 * 8 * 16},
      {"sphere", MakeSphere({0, 0, 0}, 10), 1, pi * 11 * 11 * 11 * 4 / 3},
      {"holes", MakeDrilledPlate(40, 20, 10, 3, 2), 1, 42 * 22 * 12 - 2 * pi * 2 * 2 * 12},
      {"boss", Fuse(MakeBox({0, 0, 0}, {40, 40, 10}), MakeCylinder({20, 20, 5}, 8, 15)), 1, 42 * 42 * 12 + pi * 9 * 9 * 10},
  };
  for (const auto& [name, shape, offset, volume] : cases) {
    SCOPED_TRACE(name);
    ZorBody* const body = Enter(shape);
    ZorBody* const moved = Offset(body, offset);
    ASSERT_TRUE(moved);
    EXPECT_NEAR(VolumeOf(moved), volume, 1e-5 * volume);
    EXPECT_NEAR(VolumeOf(Offset(moved, -offset)), VolumeOf(body), 1e-5 * volume);
  }
}

// Tubes round corners that shrink until they touch their axes. Files are written from them, too, which may change the shape.
TEST_F(Thick, RoundCornersShrinkUntilTheyTouchTheirAxes) {
  const auto round = [](const TopoDS_Shape& iBox, double iRadius, double iSlope) {
    BRepFilletAPI_MakeFillet fillet(iBox);
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(iBox, TopAbs_EDGE, edges);
    for (int i = 1; i <= edges.Extent(); i++) {
      const TopoDS_Edge edge = TopoDS::Edge(edges(i));
      const double first = BRep_Tool::Pnt(TopExp::FirstVertex(edge)).Z(), last = BRep_Tool::Pnt(TopExp::LastVertex(edge)).Z();
      if (std::abs(first - last) > 1 ? iSlope > 0 : iSlope == 0 && first < 2) fillet.Add(iRadius, edge);
    }
    return fillet.Shape();
  };
  const TopoDS_Shape box = round(round(MakeBox({0, 0, 0}, {40, 30, 10}), 6, 1), 3.5, 0),
                     inner = round(round(MakeBox({1, 1, 1}, {39, 29, 9}), 5, 1), 2.5, 0);
  const std::string path = testing::TempDir() + "shrunk.stp";
  ASSERT_TRUE(WriteStepFile(box, path));
  const TopoDS_Shape shrunk = ZorGetShapeOfBody(Offset(Enter(ReadStepFile(path)), -1));
  ASSERT_TRUE(WriteStepFile(shrunk, path));
  EXPECT_NEAR(::VolumeOf(shrunk), ::VolumeOf(inner), 0.1);
  EXPECT_NEAR(::VolumeOf(ReadStepFile(path)), ::VolumeOf(inner), 0.1);
}

// What stands on an arch of a parabola, 20 wide and 10 high. Its wall goes on straight until it meets the flat one.
TEST_F(Thick, WallsSweptFromSplinesMeetTheirNeighbours) {
  TColgp_Array1OfPnt poles(1, 3);
  poles(1) = {0, 0, 0};
  poles(2) = {10, 20, 0};
  poles(3) = {20, 0, 0};
  TColStd_Array1OfReal knots(1, 2);
  knots(2) = 1;
  TColStd_Array1OfInteger multiplicities(1, 2);
  multiplicities.Init(3);
  const Handle(Geom_Curve) arch = new Geom_BSplineCurve(poles, knots, multiplicities, 2);
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(arch), BRepBuilderAPI_MakeEdge(poles(3), poles(1)));
  ZorBody* const body = Enter(BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline), gp_Vec(0, 0, 10)));
  const double slope = std::atan(2.), border = 20 + std::sqrt(500.) + 5 * std::log(2 + std::sqrt(5.));
  const double corners = 2 * std::tan((M_PI - slope) / 2), area = 400 / 3. + border + corners + slope;
  EXPECT_NEAR(VolumeOf(Offset(body, 1)), 12 * area, 1e-4 * 12 * area);
}

// As on a cone that a plane cuts along its axis. What is offset from an endless hyperbola would spoil the whole file.
TEST_F(Thick, WallsSweptFromHyperbolasComeBackFromFiles) {
  const Handle(Geom_Curve) arch = new Geom_Hyperbola(gp::XOY(), 10, 5);
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(arch, -1, 1), BRepBuilderAPI_MakeEdge(arch->Value(1), arch->Value(-1)));
  gp_Trsf slope;  // a roof whose ridge ends in a corner, which won't lie on all four moved faces
  slope.SetRotation(gp_Ax1(arch->Value(1).Translated({0, 0, 10}), gp_Dir(1, 1, 0)), 0.03);
  const TopoDS_Shape solid = Cut(BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline), gp_Vec(0, 0, 10)),
                                 BRepBuilderAPI_Transform(MakeBox({-50, -50, 10}, {50, 50, 20}), slope).Shape());
  const TopoDS_Shape grown = ZorGetShapeOfBody(Offset(Enter(solid), 1));
  const std::string path = testing::TempDir() + "hyperbola.stp";
  ASSERT_TRUE(WriteStepFile(grown, path));
  const TopoDS_Shape read = ReadStepFile(path);
  EXPECT_TRUE(IsValid(read));
  EXPECT_NEAR(::VolumeOf(read), ::VolumeOf(grown), 1e-4 * ::VolumeOf(grown));
}

// An oval pit is a spline: made anew, it would be another one.
TEST_F(Thick, FacesFarFromThoseThatMoveStayAsTheyAre) {
  gp_GTrsf oval;
  oval.SetValue(1, 1, 1.5);
  const TopoDS_Shape cone = BRepPrimAPI_MakeCone(gp_Ax2({20, 20, 20}, gp_Dir(0, 0, -1)), 8, 0, 10).Shape();
  ZorBody* const body = Enter(Cut(MakeBox({0, 0, 0}, {100, 40, 20}), BRepBuilderAPI_GTransform(cone, oval, true).Shape()));
  ZorThick thick(nullptr, body, 0);
  thick.SetDefaultOffsetValue(0);
  for (ZorFace* face : body->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetLow().X > 99.9) thick.Append(face, 2);
  EXPECT_EQ(thick.Run(), 1);
  EXPECT_NEAR(VolumeOf(thick.GetResult()) - VolumeOf(body), 2 * 40 * 20, 5e-3);
}

// A bevel that moves less than the top ends over that, where it is nearer to it than the top's way.
TEST_F(Thick, ABevelMayMoveLessThanTheFaceBesideIt) {
  BRepBuilderAPI_MakePolygon profile;
  for (const gp_Pnt& corner : {gp_Pnt(0, 0, 0), gp_Pnt(20, 0, 0), gp_Pnt(20, 0, 9.5), gp_Pnt(19.5, 0, 10), gp_Pnt(0, 0, 10)})
    profile.Add(corner);
  profile.Close();
  ZorBody* const body = Enter(BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(profile.Wire()), gp_Vec(0, 20, 0)).Shape());
  ZorThick thick(nullptr, body, 0);
  thick.SetDefaultOffsetValue(0.2);
  for (ZorFace* face : body->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetLow().Z > 9.9) thick.Append(face, 0.8);
  ASSERT_EQ(thick.Run(), 1);
  const double bevel = 20.2 + 10.8 - (29.5 + 0.2 * std::sqrt(2));
  EXPECT_NEAR(VolumeOf(thick.GetResult()), (20.4 * 11 - bevel * bevel / 2) * 20.4, 1e-6);
}

// The top goes over into a fillet and moves less than that, so it steps there. On its other side a bore leaves a sharp edge,
// where no rim may stay.
TEST_F(Thick, NoRimStaysBesideAFaceThatSteps) {
  const TopoDS_Shape bore = BRepPrimAPI_MakeCylinder(gp_Ax2({20, -1, 6}, gp_Dir(0, 1, 0)), 4.5, 22).Shape();
  const TopoDS_Shape block = Cut(MakeBox({0, 0, 0}, {20, 20, 10}), bore);
  BRepFilletAPI_MakeFillet fillet(block);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(block, TopAbs_EDGE, edges);
  for (int i = 1; i <= edges.Extent(); i++) {
    Bnd_Box box;
    BRepBndLib::Add(edges(i), box);
    if (box.CornerMax().X() < 0.1 && box.CornerMin().Z() > 9.9) fillet.Add(1, TopoDS::Edge(edges(i)));
  }
  ZorBody* const body = Enter(fillet.Shape());
  ZorThick thick(nullptr, body, 0);
  thick.SetPropagationOff();
  thick.SetDefaultOffsetValue(0.2);
  for (ZorFace* face : body->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetLow().Z > 9.9) thick.Append(face, 0.1);
  ASSERT_EQ(thick.Run(), 1);
  const TopoDS_Shape moved = ZorGetShapeOfBody(thick.GetResult());
  for (const double x : {10., 17.9, 18.1}) {
    EXPECT_EQ(BRepClass3d_SolidClassifier(moved, {x, 10, 10.09}, 1e-7).State(), TopAbs_IN);
    EXPECT_EQ(BRepClass3d_SolidClassifier(moved, {x, 10, 10.11}, 1e-7).State(), TopAbs_OUT);
  }
}

// Round posts thinner than the offset vanish, round edges become sharp. The fillet round the foot stays and ends in a tip. At a
// height below its centre it lies this far outside of the post's sides.
TEST_F(Thick, FilletsOutliveWhatStoodOnThem) {
  const double radius = 4, offset = 4.8, grown = radius + offset;
  const double plate = std::pow(80 - 2 * offset, 2) * (20 - 2 * offset);
  for (const double halfWidth : {4., 15.}) {
    SCOPED_TRACE(halfWidth);
    double volume = plate;
    constexpr int slices = 20000;
    for (int i = 0; i < slices; i++) {
      const double below = (i + 0.5) / slices * grown, side = radius - std::sqrt(grown * grown - below * below);
      const double round = std::max(0., radius + side);  // of the section's corners
      const double half = halfWidth + side;
      const double section = halfWidth > radius ? 4 * half * half - (4 - M_PI) * round * round : M_PI * round * round;
      volume += section * grown / slices;
    }
    if (halfWidth > radius) volume += std::pow(2 * (halfWidth - offset), 2) * (50 - offset - 20 - radius);
    const ZorBody* const moved = Offset(Enter(MakePost(halfWidth, radius)), -offset);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(moved)));
    EXPECT_NEAR(VolumeOf(moved), volume, 1e-4 * volume);
  }
}

// Where a barrel lies on a plate they part from an edge so sharp that both would go on far into the matter: a ball rolls round
// it.
TEST_F(Thick, RoundFacesDontRunOnFarFromSharpEdges) {
  const TopoDS_Shape barrel = BRepPrimAPI_MakeCylinder(gp_Ax2({-3, 0, 14}, gp_Dir(1, 0, 0)), 4.5, 6).Shape();
  const TopoDS_Shape moved = ZorGetShapeOfBody(Offset(Enter(Fuse(MakeBox({-10, -10, 0}, {10, 10, 10}), barrel)), -0.2));
  EXPECT_TRUE(IsValid(moved));
  const gp_Pnt kept(0, 1.75, 9.95);  // 0.3 from the edge, but beyond the plane and the cylinder that have moved
  EXPECT_EQ(BRepClass3d_SolidClassifier(moved, kept, 1e-7).State(), TopAbs_IN);
}

// A pocket between a round and a flat wall, which meet at 20 degrees. Nothing else is rounded: the walls go on to its bottom.
TEST_F(Thick, ABallRollsRoundTheTipsOfPocketsAlone) {
  constexpr double radius = 10, angle = M_PI / 9, depth = 3, offset = 0.2;
  const double chord = radius * std::cos(angle);
  const TopoDS_Shape pocket = Cut(MakeCylinder({0, 0, 7}, radius, depth), MakeBox({-20, -20, 0}, {chord, 20, 20}));
  const ZorBody* const moved = Offset(Enter(Cut(MakeBox({0, -10, 0}, {20, 10, 10}), pocket)), -offset);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(moved)));
  const double area = radius * radius * (angle - std::sin(angle) * std::cos(angle));
  const double border = 2 * radius * (angle + std::sin(angle));
  const double block = std::pow(20 - 2 * offset, 2) * (10 - 2 * offset);
  EXPECT_NEAR(VolumeOf(moved), block - depth * (area + border * offset + M_PI * offset * offset), 1e-4);
}

// A narrow one between two round walls, whose rim is chamfered.
TEST_F(Thick, ABallRollsRoundTheTipsOfChamferedPockets) {
  constexpr double radius = 2.6, apart = 2.5, chamfer = 0.3, offset = 0.2;
  const auto standAt = [](double iY) { return gp_Ax2({0, iY, 0}, gp_Dir(0, 0, 1)); };
  const auto wall = [&](double iY) { return BRepPrimAPI_MakeCylinder(standAt(iY), radius, 8).Shape(); };
  const auto rim = [&](double iY) { return BRepPrimAPI_MakeCone(standAt(iY), radius + chamfer, radius, chamfer).Shape(); };
  const TopoDS_Shape slit = Cut(MakeBox({-5, -5, 0}, {5, 5, 8}), BRepAlgoAPI_Common(wall(apart), wall(-apart)));
  const TopoDS_Shape moved = ZorGetShapeOfBody(Offset(Enter(Cut(slit, BRepAlgoAPI_Common(rim(apart), rim(-apart)))), -offset));
  EXPECT_TRUE(IsValid(moved));
  const double tip = std::sqrt(radius * radius - apart * apart) + offset;
  EXPECT_EQ(BRepClass3d_SolidClassifier(moved, {tip - 1e-3, 0, 4}, 1e-7).State(), TopAbs_OUT);
  EXPECT_EQ(BRepClass3d_SolidClassifier(moved, {tip + 1e-3, 0, 4}, 1e-7).State(), TopAbs_IN);
}

// Where a round groove touches the underside of a block nothing but an edge without thickness is left.
TEST_F(Thick, ABallRollsRoundEdgesWithoutThickness) {
  const TopoDS_Shape groove = BRepPrimAPI_MakeCylinder(gp_Ax2({0, -1, 2}, gp_Dir(0, 1, 0)), 2, 7).Shape();
  const TopoDS_Shape moved = ZorGetShapeOfBody(Offset(Enter(Cut(MakeBox({0, 0, 0}, {4, 5, 2}), groove)), 0.2));
  EXPECT_TRUE(IsValid(moved));
  const auto stateAt = [&](double iX) { return BRepClass3d_SolidClassifier(moved, {iX, 2.5, 0}, 1e-7).State(); };
  EXPECT_EQ(stateAt(-0.199), TopAbs_IN);
  EXPECT_EQ(stateAt(-0.201), TopAbs_OUT);
}

// 10 x 20 x 10, the edge at the end of x on top with a radius of 2.
static TopoDS_Shape MakeRoundedBlock() {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 20, 10});
  BRepFilletAPI_MakeFillet rounding(box);
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next()) {
    const TopoDS_Edge& top = TopoDS::Edge(edge.Current());
    const gp_XYZ sum = BRep_Tool::Pnt(TopExp::FirstVertex(top)).XYZ() + BRep_Tool::Pnt(TopExp::LastVertex(top)).XYZ();
    if (sum.X() == 20 && sum.Z() == 20 && rounding.Contour(top) == 0) rounding.Add(2, top);
  }
  return rounding.Shape();
}

// A rib stands flush with a wall whose top is rounded: above it the skin folds back without a gap, and a ball has to roll there.
// Walls of a pocket elsewhere go on until they meet, also a free-form one.
TEST_F(Thick, ABallRollsWhereTheSkinFoldsBackAlone) {
  constexpr double offset = 0.05;
  const TopoDS_Shape block = MakeRoundedBlock();
  const gp_Pnt corners[] = {{6, 12, 9}, {2, 11, 9}, {2, 5, 9}, {5.85, 5, 9}, {6, 8, 9}};
  TColgp_Array1OfPnt poles(1, 4);
  poles(1) = corners[0];
  poles(2) = {4.5, 12, 9};
  poles(3) = {3.36, 10.37, 9};  // so that the walls meet at 65 degrees
  poles(4) = corners[1];
  TColStd_Array1OfReal knots(1, 2);
  knots(1) = 0;
  knots(2) = 1;
  TColStd_Array1OfInteger multiplicities(1, 2);
  multiplicities.Init(4);
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(new Geom_BSplineCurve(poles, knots, multiplicities, 3)));
  for (int i = 1; i < 5; i++) outline.Add(BRepBuilderAPI_MakeEdge(corners[i], corners[(i + 1) % 5]));
  const TopoDS_Shape pocket = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline), gp_Vec(0, 0, 2));
  const TopoDS_Shape solid = Fuse(Cut(block, pocket), MakeBox({10, 8, 2}, {12, 12, 12}));
  const ZorBody* const body = Enter(solid);
  const FaceMoves moves{[](const TopoDS_Face&) { return -offset; }};
  const auto mended = MoveAndMend(body, moves);
  ASSERT_FALSE(mended.empty());
  const TopoDS_Shape& moved = mended.front().Shape;
  EXPECT_TRUE(IsValid(moved));
  const auto stateAt = [&](const gp_Pnt& iPoint) { return BRepClass3d_SolidClassifier(moved, iPoint, 1e-7).State(); };
  constexpr double within = 0.9 * offset, beyond = 1.1 * offset;
  EXPECT_EQ(stateAt({10, 10, 8 - within}), TopAbs_OUT);
  EXPECT_EQ(stateAt({10, 10, 8 - beyond}), TopAbs_IN);
  EXPECT_EQ(stateAt(gp_Pnt(2 - 0.8 * offset, 11 + 1.25 * offset, 9.5)), TopAbs_OUT);
}

// The ridge of a sharp notch alone is rounded where that is asked for; a right-angled pocket keeps its corners.
TEST_F(Thick, ABallRollsRoundSomeRidgesBesideKnownEdges) {
  constexpr double offset = 0.2;
  const TopoDS_Face notch =
      BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon({2.5, 13, 9}, gp_Pnt(3, 15, 9), {3.5, 13, 9}, true));
  const TopoDS_Shape holes = Fuse(BRepPrimAPI_MakePrism(notch, gp_Vec(0, 0, 2)), MakeBox({2, 3, 9}, {5, 6, 11}));
  const ZorBody* const body = Enter(Cut(Fuse(MakeRoundedBlock(), MakeBox({10, 8, 2}, {12, 12, 12})), holes));
  FaceMoves moves{[](const TopoDS_Face&) { return -offset; }};
  const auto isAtTip = [](const TopoDS_Vertex& iEnd) {
    const gp_Pnt end = BRep_Tool::Pnt(iEnd);
    return std::hypot(end.X() - 3, end.Y() - 15) < 1e-6;
  };
  moves.Rolls = [&](const TopoDS_Edge& iEdge) {
    return isAtTip(TopExp::FirstVertex(iEdge)) && isAtTip(TopExp::LastVertex(iEdge));
  };
  const auto mended = MoveAndMend(body, moves);
  ASSERT_FALSE(mended.empty());
  EXPECT_TRUE(IsValid(mended.front().Shape));
  const auto stateAt = [&](const gp_Pnt& iPoint) {
    return BRepClass3d_SolidClassifier(mended.front().Shape, iPoint, 1e-7).State();
  };
  EXPECT_EQ(stateAt({3, 15 + 0.95 * offset, 9.5}), TopAbs_OUT);
  EXPECT_EQ(stateAt({3, 15 + 1.05 * offset, 9.5}), TopAbs_IN);
  EXPECT_EQ(stateAt({5 + 0.95 * offset, 6 + 0.95 * offset, 9.5}), TopAbs_OUT);
}

// Beside such a rib, where a wall bends so little at its foot that its two parts don't tell there where they meet.
TEST_F(Thick, KnownEdgesStayWhereFacesAllButTouch) {
  constexpr double offset = 0.2, bend = 0.25;
  BRepOffsetAPI_ThruSections room(true, true, 1e-6);
  for (const auto& [level, aside] : {std::pair(0., 0.), std::pair(10., bend)}) {
    BRepBuilderAPI_MakePolygon outline({aside, 0, level}, {0, 10, level}, {aside, 20, level}, {15, 20, level});
    outline.Add(gp_Pnt(15, 0, level));
    outline.Close();
    room.AddWire(outline);
  }
  room.Build();
  const TopoDS_Shape solid = Fuse(MakeRoundedBlock(), MakeBox({10, 8, 2}, {12, 12, 12}));
  const ZorBody* const body = Enter(BRepAlgoAPI_Common(solid, room.Shape()));
  const FaceMoves moves{[](const TopoDS_Face&) { return -offset; }};
  const auto mended = MoveAndMend(body, moves);
  ASSERT_FALSE(mended.empty());
  EXPECT_TRUE(IsValid(mended.front().Shape));
}

// Of a flat pyramid with sharp edges all round: the ball takes nearly half a turn at its corners. What lies within the way of a
// convex solid has a volume in closed form.
TEST_F(Thick, ABallRollsRoundSharpCorners) {
  constexpr double offset = 0.2;
  for (const double height : {0.2, 0.3}) {
    SCOPED_TRACE(height);
    const gp_XYZ corners[] = {{0, 0, 0}, {10, 0, 0}, {3, 8, 0}, {4, 3, height}};
    const gp_XYZ centre = (corners[0] + corners[1] + corners[2] + corners[3]) / 4;
    double volume = 80 * height / 6 + 4 * M_PI / 3 * std::pow(offset, 3);
    gp_XYZ normals[4];  // of the face without that corner
    BRepBuilderAPI_Sewing skin;
    for (int left = 0; left < 4; left++) {
      const gp_XYZ &first = corners[(left + 1) % 4], &second = corners[(left + 2) % 4], &third = corners[(left + 3) % 4];
      skin.Add(BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon(gp_Pnt(first), gp_Pnt(second), gp_Pnt(third), true).Wire()));
      const gp_XYZ across = (second - first) ^ (third - first);
      normals[left] = across.Normalized() * (across * (first - centre) < 0 ? -1 : 1);
      volume += across.Modulus() / 2 * offset;
    }
    for (int one = 0; one < 4; one++)
      for (int other = 0; other < one; other++) {
        const int from = other > 0 ? 0 : one > 1 ? 1 : 2, to = 6 - one - other - from;  // the edge that both have
        const double turn = std::acos(normals[one] * normals[other]);
        volume += (corners[to] - corners[from]).Modulus() * turn / 2 * offset * offset;
      }
    skin.Perform();
    TopoDS_Solid pyramid = BRepBuilderAPI_MakeSolid(TopoDS::Shell(skin.SewedShape()));
    BRepLib::OrientClosedSolid(pyramid);
    const ZorBody* const moved = Offset(Enter(pyramid), offset);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(moved)));
    EXPECT_NEAR(VolumeOf(moved), volume, 1e-4 * volume);
  }
}

// The upper edge of a wall goes on beside a bevel, which begins at a round that touches the wall: three edges leave that corner
// on one line.
TEST_F(Thick, ABallRollsOnWhereAnEdgeDivides) {
  constexpr double offset = 0.2, height = 10, side = 10, slope = 0.2;
  const gp_Pnt corners[] = {{side + 1, 6, 0}, {14, 6, 0}, {14, 12, 0}, {0, 12, 0}, {0, 0, 0}, {side, 0, 0}, {side, 5, 0}};
  const gp_Circ round(gp_Ax2({side + 1, 5, 0}, gp::DZ()), 1);
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(round, M_PI / 2, M_PI));
  for (int i = 0; i + 1 < 7; i++) outline.Add(BRepBuilderAPI_MakeEdge(corners[i], corners[i + 1]));
  const TopoDS_Shape block = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline), gp_Vec(0, 0, height));
  BRepBuilderAPI_MakePolygon above({side - slope, -1, height + 1}, {side + slope * (height + 1), -1, -1}, {20, -1, -1},
                                   {20, -1, height + 1}, true);
  const TopoDS_Shape solid = Cut(block, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(above.Wire()), gp_Vec(0, 20, 0)));
  const MovedFacesResult moved = TraceMovedFaces(Enter(solid), {[](const TopoDS_Face&) { return offset; }}, true);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
  for (const double y : {3., 9.})
    for (const double way : {0.99 * offset, 1.01 * offset}) {
      const gp_Pnt point(side + way * M_SQRT1_2, y, height + way * M_SQRT1_2);
      EXPECT_EQ(BRepClass3d_SolidClassifier(moved.Shape, point, 1e-7).State(), way < offset ? TopAbs_IN : TopAbs_OUT);
    }
}

// Where a bevel ends at a slanting side, their corner comes to lie over an edge, beside its end.
TEST_F(Thick, CornersOfBevelsAreFollowedAtSlantingSides) {
  TopoDS_Shape solid = MakeBox({0, 0, 0}, {10, 20, 10});
  const std::pair<gp_Pnt, gp_Dir> sides[] = {
      {{8, 0, 8}, {1, 0, 1}}, {{2, 0, 8}, {-1, 0, 1}}, {{0, 18, 0}, {0, 2, 1}}, {{0, 1, 0}, {0, -2, 1}}};
  for (const auto& [place, out] : sides) {
    gp_Trsf there;
    there.SetDisplacement(gp_Ax3(), gp_Ax3(place, out));
    solid = Cut(solid, BRepBuilderAPI_Transform(MakeBox({-30, -30, 0}, {30, 30, 30}), there).Shape());
  }
  const FaceMoves moves{[](const TopoDS_Face&) { return 1.; }};
  const MovedFacesResult moved = TraceMovedFaces(Enter(solid), moves, false);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_NEAR(::VolumeOf(moved.Shape), ::VolumeOf(MoveFaces(solid, moves).Shape), 1e-3);
}

// Where an outline hardly turns there is no room for a ball between the pipes.
TEST_F(Thick, PipesGoOnFromEachOtherWhereRidgesHardlyTurn) {
  constexpr double offset = 0.2, half = 5, width = 8, height = 3;
  for (const double turn : {-0.08, -0.02, 0.02, 0.05, 0.08}) {
    SCOPED_TRACE(turn);
    const double rise = half * std::tan(turn / 2);
    BRepBuilderAPI_MakePolygon outline;
    for (const gp_Pnt& corner :
         {gp_Pnt(0, 0, 0), gp_Pnt(half, -rise, 0), gp_Pnt(2 * half, 0, 0), gp_Pnt(2 * half, width, 0), gp_Pnt(0, width, 0)})
      outline.Add(corner);
    outline.Close();
    const TopoDS_Shape block = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()), gp_Vec(0, 0, height));
    const MovedFacesResult moved = TraceMovedFaces(Enter(block), {[](const TopoDS_Face&) { return offset; }}, true);
    ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
    EXPECT_TRUE(IsValid(moved.Shape));
    const double area = half * (2 * width + rise), border = 2 * (half / std::cos(turn / 2) + width + half);
    const double volume = area * height + (2 * area + border * height) * offset + M_PI * (border / 2 + height) * offset * offset +
                          4 * M_PI / 3 * std::pow(offset, 3);
    EXPECT_NEAR(VolumeOf(Enter(moved.Shape)), volume, 1e-4);
  }
}

// Balls roll round the tip of a wedge and all that its rim leads to. Beside a corner that turns a little more the pipes then meet
// in an edge so short that it is found twice: both times it bounds nothing.
TEST_F(Thick, EdgesThatBoundNothingLeaveTheSkinToOtherWays) {
  constexpr double offset = 0.05, length = 10, side = 2, turn = M_PI / 10, height = 3;
  const gp_Pnt beyond(length + side * std::cos(turn), side * std::sin(turn), 0);
  const TopoDS_Wire outline = BRepBuilderAPI_MakePolygon({0, 0, 0}, {length, 0, 0}, beyond, {length, 2.5, 0}, true);
  ZorBody* const wedge = Enter(BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline).Face(), gp_Vec(0, 0, height)));
  const MovedFacesResult moved = TraceMovedFaces(wedge, {[](const TopoDS_Face&) { return offset; }}, false);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
  const ZorBodyFigures before(*wedge), after(*Enter(moved.Shape));
  EXPECT_NEAR(after.Volume - before.Volume, offset * (before.Area + after.Area) / 2, 20 * std::pow(offset, 3));
}

// Round a slot, the straight sides of which have hardly any length.
TEST_F(Thick, PipesMayBeShorterThanTheyAreRound) {
  constexpr double offset = 0.6, radius = 4, side = 0.01, width = 12, height = 3;
  const TopoDS_Shape block = Cut(MakeBox({0, 0, 0}, {width, width, height}), MakeCylinder({6, 6, -1}, radius, height + 2));
  const TopoDS_Shape slotted = Cut(Cut(block, MakeCylinder({6 + side, 6, -1}, radius, height + 2)),
                                   MakeBox({6, 6 - radius, -1}, {6 + side, 6 + radius, height + 1}));
  const MovedFacesResult moved = TraceMovedFaces(Enter(slotted), {[](const TopoDS_Face&) { return offset; }}, true);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
  const double whole = width * width * height + 2 * width * (width + 2 * height) * offset +
                       M_PI * (2 * width + height) * offset * offset + 4 * M_PI / 3 * std::pow(offset, 3);
  const double left = radius - offset, quarter = M_PI / 4 * offset * offset,
               slot = (M_PI * left + 2 * side) * left * height +
                      2 * (M_PI * (radius * radius * offset - 2 * radius * quarter + 2 * std::pow(offset, 3) / 3) +
                           2 * side * (radius * offset - quarter));
  EXPECT_NEAR(VolumeOf(Enter(moved.Shape)), whole - slot, 1e-3);
}

// Arcs of more than half a turn end on the same side on which they begin.
TEST_F(Thick, PipesTouchTheirFacesAlongLongArcs) {
  constexpr double offset = 0.7, radius = 3.5, side = 2, height = 3;
  const TopoDS_Shape disc = Cut(MakeCylinder({0, 0, 0}, radius, height), MakeBox({side, -5, -1}, {5, 5, height + 1}));
  const MovedFacesResult moved = TraceMovedFaces(Enter(disc), {[](const TopoDS_Face&) { return offset; }}, true);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  for (TopExp_Explorer edge(moved.Shape, TopAbs_EDGE); edge.More(); edge.Next())
    EXPECT_LT(BRep_Tool::Tolerance(TopoDS::Edge(edge.Current())), 1e-4);
}

// Its wall comes to touch the line in which the top goes over into a rounded edge, in one point. That needs no long search.
TEST_F(Thick, BoresMayComeToTouchARoundEdge) {
  constexpr double offset = -0.5, radius = 2, width = 24, height = 12;
  const TopoDS_Shape block = RoundEdges(MakeBox({0, 0, 0}, {40, width, height}), radius,
                                        [](const gp_Pnt& iMiddle) { return iMiddle.X() == 40 && iMiddle.Z() == height; });
  ZorBody* const solid = Enter(Cut(block, MakeCylinder({40 - 2 * radius + offset, width / 2, -1}, radius, height + 2)));
  FaceMoves moves{[](const TopoDS_Face&) { return offset; }};
  moves.IsTrial = true;
  ExpectAllMoved(solid, OffsetBody(solid, moves), offset);
}

// Where a bore cuts into the flank of a cone their edge climbs to a crest and comes down again: places near one end are near to
// the other one, too.
TEST_F(Thick, PipesAreFollowedOverEdgesThatComeBack) {
  constexpr double offset = 0.05;
  const TopoDS_Shape cone = BRepPrimAPI_MakeCone(13.5, 11, 13.4).Shape();
  const TopoDS_Shape bored = Cut(cone, MakeCylinder({14.35, 0, -1}, 2.85, 20));
  ZorBody* const solid = Enter(Cut(bored, MakeBox({5, 0, -1}, {20, 20, 5.8})));
  const MovedFacesResult moved = TraceMovedFaces(solid, {[](const TopoDS_Face&) { return offset; }}, true);
  ExpectAllMoved(solid, moved, offset);
}

// A ball leaves a torus round a circle, also round one that is drawn as a spline.
TEST_F(Thick, PipesRoundCirclesOfSplinesAreTori) {
  constexpr double offset = 0.7, radius = 3.5, height = 3;
  const Handle(Geom_Curve) circle = GeomConvert::CurveToBSplineCurve(new Geom_Circle(gp_Ax2(gp::Origin(), gp::DZ()), radius));
  const TopoDS_Wire outline = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(circle));
  const TopoDS_Shape disc = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline).Face(), gp_Vec(0, 0, height)).Shape();
  const MovedFacesResult moved = TraceMovedFaces(Enter(disc), {[](const TopoDS_Face&) { return offset; }}, true);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  for (TopExp_Explorer face(moved.Shape, TopAbs_FACE); face.More(); face.Next())
    EXPECT_LE(BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType(), GeomAbs_Torus);
  const double area = M_PI * radius * radius, border = 2 * M_PI * radius;
  EXPECT_NEAR(VolumeOf(Enter(moved.Shape)),
              area * height + (2 * area + border * height) * offset + M_PI * (border / 2 + height) * offset * offset +
                  4 * M_PI / 3 * std::pow(offset, 3),
              1e-3);
}

// Round a rim that winds through space they leave its faces along curves that wind as smoothly.
TEST_F(Thick, PipesLeaveTheirFacesWithoutRipples) {
  constexpr double offset = 0.7, radius = 3.5, height = 3, crown = 5;
  const gp_Ax2 across(gp_Pnt(-2 * radius, 0, height - crown), gp::DX());
  const TopoDS_Shape drum = BRepAlgoAPI_Common(MakeCylinder({0, 0, 0}, radius, 2 * height),
                                               BRepPrimAPI_MakeCylinder(across, crown, 4 * radius).Shape());
  const MovedFacesResult moved = TraceMovedFaces(Enter(drum), {[](const TopoDS_Face&) { return offset; }}, true);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  for (TopExp_Explorer edge(moved.Shape, TopAbs_EDGE); edge.More(); edge.Next())
    EXPECT_LT(BRep_Tool::Tolerance(TopoDS::Edge(edge.Current())), 1e-5);
}

// Where three fillets meet their ball has a pole in one of its corners.
TEST_F(Thick, BallsInCornersKeepTheirPoles) {
  constexpr double radius = 1.5;
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {20, 16, 10});
  BRepFilletAPI_MakeFillet rounding(box);
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next()) rounding.Add(radius, TopoDS::Edge(edge.Current()));
  for (const double offset : {0.7, -0.7}) {
    const MovedFacesResult moved =
        TraceMovedFaces(Enter(rounding.Shape()), {[offset](const TopoDS_Face&) { return offset; }}, false);
    ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
    EXPECT_TRUE(IsValid(moved.Shape));
    constexpr double a = 20 - 2 * radius, b = 16 - 2 * radius, c = 10 - 2 * radius;
    const double round = radius + offset;
    EXPECT_NEAR(
        VolumeOf(Enter(moved.Shape)),
        a * b * c + 2 * (a * b + b * c + c * a) * round + M_PI * (a + b + c) * round * round + 4 * M_PI / 3 * std::pow(round, 3),
        1e-4);
  }
}

// Where the corner of a rim is rounder than its fillet there is a spline, one border of which is a point.
TEST_F(Thick, TightCornersOfAFilletKeepTheirPoles) {
  constexpr double offset = -0.2;
  const TopoDS_Shape post =
      RoundEdges(MakeBox({0, 0, 0}, {20, 16, 10}), 2, [](const gp_Pnt& iMiddle) { return iMiddle.Z() == 5; });
  ZorBody* const rounded = Enter(RoundEdges(post, 2.8, [](const gp_Pnt& iMiddle) { return iMiddle.Z() == 10; }));
  ExpectAllMoved(rounded, TraceMovedFaces(rounded, {[](const TopoDS_Face&) { return offset; }}, false), offset);
}

// A hole leaves two arcs of the line along which a leaning wall goes over into its rounded rim: both are followed as one.
TEST_F(Thick, SmoothArcsGoOnBehindWhatInterruptsThem) {
  constexpr double height = 4, radius = 10, offset = 0.2;
  const TopoDS_Shape boss = RoundEdges(BRepPrimAPI_MakeCone(radius, radius - 0.5, height), 1,
                                       [](const gp_Pnt& iMiddle) { return iMiddle.Z() > height - 1e-6; });
  const gp_Ax2 axis({5, 1, height - 1}, gp_Dir(5, 1, 0));
  ZorBody* const solid = Enter(Cut(boss, BRepPrimAPI_MakeCylinder(axis, 0.5, radius).Shape()));
  ExpectAllMoved(solid, TraceMovedFaces(solid, {[](const TopoDS_Face&) { return offset; }}, false), offset);
}

// A clip for cables that is sunk into its plate a little has a neck far broader than both faces move, though these no longer
// meet.
TEST_F(Thick, ClipsStayOnTheirPlates) {
  constexpr double offset = -0.2, radius = 3, sunk = 0.3, width = 3;
  const gp_Ax2 axis({10, 5, sunk - radius}, gp::DY(), gp::DZ());
  const TopoDS_Shape rod = BRepPrimAPI_MakeCylinder(axis, radius, width).Shape(),
                     bore = BRepPrimAPI_MakeCylinder(axis, radius / 2, width).Shape();
  const TopoDS_Shape clip = Cut(Cut(rod, bore), MakeBox({9, 0, -10}, {11, 10, sunk - radius}));
  const ZorBody* const moved = Offset(Enter(Fuse(MakeBox({0, 0, 0}, {80, 60, 5}), clip)), offset);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(moved)));
  EXPECT_EQ(BRepClass3d_SolidClassifier(ZorGetShapeOfBody(moved), {10, 5 + width / 2, sunk / 2}, 1e-7).State(), TopAbs_IN);
}

// The foot of a boss runs over the line along which a wall goes over into the round above it.
TEST_F(Thick, SmoothEdgesGoOnBehindWhatInterruptsThem) {
  constexpr double offset = -0.2, round = 2.8, radius = 2.4, foot = 1.2, height = 10 - round - radius - foot + 0.15;
  const TopoDS_Shape block = RoundEdges(MakeBox({0, 0, 0}, {20, 10, 10}), round, [](const gp_Pnt& iMiddle) {
    return iMiddle.IsEqual({10, 10, 10}, 1e-6);
  });
  const TopoDS_Shape boss = BRepPrimAPI_MakeCylinder(gp_Ax2({6, 5, height}, gp_Dir(0, 1, 0)), radius, 8).Shape();
  const TopoDS_Shape solid = RoundEdges(Fuse(block, boss), foot, [](const gp_Pnt& iMiddle) {
    return iMiddle.Y() > 9.9 && iMiddle.Y() < 10.1 && std::hypot(iMiddle.X() - 6, iMiddle.Z() - height) < radius + 0.1;
  });
  ASSERT_TRUE(IsValid(solid));
  const MovedFacesResult moved = TraceMovedFaces(Enter(solid), {[](const TopoDS_Face&) { return offset; }}, false);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
}

// The rim of a hole runs a little over the line along which a wall goes over into a round. A narrower hole doesn't reach that.
TEST_F(Thick, HolesThatReachARoundLeaveItAsTheyShrink) {
  constexpr double offset = 0.6, radius = 2.1, over = 0.1, depth = 10, round = 2;
  const TopoDS_Shape block = RoundEdges(MakeBox({0, 0, 0}, {20, 14, 12}), round, [](const gp_Pnt& iMiddle) {
    return iMiddle.IsEqual({20, 14, 6}, 1e-6);
  });
  const gp_Ax2 axis({20 - round + over - radius, 14 - depth, 6}, gp::DY());
  const TopoDS_Shape hole = BRepPrimAPI_MakeCylinder(axis, radius, 2 * depth).Shape();
  const auto grow = [&](const TopoDS_Shape& iShape) {
    const MovedFacesResult moved = TraceMovedFaces(Enter(iShape), {[](const TopoDS_Face&) { return offset; }}, false);
    EXPECT_FALSE(moved.Shape.IsNull()) << moved.Reason;
    return moved.Shape.IsNull() ? 0 : VolumeOf(Enter(moved.Shape));
  };
  EXPECT_NEAR(grow(Cut(block, hole)), grow(block) - M_PI * std::pow(radius - offset, 2) * depth, 1e-3);
}

// Files draw edges a little off their faces.
TEST_F(Thick, BallsLeaveFacesThatTheirEdgesMiss) {
  constexpr double offset = 0.6, radius = 5, height = 3, gap = 6e-5;
  const TopoDS_Shape disc = MakeCylinder({0, 0, 0}, radius, height);
  for (TopExp_Explorer edge(disc, TopAbs_EDGE); edge.More(); edge.Next())
    if (const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current())); curve.GetType() == GeomAbs_Circle) {
      gp_Circ circle = curve.Circle();
      circle.SetRadius(radius + gap);
      BRep_Builder().UpdateEdge(curve.Edge(), GeomConvert::CurveToBSplineCurve(new Geom_Circle(circle)), 1.1 * gap);
    }
  const MovedFacesResult moved = TraceMovedFaces(Enter(disc), {[](const TopoDS_Face&) { return offset; }}, true);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
}

// What stays cuts off the pipes round the upright edges of a pocket.
TEST_F(Thick, BallsRollDownToAFloorThatStays) {
  constexpr double offset = 0.5, side = 20, height = 10, floor = 4, low = 5, high = 15;
  const TopoDS_Shape tray = Cut(MakeBox({0, 0, 0}, {side, side, height}), MakeBox({low, low, floor}, {high, high, height + 1}));
  const auto wayOf = [](const TopoDS_Face& iFace) {
    const gp_Ax1 axis = BRepAdaptor_Surface(iFace).Plane().Axis();
    return axis.IsParallel(gp::OZ(), 1e-6) && std::abs(axis.Location().Z() - floor) < 1e-6 ? 0 : -offset;
  };
  const MovedFacesResult moved = TraceMovedFaces(Enter(tray), {wayOf}, true);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  const double pocket = std::pow(high - low + 2 * offset, 2) - (4 - M_PI) * offset * offset;
  EXPECT_NEAR(VolumeOf(Enter(moved.Shape)),
              std::pow(side - 2 * offset, 2) * (height - 2 * offset) - pocket * (height - offset - floor), 1e-3);
}

// The pipes over two sides of a slot cross each other where the wall behind it has all but reached them.
TEST_F(Thick, CornersMayLieCloseTogether) {
  constexpr double offset = 0.5, room = 0.007, wall = 5 + offset + room;
  const TopoDS_Shape step = Cut(MakeBox({0, 0, 0}, {10, 10, 10}), MakeBox({-1, -1, 8}, {11, wall, 11}));
  const TopoDS_Shape slotted = Cut(step, MakeBox({5, 5, 5}, {11, wall, 11}));
  const MovedFacesResult moved = TraceMovedFaces(Enter(slotted), {[](const TopoDS_Face&) { return offset; }}, true);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
}

// Round posts side by side: from the line where they touch they part without an angle.
TEST_F(Thick, PostsMayTouchEachOther) {
  constexpr double radius = 5, height = 10;
  const TopoDS_Shape plate = MakeBox({-10, -10, -4}, {20, 10, 0});
  const TopoDS_Shape posts =
      Fuse(MakeCylinder({0, 0, -1}, radius, height + 1), MakeCylinder({2 * radius, 0, -1}, radius, height + 1));
  const TopoDS_Shape joined = Fuse(plate, posts);
  ASSERT_TRUE(IsValid(joined));
  for (const double offset : {-0.5, 0.5}) {
    const double grown = radius + offset, angle = offset > 0 ? std::acos(radius / grown) : 0;
    const double common = 2 * grown * grown * (angle - std::sin(angle) * std::cos(angle));
    const TopoDS_Shape moved = ZorGetShapeOfBody(Offset(Enter(joined), offset));
    EXPECT_TRUE(IsValid(moved));
    EXPECT_NEAR(::VolumeOf(moved),
                (30 + 2 * offset) * (20 + 2 * offset) * (4 + 2 * offset) + (2 * M_PI * grown * grown - common) * height, 0.1);
  }
}

// A round face that takes most of a turn has its bores on either side of where its outline begins.
TEST_F(Thick, BoresStayInRoundFacesOfMostOfATurn) {
  constexpr double offset = 0.2, radius = 10, height = 8;
  const TopoDS_Shape disc = Cut(MakeCylinder({0, 0, 0}, radius, height), MakeBox({8, -20, -1}, {20, 20, height + 1}));
  for (const double angle : {1.2, M_PI, 5.1}) {
    SCOPED_TRACE(angle);
    const gp_Dir way(std::cos(angle), std::sin(angle), 0);
    ZorBody* const bored = Enter(Cut(disc, BRepPrimAPI_MakeCylinder(gp_Ax2({0, 0, height / 2}, way), 1, 20)));
    const MovedFacesResult moved = TraceMovedFaces(bored, {[](const TopoDS_Face&) { return -offset; }}, false);
    ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
    EXPECT_TRUE(IsValid(moved.Shape));
    EXPECT_NEAR(VolumeOf(Enter(moved.Shape)), VolumeOf(Offset(bored, -offset)), 1e-2);
  }
}

// It parts a flat face, but not the round that this goes over into.
TEST_F(Thick, AGrooveThatClosesLeavesNoTrace) {
  constexpr double offset = 0.2;
  const TopoDS_Shape block = MakeRoundedBlock();
  const auto grow = [&](const TopoDS_Shape& iShape) {
    const MovedFacesResult moved = TraceMovedFaces(Enter(iShape), {[](const TopoDS_Face&) { return offset; }}, false);
    EXPECT_FALSE(moved.Shape.IsNull()) << moved.Reason;
    return moved.Shape.IsNull() ? 0 : VolumeOf(Enter(moved.Shape));
  };
  TopTools_IndexedMapOfShape parts;
  TopExp::MapShapes(Cut(block, MakeBox({-1, 9, 9}, {8, 9.3, 11})), TopAbs_FACE, parts);
  std::vector<TopoDS_Shape> faces(parts.cbegin(), parts.cend());
  std::ranges::sort(faces, {}, [](const TopoDS_Shape& iFace) {  // so that the round comes between both parts of the flat one
    Bnd_Box place;
    BRepBndLib::Add(iFace, place, false);
    return place.CornerMin().Y() + place.CornerMax().Y();
  });
  TopoDS_Shell skin;
  const BRep_Builder builder;
  builder.MakeShell(skin);
  for (const TopoDS_Shape& face : faces) builder.Add(skin, face);
  EXPECT_NEAR(grow(BRepBuilderAPI_MakeSolid(skin)), grow(block), 1e-4);
}

// A hole between two arcs closes all at once, also where its plate comes in two halves.
TEST_F(Thick, AHoleBetweenTwoArcsCloses) {
  constexpr double offset = 0.05, radius = 1.1, apart = 1.0876;
  const auto disc = [&](double iY) { return BRepPrimAPI_MakeCylinder(gp_Ax2({5, iY, -1}, gp::DZ()), radius, 4).Shape(); };
  const TopoDS_Shape plate = Fuse(MakeBox({0, 0, 0}, {10, 5, 2}), MakeBox({0, 5, 0}, {10, 10, 2}));
  const TopoDS_Shape hole = BRepAlgoAPI_Common(disc(5 - apart), disc(5 + apart));
  const MovedFacesResult moved =
      MoveFaces(ZorGetShapeOfBody(Enter(Cut(plate, hole))), {[](const TopoDS_Face&) { return offset; }});
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_NEAR(VolumeOf(Enter(moved.Shape)), 10.1 * 10.1 * 2.1, 1e-4);
}

// A round groove touches the underside of a block, so that a wedge begins there from nothing. Its tip goes back much farther than
// its sides move, also where a slot crosses it.
TEST_F(Thick, WedgesFromNothingGetShorter) {
  constexpr double offset = 0.1, radius = 2, moved = radius + offset;
  const TopoDS_Shape groove = BRepPrimAPI_MakeCylinder(gp_Ax2({0, -1, radius}, gp_Dir(0, 1, 0)), radius, 8).Shape();
  const TopoDS_Shape away = Fuse(groove, MakeBox({-3, -1, radius}, {radius, 7, 6}));
  const TopoDS_Shape solid = Cut(Cut(MakeBox({0, 0, 0}, {10, 6, 5}), away), MakeBox({-1, 2, -1}, {11, 3, 0.5}));
  const MovedFacesResult result = MoveFaces(ZorGetShapeOfBody(Enter(solid)), {[](const TopoDS_Face&) { return -offset; }});
  ASSERT_FALSE(result.Shape.IsNull()) << result.Reason;
  const auto below = [&](double iHeight) {  // the area beside the arc, from its centre down
    return 9.9 * iHeight -
           (iHeight * std::sqrt(moved * moved - iHeight * iHeight) + moved * moved * std::asin(iHeight / moved)) / 2;
  };
  const double profile = below(1.9) + (9.9 - moved) * 2.9, slot = below(1.9) - below(1.4);
  EXPECT_NEAR(VolumeOf(Enter(result.Shape)), profile * 5.8 - slot * 1.2, 1e-3);
}

// A notch that comes nearer to the far side than twice the offset parts the plate: the border of its bottom and top crosses
// itself.
TEST_F(Thick, ANotchPartsWhatShrinks) {
  ZorBody* const plate = Enter(Cut(MakeBox({0, 0, 0}, {100, 60, 30}), MakeBox({40, -1, -1}, {60, 45, 31})));
  const auto journal = MakeJournal();
  ZorBody* const parts = Offset(plate, -8, journal);
  ASSERT_TRUE(parts);
  EXPECT_EQ(parts->GetNumberOfDomains(), 2);
  EXPECT_NEAR(VolumeOf(parts), 2 * (32 - 8) * (60 - 16) * (30 - 16), 1e-2);
  for (ZorFace* face : parts->GetCells<ZorFace>()) {
    ZorQelJournal::Objects origins;
    journal->FindFirsts(face, origins);
    EXPECT_EQ(origins.Size(), 1);
  }
}

// The corner of a pad would grow out over the round notch beside it unless a ball rolls round its edges. Those of the block stay
// sharp.
TEST_F(Thick, ABallRollsWhereAPadWouldLeaveItsGround) {
  constexpr double radius = 8, gap = 0.2, height = 3;  // the offset is 1
  const double corner = (radius + gap) / std::sqrt(2.), side = 20 - corner;
  const TopoDS_Shape ground = Cut(MakeBox({0, 0, 0}, {40, 30, 10}), MakeCylinder({0, 0, -1}, radius, 12));
  ZorBody* const solid = Enter(Fuse(ground, MakeBox({corner, corner, 5}, {20, 20, 10 + height})));
  TopoDS_Face top;
  for (TopExp_Explorer face(ZorGetShapeOfBody(solid), TopAbs_FACE); face.More(); face.Next())
    if (const BRepAdaptor_Surface surface(TopoDS::Face(face.Current()));
        surface.GetType() == GeomAbs_Plane && surface.Plane().Distance({30, 25, 10}) < 1e-6)
      top = surface.Face();
  const FaceMoves moves{[](const TopoDS_Face&) { return 1; }};
  const MovedFacesResult whole = MoveFaces(ZorGetShapeOfBody(solid), moves);
  ASSERT_TRUE(whole.Skin);
  const std::vector<MovedFacesResult> mended = MendMovedFaces(solid, moves, *whole.Skin, {top}, MendingWay::Usual);
  ASSERT_FALSE(mended.empty());
  EXPECT_TRUE(IsValid(mended.front().Shape));
  const double edges = 4 * (side + height - 1) * (1 - M_PI / 4), corners = 4 * (1 - M_PI / 6);
  EXPECT_NEAR(::VolumeOf(mended.front().Shape),
              ::VolumeOf(Cut(MakeBox({-1, -1, -1}, {41, 31, 11}), MakeCylinder({0, 0, -2}, radius - 1, 14))) +
                  std::pow(side + 2, 2) * height - edges - corners,
              1e-3);
}

// Two thin ribs on a large plate vanish, but for a little where they meet.
TEST_F(Thick, RibsLeaveARemnantWhereTheyMeet) {
  constexpr double offset = -0.2, thick = 0.39, half = thick / 2, height = 0.5;
  BRepBuilderAPI_MakePolygon section;
  for (const auto& [x, y] :
       {std::pair(0., -3.), {thick, -3.}, {thick, -half}, {3., -half}, {3., half}, {thick, half}, {thick, 3.}, {0., 3.}})
    section.Add(gp_Pnt(x, y, -1));
  section.Close();
  const TopoDS_Shape ribs = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()), gp_Vec(0, 0, 1 + height)).Shape();
  const TopoDS_Shape plate = Cut(MakeBox({-50, -50, -10}, {50, 50, 0}), MakeCylinder({30, 30, -11}, 10, 12));
  const TopoDS_Shape solid = Fuse(plate, ribs);
  const TopoDS_Shape moved = ZorGetShapeOfBody(Offset(Enter(solid), offset));
  EXPECT_TRUE(IsValid(moved));
  const auto isLeft = [&](double iY) {
    return BRepClass3d_SolidClassifier(moved, {0.01 - offset, iY, height / 4}, 1e-7).State() == TopAbs_IN;
  };
  EXPECT_TRUE(isLeft(0));
  EXPECT_FALSE(isLeft(2));
}

// The side of a rib meets a round post farther from their old edge than it would a flat wall.
TEST_F(Thick, EdgesAreFollowedBetweenRibsAndRoundPosts) {
  constexpr double radius = 4, halfWidth = 2.5, length = 14, height = 30, offset = 2;
  const ZorBody* const solid =
      Enter(Fuse(MakeCylinder({0, 0, 0}, radius, height), MakeBox({0, -halfWidth, 0}, {length, halfWidth, height})));
  const MovedFacesResult moved = TraceMovedFaces(solid, {[](const TopoDS_Face&) { return -offset; }}, false);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
  constexpr double round = radius - offset, half = halfWidth - offset;
  const double common = half * std::sqrt(round * round - half * half) + round * round * std::asin(half / round);
  const double section = M_PI * round * round + 2 * half * (length - offset) - common;
  EXPECT_NEAR(VolumeOf(Enter(moved.Shape)), section * (height - 2 * offset), 1e-3);
}

// Rounds at a step and at one of its upright edges go over into each other by a patch that is smooth at one end and sharp at the
// other. As it moves, more of it becomes sharp. The volume changes by what the skin sweeps.
TEST_F(Thick, RoundsMayFadeIntoSharpEdges) {
  const TopoDS_Shape step = Cut(MakeBox({0, 0, 0}, {20, 20, 12}), MakeBox({-1, -1, 5}, {21, 10, 13}));
  BRepFilletAPI_MakeFillet fillet(step);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(step, TopAbs_EDGE, edges);
  for (int i = 1; i <= edges.Extent(); i++) {
    const BRepAdaptor_Curve edge(TopoDS::Edge(edges(i)));
    const gp_Pnt middle = edge.Value((edge.FirstParameter() + edge.LastParameter()) / 2);
    if (middle.IsEqual({10, 10, 5}, 1e-6) || middle.IsEqual({0, 10, 8.5}, 1e-6)) fillet.Add(1.5, TopoDS::Edge(edges(i)));
  }
  ZorBody* const body = Enter(fillet.Shape());
  const ZorBodyFigures before(*body);
  for (const double offset : {-0.1, -0.5}) {
    const ZorBody* const moved = Offset(body, offset);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(moved)));
    const ZorBodyFigures after(*moved);
    EXPECT_NEAR(after.Volume - before.Volume, offset * (before.Area + after.Area) / 2, -10 * std::pow(offset, 3));
  }
}

// A wall bends hardly or not at all at its foot and a little more at its top.
TEST_F(Thick, EdgesAreFollowedBetweenFacesThatAllButTouch) {
  constexpr double height = 20, length = 20, width = 10;
  for (const auto& [offset, foot, top] : {std::array{0.2, 0.02, 0.09}, std::array{0.05, 0., 0.25}}) {
    BRepOffsetAPI_ThruSections loft(true, true, 1e-6);
    for (const auto& [level, bend] : {std::pair(0., foot), std::pair(height, top)})
      loft.AddWire(BRepBuilderAPI_MakePolygon({0, 0, level}, {length / 2, -bend, level}, {length, 0, level},
                                              {length / 2, width, level}, true));
    loft.Build();
    ZorBody* const body = Enter(loft.Shape());
    const double way = -offset;
    const MovedFacesResult moved = TraceMovedFaces(body, {[way](const TopoDS_Face&) { return way; }}, false);
    ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
    EXPECT_TRUE(IsValid(moved.Shape));
    const ZorBodyFigures before(*body), after(*Enter(moved.Shape));
    EXPECT_NEAR(before.Volume - after.Volume, offset * (before.Area + after.Area) / 2, 1);
  }
}

TEST_F(Thick, TheJournalLeadsFromEachCellToItsOrigin) {
  ZorBody* const body = Enter(MakeBox({0, 0, 0}, {10, 10, 10}));
  const auto journal = MakeJournal();
  const ZorBody* const moved = Offset(body, 2, journal);
  for (ZorCell* cell : BorderCells(moved)) {
    ZorQelJournal::Objects firsts;
    journal->FindFirsts(cell, firsts);
    ASSERT_EQ(firsts.Size(), 1);
    auto* const origin = static_cast<ZorCell*>(firsts[1]);
    EXPECT_EQ(origin->GetDimension(), cell->GetDimension());
    const ZorMathBox before = origin->GetBoundingBox(), after = cell->GetBoundingBox();
    ZorMathPoint low[2], high[2];
    before.GetExtremities(low[0], high[0]);
    after.GetExtremities(low[1], high[1]);
    EXPECT_LT(low[0].DistanceTo(low[1]), 2 * std::sqrt(3) + 0.01);
    EXPECT_LT(high[0].DistanceTo(high[1]), 2 * std::sqrt(3) + 0.01);
  }
}

TEST_F(Thick, ASkinMovesAlongItsNormals) {
  const ZorSurLimits limits({0, 0}, {10, 20});
  ZorBody* const skin = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({})), &limits));
  const ZorBody* const moved = Offset(skin, 2);
  ZorMathPoint low, high;
  moved->GetBoundingBox().GetExtremities(low, high);
  ExpectNear(low, {0, 0, 2}, 0.01);
  ExpectNear(high, {10, 20, 2}, 0.01);
}

// A plate around a hexagonal post, with one side of the post. Where the side moves, the border of the plate beside it comes near
// to where it was.
TEST_F(Thick, ABorderMayRunBesideAFaceThatMoves) {
  constexpr double radius = 10;
  BRepBuilderAPI_MakePolygon outline;
  for (int i = 0; i < 6; i++)
    outline.Add({50 + radius * std::cos(i * M_PI / 3 + M_PI / 6), 30 + radius * std::sin(i * M_PI / 3 + M_PI / 6), 9});
  outline.Close();
  const TopoDS_Shape post = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, 20)).Shape();
  const ZorBody* const solid = Enter(Fuse(MakeBox({0, 0, 0}, {100, 60, 10}), post));
  ZorListPtrZorFace faces;
  std::vector<short> senses;
  for (ZorFace* face : solid->GetCells<ZorFace>()) {
    const ZorMathBox& box = face->GetBoundingBox();
    const bool isPlate = box.GetLow().Z > 9 && box.GetHigh().Z<11, isSide = box.GetLow().X> 58 && box.GetHigh().X < 59;
    if (!isPlate && !isSide) continue;
    faces.Append(face);
    senses.push_back(static_cast<short>(-solid->GetCells<ZorVolume>()[1]->GetOwnDomains()[1]->GetOrientation(face)));
  }
  ASSERT_EQ(faces.Size(), 2);
  const ZorBody* const moved = Offset(ZorTopBuilder(Factory).CreateBody(faces, senses.data()), 1);
  EXPECT_EQ(moved->GetNumberOfDomains(), 1);
  EXPECT_TRUE(ZorIsSoundBody(*moved));
  double plate = 0;
  for (const ZorFace* face : moved->GetCells<ZorFace>()) plate = std::max(plate, face->GetArea());
  // Both ends of the side move straight out at most, and along the next sides at least.
  const double lost = 100 * 60 - 1.5 * std::sqrt(3) * radius * radius - plate;
  EXPECT_GT(lost, radius - std::tan(M_PI / 6));
  EXPECT_LT(lost, radius + radius / 2);
}

// A skin stays one, also without a border, and its normals count wherever they look.
TEST_F(Thick, AClosedSkinStaysASkin) {
  ZorBody* const skin = Enter(TopExp_Explorer(MakeBox({0, 0, 0}, {10, 10, 10}), TopAbs_SHELL).Current());
  const double sides[] = {ZorBodyFigures(*Offset(skin, 1)).Area, ZorBodyFigures(*Offset(skin, -1)).Area};
  skin->GetDomain(1)->Invert();
  const ZorBody* const turned = Offset(skin, 1);
  EXPECT_EQ(turned->GetDimension(), 2);
  EXPECT_NEAR(sides[0] + sides[1], 6 * (12 * 12 + 8 * 8), 1e-6);
  EXPECT_NEAR(ZorBodyFigures(*turned).Area, sides[1], 1e-6);
}

TEST_F(Thick, SolidsSideBySideStaySolids) {
  ZorBody* const pair = Enter(MakeBox({0, 0, 0}, {10, 10, 10}));
  pair->AddDomain(Enter(MakeBox({20, 0, 0}, {30, 10, 10}))->GetDomain(1));
  const ZorBody* const moved = Offset(pair, 1);
  EXPECT_EQ(moved->GetNumberOfDomains(), 2);
  EXPECT_NEAR(VolumeOf(moved), 2 * 12 * 12 * 12, 1e-3);
}

TEST_F(Thick, ARefusalNamesTheFaces) {
  // A hole of radius 3 beside a curved wall that would be turned over: the cylinder's inside can't shrink by more than its
  // radius.
  ZorBody* const body = Enter(MakeSphere({0, 0, 0}, 3));
  ZorThick thick(nullptr, body, 0);
  thick.SetDefaultOffsetValue(-4);
  EXPECT_EQ(ErrorOf([&] { thick.Run(); }), "TopOpInInvalidOperator");
  ZorListPtr<ZorFace> faces;
  ZorRawCollint numbers;
  thick.GetFacesToRegularise(faces, numbers);
  EXPECT_GT(faces.Size(), 0);
  EXPECT_EQ(numbers.Size(), faces.Size());

  thick.SetDefaultOffsetValue(-1);
  EXPECT_EQ(thick.Run(), 1);
  thick.GetTrickyFaces(faces);
  EXPECT_EQ(faces.Size(), 0);
}

// The engine cuts faces where their boxes meet. On a torus below 0 it finds boxes that are too small.
TEST_F(Thick, RoundsThatWereSplinesLieWithinTheirBoxes) {
  for (const double offset : {-0.5, 0.5}) {
    ZorBody* const moved = Offset(Enter(BRepBuilderAPI_NurbsConvert(MakePost(10, 3)).Shape()), offset);
    int tori = 0;
    for (TopExp_Explorer face(ZorGetShapeOfBody(moved), TopAbs_FACE); face.More(); face.Next()) {
      const BRepAdaptor_Surface surface(TopoDS::Face(face.Current()));
      if (surface.GetType() != GeomAbs_Torus) continue;
      tori++;
      Bnd_Box box;
      BRepBndLib::Add(face.Current(), box, false);
      EXPECT_FALSE(box.IsOut(surface.Value((surface.FirstUParameter() + surface.LastUParameter()) / 2,
                                           (surface.FirstVParameter() + surface.LastVParameter()) / 2)));
    }
    EXPECT_GT(tori, 0);
  }
}

// Where a round touches a plane in a corner of four faces, the corner's halves part by much more than the faces move.
TEST_F(Thick, CornersOnRoundsThatTouchPlanesGoFar) {
  const TopoDS_Shape part = ReadPart("part-6");
  if (part.IsNull()) GTEST_SKIP() << "the shared models are not there";
  constexpr double area = 282233, offset = -0.2;
  ZorBody* const solid = Enter(part);
  const ZorBody* const moved = Offset(solid, offset);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(moved)));
  EXPECT_NEAR(VolumeOf(moved), VolumeOf(solid) + offset * area, 200);  // edges take the rest
}

// The engine doesn't find places again on cylinders of hundreds of metres.
TEST_F(Thick, PlacesAreFoundOnWallsThatHardlyBend) {
  constexpr double width = 20, height = 10;
  for (const double rise : {8e-6, 1e-4}) {
    TColgp_Array1OfPnt poles(1, 3);
    poles(1) = {0, 0, 0};
    poles(2) = {width / 2, -2 * rise, 0};
    poles(3) = {width, 0, 0};
    BRepBuilderAPI_MakePolygon rest(poles(3), {width, width, 0}, {0, width, 0}, poles(1));
    BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(Handle(Geom_Curve)(new Geom_BezierCurve(poles))));
    outline.Add(rest.Wire());
    const TopoDS_Shape solid = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline), gp_Vec(0, 0, height)).Shape();
    const TopoDS_Shape moved = ZorGetShapeOfBody(Offset(Enter(solid), 1));
    for (const double x : {0.1, 0.9, 3., 10., 17., 19.9}) {
      const double bow = 4 * rise * x / width * (1 - x / width);
      const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(gp_Pnt(x, -1 - bow, 5)).Vertex(), moved);
      EXPECT_LT(distance.Value(), 2e-5) << rise << ", " << x;
    }
  }
}

// Who reads a file can't tell on which side of a seam the border of half a vase lies.
TEST_F(Thick, HalvesOfClosedSplinesHaveNoSeam) {
  TColgp_Array1OfPnt poles(1, 4);
  poles(1) = {10, 0, 0};
  poles(2) = {16, 0, 8};
  poles(3) = {6, 0, 14};
  poles(4) = {12, 0, 20};
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(Handle(Geom_Curve)(new Geom_BezierCurve(poles))),
                                  BRepBuilderAPI_MakeEdge(poles(4), gp_Pnt(0, 0, 20)),
                                  BRepBuilderAPI_MakeEdge(gp_Pnt(0, 0, 20), gp_Pnt(0, 0, 0)),
                                  BRepBuilderAPI_MakeEdge(gp_Pnt(0, 0, 0), poles(1)));
  const TopoDS_Shape vase = BRepPrimAPI_MakeRevol(BRepBuilderAPI_MakeFace(outline), gp::OZ()).Shape();
  for (const double offset : {-0.5, 0.5}) {
    const ZorBody* const moved = Offset(Enter(BRepBuilderAPI_NurbsConvert(vase).Shape()), offset);
    int halves = 0;
    for (TopExp_Explorer face(ZorGetShapeOfBody(moved), TopAbs_FACE); face.More(); face.Next()) {
      const auto wall = Handle(Geom_OffsetSurface)::DownCast(BRep_Tool::Surface(TopoDS::Face(face.Current())));
      if (wall.IsNull()) continue;
      halves++;
      EXPECT_FALSE(wall->BasisSurface()->IsUClosed() || wall->BasisSurface()->IsVClosed());
    }
    EXPECT_EQ(halves, 2);
  }
}

// Real files count along a free-form wall in all sorts of units.
TEST_F(Thick, FreeFormWallsGoOnBeyondTheirBordersWhateverTheirParameters) {
  BRepOffsetAPI_ThruSections loft(true, false, 1e-6);
  for (const auto& [height, half] : {std::pair(0., 10.), std::pair(0.6, 9.8), std::pair(1., 9.7)}) {
    BRepBuilderAPI_MakePolygon section;
    for (const auto& [x, y] : {std::pair(-1, -1), std::pair(1, -1), std::pair(1, 1), std::pair(-1, 1)})
      section.Add(gp_Pnt(x * half, y * half, height));
    section.Close();
    loft.AddWire(section.Wire());
  }
  loft.Build();
  BRepBuilderAPI_Sewing sewing(1e-6);
  for (TopExp_Explorer face(loft.Shape(), TopAbs_FACE); face.More(); face.Next()) {
    const auto wall = Handle(Geom_BSplineSurface)::DownCast(BRep_Tool::Surface(TopoDS::Face(face.Current()))->Copy());
    if (wall.IsNull()) {
      sewing.Add(face.Current());
      continue;
    }
    TColStd_Array1OfReal knots(1, wall->NbVKnots());
    wall->VKnots(knots);
    for (double& knot : knots) knot *= 40;
    wall->SetVKnots(knots);
    sewing.Add(BRepBuilderAPI_MakeFace(wall, 1e-6).Face());
  }
  sewing.Perform();
  TopoDS_Solid shape = BRepBuilderAPI_MakeSolid(TopoDS::Shell(TopExp_Explorer(sewing.SewedShape(), TopAbs_SHELL).Current()));
  BRepLib::OrientClosedSolid(shape);
  ZorBody* const solid = Enter(shape);
  for (const double offset : {-0.05, 0.05}) {
    const ZorBody* const moved = Offset(solid, offset);
    const double area = ZorBodyFigures(*solid).Area;
    EXPECT_NEAR((VolumeOf(moved) - VolumeOf(solid)) / offset, area, 0.05 * area);
    for (TopExp_Explorer edge(ZorGetShapeOfBody(moved), TopAbs_EDGE); edge.More(); edge.Next())
      EXPECT_LT(BRep_Tool::Tolerance(TopoDS::Edge(edge.Current())), 5e-4);
  }
}

TEST_F(Thick, ARefusalNamesTheSidesOfAThinWall) {
  for (const double offset : {-0.3, -1.}) {
    ZorThick thick(nullptr, Enter(MakeBox({0, 0, 0}, {10, 10, 0.5})), 0);
    thick.SetDefaultOffsetValue(offset);
    EXPECT_EQ(ErrorOf([&] { thick.Run(); }), "TopOpInInvalidOperator");
    ZorListPtr<ZorFace> faces;
    thick.GetTrickyFaces(faces);
    ASSERT_EQ(faces.Size(), 2);
    for (const ZorFace* face : faces) EXPECT_NEAR(face->GetArea(), 100, 1e-6);
  }
}

// Three round edges meet in a face with three sides. Files let it end just beside the pole of its surface, where no parameter and
// no derivative tells much.
TEST_F(Thick, RoundCornersMayEndBesideTheirPole) {
  const TopoDS_Shape rounded = RoundEdges(MakeBox({0, 0, 0}, {20, 20, 20}), 3, [](const gp_Pnt& iMiddle) {
    return iMiddle.X() + iMiddle.Y() + iMiddle.Z() < 11;  // at the origin
  });
  gp_GTrsf stretch;
  stretch.SetValue(1, 1, 1.3);
  stretch.SetValue(3, 3, 0.8);
  for (const double beside : {2e-7, 3e-7, 1e-6}) {
    const TopoDS_Shape solid =
        BRepBuilderAPI_GTransform(BRepBuilderAPI_NurbsConvert(rounded, true).Shape(), stretch, true).Shape();
    int corners = 0;
    for (TopExp_Explorer faces(solid, TopAbs_FACE); faces.More(); faces.Next()) {
      const auto surface = Handle(Geom_BSplineSurface)::DownCast(BRep_Tool::Surface(TopoDS::Face(faces.Current())));
      if (surface.IsNull() || !surface->Pole(1, 1).IsEqual(surface->Pole(2, 1), 1e-9)) continue;
      corners++;
      for (int u = 1; u <= surface->NbUPoles(); u++) {
        const gp_Pnt pole = surface->Pole(u, 1);
        surface->SetPole(u, 1, pole.Translated(gp_Vec(pole, surface->Pole(u, 2)) * beside));
      }
    }
    ASSERT_EQ(corners, 1);
    const double swept = ZorBodyFigures(*Enter(solid)).Area * 0.2;
    EXPECT_NEAR(VolumeOf(Enter(solid)) - VolumeOf(Offset(Enter(solid), -0.2)), swept, 0.03 * swept) << beside;
  }
}
