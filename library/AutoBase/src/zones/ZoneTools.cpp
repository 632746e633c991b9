#include "ZoneTools.h"

#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "build/ZorTopBoundary.h"

BorderLoops FindBorderLoops(const ZorTopOracle* iOracle, ZorShell* iShell, bool iHasFacesOnRight) {
  ZorGeoFactory* const factory = iShell->GetFactory();
  const ZorTemporary<ZorBody> body(factory->CreateBody());
  body->AddDomain(iShell);
  BorderLoops loops;
  try {
    ZorTopData topData(iOracle->GetSoftwareConfiguration());
    const std::unique_ptr<ZorTopBoundary> boundary(ZorCreateTopBoundary(factory, &topData, body.get()));
    boundary->Run();
    const ZorTemporary<ZorBody> wires(boundary->GetResult());
    for (int i = 1; wires && i <= wires->GetNumberOfDomains(); ++i) {
      const ZorDomain* const wire = wires->GetDomain(i);
      const int count = wire->GetNumberOfCells();
      loops.Sizes.Append(count);
      for (int j = 1; j <= count; ++j) {
        short orientation = 0;
        loops.Edges.Append(static_cast<ZorEdge*>(wire->GetCell(iHasFacesOnRight ? count + 1 - j : j, &orientation)));
        loops.Orientations.Append(iHasFacesOnRight ? -orientation : orientation);
      }
    }
  } catch (ZorXHContext&) {
    return {};
  }
  return loops;
}

static bool IsSamePlace(const ZorVertex* iFirst, const ZorVertex* iSecond) {
  return iFirst == iSecond ||
         iFirst->GetMathPoint().DistanceTo(iSecond->GetMathPoint()) <= ZorGetTolerance(iFirst->GetFactory()).Length();
}

int CompareEnds(const ZorEdge* iFirst, const ZorEdge* iSecond) {
  const ZorVertex* const start = iFirst->GetStartVertex();
  const ZorVertex* const end = iFirst->GetEndVertex();
  if (IsSamePlace(start, iSecond->GetStartVertex()) && IsSamePlace(end, iSecond->GetEndVertex())) return 1;
  return IsSamePlace(start, iSecond->GetEndVertex()) && IsSamePlace(end, iSecond->GetStartVertex()) ? -1 : 0;
}

// Both ends and the middle of the inner one lie on the outer one.
static bool IsInside(const ZorEdge* iInner, const ZorEdge* iOuter) {
  ZorCrvParam middle;
  middle.SetParam(0.5, iInner->GetLimits());
  for (const ZorMathPoint& place : {iInner->GetStartVertex()->GetMathPoint(), iInner->GetEndVertex()->GetMathPoint(),
                                    iInner->GetEdgeCurve()->EvalPoint(middle.GetValue())}) {
    ZorCrvParam foot;
    if (!iOuter->GetEdgeCurve()->GetParam(place, foot)) return false;
    if (!iOuter->GetLimits().IsContaining(foot) &&
        place.DistanceTo(iOuter->GetStartVertex()->GetMathPoint()) > ZorGetTolerance(iOuter->GetFactory()).Length() &&
        place.DistanceTo(iOuter->GetEndVertex()->GetMathPoint()) > ZorGetTolerance(iOuter->GetFactory()).Length())
      return false;
  }
  return true;
}

int CompareNested(const ZorEdge* iFirst, const ZorEdge* iSecond) {
  const bool startsTogether = IsSamePlace(iFirst->GetStartVertex(), iSecond->GetStartVertex());
  const bool endsTogether = IsSamePlace(iFirst->GetEndVertex(), iSecond->GetEndVertex());
  const bool isAgainst = IsSamePlace(iFirst->GetStartVertex(), iSecond->GetEndVertex()) ||
                         IsSamePlace(iFirst->GetEndVertex(), iSecond->GetStartVertex());
  if (!startsTogether && !endsTogether && !isAgainst) return 0;
  if (!IsInside(iFirst, iSecond) && !IsInside(iSecond, iFirst)) return 0;
  return startsTogether || endsTogether ? 1 : -1;
}

ZorAutoBaseGeoTrack* CreateWireGeoTrack(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, ZorBody* iWire,
                                        ZorPersistentVertex* iStart, ZorPersistentVertex* iEnd) {
  FreezeZorBody(iWire);
  ZorPersistentBody* const body = iOracle->PersistentCellFactory()->CreatePersistentBody(iContext, iWire, 1);
  body->CreateCellsFromZorBody(iContext, 0, 1, 0);
  ZorListPtrZorPersistentCell cells;
  body->GetAllCells(cells);
  ZorListPtrZorAutoBaseTrackPiece pieces;
  for (ZorPersistentCell* const cell : cells) {
    pieces.Append(new ZorAutoBaseTrackPiece(iOracle));
    pieces[pieces.Size()]->SetEdge(cell->CastToEdge(), 1);
  }
  auto* const geoTrack = new ZorAutoBaseGeoTrack(iOracle);
  geoTrack->SetPieces(pieces);
  geoTrack->SetReferenceBody(body);
  geoTrack->AddOwnedBody(body);

  ZorVertex *start = nullptr, *end = nullptr;
  static_cast<ZorWire*>(iWire->GetDomain(1))->GetExtremities(start, end);
  if (iStart && start) iStart->SetRepresentationInContainer(iContext, body, start);
  if (iEnd && end) iEnd->SetRepresentationInContainer(iContext, body, end);
  return geoTrack;
}
