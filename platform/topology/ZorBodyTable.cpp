#include "topology/ZorBodyTable.h"

#include <algorithm>
#include <unordered_map>

namespace {

// Collects each cell once, in the order in which the domains meet it.
struct Collector {
  std::vector<ZorVertex*>& Vertices;
  std::vector<ZorEdge*>& Edges;
  std::vector<ZorFace*>& Faces;
  std::vector<ZorVolume*>& Volumes;
  std::unordered_map<const ZorCell*, std::int32_t> Index = {};

  template <class T>
  bool Add(T* iCell, std::vector<T*>& ioCells) {
    if (!iCell || !Index.emplace(iCell, static_cast<std::int32_t>(ioCells.size())).second) return false;
    ioCells.push_back(iCell);
    return true;
  }
  void AddCell(ZorCell* iCell) {
    switch (iCell->GetDimension()) {
      case 0:
        Add(static_cast<ZorVertex*>(iCell), Vertices);
        return;
      case 1: {
        auto* const edge = static_cast<ZorEdge*>(iCell);
        if (!Add(edge, Edges)) return;
        Add(edge->GetStartVertex(), Vertices);
        Add(edge->GetEndVertex(), Vertices);
        return;
      }
      case 2: {
        auto* const face = static_cast<ZorFace*>(iCell);
        if (!Add(face, Faces)) return;
        AddOwnDomains(face);
        for (const ZorUse<ZorVertex>& vertex : face->GetInnerVertices()) Add(vertex.Get(), Vertices);
        return;
      }
      default:
        if (Add(static_cast<ZorVolume*>(iCell), Volumes)) AddOwnDomains(iCell);
    }
  }
  void AddOwnDomains(const ZorCell* iCell) {
    for (const ZorDomain* domain : iCell->GetOwnDomains()) AddDomain(domain);
  }
  void AddDomain(const ZorDomain* iDomain) {
    for (const ZorDomain::Entry& entry : iDomain->GetEntries()) AddCell(entry.Cell);
  }
};

// Puts (row, entry) pairs into plain rows; entries of a row keep their order.
template <class T>
void FillRows(const std::vector<std::pair<std::int32_t, T>>& iPairs, std::size_t iRows, std::vector<T>& oEntries,
              std::vector<std::int32_t>& oStarts) {
  oStarts.assign(iRows + 1, 0);
  for (const auto& [row, entry] : iPairs) oStarts[static_cast<std::size_t>(row) + 1]++;
  for (std::size_t row = 0; row < iRows; row++) oStarts[row + 1] += oStarts[row];
  std::vector<std::int32_t> next = oStarts;
  oEntries.resize(iPairs.size());
  for (const auto& [row, entry] : iPairs) oEntries[static_cast<std::size_t>(next[static_cast<std::size_t>(row)]++)] = entry;
}

}  // namespace

ZorBodyTable::ZorBodyTable(const ZorBody& iBody) {
  Collector collector{_Vertices, _Edges, _Faces, _Volumes};
  for (int i = 1; i <= iBody.GetNumberOfDomains(); i++) collector.AddDomain(iBody.GetDomain(i));
  const auto& index = collector.Index;
  _Index.assign(index.begin(), index.end());
  std::ranges::sort(_Index);

  std::vector<std::pair<std::int32_t, FaceUse>> faceUses;
  std::vector<std::pair<std::int32_t, std::int32_t>> faceEdges, vertexEdges;
  std::vector<std::pair<std::int32_t, ZorShell*>> faceShells;
  std::vector<std::int32_t> lastFace(_Edges.size(), -1);
  for (std::int32_t face = 0; face < static_cast<std::int32_t>(_Faces.size()); face++) {
    const ZorFace* const cell = _Faces[static_cast<std::size_t>(face)];
    std::int16_t loopNumber = 0;
    for (const ZorDomain* loop : cell->GetOwnDomains()) {
      for (const ZorDomain::Entry& entry : loop->GetEntries()) {
        const std::int32_t edge = index.at(entry.Cell);
        faceUses.push_back({edge, {face, entry.Orientation, loopNumber}});
        if (std::exchange(lastFace[static_cast<std::size_t>(edge)], face) != face) faceEdges.emplace_back(face, edge);
      }
      loopNumber++;
    }
    for (ZorDomain* holder : cell->GetHolders()) {
      const ZorCell* const owner = holder->GetOwner();
      const std::span<ZorBody* const> bodies = holder->GetBodies();
      const bool isHere = owner ? index.contains(owner) : std::ranges::find(bodies, &iBody) != bodies.end();
      if (isHere) faceShells.emplace_back(face, static_cast<ZorShell*>(holder));
    }
  }
  for (std::int32_t edge = 0; edge < static_cast<std::int32_t>(_Edges.size()); edge++) {
    const ZorVertex* const start = _Edges[static_cast<std::size_t>(edge)]->GetStartVertex();
    const ZorVertex* const end = _Edges[static_cast<std::size_t>(edge)]->GetEndVertex();
    if (start) vertexEdges.emplace_back(index.at(start), edge);
    if (end && end != start) vertexEdges.emplace_back(index.at(end), edge);
  }
  FillRows(faceUses, _Edges.size(), _FaceUses, _FaceStarts);
  FillRows(vertexEdges, _Vertices.size(), _VertexEdges, _VertexStarts);
  FillRows(faceEdges, _Faces.size(), _FaceEdges, _FaceEdgeStarts);
  FillRows(faceShells, _Faces.size(), _FaceShells, _FaceShellStarts);
}

int ZorBodyTable::IndexOf(const ZorCell* iCell) const {
  const auto found = std::ranges::lower_bound(_Index, iCell, {}, &std::pair<const ZorCell*, std::int32_t>::first);
  return found != _Index.end() && found->first == iCell ? found->second : -1;
}
