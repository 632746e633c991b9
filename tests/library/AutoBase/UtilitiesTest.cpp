/*
 * Asks a utilities object questions about small bodies whose answers can be worked out by hand.
 * They range from packing, cloning and releasing cells to directions, fillets and sharpness, and
 * on to the ordering of edges and the growing of face sets. The fixture holds the factory, context
 * and oracle that the utilities need, with helpers that build shapes or find a cell by its
 * position. Tests mostly build a body, pick cells from it and compare the result with exact
 * lengths, areas or counts. Lists of cells count from 1.
 */
#include "AutoBase/ZorAutoBaseUtilities.h"

#include <gtest/gtest.h>

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeHalfSpace.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "engine/ZorEngineBridge.h"
#include "geometry/ZorQelAttribute.h"
#include "search/ZorTopPropagationEdge.h"
#include "support/Bodies.h"
#include "support/Solids.h"
#include "topology/ZorCloneManager.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorTopTools.h"

namespace {

// An attribute without content, to be put on a cell and found again by its id. Id and Definition
// are shared by all marks, and Id must be initialised before a mark is used.
class Mark : public ZorQelAttribute {
 public:
  static ZorQelAttrId Id;
  static ZorQelAttributeDef Definition;
  const ZorQelAttrId& GetQelAttrId() const override { return Id; }
  ZorQelAttributeDef& GetAttributeDef() const override { return Definition; }
};
ZorQelAttrId Mark::Id;
ZorQelAttributeDef Mark::Definition;

class Utilities : public testing::Test {
 protected:
  TestFactory Factory = MakeFactory();
  // The order of these members matters: the context needs the factory, the oracle needs the
  // context, and the utilities need both. They are built from top to bottom and destroyed in
  // reverse.
  ZorAutoBaseThreadContext Context{Factory.get()};
  ZorTopOracle Oracle{nullptr, ZorGetTolerance(Factory.get()), &Context, nullptr};
  ZorAutoBaseUtilities Asked{&Oracle, &Context};

  // Compares with the one point that the face itself names as its inside, not with the whole face.
  // The caller must give that point to within 0.1, which is the middle for the rectangles here.
  // Null if no face matches.
  ZorFace* FaceAt(const ZorBody* iBody, const ZorMathPoint& iPoint) {
    for (ZorFace* const face : iBody->GetCells<ZorFace>())
      if (face->GetSurface()->EvalPoint(face->GetInsideParam()).DistanceTo(iPoint) < 0.1) return face;
    return nullptr;
  }
  ZorVertex* VertexAt(const ZorBody* iBody, const ZorMathPoint& iPoint) {
    for (ZorVertex* const vertex : iBody->GetCells<ZorVertex>())
      if (vertex->GetMathPoint().DistanceTo(iPoint) < 1e-6) return vertex;
    return nullptr;
  }
  // A box of 10 x 20 x 30 with a fillet of 2 mm along z, between the far x and y.
  ZorBody* MakeFilletedBox() {
    const TopoDS_Shape box = ::MakeBox(gp_Pnt(0, 0, 0), gp_Pnt(10, 20, 30));
    BRepFilletAPI_MakeFillet fillet(box);
    for (TopExp_Explorer edges(box, TopAbs_EDGE); edges.More(); edges.Next()) {
      double from = 0, to = 0;
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(edges.Current()), from, to);
      // The middle of an edge identifies it: (10, 20, 15) belongs to the upright edge at the far x
      // and y.
      if (curve->Value((from + to) / 2).Distance(gp_Pnt(10, 20, 15)) > 1e-6) continue;
      fillet.Add(2, TopoDS::Edge(edges.Current()));
      break;
    }
    return ZorCreateBodyFromShape(Factory.get(), fillet.Shape());
  }
  ZorEdge* MakeEdgeBetween(ZorVertex* iFrom, ZorVertex* iTo) { return MakeEdge(Factory.get(), iFrom, iTo); }
  // Each call makes a new vertex, so two calls with the same coordinates give two cells at one
  // place.
  ZorVertex* MakeVertex(double iX, double iY) { return ZorTopBuilder(Factory.get()).CreateVertex(ZorMathPoint(iX, iY, 0)); }
};

TEST_F(Utilities, ABodyOfFacesHoldsTheVeryCells) {
  ZorBody* const box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(1, 2, 3));
  const ZorListPtrZorCell faces = box->GetCells(2);
  ZorListPtrZorCell corner;
  for (const int i : {1, 3, 5}) corner.Append(faces[i]);
  ZorRawCollint orientations;
  for (const int orientation : {1, -1, 1}) orientations.Append(orientation);
  ZorListPtr<ZorDomain> domains;
  // The three faces hang together, so one domain is expected.
  ZorBody* const body = Asked.CreateBodyFromCellPack(corner, &orientations, &domains);
  ASSERT_NE(body, nullptr);
  ASSERT_EQ(domains.Size(), 1);
  EXPECT_EQ(body->GetNumberOfDomains(), 1);
  for (int i = 1; i <= 3; ++i) {
    short orientation = 0;
    // Looking up the original cells in the new body succeeds only if they were taken over and not
    // copied.
    EXPECT_EQ(ZorTopTools::GetShell(body, corner[i], &orientation), domains[1]);
    EXPECT_EQ(orientation, orientations[i]);
  }
  // Two orientations for three cells do not fit, and the answer is null.
  orientations.RemoveAt(1);
  EXPECT_EQ(Asked.CreateBodyFromCellPack(corner, &orientations), nullptr);
}

TEST_F(Utilities, ReleasedCellsLoseMarkAndReference) {
  ZorQelAttributeDef definition;
  // Comes before the first mark, whose id the face needs to file it.
  Mark::Id.SecureInit("AutoBaseTestMark", "NoAppDef", ZorQelAttribute::_UAID, 1, nullptr, 0, definition);
  ZorBody* const box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(1, 2, 3));
  ZorListPtrZorCell faces = box->GetCells(2);
  const unsigned before = faces[1]->GetReferenceCount();
  auto* const mark = new Mark;
  faces[1]->PutAttribute(mark);
  // Gives up the reference of the test, so that the face alone holds the mark.
  mark->Release();
  // Stands for the reference that ReleaseAttribute is to give back.
  faces[1]->AddRef();
  // The list may contain null, which must be skipped.
  faces.Append(nullptr);
  faces.Append(faces[1]);  // listed twice, released once
  Asked.ReleaseAttribute(faces, Mark::Id);
  EXPECT_EQ(faces[1]->GetAttribute(Mark::Id), nullptr);
  // Back at the count from before AddRef. A release for every entry would have ended one lower.
  EXPECT_EQ(faces[1]->GetReferenceCount(), before);
}

TEST_F(Utilities, ClonesLieOnTheCloneOfTheirSupport) {
  ZorBody* const box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(1, 2, 3));
  ZorEdge* const border = box->GetCells<ZorEdge>()[1];
  ZorEdge* const inside = MakeEdgeBetween(MakeVertex(0.2, 0.2), MakeVertex(0.8, 0.2));
  // The first edge is a border of the box, while this one merely lies on a face. Both kinds must
  // find their support again.
  inside->AddSupport(box->GetCells(2)[5], 1);
  ZorListPtrZorCell edges(border);
  edges.Append(inside);
  ZorBody* const wires = Asked.CreateBodyFromCellPack(edges);
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  ZorBody *wiresClone = nullptr, *boxClone = nullptr;
  Asked.DualCloneWithLyingOn(wires, wiresClone, box, boxClone, journal);
  ASSERT_TRUE(wiresClone && boxClone);
  for (ZorCell* const edge : edges) {
    // The journal leads from each original edge to its clone.
    ZorQelJournal::Objects clones;
    journal->FindLasts(edge, clones);
    ASSERT_EQ(clones.Size(), 1);
    const auto* const clone = static_cast<const ZorEdge*>(clones[1]);
    EXPECT_TRUE(wiresClone->Contains(clone));
    // The clone must refer to the cloned box and have let go of the original one.
    EXPECT_EQ(clone->GetSupports(boxClone).Size(), 1);
    EXPECT_EQ(clone->GetSupports(box).Size(), 0);
  }
  const ZorBody* const alone = Asked.CloneWithLyingOn(wires);
  // If the wires are cloned by themselves, there is no clone of the box to turn to, and the
  // support stays the original face.
  EXPECT_EQ(alone->GetCells<ZorEdge>()[2]->GetSupports(box)[1].Cell, box->GetCells(2)[5]);
}

TEST_F(Utilities, OneHoleOfAFaceCloses) {
  const ZorBody* const plate = ZorCreateBodyFromShape(Factory.get(), MakeDrilledPlate(40, 20, 5, 3, 2));
  ZorFace* top = nullptr;
  for (ZorFace* const face : plate->GetCells<ZorFace>())
    if (face->GetOwnDomains().Size() == 3) top = face;
  ZorBody* const sheet = Asked.CreateBodyFromCellPack(top);
  const ZorListPtrZorEdge edges = sheet->GetCells<ZorEdge>();
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  // The edges of all loops are passed, yet one hole closes and the other remains: 800 - 9 * pi,
  // about 771.7.
  const ZorBody* const closed = Asked.RemoveInternalLoops(sheet, journal, edges);
  ASSERT_NE(closed, nullptr);
  EXPECT_NEAR(ZorDynMassProperties3D(closed).GetArea(), 40 * 20 - ZorPI * 9, 1e-6);
  // The work is done on another body, so the face of the plate keeps both its holes.
  EXPECT_EQ(top->GetOwnDomains().Size(), 3);
  int known = 0;
  for (ZorEdge* const edge : edges) {
    ZorQelJournal::Objects lasts;
    journal->FindLasts(edge, lasts);
    known += lasts.Size();
  }
  // Edges of the closed hole have no successor in the journal, and the others have one that is in
  // the result.
  EXPECT_EQ(known, closed->GetCells(1).Size());

  // Edges that bound another face too keep their hole, at the newest level.
  const auto newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorTopOracle oracle(newest, ZorGetTolerance(Factory.get()), &Context, nullptr);
  const ZorAutoBaseUtilities utilities(&oracle, &Context);
  const auto areaOf = [&](ZorBody* body) {
    return ZorDynMassProperties3D(utilities.RemoveInternalLoops(body, nullptr, body->GetCells<ZorEdge>())).GetArea();
  };
  // In the solid plate every edge of a hole also bounds its wall, so nothing may close. In the
  // sheet the same edges bound one face alone, and a hole does close.
  EXPECT_NEAR(areaOf(const_cast<ZorBody*>(plate)), ZorDynMassProperties3D(plate).GetArea(), 1e-6);
  EXPECT_NEAR(areaOf(sheet), 40 * 20 - ZorPI * 9, 1e-6);
}

TEST_F(Utilities, DirectionsAtTheEndsOfAnEdge) {
  const ZorBody* const box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(1, 2, 3));
  for (const ZorFace* const face : box->GetCells<ZorFace>()) {
    const ZorMathPoint middle = face->GetSurface()->EvalPoint(face->GetInsideParam());
    for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(face))
      for (const int end : {-1, 1}) {
        ZorMathVector inwards, tangent;
        // The direction should be of unit length, square to the edge and pointing into the face.
        Asked.ComputeInsideDirection(end, edge, face, inwards);
        Asked.EvalTangent(end, edge, tangent);
        EXPECT_NEAR(inwards.Norm(), 1, 1e-12);
        EXPECT_NEAR(inwards * tangent, 0, 1e-12);
        // The start vertex serves for both ends: on a straight edge, moving along it does not
        // change the product with a direction square to it.
        EXPECT_GT(inwards * (middle - edge->GetStartVertex()->GetMathPoint()), 0);
      }
  }
  // Oriented normals look into the matter.
  ZorMathVector normal;
  ASSERT_TRUE(Asked.GetVertexNormalOnBody(VertexAt(box, {1, 2, 3}), box, normal));
  // A sum of -1 is the inward normal of one of the three faces, such as (-1, 0, 0), whichever it
  // is. A normalised mean of all three would give about -1.73.
  EXPECT_NEAR(normal.X + normal.Y + normal.Z, -1, 1e-12);
}

TEST_F(Utilities, AVertexKnowsItsPlaceOnItsFacesAlone) {
  const ZorBody* const box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(1, 2, 3));
  const ZorVertex* const corner = VertexAt(box, {0, 0, 0});
  int found = 0;
  for (const ZorFace* const face : box->GetCells<ZorFace>()) {
    ZorSurParam param;
    ZorSurface* surface = nullptr;
    bool isFound = false;
    // With the last argument given, a vertex that is not on the face is reported through it;
    // without it, the same question throws.
    Asked.GetVertexGeometryOnFace(corner, face, param, &surface, &isFound);
    if (isFound) {
      found++;
      EXPECT_LT(surface->EvalPoint(param).DistanceTo({0, 0, 0}), 1e-9);
    } else {
      EXPECT_THROW(Asked.GetVertexGeometryOnFace(corner, face, param), ZorXHContext);
    }
  }
  // Three of the six faces meet at a corner.
  EXPECT_EQ(found, 3);
}

TEST_F(Utilities, ABoxOfParametersMeetsTheBorderOrNot) {
  const ZorBody* const box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(10, 10, 10));
  const ZorFace* const face = box->GetCells<ZorFace>()[1];
  const ZorSurParam low = face->GetLimits()->GetLow();
  // Offsets count from the low corner of the face, which is 10 wide in both parameters.
  const auto isFree = [&](double from, double to) {
    return Asked.IsBoundingBoxNotIntersectingFaceLoop({{low.U + from, low.V + from}, {low.U + to, low.V + to}}, face);
  };
  EXPECT_TRUE(isFree(1, 9));
  // A box wholly outside is free as well: the question is whether it meets the loop, not whether
  // it lies in the face.
  EXPECT_TRUE(isFree(-2, -1));
  // Touching the border at 10 already counts as meeting it.
  EXPECT_FALSE(isFree(5, 10));
}

TEST_F(Utilities, AVertexCrossesAFillet) {
  const ZorBody* const body = MakeFilletedBox();
  for (const double height : {0., 30.}) {
    // The fillet of radius 2 leaves the side at y = 18 and reaches the next one at x = 8, so the
    // answer should be (8, 20) at the same height.
    const ZorVertex* const from = VertexAt(body, {10, 18, height});
    ASSERT_NE(from, nullptr);
    const ZorFace* fillet = nullptr;
    for (const ZorFace* const face : body->GetCells<ZorFace>())
      if (face->GetSurface()->GetTypeCode() != ZorType::Plane) fillet = face;
    ZorEdge* edge = nullptr;
    ZorSurParam param;
    ZorSurface* surface = nullptr;
    ASSERT_TRUE(Asked.ReportVertexOnFilletFace(fillet, from, edge, param, surface));
    EXPECT_LT(surface->EvalPoint(param).DistanceTo({8, 20, height}), 1e-6);
    // The parameter is meant for the flat face beyond the fillet, so that face's surface is
    // expected.
    EXPECT_NE(surface, fillet->GetSurface());
    // A long border of the fillet measures 30; the arcs at its ends measure only pi.
    EXPECT_NEAR(edge->GetLength(), 30, 1e-9);
  }
}

// Round the foot of a leaning column: sections are square to the edge that was there.
TEST_F(Utilities, SectionsOfAFilletRunAslantToItsBorder) {
  const gp_Dir leaning(std::sin(0.5), 0, std::cos(0.5));
  const TopoDS_Shape column = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(leaning.XYZ() * -8), leaning), 10, 40);
  // The axis leans by 0.5 radians through the origin and starts below the top of the block at z =
  // 0, so the column meets that top in an ellipse.
  const TopoDS_Shape standing = Fuse(::MakeBox(gp_Pnt(-40, -40, -20), gp_Pnt(40, 40, 0)), column);
  BRepFilletAPI_MakeFillet rounding(standing);
  Handle(Geom_Curve) foot;
  for (TopExp_Explorer edges(standing, TopAbs_EDGE); edges.More() && foot.IsNull(); edges.Next()) {
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(edges.Current()), from, to);
    const gp_Pnt middle = curve->Value((from + to) / 2);
    // The wanted edge has its middle at height 0 and near the origin. The upper edges of the block
    // are at that height too, but their middles are 40 away.
    if (std::abs(middle.Z()) > 1e-3 || middle.Distance(gp_Pnt()) > 15) continue;
    // Keeps the curve because the rounding removes the edge itself, and the sections are measured
    // against it.
    foot = curve;
    rounding.Add(2, TopoDS::Edge(edges.Current()));
  }
  const ZorBody* const body = ZorCreateBodyFromShape(Factory.get(), rounding.Shape());
  double widest = 0;
  for (const ZorFace* const face : body->GetCells<ZorFace>())
    for (const ZorEdge* const border : ZorTopTools::GetAllEdges(face)) {
      ZorCrvParam param;
      param.SetParam(0.3, border->GetLimits());
      const ZorMathPoint place = border->GetEdgeCurve()->EvalPoint(param.GetValue());
      ZorMathVector way;
      // Considers borders on top of the block, and skips pairs of face and edge that have no
      // fillet section.
      if (std::abs(place.Z) > 1e-6 || !Asked.GetFilletSection(face, border, param, way)) continue;
      // The way to the nearest point of the old edge is square to that edge, so the section must
      // run along it. The absolute value accepts either sense.
      const gp_Pnt nearest = GeomAPI_ProjectPointOnCurve(gp_Pnt(place.X, place.Y, place.Z), foot).NearestPoint();
      const ZorMathDirection toEdge = ZorMathPoint(nearest.X(), nearest.Y(), nearest.Z()) - place;
      EXPECT_NEAR(std::abs(ZorMathDirection(way) * toEdge), 1, 1e-4);
      // The cosine between section and border, which would be 0 if they were square to each other.
      widest = std::max(widest, std::abs(ZorMathDirection(way) * border->GetTangent(param)));
    }
  // Proves that the sections do run aslant, and also that the loop compared at least one.
  EXPECT_GT(widest, 0.01);
}

TEST_F(Utilities, SharpnessOfEdges) {
  ZorListPtrZorEdge edges;
  ZorRawCollint convexities;
  // Of the 12 edges one is replaced by the fillet, whose two end arcs are sharp: 11 + 2 = 13. Its
  // two long borders are smooth and do not count.
  EXPECT_EQ(Asked.CountSharpEdges(MakeFilletedBox(), &edges, nullptr, nullptr, &convexities), 13);
  EXPECT_EQ(edges.Size(), 13);
  EXPECT_EQ(std::ranges::count(convexities, 1), 13);

  // A cylinder cut off by a plane that leans by 30 degrees: the edge is sharpest where the cut is highest.
  const double lean = ZorPI / 6;
  // The point lies above the plane, so the half space takes away the upper part of the cylinder.
  BRepPrimAPI_MakeHalfSpace half(BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, 10), gp_Dir(std::sin(lean), 0, std::cos(lean)))),
                                 gp_Pnt(0, 0, 30));
  const ZorBody* const body = ZorCreateBodyFromShape(Factory.get(), Cut(MakeCylinder({0, 0, 0}, 3, 20), half.Solid()));
  double widest = 0;
  for (const ZorEdge* const edge : body->GetCells<ZorEdge>()) {
    ZorListPtrZorFace faces;
    TopologicalBasic::GetBnddFaces(edge, body, faces);
    widest = std::max(widest, Asked.ComputeEdgeSharpnessAngle(edge, faces[1], faces[2]));
  }
  // The angle is measured between the normals, so it grows as the edge gets sharper. At the
  // highest point 60 degrees of material remain, which gives 180 - 60 = 120. The edge round the
  // bottom has just 90.
  EXPECT_NEAR(widest, ZorPI / 2 + lean, 1e-6);
}

TEST_F(Utilities, EdgesThatMeet) {
  ZorVertex *const a = MakeVertex(0, 0), *const b = MakeVertex(10, 0), *const c = MakeVertex(4, 0), *const d = MakeVertex(0, 5);
  // The edge back starts at a second vertex in the same place as b. Ends must therefore be
  // compared by position, not by cell.
  const ZorEdge *const whole = MakeEdgeBetween(a, b), *const back = MakeEdgeBetween(MakeVertex(10, 0), a),
                       *const part = MakeEdgeBetween(c, a), *const aside = MakeEdgeBetween(a, d);
  // A value that is no valid answer shows that the calls really set it.
  int orientation = 5;
  EXPECT_TRUE(Asked.TestWetherTwoEdgesHaveSameVertices(whole, back, orientation));
  EXPECT_EQ(orientation, -1);
  EXPECT_FALSE(Asked.TestWetherTwoEdgesHaveSameVertices(whole, part, orientation));
  // When the test fails, the orientation is 0 and not what was left from before.
  EXPECT_EQ(orientation, 0);
  // From 4 to 0 lies within 0 to 10 and runs against it, hence -1.
  EXPECT_TRUE(Asked.TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(whole, part, orientation));
  EXPECT_EQ(orientation, -1);
  // Here both edges run towards a, hence 1, although the shorter one comes first this time.
  EXPECT_TRUE(Asked.TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(part, back, orientation));
  EXPECT_EQ(orientation, 1);
  // A common vertex is not enough, since this edge leaves in another direction.
  EXPECT_FALSE(Asked.TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(whole, aside, orientation));
  EXPECT_TRUE(Asked.TestWetherTwoEdgesHaveAtLeastOneSameVertex(whole, aside));
  EXPECT_FALSE(Asked.TestWetherTwoEdgesHaveAtLeastOneSameVertex(MakeEdgeBetween(c, b), aside));

  ZorListPtrZorEdge edges(const_cast<ZorEdge*>(whole));
  edges.Append(const_cast<ZorEdge*>(aside));
  // The edges share a alone, so it is returned even though the point is 10 away from it.
  EXPECT_EQ(Asked.FindVertex(edges, {10, 0, 0}, 1), a);
  edges = MakeEdgeBetween(a, b);  // both ends in common: the point decides
  edges.Append(const_cast<ZorEdge*>(whole));
  // The point is 0.5 from b, yet 0.3 reaches it, so the last argument is not compared with the
  // plain distance. The squared distance 0.25 is below 0.3 but not below 0.25.
  EXPECT_EQ(Asked.FindVertex(edges, {10, 0.5, 0}, 0.3), b);
  EXPECT_EQ(Asked.FindVertex(edges, {10, 0.5, 0}, 0.25), nullptr);
}

TEST_F(Utilities, EdgesInGroupsAndChains) {
  ZorVertex* const v[] = {MakeVertex(0, 0),  MakeVertex(1, 0), MakeVertex(0, 1),
                          MakeVertex(-1, 0), MakeVertex(9, 9), MakeVertex(8, 9)};
  // Three edges meet at v[0], where second ends and the other two begin; the fourth touches none
  // of them.
  ZorEdge *const first = MakeEdgeBetween(v[0], v[1]), *const second = MakeEdgeBetween(v[2], v[0]),
                 *const third = MakeEdgeBetween(v[0], v[3]), *const apart = MakeEdgeBetween(v[4], v[5]);
  const auto list = [](std::initializer_list<ZorEdge*> edges) {
    ZorListPtrZorEdge made;
    for (ZorEdge* const edge : edges) made.Append(edge);
    return made;
  };
  const auto numbers = [](std::initializer_list<int> values) {
    ZorRawCollint made;
    for (const int value : values) made.Append(value);
    return made;
  };
  const auto asVector = [](const auto& values) { return std::vector(values.begin(), values.end()); };
  ZorListPtrZorEdge edges;
  ZorRawCollint sizes, orientations;
  Asked.GroupEdgesNonManifold(list({first, second, third, apart}), edges, sizes);
  // All three edges at the shared vertex form one group, although no single chain runs through
  // them.
  EXPECT_EQ(asVector(sizes), (std::vector{3, 1}));
  Asked.GroupEdgesNonManifold(list({apart, first, second, third}), edges, sizes);
  // Groups come in the order in which their first edges were passed.
  EXPECT_EQ(asVector(sizes), (std::vector{1, 3}));
  EXPECT_EQ(edges[1], apart);

  // From the second edge two go on: the first in the list, or the one on its face.
  const ZorBody* const box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(1, 2, 3));
  ZorListPtrZorFace faces;
  // One face per edge in the order of the list passed below: second and third are both on face 2.
  for (const int face : {1, 2, 3, 2}) faces.Append(box->GetCells<ZorFace>()[face]);
  // The sizes are appended to, so those of the calls above have to go first.
  sizes.Empty();
  Asked.OrderOrientedEdges(list({apart, second, first, third}), numbers({-1, 1, 1, 1}), nullptr, sizes, edges, orientations);
  EXPECT_EQ(asVector(edges), (std::vector{apart, second, first, third}));
  // The chain from second takes up first, and third is left as a chain of its own.
  EXPECT_EQ(asVector(sizes), (std::vector{1, 2, 1}));
  Asked.OrderOrientedEdges(list({apart, second, first, third}), numbers({-1, 1, 1, 1}), &faces, sizes, edges, orientations);
  // Now third follows second because they share a face, and first is left over.
  EXPECT_EQ(asVector(edges), (std::vector{apart, second, third, first}));
  // The three new sizes stand behind the earlier ones, while edges and orientations are replaced.
  EXPECT_EQ(asVector(sizes), (std::vector{1, 2, 1, 1, 2, 1}));
  EXPECT_EQ(asVector(orientations), (std::vector{-1, 1, 1, 1}));
  // An edge must have a direction, 1 or -1; with 0 it has no end to go on from.
  EXPECT_THROW(Asked.OrderOrientedEdges(list({first}), numbers({0}), nullptr, sizes, edges, orientations), ZorXHContext);
}

TEST_F(Utilities, TheBorderOfAShellRunsRoundIt) {
  const ZorBody* const box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(1, 2, 3));
  ZorListPtrZorCell faces = box->GetCells(2);
  // Leaves a box with one side open, whose border is the four edges of the missing face.
  faces.RemoveAt(1);
  const ZorBody* const open = Asked.CreateBodyFromCellPack(faces);
  ZorRawCollint sizes, orientations;
  ZorListPtrZorEdge edges;
  Asked.ComputeShellBorderEdges(open, static_cast<const ZorShell*>(open->GetDomain(1)), sizes, edges, orientations);
  ASSERT_EQ(sizes.Size(), 1);
  ASSERT_EQ(sizes[1], 4);
  for (int i = 1; i <= 4; ++i) {
    // Goes from 1 to 4 and then back to 1, so the loop is also checked where it closes.
    const int next = i % 4 + 1;
    // An edge with a negative orientation is run through backwards, so its end is its start
    // vertex.
    const ZorVertex* const end = orientations[i] > 0 ? edges[i]->GetEndVertex() : edges[i]->GetStartVertex();
    EXPECT_EQ(end, orientations[next] > 0 ? edges[next]->GetStartVertex() : edges[next]->GetEndVertex());
    EXPECT_EQ(Asked.ComputeEdgeOrientation(edges[i], open), orientations[i]);
    // The free side is the one without a face, hence the opposite sign.
    EXPECT_EQ(Asked.ComputeFreeEdgeSide(edges[i], open), -orientations[i]);
  }
  EXPECT_TRUE(Asked.HasFreeBorders(open, open->GetCells<ZorFace>()));
  EXPECT_FALSE(Asked.HasFreeBorders(box, box->GetCells<ZorFace>()));
}

TEST_F(Utilities, FacesGrowOverSmoothEdges) {
  ZorBody* const body = MakeFilletedBox();
  // The fillet takes 2 off the sides, so their middles are at 9 of 18 and at 4 of 8.
  ZorFace *const side = FaceAt(body, {10, 9, 15}), *const end = FaceAt(body, {5, 0, 15});
  ZorFace* const opposite = FaceAt(body, {4, 20, 15});
  ASSERT_TRUE(side && end && opposite);
  ZorListPtrZorFace faces, others;
  Asked.PropagateFace(side, body, faces);
  // Spreads on from face to face over smooth edges: the side, the fillet and the face beyond it.
  EXPECT_EQ(faces.Size(), 3);
  EXPECT_EQ(Asked.ExpandFaceList(side, faces, body), S_OK);
  // Goes one step only and leaves out the face it starts from. The three faces from before are
  // gone from the list.
  ASSERT_EQ(faces.Size(), 1);
  EXPECT_NE(faces[1]->GetSurface()->GetTypeCode(), ZorType::Plane);
  EXPECT_EQ(Asked.ExpandFaceList(end, faces, body), S_OK);
  // This face has sharp edges alone. Finding nothing still counts as success.
  EXPECT_EQ(faces.Size(), 0);
  EXPECT_EQ(Asked.ExpandFaceList(nullptr, faces, nullptr), E_FAIL);
  Asked.DualExpandFaceList(side, end, faces, others, body);
  // The side gains the fillet, while the end has nothing smooth to grow over and takes nothing
  // from it.
  EXPECT_EQ(faces.Size(), 1);
  Asked.DualExpandFaceList(side, opposite, faces, others, body);  // both come to the fillet
  // A face reached from both sides goes to neither list.
  EXPECT_EQ(faces.Size() + others.Size(), 0);
}

// An angle of two bars: one concave edge, all others convex.
TEST_F(Utilities, ComponentsOfOneConvexity) {
  ZorBody* const angle = ZorCreateBodyFromShape(
      Factory.get(), Cut(::MakeBox(gp_Pnt(0, 0, 0), gp_Pnt(10, 10, 5)), ::MakeBox(gp_Pnt(4, 4, -1), gp_Pnt(11, 11, 6))));
  ZorListPtrListPOfZorFace components, others;
  Asked.DetectConvexOrConcaveComponentsOfBody(angle, -1, components, others, {}, {});
  ASSERT_EQ(components.Size(), 1);
  // The two inner walls, which meet in the one concave edge.
  EXPECT_EQ(components[1].Size(), 2);
  EXPECT_EQ(others.Size(), 0);
  // A copy, because the next call overwrites components. Passed as known, the same component must
  // not be reported again.
  const ZorListPtrListPOfZorFace known = components;
  Asked.DetectConvexOrConcaveComponentsOfBody(angle, -1, components, others, {}, known);
  EXPECT_EQ(components.Size(), 0);
  Asked.DetectConvexOrConcaveComponentsOfBody(angle, 1, components, others, {}, {});
  // All eight faces, six walls and two ends, hang together through convex edges. They are handed
  // back as one group in others and not as a component.
  EXPECT_EQ(components.Size(), 0);
  ASSERT_EQ(others.Size(), 1);
  EXPECT_EQ(others[1].Size(), 8);
}

}  // namespace
