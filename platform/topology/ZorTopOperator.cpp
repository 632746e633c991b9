/*
 * Carries a modeller operator through a run and keeps what belongs to it: factory, inputs, result,
 * warnings and an optional extension that does the work. Run drives the virtual RunOperator
 * between the start and the end of a recording; with an extension, that call goes on to the
 * extension, which hands its body back through SetResult. Operator and extension point at each
 * other, the operator through a counted handle and the extension through a plain pointer, so the
 * operator must clear that pointer when it goes. Extension methods that nobody overrides lead back
 * to the operator's own base parts.
 */
#include "topology/ZorTopOperator.h"

#include "engine/ZorEngineAccess.h"
#include "system/ZorMetaClass.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorInputType.h"
#include "topology/ZorReplayRecorder.h"
#include "topology/ZorStoppableRun.h"

// The ids are returned by reference, so the empty one has to outlive the call; a local static
// does, and is made on first use.
static const ZorString& GetEmptyText() {
  static const ZorString text;
  return text;
}

ZorQelOperator::~ZorQelOperator() = default;

// The order matters: the factory is checked first, so a refused run neither clears the old
// warnings nor starts a recording. Operators that are no ZorTopOperator skip these steps and run
// without bar or factory.
int ZorQelOperator::Run() {
  auto* const top = dynamic_cast<ZorTopOperator*>(this);
  if (top) {
    if (!top->GetFactory()) ZorRaise(ZorErrors::TopOpInNull);
    top->_Warnings.clear();
  }
  double from = 0, to = 100;
  // Only an extension carries a bar. Without one the bar is null and the range stays 0 to 100;
  // with one, GetParentProgressBar overwrites both limits, even when its bar is null.
  ZorQelProgressBar* const bar = top && top->_Extension ? top->_Extension->GetParentProgressBar(from, to) : nullptr;
  // Starts before the operator works and is completed by WriteOutput after it. An error or a stop
  // leaves this method early, so WriteOutput is not reached then.
  ZorReplayRecorder::Recording recording(*this);
  // The lambdas return nothing, so the operator's code comes out through this captured variable.
  int code = 0;
  const auto run = [&] { CallEngine("operator", [&] { code = RunOperator(); }); };  // callers know no other errors than ours
  if (!ZorRunUntilStopped(top ? top->GetFactory() : nullptr, bar, from, to, run)) {
    // Whoever catches the interruption must not find a body or warnings from a half-done run, so
    // both go before the error is raised.
    top->SetResult(nullptr);
    top->_Warnings.clear();
    ZorRaise<ZorQelInterruptionError>(ZorErrors::TopOpInterrupted);
  }
  recording.WriteOutput();
  return code;
}

const ZorString& ZorQelOperator::GetOperatorId() const { return GetEmptyText(); }
int ZorQelOperator::IsTopological() const { return 0; }
// An operator that overrides none of the checks passes them all: true here and in ValidateOutput,
// 0 in CheckOutput.
bool ZorQelOperator::ValidateTopOutput(ZorTopCheckJournal*, ZorQelOutput&) { return true; }
void ZorQelOperator::Dump(ZorQelOutput& ioOutput) { ioOutput << "Operator : " << GetOperatorId() << "\n"; }
void ZorQelOperator::WriteInput(ZorQelStream&) {}
void ZorQelOperator::DumpOutput(ZorQelStream&, ZorQelOutput&, int) {}
void ZorQelOperator::DumpOutput(ZorQelOutput&) {}
int ZorQelOperator::CheckOutput(ZorQelOutput&) { return 0; }
void ZorQelOperator::WriteOutput(ZorQelStream&) {}
bool ZorQelOperator::ValidateOutput(ZorQelStream&, ZorQelOutput&, int) { return true; }
ZorExtQelReplay* ZorQelOperator::IsRecordable(short&, short&) { return nullptr; }

ZorTopOperator::ZorTopOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBodyFreezeMode iFreezeMode,
                               ZorExtTopOperator* iExtension)
    : _Factory(iFactory),
      _TopData(iTopData ? *iTopData : ZorTopData()),
      _FreezeMode(iFreezeMode),
      _Extension(ZorHandle<ZorExtTopOperator>::Adopt(iExtension)) {
  // An extension that served another operator is turned to this one here. The older operator may
  // still hold it, which is why the destructor compares before it clears.
  if (_Extension) _Extension->_Operator = this;
}

// The cast picks the constructor that takes ZorTopData; a bare nullptr would fit both overloads.
// The journal then goes into the operator's own default ZorTopData.
ZorTopOperator::ZorTopOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal, ZorBodyFreezeMode iFreezeMode,
                               ZorExtTopOperator* iExtension)
    : ZorTopOperator(iFactory, static_cast<ZorTopData*>(nullptr), iFreezeMode, iExtension) {
  SetJournal(iJournal);
}

ZorTopOperator::~ZorTopOperator() {
  // Clears the pointer only while it still leads here. An extension that has moved on to another
  // operator keeps its new one.
  if (_Extension && _Extension->_Operator == this) _Extension->_Operator = nullptr;
}

const ZorString& ZorTopOperator::GetOperatorId() const { return _Extension ? _Extension->GetOperatorId() : GetEmptyText(); }

// With an extension the work is the extension's. Its own base versions lead back to the parts below that do it for both.
void ZorTopOperator::Dump(ZorQelOutput& ioOutput) { _Extension ? _Extension->Dump(ioOutput) : DumpBase(ioOutput); }
void ZorTopOperator::WriteInput(ZorQelStream& ioStream) {
  _Extension ? _Extension->WriteInput(ioStream) : WriteBaseRecord(ioStream);
}
int ZorTopOperator::CheckOutput(ZorQelOutput& ioReport) {
  return _Extension ? _Extension->CheckOutput(ioReport) : CheckResult(ioReport);
}
void ZorTopOperator::RequireDefinitionOfInputAndOutputObjects() {
  if (_Extension) _Extension->RequireDefinitionOfInputAndOutputObjects();
}

// When AllowMultiRun answers 0, a first run that returned 3 makes a second one return 3 without
// calling the extension. _HasRun is set after the call, so a run that ended in an error does not
// count and the next one computes again.
int ZorTopOperator::RunOperator() {
  if (!_Extension) ZorRaiseNotImplemented("run of a plain operator");
  if (!_HasRun || _Extension->AllowMultiRun()) {
    _Code = _Extension->RunOperator();
    _HasRun = true;
  }
  return _Code;
}

void ZorTopOperator::DumpOutput(ZorQelOutput& ioOutput) {
  const ZorBody* const result = _Result;
  ioOutput << "Result : ";
  if (!result) {
    ioOutput << "none\n";
    return;
  }
  ioOutput << result->GetPersistentTag() << "\n";
  ZorBodyFigures(*result).Dump(ioOutput);
}

bool ZorTopOperator::ValidateTopOutput(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) {
  if (!iRecorded) {
    ZorQelnull();
    return false;
  }
  const ZorBody *const recorded = iRecorded->GetOutputBody(), *const result = _Result;
  if (!result || !recorded) {
    // Two missing results agree, so a replay that makes nothing matches a recorded run that made
    // nothing. With just one missing, the report says which.
    const bool isSame = !result && !recorded;
    if (!isSame) ioReport << (recorded ? "Result is missing\n" : "Recorded run had no result\n");
    return isSame;
  }
  const ZorBodyFigures expected(*recorded), figures(*result);
  // The tolerance comes from the factory of the recorded body, not from that of the result.
  if (figures.IsAlike(expected, recorded->GetFactory()->GetResolution())) return true;
  ioReport << "Recorded result :\n";
  expected.Dump(ioReport);
  ioReport << "Result :\n";
  figures.Dump(ioReport);
  return false;
}

// No result counts as good here and answers 0; a missing one is noticed only by ValidateTopOutput,
// by comparison.
int ZorTopOperator::CheckResult(ZorQelOutput& ioReport) const {
  const ZorBody* const result = _Result;
  if (!result || ZorIsSoundBody(*result)) return 0;
  ioReport << "Result " << result->GetPersistentTag() << " is not a sound body\n";
  return 2;
}

void ZorTopOperator::DumpBase(ZorQelOutput& ioOutput) {
  const Inputs inputs = CollectInputs();
  ioOutput << "Operator : " << GetOperatorId() << "\nFreeze mode : " << _FreezeMode << "\nInputs :";
  for (const auto& list : {inputs.First, inputs.Second})
    for (const ZorIQelObject* input : list) ioOutput << " " << input->GetPersistentTag();
  ioOutput << "\n";
}

ZorBody* ZorTopOperator::GetResult(ZorQelJournalList*) { return _Result; }
// Goes through the virtual overload, so a subclass that overrides only the one with a journal
// changes both.
ZorBody* ZorTopOperator::GetResult() { return GetResult(nullptr); }
int ZorTopOperator::GivesBodyAsResult() { return 1; }
bool ZorTopOperator::HasConsistentResult(int& oCount, ZorError**& oErrors) {
  oCount = 0;
  oErrors = nullptr;
  return true;
}

// Freezes in mode 1 alone, and at once, so all edits to the body must come before this call. Null
// just drops the result.
void ZorTopOperator::SetResult(ZorBody* iResult) {
  _Result = iResult;
  if (iResult && _FreezeMode == 1) iResult->Freeze();
}

// Once made, an extension also takes over Dump, WriteInput, CheckOutput and the base RunOperator.
// The plain one sends the first three straight back here but raises on RunOperator, so it suits
// subclasses that override that method themselves.
ZorExtTopOperator* ZorTopOperator::GetTopExtensible(int iRequest) {
  if (!_Extension && iRequest == 1) {
    _Extension = ZorHandle<ZorExtTopOperator>::Adopt(new ZorExtTopOperator);
    _Extension->_Operator = this;
  }
  return _Extension;
}

void ZorTopOperator::AddInputBody(ZorBody* iBody, int iType) { AddInputObject(iBody, iType); }

// ZorModifiedInput selects the first list and every other type the second; an unknown type raises
// no error.
void ZorTopOperator::AddInputObject(ZorIQelObject* iObject, int iType) {
  if (iObject) (iType == ZorModifiedInput ? _Inputs.First : _Inputs.Second).emplace_back(iObject);
}

// Replaces both lists, where AddInputObject adds to them. The result is stored directly and not
// through SetResult, so the freeze mode has no effect on it.
void ZorTopOperator::DefineInputAndOutputObjects(const ZorListPtr<ZorIQelObject>& iFirst,
                                                 const ZorListPtr<ZorIQelObject>& iSecond, ZorBody* iResult, void*) {
  _Inputs = {{iFirst.begin(), iFirst.end()}, {iSecond.begin(), iSecond.end()}};
  _Result = iResult;
}

// In any other mode the diagnosis is dropped, so the mode has to be set before the run that may
// warn.
void ZorTopOperator::AppendWarning(ZorQelDiagnosis* iDiagnosis) {
  static constexpr int keepsWarnings = 701;
  if (iDiagnosis && GetWarningMode() == keepsWarnings) _Warnings.emplace_back(iDiagnosis);
}

void ZorTopOperator::DumpWarnings(ZorQelOutput& ioOutput, bool iAreKeys) const {
  for (const ZorHandle<ZorQelDiagnosis>& warning : _Warnings)
    ioOutput << " Warning :" << (iAreKeys ? ZorString(warning->GetMsgId()) : warning->GetMessage()) << "\n";
}

ZorTopOpInError* ZorTopOperator::GetWarning() const {
  if (_Warnings.empty()) return nullptr;
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  for (const ZorHandle<ZorQelDiagnosis>& warning : _Warnings) {
    // The handles in _Warnings keep their own references; this adds one for the entry in the
    // error's list.
    warning->AddRef();
    diagnoses.Append(warning);
  }
  // The error bears the message id of the first warning; the others appear only in its list.
  auto* const warnings = new ZorTopOpInError(0, _Warnings.front()->GetMsgId(), "ZorTopologicalOperators");
  warnings->SetDiagnosisList(diagnoses, 0);
  return warnings;
}

ZorImplementClass(ZorExtTopOperator, 1, ZorBaseUnknown, "ZorNull")

    const ZorString& ZorExtTopOperator::GetOperatorId() const {
  return GetEmptyText();
}
void ZorExtTopOperator::Dump(ZorQelOutput& ioOutput) {
  if (_Operator) _Operator->DumpBase(ioOutput);
}
void ZorExtTopOperator::WriteInput(ZorQelStream& ioStream) {
  if (_Operator) _Operator->WriteBaseRecord(ioStream);
}
int ZorExtTopOperator::CheckOutput(ZorQelOutput& ioReport) { return _Operator ? _Operator->CheckResult(ioReport) : 0; }
void ZorExtTopOperator::RequireDefinitionOfInputAndOutputObjects() {}
int ZorExtTopOperator::AllowMultiRun() { return 1; }
int ZorExtTopOperator::RunOperator() { ZorRaiseNotImplemented("run of a plain extension"); }
ZorGeoFactory* ZorExtTopOperator::GetFactory() const { return _Operator ? _Operator->GetFactory() : nullptr; }
ZorTopData* ZorExtTopOperator::GetTopData() const { return _Operator ? _Operator->GetTopData() : nullptr; }
void ZorExtTopOperator::SetResult(ZorBody* iResult) {
  if (_Operator) _Operator->SetResult(iResult);
}
void ZorExtTopOperator::AddInputBody(ZorBody* iBody, int iType) { AddInputObject(iBody, iType); }
void ZorExtTopOperator::AddInputObject(ZorIQelObject* iObject, int iType) {
  if (_Operator) _Operator->AddInputObject(iObject, iType);
}

// Both limits are included: with 1 and 2 a body of dimension 3 raises, and the message carries the
// lower limit, "1". A failure always leaves by an error, so the return value is 1 whenever there
// is one.
int ZorTopCheckType::IsBodyOneDimensionValid(ZorBody* iBody, int iLow, int iHigh, int) {
  if (!iBody) ZorRaise(ZorErrors::TopOpInNull);
  const int dimension = iBody->GetDimension();
  if (dimension < iLow || dimension > iHigh) ZorRaise(ZorErrors::TopOpInInvalidDimension, std::to_string(iLow).c_str());
  return 1;
}
