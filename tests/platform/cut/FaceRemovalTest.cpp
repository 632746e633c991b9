/*
 * Removes faces from solids and checks that the neighbours close the gap, by counting faces and
 * measuring volumes. ZorFaceRemover gets the body and the faces, is told before Run whether a
 * partial result will do, and afterwards offers the result and the faces that it couldn't remove.
 * Where the neighbours can't close the gap or faces can't be joined, the expected outcome is a
 * null result.
 */
#include "cut/ZorFaceRemover.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <gp_Circ.hxx>

#include "offset/FewerFaces.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorDynMassProperties3D.h"

using FaceRemoval = Operators;

// Collects the faces that aren't planes, which in these plates are the walls of holes and bosses.
static ZorListPtrZorFace RoundFaces(const ZorBody* iBody) {
  ZorListPtrZorFace faces;
  for (ZorFace* face : iBody->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() != ZorType::Plane) faces.Append(face);
  return faces;
}

// A plate of 80 x 20 x 5 with three holes and a boss: the plain plate is left.
TEST_F(FaceRemoval, NeighboursGrowOverHolesAndBosses) {
  ZorBody* const plate =
      ZorCreateBodyFromShape(Factory, Fuse(MakeDrilledPlate(80, 20, 5, 2, 3), MakeCylinder({26.7, 10, 4}, 3, 9)));
  ZorListPtrZorFace features = RoundFaces(plate);
  // The boss ends at z = 4 + 9 = 13. Its top is a plane, so RoundFaces doesn't find it, and the
  // boss can't go without it.
  for (ZorFace* face : plate->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetLow().Z > 12) features.Append(face);
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  const ZorBody* const plain = Run(new ZorFaceRemover(Factory, &data, plate, features));
  ASSERT_TRUE(plain);
  EXPECT_EQ(plain->GetCells(2).Size(), 6);
  // 80 * 20 * 5 = 8000: the holes are filled and the boss is gone.
  EXPECT_NEAR(ZorDynMassProperties3D(plain).GetVolume(), 8000, 1e-3);
  ExpectCompleteJournal(journal, {plate}, plain);
}

// A side of a box can't go: its neighbours never meet. The hole can.
TEST_F(FaceRemoval, FacesThatCantGoStay) {
  ZorBody* const plate = ZorCreateBodyFromShape(Factory, MakeDrilledPlate(30, 20, 5, 2, 1));
  ZorListPtrZorFace faces = RoundFaces(plate);
  ZorFace* side = nullptr;
  // A face with hardly any extent in x is one of the two ends of the plate. The last one found is
  // taken.
  for (ZorFace* face : plate->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetHigh().X - face->GetBoundingBox().GetLow().X < 0.1) side = face;
  faces.Append(side);
  for (const int isPartial : {0, 1}) {
    ZorFaceRemover removal(Factory, nullptr, plate, faces);
    removal.AllowPartialRemoval(isPartial);
    removal.Run();
    EXPECT_EQ(removal.GetResult() != nullptr, isPartial == 1);
    // Without partial removal one stubborn face holds up the whole request, and all the faces are
    // reported. With it only the side is, and the filled plate measures 30 * 20 * 5 = 3000.
    EXPECT_EQ(removal.GetTrickyFaces().Size(), isPartial ? 1 : faces.Size());
    EXPECT_GT(removal.GetTrickyFaces().Locate(side), 0);
    if (isPartial) {
      EXPECT_NEAR(ZorDynMassProperties3D(removal.GetResult()).GetVolume(), 3000, 1e-3);
    }
  }
}

// A prism with one corner cut off and one round in two pieces. When the cut goes, the engine joins these, and where the rims of
// one are apart from the other's on the surface it alone would not come back.
TEST_F(FaceRemoval, EndsWhereFacesCantBeJoined) {
  const gp_Circ round(gp_Ax2(gp_Pnt(50, 30, 0), gp::DZ()), 10);
  // Halfway along the quarter arc from (60, 30) to (50, 40), so that the round consists of two
  // faces on equal cylinders.
  const gp_Pnt middle = round.Location().Translated(gp_Vec(1, 1, 0).Normalized() * 10);
  for (const bool isGaping : {false, true}) {
    BRepBuilderAPI_MakeWire outline;
    // The step from (0, 5) to (5, 0) is the cut corner. Five lines join the six points, and the
    // two arcs lead from the last one back to the first.
    const gp_Pnt corners[] = {{50, 40, 0}, {0, 40, 0}, {0, 5, 0}, {5, 0, 0}, {60, 0, 0}, {60, 30, 0}};
    for (int k = 0; k < 5; k++) outline.Add(BRepBuilderAPI_MakeEdge(corners[k], corners[k + 1]).Edge());
    outline.Add(BRepBuilderAPI_MakeEdge(round, corners[5], middle).Edge());
    outline.Add(BRepBuilderAPI_MakeEdge(round, middle, corners[0]).Edge());
    const TopoDS_Shape prism = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, 20)).Shape();
    TopoDS_Face piece;
    for (TopExp_Explorer face(prism, TopAbs_FACE); face.More(); face.Next())
      if (BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Cylinder) piece = TopoDS::Face(face.Current());
    for (TopExp_Explorer each(piece, TopAbs_EDGE); each.More(); each.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
      double first = 0, last = 0;
      const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, piece, first, last);
      // On a cylinder the second parameter runs along the axis. The upright edges change it by 20,
      // the rims hardly at all, so only the rims go on to be moved.
      if (!isGaping || std::abs(curve->Value(first).Y() - curve->Value(last).Y()) > 1) continue;
      // The first parameter is an angle: 0.3 on a radius of 10 moves the rim by 3 along the
      // surface, while its curve in space stays where it was.
      BRep_Builder().UpdateEdge(edge, Handle(Geom2d_Curve)::DownCast(curve->Translated(gp_Vec2d(0.3, 0))), piece, 1e-7);
      BRep_Builder().SameParameter(edge, false);  // else it would be mended
    }
    ZorBody* const body = ZorCreateBodyFromShape(Factory, prism);
    ZorListPtrZorFace cut;
    // The cut lies within 5 of the origin in x and y. The other faces reach at least 40 in one of
    // them.
    for (ZorFace* face : body->GetCells<ZorFace>())
      if (const ZorMathBox box = face->GetBoundingBox(); box.GetHigh().X < 6 && box.GetHigh().Y < 6) cut.Append(face);
    ASSERT_EQ(cut.Size(), 1);
    ZorFaceRemover removal(Factory, nullptr, body, cut);
    removal.Run();
    EXPECT_EQ(removal.GetResult() == nullptr, isGaping);
    // FewerFaces has to come to the same verdict as the remover it is compared with here.
    EXPECT_EQ(FewerFaces(body, cut).Body == nullptr, isGaping);
  }
}
