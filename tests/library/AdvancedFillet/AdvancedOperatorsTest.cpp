/*
 * Looks past draft, chamfer and fillet operators into the engines behind them. A typical test
 * makes an operator on the shared cube, takes its extension through EngineOf, sets options on the
 * operator and reads them back from the engine. Refused options go through InternalErrorOf, which
 * turns the error into a number and a source that can be compared. Other tests run the operators
 * and compare the volume of the result with one worked out by hand. A reference from EngineOf is
 * used while its operator is still in scope.
 */
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <gp_Pln.hxx>

#include "ZorAdvGenericHealing.h"
#include "ZorDynAdvancedChamfer.h"
#include "ZorDynAdvancedDraft.h"
#include "ZorDynAdvancedFillet.h"
#include "lean/ZorDynFillFunctions.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Operators.h"
#include "support/Solids.h"

// GoogleTest builds the fixture anew for every test, so options set in one test cannot leak into
// the next.
class AdvancedOperators : public Operators {
 protected:
  // An engine that shows what it was told.
  class Probe : public ZorDynSolidFilletQel {
   public:
    using ZorDynSolidFilletQel::_HasSupportInfo;
    using ZorDynSolidFilletQel::_HelpPoint;
    using ZorDynSolidFilletQel::_IsSkinAlone;
    using ZorDynSolidFilletQel::GetFurtherBodies;
    using ZorDynSolidFilletQel::GetRadiusLawMode;
    using ZorDynSolidFilletQel::ZorDynSolidFilletQel;
  };
  // The cast is to a reference: an extension of another class throws std::bad_cast and ends the
  // test there, instead of handing out a null that fails later.
  template <class Engine, class Operator>
  static Engine& EngineOf(const std::unique_ptr<Operator>& iOperator) {
    return dynamic_cast<Engine&>(*iOperator->GetTopExtensible(1));
  }
  // Number, source and, where the error has another class, nothing.
  template <class Action>
  static std::pair<unsigned, std::string> InternalErrorOf(const Action& iAction) {
    // An action that throws nothing and one whose error has another class both end in the pair of
    // 0 and an empty text, which differs from each expected pair with its 14. An exception that is
    // no ZorXHContext passes through to the test.
    try {
      iAction();
    } catch (ZorXHContext& caught) {
      if (dynamic_cast<TopologicalOperatorsInternalError*>(caught.Get())) return {caught.Get()->GetId(), caught.Get()->GetFile()};
    }
    return {};
  }
  static ZorTopData TopDataOf(int iLevel) {
    return ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(iLevel)));
  }

  ZorTopData Plain;
  // A cube with edges of 100, so its volume is 1e6, from which the last test subtracts.
  ZorBody* const Body = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 100, 100}));
};

TEST_F(AdvancedOperators, RefuseOptionsThatAreNotThere) {
  const std::unique_ptr<ZorDynAdvancedDraft> draft(CreateAdvancedDraft(Factory, &Plain, Body, 0, 1, 0.5));
  const std::unique_ptr<ZorDynAdvancedChamfer> chamfer(CreateAdvancedChamfer(Factory, &Plain, Body, 1));
  const std::unique_ptr<ZorDynAdvancedFillet> fillet(CreateAdvancedFillet(Factory, &Plain, Body, 1));
  // Taken before the refused calls, so that the last check can tell the same healer from a new one
  // of the same kind.
  const ZorTopOperator* const healer = EngineOf<ZorDynSolidChamferQel>(chamfer).GetHealer();
  const std::pair<unsigned, std::string> ofDraft{14, "AdvancedDraft.m/src/ZorDynAdvancedDraft"},
      ofChamfer{14, "AdvancedFillet.m/src/ZorDynAdvancedChamfer"}, ofFillet{14, "AdvancedFillet.m/src/ZorDynAdvancedFillet"};
  // The nearest values on either side of the two levels that count, 0 and 1. The radius law mode
  // has the same bounds here.
  for (const int level : {-1, 2}) {
    EXPECT_EQ(InternalErrorOf([&] { draft->SetContinuityLevel(level, 0.7); }), ofDraft);
    EXPECT_EQ(InternalErrorOf([&] { chamfer->SetContinuityLevel(level, 0.7); }), ofChamfer);
    EXPECT_EQ(InternalErrorOf([&] { fillet->SetContinuityLevel(level, 0.7); }), ofFillet);
    EXPECT_EQ(InternalErrorOf([&] { fillet->SetRadiusLawMode(level); }), ofFillet);
  }
  ZorListPtr<ZorBody> bodies;
  ZorRawCollint orientations;
  // Both lists are empty: the request itself is refused with the same number as a bad level.
  EXPECT_EQ(InternalErrorOf([&] { draft->GetRecommendedLimitingElements(bodies, orientations); }), ofDraft);
  // And change nothing.
  EXPECT_EQ(EngineOf<ZorDynSolidDraftQel>(draft).GetContinuityValue(), 0.5);
  // The fillet was made with level 1, so a refused call that had stored its argument first would
  // show -1 or 2 here.
  EXPECT_EQ(EngineOf<ZorDynSolidFilletQel>(fillet).GetContinuityLevel(), 1);
  EXPECT_EQ(EngineOf<ZorDynSolidChamferQel>(chamfer).GetHealer(), healer);
}

TEST_F(AdvancedOperators, BringTheirHealing) {
  for (const short isSmooth : {0, 1}) {
    SCOPED_TRACE(isSmooth);
    const std::unique_ptr<ZorDynAdvancedDraft> draft(CreateAdvancedDraft(Factory, &Plain, Body, 0, isSmooth, 0.5));
    auto& engine = EngineOf<ZorDynSolidDraftQel>(draft);
    EXPECT_EQ(engine.GetContinuityLevel(), isSmooth);
    // The value 0.5 is handed over both times, but without smoothness the engine has to hold 0
    // instead.
    EXPECT_EQ(engine.GetContinuityValue(), isSmooth ? 0.5 : 0);
    EXPECT_EQ(engine.GetFillFunction(), &ZorDynC1SingleFaceFilling);
    EXPECT_EQ(engine.GetFilletCreator(), &ZorCreateAdvancedDynFillet);
    const std::unique_ptr<ZorDynAdvancedChamfer> chamfer(CreateAdvancedChamfer(Factory, &Plain, Body, isSmooth));
    EXPECT_TRUE(EngineOf<ZorDynSolidChamferQel>(chamfer).HasReconfigFillFunction());
    ZorTopOperator* const healers[] = {engine.GetHealer(), EngineOf<ZorDynSolidChamferQel>(chamfer).GetHealer()};
    // For level 0 the healers may be null: a dynamic_cast of null gives null, so the comparison is
    // false on both sides and still holds.
    for (ZorTopOperator* healer : healers) EXPECT_EQ(dynamic_cast<ZorAdvGenericHealing*>(healer) != nullptr, isSmooth == 1);
    // What follows calls into the healer, which level 0 does not have.
    if (!isSmooth) continue;
    EXPECT_EQ(healers[0]->GetJournal(), engine.GetTempHealerJournal());
    draft->SetContinuityLevel(0, 0);
    chamfer->SetContinuityLevel(0, 0);
    // Asked of the engines again, since the pointers in the array were taken before the level fell
    // to 0.
    EXPECT_FALSE(engine.GetHealer());
    EXPECT_FALSE(EngineOf<ZorDynSolidChamferQel>(chamfer).GetHealer());
  }
}

// Configurations from before the healing of joints get the spine tools alone.
TEST_F(AdvancedOperators, FilletsHealFromTheirLevelOn) {
  for (const int older : {0, 1}) {
    // With 0 the configuration has exactly the level that brings the healing, with 1 the last one
    // before it. Both sides of the boundary are tried, so an off-by-one comparison in the creator
    // would show. The data is declared before the fillet and thus outlives it.
    ZorTopData topData = TopDataOf(ZorQelVersionLevel_BlendRibbon_GenericHealing - older);
    const std::unique_ptr<ZorDynAdvancedFillet> fillet(CreateAdvancedFillet(Factory, &topData, Body, 1));
    auto& engine = EngineOf<ZorDynSolidFilletQel>(fillet);
    EXPECT_EQ(engine.GetContinuityLevel(), 1);
    EXPECT_TRUE(engine.GetSpineTools());
    // Level 1 and the spine tools are there in both rounds; the healer alone depends on the
    // configuration.
    EXPECT_EQ(engine.GetHealer() != nullptr, older == 0);
    fillet->SetContinuityLevel(0, 0);
    EXPECT_EQ(engine.GetContinuityLevel(), 0);
    EXPECT_FALSE(engine.GetHealer());
  }
}

TEST_F(AdvancedOperators, HealingsLookAfterTheirBase) {
  std::unique_ptr<ZorAdvGenericHealing> healing(ZorAdvGenericHealing::ZorCreateAdvGenericHealing(Factory, &Plain, Body, nullptr));
  ASSERT_TRUE(healing);
  // This handle has to keep the extension alive beyond the reset of the operator below, or reading
  // Base afterwards would touch freed memory.
  const auto extension = ZorHandle<ZorExtGenericHealing>(dynamic_cast<ZorExtGenericHealing*>(healing->GetTopExtensible(1)));
  ASSERT_TRUE(extension);
  EXPECT_TRUE(extension->Base);
  EXPECT_EQ(healing->Run(), 0);
  // The cube needs no healing, so the very same body comes back and not a copy.
  EXPECT_EQ(healing->GetResult(), Body);
  healing.reset();
  EXPECT_FALSE(extension->Base);  // gone with it
}

TEST_F(AdvancedOperators, FilletsPassTheirOptionsOn) {
  // The test makes the engine itself and keeps the raw pointer, since the members that Probe opens
  // cannot be reached through the operator.
  auto* const engine = new Probe(Factory, &Plain, Body);
  ZorDynAdvancedFillet fillet(Factory, &Plain, engine);
  auto* const linker = reinterpret_cast<ZorFilletCrossPartingLinker*>(engine);  // only kept
  auto* const parameters = reinterpret_cast<ZorFilletVariousParameters*>(engine);
  // Pairs of a call on the operator and a question to the engine. All pairs share one engine and
  // run in this order, so options add up, and a new pair must ask for something that no earlier
  // one has turned on.
  const std::pair<std::function<void()>, std::function<bool()>> options[] = {
      {[&] { fillet.SetRadiusLawMode(1); }, [&] { return engine->GetRadiusLawMode() == 1; }},
      {[&] { fillet.SetCollisionCheckMode(true); }, [&] { return engine->GetCollisionCheckMode(); }},
      {[&] { fillet.SetCrossPartingLinker(linker); }, [&] { return engine->GetCrossPartingLinker() == linker; }},
      {[&] { fillet.SetFilletVariousParameters(parameters); },
       [&] { return engine->GetFilletVariousParameters() == parameters; }},
      {[&] { fillet.SetMultiRibbonSafeMode(true); }, [&] { return engine->GetMultiRibbonSafeMode(); }},
      {[&] { fillet.SetFilletIntersectionMode(); }, [&] { return engine->GetModes().Intersection; }},
      {[&] { fillet.SetFilletLongPropagation(); }, [&] { return engine->GetModes().LongPropagation; }},
      {[&] { fillet.DisableFatEdgesSimplification(); }, [&] { return !engine->IsSimplifyingFatEdges(); }},
      {[&] { fillet.DisableRelimitation(true); }, [&] { return engine->_IsSkinAlone; }},
      {[&] { fillet.SetFlatEnding(); }, [&] { return engine->GetModes().FlatEnding; }},
      {[&] {
         // This pair and the next write the same point of the engine. They differ in Z, 3 and then
         // 4, so the second answer is still false after the first call and turns true when the
         // point is replaced.
         fillet.SetBestInInSelectionPoint({1, 2, 3});
       },
       [&] { return engine->_HelpPoint && engine->_HelpPoint->Z == 3; }},
      {[&] {
         fillet.SetHelpPoint({1, 2, 4});
       },
       [&] { return engine->_HelpPoint && engine->_HelpPoint->Z == 4; }},
      {[&] { fillet.AddSupportJournalInfo(true); }, [&] { return engine->_HasSupportInfo; }},
      {[&] { fillet.SetSupportCurvatureCheck(); }, [&] { return engine->GetModes().CurvatureCheck; }},
      {[&] { fillet.SetDoubleCircleTritangentFilletMode(); }, [&] { return engine->GetModes().DoubleCircle; }},
      {[&] { fillet.EnableSuperMaxOption(true); }, [&] { return engine->HasSuperMaxOption(); }},
      {[&] { fillet.UseKeepEdgeSameConvexityModeForImplicitKeepEdges(true); },
       [&] { return engine->GetModes().KeepsSameConvexity; }},
      {[&] { fillet.AddLimitingElement(Body, Body->GetDomains(2, 2)[1], 1, 1); },
       [&] { return engine->GetFurtherBodies().Size() == 1; }},
  };
  for (std::size_t k = 0; k < std::size(options); ++k) {
    SCOPED_TRACE(k);
    // The answer has to be no beforehand; otherwise an option that is on by default would pass
    // even if the call did nothing.
    EXPECT_FALSE(options[k].second());
    options[k].first();
    EXPECT_TRUE(options[k].second());
  }
}

// A prism 40 high over a trapezoid, 100 wide at y = 0: its top turns about the line at y = 50 and stays one face.
TEST_F(AdvancedOperators, AFaceLeansFromItsNeutralPlane) {
  for (const double side : {10.0, 40.0, 90.0}) {
    BRepBuilderAPI_MakePolygon outline({0, 0, 0}, {100, 0, 0}, {50 + side / 2, 50, 0}, {50 - side / 2, 50, 0}, true);
    const TopoDS_Shape prism = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire(), true), gp_Vec(0, 0, 40));
    ZorBody* const body = ZorCreateBodyFromShape(Factory, prism);
    // The side faces begin at z = 0, so a lowest point above 39.9 leaves the top alone.
    ZorListPtrZorFace top;
    for (ZorFace* const face : body->GetCells<ZorFace>())
      if (face->GetBoundingBox().GetLow().Z > 39.9) top.Append(face);
    ASSERT_EQ(top.Size(), 1);
    // The draft gets addresses of these descriptions, each of which refers to the one before. They
    // are declared ahead of the draft and so are destroyed after it.
    ZorDynDraftAngle lean(top, 2);
    ZorDynDraftRibbon ribbon{ZorListPtr<ZorDynDraftAngle>(&lean)};
    const TopoDS_Shape neutral = BRepBuilderAPI_MakeFace(gp_Pln({0, 50, 0}, gp::DY()), -300, 300, -300, 300);
    ZorDynDraftDomain domain({0, -1, 0}, ZorListPtr<ZorDynDraftRibbon>(&ribbon), ZorDynDraftDomain::Neutral,
                             ZorCreateBodyFromShape(Factory, neutral));
    ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
    const std::unique_ptr<ZorDynAdvancedDraft> draft(ZorCreateDynAdvancedDraft(Factory, &data, body, 0));
    draft->Add(&domain);
    ASSERT_EQ(ErrorOf([&] { draft->Run(); }), "") << side;
    // A point of the top at distance d from the line sinks by d * tan(2°), so the lost volume is
    // tan(2°) times the integral of d over the top. The full width gives 100 * 50 * 25 = 125000,
    // and the missing corners take (100 - side) * 1250 / 3 from it. For a side of 40 that leaves
    // 100000: the prism of 140000 loses about 3492.
    const double moment = 100 * 50 * 25 - (100 - side) * 1250 / 3;  // of the top about the line, from the whole width's
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(draft->GetResult())), VolumeOf(prism) - std::tan(2 * ZorPI / 180) * moment, 1) << side;
    // Top, bottom and four sides, as before: the turned top must not split or leave a strip beside
    // it.
    EXPECT_EQ(draft->GetResult()->GetCells(2).Size(), 6) << side;
  }
}

TEST_F(AdvancedOperators, DraftsAndChamfersPassTheirOptionsOn) {
  const std::unique_ptr<ZorDynAdvancedDraft> draft(ZorCreateDynAdvancedDraft(Factory, &Plain, Body, 0));
  draft->SetAutomaticUntwistMode(1);
  // The three values differ from one another, so a setter that wrote into a neighbour's field
  // would be noticed.
  draft->SetAutomaticUntwistOffset(0.25);
  draft->SetAutomaticGapFillMode(2);
  const auto& engine = EngineOf<ZorDynSolidDraftQel>(draft);
  EXPECT_EQ(engine.GetAutomaticUntwistMode(), 1);
  EXPECT_EQ(engine.GetAutomaticUntwistOffset(), 0.25);
  EXPECT_EQ(engine.GetAutomaticGapFillMode(), 2);
  const std::unique_ptr<ZorDynAdvancedChamfer> chamfer(ZorCreateDynAdvancedChamfer(Factory, &Plain, Body));
  chamfer->SetFilletLongPropagation();
  chamfer->SetCollisionCheckMode(true);
  EXPECT_TRUE(EngineOf<ZorDynSolidChamferQel>(chamfer).HasFilletLongPropagation());
  EXPECT_TRUE(EngineOf<ZorDynSolidChamferQel>(chamfer).GetCollisionCheckMode());
}

// An operator with another engine, or none, notes that and goes on.
TEST_F(AdvancedOperators, BearAMissingEngine) {
  ZorDynAdvancedFillet fillet(Factory, &Plain, nullptr);
  // The count belongs to no single operator, so the difference is what matters: one for the setter
  // and one for the question, which answers 0.
  const unsigned before = ZorGetQelnullCount();
  fillet.SetFlatEnding();
  EXPECT_EQ(fillet.IsUntwistFillFunctionUsed(), 0);
  EXPECT_EQ(ZorGetQelnullCount(), before + 2);
}

// The creators' operators do their work.
TEST_F(AdvancedOperators, RoundAndCutEdges) {
  // Any edge of the cube will do, since all are 100 long with a right angle between their faces.
  const ZorListPtr<ZorEdge> edge = Body->GetCells<ZorEdge>()[1];
  ZorDynFilletRadius radius(10);
  ZorDynEdgeFilletRibbon round(edge, &radius, 1);
  const std::unique_ptr<ZorDynFillet> fillet(ZorCreateAdvancedDynFillet(Factory, &Plain, Body, 1));
  // Nobody has asked for this mode here: the creator turns it on, while an engine made directly,
  // as in the test of the fillet options, starts without it. It is the same creator that drafts
  // hand to their engine.
  EXPECT_TRUE(EngineOf<ZorDynSolidFilletQel>(fillet).GetMultiRibbonSafeMode());
  fillet->Append(&round);
  EXPECT_EQ(fillet->Run(), 0);
  ASSERT_TRUE(fillet->GetResult());
  // Rounding with radius r takes a square of r * r less a quarter circle from the section: 100 *
  // (1 - pi / 4) is about 21.46, and over the length of 100 about 2146.
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(fillet->GetResult())), 1e6 - 1e4 * (1 - M_PI / 4), 1e-2);
  ZorDynChamferRibbon flat(edge, 10);
  // Starts from the cube again and not from the rounded result, so the fillet's run must have left
  // Body as it was.
  const std::unique_ptr<ZorDynAdvancedChamfer> chamfer(CreateAdvancedChamfer(Factory, &Plain, Body, 1));
  chamfer->Append(&flat);
  EXPECT_EQ(chamfer->Run(), 0);
  ASSERT_TRUE(chamfer->GetResult());
  // The cut takes a triangle of 10 * 10 / 2 = 50 over a length of 100, which is 5e3.
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(chamfer->GetResult())), 1e6 - 5e3, 1e-4);
}
