#pragma once

#include <TopTools_MapOfShape.hxx>
#include <gp_Pnt.hxx>

#include "round/RoundingTask.h"

// What a run keeps to its end, also where it goes back.
struct RoundingNotes {
  bool HasOddOnes = false, HasSmallOnes = false;
  bool HasLedges[2] = {false, false};  // with short edges that are concave, and convex
  bool IsAnyHeld = false, IsAnyFine = false, IsAnySteep = false;
  bool IsAnyCut = false;         // at openings, which takes longer than all else: not for small gains again
  std::size_t Effort = 0;        // faces that were looked at in all sewings: tells how long the run takes, on any machine
  TopTools_MapOfShape Early;     // vertices where the odd edge goes first after all
  TopTools_MapOfShape Spoilers;  // edges of the solid given that stay sharp for the skin's sake
  std::vector<gp_Pnt> SpoiltAt;  // places on stretches that stay sharp for its sake

  std::vector<RoundingOrder> FindOtherOrders() const;  // that may do better
};
