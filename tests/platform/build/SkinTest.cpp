/*
 * Builds skins, bodies of faces that cover a surface or a rectangle of its parameters, and checks
 * their cells, areas and journal entries. The tests hand a surface with optional limits to
 * ZorCreateTopSkin and get the body from Run. Closed surfaces are Open CASCADE geometry wrapped by
 * MakeSurface, and their areas are measured by Open CASCADE on the resulting shape.
 */
#include <BRepCheck_Analyzer.hxx>
#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>

#include "build/ZorTopSkin.h"
#include "search/ZorFacePosition.h"
#include "support/Operators.h"
#include "topology/ZorQelJournal.h"

namespace {

class Skins : public Operators {
 protected:
  ZorSurface* MakeSurface(const Handle(Geom_Surface) & iSurface) const {
    return Factory->CreateEngineSurface(ZorEngineRef(iSurface.get()));
  }
};

TEST_F(Skins, OnAPlaneHasItsFourEdgesInOrder) {
  ZorPlane* plane = Factory->CreatePlane(LevelPlane({0, 0, 5}));
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  ZorTopData data(nullptr, journal);
  const ZorSurLimits limits({1, 2}, {4, 6});
  ZorBody* body = Run(ZorCreateTopSkin(Factory, &data, plane, &limits));
  const auto faces = body->GetCells<ZorFace>();
  const auto edges = body->GetCells<ZorEdge>();
  ASSERT_EQ(faces.Size(), 1);
  ASSERT_EQ(edges.Size(), 4);
  EXPECT_EQ(body->GetCells<ZorVertex>().Size(), 4);
  EXPECT_EQ(faces[1]->GetSurface(), plane);
  // 3 along U times 4 along V.
  EXPECT_NEAR(faces[1]->GetArea(), 12, 1e-9);
  // A middle is the same whichever way an edge runs. Halfway along v low, u is (1 + 4) / 2 = 2.5
  // at v = 2.
  const ZorMathPoint middles[] = {{2.5, 2, 5}, {4, 4, 5}, {2.5, 6, 5}, {1, 4, 5}};  // v low, u high, v high, u low
  for (int i = 1; i <= 4; i++) {
    const ZorCrvLimits span = edges[i]->GetLimits();
    const double middle = (span.GetLow().GetValue() + span.GetHigh().GetValue()) / 2;
    ExpectNear(edges[i]->GetEdgeCurve()->EvalPoint(middle), middles[i - 1], 1e-9);
    EXPECT_NE(dynamic_cast<ZorLine*>(edges[i]->GetEdgeCurve()->GetReferenceCurve()), nullptr);
    // The journal must trace an edge back to one object, the plane it was made on.
    ZorQelJournal::Objects firsts;
    journal->FindFirsts(edges[i], firsts);
    ASSERT_EQ(firsts.Size(), 1);
    EXPECT_EQ(firsts[1], plane);
  }
  // (2, 3) lies within U 1 to 4 and V 2 to 6, while (5, 3) is beyond U = 4: -1 stands for inside,
  // 1 for outside.
  EXPECT_EQ(ZorFindPosition(faces[1], {2, 3}).Side, -1);
  EXPECT_EQ(ZorFindPosition(faces[1], {5, 3}).Side, 1);
}

TEST_F(Skins, PlaneWithoutLimitsIsInfinite) {
  ZorBody* body = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(ZorMathPlane({0, 0, 5}, {0, 0, 1})), nullptr));
  EXPECT_TRUE(body->IsInfinite());
  // Without a surface there is no operator at all, just null.
  EXPECT_EQ(ZorCreateTopSkin(Factory, nullptr, nullptr, nullptr), nullptr);
}

// Faces have no seam: closed surfaces come in pieces that share their edges. Areas are closed forms.
TEST_F(Skins, OnClosedSurfaces) {
  const gp_Ax3 frame(gp_Pnt(1, 2, 3), gp_Dir(0, 1, 1));
  const double r = 10;
  const struct {
    const char* Name;
    Handle(Geom_Surface) Surface;
    ZorMathInterval U, V;  // engine's parameters
    // FreeEdges counts the edges that bound a single face. A full cylinder in two halves has 6
    // edges: 2 shared ones along its length and 4 free half circles at its ends. Sphere and torus
    // have none.
    int Faces, Edges, Vertices, FreeEdges;
    double Area;
  } cases[] = {
      {"half cylinder", new Geom_CylindricalSurface(frame, r), {0, ZorPI}, {0, 20}, 1, 4, 4, 4, ZorPI* r * 20},
      {"cylinder", new Geom_CylindricalSurface(frame, r), {0, Zor2PI}, {0, 20}, 2, 6, 4, 4, 2 * ZorPI* r * 20},
      {"turned cylinder", new Geom_CylindricalSurface(frame, r), {1, 1 + Zor2PI}, {0, 20}, 2, 6, 4, 4, 2 * ZorPI* r * 20},
      {"sphere", new Geom_SphericalSurface(frame, r), {0, Zor2PI}, {-ZorPIBY2, ZorPIBY2}, 2, 2, 2, 0, 4 * ZorPI* r* r},
      {"eighth of a sphere", new Geom_SphericalSurface(frame, r), {0, ZorPIBY2}, {0, ZorPIBY2}, 1, 3, 3, 3, ZorPIBY2* r* r},
      {"torus", new Geom_ToroidalSurface(frame, 3 * r, r), {0, Zor2PI}, {0, Zor2PI}, 4, 8, 4, 0, 4 * ZorPI* ZorPI * 3 * r* r}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    ZorSurface* surface = MakeSurface(test.Surface);
    // The table is in the engine's parameters and the limits are in the surface's own, so a bound
    // is multiplied by the scale of its direction first.
    const ZorSurLimits limits({test.U.Low * surface->GetScaleU(), test.V.Low * surface->GetScaleV()},
                              {test.U.High * surface->GetScaleU(), test.V.High * surface->GetScaleV()});
    ZorBody* body = Run(ZorCreateTopSkin(Factory, nullptr, surface, &limits));
    EXPECT_EQ(body->GetNumberOfDomains(), 1);
    EXPECT_EQ(body->GetCells<ZorFace>().Size(), test.Faces);
    EXPECT_EQ(body->GetCells<ZorEdge>().Size(), test.Edges);
    EXPECT_EQ(body->GetCells<ZorVertex>().Size(), test.Vertices);
    int free = 0;
    // The comparison adds 1 for an edge with one neighbour in this body.
    for (const ZorEdge* edge : body->GetCells<ZorEdge>()) free += edge->GetBounded(body).Size() == 1;
    EXPECT_EQ(free, test.FreeEdges);
    const TopoDS_Shape shape = ZorGetShapeOfBody(body);
    EXPECT_TRUE(BRepCheck_Analyzer(shape).IsValid());
    GProp_GProps properties;
    BRepGProp::SurfaceProperties(shape, properties);
    EXPECT_NEAR(properties.Mass(), test.Area, 1e-6 * test.Area);
  }
}

}  // namespace
