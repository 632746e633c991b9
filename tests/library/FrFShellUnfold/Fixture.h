#pragma once

#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <cmath>
#include <cstdlib>

#include "ZorTopFrFShellUnfold.h"
#include "support/Operators.h"
#include "support/Skins.h"
#include "support/Solids.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

// A debug switch, on as long as this lives.
class Switch {
 public:
  explicit Switch(const char* iName, const char* iValue = "1") : _Name(iName) {
    setenv("ZorMathDebugMode", "1", 1);
    setenv(iName, iValue, 1);
  }
  ~Switch() {
    unsetenv(_Name);
    unsetenv("ZorMathDebugMode");
  }

 private:
  const char* _Name;
};

// Skins and the operator that lays them flat.
class Unfolding : public Operators {
 protected:
  using Unfold = std::unique_ptr<ZorTopFrFShellUnfold>;
  ZorBody* BodyOf(const TopoDS_Shape& iShape) const { return ZorCreateBodyFromShape(Factory, iShape); }
  Unfold Make(ZorBody* iSkin) { return Unfold(ZorCreateTopFrFShellUnfold(Factory, &Data, iSkin)); }
  // Runs it and answers the flat shell.
  static ZorBody* Flatten(const Unfold& iUnfold) {
    EXPECT_EQ(iUnfold->Run(), 0);
    return iUnfold->GetResult();
  }
  // Strips of 60 mm along y over a line in the plane of x and z.
  static TopoDS_Shape MakeFoldedSheet(const std::vector<gp_Pnt>& iLine) {
    BRepBuilderAPI_MakePolygon line;
    for (const gp_Pnt& corner : iLine) line.Add(corner);
    return BRepPrimAPI_MakePrism(line.Wire(), gp_Vec(0, 60, 0)).Shape();
  }
  // Of radius 100 and height 50, without ends, in two faces.
  ZorBody* MakeTube(short iSense) const {
    ZorListPtrZorCell round;
    for (ZorFace* const face : BodyOf(BRepPrimAPI_MakeCylinder(100, 50).Shell())->GetCells<ZorFace>())
      if (face->GetSurface()->GetTypeCode() != ZorType::Plane) round.Append(face);
    const std::vector<short> senses(static_cast<std::size_t>(round.Size()), iSense);
    return ZorTopBuilder(Factory).CreateBody(round, senses.data());
  }
  // Edges with two faces.
  static ZorListPtrZorEdge InnerEdges(const ZorBody* iSkin) {
    ZorListPtrZorEdge inner;
    const ZorBodyTable& table = iSkin->GetTable();
    for (std::size_t edge = 0; edge < table.Edges().size(); edge++)
      if (table.FacesOf(static_cast<int>(edge)).size() > 1) inner.Append(table.Edges()[edge]);
    return inner;
  }
  static void Tear(ZorTopFrFShellUnfold& ioUnfold, const ZorListPtrZorEdge& iEdges) {
    int diagnosis = 0;
    ZorListPtrZorEdge refused, missing;
    EXPECT_EQ(ioUnfold.SetEdgesToTear(iEdges, diagnosis, refused, missing), 0);
  }
  // A border edge of the half cylinder of radius 100 along its axis, at x = 100 or -100.
  static ZorEdge* StraightEdge(const ZorBody* iHalfCylinder, double iX) {
    for (ZorEdge* const edge : iHalfCylinder->GetCells<ZorEdge>())
      if (edge->GetStartVertex()->GetMathPoint().DistanceTo(edge->GetEndVertex()->GetMathPoint()) > 250 &&
          std::abs(edge->GetStartVertex()->GetMathPoint().X - iX) < 1e-6)
        return edge;
    return nullptr;
  }
  static double AreaOfBody(const ZorBody* iBody) {
    double area = 0;
    for (const ZorFace* const face : iBody->GetCells<ZorFace>()) area += std::abs(face->GetArea());
    return area;
  }
  ZorTopData Data{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
};
