// Carries a wire from a skin to its flat form, against what one would do without wires: carry a hundred of its points one by one,
// each as a body of its own. And what that would take with the engine's sections of the skin.

#include <BRepAlgoAPI_Section.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Circ.hxx>
#include <gp_Pln.hxx>
#include <memory>

#include "Support.h"
#include "ZorTopPointOperator.h"
#include "ZorTopUnFoldedAeroOperator.h"
#include "build/ZorTopWire.h"
#include "engine/ZorEngineBridge.h"

static constexpr int Points = 100;

// The spine runs along v = 0 of the surface, the wire askew over it.
static void Measure(const char* iName, const Handle(Geom_Surface) & iSurface, double iLowU, double iHighU, double iLowV,
                    double iHighV) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
  const TopoDS_Face face = BRepBuilderAPI_MakeFace(iSurface, iLowU, iHighU, iLowV, iHighV, 1e-7);
  // From 0.1 to 0.9 of the range in u and from 0.15 to 0.75 in v, which keeps the wire off the
  // borders: on the cylinder, u goes from 0.3 to 2.7 and v from -70 to 50, across the spine.
  const auto pointAt = [&](double share) {
    return iSurface->Value(iLowU + (iHighU - iLowU) * (0.1 + 0.8 * share), iLowV + (iHighV - iLowV) * (0.15 + 0.6 * share));
  };
  const TopoDS_Wire spine = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(iSurface->VIso(0), iLowU, iHighU).Edge());
  ZorBody *const skin = ZorCreateBodyFromShape(factory, face), *const spineBody = ZorCreateBodyFromShape(factory, spine);
  ZorBody* const flat =
      ZorCreateBodyFromShape(factory, BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), -1000, 1000, -1000, 1000).Face());
  // The spine of the cylinder is an arc of 3 radians at radius 100, thus 300 long like this line.
  ZorBody* const flatSpine = ZorCreateBodyFromShape(
      factory, BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(gp_Pnt(0, 0, 0), gp_Pnt(300, 0, 0)).Edge()).Wire());
  ZorMathSetOfPointsND points(3);
  for (int i = 0; i < Points; i++) {
    // Divided by one less than the count, so that the last point has a share of exactly 1.
    const gp_Pnt point = pointAt(i / (Points - 1.0));
    points.AddPoint(ZorMathPoint(point.X(), point.Y(), point.Z()));
  }
  ZorCurve* const curve = factory->CreateCurve(&points, nullptr);
  const std::unique_ptr<ZorTopWire> made(ZorCreateTopWire(factory, &data, 1, &curve, nullptr, nullptr));
  made->Run();

  // A new operator for each body: the wire pays for the set-up once in a run, the points a hundred
  // times, and that is part of what is compared.
  const auto map = [&](ZorBody* body) {
    const std::unique_ptr<ZorTopUnFoldedAeroOperator> unfolding(ZorCreateTopUnFoldedAeroOperator(factory, &data));
    unfolding->SetSurfSupports(skin, flat);
    unfolding->SetRefCurves(spineBody, flatSpine);
    unfolding->SetActivateMapping(1);
    unfolding->SetBodyToTransform(body);
    unfolding->Run();
  };
  const double wire = TimeOf(3, [&] { map(made->GetResult()); });
  const double single = TimeOf(1, [&] {
    for (int i = 0; i < Points; i++) {
      const double* const point = points.GetPoint(i);
      // Making the point's body is within the timed call, while the wire was made before it.
      map(ZorCreateTopPointXYZ(factory, &data, point[0], point[1], point[2]));
    }
  });
  const double sections = TimeOf(1, [&] {
    for (int i = 0; i < Points; i += 10) {
      gp_Pnt point;
      gp_Vec along;
      // The factor 0.008 places i as pointAt places a share of i / 100: 50 gives half of the
      // range. The plane stands across the spine there, with the tangent as its normal.
      iSurface->VIso(0)->D1(iLowU + (iHighU - iLowU) * (0.1 + 0.008 * i), point, along);
      // The constructor computes the section at once. Only every tenth point gets one, so the time
      // is printed tenfold.
      BRepAlgoAPI_Section section(face, gp_Pln(point, along));
    }
  });
  std::printf("%-12s the wire %7.2f ms   %d points %7.1f ms: %5.1f times   their sections by the engine alone %7.1f ms\n", iName,
              wire, Points, single, single / wire, 10 * sections);
  ZorCloseQelContainer(factory);
}

int main() {
  Measure("cylinder", new Geom_CylindricalSurface(gp_Ax3(), 100), 0, 3, -100, 100);
  // The latitude stops at 1.2, short of the poles at about 1.57, where the surface degenerates.
  Measure("ball", new Geom_SphericalSurface(gp_Ax3(), 100), 0, 3, -1.2, 1.2);
  TColgp_Array2OfPnt grid(1, 15, 1, 15);
  // A wavy sheet of 280 by 210 whose height stays within 25 of zero; y is centred on 0.
  for (int i = 0; i < 15; i++)
    for (int j = 0; j < 15; j++) grid(i + 1, j + 1) = gp_Pnt(20 * i, 15 * j - 105, 25 * std::sin(0.3 * i) * std::cos(0.2 * j));
  const Handle(Geom_BSplineSurface) sheet = GeomAPI_PointsToBSplineSurface(grid, 3, 5, GeomAbs_C2, 1e-4).Surface();
  double lowU, highU, lowV, highV;
  // The approximation sets its own parameter range, so the bounds are asked for.
  sheet->Bounds(lowU, highU, lowV, highV);
  Measure("free form", sheet, lowU, highU, lowV, highV);
}
