#include "geodesic/ZorSketchGeodesic.h"

#include <Geom2d_BSplineCurve.hxx>

#include "build/ZorTopWire.h"
#include "engine/ZorEngineAccess.h"
#include "system/ZorNamedErrors.h"

// The piece as a curve of the surface's parameter plane, smooth to the second derivative, by length.
static ZorTemporary<ZorPCurve> CreateCurve(ZorGeoFactory* iFactory, const ZorGeodesicPiece& iPiece) {
  ZorSurface* surface = iPiece.Face->GetSurface();
  const auto& nodes = iPiece.Nodes;
  const auto isStraight = [](const ZorGeodesicPiece::Node& node) { return node.Second.U == 0 && node.Second.V == 0; };
  if (nodes.size() == 2 && isStraight(nodes[0]) && isStraight(nodes[1]))
    return ZorTemporary<ZorPCurve>(iFactory->CreatePLine(surface, nodes[0].Param, nodes[1].Param));

  // Quintic arcs between the nodes, each with its six poles; where they join the knot then loses what a smooth joint doesn't
  // need. Two nodes at one place stand for a line of the surface over which its derivatives jump.
  std::vector<std::pair<const ZorGeodesicPiece::Node*, const ZorGeodesicPiece::Node*>> arcs;
  constexpr double shortest = 1e-7;  // knots must not lie closer
  for (std::size_t node = 0; node + 1 < nodes.size(); node++)
    if (nodes[node + 1].Length - nodes[node].Length > shortest) arcs.emplace_back(&nodes[node], &nodes[node + 1]);
  const auto count = static_cast<int>(arcs.size());
  TColgp_Array1OfPnt2d poles(1, 5 * count + 1);
  TColStd_Array1OfReal knots(1, count + 1);
  TColStd_Array1OfInteger multiplicities(1, count + 1);
  const auto pole = [&](const ZorGeodesicPiece::Node& node, double first, double second) {
    return gp_Pnt2d((node.Param.U + first * node.First.U + second * node.Second.U) / surface->GetScaleU(),
                    (node.Param.V + first * node.First.V + second * node.Second.V) / surface->GetScaleV());
  };
  for (int arc = 0; arc < count; arc++) {
    const auto& [from, to] = arcs[static_cast<std::size_t>(arc)];
    const double h = to->Length - from->Length;
    const int place = 5 * arc + 1;
    poles(place) = pole(*from, 0, 0);
    poles(place + 1) = pole(*from, h / 5, 0);
    poles(place + 2) = pole(*from, 2 * h / 5, h * h / 20);
    poles(place + 3) = pole(*to, -2 * h / 5, h * h / 20);
    poles(place + 4) = pole(*to, -h / 5, 0);
    poles(place + 5) = pole(*to, 0, 0);
    knots(arc + 1) = from->Length;
    knots(arc + 2) = to->Length;
    multiplicities(arc + 1) = arc == 0 ? 6 : 5;
    multiplicities(arc + 2) = 6;
  }
  Handle(Geom2d_BSplineCurve) curve = new Geom2d_BSplineCurve(poles, knots, multiplicities, 5);
  for (int knot = 2; knot <= count; knot++) curve->RemoveKnot(knot, 3, 1e-6);
  return ZorTemporary<ZorPCurve>(iFactory->CreateEnginePCurve(MakeEngineRef(curve), surface, {0, iPiece.GetLength()}));
}

ZorBody* ZorCreateWireOfPath(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorGeodesicPath& iPath) {
  // A path that only touches the corner of a face has a piece there that is too short for an edge.
  std::vector<const ZorGeodesicPiece*> pieces;
  for (const ZorGeodesicPiece& piece : iPath.Pieces)
    if (piece.GetLength() > iFactory->GetResolution()) pieces.push_back(&piece);
  if (pieces.empty()) return nullptr;
  std::vector<ZorTemporary<ZorPCurve>> kept;
  std::vector<ZorLimitedCurve> curves;
  for (const ZorGeodesicPiece* piece : pieces) {
    kept.push_back(CreateCurve(iFactory, *piece));
    curves.push_back({kept.back().get(), kept.back()->GetLimits()});
  }
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(iFactory, iTopData, curves));
  // Neighbours may lie apart, more than the tolerance of their edge tells.
  double gap = 0;
  const auto pointOf = [](const ZorGeodesicPiece& piece, const ZorGeodesicPiece::Node& node) {
    return piece.Face->GetSurface()->EvalPoint(node.Param);
  };
  for (std::size_t piece = 1; piece < pieces.size(); piece++)
    gap = std::max(gap, pointOf(*pieces[piece - 1], pieces[piece - 1]->Nodes.back())
                            .DistanceTo(pointOf(*pieces[piece], pieces[piece]->Nodes.front())));
  wire->SetTolerance(gap + iFactory->GetResolution());
  wire->Run();
  ZorBody* body = wire->GetResult();
  const ZorDomain* domain = body->GetDomain(1);
  for (std::size_t piece = 0; piece < pieces.size(); piece++) {
    auto* edge = static_cast<ZorEdge*>(domain->GetCell(static_cast<int>(piece) + 1));
    edge->AddSupport(pieces[piece]->Face);
    if (piece == 0) edge->GetStartVertex()->AddSupport(pieces[piece]->Face);
    edge->GetEndVertex()->AddSupport(pieces[piece]->ExitEdge ? static_cast<ZorCell*>(pieces[piece]->ExitEdge)
                                                             : pieces[piece]->Face);
  }
  return body;
}

int ZorSketchGeodesic::RunOperator() {
  if (!_Shell || !_Face) ZorRaise(ZorErrors::TopOpInNull);
  const ZorGeodesicPath path = ZorGeodesicWalker(_Shell).Walk(_Face, _Param, _Direction, _Length);
  SetResult(ZorCreateWireOfPath(GetFactory(), GetTopData(), path));
  return 0;
}

ZorSketchGeodesic* CreateGeodesicPointDir(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody* iShell, void*,
                                          const ZorMathVector& iDirection, double iLength, ZorBody*, int iSkill, int) {
  if (!iFactory || !iShell) return nullptr;
  auto* geodesic = new ZorSketchGeodesic(iFactory, iTopData, iShell, iDirection, iLength);
  if (iSkill == 0) geodesic->Run();
  return geodesic;
}
