#pragma once

#include <Bnd_Box.hxx>
#include <NCollection_DataMap.hxx>
#include <TopTools_DataMapOfShapeReal.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <array>
#include <map>
#include <memory>
#include <optional>
#include <set>

#include "cut/TrimSew.h"
#include "round/DividedEdges.h"
#include "round/RadiusLaw.h"
#include "round/RolledStrips.h"
#include "round/SharpChain.h"
#include "round/SolidRounder.h"
#include "round/StepFillet.h"
#include "round/StripCorners.h"
#include "round/StripSplitting.h"
#include "round/StripSpots.h"

// A flat face that would close a skin at the end of a strip, as far as the strip changes it.
struct MissingFace {
  gp_Vec At, Area;
};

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
  enum class Finish {
    Ball,    // the ball's own sphere, where three ribbons of one radius meet
    Cap,     // on the surface of the face that the edge runs into
    Mitre,   // on the ribbon of another edge, where a third edge stays sharp
    Point,   // at the edge's own end, where its faces run into one
    Step,    // where a step becomes too low for it and the one beside it: both end at one section there
    Strait,  // where the ball fills the way to the next strip: a full round goes on from there
    Border,  // where the skin does
    Joint,   // at the strip that was made up to there before
    Stop     // a flat face across, from which the edge goes on sharp
  };
  struct BorderStop {  // where one contact alone comes to the border of a skin: a flat face closes the strip until that is sewn
    int Leaving;
    BallContact On[2] = {};
    gp_Vec At = {}, Normal = {};
  };
  struct Tip {
    int Vertex = 0, Edge = -1;
    Finish How = Finish::Stop;
    int Cap = -1;  // the face
    StripEnd End;
    bool IsBad = false;      // can't be closed like this
    bool IsShort = false;    // the strip ends before what shall close it
    bool IsRisky = false;    // a stop where the edge has nearly faded out, or next to other strips
    bool IsHalfway = false;  // a stop from which another strip goes on later
    std::optional<BorderStop> Beside = {};
  };
  struct Chain {
    SharpChain Of;
    double Radius = 0;
    int Start = -1;  // the edge from which the ball rolled
    bool IsClosed = false, IsWaiting = false, IsRefused = false;
    BallStrip Way;
    std::vector<StripSurface> Surfaces;
    Tip Tips[2];
    StripFaces Cells;
  };
  struct Ending {
    int Chain, Tip, Edge;
  };
  struct Step {      // too low for two strips: at a vertex where it fades out, or as a whole
    int Vertex = 0;  // 0: as a whole
    int Chains[2];   // the convex one first
    LowStep Shape;
    std::optional<StepBalls> End;  // where both strips go on
  };
  // A part of a rim where one wall turns as tightly as the ball, or tighter: that doesn't roll through. Where it fits exactly
  // it turns on the spot and leaves a piece of itself.
  struct TightTurn {
    std::vector<int> Edges, Faces;  // of the rim, and beside them
    int Ends[2] = {0, 0};           // vertices of the rim
    BallContact On[3];              // the floor, and the walls that meet here
    gp_Vec Centre;
    double Radius = 0, Sign = 1, Share = 1;  // how much of the ball's radius the wall has
    bool IsExact = false;
    TopoDS_Edge Arc = {};  // on the faces, in a cluster
  };
  struct Strait {  // between two chains of one kind, that narrows towards a face which both run into
    int Vertices[2], Chains[2], Cap;
    BallContact On[3];  // of the ball that fills it: both walls, and the floor between them
    gp_Vec Centre;
    TopoDS_Vertex Corners[3] = {};
  };
  struct BallPair {  // where four edges of one kind meet: each in touch with three faces, two of them with both
    gp_Vec Centres[2];
    bool IsOne;                   // in touch with all four
    BallContact On[2][2];         // by ball, on the common faces
    TopoDS_Vertex Corners[2][2];  // there
    std::vector<Ending> Strips[2];
  };
  struct NewCell {
    TopoDS_Shape Cell;
    std::vector<TopoDS_Shape> Supports;
    int Wall = 0;
  };
  struct Cluster {  // chains that share corners, and stand and fall together
    std::vector<int> Chains;
    std::vector<TopoDS_Face> Faces, Stops;
    std::vector<TopoDS_Face> Lids;  // that aren't there in the end
    std::vector<NewCell> New;
    std::vector<TrimSewOptions::BorderCurve> Curves;
    double Change = 0, Slack = 0;  // of the solid's volume
    std::vector<MissingFace> Missing;
    bool IsTrial = false;  // a low step as a whole: else its edges are rounded each for itself
  };

  // A cluster that couldn't be sewn, and won't be until something changes beside it.
  struct Failure {
    std::vector<TopoDS_Shape> Edges;
    std::vector<Finish> Ends;
    std::vector<Bnd_Box> Reach, BadPlaces;
    bool IsOf(const Failure& iOther) const;  // the same cluster
  };

  // What depends on the kind of strip. Those that end on each other at a vertex must have one size there; without it the
  // largest goes first.
  virtual bool Roll(Chain& ioChain) const;
  virtual double SizeAt(const Ending& iEnding, const std::vector<Ending>& iAll) const;  // the ball's radius there
  virtual BallStation Between(const Chain& iChain, const BallStation& iFrom, const BallStation& iTo, double iShare) const;
  virtual bool FitBall(int iVertex, gp_Vec& oCentre);
  virtual bool EndAtCorner(int) { return true; }  // instead, when the surfaces are there
  virtual TopoDS_Face MakeCorner(int iVertex, const gp_Vec& iCentre, const std::vector<TopoDS_Edge>& iEdges) const;

  bool RollAnew(Chain& ioChain, const std::vector<RadiusPlace>& iPlaces) const;
  const VaryingRadius* FindVarying(const Chain& iChain) const;
  std::vector<RadiusPlace> FindPlaces(const Chain& iChain) const;  // where its radius is given; none: it has one
  BallRoller MakeRoller(const Chain& iChain, double iRadius) const;

  bool FindCrossing(const Chain* const (&iChains)[2], int iVertex, StripSpot (&oAt)[2], int (&oWalls)[2]) const;
  static MitreSide SideAt(const Chain& iChain, const StripSpot& iSpot, int iWall);
  static void DropBeyond(Chain& ioChain, int iTip, int iPatch);
  gp_Vec PointOf(int iVertex) const;
  std::vector<TopoDS_Shape> OriginsOf(
      const TopoDS_Shape& iCell) const;  // in the solid given; the cell itself where it is as it was

  // Chains and what closes them (SolidRounder.cpp)
  void CloseSlits();
  void RunAllRounds();
  void RunRounds();
  bool RunRound();
  void ReadSolid();
  void FindChains();
  bool IsOneKindLast() const { return _Order == Order::OddLast || _Order == Order::ConvexLast || _Order == Order::ConcaveLast; }
  double RadiusOf(int iEdge) const;  // that it was asked for with, else 0
  void LeaveOutOddOnes(std::vector<SharpChain>& ioChains);
  void LeaveOutSmallOnes(std::vector<SharpChain>& ioChains);
  std::set<int> FindAllOf(double iSign, const std::vector<SharpChain>& iChains) const;
  void AddChain(const SharpChain& iChain, double iRadius);
  void FindTips(int iChain);
  std::optional<bool> IsTurned(const Chain& iChain) const;
  void AlignTips(Chain& ioChain) const;
  bool IsPassed(const Chain& iChain, int iEdge) const;
  std::vector<int> ArrangeEdges(const Chain& iChain) const;  // in running order
  bool PassesCorner(const Chain& iChain) const;
  bool KeepRolled(int iChain);
  void ChooseFinishes();
  void PutOffBalls();
  std::vector<Cluster> FindClusters();
  bool IsRimInTheWay(const Cluster& iCluster, const Chain& iLater) const;
  bool Retry(const Cluster& iCluster);
  bool IsMarked(const TopTools_MapOfShape& iMarks, const Chain& iChain) const;
  bool Mark(TopTools_MapOfShape& ioMarks, const Chain& iChain) const;  // false where it was
  bool IsToStop(int iVertex, int iEdge) const;
  bool LetStop(const Tip& iTip);  // false where it did
  bool PartMitre(int iVertex);
  void Refuse(const Chain& iChain);
  void RefuseAt(const Chain& iChain, const Bnd_Box& iPlace);
  bool IsSharp(int iEdge) const;  // between two faces
  double LengthOf(int iEdge) const;
  double LengthOf(const Chain& iChain) const;

  // Tight turns (SolidRounderTurns.cpp)
  virtual bool MayTurn() const { return true; }  // on the spot
  std::vector<SharpChain> PartAtTurns(const SharpChain& iChain, double iRadius);
  double RoomAt(int iEdge, double iSign, double iRadius, int& oFace) const;
  bool IsFree(int iFace) const;
  bool FitTurn(TightTurn& ioTurn, const std::set<int>& iRim) const;
  bool WidenTurns();
  bool MakeDome(const Chain& iChain, Cluster& ioCluster) const;
  TightTurn* FindTurn(int iVertex);
  std::vector<Ending> EndingsAt(int iVertex);  // of all strips at the corner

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
  struct OpenEnd {  // of a strip, at a stop
    gp_Vec Corner;  // on the sharp edge
    BallStation Ball;
    bool IsHalfway;  // the rest has to come
  };
  struct Progress {  // all that rounds leave to the next ones
    TopoDS_Shape Solid;
    TopTools_DataMapOfShapeReal Radii;
    TopTools_MapOfShape Refused, Shut, TriedSteps, Long, Narrow, Safe, Unmitred;
    TopTools_DataMapOfShapeListOfShape Stops;
    std::vector<RoundedSolid::Link> Links;
    std::vector<RoundedSolid::Strip> Strips;
    std::vector<OpenEnd> OpenEnds;
    TopTools_MapOfShape EdgesOfSteps, FacesAtSteps;
    bool AreStepsRevived;
    std::vector<gp_Pnt> DividedAt;
  };
  Progress Remember() const;
  void GoBackTo(const Progress& iProgress);
  bool PartStrip();
  bool EndHalfway(Chain& ioChain, int iTip) const;
  void KeepOpenEnd(const Chain& iChain, int iTip);
  const OpenEnd* FindOpenEnd(int iVertex) const;
  bool GoOnFromOpenEnd(Chain& ioChain, int iTip) const;

  // Strips that spoil the skin (SolidRounderFaults.cpp)
  struct SewnCluster {
    std::vector<TopoDS_Edge> Edges;
    std::vector<TopoDS_Face> Faces;
    double Radius;
    Bnd_Box Box;  // round all that it may be blamed for
  };
  enum class Phase { Rounds, Ridges, StretchesToCorners, Stretches };
  struct Sewing {
    Progress Before;
    std::vector<SewnCluster> Clusters;
    Phase Of;
  };
  void KeepWayBack(const std::vector<Cluster>& iClusters);
  struct Blame {
    std::size_t Sewing;
    const SewnCluster* Of = nullptr;
  };
  Blame FindBlame(const gp_Pnt& iPlace) const;
  std::vector<TopoDS_Edge> FindEdgesToBlame(const SewnCluster& iCluster, const gp_Pnt& iPlace) const;
  bool GoBackBefore(const std::vector<gp_Pnt>& iFaults);

  // Ends (SolidRounderEnds.cpp)
  bool Make(Cluster& ioCluster);
  static bool EndWay(Chain& ioChain, int iTip, StripPlace iPlace);
  std::vector<StripSpot> SpotsAtCorner(const std::vector<Ending>& iAll, const Ending& iEnding, const gp_Vec& iCorner,
                                       double iRadius) const;
  std::optional<bool> EndAtBall(const Ending& iEnding, const std::vector<StripSpot>& iSpots, double iRadius,
                                const gp_Vec& iCentre, const BallContact (&iContacts)[3], const TopoDS_Vertex (&iCorners)[3],
                                bool iIsAtTurn);
  void RefuseBall(const std::vector<Ending>& iEndings, double iRadius);
  bool MakeCap(Chain& ioChain, int iTip) const;
  struct CapSide {
    int Edge, Vertex;  // its other end
    gp_Vec Way;        // to there
  };
  std::vector<CapSide> SidesOfCap(const Tip& iTip) const;
  CapSide SideAlong(int iEdge, int iFrom) const;
  void GoOnBeyondCap(Chain& ioChain, int iTip, CapSide iSide) const;
  bool IsLedgeTaken(const Cluster& iCluster, const std::vector<Cluster>& iReady) const;
  bool RunsOut(const Chain& iChain, int iTip) const;
  bool MakePoint(Chain& ioChain, int iTip) const;
  std::vector<int> CapsOf(const Tip& iTip) const;
  gp_Pnt2d PlaceOfVertex(int iVertex, int iFace) const;
  bool MakeMitre(int iVertex);
  std::optional<StripPlace> PlaceOf(const Chain& iChain, const gp_Vec& iCentre) const;
  void MakeCells(Chain& ioChain, Cluster& ioCluster) const;
  void AddCells(const StripFaces& iCells, double iRadius, Cluster& ioCluster) const;
  void AddCorner(const TopoDS_Face& iFace, const std::vector<Ending>& iEndings, Cluster& ioCluster) const;  // where they meet
  void TrimAtOpenings(Chain& ioChain) const;
  StripSplitting SplitStrip(Chain& ioChain, const std::vector<TopoDS_Face>& iTools) const;
  bool IsWhollyCut(const Chain& iChain, const StripSplitting& iSplitting) const;
  std::set<int> FacesWithin(const BallStrip::Opening& iOpening) const;
  std::vector<TopoDS_Shape> SupportsAt(const Chain& iChain, int iTip) const;  // of the strip's last piece there

  // Borders of a skin (SolidRounderBorders.cpp)
  struct BorderPlace {
    int Contact, Patch;
    double Length;
    gp_Vec Point;
  };
  bool IsAtBorder(int iVertex) const;
  std::optional<BorderPlace> LeaveSkin(const Chain& iChain, int iTip, int iContact) const;
  bool MakeBorderEnd(Chain& ioChain, int iTip, Cluster& ioCluster) const;
  bool EndAtBorder(Chain& ioChain, int iTip, const BorderPlace& iFirst, const BorderPlace& iSecond, Cluster& ioCluster) const;
  bool EndBesideBorder(Chain& ioChain, int iTip, const BorderPlace& iPlace) const;
  TopoDS_Face MakeLid(const Chain& iChain, int iTip) const;
  TrimSewResult WithoutLids(const TrimSewResult& iResult, const std::vector<Cluster>& iClusters) const;

  // Low steps (SolidRounderSteps.cpp)
  struct Rim {
    std::vector<StepEdge> Edges;  // walls on the left
    int Start, End;               // vertices
  };
  Rim ReadRim(const Chain& iChain, bool iIsTurned) const;
  std::vector<Step> FindSteps();  // those that fade out; answers the ones to be rounded as a whole
  std::optional<Step> FindStepOf(int iChain) const;
  bool UsesUpWall(const Chain& iChain) const;
  bool ReadStep(const int (&iChains)[2], bool iIsTurned, Step& ioStep) const;
  bool RoundSteps(const std::vector<Step>& iSteps);
  bool ReviveSteps();
  int TipAt(const Step& iStep, int iWhich) const;  // of that chain
  BallStation StartAtStep(const Chain& iChain) const;
  BallStation StationAt(const Step& iStep, int iWhich, BallStation iGuess) const;
  bool EndAtStep(int iVertex);
  bool MakeStep(const Step& iStep, Cluster& ioCluster) const;

  // Narrow ways (SolidRounderStraits.cpp)
  void FindStraits();
  bool FillStrait(Strait& ioStrait) const;
  Strait* FindStrait(int iChain, int iVertex);
  bool EndAtStrait(Strait& ioStrait);
  bool MakeStrait(const Strait& iStrait, Cluster& ioCluster) const;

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
  bool FindHoldUps(const std::vector<Ending>& iCorner);
  bool FindHoldUps(const Chain& iChain, const std::vector<Bnd_Box>& iBadPlaces);
  bool PartAtHoldUps();
  bool IsPassedAt(const Chain& iChain, int iEdge, double iRatio) const;
  void RejoinDivided();
  bool ExchangeDivided(const TrimSewResult& iResult);
  std::vector<Stretch> FindStretches(int iEdge, double iRadius, bool iIsToCorners, bool iMayGoOn = false) const;

  // Corners of four edges (SolidRounderPairs.cpp)
  bool FitPair(int iVertex);
  bool FitPair(int iVertex, const std::vector<Ending>& iEndings, const std::vector<int>& iFaces, BallPair& oPair);
  bool MakePair(const BallPair& iPair, Cluster& ioCluster) const;

  // Stops (SolidRounderStops.cpp)
  bool CutBack(int iChain, int iTip);
  TopoDS_Face MakeStop(Chain& ioChain, int iTip) const;
  double LengthLeftAt(const Chain& iChain, int iTip) const;
  bool MeetSection(int iEdge, const BallStation& iStation, double& ioNearest, double& oParam) const;
  std::vector<int> EdgesBetween(int iFace, int iOther) const;
  int BorderOn(int iEdge, int iFace) const;
  int BorderBeside(int iEdge, const BallStation& iStation, int iContact) const;
  bool FindStopEdge(const Chain& iChain, const BallStation& iStation, int& oEdge, double& oParam) const;
  struct StopLines {
    gp_Pnt Corner;  // on the sharp edge
    std::vector<std::vector<gp_Pnt>> Sides[2];
  };
  TopoDS_Face MakeStopFace(const Chain& iChain, int iTip, const StopLines& iLines, const gp_Vec& iAt, const gp_Vec& iAlong) const;
  std::optional<StopLines> TraceStop(const Chain& iChain, const BallStation& iStation) const;
  std::vector<gp_Pnt> LineInPlane(const BallContact& iFrom, const gp_Pnt2d& iTo, const gp_Vec& iNormal, double iSlack) const;

  // Sewing (SolidRounderSew.cpp)
  bool JoinCaps(const std::vector<Cluster>& iClusters);
  bool ExtendCaps(const std::vector<Cluster>& iClusters);
  void SewReady(const std::vector<Cluster>& iClusters);
  void Sew(const std::vector<Cluster>& iClusters, bool iIsRest = false);
  bool SewInto(const TopoDS_Shape& iTarget, const std::vector<Cluster>& iClusters, TrimSewResult& oResult,
               std::vector<Bnd_Box>& oBadPlaces);
  void SewApart(const std::vector<Cluster>& iClusters, const std::vector<Bnd_Box>& iBadPlaces, bool iIsRest);
  void LearnFromFailure(const Cluster& iCluster, std::vector<Bnd_Box> iBadPlaces);
  Failure Describe(const Cluster& iCluster) const;
  std::vector<Bnd_Box> FindReach(const Cluster& iCluster) const;
  TopoDS_Shape FindSkinAround(const Cluster& iCluster) const;
  const Bnd_Box& BoxOfFace(const TopoDS_Shape& iFace) const;
  bool IsSound(const TrimSewResult& iResult, const TopoDS_Shape& iTarget, const std::vector<Cluster>& iClusters,
               std::vector<Bnd_Box>& oBadPlaces) const;
  std::vector<TopoDS_Shape> FindKinks(const TrimSewResult& iResult, const std::vector<Cluster>& iClusters,
                                      const std::vector<TopoDS_Shape>& iNewFaces) const;
  int CountNewKinks(const TrimSewResult& iResult, double iRadius) const;
  bool ShutOpenings(const Cluster& iCluster);
  bool RunsOver(const Chain& iChain, const Chain& iOther) const;
  bool StopAtCorner(const Cluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces);
  bool HasRoom(const Chain& iChain, int iEdge, double iRatio = 0.5) const;
  bool IsBallFree(const gp_Vec& iCentre, double iRadius) const;  // of all faces
  int CountFits(const Chain& iChain, int iEdge) const;
  std::optional<StripSpot> SpotBeside(const Chain& iChain, int iEdge, double iRatio) const;
  void Accept(const TrimSewResult& iResult, const std::vector<Cluster>& iClusters);
  void RenewLinks(const TrimSewResult& iResult, const std::vector<Cluster>& iClusters);
  void RenewStrips(const TrimSewResult& iResult, const std::vector<Cluster>& iClusters);

  TopoDS_Shape _Solid;
  std::vector<EdgeToRound> _Asked;
  bool _HasVarying, _IsGainWanted, _HasOddOnes = false, _HasSmallOnes = false;
  bool _HasLedges[2] = {false, false};  // with short edges that are concave, and convex
  bool _IsAnyHeld = false, _IsAnyFine = false, _IsAnySteep = false;
  bool _IsAnyCut = false;  // at openings, which takes longer than all else: not for small gains again
  Order _Order = Order::Usual;
  TopTools_DataMapOfShapeReal _Radii;  // of the edges still to round
  TopTools_MapOfShape _Refused;
  TopTools_MapOfShape _Shut;                         // edges whose strips end at openings: past them they couldn't be sewn
  TopTools_MapOfShape _TriedSteps;                   // by the first edge of the convex chain
  TopTools_MapOfShape _EdgesOfSteps, _FacesAtSteps;  // that were tried, as they were then
  bool _AreStepsRevived = false;
  // Marks on chains, by their edges: whose strips go on farther beyond their ends, which keep to the faces beside them, and whose
  // stops aren't risky.
  TopTools_MapOfShape _Long, _Narrow, _Safe;
  TopTools_MapOfShape _Unmitred;              // vertices where two strips can't end on each other
  TopTools_MapOfShape _Early;                 // vertices where the odd edge goes first after all
  TopTools_DataMapOfShapeListOfShape _Stops;  // edges, with the vertices before which their strips stop
  std::vector<RoundedSolid::Link> _Links;
  std::vector<RoundedSolid::Strip> _Strips;
  // By face, the balls that were looked at, and whether it reaches into them: most come again in the next round.
  mutable NCollection_DataMap<TopoDS_Shape, std::map<std::array<double, 4>, bool>, TopTools_ShapeMapHasher> _Balls;
  std::vector<gp_Pnt> _DividedAt;  // places on edges
  TopTools_MapOfShape _TriedHoldUps;
  std::vector<OpenEnd> _OpenEnds;
  std::optional<Progress> _BeforeParts;  // before the first strip was parted
  bool _MayPart = true;
  std::vector<Sewing> _Sewn;      // none beside edges that nobody checks
  TopTools_MapOfShape _Spoilers;  // edges of the solid given that stay sharp for the skin's sake
  Phase _Phase = Phase::Rounds;
  std::vector<gp_Pnt> _SpoiltAt;  // places on stretches that stay sharp for its sake

  // Of the solid as it is now
  std::shared_ptr<const FaceNet> _Net;
  TopTools_IndexedMapOfShape _Vertices;
  std::vector<std::vector<int>> _EdgesAt;                                                    // by vertex
  mutable NCollection_DataMap<TopoDS_Shape, Bnd_Box, TopTools_ShapeMapHasher> _BoxesOfSewn;  // of faces that came since
  mutable std::vector<double> _Lengths;  // by edge, measured when asked for; else 0
  std::vector<double> _Signs;            // by edge, of its chain; 0 without one
  std::vector<int> _Dead;                // sharp edges at each vertex that stay
  std::vector<Chain> _Chains;
  std::map<int, std::vector<Ending>> _Endings;  // by vertex
  std::map<int, Step> _Steps;                   // by vertex
  std::vector<TightTurn> _Turns;
  std::vector<Strait> _Straits;
  std::map<int, BallPair> _Pairs;         // by vertex
  Division _HoldUps;                      // of edges where something is in the way to a corner
  std::set<std::pair<int, int>> _CutOff;  // vertex and edge, where the ball has room no farther
  TrimSewCuts _Cuts;                      // of strips in it
  TrimSewSurfaces _Surfaces;
  bool _IsChanged = false;         // since this was read
  std::vector<Bnd_Box> _Changed;   // where
  mutable RolledStrips _Rolled;    // also in former rounds
  std::vector<Failure> _Failures;  // also of former rounds
  int _Cycle = 0;                  // all wait for each other: 1 balls at corners wait too, 2 none does
};
