/*
 * Cuts a wire body at the cells of another body and returns a new body with the chosen parts. A
 * cutter of dimension 1 is first exchanged for its crossings with the wire, so that only vertices
 * cut. The pieces between cuts are then strung together and kept or dropped by the selection. A
 * journal of its own follows each cell through the cutting: the selection is looked up in it, and
 * the caller's journal gets its entries from it at the end.
 */
#include <algorithm>
#include <unordered_set>

#include "cut/WireSplit.h"
#include "cut/ZorHybDisconnect.h"
#include "cut/ZorHybIntersect.h"
#include "cut/ZorSkinSplit.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

using Part = std::vector<ZorDirectedEdge>;

// Between one cut and the next. On a closed wire the last part goes on through the start.
std::vector<Part> CutApart(const ZorDomain* iWire, const std::unordered_set<const ZorCell*>& iCuts) {
  std::vector<Part> parts(1);
  for (const ZorDirectedEdge& edge : ZorGetDirectedEdges(iWire)) {
    // The part being filled must have an edge before another is opened, so a wire that starts at a
    // cut doesn't begin with an empty part.
    if (!parts.back().empty() && iCuts.contains(edge.GetFirstVertex())) parts.emplace_back();
    parts.back().push_back(edge);
  }
  const ZorVertex* const start = parts.front().front().GetFirstVertex();
  // On a closed wire of edges 1 to 4 with cuts before 2 and before 4, the parts 1, 2-3 and 4
  // become 2-3 and 4-1. If the start is itself a cut, or there is one part alone, nothing is
  // joined.
  if (parts.size() > 1 && start == parts.back().back().GetLastVertex() && !iCuts.contains(start)) {
    parts.back().insert(parts.back().end(), parts.front().begin(), parts.front().end());
    parts.erase(parts.begin());
  }
  return parts;
}

}  // namespace

ZorBody* ZorSplitWireByCells(ZorBody* iWire, ZorBody* iCutter, const ZorCutSelection& iSelection, const ZorTopData& iTopData) {
  ZorTopCheckType::IsBodyOneDimensionValid(iCutter, 0, 1, 0);
  ZorGeoFactory* const factory = iWire->GetFactory();
  ZorTopData silent = iTopData.GetSilentCopy();
  ZorTemporary<ZorBody> crossings;
  if (iCutter->GetDimension() == 1) {
    ZorHybIntersect intersection(factory, &silent, iWire, iCutter);
    intersection.Run();
    // Holds the crossings until the function ends, as the cutter points to them from here on.
    crossings.reset(intersection.GetResult());
    if (!crossings) return nullptr;
    iCutter = crossings.get();
  }
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData.GetSoftwareConfiguration()));
  ZorTopData data(iTopData.GetSoftwareConfiguration(), journal);
  // Where wires run together the ends of that stretch cut.
  const ZorTemporary<ZorBody> vertices(factory->CreateBody());
  for (ZorCell* vertex : iCutter->GetCells(0)) {
    const ZorTemporary<ZorBody> alone(ZorTopBuilder(factory).CreateBody(vertex));
    vertices->AddDomain(alone->GetDomain(1));
  }
  ZorHybDisconnect disconnection(factory, &data, iWire, vertices.get());
  disconnection.Run();
  const ZorTemporary<ZorBody> whole(disconnection.GetResult());
  if (!whole) return nullptr;

  std::unordered_set<const ZorCell*> cuts;
  // The edges of the cut wire may end in other vertices than the cutter's, so the corresponding
  // ones are gathered for CutApart to compare.
  for (const ZorCell* vertex : vertices->GetCells(0)) cuts.insert(disconnection.GetCorrespondingCell(vertex));
  const auto holds = [&](const Part& part, const ZorListPtr<ZorCell>& cells) {
    return std::ranges::any_of(cells, [&](ZorCell* cell) {
      ZorQelJournal::Objects images;
      journal->FindLasts(cell, images);
      // A cell without an entry in the journal came through unchanged and stands for itself.
      if (images.Size() == 0) images.Append(cell);
      return std::ranges::any_of(part, [&](const ZorDirectedEdge& edge) {
        // Touching is enough: a selected vertex at a cut belongs to the parts on both of its
        // sides.
        return images.Locate(edge.Edge) > 0 || images.Locate(edge.GetFirstVertex()) > 0 ||
               images.Locate(edge.GetLastVertex()) > 0;
      });
    });
  };
  ZorBody* kept = nullptr;
  for (const ZorDomain* wire : whole->GetDomains(1, 1))
    for (const Part& part : CutApart(wire, cuts)) {
      // Removal wins over keeping. With an empty kept list every part stays that isn't removed.
      if (holds(part, iSelection.Removed) || (iSelection.Kept.Size() > 0 && !holds(part, iSelection.Kept))) continue;
      // Made with the first part that stays, so that the result is null when none does.
      if (!kept) kept = factory->CreateBody();
      kept->AddDomain(ZorTopBuilder(factory).CreateWire(std::vector<ZorCellUse>(part.begin(), part.end())));
    }
  if (!kept || !iTopData.GetJournal()) return kept;
  for (const int dimension : {1, 0})
    for (ZorCell* cell : iWire->GetCells(dimension)) {
      if (kept->Contains(cell)) continue;
      ZorQelJournal::Objects images, pieces;
      journal->FindLasts(cell, images);
      // Only images that are in the result count. An edge cut in two with one half dropped is
      // reported as modified into the other half; with both dropped it is reported as deleted.
      for (ZorGeometry* image : images)
        if (kept->Contains(static_cast<ZorCell*>(image))) pieces.Append(image);
      if (pieces.Size() > 0)
        iTopData.GetJournal()->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(cell), pieces);
      else
        iTopData.GetJournal()->ReportDeletion(ZorListPtr<ZorGeometry>(cell));
    }
  return kept;
}
