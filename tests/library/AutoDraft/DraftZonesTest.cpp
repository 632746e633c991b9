/*
 * Checks drafted solids and the parts that make them, mostly by comparing against numbers worked
 * out by hand from the geometry. The first tests run the whole operator on solids built with Open
 * CASCADE and compare volumes, validity and face normals. The later ones drive single classes
 * directly: result bodies and their messages, the choice of trials, cones that collide, sections
 * at corners, and ways round a skin. Where behaviour depends on the software level, a test builds
 * its own configuration and oracle per level, often one below a named level and R19SP4, and
 * expects a result for each. Many lists of the library count from 1, while the plain arrays beside
 * them count from 0.
 */
#include <BRepBuilderAPI_Transform.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <gp_Trsf.hxx>

#include "../AutoBase/RecognitionFixture.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftBody.h"
#include "AutoDraft/ZorAutoDraftCollidablePolyhedron.h"
#include "AutoDraft/ZorAutoDraftDressmakerStrategist.h"
#include "AutoDraft/ZorAutoDraftHardZoneConstructor.h"
#include "AutoDraft/ZorAutoDraftHardZoneSubSectorUtilities.h"
#include "AutoDraft/ZorAutoDraftLinearZoneInit.h"
#include "AutoDraft/ZorAutoDraftPolyhedron.h"
#include "AutoDraft/ZorAutoDraftStructuringElement.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "AutoDraft/ZorAutoDraftUtilities.h"
#include "ZorTopAutoDraft.h"
#include "build/ZorTopSkin.h"
#include "build/ZorTopVertex.h"
#include "build/ZorTopWire.h"
#include "mesh/ZorCldPolygon.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "stream/ZorQelVersionLevel.h"

namespace {

// In radians, for the expected values. The operators and tools below are given the same draft as a
// plain 5 in degrees, so a change here has to be made there, too.
constexpr double Angle = 5 * ZorDegreeToRadian;

class DraftZones : public Recognition {
 protected:
  // Pulled upwards, on an unbounded parting at the level if there is one.
  TopoDS_Shape Draft(const TopoDS_Shape& iSolid, ZorTopAutoDraft::ZorAutoDraftMode iMode, std::optional<double> iParting) {
    ZorTopData data(Configuration);
    const std::unique_ptr<ZorTopAutoDraft> draft(ZorCreateTopAutoDraft(
        Factory.get(), &data, ZorCreateBodyFromShape(Factory.get(), iSolid), 5, ZorMathDirection(0, 0, 1), iMode));
    // Declared outside the branch so that the operator behind the parting skin lives on until the
    // draft has run. Without a level it stays empty and no parting is set.
    std::unique_ptr<ZorTopSkin> parting;
    if (iParting) {
      const ZorMathPlane plane({0, 0, *iParting}, ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0));
      // The null limits leave the plane unbounded, so the parting cuts through solids of whatever
      // size.
      parting.reset(ZorCreateTopSkin(Factory.get(), &data, Factory->CreatePlane(plane), nullptr));
      parting->Run();
      draft->SetPartingBody(parting->GetResult());
    }
    draft->Run();
    return ZorGetShapeOfBody(draft->GetResult());
  }
};

// Walls of this height that lean away from the matter, or into it, by mitres at their corners; of round ones by cones.
double Widen(double iPerimeter, double iHeight, double iSign, double iCorners = 4) {
  // A wall of height h that leans by the angle moves by h * tan(Angle) at its far end, which gives
  // a triangle of h * h * tan(Angle) / 2 for each unit of perimeter.
  const double lean = std::tan(Angle);
  // At a square corner the two wedges leave open, or share, a square whose side grows with the
  // height, a pyramid of lean * lean * h^3 / 3. For a circle these squares add up to a cone, hence
  // pi in place of 4. Widen(160, 20, 1) is about 2799.6 + 81.6 = 2881.3, and with sign -1 it is
  // 2718.0.
  return iPerimeter * lean * iHeight * iHeight / 2 + iSign * iCorners * lean * lean * std::pow(iHeight, 3) / 3;
}

TEST_F(DraftZones, CornersAreMitred) {
  const TopoDS_Shape plate = MakeBox({-50, -50, 0}, {50, 50, 10}), high = MakeBox({-20, -20, 10}, {0, 20, 30});
  // The second block reaches one unit into the first, so they overlap instead of merely touching.
  // The L they form has a perimeter of 160, five outer corners and one inner one, which cancels
  // one of the five: the net count is the usual 4.
  const TopoDS_Shape angled = Fuse(plate, Fuse(high, MakeBox({-1, -20, 10}, {20, 0, 30})));
  // Cutters stick out of the plate by one wherever they are to open it, so no face of a cutter
  // coincides with a face of the plate. Only the depth inside the plate counts, here 5.
  const TopoDS_Shape pocket = Cut(plate, MakeBox({-20, -20, 5}, {20, 20, 11}));
  const TopoDS_Shape window = Cut(plate, MakeBox({-10, -10, -1}, {10, 10, 11}));
  const TopoDS_Shape drilled = Cut(plate, MakeCylinder({0, 0, -1}, 10, 12));
  // One hole starts at height 2 and is open at the top, the other ends at 8 and is open at the
  // bottom. Both pass the parting at 5, but only the first has walls above it that can widen
  // upwards.
  const TopoDS_Shape deep = Cut(plate, MakeCylinder({0, 0, 2}, 10, 12)), hollow = Cut(plate, MakeCylinder({0, 0, -1}, 10, 9));
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    std::optional<double> Parting;
    // Both are sizes of the change; the sign for removed matter is put on in the loop. Holes swap
    // the signs of their corners: added matter narrows a pocket, so its mitres are taken off,
    // while removing widens it and needs them. With a parting at 5 only the upper 5 of the outer
    // walls counts, with a perimeter of 400.
    double Added, Removed;
  } cases[] = {
      {"boss with an inner corner", angled, {}, Widen(160, 20, 1), Widen(160, 20, -1)},
      {"pocket", pocket, {}, Widen(160, 5, -1), Widen(160, 5, 1)},
      {"window", window, 5, Widen(400, 5, 1) + Widen(80, 5, -1), Widen(400, 5, -1) + Widen(80, 5, 1)},
      {"pocket down through the parting", deep, 5, Widen(400, 5, 1) + Widen(20 * ZorPI, 5, -1, ZorPI),
       Widen(400, 5, -1) + Widen(20 * ZorPI, 5, 1, ZorPI)},
      {"pocket up through the parting", hollow, 5, Widen(400, 5, 1), Widen(400, 5, -1)},
      {"round hole", drilled, 5, Widen(400, 5, 1) + Widen(20 * ZorPI, 5, -1, ZorPI),
       Widen(400, 5, -1) + Widen(20 * ZorPI, 5, 1, ZorPI)},
  };
  for (const auto& one : cases)
    for (const auto mode : {ZorTopAutoDraft::Add, ZorTopAutoDraft::Remove}) {
      const TopoDS_Shape drafted = Draft(one.Solid, mode, one.Parting);
      const double change = mode == ZorTopAutoDraft::Add ? one.Added : -one.Removed;
      EXPECT_TRUE(IsValid(drafted)) << one.Name << mode;
      // The tolerance is absolute. It is far smaller than any mitre term in the table, so a corner
      // that is missing or counted twice fails the test.
      EXPECT_NEAR(VolumeOf(drafted) - VolumeOf(one.Solid), change, 2e-3) << one.Name << mode;
    }
}

// Its ends are walls with sharp edges, its sides lean by themselves from some height on.
TEST_F(DraftZones, StripsFromEdgesAndFromFacesMeet) {
  gp_Trsf lying;
  // A quarter turn lays the axis along Y, with the ends at -20 and 20, so the parting at 0 halves
  // the cylinder lengthwise.
  lying.SetRotation(gp::OX(), ZorPI / 2);
  const TopoDS_Shape cylinder = BRepBuilderAPI_Transform(MakeCylinder({0, 0, -20}, 10, 40), lying).Shape();
  const TopoDS_Shape drafted = Draft(cylinder, ZorTopAutoDraft::Add, 0);
  EXPECT_TRUE(IsValid(drafted));
  // Under each point of the round edges lies a triangle; the strips along the sides add a hundredth.
  const double underEdges = 2 * std::tan(Angle) / 2 * (4 * std::pow(10, 3) / 3);
  // A side strip fills the space between the circle and its tangent at the draft angle. Two of
  // them, 40 long, hold 2 * 40 * 50 * (tan(Angle) - Angle), about 0.9, which is most of the extra
  // hundredth.
  EXPECT_NEAR(VolumeOf(drafted) - VolumeOf(cylinder), 1.01 * underEdges, 0.005 * underEdges);
  int leaning = 0;
  for (TopExp_Explorer face(drafted, TopAbs_FACE); face.More(); face.Next()) {
    const auto inside = FindPointInside(TopoDS::Face(face.Current()));
    if (!inside || inside->Point.Z() < 1e-3) continue;  // the patches between the strips are thin
    // Above the parting no face may be steeper than the draft. Faces that match it exactly are
    // counted as strips, while the rest of the round side has a larger Z and only passes the lower
    // bound.
    EXPECT_GT(inside->Outwards.Z(), std::sin(Angle) - 1e-4);
    leaning += inside->Outwards.Z() < std::sin(Angle) + 1e-4;
  }
  // Two ends and two sides; a lower bound, as a strip may consist of several faces.
  EXPECT_GE(leaning, 4);
}

// The result of a skin is a skin: it can't be closed, and no cone goes from it.
TEST_F(DraftZones, OpenResultsAndTheirConesAreTold) {
  TopExp_Explorer side(MakeCylinder({0, 0, 0}, 10, 20), TopAbs_FACE);
  // The same skin serves as the input of the body and as its result, so the messages can be
  // provoked without running a draft.
  ZorPersistentBody* const skin =
      Cells.CreatePersistentBodyHelper(ZorCreateBodyFromShape(Factory.get(), side.Current()), true, true, false, false);
  ZorTopData data(Configuration);
  const std::unique_ptr<ZorTopAutoDraft> caller(
      ZorCreateTopAutoDraft(Factory.get(), &data, skin->GetBody(&Context), 5, ZorMathDirection(0, 0, 1), ZorTopAutoDraft::Add));
  caller->SetWarningMode(701);
  // Warnings given to the oracle are read back from this operator, so it has to be set before
  // anything is reported, and they have to be sent before GetWarning is asked.
  Oracle.SetMasterOperator(caller.get());
  ZorAutoDraftTool tool(&Oracle);
  tool.SetDraft(5, ZorMathDirection(0, 0, 1), ZorAutoDraftTool::Add);
  ZorAutoDraftBody body(&Oracle);
  body.SetTool(&tool);
  ZorListPtrZorAutoBaseAtomicOperation shells;
  body.Init(skin, shells);
  body.SetResultBody(skin);
  ZorListPtrZorPersistentFace faces;
  skin->GetAllFaces(faces);
  // The skin has a single face, and the list counts from 1. Marking it as a cone that should go
  // makes the removal fail, as nothing else would remain.
  tool.AddConicalFaceToRemove(faces[1]);
  body.RemoveConicalFaces();
  body.ReportRemainingConicalFaces(&Context);
  Oracle.ReallySendWarnings();
  const auto warning = ZorHandle<ZorTopOpInError>::Adopt(caller->GetWarning());
  ASSERT_TRUE(warning);
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  warning->GetDiagnosisList(diagnoses, 1);
  ASSERT_EQ(diagnoses.Size(), 1);
  EXPECT_STREQ(diagnoses[1]->GetMsgId(), "TopOpInAutoDraftConicalFacesRemain_8102");

  const ZorPersistentCellsJournal journal(&Cells, Configuration, &Context, true);
  // The id is copied into a string before the handle lets go of the error. An empty string means
  // that none was attached.
  const auto takeError = [&] {
    const auto error = ZorHandle<ZorError>::Adopt(Oracle.TakeAttachedError());
    return std::string(error ? error->GetMsgId() : "");
  };
  EXPECT_EQ(body.CloseResult(), E_FAIL);
  EXPECT_EQ(takeError(), "TopOpInAutoDraftResultCannotBeClosed_ERR_8104");
  body.ReportNoDraft(&journal);
  EXPECT_EQ(takeError(), "TopOpInAutoDraftNoDraftCouldBeCreated_ERR_8103");
  // This call does more than answer: after it, the same ReportNoDraft names the open result
  // instead of the missing draft. The order of these steps is therefore part of the test.
  EXPECT_FALSE(body.CanBeFinished(skin));  // had it been sewn
  body.ReportNoDraft(&journal);
  EXPECT_EQ(takeError(), "TopOpInAutoDraftResultCannotBeClosed_ERR_8104");
}

// When nothing tells which zone has spoilt a pass, older versions leave out strips that end there, too.
TEST_F(DraftZones, EndingStripsAreTriedAgain) {
  for (const bool isOlder : {false, true}) {
    // One below the level of the change gives the older behaviour.
    const int level = isOlder ? ZorQelVersionLevel_AutoDraft_PreProcessUpgrade - 1 : ZorQelVersionLevel_AutoDraft_R19SP4;
    const auto configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(level));
    ZorTopOracle oracle(configuration, ZorGetTolerance(Factory.get()), &Context, &Cells);
    ZorAutoBaseLinearZone first(&oracle), second(&oracle);
    ZorAutoBaseLinkTrack ofFirst(&oracle);
    // The two tracks face each other, so the second strip ends at the first one. That link is all
    // that ties the zones together here.
    const std::unique_ptr<ZorAutoBaseTrack> ofSecond(ZorAutoBaseLinkTrack::CreateOppositeTrack(&ofFirst, true));
    first.AddTrack(&ofFirst, 1);
    second.AddTrack(ofSecond.get(), 1);
    ZorListPtrZorAutoBaseZone zones(&first);
    zones.Append(&second);
    for (ZorAutoBaseZone* const zone : zones) zone->SetDegenerated(true);  // they need no surface

    ZorAutoDraftDressmakerStrategist strategist(&oracle);
    strategist.SetZones(zones);
    // Used for both rounds without being emptied. The expected 0 on the older level shows that
    // GetNextTrials replaces what the list held.
    ZorAutoBaseSewingTrials trials;
    ASSERT_TRUE(strategist.GetNextTrials(trials));
    EXPECT_EQ(trials.size(), 1);
    ZorAutoBaseSewingTrial failed(&oracle);
    failed.SetZones(&first);
    // The failed trial names the first zone, but the empty second argument gives no hint at the
    // culprit. The newer level then still offers a trial, while the older one drops the second
    // strip as well and has nothing left, though the call itself succeeds.
    strategist.OnTrialFailed(&failed, {});
    ASSERT_TRUE(strategist.GetNextTrials(trials));
    EXPECT_EQ(trials.size(), isOlder ? 0 : 1);
  }
}

// Beside a cylinder that lies on a plate a cone of the draft angle touches it where it turns. Older levels don't see that it
// turns.
TEST_F(DraftZones, ConesTellWhatTheyTouchLast) {
  gp_Trsf lying;
  lying.SetRotation(gp::OY(), ZorPI / 2);
  const TopoDS_Shape cylinder = MakeCylinder({0, 0, -20}, 8, 40).Moved(lying);
  const TopoDS_Shape part = Fuse(MakeBox({-50, -50, -10}, {50, 50, -4}), cylinder);
  // The cylinder of radius 8 has its axis at height 0 along X. A line that leans by the draft
  // angle and touches it satisfies y * cos(Angle) + z * sin(Angle) = 8; on top of the plate, at z
  // = -4, this gives y of about 8.38. It touches at a height of 8 * sin(Angle), about 0.7.
  const double limit = (8 + 4 * std::sin(Angle)) / std::cos(Angle);
  for (const bool isOlder : {false, true}) {
    const int level = isOlder ? ZorQelVersionLevel_AutoDraft_R19SP3 - 1 : ZorQelVersionLevel_AutoDraft_R19SP4;
    const auto configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(level));
    ZorPersistentCellFactory cells(configuration);
    ZorTopOracle oracle(configuration, ZorGetTolerance(Factory.get()), &Context, &cells);
    ZorPersistentBody* const solid =
        cells.CreatePersistentBodyHelper(ZorCreateBodyFromShape(Factory.get(), part), true, true, false, false);
    ZorAutoDraftTool tool(&oracle);
    tool.SetDraft(5, ZorMathDirection(0, 0, 1), ZorAutoDraftTool::Add);
    ZorAutoDraftBody body(&oracle);
    body.SetTool(&tool);
    // The frames handed to the polyhedron below are read from the tool, so they are computed
    // before it is built.
    body.ComputeDraftFrame();
    ZorListPtrZorAutoBaseAtomicOperation shells;
    body.Init(solid, shells);
    ASSERT_EQ(shells.Size(), 1);
    // Takes over the operation that Init has put into the list, so it is freed at the end of each
    // round.
    const std::unique_ptr<ZorAutoBaseAtomicOperation> shell(shells[1]);
    ZorListPtrZorAutoBasePolyLineSupport obstacles;
    // Only supports that aren't fully moldable can stand in the way of a cone; the others are left
    // out.
    for (int i = 1; i <= shell->GetNumberOfPolyLineSupports(); i++)
      if (ZorAutoBasePolyLineSupport* const support = shell->GetPolyLineSupport(i);
          support->AsDraftSupport()->GetMoldability() != Moldable)
        obstacles.Append(support);
    const auto collidable = ZorAutoDraftSingleCollidablePolyhedron::New(
        &oracle, {std::cos(Angle), std::sin(Angle), 0.05, 1, 1, &tool.GetToDraftFrame(), &tool.GetFromDraftFrame()}, obstacles,
        {});
    ASSERT_TRUE(collidable);
    double ofColliding = 0, ofFree = 0;
    // The first point collides, the second is free, and the weights place the limit between them:
    // 0.81 and 0.19, for instance, give 8 * 0.81 + 10 * 0.19 = 8.38.
    ASSERT_TRUE(collidable->ComputeLimitingPointWeights({0, 8, -4}, {0, 10, -4}, ofColliding, ofFree, nullptr));
    EXPECT_NEAR(8 * ofColliding + 10 * ofFree, limit, 0.06);
    EXPECT_EQ(collidable->GetContactKind(), isOlder ? 0 : 2);
    // From y = 9, beyond the limit of 8.38, nothing is hit. The call then returns false and puts
    // the full weight on the first point.
    EXPECT_FALSE(collidable->ComputeLimitingPointWeights({0, 9, -4}, {0, 10, -4}, ofColliding, ofFree, nullptr));
    EXPECT_EQ(ofColliding, 1);
  }
}

// What is known of the support alone counts also where the place of a point isn't known.
TEST_F(DraftZones, PointsWithoutPlacesAreNotDrafted) {
  const auto operation = MakeOperation(ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {1, 1, 1})));
  ZorPersistentSkin* const skin = operation->GetPersistentSkin();
  ZorAutoDraftPolyLineSupport support(&Oracle, skin, skin->GetShell(&Context));
  // The empty first argument is the missing place. The element refers to the support instead of
  // copying its moldability, so the changes made in the loop reach it.
  const ZorAutoDraftStructuringElement element({}, std::sin(Angle), ZorMathDirection(0, 0, 1), nullptr, 1, &support, 1e-3);
  for (const ZorAutoDraftMoldability moldability : {Moldable, PartlyMoldable, NotMoldable}) {
    support.SetMoldability(moldability);
    // Partly moldable lies between the two answers: it neither meets the condition nor counts as
    // undraftable.
    EXPECT_EQ(element.MeetsDraftCondition(), moldability == Moldable);
    EXPECT_EQ(element.HasUndraftableFaceOn(&support), moldability == NotMoldable);
  }
  EXPECT_EQ(element.GetTouchedSupports().Size(), 0);
  EXPECT_FALSE(element.HasFace(skin->GetBody(&Context)->GetCells<ZorFace>()[1]));
}

// A bare context for one point of a polyline, with only what splitting into sections needs: places
// on the box, a type and a mark. The type also serves as the segmentation key, so points of equal
// type share a key.
class SectionPoint : public ZorAutoBaseDraftPointContext {
 public:
  SectionPoint(int iType, std::unique_ptr<ZorAutoBaseUVWContextSet> iPlaces, bool iIsMarked) : _Type(iType), _Marked(iIsMarked) {
    // The base class holds the places, so they are moved there and stay alive as long as the
    // point.
    _UVWContextSet = std::move(iPlaces);
  }
  bool ComputeTangentDirection(ZorAutoBasePolyPoint*, ZorMathVector&, int, bool) override { return false; }
  int GetSegmentationKey() override { return _Type; }
  int GetDraftType() const override { return _Type; }
  bool IsMarked() const override { return _Marked; }
  void SetMarked(bool iIs) override { _Marked = iIs; }
  bool GetFlag() const override { return false; }
  short GetShortValue() const override { return 0; }
  ZorAutoBaseUVWContextSet* GetOwnedData() const override { return nullptr; }
  ZorListPtr<ZorAutoBasePolyLineSupport>* GetFirstList() const override { return nullptr; }
  ZorListPtr<ZorAutoDraftPolyLineSupportEdge>* GetSecondList() const override { return nullptr; }
  bool IsEdgeTransition(ZorTopOracle*, ZorAutoBasePolyPoint*) override { return true; }

 private:
  int _Type;
  bool _Marked;
};

// Whoever reads the traces of a run knows them by that name.
TEST_F(DraftZones, EndsOfStripsAreTracedByTheirBase) {
  EXPECT_STREQ(ZorAutoDraftLinearZoneInitConstructor(&Oracle).GetClassNameW(), "ZorAutoBaseLinearZoneInitConstructor");
}

// Round a corner of a box, cut where the third of five points is marked. Where that one lies on edges that others don't follow,
// there is one more section; each version has its rule.
TEST_F(DraftZones, SectionsOfCornersFollowTheVersion) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {12, 12, 12}));
  const ZorTemporary<ZorCldPolygon> mesh(Factory->CreateCldPolygon(nullptr));
  ASSERT_EQ(TesselateInCl(box, ZorTessSettings(0.1f, 4, 0.3f), mesh.get(), 0, 1, 0), 0);
  // Finds the places of a point on the box through the mesh. It returns null unless a vertex of
  // the mesh lies within 1e-6, so the points of the cases have to be mesh vertices, such as those
  // at 4 and 8 on an edge 12 long.
  const auto findPlaces = [&](const ZorMathPoint& point) -> std::unique_ptr<ZorAutoBaseUVWContextSet> {
    for (int vertex = 1; vertex <= mesh->GetMesh()->GetLargestVertex(); vertex++)
      if (mesh->GetMesh()->IsVertex(vertex) && mesh->GetMesh()->GetPoint(vertex).DistanceTo(point) < 1e-6)
        return ZorAutoBaseUVWContextSet::NewFromTessVertex(&Oracle, mesh->GetVertexInfo(vertex),
                                                           ZorTopTools::GetShell(box, box->GetCells(2)[1]));
    return nullptr;
  };
  const ZorMathPoint corner(0, 0, 0), onX(4, 0, 0), furtherOnX(8, 0, 0), onY(0, 4, 0), onOther(12, 4, 0);
  constexpr int angle = DraftLimitByAngle, collision = DraftLimitByCollision, edge = DraftLimitOnSharpEdge;
  const struct {
    const char* Name;
    ZorMathPoint Before, At, Behind;
    int TypeBefore, TypeBehind;
    // Indices of the points where sections begin and end. {1, 2, 3, 5} means the sections 1 to 2,
    // 2 to 3 and 3 to 5; a repeated 3 is a section of no length at the marked point.
    std::vector<int> Oldest, Older, Newest;
  } cases[] = {
      {"from an edge", furtherOnX, onX, onOther, collision, angle, {1, 3, 5}, {1, 2, 3, 5}, {1, 2, 3, 5}},
      {"from a corner back", onX, corner, onOther, collision, angle, {1, 3, 5}, {1, 2, 3, 5}, {1, 3, 5}},
      {"from a corner on", onOther, corner, onY, collision, angle, {1, 3, 5}, {1, 3, 4, 5}, {1, 3, 5}},
      {"into a collision", onX, corner, onOther, edge, collision, {1, 3, 5}, {1, 3, 3, 5}, {1, 3, 3, 5}},
      {"over to a face", onX, corner, onOther, edge, angle, {1, 3, 5}, {1, 3, 5}, {1, 3, 3, 5}},
  };
  for (const auto& one : cases) {
    const auto line = MakePolyLine(std::vector<int>(5, 0), false);
    // The outer points are doubled so that a section can break off one point before or behind the
    // mark and still leave a piece to the end.
    const std::pair<ZorMathPoint, int> points[] = {{one.Before, one.TypeBefore},
                                                   {one.Before, one.TypeBefore},
                                                   {one.At, edge},
                                                   {one.Behind, one.TypeBehind},
                                                   {one.Behind, one.TypeBehind}};
    for (int i = 1; i <= 5; i++) {
      const auto& [place, type] = points[i - 1];
      // Looked up anew for each point, as the context takes the set over.
      auto places = findPlaces(place);
      ASSERT_TRUE(places);
      line->GetPolyPoint(i)->SetContext(std::make_unique<SectionPoint>(type, std::move(places), i == 3));
    }
    // The vectors are held by reference into the case, which outlives them. The same line and
    // contexts are split once for each level.
    const std::pair<int, const std::vector<int>&> versions[] = {
        {ZorQelVersionLevel_AutoDraft_MissingSubSubSectors - 1, one.Oldest},
        {ZorQelVersionLevel_AutoDraft_PreProcessUpgrade - 1, one.Older},
        {ZorQelVersionLevel_AutoDraft_R19SP4, one.Newest}};
    for (const auto& [level, expected] : versions) {
      const auto configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(level));
      ZorTopOracle oracle(configuration, ZorGetTolerance(Factory.get()), &Context, &Cells);
      ZorAutoBasePolyLineExtract extract(&oracle, line->GetExtractContainer());
      extract.SetSubInterval(*line->GetExtractContainer()->GetSubInterval());
      ZorAutoBasePolyLineExtractTrack track(&oracle);
      track.SetExtract(&extract);
      ZorRawCollint bounds, types;
      ZorAutoDraftHardZoneConstructor(&oracle).SplitIntoSections(&track, bounds, types);
      std::vector<int> found;
      for (int i = 1; i <= bounds.Size(); i++) found.push_back(bounds[i]);
      EXPECT_EQ(found, expected) << one.Name << level;
      // A type belongs to a section, not to a bound, so there is one fewer, even where a section
      // has no length.
      EXPECT_EQ(types.Size(), bounds.Size() - 1);
    }
  }
}

// Round a square, from the middle of its first edge, and off along a wire to the far side. Each version has its rule for corners
// and for the end of the way.
TEST_F(DraftZones, WaysRoundSkinsTurnOffWhereTheVersionAllows) {
  ZorTopData data(Configuration);
  const ZorMathPlane plane({0, 0, 0}, ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0));
  ZorSurLimits limits({-5, -5}, {5, 5});
  const std::unique_ptr<ZorTopSkin> making(ZorCreateTopSkin(Factory.get(), &data, Factory->CreatePlane(plane), &limits));
  making->Run();
  ZorBody* const square = making->GetResult();
  ZorRawCollint sizes, orientations;
  ZorListPtrZorEdge border;
  ZorAutoBaseUtilities(&Oracle, &Context)
      .ComputeShellBorderEdges(square, ZorTopTools::GetShell(square, square->GetCells(2)[1]), sizes, border, orientations);
  ASSERT_EQ(border.Size(), 4);
  // Turns the share on edges that run against the way: 0.25 of a reversed edge is 0.75 of its own
  // parameter range. Without that, the corner at the end of the second edge could come out at its
  // start.
  const auto place = [&](int edge, double share) {  // as the way runs
    ZorCrvParam param;
    param.SetParam(orientations[edge] > 0 ? share : 1 - share, border[edge]->GetLimits());
    return border[edge]->GetEdgeCurve()->Eval(param).Point;
  };
  // The way starts in the middle of the first edge. The turn and the end are the middles of the
  // second and the fourth edge, which lie opposite each other, so the wire between them crosses
  // the square.
  const ZorMathPoint origin = place(1, 0.5), corner = place(2, 1), turn = place(2, 0.5), end = place(4, 0.5);
  const struct {
    const char* Name;
    ZorMathPoint Crossing;
    bool Turns, Flag;
    bool Counts[3];  // from the oldest version on
  } cases[] = {
      {"the origin", origin, false, false, {false, false, true}},  // where the way comes back
      {"an edge", turn, false, true, {true, true, true}},
      {"a corner", corner, false, false, {true, true, true}},
      {"a corner, with the flag", corner, false, true, {true, false, false}},
      {"the end of a wire", end, true, false, {false, false, true}},
  };
  // In the order of Counts, since one index serves both.
  constexpr int levels[] = {ZorQelVersionLevel_AutoDraft_R19SP1 - 1, ZorQelVersionLevel_AutoDraft_R19SP2 - 1,
                            ZorQelVersionLevel_AutoDraft_R19SP4};
  for (const auto& one : cases)
    for (std::size_t i = 0; i < std::size(levels); i++) {
      const int level = levels[i];
      SCOPED_TRACE(one.Name + std::string(" at ") + std::to_string(level));
      const auto configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(level));
      ZorTopOracle oracle(configuration, ZorGetTolerance(Factory.get()), &Context, &Cells);
      ZorAutoDraftTool tool(&oracle);
      tool.SetDraft(5, ZorMathDirection(0, 0, 1), ZorAutoDraftTool::Add);
      ZorAutoDraftHardZoneSubSectorUtilities way(&oracle, &Context, &tool, border, orientations, origin);
      ASSERT_EQ(way.Init(), S_OK);
      bool isFound = false;
      if (one.Turns) {
        ZorCurve* const line = Factory->CreateLine(Factory->CreatePoint(turn), Factory->CreatePoint(end));
        const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(Factory.get(), &data, 1, &line, nullptr, nullptr));
        wire->Run();
        way.AddCuttingBody(ZorTemporary<ZorBody>(wire->GetResult()));
        // The wire has to be found before the way can be split there. After the split the second
        // search finds nothing, so the way runs on to the end of the wire.
        ASSERT_EQ(way.FindNearestCuttingBody(isFound, one.Flag), S_OK);
        ASSERT_TRUE(isFound);
        ASSERT_EQ(way.SplitAtCutPoint(), S_OK);
        ASSERT_EQ(way.FindNearestCuttingBody(isFound, one.Flag), S_OK);
        ASSERT_FALSE(isFound);
      }
      const ZorTemporary<ZorBody> crossing(ZorCreateVertex(Factory.get(), nullptr, Factory->CreatePoint(one.Crossing)));
      // Finding nothing is no error: the call returns S_OK either way, and only isFound tells the
      // outcome.
      EXPECT_EQ(way.FindFirstCutPoint(crossing.get(), isFound, one.Flag), S_OK);
      EXPECT_EQ(isFound, one.Counts[i]);
    }
}

TEST_F(DraftZones, PlanesLeanAlongTangents) {
  const ZorAutoDraftUtilities utilities(&Oracle);
  const ZorMathVector pull(0, 0, 1);
  for (const int mode : {1, -1})
    for (const ZorMathDirection tangent : {ZorMathDirection(1, 0, 0), ZorMathDirection(-1, 2, 0), ZorMathDirection(1, 1, 3)}) {
      ZorMathVector normal, ruling;
      ASSERT_TRUE(utilities.ComputeDraftDirections({}, tangent, pull, std::sin(Angle), std::cos(Angle), normal, ruling, mode));
      EXPECT_NEAR(normal * pull, std::sin(Angle), 1e-12);
      EXPECT_NEAR(normal * tangent, 0, 1e-12);
      EXPECT_NEAR(normal * ruling, 0, 1e-12);
      // Together with the normal's share of sin(Angle) this makes the ruling the steepest line of
      // the plane, downwards for mode 1 and upwards for -1.
      EXPECT_NEAR(ruling * pull, -mode * std::cos(Angle), 1e-12);  // away from the line
      // Fixes the side to which the plane faces. For the tangent (1, 0, 0), mode 1 gives the
      // normal (0, cos, sin) with the ruling (0, sin, -cos); mode -1 gives (0, -cos, sin) with (0,
      // sin, cos).
      EXPECT_LT((normal ^ ruling) * tangent, 0);
    }
  ZorMathVector normal(1, 2, 3), ruling;
  // A plane through a line parallel to the pull can't lean against it, so there is no solution.
  // The call has to fail and leave the normal as it was, which its Z of 3 shows.
  EXPECT_FALSE(utilities.ComputeDraftDirections({}, pull, pull, std::sin(Angle), std::cos(Angle), normal, ruling, 1));
  EXPECT_EQ(normal.Z, 3);
  EXPECT_EQ(utilities.ComputeLimitingElement({}, pull, pull, 1), nullptr);
}

}  // namespace
