/*
 * Handles vertices where a fillet of a convex chain and one of a concave chain run out along the
 * same wall. FindSteps fills _Steps, keyed by vertex, from what ReadStep gathers, and an entry's
 * End tells whether a pair of balls was found for it. Entries without End are rounded from vertex
 * to vertex by RoundLowSteps. Those with End give StartAtStep a first ball, and EndAtStep cuts
 * both strips there. MakeStep builds the faces in either case; with End it reads the edges kept at
 * the tips of the chains, so these must be filled by then.
 */
#include <BRep_Builder.hxx>
#include <TopExp.hxx>
#include <algorithm>

#include "fillet/SolidRounderRun.h"

// The wall of a step that fades out ends between a convex and a concave edge. Near there it is too low for two fillets.

void SolidRounderRun::FindSteps() {
  _Steps.clear();
  for (const auto& [vertex, endings] : _Endings) {
    // Both endings must belong to different chains: a chain that comes back to its own start has
    // no partner of the other sign here.
    if (endings.size() != 2 || endings[0].Chain == endings[1].Chain || _Dead[vertex] > 0) continue;
    const auto isSharp = [&](int iEdge) { return _Signs[iEdge] != 0; };
    Step step{vertex, {}, {}, {}};
    if (std::ranges::count_if(_EdgesAt[vertex], isSharp) != 2 || !ReadStep(endings, step)) continue;
    step.End = FindStepBalls(*_Net, step.Shape);
    const auto otherEnd = [&](int iWhich) { return _Chains[step.Chains[iWhich]].Tips[1 - TipAt(step, iWhich)].Vertex; };
    // Without a pair of balls a step is kept only if both chains also meet at their other ends,
    // since the faces must then reach from one vertex to the other.
    if (step.End || otherEnd(0) == otherEnd(1)) _Steps[vertex] = step;
  }
}

// Expects one tip of the chain at the step's vertex: anything but a match at tip 0 is answered
// with 1, without a check.
int SolidRounderRun::TipAt(const Step& iStep, int iWhich) const {
  return _Chains[iStep.Chains[iWhich]].Tips[0].Vertex == iStep.Vertex ? 0 : 1;
}

// False where both edges don't border one wall there, or lie between the same faces.
bool SolidRounderRun::ReadStep(const std::vector<Ending>& iEndings, Step& ioStep) const {
  // A set, as the intersection below needs sorted input and a face that borders an edge twice
  // should count once.
  const auto facesOf = [&](int iEdge) {
    std::set<int> faces;
    for (const int border : _Net->BordersOf(iEdge)) faces.insert(_Net->GetBorder(border).Face);
    return faces;
  };
  for (const Ending& ending : iEndings) {
    const Chain& chain = _Chains[ending.Chain];
    // The chain of negative sign takes slot 0, the other slot 1. Radii, Rims, Floors and Centres
    // are all read by this same index.
    const int which = chain.Of.Sign < 0 ? 0 : 1;
    if (chain.IsClosed || _Stops.contains({ioStep.Vertex, ending.Edge}) || FindVarying(chain)) return false;
    ioStep.Chains[which] = ending.Chain;
    ioStep.Shape.Radii[which] = chain.Radius;
  }
  // With equal signs both endings have written the same slot and the other one is unset, so this
  // must come before the slots are read below.
  if (_Chains[iEndings[0].Chain].Of.Sign == _Chains[iEndings[1].Chain].Of.Sign) return false;
  std::vector<int> walls;
  std::ranges::set_intersection(facesOf(iEndings[0].Edge), facesOf(iEndings[1].Edge), std::back_inserter(walls));
  // The one shared face is the wall. Two shared faces mean that the edges lie between the same
  // faces, none that they have no wall in common.
  if (walls.size() != 1) return false;
  ioStep.Shape.Tip = gp_Pnt(PointOf(ioStep.Vertex).XYZ());
  for (const int which : {0, 1}) {
    const Chain& chain = _Chains[ioStep.Chains[which]];
    std::vector<int> edges = ArrangeEdges(chain);
    // Both rims are walked away from the step's vertex, so a chain that ends there is taken
    // backwards.
    if (TipAt(ioStep, which) == 1) std::ranges::reverse(edges);
    int vertex = ioStep.Vertex;
    bool isWallLeft = false;
    for (const int edge : edges) {
      TopoDS_Vertex ends[2];
      TopExp::Vertices(_Net->GetEdge(edge), ends[0], ends[1]);
      // TopExp gives the ends by the edge's own direction, which may run against the walk.
      const bool isForward = _Vertices.FindIndex(ends[0]) == vertex;
      vertex = _Vertices.FindIndex(ends[isForward ? 1 : 0]);
      StepEdge& step = ioStep.Shape.Rims[which].emplace_back(StepEdge{_Net->GetEdge(edge), -1, -1});
      for (const int border : _Net->BordersOf(edge)) {
        const FaceBorder& at = _Net->GetBorder(border);
        const bool isLeft = at.IsReversed != isForward;  // seen along the step
        // The side is read at the first edge alone: further on the wall may be another face, but
        // it stays on the same side. A border that isn't reversed lies left on a forward walk, a
        // reversed one lies left on a backward walk.
        if (edge == edges[0] && at.Face == walls[0]) isWallLeft = isLeft;
      }
      // A second pass, because the wall's side is known only after all borders of the first edge
      // have been seen.
      for (const int border : _Net->BordersOf(edge)) {
        const FaceBorder& at = _Net->GetBorder(border);
        ((at.IsReversed != isForward) == isWallLeft ? step.Wall : step.Floor) = at.Face;
      }
      // Both borders on one side, or a single border, leave either the wall or the floor at -1.
      if (step.Wall < 0 || step.Floor < 0) return false;
    }
  }
  return true;
}

// Steps that are nowhere high enough for two fillets are rounded as a whole. False when there is none.
bool SolidRounderRun::RoundLowSteps() {
  std::vector<Cluster> ready;
  std::set<int> done;
  bool isAnyChanged = false;
  for (const auto& [vertex, step] : _Steps) {
    // A low step can be listed at both its vertices. The first visit handles the whole of it, and
    // its chain in slot 0 marks it as done.
    if (step.End || !done.insert(step.Chains[0]).second) continue;
    Cluster cluster;
    for (const int which : {0, 1}) {
      Chain& chain = _Chains[step.Chains[which]];
      cluster.Chains.push_back(step.Chains[which]);
      // Both tips of each chain are marked, for the faces cover the chains from end to end.
      for (Tip& tip : chain.Tips) tip.How = Finish::Step;
    }
    if (MakeStep(vertex, cluster)) {
      ready.push_back(std::move(cluster));
      continue;
    }
    // ReadStep looks these stops up and turns the step down next time. Only a stop that is new
    // counts as a change, so a step that keeps failing can't keep the caller going.
    for (const int which : {0, 1}) {
      const Tip& tip = _Chains[step.Chains[which]].Tips[TipAt(step, which)];
      isAnyChanged = _Stops.insert({tip.Vertex, tip.Edge}).second || isAnyChanged;
    }
  }
  if (ready.empty()) return isAnyChanged;
  const TopoDS_Shape before = _Solid;
  Sew(ready);
  // IsSame compares identity, not geometry: it tells whether Sew has put another solid in place.
  // Stops hold numbers of vertices and edges, which mean nothing for a new solid.
  if (!_Solid.IsSame(before)) {
    _Stops.clear();
    _Narrow.clear();
    _Safe.clear();
  }
  return true;
}

// The ball of one chain where the step has become high enough.
BallStation SolidRounderRun::StationAt(const Step& iStep, int iWhich, BallStation iGuess) const {
  const BallContact &floor = iStep.End->Floors[iWhich], &wall = iStep.End->Wall;
  // The contact nearer to the common point on the wall is the wall's. If Point[0] is 0.1 away from
  // it and Point[1] is 2 away, the wall goes to index 0. A guess without faces puts the floor at
  // 0.
  const bool isTurned = iGuess.On[0].Face >= 0 &&
                        (iGuess.Point[0] - iStep.End->Between).Magnitude() < (iGuess.Point[1] - iStep.End->Between).Magnitude();
  iGuess.On[isTurned ? 1 : 0] = floor;
  iGuess.On[isTurned ? 0 : 1] = wall;
  iGuess.Radius = iStep.Shape.Radii[iWhich];
  // ReadStep lets no chain of varying radius through, so the ball neither grows nor shrinks here.
  iGuess.Growth = iGuess.Swell = 0;
  BallRoller(*_Net, iGuess.Radius, _Chains[iStep.Chains[iWhich]].Of.Sign).Complete(iGuess);
  return iGuess;
}

// The chain is recognised by its address, so it must be the element of _Chains itself; a copy
// would find nothing. Chains that touch no step with End get an empty station.
BallStation SolidRounderRun::StartAtStep(const Chain& iChain) const {
  for (const Tip& tip : iChain.Tips)
    if (const auto step = _Steps.find(tip.Vertex); !iChain.IsClosed && step != _Steps.end() && step->second.End)
      for (const int which : {0, 1})
        if (&_Chains[step->second.Chains[which]] == &iChain) return StationAt(step->second, which, {});
  return {};
}

// Both strips end where their balls touch the wall at one point, and each other.
bool SolidRounderRun::EndAtStep(int iVertex) {
  // Needs an entry for the vertex with End set, as End is used unchecked.
  const Step& step = _Steps.at(iVertex);
  const auto fail = [&] {
    for (const int which : {0, 1}) {
      Chain& chain = _Chains[step.Chains[which]];
      // Both chains are refused even if one alone fails, because neither strip can end here
      // without the other.
      chain.IsRefused = chain.Tips[TipAt(step, which)].IsBad = true;
    }
    return false;
  };
  TopoDS_Vertex between;
  BRep_Builder().MakeVertex(between, gp_Pnt(step.End->Between.XYZ()), 1e-7);
  for (const int which : {0, 1}) {
    Chain& chain = _Chains[step.Chains[which]];
    const gp_Vec centre = step.End->Centres[which];
    StripSpot spot, dummy;
    const std::vector<StripSpot> at{{0, 0, 0, centre}, {0, 0, 1, centre + gp_Vec(1e-9 * chain.Radius, 0, 0)}};
    // With radius 10, spots within 20 of the centre are searched and the way must pass it within
    // 0.5. Otherwise the rolled ball isn't the one the step was measured with.
    if (NearestSpots(SpotsNear(chain.Way, centre, 2 * chain.Radius), at, spot, dummy) > 0.05 * chain.Radius) return fail();
    const BallStation station = StationAt(step, which, chain.Way.Patches[spot.Patch].Stations[spot.Interval]);
    if (!station.IsGood() || !EndWay(chain, TipAt(step, which), {spot.Patch, spot.Interval, station})) return fail();
    const int wall =
        (station.Point[0] - step.End->Between).Magnitude() < (station.Point[1] - step.End->Between).Magnitude() ? 0 : 1;
    // Both strips get the same vertex as their corner on the wall, which is what joins them there.
    chain.Tips[TipAt(step, which)].End.Corners[wall] = between;
  }
  return true;
}

// What lies between both strips and the vertex, or between both vertices.
bool SolidRounderRun::MakeStep(int iVertex, Cluster& ioCluster) const {
  const Step& step = _Steps.at(iVertex);
  TopoDS_Edge sections[2];
  for (const int which : {0, 1})
    if (step.End) sections[which] = _Chains[step.Chains[which]].Tips[TipAt(step, which)].End.Edge;
  const StepFaces faces = MakeStepFaces(*_Net, step.Shape, step.End ? &*step.End : nullptr, sections);
  double length = 0;
  for (const int which : {0, 1}) {
    // The cluster may already hold the first face by now, so on false the caller has to drop it,
    // as RoundLowSteps does.
    if (faces.Faces[which].IsNull()) return false;
    const StepEdge& rim = step.Shape.Rims[which][0];
    const TopoDS_Shape &wall = _Net->GetFace(rim.Wall).Face, &floor = _Net->GetFace(rim.Floor).Face;
    ioCluster.Faces.push_back(faces.Faces[which]);
    ioCluster.New.push_back({faces.Faces[which], {floor, wall}});
    ioCluster.New.push_back({faces.Tracks[which], {floor}, 1});
    length += LengthOf(_Chains[step.Chains[which]]);
  }
  // Radii 1 and 2 on two chains of length 10 allow 0.1 * 20 * 9 = 18 more volume.
  const double size = step.Shape.Radii[0] + step.Shape.Radii[1];
  ioCluster.Slack += 0.1 * length * size * size;  // both balls nearly make up for each other
  return true;
}
