/*
 * Builds the solids that tests work on, from single primitives to random combinations, and
 * measures and checks them. Most shapes come from the engine's primitives, extrusions and boolean
 * operations; a few are twisted on purpose, so that their outlines cross themselves.
 * ClosedFaceModels pairs its solids with volumes from formulas. MakeRandomSolid relies on IsValid
 * and VolumeOf to reject what its operations spoil, so a change to either also changes which
 * solids it returns.
 */
#include "support/Solids.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_BuilderAlgo.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepClass_FaceClassifier.hxx>
#include <BRepGProp.hxx>
#include <BRepGProp_Domain.hxx>
#include <BRepGProp_Face.hxx>
#include <BRepGProp_VinertGK.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRepTools.hxx>
#include <Bnd_Box.hxx>
#include <GCE2d_MakeSegment.hxx>
#include <GProp_GProps.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Wire.hxx>
#include <cmath>
#include <random>

TopoDS_Shape MakeBox(const gp_Pnt& iLow, const gp_Pnt& iHigh) { return BRepPrimAPI_MakeBox(iLow, iHigh).Shape(); }
TopoDS_Shape MakeCylinder(const gp_Pnt& iBase, double iRadius, double iHeight) {
  return BRepPrimAPI_MakeCylinder(gp_Ax2(iBase, gp::DZ()), iRadius, iHeight).Shape();
}
TopoDS_Shape MakeSphere(const gp_Pnt& iCentre, double iRadius) { return BRepPrimAPI_MakeSphere(iCentre, iRadius).Shape(); }

TopoDS_Shape Fuse(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond) { return BRepAlgoAPI_Fuse(iFirst, iSecond).Shape(); }
TopoDS_Shape Cut(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond) { return BRepAlgoAPI_Cut(iFirst, iSecond).Shape(); }

// Draws an edge onto the solid: the general fuse splits the faces that the line lies on and
// removes no material. The result also holds whatever is left of the line, so only the first solid
// is taken out of it.
TopoDS_Shape Scratch(const TopoDS_Shape& iSolid, const gp_Pnt& iFrom, const gp_Pnt& iTo) {
  TopTools_ListOfShape both;
  both.Append(iSolid);
  both.Append(BRepBuilderAPI_MakeEdge(iFrom, iTo).Edge());
  BRepAlgoAPI_BuilderAlgo together;
  together.SetArguments(both);
  together.Build();
  return TopExp_Explorer(together.Shape(), TopAbs_SOLID).Current();
}

// Spaces the holes evenly along the middle: a length of 80 with 4 holes puts them at x = 10, 30,
// 50 and 70. Each drill starts 1 below the plate and ends 1 above it, so that no end face
// coincides with a face of the plate.
TopoDS_Shape MakeDrilledPlate(double iLength, double iWidth, double iThickness, double iRadius, int iHoles) {
  TopoDS_Shape plate = MakeBox({0, 0, 0}, {iLength, iWidth, iThickness});
  for (int hole = 0; hole < iHoles; hole++)
    plate = Cut(plate, MakeCylinder({(hole + 0.5) * iLength / iHoles, iWidth / 2, -1}, iRadius, iThickness + 2));
  return plate;
}

// The outline crosses itself at (10, 12), where the line from (12, 10) to (8, 14) meets the one
// from (12, 14) to (8, 10). The triangle above that point therefore runs the other way round than
// the rest.
TopoDS_Shape MakeTwistedBlock() {
  BRepBuilderAPI_MakePolygon outline;
  for (const auto& [x, y] : {std::pair(0, 0), {20, 0}, {20, 10}, {12, 10}, {8, 14}, {12, 14}, {8, 10}, {0, 10}})
    outline.Add(gp_Pnt(x, y, 0));
  outline.Close();
  return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), outline.Wire()), gp_Vec(0, 0, 5)).Shape();
}

// A blade whose edge lies on the z axis, between a flat wall at x = 0 and a bore of radius 5 that
// touches the wall there, so that the angle between them is almost zero. With iIsVoid the same
// outline is a hole in a square block of side 18.
TopoDS_Shape MakeBlade(double iAngle, bool iIsVoid) {
  // Tilts the bore's centre about the origin, so that the arc passes the wall between y = 0 and y
  // = 1e-5, by only about 2.5e-12.
  constexpr double error = 1e-6;  // as files have it: by their normals alone the faces overlap
  const gp_Pnt centre(5 * std::cos(error), 5 * std::sin(error), 0);
  // The height of the bore at x = 4, about 4.9. The arc and the last line must both end there, or
  // the wire wouldn't close.
  const double top = centre.Y() + std::sqrt(5 * 5 - (4 - centre.X()) * (4 - centre.X()));
  const gp_Circ bore(gp_Ax2(centre, gp::DZ()), 5);
  const auto line = [](const gp_Pnt& from, const gp_Pnt& to) { return BRepBuilderAPI_MakeEdge(from, to).Edge(); };
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(bore, gp_Pnt(4, top, 0), gp::Origin()).Edge(),
                                  line(gp::Origin(), {0, 7, 0}), line({0, 7, 0}, {4, 7, 0}), line({4, 7, 0}, {4, top, 0}));
  TopoDS_Shape profile = BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), outline.Wire()).Shape();
  if (iIsVoid) {
    BRepBuilderAPI_MakeFace around(gp_Pln(gp::XOY()), -9, 9, -9, 9);
    // The outline runs clockwise, so it bounds a hole without being reversed.
    around.Add(outline.Wire());
    profile = around.Shape();
  }
  gp_Trsf turn;
  turn.SetRotation(gp::OZ(), iAngle);
  return BRepBuilderAPI_Transform(BRepPrimAPI_MakePrism(profile, gp_Vec(0, 0, 10)).Shape(), turn).Shape();
}

// A face on a cylinder whose border crosses itself. In the surface's parameters the first side,
// from (-1, 0) to (1, 4), and the third, from (1, 0) to (-0.5, 3), meet at (0, 2).
TopoDS_Shape MakeTwistedFace() {
  const Handle(Geom_CylindricalSurface) surface = new Geom_CylindricalSurface(gp::XOY(), 10);
  const gp_Pnt2d corners[] = {{-1, 0}, {1, 4}, {1, 0}, {-0.5, 3}};
  BRepBuilderAPI_MakeWire border;
  for (int corner = 0; corner < 4; corner++)
    border.Add(BRepBuilderAPI_MakeEdge(GCE2d_MakeSegment(corners[corner], corners[(corner + 1) % 4]).Value(), surface));
  const TopoDS_Face face = BRepBuilderAPI_MakeFace(surface, border.Wire());
  // The edges were made from curves in the surface's parameters alone, so their curves in space
  // have to be added.
  BRepLib::BuildCurves3d(face);
  return face;
}

// A closed spline curve round the z axis, extruded, with a hole along the same curve scaled down.
static TopoDS_Shape MakeSplineRing() {
  const auto outline = [](double iRadius) {
    const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, 9);
    for (int i = 1; i <= 9; i++) {
      // Three lobes: at steps of 40 degrees the cosine is 1 or -0.5, so a radius of 10 gives
      // points at 12 and 9.
      const double angle = i * 2 * M_PI / 9, radius = iRadius * (1 + 0.2 * std::cos(3 * angle));
      points->SetValue(i, {radius * std::cos(angle), radius * std::sin(angle), 0});
    }
    // The curve is periodic and closes by itself, so the first point isn't repeated at the end.
    GeomAPI_Interpolate interpolation(points, true, 1e-7);
    interpolation.Perform();
    return BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(interpolation.Curve())).Wire();
  };
  BRepBuilderAPI_MakeFace face(outline(10));
  // Both outlines run the same way round, and a hole has to run against the outer border.
  face.Add(TopoDS::Wire(outline(6).Reversed()));
  return BRepPrimAPI_MakePrism(face.Face(), gp_Vec(0, 0, 7)).Shape();
}

// Solids with faces that close on themselves, or sectors and cuts of such, each with its volume.
// The volume is 0 where no formula is given, as for the sphere zone, so it can't be compared
// there. The frustum shows the pattern: pi * 9 * (36 + 18 + 9) / 3 is height times R² + Rr + r²,
// for radii 6 and 3.
std::vector<SolidModel> ClosedFaceModels() {
  constexpr double pi = M_PI;
  // An axis along none of the coordinate axes, so that the primitives don't lie straight in space.
  const gp_Ax2 tilted(gp_Pnt(3, -2, 5), gp_Dir(1, 2, 3));
  std::vector<SolidModel> models = {
      {"cylinder", BRepPrimAPI_MakeCylinder(tilted, 5, 12).Shape(), pi * 25 * 12},
      {"cylinder sector", BRepPrimAPI_MakeCylinder(tilted, 5, 12, 1.5 * pi).Shape(), pi * 25 * 12 * 0.75},
      {"cone", BRepPrimAPI_MakeCone(tilted, 6, 0, 9).Shape(), pi * 36 * 9 / 3},
      {"cone frustum", BRepPrimAPI_MakeCone(tilted, 6, 3, 9).Shape(), pi * 9 * (36 + 18 + 9) / 3},
      {"sphere", BRepPrimAPI_MakeSphere(tilted, 7).Shape(), 4 * pi * 343 / 3},
      {"sphere zone", BRepPrimAPI_MakeSphere(tilted, 7, -0.5, 0.8).Shape(), 0},
      {"torus", BRepPrimAPI_MakeTorus(tilted, 10, 3).Shape(), 2 * pi * pi * 10 * 9},
      {"torus sector", BRepPrimAPI_MakeTorus(tilted, 10, 3, pi).Shape(), pi * pi * 10 * 9},
      {"drilled plate", MakeDrilledPlate(80, 20, 5, 4, 4), 80 * 20 * 5 - 4 * pi * 16 * 5},
      {"spline ring", MakeSplineRing(), 0},
      {"drilled sphere", Cut(MakeSphere({0, 0, 0}, 10), MakeCylinder({0, 0, -20}, 4, 40)), 4 * pi * std::pow(100 - 16, 1.5) / 3},
      {"crossed cylinders",
       BRepAlgoAPI_Common(MakeCylinder({0, 0, -10}, 5, 20),
                          BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-10, 0, 0), gp::DX()), 5, 20).Shape())
           .Shape(),
       16 * 125 / 3.0},
      {"hollow ball", Cut(MakeSphere({0, 0, 0}, 10), MakeSphere({1, 0, 0}, 6)), 4 * pi * (1000 - 216) / 3},
      {"ring groove",
       Cut(MakeCylinder({0, 0, 0}, 10, 20), BRepPrimAPI_MakeTorus(gp_Ax2(gp_Pnt(0, 0, 10), gp::DZ()), 10, 2).Shape()), 0},
  };
  return models;
}

TopoDS_Shape MakeRandomSolid(unsigned iSeed) {
  // The generator lives outside the rounds: a rejected solid is followed by new numbers, where
  // seeding again would repeat the same failure for ever.
  for (std::mt19937 random(iSeed);;) {
    // The engine's distributions differ between libraries, these don't.
    const auto between = [&](double iLow, double iHigh) { return iLow + (iHigh - iLow) * (random() / 4294967296.0); };
    const auto makePrimitive = [&]() -> TopoDS_Shape {
      const gp_Pnt place(between(-6, 6), between(-6, 6), between(-6, 6));
      // The z part is at least 0.1, so the direction can't have zero length, which the engine
      // refuses.
      const gp_Ax2 axes(place, gp_Dir(between(-1, 1), between(-1, 1), between(0.1, 1)));
      switch (random() % 5) {
        case 0:
          return BRepPrimAPI_MakeBox(axes, between(5, 15), between(5, 15), between(5, 15)).Shape();
        case 1:
          return BRepPrimAPI_MakeCylinder(axes, between(2, 7), between(5, 18)).Shape();
        case 2:
          // Half of the cones end in a tip. The other top radii stay below 2.5 and the base starts
          // at 3, so the two never agree, which the engine would refuse for a cone.
          return BRepPrimAPI_MakeCone(axes, between(3, 8), random() % 2 ? 0 : between(1, 2.5), between(5, 15)).Shape();
        case 3:
          return BRepPrimAPI_MakeSphere(axes, between(4, 9)).Shape();
        default:
          // The ring's radius is at least 6 and the tube's at most 4, so the torus can't run into
          // itself.
          return BRepPrimAPI_MakeTorus(axes, between(6, 9), between(1, 4)).Shape();
      }
    };
    TopoDS_Shape solid = makePrimitive();
    for (unsigned operations = 1 + random() % 3; operations > 0; operations--) {
      const TopoDS_Shape other = makePrimitive();
      switch (random() % 3) {
        case 0:
          solid = Fuse(solid, other);
          break;
        case 1:
          solid = Cut(solid, other);
          break;
        default:
          solid = BRepAlgoAPI_Common(solid, other).Shape();
      }
    }
    // The cheap tests come first and guard the later ones: a null or empty result never reaches
    // the volume. The bound of 1 drops slivers. A solid that falls apart into several pieces is
    // accepted.
    if (!solid.IsNull() && TopExp_Explorer(solid, TopAbs_SOLID).More() && IsValid(solid) && VolumeOf(solid) > 1) return solid;
  }
}

double VolumeOf(const TopoDS_Shape& iShape) {
  // Face by face about a point outside: about its own choice, the centre, the integration never ends when a face has no share.
  Bnd_Box box;
  BRepBndLib::Add(iShape, box, false);
  // Beyond the upper corner by 0.31 of the box's diagonal and a bit more, different in each
  // direction: a box from 0 to 10 gives about (13.8, 14.2, 15).
  const gp_Pnt outside = box.CornerMax().Translated(gp_Vec(box.CornerMin(), box.CornerMax()) * 0.31 + gp_Vec(0.7, 1.1, 1.9));
  double volume = 0;
  for (TopExp_Explorer face(iShape, TopAbs_FACE); face.More(); face.Next()) {
    BRepGProp_Face integrand(TopoDS::Face(face.Current()));
    BRepGProp_Domain domain(TopoDS::Face(face.Current()));
    // Each face adds the signed volume of the cone from the outside point to it. Faces turned
    // towards the point and away from it have opposite signs, and what remains is the enclosed
    // volume, so the shape has to be closed and its faces oriented consistently.
    volume += BRepGProp_VinertGK(integrand, domain, outside, 1e-7).Mass();
  }
  return volume;
}
double AreaOf(const TopoDS_Shape& iShape) {
  GProp_GProps properties;
  BRepGProp::SurfaceProperties(iShape, properties);
  return properties.Mass();
}
bool IsValid(const TopoDS_Shape& iShape) { return BRepCheck_Analyzer(iShape).IsValid(); }

// Tries five places across the face's parameter range and returns the first one strictly inside,
// with the normal there. For u from 0 to 10 and v from 0 to 20 these are (5, 9), (3, 9), (7, 9),
// (1, 9) and (9, 9). A narrow or pierced face can miss them all and gives nothing, so callers must
// check.
std::optional<FacePoint> FindPointInside(const TopoDS_Face& iFace) {
  const BRepAdaptor_Surface surface(iFace);
  double low[2], high[2];
  BRepTools::UVBounds(iFace, low[0], high[0], low[1], high[1]);
  for (const double ratio : {0.5, 0.3, 0.7, 0.1, 0.9}) {
    const gp_Pnt2d uv(low[0] + ratio * (high[0] - low[0]), low[1] + 0.45 * (high[1] - low[1]));
    if (BRepClass_FaceClassifier(iFace, uv, 1e-6).State() != TopAbs_IN) continue;
    gp_Pnt point;
    gp_Vec u, v;
    surface.D1(uv.X(), uv.Y(), point, u, v);
    // The surface's own normal ignores the face's orientation, so a reversed face needs the
    // opposite one.
    return FacePoint{point, (u ^ v).Normalized() * (iFace.Orientation() == TopAbs_REVERSED ? -1 : 1)};
  }
  return std::nullopt;
}
