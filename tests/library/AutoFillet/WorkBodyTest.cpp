/*
 * Builds a box body, has the constant fillet tool make a work body creator, and checks the shells
 * which that creator puts into a list. A test first sets faces or partings on the tool and then
 * calls Run, which asks the tool for a new creator under the settings of that moment. The fixture
 * owns the resulting shells and deletes them. Lists count from 1 here, so the first shell is
 * Shells[1].
 */
#include <BRepBuilderAPI_MakeFace.hxx>
#include <gp_Pln.hxx>

#include "../AutoBase/RecognitionFixture.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoKeepFaceWorkBodyCreator.h"

// Which shells the fillet treats of a box of 100 x 60 x 40.
class FilletWorkBody : public Recognition {
 protected:
  // The larger radius, 5, explains the sizes expected below: walls of 40 grow to 40 + 2 * 5 = 50,
  // and the top alone reaches 100 + 2 * 5 = 110.
  FilletWorkBody() {
    Tool.SetRadii(5, 3, 0);
    Tool.SetRadiusData({});
    Body = Cells.CreatePersistentBody(&Context, ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {100, 60, 40})));
    Body->CreateCellsFromZorBody(&Context);
  }
  ~FilletWorkBody() override { DeleteShells(); }
  // The list holds plain pointers, so the shells are deleted one by one. Emptying it afterwards
  // lets the destructor run this again after a test has called it.
  void DeleteShells() {
    for (const ZorAutoBaseAtomicOperation* const shell : Shells) delete shell;
    Shells.Empty();
  }
  // The walls and the bottom start at Z 0, so a lowest Z above 39 singles out the top at 40.
  ZorPersistentFace* FindTop() {
    for (ZorFace* const face : Body->GetBody(&Context)->GetCells<ZorFace>())
      if (face->GetBoundingBox().GetLow().Z > 39) return ZorPersistentFace::GetPersistentFaceFromZorFace(&Cells, face);
    return nullptr;
  }
  void Run() {
    const std::unique_ptr<ZorAutoWorkBodyCreator> creator = Tool.CreateWorkBodyCreator();
    creator->SetInputBody(Body);
    creator->CreateAtomicOperations(Shells);
  }
  ZorMathBox BoxOf(int iShell) { return Shells[iShell]->GetPersistentSkin()->GetBody(&Context)->GetBoundingBox(); }

  ZorAutoConstantFilletTool Tool{&Oracle};
  ZorPersistentBody* Body;
  ZorListPtr<ZorAutoBaseAtomicOperation> Shells;
};

TEST_F(FilletWorkBody, WholeSolidIsOneShellOnTheSameFaces) {
  Run();
  ASSERT_EQ(Shells.Size(), 1);
  EXPECT_EQ(Shells[1]->GetNumberOfPolyLineSupports(), 6);
  for (const ZorCell* const face : Body->GetBody(&Context)->GetCells(2))
    EXPECT_TRUE(Shells[1]->GetPersistentSkin()->GetBody(&Context)->Contains(face));
  EXPECT_EQ(Shells[1]->GetPolyLineLength(nullptr), 2.5);
}

// Without the top the walls grow by two of the larger radii.
TEST_F(FilletWorkBody, WallsGrowWhereAFaceIsKept) {
  // Faces handed over here are the ones left out: with the top passed, five of the six supports
  // remain and the top is found among the faces to keep.
  Tool.SetFacesToTreat(ZorListPtrZorPersistentFace(FindTop()));
  Run();
  ASSERT_EQ(Shells.Size(), 1);
  EXPECT_EQ(Shells[1]->GetNumberOfPolyLineSupports(), 5);
  EXPECT_NEAR(BoxOf(1).GetHigh().Z, 50, 1e-3);
  EXPECT_NEAR(BoxOf(1).GetLow().Z, 0, 1e-3);
  EXPECT_TRUE(Tool.GetFacesToKeep().Locate(FindTop()));
}

// Holes that are kept are closed: round ones by taking them out, others by forgetting their loops.
TEST_F(FilletWorkBody, KeptHolesAreClosed) {
  const TopoDS_Shape plates[] = {MakeDrilledPlate(100, 60, 10, 8, 1),
                                 Cut(MakeBox({0, 0, 0}, {100, 60, 10}), MakeBox({40, 20, -1}, {60, 40, 11}))};
  for (const TopoDS_Shape& plate : plates) {
    Body = Cells.CreatePersistentBody(&Context, ZorCreateBodyFromShape(Factory.get(), plate));
    Body->CreateCellsFromZorBody(&Context);
    ZorListPtrZorPersistentFace inside;
    for (ZorFace* const face : Body->GetBody(&Context)->GetCells<ZorFace>()) {
      const ZorMathBox box = face->GetBoundingBox();
      // Outer walls touch X 0 or 100, and top and bottom span the whole length, so what lies
      // between 1 and 99 is the wall of the hole.
      if (box.GetLow().X > 1 && box.GetHigh().X < 99)
        inside.Append(ZorPersistentFace::GetPersistentFaceFromZorFace(&Cells, face));
    }
    Tool.SetFacesToTreat(inside);
    // The first plate's shells have to go before the second run, as the count of 1 is meant for
    // the current plate.
    DeleteShells();
    Run();
    ASSERT_EQ(Shells.Size(), 1);
    EXPECT_EQ(Shells[1]->GetNumberOfPolyLineSupports(), 6);
    EXPECT_TRUE(Shells[1]->GetShell(&Context)->IsClosed());
  }
}

TEST_F(FilletWorkBody, OnlyFacesLeaveTheOthersOut) {
  Tool.SetOnlyFaces(ZorListPtrZorPersistentFace(FindTop()));
  Run();
  ASSERT_EQ(Shells.Size(), 1);
  EXPECT_EQ(Shells[1]->GetNumberOfPolyLineSupports(), 1);
  EXPECT_NEAR(BoxOf(1).GetHigh().X, 110, 1e-3);
  EXPECT_EQ(Tool.GetFacesToKeep().Size(), 5);
}

// Side 1 comes first. It lies where the parting's normals point to: away from the engine's, as with solids.
TEST_F(FilletWorkBody, PartingMakesAShellOnEachSide) {
  // The plane reaches 80 each way from (50, 30), past the box's 50 and 30, so it cuts right
  // through at Z 10.
  const TopoDS_Shape plane = BRepBuilderAPI_MakeFace(gp_Pln({50, 30, 10}, {0, 0, 1}), -80, 80, -80, 80).Shape();
  ZorAutoFilletParting parting(ZorCreateBodyFromShape(Factory.get(), plane));
  Tool.SetPartings(ZorListPtrZorAutoFilletParting(&parting));
  Run();
  EXPECT_TRUE(Oracle.NoErrorAttached());
  ASSERT_EQ(Shells.Size(), 2);
  for (const int shell : {1, 2}) {
    const auto* const ofFillet = Shells[shell]->AsFilletShell();
    ASSERT_EQ(ofFillet->GetPartingTags().Size(), 1);
    // A tag of -1 marks the shell that starts at Z 10 and goes up; the other one ends there.
    const bool isAbove = ofFillet->GetPartingTags()[1] == -1;
    EXPECT_EQ(isAbove, shell == 2);
    EXPECT_NEAR(isAbove ? BoxOf(shell).GetLow().Z : BoxOf(shell).GetHigh().Z, 10, 1e-3);
    EXPECT_TRUE(ofFillet->GetOppositeSkin());
  }
}
