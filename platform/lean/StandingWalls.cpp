/*
 * Keeps the walls of a solid with their profiles and works out which of them lean together, from
 * which pivot, and what they would run over. The constructor collects the walls and fits the
 * rounds. FindGroupsToLean then joins them into groups, gives lone planes their lean, finds each
 * group's pivot and aligns those in line. The tests on walls and groups read faces and neighbours
 * from the stored maps, so Follow has to be called when the solid has changed. Walls are known by
 * their index, which stays the same after construction.
 */
#include "lean/StandingWalls.h"

#include <BRepBndLib.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Tool.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Wire.hxx>
#include <cmath>
#include <functional>
#include <iterator>
#include <numeric>
#include <optional>
#include <utility>

#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/MouldSkin.h"
#include "lean/WallRim.h"
#include "lean/WedgeBlock.h"

// The sign turns comparisons round when matter is removed, so the greater product is the further
// pivot either way. Faces without a profile are left out and FitRounds may drop more, so there can
// be fewer walls than were given.
StandingWalls::StandingWalls(const TopoDS_Shape& iSolid, const TopTools_MapOfShape& iWalls, const DraftWay& iWay)
    : _Way(&iWay), _Sign(iWay.IsAdding() ? 1 : -1), _Solid(iSolid), _Maps(iSolid) {
  for (int face = 1; face <= _Maps.Faces.Extent(); ++face)
    if (iWalls.Contains(_Maps.Faces(face)))
      if (const auto profile = WallProfile::Find(TopoDS::Face(_Maps.Faces(face)), iWay))
        _Walls.push_back({_Maps.Faces(face), *profile});
  FitRounds();
}

// Passes on a neighbour's profile once for every smooth edge between them, so visitors must bear
// repeats.
template <class Visit>
void StandingWalls::VisitSmoothWalls(const Wall& iWall, const Visit& iVisit) const {
  VisitEdges(iWall.Face, [&](const TopoDS_Edge& iEdge) {
    for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
      for (const Wall& other : _Walls)
        if (next.IsSame(other.Face) && IsSmooth(iEdge, TopoDS::Face(iWall.Face), TopoDS::Face(next))) iVisit(other.Profile);
  });
}

// Tells whether a wall goes on smoothly into a face that isn't among the kept walls. A given wall
// that was dropped counts as such a face.
bool StandingWalls::TouchRounds() const {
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

void StandingWalls::FitRounds() {
  // A round may be fitted to one that was itself fitted just before, so passes repeat until one
  // changes nothing. FitTo stands first in the "or", since after a true flag it wouldn't be
  // called.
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
  // Comes last because the tilted ones take part in the fitting above. Groups refer to walls by
  // index, so none is erased after this.
  std::erase_if(_Walls, [](const Wall& iWall) { return iWall.Profile.IsTilted() && !iWall.Profile.IsCorner(); });
}

// A kink is still accepted if one wall is round and the normals at the middle differ by less than
// about 18 degrees, whose cosine is 0.95. Two planes need a smooth edge.
bool StandingWalls::GoOn(const TopoDS_Edge& iEdge, const Wall& iFirst, const Wall& iSecond) {
  constexpr double little = 0.95;
  const TopoDS_Face &first = TopoDS::Face(iFirst.Face), &second = TopoDS::Face(iSecond.Face);
  if (IsSmooth(iEdge, first, second)) return true;
  if (iFirst.Profile.IsPlane() && iSecond.Profile.IsPlane()) return false;
  const auto own = BorderAt(iEdge, first, 0.5), other = BorderAt(iEdge, second, 0.5);
  return own && other && own->Normal * other->Normal > little;
}

// Finds walls that have a corner and the normal there in common, which a search by shared edges
// would miss. Each edge gives its first corner, with its orientation counted in, so the edges
// round a wire give its corners in turn. A visitor may be given the same wall twice.
template <class Visit>
void StandingWalls::VisitTouchingWalls(const Visit& iVisit) const {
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

std::vector<std::vector<int>> StandingWalls::FindGroups() const {
  std::vector<int> groups(_Walls.size());
  // Every wall starts as a group of its own. An entry points to another member, and a group's
  // first is the one that points to itself: if 1 joins 0 and 2 then joins 1, the entries become 0,
  // 0, 0.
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

// Finds the leaning normal that keeps a plane tangent to a conical bend beside it. The bend must
// meet the wall smoothly and fall back behind it; of several, the one whose edge has the furthest
// pivot decides.
std::optional<gp_Vec> StandingWalls::FindLeanRoundBend(const Wall& iWall) const {
  constexpr double leastTurn = 0.1;  // sine between the bend's axis and the pulling direction
  const gp_Vec& pull = _Way->Pull;
  std::optional<gp_Vec> lean;
  double highest = -1e300;
  VisitEdges(iWall.Face, [&](const TopoDS_Edge& iEdge) {
    for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge)) {
      if (next.IsSame(iWall.Face) || !IsSmooth(iEdge, TopoDS::Face(iWall.Face), TopoDS::Face(next))) continue;
      const GeomAdaptor_Surface bend(PlainSurfaceOf(TopoDS::Face(next)));
      if (bend.GetType() != GeomAbs_Cone) continue;
      const DraftWay::Span ahead = FindSpan(next, [&](const gp_Pnt& iPoint) { return _Sign * iWall.Profile.DistanceOf(iPoint); });
      if (ahead.High > Inexact || ahead.Low > -Inexact) continue;
      const double height = FindMost(iEdge, [&](const gp_Pnt& iPoint) { return _Sign * iWall.Profile.PivotFor(iPoint); });
      if (height <= highest) continue;
      // Its normal keeps the angle to the axis that all normals of the cone have.
      const gp_Vec axis(bend.Cone().Axis().Direction()), aside = pull ^ axis;
      // The normal is put together from pull, axis and aside so that it has the sine along the
      // pull and keeps its component along the axis. With pull z, axis y, a sine of 0.1 and the
      // outward normal (0.8, 0.6, 0), ofAxis is 0.6, within (0, 0.6, 0.1), rest 0.63 and the lean
      // (0.794, 0.6, 0.1).
      const double cosine = pull * axis, square = aside.SquareMagnitude();
      // With the axis within about 6 degrees of the pull the two conditions nearly coincide, and
      // dividing by the square would magnify errors.
      if (square < leastTurn * leastTurn) continue;
      const double along = iWall.Profile.GetOut() * axis, ofAxis = (along - _Way->Sine * cosine) / square;
      const gp_Vec within = pull * (_Way->Sine - ofAxis * cosine) + axis * ofAxis;
      const double rest = 1 - within.SquareMagnitude();
      // The two components leave nothing of a unit normal for the third direction, so no plane
      // meets both conditions.
      if (rest <= 0) continue;
      highest = height;
      lean = within + aside * (std::sqrt(rest / square) * (iWall.Profile.GetOut() * aside > 0 ? 1 : -1));
    }
  });
  return lean;
}

void StandingWalls::LeanAboutRims(const std::vector<std::vector<int>>& iGroups) {
  // Collected first and set after the loop, so that all groups are compared by profiles without
  // the new leans.
  std::vector<std::pair<int, gp_Vec>> normals;
  for (const std::vector<int>& group : iGroups) {
    const auto& [face, profile] = _Walls[group[0]];
    if (group.size() > 1 || !profile.IsPlane()) continue;
    const DraftWay::Span width = profile.FindWidth(face);
    const bool isInLine = std::ranges::any_of(_Walls, [&](const Wall& iOther) {
      return !iOther.Face.IsSame(face) && iOther.Profile.IsSame(profile) && Overlap(width, iOther.Profile.FindWidth(iOther.Face));
    });
    if (isInLine) continue;
    const auto roundBend = FindLeanRoundBend(_Walls[group[0]]);
    normals.emplace_back(group[0], roundBend ? *roundBend : FindLeaningNormal({TopoDS::Face(face)}, profile.GetOut(), *_Way));
  }
  for (const auto& [wall, normal] : normals) _Walls[wall].Profile.SetLean(normal);
}

// Gives the furthest pivot that a point on the group's edges asks for: of 3 and 5 it is 5 when
// adding and 3 when removing. Unless iFromRims is set, smooth neighbours outside the group that
// fall back behind the wall count with their edges, too.
double StandingWalls::FindPivot(const std::vector<int>& iGroup, bool iFromRims) const {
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
        if (iFromRims || group.Contains(next) ||
            BRep_Tool::Surface(TopoDS::Face(next)) == BRep_Tool::Surface(TopoDS::Face(face)) ||
            !IsSmooth(iEdge, TopoDS::Face(face), TopoDS::Face(next)))
          continue;
        const DraftWay::Span ahead = FindSpan(next, [&](const gp_Pnt& iPoint) { return _Sign * profile.DistanceOf(iPoint); });
        // Else it comes forward.
        if (ahead.High < Inexact && ahead.Low < -Inexact)
          VisitEdges(next, [&](const TopoDS_Edge& iOther) { pivot = std::max(pivot, FindMost(iOther, pivotFor)); });
      }
    });
  }
  return _Sign * pivot;
}

// Leaves out walls whose faces are gone and puts planes before rounds, then larger before smaller:
// a plane of 2 comes before a round of 50.
std::vector<int> StandingWalls::SortByArea(std::vector<int> iGroup) const {
  std::erase_if(iGroup, [this](int iWall) { return _Walls[iWall].Face.IsNull(); });
  std::ranges::stable_sort(iGroup, std::greater(), [this](int iWall) {
    return std::pair(_Walls[iWall].Profile.IsPlane(), AreaOf(_Walls[iWall].Face));  // rounds may depend on the planes beside
  });
  return iGroup;
}

// Tells by its edges whether a face lies in the wedge between the wall and its leaning face. There
// beyond is at most 0: one term measures how far a point is behind the wall, the other how far its
// pivot is past the given one.
bool StandingWalls::IsPassed(const TopoDS_Shape& iFace, const WallProfile& iProfile, double iPivot) const {
  constexpr double underside = -0.5;
  if (_Sign < 0 && FindRise(TopoDS::Face(iFace), _Way->Pull) < underside) return false;
  const auto beyond = [&](const gp_Pnt& iPoint) {
    return std::max(-_Sign * iProfile.DistanceOf(iPoint), _Sign * (iProfile.PivotFor(iPoint) - iPivot));
  };
  // No edge may leave the wedge by more than Near, and some point must be truly inside, so a face
  // that just lies on the wedge's boundary doesn't count.
  bool isPassed = true, isBetween = false;
  VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
    isPassed = isPassed && FindMost(iEdge, beyond) < Near;
    isBetween = isBetween || (isPassed && FindMost(iEdge, [&](const gp_Pnt& iPoint) { return -beyond(iPoint); }) > Near);
  });
  return isPassed && isBetween;
}

// For a wall from 0 to 10 and iMore 1, a face from -0.5 to 10.5 fits and one that reaches 12
// doesn't.
bool StandingWalls::IsBefore(const TopoDS_Shape& iFace, const Wall& iWall, double iMore) {
  const DraftWay::Span own = iWall.Profile.FindWidth(iWall.Face), other = iWall.Profile.FindWidth(iFace);
  return other.Low > own.Low - iMore - Near && other.High < own.High + iMore + Near;
}

// The edge must be one from which the wall runs back against the draft, with the face going on
// smoothly beyond it. The face is left behind if all its edges stay short of the pivot.
bool StandingWalls::IsLeftBehind(const TopoDS_Shape& iFace, const TopoDS_Edge& iEdge, const Wall& iWall, double iPivot) const {
  const auto border = BorderAt(iEdge, TopoDS::Face(iWall.Face), 0.5);
  if (!border || border->Inward * _Way->Along > -0.5 || !IsSmooth(iEdge, TopoDS::Face(iWall.Face), TopoDS::Face(iFace)))
    return false;
  double farthest = -1e300;
  VisitEdges(iFace, [&](const TopoDS_Edge& iOther) {
    farthest = std::max(
        farthest, FindMost(iOther, [&](const gp_Pnt& iPoint) { return _Sign * (iWall.Profile.PivotFor(iPoint) - iPivot); }));
  });
  return farthest < -Inexact;
}

// Tells whether an edge bulges into the wall: the middle of its chord then lies outside, against
// Inward. With a chord of 10 the bulge must exceed 0.5. On a closed edge the chord has no length,
// and Inexact alone is the limit.
bool StandingWalls::IsMouth(const TopoDS_Edge& iEdge, const TopoDS_Shape& iWall) {
  constexpr double least = 0.05;  // of the chord, from which an edge is bent
  const auto border = BorderAt(iEdge, TopoDS::Face(iWall), 0.5);
  if (!border) return false;
  const std::vector<gp_Pnt> points = PointsOn(iEdge);
  const gp_Vec toChord(border->Point, gp_Pnt((points.front().XYZ() + points.back().XYZ()) / 2));
  return toChord * border->Inward < -least * points.front().Distance(points.back()) - Inexact;
}

// Finds faces at the openings of a plane wall that look partly the same way and nowhere stand out
// from it. A bevel of 45 degrees gives a product of 0.71 and counts, a bore at right angles gives
// 0 and doesn't. A face with several such edges is listed several times.
std::vector<TopoDS_Shape> StandingWalls::FindWideRims(const Wall& iWall) const {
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

// Spans that merely touch, such as 0 to 5 and 5 to 10, don't overlap.
bool StandingWalls::Overlap(const DraftWay::Span& iFirst, const DraftWay::Span& iSecond) {
  return iFirst.Low < iSecond.High - Near && iSecond.Low < iFirst.High - Near;
}

void StandingWalls::AlignPivots(const std::vector<std::vector<int>>& iGroups, std::vector<double>& ioPivots) const {
  std::vector<DraftWay::Span> widths;
  for (const Wall& wall : _Walls) widths.push_back(wall.Profile.FindWidth(wall.Face));
  const auto isAbove = [&](int iWall, int iOther) {
    return _Walls[iWall].Profile.IsSame(_Walls[iOther].Profile) && Overlap(widths[iWall], widths[iOther]);
  };
  // A pivot may travel through several groups, so passes go on until none changes: when adding, a
  // chain of 3, 4 and 6 becomes 4, 6, 6 and then 6, 6, 6. It ends because pivots move one way only
  // and take values that are already there.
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

// Does for one wall, with the faces as they are now, what AlignPivots does for groups, but counts
// only walls directly in line with it. The wall itself must still have a face.
double StandingWalls::FindPivotInLine(int iWall) const {
  const auto& [face, profile] = _Walls[iWall];
  const DraftWay::Span width = profile.FindWidth(face);
  double pivot = FindPivot({iWall});
  for (int other = 0; other < std::ssize(_Walls); ++other)
    if (other != iWall && !_Walls[other].Face.IsNull() && profile.IsSame(_Walls[other].Profile) &&
        Overlap(width, _Walls[other].Profile.FindWidth(_Walls[other].Face)))
      pivot = _Sign * std::max(_Sign * pivot, _Sign * FindPivot({other}));
  return pivot;
}

bool StandingWalls::IsSameHeight(double iFirst, double iSecond) { return std::abs(iFirst - iSecond) < Inexact; }

// The pivot can only move further, never back, and walls that are gone have no say.
StandingWalls::Group StandingWalls::FromRimsNow(Group iGroup) const {
  for (const int wall : iGroup.Walls)
    if (!_Walls[wall].Face.IsNull()) iGroup.Pivot = _Sign * std::max(_Sign * iGroup.Pivot, _Sign * FindPivotInLine(wall));
  return iGroup;
}

bool StandingWalls::HasRounds(const Group& iGroup) const {
  return std::ranges::any_of(iGroup.Walls, [this](int iWall) { return !_Walls[iWall].Profile.IsPlane(); });
}

bool StandingWalls::HasPlanes(const Group& iGroup) const {
  return std::ranges::any_of(iGroup.Walls, [this](int iWall) { return _Walls[iWall].Profile.IsPlane(); });
}

bool StandingWalls::Touch(const Group& iGroup, const Group& iOther) const {
  bool touch = false;
  for (const int wall : iGroup.Walls)
    VisitEdges(_Walls[wall].Face, [&](const TopoDS_Edge& iEdge) {
      for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
        touch = touch || std::ranges::any_of(iOther.Walls, [&](int iWall) { return _Walls[iWall].Face.IsSame(next); });
    });
  return touch;
}

// Tells whether a leaning plane clears a neighbour that stands at an angle to it across an upright
// edge. Over its width the neighbour departs from the wall's plane by turn times width: with a
// sine of 0.1 and a width of 10 the wall must move by more than 1.
bool StandingWalls::SlidePast(int iWall, double iPivot, int iOther) const {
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
    meet = border && std::abs(border->Inward * _Way->Pull) < upright;
  });
  if (!meet) return false;
  const DraftWay::Span width = its.FindWidth(other);
  return FindSpan(face, [&](const gp_Pnt& iPoint) { return profile.WayOf(iPoint, iPivot); }).High >
         turn * (width.High - width.Low);
}

// The faces must join at a border from which the wall runs on along the draft; sides and feet
// don't count.
bool StandingWalls::GoesOnAbove(int iWall, const TopoDS_Shape& iOther) const {
  constexpr double least = 0.3;
  const TopoDS_Face& wall = TopoDS::Face(_Walls[iWall].Face);
  bool lies = false;
  VisitEdges(wall, [&](const TopoDS_Edge& iEdge) {
    const auto border = BorderAt(iEdge, wall, 0.5);
    lies = lies || (border && border->Inward * _Way->Along > least && _Maps.OfEdge.FindFromKey(iEdge).Contains(iOther) &&
                    IsSmooth(iEdge, wall, TopoDS::Face(iOther)));
  });
  return lies;
}

// Looks for planes with the same outward normal and some common width that stand ahead of the
// wall, but less far than it moves at most: with a reach of 0.5, one at 0.3 is passed and one at
// 0.8 isn't.
bool StandingWalls::PassesAny(int iWall, double iPivot, const std::vector<int>& iOthers) const {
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
    return ahead > Inexact && ahead < reach;
  });
}

bool StandingWalls::PassesHollow(const Wall& iWall, double iPivot, const TopTools_MapOfShape& iChanging, double iReach) {
  constexpr double least = 1e-2;
  const TopoDS_Face& face = TopoDS::Face(iWall.Face);
  // The slack of 0.01 is a distance across the wall. Cosine over sine turns it into a height, 0.5
  // for a tangent of 0.02.
  const auto isPassed = [&](const gp_Pnt& iPoint) {
    return iWall.Profile.DistanceOf(iPoint) < -least &&
           iWall.Profile.PivotFor(iPoint) > iPivot + least * _Way->Cosine / _Way->Sine;
  };
  Bnd_Box near;
  BRepBndLib::Add(face, near);
  near.Enlarge(iReach);
  // Made when the first point gets past the cheaper tests, then kept for the others.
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

// Keeps sample points by face. The box is made first, and the points when a search box meets it.
// The span points into the store, so it holds only while the entry is left as it is.
std::span<const gp_Pnt> StandingWalls::FindPlacesNear(const TopoDS_Face& iFace, const Bnd_Box& iBox) {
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

// Adds a single ring: the loop runs over a copy because the list grows meanwhile, and newly added
// faces aren't visited themselves.
void StandingWalls::AddNeighbours(std::vector<TopoDS_Shape>& ioFaces) const {
  TopTools_MapOfShape known;
  for (const TopoDS_Shape& face : ioFaces) known.Add(face);
  for (const TopoDS_Shape& face : std::vector(ioFaces))
    VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
      for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
        if (known.Add(next)) ioFaces.push_back(next);
    });
}

// Finds faces in the wall's own surface that lie wholly within its box. Nothing here leaves out
// the wall itself.
std::vector<TopoDS_Shape> StandingWalls::FindIslands(const Wall& iWall) const {
  Bnd_Box whole;
  BRepBndLib::Add(iWall.Face, whole);
  whole.Enlarge(Inexact);
  std::vector<TopoDS_Shape> islands;
  for (int k = 1; k <= _Maps.Faces.Extent(); ++k) {
    Bnd_Box box;
    BRepBndLib::Add(_Maps.Faces(k), box);
    if (whole.IsOut(box.CornerMin()) || whole.IsOut(box.CornerMax())) continue;
    const DraftWay::Span way = FindSpan(_Maps.Faces(k), [&](const gp_Pnt& iPoint) { return iWall.Profile.DistanceOf(iPoint); });
    if (way.Low > -Inexact && way.High < Inexact) islands.push_back(_Maps.Faces(k));
  }
  return islands;
}

bool StandingWalls::CanLeanFrom(double iPivot, const std::vector<int>& iGroup) const {
  return std::ranges::all_of(iGroup, [&](int iWall) {
    const auto& [face, profile] = _Walls[iWall];
    const DraftWay::Span span = FindSpan(face, [&](const gp_Pnt& iPoint) { return profile.HeightOf(iPoint); });
    return !profile.LeanFrom(iPivot, span.Low, span.High, iGroup.size() > 1).IsNull();
  });
}

// The order matters: the leans go into the profiles that FindPivot asks, and aligning needs the
// pivots of all groups.
std::vector<StandingWalls::Group> StandingWalls::FindGroupsToLean() {
  const std::vector<std::vector<int>> groups = FindGroups();
  LeanAboutRims(groups);
  std::vector<double> pivots;
  for (const std::vector<int>& group : groups) pivots.push_back(FindPivot(group));
  const std::vector<double> own = pivots;
  AlignPivots(groups, pivots);
  // An aligned pivot may be one that some wall can't lean from. The whole group then goes back to
  // its own.
  for (std::size_t k = 0; k < groups.size(); ++k)
    if (pivots[k] != own[k] && !CanLeanFrom(pivots[k], groups[k])) pivots[k] = own[k];
  std::vector<Group> found;
  for (std::size_t k = 0; k < groups.size(); ++k) {
    found.push_back({groups[k], pivots[k], 0});
    for (const int wall : groups[k]) found.back().Area += AreaOf(_Walls[wall].Face);
  }
  return found;
}

// A wall without images is taken to be unchanged. One that the new solid doesn't have gets a null
// face but stays in the list, so that the indices in groups still hold.
void StandingWalls::Follow(const TopoDS_Shape& iSolid, const TopTools_DataMapOfShapeListOfShape& iImages) {
  _Solid = iSolid;
  _Maps = FaceMaps(iSolid);
  for (Wall& wall : _Walls) {
    TopTools_ListOfShape now;
    if (const TopTools_ListOfShape* const images = iImages.Seek(wall.Face))
      now = *images;
    else
      now.Append(wall.Face);
    wall.Face.Nullify();
    constexpr double more = 1 + 1e-6;  // of two that are alike the first
    double area = 0;                   // others may have cut it into pieces, of which the largest counts
    for (const TopoDS_Shape& image : now)
      if (const int index = _Maps.Faces.FindIndex(image)) {
        const double its = now.Size() > 1 ? AreaOf(image) : 1;
        // A later piece must be larger by more than a millionth, so rounding doesn't sway the
        // choice: 5.000001 after 5 isn't taken.
        if (its < more * area) continue;
        wall.Face = _Maps.Faces(index);
        area = its;
      }
  }
}
