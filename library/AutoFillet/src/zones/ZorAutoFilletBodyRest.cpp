#include <map>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseHardZone.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "ZorDynAdvancedFillet.h"
#include "cut/ZorFaceDivision.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

// Corners where convex and concave edges meet, ends at an edge that stays sharp: there one fillet has to be in the body before
// the next one can be made. Zones, which are all built before any is sewn, don't give that.

using Fillet = ZorAutoFilletBody;

bool Fillet::CanTreatRest() const { return _Tool && IsClosedInputWithoutFreeBorders() && !ZorAUTOOPDEBUG::IsInBuildOnlyMode(); }

void Fillet::OnZonesCreated(const ZorListPtrZorAutoBaseZone& iZones) {
  if (!CanTreatRest()) return;
  for (ZorAutoBaseZone* const zone : iZones) {
    const bool isFilletCorner = zone->AsHardZone() && zone->AsHardZone()->AsFilletHardZone();
    if (!isFilletCorner && !zone->AsMultiConvexityCornerZone()) continue;
    ZorListPtrZorAutoBaseZone connected;  // none for one that was reached before
    zone->GetConnectedZones(connected, false);
    for (ZorAutoBaseZone* const other : connected) other->SetDeactivated(true);
  }
  for (ZorAutoBaseZone* const zone : iZones) zone->SetMark(false);
}

double Fillet::FindRadius(ZorEdge* iEdge, int iConvexity) const {
  const ZorPersistentCellFactory& cells = *Oracle()->GetPersistentCellFactory();
  const ZorPersistentBody* const input = GetInputBody(false);
  for (const ZorAutoFilletRadiusData* const radius : _Tool->GetRadiusData()) {
    if (!radius || !radius->Edge) continue;
    if (radius->Edge == iEdge) return radius->Radius;
    for (const ZorPersistentCell* const known : cells.GetPersistentCells(iEdge))
      if (known->GetCellRepresentation(Oracle()->RetrieveThreadContext(), input) == radius->Edge) return radius->Radius;
  }
  return iConvexity > 0 ? _Tool->GetConvexRadius() : iConvexity < 0 ? _Tool->GetConcaveRadius() : 0;
}

void Fillet::TreatRest(ZorPersistentCellsJournal* ioJournal) {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorPersistentBody* const start = GetResultBody() ? GetResultBody() : GetInputBody(false);
  ZorBody* const body = start ? start->GetBody(context) : nullptr;
  if (!body || !ioJournal) return ZorQelnull();
  ZorListPtrZorEdge edges;
  ZorRawCollint convexities;
  ComputeRemainingSharpEdges(2, &edges, &convexities);
  const ZorListPtrZorFace untouched =
      ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, start, _Tool->GetUntouchedFaces());
  std::map<double, ZorListPtrZorEdge> byRadius;
  for (int i = 1; i <= edges.Size(); i++) {
    const double radius = FindRadius(edges[i], convexities[i]);
    const auto reachesUntouched = [&](const ZorVertex* vertex) {  // which a fillet would trim there
      return std::ranges::any_of(ZorTopTools::GetBorderedFaces(vertex, body),
                                 [&](ZorFace* face) { return untouched.Locate(face) > 0; });
    };
    if (radius > 0 && !reachesUntouched(edges[i]->GetStartVertex()) && !reachesUntouched(edges[i]->GetEndVertex()))
      byRadius[radius].Append(edges[i]);
  }
  if (byRadius.empty()) return;

  ZorSoftwareConfiguration* const configuration = Oracle()->GetSoftwareConfiguration();
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
  ZorTopData topData(configuration, journal);
  auto* const engine = new ZorDynSolidFilletQel(context->GetFactory(), &topData, body);
  engine->SetPartialMode(true);
  ZorDynAdvancedFillet fillet(context->GetFactory(), &topData, engine);
  std::vector<std::unique_ptr<ZorDynFilletRadius>> radii;
  std::vector<std::unique_ptr<ZorDynEdgeFilletRibbon>> ribbons;
  for (const auto& [radius, alike] : byRadius) {
    radii.push_back(std::make_unique<ZorDynFilletRadius>(radius));
    ribbons.push_back(std::make_unique<ZorDynEdgeFilletRibbon>(alike, radii.back().get(), 1));
    fillet.Append(ribbons.back().get());
  }
  ZorBody* rounded = nullptr;
  try {
    const ZorAutoOpCall call("ZorDynSolidFillet");
    fillet.Run();
    rounded = fillet.GetResult();
  } catch (ZorXHContext& caught) {
    AutoFilletTrace(caught.what());
  }
  if (!rounded) return;

  rounded->Freeze();
  ZorPersistentBody* const result = Oracle()->GetPersistentCellFactory()->CreatePersistentBody(context, rounded);
  const ZorTopJournalSpy spy(configuration);
  start->CreateCellsRepresentationFromJournal(context, result, journal, &spy);
  const int lowest = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_SkinJournal) ? 1 : 2;
  for (int dimension = 2; dimension >= lowest; dimension--) {
    ZorListPtrZorCell changed;
    for (ZorCell* const cell : rounded->GetCells(dimension))
      if (!body->Contains(cell)) changed.Append(cell);
    ioJournal->ReportCreationFromQelJournal(journal, changed);
  }
  SetResultBody(result);
}

void Fillet::DivideAtPartings(const ZorPersistentCellsJournal& iJournal) {
  if (!_Tool || !GetResultBody()) return;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorSoftwareConfiguration* const configuration = Oracle()->GetSoftwareConfiguration();
  for (const ZorAutoFilletParting* const parting : _Tool->GetPartings()) {
    ZorListPtrZorPersistentCell created;
    iJournal.GetAllCreatedCells(created);
    ZorListPtrZorFace fillets;
    for (ZorCell* const cell : ZorPersistentCell::GetListPOfPersistentCellsRepresentation(context, GetResultBody(), created))
      if (auto* const face = dynamic_cast<ZorFace*>(cell)) fillets.Append(face);
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
    const ZorTopData topData(configuration, journal);
    if (ZorBody* const divided = ZorDivideFaces(GetResultBody()->GetBody(context), fillets, parting->GetPartingBody(), topData))
      ReplaceResult(divided, journal);
  }
}
