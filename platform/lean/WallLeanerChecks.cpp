/*
 * Judges a trial move of walls before it is accepted. IsOpen takes the moved surfaces with the
 * resulting solid and first asks whether its form is sound: Sinks and MakesFins where matter is
 * added, HaveNoGround where it is taken away, then HasMeltedCorners. After that it measures what
 * stands over the walls that have just moved, then over guarded ones and those that leaned
 * earlier, charging small covers against areas that shrink as it goes on. Failures can leave
 * traces in members, such as _Blamed, _IsHidden and _Covered. AreNewFacesOpen is a separate,
 * stricter test without such allowances.
 */
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <iterator>

#include "engine/TightCorners.h"
#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/WallLeaner.h"
#include "lean/WallRim.h"

// The faces come in the order in which the explorer meets them in iShape, with the orientation
// they have there. Those of the set that iShape lacks drop out, and a face shared by two solids,
// which the explorer meets twice, is taken once.
std::vector<TopoDS_Shape> WallLeaner::InOrder(const TopTools_MapOfShape& iFaces, const TopoDS_Shape& iShape) {
  std::vector<TopoDS_Shape> sorted;
  TopTools_MapOfShape known;
  for (TopExp_Explorer face(iShape, TopAbs_FACE); face.More(); face.Next())
    if (iFaces.Contains(face.Current()) && known.Add(face.Current())) sorted.push_back(face.Current());
  return sorted;
}

TopTools_MapOfShape WallLeaner::FacesOf(const std::vector<NewSurface>& iSurfaces) {
  TopTools_MapOfShape faces;
  for (const NewSurface& each : iSurfaces) faces.Add(each.Face);
  return faces;
}

// Faces join when they have been given the same Surface as a wall of the set. The set grows during
// the loop, which does no harm, as whatever joins shares that Surface.
TopTools_MapOfShape WallLeaner::WithPassed(TopTools_MapOfShape iWalls, const std::vector<NewSurface>& iSurfaces) const {
  if (!_IsAboveParting) return iWalls;
  for (const NewSurface& wall : iSurfaces)
    if (iWalls.Contains(wall.Face))
      for (const NewSurface& other : iSurfaces)
        if (other.Surface == wall.Surface) iWalls.Add(other.Face);
  return iWalls;
}

// RunsFar is asked twice, as islands are looked up only for an image that seems too far without
// them. The loops go on after a find, so that each wall with a fin gets into _Blamed.
bool WallLeaner::MakesFins(const std::vector<NewSurface>& iSurfaces, const Resurfaced& iMoved) {
  bool hasAny = false;
  for (const NewSurface& wall : iSurfaces) {
    const auto known = std::ranges::find_if(_Walls, [&](const Wall& iWall) { return iWall.Face.IsSame(wall.Face); });
    const TopTools_ListOfShape* const images = iMoved.Images.Seek(wall.Face);
    if (known == _Walls.end() || !images) continue;
    for (const TopoDS_Shape& image : *images) {
      // Several faces may have merged into one image, so its size is compared with all of them and
      // not with this wall alone.
      std::vector<TopoDS_Shape> pieces;  // of which it has been made
      for (const NewSurface& other : iSurfaces)
        if (const TopTools_ListOfShape* const others = iMoved.Images.Seek(other.Face); others && others->Contains(image))
          pieces.push_back(other.Face);
      constexpr int rings = 2;  // what a wall passes or covers of them is no fin
      for (int ring = 0; ring < rings; ++ring) _Walls.AddNeighbours(pieces);
      if (!RunsFar(image, pieces, known->Profile)) continue;
      std::ranges::copy(_Walls.FindIslands(*known), std::back_inserter(pieces));
      if (!RunsFar(image, pieces, known->Profile)) continue;
      _Blamed.Add(wall.Face);
      hasAny = true;
    }
  }
  return hasAny;
}

// There is no early return, since each wall found here has to get into _WithoutGround.
bool WallLeaner::HaveNoGround(const std::vector<NewSurface>& iSurfaces, const Resurfaced& iMoved) {
  if (_IsAboveParting) return false;
  const TopTools_MapOfShape turned = FacesOf(iSurfaces);
  FacesAlong before(_Result.Shape, _Way.Pull, *_FacesForLines);
  bool hasAny = false;
  for (int wall = 0; wall < std::ssize(_Walls); ++wall) {
    const auto& [face, profile] = _Walls[wall];
    const TopTools_ListOfShape* const images = profile.IsPlane() && turned.Contains(face) ? iMoved.Images.Seek(face) : nullptr;
    if (!images || HasStoodOnGround(TopoDS::Face(face), *images, _Way.Pull, before)) continue;
    _WithoutGround.insert(wall);
    _Blamed.Add(face);
    hasAny = true;
  }
  return hasAny;
}

// Heights are taken at vertices, along the pull. Getting lower isn't enough: a face of the solid
// before the move must also lie at its lowest level and look straight down, so one that rests on
// an edge or a point never sinks.
bool WallLeaner::Sinks(const TopoDS_Shape& iSolid) const {
  const auto findLowest = [this](const TopoDS_Shape& iCell) {
    double lowest = 1e300;
    for (TopExp_Explorer vertex(iCell, TopAbs_VERTEX); vertex.More(); vertex.Next())
      lowest = std::min(lowest, _Way.Pull * gp_Vec(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).XYZ()));
    return lowest;
  };
  const double ground = findLowest(_Result.Shape);
  if (findLowest(iSolid) > ground - Inexact) return false;
  for (int k = 1; k <= _Walls.GetMaps().Faces.Extent(); ++k)
    if (const TopoDS_Face& face = TopoDS::Face(_Walls.GetMaps().Faces(k));
        findLowest(face) < ground + Near && FindRise(face, _Way.Pull) < -1 + Near)
      return true;
  return false;
}

// A vertex is far if no old vertex and no old piece lies within 3.3 times the way the wall has
// there. With a way of 2 that limit is 6.6: a vertex 7 from everything old is far, one at 6 isn't.
// One far vertex is enough.
bool WallLeaner::RunsFar(const TopoDS_Shape& iNew, const std::vector<TopoDS_Shape>& iPieces, const WallProfile& iProfile) {
  constexpr double farthest = 3.3, least = 0.01;  // the first in ways of the wall there, of which shorter ones don't count
  std::vector<gp_Pnt> old;
  for (const TopoDS_Shape& piece : iPieces)
    for (TopExp_Explorer vertex(piece, TopAbs_VERTEX); vertex.More(); vertex.Next())
      old.push_back(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())));
  for (TopExp_Explorer vertex(iNew, TopAbs_VERTEX); vertex.More(); vertex.Next()) {
    const gp_Pnt point = BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()));
    const double way = iProfile.DistanceOf(point), most = farthest * way;
    const auto isNear = [&](const gp_Pnt& iOld) { return point.Distance(iOld) < most; };
    const auto isBeside = [&](const TopoDS_Shape& iPiece) {
      return BRepExtrema_DistShapeShape(vertex.Current(), iPiece).Value() < most;
    };
    // The costly distance to whole pieces is measured only where no old vertex is near.
    if (way > least && std::ranges::none_of(old, isNear) && std::ranges::none_of(iPieces, isBeside)) return true;
  }
  return false;
}

bool WallLeaner::IsOpen(const std::vector<NewSurface>& iSurfaces, const Resurfaced& iMoved) {
  if (_Covered.Contains(iMoved.Shape)) {  // when it was tried before
    _IsHidden = true;
    return false;
  }
  // Solids turned down here or for their corners don't get into _Covered, which is for those where
  // something stands over walls.
  if (_Sign > 0 ? Sinks(iMoved.Shape) || MakesFins(iSurfaces, iMoved) : HaveNoGround(iSurfaces, iMoved)) return false;
  if (HasMeltedCorners(iMoved.Shape, {_Result.Shape}, iMoved.Images)) return false;
  constexpr double crumbs = 1e-3, mostStrips = 0.1;  // of what turns
  const TopTools_MapOfShape turned = FacesOf(iSurfaces), shaded = ImagesOf(WithPassed(_Shaded, iSurfaces), iMoved.Images);
  // Failure is assumed until the end, so that each return below leaves the flag and the entry in
  // _Covered behind. Only success takes both back.
  _IsHidden = true;
  _Covered.Add(iMoved.Shape);
  // One allowance for both loops below. If 5000 of area turn, it is 5: a face of 200 covered by 2%
  // takes 4, and a second of 100 covered by 2% takes 2 more, which fails.
  double room = 0;
  for (const NewSurface& each : iSurfaces) room += crumbs * AreaOf(each.Face);
  // Where a wall goes back past a bevel that lay below something, so does the wall then.
  Overhangs passed(FindPassed(iSurfaces), _Way.Pull, *_FacesForLines);
  const auto isLost = [&](const TopoDS_Shape& iFace, Overhangs& ioAbove) {
    // Beside what leans over it already a wall gets a narrow strip under that.
    if (!ioAbove.Cover(TopoDS::Face(iFace))) return false;
    for (const NewSurface& each : iSurfaces)
      if (const TopTools_ListOfShape* const images = iMoved.Images.Seek(each.Face); images && images->Contains(iFace))
        _Blamed.Add(each.Face);
    room -= ioAbove.FindCoveredShare(TopoDS::Face(iFace), _Sign < 0 ? &passed : nullptr) * AreaOf(iFace);
    if (room < 0) return true;
    _Grazed.Add(iFace);  // it counts once
    return false;
  };
  TopTools_MapOfShape leaning = ImagesOf(turned, iMoved.Images);
  leaning.Subtract(shaded);
  Overhangs overhangs(iMoved.Shape, _Way.Pull, *_FacesForLines);
  _Grazed.Clear();
  for (const TopoDS_Shape& face : InOrder(leaning, iMoved.Shape))
    if (IsGrazed(face, overhangs))
      _Grazed.Add(face);
    else if (isLost(face, overhangs))
      return false;
  Overhangs above(iMoved.Changed, _Way.Pull, *_FacesForLines);
  TopTools_MapOfShape open;
  for (const int guarded : _Guarded)
    if (const TopoDS_Shape& wall = _Walls[guarded].Face; !wall.IsNull() && !turned.Contains(wall)) open.Add(wall);
  // The sets subtracted below hold faces of the new solid, so these have to be turned into their
  // images first. Without taking out the leaning ones, a face could be charged twice.
  open = ImagesOf(open, iMoved.Images);
  open.Unite(ImagesOf(_Result.Leaning, iMoved.Images));
  open.Subtract(shaded);
  open.Subtract(leaning);
  double strips = 0;
  for (const NewSurface& each : iSurfaces) strips += mostStrips * AreaOf(each.Face);
  const double allStrips = strips;
  // A face that the move has left as it was is held against changed faces only: what stood over it
  // before doesn't count.
  for (const TopoDS_Shape& face : InOrder(open, iMoved.Shape)) {
    Overhangs& over = _Walls.GetMaps().Faces.Contains(face) ? above : overhangs;  // it may have grown under what stood before
    if (GetsStrip(face, over, allStrips, strips))
      _Grazed.Add(face);
    else if (isLost(face, over))
      return false;
  }
  _IsHidden = false;
  _Covered.Remove(iMoved.Shape);
  return true;
}

TopoDS_Compound WallLeaner::FindPassed(const std::vector<NewSurface>& iSurfaces) const {
  const BRep_Builder make;
  TopoDS_Compound passed;
  make.MakeCompound(passed);
  for (const NewSurface& each : iSurfaces)
    if (std::ranges::none_of(_Walls, [&](const Wall& iWall) { return iWall.Face.IsSame(each.Face); }))
      make.Add(passed, each.Face);
  return passed;
}

// Tried before the allowance for crumbs, from which a grazed wall takes nothing: one covered by
// 10% passes here, one by 15% has to fit into that. Where matter is added without a parting, no
// wall passes.
bool WallLeaner::IsGrazed(const TopoDS_Shape& iWall, Overhangs& ioAbove) {
  constexpr double most = 0.12;
  const TopoDS_Face& wall = TopoDS::Face(iWall);
  if ((_Sign > 0 && !_IsAboveParting) || !ioAbove.Cover(wall)) return false;
  if (_Sign < 0) return ioAbove.FindCoveredShare(wall) < most;
  // Built at the first need and kept, as _Start doesn't change.
  if (!_Former) _Former = std::make_shared<Overhangs>(_Start, _Way.Pull, *_FacesForLines);
  return ioAbove.LeaveOpen(wall, _MostCovered) && ioAbove.FindCoveredShare(wall, _Former.get()) < most;
}

// If 1000 of area turn, the whole room is 100. A wall of 300 covered by 5% takes 15 of it. A
// remnant of 8 covered by 90% takes 7.2, which is allowed despite its share, being no more than
// 10. A wall of 50 covered by 40% is refused, as 20 is too much for a remnant. A refusal takes
// nothing from the room.
bool WallLeaner::GetsStrip(const TopoDS_Shape& iWall, Overhangs& ioAbove, double iWholeRoom, double& ioRoom) const {
  constexpr double most = 0.1, remnant = 0.1;  // the second of the whole room, for what is left of walls beside new ones
  const TopoDS_Face& wall = TopoDS::Face(iWall);
  if (_Sign < 0 || !_IsAboveParting || !ioAbove.Cover(wall)) return false;
  const double share = ioAbove.FindCoveredShare(wall), area = share * AreaOf(wall);
  if (area > ioRoom || (share > most && area > remnant * iWholeRoom)) return false;
  ioRoom -= area;
  return true;
}

// Any cover at all fails here, however small, as does a move that gave no solid. Faces that were
// there before are skipped.
bool WallLeaner::AreNewFacesOpen(const Resurfaced& iMoved) const {
  if (iMoved.Shape.IsNull()) return false;
  Overhangs above(iMoved.Shape, _Way.Pull, *_FacesForLines);
  for (TopExp_Explorer face(iMoved.Changed, TopAbs_FACE); face.More(); face.Next())
    if (!_Walls.GetMaps().Faces.Contains(face.Current()) && above.Cover(TopoDS::Face(face.Current()))) return false;
  return true;
}
