/*
 * Turns steep plane walls as a whole to the wanted angle, together with the faces that go on from
 * them, and drafts islands of walls as solids of their own. A turn starts in FindNear, which
 * gathers the neighbours, goes through FindTurned, which remembers earlier results, and is judged
 * in Turn before anything is changed. Turned walls and islands both end in Follow, which the
 * strips use as well: it replaces the solid and carries the sets of faces over to it. Walls of
 * treated islands go into _Settled, by which HangStrips passes them over.
 */
#include "lean/MouldDrafter.h"

#include <BRepAdaptor_Surface.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/MouldDraft.h"
#include "lean/MouldIslands.h"
#include "lean/MouldSkin.h"
#include "lean/TurnedWall.h"
#include "lean/WallProfile.h"
#include "lean/WallRim.h"

static bool EveryFace(const TopoDS_Shape& /*face*/) { return true; }

// Groups walls that share edges. The first wall given is the first of the first group, which
// TurnWithNeighbours relies on.
std::vector<Walls> MouldDrafter::Connect(const Walls& iWalls, bool iOnlySmoothly) {
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopTools_IndexedMapOfShape faces;
  for (const TopoDS_Face& wall : iWalls) {
    faces.Add(wall);
    TopExp::MapShapesAndAncestors(wall, TopAbs_EDGE, TopAbs_FACE, owners);
  }
  const auto normalAt = [](const TopoDS_Shape& iEdge, const TopoDS_Shape& iFace) {
    for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
      if (edge.Current().IsSame(iEdge))
        if (const auto border = BorderAt(TopoDS::Edge(edge.Current()), TopoDS::Face(iFace), 0.5)) return border->Normal;
    // Without a border the normal is null, the product below is 0 and the edge counts as smooth.
    return gp_Vec();
  };
  // This is the sine of the angle between the normals, about 0.6 degrees. Walls that meet at 2
  // degrees give 0.035 and stay apart.
  constexpr double smooth = 0.01;
  std::vector<char> isDone(faces.Extent() + 1);
  std::vector<Walls> groups;
  for (int first = 1; first <= faces.Extent(); ++first) {
    if (isDone[first]) continue;
    isDone[first] = 1;
    Walls group{TopoDS::Face(faces(first))};
    // The group grows while it's walked through, so it has to be done by index, as an iterator
    // wouldn't outlast the appending.
    for (std::size_t k = 0; k < group.size(); ++k)
      for (TopExp_Explorer edge(group[k], TopAbs_EDGE); edge.More(); edge.Next())
        for (const TopoDS_Shape& face : owners.FindFromKey(edge.Current())) {
          const int next = faces.FindIndex(face);
          if (isDone[next]) continue;
          if (iOnlySmoothly && (normalAt(edge.Current(), group[k]) ^ normalAt(edge.Current(), face)).Magnitude() >= smooth)
            continue;
          isDone[next] = 1;
          group.push_back(TopoDS::Face(faces(next)));
        }
    groups.push_back(group);
  }
  return groups;
}

// Drafts islands in rounds until fewer than iLeast are found. This must be at least 1, as no
// number of islands is below 0 and the loop would go on.
void MouldDrafter::DraftIslands(std::size_t iLeast) {
  const int most = _AllWalls.Extent();
  for (TopTools_MapOfShape open = _AllWalls;;) {
    const std::vector<MouldIsland> islands = FindMouldIslands(_Shape, _Request.Pull, _Request.Angle, {_AllWalls, open, most});
    if (islands.size() < iLeast) return;
    MouldIslandExchange exchange(_Shape);
    TopTools_MapOfShape treated;
    for (const MouldIsland& island : islands) {
      // The faces leave the open set before anything is tried, so an island that is skipped or
      // fails isn't taken up again in the next round.
      for (const TopoDS_Face& face : island.Faces) open.Remove(face);
      if (!_Parting.IsNull() &&
          !std::ranges::all_of(island.Faces, [this](const TopoDS_Face& iFace) { return IsAboveParting(iFace); }))
        continue;
      MouldDraftRequest request{_Request.Pull, _Request.Angle, _Request.IsAdding};
      for (TopExp_Explorer face(island.Alone, TopAbs_FACE); face.More(); face.Next())
        if (!_AllWalls.Contains(face.Current())) request.Kept.push_back(TopoDS::Face(face.Current()));
      try {
        const MouldDraft draft = DraftWalls(island.Alone, request);
        // A null shape also counts as treated, with nothing to exchange. After a failure the walls
        // stay unsettled and are left for the strips.
        if (draft.Shape.IsNull() || exchange.Put(island, draft))
          for (const TopoDS_Face& face : island.Faces) treated.Add(face);
      } catch (const DraftFailure&) {
      } catch (const Standard_Failure&) {
      }
    }
    if (!exchange.GetLeaning().IsEmpty()) {
      const TopoDS_Shape solid = exchange.MakeSolid();
      Follow(solid, exchange.GetImages(), exchange.GetLeaning());
    }
    // The treated faces belong to the solid from before the exchange, so they are followed into
    // the new one. Only those that still count as walls are settled.
    treated = ImagesOf(treated, exchange.GetImages());
    treated.Intersect(_AllWalls);
    _Settled.Unite(treated);
  }
}

std::vector<MouldDrafter::Wall> MouldDrafter::FindPlanesToTurn() const {
  std::vector<Wall> walls;
  Overhangs overhangs(_Shape, _Request.Pull, *_FacesForLines);
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face face = TopoDS::Face(each.Current());
    if (_AllWalls.Contains(face) && IsSteepPlane(face) && overhangs.LeaveOpen(face, _Request.IsAdding ? MostCovered() : 0.5))
      walls.push_back({AreaOf(face), face});
  }
  // The largest come first, and walls of equal area keep their order in the solid.
  std::ranges::stable_sort(walls, std::greater(), &Wall::Area);
  return walls;
}

bool MouldDrafter::IsSteepPlane(const TopoDS_Face& iFace) const {
  // The sine of the angle between plane and pull, about 11.5 degrees. A wall at 10 degrees gives
  // 0.17 and passes, one at 15 gives 0.26 and doesn't. The sign is dropped, as the axis doesn't
  // follow the orientation of the face.
  constexpr double steepest = 0.2;
  const BRepAdaptor_Surface surface(iFace, false);
  return surface.GetType() == GeomAbs_Plane && std::abs(gp_Vec(surface.Plane().Axis().Direction()) * _Way.Pull) < steepest;
}

std::vector<TopoDS_Face> MouldDrafter::FindPieces(const TopoDS_Face& iWall) const {
  std::vector<TopoDS_Face> pieces;
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next())
    if (each.Current().IsSame(iWall) || (_SinceTurns.IsBound(iWall) && _SinceTurns.Find(iWall).Contains(each.Current())))
      pieces.push_back(TopoDS::Face(each.Current()));
  return pieces;
}

// A result is known only for the same solid and the same neighbours in the same order. FindNear
// gathers them in the order of the solid, so equal questions give equal lists.
TurnedWall MouldDrafter::FindTurned(const TopoDS_Face& iWall) {
  const Walls near = FindNear(iWall);
  const auto isSame = [](const TopoDS_Face& iFirst, const TopoDS_Face& iSecond) { return iFirst.IsEqual(iSecond); };
  auto& known = _Memory->Turns;
  const auto turn = std::ranges::find_if(
      known, [&](const auto& iOne) { return iOne.Solid.IsEqual(_Shape) && std::ranges::equal(iOne.Made.Near, near, isSame); });
  if (turn != known.end()) return turn->Made.Turned;
  known.push_back({_Shape, {near, {}}});  // should it fail, nothing comes of it next time either
  return known.back().Made.Turned = TurnWithNeighbours(near);
}

double MouldDrafter::FindWrongBeside(const TurnedWall& iTurned, const MouldSkin::Choice& iIsExact) {
  // So large that a missing solid loses any comparison and fails any test for 0.
  if (iTurned.Shape.IsNull()) return 1e300;
  TopTools_MapOfShape rounds = ImagesOf(_Rounds, iTurned.Images);
  rounds.Unite(iTurned.Sides);
  // Rounds from earlier turns and the new sides are handed over along with the faces of the
  // present solid, so that they are part of what the skin compares with.
  return _Skin.FindWrongArea(iTurned.Shape, WithFaces(_Shape, rounds), iIsExact);
}

// What may go on smoothly from a wall, which comes first.
Walls MouldDrafter::FindNear(const TopoDS_Face& iWall) const {
  gp_Vec normal;
  // The last border visited decides, which is enough for a plane wall, since its normal is the
  // same everywhere.
  gp_Pnt place;
  VisitBorders(iWall, [&](const WallBorder& iBorder) {
    normal = iBorder.Normal;
    place = iBorder.Point;
  });
  Walls near{iWall};
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face face = TopoDS::Face(each.Current());
    if (face.IsSame(iWall) || _Kept.Contains(face) || _Leaning.Contains(face)) continue;
    double least = 1, most = -1, rise = 0;
    VisitBorders(face, [&](const WallBorder& iBorder) {
      least = std::min(least, iBorder.Normal * normal);
      most = std::max(most, iBorder.Normal * normal);
      rise += normal * gp_Vec(place, iBorder.Point);
    });
    // Passes faces that nowhere turn away from the wall and somewhere come within 60 degrees of
    // its normal. A quarter round beside it runs from 1 to 0 and passes, while a face square to
    // the wall has 0 throughout and doesn't.
    if (least < -1e-3 || most < 0.5) continue;
    // The new place depends on walls alone, but it may cover other faces too. A round corner lies too far behind it.
    const bool isCovered = _Request.IsAdding ? rise > 1e-5 : rise < -1e-5;
    if (isCovered ? IsAboveParting(face) : _AllWalls.Contains(face) && least > 0.5) near.push_back(face);
  }
  return near;
}

// Tries the smoothly connected faces first, and those beyond sharper edges only if that fails and
// there are more of them. A result with wrong area gives way to one without flanks only if that is
// less wrong.
TurnedWall MouldDrafter::TurnWithNeighbours(const Walls& iNear) {
  const Walls group = Connect(iNear, true)[0], withBevels = Connect(iNear)[0];
  TurnedWall turned = TurnWall(_Shape, group, _Way, _Parting);
  if (turned.Shape.IsNull() && withBevels.size() > group.size()) turned = TurnWall(_Shape, withBevels, _Way, _Parting, false);
  if (turned.Shape.IsNull()) return turned;
  if (const double wrong = FindWrongBeside(turned, EveryFace); wrong > 0)
    if (const TurnedWall whole = WithoutFlanks(turned); FindWrongBeside(whole, EveryFace) < wrong) turned = whole;
  return turned;
}

// All tests come before the first change, so after false the solid and its sets are as they were
// and another wall can be tried.
bool MouldDrafter::Turn(const TopoDS_Face& iWall, const TopoDS_Face& iOrigin) {
  const TurnedWall turned = FindTurned(iWall);
  if (turned.Shape.IsNull()) return false;
  if (_Care != Care::None && FindWrongBeside(turned, _Care == Care::Any ? EveryFace : MouldSkin::Choice()) > 0) return false;
  TopTools_MapOfShape leaning;
  for (const TopoDS_Shape& face : turned.Leaning) leaning.Add(face);
  // Nor may the wall come to lie under something, or cover what leans already.
  Overhangs before(_Shape, _Request.Pull, *_FacesForLines), overhangs(turned.Shape, _Request.Pull, *_FacesForLines);
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  // What lay under something before, or carries a feature, may do so afterwards as well. Only a
  // cover that is new speaks against the turn.
  const auto wasCovered = [&](const TopoDS_Shape& iFace) {
    return CarriesFeature(TopoDS::Face(iFace), owners, _Way.Pull) || before.Cover(TopoDS::Face(iFace));
  };
  const auto isCovered = [&](const TopTools_MapOfShape& iFaces) {
    for (TopTools_MapOfShape::Iterator face(iFaces); face.More(); face.Next())
      if (overhangs.Cover(TopoDS::Face(face.Value()))) return true;
    return false;
  };
  if (isCovered(leaning) && !wasCovered(iWall)) return false;
  for (TopTools_MapOfShape::Iterator old(_Leaning); old.More(); old.Next()) {
    TopTools_MapOfShape one;
    one.Add(old.Value());
    if (isCovered(ImagesOf(one, turned.Images)) && !wasCovered(old.Value())) return false;
  }
  if (_Parting.IsNull() && !_Request.IsAdding) {
    FacesAlong solid(_Shape, _Request.Pull, *_FacesForLines);
    if (!HasStoodOnGround(iWall, turned.Leaning, _Way.Pull, solid)) return false;
  }
  FollowImages(_SinceTurns, turned.Images);
  Follow(turned.Shape, turned.Images, leaning, turned.Sides);
  // Entered only after Follow, which takes all earlier entries through the images. The flanks are
  // already faces of the new solid and would be looked up in vain.
  TopTools_MapOfShape& beside = _BesideTurned.emplace_back(iOrigin, TopTools_MapOfShape()).second;
  for (const NewSurface& flank : turned.Flanks) beside.Add(flank.Face);
  return true;
}

// Counts faces that lean by now as well as those that somewhere still rise too little above the
// parting, so walls are found whether or not they have been drafted.
TopTools_MapOfShape MouldDrafter::FindFacesOfWalls() const {
  return FindFacesOf({&_Images}, [this](const TopoDS_Face& iFace) {
    return _Leaning.Contains(iFace) || AnyPlace(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
             return iNormal * _Way.Pull < _Way.Sine - LeastRise && IsAboveParting(iPoint);
           });
  });
}

// The images must lead from the faces of the present _Shape to those of iDrafted, while iLeaning
// and iRounds are faces of iDrafted already. That's why they are united only after the old sets
// have been translated.
void MouldDrafter::Follow(const TopoDS_Shape& iDrafted, const TopTools_DataMapOfShapeListOfShape& iImages,
                          const TopTools_MapOfShape& iLeaning, const TopTools_MapOfShape& iRounds) {
  _Rounds = ImagesOf(_Rounds, iImages);
  _Rounds.Unite(iRounds);
  _Leaning = ImagesOf(_Leaning, iImages);
  _Leaning.Unite(iLeaning);
  _AllWalls = ImagesOf(_AllWalls, iImages);
  // A wall can have strips among its images, so it must lose them here, after _Leaning has
  // received the new ones. Otherwise a strip would be drafted again as a wall.
  _AllWalls.Subtract(_Leaning);
  _Kept = ImagesOf(_Kept, iImages);
  _Wedged = ImagesOf(_Wedged, iImages);
  _Waiting = ImagesOf(_Waiting, iImages);
  for (auto& [wall, beside] : _BesideTurned) beside = ImagesOf(beside, iImages);
  FollowImages(_Images, iImages);
  FollowImages(_Later, iImages);
  _Shape = iDrafted;
}
