/*
 * Holds the data of a polypoint (position, normal, index, contexts on faces and edges, couples)
 * and answers questions about its place on the polyline. InitFromFrontierNode supplies the
 * geometry and the polyline, but the index has to be set separately before neighbours or
 * directions are asked for. Neighbours are found through the polyline by index, and the chord
 * direction builds on them. The base class answers null to the draft and fillet conversions, so
 * that derived contexts need to override just their own.
 */
#include "AutoBase/ZorAutoBasePolyPointContext.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseFrontier.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "search/ZorFacePosition.h"

using Context = ZorAutoBasePolyPointContext;

ZorAutoBaseDynamicData::~ZorAutoBaseDynamicData() = default;
ZorAutoBaseCouplingDynamicData* ZorAutoBaseDynamicData::AsCouplingDynamicData() { return nullptr; }

Context::ZorAutoBasePolyPointContext() = default;
Context::~ZorAutoBasePolyPointContext() = default;
ZorAutoBaseFilletPointContext* Context::AsFilletContext() { return nullptr; }
ZorAutoBaseDraftPointContext* Context::AsDraftContext() { return nullptr; }
std::unique_ptr<ZorAutoBasePolyPoint> Context::CreateIntermediatePoint(ZorAutoBasePolyPoint*, ZorTopOracle*) { return nullptr; }
// Hook that CheckInsideSupportFaces calls once a point has passed; the base has nothing to record.
void Context::Mark() {}

// Leaves _Index untouched, so a new context isn't placed on its polyline by this call alone.
void Context::InitFromFrontierNode(ZorAutoBaseFrontierNode* ioNode, ZorAutoBasePolyLine* iPolyLine) {
  if (!ioNode || !iPolyLine) {
    ZorQelnull();
    return;
  }
  _Position = ioNode->GetPosition();
  _Normal = ioNode->GetNormal();
  _UVWContextSet = ioNode->TakeUVWContexts();
  _PolyLine = iPolyLine;
}

// 0 means that no index has been set, as polypoints count from 1.
int Context::GetIndex() const {
  if (_Index == 0) ZorQelnull();
  return _Index;
}

// A direction of 1 or more means the next point, anything lower the previous one. On a closed
// polyline of 5 points, index 5 steps to 6 and wraps to 1, and index 1 steps to 0 and wraps to 5.
// On an open one both steps give null.
ZorAutoBasePolyPoint* Context::GetNeighbour(int iDirection) const {
  if (!_PolyLine) {
    ZorQelnull();
    return nullptr;
  }
  const int count = _PolyLine->GetNbPolyPoints();
  int neighbour = iDirection >= 1 ? _Index + 1 : _Index - 1;
  if (_PolyLine->IsClosed()) neighbour = neighbour > count ? 1 : neighbour < 1 ? count : neighbour;
  return neighbour < 1 || neighbour > count ? nullptr : _PolyLine->GetPolyPoint(neighbour);
}

bool Context::IsExtremity() const {
  if (!_PolyLine) {
    ZorQelnull();
    return false;
  }
  return !_PolyLine->IsClosed() && (_Index == 1 || _Index == _PolyLine->GetNbPolyPoints());
}

void Context::ComputeChordDirection(ZorMathVector& oDirection) const {
  if (!_PolyLine) {
    ZorQelnull();
    return;
  }
  // With index 0 the neighbours would be looked up at 1 and -1, which has nothing to do with this
  // point.
  if (_Index == 0) _PolyLine->AutoFilletInternalError();
  // At an open end the point stands in for the neighbour that is missing.
  const auto positionOf = [this](int direction) {
    ZorMathPoint position = _Position;
    if (const ZorAutoBasePolyPoint* const neighbour = GetNeighbour(direction)) neighbour->GetPoint(position);
    return position;
  };
  // From the previous point (0,0,0) to the next (3,4,0) this gives (0.6,0.8,0). The two positions
  // must differ, or there is no direction to normalise.
  oDirection = positionOf(1) - positionOf(-1);
  oDirection.Normalize();
}

bool Context::GetTangentDirection(ZorAutoBasePolyPoint* iPoint, ZorMathVector& oDirection, int iMode, bool iFlag) {
  // Only this combination is cached; the others are computed at each call and neither read nor
  // change the cache. A failed computation leaves it empty, so the next call tries again.
  const bool isKept = iMode == 0 && iFlag;
  if (isKept && _TangentCache) {
    oDirection = *_TangentCache;
    return true;
  }
  if (!ComputeTangentDirection(iPoint, oDirection, iMode, iFlag)) return false;
  if (isKept) _TangentCache = oDirection;
  return true;
}

ZorFace* Context::GetFirstSupportFace() const {
  return _UVWContextSet && !_UVWContextSet->GetUVContexts().empty() ? _UVWContextSet->GetUVContexts()[0].GetFace() : nullptr;
}

// The pointer outputs are optional and may be null. On false none of the outputs has been written.
bool Context::GetSupportSurfaceData(ZorAutoBaseThreadContext* iContext, ZorMathVector& oNormal, ZorSurParam* oParam,
                                    ZorSurface** oSurface, const ZorSurLimits** oLimits, int* oOrientation) const {
  if (!_PolyLine) {
    ZorQelnull();
    return false;
  }
  const ZorFace* const face = GetFirstSupportFace();
  if (!face) return false;
  const ZorShell* const shell = _PolyLine->GetAtomicOperation()->GetShell(iContext);
  const short inShell = shell ? shell->GetOrientation(face) : short{0};
  // Orientation 0 means that the face isn't part of the shell, or that there is no shell.
  if (inShell == 0) _PolyLine->AutoFilletInternalError();
  short onSurface = 1;
  ZorSurface* const surface = face->GetSurface(&onSurface);
  if (oParam) *oParam = _UVWContextSet->GetUVContexts()[0].GetParam();
  if (oSurface) *oSurface = surface;
  if (oLimits) *oLimits = face->GetLimits();
  // Combines the face's orientation in the shell with that on its surface: -1 and -1 give 1, 1 and
  // -1 give -1.
  if (oOrientation) *oOrientation = inShell * onSurface;
  // This is the normal stored with the point; the orientation above isn't applied to it.
  oNormal = _Normal;
  return true;
}

// A side of 0 means that the point isn't an end of the couple. GetCoupledRootSegmentations relies
// on this check when it picks the opposite side.
void Context::AddCouple(ZorAutoBasePolyPoint* iPoint, ZorAutoBasePolyPointCouple* iCouple) {
  if (iCouple && iCouple->GetSide(iPoint) != 0)
    _Couples.Append(iCouple);
  else
    ZorQelnull();
}

bool Context::HasCoupleOfKind(int iKind) const {
  return std::ranges::any_of(_Couples, [=](const ZorAutoBasePolyPointCouple* couple) { return couple->IsOfKind(iKind); });
}

void Context::SplitCouplesByKind(int iKind, ZorListPtr<ZorAutoBasePolyPointCouple>& oOfKind,
                                 ZorListPtr<ZorAutoBasePolyPointCouple>& oOthers) const {
  oOfKind.Empty();
  oOthers.Empty();
  for (ZorAutoBasePolyPointCouple* const couple : _Couples) (couple->IsOfKind(iKind) ? oOfKind : oOthers).Append(couple);
}

ZorListPtr<ZorAutoBasePolyLineSegmentation> Context::GetCoupledRootSegmentations() const {
  ZorListPtr<ZorAutoBasePolyLineSegmentation> segmentations;
  for (const ZorAutoBasePolyPointCouple* const couple : _Couples) {
    // If the first point has this context, the partner is on side 2, otherwise on side 1.
    const ZorAutoBasePolyPoint* const first = couple->GetPoint(1);
    segmentations.Append(couple->GetRootSegmentation(first && first->GetContext() == this ? 2 : 1));
  }
  segmentations.RemoveNulls();
  segmentations.RemoveDuplicates();
  return segmentations;
}

void Context::SetDynamicData(ZorAutoBaseDynamicData* iData) {
  // Resetting a unique_ptr to the pointer it already holds would delete the data and keep a
  // dangling pointer.
  if (iData != _DynamicData.get()) _DynamicData.reset(iData);
}

bool Context::CheckInsideSupportFaces(const ZorAutoBaseThreadContext* iContext, const ZorTopOracle* iOracle,
                                      const ZorPersistentBody* iBody, const ZorListPtrZorFace& iAllowedFaces) {
  if (!iBody || !_UVWContextSet) {
    ZorQelnull();
    return false;
  }
  for (const ZorAutoBaseUVContext& place : _UVWContextSet->GetUVContexts()) {
    // One face outside the allowed list is enough to reject the point.
    if (iAllowedFaces.Locate(place.GetFace()) == 0) return false;
    for (const ZorPersistentFace* const persistent :
         ZorPersistentFace::GetPersistentFaceListFromZorFace(iOracle->GetPersistentCellFactory(), place.GetFace())) {
      const ZorFace* const face = persistent->GetFaceRepresentation(iContext, iBody);
      // A persistent face without a representation in this body is skipped and doesn't count
      // against the point.
      if (face && ZorFindPosition(face, place.GetParam()).Side <= 0) return false;
    }
  }
  // Reached only when no context has rejected the point, so a failed check leaves no mark.
  Mark();
  return true;
}
