#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "judge/MeshedSkin.h"
#include "offset/FreePlaces.h"

// Finds the edges of a moved skin by following them, from where an old edge comes to lie, or from the border of what is free, to
// the next corner and on along all that leave it. A sheet is what FreePlaces calls so; a corner is where a third one comes near,
// or where a sheet goes over smoothly into the next one.
class SkinTracer {
 public:
  // Over ridges faces run on until they meet. Or a ball rolls round those so sharp that they would go far, or round all of them.
  enum class RoundCorners { None, Sharp, All };
  // Round the ridges given a ball rolls in any case, and always round those that such ones meet. With more detail, below 1, short
  // edges are found, but faces that all but touch are told apart less well.
  SkinTracer(const ZorBody* iSolid, const FaceMoves& iMoves, RoundCorners iRound, double iDetail,
             const std::set<int>& iRolled = {});
  MovedFacesResult Run();
  // Ridges over which faces ran on so far that they took skin from others.
  const std::set<int>& GetTakingRidges() const { return _Taking; }
  const std::set<int>& GetRidgesTakingMuch() const { return _TakingMuch; }  // not only a little at corners
  // After a failure, those over which faces may hide where an edge goes on.
  const std::set<int>& GetHidingRidges() const { return _Hiding; }
  // After a failure beside the face round a ridge, that one and all that hang together with it.
  std::set<int> FindFailedRidges() const;
  // SkinTracerKnown.cpp: begins with the edges of a skin that was settled as a whole, in which some faces may be wrong.
  void Adopt(const MovedSkin& iKnown, const std::set<int>& iDoubtful);
  bool HasRoundings() const { return !_Roundings.OfEdges.empty(); }
  bool IsClosed() const { return !_Reason; }  // all edges have been found, whatever became of them
  bool IsTooLong() const { return _Steps > _MostSteps; }
  int GetSteps() const { return _Steps; }

 private:
  // What an edge runs along: two sheets that cross each other, or touch each other along an old edge.
  struct Course {
    int Sheets[2];
    int Smooth = -1;
    bool operator==(const Course&) const = default;
  };
  struct Spot {
    gp_XYZ Point, Along;
    gp_XYZ Normals[2];
    gp_XY Places[2];
    double Param = 0;  // on the old edge that it follows; in the end, on its own
  };
  struct Exit {
    Course Way;
    Spot First;
    int Sides[2];  // of the way on which its sheets lie: 1 left, seen from out of the matter
    int Path = -1;
  };
  struct Node {
    gp_XYZ Point;
    std::vector<int> Sheets;
    std::vector<Exit> Exits;
    int Known = -1;  // the corner of the settled skin, where all its edges are known
  };
  struct Path {
    int Nodes[2];
    Course Way;
    int Sides[2];
    std::vector<Spot> Spots;  // none when it has been replaced
    int Known = -1;           // the edge of the settled skin that goes on as it is
  };
  struct Loop {
    std::vector<std::pair<int, bool>> Uses;  // of paths, forward or not
    std::vector<gp_XY> Outline;              // in the parameters of the sheet
    gp_XY Low, High;                         // its box
    double Area = 0;                         // below 0 for a hole
  };
  using Outlines = std::map<int, std::vector<Loop>>;  // of each sheet

  // SkinTracerRoundings.cpp
  static std::vector<int> FindRidges(const MovedSkin& iSkin, double iTowards);
  static bool IsSharp(const MovedSkin& iSkin, int iRidge);
  static bool EndsAtJoints(const MovedSkin& iSkin, const std::vector<int>& iRidges, int iRidge);
  static void JoinTouching(MovedSkin& ioSkin);
  static SkinRoundings AddRoundings(MovedSkin& ioSkin, RoundCorners iRound, const std::set<int>& iRolled);

  // SkinTracer.cpp: places on edges.
  std::vector<int> FindLines() const;
  bool IsTurned(const Course& iWay) const;
  bool CrossesAtJoint(const Course& iWay) const;
  bool Settle(const Course& iWay, Spot& ioSpot, const gp_XYZ& iThrough, const gp_XYZ& iAlong) const;
  gp_XYZ Across(const Spot& iSpot, int iSide) const { return iSpot.Normals[iSide] ^ iSpot.Along; }
  FreePlaces::Answer Find(int iSheet, const gp_XYZ& iPoint) const;  // the point needs to be near the sheet only
  bool IsFree(int iSheet, const gp_XYZ& iPoint) const { return Find(iSheet, iPoint).IsFree; }
  double FindAside(const Course& iWay, const Spot& iSpot) const;
  bool IsFollowed(int iEdge, int iEnd) const;
  bool HasPassedEnd(const Course& iWay, const Spot& iSpot) const;
  bool GoesOnSmoothly(const Course& iWay, const Spot& iSpot) const;
  bool FindSides(const Course& iWay, const Spot& iSpot, int (&oSides)[2]) const;
  bool HoldsAt(const Course& iWay, const Spot& iSpot, const int (&iSides)[2]) const;

  // SkinTracerCorners.cpp
  bool Meet(const std::vector<int>& iSheets, const std::vector<int>& iSmooth, gp_XYZ& ioPoint, double iMiss) const;
  std::vector<int> FindSheetsAt(const gp_XYZ& iPoint, double iWithin) const;
  bool IsBesideWall(int iEdge, const gp_XYZ& iPoint, double iWithin) const;
  double FindRatio(int iEdge, const gp_XYZ& iPoint) const;
  double FindBend(int iEdge, double iRatio) const;
  bool FadesAt(int iEdge, const gp_XYZ& iPoint) const;
  bool FadesUpTo(int iEdge, const gp_XYZ& iPoint, double iRatio) const;
  gp_XYZ FindCornerBeside(int iVertex, const gp_XYZ& iMoved) const;
  // Also sharp ones whose faces touch each other there, if wanted.
  std::vector<int> FindSmoothAt(const std::vector<int>& iSheets, const gp_XYZ& iPoint, double iWithin,
                                bool iMayFade = false) const;
  std::vector<gp_XYZ> FindFadingEnds(const Course& iWay, const Spot& iLast) const;
  std::vector<gp_XYZ> FindEnds(const Course& iWay, const Spot& iLast, const gp_XYZ* iFrom, double iGone) const;
  static bool AreSheetsClosed(const Node& iNode);
  bool LookAgain(int iNode, int iExit);
  bool IsClosed(const Node& iNode, const Course& iWay, const Spot& iLast, const int (&iSides)[2]) const;
  bool HoldPoint(const std::vector<int>& iSheets, const std::vector<int>& iSmooth, const gp_XYZ& iPoint) const;
  Node MakeNode(const gp_XYZ& iPoint) const;
  int FindNode(const Course& iWay, const Spot& iLast, const int (&iSides)[2], const gp_XYZ* iFrom, double iGone);
  bool IsBesideSmooth(const Course& iWay, const Spot& iSpot) const;
  void AddExit(Node& ioNode, const Course& iWay, const gp_XYZ& iAlong, double iAside) const;
  struct Ring;
  const std::vector<double>& MeasureRound(int iSheet, const gp_XYZ& iCorner, double iAside, Ring& ioRing) const;
  std::vector<gp_XYZ> FindCrossings(int iFirst, int iSecond, const gp_XYZ& iCorner, double iAside, Ring& ioRing) const;
  void FindExits(Node& ioNode, double iAside) const;
  void LeaveOutSeeming(Node& ioNode) const;
  enum { Taken = -1, Missing = -2 };
  int FindExitBack(int iNode, const Course& iWay, const Spot& iLast, const int (&iSides)[2]);

  // SkinTracerWays.cpp: from corner to corner.
  double FindRoom(const Course& iWay, const gp_XYZ& iPoint, double iLeast) const;
  int FindNodeBetween(const Course& iWay, const Spot& iFrom, const Spot& iTo) const;
  enum { NoCorner = -1, BackAtStart = -2 };
  int Follow(const Course& iWay, const int (&iSides)[2], std::vector<Spot>& ioSpots, const gp_XYZ* iStart, const gp_XYZ* iFrom,
             double iLeastRoom);
  bool FollowExit(int iNode, int iExit);
  bool FollowExit(int iNode, int iExit, double iLeastRoom);
  bool ReplaceLonger(const Path& iPath, int iNumber);
  bool JoinTwin(int iNode, const Path& iPath);
  bool IsKnown(const Course& iWay, const gp_XYZ& iPoint) const;
  void Start(const Course& iWay, const Spot& iSpot);
  void NoteHiding(const Course& iWay, const Spot& iSpot, const int (&iSides)[2]);
  void FollowAllExits();
  void AddRing(const Course& iWay, const int (&iSides)[2], std::vector<Spot> iSpots);
  void StartAtEdge(int iEdge);
  void StartBeside(int iSheet, const gp_XYZ& iPoint);
  struct OldPlace {  // of a face, where it comes to lie
    int Sheet;
    gp_XYZ Point;
    gp_XY At;
    bool IsCovered = false;  // as the outlines were
  };
  std::vector<OldPlace> SpreadMovedPlaces(const MeshedSkin& iOld) const;
  bool StartWhereMissing(const MeshedSkin& iOld, std::vector<OldPlace>& ioPlaces, Outlines& ioOutlines);
  void StartAllMissing();
  void FindTaking(const MeshedSkin& iOld, const OldPlace& iPlace);
  void FindTakingAtCorners(const MeshedSkin& iOld);

  // SkinTracerKnown.cpp
  struct KnownEdges {  // by their numbers in the settled skin
    std::map<int, int> Paths;
    std::map<int, std::vector<int>> AtVertices;  // also those without a path
  };
  bool StayWhereTouching(const Course& iWay, Spot& ioSpot, const gp_XYZ& iAlong) const;
  std::optional<Path> ReadKnown(const MovedSkin& iKnown, int iEdge) const;
  bool IsWrongAt(const Path& iPath, const Spot& iSpot, bool iIsStrict) const;
  Exit ExitOf(int iPath, int iEnd) const;
  void ReadKnownEdges(const MovedSkin& iKnown, const std::set<int>& iDoubtful, KnownEdges& oEdges);
  std::optional<Node> MakeKnownNode(const MovedSkin& iKnown, int iVertex, const KnownEdges& iEdges) const;
  std::optional<Node> MakeNodeWith(const std::vector<Exit>& iKnown, const gp_XYZ& iPoint) const;
  bool IsWrong(const Path& iPath, bool iIsStrict);
  enum class FarRuns { None, AsKnown, New };
  FarRuns FindFarRuns();

  // SkinTracerShape.cpp: the result.
  struct Use;
  std::map<int, std::vector<Use>> FindUses() const;
  std::optional<Loop> FindLoop(int iSheet, std::vector<Use>& ioUses, Use& ioFirst);
  void DropSeeming();
  std::optional<Outlines> FindOutlines();
  bool IsWithin(int iSheet, const Loop& iLoop, const gp_XY& iPlace) const;
  bool IsDot(const Path& iPath) const;
  gp_XYZ FindMovedWay(int iSmooth, const Spot& iSpot) const;
  void EndAtCorners(Path& ioPath) const;
  MovedVertex MakeVertex(const Node& iNode) const;
  std::optional<MovedEdge> MakeEdge(const Path& iPath) const;
  std::vector<TopoDS_Shape> FindOriginsOfEdge(const Course& iWay) const;
  MovedEdge TakeKnown(const Path& iPath) const;
  MovedSide& LayOnSheet(int iSheet, int iPath);
  void AddLoop(int iSheet, const Loop& iLoop, int iFace);
  bool MakeFaces(const Outlines& iOutlines);
  std::vector<std::vector<TopoDS_Shape>> FindOriginsOfFaces() const;
  MovedFacesResult Build();

  const ZorBody& _Solid;
  MovedSkin _Skin;  // as it was
  const SkinRoundings _Roundings;
  const double _Beside;  // by which points are taken from an edge into its faces; what is smaller doesn't count
  const FreePlaces _Free;
  const std::vector<int> _Lines;          // for each smooth edge the first one on the same line between the same sheets
  std::map<int, std::vector<int>> _More;  // for such a first one the others
  std::vector<Node> _Nodes;
  std::vector<Path> _Paths;
  const char* _Reason = nullptr;       // of a failure
  int _Steps = 0, _MostSteps = 60000;  // a second or two
  const MovedSkin* _Known = nullptr;   // the one whose edges were taken over
  std::set<int> _Taking, _TakingMuch;  // ridges
  std::set<int> _Hiding;               // those beside the last edge that led nowhere
  std::optional<Course> _Lost;         // that edge
  std::vector<MovedFace> _Faces;       // of the result, like the next ones
  std::vector<int> _SheetsOfFaces;
  std::vector<MovedEdge> _Edges;  // one for each path
  std::vector<MovedVertex> _Vertices;
};
