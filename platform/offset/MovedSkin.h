#pragma once

#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <array>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "offset/MovedFaces.h"
#include "offset/MovedSheet.h"

// An edge on one of its faces. Ratios run from 0 to 1 along the edge's curve in space.
struct MovedSide {
  int Face = -1;
  Handle(Geom2d_Curve) Curve;
  double First = 0, Last = 1;
  bool IsTurned = false;
  gp_XY At(double iRatio) const { return Curve->Value(First + (Last - First) * (IsTurned ? 1 - iRatio : iRatio)).XY(); }
};

// In parameters, over a range.
Handle(Geom2d_Curve) LineBetween(const gp_XY& iFirst, const gp_XY& iLast, double iLow, double iHigh);
Handle(Geom2d_Curve) ThroughPlaces(const std::vector<gp_XY>& iPlaces, const std::vector<double>& iParams);

struct MovedUse {
  int Edge;
  bool IsForward;
};

struct MovedFace {
  MovedSheet Sheet;
  std::vector<std::vector<MovedUse>> Loops;  // as on the surface seen along Su x Sv
  bool IsDead = false;
  bool IsVanishing = false;    // curved more than the offset allows all over: it has to go with its borders
  bool IsTightInPart = false;  // curved so in some places only
  bool IsRecognised = false;   // an elementary surface took the place of its spline
  double Deviation = 0;        // from that spline
  bool IsTurned = false;       // that one's normal is the opposite
  bool IsReplaced = false;     // by another surface that was asked for
  Handle(Geom_Surface) Asked;  // that one
  bool IsKept = false;         // nothing changes, see MovedSkinKept.cpp
  bool GoesOnAlone = false;    // later, see FaceMoves
  double Gap = 0;              // by which its edges missed it as it came
  TopoDS_Face Old;
  TopoDS_Shape New;
};

struct MovedEdge {
  int Ends[2] = {-1, -1};
  MovedSide Sides[2];
  Handle(Geom_Curve) Curve;    // the unmoved one: the guide of the moved one
  double First = 0, Last = 1;  // of the guide
  double Places[2] = {0, 1};   // on the guide, next to the moved ends
  double Growth = 0;           // of a free border, signed along normal x tangent of its face
  double Collapse = 0;         // part of the way at which the edge has no length any more
  int Turn = -1;               // state of its ends for which the collapse is known
  gp_XYZ Across;               // a smooth one stays in that plane, where its faces don't tell
  bool IsPole = false;         // without a curve in space
  bool IsSmooth = false;       // between tangent faces
  bool IsSteadied = false;     // where its faces all but touch each other it lies beside its guide, whatever they tell
  bool IsHeld = false;         // a rough one that the new surface of one face passes, too: it stays on its guide
  bool IsElementary = true;    // a line or conic: the guide goes on by itself
  bool IsStraight = false;     // its guide runs between the moved ends
  bool IsGuided = false;       // its guide runs where it will lie, not where it was
  bool IsDead = false;
  bool IsKept = false;
  std::vector<TopoDS_Shape> Old;  // edges, or the faces that it joins
  TopoDS_Edge New;

  bool IsFree() const { return !IsPole && Sides[1].Face < 0; }
};

struct MovedVertex {
  gp_XYZ Old, Now;
  double Miss = 0;  // largest distance by which it fails one of its faces
  double Gap = 0;   // by which its faces and edges missed it as it came
  bool IsDead = false, IsStale = true;
  int Turn = 0;                 // number of solutions so far
  int Twin = -1;                // the corner that it touches in one point only
  std::map<int, gp_XY> Places;  // on its faces, before the move
  std::vector<TopoDS_Shape> Origins;
  TopoDS_Vertex New;
};

// Where an edge lies on another surface than its face had, as a polyline over the parameters of the side.
Handle(Geom2d_Curve) LayOnSheet(const MovedSheet& iSheet, const MovedEdge& iEdge, const MovedSide& iSide);

class MovedEdgeShape;

// A skin or solid whose faces move along their normals. The cell graph stays, corners and edges get new places: each corner is
// the point at the right signed distance from all faces round it, each edge a row of such points. An edge that would turn round
// is drawn together first, earliest first, and with it go the faces that vanish. Distances are measured from the unmoved
// surfaces, so that one solver serves offsets and extensions.
class MovedSkin {
 public:
  MovedSkin(const TopoDS_Shape& iSkin, const FaceMoves& iMoves);
  // Null when it can't be done; then the reason and the faces to blame tell why.
  TopoDS_Shape Run();
  bool IsSettled() const { return _IsSettled; }

  std::string Reason;
  OffsetRefusal Refusal = OffsetRefusal::Other;
  std::vector<int> Blamed;
  std::vector<MovedFace> Faces;
  std::vector<MovedEdge> Edges;
  std::vector<MovedVertex> Vertices;

  gp_XYZ FindWayInto(int iEdge, int iSide, double iRatio) const;  // that side's face, from the unmoved edge
  // Whether a sharp edge sticks out to where faces go: 1 for out of the matter, else -1.
  bool IsRidge(int iEdge, double iTowards) const;
  // The same for other cells, whose guides run where they will lie.
  TopoDS_Shape Run(std::vector<MovedFace> iFaces, std::vector<MovedEdge> iEdges, std::vector<MovedVertex> iVertices);

 private:
  friend class MovedEdgeShape;
  friend class FreePlaces;
  friend class SkinTracer;

  // MovedSkin.cpp: reading.
  void ReadVertices(const TopTools_IndexedMapOfShape& iVertices);
  void ReadEdges(const TopTools_IndexedMapOfShape& iEdges, const TopTools_IndexedMapOfShape& iVertices);
  void ReadSurface(MovedFace& ioFace);
  Handle(Geom_Surface) Recognise(const MovedFace& iFace, const Handle(Geom_Surface) & iSurface, const ParamBox& iBox) const;
  void PartTouchingEdges(const TopoDS_Shape& iSolid, const TopTools_IndexedMapOfShape& iFaces);
  int FindFreeEdge(int iEdge, int iFace, int iWay);
  void ReadLoops(int iFace, const TopTools_IndexedMapOfShape& iEdges);
  void CloseSlit(int iEdge, std::vector<std::vector<MovedUse>>& ioLoops);
  void CheckCurvature(int iFace, const ParamBox& iBox);
  bool IsSliver(int iFace) const;
  void Classify(MovedEdge& ioEdge) const;
  bool MeetsElsewhere(const MovedEdge& iEdge) const;
  void SignGrowths();
  void Refuse(const char* iReason, std::initializer_list<int> iFaces, OffsetRefusal iRefusal = OffsetRefusal::Other);
  void RefuseCorner(int iVertex);

  // MovedSkinPlaces.cpp: points at the right distance.
  struct GuidePoint {
    gp_XYZ Point, Tangent;
  };
  struct Station {
    gp_XYZ Point;
    gp_XY Places[2];
  };
  GuidePoint OnGuide(const MovedEdge& iEdge, double iParam) const;
  double FindOnGuide(const MovedEdge& iEdge, const gp_XYZ& iPoint, double iStart) const;
  double FindOnGuide(const MovedEdge& iEdge, const gp_XYZ& iPoint) const;
  StepWish WishOfFace(int iFace, const gp_XYZ& iPoint, gp_XY& ioPlace, const gp_XY& iHome) const;
  StepWish WishOfWall(const MovedEdge& iEdge, double iParam, const gp_XYZ& iPoint) const;
  StepWish WishOfMiddle(const MovedEdge& iEdge, double iRatio, const GuidePoint& iOn, const gp_XYZ& iPoint) const;
  Station FindStation(const MovedEdge& iEdge, double iParam, const Station* iStart = nullptr) const;
  bool IsTip(const MovedEdge& iEdge, double iRatio) const;
  bool AreUprightOnPlane(int iVertex) const;
  void Solve(int iVertex);
  gp_XYZ FindWayOut(int iVertex) const;
  std::optional<gp_XYZ> FindWayAcross(const MovedEdge& iEdge, double iRatio,
                                      const std::function<double(const gp_XYZ&)>& iDistance) const;
  void Refine(int iVertex);
  bool MoveApex(int iVertex);
  std::span<const int> EdgesAt(int iVertex) const;
  std::set<int> FacesAt(int iVertex) const;

  // MovedSkinSettling.cpp: what vanishes on the way.
  bool Settle();
  int FindFirstCollapse(bool iEndsMustFit);
  int FindOtherSideOfNotch(int iEdge) const;
  int FindPassedEdge() const;
  bool LiesWithinPlane(const MovedEdge& iEdge) const;
  bool LiesWithinSurface(const MovedEdge& iEdge) const;  // that both its faces have got
  void MeasureCollapse(MovedEdge& ioEdge) const;
  void DropEdge(int iEdge);
  void JoinVertices(int iKept, int iGone);
  void CollapseEdge(int iEdge);
  void UniteEdges(int iFace, int iKept, int iGone);
  bool Tidy();
  bool TidyLoops(int iFace);
  bool HasClosed(int iEdge) const;
  bool IsFlat(int iFace, int iFirst, int iSecond) const;
  double HighestMiss() const;
  bool Misses(int iVertex) const;
  bool IsLost(int iVertex) const;
  bool LeavesEdges(int iVertex) const;
  double HighestMissOn(const std::set<int>& iFaces) const;

  // MovedSkinWalls.cpp: thin walls that vanish.
  bool CloseWallAt(int iVertex);
  bool CloseWall(int iFirst, int iSecond);
  bool ZipFrom(int iFirst, int iSecond);
  bool Zip(int iVertex, int iFirst, int iKept, int iSecond, int iGone);
  bool PierceAnyFace();
  bool HavePassed(int iFirst, int iSecond) const;
  bool IsOver(int iSmall, int iLarge) const;
  bool PierceFace(int iLarge, int iSmall);

  // MovedSkinCorners.cpp: corners that open.
  struct Corner {
    int Face, Loop;
    int In, Out;  // places in the loop of the edges that arrive and leave
  };
  std::vector<MovedUse>& LoopOf(const Corner& iCorner) { return Faces[iCorner.Face].Loops[iCorner.Loop]; }
  const std::vector<MovedUse>& LoopOf(const Corner& iCorner) const { return Faces[iCorner.Face].Loops[iCorner.Loop]; }
  // While a corner is opened on trial. Unless that is kept, all is as before in the end; copies of large skins would take long.
  class CornerTrial {
   public:
    CornerTrial(MovedSkin& ioSkin, int iVertex);
    ~CornerTrial();
    CornerTrial(const CornerTrial&) = delete;
    CornerTrial& operator=(const CornerTrial&) = delete;
    void Keep() { _IsKept = true; }

   private:
    MovedSkin& _Skin;
    const int _Number;
    const MovedVertex _Vertex;
    const std::size_t _Faces, _Edges, _Vertices;
    const int _Opened;
    std::vector<std::pair<int, std::vector<std::vector<MovedUse>>>> _Loops;  // of the faces there
    std::vector<std::pair<int, std::array<int, 2>>> _Ends;                   // of the edges
    bool _IsKept = false;
  };
  void SplitFans(int iVertex);
  std::vector<Corner> CornersAt(int iVertex) const;
  std::vector<Corner> FindCorners(int iVertex) const;
  gp_XYZ FindRay(int iEdge, int iVertex) const;
  int CountHollows(int iVertex) const;
  bool OpenCorner(int iVertex);
  bool OpenBesideEdges(int iVertex);
  bool HalveCorner(int iVertex);
  bool PartCorner(int iVertex, int iFirst, int iCount);
  void PartBorder(const Corner& iFirst, const Corner& iSecond);
  bool TurnLedge(int iVertex, int iLedge);
  double RateEar(int iVertex, int iEar);
  double RateLedge(int iVertex, int iLedge);
  int AddVertexAt(int iVertex);
  bool GuideBetweenEnds(MovedEdge& ioEdge);

  // MovedSkinTips.cpp: where fillets end on the axes of pins that vanish.
  int FindTip(int iVertex) const;
  void PutOnTip(int iVertex, int iFace);
  bool MoveTip(int iVertex);
  bool OpenTip(int iVertex);
  int FindBarePole(int iVertex) const;
  void AddPoles();

  // MovedSkinBorders.cpp: where grown borders end.
  void EndGrowth(int iVertex);
  void AddStep(int iVertex, int iEdge);

  // MovedSkinKept.cpp: what a growth leaves alone.
  bool KeepsRest() const { return _Moves.Growth || _Moves.Surface; }
  bool IsGrownAt(int iVertex) const;
  bool StaysOnFaces(const MovedEdge& iEdge) const;
  bool MayBeHeld(const MovedEdge& iEdge) const;
  int FindRoughSide(const MovedEdge& iEdge) const;
  void FindKept();
  bool IsSameVertex(int iVertex) const;  // the old shape itself
  bool IsSameEdge(const MovedEdge& iEdge) const;
  bool HasStayed(const MovedEdge& iEdge);
  void CopyKeptEdge(MovedEdge& ioEdge);
  void CopyKeptFace(MovedFace& ioFace);

  // MovedSkinShape.cpp: the result.
  TopoDS_Shape Build();
  bool MakeSurfaces();
  std::map<int, ParamBox> FindBoxes() const;
  void LimitSurfaces();
  bool MakeVertices();
  bool MakeEdges();
  bool IsNearlySmooth(const MovedEdge& iEdge) const;
  bool TouchesInPart(const MovedEdge& iEdge) const;
  bool GuideAlongFaces(MovedEdge& ioEdge) const;
  std::unique_ptr<MovedEdgeShape> MakeEdgeShape(const MovedEdge& iEdge);
  bool MakePole(int iEdge);
  TopoDS_Shape MakeFaces();

  FaceMoves _Moves;
  bool _IsSolid;
  bool _IsSettled = false;
  double _Reach;                                    // the longest way
  TopTools_DataMapOfShapeInteger _EdgeNumbers;      // of the old ones
  std::map<int, int> _EdgeTwins;                    // of edges between more than two faces
  std::map<int, int> _FirstWays;                    // 1 for edges that the first of their faces runs along as they do, else -1
  std::map<std::pair<int, int>, int> _PartedEdges;  // for an edge on a face, the one that stands for it there
  int _Opened = 0;
  std::vector<MovedSheet::MovedSurface> _Surfaces;
  std::vector<double> _VertexTolerances;
  std::vector<std::map<int, std::array<gp_XY, 2>>> _EdgeTips;  // for each edge, where it ends on its faces
  mutable std::vector<int> _Star;                              // edges at each vertex, one after the other, on demand
  mutable std::vector<int> _StarEnds;                          // where those of each end
  mutable std::map<std::array<int, 3>, int> _CheckedPairs;
};
