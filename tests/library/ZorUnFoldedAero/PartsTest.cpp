/*
 * Carries points and wires from the skin of a part onto a flat rectangle and back, and checks that
 * they return to where they began. The longest edge guides the way on the skin, and a straight
 * line of the same length guides it on the plane. The way back uses the same four bodies with the
 * two sides swapped. Where items that can't be carried are passed over, a test also asks for a
 * least number carried, so that it can't pass on nothing.
 */
#include <random>

#include "Fixture.h"
#include "ZorUnFoldedAeroOperator.h"
#include "search/ZorBodySearch.h"
#include "search/ZorFacePosition.h"
#include "support/MachinedParts.h"
#include "support/Models.h"
#include "support/Skins.h"
#include "topology/ZorTopBuilder.h"

namespace {

class Parts : public UnFoldedAero {
 protected:
  // Back counts only points already in Carried, so it never exceeds it.
  struct Count {
    int Carried = 0, Back = 0;
  };
  // Points all over the skin of a part, along its longest edge to a plane and back. Sections that don't lead from the edge to a
  // point carry none.
  Count CarryPoints(const TopoDS_Shape& iPart, double iTolerance) {
    const ZorBody* const solid = BodyOf(iPart);
    ZorBody* const skin = Factory->CreateBody();
    // Lists count from 1 here, so this takes the first domain of the first volume.
    skin->AddDomain(solid->GetCells<ZorVolume>()[1]->GetOwnDomains()[1]);
    ZorEdge* longest = nullptr;
    for (ZorEdge* edge : skin->GetCells<ZorEdge>())
      if (!longest || edge->GetLength() > longest->GetLength()) longest = edge;
    ZorBody* const spine = ZorTopBuilder(Factory).CreateBody(ZorListPtr<ZorCell>(longest));
    // Ten times the diagonal of the box around the skin, so that the unfolded points stay on the
    // sheet. A diagonal of 500 gives a sheet 10000 wide.
    const double far = 10 * (skin->GetBoundingBox().GetHigh() - skin->GetBoundingBox().GetLow()).Norm();
    ZorBody *const sheet = Rectangle(-far, far, -far, far), *const line = MakePolyline({{0, 0, 0}, {longest->GetLength(), 0, 0}});
    ZorUnFoldedAeroDataTransfo there, back;
    there.SetSur_FD(skin);
    there.SetSur_FP(sheet);
    there.SetBTL_FD(spine);
    there.SetBTL_FP(line);
    back.SetSur_FD(sheet);
    back.SetSur_FP(skin);
    back.SetBTL_FD(line);
    back.SetBTL_FP(spine);
    EXPECT_EQ(there.InitTransfo(), 1);
    EXPECT_EQ(back.InitTransfo(), 1);

    Count count;
    // The fixed seed makes each run of a build try the same points.
    std::mt19937 random(1);
    const auto share = [&] { return static_cast<double>(random()) / static_cast<double>(std::mt19937::max()); };
    const ZorListPtr<ZorFace> faces = skin->GetCells<ZorFace>();
    for (int i = 0; i < 300; i++) {
      // Takes the faces in turn. With 7 faces, i = 6 gives faces[7] and i = 7 starts again at
      // faces[1].
      const ZorFace* const face = faces[1 + i % faces.Size()];
      const ZorSurParam param = face->GetLimits()->GetParam(share(), share());
      // The limits span a range of parameters that a trimmed face needn't fill. Points off the
      // face are dropped and not replaced, so fewer than 300 may be tried.
      if (ZorFindPosition(face, param).Side != -1) continue;
      const ZorMathPoint point = face->GetSurface()->EvalPoint(param);
      const double from[] = {point.X, point.Y, point.Z};
      double flat[3], again[3];
      if (ZorUnFoldedAeroOperator::MAPPoint(from, flat, there) != RC_MapPointOK) continue;
      count.Carried++;
      EXPECT_NEAR(flat[2], 0, 1e-9);
      // A point that fails here stays in Carried and so lowers the share that came back.
      if (ZorUnFoldedAeroOperator::MAPPoint(flat, again, back) != RC_MapPointOK) continue;
      count.Back += point.DistanceTo({again[0], again[1], again[2]}) <= iTolerance;
    }
    return count;
  }
};

}  // namespace

TEST_F(Parts, PointsComeBack) {
  for (unsigned seed = 1; seed <= 20; seed++) {
    const Count count = CarryPoints(MakeMachinedPart(seed), 1e-4);
    EXPECT_GE(count.Carried, 50) << seed;
    // With 120 carried the bound is 117.6, so at least 118 must return.
    EXPECT_GE(count.Back, 0.98 * count.Carried) << seed;
  }
}

// The edges of parts as wires, along the longest one to a plane and back. What can't be carried is refused at once, also on a
// closed skin, whose sections may come back to where they began without having left it. One section through a corner doesn't
// cost a wire its image.
TEST_F(Parts, WiresComeBack) {
  for (const auto& [seed, fewest] : {std::pair(40001U, 34), {40031U, 50}}) {
    const ZorBody* const solid = BodyOf(MakeMachinedPart(seed));
    ZorBody* const skin = Factory->CreateBody();
    skin->AddDomain(solid->GetCells<ZorVolume>()[1]->GetOwnDomains()[1]);
    const ZorListPtr<ZorEdge> edges = skin->GetCells<ZorEdge>();
    // The skin needs at least one edge, as the result is dereferenced at once.
    ZorEdge* const longest = *std::ranges::max_element(edges, {}, &ZorEdge::GetLength);
    const State folded{skin, ZorTopBuilder(Factory).CreateBody(ZorListPtr<ZorCell>(longest))},
        flat{Rectangle(-9000, 9000, -9000, 9000), MakePolyline({{0, 0, 0}, {longest->GetLength(), 0, 0}})};
    int carried = 0, back = 0;
    for (ZorEdge* const edge : edges) {
      ZorBody *const wire = ZorTopBuilder(Factory).CreateBody(ZorListPtr<ZorCell>(edge)), *image = nullptr, *part = nullptr;
      const auto there = Prepare(folded, flat, wire);
      there->SetActivateC1Check(0);
      // An empty text means that Run succeeded. A refused wire counts neither as carried nor as
      // lost.
      if (!ErrorOf([&] { there->Run(); }).empty()) continue;
      image = there->GetResult();
      // The way back is measured against this wire and not against the whole edge.
      there->GetRelimitedWire(part);
      carried++;
      const auto again = Prepare(flat, folded, image);
      again->SetActivateC1Check(0);
      if (!ErrorOf([&] { again->Run(); }).empty()) continue;
      double worst = 0;
      for (const ZorMathPoint& point : PointsOf(again->GetResult(), 10))
        worst = std::max(worst, ZorFindNearestOnBody(part, point).Distance);
      // The distances run only from the returned wire to part, so a wire that came back too short
      // would pass on them alone. If 60 of 100 came back in place, worst would be 0, but the
      // lengths would differ by 40.
      back += worst <= 0.005 && std::abs(LengthOf(again->GetResult()) - LengthOf(part)) <= 0.05;
    }
    EXPECT_GE(carried, fewest) << seed;
    // Unlike the points, no carried wire may be lost.
    EXPECT_EQ(back, carried) << seed;
  }
}

// Their faces leave gaps that sections pass.
TEST_F(Parts, PointsOfModelsComeBack) {
  for (const PartModel& model : PartModels()) {
    const TopoDS_Shape part = ReadPart(model.Name);
    // Skipping leaves the whole test, so the models after a missing one aren't tried.
    if (part.IsNull()) GTEST_SKIP() << model.Name << " isn't there";
    const Count count = CarryPoints(part, 0.005);
    EXPECT_GE(count.Carried, 20) << model.Name;
    EXPECT_GE(count.Back, 0.95 * count.Carried) << model.Name;
  }
}

// Its feet jump from the border of a face into the next one.
TEST_F(Parts, AWireFindsItsWayOverAModel) {
  const TopoDS_Shape part = ReadPart("part-5");
  if (part.IsNull()) GTEST_SKIP() << "the model isn't there";
  ZorBody* const skin = BodyOf(CutSmoothSkin(part, 30));
  ZorEdge* longest = nullptr;
  // An edge that bounds just one face of the skin lies on its border. Without one, longest would
  // stay null.
  for (ZorEdge* edge : skin->GetCells<ZorEdge>())
    if (edge->GetBounded(skin).Size() == 1 && (!longest || edge->GetLength() > longest->GetLength())) longest = edge;
  ZorBody* const spine = ZorTopBuilder(Factory).CreateBody(ZorListPtr<ZorCell>(longest));
  const State folded{skin, spine},
      flat{Rectangle(-9000, 9000, -9000, 9000), MakePolyline({{0, 0, 0}, {longest->GetLength(), 0, 0}})};
  const auto unfolding = Prepare(folded, flat, MakePolyline({{-215.344, 70.964, -98.843}, {6.881, 3.646, -96.741}}));
  unfolding->Run();
  ZorBody* wire = nullptr;
  unfolding->GetRelimitedWire(wire);
  for (const ZorMathPoint& point : PointsOf(Map(flat, folded, unfolding->GetResult()), 10))
    EXPECT_LE(ZorFindNearestOnBody(wire, point).Distance, 0.01);
}
