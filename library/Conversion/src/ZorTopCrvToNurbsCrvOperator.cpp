#include "ZorTopCrvToNurbsCrvOperator.h"

#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopCrvToNurbsCrvOperatorVq4.h"

ZorTopCrvToNurbsCrvOperator::ZorTopCrvToNurbsCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopOperator(iFactory, iTopData) {}
ZorTopCrvToNurbsCrvOperator::ZorTopCrvToNurbsCrvOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal)
    : ZorTopOperator(iFactory, iJournal) {}
ZorTopCrvToNurbsCrvOperator::~ZorTopCrvToNurbsCrvOperator() = default;

ZorGeometry* ZorTopCrvToNurbsCrvOperator::GetDescendant(ZorGeometry*) { return nullptr; }
ZorQelJournal::Type ZorTopCrvToNurbsCrvOperator::GetJournalBodyType(ZorBody*) { return ZorQelJournal::None; }

static ZorTopCrvToNurbsCrvOperator* Create(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                           const ZorListPtrZorEdge& iEdges, bool iIsSingle) {
  auto conversion = std::make_unique<ZorTopCrvToNurbsCrvOperatorVq4>(iFactory, iTopData);
  return conversion->SetInputs(iBody, iEdges, iIsSingle) ? conversion.release() : nullptr;
}

ZorTopCrvToNurbsCrvOperator* ZorCreateTopCrvToNurbsCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                               ZorCell* iEdge) {
  auto* const edge = dynamic_cast<ZorEdge*>(iEdge);
  return iFactory && iBody && edge ? Create(iFactory, iTopData, iBody, ZorListPtrZorEdge(edge), true) : nullptr;
}
ZorTopCrvToNurbsCrvOperator* ZorCreateTopCrvToNurbsCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                               ZorListPtrZorEdge* iEdges) {
  return iFactory && iBody && iEdges ? Create(iFactory, iTopData, iBody, *iEdges, false) : nullptr;
}

ZorTopCrvToNurbsCrvOperator* ZorLoadTopCrvToNurbsCrvOperator(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  if (!base.Factory) return nullptr;
  std::int16_t version = -1;
  std::int32_t edgeCount = 0, hasSurface = 0, maxDegree = -1, maxArcs = -1, is3D = 0, isRationalAllowed = 0, sideContinuity = 1,
               storesCheckInformation = 0;
  double tolerance = base.Factory->GetResolution();
  ioStream.OpenReadStreamHeader(1);
  ioStream.ReadShort("iVersion", version);
  if (version == 1) {
    ioStream.ReadLong("nbEdge", edgeCount);
    ioStream.ReadLong("SurfaceNotNull", hasSurface);
    ioStream.ReadDouble("Tolerance", tolerance);
    ioStream.ReadLong("MaxDegree", maxDegree);
    ioStream.ReadLong("MaxArcs", maxArcs);
    ioStream.ReadLong("3DOutputDimension", is3D);
    ioStream.ReadLong("RationalAbility", isRationalAllowed);
    ioStream.ReadLong("SideContinuity", sideContinuity);
    ioStream.ReadLong("StoreCheckInformation", storesCheckInformation);
  }
  ioStream.CloseReadStreamHeader();
  if (version != 1) return nullptr;

  auto* const body = dynamic_cast<ZorBody*>(base.First.GetOrNull(1));
  ZorListPtrZorEdge edges;
  for (int i = 1; i <= std::min(edgeCount, base.Second.Size()); i++)
    if (auto* const edge = dynamic_cast<ZorEdge*>(base.Second[i])) edges.Append(edge);
  ZorTopCrvToNurbsCrvOperator* const conversion =
      edgeCount == 1 ? ZorCreateTopCrvToNurbsCrvOperator(base.Factory, &base.TopData, body, edges.GetOrNull(1))
                     : ZorCreateTopCrvToNurbsCrvOperator(base.Factory, &base.TopData, body, &edges);
  if (!conversion) return nullptr;
  conversion->SetTolerance(tolerance);
  conversion->SetMaxDegree(maxDegree);
  conversion->SetMaxArcs(maxArcs);
  conversion->Set3DOutputDimension(is3D != 0);
  conversion->SetRationalAbility(isRationalAllowed);
  conversion->SetSideContinuity(sideContinuity);
  if (hasSurface && edgeCount >= 0 && edgeCount < base.Second.Size())
    conversion->SetSurface(dynamic_cast<ZorSurface*>(base.Second[edgeCount + 1]));
  if (storesCheckInformation) conversion->StoreCheckInformation();
  base.Restore(conversion);
  return conversion;
}
