#pragma once

#include "round/BallKind.h"
#include "round/ClusterMaker.h"

// One run of RoundEdges. Each round looks at the solid anew: balls roll along all chains, ends are told what closes them, and the
// ribbons that wait for nothing are sewn in at once. The steps stand in this order, a file for each group.
class SolidRounderRun {
 public:
  using MakeKind = std::function<std::unique_ptr<StripKind>(const RoundingView&)>;
  SolidRounderRun(const TopoDS_Shape& iSolid, const RoundingTask& iTask, const MakeKind& iMakeKind = {});  // of balls
  std::vector<RoundingOrder> FindOtherOrders() const;  // that may do better, after a run
  void Run();
  bool TakeBackFaults(const SkinCheck& iFindFaults);  // after that; false where the skin stays spoilt
  bool RoundStretches();                              // in the end, beyond what is in the ball's way; false: none
  RoundedSolid GetResult() const;
  struct Rest {
    int Edges = 0;      // of those asked for: stayed sharp in the middle, or a quarter from an end
    double Length = 0;  // of all sharp edges
  };
  Rest FindRest() const;             // in the result
  double FindShareWithRoom() const;  // of the length asked for: stayed sharp though the ball has room there

 private:
  // A cluster that couldn't be sewn, and won't be until something changes beside it.
  struct Failure {
    std::vector<TopoDS_Shape> Edges;
    std::vector<StripFinish> Ends;
    std::vector<Bnd_Box> Reach, BadPlaces;
    bool IsOf(const Failure& iOther) const;  // the same cluster
  };

  // Chains and what closes them (SolidRounder.cpp)
  void CloseSlits();
  void RunAllRounds();
  void RunRounds();
  bool RunRound();
  void ReadSolid();
  void FindChains();
  void LeaveOutOddOnes(std::vector<SharpChain>& ioChains);
  void LeaveOutSmallOnes(std::vector<SharpChain>& ioChains);
  std::set<int> FindAllOf(double iSign, const std::vector<SharpChain>& iChains) const;
  void AddChain(const SharpChain& iChain, double iRadius);
  void FindTips(int iChain);
  bool IsPassed(const StripChain& iChain, int iEdge) const;
  bool PassesCorner(const StripChain& iChain) const;
  bool KeepRolled(int iChain);
  void ChooseFinishes();
  void PutOffBalls();
  std::vector<StripCluster> FindClusters();
  bool IsRimInTheWay(const StripCluster& iCluster, const StripChain& iLater) const;
  bool Retry(const StripCluster& iCluster);
  bool LetStop(const StripTip& iTip);  // false where it did
  bool PartMitre(int iVertex);
  void Refuse(const StripChain& iChain);
  void RefuseAt(const StripChain& iChain, const Bnd_Box& iPlace);

  // Tight turns (SolidRounderTurns.cpp)
  std::vector<SharpChain> PartAtTurns(const SharpChain& iChain, double iRadius);
  double RoomAt(int iEdge, double iSign, double iRadius, int& oFace) const;
  bool FitTurn(TightTurn& ioTurn, const std::set<int>& iRim) const;
  bool WidenTurns();
  bool MakeDome(const StripChain& iChain, StripCluster& ioCluster) const;

  // Where the engine fails at one place, the others go on.
  template <class Made>
  static bool Attempt(const Made& iMake) {
    try {
      return iMake();
    } catch (const Standard_Failure&) {
      return false;
    }
  }

  // Strips in two parts (SolidRounderWaits.cpp)
  void GoBackTo(const RoundingProgress& iProgress);
  bool PartStrip();
  void KeepOpenEnd(const StripChain& iChain, int iTip);

  // Strips that spoil the skin (SolidRounderFaults.cpp)
  struct SewnCluster {
    std::vector<TopoDS_Edge> Edges;
    std::vector<TopoDS_Face> Faces;
    double Radius;
    Bnd_Box Box;  // round all that it may be blamed for
  };
  enum class Phase { Rounds, Ridges, StretchesToCorners, Stretches };
  struct Sewing {
    RoundingProgress Before;
    std::vector<SewnCluster> Clusters;
    Phase Of;
  };
  void KeepWayBack(const std::vector<StripCluster>& iClusters);
  struct Blame {
    std::size_t Sewing;
    const SewnCluster* Of = nullptr;
  };
  Blame FindBlame(const gp_Pnt& iPlace) const;
  std::vector<TopoDS_Edge> FindEdgesToBlame(const SewnCluster& iCluster, const gp_Pnt& iPlace) const;
  bool GoBackBefore(const std::vector<gp_Pnt>& iFaults);

  bool IsLedgeTaken(const StripCluster& iCluster, const std::vector<StripCluster>& iReady) const;
  TrimSewResult WithoutLids(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters) const;

  // Low steps (SolidRounderSteps.cpp)
  struct Rim {
    std::vector<StepEdge> Edges;  // walls on the left
    int Start, End;               // vertices
  };
  Rim ReadRim(const StripChain& iChain, bool iIsTurned) const;
  std::vector<ChainStep> FindSteps();  // those that fade out; answers the ones to be rounded as a whole
  std::optional<ChainStep> FindStepOf(int iChain) const;
  bool UsesUpWall(const StripChain& iChain) const;
  bool ReadStep(const int (&iChains)[2], bool iIsTurned, ChainStep& ioStep) const;
  bool RoundSteps(const std::vector<ChainStep>& iSteps);
  bool ReviveSteps();

  // Narrow ways (SolidRounderStraits.cpp)
  void FindStraits();
  bool FillStrait(Strait& ioStrait) const;

  // Between strips that cross each other (SolidRounderRidges.cpp)
  std::vector<int> FindRidges() const;
  void CutClosedFaces();
  void RoundRidges();
  void RoundRidges(double iRadius);

  // Between what is in the way (SolidRounderStretches.cpp)
  void GoOnWithStretches(Phase iFrom);
  bool IsSpoilt(const TopoDS_Shape& iPiece) const;
  bool Divide(const Division& iDivision);
  bool ReviveStretches(bool iIsToCorners);
  bool RefuseShortStretches();
  bool PartAtHoldUps();
  void RejoinDivided();
  bool ExchangeDivided(const TrimSewResult& iResult);

  // Sewing (SolidRounderSew.cpp)
  bool JoinCaps(const std::vector<StripCluster>& iClusters);
  bool ExtendCaps(const std::vector<StripCluster>& iClusters);
  void SewReady(const std::vector<StripCluster>& iClusters);
  void Sew(const std::vector<StripCluster>& iClusters, bool iIsRest = false);
  bool SewInto(const TopoDS_Shape& iTarget, const std::vector<StripCluster>& iClusters, TrimSewResult& oResult,
               std::vector<Bnd_Box>& oBadPlaces);
  void SewApart(const std::vector<StripCluster>& iClusters, const std::vector<Bnd_Box>& iBadPlaces, bool iIsRest);
  void LearnFromFailure(const StripCluster& iCluster, std::vector<Bnd_Box> iBadPlaces);
  Failure Describe(const StripCluster& iCluster) const;
  std::vector<Bnd_Box> FindReach(const StripCluster& iCluster) const;
  TopoDS_Shape FindSkinAround(const StripCluster& iCluster) const;
  bool IsSound(const TrimSewResult& iResult, const TopoDS_Shape& iTarget, const std::vector<StripCluster>& iClusters,
               std::vector<Bnd_Box>& oBadPlaces) const;
  std::vector<TopoDS_Shape> FindKinks(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters,
                                      const std::vector<TopoDS_Shape>& iNewFaces) const;
  int CountNewKinks(const TrimSewResult& iResult, double iRadius) const;
  bool ShutOpenings(const StripCluster& iCluster);
  bool StopAtCorner(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  void Accept(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters);
  void RenewLinks(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters);
  void RenewStrips(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters);

  bool _HasOddOnes = false, _HasSmallOnes = false;
  bool _HasLedges[2] = {false, false};  // with short edges that are concave, and convex
  bool _IsAnyHeld = false, _IsAnyFine = false, _IsAnySteep = false;
  bool _IsAnyCut = false;  // at openings, which takes longer than all else: not for small gains again
  Phase _Phase = Phase::Rounds;
  int _Cycle = 0;  // all wait for each other: 1 balls at corners wait too, 2 none does

  SharpSolid _Solid;
  RoundingTask _Task;
  RoundingProgress _Progress;
  RoundingPlan _Plan;
  const RoundingView _View;
  RolledStrips _Rolled;  // also in former rounds
  const std::unique_ptr<StripKind> _Kind;
  HoldUps _HoldUps;
  const ClusterMaker _Maker;
  TopTools_MapOfShape _Early;                    // vertices where the odd edge goes first after all
  std::optional<RoundingProgress> _BeforeParts;  // before the first strip was parted
  bool _MayPart = true;
  std::vector<Sewing> _Sewn;      // none beside edges that nobody checks
  TopTools_MapOfShape _Spoilers;  // edges of the solid given that stay sharp for the skin's sake
  std::vector<gp_Pnt> _SpoiltAt;  // places on stretches that stay sharp for its sake

  TrimSewCuts _Cuts;  // of strips in the solid as it was read
  TrimSewSurfaces _Surfaces;
  bool _IsChanged = false;         // since then
  std::vector<Bnd_Box> _Changed;   // where
  std::vector<Failure> _Failures;  // also of former rounds
};
