#include <unordered_map>

#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "search/ZorBodySearch.h"
#include "topology/ZorQelJournal.h"

// Which edges and vertices of the input the new faces have taken the place of. Nobody else knows it for all of them: fills, and
// faces that were joined or healed, have lost their zone.

using Fillet = ZorAutoFilletBody;

namespace {

ZorMathPoint GetMiddle(const ZorEdge* iEdge) {
  ZorCrvParam middle;
  middle.SetParam(0.5, iEdge->GetLimits());
  return iEdge->GetEdgeCurve()->Eval(middle).Point;
}

// Faces that the journal doesn't know as what became of others.
ZorListPtrZorCell FindNewFaces(const ZorQelJournalList* iJournal, const ZorBody* iFrom, const ZorBody* iTo) {
  ZorCellIndex changed;
  for (ZorQelJournal* entry = iJournal->Next(nullptr); entry; entry = iJournal->Next(entry))
    if (const auto* const item = entry->CastToReportItem(); item && item->GetType() != ZorQelJournal::Creation)
      for (const ZorGeometry* const last : item->GetLastObjs()) changed.Add(last);
  ZorListPtrZorCell faces;
  for (ZorCell* const face : iTo->GetCells(2))
    if (!iFrom->Contains(face) && changed.Find(face) == ZorCellIndex::Absent) faces.Append(face);
  return faces;
}

}  // namespace

void Fillet::ReportRoundedCells(ZorQelJournalList* ioJournal) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody *const input = GetInputBody(false)->GetBody(context), *const result = GetResultBody()->GetBody(context);
  const ZorAutoBaseUtilities utilities(Oracle(), context);
  const ZorListPtrZorCell faces = FindNewFaces(ioJournal, input, result);
  ZorListPtrZorEdge edges;
  utilities.CountSharpEdges(input, &edges);
  ZorListPtrZorCell rounded;  // the edges that aren't there any more as they were
  std::unordered_map<const ZorVertex*, int> edgesAt;
  for (ZorEdge* const edge : edges) {
    for (ZorVertex* const vertex : {edge->GetStartVertex(), edge->GetEndVertex()}) ++edgesAt[vertex];
    if (!result->Contains(edge)) rounded.Append(edge);
  }
  if (faces.Size() == 0 || rounded.Size() == 0) return;

  const ZorTemporary<ZorBody> newFaces(utilities.CreateBodyFromCellPack(faces)),
      oldEdges(utilities.CreateBodyFromCellPack(rounded));
  std::unordered_map<const ZorCell*, ZorQelJournal::Objects> origins;
  const auto assign = [&](ZorCell* iCell, const ZorMathPoint& iPoint) {
    const double away = ZorFindNearestOnBody(result, iPoint).Distance;
    if (away <= Oracle()->Tolerance().Length()) return;  // still sharp there
    const ZorBodyPlace place = ZorFindNearestOnBody(newFaces.get(), iPoint);
    if (place.Carrier && place.Distance <= away + Oracle()->Tolerance().Length()) origins[place.Carrier].Append(iCell);
  };
  for (ZorCell* const cell : rounded) assign(cell, GetMiddle(static_cast<ZorEdge*>(cell)));
  ZorCellIndex seen;
  constexpr int edgesOfCorner = 3;
  for (const ZorCell* const cell : rounded)
    for (ZorVertex* const vertex :
         {static_cast<const ZorEdge*>(cell)->GetStartVertex(), static_cast<const ZorEdge*>(cell)->GetEndVertex()})
      if (edgesAt[vertex] >= edgesOfCorner && seen.Add(vertex)) assign(vertex, vertex->GetMathPoint());
  // Further pieces of a long strip, and of corners.
  for (ZorCell* const face : faces) {
    ZorQelJournal::Objects& of = origins[face];
    if (of.Size() == 0) {
      const ZorMathBox box = face->GetBoundingBox();
      const ZorTemporary<ZorBody> alone(utilities.CreateBodyFromCellPack(face));
      const ZorMathPoint inside = ZorFindNearestOnBody(alone.get(), box.GetLow() + (box.GetHigh() - box.GetLow()) * 0.5).Point;
      of.Append(ZorFindNearestOnBody(oldEdges.get(), inside).Cell);
    }
    ioJournal->ReportCreation(of, face);
  }
}
