#include "round/SolidRounder.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "round/FittingRadii.h"
#include "round/HoledValleys.h"
#include "round/MissedRoom.h"
#include "round/RoundingResult.h"
#include "round/SolidRounderRun.h"

// The same with the valleys beside holes that it leaves sharp first. Null where that doesn't leave less.
static std::unique_ptr<SolidRounderRun> RunPastHoles(const TopoDS_Shape& iSolid, RoundingTask iTask,
                                                     const SolidRounderRun& iUsual) {
  iTask.PastHoles = FindEdgesBesideHoles(iSolid, MakeResult(iUsual.GetView()).Left);
  if (iTask.PastHoles.empty()) return nullptr;
  auto run = std::make_unique<SolidRounderRun>(iSolid, iTask);
  run->Run();
  const double gain = FindAskedRest(iUsual.GetView()) - FindAskedRest(run->GetView());
  return gain > iTask.SmallestRadius() ? std::move(run) : nullptr;
}

// What is left of edges beyond obstacles gets strips of its own, and strips that spoil the skin are taken back. Few do: the skin
// is looked at when all are there, and as it was before the stretches only if something is wrong then. Where the rest took long
// it comes first, as all stretches would be made again.
static RoundedSolid Finish(const TopoDS_Shape& iSolid, SolidRounderRun& ioRun, const SkinCheck& iFindFaults) {
  constexpr std::size_t muchEffort = 30000;
  const auto makeResult = [&](bool iIsSound) {
    RoundedSolid result = MakeResult(ioRun.GetView());
    result.IsSound = iIsSound;
    return result;
  };
  RoundedSolid former = makeResult(iFindFaults && ioRun.GetView().Progress.Shape.IsSame(iSolid));
  const auto makeSound = [&] {
    if (!ioRun.TakeBackFaults(iFindFaults)) return false;
    former = makeResult(true);
    return true;
  };
  if (iFindFaults && !former.IsSound && ioRun.GetNotes().Effort > muchEffort && !makeSound()) return makeResult(false);
  bool isStretched = ioRun.RoundStretches();
  if (iFindFaults && !former.IsSound && !(isStretched && ioRun.IsSound(iFindFaults))) {
    if (!isStretched || ioRun.GoBackIfSpoiltBefore()) {
      const TopoDS_Shape before = former.Shape;
      if (!makeSound()) return makeResult(false);
      isStretched = !former.Shape.IsSame(before) && ioRun.RoundStretches();
    }
    former.IsSound = true;
  }
  if (isStretched && former.IsSound) isStretched = ioRun.TakeBackFaults(iFindFaults);
  if (!isStretched) return former;
  RoundedSolid result = makeResult(iFindFaults != nullptr);
  result.Former = std::make_shared<const RoundedSolid>(std::move(former));
  return result;
}

struct FinishedRun {
  RoundedSolid Solid;
  std::vector<TopoDS_Edge> PastHoles;  // the valleys that came first, if any
  double Rest;                         // of the edges asked for, before it was finished
  std::size_t Effort;                  // of all that was run for it
};

static FinishedRun Finish(const TopoDS_Shape& iSolid, const RoundingTask& iTask, SolidRounderRun& ioRun,
                          const SkinCheck& iFindFaults) {
  const std::unique_ptr<SolidRounderRun> pastHoles =
      iTask.HasVarying || !iTask.IsPastHolesTried || !iTask.PastHoles.empty() ? nullptr : RunPastHoles(iSolid, iTask, ioRun);
  const double rests[] = {FindAskedRest(ioRun.GetView()), pastHoles ? FindAskedRest(pastHoles->GetView()) : 0};
  const bool isPastHoles = pastHoles && (!iFindFaults || pastHoles->TakeBackFaults(iFindFaults));
  SolidRounderRun& run = isPastHoles ? *pastHoles : ioRun;
  RoundedSolid solid = Finish(iSolid, run, iFindFaults);
  return {std::move(solid), run.GetView().Task.PastHoles, rests[isPastHoles ? 1 : 0],
          ioRun.GetNotes().Effort + (pastHoles ? pastHoles->GetNotes().Effort : 0)};
}

// Which order does better where edges of both kinds meet isn't known beforehand: what the usual one leaves sharp is worth a look
// at the others. Here few edges are compared by what is left before they are finished.
static std::unique_ptr<SolidRounderRun> RunInBestOrder(const TopoDS_Shape& iSolid, RoundingTask iTask,
                                                       std::unique_ptr<SolidRounderRun> iUsual) {
  std::unique_ptr<SolidRounderRun> run = std::move(iUsual);
  const std::vector<RoundingOrder> others = run->GetNotes().FindOtherOrders();
  RoundingRest left = others.empty() ? RoundingRest() : FindRest(run->GetView());
  for (const RoundingOrder order : others) {
    if (left.Length == 0) break;
    iTask.Order = order;
    auto other = std::make_unique<SolidRounderRun>(iSolid, iTask);
    other->Run();
    const RoundingRest otherLeft = FindRest(other->GetView());
    // Fewer edges may leave a little more between them, of stops for one.
    const double alike = order == RoundingOrder::Coarse ? 0.9 : 0.999;  // its kinks must be worth it
    const double most = otherLeft.Edges < left.Edges ? 1.1 : otherLeft.Edges == left.Edges ? alike : 0;
    if (otherLeft.Length >= most * left.Length) continue;
    run = std::move(other);
    left = otherLeft;
  }
  return run;
}

// Other orders, and balls as large as asked where smaller ones were taken: those first that are more likely to do better.
static std::vector<RoundingTask> FindOtherTasks(const RoundingTask& iTask, const std::vector<EdgeToRound>& iAsked,
                                                const RoundingNotes& iNotes) {
  const std::vector<RoundingOrder> orders = iNotes.FindOtherOrders();
  std::vector<RoundingTask> others;
  for (const RoundingOrder order :
       {RoundingOrder::ConvexLast, RoundingOrder::Unheld, RoundingOrder::OddLast, RoundingOrder::ConcaveLast})
    if (std::ranges::find(orders, order) != orders.end()) others.emplace_back(iTask).Order = order;
  if (!std::ranges::equal(iAsked, iTask.Asked, {}, &EdgeToRound::Radius, &EdgeToRound::Radius))
    others.push_back({.Asked = iAsked, .HasVarying = iTask.HasVarying, .IsGainWanted = iTask.IsGainWanted, .Known = iTask.Known});
  others.emplace_back(iTask).Order = RoundingOrder::Eager;
  return others;
}

// What was missed may have room while the others haven't taken it.
static RoundingTask PutFirst(const TopTools_MapOfShape& iMissed, RoundingTask iTask) {
  for (const EdgeToRound& asked : iTask.Asked)
    if (!iMissed.Contains(asked.Edge)) iTask.Late.Add(asked.Edge);
  return iTask;
}

// Of many edges each order leaves more sharp at some places, and less at others. Only when they are finished it shows how much,
// and that takes as long as the usual one: it must have missed much, and not have taken long. What the others leave until then
// tells which of them is worth it: none that leaves as much as the usual one.
static RoundedSolid FinishInBestOrder(const TopoDS_Shape& iSolid, RoundingTask iTask, const std::vector<EdgeToRound>& iAsked,
                                      SolidRounderRun& ioUsual, const SkinCheck& iFindFaults) {
  constexpr double much = 0.035, some = 0.025, worthIt = 0.002;  // shares of the length on which the ball has room
  constexpr std::size_t mostEffort = 30000;                      // before another one is tried
  constexpr std::size_t mostToFinish = 45000;                    // before it is finished, but for the one that looks best
  constexpr std::size_t littleEffort = 10000;                    // of the best one: it may be tried again
  iTask.KnownValleys = std::make_shared<RoundedValleys>();
  std::vector<RoundingTask> tasks = FindOtherTasks(iTask, iAsked, ioUsual.GetNotes());
  const RoundedSolid unfinished = MakeResult(ioUsual.GetView());
  const FinishedRun usual = Finish(iSolid, iTask, ioUsual, iFindFaults);
  RoundedSolid result = usual.Solid;
  std::size_t effort = usual.Effort;
  const auto getResult = [&] {
    result.Effort = effort;
    return result;
  };
  if (iTask.HasVarying || effort > mostEffort) return getResult();
  const MissedRoom room(iSolid, iTask);
  double missed = room.FindShare(result);
  const double enough = missed < much ? some : much;
  if (missed < enough) return getResult();
  if (missed < much)
    tasks.resize(1);  // the likeliest alone
  else
    tasks.insert(tasks.begin(), iTask)->Order = RoundingOrder::Far;
  // Valleys beside holes that are better first are so in every order, but not with other radii.
  iTask.PastHoles = usual.PastHoles;
  for (RoundingTask& task : tasks)
    if (task.KnownValleys) task.PastHoles = usual.PastHoles;
  std::vector<double> rests{usual.Rest};
  const double usualSoFar = room.FindShare(unfinished);
  struct Other {
    const RoundingTask* Task;
    std::unique_ptr<SolidRounderRun> Run;
    double Missed;
  };
  std::vector<Other> others;
  for (const RoundingTask& task : tasks) {
    if (effort > mostEffort) break;
    auto run = std::make_unique<SolidRounderRun>(iSolid, task);
    run->Run();
    effort += run->GetNotes().Effort;
    // The same strips would be finished in the same way.
    const double rest = FindAskedRest(run->GetView());
    if (std::ranges::any_of(rests, [&](double iOther) { return std::abs(rest - iOther) <= 1e-9 * rest; })) continue;
    rests.push_back(rest);
    const double missedSoFar = room.FindShare(MakeResult(run->GetView()));
    if (missedSoFar < usualSoFar) others.push_back({&task, std::move(run), missedSoFar});
  }
  std::ranges::stable_sort(others, {}, &Other::Missed);
  RoundingTask best = iTask;
  std::size_t bestEffort = effort;
  const auto finish = [&](const RoundingTask& iOther, SolidRounderRun& ioRun) {
    const std::size_t before = ioRun.GetNotes().Effort;
    const FinishedRun other = Finish(iSolid, iOther, ioRun, iFindFaults);
    effort += other.Effort - before;
    const double missedByOther = room.FindShare(other.Solid);
    if (missedByOther > missed - worthIt || other.Solid.IsSound < result.IsSound) return;
    result = other.Solid;
    missed = missedByOther;
    best = iOther;
    bestEffort = other.Effort;
  };
  for (const Other& other : others) {
    if (missed < enough || (&other != &others.front() && effort > mostToFinish)) break;
    finish(*other.Task, *other.Run);
  }
  if (missed < much || bestEffort > littleEffort) return getResult();
  const RoundingTask again = PutFirst(room.FindEdges(result), best);
  SolidRounderRun run(iSolid, again);
  run.Run();
  finish(again, run);
  return getResult();
}

RoundedSolid RoundEdges(const TopoDS_Shape& iSolid, const std::vector<EdgeToRound>& iEdges, bool iIsGainWanted,
                        const SkinCheck& iFindFaults, const std::shared_ptr<KnownFaces>& ioKnown, ZorOtherWays iOthers) {
  constexpr std::size_t fewEdges = 48;
  const bool hasVarying = std::ranges::any_of(iEdges, [](const EdgeToRound& iEdge) { return iEdge.Varying != nullptr; });
  const bool mayFit = iIsGainWanted && !hasVarying && !iEdges.empty();
  const RoundingTask task{.Asked = mayFit ? FitRadii(iSolid, iEdges) : iEdges,
                          .HasVarying = hasVarying,
                          .IsGainWanted = iIsGainWanted,
                          .IsPastHolesTried = iOthers == ZorOtherWays::All,
                          .Known = ioKnown};
  auto run = std::make_unique<SolidRounderRun>(iSolid, task);
  run->Run();
  if (!iIsGainWanted) return MakeResult(run->GetView());
  if (iEdges.size() > fewEdges && iOthers == ZorOtherWays::All) return FinishInBestOrder(iSolid, task, iEdges, *run, iFindFaults);
  if (iEdges.size() <= fewEdges) run = RunInBestOrder(iSolid, task, std::move(run));
  FinishedRun finished = Finish(iSolid, task, *run, iFindFaults);
  finished.Solid.Effort = finished.Effort;
  return std::move(finished.Solid);
}
