/*
 * Keeps a list of oriented cells and answers from it whether they run in order, close up, and in
 * which sense a cell stands there. The list and the back links of the cells change together,
 * through Attach and Detach. Every change of the list ends in Touch, which drops the cached
 * results and tells the owner and the bodies. Tests on first and last vertices take the cells for
 * edges, so they hold for dimension 1 alone.
 */
#include "topology/ZorDomain.h"

#include <algorithm>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

#include "topology/ZorBody.h"
#include "topology/ZorCellWalk.h"

ZorImplementClass(ZorDomain, 1, ZorGeometry, "QelGeom");
ZorImplementClass(ZorWire, 1, ZorDomain, "QelGeom");
ZorImplementClass(ZorShell, 1, ZorDomain, "QelGeom");
ZorImplementClass(ZorLump, 1, ZorDomain, "QelGeom");

ZorDomain::ZorDomain(ZorGeoFactory* iFactory, int iDimension) : ZorGeometry(iFactory), _Dimension(iDimension) {}
ZorDomain::~ZorDomain() {
  // No cell may point back to a domain that is gone.
  for (const Entry& entry : _Cells) Detach(entry.Cell);
}

void ZorDomain::Attach(ZorCell* iCell) { iCell->_Holders.Add(this); }
void ZorDomain::Detach(ZorCell* iCell) { iCell->_Holders.Remove(this); }

int ZorDomain::GetTypeCode() const {
  // Indexed by dimension, which must be 0 to 3.
  constexpr int codes[] = {ZorType::VertexDomain, ZorType::Wire, ZorType::Shell, ZorType::Lump};
  return codes[_Dimension];
}

// Compares the vertices themselves, not their places. An empty wire or a single edge is in order,
// and whether the last edge meets the first is not asked.
bool ZorDomain::RunsInOrder() const {
  for (std::size_t i = 1; i < _Cells.size(); i++)
    if (ZorLastVertexOf(_Cells[i - 1]) != ZorFirstVertexOf(_Cells[i])) return false;
  return true;
}

// How many ends of edges meet at each vertex. Asked, never walked in an order that anybody sees.
static std::unordered_map<const ZorVertex*, int> CountEnds(std::span<const ZorDomain::Entry> iEdges) {
  std::unordered_map<const ZorVertex*, int> ends;
  for (const ZorDomain::Entry& entry : iEdges) {
    // An edge that closes on itself counts twice at its vertex and so leaves no loose end.
    ends[ZorFirstVertexOf(entry)]++;
    ends[ZorLastVertexOf(entry)]++;
  }
  return ends;
}

int ZorDomain::IsClosed() const {
  if (_Cells.empty()) return 0;
  if (_Dimension == 1) {
    if (RunsInOrder()) return ZorFirstVertexOf(_Cells.front()) == ZorLastVertexOf(_Cells.back());
    // In any other order, an even number of ends at each vertex will do. Two separate loops thus
    // count as closed, and so does a figure of eight with 4 ends where it crosses.
    return std::ranges::all_of(CountEnds(_Cells), [](const auto& vertex) { return vertex.second % 2 == 0; });
  }
  if (_Dimension != 2) return 0;
  // Every edge stands at least twice in the loops.
  std::vector<const ZorCell*> edges;
  for (const Entry& face : _Cells) ZorVisitCells(face.Cell.Get(), 1, [&](const ZorCell* edge) { edges.push_back(edge); });
  // Sorting by address puts equal edges side by side, so a look at both neighbours finds a twin. A
  // closed box gives 24 visits to 12 edges. A seam that stands twice in one face has its twin
  // there, and faces without edges leave nothing open.
  std::ranges::sort(edges);
  for (std::size_t i = 0; i < edges.size(); i++) {
    const bool hasTwin = (i > 0 && edges[i - 1] == edges[i]) || (i + 1 < edges.size() && edges[i + 1] == edges[i]);
    if (!hasTwin) return 0;
  }
  return 1;
}

ZorCell* ZorDomain::GetCell(int iPos, short* oOrientation) const {
  // Positions start at 1. Outside the range the orientation is not written.
  if (iPos < 1 || iPos > GetNumberOfCells()) return nullptr;
  const Entry& entry = _Cells[static_cast<std::size_t>(iPos) - 1];
  if (oOrientation) *oOrientation = entry.Orientation;
  return entry.Cell;
}

ZorListPtr<ZorCell> ZorDomain::GetCells(int iDimension) const {
  ZorListPtr<ZorCell> cells;
  ZorCellIndex seen;
  for (const Entry& entry : _Cells)
    ZorVisitCells(entry.Cell.Get(), iDimension, [&](ZorCell* cell) {
      if (seen.Add(cell)) cells.Append(cell);
    });
  return cells;
}

// Senses 1 and 1 give 1, 1 and -1 give 2, and 2 stays 2 whatever follows.
static int JoinSenses(int iKnown, int iOther) { return iKnown == 0 || iKnown == iOther ? iOther : 2; }

short ZorDomain::GetOrientation(const ZorCell* iCell) const {
  constexpr std::size_t many = 24;
  int sense = 0;
  // A short list is quicker to scan than to index. Both ways must give the same answer.
  if (_Cells.size() < many) {
    for (const Entry& entry : _Cells)
      if (entry.Cell == iCell) sense = JoinSenses(sense, entry.Orientation);
    return static_cast<short>(sense);
  }
  // Raised by 2, which keeps them apart from an absent one.
  const ZorCellIndex& senses = _Senses.Get([&] {
    auto made = std::make_unique<ZorCellIndex>(_Cells.size());
    for (const Entry& entry : _Cells) {
      // Senses -1, 1 and 2 are stored as 1, 3 and 4. A stored 3 that meets -1 is read as 1, joined
      // to 2 and written as 4.
      std::int32_t& known = (*made)[entry.Cell.Get()];
      known = JoinSenses(known == ZorCellIndex::Absent ? 0 : known - 2, entry.Orientation) + 2;
    }
    return made;
  });
  const int found = senses.Find(iCell);
  return static_cast<short>(found == ZorCellIndex::Absent ? 0 : found - 2);
}

short ZorDomain::GetLocation() const {
  if (!_Owner) return 0;
  return _Owner->OwnDomains().front() == this ? 1 : -1;
}
ZorCell* ZorDomain::GetOwner(const ZorBody* iBody) const {
  // With a body given, the owner counts only if that body contains it.
  return !iBody || (_Owner && iBody->Contains(_Owner)) ? _Owner : nullptr;
}

void ZorDomain::AddCell(ZorCell* iCell, short iOrientation, int iFirst) {
  _Cells.insert(iFirst ? _Cells.begin() : _Cells.end(), {iCell, iOrientation});
  Attach(iCell);
  Touch();
}
void ZorDomain::RemoveCell(ZorCell* iCell) {
  // Takes out the first entry alone; a cell that stands there twice keeps the other.
  const auto found = std::ranges::find(_Cells, iCell, [](const Entry& entry) { return entry.Cell.Get(); });
  if (found == _Cells.end()) return;
  Detach(iCell);
  _Cells.erase(found);
  Touch();
}
void ZorDomain::ReplaceCell(int iPos, std::span<const ZorCellUse> iNew) {
  if (iPos < 1 || iPos > GetNumberOfCells()) return;
  const auto place = _Cells.begin() + (iPos - 1);
  const ZorUse<ZorCell> old = place->Cell;
  std::vector<Entry> entries;
  bool stays = false;  // then it keeps its back link, and its rank among the holders
  for (const ZorCellUse& use : iNew) {
    entries.push_back({use.Cell, use.Orientation});
    // The first time the old cell turns up among the new ones it is not attached again; each
    // further time it is. Replacing A by A, B, A attaches B and the second A, and A is not
    // detached.
    if (use.Cell != old || std::exchange(stays, true)) Attach(use.Cell);
  }
  if (!stays) Detach(old);
  // Erasing gives the position of the gap, so the new entries stand where the old one stood. With
  // none given, the cell is just removed.
  _Cells.insert(_Cells.erase(place), entries.begin(), entries.end());
  Touch();
}

// Order and senses turn together, so a wire that ran in order still does: A, B, C forwards become
// C, B, A backwards.
void ZorDomain::Invert() {
  std::ranges::reverse(_Cells);
  for (Entry& entry : _Cells) entry.Orientation = static_cast<short>(-entry.Orientation);
  Touch();
}

void ZorDomain::Complete() {
  if (_Dimension != 1 || RunsInOrder()) return;
  std::unordered_map<const ZorVertex*, std::size_t> leaving;  // the edge that leaves a vertex
  std::unordered_set<const ZorVertex*> reached;
  // Two edges that leave or reach the same vertex mean a branch or senses that disagree, and the
  // order is left alone.
  for (std::size_t i = 0; i < _Cells.size(); i++)
    if (!leaving.emplace(ZorFirstVertexOf(_Cells[i]), i).second || !reached.insert(ZorLastVertexOf(_Cells[i])).second) return;
  // An open chain begins where no edge arrives, a closed one keeps its first edge.
  const auto start = std::ranges::find_if(_Cells, [&](const Entry& entry) { return !reached.contains(ZorFirstVertexOf(entry)); });
  const std::size_t first = start == _Cells.end() ? 0 : static_cast<std::size_t>(start - _Cells.begin());
  std::vector<Entry> sorted;
  // Follows each last vertex to the edge that leaves it. No vertex is reached twice, so the walk
  // ends at a loose end or back at its first edge.
  for (std::size_t next = first;;) {
    sorted.push_back(_Cells[next]);
    const auto found = leaving.find(ZorLastVertexOf(_Cells[next]));
    if (found == leaving.end() || found->second == first) break;
    next = found->second;
  }
  if (sorted.size() != _Cells.size()) return;  // more than one chain
  // The same entries in another order, so the back links need no change.
  _Cells = std::move(sorted);
  Touch();
}

void ZorDomain::Touch() {
  ForgetBoundingBox();
  _Shape.Forget();
  _Senses.Forget();
  if (_Owner) _Owner->Touch();
  for (ZorBody* body : GetBodies()) body->Touch();
}
ZorMathBox ZorDomain::ComputeBoundingBox() const {
  ZorMathBox box;
  for (const Entry& entry : _Cells) box.AddInside(entry.Cell->GetBoundingBox());
  return box;
}

void ZorWire::GetExtremities(ZorVertex*& oStart, ZorVertex*& oEnd, ZorMathVector* oStartTangent,
                             ZorMathVector* oEndTangent) const {
  oStart = oEnd = nullptr;
  const std::span<const Entry> entries = GetEntries();
  // Both vertices stay null then, and the tangents are not written.
  if (entries.empty() || IsClosed()) return;
  const Entry *first = &entries.front(), *last = &entries.back();
  if (!RunsInOrder()) {
    // Edges in any order, maybe branching: the first loose end that an edge leaves, the last one that an edge comes to.
    const auto ends = CountEnds(entries);
    // Walking backwards and overwriting leaves the earliest match, and the forward walk below
    // leaves the latest. An odd number of ends marks a vertex where the wire is loose.
    for (const Entry& entry : std::views::reverse(entries))
      if (ends.at(ZorFirstVertexOf(entry)) % 2 == 1) first = &entry;
    for (const Entry& entry : entries)
      if (ends.at(ZorLastVertexOf(entry)) % 2 == 1) last = &entry;
  }
  const ZorDirectedEdge start = ZorDirectedEdgeOf(*first), end = ZorDirectedEdgeOf(*last);
  oStart = start.GetFirstVertex();
  oEnd = end.GetLastVertex();
  if (oStartTangent) *oStartTangent = start.GetTangent(start.GetFirstParam());
  if (oEndTangent) *oEndTangent = end.GetTangent(end.GetLastParam());
}
int ZorWire::GetPosition(const ZorVertex* iVertex) const {
  const std::span<const Entry> entries = GetEntries();
  for (std::size_t i = 0; i < entries.size(); i++)
    if (ZorFirstVertexOf(entries[i]) == iVertex) return static_cast<int>(i);
  // The last vertex has every edge before it: in an open wire of three edges it gives 3. In a
  // closed one it is also the first vertex, and the loop has already given 0.
  return !entries.empty() && ZorLastVertexOf(entries.back()) == iVertex ? GetNumberOfCells() : -1;
}
