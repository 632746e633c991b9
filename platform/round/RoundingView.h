#pragma once

#include "round/RadiusLaw.h"
#include "round/RoundingPlan.h"
#include "round/RoundingProgress.h"
#include "round/RoundingTask.h"
#include "round/SharpSolid.h"

// What a run knows, for all to look at. Who may change something is handed that by itself.
struct RoundingView {
  const SharpSolid& Solid;
  const RoundingTask& Task;
  const RoundingProgress& Progress;
  const RoundingPlan& Plan;

  double RadiusOf(int iEdge) const { return Progress.RadiusOf(Solid.Net().GetEdge(iEdge)); }
  // In the end, when no others will come, strips set out past grooves, too, and go on over the fillets beside their edges.
  bool ReachesFar() const { return Progress.Phase == RoundingPhase::Stretches || Task.Order == RoundingOrder::Far; }
  bool IsRefused(int iEdge) const { return Progress.Refused.Contains(Solid.Net().GetEdge(iEdge)); }
  bool IsToStop(int iVertex, int iEdge) const {
    return Plan.CutOff.contains({iVertex, iEdge}) || Progress.StopsBefore(Solid.GetVertex(iVertex), Solid.Net().GetEdge(iEdge));
  }
  const OpenEnd* FindOpenEnd(int iVertex) const { return Progress.FindOpenEnd(Solid.PointOf(iVertex)); }
  // The radius that varies along the chain, and where it is given; none: it has one.
  const VaryingRadius* FindVarying(const StripChain& iChain) const;
  std::vector<RadiusPlace> FindPlaces(const StripChain& iChain) const;
};
