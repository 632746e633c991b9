#include "cut/ZorTopologicalOperator.h"

#include <BRepClass3d_SolidClassifier.hxx>
#include <algorithm>

#include "engine/ZorEngineAccess.h"
#include "search/ZorDistanceMinBodyBody.h"
#include "search/ZorFacePosition.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorInPlace.h"
#include "topology/ZorQelJournal.h"

ZorTopologicalOperator::ZorTopologicalOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
    : _Factory(iFactory), _TopData(iTopData ? *iTopData : ZorTopData()), _Body(iBody) {}

short ZorTopologicalOperator::CalculatePosition(const ZorFace* iFace, const ZorSurParam& iParam, const double* iTolerance) {
  return ZorFindPosition(iFace, iParam, iTolerance).Side;
}

short ZorTopologicalOperator::CalculatePosition(const ZorFace* iFace, const ZorSurParam& iParam, ZorEdge*& oEdge,
                                                ZorCrvParam& oParam, const double* iTolerance) {
  const ZorFacePosition position = ZorFindPosition(iFace, iParam, iTolerance);
  oEdge = position.Edge;
  oParam = position.Param;
  return position.Side;
}

void ZorTopologicalOperator::RemoveBody(ZorBody* iBody) {
  if (iBody && _TopData.GetJournal()) _TopData.GetJournal()->ReportDeletion(ZorListPtr<ZorGeometry>(iBody));
  _Factory->Remove(iBody, 1);
}

void ZorTopologicalOperator::RecalculateTouched(ZorDomain* ioDomain) { TouchCells(ioDomain); }

void ZorTopologicalOperator::ResetBoxes(ZorBody* ioBody) {
  if (!ioBody) return;
  for (const ZorDomain* domain : ioBody->GetDomains(0, 3)) TouchCells(domain);
}

static bool SplitAt(ZorEdge* ioEdge, ZorVertex* iVertex, ZorPoint* iPoint, ZorQelJournalList* ioJournal) {
  const auto* const onCurve = iPoint ? dynamic_cast<const ZorPointOnCurve*>(iPoint->GetPointOn(ioEdge->GetEdgeCurve())) : nullptr;
  const ZorCrvParam param = onCurve ? onCurve->GetParam() : ZorCrvParam();
  const ZorSplitPieces pieces = SplitEdge(ioEdge, iVertex, onCurve ? &param : nullptr);
  if (!pieces) return false;
  if (ioJournal) {
    ZorQelJournal::Objects lasts(pieces.First);
    lasts.Append(pieces.Second);
    ioJournal->Report(ZorQelJournal::Modification, ZorQelJournal::Objects(ioEdge), lasts);
  }
  return true;
}

static bool BindInside(ZorFace* iFace, ZorVertex* iVertex, ZorPoint* iPoint) {
  ZorSurface* const surface = iFace->GetSurface();
  ZorSurParam param;
  const auto* const onSurface = iPoint ? dynamic_cast<const ZorPointOnSurface*>(iPoint->GetPointOn(surface)) : nullptr;
  if (onSurface)
    param = onSurface->GetParam();
  else if (!surface->GetParam(iVertex->GetMathPoint(), param))
    return false;
  return ZorFindPosition(iFace, param).Side == -1 && BindVertex(iFace, iVertex);
}

void ZorTopologicalOperator::SplitVertex(ZorBody*, ZorCell* ioCell, ZorVertex* iVertex, ZorPoint* iPoint, short& oStatus) {
  oStatus = 1;
  if (!ioCell || !iVertex) return;
  bool isDone = false;
  if (auto* const edge = dynamic_cast<ZorEdge*>(ioCell))
    isDone = SplitAt(edge, iVertex, iPoint, _TopData.GetJournal());
  else if (auto* const face = dynamic_cast<ZorFace*>(ioCell))
    isDone = BindInside(face, iVertex, iPoint);
  oStatus = isDone ? 0 : 1;
}

void ZorTopologicalOperator::MergeVertices(ZorVertex* iKept, ZorVertex* iGone, int, ZorBody*, void*) {
  if (!iKept || !iGone || iKept == iGone) return;
  ::MergeVertices(iKept, iGone);
  if (ZorQelJournalList* const journal = _TopData.GetJournal()) {
    ZorQelJournal::Objects merged(iKept);
    merged.Append(iGone);
    journal->Report(ZorQelJournal::Merge, merged, ZorQelJournal::Objects(iKept));
  }
  _Factory->Remove(iGone, 0);
}

// Any vertex of the other body tells, once their borders are known not to meet.
static bool IsInside(const ZorBody* iSolid, const ZorBody* iOther, double iTolerance) {
  const auto vertices = iOther->GetTable().Vertices();
  if (iSolid->GetTable().Volumes().empty() || vertices.empty()) return false;
  bool isInside = false;
  CallEngine("point in a solid", [&] {
    for (const ZorVolume* volume : iSolid->GetTable().Volumes()) {
      BRepClass3d_SolidClassifier classifier(ShapeOf(volume), ToEngine(vertices.front()->GetMathPoint()), iTolerance);
      isInside |= classifier.State() == TopAbs_IN || classifier.State() == TopAbs_ON;
    }
  });
  return isInside;
}

int ZorTopologicalOperator::IsIntersecting(ZorBody* iFirst, ZorBody* iSecond) {
  const double resolution = _Factory->GetResolution();
  if (!iFirst || !iSecond || !iFirst->GetBoundingBox().IsIntersecting(iSecond->GetBoundingBox(), resolution)) return 0;
  ZorTopData silent = _TopData.GetSilentCopy();
  ZorDistanceMinBodyBody distance(_Factory, &silent, iFirst, iSecond);
  distance.SetDistanceMax(2 * resolution);
  distance.Run();
  return distance.GetDistance() <= resolution || IsInside(iFirst, iSecond, resolution) || IsInside(iSecond, iFirst, resolution);
}

// Bodies are what operators hand out: they stay, with all that they use. What older objects are used for is not asked: they are
// the caller's.
void ZorTopologicalOperator::CleanNewerUnused(ZorBody* iMarker) {
  if (!iMarker) return;
  ZorGeoFactory* factory = iMarker->GetFactory();
  const std::uint32_t newest = ZorTemporary<ZorPoint>(factory->CreatePoint(ZorMathPoint()))->GetPersistentTag();
  // Users are mostly newer than what they use, but not always: until nothing goes any more.
  for (bool hasRemoved = true; hasRemoved;) {
    hasRemoved = false;
    for (std::uint32_t tag = newest; tag > iMarker->GetPersistentTag(); tag--) {
      auto* object = dynamic_cast<ZorGeometry*>(factory->FindObject(tag));
      if (!object || object->IsUsed() || dynamic_cast<ZorBody*>(object)) continue;
      factory->Remove(object, 0);
      hasRemoved = true;
    }
  }
}
