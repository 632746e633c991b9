/*
 * Makes candidate solids with walls on new surfaces and remembers the outcomes, as finding them
 * takes long. The ways to move walls differ in the attempt they hand to MoveOnce, which runs it
 * only if _Known has no answer. An outcome holds for the same solid; a failure on wedges also
 * holds for later solids as long as HasChangedBeside finds nothing new near the walls. The walls
 * standing now are only read here, and it is up to the caller to take a result. FindTries keeps
 * what attempts on wedges share, for one solid at a time.
 */
#include "lean/WallMoves.h"

#include <BRepBndLib.hxx>
#include <BRep_Tool.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorShapeParts.h"
#include "lean/BareWalls.h"
#include "lean/DraftCells.h"
#include "lean/WallProfile.h"
#include "lean/WedgeBlock.h"

Resurfaced WallMoves::MoveInPlace(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls, double iReach,
                                  const std::vector<GuidedEdge>& iBorders, bool iLeavesCorners) {
  // Leaving corners is a kind of its own, so that its outcome never answers for a move without it.
  // The reach serves as the limit and has to match exactly.
  return MoveOnce(iNow, iLeavesCorners ? MoveKind::LeavingCorners : MoveKind::InPlace, iReach, iWalls, iBorders.size(),
                  [&] { return ResurfaceNear(iNow.GetSolid(), iNow.GetMaps(), iWalls, iReach, iBorders, iLeavesCorners); });
}

Resurfaced WallMoves::MoveBareWalls(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls, double iReach,
                                    const std::vector<GuidedEdge>& iBorders) {
  // Gets the bared solid with its own maps, since those of iNow don't fit it. Corners aren't left
  // here.
  const auto move = [&](const TopoDS_Shape& iBare, const FaceMaps& iMaps, const std::vector<NewSurface>& iSome) {
    return ResurfaceNear(iBare, iMaps, iSome, iReach, iBorders, false);
  };
  return MoveOnce(iNow, MoveKind::Bare, iReach, iWalls, iBorders.size(),
                  [&] { return MoveBare(iNow.GetSolid(), iNow.GetMaps(), iWalls, _Way.Pull, move); });
}

WedgeTries& WallMoves::FindTries(const StandingWalls& iNow, std::vector<NewSurface>& ioWalls) {
  // All entries are of one solid, so the first speaks for the rest. Once the solid has changed
  // they are all dropped.
  if (!_Tries.empty() && !_Tries.front().Solid.IsEqual(iNow.GetSolid())) _Tries.clear();
  for (const KnownTries& known : _Tries)
    if (std::ranges::equal(known.Walls, ioWalls, IsSameWall)) {
      // The caller goes on with the very surfaces the tries were made for, not merely with equal
      // ones.
      ioWalls = known.Walls;
      return *known.Tries;
    }
  return *_Tries.emplace_back(iNow.GetSolid(), ioWalls, CreateWedgeTries(_Cuts)).Tries;
}

bool WallMoves::FailsWith(double iMostSteps, const KnownMove& iKnown) {
  // Relies on the order of MoveKind: kinds before OnWedges never fail by this rule. A failure with
  // wide steps at limit 0.01 also answers for 0.005 but not for 0.02; one without wide steps
  // answers for any limit.
  return iKnown.Kind >= MoveKind::OnWedges && iKnown.Moved.Shape.IsNull() &&
         (iMostSteps <= iKnown.Limit || !iKnown.Moved.HasWideSteps);
}

template <class Attempt>
Resurfaced WallMoves::MoveOnce(const StandingWalls& iNow, MoveKind iKind, double iLimit, const std::vector<NewSurface>& iWalls,
                               std::size_t iBorders, const Attempt& iAttempt) {
  // Across solids faces are seldom the same objects, so that equal edges on an equal surface will
  // do.
  const auto isAlike = [](const NewSurface& iFirst, const NewSurface& iSecond) {
    return AreSameSurface(iFirst.Surface, iSecond.Surface) &&
           (iFirst.Face.IsEqual(iSecond.Face) || AreAlike({iFirst.Face}, {iSecond.Face}));
  };
  const auto isSameSolid = [&](const KnownMove& iKnown) {
    return iKnown.Kind == iKind && iKnown.Borders == iBorders && iKnown.Solid.IsEqual(iNow.GetSolid());
  };
  const auto fails = [&](const KnownMove& iKnown) {
    return iKnown.Kind == iKind && iKnown.Borders == iBorders && FailsWith(iLimit, iKnown);
  };
  // Of this solid first: to find what has changed beside the walls takes long.
  const auto known = std::ranges::find_if(_Known, [&](const KnownMove& iKnown) {
    // A failure may answer for other limits, a success only for its own. Walls are compared in
    // order; the same ones in another order merely cost a new attempt.
    return isSameSolid(iKnown) && (fails(iKnown) || iKnown.Limit == iLimit) &&
           std::ranges::equal(iKnown.Walls, iWalls, IsSameWall);
  });
  if (known != _Known.end()) return known->Moved;
  const auto former = std::ranges::find_if(_Known, [&](const KnownMove& iKnown) {
    // Only failures pass from one solid to another, as a success holds a shape made from the old
    // one. The costly comparison comes last and is spared where the failure was far off.
    return fails(iKnown) && !isSameSolid(iKnown) && std::ranges::equal(iKnown.Walls, iWalls, isAlike) &&
           (iKnown.Moved.AreFarOff || !HasChangedBeside(iNow, iWalls, iKnown));
  });
  if (former != _Known.end()) {
    // A copy, since push_back may move the elements that former points into.
    const Resurfaced failed = former->Moved;
    // Noted for the present solid, so that the next question needs no comparison. It keeps the
    // former limit: if 0.02 has failed and 0.01 is asked now, 0.015 is answered too.
    _Known.push_back({iKind, former->Limit, iNow.GetSolid(), iWalls, iBorders, failed});
    return failed;
  }
  const Resurfaced moved = iAttempt();
  _Known.push_back({iKind, iLimit, iNow.GetSolid(), iWalls, iBorders, moved});
  return moved;
}

Resurfaced WallMoves::MoveOnWedges(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls, double iMostSteps,
                                   WedgeTries& ioTries) {
  bool opensHollows = false;
  const auto putOnWedges = [&](const TopoDS_Shape& iSolid, const FaceMaps& iMaps, const std::vector<NewSurface>& iSome) {
    // The tries in ioTries belong to the solid with everything on it, so bared ones start with new
    // tries.
    const Resurfaced moved = PutOnWedges(iSolid, iMaps, iSome, _Way, iMostSteps, *CreateWedgeTries(_Cuts));
    opensHollows = opensHollows || moved.OpensHollows;
    return moved;
  };
  return MoveOnce(iNow, MoveKind::OnWedges, iMostSteps, iWalls, 0, [&] {
    // A reach that has served the same surfaces before is passed on as a hint.
    Resurfaced moved = PutOnWedges(iNow.GetSolid(), iNow.GetMaps(), iWalls, _Way, iMostSteps, ioTries, FindKnownReach(iWalls));
    // Those with wide steps get another turn, see LeanWithSteps.
    if (moved.Shape.IsNull() ? moved.HasWideSteps && iMostSteps < WidestSteps : moved.Steps <= FewSteps) return moved;
    // Bared walls are tried if there is no shape and a wider limit wouldn't help or isn't left, or
    // if the shape has more than FewSteps.
    Resurfaced bare = MoveBare(iNow.GetSolid(), iNow.GetMaps(), iWalls, _Way.Pull, putOnWedges);
    bare.OpensHollows = moved.OpensHollows = moved.OpensHollows || opensHollows;
    // Bared walls must be better to be taken: with equal steps the plain move stays.
    if (!bare.Shape.IsNull() && (moved.Shape.IsNull() || bare.Steps < moved.Steps)) return bare;
    // FailsWith reads this later. Wide steps in either attempt keep the way open for a larger
    // limit, while the failure counts as far off only if both were.
    moved.HasWideSteps = moved.HasWideSteps || bare.HasWideSteps;
    moved.AreFarOff = moved.AreFarOff && bare.AreFarOff;
    return moved;
  });
}

double WallMoves::FindKnownReach(const std::vector<NewSurface>& iWalls) const {
  const auto known = std::ranges::find_if(_Known, [&](const KnownMove& iKnown) {
    // Only the surfaces are compared, in any order, as the faces may have changed with the solid.
    // Reaches up to Near aren't worth passing on, and 0 stands for none known.
    return iKnown.Kind == MoveKind::OnWedges && !iKnown.Moved.Shape.IsNull() && iKnown.Moved.Reach > WedgeBlock::Near &&
           std::ranges::is_permutation(iKnown.Walls, iWalls, [](const NewSurface& iFirst, const NewSurface& iSecond) {
             return AreSameSurface(iFirst.Surface, iSecond.Surface);
           });
  });
  return known == _Known.end() ? 0 : known->Moved.Reach;
}

Resurfaced WallMoves::MoveOnStraightWedges(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls, double iMostSteps,
                                           WedgeTries& ioTries) {
  // Shares its tries with MoveOnWedges when given the same ones, but keeps its outcome apart, as a
  // failure on straight wedges says nothing about others.
  return MoveOnce(iNow, MoveKind::OnStraightWedges, iMostSteps, iWalls, 0,
                  [&] { return PutOnStraightWedges(iNow.GetSolid(), iNow.GetMaps(), iWalls, _Way, iMostSteps, ioTries); });
}

Resurfaced WallMoves::MoveOnWedgesToFloor(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls, double iMostSteps) {
  // Needs matter to be added and, above a parting, a floor. The empty result has no shape, which
  // callers take as a failure, and it isn't remembered.
  if (!_Way.IsAdding() || (_IsAboveParting && !_Way.Floor)) return {};
  return MoveOnce(iNow, MoveKind::OnWedgesToFloor, iMostSteps, iWalls, 0,
                  [&] { return PutOnWedgesToFloor(iNow.GetSolid(), iNow.GetMaps(), iWalls, _Way, iMostSteps); });
}

Bnd_Box WallMoves::FindPlaceOfWedges(const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls) const {
  Bnd_Box place;
  for (const NewSurface& wall : iWalls) {
    const TopoDS_Face& face = TopoDS::Face(wall.Face);
    BRepBndLib::Add(face, place);
    VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
      // Faces that go over smoothly into a wall belong to the place as well.
      for (const TopoDS_Shape& next : iMaps.OfEdge.FindFromKey(iEdge))
        if (!next.IsSame(face) && IsSmooth(iEdge, face, TopoDS::Face(next))) BRepBndLib::Add(next, place);
    });
  }
  // The margin grows with the size of the walls and the tangent of the angle. With a diagonal of
  // 100 and a tangent of 0.05 it is 10 times Near on each side.
  place.Enlarge(2 * WedgeBlock::Near * _Way.Sine / _Way.Cosine * std::sqrt(place.SquareExtent()));
  return place;
}

bool WallMoves::LieAmongFreeForms(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls) const {
  constexpr int many = 8;
  const Bnd_Box place = FindPlaceOfWedges(iNow.GetMaps(), iWalls);
  int count = 0;
  // Indexed maps count from 1. The walls themselves count too if they are free-form.
  for (int k = 1; k <= iNow.GetMaps().Faces.Extent(); ++k) {
    // With false the adaptor doesn't look for the bounds of the face, which aren't needed to know
    // its type.
    const GeomAbs_SurfaceType type = BRepAdaptor_Surface(TopoDS::Face(iNow.GetMaps().Faces(k)), false).GetType();
    if (type != GeomAbs_BezierSurface && type != GeomAbs_BSplineSurface) continue;
    Bnd_Box box;
    BRepBndLib::Add(iNow.GetMaps().Faces(k), box);
    // Boxes are coarse: a face may count without touching the place.
    count += !place.IsOut(box);
  }
  return count >= many;
}

// In doubt the answer is yes. That costs one more attempt, whereas a wrong no would repeat a
// failure that may not hold any longer.
bool WallMoves::HasChangedBeside(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls,
                                 const KnownMove& iBefore) const {
  std::vector<WedgeBlock> blocks;
  std::vector<Bnd_Box> places;
  const int sign = _Way.IsAdding() ? 1 : -1;
  // Wedges down to the floor reach farther, so changes farther away matter to them.
  const double reach = iBefore.Kind == MoveKind::OnWedgesToFloor ? WedgeBlock::Far : WedgeBlock::Near;
  try {
    for (const NewSurface& wall : iWalls) {
      const auto block = WedgeBlock::Find({TopoDS::Face(wall.Face)}, wall.Surface, iNow.GetMaps(), _Way.Pull, sign, reach);
      if (!block) return true;
      blocks.push_back(*block);
      BRepBndLib::Add(block->GetShape(), places.emplace_back());
    }
  } catch (const Standard_Failure&) {
    return true;
  }
  // The boxes sort out most of the work cheaply; only then is the cell measured along the wall's
  // outward way. The sign turns it so that wedges lie on the positive side.
  const auto isBeside = [&](const TopoDS_Shape& iCell) {
    constexpr double more = 1.5;
    Bnd_Box box;
    BRepBndLib::Add(iCell, box);
    for (std::size_t k = 0; k < blocks.size(); ++k) {
      if (places[k].IsOut(box)) continue;
      const DraftWay::Span way = FindSpan(iCell, [&](const gp_Pnt& iPoint) { return sign * blocks[k].OutwardOf(iPoint); });
      // With an overlap of 0.1 and a depth of 2, a cell counts if it reaches above -0.2 and begins
      // below 3.
      if (way.High > -2 * blocks[k].GetOverlap() && way.Low < more * blocks[k].GetDepth()) return true;
    }
    return false;
  };
  const auto findBeside = [&](const TopoDS_Shape& iSolid, const TopoDS_Shape& iOther, TopAbs_ShapeEnum iKind) {
    TopTools_IndexedMapOfShape cells, others;
    TopExp::MapShapes(iSolid, iKind, cells);
    TopExp::MapShapes(iOther, iKind, others);
    std::vector<TopoDS_Shape> beside;
    // Cells that both solids share can't have changed, so that only the others are measured.
    for (int k = 1; k <= cells.Extent(); ++k)
      if (!others.Contains(cells(k)) && isBeside(cells(k))) beside.push_back(cells(k));
    return beside;
  };
  const TopoDS_Shape& before = iBefore.Solid;
  // Edges may have been made anew in the same place, so their points decide and not their
  // identity.
  if (!AreAlike(findBeside(iNow.GetSolid(), before, TopAbs_EDGE), findBeside(before, iNow.GetSolid(), TopAbs_EDGE))) return true;
  const std::vector<TopoDS_Shape> faces = findBeside(iNow.GetSolid(), before, TopAbs_FACE),
                                  former = findBeside(before, iNow.GetSolid(), TopAbs_FACE);
  // Equal edges can still bound another surface, hence the surfaces are compared too.
  const auto hasOther = [](const std::vector<TopoDS_Shape>& iFaces, const std::vector<TopoDS_Shape>& iOthers) {
    return std::ranges::any_of(iFaces, [&](const TopoDS_Shape& iFace) {
      const Handle(Geom_Surface) own = BRep_Tool::Surface(TopoDS::Face(iFace));
      return std::ranges::none_of(
          iOthers, [&](const TopoDS_Shape& iOther) { return AreSameSurface(own, BRep_Tool::Surface(TopoDS::Face(iOther))); });
    });
  };
  // Both ways are needed: if a face has only vanished, the first list may be empty and finds
  // nothing, but the second does.
  return hasOther(faces, former) || hasOther(former, faces);
}

bool WallMoves::AreAlike(const std::vector<TopoDS_Shape>& iCells, const std::vector<TopoDS_Shape>& iOthers) {
  constexpr double same = 1e-5;
  using Lines = std::vector<std::vector<gp_Pnt>>;
  // Faces are reduced to the points on their edges, so that cells of different solids can be
  // compared.
  const auto findLines = [](const std::vector<TopoDS_Shape>& iSome) {
    Lines lines;
    for (const TopoDS_Shape& cell : iSome) VisitEdges(cell, [&](const TopoDS_Edge& iEdge) { lines.push_back(PointsOn(iEdge)); });
    return lines;
  };
  const Lines lines = findLines(iCells), others = findLines(iOthers);
  const auto isSame = [](const gp_Pnt& iFirst, const gp_Pnt& iSecond) { return iFirst.IsEqual(iSecond, same); };
  return lines.size() == others.size() && std::ranges::all_of(lines, [&](const std::vector<gp_Pnt>& iLine) {
           // The order of the edges doesn't matter, nor does their direction: a line may match
           // another read backwards.
           return std::ranges::any_of(others, [&](const std::vector<gp_Pnt>& iOther) {
             return std::ranges::equal(iLine, iOther, isSame) ||
                    std::equal(iLine.begin(), iLine.end(), iOther.rbegin(), iOther.rend(), isSame);
           });
         });
}

bool WallMoves::IsSameWall(const NewSurface& iFirst, const NewSurface& iSecond) {
  // IsEqual also asks for the same orientation, so a reversed face is another wall.
  return iFirst.Face.IsEqual(iSecond.Face) && AreSameSurface(iFirst.Surface, iSecond.Surface);
}

bool WallMoves::AreSameSurface(const Handle(Geom_Surface) & iFirst, const Handle(Geom_Surface) & iSecond) {
  if (iFirst == iSecond) return true;
  if (iFirst->DynamicType() != iSecond->DynamicType()) return false;
  constexpr double same = 1e-9, near = 1e-7;
  const GeomAdaptor_Surface first(iFirst), second(iSecond);
  // Planes and cylinders are compared by their geometry, as equal ones may have different origins.
  // Normals may also point opposite ways.
  if (first.GetType() == GeomAbs_Plane)
    return first.Plane().Axis().IsParallel(second.Plane().Axis(), same) &&
           first.Plane().Distance(second.Plane().Location()) < near;
  if (first.GetType() == GeomAbs_Cylinder)
    return first.Cylinder().Axis().IsCoaxial(second.Cylinder().Axis(), same, near) &&
           std::abs(first.Cylinder().Radius() - second.Cylinder().Radius()) < near;
  double lowU, highU, lowV, highV;
  iFirst->Bounds(lowU, highU, lowV, highV);
  constexpr double wide = 1;  // of surfaces without end
  // Finite ranges are cut as well: a full cone with U from 0 to 2 pi and V without end is compared
  // for U from 0 to 1 and V from -1 to 1.
  const ParamBox box{std::max(lowU, -wide), std::min(highU, wide), std::max(lowV, -wide), std::min(highV, wide)};
  constexpr int steps = 3;
  // Compares 4 by 4 points at equal parameters. The same surface with other parameters therefore
  // counts as different.
  for (int u = 0; u <= steps; ++u)
    for (int v = 0; v <= steps; ++v) {
      const gp_XY place = box.At(double(u) / steps, double(v) / steps);
      if (iFirst->Value(place.X(), place.Y()).Distance(iSecond->Value(place.X(), place.Y())) > same) return false;
    }
  return true;
}

Resurfaced WallMoves::ResurfaceNear(const TopoDS_Shape& iSolid, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls,
                                    double iReach, const std::vector<GuidedEdge>& iBorders, bool iLeavesCorners) {
  constexpr int near = 2, far = 6;  // where faces beside the walls go too, more may change
  // The narrow range comes first, to leave more of the solid as it is. Only if it proves too
  // narrow does the wide one follow, and its result then stands, even a failure.
  const Resurfaced moved = Resurface(iSolid, iMaps, iWalls, iReach, near, iBorders, iLeavesCorners);
  return moved.IsTooNarrow ? Resurface(iSolid, iMaps, iWalls, iReach, far, iBorders, iLeavesCorners) : moved;
}
