#include "round/SolidRounder.h"

#include <algorithm>
#include <utility>

#include "round/HoledValleys.h"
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

// Which order does better where edges of both kinds meet isn't known beforehand: what the usual one leaves sharp is worth a look
// at the others.
RoundedSolid RoundEdges(const TopoDS_Shape& iSolid, const std::vector<EdgeToRound>& iEdges, bool iIsGainWanted,
                        const SkinCheck& iFindFaults) {
  const bool hasVarying = std::ranges::any_of(iEdges, [](const EdgeToRound& iEdge) { return iEdge.Varying != nullptr; });
  RoundingTask task{iEdges, hasVarying, iIsGainWanted};
  auto run = std::make_unique<SolidRounderRun>(iSolid, task);
  const auto resultOf = [](const SolidRounderRun& iRun) { return MakeResult(iRun.GetView()); };
  run->Run();
  if (!iIsGainWanted) return resultOf(*run);
  constexpr std::size_t fewEdges = 48;  // of more, hardly any are won, and each order takes as long as the first one
  const std::vector<RoundingOrder> others =
      iEdges.size() <= fewEdges ? run->GetNotes().FindOtherOrders() : std::vector<RoundingOrder>();
  RoundingRest left = others.empty() ? RoundingRest() : FindRest(run->GetView());
  for (const RoundingOrder order : others) {
    if (left.Length == 0) break;
    task.Order = order;
    auto other = std::make_unique<SolidRounderRun>(iSolid, task);
    other->Run();
    const RoundingRest otherLeft = FindRest(other->GetView());
    // Fewer edges may leave a little more between them, of stops for one.
    const double alike = order == RoundingOrder::Coarse ? 0.9 : 0.999;  // its kinks must be worth it
    const double most = otherLeft.Edges < left.Edges ? 1.1 : otherLeft.Edges == left.Edges ? alike : 0;
    if (otherLeft.Length >= most * left.Length) continue;
    run = std::move(other);
    left = otherLeft;
  }
  task.Order = RoundingOrder::Usual;
  std::unique_ptr<SolidRounderRun> usual = hasVarying ? nullptr : RunPastHoles(iSolid, task, *run);
  if (usual) std::swap(run, usual);
  const auto isSoundRun = [&] {
    return !iFindFaults || run->GetView().Progress.Shape.IsSame(iSolid) || run->TakeBackFaults(iFindFaults);
  };
  bool isSound = isSoundRun();
  if (!isSound && usual) {
    run = std::move(usual);
    isSound = isSoundRun();
  }
  RoundedSolid former = resultOf(*run);
  former.IsSound = isSound && iFindFaults;
  if (!isSound) return former;
  if (!run->RoundStretches() || (iFindFaults && !run->TakeBackFaults(iFindFaults))) return former;
  RoundedSolid result = resultOf(*run);
  result.IsSound = former.IsSound;
  result.Former = std::make_shared<const RoundedSolid>(std::move(former));
  return result;
}
