#pragma once

#include "round/DividedEdges.h"
#include "round/RadiusLaw.h"
#include "round/RolledStrips.h"
#include "round/RoundingPlan.h"
#include "round/RoundingProgress.h"
#include "round/SharpSolid.h"
#include "round/StripCorners.h"
#include "round/StripSplitting.h"
#include "round/StripSpots.h"

// One run of RoundEdges. Each round looks at the solid anew: balls roll along all chains, ends are told what closes them, and the
// ribbons that wait for nothing are sewn in at once. The steps stand in this order, a file for each group.
class SolidRounderRun {
 public:
  SolidRounderRun(const TopoDS_Shape& iSolid, const std::vector<EdgeToRound>& iEdges, bool iIsGainWanted = false);
  virtual ~SolidRounderRun() = default;
  // Where edges of both kinds meet, or of several radii. Unheld: strips don't wait for each other at low ledges. Coarse: none is
  // sewn with a finer tolerance for the sake of a kink. Steep: strips begin at steps below steep rims too.
  enum class Order { Usual, OddLast, ConvexLast, ConcaveLast, SmallLast, Unheld, Coarse, Steep };
  void SetOrder(Order iOrder) { _Order = iOrder; }
  std::vector<Order> FindOtherOrders() const;  // that may do better, after a run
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

 protected:
  // A cluster that couldn't be sewn, and won't be until something changes beside it.
  struct Failure {
    std::vector<TopoDS_Shape> Edges;
    std::vector<StripFinish> Ends;
    std::vector<Bnd_Box> Reach, BadPlaces;
    bool IsOf(const Failure& iOther) const;  // the same cluster
  };

  // What depends on the kind of strip. Those that end on each other at a vertex must have one size there; without it the
  // largest goes first.
  virtual bool Roll(StripChain& ioChain) const;
  virtual double SizeAt(const ChainEnd& iEnding, const std::vector<ChainEnd>& iAll) const;  // the ball's radius there
  virtual BallStation Between(const StripChain& iChain, const BallStation& iFrom, const BallStation& iTo, double iShare) const;
  virtual bool FitBall(int iVertex, gp_Vec& oCentre);
  virtual bool EndAtCorner(int) { return true; }  // instead, when the surfaces are there
  virtual TopoDS_Face MakeCorner(int iVertex, const gp_Vec& iCentre, const std::vector<TopoDS_Edge>& iEdges) const;

  bool RollAnew(StripChain& ioChain, const std::vector<RadiusPlace>& iPlaces) const;
  const VaryingRadius* FindVarying(const StripChain& iChain) const;
  std::vector<RadiusPlace> FindPlaces(const StripChain& iChain) const;  // where its radius is given; none: it has one
  BallRoller MakeRoller(const StripChain& iChain, double iRadius) const;

  bool FindCrossing(const StripChain* const (&iChains)[2], int iVertex, StripSpot (&oAt)[2], int (&oWalls)[2]) const;
  static MitreSide SideAt(const StripChain& iChain, const StripSpot& iSpot, int iWall);
  static void DropBeyond(StripChain& ioChain, int iTip, int iPatch);

  // Chains and what closes them (SolidRounder.cpp)
  void CloseSlits();
  void RunAllRounds();
  void RunRounds();
  bool RunRound();
  void ReadSolid();
  void FindChains();
  bool IsOneKindLast() const { return _Order == Order::OddLast || _Order == Order::ConvexLast || _Order == Order::ConcaveLast; }
  void LeaveOutOddOnes(std::vector<SharpChain>& ioChains);
  void LeaveOutSmallOnes(std::vector<SharpChain>& ioChains);
  std::set<int> FindAllOf(double iSign, const std::vector<SharpChain>& iChains) const;
  void AddChain(const SharpChain& iChain, double iRadius);
  void FindTips(int iChain);
  std::optional<bool> IsTurned(const StripChain& iChain) const;
  void AlignTips(StripChain& ioChain) const;
  bool IsPassed(const StripChain& iChain, int iEdge) const;
  std::vector<int> ArrangeEdges(const StripChain& iChain) const;  // in running order
  bool PassesCorner(const StripChain& iChain) const;
  bool KeepRolled(int iChain);
  void ChooseFinishes();
  void PutOffBalls();
  std::vector<StripCluster> FindClusters();
  bool IsRimInTheWay(const StripCluster& iCluster, const StripChain& iLater) const;
  bool Retry(const StripCluster& iCluster);
  bool IsToStop(int iVertex, int iEdge) const;
  bool LetStop(const StripTip& iTip);  // false where it did
  bool PartMitre(int iVertex);
  void Refuse(const StripChain& iChain);
  void RefuseAt(const StripChain& iChain, const Bnd_Box& iPlace);

  // Tight turns (SolidRounderTurns.cpp)
  virtual bool MayTurn() const { return true; }  // on the spot
  std::vector<SharpChain> PartAtTurns(const SharpChain& iChain, double iRadius);
  double RoomAt(int iEdge, double iSign, double iRadius, int& oFace) const;
  bool FitTurn(TightTurn& ioTurn, const std::set<int>& iRim) const;
  bool WidenTurns();
  bool MakeDome(const StripChain& iChain, StripCluster& ioCluster) const;
  TightTurn* FindTurn(int iVertex);
  std::vector<ChainEnd> EndingsAt(int iVertex);  // of all strips at the corner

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
  bool EndHalfway(StripChain& ioChain, int iTip) const;
  void KeepOpenEnd(const StripChain& iChain, int iTip);
  const OpenEnd* FindOpenEnd(int iVertex) const;
  bool GoOnFromOpenEnd(StripChain& ioChain, int iTip) const;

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

  // Ends (SolidRounderEnds.cpp)
  bool Make(StripCluster& ioCluster);
  static bool EndWay(StripChain& ioChain, int iTip, StripPlace iPlace);
  std::vector<StripSpot> SpotsAtCorner(const std::vector<ChainEnd>& iAll, const ChainEnd& iEnding, const gp_Vec& iCorner,
                                       double iRadius) const;
  std::optional<bool> EndAtBall(const ChainEnd& iEnding, const std::vector<StripSpot>& iSpots, double iRadius,
                                const gp_Vec& iCentre, const BallContact (&iContacts)[3], const TopoDS_Vertex (&iCorners)[3],
                                bool iIsAtTurn);
  void RefuseBall(const std::vector<ChainEnd>& iEndings, double iRadius);
  bool MakeCap(StripChain& ioChain, int iTip) const;
  std::vector<SharpSolid::EdgeWay> SidesOfCap(const StripTip& iTip) const;
  void GoOnBeyondCap(StripChain& ioChain, int iTip, SharpSolid::EdgeWay iSide) const;
  bool IsLedgeTaken(const StripCluster& iCluster, const std::vector<StripCluster>& iReady) const;
  bool RunsOut(const StripChain& iChain, int iTip) const;
  bool MakePoint(StripChain& ioChain, int iTip) const;
  bool MakeMitre(int iVertex);
  std::optional<StripPlace> PlaceOf(const StripChain& iChain, const gp_Vec& iCentre) const;
  void MakeCells(StripChain& ioChain, StripCluster& ioCluster) const;
  void AddCells(const StripFaces& iCells, double iRadius, StripCluster& ioCluster) const;
  void AddCorner(const TopoDS_Face& iFace, const std::vector<ChainEnd>& iEndings,
                 StripCluster& ioCluster) const;  // where they meet
  void TrimAtOpenings(StripChain& ioChain) const;
  StripSplitting SplitStrip(StripChain& ioChain, const std::vector<TopoDS_Face>& iTools) const;
  bool IsWhollyCut(const StripChain& iChain, const StripSplitting& iSplitting) const;
  std::set<int> FacesWithin(const BallStrip::Opening& iOpening) const;
  std::vector<TopoDS_Shape> SupportsAt(const StripChain& iChain, int iTip) const;  // of the strip's last piece there

  // Borders of a skin (SolidRounderBorders.cpp)
  struct BorderPlace {
    int Contact, Patch;
    double Length;
    gp_Vec Point;
  };
  std::optional<BorderPlace> LeaveSkin(const StripChain& iChain, int iTip, int iContact) const;
  bool MakeBorderEnd(StripChain& ioChain, int iTip, StripCluster& ioCluster) const;
  bool EndAtBorder(StripChain& ioChain, int iTip, const BorderPlace& iFirst, const BorderPlace& iSecond,
                   StripCluster& ioCluster) const;
  bool EndBesideBorder(StripChain& ioChain, int iTip, const BorderPlace& iPlace) const;
  TopoDS_Face MakeLid(const StripChain& iChain, int iTip) const;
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
  int TipAt(const ChainStep& iStep, int iWhich) const;  // of that chain
  BallStation StartAtStep(const StripChain& iChain) const;
  BallStation StationAt(const ChainStep& iStep, int iWhich, BallStation iGuess) const;
  bool EndAtStep(int iVertex);
  bool MakeStep(const ChainStep& iStep, StripCluster& ioCluster) const;

  // Narrow ways (SolidRounderStraits.cpp)
  void FindStraits();
  bool FillStrait(Strait& ioStrait) const;
  Strait* FindStrait(int iChain, int iVertex);
  bool EndAtStrait(Strait& ioStrait);
  bool MakeStrait(const Strait& iStrait, StripCluster& ioCluster) const;

  // Between strips that cross each other (SolidRounderRidges.cpp)
  std::vector<int> FindRidges() const;
  void CutClosedFaces();
  void RoundRidges();
  void RoundRidges(double iRadius);

  // Between what is in the way (SolidRounderStretches.cpp)
  struct Stretch {  // of an edge, as shares
    double From, To;
  };
  static constexpr double LeastStretch = 0.2;  // in radii: for a strip of its own
  struct Division {                            // of edges, at the ends of their stretches
    EdgeParams At;
    struct Piece {
      TopoDS_Edge Edge;
      int Number;
    };
    std::vector<Piece> WithRoom;
  };
  void GoOnWithStretches(Phase iFrom);
  bool IsSpoilt(const TopoDS_Shape& iPiece) const;
  void AddStretches(int iEdge, const std::vector<Stretch>& iStretches, Division& ioDivision) const;
  bool Divide(const Division& iDivision);
  bool ReviveStretches(bool iIsToCorners);
  bool RefuseShortStretches();
  bool FindHoldUps(const std::vector<ChainEnd>& iCorner);
  bool FindHoldUps(const StripChain& iChain, const std::vector<Bnd_Box>& iBadPlaces);
  bool PartAtHoldUps();
  bool IsPassedAt(const StripChain& iChain, int iEdge, double iRatio) const;
  void RejoinDivided();
  bool ExchangeDivided(const TrimSewResult& iResult);
  std::vector<Stretch> FindStretches(int iEdge, double iRadius, bool iIsToCorners, bool iMayGoOn = false) const;

  // Corners of four edges (SolidRounderPairs.cpp)
  bool FitPair(int iVertex);
  bool FitPair(int iVertex, const std::vector<ChainEnd>& iEndings, const std::vector<int>& iFaces, BallPair& oPair);
  bool MakePair(const BallPair& iPair, StripCluster& ioCluster) const;

  // Stops (SolidRounderStops.cpp)
  bool CutBack(int iChain, int iTip);
  TopoDS_Face MakeStop(StripChain& ioChain, int iTip) const;
  double LengthLeftAt(const StripChain& iChain, int iTip) const;
  bool MeetSection(int iEdge, const BallStation& iStation, double& ioNearest, double& oParam) const;
  int BorderBeside(int iEdge, const BallStation& iStation, int iContact) const;
  bool FindStopEdge(const StripChain& iChain, const BallStation& iStation, int& oEdge, double& oParam) const;
  struct StopLines {
    gp_Pnt Corner;  // on the sharp edge
    std::vector<std::vector<gp_Pnt>> Sides[2];
  };
  TopoDS_Face MakeStopFace(const StripChain& iChain, int iTip, const StopLines& iLines, const gp_Vec& iAt,
                           const gp_Vec& iAlong) const;
  std::optional<StopLines> TraceStop(const StripChain& iChain, const BallStation& iStation) const;
  std::vector<gp_Pnt> LineInPlane(const BallContact& iFrom, const gp_Pnt2d& iTo, const gp_Vec& iNormal, double iSlack) const;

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
  bool RunsOver(const StripChain& iChain, const StripChain& iOther) const;
  bool StopAtCorner(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  bool HasRoom(const StripChain& iChain, int iEdge, double iRatio = 0.5) const;
  int CountFits(const StripChain& iChain, int iEdge) const;
  std::optional<StripSpot> SpotBeside(const StripChain& iChain, int iEdge, double iRatio) const;
  void Accept(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters);
  void RenewLinks(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters);
  void RenewStrips(const TrimSewResult& iResult, const std::vector<StripCluster>& iClusters);

  std::vector<EdgeToRound> _Asked;
  bool _HasVarying, _IsGainWanted, _HasOddOnes = false, _HasSmallOnes = false;
  bool _HasLedges[2] = {false, false};  // with short edges that are concave, and convex
  bool _IsAnyHeld = false, _IsAnyFine = false, _IsAnySteep = false;
  bool _IsAnyCut = false;  // at openings, which takes longer than all else: not for small gains again
  Order _Order = Order::Usual;
  Phase _Phase = Phase::Rounds;
  int _Cycle = 0;  // all wait for each other: 1 balls at corners wait too, 2 none does

  SharpSolid _Solid;
  RoundingProgress _Progress;
  RoundingPlan _Plan;
  TopTools_MapOfShape _Early;  // vertices where the odd edge goes first after all
  TopTools_MapOfShape _TriedHoldUps;
  Division _HoldUps;                             // of edges where something is in the way to a corner
  std::optional<RoundingProgress> _BeforeParts;  // before the first strip was parted
  bool _MayPart = true;
  std::vector<Sewing> _Sewn;      // none beside edges that nobody checks
  TopTools_MapOfShape _Spoilers;  // edges of the solid given that stay sharp for the skin's sake
  std::vector<gp_Pnt> _SpoiltAt;  // places on stretches that stay sharp for its sake

  TrimSewCuts _Cuts;  // of strips in the solid as it was read
  TrimSewSurfaces _Surfaces;
  bool _IsChanged = false;         // since then
  std::vector<Bnd_Box> _Changed;   // where
  mutable RolledStrips _Rolled;    // also in former rounds
  std::vector<Failure> _Failures;  // also of former rounds
};
