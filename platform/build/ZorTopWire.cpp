/*
 * Turns a chain of limited curves into a body with one wire. The operator first measures the gaps
 * and lengths of the given curves and raises on a bad one, then brings each curve to an edge curve
 * with its ends in travel order. Only then are the vertices made, as each needs the curves on both
 * its sides, and the edges are strung between them.
 */
#include "build/ZorTopWire.h"

#include "curves/ZorSpaceImage.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

// An edge to be, its ends in travel order.
struct Span {
  ZorEdgeCurve* EdgeCurve;
  short Orientation;
  ZorCrvParam Start, End;
};

Span MakeSpan(ZorGeoFactory* iFactory, const ZorLimitedCurve& iCurve) {
  Span span;
  span.EdgeCurve = ZorMakeEdgeCurve(iFactory, iCurve.Curve, iCurve.Limits);
  span.Start = iCurve.GetFirstParam();
  span.End = iCurve.GetLastParam();
  // A new edge curve has its own parameters, so the ends are carried over to it; if the curve
  // already was one, they stay.
  if (span.EdgeCurve != iCurve.Curve)
    for (ZorCrvParam* param : {&span.Start, &span.End})
      *param = span.EdgeCurve->Convert(iCurve.Curve->CreateParam(param->GetValue(), param->GetArc()), span.EdgeCurve);
  // Compared on the edge curve, after the conversion: a piece travelled from 5 to 0 gets -1.
  span.Orientation = span.Start <= span.End ? 1 : -1;
  return span;
}

// Ends that meet belong to a whole turn, unless the piece is too short to be an edge.
bool IsTooShort(const ZorLimitedCurve& iCurve, double iResolution) {
  // The middle tells a full circle, whose middle lies a diameter away from its ends, from a tiny
  // piece whose three points all coincide.
  ZorCrvParam middle;
  middle.SetParam(0.5, iCurve.Limits);
  const ZorMathPoint low = iCurve.Curve->Eval(iCurve.Limits.GetLow()).Point;
  return low.DistanceTo(iCurve.Curve->Eval(iCurve.Limits.GetHigh()).Point) <= iResolution &&
         low.DistanceTo(iCurve.Curve->Eval(middle).Point) <= iResolution;
}

// The vertex where one edge ends and the next one starts. Its point is known on both curves.
ZorVertex* CreateVertex(ZorGeoFactory* iFactory, const Span* iBefore, const Span* iAfter) {
  // Null stands for the missing neighbour at an open end. For a closed wire of one curve both
  // pointers are the same span, and one point is enough. The list counts from 1.
  ZorListPtr<ZorPoint> points;
  if (iBefore) points.Append(iFactory->CreatePoint(iBefore->EdgeCurve, iBefore->End));
  if (iAfter && iAfter != iBefore) points.Append(iFactory->CreatePoint(iAfter->EdgeCurve, iAfter->Start));
  return ZorTopBuilder(iFactory).CreateVertex(points.Size() == 1 ? points[1] : iFactory->CreateMacroPoint(points));
}

}  // namespace

ZorTopWire::ZorTopWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, std::span<const ZorLimitedCurve> iCurves)
    : ZorTopOperator(iFactory, iTopData), _Curves(iCurves.begin(), iCurves.end()), _Tolerance(iFactory->GetResolution()) {
  // The handles hold on to the curves until the operator is gone.
  for (const ZorLimitedCurve& curve : iCurves) _Kept.emplace_back(curve.Curve);
}

int ZorTopWire::RunOperator() {
  ZorGeoFactory* factory = GetFactory();
  const double resolution = factory->GetResolution();
  // All is checked before anything is made.
  const auto gapBetween = [](const ZorLimitedCurve& before, const ZorLimitedCurve& after) {
    return before.Curve->Eval(before.GetLastParam()).Point.DistanceTo(after.Curve->Eval(after.GetFirstParam()).Point);
  };
  // With a single curve, back and front are the same, and this measures the gap between its own
  // two ends. The list must not be empty.
  const bool isClosed = gapBetween(_Curves.back(), _Curves.front()) <= (_IsClosed ? _Tolerance : resolution);
  if (_IsClosed && !isClosed) ZorRaise(ZorErrors::TopOpInNonConnectedBody);
  for (std::size_t i = 0; i < _Curves.size(); i++) {
    if (IsTooShort(_Curves[i], resolution)) ZorRaise(ZorErrors::TopOpInInvalidOperator);
    if (i > 0 && gapBetween(_Curves[i - 1], _Curves[i]) > _Tolerance) ZorRaise(ZorErrors::TopOpInNonConnectedBody);
  }

  // Filled completely before the vertices are made: CreateVertex looks at the next span too, and
  // compares addresses.
  std::vector<Span> spans;
  for (const ZorLimitedCurve& curve : _Curves) spans.push_back(MakeSpan(factory, curve));
  ZorTopBuilder builder(factory);
  std::vector<ZorCellUse> edges;
  // In a closed wire this vertex joins the last end to the first start and serves again as the end
  // of the last edge. Three curves thus have three vertices when closed and four when open.
  ZorVertex* const first = CreateVertex(factory, isClosed ? &spans.back() : nullptr, &spans.front());
  ZorVertex* start = first;
  for (std::size_t i = 0; i < spans.size(); i++) {
    const bool isLast = i + 1 == spans.size();
    ZorVertex* end = isLast && isClosed ? first : CreateVertex(factory, &spans[i], isLast ? nullptr : &spans[i + 1]);
    edges.push_back(
        {builder.CreateEdge(spans[i].EdgeCurve, spans[i].Orientation, start, spans[i].Start, end, spans[i].End), 1, nullptr});
    start = end;
  }
  ZorBody* body = factory->CreateBody();
  body->AddDomain(builder.CreateWire(edges));
  // Names the curve as it was given, not the edge curve made from it. Both lists run in the same
  // order.
  if (ZorQelJournalList* journal = GetJournal())
    for (std::size_t i = 0; i < edges.size(); i++)
      journal->ReportCreation(ZorListPtr<ZorGeometry>(_Curves[i].Curve), edges[i].Cell);
  SetResult(body);
  return 0;
}

ZorTopWire* ZorCreateTopWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, std::span<const ZorLimitedCurve> iCurves) {
  // The operator reads the first and last curve unasked, so an empty list must stop here.
  if (!iFactory || iCurves.empty() || std::ranges::find(iCurves, nullptr, &ZorLimitedCurve::Curve) != iCurves.end())
    return nullptr;
  return new ZorTopWire(iFactory, iTopData, iCurves);
}

ZorTopWire* ZorCreateTopWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount, ZorCurve* const* iCurves,
                             const ZorCrvLimits* iLimits, const short* iOrientations) {
  std::vector<ZorLimitedCurve> curves;
  // A null array or a count below 1 leaves the list empty, which gives null below. Empty limits
  // count as none, and an orientation of 0 as +1.
  for (int i = 0; iCurves && i < iCount; i++) {
    if (!iCurves[i]) return nullptr;
    curves.push_back({iCurves[i], iLimits && !iLimits[i].IsEmpty() ? iLimits[i] : iCurves[i]->GetLimits(),
                      static_cast<short>(iOrientations && iOrientations[i] < 0 ? -1 : 1)});
  }
  return ZorCreateTopWire(iFactory, iTopData, curves);
}
