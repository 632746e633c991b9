#include "ZorSplineOnSupport.h"

#include "operators/ZorBodySearch.h"
#include "operators/ZorPointSolutions.h"
#include "operators/ZorProjectWires.h"

ZorSplineSupport::ZorSplineSupport(const ZorBody* iSupport) {
  if (!iSupport) return;
  for (const ZorFace* face : iSupport->GetCells<ZorFace>()) {
    if (Surface && face->GetSurface() != Surface) {
      Surface = nullptr;
      return;
    }
    Surface = face->GetSurface();
    Limits.SetToUnion(*face->GetLimits());
  }
}

double ZorSplineSupport::GetDistance(const ZorMathPoint& iPoint, ZorSurParam& oFoot) const {
  ZorDistanceMinPtSur search(Surface->GetFactory(), iPoint, Surface, ZorPointSearch::Nearest);
  search.SetLimits(Limits);
  search.Run();
  oFoot = search.GetParam();
  return search.GetDistance();
}

ZorProjectedSpline ZorProjectSpline(const ZorTopData& iTopData, ZorBody* iSpline, std::span<ZorBody* const> iPoints,
                                    ZorBody* iSupport) {
  ZorGeoFactory* const factory = iSpline->GetFactory();
  ZorTopData data = iTopData;
  const std::unique_ptr<ZorTopProjectWiresOnShell> projection(
      ZorCreateTopProjectWiresOnShell(factory, &data, nullptr, iSpline, iSupport));
  const auto getPlace = [](const ZorBody* point) { return point->GetCells<ZorVertex>()[1]->GetMathPoint(); };
  std::vector<ZorMathPoint> places;
  for (const ZorBody* point : iPoints) places.push_back(getPlace(point));
  projection->SetPassages(places);
  ZorProjectedSpline projected;
  // Points on an edge of the support can lie as far from its faces as that edge's curves lie apart.
  const auto isReached = [&](const ZorBody* point) {
    if (!projected.Body) return false;
    double tolerance = factory->GetResolution();
    for (const ZorEdge* edge : projected.Body->GetCells<ZorEdge>())
      tolerance = std::max(tolerance, factory->GetResolution() + edge->GetEdgeCurve()->GetTolerance());
    return ZorFindNearestOnBody(projected.Body.get(), getPlace(point), 2 * tolerance).Distance <= tolerance;
  };
  for (ZorBody* point : iPoints) {
    if (isReached(point)) continue;
    projection->SetStart(point);
    projection->Run();
    const ZorTemporary<ZorBody> way(projection->GetResult());
    if (way) {
      if (!projected.Body) projected.Body.reset(factory->CreateBody());
      projected.Body->AddDomain(way->GetDomain(1));
      projected.CrossesSharpEdge = projected.CrossesSharpEdge || projection->CrossesSharpEdge();
      if (isReached(point)) continue;
      projected.Body->RemoveDomain(way->GetDomain(1));  // it leads past the point
    }
    projected.Missed.push_back(point);
  }
  if (projected.Body && projected.Body->GetNumberOfDomains() == 0) projected.Body.reset();
  return projected;
}

void ZorReportSplineOnSupport(const ZorBody* iSpline, const ZorBody* iSupport, ZorQelJournalList* ioJournal) {
  const auto getBelow = [&](const ZorCell* cell) {
    ZorListPtrZorGeometry below;
    for (const ZorCellUse& use : cell->GetSupports(iSupport)) below.Append(use.Cell);
    return below;
  };
  ZorListPtrZorVertex ends;
  for (int i = 1; i <= iSpline->GetNumberOfDomains(); i++) {
    for (const ZorEdge* edge : iSpline->GetDomain(i)->GetCells<ZorEdge>())
      ioJournal->ReportCreation(getBelow(edge), const_cast<ZorEdge*>(edge));
    ZorVertex *start = nullptr, *end = nullptr;
    static_cast<const ZorWire*>(iSpline->GetDomain(i))->GetExtremities(start, end);
    ends.Append(start);
    ends.Append(end);
  }
  for (int i = 1; i <= ends.Size(); i++) {
    int uses = 0;
    for (const ZorVertex* end : ends) uses += end == ends[i];
    if (!ends[i] || uses > 1) continue;
    const auto info = ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(i % 2 == 1 ? 1 : 2));
    ioJournal->ReportCreation(iSpline->GetNumberOfDomains() > 1 ? getBelow(ends[i]) : ZorListPtrZorGeometry(), ends[i], info);
  }
}
