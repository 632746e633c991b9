/*
 * Remembers from which persistent cells others were created or modified, and translates between
 * that memory and Qel journals. ReportFromJournal works inwards: it turns the parents of a result
 * into persistent cells and records the link. FillQelJournal works outwards: for two bodies it
 * lets FindOrigins trace back through the records, then writes modifications, merges, creations
 * and deletions. Both rest on _Reports, in order of first mention, with _Places as its index, so
 * the reports have to be in before FillQelJournal is called.
 */
#include "persistent/ZorPersistentCellsJournal.h"

#include <algorithm>
#include <unordered_map>

#include "persistent/JournalTrail.h"
#include "system/ZorError.h"
#include "topology/ZorTopTools.h"

ZorPersistentCellsJournal::ZorPersistentCellsJournal(ZorPersistentCellFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                     ZorAutoBaseThreadContext*, bool)
    : _Factory(iFactory), _Configuration(iConfiguration) {}

void ZorPersistentCellsJournal::AddReport(ZorPersistentCell* iCell, Report iReport) {
  std::int32_t& place = _Places[iCell];
  if (place == ZorCellIndex::Absent) {
    place = static_cast<std::int32_t>(_Reports.size());
    _Reports.emplace_back(iCell, std::vector<Report>());
  }
  // FindOrigins follows origins without a null check.
  iReport.Origins.RemoveNulls();
  _Reports[static_cast<std::size_t>(place)].second.push_back(std::move(iReport));
}
void ZorPersistentCellsJournal::ReportCreation(const ZorListPtr<ZorPersistentCell>& iOrigins, ZorPersistentCell* iCell, int) {
  if (!iCell) return ZorQelnull();
  AddReport(iCell, {iOrigins, true});
}
void ZorPersistentCellsJournal::ReportModification(ZorPersistentCell* iOld, ZorPersistentCell* iNew, const void*) {
  if (!iOld || !iNew) return ZorQelnull();
  if (iOld != iNew) AddReport(iNew, {iOld, false});
}

// A result that already stands for one of its origins keeps its identity and gets no report.
// Otherwise, if iKnowsModifications is set, a single parent of its own dimension and a single
// origin make a modification. A face from one face with one persistent cell is modified; an edge
// from two faces has alike 0 and a face from two faces has alike 2, so both count as created.
void ZorPersistentCellsJournal::ReportFromJournal(const ZorQelJournalList* iJournal, const ZorListPtr<ZorCell>& iCells,
                                                  bool iKnowsModifications) {
  const JournalTrail trail(iJournal);
  for (ZorCell* cell : iCells) {
    if (!cell) continue;
    ZorListPtr<ZorPersistentCell> origins;
    int alike = 0;  // parents of its own dimension
    for (ZorCell* parent : trail.FindParents(cell)) {
      ZorListPtr<ZorPersistentCell> known = _Factory->GetPersistentCells(parent);
      if (known.Size() == 0) known.Append(_Factory->GetUniquePersistentCell(parent));
      origins.Append(known);
      alike += parent->GetDimension() == cell->GetDimension();
    }
    origins.RemoveDuplicates();
    const ZorListPtr<ZorPersistentCell> own = _Factory->GetPersistentCells(cell);
    const bool isCarriedOn = std::ranges::any_of(own, [&](ZorPersistentCell* known) { return origins.Locate(known) > 0; });
    if (isCarriedOn) continue;
    ZorPersistentCell* const made = _Factory->GetUniquePersistentCell(cell);
    if (iKnowsModifications && alike == 1 && origins.Size() == 1)
      ReportModification(origins[1], made);
    else
      ReportCreation(origins, made);
  }
}
void ZorPersistentCellsJournal::ReportCreationFromQelJournal(const ZorQelJournalList* iJournal, const ZorListPtr<ZorCell>& iCells,
                                                             const void*, int, int, int) {
  ReportFromJournal(iJournal, iCells, false);
}
void ZorPersistentCellsJournal::ReportCreationAndModificationFromQelJournal(const ZorQelJournalList* iJournal,
                                                                            const ZorListPtr<ZorCell>& iCells) {
  ReportFromJournal(iJournal, iCells, true);
}

// A cell whose reports are all modifications is left out unless iWithModified is set; one creation
// among them is enough to list it.
void ZorPersistentCellsJournal::GetAllCreatedCells(ZorListPtr<ZorPersistentCell>& oCells, bool iWithModified) const {
  oCells.Empty();
  for (const auto& [cell, reports] : _Reports)
    if (iWithModified || std::ranges::any_of(reports, &Report::IsCreation)) oCells.Append(cell);
}

struct ZorPersistentCellsJournal::Origins {
  ZorQelJournal::Objects Same;     // it stands for these in the body, or became what it is from them
  ZorQelJournal::Objects Sources;  // it was made from these
};

// Walks back from the cell and ends each branch at the first cell that has pieces in iFrom. If C
// was created from B and B modified from A, and only A stands in iFrom, the first pass puts B into
// made and the second goes on to A, whose pieces become Sources. Were C modified from B, they
// would be Same.
ZorPersistentCellsJournal::Origins ZorPersistentCellsJournal::FindOrigins(ZorPersistentCell* iCell,
                                                                          const ZorPersistentBody* iFrom) const {
  Origins origins;
  ZorCellIndex seen;
  // First all that it became what it is from, then what those were made from: what counts is the nearest kinship.
  std::vector<const ZorPersistentCell*> same{iCell}, made;
  const auto visit = [&](std::vector<const ZorPersistentCell*>& ioOpen, ZorQelJournal::Objects& ioFound) {
    while (!ioOpen.empty()) {
      const ZorPersistentCell* const cell = ioOpen.back();
      ioOpen.pop_back();
      if (!seen.Add(cell)) continue;
      const ZorPersistentCell::Pieces pieces = cell->FindPieces(iFrom);
      for (const ZorPersistentCell::Piece& piece : pieces) ioFound.Append(piece.Cell);
      if (!pieces.empty()) continue;
      // A part of something that was whole there.
      for (const ZorPersistentCell* whole : cell->_Unions) ioOpen.push_back(whole);
      const std::int32_t place = _Places.Find(cell);
      if (place == ZorCellIndex::Absent) continue;
      for (const Report& report : _Reports[static_cast<std::size_t>(place)].second)
        for (const ZorPersistentCell* origin : report.Origins) (report.IsCreation ? made : ioOpen).push_back(origin);
    }
  };
  visit(same, origins.Same);
  // Here ioOpen is made itself, so modifications and creations alike lead to Sources.
  visit(made, origins.Sources);
  return origins;
}

void ZorPersistentCellsJournal::FillQelJournal(ZorQelJournalList* ioJournal, const ZorPersistentBody* iFrom,
                                               const ZorPersistentBody* iTo, int iIsTool, int iOnlyItsOwn, int iOnlyFaces) const {
  if (!ioJournal || !iFrom || !iTo || !iFrom->_Body || !iTo->_Body) return ZorQelnull();
  ZorCellIndex replaced, told;
  // Read before anything is reported below, so told holds only what the journal knew already.
  for (ZorQelJournal* entry = ioJournal->Next(nullptr); entry; entry = ioJournal->Next(entry))
    if (const ZorQelJournalItem* const item = entry->CastToReportItem())
      for (const ZorGeometry* cell : item->GetLastObjs()) told.Add(cell);
  // A new edge or vertex of which nothing is known comes from what the faces round it come from.
  std::unordered_map<const ZorCell*, ZorQelJournal::Objects> originsOfFaces;
  const auto findOriginsRound = [&](const ZorCell* cell) {
    ZorQelJournal::Objects all;
    for (ZorFace* face : ZorTopTools::GetBorderedFaces(cell, iTo->_Body))
      iFrom->_Body->Contains(face) ? all.Append(face) : all.Append(originsOfFaces[face]);
    all.RemoveDuplicates();
    return all;
  };
  // Faces go first, because findOriginsRound reads originsOfFaces for the edges and vertices.
  for (const int dimension : {2, 1, 0}) {
    if (iOnlyFaces && dimension < 2) break;
    for (ZorCell* cell : iTo->_Body->GetCells(dimension)) {
      if (iFrom->_Body->Contains(cell)) continue;
      Origins origins;
      const ZorListPtr<ZorPersistentCell> known = _Factory->GetPersistentCells(cell);
      for (ZorPersistentCell* persistent : known) {
        const Origins own = FindOrigins(persistent, iFrom);
        for (ZorGeometry* same : own.Same)  // what is still there hasn't become anything else
          (iTo->_Body->Contains(static_cast<ZorCell*>(same)) ? origins.Sources : origins.Same).Append(same);
        origins.Sources.Append(own.Sources);
      }
      // For a tool, origins count as sources only: with Same empty there is no modification or
      // merge, and deletions are skipped below.
      if (iIsTool) origins.Sources.Append(std::exchange(origins.Same, {}));
      // The size decides between Modification and Merge: two persistent cells that both lead to
      // one face would otherwise look like a merge.
      origins.Same.RemoveDuplicates();
      if (dimension < 2 && !iOnlyItsOwn && origins.Same.Size() + origins.Sources.Size() == 0)
        origins.Sources = findOriginsRound(cell);
      origins.Sources.RemoveDuplicates();
      if (dimension == 2) {
        ZorQelJournal::Objects& ofFace = originsOfFaces[cell] = origins.Same;
        ofFace.Append(origins.Sources);
      }
      // Same wins over Sources. With neither, a cell is reported as created from nothing only if
      // it has a persistent cell, iOnlyItsOwn is off and the journal hasn't told of it.
      if (origins.Same.Size() > 0) {
        ioJournal->Report(origins.Same.Size() == 1 ? ZorQelJournal::Modification : ZorQelJournal::Merge, origins.Same, cell);
        for (const ZorGeometry* same : origins.Same) replaced.Add(same);
      } else if (origins.Sources.Size() > 0 || (known.Size() > 0 && !iOnlyItsOwn && told.Find(cell) == ZorCellIndex::Absent)) {
        ioJournal->ReportCreation(origins.Sources, cell);
      }
    }
    if (iIsTool) continue;
    // Runs after the loop above has filled replaced. A cell that was merely a source and is gone
    // from iTo counts as deleted.
    for (ZorCell* cell : iFrom->_Body->GetCells(dimension))
      if (!iTo->_Body->Contains(cell) && replaced.Find(cell) == ZorCellIndex::Absent)
        ioJournal->ReportDeletion(static_cast<ZorGeometry*>(cell));
  }
}
