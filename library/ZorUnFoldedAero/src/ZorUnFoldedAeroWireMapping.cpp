/*
 * Finds places on a wire, given as a curve index from 0 and a parameter, whose tangent is
 * perpendicular to the way to a point, and places where the wire crosses a plane. FindFoot
 * searches the whole wire, while FollowFoot starts from a known place and walks from edge to edge.
 * Both judge a place by the point and oriented tangent that Eval returns. Objects come from
 * Create, which turns down bodies that aren't a single wire.
 */
#include "ZorUnFoldedAeroWireMapping.h"

#include "math/ZorMathRoots.h"
#include "search/ZorBodySearch.h"

using Place = ZorUnFoldedAeroWireMapping::Place;
using Local = ZorUnFoldedAeroWireMapping::Local;

// How far along the wire a foot may be off, as a share of the way there.
static constexpr double FootError = 1e-8;
// Parts of an edge in which a plane is looked for.
static constexpr int StepsToCrossing = 16;

// The constructor casts the first domain to a wire unchecked, so the tests here have to come
// before it. Returns null too when no precise mapping of the curve can be made.
std::unique_ptr<ZorUnFoldedAeroWireMapping> ZorUnFoldedAeroWireMapping::Create(ZorBody* iBody) {
  if (!iBody || iBody->GetNumberOfDomains() != 1 || !dynamic_cast<ZorWire*>(iBody->GetDomain(1))) return nullptr;
  std::unique_ptr<ZorUnFoldedAeroWireMapping> mapping(new ZorUnFoldedAeroWireMapping(iBody));
  return mapping->_Mapping ? std::move(mapping) : nullptr;
}

ZorUnFoldedAeroWireMapping::ZorUnFoldedAeroWireMapping(ZorBody* iBody)
    : _Body(iBody),
      _Wire(static_cast<ZorWire*>(iBody->GetDomain(1))),
      _Curve(CreateCompositeCurve(iBody)),
      _Mapping(CreatePreciseCompositeCurveMapping(_Curve.get())) {}

Local ZorUnFoldedAeroWireMapping::Eval(const ZorFrFCompositeCurve& iCurve, const Place& iPlace) {
  const ZorLimitedCurve& piece = iCurve.GetPiece(iPlace.Curve);
  const ZorCrvEvalLocal local =
      piece.Curve->Eval(iPlace.Param, ZorCrvEvalCommand::EvalPoint | ZorCrvEvalCommand::EvalFirstDerivative);
  // The derivative is turned by the orientation of the piece, so tangents run along the wire even
  // on edges that are used backwards. FollowFoot relies on that to choose the next edge.
  return {local.Point, local.First * static_cast<double>(piece.Orientation)};
}

std::optional<Place> ZorUnFoldedAeroWireMapping::GetPlace(double iParam, double iEdge) const {
  // Edge numbers are stored as doubles and count from 1, so they are rounded before the shift: 2.0
  // and 2.4 both give curve 1, while 0.4 gives -1 and no place.
  const int curve = static_cast<int>(std::floor(iEdge + 0.5)) - 1;
  if (curve < 0 || curve >= _Curve->GetNumberOfCurves()) return std::nullopt;
  return Place{curve, _Curve->GetPiece(curve).Curve->CreateParam(iParam)};
}

bool ZorUnFoldedAeroWireMapping::IsFoot(const ZorMathPoint& iPoint, const Local& iLocal) const {
  const ZorMathVector way = iPoint - iLocal.Point;
  // The allowance grows with the distance: 99 away from the wire, the product with the tangent may
  // reach 1e-6.
  return std::abs(way * iLocal.Tangent) <= FootError * (1 + way.Norm());
}

std::optional<Place> ZorUnFoldedAeroWireMapping::FindFoot(const ZorMathPoint& iPoint, bool iAlsoFartherThanEnd) const {
  const auto placeOf = [&](const ZorBodyPlace& found) { return _Curve->FindPlace(found.CurveParam); };
  const ZorBodyPlace nearest = ZorFindNearestOnBody(_Body, iPoint);
  const Place place = placeOf(nearest);
  if (place.Curve < 0) return std::nullopt;
  const Local end = Eval(place);
  // On an open wire the nearest place may be an end that isn't a foot, which shows in a tangent
  // part of the way above the resolution. A closed wire has no ends, so its nearest place is taken
  // as it is.
  if (IsClosed() || std::abs((iPoint - end.Point) * end.Tangent) <= _Wire->GetFactory()->GetResolution()) return place;
  if (!iAlsoFartherThanEnd) return std::nullopt;
  // An end is nearest. A foot farther away holds when the wire, seen from that end, turns towards it on the point's side.
  const bool isLast = (iPoint - end.Point) * end.Tangent > 0;
  const ZorMathVector outwards = isLast ? end.Tangent : -end.Tangent, toPoint = iPoint - end.Point;
  std::optional<Place> found;
  double least = ZorMathInfinite;
  for (const ZorBodyPlace& foot : ZorFindFeetOnBody(_Body, iPoint, nullptr)) {
    // Both cross products must point the same way. With outwards (1,0,0) and toPoint (1,1,0), a
    // foot at (0,3,0) from the end gives 3 and stays, while one at (0,-3,0) gives -3 and is passed
    // over.
    if (foot.Distance >= least || ((outwards ^ toPoint) * (toPoint ^ (foot.Point - end.Point))) <= 0) continue;
    least = foot.Distance;
    found = placeOf(foot);
  }
  return found;
}

std::optional<Place> ZorUnFoldedAeroWireMapping::FollowFoot(const ZorMathPoint& iPoint, const Place& iFrom) const {
  Place place = iFrom;
  int last = 0;
  // One step more than there are edges lets the walk on a closed wire return to the edge it began
  // on, now searched from its other end.
  for (int step = 0; step <= _Curve->GetNumberOfCurves(); step++) {
    const ZorLimitedCurve& piece = _Curve->GetPiece(place.Curve);
    const ZorMathInterval part{piece.Limits.GetLow().GetValue(), piece.Limits.GetHigh().GetValue()};
    place.Param = piece.Curve->CreateParam(piece.Curve->FindFootNear(iPoint, place.Param.GetValue(), part));
    const Local local = Eval(place);
    if (IsFoot(iPoint, local)) return place;
    const int sense = (iPoint - local.Point) * local.Tangent > 0 ? 1 : -1;
    // The last edge sent the search forwards and this one sends it back, or the reverse, so going
    // on would swing between the two. At the first step last is 0 and can't match.
    if (sense == -last) return std::nullopt;  // between two edges that meet in a corner
    last = sense;
    const int count = _Curve->GetNumberOfCurves();
    place.Curve += sense;
    // The count is added first because the remainder of a negative number is negative: of 4 edges,
    // -1 becomes 3 and 4 becomes 0.
    if (IsClosed()) place.Curve = (place.Curve + count) % count;
    if (place.Curve < 0 || place.Curve >= count) {
      place.Curve -= sense;
      // Past an open end the step is undone. The end still counts as a foot within the resolution,
      // which is another measure than the one in IsFoot.
      const bool isAtEnd = std::abs((iPoint - local.Point) * local.Tangent) <= _Wire->GetFactory()->GetResolution();
      return isAtEnd ? std::optional(place) : std::nullopt;
    }
    const ZorLimitedCurve& next = _Curve->GetPiece(place.Curve);
    place.Param = sense > 0 ? next.GetFirstParam() : next.GetLastParam();
  }
  return std::nullopt;
}

std::optional<Place> ZorUnFoldedAeroWireMapping::FindCrossing(const Local& iPlane) const {
  std::optional<Place> found;
  double least = ZorMathInfinite;
  for (int i = 0; i < _Curve->GetNumberOfCurves(); i++) {
    const ZorLimitedCurve& piece = _Curve->GetPiece(i);
    // Signed height over the plane through iPlane.Point with the tangent as its normal, scaled by
    // the tangent's length. Its zeros are the crossings.
    const auto height = [&](double param) { return (piece.Curve->EvalPoint(param) - iPlane.Point) * iPlane.Tangent; };
    const ZorMathInterval part{piece.Limits.GetLow().GetValue(), piece.Limits.GetHigh().GetValue()};
    for (const double root : ZorMathFindRoots(height, part, {.Steps = StepsToCrossing, .ValueTolerance = FootError})) {
      const double distance = piece.Curve->EvalPoint(root).DistanceTo(iPlane.Point);
      // Of several crossings the one nearest to the plane's point wins; at equal distance the
      // earlier one stays.
      if (distance >= least) continue;
      least = distance;
      found = {i, piece.Curve->CreateParam(root)};
    }
  }
  return found;
}
