/*
 * Turns upright walls of solids into leaning ones by trying one way after another, from all walls
 * at once down to single ones. Run takes groups of walls that share a pivot, the height their lean
 * begins at, and hands them to Lean, LeanOnWedges or Move; what fails is halved, joined with
 * others or taken apart. The attempts share _Result and _Walls, so a later one works on the solid
 * an earlier one left behind. Groups hold indices into _Walls rather than faces, and a wall counts
 * as done once its face is null or among the leaning ones. Where an attempt may make things worse,
 * GetProgress and GoBackTo keep and restore the state.
 */
#include "lean/WallLeaner.h"

#include <Standard_Failure.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <utility>

#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/WallRim.h"

// _Sign is 1 where the draft's direction runs against the pull and -1 otherwise, also where their
// product is 0. Hanging from rims and starting at a rim's own height are tried for 1 alone.
WallLeaner::WallLeaner(const TopoDS_Shape& iSolids, const TopTools_MapOfShape& iWalls, const TopTools_MapOfShape& iKept,
                       const TopTools_MapOfShape& iWedged, const DraftWay& iWay, bool iIsExact, double iMostCovered,
                       bool iIsAboveParting, std::vector<KnownMove>& ioKnown)
    : _Way(iWay),
      _Sign(iWay.Along * iWay.Pull < 0 ? 1 : -1),
      _IsExact(iIsExact),
      _MostCovered(iMostCovered),
      _IsAboveParting(iIsAboveParting),
      _Kept(iKept),
      _Wedged(iWedged),
      _Walls(iSolids, iWalls, iWay),
      _Moves(iWay, iIsAboveParting, ioKnown),
      _Start(iSolids) {
  // With the given solids as first result, a run in which nothing leans hands them back as they
  // were.
  _Result.Shape = iSolids;
}

LeaningWalls WallLeaner::Run(const std::set<int>& iGuarded, const std::set<int>& iHurried, bool iMeetFirst) {
  _Guarded = iGuarded;
  _Hurried = iHurried;
  // _Groups stays as found here, for LeanWithSteppedWalls and LeanBeside, while the list of those
  // left shrinks.
  const std::vector<Group> all = _Groups = FindGroupsToLean();
  // All at one go: then they meet at their new places. Else large ones one after the other, since they may fail, and the rest,
  // such as many holes, together; also where they touch rounds, as these places are found more exactly then.
  constexpr double large = 0.02;  // of all walls' area
  double area = 0;
  for (const Group& group : all) area += group.Area;
  std::vector<Group> left = all;
  // Success of LeanMost doesn't mean that every group leans, as it may have dropped some, so the
  // list is cleared by what has really leaned.
  if (all.size() > 1 && !_Walls.TouchRounds() && LeanMost(all))
    std::erase_if(left, [this](const Group& iGroup) { return HaveLeaned(iGroup.Walls); });
  if (iMeetFirst) {
    LeanBesideNarrow(left);
    LeanMeeting(left, large * area);
  }
  if (!left.empty()) {
    _HasLeftWalls = false;
    // Splits at the first small group, so this counts on groups sorted by falling area. With areas
    // 50, 30, 19 and 1 the limit is 2: the first three lean one after the other, and the last goes
    // with the small ones.
    const auto rest = std::ranges::find_if(left, [&](const Group& iGroup) { return iGroup.Area < large * area; });
    for (auto group = left.begin(); group != rest; ++group) LeanTogether(std::span(group, 1));
    std::vector<Group> small(rest, left.end());
    if (iMeetFirst) LeanMeeting(small, 0);
    LeanTogether(small);
  }
  // From here on come second attempts for what still stands. They need the earlier ones to be
  // over: hidden walls may have become free, and steps and rounds depend on where the neighbours
  // are now.
  LeanHidden();
  LeanWithNeighbours(all);
  LeanWithSteps();
  LeanLeavingCorners(all);
  LeanRounds();
  _Result.HasLeftWalls = _HasLeftWalls && _CouldLean;
  return _Result;
}

int WallLeaner::CountWalls() const { return static_cast<int>(_Walls.size()); }

double WallLeaner::GetAreaOf(const std::set<int>& iWalls) const {
  double area = 0;
  for (const int wall : iWalls) area += AreaOf(_Walls[wall].Face);
  return area;
}

// Finds walls that still stand and lie under something in the resulting solid. Shaded ones are
// passed over, since LeaveCovered has already dealt with them, and so are those of at most a
// hundredth of the leaning area.
std::set<int> WallLeaner::FindCovered() const {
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

// Walls whose face is gone are among them too, as HaveLeaned counts these as done.
std::set<int> WallLeaner::FindLeaning() const {
  std::set<int> leaning;
  for (int wall = 0; wall < std::ssize(_Walls); ++wall)
    if (HaveLeaned({wall})) leaning.insert(wall);
  return leaning;
}

std::set<int> WallLeaner::FindWaiting() const { return FindLargeLeft(_Waiting); }

std::set<int> WallLeaner::FindLeftBeside() const { return FindLargeLeft(_Beside); }

// Goes through the groups that hold one of the given walls and stops at the first that leans
// completely. With _IsAllOrNone set, LeanOneByOne gives up a pass at the first wall that fails,
// since a part of a group is of no use here.
bool WallLeaner::LeanFirst(const std::set<int>& iWalls) {
  _IsAllOrNone = true;
  return std::ranges::any_of(FindGroupsToLean(), [&](const Group& iGroup) {
    if (std::ranges::none_of(iGroup.Walls, [&](int iWall) { return iWalls.contains(iWall); })) return false;
    LeanTogether(std::span(&iGroup, 1));
    return HaveLeaned(iGroup.Walls);
  });
}

// Drops from the given walls what has leaned meanwhile and what is smaller than a fiftieth of the
// leaning area. The sets were filled along the way, so they may hold walls that a later attempt
// has leaned.
std::set<int> WallLeaner::FindLargeLeft(std::set<int> iWalls) const {
  constexpr double large = 0.02;  // of what leans
  double leaning = 0;
  for (TopTools_MapOfShape::Iterator face(_Result.Leaning); face.More(); face.Next()) leaning += AreaOf(face.Value());
  std::erase_if(iWalls, [&](int iWall) { return HaveLeaned({iWall}) || AreaOf(_Walls[iWall].Face) < large * leaning; });
  return iWalls;
}

// How far something may stick out over a wall and still be overlooked: a tenth of the way the
// wall's far end moves, which is its height times the tangent of the angle. A wall 50 high at 3
// degrees moves by 2.62, so 0.262 is overlooked. Elsewhere than above the parting with _Sign 1 it
// is 0.
double WallLeaner::FindOverlookedLip(const Wall& iWall) const {
  constexpr double little = 0.1;  // of the wall's way
  const DraftWay::Span span = FindSpan(iWall.Face, [&](const gp_Pnt& iPoint) { return iWall.Profile.HeightOf(iPoint); });
  return _Sign > 0 && _IsAboveParting ? little * (span.High - span.Low) * _Way.Sine / _Way.Cosine : 0;
}

// Sorts out covered walls before groups are formed. One that carries no feature and is either
// uncovered or merely under its own slight overhang stays. Of the others, those that are open
// enough stay as well but are noted in _Shaded; the rest are left out.
void WallLeaner::LeaveCovered() {
  Overhangs overhangs(_Result.Shape, _Way.Pull, *_FacesForLines);
  // Alone, as one that leans over a little. Where matter is added such a wall gets a strip.
  const auto liesUnderItself = [&](const Wall& iWall) {
    constexpr double crumbs = 1e-3;
    const TopoDS_Face& face = TopoDS::Face(iWall.Face);
    const double overhang = _Sign < 0 && iWall.Profile.IsPlane() ? FindOverhang(face, _Way.Pull) : 0;
    return overhang > 0 && overhangs.LeaveOpen(face, crumbs, overhang);
  };
  _Walls.Leave([&](const Wall& iWall) {
    const TopoDS_Face& face = TopoDS::Face(iWall.Face);
    if (!CarriesFeature(face, _Walls.GetMaps().OfEdge, _Way.Pull) && (!overhangs.Cover(face) || liesUnderItself(iWall)))
      return false;
    if (!overhangs.LeaveOpen(face, _MostCovered, FindOverlookedLip(iWall))) return true;
    _Shaded.Add(face);
    return false;
  });
}

// What an attempt changes in the solid and in the sets of faces that go with it. These belong
// together, since the sets name faces of just this solid. Notes on failures, such as
// _FailedInLine, aren't part of it and outlast going back.
WallLeaner::Progress WallLeaner::GetProgress() const { return {_Result, _Walls, _Kept, _Wedged, _Shaded, _Stepped}; }

void WallLeaner::GoBackTo(const Progress& iProgress) {
  _Result = iProgress.Result;
  _Walls = iProgress.Walls;
  _Kept = iProgress.Kept;
  _Wedged = iProgress.Wedged;
  _Shaded = iProgress.Shaded;
  _Stepped = iProgress.Stepped;
}

// A wall without a face counts as leaned, since nothing is left of it to turn. An empty list gives
// true.
bool WallLeaner::HaveLeaned(const std::vector<int>& iWalls) const {
  return std::ranges::all_of(
      iWalls, [this](int iWall) { return _Walls[iWall].Face.IsNull() || _Result.Leaning.Contains(_Walls[iWall].Face); });
}

void WallLeaner::LeanHidden() {
  // The first pass always runs, and another follows only if something has leaned, as that may have
  // uncovered more. The list is taken out before the loop, so that groups that are still hidden
  // can be added to the new one meanwhile.
  for (bool hasLeaned = true; std::exchange(hasLeaned, false);)
    for (const auto& [group, solid] : std::exchange(_Hidden, {})) {
      // The solid is the same as when the group failed, so another attempt would end the same way.
      if (solid.IsSame(_Result.Shape)) continue;
      _IsHidden = false;
      if (Lean(std::span(&group, 1)) || LeanOnWedges(group, _Walls.HasRounds(group)))
        hasLeaned = true;
      else if (_IsHidden)
        _Hidden.push_back({group, _Result.Shape});
    }
}

// Leans groups at one go where a wall of one would slide past a wall of the other, whichever of
// the two it is. One after the other, the first would move past a neighbour that still stands.
void WallLeaner::LeanBesideNarrow(std::vector<Group>& ioGroups) {
  const auto slidesPast = [this](const Group& iGroup, const Group& iOther) {
    return std::ranges::any_of(iGroup.Walls, [&](int iWall) {
      return std::ranges::any_of(iOther.Walls, [&](int iNext) { return _Walls.SlidePast(iWall, iGroup.Pivot, iNext); });
    });
  };
  const auto belong = [&](const Group& iGroup, const Group& iOther) {
    return slidesPast(iGroup, iOther) || slidesPast(iOther, iGroup);
  };
  for (const std::vector<Group>& together : FindTogether(ioGroups, belong)) LeanMost(together);
  std::erase_if(ioGroups, [this](const Group& iGroup) { return HaveLeaned(iGroup.Walls); });
}

// Leans touching groups with the same pivot together, so that they meet at their new places. The
// first group of a set decides whether it is large enough; the limit 0 lets all sets through.
void WallLeaner::LeanMeeting(std::vector<Group>& ioGroups, double iLeastArea) {
  std::vector<Group> leaning;
  const auto meet = [this](const Group& iGroup, const Group& iOther) {
    return std::abs(iGroup.Pivot - iOther.Pivot) < Inexact && _Walls.Touch(iGroup, iOther);
  };
  for (const std::vector<Group>& meeting : FindTogether(ioGroups, meet))
    if (meeting[0].Area >= iLeastArea && Lean(meeting)) leaning.insert(leaning.end(), meeting.begin(), meeting.end());
  // What has leaned has to go first, so that _Beside gets only groups that were left standing next
  // to leaning ones.
  std::erase_if(ioGroups, [this](const Group& iGroup) { return HaveLeaned(iGroup.Walls); });
  for (const Group& group : ioGroups)
    if (std::ranges::any_of(leaning, [&](const Group& iOther) { return _Walls.Touch(group, iOther); }))
      _Beside.insert(group.Walls.begin(), group.Walls.end());
}

std::vector<StandingWalls::Group> WallLeaner::FindGroupsToLean() {
  LeaveCovered();
  return _Walls.FindGroupsToLean();
}

// Gathers groups that belong together, also through others: if A touches B and B touches C, all
// three form one set even where A and C are apart. Groups that belong to no other are not
// returned. The order is kept in so far as a set begins with its earliest group.
template <class Belong>
std::vector<std::vector<StandingWalls::Group>> WallLeaner::FindTogether(std::vector<Group> iGroups, const Belong& iBelong) {
  std::vector<std::vector<Group>> found;
  while (!iGroups.empty()) {
    std::vector<Group> together{iGroups.front()};
    iGroups.erase(iGroups.begin());
    // Goes by index, since the list grows while it is being walked through and iterators into it
    // would not survive that.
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

void WallLeaner::LeanWithNeighbours(std::vector<Group> iGroups) {
  // Only groups of which no wall has leaned yet are taken. Unlike in LeanMeeting their pivots may
  // differ.
  std::erase_if(iGroups, [this](const Group& iGroup) {
    return std::ranges::any_of(iGroup.Walls, [this](int iWall) { return HaveLeaned({iWall}); });
  });
  while (!iGroups.empty()) {
    std::vector<Group> together{iGroups.back()};
    iGroups.pop_back();
    for (std::size_t k = 0; k < together.size(); ++k)
      for (std::size_t other = iGroups.size(); other-- > 0;)
        if (_Walls.Touch(together[k], iGroups[other])) {
          together.push_back(iGroups[other]);
          iGroups.erase(iGroups.begin() + static_cast<std::ptrdiff_t>(other));
        }
    if (together.size() > 1) Lean(together);
  }
}

void WallLeaner::LeanTogether(std::span<const Group> iGroups) {
  // Cleared before each attempt, so that afterwards it tells of this group alone and not of an
  // earlier one.
  _IsHidden = false;
  if (iGroups.size() == 1 && HaveLeaned(iGroups[0].Walls)) return;  // with others in line
  LeanOrDivide(iGroups);
  if (iGroups.size() == 1 && _IsHidden && std::ranges::none_of(iGroups[0].Walls, [this](int iWall) {
        return _Walls[iWall].Face.IsNull() || _Result.Leaning.Contains(_Walls[iWall].Face);
      }))
    if (!LeanInLine(iGroups[0])) _Hidden.push_back({iGroups[0], _Result.Shape});
}

// Tries a hidden group once more with standing walls that have the same profile and overlap it in
// width, as these may be what is in its way. They take over the group's pivot. False if there are
// none.
bool WallLeaner::LeanInLine(const Group& iGroup) {
  Group all = iGroup;
  const auto isInLine = [&](const Wall& iOther) {
    return std::ranges::any_of(iGroup.Walls, [&](int iWall) {
      const auto& [face, profile] = _Walls[iWall];
      return profile.IsSame(iOther.Profile) &&
             StandingWalls::Overlap(profile.FindWidth(face), iOther.Profile.FindWidth(iOther.Face));
    });
  };
  for (int other = 0; other < std::ssize(_Walls); ++other)
    if (!HaveLeaned({other}) && std::ranges::find(iGroup.Walls, other) == iGroup.Walls.end() && isInLine(_Walls[other]))
      all.Walls.push_back(other);
  if (all.Walls.size() == iGroup.Walls.size()) return false;
  // Smaller walls may be in line with the same large one, each with some of the others.
  const std::set<int> walls(all.Walls.begin(), all.Walls.end());
  // If a set has failed, so does a part of it: after {2, 5, 9} there is no attempt for {2, 5}, but
  // there is one for {2, 5, 11}. Both being sorted sets, std::ranges::includes can compare them.
  if (std::ranges::any_of(_FailedInLine, [&](const std::set<int>& iFailed) { return std::ranges::includes(iFailed, walls); }))
    return false;
  // One that has failed on wedges by itself fails with others, too, which takes much longer.
  const bool hasFailedOne = std::any_of(all.Walls.begin() + std::ssize(iGroup.Walls), all.Walls.end(),
                                        [this](int iWall) { return _FailedWedges.contains(iWall); });
  if (Lean(std::span(&all, 1)) || (!hasFailedOne && LeanOnWedges(all))) return true;
  _FailedInLine.push_back(walls);
  return false;
}

// Adds standing groups of the same height whose walls this one would pass on its way, and leans
// them as one group. Without such groups it returns false at once, as the group by itself has
// already failed.
bool WallLeaner::LeanWithSteppedWalls(const Group& iGroup) {
  Group together = iGroup;
  for (const Group& other : _Groups)
    if (StandingWalls::IsSameHeight(other.Pivot, iGroup.Pivot) && !HaveLeaned(other.Walls) && other.Walls != iGroup.Walls &&
        std::ranges::any_of(iGroup.Walls, [&](int iWall) { return _Walls.PassesAny(iWall, iGroup.Pivot, other.Walls); }))
      together.Walls.insert(together.Walls.end(), other.Walls.begin(), other.Walls.end());
  return together.Walls.size() > iGroup.Walls.size() && (Lean(std::span(&together, 1)) || LeanOnWedges(together));
}

// Tries the groups as a whole and halves them on failure: five become two and three, each tried
// whole again, until the one that fails is alone. A single group then goes through ever more local
// ways, and the first that works ends the search.
void WallLeaner::LeanOrDivide(std::span<const Group> iGroups) {
  if (iGroups.empty() || Lean(iGroups)) return;
  if (iGroups.size() > 1) {
    LeanTogether(iGroups.first(iGroups.size() / 2));
    LeanTogether(iGroups.subspan(iGroups.size() / 2));
  } else if (LeanWithSteppedWalls(iGroups[0]) ||
             (!(_Walls.HasRounds(iGroups[0]) && _Walls.HasPlanes(iGroups[0])) && LeanOnWedges(iGroups[0]))) {
    return;
  } else if (HangFromRims(iGroups[0], true) || HangFromRims(iGroups[0], false)) {
    return;
  } else if (const std::vector<int>& walls = iGroups[0].Walls; walls.size() > 1) {
    const Progress before = GetProgress();
    LeanOneByOne(walls);
    if (_Walls.HasRounds(iGroups[0]) && !HaveLeaned(walls)) {
      // Walls that are left upright end with wider steps than those at features on the way of all together.
      const Progress after = GetProgress();
      // The attempt with steps needs the walls as they stood before, not the half-leaned ones. If
      // it fails as well, the walls that did lean one by one are brought back.
      GoBackTo(before);
      if (!LeanOnWedges(iGroups[0], true)) GoBackTo(after);
    }
  } else if (!_Walls[walls[0]].Face.IsNull() && !WaitsForSteps(walls[0])) {
    LeanFromOwnRim(walls[0], iGroups[0].Pivot);
  }
}

// Leans walls singly, large ones first, in up to two passes. In the first, round walls may follow
// planes beside them instead of leaning themselves. If some did, that result stays only if every
// wall leans or has followed and exactness isn't asked for; else all is undone and the second pass
// does without following.
void WallLeaner::LeanOneByOne(const std::vector<int>& iGroup) {
  const Progress before = GetProgress();
  const auto hasFollowed = [this](int iWall) { return _Result.Rounds.Contains(_Walls[iWall].Face); };
  for (const bool mayFollow : {true, false}) {
    _MayWallsFollow = mayFollow;
    std::vector<int> planes = iGroup;
    std::erase_if(planes, [this](int iWall) { return !_Walls[iWall].Profile.IsPlane(); });
    // Several planes among other walls go first and together, so that round ones between them have
    // something to follow.
    if (mayFollow && planes.size() > 1 && planes.size() < iGroup.size()) {
      const Group together{planes, _Walls.FindPivot(planes), 0};
      Lean(std::span(&together, 1));
    }
    for (const int wall : _Walls.SortByArea(iGroup)) {
      if (!_Walls[wall].Profile.IsPlane()) LeanWithSteps();  // the rounds beside them may lean then
      // Looked at only after LeanWithSteps, which may have leaned this very wall.
      if (_Walls[wall].Face.IsNull() || _Result.Leaning.Contains(_Walls[wall].Face)) continue;
      if (hasFollowed(wall) && LeanBetween(_Walls[wall].Face)) continue;
      const Group alone{{wall}, _Walls.FindPivot({wall}), 0}, inLine{{wall}, _Walls.FindPivotInLine(wall), 0};
      if (Lean(std::span(&inLine, 1)) || LeanOnWedges(inLine)) continue;
      // Heights that are the same would merely repeat the attempt from before.
      if (!StandingWalls::IsSameHeight(alone.Pivot, inLine.Pivot) && (Lean(std::span(&alone, 1)) || LeanOnWedges(alone)))
        continue;
      // Where a round wall goes on smoothly above its rim no wedge can end, but one that begins there doesn't have to.
      if (const Group atRim{{wall}, _Walls.FindPivot({wall}, true), 0};
          _Sign > 0 && !_Walls[wall].Profile.IsPlane() && !StandingWalls::IsSameHeight(atRim.Pivot, alone.Pivot))
        LeanOnWedges(atRim);
      if (_IsAllOrNone && !HaveLeaned({wall})) break;
    }
    if (std::ranges::none_of(iGroup, hasFollowed)) break;
    // Between two planes that lean a ball leaves a round that leans more than they do.
    const bool allLean = std::ranges::all_of(iGroup, [&](int iWall) { return hasFollowed(iWall) || HaveLeaned({iWall}); });
    if (allLean && !_IsExact) break;
    // All could lean, though not exactly. That is noted before going back, for Run to report,
    // since the second pass may reach less.
    if (allLean) _HasLeftWalls = _CouldLean = true;
    GoBackTo(before);
  }
  _MayWallsFollow = false;
}

// Gives each wall of the group its new surface first and moves all of them at one go, or none. It
// serves groups with round walls where _Sign is 1; a single wall that is gone, wedged or without
// ground rules it out.
bool WallLeaner::HangFromRims(const Group& iGroup, bool iTouchesRounds) {
  if (_Sign < 0 || !_Walls.HasRounds(iGroup)) return false;
  DraftWay::Span heights;
  for (const int wall : iGroup.Walls) {
    const auto& [face, profile] = _Walls[wall];
    if (face.IsNull() || _Wedged.Contains(face) || _WithoutGround.contains(wall)) return false;
    const DraftWay::Span own = FindSpan(face, [&](const gp_Pnt& iPoint) { return profile.HeightOf(iPoint); });
    // Grows to the heights of all walls, so that their new surfaces span the same range and can
    // meet.
    heights = {std::min(heights.Low, own.Low), std::max(heights.High, own.High)};
  }
  std::vector<NewSurface> surfaces;
  FollowingRounds hanging;
  std::vector<int> below;  // walls that go on from others, on whose strips they lie
  for (const int wall : iGroup.Walls) {
    const auto& [face, profile] = _Walls[wall];
    if (profile.IsPlane()) {
      const double pivot = _Walls.FindPivot({wall}, !iTouchesRounds);
      surfaces.push_back({face, profile.LeanFrom(pivot, heights.Low, heights.High, false)});
      continue;
    }
    FollowingRounds own;
    try {
      // A round wall that can't hang from a rim of its own isn't a failure yet. Whether it throws
      // or comes back empty, it goes to the list of those that may go on from another.
      own = HangFromRim(_Walls.GetMaps(), TopoDS::Face(face), _Way, heights.High - heights.Low, iTouchesRounds);
    } catch (const DraftFailure&) {
    } catch (const Standard_Failure&) {
    }
    if (own.Rounds.empty()) {
      below.push_back(wall);
      continue;
    }
    surfaces.push_back(own.Rounds[0]);
    hanging.Borders.insert(hanging.Borders.end(), own.Borders.begin(), own.Borders.end());
  }
  // No round wall has a rim to hang from, so there is nothing here that the other ways don't do.
  if (hanging.Borders.empty()) return false;
  const auto joinsOther = [&](int iWall) {
    const auto above =
        std::ranges::find_if(surfaces, [&](const NewSurface& iOther) { return _Walls.GoesOnAbove(iWall, iOther.Face); });
    if (above == surfaces.end()) return false;
    surfaces.push_back({_Walls[iWall].Face, Handle(Geom_Surface)(above->Surface)});  // a copy, as the list grows
    return true;
  };
  // Repeats until no more wall finds one to go on from. If C lies under B and B under A, C may
  // come first and find nothing, but once B has taken over A's surface the next round lets C join.
  // One left over makes the whole attempt fail.
  while (std::erase_if(below, joinsOther) > 0) {
  }
  return below.empty() && Move(surfaces, hanging, (heights.High - heights.Low) * _Way.Sine / _Way.Cosine);
}

// Tries the wall's own pivot and then its rim, but skips heights that have been tried. With the
// pivot in line and its own both at 10 and the rim at 12, only the rim is left.
void WallLeaner::LeanFromOwnRim(int iWall, double iPivotInLine, bool iMayHaveSteps) {
  const Group alone{{iWall}, _Walls.FindPivot({iWall}), 0}, atRim{{iWall}, _Walls.FindPivot({iWall}, true), 0};
  if (!StandingWalls::IsSameHeight(alone.Pivot, iPivotInLine) &&
      (Lean(std::span(&alone, 1)) || LeanOnWedges(alone, iMayHaveSteps)))
    return;
  if (_Sign > 0 && !StandingWalls::IsSameHeight(atRim.Pivot, alone.Pivot)) Lean(std::span(&atRim, 1));
}

void WallLeaner::LeanWithSteps() {
  // Takes the list out first, so that walls noted anew during these attempts go to a fresh one and
  // aren't lost.
  for (const Group& wall : std::exchange(_Stepped, {}))
    if (const TopoDS_Shape& face = _Walls[wall.Walls[0]].Face; !face.IsNull() && !_Result.Leaning.Contains(face)) {
      // The pivot is found again, since the rims may have moved with the neighbours since the wall
      // was noted.
      if (const Group now = _Walls.FromRimsNow(wall); !LeanOnWedges(now, true)) LeanFromOwnRim(wall.Walls[0], now.Pivot, true);
      if (_Sign > 0 && HaveLeaned(wall.Walls)) LeanBeside(wall);
    }
}

// A wall that has leaned late may have been what kept flat groups beside it from leaning, so these
// get another attempt, on wedges if need be.
void WallLeaner::LeanBeside(const Group& iLeaning) {
  for (const Group& group : _Groups)
    if (!HaveLeaned(group.Walls) && _Walls.HasPlanes(group) && _Walls.Touch(iLeaning, group) && !Lean(std::span(&group, 1)))
      LeanOnWedges(group);
}

bool WallLeaner::WaitsForSteps(int iWall) const {
  return std::ranges::any_of(_Stepped, [&](const Group& iGroup) { return iGroup.Walls[0] == iWall; });
}

void WallLeaner::LeanLeavingCorners(const std::vector<Group>& iGroups) {
  // Holds just for the attempts below and is reset after them, so that corners are left only for
  // walls for which the other ways have failed.
  _LeavesCorners = true;
  for (const Group& group : iGroups)
    for (const int wall : group.Walls) {
      if (HaveLeaned({wall})) continue;
      const Group alone{{wall}, _Walls.FindPivotInLine(wall), 0};
      Lean(std::span(&alone, 1));
    }
  _LeavesCorners = false;
}

bool WallLeaner::LeanBetween(const TopoDS_Shape& iRound) {
  FollowingRounds leaning = LeanBetweenPlanes(_Walls.GetMaps(), TopoDS::Face(iRound), _Way);
  if (leaning.Rounds.empty()) return false;
  // The round is moved as a wall here, so it is taken out of what follows; the rest of it still
  // goes along as followers.
  const std::vector<NewSurface> walls = std::exchange(leaning.Rounds, {});
  const DraftWay::Span span = FindSpan(iRound, [&](const gp_Pnt& iPoint) { return _Way.Pull * gp_Vec(iPoint.XYZ()); });
  return Move(walls, leaning, (span.High - span.Low) * _Way.Sine / _Way.Cosine);
}

// Starts over after each success, since the rounds and the solid have changed by then. What has
// been tried is remembered, so that no round comes up twice.
void WallLeaner::LeanRounds() {
  TopTools_MapOfShape tried;
  for (bool hasChanged = true; std::exchange(hasChanged, false);) {
    for (const TopoDS_Shape& round : InOrder(_Result.Rounds, _Result.Shape))
      if (tried.Add(round) && LeanBetween(round)) {
        hasChanged = true;
        break;
      }
  }
}

// Adds as many groups as possible to those that can lean together and returns the ones that can't.
// On failure it takes back what it added and tries the halves, the second one on top of what the
// first has brought in.
std::vector<StandingWalls::Group> WallLeaner::AddLeaning(std::span<const Group> iMore, std::vector<Group>& ioTogether,
                                                         double& ioLeastArea) {
  constexpr double growth = 1.2;
  const auto known = static_cast<std::ptrdiff_t>(ioTogether.size());
  double area = 0;
  for (const Group& group : iMore) area += group.Area;
  if (area < ioLeastArea) return {iMore.begin(), iMore.end()};
  ioTogether.insert(ioTogether.end(), iMore.begin(), iMore.end());
  if (iMore.empty() || Lean(ioTogether, false, true)) return {};
  // Each failure raises the area that is worth an attempt, which limits the costly ones. From a
  // ten-thousandth of the whole area, 51 failures lift it above the whole, and then nothing more
  // is tried.
  ioLeastArea *= growth;
  ioTogether.erase(ioTogether.begin() + known, ioTogether.end());
  if (iMore.size() == 1) return {iMore[0]};
  std::vector<Group> left = AddLeaning(iMore.first(iMore.size() / 2), ioTogether, ioLeastArea);
  std::ranges::copy(AddLeaning(iMore.subspan(iMore.size() / 2), ioTogether, ioLeastArea), std::back_inserter(left));
  return left;
}

// Works on its own copy of the groups, since pivots change and groups drop out; the caller's list
// keeps its pivots. Blamed groups first try their rim, then are left out. True means that at least
// two groups have leaned together.
bool WallLeaner::LeanMost(std::vector<Group> iGroups) {
  const auto isBlamed = [this](const Group& iGroup) {
    return std::ranges::any_of(iGroup.Walls, [this](int iWall) { return _Blamed.Contains(_Walls[iWall].Face); });
  };
  // Beside a free-form corner over its rim a wall may lean from the rim alone.
  const auto hangFromRim = [this](Group& ioGroup) {
    const double rim = _Walls.FindPivot(ioGroup.Walls, true);
    if (StandingWalls::IsSameHeight(rim, ioGroup.Pivot) ||
        !StandingWalls::IsSameHeight(_Walls.FindPivot(ioGroup.Walls), ioGroup.Pivot))
      return false;
    ioGroup.Pivot = rim;
    return true;
  };
  while (iGroups.size() > 1) {
    _Blamed.Clear();
    if (Lean(iGroups)) return true;
    bool hasOther = false;
    // The call stands before hasOther, so that every blamed group changes its pivot and not just
    // the first. As a group already at its rim can't change again, this doesn't go on forever.
    for (Group& group : iGroups) hasOther = (_Sign > 0 && isBlamed(group) && hangFromRim(group)) || hasOther;
    if (hasOther) continue;
    // Keeps the order of the groups that remain. If none or all are blamed, leaving them out leads
    // nowhere, and the search by halves begins.
    const auto rest = std::ranges::stable_partition(iGroups, std::not_fn(isBlamed));
    if (rest.size() == iGroups.size() || rest.empty()) break;
    iGroups.erase(rest.begin(), rest.end());
  }
  // It doesn't show which. Some can lean with smaller ones only, as beside bevels.
  std::vector<Group> together;
  constexpr double crumbs = 1e-4;
  double leastArea = 0;
  for (const Group& group : iGroups) leastArea += crumbs * group.Area;
  // Goes on as long as a pass has brought in at least one more, since a group that failed at first
  // may fit once others are there. The start value is one too high to let the first pass run.
  for (std::size_t before = iGroups.size() + 1; !iGroups.empty() && iGroups.size() < before;) {
    before = iGroups.size();
    iGroups = AddLeaning(iGroups, together, leastArea);
  }
  return together.size() > 1 && Lean(together);
}
