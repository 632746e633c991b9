/*
 * Offsets a solid or skin to one side and reports where each new cell comes from. RunOperator
 * checks the input, moves the faces in the engine and imports the shape with a journal of its own.
 * Report then reads that journal to find the hooking edges and to fill the caller's.
 */
#include "offset/ZorThick.h"

#include <algorithm>

#include "fill/CreatedBody.h"
#include "offset/MovedFaces.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

int ZorThick::RunOperator() {
  CheckInput(2, 3);
  CheckRoundings({{0, GetValues(0), _RemovedFaces}});
  const MovedFacesResult moved = MoveBody(0, GetValues(0), _RemovedFaces);
  // Needed even when the caller wants no journal, since the hooking edges and the gone faces are
  // read from it.
  const auto made = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  ZorBody* result = nullptr;
  CallEngine("offset", [&] { result = ImportCreated(GetFactory(), moved.Shape, CollectCreations(moved, 0), made); });
  Report(*made);
  ReportGoneFaces(*made);
  SetResult(result);
  return 1;
}

// Faces get the wanted type.
void ZorThick::Report(const ZorQelJournalList& iMade) {
  _HookingEdges = {};
  const auto isOnBorder = [&](ZorGeometry* iOrigin) {
    const auto* const edge = dynamic_cast<const ZorEdge*>(iOrigin);
    ZorListPtrZorFace faces;
    return edge && ZorTopTools::GetBnddFacesOnShell(edge, nullptr, _Body, faces) == 1;
  };
  for (ZorQelJournal* entry = iMade.Next(nullptr); entry; entry = iMade.Next(entry)) {
    const ZorQelJournalItem* const item = entry->CastToReportItem();
    auto* const cell = static_cast<ZorCell*>(item->GetConstructedObject());
    const bool isFace = cell->GetDimension() == 2;
    // An edge made from two faces fails this test, as its origins aren't edges.
    if (cell->GetDimension() == 1 && item->Firsts().size() == 2 && std::ranges::all_of(item->Firsts(), isOnBorder))
      _HookingEdges.Append(static_cast<ZorEdge*>(cell));
    if (GetJournal())
      GetJournal()->Report(isFace ? _FaceType : ZorQelJournal::Creation, item->GetFirstObjs(), cell,
                           isFace ? static_cast<ZorQelJournalInfo*>(_FaceInfo) : nullptr);
  }
}
