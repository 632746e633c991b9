/*
 * Removes pairs of opposite faces that pass each other when the skin moves, and mends the borders
 * of the faces around them. Work starts either at a vertex, from two opposed faces that share an
 * edge, or from a search over pairs of planes. The first way joins edges pair by pair until the
 * two faces border on nothing but each other. Where that fails, and in the second way, one plane
 * hands its border over to the other. Either way, vertices left without edges are marked dead at
 * the end.
 */
#include <BRepTopAdaptor_FClass2d.hxx>
#include <algorithm>
#include <cmath>

#include "offset/MovedSkin.h"

// A thin wall whose sides pass each other has gone: once its top has been drawn together both sides share an edge, though they
// look in opposite directions. From there on they close like a zip, down to the faces on which the wall stands.

namespace {

// For unit normals this lets the faces be about 8 degrees off from exactly opposite.
constexpr double OppositeWalls = -0.99;  // product of two normals
// With a _Reach of 2 the far ends of two edges must lie less than 5 apart.
constexpr double WidestGap = 2.5;        // between edges that come together, in ways

}  // namespace

bool MovedSkin::CloseWallAt(int iVertex) {
  for (const int number : EdgesAt(iVertex)) {
    const MovedEdge& edge = Edges[number];
    const int first = edge.Sides[0].Face, second = edge.Sides[1].Face;
    if (edge.IsPole || second < 0 || first == second || Faces[first].IsVanishing || Faces[second].IsVanishing) continue;
    const auto normalOn = [&](const MovedSide& iSide) { return Faces[iSide.Face].Sheet.Normal(iSide.At(0.5)); };
    if (normalOn(edge.Sides[0]) * normalOn(edge.Sides[1]) > OppositeWalls) continue;
    // Closing can fail after some edges are already joined, so it runs on a copy, and this skin
    // changes only on success.
    MovedSkin trial(*this);
    if (!trial.CloseWall(first, second)) {
      trial = *this;
      if (!trial.PierceFace(first, second) && !trial.PierceFace(second, first)) continue;
    }
    *this = trial;
    // The loop can't go on, since edge refers into the skin that was just replaced.
    return true;
  }
  return false;
}

bool MovedSkin::CloseWall(int iFirst, int iSecond) {
  // Stops when no pair is left or when Zip declines one. The edges of a declined pair are still
  // unshared, so the check below then returns false.
  while (ZipFrom(iFirst, iSecond)) {
  }
  const auto isShared = [&](const MovedUse& iUse) {
    const MovedSide(&sides)[2] = Edges[iUse.Edge].Sides;
    return std::min(sides[0].Face, sides[1].Face) == std::min(iFirst, iSecond) &&
           std::max(sides[0].Face, sides[1].Face) == std::max(iFirst, iSecond);
  };
  std::vector<int> shared;
  for (const int face : {iFirst, iSecond})
    for (const auto& loop : Faces[face].Loops)
      for (const MovedUse& use : loop) {
        if (!isShared(use)) return false;
        shared.push_back(use.Edge);
      }
  for (const int edge : shared) DropEdge(edge);
  for (int vertex = 0; vertex < std::ssize(Vertices); vertex++)
    if (!Vertices[vertex].IsDead) Vertices[vertex].IsDead = EdgesAt(vertex).empty();
  return true;
}

// Brings two edges together that begin in one vertex and run side by side, one on each face.
bool MovedSkin::ZipFrom(int iFirst, int iSecond) {
  const auto isOnlyOf = [&](int iEdge, int iFace, int iOther) {
    const MovedSide(&sides)[2] = Edges[iEdge].Sides;
    return (sides[0].Face == iFace || sides[1].Face == iFace) && sides[0].Face != iOther && sides[1].Face != iOther;
  };
  // The comparison serves as an index: 1 if the vertex is the edge's start, otherwise 0. Distances
  // are taken between the places before the move.
  const auto farEnd = [&](int iEdge, int iVertex) { return Vertices[Edges[iEdge].Ends[Edges[iEdge].Ends[0] == iVertex]].Old; };
  for (const auto& loop : Faces[iFirst].Loops)
    for (const MovedUse& use : loop) {
      if (!isOnlyOf(use.Edge, iFirst, iSecond)) continue;
      for (const int vertex : Edges[use.Edge].Ends) {
        int beside = -1;
        double least = WidestGap * _Reach;
        for (const int other : EdgesAt(vertex))
          if (const double gap = (farEnd(other, vertex) - farEnd(use.Edge, vertex)).Modulus();
              gap < least && isOnlyOf(other, iSecond, iFirst)) {
            beside = other;
            least = gap;
          }
        // Zip changes the loops being walked here, so its answer is passed on at once and the next
        // pair is searched from the beginning.
        if (beside >= 0) return Zip(vertex, iFirst, use.Edge, iSecond, beside);
      }
    }
  return false;
}

bool MovedSkin::Zip(int iVertex, int iFirst, int iKept, int iSecond, int iGone) {
  MovedEdge &kept = Edges[iKept], &gone = Edges[iGone];
  if (kept.IsPole || gone.IsPole) return false;
  const int endOfKept = kept.Ends[kept.Ends[0] == iVertex], endOfGone = gone.Ends[gone.Ends[0] == iVertex];
  // Must come before the ends are compared below: two edges that both end in iVertex have the same
  // start only once their far ends are one vertex.
  JoinVertices(endOfKept, endOfGone);
  const int sideOfKept = kept.Sides[0].Face == iFirst ? 0 : 1, sideOfGone = gone.Sides[0].Face == iSecond ? 0 : 1;
  const int neighbour = kept.Sides[1 - sideOfKept].Face;
  // Both edges border on the same third face, so there they become one.
  if (neighbour >= 0 && neighbour == gone.Sides[1 - sideOfGone].Face) {
    UniteEdges(neighbour, iKept, iGone);
    return true;
  }
  // Two faces on which the wall stood meet.
  const MovedSide beyond = gone.Sides[1 - sideOfGone];
  if (neighbour < 0 || beyond.Face < 0) return false;
  // The edges now share both ends, so different starts mean that they run in opposite directions.
  const bool isTurned = kept.Ends[0] != gone.Ends[0];
  for (auto& loop : Faces[beyond.Face].Loops)
    for (MovedUse& use : loop)
      if (use.Edge == iGone) use = {iKept, use.IsForward != isTurned};
  // The wall's faces lose this pair, and the kept edge from now on parts the two faces beyond.
  for (const auto& [face, edge] : {std::pair(iFirst, iKept), std::pair(iSecond, iGone)})
    for (auto& loop : Faces[face].Loops)
      std::erase_if(loop, [number = edge](const MovedUse& iUse) { return iUse.Edge == number; });
  kept.Sides[sideOfKept] = beyond;
  if (isTurned) kept.Sides[sideOfKept].IsTurned = !beyond.IsTurned;
  kept.Old.insert(kept.Old.end(), gone.Old.begin(), gone.Old.end());
  gone.IsDead = true;
  Classify(kept);
  _Star.clear();
  return true;
}

// Where the floor of a pocket passes the face behind it, the pocket becomes a hole in that face; where a boss reaches the face
// before it, it grows together with it. Either way the smaller face goes, and its border cuts the larger one.
bool MovedSkin::PierceAnyFace() {
  // Each pair is tried in both orders, since HavePassed doesn't tell which face is the smaller
  // one; IsOver decides that.
  for (int large = 0; large < std::ssize(Faces); large++)
    for (int small = 0; small < std::ssize(Faces); small++)
      if (HavePassed(large, small) && PierceFace(large, small)) return true;
  return false;
}

// Planes that look in opposite directions, on their way.
bool MovedSkin::HavePassed(int iFirst, int iSecond) const {
  const MovedFace &first = Faces[iFirst], &second = Faces[iSecond];
  if (first.IsDead || second.IsDead || first.Sheet.Type() != GeomAbs_Plane || second.Sheet.Type() != GeomAbs_Plane) return false;
  const gp_XYZ normal = first.Sheet.Normal(first.Sheet.Middle);
  if (normal * second.Sheet.Normal(second.Sheet.Middle) > OppositeWalls) return false;
  // Signed distance along the first normal. As the normals are opposed, both moves lessen it: 3
  // apart with moves of 2 and 2 gives -1, so they have passed. Behind each other, -3 with moves of
  // -2 and -2 gives 1. Faces that just meet give 0 and don't count.
  const double before = (second.Sheet.Value(second.Sheet.Middle) - first.Sheet.Value(first.Sheet.Middle)) * normal;
  const double after = before - first.Sheet.Move - second.Sheet.Move;
  return before * after < 0;
}

bool MovedSkin::IsOver(int iSmall, int iLarge) const {
  const MovedFace& large = Faces[iLarge];
  if (large.IsRecognised) return false;  // its border is known in other parameters
  BRepTopAdaptor_FClass2d border(large.Old, 1e-7);
  return std::ranges::all_of(Faces[iSmall].Loops, [&](const auto& iLoop) {
    return std::ranges::all_of(iLoop, [&](const MovedUse& iUse) {
      const MovedEdge& edge = Edges[iUse.Edge];
      if (edge.IsPole || edge.Sides[0].Face == iLarge || edge.Sides[1].Face == iLarge) return true;
      // Only the start and the middle of each edge are tested, and a point on the border itself
      // doesn't count as inside.
      return std::ranges::all_of(std::array{0., 0.5}, [&](double iRatio) {
        gp_XY place = large.Sheet.Middle;
        large.Sheet.FindFoot(OnGuide(edge, edge.First + iRatio * (edge.Last - edge.First)).Point, place);
        return border.Perform(gp_Pnt2d(place)) == TopAbs_IN;
      });
    });
  });
}

bool MovedSkin::PierceFace(int iLarge, int iSmall) {
  if (!HavePassed(iLarge, iSmall) || !IsOver(iSmall, iLarge)) return false;
  const auto isShared = [&](const MovedUse& iUse) {
    return Edges[iUse.Edge].Sides[0].Face == iLarge || Edges[iUse.Edge].Sides[1].Face == iLarge;
  };
  MovedFace &large = Faces[iLarge], &small = Faces[iSmall];
  std::vector<int> shared;
  for (std::vector<MovedUse> loop : small.Loops) {
    if (std::ranges::any_of(loop, isShared)) {
      // A loop must lie wholly on the large face or not at all; a mixed one can't be handed over.
      if (!std::ranges::all_of(loop, isShared)) return false;
      for (const MovedUse& use : loop) shared.push_back(use.Edge);
      continue;
    }
    for (MovedUse& use : loop) {
      MovedEdge& edge = Edges[use.Edge];
      MovedSide& side = edge.Sides[edge.Sides[0].Face == iSmall ? 0 : 1];
      side.Face = iLarge;
      // The side takes its range from the edge itself, so it runs the same way as the edge.
      side.IsTurned = false;
      side.First = edge.First;
      side.Last = edge.Last;
      side.Curve = LayOnSheet(large.Sheet, edge, side);
      Classify(edge);
      for (const int end : {0, 1}) {
        MovedVertex& vertex = Vertices[edge.Ends[end]];
        vertex.Places.erase(iSmall);
        vertex.Places.emplace(iLarge, side.At(end));
        vertex.IsStale = true;
      }
    }
    // The surfaces face different ways, so the loop has to run backwards: a, b, c, all forward,
    // become c, b, a, all reversed.
    if (large.Sheet.Side != small.Sheet.Side) {
      std::ranges::reverse(loop);
      for (MovedUse& use : loop) use.IsForward = !use.IsForward;
    }
    large.Loops.push_back(loop);
  }
  for (const int edge : shared) DropEdge(edge);
  // Dropping the shared edges can leave loops empty, and MakeFaces would build a wire without
  // edges from each.
  std::erase_if(large.Loops, [](const auto& iLoop) { return iLoop.empty(); });
  small.Loops.clear();
  small.IsDead = true;
  _Star.clear();
  for (int vertex = 0; vertex < std::ssize(Vertices); vertex++)
    if (!Vertices[vertex].IsDead) Vertices[vertex].IsDead = EdgesAt(vertex).empty();
  return true;
}
