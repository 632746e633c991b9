#pragma once

#include "persistent/ZorPersistentBody.h"

// What came from what in a whole run, told with persistent cells, and in the end in the journal of the caller.
class ZorPlatformAPI ZorPersistentCellsJournal {
 public:
  ZorPersistentCellsJournal(ZorPersistentCellFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                            ZorAutoBaseThreadContext* iContext, bool = false);

  void ReportCreation(const ZorListPtr<ZorPersistentCell>& iOrigins, ZorPersistentCell* iCell, int = 0);  // origins may be none
  void ReportModification(ZorPersistentCell* iOld, ZorPersistentCell* iNew, const void* = nullptr);
  // Each of the cells was made by an operator from the parents that its journal names. One that only carries on a persistent
  // cell of its parents isn't new.
  void ReportCreationFromQelJournal(const ZorQelJournalList* iJournal, const ZorListPtr<ZorCell>& iCells, const void* = nullptr,
                                    int = 1, int = 0, int = 1);
  // The same, but a cell with one parent of its dimension is that parent, modified.
  void ReportCreationAndModificationFromQelJournal(const ZorQelJournalList* iJournal, const ZorListPtr<ZorCell>& iCells);
  // Each once, in the order of their reports. Those that only became what they are count when asked for.
  void GetAllCreatedCells(ZorListPtr<ZorPersistentCell>& oCells, bool iWithModified = false) const;

  // Turns all that lies between the two bodies into items over their cells. A tool stays as it is: cells are only created from
  // its own. Those that don't come from the first body have an item, too, but for `iOnlyItsOwn` or where the journal has one
  // already.
  void FillQelJournal(ZorQelJournalList* ioJournal, const ZorPersistentBody* iFrom, const ZorPersistentBody* iTo, int iIsTool = 0,
                      int iOnlyItsOwn = 0, int iOnlyFaces = 0) const;

 private:
  struct Report {
    ZorListPtr<ZorPersistentCell> Origins;
    bool IsCreation;
  };
  void ReportFromJournal(const ZorQelJournalList* iJournal, const ZorListPtr<ZorCell>& iCells, bool iKnowsModifications);
  void AddReport(ZorPersistentCell* iCell, Report iReport);
  // The cells of the body from which the persistent cell comes; whether it still is one of them.
  struct Origins;
  Origins FindOrigins(ZorPersistentCell* iCell, const ZorPersistentBody* iFrom) const;

  ZorPersistentCellFactory* _Factory;
  ZorHandle<ZorSoftwareConfiguration> _Configuration;
  std::vector<std::pair<ZorPersistentCell*, std::vector<Report>>> _Reports;  // in order of the first report of each cell
  ZorCellIndex _Places;                                                      // in _Reports
};
