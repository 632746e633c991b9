/*
 * Checks the way of engine shapes into the cell graph of a factory and back. A test builds or
 * reads a shape, hands it to ZorCreateBodyFromShape, and compares the cells, or what
 * ZorGetShapeOfBody returns, with figures worked out by hand or measured before. ForgetShapes lets
 * some tests go the way back twice, first with what the body still holds and then from its cells
 * alone. Closed faces are divided on the way in, so that a body can have more faces, edges and
 * vertices than the shape it came from.
 */
#include <gtest/gtest.h>

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepGProp.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeHalfSpace.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GProp_GProps.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <ShapeFix_Shape.hxx>
#include <ShapeFix_ShapeTolerance.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <gp.hxx>
#include <gp_Circ.hxx>
#include <gp_Lin.hxx>
#include <gp_Pln.hxx>
#include <set>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorEngineBridge.h"
#include "support/Models.h"
#include "support/Solids.h"
#include "system/ZorError.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

namespace {

// Stands in the order of falling dimension, from 3 to 0, in which the tests write their expected
// figures. The defaulted comparison lets one EXPECT_EQ check the four together.
struct Counts {
  int Volumes, Faces, Edges, Vertices;
  friend bool operator==(const Counts&, const Counts&) = default;
};
Counts CountCells(const ZorBody* iBody) {
  return {iBody->GetCells(3).Size(), iBody->GetCells(2).Size(), iBody->GetCells(1).Size(), iBody->GetCells(0).Size()};
}

// Edges of the engine that are points; a loop of ours goes on without them.
int CountPoles(const TopoDS_Shape& iShape) {
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(iShape, TopAbs_EDGE, edges);
  int poles = 0;
  for (int i = 1; i <= edges.Size(); i++) poles += BRep_Tool::Degenerated(TopoDS::Edge(edges(i)));
  return poles;
}

// Over which a face goes on smoothly into the next: fillets and drafts rely on the mark.
int CountSmoothEdges(const TopoDS_Shape& iShape) {
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, faces);
  int smooth = 0;
  for (int i = 1; i <= faces.Size(); i++)
    smooth += faces(i).Size() == 2 && BRep_Tool::Continuity(TopoDS::Edge(faces.FindKey(i)), TopoDS::Face(faces(i).First()),
                                                            TopoDS::Face(faces(i).Last())) > GeomAbs_C0;
  return smooth;
}

// Drops every engine shape, so that the next one comes from the cell graph alone.
void ForgetShapes(const ZorBody* iBody) {
  for (ZorCell* cell : iBody->GetCells()) cell->Touch();
}

// What holds of the cells of every solid that is in a factory.
void ExpectProperCells(const ZorBody* iBody) {
  const ZorBodyTable& table = iBody->GetTable();
  for (int i = 0; i < static_cast<int>(table.Edges().size()); i++) {
    const ZorEdge* const edge = table.Edges()[static_cast<std::size_t>(i)];
    EXPECT_NE(edge->GetStartVertex(), edge->GetEndVertex());
    const auto uses = table.FacesOf(i);
    // An ASSERT and not an EXPECT, because the next line reads both entries.
    ASSERT_EQ(uses.size(), 2u);
    EXPECT_NE(uses[0].Face, uses[1].Face) << "a seam";
  }
  for (const ZorFace* face : table.Faces())
    for (ZorDomain* loop : face->GetOwnDomains()) {
      const auto entries = loop->GetEntries();
      for (std::size_t i = 0; i < entries.size(); i++) {
        // The last edge is followed by the first one, so that the loop has to close as well.
        const auto& next = entries[(i + 1) % entries.size()];
        const auto *edge = static_cast<ZorEdge*>(entries[i].Cell.Get()), *nextEdge = static_cast<ZorEdge*>(next.Cell.Get());
        // With orientation 1 an edge is run through from its start to its end vertex, otherwise
        // the other way. The vertex where it is left has to be the very one where the next is
        // entered, not just one at the same place.
        EXPECT_EQ(entries[i].Orientation == 1 ? edge->GetEndVertex() : edge->GetStartVertex(),
                  next.Orientation == 1 ? nextEdge->GetStartVertex() : nextEdge->GetEndVertex());
      }
    }
}

// Oriented normals point into the matter, and a face lies left of its loops.
void ExpectInwardNormals(const ZorBody* iBody) {
  BRepClass3d_SolidClassifier classifier(ZorGetShapeOfBody(iBody));
  constexpr double step = 1e-3;
  const auto isInside = [&](const ZorMathPoint& iPoint) {
    classifier.Perform(gp_Pnt(iPoint.X, iPoint.Y, iPoint.Z), 1e-7);
    return classifier.State() == TopAbs_IN;
  };
  for (ZorDomain* shell : iBody->GetDomains(2, 2))
    for (const auto& entry : shell->GetEntries()) {
      const auto* face = static_cast<ZorFace*>(entry.Cell.Get());
      const ZorSurParam inside = face->GetInsideParam();
      ZorMathDirection normal;
      ASSERT_TRUE(face->GetNormal(inside, normal));
      // The shell may use a face the other way round; its orientation as a factor then turns the
      // normal.
      const ZorMathVector inward = normal * static_cast<double>(entry.Orientation);
      EXPECT_TRUE(isInside(face->GetSurface()->EvalPoint(inside) + inward * step));
      EXPECT_FALSE(isInside(face->GetSurface()->EvalPoint(inside) - inward * step));
    }
}

// As readers do: on its surface through a few places.
void DrawRoughly(const TopoDS_Edge& ioEdge, const TopoDS_Face& iFace, int iPlaces, double iTolerance) {
  double from = 0, to = 0;
  const Handle(Geom2d_Curve) exact = BRep_Tool::CurveOnSurface(ioEdge, iFace, from, to);
  TColgp_Array1OfPnt2d poles(1, iPlaces);
  TColStd_Array1OfReal knots(1, iPlaces);
  TColStd_Array1OfInteger multiplicities(1, iPlaces);
  multiplicities.Init(1);
  // A spline of degree 1 needs two knots more than it has poles. Doubling both end knots gives
  // these, and makes it start and end exactly in the first and last place.
  multiplicities(1) = multiplicities(iPlaces) = 2;
  for (int place = 1; place <= iPlaces; place++) {
    knots(place) = from + (to - from) * (place - 1) / (iPlaces - 1);
    poles(place) = exact->Value(knots(place));
  }
  BRep_Builder().UpdateEdge(ioEdge, new Geom2d_BSplineCurve(poles, knots, multiplicities, 1), iFace, iTolerance);
  // The corners must not be finer than the edge that ends in them, or the shape would be invalid
  // before it is imported.
  for (const TopoDS_Vertex& end : {TopExp::FirstVertex(ioEdge), TopExp::LastVertex(ioEdge)})
    BRep_Builder().UpdateVertex(end, iTolerance);
}

// Makes a cylinder whose wall comes in two halves from the start, without a seam. The arcs join at
// (iRadius, 0) and (-iRadius, 0), which gives two straight edges. So there are four faces, six
// edges and four vertices, and an import has nothing to divide.
TopoDS_Shape MakeCylinderOfHalves(double iRadius, double iHeight) {
  const gp_Circ circle(gp::XOY(), iRadius);
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(circle, 0, M_PI), BRepBuilderAPI_MakeEdge(circle, M_PI, 2 * M_PI));
  return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()), gp_Vec(0, 0, iHeight)).Shape();
}

// Returns the first edge with a curve of this type, turned forward so that its vertices and its
// range run the same way. The shape has to have such an edge, as nothing else ends the search.
TopoDS_Edge FindEdge(const TopoDS_Shape& iShape, GeomAbs_CurveType iType) {
  TopExp_Explorer edge(iShape, TopAbs_EDGE);
  while (BRepAdaptor_Curve(TopoDS::Edge(edge.Current())).GetType() != iType) edge.Next();
  return TopoDS::Edge(edge.Current().Oriented(TopAbs_FORWARD));
}

}  // namespace

TEST(ShapeImport, PartsKeepTheirFigures) {
  for (const PartModel& model : PartModels()) {
    SCOPED_TRACE(model.Name);
    const TopoDS_Shape part = ReadPart(model.Name);
    // Leaves the whole test as skipped at the first part that can't be read, so that it doesn't
    // fail where the files are absent.
    if (part.IsNull()) GTEST_SKIP() << "the machined parts are not there";
    const TestFactory factory = MakeFactory();
    const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), part);
    // The engine counts the tip of a cone or the pole of a ball as an edge. The body has none
    // there, so these are taken off the figure of the model.
    const Counts counts = {1, model.Faces, model.Edges - CountPoles(part), model.Vertices};
    EXPECT_EQ(CountCells(body), counts);
    ExpectProperCells(body);

    // The second round drops the engine's shapes first, so that the same figures must come out of
    // the cells. The order matters: once they are dropped, the first case can't be tested any
    // more.
    for (const bool fromCellsAlone : {false, true}) {
      SCOPED_TRACE(fromCellsAlone);
      if (fromCellsAlone) ForgetShapes(body);
      const TopoDS_Shape shape = ZorGetShapeOfBody(body);
      EXPECT_TRUE(IsValid(shape));
      EXPECT_NEAR(VolumeOf(shape), model.Volume, 1e-5 * model.Volume);
      EXPECT_NEAR(AreaOf(shape), model.Area, 1e-3 * model.Area);
      Bnd_Box box;
      // The two flags leave out triangles and tolerances. The box then fits the surfaces
      // themselves, and can be compared within 0.001.
      BRepBndLib::AddOptimal(shape, box, false, false);
      const gp_Pnt low = box.CornerMin(), high = box.CornerMax();
      for (int axis = 0; axis < 3; axis++) {
        EXPECT_NEAR(low.Coord(axis + 1), model.Low[axis], 1e-3);
        EXPECT_NEAR(high.Coord(axis + 1), model.High[axis], 1e-3);
      }
      // What comes out must go in again with the same cells: nothing may be divided a second time.
      EXPECT_EQ(CountCells(ZorCreateBodyFromShape(factory.get(), shape)), counts);
    }
  }
}

// Takes its figures from the shape itself, so that it also works for random solids. Volumes must
// agree within a hundred thousandth, areas within a hundredth. The cells are checked once, then
// the way back is gone with the engine's shapes and without them.
static void ExpectGoodRoundTrip(const TopoDS_Shape& iShape) {
  const double volume = VolumeOf(iShape), area = AreaOf(iShape);
  const TestFactory factory = MakeFactory();
  const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), iShape);
  ExpectProperCells(body);
  ExpectInwardNormals(body);
  // Counted on the body's shape and not on iShape, since the lines that divide closed faces are
  // smooth edges which the original lacks.
  const int smoothEdges = CountSmoothEdges(ZorGetShapeOfBody(body));
  for (const bool fromCellsAlone : {false, true}) {
    SCOPED_TRACE(fromCellsAlone ? "from cells alone" : "as it came");
    if (fromCellsAlone) ForgetShapes(body);
    const TopoDS_Shape shape = ZorGetShapeOfBody(body);
    EXPECT_TRUE(IsValid(shape));
    EXPECT_NEAR(VolumeOf(shape), volume, 1e-5 * volume);
    EXPECT_NEAR(AreaOf(shape), area, 1e-2 * area);
    EXPECT_EQ(CountSmoothEdges(shape), smoothEdges);
    EXPECT_EQ(CountCells(ZorCreateBodyFromShape(factory.get(), shape)), CountCells(body));
  }
}

TEST(ShapeImport, CutsClosedFaces) {
  for (const SolidModel& model : ClosedFaceModels()) {
    SCOPED_TRACE(model.Name);
    // Models whose volume is not positive give no figure to compare with; for them the round trip
    // alone counts.
    if (model.Volume > 0) {
      EXPECT_NEAR(VolumeOf(model.Shape), model.Volume, 1e-6 * model.Volume);
    }
    ExpectGoodRoundTrip(model.Shape);
  }
}

TEST(ShapeImport, CutsClosedFacesOfRandomSolids) {
  for (unsigned seed = 0; seed < 12; seed++) {
    SCOPED_TRACE(seed);
    ExpectGoodRoundTrip(MakeRandomSolid(seed));
  }
}

// Booleans leave edges inside faces where borders touched.
TEST(ShapeImport, TakesSolidsWithLinesInsideFaces) {
  for (const unsigned seed : {179, 332}) {
    SCOPED_TRACE(seed);
    const TopoDS_Shape solid = MakeRandomSolid(seed);
    const double volume = VolumeOf(solid);
    const TestFactory factory = MakeFactory();
    const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), solid);
    // The engine's shapes go at once here, so that the lines inside the faces have to be known
    // from the cells.
    ForgetShapes(body);
    const TopoDS_Shape shape = ZorGetShapeOfBody(body);
    EXPECT_TRUE(IsValid(shape));
    EXPECT_NEAR(VolumeOf(shape), volume, 1e-5 * volume);
  }
}

// The outline of such a face runs from its corner to the hole and back, round a sliver that is narrower than any tolerance, or
// none.
TEST(ShapeImport, ClosesSlits) {
  // The plate is 20 by 20 by 5, with a bore of radius 3 through its middle. Only its top face is
  // rebuilt below; the others go into the new shell as they are.
  const TopoDS_Shape plate = BRepAlgoAPI_Cut(MakeBox({-10, -10, 0}, {10, 10, 5}), BRepPrimAPI_MakeCylinder(3, 5).Shape());
  const double volume = VolumeOf(plate);
  const auto firstVertex = [](const TopoDS_Shape& iWire) {
    return TopExp::FirstVertex(TopoDS::Edge(TopExp_Explorer(iWire, TopAbs_EDGE).Current()));
  };
  for (const bool hasSliver : {false, true}) {
    SCOPED_TRACE(hasSliver);
    const BRep_Builder builder;
    TopoDS_Shell shell;
    builder.MakeShell(shell);
    for (TopExp_Explorer face(plate, TopAbs_FACE); face.More(); face.Next()) {
      TopExp_Explorer wire(face.Current(), TopAbs_WIRE);
      const TopoDS_Shape outside = wire.Current();
      wire.Next();
      // Passes over faces without a hole, and the bottom, whose outer wire lies at z = 0 instead
      // of 5.
      if (!wire.More() || BRep_Tool::Pnt(firstVertex(outside)).Z() < 4) {
        builder.Add(shell, face.Current());
        continue;
      }
      const TopoDS_Vertex corner = firstVertex(outside), rim = firstVertex(wire.Current());
      const gp_Pnt from = BRep_Tool::Pnt(corner), to = BRep_Tool::Pnt(rim);
      TColgp_Array1OfPnt poles(1, 3);
      poles(1) = from;
      // The middle pole lies 5e-8 beside the middle of the line. A curve of degree 2 goes half as
      // far, so the sliver is at most 2.5e-8 wide, which is less than the usual tolerance of 1e-7.
      poles(2) = from.XYZ() * 0.5 + to.XYZ() * 0.5 + gp_XYZ(0, 5e-8, 0);
      poles(3) = to;
      // Without a sliver the way back is the same edge, used in the other sense. With one it is a
      // second edge between the same two vertices.
      const TopoDS_Edge there = BRepBuilderAPI_MakeEdge(corner, rim),
                        back = hasSliver ? BRepBuilderAPI_MakeEdge(new Geom_BezierCurve(poles), corner, rim).Edge() : there;
      // Turned forward while its outline is put together. The orientation it has in the plate is
      // given to the new face at the end, so that it counts once.
      const TopoDS_Face old = TopoDS::Face(face.Current().Oriented(TopAbs_FORWARD));
      const auto addFace = [&](const std::vector<TopoDS_Shape>& iEdges) {
        TopoDS_Wire outline;
        builder.MakeWire(outline);
        for (const TopoDS_Shape& edge : iEdges) builder.Add(outline, edge);
        TopoDS_Face made;
        builder.MakeFace(made, BRep_Tool::Surface(old), BRep_Tool::Tolerance(old));
        builder.Add(made, outline);
        builder.Add(shell, made.Oriented(face.Current().Orientation()));
      };
      // One wire takes the slit in both senses and then the edges of both old wires. So the hole
      // is no longer a loop of its own but a part of the outline.
      std::vector<TopoDS_Shape> edges{there.Oriented(TopAbs_FORWARD), back.Oriented(TopAbs_REVERSED)};
      for (TopExp_Explorer edge(old, TopAbs_EDGE); edge.More(); edge.Next()) edges.push_back(edge.Current());
      addFace(edges);
      // The sliver gets a face too, with the slit's edges in the opposite senses. Without it the
      // shell would have a gap there.
      if (hasSliver) addFace({there.Oriented(TopAbs_REVERSED), back.Oriented(TopAbs_FORWARD)});
    }
    TopoDS_Solid solid;
    builder.MakeSolid(solid);
    builder.Add(solid, shell);
    const TestFactory factory = MakeFactory();
    const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), solid);
    // These are the counts of the plate without a slit. The box has 6 faces, 12 edges and 8
    // vertices; the bore adds two half walls, four arcs with two dividing lines, and four
    // vertices. Neither slit nor sliver may leave a cell behind.
    EXPECT_EQ(CountCells(body), (Counts{1, 8, 18, 12}));
    ExpectProperCells(body);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(body)));
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(body)), volume, 1e-6 * volume);
  }
}

// Round a drum such a slit may run over the seam. What it leads to lies in the next period then.
TEST(ShapeImport, ClosesSlitsThatRunOverASeam) {
  // The notch begins at y = 3, where the wall lies at x = 9.54, and runs out to nothing at y = 6,
  // where the wall itself has come to x = 8. It lies close beside the seam, which stands at y = 0.
  const TopoDS_Shape drum = BRepAlgoAPI_Cut(BRepPrimAPI_MakeCylinder(10, 20).Shape(), MakeBox({8, 3, 8}, {20, 6, 12}));
  const double volume = VolumeOf(drum);
  const BRep_Builder builder;
  TopoDS_Shell shell;
  builder.MakeShell(shell);
  for (TopExp_Explorer each(drum, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face old = TopoDS::Face(each.Current().Oriented(TopAbs_FORWARD));
    if (BRepAdaptor_Surface(old).GetType() != GeomAbs_Cylinder) {
      builder.Add(shell, each.Current());
      continue;
    }
    double from = 0, to = 0;
    TopoDS_Edge seam, first;  // of the hole
    TopoDS_Wire outline;
    builder.MakeWire(outline);
    for (TopExp_Explorer part(old, TopAbs_EDGE); part.More(); part.Next()) {
      const TopoDS_Edge edge = TopoDS::Edge(part.Current());
      builder.Add(outline, edge);
      if (BRep_Tool::IsClosed(edge, old)) seam = edge;
      // Leaves out the seam and the two closed circles, which bound the drum itself. What remains
      // are the edges round the notch.
      if (BRep_Tool::IsClosed(edge, old) || TopExp::FirstVertex(edge).IsSame(TopExp::LastVertex(edge))) continue;
      const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, old, from, to);
      // Moves the trace by a whole turn. It still denotes the same places in space, but its
      // parameters now lie in the next period, past the seam.
      builder.UpdateEdge(edge, Handle(Geom2d_Curve)::DownCast(curve->Translated(gp_Vec2d(2 * M_PI, 0))), old, 1e-7);
      // Each edge of the notch replaces the one before, so that this is the last of them after the
      // loop. Any one would do, as the slit only has to reach the notch somewhere.
      first = edge;
    }
    const gp_Pnt2d start(2 * M_PI, 0);
    // CurveOnSurface sets the start parameter before Value reads it. The trace has been moved
    // already, so the slit leads from the second side of the seam onwards to an angle above a full
    // turn.
    const gp_Vec2d way(start, BRep_Tool::CurveOnSurface(first, old, from, to)->Value(from));
    // Geom2d_Line makes its direction a unit vector, so that the parameter is the length in the
    // plane of the parameters and ends at the magnitude.
    const TopoDS_Edge slit = BRepBuilderAPI_MakeEdge(new Geom2d_Line(start, way), BRep_Tool::Surface(old),
                                                     TopExp::FirstVertex(seam), TopExp::FirstVertex(first), 0, way.Magnitude());
    // An edge that is made from a trace has no curve in space yet, and the solid needs one.
    BRepLib::BuildCurve3d(slit);
    // The outline goes along the slit to the notch and comes back on the same edge.
    for (const TopAbs_Orientation sense : {TopAbs_FORWARD, TopAbs_REVERSED}) builder.Add(outline, slit.Oriented(sense));
    TopoDS_Face made;
    builder.MakeFace(made, BRep_Tool::Surface(old), BRep_Tool::Tolerance(old));
    builder.Add(made, outline);
    builder.Add(shell, made.Oriented(each.Current().Orientation()));
  }
  TopoDS_Solid solid;
  builder.MakeSolid(solid);
  builder.Add(solid, shell);
  const TestFactory factory = MakeFactory();
  const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), solid);
  ExpectProperCells(body);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(body)));
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(body)), volume, 1e-6 * volume);
}

// A hole that touches the outline of its face in a point. Readers of files cut both there, twice, so that each has an edge
// without length. That isn't a slit: the hole stays a loop of its own, and comes back valid from a file.
TEST(ShapeImport, OutlinesThatTouchStayApart) {
  BRepBuilderAPI_MakePolygon profile;
  // The profile has a bevel that starts at z = 5 on the front. The bore has its axis at z = 3 and
  // a radius of 2, so its rim reaches just up to that edge and touches it at (10, 0, 5).
  for (const gp_Pnt& corner : {gp_Pnt(0, 0, 0), gp_Pnt(0, 0, 5), gp_Pnt(0, 1, 6), gp_Pnt(0, 20, 6), gp_Pnt(0, 20, 0)})
    profile.Add(corner);
  profile.Close();
  const TopoDS_Shape block = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(profile.Wire()).Face(), gp_Vec(30, 0, 0));
  const gp_Pnt touched(10, 0, 5);
  const TopoDS_Shape drilled =
      BRepAlgoAPI_Cut(block, BRepPrimAPI_MakeCylinder(gp_Ax2({10, -1, 3}, gp::DY(), gp::DZ()), 2, 30).Shape());
  const BRep_Builder builder;
  TopoDS_Vertex beside;
  // Lies 2e-8 from the place where they touch. Both vertices thus cover each other with their
  // tolerances, and the pieces between them have no length to speak of.
  builder.MakeVertex(beside, touched.Translated({2e-8, 0, 0}), 1e-7);
  BRepTools_ReShape cut;
  int count = 0;
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(drilled, TopAbs_EDGE, edges);
  for (int i = 1; i <= edges.Size(); i++) {
    const TopoDS_Edge edge = TopoDS::Edge(edges(i).Oriented(TopAbs_FORWARD));
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, from, to);
    const gp_Pnt middle = curve->Value((from + to) / 2);
    const bool isAtStart = curve->Value(from).Distance(touched) < 1e-6, isAtEnd = curve->Value(to).Distance(touched) < 1e-6;
    // Takes edges of the front face that end at the touching place and don't lie on its left: the
    // right part of the upper border, and the rim, whose middle is at its lowest point. The line
    // along the bore falls out because its middle lies deeper in the block.
    if (middle.Y() > 1e-6 || middle.X() < touched.X() - 1e-6 || (!isAtStart && !isAtEnd)) continue;
    // Turns the length of 2e-8 into a step of the parameter. On the rim the speed is the radius 2,
    // so the step is 1e-8; on the straight border the two are equal.
    const double speed = curve->DN(from, 1).Magnitude(), place = isAtStart ? from + 2e-8 / speed : to - 2e-8 / speed;
    TopoDS_Wire pieces;
    builder.MakeWire(pieces);
    for (const bool isSecond : {false, true}) {
      // The copy keeps the curves and the tolerance but has no vertices, so that each piece can
      // get its own pair and its own part of the range.
      TopoDS_Edge piece = TopoDS::Edge(edge.EmptyCopied());
      builder.Add(piece, isSecond ? beside : TopExp::FirstVertex(edge));
      builder.Add(piece, (isSecond ? TopExp::LastVertex(edge) : beside).Oriented(TopAbs_REVERSED));
      builder.Range(piece, isSecond ? place : from, isSecond ? to : place);
      builder.Add(pieces, piece);
    }
    cut.Replace(edge, pieces);
    count++;
  }
  // Makes sure that exactly one piece of the border and the rim were cut, as otherwise the case
  // wouldn't be the one that is meant.
  ASSERT_EQ(count, 2);
  const TestFactory factory = MakeFactory();
  const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), cut.Apply(drilled)));
  const std::string file = testing::TempDir() + "touching-outlines.stp";
  ASSERT_TRUE(WriteStepFile(shape, file));
  EXPECT_TRUE(IsValid(shape));
  EXPECT_TRUE(IsValid(ReadStepFile(file)));
  int holes = 0;
  // The children of a face are its wires, of which one is the outline. The bore goes through the
  // front and the back, which makes two holes.
  for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) holes += face.Current().NbChildren() - 1;
  EXPECT_EQ(holes, 2);
}

// Readers draw edges on their surfaces through a few places. Of a file that claims to be rough, two are enough for them; of
// others they look at these places alone, and tell the finest tolerance.
TEST(ShapeImport, RoughEdgesBecomePrecise) {
  // The cut rises and falls by 0.01 round the cylinder. Drawn through two places, its trace is a
  // level line at z = 9.99 that strays by up to 0.02, which the tolerance of 0.05 admits. Through
  // six places it strays by about 0.002, although the tolerance says 1e-7.
  const gp_Pln slightlyTilted({0, 0, 10}, gp_Dir(2e-3, 0, 1));
  const TopoDS_Shape above = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(slightlyTilted, -9, 9, -9, 9).Face(), gp_Vec(0, 0, 9));
  for (const auto& [places, tolerance] : {std::pair(2, 0.05), std::pair(6, 1e-7)}) {
    const TopoDS_Shape solid = BRepAlgoAPI_Cut(BRepPrimAPI_MakeCylinder(5, 15).Shape(), above);
    TopTools_IndexedDataMapOfShapeListOfShape faces;
    // Lists a face once even where an edge occurs in it twice, so that no trace is drawn roughly a
    // second time.
    TopExp::MapShapesAndUniqueAncestors(solid, TopAbs_EDGE, TopAbs_FACE, faces);
    int rough = 0;
    for (int i = 1; i <= faces.Size(); i++) {
      const TopoDS_Edge& edge = TopoDS::Edge(faces.FindKey(i));
      for (const TopoDS_Shape& shape : faces(i)) {
        const TopoDS_Face& face = TopoDS::Face(shape);
        if (BRepAdaptor_Curve(edge).GetType() != GeomAbs_Ellipse || BRepAdaptor_Surface(face).GetType() != GeomAbs_Cylinder)
          continue;
        DrawRoughly(edge, face, places, tolerance);
        rough++;
      }
    }
    ASSERT_EQ(rough, 1);
    const TestFactory factory = MakeFactory();
    const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), solid));
    EXPECT_TRUE(IsValid(shape)) << places;
    // The slanting plane takes away on one side what it leaves on the other, so the volume is that
    // of a cylinder with a height of 10.
    EXPECT_NEAR(VolumeOf(shape), M_PI * 25 * 10, 1e-4) << places;
    // The output has to be precise whatever the input claimed, also where that was 0.05.
    for (TopExp_Explorer edge(shape, TopAbs_EDGE); edge.More(); edge.Next())
      EXPECT_LT(BRep_Tool::Tolerance(TopoDS::Edge(edge.Current())), 1e-5) << places;
  }
}

// A bore that leaves a cone sideways ends in a sharp tip there. Quick integrals look at few places of an edge, and miss a good
// part of the face where they pass the tip in one step. No trace follows an edge that turns round there within hardly any of its
// parameters.
TEST(ShapeImport, TightBendsGetTheirShareOfRoughEdges) {
  const struct {
    TopoDS_Shape Cone;
    gp_Pnt Below;
    double Radius;
  } fluted[] = {{BRepPrimAPI_MakeCone(10, 9.93, 12).Shape(), gp_Pnt(8.77, 0.3, -1), 1.2},
                {BRepPrimAPI_MakeCone(7.4372, 6.619, 16.7).Shape(), gp_Pnt(2.988, 7.2143, -1), 1.0285}};
  for (const auto& [cone, below, radius] : fluted) {
    const TopoDS_Shape solid = BRepAlgoAPI_Cut(cone, BRepPrimAPI_MakeCylinder(gp_Ax2(below, gp::DZ()), radius, 20).Shape());
    TopTools_IndexedDataMapOfShapeListOfShape faces;
    TopExp::MapShapesAndUniqueAncestors(solid, TopAbs_EDGE, TopAbs_FACE, faces);
    for (int i = 1; i <= faces.Size(); i++)
      if (const TopoDS_Edge& edge = TopoDS::Edge(faces.FindKey(i)); BRepAdaptor_Curve(edge).GetType() == GeomAbs_BSplineCurve)
        for (const TopoDS_Shape& face : faces(i)) DrawRoughly(edge, TopoDS::Face(face), 200, 0.05);
    const TestFactory factory = MakeFactory();
    const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), solid));
    EXPECT_TRUE(IsValid(shape)) << radius;
    for (TopExp_Explorer edge(shape, TopAbs_EDGE); edge.More(); edge.Next())
      EXPECT_LT(BRep_Tool::Tolerance(TopoDS::Edge(edge.Current())), 1e-5) << radius;
    GProp_GProps quick;
    // The plain call looks at few places of each edge. It has to come near the careful figure,
    // which it does only if the edges have enough pieces near the tip.
    BRepGProp::VolumeProperties(shape, quick);
    EXPECT_NEAR(quick.Mass(), VolumeOf(shape), 1e-3) << radius;
  }
}

// What an edge that lies far off its faces has below it there no longer ends in its corners.
TEST(ShapeImport, EdgesFarOffTheirFacesKeepTheirTraces) {
  constexpr double radius = 5, away = 0.5, beside = 1.5, tolerance = 2;
  const TopoDS_Shape solid = MakeCylinderOfHalves(radius, 10);
  const TopoDS_Edge seam = FindEdge(solid, GeomAbs_Line);
  const gp_Lin old = BRepAdaptor_Curve(seam).Line();
  const double outwards = (radius + away) / radius;
  // The line moves from x = 5 to 5.5 on its side of the axis, and to y = 1.5. That is sqrt(0.25 +
  // 2.25) = 1.58 from where it was, within the tolerance of 2, so the solid is still valid
  // although the line is far off the wall.
  const gp_Pnt start(outwards * old.Location().X(), beside, old.Location().Z());
  BRep_Builder().UpdateEdge(seam, new Geom_Line(start, old.Direction()), tolerance);
  for (const TopoDS_Vertex& end : {TopExp::FirstVertex(seam), TopExp::LastVertex(seam)})
    BRep_Builder().UpdateVertex(end, tolerance);
  ASSERT_TRUE(IsValid(solid));
  const TestFactory factory = MakeFactory();
  const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), solid));
  EXPECT_TRUE(IsValid(shape));
  for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next())
    if (BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Cylinder) {
      // Each half keeps its area of pi * 5 * 10. Dropped onto the wall, the moved line would come
      // down some 15 degrees beside the old one, and one half would gain what the other loses.
      EXPECT_NEAR(AreaOf(face.Current()), M_PI * radius * 10, 1e-3);
    }
}

// Two halves of a cylinder, with a straight edge between them that is drawn as a free curve whose speed leaps, or that rushes
// through its middle: no trace follows it, and quick integrals miss a good part of both halves.
TEST(ShapeImport, StraightEdgesWithUnevenSpeedBecomePrecise) {
  constexpr double radius = 5, height = 10;
  // The first curve needs 0.63 of its range for the lowest tenth of the height and leaps over the
  // rest, so its speed changes from about 0.16 to 2.4 at one knot. The second has its poles
  // crowded at both ends and a gap from 0.1 to 0.9 between them.
  const struct {
    int Degree;
    std::vector<double> Places, Knots;  // of the height
  } curves[] = {{1, {0, 0.1, 1}, {0, 0.63, 1}},
                {3,
                 {0, 0.02, 0.04, 0.06, 0.08, 0.1, 0.9, 0.92, 0.94, 0.96, 0.98, 1},
                 {0, 0.11, 0.22, 0.33, 0.44, 0.56, 0.67, 0.78, 0.89, 1}}};
  for (const auto& [degree, places, ends] : curves) {
    const TopoDS_Shape solid = MakeCylinderOfHalves(radius, height);
    TopTools_IndexedDataMapOfShapeListOfShape faces;
    TopExp::MapShapesAndUniqueAncestors(solid, TopAbs_EDGE, TopAbs_FACE, faces);
    const TopoDS_Edge edge = FindEdge(solid, GeomAbs_Line);
    const int count = static_cast<int>(places.size()), pieces = static_cast<int>(ends.size());
    TColStd_Array1OfReal knots(1, pieces);
    TColStd_Array1OfInteger multiplicities(1, pieces);
    multiplicities.Init(1);
    // Repeating the end knots degree + 1 times makes the spline start and end in its outer poles.
    // The numbers have to fit: for the cubic 4 + 8 + 4 = 16 knots go with 12 poles.
    multiplicities(1) = multiplicities(pieces) = degree + 1;
    // Places and knots are scaled by the height, so that the spline has the same range as the line
    // it replaces.
    for (int i = 1; i <= pieces; i++) knots(i) = ends[i - 1] * height;
    double from = 0, to = 0;
    const Handle(Geom_Curve) line = BRep_Tool::Curve(edge, from, to);
    TColgp_Array1OfPnt points(1, count);
    for (int i = 1; i <= count; i++) points(i) = line->Value(places[i - 1] * height);
    BRep_Builder().UpdateEdge(edge, new Geom_BSplineCurve(points, knots, multiplicities, degree), 1e-7);
    // The map finds the edge although FindEdge has turned it forward, since its keys are compared
    // without their orientation.
    for (const TopoDS_Shape& shape : faces.FindFromKey(edge)) {
      const TopoDS_Face& face = TopoDS::Face(shape);
      const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(edge, face, from, to);
      TColgp_Array1OfPnt2d feet(1, count);
      for (int i = 1; i <= count; i++) feet(i) = trace->Value(places[i - 1] * height);
      // Gives the edge the same uneven course on the face as in space. DrawRoughly then reads this
      // trace and replaces it by seven straight pieces, so the order of the two calls matters.
      BRep_Builder().UpdateEdge(edge, new Geom2d_BSplineCurve(feet, knots, multiplicities, degree), face, 1e-7);
      DrawRoughly(edge, face, 8, 1e-7);
    }
    const TestFactory factory = MakeFactory();
    const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), solid));
    EXPECT_TRUE(IsValid(shape)) << degree;
    GProp_GProps quick;
    BRepGProp::VolumeProperties(shape, quick);
    EXPECT_NEAR(quick.Mass(), M_PI * radius * radius * height, 1e-3) << degree;
  }
}

// A round edge that is drawn as a smooth free curve lies a little off the cylinder beside it, as its file tells. No other curve
// through it would be better.
TEST(ShapeImport, SmoothEdgesOffTheirFacesStayAsTheyAre) {
  const TopoDS_Shape solid = MakeCylinderOfHalves(5, 10);
  const TopoDS_Edge edge = FindEdge(solid, GeomAbs_Circle);
  constexpr int places = 14;
  constexpr double tolerance = 1e-4;
  double from = 0, to = 0;
  const Handle(Geom_Curve) circle = BRep_Tool::Curve(edge, from, to);
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, places);
  const Handle(TColStd_HArray1OfReal) parameters = new TColStd_HArray1OfReal(1, places);
  for (int i = 1; i <= places; i++) {
    // The circle's own parameters are kept, so that the spline runs in step with the traces that
    // the edge still has on its faces.
    parameters->SetValue(i, from + (to - from) * (i - 1) / (places - 1));
    points->SetValue(i, circle->Value(parameters->Value(i)));
  }
  GeomAPI_Interpolate through(points, parameters, false, 1e-9);
  // Passes on the circle's tangents at both ends, and the last argument keeps them unscaled. The
  // spline then starts and ends just as the circle does, without a wiggle there.
  through.Load(circle->DN(from, 1), circle->DN(to, 1), false);
  through.Perform();
  BRep_Builder().UpdateEdge(edge, through.Curve(), tolerance);
  for (const TopoDS_Vertex& end : {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)})
    BRep_Builder().UpdateVertex(end, tolerance);
  const TestFactory factory = MakeFactory();
  const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), solid));
  EXPECT_TRUE(IsValid(shape));
  const BRepAdaptor_Curve curve(FindEdge(shape, GeomAbs_BSplineCurve));
  // The same number of poles tells that the curve was kept and not drawn anew through other
  // places.
  EXPECT_EQ(curve.NbPoles(), through.Curve()->NbPoles());
}

// An edge of the box in three pieces, of which the middle one has no length: it goes, also where its ends lie apart, as wide ones
// may, or are the same.
TEST(ShapeImport, PiecesWithoutLengthGo) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 10, 10});
  const BRep_Builder builder;
  const TopoDS_Edge edge = TopoDS::Edge(TopExp_Explorer(box, TopAbs_EDGE).Current().Oriented(TopAbs_FORWARD));
  double from = 0, to = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, from, to);
  // The middle piece is 1e-9 long, far below any tolerance, and lies 4 along the edge of 10.
  const double places[] = {from, 4, 4 + 1e-9, to};
  for (const double apart : {-1., 0., 4e-4}) {  // the first closes it
    TopoDS_Vertex ends[] = {TopExp::FirstVertex(edge), {}, {}, TopExp::LastVertex(edge)};
    const double aside = std::max(apart, 0.);
    // Moves the two inner vertices apart along the edge, one back and one forward. For 4e-4 they
    // lie 8e-4 from each other, and a tolerance of 4.041e-4 lets each still cover the end of its
    // piece. For the other cases they are in one place.
    for (const int k : {1, 2}) builder.MakeVertex(ends[k], curve->Value(places[k] + (k - 1.5) * 2 * aside), 1e-7 + 1.01 * aside);
    // Here the middle piece starts and ends in the same vertex, and so is a closed edge.
    if (apart < 0) ends[2] = ends[1];
    TopoDS_Wire pieces;
    builder.MakeWire(pieces);
    for (const int k : {0, 1, 2}) {
      TopoDS_Edge piece = TopoDS::Edge(edge.EmptyCopied());
      builder.Add(piece, ends[k].Oriented(TopAbs_FORWARD));
      builder.Add(piece, ends[k + 1].Oriented(TopAbs_REVERSED));
      builder.Range(piece, places[k], places[k + 1]);
      builder.Add(pieces, piece);
    }
    BRepTools_ReShape cut;
    cut.Replace(edge, pieces);
    const TestFactory factory = MakeFactory();
    const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), cut.Apply(box)));
    EXPECT_TRUE(IsValid(shape)) << apart;
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(shape, TopAbs_EDGE, edges);
    // The box has twelve edges, one of which is now in two pieces. A fourteenth would be the
    // middle piece.
    EXPECT_EQ(edges.Extent(), 13) << apart;
  }
}

// Two bores that meet touch each other there. The line along which the second one is cut ends a little beside that place, as the
// edges do in files.
TEST(ShapeImport, DividingLinesThatEndAtACornerCutNothingOffThere) {
  // The second bore's line begins at y = 10 + 1.9 * 2e-7, which is 3.8e-7 beside the place on top
  // where the bores touch. That is more than the tolerance of 1e-7 set below, so the two are not
  // the same point for the engine. The first bore ends at y = 11.9, just where the second one
  // reaches to.
  const gp_Ax2 first({10, -1, 10}, gp::DY(), gp::DZ()), second({10, 10, 10}, gp::DX(), gp_Dir(0, 2e-7, 1));
  const TopoDS_Shape bores = Fuse(BRepPrimAPI_MakeCylinder(first, 1.9, 12.9), BRepPrimAPI_MakeCylinder(second, 1.9, 13));
  const TopoDS_Shape block = Cut(MakeBox({0, 0, 0}, {20, 20, 20}), bores);
  ShapeFix_ShapeTolerance().SetTolerance(block, 1e-7);
  const TestFactory factory = MakeFactory();
  ZorBody* const body = ZorCreateBodyFromShape(factory.get(), block);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(body)));
  // A scrap between the line and the corner would show as an edge of hardly any length.
  for (const ZorEdge* edge : body->GetCells<ZorEdge>()) EXPECT_GT(edge->GetLength(), 1);
}

// A bore through a step, whose wall ends a hair beside the line along which the bore is cut: wall and bore keep a common corner.
TEST(ShapeImport, DividingLinesThatEndBesideACornerMeetIt) {
  for (const double apart : {0., 6e-8, 3e-7, 5e-7, 1e-6}) {
    const TopoDS_Shape step = Fuse(MakeBox({-10, -10, 0}, {10, 10, 5}), MakeBox({-10, 0, 0}, {0, 10, 10}));
    // The bore's seam is at y = -3, so that the line opposite to it stands at y = 3 and x = apart.
    // There the wall of the upper step ends at x = 0, and the two are as far from each other as
    // the case says.
    const gp_Ax2 axis({apart, 0, -1}, gp::DZ(), -gp::DY());
    const TopoDS_Shape block = Cut(step, BRepPrimAPI_MakeCylinder(axis, 3, 12).Shape());
    ShapeFix_ShapeTolerance().SetTolerance(block, 1e-7);
    const TestFactory factory = MakeFactory();
    const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), block));
    EXPECT_TRUE(IsValid(shape)) << apart;
    // The step has 20 * 20 * 5 + 10 * 10 * 5 = 2500. The bore takes 9 * pi * 5 from the lower part
    // and a quarter of that from the upper one, together 56.25 * pi. Moving it by a millionth
    // changes this by less than the tolerance.
    EXPECT_NEAR(VolumeOf(shape), 2500 - 56.25 * M_PI, 1e-4) << apart;
  }
}

// A plane that cuts a cylinder squarely but for a hair leaves an ellipse with equal axes. The halves of the cylinder keep its own
// surface, as lines divide it.
TEST(ShapeImport, EllipsesWithEqualAxesAreCircles) {
  const TopoDS_Shape cylinder = BRepPrimAPI_MakeCylinder(2, 20).Shape();
  for (const gp_Dir& slope : {gp::DX(), -gp::DX(), gp::DY(), -gp::DY()}) {
    // The longer axis exceeds the radius of 2 by about 9e-14, so the axes are equal for any
    // purpose. The four directions tilt the plane towards the seam, away from it and to both
    // sides.
    const gp_Pln plane({0, 0, 10}, gp_Vec(gp::DZ()) + 3e-7 * gp_Vec(slope));
    const TopoDS_Shape above = BRepPrimAPI_MakeHalfSpace(BRepBuilderAPI_MakeFace(plane).Face(), {0, 0, 15}).Solid();
    const TestFactory factory = MakeFactory();
    const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), Cut(cylinder, above)));
    EXPECT_TRUE(IsValid(shape));
    // Collects the surface objects themselves, not their form: both halves of the wall must refer
    // to one and the same surface, else the set would hold two.
    std::set<const Geom_Surface*> round;
    for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next())
      if (const Handle(Geom_Surface) surface = BRep_Tool::Surface(TopoDS::Face(face.Current()));
          !surface->IsKind(STANDARD_TYPE(Geom_Plane)))
        round.insert(surface.get());
    EXPECT_EQ(round.size(), 1u);
  }
}

// Lines can't divide the closed faces of this one. The pieces may grow later, and so have whole surfaces.
TEST(ShapeImport, DividedFacesCanGrow) {
  const TestFactory factory = MakeFactory();
  const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), MakeRandomSolid(272)));
  EXPECT_TRUE(IsValid(shape));
  // A trimmed surface would end where the piece does, and leave no room to grow.
  for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next())
    EXPECT_FALSE(BRep_Tool::Surface(TopoDS::Face(face.Current()))->IsKind(STANDARD_TYPE(Geom_RectangularTrimmedSurface)));
}

// Files hold curves on surfaces that stray up to the tolerance; a piece of one may stray a little further.
TEST(ShapeImport, PiecesOfCurvesFromFilesAreValid) {
  const std::string file = testing::TempDir() + "pieces.stp";
  for (const unsigned seed : {20018, 20063, 21007}) {
    SCOPED_TRACE(seed);
    ASSERT_TRUE(WriteStepFile(MakeRandomSolid(seed), file));
    const TestFactory factory = MakeFactory();
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), ReadStepFile(file)))));
  }
}

// Nothing beside a closed face is cut with it, or joined to it.
TEST(ShapeImport, CutsClosedFacesAlone) {
  const TopoDS_Shape cylinder = BRepPrimAPI_MakeCylinder(5, 20).Shape();
  const Handle(Geom_Surface) same = new Geom_CylindricalSurface(gp::XOY(), 5);
  BRepBuilderAPI_MakePolygon profile;  // the inner triangle stands on the outer border
  // The outline comes through (25, 0, 0) twice. Turned round the axis, this place becomes a circle
  // along which the ring touches itself.
  for (const gp_Pnt& corner : {gp_Pnt(30, 0, 0), gp_Pnt(30, 0, 10), gp_Pnt(20, 0, 10), gp_Pnt(20, 0, 0), gp_Pnt(25, 0, 0),
                               gp_Pnt(23, 0, 5), gp_Pnt(27, 0, 5), gp_Pnt(25, 0, 0)})
    profile.Add(corner);
  profile.Close();
  const TopoDS_Face section = BRepBuilderAPI_MakeFace(gp_Pln(gp::ZOX()), profile.Wire());
  const struct {
    const char* Name;
    TopoDS_Shape Neighbour;
    Counts Cells;
  } cases[] = {
      {"touches at a disk", BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, 0, 20), gp::DZ()), 5, 8).Shape(), {2, 8, 12, 8}},
      {"lies on the same cylinder", BRepBuilderAPI_MakeFace(same, 2, 4, 5, 15, 1e-7).Face(), {1, 5, 10, 8}},
      {"touches itself along a circle", BRepPrimAPI_MakeRevol(section, gp::OZ()).Shape(), {2, 16, 30, 20}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    TopoDS_Compound all;
    BRep_Builder().MakeCompound(all);
    for (const TopoDS_Shape& shape : {cylinder, test.Neighbour}) BRep_Builder().Add(all, shape);
    const TestFactory factory = MakeFactory();
    EXPECT_EQ(CountCells(ZorCreateBodyFromShape(factory.get(), all)), test.Cells);
  }
}

// More than two faces meet at some edges of this one.
TEST(ShapeImport, CutsClosedFacesOfSolidsThatHangTogether) {
  const TopoDS_Shape solids = MakeRandomSolid(1249);
  const double volume = VolumeOf(solids);
  const TestFactory factory = MakeFactory();
  const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), solids);
  EXPECT_EQ(body->GetCells(3).Size(), 2);
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(body)), volume, 1e-5 * volume);
}

// A spline that ends in a point, as where balls roll out of a corner. Its edge there is drawn a little short, so that the engine
// finds no way past it. The others come one after the other, as they run or against that.
TEST(ShapeImport, TakesBordersOfPointedSplinesInAnyOrder) {
  // An eighth of a ball: its border has three arcs, and a fourth edge at the pole that has no
  // length.
  const TopoDS_Shape ball = BRepPrimAPI_MakeSphere(5, 0, M_PI / 2, M_PI / 2).Face(),
                     pointed = BRepBuilderAPI_NurbsConvert(ball, true).Shape().Oriented(TopAbs_FORWARD);
  const BRep_Builder builder;
  std::vector<TopoDS_Shape> edges;
  for (TopExp_Explorer each(pointed, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    edges.push_back(edge);
    if (!BRep_Tool::Degenerated(edge)) continue;
    double from = 0, to = 0;
    BRep_Tool::Range(edge, from, to);
    // Takes a hundredth off the range at both ends, so that the traces of the neighbours don't
    // quite meet that of the point.
    builder.Range(edge, std::lerp(from, to, 0.01), std::lerp(from, to, 0.99));
  }
  for (std::size_t way = 0; way < 2 * edges.size(); way++) {
    // The first half of the rounds starts the border at each of its edges in turn; after that the
    // list is reversed once, and the second half does the same against the order.
    if (way == edges.size()) std::ranges::reverse(edges);
    std::ranges::rotate(edges, edges.begin() + 1);
    TopoDS_Wire border;
    builder.MakeWire(border);
    for (const TopoDS_Shape& edge : edges) builder.Add(border, edge);
    border.Closed(true);
    TopoDS_Shape face = pointed.EmptyCopied();
    builder.Add(face, border);
    const TestFactory factory = MakeFactory();
    // Three arcs and three vertices stay, as the edge in the point is left out.
    EXPECT_EQ(CountCells(ImportResult(factory.get(), face, {}, {}, {}, nullptr)), (Counts{0, 1, 3, 3})) << way;
  }
}

// Two studs touch in an edge, so that all is cut together. One half of the bore is deeper, and the line that divides the other
// half is as long: it goes on into the matter.
TEST(ShapeImport, DividingLinesLeaveNothingInTheMatter) {
  const TopoDS_Shape studs = Fuse(MakeBox({0, 0, 0}, {5, 5, 10}), MakeBox({5, 5, 0}, {10, 10, 10})),
                     bore = Cut(MakeCylinder({30, 30, -15}, 5, 15), MakeBox({20, 20, -20}, {30, 40, -10})),
                     block = Cut(Fuse(MakeBox({0, 0, -20}, {40, 40, 0}), studs), bore);
  const TestFactory factory = MakeFactory();
  const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), block));
  EXPECT_TRUE(IsValid(shape));
  // Searches for edges that belong to no face. One would be a leftover of a dividing line that ran
  // on beyond the wall.
  EXPECT_FALSE(TopExp_Explorer(shape, TopAbs_EDGE, TopAbs_FACE).More());
}

// Whatever lies side by side enters in its order; what is connected makes one domain.
TEST(ShapeImport, TakesMixedShapes) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {1, 2, 3});
  std::vector<TopoDS_Shape> faces;
  for (TopExp_Explorer face(box, TopAbs_FACE); face.More(); face.Next()) faces.push_back(face.Current());
  const TopoDS_Edge circle = BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp_Pnt(20, 0, 0), gp::DZ()), 4));
  const gp_Trsf far = [] {
    gp_Trsf move;
    move.SetTranslation(gp_Vec(10, 0, 0));
    return move;
  }();
  const struct {
    const char* Name;
    std::vector<TopoDS_Shape> Shapes;
    std::vector<int> Dimensions;
    Counts Cells;
  } cases[] = {
      {"a solid and the same one elsewhere", {box, box.Moved(far)}, {3, 3}, {2, 12, 24, 16}},
      {"two faces side by side, one apart", {faces[0], faces[2], faces[0].Moved(far)}, {2, 2}, {0, 3, 11, 10}},
      {"a closed edge keeps its one vertex", {circle}, {1}, {0, 0, 1, 1}},
      {"a wire of edges in any order",
       {BRepBuilderAPI_MakePolygon({0, 0, 0}, {1, 0, 0}, {1, 1, 0}, true).Wire()},
       {1},
       {0, 0, 3, 3}},
      {"a solid, a wire and a vertex", {box, circle, BRepBuilderAPI_MakeVertex({5, 5, 5})}, {3, 1, 0}, {1, 6, 13, 10}},
      {"the border of a disk is cut with it",
       {BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(circle)), circle},
       {1, 2},
       {0, 1, 2, 2}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    TopoDS_Compound all;
    BRep_Builder().MakeCompound(all);
    for (const TopoDS_Shape& shape : test.Shapes) BRep_Builder().Add(all, shape);
    const TestFactory factory = MakeFactory();
    const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), all);
    EXPECT_EQ(CountCells(body), test.Cells);
    std::vector<int> dimensions;
    for (const ZorDomain* domain : body->GetDomains(0, 3))
      if (!domain->GetOwner()) dimensions.push_back(domain->GetDimension());
    EXPECT_EQ(dimensions, test.Dimensions);
    Bnd_Box box3;
    BRepBndLib::AddOptimal(all, box3, false, false);
    EXPECT_NEAR(body->GetBoundingBox().GetHigh().X, box3.CornerMax().X(), 1e-3);
    for (const bool fromCellsAlone : {false, true}) {
      if (fromCellsAlone) ForgetShapes(body);
      EXPECT_EQ(CountCells(ZorCreateBodyFromShape(factory.get(), ZorGetShapeOfBody(body))), test.Cells);
    }
  }
}

// A plate with a bore, a pointed pit and a cone on top, all drawn as splines, and beside it a face that is free indeed.
TEST(ShapeImport, SplinesBecomeThePlainSurfacesThatTheyStandFor) {
  const TopoDS_Shape plate = BRepAlgoAPI_Cut(MakeBox({0, 0, 0}, {40, 30, 10}), MakeCylinder({12, 15, -1}, 5, 12)).Shape();
  const TopoDS_Shape cone = BRepPrimAPI_MakeCone(gp_Ax2({28, 15, 10}, gp::DZ()), 6, 3, 8).Shape();
  const TopoDS_Shape pit = BRepPrimAPI_MakeCone(gp_Ax2({34, 5, 10}, -gp::DZ()), 3, 0, 2).Shape();
  // The second argument of NurbsConvert asks for a copy, so that the exact shape and the drawn one
  // have nothing in common.
  const TopoDS_Shape exact = BRepAlgoAPI_Cut(BRepAlgoAPI_Fuse(plate, cone).Shape(), pit).Shape(),
                     drawn = BRepBuilderAPI_NurbsConvert(exact, true).Shape();
  const auto countPlain = [](const TopoDS_Shape& iShape) {
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(iShape, TopAbs_FACE, faces);
    return std::count_if(faces.cbegin(), faces.cend(), [](const TopoDS_Shape& face) {
      // The engine lists its surface types with plane, cylinder and cone first, so this takes in
      // those three, and leaves out balls, tori and all splines.
      return BRepAdaptor_Surface(TopoDS::Face(face)).GetType() <= GeomAbs_Cone;
    });
  };
  // Without this the test could pass with faces that were plain from the start.
  ASSERT_EQ(countPlain(drawn), 0);

  const TestFactory factory = MakeFactory();
  const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), drawn);
  const TopoDS_Shape shape = ZorGetShapeOfBody(body);
  EXPECT_TRUE(IsValid(shape));
  EXPECT_EQ(countPlain(shape), body->GetCells(2).Size());
  // The plate, less the bore, with the blunt cone on top and without the pit: 12000 - 250 * pi +
  // 168 * pi - 6 * pi, which is about 11723.54.
  EXPECT_NEAR(VolumeOf(shape), 40 * 30 * 10 - M_PI * 25 * 10 + M_PI * 8 * (36 + 18 + 9) / 3 - M_PI * 9 * 2 / 3, 1e-5);
  EXPECT_EQ(CountSmoothEdges(shape), 6);  // where bore, pit and cone were cut in halves
  EXPECT_EQ(countPlain(drawn), 0);        // the caller's own
  EXPECT_TRUE(IsValid(drawn));

  TColgp_Array2OfPnt poles(1, 3, 1, 3);
  for (int i = 1; i <= 3; ++i)
    for (int j = 1; j <= 3; ++j) poles(i, j) = gp_Pnt(10 * i, 10 * j, i == 2 && j == 2 ? 1e-3 : 0);
  const TopoDS_Shape free = BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), 1e-7).Shape();
  EXPECT_EQ(countPlain(ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), free))), 0);
}

// One box in three places of an assembly, a ball beside one of them. They come in their order.
TEST(ShapeImport, PartsOfAnAssemblyComeInPlace) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 10, 10});
  gp_Trsf near, far;
  near.SetTranslation(gp_Vec(20, 0, 0));
  far.SetRotation(gp_Ax1({0, 0, 5}, gp::DX()), M_PI / 2);
  // Has to come after SetRotation, which sets a shift of its own for an axis beside the origin.
  // This call replaces that shift, so the far box is turned about the x axis itself and then moved
  // by 40.
  far.SetTranslationPart(gp_Vec(40, 0, 0));
  TopoDS_Compound assembly;
  BRep_Builder().MakeCompound(assembly);
  const TopoDS_Shape ball = MakeSphere({0, 30, 0}, 5);
  for (const TopoDS_Shape& part : {box.Moved(near), box, box.Moved(far), ball.Moved(near)}) BRep_Builder().Add(assembly, part);
  const TestFactory factory = MakeFactory();
  const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), assembly);
  ASSERT_EQ(body->GetNumberOfDomains(), 4);
  // The lowest x of the parts in the order in which they were added: the near box, the one in its
  // place, the far one, and the ball with 20 - 5.
  const double lows[] = {20, 0, 40, 15};
  for (int i = 1; i <= 4; i++) {
    Bnd_Box part;
    // Copies the cells of one domain into a body of their own, so that its box can be measured
    // apart. Domains are counted from 1.
    BRepBndLib::AddOptimal(ZorGetShapeOfBody(ZorTopBuilder(factory.get()).CreateBody(body->GetDomain(i)->GetCells(3))), part);
    EXPECT_NEAR(part.CornerMin().X(), lows[i - 1], 0.01);
  }
  const TopoDS_Shape shape = ZorGetShapeOfBody(body);
  EXPECT_TRUE(IsValid(shape));
  EXPECT_NEAR(VolumeOf(shape), 3000 + M_PI * 500 / 3, 1e-3);
  // The places must be worked into the geometry of the faces, not kept beside it as locations.
  for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) EXPECT_TRUE(face.Current().Location().IsIdentity());
}

TEST(ShapeImport, TurnsSolidsThatAreInsideOut) {
  // The last ones are hollowed out, or go round, so far that their borders alone say the opposite.
  for (const TopoDS_Shape& solid :
       {MakeBox({0, 0, 0}, {1, 2, 3}), MakeSphere({0, 0, 0}, 5), MakeRandomSolid(167), MakeRandomSolid(448)}) {
    const TestFactory factory = MakeFactory();
    ExpectInwardNormals(ZorCreateBodyFromShape(factory.get(), solid));
    // Turning the solid as a whole must not matter: the normals have to point into the matter as
    // before.
    ExpectInwardNormals(ZorCreateBodyFromShape(factory.get(), solid.Reversed()));
    TopoDS_Solid twice;  // by its shells, and by a sign of its own
    BRep_Builder().MakeSolid(twice);
    for (TopExp_Explorer shell(solid, TopAbs_SHELL); shell.More(); shell.Next())
      BRep_Builder().Add(twice, shell.Current().Reversed());
    // The shells and the solid are both reversed, and the two signs cancel each other. An import
    // that heeds just one of them would have the matter outside.
    ExpectInwardNormals(ZorCreateBodyFromShape(factory.get(), twice.Reversed()));
  }
}

// A block with a fin without thickness on it, each of whose faces comes first once. The engine's readers, which heal what they
// read, would turn the whole where that is one of the fin.
TEST(ShapeImport, ShapesOfBodiesAreNotTurnedByReaders) {
  BRepBuilderAPI_MakePolygon outline;
  // The outline goes out from (5, 10) to (5, 12) and back on the same way, which makes the fin
  // when it is drawn up.
  for (const auto& [x, y] : {std::pair(0, 0), {10, 0}, {10, 10}, {5, 10}, {5, 12}, {5, 10}, {0, 10}})
    outline.Add(gp_Pnt(x, y, 0));
  outline.Close();
  const TopoDS_Shape block = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()), gp_Vec(0, 0, 10)).Shape();
  std::vector<TopoDS_Shape> faces;
  for (TopExp_Explorer face(block, TopAbs_FACE); face.More(); face.Next()) faces.push_back(face.Current());
  for (std::size_t first = 0; first < faces.size(); ++first) {
    // Turns the list by one place in each round. After as many rounds as there are faces, each has
    // been at the front once.
    std::ranges::rotate(faces, faces.begin() + 1);
    TopoDS_Shell shell;
    BRep_Builder().MakeShell(shell);
    for (const TopoDS_Shape& face : faces) BRep_Builder().Add(shell, face);
    TopoDS_Solid solid;
    BRep_Builder().MakeSolid(solid);
    BRep_Builder().Add(solid, shell);
    const TestFactory factory = MakeFactory();
    ShapeFix_Shape healing(ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), solid)));
    healing.Perform();
    GProp_GProps volume;
    BRepGProp::VolumeProperties(healing.Shape(), volume);
    // The fin has no volume, so the block alone counts with 10 * 10 * 10. A solid that was turned
    // would give -1000.
    EXPECT_NEAR(volume.Mass(), 1000, 1e-6) << first;
  }
}

// Two plates with a hole: well inside, and over the border.
TEST(ShapeImport, WarnsOfSolidsThatAreNotSound) {
  for (const bool isSound : {true, false}) {
    // With a radius of 2 the sound hole reaches from x = 3 to 7. The other one reaches from -2 to
    // 2, and so crosses the border of the plate at x = 0.
    const gp_Circ hole(gp_Ax2(gp_Pnt(isSound ? 5 : 0, 5, 0), gp::DZ()), 2);
    BRepBuilderAPI_MakeFace plate(gp_Pln(), 0, 10, 0, 10);
    // The circle runs counterclockwise like the outline. A hole has to run the other way, so that
    // the face lies outside of it.
    plate.Add(TopoDS::Wire(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(hole)).Wire().Reversed()));
    const TestFactory factory = MakeFactory();
    const ZorBody* const body =
        ZorCreateBodyFromShape(factory.get(), BRepPrimAPI_MakePrism(plate.Face(), gp_Vec(0, 0, 3)).Shape());
    const ZorHandle<ZorQelDiagnosis> warning = ZorGetWarningOfBody(body);
    EXPECT_EQ(warning ? warning->GetMsgId() : std::string(), isSound ? "" : "TopOpInInvalidBody");
  }
}

TEST(ShapeImport, RefusesWhatIsNoBody) {
  TopoDS_Compound empty;
  BRep_Builder().MakeCompound(empty);
  TopoDS_Solid open;
  BRep_Builder().MakeSolid(open);
  TopoDS_Shell shell;
  BRep_Builder().MakeShell(shell);
  TopExp_Explorer face(MakeBox({0, 0, 0}, {1, 2, 3}), TopAbs_FACE);
  // Starts with the second face, so that the shell has five of the six and stays open.
  for (face.Next(); face.More(); face.Next()) BRep_Builder().Add(shell, face.Current());
  BRep_Builder().Add(open, shell);
  const TopoDS_Shape endless = BRepBuilderAPI_MakeFace(gp_Pln());
  const TestFactory factory = MakeFactory();
  for (const TopoDS_Shape& shape : std::vector<TopoDS_Shape>{TopoDS_Shape(), empty, open, endless}) {
    try {
      ZorCreateBodyFromShape(factory.get(), shape);
      // Reached only if the import didn't throw, which is a failure for each of these shapes.
      ADD_FAILURE() << "taken";
    } catch (ZorXHContext& caught) {
      EXPECT_TRUE(caught.Get()->IsAKindOf("ZorTopOpInError"));
    }
    // A refused shape must leave nothing behind. The factory serves all four in turn, so a
    // leftover would also be found in the later rounds.
    EXPECT_EQ(factory->GetNumberOfObjects(), 0);
  }
}
