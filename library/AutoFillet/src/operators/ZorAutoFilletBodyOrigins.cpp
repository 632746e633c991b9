#include <set>
#include <span>
#include <unordered_map>

#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoOpConstructionContext.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

// Which edges and vertices of the input the new faces have taken the place of. Nobody else knows it for all of them: fills, and
// faces that were joined or healed, have lost their zone.

using Fillet = ZorAutoFilletBody;

namespace {

ZorMathPoint GetMiddle(const ZorEdge* iEdge) {
  ZorCrvParam middle;
  middle.SetParam(0.5, iEdge->GetLimits());
  return iEdge->GetEdgeCurve()->Eval(middle).Point;
}

bool IsCellOf(const ZorGeometry* iObject, const ZorBody* iBody) {
  const auto* const cell = dynamic_cast<const ZorCell*>(iObject);
  return cell && iBody->Contains(cell);
}

// The faces of the former body that a new one lies between. The others are new, too.
ZorListPtrZorFace FindFacesBeside(ZorFace* iFace, const ZorCellIndex& iOthers, const ZorQelJournalList* iJournal,
                                  const ZorBody* iFrom, const ZorBody* iTo) {
  ZorListPtrZorFace faces;
  for (ZorCell* const edge : iFace->GetBoundary(1))
    for (ZorFace* const neighbour : ZorTopTools::GetBorderedFaces(edge, iTo)) {
      ZorQelJournal::Objects firsts(neighbour);
      if (iOthers.Find(neighbour) != ZorCellIndex::Absent) continue;
      if (!iFrom->Contains(neighbour)) iJournal->FindFirsts(neighbour, firsts);
      for (ZorGeometry* const first : firsts)
        if (auto* const face = dynamic_cast<ZorFace*>(first); face && iFrom->Contains(face)) faces.Append(face);
    }
  faces.RemoveDuplicates();
  return faces;
}

// The edges between faces of a body, found by these.
class EdgesBetween {
 public:
  EdgesBetween(const ZorListPtrZorCell& iEdges, const ZorBody* iBody) {
    for (ZorCell* const edge : iEdges) {
      const ZorListPtrZorFace faces = ZorTopTools::GetBorderedFaces(edge, iBody);
      for (const ZorFace* const face : faces) _EdgesOf[face].push_back(_Edges.size());
      _Edges.push_back({edge, faces});
    }
  }
  // With two of the faces beside them.
  ZorListPtrZorCell Find(const ZorListPtrZorFace& iFaces) const {
    std::vector<std::span<const std::size_t>> rows;
    for (const ZorFace* const face : iFaces)
      if (const auto row = _EdgesOf.find(face); row != _EdgesOf.end()) rows.emplace_back(row->second);
    if (rows.empty()) return {};
    // Each of them stands in two rows: the longest one, that of a plate with a thousand holes, isn't needed.
    rows.erase(std::ranges::max_element(rows, {}, &std::span<const std::size_t>::size));
    std::set<std::size_t> places;
    for (const std::span<const std::size_t> row : rows) places.insert(row.begin(), row.end());
    ZorListPtrZorCell found;
    for (const std::size_t place : places) {
      ZorListPtrZorFace common = _Edges[place].Faces;
      common.Intersect(iFaces);
      if (common.Size() > 1) found.Append(_Edges[place].Edge);
    }
    return found;
  }

 private:
  struct Entry {
    ZorCell* Edge;
    ZorListPtrZorFace Faces;
  };
  std::vector<Entry> _Edges;
  std::unordered_map<const ZorFace*, std::vector<std::size_t>> _EdgesOf;
};

// A face that is said to be made from a single one would seem to have taken its place.
void RemoveCopies(ZorQelJournalList* ioJournal, const ZorCellIndex& iNewFaces) {
  for (ZorQelJournal* entry = ioJournal->Next(nullptr); entry;) {
    ZorQelJournalItem* const item = entry->CastToReportItem();
    entry = ioJournal->Next(entry);
    if (!item || item->GetType() != ZorQelJournal::Creation || item->Firsts().size() != 1 || item->Lasts().size() != 1) continue;
    const ZorGeometry *const first = item->Firsts()[0], *const last = item->Lasts()[0];
    if (!dynamic_cast<const ZorFace*>(first) || iNewFaces.Find(last) == ZorCellIndex::Absent) continue;
    ioJournal->RemoveReport(item, 0);
    item->Release();
  }
}

}  // namespace

ZorListPtrZorCell Fillet::FindNewFaces(const ZorQelJournalList* iJournal, const ZorBody* iFrom, const ZorBody* iTo) {
  ZorCellIndex changed;
  for (ZorQelJournal* entry = iJournal->Next(nullptr); entry; entry = iJournal->Next(entry))
    if (const auto* const item = entry->CastToReportItem(); item && item->GetType() != ZorQelJournal::Creation)
      for (const ZorGeometry* const last : item->GetLastObjs()) changed.Add(last);
  ZorListPtrZorCell faces;
  for (ZorCell* const face : iTo->GetCells(2))
    if (!iFrom->Contains(face) && changed.Find(face) == ZorCellIndex::Absent) faces.Append(face);
  return faces;
}

void Fillet::ReportRoundedCells(ZorQelJournalList* ioJournal) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ReportOrigins(ioJournal, GetOriginalBody()->GetBody(context), GetResultBody()->GetBody(context));
}

void Fillet::WarnOfNewFaces(const ZorQelJournalList* iJournal) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody* const result = GetResultBody()->GetBody(context);
  const ZorListPtrZorCell faces = FindNewFaces(iJournal, GetOriginalBody()->GetBody(context), result);
  if (faces.Size() == 0) return;
  const ZorAutoBaseUtilities utilities(Oracle(), context);
  const auto warn = [&](const ZorNamedError& iWarning, const ZorListPtrZorCell& iCells) {
    if (iCells.Size() == 0) return;
    Oracle()->RemoveWarning(iWarning.Id);  // which knew some of them
    Oracle()->SendWarning(ZorDiagnoseCells(Oracle(), iWarning, iCells));
  };
  if (const std::optional<double>& radius = _Tool->GetCurvatureCheckWarningRadius()) {
    const ZorTemporary<ZorBody> newFaces(utilities.CreateBodyFromCellPack(faces));
    warn(ZorErrors::TopOpInAutoFilletLowCurvatureGenerated_6124,
         ZorAutoOpConstructionContext::FindSharpBends(Oracle(), newFaces.get(), *radius));
  }
  // Who asks for a part of the body asks for such edges.
  if (_Tool->GetFacesToTreat().Size() > 0 || _Tool->GetOnlyFaces().Size() > 0) return;
  // Edges between faces of the input are left, all others are new. Also beside a face that was joined or healed: the journal
  // knows it as an old one, but nobody knows which. Slivers that were closed in the end may have left edges that nobody has named
  // yet.
  ZorCellIndex isNew, isLeft;
  for (const ZorCell* const face : faces) isNew.Add(face);
  ZorListPtrZorEdge edges;
  ZorListPtrZorFace firsts, seconds;
  ZorListPtrZorCell sharp;
  const ZorListPtrZorEdge left = FindRemainingSharpEdges(result).Edges;
  for (const ZorEdge* const edge : left) isLeft.Add(edge);
  warn(ZorErrors::TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128, left);
  utilities.CountSharpEdges(result, &edges, &firsts, &seconds);
  for (int i = 1; i <= edges.Size(); ++i)
    if (isNew.Find(firsts[i]) != ZorCellIndex::Absent || isNew.Find(seconds[i]) != ZorCellIndex::Absent ||
        isLeft.Find(edges[i]) == ZorCellIndex::Absent)
      sharp.Append(edges[i]);
  warn(ZorErrors::TopOpInAutoFilletSharpEdgeGenerated_8151, sharp);
}

// New faces beside what a fillet has left of faces that the caller keeps.
static ZorListPtrZorFace FindTrimming(const ZorListPtrZorFace& iKept, const ZorQelJournalList* iJournal, const ZorBody* iFrom,
                                      const ZorBody* iTo) {
  ZorListPtrZorFace faces;
  for (ZorFace* const kept : iKept) {
    if (iTo->Contains(kept)) continue;
    ZorQelJournal::Objects lasts;
    iJournal->FindLasts(kept, lasts);
    for (ZorGeometry* const last : lasts)
      if (auto* const face = dynamic_cast<ZorFace*>(last); face && iTo->Contains(face))
        for (ZorCell* const edge : face->GetBoundary(1)) faces.Append(ZorTopTools::GetBorderedFaces(edge, iTo));
  }
  faces.RemoveDuplicates();
  faces.Remove(iFrom->GetCells<ZorFace>());
  return faces;
}

// Whether no new face reaches the radius that the caller doesn't want, nor a face that he keeps.
bool Fillet::IsWanted(ZorQelJournalList* ioJournal, const ZorPersistentBody* iFrom, const ZorBody* iTo,
                      ZorListPtrZorCell* oBlamed) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody* const from = iFrom->GetBody(context);
  const ZorListPtrZorFace kept =
      ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, iFrom, _Tool->GetUntouchedFaces());
  const bool isTrimmed = std::ranges::any_of(kept, [&](ZorFace* face) { return !iTo->Contains(face); });
  const std::optional<double>& radius = _Tool->GetCurvatureCheckFailureRadius();
  ZorListPtrZorFace unwanted = isTrimmed ? FindTrimming(kept, ioJournal, from, iTo) : ZorListPtrZorFace();
  if (const ZorListPtrZorCell faces = radius ? FindNewFaces(ioJournal, from, iTo) : ZorListPtrZorCell(); faces.Size() > 0) {
    const ZorTemporary<ZorBody> newFaces(ZorAutoBaseUtilities(Oracle(), context).CreateBodyFromCellPack(faces));
    unwanted.Append(ZorAutoOpConstructionContext::FindSharpBends(Oracle(), newFaces.get(), *radius));
  }
  if (!isTrimmed && unwanted.Size() == 0) return true;
  if (!oBlamed) return false;
  ReportOrigins(ioJournal, from, iTo);
  for (ZorFace* const face : unwanted) {
    ZorQelJournal::Objects firsts;
    ioJournal->FindFirsts(face, firsts);
    for (ZorGeometry* const first : firsts)
      if (auto* const cell = dynamic_cast<ZorCell*>(first); cell && cell->GetDimension() < 2) oBlamed->Append(cell);
  }
  return false;
}

void Fillet::ReportOrigins(ZorQelJournalList* ioJournal, const ZorBody* iFrom, const ZorBody* iTo) const {
  const ZorAutoBaseUtilities utilities(Oracle(), Oracle()->RetrieveThreadContext());
  const ZorListPtrZorCell faces = FindNewFaces(ioJournal, iFrom, iTo);
  ZorListPtrZorEdge edges;
  utilities.CountSharpEdges(iFrom, &edges);
  ZorListPtrZorCell rounded;  // the edges that aren't there any more as they were
  std::unordered_map<const ZorVertex*, int> edgesAt;
  for (ZorEdge* const edge : edges) {
    for (ZorVertex* const vertex : {edge->GetStartVertex(), edge->GetEndVertex()}) ++edgesAt[vertex];
    if (!iTo->Contains(edge)) rounded.Append(edge);
  }
  if (faces.Size() == 0 || rounded.Size() == 0) return;

  const ZorTemporary<ZorBody> newFaces(utilities.CreateBodyFromCellPack(faces)),
      oldEdges(utilities.CreateBodyFromCellPack(rounded));
  std::unordered_map<const ZorCell*, ZorQelJournal::Objects> origins;
  const auto assign = [&](ZorCell* iCell, const ZorMathPoint& iPoint) {
    const double away = ZorFindNearestOnBody(iTo, iPoint).Distance;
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
  ZorCellIndex isNew;
  for (const ZorCell* const face : faces) isNew.Add(face);
  RemoveCopies(ioJournal, isNew);
  const EdgesBetween roundedBetween(rounded, iFrom);
  // Further pieces of a long strip, and of corners. Best is an edge between the faces that the piece lies between.
  for (ZorCell* const face : faces) {
    ZorQelJournal::Objects& of = origins[face];
    if (of.Size() == 0) {
      const ZorMathBox box = face->GetBoundingBox();
      const ZorTemporary<ZorBody> alone(utilities.CreateBodyFromCellPack(face));
      const ZorMathPoint inside = ZorFindNearestOnBody(alone.get(), box.GetLow() + (box.GetHigh() - box.GetLow()) * 0.5).Point;
      const ZorListPtrZorCell between =
          roundedBetween.Find(FindFacesBeside(static_cast<ZorFace*>(face), isNew, ioJournal, iFrom, iTo));
      const ZorTemporary<ZorBody> edgesBetween(between.Size() > 0 ? utilities.CreateBodyFromCellPack(between) : nullptr);
      of.Append(ZorFindNearestOnBody(edgesBetween ? edgesBetween.get() : oldEdges.get(), inside).Cell);
    }
  }
  // All are asked for before the first is reported, here and below: the journal's index doesn't outlive that.
  for (ZorCell* const face : faces) ioJournal->ReportCreation(origins[face], face);
  // Edges and vertices between new faces come from the faces round what these have taken the place of.
  std::vector<std::pair<ZorCell*, ZorQelJournal::Objects>> created;
  for (const int dimension : {1, 0})
    for (ZorCell* const cell : iTo->GetCells(dimension)) {
      if (iFrom->Contains(cell)) continue;
      ZorQelJournal::Objects firsts, around;
      ioJournal->FindFirsts(cell, firsts);
      if (std::ranges::any_of(firsts, [&](const ZorGeometry* first) { return IsCellOf(first, iFrom); })) continue;
      for (const ZorFace* const face : ZorTopTools::GetBorderedFaces(cell, iTo))
        for (ZorGeometry* const origin : origins[face])
          around.Append(ZorTopTools::GetBorderedFaces(static_cast<ZorCell*>(origin), iFrom));
      around.RemoveDuplicates();
      if (around.Size() > 0) created.emplace_back(cell, around);
    }
  for (const auto& [cell, around] : created) ioJournal->ReportCreation(around, cell);
}
