#pragma once

#include "ZorUnFoldedAeroHandles.h"
#include "system/ZorString.h"
#include "topology/ZorQelJournal.h"

// Rewrites the journal of a chain of operators so that it leads from the cells of the input to those of the result. 0 is success,
// E_FAIL failure. The forms that take the pointer by reference put a new journal in the place of the old one and release that.
// Only the first form for projections is used by operators; the others are kept for callers who chain operators themselves.
class ZorBrindleAPI ZorUnFoldedAeroJournalTools {
 public:
  // Adds one item for each cell of the result that came from the input; all that was there before is switched off.
  static long FormatJournal(const ZorBody_var& iInput, const ZorBody_var& iResult, ZorQelJournalList* ioJournal,
                            ZorSoftwareConfiguration* iConfiguration, int iType);
  // A new journal with an item for every cell of the results.
  static long FormatJournal(const ZorBody_var& iInput, const ZorListPtrZorBody& iResults, ZorQelJournalList*& ioJournal,
                            ZorSoftwareConfiguration* iConfiguration);
  // A new journal without the cells that came from others of a higher dimension.
  static long FormatJournalByHomogenization(const ZorBody_var& iInput, const ZorBody_var& iResult, ZorQelJournalList*& ioJournal,
                                            ZorSoftwareConfiguration* iConfiguration, int iType);

  // The journal of a projection: forgets the support and tells the ends of open wires. The second form passes over domains that
  // are no wires, and drops items with an info.
  static long FormatProjectJournal(const ZorBody_var& iInput, const ZorBody_var& iResult, const ZorBody_var& iSupport,
                                   ZorQelJournalList* ioJournal);
  static void FormatProjectJournalVq2(const ZorBody* iInput, const ZorBody* iSupport, const ZorBody* iResult,
                                      ZorQelJournalList* ioJournal);

  // Takes the infos off items that made a vertex (mode 1), another cell (0) or anything (-1).
  static long RemoveInfoJournalAfterCleanCurve(ZorQelJournalList* ioJournal, int iMode);
  // Leaves what changed or deleted cells of the input.
  static long RemoveNoPertinentItems(const ZorBody_var& iInput, const ZorBody_var& iResult, ZorQelJournalList* ioJournal);
  static void SuppresGeometricTypeFromJournalItem(ZorQelJournalList* ioJournal, unsigned int iType);
  static void SuppresItemTypeFromJournal(ZorQelJournalList* ioJournal, ZorQelJournal::Type iType);
  static void DumpQelJournal(const ZorUnicodeString& iName, ZorQelJournalList* iJournal);
};
