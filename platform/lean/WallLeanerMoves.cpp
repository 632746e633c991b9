/*
 * Gives walls of a solid new, leaning surfaces and carries what is known of its faces from one
 * solid to the next. Lean finds a surface for the walls, gathers the faces that must go along, and
 * then tries a move in place, one with following rounds and one of bared walls; LeanOnWedges puts
 * the walls on wedges instead. Candidates come from _Moves and count only if they have a shape and
 * IsOpen agrees. Accept then replaces the solid, the walls and the sets of faces together, since
 * they have to speak of the same solid.
 */
#include <BRepAdaptor_Surface.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Standard_Failure.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/WallLeaner.h"

bool WallLeaner::LeanOnWedges(const Group& iGroup, bool iIsKnown) {
  if (!_Way.MayUseWedges) return false;
  // A single wall marked as hurried gets the widest limit at once, as a known one does. Others
  // begin with FewSteps.
  const bool isHurried = iGroup.Walls.size() == 1 && _Hurried.contains(iGroup.Walls[0]);
  const double mostSteps = iIsKnown || isHurried ? WidestSteps : FewSteps;
  std::vector<NewSurface> surfaces;
  for (const int wall : iGroup.Walls) {
    const auto& [face, profile] = _Walls[wall];
    // Such walls are left out and the rest of the group goes on. If none is left, surfaces stays
    // empty and the method gives up before trying.
    if (face.IsNull() || _WithoutGround.contains(wall)) continue;
    const DraftWay::Span span = FindSpan(face, [&](const gp_Pnt& iPoint) { return profile.HeightOf(iPoint); });
    surfaces.push_back({face, profile.LeanFrom(iGroup.Pivot, span.Low, span.High, iGroup.Walls.size() > 1)});
    if (surfaces.back().Surface.IsNull()) return false;
  }
  // It takes long: the more walls have failed and still stand, the larger one must be that isn't known to lean.
  // Small free-form ones, as the strokes of letters, take the longest: the engine looks for common points with the old wall.
  // Where matter is removed it takes much less than where it is added.
  constexpr double leastFree = 0.01, growth = 1.5;
  const double least = _Sign < 0 ? 5e-4 : 0.002;
  const bool isFree = std::ranges::any_of(
      surfaces, [](const NewSurface& iWall) { return GeomAdaptor_Surface(iWall.Surface).GetType() >= GeomAbs_BezierSurface; });
  double area = 0, all = 0;
  for (const NewSurface& wall : surfaces) area += AreaOf(wall.Face);
  for (const Wall& wall : _Walls)
    if (!wall.Face.IsNull()) all += AreaOf(wall.Face);
  // Failed walls that have leaned since no longer raise the hurdle. With three still standing and
  // matter added, an unknown wall needs 0.002 * 1.5^3 = 0.00675 of the area of all walls.
  const auto failures = std::ranges::count_if(_FailedWedges, [this](int iWall) { return !HaveLeaned({iWall}); });
  if (surfaces.empty() || (isFree && area < leastFree * all) || (!iIsKnown && area < least * std::pow(growth, failures) * all))
    return false;
  // Entered before the outcome is known, under the group's first wall alone. Should it lean, the
  // count above leaves it out later.
  _FailedWedges.insert(iGroup.Walls[0]);
  const auto leanOn = [&](const Resurfaced& iMoved) {
    if (iMoved.Shape.IsNull() || !IsOpen(surfaces, iMoved)) return false;
    Accept(surfaces, {}, iMoved);
    return true;
  };
  // Straight ones take a small part of the time, and above a parting they do oftener. Others may leave less beside the wall
  // that something covers.
  constexpr double narrow = 0.01;
  // This may exchange the surfaces for equal ones of an earlier call, so it has to come before the
  // moves that use them with these tries.
  WedgeTries& wedges = _Moves.FindTries(_Walls, surfaces);
  const Resurfaced straight = _Way.IsAdding() && _IsAboveParting
                                  ? _Moves.MoveOnStraightWedges(_Walls, surfaces, std::max(mostSteps, narrow), wedges)
                                  : Resurfaced();
  // Taken at once only with few steps and with open new faces or many free forms around. Otherwise
  // it stays in hand for the last line, behind the usual wedges.
  if (straight.Steps <= FewSteps && !straight.Shape.IsNull() &&
      (AreNewFacesOpen(straight) || _Moves.LieAmongFreeForms(_Walls, surfaces)) && leanOn(straight))
    return true;
  const Resurfaced moved = _Moves.MoveOnWedges(_Walls, surfaces, mostSteps, wedges);
  if ((moved.HasWideSteps || straight.HasWideSteps) && iGroup.Walls.size() == 1) {
    _Stepped.push_back(iGroup);
    _Waiting.insert(iGroup.Walls[0]);
  }
  // The first one accepted ends the chain. That matters, as Accept changes _Walls while the
  // surfaces still hold faces of the former solid.
  return leanOn(moved) || leanOn(straight) || leanOn(_Moves.MoveOnWedgesToFloor(_Walls, surfaces, mostSteps));
}

// The first pass has to come first: it sets _HasWideRims, which decides whether a second one that
// covers the rims is worth it.
bool WallLeaner::Lean(std::span<const Group> iGroups) { return Lean(iGroups, false) || (_HasWideRims && Lean(iGroups, true)); }

bool WallLeaner::Lean(std::span<const Group> iGroups, bool iCoversRims, bool iIsTrial) {
  _HasWideRims = false;
  if (std::ranges::any_of(iGroups, [this](const Group& iGroup) {
        return std::ranges::any_of(iGroup.Walls, [this](int iWall) { return _Wedged.Contains(_Walls[iWall].Face); });
      }))
    return false;
  std::vector<NewSurface> surfaces;
  // Holds the walls of all groups before faces are gathered, so that none of them is taken for a
  // neighbour and given the surface of another wall. Later it keeps faces from entering twice.
  TopTools_MapOfShape known;
  for (const Group& group : iGroups)
    for (const int wall : group.Walls)
      if (!_Walls[wall].Face.IsNull()) known.Add(_Walls[wall].Face);  // else others have passed it
  double reach = 0;
  for (const Group& group : iGroups)
    for (const int wall : group.Walls) {
      const auto& [face, profile] = _Walls[wall];
      if (face.IsNull() || _WithoutGround.contains(wall)) continue;
      const DraftWay::Span span = FindSpan(face, [&](const gp_Pnt& iPoint) { return profile.HeightOf(iPoint); });
      const Handle(Geom_Surface) surface = profile.LeanFrom(group.Pivot, span.Low, span.High, group.Walls.size() > 1);
      if (surface.IsNull()) return false;
      reach = std::max(reach, FindSpan(face, [&](const gp_Pnt& iPoint) { return profile.WayOf(iPoint, group.Pivot); }).High);
      const std::size_t first = surfaces.size();
      surfaces.push_back({face, surface});
      for (const TopoDS_Shape& rim : _Walls.FindWideRims(_Walls[wall])) {
        if (known.Contains(rim) || _Kept.Contains(rim)) continue;
        _HasWideRims = true;
        if (iCoversRims && known.Add(rim)) surfaces.push_back({rim, surface});
      }
      // The list grows while it is walked, so that faces taken along bring their own neighbours.
      // Hence the index, and the copy of the face: push_back may move the elements while its edges
      // are being visited.
      for (std::size_t k = first; k < surfaces.size(); ++k)
        VisitEdges(TopoDS_Shape(surfaces[k].Face), [&](const TopoDS_Edge& iEdge) {
          for (const TopoDS_Shape& next : _Walls.GetMaps().OfEdge.FindFromKey(iEdge)) {
            if (known.Contains(next) || _Kept.Contains(next)) continue;
            if (!(_Walls.IsPassed(next, profile, group.Pivot) && StandingWalls::IsBefore(next, _Walls[wall], reach))) {
              // A face that isn't passed may still come along if it would be left behind, but only
              // directly beside the wall (k == first), not beside faces that were themselves taken
              // along.
              if (k != first || !_Walls.IsLeftBehind(next, iEdge, _Walls[wall], group.Pivot)) continue;
              if (_Sign > 0 && !iCoversRims && StandingWalls::IsMouth(iEdge, face)) {
                _HasWideRims = true;  // the round follows, if it can
                continue;
              }
            }
            known.Add(next);
            surfaces.push_back({next, surface});
          }
        });
    }
  if (reach < Near || (_Sign < 0 && PassHollows(iGroups, surfaces, reach))) return false;
  if (iIsTrial) return Move(surfaces, {}, reach, true);
  // Cleared so that the test below sees only what these moves find. The former value comes back if
  // they all fail.
  const bool wasHidden = std::exchange(_IsHidden, false);
  if (Move(surfaces, {}, reach) || MoveWithRounds(surfaces, reach)) return true;
  // Without what stands on them walls come to the same places, where something hides them. Countersinks had better come back
  // than be covered, so that many walls are bared for them, too.
  const bool mayBeBare = iGroups.size() == 1 || (_HasWideRims && !iCoversRims);
  if (!_IsHidden && mayBeBare && MoveBareWalls(surfaces, {}, reach)) return true;
  _IsHidden = _IsHidden || wasHidden;
  return false;
}

bool WallLeaner::PassHollows(std::span<const Group> iGroups, const std::vector<NewSurface>& iSurfaces, double iReach) {
  std::vector<TopoDS_Shape> moving;
  for (const NewSurface& each : iSurfaces) moving.push_back(each.Face);
  _Walls.AddNeighbours(moving);
  TopTools_MapOfShape changing;
  for (const TopoDS_Shape& face : moving) changing.Add(face);
  bool hasAny = false;
  // Goes on after the first hit, so that each wall that passes a hollow gets into _Blamed.
  for (const Group& group : iGroups)
    for (const int wall : group.Walls)
      if (!_Walls[wall].Face.IsNull() && _Walls.PassesHollow(_Walls[wall], group.Pivot, changing, iReach)) {
        _Blamed.Add(_Walls[wall].Face);
        hasAny = true;
      }
  return hasAny;
}

std::vector<NewSurface> WallLeaner::WithRounds(std::vector<NewSurface> iSurfaces, const FollowingRounds& iRounds) {
  iSurfaces.insert(iSurfaces.end(), iRounds.Rounds.begin(), iRounds.Rounds.end());
  return iSurfaces;
}

// The rounds move along with the walls, but IsOpen and the leaning faces are about iSurfaces
// alone.
bool WallLeaner::MoveBareWalls(const std::vector<NewSurface>& iSurfaces, const FollowingRounds& iRounds, double iReach) {
  const std::vector<NewSurface> all = WithRounds(iSurfaces, iRounds);
  const Resurfaced moved = _Moves.MoveBareWalls(_Walls, all, iReach, iRounds.Borders);
  if (moved.Shape.IsNull() || !IsOpen(iSurfaces, moved)) return false;
  Accept(iSurfaces, iRounds, moved);
  return true;
}

bool WallLeaner::IsOtherWall(const TopoDS_Shape& iRound) const {
  constexpr double most = 0.1;  // rounds between a wall and what is level lean too little beside the wall alone
  if (std::ranges::any_of(_Walls, [&](const Wall& iWall) { return iWall.Face.IsSame(iRound); })) return false;
  int all = 0, steep = 0;
  // Counts the places whose normal is nearly square to the pull. Of 30 places 4 steep ones make it
  // another wall, 3 don't, and without places the answer is no.
  AnyPlace(TopoDS::Face(iRound), [&](const gp_Pnt&, const gp_Vec& iNormal) {
    ++all;
    if (std::abs(iNormal * _Way.Pull) < _Way.Sine - LeastRise) ++steep;
    return false;
  });
  return steep > most * all;
}

bool WallLeaner::MoveWithRounds(const std::vector<NewSurface>& iSurfaces, double iReach) {
  TopTools_MapOfShape kept = _Kept;
  // Unless walls may follow, they are kept like the faces in _Kept, so that rounds can't draw them
  // along.
  if (!_MayWallsFollow)
    for (const Wall& wall : _Walls)
      if (!wall.Face.IsNull()) kept.Add(wall.Face);
  try {
    const FollowingRounds rounds = FollowWithRounds(_Walls.GetMaps(), iSurfaces, kept, iReach);
    // Where it has to be exact, a round that is a wall itself forbids the move. A trial still
    // finds out whether it could have leant, unless that is known already.
    if (_IsExact && std::ranges::any_of(rounds.Rounds, [this](const NewSurface& iRound) { return IsOtherWall(iRound.Face); })) {
      _HasLeftWalls = true;
      _CouldLean = _CouldLean || Move(iSurfaces, rounds, iReach, true);
      return false;
    }
    // Without rounds the moves would be the ones Lean tries itself.
    return !rounds.Rounds.empty() && (Move(iSurfaces, rounds, iReach) || MoveBareWalls(iSurfaces, rounds, iReach));
  } catch (const Standard_Failure&) {
    return false;
  }
}

bool WallLeaner::Move(const std::vector<NewSurface>& iSurfaces, const FollowingRounds& iRounds, double iReach, bool iIsTrial) {
  const std::vector<NewSurface> all = WithRounds(iSurfaces, iRounds);
  const Resurfaced moved = _Moves.MoveInPlace(_Walls, all, iReach, iRounds.Borders, _LeavesCorners);
  // The first move to find _Blamed empty fills it, even a trial. Later ones leave it alone.
  if (_Blamed.IsEmpty()) _Blamed = WithPassed(moved.Blamed, all);
  if (moved.Shape.IsNull() || !IsOpen(iSurfaces, moved)) return false;
  if (!iIsTrial) Accept(iSurfaces, iRounds, moved);
  return true;
}

void WallLeaner::Accept(const std::vector<NewSurface>& iSurfaces, const FollowingRounds& iRounds, const Resurfaced& iMoved) {
  // Each set is translated by the images of this move, and the new walls join the former leaning
  // faces. This needs the old sets, so they are replaced only after their images are found.
  TopTools_MapOfShape leaning = ImagesOf(FacesOf(iSurfaces), iMoved.Images);
  leaning.Unite(ImagesOf(_Result.Leaning, iMoved.Images));
  FollowImages(_Result.Images, iMoved.Images);
  _Result.Leaning = leaning;
  _Result.Rounds = ImagesOf(_Result.Rounds, iMoved.Images);
  _Result.Rounds.Unite(ImagesOf(FacesOf(iRounds.Rounds), iMoved.Images));
  // A round that has become a leaning face counts as leaning only.
  _Result.Rounds.Subtract(_Result.Leaning);
  _Kept = ImagesOf(_Kept, iMoved.Images);
  _Wedged = ImagesOf(_Wedged, iMoved.Images);
  _Shaded = ImagesOf(WithPassed(_Shaded, iSurfaces), iMoved.Images);
  _Shaded.Unite(_Grazed);
  _Result.Shape = iMoved.Shape;
  // From here on the walls belong to the new solid. Surfaces gathered before name old faces, so
  // callers return after this.
  _Walls.Follow(iMoved.Shape, iMoved.Images);
}
