#include "topology/ZorBodyTable.h"

#include <array>

// One walk through the domains numbers the cells and notes who stands where, in the order of faces. Sorting by counting then
// turns these notes into the rows of edges and vertices.
class ZorBodyTable::Builder {
 public:
  explicit Builder(ZorBodyTable& ioTable) : _Table(ioTable) { _Table._FaceEdgeStarts.push_back(0); }

  void AddDomain(const ZorDomain* iDomain) {
    if (!_Domains.Add(iDomain)) return;
    const std::span<const ZorDomain::Entry> entries = iDomain->GetEntries();
    switch (iDomain->GetDimension()) {
      case 0:
        for (const ZorDomain::Entry& entry : entries) Number(static_cast<ZorVertex*>(entry.Cell.Get()));
        break;
      case 1:
        for (const ZorDomain::Entry& entry : entries) Number(static_cast<ZorEdge*>(entry.Cell.Get()));
        break;
      case 2:
        Reserve(entries.size());
        for (const ZorDomain::Entry& entry : entries)
          AddToShell(Number(static_cast<ZorFace*>(entry.Cell.Get())), iDomain, entry.Orientation);
        break;
      default:
        for (const ZorDomain::Entry& entry : entries) AddVolume(static_cast<ZorVolume*>(entry.Cell.Get()));
    }
  }

  void Finish() {
    FillRows(_EdgeUses, _Table._Edges.size(), _Table._FaceUses, _Table._FaceStarts);
    FillRows(_VertexUses, _Table._Vertices.size(), _Table._VertexEdges, _Table._VertexStarts);
    FillRows(_Shells, _Table._Faces.size(), _Table._FaceShells, _Table._FaceShellStarts);
    FillRows(_Senses, _Table._Faces.size(), _Table._FaceSenses, _Table._FaceShellStarts);
  }

 private:
  template <class T>
  struct Use {
    std::int32_t Row;
    T Entry;
  };

  // The cell's index. Everything under a new one is numbered with it.
  std::int32_t Number(ZorVertex* iVertex) { return Insert(iVertex, _Table._Vertices).first; }
  std::int32_t Number(ZorEdge* iEdge) {
    const auto [index, isNew] = Insert(iEdge, _Table._Edges);
    if (!isNew) return index;
    _LastFaces.push_back(-1);
    ZorVertex* const start = iEdge->GetStartVertex();
    ZorVertex* const end = iEdge->GetEndVertex();
    if (start) _VertexUses.push_back({Number(start), index});
    if (end && end != start) _VertexUses.push_back({Number(end), index});
    return index;
  }
  std::int32_t Number(ZorFace* iFace) {
    const auto [face, isNew] = Insert(iFace, _Table._Faces);
    if (!isNew) return face;
    _LastShells.push_back(-1);
    std::int16_t loopNumber = 0;
    for (const ZorUse<ZorDomain>& loop : iFace->OwnDomains()) {
      for (const ZorDomain::Entry& entry : loop->GetEntries()) {
        const std::int32_t edge = Number(static_cast<ZorEdge*>(entry.Cell.Get()));
        _EdgeUses.push_back({edge, {face, entry.Orientation, loopNumber}});
        if (std::exchange(_LastFaces[static_cast<std::size_t>(edge)], face) != face) _Table._FaceEdges.push_back(edge);
      }
      loopNumber++;
    }
    _Table._FaceEdgeStarts.push_back(static_cast<std::int32_t>(_Table._FaceEdges.size()));
    for (const ZorUse<ZorVertex>& vertex : iFace->GetInnerVertices()) Number(vertex.Get());
    return face;
  }
  void AddVolume(ZorVolume* iVolume) {
    if (!Insert(iVolume, _Table._Volumes).second) return;
    for (const ZorUse<ZorDomain>& shell : iVolume->OwnDomains()) AddDomain(shell);
  }
  void AddToShell(std::int32_t iFace, const ZorDomain* iShell, short iSense) {
    std::int32_t& last = _LastShells[static_cast<std::size_t>(iFace)];
    if (last >= 0 && _Shells[static_cast<std::size_t>(last)].Entry == iShell) {
      std::int16_t& sense = _Senses[static_cast<std::size_t>(last)].Entry;
      if (sense != iSense) sense = 2;
      return;
    }
    last = static_cast<std::int32_t>(_Shells.size());
    _Shells.push_back({iFace, static_cast<ZorShell*>(const_cast<ZorDomain*>(iShell))});
    _Senses.push_back({iFace, iSense});
  }

  // Room for a shell. Its faces have about three edges and two vertices each.
  void Reserve(std::size_t iFaces) {
    const auto grow = [&](auto& list, std::size_t share) {
      const std::size_t wanted = list.size() + share * iFaces;
      if (wanted > list.capacity()) list.reserve(std::max(wanted, 2 * list.capacity()));
    };
    grow(_Table._Vertices, 2);
    grow(_Table._Edges, 3);
    grow(_Table._Faces, 1);
    grow(_Table._FaceEdges, 6);
    grow(_Table._FaceEdgeStarts, 1);
    grow(_EdgeUses, 6);
    grow(_VertexUses, 6);
    grow(_Shells, 1);
    grow(_Senses, 1);
    grow(_LastFaces, 3);
    grow(_LastShells, 1);
  }

  template <class T>
  std::pair<std::int32_t, bool> Insert(T* iCell, std::vector<T*>& ioCells) {
    const std::int32_t known = ReadPlace(iCell, ioCells);
    if (known >= 0) return {known, false};
    const auto place = static_cast<std::int32_t>(ioCells.size());
    iCell->_Place.store(place, std::memory_order_relaxed);
    ioCells.push_back(iCell);
    return {place, true};
  }

  // Entries of a row keep their order.
  template <class T>
  static void FillRows(const std::vector<Use<T>>& iUses, std::size_t iRows, std::vector<T>& oEntries,
                       std::vector<std::int32_t>& oStarts) {
    // Counted one place further on, so that filling the rows leaves their starts behind.
    oStarts.assign(iRows + 2, 0);
    for (const Use<T>& use : iUses) oStarts[static_cast<std::size_t>(use.Row) + 2]++;
    for (std::size_t row = 2; row < oStarts.size(); row++) oStarts[row] += oStarts[row - 1];
    oEntries.resize(iUses.size());
    for (const Use<T>& use : iUses)
      oEntries[static_cast<std::size_t>(oStarts[static_cast<std::size_t>(use.Row) + 1]++)] = use.Entry;
    oStarts.pop_back();
  }

  ZorBodyTable& _Table;
  ZorCellIndex _Domains;
  std::vector<Use<FaceUse>> _EdgeUses;
  std::vector<Use<std::int32_t>> _VertexUses;
  std::vector<Use<ZorShell*>> _Shells;
  std::vector<Use<std::int16_t>> _Senses;
  std::vector<std::int32_t> _LastFaces;   // by edge: the last face that was found to have it
  std::vector<std::int32_t> _LastShells;  // by face: its last place among the shells
};

ZorBodyTable::ZorBodyTable(const ZorBody& iBody) {
  static std::mutex oneAtATime;
  const std::lock_guard lock(oneAtATime);
  Builder builder(*this);
  for (int i = 1; i <= iBody.GetNumberOfDomains(); i++) builder.AddDomain(iBody.GetDomain(i));
  builder.Finish();
}

int ZorBodyTable::IndexOf(const ZorCell* iCell) const {
  if (!iCell) return -1;
  const auto read = [&] {
    switch (iCell->GetDimension()) {
      case 0:
        return ReadPlace(iCell, _Vertices);
      case 1:
        return ReadPlace(iCell, _Edges);
      case 2:
        return ReadPlace(iCell, _Faces);
      default:
        return ReadPlace(iCell, _Volumes);
    }
  };
  if (const std::int32_t place = read(); place >= 0) return place;
  const ZorCellIndex& index = _Index.Get([&] {
    auto made = std::make_unique<ZorCellIndex>(_Vertices.size() + _Edges.size() + _Faces.size() + _Volumes.size());
    const auto add = [&](const auto& cells) {
      for (std::size_t place = 0; place < cells.size(); place++) (*made)[cells[place]] = static_cast<std::int32_t>(place);
    };
    add(_Vertices);
    add(_Edges);
    add(_Faces);
    add(_Volumes);
    return made;
  });
  return index.Find(iCell);
}
