/*
 * Carries vertices between a folded wire and its flat counterpart by a table of pairs: X is a part
 * of the folded length, Y the matching part of the flat one, both from 0 to 1. One constructor
 * takes the table ready made; the other fills it by its type, from the ends, the edges, points
 * stored on edges or places stored on wires. Both report methods then go through Carry, which
 * finds the vertex on the source wire, interpolates between two neighbouring pairs and makes a new
 * record on the target wire. An empty table makes every report fail.
 */
#include "ZorPairedReportLaw.h"

#include <algorithm>
#include <cmath>

#include "ZorUnFoldedAeroAttributes.h"
#include "build/ZorTopVertex.h"
#include "search/ZorPointSolutions.h"
#include "system/ZorError.h"

using Mapping = ZorUnFoldedAeroWireMapping;

// In resolutions: how far points may lie off the edges that carry them.
static constexpr double OffEdge = 10;

// Takes the pairs as they come, without testing their order or number.
ZorPairedReportLaw::ZorPairedReportLaw(int iType, ZorBody* iFolded, ZorBody* iFlat, const Pairs& iPairs)
    : _Type(iType), _Folded(Mapping::Create(iFolded)), _Flat(Mapping::Create(iFlat)), _Pairs(iPairs) {}

ZorPairedReportLaw::ZorPairedReportLaw(int iType, ZorBody* iFolded, ZorBody* iFlat)
    : ZorPairedReportLaw(iType, iFolded, iFlat, {}) {
  bool isGood = _Folded && _Flat;
  // Two pairs make one straight relation over the whole length, so what lies at 0.3 of one wire
  // goes to 0.3 of the other.
  if (isGood && iType == Global) _Pairs = {{0, 0}, {1, 1}};
  if (isGood && iType == Isotopological) isGood = AddEdges();
  if (isGood && iType == Mapping3D) isGood = AddPointsOfEdges();
  if (isGood && iType == CCVMapping3D) isGood = AddPlacesOfWires();
  // Pairs may have been gathered against the folded wire: 1, 0.4, 0 becomes 0, 0.4, 1.
  if (isGood && _Pairs.size() > 1 && _Pairs.front().X > _Pairs.back().X) std::ranges::reverse(_Pairs);
  // At least two pairs are needed to interpolate, and X mustn't fall anywhere. Y isn't tested, so
  // the flat wire may run the other way. Whatever fails ends with an empty table.
  if (isGood && _Pairs.size() > 1 && std::ranges::is_sorted(_Pairs, {}, &ZorMathPoint2D::X)) return;
  _Pairs.clear();
  ZorQelnull();
}

// Edges correspond by their order, so both wires need the same number. With folded bounds 0, 0.5,
// 1 and flat ones 0, 0.4, 1, the folded part 0.25 goes to 0.2.
bool ZorPairedReportLaw::AddEdges() {
  const std::vector<double>&folded = _Folded->GetMapping().GetBounds(), &flat = _Flat->GetMapping().GetBounds();
  if (folded.size() != flat.size()) return false;
  for (std::size_t i = 0; i < folded.size(); i++) _Pairs.push_back({folded[i], flat[i]});
  return true;
}

// The part of the whole wire at which the point lies on one of its edges. Both ends of a closed edge are one point: what comes
// after others is its end.
static double FindPart(const Mapping& iWire, int iCurve, const double* iPoint, double iAfter) {
  const ZorLimitedCurve& piece = iWire.GetCurve().GetPiece(iCurve);
  const ZorMathPoint point(iPoint[0], iPoint[1], iPoint[2]);
  // The search keeps to the limits of this one edge, so that a point can't land on a neighbour
  // that passes nearer.
  ZorPointOnCurveSearch search(piece.Curve->GetFactory(), point, piece.Curve, ZorPointSearch::Nearest);
  search.SetLimits(piece.Limits);
  search.Run();
  // -1 can't be a part of the length, and callers take it as failure.
  if (search.GetDistance() > OffEdge * piece.Curve->GetFactory()->GetResolution()) return -1;
  const double part = iWire.GetMapping().GetGlobalParam({iCurve, search.GetParam()});
  const auto first = static_cast<std::size_t>(iCurve);
  const std::vector<double>& bounds = iWire.GetMapping().GetBounds();
  const ZorMathPoint end = piece.Curve->Eval(piece.GetLastParam()).Point;
  const bool isAtBothEnds = end.DistanceTo(piece.Curve->Eval(piece.GetFirstParam()).Point) < 1e-6 && end.DistanceTo(point) < 1e-3;
  // For a closed edge from 0.2 to 0.5, a point at the joint gives 0.2 when the last part was at
  // most 0.2, and 0.5 when it was, say, 0.3.
  return isAtBothEnds ? bounds[iAfter > bounds[first] ? first + 1 : first] : part;
}

// Points stored on an edge correspond by their index to those on the edge of the same number in
// the other wire. Different counts, an edge without points or a point too far off its edge spoil
// the whole table.
bool ZorPairedReportLaw::AddPointsOfEdges() {
  const int count = _Folded->GetCurve().GetNumberOfCurves();
  if (count != _Flat->GetCurve().GetNumberOfCurves()) return false;
  ZorMathSetOfPointsND folded(3), flat(3);
  ZorMathPoint2D last{-1, -1};
  for (int i = 0; i < count; i++) {
    ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(_Folded->GetCurve().GetEdge(i), folded);
    ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(_Flat->GetCurve().GetEdge(i), flat);
    if (!folded.GetNumberOfPoints() || folded.GetNumberOfPoints() != flat.GetNumberOfPoints()) return false;
    Pairs pairs;
    for (int point = 0; point < folded.GetNumberOfPoints(); point++) {
      last = {FindPart(*_Folded, i, folded.GetPoint(point), last.X), FindPart(*_Flat, i, flat.GetPoint(point), last.Y)};
      if (last.X < 0 || last.Y < 0) return false;
      pairs.push_back(last);
    }
    // Points run with their edge, which the wire may run backwards.
    if (pairs.front().X > pairs.back().X) std::ranges::reverse(pairs);
    // Neighbouring edges share a point, which would otherwise come twice in a row.
    for (const ZorMathPoint2D& pair : pairs)
      if (_Pairs.empty() || pair != _Pairs.back()) _Pairs.push_back(pair);
    // The next edge has to start from the last pair in wire order, which the reversal may have
    // changed.
    last = pairs.back();
  }
  return true;
}

bool ZorPairedReportLaw::AddPlacesOfWires() {
  ZorMathSetOfPointsND folded(3), flat(3);
  ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(_Folded->GetWire(), folded);
  ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(_Flat->GetWire(), flat);
  if (folded.GetNumberOfPoints() != flat.GetNumberOfPoints()) return false;
  const auto partOf = [](const Mapping& wire, const double* place) {
    // The first coordinate is the parameter and the second the edge number, counted from 1; the
    // third isn't read.
    const std::optional<Mapping::Place> found = wire.GetPlace(place[0], place[1]);
    return found ? wire.GetMapping().GetGlobalParam(*found) : -1.0;
  };
  for (int i = 0; i < folded.GetNumberOfPoints(); i++) {
    const ZorMathPoint2D pair{partOf(*_Folded, folded.GetPoint(i)), partOf(*_Flat, flat.GetPoint(i))};
    if (pair.X < 0 || pair.Y < 0) return false;
    if (_Pairs.empty() || pair != _Pairs.back()) _Pairs.push_back(pair);
  }
  return true;
}

static std::optional<Mapping::Place> FindPlaceOfVertex(const Mapping& iWire, const ZorUnFoldedVertex& iRecord) {
  // The recorded parameter and edge go first. When they name no edge of this wire, the first
  // vertex of the record's body is brought to the nearest place instead.
  if (const std::optional<Mapping::Place> place = iWire.GetPlace(iRecord.Parameter, iRecord.EdgeNumber)) return place;
  const ZorListPtr<ZorVertex> vertices = iRecord.PointBody ? iRecord.PointBody->GetCells<ZorVertex>() : ZorListPtr<ZorVertex>();
  if (!vertices.Size()) return std::nullopt;
  double distance;
  const Mapping::Place nearest = iWire.GetCurve().FindNearest(vertices[1]->GetMathPoint(), distance);
  return nearest.Curve < 0 ? std::nullopt : std::optional(nearest);  // none from a point out of this world
}

// `iFrom` and `iTo` are the coordinates of the pairs.
static long Carry(const Mapping* iSource, const Mapping* iTarget, const ZorPairedReportLaw::Pairs& iPairs,
                  double ZorMathPoint2D::*iFrom, double ZorMathPoint2D::*iTo, const ZorUnFoldedVertex* iRecord,
                  ZorUnFoldedVertex*& oRecord) {
  oRecord = nullptr;
  if (!iRecord || iPairs.empty()) return E_FAIL;
  const std::optional<Mapping::Place> place = FindPlaceOfVertex(*iSource, *iRecord);
  if (!place) return E_FAIL;
  // The resolution as a part of the length: 0.001 on a wire of 100 gives 1e-5. A vertex that
  // misses the range of the pairs by no more than this is moved to its end, others fail.
  const double slack = iSource->GetWire()->GetFactory()->GetResolution() / iSource->GetMapping().GetLength();
  // Seen from the flat wire the table may run downwards, so the lower end has to be picked out.
  const auto [first, last] = std::minmax(iPairs.front().*iFrom, iPairs.back().*iFrom);
  double part = iSource->GetMapping().GetGlobalParam(*place);
  if (part < first - slack || part > last + slack) return E_FAIL;
  part = std::clamp(part, first, last);
  const auto holds = [&](const ZorMathPoint2D& before, const ZorMathPoint2D& after) {
    // The product is at most 0 when the part lies between both pairs or on one of them. Pairs with
    // equal source values are passed over, since the share below divides by their difference. On a
    // shared pair the earlier interval wins.
    return (part - before.*iFrom) * (part - after.*iFrom) <= 0 && before.*iFrom != after.*iFrom;
  };
  const auto before = std::ranges::adjacent_find(iPairs, holds);
  if (before == iPairs.end()) return E_FAIL;
  const ZorMathPoint2D &from = *before, &to = *std::next(before);
  // Between (0.2, 0.1) and (0.6, 0.5) the part 0.3 has a share of 0.25, which gives 0.1 + 0.25 *
  // 0.4 = 0.2 on the target.
  const double share = (part - from.*iFrom) / (to.*iFrom - from.*iFrom);
  const Mapping::Place found = iTarget->GetMapping().GetPlace(from.*iTo + share * (to.*iTo - from.*iTo));

  ZorGeoFactory* const factory = iTarget->GetWire()->GetFactory();
  ZorCurve* const curve = iTarget->GetCurve().GetPiece(found.Curve).Curve;
  // The caller gets a new record. Its edge number counts from 1, while curves count from 0.
  oRecord = new ZorUnFoldedVertex(factory);
  oRecord->PointBody = ZorCreateVertex(factory, nullptr, factory->CreatePoint(curve, found.Param));
  oRecord->Wire = iTarget->GetWire();
  oRecord->Parameter = found.Param.GetValue();
  oRecord->EdgeNumber = found.Curve + 1;
  return S_OK;
}

// Both directions read the same table; swapping the coordinates that serve as source and target
// turns it round.
long ZorPairedReportLaw::ReportFDToFP(ZorUnFoldedVertex* iFolded, ZorUnFoldedVertex*& oFlat) {
  return Carry(_Folded.get(), _Flat.get(), _Pairs, &ZorMathPoint2D::X, &ZorMathPoint2D::Y, iFolded, oFlat);
}
long ZorPairedReportLaw::ReportFPToFD(ZorUnFoldedVertex* iFlat, ZorUnFoldedVertex*& oFolded) {
  return Carry(_Flat.get(), _Folded.get(), _Pairs, &ZorMathPoint2D::Y, &ZorMathPoint2D::X, iFlat, oFolded);
}

// The creators differ just in how the table is filled. Factories are taken from the wires and
// their curves, not from the argument.
ZorUnFoldedAeroReportLaw* ZorCreateUnFoldedAeroGlobalReportLaw(ZorGeoFactory*, ZorSoftwareConfiguration*, ZorBody* iFolded,
                                                               ZorBody* iFlat) {
  return new ZorPairedReportLaw(ZorPairedReportLaw::Global, iFolded, iFlat);
}
ZorUnFoldedAeroReportLaw* ZorCreateUnFoldedAeroIsotopologicalReportLaw(ZorGeoFactory*, ZorSoftwareConfiguration*,
                                                                       ZorBody* iFolded, ZorBody* iFlat) {
  return new ZorPairedReportLaw(ZorPairedReportLaw::Isotopological, iFolded, iFlat);
}
ZorUnFoldedAeroReportLaw* ZorCreateUnFoldedAeroMapping3DReportLaw(ZorGeoFactory*, ZorSoftwareConfiguration*, ZorBody* iFolded,
                                                                  ZorBody* iFlat) {
  return new ZorPairedReportLaw(ZorPairedReportLaw::Mapping3D, iFolded, iFlat);
}
ZorUnFoldedAeroReportLaw* ZorCreateUnFoldedAeroCCVMapping3DReportLaw(ZorGeoFactory*, ZorSoftwareConfiguration*, ZorBody* iFolded,
                                                                     ZorBody* iFlat) {
  return new ZorPairedReportLaw(ZorPairedReportLaw::CCVMapping3D, iFolded, iFlat);
}
