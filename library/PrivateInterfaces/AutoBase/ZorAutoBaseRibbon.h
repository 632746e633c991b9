#pragma once

#include "AutoBase/ZorAutoBaseGeoTrackBag.h"

class ZorAutoBaseCuttingElement;
class ZorAutoBaseLinearZone;
class ZorAutoDraftRibbon;
class ZorAutoFilletRibbon;
class ZorPersistentCellsJournal;

// The strip of surface that rebuilds a linear zone, with geo-tracks along its sides and ends. It runs over its full length, or
// from limit to limit. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseRibbon : public ZorOracleObject {
 public:
  explicit ZorAutoBaseRibbon(ZorTopOracle* iOracle) : ZorOracleObject(iOracle), _GeoTracks(iOracle) {}
  ZorAutoBaseRibbon(const ZorAutoBaseRibbon&) = delete;
  ZorAutoBaseRibbon& operator=(const ZorAutoBaseRibbon&) = delete;
  ~ZorAutoBaseRibbon() override;
  const char* GetClassNameW() const override;
  virtual ZorAutoFilletRibbon* AsFilletRibbon();
  virtual ZorAutoDraftRibbon* AsDraftRibbon();
  virtual ZorAutoBaseLinearZone* GetLinearZone() = 0;
  virtual bool Compute(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) = 0;

  bool IsValid(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal);  // computes it once
  void Reset();  // for another run: of what it was told, only the check point stays

  void SetLimit(int iEnd, ZorAutoBaseCuttingElement* iElement);
  ZorAutoBaseCuttingElement* GetLimit(int iEnd) const;
  void SetBody(ZorPersistentBody* iBody) { _Body = iBody; }  // removed with the ribbon
  ZorPersistentBody* GetBody() const { return _Body; }
  ZorPersistentBody* TakeBody();  // now the caller's
  void AddGeoTrack(ZorAutoBaseGeoTrack* iGeoTrack, int iKey) { _GeoTracks.Add(iGeoTrack, iKey); }
  ZorAutoBaseGeoTrack* GetGeoTrack(int iKey) const { return _GeoTracks.Get(iKey); }
  const ZorAutoBaseGeoTrackBag& GetGeoTracks() const { return _GeoTracks; }
  void SetSideDone(int iSide);
  bool IsSideDone(int iSide) const;
  // The box of the body, widened by the margin, has to hold the point.
  void SetCheckPoint(const ZorMathPoint& iPoint, double iMargin = 1.0);

 private:
  static bool IsPointOutsideBox(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                const ZorMathPoint& iPoint, double iMargin);
  void RemoveBody();

  ZorAutoBaseCuttingElement* _LimitMinus = nullptr;
  ZorAutoBaseCuttingElement* _LimitPlus = nullptr;
  bool _SideDonePlus = false, _SideDoneMinus = false;
  ZorPersistentBody* _Body = nullptr;
  ZorAutoBaseGeoTrackBag _GeoTracks;
  bool _ValidityKnown = false, _Valid = false;
  ZorMathPoint _CheckPoint;
  double _CheckMargin = 0;
  bool _CheckPointSet = false;
};
