/*
 * Builds small faces whose borders are sound or faulty by a known margin and compares what
 * HasPlainBorders says of them with the expected answer, often with that of BRepCheck_Analyzer,
 * too. A yes has to be certain, while a no may also mean that the question was left open, so some
 * tests check only that no face is called sound that the engine refuses. Through and SquareAt
 * supply outlines and FaceWithin puts them on a plane as they are. The last test follows
 * KnownFaces instead, over a list of faces whose geometry is changed in place between the calls.
 */
#include "judge/PlainBorders.h"

#include <gtest/gtest.h>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Precision.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <array>
#include <cmath>
#include <gp_Circ.hxx>
#include <gp_Pln.hxx>
#include <numbers>
#include <vector>

#include "judge/KnownFaces.h"

namespace {

using Corners = std::vector<gp_XY>;

// The corners go round once, without the first one at the end, as Close adds the edge back to it.
TopoDS_Wire Through(const Corners& iCorners) {
  BRepBuilderAPI_MakePolygon border;
  for (const gp_XY& corner : iCorners) border.Add(gp_Pnt(corner.X(), corner.Y(), 0));
  border.Close();
  return border.Wire();
}

Corners SquareAt(double iX, double iSize, bool iIsClockwise) {
  const double low = 5 - iSize / 2, high = 5 + iSize / 2;
  Corners square{{iX, low}, {iX + iSize, low}, {iX + iSize, high}, {iX, high}};
  // Swapping the second and the last corner keeps the start but reverses the way round, which a
  // hole needs.
  if (iIsClockwise) std::swap(square[1], square[3]);
  return square;
}

TopoDS_Face FaceWithin(const TopoDS_Wire& iOuter, const TopoDS_Wire& iHole = {}) {
  // With false the builder leaves the outline's direction alone. Otherwise it would turn a
  // clockwise one round, and the case of a face that is all but its square would become a plain
  // square.
  BRepBuilderAPI_MakeFace face(gp_Pln(), iOuter, false);
  if (!iHole.IsNull()) face.Add(iHole);
  return face.Face();
}

}  // namespace

TEST(PlainBorders, TellFacesThatAreSoundForCertain) {
  const Corners outer = SquareAt(0, 10, false);
  const gp_Circ circle(gp_Ax2(gp_Pnt(5, 5, 0), -gp::DZ()), 2);
  const gp_Pnt left(3, 5, 0), right(7, 5, 0);
  const TopoDS_Wire bore = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(circle, left, right).Edge(),
                                                   BRepBuilderAPI_MakeEdge(circle, right, left).Edge())
                               .Wire();
  // The faulty outlines miss by a lot: the diagonal is crossed near x = 4.7, the way back covers x
  // = 10 from 10 down to 0.1, and the square from 8 to 12 straddles the border at 10. The island
  // is refused for its direction alone, since the same square clockwise is a sound hole.
  const struct {
    const char* What;
    TopoDS_Face Face;
    bool IsSound;
  } cases[] = {
      {"a square", FaceWithin(Through(outer)), true},
      {"with a square hole", FaceWithin(Through(outer), Through(SquareAt(3, 4, true))), true},
      {"with a bore", FaceWithin(Through(outer), bore), true},
      {"all but what it encloses", FaceWithin(Through(SquareAt(0, 10, true))), false},
      {"a border that crosses itself", FaceWithin(Through({{0, 0}, {10, 10}, {10, 0}, {0, 9}})), false},
      {"a border that runs back along itself", FaceWithin(Through({{0, 0}, {10, 0}, {10, 10}, {10, 0.1}, {0, 10}})), false},
      {"a hole through the border", FaceWithin(Through(outer), Through(SquareAt(8, 4, true))), false},
      {"a hole beside the face", FaceWithin(Through(outer), Through(SquareAt(12, 4, true))), false},
      {"an island in the face", FaceWithin(Through(outer), Through(SquareAt(3, 4, false))), false},
  };
  for (const auto& [what, face, isSound] : cases) EXPECT_EQ(HasPlainBorders(face), isSound) << what;

  const TopoDS_Shape half = BRepPrimAPI_MakeCylinder(5, 10, std::numbers::pi).Shape();
  for (TopExp_Explorer face(half, TopAbs_FACE); face.More(); face.Next())
    EXPECT_TRUE(HasPlainBorders(TopoDS::Face(face.Current())));
}

// As where a strip's end touches a border. A tip whose sides cross beyond it isn't sound.
TEST(PlainBorders, MayTouchInATip) {
  const gp_Circ circle(gp_Ax2(gp_Pnt(0, 10, 0), gp::DZ()), 10);
  const gp_Pnt tip(0, 0, 0), top(10, 10, 0);
  // The arc is tangent to y = 0 at the tip. With a height of 0 the straight side only touches it
  // there; with 0.5 it rises by 0.05 per unit and meets the arc again near x = 1, where x * x / 20
  // = 0.05 x.
  for (const double height : {0., 0.5}) {
    const gp_Pnt corner(10, height, 0);
    const TopoDS_Face face = FaceWithin(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(tip, corner).Edge(),
                                                                BRepBuilderAPI_MakeEdge(corner, top).Edge(),
                                                                BRepBuilderAPI_MakeEdge(circle, tip, top).Edge())
                                            .Wire());
    EXPECT_EQ(HasPlainBorders(face), height == 0);
    EXPECT_EQ(BRepCheck_Analyzer(face).IsValid(), height == 0);
  }
}

// They leave it side by side. One that dips under the other one before it rises crosses it there.
TEST(PlainBorders, SeeSidesOfATipThatCrossFartherOn) {
  const gp_Pnt tip(0, 0, 0), corner(10, 0, 0), top(10, 10, 0);
  // The first two poles lie on the straight side, so the curve leaves along it and the third pole
  // decides on which side. With -0.1 the curve comes back up through y = 0 near x = 0.5, with -0.5
  // near x = 2.
  for (const double height : {0.5, -0.1, -0.5}) {
    TColgp_Array1OfPnt poles(1, 5);
    poles(1) = tip, poles(2) = {2, 0, 0}, poles(3) = {5, height, 0}, poles(4) = {8, 2, 0}, poles(5) = top;
    const TopoDS_Face face = FaceWithin(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(tip, corner).Edge(),
                                                                BRepBuilderAPI_MakeEdge(corner, top).Edge(),
                                                                BRepBuilderAPI_MakeEdge(new Geom_BezierCurve(poles)).Edge())
                                            .Wire());
    EXPECT_EQ(HasPlainBorders(face), height > 0) << height;
    EXPECT_EQ(BRepCheck_Analyzer(face).IsValid(), height > 0) << height;
  }
}

// What the engine finds at a narrow tip may depend on the edge that comes first there.
TEST(PlainBorders, AreSoundFromWhicheverEdge) {
  // Each way out starts steeper than the way back, as with 0.4 / 9 against 0.1 / 3, but ends
  // lower. So the sides cross farther on, in the first case about 0.3 from the tip.
  const struct {
    gp_Pnt Way, WayBack;
    double Width, Gap;
  } tips[] = {
      {{9, 0.4, 0}, {3, 0.1, 0}, 1.5, 1e-5}, {{8, 0.3, 0}, {3, 0.1, 0}, 0.9, 1e-3}, {{3, 0.4, 0}, {4, 0.5, 0}, 1.9, 1e-2}};
  for (const auto& [way, wayBack, width, gap] : tips) {
    const BRep_Builder make;
    const TopoDS_Vertex tip = BRepBuilderAPI_MakeVertex(gp_Pnt(0, 0, 0)), corner = BRepBuilderAPI_MakeVertex(gp_Pnt(10, 0, 0)),
                        top = BRepBuilderAPI_MakeVertex(gp_Pnt(10, width, 0));
    make.UpdateVertex(tip, gap);
    const auto bend = [](const TopoDS_Vertex& iFrom, const gp_Pnt& iOver, const TopoDS_Vertex& iTo) {
      TColgp_Array1OfPnt poles(1, 3);
      poles(1) = BRep_Tool::Pnt(iFrom), poles(2) = iOver, poles(3) = BRep_Tool::Pnt(iTo);
      return BRepBuilderAPI_MakeEdge(new Geom_BezierCurve(poles), iFrom, iTo).Edge();
    };
    // Neighbours have to share their vertices, since the wire is put together by hand and nothing
    // joins corners that merely coincide.
    const TopoDS_Edge edges[] = {bend(tip, way, corner), BRepBuilderAPI_MakeEdge(corner, top), bend(top, wayBack, tip)};
    for (int first = 0; first < 3; ++first) {
      TopoDS_Wire border;
      make.MakeWire(border);
      for (int k = 0; k < 3; ++k) make.Add(border, edges[(first + k) % 3]);
      border.Closed(true);
      const TopoDS_Face face = FaceWithin(border);
      // Only a yes that the engine contradicts is a failure; a no is allowed from each edge.
      EXPECT_TRUE(!HasPlainBorders(face) || BRepCheck_Analyzer(face).IsValid()) << gap << " from " << first;
    }
  }
}

// If only by a trifle, which the engine doesn't let pass. It isn't asked: its check loses memory then.
TEST(PlainBorders, SeeEdgesThatEndBeyondTheirCurves) {
  TColgp_Array1OfPnt poles(1, 3);
  poles(1) = {0, 0, 0}, poles(2) = {5, -1, 0}, poles(3) = {10, 0, 0};
  const TopoDS_Edge bent = BRepBuilderAPI_MakeEdge(new Geom_BezierCurve(poles));
  const gp_Pnt top(5, 10, 0);
  const TopoDS_Face face = FaceWithin(
      BRepBuilderAPI_MakeWire(bent, BRepBuilderAPI_MakeEdge(poles(3), top).Edge(), BRepBuilderAPI_MakeEdge(top, poles(1)).Edge())
          .Wire());
  for (const double beyond : {0., 1e-8}) {
    // The curve's own range is 0 to 1. The face shares this edge, so the new range reaches it
    // although it was built before.
    BRep_Builder().Range(bent, 0, 1 + beyond);
    EXPECT_EQ(HasPlainBorders(face), beyond == 0);
  }
}

// One that turns back before its corner, if only just, crosses the next one there, beside the corner.
TEST(PlainBorders, SeeEndsThatTurnBack) {
  const gp_Pnt corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}};
  // far is how far from the corner the last piece begins, beyond how far its start lies below the
  // first side; with a negative one it lies above, where nothing crosses.
  for (const auto [far, beyond] : {std::array{1e-3, -5e-4}, {1e-3, 2e-4}, {0.1, -0.05}, {0.1, 0.02}}) {
    TColgp_Array1OfPnt poles(0, 3);
    TColStd_Array1OfReal knots(0, 3);
    TColStd_Array1OfInteger multiplicities(0, 3);
    multiplicities.Init(1);
    multiplicities(0) = multiplicities(3) = 2;
    // The inner knot moves towards the end so that the curve's speed hardly changes: the last
    // piece is about far long and takes far / 5, a speed of 5 against about 4.2 on the piece
    // before.
    for (int k = 0; k <= 3; ++k) knots(k) = k == 2 ? 3 - far / 5 : k;
    poles(0) = corners[2];
    poles(1) = gp_Pnt(6, 6, 0);
    poles(2) = gp_Pnt(far, -beyond, 0);
    poles(3) = corners[0];
    const Handle(Geom_Curve) back = new Geom_BSplineCurve(poles, knots, multiplicities, 1);
    const TopoDS_Face face = FaceWithin(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(corners[0], corners[1]).Edge(),
                                                                BRepBuilderAPI_MakeEdge(corners[1], corners[2]).Edge(),
                                                                BRepBuilderAPI_MakeEdge(back, corners[2], corners[0]).Edge())
                                            .Wire());
    EXPECT_EQ(HasPlainBorders(face), beyond < 0);
    EXPECT_EQ(BRepCheck_Analyzer(face).IsValid(), beyond < 0);
  }
}

// Two that end beside each other may cross farther from their corner than its tolerance reaches, the more so in a tip.
TEST(PlainBorders, SeeSidesThatCrossBesideATip) {
  // The ends stay within the tolerance of their corners, so the gap itself is allowed. The shifted
  // side rises by 0.2 per unit, so a shift of 0.0009 down makes it cross y = 0 at x = 0.0045, more
  // than four tolerances from the corner. Shifted up it would do so at -0.0045, beyond its end.
  constexpr double tolerance = 1e-3, beside = 0.9 * tolerance;
  for (const double shift : {-beside, beside}) {
    const BRep_Builder make;
    std::array<TopoDS_Vertex, 3> corners;
    const std::array places{gp_Pnt(0, 0, 0), gp_Pnt(10, 0, 0), gp_Pnt(10, 2, 0)};
    for (const int k : {0, 1, 2}) make.MakeVertex(corners[k], places[k], tolerance);
    TopoDS_Wire border;
    make.MakeWire(border);
    for (const int k : {0, 1, 2}) {
      const int next = (k + 1) % 3;
      const gp_Vec aside = k == 2 ? gp_Vec(0, shift, 0) : gp_Vec();
      TColgp_Array1OfPnt ends(0, 1);  // the engine doesn't ask lines whether they cross
      ends(0) = places[k].Translated(aside);
      ends(1) = places[next].Translated(aside);
      TopoDS_Edge edge;
      make.MakeEdge(edge, new Geom_BezierCurve(ends), Precision::Confusion());
      // The forward vertex is the start of an edge and the reversed one its end. Both lie at the
      // places without the shift, so only the tolerance joins them to the curve.
      make.Add(edge, corners[k].Oriented(TopAbs_FORWARD));
      make.Add(edge, corners[next].Oriented(TopAbs_REVERSED));
      make.Range(edge, 0, 1);
      make.Add(border, edge);
    }
    border.Closed(true);
    const TopoDS_Face face = FaceWithin(border);
    EXPECT_EQ(HasPlainBorders(face), shift > 0);
    EXPECT_EQ(BRepCheck_Analyzer(face).IsValid(), shift > 0);
  }
}

TEST(PlainBorders, TellFacesOnOtherSurfaces) {
  const Handle(Geom_Surface) ball = new Geom_SphericalSurface(gp_Ax3(), 5), ring = new Geom_ToroidalSurface(gp_Ax3(), 5, 1);
  for (const Handle(Geom_Surface) & surface : {ball, ring})
    EXPECT_TRUE(HasPlainBorders(BRepBuilderAPI_MakeFace(surface, 0, 1, 0.2, 1, 1e-7)));
  // At v = pi / 2 the upper border of the patch shrinks to the ball's pole.
  const double pole = std::numbers::pi / 2;
  EXPECT_FALSE(HasPlainBorders(BRepBuilderAPI_MakeFace(ball, 0, 1, 0.2, pole, 1e-7)));  // for certain
}

// The engine refuses an edge whose curve on the face strays from the one in space, if only between even steps.
TEST(PlainBorders, SeeCurvesThatStrayBetweenSteps) {
  // With 64 pieces a check at 32 even steps would meet only the even poles, which stay on the line
  // while the odd ones stray.
  constexpr int pieces = 64;
  TopExp_Explorer wall(BRepPrimAPI_MakeCylinder(5, 10, std::numbers::pi).Shape(), TopAbs_FACE);
  const TopoDS_Face face = TopoDS::Face(wall.Current());
  ASSERT_EQ(BRepAdaptor_Surface(face).GetType(), GeomAbs_Cylinder);
  for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
    double first = 0, last = 0;
    const Handle(Geom2d_Curve) line = BRep_Tool::CurveOnSurface(edge, face, first, last);
    const auto makeImage = [&](double iBeside, int iPlace = 0) {  // at every other one, or at that alone
      TColgp_Array1OfPnt2d poles(0, pieces);
      TColStd_Array1OfReal knots(0, pieces);
      TColStd_Array1OfInteger multiplicities(0, pieces);
      multiplicities.Init(1);
      multiplicities(0) = multiplicities(pieces) = 2;
      for (int k = 0; k <= pieces; ++k) {
        // The image has its knots at the line's own parameters, so that with a shift of 0 it's the
        // same curve with the same speed and only the shift can make it stray.
        knots(k) = std::lerp(first, last, double(k) / pieces);
        poles(k) = line->Value(knots(k)).Translated((iPlace == 0 ? k % 2 : k == iPlace) * gp_Vec2d(iBeside, iBeside));
      }
      return Handle(Geom2d_Curve)(new Geom2d_BSplineCurve(poles, knots, multiplicities, 1));
    };
    const auto isSound = [&](const Handle(Geom2d_Curve) & iImage) {
      BRep_Builder().UpdateEdge(edge, iImage, face, 1e-7);
      return HasPlainBorders(face);
    };
    EXPECT_TRUE(isSound(makeImage(0)));
    EXPECT_FALSE(isSound(makeImage(1e-5)));
    EXPECT_FALSE(BRepCheck_Analyzer(face).IsValid());
    for (int place = 1; place < pieces; ++place) {
      // On a radius of 5 this moves the point by 1.35e-7 round the wall and 2.7e-8 along it, about
      // 1.4e-7 in all, barely more than 1e-7. The engine may miss that, too, so again only a wrong
      // yes counts.
      const bool seemsSound = isSound(makeImage(2.7e-8, place));
      EXPECT_TRUE(!seemsSound || BRepCheck_Analyzer(face).IsValid()) << "at " << place;
    }
    // The next edge is tried on a sound face only if the old curve is put back.
    EXPECT_TRUE(isSound(line));
  }
}

// Where surfaces all but touch the edge between them may go round in a small loop.
TEST(PlainBorders, SeeLoopsOfRoughEdges) {
  constexpr int pieces = 200, middle = pieces / 2;
  // The poles before and after these are at x = 5 and 5.3. The piece from 5.05, 0.01 down to 5.05,
  // -0.01 crosses the first one, from 5 to 5.1, at 5.05, so the edge crosses itself.
  const Corners loop{{5.1, 0}, {5.1, 0.01}, {5.05, 0.01}, {5.05, -0.01}, {5.12, -0.01}};
  for (const bool hasLoop : {false, true}) {
    TColgp_Array1OfPnt poles(0, pieces);
    TColStd_Array1OfReal knots(0, pieces);
    TColStd_Array1OfInteger multiplicities(0, pieces);
    multiplicities.Init(1);
    multiplicities(0) = multiplicities(pieces) = 2;
    for (int k = 0; k <= pieces; ++k) {
      knots(k) = k;
      poles(k) = gp_Pnt(10. * k / pieces, 0, 0);
    }
    for (int k = 0; hasLoop && k < std::ssize(loop); ++k) poles(middle + 1 + k) = gp_Pnt(loop[k].X(), loop[k].Y(), 0);
    const TopoDS_Edge rough = BRepBuilderAPI_MakeEdge(new Geom_BSplineCurve(poles, knots, multiplicities, 1)).Edge();
    BRep_Builder().UpdateEdge(rough, 1e-3);
    const TopoDS_Wire others = BRepBuilderAPI_MakePolygon(poles(pieces), gp_Pnt(10, 10, 0), gp_Pnt(0, 10, 0), poles(0)).Wire();
    const TopoDS_Face face = FaceWithin(BRepBuilderAPI_MakeWire(others, rough).Wire());
    EXPECT_EQ(HasPlainBorders(face), !hasLoop);
    EXPECT_EQ(BRepCheck_Analyzer(face).IsValid(), !hasLoop);
  }
}

// In a corner, and borders that bend over the opposite ones in their places.
TEST(KnownFaces, ChangesAreSeenOnFacesThatWereValid) {
  std::vector<TopoDS_Shape> faces;
  for (TopExp_Explorer face(BRepPrimAPI_MakeBox(1, 1, 1).Solid(), TopAbs_FACE); face.More(); face.Next())
    faces.push_back(face.Current());
  const gp_Pnt corners[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  TColgp_Array1OfPnt poles(1, 3);
  // At its middle the curve is half as high as its pole: 0.1 here, and 1.5 once the pole is at 3,
  // which is beyond the opposite side at 1.
  poles(1) = corners[0], poles(2) = {0.5, 0.2, 0}, poles(3) = corners[1];
  const Handle(Geom_BezierCurve) bent = new Geom_BezierCurve(poles);
  const Handle(Geom_BSplineCurve) spline = GeomConvert::CurveToBSplineCurve(bent);
  for (const Handle(Geom_Curve) & curve : {Handle(Geom_Curve)(bent), Handle(Geom_Curve)(spline)}) {
    BRepBuilderAPI_MakeWire border(BRepBuilderAPI_MakeEdge(curve).Edge());
    for (int k = 1; k < 4; ++k) border.Add(BRepBuilderAPI_MakeEdge(corners[k], corners[(k + 1) % 4]).Edge());
    faces.push_back(BRepBuilderAPI_MakeFace(gp_Pln(), border.Wire()).Face());
  }
  KnownFaces known;
  const auto expectInvalid = [&](std::size_t iCount) {
    // The second call meets unchanged faces and has to repeat the answer.
    for (int time = 0; time < 2; ++time) EXPECT_EQ(known.FindInvalidFaces(faces).size(), iCount);
  };
  expectInvalid(0);
  const TopoDS_Vertex corner = TopoDS::Vertex(TopExp_Explorer(faces[0], TopAbs_VERTEX).Current());
  // Faces share their vertices, and three of the box's faces meet in a corner. The narrow
  // tolerance doesn't cover the move by 0.1 each way, so all three become invalid.
  BRep_Builder().UpdateVertex(corner, BRep_Tool::Pnt(corner).Translated(gp_Vec(0.1, 0.1, 0.1)), 1e-7);
  expectInvalid(3);
  // Changes the curve behind the face, whose shape objects stay the same; this has to be noticed
  // nevertheless.
  bent->SetPole(2, {0.5, 3, 0});
  expectInvalid(4);
  spline->SetPole(2, {0.5, 3, 0});
  expectInvalid(5);
}
