/*
 * Holds what the objects of one run share and what they have to tell: traces, progress,
 * interruption, warnings and an error. Errors and warnings are gathered under one lock while the
 * run goes on, and are taken or handed on at its end. Progress goes from the oracle's own bar to
 * that of the caller, which in turn brings a request to stop.
 */
#include "persistent/ZorTopOracle.h"

#include <algorithm>

#include "stream/ZorWatchedRun.h"
#include "system/ZorEnvironment.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"

// The first object of a thread gets 1. Tags are unique within a thread and between two resets, not
// across threads.
static thread_local int lastTag = 0;

ZorTopRibObject::ZorTopRibObject() : _Tag(++lastTag) {}
void ZorTopRibObject::ResetMaxTag(int iTag) { lastTag = iTag; }
ZorShell* ZorTopRibObject::ConvertToShell(ZorDomain* iDomain) {
  return iDomain && iDomain->IsATypeOf(ZorType::Shell) ? static_cast<ZorShell*>(iDomain) : nullptr;
}

void ZorTopRibObject::Dump(ZorQelOutput& ioOutput) { ioOutput << GetClassNameW() << "\n"; }
void ZorTopRibObject::Display() {}
int ZorTopRibObject::Check() { return 0; }
const char* ZorTopRibObject::GetClassNameW() const { return "ZorTopRibObject"; }

static void WriteTrace(const std::string& iText) {
  if (ZorQelDebugAvailable()) ZorQelOutput::GetOut() << iText << "\n";
}
static std::string NameOf(const ZorTopRibObject* iObject) {
  return iObject ? std::string(iObject->GetClassNameW()).append("_").append(std::to_string(iObject->GetTag())) : "null";
}
void ZorTopRibTraceObject::Trace(const char* iText, const ZorListPtr<ZorTopRibObject>& iObjects, int) const {
  std::string others;
  for (const ZorTopRibObject* object : iObjects) others += (others.empty() ? "" : ", ") + NameOf(object);
  std::string text = iText ? iText : "";
  const auto replace = [&](const char* mark, const std::string& name) {
    // Goes on behind the inserted name, so that a name is never searched for the mark it replaces.
    // Both marks are two characters long, which is the 2 below.
    for (std::size_t place = 0; (place = text.find(mark, place)) != std::string::npos; place += name.size())
      text.replace(place, 2, name);
  };
  replace("#t", NameOf(this));
  replace("#o", others);
  WriteTrace(text);
}
void ZorOracleObject::AutoFilletTrace(const char* iText, int) const { WriteTrace(iText ? iText : ""); }

void ZorOracleObject::AutoFilletInternalError() const { ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntRibbonInternalError); }

ZorAutoBaseProgressBar::ZorAutoBaseProgressBar(ZorTopOracle* iOracle, int, ZorQelProgressBar* iParent)
    : ZorQelProgressBar(iParent), _Oracle(iOracle) {}

bool ZorAutoBaseProgressBar::OnProgress(double iProgress) {
  const int percent = static_cast<int>(iProgress);
  // Fractions are cut off, so 41.2 and 41.9 are told once, as 41. As the count begins at 0, a
  // first report below 1 isn't told. Bars for parts of the run fail the last test and stay silent.
  if (percent != _Percent && _Oracle && _Oracle->ReadProgressBar() == this) _Oracle->OnProgress(percent);
  _Percent = percent;
  return true;
}

ZorTopOracle::ZorTopOracle(ZorSoftwareConfiguration* iConfiguration, const ZorTolerance& iTolerance,
                           ZorAutoBaseThreadContext* iContext, ZorPersistentCellFactory* iCellFactory)
    : _Configuration(iConfiguration),
      _Tolerance(iTolerance),
      _Context(iContext),
      _CellFactory(iCellFactory),
      _ProgressBar(this, 100, nullptr) {
  // Gives the bar a parent from the start, so that GetQelProgressBar has an answer before any
  // caller sets one.
  SetQelProgressBar(nullptr);
}

ZorTopOracle::ZorTopOracle(const ZorTopOracle& iOther)
    : ZorTopRibObject(iOther),
      _Configuration(iOther._Configuration),
      _Tolerance(iOther._Tolerance),
      _Context(iOther._Context),
      _CellFactory(iOther._CellFactory),
      _Switches(iOther._Switches),
      _IsParanoid(iOther._IsParanoid),
      _HasWarnings(iOther._HasWarnings),
      _ProgressBar(this, 100, nullptr) {
  // A range without width: when the caller's bar stands at 40, the copy moves it from 40 to 40.
  const double reached = iOther._CallerBar->GetProgress();
  SetQelProgressBar(iOther._CallerBar, reached, reached);
}
ZorTopOracle::~ZorTopOracle() = default;

const char* ZorTopOracle::GetClassNameW() const { return "ZorTopOracle"; }
void ZorTopOracle::OnProgress(int) {}

ZorVLXAutoBaseCheckData* ZorTopOracle::ReadCheckData() { return nullptr; }

bool ZorTopOracle::IsSwitchActive(int iLevel) const { return GetQelLevel(_Configuration) >= iLevel; }
bool ZorTopOracle::IsOracleSwitchActive(int iSwitch) const { return std::ranges::find(_Switches, iSwitch) != _Switches.end(); }

void ZorTopOracle::SetQelProgressBar(ZorQelProgressBar* iBar, double iFrom, double iTo) {
  // A bar made here is adopted, as its first reference is already ours; one from the caller gets a
  // reference of its own.
  const ZorHandle<ZorQelProgressBar> bar =
      iBar ? ZorHandle<ZorQelProgressBar>(iBar) : ZorHandle<ZorQelProgressBar>::Adopt(new ZorQelProgressBar);
  _ProgressBar.Restart();
  _ProgressBar.SetParentProgressBar(bar, iFrom, iTo);
  // Last, so that the former bar lives until the run's own bar has turned to the new one.
  _CallerBar = bar;
}

void ZorTopOracle::CheckForInterruption() {
  // Leaves by an exception, so whoever calls this must be ready to be unwound at that point.
  if (_ProgressBar.IsStopRequested()) ZorRaise<ZorQelInterruptionError>(ZorErrors::TopOpInterrupted);
  ZorGoOn();
}

void ZorTopOracle::AttachError(ZorError* iError, int) {
  if (!iError) return;
  const std::lock_guard lock(_Lock);
  // Adopted before the test, so that an error that comes too late is let go with this handle.
  const auto error = ZorHandle<ZorError>::Adopt(iError);
  if (!_Error) _Error = error;
}

bool ZorTopOracle::NoErrorAttached() const { return !GetAttachedError(); }

ZorError* ZorTopOracle::GetAttachedError() const {
  const std::lock_guard lock(_Lock);
  // Without a reference for the caller: the pointer holds as long as the oracle keeps the error.
  return _Error;
}

ZorError* ZorTopOracle::TakeAttachedError() {
  const std::lock_guard lock(_Lock);
  ZorError* const error = _Error;
  // Must come before the handle is emptied, which could otherwise drop the last reference and
  // leave the caller a dead pointer.
  if (error) error->AddRef();
  _Error = nullptr;
  return error;
}

// They were made for a warning that nobody will read.
static void RemoveShownBodies(const ZorQelDiagnosis& iWarning) {
  ZorListPtr<ZorBody> shown, others;
  iWarning.GetLocation(shown, others, 1);
  shown.Append(others);
  for (ZorBody* const body : shown)
    if (body) body->GetFactory()->Remove(body, 1);
}

void ZorTopOracle::SendWarning(ZorQelDiagnosis* iDiagnosis, int) {
  if (!iDiagnosis) return;
  // Nobody will show this warning, so the bodies made for it go at once.
  if (!_HasWarnings) return RemoveShownBodies(*iDiagnosis);
  const std::lock_guard lock(_Lock);
  _Warnings.emplace_back(iDiagnosis);
}

void ZorTopOracle::RemoveWarning(int iNumber) {
  // The underscore belongs to the match: number 12 removes a key that ends in _12, but not one
  // that ends in _112.
  const std::string end = std::string("_").append(std::to_string(iNumber));
  const std::lock_guard lock(_Lock);
  std::erase_if(_Warnings, [&](const ZorQelDiagnosis* warning) {
    if (!std::string(warning->GetMsgId()).ends_with(end)) return false;
    RemoveShownBodies(*warning);
    return true;
  });
}

void ZorTopOracle::ReallySendWarnings() {
  // Held while the operator takes the warnings. The mutex isn't recursive, so nothing called from
  // here may come back to this oracle's warnings or errors on the same thread.
  const std::lock_guard lock(_Lock);
  constexpr int keepsWarnings = 701;
  ZorTopOperator* const master = GetMasterOperator();
  // Without a master operator, or with one in another warning mode, the warnings are dropped
  // together with their bodies.
  for (const auto& warning : _Warnings)
    if (master && master->GetWarningMode() == keepsWarnings)
      master->AppendWarning(warning);
    else
      RemoveShownBodies(*warning);
  // A second call finds nothing left to send.
  _Warnings.clear();
}
