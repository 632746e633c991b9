/*
 * Checks how cells travel between a skin and its flat shell, where that shell is placed, how a
 * skin is torn along an edge, and whether a surface folds over itself. Most of it rests on a half
 * cylinder of radius 100 and height 300, whose unrolled form is a rectangle of 100 * pi by 300, so
 * expected places follow from arithmetic. GivenUnfolding puts a ready flat shell in place of a
 * computed one, which leaves the placing and the journal of its base class to be tested alone.
 */
#include <cmath>

#include "build/ZorBodyOfCells.h"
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
  // Fills both face lists and the shell, which the transfer takes in the next line.
  ZorTopShellUnfoldUtilities::PrepareInputsForUnfoldTransfer(Factory, nullptr, Skin, flat, skinFaces, flatFaces, shell);
  ZorTopShellUnfoldCommon transfer(Factory, nullptr, Skin, shell, flat, skinFaces, flatFaces);

  const ZorMathLine axis(ZorMathPoint(0, 0, 0), ZorMathVector(0, 0, 1));
  // The helix turns by 2.5, less than pi, so it stays on the half cylinder. It rises by 400 * 2.5
  // / (2 * pi), about 159, over an arc of 250, which unrolls to a line of about 296.4.
  const double turn = 2.5, pitch = 400, rise = pitch * turn / (2 * M_PI), length = std::hypot(100 * turn, rise);
  ZorBody* const helix = MakeWire({Factory->CreateHelix(axis, {100, 0, 0}, 0, turn, pitch, 1, 0)});
  const auto journal = MakeJournal();
  ZorBody *straight = nullptr, *back = nullptr;
  transfer.RunTransfer(helix, straight, journal, 0);
  ASSERT_TRUE(straight);
  const ZorEdge* const line = CellOf<ZorEdge>(straight);
  EXPECT_NEAR(line->GetLength(), length, 1e-3);
  // The ends lie as far apart as the edge is long, so the edge is straight.
  EXPECT_NEAR(line->GetStartVertex()->GetMathPoint().DistanceTo(line->GetEndVertex()->GetMathPoint()), length, 1e-3);
  ZorQelJournal::Objects images;
  journal->FindLasts(CellOf<ZorEdge>(helix)->GetStartVertex(), images);
  EXPECT_TRUE(images.Locate(line->GetStartVertex()));
  // The last argument gives the direction: 0 from the skin to the flat shell, 1 back to the skin.
  transfer.RunTransfer(straight, back, nullptr, 1);
  ASSERT_TRUE(back);
  ExpectNear(CellOf<ZorEdge>(back)->GetEndVertex()->GetMathPoint(), {100 * std::cos(turn), 100 * std::sin(turn), rise}, 1e-3);

  ZorListPtrZorBody bodies(MakeVertex({0, 100, 50})), found;
  bodies.Append(MakeVertex({0, 0, 0}));
  EXPECT_EQ(transfer.RunTransfer(bodies, found, nullptr, 0), 1) << "the second one lies off the skin";
  ASSERT_EQ(found.Size(), 2);
  ExpectNear(CellOf<ZorVertex>(found[1])->GetMathPoint(), {50 * M_PI, 50, 0}, 1e-3);
  // The body that couldn't be carried leaves an empty entry, so the results keep the positions of
  // their inputs. The other one sits a quarter turn round, at 50 * pi.
  EXPECT_FALSE(found[2]);
}

namespace {

// An unfolding whose flat shell is given.
class GivenUnfolding : public ZorTopShellUnfoldCommon {
 public:
  GivenUnfolding(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorBody* iFlat)
      : ZorTopShellUnfoldCommon(iFactory, iTopData, iSkin, static_cast<ZorShell*>(iSkin->GetDomain(1))), _Flat(iFlat) {}
  // Takes the place of the computation: it supplies the faces and the result, reports which cells
  // belong together, and then lets the base class place the shell and pass the journal on.
  int RunOperator() override {
    _UnfoldedFaces = _WorkingBody->GetCells<ZorFace>();
    _FlatFaces = _Flat->GetCells<ZorFace>();
    SetResult(_Flat);
    // Cells belong together where the parameters of the skin are the places of the flat shell.
    for (ZorEdge* const edge : _WorkingBody->GetCells<ZorEdge>())
      for (ZorEdge* const image : _Flat->GetCells<ZorEdge>()) {
        const ZorPCurve* const border = edge->GetPCurve(_UnfoldedFaces[1]);
        const ZorCrvLimits limits = border->GetLimits();
        // The middle is the same whichever way an edge runs, and the four sides of a rectangle
        // have different ones. The border at turn 0 has its middle at (0, 150), as has the flat
        // edge from (0, 0, 0) to (0, 300, 0).
        const ZorSurParam middle =
            border->EvalSurParam(border->CreateParam((limits.GetLow().GetValue() + limits.GetHigh().GetValue()) / 2));
        const ZorMathPoint ends[] = {image->GetStartPoint()->GetMathPoint(), image->GetEndPoint()->GetMathPoint()};
        if ((ends[0] + (ends[1] - ends[0]) / 2).DistanceTo({middle.U, middle.V, 0}) < 1e-6)
          _JournalLocal->Report(ZorQelJournal::Modification, edge, image);
      }
    _JournalLocal->Report(ZorQelJournal::Modification, _UnfoldedFaces[1], _FlatFaces[1]);
    short onSurface = 1;
    _UnfoldedFaces[1]->GetSurface(&onSurface);
    if (onSurface * _Shell->GetOrientation(_UnfoldedFaces[1]) < 0)
      _FlatPlane = ZorMathPlane({0, 0, 0}, ZorMathVector(1, 0, 0), ZorMathVector(0, -1, 0));
    ZorListPtrZorCell images;
    // The reports above are what ties the initial edge to its flat image, so the lookup has to
    // follow them.
    if (_InitialEdge && GetCellImage(_InitialEdge, images, 0) == 0) _InitialEdgeImage = static_cast<ZorEdge*>(images[1]);
    MoveResultBody();
    InsertJournalInParent();
    return 0;
  }

 private:
  ZorBody* _Flat;
};

}  // namespace

// What was told to stay is where it was, and the flat shell goes on from there as the skin does.
TEST_F(ShellUnfold, PlacesTheFlatShell) {
  ZorFace* const face = CellOf<ZorFace>(Skin);
  ZorEdge* border = nullptr;  // the straight one at (100, 0, z)
  for (ZorEdge* const edge : Skin->GetCells<ZorEdge>())
    if (edge->GetBoundingBox().GetLow().X > 99) border = edge;
  ASSERT_TRUE(border);
  // Its axes are y and x. Coordinates (u, -v) in the flat plane become (-v, u) here, which is why
  // the expected box runs from -300 to 0 in x.
  const ZorMathPlane aside({0, 0, 500}, ZorMathVector(0, 1, 0), ZorMathVector(1, 0, 0));
  ZorBody* const line = CreateBodyMonoWireMonoEdge(border, Factory);
  const struct {
    const char* Name;
    std::function<void(GivenUnfolding&)> Set;
    // At (100, 0, z) the skin heads along y, so a sheet held at that border stands in the plane x
    // = 100 and stretches to y = 100 * pi. The edge, its other end and the wire have to agree on
    // this.
    ZorMathPoint Low, High;  // the box of the result
  } cases[] = {
      {"an edge",
       [&](GivenUnfolding& unfolding) { EXPECT_EQ(unfolding.SetInitialLocation(border->GetStartVertex(), border, face), 0); },
       {100, 0, 0},
       {100, 100 * M_PI, 300}},
      {"its other end",
       [&](GivenUnfolding& unfolding) { EXPECT_EQ(unfolding.SetInitialLocation(border->GetEndVertex(), border, face), 0); },
       {100, 0, 0},
       {100, 100 * M_PI, 300}},
      {"a wire",
       [&](GivenUnfolding& unfolding) { EXPECT_EQ(unfolding.SetInitialLocation(line), 0); },
       {100, 0, 0},
       {100, 100 * M_PI, 300}},
      {"a plane",
       [&](GivenUnfolding& unfolding) { EXPECT_EQ(unfolding.SetInitialLocation(aside, nullptr), 0); },
       {-300, 0, 500},
       {0, 100 * M_PI, 500}},
      {"a target", [&](GivenUnfolding& unfolding) { unfolding.SetTargetLocation(&aside); }, {-300, 0, 500}, {0, 100 * M_PI, 500}},
      {"an origin",
       [&](GivenUnfolding& unfolding) { unfolding.SetUnfoldLocation(nullptr, Factory->CreatePoint(ZorMathPoint(5, 6, 7))); },
       {5, 6, 7},
       {5 + 100 * M_PI, 306, 7}},
      {"nothing", [](GivenUnfolding&) {}, {0, 0, 0}, {100 * M_PI, 300, 0}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    // A new flat shell for each case, so none starts from one that an earlier case has moved.
    GivenUnfolding unfolding(Factory, &data, Skin, Unroll());
    test.Set(unfolding);
    unfolding.Run();
    const ZorBody* const result = unfolding.GetResult();
    ExpectNear(result->GetBoundingBox().GetLow(), test.Low, 1e-3);
    ExpectNear(result->GetBoundingBox().GetHigh(), test.High, 1e-3);
    ZorQelJournal::Objects images;
    journal->FindLasts(face, images);
    EXPECT_TRUE(images.Locate(CellOf<ZorFace>(result)));
    ZorListPtrZorCell origins;
    // With 1 the lookup goes from the flat cell back to the skin, the reverse of the journal
    // search above.
    EXPECT_EQ(unfolding.GetCellImage(CellOf<ZorFace>(result), origins, 1), 0);
    EXPECT_TRUE(origins.Locate(face));
  }
  GivenUnfolding refused(Factory, nullptr, Skin, Unroll());
  int diagnosis = 0;
  ZorListPtrZorEdge outer, missing;
  EXPECT_NE(refused.SetEdgesToTear(border, diagnosis, outer, missing), 0);
  EXPECT_NE(refused.SetInitialLocation(MakePolyline({{100, 0, 0}, {90, 0, 0}})), 0) << "it leaves the skin";
  EXPECT_TRUE(outer.Locate(border)) << "there is nothing to tear at a border";
}

// A tube torn along one of its seams can be laid flat; a box whose edge is torn still hangs together there.
TEST_F(ShellUnfold, TearsAlongEdges) {
  const struct {
    TopoDS_Shape Shape;
    bool IsTube;
    // After tearing. The tube starts as two half walls with 6 edges and 4 vertices; the torn seam
    // and its two ends are doubled, giving 7 and 6. The box goes from 12 edges to 13 and keeps its
    // 8 vertices.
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
    // These are the x places of a cubic's four poles. Evenly spaced they give x = 90 * u. The
    // other set has a slope proportional to 9 * u * u - 9 * u + 2, which is negative between u =
    // 1/3 and 2/3, so the surface runs backwards there.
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
      // The fold lies within 0.3 to 0.7 and extends over the whole range of v, so v isn't checked.
      EXPECT_NEAR(u, 0.5, 0.2);
    }
  }
}
