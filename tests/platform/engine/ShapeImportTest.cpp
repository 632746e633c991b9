#include <gtest/gtest.h>

#include <BRepBndLib.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include "engine/ZorEngineBridge.h"
#include "support/Models.h"
#include "support/Solids.h"
#include "system/ZorError.h"
#include "topology/ZorBodyTable.h"

namespace {

struct Counts {
  int Volumes, Faces, Edges, Vertices;
  friend bool operator==(const Counts&, const Counts&) = default;
};
Counts CountCells(const ZorBody* iBody) {
  return {iBody->GetCells(3).Size(), iBody->GetCells(2).Size(), iBody->GetCells(1).Size(), iBody->GetCells(0).Size()};
}

// Edges of the engine that are points; a loop of ours goes on without them.
int CountPoles(const TopoDS_Shape& iShape) {
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(iShape, TopAbs_EDGE, edges);
  int poles = 0;
  for (int i = 1; i <= edges.Size(); i++) poles += BRep_Tool::Degenerated(TopoDS::Edge(edges(i)));
  return poles;
}

// Drops every engine shape, so that the next one comes from the cell graph alone.
void ForgetShapes(const ZorBody* iBody) {
  for (ZorCell* cell : iBody->GetCells()) cell->Touch();
}

// What holds of the cells of every solid that is in a factory.
void ExpectProperCells(const ZorBody* iBody) {
  const ZorBodyTable& table = iBody->GetTable();
  for (int i = 0; i < static_cast<int>(table.Edges().size()); i++) {
    const ZorEdge* const edge = table.Edges()[static_cast<std::size_t>(i)];
    EXPECT_NE(edge->GetStartVertex(), edge->GetEndVertex());
    const auto uses = table.FacesOf(i);
    ASSERT_EQ(uses.size(), 2u);
    EXPECT_NE(uses[0].Face, uses[1].Face) << "a seam";
  }
  for (const ZorFace* face : table.Faces())
    for (ZorDomain* loop : face->GetOwnDomains()) {
      const auto entries = loop->GetEntries();
      for (std::size_t i = 0; i < entries.size(); i++) {
        const auto& next = entries[(i + 1) % entries.size()];
        const auto *edge = static_cast<ZorEdge*>(entries[i].Cell.Get()), *nextEdge = static_cast<ZorEdge*>(next.Cell.Get());
        EXPECT_EQ(entries[i].Orientation == 1 ? edge->GetEndVertex() : edge->GetStartVertex(),
                  next.Orientation == 1 ? nextEdge->GetStartVertex() : nextEdge->GetEndVertex());
      }
    }
}

// Oriented normals point into the matter, and a face lies left of its loops.
void ExpectInwardNormals(const ZorBody* iBody) {
  BRepClass3d_SolidClassifier classifier(ZorGetShapeOfBody(iBody));
  constexpr double step = 1e-3;
  const auto isInside = [&](const ZorMathPoint& iPoint) {
    classifier.Perform(gp_Pnt(iPoint.X, iPoint.Y, iPoint.Z), 1e-7);
    return classifier.State() == TopAbs_IN;
  };
  for (ZorDomain* shell : iBody->GetDomains(2, 2))
    for (const auto& entry : shell->GetEntries()) {
      const auto* face = static_cast<ZorFace*>(entry.Cell.Get());
      const ZorSurParam inside = face->GetInsideParam();
      ZorMathDirection normal;
      ASSERT_TRUE(face->GetNormal(inside, normal));
      const ZorMathVector inward = normal * static_cast<double>(entry.Orientation);
      EXPECT_TRUE(isInside(face->GetSurface()->EvalPoint(inside) + inward * step));
      EXPECT_FALSE(isInside(face->GetSurface()->EvalPoint(inside) - inward * step));
    }
}

}  // namespace

TEST(ShapeImport, PartsKeepTheirFigures) {
  for (const PartModel& model : PartModels()) {
    SCOPED_TRACE(model.Name);
    const TopoDS_Shape part = ReadPart(model.Name);
    if (part.IsNull()) GTEST_SKIP() << "the machined parts are not there";
    const TestFactory factory = MakeFactory();
    const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), part);
    const Counts counts = {1, model.Faces, model.Edges - CountPoles(part), model.Vertices};
    EXPECT_EQ(CountCells(body), counts);
    ExpectProperCells(body);

    for (const bool fromCellsAlone : {false, true}) {
      SCOPED_TRACE(fromCellsAlone);
      if (fromCellsAlone) ForgetShapes(body);
      const TopoDS_Shape shape = ZorGetShapeOfBody(body);
      EXPECT_TRUE(IsValid(shape));
      EXPECT_NEAR(VolumeOf(shape), model.Volume, 1e-5 * model.Volume);
      EXPECT_NEAR(AreaOf(shape), model.Area, 1e-3 * model.Area);
      Bnd_Box box;
      BRepBndLib::AddOptimal(shape, box, false, false);
      const gp_Pnt low = box.CornerMin(), high = box.CornerMax();
      for (int axis = 0; axis < 3; axis++) {
        EXPECT_NEAR(low.Coord(axis + 1), model.Low[axis], 1e-3);
        EXPECT_NEAR(high.Coord(axis + 1), model.High[axis], 1e-3);
      }
      EXPECT_EQ(CountCells(ZorCreateBodyFromShape(factory.get(), shape)), counts);
    }
  }
}

static void ExpectGoodRoundTrip(const TopoDS_Shape& iShape) {
  const double volume = VolumeOf(iShape), area = AreaOf(iShape);
  const TestFactory factory = MakeFactory();
  const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), iShape);
  ExpectProperCells(body);
  ExpectInwardNormals(body);
  for (const bool fromCellsAlone : {false, true}) {
    SCOPED_TRACE(fromCellsAlone ? "from cells alone" : "as it came");
    if (fromCellsAlone) ForgetShapes(body);
    const TopoDS_Shape shape = ZorGetShapeOfBody(body);
    EXPECT_TRUE(IsValid(shape));
    EXPECT_NEAR(VolumeOf(shape), volume, 1e-5 * volume);
    EXPECT_NEAR(AreaOf(shape), area, 1e-2 * area);
    EXPECT_EQ(CountCells(ZorCreateBodyFromShape(factory.get(), shape)), CountCells(body));
  }
}

TEST(ShapeImport, CutsClosedFaces) {
  for (const SolidModel& model : ClosedFaceModels()) {
    SCOPED_TRACE(model.Name);
    if (model.Volume > 0) {
      EXPECT_NEAR(VolumeOf(model.Shape), model.Volume, 1e-6 * model.Volume);
    }
    ExpectGoodRoundTrip(model.Shape);
  }
}

TEST(ShapeImport, CutsClosedFacesOfRandomSolids) {
  for (unsigned seed = 0; seed < 12; seed++) {
    SCOPED_TRACE(seed);
    ExpectGoodRoundTrip(MakeRandomSolid(seed));
  }
}
