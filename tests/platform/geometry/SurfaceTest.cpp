/*
 * Compares surfaces made from engine geometry with closed formulas for the same shapes. One table
 * supplies each surface with its formula and a part of its parameter range, and the tests for
 * evaluation, inversion, bounding boxes and outlines run through that table. Further tests take
 * what the table leaves out, such as poles where a derivative vanishes, endless and trimmed
 * surfaces, periodic splines and the arithmetic of limits. Formula and surface must agree on the
 * meaning of the parameters, which for several shapes are arc lengths and not angles.
 */
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>

#include "Fixture.h"

namespace {

// A surface, what it is in numbers, and the part of it to look at.
struct KnownSurface {
  std::string Name;
  ZorSurface* Surface;
  int Type;
  // Written in the parameters that ZorSurface uses, which can differ from those of the Geom
  // surface it was made from.
  std::function<ZorMathPoint(double, double)> Form;
  // Keeps clear of poles, apexes and seams, so that a point has one pair of parameters. The
  // sphere's V runs from -8 to 7 while its poles lie at 9.42 either way.
  ZorSurLimits Part;
  // Wider for the spline, 0.01, and for offset, extrusion and revolution, 0.05, whose boxes may be
  // looser.
  double BoxSlack = 1e-3;  // of the diagonal
};

// The unit frame at (1, 2, 3), or its mirror image with y turned round.
gp_Ax3 FrameAt(bool iIsMirrored = false) {
  gp_Ax3 frame(gp_Pnt(1, 2, 3), gp_Dir(0, 0, 1), gp_Dir(1, 0, 0));
  if (iIsMirrored) frame.YReverse();
  return frame;
}
ZorMathPoint Place(double iX, double iY, double iZ) { return {1 + iX, 2 + iY, 3 + iZ}; }

}  // namespace

class Surfaces : public GeometryTest {
 protected:
  ZorSurface* Make(Geom_Surface* iSurface) { return Factory->CreateEngineSurface(MakeEngineRef(iSurface)); }

  std::vector<KnownSurface> MakeSurfaces() {
    const double slope = 0.3;
    TColgp_Array2OfPnt poles(1, 3, 1, 2);
    // The Bezier factors at u = 0.5 are 0.25, 0.5 and 0.25, so the middle row at height 6 gives a
    // height of 3, as 12 * u * (1 - u) does.
    for (int u = 0; u < 3; u++)
      for (int v = 0; v < 2; v++) poles(u + 1, v + 1) = gp_Pnt(5 * u, 8 * v, u == 1 ? 6 : 0);
    const auto round = [](double radius, double angle, double height) {
      return Place(radius * std::cos(angle), radius * std::sin(angle), height);
    };
    // Cylinder, cone, sphere and torus measure U along the circle at their radius, so a U of 25 on
    // the cylinder of radius 5 is an angle of 5 radians. A cone of radius 0 has no such length and
    // takes U as the angle, and a radius of 1e-16 must be treated alike, or u / radius would
    // explode. Offset, extrusion and revolution keep the radians of the engine. The cone's V is a
    // length along the slant: at V = -8 the radius is 4 - 8 * 0.296 = 1.64, short of the apex.
    return {
        {"plane", Make(new Geom_Plane(FrameAt())), ZorType::Plane, [](double u, double v) { return Place(u, v, 0); },
         ZorSurLimits({-3, -5}, {7, 9})},
        {"mirrored plane", Make(new Geom_Plane(FrameAt(true))), ZorType::Plane,
         [](double u, double v) { return Place(u, -v, 0); }, ZorSurLimits({-3, -5}, {7, 9})},
        {"cylinder", Make(new Geom_CylindricalSurface(FrameAt(), 5)), ZorType::Cylinder,
         [=](double u, double v) { return round(5, u / 5, v); }, ZorSurLimits({4, -5}, {25, 9})},
        {"mirrored cylinder", Make(new Geom_CylindricalSurface(FrameAt(true), 5)), ZorType::Cylinder,
         [=](double u, double v) { return round(5, -u / 5, v); }, ZorSurLimits({4, -5}, {25, 9})},
        {"cone", Make(new Geom_ConicalSurface(FrameAt(), slope, 4)), ZorType::Cone,
         [=](double u, double v) { return round(4 + v * std::sin(slope), u / 4, v * std::cos(slope)); },
         ZorSurLimits({1, -8}, {11, 9})},
        {"cone that narrows", Make(new Geom_ConicalSurface(FrameAt(), -slope, 4)), ZorType::Cone,
         [=](double u, double v) { return round(4 - v * std::sin(slope), u / 4, v * std::cos(slope)); },
         ZorSurLimits({1, -8}, {11, 9})},
        {"cone from its apex", Make(new Geom_ConicalSurface(FrameAt(), slope, 0)), ZorType::Cone,
         [=](double u, double v) { return round(v * std::sin(slope), u, v * std::cos(slope)); }, ZorSurLimits({1, 2}, {5, 9})},
        // Files hold apexes like this one, of a radius that is only noise.
        {"cone from an apex almost", Make(new Geom_ConicalSurface(FrameAt(), slope, 1e-16)), ZorType::Cone,
         [=](double u, double v) { return round(v * std::sin(slope), u, v * std::cos(slope)); }, ZorSurLimits({1, 2}, {5, 9})},
        {"sphere", Make(new Geom_SphericalSurface(FrameAt(), 6)), ZorType::Sphere,
         [=](double u, double v) { return round(6 * std::cos(v / 6), u / 6, 6 * std::sin(v / 6)); },
         ZorSurLimits({1, -8}, {35, 7})},
        {"torus", Make(new Geom_ToroidalSurface(FrameAt(), 10, 3)), ZorType::Torus,
         [=](double u, double v) { return round(10 + 3 * std::cos(v / 3), u / 10, 3 * std::sin(v / 3)); },
         ZorSurLimits({5, 1}, {50, 17})},
        {"spline", Make(new Geom_BezierSurface(poles)), ZorType::NurbsSurface,
         [](double u, double v) { return ZorMathPoint(10 * u, 8 * v, 12 * u * (1 - u)); }, ZorSurLimits({0.1, 0.2}, {0.9, 0.7}),
         0.01},
        {"offset", Make(new Geom_OffsetSurface(new Geom_CylindricalSurface(FrameAt(), 5), 2)), ZorType::OffsetSurface,
         [=](double u, double v) { return round(7, u, v); }, ZorSurLimits({1, -5}, {4, 9}), 0.05},
        {"extrusion", Make(new Geom_SurfaceOfLinearExtrusion(new Geom_Circle(FrameAt().Ax2(), 5), gp_Dir(0, 0.6, 0.8))),
         ZorType::Surface, [=](double u, double v) { return round(5, u, 0) + ZorMathVector(0, 0.6 * v, 0.8 * v); },
         ZorSurLimits({1, -5}, {4, 9}), 0.05},
        {"revolution",
         Make(new Geom_SurfaceOfRevolution(new Geom_Circle(gp_Ax2(gp_Pnt(11, 2, 3), gp_Dir(0, -1, 0), gp_Dir(1, 0, 0)), 3),
                                           FrameAt().Axis())),
         ZorType::Surface, [=](double u, double v) { return round(10 + 3 * std::cos(v), u, 3 * std::sin(v)); },
         ZorSurLimits({0.5, 0.3}, {5, 5.7}), 0.05},
    };
  }
};

TEST_F(Surfaces, EvaluateAndInvert) {
  for (const KnownSurface& known : MakeSurfaces()) {
    SCOPED_TRACE(known.Name);
    ZorSurface& surface = *known.Surface;
    // Planes, cylinders and cones have no end of their own, so the check of IsInfinite below
    // depends on this.
    surface.SetLimits(known.Part);
    EXPECT_EQ(surface.GetTypeCode(), known.Type);
    EXPECT_FALSE(surface.IsInfinite());
    for (int i = 0; i < 30; i++) {
      const ZorSurParam at = known.Part.GetParam(Between(0, 1), Between(0, 1));
      ZorSurEvalLocal local;
      ASSERT_TRUE(surface.Eval(at, 15, local));
      ExpectNear(local.Point, known.Form(at.U, at.V), 1e-9);
      // A ten-thousandth of the part in each direction suits lengths as well as radians.
      const ZorSurParam step{1e-4 * (known.Part.GetHigh().U - known.Part.GetLow().U),
                             1e-4 * (known.Part.GetHigh().V - known.Part.GetLow().V)};
      const auto form = [&](int u, int v) { return known.Form(at.U + u * step.U, at.V + v * step.V); };
      const ZorMathVector alongU = (form(1, 0) - form(-1, 0)) / (2 * step.U), alongV = (form(0, 1) - form(0, -1)) / (2 * step.V);
      ExpectNear(local.U, alongU, 1e-5 * alongU.Norm());
      ExpectNear(local.V, alongV, 1e-5 * alongV.Norm());
      // The order U then V fixes the side of the normal, so a mirrored surface has to answer with
      // the opposite one.
      ExpectNear(local.Normal, ZorMathDirection(alongU ^ alongV), 1e-5);
      // Written as a difference of two differences because points subtract to vectors. The 1 in
      // the tolerance leaves room where the second derivative is 0, as on a plane.
      ExpectNear(local.UU, ((form(1, 0) - form(0, 0)) - (form(0, 0) - form(-1, 0))) / (step.U * step.U),
                 1e-4 * (1 + local.UU.Norm()));
      ExpectNear(local.VV, ((form(0, 1) - form(0, 0)) - (form(0, 0) - form(0, -1))) / (step.V * step.V),
                 1e-4 * (1 + local.VV.Norm()));
      ExpectNear(local.UV, ((form(1, 1) - form(1, -1)) - (form(-1, 1) - form(-1, -1))) / (4 * step.U * step.V),
                 1e-4 * (1 + local.UV.Norm()));

      ZorSurParam found;
      ASSERT_EQ(surface.GetParam(local.Point, found), 1) << at.U << " " << at.V;
      EXPECT_NEAR(found.U, at.U, 1e-6);
      EXPECT_NEAR(found.V, at.V, 1e-6);
      // A point counts as on the surface at 0.0005 from it and no longer at 0.002, so the
      // tolerance lies in between.
      EXPECT_EQ(surface.GetParam(local.Point + local.Normal * 0.0005, found), 1);
      EXPECT_EQ(surface.GetParam(local.Point - local.Normal * 0.002, found), 0);
    }
  }
}

// Without limits of its own, as faces have them.
TEST_F(Surfaces, PlacesOnAnEndlessExtrusionAreFound) {
  TColgp_Array1OfPnt poles(1, 3);
  // x is 10 + 20 * u and rises steadily, so a point belongs to one U and the parameters can be
  // compared below. The curve dips to z = -25 at u = 0.5.
  for (const int i : {1, 2, 3}) poles(i) = gp_Pnt(10 * i, 0, i == 2 ? -50 : 0);
  const ZorSurface* const surface = Make(new Geom_SurfaceOfLinearExtrusion(new Geom_BezierCurve(poles), gp::DY()));
  for (int i = 0; i < 100; i++) {
    const ZorSurParam at{Between(0, 1), Between(-100, 100)};
    ZorSurParam found;
    ASSERT_EQ(surface->GetParam(surface->EvalPoint(at), found), 1) << at.U << " " << at.V;
    EXPECT_NEAR(found.U, at.U, 1e-6);
    EXPECT_NEAR(found.V, at.V, 1e-6);
  }
}

TEST_F(Surfaces, BoxesAreTight) {
  for (const KnownSurface& known : MakeSurfaces()) {
    SCOPED_TRACE(known.Name);
    known.Surface->SetLimits(known.Part);
    // Shows that the box follows the piece asked for and not the limits of the surface. For the
    // cylinder, U goes from 4 + 0.3 * 21 = 10.3 to 4 + 0.5 * 21 = 14.5.
    const ZorSurLimits small(known.Part.GetParam(0.3, 0.6), known.Part.GetParam(0.5, 0.7));
    for (const ZorSurLimits& part : {known.Part, small}) {
      ZorMathBox samples;
      for (int u = 0; u <= 200; u++)
        for (int v = 0; v <= 200; v++) {
          const ZorSurParam at = part.GetParam(u / 200.0, v / 200.0);
          samples.AddInside(known.Form(at.U, at.V));
        }
      ExpectTightBox(known.Surface->ComputeBox(part), samples, known.BoxSlack);
    }
    EXPECT_TRUE(known.Surface->GetBoundingBox().IsContaining(known.Surface->ComputeBox(small), 1e-9));
  }
}

TEST_F(Surfaces, ReachNoFartherThanTheirOutline) {
  for (const KnownSurface& known : MakeSurfaces()) {
    SCOPED_TRACE(known.Name);
    const ZorSurLimits small(known.Part.GetParam(0.3, 0.6), known.Part.GetParam(0.5, 0.7));
    for (const ZorSurLimits& part : {known.Part, small}) {
      const ZorOutline outline = ZorFindOutline(known.Surface, part);
      std::vector<ZorMathPoint> samples, border;
      for (int u = 0; u <= 50; u++)
        for (int v = 0; v <= 50; v++) {
          const ZorSurParam at = part.GetParam(u / 50.0, v / 50.0);
          samples.push_back(known.Form(at.U, at.V));
          if (u % 50 == 0 || v % 50 == 0) border.push_back(samples.back());
        }
      // A place off the surface could lie far out and make the reach check pass for nothing.
      for (const ZorOutline::Place& place : outline.Places)
        ExpectNear(place.Point, known.Form(place.Param.U, place.Param.V), 1e-9);
      ExpectReach(samples, outline, border);
      const ZorOutlineBall ball = ZorFindBall(known.Surface);
      for (const ZorMathPoint& sample : samples)
        EXPECT_TRUE(ball.Radius < 0 || sample.DistanceTo(ball.Centre) < ball.Radius + 1e-9);
    }
  }
}

TEST_F(Surfaces, NormalsAtPoles) {
  struct Pole {
    std::string Name;
    ZorSurface* Surface;
    ZorSurParam At;
    ZorMathVector Normal;
  };
  const double slope = 0.3;
  // A spline patch whose side v = 1 has shrunk to a point.
  TColgp_Array2OfPnt poles(1, 2, 1, 2);
  poles(1, 1) = gp_Pnt(0, 0, 0);
  poles(2, 1) = gp_Pnt(4, 0, 0);
  poles(1, 2) = poles(2, 2) = gp_Pnt(2, 5, 0);
  // At these points the derivative along U is zero, so the normal cannot come from the cross
  // product of the two first derivatives. At the apex it depends on U: at U = 0 it leans outwards
  // along x and down. The poles of the sphere lie at V = 6 * pi / 2 = 3 * pi.
  for (const Pole& pole : {
           Pole{"north", Make(new Geom_SphericalSurface(FrameAt(), 6)), {4, 3 * ZorPI}, {0, 0, 1}},
           Pole{"south", Make(new Geom_SphericalSurface(FrameAt(), 6)), {4, -3 * ZorPI}, {0, 0, -1}},
           Pole{"inside out", Make(new Geom_SphericalSurface(FrameAt(true), 6)), {4, 3 * ZorPI}, {0, 0, -1}},
           Pole{"apex", Make(new Geom_ConicalSurface(FrameAt(), slope, 0)), {0, 0}, {std::cos(slope), 0, -std::sin(slope)}},
           Pole{"triangle", Make(new Geom_BezierSurface(poles)), {0.3, 1}, {0, 0, 1}},
       }) {
    SCOPED_TRACE(pole.Name);
    ZorSurLimits limits = pole.Surface->GetLimits();
    // The cone runs on without end past its apex, so it gets limits that begin there.
    if (pole.Name == "apex") limits = ZorSurLimits({0, 0}, {6, 5});
    pole.Surface->SetLimits(limits);
    ZorMathDirection normal;
    ASSERT_TRUE(pole.Surface->GetNormal(pole.At, normal));
    ExpectNear(normal, pole.Normal, 1e-9);
  }
  // The poles now differ along u alone, so the derivative along v is zero throughout and there is
  // no normal to find.
  for (int u : {1, 2})
    for (int v : {1, 2}) poles(u, v) = gp_Pnt(u, u, 0);  // a line all over
  ZorMathDirection normal;
  EXPECT_FALSE(Make(new Geom_BezierSurface(poles))->GetNormal({0.5, 0.5}, normal));
}

TEST_F(Surfaces, FiguresOfSimpleOnes) {
  ZorPlane* const mirrored = static_cast<ZorPlane*>(Make(new Geom_Plane(FrameAt(true))));
  const ZorMathPlane plane = mirrored->GetMathPlane();
  ExpectNear(plane.GetNormal(), {0, 0, -1}, 1e-15);
  ExpectNear(plane.EvalPoint(2, 3), mirrored->EvalPoint({2, 3}), 1e-12);

  const ZorMathPlane tilted(ZorMathPoint(1, 2, 3), ZorMathVector(1, 1, 0), ZorMathVector(0, 0, 1));
  ZorPlane* const made = Factory->CreatePlane(tilted);
  ExpectNear(made->EvalPoint({4, 5}), tilted.EvalPoint(4, 5), 1e-12);
  EXPECT_TRUE(made->IsInfinite());
  EXPECT_TRUE(Factory->CreatePoint(made, made->GetLimits().GetLow())->IsInfinite());

  const auto* const cone = static_cast<ZorQuadric*>(Make(new Geom_ConicalSurface(FrameAt(), -0.3, 4)));
  EXPECT_DOUBLE_EQ(cone->GetRadius(), 4);
  EXPECT_DOUBLE_EQ(cone->GetHalfAngle(), -0.3);
  EXPECT_TRUE(cone->IsClosedU() && !cone->IsClosedV());

  const auto* const offset = static_cast<ZorOffsetSurface*>(Make(new Geom_OffsetSurface(new Geom_Plane(FrameAt()), 2)));
  EXPECT_DOUBLE_EQ(offset->GetOffset(), 2);
  ASSERT_EQ(offset->GetBaseSurface()->GetTypeCode(), ZorType::Plane);
  ExpectNear(offset->EvalPoint({4, 5}) - offset->GetBaseSurface()->EvalPoint({4, 5}), {0, 0, 2}, 1e-12);
  const int before = Factory->GetNumberOfObjects();
  // Mode 1 also takes the base plane, which nothing else uses, hence two objects fewer. The cast
  // is needed because offset points to const.
  Factory->Remove(const_cast<ZorOffsetSurface*>(offset), 1);
  EXPECT_EQ(Factory->GetNumberOfObjects(), before - 2);
}

TEST_F(Surfaces, TrimmedOnesKeepTheirLimits) {
  const Handle(Geom_Surface) cylinder = new Geom_CylindricalSurface(FrameAt(), 5);
  // The engine trims in radians, from 1 to 1 + pi, and at radius 5 this becomes U from 5 to 20.7.
  // V is a length and stays as it is.
  ZorSurface* const half = Make(new Geom_RectangularTrimmedSurface(cylinder, 1.0, 1 + ZorPI, -2.0, 4.0));
  EXPECT_EQ(half->GetTypeCode(), ZorType::Cylinder);
  EXPECT_TRUE(half->GetLimits().IsContaining(ZorSurLimits({5, -2}, {5 + 5 * ZorPI, 4}), 1e-9));
  EXPECT_FALSE(half->GetLimits().IsContaining(ZorSurParam{4.9, 0}));
  const ZorSurLimits most = half->GetMaxLimits();
  EXPECT_NEAR(most.GetHigh().U - most.GetLow().U, 10 * ZorPI, 1e-9);
  EXPECT_TRUE(most.IsContaining(half->GetLimits(), 1e-9));
}

TEST_F(Surfaces, SplinesWithManySpansAndPeriods) {
  // A wavy tube, closed and periodic in u.
  constexpr int around = 12, along = 6;
  TColgp_Array2OfPnt poles(1, around, 1, along);
  for (int u = 0; u < around; u++)
    for (int v = 0; v < along; v++) {
      const double angle = Zor2PI * u / around, radius = 20 + 5 * (v % 2) + 3 * (u % 2);
      poles(u + 1, v + 1) = gp_Pnt(radius * std::cos(angle), radius * std::sin(angle), 15 * v);
    }
  // Periodic in u, 13 single knots go with 12 poles. In v the times add up to 4 + 1 + 1 + 4 = 10,
  // which is 6 poles + degree 3 + 1.
  TColStd_Array1OfReal knotsU(1, around + 1), knotsV(1, along - 2);
  TColStd_Array1OfInteger timesU(1, around + 1), timesV(1, along - 2);
  timesU.Init(1);
  timesV.Init(1);
  timesV(1) = timesV(along - 2) = 4;
  for (int i = 0; i <= around; i++) knotsU(i + 1) = i;
  for (int i = 0; i < along - 2; i++) knotsV(i + 1) = i * i;
  ZorSurface* const tube = Make(new Geom_BSplineSurface(poles, knotsU, knotsV, timesU, timesV, 3, 3, true, false));
  EXPECT_TRUE(tube->IsClosedU());
  for (int i = 0; i < 100; i++) {
    const ZorSurParam first{Between(0, 12), Between(0, 9)};
    const ZorSurLimits part(first, {first.U + Between(0.1, 8), Between(first.V, 9)});  // also over the seam
    ZorMathBox samples;
    for (int u = 0; u <= 40; u++)
      for (int v = 0; v <= 40; v++) samples.AddInside(tube->EvalPoint(part.GetParam(u / 40.0, v / 40.0)));
    const ZorMathBox box = tube->ComputeBox(part);
    EXPECT_TRUE(box.IsContaining(samples, 1e-9));
    // Beyond U = 12 the part runs over the seam, and there the box has to hold the samples but may
    // be wider.
    if (part.GetHigh().U <= 12) ExpectTightBox(box, samples, 0.02);

    const ZorMathPoint point = tube->EvalPoint(first);
    ZorSurParam found;
    ASSERT_EQ(tube->GetParam(point, found), 1);
    // Compared as points, because on the seam U = 0 and U = 12 name the same place.
    ExpectNear(tube->EvalPoint(found), point, 1e-9);
  }
}

TEST_F(Surfaces, LimitsJoinAndIntersect) {
  // The corners of first come in falling order in U, 4 before 1, and have to be sorted.
  const ZorSurLimits first({4, 0}, {1, 2}), second({3, 1}, {9, 5}), apart({10, 0}, {11, 1});
  double lowU, highU, lowV, highV;
  first.GetExtremities(lowU, highU, lowV, highV);
  EXPECT_EQ((std::vector{lowU, highU, lowV, highV}), (std::vector<double>{1, 4, 0, 2}));
  EXPECT_TRUE(first.IsIntersecting(second));
  EXPECT_FALSE(second.IsIntersecting(apart));
  // The gap in U runs from 9 to 10, so a tolerance of 1 closes it.
  EXPECT_TRUE(second.IsIntersecting(apart, 1));
  // Default limits are empty, and even a tolerance of 100 does not make them meet or lie within
  // others.
  EXPECT_FALSE(first.IsIntersecting(ZorSurLimits(), 100));
  EXPECT_FALSE(first.IsContaining(ZorSurLimits(), 100));

  ZorSurLimits common = first, joined;
  EXPECT_TRUE(common.SetToIntersection(second));
  EXPECT_EQ(common.GetLow(), (ZorSurParam{3, 1}));
  EXPECT_EQ(common.GetHigh(), (ZorSurParam{4, 2}));
  joined.SetToUnion(first);
  joined.SetToUnion(second);
  EXPECT_TRUE(joined.IsContaining(first) && joined.IsContaining(second));
  EXPECT_EQ(joined.GetHigh(), (ZorSurParam{9, 5}));
  // The U ranges 3 to 4 and 10 to 11 do not meet. The call says so and leaves the limits empty, so
  // the earlier range is lost.
  EXPECT_FALSE(common.SetToIntersection(apart));
  EXPECT_TRUE(common.IsEmpty());
}
