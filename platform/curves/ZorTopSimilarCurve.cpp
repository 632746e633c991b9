/*
 * Copies a wire so that its ends land on two given points, by turning, shifting and evenly scaling
 * it. RunOperator builds one frame on the chord of the reference and one on the chord between the
 * new ends, then derives the transformation that takes the first to the second. Companion wires,
 * when both are there and usable, settle the turn about the chord. The transformation manager
 * makes the copy and reports it to the journal.
 */
#include "curves/ZorTopSimilarCurve.h"

#include "system/ZorNamedErrors.h"
#include "topology/ZorCloneManager.h"
#include "topology/ZorDirectedEdge.h"

namespace {

struct Frame {
  ZorMathPoint Origin;
  ZorMathVector Along, Across, Beside;  // the first one as long as the chord, the others too
};

// Where a wire leads away from one of its ends that lies there.
ZorMathVector DirectionFrom(const ZorBody* iWire, const ZorMathPoint& iPoint) {
  const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(iWire->GetDomain(1));
  const ZorDirectedEdge &first = edges.front(), &last = edges.back();
  const bool isAtStart =
      first.GetFirstVertex()->GetMathPoint().DistanceTo(iPoint) <= last.GetLastVertex()->GetMathPoint().DistanceTo(iPoint);
  // At the wire's end the tangent points towards the point, so it is negated to lead away like the
  // one at the start.
  return isAtStart ? first.GetTangent(first.GetFirstParam()) : -last.GetTangent(last.GetLastParam());
}

Frame MakeFrame(const ZorMathPoint& iFrom, const ZorMathPoint& iTo, const ZorMathVector& iSide) {
  const ZorMathVector chord = iTo - iFrom;
  const ZorMathDirection along(chord);
  // Takes off the part of the side that runs along the chord, to get a right angle. The side must
  // not be parallel to the chord, or nothing is left to give a direction.
  const ZorMathDirection across(iSide - along * (iSide * along));
  return {iFrom, chord, across * chord.Norm(), (along ^ across) * chord.Norm()};
}

}  // namespace

int ZorTopSimilarCurve::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Reference, 1, 1, 0);
  for (ZorBody* end : {static_cast<ZorBody*>(_Ends[0]), static_cast<ZorBody*>(_Ends[1])})
    ZorTopCheckType::IsBodyOneDimensionValid(end, 0, 0, 0);
  const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(_Reference->GetDomain(1));
  const ZorMathPoint from = edges.front().GetFirstVertex()->GetMathPoint(), to = edges.back().GetLastVertex()->GetMathPoint();
  const ZorMathPoint newFrom = _Ends[0]->GetCells<ZorVertex>()[1]->GetMathPoint();
  const ZorMathPoint newTo = _Ends[1]->GetCells<ZorVertex>()[1]->GetMathPoint();
  const double resolution = GetFactory()->GetResolution();
  // Chords of no length would give no direction, and the scaling below divides by the old one's
  // square.
  if (from.DistanceTo(to) <= resolution || newFrom.DistanceTo(newTo) <= resolution) ZorRaise(ZorErrors::TopOpInTooCloseLimits);

  // Without companions the copy turns by as little as it can.
  const ZorMathDirection chord(to - from), newChord(newTo - newFrom);
  const auto liesAcross = [](const ZorMathVector& side, const ZorMathDirection& way) { return (side ^ way).Norm() > 1e-6; };
  // The cross product is at right angles to both chords, so using it in both frames turns the copy
  // within their common plane.
  ZorMathVector side = chord ^ newChord, newSide = side;
  // Parallel or opposite chords have no such product; z serves instead, or x when the chord itself
  // runs along z.
  if (!liesAcross(side, chord)) side = newSide = liesAcross({0, 0, 1}, chord) ? ZorMathVector(0, 0, 1) : ZorMathVector(1, 0, 0);
  if (_Companion && _NewCompanion) {
    const ZorMathVector old = DirectionFrom(_Companion, from), next = DirectionFrom(_NewCompanion, newFrom);
    if (liesAcross(old, chord) && liesAcross(next, newChord)) {
      side = old;
      newSide = next;
    }
  }
  const Frame old = MakeFrame(from, to, side), next = MakeFrame(newFrom, newTo, newSide);
  const double square = old.Along.SquareNorm();
  const auto image = [&](const ZorMathVector& vector) {
    // One division by the square both normalizes the old frame and scales: for chords of 2 and 6,
    // a unit vector along the old one gives 6 * 2 / 4 = 3.
    return (next.Along * (vector * old.Along) + next.Across * (vector * old.Across) + next.Beside * (vector * old.Beside)) /
           square;
  };
  const ZorMathVector columns[3] = {image({1, 0, 0}), image({0, 1, 0}), image({0, 0, 1})};
  // Chosen so that the old start, once turned and scaled, falls on the new one.
  const ZorMathVector shift = (newFrom - ZorMathPoint()) - image(from - ZorMathPoint());
  ZorTransfoManager manager(ZorMathTransformation(columns, shift), GetFactory());
  manager.Add(_Reference);
  manager.Run();
  manager.WriteReport(GetJournal(), ZorQelJournal::Creation);
  SetResult(static_cast<ZorBody*>(manager.ReadImage(_Reference)));
  return 0;
}

ZorTopSimilarCurve* ZorCreateTopSimilarCurve(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iReference,
                                             ZorBody* iCompanion, ZorBody*) {
  return iFactory && iReference ? new ZorTopSimilarCurve(iFactory, iTopData, iReference, iCompanion) : nullptr;
}
