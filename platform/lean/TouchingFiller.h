#pragma once

#include <BOPAlgo_PaveFiller.hxx>
#include <map>

#include "lean/CellBounds.h"
#include "system/ZorExport.h"

// Intersects shapes for an operation of the engine, but for pairs that have nothing to find and much to look for: faces that only
// touch at a common edge or vertex, where the search may have no end, and cells that stay apart though the boxes round them meet.
class ZorPlatformAPI TouchingFiller : public BOPAlgo_PaveFiller {
 protected:
  void PerformEF(const Message_ProgressRange& iRange) override;
  void PerformFF(const Message_ProgressRange& iRange) override;

 private:
  bool OnlyTouch(int iFace, int iOther) const;
  bool StayApart(int iCell, int iOther);
  std::map<int, CellBounds> _Bounds;  // of cells that have been asked for
};
