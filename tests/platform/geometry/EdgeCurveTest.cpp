/*
 * Checks edge curves, which join several curves along one edge and convert parameters between
 * them. The fixture makes one circular arc in different paces and senses, and ExpectConversions
 * takes points from each of the given curves to each other one and compares the places. The first
 * member is the reference: the edge curve runs with it, and orientations are told relative to it.
 * Further tests cover shorter members, seams, refused input and the points made on such curves;
 * the last one is about piecewise linear laws.
 */
#include <Geom2d_Circle.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <gp_Circ2d.hxx>

#include "Fixture.h"
#include "geometry/ZorLaw.h"
#include "system/ZorError.h"

class EdgeCurves : public GeometryTest {
 protected:
  static constexpr double Radius = 10;

  // Arcs of one circle, from angle 0 on.
  ZorCurve* Make(const Handle(Geom_Curve) & iCurve) {
    // Takes the engine's own range as limits, which for a trimmed arc is 0 to its angle.
    return Factory->CreateEngineCurve(MakeEngineRef(iCurve), {iCurve->FirstParameter(), iCurve->LastParameter()});
  }
  static Handle(Geom_Curve) Arc(double iAngle) {
    return new Geom_TrimmedCurve(new Geom_Circle(gp_Ax2(gp::Origin(), gp::DZ(), gp::DX()), Radius), 0, iAngle);
  }
  // The same arc at a pace that changes.
  static Handle(Geom_Curve) Spline(double iAngle) { return GeomConvert::CurveToBSplineCurve(Arc(iAngle)); }
  static Handle(Geom_Curve) Reversed(const Handle(Geom_Curve) & iCurve) {
    // Reverse changes a curve in place, so it works on a copy and leaves the caller's curve as it
    // was.
    const Handle(Geom_Curve) turned = Handle(Geom_Curve)::DownCast(iCurve->Copy());
    turned->Reverse();
    return turned;
  }

  // Goes through all ordered pairs, a curve with itself included, in eleven steps from low to
  // high. The edge curve must hold all the curves given, directly or nested.
  static void ExpectConversions(const ZorEdgeCurve* iEdgeCurve, const std::vector<ZorCurve*>& iCurves) {
    for (const ZorCurve* from : iCurves)
      for (const ZorCurve* to : iCurves)
        for (int i = 0; i <= 10; i++) {
          ZorCrvParam param;
          param.SetParam(i / 10.0, from->GetLimits());
          const ZorCrvParam partner = iEdgeCurve->Convert(param, to);
          // Checked first, as the value means nothing on a curve other than the one asked for.
          ASSERT_EQ(partner.GetCurve(), to);
          ExpectNear(to->Eval(partner).Point, from->Eval(param).Point, 1e-7);
          // A closed curve has two parameters at its seam: the sense tells which one is meant.
          const bool isSameSense = iEdgeCurve->GetOrientation(from) == iEdgeCurve->GetOrientation(to);
          const ZorCrvParam ends[] = {to->GetLimits().GetLow(), to->GetLimits().GetHigh()};
          const auto expectEnd = [&](bool isHigh) { EXPECT_NEAR(partner.GetValue(), ends[isHigh].GetValue(), 1e-7); };
          // The low end goes to the low end when the senses agree, else to the high one. With
          // ratio 1 it is the other way round.
          if (i == 0) expectEnd(!isSameSense);
          if (i == 10) expectEnd(isSameSense);
        }
  }
};

TEST_F(EdgeCurves, ConvertBetweenMembersOfAnyPaceAndSense) {
  // Less than half a turn, more than half, and a full one, whose ends fall together.
  for (const double angle : {1.0, 4.0, Zor2PI}) {
    SCOPED_TRACE(angle);
    ZorPlane* const plane = Factory->CreatePlane(ZorMathPlane());
    ZorPCurve* const onPlane =
        Factory->CreateEnginePCurve(MakeEngineRef(new Geom2d_Circle(gp_Circ2d(gp::OX2d(), Radius))), plane, {0, angle});
    ZorCurve* const arc = Make(Arc(angle));
    ZorCurve* const back = Make(Reversed(Arc(angle)));
    ZorCurve* const spline = Make(Spline(angle));
    ZorCurve* const splineBack = Make(Reversed(Spline(angle)));

    ZorListVal<ZorEdgeCurveMember> inner;
    inner.Append({splineBack, splineBack->GetLimits(), 1});
    // The circle in the plane runs with the arc, so it is opposed to the reversed spline, the
    // reference of the inner edge curve.
    inner.Append({onPlane, onPlane->GetLimits(), -1});
    ZorEdgeCurve* const nested = Factory->CreateEdgeCurve(inner, 0);
    ZorListVal<ZorEdgeCurveMember> members;
    members.Append({arc, arc->GetLimits(), 1});
    members.Append({back, back->GetLimits(), -1});
    members.Append({spline, spline->GetLimits(), 1});
    members.Append({nested, nested->GetLimits(), -1});
    ZorEdgeCurve* const edgeCurve = Factory->CreateEdgeCurve(members, 0);

    EXPECT_EQ(edgeCurve->GetReferenceCurve(), arc);
    // Orientations multiply through the nesting: -1 inside times -1 for the nested curve gives 1.
    // For the reversed spline, 1 times -1 gives -1.
    EXPECT_EQ(edgeCurve->GetOrientation(onPlane), 1);
    EXPECT_EQ(edgeCurve->GetOrientation(splineBack), -1);
    EXPECT_EQ(edgeCurve->GetPCurve(plane), onPlane);
    ExpectConversions(edgeCurve, {arc, back, spline, splineBack, onPlane, nested});
    // Also from the edge curve itself, and into it.
    const ZorCrvParam own = edgeCurve->CreateParam(0.7);
    ExpectNear(splineBack->Eval(edgeCurve->Convert(own, splineBack)).Point, edgeCurve->Eval(own).Point, 1e-7);
    // There and back must return the same parameter, not just the same place.
    EXPECT_NEAR(edgeCurve->Convert(edgeCurve->Convert(own, splineBack), edgeCurve).GetValue(), 0.7, 1e-7);
    // A parameter knows its curve.
    ExpectNear(edgeCurve->Eval(spline->CreateParam(0.3)).Point, spline->EvalPoint(0.3), 1e-7);

    std::vector<ZorCurve*> leaves;
    ZorEdgeCurveIterator iterator(edgeCurve);
    // A leaf scan goes into the nested edge curve and yields its two members in its place.
    iterator.SetLeafScan(1);
    short orientation = 0;
    while (ZorCurve* const leaf = iterator.Next(&orientation)) {
      EXPECT_EQ(orientation, edgeCurve->GetOrientation(leaf));
      leaves.push_back(leaf);
    }
    EXPECT_EQ(leaves, (std::vector<ZorCurve*>{arc, back, spline, splineBack, onPlane}));
    // Setting the mode again starts over, now with the four direct members, the nested one as a
    // whole.
    iterator.SetLeafScan(0);
    for (int i = 0; i < 4; i++) EXPECT_EQ(iterator.Next(), members[i + 1].Curve);
    EXPECT_EQ(iterator.Next(), nullptr);
  }
}

TEST_F(EdgeCurves, RunsWithItsReference) {
  ZorCurve* const arc = Make(Arc(2));
  ZorCurve* const back = Make(Reversed(Arc(2)));
  ZorListVal<ZorEdgeCurveMember> members;
  // The reference is given as -1 here; its sign becomes 1 and that of the other member turns with
  // it.
  members.Append({arc, {}, -1});
  members.Append({back, {}, 1});
  ZorEdgeCurve* const edgeCurve = Factory->CreateEdgeCurve(members, 0);
  EXPECT_EQ(edgeCurve->GetOrientation(arc), 1);
  EXPECT_EQ(edgeCurve->GetOrientation(back), -1);
  // A curve of the same shape is still no member: identity counts, and 0 says so.
  EXPECT_EQ(edgeCurve->GetOrientation(Make(Arc(2))), 0);
  ExpectNear(edgeCurve->EvalPoint(0.5), arc->EvalPoint(0.5), 0);
  ExpectConversions(edgeCurve, {arc, back});
  // After the edge curve is shortened, the ends of its members must still match each other.
  edgeCurve->SetLimits(ZorCrvLimits(edgeCurve->CreateParam(0.4), edgeCurve->CreateParam(0.9)));
  ExpectConversions(edgeCurve, {arc, back});
}

// One edge curve, and a neighbour along a part of it.
TEST_F(EdgeCurves, MembersMayBeShorter) {
  ZorCurve* const line = Factory->CreateLine(Factory->CreatePoint(ZorMathPoint()), Factory->CreatePoint(ZorMathPoint(10, 0, 0)));
  ZorEdgeCurve* const edgeCurve = ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory)->CreateSimCurve(line);
  ZorPlane* const plane = Factory->CreatePlane(ZorMathPlane());
  ZorPCurve* const part = Factory->CreatePLine(plane, {0, 0}, {10, 0});
  part->SetLimits(ZorCrvLimits(part->CreateParam(4), part->CreateParam(7)));
  edgeCurve->AddMember({part, part->GetLimits(), 1});
  // Matched by place and not by ratio: the middle of 0 to 10 would otherwise fall on 5.5, the
  // middle of 4 to 7.
  EXPECT_DOUBLE_EQ(edgeCurve->Convert(edgeCurve->CreateParam(5), part).GetValue(), 5);

  ZorPCurve* const partBack = Factory->CreatePLine(plane, {7, 0}, {4, 0});
  edgeCurve->AddMember({partBack, partBack->GetLimits(), -1});
  // This one starts at X = 7 and runs back, so X = 5 is 2 along it, and its parameter 1 is X = 6.
  EXPECT_NEAR(edgeCurve->Convert(edgeCurve->CreateParam(5), partBack).GetValue(), 2, 1e-9);
  EXPECT_NEAR(edgeCurve->Convert(partBack->CreateParam(1), edgeCurve).GetValue(), 6, 1e-9);

  ZorPCurve* const better = Factory->CreatePLine(plane, {0, 0}, {10, 0});
  edgeCurve->ReplaceMember(part, {better, better->GetLimits(), 1});
  EXPECT_EQ(edgeCurve->GetOrientation(part), 0);
  EXPECT_EQ(edgeCurve->GetOrientation(better), 1);
  // Replacing a member also ends the use that the edge curve made of it.
  EXPECT_FALSE(part->IsUsed());
}

// A closed face that shares its surface with itself has the seam twice.
TEST_F(EdgeCurves, TwoPCurvesOnOneSurface) {
  ZorPlane* const plane = Factory->CreatePlane(ZorMathPlane());
  ZorPCurve* const left = Factory->CreatePLine(plane, {0, 0}, {10, 0});
  ZorPCurve* const right = Factory->CreatePLine(plane, {0, 0}, {10, 0});
  ZorListVal<ZorEdgeCurveMember> members;
  for (ZorPCurve* curve : {left, right}) members.Append({curve, {}, 1});
  const ZorEdgeCurve* const edgeCurve = Factory->CreateEdgeCurve(members, 0);
  EXPECT_EQ(edgeCurve->GetPCurve(plane), left);
  // Both members have the same sense, so the sign picks between the two: 1 the first and -1 the
  // second.
  EXPECT_EQ(edgeCurve->GetPCurve(plane, 1), left);
  EXPECT_EQ(edgeCurve->GetPCurve(plane, -1), right);
  // Another plane in the same place does not count as this surface.
  EXPECT_EQ(edgeCurve->GetPCurve(Factory->CreatePlane(ZorMathPlane())), nullptr);
}

TEST_F(EdgeCurves, RefuseMissingMembers) {
  EXPECT_THROW(Factory->CreateEdgeCurve({}, 0), ZorXHContext);
  ZorListVal<ZorEdgeCurveMember> members;
  members.Append({nullptr, {}, 1});
  EXPECT_THROW(Factory->CreateEdgeCurve(members, 0), ZorXHContext);
}

TEST_F(EdgeCurves, PointsKnowWhereTheyWereMade) {
  ZorCurve* const arc = Make(Arc(2));
  ZorCurve* const spline = Make(Spline(2));
  ZorListVal<ZorEdgeCurveMember> members;
  for (ZorCurve* curve : {arc, spline}) members.Append({curve, {}, 1});
  ZorEdgeCurve* const edgeCurve = Factory->CreateEdgeCurve(members, 0);
  ZorPlane* const plane = Factory->CreatePlane(ZorMathPlane());

  // Given by a parameter on the spline, it has one on the reference.
  auto* const onEdgeCurve = dynamic_cast<ZorPointOnEdgeCurve*>(Factory->CreatePoint(edgeCurve, spline->CreateParam(0.4)));
  ASSERT_TRUE(onEdgeCurve);
  // The parameter is converted on creation: the point keeps the reference and its parameter there,
  // not those of the spline.
  EXPECT_EQ(onEdgeCurve->GetCurve(), arc);
  EXPECT_EQ(onEdgeCurve->GetParam().GetCurve(), arc);
  ExpectNear(onEdgeCurve->GetMathPoint(), spline->EvalPoint(0.4), 1e-7);
  ExpectNear(arc->Eval(onEdgeCurve->GetParam()).Point, spline->EvalPoint(0.4), 1e-7);

  ZorPoint* const onPlane = Factory->CreatePoint(plane, {3, 4});
  ZorListPtr<ZorPoint> points(onEdgeCurve);
  points.Append(onPlane);
  ZorPoint* const macro = Factory->CreateMacroPoint(points);
  EXPECT_EQ(macro->GetPoints().Size(), 2);
  EXPECT_EQ(macro->GetPointOn(edgeCurve), onEdgeCurve);
  EXPECT_EQ(macro->GetPointOn(arc), onEdgeCurve);
  EXPECT_EQ(macro->GetPointOn(plane), onPlane);
  // The lookup goes by the edge curve or the curve the point is kept on, so the spline finds
  // nothing though it is a member.
  EXPECT_EQ(macro->GetPointOn(spline), nullptr);

  // The two points lie apart, at radius 10 and at radius 5, so the place shows which of them the
  // macro point follows.
  macro->Set(onPlane);
  ExpectNear(macro->GetMathPoint(), ZorMathPoint(3, 4, 0), 0);
  EXPECT_TRUE(macro->GetBoundingBox().IsContaining(ZorMathPoint(3, 4, 0), 0));
}

TEST_F(EdgeCurves, LawsAreLinearBetweenTheirPairs) {
  ZorListVal<ZorMathPoint2D> pairs;
  // Given out of order; the law has to sort them by their first number before it interpolates.
  for (const ZorMathPoint2D& pair : {ZorMathPoint2D(2, 10), ZorMathPoint2D(0, 0), ZorMathPoint2D(4, 0)}) pairs.Append(pair);
  const ZorLaw* const law = Factory->CreateLaw(pairs);
  // At 0.5 a quarter of the rise to 10 is done, which gives 2.5. Outside 0 to 4 the value of the
  // nearer end holds.
  const std::pair<double, double> cases[] = {{-1, 0}, {0.5, 2.5}, {2, 10}, {3, 5}, {9, 0}};
  for (const auto& [param, value] : cases) EXPECT_DOUBLE_EQ(law->Eval(param), value) << param;
  EXPECT_EQ(law->GetLimits(), (ZorMathInterval{0, 4}));
}
