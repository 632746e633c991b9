/*
 * Checks the operator that lays skins flat, on shapes whose flat form is known and on shared
 * models of parts. A test usually makes a body, sets tears, places or options, runs the operator
 * and then asks for the result, images of cells, transferred wires or distortion, in that order,
 * since these answers need a run. Results are judged by lengths, areas, boxes and the sense of
 * surface normals, errors by their message keys. Switches and older version levels bring back
 * other behaviour for a single operator or block.
 */
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRep_Builder.hxx>
#include <GCE2d_MakeSegment.hxx>
#include <GC_MakeArcOfCircle.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Shell.hxx>
#include <algorithm>
#include <gp_Pln.hxx>
#include <map>

#include "Fixture.h"
#include "build/ZorBodyOfCells.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/JournalCheck.h"
#include "support/Models.h"
#include "topology/ZorBodyFigures.h"

namespace {

// The lengths are sorted, so two bodies can be compared without knowing which edge belongs to
// which. A swap of two edges therefore stays unnoticed.
std::vector<double> LengthsOf(const ZorBody* iBody) {
  std::vector<double> lengths;
  for (const ZorEdge* const edge : iBody->GetCells<ZorEdge>()) lengths.push_back(edge->GetLength());
  std::ranges::sort(lengths);
  return lengths;
}

}  // namespace

// Lengths and areas of what can be unrolled are those of the skin, and nothing is stretched.
TEST_F(Unfolding, DevelopableSkinsKeepTheirMeasures) {
  // The cone's half angle is π / 6, so a full turn unrolls to 2π · sin(π / 6) = π, less the small
  // gap of the tear. Between the radii 100 and 200 this gives about 47123.9. The sheet is 40 +
  // 31.62 + 50 + 50 = 171.62 long and 60 wide, about 10297.
  const struct {
    const char* Name;
    TopoDS_Shape Skin;
    double Area;
  } cases[] = {{"half cylinder", MakeHalfCylinder(100, 300), M_PI * 100 * 300},
               {"torn cone", MakeTornCone(M_PI / 6, 100, 200), (M_PI - 5e-5) * (200 * 200 - 100 * 100) / 2},
               {"folded sheet", MakeFoldedSheet({{0, 0, 0}, {40, 0, 0}, {50, 0, 30}, {90, 0, 0}, {90, 0, -50}}),
                60 * (40 + std::hypot(10, 30) + 50 + 50)}};
  for (const auto& [name, shape, area] : cases) {
    SCOPED_TRACE(name);
    ZorBody* const skin = BodyOf(shape);
    const Unfold unfold = Make(skin);
    const ZorBody* const flat = Flatten(unfold);
    ASSERT_TRUE(flat);
    // The tolerance grows with the area, as the cases lie between about 10000 and 94000.
    EXPECT_NEAR(AreaOfBody(flat), area, 1e-5 * area);
    const std::vector<double> lengths = LengthsOf(flat), expected = LengthsOf(skin);
    ASSERT_EQ(lengths.size(), expected.size());
    for (std::size_t i = 0; i < lengths.size(); i++) EXPECT_NEAR(lengths[i], expected[i], 2e-3);
    const ZorMathBox& box = flat->GetBoundingBox();
    // Without an initial location or a target the result lies in a plane of constant z.
    EXPECT_LT(box.GetHigh().Z - box.GetLow().Z, 1e-5);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(flat)));
  }
}

// Also small ones in a large plate, whose own map is as plain as can be.
TEST_F(Unfolding, HolesOfAPlateStayRound) {
  // The plate is 30 by 20, and the cutting cylinder goes from z = -1 to 1, so it passes right
  // through. For the smaller hole the rim of 2π · 0.8 = 5.027 has to come back within 1e-5.
  for (const double radius : {0.8, 2.0}) {
    const TopoDS_Shape plate = BRepAlgoAPI_Cut(BRepBuilderAPI_MakeFace(gp_Pln(), -15, 15, -10, 10).Shape(),
                                               BRepPrimAPI_MakeCylinder(gp_Ax2({8, 2, -1}, gp::DZ()), radius, 2).Shape());
    ZorBody* const skin = BodyOf(TopExp_Explorer(plate, TopAbs_FACE).Current());
    const ZorBody* const flat = Flatten(Make(skin));
    ASSERT_TRUE(flat);
    const std::vector<double> lengths = LengthsOf(flat), expected = LengthsOf(skin);
    ASSERT_EQ(lengths.size(), expected.size());
    for (std::size_t i = 0; i < lengths.size(); i++) EXPECT_NEAR(lengths[i], expected[i], 1e-5) << radius;
  }
}

// A thread's band turns once without meeting itself, and an arc may begin after a whole period: both are places of their own.
TEST_F(Unfolding, FacesOfAWholeTurnKeepTheirMeasures) {
  const Handle(Geom_Surface) cylinder = new Geom_CylindricalSurface(gp_Ax3(), 3);
  for (const double start : {-M_PI, 0.0, 0.3, 1.0}) {
    // The band is 1 high and climbs by 3 in its turn. Its beginning covers heights 0 to 1 and its
    // end 3 to 4 at the same angle, so they don't meet. The area is 2π · 3 · 1 = 6π.
    const gp_Pnt2d corners[] = {{start, 0}, {start + 2 * M_PI, 3}, {start + 2 * M_PI, 4}, {start, 1}};
    BRepBuilderAPI_MakeWire outline;
    for (int i = 0; i < 4; i++)
      outline.Add(BRepBuilderAPI_MakeEdge(GCE2d_MakeSegment(corners[i], corners[(i + 1) % 4]).Value(), cylinder));
    const TopoDS_Face band = BRepBuilderAPI_MakeFace(cylinder, outline.Wire());
    // The edges were made from lines in the parameters of the cylinder alone, so their curves in
    // space have to be computed.
    BRepLib::BuildCurves3d(band);
    EXPECT_NEAR(AreaOfBody(Flatten(Make(BodyOf(band)))), 6 * M_PI, 2e-3) << start;
  }
  // With a start of π the second arc begins at exactly 2π. With 5 it goes from 8.14 to 11.28,
  // wholly beyond the first period.
  for (const double start : {0.0, M_PI, 5.0}) {
    const Handle(Geom_Circle) circle = new Geom_Circle(gp_Ax2(), 10);
    const TopoDS_Vertex one = BRepBuilderAPI_MakeVertex(circle->Value(start)),
                        other = BRepBuilderAPI_MakeVertex(circle->Value(start + M_PI));
    // The edge is put together with BRep_Builder so that its range stays as given, also beyond 2π.
    // Both halves use the same two vertices, which is what closes the rim.
    const auto half = [&](double from, const TopoDS_Vertex& first, const TopoDS_Vertex& last) {
      TopoDS_Edge edge;
      BRep_Builder builder;
      builder.MakeEdge(edge, circle, 1e-7);
      builder.Add(edge, first.Oriented(TopAbs_FORWARD));
      builder.Add(edge, last.Oriented(TopAbs_REVERSED));
      builder.Range(edge, from, from + M_PI);
      return edge;
    };
    TopoDS_Wire rim;
    BRep_Builder().MakeWire(rim);
    BRep_Builder().Add(rim, half(start, one, other));
    BRep_Builder().Add(rim, half(start + M_PI, other, one));
    EXPECT_NEAR(AreaOfBody(Flatten(Make(BodyOf(BRepBuilderAPI_MakeFace(gp_Pln(), rim))))), 100 * M_PI, 0.03) << start;
  }
}

// Torn along a generator a closed cone is half a ring, without distortion, and the torn edge has two images.
TEST_F(Unfolding, ClosedConeLiesFlatWhenItIsTorn) {
  // The slanted side is hypot(50, 86.6) = 100 long and the apex is another 100 away. The radii of
  // the flat ring are thus 100 and 200, and its angle is 2π · 50 / 100 = π. Half a ring of this
  // size has 47123.9.
  const TopoDS_Shape cone = BRepPrimAPI_MakeCone(50, 100, 100 * std::cos(M_PI / 6)).Shape();
  ZorBody* const skin = BodyOf(TopExp_Explorer(cone, TopAbs_FACE).Current());
  // The closed cone comes with two seams, each of which has two faces, so tearing one still leaves
  // the skin in one piece.
  const ZorListPtrZorEdge seams = InnerEdges(skin);
  ASSERT_EQ(seams.Size(), 2);
  // As it is it becomes a whole ring.
  const Unfold whole = Make(skin);
  double smallest = 0, largest = 0, mean = 0;
  ASSERT_EQ(whole->Run(), 0);
  ASSERT_EQ(whole->ComputeDistortion(-1, smallest, largest, mean), 0);
  // Half a turn of material is spread over a whole ring here, so the distortion must be plain to
  // see.
  EXPECT_GT(mean, 0.1);
  // Telling the images of a torn edge apart in the journal must not change what GetCellImage
  // answers: two for the torn seam and one for the other.
  for (const bool isDifferentiated : {false, true}) {
    const Unfold unfold = Make(skin);
    Tear(*unfold, seams[1]);
    unfold->SetJournalOptions(isDifferentiated, ZorQelJournal::Creation);
    const ZorBody* const flat = Flatten(unfold);
    EXPECT_NEAR(AreaOfBody(flat), 47123.9, 0.1);
    ZorListPtrZorCell images;
    EXPECT_EQ(unfold->GetCellImage(seams[1], images, 0), 0);
    EXPECT_EQ(images.Size(), 2);
    EXPECT_EQ(unfold->GetCellImage(seams[2], images, 0), 0);
    EXPECT_EQ(images.Size(), 1);
    EXPECT_TRUE(unfold->GetTornImage(seams[1])) << "in the torn skin";
  }
  // The six are two seams and two halves of each rim. Had the tear been made in the skin itself,
  // there would be seven.
  EXPECT_EQ(skin->GetCells(1).Size(), 6) << "the skin itself is whole";
}

// The flat shell has the cells of the skin in their order, neighbours and places inside faces included, and the journal leads
// from each to its image.
TEST_F(Unfolding, ResultHasTheTopologyOfTheSkin) {
  ZorBody* const skin = BodyOf(MakeFoldedSheet({{0, 0, 0}, {40, 0, 0}, {50, 0, 30}, {90, 0, 0}}));
  // A vertex inside a face belongs to no edge, so it shows that such places are carried over as
  // well.
  CellOf<ZorFace>(skin)->AddInnerVertex(ZorTopBuilder(Factory).CreateVertex({20, 10, 0}));
  const ZorHandle<ZorQelJournalList> journal = MakeJournal();
  ZorTopData data(Data.GetSoftwareConfiguration(), journal);
  const Unfold unfold(ZorCreateTopFrFShellUnfold(Factory, &data, skin));
  ZorBody* const flat = Flatten(unfold);
  for (const int dimension : {0, 1, 2}) {
    const ZorListPtrZorCell cells = skin->GetCells(dimension), flatCells = flat->GetCells(dimension);
    ASSERT_EQ(cells.Size(), flatCells.Size());
    // The cells are compared by index, once through the journal from skin to result and once
    // through GetCellImage back to the skin. Both must agree on the same pairs.
    for (int i = 1; i <= cells.Size(); i++) {
      ZorQelJournal::Objects lasts;
      journal->FindLasts(cells[i], lasts);
      ASSERT_EQ(lasts.Size(), 1);
      EXPECT_EQ(lasts[1], flatCells[i]);
      ZorListPtrZorCell back;
      EXPECT_EQ(unfold->GetCellImage(flatCells[i], back, 1), 0);
      // The size is asked first, so the list is read only when it holds one cell. Otherwise null
      // is compared and the check fails.
      EXPECT_EQ(back.Size() == 1 ? back[1] : nullptr, cells[i]);
    }
  }
  EXPECT_EQ(InnerEdges(flat).Size(), 2);
  EXPECT_EQ(unfold->Run(), 1) << "a second run has nothing to do";
  EXPECT_EQ(unfold->GetResult(), flat);
}

// On free-form skins: nothing turns over, faces keep their parameters, and what the surfaces are stretched by is what the mesh
// is.
TEST_F(Unfolding, FreeFormSkinsOfPartsLieFlat) {
  int count = 0;
  for (const char* const name : {"part-4", "part-6", "part-11"}) {
    const TopoDS_Shape part = ReadPart(name);
    // A model that can't be read is passed over, and the test counts as skipped when none is
    // there.
    if (part.IsNull()) continue;
    SCOPED_TRACE(name);
    count++;
    ZorBody* const skin = BodyOf(CutSmoothSkin(part));
    const Unfold unfold = Make(skin);
    ASSERT_EQ(unfold->Run(), 0);
    double smallest = 0, largest = 0, mean = 0;
    ASSERT_EQ(unfold->ComputeDistortion(-1, smallest, largest, mean), 0);
    ZorBody* const flat = unfold->GetResult();
    ASSERT_TRUE(flat);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(flat)));
    const ZorListPtrZorFace faces = skin->GetCells<ZorFace>(), flatFaces = flat->GetCells<ZorFace>();
    double strain = 0, area = 0;
    for (int i = 1; i <= faces.Size(); i++) {
      int turned = 0, places = 0;
      double own = 0;
      // The 400 places are the centres of a grid of 20 by 20 over the face's limits. For k = 47,
      // row 2 and column 7 give the shares 0.125 and 0.375.
      for (int k = 0; k < 400; k++) {
        const ZorSurParam param = faces[i]->GetLimits()->GetParam((k / 20 + 0.5) / 20, (k % 20 + 0.5) / 20);
        // Only places with a negative Side are counted, which keeps out those on the border and in
        // holes, where nothing is known of the flat surface.
        if (ZorFindPosition(faces[i], param).Side >= 0) continue;
        ZorSurEvalLocal before, after;
        faces[i]->GetSurface()->Eval(param, ZorSurEvalCommand::First, before);
        flatFaces[i]->GetSurface()->Eval(param, ZorSurEvalCommand::First, after);
        // The cross product of the two derivatives points up or down in the flat plane. A change
        // of its sign within a face means that the surface is folded over.
        turned += (after.U ^ after.V).Z > 0;
        places++;
        // The ratio of the two cross products is the local change of area, and its distance from 1
        // is collected as a square.
        own += std::pow((after.U ^ after.V).Norm() / (before.U ^ before.V).Norm() - 1, 2);
      }
      // Either sign is fine as long as the whole face has it, since a face may look either way.
      EXPECT_TRUE(turned == 0 || turned == places) << "face " << i;
      // A face so narrow that no place falls into it adds its area but no strain, and the division
      // by zero is avoided.
      if (places) strain += own / places * std::abs(faces[i]->GetArea());
      area += std::abs(faces[i]->GetArea());
    }
    // A stretch of e in both directions changes an area by about 2e: with 1% each way, 1.01² - 1 =
    // 2.01%. Hence twice the mean, and 0.01 to spare.
    EXPECT_LE(std::sqrt(strain / area), 2 * mean + 0.01) << "areas change by no more than both lengths do";
  }
  if (count == 0) GTEST_SKIP() << "the shared models are not there";
}

// Walls of holes beside their plate: hardly stretched on the whole, much at some corners, where nothing turns over either.
TEST_F(Unfolding, WallsOfHolesLieFlatBesideTheirPlate) {
  // The numbers count the faces of the part from 0 in the order of the explorer. An empty error
  // means that the part passes under the older rule too.
  const struct {
    const char* Part;
    std::vector<int> Faces;
    const char* OldError;
  } cases[] = {{"part-5", {2, 40, 87, 89, 147}, "TopOpInFrFSUResultIsTwisted_ERR_7678"}, {"part-1", {17, 49, 82, 83}, ""}};
  const auto getGap = [](const ZorBody* flat) {  // between faces and their edges
    double gap = 0;
    // Each inner edge is sampled at 201 places. Its own curve is compared with the point that each
    // neighbouring face gives through its curve in parameters, and the widest distance counts.
    for (const ZorEdge* const edge : InnerEdges(flat))
      for (int i = 0; i <= 200; i++) {
        ZorCrvParam param;
        param.SetParam(i / 200.0, edge->GetLimits());
        const ZorMathPoint place = edge->GetEdgeCurve()->EvalPoint(param.GetValue());
        for (const ZorFace* const face : flat->GetCells<ZorFace>())
          if (const ZorPCurve* const border = edge->GetPCurve(face)) {
            // The edge curve and the border curve may run at different parameters, so the place is
            // converted before the border is evaluated.
            const ZorSurParam at = border->EvalSurParam(edge->GetEdgeCurve()->Convert(param, border));
            gap = std::max(gap, face->GetSurface()->EvalPoint(at).DistanceTo(place));
          }
      }
    return gap;
  };
  int count = 0;
  for (const auto& [name, numbers, oldError] : cases) {
    const TopoDS_Shape part = ReadPart(name);
    if (part.IsNull()) continue;
    SCOPED_TRACE(name);
    count++;
    BRep_Builder builder;
    TopoDS_Shell shell;
    builder.MakeShell(shell);
    TopExp_Explorer at(part, TopAbs_FACE);
    for (int i = 0; at.More(); at.Next(), i++)
      if (std::ranges::find(numbers, i) != numbers.end()) builder.Add(shell, at.Current());
    ZorBody* const skin = BodyOf(shell);
    const Unfold unfold = Make(skin);
    ASSERT_EQ(unfold->Run(), 0);
    double smallest = 0, largest = 0, mean = 0;
    ASSERT_EQ(unfold->ComputeDistortion(-1, smallest, largest, mean), 0);
    EXPECT_LT(mean, 0.05);
    // The result is fetched inside ErrorOf, so a throw is reported with its key instead of ending
    // the test.
    ASSERT_EQ(ErrorOf([&] { ASSERT_TRUE(unfold->GetResult()); }), "");
    const Unfold closer = Make(skin);
    closer->SetFittingWithAddedPoints();
    constexpr double closed = 5e-4;  // half of what counts as a length
    // The closer fit has to narrow the gap by a fifth, unless it is tiny anyway. From 0.01 it must
    // fall below 0.008, but from 4e-4 it just has to stay below 5e-4.
    EXPECT_LT(getGap(Flatten(closer)), std::max(0.8 * getGap(unfold->GetResult()), closed));
    // Once surfaces might not turn over beyond their borders either, as one does in a hole.
    ZorTopData old(ZorHandle<ZorSoftwareConfiguration>::Adopt(
        new ZorSoftwareConfiguration(ZorQelVersionLevel_UnfoldFrF_CheckTwistOnFace - 1)));
    // The configuration stands one level below the one that changed the check of twists. Where an
    // error is expected it comes from GetResult, so Run goes outside ErrorOf.
    const Unfold stricter(ZorCreateTopFrFShellUnfold(Factory, &old, skin));
    stricter->Run();
    EXPECT_EQ(ErrorOf([&] { stricter->GetResult(); }), oldError);
  }
  if (count == 0) GTEST_SKIP() << "the shared models are not there";
}

// A plate of 150 x 120 x 6 mm with holes of 2.6 mm, whose walls lie flat inside them: the plate has to give way round each.
TEST_F(Unfolding, PlatesWithManySmallHoles) {
  TopoDS_Shape plate = MakeBox({0, 0, 0}, {150, 120, 6});
  // The holes form a grid of 4 by 3: i = 6 has its centre at x = 21 + 2 · 36 = 93 and y = 20 + 40
  // = 60. The cutting cylinder goes from z = -1 to 8, through the full 6 mm.
  for (int i = 0; i < 12; i++)
    plate = BRepAlgoAPI_Cut(
                plate, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(21 + i % 4 * 36, 20 + i / 4 * 40, -1), gp::DZ()), 1.3, 9).Shape())
                .Shape();
  const ZorBody* const solid = BodyOf(plate);
  ZorListPtrZorCell cells;
  std::vector<short> senses;
  for (ZorFace* const face : solid->GetCells<ZorFace>()) {
    // Planes that begin below z = 5 are the bottom and the four sides. What remains is the top and
    // the round walls.
    if (face->GetBoundingBox().GetLow().Z < 5 && face->GetSurface()->GetTypeCode() == ZorType::Plane) continue;
    cells.Append(face);
    // The orientation that a face has in the solid's shell is kept, so that top and walls look to
    // the same side of the new skin. The two lists must stay in step.
    senses.push_back(solid->GetCells<ZorVolume>()[1]->GetOwnDomains()[1]->GetOrientation(face));
  }
  // The top counts once, and each of the twelve walls comes in two faces.
  ASSERT_EQ(cells.Size(), 1 + 2 * 12);
  ZorBody* const skin = ZorTopBuilder(Factory).CreateBody(cells, senses.data());
  const Unfold unfold = Make(skin);
  const ZorBody* const flat = Flatten(unfold);
  ASSERT_TRUE(flat);
  const ZorListPtrZorFace faces = flat->GetCells<ZorFace>();
  for (int i = 1; i <= faces.Size(); i++) {
    int turned = 0, places = 0;
    // A finer grid than for the free-form skins, 30 by 30, looks for places that turn over. The
    // walls are 6 deep in holes of radius 1.3, so the stretching round them is strong.
    for (int k = 0; k < 900; k++) {
      const ZorSurParam param = faces[i]->GetLimits()->GetParam((k / 30 + 0.5) / 30, (k % 30 + 0.5) / 30);
      if (ZorFindPosition(faces[i], param).Side >= 0) continue;
      ZorSurEvalLocal at;
      faces[i]->GetSurface()->Eval(param, ZorSurEvalCommand::First, at);
      turned += (at.U ^ at.V).Z > 0;
      places++;
    }
    EXPECT_TRUE(turned == 0 || turned == places) << "face " << i;
  }
}

// What was to stay lies where it was; or the whole in a plane, with its normal.
TEST_F(Unfolding, ResultLiesWhereItBelongs) {
  ZorBody* const skin = BodyOf(MakeHalfCylinder(100, 300));
  ZorEdge* const border = StraightEdge(skin, 100);
  ZorFace* const face = CellOf<ZorFace>(skin);
  for (ZorFace* const given : {face, static_cast<ZorFace*>(nullptr)}) {  // a border has one face alone
    const Unfold fixed = Make(skin);
    ASSERT_EQ(fixed->SetInitialLocation(border->GetStartVertex(), border, given), 0);
    const ZorBody* const beside = Flatten(fixed);
    ZorListPtrZorCell images;
    ASSERT_EQ(fixed->GetCellImage(border, images, 0), 0);
    const auto* const image = static_cast<const ZorEdge*>(images[1]);
    // Both ends are compared, since with the start alone the result could still be turned about
    // it.
    ExpectNear(image->GetStartVertex()->GetMathPoint(), border->GetStartVertex()->GetMathPoint(), 1e-5);
    ExpectNear(image->GetEndVertex()->GetMathPoint(), border->GetEndVertex()->GetMathPoint(), 1e-4);
    // In the plane that touches the cylinder there, on the side of the skin.
    EXPECT_NEAR(beside->GetBoundingBox().GetLow().X, 100, 1e-4);
    EXPECT_NEAR(beside->GetBoundingBox().GetHigh().X, 100, 1e-4);
    EXPECT_NEAR(beside->GetBoundingBox().GetHigh().Y, 314.159, 1e-2);
  }

  // The normal of the target is the product of its two directions, (0, 1, 0) and (-1, 0, 0), which
  // is (0, 0, 1).
  const ZorMathPlane target(ZorMathPoint(0, 0, 50), ZorMathVector(0, 1, 0), ZorMathVector(-1, 0, 0));
  const Unfold moved = Make(skin);
  moved->SetTargetLocation(&target);
  const ZorBody* const there = Flatten(moved);
  EXPECT_NEAR(there->GetBoundingBox().GetLow().Z, 50, 1e-5);
  EXPECT_NEAR(there->GetBoundingBox().GetHigh().Z, 50, 1e-5);
  ZorMathDirection normal;
  const ZorFace* const flatFace = CellOf<ZorFace>(there);
  ASSERT_TRUE(flatFace->GetNormal(flatFace->GetInsideParam(), normal));
  // The normal of the surface says nothing of the side of the shell until it is multiplied by the
  // orientation of the face in its domain.
  EXPECT_NEAR(normal.Z * there->GetDomain(1)->GetOrientation(flatFace), target.GetNormal().Z, 1e-9);
}

// A closed skin goes on flat from the edge where it is torn, on the side of the face that stays, whichever way its faces look.
TEST_F(Unfolding, TornSkinLiesBesideItsInitialEdge) {
  for (const short sense : {1, -1}) {
    ZorBody* const skin = MakeTube(sense);
    ZorEdge* const seam = InnerEdges(skin)[1];
    for (ZorFace* const face : skin->GetCells<ZorFace>()) {
      const Unfold unfold = Make(skin);
      Tear(*unfold, seam);
      // A seam has two faces, and each takes its turn as the one that stays. The tear has been set
      // before, and both come before the run.
      ASSERT_EQ(unfold->SetInitialLocation(seam->GetStartVertex(), seam, face), 0);
      const ZorBody* const flat = Flatten(unfold);
      ASSERT_TRUE(flat);
      const ZorMathBox &box = flat->GetBoundingBox(), &side = face->GetBoundingBox();
      const ZorMathPoint at = seam->GetStartVertex()->GetMathPoint();
      // This leads from the seam to the middle of the box of the face that stays.
      const ZorMathVector to = side.GetLow() + (side.GetHigh() - side.GetLow()) / 2 - at;
      // The axis crossed with the radius at the seam is the tangent there. For a seam at (100, 0)
      // it is (0, 100, 0), so the products below tell on which side of the seam something lies.
      const ZorMathVector along = ZorMathVector(0, 0, 1) ^ (at - ZorMathPoint(0, 0, at.Z));
      const ZorMathVector way = box.GetLow() + (box.GetHigh() - box.GetLow()) / 2 - at;
      EXPECT_GT((way * along) * (to * along), 0) << sense;
      // The whole circumference of 200π lies on one side of the seam, so the middle of the box is
      // half of it away, 100π = 314.16.
      EXPECT_NEAR(std::abs(way * ZorMathDirection(along)), 100 * M_PI, 1e-2);
      ZorMathTransformation2D transformation;
      EXPECT_TRUE(unfold->GetTransformation2D(face, transformation));
    }
    // Without a face nobody knows which side stays.
    const Unfold unfold = Make(skin);
    Tear(*unfold, seam);
    // The call itself accepts the missing face, and the error comes with the run.
    ASSERT_EQ(unfold->SetInitialLocation(seam->GetStartVertex(), seam, nullptr), 0);
    EXPECT_EQ(ErrorOf([&] { unfold->Run(); }), "TopOpInAmbiguousSituation_ERR_7663");
  }
}

// A wire across the folds goes to the flat shell and back.
TEST_F(Unfolding, WiresAreTransferredBothWays) {
  ZorBody* const skin = BodyOf(MakeHalfCylinder(100, 300));
  const Unfold unfold = Make(skin);
  ASSERT_EQ(unfold->Run(), 0);
  const ZorMathLine axis(ZorMathPoint(), ZorMathVector(0, 0, 1));
  // The angles from 0.2 to 2.8 stay within the half turn of the skin. At a rise of 300 for a turn
  // the helix ends at a height of about 134, also within it.
  ZorBody* const helix = MakeWire({Factory->CreateHelix(axis, {100, 0, 0}, 0.2, 2.8, 300, 1, 0)});
  ZorBody *straight = nullptr, *back = nullptr;
  unfold->RunTransfer(helix, straight, nullptr, 0);
  ASSERT_TRUE(straight);
  const double length = helix->GetCells<ZorEdge>()[1]->GetLength();
  const ZorEdge* const image = straight->GetCells<ZorEdge>()[1];
  EXPECT_NEAR(image->GetLength(), length, 1e-3);
  // A helix on a cylinder unrolls to a straight line. The distance of its ends must therefore
  // equal its length, about 2.6 · 110.8 = 288.
  EXPECT_NEAR(image->GetStartVertex()->GetMathPoint().DistanceTo(image->GetEndVertex()->GetMathPoint()), length, 1e-3);
  unfold->RunTransfer(straight, back, nullptr, 1);
  ASSERT_TRUE(back);
  ExpectNear(back->GetCells<ZorVertex>()[1]->GetMathPoint(), helix->GetCells<ZorVertex>()[1]->GetMathPoint(), 1e-3);
  EXPECT_NEAR(back->GetCells<ZorEdge>()[1]->GetLength(), length, 1e-3);
}

// A short wire beside the line where a plane passes into a bend keeps its length: it lies on the bend, not on that line.
TEST_F(Unfolding, ShortWiresBesideASmoothEdgeKeepTheirLength) {
  // The axis points along -y and angles count from -z, so the angle 0 is the line x = 0, z = 0.
  // There the bend touches the plane of the strip before it.
  const Handle(Geom_Surface) bend = new Geom_CylindricalSurface(gp_Ax3({0, 0, 3}, -gp::DY(), -gp::DZ()), 3);
  BRepBuilderAPI_MakeWire profile(BRepBuilderAPI_MakeEdge(gp_Pnt(-10, 0, 0), gp_Pnt(0, 0, 0)),
                                  BRepBuilderAPI_MakeEdge(bend->VIso(0), 0, 1.4));
  const Unfold unfold = Make(BodyOf(BRepPrimAPI_MakePrism(profile.Wire(), gp_Vec(0, 20, 0))));
  ASSERT_TRUE(Flatten(unfold));
  for (const double length : {0.05, 0.1, 0.5})
    for (const double slope : {0.8, 1.0}) {  // of 1: straight across
      // Angles are divided by the radius of 3, so the step across is length · slope. With 0.5 and
      // 0.8 the wire goes 0.4 across and 0.3 along the bend, 0.5 in all.
      const gp_Pnt2d from(0, -5), to(length * slope / 3, -5 - length * std::sqrt(1 - slope * slope));
      const TopoDS_Edge edge = BRepBuilderAPI_MakeEdge(GCE2d_MakeSegment(from, to).Value(), bend);
      BRepLib::BuildCurve3d(edge);
      ZorBody* flat = nullptr;
      unfold->RunTransfer(BodyOf(BRepBuilderAPI_MakeWire(edge).Wire()), flat, nullptr, 0);
      ASSERT_TRUE(flat) << length << ", " << slope;
      EXPECT_NEAR(flat->GetCells<ZorEdge>()[1]->GetLength(), length, 1e-3);
    }
}

// Also one that is narrower than wires may lie off the skin.
TEST_F(Unfolding, WiresAcrossANarrowBendKeepTheirLength) {
  const double radius = 0.05, turn = M_PI / 2;
  // At the angle 0 the bend starts at the origin in the direction of x, so the first strip passes
  // into it smoothly. At turn it points straight up, as the last strip does.
  const auto onBend = [&](double angle) { return gp_Pnt(radius * std::sin(angle), 0, radius * (1 - std::cos(angle))); };
  BRepBuilderAPI_MakeWire profile(
      BRepBuilderAPI_MakeEdge(gp_Pnt(-1, 0, 0), onBend(0)),
      BRepBuilderAPI_MakeEdge(GC_MakeArcOfCircle(onBend(0), onBend(turn / 2), onBend(turn)).Value()),
      BRepBuilderAPI_MakeEdge(onBend(turn), onBend(turn).Translated(gp_Vec(std::cos(turn), 0, std::sin(turn)))));
  const Unfold unfold = Make(BodyOf(BRepPrimAPI_MakePrism(profile.Wire(), gp_Vec(0, 2, 0))));
  const ZorBody* const flat = Flatten(unfold);
  ASSERT_TRUE(flat);
  const ZorMathPoint corner = CellOf<ZorVertex>(flat)->GetMathPoint();
  ZorMathPoint opposite = corner;
  // The flat shell is a rectangle, so the vertex farthest from any corner is the opposite one.
  for (const ZorVertex* const vertex : flat->GetCells<ZorVertex>())
    if (vertex->GetMathPoint().DistanceTo(corner) > opposite.DistanceTo(corner)) opposite = vertex->GetMathPoint();
  ZorBody* folded = nullptr;
  // The diagonal is drawn on the flat shell and folded back, which is why the last argument is 1.
  unfold->RunTransfer(MakePolyline({corner, opposite}), folded, nullptr, 1);
  ASSERT_TRUE(folded);
  // The two strips of 1 and the arc of 0.05 · π / 2 = 0.0785 make 2.0785 across, by 2 along the
  // bend. The diagonal is 2.8845 long, of which little lies on the bend.
  EXPECT_NEAR(ZorBodyFigures(*folded).Length, std::hypot(2 + radius * turn, 2), 1e-3);
}

// Wires pass from face to face, also of one surface; what a tear cuts isn't carried. The skin stays as it is.
TEST_F(Unfolding, WiresGoOverATornTube) {
  ZorBody* const skin = MakeTube(1);
  ZorEdge* const seam = InnerEdges(skin)[1];
  const ZorMathPoint at = seam->GetStartVertex()->GetMathPoint();
  const Unfold unfold = Make(skin);
  Tear(*unfold, seam);
  const ZorMathLine axis(ZorMathPoint(), ZorMathVector(0, 0, 1));
  // The helices count their angles from the torn seam. The first goes from 0.2 to 6.1, which is
  // short of 2π = 6.283, so it meets just the other seam. The second passes over the angle 0.
  const auto makeHelix = [&](double from, double to) {
    return MakeWire({Factory->CreateHelix(axis, {at.X, at.Y, 0}, from, to, 20, 1, 0)});
  };
  ZorListPtrZorCell ring;
  // Edges that stay below z = 1 are those of the lower rim, which form a closed ring and so can't
  // avoid the tear.
  for (ZorEdge* const edge : skin->GetCells<ZorEdge>())
    if (edge->GetBoundingBox().GetHigh().Z < 1) ring.Append(edge);
  ZorListPtrZorBody wires(makeHelix(0.2, 6.1)), images;
  for (ZorBody* const wire :
       {makeHelix(-1, 1), ZorTopBuilder(Factory).CreateBody(ring, nullptr), CreateBodyMonoWireMonoEdge(seam, Factory)})
    wires.Append(wire);
  ASSERT_EQ(unfold->Run(), 0);
  // The answer is 2, as many as there are wires without an image. Their places in the list stay
  // empty, so the images keep the order of the wires.
  EXPECT_EQ(unfold->RunTransfer(wires, images, nullptr, 0), 2);
  ASSERT_TRUE(images[1] && !images[2] && !images[3] && images[4]);
  EXPECT_EQ(images[1]->GetCells<ZorEdge>().Size(), 2);
  const ZorListPtrZorVertex ends = images[1]->GetCells<ZorVertex>();
  // The image has two edges, and the order of its vertices isn't known. The greatest distance
  // among all pairs is that of its two ends, as the image is straight.
  double farthest = 0;
  for (const ZorVertex* const first : ends)
    for (const ZorVertex* const second : ends)
      farthest = std::max(farthest, first->GetMathPoint().DistanceTo(second->GetMathPoint()));
  EXPECT_NEAR(farthest, 5.9 * std::hypot(100, 20 / (2 * M_PI)), 1e-2);
  // A second operator on the same skin, torn at the other seam, gets the full area of 2π · 100 ·
  // 50 = 31415.9. It would not if the first had changed the skin.
  const Unfold other = Make(skin);
  Tear(*other, InnerEdges(skin)[2]);
  EXPECT_NEAR(AreaOfBody(Flatten(other)), 31415.9, 1);
}

// The sheet of 100 by 100 rises to 160 / 16 = 10 in its middle, so it can't lie flat without
// distortion. The calls are made in the wrong order on purpose to see how they decline.
TEST_F(Unfolding, MeshAndDistortionAreThereAtTheirTime) {
  ZorBody* const skin =
      BodyOf(MakeSheet([](double u, double v) { return gp_Pnt(100 * u, 100 * v, 160 * u * (1 - u) * v * (1 - v)); }));
  const Unfold unfold = Make(skin);
  int triangles = 0, vertices = 0;
  double first = 0, second = 0, third = 0;
  // Before the run there is no mesh: the call answers 1, and the count of triangles is set to -1.
  EXPECT_EQ(unfold->GetMeshSize(triangles, vertices), 1);
  EXPECT_EQ(triangles, -1);
  ASSERT_EQ(unfold->Run(), 0);
  EXPECT_EQ(unfold->DistributeDistortion(0.5, first, second, third), 1) << "not measured yet";
  ASSERT_EQ(unfold->GetMeshSize(triangles, vertices), 0);
  // A vertex has two parameters, but three coordinates on the flat shell and three on the skin.
  // The arrays must have their full size before the call, which fills them.
  std::vector<double> uv(2 * static_cast<std::size_t>(vertices)), flat(3 * uv.size() / 2), points(flat.size());
  ASSERT_EQ(unfold->GetMeshResult(uv.data(), flat.data(), points.data(), nullptr, nullptr, nullptr), 0);
  EXPECT_NEAR(std::ranges::max(uv), 1, 1e-12);
  EXPECT_NEAR(std::ranges::min(uv), 0, 1e-12);
  EXPECT_EQ(unfold->GetMeshResult(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 1);
  ASSERT_EQ(unfold->ComputeDistortion(-1, first, second, third), 0);
  // The bulge is pressed together at some places and stretched at others, so the two extremes lie
  // on either side of zero.
  EXPECT_LT(first, 0);
  EXPECT_GT(second, 0);
  double here = 0, there = 0;
  // The first two parameters are those of the first vertex, so asking by number and by parameters
  // must give the same value.
  EXPECT_EQ(unfold->GetDistortionForVertex(0, here), 0);
  EXPECT_EQ(unfold->GetDistortionForUV(uv[0], uv[1], there), 0);
  EXPECT_NEAR(here, there, 1e-6);
  EXPECT_EQ(unfold->DistributeDistortion(1.5, first, second, third), 1);
  EXPECT_EQ(first, 0);
}

TEST_F(Unfolding, RefusesWhatCantLieFlat) {
  ZorBody* const box = BodyOf(MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorBody* const skin = BodyOf(MakeHalfCylinder(10, 10));
  ZorBody* const wire = MakePolyline({{0, 0, 0}, {5, 0, 0}});
  ZorListPtrZorCell around;
  // Three faces of the box meet at its first vertex. Their right angles add up to 270 degrees,
  // less than a full turn, so they can't lie flat round it.
  for (ZorFace* const face : box->GetCells<ZorFace>())
    if (face->GetBoundary(0).Locate(box->GetCells(0)[1])) around.Append(face);
  ASSERT_EQ(around.Size(), 3);
  const std::vector<short> senses(3, 1);
  ZorBody* const closedCorner = ZorTopBuilder(Factory).CreateBody(around, senses.data());
  const struct {
    const char* Name;
    ZorBody* Skin;
    const char* Error;
  } cases[] = {{"nothing", nullptr, "TopOpInNull"},
               {"a solid", box, "TopOpInFrFSUInvalidSkin_ERR_7672"},
               {"a wire", wire, "TopOpInFrFSUInvalidSkin_ERR_7672"},
               {"a sharp corner", closedCorner, "TopOpInFrFSUClosedSharpCorner_ERR_7673"},
               {"a sheet", skin, ""}};
  // Making the operator and running it both stand inside ErrorOf, since the error may come from
  // either. An empty key means that the sheet passes.
  for (const auto& [name, body, error] : cases) EXPECT_EQ(ErrorOf([&, it = body] { Make(it)->Run(); }), error) << name;

  // A dome that ends in a point was refused once.
  ZorBody* const dome =
      BodyOf(BRepBuilderAPI_MakeFace(Handle(Geom_Surface)(new Geom_SphericalSurface(gp_Ax3(), 10)), 0, M_PI, 0.5, M_PI / 2, 1e-7)
                 .Face());
  EXPECT_TRUE(Flatten(Make(dome)));
  // The level given here stands for an older behaviour, under which the same dome is refused for
  // its pole.
  ZorTopData old(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(1000)));
  EXPECT_EQ(ErrorOf([&] { Unfold(ZorCreateTopFrFShellUnfold(Factory, &old, dome))->Run(); }),
            "TopOpInFrFSUDegenSurface_ERR_7671");

  // Five times as fine a mesh has too many triangles.
  {
    // The block ends the switch before the tests below. The same skin has just passed without it,
    // so the finer mesh is what makes the run fail.
    const Switch finer("Qel_UnfoldMesh_RefineRatio", "5");
    EXPECT_EQ(ErrorOf([&] { Make(skin)->Run(); }), "TopOpInTooComplexOperation_ERR_6139");
  }

  // Torn along an edge from the corner it lies flat.
  const Unfold unfold = Make(closedCorner);
  ZorListPtrZorCell corners;
  unfold->GetClosedSharpCorners(corners);
  ASSERT_EQ(corners.Size(), 1);
  ZorListPtrZorEdge atCorner, others;
  const ZorListPtrZorEdge inner = InnerEdges(closedCorner);
  // All three inner edges start at the corner, so none is left for the second list.
  unfold->GetEdgesAtClosedSharpCorners(inner, atCorner, others);
  EXPECT_EQ(atCorner.Size(), 3);
  EXPECT_EQ(unfold->ComputeEdgesToTear(0).Size(), 3) << "any one of them leaves the skin in one piece";
  EXPECT_EQ(unfold->ComputeEdgesToTear(1).Size(), 3) << "also when those that must be torn are found anew";
  // The tear lets the corner open: its three faces fill 270 degrees, and the other 90 stay empty.
  // The area is still 3 · 100.
  Tear(*unfold, inner[1]);
  const ZorBody* const flat = Flatten(unfold);
  EXPECT_NEAR(AreaOfBody(flat), 300, 1e-3);
  for (int i = 1; i <= 3; i++) {
    ZorListPtrZorCell images;
    EXPECT_EQ(unfold->GetCellImage(closedCorner->GetCells(2)[i], images, 0), 0);
    EXPECT_EQ(images[1], flat->GetCells(2)[i]);
  }
}

// A box without lid is torn at one of its four corners: the others are to blame, as vertices of the skin that was given.
TEST_F(Unfolding, BlamesCellsOfTheSkinItself) {
  const ZorBody* const solid = BodyOf(MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorListPtrZorCell sides;
  // The lid begins at z = 10, while the bottom and the four sides begin at 0. That leaves five
  // faces, to which the list of senses has to match.
  for (ZorFace* const face : solid->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetLow().Z < 5) sides.Append(face);
  const std::vector<short> senses(5, 1);
  ZorBody* const tray = ZorTopBuilder(Factory).CreateBody(sides, senses.data());
  const Unfold unfold = Make(tray);
  // The first upright edge is torn and the loop ends, as a second tear would leave fewer than
  // three closed corners to blame.
  for (ZorEdge* const edge : InnerEdges(tray))
    if (std::abs(edge->GetStartVertex()->GetMathPoint().Z - edge->GetEndVertex()->GetMathPoint().Z) > 5) {
      Tear(*unfold, edge);
      break;
    }
  try {
    // The line after this is reached only when no error comes, and it fails the test then.
    unfold->Run();
    ADD_FAILURE() << "three corners are closed";
  } catch (ZorXHContext& caught) {
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    static_cast<ZorTopOpInError*>(caught.Get())->GetDiagnosisList(diagnoses, 1);
    ASSERT_EQ(diagnoses.Size(), 1);
    ZorListPtrZorBody blamed, others;
    diagnoses[1]->GetLocation(blamed, others, 0);
    const ZorListPtrZorCell corners = blamed[1]->GetCells(0);
    EXPECT_EQ(corners.Size(), 3);
    // The skin is torn before it is laid flat, so corners of a torn copy could be reported. Those
    // that a caller can use belong to the tray itself.
    for (const ZorCell* const corner : corners) EXPECT_TRUE(tray->Contains(corner));
  }
}

// Round the middle of a map that is folded twice all creases are sharp, and yet its four pieces make one turn together.
TEST_F(Unfolding, MapsFoldedTwiceLieFlat) {
  // Two creases lie in one plane, bent by an angle; the others lean so that the angles beside them add up to half a turn.
  constexpr double bend = 0.6, along = 0.3, size = 10;
  // All four ends are at the distance size. The angle at the middle is acos(0.3) = 72.54 degrees
  // beside the first crease and acos(-0.3) = 107.46 beside the third, because up · sin(bend) makes
  // up for what cos(bend) lacks. Together the four make 360 degrees.
  const double up = along * std::tan(bend / 2), across = std::sqrt(1 - along * along - up * up);
  const gp_Pnt ends[] = {{size, 0, 0},
                         {size * along, size * across, size * up},
                         {-size * std::cos(bend), 0, -size * std::sin(bend)},
                         {size * along, -size * across, size * up}};
  BRepBuilderAPI_Sewing sewing;
  // The four triangles are made one by one, and sewing joins them along their common creases.
  // Without it there would be no inner edges.
  for (int i = 0; i < 4; i++)
    sewing.Add(BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon(gp_Pnt(), ends[i], ends[(i + 1) % 4], true).Wire()).Face());
  sewing.Perform();
  ZorBody* const map = BodyOf(sewing.SewedShape());
  ASSERT_EQ(InnerEdges(map).Size(), 4);
  // No tear is set: although the middle vertex is closed, its angles make exactly one turn, so it
  // must not be taken for a closed sharp corner.
  const ZorBody* const flat = Flatten(Make(map));
  const std::vector<double> lengths = LengthsOf(flat), expected = LengthsOf(map);
  for (std::size_t i = 0; i < lengths.size(); i++) EXPECT_NEAR(lengths[i], expected[i], 1e-5);
}

// A ramp of more than a turn lies on itself: a warning, or an error when somebody asks for it. So does a steep ring that isn't
// torn: it winds twice round its middle, and its borders don't even cross.
TEST_F(Unfolding, WarnsOfASkinThatCoversItself) {
  const auto makeRamp = [&](double turns) {
    TColgp_Array2OfPnt points(1, 61, 1, 5);
    for (int i = 1; i <= 61; i++)
      for (int k = 1; k <= 5; k++) {
        // The ramp is 61 points long and 5 wide, at radii from 50 to 90, and climbs by 10 in a
        // turn, so it doesn't touch itself in space. With 1.2 turns it ends at 432 degrees and
        // covers 72 of them twice when flat; with 0.8 it ends at 288.
        const double angle = (i - 1) / 60.0 * turns * 2 * M_PI, radius = 40 + 10 * k;
        points(i, k) = gp_Pnt(radius * std::cos(angle), radius * std::sin(angle), 5 * angle / M_PI);
      }
    return BodyOf(BRepBuilderAPI_MakeFace(GeomAPI_PointsToBSplineSurface(points).Surface(), 1e-7).Face());
  };
  const auto warningOn = [&](ZorBody* skin) {
    const Unfold unfold = Make(skin);
    // The mode has to be set before the run, or no warning would be kept for the question that
    // follows.
    unfold->SetWarningMode(701);
    EXPECT_TRUE(Flatten(unfold));
    ZorTopOpInError* const warning = unfold->GetWarning();
    if (!warning) return std::string();
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    warning->GetDiagnosisList(diagnoses, 1);
    // The key is copied into a string before Flush, so it can be returned after the warning is
    // gone.
    const std::string key = diagnoses[1]->GetMsgId();
    warning->Flush();
    return key;
  };
  // The radius grows by just 10 over a height of 100. Unrolled along a tear it would fill a sector
  // of some 36 degrees, so the untorn ring is far from any flat shape.
  const TopoDS_Shape ring = BRepPrimAPI_MakeCone(90, 100, 100).Shape();
  EXPECT_EQ(warningOn(BodyOf(TopExp_Explorer(ring, TopAbs_FACE).Current())), "TopOpInFrFSUSelfIntersectingResult_ERR_7675");
  ZorBody* const ramp = makeRamp(1.2);
  EXPECT_EQ(warningOn(makeRamp(0.8)), "");
  EXPECT_EQ(warningOn(ramp), "TopOpInFrFSUSelfIntersectingResult_ERR_7675");
  {
    // Switches must not overlap, since the end of either also removes the debug mode that both
    // need. The block ends this one before the next begins.
    const Switch unchecked("Qbo_FrFSU_DONT_CheckSelfInters");
    EXPECT_EQ(warningOn(ramp), "");
  }
  const Switch checked("Qbo_FrFSU_CheckSelfInters");
  EXPECT_EQ(ErrorOf([&] { Flatten(Make(ramp)); }), "TopOpInFrFSUSelfIntersectingResult_ERR_7675");
}
