/*
 * Finds the edges around a group of faces and tells how the group meets its surroundings at each.
 * The constructor makes a skin of the group, turns each bounding wire into a loop of edges split
 * into runs, and classifies the edges once all loops are there. Edges of one loop stand side by
 * side in _Edges, and the walk to a neighbour relies on that. A closed group has no border, so its
 * list stays empty.
 */
#include "ZorRegulBorder.h"

#include <algorithm>
#include <cmath>

#include "ZorRegulCheck.h"
#include "build/ZorTopBoundary.h"
#include "math/ZorMathConstants.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorEdgeQueries.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

namespace {

// Half a degree, in radians.
constexpr double SmoothAngle = ZorPI / 360;
constexpr double Reserve = 1.1;  // by which a corner bends less than the offset asks for
// Flatter than this, a radius above 1e6, counts as not bending at all.
constexpr double LeastCurvature = 1e-6;

short GetOrientationInShell(const ZorBody* iBody, const ZorFace* iFace) {
  short orientation = 0;
  ZorTopTools::GetShell(iBody, iFace, &orientation);
  return orientation;
}

}  // namespace

ZorRegulBorder::ZorRegulBorder(const ZorRegulContext& iContext, const ZorBody* iBody, const ZorListPtrZorFace& iFaces,
                               bool iHoldsFreeEdges)
    : _Context(iContext), _Body(iBody) {
  const ZorTemporary<ZorBody> skin = ZorRegulMakeSkin(iContext, iBody, iFaces);
  ZorTopData topData = iContext.MakeTopData();
  const ZorTemporary<ZorBody> wires(ZorGetBoundingWires(iContext.Factory, &topData, skin.get()));
  if (!wires) return;  // closed
  for (int i = 1; i <= wires->GetNumberOfDomains(); i++) AddLoop(*wires->GetDomain(i));
  Classify(iBody, iFaces, iHoldsFreeEdges);
}

void ZorRegulBorder::AddLoop(const ZorDomain& iLoop) {
  const std::span<const ZorDomain::Entry> entries = iLoop.GetEntries();
  std::vector<ZorRegulBorderEdge> edges;
  for (const ZorDomain::Entry& entry : entries)
    edges.push_back({static_cast<ZorEdge*>(entry.Cell.Get()), entry.Orientation, GetNumberOfLoops() + 1});
  const auto beginsRun = [&](std::size_t i) {
    // Adding the size before taking 1 away keeps the unsigned index from wrapping at 0. In a loop
    // of one edge, the edge is its own predecessor.
    const ZorRegulBorderEdge& before = edges[(i + edges.size() - 1) % edges.size()];
    return TopologicalBasic::CheckTangencyContinuity(before.Edge, edges[i].Edge, before.GetLast()) < 2;
  };
  // Looks for the first corner. A loop without one leaves this at the size, which the remainders
  // below turn into 0: one run from the first edge on.
  std::size_t first = 0;
  while (first < edges.size() && !beginsRun(first)) first++;
  int run = _Edges.empty() ? 0 : _Edges.back().Run;
  // With 4 edges and corners before edges 1 and 3, the walk goes 1, 2, 3, 0 and gives the runs 1,
  // 1, 2, 2. Numbers go on from the loop before, so equal runs also mean the same loop.
  for (std::size_t i = 0; i < edges.size(); i++) {
    const std::size_t at = (first + i) % edges.size();
    if (i == 0 || beginsRun(at)) run++;
    edges[at].Run = run;
  }
  // Brings the corner to the front, so that no run is split between the end and the beginning of
  // the loop.
  std::ranges::rotate(edges, edges.begin() + static_cast<std::ptrdiff_t>(first % edges.size()));
  _Edges.insert(_Edges.end(), edges.begin(), edges.end());
}

void ZorRegulBorder::Classify(const ZorBody* iBody, const ZorListPtrZorFace& iFaces, bool iHoldsFreeEdges) {
  const ZorRegulCheck check(_Context);
  ZorTopData topData = _Context.MakeTopData();
  for (ZorRegulBorderEdge& edge : _Edges) {
    for (const ZorCellUse& use : edge.Edge->GetBounded(iBody)) {
      auto* const face = static_cast<ZorFace*>(use.Cell);
      (iFaces.Locate(face) > 0 ? edge.Inner : edge.Outer) = face;
    }
    if (!edge.Inner) ZorRaiseQelnull();
    const short orientation = GetOrientationInShell(iBody, edge.Inner);
    // With no face on the other side the edge keeps its default type, Free, and only the question
    // of holding it remains.
    if (!edge.Outer) {
      edge.IsHeld = iHoldsFreeEdges && check.IsPossibleAt(edge.Edge, edge.Inner, orientation, _Context.Offset);
      continue;
    }
    ZorTopSharpness sharpness;
    edge.Edge->GetSharpness(&topData, edge.Inner, edge.Outer, sharpness, nullptr, nullptr, SmoothAngle);
    edge.Type = sharpness.Kind == 1 ? ZorRegulBorderEdge::Sharp : ZorRegulBorderEdge::Smooth;
    // Set before the type may be softened below: an edge that is sharp only between its ends
    // becomes Smooth, but stays without this flag.
    edge.IsTangent = edge.Type == ZorRegulBorderEdge::Smooth;
    // Sharp somewhere on its way alone.
    if (edge.Type == ZorRegulBorderEdge::Sharp && _Context.HasReached(ZorQelVersionLevel_Regul_GestionEdgesFaiblementVives) &&
        std::ranges::all_of(std::array{edge.Edge->GetStartParam(), edge.Edge->GetEndParam()}, [&](const ZorCrvParam& iEnd) {
          return EvalLocalAngle(edge.Edge, edge.Inner, edge.Outer, iEnd) <= SmoothAngle;
        }))
      edge.Type = ZorRegulBorderEdge::Smooth;
  }
  // A second pass, because IsPassable needs the types of both neighbours. Flags are cleared on the
  // way and IsPassable reads that of its first edge, so the order of the edges counts.
  for (std::size_t i = 0; i < _Edges.size(); i++) {
    if (!_Edges[i].IsTangent) continue;
    const ZorRegulBorderEdge &before = GetNeighbour(i, -1), &after = GetNeighbour(i, 1);
    // Within a run there is no corner to test. Otherwise the pair is passed in loop order, since
    // IsPassable takes the corner from the end of its first edge.
    _Edges[i].IsTangent = (before.Run == _Edges[i].Run || IsPassable(before, _Edges[i])) &&
                          (after.Run == _Edges[i].Run || IsPassable(_Edges[i], after));
  }
}

const ZorRegulBorderEdge& ZorRegulBorder::GetNeighbour(std::size_t iEdge, int iStep) const {
  const auto isInLoop = [&](const ZorRegulBorderEdge& iOther) { return iOther.Loop == _Edges[iEdge].Loop; };
  const auto first = std::ranges::find_if(_Edges, isInLoop);
  const std::ptrdiff_t count = std::ranges::count_if(_Edges, isInLoop), begin = first - _Edges.begin();
  // Wraps around within the loop: for edges 5 to 7, a step of -1 from 5 gives (0 - 1 + 3) % 3 = 2,
  // which is edge 7.
  return first[(static_cast<std::ptrdiff_t>(iEdge) - begin + iStep + count) % count];
}

// Whether a surface that both edges run on at their corner could take the offset there: it bends as they do.
bool ZorRegulBorder::IsPassable(const ZorRegulBorderEdge& iEdge, const ZorRegulBorderEdge& iNext) const {
  if (iEdge.Type == ZorRegulBorderEdge::Free || iNext.Type == ZorRegulBorderEdge::Free) return true;
  const ZorVertex* const corner = iEdge.GetLast();
  const auto eval = [&](const ZorEdge* iAt) {
    return iAt->GetEdgeCurve()->Eval(iAt->GetParam(corner), ZorCrvEvalCommand::EvalUpToSecondDerivative);
  };
  const ZorCrvEvalLocal one = eval(iEdge.Edge), other = eval(iNext.Edge);
  // Both tangents lie in the surface, so their cross product is its normal at the corner. Tangents
  // that are nearly parallel give none, hence the early answer.
  const ZorMathVector across = one.First ^ other.First;
  if (across.Norm() <= ZorGetTolerance(_Context.Factory).Length()) return true;  // they touch

  ZorFace* const face = iEdge.IsTangent ? iEdge.Inner : iNext.Inner;
  ZorSurParam param;
  ZorMathDirection normal;
  if (!face->GetSurface()->GetParam(corner->GetMathPoint(), param) || !face->GetNormal(param, normal)) return false;
  ZorMathDirection towards = across;  // the side that the offset leads to
  // Only the line of the normal is known so far. The face's normal, its orientation in the shell
  // and the sign of the offset together choose the side.
  if (towards * normal * GetOrientationInShell(_Body, face) * _Context.Offset < 0) towards = -towards;
  const double e = one.First * one.First, f = one.First * other.First, g = other.First * other.First;
  // The second derivatives along the normal tell how the surface bends along each edge; the mixed
  // term is taken as 0.
  const double l = one.Second * towards, n = other.Second * towards, determinant = e * g - f * f;
  const double mean = (e * n + g * l) / (2 * determinant), gauss = l * n / determinant;
  // The greater principal curvature towards the offset. Rounding can push the root's argument just
  // below 0, hence the max.
  const double curvature = mean + std::sqrt(std::max(0., mean * mean - gauss));
  // With perpendicular unit tangents, l = 0.1 and n = 0.02, the mean is 0.06, gauss 0.002 and the
  // curvature 0.1, a radius of 10. An offset of 9 needs 9.9 and passes; 9.5 needs 10.45 and
  // doesn't. A surface that bends away has a negative curvature and passes.
  return curvature < LeastCurvature || 1 / curvature >= Reserve * std::abs(_Context.Offset);
}

std::vector<ZorRegulBorderEdge> ZorRegulBorder::GetEdges(ZorRegulBorderEdge::Kind iType) const {
  std::vector<ZorRegulBorderEdge> edges;
  std::ranges::copy_if(_Edges, std::back_inserter(edges), [&](const ZorRegulBorderEdge& iEdge) { return iEdge.Type == iType; });
  return edges;
}

bool ZorRegulBorder::IsConsistent() const {
  for (std::size_t i = 0; i < _Edges.size(); i++) {
    // Only edges with a face beyond them are tested: a sharp one beside a free one spoils the
    // border, while a loop of free edges alone, or an empty border, is consistent.
    if (_Edges[i].Type == ZorRegulBorderEdge::Free) continue;
    for (const int step : {-1, 1})
      if (GetNeighbour(i, step).Type == ZorRegulBorderEdge::Free && _Edges[i].Type != ZorRegulBorderEdge::Smooth) return false;
  }
  return true;
}

std::vector<ZorTemporary<ZorBody>> ZorRegulBorder::MakeWires(ZorRegulBorderEdge::Kind iType) const {
  std::vector<ZorTemporary<ZorBody>> wires;
  ZorTopBuilder builder(_Context.Factory);
  for (int loop = 1; loop <= GetNumberOfLoops(); loop++) {
    std::vector<ZorRegulBorderEdge> edges;
    std::ranges::copy_if(_Edges, std::back_inserter(edges), [&](const ZorRegulBorderEdge& iEdge) { return iEdge.Loop == loop; });
    const auto isOther = [&](const ZorRegulBorderEdge& iEdge) { return iEdge.Type != iType; };
    // Starts the loop at an edge of another kind, so that no stretch is cut at the list's end. For
    // smooth edges in smooth, free, free, smooth, the order becomes free, free, smooth, smooth:
    // one wire, not two. A loop of one kind stays as it is.
    std::ranges::rotate(
        edges, std::ranges::find_if(edges, isOther) == edges.end() ? edges.begin() : std::ranges::find_if(edges, isOther));
    for (auto first = edges.begin(); first != edges.end();) {
      // Skips to the next stretch. When none is left, both iterators reach the end, no cells are
      // gathered and no wire is made.
      first = std::find_if_not(first, edges.end(), isOther);
      const auto last = std::find_if(first, edges.end(), isOther);
      ZorListPtrZorCell cells;
      // Parallel to the cells, in loop order, so the wire keeps the group on its left.
      std::vector<short> orientations;
      for (; first != last; ++first) {
        cells.Append(first->Edge);
        orientations.push_back(first->Orientation);
      }
      if (cells.Size() > 0) wires.emplace_back(builder.CreateBody(cells, orientations.data()));
    }
  }
  return wires;
}
