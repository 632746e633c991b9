#pragma once

#include "topology/ZorTopOperator.h"

// Takes needless vertices out of a wire: edges that go on smoothly become one, and one that is too short to be an edge leaves its
// place to its neighbour. All others stay the cells that they are. The result is the wire itself when it is clean.
class ZorPlatformAPI ZorTopCleanCrvOperator : public ZorTopOperator {
 public:
  ZorTopCleanCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire);
  void SetAngle(double iAngle) { _Angle = iAngle; }  // the largest that is smooth (radians); the factory's by default
  void SetMinimumLength(double iLength) { _MinimumLength = iLength; }  // of an edge; the resolution by default
  void SetSupport(ZorBody* iSupport) { _Support = iSupport; }          // edges on different cells of it stay apart
  void KeepVertices(const ZorListPtr<ZorVertex>& iVertices) { _Kept = iVertices; }
  int RunOperator() override;

 private:
  struct Piece;
  bool Join(Piece& ioFirst, const Piece& iSecond) const;

  ZorHandle<ZorBody> _Wire;
  ZorHandle<ZorBody> _Support;
  ZorListPtr<ZorVertex> _Kept;
  double _Angle, _MinimumLength;
};
ZorPlatformAPI ZorTopCleanCrvOperator* ZorCreateTopCleanCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                    ZorBody* iWire);
