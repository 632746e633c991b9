#include "topology/ZorDomain.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "topology/ZorBody.h"

ZorImplementClass(ZorDomain, 1, ZorGeometry, "QelGeom");
ZorImplementClass(ZorWire, 1, ZorDomain, "QelGeom");
ZorImplementClass(ZorShell, 1, ZorDomain, "QelGeom");
ZorImplementClass(ZorLump, 1, ZorDomain, "QelGeom");

ZorDomain::ZorDomain(ZorGeoFactory* iFactory, int iDimension) : ZorGeometry(iFactory), _Dimension(iDimension) {}
ZorDomain::~ZorDomain() {
  for (const Entry& entry : _Cells) entry.Cell->_Holders.Remove(this);
}

int ZorDomain::GetTypeCode() const {
  constexpr int codes[] = {ZorType::VertexDomain, ZorType::Wire, ZorType::Shell, ZorType::Lump};
  return codes[_Dimension];
}

// The ends of an edge in the sense in which the domain runs through it.
static ZorVertex* FirstVertexOf(const ZorDomain::Entry& iEntry) {
  const auto* const edge = static_cast<const ZorEdge*>(iEntry.Cell.Get());
  return iEntry.Orientation == 1 ? edge->GetStartVertex() : edge->GetEndVertex();
}
static ZorVertex* LastVertexOf(const ZorDomain::Entry& iEntry) {
  const auto* const edge = static_cast<const ZorEdge*>(iEntry.Cell.Get());
  return iEntry.Orientation == 1 ? edge->GetEndVertex() : edge->GetStartVertex();
}

int ZorDomain::IsClosed() const {
  if (_Cells.empty()) return 0;
  std::unordered_map<const ZorCell*, int> uses;
  if (_Dimension == 1) {
    for (const Entry& entry : _Cells) {
      uses[FirstVertexOf(entry)]++;
      uses[LastVertexOf(entry)]++;
    }
    return std::ranges::all_of(uses, [](const auto& use) { return use.second % 2 == 0; });
  }
  if (_Dimension != 2) return 0;
  for (const Entry& face : _Cells)
    for (const ZorDomain* loop : face.Cell->GetOwnDomains())
      for (const Entry& edge : loop->GetEntries()) uses[edge.Cell]++;
  return std::ranges::all_of(uses, [](const auto& use) { return use.second > 1; });
}

ZorCell* ZorDomain::GetCell(int iPos, short* oOrientation) const {
  if (iPos < 1 || iPos > GetNumberOfCells()) return nullptr;
  const Entry& entry = _Cells[static_cast<std::size_t>(iPos) - 1];
  if (oOrientation) *oOrientation = entry.Orientation;
  return entry.Cell;
}

ZorListPtr<ZorCell> ZorDomain::GetCells(int iDimension) const {
  ZorListPtr<ZorCell> cells;
  std::unordered_set<const ZorCell*> seen;
  for (const Entry& entry : _Cells) {
    if (entry.Cell->GetDimension() == iDimension) {
      if (seen.insert(entry.Cell).second) cells.Append(entry.Cell.Get());
      continue;
    }
    for (ZorCell* cell : entry.Cell->GetBoundary(iDimension))
      if (seen.insert(cell).second) cells.Append(cell);
  }
  return cells;
}

short ZorDomain::GetOrientation(const ZorCell* iCell) const {
  short orientation = 0;
  for (const Entry& entry : _Cells)
    if (entry.Cell == iCell) orientation = orientation == 0 || orientation == entry.Orientation ? entry.Orientation : short{2};
  return orientation;
}
short ZorDomain::GetLocation() const {
  if (!_Owner) return 0;
  return _Owner->GetOwnDomains()[1] == this ? 1 : -1;
}
ZorCell* ZorDomain::GetOwner(const ZorBody* iBody) const {
  return !iBody || (_Owner && iBody->Contains(_Owner)) ? _Owner : nullptr;
}

void ZorDomain::AddCell(ZorCell* iCell, short iOrientation, int iFirst) {
  _Cells.insert(iFirst ? _Cells.begin() : _Cells.end(), {iCell, iOrientation});
  iCell->_Holders.Add(this);
  Touch();
}
void ZorDomain::RemoveCell(ZorCell* iCell) {
  const auto found = std::ranges::find_if(_Cells, [&](const Entry& entry) { return entry.Cell == iCell; });
  if (found == _Cells.end()) return;
  iCell->_Holders.Remove(this);
  _Cells.erase(found);
  Touch();
}
void ZorDomain::ReplaceCell(int iPos, std::span<const ZorCellUse> iNew) {
  const auto place = _Cells.begin() + (iPos - 1);
  const ZorUse<ZorCell> old = place->Cell;
  old->_Holders.Remove(this);
  auto next = _Cells.erase(place);
  for (const ZorCellUse& use : iNew) {
    next = std::next(_Cells.insert(next, {use.Cell, use.Orientation}));
    use.Cell->_Holders.Add(this);
  }
  Touch();
}

void ZorDomain::Invert() {
  std::ranges::reverse(_Cells);
  for (Entry& entry : _Cells) entry.Orientation = static_cast<short>(-entry.Orientation);
  Touch();
}

void ZorDomain::Complete() {
  if (_Dimension != 1 || _Cells.size() < 2) return;
  std::unordered_map<const ZorVertex*, std::size_t> leaving;  // the edge that leaves a vertex
  std::unordered_set<const ZorVertex*> reached;
  for (std::size_t i = 0; i < _Cells.size(); i++)
    if (!leaving.emplace(FirstVertexOf(_Cells[i]), i).second || !reached.insert(LastVertexOf(_Cells[i])).second) return;
  // An open chain begins where no edge arrives, a closed one keeps its first edge.
  const auto start = std::ranges::find_if(_Cells, [&](const Entry& entry) { return !reached.contains(FirstVertexOf(entry)); });
  std::vector<Entry> sorted;
  std::size_t next = start == _Cells.end() ? 0 : static_cast<std::size_t>(start - _Cells.begin());
  while (sorted.size() < _Cells.size()) {
    sorted.push_back(_Cells[next]);
    const auto found = leaving.find(LastVertexOf(_Cells[next]));
    if (found == leaving.end() || (found->second == 0 && start == _Cells.end())) break;
    next = found->second;
  }
  if (sorted.size() != _Cells.size()) return;  // more than one chain
  const bool isInOrder =
      std::ranges::equal(sorted, _Cells, [](const Entry& a, const Entry& b) { return a.Cell.Get() == b.Cell.Get(); });
  if (isInOrder) return;
  _Cells = std::move(sorted);
  Touch();
}

void ZorDomain::Touch() {
  ForgetBoundingBox();
  _Shape.Forget();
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
  if (entries.empty() || IsClosed()) return;
  const auto tangentAt = [](const Entry& entry, bool isFirst) {
    const auto* const edge = static_cast<const ZorEdge*>(entry.Cell.Get());
    const ZorCrvParam param = isFirst == (entry.Orientation == 1) ? edge->GetStartParam() : edge->GetEndParam();
    return edge->GetTangent(param) * static_cast<double>(entry.Orientation);
  };
  oStart = FirstVertexOf(entries.front());
  oEnd = LastVertexOf(entries.back());
  if (oStartTangent) *oStartTangent = tangentAt(entries.front(), true);
  if (oEndTangent) *oEndTangent = tangentAt(entries.back(), false);
}
int ZorWire::GetPosition(const ZorVertex* iVertex) const {
  const std::span<const Entry> entries = GetEntries();
  for (std::size_t i = 0; i < entries.size(); i++)
    if (FirstVertexOf(entries[i]) == iVertex) return static_cast<int>(i);
  return !entries.empty() && LastVertexOf(entries.back()) == iVertex ? GetNumberOfCells() : -1;
}
