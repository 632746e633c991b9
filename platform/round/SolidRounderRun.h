#pragma once

#include "round/BallKind.h"
#include "round/ClusterMaker.h"
#include "round/EdgeDivider.h"

// One run of RoundEdges: the order of its steps. Each round looks at the solid anew, plans, and changes it: balls roll along all
// chains, ends are told what closes them, and the ribbons that wait for nothing are sewn in at once.
class SolidRounderRun {
 public:
  using MakeKind = std::function<std::unique_ptr<StripKind>(const RoundingView&)>;
  SolidRounderRun(const TopoDS_Shape& iSolid, const RoundingTask& iTask, const MakeKind& iMakeKind = {});  // of balls
  void Run();
  bool TakeBackFaults(const SkinCheck& iFindFaults);  // after that; false where the skin stays spoilt
  bool RoundStretches();                              // in the end, beyond what is in the ball's way; false: none
  // Stretches may be rounded before that is known of the rest. They alone are taken back then, unless the solid goes back.
  bool IsSound(const SkinCheck& iFindFaults);  // as it is now
  bool GoBackIfSpoiltBefore();                 // the stretches; false where it was sound
  const RoundingView& GetView() const { return _View; }
  const RoundingNotes& GetNotes() const { return _Notes; }

 private:
  void CloseSlits();
  void CloseSlivers();
  bool RoundHoledValleys();  // false: none
  void RunAllRounds();
  void RunRounds();

  // The steps of a round. True: the solid has changed, or what is to be done.
  bool RunRound();
  bool RoundSteps(const std::vector<ChainStep>& iSteps);
  bool WidenTurns();
  bool RollChains();
  struct MadeClusters {
    std::vector<StripCluster> Ready, Held;  // held up at ledges
    std::vector<int> Later;                 // chains that wait
    bool IsAnyChanged = false;              // another one is made otherwise in the next round
  };
  MadeClusters MakeClusters();
  bool PartAtHoldUps();
  bool SewReady(MadeClusters& ioMade);
  bool StopsBeforeFlush(const StripCluster& iCluster) const;
  bool TakesMoreThanItBrings(const StripCluster& iCluster) const;
  bool IsHeldBack(const StripCluster& iCluster) const;
  bool PrepareCaps(const std::vector<StripCluster>& iClusters);
  bool PartStrip();

  void RoundRidges();
  void RoundRidges(double iRadius);
  void GoOnWithStretches(RoundingPhase iFrom);
  bool GoBackBefore(const std::vector<gp_Pnt>& iFaults, bool iAreAllBlamed);
  void GoOnAfterFaults(RoundingPhase iPhase);
  bool IsSpoiltAgain();
  void GoBackBeforeStretches();
  std::optional<std::vector<gp_Pnt>> FindFaults();
  std::optional<std::vector<gp_Pnt>> Mend(const std::vector<gp_Pnt>& iFaults);
  std::vector<TopoDS_Shape> FindNewFacesAt(const std::vector<gp_Pnt>& iPlaces) const;
  bool TurnPlanes(const std::vector<TopoDS_Shape>& iFaces);

  SharpSolid _Solid;
  RoundingTask _Task;
  RoundingProgress _Progress;
  RoundingPlan _Plan;
  const RoundingView _View;  // of these
  RoundingNotes _Notes;
  RolledStrips _Rolled;  // also in former rounds
  const std::unique_ptr<StripKind> _Kind;
  HoldUps _HoldUps;
  const ClusterMaker _Maker;
  SolidSewing _Sewing;
  EdgeDivider _Divider;
  std::optional<RoundingProgress> _BeforeParts;  // before the first strip was parted
  bool _MayPart = true;
  SkinCheck _FindFaults;                       // once the first rounds are done
  std::optional<std::vector<gp_Pnt>> _Faults;  // that ended the rounds
  TopoDS_Shape _Given, _Sound;                 // the last one without any
  struct Former {
    RoundingProgress Progress;
    RoundingTask Task;
  };
  std::optional<Former> _BeforeStretches;
};
