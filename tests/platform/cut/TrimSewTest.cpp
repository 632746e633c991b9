/*
 * Checks TrimAndSew, which fits a tool skin into a target solid or open skin, trims or extends
 * both where they meet and sews them into one shape. Most tests put a skin against a box of 10 mm
 * sides, so that volume, area and face counts follow from simple sums. A result carries either a
 * shape and an empty reason, or no shape along with the cells or places that are to blame.
 * TrimSewOptions tells what geometry alone can't, such as which faces are replaced or where the
 * tool ends. The later tests offset their input by a little more or less than the tolerance.
 */
#include "cut/TrimSew.h"

#include <gtest/gtest.h>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <gp_Ax1.hxx>
#include <gp_Trsf.hxx>

#include "engine/ZorEngineBridge.h"
#include "support/Solids.h"

namespace {

// All calls pass this value. Offsets in the tests are chosen against it: 0.0007 must vanish by
// itself, while 0.005 and 0.006 need rough edges or an option.
constexpr double tolerance = 1e-3;

// The explorer hands out each face with its orientation in the shape, which the callers need to
// tell inside from outside.
std::vector<TopoDS_Face> FacesIn(const TopoDS_Shape& iShape) {
  std::vector<TopoDS_Face> faces;
  for (TopExp_Explorer face(iShape, TopAbs_FACE); face.More(); face.Next()) faces.push_back(TopoDS::Face(face.Current()));
  return faces;
}

// The faces of a solid that don't lie in the planes z = iLow and z = iHigh, turned inside out for a hole.
TopoDS_Shape WallsOf(const TopoDS_Shape& iSolid, double iLow, double iHigh, bool iIsHole) {
  // The shell is only a container here; nothing is sewn or checked. Equal iLow and iHigh leave out
  // the faces of a single plane, so a box from 10 to 12 keeps its top.
  TopoDS_Shell walls;
  BRep_Builder().MakeShell(walls);
  for (const TopoDS_Face& face : FacesIn(iSolid)) {
    // A point inside the face decides, so a wall that merely touches one of the planes with its
    // border is kept.
    const double height = FindPointInside(face)->Point.Z();
    if (std::abs(height - iLow) < 1e-9 || std::abs(height - iHigh) < 1e-9) continue;
    BRep_Builder().Add(walls, iIsHole ? face.Reversed() : TopoDS_Shape(face));
  }
  return walls;
}
// Bodies have no closed faces.
TopoDS_Shape HalvedCylinder(const gp_Pnt& iBase, double iRadius, double iHeight) {
  // The factory ends with this function. The returned shape lives on, as a TopoDS_Shape shares its
  // content by reference count.
  const TestFactory factory = MakeFactory();
  return ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), MakeCylinder(iBase, iRadius, iHeight)));
}
// The corners must lie in one plane, as the face is made with planes only. Close() adds the last
// side, so the first corner isn't repeated.
TopoDS_Shape MakeSkin(const std::vector<gp_Pnt>& iCorners) {
  BRepBuilderAPI_MakePolygon border;
  for (const gp_Pnt& corner : iCorners) border.Add(corner);
  border.Close();
  return BRepBuilderAPI_MakeFace(border.Wire(), true).Face();
}

// Adds the shapes in the order of the arguments, which SolidMayFallApart relies on when it looks
// for the untouched solid first.
template <class... Shapes>
TopoDS_Compound Gather(const Shapes&... iShapes) {
  TopoDS_Compound all;
  BRep_Builder().MakeCompound(all);
  (BRep_Builder().Add(all, iShapes), ...);
  return all;
}
// Only the direct children, so a solid within a compound comes whole and not as its shells or
// faces.
std::vector<TopoDS_Shape> PartsOf(const TopoDS_Shape& iShape) {
  std::vector<TopoDS_Shape> parts;
  for (TopoDS_Iterator part(iShape); part.More(); part.Next()) parts.push_back(part.Value());
  return parts;
}

}  // namespace

TEST(TrimAndSew, SkinTakesThePlaceOfWhatIsBehindIt) {
  // Volumes come from the box of 1000: the chamfer takes 2 * 2 / 2 * 10 = 20, the corner 3 * 3 * 3
  // / 6 = 4.5, the pocket 27 and the hole 9 * pi * 10, while the slanted lid adds 1 on average
  // over 100. Faces counts those of the result: the hole has 6 + 2, since its wall comes in two
  // halves. Kept counts faces of the box that come through as the same objects: the chamfer
  // touches four of the six and leaves 2.
  const struct {
    const char* Name;
    TopoDS_Shape Tool;
    double Volume;
    int Faces, Kept;
  } cases[] = {
      {"chamfer", MakeSkin({{8, 0, 10}, {10, 0, 8}, {10, 10, 8}, {8, 10, 10}}), 1000 - 20, 7, 2},
      {"cut corner", MakeSkin({{7, 10, 10}, {10, 7, 10}, {10, 10, 7}}), 1000 - 4.5, 7, 3},
      {"boss", WallsOf(MakeBox({2, 2, 10}, {5, 5, 12}), 10, 10, false), 1000 + 18, 11, 5},
      {"pocket", WallsOf(MakeBox({2, 2, 7}, {5, 5, 10}), 10, 10, true), 1000 - 27, 11, 5},
      {"hole", WallsOf(HalvedCylinder({5, 5, 0}, 3, 10), 0, 10, true), 1000 - 90 * M_PI, 8, 4},
      {"slanted lid", MakeSkin({{0, 0, 10}, {10, 0, 10}, {10, 10, 12}, {0, 10, 12}}), 1000 + 100, 6, 1},
  };
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 10, 10});
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.Name);
    const TrimSewResult result = TrimAndSew(box, expected.Tool, tolerance);
    EXPECT_EQ(result.Reason, "");
    // A missing shape has already failed above through its reason, and the measurements below need
    // one.
    if (result.Shape.IsNull()) continue;
    EXPECT_TRUE(IsValid(result.Shape));
    EXPECT_NEAR(VolumeOf(result.Shape), expected.Volume, 1e-6);
    EXPECT_EQ(FacesIn(result.Shape).size(), expected.Faces);
    TopTools_IndexedMapOfShape cells;
    TopExp::MapShapes(result.Shape, cells);
    // The map compares by identity, not by geometry: a face that was rebuilt in the same place
    // doesn't count as kept.
    EXPECT_EQ(std::ranges::count_if(FacesIn(box), [&](const TopoDS_Face& face) { return cells.Contains(face); }), expected.Kept);
  }
}

// The walls must grow, but the curves of their edges end with them, as in many exchanged files.
TEST(TrimAndSew, EdgesGoOnBeyondTheirCurves) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 10, 10});
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next()) {
    double from = 0, to = 0;
    const Handle(Geom_Curve) line = BRep_Tool::Curve(TopoDS::Edge(edge.Current()), from, to);
    // The explorer meets an edge once for each of its faces. On the second visit the curve is a
    // B-spline already and stays as it is.
    if (line->IsKind(STANDARD_TYPE(Geom_BSplineCurve))) continue;
    // A line has no end, but a B-spline made from the trimmed piece stops at the edge's vertices.
    // Growing the walls can't just follow the old curve any further.
    BRep_Builder().UpdateEdge(TopoDS::Edge(edge.Current()),
                              GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(line, from, to)), Precision::Confusion());
  }
  const TopoDS_Shape lid = MakeSkin({{0, 0, 11}, {10, 0, 11}, {10, 10, 13}, {0, 10, 13}});
  const TrimSewResult result = TrimAndSew(box, lid, tolerance);
  EXPECT_EQ(result.Reason, "");
  ASSERT_FALSE(result.Shape.IsNull());
  EXPECT_TRUE(IsValid(result.Shape));
  // The lid rises from 11 to 13, on average 12 over 100.
  EXPECT_NEAR(VolumeOf(result.Shape), 1200, 1e-6);
}

// Two walls leave a gap in the middle of a hollow bar; the void lies in its left half.
TEST(TrimAndSew, SolidMayFallApart) {
  // The void takes 2 * 2 * 2 = 8 from the bar. The second solid stands apart from the tool and
  // must come back unchanged.
  const TopoDS_Shape bar = Cut(MakeBox({0, 0, 0}, {20, 4, 4}), MakeBox({1, 1, 1}, {3, 3, 3})),
                     other = MakeBox({0, 10, 0}, {5, 15, 5});
  // The corners run in opposite turns, so the walls look at each other across the gap from x = 8
  // to x = 12, each away from the material that stays.
  const TopoDS_Shape walls =
      Gather(MakeSkin({{8, 0, 0}, {8, 4, 0}, {8, 4, 4}, {8, 0, 4}}), MakeSkin({{12, 0, 0}, {12, 0, 4}, {12, 4, 4}, {12, 4, 0}}));
  const TrimSewResult result = TrimAndSew(Gather(other, bar), walls, tolerance);
  EXPECT_EQ(result.Reason, "");
  const std::vector<TopoDS_Shape> solids = PartsOf(result.Shape);
  ASSERT_EQ(solids.size(), 3);
  EXPECT_TRUE(solids[0].IsSame(other));
  EXPECT_TRUE(IsValid(result.Shape));
  // Both halves are 8 long with a section of 16, and the left one lacks the void: 128 and 120.
  // Which comes first isn't fixed, so the larger and the smaller are compared.
  EXPECT_NEAR(std::max(VolumeOf(solids[1]), VolumeOf(solids[2])), 8 * 16, 1e-6);
  EXPECT_NEAR(std::min(VolumeOf(solids[1]), VolumeOf(solids[2])), 8 * 16 - 8, 1e-6);
}

// A chamfer that runs from border to border.
TEST(TrimAndSew, SkinStaysOpen) {
  // Only the faces at x = 10 and z = 10, so the target has a free border and encloses nothing.
  TopoDS_Shell corner;
  BRep_Builder().MakeShell(corner);
  for (const TopoDS_Face& face : FacesIn(MakeBox({0, 0, 0}, {10, 10, 10})))
    if (const gp_Vec outwards = FindPointInside(face)->Outwards; outwards.X() > 0.5 || outwards.Z() > 0.5)
      BRep_Builder().Add(corner, face);
  const TrimSewResult result = TrimAndSew(corner, MakeSkin({{8, 0, 10}, {10, 0, 8}, {10, 10, 8}, {8, 10, 10}}), tolerance);
  EXPECT_EQ(result.Reason, "");
  ASSERT_EQ(result.Shape.ShapeType(), TopAbs_SHELL);
  EXPECT_TRUE(IsValid(result.Shape));
  // Each face loses a strip 2 wide and keeps 8 * 10, and the chamfer adds 10 times its width of 2
  // * sqrt(2).
  EXPECT_NEAR(AreaOf(result.Shape), 160 + 20 * std::sqrt(2), 1e-6);
}

TEST(TrimAndSew, RefusalNamesCellsOfTheTool) {
  const TopoDS_Shape skin = MakeSkin({{8, 0, 10}, {10, 0, 8}, {10, 9, 8}, {8, 9, 10}});  // its far end hangs in the air
  const TrimSewResult result = TrimAndSew(MakeBox({0, 0, 0}, {10, 10, 10}), skin, tolerance);
  EXPECT_TRUE(result.Shape.IsNull());
  // Without this the loop below could pass on an empty list.
  ASSERT_FALSE(result.Refused.empty());
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(skin, cells);
  // Callers look up the refused cells in the tool they handed in, so these must be its own cells
  // and not copies from the work in between.
  for (const TopoDS_Shape& refused : result.Refused) EXPECT_TRUE(cells.Contains(refused));
}

// Five corners of a box are cut off. Two of the skins look the other way, as if the box were to go and its corners to stay: they
// are to blame, and not those of the others that disagree with both.
TEST(TrimAndSew, RefusalTellsThePlaceOfTheSkinThatIsWrong) {
  const std::vector<gp_Pnt> wrong = {{0, 10, 0}, {10, 0, 10}}, right = {{0, 0, 0}, {10, 0, 0}, {0, 0, 10}};
  TopoDS_Compound tool;
  BRep_Builder().MakeCompound(tool);
  const auto cutOff = [&](const gp_Pnt& iCorner, bool iIsOutwards) {
    std::vector<gp_Pnt> border(3, iCorner);
    // abs(c - 1) moves a coordinate by 1 into the box from either end: 0 becomes 1 and 10 becomes
    // 9. The three points thus lie on the three edges that meet at the corner.
    border[0].SetX(std::abs(iCorner.X() - 1));
    border[1].SetY(std::abs(iCorner.Y() - 1));
    border[2].SetZ(std::abs(iCorner.Z() - 1));
    // The turn of the three points differs from corner to corner. The normal is therefore compared
    // with the way from the box's centre to the corner, and the skin is reversed where it doesn't
    // look as asked.
    const gp_Vec normal = gp_Vec(border[0], border[1]).Crossed(gp_Vec(border[0], border[2]));
    const bool isOutwards = normal * gp_Vec(gp_Pnt(5, 5, 5), iCorner) > 0;
    const TopoDS_Shape skin = MakeSkin(border);
    BRep_Builder().Add(tool, isOutwards == iIsOutwards ? skin : skin.Reversed());
  };
  for (const gp_Pnt& corner : right) cutOff(corner, true);
  for (const gp_Pnt& corner : wrong) cutOff(corner, false);
  const TrimSewResult result = TrimAndSew(MakeBox({0, 0, 0}, {10, 10, 10}), tool, tolerance);
  EXPECT_TRUE(result.Shape.IsNull());
  EXPECT_FALSE(result.Places.empty());
  // The skin's corners lie 1 from the box corner it cuts off, and box corners are 10 apart, so a
  // distance below 2 can mean only one skin.
  for (const gp_Pnt& place : result.Places)
    EXPECT_TRUE(std::ranges::any_of(wrong, [&](const gp_Pnt& iCorner) { return iCorner.Distance(place) < 2; }));
}

// A lid that is too large: the walls end it, or lines on it do.
TEST(TrimAndSew, ToolMayReachBeyondItsBorder) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 10, 10});
  TopoDS_Face top;
  for (const TopoDS_Face& face : FacesIn(box))
    if (FindPointInside(face)->Point.Z() > 9) top = face;
  const auto makeLid = [](double iHeight) {
    return MakeSkin({{-5, -5, iHeight}, {15, -5, iHeight}, {15, 15, iHeight}, {-5, 15, iHeight}});
  };
  TrimSewOptions options;
  // The lid overhangs the box by 5 on each side, so its border doesn't tell which face it is to
  // replace. The option stays set for all three runs.
  options.Replaced = {top};
  const TrimSewResult raised = TrimAndSew(box, makeLid(12), tolerance, options);
  EXPECT_EQ(raised.Reason, "");
  ASSERT_FALSE(raised.Shape.IsNull());
  EXPECT_TRUE(IsValid(raised.Shape));
  EXPECT_NEAR(VolumeOf(raised.Shape), 1200, 1e-6);

  // At height 10 the lid lies in the plane of the old face, and the four edges of that face are
  // given as the lines that end it.
  for (TopExp_Explorer edge(top, TopAbs_EDGE); edge.More(); edge.Next()) options.Outline.push_back(TopoDS::Edge(edge.Current()));
  const TrimSewResult level = TrimAndSew(box, makeLid(10), tolerance, options);
  EXPECT_EQ(level.Reason, "");
  ASSERT_FALSE(level.Shape.IsNull());
  EXPECT_NEAR(VolumeOf(level.Shape), 1000, 1e-6);

  options.Outline.pop_back();  // there a wall must do
  const TrimSewResult mixed = TrimAndSew(box, makeLid(10), tolerance, options);
  EXPECT_EQ(mixed.Reason, "");
  ASSERT_FALSE(mixed.Shape.IsNull());
  EXPECT_NEAR(VolumeOf(mixed.Shape), 1000, 1e-6);
}

// A rounding that ends halfway along its edge. The wall across its end is larger than the gap that it closes.
TEST(TrimAndSew, CapEndsWhereItMeetsTheSolid) {
  // A tube from z = -1 to z = 5 around the axis x = y = 8. The inner cylinder is longer at both
  // ends, so that no faces coincide in the cut.
  const auto makeRing = [](double iInner, double iOuter) {
    return Cut(MakeCylinder({8, 8, -1}, iOuter, 6), MakeCylinder({8, 8, -2}, iInner, 8));
  };
  // Taking a quarter of the tube out of a larger block leaves the rounding of radius 2 below z = 5
  // and, at z = 5, a flat face from radius 2 to 5. The box corner lies only 2 * sqrt(2), about
  // 2.83, from the axis, so this face reaches well beyond the gap.
  const TopoDS_Shape rounded =
      Cut(MakeBox({0, 0, 0}, {14, 14, 10}), BRepAlgoAPI_Common(makeRing(2, 5), MakeBox({8, 8, -1}, {14, 14, 5})).Shape());
  TopoDS_Compound skin;
  BRep_Builder().MakeCompound(skin);
  TrimSewOptions options;
  for (const TopoDS_Face& face : FacesIn(rounded)) {
    const gp_Pnt inside = FindPointInside(face)->Point;
    if (std::abs(std::hypot(inside.X() - 8, inside.Y() - 8) - 2) < 1e-6 && inside.Z() < 5) BRep_Builder().Add(skin, face);
    if (std::abs(inside.Z() - 5) > 1e-6) continue;
    BRep_Builder().Add(skin, face);
    // The face is part of the tool and also named as a cap, which lets it end where the solid
    // does.
    options.Caps.push_back(face);
  }
  const TrimSewResult result = TrimAndSew(MakeBox({0, 0, 0}, {10, 10, 10}), skin, tolerance, options);
  EXPECT_EQ(result.Reason, "");
  ASSERT_FALSE(result.Shape.IsNull());
  EXPECT_TRUE(IsValid(result.Shape));
  // The rounding takes from a square of 2 x 2 what lies outside the quarter circle, 4 - pi, over a
  // height of 5.
  EXPECT_NEAR(VolumeOf(result.Shape), 1000 - (4 - M_PI) * 5, 1e-6);
}

// A wall is drafted, its upper edge stays. Solid and tool stand where their places put them.
TEST(TrimAndSew, ShapesMayHavePlaces) {
  gp_Trsf place;
  place.SetRotation(gp_Ax1({1, 2, 3}, {1, 1, 0}), 0.5);
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 10, 10}).Moved(place);
  const TopoDS_Shape wall = MakeSkin({{0, 0, 10}, {0, 10, 10}, {1, 10, 0}, {1, 0, 0}}).Moved(place);
  // The wall is tried both ways round, and either side of it may be what remains.
  for (const TopoDS_Shape& tool : {wall, wall.Reversed()}) {
    const TrimSewResult result = TrimAndSew(box, tool, tolerance);
    EXPECT_EQ(result.Reason, "");
    ASSERT_FALSE(result.Shape.IsNull());
    EXPECT_TRUE(IsValid(result.Shape));
    // The wedge holds 1 * 10 / 2 * 10 = 50. Both 950 and 50 lie 450 from 500, so the check accepts
    // either part but no other volume.
    EXPECT_LT(std::abs(std::abs(VolumeOf(result.Shape) - 500) - 450), 1e-3);  // 50 are cut off
  }
}

// A cone hangs from the border of the upper face. It takes that face's place whichever way it looks; when the face was sewn
// before, the way counts, and what the two enclose is left.
TEST(TrimAndSew, SewnFacesDontTurnTheTool) {
  const auto halve = [](const TopoDS_Shape& iSolid) {
    const TestFactory factory = MakeFactory();
    return ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), iSolid));
  };
  const TopoDS_Shape pillar = halve(MakeCylinder({0, 0, 0}, 10, 10));
  // The tip is at z = 7 and the rim of radius 10 at z = 10, on the border of the pillar's upper
  // face. WallsOf later drops the flat lid, so only the slanted wall is the tool.
  const TopoDS_Shape cone = halve(BRepPrimAPI_MakeCone(gp_Ax2({0, 0, 7}, gp::DZ()), 0, 10, 3).Shape());
  TrimSewOptions options;
  for (const TopoDS_Face& face : FacesIn(pillar))
    if (FindPointInside(face)->Point.Z() > 9.9) options.Replaced.push_back(face);
  for (const bool isSewn : {false, true}) {
    // Replaced stays set in the second run; only Sewn is added.
    if (isSewn) options.Sewn = options.Replaced;
    const TrimSewResult result = TrimAndSew(pillar, WallsOf(cone, 10, 10, false), tolerance, options);
    EXPECT_EQ(result.Reason, "");
    ASSERT_FALSE(result.Shape.IsNull());
    EXPECT_TRUE(IsValid(result.Shape));
    // The pillar holds 1000 * pi and the cone 100 * pi * 3 / 3 = 100 * pi. Replacing the face
    // leaves 900 * pi, and with the face sewn before, only the cone remains.
    EXPECT_NEAR(VolumeOf(result.Shape), isSewn ? 100 * M_PI : 900 * M_PI, 1e-3);
  }
}

// An edge may lie off its own faces by its tolerance, and a border that meets these lies off the edge then.
TEST(TrimAndSew, MeetsRoughEdges) {
  const TopoDS_Shape chamfer = MakeSkin({{8, 0, 10}, {10, 0, 8}, {10, 10, 8}, {8, 10, 10}}),
                     box = MakeBox({0, 0, 0}, {10, 10, 10});
  const BRep_Builder builder;
  for (TopExp_Explorer part(box, TopAbs_EDGE); part.More(); part.Next()) {
    const TopoDS_Edge edge = TopoDS::Edge(part.Current().Oriented(TopAbs_FORWARD));
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, from, to);
    // The explorer comes to each edge twice. A moved edge has y = 0.005 at its middle and fails
    // this test, so it isn't moved again.
    if (curve->Value((from + to) / 2).Y() > 1e-9) continue;  // moved already, or elsewhere
    // Only the curve moves, not the faces beside it. The tolerance of 0.006 covers the shift of
    // 0.005, and the vertices need it as well, since the curve's ends move too.
    builder.UpdateEdge(edge, Handle(Geom_Curve)::DownCast(curve->Translated(gp_Vec(0, 0.005, 0))), 0.006);
    for (const TopoDS_Vertex& corner : {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)}) builder.UpdateVertex(corner, 0.006);
  }
  const TrimSewResult result = TrimAndSew(box, chamfer, tolerance);
  EXPECT_EQ(result.Reason, "");
  ASSERT_FALSE(result.Shape.IsNull());
  EXPECT_TRUE(IsValid(result.Shape));
  EXPECT_NEAR(VolumeOf(result.Shape), 980, 0.005 * 2 * 2);
}

// A tool that crosses an edge of the target by less than the tolerance has two corners there, which become one.
TEST(TrimAndSew, ShortBordersAcrossAnEdgeVanish) {
  constexpr double over = 0.7 * tolerance;
  // The last corner sticks out by 0.0007 beyond the edge at y = 0, z = 10, so the border has two
  // corners there, closer together than the tolerance.
  const TopoDS_Shape end = MakeSkin({{5, 0, 0}, {5, 10, 0}, {5, 10, 10}, {5, 0, 10}, {5, -over, 10}});
  const TrimSewResult result = TrimAndSew(MakeBox({0, 0, 0}, {10, 10, 10}), end, tolerance);
  EXPECT_EQ(result.Reason, "");
  ASSERT_FALSE(result.Shape.IsNull());
  EXPECT_TRUE(IsValid(result.Shape));
  EXPECT_NEAR(VolumeOf(result.Shape), 500, over * 50);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(result.Shape, TopAbs_EDGE, edges);
  // Half a box has 12 edges like a whole one. A short edge left between the two corners would
  // raise the number.
  EXPECT_EQ(edges.Extent(), 12);
}

TEST(TrimAndSew, GivenVerticesMayMissTheSolid) {
  const TopoDS_Shape chamfer = MakeSkin({{8, 0.006, 10}, {10, 0.006, 8}, {10, 10, 8}, {8, 10, 10}});
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 10, 10});
  // The near end misses the box's wall by 0.006, six times the tolerance, and is refused without
  // further help.
  EXPECT_TRUE(TrimAndSew(box, chamfer, tolerance).Shape.IsNull());
  TrimSewOptions options;
  // Names the skin's own vertices as corners. The explorer meets a vertex once for each edge that
  // ends there, so the list holds repeats.
  for (TopExp_Explorer vertex(chamfer, TopAbs_VERTEX); vertex.More(); vertex.Next()) options.Corners.push_back(vertex.Current());
  const TrimSewResult result = TrimAndSew(box, chamfer, tolerance, options);
  EXPECT_EQ(result.Reason, "");
  ASSERT_FALSE(result.Shape.IsNull());
  EXPECT_TRUE(IsValid(result.Shape));
  // The bound of 0.06 leaves room for the strip of 0.006 by which the skin falls short.
  EXPECT_NEAR(VolumeOf(result.Shape), 980, 0.006 * 10);
}
