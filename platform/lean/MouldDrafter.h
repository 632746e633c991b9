#pragma once

#include <BRepBuilderAPI_Copy.hxx>
#include <IntCurvesFace_ShapeIntersector.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "engine/PreciseTraces.h"
#include "lean/DraftCells.h"
#include "lean/DraftSkins.h"
#include "lean/DraftedBody.h"
#include "lean/ElementaryFaces.h"
#include "lean/FeatureStrips.h"
#include "lean/Isocline.h"
#include "lean/LeaningWalls.h"
#include "lean/MouldDraft.h"
#include "lean/MouldIslands.h"
#include "lean/MouldSkin.h"
#include "lean/TurnedWall.h"

// All walls of a solid, see DraftForMould.
MouldDraft DraftWalls(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest);

// Attempts may cost much and come to nothing. Each must promise a share of the walls that is worth it. With every failure that
// grows, the quicker the more faces the solid has, as so does the time.
class Endurance {
 public:
  explicit Endurance(const TopoDS_Shape& iSolid, int iFailures = 0) {
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(iSolid, TopAbs_FACE, faces);
    _Growth = 2 + std::pow(faces.Extent() / 50., 2);
    _Wanted *= std::pow(_Growth, iFailures);
  }
  bool Allows(double iShare) const { return iShare >= _Wanted; }
  void Note(bool iHasWorked) { _Wanted = iHasWorked ? std::max(Least, _Wanted / _Growth) : _Wanted * _Growth; }

 private:
  static constexpr double Least = 0.005;
  double _Growth, _Wanted = Least;
};

// How far walls move at most.
double FindReach(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest);
// The height of a parting along the pull, if it is level.
std::optional<double> FindFloor(const MouldDraftRequest& iRequest);

// A plane is made wide enough for all drafts to end on.
TopoDS_Shape MakeWideParting(const TopoDS_Shape& iSolid, const TopoDS_Shape& iParting);

// The images of some faces that are none of others.
template <class IsAsked>
TopTools_MapOfShape FindFacesOf(std::initializer_list<const TopTools_DataMapOfShapeListOfShape*> iImages,
                                const IsAsked& iIsAsked) {
  TopTools_MapOfShape found, others;
  for (const auto* const some : iImages)
    for (TopTools_DataMapOfShapeListOfShape::Iterator images(*some); images.More(); images.Next()) {
      if (images.Key().ShapeType() != TopAbs_FACE || images.Value().IsEmpty()) continue;
      const bool isAsked = iIsAsked(TopoDS::Face(images.Key()));
      for (const TopoDS_Shape& image : images.Value()) (isAsked ? found : others).Add(image);
    }
  found.Subtract(others);
  return found;
}

// Rounds that have followed walls are as good as faces that have stayed.
TopoDS_Compound WithFaces(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iFaces);

// A cut along strips that came to nothing, by all that decides on it. Several runs try the same.
struct IdleCut {
  std::vector<double> Places;
  bool HasFailed = false, HasFarCells = false;
  std::vector<int> Covered = {};  // walls that have to stay, as places in the solid; rims are negative
};

// A solid, cut at a parting.
struct SolidHalves {
  TopTools_ListOfShape Above, Below;  // solids
  TopTools_DataMapOfShapeListOfShape Images;
  TopoDS_Shape Upper = {};  // what lies above as one shape
};

// What drafts of one solid have in common, also where others of its walls have to stay.
struct DraftMemory {
  template <class Result>
  struct Known {
    TopoDS_Shape Solid;
    Result Made;
  };
  std::unique_ptr<ElementaryFaces> Solid;  // which they begin with
  std::vector<KnownMove> Moves;
  bool OpensHollows = true;  // so far
  struct Cut {
    std::vector<double> Reasons;  // all that decides on it besides the solid
    IsoclineCut Pieces;
  };
  std::vector<Known<Cut>> Cuts;
  struct Joint {
    TopTools_MapOfShape Edges;
    JoinedPieces Joined;
  };
  std::vector<Known<Joint>> Joints;
  std::vector<Known<SolidHalves>> Halves;
  struct Turn {
    std::vector<TopoDS_Face> Near;  // the wall, with faces that may turn with it
    TurnedWall Turned;
  };
  std::vector<Known<Turn>> Turns;
  std::optional<FormerCells> BeforeDrawing;  // of the last draft, with which they share cells
};

// Drafts the walls of one solid in steps. A copy goes on from where it stands.
class MouldDrafter {
 public:
  MouldDrafter(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, MouldSkin& ioSkin,
               std::vector<IdleCut>& ioIdleCuts);

  void PrepareWalls();
  // Exactly, or with rounds that lean more, see LeaningWalls.h. Copies that have been prepared together share what they try.
  void LeanWalls(bool iIsExact);
  bool HasLeftWalls() const { return _HasLeftWalls; }
  // What is left, with the parts of round faces that lean too little.
  void FindRest();
  // Of walls that stand with nothing over them.
  double GetOpenArea() const;
  // Whether there are any that are worth it.
  bool HasRest() const;

  void HangStrips();
  // As far as rims allow, with steps beside what stays.
  void HangPartialStrips();

  // The edges that carry strips, one after the other. From then on strips hang from some of them alone.
  std::vector<TopoDS_Shape> ChooseRims(bool iOfThinWalls);
  // True when something leans that hasn't before, and nothing is wrong with it.
  bool HangStripsFrom(std::span<const TopoDS_Shape> iRims);

  // What keeps a wall from turning: nothing, as other walls may cover what is wrong beside it; a new face that leans too little;
  // any wrong face.
  enum class Care { None, Steep, Any };
  void SetCare(Care iCare) { _Care = iCare; }
  void LeaveStanding(const TopTools_MapOfShape& iWalls) { _Standing = iWalls; }
  // Wrong faces of the draft. What comes from walls has to lean by the angle itself.
  std::vector<TopoDS_Face> FindWrongFaces() const;
  // Those that turned and left any of these faces beside them.
  TopTools_MapOfShape FindTurnedBeside(const std::vector<TopoDS_Face>& iFaces) const;
  // Where nothing else serves, what lies under the solid may be filled down to the parting, however deep that is. True if there
  // is such a place.
  bool FillUndercuts();
  bool IsUntouched() const { return _Leaning.IsEmpty(); }
  const TopoDS_Shape& GetShape() const { return _Shape; }
  // Planes that still stand are turned as a whole, the largest first.
  void TurnWalls();

  MouldDraft GetDraft() const;

  double GetWallArea() const;

 private:
  void PrepareParting();

  // Along the pulling direction, 0 on the parting and where that is neither below nor above.
  double HeightOverParting(const gp_Pnt& iPoint) const;

  // The share of a plane that may lie below what stands on it, if it is to lean with others. Matter that is removed comes away
  // from under nothing that had held it, and where shadows may be filled, or nothing ends them, it may be added there.
  double MostCovered() const {
    if (!_Request.IsAdding) return 0.95;
    return _Parting.IsNull() || _Request.FillsShadows ? 0.9 : 0.5;
  }

  bool IsAboveParting(const gp_Pnt& iPoint) const { return _Parting.IsNull() || HeightOverParting(iPoint) > 1e-4; }
  bool IsAboveParting(const TopoDS_Face& iFace) const;

  void ImprintParting();
  IsoclineCut CutAlongParting() const;
  template <class Attempt>
  IsoclineCut CutOnce(const std::vector<double>& iReasons, const Attempt& iAttempt) const {
    auto& known = _Memory->Cuts;
    auto cut = std::ranges::find_if(
        known, [&](const auto& iOne) { return iOne.Solid.IsEqual(_Shape) && iOne.Made.Reasons == iReasons; });
    if (cut == known.end()) cut = known.insert(known.end(), {_Shape, {iReasons, iAttempt()}});
    return cut->Made.Pieces;
  }
  IsoclineCut CutOnceAlong(const std::vector<IsoclineCut::Line>& iLines) const;
  // A foot of real data may slant by a hair and cross the parting on which it stands: there nothing is cut.
  bool RunsAlongFoot(const TopoDS_Edge& iLine, const TopoDS_Face& iFace) const;
  // Where matter is removed what looks down stays, but the upper part of such a face may still lean.
  void ImprintIsoclines();
  void ImprintIsoclines(double iAngle);
  // Whether a face leans over a limit in part only, and nothing covers it at the limit or where it leans too little.
  bool HasOpenStrip(const TopoDS_Face& iFace, double iLimit, FacesAlong& ioSolid) const;
  void Take(const IsoclineCut& iCut);

  // Whether a flat wall that leans would meet others behind it before the top. They may come towards it, each from its own foot.
  // Those that have leant already come nearer up to the top, from the highest place on a grid by a sixth of the way.
  enum class Behind { Stays, MayLean, Leans, HasLeant };
  bool IsThin(const TopoDS_Face& iFace, const TopoDS_Shape& iOthers, Behind iBehind) const;
  double FindFoot(const TopoDS_Face& iFace) const;  // its height along the pull

  // Of two sides that would meet before the top the larger one leans, if it may do so alone.
  void AddThinWalls(Walls& ioThin);

  bool LiesOpen(const TopoDS_Face& iFace, FacesAlong& ioSolid) const;
  void CollectWalls();
  void LeaveWallsWithoutGround(FacesAlong& ioSolid);

  // Of cells that an operation of the engine has cut or renewed.
  static TopTools_DataMapOfShapeListOfShape ImagesAfter(BRepAlgoAPI_BuilderAlgo& ioOperation, const TopoDS_Shape& iBefore,
                                                        const TopoDS_Shape& iAfter);

  // Walls lean above the parting alone. To add matter, what lies above stands on a floor of its own meanwhile: there they grow
  // over what lies below. So it does on a parting with steps, as a wall begins to lean at the lowest one.
  void LeanJoinedWalls();
  // Those that have stayed for the sake of walls behind them which couldn't lean, and what others have left beside them.
  void LeanWaitingWalls();
  // Pieces that were cut off from walls that lean, upright steps at the ends of wedges, and walls that have grown into the open.
  void AddLeftBeside(const TopoDS_Shape& iBefore, const LeaningWalls& iLeaning);
  // Pieces of one surface lean as one: where a seam between them ends, more faces meet than can go on to one place. Answers the
  // seams, at which what hasn't leaned is divided again.
  std::vector<TopoDS_Edge> JoinWalls();
  JoinedPieces JoinOnce(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iEdges) const;
  void DivideStanding(const std::vector<TopoDS_Edge>& iSeams);
  // Where matter is removed walls may go back past narrow level faces above them, as beside bevels. A piece for each wall can go
  // with it. Pieces that stay are joined again.
  void DivideLands();
  void JoinLands();
  static bool IsOneFace(const TopoDS_Shape& iShape);
  static double SumAreas(const TopTools_MapOfShape& iFaces);

  using Halves = SolidHalves;
  struct CutSolid {
    bool IsKnown = false;
    Halves Plain = {};                  // of which one is empty when there is nothing to cut, and both when the engine can't
    std::optional<Halves> Joined = {};  // with a floor whose seams would be in the way of walls
    bool HasBoth() const { return !Plain.Above.IsEmpty() && !Plain.Below.IsEmpty(); }
  };
  const CutSolid& FindHalves();
  // False when the engine can't do it.
  bool CutAtParting(Halves& oHalves) const;
  // False when there is nothing to join.
  bool JoinFloors(Halves& ioHalves) const;
  TopTools_MapOfShape FindEdgesWithinFloor(const TopoDS_Shape& iHalf) const;

  // As a round corner does that gets narrower upwards.
  bool ReachBelowParting(const LeaningWalls& iLeaning) const;
  // Whether more than a hair of a solid lies below it.
  bool IsCutByParting(const TopoDS_Shape& iSolid) const;
  // What has grown below a parting that the solid only touches.
  void CutOffBelow(LeaningWalls& ioLeaning) const;
  double FindFarthestFromParting(const TopoDS_Shape& iPart) const;  // a height
  // Whether seams of the floor lie where walls would come to stand.
  bool HasSeamsAtWalls(const Halves& iHalves) const;
  // Of both halves together.
  LeaningWalls LeanOnFloor(const CutSolid& iSolid);
  // The upper half alone.
  LeaningWalls LeanAbove(const Halves& iHalves);
  // Nothing leans when the engine can't do it.
  static LeaningWalls JoinHalves(const Halves& iHalves, const LeaningWalls& iLeaning);

  static std::vector<Walls> Connect(const Walls& iWalls, bool iOnlySmoothly = false);

  // Drafts alone what can be. Those that were in each other's way come after one another.
  void DraftIslands(std::size_t iLeast);

  // So that an edge carries a strip as a whole or not at all.
  void CutSteepRims();

  struct Wall {
    double Area;
    TopoDS_Face Face;
  };
  // Planes that still stand, with nothing over them, the largest first.
  std::vector<Wall> FindPlanesToTurn() const;

  bool IsSteepPlane(const TopoDS_Face& iFace) const;

  std::vector<TopoDS_Face> FindPieces(const TopoDS_Face& iWall) const;

  // Several runs begin alike: what came of a wall of the same solid is known then.
  TurnedWall FindTurned(const TopoDS_Face& iWall);

  double FindWrongBeside(const TurnedWall& iTurned, const MouldSkin::Choice& iIsExact = {});

  Walls FindNear(const TopoDS_Face& iWall) const;
  TurnedWall TurnWithNeighbours(const Walls& iNear);

  // The wall may be a piece of what it was before others turned.
  bool Turn(const TopoDS_Face& iWall, const TopoDS_Face& iOrigin);

  TopTools_MapOfShape FindFacesOfWalls() const;

  // What is left of walls by now.
  TopTools_MapOfShape PiecesOf(const Walls& iWalls) const;

  // By halves where that fails.
  void DraftTogether(const std::vector<Walls>& iFeatures, const Reach& iReach);

  struct Strip {
    TopoDS_Face Face;
    TopoDS_Shape Wall;  // of the solid, as the next one
    TopoDS_Shape Rim;   // where strips hang from chosen edges
    std::size_t Feature;
  };

  // False when the result isn't sound; then the solid stays as it was.
  bool Draft(const std::vector<Walls>& iFeatures, const Reach& iReach);

  static TopTools_ListOfShape PartsIn(const TopTools_IndexedMapOfShape& iResult, const TopTools_ListOfShape& iImages);

  // Walls, or their rims, whose new faces can't leave the mould, as something stands over them.
  TopTools_MapOfShape FindCovered(const TopoDS_Shape& iDrafted, const std::vector<Strip>& iStrips, DraftCells& iCells) const;

  void Accept(const TopoDS_Shape& iDrafted, BRepBuilderAPI_Copy& iCopy, const std::vector<Strip>& iStrips,
              const std::vector<DraftSkins::Cap>& iCaps, DraftCells& iCells, const std::vector<Walls>& iFeatures);

  void Follow(const TopoDS_Shape& iDrafted, const TopTools_DataMapOfShapeListOfShape& iImages,
              const TopTools_MapOfShape& iLeaning, const TopTools_MapOfShape& iRounds = {});

  const TopoDS_Shape& _Solid;
  const MouldDraftRequest& _Request;
  MouldSkin& _Skin;
  std::vector<IdleCut>& _IdleCuts;
  Care _Care = Care::None;
  bool _FillsUndercuts = false;
  bool _HasFarCells = false;  // behind strips, too deep for a wall
  bool _HasStrips = false;    // that were tried
  DraftWay _Way;
  TopoDS_Shape _Shape, _Parting;
  std::shared_ptr<IntCurvesFace_ShapeIntersector> _AtParting = std::make_shared<IntCurvesFace_ShapeIntersector>();
  TopoDS_Compound _Risers;                                  // upright faces of the parting
  TopTools_DataMapOfShapeListOfShape _Images, _Later;       // since the beginning, and since the imprint
  TopTools_MapOfShape _Kept, _Wedged, _AllWalls, _Leaning;  // as they are by now; the last ones are new
  TopTools_MapOfShape _Rounds;                              // new, too: what has followed walls
  TopTools_DataMapOfShapeListOfShape _SinceTurns;
  std::shared_ptr<FacesForLines> _FacesForLines = std::make_shared<FacesForLines>();  // of all copies
  std::shared_ptr<DraftMemory> _Memory;
  std::shared_ptr<CutSolid> _Cut = std::make_shared<CutSolid>();
  std::vector<TopoDS_Edge> _Seams;  // see JoinWalls
  TopTools_MapOfShape _LandSeams;   // see DivideLands
  bool _IsInPieces = false;         // strips may hang from parts of walls
  bool _TakesThinWalls = false;     // as those may have room enough
  TopTools_MapOfShape _Rims;        // if any are chosen, strips hang from no others
  TopTools_MapOfShape _Tried;       // to turn
  TopTools_MapOfShape _Standing;    // walls that don't turn
  // Of each wall that has turned the new faces at its ends.
  std::vector<std::pair<TopoDS_Shape, TopTools_MapOfShape>> _BesideTurned;
  TopTools_MapOfShape _Waiting;  // walls, see LeanWaitingWalls
  TopTools_MapOfShape _Settled;  // walls that stay, as nothing can be done alone either
  Walls _Walls;                  // as they were after the imprint
  bool _IsExact = true, _HasLeftWalls = false;
  std::vector<Walls> _Open;
  Endurance _Endurance;
};
