/*
 * Measures a wire by length along its edges: positions run from 0 at its start to the total
 * length, and can be turned into a place on an edge and back. The constructor lays the pieces end
 * to end, and the search for a place relies on their rising starts.
 */
#include "TopologyTools/ZorMeasuredWire.h"

#include <algorithm>
#include <cmath>

#include "geometry/ZorMassProperties1D.h"

ZorMeasuredWire::ZorMeasuredWire(const ZorOrientedCells<ZorEdge>& iEdges, bool iIsClosed)
    : _Edges(iEdges.Cells.begin(), iEdges.Cells.end()), _IsClosed(iIsClosed) {
  _Pieces.reserve(iEdges.Orientations.size());
  for (int rank = 1; rank <= iEdges.Cells.Size(); rank++) {
    ZorEdge* const edge = iEdges.Cells[rank];
    _Pieces.push_back({{edge, iEdges.Orientations[static_cast<std::size_t>(rank) - 1]}, _Length, edge->GetLength()});
    _Length += _Pieces.back().Length;
  }
}

static ZorOrientedCells<ZorEdge> EdgesOf(const ZorDomain* iWire) {
  ZorOrientedCells<ZorEdge> edges;
  for (const ZorDomain::Entry& entry : iWire->GetEntries())
    edges.Append(static_cast<ZorEdge*>(entry.Cell.Get()), entry.Orientation);
  return edges;
}
ZorMeasuredWire::ZorMeasuredWire(const ZorDomain* iWire) : ZorMeasuredWire(EdgesOf(iWire), iWire->IsClosed() != 0) {}

double ZorMeasuredWire::GetPosition(const Piece& iPiece, const ZorCrvParam& iParam) const {
  const ZorMassProperties1D lengths(nullptr, iPiece.Edge->GetEdgeCurve());
  const double along = std::abs(lengths.GetLengthFromParams(iPiece.Edge->GetStartParam(), iParam));
  // On an edge of length 4 that starts at 10 and is run backwards, a parameter 1 along it lies at
  // 10 + 4 - 1 = 13.
  return iPiece.Start + (iPiece.Orientation == 1 ? along : iPiece.Length - along);
}

double ZorMeasuredWire::GetDistance(double iFirst, double iSecond) const {
  const double direct = std::abs(iFirst - iSecond);
  // On a closed wire of length 10, positions 1 and 9 are 2 apart, not 8.
  return _IsClosed ? std::min(direct, _Length - direct) : direct;
}

ZorMeasuredWire::Place ZorMeasuredWire::FindPlace(double iPosition) const {
  // With a length of 10, position -1 on a closed wire becomes 9. On an open one 12 becomes 10 with
  // 2 left in beyond, which GetPoint follows along the tangent.
  double position = _IsClosed ? iPosition - std::floor(iPosition / _Length) * _Length : iPosition;
  const double beyond = position < 0 ? position : std::max(position - _Length, 0.0);
  position = std::clamp(position, 0.0, _Length);
  const auto after = std::ranges::upper_bound(_Pieces, position, {}, &Piece::Start);
  const Piece& piece = after == _Pieces.begin() ? *after : *std::prev(after);

  const double along = std::clamp(position - piece.Start, 0.0, piece.Length);
  const ZorCrvParam from = piece.GetFirstParam(), to = piece.GetLastParam();
  if (along <= 0) return {&piece, from, beyond};
  if (along >= piece.Length) return {&piece, to, beyond};
  const ZorMassProperties1D lengths(nullptr, piece.Edge->GetEdgeCurve());
  // An edge run backwards is measured towards lower parameters, hence the sign.
  return {&piece, lengths.GetParamFromLength(from, to < from ? -along : along), beyond};
}

ZorMathVector ZorMeasuredWire::GetTangent(const Place& iPlace) const { return iPlace.On->GetTangent(iPlace.Param); }

ZorMathPoint ZorMeasuredWire::GetPoint(const Place& iPlace) const {
  const ZorMathPoint point = iPlace.On->Edge->GetEdgeCurve()->Eval(iPlace.Param).Point;
  return iPlace.Beyond == 0 ? point : point + GetTangent(iPlace) * iPlace.Beyond;
}
