/*
 * Fits NURBS curves to curves in space and on surfaces, and checks the gap, the ends, the joints
 * and the bounds on degree and arcs. Make creates the operator, the tests set their options on it
 * before Run, and the result is read afterwards. FindWorstGap compares both curves at equal
 * parameters, so a result of the right shape that runs at another pace fails as well.
 */
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Circle.hxx>
#include <Geom2d_Ellipse.hxx>
#include <Geom2d_Line.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_OffsetCurve.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>

#include "curves/ZorCrvFittingToNurbsCrv.h"
#include "support/Operators.h"

namespace {

using Fitting = std::unique_ptr<ZorCrvFittingToNurbsCrv>;

struct Case {
  std::string Name;
  ZorCurve* Curve;
  // Degree expected of the spline fitted to a curve in space. Results in space for curves on
  // surfaces are held to 5 instead: the line on the cylinder is a line in the parameters but a
  // helix in space, which degree 1 cannot follow.
  int Degree;
};

class CurveFitting : public Operators {
 protected:
  ZorCurve* Wrap(const Handle(Geom_Curve) & iCurve, double iLow, double iHigh) const {
    return Factory->CreateEngineCurve(ZorEngineRef(iCurve.get()), {iLow, iHigh});
  }
  ZorPCurve* WrapOn(const Handle(Geom_Surface) & iSurface, const Handle(Geom2d_Curve) & iCurve, double iLow, double iHigh) const {
    return Factory->CreateEnginePCurve(ZorEngineRef(iCurve.get()), Factory->CreateEngineSurface(ZorEngineRef(iSurface.get())),
                                       {iLow, iHigh});
  }
  // An arc that goes on along its tangent and ends in a kink, with a pace that jumps where the line begins.
  static Handle(Geom_BSplineCurve) MakeProfile() {
    // The cosine of 45 degrees, the middle weight that turns three poles at a right angle into an
    // exact quarter circle.
    const double half = std::sqrt(0.5);
    TColgp_Array1OfPnt poles(1, 7);
    // Arcs take poles 1 to 3, 3 to 5 and 5 to 7. At (0, 10, 0) the poles on both sides lie along
    // -X, so the joint is smooth, but the speed jumps from about 14 to 40. At (-40, 10, 0) the way
    // turns from -X to (0, 10, 5), a right angle.
    const gp_Pnt places[] = {{10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {-20, 10, 0}, {-40, 10, 0}, {-40, 20, 5}, {-40, 30, 5}};
    TColStd_Array1OfReal weights(1, 7), knots(1, 4);
    TColStd_Array1OfInteger multiplicities(1, 4);
    for (int i = 0; i < 7; i++) {
      poles(i + 1) = places[i];
      weights(i + 1) = i == 1 ? half : 1;
    }
    // Knots 0, 1, 2, 3 get multiplicities 3, 2, 2, 3. Their sum of 10 has to equal the 7 poles
    // plus degree 2 plus 1. An inner multiplicity of 2 lets the derivative jump at the joints.
    for (int i = 0; i < 4; i++) {
      knots(i + 1) = i;
      multiplicities(i + 1) = i % 3 == 0 ? 3 : 2;
    }
    return new Geom_BSplineCurve(poles, weights, knots, multiplicities, 2);
  }

  // The operator comes back before it has run, so that callers can still set bounds on it. With
  // iRational at 0 the result must do without weights.
  Fitting Make(ZorCurve* iCurve, double iTolerance, int iRational = 0) const {
    return Fitting(ZorCreateCrvFittingToNurbsCrv(Factory, nullptr, iCurve, {}, iTolerance, iRational, 1));
  }

  const gp_Ax2 Frame{gp_Pnt(1, 2, 3), gp_Dir(1, 1, 1)};
};

// Takes 2001 samples, with the limits themselves as first and last. A gap between two samples goes
// unseen.
double FindWorstGap(const ZorCurve* iFirst, const ZorCurve* iSecond, const ZorCrvLimits& iLimits) {
  double worst = 0;
  for (int i = 0; i <= 2000; i++) {
    ZorCrvParam param;
    param.SetParam(i / 2000.0, iLimits);
    worst = std::max(worst, iFirst->EvalPoint(param.GetValue()).DistanceTo(iSecond->EvalPoint(param.GetValue())));
  }
  return worst;
}

}  // namespace

TEST_F(CurveFitting, StaysWithinTheToleranceAtEqualParameters) {
  const Handle(Geom_Ellipse) ellipse = new Geom_Ellipse(Frame, 30, 8);
  const Handle(Geom_Circle) circle = new Geom_Circle(Frame, 25);
  const Handle(Geom_Surface) cylinder = new Geom_CylindricalSurface(gp_Ax3(Frame), 12);
  const Handle(Geom_Surface) sphere = new Geom_SphericalSurface(gp_Ax3(Frame), 12);
  // Some ranges run over the start of a closed curve: 5 to 8 on the circle and 1 to 7 on the
  // sphere pass 2 PI, about 6.28, where the parameters begin again.
  const Case cases[] = {
      {"line", MakeLine({0, 0, 0}, {3, 4, 12}), 1},
      {"circle", Wrap(circle, 0, Zor2PI), 5},
      {"arc over the start of its circle", Wrap(circle, 5, 8), 5},
      {"ellipse", Wrap(ellipse, 0, Zor2PI), 5},
      {"offset ellipse", Wrap(new Geom_OffsetCurve(ellipse, 2, gp_Dir(1, 1, 1)), 0, Zor2PI), 5},
      {"rational spline", Wrap(GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(circle, 0, 4)), 0, 4), 5},
      {"closed rational spline over its start", Wrap(GeomConvert::CurveToBSplineCurve(circle), 5, 8), 5},
      {"arc, line and kink", Wrap(MakeProfile(), 0, 3), 5},
      {"line on a cylinder", WrapOn(cylinder, new Geom2d_Line(gp_Pnt2d(1, 2), gp_Dir2d(0.1, 1)), 0, 30), 1},
      {"ellipse on a cylinder", WrapOn(cylinder, new Geom2d_Ellipse(gp_Ax22d(), 2, 1), 0, Zor2PI), 5},
      {"circle on a sphere", WrapOn(sphere, new Geom2d_Circle(gp_Ax22d(gp_Pnt2d(1, 0.6), gp_Dir2d(1, 0)), 0.5), 1, 7), 5},
  };
  for (const Case& one : cases)
    for (const double tolerance : {0.1, 1e-3, 1e-5})
      for (const bool isInSpace : {false, true}) {
        SCOPED_TRACE(one.Name + " within " + std::to_string(tolerance) + (isInSpace ? " in space" : ""));
        const Fitting fitting = Make(one.Curve, tolerance);
        if (isInSpace) fitting->Request3DResult();
        ASSERT_EQ(fitting->Run(), 0);
        ZorCurve* const fitted = isInSpace ? fitting->Get3DResult() : fitting->GetResult();
        ASSERT_TRUE(fitted);
        const ZorCrvLimits limits = one.Curve->GetLimits();
        EXPECT_LE(FindWorstGap(one.Curve, fitted, limits), tolerance);
        // The limits are compared exactly, the points at the ends within 1e-9: the range is taken
        // over as it is, while points are computed.
        EXPECT_EQ(fitted->GetLimits().GetLow().GetValue(), limits.GetLow().GetValue());
        EXPECT_EQ(fitted->GetLimits().GetHigh().GetValue(), limits.GetHigh().GetValue());
        for (const ZorCrvParam& end : {limits.GetLow(), limits.GetHigh()})
          ExpectNear(fitted->EvalPoint(end.GetValue()), one.Curve->EvalPoint(end.GetValue()), 1e-9);
        // A curve on a surface is answered on that same surface unless a result in space was
        // requested. In the other cases the result must be a spline without weights.
        const auto* const pCurve = dynamic_cast<const ZorPCurve*>(one.Curve);
        if (pCurve && !isInSpace) {
          ASSERT_TRUE(dynamic_cast<ZorPCurve*>(fitted));
          EXPECT_EQ(static_cast<ZorPCurve*>(fitted)->GetSurface(), pCurve->GetSurface());
        } else {
          const auto* const spline = dynamic_cast<const ZorNurbsCurve*>(fitted);
          ASSERT_TRUE(spline);
          EXPECT_FALSE(spline->IsRational());
          EXPECT_EQ(spline->GetKnots().GetDegree(), pCurve ? 5 : one.Degree);
        }
      }
}

// Joints that were smooth are smooth, and a kink stays one.
TEST_F(CurveFitting, KeepsTangentsAtJoints) {
  ZorCurve* const profile = Wrap(MakeProfile(), 0, 3);
  const Fitting fitting = Make(profile, 0.01);
  ASSERT_EQ(fitting->Run(), 0);
  // Measures the angle between the tangents just before and just after a joint. Their lengths are
  // left out because the speed jumps at parameter 1 in the profile itself.
  const auto turnAt = [&](const ZorCurve* curve, double param) {
    const auto tangent = [&](double at) {
      return curve->Eval(curve->CreateParam(at), ZorCrvEvalCommand::EvalFirstDerivative).First;
    };
    return tangent(param - 1e-9).GetAngleTo(tangent(param + 1e-9));
  };
  EXPECT_NEAR(turnAt(fitting->GetResult(), 1), 0, 1e-6);
  EXPECT_NEAR(turnAt(fitting->GetResult(), 2), turnAt(profile, 2), 1e-6);
}

TEST_F(CurveFitting, KeepsToItsBounds) {
  ZorCurve* const circle = Wrap(new Geom_Circle(Frame, 25), 0, Zor2PI);
  // Bounds for one fit, and whether a curve within them exists. To match derivatives up to order k
  // at both ends an arc needs degree 2k + 1: 3 for continuity 1 and 5 for continuity 2. So degree
  // 4 with continuity 2, and 2 with 1, fail even with 500 arcs. Degree 4 with continuity 1 is held
  // to the count for cubics, and 17 arcs are fewer than 17.9.
  struct Bounds {
    int Degree, Continuity, Arcs;
    bool CanBeKept;
  };
  // A quintic arc errs by r h^6 / 46080: 0.001 asks for at least 5.6 arcs, so 6. A cubic one errs by r h^4 / 384: at least 17.9.
  const Bounds cases[] = {{5, 2, 6, true},    {5, 1, 5, false},   {3, 1, 19, true}, {4, 1, 17, false},
                          {4, 2, 500, false}, {2, 1, 500, false}, {9, 2, 100, true}};
  for (const Bounds& bounds : cases) {
    const Fitting fitting = Make(circle, 0.001);
    fitting->SetMaxDegree(bounds.Degree);
    fitting->SetSideContinuity(bounds.Continuity);
    fitting->SetMaxArcs(bounds.Arcs);
    SCOPED_TRACE("degree " + std::to_string(bounds.Degree) + ", " + std::to_string(bounds.Arcs) + " arcs");
    // Where the bounds cannot be kept Run answers 1 and leaves no result, not even the best one
    // within the bounds.
    EXPECT_EQ(fitting->Run(), bounds.CanBeKept ? 0 : 1);
    const auto* const fitted = dynamic_cast<const ZorNurbsCurve*>(fitting->GetResult());
    ASSERT_EQ(fitted != nullptr, bounds.CanBeKept);
    if (!fitted) continue;
    EXPECT_LE(fitted->GetKnots().GetDegree(), bounds.Degree);
    EXPECT_LE(fitted->GetKnots().GetNumberOfArcs(), bounds.Arcs);
    EXPECT_LE(FindWorstGap(circle, fitted, circle->GetLimits()), 0.001);
  }
}

TEST_F(CurveFitting, AnswersWhatFitsItself) {
  ZorCurve* const rational = Wrap(MakeProfile(), 0, 3);
  // Tells whether the very input curve comes back. The profile has weights, degree 2 and 3 arcs,
  // so it fits itself if weights are allowed and the bounds reach 2 and 3. The refusals below
  // forbid weights, stop at degree 1 or stop at 2 arcs.
  const auto isKept = [&](int isRationalAllowed, int degree, int arcs) {
    const Fitting fitting = Make(rational, 0.001, isRationalAllowed);
    fitting->SetMaxDegree(degree);
    fitting->SetMaxArcs(arcs);
    // The answer of Run can be ignored: a failed fit leaves null, which is not the input curve
    // either.
    fitting->Run();
    return fitting->GetResult() == rational;
  };
  EXPECT_TRUE(isKept(1, 2, 3));
  EXPECT_FALSE(isKept(0, 25, 0));
  EXPECT_FALSE(isKept(1, 1, 0));
  EXPECT_FALSE(isKept(1, 25, 2));
}
