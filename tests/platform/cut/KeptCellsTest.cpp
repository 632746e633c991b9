#include "cut/ZorKeptCells.h"

#include <BRepBuilderAPI_Copy.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "fillet/Isocline.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

class KeptCells : public Operators {
 protected:
  // How many faces of the origin come back.
  int CountKept(const TopoDS_Shape& iShape, ZorBody* iOrigin) {
    ZorTopData topData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
    const ZorBody* const result = ZorBringBackCells(&topData, ZorCreateBodyFromShape(Factory, iShape), iOrigin);
    if (!result) return 0;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(result)), VolumeOf(iShape), 1e-6);
    int kept = 0;
    for (const ZorFace* const face : iOrigin->GetCells<ZorFace>()) kept += result->Contains(face) != 0;
    return kept;
  }
};

// Lines where they lean by 5 degrees cut the round faces, and so the borders of the flat ones.
TEST_F(KeptCells, PiecesOfUntouchedCellsAreJoined) {
  const gp_Ax2 lying(gp_Pnt(10, 0, 10), gp::DX());
  const TopoDS_Shape cylinder = BRepPrimAPI_MakeCylinder(lying, 3, 20), block = MakeBox({0, -10, 0}, {20, 10, 20});
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
  } cases[] = {{"cylinder", cylinder}, {"hole", Cut(block, cylinder)}, {"boss", Fuse(block, cylinder)}};
  for (const auto& one : cases) {
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, one.Solid);  // with halves of round faces
    const TopoDS_Shape shape = ZorGetShapeOfBody(solid);
    std::vector<TopoDS_Face> faces;
    for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) faces.push_back(TopoDS::Face(face.Current()));
    const TopoDS_Shape pieces = CutAtIsoclines(shape, faces, gp_Vec(0, 0, 1), 5 * M_PI / 180).Shape;
    const TopoDS_Shape renewed = BRepBuilderAPI_Copy(pieces, false, false);
    ASSERT_GT(ZorCreateBodyFromShape(Factory, renewed)->GetCells<ZorFace>().Size(), std::ssize(faces));
    EXPECT_EQ(CountKept(pieces, solid), std::ssize(faces)) << one.Name;
    EXPECT_EQ(CountKept(renewed, solid), std::ssize(faces)) << one.Name;
    // With a corner off, three faces of the block have another border.
    if (one.Solid.IsSame(cylinder)) continue;
    EXPECT_EQ(CountKept(Cut(renewed, MakeBox({-1, -11, -1}, {1, -9, 1})), solid), std::ssize(faces) - 3) << one.Name;
  }
}

}  // namespace
