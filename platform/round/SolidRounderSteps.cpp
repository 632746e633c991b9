/*
 * Finds pairs of a convex and a concave edge chain that share a wall, and rounds both strips of
 * such a pair together. FindSteps needs the chains and endings of _Plan: where two chains meet at
 * a vertex and the balls there can be solved, it stores a step in _Plan.Steps; otherwise it
 * returns the pair as a whole for RoundSteps. ReadStep decides whether two chains form a step by
 * comparing the faces beside the rims that ReadRim walks. RoundSteps leaves the tried edges and
 * the faces beside them in _Progress, from which ReviveSteps later judges whether another attempt
 * is worthwhile.
 */
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRep_Builder.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <array>
#include <utility>

#include "round/SolidRounderRun.h"

// A wall between a convex and a concave edge may be too low for two strips one above the other: all along, or near the place
// where it fades out.

SolidRounderRun::Rim SolidRounderRun::ReadRim(const StripChain& iChain, bool iIsTurned) const {
  // The ends follow the edge's own curve, whatever its orientation, so the walk below can tell
  // from them which way it passes the edge.
  const auto endsOf = [&](int iEdge) {
    TopoDS_Vertex ends[2];
    TopExp::Vertices(_Solid.Net().GetEdge(iEdge), ends[0], ends[1]);
    return std::pair(_Solid.FindVertex(ends[0]), _Solid.FindVertex(ends[1]));
  };
  const std::vector<int> edges = ArrangeEdges(_Solid, iChain);
  // A closed chain has no tip to start from, so its walk begins at the first vertex of its first
  // edge.
  Rim rim{{}, iChain.IsClosed ? endsOf(edges[0]).first : iChain.Tips[0].Vertex, 0};
  rim.End = rim.Start;
  for (const int edge : edges) {
    const auto [first, last] = endsOf(edge);
    const bool isForward = first == rim.End;
    rim.End = isForward ? last : first;
    StepEdge& step = rim.Edges.emplace_back(StepEdge{_Solid.Net().GetEdge(edge), -1, -1});
    for (const int border : _Solid.Net().BordersOf(edge)) {
      const FaceBorder& at = _Solid.Net().GetBorder(border);
      // A border running along with the walk has its face on the left, which goes to Wall; the
      // other goes to Floor. Unreversed and walked forwards gives false != true, hence Wall. For a
      // turned rim the sides are exchanged here because the order of the edges is reversed at the
      // end.
      const bool isReversed = at.IsReversed != (_Solid.Net().GetFace(at.Face).Sign < 0);  // seen from outside
      ((isReversed != isForward) != iIsTurned ? step.Wall : step.Floor) = at.Face;
    }
  }
  if (!iIsTurned) return rim;
  std::ranges::reverse(rim.Edges);
  std::swap(rim.Start, rim.End);
  return rim;
}

std::vector<ChainStep> SolidRounderRun::FindSteps() {
  std::vector<ChainStep> whole;
  _Plan.Steps.clear();
  for (const auto& [vertex, endings] : _Plan.Endings) {
    if (endings.size() != 2 || endings[0].Chain == endings[1].Chain || _Plan.Dead[vertex] > 0) continue;
    const auto isSharp = [&](int iEdge) { return _Plan.Signs[iEdge] != 0; };
    const auto isStopped = [&](const ChainEnd& iEnding) { return _View.IsToStop(vertex, iEnding.Edge); };
    if (std::ranges::count_if(_Solid.EdgesAt(vertex), isSharp) != 2 || std::ranges::any_of(endings, isStopped)) continue;
    ChainStep step{vertex, {endings[0].Chain, endings[1].Chain}, {}, {}};
    // ReadStep expects the convex chain, of negative sign, first.
    if (_Plan.Chains[step.Chains[0]].Of.Sign > 0) std::swap(step.Chains[0], step.Chains[1]);
    if (!ReadStep(step.Chains, _Plan.TipsOf(step)[0].End == 1, step)) continue;
    step.End = FindStepBalls(_Solid.Net(), step.Shape);
    // Unless the order is Steep, such a vertex only raises the flag and is then treated like one
    // without a solution.
    if (step.End && step.End->IsBelowSteepRim && _Task.Order != RoundingOrder::Steep) {
      _IsAnySteep = true;
      step.End.reset();
    }
    if (step.End)
      _Plan.Steps[vertex] = step;
    else if (std::optional<ChainStep> all = FindStepOf(step.Chains[0]))
      whole.push_back(*all);
  }
  return whole;
}

// Both rims in one sense, with the wall between them. At a vertex its first face is enough, else it is the same all along.
bool SolidRounderRun::ReadStep(const int (&iChains)[2], bool iIsTurned, ChainStep& ioStep) const {
  // Rejects pairs in the wrong order of signs, an open chain with a closed one, and varying
  // chains. After a false result ioStep may be partly filled, so callers drop it.
  const StripChain *const convex = &_Plan.Chains[iChains[0]], *const concave = &_Plan.Chains[iChains[1]];
  if (convex->Of.Sign > 0 || concave->Of.Sign < 0 || convex->IsClosed != concave->IsClosed || _View.FindVarying(*convex) ||
      _View.FindVarying(*concave))
    return false;
  const auto wallsOf = [&](const Rim& iRim, bool iIsLeft) {
    std::set<int> walls;
    for (const StepEdge& edge : iRim.Edges) {
      walls.insert(iIsLeft ? edge.Wall : edge.Floor);
      if (ioStep.Vertex > 0) break;
    }
    return walls;
  };
  const Rim first = ReadRim(*convex, iIsTurned);
  for (const bool isTurned : {false, true}) {
    const Rim second = ReadRim(*concave, isTurned);
    // At a vertex both rims have to set out from the same place, as only their first edges are
    // compared.
    if (ioStep.Vertex > 0 && second.Start != first.Start) continue;
    for (const bool isLeft : {true, false}) {
      // With both rims in one sense the wall lies left of one and right of the other, and the
      // faces on their far sides must differ. If the convex rim has face 7 left and 3 right, the
      // concave one 9 left and 7 right, then {7} matches {7} and {3} differs from {9}, so 7 is the
      // wall.
      if (wallsOf(first, isLeft) != wallsOf(second, !isLeft) || wallsOf(first, !isLeft) == wallsOf(second, isLeft)) continue;
      ioStep.Shape.IsClosed = convex->IsClosed;
      bool isMatched = true;
      for (const int end : {0, 1}) {
        const int vertices[2] = {end == 0 ? first.Start : first.End, end == 0 ? second.Start : second.End};
        // A cap is needed only where the rims end at different vertices: not on closed chains, nor
        // at the far end of a step at a vertex.
        if (convex->IsClosed || vertices[0] == vertices[1] || (ioStep.Vertex > 0 && end == 1)) continue;
        std::vector<int> caps[2], common;
        for (const int which : {0, 1}) {
          const StripChain& chain = _Plan.Chains[iChains[which]];
          const StripTip& tip = chain.Tips[chain.Tips[0].Vertex == vertices[which] ? 0 : 1];
          caps[which] = _Solid.FindCaps(tip.Vertex, tip.Edge);
        }
        // Both lists must be sorted, or the intersection would miss common faces. Without a common
        // face at an end this pairing is dropped and the next one tried.
        std::ranges::set_intersection(caps[0], caps[1], std::back_inserter(common));
        isMatched = isMatched && !common.empty();
        if (isMatched) ioStep.Shape.Caps[end] = common[0];
      }
      if (!isMatched) continue;
      const Rim* const rims[2] = {&first, &second};
      for (const int which : {0, 1}) {
        ioStep.Chains[which] = iChains[which];
        ioStep.Shape.Radii[which] = _Plan.Chains[iChains[which]].Radius;
        ioStep.Shape.Starts[which] = gp_Pnt(_Solid.PointOf(rims[which]->Start).XYZ());
        ioStep.Shape.Rims[which] = rims[which]->Edges;
        // Until here Wall meant left and Floor right. Exchanging them on the rim that has the wall
        // on its right makes Wall the shared face on both.
        if (isLeft != (which == 0))
          for (StepEdge& edge : ioStep.Shape.Rims[which]) std::swap(edge.Wall, edge.Floor);
      }
      return true;
    }
  }
  return false;
}

// The chain and another one with nothing but a wall between them.
std::optional<ChainStep> SolidRounderRun::FindStepOf(int iChain) const {
  const StripChain& chain = _Plan.Chains[iChain];
  const auto facesOf = [&](const StripChain& iEach) {
    std::set<int> faces;
    for (const int edge : iEach.Of.Edges)
      for (const int border : _Solid.Net().BordersOf(edge)) faces.insert(_Solid.Net().GetBorder(border).Face);
    return faces;
  };
  const std::set<int> faces = facesOf(chain);
  for (int other = 0; other < int(_Plan.Chains.size()); ++other) {
    // This also skips the chain itself.
    if (_Plan.Chains[other].Of.Sign == chain.Of.Sign) continue;
    const int chains[2] = {chain.Of.Sign < 0 ? iChain : other, chain.Of.Sign < 0 ? other : iChain};
    // A step is known by the first edge of its convex chain, the same key that RoundSteps adds.
    // The test for a shared face spares ReadStep the pairs that can't match.
    if (_Progress.TriedSteps.Contains(_Solid.Net().GetEdge(_Plan.Chains[chains[0]].Of.Edges[0])) ||
        std::ranges::none_of(facesOf(_Plan.Chains[other]), [&](int iFace) { return faces.contains(iFace); }))
      continue;
    ChainStep step;
    // One sense for the convex rim is enough, since ReadStep tries the concave one both ways.
    if (ReadStep(chains, false, step)) return step;
  }
  return {};
}

// Whether a wall is just as high as the ball: nothing of it is left for the strip along its other rim.
bool SolidRounderRun::UsesUpWall(const StripChain& iChain) const {
  constexpr double near = 0.01;  // in radii
  // Only the middle station of the middle patch is looked at, so the strip must already have
  // patches with stations.
  const std::vector<BallStation>& stations = iChain.Way.Patches[iChain.Way.Patches.size() / 2].Stations;
  const BallStation& middle = stations[stations.size() / 2];
  return std::ranges::any_of(std::array{0, 1}, [&](int iContact) {
    const TopoDS_Vertex contact = BRepBuilderAPI_MakeVertex(gp_Pnt(middle.Point[iContact].XYZ()));
    return std::ranges::any_of(_Solid.Net().GetFace(middle.On[iContact].Face).Borders, [&](int iBorder) {
      const int edge = _Solid.Net().GetBorder(iBorder).Edge;
      if (!_Solid.IsSharp(edge) || _Solid.Net().KindOf(edge) * iChain.Of.Sign <= 0) return false;
      // A quick test that lets the costly exact distance run for close edges only. The deflection
      // is allowed for twice so that a coarse line doesn't rule out a true neighbour: with radius
      // 5 and deflection 0.01 the limit is 0.05 + 0.02 = 0.07, while the exact gap below must be
      // under 0.05.
      if (_Solid.Net().GapToLine(edge, middle.Point[iContact]) > near * iChain.Radius + 2 * _Solid.Net().GetDeflection())
        return false;
      const BRepExtrema_DistShapeShape gap(contact, _Solid.Net().GetEdge(edge));
      return gap.IsDone() && gap.Value() < near * iChain.Radius;
    });
  });
}

// Each as a whole. False when there is none.
bool SolidRounderRun::RoundSteps(const std::vector<ChainStep>& iSteps) {
  std::vector<StripCluster> ready;
  bool isAnyNew = false;
  for (const ChainStep& step : iSteps) {
    // FindSteps may return the same pair from both of its ends; the second one is dropped here.
    if (!_Progress.TriedSteps.Add(_Solid.Net().GetEdge(_Plan.Chains[step.Chains[0]].Of.Edges[0]))) continue;
    // Set before the attempt: the result tells that something was tried, not that it succeeded.
    isAnyNew = true;
    StripCluster cluster;
    cluster.IsTrial = true;
    for (const int chain : step.Chains) {
      cluster.Chains.push_back(chain);
      for (const int edge : _Plan.Chains[chain].Of.Edges) {
        // Edges and faces are noted even if the attempt fails, as ReviveSteps needs them for just
        // those steps.
        _Progress.EdgesOfSteps.Add(_Solid.Net().GetEdge(edge));
        for (const int border : _Solid.Net().BordersOf(edge))
          _Progress.FacesAtSteps.Add(_Solid.Net().GetFace(_Solid.Net().GetBorder(border).Face).Face);
      }
      for (StripTip& tip : _Plan.Chains[chain].Tips) tip.How = StripFinish::Step;
    }
    // Only clusters that close are sewn, all together after the loop, so the indices in iSteps
    // aren't used after sewing.
    if (Attempt([&] { return EndAtStep(_Solid, step, _Plan.TipsOf(step))->Close(cluster); })) ready.push_back(std::move(cluster));
  }
  Sew(ready);
  return isAnyNew;
}

// Steps whose floor was too narrow may go on over the fillets that were made beside them since. False when there is nothing new.
bool SolidRounderRun::ReviveSteps() {
  // The flag is set even if nothing new is found, so while it stays set later calls return false
  // at once. This keeps failing steps from being revived without end.
  if (std::exchange(_Progress.AreStepsRevived, true)) return false;
  const auto hasNewFace = [&](const TopoDS_Shape& iEdge) {
    const int edge = _Solid.Net().FindEdge(iEdge);
    // Edges are kept as shapes and looked up again in the present net. One that is no longer there
    // has a negative index and counts as not new.
    return edge >= 0 && std::ranges::any_of(_Solid.Net().BordersOf(edge), [&](int iBorder) {
             return !_Progress.FacesAtSteps.Contains(_Solid.Net().GetFace(_Solid.Net().GetBorder(iBorder).Face).Face);
           });
  };
  bool isAny = false;
  for (TopTools_MapOfShape::Iterator edge(_Progress.EdgesOfSteps); edge.More() && !isAny; edge.Next())
    isAny = hasNewFace(edge.Key());
  if (!isAny) return false;
  // One new face revives all steps: their edges must leave Refused, and TriedSteps must be
  // emptied, or FindStepOf and RoundSteps would pass over them again.
  for (TopTools_MapOfShape::Iterator edge(_Progress.EdgesOfSteps); edge.More(); edge.Next()) _Progress.Refused.Remove(edge.Key());
  _Progress.TriedSteps.Clear();
  return true;
}
