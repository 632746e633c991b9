#pragma once

#include <BRepBuilderAPI_Copy.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Curve.hxx>
#include <IntTools_Context.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <optional>
#include <utility>

#include "cut/TrimSew.h"
#include "engine/ZorShapeParts.h"
#include "math/ZorBoxTree.h"

// One run of TrimAndSew: the target in plain arrays, the tool as a copy that changes in place. The border of the tool becomes the
// common border, so nothing has to be sewn. The steps stand in the order of Run, a file for each group.
class TrimSewRun {
 public:
  TrimSewRun(const TopoDS_Shape& iTarget, const TopoDS_Shape& iTool, double iTolerance, const TrimSewOptions& iOptions);
  TrimSewResult Run();
  bool IsTurned() const { return _IsTurned; }  // after a failure: the tool looks the wrong way

 private:
  static constexpr double cornerReach = 20, edgeReach = 10;  // tolerances
  enum class Fate { Open, Gone, Kept };
  struct Piece {  // of an edge of the target, between two vertices
    TopoDS_Edge Shape;
    int Origin;
    TopoDS_Vertex Start, End;
    bool IsPole;
    Fate Lot = Fate::Open;
  };
  struct Use {
    int Place;  // of an edge or a piece
    int Sign;   // along its curve, seen with the face's outer normal
  };
  struct TargetShell {
    TopoDS_Shape Shape;
    int Part;  // that holds it
    bool IsChanged = false;
  };
  struct TargetFace {
    TopoDS_Face Shape;
    int Shell;
    std::vector<Use> Edges;
    std::vector<int> Borders;                            // that bound it in the result
    std::vector<Use> Beside;                             // pieces of the loops that these meet
    std::vector<std::pair<gp_Pnt2d, gp_Pnt2d>> Outline;  // what these loops and borders enclose; made when first asked for
    Handle(ShapeAnalysis_Surface) Surface;               // made when first asked for
    Bnd_Box Poles;                                       // of a spline surface, which never leaves it
  };
  struct TargetEdge {
    TopoDS_Edge Shape;
    double From = 0, To = 0;
    Handle(Geom_Curve) Curve;  // null at a pole
    Bnd_Box Box;
    std::vector<Bnd_Box> Parts;  // of the curve; made when first asked for
    std::vector<int> Faces;
    std::vector<std::pair<double, TopoDS_Vertex>> Cuts;
    int FirstPiece = 0, PieceCount = 1;
    bool IsFree() const { return Faces.size() == 1 && !Curve.IsNull(); }
  };
  struct Border {
    TopoDS_Edge Shape;           // forward
    int Sign;                    // in the tool
    TopoDS_Face Owner;           // of the tool; null where an edge of the target is drawn out
    int Face = -1;               // of the target; -1 where the result is open
    int Followed = -1;           // an edge of the target that it runs along
    double Reach = 0;            // how far it may lie off the target
    std::vector<int> Rays = {};  // that may meet it
  };
  struct NewFace {
    TopoDS_Face Shape;
    int Old;    // the face of the target that it is, or -1
    int Shell;  // of the target, -1 for one of the tool
  };

  // Reading (TrimSewInput.cpp)
  void ReadTarget();
  void ReadShell(int iShell, const Bnd_Box& iBorder);
  void SortNearCells();
  void ReadBorder();
  void JoinBorders();
  bool AreOneEdge(const Border& iFirst, const Border& iSecond) const;
  void JoinTo(const Border& iKept, const Border& iOther);
  void AddKnownCurves();
  void ReplaceInTool(const TopoDS_Edge& iOld, const std::vector<TopoDS_Edge>& iParts);
  void ReplaceInTool(const TopoDS_Vertex& iOld, const TopoDS_Vertex& iNew);

  // Where the border meets the target's edges and vertices (TrimSewBorder.cpp)
  struct Ray {  // an edge of the target, drawn out beyond one of its ends
    int Edge;
    bool IsAtEnd;
    gp_Pnt End;
    gp_Dir Way;
    std::optional<bool> IsSmooth;  // the faces beside it there; told when first asked
  };
  void FindRays();
  void CutBorder();
  const std::vector<Bnd_Box>& BoxesOf(TargetEdge& ioEdge) const;
  std::vector<double> FindCuts(const Border& iBorder);
  struct PartedCurve {  // of an edge, with boxes along it
    const TopoDS_Edge& Edge;
    const Handle(Geom_Curve) & Curve;
    double From, To;
    const std::vector<Bnd_Box>& Parts;
  };
  struct Meeting {
    double Params[2];
  };
  static std::optional<std::vector<Meeting>> FindPlainMeetings(const PartedCurve& iFirst, const PartedCurve& iSecond,
                                                               double iReach);
  static std::optional<std::vector<Meeting>> FindMeetingsBeside(const PartedCurve& iFirst, const PartedCurve& iSecond,
                                                                double iReach);
  std::vector<Meeting> FindMeetings(const PartedCurve& iFirst, const PartedCurve& iSecond) const;
  const std::vector<double>& FindCutsOnce(const Border& iBorder, TrimSewCuts& ioKnown);
  std::vector<double> FindCutsBeyond(const Border& iBorder, const Bnd_Box& iBox, const PartedCurve& iCurve);
  bool IsSmooth(const TargetEdge& iEdge, bool iIsEnd) const;
  void PlaceEnds();
  bool JoinsCutBeside(const TopoDS_Vertex& iEnd, const TargetEdge& iEdge, double iParam);
  void CutTargetEdges();

  // Which face each border edge bounds in the result (TrimSewPlaces.cpp)
  void PlaceBorders();
  bool FollowsEdge(Border& ioBorder, const std::vector<gp_Pnt>& iSamples);
  bool FollowsFromOutside() const;
  void TakeOver(Border& ioBorder, const Piece& iPiece, bool iRunsAlong);
  int FindFaceUnder(const Border& iBorder, const std::vector<gp_Pnt>& iSamples);
  int FindFaceAmong(const std::vector<int>& iCandidates, const std::vector<int>& iAtEnds, const Border& iBorder,
                    const std::vector<gp_Pnt>& iSamples);
  bool IsOpenAt(const TopoDS_Vertex& iVertex) const;
  std::vector<int> EdgesAt(const TopoDS_Vertex& iVertex) const;
  std::vector<int> FacesAt(const TopoDS_Vertex& iVertex) const;
  void ReadSurface(TargetFace& ioFace);
  const Handle(ShapeAnalysis_Surface) & FinderOn(const Handle(Geom_Surface) & iSurface);
  bool IsOutside(const TargetFace& iFace, const gp_Pnt2d& iPlace) const;
  bool IsAcross(int iFace, int iOther, const gp_Pnt& iPoint) const;
  Bnd_Box BoxOf(const TargetFace& iFace) const;  // of its edges
  std::vector<int> FindFacesRound(const std::vector<gp_Pnt>& iPoints);
  double DistanceTo(const TargetFace& iFace, const gp_Pnt& iPoint) const;

  // Where it steps from one face to another (TrimSewJoints.cpp)
  struct Joint {
    TopoDS_Vertex Vertex;
    std::vector<int> Borders;  // two
  };
  int FaceAt(const Joint& iJoint, std::size_t iSide) const { return _Borders[iJoint.Borders[iSide]].Face; }
  void ProlongSmoothEdges();
  void DrawOutEdges();
  bool DrawOutEdge(const Joint& iJoint);
  bool AddEdge(const Joint& iJoint);
  bool AddEdgeFromCorner(const Joint& iJoint);
  TopoDS_Edge MakeMeeting(const Joint& iJoint, const TopoDS_Vertex& iTo);
  void GoOnAlong(const Joint& iJoint, const TopoDS_Edge& iAdded);

  // What stays of the target (TrimSewSides.cpp)
  void ChoosePieces();
  std::vector<std::vector<Use>> ReadLoops(const TargetFace& iFace) const;
  void ReadOutline(TargetFace& ioFace);
  bool IsInside(TargetFace& ioFace, const Use& iUse);

  // Where the border leaves the edges that it ends on (TrimSewPull.cpp)
  static constexpr double pointGap = 1e-7;  // of curves that need not be moved
  struct PulledCurve;
  struct EndOfCurve;
  struct SideOfNeighbour;
  void PullBorder();
  void PullEnd(const Border& iBorder, bool iIsEnd, PulledCurve& ioCurve);
  std::vector<TopoDS_Edge> FindNeighbours(const Border& iBorder, const TopoDS_Vertex& iVertex) const;
  EndOfCurve FindNeighbour(const Border& iBorder, const TopoDS_Vertex& iVertex, const EndOfCurve& iEnd) const;
  SideOfNeighbour FindSide(const Border& iBorder, bool iIsEnd, const EndOfCurve& iNext);
  static gp_Vec WayFrom(const EndOfCurve& iNeighbour, const gp_Pnt& iPoint);
  void LeanAway(const Handle(Geom_BSplineCurve) & ioCurve, bool iIsEnd, const EndOfCurve& iNext,
                const SideOfNeighbour& iSide) const;

  // The touched faces (TrimSewFaces.cpp)
  void PutOn(const TopoDS_Face& iFace, const TopoDS_Edge& iEdge);
  static Handle(Geom2d_Curve)
      CurveOn(const TopoDS_Face& iPlain, const TopoDS_Edge& iEdge, int iSign, double& oLow, double& oHigh);
  void CloseCorners(const TargetFace& iFace, const TopoDS_Face& iPlain);
  void KeepTraces(const TargetFace& iFace, const TopoDS_Face& iPlain);
  void AlignBorders(const TargetFace& iFace, const TopoDS_Face& iPlain);
  TopoDS_Edge FitPole(const TopoDS_Edge& iPole, int iSign, const TopTools_ListOfShape& iEdges, const TopoDS_Face& iPlain) const;
  std::vector<TopoDS_Face> Rebuild(const TargetFace& iFace);
  void RefuseOpenBorders(const TargetFace& iFace);
  TopoDS_Face Reborder(const TargetFace& iFace, const TopTools_ListOfShape& iEdges) const;
  TopoDS_Face Renew(const TargetFace& iFace) const;

  // The whole (TrimSewWhole.cpp)
  void BuildResult();
  std::vector<NewFace> CollectFaces();
  std::vector<std::vector<int>> GroupFaces(const std::vector<NewFace>& iFaces);
  void Assemble(const std::vector<NewFace>& iFaces, const std::vector<std::vector<int>>& iGroups);

  // The answer (TrimSew.cpp)
  std::vector<TopoDS_Shape> CellsOfTool() const;  // the caller's, not the copy's
  void WriteImages();
  void NameRefused();

  // What the steps share
  static gp_Pnt PointOf(const TopoDS_Shape& iVertex) { return BRep_Tool::Pnt(TopoDS::Vertex(iVertex)); }
  static Bnd_Box BoxOf(const Handle(Geom_Curve) & iCurve, double iFrom, double iTo);
  static double FootOn(const Handle(Geom_Curve) & iCurve, double iFrom, double iTo, const gp_Pnt& iPoint, double& oParam);
  double FootOn(const TargetEdge& iEdge, const gp_Pnt& iPoint, double& oParam) const {
    return FootOn(iEdge.Curve, iEdge.From, iEdge.To, iPoint, oParam);
  }
  // How far a vertex of the border may lie off the target.
  double ReachOf(const TopoDS_Shape& iVertex) const { return _Corners.Contains(iVertex) ? cornerReach * _Tolerance : _Tolerance; }
  // How far the border may lie off an edge that it meets: where that is a rough one, as far as it may lie off its own faces.
  double ReachOf(const TargetEdge& iEdge) const {
    return std::clamp(BRep_Tool::Tolerance(iEdge.Shape), _Tolerance, edgeReach * _Tolerance);
  }
  TopoDS_Edge PartOf(const TopoDS_Edge& iEdge, double iFrom, double iTo, const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd);
  void Cover(const TopoDS_Vertex& iVertex, const gp_Pnt& iPoint);
  void Refuse(const char* iReason, const TopoDS_Shape& iCell);
  void AddImage(const TopoDS_Shape& iOld, const TopoDS_Shape& iNew);
  // All pieces that bound a face, poles included.
  template <class Visit>
  void VisitPieces(const TargetFace& iFace, const Visit& iVisit) const {
    for (const Use& use : iFace.Edges) {
      const TargetEdge& edge = _Edges[use.Place];
      for (int i = 0; i < edge.PieceCount; i++) iVisit(Use{edge.FirstPiece + i, use.Sign});
    }
  }

  TopoDS_Shape _Target, _Original, _Tool;
  const TrimSewOptions& _Options;
  TrimSewSurfaces _OwnSurfaces;
  TrimSewSurfaces& _Surfaces;  // these, or the caller's
  TopTools_MapOfShape _Replaced, _Sewn, _Corners;
  double _Tolerance;
  Handle(IntTools_Context) _Context;
  BRepBuilderAPI_Copy _ToolCopy;
  TopTools_DataMapOfShapeShape _Originals;  // of the border's edges; only when cuts are kept
  BRep_Builder _Builder;
  TopTools_IndexedMapOfShape _EdgeMap, _VertexMap;
  std::vector<TopoDS_Shape> _Parts;
  std::vector<TargetShell> _Shells;
  std::vector<TargetFace> _Faces;
  std::vector<TargetEdge> _Edges;
  std::vector<int> _NearEdges;  // that the border may reach
  ZorBoxTree _NearEdgeBoxes, _VertexBoxes;
  NCollection_DataMap<TopoDS_Shape, std::vector<int>, TopTools_ShapeMapHasher>
      _EdgesAt;                          // near ones, by the ends of their pieces
  std::optional<ZorBoxTree> _FaceBoxes;  // made when first asked for
  std::vector<Ray> _Rays;
  std::vector<Piece> _Pieces;
  std::vector<Border> _Borders;
  TopTools_DataMapOfShapeInteger _EndEdges;       // ends of the border that lie on an edge of the target, -1 inside a face
  TopTools_DataMapOfShapeListOfShape _Exchanged;  // cells of the copy that were cut or gave way to the target's own
  TopTools_MapOfShape _Free;                      // new edges with one face only, as the target's own border has them
  TopTools_DataMapOfShapeShape _Renewed;          // whole edges of the target to the copies that the tool took over
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> _SewnEdges;  // edges of the target with the new edges along or beyond them
  bool _IsTurned = false;
  TrimSewResult _Result;
};
