/*
 * Turns the domain graph of a body into flat arrays of cells and rows of neighbours, then answers
 * lookups from them. The constructor hands the body's domains to the Builder one by one and calls
 * its Finish, which adds the vertices that edges and faces bring along and sorts the collected
 * notes into rows. Indices rest on the place noted in the cells, which tables of different bodies
 * overwrite for one another: a lock keeps two builds apart, and IndexOf falls back on a hash index
 * where a place was lost. That index and the boxes of GetOutside are made on demand.
 */
#include "topology/ZorBodyTable.h"

#include <algorithm>
#include <mutex>

// Numbers cells as they come, each once. Every cell notes its own place. One table is built at a time, so a place that doesn't
// lead back to the cell means that this table has not met it yet.
template <class T>
class ZorBodyTable::Numbering {
 public:
  explicit Numbering(std::vector<T*>& ioCells) : _Cells(ioCells) {}
  std::int32_t GetSize() const { return _Size; }
  // Number writes without checking the size, so room must be there first. Growth at least doubles
  // the array: with 8 places, 7 of them taken, and 3 more expected, it goes to 16 and not to 10.
  // Repeated cells count here too, so places may stay empty until Finish.
  void Expect(std::size_t iMore) {
    const std::size_t wanted = static_cast<std::size_t>(_Size) + iMore;
    if (wanted > _Cells.size()) _Cells.resize(std::max(wanted, 2 * _Cells.size()));
  }
  // Only after it was expected.
  std::int32_t Number(T* iCell) {
    // A foreign place may be too high or lead to a different cell, hence both tests. A cell that
    // no table has met notes 0, which fails while this table is empty and later finds another cell
    // there.
    const std::int32_t noted = iCell->_Place.load(std::memory_order_relaxed);
    if (noted < _Size && _Cells[static_cast<std::size_t>(noted)] == iCell) return noted;
    iCell->_Place.store(_Size, std::memory_order_relaxed);
    _Cells[static_cast<std::size_t>(_Size)] = iCell;
    return _Size++;
  }
  void Finish() { _Cells.resize(static_cast<std::size_t>(_Size)); }

 private:
  std::vector<T*>& _Cells;
  std::int32_t _Size = 0;
};

// One walk through the domains numbers the cells and notes who stands where, in the order of faces. Sorting by counting then
// turns these notes into the rows of edges and vertices.
class ZorBodyTable::Builder {
 public:
  // The numberings write straight into the table's vectors, which may end in null places until
  // they are finished.
  explicit Builder(ZorBodyTable& ioTable)
      : _Table(ioTable),
        _Vertices(ioTable._Vertices),
        _Edges(ioTable._Edges),
        _Faces(ioTable._Faces),
        _Volumes(ioTable._Volumes) {
    _Table._FaceEdgeStarts.push_back(0);
  }

  void AddDomain(const ZorDomain* iDomain) {
    // A shell may be met both as a domain of the body and under a volume; it is walked once. Null
    // is turned away here as well.
    if (!_Domains.Add(iDomain)) return;
    const std::span<const ZorDomain::Entry> entries = iDomain->GetEntries();
    switch (iDomain->GetDimension()) {
      case 0:
        _Vertices.Expect(entries.size());
        for (const ZorDomain::Entry& entry : entries) _Vertices.Number(static_cast<ZorVertex*>(entry.Cell.Get()));
        break;
      case 1:
        _Edges.Expect(entries.size());
        for (const ZorDomain::Entry& entry : entries) _Edges.Number(static_cast<ZorEdge*>(entry.Cell.Get()));
        break;
      case 2:
        Expect(entries.size());
        for (const ZorDomain::Entry& entry : entries)
          AddToShell(AddFace(static_cast<ZorFace*>(entry.Cell.Get())), iDomain, entry.Orientation);
        break;
      default:
        _Volumes.Expect(entries.size());
        for (const ZorDomain::Entry& entry : entries) {
          auto* const volume = static_cast<ZorVolume*>(entry.Cell.Get());
          _Volumes.Number(volume);
          // A volume met again keeps its number, and its shells are skipped as known domains.
          for (const ZorUse<ZorDomain>& shell : volume->OwnDomains()) AddDomain(shell);
        }
    }
  }

  void Finish() {
    // The order matters: AddEnds takes the size of the edge array, so that is cut first. Vertices
    // can be cut once ends and inner vertices are in, and the rows need the final sizes of all
    // arrays they are counted by.
    _Edges.Finish();
    AddEnds();
    AddInnerVertices();
    _Vertices.Finish();
    _Faces.Finish();
    _Volumes.Finish();
    FillEdgeRows();
    _Table._VertexEdges.resize(_VertexUses.size());
    FillRows(_VertexUses, _Table._Vertices.size(), _Table._VertexStarts,
             [&](std::size_t place, std::int32_t edge) { _Table._VertexEdges[place] = edge; });
    _Table._FaceShells.resize(_ShellUses.size());
    _Table._FaceSenses.resize(_ShellUses.size());
    FillRows(_ShellUses, _Table._Faces.size(), _Table._FaceShellStarts, [&](std::size_t place, const ShellUse& use) {
      _Table._FaceShells[place] = use.Shell;
      _Table._FaceSenses[place] = use.Sense;
    });
  }

 private:
  template <class T>
  struct Use {
    std::int32_t Row;
    T Entry;
  };
  // Has no face: that follows from its position, since _FaceEdgeStarts tells where the uses of a
  // face begin and end.
  struct LoopUse {
    std::int32_t Edge;
    std::int16_t Side, Loop;
  };
  struct ShellUse {
    ZorShell* Shell;
    std::int16_t Sense;
  };

  // Room for a shell: its faces have about three edges each.
  void Expect(std::size_t iFaces) {
    _Faces.Expect(iFaces);
    _Edges.Expect(3 * iFaces);
    // Reserved for the first shell with faces; later ones let the vectors grow. A cube's 6 faces
    // reserve 36 loop uses and fill 24.
    if (_LoopUses.empty()) {
      _LoopUses.reserve(6 * iFaces);
      _ShellUses.reserve(iFaces);
      _LastShells.reserve(iFaces);
      _Table._FaceEdgeStarts.reserve(iFaces + 1);
    }
  }
  std::int32_t AddFace(ZorFace* iFace) {
    const std::int32_t face = _Faces.Number(iFace);
    // _LastShells has one entry for each face already added, so a new face has exactly its size as
    // number. A lower number means that its loops are noted already.
    if (face != static_cast<std::int32_t>(_LastShells.size())) return face;
    _LastShells.push_back(-1);
    std::int16_t loopNumber = 0;
    for (const ZorUse<ZorDomain>& loop : iFace->OwnDomains()) {
      const std::span<const ZorDomain::Entry> entries = loop->GetEntries();
      _Edges.Expect(entries.size());
      for (const ZorDomain::Entry& entry : entries)
        _LoopUses.push_back({_Edges.Number(static_cast<ZorEdge*>(entry.Cell.Get())), entry.Orientation, loopNumber});
      loopNumber++;
    }
    // Still counts an edge that stands twice in the face twice; FillEdgeRows moves the starts when
    // it drops the repeats.
    _Table._FaceEdgeStarts.push_back(static_cast<std::int32_t>(_LoopUses.size()));
    _HasInnerVertices |= !iFace->GetInnerVertices().empty();
    return face;
  }
  void AddToShell(std::int32_t iFace, const ZorDomain* iShell, short iSense) {
    std::int32_t& last = _LastShells[static_cast<std::size_t>(iFace)];
    // The entries of a shell come in one go, so a face that stands in it twice finds this shell in
    // its last note. Senses 1 and -1 then merge to 2, and 2 stays 2 whatever follows.
    if (last >= 0 && _ShellUses[static_cast<std::size_t>(last)].Entry.Shell == iShell) {
      std::int16_t& sense = _ShellUses[static_cast<std::size_t>(last)].Entry.Sense;
      if (sense != iSense) sense = 2;
      return;
    }
    last = static_cast<std::int32_t>(_ShellUses.size());
    _ShellUses.push_back({iFace, {static_cast<ZorShell*>(const_cast<ZorDomain*>(iShell)), iSense}});
  }

  // From loops to edges. An edge that stands twice in one face is rare: then the face's own row has it once.
  void FillEdgeRows() {
    std::vector<FaceUse>& uses = _Table._FaceUses;
    std::vector<std::int32_t>&starts = _Table._FaceStarts, &own = _Table._FaceEdges, &ownStarts = _Table._FaceEdgeStarts;
    CountRows(_LoopUses, &LoopUse::Edge, _Table._Edges.size(), starts);
    uses.resize(_LoopUses.size());
    own.resize(_LoopUses.size());
    std::size_t place = 0, kept = 0;
    for (std::int32_t face = 0; face < _Faces.GetSize(); face++) {
      const std::size_t first = kept;
      // The end is still the old one, because only starts up to the face before have been
      // rewritten. `place` runs on through the old rows while `kept` counts the packed ones.
      for (const auto end = static_cast<std::size_t>(ownStarts[static_cast<std::size_t>(face) + 1]); place < end; place++) {
        const LoopUse& use = _LoopUses[place];
        const auto row = static_cast<std::size_t>(use.Edge) + 1;
        // Faces come in ascending order, so an earlier use of this edge by the same face stands
        // directly before this one.
        const auto next = static_cast<std::size_t>(starts[row]++);
        uses[next] = {face, use.Side, use.Loop};
        // The entry before may be another edge's: then this one is not in the row yet.
        const bool maybeTwice = next > 0 && uses[next - 1].Face == face;
        // A loop of edges 0, 1, 2, 1 gives edge 1 two uses with this face, but the face's own row
        // becomes 0, 1, 2. The search covers this face's part of the row alone and is skipped for
        // most edges.
        if (maybeTwice &&
            std::find(own.begin() + static_cast<std::ptrdiff_t>(first), own.begin() + static_cast<std::ptrdiff_t>(kept),
                      use.Edge) != own.begin() + static_cast<std::ptrdiff_t>(kept))
          continue;
        own[kept++] = use.Edge;
      }
      ownStarts[static_cast<std::size_t>(face)] = static_cast<std::int32_t>(first);
    }
    ownStarts.back() = static_cast<std::int32_t>(kept);
    own.resize(kept);
    starts.pop_back();
  }

  void AddEnds() {
    const std::vector<ZorEdge*>& edges = _Table._Edges;
    _Vertices.Expect(2 * edges.size());
    _VertexUses.reserve(2 * edges.size());
    for (std::size_t edge = 0; edge < edges.size(); edge++) {
      ZorVertex *const start = edges[edge]->GetStartVertex(), *const end = edges[edge]->GetEndVertex();
      if (start) _VertexUses.push_back({_Vertices.Number(start), static_cast<std::int32_t>(edge)});
      // A closed edge with one vertex is noted once, so that EdgesOf does not repeat it.
      if (end && end != start) _VertexUses.push_back({_Vertices.Number(end), static_cast<std::int32_t>(edge)});
    }
  }
  void AddInnerVertices() {
    if (!_HasInnerVertices) return;
    // The face array is not cut yet, so the count comes from the numbering and not from the
    // vector.
    for (std::int32_t face = 0; face < _Faces.GetSize(); face++) {
      const auto vertices = _Table._Faces[static_cast<std::size_t>(face)]->GetInnerVertices();
      _Vertices.Expect(vertices.size());
      for (const ZorUse<ZorVertex>& vertex : vertices) _Vertices.Number(vertex);
    }
  }

  // Counted one place further on, so that filling the rows in order leaves their starts behind.
  template <class T>
  static void CountRows(const std::vector<T>& iUses, std::int32_t T::*iRow, std::size_t iRows,
                        std::vector<std::int32_t>& oStarts) {
    // Two uses of row 0 and one of row 1 give 0, 0, 2, 3. Filling raises entry row + 1 from the
    // row's start to its end, which leaves 0, 2, 3, 3; without the spare last entry these are the
    // starts and the final end.
    oStarts.assign(iRows + 2, 0);
    for (const T& use : iUses) oStarts[static_cast<std::size_t>(use.*iRow) + 2]++;
    for (std::size_t row = 2; row < oStarts.size(); row++) oStarts[row] += oStarts[row - 1];
  }
  template <class T, class Put>
  static void FillRows(const std::vector<Use<T>>& iUses, std::size_t iRows, std::vector<std::int32_t>& oStarts, const Put& iPut) {
    CountRows(iUses, &Use<T>::Row, iRows, oStarts);
    // Uses of the same row keep their order, so the edges of a vertex come by ascending index and
    // the shells of a face as they were met.
    for (const Use<T>& use : iUses) iPut(static_cast<std::size_t>(oStarts[static_cast<std::size_t>(use.Row) + 1]++), use.Entry);
    oStarts.pop_back();
  }

  ZorBodyTable& _Table;
  Numbering<ZorVertex> _Vertices;
  Numbering<ZorEdge> _Edges;
  Numbering<ZorFace> _Faces;
  Numbering<ZorVolume> _Volumes;
  ZorCellIndex _Domains;
  std::vector<LoopUse> _LoopUses;  // in the order of faces
  std::vector<Use<std::int32_t>> _VertexUses;
  std::vector<Use<ShellUse>> _ShellUses;
  std::vector<std::int32_t> _LastShells;  // by face: its last place among the shells
  bool _HasInnerVertices = false;
};

ZorBodyTable::ZorBodyTable(const ZorBody& iBody) {
  // Shared by all tables, because the places lie in the cells, and cells may belong to several
  // bodies. Two builds at once could overwrite each other's places and number a cell twice.
  static std::mutex oneAtATime;
  const std::lock_guard lock(oneAtATime);
  Builder builder(*this);
  for (int i = 1; i <= iBody.GetNumberOfDomains(); i++) builder.AddDomain(iBody.GetDomain(i));
  builder.Finish();
}

int ZorBodyTable::IndexOf(const ZorCell* iCell) const {
  if (!iCell) return -1;
  // May be read while another table is being built: whatever value comes, it counts only if this
  // table's own array confirms it.
  const std::int32_t noted = iCell->_Place.load(std::memory_order_relaxed);
  const auto stands = [&](const auto& cells) {
    return static_cast<std::size_t>(noted) < cells.size() && cells[static_cast<std::size_t>(noted)] == iCell;
  };
  if (stands(_Edges) || stands(_Faces) || stands(_Vertices) || stands(_Volumes)) return noted;
  // It has another table's place, or is a stranger.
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

const ZorBodyTable::Outside& ZorBodyTable::GetOutside() const {
  return _Outside.Get([&] {
    auto made = std::make_unique<Outside>();
    std::vector<ZorMathBox> boxes;
    const auto add = [&](ZorCell* cell) {
      // Cells and boxes grow in step, so that a box's position in the tree's input is also its
      // cell's position.
      made->Cells.push_back(cell);
      boxes.push_back(cell->GetBoundingBox());
    };
    for (ZorFace* face : _Faces) add(face);
    for (std::size_t edge = 0; edge < _Edges.size(); edge++)
      if (FacesOf(static_cast<int>(edge)).empty()) add(_Edges[edge]);
    // This takes in vertices bound inside a face, if no edge ends there.
    for (std::size_t vertex = 0; vertex < _Vertices.size(); vertex++)
      if (EdgesOf(static_cast<int>(vertex)).empty()) add(_Vertices[vertex]);
    made->Boxes = ZorBoxTree(boxes);
    return made;
  });
}
