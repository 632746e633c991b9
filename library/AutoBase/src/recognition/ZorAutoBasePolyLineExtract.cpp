/*
 * Works on a range of point indices of one poly-line, which it reaches through its owner. The
 * range comes from AddIndex or SetSubInterval and must exist before points can be read.
 * GetPolyPoints turns it into the point list that the lengths, distances and counts start from,
 * and the measuring methods leave out inactive points. Links to other extracts are kept per side,
 * +1 or -1: neighbours are coupled extracts, adjacent ones are the free extracts lying against a
 * coupled one.
 */
#include "AutoBase/ZorAutoBasePolyLineExtract.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "DebugDisplay.h"
#include "search/ZorFacePosition.h"

namespace {

using Points = ZorListPtr<ZorAutoBasePolyPoint>;

ZorMathPoint PlaceOf(const ZorAutoBasePolyPoint* iPoint) {
  ZorMathPoint place;
  iPoint->GetPoint(place);
  return place;
}

// The others have no place.
Points ActivePointsOf(const ZorAutoBasePolyLineExtract& iExtract) {
  Points all, active;
  iExtract.GetPolyPoints(all);
  for (ZorAutoBasePolyPoint* const point : all)
    if (point->IsActive()) active.Append(point);
  return active;
}

bool IsSign(int iSign) {
  if (iSign == 1 || iSign == -1) return true;
  ZorQelnull();
  return false;
}

}  // namespace

const char* ZorAutoBasePolyLineExtract::GetClassNameW() const { return "ZorAutoBasePolyLineExtract"; }

// The first index creates the range and its direction has no effect; direction counts from the
// second call on.
void ZorAutoBasePolyLineExtract::AddIndex(int iIndex, int iDirection) {
  if (_SubInterval)
    _SubInterval->AddIndex(iIndex, iDirection);
  else if (const ZorAutoBasePolyLine* const polyLine = GetPolyLine())
    _SubInterval = polyLine->CreateSubInterval(iIndex);
}
void ZorAutoBasePolyLineExtract::SetSubInterval(const ZorAutoBaseSubInterval& iSubInterval) {
  if (_SubInterval) AutoFilletInternalError();
  _SubInterval = iSubInterval.Clone();
}
// Without a range both ends are 0, which GetExtremity takes as no point.
void ZorAutoBasePolyLineExtract::GetIndexRange(int& oFirst, int& oLast) const {
  oFirst = oLast = 0;
  if (!_SubInterval) return ZorQelnull();
  oFirst = _SubInterval->GetStart();
  oLast = _SubInterval->GetLast();
}
ZorAutoBasePolyLine* ZorAutoBasePolyLineExtract::GetPolyLine() const {
  if (_Owner) return _Owner->GetPolyLine();
  ZorQelnull();
  return nullptr;
}
ZorAutoBasePolyLineSupport* ZorAutoBasePolyLineExtract::GetSupport() const {
  const ZorAutoBasePolyLine* const polyLine = GetPolyLine();
  return polyLine ? polyLine->GetSupport() : nullptr;
}
bool ZorAutoBasePolyLineExtract::IsClosed() const { return _SubInterval && _SubInterval->IsFullLoop(); }
bool ZorAutoBasePolyLineExtract::Overlaps(const ZorAutoBasePolyLineExtract* iOther) const {
  if (_SubInterval && iOther && iOther->_SubInterval) return _SubInterval->Intersects(iOther->_SubInterval.get(), true);
  ZorQelnull();
  return false;
}

void ZorAutoBasePolyLineExtract::SetNeighbourExtract(int iSide, ZorAutoBasePolyLineExtract* iExtract) {
  if (!IsSign(iSide)) return;
  if (iExtract && !iExtract->_Couple) AutoFilletInternalError();
  (iSide > 0 ? _NeighbourPlus : _NeighbourMinus) = iExtract;
}
ZorAutoBasePolyLineExtract* ZorAutoBasePolyLineExtract::GetNeighbourExtract(int iSide) const {
  return !IsSign(iSide) ? nullptr : iSide > 0 ? _NeighbourPlus : _NeighbourMinus;
}
void ZorAutoBasePolyLineExtract::SetAdjacentExtract(int iSide, ZorAutoBasePolyLineExtract* iFree) {
  if (!IsSign(iSide)) return;
  if (!_Couple) AutoFilletInternalError();
  (iSide > 0 ? _AdjacentPlus : _AdjacentMinus) = iFree;
  // The free extract gets the link back on its opposite side. Set at side 1 of A and side -1 of B,
  // it ends with A as its minus neighbour and B as its plus neighbour.
  if (iFree) iFree->SetNeighbourExtract(-iSide, this);
}
ZorAutoBasePolyLineExtract* ZorAutoBasePolyLineExtract::GetAdjacentExtract(int iSide) const {
  return !IsSign(iSide) ? nullptr : iSide > 0 ? _AdjacentPlus : _AdjacentMinus;
}

// Points are appended to what the list already holds, inactive ones included, so a caller can
// collect several extracts in one list.
void ZorAutoBasePolyLineExtract::GetPolyPoints(Points& ioPoints) const {
  const ZorAutoBasePolyLine* const polyLine = GetPolyLine();
  if (!polyLine || !_SubInterval) return ZorQelnull();
  ZorRawCollint indices;
  _SubInterval->GetIndices(indices);
  for (const int index : indices) ioPoints.Append(polyLine->GetPolyPoint(index));
}
ZorAutoBasePolyPoint* ZorAutoBasePolyLineExtract::GetPolyPointAt(int iPosition) const {
  const ZorAutoBasePolyLine* const polyLine = GetPolyLine();
  if (!polyLine || !_SubInterval) {
    ZorQelnull();
    return nullptr;
  }
  if (iPosition < 1 || iPosition > _SubInterval->GetNbIndices() + 1) AutoFilletInternalError();
  const int index = _SubInterval->GetIndexAt(iPosition);
  return index ? polyLine->GetPolyPoint(index) : nullptr;
}
// A positive iEnd takes the last point, a negative one the first. oBeyond gets the next poly-line
// point outside the extract, or null for a full loop, which has no outside.
ZorAutoBasePolyPoint* ZorAutoBasePolyLineExtract::GetExtremity(int iEnd, ZorAutoBasePolyPoint** oBeyond) const {
  if (iEnd == 0) AutoFilletInternalError();
  if (oBeyond) *oBeyond = nullptr;
  int first = 0, last = 0;
  GetIndexRange(first, last);
  const ZorAutoBasePolyLine* const polyLine = GetPolyLine();
  if (!polyLine || !first) return nullptr;
  ZorAutoBasePolyPoint* const point = polyLine->GetPolyPoint(iEnd > 0 ? last : first);
  if (oBeyond && !IsClosed()) *oBeyond = polyLine->GetNeighbourPoint(point, iEnd > 0 ? 1 : -1);
  return point;
}

int ZorAutoBasePolyLineExtract::GetHalfPointCount() const {
  const int count = GetNbPolyPoints();
  // From 3 to 8 points the result is 3; 9 points give 10 / 2 - 1 = 4.
  return count < 3 ? 0 : std::max((count + 1) / 2 - 1, 3);
}
double ZorAutoBasePolyLineExtract::GetLength() const {
  const Points points = ActivePointsOf(*this);
  double length = 0;
  for (int i = 2; i <= points.Size(); ++i) length += PlaceOf(points[i - 1]).DistanceTo(PlaceOf(points[i]));
  return length;
}
bool ZorAutoBasePolyLineExtract::GetMiddlePoint(ZorMathPoint& ioPoint) const {
  const Points points = ActivePointsOf(*this);
  const int count = points.Size();
  if (count > 0) {
    // With 5 active points both indices are 3 and that point itself results; with 4 they are 2 and
    // 3 and the middle of that step is taken.
    const ZorMathPoint before = PlaceOf(points[(count + 1) / 2]);
    ioPoint = before + (PlaceOf(points[count / 2 + 1]) - before) / 2;
  }
  return true;
}
double ZorAutoBasePolyLineExtract::SquareDistanceTo(const ZorMathPoint& iPoint) const {
  // -1 means no distance yet and is also the result when no point is active. Only the points are
  // measured, not the steps between them.
  double smallest = -1;
  for (const ZorAutoBasePolyPoint* const point : ActivePointsOf(*this)) {
    const double distance = (PlaceOf(point) - iPoint).SquareNorm();
    if (smallest < 0 || distance < smallest) smallest = distance;
  }
  return smallest;
}

// Counts the points passed before iPoint is reached, walking from the last point for a positive
// direction and from the first otherwise. With points at 0, 1, 2, 3, 4, tangents along +x and
// iPoint at 2.5, direction 1 passes 4 and 3 and gives 2, while -1 passes 0, 1 and 2 and gives 3.
// Inactive points and those within the resolution of iPoint are passed untested.
int ZorAutoBasePolyLineExtract::CountPointsBefore(const ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iPoint,
                                                  int iDirection) const {
  const double resolution = iContext->GetFactory()->GetResolution();
  Points points;
  GetPolyPoints(points);
  if (iDirection > 0) std::reverse(points.begin(), points.end());
  int passed = 0;
  for (ZorAutoBasePolyPoint* const point : points) {
    if (point->IsActive() && PlaceOf(point).DistanceTo(iPoint) > resolution) {
      ZorMathVector tangent;
      if (!point->ComputeTangentDirection(tangent)) {
        if (passed + 1 == points.Size()) break;
      } else if ((iPoint - PlaceOf(point)) * tangent * iDirection > 0) {
        break;
      }
    }
    ++passed;
  }
  return passed;
}
// Walks like CountPointsBefore but needs no tangents: a point is past iPoint when iPoint lies on
// its side towards the starting end. That end, which must be active, counts as 1, and the far end
// is not tested, so two or more points never give the full number.
int ZorAutoBasePolyLineExtract::CountPointsToPoint(const ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iPoint,
                                                   int iDirection) const {
  const double resolution = iContext->GetFactory()->GetResolution();
  Points points;
  GetPolyPoints(points);
  if (points.Size() == 0) return 0;
  if (iDirection > 0) std::reverse(points.begin(), points.end());
  const ZorMathPoint end = PlaceOf(points[1]);
  int count = 1;
  for (int i = 2; i < points.Size(); ++i, ++count) {
    if (!points[i]->IsActive()) continue;
    const ZorMathPoint place = PlaceOf(points[i]);
    if (place.DistanceTo(iPoint) > resolution && (iPoint - place) * (end - place) > 0) break;
  }
  return count;
}
// Appends the points between the two places; a null place leaves that side open. For points at 0
// to 4 with iFirst 1.5 and iLast 3.5, from becomes 2 + 1 = 3 and to becomes 5 - 1 = 4, which
// yields the points at 2 and 3.
void ZorAutoBasePolyLineExtract::GetPolyPointsBetween(const ZorAutoBaseThreadContext* iContext, Points& ioPoints,
                                                      const ZorMathPoint* iFirst, const ZorMathPoint* iLast) const {
  Points points;
  GetPolyPoints(points);
  int from = 1, to = points.Size();
  if (iFirst) {
    from = std::max(CountPointsToPoint(iContext, *iFirst, -1), 1) + 1;
    // With a single bound the start is held at the last point so that one remains; with both, from
    // may exceed to and nothing is appended.
    if (!iLast) from = std::min(from, points.Size());
  }
  if (iLast) {
    to = points.Size() - std::max(CountPointsToPoint(iContext, *iLast, 1), 1);
    if (!iFirst) to = std::max(to, 1);
  }
  for (int i = from; i <= to; ++i) ioPoints.Append(points[i]);
}

std::optional<ZorAutoBaseUVContext> ZorAutoBasePolyLineExtract::CreateUVContextAtDistance(int iEnd, double iDistance) const {
  if (iEnd == 0) {
    ZorQelnull();
    return std::nullopt;
  }
  Points points = ActivePointsOf(*this);
  if (iEnd > 0) std::reverse(points.begin(), points.end());
  const double tolerance = Oracle()->Tolerance().Length(), length = GetLength();
  if (length <= 10 * tolerance) return std::nullopt;
  // The distance is cut to a third of the length: 5 on a length of 9 becomes 3. With steps 1, 4, 4
  // the first leaves 2, and the place lies at 2 / 4 = 0.5 of the second.
  double left = std::min(iDistance, length / 3);
  for (int i = 2; i <= points.Size(); ++i) {
    const double step = PlaceOf(points[i - 1]).DistanceTo(PlaceOf(points[i]));
    if (step <= tolerance) continue;
    if (step < left) {
      left -= step;
      continue;
    }
    const ZorAutoBaseUVContext *before = nullptr, *after = nullptr;
    if (!ZorAutoBasePolyPoint::FindCommonFaceContexts(points[i - 1], points[i], before, after)) return std::nullopt;
    // On a closed surface both may be of different turns.
    const ZorSurface& surface = *after->GetGeometry();
    // The remainder takes the shorter way round: over a range of 360, from 350 to 10 is -340,
    // which becomes 20. Half of that leads to 360, which ZorTurnIntoFace then receives.
    const ZorSurParam low = surface.GetLimits().GetLow(), high = surface.GetLimits().GetHigh();
    const double part = left / step, u = after->GetU() - before->GetU(), v = after->GetV() - before->GetV();
    const ZorSurParam place = ZorTurnIntoFace(
        after->GetFace(), {before->GetU() + part * (surface.IsClosedU() ? std::remainder(u, high.U - low.U) : u),
                           before->GetV() + part * (surface.IsClosedV() ? std::remainder(v, high.V - low.V) : v)});
    return ZorAutoBaseUVContext(place.U, place.V, after->GetFace(), after->GetOrientation());
  }
  return std::nullopt;
}

void ZorAutoBasePolyLineExtract::DeactivateInnerPoints() {
  Points points;
  GetPolyPoints(points);
  // Two points at each end are spared, so fewer than five leave nothing to do. The range keeps its
  // indices, and with them the positions and the count.
  for (int i = 3; i <= points.Size() - 2; ++i) points[i]->DeleteContext();
}
void ZorAutoBasePolyLineExtract::Show(const ZorAutoBaseColor& iColor) const {
  Points points;
  GetPolyPoints(points);
  for (int i = 2; i <= points.Size(); ++i)
    if (points[i - 1]->IsActive() && points[i]->IsActive()) ShowLine(*this, PlaceOf(points[i - 1]), PlaceOf(points[i]), iColor);
}
