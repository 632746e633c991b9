/*
 * Converts the faces of skins to spline surfaces and compares the result with the skin it came
 * from: shape, gaps along edges, origins in the journal and shared surfaces or curves. Options go
 * in before Run, and GetResult and GetDescendant are asked after it. One operator may run again
 * with other options, and a run that fails leaves no result behind. FindWidestGap is the common
 * measure of how well the curves of an edge agree.
 */
#include <Geom2d_BoundedCurve.hxx>
#include <set>

#include "ZorTopSurToNurbsSurOperator.h"
#include "library/BasicTopology/Fixture.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Models.h"
#include "support/Replay.h"
#include "support/Solids.h"
#include "topology/ZorInPlace.h"

// Between the edge in space and its curves on the surfaces, which must be splines.
static double FindWidestGap(const ZorEdge* iEdge) {
  // Samples eleven places, at 0, 0.1 and so on to 1 of the edge's limits. Convert carries each
  // place over to the parameter of the curve on the surface, as the two needn't run alike. Members
  // that are no ZorPCurve are passed over, so an edge without any gives 0.
  const ZorEdgeCurve* const edgeCurve = iEdge->GetEdgeCurve();
  double widest = 0;
  for (const ZorEdgeCurveMember& member : edgeCurve->GetMembers()) {
    const auto* const onSurface = dynamic_cast<const ZorPCurve*>(member.Curve);
    if (!onSurface) continue;
    const auto* const curve = static_cast<const Standard_Transient*>(onSurface->GetEnginePCurve().Get());
    EXPECT_TRUE(curve->IsKind(STANDARD_TYPE(Geom2d_BoundedCurve)));
    for (int i = 0; i <= 10; i++) {
      ZorCrvParam place;
      place.SetParam(i / 10.0, iEdge->GetLimits());
      widest =
          std::max(widest, edgeCurve->Eval(place).Point.DistanceTo(onSurface->Eval(edgeCurve->Convert(place, onSurface)).Point));
    }
  }
  return widest;
}

class SurfaceConversion : public BasicTopology {
 protected:
  using Operator = std::unique_ptr<ZorTopSurToNurbsSurOperator>;
  // Asks for every face of the body. Reported is the data whose entries show up in Journal, which
  // the first test reads back.
  Operator Create(ZorBody* iBody) {
    const ZorListPtrZorFace faces = iBody->GetCells<ZorFace>();
    return Operator(ZorCreateTopSurToNurbsSurOperator(Factory, &Reported, iBody, &faces));
  }
};

TEST_F(SurfaceConversion, KeepsTheShapeOfSolids) {
  struct Solid {
    std::string Name;
    TopoDS_Shape Shape;
  };
  std::vector<Solid> solids;
  for (const SolidModel& model : ClosedFaceModels()) solids.push_back({model.Name, model.Shape});
  // A part that can't be read comes as a null shape and is left out, so the number of solids
  // depends on the parts at hand.
  for (const PartModel& part : PartModels())
    if (const TopoDS_Shape shape = ReadPart(part.Name); !shape.IsNull()) solids.push_back({part.Name, shape});
  for (const auto& [name, shape] : solids) {
    ZorBody* const skin = SkinOf(shape);
    const Operator conversion = Create(skin);
    const double tolerance = 0.01;
    conversion->SetTolerance(tolerance);
    ASSERT_EQ(conversion->Run(), 0);
    ZorBody* const result = conversion->GetResult();
    ASSERT_TRUE(result);
    EXPECT_TRUE(result->GetDomain(1)->IsClosed()) << name;
    for (const ZorFace* face : result->GetCells<ZorFace>()) EXPECT_EQ(face->GetSurface()->GetTypeCode(), ZorType::NurbsSurface);
    for (const ZorEdge* edge : result->GetCells<ZorEdge>()) EXPECT_LE(FindWidestGap(edge), 2.1 * tolerance) << name;
    const TopoDS_Shape before = ZorGetShapeOfBody(skin), after = ZorGetShapeOfBody(result);
    EXPECT_TRUE(IsValid(after)) << name;
    const double area = AreaOf(before);
    // A border that moves by the tolerance changes the volume by about that times the area: 6 for
    // an area of 600. The sign of a volume follows the orientation of the shape, hence the
    // absolute values.
    EXPECT_NEAR(std::abs(VolumeOf(after)), std::abs(VolumeOf(before)), tolerance * area) << name;
    EXPECT_NEAR(AreaOf(after), area, 0.01 * area) << name;
    // Cells match one to one: each has a single origin, that origin lies in the skin, and its
    // descendant is the cell again.
    for (ZorCell* cell : result->GetCells()) {
      ZorQelJournal::Objects origins;
      Journal->FindFirsts(cell, origins);
      ASSERT_EQ(origins.Size(), 1) << name;
      EXPECT_TRUE(skin->Contains(static_cast<ZorCell*>(origins[1])));
      EXPECT_EQ(conversion->GetDescendant(origins[1]), cell);
    }
    const int entries = Journal->GetNumberOfEntries();
    EXPECT_EQ(conversion->Run(), 0);  // once more: the same body, reported once
    EXPECT_EQ(conversion->GetResult(Journal), result);
    EXPECT_EQ(Journal->GetNumberOfEntries(), entries);
    Factory->Remove(result, 1);  // the operator may outlive it
  }
}

TEST_F(SurfaceConversion, FacesOnOneSurfaceShareItsSpline) {
  ZorBody* const skin = SkinOf(MakeCylinder({0, 0, 0}, 10, 20));
  ZorFace* mantle[2] = {};
  // The index is 0 while the first place is empty and 1 from then on, so the two faces that aren't
  // plane fill both places in turn.
  for (ZorFace* face : skin->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() != ZorType::Plane) mantle[mantle[0] != nullptr] = face;
  ASSERT_TRUE(mantle[1] && mantle[0]->GetSurface() == mantle[1]->GetSurface());
  // Just one half is asked for, yet the other must follow, as both lie on the same surface.
  const Operator conversion(ZorCreateTopSurToNurbsSurOperator(Factory, &Reported, skin, mantle[0]));
  // Both start at 1, so the zeros expected below can't be left over from here. The fitting status
  // isn't to be had before a run: the call returns 1 until then and 0 afterwards.
  int isConverted = 1, status = 1;
  EXPECT_EQ(conversion->GetFittingStatus(status), 1);
  EXPECT_EQ(conversion->IsAlreadyConverted(isConverted), 0);
  EXPECT_FALSE(isConverted);
  conversion->Run();
  EXPECT_EQ(conversion->GetFittingStatus(status), 0);
  EXPECT_EQ(status, 0);
  const auto surfaceOf = [&](ZorFace* face) { return static_cast<ZorFace*>(conversion->GetDescendant(face))->GetSurface(); };
  EXPECT_EQ(surfaceOf(mantle[0])->GetTypeCode(), ZorType::NurbsSurface);
  EXPECT_EQ(surfaceOf(mantle[0]), surfaceOf(mantle[1]));
  // Planes weren't asked for and keep the very surface they had.
  for (ZorFace* face : skin->GetCells<ZorFace>())
    EXPECT_TRUE(face->GetSurface()->GetTypeCode() != ZorType::Plane || surfaceOf(face) == face->GetSurface());

  const ZorListPtrZorFace converted(static_cast<ZorFace*>(conversion->GetDescendant(mantle[0])));
  const Operator again(ZorCreateTopSurToNurbsSurOperator(Factory, &Data, conversion->GetResult(), &converted));
  again->IsAlreadyConverted(isConverted);
  EXPECT_TRUE(isConverted);
}

TEST_F(SurfaceConversion, OptionsCountAfterARun) {
  ZorBody* const skin = SkinOf(MakeCylinder({0, 0, 0}, 10, 20));
  const Operator conversion = Create(skin);
  for (const double tolerance : {0.1, 1e-4}) {
    conversion->SetTolerance(tolerance);
    ASSERT_EQ(conversion->Run(), 0);
    const ZorListPtrZorFace faces = conversion->GetResult()->GetCells<ZorFace>();
    for (const ZorFace* face : faces) {
      // Passes over the flat ends. The mantle is 20 high, and 19 leaves some room for the box
      // around it.
      if (face->GetBoundingBox().GetHigh().Z - face->GetBoundingBox().GetLow().Z < 19) continue;
      const ZorMathPoint middle = face->GetSurface()->EvalPoint(face->GetInsideParam());
      EXPECT_NEAR(std::hypot(middle.X, middle.Y), 10, tolerance);
    }
    for (const ZorEdge* edge : conversion->GetResult()->GetCells<ZorEdge>()) EXPECT_LE(FindWidestGap(edge), 2.1 * tolerance);
  }
  // The tolerance is still 1e-4 from the last round. A single arc of degree 2 without weights
  // can't follow the round wall that closely, so the run has to fail.
  conversion->SetMaxArcsU(1);
  conversion->SetMaxDegreeU(2);
  conversion->SetRational(0);
  EXPECT_NE(ErrorOf([&] { conversion->Run(); }), "");
  EXPECT_FALSE(conversion->GetResult()) << "that of the run before";
}

// Both pieces of an edge share its curve. Up to that level each got one of its own.
TEST_F(SurfaceConversion, OlderLevelsDuplicateSharedCurves) {
  const auto count = [](const ZorBody* body) {
    std::set<const ZorEdgeCurve*> curves;
    for (const ZorEdge* edge : body->GetCells<ZorEdge>()) curves.insert(edge->GetEdgeCurve());
    return curves.size();
  };
  ZorBody* const skin = SkinOf(MakeCylinder({0, 0, 0}, 10, 20));
  ZorEdge* const rim = skin->GetCells<ZorEdge>()[1];
  ZorCrvParam middle;
  middle.SetParam(0.5, rim->GetLimits());
  // Makes two edges of one on the same curve, so there is one curve fewer than edges, which the
  // assertion below confirms before the levels are compared.
  ASSERT_TRUE(SplitEdge(rim, ZorTopBuilder(Factory).CreateVertex(rim->GetEdgeCurve()->Eval(middle).Point), &middle));
  const auto edges = static_cast<std::size_t>(skin->GetCells(1).Size());
  ASSERT_EQ(count(skin), edges - 1);
  const ZorListPtrZorFace faces = skin->GetCells<ZorFace>();
  constexpr int changed = ZorQelVersionLevel_SurToNurbsSur_SingleDuplicate;
  for (const int level : {changed - 1, changed}) {
    ZorTopData data = DataOfLevel(level);
    const Operator conversion(ZorCreateTopSurToNurbsSurOperator(Factory, &data, skin, &faces));
    conversion->SetTolerance(0.01);
    ASSERT_EQ(conversion->Run(), 0);
    // With 7 edges on 6 curves, say, the level before the change gives 7 curves and the level of
    // the change 6.
    EXPECT_EQ(count(conversion->GetResult()), level < changed ? edges : count(skin));
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(conversion->GetResult())));
  }
}

TEST_F(SurfaceConversion, RefusesWhatItCannotDo) {
  ZorBody* const skin = SkinOf(MakeSphere({0, 0, 0}, 50));
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {1, 1, 1}));
  ZorFace* const face = skin->GetCells<ZorFace>()[1];
  EXPECT_FALSE(ZorCreateTopSurToNurbsSurOperator(Factory, &Data, nullptr, face));
  // The cast picks the overload that takes a cell; a bare nullptr could mean the list as well.
  EXPECT_FALSE(ZorCreateTopSurToNurbsSurOperator(Factory, &Data, skin, static_cast<ZorCell*>(nullptr)));
  EXPECT_FALSE(ZorCreateTopSurToNurbsSurOperator(Factory, &Data, skin, skin->GetCells(1)[1]));
  // A face must belong to the body it's given with.
  EXPECT_FALSE(ZorCreateTopSurToNurbsSurOperator(Factory, &Data, skin, solid->GetCells(2)[1]));
  // The face is its own here, but the body is a solid and not a skin.
  EXPECT_FALSE(ZorCreateTopSurToNurbsSurOperator(Factory, &Data, solid, solid->GetCells(2)[1]));

  const Operator conversion = Create(skin);
  EXPECT_EQ(conversion->SetMaxArcsU(0), 1);
  EXPECT_EQ(conversion->SetMaxDegreeU(-1), 1);
  EXPECT_EQ(conversion->SetSideContinuity(3), 1);
  EXPECT_EQ(conversion->SetMaxDegreeU(3), 0);
  EXPECT_EQ(conversion->SetMaxArcsU(1), 0);
  // The second run must fail just as the first did. The two blanks at the end are part of the text
  // compared.
  for (int run = 0; run < 2; run++) EXPECT_EQ(ErrorOf([&] { conversion->Run(); }), "TopOpIntAllGeo  ");
  EXPECT_FALSE(conversion->GetResult());
}

TEST_F(SurfaceConversion, IsTheSameInAnotherProcess) {
  const Operator whole = Create(SkinOf(MakeCylinder({0, 0, 0}, 10, 20)));
  whole->SetTolerance(0.01);
  // The body is made and the tolerance set before the recording starts, so Run alone is replayed.
  const std::string report = ReplayElsewhere([&] { whole->Run(); });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "1 the same, 0 different, 0 refused");
}
