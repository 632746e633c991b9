/*
 * Pairs a convex with a concave chain that have just one wall between them, for steps too low to
 * carry two separate strips. FindSteps starts at vertices where two chains end, has ReadStep line
 * up their rims, and asks FindStepBalls where the step has become high enough; if that gives
 * nothing, FindStepOf looks for a pair to be rounded as a whole. Chain 0 of a step is the convex
 * one, with a negative sign. The other functions tell when a wall is used up, allow refused steps
 * another try, and place a ball where a step ends.
 */
#include "round/LowSteps.h"

#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <array>
#include <utility>

#include "round/ChainStrips.h"

namespace {

struct Rim {
  std::vector<StepEdge> Edges;  // walls on the left
  int Start, End;               // vertices
};

Rim ReadRim(const SharpSolid& iSolid, const StripChain& iChain, bool iIsTurned) {
  // In the direction of the edge's curve, not of the walk along the chain.
  const auto endsOf = [&](int iEdge) {
    TopoDS_Vertex ends[2];
    TopExp::Vertices(iSolid.Net().GetEdge(iEdge), ends[0], ends[1]);
    return std::pair(iSolid.FindVertex(ends[0]), iSolid.FindVertex(ends[1]));
  };
  const std::vector<int> edges = ArrangeEdges(iSolid, iChain);
  // A closed chain has no tip to begin at, so it begins where its first edge does.
  Rim rim{{}, iChain.IsClosed ? endsOf(edges[0]).first : iChain.Tips[0].Vertex, 0};
  rim.End = rim.Start;
  for (const int edge : edges) {
    const auto [first, last] = endsOf(edge);
    // Edges may run against the walk; the one whose first vertex is where the walk stands is taken
    // forward, others backward.
    const bool isForward = first == rim.End;
    rim.End = isForward ? last : first;
    StepEdge& step = rim.Edges.emplace_back(StepEdge{iSolid.Net().GetEdge(edge), -1, -1});
    for (const int border : iSolid.Net().BordersOf(edge)) {
      const FaceBorder& at = iSolid.Net().GetBorder(border);
      // The side of a face depends on three flips: how its border runs, whether the face is
      // turned, and the direction of the walk. An edge walked forward, with a border that isn't
      // reversed as seen from outside, has that face on its left, so it becomes the wall; turning
      // the rim exchanges the two.
      const bool isReversed = at.IsReversed != (iSolid.Net().GetFace(at.Face).Sign < 0);  // seen from outside
      ((isReversed != isForward) != iIsTurned ? step.Wall : step.Floor) = at.Face;
    }
  }
  if (!iIsTurned) return rim;
  // The sides were already exchanged above, so here just the order and the ends are turned.
  std::ranges::reverse(rim.Edges);
  std::swap(rim.Start, rim.End);
  return rim;
}

// Both rims in one sense, with the wall between them. At a vertex its first face is enough, else it is the same all along.
bool ReadStep(const RoundingView& iView, const int (&iChains)[2], bool iIsTurned, ChainStep& ioStep) {
  const StripChain *const convex = &iView.Plan.Chains[iChains[0]], *const concave = &iView.Plan.Chains[iChains[1]];
  // Both chains have to be open or both closed, and neither may have a varying radius.
  if (convex->Of.Sign > 0 || concave->Of.Sign < 0 || convex->IsClosed != concave->IsClosed || iView.FindVarying(*convex) ||
      iView.FindVarying(*concave))
    return false;
  const auto wallsOf = [&](const Rim& iRim, bool iIsLeft) {
    std::set<int> walls;
    for (const StepEdge& edge : iRim.Edges) {
      walls.insert(iIsLeft ? edge.Wall : edge.Floor);
      if (ioStep.Vertex > 0) break;
    }
    return walls;
  };
  const Rim first = ReadRim(iView.Solid, *convex, iIsTurned);
  // The convex rim keeps the sense the caller asked for; the concave one is tried in both. At a
  // vertex both have to start there.
  for (const bool isTurned : {false, true}) {
    const Rim second = ReadRim(iView.Solid, *concave, isTurned);
    if (ioStep.Vertex > 0 && second.Start != first.Start) continue;
    for (const bool isLeft : {true, false}) {
      // The wall is left of one rim and right of the other. The faces on the far sides have to
      // differ, else the pair has no single wall between two floors.
      if (wallsOf(first, isLeft) != wallsOf(second, !isLeft) || wallsOf(first, !isLeft) == wallsOf(second, isLeft)) continue;
      ioStep.Shape.IsClosed = convex->IsClosed;
      bool isMatched = true;
      for (const int end : {0, 1}) {
        const int vertices[2] = {end == 0 ? first.Start : first.End, end == 0 ? second.Start : second.End};
        // Nothing closes a loop, or an end where both rims meet. For a step that fades out, its
        // far end isn't looked at either.
        if (convex->IsClosed || vertices[0] == vertices[1] || (ioStep.Vertex > 0 && end == 1)) continue;
        std::vector<int> caps[2], common;
        for (const int which : {0, 1}) {
          const StripChain& chain = iView.Plan.Chains[iChains[which]];
          const StripTip& tip = chain.Tips[chain.Tips[0].Vertex == vertices[which] ? 0 : 1];
          caps[which] = iView.Solid.FindCaps(tip.Vertex, tip.Edge);
        }
        // Open ends at different vertices need a face that both chains run into. The intersection
        // relies on both lists being sorted.
        std::ranges::set_intersection(caps[0], caps[1], std::back_inserter(common));
        isMatched = isMatched && !common.empty();
        if (isMatched) ioStep.Shape.Caps[end] = common[0];
      }
      if (!isMatched) continue;
      const Rim* const rims[2] = {&first, &second};
      for (const int which : {0, 1}) {
        ioStep.Chains[which] = iChains[which];
        ioStep.Shape.Radii[which] = iView.Plan.Chains[iChains[which]].Radius;
        ioStep.Shape.Starts[which] = gp_Pnt(iView.Solid.PointOf(rims[which]->Start).XYZ());
        ioStep.Shape.Rims[which] = rims[which]->Edges;
        // ReadRim names the left face the wall. For one of the two rims the common wall is on the
        // right, so its names are exchanged: afterwards Wall is the face between the chains in
        // both.
        if (isLeft != (which == 0))
          for (StepEdge& edge : ioStep.Shape.Rims[which]) std::swap(edge.Wall, edge.Floor);
      }
      return true;
    }
  }
  return false;
}

}  // namespace

std::optional<ChainStep> FindStepOf(const RoundingView& iView, int iChain) {
  const FaceNet& net = iView.Solid.Net();
  const StripChain& chain = iView.Plan.Chains[iChain];
  std::set<int> faces;
  for (const int edge : chain.Of.Edges)
    for (const int border : net.BordersOf(edge)) faces.insert(net.GetBorder(border).Face);
  const auto isBesideFace = [&](int iEdge) {
    return std::ranges::any_of(net.BordersOf(iEdge), [&](int iBorder) { return faces.contains(net.GetBorder(iBorder).Face); });
  };
  for (int other = 0; other < int(iView.Plan.Chains.size()); ++other) {
    // The same sign can't make a step; this also leaves out the chain itself.
    if (iView.Plan.Chains[other].Of.Sign == chain.Of.Sign) continue;
    // Convex first, whichever of them was asked for. Tried steps are known by the first edge of
    // the convex chain, so the order matters for the lookup, too.
    const int chains[2] = {chain.Of.Sign < 0 ? iChain : other, chain.Of.Sign < 0 ? other : iChain};
    if (std::ranges::none_of(iView.Plan.Chains[other].Of.Edges, isBesideFace) ||
        iView.Progress.TriedSteps.Contains(net.GetEdge(iView.Plan.Chains[chains[0]].Of.Edges[0])))
      continue;
    ChainStep step;
    if (ReadStep(iView, chains, false, step)) return step;
  }
  return {};
}

std::vector<ChainStep> FindSteps(const RoundingView& iView, RoundingPlan& ioPlan, RoundingNotes& ioNotes) {
  std::vector<ChainStep> whole;
  ioPlan.Steps.clear();
  for (const auto& [vertex, endings] : ioPlan.Endings) {
    if (endings.size() != 2 || endings[0].Chain == endings[1].Chain || ioPlan.Dead[vertex] > 0) continue;
    const auto isSharp = [&](int iEdge) { return ioPlan.Signs[iEdge] != 0; };
    const auto isStopped = [&](const ChainEnd& iEnding) { return iView.IsToStop(vertex, iEnding.Edge); };
    // Besides the two chains no other sharp edge may end at the vertex, and neither chain may have
    // to stop there.
    if (std::ranges::count_if(iView.Solid.EdgesAt(vertex), isSharp) != 2 || std::ranges::any_of(endings, isStopped)) continue;
    ChainStep step{vertex, {endings[0].Chain, endings[1].Chain}, {}, {}};
    if (ioPlan.Chains[step.Chains[0]].Of.Sign > 0) std::swap(step.Chains[0], step.Chains[1]);
    // The convex rim is turned if its second tip is at this vertex, so that it starts there. The
    // chains passed are those of the step being filled, which is harmless as ReadStep writes the
    // same values back.
    if (!ReadStep(iView, step.Chains, ioPlan.TipsOf(step)[0].End == 1, step)) continue;
    step.End = FindStepBalls(iView.Solid.Net(), step.Shape);
    // A step below a steep rim is left to the order meant for it. The note tells that there was
    // one, and the step then goes the same way as one without balls.
    if (step.End && step.End->IsBelowSteepRim && iView.Task.Order != RoundingOrder::Steep) {
      ioNotes.IsAnySteep = true;
      step.End.reset();
    }
    if (step.End)
      ioPlan.Steps[vertex] = step;
    else if (std::optional<ChainStep> all = FindStepOf(iView, step.Chains[0]))
      whole.push_back(*all);
  }
  return whole;
}

bool UsesUpWall(const SharpSolid& iSolid, const StripChain& iChain) {
  constexpr double near = 0.01;  // in radii
  // One station halfway along stands for the whole chain.
  const std::vector<BallStation>& stations = iChain.Way.Patches[iChain.Way.Patches.size() / 2].Stations;
  const BallStation& middle = stations[stations.size() / 2];
  return std::ranges::any_of(std::array{0, 1}, [&](int iContact) {
    const TopoDS_Vertex contact = BRepBuilderAPI_MakeVertex(gp_Pnt(middle.Point[iContact].XYZ()));
    return std::ranges::any_of(iSolid.Net().GetFace(middle.On[iContact].Face).Borders, [&](int iBorder) {
      const int edge = iSolid.Net().GetBorder(iBorder).Edge;
      // Looks for the wall's other rim: a positive product means an edge of the opposite kind, as
      // KindOf and the sign of a ball are opposed.
      if (!iSolid.IsSharp(edge) || iSolid.Net().KindOf(edge) * iChain.Of.Sign <= 0) return false;
      // A cheap test against the edge's polyline first, widened by twice the deflection; the exact
      // distance is measured just for what passes. With a radius of 5 the contact has to be within
      // 0.05 of the edge.
      if (iSolid.Net().GapToLine(edge, middle.Point[iContact]) > near * iChain.Radius + 2 * iSolid.Net().GetDeflection())
        return false;
      const BRepExtrema_DistShapeShape gap(contact, iSolid.Net().GetEdge(edge));
      return gap.IsDone() && gap.Value() < near * iChain.Radius;
    });
  });
}

bool ReviveSteps(const SharpSolid& iSolid, RoundingProgress& ioProgress) {
  // The first call uses up the only try, even if it finds nothing new.
  if (std::exchange(ioProgress.AreStepsRevived, true)) return false;
  const auto hasNewFace = [&](const TopoDS_Shape& iEdge) {
    const int edge = iSolid.Net().FindEdge(iEdge);
    return edge >= 0 && std::ranges::any_of(iSolid.Net().BordersOf(edge), [&](int iBorder) {
             return !ioProgress.FacesAtSteps.Contains(iSolid.FaceOf(iBorder));
           });
  };
  bool isAny = false;
  for (TopTools_MapOfShape::Iterator edge(ioProgress.EdgesOfSteps); edge.More() && !isAny; edge.Next())
    isAny = hasNewFace(edge.Key());
  if (!isAny) return false;
  // One new face is enough to free the edges of all steps, not just the one beside it.
  for (TopTools_MapOfShape::Iterator edge(ioProgress.EdgesOfSteps); edge.More(); edge.Next())
    ioProgress.Refused.Remove(edge.Key());
  ioProgress.TriedSteps.Clear();
  return true;
}

BallStation BallAtStep(const SharpSolid& iSolid, const ChainStep& iStep, int iWhich, BallStation iGuess) {
  const gp_Vec& between = iStep.End->Between;
  // The contact nearer to the point between the strips is the one on the wall. A guess without a
  // face at contact 0 takes contact 1.
  const int wall =
      iGuess.On[0].Face >= 0 && (iGuess.Point[0] - between).Magnitude() < (iGuess.Point[1] - between).Magnitude() ? 0 : 1;
  // The faces come from the step, whatever the guess had; its radius no longer changes along the
  // way. Complete then finds the ball from there.
  iGuess.On[wall] = iStep.End->Wall;
  iGuess.On[1 - wall] = iStep.End->Floors[iWhich];
  iGuess.Radius = iStep.Shape.Radii[iWhich];
  iGuess.Growth = iGuess.Swell = 0;
  BallRoller(iSolid.Net(), iGuess.Radius, iWhich == 0 ? -1 : 1).Complete(iGuess);
  return iGuess;
}
