/*
 * Checks computed distances against reference values. The first test measures eight pairs of
 * random solids once, then again on each road, a mix of debug switch and version level, and looks
 * in the captured output and in a counting creator for signs that the road was really taken.
 * Switch and CountingCreator change state outside themselves and undo it in their destructors, so
 * each must live for just one road. The second test runs curve and surface operators directly and
 * compares them with distances that follow from the geometry or from the general search.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <cmath>
#include <cstdlib>
#include <gp_Circ.hxx>

#include "Distance/ZorDistanceDebug.h"
#include "Distance/ZorDistanceGeometricOperators.h"
#include "Fixture.h"
#include "ZorDistanceBodyBody2.h"
#include "ZorDistancePolyPointMeshDistance.h"
#include "support/Skins.h"

namespace {

// A switch is read once: for a test it is made anew, with the variable and without.
class Switch {
 public:
  // Both variables must be set before the switch is rebuilt, because its constructor gets only the
  // variable's name. A null name makes the whole object do nothing; a null switch, as for
  // GeomOpeWithOutInits, changes the environment alone. The name is kept as a pointer, so the
  // string must outlive this object.
  Switch(ZorDistanceDebugSwitch* ioSwitch, const char* iName) : _Switch(ioSwitch), _Name(iName) {
    if (!iName) return;
    setenv("ZorMathDebugMode", "1", 1);
    setenv(iName, "1", 1);
    if (ioSwitch) *ioSwitch = ZorDistanceDebugSwitch(iName);
  }
  Switch(const Switch&) = delete;
  Switch& operator=(const Switch&) = delete;
  ~Switch() {
    if (!_Name) return;
    // Unset first and rebuild after, or the new switch would still find its variable and carry
    // over into the next road.
    unsetenv("ZorMathDebugMode");
    unsetenv(_Name);
    if (_Switch) *_Switch = ZorDistanceDebugSwitch(_Name);
  }

 private:
  ZorDistanceDebugSwitch* _Switch;
  const char* _Name;
};

// Counts the meshes that it is asked about.
class CountingCreator : public ZorDistancePolyPointMeshDistanceCreator {
 public:
  // The old creator is fetched before the body installs this one. The other way round, _Before
  // would point to this object and Create() would call itself without end.
  CountingCreator() : _Before(ZorDistancePolyPointMeshDistance::GetCreator()) {
    ZorDistancePolyPointMeshDistance::SetCreator(this);
  }
  CountingCreator(const CountingCreator&) = delete;
  CountingCreator& operator=(const CountingCreator&) = delete;
  ~CountingCreator() override { ZorDistancePolyPointMeshDistance::SetCreator(_Before); }
  ZorDistancePolyPointMeshDistance* Create() const override {
    Count++;
    return _Before->Create();
  }
  mutable int Count = 0;

 private:
  const ZorDistancePolyPointMeshDistanceCreator* _Before;
};

TopoDS_Shape MoveAnywhere(const TopoDS_Shape& iShape, unsigned iSeed) {
  gp_Trsf turn, shift;
  turn.SetRotation(gp_Ax1(gp::Origin(), gp_Dir(1, 2, 3)), iSeed);
  // Seed 1 gives a shift of about (23.9, -3.7, 1.7); x stays between 11 and 25 for any seed.
  shift.SetTranslation(gp_Vec(18 + 7 * std::sin(iSeed), 9 * std::cos(2. * iSeed), 12 * std::sin(3. * iSeed)));
  // The product turns about the origin first and shifts second. With true the geometry is copied,
  // so the result does not share it with iShape.
  return BRepBuilderAPI_Transform(iShape, shift * turn, true).Shape();
}

}  // namespace

TEST_F(Distance, FindsTheSameOnEachRoad) {
  const struct {
    const char* Name;
    ZorDistanceDebugSwitch* Switch;
    // Rows that subtract 1 from a named level run just below it, where that change does not apply
    // yet.
    int Level;
    const char* Told;
    // Compared for equality, so a road marked false fails as soon as it asks the creator once.
    bool AsksCreator;
  } roads[] = {
      {"Dze_UseNaiveDriver", &ZorUseNaiveDriver, NewestLevel, "Kernel returned Dist", false},
      {"Kwo_CallBPGMethod", &ZorCallBPGMethod, NewestLevel, "Kernel returned Dist", false},
      {"Dze_UseConvergeGen", &ZorUseConvergeGen, NewestLevel, "ExactDistance Face-", false},
      {"GeomOpeWithOutInits", nullptr, NewestLevel, "Kernel returned Dist", false},
      {nullptr, nullptr, ZorQelVersionLevel_DistanceBodyBody_DistanceCrvSurWithInits - 1, "Kernel returned Dist", false},
      {"Kwo_GeomOpeWithInits", &ZorGeomOpeWithInits, ZorQelVersionLevel_DistanceBodyBody_DistanceCrvSurWithInits - 1,
       "Kernel returned Dist", false},
      {nullptr, nullptr, ZorQelVersionLevel_DistanceBodyBody_CacheTessellation - 1, "Kernel returned Dist", false},
      {nullptr, nullptr, ZorQelVersionLevel_DistanceBodyBody_NewPtMeshDistAlgo - 1, "Kernel returned Dist", true},
      {nullptr, nullptr, ZorQelVersionLevel_DistanceBodyBody_CanonicalInitTolCheckCorrection - 1, "Kernel returned Dist", true},
  };
  constexpr unsigned FirstSeed = 1, Pairs = 8;
  const TestFactory elsewhere = MakeFactory();
  const TopoDS_Shape moved = MoveAnywhere(MakeRandomSolid(FirstSeed + 500), FirstSeed);  // the second body of the first pair
  // Lives in a second factory, so that each road also measures across two factories. Solid 501
  // moved with seed 1 equals pairs[0].second in shape, which is why expected[0] holds here too.
  ZorBody* const distant = ZorCreateBodyFromShape(elsewhere.get(), moved);
  std::vector<std::pair<ZorBody*, ZorBody*>> pairs;
  std::vector<double> expected;
  for (unsigned seed = FirstSeed; seed < FirstSeed + Pairs; seed++) {
    pairs.emplace_back(BodyOf(MakeRandomSolid(seed)), BodyOf(MoveAnywhere(MakeRandomSolid(seed + 500), seed)));
    // Measured before any road is set up, so that a switch or a lowered level cannot colour the
    // reference.
    expected.push_back(Measure(pairs.back().first, pairs.back().second).Distance);
  }
  for (const auto& road : roads) {
    SCOPED_TRACE(std::string(road.Name ? road.Name : "level") + " " + std::to_string(road.Level));
    const Switch isOn(road.Switch, road.Name);
    const CountingCreator creator;
    const CapturedOutput output;
    Data = AtLevel(road.Level);
    for (std::size_t pair = 0; pair < pairs.size(); pair++) {
      SCOPED_TRACE(FirstSeed + pair);
      EXPECT_NEAR(Measure(pairs[pair].first, pairs[pair].second).Distance, expected[pair], 1e-5);
    }
    const std::unique_ptr<ZorDistanceBodyBody2> across(ZorCreateDistanceBodyBody2(
        &Data, Factory.get(), pairs[0].first, ZorMathTransformation(), elsewhere.get(), distant, ZorMathTransformation(), 0));
    EXPECT_NEAR(across->GetDistance(), expected[0], 1e-5);
    // Searched after all nine measurements, so it is enough if one of them printed the text.
    EXPECT_NE(output.Get().find(road.Told), std::string::npos);
    EXPECT_EQ(creator.Count > 0, road.AsksCreator);
  }
}

TEST_F(Distance, GeometricOperatorsBeginByThemselves) {
  const auto circle = [&](const ZorMathPoint& centre, const ZorMathVector& first, const ZorMathVector& second, double radius) {
    return Factory->CreateCircle(ZorMathPlane(centre, first, second), radius);
  };
  // The first circle lies in the xy plane and reaches x = 5, the second stands in the xz plane and
  // begins at x = 20 - 4 = 16, which leaves 11.
  ZorDistanceMinCrvCrvVq2 circles(circle({0, 0, 0}, {0, 1, 0}, {1, 0, 0}, 5), circle({20, 0, 0}, {0, 0, 1}, {1, 0, 0}, 4));
  EXPECT_EQ(circles.Run(), 0);
  EXPECT_NEAR(circles.GetDistance(), 11, 1e-9);
  EXPECT_NEAR(circles.GetPlace(0).Curve->Eval(circles.GetCurve1Param()).Point.DistanceTo({5, 0, 0}), 0, 1e-6);
  EXPECT_NEAR(circles.GetPlace(1).Curve->Eval(circles.GetCurve2Param()).Point.DistanceTo({16, 0, 0}), 0, 1e-6);

  const auto surfaceOf = [&](const TopoDS_Shape& shape) { return BodyOf(shape)->GetCells<ZorFace>()[1]->GetSurface(); };
  // The centres differ by (12, 16, 0), so they are 20 apart; less the radii 4 and 5 that is 11.
  const std::unique_ptr<ZorDistanceSurSur> balls(ZorCreateDistance(Factory.get(), nullptr, surfaceOf(MakeSphere({1, 2, 3}, 4)),
                                                                   surfaceOf(MakeSphere({13, 18, 3}, 5)), 2, 0));
  EXPECT_NEAR(balls->GetDistance(), 11, 1e-9);

  // A ring that dips into the waves of a sheet: against the general search. The bound leaves nothing.
  ZorBody* const sheet = BodyOf(
      MakeSheet([](double u, double v) { return gp_Pnt(30 * u - 15, 30 * v - 15, 2 * std::cos(9 * u) * std::sin(5 * v)); }));
  ZorFace* const face = sheet->GetCells<ZorFace>()[1];
  // The waves stay within z = -2 and 2, and the lowest ring stays above z = 3, so the distance is
  // positive at each height.
  for (const double height : {7.0, 10.0, 13.0}) {
    SCOPED_TRACE(height);
    ZorBody* const ring = BodyOf(BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp_Pnt(1, 0, height), gp_Dir(1, 0.3, 0.2)), 4), 0, 6));
    ZorEdge* const edge = ring->GetCells<ZorEdge>()[1];
    const std::unique_ptr<ZorDistanceCrvSur> toSheet(
        ZorCreateDistance(Factory.get(), nullptr, edge->GetEdgeCurve(), face->GetSurface(), 2, 1));
    // The arc runs from 0 to 6 and not to 2 pi. Without the limits the search could land in the
    // gap, where the edge has no points.
    toSheet->SetLimits(edge->GetLimits());
    toSheet->Run();
    EXPECT_NEAR(toSheet->GetDistance(), Measure(ring, sheet).Distance, 1e-6);
    // A bound just under the distance already found must shut out even the best solution when the
    // same object runs again.
    toSheet->SetDistanceMax(toSheet->GetDistance() - 1e-6);
    toSheet->Run();
    EXPECT_EQ(toSheet->GetNumberOfSolutions(), 0);
  }
  EXPECT_EQ(ErrorOf([&] { ZorCreateDistance(Factory.get(), nullptr, face->GetSurface(), face->GetSurface(), 0, 1); }),
            "TopOpIntNotImplemented");
}
