/*
 * Sews skins into solids and open shells and compares the volume or area that is left with figures
 * known beforehand. The fixture provides a block of 10 mm, the rounding of one of its edges as a
 * skin, and a journal that the operators write to. Some tests name the shell, the faces to replace
 * and a sign through Replace, others leave the search to ZorCreateSewSkin. Input that can't be
 * sewn must end in a particular error, raised when the operator runs.
 */
#include "cut/ZorDynTrimSew.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRep_Builder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>

#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopBuilder.h"

namespace {

double VolumeOfBody(const ZorBody* iBody) { return VolumeOf(ZorGetShapeOfBody(iBody)); }

// The rounding of one upper edge of a block of 10 mm.
constexpr double radius = 2, roundedVolume = 1000 - (1 - M_PI / 4) * radius * radius * 10;
// Rounds a whole block and returns just the cylindrical face, or a null shape if the edge isn't
// found. The rounding takes (1 - pi / 4) * 2 * 2 * 10, about 8.58, from the block's 1000, which
// leaves about 991.42.
TopoDS_Shape MakeRounding() {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {10, 10, 10});
  for (TopExp_Explorer edge(block, TopAbs_EDGE); edge.More(); edge.Next()) {
    const TopoDS_Edge& candidate = TopoDS::Edge(edge.Current());
    double from = 0, to = 0;
    const gp_Pnt middle = BRep_Tool::Curve(candidate, from, to)->Value((from + to) / 2);
    // The edge is known by its middle: it runs along y at x = 10 and z = 10.
    if (middle.Distance({10, 5, 10}) > 1e-9) continue;
    BRepFilletAPI_MakeFillet fillet(block);
    fillet.Add(radius, candidate);
    // Asking for the shape carries out the rounding. The other faces of the block are planes, so
    // the cylinder is the new one.
    for (TopExp_Explorer face(fillet.Shape(), TopAbs_FACE); face.More(); face.Next())
      if (BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Cylinder) return face.Current();
  }
  return {};
}

class TrimSew : public Operators {
 protected:
  ZorBody* const Block = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorBody* const Skin = ZorCreateBodyFromShape(Factory, MakeRounding());
  ZorHandle<ZorQelJournalList> Journal = MakeJournal();
  // Has to stand after Journal, since members are set up in the order of their declaration and
  // this one takes the journal.
  ZorTopData Data{nullptr, Journal};

  static ZorShell* ShellOf(const ZorBody* iBody) {
    // The dimension picks the entry: index 1 for a skin, 2 for a solid. The tests can thus ask
    // both for their shell in the same way.
    return static_cast<ZorShell*>(iBody->GetDomains(2, 3)[iBody->GetDimension() - 1]);
  }
};

}  // namespace

TEST_F(TrimSew, ReplacesAnEdgeAndLeavesTheRest) {
  ZorDynTrimSew* const sewing = ZorCreateDynTrimSew(Factory, &Data, Block);
  sewing->Replace(Block->GetCells<ZorFace>(), Block, ShellOf(Block), Skin, ShellOf(Skin), 1);
  ZorBody* const result = Run(sewing);
  EXPECT_NEAR(VolumeOfBody(result), roundedVolume, 1e-6);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
  ExpectCompleteJournal(Journal, {Block}, result, Skin);
  int kept = 0;
  for (ZorFace* face : Block->GetCells<ZorFace>()) kept += result->Contains(face);
  // The rounding trims the top, the side at x = 10 and the two ends at y = 0 and y = 10. The
  // bottom and the side at x = 0 stay the same objects.
  EXPECT_EQ(kept, 2);
}

// The skin looks the wrong way, and stands in the body that it is sewn into.
TEST_F(TrimSew, TurnsASkinOfTheSameBody) {
  ZorShell* const shell = ShellOf(Skin);
  shell->Invert();
  Block->AddDomain(shell);
  ZorDynTrimSew* const sewing = ZorCreateDynTrimSew(Factory, &Data, Block);
  // The sign of -1 makes up for the inverted shell. Block is both the body to cut and the body of
  // the skin, so the two shells have to be told apart by the arguments.
  sewing->Replace({}, Block, ShellOf(Block), Block, shell, -1);
  ZorBody* const result = Run(sewing);
  // The skin must not remain as a second domain beside the solid.
  EXPECT_EQ(result->GetNumberOfDomains(), 1);
  EXPECT_NEAR(VolumeOfBody(result), roundedVolume, 1e-6);
}

// Two blocks touch where one is rounded: the other one isn't meant.
TEST_F(TrimSew, CutsTheGivenShellAlone) {
  ZorBody* const pair = ZorCreateBodyFromShape(Factory, MakeBox({10, 0, 0}, {20, 10, 10}));
  // Listed before the rounded block joins the pair, so these are the neighbour's faces alone.
  const ZorListPtr<ZorFace> others = pair->GetCells<ZorFace>();
  pair->AddDomain(Block->GetDomain(1));
  ZorDynTrimSew* const sewing = ZorCreateDynTrimSew(Factory, &Data, pair);
  // Both blocks reach the plane x = 10, where the skin has a border. The shell passed here decides
  // which of them is cut.
  sewing->Replace({}, pair, ShellOf(Block), Skin, ShellOf(Skin), 1);
  ZorBody* const result = Run(sewing);
  EXPECT_EQ(result->GetNumberOfDomains(), 2);
  EXPECT_NEAR(VolumeOfBody(result), 1000 + roundedVolume, 1e-6);
  for (const ZorFace* face : others) EXPECT_TRUE(result->Contains(face));
}

TEST_F(TrimSew, AMissingFaceIsAnInputError) {
  ZorListPtr<ZorFace> faces;
  faces.Append(static_cast<ZorFace*>(nullptr));
  const std::unique_ptr<ZorDynTrimSew> sewing(ZorCreateDynTrimSew(Factory, &Data, Block));
  sewing->Replace(faces, Block, ShellOf(Block), Skin, ShellOf(Skin), 1);
  // Replace accepts the null entry without complaint; the error comes from Run.
  EXPECT_EQ(ErrorOf([&] { sewing->Run(); }), "TopOpInNull");
}

TEST_F(TrimSew, SewsASkinIntoASolid) {
  // The second pass sews the same skin turned round, with 0 in place of 1, and must arrive at the
  // same volume. It uses Block and Skin again, so the first pass must leave them fit for that.
  for (const int orientation : {1, 0}) {
    ZorSewSkin* const sewing = ZorCreateSewSkin(Factory, &Data, Block, Skin);
    sewing->SetOrientation(orientation);
    EXPECT_NEAR(VolumeOfBody(Run(sewing)), roundedVolume, 1e-6);
    ShellOf(Skin)->Invert();
  }
}

TEST_F(TrimSew, NoShellOfASkinIsLeftOut) {
  // With two shells the skin is refused as a whole, rather than sewn with one of them.
  Skin->AddDomain(ShellOf(ZorCreateBodyFromShape(Factory, MakeRounding())));
  EXPECT_EQ(ErrorOf([&] { Run(ZorCreateSewSkin(Factory, &Data, Block, Skin)); }), "TopOpInInvalidBodySize");
}

// Imported skins end a little before or behind what they were cut from.
TEST_F(TrimSew, ToleratesABorderThatMissesTheSolid) {
  // At -0.003 the block reaches beyond the skin's end, at 0.003 it stops short of it. The block's
  // volume changes by 100 * 0.003 = 0.3, and the check allows 0.6.
  for (const double gap : {-0.003, 0.003}) {
    ZorBody* const block = ZorCreateBodyFromShape(Factory, MakeBox({0, gap, 0}, {10, 10, 10}));
    ZorBody* const result = Run(ZorCreateSewSkin(Factory, &Data, block, Skin));
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
    EXPECT_NEAR(VolumeOfBody(result), roundedVolume, 200 * std::abs(gap));  // a slab of that thickness on two sides
  }
}

// The skin lies on a face and looks as if what is behind it were to go: nothing would be left.
TEST_F(TrimSew, ASolidWithoutMatterIsNoResult) {
  for (ZorFace* face : Block->GetCells<ZorFace>()) {
    // The lid is the block's own face with the opposite orientation. It is tried for the faces of
    // the block in turn, so no direction is favoured.
    const short turned = -ShellOf(Block)->GetOrientation(face);
    ZorBody* const lid = ZorTopBuilder(Factory).CreateBody(ZorListPtrZorCell(face), &turned);
    EXPECT_EQ(ErrorOf([&] { Run(ZorCreateSewSkin(Factory, &Data, Block, lid)); }), "TopOpInNotLyingOn");
  }
}

TEST_F(TrimSew, RefusalPointsAtTheSkin) {
  ZorBody* const low =
      ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 10, 9}));  // the skin's upper border hangs in the air
  ZorSewSkin* const sewing = ZorCreateSewSkin(Factory, &Data, low, Skin);
  try {
    Run(sewing);
    // Reached only if the operator wrongly succeeds.
    FAIL() << "sewn";
  } catch (ZorXHContext& caught) {
    const auto* const error = dynamic_cast<ZorTopOpInError*>(caught.Get());
    ASSERT_TRUE(error);
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    error->GetDiagnosisList(diagnoses, 1);
    ASSERT_EQ(diagnoses.Size(), 1);
    ZorListPtrZorBody blamed, none;
    diagnoses[1]->GetLocation(blamed, none, 1);
    ASSERT_GT(blamed.Size(), 0);
    // Lists count from 1, so this is the last body blamed. It has to hold the skin's face, for the
    // message to point at what didn't fit.
    EXPECT_TRUE(blamed[blamed.Size()]->Contains(CellOf<ZorFace>(Skin)));
  }
}

TEST_F(TrimSew, ReplacesWholeFacesWhateverTheSign) {
  ZorBody* const lower = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 10, 4}));
  ZorListPtrZorFace bottom;  // the same in both blocks
  // A point inside the face tells where it lies: that of the bottom has z = 0.
  for (ZorFace* face : Block->GetCells<ZorFace>())
    if (face->GetSurface()->EvalPoint(face->GetInsideParam()).Z < 0.1) bottom.Append(face);
  for (ZorFace* face : lower->GetCells<ZorFace>())
    for (const short sign : {1, -1}) {
      if (face->GetSurface()->EvalPoint(face->GetInsideParam()).Z > 0.1) continue;
      const short orientation = ShellOf(lower)->GetOrientation(face);
      // The skin keeps its orientation for both signs. As the face it replaces is named and
      // covered entirely, the sign must not matter, and the volume stays 1000.
      ZorBody* const skin = ZorTopBuilder(Factory).CreateBody(ZorListPtrZorCell(face), &orientation);
      ZorDynTrimSew* const sewing = ZorCreateDynTrimSew(Factory, nullptr, Block);
      sewing->Replace(bottom, Block, ShellOf(Block), skin, ShellOf(skin), sign);
      EXPECT_NEAR(VolumeOfBody(Run(sewing)), 1000, 1e-6);
    }
}

// The upper and one side face of a block, open elsewhere. A larger lid ends at the edge between them, given as a chain, and at
// the skin's own border.
TEST_F(TrimSew, EndsATooLargeSkinAtChainsAndFreeEdges) {
  for (const short sign : {1, -1}) {
    ZorShell* const shell = ShellOf(Block);
    ZorFace *top = nullptr, *side = nullptr;
    ZorListPtrZorCell faces;
    std::vector<short> orientations;
    for (ZorFace* face : Block->GetCells<ZorFace>()) {
      const ZorMathPoint inside = face->GetSurface()->EvalPoint(face->GetInsideParam());
      if (inside.Z > 9.9) top = face;
      if (inside.X > 9.9) side = face;
      // Tested after the assignments above, so the face of this turn passes if it has just been
      // recognised.
      if (face != top && face != side) continue;
      faces.Append(face);
      orientations.push_back(shell->GetOrientation(face));
    }
    ZorBody* const corner = ZorTopBuilder(Factory).CreateBody(faces, orientations.data());
    ZorBody* const lid = ZorCreateBodyFromShape(Factory, MakeBox({-5, -5, 0}, {15, 15, 10}));
    ZorShell* lidShell = nullptr;
    for (ZorFace* face : lid->GetCells<ZorFace>())
      if (face->GetSurface()->EvalPoint(face->GetInsideParam()).Z > 9.9) {
        // The lid is turned together with the sign that Replace gets, so both passes describe the
        // same result.
        const short orientation = sign * ShellOf(lid)->GetOrientation(face);
        lidShell = ShellOf(ZorTopBuilder(Factory).CreateBody(ZorListPtrZorCell(face), &orientation));
      }
    ZorListPtr<ZorEdge> chain, free;
    ZorRawCollint chainSenses, freeSenses;
    // Sorts the border of the top face: the edge that also bounds the side face becomes the chain,
    // the others are free. A sense is the product of the sign, the edge's orientation in the face
    // and the face's in the shell, so that it follows the lid when this is turned.
    for (const ZorDomain::Entry& entry : top->GetOwnDomains()[1]->GetEntries()) {
      auto* const edge = static_cast<ZorEdge*>(entry.Cell.Get());
      const bool isChain = edge->GetSide(side) != 0;
      (isChain ? chain : free).Append(edge);
      (isChain ? chainSenses : freeSenses).Append(sign * entry.Orientation * ShellOf(corner)->GetOrientation(top));
    }
    ZorDynTrimSew* const sewing = ZorCreateDynTrimSew(Factory, nullptr, corner);
    sewing->Replace(ZorListPtr<ZorFace>(top), corner, ShellOf(corner), lidShell->GetBodies().front(), lidShell, sign);
    sewing->SetChains(1, &free, &freeSenses);  // the last one counts
    sewing->SetChains(1, &chain, &chainSenses);
    sewing->SetFreeEdges(chain, chainSenses);
    sewing->SetFreeEdges(free, freeSenses);
    ZorBody* const result = Run(sewing);
    EXPECT_EQ(result->GetNumberOfDomains(), 1);
    EXPECT_TRUE(result->Contains(side));
    EXPECT_FALSE(result->Contains(top));
    // The lid of 20 x 20 is cut down to the top's 10 x 10, and the side adds another 100.
    EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(result)), 200, 1e-6);
  }
}
