/*
 * Helps to debug and time the automatic operators. Init reads the switches from the environment
 * and starts a fresh record for its thread; CallOperator and EndCallOperator then enclose each
 * operator, and Clean prints the times. The switches and the silenced output stream are shared by
 * the whole process, while timings, the reference body and the cell groups belong to one thread.
 * Cells gathered by group can be turned into named bodies at the end.
 */
#include "AutoBase/ZorAUTOOPDEBUG.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "persistent/ZorPersistentBody.h"
#include "system/ZorError.h"

namespace {

struct TimedOperator {
  std::string Name;
  double Cpu = 0;  // ms
  int Calls = 0;
};

// All that lives from one Init of a thread to its next.
struct Run {
  std::vector<TimedOperator> Operators;  // in the order of their first calls
  // An index stays valid when the vector grows, which a pointer would not.
  std::optional<std::size_t> Timed;      // the one that is running
  ZorTimer CallTimer, TotalTimer;
  ZorGeoFactory* Factory = nullptr;
  ZorBody* ReferenceBody = nullptr;
  std::vector<std::pair<int, ZorListPtrZorPersistentCell>> CellGroups;  // in the order of their first cells
};

std::atomic<std::uint64_t> switches = 0;  // those that are on, a bit for each
// Empty means that nothing is silenced. A held null is different: the output had no stream before,
// and that is what gets restored.
std::optional<std::ostream*> silenced;    // what the modeller output wrote to before

Run& CurrentRun() {
  thread_local Run run;
  return run;
}

double Milliseconds(const ZorTimer& iTimer) { return 1000 * iTimer.GetCpu(); }

const ZorRawCollint& BuildOnlyTags() {
  static const ZorRawCollint tags = [] {
    ZorRawCollint read;
    const int tag = ZorMathDebug::_integerGetEnv("ZorAutoFilletBuildOnly");
    // Zero and negative tags leave the list empty, which means that the mode is off. The variable
    // is read once per process, so Init does not refresh it.
    if (tag > 0) read.Append(tag);
    return read;
  }();
  return tags;
}

}  // namespace

bool ZorAUTOOPDEBUG::_FirstFilletThrow = false;

bool ZorAutoOpQuery::operator()() const {
  // One common bit is enough. Only if there is none are the trace channels asked, where empty
  // entries are passed over.
  if (switches & _Switches) return true;
  return std::any_of(std::begin(_Channels), std::end(_Channels), [](const Channel& channel) {
    const ZorMathDebug* const trace = channel ? ZorTrace.*channel : nullptr;
    return trace && trace->IsActive();
  });
}

void ZorAUTOOPDEBUG::Init() {
  std::uint64_t read = 0;
  // Switch i takes bit i, so switches 0 and 3 give 1 + 8 = 9. The 64 bits are the limit for their
  // number.
  for (std::size_t i = 0; i < std::size(ZorAutoOpSwitches); ++i)
    if (ZorMathDebug::_integerGetEnv(ZorAutoOpSwitches[i].data())) read |= std::uint64_t{1} << i;
  // The set is stored in one go, so another thread never sees it half read.
  switches = read;
  CurrentRun() = Run();
}

void ZorAUTOOPDEBUG::Clean() { DisplayOperatorsCumulatedCPU(ZorQelOutput::GetOut()); }

bool ZorAUTOOPDEBUG::IsInBuildOnlyMode() { return BuildOnlyTags().Size() > 0; }
void ZorAUTOOPDEBUG::GetBuildOnlyObjectTags(ZorRawCollint& oTags) { oTags = BuildOnlyTags(); }

void ZorAUTOOPDEBUG::DisableQelout(int iKeepOutput) {
  // A second call while silenced must not save again, or the null stream would replace the one to
  // restore.
  if (IsNoSpamEnabled() && !iKeepOutput && !silenced) silenced = ZorQelOutput::GetOut().SetStream(nullptr);
}

void ZorAUTOOPDEBUG::RestoreQelout() {
  if (silenced) ZorQelOutput::GetOut().SetStream(*silenced);
  silenced.reset();
}

void ZorAUTOOPDEBUG::CallOperator(const char* iName, int iKeepOutput) {
  DisableQelout(iKeepOutput);
  if (!IsPerfoEnabled() || !iName) return;
  Run& run = CurrentRun();
  const auto found = std::find_if(run.Operators.begin(), run.Operators.end(),
                                  [iName](const TimedOperator& timed) { return timed.Name == iName; });
  // For a new name the index equals the size before the insertion, which is where the new entry
  // lands: with two operators known, the third gets 2.
  run.Timed = static_cast<std::size_t>(found - run.Operators.begin());
  if (found == run.Operators.end()) run.Operators.push_back({iName});
  // Started last, so that the search for the name is not measured.
  run.CallTimer.Start();
}

void ZorAUTOOPDEBUG::EndCallOperator(const char*) {
  Run& run = CurrentRun();
  if (IsPerfoEnabled() && run.Timed) {
    run.Operators[*run.Timed].Cpu += Milliseconds(run.CallTimer);
    run.Operators[*run.Timed].Calls++;
  }
  run.Timed.reset();
  // Needed without timing too, because CallOperator silences the output before it tests for
  // timing.
  RestoreQelout();
}

void ZorAUTOOPDEBUG::DisplayOperatorsCumulatedCPU(ZorQelOutput& ioOutput) {
  if (!IsPerfoEnabled()) return;
  const Run& run = CurrentRun();
  const double total = Milliseconds(run.TotalTimer);
  ioOutput << "\nTOTAL TIME : " << total << " ms\nNB OF CALLS, CUMULATED CPU TIME / OPERATOR\n";
  // What the operators do not account for is left over as general code. With a total of 200 ms and
  // operators of 50 and 30 ms, the shares are 25 and 15 %, which leaves 60 %. A total of 0 gives
  // shares of 0 and leaves 100 %.
  double general = 100;
  for (const TimedOperator& timed : run.Operators) {
    const double share = total > 0 ? 100 * timed.Cpu / total : 0;
    general -= share;
    ioOutput << timed.Name << " : number of calls = " << timed.Calls << ", cumulated CPU time = " << timed.Cpu << " ms (" << share
             << " %)\n";
  }
  ioOutput << "CPU TIME SPENT IN GENERAL CODE : " << general << " %\n";
}

void ZorAUTOOPDEBUG::SetFactory(ZorGeoFactory* iFactory) { CurrentRun().Factory = iFactory; }
void ZorAUTOOPDEBUG::SetReferenceBodyForDisplay(ZorBody* iBody) { CurrentRun().ReferenceBody = iBody; }
ZorBody* ZorAUTOOPDEBUG::ReadReferenceBodyForDisplay() { return CurrentRun().ReferenceBody; }

void ZorAUTOOPDEBUG::CheckPoint(const char* iName) {
  if (iName && ZorTrace.ZorPOLYFRTR && ZorTrace.ZorPOLYFRTR->IsActive())
    ZorQelOutput::GetOut() << "AutoFillet : " << iName << "\n";
}

void ZorAUTOOPDEBUG::AddCell(int iGroup, ZorPersistentCell* iCell) {
  auto& groups = CurrentRun().CellGroups;
  auto found = std::ranges::find(groups, iGroup, [](const auto& group) { return group.first; });
  // Inserting may move the vector's content, so the iterator is replaced by the one returned.
  // Adding at the end keeps the order of first cells.
  if (found == groups.end()) found = groups.insert(found, {iGroup, {}});
  found->second.Append(iCell);
}

void ZorAUTOOPDEBUG::AddShell(int iGroup, const ZorPersistentShell* iShell) {
  if (!iShell) return;
  for (ZorPersistentFace* const face : iShell->GetPersistentFaces()) AddCell(iGroup, face);
}

void ZorAUTOOPDEBUG::CreateGroupBodies(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody) {
  if (!iBody) return ZorQelnull();
  // Group 3 becomes a body named "Group 3". The groups are not cleared, so they last until the
  // next Init of this thread.
  for (const auto& [number, cells] : CurrentRun().CellGroups)
    ZorBodyPutName(iBody->CreateExtractBody(iContext, cells), ("Group " + std::to_string(number)).c_str());
}
