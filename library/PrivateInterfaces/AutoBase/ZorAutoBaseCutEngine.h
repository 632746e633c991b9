#pragma once

#include <memory>

#include "AutoBase/ZorAutoBaseGeoTrackBag.h"
#include "persistent/ZorAutoBaseBuildableObject.h"

class ZorAutoBaseCutRibbon;
class ZorAutoBaseCuttingElement;
class ZorAutoBaseRecursiveCutEngine;
class ZorAutoBaseRibbon;
class ZorAutoDraftCutRibbon;

// Cuts the surface of a linear zone at the ends of the zone. What lies between them is the inside, the rest the outside. Ends and
// sides are +1 and -1, geo-tracks have the keys of their bags. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseCutEngine : public ZorAutoBaseBuildableObject {
 public:
  explicit ZorAutoBaseCutEngine(ZorTopOracle* iOracle) : ZorAutoBaseBuildableObject(iOracle), _GeoTracks(iOracle) {}
  ~ZorAutoBaseCutEngine() override;
  const char* GetClassNameW() const override;
  virtual ZorPersistentBody* GetOutsideBody(int iEnd);
  virtual ZorPersistentShell* GetSideShell(int iEnd);  // of the outside, beyond that end
  virtual ZorAutoBaseGeoTrackBag* GetSideBagPlus();    // round that shell
  virtual ZorAutoBaseGeoTrackBag* GetSideBagMinus();
  virtual ZorAutoBaseGeoTrack* GetSourceGeoTrack(int iKey) = 0;  // of what is cut
  virtual void CreateConstructor() = 0;
  virtual ZorAutoBaseCutRibbon* AsCutRibbon();
  virtual ZorAutoBaseRecursiveCutEngine* AsRecursiveCutEngine();
  virtual bool HasSameZoneAtBothEnds() = 0;

  // Where to cut; built before the engine.
  void SetSideElement(int iEnd, ZorAutoBaseCuttingElement* iElement);
  ZorAutoBaseCuttingElement* GetSideElement(int iEnd) const;
  ZorAutoBaseGeoTrack* GetGeoTrack(int iKey) const { return _GeoTracks.Get(iKey); }  // of the inside
  ZorAutoBaseGeoTrack* GetSideGeoTrack(int iSide) const { return _GeoTracks.GetSideGeoTrack(iSide); }
  ZorAutoBaseGeoTrack* GetEndGeoTrack(int iEnd) const { return _GeoTracks.GetEndGeoTrack(iEnd); }
  void AddGeoTracksFrom(const ZorAutoBaseGeoTrackBag& iBag) { iBag.AddAllTo(_GeoTracks); }
  void SetInsideBody(ZorPersistentBody* iBody) { _InsideBody = iBody; }  // removed with the engine, unless it is released
  ZorPersistentBody* GetInsideBody() const { return _InsideBody; }
  void ReleaseInsideBodyOwnership() { _OwnsInsideBody = false; }
  void SetOutsideBody(ZorPersistentBody* iBody) { _OutsideBody = iBody; }  // removed with the engine
  void SetSideResult(int iEnd, ZorPersistentShell* iShell, std::unique_ptr<ZorAutoBaseGeoTrackBag> iBag);
  ZorAutoBaseGeoTrackBag* GetSideObject(int iEnd);  // the bag of that end

 private:
  ZorAutoBaseCuttingElement* _SideElementMinus = nullptr;
  ZorAutoBaseCuttingElement* _SideElementPlus = nullptr;
  ZorPersistentBody* _InsideBody = nullptr;
  bool _OwnsInsideBody = true;
  ZorPersistentBody* _OutsideBody = nullptr;
  ZorPersistentShell* _SideShellPlus = nullptr;
  ZorPersistentShell* _SideShellMinus = nullptr;
  ZorAutoBaseGeoTrackBag _GeoTracks;
  std::unique_ptr<ZorAutoBaseGeoTrackBag> _SideBagPlus, _SideBagMinus;
};

// Cuts a ribbon, which it owns. Where that fails, it takes the ribbon as it comes within its limits.
class ZorBrindleTested ZorAutoBaseCutRibbon : public ZorAutoBaseCutEngine {
 public:
  ZorAutoBaseCutRibbon(ZorTopOracle* iOracle, std::unique_ptr<ZorAutoBaseRibbon> iRibbon);
  ~ZorAutoBaseCutRibbon() override;
  const char* GetClassNameW() const override;
  double GetBuildCostEstimation() override;
  ZorAutoBaseGeoTrack* GetSourceGeoTrack(int iKey) override;
  void CreateConstructor() override;
  ZorAutoBaseCutRibbon* AsCutRibbon() override;
  bool HasSameZoneAtBothEnds() override;
  virtual ZorAutoDraftCutRibbon* AsDraftCutRibbon();

  ZorAutoBaseRibbon* GetRibbon() const;

 private:
  std::unique_ptr<ZorAutoBaseRibbon> _Ribbon;
};

// Cuts the inside of another engine again, at ends of its own. Where it has no outside, it answers that of the other one.
class ZorBrindleTested ZorAutoBaseRecursiveCutEngine : public ZorAutoBaseCutEngine {
 public:
  ZorAutoBaseRecursiveCutEngine(ZorTopOracle* iOracle, ZorAutoBaseCutEngine* iParentEngine)
      : ZorAutoBaseCutEngine(iOracle), _ParentEngine(iParentEngine) {}
  const char* GetClassNameW() const override;
  ZorPersistentBody* GetOutsideBody(int iEnd) override;
  ZorPersistentShell* GetSideShell(int iEnd) override;
  ZorAutoBaseGeoTrackBag* GetSideBagPlus() override;
  ZorAutoBaseGeoTrackBag* GetSideBagMinus() override;
  ZorAutoBaseGeoTrack* GetSourceGeoTrack(int iKey) override;
  void CreateConstructor() override;
  ZorAutoBaseRecursiveCutEngine* AsRecursiveCutEngine() override;
  bool HasSameZoneAtBothEnds() override;

  ZorAutoBaseCutEngine* GetParentEngine() const;

 private:
  bool HasOwnOutside(int iEnd);

  ZorAutoBaseCutEngine* _ParentEngine;
};
