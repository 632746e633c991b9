/*
 * Edits the topology of bodies and answers questions about their position: it places points
 * against faces, splits edges at a vertex, merges vertices, tests two bodies for contact and
 * clears away unused objects. Where a cell is replaced, ReplaceInHolders first puts the successors
 * into the domains that hold it, then the change is reported if there is a journal, and the old
 * cell is removed from the factory last. The report names the old cell, so removal can't come
 * earlier.
 */
#include "operators/ZorTopologicalOperator.h"

#include <BRepClass3d_SolidClassifier.hxx>
#include <algorithm>

#include "engine/ZorEngineAccess.h"
#include "operators/ZorDistanceMinBodyBody.h"
#include "operators/ZorFacePosition.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

// A null iTopData is allowed and gives default data; otherwise the object works on a copy of the
// caller's.
ZorTopologicalOperator::ZorTopologicalOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
    : _Factory(iFactory), _TopData(iTopData ? *iTopData : ZorTopData()), _Body(iBody) {}

short ZorTopologicalOperator::CalculatePosition(const ZorFace* iFace, const ZorSurParam& iParam, const double* iTolerance) {
  return ZorFindPosition(iFace, iParam, iTolerance).Side;
}

short ZorTopologicalOperator::CalculatePosition(const ZorFace* iFace, const ZorSurParam& iParam, ZorEdge*& oEdge,
                                                ZorCrvParam& oParam, const double* iTolerance) {
  const ZorFacePosition position = ZorFindPosition(iFace, iParam, iTolerance);
  // Both outputs are overwritten whatever the side is.
  oEdge = position.Edge;
  oParam = position.Param;
  return position.Side;
}

void ZorTopologicalOperator::RemoveBody(ZorBody* iBody) {
  // Reported first, while the body still exists.
  if (iBody && _TopData.GetJournal()) _TopData.GetJournal()->ReportDeletion(ZorListPtr<ZorGeometry>(iBody));
  _Factory->Remove(iBody, 1);
}

void ZorTopologicalOperator::RecalculateTouched(ZorDomain* ioDomain) {
  if (ioDomain) ioDomain->Touch();
}

void ZorTopologicalOperator::ResetBoxes(ZorBody* ioBody) {
  if (ioBody) ioBody->Touch();
}

// In every domain that holds the cell the new ones stand in its place, in the sense in which it stood there.
static void ReplaceInHolders(ZorCell* iOld, std::initializer_list<ZorCell*> iNew) {
  // A copy, since replacing cells can change the list of holders during the walk.
  const std::vector<ZorDomain*> holders(iOld->GetHolders().begin(), iOld->GetHolders().end());
  for (ZorDomain* holder : holders)
    for (int place = holder->GetNumberOfCells(); place >= 1; place--) {
      // Places run from last to first, so that two cells put in for one don't shift the places
      // still to be looked at: with e becoming f and s, {a, e, b, e} turns into {a, e, b, f, s} at
      // place 4, then {a, f, s, b, f, s} at place 2.
      short orientation = 1;
      if (holder->GetCell(place, &orientation) != iOld) continue;
      std::vector<ZorCellUse> uses;
      for (ZorCell* cell : iNew) uses.push_back({cell, orientation, nullptr});
      // A holder that runs through the old edge backwards meets the second piece first.
      if (orientation == -1) std::ranges::reverse(uses);
      holder->ReplaceCell(place, uses);
    }
}

// Succeeds only when the vertex lies on the curve, within tolerance, strictly between the ends of
// the edge. On false nothing has been changed, as all tests come before the first new cell.
static bool SplitEdge(ZorEdge* iEdge, ZorVertex* iVertex, ZorPoint* iPoint, ZorQelJournalList* ioJournal) {
  short onCurve = 1;
  ZorEdgeCurve* const edgeCurve = iEdge->GetEdgeCurve(&onCurve);
  const ZorCrvLimits limits = iEdge->GetLimits();
  const ZorMathInterval part{limits.GetLow().GetValue(), limits.GetHigh().GetValue()};
  ZorCrvParam param;
  const auto* const onEdgeCurve = iPoint ? dynamic_cast<const ZorPointOnCurve*>(iPoint->GetPointOn(edgeCurve)) : nullptr;
  if (onEdgeCurve)
    param = edgeCurve->Convert(onEdgeCurve->GetParam(), edgeCurve);
  else if (!edgeCurve->GetParam(iVertex->GetMathPoint(), param))
    return false;
  // The parameter found so far is only a start and can lie outside the edge: where the edge covers
  // 2 to 8, a value of 9 starts the search at 8.
  const double value = edgeCurve->FindFootNear(iVertex->GetMathPoint(), std::clamp(param.GetValue(), part.Low, part.High), part);
  const double tolerance = std::max(edgeCurve->GetTolerance(), iEdge->GetFactory()->GetResolution());
  const ZorMathPoint place = edgeCurve->EvalPoint(value);
  // A foot at either end would leave one of the pieces without length.
  if (place.DistanceTo(iVertex->GetMathPoint()) > tolerance || value <= part.Low || value >= part.High) return false;

  param = edgeCurve->CreateParam(value);
  ZorTopBuilder builder(iEdge->GetFactory());
  // Both pieces keep the curve and the sense of the old edge and meet at the same parameter, so
  // together they run exactly as it did.
  ZorEdge* const first = builder.CreateEdge(edgeCurve, onCurve, iEdge->GetStartVertex(), iEdge->GetStartParam(), iVertex, param);
  ZorEdge* const second = builder.CreateEdge(edgeCurve, onCurve, iVertex, param, iEdge->GetEndVertex(), iEdge->GetEndParam());
  first->CopySupports(iEdge);
  second->CopySupports(iEdge);
  // Holds the old edge while its holders let go of it, since the report and the removal still need
  // it.
  const ZorHandle<ZorEdge> old(iEdge);
  ReplaceInHolders(iEdge, {first, second});
  if (ioJournal) {
    ZorQelJournal::Objects pieces(first);
    pieces.Append(second);
    ioJournal->Report(ZorQelJournal::Modification, ZorQelJournal::Objects(iEdge), pieces);
  }
  iEdge->GetFactory()->Remove(iEdge, 0);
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
  // Only side -1 is accepted; with any other answer the face stays as it is.
  if (ZorFindPosition(iFace, param).Side != -1) return false;
  iFace->AddInnerVertex(iVertex);
  return true;
}

void ZorTopologicalOperator::SplitVertex(ZorBody*, ZorCell* ioCell, ZorVertex* iVertex, ZorPoint* iPoint, short& oStatus) {
  // 1 means that nothing was done: null arguments, a cell that is neither edge nor face, or a
  // refused split. Only a finished change sets 0.
  oStatus = 1;
  if (!ioCell || !iVertex) return;
  bool isDone = false;
  if (auto* const edge = dynamic_cast<ZorEdge*>(ioCell))
    isDone = SplitEdge(edge, iVertex, iPoint, _TopData.GetJournal());  // the edge may be gone now
  else if (auto* const face = dynamic_cast<ZorFace*>(ioCell))
    isDone = BindInside(face, iVertex, iPoint);
  oStatus = isDone ? 0 : 1;
}

void ZorTopologicalOperator::MergeVertices(ZorVertex* iKept, ZorVertex* iGone, int, ZorBody*, void*) {
  if (!iKept || !iGone || iKept == iGone) return;
  const ZorHandle<ZorVertex> gone(iGone);
  // Copied, because SetEnds can change the vertex's own list of edges.
  const std::vector<ZorEdge*> edges(iGone->GetEdges().begin(), iGone->GetEdges().end());
  // Applied to both ends, so an edge that starts and ends at iGone becomes one that is closed at
  // iKept. Parameters on the curve stay the same.
  const auto successor = [&](ZorVertex* vertex) { return vertex == iGone ? iKept : vertex; };
  for (ZorEdge* edge : edges)
    edge->SetEnds(successor(edge->GetStartVertex()), edge->GetStartParam(), successor(edge->GetEndVertex()), edge->GetEndParam());
  const std::vector<ZorFace*> faces(iGone->GetFaces().begin(), iGone->GetFaces().end());
  for (ZorFace* face : faces) {
    face->RemoveInnerVertex(iGone);
    face->AddInnerVertex(iKept);
  }
  ReplaceInHolders(iGone, {iKept});
  if (ZorQelJournalList* const journal = _TopData.GetJournal()) {
    // The kept vertex is on both sides of the report, so JournalTrail takes it as changed in place
    // and still standing, and iGone as replaced.
    ZorQelJournal::Objects merged(iKept);
    merged.Append(iGone);
    journal->Report(ZorQelJournal::Merge, merged, ZorQelJournal::Objects(iKept));
  }
  _Factory->Remove(iGone, 0);
}

// Any vertex of the other body tells, once their borders are known not to meet.
static bool IsInside(const ZorBody* iSolid, const ZorBody* iOther, double iTolerance) {
  const auto vertices = iOther->GetTable().Vertices();
  // Without volumes there is no inside, and without vertices no point to try.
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
  // The boxes are compared first, as that spares the costly distance run for bodies that are
  // clearly apart.
  if (!iFirst || !iSecond || !iFirst->GetBoundingBox().IsIntersecting(iSecond->GetBoundingBox(), resolution)) return 0;
  ZorTopData silent = _TopData.GetSilentCopy();
  ZorDistanceMinBodyBody distance(_Factory, &silent, iFirst, iSecond);
  // The limit is above the threshold used below: with a resolution of 0.001 the search goes up to
  // 0.002, and distances up to 0.001 count as contact.
  distance.SetDistanceMax(2 * resolution);
  distance.Run();
  // A small body deep within a solid can be far from its border, so containment is tried both
  // ways. The distance has to be tested first, because IsInside relies on borders that don't meet.
  return distance.GetDistance() <= resolution || IsInside(iFirst, iSecond, resolution) || IsInside(iSecond, iFirst, resolution);
}

// Bodies are what operators hand out: they stay, with all that they use. What older objects are used for is not asked: they are
// the caller's.
void ZorTopologicalOperator::CleanNewerUnused(ZorBody* iMarker) {
  if (!iMarker) return;
  ZorGeoFactory* factory = iMarker->GetFactory();
  // Tags grow with each creation, so the tag of a point made just now bounds all those handed out
  // before it.
  const std::uint32_t newest = ZorTemporary<ZorPoint>(factory->CreatePoint(ZorMathPoint()))->GetPersistentTag();
  // Users are mostly newer than what they use, but not always: until nothing goes any more.
  for (bool hasRemoved = true; hasRemoved;) {
    hasRemoved = false;
    // Going down meets users before what they use. If curve 43 uses point 41, one pass removes
    // both; if it uses point 45, that point is skipped as used and goes in the next pass.
    for (std::uint32_t tag = newest; tag > iMarker->GetPersistentTag(); tag--) {
      auto* object = dynamic_cast<ZorGeometry*>(factory->FindObject(tag));
      // Tags without a geometry object give null here and are skipped too.
      if (!object || object->IsUsed() || dynamic_cast<ZorBody*>(object)) continue;
      factory->Remove(object, 0);
      hasRemoved = true;
    }
  }
}
