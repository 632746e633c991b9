#pragma once

#include "topology/ZorTopOperator.h"

// Cuts a wire at vertices and keeps all of it: each of its wires stays one, in the same sense, with more edges. Vertices that
// don't lie on it within the resolution are passed over; a null result when none does.
// Cuts a skin by a wire or another skin and keeps all of it; a null result when the cut doesn't lead through.
class ZorPlatformAPI ZorHybDisconnect : public ZorTopOperator {
 public:
  ZorHybDisconnect(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iCutter)
      : ZorTopOperator(iFactory, iTopData), _Body(iBody), _Cutter(iCutter) {}
  void SetOption(int iOption) { _Option = iOption; }    // kept; makes no difference
  void SetQueryMode(int iMode) { _QueryMode = iMode; }  // the same
  int RunOperator() override;
  // The vertex of the result where that cutting vertex lies: itself, unless the wire had one there already.
  ZorCell* GetCorrespondingCell(const ZorCell* iCutter) const;
  // Of the skin's parts between the cuts, from 1; the same for all faces of one part. Of an edge or vertex that of a face there.
  // 0 for a stranger.
  int GetCorrespondingPackNumber(const ZorCell* iCell) const;
  // 1 left of the cutting wire, or where the cutting skin's oriented normal points to; else -1. 0 for a stranger.
  int GetCorrespondingSide(const ZorCell* iCell) const;

 private:
  struct Part {
    int Number = 0, Side = 0;
  };
  void RunOnWire();
  void RunOnSkin();
  Part FindPart(const ZorCell* iCell) const;

  ZorHandle<ZorBody> _Body;
  ZorHandle<ZorBody> _Cutter;
  std::vector<std::pair<const ZorCell*, ZorCell*>> _Images;
  std::vector<std::pair<const ZorCell*, Part>> _Parts;  // of the result's faces
  int _Option = 0, _QueryMode = 0;
};
ZorPlatformAPI ZorHybDisconnect* ZorCreateTopDisconnectWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                                            ZorBody* iVertices);
ZorPlatformAPI ZorHybDisconnect* ZorCreateTopDisconnectShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin,
                                                             ZorBody* iWire);
