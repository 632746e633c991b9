/*
 * Finds the edges of a shell that are used only once and chains them into ways round its openings.
 * BorderWalk first lists the sides of all loops, each with its neighbour along the border of its
 * face, and files them by edge. Run then starts at each free side not yet taken and lets FindNext
 * cross the inner edges to the next free one. The operator makes a wire of each way, while
 * BoundingOfDomain returns the bare edges.
 */
#include "build/ZorTopBoundary.h"

#include <unordered_map>

#include "system/ZorNamedErrors.h"
#include "topology/ZorCellWalk.h"
#include "topology/ZorTopBuilder.h"

namespace {

using Way = std::vector<ZorCellUse>;

// A side of an edge: the edge as the border of one face runs, with the face on the left of the skin's normal.
struct BoundarySide {
  ZorDirectedEdge Edge;
  std::size_t Next = 0;  // along the border of that face
};

class BorderWalk {
 public:
  explicit BorderWalk(const ZorDomain* iShell) {
    for (const ZorDomain::Entry& face : iShell->GetEntries())
      for (const ZorUse<ZorDomain>& loop : face.Cell->OwnDomains()) AddLoop(*loop, face.Orientation < 0 ? -1 : 1);
  }

  std::vector<Way> Run() const {
    std::vector<Way> ways;
    std::vector<bool> isTaken(_Sides.size(), false);
    for (std::size_t first = 0; first < _Sides.size(); first++) {
      if (!IsFree(first) || isTaken[first]) continue;
      Way& way = ways.emplace_back();
      // Stops at a side that is already taken, so a side lands in one way at most.
      for (std::size_t side = first; !isTaken[side]; side = FindNext(side)) {
        isTaken[side] = true;
        way.push_back(_Sides[side].Edge);
      }
    }
    return ways;
  }

 private:
  void AddLoop(const ZorDomain& iLoop, int iSense) {
    const std::size_t first = _Sides.size(), count = iLoop.GetEntries().size();
    for (std::size_t i = 0; i < count; i++) {
      const ZorDirectedEdge edge = ZorDirectedEdgeOf(iLoop.GetEntries()[i]);
      // On a reversed face the border runs backwards through the entries: of four, entry 0 is
      // followed by (0 + 4 - 1) % 4 = 3.
      const std::size_t next = iSense == 1 ? (i + 1) % count : (i + count - 1) % count;
      _SidesOf[edge.Edge].push_back(_Sides.size());
      _Sides.push_back({iSense == 1 ? edge : edge.Reversed(), first + next});
    }
  }

  // Counts uses and not faces, so an edge that one face uses twice, like the seam of a cylinder,
  // is not free.
  bool IsFree(std::size_t iSide) const { return _SidesOf.at(_Sides[iSide].Edge.Edge).size() == 1; }

  // Turns round the vertex from face to face until the next free edge.
  std::size_t FindNext(std::size_t iSide) const {
    std::size_t next = _Sides[iSide].Next;
    // The bound on the turns ends the search even if the sides lead round in a circle.
    for (std::size_t turns = 0; !IsFree(next) && turns < _Sides.size(); turns++) {
      const ZorDirectedEdge edge = _Sides[next].Edge;
      const std::vector<std::size_t>& sides = _SidesOf.at(edge.Edge);
      // Neighbouring faces that look the same way run through their common edge in opposite
      // senses, which is how the side of the other face is told.
      const auto across =
          std::ranges::find_if(sides, [&](std::size_t side) { return _Sides[side].Edge.Orientation == -edge.Orientation; });
      if (across == sides.end()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntBadTopology);  // faces that look different ways
      next = _Sides[*across].Next;
    }
    return next;
  }

  std::vector<BoundarySide> _Sides;
  std::unordered_map<const ZorEdge*, std::vector<std::size_t>> _SidesOf;  // asked by edge, never walked
};

}  // namespace

int ZorTopBoundary::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, 2, 3, 0);
  ZorTopBuilder builder(GetFactory());
  ZorBody* wires = nullptr;
  for (const ZorDomain* shell : _Body->GetDomains(2, 2))
    for (const Way& way : BorderWalk(shell).Run()) {
      // Made with the first way, so the result stays null when there is none.
      if (!wires) wires = GetFactory()->CreateBody();
      wires->AddDomain(builder.CreateWire(way));
    }
  SetResult(wires);
  return 0;
}

ZorTopBoundary* ZorCreateTopBoundary(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorDomain* iDomain,
                                     ZorCell* iCell, int) {
  if (iDomain || iCell) ZorRaiseNotImplemented("border of a part of a body");
  return iFactory && iBody ? new ZorTopBoundary(iFactory, iTopData, iBody) : nullptr;
}

ZorBody* ZorGetBoundingWires(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody) {
  if (!iFactory || !iBody) return nullptr;
  ZorTopBoundary boundary(iFactory, iTopData, iBody);
  boundary.SetFreezeMode(0);
  boundary.Run();
  return boundary.GetResult();
}

void ZorGetBoundingWires(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody*& oWires) {
  oWires = ZorGetBoundingWires(iFactory, iTopData, iBody);
}

ZorListPtr<ZorCell> BoundingOfDomain(const ZorDomain* iShell) {
  ZorListPtr<ZorCell> edges;
  // Domains of another dimension have no border here and give an empty list, as null does.
  if (!iShell || iShell->GetDimension() != 2) return edges;
  for (const Way& way : BorderWalk(iShell).Run())
    for (const ZorCellUse& use : way) edges.Append(use.Cell);
  return edges;
}
