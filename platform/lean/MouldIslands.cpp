/*
 * Cuts out the parts of a solid's skin that join a flat face looking along the pull by a single
 * inner wire, so that each can be drafted by itself and put back. The finder floods the skin from
 * that wire, picks parts that keep clear of each other, and closes each with a box-shaped plate
 * into a solid of its own. Put takes the draft of such a solid, strips the plate and notes in
 * shared maps what replaces which old face or wire. MakeSolid reads those maps, so each Put has to
 * come before it.
 */
#include "lean/MouldIslands.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <Bnd_Box.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "engine/ZorShapeParts.h"

namespace {

// Bounds in the finder's frame, whose third axis is the pull. They start inside out, so the first
// Add sets all six.
struct Extent {
  std::array<double, 3> Low{1e300, 1e300, 1e300}, High{-1e300, -1e300, -1e300};

  void Add(const Extent& iOther) {
    for (std::size_t k = 0; k < 3; ++k) {
      Low[k] = std::min(Low[k], iOther.Low[k]);
      High[k] = std::max(High[k], iOther.High[k]);
    }
  }
  // Looks across the pull only: boxes one above the other are not beside each other, nor are those
  // that just touch.
  bool IsBeside(const Extent& iOther) const {
    return Low[0] > iOther.High[0] || High[0] < iOther.Low[0] || Low[1] > iOther.High[1] || High[1] < iOther.Low[1];
  }
};

class IslandFinder {
 public:
  IslandFinder(const TopoDS_Shape& iSolid, const gp_Dir& iPull, double iAngle, const MouldIslandWalls& iWalls)
      : _Frame(gp::Origin(), iPull), _Slope(std::tan(iAngle)), _Walls(iWalls) {
    TopExp::MapShapes(iSolid, TopAbs_FACE, _Faces);
    TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, _Owners);
    gp_Trsf toFrame;
    toFrame.SetTransformation(_Frame);
    for (int face = 1; face <= _Faces.Extent(); ++face) {
      Bnd_Box box;
      BRepBndLib::Add(_Faces(face).Moved(toFrame), box, false);
      Extent extent;
      box.Get(extent.Low[0], extent.Low[1], extent.Low[2], extent.High[0], extent.High[1], extent.High[2]);
      // The shape map counts from 1 and this vector from 0: face k has its extent at k - 1.
      _Extents.push_back(extent);
    }
  }

  std::vector<MouldIsland> Run() {
    for (int face = 1; face <= _Faces.Extent(); ++face)
      if (MayBeGround(TopoDS::Face(_Faces(face)))) CollectOn(face);
    // The largest goes first, as a chosen part shuts out later ones that share a face with it or
    // whose place overlaps its own. A pocket with a boss on its floor is thus tried before the
    // boss alone.
    std::ranges::stable_sort(_Candidates, std::greater(), [](const Candidate& iOne) { return iOne.Faces.size(); });
    std::vector<char> isTaken(_Faces.Extent() + 1);
    std::vector<Extent> places;
    std::vector<MouldIsland> islands;
    for (const Candidate& candidate : _Candidates) {
      if (std::ranges::any_of(candidate.Faces, [&](int iFace) { return isTaken[iFace] != 0; })) continue;
      const Extent place = FindPlace(candidate);
      if (!std::ranges::all_of(places, [&](const Extent& iOther) { return place.IsBeside(iOther); })) continue;
      if (!IsFree(candidate, place)) continue;
      for (const int face : candidate.Faces) isTaken[face] = 1;
      places.push_back(place);
      islands.push_back(SetOnPlate(candidate, place));
    }
    return islands;
  }

 private:
  struct Candidate {
    int Ground;
    TopoDS_Wire Shore;
    std::vector<int> Faces;
  };

  bool MayBeGround(const TopoDS_Face& iFace) const {
    const BRepAdaptor_Surface surface(iFace, false);
    if (surface.GetType() != GeomAbs_Plane || iFace.NbChildren() < 2) return false;
    const gp_Pln plane = surface.Plane();
    // The axis of a left-handed plane points against its surface's normal, and a reversed face
    // turns the normal once more. Both together cancel, so the axis then holds as it is.
    const gp_Dir normal = plane.Direct() == (iFace.Orientation() == TopAbs_FORWARD) ? plane.Axis().Direction()
                                                                                    : plane.Axis().Direction().Reversed();
    return normal.IsEqual(_Frame.Direction(), 1e-6);
  }

  // The parts into which the solid's skin falls without the ground, as far as they have one shore.
  void CollectOn(int iGround) {
    const TopoDS_Face& ground = TopoDS::Face(_Faces(iGround));
    const TopoDS_Wire outer = OuterWireOf(ground);
    std::vector<char> isDone(_Faces.Extent() + 1);
    isDone[iGround] = 1;
    // Marking a face on its first visit puts it into one list at most. The ground is marked
    // beforehand, so no flood crosses it.
    const auto flood = [&](const TopoDS_Shape& iFrom, std::vector<int>& ioFaces) {
      for (TopExp_Explorer edge(iFrom, TopAbs_EDGE); edge.More(); edge.Next())
        for (const TopoDS_Shape& owner : _Owners.FindFromKey(edge.Current()))
          if (const int next = _Faces.FindIndex(owner); !std::exchange(isDone[next], 1)) ioFaces.push_back(next);
    };
    std::vector<int> rest;
    // What hangs on the outer wire is marked first. A through hole leads to the underside and so
    // to the outside, hence its wire finds no faces left in the loop below, and neither does the
    // outer wire.
    flood(outer, rest);
    for (std::size_t k = 0; k < rest.size(); ++k) flood(_Faces(rest[k]), rest);
    for (TopExp_Explorer wire(ground, TopAbs_WIRE); wire.More(); wire.Next()) {
      Candidate candidate{iGround, TopoDS::Wire(wire.Current()), {}};
      flood(wire.Current(), candidate.Faces);
      for (std::size_t k = 0; k < candidate.Faces.size(); ++k) flood(_Faces(candidate.Faces[k]), candidate.Faces);
      const auto count = [&](const TopTools_MapOfShape& iWalls) {
        return std::ranges::count_if(candidate.Faces, [&](int iFace) { return iWalls.Contains(_Faces(iFace)); });
      };
      // The first test also drops a part without faces.
      if (count(_Walls.Open) > 0 && count(_Walls.All) < _Walls.Most && HasOneShore(candidate)) _Candidates.push_back(candidate);
    }
  }

  // A tunnel between two holes in the ground hangs on two wires, and the first one floods all of
  // it. An edge shared with the ground but not on that wire gives this away; exchanging one shore
  // would not be enough there.
  bool HasOneShore(const Candidate& iCandidate) const {
    TopTools_IndexedMapOfShape shore;
    TopExp::MapShapes(iCandidate.Shore, TopAbs_EDGE, shore);
    for (const int face : iCandidate.Faces)
      for (TopExp_Explorer edge(_Faces(face), TopAbs_EDGE); edge.More(); edge.Next())
        if (!shore.Contains(edge.Current()))
          for (const TopoDS_Shape& owner : _Owners.FindFromKey(edge.Current()))
            if (owner.IsSame(_Faces(iCandidate.Ground))) return false;
    return true;
  }

  double LevelOf(const Candidate& iCandidate) const { return _Extents[iCandidate.Ground - 1].High[2]; }

  // With room for the drafts, and under it for a plate.
  Extent FindPlace(const Candidate& iCandidate) const {
    Extent place;
    for (const int face : iCandidate.Faces) place.Add(_Extents[face - 1]);
    // Height is the rise above the ground or the depth below it, whichever is more. With a slope
    // of 0.05, a level of 10 and a part from 10 to 30 that is 30 by 50 wide, height is 20 and room
    // 2 * 0.05 * 20 + 0.02 * 50 = 3, so the place gets 36 by 56.
    const double level = LevelOf(iCandidate), height = std::max(place.High[2] - level, level - place.Low[2]);
    const double room = 2 * _Slope * height + 0.02 * std::max(place.High[0] - place.Low[0], place.High[1] - place.Low[1]);
    for (const std::size_t k : {0, 1}) {
      place.Low[k] -= room;
      place.High[k] += room;
    }
    // Leaves a full height of plate under the lowest point: down to -10 in that example, and to
    // -30 for a pocket from 10 down to -10.
    place.Low[2] = std::min(place.Low[2], level) - height;
    return place;
  }

  // Faces that end below the part's lowest point don't matter. Any other but the ground rules the
  // part out if it overlaps the place across the pull, even from high above.
  bool IsFree(const Candidate& iCandidate, const Extent& iPlace) const {
    constexpr double beside = 1e-3;
    double bottom = LevelOf(iCandidate);
    for (const int face : iCandidate.Faces) bottom = std::min(bottom, _Extents[face - 1].Low[2]);
    for (int face = 1; face <= _Faces.Extent(); ++face) {
      const Extent& extent = _Extents[face - 1];
      if (face == iCandidate.Ground || extent.High[2] < bottom - beside || extent.IsBeside(iPlace)) continue;
      if (std::ranges::find(iCandidate.Faces, face) == iCandidate.Faces.end()) return false;
    }
    return true;
  }

  MouldIsland SetOnPlate(const Candidate& iCandidate, const Extent& iPlace) const {
    const TopoDS_Face& ground = TopoDS::Face(_Faces(iCandidate.Ground));
    MouldIsland island{{}, ground, iCandidate.Shore, {}, TopoDS::Face(ground.EmptyCopied()), {}};
    // Its top lies in the very plane of the ground, which may tilt by a trifle: at its origin, far away, that stands at another
    // level.
    const gp_Pln plane = BRepAdaptor_Surface(ground, false).Plane();
    const gp_Dir normal = plane.Axis().Direction(), up = normal * _Frame.Direction() > 0 ? normal : normal.Reversed();
    const auto& [low, high] = iPlace;
    const double height = LevelOf(iCandidate) - low[2];
    const gp_Pnt corner(low[0] * _Frame.XDirection().XYZ() + low[1] * _Frame.YDirection().XYZ() +
                        low[2] * _Frame.Direction().XYZ());
    // The way from the corner to the plane, less the box's height, is how far the box has to move:
    // if they are 20.0004 and 20, it rises by 0.0004.
    const double rise = gp_Vec(corner, plane.Location()) * gp_Vec(up) - height;
    BRepPrimAPI_MakeBox plate(gp_Ax2(corner.Translated(rise * gp_Vec(up)), up, _Frame.XDirection()), high[0] - low[0],
                              high[1] - low[1], height);
    const TopoDS_Shape shell = plate.Shell();
    const TopoDS_Face top = plate.TopFace();
    BRep_Builder make;
    TopoDS_Shell skin;
    make.MakeShell(skin);
    for (TopExp_Explorer face(shell, TopAbs_FACE); face.More(); face.Next()) {
      if (face.Current().IsSame(top)) {
        make.Add(island.Beach, TopExp_Explorer(face.Current(), TopAbs_WIRE).Current());
        continue;
      }
      island.Plate.push_back(TopoDS::Face(face.Current()));
      make.Add(skin, face.Current());
    }
    // This is the solid's own wire, not a copy, so the beach and the island's faces share its
    // edges and need no sewing.
    make.Add(island.Beach, iCandidate.Shore);
    make.Add(skin, island.Beach);
    for (const int face : iCandidate.Faces) {
      island.Faces.push_back(TopoDS::Face(_Faces(face)));
      make.Add(skin, _Faces(face));
    }
    skin.Closed(true);
    TopoDS_Solid solid;
    make.MakeSolid(solid);
    make.Add(solid, skin);
    island.Alone = solid;
    return island;
  }

  gp_Ax3 _Frame;
  double _Slope;
  MouldIslandWalls _Walls;
  TopTools_IndexedMapOfShape _Faces;
  TopTools_IndexedDataMapOfShapeListOfShape _Owners;
  std::vector<Extent> _Extents;
  std::vector<Candidate> _Candidates;
};

}  // namespace

std::vector<MouldIsland> FindMouldIslands(const TopoDS_Shape& iSolid, const gp_Dir& iPull, double iAngle,
                                          const MouldIslandWalls& iWalls) {
  TopTools_IndexedMapOfShape solids;
  TopExp::MapShapes(iSolid, TopAbs_SOLID, solids);
  // Several solids, or none, give no islands.
  if (solids.Extent() != 1) return {};
  return IslandFinder(iSolid, iPull, iAngle, iWalls).Run();
}

// Refuses a draft that split or lost a face or edge of the plate, or the beach. These checks
// precede the first change to a member, so a refused island leaves the maps as they were.
bool MouldIslandExchange::Put(const MouldIsland& iIsland, const MouldDraft& iDraft) {
  TopTools_IndexedMapOfShape result;
  TopExp::MapShapes(iDraft.Shape, result);
  const auto imagesOf = [&](const TopoDS_Shape& iCell) {
    TopTools_ListOfShape images;
    for (const auto* const kind : {&iDraft.Images, &iDraft.Leaning})
      if (kind->IsBound(iCell))
        for (const TopoDS_Shape& image : kind->Find(iCell)) images.Append(image);
    // A cell the draft doesn't list is its own image if the result still has it. An empty list
    // means that it is gone.
    if (images.IsEmpty() && result.Contains(iCell)) images.Append(iCell);
    return images;
  };
  TopTools_MapOfShape ofPlate;
  const auto staysWhole = [&](const TopoDS_Shape& iCell) {
    const TopTools_ListOfShape images = imagesOf(iCell);
    if (images.Extent() == 1) ofPlate.Add(images.First());
    return images.Extent() == 1;
  };
  for (const TopoDS_Face& face : iIsland.Plate) {
    if (!staysWhole(face)) return false;
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
      if (!staysWhole(edge.Current())) return false;
  }
  if (!staysWhole(iIsland.Beach)) return false;

  // Fetched from the result to get the orientation it has there.
  const TopoDS_Face beach = TopoDS::Face(result(result.FindIndex(imagesOf(iIsland.Beach).First())));
  TopTools_ListOfShape shores;
  // One edge tells whose wire it is, as the images of the plate's edges are all known. What isn't
  // the plate's outline is a shore, and there may be several or none.
  for (TopExp_Explorer wire(beach, TopAbs_WIRE); wire.More(); wire.Next())
    if (!ofPlate.Contains(TopExp_Explorer(wire.Current(), TopAbs_EDGE).Current())) shores.Append(wire.Current());
  _NewShores.Bind(iIsland.Shore, shores);
  // Islands on the same ground add to one list.
  if (!_NewFaces.IsBound(iIsland.Ground)) _NewFaces.Bind(iIsland.Ground, {});
  for (TopExp_Explorer face(iDraft.Shape, TopAbs_FACE); face.More(); face.Next())
    if (!ofPlate.Contains(face.Current())) _NewFaces.ChangeFind(iIsland.Ground).Append(face.Current());
  for (const TopoDS_Face& face : iIsland.Faces) {
    _Gone.Add(face);
    TopTools_IndexedMapOfShape cells;
    TopExp::MapShapes(face, cells);
    // Neighbouring faces share edges and vertices, which therefore come up again; the first entry
    // stays.
    for (int k = 1; k <= cells.Extent(); ++k)
      if (cells(k).ShapeType() != TopAbs_WIRE && !_Images.IsBound(cells(k))) _Images.Bind(cells(k), imagesOf(cells(k)));
  }
  for (TopTools_DataMapOfShapeListOfShape::Iterator wall(iDraft.Leaning); wall.More(); wall.Next())
    for (const TopoDS_Shape& face : wall.Value()) _Leaning.Add(face);
  return true;
}

TopoDS_Shape MouldIslandExchange::MakeSolid() {
  BRep_Builder make;
  TopoDS_Solid solid;
  make.MakeSolid(solid);
  for (TopExp_Explorer shell(_Solid, TopAbs_SHELL); shell.More(); shell.Next()) {
    TopoDS_Shell skin;
    make.MakeShell(skin);
    for (TopExp_Explorer face(shell.Current(), TopAbs_FACE); face.More(); face.Next()) {
      const TopoDS_Shape& old = face.Current();
      if (_Gone.Contains(old)) continue;
      if (!_NewFaces.IsBound(old)) {
        make.Add(skin, old);
        continue;
      }
      // The ground keeps its surface and gets its wires anew. Those without a new shore are taken
      // over as they are, so that the faces beyond them still share their edges.
      TopoDS_Shape ground = old.EmptyCopied();
      for (TopExp_Explorer wire(old, TopAbs_WIRE); wire.More(); wire.Next())
        if (!_NewShores.IsBound(wire.Current()))
          make.Add(ground, wire.Current());
        else
          for (const TopoDS_Shape& shore : _NewShores.Find(wire.Current())) make.Add(ground, shore);
      make.Add(skin, ground);
      _Images.Bind(old, {});
      _Images.ChangeFind(old).Append(ground);
      for (const TopoDS_Shape& each : _NewFaces.Find(old)) make.Add(skin, each);
    }
    skin.Closed(true);
    make.Add(solid, skin);
  }
  return solid;
}
