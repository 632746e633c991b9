/*
 * Represents a side track that runs along one or more extracts of a single polyline on a single
 * support. SetExtracts fixes the extracts once and checks that they belong together; the queries
 * rely on that and treat them as one continuous curve. End -1 is the start of the first extract
 * and end +1 the end of the last. The Connect methods record which ends are joined to neighbours
 * and which corner builds their vertices.
 */
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyLineExtract.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"

const char* ZorAutoBasePolyLineExtractTrack::GetClassNameW() const { return "ZorAutoBasePolyLineExtractTrack"; }
ZorAutoBasePolyLineExtractTrack* ZorAutoBasePolyLineExtractTrack::AsPolyLineExtractTrack() { return this; }

bool ZorAutoBasePolyLineExtractTrack::EstimateMiddle(ZorMathPoint& oPoint) {
  if (_Extracts.Size() == 0) return false;
  ZorMathVector sum;
  for (const ZorAutoBasePolyLineExtract* const extract : _Extracts) {
    ZorMathPoint middle;
    extract->GetMiddlePoint(middle);
    // The result is the plain mean of the middles, not weighted by length: middles at x = 0 and x
    // = 4 give x = 2. The default point serves as origin and cancels out.
    sum += middle - ZorMathPoint();
  }
  oPoint = ZorMathPoint() + sum / _Extracts.Size();
  return true;
}
bool ZorAutoBasePolyLineExtractTrack::IsLaidDown(ZorAutoBasePolyLineSupport*& oSupport) {
  oSupport = _Support;
  return true;
}
void ZorAutoBasePolyLineExtractTrack::Show(const ZorAutoBaseColor& iColor) {
  for (const ZorAutoBasePolyLineExtract* const extract : _Extracts) extract->Show(iColor);
}
void ZorAutoBasePolyLineExtractTrack::AskConstructorFrom(ZorAutoBaseHardZoneConstructor* iZoneConstructor) {
  if (iZoneConstructor) iZoneConstructor->CreateTrackConstructor(this);
}

void ZorAutoBasePolyLineExtractTrack::ConnectInZone(ZorAutoBaseZone* iZone, ZorAutoBaseTrack*, ZorAutoBaseTrack* iNext,
                                                    ZorListPtrZorAutoBaseBuildableObject&) {
  // One end is marked here, the one given by the side on which the zone lies, and that just when
  // the next track runs along extracts too.
  if (iNext && iNext->AsPolyLineExtractTrack()) MarkEndConnected(GetSide(iZone));
}
void ZorAutoBasePolyLineExtractTrack::ConnectInHardZone(ZorAutoBaseHardZone* iZone, ZorAutoBaseTrack* iPrevious,
                                                        ZorAutoBaseTrack* iNext,
                                                        ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  ZorAutoBaseHardZoneInit* const init = iZone->GetInit();
  // A track that isn't among the pair tracks of the corner is joined as in any other zone. For a
  // pair track the corner builds the vertices at both ends.
  if (!init || !init->GetPairTracks().Locate(this)) return ConnectInZone(iZone, iPrevious, iNext, ioObjects);
  for (const int end : {-1, 1}) SetEndVertexBuilder(end, init);
}
void ZorAutoBasePolyLineExtractTrack::ConnectInLinearZone(ZorAutoBaseLinearZone* iZone, ZorAutoBaseTrack*, ZorAutoBaseTrack*,
                                                          ZorListPtrZorAutoBaseBuildableObject&) {
  GetSide(iZone);  // of this very zone
  const int side = iZone->GetSideTrack(1) == this ? 1 : -1;
  for (const int end : {-1, 1}) {
    // Side -1 runs against the zone, so its start, end -1, lies at zone end -1 * -1 = +1. For side
    // +1 the signs agree.
    const ZorAutoBaseLinearZoneInit* const init = iZone->GetLinearZoneInit(end * side);
    if (init && init->GetHardZoneInit()) SetEndVertexBuilder(end, init->GetHardZoneInit());
    // The end counts as connected even without a corner, since a link track closes the zone there.
    MarkEndConnected(end);
  }
}

// A fill doesn't keep the tangents of a surface that the draft is going to turn.
int ZorAutoBasePolyLineExtractTrack::GetFillConstraint() {
  // With several extracts the tangents are kept without looking at the points.
  if (_Extracts.Size() != 1) return 1;
  const ZorAutoBasePolyPoint* const first = _Extracts[1]->GetExtremity(-1);
  if (!first) {
    ZorQelnull();
    return 0;
  }
  // The start point speaks for the whole extract: a draft point of type 1 or 2 gives 0, anything
  // else 1.
  return first->IsDraftPoint() && (first->GetDraftType() == 1 || first->GetDraftType() == 2) ? 0 : 1;
}

void ZorAutoBasePolyLineExtractTrack::SetExtracts(const ZorListPtr<ZorAutoBasePolyLineExtract>& iExtracts) {
  // The extracts can be set once, and null entries aren't accepted, as the loops below use each
  // entry unchecked.
  if (_Extracts.Size() > 0 || iExtracts.Locate(nullptr)) AutoFilletInternalError();
  _Extracts = iExtracts;
  UpdateSupportAndPolyLine();
}
void ZorAutoBasePolyLineExtractTrack::SetExtract(ZorAutoBasePolyLineExtract* iExtract) { SetExtracts(iExtract); }
bool ZorAutoBasePolyLineExtractTrack::ContainsExtract(const ZorAutoBasePolyLineExtract* iExtract) const {
  return std::ranges::find(_Extracts, iExtract) != _Extracts.end();
}
void ZorAutoBasePolyLineExtractTrack::UpdateSupportAndPolyLine() {
  if (_Extracts.Size() == 0) AutoFilletInternalError();
  _Support = _Extracts[1]->GetSupport();
  _PolyLine = _Extracts[1]->GetPolyLine();
  // The first extract gives support and polyline, and the others must have the same ones.
  // GetSupport and the point queries speak for the whole track because of that.
  for (const ZorAutoBasePolyLineExtract* const extract : _Extracts)
    if (extract->GetSupport() != _Support || extract->GetPolyLine() != _PolyLine) AutoFilletInternalError();
}

void ZorAutoBasePolyLineExtractTrack::SetBody(ZorPersistentBody* iBody) {
  if (!iBody) return ZorQelnull();
  // This replaces the whole list by the one body, which is what GetBody needs.
  _Bodies = iBody;
}
ZorPersistentBody* ZorAutoBasePolyLineExtractTrack::GetBody() const {
  // With no body or with several there is no single answer, so the caller gets null.
  if (_Bodies.Size() == 1) return _Bodies[1];
  ZorQelnull();
  return nullptr;
}
void ZorAutoBasePolyLineExtractTrack::FreeExtractData() {
  // Call this when the inner points are no longer needed: the spacing and the end tangent are
  // computed from active points.
  for (ZorAutoBasePolyLineExtract* const extract : _Extracts) extract->DeactivateInnerPoints();
}

// An extract begins at the last point of the one before: that one stands once.
template <class Get>
void ZorAutoBasePolyLineExtractTrack::CollectPoints(ZorListPtr<ZorAutoBasePolyPoint>& oPoints, const Get& iGet) const {
  oPoints.Empty();
  for (const ZorAutoBasePolyLineExtract* const extract : _Extracts) {
    ZorListPtr<ZorAutoBasePolyPoint> points;
    iGet(*extract, points);
    // Extracts A B C and C D give A B C D: the last point is dropped from each extract but the
    // last one, whose end has no successor to repeat it.
    if (extract != _Extracts[_Extracts.Size()] && points.Size() > 0) points.RemoveAt(points.Size());
    oPoints.Append(points);
  }
}
void ZorAutoBasePolyLineExtractTrack::GetPolyPoints(ZorListPtr<ZorAutoBasePolyPoint>& oPoints) const {
  CollectPoints(oPoints, [](const ZorAutoBasePolyLineExtract& iExtract, ZorListPtr<ZorAutoBasePolyPoint>& ioPoints) {
    iExtract.GetPolyPoints(ioPoints);
  });
}
void ZorAutoBasePolyLineExtractTrack::GetPolyPointsBetween(ZorAutoBaseThreadContext* iContext,
                                                           ZorListPtr<ZorAutoBasePolyPoint>& oPoints, const ZorMathPoint* iFirst,
                                                           const ZorMathPoint* iLast) const {
  CollectPoints(oPoints, [&](const ZorAutoBasePolyLineExtract& iExtract, ZorListPtr<ZorAutoBasePolyPoint>& ioPoints) {
    iExtract.GetPolyPointsBetween(iContext, ioPoints, iFirst, iLast);
  });
}

double ZorAutoBasePolyLineExtractTrack::GetMeanSquareSpacing() const {
  ZorListPtr<ZorAutoBasePolyPoint> points;
  GetPolyPoints(points);
  double sum = 0;
  int count = 0;
  for (int i = 2; i <= points.Size(); ++i) {
    // An inactive point takes out both the step to it and the step from it, so no distance is
    // measured across the gap.
    if (!points[i - 1]->IsActive() || !points[i]->IsActive()) continue;
    ZorMathPoint from, to;
    points[i - 1]->GetPoint(from);
    points[i]->GetPoint(to);
    sum += (to - from).SquareNorm();
    ++count;
  }
  // Points at 0, 1 and 3 on a line give (1 + 4) / 2 = 2.5, a squared length. -1 means that there
  // was no pair of active points.
  return count > 0 ? sum / count : -1;
}
double ZorAutoBasePolyLineExtractTrack::SquareDistanceTo(const ZorMathPoint& iPoint) const {
  // -1 stands for "none yet" and is also the answer when no extract gives a distance. Negative
  // results of the extracts are skipped, so they can't win as the smallest.
  double smallest = -1;
  for (const ZorAutoBasePolyLineExtract* const extract : _Extracts)
    if (const double distance = extract->SquareDistanceTo(iPoint); distance >= 0 && (smallest < 0 || distance < smallest))
      smallest = distance;
  return smallest;
}

void ZorAutoBasePolyLineExtractTrack::MarkEndConnected(int iEnd) {
  if (iEnd != 1 && iEnd != -1) AutoFilletInternalError();
  (iEnd < 0 ? _StartConnected : _EndConnected) = true;
}
bool ZorAutoBasePolyLineExtractTrack::IsEndConnected(int iEnd) const {
  if (iEnd != 1 && iEnd != -1) AutoFilletInternalError();
  return iEnd < 0 ? _StartConnected : _EndConnected;
}
bool ZorAutoBasePolyLineExtractTrack::IsClosed() const {
  if (_Extracts.Size() == 1) return _Extracts[1]->IsClosed();
  // Several extracts form a ring when both ends are the same point object; two points at the same
  // place aren't enough.
  return GetEndExtract(-1)->GetExtremity(-1) == GetEndExtract(1)->GetExtremity(1);
}
bool ZorAutoBasePolyLineExtractTrack::IsMarked() const { return _Extracts.Size() == 1 && _Extracts[1]->IsMarked(); }

ZorAutoBasePolyLineExtract* ZorAutoBasePolyLineExtractTrack::GetEndExtract(int iEnd) const {
  if (_Extracts.Size() == 0 || (iEnd != 1 && iEnd != -1)) AutoFilletInternalError();
  // The list counts from 1, so the start is entry 1 and the end is entry Size(). The test above
  // also keeps an empty list away from here.
  return _Extracts[iEnd < 0 ? 1 : _Extracts.Size()];
}
ZorAutoBasePolyLineExtract* ZorAutoBasePolyLineExtractTrack::GetNeighbourExtract(int iEnd) const {
  // A closed track has no end, so nothing follows it, although its single extract might still name
  // a neighbour.
  return IsClosed() ? nullptr : GetEndExtract(iEnd)->GetNeighbourExtract(iEnd);
}
ZorAutoBasePolyPoint* ZorAutoBasePolyLineExtractTrack::GetEndPolyPoint(int iEnd, ZorAutoBasePolyPoint** oBeyond) const {
  ZorAutoBasePolyPoint* const point = GetEndExtract(iEnd)->GetExtremity(iEnd, oBeyond);
  // On a ring the point beyond an end belongs to the track itself, so it isn't reported as lying
  // outside.
  if (oBeyond && IsClosed()) *oBeyond = nullptr;
  return point;
}
void ZorAutoBasePolyLineExtractTrack::GetEndNormal(int iEnd, ZorMathVector& ioNormal) const {
  const ZorAutoBasePolyPoint* const point = GetEndPolyPoint(iEnd);
  // Without an end point the caller's normal keeps its value.
  if (!point) return ZorQelnull();
  point->GetNormal(ioNormal);
}
HRESULT ZorAutoBasePolyLineExtractTrack::GetEndPosition(int iEnd, ZorMathPoint& oPoint) {
  const ZorAutoBaseGeoVertex* const vertex = GetVertex(iEnd);
  // The built vertex is preferred as the exact position. The polyline point stands in as long as
  // there is no vertex or it can't give its point.
  if (vertex && vertex->GetMathPoint(Oracle()->RetrieveThreadContext(), oPoint) == S_OK) return S_OK;
  const ZorAutoBasePolyPoint* const point = GetEndPolyPoint(iEnd);
  if (!point) ZorQelnull();
  if (!point || !point->IsActive()) return E_FAIL;
  point->GetPoint(oPoint);
  return S_OK;
}
HRESULT
ZorAutoBasePolyLineExtractTrack::GetEndTangent(int iEnd, ZorMathVector& oTangent) const {
  const ZorAutoBasePolyPoint* const end = GetEndPolyPoint(iEnd);
  if (!end) ZorQelnull();
  if (!end || !end->IsActive()) return E_FAIL;
  // The neighbour towards the inside lies at -iEnd: after the start point and before the end
  // point.
  const ZorAutoBasePolyPoint* const inner = end->GetNeighbour(-iEnd);
  if (!inner || !inner->IsActive()) return E_FAIL;
  ZorMathPoint endPoint, innerPoint;
  end->GetPoint(endPoint);
  inner->GetPoint(innerPoint);
  // The factor makes the tangent run along the track at both ends. At the start, with points at 0
  // and 1, (0 - 1) * -1 = 1; at the end, with points at 4 and 5, (5 - 4) * 1 = 1.
  oTangent = (endPoint - innerPoint) * iEnd;
  oTangent.Normalize();
  return S_OK;
}
