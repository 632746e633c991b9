#pragma once

#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <gp_Pnt.hxx>
#include <gp_Vec.hxx>
#include <optional>
#include <string>
#include <vector>

#include "topology/ZorBody.h"

// Small solids made with the engine, lengths in millimetres.
TopoDS_Shape MakeBox(const gp_Pnt& iLow, const gp_Pnt& iHigh);
TopoDS_Shape MakeCylinder(const gp_Pnt& iBase, double iRadius, double iHeight);  // along z
TopoDS_Shape MakeSphere(const gp_Pnt& iCentre, double iRadius);
TopoDS_Shape MakeDrilledPlate(double iLength, double iWidth, double iThickness, double iRadius, int iHoles);  // in a row along x
TopoDS_Shape Fuse(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond);
TopoDS_Shape Cut(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond);
TopoDS_Shape Scratch(const TopoDS_Shape& iSolid, const gp_Pnt& iFrom,
                     const gp_Pnt& iTo);  // a line in a face, which bounds nothing

// A block 20 x 10 x 5 with a twisted loop on its far side: the border of both lids crosses itself, so that neither can be meshed.
TopoDS_Shape MakeTwistedBlock();
// A face on a cylinder of radius 10 round z with such a border, which crosses itself at (10, 0, 2).
TopoDS_Shape MakeTwistedFace();

// A blade 10 high: its edge is the z axis, where a bore of radius 5 touches its flat face, 7 long and turned by the angle from y.
// Or a block with a void of that form, a slit at that edge.
TopoDS_Shape MakeBlade(double iAngle, bool iIsVoid = false);

// Solids with closed faces of every kind, with their exact volumes (0: no closed form).
struct SolidModel {
  std::string Name;
  TopoDS_Shape Shape;
  double Volume;
};
std::vector<SolidModel> ClosedFaceModels();
// One to three random booleans of boxes, cylinders, cones, spheres and tori. The same seed gives the same valid solid.
TopoDS_Shape MakeRandomSolid(unsigned iSeed);

double VolumeOf(const TopoDS_Shape& iShape);  // by the engine's adaptive integration, also right on spline faces
double AreaOf(const TopoDS_Shape& iShape);    // errs by up to half a percent on faces with spline borders
bool IsValid(const TopoDS_Shape& iShape);

// A point inside the face with the unit normal that leads out of the matter. None when a few tries all hit holes.
struct FacePoint {
  gp_Pnt Point;
  gp_Vec Outwards;
};
std::optional<FacePoint> FindPointInside(const TopoDS_Face& iFace);

// A factory that closes with the test.
struct FactoryCloser {
  void operator()(ZorGeoFactory* iFactory) const { ZorCloseQelContainer(iFactory); }
};
using TestFactory = std::unique_ptr<ZorGeoFactory, FactoryCloser>;
inline TestFactory MakeFactory() { return TestFactory(ZorCreateQelContainer()); }
