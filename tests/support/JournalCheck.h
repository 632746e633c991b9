/*
 * Holds a journal against the bodies before and after an operation. The border cells of inputs and
 * tool are gathered as sets of pointers, and the check then runs both ways: from the cells of the
 * result back to an origin, and from the cells of the inputs forward to the result.
 */
#pragma once

#include <gtest/gtest.h>

#include <set>

#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

inline ZorHandle<ZorQelJournalList> MakeJournal() { return ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr)); }

inline ZorListPtr<ZorCell> BorderCells(const ZorBody* iBody) {
  ZorListPtr<ZorCell> cells;
  for (const int dimension : {2, 1, 0}) cells.Append(iBody->GetCells(dimension));
  return cells;
}

// Every face, edge and vertex of the result is an input's or comes from one; inputs that are gone are reported, the others not.
inline void ExpectCompleteJournal(const ZorQelJournalList* iJournal, const std::vector<ZorBody*>& iInputs, const ZorBody* iResult,
                                  const ZorBody* iTool = nullptr) {
  std::set<const ZorGeometry*> inputs, origins, replaced;
  for (const ZorBody* input : iInputs)
    for (const ZorCell* cell : BorderCells(input)) inputs.insert(cell);
  origins = inputs;
  // Cells of the tool may be origins, but whether they survive isn't checked, as they stay out of
  // inputs.
  if (iTool)
    for (const ZorCell* cell : BorderCells(iTool)) origins.insert(cell);
  for (ZorQelJournal* entry = iJournal->Next(nullptr); entry; entry = iJournal->Next(entry)) {
    const auto* const item = entry->CastToReportItem();
    ASSERT_TRUE(item);
    if (item->GetType() != ZorQelJournal::Creation)
      for (const ZorGeometry* first : item->GetFirstObjs()) replaced.insert(first);
  }
  int orphans = 0;
  for (ZorCell* cell : BorderCells(iResult)) {
    if (origins.contains(cell)) continue;
    ZorQelJournal::Objects firsts;
    iJournal->FindFirsts(cell, firsts);
    // A cell for which the journal finds no firsts is an orphan too, as none_of holds for an empty
    // list.
    orphans += std::ranges::none_of(firsts, [&](const ZorGeometry* first) { return origins.contains(first); });
  }
  EXPECT_EQ(orphans, 0);
  int silent = 0, wrong = 0;
  for (const ZorGeometry* input : inputs) {
    // The cast holds because only cells went into inputs.
    const bool isKept = iResult->Contains(static_cast<const ZorCell*>(input)) != 0;
    silent += !isKept && !replaced.contains(input);
    wrong += isKept && replaced.contains(input);
  }
  EXPECT_EQ(silent, 0) << "cells that are gone without a word";
  EXPECT_EQ(wrong, 0) << "cells that are said to be gone";
}
