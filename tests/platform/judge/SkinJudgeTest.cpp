/*
 * Hands ZorSkinJudge pairs of solids, one before and one after an operation that was asked for,
 * and compares the faults it names with those expected. Many tests list their pairs as
 * JudgedCases; ExpectVerdicts turns both shapes into bodies and collects the faults' texts. The
 * results are built by hand with cuts, fuses and sewn faces, right ones as well as wrong ones.
 * Other tests call the checks for meshes and files directly, on faces whose dimensions lie just to
 * one side of a limit.
 */
#include <gtest/gtest.h>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_Copy.hxx>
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
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepGProp.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeWedge.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GC_MakeArcOfCircle.hxx>
#include <GProp_GProps.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_BezierCurve.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <ShapeFix_ShapeTolerance.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <gp_Ax2.hxx>

#include "build/ZorTopSkin.h"
#include "engine/ZorEngineBridge.h"
#include "judge/FileCheck.h"
#include "judge/MeshCheck.h"
#include "judge/ZorSkinJudge.h"
#include "support/Solids.h"

namespace {

using Faults = std::vector<std::string>;

struct JudgedCase {
  const char* Name;
  TopoDS_Shape Before, After;
  ZorSkinJudge::Asked Asked;
  Faults Wrong;  // what has to be among the faults; nothing: sound
};

// A case without expected faults must yield none. With some, each of them must be found, and
// further ones are tolerated, so a case names only what it is about.
void ExpectVerdicts(ZorGeoFactory* iFactory, const std::vector<JudgedCase>& iCases) {
  for (const JudgedCase& each : iCases) {
    const ZorBody *const before = ZorCreateBodyFromShape(iFactory, each.Before), *const after =
                                                                                     ZorCreateBodyFromShape(iFactory, each.After);
    Faults found;
    for (const ZorSkinFault& fault : ZorSkinJudge(*before, each.Asked).FindFaults(*after, true)) found.push_back(fault.What);
    EXPECT_EQ(found.empty(), each.Wrong.empty()) << each.Name << ": " << testing::PrintToString(found);
    for (const std::string& wrong : each.Wrong)
      EXPECT_NE(std::ranges::find(found, wrong), found.end())
          << each.Name << ": " << wrong << " wasn't found, but " << testing::PrintToString(found);
  }
}

TopoDS_Shape RoundAll(const TopoDS_Shape& iSolid, double iRadius) {
  BRepFilletAPI_MakeFillet fillet(iSolid);
  TopTools_IndexedMapOfShape edges;
  // The map holds each edge once, where walking over the faces would meet it twice. It counts from
  // 1.
  TopExp::MapShapes(iSolid, TopAbs_EDGE, edges);
  for (int i = 1; i <= edges.Extent(); i++) fillet.Add(iRadius, TopoDS::Edge(edges(i)));
  return fillet.Shape();
}

// The upright edge at 20, 20.
TopoDS_Shape RoundCorner(const TopoDS_Shape& iBlock, double iRadius) {
  BRepFilletAPI_MakeFillet fillet(iBlock);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(iBlock, TopAbs_EDGE, edges);
  for (int i = 1; i <= edges.Extent(); i++) {
    const gp_Pnt ends[] = {BRep_Tool::Pnt(TopExp::FirstVertex(TopoDS::Edge(edges(i)))),
                           BRep_Tool::Pnt(TopExp::LastVertex(TopoDS::Edge(edges(i))))};
    // Only the upright edge has both ends at 20, 20. The level edges that meet it there have one
    // each, at the top or at the bottom.
    if (std::ranges::all_of(ends, [](const gp_Pnt& iEnd) { return std::hypot(iEnd.X() - 20, iEnd.Y() - 20) < 1e-6; }))
      fillet.Add(iRadius, TopoDS::Edge(edges(i)));
  }
  return fillet.Shape();
}

// A square block whose four walls lean inwards by that length at its top.
TopoDS_Shape MakeLeaningBlock(double iSide, double iLow, double iHigh, double iLean) {
  // The wedge's y axis is the height.
  const gp_Ax2 axes(gp_Pnt(-iSide / 2, iSide / 2, iLow), gp_Dir(0, -1, 0), gp::DX());
  // The base is iSide wide and the top shrinks by iLean at either side: a side of 40 and a lean of
  // 1.75 give a top of 36.5. Measured from the corner where the axes begin, it runs from iLean to
  // iSide - iLean.
  return BRepPrimAPI_MakeWedge(axes, iSide, iHigh - iLow, iSide, iLean, iLean, iSide - iLean, iSide - iLean).Shape();
}

TopoDS_Shape MakeCentredBox(double iSide, double iLow, double iHigh) {
  return MakeBox({-iSide / 2, -iSide / 2, iLow}, {iSide / 2, iSide / 2, iHigh});
}

// One way for all faces, outwards where it's positive and inwards where it's negative.
ZorAskedOffset Move(double iWay) {
  return {[=](const ZorFace*) { return iWay; }};
}

// The outer skin stays, with a way of 0, and a second skin lies iWall inside it. Faces to be left
// open are added by the callers as Openings.
ZorAskedOffset HollowOut(double iWall) {
  return {[](const ZorFace*) { return 0; }, [=](const ZorFace*) { return -iWall; }};
}

TEST(SkinJudge, HoldsForEverySolid) {
  const TestFactory factory = MakeFactory();
  const TopoDS_Shape block = MakeCentredBox(20, 0, 10), pocketed = Cut(block, MakeCentredBox(8, 4, 20)),
                     hollow = Cut(block, MakeCentredBox(8, 4, 6));
  // The pocket's floor comes out below the block.
  const auto polygon = [](std::initializer_list<gp_Pnt> iCorners) {
    BRepBuilderAPI_MakePolygon corners;
    for (const gp_Pnt& corner : iCorners) corners.Add(corner);
    corners.Close();
    return corners.Wire();
  };
  const auto square = [&](double iHalf, double iHeight) {
    return polygon({{-iHalf, -iHalf, iHeight}, {iHalf, -iHalf, iHeight}, {iHalf, iHalf, iHeight}, {-iHalf, iHalf, iHeight}});
  };
  // The faces are sewn, since a cut would open the floor where the pocket goes through it. Here
  // the pocket's walls just pass through the bottom at z = 0 down to -3, and the skin crosses
  // itself.
  BRepBuilderAPI_Sewing sewing;
  BRepBuilderAPI_MakeFace top(square(10, 10));
  top.Add(TopoDS::Wire(square(4, 10).Reversed()));
  for (const TopoDS_Shape& face :
       {top.Shape(), BRepBuilderAPI_MakeFace(square(10, 0)).Shape(), BRepBuilderAPI_MakeFace(square(4, -3)).Shape()})
    sewing.Add(face);
  // Turning x, y by a quarter gives -y, x, the next corner, so each pair of corners makes one
  // wall: four from 0 to 10 round the block, four from -3 to 10 round the pocket.
  for (const auto& [half, low] : {std::pair(10., 0.), std::pair(4., -3.)})
    for (const auto& [x, y] : {std::pair(half, half), std::pair(-half, half), std::pair(-half, -half), std::pair(half, -half)})
      sewing.Add(BRepBuilderAPI_MakeFace(polygon({{x, y, low}, {-y, x, low}, {-y, x, 10}, {x, y, 10}})).Shape());
  sewing.Perform();
  const TopoDS_Shape pierced = BRepBuilderAPI_MakeSolid(TopoDS::Shell(sewing.SewedShape())).Shape();
  TopoDS_Shape lid;
  const BRep_Builder builder;
  TopoDS_Shell cup;
  builder.MakeShell(cup);
  for (TopExp_Explorer face(block, TopAbs_FACE); face.More(); face.Next()) {
    // In the first pass lid is still null, so the first face is left out and the cup gets the
    // other five. lid serves only as a sign that this pass is over.
    if (!lid.IsNull()) builder.Add(cup, face.Current());
    lid = face.Current();
  }

  // Edges end beside a corner, which the engine calls valid.
  const TopoDS_Shape gaping = BRepBuilderAPI_Copy(block);
  builder.UpdateVertex(TopoDS::Vertex(TopExp_Explorer(gaping, TopAbs_VERTEX).Current()), 0.5);
  // Taken before the corner moves, so loose has the wide tolerance alone and its edges still end
  // in the corner.
  const TopoDS_Shape loose = BRepBuilderAPI_Copy(gaping);
  const TopoDS_Vertex corner = TopoDS::Vertex(TopExp_Explorer(gaping, TopAbs_VERTEX).Current());
  // The edges now end 0.3 away from the corner, within its 0.5, which is why the engine accepts
  // it.
  builder.UpdateVertex(corner, BRep_Tool::Pnt(corner).Translated(gp_Vec(0.3, 0, 0)), 0.5);
  EXPECT_TRUE(IsValid(gaping));

  // Two halves that have their corners in common, but each its own edges between these.
  const TopoDS_Shape left = MakeBox({-10, -10, 0}, {0, 10, 10});
  TopoDS_Shape right = MakeBox({0, -10, 0}, {10, 10, 10});
  BRepTools_ReShape exchange;
  // The four corners at x = 0 coincide. Those of the right half give way to those of the left one,
  // while edges and faces stay doubled there.
  for (TopExp_Explorer one(left, TopAbs_VERTEX); one.More(); one.Next())
    for (TopExp_Explorer other(right, TopAbs_VERTEX); other.More(); other.Next())
      if (BRep_Tool::Pnt(TopoDS::Vertex(one.Current())).Distance(BRep_Tool::Pnt(TopoDS::Vertex(other.Current()))) < 1e-7)
        exchange.Replace(other.Current().Oriented(TopAbs_FORWARD), one.Current().Oriented(TopAbs_FORWARD));
  right = exchange.Apply(right);
  TopoDS_Compound halves;
  builder.MakeCompound(halves);
  builder.Add(halves, left);
  builder.Add(halves, right);
  // The same with common edges.
  BRepTools_ReShape joining;
  for (TopExp_Explorer one(left, TopAbs_EDGE); one.More(); one.Next())
    for (TopExp_Explorer other(right, TopAbs_EDGE); other.More(); other.Next()) {
      const TopoDS_Edge &edge = TopoDS::Edge(one.Current()), &same = TopoDS::Edge(other.Current());
      // Edges match if they join the same two corners, which can be told only after the exchange
      // above. One that runs the other way round is replaced by the reversed edge, so that the
      // faces that use it keep their directions.
      const bool isAlong = TopExp::FirstVertex(edge).IsSame(TopExp::FirstVertex(same));
      if (TopExp::LastVertex(edge).IsSame(isAlong ? TopExp::LastVertex(same) : TopExp::FirstVertex(same)) &&
          (isAlong || TopExp::FirstVertex(edge).IsSame(TopExp::LastVertex(same))))
        joining.Replace(same.Oriented(TopAbs_FORWARD), edge.Oriented(isAlong ? TopAbs_FORWARD : TopAbs_REVERSED));
    }
  TopoDS_Compound touching;
  builder.MakeCompound(touching);
  builder.Add(touching, left);
  builder.Add(touching, joining.Apply(right));

  const ZorAskedFillet asked{1, 1};
  // Faults that the solid had before the operation aren't held against it: the gaping corner, the
  // doubled edges and the pierced floor are named only where they're new.
  ExpectVerdicts(factory.get(),
                 {{"the same", pocketed, pocketed, asked, {}},
                  {"the same void", hollow, hollow, asked, {}},
                  {"a corner with a large tolerance", block, loose, asked, {}},
                  {"a corner that edges miss", block, gaping, asked, {"borders gape"}},
                  {"such a corner before", gaping, BRepBuilderAPI_Copy(gaping), asked, {}},
                  {"edges between halves", block, halves, asked, {"the skin is there twice"}},
                  {"such edges before", halves, halves, asked, {}},
                  {"halves that had edges in common", touching, halves, asked, {}},
                  {"a lid is missing", block, cup, asked, {"the skin is open"}},
                  {"a void is filled", hollow, block, asked, {"another number of voids"}},
                  {"cut in two", block, Cut(block, MakeBox({-1, -20, -1}, {1, 20, 20})), asked, {"another number of solids"}},
                  {"a pocket through the floor", pocketed, pierced, asked, {"the skin runs through itself"}},
                  {"the same fault before", pierced, pierced, asked, {}},
                  {"lids without an inside", block, MakeTwistedBlock(), ZorAskedMove{1}, {"a face has no inside"}}});
}

// Who gets another plane for a face without a mesh finds it by its corners.
TEST(SkinJudge, NamesAllCornersOfFacesWithoutAnInside) {
  const TestFactory factory = MakeFactory();
  const ZorBody *const block = ZorCreateBodyFromShape(factory.get(), MakeBox({0, 0, 0}, {20, 20, 10})),
                       *const twisted = ZorCreateBodyFromShape(factory.get(), MakeTwistedBlock());
  int faces = 0;
  for (const ZorSkinFault& fault : ZorSkinJudge(*block, ZorAskedMove{1}).FindFaults(*twisted, true)) {
    // What is a plain C string, so one side has to be a std::string for the text to be compared
    // and not the address.
    if (fault.What != std::string("a face has no inside")) continue;
    for (const ZorFace* const face : fault.Faces) {
      ++faces;
      for (const ZorCell* const corner : face->GetBoundary(0)) {
        const ZorMathPoint point = static_cast<const ZorVertex*>(corner)->GetMathPoint();
        EXPECT_TRUE(
            std::ranges::any_of(fault.Places, [&](const ZorMathPoint& iPlace) { return iPlace.DistanceTo(point) < 1e-9; }));
      }
    }
  }
  // Without this the test would pass if no such fault were found at all.
  EXPECT_GT(faces, 0);
}

// A slot has been drafted so that it comes out of the floor of a tray, by less than walls lean within the judge's resolution.
TEST(SkinJudge, SeesSlotsInTheFloorOfATray) {
  const TestFactory factory = MakeFactory();
  // The tray's floor is at z = 2. The slot in slotted goes from y = 28 out through the side wall
  // and up to z = 2.3, so within the tray it comes out of the floor by 0.3 between y = 28 and 31.
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {41, 33, 13}), tray = Cut(block, MakeBox({2, 2, 2}, {39, 31, 20})),
                     slotted = Cut(block, MakeBox({1, 28, 0.2}, {40, 40, 2.3}));
  BRepBuilderAPI_Sewing sewing;
  const auto add = [&](const TopoDS_Shape& iSolid, bool iIsTray) {
    for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next()) {
      GProp_GProps area;
      BRepGProp::SurfaceProperties(face.Current(), area);
      const gp_Pnt place = area.CentreOfMass();
      // Faces are picked by their centres. The tray gives its rim and what lies inside it, the
      // slotted block its outer walls, bottom and slot. The tray's own outer faces and the block's
      // full lid are left out, so nothing is there twice.
      const bool isOfTray =
          place.Z() > 12.9 || (iIsTray && place.X() > 1 && place.X() < 40 && place.Y() > 1 && place.Y() < 32 && place.Z() > 1);
      if (isOfTray == iIsTray) sewing.Add(face.Current());
    }
  };
  add(tray, true);
  add(slotted, false);
  sewing.Perform();
  const TopoDS_Shape crossed = BRepBuilderAPI_MakeSolid(TopoDS::Shell(sewing.SewedShape())).Shape();
  const ZorBody* const parting =
      ZorCreateBodyFromShape(factory.get(), BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), gp::DX()), -99, 99, -99, 99).Shape());
  // Before, the slot starts at y = 31.1, within the wall and 0.1 behind the tray's inner side, so
  // the skin doesn't cross itself yet.
  ExpectVerdicts(factory.get(), {{"a slot in the floor",
                                  Cut(tray, MakeBox({1, 31.1, 0.2}, {40, 40, 2.3})),
                                  crossed,
                                  ZorAskedDraft{{1, 0, 0}, 5 * M_PI / 180, false, parting},
                                  {"the skin runs through itself"}}});
}

// Whichever way they look in the solid.
TEST(SkinJudge, AsksTheEngineAboutFaces) {
  const TestFactory factory = MakeFactory();
  const ZorBody* const block = ZorCreateBodyFromShape(factory.get(), MakeCentredBox(20, 0, 10));
  const ZorBody* const twisted = ZorCreateBodyFromShape(factory.get(), MakeTwistedBlock());
  // Called without the second argument that ExpectVerdicts passes. With it,
  // NamesAllCornersOfFacesWithoutAnInside gets another fault for the twisted block, that a face
  // has no inside.
  const std::vector<ZorSkinFault> faults = ZorSkinJudge(*block, ZorAskedFillet{1, 1}).FindFaults(*twisted);
  ASSERT_EQ(faults.size(), 1U);
  EXPECT_STREQ(faults[0].What, "faces aren't valid");
  EXPECT_EQ(faults[0].Faces.size(), 2U);  // its lids
}

// Where a border has a spur without length at a corner, as readers of files leave it, the answer may depend on the face's side.
TEST(SkinJudge, AsksTheEngineAboutFacesAsTheyLieInTheSolid) {
  const TestFactory factory = MakeFactory();
  constexpr double spur = 1e-3;
  const BRep_Builder builder;
  const TopoDS_Shape plain = MakeBox({0, 0, 0}, {10, 10, 10}), block = BRepBuilderAPI_NurbsConvert(plain, true);
  const TopoDS_Face face = TopoDS::Face(TopExp_Explorer(block, TopAbs_FACE).Current().Oriented(TopAbs_FORWARD));
  TopoDS_Shape border = TopExp_Explorer(face, TopAbs_WIRE).Current().Oriented(TopAbs_FORWARD);
  TopExp_Explorer second(border, TopAbs_EDGE);
  second.Next();
  const TopoDS_Edge& side = TopoDS::Edge(second.Current());
  double from = 0, to = 0;
  // The spur has to start exactly where the second edge starts, so its place on the face is read
  // from that edge's own curve.
  const gp_Pnt2d corner = BRep_Tool::CurveOnSurface(side, face, from, to)->Value(from);
  const TopoDS_Vertex vertex = TopExp::FirstVertex(side);
  // The vertex is made twice as wide as the spur is long, so that it covers both its ends.
  builder.UpdateVertex(vertex, 2 * spur);
  TopoDS_Edge point;
  builder.MakeEdge(point);
  builder.UpdateEdge(point, new Geom2d_Line(corner, gp::DX2d()), face, 1e-7);
  builder.Range(point, 0, spur);
  builder.Degenerated(point, true);
  for (const TopAbs_Orientation end : {TopAbs_FORWARD, TopAbs_REVERSED}) builder.Add(point, vertex.Oriented(end));
  // A shape that is part of another one is locked against additions, and Add would throw without
  // this.
  border.Free(true);
  builder.Add(border, point.Oriented(side.Orientation()));
  ASSERT_TRUE(IsValid(block));
  // The test is worth something only as long as the engine's answer depends on the side. As the
  // face lies in the solid it's valid, which the check before this ensures.
  ASSERT_NE(IsValid(face), IsValid(face.Reversed()));
  const ZorBody *const before = ZorCreateBodyFromShape(factory.get(), plain), *const after =
                                                                                  ZorCreateBodyFromShape(factory.get(), block);
  EXPECT_TRUE(ZorSkinJudge(*before, ZorAskedDraft{{0, 0, 1}, 0.1, true, nullptr}).IsSound(*after));
}

// The engine calls a thin frame with a corner in the middle of a straight border valid, and has no mesh for it.
TEST(SkinJudge, MissesTheMeshOfAValidFace) {
  const TestFactory factory = MakeFactory();
  // A rectangle 3.51 wide hangs from a bar only 0.03 thick. The extra corner at -8.699 lies on the
  // straight side from -8.536 to -11.5, so both frames have the same shape.
  const auto makeFrame = [](bool iHasMiddle) {
    BRepBuilderAPI_MakePolygon border;
    border.Add({2.745, -8.536, 0});
    if (iHasMiddle) border.Add({2.745, -8.699, 0});
    for (const auto& [x, y] : {std::pair(2.745, -11.5),
                               {6.255, -11.5},
                               {6.255, -8.536},
                               {6.925, -8.536},
                               {6.925, -7.95},
                               {6.896, -7.95},
                               {6.896, -8.506},
                               {2.104, -8.506},
                               {2.104, -7.95},
                               {2.075, -7.95},
                               {2.075, -8.536}})
      border.Add({x, y, 0});
    border.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(gp_Pln(gp_Ax3(gp::XOY())), border.Wire()), gp_Vec(0, 0, 5)).Shape();
  };
  const TopoDS_Shape before = makeFrame(false), after = makeFrame(true);
  EXPECT_TRUE(IsValid(after));
  const double volume = VolumeOf(after);
  ExpectVerdicts(factory.get(), {{"no mesh", before, after, ZorAskedFillet{1, 1}, {"a face can't be meshed"}}});
  // Turning changes the faces of after in place, which is why the same solid passes further down
  // and why its volume was taken before. Only faces that can't be meshed are turned.
  int turned = 0;
  for (TopExp_Explorer face(after, TopAbs_FACE); face.More(); face.Next())
    if (!CanBeMeshed(TopoDS::Face(face.Current()), 1, 1)) turned += TurnPlaneForMesh(TopoDS::Face(face.Current()), 1);
  EXPECT_GT(turned, 0);
  EXPECT_TRUE(IsValid(after));
  EXPECT_NEAR(VolumeOf(after), volume, 1e-9 * volume);
  ExpectVerdicts(factory.get(), {{"turned", before, after, ZorAskedFillet{1, 1}, {}}});
}

// Nor has it one for a plate with an ear at each end, whose necks are wide enough.
TEST(SkinJudge, MissesTheMeshOfAFaceWithNecks) {
  BRepBuilderAPI_MakePolygon border;
  for (const auto& [x, y] : {std::pair(0.07381, 0.15834),
                             {0.05794, 0.11946},
                             {-0.07159, -0.19781},
                             {3.30475, -0.19781},
                             {3.16056, 0.15538},
                             {3.29214, 0.20910},
                             {3.23316, 0.35355},
                             {3.22865, 0.35355},
                             {3.22188, 0.19781},
                             {0.01090, 0.19781},
                             {0.00451, 0.35355},
                             {0., 0.35355},
                             {-0.05777, 0.21205}})
    border.Add({x, y, 0});
  border.Close();
  const TopoDS_Face face = BRepBuilderAPI_MakeFace(gp_Pln(gp_Ax3(gp::XOY())), border.Wire());
  EXPECT_TRUE(IsValid(face));
  constexpr double radius = 0.35;
  // The middle call changes the face itself, so the same question with the same numbers has the
  // opposite answer afterwards.
  EXPECT_FALSE(CanBeMeshed(face, radius, 0.01 * radius));
  EXPECT_TRUE(TurnPlaneForMesh(face, radius));
  EXPECT_TRUE(CanBeMeshed(face, radius, 0.01 * radius));
}

// Along a plane's borders that meet at small angles chords may cross each other.
TEST(SkinJudge, MissesTheMeshWhereBordersNearlyTouch) {
  const auto makeCurve = [](const std::vector<std::pair<double, double>>& iPlaces) {
    const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, int(iPlaces.size()));
    for (int k = 0; k < points->Size(); k++) points->SetValue(k + 1, gp_Pnt(iPlaces[k].first, iPlaces[k].second, 0));
    GeomAPI_Interpolate curve(points, false, 1e-7);
    curve.Perform();
    return BRepBuilderAPI_MakeEdge(curve.Curve()).Edge();
  };
  // Each curve ends exactly where the next one starts. The first two meet at 0.04457, 1.2272 at a
  // small angle: some 0.16 from there they're still only about 0.011 apart, so chords of one can
  // reach over the other.
  BRepBuilderAPI_MakeWire border(makeCurve({{0, 0},
                                            {-0.10469, 0.1204},
                                            {-0.18856, 0.26919},
                                            {-0.24132, 0.44047},
                                            {-0.25533, 0.62368},
                                            {-0.22807, 0.8054},
                                            {-0.16302, 0.9724},
                                            {-0.06858, 1.11471},
                                            {0.04457, 1.2272}}),
                                 makeCurve({{0.04457, 1.2272},
                                            {-0.0732, 1.12514},
                                            {-0.18366, 1.01751},
                                            {-0.28697, 0.90443},
                                            {-0.38321, 0.78595},
                                            {-0.47237, 0.66206},
                                            {-0.55434, 0.5327},
                                            {-0.62894, 0.3977},
                                            {-0.69586, 0.25684}}),
                                 makeCurve({{-0.69586, 0.25684}, {-0.65545, 0.25684}}),
                                 makeCurve({{-0.65545, 0.25684},
                                            {-0.56265, 0.25247},
                                            {-0.4731, 0.2398},
                                            {-0.38662, 0.2193},
                                            {-0.30313, 0.19119},
                                            {-0.2226, 0.1555},
                                            {-0.14511, 0.11205},
                                            {-0.07082, 0.06045},
                                            {0, 0}}));
  const TopoDS_Face face = BRepBuilderAPI_MakeFace(gp_Pln(gp_Ax3(gp::XOY())), border.Wire());
  ShapeFix_ShapeTolerance().SetTolerance(face, 1e-5);
  EXPECT_TRUE(IsValid(face));
  EXPECT_FALSE(CanBeMeshed(face, 0.817453, 0.04));
  EXPECT_TRUE(CanBeMeshed(face, 0.5, 0.04));
}

// The outline runs out to a tip and back on the same line, but for a fiftieth above the plane. Edges as wide as that hide it, and
// a reader of files, who knows nothing of their width, drops both.
TEST(SkinJudge, FindsGapsThatFilesShow) {
  // The outline comes from 0, 0 along y = 0 to 10, 0, goes down to the tip at -2 and comes back
  // over the same x = 10, up to 0.02 higher in z, before it goes on to 20, 0.
  const gp_Pnt corners[] = {{10, -0.06, 0.02}, {20, 0, 0}, {20, 10, 0}, {0, 10, 0}, {0, 0, 0}, {10, 0, 0}}, tip(10, -2, 0);
  const auto makeFace = [&](double iTolerance) {
    const Handle(TColgp_HArray1OfPnt) back = new TColgp_HArray1OfPnt(1, 3);
    back->SetValue(1, tip);
    back->SetValue(2, {10, -1, 0.005});
    back->SetValue(3, corners[0]);
    GeomAPI_Interpolate curve(back, false, 1e-7);
    curve.Perform();
    BRepBuilderAPI_MakeWire border(BRepBuilderAPI_MakeEdge(curve.Curve()));
    for (std::size_t k = 0; k + 1 < std::size(corners); ++k) border.Add(BRepBuilderAPI_MakeEdge(corners[k], corners[k + 1]));
    border.Add(BRepBuilderAPI_MakeEdge(corners[5], tip));
    const TopoDS_Shape face = BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), border.Wire());
    ShapeFix_ShapeTolerance().SetTolerance(face, iTolerance);
    return face;
  };
  // Makes a test that says the same of each edge, since HidesGapsFromFile excuses what lies at old
  // edges.
  const auto isAnyOld = [](bool iIsOld) { return [=](const TopoDS_Edge&) { return iIsOld; }; };
  // The gap of 0.02 is hidden by a width of 0.025, but not by 0.005. With old edges the same face
  // passes, so these aren't held against it.
  EXPECT_TRUE(HidesGapsFromFile(makeFace(0.025), 0.01, isAnyOld(false)));
  EXPECT_FALSE(HidesGapsFromFile(makeFace(0.025), 0.01, isAnyOld(true)));
  EXPECT_FALSE(HidesGapsFromFile(makeFace(0.005), 0.01, isAnyOld(false)));
  const TopoDS_Shape plain = BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), 0, 20, 0, 10);
  ShapeFix_ShapeTolerance().SetTolerance(plain, 0.025);
  EXPECT_FALSE(HidesGapsFromFile(plain, 0.01, isAnyOld(false)));
  // The strip's edges are 0.0013 wide: a strip of 0.0005 lies within them, one of 0.2 doesn't.
  for (const double width : {0.0005, 0.2}) {  // a strip is lost where the gaps beside it are wider
    const TopoDS_Shape strip = BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), 0, 20, 0, width);
    ShapeFix_ShapeTolerance().SetTolerance(strip, 0.0013, TopAbs_EDGE);
    EXPECT_EQ(HidesGapsFromFile(strip, 0.0025, isAnyOld(false)), width < 0.0013);
  }
}

// On the surface the outline leaves a notch beside its first edge. In space, where it runs by a fiftieth lower, it crosses this
// edge, and a reader of files, who draws such lines anew, cuts a corner off.
TEST(SkinJudge, FindsCrossingsThatFilesShow) {
  const gp_Pnt2d onFace[] = {{0, 0}, {10, 0}, {5, 0.01}, {5, 5}, {0, 5}};
  const Handle(Geom_BSplineSurface) surface =
      GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(new Geom_Plane(gp::XOY()), -1., 11., -1., 6.));
  // In both rounds the outline on the face is the same; only in space the third corner moves down
  // from y = 0.01 to -0.01. That puts it across the first edge at y = 0, which the side up to 5, 5
  // then passes through at x = 5. The 0.025 of corners and edges covers the shift, so the engine
  // accepts both.
  for (const bool isCrossing : {false, true}) {
    const BRep_Builder make;
    TopoDS_Face face;
    make.MakeFace(face, surface, 1e-7);
    TopoDS_Vertex corners[5];
    for (int k = 0; k < 5; ++k)
      make.MakeVertex(corners[k], {onFace[k].X(), onFace[k].Y() - (isCrossing && k == 2 ? 0.02 : 0), 0}, 0.025);
    TopoDS_Wire outline;
    make.MakeWire(outline);
    for (int k = 0; k < 5; ++k) {
      TopoDS_Edge edge = BRepBuilderAPI_MakeEdge(corners[k], corners[(k + 1) % 5]);
      TColgp_Array1OfPnt2d poles(1, 2);
      poles(1) = onFace[k];
      poles(2) = onFace[(k + 1) % 5];
      // The curve on the face gets the range of the edge in space, so that equal parameters mean
      // matching places on both.
      TColStd_Array1OfReal ends(1, 2);
      BRep_Tool::Range(edge, ends(1), ends(2));
      TColStd_Array1OfInteger twice(1, 2);
      twice.Init(2);
      make.UpdateEdge(edge, new Geom2d_BSplineCurve(poles, ends, twice, 1), face, 0.025);
      make.Add(outline, edge);
    }
    make.Add(face, outline);
    EXPECT_TRUE(IsValid(face));
    EXPECT_EQ(HidesGapsFromFile(face, 0.01, [](const TopoDS_Edge&) { return false; }), isCrossing);
  }
}

TEST(SkinJudge, Fillets) {
  const TestFactory factory = MakeFactory();
  // The fin is 0.08 thick at z = 10 and runs out to an edge at z = 14. clipped lacks its upper
  // corner at y = 0, from z = 12.5 on and up to y = 1.5. The flange stands out by 5 all round and
  // is 0.8 high.
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {40, 30, 10}), drilled = Cut(box, MakeCylinder({20, 15, -1}, 6, 20)),
                     flanged = Fuse(box, MakeBox({-5, -5, 0}, {45, 35, 0.8})),
                     fin = BRepPrimAPI_MakeWedge(gp_Ax2({20, 30, 10}, -gp::DY(), gp::DX()), 0.08, 4, 30, 0).Shape(),
                     finned = Fuse(box, fin), clipped = Cut(finned, MakeBox({15, -1, 12.5}, {25, 1.5, 15}));
  const ZorAskedFillet two{2, 2};
  const char *const away = "skin is lost away from edges", *const touched = "skin is lost that a ball touches",
                    *const dome = "there is new skin away from edges", *const room = "there is new skin where a ball has room";
  // A radius of 4.9 still fits, as the box is 10 high, but takes away more and puts the new skin
  // farther in than one of 2. The dome's ball has its centre at z = 0 and reaches z = 13, 3 above
  // the lid.
  ExpectVerdicts(factory.get(), {{"all edges", box, RoundAll(box, 2), two, {}},
                                 {"round a bore, too", drilled, RoundAll(drilled, 2), two, {}},
                                 {"edges that stay", drilled, drilled, two, {}},
                                 {"too large a radius", box, RoundAll(box, 4.9), two, {touched, room}},
                                 {"too small a radius", box, RoundAll(box, 0.9), two, {}},  // leaves more than it should
                                 {"a flange that vanishes", flanged, box, {ZorAskedFillet{0.5, 0.5}}, {away}},
                                 {"a thin fin without its corner", finned, clipped, two, {touched}},
                                 {"a lid that becomes a dome", box, Fuse(box, MakeSphere({20, 15, 0}, 13)), two, {dome}}});
}

TEST(SkinJudge, FilletsWithRadiiOfEdges) {
  const TestFactory factory = MakeFactory();
  const TopoDS_Shape shape = MakeBox({0, 0, 0}, {40, 30, 20});
  const ZorBody *const box = ZorCreateBodyFromShape(factory.get(), shape), *const rounded = ZorCreateBodyFromShape(
                                                                               factory.get(), RoundAll(shape, 6));
  ZorAskedFillet asked{1, 1};
  // With 1 asked for everywhere, a rounding of 6 is wrong. The same solid passes once each edge
  // has 6 as its own radius, so these take precedence over the common ones.
  EXPECT_FALSE(ZorSkinJudge(*box, asked).IsSound(*rounded));
  for (const ZorEdge* edge : box->GetCells<ZorEdge>()) asked.OwnRadii.push_back({edge, 6});
  EXPECT_TRUE(ZorSkinJudge(*box, asked).IsSound(*rounded));
}

TEST(SkinJudge, Offsets) {
  const TestFactory factory = MakeFactory();
  const TopoDS_Shape block = MakeCentredBox(40, 0, 20), larger = MakeCentredBox(44, -2, 22), taller = MakeCentredBox(40, 0, 22);
  const TopoDS_Shape gaping = BRepBuilderAPI_Copy(larger);
  const TopoDS_Vertex corner = TopoDS::Vertex(TopExp_Explorer(gaping, TopAbs_VERTEX).Current());
  BRep_Builder().UpdateVertex(corner, BRep_Tool::Pnt(corner).Translated(gp_Vec(0.2, 0, 0)), 0.3);
  const auto topAlone = [](const ZorFace* iFace) { return iFace->GetBoundingBox().GetLow().Z > 19 ? 2.0 : 0; };
  // The floor stays, the top moves by 2 and the walls by 4, which makes 40 + 2 * 4 = 48 wide and
  // 22 high.
  const auto withWalls = [=](const ZorFace* iFace) {
    return iFace->GetBoundingBox().GetHigh().Z < 1 ? 0.0 : 2.0 * (topAlone(iFace) > 0 ? 1 : 2);
  };
  ExpectVerdicts(factory.get(),
                 {{"outwards, mitred", block, larger, Move(2), {}},
                  {"outwards, with a corner that edges miss", block, gaping, Move(2), {"borders gape"}},
                  {"inwards", larger, block, Move(-2), {}},
                  {"not far enough", block, MakeCentredBox(42, -1, 21), Move(2), {"new skin is too near"}},
                  {"too far", block, MakeCentredBox(50, -5, 25), Move(2), {"new skin is too far"}},
                  {"one face stays", block, MakeCentredBox(44, 0, 22), Move(2), {"skin hasn't moved"}},
                  {"the top alone", block, taller, ZorAskedOffset{topAlone}, {}},
                  {"the top alone, which stays", block, block, ZorAskedOffset{topAlone}, {"skin hasn't moved"}},
                  {"the top alone, but all move", block, larger, ZorAskedOffset{topAlone}, {"skin is lost"}},
                  {"walls farther than the top", block, MakeCentredBox(48, 0, 22), ZorAskedOffset{withWalls}, {}}});
}

// A plate on a thin tube that vanishes as all faces move inwards: the plate's bottom has gone on over the edge that it had with
// the tube, and covers a strip of the hole's wall.
// A hole in a plate reaches into the notch beside it by a hair. Fine chords show that, and their face has no mesh.
TEST(SkinJudge, ComparesSolidsThatOnlyACoarserMeshCovers) {
  const TestFactory factory = MakeFactory();
  const gp_Pnt corners[] = {{4, 0, 0}, {10, 0, 0}, {10, 10, 0}, {-10, 10, 0}, {-10, 0, 0}, {-4, 0, 0}};
  // The arc is 1 high at x = 0 and the hole's tip is at y = 0.98, so the outlines cross by 0.02.
  // Its radius is 8.5, so a chord of about 1.2 already has that sag and may pass below the tip.
  BRepBuilderAPI_MakeWire border(BRepBuilderAPI_MakeEdge(GC_MakeArcOfCircle(corners[5], gp_Pnt(0, 1, 0), corners[0]).Value()));
  for (std::size_t k = 0; k + 1 < std::size(corners); k++) border.Add(BRepBuilderAPI_MakeEdge(corners[k], corners[k + 1]));
  BRepBuilderAPI_MakeFace face(gp_Pln(gp::XOY()), border.Wire());
  face.Add(BRepBuilderAPI_MakePolygon(gp_Pnt(0, 0.98, 0), gp_Pnt(-2, 5, 0), gp_Pnt(2, 5, 0), true).Wire());
  const TopoDS_Shape plate = BRepPrimAPI_MakePrism(face.Face(), gp_Vec(0, 0, 3)).Shape();
  // The plate is the same before and after, so the verdict shows that the two could be compared at
  // all in spite of the face without a mesh.
  ExpectVerdicts(factory.get(), {{"stays", plate, plate, Move(0.5), {"skin hasn't moved"}}});
}

TEST(SkinJudge, OffsetsThatCoverStripsOfOtherFaces) {
  const TestFactory factory = MakeFactory();
  // The tube's wall is 2.4 - 1.5 = 0.9 thick. Moving in by 0.5 from both sides takes 1.0, so
  // nothing is left of it, while the hole grows to a radius of 2.
  const TopoDS_Shape plate = Fuse(MakeBox({-10, -10, 0}, {10, 10, 10}), MakeCylinder({0, 0, -4}, 2.4, 5));
  ExpectVerdicts(factory.get(), {{"a strip of the hole",
                                  Cut(plate, MakeCylinder({0, 0, -5}, 1.5, 20)),
                                  Cut(MakeBox({-9.5, -9.5, 0.5}, {9.5, 9.5, 9.5}), MakeCylinder({0, 0, -5}, 2, 20)),
                                  Move(-0.5),
                                  {"skin is covered"}}});
}

// What triangles cut off round surfaces is made up for.
TEST(SkinJudge, MeasuresGrowth) {
  const TestFactory factory = MakeFactory();
  const ZorBody *const before = ZorCreateBodyFromShape(factory.get(), MakeCylinder({0, 0, 0}, 3, 10)), *const after =
                                                                                                           ZorCreateBodyFromShape(
                                                                                                               factory.get(),
                                                                                                               MakeSphere(
                                                                                                                   {0, 0, 0}, 5));
  ZorSkinFindings found;
  ZorSkinJudge(*before, Move(1)).FindFaults(*after, true, &found);
  ASSERT_TRUE(found.Growth);
  // A ball of 4/3 * 125 pi less a cylinder of 9 * 10 pi, about 240.9. The allowed 0.05 is about
  // 0.02 % of that.
  EXPECT_NEAR(*found.Growth, (500.0 / 3 - 90) * ZorPI, 0.05);
}

TEST(SkinJudge, HollowedSolids) {
  const TestFactory factory = MakeFactory();
  // Block and cavity are 2 apart at every side. For the cup the cavity goes on to 22, beyond the
  // top, so the cut opens it.
  const TopoDS_Shape block = MakeCentredBox(40, 0, 20), cavity = MakeCentredBox(36, 2, 18),
                     cup = Cut(block, MakeCentredBox(36, 2, 22));
  ExpectVerdicts(factory.get(),
                 {{"closed", block, Cut(block, cavity), HollowOut(2), {}},
                  {"nothing taken away", block, block, HollowOut(2), {"another number of voids"}},
                  {"the cavity alone", block, cavity, HollowOut(2), {"skin is lost"}},
                  {"too thick a wall", block, Cut(block, MakeCentredBox(30, 5, 15)), HollowOut(2), {"new skin is too far"}}});
  ZorBody* const body = ZorCreateBodyFromShape(factory.get(), block);
  ZorAskedOffset asked = HollowOut(2);
  for (ZorFace* const face : body->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetLow().Z > 19) asked.Openings.Append(face);
  EXPECT_TRUE(ZorSkinJudge(*body, asked).IsSound(*ZorCreateBodyFromShape(factory.get(), cup)));
  // A wall that stands on the floor as a part of its own.
  EXPECT_FALSE(ZorSkinJudge(*body, asked).IsSound(*ZorCreateBodyFromShape(factory.get(), MakeCentredBox(40, 0, 2))));
}

// A wide hole opens towards the opening: its wall leans away below that, as thick as elsewhere up to the rim.
TEST(SkinJudge, ThinnerWallsBelowAnOpening) {
  constexpr double lean = 0.5, wall = 2;
  // A wall measured level is thicker than straight through it where it leans: 2 * sqrt(1.25) =
  // 2.236. The grown hole has to be wider by that for a wall of 2.
  const double across = wall * std::sqrt(1 + lean * lean);
  const auto makeCone = [](double iLow, double iRadius, double iHigh) -> TopoDS_Shape {
    return BRepPrimAPI_MakeCone(gp_Ax2({0, 0, iLow}, gp::DZ()), iRadius, iRadius + lean * (iHigh - iLow), iHigh - iLow);
  };
  const TestFactory factory = MakeFactory();
  const TopoDS_Shape drilled = Cut(MakeCentredBox(40, 0, 20), makeCone(0, 2, 20)), inside = MakeCentredBox(36, 2, 22);
  ZorBody* const body = ZorCreateBodyFromShape(factory.get(), drilled);
  ZorAskedOffset asked = HollowOut(wall);
  for (ZorFace* const face : body->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetLow().Z > 19) asked.Openings.Append(face);
  // What's taken away is the inside less the grown hole, so the wall round the old hole stays
  // between the two.
  const auto isSound = [&](const TopoDS_Shape& iGrownHole) {
    return ZorSkinJudge(*body, asked).IsSound(*ZorCreateBodyFromShape(factory.get(), Cut(drilled, Cut(inside, iGrownHole))));
  };
  EXPECT_TRUE(isSound(makeCone(0, 2 + across, 22)));
  const double straight = 18;  // from there on
  // The wall's far side is straight from z = 18 on while the hole still widens. At the rim the
  // grown radius is 13.236 against 12, so 1.236 is left instead of 2.236.
  EXPECT_FALSE(isSound(Fuse(makeCone(0, 2 + across, straight), MakeCylinder({0, 0, straight}, 2 + across + lean * straight, 4))));
}

// One corner is so wide that it covers the short edge that cuts it off: that alone is to blame.
TEST(SkinJudge, FindsEdgesWithinTheirCorner) {
  const gp_Pnt corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 9.998, 0}, {9.998, 10, 0}, {0, 10, 0}};
  const auto countGaps = [&](double iWidth, bool iIsOld) {
    BRepBuilderAPI_MakePolygon border;
    for (const gp_Pnt& corner : corners) border.Add(corner);
    border.Close();
    const TopoDS_Shape face = BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), border.Wire());
    // Only the corner at the start of the short edge is widened. That edge is 0.002 * sqrt(2) =
    // 0.00283 long, so a width of 0.003 covers it and one of 0.002 doesn't.
    for (TopExp_Explorer corner(face, TopAbs_VERTEX); corner.More(); corner.Next())
      if (BRep_Tool::Pnt(TopoDS::Vertex(corner.Current())).IsEqual(corners[2], 1e-7))
        BRep_Builder().UpdateVertex(TopoDS::Vertex(corner.Current()), iWidth);
    return FindGapsHiddenFromFile(face, 0.01, [=](const TopoDS_Edge&) { return iIsOld; }).size();
  };
  EXPECT_EQ(countGaps(0.003, false), 1);
  EXPECT_EQ(countGaps(0.003, true), 0);
  EXPECT_EQ(countGaps(0.002, false), 0);
}

// Readers draw an edge anew where it lies beside its face. What lay between the two counted for that face alone.
TEST(SkinJudge, GapsBesideEdgesDontSpoilFiles) {
  constexpr double radius = 10, aside = 5e-4;
  const TopoDS_Shape solid = BRepPrimAPI_MakeCylinder(radius, 20, M_PI / 2).Shape();
  const BRep_Builder make;
  bool isMoved = false;
  for (TopExp_Explorer each(solid, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    if (BRepAdaptor_Surface(face).GetType() != GeomAbs_Cylinder) continue;
    for (TopExp_Explorer border(face, TopAbs_EDGE); border.More() && !isMoved; border.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(border.Current());
      if (BRepAdaptor_Curve(edge).GetType() != GeomAbs_Line) continue;
      double from = 0, to = 0;
      const auto trace = Handle(Geom2d_Curve)::DownCast(BRep_Tool::CurveOnSurface(edge, face, from, to)->Copy());
      // On the wall u is an angle, so dividing by the radius makes this 0.0005 along the surface.
      trace->Translate(gp_Vec2d(aside / radius, 0));
      // Edge and corners get twice that as tolerance, so the gap is allowed in the solid. A corner
      // must not be narrower than its edges.
      make.UpdateEdge(edge, trace, face, 2 * aside);
      for (const TopoDS_Vertex& corner : {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)})
        make.UpdateVertex(corner, 2 * aside);
      isMoved = true;
    }
  }
  ASSERT_TRUE(isMoved);
  EXPECT_TRUE(IsValidInFile(solid));
}

// Files don't hold them. On a patch with three sides that of the tip may run a hair past the surface.
TEST(SkinJudge, PolesDontSpoilFiles) {
  constexpr double past = 1.6e-5, rough = 1e-4;
  TColgp_Array2OfPnt poles(1, 2, 1, 2);
  poles(1, 1) = {-1, 0, 0};
  poles(2, 1) = {0, -1, 0};
  // Both poles at v = 1 are one point, so that side shrinks to the tip and the patch has three
  // sides.
  poles(1, 2) = poles(2, 2) = {1, 1, 1};
  const Handle(Geom_Surface) surface = new Geom_BezierSurface(poles);
  const TopoDS_Face whole = BRepBuilderAPI_MakeFace(surface, 1e-7);
  const BRep_Builder make;
  TopoDS_Wire border;
  make.MakeWire(border);
  TopoDS_Edge pole;
  make.MakeEdge(pole);
  make.Degenerated(pole, true);
  // The surface ends at u = 0 and 1. This line runs from 1.000016 back to -0.000016, so past at
  // both ends, which its range of 1 + 2 * past allows for.
  make.UpdateEdge(pole, new Geom2d_Line(gp_Pnt2d(1 + past, 1), -gp::DX2d()), surface, TopLoc_Location(), 1e-7);
  make.Range(pole, 0, 1 + 2 * past);
  for (TopExp_Explorer each(whole, TopAbs_EDGE); each.More(); each.Next())
    if (BRep_Tool::Degenerated(TopoDS::Edge(each.Current()))) {
      const TopoDS_Vertex tip = TopExp::FirstVertex(TopoDS::Edge(each.Current()));
      make.UpdateVertex(tip, rough);
      make.Add(pole, tip.Oriented(TopAbs_FORWARD));
      make.Add(pole, tip.Oriented(TopAbs_REVERSED));
    }
  make.Add(border, pole);
  for (TopExp_Explorer each(whole, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    if (BRep_Tool::Degenerated(edge)) continue;
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(edge, whole, from, to);
    TColgp_Array1OfPnt2d line(1, 2);
    line(1) = trace->Value(from);
    line(2) = trace->Value(to);
    // Ends at the tip, where v is 1, move outwards to those of the pole's line, so that the border
    // stays closed on the surface. In space that changes nothing there, since each u gives the tip
    // at v = 1.
    for (gp_Pnt2d& end : line)
      if (end.Y() > 0.5) end.SetX(end.X() > 0.5 ? 1 + past : -past);
    // Only the two sides run from v = 0 to 1; the third edge keeps its curve. Between their ends
    // the sides stray by some 6e-6 at most, which rough covers.
    if (std::abs(line(1).Y() - line(2).Y()) > 0.5)  // it ends at the tip
      make.UpdateEdge(edge, new Geom2d_BezierCurve(line), surface, TopLoc_Location(), rough);
    make.Add(border, edge);
  }
  border.Closed(true);
  TopoDS_Face face;
  make.MakeFace(face, surface, 1e-7);
  make.Add(face, border);
  ASSERT_TRUE(BRepCheck_Analyzer(face).IsValid());
  EXPECT_TRUE(IsValidInFile(face));
}

// A bore whose rim touches the border of its face: a file tells no tolerances, and without these both cross beside the corner.
TEST(SkinJudge, FindsWiresThatTouchAlong) {
  // The rim is a circle of radius 3 round 0, 3 that touches y = 0 in the corner. A negative
  // iCorner lowers the far ends of the border beside it, so that both part at an angle.
  const auto makeFace = [](double iCorner, double iTolerance, double iWidth = 1e-5) {
    const TopoDS_Vertex corner = BRepBuilderAPI_MakeVertex(gp_Pnt(0, 0, 0));
    BRep_Builder().UpdateVertex(corner, iWidth);
    const gp_Pnt far[] = {{10, iCorner, 0}, {10, 20, 0}, {-10, 20, 0}, {-10, iCorner, 0}};
    BRepBuilderAPI_MakePolygon border;
    border.Add(corner);
    for (const gp_Pnt& point : far) border.Add(point);
    border.Close();
    // The circle's own x axis points down so that its parameter 0 lies at the corner, where the
    // edge starts and ends.
    const TopoDS_Edge rim = BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2({0, 3, 0}, gp::DZ(), -gp::DY()), 3), corner, corner);
    BRep_Builder().UpdateEdge(rim, iTolerance);
    BRepBuilderAPI_MakeFace face(gp_Pln(gp::XOY()), border.Wire());
    face.Add(TopoDS::Wire(BRepBuilderAPI_MakeWire(rim).Wire().Reversed()));
    return face.Face();
  };
  const auto isAnyOld = [](bool iIsOld) { return [=](const TopoDS_Edge&) { return iIsOld; }; };
  // A rim as wide as 1e-5 stays in touch for about 0.008 to each side, since the circle rises by x
  // * x / 6; with 1e-7 it's about a tenth of that. Lowered by 5 the border falls by half a unit
  // per unit and parts at once.
  EXPECT_TRUE(DoWiresTouchAlong(makeFace(0, 1e-5), isAnyOld(false)));
  EXPECT_FALSE(DoWiresTouchAlong(makeFace(0, 1e-5), isAnyOld(true)));
  EXPECT_FALSE(DoWiresTouchAlong(makeFace(0, 1e-7), isAnyOld(false)));
  EXPECT_FALSE(DoWiresTouchAlong(makeFace(-5, 1e-5), isAnyOld(false)));
  // From a wide corner on they may also part slowly.
  EXPECT_TRUE(DoWiresTouchAlong(makeFace(-0.1, 1e-7, 1e-3), isAnyOld(false)));
  // The border falls by 0.01 per unit here. From a corner of 1e-3 it takes about 0.05 until the
  // gap is as wide as that; from the usual 1e-5 only about 0.001.
  EXPECT_FALSE(DoWiresTouchAlong(makeFace(-0.1, 1e-7), isAnyOld(false)));
  EXPECT_TRUE(HidesGapsFromFile(makeFace(-0.1, 1e-7, 1e-3), 0.01, isAnyOld(false)));
}

// Though nothing is rough: readers cut the rim and the border apart beside the corner where one runs beyond the other by a hair.
TEST(SkinJudge, FindsWiresThatReadersCutWhereTheyTouch) {
  const auto isSpoilt = [](double iBeyond) {
    const TopoDS_Vertex corner = BRepBuilderAPI_MakeVertex(gp_Pnt(0, 0, 0));
    BRep_Builder().UpdateVertex(corner, 1e-5);
    BRepBuilderAPI_MakePolygon border;
    border.Add(corner);
    for (const gp_Pnt& point : {gp_Pnt(10, 0, 0), gp_Pnt(10, 20, 0), gp_Pnt(-10, 20, 0), gp_Pnt(-10, 0, 0)}) border.Add(point);
    border.Close();
    // The circle's lowest point is at y = -iBeyond, so it passes the border at y = 0 by that much.
    // The corner's 1e-5 covers 1e-7, and no other tolerance is raised.
    const gp_Circ rim(gp_Ax2({0, 3, 0}, gp::DZ(), -gp::DY()), 3 + iBeyond);
    BRepBuilderAPI_MakeFace face(gp_Pln(gp::XOY()), border.Wire());
    face.Add(TopoDS::Wire(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(rim, corner, corner)).Wire().Reversed()));
    return !FindTouchesSpoiltInFile(face.Face(), {face.Face()}, [](const TopoDS_Edge&) { return false; }).empty();
  };
  EXPECT_FALSE(isSpoilt(0));
  EXPECT_TRUE(isSpoilt(1e-7));
}

TEST(SkinJudge, Drafts) {
  const TestFactory factory = MakeFactory();
  constexpr double angle = 5 * ZorDegreeToRadian;
  // How far a wall of height 20 goes at 5 degrees: 20 * tan(5) = 1.75.
  const double lean = 20 * std::tan(angle);
  // less keeps the foot of its walls and ends 1.75 inside them at the top; more keeps its top and
  // is 1.75 wider at each side of the foot. The base is wider than both, so the walls stand on it.
  const TopoDS_Shape base = MakeCentredBox(60, -5, 0), block = MakeCentredBox(40, 0, 20), plinth = Fuse(base, block),
                     less = Fuse(base, MakeLeaningBlock(40, 0, 20, lean)),
                     more = Fuse(base, MakeLeaningBlock(40 + 2 * lean, 0, 20, lean));
  const ZorMathDirection up(0, 0, 1);
  // A plane made into a skin, for use as a parting. Its result is still used after the operator is
  // deleted on return.
  const auto makeParting = [&](double iHeight) {
    ZorTopData data;
    const ZorMathPlane plane(ZorMathPoint(0, 0, iHeight), ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0));
    const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(factory.get(), &data, factory->CreatePlane(plane), nullptr));
    skin->Run();
    return skin->GetResult();
  };
  // Both have no parting: the ground on which the walls stand counts instead, which is why a block
  // without a base is refused there.
  const ZorAskedDraft removing{up, angle, false}, adding{up, angle, true};
  // The second parting cuts the walls at half their height. A block that leans from the foot on
  // has then changed below it.
  const ZorAskedDraft above{up, angle, false, makeParting(0)}, higher{up, angle, false, makeParting(10)};
  const ZorAskedDraft addedAbove{up, angle, true, above.Parting};
  // The top lies at 4 up to y = 18.8 and then climbs to 10 at y = 20, where it meets the wall at
  // about 11 degrees.
  BRepBuilderAPI_MakePolygon section;  // whose top has a sharp edge at one side
  for (const gp_Pnt& corner :
       {gp_Pnt(-20, -20, 0), gp_Pnt(-20, 20, 0), gp_Pnt(-20, 20, 10), gp_Pnt(-20, 18.8, 4), gp_Pnt(-20, -20, 4)})
    section.Add(corner);
  section.Close();
  const TopoDS_Shape sharp = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()).Face(), gp_Vec(40, 0, 0)).Shape();
  // The bore ends at x = 11.9 + 8 = 19.9, just 0.1 behind the wall. A leaning wall reaches it 0.1
  // / tan(5) = 1.1 above its foot.
  const TopoDS_Shape rounded = Fuse(base, RoundCorner(block, 6)), bore = MakeCylinder({11.9, 0, -1}, 8, 22);
  // The triangles of a shaft and of a bore right behind its skin may cross. They lie elsewhere where the shaft begins at another
  // side.
  const auto makeShaft = [](double iTurn) {
    const gp_Ax2 axis(gp::Origin(), gp::DZ(), gp_Dir(std::cos(iTurn), std::sin(iTurn), 0));
    return Cut(BRepPrimAPI_MakeCylinder(axis, 20, 20).Shape(), MakeCylinder({3.99, 0, -1}, 16, 22));
  };
  // An arm grows beyond the bend of a wall. That falls back so little that its triangles tell whether the arm's end runs into it,
  // and they lie elsewhere afterwards.
  constexpr double little = ZorDegreeToRadian;
  const ZorAskedDraft alongArm{{1, 0, 0}, little, true};
  const auto raise = [](std::initializer_list<gp_Pnt> iCorners, double iHeight) {
    BRepBuilderAPI_MakePolygon outline;
    for (const gp_Pnt& corner : iCorners) outline.Add(corner);
    outline.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, iHeight)).Shape();
  };
  // The wall bends at y = -10 and the arm ends 0.08 farther, at -9.92. There the wall has fallen
  // back by 0.08 * 0.01 = 0.0008 before, and by less than a third of that with 0.003. iLean shifts
  // the arm's end at its root by 5 * tan(1) = 0.087.
  const auto makeArm = [&](double iBend, double iLean) {
    return Fuse(raise({{-20, -20, 0}, {20, -20, 0}, {20, -10, 0}, {20 - 30 * iBend, 20, 0}, {-20, 20, 0}}, 20),
                raise({{20, -20, 2}, {25, -20, 2}, {25, -9.92, 2}, {20, 5 * iLean - 9.92, 2}}, 8));
  };
  // A wedge that is 2 wide outside the block and narrows to an edge iDepth inside its wall.
  const auto makeNotch = [&](double iDepth) { return raise({{20 - iDepth, 0, -1}, {21, -1, -1}, {21, 1, -1}}, 22); };
  TopoDS_Compound doubled;
  BRep_Builder().MakeCompound(doubled);
  for (const TopoDS_Shape& solid : {MakeTwistedBlock(), MakeBox({30, 0, 0}, {31, 1, 1})}) BRep_Builder().Add(doubled, solid);
  gp_Trsf aside;  // faces there have no mesh, which hides little of the rest
  aside.SetValues(0.2, 0, 0, 40, 0, 0.2, 0, 0, 0, 0, 0.2, 0);
  const TopoDS_Shape bare = BRepBuilderAPI_Transform(MakeTwistedBlock(), aside, true);
  const auto besideBare = [&](const TopoDS_Shape& iSolid) {
    TopoDS_Compound both;
    BRep_Builder().MakeCompound(both);
    for (const TopoDS_Shape& solid : {iSolid, bare}) BRep_Builder().Add(both, solid);
    return both;
  };
  // The dimensions decide many of these. The pocket in the wall is 1 deep, and the draft moves
  // that wall out to 21.3 at z = 5, so the pocket, cut only up to 20, is closed and counts as a
  // void. The rib that may vanish is 2 wide, the one that may not is 16. The pad is 0.17 high and
  // lies beyond x = -21, clear of the walls.
  ExpectVerdicts(
      factory.get(),
      {{"removed above the ground", plinth, less, removing, {}},
       {"added beside a face without a mesh", besideBare(plinth), besideBare(more), adding, {}},
       {"removed beside one", besideBare(plinth), besideBare(less), adding, {"skin has gone to the wrong side"}},
       {"a pocket closed beside one",
        besideBare(Cut(plinth, MakeBox({19, -2, 5}, {21, 2, 8}))),
        besideBare(Cut(more, MakeBox({19, -2, 5}, {20, 2, 8}))),
        adding,
        {"another number of voids"}},
       {"a solid too many where faces have no mesh", MakeTwistedBlock(), doubled, adding, {"another number of solids"}},
       {"an arm beyond a bend", makeArm(0.01, 0), makeArm(0.003, std::tan(little)), alongArm, {}},
       {"thin skin stays", makeShaft(1), makeShaft(1.2), above, {}},
       {"added above the ground", plinth, more, adding, {}},
       {"removed above a parting", block, MakeLeaningBlock(40, 0, 20, lean), above, {}},
       {"right into a bore", Cut(block, bore), Cut(MakeLeaningBlock(40, 0, 20, lean), bore), above, {}},
       {"a notch grows as far as its sides lean apart",
        Cut(block, makeNotch(8)),
        Cut(MakeLeaningBlock(40, 0, 20, lean), makeNotch(12)),
        above,
        {"new skin is too far"}},
       {"added in the place of removed", plinth, more, removing, {"new skin lies on the wrong side"}},
       {"a thin pad on flat ground",
        plinth,
        Fuse(less, MakeBox({-29, -29, -0.1}, {-21, 29, 0.17})),
        removing,
        {"new skin lies on the wrong side"}},
       {"removed in the place of added", plinth, less, adding, {"skin has gone to the wrong side"}},
       {"no ground", block, MakeLeaningBlock(40, 0, 20, lean), removing, {"a wall leans that stands on nothing"}},
       {"below the parting", block, MakeLeaningBlock(40, 0, 20, lean), higher, {"skin has changed below the parting"}},
       {"three times too much", plinth, Fuse(base, MakeLeaningBlock(40, 0, 20, 3 * lean)), above, {"skin is lost"}},
       {"a spur below the parting",
        block,
        Fuse(MakeLeaningBlock(40 + 2 * lean, 0, 20, lean), MakeBox({15, 15, -3}, {20, 20, 1})),
        addedAbove,
        {"new skin lies below the parting"}},
       {"a thin spur below the whole part",
        block,
        Fuse(MakeLeaningBlock(40 + 2 * lean, 0, 20, lean), MakeBox({19, 19, -1}, {20, 20, 1})),
        addedAbove,
        {"new skin lies below the part"}},
       {"a sharp edge goes on", sharp, Fuse(sharp, MakeBox({-20, 19.6, 9}, {20, 20, 18})), addedAbove, {"new skin is too far"}},
       {"a round corner has become sharp", rounded, more, adding, {"new skin is too far"}},
       {"a bump stays before a wall",
        plinth,
        Fuse(less, MakeBox({15, -8, 0}, {20, 8, 15})),
        removing,
        {"a new plane neither leans nor goes on"}},
       {"half of a ledge lies close to the old wall",
        block,
        Fuse(MakeLeaningBlock(40, 0, 20, lean), MakeBox({15, -20, 0}, {20, 20, 2.5})),
        above,
        {"a new plane neither leans nor goes on"}},
       {"a pin has come", plinth, Fuse(less, MakeCylinder({0, 0, 15}, 0.7, 6.2)), removing, {"new skin lies on the wrong side"}},
       {"a thin rib has gone", Fuse(block, MakeBox({18, -1, 14}, {26, 1, 20})), MakeLeaningBlock(40, 0, 20, lean), above, {}},
       {"a thick one has gone",
        Fuse(block, MakeBox({18, -8, 14}, {26, 8, 20})),
        MakeLeaningBlock(40, 0, 20, lean),
        above,
        {"skin is lost"}},
       {"a channel through it",
        plinth,
        Cut(less, MakeCylinder({0, 0, -10}, 1, 40)),
        removing,
        {"another number of openings through"}}});

  // The wall that has gone back into a bore is told from those through which that goes, and from those of a narrow pocket.
  const TopoDS_Shape channel = BRepPrimAPI_MakeCylinder(gp_Ax2({18.7, -30, 15}, gp::DY()), 1, 60).Shape();
  const TopoDS_Shape pocket = MakeBox({-5, -5, 17}, {-4.2, 5, 21}), alike = MakeBox({-4.99, -4.99, 17}, {-4.21, 4.99, 21});
  const ZorBody* const drilled = ZorCreateBodyFromShape(factory.get(), Cut(Cut(plinth, channel), pocket));
  const ZorBody* const opened = ZorCreateBodyFromShape(factory.get(), Cut(Cut(less, channel), alike));
  const std::vector<ZorSkinFault> faults = ZorSkinJudge(*drilled, removing).FindFaults(*opened);
  ASSERT_EQ(faults.size(), 1U);
  ASSERT_FALSE(faults[0].Faces.empty());
  // The wall to blame starts at x = 18.25 and the channel's part behind it at 17.7; the pocket and
  // the other walls start far below 17.
  for (ZorFace* const face : faults[0].Faces) EXPECT_GT(face->GetBoundingBox().GetLow().X, 17);

  // So is one that has gone back from under a post, whose own sides aren't to blame.
  const TopoDS_Shape post = MakeBox({14, -4, 20}, {19.8, 4, 26});
  const ZorBody* const loaded = ZorCreateBodyFromShape(factory.get(), Fuse(block, post));
  const ZorBody* const bared = ZorCreateBodyFromShape(factory.get(), Fuse(MakeLeaningBlock(40, 0, 20, lean), post));
  const std::vector<ZorSkinFault> ledges = ZorSkinJudge(*loaded, above).FindFaults(*bared);
  ASSERT_EQ(ledges.size(), 1U);
  ASSERT_FALSE(ledges[0].Faces.empty());
  for (ZorFace* const face : ledges[0].Faces) EXPECT_LT(face->GetBoundingBox().GetLow().Z, 1);

  // Nor are those on the far side of the matter where the sides of a slot have met and nothing is left of them.
  const ZorBody* const slotted = ZorCreateBodyFromShape(factory.get(), Cut(block, MakeBox({-21, -0.5, 2}, {21, 0.5, 21})));
  const ZorBody* const closed = ZorCreateBodyFromShape(factory.get(), MakeLeaningBlock(40 + 2 * lean, 0, 20, lean));
  const std::vector<ZorSkinFault> filled = ZorSkinJudge(*slotted, addedAbove).FindFaults(*closed);
  const auto hollow = std::ranges::find(filled, std::string_view("a hollow is filled"), &ZorSkinFault::What);
  ASSERT_NE(hollow, filled.end());
  ASSERT_FALSE(hollow->Faces.empty());
  // The slot's sides and floor start within 0.5 of the middle, the outer walls about 20 away from
  // it.
  for (ZorFace* const face : hollow->Faces) EXPECT_LT(std::abs(face->GetBoundingBox().GetLow().Y), 1);
}

}  // namespace
