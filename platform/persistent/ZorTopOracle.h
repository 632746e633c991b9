#pragma once

#include "persistent/ZorAutoBaseThreadContext.h"
#include "persistent/ZorPersistentCellFactory.h"
#include "stream/ZorQelProgressBar.h"
#include "topology/ZorTopOperator.h"

class ZorTopOracle;
class ZorVLXAutoBaseCheckData;

// Root of the objects of a long run. The virtual operations keep this order.
class ZorPlatformAPI ZorTopRibObject : public ZorQelVirtual {
 public:
  ZorTopRibObject();
  virtual void Dump(ZorQelOutput& ioOutput);
  virtual void Display();  // for debugging; nothing by default
  virtual int Check();     // 0 good
  virtual const char* GetClassNameW() const;

  // The operator that the run works for; it receives the warnings.
  void SetMasterOperator(ZorTopOperator* iOperator) { _MasterOperator = iOperator; }
  ZorTopOperator* GetMasterOperator() const { return _MasterOperator; }

  // Tells the objects of a run apart in what it writes: they are numbered as they are made. Each thread counts for itself.
  int GetTag() const { return _Tag; }
  static void ResetMaxTag(int iTag);                    // the next object gets the tag after it
  static ZorShell* ConvertToShell(ZorDomain* iDomain);  // null when it is something else

 private:
  ZorTopOperator* _MasterOperator = nullptr;
  int _Tag;
};

// An object that tells what it does, in debug mode alone.
class ZorPlatformAPI ZorTopRibTraceObject : public ZorTopRibObject {
 public:
  // One line. "#t" in the text stands for this object, "#o" for the listed ones.
  void Trace(const char* iText, const ZorListPtr<ZorTopRibObject>& iObjects = {}, int = 0) const;
};

// The progress of a run or of one of its parts. The bar that the oracle itself answers tells it each new whole percent.
class ZorPlatformAPI ZorAutoBaseProgressBar : public ZorQelProgressBar {
 public:
  ZorAutoBaseProgressBar(ZorTopOracle* iOracle, int, ZorQelProgressBar* iParent);

 protected:
  bool OnProgress(double iProgress) override;

 private:
  ZorTopOracle* _Oracle;
  int _Percent = 0;
};

// What all objects of one run share: configuration, tolerance, factories, progress, warnings and the error to raise at its end.
// Context and cell factory belong to who made them and must outlive it. Several threads may use it.
class ZorPlatformAPI ZorTopOracle : public ZorTopRibObject {
 public:
  ZorTopOracle(ZorSoftwareConfiguration* iConfiguration, const ZorTolerance& iTolerance, ZorAutoBaseThreadContext* iContext,
               ZorPersistentCellFactory* iCellFactory);
  // The copy begins without errors and warnings. The bar of the first one's caller can stop it, and it doesn't move that.
  ZorTopOracle(const ZorTopOracle& iOther);
  ZorTopOracle& operator=(const ZorTopOracle&) = delete;
  ~ZorTopOracle() override;  // flushes an attached error that nobody has taken, drops warnings that were not sent
  const char* GetClassNameW() const override;
  virtual void OnProgress(int iPercent);             // of the whole run; nothing by default
  virtual ZorVLXAutoBaseCheckData* ReadCheckData();  // what the run counts for its replay; null by default

  ZorSoftwareConfiguration* GetSoftwareConfiguration() const { return _Configuration; }
  ZorSoftwareConfiguration* SoftwareConfiguration() const { return _Configuration; }
  const ZorTolerance& Tolerance() const { return _Tolerance; }
  ZorAutoBaseThreadContext* RetrieveThreadContext() const { return _Context; }
  ZorPersistentCellFactory* GetPersistentCellFactory() const { return _CellFactory; }
  ZorPersistentCellFactory* PersistentCellFactory() const { return _CellFactory; }
  bool IsSwitchActive(int iLevel) const;  // the configuration has reached this version level
  // Switches of this run alone, off at first.
  void ActivateOracleSwitch(int iSwitch) { _Switches.push_back(iSwitch); }
  bool IsOracleSwitchActive(int iSwitch) const;
  void ForceParanoidMode() { _IsParanoid = true; }  // for those that check more when they are asked to
  bool IsParanoidModeForced() const { return _IsParanoid; }

  // The run's own bar, always there. Each run begins by giving it the caller's bar, which it moves between the two; null will do.
  ZorAutoBaseProgressBar* ReadProgressBar() { return &_ProgressBar; }
  void SetQelProgressBar(ZorQelProgressBar* iBar, double iFrom = 0, double iTo = 100);
  ZorQelProgressBar* GetQelProgressBar() const { return _CallerBar; }  // never null
  void CheckForInterruption();  // raises ZorQelInterruptionError when the user stops the run

  // Keeps the first error for the end of the run and flushes later ones. Takes the reference over.
  void AttachError(ZorError* iError, int = 0);
  bool NoErrorAttached() const;
  ZorError* GetAttachedError() const;  // stays the oracle's
  ZorError* TakeAttachedError();       // now the caller's; null when none

  // Keeps a warning for the end of the run, when warnings are on, as they are at first. Takes its own reference.
  void SendWarning(ZorQelDiagnosis* iDiagnosis, int = 1);
  void RemoveWarning(int iNumber);  // all with the number that ends their key
  void ActivateWarnings(bool iOn) { _HasWarnings = iOn; }
  bool AreWarningsActive() const { return _HasWarnings; }
  void ReallySendWarnings();  // hands them to the master operator

 private:
  ZorHandle<ZorSoftwareConfiguration> _Configuration;
  ZorTolerance _Tolerance;
  ZorAutoBaseThreadContext* _Context;
  ZorPersistentCellFactory* _CellFactory;
  std::vector<int> _Switches;
  bool _IsParanoid = false;
  bool _HasWarnings = true;
  ZorHandle<ZorQelProgressBar> _CallerBar;
  ZorAutoBaseProgressBar _ProgressBar;
  mutable std::mutex _Lock;
  ZorHandle<ZorError> _Error;
  std::vector<ZorHandle<ZorQelDiagnosis>> _Warnings;
};

// Base of nearly all objects of a run.
class ZorPlatformAPI ZorOracleObject : public ZorTopRibTraceObject {
 public:
  explicit ZorOracleObject(ZorTopOracle* iOracle) : _Oracle(iOracle) {}
  ZorTopOracle* Oracle() const { return _Oracle; }
  [[noreturn]] void AutoFilletInternalError() const;       // a broken invariant
  void AutoFilletTrace(const char* iText, int = 0) const;  // the line as it is, in debug mode alone

 private:
  ZorTopOracle* _Oracle;
};
