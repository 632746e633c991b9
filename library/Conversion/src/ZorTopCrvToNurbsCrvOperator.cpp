/*
 * Creates the curve conversion for one edge or a list of edges, and rebuilds it from a recorded
 * stream. Both ways of creation lead through one helper, and so does loading, so recorded inputs
 * meet the same tests as those of a caller. Null comes back when inputs are missing or refused.
 */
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

static ZorTopCrvToNurbsCrvOperator* CreateCurveConversion(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                          const ZorListPtrZorEdge& iEdges, bool iIsSingle) {
  auto conversion = std::make_unique<ZorTopCrvToNurbsCrvOperatorVq4>(iFactory, iTopData);
  // Released to the caller only if it accepts its inputs; otherwise the unique_ptr destroys it on
  // return.
  return conversion->SetInputs(iBody, iEdges, iIsSingle) ? conversion.release() : nullptr;
}

ZorTopCrvToNurbsCrvOperator* ZorCreateTopCrvToNurbsCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                               ZorCell* iEdge) {
  // A cell that is no edge becomes null here and is refused like a missing argument.
  auto* const edge = dynamic_cast<ZorEdge*>(iEdge);
  return iFactory && iBody && edge ? CreateCurveConversion(iFactory, iTopData, iBody, ZorListPtrZorEdge(edge), true) : nullptr;
}
ZorTopCrvToNurbsCrvOperator* ZorCreateTopCrvToNurbsCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                               ZorListPtrZorEdge* iEdges) {
  return iFactory && iBody && iEdges ? CreateCurveConversion(iFactory, iTopData, iBody, *iEdges, false) : nullptr;
}

ZorTopCrvToNurbsCrvOperator* ZorLoadTopCrvToNurbsCrvOperator(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  if (!base.Factory) return nullptr;
  // The tolerance starts at the resolution, in place of the record's 0, before the stream is read.
  ZorTopCrvToNurbsCrvOperatorVq4::Record record{.Tolerance = base.Factory->GetResolution()};
  if (!ZorReadRecord(ioStream, record)) return nullptr;

  auto* const body = dynamic_cast<ZorBody*>(base.First.GetOrNull(1));
  ZorListPtrZorEdge edges;
  // EdgeCount comes from the stream, so the list's size bounds it as well. Objects that are no
  // edges are passed over.
  for (int i = 1; i <= std::min(record.EdgeCount, base.Second.Size()); i++)
    if (auto* const edge = dynamic_cast<ZorEdge*>(base.Second[i])) edges.Append(edge);
  // A count of 1 whose object is no edge gives a null edge here, which the creation refuses.
  ZorTopCrvToNurbsCrvOperator* const conversion =
      record.EdgeCount == 1 ? ZorCreateTopCrvToNurbsCrvOperator(base.Factory, &base.TopData, body, edges.GetOrNull(1))
                            : ZorCreateTopCrvToNurbsCrvOperator(base.Factory, &base.TopData, body, &edges);
  if (!conversion) return nullptr;
  conversion->SetTolerance(record.Tolerance);
  conversion->SetMaxDegree(record.MaxDegree);
  conversion->SetMaxArcs(record.MaxArcs);
  conversion->Set3DOutputDimension(record.Is3D != 0);
  conversion->SetRationalAbility(record.RationalAbility);
  conversion->SetSideContinuity(record.SideContinuity);
  // The surface follows the edges: with 3 edges and 4 objects it is at place 4. With 3 objects
  // there is none to read.
  if (record.HasSurface && record.EdgeCount >= 0 && record.EdgeCount < base.Second.Size())
    conversion->SetSurface(dynamic_cast<ZorSurface*>(base.Second[record.EdgeCount + 1]));
  if (record.StoresCheckInformation) conversion->StoreCheckInformation();
  base.Restore(conversion);
  return conversion;
}
