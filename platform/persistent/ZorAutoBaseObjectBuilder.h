#pragma once

#include <functional>

#include "persistent/ZorAutoBaseBuildableObject.h"

// Builds objects through their constructors, in the order in which they were appended, but what one waits for comes before it,
// also when it wasn't appended. An object whose constructor fails is built by the next one that this gives; the objects that wait
// for it go on when none is left.
//
// In a circle of objects that wait for each other the constructors say what they can do without. Where they don't, the object
// that is met first gets all that it waits for, and nobody in the circle waits for it.
class ZorPlatformAPI ZorAutoBaseObjectBuilder : public ZorOracleObject {
 public:
  // Whether results go into a construction body is the context's matter.
  ZorAutoBaseObjectBuilder(ZorTopOracle* iOracle, ZorAutoBaseConstructionContext* iContext, int = 1);
  ~ZorAutoBaseObjectBuilder() override;
  const char* GetClassNameW() const override;
  void AppendObjects(const ZorListPtrZorAutoBaseBuildableObject& iObjects, const ZorRawCollint& iGroupSizes);
  void SetObjectsForBuildCostComputation(const ZorListPtrZorAutoBaseBuildableObject& iObjects) { _CostObjects = iObjects; }
  void SetPersistentCellsJournal(ZorPersistentCellsJournal* iJournal) { _Journal = iJournal; }
  // Asked before each object of the list: whether it is still worth building. It may be built all the same, for others.
  void SetFilter(const std::function<bool(const ZorAutoBaseBuildableObject*)>& iIsWanted) { _IsWanted = iIsWanted; }
  void KeepConstructionData() { _KeepsData = true; }                                // for another builder that goes on
  void SetProgressBar(ZorQelProgressBar* iBar, int iStep);                          // the run is this step of it
  void Run();                                                                       // errors of constructors pass
  void GetAllCreatedObjects(ZorListPtrZorAutoBaseBuildableObject& oObjects) const;  // by constructors; now the caller's

 private:
  class Progress;
  void Learn(const ZorListPtrZorAutoBaseBuildableObject& iObjects);
  void PrepareConstructors();
  void BuildObject(ZorAutoBaseBuildableObject* ioObject, Progress& ioProgress);
  bool BuildWith(ZorAutoBaseConstructor* ioConstructor, ZorAutoBaseBuildableObject* ioObject);

  ZorAutoBaseConstructionContext* _Context;
  ZorPersistentCellsJournal* _Journal = nullptr;
  std::function<bool(const ZorAutoBaseBuildableObject*)> _IsWanted;
  ZorQelProgressBar* _Bar = nullptr;
  int _Step = 0;
  bool _KeepsData = false;
  ZorListPtrZorAutoBaseBuildableObject _Objects;      // to build
  ZorListPtrZorAutoBaseBuildableObject _CostObjects;  // whose costs make up the progress
  std::vector<ZorAutoBaseBuildableObject*> _Known;    // these and all that they wait for
  ZorCellIndex _KnownIndex;
};
