/*
 * Runs the draft operator on small solids whose drafted areas and volumes have closed forms, and
 * compares. Faces to lean are picked by a point inside them, passed on as a ribbon with an angle
 * and a domain with a pulling direction, and run by an engine made for the body. A context turns
 * the answer from a drafted solid into a strip of skin alone. The journal tells which new cells
 * came from which old ones. The drafts of a fixture share one journal, so tests that run several
 * and then read it clear it in between.
 */
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <functional>

#include "build/ZorTopSkin.h"
#include "cut/ZorHybSplit.h"
#include "lean/ZorAutomaticDraftContext.h"
#include "lean/ZorDynDraft.h"
#include "lean/ZorTopReflectLine.h"
#include "persistent/ZorPersistentUtilities.h"
#include "persistent/ZorTopJournalSpy.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopBuilder.h"

namespace {

const ZorMathVector PullOfOperator(0, 0, 1);
// The slope is about 0.0875, so a wall 20 high moves by 1.75 at its far end, and a block 40 wide
// that leans on both sides changes there by 3.5.
const double AngleOfOperator = 5 * ZorPI / 180, SlopeOfOperator = std::tan(AngleOfOperator);

// Plate has to stay declared before Box and Boss: members are initialized in order of declaration,
// and both are fused with it.
class Drafts : public Operators {
 protected:
  using Choice = std::function<bool(const FacePoint&)>;
  // By a point inside and the line of the normal there.
  static ZorListPtr<ZorFace> FindFaces(const ZorBody* iBody, const Choice& iIsAsked) {
    ZorListPtr<ZorFace> faces;
    for (ZorFace* face : iBody->GetCells<ZorFace>()) {
      // A body of this face alone, so that the first face the explorer finds is the right one.
      const TopoDS_Shape shape = ZorGetShapeOfBody(ZorTopBuilder(iBody->GetFactory()).CreateBody(ZorListPtr<ZorCell>(face)));
      const auto inside = FindPointInside(TopoDS::Face(TopExp_Explorer(shape, TopAbs_FACE).Current()));
      // A face in which no point is found is left out without a word. Tests that depend on a
      // number of faces have to check it.
      if (inside && iIsAsked(*inside)) faces.Append(face);
    }
    return faces;
  }
  // The plate ends at height 0, so the first condition keeps out its sides and the ground. The
  // second keeps out level faces, but not walls that lean already.
  static bool IsWall(const FacePoint& iPlace) { return iPlace.Point.Z() > 0 && std::abs(iPlace.Outwards.Z()) < 0.5; }

  // The degrees go to the operator as they are, while AngleOfOperator is in radians. The default
  // of 5 has to agree with it, as the expected values are computed from that.
  ZorBody* Draft(ZorBody* iBody, const ZorListPtr<ZorFace>& iFaces, int iType, ZorBody* iNeutral,
                 ZorAutomaticDraftContext* iContext = nullptr, double iDegrees = 5) {
    ZorTopData data(nullptr, Journal);
    auto* const engine = new ZorDynSolidDraftQel(Factory, &data, iBody, 0, nullptr, nullptr, nullptr);
    engine->SetAutomaticDraftContext(iContext);
    ZorDynDraft draft(Factory, &data, engine);
    // Angle, ribbon, domain and draft are linked by address, each to the one before, so they must
    // all live until Run is over. The resulting body is used by callers after they are gone.
    ZorDynDraftAngle angle(iFaces, iDegrees);
    ZorDynDraftRibbon ribbon(&angle, 1);
    ZorDynDraftDomain domain(PullOfOperator, &ribbon, iType, iNeutral);
    draft.Add(&domain);
    draft.Run();
    return draft.GetResult();
  }

  const TopoDS_Shape Plate = MakeBox({-50, -50, -10}, {50, 50, 0});
  // The block begins 5 below the plate's top, so that the two overlap rather than only touch. 40
  // by 40 by 20 of it stand out.
  ZorBody* const Box = ZorCreateBodyFromShape(Factory, Fuse(Plate, MakeBox({-20, -20, -5}, {20, 20, 20})));
  ZorBody* const Boss = ZorCreateBodyFromShape(Factory, Fuse(Plate, MakeCylinder({0, 0, -5}, 10, 25)));
  const ZorHandle<ZorQelJournalList> Journal = MakeJournal();
};

// The cap above the line, where the ball leans more, lies right of it.
TEST_F(Drafts, ReflectLineHasTheFacingPartOnItsRight) {
  ZorBody* const ball = ZorCreateBodyFromShape(Factory, TopExp_Explorer(MakeSphere({0, 0, 0}, 10), TopAbs_SHELL).Current());
  ZorTopData data(nullptr, Journal);
  // The angle is between normal and pull: at 85 degrees the normal rises by sin 5°. On this ball
  // that is a circle at height 0.87 with radius 9.96, and so a length of 62.59.
  ZorBody* const line = Run(ZorCreateTopReflectLine(Factory, ball, PullOfOperator, ZorPI / 2 - AngleOfOperator, &data));
  ASSERT_TRUE(line);
  double length = 0;
  for (ZorEdge* edge : line->GetCells<ZorEdge>()) {
    length += edge->GetLength();
    ZorQelJournal::Objects origins;
    Journal->FindFirsts(edge, origins);
    // Each piece of the line must lead back to a cell of the ball itself.
    EXPECT_TRUE(ball->Contains(static_cast<ZorCell*>(origins[1])));
  }
  EXPECT_EQ(line->GetNumberOfDomains(), 1);
  EXPECT_NEAR(length, 20 * ZorPI * std::cos(AngleOfOperator), 1e-6);
  ZorBody* const cap = Run(ZorCreateTopSplitShell(Factory, nullptr, ball, line, 4, 0));
  ASSERT_TRUE(cap);
  // A cap has the area 2πr(r - h). With r = 10 and h = 0.87 that is 573.6. The part on the other
  // side of the line would have more than 600.
  EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(cap)), 200 * ZorPI * (1 - std::sin(AngleOfOperator)), 1e-3);
  EXPECT_FALSE(Run(ZorCreateTopReflectLine(Factory, Box, PullOfOperator, ZorPI / 2 - AngleOfOperator, nullptr)))
      << "planes have none";
}

// The strip is a skin of its own with the asked length; its upper side leads back to both faces there.
TEST_F(Drafts, ContextAnswersTheStripAlone) {
  // The sides of the plate also face this way, but lie below 0, where IsWall refuses them.
  const ZorListPtr<ZorFace> front = FindFaces(Box, [](const FacePoint& p) { return IsWall(p) && p.Point.Y() < -19.99; });
  const ZorListPtr<ZorFace> top = FindFaces(Box, [](const FacePoint& p) { return p.Point.Z() > 19; });
  const ZorListPtr<ZorFace> ground = FindFaces(Box, [](const FacePoint& p) { return p.Point.Z() == 0; });
  for (const bool isAdding : {true, false}) {
    ZorAutomaticDraftContext context(Factory, nullptr);
    isAdding ? context.SetAddMode() : context.SetRemoveMode();
    context.SetDraftSkinHeight(25);
    // No neutral body is given. With a context that is allowed; without one the same type is
    // refused, as RefusalsHaveNames shows.
    ZorBody* const strip = Draft(Box, front, ZorDynDraftDomain::Neutral, nullptr, &context);
    ASSERT_EQ(strip->GetNumberOfDomains(), 1);
    EXPECT_EQ(strip->GetCells(2).Size(), 1);
    EXPECT_EQ(strip->GetCells(1).Size(), 4);
    // The 25 are measured along the slope, not upwards. The strip thus spans 24.9 in height and
    // reaches past the other end of the wall, which is 20 high.
    EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(strip)), 40 * 25, 1e-6);
    const auto inside = FindPointInside(TopoDS::Face(TopExp_Explorer(ZorGetShapeOfBody(strip), TopAbs_FACE).Current()));
    EXPECT_NEAR(inside->Outwards.Z(), std::sin(AngleOfOperator), 1e-9);
    // To add, the strip starts at the rim and comes out downwards, from y = -20 at height 20 to
    // -21.75 at 0. To remove, it starts at the foot and goes back upwards, to -18.25 at height 20.
    EXPECT_NEAR(inside->Point.Y(),
                isAdding ? -20 - (20 - inside->Point.Z()) * SlopeOfOperator : -20 + inside->Point.Z() * SlopeOfOperator, 1e-9);
    ZorTopJournalSpy spy(nullptr);
    spy.SetLookedUpDimension(1);
    spy.SetChildEdgeShouldHaveAPLineOnParentFace(true);
    // The side where the strip starts lies on the edge between the front and its neighbour: the
    // top when adding, the ground when removing. Looked up from either face it must be found once.
    for (const ZorListPtr<ZorFace>& support : {front, isAdding ? top : ground}) {
      ZorListPtr<ZorCell> sides;
      spy.SpyCell(Journal, support[1], sides);
      ASSERT_EQ(sides.Size(), 1);
      // These lists count from 1.
      EXPECT_TRUE(strip->Contains(sides[1]));
      ZorEdge* const side = static_cast<ZorEdge*>(sides[1]);
      // The side runs towards greater x when adding and the other way when removing. It is 40
      // long, so 39.9 checks direction and length at once.
      EXPECT_GT((side->GetEndVertex()->GetMathPoint().X - side->GetStartVertex()->GetMathPoint().X) * (isAdding ? 1 : -1), 39.9);
    }
    // Otherwise the lookups in the second round could also meet the side of the first strip.
    Journal->ClearFrom(Journal->Next(nullptr));
  }
  ZorAutomaticDraftContext context(Factory, nullptr);
  context.SetDraftSkinHeight(25);
  // The front goes from x = -20 to 20. Starting at -10 leaves a width of 30; the end point at 5,
  // set later on the same context, leaves 15, as the start point still holds.
  context.SetRibbonStartPoint({-10, -20, 20}, top);
  EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(Draft(Box, front, ZorDynDraftDomain::Neutral, nullptr, &context))), 30 * 25, 1e-6);
  context.SetRibbonEndPoint({5, -20, 20}, top);
  EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(Draft(Box, front, ZorDynDraftDomain::Neutral, nullptr, &context))), 15 * 25, 1e-6);
}

// A cone round the boss, and one that goes on from a ball where that leans by the angle.
TEST_F(Drafts, StripsGoRoundRims) {
  ZorAutomaticDraftContext context(Factory, nullptr);
  context.SetDraftSkinHeight(25);
  // The side of a frustum has the area π times its slant length times the sum of both radii. From
  // radius 10 the other one is 10 + 25 sin 5° = 12.18, which gives 1741.9.
  const auto cone = [](double iRadius) { return ZorPI * 25 * (2 * iRadius + 25 * std::sin(AngleOfOperator)); };
  ZorBody* const neutral = Draft(Boss, FindFaces(Boss, IsWall), ZorDynDraftDomain::Neutral, nullptr, &context);
  EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(neutral)), cone(10), 1e-3);
  ZorBody* const ball = ZorCreateBodyFromShape(Factory, MakeSphere({0, 0, 0}, 10));
  ZorBody* const reflect = Draft(ball, ball->GetCells<ZorFace>(), ZorDynDraftDomain::Reflect, nullptr, &context);
  EXPECT_EQ(reflect->GetNumberOfDomains(), 1);
  EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(reflect)), cone(10 * std::cos(AngleOfOperator)), 1e-3);
  // Its upper side cuts the ball as the reflect line does.
  ZorListPtr<ZorCell> upper;
  // The strip starts at height 0.87 and ends far below 0. Edges that run down it have one end
  // there, so only those of the upper side pass.
  for (ZorEdge* edge : reflect->GetCells<ZorEdge>())
    if (edge->GetStartVertex()->GetMathPoint().Z > 0 && edge->GetEndVertex()->GetMathPoint().Z > 0) upper.Append(edge);
  ZorRawCollint sides;
  for (int k = 0; k < upper.Size(); k++) sides.Append(1);
  // The split works on a skin, so the shell is taken out of the solid ball.
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, TopExp_Explorer(ZorGetShapeOfBody(ball), TopAbs_SHELL).Current());
  ZorBody* const cap =
      Run(ZorCreateTopSplitShell(Factory, nullptr, skin, ZorPersistentUtilities::CreateBodyFromCellPack(upper, &sides), 4, 0));
  ASSERT_TRUE(cap);
  EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(cap)), 200 * ZorPI * (1 - std::sin(AngleOfOperator)), 1e-3);
}

TEST_F(Drafts, BodyTurnsItsWallsRoundTheNeutralElement) {
  // A frustum 20 high with square ends. About the ground the foot stays 40 wide and the top
  // shrinks to 36.5; by reflection the top stays and the foot grows to 43.5.
  const auto frustum = [](double iFoot, double iTop) { return 20. / 3 * (iTop * iTop + iTop * iFoot + iFoot * iFoot); };
  ZorBody* const ground =
      ZorTopBuilder(Factory).CreateBody(ZorListPtr<ZorCell>(FindFaces(Box, [](const FacePoint& p) { return p.Point.Z() == 0; })));
  struct {
    int Type;
    ZorBody* Neutral;
    double Volume;
  } const cases[] = {
      {ZorDynDraftDomain::Neutral, ground, frustum(40, 40 - 40 * SlopeOfOperator)},
      {ZorDynDraftDomain::Reflect, nullptr, frustum(40 + 40 * SlopeOfOperator, 40)},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Type);
    Journal->ClearFrom(Journal->Next(nullptr));
    ZorBody* const drafted = Draft(Box, FindFaces(Box, IsWall), each.Type, each.Neutral);
    // The plate adds its 100 by 100 by 10, unchanged.
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(drafted)), 1e5 + each.Volume, 1e-3);
    ExpectCompleteJournal(Journal, {Box}, drafted);
    for (ZorFace* wall : FindFaces(Box, IsWall)) {
      ZorQelJournal::Objects leaning;
      Journal->FindLasts(wall, leaning);
      // A wall may have other cells among its descendants, but just one face: it leans whole and
      // isn't divided.
      EXPECT_EQ(std::ranges::count_if(leaning, [](ZorGeometry* cell) { return dynamic_cast<ZorFace*>(cell); }), 1);
    }
  }
}

TEST_F(Drafts, RefusalsHaveNames) {
  const ZorListPtr<ZorFace> walls = FindFaces(Box, IsWall);
  const auto errorOf = [&](const ZorListPtr<ZorFace>& iFaces, int iType, double iDegrees) {
    return ErrorOf([&] { Draft(Box, iFaces, iType, nullptr, nullptr, iDegrees); });
  };
  // The same walls and type succeed with 5 degrees in the test before, so it is the angle of zero
  // that is refused.
  EXPECT_EQ(errorOf(walls, ZorDynDraftDomain::Reflect, 0), "TopOpIntInvalidInput");
  EXPECT_EQ(errorOf(walls, ZorDynDraftDomain::Neutral, 5), "TopOpInNull") << "nothing neutral";
  EXPECT_EQ(errorOf(FindFaces(Boss, IsWall), ZorDynDraftDomain::Reflect, 5), "TopOpInNull") << "faces of another body";
  ZorBody* const ball = ZorCreateBodyFromShape(Factory, MakeSphere({0, 0, 0}, 10));
  EXPECT_EQ(ErrorOf([&] { Draft(ball, ball->GetCells<ZorFace>(), ZorDynDraftDomain::Reflect, nullptr); }), "TopOpIntAllGeo")
      << "no ground";
}

// A block alone: its walls turn round a plane that meets them anywhere, and its base grows with them. Holes of a wall go on into
// what comes, and of a round wall one face stands for all.
TEST_F(Drafts, WallsTurnRoundTheNeutral) {
  const TopoDS_Shape block = MakeBox({-20, -20, 0}, {20, 20, 20});
  // Change in volume of the part between the neutral plane, where the block stays 40 wide, and one
  // end. For a plane at height 8 the upper 12 shrink to 40 - 24 slopes and the lower 8 grow to 40
  // + 16 slopes.
  const auto frustum = [](double iHeight, double iEnd) {
    return iHeight / 3 * (1600 + 40 * iEnd + iEnd * iEnd) - 1600 * iHeight;
  };
  // For a plane that misses the block, so that both ends change. From height 30 the top is 10 away
  // and grows by 20 slopes, the foot is 30 away and grows by 60.
  const auto between = [](double iTop, double iFoot) {
    return 20. / 3 * (iTop * iTop + iTop * iFoot + iFoot * iFoot) - 1600 * 20;
  };
  const auto isFront = [](const FacePoint& iPlace) {
    return iPlace.Outwards.Y() < -0.5 && std::abs(iPlace.Point.Y() + 20) < 0.1;
  };
  // Picks the round wall on one side only, while the expected change is that of the whole
  // cylinder.
  const auto isAnyRound = [](const FacePoint& iPlace) { return IsWall(iPlace) && iPlace.Outwards.Y() > 0; };
  const TopoDS_Shape hole = BRepPrimAPI_MakeCylinder(gp_Ax2({0, -30, 8}, gp_Dir(0, 1, 0)), 3, 60).Shape();
  const TopoDS_Shape slot = MakeBox({-12, -30, -1}, {-8, 30, 2});
  // A wall's move grows evenly with the distance from the neutral plane, so an opening or boss
  // counts with its area times the distance of its centre. The front alone gains 40 * 20² / 2
  // slopes; the hole, 12 below the plane, takes 9π * 12 of them away, which leaves 670.2. The
  // slot, 4 wide and 2 high from the plane up, counts 4 * 2 slopes.
  struct {
    const char* Name;
    TopoDS_Shape Solid;
    Choice IsAsked;
    double Neutral, Change;
    // A plane through the middle divides each of the four walls, hence 10 faces instead of 6.
    int Faces;
  } const cases[] = {
      {"from above", block, IsWall, 20, frustum(20, 40 + 40 * SlopeOfOperator), 6},
      {"from below", block, IsWall, 0, frustum(20, 40 - 40 * SlopeOfOperator), 6},
      {"from the middle", block, IsWall, 8, frustum(12, 40 - 24 * SlopeOfOperator) + frustum(8, 40 + 16 * SlopeOfOperator), 10},
      {"from beyond its top", block, IsWall, 30, between(40 + 20 * SlopeOfOperator, 40 + 60 * SlopeOfOperator), 6},
      {"from below its foot", block, IsWall, -10, between(40 - 60 * SlopeOfOperator, 40 - 20 * SlopeOfOperator), 6},
      {"with a hole", Cut(block, hole), isFront, 20, 40 * 200 * SlopeOfOperator - ZorPI * 9 * 12 * SlopeOfOperator, 8},
      {"round a boss", Fuse(block, MakeBox({-5, -30, 5}, {5, -20, 15})), isFront, 20, (40 * 200 - 100 * 10) * SlopeOfOperator,
       11},
      {"with steps above and a slot below", Cut(Cut(block, MakeBox({0, -30, 10}, {30, 30, 30})), slot), isFront, 0,
       -(20 * 200 + 20 * 50 - 4 * 2) * SlopeOfOperator, 12},
      {"round", MakeCylinder({0, 0, 0}, 10, 20), isAnyRound, 0,
       ZorPI * (20. / 3 * (100 + 10 * (10 - 20 * SlopeOfOperator) + std::pow(10 - 20 * SlopeOfOperator, 2)) - 2000), 4},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Name);
    Journal->ClearFrom(Journal->Next(nullptr));
    ZorBody* const body = ZorCreateBodyFromShape(Factory, each.Solid);
    // Wide enough for the neutral skin to reach past all the solids.
    const ZorSurLimits limits({-99, -99}, {99, 99});
    ZorBody* const neutral =
        Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({0, 0, each.Neutral})), &limits));
    ZorBody* const drafted = Draft(body, FindFaces(body, each.IsAsked), ZorDynDraftDomain::Neutral, neutral);
    ASSERT_TRUE(drafted);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(drafted)));
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(drafted)) - VolumeOf(each.Solid), each.Change, 1e-3 * std::abs(each.Change));
    EXPECT_EQ(drafted->GetCells(2).Size(), each.Faces);
    for (TopExp_Explorer edge(ZorGetShapeOfBody(drafted), TopAbs_EDGE); edge.More(); edge.Next())
      EXPECT_NE(edge.Current().Orientation(), TopAbs_INTERNAL);  // a line that bounds nothing
    ExpectCompleteJournal(Journal, {body}, drafted);
  }
}

// All round a block, from its upper and its lower rim to a parting between: two frusta on one base. A pocket stays out of it.
TEST_F(Drafts, WallsMeetAtAParting) {
  const TopoDS_Shape block = Cut(MakeBox({-20, -20, 0}, {20, 20, 20}), MakeBox({-8, -8, 5}, {8, 8, 30}));
  ZorBody* const body = ZorCreateBodyFromShape(Factory, block);
  // The distance from the axis keeps out the walls of the pocket, which lie at 8.
  const auto isOuter = [](const FacePoint& p) {
    return std::max(std::abs(p.Point.X()), std::abs(p.Point.Y())) > 19.9 && std::abs(p.Outwards.Z()) < 0.5;
  };
  const ZorListPtr<ZorFace> walls = FindFaces(body, isOuter);
  ASSERT_EQ(walls.Size(), 4);
  const ZorSurLimits limits({-99, -99}, {99, 99});
  // At 10 both halves are 41.75 wide where they meet. At 13 the upper one is 41.22 wide there and
  // the lower one 42.27, which leaves a ledge of about 0.52 all round.
  for (const double height : {10.0, 13.0}) {  // at the second the drafts don't meet each other there
    SCOPED_TRACE(height);
    Journal->ClearFrom(Journal->Next(nullptr));
    ZorBody* const parting = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({0, 0, height})), &limits));
    ZorTopData data(nullptr, Journal);
    ZorDynDraft draft(Factory, &data, new ZorDynSolidDraftQel(Factory, &data, body, 0, nullptr, nullptr, nullptr));
    ZorDynDraftAngle angle(walls, 5);
    ZorDynDraftRibbon ribbon(&angle, 1);
    // Both domains use the same ribbon and parting and differ in their pull alone. They are added
    // before a single run, which has to divide each wall between them.
    ZorDynDraftDomain up(PullOfOperator, &ribbon, ZorDynDraftDomain::Reflect, parting),
        down(PullOfOperator * -1, &ribbon, ZorDynDraftDomain::Reflect, parting);
    draft.Add(&up);
    draft.Add(&down);
    EXPECT_EQ(ErrorOf([&] { draft.Run(); }), "");
    ASSERT_TRUE(draft.GetResult());
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(draft.GetResult())));
    const auto frustum = [](double iHeight) {
      const double foot = 40 + 2 * iHeight * SlopeOfOperator;
      return iHeight / 3 * (1600 + 40 * foot + foot * foot);
    };
    // The pocket is 16 by 16 and 15 deep, and keeps its size.
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(draft.GetResult())), frustum(20 - height) + frustum(height) - 16 * 16 * 15, 0.1);
    ExpectCompleteJournal(Journal, {body}, draft.GetResult());
  }
}

// A deep hole closes on the way down. It ends in a tip, or flat before it.
TEST_F(Drafts, HollowsNarrowToAPointOnRequest) {
  ZorBody* const body =
      ZorCreateBodyFromShape(Factory, Cut(MakeBox({-20, -20, 0}, {20, 20, 90}), MakeCylinder({0, 0, 5}, 5, 100)));
  // The height keeps out the bottom of the block and the floor of the bore, where a point inside
  // may also lie near the axis.
  const ZorListPtr<ZorFace> walls =
      FindFaces(body, [](const FacePoint& p) { return std::hypot(p.Point.X(), p.Point.Y()) < 6 && p.Point.Z() > 5; });
  // A cone with this slope is its radius divided by the slope high. From radius 5 that is 57.1,
  // less than the bore's depth of 85, so the walls meet before the floor.
  const auto cone = [](double iRadius) { return ZorPI * std::pow(iRadius, 3) / SlopeOfOperator / 3; };
  // Mode 0 refuses such a hole. Mode 1 lets it close; an offset of 12 ends it that far before the
  // tip, where the radius is still 1.05, so the small cone beyond is filled.
  for (const auto& [mode, offset] : {std::pair(0, 0.0), {1, 0.0}, {1, 12.0}}) {
    SCOPED_TRACE(offset);
    ZorTopData data(nullptr, Journal);
    Journal->ClearFrom(Journal->Next(nullptr));
    auto* const engine = new ZorDynSolidDraftQel(Factory, &data, body, 0, nullptr, nullptr, nullptr);
    engine->SetAutomaticUntwistMode(mode);
    engine->SetAutomaticUntwistOffset(offset);
    ZorDynDraft draft(Factory, &data, engine);
    ZorDynDraftAngle angle(walls, 5);
    ZorDynDraftRibbon ribbon(&angle, 1);
    ZorDynDraftDomain domain(PullOfOperator, &ribbon, ZorDynDraftDomain::Reflect);
    draft.Add(&domain);
    EXPECT_EQ(ErrorOf([&] { draft.Run(); }), mode ? "" : "TopOpIntAllGeo");
    // A refused draft leaves no result to check.
    if (mode == 0) continue;
    ASSERT_TRUE(draft.GetResult());
    EXPECT_EQ(engine->GetNumberOfTwistZones(), 1);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(draft.GetResult())));
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(draft.GetResult())), 144000 - cone(5) + cone(offset * SlopeOfOperator), 0.1);
    ExpectCompleteJournal(Journal, {body}, draft.GetResult());
  }
}

// Nothing to lean is no success.
TEST_F(Drafts, AskForFaces) {
  ZorDynDraftRibbon empty({}, 1);
  // Once without a ribbon, once with one that holds no angle and so no faces. Only Run is watched
  // for the error: making the draft and adding the domain must pass.
  for (const ZorListPtr<ZorDynDraftRibbon>& ribbons : {ZorListPtr<ZorDynDraftRibbon>(), ZorListPtr<ZorDynDraftRibbon>(&empty)}) {
    ZorDynDraft draft(Factory, nullptr, new ZorDynSolidDraftQel(Factory, nullptr, Box, 0, nullptr, nullptr, nullptr));
    ZorDynDraftDomain domain(PullOfOperator, ribbons, ZorDynDraftDomain::Reflect);
    draft.Add(&domain);
    EXPECT_EQ(ErrorOf([&] { draft.Run(); }), "TopOpInNull");
  }
}

}  // namespace
