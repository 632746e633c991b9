#pragma once

#include "persistent/ZorTopOracle.h"

class ZorAutoBaseBuildableObject;
class ZorAutoBaseConstructor;
class ZorAutoOpConstructionContext;
class ZorPersistentBody;
class ZorPersistentCellsJournal;

enum ZorAutoFilletBuildStatus { ZorAutoFilletBuilt = 0, ZorAutoFilletFailed = 1, ZorAutoFilletNotBuilt = 2 };

using ZorListPtrZorAutoBaseBuildableObject = ZorListPtr<ZorAutoBaseBuildableObject>;
using ZorListPtrZorAutoBaseConstructor = ZorListPtr<ZorAutoBaseConstructor>;

// What constructors get to know of the run that they build in. The virtual operations keep this order.
class ZorPlatformAPI ZorAutoBaseConstructionContext : public ZorOracleObject {
 public:
  ZorAutoBaseConstructionContext(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext)
      : ZorOracleObject(iOracle), _Context(iContext) {}
  const char* GetClassNameW() const override;
  virtual ZorAutoOpConstructionContext* AsAutoOpConstructionContext();  // null by default
  virtual ZorPersistentBody* ReadConstructionBody();                    // where results are merged into; null: nowhere

  ZorAutoBaseThreadContext* GetThreadContext() const { return _Context; }
  // An object that a constructor has made on its way. It is built in the same run; the builder's caller takes it over.
  void AddCreatedObject(ZorAutoBaseBuildableObject* iObject) { _Created.Append(iObject); }
  const ZorListPtrZorAutoBaseBuildableObject& GetCreatedObjects() const { return _Created; }

 private:
  ZorAutoBaseThreadContext* _Context;
  ZorListPtrZorAutoBaseBuildableObject _Created;
};

// A way to build one object. It says what it waits for, and ends its work with `SetBuilt` or `SetFailure`; without either it has
// failed. The virtual operations keep this order.
class ZorPlatformAPI ZorAutoBaseConstructor : public ZorOracleObject {
 public:
  explicit ZorAutoBaseConstructor(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
  const char* GetClassNameW() const override;
  virtual void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioJournal) = 0;  // journal or null
  virtual void SetExpectations() = 0;  // by `SetExpecting`; may give constructors to other objects
  // After a failure: the one to try next, bound to the same object, or null. Others in the list take the place of those that
  // their objects have.
  virtual ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers);
  // Whether it waits for objects that wait for its own one, and which of them it can do without. By default it doesn't say, and
  // the builder decides.
  virtual bool IsGeneratingAnExpectingCycle(const ZorListPtrZorAutoBaseBuildableObject& iExpected,
                                            ZorListPtrZorAutoBaseBuildableObject& oToDrop);
  virtual const char* GetClassDesc();  // the class name by default

  void SetBuildableObject(ZorAutoBaseBuildableObject* iObject) { _Object = iObject; }
  ZorAutoBaseBuildableObject* GetBuildableObject() const { return _Object; }
  void SetExpecting(ZorAutoBaseBuildableObject* iObject);  // one more
  void SetExpecting(const ZorListPtrZorAutoBaseBuildableObject& iObjects);
  const ZorListPtrZorAutoBaseBuildableObject& GetExpected() const { return _Expected; }
  // Whether the object, or one that it waits for within that many steps, waits for the object of this constructor.
  bool WouldExpectingLinkCreationCreateACycle(const ZorAutoBaseBuildableObject* iObject, int iSteps) const;
  void SetBuilt() { _Status = ZorAutoFilletBuilt; }
  void SetFailure() { _Status = ZorAutoFilletFailed; }
  ZorAutoFilletBuildStatus GetStatus() const { return _Status; }

 private:
  friend class ZorAutoBaseObjectBuilder;
  enum class Phase { New, Waiting, Visited, Done };
  ZorAutoBaseBuildableObject* _Object = nullptr;
  ZorListPtrZorAutoBaseBuildableObject _Expected;
  ZorAutoFilletBuildStatus _Status = ZorAutoFilletNotBuilt;
  Phase _Phase = Phase::New;  // of the builder's work
};

// Something that a constructor builds once all that it waits for is done. The virtual operations keep this order; derived
// classes add theirs after them.
class ZorPlatformAPI ZorAutoBaseBuildableObject : public ZorOracleObject {
 public:
  explicit ZorAutoBaseBuildableObject(ZorTopOracle* iOracle);
  ZorAutoBaseBuildableObject(const ZorAutoBaseBuildableObject&) = delete;
  ZorAutoBaseBuildableObject& operator=(const ZorAutoBaseBuildableObject&) = delete;
  ~ZorAutoBaseBuildableObject() override;
  const char* GetClassNameW() const override;
  virtual void FreeUselessDataAfterConstruction();    // when the whole run is over
  virtual double GetBuildCostEstimation();            // for the progress, in any unit; 1 by default
  virtual void OnFailure();                           // the last constructor has failed
  virtual bool IsNeededForSewing();                   // true by default
  virtual void ROdeShow();                            // for debugging; nothing by default
  virtual bool EstimateMiddle(ZorMathPoint& oPoint);  // whether it gives one

  // Takes the constructor over, in the place of the one before. The object waits to be built again.
  void SetConstructor(ZorAutoBaseConstructor* iConstructor);
  // Built as soon as these are, without work of its own; failed when one of them has.
  void UseWaitConstructor(const ZorListPtrZorAutoBaseBuildableObject& iObjects);
  void UseFailureConstructor();  // never built
  ZorAutoBaseConstructor* GetConstructor() const { return _Constructors.empty() ? nullptr : _Constructors.back().get(); }
  ZorAutoFilletBuildStatus GetStatus() const;
  void DumpConstructor(ZorQelOutput& ioOutput) const;

 private:
  std::vector<std::unique_ptr<ZorAutoBaseConstructor>> _Constructors;  // one may be at work while the next one comes
};
