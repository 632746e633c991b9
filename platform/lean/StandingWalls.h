#pragma once

#include <Bnd_Box.hxx>
#include <NCollection_DataMap.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <algorithm>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "lean/WallProfile.h"
#include "offset/Resurfaced.h"

// The walls of a solid that may lean, as they are by now: which of them belong together, from what height they lean, and what
// they pass on their way.
class StandingWalls {
 public:
  struct Wall {
    TopoDS_Shape Face;  // null when others have passed it
    WallProfile Profile;
  };
  // Walls that lean from one height.
  struct Group {
    std::vector<int> Walls;
    double Pivot, Area;
  };

  // No others than these are considered.
  StandingWalls(const TopoDS_Shape& iSolid, const TopTools_MapOfShape& iWalls, const DraftWay& iWay);

  const Wall& operator[](int iWall) const { return _Walls[iWall]; }
  auto begin() const { return _Walls.begin(); }
  auto end() const { return _Walls.end(); }
  std::size_t size() const { return _Walls.size(); }
  const TopoDS_Shape& GetSolid() const { return _Solid; }
  const FaceMaps& GetMaps() const { return _Maps; }

  // Takes those away for which the answer is true.
  template <class IsLeft>
  void Leave(const IsLeft& iIsLeft) {
    std::erase_if(_Walls, iIsLeft);
  }
  // The solid is another one now.
  void Follow(const TopoDS_Shape& iSolid, const TopTools_DataMapOfShapeListOfShape& iImages);

  // Whether something that isn't a wall goes on smoothly from one.
  bool TouchRounds() const;
  // All of them. Those on one surface lean from the same height.
  std::vector<Group> FindGroupsToLean();
  bool HasRounds(const Group& iGroup) const;
  bool HasPlanes(const Group& iGroup) const;
  bool Touch(const Group& iGroup, const Group& iOther) const;
  // Those that still stand somewhere, the largest first.
  std::vector<int> SortByArea(std::vector<int> iGroup) const;

  // Where the walls begin to lean. Rounds over their rims may reach beyond the leaning walls otherwise, unless they lean from
  // the rims themselves.
  double FindPivot(const std::vector<int>& iGroup, bool iFromRims = false) const;

  // Whether a face lies between a wall and its new place. A disc at the height from which that leans doesn't, nor does the
  // underside of what sticks out over the wall: where that goes back, more of it shows.
  bool IsPassed(const TopoDS_Shape& iFace, const WallProfile& iProfile, double iPivot) const;
  // Whether a wall is as wide as a face beside it, but for so much at the ends.
  static bool IsBefore(const TopoDS_Shape& iFace, const Wall& iWall, double iMore);
  // A round at the far end of a wall that curves away from its new place before it can meet that.
  bool IsLeftBehind(const TopoDS_Shape& iFace, const TopoDS_Edge& iEdge, const Wall& iWall, double iPivot) const;
  // Whether a wall ends there round a hole, or a part of one.
  static bool IsMouth(const TopoDS_Edge& iEdge, const TopoDS_Shape& iWall);
  // Faces round holes that widen towards the wall, such as countersinks. With a wall that comes forward they would become wider
  // still, up to the next hole. It may cover them instead: the hole goes on as it is below.
  std::vector<TopoDS_Shape> FindWideRims(const Wall& iWall) const;
  static bool Overlap(const DraftWay::Span& iFirst, const DraftWay::Span& iSecond);

  // From where a wall begins to lean together with those in line.
  double FindPivotInLine(int iWall) const;
  // From which a wall leans: what fails from one does so from the other.
  static bool IsSameHeight(double iFirst, double iSecond);
  // Walls may have grown since, beside others that lean.
  Group FromRimsNow(Group iGroup) const;

  // Whether two flat walls meet along an upright edge at which one would slide past the other, as beside a narrow bevel.
  bool SlidePast(int iWall, double iPivot, int iOther) const;
  // Whether a wall goes on smoothly into another face over its rim.
  bool GoesOnAbove(int iWall, const TopoDS_Shape& iOther) const;
  // Whether a flat wall would go past any of these, which lies a low step away.
  bool PassesAny(int iWall, double iPivot, const std::vector<int>& iOthers) const;
  // Whether a wall would go back through a face behind it that isn't changing.
  bool PassesHollow(const Wall& iWall, double iPivot, const TopTools_MapOfShape& iChanging, double iReach);
  void AddNeighbours(std::vector<TopoDS_Shape>& ioFaces) const;
  // What lies on the same surface within letters that stand on a wall.
  std::vector<TopoDS_Shape> FindIslands(const Wall& iWall) const;

 private:
  // Those that go on smoothly from it, for each edge between them.
  template <class Visit>
  void VisitSmoothWalls(const Wall& iWall, const Visit& iVisit) const;
  void FitRounds();
  // Smoothly; but a round wall may bend a little beside another one, as alone each would pass far beyond the other.
  static bool GoOn(const TopoDS_Edge& iEdge, const Wall& iFirst, const Wall& iSecond);
  // Pairs of walls that touch in a point alone, as a round boss does with the wall that it is flush with.
  template <class Visit>
  void VisitTouchingWalls(const Visit& iVisit) const;
  // A bevel that runs on into a cone round a corner stays tangent to it: leaning straight out it would touch that in one point,
  // and have no corner in common with what lies beside both.
  std::optional<gp_Vec> FindLeanRoundBend(const Wall& iWall) const;
  // Planes that lean by themselves, and aren't in line with others.
  void LeanAboutRims(const std::vector<std::vector<int>>& iGroups);
  // Of walls on one surface, one above the other, the upper would stand over the lower. So they lean from the same height.
  void AlignPivots(const std::vector<std::vector<int>>& iGroups, std::vector<double>& ioPivots) const;
  // A long row of bores in line would close on the way down.
  bool CanLeanFrom(double iPivot, const std::vector<int>& iGroup) const;
  // Of walls that go on smoothly into each other, the largest first. Those that touch in a point would pass each other's feet if
  // they leaned apart.
  std::vector<std::vector<int>> FindGroups() const;
  // All over a face, if any lie there.
  std::span<const gp_Pnt> FindPlacesNear(const TopoDS_Face& iFace, const Bnd_Box& iBox);

  static constexpr double Near = WallProfile::Near, Inexact = WallProfile::Inexact;
  struct PlacesOnFace {
    Bnd_Box Box;
    std::vector<gp_Pnt> Places;
  };
  using PlacesOnFaces = NCollection_DataMap<TopoDS_Shape, PlacesOnFace, TopTools_ShapeMapHasher>;

  const DraftWay* _Way;
  int _Sign;  // 1 to add matter
  std::vector<Wall> _Walls;
  TopoDS_Shape _Solid;
  FaceMaps _Maps;
  std::shared_ptr<PlacesOnFaces> _Places = std::make_shared<PlacesOnFaces>();  // of all copies
};
