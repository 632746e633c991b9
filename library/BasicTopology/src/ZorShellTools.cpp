/*
 * Finds the faces of a shell on which a vertex lies, and reports the cells of a wire to a journal
 * with the shell's edges and faces beneath them.
 */
#include "ZorShellTools.h"

#include "search/ZorFacePosition.h"
#include "topology/ZorQelJournal.h"

std::vector<ZorPlaceOnFace> ZorFindPlacesOnShell(const ZorBody* iShell, const ZorVertex* iVertex, const double* iTolerance) {
  std::vector<ZorPlaceOnFace> places;
  auto faces = iShell->GetCells<ZorFace>();
  ZorSurParam param;
  ZorEdge* border = nullptr;
  ZorCrvParam borderParam;
  while (const int found = ZorFindFaceOfPoint(faces, iVertex, param, border, borderParam, iTolerance)) {
    // The face is noted before it leaves the list, as found is its place there; if it stayed, the
    // next search could find it again.
    places.push_back({faces[found], param});
    faces.RemoveAt(found);
  }
  return places;
}

void ZorReportWireOnShell(ZorBody* iWire, ZorBody* iShell, ZorQelJournalList* ioJournal, double iLength1, double iLength2) {
  if (!iWire || !ioJournal || iWire->GetNumberOfDomains() == 0 || iWire->GetDomain(1)->GetDimension() != 1) return;
  const auto* wire = static_cast<const ZorWire*>(iWire->GetDomain(1));
  ZorVertex *start = nullptr, *end = nullptr;
  wire->GetExtremities(start, end);
  // A negative length keeps that end out of the journal. A reported start carries the number 1, a
  // reported end the number 2.
  if (start && iLength1 >= 0) ioJournal->ReportCreation({}, start, ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(1)));
  if (end && iLength2 >= 0) ioJournal->ReportCreation({}, end, ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(2)));
  for (const ZorDomain::Entry& entry : wire->GetEntries()) {
    ZorListPtrZorGeometry origins;
    // The wire's own cell is no origin of itself, and vertices and volumes are left out.
    for (const ZorCellUse& below : entry.Cell->GetBounded(iShell))
      if (below.Cell != entry.Cell && below.Cell->GetDimension() >= 1 && below.Cell->GetDimension() <= 2)
        origins.Append(below.Cell);
    ioJournal->ReportCreation(origins, entry.Cell);
  }
  ZorTopJournalTools tools(ioJournal, iWire);
  tools.AddInputBody(iShell);
  tools.ReplaceOperandes();
}
