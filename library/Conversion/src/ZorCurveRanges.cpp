/*
 * Records on each curve of a body which stretch its edges use, and fits a curve by a NURBS curve
 * over such a stretch. The range hangs on the curve itself as attached data, so tagging has to
 * come before any use of it and untagging has to release it. A fit without limits from the caller
 * falls back on that data.
 */
#include "Conversion/ZorCurveRanges.h"

#include "Registration/ZorBrindleLoad.h"
#include "curves/ZorCrvFittingToNurbsCrv.h"
#include "system/ZorNamedErrors.h"

static ZorUsedCurveRange* RangeOf(const ZorCurve* iCurve) {
  return static_cast<ZorUsedCurveRange*>(iCurve->GetAttachedData(ZorCurveConversionKey));
}
const ZorUsedCurveRange* GetUsedCurveRange(const ZorCurve* iCurve) { return iCurve ? RangeOf(iCurve) : nullptr; }

template <class Visit>
static void WalkCurves(const ZorBody* iBody, const Visit& iVisit) {
  if (!iBody) return;
  for (const ZorEdge* edge : iBody->GetCells<ZorEdge>()) {
    ZorEdgeCurveIterator curves(edge->GetEdgeCurve());
    curves.SetLeafScan(1);
    while (ZorCurve* const curve = curves.Next()) iVisit(edge, curve);
  }
}

void TagUsedCurveRanges(ZorBody* iBody) {
  WalkCurves(iBody, [](const ZorEdge* edge, ZorCurve* curve) {
    const ZorCrvParam start = edge->GetEdgeCurve()->Convert(edge->GetStartParam(), curve);
    const ZorCrvParam end = edge->GetEdgeCurve()->Convert(edge->GetEndParam(), curve);
    const ZorCrvLimits used(start, end, 1);
    // Edges may share a curve. One from 0 to 2 and one from 2 to 5 leave the limits 0 to 5 and the
    // ends 0, 2, 2, 5; duplicates stay.
    ZorUsedCurveRange* range = RangeOf(curve);
    if (range)
      range->Limits.SetToUnion(used);
    else
      curve->SetAttachedData(ZorCurveConversionKey, range = new ZorUsedCurveRange{used, {}});
    range->Ends.insert(range->Ends.end(), {start.GetValue(), end.GetValue()});
  });
}

void UntagUsedCurveRanges(ZorBody* iBody) {
  WalkCurves(iBody, [](const ZorEdge*, ZorCurve* curve) {
    // A shared curve comes by once per edge. The first visit sets the data to null, so the next
    // one deletes null, which does nothing.
    delete RangeOf(curve);
    curve->SetAttachedData(ZorCurveConversionKey, nullptr);
  });
}

ZorCurve* GetFittedCurve(const ZorEdgeCurve* iEdgeCurve) {
  ZorCurve* curve = iEdgeCurve->GetReferenceCurve();
  while (const auto* const nested = dynamic_cast<const ZorEdgeCurve*>(curve)) curve = nested->GetReferenceCurve();
  return curve;
}

void RaiseNoFittedGeometry(const std::source_location& iPlace) {
  ZorRaise<ZorTopOpIntError>({ZorErrors::TopOpIntAllGeo, iPlace}, " ");
}

int FitCurveToNurbs(ZorGeoFactory* iWorkFactory, ZorSoftwareConfiguration* iConfiguration, ZorCurve* iCurve,
                    const ZorCrvLimits* iLimits, double iTolerance, int iMaxDegree, int iMaxArcs, unsigned char iIs3D,
                    ZorSurface* iSurface, int iRational, ZorCurve** oResult) {
  if (!oResult || !iCurve) return 1;
  *oResult = nullptr;
  const auto* const edgeCurve = dynamic_cast<const ZorEdgeCurve*>(iCurve);
  // An edge curve is no single geometry: a 3D result starts from its innermost reference curve,
  // another from its curve on the given surface.
  ZorCurve* const chosen = !edgeCurve ? iCurve : iIs3D ? GetFittedCurve(edgeCurve) : edgeCurve->GetPCurve(iSurface);
  if (!chosen) RaiseNoFittedGeometry();

  ZorCrvLimits limits;
  // Limits of the caller win over the attached range; with neither, the fitting gets default-made
  // limits.
  if (iLimits && !iLimits->IsEmpty()) {
    limits = *iLimits;
    // Each curve of an edge curve may have parameters of its own.
    if (chosen != iCurve)
      limits = ZorCrvLimits(edgeCurve->Convert(limits.GetLow(), chosen), edgeCurve->Convert(limits.GetHigh(), chosen), 1);
  } else if (const ZorUsedCurveRange* const used = GetUsedCurveRange(chosen)) {
    limits = used->Limits;
  }
  const std::unique_ptr<ZorCrvFittingToNurbsCrv> fitting(
      ZorCreateCrvFittingToNurbsCrv(iWorkFactory, iConfiguration, chosen, limits, iTolerance, iRational, 1));
  if (!fitting) RaiseNoFittedGeometry();
  if (iIs3D) fitting->Request3DResult();
  // -1 leaves the fitting's own setting alone.
  if (iMaxDegree != -1) fitting->SetMaxDegree(iMaxDegree);
  if (iMaxArcs != -1) fitting->SetMaxArcs(iMaxArcs);
  fitting->Run();
  *oResult = iIs3D ? fitting->Get3DResult() : fitting->GetResult();
  if (!*oResult) RaiseNoFittedGeometry();
  return 0;
}
