#pragma once

#include "Registration/ZorBrindleTested.h"
#include "TopologyTools/ZorOrientedCells.h"
#include "topology/ZorDirectedEdge.h"

// A row of edges as one way, with the lengths along it. Positions are lengths from its start. It holds the edges.
class ZorBrindleTested ZorMeasuredWire {
 public:
  ZorMeasuredWire(const ZorOrientedCells<ZorEdge>& iEdges, bool iIsClosed);
  explicit ZorMeasuredWire(const ZorDomain* iWire);

  struct Piece : ZorDirectedEdge {
    double Start;  // length before it
    double Length;
  };
  const std::vector<Piece>& GetPieces() const { return _Pieces; }
  double GetLength() const { return _Length; }
  bool IsClosed() const { return _IsClosed; }

  double GetPosition(const Piece& iPiece, const ZorCrvParam& iParam) const;  // the parameter lies on the edge curve
  // The shorter way between two positions.
  double GetDistance(double iFirst, double iSecond) const;

  struct Place {
    const Piece* On;
    ZorCrvParam Param;
    double Beyond;  // signed length past an end of an open way; the parameter is that of the end then
  };
  // A closed way goes round as often as it takes. It must have edges and a length.
  Place FindPlace(double iPosition) const;
  // Past an end on the tangent there.
  ZorMathPoint GetPoint(const Place& iPlace) const;
  ZorMathVector GetTangent(const Place& iPlace) const;  // unit, along the way

 private:
  std::vector<Piece> _Pieces;
  std::vector<ZorHandle<ZorEdge>> _Edges;
  double _Length = 0;
  bool _IsClosed;
};
