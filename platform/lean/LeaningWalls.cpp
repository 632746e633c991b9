#include "lean/LeaningWalls.h"

#include <BRepBndLib.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <cmath>
#include <iterator>
#include <memory>
#include <numeric>
#include <optional>
#include <set>
#include <span>
#include <utility>

#include "engine/TightCorners.h"
#include "engine/ZorShapeParts.h"
#include "lean/BareWalls.h"
#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/FollowingRounds.h"
#include "lean/MouldSkin.h"
#include "lean/WallProfile.h"
#include "lean/WallRim.h"
#include "lean/WallWedges.h"
#include "lean/WedgeBlock.h"

namespace {

constexpr double Near = WallProfile::Near, Inexact = WallProfile::Inexact;

class WallLeaner {
 public:
  WallLeaner(const TopoDS_Shape& iSolids, const TopTools_MapOfShape& iWalls, const TopTools_MapOfShape& iKept,
             const TopTools_MapOfShape& iWedged, const DraftWay& iWay, bool iIsExact, double iMostCovered, bool iIsAboveParting,
             std::vector<KnownMove>& ioKnown)
      : _Way(iWay),
        _Sign(iWay.Along * iWay.Pull < 0 ? 1 : -1),
        _IsExact(iIsExact),
        _MostCovered(iMostCovered),
        _IsAboveParting(iIsAboveParting),
        _KnownMoves(ioKnown),
        _Kept(iKept),
        _Wedged(iWedged),
        _Maps(iSolids),
        _Start(iSolids) {
    _Result.Shape = iSolids;
    for (int face = 1; face <= _Maps.Faces.Extent(); ++face)
      if (iWalls.Contains(_Maps.Faces(face)))
        if (const auto profile = WallProfile::Find(TopoDS::Face(_Maps.Faces(face)), _Way))
          _Walls.push_back({_Maps.Faces(face), *profile});
    FitRounds();
  }

  // Nothing that leans may stand over guarded walls, as they are numbered by FindCovered. Hurried ones take the widest steps
  // at once, as they are numbered by FindWaiting. Walls that meet up to their rims may lean together first.
  LeaningWalls Run(const std::set<int>& iGuarded, const std::set<int>& iHurried, bool iMeetFirst) {
    _Guarded = iGuarded;
    _Hurried = iHurried;
    const std::vector<Group> all = _Groups = FindGroupsToLean();
    // All at one go: then they meet at their new places. Else large ones one after the other, since they may fail, and the rest,
    // such as many holes, together; also where they touch rounds, as these places are found more exactly then.
    constexpr double large = 0.02;  // of all walls' area
    double area = 0;
    for (const Group& group : all) area += group.Area;
    std::vector<Group> left = all;
    if (all.size() > 1 && !TouchRounds() && LeanMost(all))
      std::erase_if(left, [this](const Group& iGroup) { return HaveLeaned(iGroup.Walls); });
    if (iMeetFirst) {
      LeanBesideNarrow(left);
      LeanMeeting(left, large * area);
    }
    if (!left.empty()) {
      _HasLeftWalls = false;
      const auto rest = std::ranges::find_if(left, [&](const Group& iGroup) { return iGroup.Area < large * area; });
      for (auto group = left.begin(); group != rest; ++group) LeanTogether(std::span(group, 1));
      std::vector<Group> small(rest, left.end());
      if (iMeetFirst) LeanMeeting(small, 0);
      LeanTogether(small);
    }
    LeanHidden();
    LeanWithNeighbours(all);
    LeanWithSteps();
    LeanLeavingCorners(all);
    LeanRounds();
    _Result.HasLeftWalls = _HasLeftWalls && _CouldLean;
    return _Result;
  }

  int CountWalls() const { return static_cast<int>(_Walls.size()); }
  double GetAreaOf(const std::set<int>& iWalls) const {
    double area = 0;
    for (const int wall : iWalls) area += AreaOf(_Walls[wall].Face);
    return area;
  }
  // Those that still stand, but have come to lie under others. For a small one no large wall has to stay.
  std::set<int> FindCovered() const {
    constexpr double small = 0.01;  // of what leans
    double leaning = 0;
    for (TopTools_MapOfShape::Iterator face(_Result.Leaning); face.More(); face.Next()) leaning += AreaOf(face.Value());
    std::set<int> covered;
    Overhangs overhangs(_Result.Shape, _Way.Pull, *_FacesForLines);
    for (int wall = 0; wall < std::ssize(_Walls); ++wall)
      if (const TopoDS_Shape& face = _Walls[wall].Face; !face.IsNull() && !_Result.Leaning.Contains(face) &&
                                                        !_Shaded.Contains(face) && AreaOf(face) > small * leaning &&
                                                        overhangs.Cover(TopoDS::Face(face)))
        covered.insert(wall);
    return covered;
  }

  std::set<int> FindLeaning() const {
    std::set<int> leaning;
    for (int wall = 0; wall < std::ssize(_Walls); ++wall)
      if (HaveLeaned({wall})) leaning.insert(wall);
    return leaning;
  }
  // Large ones that could have leaned with steps beside them, but have waited for others in vain.
  std::set<int> FindWaiting() const { return FindLargeLeft(_Waiting); }
  // Large ones that still stand beside those that have leaned together first.
  std::set<int> FindLeftBeside() const { return FindLargeLeft(_Beside); }
  // Whether any of these leans before all others.
  bool LeanFirst(const std::set<int>& iWalls) {
    return std::ranges::any_of(FindGroupsToLean(), [&](const Group& iGroup) {
      if (std::ranges::none_of(iGroup.Walls, [&](int iWall) { return iWalls.contains(iWall); })) return false;
      LeanTogether(std::span(&iGroup, 1));
      return HaveLeaned(iGroup.Walls);
    });
  }

 private:
  std::set<int> FindLargeLeft(std::set<int> iWalls) const {
    constexpr double large = 0.02;  // of what leans
    double leaning = 0;
    for (TopTools_MapOfShape::Iterator face(_Result.Leaning); face.More(); face.Next()) leaning += AreaOf(face.Value());
    std::erase_if(iWalls, [&](int iWall) { return HaveLeaned({iWall}) || AreaOf(_Walls[iWall].Face) < large * leaning; });
    return iWalls;
  }

  struct Wall {
    TopoDS_Shape Face;  // as it is by now
    WallProfile Profile;
  };
  struct Group {
    std::vector<int> Walls;
    double Pivot, Area;
  };

  // Those that go on smoothly from it, for each edge between them.
  template <class Visit>
  void VisitSmoothWalls(const Wall& iWall, const Visit& iVisit) const {
    VisitEdges(iWall.Face, [&](const TopoDS_Edge& iEdge) {
      for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
        for (const Wall& other : _Walls)
          if (next.IsSame(other.Face) && IsSmooth(iEdge, TopoDS::Face(iWall.Face), TopoDS::Face(next))) iVisit(other.Profile);
    });
  }

  // Whether something that isn't a wall goes on smoothly from one.
  bool TouchRounds() const {
    TopTools_MapOfShape walls;
    for (const Wall& wall : _Walls) walls.Add(wall.Face);
    bool touch = false;
    for (const Wall& wall : _Walls)
      VisitEdges(wall.Face, [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
          touch = touch || (!walls.Contains(next) && IsSmooth(iEdge, TopoDS::Face(wall.Face), TopoDS::Face(next)));
      });
    return touch;
  }

  void FitRounds() {
    for (bool isChanged = true; std::exchange(isChanged, false);)
      for (Wall& wall : _Walls)
        if (!wall.Profile.IsExact())
          VisitSmoothWalls(wall, [&](const WallProfile& iNext) { isChanged = wall.Profile.FitTo(iNext) || isChanged; });
    for (Wall& wall : _Walls) {
      if (wall.Profile.IsPlane()) continue;
      std::vector<WallProfile> planes;
      VisitSmoothWalls(wall, [&](const WallProfile& iNext) {
        // Several edges may lie between them.
        const bool isKnown = std::ranges::any_of(planes, [&](const WallProfile& iPlane) { return iPlane.IsSame(iNext); });
        if (iNext.IsPlane() && !isKnown) planes.push_back(iNext);
      });
      wall.Profile.SetBeside(planes);
    }
    std::erase_if(_Walls, [](const Wall& iWall) { return iWall.Profile.IsTilted() && !iWall.Profile.IsCorner(); });
  }

  // Above a parting a wall comes out much farther than a round may bulge over it.
  double FindOverlookedLip(const Wall& iWall) const {
    constexpr double little = 0.1;  // of the wall's way
    const DraftWay::Span span = FindSpan(iWall.Face, [&](const gp_Pnt& iPoint) { return iWall.Profile.HeightOf(iPoint); });
    return _Sign > 0 && _IsAboveParting ? little * (span.High - span.Low) * _Way.Sine / _Way.Cosine : 0;
  }

  // Walls under something. Those that are open for a good part lean with what stands on them.
  void LeaveCovered() {
    Overhangs overhangs(_Result.Shape, _Way.Pull, *_FacesForLines);
    std::erase_if(_Walls, [&](const Wall& iWall) {
      const TopoDS_Face& face = TopoDS::Face(iWall.Face);
      if (!CarriesFeature(face, _Maps.OfEdge, _Way.Pull) && !overhangs.Cover(face)) return false;
      if (!overhangs.LeaveOpen(face, _MostCovered, FindOverlookedLip(iWall))) return true;
      _Shaded.Add(face);
      return false;
    });
  }

  // Smoothly; but a round wall may bend a little beside another one, as alone each would pass far beyond the other.
  static bool GoOn(const TopoDS_Edge& iEdge, const Wall& iFirst, const Wall& iSecond) {
    constexpr double little = 0.95;
    const TopoDS_Face &first = TopoDS::Face(iFirst.Face), &second = TopoDS::Face(iSecond.Face);
    if (IsSmooth(iEdge, first, second)) return true;
    if (iFirst.Profile.IsPlane() && iSecond.Profile.IsPlane()) return false;
    const auto own = BorderAt(iEdge, first, 0.5), other = BorderAt(iEdge, second, 0.5);
    return own && other && own->Normal * other->Normal > little;
  }

  // Pairs of walls that touch in a point alone, as a round boss does with the wall that it is flush with.
  template <class Visit>
  void VisitTouchingWalls(const Visit& iVisit) const {
    struct Corner {
      int Wall;
      gp_Vec Normal;
    };
    NCollection_DataMap<TopoDS_Shape, std::vector<Corner>, TopTools_ShapeMapHasher> corners;
    for (int wall = 0; wall < std::ssize(_Walls); ++wall) {
      const TopoDS_Face& face = TopoDS::Face(_Walls[wall].Face);
      VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
        const auto border = BorderAt(iEdge, face, 0);
        if (!border) return;
        const TopoDS_Vertex corner = TopExp::FirstVertex(iEdge, true);
        if (!corners.IsBound(corner)) corners.Bind(corner, {});
        std::vector<Corner>& others = corners.ChangeFind(corner);
        for (const auto& [other, normal] : others)
          if (normal * border->Normal > 1 - Near && !(_Walls[wall].Profile.IsPlane() && _Walls[other].Profile.IsPlane()))
            iVisit(wall, other);
        others.push_back({wall, border->Normal});
      });
    }
  }

  // Of walls that go on smoothly into each other, the largest first. Those that touch in a point would pass each other's feet if
  // they leaned apart.
  std::vector<std::vector<int>> FindGroups() const {
    std::vector<int> groups(_Walls.size());
    std::iota(groups.begin(), groups.end(), 0);
    const auto firstOf = [&](int iWall) {
      while (groups[iWall] != iWall) iWall = groups[iWall];
      return iWall;
    };
    for (int wall = 0; wall < std::ssize(_Walls); ++wall)
      VisitEdges(_Walls[wall].Face, [&](const TopoDS_Edge& iEdge) {
        for (int other = 0; other < wall; ++other)
          for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
            if (next.IsSame(_Walls[other].Face) && firstOf(wall) != firstOf(other) && GoOn(iEdge, _Walls[wall], _Walls[other]))
              groups[firstOf(wall)] = firstOf(other);
      });
    VisitTouchingWalls([&](int iWall, int iOther) {
      if (firstOf(iWall) != firstOf(iOther)) groups[firstOf(iWall)] = firstOf(iOther);
    });
    std::vector<std::pair<double, std::vector<int>>> sorted;
    for (int first = 0; first < std::ssize(_Walls); ++first) {
      if (groups[first] != first) continue;
      auto& [area, members] = sorted.emplace_back();
      for (int wall = 0; wall < std::ssize(_Walls); ++wall)
        if (firstOf(wall) == first) {
          members.push_back(wall);
          area += AreaOf(_Walls[wall].Face);
        }
    }
    std::ranges::stable_sort(sorted, std::greater(), [](const auto& iGroup) { return iGroup.first; });
    std::vector<std::vector<int>> found;
    for (const auto& [area, members] : sorted) found.push_back(members);
    return found;
  }

  // Planes that lean by themselves, and aren't in line with others.
  void LeanAboutRims(const std::vector<std::vector<int>>& iGroups) {
    std::vector<std::pair<int, gp_Vec>> normals;
    for (const std::vector<int>& group : iGroups) {
      const auto& [face, profile] = _Walls[group[0]];
      if (group.size() > 1 || !profile.IsPlane()) continue;
      const DraftWay::Span width = profile.FindWidth(face);
      const bool isInLine = std::ranges::any_of(_Walls, [&](const Wall& iOther) {
        return !iOther.Face.IsSame(face) && iOther.Profile.IsSame(profile) &&
               Overlap(width, iOther.Profile.FindWidth(iOther.Face));
      });
      if (!isInLine) normals.emplace_back(group[0], FindLeaningNormal({TopoDS::Face(face)}, profile.GetOut(), _Way));
    }
    for (const auto& [wall, normal] : normals) _Walls[wall].Profile.SetLean(normal);
  }

  // Where the walls begin to lean. Rounds over their rims may reach beyond the leaning walls otherwise, unless they lean from
  // the rims themselves.
  double FindPivot(const std::vector<int>& iGroup, bool iFromRims = false) const {
    double pivot = -1e300;
    TopTools_MapOfShape group;
    for (const int wall : iGroup) group.Add(_Walls[wall].Face);
    for (const int wall : iGroup) {
      const auto& [face, profile] = _Walls[wall];
      if (profile.IsTilted() && iGroup.size() > 1) continue;  // it follows its neighbours
      const auto pivotFor = [&](const gp_Pnt& iPoint) { return _Sign * profile.PivotFor(iPoint); };
      VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
        pivot = std::max(pivot, FindMost(iEdge, pivotFor));
        for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge)) {
          if (iFromRims || group.Contains(next) || !IsSmooth(iEdge, TopoDS::Face(face), TopoDS::Face(next))) continue;
          const DraftWay::Span ahead = FindSpan(next, [&](const gp_Pnt& iPoint) { return _Sign * profile.DistanceOf(iPoint); });
          // Else it is the same surface, or comes forward.
          if (ahead.High < Inexact && ahead.Low < -Inexact)
            VisitEdges(next, [&](const TopoDS_Edge& iOther) { pivot = std::max(pivot, FindMost(iOther, pivotFor)); });
        }
      });
    }
    return _Sign * pivot;
  }

  std::vector<int> SortByArea(std::vector<int> iGroup) const {
    std::erase_if(iGroup, [this](int iWall) { return _Walls[iWall].Face.IsNull(); });
    std::ranges::stable_sort(iGroup, std::greater(), [this](int iWall) {
      return std::pair(_Walls[iWall].Profile.IsPlane(), AreaOf(_Walls[iWall].Face));  // rounds may depend on the planes beside
    });
    return iGroup;
  }

  // Whether a face lies between a wall and its new place. A disc at the height from which that leans doesn't, nor does the
  // underside of what sticks out over the wall: where that goes back, more of it shows.
  bool IsPassed(const TopoDS_Shape& iFace, const WallProfile& iProfile, double iPivot) const {
    constexpr double underside = -0.5;
    if (_Sign < 0 && FindRise(TopoDS::Face(iFace), _Way.Pull) < underside) return false;
    const auto beyond = [&](const gp_Pnt& iPoint) {
      return std::max(-_Sign * iProfile.DistanceOf(iPoint), _Sign * (iProfile.PivotFor(iPoint) - iPivot));
    };
    bool isPassed = true, isBetween = false;
    VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
      isPassed = isPassed && FindMost(iEdge, beyond) < Near;
      isBetween = isBetween || (isPassed && FindMost(iEdge, [&](const gp_Pnt& iPoint) { return -beyond(iPoint); }) > Near);
    });
    return isPassed && isBetween;
  }

  // Whether a wall is as wide as a face beside it, but for so much at the ends.
  static bool IsBefore(const TopoDS_Shape& iFace, const Wall& iWall, double iMore) {
    const DraftWay::Span own = iWall.Profile.FindWidth(iWall.Face), other = iWall.Profile.FindWidth(iFace);
    return other.Low > own.Low - iMore - Near && other.High < own.High + iMore + Near;
  }

  // A round at the far end of a wall that curves away from its new place before it can meet that.
  bool IsLeftBehind(const TopoDS_Shape& iFace, const TopoDS_Edge& iEdge, const Wall& iWall, double iPivot) const {
    const auto border = BorderAt(iEdge, TopoDS::Face(iWall.Face), 0.5);
    if (!border || border->Inward * _Way.Along > -0.5 || !IsSmooth(iEdge, TopoDS::Face(iWall.Face), TopoDS::Face(iFace)))
      return false;
    double farthest = -1e300;
    VisitEdges(iFace, [&](const TopoDS_Edge& iOther) {
      farthest = std::max(
          farthest, FindMost(iOther, [&](const gp_Pnt& iPoint) { return _Sign * (iWall.Profile.PivotFor(iPoint) - iPivot); }));
    });
    return farthest < -Inexact;
  }

  // Faces round holes that widen towards the wall, such as countersinks. With a wall that comes forward they would become wider
  // still, up to the next hole. It may cover them instead: the hole goes on as it is below.
  std::vector<TopoDS_Shape> FindWideRims(const Wall& iWall) const {
    constexpr double least = 0.05;
    const TopoDS_Face& face = TopoDS::Face(iWall.Face);
    std::vector<TopoDS_Shape> rims;
    if (_Sign < 0 || !iWall.Profile.IsPlane()) return rims;
    const TopoDS_Wire outer = OuterWireOf(face);
    for (TopoDS_Iterator wire(face); wire.More(); wire.Next()) {
      if (wire.Value().IsSame(outer)) continue;
      VisitEdges(wire.Value(), [&](const TopoDS_Edge& iEdge) {
        const auto own = BorderAt(iEdge, face, 0.5);
        for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge)) {
          const auto border = next.IsSame(face) ? std::nullopt : BorderAt(iEdge, TopoDS::Face(next), 0.5);
          if (own && border && border->Normal * own->Normal > least &&
              FindSpan(next, [&](const gp_Pnt& iPoint) { return iWall.Profile.DistanceOf(iPoint); }).High < Inexact)
            rims.push_back(next);
        }
      });
    }
    return rims;
  }

  static bool Overlap(const DraftWay::Span& iFirst, const DraftWay::Span& iSecond) {
    return iFirst.Low < iSecond.High - Near && iSecond.Low < iFirst.High - Near;
  }

  // Of walls on one surface, one above the other, the upper would stand over the lower. So they lean from the same height.
  void AlignPivots(const std::vector<std::vector<int>>& iGroups, std::vector<double>& ioPivots) const {
    std::vector<DraftWay::Span> widths;
    for (const Wall& wall : _Walls) widths.push_back(wall.Profile.FindWidth(wall.Face));
    const auto isAbove = [&](int iWall, int iOther) {
      return _Walls[iWall].Profile.IsSame(_Walls[iOther].Profile) && Overlap(widths[iWall], widths[iOther]);
    };
    for (bool isChanged = true; std::exchange(isChanged, false);)
      for (std::size_t k = 0; k < iGroups.size(); ++k)
        for (std::size_t other = 0; other < iGroups.size(); ++other)
          if (_Sign * (ioPivots[other] - ioPivots[k]) > Near && std::ranges::any_of(iGroups[k], [&](int iWall) {
                return std::ranges::any_of(iGroups[other], [&](int iOther) { return isAbove(iWall, iOther); });
              })) {
            ioPivots[k] = ioPivots[other];
            isChanged = true;
          }
  }

  // Of a wall alone.
  double FindPivotInLine(int iWall) const {
    const auto& [face, profile] = _Walls[iWall];
    const DraftWay::Span width = profile.FindWidth(face);
    double pivot = FindPivot({iWall});
    for (int other = 0; other < std::ssize(_Walls); ++other)
      if (other != iWall && !_Walls[other].Face.IsNull() && profile.IsSame(_Walls[other].Profile) &&
          Overlap(width, _Walls[other].Profile.FindWidth(_Walls[other].Face)))
        pivot = _Sign * std::max(_Sign * pivot, _Sign * FindPivot({other}));
    return pivot;
  }

  // From which a wall leans: what fails from one does so from the other.
  static bool IsSameHeight(double iFirst, double iSecond) { return std::abs(iFirst - iSecond) < Inexact; }

  // Walls may have grown since, beside others that lean.
  Group FromRimsNow(Group iGroup) const {
    for (const int wall : iGroup.Walls)
      if (!_Walls[wall].Face.IsNull()) iGroup.Pivot = _Sign * std::max(_Sign * iGroup.Pivot, _Sign * FindPivotInLine(wall));
    return iGroup;
  }

  struct Progress {
    LeaningWalls Result;
    std::vector<Wall> Walls;
    TopTools_MapOfShape Kept, Wedged, Shaded;
    std::vector<Group> Stepped;
  };
  Progress GetProgress() const { return {_Result, _Walls, _Kept, _Wedged, _Shaded, _Stepped}; }
  void GoBackTo(const Progress& iProgress) {
    _Result = iProgress.Result;
    _Walls = iProgress.Walls;
    _Kept = iProgress.Kept;
    _Wedged = iProgress.Wedged;
    _Shaded = iProgress.Shaded;
    _Stepped = iProgress.Stepped;
    _Maps = FaceMaps(_Result.Shape);
  }
  bool HasRounds(const Group& iGroup) const {
    return std::ranges::any_of(iGroup.Walls, [this](int iWall) { return !_Walls[iWall].Profile.IsPlane(); });
  }
  bool HasPlanes(const Group& iGroup) const {
    return std::ranges::any_of(iGroup.Walls, [this](int iWall) { return _Walls[iWall].Profile.IsPlane(); });
  }
  bool HaveLeaned(const std::vector<int>& iWalls) const {
    return std::ranges::all_of(
        iWalls, [this](int iWall) { return _Walls[iWall].Face.IsNull() || _Result.Leaning.Contains(_Walls[iWall].Face); });
  }

  // What stood over the new places of walls may have leaned since, as bores in line do.
  void LeanHidden() {
    for (bool hasLeaned = true; std::exchange(hasLeaned, false);)
      for (const auto& [group, solid] : std::exchange(_Hidden, {})) {
        if (solid.IsSame(_Result.Shape)) continue;
        _IsHidden = false;
        if (Lean(std::span(&group, 1)) || LeanOnWedges(group, HasRounds(group)))
          hasLeaned = true;
        else if (_IsHidden)
          _Hidden.push_back({group, _Result.Shape});
      }
  }

  bool Touch(const Group& iGroup, const Group& iOther) const {
    bool touch = false;
    for (const int wall : iGroup.Walls)
      VisitEdges(_Walls[wall].Face, [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
          touch = touch || std::ranges::any_of(iOther.Walls, [&](int iWall) { return _Walls[iWall].Face.IsSame(next); });
      });
    return touch;
  }
  // Whether two flat walls meet along an upright edge at which one would slide past the other, as beside a narrow bevel.
  bool SlidePast(int iWall, double iPivot, int iOther) const {
    constexpr double upright = 0.1, least = 0.05;
    const auto& [face, profile] = _Walls[iWall];
    const auto& [other, its] = _Walls[iOther];
    if (face.IsNull() || other.IsNull() || !profile.IsPlane() || !its.IsPlane()) return false;
    const double turn = profile.GetOut().Crossed(its.GetOut()).Magnitude();
    if (profile.GetOut() * its.GetOut() < least || turn < Inexact) return false;
    bool meet = false;
    VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
      if (meet || !_Maps.OfEdge.FindFromKey(iEdge).Contains(other)) return;
      const auto border = BorderAt(iEdge, TopoDS::Face(face), 0.5);
      meet = border && std::abs(border->Inward * _Way.Pull) < upright;
    });
    if (!meet) return false;
    const DraftWay::Span width = its.FindWidth(other);
    return FindSpan(face, [&](const gp_Pnt& iPoint) { return profile.WayOf(iPoint, iPivot); }).High >
           turn * (width.High - width.Low);
  }
  // These lean together, each from its own height, and go from the list.
  void LeanBesideNarrow(std::vector<Group>& ioGroups) {
    const auto slidesPast = [this](const Group& iGroup, const Group& iOther) {
      return std::ranges::any_of(iGroup.Walls, [&](int iWall) {
        return std::ranges::any_of(iOther.Walls, [&](int iNext) { return SlidePast(iWall, iGroup.Pivot, iNext); });
      });
    };
    const auto belong = [&](const Group& iGroup, const Group& iOther) {
      return slidesPast(iGroup, iOther) || slidesPast(iOther, iGroup);
    };
    for (const std::vector<Group>& together : FindTogether(ioGroups, belong)) LeanMost(together);
    std::erase_if(ioGroups, [this](const Group& iGroup) { return HaveLeaned(iGroup.Walls); });
  }
  // Those that meet along edges up to their rims, as they do at their new places, too, lean together, and go from the list. The
  // largest of them must have some area: large walls can't come over small ones that lean already.
  void LeanMeeting(std::vector<Group>& ioGroups, double iLeastArea) {
    std::vector<Group> leaning;
    const auto meet = [this](const Group& iGroup, const Group& iOther) {
      return std::abs(iGroup.Pivot - iOther.Pivot) < Inexact && Touch(iGroup, iOther);
    };
    for (const std::vector<Group>& meeting : FindTogether(ioGroups, meet))
      if (meeting[0].Area >= iLeastArea && Lean(meeting)) leaning.insert(leaning.end(), meeting.begin(), meeting.end());
    std::erase_if(ioGroups, [this](const Group& iGroup) { return HaveLeaned(iGroup.Walls); });
    for (const Group& group : ioGroups)
      if (std::ranges::any_of(leaning, [&](const Group& iOther) { return Touch(group, iOther); }))
        _Beside.insert(group.Walls.begin(), group.Walls.end());
  }

  std::vector<Group> FindGroupsToLean() {
    LeaveCovered();
    const std::vector<std::vector<int>> groups = FindGroups();
    LeanAboutRims(groups);
    std::vector<double> pivots;
    for (const std::vector<int>& group : groups) pivots.push_back(FindPivot(group));
    AlignPivots(groups, pivots);
    std::vector<Group> found;
    for (std::size_t k = 0; k < groups.size(); ++k) {
      found.push_back({groups[k], pivots[k], 0});
      for (const int wall : groups[k]) found.back().Area += AreaOf(_Walls[wall].Face);
    }
    return found;
  }

  // Several at a time that belong together, if only by way of others.
  template <class Belong>
  static std::vector<std::vector<Group>> FindTogether(std::vector<Group> iGroups, const Belong& iBelong) {
    std::vector<std::vector<Group>> found;
    while (!iGroups.empty()) {
      std::vector<Group> together{iGroups.front()};
      iGroups.erase(iGroups.begin());
      for (std::size_t k = 0; k < together.size(); ++k)
        for (auto other = iGroups.begin(); other != iGroups.end();)
          if (iBelong(together[k], *other)) {
            together.push_back(*other);
            other = iGroups.erase(other);
          } else {
            ++other;
          }
      if (together.size() > 1) found.push_back(together);
    }
    return found;
  }

  // Splines end at their borders: of two that meet in a corner, as the halves of a slim opening do, none gets there alone.
  void LeanWithNeighbours(std::vector<Group> iGroups) {
    std::erase_if(iGroups, [this](const Group& iGroup) {
      return std::ranges::any_of(iGroup.Walls, [this](int iWall) { return HaveLeaned({iWall}); });
    });
    while (!iGroups.empty()) {
      std::vector<Group> together{iGroups.back()};
      iGroups.pop_back();
      for (std::size_t k = 0; k < together.size(); ++k)
        for (std::size_t other = iGroups.size(); other-- > 0;)
          if (Touch(together[k], iGroups[other])) {
            together.push_back(iGroups[other]);
            iGroups.erase(iGroups.begin() + static_cast<std::ptrdiff_t>(other));
          }
      if (together.size() > 1) Lean(together);
    }
  }

  void LeanTogether(std::span<const Group> iGroups) {
    _IsHidden = false;
    if (iGroups.size() == 1 && HaveLeaned(iGroups[0].Walls)) return;  // with others in line
    LeanOrDivide(iGroups);
    if (iGroups.size() == 1 && _IsHidden && std::ranges::none_of(iGroups[0].Walls, [this](int iWall) {
          return _Walls[iWall].Face.IsNull() || _Result.Leaning.Contains(_Walls[iWall].Face);
        }))
      if (!LeanInLine(iGroups[0])) _Hidden.push_back({iGroups[0], _Result.Shape});
  }
  // What hides a wall may be others on its surface, as beyond a slot.
  bool LeanInLine(const Group& iGroup) {
    Group all = iGroup;
    const auto isInLine = [&](const Wall& iOther) {
      return std::ranges::any_of(iGroup.Walls, [&](int iWall) {
        const auto& [face, profile] = _Walls[iWall];
        return profile.IsSame(iOther.Profile) && Overlap(profile.FindWidth(face), iOther.Profile.FindWidth(iOther.Face));
      });
    };
    for (int other = 0; other < std::ssize(_Walls); ++other)
      if (!HaveLeaned({other}) && std::ranges::find(iGroup.Walls, other) == iGroup.Walls.end() && isInLine(_Walls[other]))
        all.Walls.push_back(other);
    if (all.Walls.size() == iGroup.Walls.size()) return false;
    // Smaller walls may be in line with the same large one, each with some of the others.
    const std::set<int> walls(all.Walls.begin(), all.Walls.end());
    if (std::ranges::any_of(_FailedInLine, [&](const std::set<int>& iFailed) { return std::ranges::includes(iFailed, walls); }))
      return false;
    if (Lean(std::span(&all, 1)) || LeanOnWedges(all)) return true;
    _FailedInLine.push_back(walls);
    return false;
  }
  // A wall may go past another one that lies a low step away, unless that leans with it.
  bool LeanWithSteppedWalls(const Group& iGroup) {
    Group together = iGroup;
    for (const Group& other : _Groups)
      if (IsSameHeight(other.Pivot, iGroup.Pivot) && !HaveLeaned(other.Walls) && other.Walls != iGroup.Walls &&
          std::ranges::any_of(iGroup.Walls, [&](int iWall) { return PassesAny(iWall, iGroup.Pivot, other.Walls); }))
        together.Walls.insert(together.Walls.end(), other.Walls.begin(), other.Walls.end());
    return together.Walls.size() > iGroup.Walls.size() && (Lean(std::span(&together, 1)) || LeanOnWedges(together));
  }
  bool PassesAny(int iWall, double iPivot, const std::vector<int>& iOthers) const {
    constexpr double same = 1e-3;
    const auto& [face, profile] = _Walls[iWall];
    if (!profile.IsPlane() || face.IsNull()) return false;
    const DraftWay::Span width = profile.FindWidth(face);
    const double reach = FindSpan(face, [&](const gp_Pnt& iPoint) { return profile.WayOf(iPoint, iPivot); }).High;
    return std::ranges::any_of(iOthers, [&](int iOther) {
      const auto& [other, its] = _Walls[iOther];
      if (other.IsNull() || !its.IsPlane() || (its.GetOut() - profile.GetOut()).Magnitude() > same ||
          !Overlap(width, its.FindWidth(other)))
        return false;
      const double ahead = _Sign * FindSpan(other, [&](const gp_Pnt& iPoint) { return profile.DistanceOf(iPoint); }).High;
      return ahead > Near && ahead < reach;
    });
  }
  // By halves where that fails.
  void LeanOrDivide(std::span<const Group> iGroups) {
    if (iGroups.empty() || Lean(iGroups)) return;
    if (iGroups.size() > 1) {
      LeanTogether(iGroups.first(iGroups.size() / 2));
      LeanTogether(iGroups.subspan(iGroups.size() / 2));
    } else if (LeanWithSteppedWalls(iGroups[0]) ||
               (!(HasRounds(iGroups[0]) && HasPlanes(iGroups[0])) && LeanOnWedges(iGroups[0]))) {
      return;
    } else if (const std::vector<int>& walls = iGroups[0].Walls; walls.size() > 1) {
      const Progress before = GetProgress();
      LeanOneByOne(walls);
      if (HasRounds(iGroups[0]) && !HaveLeaned(walls)) {
        // Walls that are left upright end with wider steps than those at features on the way of all together.
        const Progress after = GetProgress();
        GoBackTo(before);
        if (!LeanOnWedges(iGroups[0], true)) GoBackTo(after);
      }
    } else if (!_Walls[walls[0]].Face.IsNull() && !WaitsForSteps(walls[0])) {
      LeanFromOwnRim(walls[0], iGroups[0].Pivot);
    }
  }

  // Where rounds between them may be cut, or follow the planes, which lean together or one after the other. Those rounds must
  // lean at last, too.
  void LeanOneByOne(const std::vector<int>& iGroup) {
    const Progress before = GetProgress();
    const auto hasFollowed = [this](int iWall) { return _Result.Rounds.Contains(_Walls[iWall].Face); };
    for (const bool mayFollow : {true, false}) {
      _MayWallsFollow = mayFollow;
      std::vector<int> planes = iGroup;
      std::erase_if(planes, [this](int iWall) { return !_Walls[iWall].Profile.IsPlane(); });
      if (mayFollow && planes.size() > 1 && planes.size() < iGroup.size()) {
        const Group together{planes, FindPivot(planes), 0};
        Lean(std::span(&together, 1));
      }
      for (const int wall : SortByArea(iGroup)) {
        if (!_Walls[wall].Profile.IsPlane()) LeanWithSteps();  // the rounds beside them may lean then
        if (_Walls[wall].Face.IsNull() || _Result.Leaning.Contains(_Walls[wall].Face)) continue;
        if (hasFollowed(wall) && LeanBetween(_Walls[wall].Face)) continue;
        const Group alone{{wall}, FindPivot({wall}), 0}, inLine{{wall}, FindPivotInLine(wall), 0};
        if (Lean(std::span(&inLine, 1)) || LeanOnWedges(inLine)) continue;
        if (!IsSameHeight(alone.Pivot, inLine.Pivot) && (Lean(std::span(&alone, 1)) || LeanOnWedges(alone))) continue;
        // Where a round wall goes on smoothly above its rim no wedge can end, but one that begins there doesn't have to.
        if (const Group atRim{{wall}, FindPivot({wall}, true), 0};
            _Sign > 0 && !_Walls[wall].Profile.IsPlane() && !IsSameHeight(atRim.Pivot, alone.Pivot))
          LeanOnWedges(atRim);
      }
      if (std::ranges::none_of(iGroup, hasFollowed)) break;
      GoBackTo(before);
    }
    _MayWallsFollow = false;
  }

  // Not together with those in line, which may hide it then, or it them.
  void LeanFromOwnRim(int iWall, double iPivotInLine) {
    const Group alone{{iWall}, FindPivot({iWall}), 0};
    if (!IsSameHeight(alone.Pivot, iPivotInLine) && !Lean(std::span(&alone, 1))) LeanOnWedges(alone);
  }

  // Planes for which there is no other way.
  void LeanWithSteps() {
    for (const Group& wall : std::exchange(_Stepped, {}))
      if (const TopoDS_Shape& face = _Walls[wall.Walls[0]].Face; !face.IsNull() && !_Result.Leaning.Contains(face))
        if (const Group now = FromRimsNow(wall); !LeanOnWedges(now, true)) LeanFromOwnRim(wall.Walls[0], now.Pivot);
  }
  bool WaitsForSteps(int iWall) const {
    return std::ranges::any_of(_Stepped, [&](const Group& iGroup) { return iGroup.Walls[0] == iWall; });
  }

  // Where borders beside the walls come or go. Planes that can't lean but with steps beside them wait until others have leaned.
  bool LeanOnWedges(const Group& iGroup, bool iIsKnown = false) {
    const bool isHurried = iGroup.Walls.size() == 1 && _Hurried.contains(iGroup.Walls[0]);
    const double mostSteps = iIsKnown || isHurried ? WidestSteps : FewSteps;
    std::vector<NewSurface> surfaces;
    for (const int wall : iGroup.Walls) {
      const auto& [face, profile] = _Walls[wall];
      if (face.IsNull() || _WithoutGround.contains(wall)) continue;
      const DraftWay::Span span = FindSpan(face, [&](const gp_Pnt& iPoint) { return profile.HeightOf(iPoint); });
      surfaces.push_back({face, profile.LeanFrom(iGroup.Pivot, span.Low, span.High, iGroup.Walls.size() > 1)});
      if (surfaces.back().Surface.IsNull()) return false;
    }
    // It takes long: the more walls have failed and still stand, the larger one must be that isn't known to lean.
    // Small free-form ones, as the strokes of letters, take the longest: the engine looks for common points with the old wall.
    constexpr double least = 0.002, leastFree = 0.01, growth = 1.5;
    const bool isFree = std::ranges::any_of(
        surfaces, [](const NewSurface& iWall) { return GeomAdaptor_Surface(iWall.Surface).GetType() >= GeomAbs_BezierSurface; });
    double area = 0, all = 0;
    for (const NewSurface& wall : surfaces) area += AreaOf(wall.Face);
    for (const Wall& wall : _Walls)
      if (!wall.Face.IsNull()) all += AreaOf(wall.Face);
    const auto failures = std::ranges::count_if(_FailedWedges, [this](int iWall) { return !HaveLeaned({iWall}); });
    if (surfaces.empty() || (isFree && area < leastFree * all) || (!iIsKnown && area < least * std::pow(growth, failures) * all))
      return false;
    _FailedWedges.insert(iGroup.Walls[0]);
    const auto leanOn = [&](const Resurfaced& iMoved) {
      if (iMoved.Shape.IsNull() || !IsOpen(surfaces, iMoved)) return false;
      Accept(surfaces, {}, iMoved);
      return true;
    };
    // Straight ones take a small part of the time, and above a parting they do oftener. Others may leave less beside the wall
    // that something covers.
    constexpr double narrow = 0.01;
    WedgeTries& wedges = FindTries(surfaces);
    const Resurfaced straight =
        _Way.IsAdding() && _IsAboveParting ? MoveOnStraightWedges(surfaces, std::max(mostSteps, narrow), wedges) : Resurfaced();
    if (straight.Steps <= FewSteps && !straight.Shape.IsNull() && (AreNewFacesOpen(straight) || LieAmongFreeForms(surfaces)) &&
        leanOn(straight))
      return true;
    const Resurfaced moved = MoveOnWedges(surfaces, mostSteps, wedges);
    if ((moved.HasWideSteps || straight.HasWideSteps) && iGroup.Walls.size() == 1) {
      _Stepped.push_back(iGroup);
      _Waiting.insert(iGroup.Walls[0]);
    }
    return leanOn(moved) || leanOn(straight) || leanOn(MoveOnWedgesToFloor(surfaces, mostSteps));
  }

  // Walls for which there is no other way, with corners of their own beside those of faces that stay.
  void LeanLeavingCorners(const std::vector<Group>& iGroups) {
    _LeavesCorners = true;
    for (const Group& group : iGroups)
      for (const int wall : group.Walls) {
        if (HaveLeaned({wall})) continue;
        const Group alone{{wall}, FindPivotInLine(wall), 0};
        Lean(std::span(&alone, 1));
      }
    _LeavesCorners = false;
  }

  // Of the same walls of this solid, which get the surfaces that they had then.
  WedgeTries& FindTries(std::vector<NewSurface>& ioWalls) {
    if (!_Tries.empty() && !_Tries.front().Solid.IsEqual(_Result.Shape)) _Tries.clear();
    for (const KnownTries& known : _Tries)
      if (std::ranges::equal(known.Walls, ioWalls, IsSameWall)) {
        ioWalls = known.Walls;
        return *known.Tries;
      }
    return *_Tries.emplace_back(_Result.Shape, ioWalls, CreateWedgeTries()).Tries;
  }

  // What failed with wedges fails again as long as nothing has changed beside the walls. So it does with less wide steps, and
  // with wider ones, too, unless it has been found that those would do. Steps that were far too wide stay so.
  using MoveKind = KnownMove::Way;
  static bool FailsWith(double iMostSteps, const KnownMove& iKnown) {
    return iKnown.Kind >= MoveKind::OnWedges && iKnown.Moved.Shape.IsNull() &&
           (iMostSteps <= iKnown.Limit || !iKnown.Moved.HasWideSteps);
  }
  template <class Attempt>
  Resurfaced MoveOnce(MoveKind iKind, double iLimit, const std::vector<NewSurface>& iWalls, std::size_t iBorders,
                      const Attempt& iAttempt) {
    const auto isAlike = [](const NewSurface& iFirst, const NewSurface& iSecond) {
      return AreSameSurface(iFirst.Surface, iSecond.Surface) &&
             (iFirst.Face.IsEqual(iSecond.Face) || AreAlike({iFirst.Face}, {iSecond.Face}));
    };
    const auto known = std::ranges::find_if(_KnownMoves, [&](const KnownMove& iKnown) {
      if (iKnown.Kind != iKind || iKnown.Borders != iBorders) return false;
      const bool isSameSolid = iKnown.Solid.IsEqual(_Result.Shape), fails = FailsWith(iLimit, iKnown);
      if (isSameSolid) return (fails || iKnown.Limit == iLimit) && std::ranges::equal(iKnown.Walls, iWalls, IsSameWall);
      return fails && std::ranges::equal(iKnown.Walls, iWalls, isAlike) &&
             (iKnown.Moved.AreFarOff || !HasChangedBeside(iWalls, iKnown));
    });
    if (known != _KnownMoves.end()) return known->Moved;
    const Resurfaced moved = iAttempt();
    _KnownMoves.push_back({iKind, iLimit, _Result.Shape, iWalls, iBorders, moved});
    return moved;
  }

  Resurfaced MoveOnWedges(const std::vector<NewSurface>& iWalls, double iMostSteps, WedgeTries& ioTries) {
    const auto putOnWedges = [&](const TopoDS_Shape& iSolid, const FaceMaps& iMaps, const std::vector<NewSurface>& iSome) {
      return PutOnWedges(iSolid, iMaps, iSome, _Way, iMostSteps);
    };
    return MoveOnce(MoveKind::OnWedges, iMostSteps, iWalls, 0, [&] {
      Resurfaced moved = PutOnWedges(_Result.Shape, _Maps, iWalls, _Way, iMostSteps, ioTries);
      // Those with wide steps get another turn, see LeanWithSteps.
      if (moved.Shape.IsNull() ? moved.HasWideSteps && iMostSteps < WidestSteps : moved.Steps <= FewSteps) return moved;
      const Resurfaced bare = MoveBare(_Result.Shape, _Maps, iWalls, putOnWedges);
      if (!bare.Shape.IsNull() && (moved.Shape.IsNull() || bare.Steps < moved.Steps)) return bare;
      moved.HasWideSteps = moved.HasWideSteps || bare.HasWideSteps;
      moved.AreFarOff = moved.AreFarOff && bare.AreFarOff;
      return moved;
    });
  }
  Resurfaced MoveOnStraightWedges(const std::vector<NewSurface>& iWalls, double iMostSteps, WedgeTries& ioTries) {
    return MoveOnce(MoveKind::OnStraightWedges, iMostSteps, iWalls, 0,
                    [&] { return PutOnStraightWedges(_Result.Shape, _Maps, iWalls, _Way, iMostSteps, ioTries); });
  }
  Resurfaced MoveOnWedgesToFloor(const std::vector<NewSurface>& iWalls, double iMostSteps) {
    if (!_Way.IsAdding() || (_IsAboveParting && !_Way.Floor)) return {};
    return MoveOnce(MoveKind::OnWedgesToFloor, iMostSteps, iWalls, 0,
                    [&] { return PutOnWedgesToFloor(_Result.Shape, _Maps, iWalls, _Way, iMostSteps); });
  }
  Bnd_Box FindPlaceOfWedges(const std::vector<NewSurface>& iWalls) const {
    Bnd_Box place;
    for (const NewSurface& wall : iWalls) {
      const TopoDS_Face& face = TopoDS::Face(wall.Face);
      BRepBndLib::Add(face, place);
      VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
          if (!next.IsSame(face) && IsSmooth(iEdge, face, TopoDS::Face(next))) BRepBndLib::Add(next, place);
      });
    }
    place.Enlarge(2 * WedgeBlock::Near * _Way.Sine / _Way.Cosine * std::sqrt(place.SquareExtent()));
    return place;
  }
  // Among many free-form faces the engine takes very long to cut wedges, and mostly in vain.
  bool LieAmongFreeForms(const std::vector<NewSurface>& iWalls) const {
    constexpr int many = 8;
    const Bnd_Box place = FindPlaceOfWedges(iWalls);
    int count = 0;
    for (int k = 1; k <= _Maps.Faces.Extent(); ++k) {
      const GeomAbs_SurfaceType type = BRepAdaptor_Surface(TopoDS::Face(_Maps.Faces(k)), false).GetType();
      if (type != GeomAbs_BezierSurface && type != GeomAbs_BSplineSurface) continue;
      Bnd_Box box;
      BRepBndLib::Add(_Maps.Faces(k), box);
      count += !place.IsOut(box);
    }
    return count >= many;
  }
  // Whether the solid is another one than before where wedges at these walls lie. Faces there may have got other borders
  // farther away.
  bool HasChangedBeside(const std::vector<NewSurface>& iWalls, const KnownMove& iBefore) const {
    std::vector<WedgeBlock> blocks;
    std::vector<Bnd_Box> places;
    const double reach = iBefore.Kind == MoveKind::OnWedgesToFloor ? WedgeBlock::Far : WedgeBlock::Near;
    try {
      for (const NewSurface& wall : iWalls) {
        const auto block = WedgeBlock::Find({TopoDS::Face(wall.Face)}, wall.Surface, _Maps, _Way.Pull, _Sign, reach);
        if (!block) return true;
        blocks.push_back(*block);
        BRepBndLib::Add(block->GetShape(), places.emplace_back());
      }
    } catch (const Standard_Failure&) {
      return true;
    }
    const auto isBeside = [&](const TopoDS_Shape& iCell) {
      constexpr double more = 1.5;
      Bnd_Box box;
      BRepBndLib::Add(iCell, box);
      for (std::size_t k = 0; k < blocks.size(); ++k) {
        if (places[k].IsOut(box)) continue;
        const DraftWay::Span way = FindSpan(iCell, [&](const gp_Pnt& iPoint) { return _Sign * blocks[k].OutwardOf(iPoint); });
        if (way.High > -2 * blocks[k].GetOverlap() && way.Low < more * blocks[k].GetDepth()) return true;
      }
      return false;
    };
    const auto findBeside = [&](const TopoDS_Shape& iSolid, const TopoDS_Shape& iOther, TopAbs_ShapeEnum iKind) {
      TopTools_IndexedMapOfShape cells, others;
      TopExp::MapShapes(iSolid, iKind, cells);
      TopExp::MapShapes(iOther, iKind, others);
      std::vector<TopoDS_Shape> beside;
      for (int k = 1; k <= cells.Extent(); ++k)
        if (!others.Contains(cells(k)) && isBeside(cells(k))) beside.push_back(cells(k));
      return beside;
    };
    const TopoDS_Shape& before = iBefore.Solid;
    if (!AreAlike(findBeside(_Result.Shape, before, TopAbs_EDGE), findBeside(before, _Result.Shape, TopAbs_EDGE))) return true;
    const std::vector<TopoDS_Shape> faces = findBeside(_Result.Shape, before, TopAbs_FACE),
                                    former = findBeside(before, _Result.Shape, TopAbs_FACE);
    const auto hasOther = [](const std::vector<TopoDS_Shape>& iFaces, const std::vector<TopoDS_Shape>& iOthers) {
      return std::ranges::any_of(iFaces, [&](const TopoDS_Shape& iFace) {
        const Handle(Geom_Surface) own = BRep_Tool::Surface(TopoDS::Face(iFace));
        return std::ranges::none_of(
            iOthers, [&](const TopoDS_Shape& iOther) { return AreSameSurface(own, BRep_Tool::Surface(TopoDS::Face(iOther))); });
      });
    };
    return hasOther(faces, former) || hasOther(former, faces);
  }
  // Whether edges of cells run in the same places. Steps that change nothing there make some of them anew.
  static bool AreAlike(const std::vector<TopoDS_Shape>& iCells, const std::vector<TopoDS_Shape>& iOthers) {
    constexpr double same = 1e-5;
    using Lines = std::vector<std::vector<gp_Pnt>>;
    const auto findLines = [](const std::vector<TopoDS_Shape>& iSome) {
      Lines lines;
      for (const TopoDS_Shape& cell : iSome)
        VisitEdges(cell, [&](const TopoDS_Edge& iEdge) { lines.push_back(PointsOn(iEdge)); });
      return lines;
    };
    const Lines lines = findLines(iCells), others = findLines(iOthers);
    const auto isSame = [](const gp_Pnt& iFirst, const gp_Pnt& iSecond) { return iFirst.IsEqual(iSecond, same); };
    return lines.size() == others.size() && std::ranges::all_of(lines, [&](const std::vector<gp_Pnt>& iLine) {
             return std::ranges::any_of(others, [&](const std::vector<gp_Pnt>& iOther) {
               return std::ranges::equal(iLine, iOther, isSame) ||
                      std::equal(iLine.begin(), iLine.end(), iOther.rbegin(), iOther.rend(), isSame);
             });
           });
  }
  static bool IsSameWall(const NewSurface& iFirst, const NewSurface& iSecond) {
    return iFirst.Face.IsEqual(iSecond.Face) && AreSameSurface(iFirst.Surface, iSecond.Surface);
  }
  // Made anew from the same walls, whose borders may have been found anew, too.
  static bool AreSameSurface(const Handle(Geom_Surface) & iFirst, const Handle(Geom_Surface) & iSecond) {
    if (iFirst == iSecond) return true;
    if (iFirst->DynamicType() != iSecond->DynamicType()) return false;
    constexpr double same = 1e-9, near = 1e-7;
    const GeomAdaptor_Surface first(iFirst), second(iSecond);
    if (first.GetType() == GeomAbs_Plane)
      return first.Plane().Axis().IsParallel(second.Plane().Axis(), same) &&
             first.Plane().Distance(second.Plane().Location()) < near;
    if (first.GetType() == GeomAbs_Cylinder)
      return first.Cylinder().Axis().IsCoaxial(second.Cylinder().Axis(), same, near) &&
             std::abs(first.Cylinder().Radius() - second.Cylinder().Radius()) < near;
    double lowU, highU, lowV, highV;
    iFirst->Bounds(lowU, highU, lowV, highV);
    constexpr double wide = 1;  // of surfaces without end
    const ParamBox box{std::max(lowU, -wide), std::min(highU, wide), std::max(lowV, -wide), std::min(highV, wide)};
    constexpr int steps = 3;
    for (int u = 0; u <= steps; ++u)
      for (int v = 0; v <= steps; ++v) {
        const gp_XY place = box.At(double(u) / steps, double(v) / steps);
        if (iFirst->Value(place.X(), place.Y()).Distance(iSecond->Value(place.X(), place.Y())) > same) return false;
      }
    return true;
  }

  bool LeanBetween(const TopoDS_Shape& iRound) {
    FollowingRounds leaning = LeanBetweenPlanes(_Maps, TopoDS::Face(iRound), _Way);
    if (leaning.Rounds.empty()) return false;
    const std::vector<NewSurface> walls = std::exchange(leaning.Rounds, {});
    const DraftWay::Span span = FindSpan(iRound, [&](const gp_Pnt& iPoint) { return _Way.Pull * gp_Vec(iPoint.XYZ()); });
    return Move(walls, leaning, (span.High - span.Low) * _Way.Sine / _Way.Cosine);
  }

  // Those between walls of several groups, too.
  void LeanRounds() {
    TopTools_MapOfShape tried;
    for (bool hasChanged = true; std::exchange(hasChanged, false);) {
      for (const TopoDS_Shape& round : InOrder(_Result.Rounds, _Result.Shape))
        if (tried.Add(round) && LeanBetween(round)) {
          hasChanged = true;
          break;
        }
    }
  }

  // Adds groups that can lean together with the known ones, as many at a time as there can be, and answers the others. With every
  // failure the area grows that is worth another try.
  std::vector<Group> AddLeaning(std::span<const Group> iMore, std::vector<Group>& ioTogether, double& ioLeastArea) {
    constexpr double growth = 1.2;
    const auto known = static_cast<std::ptrdiff_t>(ioTogether.size());
    double area = 0;
    for (const Group& group : iMore) area += group.Area;
    if (area < ioLeastArea) return {iMore.begin(), iMore.end()};
    ioTogether.insert(ioTogether.end(), iMore.begin(), iMore.end());
    if (iMore.empty() || Lean(ioTogether, false, true)) return {};
    ioLeastArea *= growth;
    ioTogether.erase(ioTogether.begin() + known, ioTogether.end());
    if (iMore.size() == 1) return {iMore[0]};
    std::vector<Group> left = AddLeaning(iMore.first(iMore.size() / 2), ioTogether, ioLeastArea);
    std::ranges::copy(AddLeaning(iMore.subspan(iMore.size() / 2), ioTogether, ioLeastArea), std::back_inserter(left));
    return left;
  }

  // All at one go, but for those that keep the others from it.
  bool LeanMost(std::vector<Group> iGroups) {
    const auto isBlamed = [this](const Group& iGroup) {
      return std::ranges::any_of(iGroup.Walls, [this](int iWall) { return _Blamed.Contains(_Walls[iWall].Face); });
    };
    while (iGroups.size() > 1) {
      _Blamed.Clear();
      if (Lean(iGroups)) return true;
      const auto rest = std::ranges::stable_partition(iGroups, std::not_fn(isBlamed));
      if (rest.size() == iGroups.size() || rest.empty()) break;
      iGroups.erase(rest.begin(), rest.end());
    }
    // It doesn't show which. Some can lean with smaller ones only, as beside bevels.
    std::vector<Group> together;
    constexpr double crumbs = 1e-4;
    double leastArea = 0;
    for (const Group& group : iGroups) leastArea += crumbs * group.Area;
    for (std::size_t before = iGroups.size() + 1; !iGroups.empty() && iGroups.size() < before;) {
      before = iGroups.size();
      iGroups = AddLeaning(iGroups, together, leastArea);
    }
    return together.size() > 1 && Lean(together);
  }

  bool Lean(std::span<const Group> iGroups) { return Lean(iGroups, false) || (_HasWideRims && Lean(iGroups, true)); }
  bool Lean(std::span<const Group> iGroups, bool iCoversRims, bool iIsTrial = false) {
    _HasWideRims = false;
    if (std::ranges::any_of(iGroups, [this](const Group& iGroup) {
          return std::ranges::any_of(iGroup.Walls, [this](int iWall) { return _Wedged.Contains(_Walls[iWall].Face); });
        }))
      return false;
    std::vector<NewSurface> surfaces;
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
        for (const TopoDS_Shape& rim : FindWideRims(_Walls[wall])) {
          if (known.Contains(rim) || _Kept.Contains(rim)) continue;
          _HasWideRims = true;
          if (iCoversRims && known.Add(rim)) surfaces.push_back({rim, surface});
        }
        for (std::size_t k = first; k < surfaces.size(); ++k)
          VisitEdges(TopoDS_Shape(surfaces[k].Face), [&](const TopoDS_Edge& iEdge) {
            for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
              if (!known.Contains(next) && !_Kept.Contains(next) &&
                  ((IsPassed(next, profile, group.Pivot) && IsBefore(next, _Walls[wall], reach)) ||
                   (k == first && IsLeftBehind(next, iEdge, _Walls[wall], group.Pivot)))) {
                known.Add(next);
                surfaces.push_back({next, surface});
              }
          });
      }
    if (reach < Near || (_Sign < 0 && PassHollows(iGroups, surfaces, reach))) return false;
    if (iIsTrial) return Move(surfaces, {}, reach, true);
    const bool wasHidden = std::exchange(_IsHidden, false);
    if (Move(surfaces, {}, reach) || MoveWithRounds(surfaces, reach)) return true;
    // Without what stands on them walls come to the same places, where something hides them. Countersinks had better come back
    // than be covered, so that many walls are bared for them, too.
    const bool mayBeBare = iGroups.size() == 1 || (_HasWideRims && !iCoversRims);
    if (!_IsHidden && mayBeBare && MoveBareWalls(surfaces, {}, reach)) return true;
    _IsHidden = _IsHidden || wasHidden;
    return false;
  }

  // Whether walls go back through the skin of a hollow behind them. In their places they can't: that has to be cut open.
  bool PassHollows(std::span<const Group> iGroups, const std::vector<NewSurface>& iSurfaces, double iReach) {
    std::vector<TopoDS_Shape> moving;
    for (const NewSurface& each : iSurfaces) moving.push_back(each.Face);
    AddNeighbours(moving);
    TopTools_MapOfShape changing;
    for (const TopoDS_Shape& face : moving) changing.Add(face);
    bool hasAny = false;
    for (const Group& group : iGroups)
      for (const int wall : group.Walls)
        if (!_Walls[wall].Face.IsNull() && PassesHollow(_Walls[wall], group.Pivot, changing, iReach)) {
          _Blamed.Add(_Walls[wall].Face);
          hasAny = true;
        }
    return hasAny;
  }
  bool PassesHollow(const Wall& iWall, double iPivot, const TopTools_MapOfShape& iChanging, double iReach) {
    constexpr double least = 1e-2;
    const TopoDS_Face& face = TopoDS::Face(iWall.Face);
    const auto isPassed = [&](const gp_Pnt& iPoint) {
      return iWall.Profile.DistanceOf(iPoint) < -least &&
             iWall.Profile.PivotFor(iPoint) > iPivot + least * _Way.Cosine / _Way.Sine;
    };
    Bnd_Box near;
    BRepBndLib::Add(face, near);
    near.Enlarge(iReach);
    std::optional<ShapeAnalysis_Surface> surface;
    std::optional<BRepTopAdaptor_FClass2d> border;
    const auto isBehind = [&](const gp_Pnt& iPoint) {
      if (near.IsOut(iPoint) || !isPassed(iPoint)) return false;
      if (!border) {
        surface.emplace(BRep_Tool::Surface(face));
        border.emplace(face, 1e-7);
      }
      return border->Perform(surface->ValueOfUV(iPoint, 1e-7)) == TopAbs_IN;
    };
    for (int each = 1; each <= _Maps.Faces.Extent(); ++each)
      if (const TopoDS_Shape& other = _Maps.Faces(each);
          !iChanging.Contains(other) && std::ranges::any_of(FindPlacesNear(TopoDS::Face(other), near), isBehind))
        return true;
    return false;
  }
  // All over a face, if any lie there.
  std::span<const gp_Pnt> FindPlacesNear(const TopoDS_Face& iFace, const Bnd_Box& iBox) {
    if (!_Places->IsBound(iFace)) {
      PlacesOnFace places;
      BRepBndLib::Add(iFace, places.Box);
      _Places->Bind(iFace, places);
    }
    PlacesOnFace& known = _Places->ChangeFind(iFace);
    if (known.Box.IsOut(iBox)) return {};
    if (known.Places.empty()) {
      VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) { std::ranges::copy(PointsOn(iEdge), std::back_inserter(known.Places)); });
      AnyPlace(iFace, [&](const gp_Pnt& iPoint, const gp_Vec&) {
        known.Places.push_back(iPoint);
        return false;
      });
    }
    return known.Places;
  }

  static std::vector<NewSurface> WithRounds(std::vector<NewSurface> iSurfaces, const FollowingRounds& iRounds) {
    iSurfaces.insert(iSurfaces.end(), iRounds.Rounds.begin(), iRounds.Rounds.end());
    return iSurfaces;
  }

  // What stands on them comes back afterwards.
  bool MoveBareWalls(const std::vector<NewSurface>& iSurfaces, const FollowingRounds& iRounds, double iReach) {
    const std::vector<NewSurface> all = WithRounds(iSurfaces, iRounds);
    const Resurfaced moved = MoveOnce(MoveKind::Bare, iReach, all, iRounds.Borders.size(), [&] {
      return MoveBare(_Result.Shape, _Maps, all,
                      [&](const TopoDS_Shape& iBare, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls) {
                        return ResurfaceNear(iBare, iMaps, iWalls, iReach, iRounds.Borders);
                      });
    });
    if (moved.Shape.IsNull() || !IsOpen(iSurfaces, moved)) return false;
    Accept(iSurfaces, iRounds, moved);
    return true;
  }

  // A round that leans too little in good part, but isn't among the walls that can lean here.
  bool IsOtherWall(const TopoDS_Shape& iRound) const {
    constexpr double most = 0.1;  // rounds between a wall and what is level lean too little beside the wall alone
    if (std::ranges::any_of(_Walls, [&](const Wall& iWall) { return iWall.Face.IsSame(iRound); })) return false;
    int all = 0, steep = 0;
    AnyPlace(TopoDS::Face(iRound), [&](const gp_Pnt&, const gp_Vec& iNormal) {
      ++all;
      if (std::abs(iNormal * _Way.Pull) < _Way.Sine - LeastRise) ++steep;
      return false;
    });
    return steep > most * all;
  }

  // From a rim that isn't level a leaning wall leaves the rounds beside it.
  bool MoveWithRounds(const std::vector<NewSurface>& iSurfaces, double iReach) {
    TopTools_MapOfShape kept = _Kept;
    if (!_MayWallsFollow)
      for (const Wall& wall : _Walls)
        if (!wall.Face.IsNull()) kept.Add(wall.Face);
    try {
      const FollowingRounds rounds = FollowWithRounds(_Maps, iSurfaces, kept, iReach);
      if (_IsExact && std::ranges::any_of(rounds.Rounds, [this](const NewSurface& iRound) { return IsOtherWall(iRound.Face); })) {
        _HasLeftWalls = true;
        _CouldLean = _CouldLean || Move(iSurfaces, rounds, iReach, true);
        return false;
      }
      return !rounds.Rounds.empty() && (Move(iSurfaces, rounds, iReach) || MoveBareWalls(iSurfaces, rounds, iReach));
    } catch (const Standard_Failure&) {
      return false;
    }
  }

  bool Move(const std::vector<NewSurface>& iSurfaces, const FollowingRounds& iRounds, double iReach, bool iIsTrial = false) {
    const std::vector<NewSurface> all = WithRounds(iSurfaces, iRounds);
    const Resurfaced moved =
        MoveOnce(_LeavesCorners ? MoveKind::LeavingCorners : MoveKind::InPlace, iReach, all, iRounds.Borders.size(),
                 [&] { return ResurfaceNear(_Result.Shape, _Maps, all, iReach, iRounds.Borders, _LeavesCorners); });
    if (_Blamed.IsEmpty()) _Blamed = WithPassed(moved.Blamed, all);
    if (moved.Shape.IsNull() || !IsOpen(iSurfaces, moved)) return false;
    if (!iIsTrial) Accept(iSurfaces, iRounds, moved);
    return true;
  }

  static Resurfaced ResurfaceNear(const TopoDS_Shape& iSolid, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls,
                                  double iReach, const std::vector<GuidedEdge>& iBorders = {}, bool iLeavesCorners = false) {
    constexpr int near = 2, far = 6;  // where faces beside the walls go too, more may change
    const Resurfaced moved = Resurface(iSolid, iMaps, iWalls, iReach, near, iBorders, iLeavesCorners);
    return moved.IsTooNarrow ? Resurface(iSolid, iMaps, iWalls, iReach, far, iBorders, iLeavesCorners) : moved;
  }

  // As a map has them, the order would change from run to run.
  static std::vector<TopoDS_Shape> InOrder(const TopTools_MapOfShape& iFaces, const TopoDS_Shape& iShape) {
    std::vector<TopoDS_Shape> sorted;
    TopTools_MapOfShape known;
    for (TopExp_Explorer face(iShape, TopAbs_FACE); face.More(); face.Next())
      if (iFaces.Contains(face.Current()) && known.Add(face.Current())) sorted.push_back(face.Current());
    return sorted;
  }

  static TopTools_MapOfShape FacesOf(const std::vector<NewSurface>& iSurfaces) {
    TopTools_MapOfShape faces;
    for (const NewSurface& each : iSurfaces) faces.Add(each.Face);
    return faces;
  }

  // What a wall passes on its way becomes a part of it, which may be covered as the rest. Without a parting that could be its
  // foot, with nothing below.
  TopTools_MapOfShape WithPassed(TopTools_MapOfShape iWalls, const std::vector<NewSurface>& iSurfaces) const {
    if (!_IsAboveParting) return iWalls;
    for (const NewSurface& wall : iSurfaces)
      if (iWalls.Contains(wall.Face))
        for (const NewSurface& other : iSurfaces)
          if (other.Surface == wall.Surface) iWalls.Add(other.Face);
    return iWalls;
  }

  // Whether walls that come forward run far beyond their borders, as where both sides of a sharp edge go on until they meet.
  bool MakesFins(const std::vector<NewSurface>& iSurfaces, const Resurfaced& iMoved) {
    bool hasAny = false;
    for (const NewSurface& wall : iSurfaces) {
      const auto known = std::ranges::find_if(_Walls, [&](const Wall& iWall) { return iWall.Face.IsSame(wall.Face); });
      const TopTools_ListOfShape* const images = iMoved.Images.Seek(wall.Face);
      if (known == _Walls.end() || !images) continue;
      for (const TopoDS_Shape& image : *images) {
        std::vector<TopoDS_Shape> pieces;  // of which it has been made
        for (const NewSurface& other : iSurfaces)
          if (const TopTools_ListOfShape* const others = iMoved.Images.Seek(other.Face); others && others->Contains(image))
            pieces.push_back(other.Face);
        constexpr int rings = 2;  // what a wall passes or covers of them is no fin
        for (int ring = 0; ring < rings; ++ring) AddNeighbours(pieces);
        if (!RunsFar(image, pieces, known->Profile)) continue;
        _Blamed.Add(wall.Face);
        hasAny = true;
      }
    }
    return hasAny;
  }
  // Whether any flat wall has gone back over nothing, where there is no parting. It stays from then on.
  bool HaveNoGround(const std::vector<NewSurface>& iSurfaces, const Resurfaced& iMoved) {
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
  // Whether anything goes down past the level ground on which the solid stands, such as a parting.
  bool Sinks(const TopoDS_Shape& iSolid) const {
    const auto findLowest = [this](const TopoDS_Shape& iCell) {
      double lowest = 1e300;
      for (TopExp_Explorer vertex(iCell, TopAbs_VERTEX); vertex.More(); vertex.Next())
        lowest = std::min(lowest, _Way.Pull * gp_Vec(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).XYZ()));
      return lowest;
    };
    const double ground = findLowest(_Result.Shape);
    if (findLowest(iSolid) > ground - Inexact) return false;
    for (int k = 1; k <= _Maps.Faces.Extent(); ++k)
      if (const TopoDS_Face& face = TopoDS::Face(_Maps.Faces(k));
          findLowest(face) < ground + Near && FindRise(face, _Way.Pull) < -1 + Near)
        return true;
    return false;
  }

  void AddNeighbours(std::vector<TopoDS_Shape>& ioFaces) const {
    TopTools_MapOfShape known;
    for (const TopoDS_Shape& face : ioFaces) known.Add(face);
    for (const TopoDS_Shape& face : std::vector(ioFaces))
      VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
          if (known.Add(next)) ioFaces.push_back(next);
      });
  }
  static bool RunsFar(const TopoDS_Shape& iNew, const std::vector<TopoDS_Shape>& iPieces, const WallProfile& iProfile) {
    constexpr double farthest = 2.5, least = 0.01;  // the first in ways of the wall there, of which shorter ones don't count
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
      if (way > least && std::ranges::none_of(old, isNear) && std::ranges::none_of(iPieces, isBeside)) return true;
    }
    return false;
  }

  // Whether nothing stands over walls, neither those that lean by now nor the others. Crumbs, as beside letters, don't count.
  bool IsOpen(const std::vector<NewSurface>& iSurfaces, const Resurfaced& iMoved) {
    if (_Covered.Contains(iMoved.Shape)) {  // when it was tried before
      _IsHidden = true;
      return false;
    }
    if (_Sign > 0 ? Sinks(iMoved.Shape) || MakesFins(iSurfaces, iMoved) : HaveNoGround(iSurfaces, iMoved)) return false;
    if (HasMeltedCorners(iMoved.Shape, {_Result.Shape})) return false;
    constexpr double crumbs = 1e-3, mostStrips = 0.1;  // of what turns
    const TopTools_MapOfShape turned = FacesOf(iSurfaces), shaded = ImagesOf(WithPassed(_Shaded, iSurfaces), iMoved.Images);
    _IsHidden = true;
    _Covered.Add(iMoved.Shape);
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
    open = ImagesOf(open, iMoved.Images);
    open.Unite(ImagesOf(_Result.Leaning, iMoved.Images));
    open.Subtract(shaded);
    open.Subtract(leaning);
    double strips = 0;
    for (const NewSurface& each : iSurfaces) strips += mostStrips * AreaOf(each.Face);
    const double allStrips = strips;
    for (const TopoDS_Shape& face : InOrder(open, iMoved.Shape)) {
      Overhangs& over = _Maps.Faces.Contains(face) ? above : overhangs;  // it may have grown under what stood before
      if (GetsStrip(face, over, allStrips, strips))
        _Grazed.Add(face);
      else if (isLost(face, over))
        return false;
    }
    _IsHidden = false;
    _Covered.Remove(iMoved.Shape);
    return true;
  }

  // What no wall was.
  TopoDS_Compound FindPassed(const std::vector<NewSurface>& iSurfaces) const {
    const BRep_Builder make;
    TopoDS_Compound passed;
    make.MakeCompound(passed);
    for (const NewSurface& each : iSurfaces)
      if (std::ranges::none_of(_Walls, [&](const Wall& iWall) { return iWall.Face.IsSame(each.Face); }))
        make.Add(passed, each.Face);
    return passed;
  }

  // Above a parting a wall may go back under what bulges beside its top. Nothing new is held by that, nor where one comes forward
  // to what something has stood over before, if it stays open for a good part.
  bool IsGrazed(const TopoDS_Shape& iWall, Overhangs& ioAbove) {
    constexpr double most = 0.12;
    const TopoDS_Face& wall = TopoDS::Face(iWall);
    if (!(_Sign < 0 ? _Way.MayOpenHoles : _IsAboveParting) || !ioAbove.Cover(wall)) return false;
    if (_Sign < 0) return ioAbove.FindCoveredShare(wall) < most;
    if (!_Former) _Former = std::make_shared<Overhangs>(_Start, _Way.Pull, *_FacesForLines);
    return ioAbove.LeaveOpen(wall, _MostCovered) && ioAbove.FindCoveredShare(wall, _Former.get()) < most;
  }

  // Above a parting what hangs over the ground beside a wall, as the nose of a hook does, comes forward over that wall with its
  // own sides. Much more has to lean for that.
  bool GetsStrip(const TopoDS_Shape& iWall, Overhangs& ioAbove, double iWholeRoom, double& ioRoom) const {
    constexpr double most = 0.1, remnant = 0.1;  // the second of the whole room, for what is left of walls beside new ones
    const TopoDS_Face& wall = TopoDS::Face(iWall);
    if (_Sign < 0 || !_IsAboveParting || !ioAbove.Cover(wall)) return false;
    const double share = ioAbove.FindCoveredShare(wall), area = share * AreaOf(wall);
    if (area > ioRoom || (share > most && area > remnant * iWholeRoom)) return false;
    ioRoom -= area;
    return true;
  }

  // Sides of wedges, too.
  bool AreNewFacesOpen(const Resurfaced& iMoved) const {
    if (iMoved.Shape.IsNull()) return false;
    Overhangs above(iMoved.Shape, _Way.Pull, *_FacesForLines);
    for (TopExp_Explorer face(iMoved.Changed, TopAbs_FACE); face.More(); face.Next())
      if (!_Maps.Faces.Contains(face.Current()) && above.Cover(TopoDS::Face(face.Current()))) return false;
    return true;
  }

  void Accept(const std::vector<NewSurface>& iSurfaces, const FollowingRounds& iRounds, const Resurfaced& iMoved) {
    TopTools_MapOfShape leaning = ImagesOf(FacesOf(iSurfaces), iMoved.Images);
    leaning.Unite(ImagesOf(_Result.Leaning, iMoved.Images));
    FollowImages(_Result.Images, iMoved.Images);
    _Result.Leaning = leaning;
    _Result.Rounds = ImagesOf(_Result.Rounds, iMoved.Images);
    _Result.Rounds.Unite(ImagesOf(FacesOf(iRounds.Rounds), iMoved.Images));
    _Result.Rounds.Subtract(_Result.Leaning);
    _Kept = ImagesOf(_Kept, iMoved.Images);
    _Wedged = ImagesOf(_Wedged, iMoved.Images);
    _Shaded = ImagesOf(WithPassed(_Shaded, iSurfaces), iMoved.Images);
    _Shaded.Unite(_Grazed);
    _Result.Shape = iMoved.Shape;
    _Maps = FaceMaps(_Result.Shape);
    for (Wall& wall : _Walls) {
      TopTools_ListOfShape now;
      if (const TopTools_ListOfShape* const images = iMoved.Images.Seek(wall.Face))
        now = *images;
      else
        now.Append(wall.Face);
      wall.Face.Nullify();
      constexpr double more = 1 + 1e-6;  // of two that are alike the first
      double area = 0;                   // others may have cut it into pieces, of which the largest counts
      for (const TopoDS_Shape& image : now)
        if (const int index = _Maps.Faces.FindIndex(image)) {
          const double its = now.Size() > 1 ? AreaOf(image) : 1;
          if (its < more * area) continue;
          wall.Face = _Maps.Faces(index);
          area = its;
        }
    }
  }

  const DraftWay& _Way;
  const int _Sign;  // 1 to add matter
  const bool _IsExact;
  const double _MostCovered;
  const bool _IsAboveParting;
  bool _HasLeftWalls = false;    // as rounds have to lean exactly
  bool _CouldLean = false;       // any of those otherwise
  bool _HasWideRims = false;     // beside the walls that were to lean last
  bool _LeavesCorners = false;   // see LeanLeavingCorners
  bool _MayWallsFollow = false;  // rounds among them, until they lean themselves
  std::set<int> _FailedWedges;   // one of the walls that were tried together
  std::vector<std::set<int>> _FailedInLine;
  std::vector<KnownMove>& _KnownMoves;
  struct KnownTries {
    TopoDS_Shape Solid;
    std::vector<NewSurface> Walls;
    std::shared_ptr<WedgeTries> Tries;
  };
  std::vector<KnownTries> _Tries;                                                     // all of one solid
  std::shared_ptr<FacesForLines> _FacesForLines = std::make_shared<FacesForLines>();  // of all copies
  struct PlacesOnFace {
    Bnd_Box Box;
    std::vector<gp_Pnt> Places;
  };
  using PlacesOnFaces = NCollection_DataMap<TopoDS_Shape, PlacesOnFace, TopTools_ShapeMapHasher>;
  std::shared_ptr<PlacesOnFaces> _Places = std::make_shared<PlacesOnFaces>();  // of all copies
  std::vector<Group> _Groups;                                                  // all
  std::vector<Group> _Stepped;                                                 // of one plane each
  struct HiddenGroup {
    Group Walls;
    TopoDS_Shape Solid;  // as it was then
  };
  std::vector<HiddenGroup> _Hidden;
  bool _IsHidden = false;        // what was tried last
  TopTools_MapOfShape _Covered;  // solids in which something stands over walls that have moved
  TopTools_MapOfShape _Kept, _Wedged, _Shaded;
  TopTools_MapOfShape _Blamed;  // for the first failure of what was tried last
  TopTools_MapOfShape _Grazed;  // walls of what was tried last that are covered by little
  LeaningWalls _Result;
  std::vector<Wall> _Walls;
  std::set<int> _Guarded, _Hurried;
  std::set<int> _WithoutGround;  // which stay, see HaveNoGround
  std::set<int> _Waiting;        // all that have
  std::set<int> _Beside;         // see FindLeftBeside
  FaceMaps _Maps;
  const TopoDS_Shape _Start;
  std::shared_ptr<Overhangs> _Former;  // of that
};

}  // namespace

static double AreaOfAll(const TopTools_MapOfShape& iFaces) {
  double area = 0;
  for (TopTools_MapOfShape::Iterator face(iFaces); face.More(); face.Next()) area += AreaOf(face.Value());
  return area;
}

struct LeaningAttempt {
  LeaningWalls Result;
  std::set<int> Waiting;
  std::set<int> LeftBeside;
};

// Walls may come to stand over others that lean later. Where those don't, they are guarded next time, and all in the end.
// Where more would stay for their sake than lies under others without that, they aren't.
static LeaningAttempt LeanAndWait(const WallLeaner& iStart, const std::set<int>& iHurried, bool iMeetFirst) {
  std::set<int> guarded, leaningFirst;
  LeaningAttempt best;
  double most = -1;
  for (bool isFirst = true;; isFirst = false) {
    WallLeaner leaner = iStart;
    const LeaningWalls result = leaner.Run(guarded, iHurried, iMeetFirst);
    std::set<int> covered = leaner.FindCovered(), waiting = leaner.FindWaiting();
    // Those that lean as long as nothing is guarded stay for the sake of that, not as they have waited.
    if (isFirst) leaningFirst = leaner.FindLeaning();
    std::erase_if(waiting, [&](int iWall) { return leaningFirst.contains(iWall); });
    if (const double gain = AreaOfAll(result.Leaning) - leaner.GetAreaOf(covered); gain > most) {
      most = gain;
      best = {result, waiting, leaner.FindLeftBeside()};
    }
    const std::size_t known = guarded.size();
    guarded.merge(covered);
    if (guarded.size() == known) return best;
    for (int wall = 0; !isFirst && wall < leaner.CountWalls(); ++wall) guarded.insert(wall);
  }
}

LeaningWalls LeanWalls(const TopoDS_Shape& iSolids, const TopTools_MapOfShape& iWalls, const TopTools_MapOfShape& iKept,
                       const TopTools_MapOfShape& iWedged, const DraftWay& iWay, bool iIsExact, double iMostCovered,
                       bool iIsAboveParting, std::vector<KnownMove>& ioKnown) {
  const WallLeaner start(iSolids, iWalls, iKept, iWedged, iWay, iIsExact, iMostCovered, iIsAboveParting, ioKnown);
  LeaningAttempt best = LeanAndWait(start, {}, true);
  const auto tryOther = [&](const std::set<int>& iHurried) {
    const LeaningAttempt other = LeanAndWait(start, iHurried, false);
    if (AreaOfAll(other.Result.Leaning) > AreaOfAll(best.Result.Leaning)) best = other;
  };
  if (!best.LeftBeside.empty() && WallLeaner(start).LeanFirst(best.LeftBeside)) tryOther({});
  // It takes as long again, which pays where matter is added above a parting: there steps end on something.
  if (!best.Waiting.empty() && iWay.MayHurry && iWay.IsAdding() && iIsAboveParting) tryOther(best.Waiting);
  return best.Result;
}
