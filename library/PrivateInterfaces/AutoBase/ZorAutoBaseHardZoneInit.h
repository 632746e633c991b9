#pragma once

#include "AutoBase/ZorAutoBaseVertexBuilder.h"

class ZorAutoBaseHardZone;
class ZorAutoBaseLinearZoneInit;
class ZorAutoBaseLinkTrack;
class ZorAutoBasePolyLineExtractTrack;

using ZorListPtrZorAutoBaseLinearZoneInit = ZorListPtr<ZorAutoBaseLinearZoneInit>;
using ZorListPtrZorAutoBasePolyLineExtractTrack = ZorListPtr<ZorAutoBasePolyLineExtractTrack>;

// What is known of a corner before its zone is built: the ends of linear zones that meet there, in pairs with the extract track
// between the two, and the vertices. A pair has an order: (a, b) isn't (b, a).
class ZorBrindleTested ZorAutoBaseHardZoneInit : public ZorAutoBaseVertexBuilder {
 public:
  ZorAutoBaseHardZoneInit(ZorTopOracle* iOracle, ZorAutoBaseHardZone* iHardZone);  // becomes the zone's init
  ~ZorAutoBaseHardZoneInit() override;
  const char* GetClassNameW() const override;
  virtual void SetWaitConstructor();  // waits for nothing; kinds that build something give themselves another one

  void AddLinearZoneInitPair(ZorAutoBaseLinearZoneInit* iFirst, ZorAutoBaseLinearZoneInit* iSecond,
                             ZorAutoBasePolyLineExtractTrack* iTrack);
  bool HasLinearZoneInitPair(const ZorAutoBaseLinearZoneInit* iFirst, const ZorAutoBaseLinearZoneInit* iSecond) const;
  const ZorListPtrZorAutoBaseLinearZoneInit& GetLinearZoneInits() const { return _LinearZoneInits; }  // pair k: 2k - 1 and 2k
  const ZorListPtrZorAutoBasePolyLineExtractTrack& GetPairTracks() const { return _PairTracks; }      // one for each pair
  ZorAutoBaseLinkTrack* GetLinearZoneSide(int iPair) const;  // where the first linear zone of the pair ends
  ZorAutoBaseHardZone* GetHardZone() const { return _HardZone; }

  void SetCornerBody(ZorPersistentBody* iBody) { _CornerBody = iBody; }  // removed with the init
  ZorPersistentBody* GetCornerBody() const { return _CornerBody; }
  void SetAllPairsSolved(bool iAre) { _AllPairsSolved = iAre; }
  bool AreAllPairsSolved() const { return _AllPairsSolved; }
  void SetDegenerated(bool iIs) { _Degenerated = iIs; }
  bool IsDegenerated() const { return _Degenerated; }

 private:
  ZorPersistentBody* _CornerBody = nullptr;
  ZorListPtrZorAutoBaseLinearZoneInit _LinearZoneInits;
  ZorListPtrZorAutoBasePolyLineExtractTrack _PairTracks;
  ZorAutoBaseHardZone* _HardZone;
  bool _AllPairsSolved = false, _Degenerated = false;
};
