/*
 * Cuts a skin along the edges of another body without taking anything away, and keeps the history
 * with the result. RunOperator checks the dimensions, 2 for the skin and 1 to 3 for the other
 * body, and has ZorCutSkinApart write to a fresh journal. CompleteMerges has to correct that
 * journal before it is handed over together with the body.
 */
#include "cut/ZorTopCompatible.h"

#include "cut/ZorSkinSplit.h"
#include "topology/ZorQelJournal.h"

// A face that the engine has taken over whole from one of the bodies is said to come from the other one alone.
static void CompleteMerges(ZorQelJournalList* ioJournal, const ZorBody* iSkin, const ZorBody* iOther) {
  // Gathered first, since the loop below reports to and removes from the same list that Next
  // walks.
  std::vector<ZorQelJournalItem*> items;
  for (ZorQelJournal* entry = ioJournal->Next(nullptr); entry; entry = ioJournal->Next(entry))
    if (ZorQelJournalItem* const item = entry->CastToReportItem()) items.push_back(item);
  for (ZorQelJournalItem* item : items) {
    auto* const face = dynamic_cast<ZorFace*>(item->GetConstructedObject());
    auto* const origin = dynamic_cast<ZorFace*>(item->GetFirstObjs().GetOrNull(1));
    if (item->GetType() != ZorQelJournal::Modification || !face || !origin || item->GetFirstObjs().Size() != 1) continue;
    const bool isOfSkin = iSkin->Contains(face) && iOther->Contains(origin);
    if (!isOfSkin && !(iSkin->Contains(origin) && iOther->Contains(face))) continue;
    // The skin's face comes first in the merge, whichever of the two the engine has kept as the
    // result.
    ZorQelJournal::Objects both(isOfSkin ? face : origin);
    both.Append(isOfSkin ? origin : face);
    ioJournal->Report(ZorQelJournal::Merge, both, ZorQelJournal::Objects(face));
    ioJournal->RemoveReport(item, 0);
    item->Release();
  }
}

int ZorTopCompatible::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Skin, 2, 2, 0);
  ZorTopCheckType::IsBodyOneDimensionValid(_Other, 1, 3, 0);
  ReleaseResults();
  auto* journal = new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration());
  ZorBody* imprinted =
      ZorCutSkinApart(_Skin, _Other, GetFactory()->GetResolution(), ZorTopData(GetTopData()->GetSoftwareConfiguration(), journal))
          .Body;
  CompleteMerges(journal, _Skin, _Other);
  AddResults(&imprinted, &journal, 1);
  return 0;
}

ZorTopCompatible* ZorCreateCompatibleForQel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorBody* iOther) {
  return iFactory && iSkin && iOther ? new ZorTopCompatible(iFactory, iTopData, iSkin, iOther) : nullptr;
}
