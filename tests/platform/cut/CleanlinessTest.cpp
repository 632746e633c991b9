/*
 * Checks that operators for wires, skins, projections, intersections and distances clean up after
 * themselves. The cases are named functions that return a body or null, and one loop runs them
 * twice, removing what they return and comparing the number of objects in the factory around the
 * second run.
 */
#include <BRepPrimAPI_MakeCylinder.hxx>

#include "build/ZorTopSkin.h"
#include "cut/ZorHybIntersect.h"
#include "project/ZorHybProject.h"
#include "project/ZorLayDownOperator.h"
#include "search/ZorDistanceMinBodyBody.h"
#include "support/Operators.h"

namespace {

class Cleanliness : public Operators {};

// Once its result is removed, an operator has left nothing in the factory.
TEST_F(Cleanliness, OperatorsLeaveNothingBehind) {
  ZorBody* solid = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeCylinder(10, 20).Shape());
  ZorSurface* surface = CellOf<ZorFace>(solid)->GetSurface();
  // The cylinder has radius 10 and height 20. The vertex is 5 above its top, the wire passes
  // outside the wall at y = 12, the next one floats 0.5 above the top, and the last runs from x =
  // -15 to 15 through the wall on both sides.
  ZorBody *vertex = MakeVertex({3, 3, 25}), *wire = MakePolyline({{-5, 12, 3}, {5, 12, 8}}),
          *above = MakePolyline({{1, 1, 20.5}, {3, 4, 20.5}}), *through = MakePolyline({{-15, 1, 5}, {15, 2, 8}});
  const struct {
    const char* Name;
    std::function<ZorBody*()> Run;
  } cases[] = {{"wire",  // takes its curve along
                [&] {
                  // Made within the case, because the line goes away with the wire and the second
                  // run needs a new one.
                  ZorCurve* const line = Factory->CreateLine(ZorMathLine({0, 0, 0}, ZorMathVector(1, 1, 0)));
                  return Run(ZorCreateTopWire(Factory, nullptr, 1, &line, nullptr, nullptr));
                }},
               {"wire on a surface",
                [&] {
                  const ZorSurLimits limits = surface->GetLimits();
                  ZorCurve* const line = Factory->CreatePLine(surface, limits.GetLow(), limits.GetParam(0.3, 0.3));
                  return Run(ZorCreateTopWire(Factory, nullptr, 1, &line, nullptr, nullptr));
                }},
               {"skin", [&] { return Run(ZorCreateTopSkin(Factory, nullptr, surface, nullptr)); }},
               {"feet", [&] { return Run(ZorCreateTopProject(Factory, nullptr, vertex, solid, nullptr)); }},
               {"nearest foot", [&] { return Run(ZorCreateTopEuclideanProjection(Factory, nullptr, vertex, solid, nullptr)); }},
               {"projected wire", [&] { return Run(ZorCreateTopProject(Factory, nullptr, wire, solid, nullptr)); }},
               {"wire moved down",
                [&] {
                  auto* operation = ZorCreateTopLayDown(Factory, nullptr, above, solid);
                  // Has to exceed the 0.5 between the wire and the top face.
                  operation->SetTolerance(1);
                  return Run(operation);
                }},
               {"points where a wire goes through walls",
                [&] {
                  ZorTopData data;
                  return Run(ZorCreateTopIntersect(Factory, &data, through, solid));
                }},
               {"distance", [&]() -> ZorBody* {
                  // A distance yields no body, so the operator is deleted here and the loop gets
                  // null to remove.
                  delete ZorCreateDistanceMinTopo(Factory, nullptr, wire, solid, 0);
                  return nullptr;
                }}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    Factory->Remove(test.Run(), 1);  // what inputs keep on demand is there from now on
    // Counted after the first run: what that one added for good is no leftover of the second.
    const int count = Factory->GetNumberOfObjects();
    Factory->Remove(test.Run(), 1);
    EXPECT_EQ(Factory->GetNumberOfObjects(), count);
  }
}

}  // namespace
