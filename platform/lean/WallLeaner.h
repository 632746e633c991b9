#pragma once

#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Compound.hxx>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include "lean/FollowingRounds.h"
#include "lean/LeaningWalls.h"
#include "lean/MouldSkin.h"
#include "lean/StandingWalls.h"
#include "lean/WallMoves.h"

// One attempt to lean all walls of a solid, see LeanWalls. Run says in what order they are tried. For each group of them Lean and
// LeanOnWedges find a way, and IsOpen has the last word. A copy goes on from where it stands.
class WallLeaner {
 public:
  WallLeaner(const TopoDS_Shape& iSolids, const TopTools_MapOfShape& iWalls, const TopTools_MapOfShape& iKept,
             const TopTools_MapOfShape& iWedged, const DraftWay& iWay, bool iIsExact, double iMostCovered, bool iIsAboveParting,
             std::vector<KnownMove>& ioKnown);

  // Nothing that leans may stand over guarded walls, as they are numbered by FindCovered. Hurried ones take the widest steps
  // at once, as they are numbered by FindWaiting. Walls that meet up to their rims may lean together first.
  LeaningWalls Run(const std::set<int>& iGuarded, const std::set<int>& iHurried, bool iMeetFirst);

  int CountWalls() const;
  double GetAreaOf(const std::set<int>& iWalls) const;
  // Those that still stand, but have come to lie under others. For a small one no large wall has to stay.
  std::set<int> FindCovered() const;
  std::set<int> FindLeaning() const;
  // Large ones that could have leaned with steps beside them, but have waited for others in vain.
  std::set<int> FindWaiting() const;
  // Large ones that still stand beside those that have leaned together first.
  std::set<int> FindLeftBeside() const;
  // Whether any of these leans before all others, with all of its group.
  bool LeanFirst(const std::set<int>& iWalls);

 private:
  using Wall = StandingWalls::Wall;
  using Group = StandingWalls::Group;
  static constexpr double Near = WallProfile::Near, Inexact = WallProfile::Inexact;
  struct Progress {
    LeaningWalls Result;
    StandingWalls Walls;
    TopTools_MapOfShape Kept, Wedged, Shaded;
    std::vector<Group> Stepped;
  };

  // The order, in which walls lean together, before or after others.

  std::set<int> FindLargeLeft(std::set<int> iWalls) const;
  // Above a parting a wall comes out much farther than a round may bulge over it.
  double FindOverlookedLip(const Wall& iWall) const;
  // Walls under something. Those that are open for a good part lean with what stands on them.
  void LeaveCovered();
  Progress GetProgress() const;
  void GoBackTo(const Progress& iProgress);
  bool HaveLeaned(const std::vector<int>& iWalls) const;
  // What stood over the new places of walls may have leaned since, as bores in line do.
  void LeanHidden();
  // These lean together, each from its own height, and go from the list.
  void LeanBesideNarrow(std::vector<Group>& ioGroups);
  // Those that meet along edges up to their rims, as they do at their new places, too, lean together, and go from the list. The
  // largest of them must have some area: large walls can't come over small ones that lean already.
  void LeanMeeting(std::vector<Group>& ioGroups, double iLeastArea);
  std::vector<Group> FindGroupsToLean();
  // Several at a time that belong together, if only by way of others.
  template <class Belong>
  static std::vector<std::vector<Group>> FindTogether(std::vector<Group> iGroups, const Belong& iBelong);
  // Splines end at their borders: of two that meet in a corner, as the halves of a slim opening do, none gets there alone.
  void LeanWithNeighbours(std::vector<Group> iGroups);
  void LeanTogether(std::span<const Group> iGroups);
  // What hides a wall may be others on its surface, as beyond a slot.
  bool LeanInLine(const Group& iGroup);
  // A wall may go past another one that lies a low step away, unless that leans with it.
  bool LeanWithSteppedWalls(const Group& iGroup);
  // By halves where that fails.
  void LeanOrDivide(std::span<const Group> iGroups);
  // Where rounds between them may be cut, or follow the planes, which lean together or one after the other. Those rounds must
  // lean at last, too.
  void LeanOneByOne(const std::vector<int>& iGroup);
  // Each from its own rim, where these lie at several heights, or from where it touches the rounds over that.
  bool HangFromRims(const Group& iGroup, bool iTouchesRounds);
  // Not together with those in line, which may hide it then, or it them. Over a bevel rounds get narrower, so that a plane that
  // touches them at one side misses them at the other: it leans from the rim itself. With wide steps only where that is the last
  // way left.
  void LeanFromOwnRim(int iWall, double iPivotInLine, bool iMayHaveSteps = false);
  // Planes for which there is no other way.
  void LeanWithSteps();
  // Walls that have failed have other borders beside one that leans by now.
  void LeanBeside(const Group& iLeaning);
  bool WaitsForSteps(int iWall) const;
  // Walls for which there is no other way, with corners of their own beside those of faces that stay.
  void LeanLeavingCorners(const std::vector<Group>& iGroups);
  bool LeanBetween(const TopoDS_Shape& iRound);
  // Those between walls of several groups, too.
  void LeanRounds();
  // Adds groups that can lean together with the known ones, as many at a time as there can be, and answers the others. With every
  // failure the area grows that is worth another try.
  std::vector<Group> AddLeaning(std::span<const Group> iMore, std::vector<Group>& ioTogether, double& ioLeastArea);
  // All at one go, but for those that keep the others from it.
  bool LeanMost(std::vector<Group> iGroups);

  // The way, in which some of them do: in place, with rounds that follow, bare, or on wedges.

  // Where borders beside the walls come or go. Planes that can't lean but with steps beside them wait until others have leaned.
  bool LeanOnWedges(const Group& iGroup, bool iIsKnown = false);
  bool Lean(std::span<const Group> iGroups);
  bool Lean(std::span<const Group> iGroups, bool iCoversRims, bool iIsTrial = false);
  // Whether walls go back through the skin of a hollow behind them. In their places they can't: that has to be cut open.
  bool PassHollows(std::span<const Group> iGroups, const std::vector<NewSurface>& iSurfaces, double iReach);
  static std::vector<NewSurface> WithRounds(std::vector<NewSurface> iSurfaces, const FollowingRounds& iRounds);
  // What stands on them comes back afterwards.
  bool MoveBareWalls(const std::vector<NewSurface>& iSurfaces, const FollowingRounds& iRounds, double iReach);
  // A round that leans too little in good part, but isn't among the walls that can lean here.
  bool IsOtherWall(const TopoDS_Shape& iRound) const;
  // From a rim that isn't level a leaning wall leaves the rounds beside it.
  bool MoveWithRounds(const std::vector<NewSurface>& iSurfaces, double iReach);
  bool Move(const std::vector<NewSurface>& iSurfaces, const FollowingRounds& iRounds, double iReach, bool iIsTrial = false);
  void Accept(const std::vector<NewSurface>& iSurfaces, const FollowingRounds& iRounds, const Resurfaced& iMoved);

  // The checks, whether what has moved can leave the mould.

  // As a map has them, the order would change from run to run.
  static std::vector<TopoDS_Shape> InOrder(const TopTools_MapOfShape& iFaces, const TopoDS_Shape& iShape);
  static TopTools_MapOfShape FacesOf(const std::vector<NewSurface>& iSurfaces);
  // What a wall passes on its way becomes a part of it, which may be covered as the rest. Without a parting that could be its
  // foot, with nothing below.
  TopTools_MapOfShape WithPassed(TopTools_MapOfShape iWalls, const std::vector<NewSurface>& iSurfaces) const;
  // Whether walls that come forward run far beyond their borders, as where both sides of a sharp edge go on until they meet.
  bool MakesFins(const std::vector<NewSurface>& iSurfaces, const Resurfaced& iMoved);
  // Whether any flat wall has gone back over nothing, where there is no parting. It stays from then on.
  bool HaveNoGround(const std::vector<NewSurface>& iSurfaces, const Resurfaced& iMoved);
  // Whether anything goes down past the level ground on which the solid stands, such as a parting.
  bool Sinks(const TopoDS_Shape& iSolid) const;
  static bool RunsFar(const TopoDS_Shape& iNew, const std::vector<TopoDS_Shape>& iPieces, const WallProfile& iProfile);
  // Whether nothing stands over walls, neither those that lean by now nor the others. Crumbs, as beside letters, don't count.
  bool IsOpen(const std::vector<NewSurface>& iSurfaces, const Resurfaced& iMoved);
  // What no wall was.
  TopoDS_Compound FindPassed(const std::vector<NewSurface>& iSurfaces) const;
  // A wall may go back a little under what bulges beside its top. Nothing new is held by that, nor above a parting where one
  // comes forward to what something has stood over before, if it stays open for a good part.
  bool IsGrazed(const TopoDS_Shape& iWall, Overhangs& ioAbove);
  // Above a parting what hangs over the ground beside a wall, as the nose of a hook does, comes forward over that wall with its
  // own sides. Much more has to lean for that.
  bool GetsStrip(const TopoDS_Shape& iWall, Overhangs& ioAbove, double iWholeRoom, double& ioRoom) const;
  // Sides of wedges, too.
  bool AreNewFacesOpen(const Resurfaced& iMoved) const;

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
  bool _IsAllOrNone = false;     // a group with a wall that can't lean is given up
  std::set<int> _FailedWedges;   // one of the walls that were tried together
  std::vector<std::set<int>> _FailedInLine;
  std::shared_ptr<FacesForLines> _FacesForLines = std::make_shared<FacesForLines>();  // of all copies
  std::vector<Group> _Groups;                                                         // all
  std::vector<Group> _Stepped;                                                        // of one plane each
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
  StandingWalls _Walls;
  WallMoves _Moves;
  LeaningWalls _Result;
  std::set<int> _Guarded, _Hurried;
  std::set<int> _WithoutGround;  // which stay, see HaveNoGround
  std::set<int> _Waiting;        // all that have
  std::set<int> _Beside;         // see FindLeftBeside
  const TopoDS_Shape _Start;
  std::shared_ptr<Overhangs> _Former;  // of that
};
