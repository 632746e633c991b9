/*
 * Improves the body that sewing has left in _ResultBody: sharp edges are smoothed or blended, fat
 * vertices removed, slivers closed and cells simplified. No step does anything without a result
 * body. Steps that run an operator on the plain body hold its output in a temporary, judge it and
 * hand it with its journal to ReplaceResult, which makes it persistent and the new _ResultBody.
 * FixSharpEdges and RemoveFatVertices receive a persistent body ready made and set it directly.
 * Whichever step runs next thus starts from the latest accepted body.
 */
#include <algorithm>
#include <vector>

#include "../zones/ZoneTools.h"
#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseOperation.h"
#include "AutoBase/ZorAutoBaseSharpEdgeTreatment.h"
#include "cut/ZorCrossingBorders.h"
#include "cut/ZorGenericHealing.h"
#include "cut/ZorSliverFaces.h"
#include "cut/ZorTopSimplify.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

// What makes a sewn result better. Whatever can't be done leaves it as it is.

using Operation = ZorAutoBaseOperation;

// Sharp edges inside of zones, in one shell of the result, and the other faces round their ends, which may move a little.
struct Operation::Healing {
  // Serves as the key: CollectEdgesToHeal keeps one entry for each shell.
  ZorShell* Shell;
  ZorListPtrZorEdge Edges;
  // Faces that are themselves to be healed in a zone are left out here.
  ZorListPtrZorFace Faces;
};

namespace {

struct ZoneFace {
  ZorFace* Face;
  const ZorAutoBaseZone* Zone;
  ZorShell* Shell;
};

// Entries of one zone stand next to each other, which the pairing in CollectEdgesToHeal relies on.
// Faces without a shell in the result body are dropped.
std::vector<ZoneFace> FindFacesToHeal(const ZorAutoBaseThreadContext* iContext, const ZorListPtrZorAutoBaseZone& iZones,
                                      const ZorPersistentBody* iResult) {
  std::vector<ZoneFace> found;
  for (const ZorAutoBaseZone* const zone : iZones) {
    ZorListPtrZorPersistentFace faces;
    zone->GetFacesToHeal(faces);
    for (ZorFace* const face : ZorPersistentFace::GetListPOfPersistentFacesRepresentation(iContext, iResult, faces))
      if (ZorShell* const shell = ZorTopTools::GetShell(iResult->GetBody(iContext), face)) found.push_back({face, zone, shell});
  }
  return found;
}

template <class T>
void AppendOnce(ZorListPtr<T>& ioList, T* iEntry) {
  if (!ioList.Locate(iEntry)) ioList.Append(iEntry);
}

}  // namespace

// Compares the faces to heal two by two and keeps the sharp edges between them, sorted by shell.
// The faces round the ends of these edges are gathered afterwards, when the edge lists are
// complete.
std::vector<Operation::Healing> Operation::CollectEdgesToHeal() const {
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody* const body = _ResultBody->GetBody(context);
  const std::vector<ZoneFace> zoneFaces = FindFacesToHeal(context, _Zones, _ResultBody);
  std::vector<Healing> healings;
  // The reference holds only until the next call, which may grow the vector and move its entries.
  const auto healingOf = [&](ZorShell* iShell) -> Healing& {
    const auto known = std::ranges::find(healings, iShell, &Healing::Shell);
    return known == healings.end() ? healings.emplace_back(Healing{iShell, {}, {}}) : *known;
  };
  // Each pair within a zone comes up once: for entries A1, A2, A3, B1 the pairs are A1-A2, A1-A3
  // and A2-A3, and the inner loop stops at B1.
  for (auto first = zoneFaces.begin(); first != zoneFaces.end(); ++first)
    for (auto second = first + 1; second != zoneFaces.end() && second->Zone == first->Zone; ++second) {
      // The healing operator is given a single shell, so faces of different shells make no pair,
      // nor does a face listed twice.
      if (second->Face == first->Face || second->Shell != first->Shell) continue;
      for (ZorEdge* const edge : ZorTopTools::GetAllEdges(first->Face)) {
        if (edge->GetSide(second->Face) == 0) continue;
        ZorTopSharpness sharpness;
        TopologicalBasic::GetGlobalSharpness(Oracle()->GetSoftwareConfiguration(), edge, first->Face, second->Face, sharpness,
                                             nullptr, first->Shell);
        if (sharpness.Kind == 1) AppendOnce(healingOf(first->Shell).Edges, edge);
      }
    }
  for (Healing& healing : healings)
    for (const ZorEdge* const edge : healing.Edges)
      for (const ZorVertex* const vertex : {edge->GetStartVertex(), edge->GetEndVertex()})
        for (ZorFace* const face : ZorTopTools::GetBorderedFaces(vertex, body))
          if (std::ranges::find(zoneFaces, face, &ZoneFace::Face) == zoneFaces.end()) AppendOnce(healing.Faces, face);
  return healings;
}

// Null when nothing was healed.
ZorBody* Operation::HealShell(ZorBody* iBody, const Healing& iHealing, ZorQelJournalList* ioJournal) const {
  constexpr double widestAngle = 10;  // degrees between faces that are still made smooth
  const ZorAutoOpCall call("ZorGenericHealing");
  ZorTopData topData(Oracle()->GetSoftwareConfiguration(), ioJournal);
  // The operator writes into the caller's journal through topData, which therefore has to outlive
  // it.
  const std::unique_ptr<ZorGenericHealing> healing(
      ZorCreateGenericHealing(Oracle()->RetrieveThreadContext()->GetFactory(), &topData, iBody, iHealing.Shell));
  if (!healing) return nullptr;
  healing->SetMaxG1Tolerance(widestAngle);
  healing->SetAdjustPCurve(-1);
  if (iHealing.Faces.Size() > 0) healing->SetFace(iHealing.Faces, 0, 0);
  for (ZorEdge* const edge : iHealing.Edges) healing->AddG1ScarEdge(edge);
  try {
    const bool hasFailed = healing->Run() != 0;
    // The result is fetched even after a failed run, because a body may have been made that
    // somebody has to dispose of.
    ZorBody* const healed = healing->GetResult();
    // Getting the input back means that nothing changed. This has to be tested before the refused
    // body is taken over below, or the input itself would be disposed of.
    if (healed == iBody) return nullptr;
    if (!hasFailed) return healed;
    const ZorTemporary<ZorBody> refused(healed);
  } catch (ZorXHContext&) {
  }
  return nullptr;
}

// Heals shell after shell, each time on the body that the previous success has left. A shell that
// can't be healed is passed over and the others still get their turn.
void Operation::Heal() {
  if (!_ResultBody) return;
  std::vector<Healing> healings;
  try {
    healings = CollectEdgesToHeal();
  } catch (ZorXHContext&) {
    return;
  }
  // One journal serves all shells, since only the last body becomes the result and the journal has
  // to lead to it from the start body.
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  ZorBody* const start = _ResultBody->GetBody(Oracle()->RetrieveThreadContext());
  ZorTemporary<ZorBody> last;
  // Resetting the temporary gives up the intermediate body, which the newly healed one has
  // replaced.
  for (const Healing& healing : healings)
    if (ZorBody* const healed = HealShell(last ? last.get() : start, healing, journal)) last.reset(healed);
  if (last) ReplaceResult(last.release(), journal);
}

// The result becomes this body, which an operator has made from it.
void Operation::ReplaceResult(ZorBody* iBody, const ZorQelJournalList* iJournal) {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  iBody->Freeze();
  ZorPersistentBody* const result = _ResultBody->GetPersistentCellFactory()->CreatePersistentBody(context, iBody);
  const ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
  // _ResultBody is still the former body here: the journal tells how its cells are represented in
  // the new one. Setting the new result first would lose the side to start from.
  _ResultBody->CreateCellsRepresentationFromJournal(context, result, iJournal, &spy);
  SetResultBody(result);
}

// The zones are treated one after the other, each on the result of the one before. A treatment
// without a result leaves the body as it was.
void Operation::FixSharpEdges(ZorPersistentCellsJournal* iJournal) {
  if (!_ResultBody) return;
  for (const ZorAutoBaseZone* const zone : _Zones) {
    ZorListPtrZorPersistentFace faces;
    zone->GetSharpEdgeFaces(faces);
    if (faces.Size() == 0) continue;
    ZorAutoBaseSharpEdgeTreatment treatment(Oracle(), iJournal, _ResultBody, faces);
    treatment.Run();
    if (treatment.GetResult()) SetResultBody(treatment.GetResult());
  }
}

void Operation::RemoveFatVertices() {
  ZorListPtrZorPersistentShell shells;
  for (const ZorAutoBaseZone* const zone : _Zones) shells.Append(zone->GetPersistentShell());
  // Zones may come without a shell. With no shell left there is nothing to hand to the factory.
  shells.RemoveNulls();
  if (!_ResultBody || shells.Size() == 0) return;
  if (ZorPersistentBody* const better = _ResultBody->CreateFatVertexFreeBody(Oracle()->RetrieveThreadContext(), shells))
    SetResultBody(better);
}

// They are seldom wrong: all changes are judged together, and one by one only where something is.
void Operation::CloseSlivers(const std::function<bool(const ZorBody&)>& iIsRight, KnownFaces* ioKnown) {
  if (!_ResultBody) return;
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  struct Change {
    ZorTemporary<ZorBody> Body;
    // Each change has its own journal, as each becomes the result in its own step.
    ZorHandle<ZorQelJournalList> Journal;
  };
  std::vector<Change> changes;
  const auto changeAll = [&](const std::function<bool(const ZorBody&)>& iIsWanted) {
    const auto change = [&](const char* iName, auto iChange) {
      const ZorAutoOpCall call(iName);
      const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
      ZorTopData topData(Oracle()->GetSoftwareConfiguration(), journal);
      // Works on the body of the last accepted change, or on the result body when there is none
      // yet.
      ZorBody* const last = changes.empty() ? _ResultBody->GetBody(context) : changes.back().Body.get();
      ZorTemporary<ZorBody> changed(iChange(&topData, last, GetInputBody(false)->GetBody(context)));
      // False means that the operator had nothing to offer or that its body was refused. Either
      // way it ends the loop over the closings.
      if (!changed || !iIsWanted(*changed)) return false;
      changes.push_back({std::move(changed), journal});
      return true;
    };
    try {
      while (change("ZorCloseSlivers", ZorCloseSlivers)) continue;
      change("ZorPartCrossingBorders", [&](ZorTopData* iTopData, ZorBody* iSolid, const ZorBody* iOrigin) {
        return ZorPartCrossingBorders(iTopData, iSolid, iOrigin, ioKnown);
      });
    } catch (ZorXHContext& caught) {
      // Changes accepted before the error stay in the list and are still used.
      Trace(caught.what());
    }
  };
  changeAll([](const ZorBody&) { return true; });
  if (!changes.empty() && !iIsRight(*changes.back().Body)) {
    changes.clear();
    changeAll(iIsRight);
  }
  // The order matters, for each journal starts from the body that the previous change has
  // produced.
  for (Change& change : changes) ReplaceResult(change.Body.release(), change.Journal);
}

// Works on the cells that the journal reports as created, as they are represented in the result
// body, and on iOthers. Without a journal only iOthers count. An empty iIsRight accepts whatever
// the operator delivers.
void Operation::Simplify(const ZorPersistentCellsJournal* iJournal, const ZorListPtrZorCell& iOthers,
                         const std::function<bool(const ZorBody&)>& iIsRight) {
  if (!_ResultBody) return;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  ZorListPtrZorPersistentCell created;
  if (iJournal) iJournal->GetAllCreatedCells(created);
  if (created.Locate(nullptr)) AutoFilletInternalError();
  ZorListPtrZorCell cells = ZorPersistentCell::GetListPOfPersistentCellsRepresentation(context, _ResultBody, created);
  cells.Append(iOthers);
  if (cells.Size() == 0) return;  // the operator would take that for all
  ZorBody* const body = _ResultBody->GetBody(context);

  ZorBody* simplified = nullptr;
  try {
    const ZorAutoOpCall call("ZorTopSimplify");
    ZorTopData topData(Oracle()->GetSoftwareConfiguration(), journal);
    const std::unique_ptr<ZorTopSimplify> simplify(ZorCreateTopSimplify(context->GetFactory(), &topData, body));
    simplify->SetCells(cells);
    simplify->Run();
    simplified = simplify->GetResult();
  } catch (ZorXHContext&) {
  }
  if (!simplified) return Trace("#t : Simplif KO");
  // The operator found nothing to simplify, which is no failure and leaves no trace.
  if (simplified == body) return;
  if (iIsRight && !iIsRight(*simplified)) {
    // Taken into a temporary so that the refused body doesn't outlive this block.
    const ZorTemporary<ZorBody> wrong(simplified);
    return Trace("#t : Simplif KO");
  }
  ReplaceResult(simplified, journal);
}
