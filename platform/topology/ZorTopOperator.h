#pragma once

#include "geometry/ZorRemovable.h"
#include "stream/ZorExtQelReplay.h"
#include "stream/ZorQelOutput.h"
#include "stream/ZorQelStream.h"
#include "system/ZorError.h"
#include "system/ZorQelVirtual.h"
#include "topology/ZorDomain.h"
#include "topology/ZorTopData.h"
#ifndef ZorBrindleSources  // programs get bodies with it; our own sources say that they need them
#include "topology/ZorBody.h"
#endif

class ZorExtTopOperator;
class ZorQelProgressBar;
class ZorTopCheckJournal;

// Callers pass plain numbers.
using ZorBodyFreezeMode = int;  // frozen 1, open to edits 0
using ZorSkillValue = int;      // 0 the creation function has run the operator, 1 the caller runs it

// Base of all modeller operators. `Run` records the inputs when recording is on and `IsRecordable` answers, then calls
// `RunOperator` and passes its code and errors on; only the outermost run records. A second run is harmless.
// The virtual operations keep this order.
class ZorPlatformAPI ZorQelOperator : public ZorQelVirtual {
 public:
  ~ZorQelOperator() override;
  virtual int Run();
  virtual const ZorString& GetOperatorId() const;
  virtual int IsTopological() const;
  virtual bool ValidateTopOutput(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport);
  virtual void Dump(ZorQelOutput& ioOutput);
  virtual void WriteInput(ZorQelStream& ioStream);
  virtual void DumpOutput(ZorQelStream& ioStream, ZorQelOutput& ioOutput, int iVersion);
  virtual void DumpOutput(ZorQelOutput& ioOutput);
  virtual int CheckOutput(ZorQelOutput& ioReport);  // 0 good, 2 bad
  virtual void WriteOutput(ZorQelStream& ioStream);
  virtual bool ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int iVersion);
  virtual ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond);  // null = no; the platform releases the answer
  virtual int RunOperator() = 0;

  void SetWarningMode(int iMode) { _WarningMode = iMode; }  // mode 701 keeps warnings
  int GetWarningMode() const { return _WarningMode; }

 private:
  int _WarningMode = 0;
};

// Base of operators that make a body. They hold their inputs by ZorHandle: what is removed before the run is still there for it.
// Distances and deviations measure what is in the model, and refuse a removed body with TopOpInNull.
class ZorPlatformAPI ZorTopOperator : public ZorQelOperator {
 public:
  // The creator's reference to the extension is taken over.
  ZorTopOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData = nullptr, ZorBodyFreezeMode iFreezeMode = 1,
                 ZorExtTopOperator* iExtension = nullptr);
  ZorTopOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal, ZorBodyFreezeMode iFreezeMode = 1,
                 ZorExtTopOperator* iExtension = nullptr);
  ZorTopOperator(const ZorTopOperator&) = delete;
  ZorTopOperator& operator=(const ZorTopOperator&) = delete;
  ~ZorTopOperator() override;

  const ZorString& GetOperatorId() const override;
  int IsTopological() const override { return 1; }
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;  // the base record
  using ZorQelOperator::DumpOutput;
  void DumpOutput(ZorQelOutput& ioOutput) override;  // the figures of the result
  int CheckOutput(ZorQelOutput& ioReport) override;
  // Whether the result has the figures of the recorded one: cells, length, area, volume and box.
  bool ValidateTopOutput(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) override;
  int RunOperator() override;  // the extension's, when there is one

  virtual ZorBody* GetResult(ZorQelJournalList* iJournal);
  virtual ZorBody* GetResult();                             // calls the first with null
  virtual void RequireDefinitionOfInputAndOutputObjects();  // subclasses declare their inputs, then call this one
  virtual int GivesBodyAsResult();
  virtual bool HasConsistentResult(int& oCount, ZorError**& oErrors);

  void SetResult(ZorBody* iResult);  // frozen when the freeze mode says so
  void SetFreezeMode(ZorBodyFreezeMode iMode) { _FreezeMode = iMode; }
  ZorBodyFreezeMode GetFreezeMode() const { return _FreezeMode; }
  void SetJournal(ZorQelJournalList* iJournal) { _TopData.SetJournal(iJournal); }
  ZorGeoFactory* GetFactory() const { return _Factory; }
  ZorTopData* GetTopData() { return &_TopData; }  // a copy made at construction, never null
  ZorQelJournalList* GetJournal() const { return _TopData.GetJournal(); }
  // The extension. Request 1 makes a plain one when there is none, 0 then answers null.
  ZorExtTopOperator* GetTopExtensible(int iRequest = 1);
  ZorExtTopOperator* RequireExtensible() { return GetTopExtensible(1); }

  // Inputs declared with type 33 come back in the first list of a record, those with 32 in the second. Null is passed over.
  void AddInputBody(ZorBody* iBody, int iType);
  void AddInputObject(ZorIQelObject* iObject, int iType);
  void DefineInputAndOutputObjects(const ZorListPtr<ZorIQelObject>& iFirst, const ZorListPtr<ZorIQelObject>& iSecond,
                                   ZorBody* iResult, void* = nullptr);
  // Reads the base record. The factory comes back null when the record can't be read or its objects can't be found or made.
  static void LoadInOutput(ZorQelStream& ioStream, ZorGeoFactory*& oFactory, ZorTopData& oTopData, ZorBodyFreezeMode& oFreezeMode,
                           ZorListPtr<ZorIQelObject>& oFirst, ZorListPtr<ZorIQelObject>& oSecond, ZorBody*& oResult,
                           void* iScaleManager = nullptr);

  // Kept in warning mode 701 alone, until the next run. Takes its own reference.
  void AppendWarning(ZorQelDiagnosis* iDiagnosis);
  ZorTopOpInError* GetWarning() const;  // null when none; the caller flushes it

 protected:
  void DumpWarnings(ZorQelOutput& ioOutput, bool iAreKeys) const;  // a line each: its key, or what it says
  // Cells that a caller chooses may be those of another body, which he removes before the run.
  template <class Cell>
  Cell* KeepAlive(Cell* iCell) {
    if (iCell) _KeptAlive.emplace_back(iCell);
    return iCell;
  }
  template <class Cell>
  const ZorListPtr<Cell>& KeepAlive(const ZorListPtr<Cell>& iCells) {
    for (Cell* const cell : iCells) KeepAlive(cell);
    return iCells;
  }

  ZorRemovable<ZorBody> _Result;  // the caller's, once he has it

 private:
  friend class ZorQelOperator;
  friend class ZorExtTopOperator;
  friend class ZorReplayRecorder;
  struct Inputs {
    std::vector<ZorHandle<ZorIQelObject>> First, Second;
  };
  Inputs CollectInputs();
  void WriteBaseRecord(ZorQelStream& ioStream);
  void DumpBase(ZorQelOutput& ioOutput);
  int CheckResult(ZorQelOutput& ioReport) const;

  ZorHandle<ZorGeoFactory> _Factory;
  ZorTopData _TopData;
  ZorBodyFreezeMode _FreezeMode;
  ZorHandle<ZorExtTopOperator> _Extension;
  Inputs _Inputs;
  std::vector<ZorHandle<ZorIQelObject>> _KeptAlive;
  std::vector<ZorHandle<ZorQelDiagnosis>> _Warnings;
  bool _HasRun = false;
  int _Code = 0;  // of the last run through an extension
};

// The implementation side of an operator made of an interface and a counted engine. It outlives its operator when somebody else
// holds it, and may then serve another one; without operator its queries answer null and its results go nowhere.
class ZorPlatformAPI ZorExtTopOperator : public ZorBaseUnknown {
  ZorDeclareClass;
  ZorExtTopOperator() = default;
  virtual const ZorString& GetOperatorId() const;
  virtual void Dump(ZorQelOutput& ioOutput);
  virtual void WriteInput(ZorQelStream& ioStream);
  virtual int CheckOutput(ZorQelOutput& ioReport);
  virtual void RequireDefinitionOfInputAndOutputObjects();
  virtual int AllowMultiRun();  // 0: a second run answers like the first and computes nothing
  virtual int RunOperator();
  ZorGeoFactory* GetFactory() const;
  ZorTopData* GetTopData() const;
  void SetResult(ZorBody* iResult);
  void AddInputBody(ZorBody* iBody, int iType);
  void AddInputObject(ZorIQelObject* iObject, int iType);
  void SetNoInputObjects() { _HasNoInputs = true; }  // records then list none
  int HasNoInputObjects() const { return _HasNoInputs; }
  // Stored for operators that look at them.
  void SetBehaviour(int iBehaviour) { _Behaviour = iBehaviour; }
  int GetBehaviour() const { return _Behaviour; }
  // This is how an operator gets a bar: `made->GetTopExtensible()->SetParentProgressBar(bar, 0, 100)`. The run moves it between
  // the two. Once the bar says so, the run ends within about a second: it raises "TopOpInterrupted", has no result and leaves
  // nothing in the factory. The bar stays the caller's, and outlives the run.
  void SetParentProgressBar(ZorQelProgressBar* iBar, double iFrom, double iTo) {
    _ParentBar = iBar;
    _ParentFrom = iFrom;
    _ParentTo = iTo;
  }
  ZorQelProgressBar* GetParentProgressBar(double& oFrom, double& oTo) const {
    oFrom = _ParentFrom;
    oTo = _ParentTo;
    return _ParentBar;
  }

 protected:
  friend class ZorTopOperator;
  ZorTopOperator* _Operator = nullptr;  // that owns it

 private:
  bool _HasNoInputs = false;
  int _Behaviour = 0;
  ZorQelProgressBar* _ParentBar = nullptr;
  double _ParentFrom = 0, _ParentTo = 0;
};

// A recorded result, to compare a replay with.
class ZorPlatformAPI ZorTopCheckJournal {
 public:
  explicit ZorTopCheckJournal(ZorBody* iRecorded) : _Recorded(iRecorded) {}
  ZorBody* GetOutputBody() const { return _Recorded; }

 private:
  ZorBody* _Recorded;
};
class ZorPlatformAPI ZorTopCheckType {
 public:
  // Raises "TopOpInNull" or "TopOpInInvalidDimension" unless the body's first domain has a dimension from low to high.
  static int IsBodyOneDimensionValid(ZorBody* iBody, int iLow, int iHigh, int);
};

// An operator with several solutions, each with its journal. A walk over them: `BeginningResult(); while (NextResult()) ...`.
// GetResult answers the current one, the first before any walk, and copies its journal into the one given.
class ZorPlatformAPI ZorTopMultiResult : public ZorTopOperator {
 public:
  using ZorTopOperator::ZorTopOperator;
  ~ZorTopMultiResult() override;  // the bodies stay
  using ZorTopOperator::GetResult;
  ZorBody* GetResult(ZorQelJournalList* iJournal) override;
  void AddResults(ZorBody** iBodies, ZorQelJournalList** iJournals, int iCount);  // takes bodies and journals over
  void ReleaseResults();  // and removes the bodies that nobody has asked for
  virtual int GetNumberOfResults();
  virtual int GetNumCur();   // the position of the current one, from 1; 0 when there is none
  virtual int NextResult();  // 0 at the end
  virtual void BeginningResult();

 private:
  struct Solution {
    ZorRemovable<ZorBody> Body;
    ZorHandle<ZorQelJournalList> Journal;
    bool IsTaken;
  };
  std::vector<Solution> _Solutions;
  std::size_t _Walked = 0;  // solutions up to and with the current one
};
