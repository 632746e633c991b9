/*
 * Represents a wire as a chain of base curves and maps it to one parameter from 0 to 1 by length.
 * The composite curve collects a piece for each edge, with limits and sense, and finds places on
 * them. The mapping measures those pieces once, stores their bounds as shares of the total, and
 * converts between a place on a piece and the global parameter. Evaluation goes through that
 * conversion.
 */
#include "curves/ZorFrFCompositeCurve.h"

#include <algorithm>
#include <cmath>

#include "geometry/ZorFootPoints.h"

namespace {

// An edge curve can have another edge curve as its reference, so this descends until it meets a
// curve of another kind.
ZorCurve* FindBaseCurve(ZorEdgeCurve* iEdgeCurve) {
  ZorCurve* curve = iEdgeCurve;
  while (auto* const bundle = dynamic_cast<ZorEdgeCurve*>(curve)) curve = bundle->GetReferenceCurve();
  return curve;
}

ZorMathInterval ToInterval(const ZorCrvLimits& iLimits) { return {iLimits.GetLow().GetValue(), iLimits.GetHigh().GetValue()}; }

}  // namespace

// The cells are taken for edges without a check, so the wire must be of dimension 1, as
// CreateCompositeCurve ensures.
ZorFrFCompositeCurve::ZorFrFCompositeCurve(const ZorDomain* iWire) {
  for (const ZorDomain::Entry& entry : iWire->GetEntries()) {
    auto* const edge = static_cast<ZorEdge*>(entry.Cell.Get());
    short onCurve = 1;
    ZorEdgeCurve* const edgeCurve = edge->GetEdgeCurve(&onCurve);
    ZorCurve* const curve = FindBaseCurve(edgeCurve);
    const ZorCrvLimits limits(edgeCurve->Convert(edge->GetStartParam(), curve), edgeCurve->Convert(edge->GetEndParam(), curve));
    // Three signs multiply: the wire's use of the edge, the edge on its edge curve, and that one
    // against the base curve. With -1, 1 and -1 the wire runs the base curve forwards.
    const short sense = static_cast<short>(entry.Orientation * onCurve * edgeCurve->GetOrientation(curve));
    // The three lists grow together, so one index serves for piece, curve and edge.
    _Pieces.push_back({curve, limits, sense});
    _Kept.emplace_back(curve);
    _Edges.emplace_back(edge);
  }
}

ZorFrFCCvParam ZorFrFCompositeCurve::FindPlace(const ZorCrvParam& iParam) const {
  ZorFrFCCvParam found;
  double smallest = ZorMathInfinite;
  for (int i = 0; i < GetNumberOfCurves(); i++) {
    const ZorLimitedCurve& piece = GetPiece(i);
    ZorCrvParam param = iParam;
    if (const auto* const bundle = dynamic_cast<const ZorEdgeCurve*>(iParam.GetCurve())) {
      // No orientation means that the piece's curve does not belong to this edge curve.
      if (!bundle->GetOrientation(piece.Curve)) continue;
      param = bundle->Convert(iParam, piece.Curve);
    } else if (iParam.GetCurve() != piece.Curve) {
      continue;
    }
    const ZorMathInterval part = ToInterval(piece.Limits);
    // How far the parameter lies outside the piece, 0 within it: for limits 2 to 5, a value of 7
    // gives 2. On a tie the earlier piece stays, and the parameter is returned without being
    // pulled into the limits.
    const double outside = std::max({0.0, part.Low - param.GetValue(), param.GetValue() - part.High});
    if (outside >= smallest) continue;
    smallest = outside;
    found = {i, param};
  }
  return found;
}

ZorFrFCCvParam ZorFrFCompositeCurve::FindNearest(const ZorMathPoint& iPoint, double& oDistance) const {
  ZorFrFCCvParam nearest;
  oDistance = ZorMathInfinite;
  for (int i = 0; i < GetNumberOfCurves(); i++) {
    const ZorLimitedCurve& piece = GetPiece(i);
    ZorCurveFeet feet(piece.Curve, ToInterval(piece.Limits), piece.Curve->GetFactory()->GetResolution());
    const ZorCurveMinimum minimum = feet.FindNearest(iPoint);
    // At equal distance, as at a shared vertex, the earlier piece wins.
    if (minimum.Distance >= oDistance) continue;
    oDistance = minimum.Distance;
    nearest = {i, piece.Curve->CreateParam(minimum.Param)};
  }
  return nearest;
}

ZorFrFCompositeCurve* CreateCompositeCurve(const ZorBody* iBody, int, int) {
  const ZorDomain* const wire = iBody && iBody->GetNumberOfDomains() ? iBody->GetDomain(1) : nullptr;
  return wire && wire->GetDimension() == 1 && wire->GetNumberOfCells() ? new ZorFrFCompositeCurve(wire) : nullptr;
}

ZorFrFCompositeCurve* CreateCompositeCurve(const ZorBody* iBody, ZorListPtrZorEdge& oEdges, int, int) {
  // Emptied first, so that a refused body leaves no edges of an earlier call.
  oEdges.Empty();
  ZorFrFCompositeCurve* const curve = CreateCompositeCurve(iBody);
  for (int i = 0; curve && i < curve->GetNumberOfCurves(); i++) oEdges.Append(curve->GetEdge(i));
  return curve;
}

// Bounds hold one value more than there are pieces. Lengths 1 and 3 add up to 0, 1, 4 and become
// 0, 0.25, 1. A total of zero is left undivided.
ZorFrFCompositeCurveMapping::ZorFrFCompositeCurveMapping(const ZorFrFCompositeCurve* iCurve) : _Curve(iCurve), _Bounds{0} {
  for (int i = 0; i < iCurve->GetNumberOfCurves(); i++) {
    const ZorLimitedCurve& piece = iCurve->GetPiece(i);
    _Lengths.emplace_back(nullptr, piece.Curve);
    _Length += _Lengths.back().GetLengthFromParams(piece.Limits.GetLow(), piece.Limits.GetHigh());
    _Bounds.push_back(_Length);
  }
  if (_Length > 0)
    for (double& bound : _Bounds) bound /= _Length;
}

double ZorFrFCompositeCurveMapping::GetGlobalParam(const ZorFrFCCvParam& iPlace) const {
  const auto curve = static_cast<std::size_t>(iPlace.Curve);
  const ZorLimitedCurve& piece = _Curve->GetPiece(iPlace.Curve);
  // Length from the piece's start in the sense of the wire; the orientation makes it positive on a
  // piece run backwards. With bounds 0, 0.25, 1 and total length 4, a run of 1.5 on the second
  // piece gives 0.25 + 0.375 = 0.625.
  const double run = _Lengths.at(curve).GetLengthFromParams(piece.GetFirstParam(), iPlace.Param) * piece.Orientation;
  return std::clamp(_Bounds[curve] + run / _Length, _Bounds[curve], _Bounds[curve + 1]);
}

ZorFrFCCvParam ZorFrFCompositeCurveMapping::GetPlace(double iGlobalParam) const {
  // Only the inner bounds are searched, so values beyond the ends fall to the first or last piece.
  // On an inner bound the later piece is taken: with 0, 0.25, 1 the value 0.25 gives piece 1.
  const auto next = std::upper_bound(_Bounds.begin() + 1, _Bounds.end() - 1, iGlobalParam);
  return GetPlaceOnCurve(iGlobalParam, static_cast<int>(next - _Bounds.begin()) - 1);
}

ZorFrFCCvParam ZorFrFCompositeCurveMapping::GetPlaceOnCurve(double iGlobalParam, int iCurve) const {
  const auto curve = static_cast<std::size_t>(iCurve);
  const ZorLimitedCurve& piece = _Curve->GetPiece(iCurve);
  // At or beyond a bound the piece's own end parameter is returned exactly, with no solving by
  // length.
  if (iGlobalParam <= _Bounds.at(curve)) return {iCurve, piece.GetFirstParam()};
  if (iGlobalParam >= _Bounds.at(curve + 1)) return {iCurve, piece.GetLastParam()};
  const double run = (iGlobalParam - _Bounds[curve]) * _Length;
  return {iCurve, _Lengths[curve].GetParamFromLength(piece.GetFirstParam(), run * piece.Orientation)};
}

ZorMathPoint ZorFrFCompositeCurveMapping::EvalPoint(double iGlobalParam) const {
  const ZorFrFCCvParam place = GetPlace(iGlobalParam);
  return _Curve->GetPiece(place.Curve).Curve->Eval(place.Param).Point;
}

ZorMathVector ZorFrFCompositeCurveMapping::EvalFirstDeriv(double iGlobalParam) const {
  const ZorFrFCCvParam place = GetPlace(iGlobalParam);
  const ZorLimitedCurve& piece = _Curve->GetPiece(place.Curve);
  const ZorMathDirection tangent = piece.Curve->Eval(place.Param, ZorCrvEvalCommand::EvalFirstDerivative).First;
  // The global parameter runs at even pace over the whole length, so the derivative has that
  // length as its size and the wire's sense as its direction.
  return tangent * (piece.Orientation * _Length);
}

template <class Curve>
static ZorFrFCompositeCurveMapping* CreateMapping(const Curve& iCurve) {
  if (!iCurve) return nullptr;
  auto mapping = std::make_unique<ZorFrFCompositeCurveMapping>(iCurve);
  // A zero length would be a divisor in GetGlobalParam, so such a mapping is dropped here.
  return mapping->GetLength() > 0 ? mapping.release() : nullptr;
}
ZorFrFCompositeCurveMapping* CreatePreciseCompositeCurveMapping(const ZorFrFCompositeCurve* iCurve) {
  return CreateMapping(iCurve);
}
ZorFrFCompositeCurveMapping* CreatePreciseCompositeCurveMapping(std::shared_ptr<const ZorFrFCompositeCurve> iCurve) {
  return CreateMapping(iCurve);
}
