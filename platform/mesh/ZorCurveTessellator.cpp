/*
 * Turns queued curves into points in space with their parameters. AddCurve only queues, Run
 * divides each curve that isn't done yet and stores its points, and GetCurve hands out the result
 * by position. Run must therefore come between the other two.
 */
#include "mesh/ZorCurveTessellator.h"

#include <Adaptor3d_CurveOnSurface.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>

#include "engine/EngineSampling.h"
#include "system/ZorNamedErrors.h"

// The curve in space as the engine sees it, in the parameters of ours. Null without curve.
static Handle(Adaptor3d_Curve) AdaptorOf(const ZorCurve* iCurve) {
  if (const Handle(Geom_Curve) curve = EngineCurveOf(iCurve); !curve.IsNull()) return new GeomAdaptor_Curve(curve);
  while (const auto* const edgeCurve = dynamic_cast<const ZorEdgeCurve*>(iCurve)) iCurve = edgeCurve->GetReferenceCurve();
  // Without a curve in space, the points come from a curve in the parameters of a surface,
  // evaluated on that surface.
  const auto* const onSurface = dynamic_cast<const ZorPCurve*>(iCurve);
  if (!onSurface) return {};
  return new Adaptor3d_CurveOnSurface(new Geom2dAdaptor_Curve(EnginePCurveOf(onSurface)),
                                      new GeomAdaptor_Surface(EngineSurfaceOf(onSurface->GetSurface())));
}

void ZorCurveTessellator::AddCurve(const ZorCurve* iCurve, const ZorCrvLimits& iLimits) { _Lines.push_back({iCurve, iLimits}); }

void ZorCurveTessellator::Run() {
  // The floors keep the limits positive: a sag of 0 works as 1e-6.
  const MeshLimits limits = {.Sag = std::max(_Sag, 1e-6), .Step = std::max(_Step, 1e-6), .Angle = std::max(_Angle, 1e-4)};
  for (Line& line : _Lines) {
    if (line.IsDone) continue;
    const Handle(Adaptor3d_Curve) adaptor = AdaptorOf(line.Curve);
    if (adaptor.IsNull() || line.Limits.IsEmpty()) ZorRaise(ZorErrors::TopOpInNull);
    CallEngine("curve tessellation", [&] {
      const double low = line.Limits.GetLow().GetValue(), high = line.Limits.GetHigh().GetValue();
      const std::vector<double> params = DivideCurve(EngineCurve(*adaptor), low, high, limits);
      if (params.empty()) ZorRaise(ZorErrors::TopOpInInvalidDimension);
      for (const double param : params) {
        line.Points.AddPoint(FromEngine(adaptor->Value(param)));
        line.Params.AddPoint(&param);
      }
    });
    // Set last, so that GetCurve answers null for a curve whose division raised an error.
    line.IsDone = true;
  }
}

// Positions count from 1 in the order of adding. When the answer is null, `oParams` stays
// untouched; otherwise both sets still belong to the tessellator.
const ZorMathSetOfPointsND* ZorCurveTessellator::GetCurve(int iPos, const ZorMathSetOfPointsND** oParams) const {
  if (iPos < 1 || iPos > static_cast<int>(_Lines.size()) || !_Lines[static_cast<std::size_t>(iPos) - 1].IsDone) return nullptr;
  const Line& line = _Lines[static_cast<std::size_t>(iPos) - 1];
  if (oParams) *oParams = &line.Params;
  return &line.Points;
}
