#pragma once

#include "topology/ZorTopOperator.h"

// Which part stays: of a skin cut by a skin, 1 the side that the cutter's oriented normal points to, 4 (or 2) the other; of a
// skin cut by a wire, 1 the left of the wire, seen with the skin's oriented normal, 4 the right; of a wire cut by one vertex, 1
// the part after it, 4 the part before; by two, 1 the part between them, 4 the rest. 0: chosen by cells.
using ZorHybSelectionMode = int;

// Base of operators that keep parts of bodies.
class ZorPlatformAPI ZorHybBoolean : public ZorTopOperator {
 public:
  // Parts that hold one of the first cells go. When there are second ones, only parts that hold one of those stay.
  void SetSelectedCells(const ZorListPtr<ZorCell>& iRemoved, const ZorListPtr<ZorCell>& iKept) {
    _Removed = iRemoved;
    _Kept = iKept;
  }
  void DesactiveFatEdgeTreatment() { _WidensTolerances = false; }   // cells that lie within the resolution aren't joined
  void SetExtrapolation(int iMode) { _Extrapolates = iMode != 0; }  // 1: a short cutter is prolonged

 protected:
  ZorHybBoolean(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorHybSelectionMode iMode);
  void CheckMode() const;
  struct ZorCutSelection GetSelection() const;
  double GetLargestGap() const { return _WidensTolerances ? GetFactory()->GetResolution() : 0; }

  ZorHybSelectionMode _Mode;
  ZorListPtr<ZorCell> _Removed, _Kept;
  bool _WidensTolerances = true, _Extrapolates = false;
};
