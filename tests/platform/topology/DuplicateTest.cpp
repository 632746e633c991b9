/*
 * Copies and scales bodies and compares the results with figures worked out by hand or by summing.
 * The first test joins three bodies that share cells into one copy and follows each cell to its
 * image, both through the duplicator and through the journal. The others check volume, area,
 * centre and inertia, before and after scaling and for a solid with a splined outline.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopoDS_Face.hxx>

#include "support/Bodies.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorDynTransformation.h"
#include "topology/ZorSmartBodyDuplicator.h"

using Duplicate = Operators;

TEST_F(Duplicate, CopiesSharedCellsOnce) {
  ZorBody* const solid = MakeBox(Factory, {0, 0, 0}, {1, 2, 3});
  ZorBody* const face = Factory->CreateBody();
  // The second body uses a face of the solid itself, against its sense, so the copy has to keep
  // one face with two uses.
  face->AddDomain(ZorTopBuilder(Factory).CreateShell(std::vector<ZorCellUse>{{solid->GetCells(2)[1], -1, nullptr}}));
  // A new edge between two existing corners of the solid. It shares their vertices and is linked
  // to the shared face as its support.
  ZorEdge* const above = MakeEdge(Factory, solid->GetCells<ZorVertex>()[1], solid->GetCells<ZorVertex>()[8]);
  above->AddSupport(face->GetCells(2)[1]);
  ZorBody* const wire = Factory->CreateBody();
  wire->AddDomain(ZorTopBuilder(Factory).CreateWire(std::vector<ZorCellUse>{{above, 1, nullptr}}));
  for (const int isFull : {0, 1}) {
    SCOPED_TRACE(isFull);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    ZorBody* const copy = Factory->CreateBody();
    const std::unique_ptr<ZorSmartBodyDuplicator> duplicator(ZorCreateSmartBodyDuplicator(copy, solid, &data));
    duplicator->AddInitialBody(face);
    duplicator->AddInitialBody(wire);
    duplicator->SetFullDuplication(isFull);
    duplicator->SetDuplicateLyingOn(1);
    EXPECT_EQ(duplicator->Run(), 0);
    // One domain from each of the three bodies. Since shared cells are copied once, there remain 6
    // faces, and 12 edges of the box plus the new one make 13.
    EXPECT_EQ(copy->GetNumberOfDomains(), 3);
    EXPECT_EQ(copy->GetCells(2).Size(), 6);
    EXPECT_EQ(copy->GetCells(1).Size(), 13);
    for (ZorCell* cell : BorderCells(solid)) {
      ZorCell* const image = duplicator->GetImage(cell);
      ASSERT_TRUE(image && copy->Contains(image) && !solid->Contains(image));
      // Without full duplication, edges and faces go on using the geometry of the original.
      // Vertices get their own in both modes.
      EXPECT_EQ(image->GetGeometry() == cell->GetGeometry(), !isFull && cell->GetDimension() > 0);
      ZorQelJournal::Objects images;
      journal->FindLasts(cell, images);
      EXPECT_EQ(images.Locate(image), 1);
    }
    // The image of the shell must still hold the shared face with the sense -1 given above.
    EXPECT_EQ(duplicator->GetImage(face->GetDomain(1))->GetOrientation(duplicator->GetImage(face->GetCells(2)[1])), -1);
    EXPECT_EQ(duplicator->GetImage(above)->GetSupports(copy)[1].Cell, duplicator->GetImage(face->GetCells(2)[1]));
    // A vertex that belongs to none of the three bodies has no image.
    EXPECT_EQ(duplicator->GetImage(CellOf<ZorVertex>(MakeVertex({0, 0, 0}))), nullptr);
    EXPECT_NEAR(ZorDynMassProperties3D(copy->GetCells(3)[1]).GetVolume(), 6, 1e-9);
  }
}

// A cylinder of radius 2 and height 10, about its centre: (3 r2 + h2) / 12 across, r2 / 2 along its axis.
TEST_F(Duplicate, ScaledBodiesHaveTheScaledFigures) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeCylinder({1, 0, 0}, 2, 10));
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  const std::unique_ptr<ZorDynTransformation> scaling(ZorDynCreateTransformation(Factory, &data, solid));
  // The fixed point is the middle of the base, so the centre of mass keeps x = 1 and only rises
  // from z = 5 to z = 15.
  scaling->SetScaling({1, 0, 0}, 3);
  scaling->Run();
  ExpectCompleteJournal(journal, {}, scaling->GetResult(), solid);
  // Stays 1 for the original in the first pass and is set to 3 at the end of it for the scaled
  // body.
  double scale = 1;
  for (const ZorBody* body : {solid, scaling->GetResult()}) {
    const ZorDynMassProperties3D properties(body);
    const double mass = ZorPI * 4 * 10 * std::pow(scale, 3);
    EXPECT_NEAR(properties.GetVolume(), mass, 1e-6 * mass);
    // Two discs of 4 pi and a wall of 40 pi make 48 pi, which grows with the square of the scale.
    EXPECT_NEAR(properties.GetArea(), ZorPI * 48 * scale * scale, 1e-4);
    ExpectNear(properties.GetCenter(), {1, 0, 5 * scale}, 1e-6);
    // The mass already carries the third power of the scale, so the squared lengths bring the
    // moments to the fifth.
    EXPECT_NEAR(properties.GetInertia().GetColumn(0).X, mass * (3 * 4 + 100) / 12 * scale * scale, 1e-6 * mass * 100 * scale);
    EXPECT_NEAR(properties.GetInertia().GetColumn(2).Z, mass * 2 * scale * scale, 1e-6 * mass * 100 * scale);
    scale = 3;
  }
}

// A closed spline through eight points, swept along z: the area of its polygon with very many corners, times the height.
TEST_F(Duplicate, SolidsWithSplinedOutlinesHaveTheirVolume) {
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, 8);
  const double outline[][2] = {{-16, 0}, {0, -16}, {36, -6}, {72, -8}, {80, 0}, {72, 8}, {32, 9}, {0, 16}};
  for (int k = 0; k < 8; ++k) points->SetValue(k + 1, gp_Pnt(outline[k][0], outline[k][1], 0));
  // The second argument makes the curve periodic, so it closes without repeating the first point.
  GeomAPI_Interpolate fit(points, true, 1e-6);
  fit.Perform();
  const Handle(Geom_BSplineCurve) curve = fit.Curve();
  constexpr int corners = 100000;
  double area = 0;
  const double step = (curve->LastParameter() - curve->FirstParameter()) / corners;
  for (int k = 0; k < corners; ++k) {
    const gp_Pnt from = curve->Value(curve->FirstParameter() + k * step),
                 to = curve->Value(curve->FirstParameter() + (k + 1) * step);
    // Adds the signed triangle between the origin and one short chord. The points run
    // counter-clockwise, so the sum comes out positive.
    area += (from.X() * to.Y() - to.X() * from.Y()) / 2;
  }
  const TopoDS_Face floor = BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(curve).Edge()).Wire());
  const ZorBody* const solid = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakePrism(floor, gp_Vec(0, 0, 8)).Shape());
  const ZorDynMassProperties3D properties(solid);
  EXPECT_NEAR(properties.GetVolume(), 8 * area, 1e-5 * area);
  // Halfway up the sweep of height 8, whatever the outline.
  EXPECT_NEAR(properties.GetCenter().Z, 4, 1e-6);
}
