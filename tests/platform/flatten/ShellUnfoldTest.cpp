#include <cmath>

#include "build/ZorTopSkin.h"
#include "flatten/ZorTopShellUnfoldCommon.h"
#include "flatten/ZorTwistAnalysis.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Skins.h"
#include "support/Solids.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorUnMerge.h"

class ShellUnfold : public Operators {
 protected:
  ZorBody* const Skin = ZorCreateBodyFromShape(Factory, MakeHalfCylinder(100, 300));
  // The skin unrolled into the plane z = 0: the parameters of a cylinder are lengths.
  ZorBody* Unroll() {
    const ZorSurLimits& limits = *CellOf<ZorFace>(Skin)->GetLimits();
    return Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({0, 0, 0})), &limits));
  }
};

// A wire on the skin becomes the same way on the flat shell, and comes back.
TEST_F(ShellUnfold, CarriesWiresThereAndBack) {
  ZorBody* const flat = Unroll();
  ZorListPtrZorFace skinFaces, flatFaces;
  ZorShell* shell = nullptr;
  ZorTopShellUnfoldUtilities::PrepareInputsForUnfoldTransfer(Factory, nullptr, Skin, flat, skinFaces, flatFaces, shell);
  ZorTopShellUnfoldCommon transfer(Factory, nullptr, Skin, shell, flat, skinFaces, flatFaces);

  const ZorMathLine axis(ZorMathPoint(0, 0, 0), ZorMathVector(0, 0, 1));
  const double turn = 2.5, pitch = 400, rise = pitch * turn / (2 * M_PI), length = std::hypot(100 * turn, rise);
  ZorBody* const helix = MakeWire({Factory->CreateHelix(axis, {100, 0, 0}, 0, turn, pitch, 1, 0)});
  const auto journal = MakeJournal();
  ZorBody *straight = nullptr, *back = nullptr;
  transfer.RunTransfer(helix, straight, journal, 0);
  ASSERT_TRUE(straight);
  const ZorEdge* const line = CellOf<ZorEdge>(straight);
  EXPECT_NEAR(line->GetLength(), length, 1e-3);
  EXPECT_NEAR(line->GetStartVertex()->GetMathPoint().DistanceTo(line->GetEndVertex()->GetMathPoint()), length, 1e-3);
  ZorQelJournal::Objects images;
  journal->FindLasts(CellOf<ZorEdge>(helix)->GetStartVertex(), images);
  EXPECT_TRUE(images.Locate(line->GetStartVertex()));
  transfer.RunTransfer(straight, back, nullptr, 1);
  ASSERT_TRUE(back);
  ExpectNear(CellOf<ZorEdge>(back)->GetEndVertex()->GetMathPoint(), {100 * std::cos(turn), 100 * std::sin(turn), rise}, 1e-3);

  ZorListPtrZorBody bodies(MakeVertex({0, 100, 50})), found;
  bodies.Append(MakeVertex({0, 0, 0}));
  EXPECT_EQ(transfer.RunTransfer(bodies, found, nullptr, 0), 1) << "the second one lies off the skin";
  ASSERT_EQ(found.Size(), 2);
  ExpectNear(CellOf<ZorVertex>(found[1])->GetMathPoint(), {50 * M_PI, 50, 0}, 1e-3);
  EXPECT_FALSE(found[2]);
}

// A tube torn along one of its seams can be laid flat; a box whose edge is torn still hangs together there.
TEST_F(ShellUnfold, TearsAlongEdges) {
  const struct {
    TopoDS_Shape Shape;
    bool IsTube;
    int Edges, Vertices;
  } cases[] = {{MakeCylinder(gp_Pnt(), 50, 80), true, 7, 6}, {MakeBox(gp_Pnt(), gp_Pnt(10, 20, 30)), false, 13, 8}};
  for (const auto& test : cases) {
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, test.Shape);
    ZorListPtrZorCell walls;
    for (ZorFace* const face : solid->GetCells<ZorFace>())
      if (!test.IsTube || face->GetSurface()->GetTypeCode() != ZorType::Plane) walls.Append(face);
    ZorBody* const skin = ZorTopBuilder(Factory).CreateBody(walls);
    ZorEdge* seam = nullptr;
    for (ZorEdge* const edge : skin->GetCells<ZorEdge>())
      if (edge->GetBounded(skin).Size() == 2) seam = edge;
    ASSERT_TRUE(seam);
    const ZorVertex* const ends[] = {seam->GetStartVertex(), seam->GetEndVertex()};
    ZorListPtrZorDomain domains;
    ZorListPtrZorCell faces, edges, vertices;
    ASSERT_EQ(UnMergeEdge(nullptr, skin, seam, domains, &faces, &edges), 0);
    ASSERT_EQ(edges.Size(), 2);
    EXPECT_EQ(domains.Size(), 1);
    for (int i = 1; i <= 2; i++) EXPECT_NE(static_cast<ZorEdge*>(edges[i])->GetSide(static_cast<ZorFace*>(faces[i])), 0);
    for (const ZorVertex* const end : ends)
      EXPECT_EQ(UnMergeVertex2(nullptr, skin, const_cast<ZorVertex*>(end), &vertices), test.IsTube ? 0 : 1);
    EXPECT_EQ(skin->GetCells(1).Size(), test.Edges);
    EXPECT_EQ(skin->GetCells(0).Size(), test.Vertices);
    EXPECT_NE(UnMergeEdge(nullptr, skin, seam, domains), 0) << "it is a border now";
    if (test.IsTube) {
      EXPECT_EQ(SkinArrays(skin).MakeOperator()->Run(), 0);
    }
  }
}

// A surface whose lines turn back over themselves has two sides.
TEST_F(ShellUnfold, FindsTwists) {
  for (const bool isTwisted : {false, true}) {
    ZorMathGridOfPoints points(4, 2);
    const double places[] = {0, isTwisted ? 120.0 : 30.0, isTwisted ? -30.0 : 60.0, 90};
    for (int i = 0; i < 4; i++)
      for (int j = 0; j < 2; j++) points.SetPoint(i, j, {places[i], 50.0 * j, 0});
    ZorSurface* const surface = Factory->CreateNurbsSurface(ZorKnotVector(3, 0, 1), ZorKnotVector(1, 0, 1), points);
    ZorTwistAnalysis analysis(surface, surface->GetLimits());
    EXPECT_EQ(analysis.Run(), 0);
    EXPECT_EQ(analysis.IsTwisted(), isTwisted);
    double u = -1, v = -1;
    analysis.GetTwistUV(u, v);
    if (isTwisted) {
      EXPECT_NEAR(u, 0.5, 0.2);
    }
  }
}
