#include "stream/ZorQelProgressBar.h"

#include <algorithm>

#include "system/ZorMetaClass.h"

ZorImplementClass(ZorQelInterruptionError, 1, ZorError, "ZorNull")
    ZorImplementClass(ZorQelProgressBar, 1, ZorBaseUnknown, "ZorNull") ZorError* ZorQelInterruptionError::CloneSelf() const {
  return new ZorQelInterruptionError(*this);
}

ZorQelProgressBar::ZorQelProgressBar(ZorQelProgressBar* iParent) : _Parent(iParent) {}

bool ZorQelProgressBar::OnProgress(double) { return true; }

bool ZorQelProgressBar::IsStopRequested() const { return _Stopped || (_Parent && _Parent->IsStopRequested()); }

unsigned char ZorQelProgressBar::SetProgress(double iDone, double iTotal, int) {
  {
    const std::lock_guard lock(_Lock);
    if (iTotal > 0) Advance(100 * iDone / iTotal);
  }
  return IsStopRequested() ? 0 : 1;
}

// Under the lock, and so in order: a bar locks its parent, never its child.
void ZorQelProgressBar::Advance(double iProgress) {
  const double progress = std::min(iProgress, 100.0);
  if (!(progress > _Progress)) return;
  _Progress = progress;
  if (!OnProgress(progress)) _Stopped = true;
  if (_Parent && _InParent.To > _InParent.From) _Parent->SetProgress(_InParent.At(progress / 100));
}

void ZorQelProgressBar::Restart() {
  const std::lock_guard lock(_Lock);
  _Steps.clear();
  _Current = {0, 0};
  _Substeps = 0;
  _Progress = 0;
  _Stopped = false;
}

void ZorQelProgressBar::AddStep(int iStep, double iWeight) {
  const std::lock_guard lock(_Lock);
  _Steps.push_back({iStep, std::max(iWeight, 0.0), false});
}

// A step takes its share of what is left, so that steps may run in any order and one that is left out costs nothing.
ZorQelProgressBar::Range ZorQelProgressBar::BeginStep(int iStep) {
  Advance(_Current.To);
  double open = 0;
  for (const Step& step : _Steps)
    if (!step.IsStarted) open += step.Weight;
  const auto found =
      std::find_if(_Steps.begin(), _Steps.end(), [&](const Step& step) { return step.Number == iStep && !step.IsStarted; });
  _Substeps = 0;
  _Current = {_Progress, _Progress};
  if (found != _Steps.end()) {
    found->IsStarted = true;
    if (open > 0) _Current.To += (100 - _Progress) * found->Weight / open;
  }
  return _Current;
}

void ZorQelProgressBar::StartStep(int iStep, int iSubsteps) {
  const std::lock_guard lock(_Lock);
  BeginStep(iStep);
  _Substeps = iSubsteps;
}

void ZorQelProgressBar::StartStepWithChildBar(int iStep, ZorQelProgressBar* ioChild) {
  Range range;
  {
    const std::lock_guard lock(_Lock);
    range = BeginStep(iStep);
  }
  if (ioChild) ioChild->SetParentProgressBar(this, range.From, range.To);
}

void ZorQelProgressBar::SetParentProgressBar(ZorQelProgressBar* iParent, double iFrom, double iTo) {
  if (iParent == this) return;
  const std::lock_guard lock(_Lock);
  _Parent = iParent;
  _InParent = {iFrom, iTo};
}

void ZorQelProgressBar::SetSubstep(int iDone) {
  const std::lock_guard lock(_Lock);
  if (_Substeps > 0) Advance(_Current.At(std::clamp(static_cast<double>(iDone) / _Substeps, 0.0, 1.0)));
}
