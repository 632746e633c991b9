/*
 * Walks geodesics and places points by length ratio on every part model that can be read, so that
 * the checks meet faces and edges of real shapes. ForEachPart turns each model into a body and
 * hands it to the lambda of the test, which holds all the expectations. Walks are checked by their
 * length, their end and the way back, loops by the lengths that OpenCASCADE integrates.
 */
#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <cmath>
#include <random>

#include "TopologyTools/ZorMeasuredWire.h"
#include "ZorBodyFromLengthOnWire.h"
#include "geodesic/ZorGeodesicPath.h"
#include "library/BasicTopology/Fixture.h"
#include "search/ZorDistanceMinBodyBody.h"
#include "support/Models.h"

class Parts : public BasicTopology {
 protected:
  // One after the other; skips when there are none.
  template <class Action>
  void ForEachPart(const Action& iAction) {
    int read = 0;
    for (const PartModel& part : PartModels()) {
      const TopoDS_Shape shape = ReadPart(part.Name);
      if (shape.IsNull()) continue;
      SCOPED_TRACE(part.Name);
      read++;
      iAction(ZorCreateBodyFromShape(Factory, shape));
    }
    // GTEST_SKIP returns from this helper and not from the test, so a test should do nothing after
    // ForEachPart that relies on a part.
    if (read == 0) GTEST_SKIP() << "no parts here";
  }
};

// From the middle of faces in many directions: the way has the length asked for, lies on the part, and leads back.
TEST_F(Parts, GeodesicsOverAllKindsOfEdges) {
  // The fixed seed repeats the same shots on each run. All parts draw from this one generator, so
  // the shots on a part depend on the parts read before it.
  std::mt19937 random(7);
  ForEachPart([&](ZorBody* body) {
    const ZorGeodesicWalker walker(body);
    const auto faces = body->GetCells<ZorFace>();
    const double length = 0.7 * (body->GetBoundingBox().GetHigh() - body->GetBoundingBox().GetLow()).Norm();
    int crossed = 0, astray = 0;
    for (int shot = 0; shot < 40; shot++) {
      // Cell lists count from 1, hence the 1 added to the remainder.
      ZorFace* const face = faces[1 + static_cast<int>(random() % static_cast<unsigned>(faces.Size()))];
      const ZorSurParam from = face->GetInsideParam();
      const ZorMathPoint start = face->GetSurface()->EvalPoint(from);
      const double angle = static_cast<double>(random() % 1000) / 1000 * Zor2PI;
      ZorSurEvalLocal local;
      face->GetSurface()->Eval(from, ZorSurEvalCommand::First, local);
      // Both unit derivatives are tangent to the face but need not be at right angles, so the sum
      // may not have length 1. The walk must cover the full length all the same.
      const ZorMathVector direction =
          ZorMathVector(ZorMathDirection(local.U)) * std::cos(angle) + ZorMathVector(ZorMathDirection(local.V)) * std::sin(angle);
      const ZorGeodesicPath path = walker.Walk(face, from, direction, length);
      SCOPED_TRACE(shot);
      EXPECT_NEAR(path.Length, length, 1e-6);
      double sum = 0;
      for (const ZorGeodesicPiece& piece : path.Pieces) sum += piece.GetLength();
      EXPECT_NEAR(sum, length, 1e-6);
      crossed += static_cast<int>(path.Pieces.size()) - 1;
      if (shot % 8 == 0) {
        ZorDistanceMinBodyBody distance(Factory, &Data, Point(path.End), body);
        distance.Run();
        EXPECT_LE(distance.GetDistance(), 1e-3);
      }
      const ZorGeodesicPath back = walker.Walk(path.EndFace, path.EndParam, -path.EndDirection, length);
      astray += back.End.DistanceTo(start) > 1e-3;
    }
    EXPECT_GT(crossed, 40);
    // A corner right beside the way parts the ways there and back, and gaps between faces add up.
    EXPECT_LE(astray, 5);
  });
}

// Every loop of a part is a closed wire, with edges in both senses. The engine's own integration gives the lengths.
TEST_F(Parts, RatiosAlongTheLoopsOfFaces) {
  ForEachPart([&](ZorBody* body) {
    const auto faces = body->GetCells<ZorFace>();
    // Samples larger parts: 100 faces give a step of 4 and 25 loops. Below 25 faces the division
    // gives 0, and max keeps the loop moving.
    for (int i = 1; i <= faces.Size(); i += std::max(1, faces.Size() / 25)) {
      auto* const wire = static_cast<ZorWire*>(faces[i]->GetOwnDomains()[1]);
      const ZorMeasuredWire measured(wire);
      GProp_GProps properties;
      for (const ZorMeasuredWire::Piece& piece : measured.GetPieces()) {
        GProp_GProps own;
        BRepGProp::LinearProperties(ZorGetShapeOfBody(BodyOf(piece.Edge)), own);
        properties.Add(own);
      }
      EXPECT_NEAR(measured.GetLength(), properties.Mass(), 1e-6 * properties.Mass());
      ZorVertex* const start = measured.GetPieces()[0].GetFirstVertex();
      ZorMathPoint points[4];
      // Whole turns drop out on a closed wire: 1 is the start again and 2.25 is the place of 0.25.
      const double ratios[] = {0, 0.25, 1, 2.25};
      for (int ratio = 0; ratio < 4; ratio++) {
        const ZorBodyFromLengthOnWire point(Factory, &Data, wire, start, ratios[ratio], ZorBodyFromLengthOnWire::LengthRatio, 0);
        ASSERT_TRUE(point.GetVertex());
        points[ratio] = point.GetVertex()->GetMathPoint();
      }
      ExpectNear(points[0], start->GetMathPoint(), 1e-6);
      ExpectNear(points[2], start->GetMathPoint(), 1e-6);
      ExpectNear(points[3], points[1], 1e-6);
    }
  });
}
