/*
 * Rounds edges of a cube with the automatic fillet switched on and checks which sets of edges take
 * that way. The test starts a child process, which sets the switch and gives every case to IsGood;
 * that runs the fillet, looks for a word in its output and compares the volume. The child's exit
 * code carries the verdict back. Cases that do not go the automatic way must still come out with
 * the right volume.
 */
#include <cmath>
#include <cstdlib>
#include <iostream>

#include "ZorDynAdvancedFillet.h"
#include "support/CapturedOutput.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

class AutoFilletInFillet : public Operators {
 protected:
  struct Rounded {
    int Edge;  // of a cube: 0 and 1 run along the top's opposite sides, 2 meets both
    double Radius;
  };
  struct Case {
    const char* Name;
    // An edge that meets another has to come last, since IsGood looks at the last one to choose
    // its tolerance.
    std::vector<Rounded> Edges;
    bool IsAutomatic;
  };
  ZorEdge* FindEdge(const ZorBody* iCube, int iEdge) const {
    const ZorMathPoint middles[] = {{50, 0, 100}, {50, 100, 100}, {0, 50, 100}};
    for (ZorEdge* const edge : iCube->GetCells<ZorEdge>()) {
      const ZorMathPoint &start = edge->GetStartVertex()->GetMathPoint(), &end = edge->GetEndVertex()->GetMathPoint();
      // Both ends of the wanted edge lie 50 from its middle, and the other corners of the cube at
      // least 111 away, so 60 tells them apart.
      if (middles[iEdge].DistanceTo(start) < 60 && middles[iEdge].DistanceTo(end) < 60) return edge;
    }
    return nullptr;
  }
  // What is wrong, on the error output: a process that ends on purpose tells nothing else.
  bool IsGood(const Case& iCase) {
    ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
    ZorBody* const cube = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 100, 100}));
    const std::unique_ptr<ZorDynAdvancedFillet> fillet(ZorCreateDynAdvancedFillet(Factory, &data, cube));
    // Held by pointer, so that the addresses given to ribbons and fillet stay the same while the
    // vectors grow.
    std::vector<std::unique_ptr<ZorDynFilletRadius>> radii;
    std::vector<std::unique_ptr<ZorDynEdgeFilletRibbon>> ribbons;
    double volume = 1e6;
    for (const Rounded& rounded : iCase.Edges) {
      radii.push_back(std::make_unique<ZorDynFilletRadius>(rounded.Radius));
      ribbons.push_back(std::make_unique<ZorDynEdgeFilletRibbon>(FindEdge(cube, rounded.Edge), radii.back().get(), 1));
      fillet->Append(ribbons.back().get());
      // A radius of 5 takes about 536.5 from the cube and one of 8 about 1373.
      volume -= (1 - M_PI / 4) * rounded.Radius * rounded.Radius * 100;
    }
    // Has to stand before the run, whose output is the sign of the automatic way.
    const CapturedOutput output;
    const std::string error = ErrorOf([&] { fillet->Run(); });
    const bool isAutomatic = output.Get().find("AutoFillet") != std::string::npos;
    const double found = fillet->GetResult() ? VolumeOf(ZorGetShapeOfBody(fillet->GetResult())) : 0;
    // Where two fillets meet, the sum above counts their common corner twice. For radius 5 that is
    // less than 27, well within 100.
    const double shared = iCase.Edges.back().Edge == 2 ? 100 : 0.1;  // of fillets that meet
    if (isAutomatic == iCase.IsAutomatic && std::abs(found - volume) < shared) return true;
    std::cerr << iCase.Name << ": " << error << " automatic " << isAutomatic << ", volume " << found << " for " << volume << "\n";
    return false;
  }
};

// In a process of its own, where the switch is on from the start.
TEST_F(AutoFilletInFillet, RoundsPlainEdgesAndNoOthers) {
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  // The threadsafe style runs the test program again for the child, so the switch is set before
  // any fillet is made there. The cases are joined with &=, which does not stop at the first bad
  // one, so each bad case gets its line.
  EXPECT_EXIT(
      {
        setenv("ZorUseAutoFilletInFillet", "1", 1);
        bool areGood = true;
        for (const Case& one :
             {Case{"an edge", {{0, 5}}, true}, Case{"a larger radius", {{0, 8}}, true}, Case{"two edges", {{0, 5}, {1, 5}}, true},
              Case{"two radii", {{0, 5}, {1, 8}}, false}, Case{"an edge between the walls that stays", {{0, 5}, {2, 5}}, false}})
          areGood &= IsGood(one);
        std::_Exit(areGood ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
}

}  // namespace
