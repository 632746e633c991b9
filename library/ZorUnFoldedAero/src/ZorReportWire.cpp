/*
 * Tells a journal what became of the edges and vertices of a wire when another was made from it.
 * Edges are matched through a list of origins, vertices through the matched edges and the ends of
 * the wires, and whatever finds no match is reported as deleted. A second function reports cells
 * that stayed as they were.
 */
#include "ZorReportWire.h"

#include <algorithm>

#include "topology/ZorDirectedEdge.h"

// iOrigins gives, for each new edge in order, the index from 0 of the old edge it comes from. With
// three old edges and origins 1 and 2, old edge 0 is gone.
void ZorReportWire(const ZorWire* iFrom, const ZorWire* iTo, const std::vector<int>& iOrigins, ZorQelJournalList* ioJournal) {
  using Objects = ZorListPtr<ZorGeometry>;
  const std::vector<ZorDirectedEdge> from = ZorGetDirectedEdges(iFrom), to = ZorGetDirectedEdges(iTo);
  Objects gone;
  for (std::size_t edge = 0; edge < from.size(); edge++)
    if (std::ranges::find(iOrigins, static_cast<int>(edge)) == iOrigins.end()) gone.Append(from[edge].Edge);

  std::vector<std::pair<ZorVertex*, ZorVertex*>> vertices;
  const auto add = [&](ZorVertex* old, ZorVertex* made) {
    // The first pairing of an old vertex wins, so the ends of the wires are added before the
    // edges.
    if (old && made && std::ranges::find(vertices, old, &std::pair<ZorVertex*, ZorVertex*>::first) == vertices.end())
      vertices.emplace_back(old, made);
  };
  ZorVertex *start, *end, *newStart, *newEnd;
  iFrom->GetExtremities(start, end);
  iTo->GetExtremities(newStart, newEnd);
  add(start, newStart);
  add(end, newEnd);
  for (std::size_t edge = 0; edge < to.size(); edge++) {
    const ZorDirectedEdge& origin = from[static_cast<std::size_t>(iOrigins[edge])];
    ioJournal->Report(ZorQelJournal::Modification, Objects(origin.Edge), Objects(to[edge].Edge));
    // A new end is paired only with an old end, not with an inner vertex that the wire was cut
    // back from.
    if (to[edge].GetFirstVertex() != newStart) add(origin.GetFirstVertex(), to[edge].GetFirstVertex());
    if (to[edge].GetLastVertex() != newEnd) add(origin.GetLastVertex(), to[edge].GetLastVertex());
  }
  for (const auto& [old, made] : vertices) ioJournal->Report(ZorQelJournal::Modification, Objects(old), Objects(made));
  if (!start && newStart && newEnd) {  // a closed wire has come open: where it closed, or elsewhere
    ZorVertex* const closing = from.front().GetFirstVertex();
    if (std::ranges::find(vertices, closing, &std::pair<ZorVertex*, ZorVertex*>::first) == vertices.end()) {
      Objects ends(newStart);
      ends.Append(newEnd);
      ioJournal->Report(ZorQelJournal::Modification, Objects(closing), ends);
      // Listed so that the loop below does not report it as deleted too.
      vertices.emplace_back(closing, newStart);
    } else {
      // The closing vertex already has its image, so both ends count as created, from the origins
      // of the first and last new edges.
      ioJournal->ReportCreation(Objects(from[static_cast<std::size_t>(iOrigins.front())].Edge), newStart);
      ioJournal->ReportCreation(Objects(from[static_cast<std::size_t>(iOrigins.back())].Edge), newEnd);
    }
  }
  // Has to come after all pairing, since any old vertex not listed by now counts as gone.
  for (ZorVertex* vertex : iFrom->GetCells<ZorVertex>())
    if (std::ranges::find(vertices, vertex, &std::pair<ZorVertex*, ZorVertex*>::first) == vertices.end()) gone.Append(vertex);
  if (gone.Size()) ioJournal->ReportDeletion(gone);
}

void ZorReportKept(const ZorListPtr<ZorCell>& iCells, ZorQelJournalList* ioJournal) {
  for (ZorCell* const cell : iCells) ioJournal->Report(ZorQelJournal::Alone, cell, cell);
}
