/*
 * Walks a wire by ratio of its length and answers point, direction and skin normal there. The
 * constructor chains the edges and keeps two parallel lists: _Pieces with the vertices and ratios,
 * _Tracks with the curves and normals that Eval needs. AddCreations uses the pieces to record
 * which edge or vertex of the wire each part of a new border comes from.
 */
#include "fill/SupportedWire.h"

#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>

#include "geometry/ZorLaw.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"

SupportedWire::SupportedWire(const ZorBody* iWire, const ZorBody* iSkin) {
  const ZorListPtr<ZorDomain> wires = iWire->GetDomains(1, 1);
  if (wires.Size() == 0) ZorRaise(ZorErrors::TopOpInInvalidDimension);
  for (const ZorDomain::Entry& entry : wires[1]->GetEntries()) {
    auto* const edge = static_cast<ZorEdge*>(static_cast<ZorCell*>(entry.Cell));
    Piece piece{edge, edge->GetStartVertex(), edge->GetEndVertex(), 0, 0};
    if (entry.Orientation < 0) std::swap(piece.Start, piece.End);
    // The same vertex object has to join two edges; ends that merely coincide don't count.
    if (!_Pieces.empty() && _Pieces.back().End != piece.Start) ZorRaise(ZorErrors::TopOpInNonConnectedBody);

    const TopoDS_Edge& shape = TopoDS::Edge(ShapeOf(edge));
    const TopoDS_Face support = FindSupport(edge, iSkin);
    if (support.IsNull()) ZorRaise(ZorErrors::TopOpInNotLyingOn);
    double first = 0, last = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(shape, first, last);
    Track track{GeomAdaptor_Curve(curve, first, last), first, last, 0, std::make_unique<SupportNormals>(shape, support)};
    track.Length = GCPnts_AbscissaPoint::Length(track.Curve);
    short onCurve = 1;
    edge->GetEdgeCurve(&onCurve);
    const gp_Pnt start = ToEngine(piece.Start->GetMathPoint());
    const double toFirst = start.Distance(curve->Value(first)), toLast = start.Distance(curve->Value(last));
    const bool isClosed = piece.Start == piece.End;
    // First above Last marks a track that runs against its curve. The nearer end tells, but a
    // closed edge has only one vertex, so there the product of the two senses decides.
    if (isClosed ? onCurve * entry.Orientation < 0 : toLast < toFirst) std::swap(track.First, track.Last);
    _Length += track.Length;
    _Tracks.push_back(std::move(track));
    _Pieces.push_back(piece);
  }
  double passed = 0;
  for (std::size_t i = 0; i < _Pieces.size(); i++) {
    _Pieces[i].From = passed / _Length;
    passed += _Tracks[i].Length;
    // Exactly 1, so that rounding leaves no gap at the end. Edges of 30 and 10 get 0 to 0.75 and
    // 0.75 to 1; Eval(0.9) then lies 6 into the second, and Eval(0.75) still ends the first.
    _Pieces[i].To = i + 1 == _Pieces.size() ? 1 : passed / _Length;
  }
}

SupportedWire::Place SupportedWire::Eval(double iRatio) const {
  std::size_t i = 0;
  while (i + 1 < _Pieces.size() && _Pieces[i].To < iRatio) i++;
  const Track& track = _Tracks[i];
  const double length = std::clamp((iRatio - _Pieces[i].From) * _Length, 0.0, track.Length);
  const double sense = track.Last < track.First ? -1 : 1;
  // Both ends take their stored parameter, so that they are met exactly and not just within the
  // solver's precision.
  const double param = length == track.Length ? track.Last
                       : length == 0
                           ? track.First
                           : GCPnts_AbscissaPoint(track.Curve, sense * length, track.First, Precision::PConfusion()).Parameter();
  gp_Pnt point;
  gp_Vec along;
  track.Curve.D1(param, point, along);
  return {point.XYZ(), along.Normalized().XYZ() * sense, track.Normals->At(param, point)};
}

void AddCreations(const std::vector<LoftedSkin::Border>& iBorder, const SupportedWire& iWire,
                  const std::function<double(double)>& iToWire, int iInfo, std::vector<Creation>& ioCreations) {
  // In ratios of the wire's length: on a wire of 1000 mm it is 0.01 mm. A corner farther than that
  // from all vertices gets no entry.
  constexpr double Same = 1e-5;
  const auto addCorner = [&](const TopoDS_Vertex& iCorner, double iRatio) {
    for (const SupportedWire::Piece& piece : iWire.GetPieces()) {
      if (std::abs(piece.From - iRatio) < Same) ioCreations.push_back({iCorner, piece.Start, iInfo});
      if (std::abs(piece.To - iRatio) < Same) ioCreations.push_back({iCorner, piece.End, iInfo});
    }
  };
  for (const LoftedSkin::Border& border : iBorder) {
    // The middle decides which edge a border belongs to, as its ends may fall on a joint.
    const double middle = iToWire((border.From + border.To) / 2);
    for (const SupportedWire::Piece& piece : iWire.GetPieces())
      if (middle > piece.From && middle < piece.To) ioCreations.push_back({border.Edge, piece.Edge, iInfo});
    addCorner(TopExp::FirstVertex(border.Edge), iToWire(border.From));
    addCorner(TopExp::LastVertex(border.Edge), iToWire(border.To));
  }
}

double EvalLaw(const ZorLaw* iLaw, double iRatio, double iWithout) {
  if (!iLaw) return iWithout;
  const ZorMathInterval limits = iLaw->GetLimits();
  // Limits of 2 and 6 turn the ratio 0.25 into 3.
  return iLaw->Eval(limits.Low + iRatio * (limits.High - limits.Low));
}
