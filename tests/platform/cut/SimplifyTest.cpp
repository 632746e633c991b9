/*
 * Turns Open CASCADE shapes into engine bodies, runs an operator on them and judges the result by
 * its number of cells, its length, area or volume, and often its journal. Most of it is about
 * joining faces and edges that continue each other, by the operator itself, by ParallSimplif or at
 * the end of an assembly; the rest closes skins from which faces were removed. GetCells takes the
 * dimension, 2 for faces and 1 for edges. The measures matter beside the counts, because a result
 * with the right number of faces could still have lost a part.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepLib.hxx>
#include <BRep_Builder.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <map>

#include "build/ZorRemoveFacesInShell.h"
#include "build/ZorTopSkin.h"
#include "cut/ZorCloseOperator.h"
#include "cut/ZorHybAssemble.h"
#include "cut/ZorTopSimplify.h"
#include "support/JournalCheck.h"
#include "support/MachinedParts.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorTopBuilder.h"

namespace {

class Simplify : public Operators {
 protected:
  ZorBody* MakeRectangle(double iLowX, double iLowY, double iHighX, double iHighY) const {
    const ZorSurLimits limits({iLowX, iLowY}, {iHighX, iHighY});
    return Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(ZorMathPlane()), &limits));
  }
};

struct Patch {
  double From, To, Low, High;  // degrees, mm
};

// Faces on one cylinder, each with a surface that begins elsewhere, every other one upside down.
TopoDS_Shape MakePatches(const std::vector<Patch>& iPatches, int iSeed) {
  const double degree = ZorPI / 180;
  BRepBuilderAPI_Sewing sewing(1e-5);
  // The turn goes up with each patch and decides both its direction and where its surface begins,
  // so another seed gives the same patches in another mixture.
  int turn = iSeed;
  for (const auto& [from, to, low, high] : iPatches) {
    const bool isDown = turn % 2 == 1;
    // The surface begins 30 degrees times turn % 5 before the patch, counted in its own direction.
    // On a downward axis angles run backwards, so it is counted from the far end: for 20 to 90 at
    // turn 3 the start is 180, and the parameters 90 to 160 lead from 90 back to 20.
    const double start = isDown ? to + 30 * (turn % 5) : from - 30 * (turn % 5);
    const gp_Dir across(std::cos(start * degree), std::sin(start * degree), 0);
    // The turn moves on here, after its last use for this patch; any earlier and the start and the
    // parameters would no longer match.
    const double first = 30 * (turn++ % 5) * degree, last = first + (to - from) * degree;
    const Handle(Geom_Surface) round =
        new Geom_CylindricalSurface(gp_Ax3(gp_Pnt(1, 2, 3), gp_Dir(0, 0, isDown ? -1 : 1), across), 3);
    // Heights change their sign with the axis, and so low and high change places.
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(round, first, last, isDown ? -high : low, isDown ? -low : high, 1e-7);
    // The cylinder's normal points outward for either axis, so this flag is what makes every other
    // face look inward.
    sewing.Add(face.Oriented(isDown ? TopAbs_REVERSED : TopAbs_FORWARD));
  }
  sewing.Perform();
  return sewing.SewedShape();
}

}  // namespace

// The engine's search for the outline had no end where surfaces began within what they make up, or didn't begin alike.
TEST_F(Simplify, JoinsRoundFacesThatBeginAnywhere) {
  const struct {
    std::vector<Patch> Patches;
    int Faces;
  } cases[] = {{{{0, 20, 0, 8}, {20, 90, 0, 8}, {90, 180, 0, 8}, {20, 90, -5, 0}}, 1},
               {{{0, 180, 0, 8}, {20, 90, -5, 0}}, 1},
               {{{0, 120, 0, 8}, {120, 240, 0, 8}, {240, 360, 0, 8}, {120, 240, -5, 0}}, 2},   // all round: halves
               {{{0, 180, 0, 8}, {180, 360, 0, 8}, {90, 270, -4, 0}, {270, 450, -4, 0}}, 4}};  // no common border
  // Six seeds let the first patch begin in each of the five places and in both directions.
  for (const auto& test : cases)
    for (int seed = 0; seed < 6; seed++) {
      SCOPED_TRACE(testing::Message() << &test - cases << " seed " << seed);
      double area = 0;
      // Angle times radius times height: the first case has 180 degrees by 8 and 70 degrees by 5
      // at radius 3, about 75.4 + 18.3.
      for (const Patch& patch : test.Patches) area += (patch.To - patch.From) * ZorPI / 180 * 3 * (patch.High - patch.Low);
      ZorBody* const skin = ZorCreateBodyFromShape(Factory, MakePatches(test.Patches, seed));
      const auto journal = MakeJournal();
      ZorTopData data(nullptr, journal);
      const ZorBody* const simple = Run(ZorCreateTopSimplify(Factory, &data, skin));
      EXPECT_EQ(simple->GetCells(2).Size(), test.Faces);
      EXPECT_NEAR(ZorDynMassProperties3D(simple).GetArea(), area, 1e-6);
      ExpectCompleteJournal(journal, {skin}, simple);
    }
}

// The first two patches meet at a corner whose places on them are 0.03 mm apart, and one has an edge of that length. There the
// engine's search had no end.
TEST_F(Simplify, LeavesRoundFacesApartWhoseOutlineGapes) {
  struct Corner {
    int Vertex;
    gp_Pnt2d Place;
  };
  // Places are an angle and a height on a cylinder of radius 3, so 0.01 between two of them is
  // 0.03 mm. Vertex 5 is at angle 0 here but at 0.01 in the second patch, and the edge between
  // vertices 0 and 1 is the short one.
  const Corner low[] = {{0, {0, 0}}, {1, {0.01, 0}}, {2, {1, 0}}, {3, {2, 0}}, {4, {3, 0}}},
               high[] = {{5, {0, 4}}, {6, {1, 4}}, {7, {2, 4}}, {8, {3, 4}}};
  const std::vector<Corner> patches[] = {{low[0], low[1], low[2], high[1], high[0]},
                                         {{5, {0.01, 4}}, high[1], {9, {1, 8}}, {10, {0.01, 8}}},
                                         {low[2], low[3], high[2], high[1]},
                                         {low[3], low[4], high[3], high[2]}};
  const Handle(Geom_Surface) round = new Geom_CylindricalSurface(gp_Ax3(), 3);
  const BRep_Builder make;
  std::map<int, TopoDS_Vertex> vertices;
  std::map<std::pair<int, int>, TopoDS_Shape> edges;
  TopoDS_Shell shell;
  make.MakeShell(shell);
  for (const std::vector<Corner>& patch : patches) {
    TopoDS_Wire wire;
    make.MakeWire(wire);
    for (std::size_t k = 0; k < patch.size(); k++) {
      const Corner &from = patch[k], &to = patch[(k + 1) % patch.size()];
      // A vertex is made where it is met first; patches that come later reuse it, even if they
      // place it elsewhere. The tolerance of 0.04 covers the 0.03 between both places.
      for (const Corner& corner : {from, to})
        if (vertices[corner.Vertex].IsNull())
          make.MakeVertex(vertices[corner.Vertex], round->Value(corner.Place.X(), corner.Place.Y()), 0.04);
      // Neighbours run along their common edge in opposite directions, so it is looked up with its
      // ends swapped. The second patch thus gets the edge from 6 to 5 of the first, which ends at
      // angle 0, while its own next edge comes in at 0.01: that is the gap.
      if (const auto other = edges.find({to.Vertex, from.Vertex}); other != edges.end()) {
        make.Add(wire, other->second.Reversed());
        continue;
      }
      const Handle(Geom2d_Curve) line = new Geom2d_Line(from.Place, gp_Vec2d(from.Place, to.Place));
      // A Geom2d_Line has a direction of length one, so its parameter is the distance from the
      // start.
      const TopoDS_Edge whole = BRepBuilderAPI_MakeEdge(line, round, 0, from.Place.Distance(to.Place));
      BRepLib::BuildCurve3d(whole);
      // The copy keeps the curves and drops the vertices that came with them, to make room for the
      // shared ones.
      TopoDS_Shape& edge = edges[{from.Vertex, to.Vertex}] = whole.EmptyCopied();
      make.Add(edge, vertices[from.Vertex].Oriented(TopAbs_FORWARD));
      make.Add(edge, vertices[to.Vertex].Oriented(TopAbs_REVERSED));
      make.Add(wire, edge);
    }
    wire.Closed(true);
    TopoDS_Face face;
    make.MakeFace(face, round, 1e-7);
    make.Add(face, wire);
    make.Add(shell, face);
  }
  const ZorBody* const simple = Run(ZorCreateTopSimplify(Factory, nullptr, ZorCreateBodyFromShape(Factory, shell)));
  EXPECT_EQ(simple->GetCells(2).Size(), 3);  // the last two are one
}

// Two boxes side by side, joined: 14 faces, of which four pairs lie on one plane. A cylinder has nothing to join.
TEST_F(Simplify, JoinsWhatGoesOn) {
  // A round wall consists of two halves. A cylinder therefore has four faces and six edges: two
  // half circles at either end and two lines between them.
  const struct {
    TopoDS_Shape Shape;
    int Faces, Edges;
    double Volume;
  } cases[] = {{Fuse(MakeBox({0, 0, 0}, {10, 10, 10}), MakeBox({10, 0, 0}, {25, 10, 10})), 6, 12, 2500},
               {Fuse(MakeCylinder({0, 0, 0}, 5, 10), MakeCylinder({0, 0, 10}, 5, 4)), 4, 6, ZorPI * 25 * 14},
               {MakeCylinder({0, 0, 0}, 5, 10), 4, 6, ZorPI * 250}};
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, test.Shape);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    const ZorBody* const simple = Run(ZorCreateTopSimplify(Factory, &data, solid));
    EXPECT_EQ(simple->GetCells(2).Size(), test.Faces);
    EXPECT_EQ(simple->GetCells(1).Size(), test.Edges);
    EXPECT_NEAR(ZorDynMassProperties3D(simple).GetVolume(), test.Volume, 1e-4);
    ExpectCompleteJournal(journal, {solid}, simple);
    // With nothing to join the operator gives back the very body it got, not a copy.
    if (&test == &cases[2]) {
      EXPECT_EQ(simple, solid);
    }
  }
}

TEST_F(Simplify, JoinsEdgesOfWires) {
  // The first two pieces lie on one line and become one of 10; the corner at (10, 0, 0) stays.
  ZorBody* const wire = MakePolyline({{0, 0, 0}, {4, 0, 0}, {10, 0, 0}, {10, 5, 0}});
  ZorRawCollint modes;
  const ZorBody* const simple = ParallSimplif(Factory, nullptr, modes, wire);
  EXPECT_EQ(simple->GetCells(1).Size(), 2);
  EXPECT_NEAR(ZorDynMassProperties3D(simple).GetLength(), 15, 1e-9);
}

// Only the seam on top is free to go.
TEST_F(Simplify, LeavesOtherCellsAlone) {
  ZorBody* const solid =
      ZorCreateBodyFromShape(Factory, Fuse(MakeBox({0, 0, 0}, {10, 10, 10}), MakeBox({10, 0, 0}, {25, 10, 10})));
  ZorListPtrZorCell top;
  for (ZorFace* face : solid->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetLow().Z > 9) top.Append(face);
  ASSERT_EQ(top.Size(), 2);
  ZorTopSimplify* const simplification = ZorCreateTopSimplify(Factory, nullptr, solid);
  // The choice must be made before the run. It keeps the other three pairs apart, although they
  // lie on common planes as well: ten faces become nine, not six.
  simplification->SetCells(top);
  const ZorBody* const simple = Run(simplification);
  EXPECT_EQ(simple->GetCells(2).Size(), 9);
  // Locate gives 0 for what isn't in the list. Each face that wasn't chosen must be in the result
  // as the same object, and neither of the chosen ones may be.
  for (ZorCell* const face : solid->GetCells(2)) EXPECT_EQ(simple->Contains(face), top.Locate(face) == 0);
}

// Parts without one face are closed again by a plane; without a round one they can't be.
TEST_F(Simplify, SkinsAreClosed) {
  for (const TopoDS_Shape& shape : {MakeDrilledPlate(80, 20, 5, 4, 3), MakeBox({0, 0, 0}, {1, 2, 3})}) {
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, shape);
    const double volume = ZorDynMassProperties3D(solid).GetVolume();
    for (ZorFace* face : solid->GetCells<ZorFace>()) {
      ZorBody* const skin = Run(ZorCreateRemoveFacesInShell(Factory, nullptr, solid, face));
      // Without a round face the opening isn't flat, and closing has to fail with this very error.
      if (face->GetSurface()->GetTypeCode() != ZorType::Plane) {
        EXPECT_EQ(ErrorOf([&] { Run(ZorCreateCloseOperator(Factory, nullptr, skin)); }), "TopOpInNotPlanar_ERR_5001");
        continue;
      }
      for (const bool isTurned : {false, true}) {
        // The skin is turned in place, so the second pass sees it inside out. The closed solid has
        // to have the same volume either way.
        if (isTurned) skin->GetDomain(1)->Invert();
        const auto journal = MakeJournal();
        ZorTopData data(nullptr, journal);
        const ZorBody* const closed = Run(ZorCreateCloseOperator(Factory, &data, skin));
        EXPECT_EQ(closed->GetDimension(), 3);
        EXPECT_NEAR(ZorDynMassProperties3D(closed).GetVolume(), volume, 1e-4 * volume);
        EXPECT_TRUE(IsValid(ZorGetShapeOfBody(closed)));
        ExpectCompleteJournal(journal, {skin}, closed);
      }
    }
  }
}

// A strip of 10 mm beside two of 4 and 6: its long side becomes two edges, which come from several bodies.
TEST_F(Simplify, AssembliesTellWhatTheyJoined) {
  ZorListPtrZorBody strips = MakeRectangle(0, 0, 10, 2);
  strips.Append(MakeRectangle(0, 2, 4, 5));
  strips.Append(MakeRectangle(4, 2, 10, 5));
  ZorEdge* side = nullptr;
  // The lists count from 1, so this is the long strip. Its ends start at y = 0 and its lower side
  // lies there, which leaves the upper side as the only edge above 1.9.
  for (ZorEdge* edge : strips[1]->GetCells<ZorEdge>())
    if (edge->GetBoundingBox().GetLow().Y > 1.9) side = edge;
  for (const int simplifies : {0, 1}) {
    // The operator is kept here because it is asked about its edges after the run, not just for
    // its result.
    const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateNewTopAssemble(Factory, nullptr, strips));
    assembly->SetSimplifyMode(simplifies);
    assembly->Run();
    EXPECT_EQ(assembly->GetResult()->GetCells(2).Size(), simplifies ? 1 : 3);
    // Once the strips are a single face, the borders between them are gone.
    if (simplifies) continue;
    const ZorBody* const merged = assembly->GetAllMergedEdges();
    ASSERT_TRUE(merged);
    // The common borders are the whole side at y = 2 and the one between the short strips at x =
    // 4, from y = 2 to 5.
    EXPECT_NEAR(ZorDynMassProperties3D(merged).GetLength(), 10 + 3, 1e-6);
    ZorListPtrZorEdge images;
    GetImageEdgesFromInitialEdge(assembly.get(), side, strips[1], nullptr, images);
    ASSERT_EQ(images.Size(), 2);
    // The images follow the direction of the side. If it ends at x = 10, the first one is the
    // piece from 0 to 4, otherwise the one from 10 back to 4.
    const bool runsUp = side->GetEndVertex()->GetMathPoint().X > 5;
    EXPECT_NEAR(images[1]->GetLength(), runsUp ? 4 : 6, 1e-6);
  }
}

// A box with a blind hole from below, cut above the hole's end and below it: the wall of the hole alone is a shell of its own.
TEST_F(Simplify, ShellsWithinEachOtherBoundOneSolid) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, Cut(MakeBox({0, 0, 0}, {10, 10, 10}), MakeCylinder({5, 5, -1}, 2, 7)));
  // Only the face at z = 0 ends below 1, as the wall of the hole goes up to 6. Without it the
  // outside of the box and the hole have no edge in common, hence the two domains.
  ZorListPtrZorCell bottom;
  for (ZorFace* face : solid->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetHigh().Z < 1) bottom.Append(face);
  ZorBody* const skin = Run(ZorCreateRemoveFacesInShell(Factory, nullptr, solid, bottom));
  EXPECT_EQ(skin->GetNumberOfDomains(), 2);
  const ZorBody* const closed = Run(ZorCreateCloseOperator(Factory, nullptr, skin));
  EXPECT_EQ(closed->GetNumberOfDomains(), 1);
  // The hole takes away a cylinder of radius 2 and height 6. A closure that covered its mouth
  // would give another volume.
  EXPECT_NEAR(ZorDynMassProperties3D(closed).GetVolume(), 1000 - ZorPI * 4 * 6, 1e-4);
}
