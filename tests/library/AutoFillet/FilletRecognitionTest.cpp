/*
 * Checks fillet recognition on small solids whose contact points, ball centres and counts of edges
 * can be worked out by hand. The fixture turns an Open CASCADE shape into a persistent body, has
 * the tool make a shell from it and lets that shell create its poly-lines; several tests then have
 * the lines segmented and their points paired into couples. Tool, generator and segmentations are
 * shared fixture state, so radii have to be chosen before recognition starts, and the
 * segmentations have to stay alive while couples are searched. Couples come back as raw pointers
 * that the tests delete themselves.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakeHalfSpace.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeWedge.hxx>
#include <GC_MakeArcOfCircle.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Pln.hxx>
#include <random>

#include "../AutoBase/RecognitionFixture.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFillet3XReconvergerConstructor.h"
#include "AutoFillet/ZorAutoFilletBuildableObjectsGenerator.h"
#include "AutoFillet/ZorAutoFilletCollidablePolyhedron.h"
#include "AutoFillet/ZorAutoFilletFindOffsetCouples.h"
#include "AutoFillet/ZorAutoKeepFaceWorkBodyCreator.h"
#include "Registration/ZorBrindleLoad.h"
#include "ZorAutoFilletScan.h"
#include "topology/ZorTopOperator.h"

// From a body to poly-lines and couples, as a run does it.
class FilletRecognition : public Recognition {
 protected:
  FilletRecognition() { Oracle.ActivateOracleSwitch(1); }

  // Gives null unless the body yields exactly one shell, so callers assert the result before they
  // use it. The first iBrokenSupports supports are spoilt on purpose, to see how the creation of
  // poly-lines copes with supports that fail; the count must not exceed the number of supports.
  std::unique_ptr<ZorAutoFilletShell> Recognise(const TopoDS_Shape& iShape, double iRadius, int iBrokenSupports = 0) {
    // The first radius is for convex edges, the second for concave ones. A test that leaves
    // ConcaveRadius at 0 gets the same ball for both.
    Tool.SetRadii(iRadius, ConcaveRadius > 0 ? ConcaveRadius : iRadius, 0);
    Tool.SetRadiusData({});
    ZorPersistentBody* const body = Cells.CreatePersistentBody(&Context, ZorCreateBodyFromShape(Factory.get(), iShape));
    body->CreateCellsFromZorBody(&Context);
    const std::unique_ptr<ZorAutoWorkBodyCreator> creator = Tool.CreateWorkBodyCreator();
    creator->SetInputBody(body);
    ZorListPtr<ZorAutoBaseAtomicOperation> shells;
    creator->CreateAtomicOperations(shells);
    if (shells.Size() != 1) return nullptr;
    std::unique_ptr<ZorAutoFilletShell> shell(shells[1]->AsFilletShell());
    // This has to stand between the making of the shell and CreatePolyLines: the supports are
    // known by now, but their faces have not yet been used for poly-lines. Supports count from 1,
    // and with the default of 0 the loop does nothing.
    for (int i = 1; i <= iBrokenSupports; i++)
      for (const ZorPersistentFace* const face : shell->GetPolyLineSupport(i)->GetFaces())
        face->GetFaceRepresentation(&Context, shell->GetPersistentSkin())->RemoveAttribute(ZorAttributeId.ZorFaceAutoBaseAttr);
    shell->CreatePolyLines(Oracle.ReadProgressBar(), 1, body, false, nullptr);
    return shell;
  }
  // The returned list holds bare pointers into the Segmentations member, which stays the owner.
  // The pointers are good only as long as the fixture keeps those segmentations, so don't delete
  // them through the list.
  ZorListPtrZorAutoBasePolyLineSegmentation GetSegmentations(const ZorAutoFilletShell& iShell) {
    Generator.SetTool(&Tool);
    Generator.GetPolyLineSegmentations(iShell, Segmentations, false);
    ZorListPtrZorAutoBasePolyLineSegmentation all;
    for (const auto& segmentation : Segmentations) all.Append(segmentation.get());
    return all;
  }

  // Recognise reads this, so set it before that call. Each test gets a fresh fixture, hence a
  // value set in one test does not reach the next.
  double ConcaveRadius = 0;  // 0: as the convex one
  // Declared before Generator, which is handed a pointer to it: members are destroyed in reverse
  // order, so the tool outlives the generator.
  ZorAutoConstantFilletTool Tool{&Oracle};
  ZorAutoFilletBuildableObjectsGenerator Generator{&Oracle};
  ZorAutoBasePolyLineSegmentation::List Segmentations;
};

TEST_F(FilletRecognition, FrontiersOfACubeRunOneRadiusInsideItsEdges) {
  const auto shell = Recognise(MakeBox({0, 0, 0}, {100, 100, 100}), 10);
  ASSERT_TRUE(shell);
  ASSERT_EQ(shell->GetNumberOfPolyLines(), 6);
  for (int i = 1; i <= 6; i++) {
    const ZorAutoBasePolyLine& line = *shell->GetPolyLine(i);
    EXPECT_TRUE(line.IsClosed());
    for (int j = 1; j <= line.GetNbPolyPoints(); j++) {
      ZorMathPoint point;
      // After sorting, gaps[0] tells that the point lies on a face and gaps[1] how far it is from
      // the nearest edge. For example (10, 37, 100) gives gaps 10, 37 and 0, sorted 0, 10, 37: on
      // the top face, one radius inside its edge. Near a corner (10, 10, 100) gives 0, 10, 10 and
      // passes as well.
      line.GetPolyPoint(j)->GetPoint(point);
      // On a face one coordinate is at its end; the nearest end of the others is the edge.
      double gaps[3] = {std::min(point.X, 100 - point.X), std::min(point.Y, 100 - point.Y), std::min(point.Z, 100 - point.Z)};
      std::sort(gaps, gaps + 3);
      EXPECT_NEAR(gaps[0], 0, 1e-9);
      EXPECT_NEAR(gaps[1], 10, 0.01);
      EXPECT_TRUE(line.GetPolyPoint(j)->GetFilletCollidingSupport());
      EXPECT_EQ(line.GetPolyPoint(j)->GetFilletSide(), 1);
    }
  }
}

TEST_F(FilletRecognition, SupportsThatFailAreLeftOut) {
  struct Receiver : ZorTopOperator {
    using ZorTopOperator::ZorTopOperator;
  } receiver(Factory.get());
  receiver.SetWarningMode(701);
  // The receiver has to be in place before Recognise, so that a warning raised there can be
  // fetched from it once it has been sent.
  Oracle.SetMasterOperator(&receiver);
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {100, 60, 40});
  // One of the six supports is broken: the other five still get their poly-lines, and the loss is
  // told by a warning, not by a recognition error.
  const auto without = Recognise(box, 5, 1);
  ASSERT_TRUE(without);
  EXPECT_EQ(without->GetNumberOfPolyLines(), 5);
  EXPECT_FALSE(without->GetRecognitionError());
  Oracle.ReallySendWarnings();
  const auto warning = ZorHandle<ZorTopOpInError>::Adopt(receiver.GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetMsgId(), "TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128");

  // A box has six supports, so now none is left. The shell itself is still returned, with no
  // poly-lines and with the error set; null would mean something else, that there was not exactly
  // one shell.
  const auto none = Recognise(box, 5, 6);
  ASSERT_TRUE(none);
  EXPECT_EQ(none->GetNumberOfPolyLines(), 0);
  EXPECT_TRUE(none->GetRecognitionError());
}

// However often a place is looked at, each obstacle counts once.
TEST_F(FilletRecognition, DeepestContactWithAnObstacleStays) {
  const auto shell = Recognise(MakeBox({0, 0, 0}, {100, 100, 100}), 10);
  ASSERT_TRUE(shell);
  ZorListPtrZorAutoBasePolyLineSupport supports;
  for (int i = 1; i <= shell->GetNumberOfPolyLineSupports(); i++) supports.Append(shell->GetPolyLineSupport(i));
  const ZorAutoFilletObstacles obstacles(&Oracle, supports, 0.1, 50);
  ZorAutoFilletCollidablePolyhedron collidable(
      &Oracle, obstacles, static_cast<ZorAutoBasePolyLineSupportConnexion*>(shell->GetCreationData()), supports[1]);
  ZorAutoFilletStructuringElement element;
  element.Support = supports[1];
  element.Face = supports[1]->GetFaces()[1]->GetFaceRepresentation(&Context, shell->GetPersistentSkin());
  supports[1]->GetPolyLines()[1]->GetPolyPoint(1)->GetNormal(element.Normal);
  // Normals point into the matter, so going 50 against the normal from the middle of the cube ends
  // in the middle of the face: the normal (0, 0, -1) gives (50, 50, 100).
  const ZorMathPoint centre = ZorMathPoint(50, 50, 50) - 50 * element.Normal;
  // Shifting the coordinates round gives a unit vector at right angles to the normal only because
  // the cube's faces are parallel to the axes: (0, 0, -1) becomes (0, -1, 0). A normal such as (1,
  // 1, 1) would map to itself.
  const ZorMathVector toEdge(element.Normal.Y, element.Normal.Z, element.Normal.X);

  ZorListPtrZorAutoBaseCollision collisions;
  // The ball of radius 10 reaches past an edge that is gap away by 10 - gap, so 4 gives 6 and 2
  // gives 8. The last round goes back to the gap of 4 but still expects 8, because the list is
  // carried from round to round and the shallower contact must neither replace the deeper one nor
  // be added beside it.
  for (const auto& [gap, depth] : {std::pair(4., 6.), std::pair(2., 8.), std::pair(4., 8.)}) {
    element.Point = centre + (50 - gap) * toEdge;
    EXPECT_TRUE(collidable.Collide(&element, collisions, true));
    ASSERT_EQ(collisions.Size(), 1);
    EXPECT_NEAR(collisions[1]->AsFilletCollision()->Penetration, depth, 0.01);
  }
  delete collisions[1];
}

// A prism over a drop: its walls go on smoothly round the end, and meet in one sharp edge.
static TopoDS_Shape MakeDrop() {
  // Both points lie on the circle of radius 20 about the origin, as 10² + 300 = 400, and the lines
  // from the tip touch it there: (30, -17.32) · (10, 17.32) = 0. That tangency makes the walls
  // smooth. At the tip each line leans 30 degrees from the axis, since 20 / 40 = sin 30°, which
  // the test relies on. The arc runs through (-20, 0), the far side of the circle.
  const gp_Pnt tip(40, 0, 0), left(10, 10 * std::sqrt(3.), 0), right(10, -10 * std::sqrt(3.), 0);
  BRepBuilderAPI_MakeWire drop(BRepBuilderAPI_MakeEdge(tip, left),
                               BRepBuilderAPI_MakeEdge(GC_MakeArcOfCircle(left, gp_Pnt(-20, 0, 0), right).Value()),
                               BRepBuilderAPI_MakeEdge(right, tip));
  return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(drop.Wire()).Face(), gp_Vec(0, 0, 30)).Shape();
}

TEST_F(FilletRecognition, SharpEdgesInsideOfASmoothSupportAreFound) {
  const auto shell = Recognise(MakeDrop(), 3);
  ASSERT_TRUE(shell);
  // Top, bottom and one wall: the two flat sides and the round end join smoothly and count as a
  // single support, though they are three faces.
  ASSERT_EQ(shell->GetNumberOfPolyLineSupports(), 3);
  int sides = 0;
  for (int i = 1; i <= 3; i++) sides += shell->GetPolyLineSupport(i)->GetNbConfrontationSides();
  EXPECT_EQ(sides, 2);
  ZorListPtrZorAutoBasePolyPointCouple couples;
  Generator.FindCouples(shell.get(), GetSegmentations(*shell), couples, ZorAutoFilletBuildableObjectsGenerator::Bitangent,
                        nullptr);
  int inside = 0;
  for (const ZorAutoBasePolyPointCouple* const couple : couples) {
    // Couples between two different supports belong to the rims at top and bottom. Only at the
    // sharp edge of the drop can both points lie on the same support.
    if (couple->GetPoint(1)->GetPolyLineSupport() != couple->GetPoint(2)->GetPolyLineSupport()) continue;
    inside++;
    // The ball touches the walls at the distance r / tan 30 deg from their edge.
    for (const int side : {1, 2}) {
      ZorMathPoint point;
      couple->GetPoint(side)->GetPoint(point);
      // The edge stands upright at (40, 0), so Z plays no part in the distance. With r = 3 it is 3
      // · √3, about 5.196.
      EXPECT_NEAR(std::hypot(40 - point.X, point.Y), 3 * std::sqrt(3.), 0.05);
    }
  }
  // Without this the test would pass when no couple is found at the sharp edge, as the distances
  // above would never be checked.
  EXPECT_GT(inside, 5);
  for (const ZorAutoBasePolyPointCouple* const couple : couples) delete couple;
}

// The solid between planes that touch a sphere of radius 50 in these directions.
static TopoDS_Shape MakePolyhedron(const std::vector<gp_Dir>& iDirections) {
  TopoDS_Shape solid = MakeBox({-200, -200, -200}, {200, 200, 200});
  for (const gp_Dir& direction : iDirections) {
    const gp_Pnt touched(50 * gp_Vec(direction).XYZ());
    const TopoDS_Face plane = BRepBuilderAPI_MakeFace(gp_Pln(touched, direction)).Face();
    // The half space is the one that holds the reference point, here 1 beyond the plane on the
    // outer side, so the cut keeps the side with the origin. A point on the inner side would
    // remove the body instead.
    solid = Cut(solid, BRepPrimAPI_MakeHalfSpace(plane, touched.Translated(direction)).Solid());
  }
  return solid;
}

// Poly-lines = faces, bones = edges, joints = vertices.
TEST_F(FilletRecognition, SkeletonOfAPolyhedronHasItsEdgesAndVertices) {
  // The cutter of the L sticks out by 1 on its open sides, so that no faces of the two boxes
  // coincide. The L has 8 faces, 18 edges and 12 vertices, and the only concave edge among these
  // shapes.
  std::vector<std::pair<std::string, TopoDS_Shape>> cases = {
      {"box", MakeBox({0, 0, 0}, {100, 60, 40})},
      {"triangular prism", BRepPrimAPI_MakeWedge(100, 60, 80, 0).Shape()},
      {"frustum", BRepPrimAPI_MakeWedge(100, 60, 80, 20, 10, 70, 60).Shape()},
      {"L", Cut(MakeBox({0, 0, 0}, {100, 100, 100}), MakeBox({40, 40, -1}, {101, 101, 101}))},
      {"tetrahedron", MakePolyhedron({{1, 1, 1}, {1, -1, -1}, {-1, 1, -1}, {-1, -1, 1}})},
  };
  // The loops give 2 · 2 · 2 = 8 directions for the octahedron and 4 · 3 = 12 for the
  // dodecahedron, one for each face. Their lengths don't matter, as gp_Dir normalises them.
  std::vector<gp_Dir> octahedron, dodecahedron;
  for (const double x : {-1, 1})
    for (const double y : {-1, 1}) {
      for (const double z : {-1, 1}) octahedron.emplace_back(x, y, z);
      const double golden = (1 + std::sqrt(5.)) / 2;
      dodecahedron.insert(dodecahedron.end(), {{0, x, y * golden}, {x, y * golden, 0}, {y * golden, 0, x}});
    }
  cases.emplace_back("octahedron", MakePolyhedron(octahedron));
  cases.emplace_back("dodecahedron", MakePolyhedron(dodecahedron));
  // The fixed seed repeats the same solids from run to run with the same build. Three normally
  // distributed coordinates give directions without a preferred axis.
  std::mt19937 random(1);
  std::normal_distribution<double> coordinate;
  for (int i = 0; i < 6; i++) {  // closed by a tetrahedron, so that none is endless
    std::vector<gp_Dir> directions = {{1, 1, 1}, {1, -1, -1}, {-1, 1, -1}, {-1, -1, 1}};
    // The solids grow from 4 + 3 = 7 planes in the first round to 4 + 8 = 12 in the last.
    for (int k = 0; k < 3 + i; k++) directions.emplace_back(coordinate(random), coordinate(random), coordinate(random));
    cases.emplace_back("random " + std::to_string(i), MakePolyhedron(directions));
  }
  for (const auto& [name, shape] : cases) {
    SCOPED_TRACE(name);
    // The indexed maps hold a shared sub-shape once, however many faces use it. A box thus counts
    // 6 faces, 12 edges and 8 vertices, although each of its edges is reached from two faces.
    TopTools_IndexedMapOfShape faces, edges, vertices;
    TopExp::MapShapes(shape, TopAbs_FACE, faces);
    TopExp::MapShapes(shape, TopAbs_EDGE, edges);
    TopExp::MapShapes(shape, TopAbs_VERTEX, vertices);
    const auto shell = Recognise(shape, 1);
    ASSERT_TRUE(shell);
    EXPECT_EQ(shell->GetNumberOfPolyLines(), faces.Extent());
    const ZorListPtrZorAutoBasePolyLineSegmentation all = GetSegmentations(*shell);
    ZorListPtrZorAutoBasePolyPointCouple couples;
    Generator.FindCouples(shell.get(), all, couples, ZorAutoFilletBuildableObjectsGenerator::Bitangent, nullptr);
    // Thinning out comes before the extract couples are made, since those are built from whatever
    // couples are left in the list.
    Generator.RemoveNonNearestCouples(all, 1, couples);
    ZorListPtr<ZorAutoBasePolyLineExtractCouple> extractCouples;
    Generator.CreatePolyLineExtractCouples(
        *shell, all, couples,
        [this](ZorAutoBasePolyPointCouple* couple) { return new ZorAutoBasePolyLineExtractCouple(&Oracle, couple->GetKind()); },
        extractCouples);
    // The point couples have done their work once the extract couples exist, and nothing below may
    // use them. The extract couples are needed longer, until the bones and joints of the skeleton
    // have been counted.
    for (const ZorAutoBasePolyPointCouple* const couple : couples) delete couple;
    ZorListPtr<ZorAutoBasePolyLineExtractContainer> containers;
    // The containers are got from the poly-lines and are not deleted here, so the shell has to
    // stay alive while the skeleton is built from them.
    for (int i = 1; i <= shell->GetNumberOfPolyLines(); i++) containers.Append(shell->GetPolyLine(i)->GetExtractContainer());
    ZorAutoBaseSkeleton skeleton(&Oracle);
    ZorAutoBaseSkeletonBuilder(&Oracle).CreateSkeleton(containers, extractCouples, skeleton);
    EXPECT_EQ(skeleton.GetBones().size(), edges.Size());
    EXPECT_EQ(skeleton.GetJoints().size(), vertices.Size());
    for (const ZorAutoBasePolyLineExtractCouple* const couple : extractCouples) delete couple;
  }
}

// The ball lies in the matter of a convex edge, outside of a concave one; it touches both points.
TEST_F(FilletRecognition, CouplesLieAcrossTheirEdgeOnTheSideOfTheBall) {
  const auto shell = Recognise(Cut(MakeBox({0, 0, 0}, {100, 100, 100}), MakeBox({40, 40, -1}, {101, 101, 101})), 5);
  ASSERT_TRUE(shell);
  ZorListPtrZorAutoBasePolyPointCouple couples;
  Generator.FindCouples(shell.get(), GetSegmentations(*shell), couples, ZorAutoFilletBuildableObjectsGenerator::Bitangent,
                        nullptr);
  int concave = 0;
  for (const ZorAutoBasePolyPointCouple* const couple : couples) {
    ZorMathPoint points[2];
    ZorMathVector normals[2];
    for (const int side : {0, 1}) {
      couple->GetPoint(side + 1)->GetPoint(points[side]);
      couple->GetPoint(side + 1)->GetNormal(normals[side]);
    }
    // The sign turns the way to the centre round for a concave edge. At the convex edge x = y = 0
    // the points (5, 0) and (0, 5) both lead along their normals to (5, 5). At the concave edge x
    // = y = 40 the points (45, 40) and (40, 45), with normals (0, -1) and (-1, 0), lead against
    // them to (45, 45).
    const double radius = 5. * couple->GetOrientation();
    const ZorMathVector apart = (points[0] + radius * normals[0]) - (points[1] + radius * normals[1]);
    const ZorMathDirection along(normals[0] ^ normals[1]);
    EXPECT_LT(std::abs(apart * along), 5);  // as far as points along the edge don't stand face to face
    // What is left after taking away the part along the edge is the error across it; there both
    // points must lead to the same centre.
    EXPECT_LT((apart - (apart * along) * along).Norm(), 0.02);
    // The ball of radius 5 touches the concave walls at (45, 40) and (40, 45), so X + Y is 85 at
    // both. The minimum rules out points elsewhere with the same sum, such as (0, 85) on an outer
    // wall.
    const bool isAtConcaveEdge = std::abs(points[0].X + points[0].Y - 85) < 0.1 && std::min(points[0].X, points[0].Y) > 39.9;
    EXPECT_EQ(couple->GetOrientation(), isAtConcaveEdge ? -1 : 1);
    concave += isAtConcaveEdge;
  }
  EXPECT_GT(concave, 0);
  for (const ZorAutoBasePolyPointCouple* const couple : couples) delete couple;
}

// Three convex edges meet at a corner of the cube, three concave ones in its notch: each corner has its own ball, to which the
// couples along all three edges lead.
TEST_F(FilletRecognition, EachConvexityIsCoupledByItsOwnBall) {
  constexpr double convex = 8, concave = 5;
  // Two unequal radii make a mix-up visible: with the same radius for both, a couple made with the
  // wrong ball would still pass.
  ConcaveRadius = concave;
  const auto shell = Recognise(Cut(MakeBox({0, 0, 0}, {100, 100, 100}), MakeBox({50, 50, 50}, {101, 101, 101})), convex);
  ASSERT_TRUE(shell);
  ZorAutoFillet3XReconvergerCoupleFinder finder(&Oracle, &Tool);
  finder.SetSegmentations(GetSegmentations(*shell));
  ZorListPtrZorAutoBasePolyPointCouple couples;
  finder.Run(couples);
  // The first ball sits in the matter at the cube's corner (0, 0, 0), the second in the open space
  // of the notch, whose inner corner is (50, 50, 50). Each is one radius away from three faces.
  const ZorMathPoint balls[2] = {{convex, convex, convex}, {50 + concave, 50 + concave, 50 + concave}};
  double nearest[2][3];
  // An edge along which no couple is found keeps this huge value and so fails the comparison at
  // the end.
  for (double(&ofBall)[3] : nearest) std::ranges::fill(ofBall, 1e300);
  for (const ZorAutoBasePolyPointCouple* const couple : couples) {
    const double radius = couple->GetOrientation() > 0 ? convex : -concave;
    ZorMathPoint centres[2];
    ZorMathVector normals[2];
    for (const int side : {0, 1}) {
      couple->GetPoint(side + 1)->GetPoint(centres[side]);
      couple->GetPoint(side + 1)->GetNormal(normals[side]);
      centres[side] = centres[side] + radius * normals[side];
    }
    // The cross product needs no normalising here, as faces that meet in this shape are at right
    // angles and it already has length 1.
    const ZorMathVector along = normals[0] ^ normals[1], apart = centres[0] - centres[1];
    EXPECT_LT((apart - (apart * along) * along).Norm(), 0.02);
    // The edge is parallel to one axis, so one component is ±1 and the others are 0: normals along
    // X and Y give Z, which is axis 2.
    const int axis = std::abs(along.X) > 0.5 ? 0 : std::abs(along.Y) > 0.5 ? 1 : 2;
    double& distance = nearest[couple->GetOrientation() > 0 ? 0 : 1][axis];
    distance = std::min(distance, centres[0].DistanceTo(balls[couple->GetOrientation() > 0 ? 0 : 1]));
    delete couple;
  }
  for (const int axis : {0, 1, 2}) {
    // On each of the three edges some couple must have its centre within one radius of the
    // corner's ball; the rest may lie anywhere along the edge.
    EXPECT_LT(nearest[0][axis], convex);
    EXPECT_LT(nearest[1][axis], concave);
  }
}

// A slot 14 wide is filled by the fillets of its concave edges, or not: the convex ones have no say in it.
TEST_F(FilletRecognition, WallsOfASlotAreMeasuredByTheConcaveRadius) {
  const TopoDS_Shape slotted = Cut(MakeBox({0, 0, 0}, {100, 100, 50}), MakeBox({43, -1, 20}, {57, 101, 51}));
  // The same two radii, swapped. A concave 8 fills the slot, as 16 > 14, and a concave 5 does not,
  // as 10 < 14, though the convex 8 beside it would. Elsewhere the part is at least 20 thick, more
  // than the 16 that the larger ball spans, so no other walls can bring in a couple.
  for (const auto& [convex, concave] : {std::pair(5., 8.), std::pair(8., 5.)}) {
    ConcaveRadius = concave;
    const auto shell = Recognise(slotted, convex);
    ASSERT_TRUE(shell);
    ZorListPtrZorAutoBasePolyPointCouple couples;
    Generator.FindCouples(shell.get(), GetSegmentations(*shell), couples, ZorAutoFilletBuildableObjectsGenerator::Wall, nullptr);
    EXPECT_EQ(couples.Size() > 0, 2 * concave > 14) << concave;
    for (const ZorAutoBasePolyPointCouple* const couple : couples) delete couple;
  }
}

// The image of a face is fine only where the balls of an edge need it: the floor of a slot has walls beside it and open ends.
TEST_F(FilletRecognition, EdgesAreToldApartByTheBallsThatRoundThem) {
  ConcaveRadius = 5;
  // The slot is 12 wide, from y = 5 to 17, and its floor lies at z = 10. Its walls meet the floor
  // in concave edges, while the floor ends in convex ones at x = 0 and x = 40.
  const auto shell = Recognise(Cut(MakeBox({0, 0, 0}, {40, 22, 20}), MakeBox({-1, 5, 10}, {41, 17, 21})), 2);
  ASSERT_TRUE(shell);
  const ZorListPtrZorAutoBasePolyLineSupport& supports = shell->GetPolyLineSupportSet()->GetSupports();
  const ZorAutoFilletObstacles obstacles(&Oracle, supports, 0.1, 50);
  int floors = 0;
  for (ZorAutoBasePolyLineSupport* const support : supports) {
    const ZorAutoFilletCollidablePolyhedron collidable(
        &Oracle, obstacles, static_cast<ZorAutoBasePolyLineSupportConnexion*>(shell->GetCreationData()), support);
    const ZorMathPoint middleOfFloor(20, 11, 10);
    double distances[2] = {0, 0};  // to convex and concave edges
    // The comparison serves as an index: 0 for convex edges, 1 for those with the concave radius
    // of 5. A support without edges of one kind keeps 0 there and is not taken for the floor.
    for (const auto& edges : collidable.GetEdges()) distances[edges.Radius == 5] = edges.GetDistance(middleOfFloor);
    // From the middle of the floor it is 20 to the open ends and 6 to the walls. A slot wall
    // shares the 6, but its top edge is only hypot(6, 10), about 11.7, away, so the floor alone
    // meets both conditions.
    floors += std::abs(distances[0] - 20) < 0.01 && std::abs(distances[1] - 6) < 0.01;
  }
  EXPECT_EQ(floors, 1);
}

TEST_F(FilletRecognition, PreviewShowsTracksAndBordersThatStay) {
  const auto shell = Recognise(MakeBox({0, 0, 0}, {100, 60, 40}), 5);
  ASSERT_TRUE(shell);
  // GetSegmentations usually hands over the tool, but this test does not call it and has to do so
  // itself.
  Generator.SetTool(&Tool);
  Generator.SetAtomicOperations(ZorListPtr<ZorAutoBaseAtomicOperation>(shell.get()));
  ZorListPtr<ZorAutoBaseScan> scans;
  Generator.ComputePreviewScans(scans, nullptr);
  ASSERT_EQ(scans.Size(), 2);
  EXPECT_EQ(scans[1]->GetType(), 0);
  EXPECT_EQ(scans[2]->GetType(), 4);
  EXPECT_TRUE(scans[1]->GetAsAutoFilletScan());
  // A box has six poly-lines, one for each face, which sets the lower bound.
  EXPECT_GE(scans[1]->GetNumberOfScans(), 6);
  for (const ZorAutoBaseScan* const scan : scans) delete scan;
}

// Walls and slots that one ball fills.
TEST_F(FilletRecognition, FacesTwoRadiiApartAreCoupled) {
  const double radius = 5;
  const auto count = [&](double thickness, double convex, double concave) {
    // A pipe: its two sides are on one axis, with matter between them.
    const TopoDS_Shape pipe = Cut(MakeCylinder({0, 0, 0}, 30, 50), MakeCylinder({0, 0, -1}, 30 - thickness, 52));
    ZorBody* const body = ZorCreateBodyFromShape(Factory.get(), pipe);
    ZorAutoFilletFindOffsetCouples finder(&Oracle, body, convex, concave);
    EXPECT_TRUE(finder.Run());
    // Both sides of the pipe go into one list, which is then passed as both arguments, so the
    // outer and inner face can be matched without telling which is which. The flat ends are left
    // out.
    ZorListPtrZorFace cylinders;
    for (ZorFace* const face : body->GetCells<ZorFace>())
      if (face->GetSurface()->IsATypeOf(ZorType::Cylinder)) cylinders.Append(face);
    return finder.AreCoupled(cylinders, cylinders);
  };
  // Matter lies between the two sides, so the convex radius decides: 2 · 5 equals the thickness of
  // 10. With the radii swapped the concave 5 must not count, and with a wall only 0.01 thicker the
  // faces are no longer two radii apart.
  EXPECT_TRUE(count(2 * radius, radius, 1));
  EXPECT_FALSE(count(2 * radius, 1, radius));
  EXPECT_FALSE(count(2 * radius + 0.01, radius, 1));
}
