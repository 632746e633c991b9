#include "curves/ZorFunctionPCurve.h"
#include "curves/ZorTopSimilarCurve.h"
#include "curves/ZorWireAnalysis.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorDynMassProperties3D.h"

using SimilarCurve = Operators;

// A corner of 3 and 4 mm, whose ends are 5 mm apart, between ends that are 10 mm apart.
TEST_F(SimilarCurve, KeepsItsShape) {
  ZorBody* const corner = MakePolyline({{0, 0, 0}, {3, 0, 0}, {3, 4, 0}});
  ZorBody* const companion = MakePolyline({{0, 0, 0}, {0, 0, 9}});
  for (const bool hasCompanion : {false, true}) {
    ZorTopSimilarCurve* const similar = ZorCreateTopSimilarCurve(Factory, nullptr, corner, hasCompanion ? companion : nullptr);
    similar->SetFirstEnd(MakeVertex({1, 1, 1}), hasCompanion ? MakePolyline({{1, 1, 1}, {5, 1, 1}}) : nullptr);
    similar->SetSecondEnd(MakeVertex({1, 1, 11}));
    const ZorBody* const copy = Run(similar);
    ZorVertex *start = nullptr, *end = nullptr;
    static_cast<ZorWire*>(copy->GetDomain(1))->GetExtremities(start, end);
    ExpectNear(start->GetMathPoint(), {1, 1, 1}, 1e-9);
    ExpectNear(end->GetMathPoint(), {1, 1, 11}, 1e-9);
    EXPECT_NEAR(ZorDynMassProperties3D(copy).GetLength(), 14, 1e-9);
    // The old companion is square to the corner's plane, and so is the new one.
    if (!hasCompanion) continue;
    for (const ZorVertex* vertex : copy->GetCells<ZorVertex>()) EXPECT_NEAR(vertex->GetMathPoint().X, 1, 1e-9);
  }
  EXPECT_TRUE(ZorWireAnalysis(MakePolyline({{0, 0, 0}, {3, 0, 0}, {8, 0.01, 0}})->GetDomain(1)).IsG1(0.0087));
  EXPECT_FALSE(ZorWireAnalysis(corner->GetDomain(1)).IsG1(0.0087));
}

// The great circle through (1, 0, 1) and (0, 1, 0) directions: its latitude is the arctangent of the cosine of its longitude.
TEST_F(SimilarCurve, FunctionsDrawAGreatCircle) {
  const ZorBody* const ball = ZorCreateBodyFromShape(Factory, MakeSphere({0, 0, 0}, 5));
  ZorSurface* const sphere = CellOf<ZorFace>(ball)->GetSurface();
  const double line[] = {0, 1};
  const ZorPCurve* const circle =
      ZorCreateFunctionPCurve(sphere, ZorMathPolynomX(1, line), ZorMathArctanCosX(5, 1, 1 / 5.0, 0), 0, 15);
  for (double param = 0; param <= 15; param += 0.37) {
    const ZorMathPoint point = circle->EvalPoint(param);
    EXPECT_NEAR(point.X, point.Z, 1e-4);
    EXPECT_NEAR(std::atan2(point.Y, point.X) < 0 ? 0 : std::atan2(point.Y, point.X), param / 5, 1e-4);
  }
}
