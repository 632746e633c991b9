/*
 * Builds cut engines: the base class does the cutting, and the two derived constructors each have
 * their own Build, one for a ribbon and one for an engine that cuts another's inside again. Cut is
 * protected for their use, answers only whether it worked, and leaves the bodies, shells and
 * geo-tracks with the engine. So the engine has to be set before anything is built.
 */
#pragma once

#include "AutoBase/ZorAutoBaseCutEngine.h"

class ZorAutoBaseSplitFaceSet;

// Builds a cut engine after its side elements.
class ZorBrindleTested ZorAutoBaseCutEngineConstructor : public ZorAutoBaseConstructor {
 public:
  using ZorAutoBaseConstructor::ZorAutoBaseConstructor;
  const char* GetClassNameW() const override;
  void SetExpectations() override;

  void SetBuildableObject(ZorAutoBaseCutEngine* iEngine);
  ZorAutoBaseCutEngine* GetEngine() const { return _Engine; }

 protected:
  // Gives the engine what comes out. False when the inside isn't one piece, or its sides and ends aren't found.
  bool Cut(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* iBody, ZorPersistentCellsJournal* ioCellsJournal);

 private:
  struct Run;
  // Matches what the engine's SetSideResult takes. The bag is owned, so a side can be moved but
  // not copied.
  struct Side {
    ZorPersistentShell* Shell = nullptr;
    std::unique_ptr<ZorAutoBaseGeoTrackBag> GeoTracks;
  };
  using FaceSets = ZorListPtr<ZorAutoBaseSplitFaceSet>;
  ZorBody* CreateMissingCutter(const ZorBody* iBody, int iEnd) const;
  ZorPersistentBody* CreateInsideBody(const Run& iRun, ZorAutoBaseSplitFaceSet* iSet, ZorAutoBaseGeoTrackBag& ioGeoTracks) const;
  // The sides are an array of exactly two. Ends are +1 and -1, so an end can't serve as the index
  // itself.
  ZorPersistentBody* CreateOutsideBody(const Run& iRun, const FaceSets& iSets, ZorPersistentCellsJournal* ioCellsJournal,
                                       Side (&oSides)[2]) const;
  ZorPersistentBody* CreatePersistentBodyOfFaceSets(const Run& iRun, const FaceSets& iSets, ZorListPtrZorCell& oFaces) const;
  bool CutGeoTracks(const Run& iRun, const ZorAutoBaseSplitFaceSet* iSet, ZorAutoBaseGeoTrackBag& ioGeoTracks,
                    ZorPersistentBody* ioBody, ZorBody* const (&iEndCutters)[2], bool iIsReversed) const;

  ZorAutoBaseCutEngine* _Engine = nullptr;
};

class ZorBrindleTested ZorAutoBaseCutRibbonConstructor : public ZorAutoBaseCutEngineConstructor {
 public:
  using ZorAutoBaseCutEngineConstructor::ZorAutoBaseCutEngineConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;

  // Hides the base's function rather than overriding it: a call through the base type doesn't come
  // here.
  void SetBuildableObject(ZorAutoBaseCutRibbon* iCutRibbon);

 private:
  // Stands in for a cut that fails.
  bool UseRibbonWithoutCut(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal);

  ZorAutoBaseCutRibbon* _CutRibbon = nullptr;
};

class ZorBrindleTested ZorAutoBaseRecursiveCutEngineConstructor : public ZorAutoBaseCutEngineConstructor {
 public:
  using ZorAutoBaseCutEngineConstructor::ZorAutoBaseCutEngineConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  // The inside of the parent is what gets cut, so the parent has to be built first.
  void SetExpectations() override;  // the parent engine too, which gets its constructor

  void SetBuildableObject(ZorAutoBaseRecursiveCutEngine* iEngine);

 private:
  // The base's pointer is private and knows only the general type, hence this one.
  ZorAutoBaseRecursiveCutEngine* _RecursiveEngine = nullptr;
};
