/*
 * Checks three operators that move faces by given distances: one hollows a solid, one offsets a
 * body, and one fills the space between two offsets of a skin. The bodies come from Open CASCADE
 * shapes simple enough for their volumes to be worked out by hand. Many tests use faces that are
 * bent too tightly for their offset. With SetOffsetMixte on, such a face is replaced by another as
 * long as that stays within the allowed deviation; without it, or beyond the deviation, the run
 * ends with an error and names the face. Journals, warnings and written records are checked as
 * well.
 */
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "ZorShellOperatorPlus.h"
#include "ZorThickPlus.h"
#include "ZorThickSurfacePlus.h"
#include "engine/ZorEngineBridge.h"
#include "search/ZorBodySearch.h"
#include "support/CapturedOutput.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Replay.h"
#include "support/Skins.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"

namespace {

class RobustOffset : public Operators {
 protected:
  static double VolumeOfBody(const ZorBody* iBody) { return ZorBodyFigures(*iBody).Volume; }
  // The middle of the box, which for a bent face needn't lie on the face.
  static ZorMathPoint MiddleOf(const ZorCell* iCell) {
    ZorMathPoint low, high;
    iCell->GetBoundingBox().GetExtremities(low, high);
    return {(low.X + high.X) / 2, (low.Y + high.Y) / 2, (low.Z + high.Z) / 2};
  }
  // As the face that lies there stands in the body.
  static ZorMathVector NormalAt(const ZorBody* iBody, const ZorMathPoint& iPoint) {
    // The cast holds only where the nearest cell is a face, so the point must lie inside one and
    // not on an edge or a corner. The normal is then turned by the face's orientation in the first
    // domain, since the surface may lead the other way.
    const auto* const face = static_cast<const ZorFace*>(ZorFindNearestOnBody(iBody, iPoint).Cell);
    ZorSurParam place;
    ZorMathDirection normal;
    face->GetSurface()->GetParam(iPoint, place);
    face->GetNormal(place, normal);
    return normal * static_cast<double>(iBody->GetDomain(1)->GetOrientation(face));
  }
  static ZorFace* TopOf(const ZorBody* iBody) {
    const ZorListPtrZorFace faces = iBody->GetCells<ZorFace>();
    // Compares middles of boxes, so a level top wins over walls that reach just as high: 100
    // against 50 for a cube of 100.
    return *std::ranges::max_element(faces, {}, [](const ZorFace* iFace) { return MiddleOf(iFace).Z; });
  }
  // z = x x / 4 up to x = 10, so of radius 2 at the bottom, with planes that go on from it. Upside down it is a ridge; a trough
  // may go on into one.
  static TopoDS_Wire MakeTrough(bool iIsRidge = false, bool iHasBoth = false) {
    BRepBuilderAPI_MakeWire wire;
    gp_Pnt end(-14, 0, iIsRidge ? -45 : 45);
    const auto addBend = [&](double iX, double iZ, double iSide) {
      // For a trough at 0 the poles give x = -10 + 20 t and z = 25 (1 - 2 t)^2, which is x x / 4.
      // At its ends the curve climbs by 5, like the planes with 20 up over 4 across, so the line
      // has no kinks.
      TColgp_Array1OfPnt poles(1, 3);
      poles(1) = gp_Pnt(iX - 10, 0, iZ + 25 * iSide);
      poles(2) = gp_Pnt(iX, 0, iZ - 25 * iSide);
      poles(3) = gp_Pnt(iX + 10, 0, iZ + 25 * iSide);
      wire.Add(BRepBuilderAPI_MakeEdge(end, poles(1)));
      wire.Add(BRepBuilderAPI_MakeEdge(new Geom_BezierCurve(poles)));
      end = poles(3);
    };
    addBend(0, 0, iIsRidge ? -1 : 1);
    // The ridge takes over at (14, 0, 45), where a plane from (10, 0, 25) arrives with the same
    // slope of 5, and has its top at z = 70.
    if (iHasBoth) addBend(24, 70, -1);
    wire.Add(BRepBuilderAPI_MakeEdge(end, end.Translated(gp_Vec(4, 0, iIsRidge || iHasBoth ? -20 : 20))));
    return wire.Wire();
  }
  ZorBody* MakeBody(const TopoDS_Shape& iShape) const { return ZorCreateBodyFromShape(Factory, iShape); }
  static std::string ScriptOf(ZorTopOperator& iOperator) {
    const CapturedOutput output;
    iOperator.Dump(ZorQelOutput::GetOut());
    return output.Get();
  }
  // What a loader makes of the operator's record.
  template <class Operator, class Load>
  std::unique_ptr<Operator> Reload(Operator& ioOperator, const Load& iLoad) {
    // The record goes through plain bytes, so the new operator gets nothing from the old one but
    // what was written and the factory that both use. The caller owns it.
    ZorQelStream stream(Factory);
    ioOperator.RequireDefinitionOfInputAndOutputObjects();
    ioOperator.WriteInput(stream);
    ZorQelStream reader(stream.GetBytes(), Factory);
    return std::unique_ptr<Operator>(iLoad(reader));
  }
};

// A box with a boss on top.
TopoDS_Shape MakeBossedBox() { return Fuse(MakeBox({0, 0, 0}, {100, 100, 50}), MakeBox({40, 40, 50}, {60, 60, 70})); }

}  // namespace

TEST_F(RobustOffset, ABoxIsHollowed) {
  ZorBody* const box = MakeBody(MakeBox({0, 0, 0}, {100, 100, 100}));
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  const std::unique_ptr<ZorShellOperatorPlus> shell(ZorCreateDynShellPlus(&data, box, -5, 0));
  shell->AppendOpening(TopOf(box));
  ASSERT_EQ(shell->Run(), 1);
  EXPECT_NEAR(VolumeOfBody(shell->GetResult()), 230500, 1);  // 100^3 - 90 90 95
  for (ZorFace* face : box->GetCells<ZorFace>()) {
    ZorQelJournal::Objects images;
    journal->FindLasts(face, images);
    EXPECT_GT(images.Size(), 0);
  }
}

// Lines that part a plane run through some of its corners.
TEST_F(RobustOffset, AStepOfTwoBoxesIsHollowedExactly) {
  // No face is opened, so the cavity is closed all round: 56 x 36 from z = 2 to 8, and above it 21
  // x 36 from z = 8 to 28.
  ZorShellOperatorPlus shell(MakeBody(Fuse(MakeBox({0, 0, 0}, {60, 40, 10}), MakeBox({0, 0, 0}, {25, 40, 30}))), nullptr, -2, 0);
  ASSERT_EQ(shell.Run(), 1);
  EXPECT_NEAR(VolumeOfBody(shell.GetResult()), 44000 - 56 * 36 * 6 - 21 * 36 * 20, 1e-3);
}

TEST_F(RobustOffset, HollowingsAreNotCopied) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorTopData data;
  const ZorShellOperatorPlus shell(box, &data, -1, 0);
  EXPECT_EQ(ErrorOf([&] { const ZorShellOperatorPlus copy(shell); }), "TopOpIntShell");
}

TEST_F(RobustOffset, ASkinBecomesAVolume) {
  const TopoDS_Shape cylinder = MakeCylinder({0, 0, 0}, 10, 20);
  TopoDS_Shape side;
  for (TopExp_Explorer face(cylinder, TopAbs_FACE); face.More(); face.Next())
    if (AreaOf(face.Current()) > 1000) side = face.Current();  // 400 pi, the ends 100 pi
  ZorBody* const skin = MakeBody(side);
  // Its normals may lead either way.
  const double outwards = M_PI * 20 * (144 - 81), inwards = M_PI * 20 * (121 - 64);
  EXPECT_NEAR(outwards, 3958.4, 0.05);
  double volumes[2] = {};
  for (const int turned : {0, 1}) {
    // With normals that lead outwards the first pair reaches from radius 9 to 12 and the second
    // from 8 to 11; with normals inwards it is the other way round. Sorting the two volumes by
    // size fits both cases.
    ZorThickSurfacePlus thick(nullptr, skin, turned ? -2 : -1, turned ? 1 : 2);
    ASSERT_EQ(thick.Run(), 1);
    volumes[turned] = VolumeOfBody(thick.GetResult());
  }
  EXPECT_NEAR(std::max(volumes[0], volumes[1]), outwards, 0.05);
  EXPECT_NEAR(std::min(volumes[0], volumes[1]), inwards, 0.05);
}

TEST_F(RobustOffset, AVolumeIsCombinedWithAnotherBody) {
  ZorBody* const skin = MakeBody(MakePlanarFace({0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  ZorBody* const block = MakeBody(MakeBox({0, 0, -5}, {5, 10, 5}));
  ZorThickSurfacePlus thick(nullptr, skin, -1, 1);
  // Type 1 joins the two (500 + 200 - 100), type 2 keeps what is common, and type 3 takes the
  // plate from the block (500 - 100). The block taken from the plate would leave 100.
  const double volumes[] = {600, 100, 400};  // of the block's 500 and the plate's 200 100 are common
  for (const int type : {1, 2, 3}) {
    thick.SetBooleanOperation(type, block, nullptr);
    ASSERT_EQ(thick.Run(), 1);
    ASSERT_TRUE(thick.GetBooleanResult());
    EXPECT_NEAR(VolumeOfBody(thick.GetBooleanResult()), volumes[type - 1], 1e-3);
  }
  // Type 0 switches the combination off again, and the result of the earlier runs must not remain.
  thick.SetBooleanOperation(0, block, nullptr);
  thick.Run();
  EXPECT_FALSE(thick.GetBooleanResult());
}

// Faces that must go are closed over before the rest moves.
TEST_F(RobustOffset, FacesAreRemoved) {
  ZorBody* const body = MakeBody(MakeBossedBox());
  ZorListPtrZorFace boss;
  // The boss's four sides have their middle at z = 60 and its top lies at 70, while the box's own
  // faces come up to 50 at most.
  for (ZorFace* face : body->GetCells<ZorFace>())
    if (MiddleOf(face).Z > 55) boss.Append(face);
  ASSERT_EQ(boss.Size(), 5);
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  ZorThickPlus thick(&data, body);
  thick.SetDefaultOffsetValue(1);
  thick.SetMandatoryFacesToRemove(boss, 0);
  ASSERT_EQ(thick.Run(), 1);
  EXPECT_NEAR(VolumeOfBody(thick.GetResult()), 102 * 102 * 52, 1e-2);
  int gone = 0;
  for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry))
    if (entry->CastToReportItem()->GetType() == ZorQelJournal::Deletion) gone++;
  EXPECT_EQ(gone, 5);

  // Those of another body, which has gone by the time of the run.
  ZorBody* const other = MakeBody(MakeBossedBox());
  ZorThickPlus mistaken(nullptr, body);
  mistaken.SetDefaultOffsetValue(1);
  mistaken.SetMandatoryFacesToRemove(other->GetCells<ZorFace>(), 0);
  // The faces handed over no longer exist when Run begins. Some error has to come, but which one
  // is left open.
  Factory->Remove(other, 1);
  EXPECT_NE(ErrorOf([&] { mistaken.Run(); }), "");

  // On the inside alone the wall is thicker below the boss.
  for (const bool isRemoved : {false, true}) {
    ZorShellOperatorPlus shell(body, nullptr, -5, 0);
    if (isRemoved) shell.SetMandatoryFacesToRemove(boss, 0);
    ASSERT_EQ(shell.Run(), 1);
    // The outside keeps its boss in both cases. If the inside follows it, the cavity has a shaft
    // of 10 x 10 from z = 45 to 65; if not, the boss stays solid.
    const double cavity = 90 * 90 * 40 + (isRemoved ? 0 : 10 * 10 * 20);
    EXPECT_NEAR(VolumeOfBody(shell.GetResult()), 100 * 100 * 50 + 20 * 20 * 20 - cavity, 1e-2);
  }
}

TEST_F(RobustOffset, FacesMoveByOffsetsOfTheirOwn) {
  ZorBody* const box = MakeBody(MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorThickPlus thick(nullptr, box);
  thick.SetDefaultOffsetValue(1);
  thick.Append(TopOf(box), 5);
  ASSERT_EQ(thick.Run(), 1);
  // Each wall moves by 1, and the height becomes 10 + 1 + 5 = 16.
  EXPECT_NEAR(VolumeOfBody(thick.GetResult()), 12 * 12 * 16, 1e-3);

  ZorShellOperatorPlus shell(box, nullptr, -1, 0);
  shell.AppendSpecialOffset(TopOf(box), -3, 0);
  shell.AppendSpecialOffset(TopOf(box), -2, 0);  // the last one counts
  ASSERT_EQ(shell.Run(), 1);
  // With -2 on top the cavity is 10 - 1 - 2 = 7 high; the earlier -3 would make it 6.
  EXPECT_NEAR(VolumeOfBody(shell.GetResult()), 1000 - 8 * 8 * 7, 1e-3);
}

// What can't be offset ends with the error of the first try, and the faces to blame.
TEST_F(RobustOffset, AFailureNamesTheFaces) {
  TColgp_Array2OfPnt poles(1, 3, 1, 2);  // a trough z = x x / 4, so of radius 2
  for (const int end : {1, 2})
    for (const int column : {1, 2, 3}) poles(column, end) = gp_Pnt(10 * column - 20, 20 * end - 20, column == 2 ? -25 : 25);
  ZorBody* const trough = MakeBody(BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), 1e-7).Face());
  int failures = 0;
  for (const double offset : {1., -1., 4., -4.}) {
    ZorThickPlus thick(nullptr, trough);
    thick.SetDefaultOffsetValue(offset);
    // Replacing is off, so that the tight face itself decides whether the run fails.
    thick.SetOffsetMixte(0, 0);
    const std::string key = ErrorOf([&] { thick.Run(); });
    ZorListPtrZorFace tricky, regularisable;
    ZorRawCollint numbers;
    thick.GetTrickyFaces(tricky);
    thick.GetFacesToRegularise(regularisable, numbers);
    // Either there is a result with no error and empty lists, or an error with no result and one
    // face in each list.
    EXPECT_EQ(thick.GetResult() == nullptr, !key.empty());
    EXPECT_EQ(tricky.Size(), !key.empty());
    EXPECT_EQ(regularisable.Size(), !key.empty());
    if (key.empty()) continue;
    failures++;
    // An offset of 1 stays below the radius of 2 on both sides. One of 4 exceeds it, but that
    // matters just towards the centre, so one of the four runs fails whichever way the normals
    // lead.
    EXPECT_EQ(std::abs(offset), 4);
    EXPECT_EQ(key, "TopOpInInvalidOperator");
    EXPECT_EQ(numbers[1], 1);
  }
  EXPECT_EQ(failures, 1);  // on the hollow side
}

// A fillet of radius 3 can't move inwards by 5. What replaces it lies at least 0.343 beside it: where the circle of radius 5 that
// touches both sides passes the smaller one's ends.
TEST_F(RobustOffset, ATightFilletIsReplacedWithinTheDeviation) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {60, 50, 40});
  BRepFilletAPI_MakeFillet rounding(box);
  rounding.Add(3, TopoDS::Edge(TopExp_Explorer(box, TopAbs_EDGE).Current()));
  ZorBody* const body = MakeBody(rounding.Shape());
  ZorFace* fillet = nullptr;
  for (ZorFace* face : body->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() != ZorType::Plane) fillet = face;
  // The runs with SetOffsetMixte(1) in these tests get a configuration of their own; the runs
  // without it leave it null.
  const auto newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  // The two deviations lie on either side of 0.343, so the first run has to succeed and the second
  // to fail.
  for (const double deviation : {2., 0.3}) {
    const auto journal = MakeJournal();
    ZorTopData data(newest, journal);
    ZorThickPlus thick(&data, body);
    thick.SetDefaultOffsetValue(-5);
    thick.SetOffsetMixte(1, 0);
    thick.SetDeviationAllowed(deviation);
    thick.SetWarningMode(701);
    const std::string error = ErrorOf([&] { thick.Run(); });
    if (deviation < 0.343) {
      EXPECT_EQ(error, "TopOpInInvalidOperator");
      EXPECT_FALSE(thick.GetResult());
      ZorListPtrZorFace tricky;
      thick.GetTrickyFaces(tricky);
      ASSERT_EQ(tricky.Size(), 1);
      EXPECT_EQ(tricky[1], fillet);
      continue;
    }
    ASSERT_EQ(error, "");
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(thick.GetResult())));
    // This is the box less 5 all round, with sharp edges. The upright edge may stay rounded: a
    // radius r takes away (1 - pi / 4) r r * 30, which is within 100 up to a radius of about 3.9.
    EXPECT_NEAR(VolumeOfBody(thick.GetResult()), 50 * 40 * 30, 100);
    ZorTopOpInError* const warning = thick.GetWarning();
    ASSERT_TRUE(warning);
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    warning->GetDiagnosisList(diagnoses, 1);
    ASSERT_EQ(diagnoses.Size(), 1);
    EXPECT_STREQ(diagnoses[1]->GetMsgId(), "TopOpInThickPlusRegularizedFaces_ERR_6582");
    ZorListPtr<ZorBody> places, others;
    diagnoses[1]->GetLocation(places, others, 0);
    warning->Flush();
    ASSERT_EQ(places.Size(), 1);
    // The warning has to point at the fillet of the given body, not at the face that has replaced
    // it.
    EXPECT_TRUE(places[1]->Contains(fillet));
    for (ZorFace* face : body->GetCells<ZorFace>()) {
      ZorQelJournal::Objects images;
      journal->FindLasts(face, images);
      EXPECT_GT(images.Size(), 0);
    }
  }
}

// Past its centre a bowl would come out again, turned inside out.
TEST_F(RobustOffset, ABowlDoesNotPassItsCentre) {
  const TopoDS_Shape block = Cut(MakeBox({-9, -9, -9}, {9, 9, 0}), MakeSphere({0, 0, 0}, 3));
  TopoDS_Shape bowl;
  for (TopExp_Explorer face(block, TopAbs_FACE); face.More(); face.Next())
    if (BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Sphere) bowl = face.Current();
  ZorBody* const skin = MakeBody(bowl);
  // Moved both ways by the same distance, one side heads for the centre whichever way the normals
  // lead. 2.5 leaves it a radius of 0.5; 3.5 and 8 would carry it past.
  for (const double offset : {2.5, 3.5, 8.}) {
    ZorThickSurfacePlus thick(nullptr, skin, -offset, offset);
    EXPECT_EQ(ErrorOf([&] { thick.Run(); }), offset < 3 ? "" : "TopOpInInvalidOperator") << offset;
    ZorListPtrZorFace tricky;
    thick.GetTrickyFaces(tricky);
    EXPECT_EQ(tricky.Size(), offset < 3 ? 0 : skin->GetCells<ZorFace>().Size());
    if (offset > 3) continue;
    // Half the shell between the spheres.
    EXPECT_NEAR(VolumeOfBody(thick.GetResult()), 2 * M_PI / 3 * (std::pow(3 + offset, 3) - std::pow(3 - offset, 3)), 0.1);
  }
}

// A small rounding is gone on one side, or on both.
TEST_F(RobustOffset, FacesThatVanishAreReported) {
  BRepBuilderAPI_MakeWire line(BRepBuilderAPI_MakeEdge(gp_Pnt(10, 0, 0), gp_Pnt(1, 0, 0)));
  // The circle turns about +y, which leads from (1, 0, 0) to (0, 0, 1) by the short way, a
  // quarter. Turned about -y, the edge would take the other three quarters.
  const gp_Circ circle(gp_Ax2(gp_Pnt(1, 0, 1), gp_Dir(0, 1, 0)), 1);
  line.Add(BRepBuilderAPI_MakeEdge(circle, gp_Pnt(1, 0, 0), gp_Pnt(0, 0, 1)));
  line.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(0, 0, 1), gp_Pnt(0, 0, 10)));
  ZorBody* const skin = MakeBody(BRepPrimAPI_MakePrism(line.Wire(), gp_Vec(0, 20, 0)).Shape());
  // Gives distances the sign that leads to the hollow side, where the rounding's radius of 1 gets
  // used up.
  const double inwards = NormalAt(skin, {5, 10, 0}).Z > 0 ? 1 : -1;
  for (const double from : {0., 1.5}) {
    SCOPED_TRACE(from);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    ZorThickSurfacePlus thick(&data, skin, from * inwards, 3 * inwards);
    ASSERT_EQ(ErrorOf([&] { thick.Run(); }), "");
    // The section is a square of 10 - from less the square of 7 that lies beyond 3. From 0 the
    // skin itself is the outer side, and its rounding takes 1 - pi / 4 off the corner. From 1.5
    // both sides have passed the radius and are sharp there.
    const double corner = from > 0 ? 0 : 1 - M_PI / 4;
    EXPECT_NEAR(VolumeOfBody(thick.GetResult()), (std::pow(10 - from, 2) - 7 * 7 - corner) * 20, 1e-2);
    int gone = 0;
    for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry))
      gone += entry->CastToReportItem()->GetType() == ZorQelJournal::Deletion;
    // The rounding counts as deleted once both sides have lost it; from 0, one side still shows
    // it.
    EXPECT_EQ(gone, from > 0);
  }
}

// One upright edge is rounded more tightly than the walls are thick. Faces keep their own offsets when another face takes the
// fillet's place; where that one would deviate too much nothing is made, rather than let the fillet vanish.
TEST_F(RobustOffset, OwnOffsetsOutliveTheSecondPass) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {60, 50, 40});
  BRepFilletAPI_MakeFillet rounding(box);
  // Looks for the upright edge at x = 0 and y = 0 by both its ends. The explorer reaches an edge
  // again from the face beside it, so the search stops at the first.
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next())
    if (BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
        curve.Value(curve.FirstParameter()).X() < 1 && curve.Value(curve.LastParameter()).X() < 1 &&
        curve.Value(curve.FirstParameter()).Y() < 1 && curve.Value(curve.LastParameter()).Y() < 1) {
      rounding.Add(3, TopoDS::Edge(edge.Current()));
      break;
    }
  ZorBody* const body = MakeBody(rounding.Shape());
  const ZorListPtrZorFace faces = body->GetCells<ZorFace>();
  ZorFace* const floor = *std::ranges::min_element(faces, {}, [](const ZorFace* iFace) { return MiddleOf(iFace).Z; });
  const auto newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorTopData data(newest);
  const double whole = VolumeOfBody(body);
  for (const double deviation : {2., 0.3}) {
    SCOPED_TRACE(deviation);
    // Takes the base class, so that one check serves both operators; options that they take in
    // different forms are set before the call. The ASSERT leaves just this lambda, not the test.
    const auto check = [&](ZorRobustOffsetOperator& ioOperator, double iVolume) {
      ioOperator.SetDeviationAllowed(deviation);
      const std::string error = ErrorOf([&] { ioOperator.Run(); });
      EXPECT_EQ(error, deviation < 0.343 ? "TopOpInInvalidOperator" : "");
      ASSERT_EQ(ioOperator.GetResult() == nullptr, !error.empty());
      if (!error.empty()) return;
      EXPECT_TRUE(IsValid(ZorGetShapeOfBody(ioOperator.GetResult())));
      EXPECT_NEAR(VolumeOfBody(ioOperator.GetResult()), iVolume, 300);  // what the rounder edge takes away
    };
    ZorThickPlus thick(&data, body);
    thick.SetDefaultOffsetValue(-5);
    thick.Append(floor, -6);
    thick.SetOffsetMixte(1, 0);
    // The height is 40 - 5 - 6 = 29; if the second pass lost the floor's own offset it would be
    // 30.
    check(thick, 50 * 40 * 29);
    ZorShellOperatorPlus shell(body, &data, -5, 0);
    shell.AppendSpecialOffset(floor, -6, 0);
    shell.AppendOpening(TopOf(body));
    shell.SetOffsetMixte(1);
    // The cavity is open at the top and begins at the floor's own 6, so it is 40 - 6 = 34 high.
    check(shell, whole - 50 * 40 * 34);
  }
}

// Beside the trough a level strip of 20 x 40 is thicker by 2. Its offset ends where that of the slope has come to, at x = 11.74
// half way between.
TEST_F(RobustOffset, AThickSkinKeepsOwnOffsetsOverTheSecondPass) {
  BRepBuilderAPI_MakeWire line(MakeTrough());
  line.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(14, 0, 45), gp_Pnt(34, 0, 45)));
  ZorBody* const skin = MakeBody(BRepPrimAPI_MakePrism(line.Wire(), gp_Vec(0, 40, 0)).Shape());
  const ZorListPtrZorFace faces = skin->GetCells<ZorFace>();
  ZorFace* const strip = *std::ranges::max_element(faces, {}, [](const ZorFace* iFace) { return MiddleOf(iFace).X; });
  const double upwards = NormalAt(skin, {0, 20, 0}).Z > 0 ? 1 : -1;
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
  double volumes[2] = {};
  for (const bool hasOwn : {false, true}) {
    // The first side stays on the skin and the second goes up, into the hollow of the trough.
    ZorThickSurfacePlus thick(&data, skin, 0, 3 * upwards);
    if (hasOwn) thick.Append(strip, 0, 5 * upwards);
    thick.SetOffsetMixte(1);
    ASSERT_EQ(ErrorOf([&] { thick.Run(); }), "");
    volumes[hasOwn] = VolumeOfBody(thick.GetResult());
  }
  // The slope z = 5 x - 25 moves by 3 across itself, which lifts it by 3 sqrt(26) = 15.3. Half way
  // between the strip's offsets of 3 and 5, at z = 49, it stands at x = (49 + 25 - 15.3) / 5 =
  // 11.74. What the two volumes have in common cancels out.
  EXPECT_NEAR(volumes[1] - volumes[0], 2 * (34 - 11.74) * 40, 1);
}

// Whichever side is too tight, also when it isn't the one that moves most. What lies above a trough lies below a ridge.
TEST_F(RobustOffset, FacesAreReplacedForTheSideThatRefusesThem) {
  const auto newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorTopData data(newest);
  const auto thicken = [&](const TopoDS_Wire& iLine, double iFirst, double iSecond) {
    ZorBody* const skin = MakeBody(BRepPrimAPI_MakePrism(iLine, gp_Vec(0, 40, 0)).Shape());
    ZorThickSurfacePlus thick(&data, skin, iFirst, iSecond);
    thick.SetOffsetMixte(1);
    EXPECT_EQ(ErrorOf([&] { thick.Run(); }), "") << iFirst << " " << iSecond;
    EXPECT_TRUE(thick.GetResult() && IsValid(ZorGetShapeOfBody(thick.GetResult())));
    return thick.GetResult() ? VolumeOfBody(thick.GetResult()) : 0;
  };
  // The bend has a radius of 2, so 2.5 and 3 are both too much for its hollow side. With both
  // uneven pairs the smaller offset falls on that side once, whichever way the normals lead. A
  // ridge is the trough mirrored in z, so its offsets change sign and place.
  for (const auto& [first, second] : {std::pair(-3., 3.), {-3., 2.5}, {-2.5, 3.}})
    EXPECT_NEAR(thicken(MakeTrough(), first, second), thicken(MakeTrough(true), -second, -first), 1);
  thicken(MakeTrough(false, true), -3, 3);  // one is too tight above, the other below
}

// What a new face leaves out of its rectangle doesn't bend it.
TEST_F(RobustOffset, ASlantedTroughTakesBothOffsets) {
  // The sweep leads 10 across for 40 along, so the ends of the faces aren't square to the profile.
  ZorBody* const skin = MakeBody(BRepPrimAPI_MakePrism(MakeTrough(), gp_Vec(10, 40, 0)).Shape());
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
  for (const double offset : {-4., 4.}) {
    ZorThickPlus thick(&data, skin);
    thick.SetDefaultOffsetValue(offset);
    thick.SetOffsetMixte(1, 0);
    EXPECT_EQ(ErrorOf([&] { thick.Run(); }), "") << offset;
    EXPECT_TRUE(thick.GetResult() && IsValid(ZorGetShapeOfBody(thick.GetResult())));
  }
}

// Where roundings of 1 meet, or lead round a pin, nothing rounder can stand for them. Sharp corners would lie 0.41 beside them.
TEST_F(RobustOffset, RoundingsThatMeetVanishWithinTheDeviation) {
  const auto roundTop = [](const TopoDS_Shape& solid) {
    BRepFilletAPI_MakeFillet rounding(solid);
    // Both ends at z = 20 add up to 40. The cylinder's upper circle counts as well, as it begins
    // and ends in one point; its seam from 0 to 20 adds up to just 20.
    for (TopExp_Explorer edge(solid, TopAbs_EDGE); edge.More(); edge.Next())
      if (const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
          curve.Value(curve.FirstParameter()).Z() + curve.Value(curve.LastParameter()).Z() > 39.9)
        rounding.Add(1, TopoDS::Edge(edge.Current()));
    return rounding.Shape();
  };
  // The offset of 2 uses up the roundings of 1, so the results have sharp edges: 40 - 4 by 30 - 4
  // by 20 - 4, and a radius of 10 - 2 with a height of 20 - 4.
  const struct {
    TopoDS_Shape Solid;
    double Volume;  // less 2 all round
  } cases[] = {{roundTop(MakeBox({0, 0, 0}, {40, 30, 20})), 36 * 26 * 16},
               {roundTop(MakeCylinder({0, 0, 0}, 10, 20)), M_PI * 8 * 8 * 16}};
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
  for (const auto& [solid, volume] : cases)
    for (const double deviation : {2., 0.3}) {
      SCOPED_TRACE(testing::Message() << volume << " " << deviation);
      ZorThickPlus thick(&data, MakeBody(solid));
      thick.SetDefaultOffsetValue(-2);
      thick.SetOffsetMixte(1, 0);
      thick.SetDeviationAllowed(deviation);
      // 0.41 is sqrt(2) - 1, the distance from a right-angled corner to the middle of a rounding
      // of 1.
      EXPECT_EQ(ErrorOf([&] { thick.Run(); }), deviation < 0.41 ? "TopOpInInvalidOperator" : "");
      if (deviation > 0.41) {
        ASSERT_TRUE(thick.GetResult());
        EXPECT_NEAR(VolumeOfBody(thick.GetResult()), volume, 0.1);
      }
    }
}

// The largest offset may be that of another face, which leads the other way, or of the fillet alone.
TEST_F(RobustOffset, AFilletIsReplacedForItsOwnWay) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {60, 50, 40});
  BRepFilletAPI_MakeFillet rounding(box);
  rounding.Add(3, TopoDS::Edge(TopExp_Explorer(box, TopAbs_EDGE).Current()));  // upright
  ZorBody* const body = MakeBody(rounding.Shape());
  const ZorListPtrZorFace faces = body->GetCells<ZorFace>();
  ZorFace* const floor = *std::ranges::min_element(faces, {}, [](const ZorFace* iFace) { return MiddleOf(iFace).Z; });
  ZorFace* const fillet =
      *std::ranges::find_if(faces, [](const ZorFace* iFace) { return iFace->GetSurface()->GetTypeCode() != ZorType::Plane; });
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
  ZorThickPlus thick(&data, body);
  thick.SetDefaultOffsetValue(-5);
  thick.Append(floor, 6);
  thick.SetOffsetMixte(1, 0);
  thick.SetDeviationAllowed(2);
  EXPECT_EQ(ErrorOf([&] { thick.Run(); }), "");
  ASSERT_TRUE(thick.GetResult());
  // The height is 40 - 5 + 6 = 41. The floor goes outwards further than the fillet goes inwards,
  // so the largest offset doesn't tell which way the fillet is too tight.
  EXPECT_NEAR(VolumeOfBody(thick.GetResult()), 50 * 40 * 41, 100);

  ZorShellOperatorPlus shell(body, &data, -2, 0);
  // The other faces' -2 would leave the fillet a radius of 1; its own -5 is more than its radius
  // of 3.
  shell.AppendSpecialOffset(fillet, -5, 0);
  shell.AppendOpening(TopOf(body));
  shell.SetOffsetMixte(1);
  shell.SetDeviationAllowed(2);
  EXPECT_EQ(ErrorOf([&] { shell.Run(); }), "");
  ASSERT_TRUE(shell.GetResult());
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(shell.GetResult())));
}

// The switch is read while the library is loaded, so in a process of its own.
TEST_F(RobustOffset, SolidsHaveNoBordersToClean) {
  // In this style the child starts the program anew, so the library is loaded with both variables
  // already set. A plain fork would inherit what this process has read at its start.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  setenv("ZorMathDebugMode", "1", 1);
  setenv("ZorOffset_BorderDerivationCleaner", "1", 1);
  const auto run = [&] {
    ZorThickPlus thick(nullptr, MakeBody(MakeBox({0, 0, 0}, {10, 10, 10})));
    thick.SetDefaultOffsetValue(1);
    return ErrorOf([&] { thick.Run(); }).empty() && std::abs(VolumeOfBody(thick.GetResult()) - 12 * 12 * 12) < 1e-3;
  };
  // The child does the offset and compares the volume itself, since the parent sees no more of it
  // than the exit code. _Exit leaves at once, without the usual clean-up of the process.
  EXPECT_EXIT(std::_Exit(run() ? 0 : 1), testing::ExitedWithCode(0), "");
  // Taken back, so that processes started by later tests don't inherit the switches.
  unsetenv("ZorMathDebugMode");
  unsetenv("ZorOffset_BorderDerivationCleaner");
}

// What is too tight for one side gets replaced there; on the other, which doesn't move, the first face may stay.
TEST_F(RobustOffset, TheSideThatStaysKeepsItsFaces) {
  const auto newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  BRepBuilderAPI_MakeWire border(MakeTrough());
  // Closes the section at z = 45; swept, this line becomes the top face that is opened below.
  border.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(-14, 0, 45), gp_Pnt(14, 0, 45)));
  ZorBody* const skin = MakeBody(BRepPrimAPI_MakePrism(MakeTrough(), gp_Vec(0, 40, 0)).Shape());
  ZorBody* const solid = MakeBody(BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border.Wire()).Face(), gp_Vec(0, 40, 0)).Shape());
  const ZorMathPoint bottom{0, 20, 0};
  for (const bool isSolid : {false, true})
    for (const bool isConstant : {true, false}) {
      SCOPED_TRACE(testing::Message() << isSolid << isConstant);
      ZorBody* const body = isSolid ? solid : skin;
      const auto journal = MakeJournal();
      ZorTopData data(newest, journal);
      // Takes a named operator as well as a temporary one. The body it returns is used after the
      // operator has gone, so it must not end with it.
      const auto run = [&](auto&& ioOperator) {
        ioOperator.SetOffsetMixte(1);
        ioOperator.SetConstantThickness(isConstant);
        EXPECT_EQ(ErrorOf([&] { ioOperator.Run(); }), "");
        return ioOperator.GetResult();
      };
      ZorBody* result = nullptr;
      if (isSolid) {
        ZorShellOperatorPlus shell(body, &data, -3, 0);
        shell.AppendOpening(TopOf(body));
        result = run(shell);
      } else {
        const double upwards = NormalAt(skin, bottom).Z > 0 ? 1 : -1;
        result = run(ZorThickSurfacePlus(&data, body, 0, 3 * upwards));
      }
      ASSERT_TRUE(result);
      EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
      const double missed = ZorFindNearestOnBody(result, bottom).Distance;
      // The bottom line tells the old face from a rounder one, which misses it. With constant
      // thickness both sides are replaced; without it the side with offset 0 still runs through
      // the line.
      EXPECT_EQ(missed < 1e-3, !isConstant);
      for (ZorFace* face : result->GetCells<ZorFace>()) {
        ZorQelJournal::Objects origins;
        journal->FindFirsts(face, origins);
        EXPECT_GT(origins.Size(), 0);
        // Faces of the result have to lead back to cells of the given body, not to a face that was
        // made on the way.
        for (ZorGeometry* origin : origins) EXPECT_TRUE(body->Contains(dynamic_cast<ZorCell*>(origin)));
      }
    }
}

// A new face for all of the trough would deviate more; locally only its bottom is replaced.
TEST_F(RobustOffset, ATroughIsHollowedWithinTheDeviation) {
  constexpr double deviation = 2;
  BRepBuilderAPI_MakeWire border(MakeTrough());
  border.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(-14, 0, 45), gp_Pnt(14, 0, 45)));
  ZorBody* const body = MakeBody(BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border.Wire()).Face(), gp_Vec(0, 40, 0)).Shape());
  const auto newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorTopData data(newest);
  // Inside the solid the bottom has a radius of 2 against an offset of 3, so hollowing it needs a
  // replacement.
  ZorShellOperatorPlus shell(body, &data, -3, 0);
  shell.AppendOpening(TopOf(body));
  shell.SetOffsetMixte(1);
  shell.SetLocalRegularization(1);
  shell.SetDeviationAllowed(deviation);
  EXPECT_EQ(ErrorOf([&] { shell.Run(); }), "");
  ASSERT_TRUE(shell.GetResult());
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(shell.GetResult())));
  // Looks along the whole bottom line, both ends included, since a new face may lie close in one
  // place and further off in another.
  for (const double y : {0., 10., 20., 40.}) EXPECT_LT(ZorFindNearestOnBody(shell.GetResult(), {0, y, 0}).Distance, deviation);
}

TEST_F(RobustOffset, RecordsKeepEveryOption) {
  ZorBody* const box = MakeBody(MakeBox({0, 0, 0}, {100, 100, 100}));
  const ZorListPtrZorFace faces = box->GetCells<ZorFace>();
  {
    ZorShellOperatorPlus shell(box, nullptr, 0, 3);
    shell.AppendOpening(faces[1]);
    shell.AppendSpecialOffset(faces[2], -1, 2);
    shell.SetMandatoryFacesToRemove(faces[3], 0);
    shell.SetMandatoryFacesToRemove(faces[4], 2);
    shell.SetOffsetMixte(1);
    shell.SetLocalRegularization(1);
    shell.SetDeviationAllowed(0.5);
    shell.SetConstantThickness(0);
    shell.SetOpeningFacesPropagation(0);
    shell.SetSimplificationLevel(2);
    const std::string script = ScriptOf(shell);
    // An offset of 0 and options that are switched off have to be written too, or the loaded
    // operator couldn't tell them from options that were never set.
    for (const char* text : {"Internal offset value 0", "SET REMOVE MANDATORY OUT", "CONSTANT_THICKNESS OFF", "PROPAGATION OFF"})
      EXPECT_NE(script.find(text), std::string::npos) << text;
    const auto loaded = Reload(shell, [](ZorQelStream& ioStream) { return ZorLoadZorShellOperatorPlus(ioStream); });
    ASSERT_TRUE(loaded);
    // Comparing whole scripts covers the options set above without asking for each, as far as the
    // dump shows them.
    EXPECT_EQ(ScriptOf(*loaded), script);
  }
  {
    ZorThickPlus thick(nullptr, box);
    thick.SetDefaultOffsetValue(2);
    thick.Append(faces[1], 3);
    thick.SetPropagationOff();
    thick.SetMandatoryFacesToRemove(faces[2], 1);
    thick.SetOffsetMixte(1, 1);
    thick.SetDeviationAllowed(0.5);
    thick.SetJournalTypeForFaceOffset(ZorQelJournal::Modification, new ZorQelJournalInfo(7));
    const std::string script = ScriptOf(thick);
    // Expected with 1 as the second argument of SetOffsetMixte, which is 0 in the runs above.
    EXPECT_NE(script.find("DIAG_TRICKY_ONLY"), std::string::npos);
    const auto loaded = Reload(thick, [](ZorQelStream& ioStream) { return ZorLoadZorThickPlus(ioStream); });
    ASSERT_TRUE(loaded);
    EXPECT_EQ(ScriptOf(*loaded), script);
  }
  {
    ZorBody* const skin = MakeBody(MakePlanarFace({0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
    ZorThickSurfacePlus thick(nullptr, skin, 1, -2.5);
    thick.Append(skin->GetCells<ZorFace>()[1], 3, 4);
    thick.SetOffsetMixte(1);
    thick.SetConstantThickness(0);
    const std::string script = ScriptOf(thick);
    // 2.5 is the larger of the offsets 1 and -2.5 without its sign; the face's own 3 and 4 don't
    // enter into it.
    EXPECT_NE(script.find("SET G1HEALINGTOLERANCE  2.5"), std::string::npos);
    const auto loaded = Reload(thick, [](ZorQelStream& ioStream) { return ZorLoadZorThickSurfacePlus(ioStream); });
    ASSERT_TRUE(loaded);
    EXPECT_EQ(ScriptOf(*loaded), script);
  }
}

TEST_F(RobustOffset, RunsAreReplayedElsewhere) {
  ZorBody* const box = MakeBody(MakeBox({0, 0, 0}, {100, 100, 100}));
  ZorBody* const skin = MakeBody(MakePlanarFace({0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  const std::string report = ReplayElsewhere([&] {
    ZorShellOperatorPlus shell(box, nullptr, -5, 0);
    shell.AppendOpening(TopOf(box));
    shell.Run();
    ZorThickPlus thick(nullptr, box);
    thick.SetDefaultOffsetValue(1);
    thick.Run();
    ZorThickSurfacePlus volume(nullptr, skin, -1, 2);
    volume.Run();
  });
  // Without the program for replaying there is nothing to compare, so the test is skipped.
  // Otherwise the 3 stands for one run of each operator.
  if (report.empty()) GTEST_SKIP() << "example-replay isn't built";
  EXPECT_EQ(report, "3 the same, 0 different, 0 refused");
}
