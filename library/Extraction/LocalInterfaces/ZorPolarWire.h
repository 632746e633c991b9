#pragma once

#include "ZorTopPolarExtremumOperator.h"
#include "search/ZorPolarExtremumCoordPCrv.h"
#include "topology/ZorDirectedEdge.h"

// Where a wire reaches an extremum: a point of an edge, or a portion of it.
struct ZorPolarContact : ZorDirectedEdge {
  const ZorWire* Wire;
  std::size_t Position;  // of the edge in the wire, from 0
  double Low, High;      // on the edge curve; the same at a point
  bool IsPoint() const { return Low == High; }

  struct End {
    ZorVertex* Vertex;
    ZorEdge* Next;  // beyond it in the wire; null where the wire ends
  };
  End GetEnd(int iEnd) const;  // of the edge, along the wire: 0 start, 1 end
};

// The wires of a body in the polar coordinates of a plane.
class ZorPolarWire {
 public:
  // Raises "TopOpIntInvalidInput" when an edge neither has a curve on the surface nor lies in its plane.
  ZorPolarWire(const ZorBody* iWire, const ZorSurface* iSurface, const ZorMathPlane& iPolarPlane);
  bool IsEmpty() const { return _Chains.empty(); }

  // Angles from -pi to pi; -pi only where the wire runs all round the origin.
  double GetExtreme(ZocTopPolarExtremum iKind) const;
  std::vector<ZorPolarContact> FindContacts(ZocTopPolarExtremum iKind) const;

 private:
  struct Station : ZorPolarPlace {
    std::size_t Edge;    // its position in the chain
    std::size_t Sector;  // one for each stretch along which the angle doesn't jump
  };
  struct Chain {
    const ZorWire* Wire;
    std::vector<Station> Stations;  // in the wire's sense
    bool IsClosed;
  };
  using Run = std::vector<const Station*>;  // of one chain, neighbours of one another, all within the resolution of the extremum

  void Measure(const ZorWire* iWire, const ZorSurface* iSurface, const ZorMathPlane& iPolarPlane);
  void AppendEdge(Chain& ioChain, std::vector<ZorPolarExtremumCoordPCrv::Part> iParts, std::size_t iEdge, bool iIsLinked);
  void ExtendSector(const Station& iStation);
  void FindNarrowestSector();
  double GetOff(const Station& iStation, ZocTopPolarExtremum iKind) const;
  bool IsTied(const Station& iStation, ZocTopPolarExtremum iKind) const;
  std::vector<Run> FindRuns(const Chain& iChain, ZocTopPolarExtremum iKind) const;
  Run FindNearest(const Run& iRun, ZocTopPolarExtremum iKind) const;
  bool RunsAlong(const Run& iRun, ZocTopPolarExtremum iKind) const;

  double _Resolution;
  std::vector<Chain> _Chains;
  std::vector<ZorMathInterval> _Sectors;
  ZorMathInterval _Radii, _Angles;
};
