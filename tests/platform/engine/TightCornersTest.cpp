/*
 * Checks how corners that are wider or further off than their edges need are tightened, widened
 * to, judged and put back. The tests move or widen vertices of a plain box, or build a flat face
 * with one wide corner. BRep_Builder changes the data that all copies of a shape share, so a const
 * box changes too, and a vertex fetched beforehand shows what became of it. TightenCorners,
 * WidenToCorners and KeptCorners work in place on such a shape, while MeetInCorners returns its
 * result and HasMeltedCorners compares a shape with earlier ones.
 */
#include <gtest/gtest.h>

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Wire.hxx>
#include <cmath>
#include <gp_Pln.hxx>

#include "engine/TightCorners.h"

// As the engine leaves them where surfaces nearly touch.
TEST(TightCorners, GoToWhereTheirEdgesMeet) {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(10, 20, 30).Shape();
  TopTools_IndexedMapOfShape corners;
  TopExp::MapShapes(box, TopAbs_VERTEX, corners);
  const TopoDS_Vertex &wide = TopoDS::Vertex(corners(1)), &kept = TopoDS::Vertex(corners(2));
  // The place is read before the corner is spoilt, as the goal for the wide one. The goal for the
  // kept one is its spoilt place, 0.05 off.
  const gp_Pnt place = BRep_Tool::Pnt(wide), other = BRep_Tool::Pnt(kept).Translated({0.05, 0, 0});
  // The shift is about 0.054 long, so the old place, where the edges still end, lies within the
  // new tolerance of 0.1.
  BRep_Builder().UpdateVertex(wide, place.Translated({0, 0.05, 0.02}), 0.1);
  BRep_Builder().UpdateVertex(kept, other, 0.1);
  TightenCorners(box, [&](const TopoDS_Vertex& vertex) { return vertex.IsSame(kept); });
  EXPECT_LT(BRep_Tool::Pnt(wide).Distance(place), 1e-9);
  EXPECT_LE(BRep_Tool::Tolerance(wide), 1e-6);
  // Compared exactly, since a corner that the callback names must not be touched at all.
  EXPECT_EQ(BRep_Tool::Pnt(kept).Distance(other), 0);
  EXPECT_EQ(BRep_Tool::Tolerance(kept), 0.1);
  EXPECT_TRUE(BRepCheck_Analyzer(box).IsValid());
}

// One that misses its faces ends where it may: a file has nothing that covers a gap between the others.
TEST(TightCorners, GoToWherePreciseEdgesMeet) {
  constexpr double off = 0.005;
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(10, 20, 30).Shape();
  const TopoDS_Edge rough = TopoDS::Edge(TopExp_Explorer(box, TopAbs_EDGE).Current().Oriented(TopAbs_FORWARD));
  const TopoDS_Vertex corner = TopExp::FirstVertex(rough);
  const gp_Pnt place = BRep_Tool::Pnt(corner);
  double from = 0, to = 0;
  const Handle(Geom_Curve) line = BRep_Tool::Curve(rough, from, to);
  // Only the curve in space moves, by 0.005. The curves on the two faces stay, so the edge needs a
  // tolerance that covers the gap, here 0.01.
  BRep_Builder().UpdateEdge(rough, Handle(Geom_Curve)::DownCast(line->Translated({off, 0, 0})), 2 * off);
  BRep_Builder().UpdateVertex(corner, 0.1);
  TightenCorners(box, [](const TopoDS_Vertex&) { return false; });
  // The other edges still meet at the old place, so the corner may not drift towards the shifted
  // one. Its tolerance has to cover that one instead, up to 0.015.
  EXPECT_LT(BRep_Tool::Pnt(corner).Distance(place), 1e-9);
  EXPECT_LE(BRep_Tool::Tolerance(corner), 3 * off);
}

// As files have them where bores touch.
TEST(TightCorners, TakeEdgesThatEndShortOfThem) {
  constexpr double off = 2e-8, wide = 1.5e-5;
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(10, 20, 30).Shape();
  // A box without short edges comes back as the same shape, not as a copy.
  EXPECT_TRUE(MeetInCorners(box).IsSame(box));
  const TopoDS_Vertex corner = TopoDS::Vertex(TopExp_Explorer(box, TopAbs_VERTEX).Current());
  const gp_Pnt place = BRep_Tool::Pnt(corner);
  BRep_Builder().UpdateVertex(corner, place.Translated({off, -off, 0}), wide);
  TopTools_IndexedDataMapOfShapeListOfShape edges;
  // The unique variant lists an edge once for a corner, though two faces share it.
  TopExp::MapShapesAndUniqueAncestors(box, TopAbs_VERTEX, TopAbs_EDGE, edges);
  const TopoDS_Edge shorter = TopoDS::Edge(edges.FindFromKey(corner).First().Oriented(TopAbs_FORWARD));
  double range[2];
  BRep_Tool::Range(shorter, range[0], range[1]);
  const bool isLast = TopExp::LastVertex(shorter).IsSame(corner);
  // The end at the corner is drawn back along the line by 1.5e-5 - 4e-8 = 1.496e-5, which leaves
  // it just within the corner's tolerance. The last parameter has to shrink for that, the first
  // one to grow.
  range[isLast] += (isLast ? -1 : 1) * (wide - 2 * off);
  BRep_Builder().Range(shorter, range[0], range[1]);

  const TopoDS_Shape mended = MeetInCorners(box);
  EXPECT_TRUE(BRepCheck_Analyzer(mended).IsValid());
  for (TopExp_Explorer each(mended, TopAbs_EDGE); each.More(); each.Next())
    for (const TopoDS_Vertex& end :
         {TopExp::FirstVertex(TopoDS::Edge(each.Current())), TopExp::LastVertex(TopoDS::Edge(each.Current()))}) {
      EXPECT_LE(BRep_Tool::Tolerance(end), 1e-7);
      double from = 0, to = 0;
      const Handle(Geom_Curve) line = BRep_Tool::Curve(TopoDS::Edge(each.Current()), from, to);
      // The parameter of the vertex has to give the very place of the vertex, so the short edge
      // must reach its corner again and not merely lie within a tolerance.
      EXPECT_LT(line->Value(BRep_Tool::Parameter(end, TopoDS::Edge(each.Current()))).Distance(BRep_Tool::Pnt(end)), 1e-10);
    }
}

// An arc that touches a line, but for a little, crosses it beside the corner.
TEST(TightCorners, StayWideWhereEdgesLeaveThemSideBySide) {
  // The arc begins at x = -1e-6 and crosses the line x = 0 at y = sqrt(2 * 10 * 1e-6), about
  // 0.0045. That is inside the corner's 0.01, but a corner narrower than this would leave the
  // crossing bare and the face invalid.
  constexpr double radius = 10, gap = 1e-6, wide = 0.01, turn = 0.5;
  const BRep_Builder make;
  TopoDS_Vertex corner, above, beside;
  const gp_Pnt end(radius - gap - radius * std::cos(turn), radius * std::sin(turn), 0);
  make.MakeVertex(corner, gp::Origin(), wide);
  make.MakeVertex(above, gp_Pnt(0, end.Y(), 0), 1e-7);
  make.MakeVertex(beside, end, 1e-7);
  TopoDS_Wire border;
  make.MakeWire(border);
  // The orientations tell the start of the edge from its end. The curves begin at the first
  // vertex, so the range runs from 0 to an angle for the arc and to a distance for the lines.
  const auto add = [&](const Handle(Geom_Curve) & iCurve, const TopoDS_Vertex& iFrom, const TopoDS_Vertex& iTo, double iLength) {
    TopoDS_Edge edge;
    make.MakeEdge(edge, iCurve, 1e-7);
    make.Add(edge, iFrom.Oriented(TopAbs_FORWARD));
    make.Add(edge, iTo.Oriented(TopAbs_REVERSED));
    make.Range(edge, 0, iLength);
    make.Add(border, edge);
  };
  // With -z as axis and -x as first direction the arc starts beside the origin and climbs towards
  // +y, which takes it to the point computed as its end.
  add(new Geom_Circle(gp_Ax2(gp_Pnt(radius - gap, 0, 0), -gp::DZ(), -gp::DX()), radius), corner, beside, turn);
  add(new Geom_Line(end, -gp::DX()), beside, above, end.X());
  add(new Geom_Line(gp_Pnt(0, end.Y(), 0), -gp::DY()), above, corner, end.Y());
  border.Closed(true);
  const TopoDS_Shape face = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), gp::DZ()), border).Face();
  // Asked beforehand, so that a failure further down can be blamed on the tightening.
  ASSERT_TRUE(BRepCheck_Analyzer(face).IsValid());
  TightenCorners(face, [](const TopoDS_Vertex&) { return false; });
  EXPECT_TRUE(BRepCheck_Analyzer(face).IsValid());
}

// A wide tolerance alone is no melting: the edges must also end beside the corner, and the earlier
// shape must not have had the same there.
TEST(TightCorners, AreMeltedWhereTheirEdgesEndBesideThem) {
  // Two boxes built apart share no vertices, so widening a corner of one leaves the other as it
  // is.
  const TopoDS_Shape before = BRepPrimAPI_MakeBox(10, 20, 30).Shape(), box = BRepPrimAPI_MakeBox(10, 20, 30).Shape();
  const auto widen = [](const TopoDS_Shape& iBox, double iAside) {
    const TopoDS_Vertex corner = TopoDS::Vertex(TopExp_Explorer(iBox, TopAbs_VERTEX).Current());
    BRep_Builder().UpdateVertex(corner, BRep_Tool::Pnt(corner).Translated({0, iAside, 0}), 0.1);
  };
  widen(box, 0);
  EXPECT_FALSE(HasMeltedCorners(box, {before}));
  widen(box, 0.005);
  EXPECT_TRUE(HasMeltedCorners(box, {before}));
  widen(before, 0.005);  // a rough one may stay so
  EXPECT_FALSE(HasMeltedCorners(box, {before}));
  gp_Trsf aside;
  aside.SetTranslation({5, 0, 0});
  // The moved box has its corner 5 away from the one in the earlier shape, so the roughness there
  // no longer excuses it.
  const TopoDS_Shape farOff = box.Moved(aside);
  const auto cornerOf = [](const TopoDS_Shape& iBox) { return TopExp_Explorer(iBox, TopAbs_VERTEX).Current(); };
  EXPECT_TRUE(HasMeltedCorners(farOff, {before}));
  TopTools_DataMapOfShapeListOfShape moved;
  // The map leads from the earlier corner to what became of it, and with it the excuse holds
  // again.
  moved.Bound(cornerOf(before), {})->Append(cornerOf(farOff));
  EXPECT_FALSE(HasMeltedCorners(farOff, {before}, moved));
}

// The corner is moved by 0.05, and the edges there have to grow at least that wide to reach it,
// except for the one passed as known.
TEST(TightCorners, AreReachedByEdgesThatEndBesideThem) {
  constexpr double aside = 0.05;
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(10, 20, 30).Shape();
  TopTools_IndexedDataMapOfShapeListOfShape edges;
  TopExp::MapShapesAndAncestors(box, TopAbs_VERTEX, TopAbs_EDGE, edges);
  const TopoDS_Vertex& corner = TopoDS::Vertex(edges.FindKey(1));
  BRep_Builder().UpdateVertex(corner, BRep_Tool::Pnt(corner).Translated({0, 0, aside}), 2 * aside);
  const TopoDS_Shape known = edges(1).First();
  WidenToCorners(box, known);
  // The list may name an edge twice, once for a face on either side, which does no harm here.
  for (const TopoDS_Shape& edge : edges(1)) EXPECT_EQ(BRep_Tool::Tolerance(TopoDS::Edge(edge)) >= aside, !edge.IsSame(known));
  EXPECT_TRUE(BRepCheck_Analyzer(box).IsValid());
}

// A solid that shares the corner may have another edge there, which ends elsewhere within the tolerance.
TEST(TightCorners, ComeBackAsTheyWere) {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(10, 20, 30).Shape();
  TopTools_IndexedMapOfShape corners;
  TopExp::MapShapes(box, TopAbs_VERTEX, corners);
  const TopoDS_Vertex& wide = TopoDS::Vertex(corners(1));
  const gp_Pnt place = BRep_Tool::Pnt(wide).Translated({0, 0.05, 0.02});
  BRep_Builder().UpdateVertex(wide, place, 0.1);
  {
    // The block matters: the guard notes the corners when it is made and puts them back when it is
    // destroyed, so the state between can only be seen inside.
    const KeptCorners kept(box);
    TightenCorners(box, [](const TopoDS_Vertex&) { return false; });
    EXPECT_LE(BRep_Tool::Tolerance(wide), 1e-6);
  }
  EXPECT_EQ(BRep_Tool::Pnt(wide).Distance(place), 0);
  EXPECT_EQ(BRep_Tool::Tolerance(wide), 0.1);
}

// What has been tried in vain may have widened corners, too; what has come of it needs them so.
TEST(TightCorners, GetNarrowAgainUnlessTheyAreLeft) {
  for (const bool areLeft : {false, true}) {
    const TopoDS_Shape box = BRepPrimAPI_MakeBox(10, 20, 30).Shape();
    TopTools_IndexedMapOfShape corners;
    TopExp::MapShapes(box, TopAbs_VERTEX, corners);
    const TopoDS_Vertex& corner = TopoDS::Vertex(corners(1));
    const double before = BRep_Tool::Tolerance(corner);
    {
      // The corner is still narrow when the guard is made, hence the wish to keep all of them.
      KeptCorners kept(box, KeptCorners::Which::All);
      BRep_Builder().UpdateVertex(corner, 0.1);
      // After this call the guard restores nothing, and the corner stays at 0.1.
      if (areLeft) kept.Leave();
    }
    EXPECT_EQ(BRep_Tool::Tolerance(corner), areLeft ? 0.1 : before);
  }
}
