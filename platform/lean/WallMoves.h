#pragma once

#include <memory>
#include <span>
#include <vector>

#include "lean/DraftStrip.h"
#include "lean/LeaningWalls.h"
#include "lean/StandingWalls.h"
#include "lean/WallWedges.h"
#include "offset/Resurfaced.h"

// Puts walls of a solid in their leaning places, in one of several ways. What came of the same walls before is known.
class WallMoves {
 public:
  WallMoves(const DraftWay& iWay, bool iIsAboveParting, std::vector<KnownMove>& ioKnown)
      : _Way(iWay), _IsAboveParting(iIsAboveParting), _Known(ioKnown) {}

  // Nothing comes or goes beside them. Where there is no other way, they leave corners of faces that stay.
  Resurfaced MoveInPlace(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls, double iReach,
                         const std::vector<GuidedEdge>& iBorders, bool iLeavesCorners);
  // As if nothing stood on them: that comes back afterwards.
  Resurfaced MoveBareWalls(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls, double iReach,
                           const std::vector<GuidedEdge>& iBorders);

  // What is known of wedges at the same walls of this solid, which get the surfaces that they had then.
  WedgeTries& FindTries(const StandingWalls& iNow, std::vector<NewSurface>& ioWalls);
  Resurfaced MoveOnWedges(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls, double iMostSteps,
                          WedgeTries& ioTries);
  Resurfaced MoveOnStraightWedges(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls, double iMostSteps,
                                  WedgeTries& ioTries);
  Resurfaced MoveOnWedgesToFloor(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls, double iMostSteps);
  // Among many free-form faces the engine takes very long to cut wedges, and mostly in vain.
  bool LieAmongFreeForms(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls) const;

 private:
  using MoveKind = KnownMove::Way;
  // What failed with wedges fails again as long as nothing has changed beside the walls. So it does with less wide steps, and
  // with wider ones, too, unless it has been found that those would do. Steps that were far too wide stay so.
  template <class Attempt>
  Resurfaced MoveOnce(const StandingWalls& iNow, MoveKind iKind, double iLimit, const std::vector<NewSurface>& iWalls,
                      std::size_t iBorders, const Attempt& iAttempt);
  static bool FailsWith(double iMostSteps, const KnownMove& iKnown);
  // With which wedges at the same walls have served before, if it was more than the nearest; else 0.
  double FindKnownReach(const std::vector<NewSurface>& iWalls) const;
  Bnd_Box FindPlaceOfWedges(const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls) const;
  // Whether the solid is another one than before where wedges at these walls lie. Faces there may have got other borders
  // farther away.
  bool HasChangedBeside(const StandingWalls& iNow, const std::vector<NewSurface>& iWalls, const KnownMove& iBefore) const;
  // Whether edges of cells run in the same places. Steps that change nothing there make some of them anew.
  static bool AreAlike(const std::vector<TopoDS_Shape>& iCells, const std::vector<TopoDS_Shape>& iOthers);
  static bool IsSameWall(const NewSurface& iFirst, const NewSurface& iSecond);
  // Made anew from the same walls, whose borders may have been found anew, too.
  static bool AreSameSurface(const Handle(Geom_Surface) & iFirst, const Handle(Geom_Surface) & iSecond);
  static Resurfaced ResurfaceNear(const TopoDS_Shape& iSolid, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls,
                                  double iReach, const std::vector<GuidedEdge>& iBorders, bool iLeavesCorners);

  const DraftWay& _Way;
  const bool _IsAboveParting;
  std::vector<KnownMove>& _Known;
  struct KnownTries {
    TopoDS_Shape Solid;
    std::vector<NewSurface> Walls;
    std::shared_ptr<WedgeTries> Tries;
  };
  std::vector<KnownTries> _Tries;                        // all of one solid
  std::shared_ptr<WedgeCuts> _Cuts = CreateWedgeCuts();  // of all copies
};
