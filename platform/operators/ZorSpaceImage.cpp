/*
 * Links edge curves in space with curves on surfaces, in both directions. From a p-curve, the code
 * builds a space curve, exactly on a plane or along an iso-line and by approximation otherwise,
 * and joins the two in one edge curve. From an edge curve, it projects the space curve onto a
 * face's surface and adds the outcome as a further member. Members of an edge curve have to match
 * point by point, so both ways look after parameters and direction as well as shape.
 */
#include "operators/ZorSpaceImage.h"

#include <Adaptor3d_CurveOnSurface.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <GeomLib.hxx>
#include <GeomProjLib.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Precision.hxx>

#include "engine/ZorEngineAccess.h"
#include "system/ZorError.h"

namespace {

// First is greater than Last when the p-curve runs against the space curve. A null Curve means
// that no image was found.
struct SpaceImage {
  Handle(Geom_Curve) Curve;
  double First = 0, Last = 0;  // its parameters at the p-curve's low and high limit
};

// The border lines of a surface are curves of it, parametrised by the surface's own parameter.
SpaceImage FollowIsoLine(const Handle(Geom_Surface) & iSurface, const Handle(Geom2d_Curve) & iPCurve, double iLow, double iHigh) {
  constexpr int samples = 4;
  const gp_Pnt2d start = iPCurve->Value(iLow), end = iPCurve->Value(iHigh);
  const gp_Vec2d way(start, end);
  const bool alongU = std::abs(way.Y()) <= Precision::PConfusion();
  // Just one of the two differences may vanish: with both small the p-curve is a point, with both
  // large it is slanted.
  if (alongU == (std::abs(way.X()) <= Precision::PConfusion())) return {};
  for (int i = 1; i < samples; i++) {  // straight, and at an even speed
    const double ratio = static_cast<double>(i) / samples;
    // Going from u = 2 to u = 10, the halfway parameter has to land on u = 6. Otherwise p-curve
    // and iso-line would be out of step between matching ends.
    if (iPCurve->Value(iLow + (iHigh - iLow) * ratio).Distance(start.Translated(way * ratio)) > Precision::PConfusion())
      return {};
  }
  SpaceImage image{alongU ? iSurface->VIso(start.Y()) : iSurface->UIso(start.X()), alongU ? start.X() : start.Y(),
                   alongU ? end.X() : end.Y()};
  // The basis curve has the same parameters, so First and Last stay valid.
  if (const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(image.Curve)) image.Curve = trimmed->BasisCurve();
  return image;
}

SpaceImage CreateImage(const Handle(Geom_Surface) & iSurface, const Handle(Geom2d_Curve) & iPCurve, double iLow, double iHigh,
                       double iTolerance) {
  if (const auto plane = Handle(Geom_Plane)::DownCast(iSurface))
    return {GeomLib::To3d(plane->Position().Ax2(), iPCurve), iLow, iHigh};
  // Exact like the plane's image, but its limits are surface parameters instead of iLow and iHigh.
  if (const SpaceImage image = FollowIsoLine(iSurface, iPCurve, iLow, iHigh); !image.Curve.IsNull()) return image;
  Adaptor3d_CurveOnSurface adaptor(new Geom2dAdaptor_Curve(iPCurve, iLow, iHigh), new GeomAdaptor_Surface(iSurface));
  SpaceImage image{{}, iLow, iHigh};
  double deviation = 0, average = 0;
  // If the approximation yields nothing, Curve stays null and the caller raises the error.
  GeomLib::BuildCurve3d(iTolerance, adaptor, iLow, iHigh, image.Curve, deviation, average);
  return image;
}

}  // namespace

ZorEdgeCurve* ZorMakeEdgeCurve(ZorGeoFactory* iFactory, ZorCurve* iCurve, const ZorCrvLimits& iLimits) {
  // iLimits has no effect on a curve that is an edge curve already.
  if (auto* edgeCurve = dynamic_cast<ZorEdgeCurve*>(iCurve)) return edgeCurve;
  auto* pcurve = dynamic_cast<ZorPCurve*>(iCurve);
  if (!pcurve) return ZorGeoFactoryProtected::GetFactoryProtectedInterface(iFactory)->CreateSimCurve(iCurve, &iLimits);
  SpaceImage image;
  CallEngine("image of a curve on a surface", [&] {
    image = CreateImage(EngineSurfaceOf(pcurve->GetSurface()), EnginePCurveOf(pcurve), iLimits.GetLow().GetValue(),
                        iLimits.GetHigh().GetValue(), iFactory->GetResolution() / 100);
  });
  if (image.Curve.IsNull()) ZorRaise<ZorTopOpIntError>(__FILE__, __LINE__, 19, "TopOpIntAllGeo", "ZorTopologicalOperators");
  // Limits have to rise, so a p-curve from u = 5 to u = 2 gets a reference limited to 2 and 5, and
  // its own member the orientation -1.
  const bool isReversed = image.First > image.Last;
  const ZorMathInterval limits = isReversed ? ZorMathInterval{image.Last, image.First} : ZorMathInterval{image.First, image.Last};
  ZorCurve* reference = iFactory->CreateEngineCurve(MakeEngineRef(image.Curve), limits);
  ZorListVal<ZorEdgeCurveMember> members;
  members.Append({reference, reference->GetLimits(), 1});
  members.Append({pcurve, iLimits, static_cast<short>(isReversed ? -1 : 1)});
  return iFactory->CreateEdgeCurve(members, iFactory->GetResolution());
}

ZorPCurve* ZorFindOrAddPCurve(ZorEdgeCurve* ioEdgeCurve, const ZorCrvLimits& iLimits, const ZorFace* iFace, double iTolerance) {
  ZorSurface* surface = iFace->GetSurface();
  // A known p-curve is returned as it is, without a look at iLimits or iTolerance.
  if (ZorPCurve* known = ioEdgeCurve->GetPCurve(surface)) return known;
  const double low = iLimits.GetLow().GetValue(), high = iLimits.GetHigh().GetValue();
  Handle(Geom2d_Curve) pcurve;
  CallEngine("curve on a surface", [&] {
    const Handle(Geom_Surface) engineSurface = EngineSurfaceOf(surface);
    const Handle(Geom_Curve) curve = EngineCurveOf(ioEdgeCurve);
    double reached = surface->GetFactory()->GetResolution() / 10;
    pcurve = GeomProjLib::Curve2d(curve, low, high, engineSurface, reached);
    if (pcurve.IsNull()) return;
    // On periodic surfaces it may come a whole turn away from the face.
    const ZorSurParam middle = iFace->GetLimits()->GetParam(0.5, 0.5);
    const gp_Pnt2d place = pcurve->Value((low + high) / 2);
    // Rounds to whole turns: with a period of 6.28, a gap of 6.1 gives a shift of 6.28 and a gap
    // of 3 gives none. The face's parameters are divided by the surface's scale first, as the
    // engine's are unscaled.
    const auto turn = [](double iGap, double iPeriod) { return iPeriod * std::round(iGap / iPeriod); };
    gp_Vec2d shift(0, 0);
    if (engineSurface->IsUPeriodic()) shift.SetX(turn(middle.U / surface->GetScaleU() - place.X(), engineSurface->UPeriod()));
    if (engineSurface->IsVPeriodic()) shift.SetY(turn(middle.V / surface->GetScaleV() - place.Y(), engineSurface->VPeriod()));
    if (shift.SquareMagnitude() > 0) pcurve = Handle(Geom2d_Curve)::DownCast(pcurve->Translated(shift));
    // Compares points at equal parameters, not just the shapes, because the new member takes over
    // low and high with orientation 1. One sample beyond iTolerance rejects the whole curve.
    for (const double ratio : {0.0, 0.13, 0.37, 0.5, 0.71, 0.89, 1.0}) {
      const double param = low + ratio * (high - low);
      const gp_Pnt2d param2d = pcurve->Value(param);
      if (engineSurface->Value(param2d.X(), param2d.Y()).Distance(curve->Value(param)) > iTolerance) {
        pcurve.Nullify();
        return;
      }
    }
  });
  // Nothing has been created or added up to here, so the edge curve is unchanged on failure.
  if (pcurve.IsNull()) return nullptr;
  ZorPCurve* member = surface->GetFactory()->CreateEnginePCurve(MakeEngineRef(pcurve), surface, {low, high});
  ioEdgeCurve->AddMember({member, member->GetLimits(), 1});
  return member;
}
