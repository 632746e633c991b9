/*
 * Gives the offset operator wrong, doubtful and odd input and checks which error key or warning
 * comes back, then looks at stopped, stepwise, partial, recorded and debug runs. Plates supplies
 * the model: Make lays three plates, makes a skin of each and puts a fresh operator into Offset,
 * and short helpers hand skins and wires to it. Make must come before the helpers and again for
 * each new case, since an operator keeps the input it was given. The lambdas in the tables read
 * Base, Skins and Offset when they are called, so they act on what the latest Make left.
 */
#include <cctype>
#include <set>

#include "ZorHybridVariableOffset/ZorhvoDebugValueAttr.h"
#include "library/ZorHybridVariableOffset/Fixture.h"
#include "stream/ZorQelProgressBar.h"
#include "stream/ZorQelStream.h"
#include "support/Bodies.h"
#include "support/Replay.h"

namespace {

// Three plates of 40 x 50 side by side along x, level but for the last one, which may lean.
class Plates : public HybridVariableOffset {
 protected:
  // Builds the model anew and replaces the operator, so input and results of the one before are
  // gone. The lean is an angle in radians and lifts only the corners at x = 120, by 40 *
  // tan(iLean).
  void Make(double iLean = 0) {
    ZorTopBuilder builder(Factory);
    std::vector<ZorVertex*> corners;
    std::vector<ZorEdge*> edges;
    for (const double x : {0., 40., 80., 120.})
      for (const double y : {0., 50.})
        corners.push_back(builder.CreateVertex(ZorMathPoint(x, y, x > 80 ? 40 * std::tan(iLean) : 0)));
    ZorListPtrZorCell faces;
    // The corners come in pairs along x, with y = 0 before y = 50. For i = 0 the order is (0, 0),
    // (40, 0), (40, 50), (0, 50), which runs counterclockwise seen from above. All plates go round
    // the same way, and neighbours share the two corners between them.
    for (const std::size_t i : {0, 2, 4})
      faces.Append(MakePolygon(Factory, {corners[i], corners[i + 2], corners[i + 3], corners[i + 1]}, edges));
    Base = builder.CreateBody(faces);
    // The lists count from 1, the array from 0. Each skin holds the very face that the base has,
    // not a copy beside it.
    for (const int i : {0, 1, 2}) Skins[i] = builder.CreateBody(ZorListPtrZorCell(faces[i + 1]));
    Offset = MakeOffset(Base);
  }
  // The border of all at its ends in x, or the long sides of the first plate.
  ZorBody* End(double iX) const {
    // Both ends of the box must lie at iX, which only an edge across the plates fulfils. For 40 a
    // long side from 0 to 40 gives 40 + 0 and fails. The edges between the plates, at 40 and 80,
    // can be found as well.
    return WireOf(EdgeIn(
        Base, [&](const ZorMathBox& iBox) { return std::abs(iBox.GetLow().X - iX) + std::abs(iBox.GetHigh().X - iX) < 1; }));
  }
  ZorBody* Side(double iY) const {
    // Looks at the first plate only, since the long sides of the others lie at the same y.
    return WireOf(EdgeIn(
        Skins[0], [&](const ZorMathBox& iBox) { return std::abs(iBox.GetLow().Y - iY) + std::abs(iBox.GetHigh().Y - iY) < 1; }));
  }
  // The address is that of the parameter and is good only until this call returns. Constant and
  // Wire therefore rely on the operator reading the number at once, long before Run.
  void Constant(int iSkin, double iValue) { Offset->AppendSubBody(Skins[iSkin], 1, {}, &iValue); }
  void Variable(int iSkin) { Offset->AppendSubBody(Skins[iSkin], 1, {}, nullptr); }
  void Wire(ZorBody* iWire, double iValue) { Offset->AppendWireBody(iWire, &iValue, nullptr); }

  ZorBody* Base = nullptr;
  ZorBody* Skins[3] = {};
  std::unique_ptr<ZorHybridVariableOffsetOpe> Offset;
};

}  // namespace

TEST_F(Plates, EachWrongInputHasItsKey) {
  // Give adds the input to a model just made, and Lean is the angle that Make gets for it. Rows
  // that leave it out have level plates.
  const struct {
    const char* Key;
    std::function<void()> Give;
    double Lean = 0;
  } cases[] = {
      {"TopOpIntVarOffNoSurface_ERR_7643", [&] {}},
      {"TopOpIntVarOff_SewingFailed_ERR_7642",
       [&] {
         const double one = 1;
         // The plates end at x = 120, so this skin lies nowhere on the base.
         Offset->AppendSubBody(ZorCreateBodyFromShape(Factory, MakeBox({500, 0, 0}, {510, 10, 10})), 1, {}, &one);
       }},
      {"TopOpInVarOffSkinsOverlap_ERR_7637",
       [&] {
         Constant(0, 1);
         const double one = 1;
         // The second skin is made of the same face as the first. Even equal values don't excuse
         // the overlap.
         Offset->AppendSubBody(ZorTopBuilder(Factory).CreateBody(Skins[0]->GetCells(2)), 1, {}, &one);
       }},
      {"TopOpInVarOffNoConst_ERR_7632", [&] { Variable(0); }},
      {"TopOpIntVarOffLieOnNoBoundary_ERR_7657",
       [&] {
         Variable(0);
         Wire(End(0), 1);
         // The wire runs inside the plate at y = 10 and touches none of its edges.
         Wire(MakePolyline({{10, 10, 0}, {30, 10, 0}}), 1);
       }},
      {"TopOpInVarOffWireTooCloseToBoundary_ERR_7651",  // it lies on the border, but is no edge of it
       [&] {
         Variable(0);
         Wire(End(0), 1);
         Wire(MakePolyline({{10, 0, 0}, {30, 0, 0}}), 1);
         // With this mode the wire gets the same key as the medium wire along Side(0) further
         // down.
         Offset->SetMediumCurveMode(1);
       }},
      {"TopOpIntVarOffLieOnNoBoundary_ERR_7657",  // no such mode: the wire stays what it is
       [&] {
         Variable(0);
         Wire(End(0), 1);
         Wire(MakePolyline({{10, 10, 0}, {30, 10, 0}}), 1);
         Offset->SetMediumCurveMode(4);
       }},
      {"TopOpInVarOffTearing_ERR_7631",
       [&] {
         Variable(0);
         Wire(End(0), 1);
         // The two wires meet at the corner (0, 0, 0), where one asks for 1 and the other for 2.
         Wire(Side(0), 2);
       }},
      {"TopOpInVarOffTearing_ERR_7631",
       [&] {
         Variable(0);
         Wire(End(0), 1);
         // Two vertices in one place are refused although their values agree.
         for (int i = 0; i < 2; i++) Offset->AppendVertexBody(MakeVertex({40, 0, 0}), 2);
       }},
      {"TopOpInVarOffUnderDefined_ERR_7630",
       [&] {
         Variable(0);
         Wire(End(0), 1);
         // A wire without values leaves open what holds along it. The next test gives such a wire
         // a vertex to go by, and there the run succeeds.
         Offset->AppendWireBody(End(40), nullptr, nullptr);
       }},
      {"TopOpIntVarOffVertexNotUsed_ERR_7701",
       [&] {
         Variable(0);
         Wire(End(0), 1);
         // The vertex lies in the middle of the plate, away from its edges and from the wire.
         Offset->AppendVertexBody(MakeVertex({20, 20, 0}), 2);
       }},
      {"TopOpInVarOffConstNotUsed_ERR_7633",
       [&] {
         Variable(0);
         Wire(End(0), 1);
         // The middle plate belongs to no skin, so the constant one touches nothing that could
         // take its value.
         Constant(2, 1);
       }},
      {"TopOpInVarOffSmoothBetweenConstantAreas_ERR_7638",
       [&] {
         Constant(0, 1);
         Constant(1, 2);
       }},
      {"TopOpInVarOffSmoothBetweenConstantAreas_ERR_7638",
       [&] {
         Constant(0, 1);
         Constant(1, 2);
         // A variable skin elsewhere doesn't help the two constant ones, which still meet at a
         // smooth edge with different values.
         Variable(2);
       }},
      {"TopOpInVarOffWeaklySharpBetweenConstantAreas_ERR_7647",
       [&] {
         // With a lean of one degree the last plate rises by about 0.7 over its 40. The edge at x
         // = 80 is then no longer smooth, but hardly sharp, and gets a key of its own.
         Constant(1, 1);
         Constant(2, 2);
       },
       ZorPI / 180},
      {"TopOpInVarOffWireOnNoShell_ERR_7653",
       [&] {
         Variable(0);
         Wire(End(0), 1);
         // The wire hangs 30 above the plates.
         Offset->AppendMediumWireBody(MakePolyline({{10, 10, 30}, {30, 10, 30}}), 2);
       }},
      {"TopOpInVarOffWireTooCloseToBoundary_ERR_7651",
       [&] {
         Variable(0);
         Offset->AppendMediumWireBody(Side(0), 2);
       }},
      {"TopOpInVarOffMultiDomainsWire_ERR_7649",
       [&] {
         Variable(0);
         ZorBody* const wires = Factory->CreateBody();
         // Takes the one domain of each line into a single body, which then has two separate
         // wires.
         for (const double y : {10., 30.}) wires->AddDomain(MakePolyline({{10, y, 0}, {30, y, 0}})->GetDomain(1));
         Offset->AppendMediumWireBody(wires, 2);
       }},
      {"TopOpInVarOffWireNotG1_ERR_7652",
       [&] {
         Variable(0);
         // The line turns by a right angle at (30, 10, 0).
         Offset->AppendMediumWireBody(MakePolyline({{10, 10, 0}, {30, 10, 0}, {30, 30, 0}}), 2);
       }},
      {"TopOpInVarOffPartiallyLies_ERR_7656",
       [&] {
         Variable(0);
         // Half of the wire, from x = 20 to 40, lies on the only skin. The rest runs over a plate
         // that has none.
         Offset->AppendMediumWireBody(MakePolyline({{20, 10, 0}, {60, 10, 0}}), 2);
       }},
      {"TopOpInVarOffWireOnTwoShells_ERR_7650",
       [&] {
         Variable(0);
         Variable(1);
         // The same wire as in the case before, but now the second plate has a skin too, so it
         // crosses from one into the other.
         Offset->AppendMediumWireBody(MakePolyline({{20, 10, 0}, {60, 10, 0}}), 2);
       }},
      {"TopOpInVarOffIncompatibleValues_ERR_7654",
       [&] {
         Variable(0);
         Wire(End(0), 1);
         Offset->AppendMediumWireBody(MakePolyline({{10, 10, 0}, {30, 30, 0}}), 2);
         // The diagonals cross at (20, 20, 0), where one asks for 2 and the other for 3.
         Offset->AppendMediumWireBody(MakePolyline({{10, 30, 0}, {30, 10, 0}}), 3);
       }},
      {"TopOpInVarOffNotG1WireContact_ERR_7655",
       [&] {
         Variable(0);
         Wire(End(0), 1);
         Offset->AppendMediumWireBody(MakePolyline({{10, 10, 0}, {30, 30, 0}}), 2);
         // Now the values agree where the lines cross, but the lines meet there at a right angle
         // instead of running into each other smoothly.
         Offset->AppendMediumWireBody(MakePolyline({{10, 30, 0}, {30, 10, 0}}), 2);
       }},
  };
  for (const auto& [key, give, lean] : cases) {
    SCOPED_TRACE(key);
    Make(lean);
    give();
    EXPECT_EQ(ErrorOf([&] { Offset->Run(); }), key);
    EXPECT_FALSE(Offset->GetResult());
  }
}

// Each case starts from a first plate with the value 1 at x = 0, which is enough for a run. What a
// row adds must bring its warning but neither an error nor the loss of the result.
TEST_F(Plates, DoubtfulInputIsToldByWarnings) {
  const struct {
    const char* Key;
    std::function<void()> Give;
  } cases[] = {
      {"TopOpIntVarOffSplittingWireVertex_ERR_7702",
       [&] {
         Offset->AppendWireBody(End(40), nullptr, nullptr);
         // The vertex lies within the wire, not at an end of it, and is the only thing that gives
         // the wire a value.
         Offset->AppendVertexBody(MakeVertex({40, 20, 0}), 2);
       }},
      {"TopOpIntVarOffRedundantVertex_ERR_7704",
       [&] {
         // The vertex is an end of the wire at x = 0 and repeats the value 1 that the wire already
         // has there.
         Offset->AppendVertexBody(MakeVertex({0, 0, 0}), 1);
       }},
      {"TopOpInVarOffHighVariation_ERR_7634", [&] { Wire(End(40), 60); }},
      {"TopOpIntVarOffImplicitVertex_ERR_7703",  // where long borders go on smoothly
       [&] {
         ZorListPtrZorCell rest = Skins[1]->GetCells(2);
         rest.Append(Skins[2]->GetCells(2));
         Offset->AppendSubBody(ZorTopBuilder(Factory).CreateBody(rest), 1, {}, nullptr);
         Wire(End(40), 2);
         Wire(End(120), 3);
         // The second skin covers two plates. Its long borders pass x = 80 without a bend, and no
         // vertex is given there.
         Offset->SetCompositeOptionsMode(1);
       }},
  };
  for (const auto& [key, give] : cases) {
    SCOPED_TRACE(key);
    Make();
    Variable(0);
    Wire(End(0), 1);
    give();
    EXPECT_EQ(ErrorOf([&] { Offset->Run(); }), "");
    EXPECT_TRUE(Offset->GetResult());
    EXPECT_TRUE(HasWarned(*Offset, key));
  }
}

// The values at the ends of a wire hold evenly between them. Nobody is warned of these ends.
TEST_F(Plates, WiresMayHaveTwoValues) {
  Make();
  Variable(0);
  Wire(End(0), 1);
  const double one = 1, two = 2, three = 3;
  // The ends agree wherever wires meet: 1 at (0, 0, 0) with the wire at x = 0, and 3 at (40, 0, 0)
  // with the next wire. Half way along, this gives 2 here and 2.5 on the wire at x = 40, as the
  // points below expect.
  Offset->AppendWireBody(Side(0), &one, &three);
  Offset->AppendWireBody(End(40), &three, &two);
  Offset->Run();
  ASSERT_TRUE(Offset->GetResult());
  for (const ZorMathPoint& point : {ZorMathPoint(20, 0, 2), ZorMathPoint(40, 0, 3), ZorMathPoint(40, 25, 2.5)})
    EXPECT_NEAR(ZorFindNearestOnBody(Offset->GetResult(), point).Distance, 0, 1e-3);
  const auto warning = ZorHandle<ZorTopOpInError>::Adopt(Offset->GetWarning());
  EXPECT_FALSE(warning) << warning->GetMsgId();
}

// Both skins have the values of the wire between them, though these begin at the lowest of all.
TEST_F(Plates, VariableSkinsMeetOnAWireWithTwoValues) {
  Make();
  Variable(0);
  Variable(1);
  const double one = 1, three = 3;
  Wire(End(0), one);
  Wire(End(80), three);
  // The wire begins with 1, the same as the far end of the first skin, and rises to 3, the same as
  // the far end of the second. Its middle at y = 25 must be at height 2.
  Offset->AppendWireBody(End(40), &one, &three);
  EXPECT_EQ(ErrorOf([&] { Offset->Run(); }), "");
  ASSERT_TRUE(Offset->GetResult()) << Output.Get();
  EXPECT_EQ(Offset->GetResult()->GetNumberOfDomains(), 1);
  EXPECT_NEAR(ZorFindNearestOnBody(Offset->GetResult(), {40, 25, 2}).Distance, 0, 1e-3);
  const ZorMathBox box = ZorBodyFigures(*Offset->GetResult()).Box;
  // Neither skin may swing out below the least value or above the greatest one.
  EXPECT_GT(box.GetLow().Z, 1 - 0.01);
  EXPECT_LT(box.GetHigh().Z, 3 + 0.01);
}

// A wall of one millimetre rises where the plates part.
TEST_F(Plates, ConstantSkinsMayPartInASmoothPlace) {
  Make();
  Constant(0, 2);
  Constant(1, 1);
  Constant(2, 2);
  // Without this mode neighbours with the values 1 and 2 on a smooth edge are refused, as the
  // table of wrong input shows.
  Offset->SetTangentMultiConstantAllowedMode(1);
  EXPECT_EQ(ErrorOf([&] { Offset->Run(); }), "");
  ExpectSmoothlyJoined(Offset->GetResult(), Base);
  // The three plates keep their 6000. The steps from 2 to 1 and back to 2 add two walls, each 50
  // long and 1 high.
  EXPECT_NEAR(ZorBodyFigures(*Offset->GetResult()).Area, 3 * 40 * 50 + 2 * 50, 1e-3);
}

TEST_F(Plates, OddInputIsRefused) {
  // NaN is unequal to every number and fails every ordering, so an ordinary range check may let it
  // through.
  const double one = 1, nothing = std::numeric_limits<double>::quiet_NaN();
  const struct {
    const char* Name;
    std::function<void()> Give;
  } cases[] = {
      {"no skin", [&] { Offset->AppendSubBody(nullptr, 1, {}, &one); }},
      {"no wire", [&] { Offset->AppendWireBody(nullptr, &one, nullptr); }},
      {"no vertex", [&] { Offset->AppendVertexBody(nullptr, 1); }},
      {"no number for a skin", [&] { Offset->AppendSubBody(Skins[1], 1, {}, &nothing); }},
      {"no number for a wire", [&] { Offset->AppendWireBody(End(40), &one, &nothing); }},
      {"no number for a vertex",
       [&] {
         Offset->AppendVertexBody(MakeVertex({40, 0, 0}), nothing);
       }},
      {"empty wire", [&] { Offset->AppendWireBody(Factory->CreateBody(), &one, &one); }},
      {"vertex as wire",
       [&] {
         Offset->AppendWireBody(MakeVertex({40, 0, 0}), &one, &one);
       }},
      {"wire as vertex", [&] { Offset->AppendVertexBody(End(40), 1); }},
  };
  for (const auto& [name, give] : cases) {
    SCOPED_TRACE(name);
    Make();
    Variable(0);
    Wire(End(0), 1);
    // The input is given within the guarded call because it may be refused there already or only
    // by Run. Which error comes doesn't matter, only that there is one.
    EXPECT_NE(ErrorOf([&] {
                give();
                Offset->Run();
              }),
              "");
  }
}

namespace {

class Stopper : public ZorQelProgressBar {
 public:
  double StopsAt = 0;

 protected:
  // Answers false as soon as the progress reaches StopsAt. With the initial 0 that is at the first
  // report which isn't negative.
  bool OnProgress(double iProgress) override { return iProgress < StopsAt; }
};

}  // namespace

TEST_F(Plates, AStoppedRunCanBeRepeated) {
  Make();
  Constant(0, 1);
  Variable(1);
  Constant(2, 2);
  const auto bar = ZorHandle<Stopper>::Adopt(new Stopper);
  Offset->SetQelProgressBar(bar);
  // The two limits end the run at an early and at a later stage, and neither may leave a result
  // behind.
  for (const double stop : {10., 50.}) {
    bar->Restart();
    bar->StopsAt = stop;
    Offset->Run();
    EXPECT_FALSE(Offset->GetResult());
  }
  bar->Restart();
  // A limit that the progress doesn't reach, so the same operator now runs to its end with the
  // input it got at the start.
  bar->StopsAt = 1000;
  Offset->Run();
  ASSERT_TRUE(Offset->GetResult());
  const double area = ZorBodyFigures(*Offset->GetResult()).Area;
  Make();
  Constant(0, 1);
  Variable(1);
  Constant(2, 2);
  Offset->Run();
  ASSERT_TRUE(Offset->GetResult());
  // The repeated run must agree with a fresh operator to within rounding. Anything left over from
  // the two stopped runs would show here.
  EXPECT_DOUBLE_EQ(ZorBodyFigures(*Offset->GetResult()).Area, area);
}

TEST_F(Plates, StepsLeaveOutWhatIsNotAskedFor) {
  Make();
  Constant(0, 1);
  Variable(1);
  Constant(2, 2);
  // The constraints come first, then the skins one by one, then the join. The third skin is left
  // out on purpose, so the result ends at x = 80 instead of 120.
  Offset->ComputeConstraints();
  EXPECT_EQ(Offset->RunOnSubBody(Skins[0]), 0);
  EXPECT_EQ(Offset->RunOnSubBody(Skins[1]), 0);
  Offset->RunJoin();
  ASSERT_TRUE(Offset->GetResult());
  EXPECT_NEAR(ZorBodyFigures(*Offset->GetResult()).Box.GetHigh().X, 80, 1e-3);
  // A second join without new constraints is refused. Computing the constraints again starts
  // afresh and drops the result.
  EXPECT_NE(ErrorOf([&] { Offset->RunJoin(); }), "");
  Offset->ComputeConstraints();
  EXPECT_FALSE(Offset->GetResult());
}

// A tube of radius 5 can't shrink by 10.
TEST_F(HybridVariableOffset, WhatRefusesIsNamedOrLeftOut) {
  const ZorBody* const solid =
      ZorCreateBodyFromShape(Factory, Fuse(MakeCylinder({0, 0, 0}, 5, 20), MakeBox({-50, -50, -10}, {50, 50, 0})));
  // The tube reaches from z = 0 to 20. Its flat end lies wholly at 20 and fails the second limit,
  // and the box doesn't get above 0.
  const ZorListPtrZorFace tube =
      FacesIn(solid, [](const ZorMathBox& iBox) { return iBox.GetHigh().Z > 19 && iBox.GetLow().Z < 1; });
  const ZorListPtrZorFace wall = FacesIn(solid, [](const ZorMathBox& iBox) { return iBox.GetLow().X > 49; });
  ZorListPtrZorFace both = tube;
  both.Append(wall);
  ZorBody* const base = SkinOf(both, solid);
  ZorBody *const round = SkinOf(tube, solid), *const flat = SkinOf(wall, solid);
  const double inwards = -10;
  for (const short isPartial : {0, 1}) {
    const auto offset = MakeOffset(base);
    offset->SetPartialResultMode(isPartial);
    offset->AppendSubBody(round, 1, {}, &inwards);
    offset->AppendSubBody(flat, 1, {}, &inwards);
    ZorListPtrZorFace named;
    const auto run = [&] {
      try {
        offset->Run();
      } catch (ZorXHContext& caught) {
        // Collects the faces that the error points at, then throws it on so that ErrorOf still
        // sees the key. If there isn't exactly one diagnosis, ASSERT_EQ leaves the lambda before
        // that, and the error goes no further.
        ZorListPtr<ZorQelDiagnosis> diagnoses;
        dynamic_cast<ZorTopOpInError&>(*caught.Get()).GetDiagnosisList(diagnoses, 1);
        ASSERT_EQ(diagnoses.Size(), 1);
        ZorListPtr<ZorBody> places, others;
        diagnoses[1]->GetLocation(places, others, 1);
        for (const ZorBody* place : places) named.Append(place->GetCells<ZorFace>());
        throw;
      }
    };
    EXPECT_EQ(ErrorOf(run), isPartial ? "" : "TopOpInVarOffUpdateFails_ERR_7648");
    EXPECT_EQ(named.Size(), isPartial ? 0 : tube.Size());
    ZorListPtrZorFace refused;
    // Which faces refused can be asked in both modes, even after Run has thrown.
    offset->GetTrickyFacesOnSubShellBody(round, refused);
    EXPECT_EQ(refused.Size(), tube.Size());
    // The list still holds the faces of the tube here, so the call must empty it for the count to
    // be 0.
    offset->GetTrickyFacesOnSubShellBody(flat, refused);
    EXPECT_EQ(refused.Size(), 0);
    ZorError* error = nullptr;
    offset->GetErrorWithPartialResultMode(error);
    // In partial mode the error isn't thrown but kept to be fetched here. Otherwise Run has thrown
    // it and there is nothing to fetch.
    EXPECT_EQ(error != nullptr, isPartial == 1);
    ASSERT_EQ(offset->GetResult() != nullptr, isPartial == 1);
    if (isPartial) {
      // Only the wall of 100 x 10 is left. Moving it changes its place but not its size.
      EXPECT_NEAR(ZorBodyFigures(*offset->GetResult()).Area, 100 * 10, 1e-3);
    }
  }
}

TEST_F(HybridVariableOffset, NothingIsLeftWhenAllRefuse) {
  const ZorBody* const cylinder = ZorCreateBodyFromShape(Factory, MakeCylinder({0, 0, 0}, 5, 20));
  ZorBody* const base =
      SkinOf(FacesIn(cylinder, [](const ZorMathBox& iBox) { return iBox.GetHigh().Z - iBox.GetLow().Z > 19; }), cylinder);
  const double inwards = -10;
  const auto offset = MakeOffset(base);
  offset->SetPartialResultMode(1);
  offset->AppendSubBody(base, 1, {}, &inwards);
  // Even partial mode throws when the only skin refuses, since no part of a result remains.
  EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "TopOpIntVarOffAllOffsetsFail_ERR_7644");
}

// What is given to the operator comes back from its record, and the script for replay tools names it.
TEST_F(Plates, RecordsAndScriptsHoldTheInput) {
  Make();
  Constant(0, 1);
  const double half = 0.5, three = 3;
  // The skin lists its own face as one to be left out, which fills the last section of the script.
  // The operator is never run here, only written down.
  Offset->AppendSubBody(Skins[1], 1, Skins[1]->GetCells<ZorFace>(), nullptr);
  Wire(End(80), 2);
  Offset->AppendWireBody(Side(0), &half, &three);
  Offset->AppendWireBody(Side(50), nullptr, nullptr);
  Offset->AppendVertexBody(MakeVertex({40, 0, 0}), 1.25);
  Offset->AppendMediumWireBody(MakePolyline({{60, 10, 0}, {60, 30, 0}}), 1.5);
  Offset->SetPartialResultMode(1);
  Offset->SetLayDownTolerance(0.01);
  const auto scriptOf = [](ZorHybridVariableOffsetOpe& ioOffset) {
    std::ostringstream text;
    ZorQelOutput output(&text);
    ioOffset.Dump(output);
    std::string script;  // tags without their numbers
    // While the script ends with "tag" digits are dropped, and as dropping them leaves that ending
    // in place, a number of any length disappears. Other digits stay, such as those in
    // CstSubBody1. If the first marker were absent, substr would throw.
    for (const char letter : text.str().substr(text.str().find("# ---")))
      if (!script.ends_with("tag") || !std::isdigit(static_cast<unsigned char>(letter))) script += letter;
    return script;
  };
  const std::string script = scriptOf(*Offset);
  // The text is compared to the letter, including the blanks after the name in its heading, so an
  // editor that trims line ends breaks the test. Areas share one count across constant and
  // variable ones, as do the wires, while vertices start again at 1.
  EXPECT_EQ(script, R"(# -----------------------------
#     HybridVariableOffset     
# -----------------------------
# 1 constant area (blue body)
# 1 variable area (green body)
# 1 constant wire (blue body)
# 2 variable wires (green bodies)
# 1 mediumcurve wire (pink body)
# 1 constraint vertex (pink body)
# -----------------------------
# _MultiConstantMode = 1  (from R15)
# _MediumCurveMode = 3   (from R18)
# _LayDownToleranceValue = 0.01
# -----------------------------

SET BaseSurface    tag
SET CstSubBody1    tag
SET VarSubBody2    tag
SET CstWire1       tag
SET VarWire2       tag
SET VarWire3       tag
SET MedWire4       tag
SET CstVertex1       tag

BEGIN HYBRID_VARIABLE_OFFSET
  # Create the operator with the base surface
  # -----------------------------------------------
  SET BASE_SURFACE  BaseSurface

  # Partial Result Mode
  # --------------------
  SET PARTIAL_RESULT ON

  SET LAYDOWN_TOLERANCE 0.01

  # The areas with their orientation and their constant offset value in relation to the base surface
  # ------------------------------------------------------------------------------------------------
  SET SUBBODY_VALUES CstSubBody1 1 1
  SET SUBBODY_VALUES VarSubBody2 1

  # The constraint wires with their first value and their last value
  # -----------------------------------------------------------------
  SET WIRE_VALUES  CstWire1 2
  SET WIRE_VALUES  VarWire2 0.5 3
  SET WIRE_VALUES  VarWire3
  SET MEDIUM_WIRE_VALUE  MedWire4 1.5

  # The constraint vertices with their offset value
  # -----------------------------------------------
  SET VERTEX_VALUE CstVertex1 1.25

  # The remove face list for each areas
  # -----------------------------------
  SET SUBBODY_FACE_TO_REMOVE VarSubBody2 tag

  COMPUTE

  GET  MyResultSurface  RESULT

END HYBRID_VARIABLE_OFFSET
)");
  ZorQelStream record(Factory);
  Offset->WriteInput(record);
  ZorQelStream reader(record.GetBytes(), Factory);
  const std::unique_ptr<ZorHybridVariableOffsetOpe> loaded(ZorLoadHybridVariableOffset(reader));
  ASSERT_TRUE(loaded);
  // Equal scripts mean that values, modes and the order of the input survived. The numbers of the
  // tags were taken out of both, so this doesn't compare them.
  EXPECT_EQ(scriptOf(*loaded), script);
}

TEST_F(Plates, RunsAreReplayedElsewhere) {
  Make();
  Constant(0, 1);
  Variable(1);
  Constant(2, 2);
  const std::string report = ReplayElsewhere([&] { Offset->Run(); });
  // An empty report means that the tool for replaying isn't there, which skips the test instead of
  // failing it.
  if (report.empty()) GTEST_SKIP() << "example-replay isn't built";
  EXPECT_EQ(report, "1 the same, 0 different, 0 refused");
}

// In debug mode what was found of the constraints stays in the model, with the offsets at the ends of the wires.
TEST_F(Plates, ConstraintsCanBeLookedAt) {
  constexpr const char* switches[] = {"ZorMathDebugMode", "ZorHybridVariableOffset_QelMode"};
  // The round without the switches has to come first. Both use the same Factory, and bodies left
  // by a debug run would still be found in a later round.
  for (const bool isOn : {false, true}) {
    for (const char* one : switches) isOn ? setenv(one, "1", 1) : unsetenv(one);
    Make();
    Constant(0, 1);
    Variable(1);
    Constant(2, 4);
    Offset->Run();
    ASSERT_TRUE(Offset->GetResult());
    std::set<std::string> names;
    std::set<double> values;
    // Tags without an object give null, which the casts and the check before GetAttribute let
    // pass. The search ends at 99999, so an object with a higher tag would be missed.
    for (long tag = 1; tag < 100000; tag++) {
      const ZorIQelObject* const object = Factory->FindObject(tag);
      if (const auto* const body = dynamic_cast<const ZorBody*>(object)) names.insert(body->GetName());
      if (const ZorQelAttribute* const attribute = object ? object->GetAttribute(ZorhvoDebugValueAttr::GetId()) : nullptr) {
        short precision = 0;
        values.insert(dynamic_cast<const ZorhvoDebugValueAttr&>(*attribute).GetValue(precision));
      }
    }
    for (const char* name : {"BorderWire#1", "LinkAssembleBody", "WireFSet#1.1"}) EXPECT_EQ(names.contains(name), isOn) << name;
    // These are the constants of the outer plates, which the variable plate between them has at
    // its two ends.
    EXPECT_EQ(values.contains(1) && values.contains(4), isOn);
  }
  // The environment belongs to the whole process, so switches left on would reach the tests that
  // follow.
  for (const char* one : switches) unsetenv(one);
}

TEST(DebugValueAttribute, IsSavedWithItsColor) {
  for (const bool hasColor : {false, true}) {
    ZorhvoDebugValueAttr written(1.5, 2), read;
    if (hasColor) written.PutColor(232, 151, 182);
    ZorQelStream stream(nullptr);
    written.Stream(stream);
    // The color takes 24 - 15 = 9 bytes and is written only if there is one.
    EXPECT_EQ(stream.GetBytes().size(), hasColor ? 24 : 15);
    ZorQelStream reader(stream.GetBytes(), nullptr);
    read.UnStream(reader);
    short precision = 0;
    // 1.5 has an exact binary form, so it must come back without any tolerance.
    EXPECT_EQ(read.GetValue(precision), 1.5);
    EXPECT_EQ(precision, 2);
    // Stops the test if the color is missing, before the pointer is used below.
    ASSERT_EQ(read.GetColor() != nullptr, hasColor);
    if (hasColor) {
      EXPECT_EQ(read.GetColor()->Blue, 182);
    }
  }
}
