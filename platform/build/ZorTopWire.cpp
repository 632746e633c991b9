#include "build/ZorTopWire.h"

#include "curves/ZorSpaceImage.h"
#include "topology/ZorTopBuilder.h"

namespace {

// An edge to be, its ends in travel order.
struct Span {
  ZorEdgeCurve* EdgeCurve;
  short Orientation;
  ZorCrvParam Start, End;
};

Span MakeSpan(ZorGeoFactory* iFactory, ZorCurve* iCurve, const ZorCrvLimits& iLimits, short iOrientation) {
  Span span;
  span.EdgeCurve = ZorMakeEdgeCurve(iFactory, iCurve, iLimits);
  ZorCrvParam low = iLimits.GetLow(), high = iLimits.GetHigh();
  if (span.EdgeCurve != iCurve) {
    low = span.EdgeCurve->Convert(iCurve->CreateParam(low.GetValue(), low.GetArc()), span.EdgeCurve);
    high = span.EdgeCurve->Convert(iCurve->CreateParam(high.GetValue(), high.GetArc()), span.EdgeCurve);
  }
  span.Start = iOrientation < 0 ? high : low;
  span.End = iOrientation < 0 ? low : high;
  span.Orientation = span.Start <= span.End ? 1 : -1;
  return span;
}

// Ends that meet belong to a whole turn, unless the piece is too short to be an edge.
bool IsTooShort(const ZorCurve* iCurve, const ZorCrvLimits& iLimits, double iResolution) {
  ZorCrvParam middle;
  middle.SetParam(0.5, iLimits);
  const ZorMathPoint low = iCurve->Eval(iLimits.GetLow()).Point;
  return low.DistanceTo(iCurve->Eval(iLimits.GetHigh()).Point) <= iResolution &&
         low.DistanceTo(iCurve->Eval(middle).Point) <= iResolution;
}

// The vertex where one edge ends and the next one starts. Its point is known on both curves.
ZorVertex* CreateVertex(ZorGeoFactory* iFactory, const Span* iBefore, const Span* iAfter) {
  ZorListPtr<ZorPoint> points;
  if (iBefore) points.Append(iFactory->CreatePoint(iBefore->EdgeCurve, iBefore->End));
  if (iAfter && iAfter != iBefore) points.Append(iFactory->CreatePoint(iAfter->EdgeCurve, iAfter->Start));
  return ZorTopBuilder(iFactory).CreateVertex(points.Size() == 1 ? points[1] : iFactory->CreateMacroPoint(points));
}

}  // namespace

ZorTopWire::ZorTopWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount, ZorCurve* const* iCurves,
                       const ZorCrvLimits* iLimits, const short* iOrientations)
    : ZorTopOperator(iFactory, iTopData), _Tolerance(iFactory->GetResolution()) {
  for (int i = 0; i < iCount; i++)
    _Pieces.push_back({iCurves[i], iLimits && !iLimits[i].IsEmpty() ? iLimits[i] : iCurves[i]->GetLimits(),
                       static_cast<short>(iOrientations && iOrientations[i] < 0 ? -1 : 1)});
}

int ZorTopWire::RunOperator() {
  ZorGeoFactory* factory = GetFactory();
  const double resolution = factory->GetResolution();
  // All is checked before anything is made.
  const auto endOf = [](const Piece& piece, bool isLast) {
    return piece.Curve->Eval(isLast == (piece.Orientation > 0) ? piece.Limits.GetHigh() : piece.Limits.GetLow()).Point;
  };
  const bool isClosed =
      endOf(_Pieces.back(), true).DistanceTo(endOf(_Pieces.front(), false)) <= (_IsClosed ? _Tolerance : resolution);
  if (_IsClosed && !isClosed) ZorRaise(ZorErrors::TopOpInNonConnectedBody);
  for (std::size_t i = 0; i < _Pieces.size(); i++) {
    if (IsTooShort(_Pieces[i].Curve, _Pieces[i].Limits, resolution)) ZorRaise(ZorErrors::TopOpInInvalidOperator);
    if (i > 0 && endOf(_Pieces[i - 1], true).DistanceTo(endOf(_Pieces[i], false)) > _Tolerance)
      ZorRaise(ZorErrors::TopOpInNonConnectedBody);
  }

  std::vector<Span> spans;
  for (const Piece& piece : _Pieces) spans.push_back(MakeSpan(factory, piece.Curve, piece.Limits, piece.Orientation));
  ZorTopBuilder builder(factory);
  std::vector<ZorCellUse> edges;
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
  if (ZorQelJournalList* journal = GetJournal())
    for (std::size_t i = 0; i < edges.size(); i++)
      journal->ReportCreation(ZorListPtr<ZorGeometry>(_Pieces[i].Curve), edges[i].Cell);
  SetResult(body);
  return 0;
}

ZorTopWire* ZorCreateTopWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount, ZorCurve* const* iCurves,
                             const ZorCrvLimits* iLimits, const short* iOrientations) {
  if (!iFactory || !iCurves || iCount < 1 || std::find(iCurves, iCurves + iCount, nullptr) != iCurves + iCount) return nullptr;
  return new ZorTopWire(iFactory, iTopData, iCount, iCurves, iLimits, iOrientations);
}
