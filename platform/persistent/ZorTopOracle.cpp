#include "persistent/ZorTopOracle.h"

void ZorTopRibObject::Dump(ZorQelOutput& ioOutput) { ioOutput << GetClassNameW() << "\n"; }
void ZorTopRibObject::Display() {}
int ZorTopRibObject::Check() { return 0; }
const char* ZorTopRibObject::GetClassNameW() const { return "ZorTopRibObject"; }

void ZorOracleObject::AutoFilletInternalError() const { ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntRibbonInternalError); }

ZorAutoBaseProgressBar::ZorAutoBaseProgressBar(ZorTopOracle* iOracle, int, ZorQelProgressBar* iParent)
    : ZorQelProgressBar(iParent), _Oracle(iOracle) {}

bool ZorAutoBaseProgressBar::OnProgress(double iProgress) {
  const int percent = static_cast<int>(iProgress);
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
  SetQelProgressBar(nullptr);
}

ZorTopOracle::~ZorTopOracle() = default;

const char* ZorTopOracle::GetClassNameW() const { return "ZorTopOracle"; }
void ZorTopOracle::OnProgress(int) {}

bool ZorTopOracle::IsSwitchActive(int iLevel) const { return GetQelLevel(_Configuration) >= iLevel; }

void ZorTopOracle::SetQelProgressBar(ZorQelProgressBar* iBar, double iFrom, double iTo) {
  const ZorHandle<ZorQelProgressBar> bar =
      iBar ? ZorHandle<ZorQelProgressBar>(iBar) : ZorHandle<ZorQelProgressBar>::Adopt(new ZorQelProgressBar);
  _ProgressBar.Restart();
  _ProgressBar.SetParentProgressBar(bar, iFrom, iTo);
  _CallerBar = bar;
}

void ZorTopOracle::CheckForInterruption() {
  if (_ProgressBar.IsStopRequested()) ZorRaise<ZorQelInterruptionError>(ZorErrors::TopOpInterrupted);
}

void ZorTopOracle::AttachError(ZorError* iError, int) {
  if (!iError) return;
  const std::lock_guard lock(_Lock);
  const auto error = ZorHandle<ZorError>::Adopt(iError);
  if (!_Error) _Error = error;
}

bool ZorTopOracle::NoErrorAttached() const { return !GetAttachedError(); }

ZorError* ZorTopOracle::GetAttachedError() const {
  const std::lock_guard lock(_Lock);
  return _Error;
}

ZorError* ZorTopOracle::TakeAttachedError() {
  const std::lock_guard lock(_Lock);
  ZorError* const error = _Error;
  if (error) error->AddRef();
  _Error = nullptr;
  return error;
}

void ZorTopOracle::SendWarning(ZorQelDiagnosis* iDiagnosis, int) {
  if (!iDiagnosis) return;
  const std::lock_guard lock(_Lock);
  _Warnings.emplace_back(iDiagnosis);
}

void ZorTopOracle::ReallySendWarnings() {
  const std::lock_guard lock(_Lock);
  if (ZorTopOperator* const master = GetMasterOperator())
    for (const auto& warning : _Warnings) master->AppendWarning(warning);
  _Warnings.clear();
}
