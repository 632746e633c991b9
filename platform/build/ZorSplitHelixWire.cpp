/*
 * Divides the edges of a wire at kinks and along long splines, and builds a new wire from the
 * pieces. FindCuts gives the parameters for one edge; RunOperator strings the pieces together in
 * the wire's direction and remembers which edge each came from. The journal then pairs the cells
 * of the new wire with those origins.
 */
#include "build/ZorSplitHelixWire.h"

#include <Geom_BSplineCurve.hxx>

#include "build/ZorTopWire.h"
#include "engine/ZorEngineAccess.h"
#include "topology/ZorBody.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"

static constexpr int MostPieces = 128;  // about a dozen turns

// Parameters of the curve from the low one to the high one, with the cuts between them.
static std::vector<double> FindCuts(const ZorCurve* iCurve, double iLow, double iHigh) {
  std::vector<double> cuts{iLow};
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(EngineCurveOf(iCurve));
  std::vector<double> knots;  // since the last kink
  // Splits the knots since the last kink evenly: 300 knots give 3 parts, cut at knots[100] and
  // knots[200], while 127 give one part and no extra cut.
  const auto cutRun = [&](double end) {
    const std::size_t parts = knots.size() / MostPieces + 1;
    for (std::size_t part = 1; part < parts; part++) cuts.push_back(knots[part * knots.size() / parts]);
    cuts.push_back(end);
    knots.clear();
  };
  // A curve that is no B-spline leaves the handle null and keeps just its two ends.
  for (int i = 1; !spline.IsNull() && i <= spline->NbKnots(); i++) {
    const double knot = spline->Knot(i);
    if (knot <= iLow || knot >= iHigh) continue;
    // At this multiplicity a spline may change direction abruptly.
    if (spline->Multiplicity(i) >= spline->Degree())
      cutRun(knot);
    else
      knots.push_back(knot);
  }
  cutRun(iHigh);
  return cuts;
}

int ZorSplitHelixWire::RunOperator() {
  std::vector<ZorLimitedCurve> curves;
  std::vector<ZorCell*> origins;
  const ZorDomain* const wire = _Wire->GetDomain(1);
  for (const ZorDirectedEdge& edge : ZorGetDirectedEdges(wire)) {
    const auto [curve, limits, orientation] = edge.GetCurve();
    std::vector<double> cuts = FindCuts(curve, limits.GetLow().GetValue(), limits.GetHigh().GetValue());
    // On a reversed edge the pieces must follow each other from the high parameter down.
    if (orientation < 0) std::ranges::reverse(cuts);
    for (std::size_t part = 1; part < cuts.size(); part++) {
      curves.push_back({curve, {curve->CreateParam(cuts[part - 1]), curve->CreateParam(cuts[part])}, orientation});
      origins.push_back(edge.Edge);
    }
  }
  // An edge yields at least one piece, so equal counts mean that nothing was cut.
  if (static_cast<int>(curves.size()) == wire->GetNumberOfCells()) {
    SetResult(_Wire);
    return 0;
  }
  ZorTopData silent = GetTopData()->GetSilentCopy();
  ZorTopWire rebuilt(GetFactory(), &silent, curves);
  rebuilt.Run();
  SetResult(rebuilt.GetResult());
  // Piece i is taken to be cell i + 1, which counts on the new wire keeping the order of curves.
  if (ZorQelJournalList* const journal = GetJournal())
    for (std::size_t i = 0; i < origins.size(); i++)
      journal->ReportCreation(ZorListPtr<ZorGeometry>(origins[i]), GetResult()->GetDomain(1)->GetCell(static_cast<int>(i) + 1));
  return 0;
}

ZorSplitHelixWire* ZorCreateSplitHelixWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, void*, ZorBody* iWire) {
  return iFactory && iWire ? new ZorSplitHelixWire(iFactory, iTopData, iWire) : nullptr;
}
