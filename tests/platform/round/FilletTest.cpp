/*
 * Rolls balls along the edges and between the faces of small solids, and compares what
 * ZorDynFillet makes of it with closed forms for area and volume, with the journal, or with the
 * error thrown. A test imports an OCCT shape as a body, makes ribbons from its edges or from faces
 * picked by points on them, appends these to a fillet and calls Run before it asks for the result.
 * Ribbons and radii are passed by address and stay alive until Run is done. The result is either a
 * skin of the strips alone or the whole body with the strips sewn in, so some tests measure an
 * area and others a volume.
 */
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <functional>

#include "round/ZorDynFillet.h"
#include "support/CellShapes.h"
#include "support/JournalCheck.h"
#include "support/MachinedParts.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopTools.h"

// Brings the two steps that the tests share: importing a shape with the fixture's Factory, and
// setting up a fillet with its engine.
class Fillets : public Operators {
 protected:
  // The engine is created here and handed to the fillet as a bare pointer; tests that need its
  // options get it back with GetTopExtensible(1). Without a journal passed in, the run has none to
  // write to.
  std::unique_ptr<ZorDynFillet> MakeFillet(ZorBody* iBody, ZorQelJournalList* iJournal = nullptr) const {
    ZorTopData topData(nullptr, iJournal);
    return std::make_unique<ZorDynFillet>(Factory, &topData, new ZorDynSolidFilletQel(Factory, &topData, iBody));
  }
  ZorBody* Import(const TopoDS_Shape& iShape) const { return ZorCreateBodyFromShape(Factory, iShape); }
};

// The normals of a ribbon alone point away from the ball, whichever side it rolls on: the caller turns those of rims.
TEST_F(Fillets, RibbonsAloneLookAwayFromTheBall) {
  ZorBody* const body = Import(Fuse(MakeBox({-50, -50, -10}, {50, 50, 0}), MakeCylinder({0, 0, 0}, 20, 30)));
  // Each case picks the flat face by a point on it. At the foot of the cylinder the ball of 5
  // rolls outside, so its centre is 5 above the plate and 20 + 5 = 25 from the axis. At the upper
  // rim it rolls inside, at 30 - 5 = 25 and 20 - 5 = 15.
  struct {
    gp_Pnt Level;
    double Radius, CentreHeight, CentreRadius;
  } const cases[] = {{{45, 45, 0}, 5, 5, 25}, {{0, 0, 30}, 5, 25, 15}};
  ZorDynFilletRadius radius(5);
  for (const auto& [level, size, height, round] : cases) {
    const ZorHandle<ZorQelJournalList> journal = MakeJournal();
    ZorDynFaceFaceFilletRibbon ribbon(FacesAt(body, {level}), FacesAt(body, {{20, 0, 15}}), &radius);
    // With this mode the result is the strip alone, as the area below expects. Ribbons between
    // faces that don't get this call are sewn into the body, see SewsRibbonsIntoTheBody.
    ribbon.SetRelimitationMode(0, 0);
    const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body, journal);
    fillet->Append(&ribbon);
    EXPECT_EQ(fillet->Run(), 0);
    ZorBody* const result = fillet->GetResult();
    ASSERT_TRUE(result);
    // The arc faces the axis at the foot and faces away from it at the rim, so its distance from
    // the axis is 25 - 5 cos a or 15 + 5 cos a. Over a quarter turn the cosine adds up to 1, which
    // leaves -5 or 5 beside round * quarter.
    const double quarter = M_PI / 2, inner = height < 10 ? -5 : 5;
    // A quarter of a tube bent round the axis: about 1076.6 at the foot and 897.3 at the rim.
    EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(result)), 2 * M_PI * size * (round * quarter + inner), 1e-2);
    for (const ZorDomain* shell : result->GetDomains(2, 2))
      for (const ZorDomain::Entry& entry : shell->GetEntries()) {
        // The normal of a face doesn't know how the shell uses that face, so the entry's
        // orientation has to be multiplied in below.
        auto* const face = static_cast<ZorFace*>(static_cast<ZorCell*>(entry.Cell));
        const ZorSurParam inside = face->GetInsideParam();
        const ZorMathPoint point = face->GetSurface()->EvalPoint(inside);
        ZorMathDirection normal;
        ASSERT_TRUE(face->GetNormal(inside, normal));
        // Moves the point straight out from or in to the axis onto the circle of radius "round",
        // on which the ball's centre runs. At the centre's height that gives the centre of the
        // ball which touches the strip at this point.
        const double scale = round / std::hypot(point.X, point.Y);
        const ZorMathPoint centre{point.X * scale, point.Y * scale, height};
        EXPECT_GT((point - centre) * normal * double(entry.Orientation), 0);
      }
    // The list is empty here, while the tests whose strips go into the body pass that body in it.
    ExpectCompleteJournal(journal, {}, result, body);
  }
}

// Checks the origin of all four borders of a strip that is cut off at two planes: its two tracks
// come from the supports, its two ends from the limiting faces.
TEST_F(Fillets, TracksTellTheirSupports) {
  ZorBody* const body = Import(MakeBox({0, 0, 0}, {100, 50, 40}));
  const ZorListPtr<ZorFace> top = FacesAt(body, {{50, 25, 40}}), side = FacesAt(body, {{50, 0, 20}});
  ZorDynFilletRadius radius(5);
  const ZorHandle<ZorQelJournalList> journal = MakeJournal();
  ZorDynFaceFaceFilletRibbon ribbon(top, side, &radius);
  const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body, journal);
  // The cast relies on MakeFillet having put in an engine of just this class. Both options have to
  // be set before Run.
  auto* const engine = static_cast<ZorDynSolidFilletQel*>(fillet->GetTopExtensible(1));
  engine->DisableRelimitation(true);
  engine->AddSupportJournalInfo(true);
  // Kept is what lies where the normals point to: they are the engine's, turned.
  ZorBody* const limits[2] = {Import(BRepBuilderAPI_MakeFace(gp_Pln({20, 2, 38}, gp_Dir(-1, 0, 0)), -9, 9, -9, 9).Face()),
                              Import(BRepBuilderAPI_MakeFace(gp_Pln({70, 2, 38}, gp_Dir(-1, 0, 0)), -9, 9, -9, 9).Face())};
  // Both planes look along -X. With the signs 1 and -1 the strip is kept beyond x = 20 and before
  // x = 70.
  fillet->AddLimitingElement(limits[0], limits[0]->GetDomain(1), 1, 0);
  fillet->AddLimitingElement(limits[1], limits[1]->GetDomain(1), -1, 0);
  fillet->Append(&ribbon);
  EXPECT_EQ(fillet->Run(), 0);
  ZorBody* const result = fillet->GetResult();
  ASSERT_TRUE(result);
  // A quarter of a circle of radius 5 along the 50 that remain of the edge's 100, about 392.7.
  EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(result)), M_PI / 2 * 5 * 50, 1e-3);
  ASSERT_EQ(result->GetCells(2).Size(), 1);
  std::map<ZorGeometry*, int> infos;  // by what the edges come from
  // Next(nullptr) gives the first entry, and null comes back after the last one.
  for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry)) {
    const ZorQelJournalItem* const item = entry->CastToReportItem();
    EXPECT_EQ(item->GetType(), ZorQelJournal::Creation);
    // The strip's face has an entry of its own, which has no place among the edges.
    if (!dynamic_cast<ZorEdge*>(item->GetConstructedObject())) continue;
    ASSERT_EQ(item->GetFirstObjs().Size(), 1);
    // These lists count from 1. An edge without associated info gets 0, so that the ends can be
    // told from the tracks in the same map.
    infos[item->GetFirstObjs()[1]] = item->GetAssociatedInfo() ? item->GetAssociatedInfo()->GetNumber() : 0;
  }
  // 101 stands for the first support and 102 for the second, in the order in which the ribbon was
  // given them. Comparing whole maps also catches borders that are missing or come from anything
  // else.
  const std::map<ZorGeometry*, int> expected{
      {top[1], 101}, {side[1], 102}, {limits[0]->GetCells(2)[1], 0}, {limits[1]->GetCells(2)[1], 0}};
  EXPECT_EQ(infos, expected);
}

// No radius is given: walls 10 apart and the floor between them determine a ball of 5, which turns
// the floor into half a tube.
TEST_F(Fillets, ConsumesTheFloorOfASlot) {
  // The cutter is longer than the block, so that the slot is open at both ends and the strip runs
  // along all of its 100.
  ZorBody* const body = Import(Cut(MakeBox({-50, -50, -30}, {50, 50, 0}), MakeBox({-60, -5, -10}, {60, 5, 10})));
  ZorDynRemoveFaceFilletRibbon ribbon(FacesAt(body, {{0, -5, -2}}), FacesAt(body, {{0, 5, -2}}), FacesAt(body, {{0, 0, -10}}));
  ribbon.SetRelimitationMode(0, 0);
  for (const bool hasDoubleCircles : {false, true}) {  // then each quarter has a face of its own
    ZorTopData topData(nullptr, nullptr);
    // The engine is built by hand here, as its mode is set before the fillet gets it.
    auto* const engine = new ZorDynSolidFilletQel(Factory, &topData, body);
    if (hasDoubleCircles) engine->SetDoubleCircleTritangentFilletMode();
    ZorDynFillet fillet(Factory, &topData, engine);
    fillet.Append(&ribbon);
    EXPECT_EQ(fillet.Run(), 0);
    ASSERT_TRUE(fillet.GetResult());
    const TopoDS_Shape skin = ZorGetShapeOfBody(fillet.GetResult());
    EXPECT_TRUE(IsValid(skin));
    // Half a circle of radius 5 along 100, about 1570.8, whether that is one face or two.
    EXPECT_NEAR(AreaOf(skin), M_PI * 5 * 100, 1e-3);
    EXPECT_EQ(fillet.GetResult()->GetCells<ZorFace>().Size(), hasDoubleCircles ? 2 : 1);
  }
}

// A gusset under a plate ends in a nose that is lower than the ball: the round ends there, too, and doesn't run on to the plate.
TEST_F(Fillets, FullRoundsEndWithTheFaceThatTheyConsume) {
  // The side view of the gusset: its lower side rises from z = -6 at the wall to z = -0.4 at the
  // nose. As it is 1.2 thick, the ball that touches both sides has a radius of 0.6, more than the
  // nose is high.
  BRepBuilderAPI_MakePolygon side({-0.6, -10, 0}, {-0.6, 8, 0}, {-0.6, 8, -0.4}, {-0.6, -10, -6}, true);
  const TopoDS_Shape gusset = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(side.Wire()), gp_Vec(1.2, 0, 0)).Shape();
  const TopoDS_Shape solid = Fuse(Fuse(MakeBox({-20, -20, 0}, {20, 20, 4}), MakeBox({-20, -20, -10}, {20, -10, 0})), gusset);
  ZorBody* const body = Import(solid);
  ZorDynRemoveFaceFilletRibbon ribbon(FacesAt(body, {{-0.6, -5, -1}}), FacesAt(body, {{0.6, -5, -1}}),
                                      FacesAt(body, {{0, -1, -3.2}}));
  const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body);
  fillet->Append(&ribbon);
  ASSERT_EQ(ErrorOf([&] { fillet->Run(); }), "");
  const TopoDS_Shape rounded = ZorGetShapeOfBody(fillet->GetResult());
  EXPECT_TRUE(IsValid(rounded));
  // Rounding this gusset may take material away, but none may appear outside of the old solid.
  EXPECT_EQ(AreaOf(Cut(rounded, solid)), 0);
  // Both lower corners of the section lose r r (1 - pi / 4) each, with r = 0.6 about 0.155
  // together. Along the slanted side of about 18.85 that makes 2.91; the tolerance leaves room for
  // what happens at the ends.
  const double corners = 0.36 * (2 - M_PI / 2);
  EXPECT_NEAR(VolumeOf(solid) - VolumeOf(rounded), corners * std::hypot(18, 5.6), 0.1);
}

// Behind a hole stands a ledge that covers a part of it: the rim there can't be rounded all along, and what lies above the ledge
// must not be filled.
TEST_F(Fillets, FullRoundsDoNotFillWhatTheyEndBefore) {
  // The plate is 1.7 thick, so a full round of the hole's wall needs a ball of 0.85. The ledge
  // begins at y = 0.5 while the hole reaches y = 1.3, and so stands over a part of the rim.
  const TopoDS_Shape wall = Cut(MakeBox({-10, -10, 0}, {10, 10, 1.7}), MakeCylinder({0, 0, -1}, 1.3, 5));
  ZorBody* const body = Import(Fuse(wall, MakeBox({-6, 0.5, 1.7}, {6, 1.6, 5})));
  ZorDynRemoveFaceFilletRibbon ribbon(FacesAt(body, {{5, -5, 0}}), FacesAt(body, {{5, -5, 1.7}}), FacesAt(body, {{0, -1.3, 1}}));
  const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body);
  fillet->Append(&ribbon);
  EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "TopOpIntAllTopo");
}

// The error names the supports between which no ball of that size fits.
TEST_F(Fillets, RefusesABallThatDoesNotFit) {
  // A ball of 5 would have to touch the side 5 below the top, but the side is only 4 high.
  ZorBody* const body = Import(MakeBox({0, 0, 0}, {100, 50, 4}));
  const ZorListPtr<ZorFace> top = FacesAt(body, {{50, 25, 4}}), side = FacesAt(body, {{50, 0, 2}});
  ZorDynFilletRadius radius(5);
  ZorDynFaceFaceFilletRibbon ribbon(top, side, &radius);
  const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body);
  fillet->Append(&ribbon);
  try {
    fillet->Run();
    // Leaves the test when Run doesn't throw, so that the checks in the handler can't be skipped
    // unnoticed.
    FAIL();
  } catch (ZorXHContext& caught) {
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    // The cast to a reference throws when the error is of another class, which fails the test as
    // well.
    dynamic_cast<ZorTopOpInError&>(*caught.Get()).GetDiagnosisList(diagnoses, 1);
    ASSERT_EQ(diagnoses.Size(), 1);
    ZorListPtr<ZorBody> first, second;
    diagnoses[1]->GetLocation(first, second, 1);
    ASSERT_EQ(first.Size(), 1);
    // One body stands for the location, and both supports have to be found in it.
    EXPECT_TRUE(first[1]->Contains(top[1]) && first[1]->Contains(side[1]));
  }
}

// Three edges of one corner in one run: the ball's sphere between them.
TEST_F(Fillets, RoundsABody) {
  ZorBody* const body = Import(MakeBox({0, 0, 0}, {100, 100, 100}));
  ZorDynFilletRadius radius(10);
  const ZorHandle<ZorQelJournalList> journal = MakeJournal();
  const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body, journal);
  static_cast<ZorDynSolidFilletQel*>(fillet->GetTopExtensible(1))->AddSupportJournalInfo(true);
  // The fillet gets plain pointers, so the ribbons live on the heap: they keep their addresses
  // when the vector grows.
  std::vector<std::unique_ptr<ZorDynEdgeFilletRibbon>> ribbons;
  for (ZorEdge* edge : body->GetCells<ZorEdge>()) {
    const ZorMathPoint start = edge->GetStartVertex()->GetMathPoint(), end = edge->GetEndVertex()->GetMathPoint();
    // No coordinate of the box is negative, so the sum is zero at the origin alone. What remains
    // are the three edges that begin or end there.
    if (start.X + start.Y + start.Z > 0 && end.X + end.Y + end.Z > 0) continue;
    ribbons.push_back(std::make_unique<ZorDynEdgeFilletRibbon>(edge, &radius, 1));
    fillet->Append(ribbons.back().get());
  }
  ASSERT_EQ(ribbons.size(), 3);
  EXPECT_EQ(fillet->Run(), 0);
  ZorBody* const result = fillet->GetResult();
  ASSERT_TRUE(result);
  // Each edge loses r r (1 - pi / 4) along 90, as its last 10 belong to the corner: about 5794 for
  // all three. The corner is a cube of 10 less an eighth of a ball, about 476.
  const double along = 3 * 90 * 100 * (1 - M_PI / 4), corner = 1000 * (1 - M_PI / 6);
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(result)), 1e6 - along - corner, 1e-1);
  // The six sides of the box, three strips and the sphere between them.
  EXPECT_EQ(result->GetCells(2).Size(), 10);
  int onWalls = 0;
  ExpectCompleteJournal(journal, {body}, result);
  for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry))
    if (const ZorQelJournalInfo* const info = entry->CastToReportItem()->GetAssociatedInfo()) {
      EXPECT_TRUE(info->GetNumber() == 101 || info->GetNumber() == 102);
      ++onWalls;
    }
  // Two tracks for each of the three strips; the borders towards the sphere carry no info.
  EXPECT_EQ(onWalls, 6);
}

// Ribbons between faces go into the body, up to the faces at their ends.
TEST_F(Fillets, SewsRibbonsIntoTheBody) {
  // The slot parts the top, so the point (0, 20, 0) below picks the half that reaches the block's
  // side at y = 50.
  const TopoDS_Shape solid = Cut(MakeBox({-50, -50, -30}, {50, 50, 0}), MakeBox({-60, -5, -10}, {60, 5, 10}));
  ZorBody* const body = Import(solid);
  const double volume = VolumeOf(solid);
  ZorDynFilletRadius radius(5);
  ZorDynFaceFaceFilletRibbon between(FacesAt(body, {{0, 20, 0}}), FacesAt(body, {{0, 50, -15}}), &radius);
  ZorDynRemoveFaceFilletRibbon floor(FacesAt(body, {{0, -5, -2}}), FacesAt(body, {{0, 5, -2}}), FacesAt(body, {{0, 0, -10}}));
  const ZorHandle<ZorQelJournalList> journal = MakeJournal();
  const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body, journal);
  fillet->Append(&between);
  fillet->Append(&floor);
  EXPECT_EQ(fillet->Run(), 0);
  ZorBody* const result = fillet->GetResult();
  ASSERT_TRUE(result);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
  // The outer edge loses about 536.5. In the slot the lowest 5 of its depth, 10 x 5 in section,
  // are filled up but for half a circle, which adds about 1073.
  const double rim = 100 * 25 * (1 - M_PI / 4), trough = 100 * (50 - 25 * M_PI / 2);
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(result)), volume - rim + trough, 1e-2);
  ExpectCompleteJournal(journal, {body}, result);
}

// Along an edge that ends on a slanted face, alone: up to the end of the first support, or on to that face.
TEST_F(Fillets, EndsWhereTheOptionSays) {
  // The end face leans: it runs from x = 100 at the bottom to x = 80 at the top, so the upper edge
  // is 80 long.
  BRepBuilderAPI_MakePolygon side({0, 0, 0}, {100, 0, 0}, {80, 0, 40}, {0, 0, 40}, true);
  ZorBody* const body = Import(BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(side.Wire()), gp_Vec(0, 50, 0)).Shape());
  ZorListPtr<ZorEdge> top;
  // Neither y nor z is negative and z ends at 40, so these sums single out the edge with y = 0 and
  // z = 40 at both ends.
  for (ZorEdge* edge : body->GetCells<ZorEdge>())
    if (edge->GetStartVertex()->GetMathPoint().Y + edge->GetEndVertex()->GetMathPoint().Y == 0 &&
        edge->GetStartVertex()->GetMathPoint().Z + edge->GetEndVertex()->GetMathPoint().Z == 80)
      top.Append(edge);
  ASSERT_EQ(top.Size(), 1);
  ZorDynFilletRadius radius(4);
  // The end face falls back by half of the depth below the top, which is 4 (1 - cos a) on the arc.
  const double toEnd = M_PI / 2 * 4 * 80, toFace = toEnd + 4 * 0.5 * 4 * (M_PI / 2 - 1);
  // Option 0 stops at the end of the top and gives about 502.65; option 1 goes on to the leaning
  // face and gives about 507.22. The tolerance is far below that difference.
  for (const int option : {0, 1}) {
    ZorDynEdgeFilletRibbon ribbon(top, &radius, 1);
    ribbon.SetMaxOption(option, 0);
    const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body);
    // Keeps the strip on its own, so that the area measured is that of the strip and not of the
    // whole body.
    static_cast<ZorDynSolidFilletQel*>(fillet->GetTopExtensible(1))->DisableRelimitation(true);
    fillet->Append(&ribbon);
    EXPECT_EQ(fillet->Run(), 0);
    ASSERT_TRUE(fillet->GetResult());
    EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(fillet->GetResult())), option ? toFace : toEnd, 0.05);
  }
}

// Two walls of one channel that stands on a plate, 8 mm apart: no ball of 5 mm lies between plate and wall.
TEST_F(Fillets, KeepsClearOfBothBodies) {
  ZorBody* const plate = Import(MakeBox({-50, -50, -10}, {50, 50, 0}));
  // The cutter goes through the bottom of the channel, which leaves two walls at y = -4 and y = 4
  // over the open plate.
  ZorBody* const channel = Import(Cut(MakeBox({-50, -20, 0}, {50, 20, 30}), MakeBox({-60, -4, -1}, {60, 4, 20})));
  const ZorListPtr<ZorFace> ground = FacesAt(plate, {{0, 0, 0}}), walls = FacesAt(channel, {{0, -4, 10}, {0, 4, 10}});
  for (const double size : {3., 5.}) {
    ZorDynFilletRadius radius(size);
    // Here each support names its own body. The fillet itself is made for the plate alone, and the
    // channel comes in through the ribbon.
    ZorDynFaceFaceFilletRibbon ribbon(plate, nullptr, -1, ground, channel, nullptr, -1, walls, &radius);
    ribbon.SetRelimitationMode(0, 0);
    const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(plate);
    fillet->Append(&ribbon);
    // The gap of 8 takes a ball up to a radius of 4: one of 3 passes, one of 5 has to be refused.
    EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), size < 4 ? "" : "TopOpIntAllGeo");
  }
}

// On the floor of a pocket whose corners are too narrow for the ball, between two flat stops; and round the mouth of a hole that
// is narrower than the ball.
TEST_F(Fillets, RoundsWhereRoomIsShort) {
  // The edges are given by their place in the body's list of cells, counted from 1. They mean
  // these places only as long as MakeMachinedPart and the import keep their order.
  const struct {
    unsigned Part;
    int Edge;
    double Radius;
  } cases[] = {{20026, 34, 2.444}, {22001, 52, 3.899}};
  for (const auto& [part, edge, size] : cases) {
    SCOPED_TRACE(part);
    ZorBody* const body = Import(MakeMachinedPart(part));
    ZorDynFilletRadius radius(size);
    ZorDynEdgeFilletRibbon ribbon(body->GetCells<ZorEdge>()[edge], &radius, 1);
    const ZorHandle<ZorQelJournalList> journal = MakeJournal();
    const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body, journal);
    fillet->Append(&ribbon);
    ASSERT_EQ(ErrorOf([&] { fillet->Run(); }), "");
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(fillet->GetResult())));
    ExpectCompleteJournal(journal, {body}, fillet->GetResult());
  }
}

TEST_F(Fillets, RefusesSizesThatNothingHas) {
  ZorBody* const body = Import(MakeBox({0, 0, 0}, {100, 50, 40}));
  // Not a number isn't greater than zero either, so it is expected to fail like 0 and -1, as too
  // small. Infinity passes that comparison and has an error of its own.
  for (const double size : {0., -1., std::nan(""), HUGE_VAL}) {
    ZorDynFilletRadius radius(size);
    ZorDynEdgeFilletRibbon along(body->GetCells<ZorEdge>()[1], &radius, 1);
    ZorDynFaceFaceFilletRibbon between(FacesAt(body, {{50, 25, 40}}), FacesAt(body, {{50, 0, 20}}), &radius);
    // A fillet for each kind of ribbon, so that the error of one can't hide that of the other.
    const std::unique_ptr<ZorDynFillet> fillets[] = {MakeFillet(body), MakeFillet(body)};
    fillets[0]->Append(&along);
    fillets[1]->Append(&between);
    for (const auto& fillet : fillets)
      EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), size > 0 ? "TopOpInInvalidOperator" : "TopOpInTooSmallLength");
  }
}

TEST_F(Fillets, RefusesRibbonsThatAreMissing) {
  ZorBody* const body = Import(MakeBox({0, 0, 0}, {100, 50, 40}));
  // The casts choose the overload, since a bare nullptr would fit all three.
  const std::function<void(ZorDynFillet&)> appends[] = {
      [](ZorDynFillet& ioFillet) { ioFillet.Append(static_cast<ZorDynEdgeFilletRibbon*>(nullptr)); },
      [](ZorDynFillet& ioFillet) { ioFillet.Append(static_cast<ZorDynFaceFaceFilletRibbon*>(nullptr)); },
      [](ZorDynFillet& ioFillet) { ioFillet.Append(static_cast<ZorDynRemoveFaceFilletRibbon*>(nullptr)); }};
  for (const auto& append : appends) {
    const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body);
    // Append has to take the null pointer without complaint: the error is expected from Run, and a
    // throw here would end the test.
    append(*fillet);
    EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "TopOpInNull");
  }
}

TEST_F(Fillets, SaysWhatIsWrongWithTheRadius) {
  ZorBody* const box = Import(MakeBox({0, 0, 0}, {60, 50, 40}));
  // 70 is more than any side of the box. The same size is tried along an edge and between faces,
  // as the messages differ; the fragments also fix how the number is written, without decimals.
  for (const auto& [size, isBetweenFaces, said] : {std::tuple(70., false, "try a smaller one"),
                                                   std::tuple(-2., false, " of -2 mm "), std::tuple(70., true, "radius 70 mm")}) {
    ZorDynFilletRadius radius(size);
    ZorDynEdgeFilletRibbon along(box->GetCells<ZorEdge>()[1], &radius, 1);
    ZorDynFaceFaceFilletRibbon between(FacesAt(box, {{30, 25, 40}}), FacesAt(box, {{30, 0, 20}}), &radius);
    const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(box);
    isBetweenFaces ? fillet->Append(&between) : fillet->Append(&along);
    try {
      fillet->Run();
      // Unlike FAIL this goes on with the next case.
      ADD_FAILURE() << said;
    } catch (const ZorXHContext& caught) {
      const std::string message = caught.Get()->GetMessage().GetText();
      EXPECT_NE(message.find(said), std::string::npos) << message;
    }
  }
}

// Where the faces go on smoothly there is nothing to round: a body as it was would look like a success.
TEST_F(Fillets, RefusesSmoothEdges) {
  ZorBody* const body = Import(MakeCylinder({0, 0, 0}, 20, 40));
  ZorListPtr<ZorEdge> smooth;
  for (ZorEdge* edge : body->GetCells<ZorEdge>())
    if (edge->GetStartVertex()->GetMathPoint().Z != edge->GetEndVertex()->GetMathPoint().Z) smooth.Append(edge);
  // Without this an empty ribbon could be refused for another reason, and the test would say
  // nothing about smooth edges.
  ASSERT_GT(smooth.Size(), 0);
  ZorDynFilletRadius radius(2);
  ZorDynEdgeFilletRibbon ribbon(smooth, &radius, 1);
  const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body);
  fillet->Append(&ribbon);
  EXPECT_EQ(ErrorOf([&] { fillet->Run(); }), "TopOpIntAllGeo");
  EXPECT_FALSE(fillet->GetResult());
}

// A part where one of the ribbons doesn't go in as it is: its edge is rounded in another way.
TEST_F(Fillets, SewsRibbonsCleanly) {
  ZorBody* const body = Import(MakeMachinedPart(5005));
  const ZorListPtr<ZorEdge> edges = body->GetCells<ZorEdge>();
  ZorDynFilletRadius radius(0.3);
  int sewn = 0;
  // Every fifth edge keeps the run short and still meets different places of the part.
  for (int k = 5; k <= edges.Size(); k += 5) {
    const ZorListPtr<ZorFace> faces = ZorTopTools::GetBorderedFaces(edges[k], body);
    // A ribbon needs a face on either side; a seam, for one, has the same face on both.
    if (faces.Size() != 2) continue;
    const ZorMathPoint start = edges[k]->GetStartVertex()->GetMathPoint(), end = edges[k]->GetEndVertex()->GetMathPoint();
    ZorDynFaceFaceFilletRibbon ribbon(faces[1], faces[2], &radius);
    const std::unique_ptr<ZorDynFillet> fillet = MakeFillet(body);
    // The middle between the edge's ends, which lies beside a curved edge and on the vertex of a
    // closed one.
    fillet->SetHelpPoint({(start.X + end.X) / 2, (start.Y + end.Y) / 2, (start.Z + end.Z) / 2});
    fillet->Append(&ribbon);
    const std::string error = ErrorOf([&] { fillet->Run(); });
    // Either there is a result or an error, not both and not neither.
    EXPECT_EQ(fillet->GetResult() == nullptr, !error.empty());
    EXPECT_NE(error, "TopOpIntAllTopo") << k;  // there is none between smooth faces alone
    // Other errors are accepted here: not each of these edges has to be rounded, but what comes
    // out has to be valid.
    if (!fillet->GetResult()) continue;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(fillet->GetResult()))) << k;
    ++sewn;
  }
  // Else the test would pass if all of the ribbons were refused.
  EXPECT_GT(sewn, 0);
}
