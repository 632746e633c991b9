#pragma once

#include <BOPAlgo_PaveFiller.hxx>

#include "system/ZorExport.h"

// Intersects shapes for an operation of the engine. Faces that only touch along a common edge aren't intersected: there is nothing
// else to find, but the engine may look for it without an end.
class ZorPlatformAPI TouchingFiller : public BOPAlgo_PaveFiller {
 protected:
  void PerformFF(const Message_ProgressRange& iRange) override;

 private:
  bool OnlyTouch(int iFace, int iOther) const;
};
