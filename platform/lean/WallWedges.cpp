#include "lean/WallWedges.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <ElSLib.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/MouldSkin.h"
#include "lean/NearCombination.h"
#include "lean/SoundSplitter.h"
#include "lean/StraightWedge.h"
#include "lean/WallProfile.h"
#include "lean/WedgeBlock.h"
#include "lean/WedgeEnds.h"
#include "offset/MovedSheet.h"

struct WedgeCuts {
  struct Cut {
    std::vector<double> Places;  // all over the block and its ends
    bool IsSound;
    TopoDS_Shape Pieces = {};
    TopTools_ListOfShape Backs = {}, FarSides = {};  // what has become of the block's own
  };
  std::vector<Cut> Known;
};
std::shared_ptr<WedgeCuts> CreateWedgeCuts() { return std::make_shared<WedgeCuts>(); }

struct WedgeTries {
  struct Try {
    WedgeEnding Ending;
    double Reach;
    std::vector<std::pair<Handle(Geom_Surface), WedgeBlock>> Blocks;  // by new surfaces
    TopTools_MapOfShape NarrowFeatures;                               // see WedgeEnding
    bool HasFeatures = false;                                         // that stand on the walls
    bool HasFreeEnds = false;                                         // which tell nothing far beyond their faces
    bool AreOpen = false;                                             // some go on to the far end of their block
    NearCombination Made = {};
    std::optional<JoinedPieces> Joined = std::nullopt;  // with what it goes on from, once that was asked for
  };
  std::shared_ptr<WedgeCuts> Cuts;
  std::vector<Try> Known = {};
};
std::shared_ptr<WedgeTries> CreateWedgeTries(const std::shared_ptr<WedgeCuts>& iCuts) {
  return std::make_shared<WedgeTries>(WedgeTries{iCuts});
}

namespace {

// Those that go all round together, such as the halves of a bore, get the same surface. One wedge serves them where each half
// would need an end within what crosses the bore.
std::vector<NewSurface> WithWholeRounds(std::vector<NewSurface> iWalls) {
  constexpr double near = 1e-4, alike = 1e-6, widest = 0.5;  // the last one in radians, between places on the borders
  for (const NewSurface& first : std::vector(iWalls)) {
    if (GeomAdaptor_Surface(first.Surface).GetType() != GeomAbs_Cone) continue;
    const gp_Cone cone = GeomAdaptor_Surface(first.Surface).Cone();
    std::vector<NewSurface*> pieces;
    std::vector<double> turns;
    for (NewSurface& wall : iWalls) {
      const GeomAdaptor_Surface surface(wall.Surface);
      if (surface.GetType() != GeomAbs_Cone || std::abs(surface.Cone().SemiAngle() - cone.SemiAngle()) > alike ||
          surface.Cone().Apex().Distance(cone.Apex()) > near || !surface.Cone().Axis().IsParallel(cone.Axis(), alike))
        continue;
      pieces.push_back(&wall);
      VisitEdges(wall.Face, [&](const TopoDS_Edge& iEdge) {
        for (const gp_Pnt& point : PointsOn(iEdge)) {
          double turn = 0, way = 0;
          ElSLib::Parameters(cone, point, turn, way);
          turns.push_back(turn);
        }
      });
    }
    std::ranges::sort(turns);
    turns.push_back(turns.front() + 2 * std::numbers::pi);
    const auto isApart = [](double iOne, double iNext) { return iNext - iOne > widest; };
    if (pieces.size() > 1 && std::ranges::adjacent_find(turns, isApart) == turns.end())
      for (NewSurface* const piece : pieces) piece->Surface = first.Surface;
  }
  return iWalls;
}

// Blocks are cut where the wall's neighbours go on. The pieces at the wall make the wedge, which is added or taken away at one
// go. Cutting blocks alone, which have few faces, is quick, and the solid meets nothing but the wedge itself.
class WallsOnWedges {
 public:
  WallsOnWedges(const TopoDS_Shape& iShape, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls, const DraftWay& iWay,
                double iMostSteps, WedgeTries& ioTries, double iKnownReach = 0)
      : _Shape(iShape),
        _Maps(iMaps),
        _Walls(iWalls),
        _Way(iWay),
        _MostSteps(iMostSteps),
        _KnownReach(iKnownReach),
        _Tries(ioTries) {}

  Resurfaced Run() {
    constexpr double same = 1e-6;
    if (!FindOwnSolid()) return {};
    bool hasWideSteps = false, areFarOff = true, hasEndedAtFeatures = false;
    Resurfaced best;
    struct Outcome {
      bool IsRight, IsNearlyRight, IsOpen, HasRoof;
      double Steps;
    };
    const auto put = [&](WedgeEnding iEnding, double iReach) {
      Resurfaced moved = TryWedges(iEnding, iReach);
      if (iEnding == WedgeEnding::OnNeighbours) moved.Reach = iReach;
      hasWideSteps = hasWideSteps || moved.HasWideSteps;
      areFarOff = areFarOff && (moved.AreFarOff || (iEnding == WedgeEnding::Straight && !moved.HasWideSteps));
      if (!moved.Shape.IsNull() && (best.Shape.IsNull() || moved.Steps < best.Steps)) best = moved;
      return Outcome{!best.Shape.IsNull() && best.Steps <= FewSteps, std::exchange(_IsNearlyRight, false),
                     std::exchange(_AreOpen, false), std::exchange(_HasRoof, false), _Steps};
    };
    // That is quick.
    if (_Way.IsAdding() && put(WedgeEnding::Straight, WedgeBlock::Near).IsRight) return best;
    if (_KnownReach > WedgeBlock::Near && put(WedgeEnding::OnNeighbours, _KnownReach).IsRight) return best;
    // Neighbours that are nearly as steep as the wall, or sharpen to an edge, meet its new place far beyond the border.
    for (const WedgeEnding ending : {WedgeEnding::OnNeighbours, WedgeEnding::BelowNarrowFeatures}) {
      if (ending == WedgeEnding::BelowNarrowFeatures && (_NarrowFeatures.IsEmpty() || !_HasComeOff)) continue;
      double steps = 0;  // where they stay the same, it isn't because a block ends too soon
      for (double reach = WedgeBlock::Near; reach <= WedgeBlock::Far; reach *= WedgeBlock::Growth) {
        Outcome outcome = put(ending, reach);
        if (!_FilledBores.IsEmpty()) outcome = put(WedgeEnding::AtBores, reach);
        if (outcome.IsRight && outcome.IsOpen && outcome.HasRoof) continue;
        if (outcome.IsRight) return best;
        if (!outcome.IsOpen || !outcome.IsNearlyRight || _HasFreeEnds || std::abs(outcome.Steps - steps) <= same * steps) break;
        steps = outcome.Steps;
      }
      if (!best.Shape.IsNull() && best.Steps <= FewSteps) return best;
      // A hollow behind the wall is opened however the wedge ends.
      if (_HasFeatures && !_OpensBehind && !std::exchange(hasEndedAtFeatures, true) &&
          put(WedgeEnding::AtFeatures, WedgeBlock::Near).IsRight)
        return best;
    }
    if (_Way.IsAdding() && best.Shape.IsNull() && !hasWideSteps && TouchStandingPlanes())
      put(WedgeEnding::OnTangents, WedgeBlock::Near);
    best.HasWideSteps = hasWideSteps;
    best.AreFarOff = areFarOff;
    return best;
  }

  bool HasOpened() const { return _HasOpened; }

  Resurfaced RunStraight() {
    _MaySlope = true;
    return FindOwnSolid() ? PutWedges(WedgeEnding::Straight, WedgeBlock::Near) : Resurfaced();
  }

  Resurfaced RunToFloor() {
    const auto leavesGround = [this](const NewSurface& iWall) { return LeavesGround(iWall); };
    if (!FindOwnSolid() || std::ranges::none_of(_Walls, leavesGround)) return {};
    _Floor = _Way.Floor;
    const Resurfaced onGround = PutWedges(WedgeEnding::OnFloor, WedgeBlock::Near);
    if (_Floor || !_AreOpen) return onGround;
    _Floor = FindLevelFoot();
    return _Floor ? PutWedges(WedgeEnding::OnFloor, WedgeBlock::Near) : Resurfaced();
  }

 private:
  // As round walls may. They would come forward past such a plane, where they have no ground.
  bool TouchStandingPlanes() const {
    bool touch = false;
    for (const NewSurface& wall : _Walls)
      if (GeomAdaptor_Surface(wall.Surface).GetType() == GeomAbs_Cone)
        VisitEdges(wall.Face, [&](const TopoDS_Edge& iEdge) {
          for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
            touch = touch || (IsPlane(BRep_Tool::Surface(TopoDS::Face(next))) &&
                              std::ranges::none_of(_Walls, [&](const NewSurface& iOther) { return iOther.Face.IsSame(next); }) &&
                              IsSmooth(iEdge, TopoDS::Face(wall.Face), TopoDS::Face(next)));
        });
    return touch;
  }
  // Where one ending fails, what others have come to isn't lost.
  Resurfaced TryWedges(WedgeEnding iEnding, double iReach) {
    try {
      return PutWedges(iEnding, iReach);
    } catch (const Standard_Failure&) {
      return {};
    }
  }
  Resurfaced PutWedges(WedgeEnding iEnding, double iReach) {
    _IsStraight = iEnding == WedgeEnding::Straight;
    _OpensBehind = false;
    if (iEnding != WedgeEnding::AtBores) _FilledBores.Clear();
    const auto known = std::ranges::find_if(_Tries.Known, [&](const WedgeTries::Try& iTry) {
      return iTry.Ending == iEnding && iTry.Reach == iReach && iEnding != WedgeEnding::OnFloor;
    });
    if (known != _Tries.Known.end()) {
      _Blocks = known->Blocks;
      _NarrowFeatures = known->NarrowFeatures;
      _HasFeatures = known->HasFeatures;
      _HasFreeEnds = known->HasFreeEnds;
      _AreOpen = known->AreOpen;
      return Take(*known);
    }
    if (!MakeWedges(iEnding, iReach)) return {};
    if (_PassesFoot) {
      Resurfaced failed;
      failed.AreFarOff = true;
      return failed;
    }
    const NearCombination made = Combine();
    _Tries.Known.push_back({iEnding, iReach, _Blocks, _NarrowFeatures, _HasFeatures, _HasFreeEnds, _AreOpen, made});
    return Take(_Tries.Known.back());
  }
  bool MakeWedges(WedgeEnding iEnding, double iReach) {
    _Wedges.Clear();
    _Blocks.clear();
    _PassesFoot = false;
    const double side = _Way.IsAdding() ? 1 : -1;
    // What lies between the pieces of a plane, such as a round that passes a gap, ends as they do.
    for (const NewSurface& wall : _Walls) {
      if (FindBlockOf(wall)) continue;
      std::vector<TopoDS_Face> pieces;
      for (const NewSurface& other : _Walls)
        if (AreSamePlane(wall.Surface, other.Surface)) pieces.push_back(TopoDS::Face(other.Face));
      auto block = WedgeBlock::Find(pieces, wall.Surface, _Maps, _Way.Pull, side, iReach, iEnding == WedgeEnding::OnTangents);
      if (block && iEnding == WedgeEnding::OnFloor)
        block = WedgeBlock::Find(pieces, wall.Surface, _Maps, _Way.Pull, side, FindReachToFloor(pieces, *block));
      if (!block) return false;
      _Blocks.push_back({wall.Surface, *block});
      if (block->GetDepth() < Touching) continue;
      if (iEnding == WedgeEnding::Straight) {
        if (block->GetRulings() || !CutStraight(pieces, GeomAdaptor_Surface(wall.Surface).Plane())) return false;
        continue;
      }
      const TopTools_ListOfShape before = _Wedges;
      const bool wereOpen = _AreOpen;
      WedgeEnds ends = FindWedgeEnds(pieces, *block, _Maps, _Walls, _Way,
                                     iEnding == WedgeEnding::AtBores ? WedgeEnding::OnNeighbours : iEnding);
      if (iEnding == WedgeEnding::AtBores)
        for (TopTools_MapOfShape::Iterator bore(_FilledBores); bore.More(); bore.Next()) ends.Faces.Append(bore.Value());
      if (iEnding == WedgeEnding::OnFloor) EndAtFloor(*block, ends.Faces);
      _HasFeatures = _HasFeatures || ends.HasFeatures;
      _NarrowFeatures.Unite(ends.NarrowFeatures);
      _HasFreeEnds = _HasFreeEnds || std::any_of(ends.Faces.begin(), ends.Faces.end(), HasFreeForm);
      const auto isCutAllRound = [&] {
        return block->GoesRound() &&
               CutBlock(pieces, *block, FindWedgeEnds(pieces, *block, _Maps, _Walls, _Way, iEnding, true).Faces);
      };
      if (!CutBlock(pieces, *block, ends.Faces) && !isCutAllRound()) return false;
      if (iEnding == WedgeEnding::OnFloor && !_Floor && _AreOpen) return false;
      // What stands on a boss as wide as itself ends there, while the walls beside it go on down.
      const bool endsOnNeighbours = iEnding == WedgeEnding::OnNeighbours || iEnding == WedgeEnding::AtBores;
      if (_PassesFoot && endsOnNeighbours && !block->GetRulings() && pieces.size() < _Walls.size()) {
        _Wedges = before;
        _PassesFoot = false;
        _AreOpen = wereOpen;
        if (!CutBlock(pieces, *block, FindWedgeEnds(pieces, *block, _Maps, _Walls, _Way, WedgeEnding::AtFeatures).Faces))
          return false;
      }
    }
    return !_Wedges.IsEmpty();
  }

  // Whether a wall comes to stand beyond the border of its ground.
  bool LeavesGround(const NewSurface& iWall) const {
    const TopoDS_Face& wall = TopoDS::Face(iWall.Face);
    const auto block = WedgeBlock::Find({wall}, iWall.Surface, _Maps, _Way.Pull, 1, WedgeBlock::Near);
    bool leaves = false;
    VisitEdges(wall, [&](const TopoDS_Edge& iEdge) {
      for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
        leaves = leaves || (block && !next.IsSame(wall) && PassesBorder(iEdge, wall, TopoDS::Face(next), *block));
    });
    return leaves;
  }
  bool PassesBorder(const TopoDS_Edge& iFoot, const TopoDS_Face& iWall, const TopoDS_Face& iGround,
                    const WedgeBlock& iBlock) const {
    constexpr int steps = 40;  // a round wall may pass it along a small part of its foot
    constexpr double least = 0.5;
    TopoDS_Edge mate;
    VisitEdges(iGround, [&](const TopoDS_Edge& iEdge) {
      if (iEdge.IsSame(iFoot)) mate = iEdge;
    });
    ShapeAnalysis_Surface surface(BRep_Tool::Surface(iGround));
    const BRepTopAdaptor_FClass2d border(iGround, 1e-7);
    for (int k = 1; k < steps; ++k) {
      const double ratio = double(k) / steps;
      const auto wall = BorderAt(iFoot, iWall, ratio), ground = BorderAt(mate, iGround, 1 - ratio);
      if (!wall || !ground || wall->Inward * _Way.Pull < least || ground->Normal * _Way.Pull < 2 * _Way.Sine) return false;
      const double way = iBlock.DepthAt(wall->Point) / (ground->Inward * wall->Normal);
      const gp_Pnt place = wall->Point.Translated(ground->Inward * way);
      if (border.Perform(surface.ValueOfUV(place, 1e-7)) == TopAbs_OUT) return true;
    }
    return false;
  }

  DraftWay::Span FindHeights(const TopoDS_Shape& iFace) const {
    return FindSpan(iFace, [this](const gp_Pnt& iPoint) { return _Way.Pull * gp_Vec(iPoint.XYZ()); });
  }
  // On which the solid stands, if that is level.
  std::optional<double> FindLevelFoot() const {
    const double lowest = FindHeights(_Solid).Low;
    for (TopExp_Explorer face(_Solid, TopAbs_FACE); face.More(); face.Next())
      if (FindHeights(face.Current()).High < lowest + Touching) return lowest;
    return {};
  }
  // With which a block ends below the floor.
  double FindReachToFloor(const std::vector<TopoDS_Face>& iPieces, const WedgeBlock& iBlock) const {
    constexpr double more = 1.1;
    const double floor = _Floor ? *_Floor : FindHeights(_Solid).Low;
    double height = 0;
    for (const TopoDS_Face& piece : iPieces) height = std::max(height, FindHeights(piece).High - floor);
    return std::max(WedgeBlock::Near, more * height / std::max(iBlock.GetDepth(), Touching));
  }
  // What the solid has there already stays as it is, also hollow.
  void EndAtFloor(const WedgeBlock& iBlock, TopTools_ListOfShape& ioEnds) const {
    Bnd_Box place;
    BRepBndLib::Add(iBlock.GetShape(), place);
    const double reach = std::sqrt(place.SquareExtent());
    if (_Floor) {
      const gp_Vec middle((place.CornerMin().XYZ() + place.CornerMax().XYZ()) / 2);
      const gp_Pln floor(gp_Pnt((middle + _Way.Pull * (*_Floor - _Way.Pull * middle)).XYZ()), gp_Dir(_Way.Pull));
      ioEnds.Append(BRepBuilderAPI_MakeFace(floor, -reach, reach, -reach, reach).Face());
    }
    TopTools_MapOfShape others;  // that have got their ends, or need none
    for (const NewSurface& wall : _Walls)
      VisitEdges(wall.Face, [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
          if (next.IsSame(wall.Face) || FindRise(TopoDS::Face(next), _Way.Pull) < 0.5) others.Add(next);
      });
    for (TopExp_Explorer face(_Solid, TopAbs_FACE); face.More(); face.Next()) {
      Bnd_Box box;
      BRepBndLib::Add(face.Current(), box);
      const bool isFloor = _Floor && FindHeights(face.Current()).High < *_Floor + Touching;
      if (place.IsOut(box) || isFloor) continue;
      if (!others.Contains(face.Current())) ioEnds.Append(face.Current());
      CloseHolesFrom(TopoDS::Face(face.Current()), ioEnds);
    }
  }
  // What goes down through a hole ends with it, and doesn't spread below the ground.
  void CloseHolesFrom(const TopoDS_Face& iBottom, TopTools_ListOfShape& ioEnds) const {
    const BRepAdaptor_Surface surface(iBottom, false);
    if (surface.GetType() != GeomAbs_Plane || FindRise(iBottom, _Way.Pull) > -0.5) return;
    const TopoDS_Wire outer = OuterWireOf(iBottom);
    for (TopoDS_Iterator wire(iBottom); wire.More(); wire.Next())
      if (!wire.Value().IsSame(outer))
        ioEnds.Append(BRepBuilderAPI_MakeFace(surface.Plane(), TopoDS::Wire(wire.Value()), true).Face());
  }

  static bool HasFreeForm(const TopoDS_Shape& iFaces) {
    for (TopExp_Explorer face(iFaces, TopAbs_FACE); face.More(); face.Next()) {
      const GeomAbs_SurfaceType type = BRepAdaptor_Surface(TopoDS::Face(face.Current()), false).GetType();
      if (type == GeomAbs_BezierSurface || type == GeomAbs_BSplineSurface) return true;
    }
    return false;
  }

  const WedgeBlock* FindBlockOf(const NewSurface& iWall) const {
    for (const auto& [surface, block] : _Blocks)
      if (AreSamePlane(surface, iWall.Surface)) return &block;
    return nullptr;
  }

  bool FindOwnSolid() {
    for (TopExp_Explorer solid(_Shape, TopAbs_SOLID); solid.More(); solid.Next()) {
      TopTools_IndexedMapOfShape faces;
      TopExp::MapShapes(solid.Current(), TopAbs_FACE, faces);
      if (std::ranges::all_of(_Walls, [&](const NewSurface& iWall) { return faces.Contains(iWall.Face); }))
        _Solid = solid.Current();
    }
    return !_Solid.IsNull();
  }

  // Where an end goes on into a piece it leaves faces and edges there that bound nothing.
  static TopoDS_Shape WithoutTails(const TopoDS_Shape& iPiece) {
    TopTools_MapOfShape borders;
    BRepTools_ReShape reshape;
    const auto isTail = [](const TopoDS_Shape& iCell) { return iCell.Orientation() > TopAbs_REVERSED; };
    bool isAny = false;
    for (TopExp_Explorer face(iPiece, TopAbs_FACE); face.More(); face.Next()) {
      if (isTail(face.Current())) {
        reshape.Remove(face.Current());
        isAny = true;
        continue;
      }
      for (TopExp_Explorer edge(face.Current(), TopAbs_EDGE); edge.More(); edge.Next())
        if (!isTail(edge.Current())) borders.Add(edge.Current());
    }
    for (TopExp_Explorer edge(iPiece, TopAbs_EDGE); edge.More(); edge.Next())
      if (!borders.Contains(edge.Current())) {
        reshape.Remove(edge.Current());
        isAny = true;
      }
    return isAny ? reshape.Apply(iPiece) : iPiece;
  }

  // Behind the walls' borders, where the wedge has some depth.
  struct PlaceBehind {
    gp_Pnt Point;
    gp_Dir ToBack;  // of the block, which is near
  };
  std::vector<PlaceBehind> FindPlacesBehind(const std::vector<TopoDS_Face>& iPieces, const WedgeBlock& iBlock) const {
    constexpr double beside = 1e-2, behind = 1e-4;
    const double side = _Way.IsAdding() ? 1 : -1;
    std::vector<PlaceBehind> places;
    for (const TopoDS_Face& piece : iPieces)
      VisitBorders(piece, [&](const WallBorder& iBorder) {
        const gp_Pnt place = iBorder.Point.Translated(iBorder.Inward * beside + iBorder.Normal * (side * behind));
        if (iBlock.DepthAt(place) > 2 * behind) places.push_back({place, iBorder.Normal * -side});
      });
    return places;
  }
  static bool HasAnyWithin(const TopoDS_Shape& iSolid, const std::vector<PlaceBehind>& iPlaces) {
    Bnd_Box box;
    BRepBndLib::Add(iSolid, box);
    FacesForLines known;
    return std::ranges::any_of(iPlaces, [&](const PlaceBehind& iPlace) {
      return !box.IsOut(iPlace.Point) && FacesAlong(iSolid, iPlace.ToBack, known).IsInMatter(iPlace.Point);
    });
  }

  // Whether all of what an inner border of a flat wall goes round is matter, as below pins and raised letters.
  static bool IsBoss(const TopoDS_Face& iWall, const TopoDS_Shape& iBorder, const gp_Vec& iOut, FacesAlong& ioOutwards) {
    constexpr double behind = 1e-3;
    const TopoDS_Face within = BRepBuilderAPI_MakeFace(BRepAdaptor_Surface(iWall, false).Plane(), TopoDS::Wire(iBorder), true);
    return !AnyPlaceIfNarrow(
        within, [&](const gp_Pnt& iPoint, const gp_Vec&) { return !ioOutwards.IsInMatter(iPoint.Translated(iOut * -behind)); });
  }
  // Whether what stands within a border is a pipe.
  bool IsRoundPipe(const TopoDS_Face& iWall, const TopoDS_Shape& iBorder, const gp_Vec& iOut) const {
    bool isPipe = true;
    VisitEdges(iBorder, [&](const TopoDS_Edge& iEdge) {
      isPipe = isPipe && BRepAdaptor_Curve(iEdge).GetType() == GeomAbs_Circle;
      for (const TopoDS_Shape& next : _Maps.OfEdge.FindFromKey(iEdge))
        if (!next.IsSame(iWall))
          VisitEdges(next, [&](const TopoDS_Edge& iMate) {
            const auto beside = iMate.IsSame(iEdge) ? BorderAt(iMate, TopoDS::Face(next), 0.5) : std::nullopt;
            isPipe = isPipe && (!beside || beside->Inward * iOut > SmoothCorner);
          });
    });
    return isPipe;
  }
  // The engine does better with wedges that reach into a pipe than with those that lie at it.
  static TopoDS_Shape Narrow(const TopoDS_Shape& iBorder) {
    constexpr double share = 0.99;
    const BRepAdaptor_Curve circle(TopoDS::Edge(TopExp_Explorer(iBorder, TopAbs_EDGE).Current()));
    gp_Trsf narrower;
    narrower.SetScale(circle.Circle().Location(), share);
    return BRepBuilderAPI_Transform(iBorder, narrower, true).Shape();
  }

  // Wedges go through what stands on a wall, and cover it where it is low. Round it they would leave a pit there.
  TopoDS_Face WithoutBosses(const TopoDS_Face& iWall) const {
    const TopoDS_Wire outer = OuterWireOf(iWall);
    const gp_Vec out = PlaceWithin(iWall).second.Normalized();
    FacesAlong outwards(_Solid, gp_Dir(out));
    TopoDS_Shape bare = iWall.EmptyCopied().Oriented(TopAbs_FORWARD);
    const BRep_Builder make;
    for (TopoDS_Iterator wire(iWall, false); wire.More(); wire.Next())
      if (wire.Value().IsSame(outer))
        make.Add(bare, wire.Value());
      else if (!IsBoss(iWall, wire.Value(), out, outwards))
        make.Add(bare, IsRoundPipe(iWall, wire.Value(), out) ? Narrow(wire.Value()) : wire.Value());
    return TopoDS::Face(bare.Oriented(iWall.Orientation()));
  }

  // Straight out of the wall, whatever lies beside it.
  bool CutStraight(const std::vector<TopoDS_Face>& iPieces, const gp_Pln& iNew) {
    for (const TopoDS_Face& piece : iPieces) {
      TopoDS_Shape wedge;
      try {
        wedge = MakeStraightWedge(WithoutBosses(piece), iNew);
        if (!wedge.IsNull() && _Way.IsAdding()) wedge = EndOnSlopes(wedge, piece, iNew, _Maps, _Way.Pull);
      } catch (const Standard_Failure&) {
      }
      if (wedge.IsNull()) return false;
      _Wedges.Append(wedge);
    }
    return !_Wedges.IsEmpty();
  }

  template <class IsMeant>
  static bool HasPlaceBefore(const TopoDS_Face& iFace, const TopoDS_Face& iOther, const IsMeant& iIsMeant) {
    ShapeAnalysis_Surface surface(BRep_Tool::Surface(iOther));
    const BRepTopAdaptor_FClass2d classifier(iOther, 1e-7);
    return AnyPlaceIfNarrow(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      return classifier.Perform(surface.ValueOfUV(iPoint, 1e-7)) == TopAbs_IN && iIsMeant(iPoint, iNormal);
    });
  }

  // Whether a back of a block lies behind a wall, if only in part. At a sharp edge, as where a bore grazes a round wall, the back
  // of what lies beside it reaches a little over the edge, but not into matter.
  bool LiesBehind(const TopoDS_Face& iBack, const TopoDS_Face& iWall, FacesForLines& ioKnown) const {
    return HasPlaceBefore(iBack, iWall, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      return !_Way.IsAdding() || FacesAlong(_Solid, gp_Dir(iNormal), ioKnown).IsInMatter(iPoint);
    });
  }

  // The same comes again where what stood on the wall is gone, or others have leaned since.
  const WedgeCuts::Cut& CutOnce(const WedgeBlock& iBlock, const TopTools_ListOfShape& iEnds) {
    std::vector<double> places;
    const auto notePlace = [&](const gp_Pnt& iPoint) { places.insert(places.end(), {iPoint.X(), iPoint.Y(), iPoint.Z()}); };
    const auto notePlaces = [&](const TopoDS_Shape& iFaces) {
      for (TopExp_Explorer face(iFaces, TopAbs_FACE); face.More(); face.Next()) {
        notePlace(PlaceWithin(TopoDS::Face(face.Current())).first);
        VisitEdges(face.Current(), [&](const TopoDS_Edge& iEdge) { std::ranges::for_each(PointsOn(iEdge), notePlace); });
      }
    };
    notePlaces(iBlock.GetShape());
    for (const TopoDS_Shape& end : iEnds) notePlaces(end);
    std::vector<WedgeCuts::Cut>& cuts = _Tries.Cuts->Known;
    if (const auto known = std::ranges::find(cuts, places, &WedgeCuts::Cut::Places); known != cuts.end()) return *known;
    TopTools_ListOfShape block;
    block.Append(iBlock.GetShape());
    SoundSplitter splitter;
    WedgeCuts::Cut& cut = cuts.emplace_back(places, splitter.Split(block, iEnds));
    if (!cut.IsSound) return cut;
    const auto appendImages = [&](const TopTools_ListOfShape& iFaces, TopTools_ListOfShape& ioImages) {
      for (const TopoDS_Shape& face : iFaces) {
        TopTools_ListOfShape images = splitter.Modified(face);
        if (images.IsEmpty()) images.Append(face);
        ioImages.Append(images);
      }
    };
    cut.Pieces = splitter.Shape();
    appendImages(iBlock.GetBacks(), cut.Backs);
    appendImages(iBlock.GetFarSides(), cut.FarSides);
    return cut;
  }

  // That a wedge reaches. Nothing ends what is added below the whole solid.
  void NoteFarSide(const TopoDS_Shape& iSide) {
    _AreOpen = true;
    _PassesFoot = _PassesFoot || (_Way.IsAdding() && !_Floor && FindHeights(iSide).High < FindHeights(_Solid).Low);
  }

  // Takes the pieces that lie at the wall.
  bool CutBlock(const std::vector<TopoDS_Face>& iPieces, const WedgeBlock& iBlock, const TopTools_ListOfShape& iEnds) {
    if (iEnds.IsEmpty()) {
      for (const TopoDS_Shape& side : iBlock.GetFarSides()) NoteFarSide(side);
      _Wedges.Append(iBlock.GetShape());
      return true;
    }
    const WedgeCuts::Cut& cut = CutOnce(iBlock, iEnds);
    if (!cut.IsSound) return false;
    TopTools_ListOfShape atWall;
    FacesForLines known;
    for (const TopoDS_Shape& back : cut.Backs)
      if (std::ranges::any_of(iPieces, [&](const TopoDS_Face& iPiece) { return LiesBehind(TopoDS::Face(back), iPiece, known); }))
        atWall.Append(back);
    const std::vector<PlaceBehind> behind = FindPlacesBehind(iPieces, iBlock);  // where a strip of a wall lies at a wide back
    TopTools_ListOfShape pieces;
    for (TopExp_Explorer piece(cut.Pieces, TopAbs_SOLID); piece.More(); piece.Next()) {
      TopTools_IndexedMapOfShape faces;
      TopExp::MapShapes(piece.Current(), TopAbs_FACE, faces);
      const auto isOfPiece = [&](const TopoDS_Shape& iFace) { return faces.Contains(iFace); };
      if (std::ranges::none_of(atWall, isOfPiece) &&
          (std::ranges::none_of(cut.Backs, isOfPiece) || !HasAnyWithin(piece.Current(), behind)))
        continue;
      pieces.Append(piece.Current());
      for (const TopoDS_Shape& side : cut.FarSides)
        if (isOfPiece(side)) NoteFarSide(side);
    }
    if (_Way.IsAdding()) FillGaps(cut, pieces);
    return !pieces.IsEmpty() && Join(pieces);
  }

  // Faces of pieces of one block. Those that two of them have in common lie within.
  struct PieceFaces {
    explicit PieceFaces(const TopTools_ListOfShape& iPieces) {
      for (const TopoDS_Shape& piece : iPieces)
        for (TopExp_Explorer face(piece, TopAbs_FACE); face.More(); face.Next()) {
          if (face.Current().Orientation() > TopAbs_REVERSED) continue;
          const int index = Faces.Add(face.Current()) - 1;
          Uses.resize(Faces.Extent());
          ++Uses[index];
        }
      for (int face = 1; face <= Faces.Extent(); ++face)
        if (Uses[face - 1] == 1) TopExp::MapShapesAndAncestors(Faces(face), TopAbs_EDGE, TopAbs_FACE, OuterOfEdge);
    }
    TopTools_IndexedMapOfShape Faces;
    std::vector<int> Uses;
    TopTools_IndexedDataMapOfShapeListOfShape OuterOfEdge;
  };

  // Pieces that touch each other along an edge alone leave two gaps there: a hollow that goes on, and what lies before matter
  // beyond its corner. That belongs to the wedge, too.
  void FillGaps(const WedgeCuts::Cut& iCut, TopTools_ListOfShape& ioPieces) const {
    const PieceFaces own(ioPieces);
    TopTools_MapOfShape touching;
    for (int edge = 1; edge <= own.OuterOfEdge.Extent(); ++edge)
      if (own.OuterOfEdge(edge).Extent() > 2) touching.Add(own.OuterOfEdge.FindKey(edge));
    if (touching.IsEmpty()) return;
    for (TopExp_Explorer piece(iCut.Pieces, TopAbs_SOLID); piece.More(); piece.Next()) {
      if (ioPieces.Contains(piece.Current())) continue;
      TopTools_IndexedMapOfShape faces;
      TopExp::MapShapes(piece.Current(), TopAbs_FACE, faces);
      if (std::ranges::any_of(iCut.Backs, [&](const TopoDS_Shape& iBack) {
            return faces.Contains(iBack) && BeginsBeforeMatter(TopoDS::Face(iBack), piece.Current(), touching);
          }))
        ioPieces.Append(piece.Current());
    }
  }
  // Where some edges of a piece leave its back.
  bool BeginsBeforeMatter(const TopoDS_Face& iBack, const TopoDS_Shape& iPiece, const TopTools_MapOfShape& iEdges) const {
    constexpr double beside = 1e-3;
    TopTools_IndexedDataMapOfShapeListOfShape corners;
    TopExp::MapShapesAndUniqueAncestors(iBack, TopAbs_VERTEX, TopAbs_EDGE, corners);
    const gp_Dir normal(PlaceWithin(iBack).second);
    return std::ranges::any_of(EdgesIn(iPiece), [&](const TopoDS_Edge& iEdge) {
      if (!iEdges.Contains(iEdge)) return false;
      for (const TopoDS_Vertex& end : {TopExp::FirstVertex(iEdge), TopExp::LastVertex(iEdge)}) {
        if (!corners.Contains(end) || corners.FindFromKey(end).Extent() != 2) continue;
        const gp_Pnt corner = BRep_Tool::Pnt(end);
        gp_XYZ place;
        for (const TopoDS_Shape& border : corners.FindFromKey(end)) {
          const std::vector<gp_Pnt> points = PointsOn(TopoDS::Edge(border));
          const gp_Pnt& next =
              points.front().Distance(corner) < points.back().Distance(corner) ? points[1] : points[points.size() - 2];
          place += (corner.XYZ() + (next.XYZ() - corner.XYZ()) * std::min(1., beside / corner.Distance(next))) / 2;
        }
        if (FacesAlong(_Solid, normal).IsInMatter(place)) return true;
      }
      return false;
    });
  }

  // Pieces of one block have faces in common, which go.
  bool Join(const TopTools_ListOfShape& iPieces) {
    auto [faces, uses, owners] = PieceFaces(iPieces);
    const BRep_Builder make;
    for (int first = 1; first <= faces.Extent(); ++first) {
      if (std::exchange(uses[first - 1], 0) != 1) continue;
      TopoDS_Shell shell;
      make.MakeShell(shell);
      TopTools_ListOfShape front;
      for (front.Append(faces(first)); !front.IsEmpty(); front.RemoveFirst()) {
        const TopoDS_Shape face = front.First();
        make.Add(shell, face);
        for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) {
          const TopTools_ListOfShape& around = owners.FindFromKey(edge.Current());
          if (around.Extent() > 2) continue;  // they may touch along an edge
          for (const TopoDS_Shape& next : around)
            if (const int index = faces.FindIndex(next); std::exchange(uses[index - 1], 0) == 1) front.Append(faces(index));
        }
      }
      shell.Closed(BRep_Tool::IsClosed(shell));
      TopoDS_Solid solid;
      make.MakeSolid(solid);
      make.Add(solid, shell);
      if (!shell.Closed() || VolumeInside(solid) < 0) return false;
      _Wedges.Append(WithoutTails(solid));
    }
    return true;
  }

  // Of what goes behind the walls. Wedges may reach far beside these, where nothing larger may come off.
  double FindMostCrumbs() const {
    constexpr double most = 0.01;
    double volume = 0;
    for (const NewSurface& wall : _Walls) volume += AreaOf(wall.Face) * FindBlockOf(wall)->GetDepth() / 2;
    return most * volume;
  }

  NearCombination Combine() {
    // What they have in common with the solid, if only surfaces, leads the engine astray at times.
    for (TopoDS_Shape& wedge : _Wedges) wedge = BRepBuilderAPI_Copy(wedge, true).Shape();
    return CombineNear(_Solid, _Wedges, _Way.IsAdding(), _Way.IsAdding() ? 0 : FindMostCrumbs());
  }
  Resurfaced Take(WedgeTries::Try& ioTry) {
    const NearCombination& made = ioTry.Made;
    _HasComeOff = _HasComeOff || made.Shape.IsNull();
    if (made.Shape.IsNull() || made.Shape.NbChildren() != _Solid.NbChildren()) return {};
    // An odd number means that the skin touches itself.
    const int opened = FindEulerNumber(made.Shape) - FindEulerNumber(_Solid);
    _HasOpened = _HasOpened || opened != 0;
    _OpensBehind = !_Way.IsAdding() && (_Way.MayOpenHoles ? opened % 2 : opened) != 0;
    if (_OpensBehind) return {};
    return Trace(ioTry);
  }

  // The wall whose new surface a face lies on, from 1; else 0. Round ones may reach beyond their walls where what lies beside
  // these slants.
  int FindWall(const TopoDS_Face& iFace) const {
    std::vector<gp_Pnt> places;
    VisitBorders(iFace, [&](const WallBorder& iBorder) { places.push_back(iBorder.Point.Translated(iBorder.Inward * 1e-3)); });
    if (places.empty()) return 0;
    int found = 0;
    double least = 1e300;
    for (std::size_t k = 0; k < _Walls.size(); ++k) {
      const GeomAdaptor_Surface surface(_Walls[k].Surface);
      const auto distanceOf = [&](const gp_Pnt& iPlace) {
        double u = 0, v = 0;
        if (surface.GetType() == GeomAbs_Plane)
          ElSLib::Parameters(surface.Plane(), iPlace, u, v);
        else if (surface.GetType() == GeomAbs_Cone)
          ElSLib::Parameters(surface.Cone(), iPlace, u, v);
        else
          ShapeAnalysis_Surface(_Walls[k].Surface).ValueOfUV(iPlace, 1e-7).Coord(u, v);
        return surface.Value(u, v).Distance(iPlace);
      };
      const WedgeBlock& block = *FindBlockOf(_Walls[k]);
      if (distanceOf(places.back()) >= Touching ||
          std::ranges::none_of(places, [&](const gp_Pnt& iPlace) { return block.IsBeside(iPlace); }))
        continue;
      double farthest = 0;  // a round wall touches the planes beside it
      for (const gp_Pnt& place : places) farthest = std::max(farthest, distanceOf(place));
      const bool isNearer = found > 0 && block.GoesRound() && _Walls[k].Surface == _Walls[found - 1].Surface
                                ? FindLikeness(iFace, _Walls[k].Face) > FindLikeness(iFace, _Walls[found - 1].Face)
                                : farthest < least;
      if (isNearer) found = static_cast<int>(k) + 1;
      least = std::min(least, farthest);
    }
    return found;
  }

  // Of normals: of the pieces of a whole round each has its own side.
  static double FindLikeness(const TopoDS_Shape& iFace, const TopoDS_Shape& iOther) {
    return PlaceWithin(TopoDS::Face(iFace)).second.Normalized() * PlaceWithin(TopoDS::Face(iOther)).second.Normalized();
  }

  // What has stayed of the solid, also in part.
  TopTools_MapOfShape FindOldCells(const NearCombination& iMade) const {
    TopTools_MapOfShape old;
    for (TopExp_Explorer face(_Solid, TopAbs_FACE); face.More(); face.Next()) {
      TopTools_IndexedMapOfShape cells;
      TopExp::MapShapes(face.Current(), cells);
      for (int k = 1; k <= cells.Extent(); ++k)
        if (const TopTools_ListOfShape* const images = iMade.Images.Seek(cells(k)))
          for (const TopoDS_Shape& image : *images) old.Add(image);
        else
          old.Add(cells(k));
    }
    return old;
  }

  // The old faces that go on smoothly into new ones: those that they touch the longest. Neighbours may lie on one plane, and all
  // that comes beside them, too.
  static TopTools_DataMapOfShapeShape FindSources(const std::vector<TopoDS_Shape>& iFaces,
                                                  const TopTools_IndexedDataMapOfShapeListOfShape& iOwners,
                                                  const TopTools_MapOfShape& iOld) {
    TopTools_DataMapOfShapeShape sources;
    for (bool hasChanged = true; std::exchange(hasChanged, false);) {
      const TopTools_DataMapOfShapeShape known = sources;
      for (const TopoDS_Shape& face : iFaces) {
        if (known.IsBound(face)) continue;
        double longest = 0;
        VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
          const std::vector<gp_Pnt> points = PointsOn(iEdge);
          for (const TopoDS_Shape& next : iOwners.FindFromKey(iEdge)) {
            const double length = points.front().Distance(points.back());
            if (length <= longest || !(iOld.Contains(next) || known.IsBound(next)) ||
                !IsSmooth(iEdge, TopoDS::Face(face), TopoDS::Face(next)))
              continue;
            longest = length;
            sources.Bind(face, iOld.Contains(next) ? next : known.Find(next));
            hasChanged = true;
          }
        });
      }
    }
    return sources;
  }

  // New faces that begin at the border of some old ones.
  static TopTools_MapOfShape FindBelowFeatures(const std::vector<TopoDS_Shape>& iNew, const TopTools_MapOfShape& iFeatures,
                                               const TopTools_IndexedDataMapOfShapeListOfShape& iOwners) {
    TopTools_MapOfShape below;
    for (const TopoDS_Shape& face : iNew)
      VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : iOwners.FindFromKey(iEdge))
          if (iFeatures.Contains(next)) below.Add(face);
      });
    return below;
  }

  // Whether the side of a wedge hangs over a round that comes smoothly out of the wall. Others slope up or down as what lies
  // beside the wall does.
  bool HangsOverRound(const TopoDS_Face& iSide, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners,
                      const TopTools_MapOfShape& iOld) const {
    constexpr double alike = 0.995, least = 1e-3;
    const auto comesOut = [&](const TopoDS_Face& iRound, const WallBorder& iBorder) {
      return std::ranges::any_of(_Walls, [&](const NewSurface& iWall) {
        const gp_Vec out = PlaceWithin(TopoDS::Face(iWall.Face)).second.Normalized();
        bool comes = false;
        if (out * iBorder.Normal > alike)
          VisitBorders(iRound, [&](const WallBorder& iFar) { comes = comes || out * gp_Vec(iBorder.Point, iFar.Point) > least; });
        return comes;
      });
    };
    bool hangs = false;
    VisitEdges(iSide, [&](const TopoDS_Edge& iEdge) {
      for (const TopoDS_Shape& next : iOwners.FindFromKey(iEdge))
        if (const auto border = iOld.Contains(next) ? BorderAt(iEdge, TopoDS::Face(next), 0.5) : std::nullopt)
          hangs = hangs || comesOut(TopoDS::Face(next), *border);
    });
    return hangs;
  }
  // Leaning too little, or looking down, too.
  double FindSteepShare(const TopoDS_Face& iFace, bool iIsUpright) const {
    constexpr double exact = 1e-3;
    const bool isFlat = BRepAdaptor_Surface(iFace, false).GetType() == GeomAbs_Plane;
    int all = 0, steep = 0;
    AnyPlaceIfNarrow(iFace, [&](const gp_Pnt&, const gp_Vec& iNormal) {
      const double rise = iNormal * _Way.Pull;
      ++all;
      const bool isOther = isFlat && iIsUpright && std::abs(rise) < 2 * _Way.Sine && std::abs(rise - _Way.Sine) > exact;
      steep += isOther || (iIsUpright ? std::abs(rise) : rise) < _Way.Sine - LeastRise;
      return false;
    });
    return all == 0 ? 1 : double(steep) / all;
  }

  // Whether the back of a wedge lies bare, as where that has gone on past the end of its wall: then it is a fin there.
  bool IsBareBack(const TopoDS_Face& iFace) const {
    constexpr double more = 1.01;
    return _Way.IsAdding() && std::ranges::any_of(_Blocks, [&](const auto& iBlock) {
             const WedgeBlock& block = iBlock.second;
             const double overlap = block.GetOverlap();
             return !AnyPlaceIfNarrow(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
               const double outward = block.OutwardOf(iPoint);
               return std::abs(outward) > more * overlap ||
                      block.OutwardOf(iPoint.Translated(iNormal * overlap)) > outward - overlap / more;
             });
           });
  }

  // Whether a wall stands as before. Of several wedges the engine may lose some.
  bool HasLeftWall(const NearCombination& iMade, const TopTools_DataMapOfShapeInteger& iNew) const {
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(iMade.Shape, TopAbs_FACE, faces);
    return std::ranges::any_of(_Walls, [&](const NewSurface& iWall) {
      if (FindBlockOf(iWall)->GetDepth() < Touching) return false;
      Bnd_Box place;  // others may lie on the same surface farther up
      BRepBndLib::Add(iWall.Face, place);
      place.Enlarge(FindBlockOf(iWall)->GetDepth());
      for (TopTools_DataMapOfShapeInteger::Iterator face(iNew); face.More(); face.Next()) {
        Bnd_Box box;
        BRepBndLib::Add(face.Key(), box);
        if (!place.IsOut(box) && AreSamePlane(_Walls[face.Value() - 1].Surface, iWall.Surface)) return false;
      }
      const TopTools_ListOfShape* const images = iMade.Images.Seek(iWall.Face);
      return images ? !images->IsEmpty() : faces.Contains(iWall.Face);
    });
  }

  // Old faces of bores into which wedges have gone, through bosses on their walls: those beside new bottoms.
  TopTools_MapOfShape FindFilledBores(const NearCombination& iMade, const TopTools_DataMapOfShapeInteger& iNew,
                                      const TopTools_IndexedDataMapOfShapeListOfShape& iOwners) const {
    TopTools_MapOfShape sides;
    if (!_Way.IsAdding() || !_HasFeatures) return sides;
    const auto isBottom = [&](const TopoDS_Face& iFace) {
      bool isWithin = true;
      VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
        const auto own = BorderAt(iEdge, iFace, 0.5);
        for (const TopoDS_Shape& next : iOwners.FindFromKey(iEdge))
          if (const auto beside =
                  next.IsSame(iFace) ? std::nullopt : BorderAt(TopoDS::Edge(iEdge.Reversed()), TopoDS::Face(next), 0.5))
            isWithin = isWithin && own && beside->Inward * own->Normal > SmoothCorner;
      });
      return isWithin;
    };
    for (TopTools_DataMapOfShapeInteger::Iterator each(iNew); each.More(); each.Next())
      if (const TopoDS_Face& face = TopoDS::Face(each.Key());
          isBottom(face) && std::ranges::none_of(_Walls, [&](const NewSurface& iWall) {
            return AreSamePlane(iWall.Surface, _Walls[each.Value() - 1].Surface) &&
                   HasPlaceBefore(face, TopoDS::Face(iWall.Face), [](const gp_Pnt&, const gp_Vec&) { return true; });
          }))
        VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
          for (const TopoDS_Shape& next : iOwners.FindFromKey(iEdge))
            if (!next.IsSame(face)) sides.Add(next);
        });
    TopTools_MapOfShape bores;
    for (TopExp_Explorer old(_Solid, TopAbs_FACE); old.More() && !sides.IsEmpty(); old.Next()) {
      const TopTools_ListOfShape* const images = iMade.Images.Seek(old.Current());
      if (images ? std::any_of(images->begin(), images->end(), [&](const TopoDS_Shape& iImage) { return sides.Contains(iImage); })
                 : sides.Contains(old.Current()))
        bores.Add(old.Current());
    }
    return bores;
  }

  // A plane that leans, but by another angle, as beside a bevel that has leaned without the wall.
  bool IsIdle(const TopoDS_Face& iFace) const {
    constexpr double exact = 1e-3, upright = 0.01;
    if (BRepAdaptor_Surface(iFace, false).GetType() != GeomAbs_Plane) return false;
    const double rise = std::abs(FindRise(iFace, _Way.Pull));
    return rise > upright && rise < 2 * _Way.Sine && std::abs(rise - _Way.Sine) > exact;
  }

  // A level plane in the air that was nowhere before, as beside a bevel that ends behind the wall's new place. One that looks the
  // other way doesn't go on into it: the wedge has left a pit over a boss.
  bool IsLedge(const TopoDS_Face& iFace) const {
    constexpr double level = 1 - 1e-6, least = 1.5e-3;  // wide, as a share of the solid's size
    const double rise = FindRise(iFace, _Way.Pull);
    if (BRepAdaptor_Surface(iFace, false).GetType() != GeomAbs_Plane || std::abs(rise) < level) return false;
    double width = 0;
    VisitBorders(iFace, [&](const WallBorder& iBorder) {
      for (const auto& [surface, block] : _Blocks) width = std::max(width, std::abs(block.OutwardOf(iBorder.Point)));
    });
    Bnd_Box box;
    BRepBndLib::Add(_Solid, box, false);
    const double height = FindHeights(iFace).High;
    if (width < least * std::sqrt(box.SquareExtent()) || (_Way.Floor && std::abs(height - *_Way.Floor) < Touching)) return false;
    for (TopExp_Explorer face(_Solid, TopAbs_FACE); face.More(); face.Next())
      if (const DraftWay::Span heights = FindHeights(face.Current());
          heights.Low > height - Touching && heights.High < height + Touching &&
          rise * FindRise(TopoDS::Face(face.Current()), _Way.Pull) > 0)
        return false;
    return true;
  }

  static bool HasAnyEdgeOf(const TopoDS_Face& iFace, const TopTools_MapOfShape& iEdges) {
    return std::ranges::any_of(EdgesIn(iFace), [&](const TopoDS_Edge& iEdge) { return iEdges.Contains(iEdge); });
  }

  // What has come beside the new walls goes on from their neighbours, with which it is joined; else it is a step.
  Resurfaced Trace(WedgeTries::Try& ioTry) {
    const NearCombination& made = ioTry.Made;
    Resurfaced moved;
    moved.Images = made.Images;
    const TopTools_MapOfShape old = FindOldCells(made);
    TopTools_DataMapOfShapeInteger walls;  // new faces, by the numbers of those whose place they take
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    TopExp::MapShapesAndAncestors(made.Shape, TopAbs_EDGE, TopAbs_FACE, owners);
    TopTools_MapOfShape between;
    std::vector<TopoDS_Shape> beside;
    double leaning = 0;
    for (TopExp_Explorer face(made.Shape, TopAbs_FACE); face.More(); face.Next()) {
      if (old.Contains(face.Current())) continue;
      if (const int wall = FindWall(TopoDS::Face(face.Current()))) {
        walls.Bind(face.Current(), wall);
        leaning += AreaOf(face.Current());
        continue;
      }
      beside.push_back(face.Current());
    }
    if (walls.IsEmpty() || HasLeftWall(made, walls)) return {};
    _FilledBores = FindFilledBores(made, walls, owners);
    if (!_FilledBores.IsEmpty()) return {};
    const auto isFlat = [](const TopoDS_Shape& iFace) {
      return BRepAdaptor_Surface(TopoDS::Face(iFace), false).GetType() == GeomAbs_Plane;
    };
    const TopTools_DataMapOfShapeShape sources = FindSources(beside, owners, old);
    const auto sourceOf = [&](const TopoDS_Shape& iFace) {
      const TopoDS_Shape* const source = sources.Seek(iFace);
      return source ? *source : iFace;
    };
    const auto goesOn = [&](const TopoDS_Shape& iEdge, const TopoDS_Shape& iFace, const TopoDS_Shape& iNext) {
      if (walls.IsBound(iFace) || walls.IsBound(iNext))
        return walls.IsBound(iFace) && walls.IsBound(iNext) && walls.Find(iFace) == walls.Find(iNext);
      const bool isOld = old.Contains(iFace), isNextOld = old.Contains(iNext);
      const bool isNew = isOld != isNextOld || !old.Contains(iEdge);
      if (!isNew || (!isOld && !isNextOld && !isFlat(iFace))) return false;  // no closed faces
      if (!(isOld && isNextOld) && isFlat(iFace) && !sourceOf(iFace).IsSame(sourceOf(iNext))) return false;
      return IsSmooth(TopoDS::Edge(iEdge), TopoDS::Face(iFace), TopoDS::Face(iNext));
    };
    for (int k = 1; k <= owners.Extent(); ++k)
      if (owners(k).Extent() == 2 && goesOn(owners.FindKey(k), owners(k).First(), owners(k).Last()))
        between.Add(owners.FindKey(k));

    const bool areFlat = _Way.IsAdding() &&
                         std::ranges::none_of(_Blocks, [](const auto& iBlock) { return iBlock.second.GetRulings().has_value(); });
    // What goes on below narrow features is neither, nor what goes on smoothly from old faces where sides may slope. Elsewhere
    // that holds for splines alone, as beside letters, as they can't be joined. Planes and rounds can: if they aren't, other ways
    // to lean may leave whole faces.
    TopTools_MapOfShape goingOn = FindBelowFeatures(beside, ImagesOf(_NarrowFeatures, made.Images), owners);
    const auto isSpline = [](const TopoDS_Shape& iFace) {
      return BRepAdaptor_Surface(TopoDS::Face(iFace), false).GetType() >= GeomAbs_BezierSurface;
    };
    for (const TopoDS_Shape& face : beside)
      if (const TopoDS_Shape* const source = sources.Seek(face);
          source && (_MaySlope || (isSpline(face) && (!_Way.IsAdding() || isSpline(*source)))))
        goingOn.Add(face);
    // What can't be joined is a step in any case: most wedges fail by that, and to join the rest takes long.
    constexpr double farOff = 2;
    double lost = 0;
    for (const TopoDS_Shape& each : beside)
      if (const TopoDS_Face& face = TopoDS::Face(each); !goingOn.Contains(face) && !HasAnyEdgeOf(face, between))
        lost += (areFlat ? FindSteepShare(face, !HangsOverRound(face, owners, old)) : 1) * AreaOf(face);
    if (lost > std::max(_MostSteps, WidestSteps) * leaning) {
      Resurfaced failed;
      failed.AreFarOff = lost > farOff * WidestSteps * leaning;
      return failed;
    }

    TopTools_DataMapOfShapeListOfShape joinedImages;
    TopoDS_Shape whole = made.Shape;
    if (!between.IsEmpty()) {
      if (!ioTry.Joined) ioTry.Joined = JoinAcross(made.Shape, between);
      whole = ioTry.Joined->Shape;
      joinedImages = ioTry.Joined->Images;
    }
    const auto imagesOf = [&](const TopoDS_Shape& iCell) {
      TopTools_ListOfShape images;
      if (const TopTools_ListOfShape* const found = joinedImages.Seek(iCell))
        images = *found;
      else
        images.Append(iCell);
      return images;
    };
    TopTools_MapOfShape kept;
    for (TopTools_MapOfShape::Iterator cell(old); cell.More(); cell.Next())
      if (cell.Value().ShapeType() == TopAbs_FACE)
        for (const TopoDS_Shape& image : imagesOf(cell.Value())) kept.Add(image);
    TopTools_MapOfShape added;
    for (const TopoDS_Shape& face : beside)
      for (const TopoDS_Shape& image : imagesOf(face)) added.Add(image);
    added.Subtract(kept);
    // Those look down, which keeps them in a mould, as narrow ones under a rib hardly do.
    const double mostLedges = areFlat ? 0.01 : 2.5e-3;
    constexpr double level = 0.999;  // what slopes down comes from a border of the wall that does
    double steps = 0, steep = 0, ledges = 0, idle = 0, bare = 0;
    for (TopTools_MapOfShape::Iterator face(added); face.More(); face.Next())  // whatever they go on from
      if (IsLedge(TopoDS::Face(face.Value()))) bare += AreaOf(face.Value());
    added.Subtract(ImagesOf(goingOn, joinedImages));
    // A seam across a round, where the engine couldn't join them, does less harm than a step beside a round wall.
    constexpr double seam = 0.1;
    TopTools_MapOfShape seams;
    for (const TopoDS_Shape& face : beside)
      if (_Way.IsAdding() && !areFlat && sources.IsBound(face) && !isFlat(face)) seams.Add(face);
    seams = ImagesOf(seams, joinedImages);
    TopTools_IndexedDataMapOfShapeListOfShape joinedOwners;
    if (areFlat) TopExp::MapShapesAndAncestors(whole, TopAbs_EDGE, TopAbs_FACE, joinedOwners);
    for (TopExp_Explorer each(whole, TopAbs_FACE); each.More(); each.Next()) {
      if (!added.Contains(each.Current())) continue;
      const TopoDS_Face& face = TopoDS::Face(each.Current());
      const bool slopes = areFlat && !HangsOverRound(face, joinedOwners, kept);
      steps += AreaOf(face);
      steep += (areFlat ? FindSteepShare(face, slopes) : seams.Contains(face) ? seam : 1) * AreaOf(face);
      if (IsIdle(face)) idle += AreaOf(face);
      if (FindRise(face, _Way.Pull) < (slopes && _MaySlope ? -level : -0.5)) ledges += AreaOf(face);
    }
    for (const TopoDS_Shape& face : beside)  // fins do as much harm
      if (IsBareBack(TopoDS::Face(face))) ledges += AreaOf(face);
    constexpr double mostIdle = 7.5e-4;  // of the skin; some of them lean with other walls later
    if (idle > 0 && idle > mostIdle * AreaOf(whole)) return {};
    // Sides that lean by themselves do no harm, but others may come nearer to what lies beside the wall.
    const double most = _IsStraight && !_MaySlope ? std::min(_MostSteps, FewSteps) : _MostSteps;
    if ((_MaySlope || most > FewSteps ? steep : steps) > most * leaning || ledges > mostLedges * leaning) {
      _IsNearlyRight = steep <= WidestSteps * leaning;
      _Steps = steps;
      Resurfaced failed;
      failed.HasWideSteps = steep <= WidestSteps * leaning && ledges <= mostLedges * leaning;
      failed.AreFarOff = steep > farOff * WidestSteps * leaning;
      return failed;
    }
    if (bare > 0 && bare > mostIdle * AreaOf(whole)) return {};

    moved.Steps = (_MaySlope ? steep : steps) / leaning;
    _HasRoof = !_Way.IsAdding() && ledges > 0;
    FollowImages(moved.Images, joinedImages);
    for (TopTools_DataMapOfShapeInteger::Iterator wall(walls); wall.More(); wall.Next())
      for (const NewSurface& each : _Walls)  // the pieces of a plane become one face
        if (const NewSurface& own = _Walls[wall.Value() - 1];
            AreSamePlane(each.Surface, own.Surface) && (!FindBlockOf(own)->GoesRound() || FindLikeness(each.Face, own.Face) > 0))
          for (const TopoDS_Shape& image : imagesOf(wall.Key())) Append(moved, each.Face, image);
    Finish(moved, whole);
    return moved;
  }

  static bool AreSamePlane(const Handle(Geom_Surface) & iFirst, const Handle(Geom_Surface) & iSecond) {
    if (iFirst == iSecond) return true;
    for (const Handle(Geom_Surface) & each : {iFirst, iSecond})
      if (GeomAdaptor_Surface(each).GetType() != GeomAbs_Plane) return false;
    const gp_Pln first = GeomAdaptor_Surface(iFirst).Plane(), second = GeomAdaptor_Surface(iSecond).Plane();
    return first.Axis().IsParallel(second.Axis(), SmoothCorner) && first.Distance(second.Location()) < Touching;
  }

  void Finish(Resurfaced& ioMoved, const TopoDS_Shape& iWhole) const {
    // Images are as they are in the solid, which tells the sense of faces.
    TopTools_IndexedMapOfShape cells;
    TopExp::MapShapes(iWhole, cells);
    for (TopTools_DataMapOfShapeListOfShape::Iterator known(ioMoved.Images); known.More(); known.Next())
      for (const TopoDS_Shape& image : std::exchange(known.ChangeValue(), {}))
        if (const int index = cells.FindIndex(image)) known.ChangeValue().Append(cells(index));
    ioMoved.Changed = ioMoved.Shape = iWhole;
    if (_Shape.IsSame(_Solid)) return;
    const BRep_Builder make;
    TopoDS_Compound all;
    make.MakeCompound(all);
    for (TopExp_Explorer solid(_Shape, TopAbs_SOLID); solid.More(); solid.Next())
      make.Add(all, solid.Current().IsSame(_Solid) ? iWhole : solid.Current());
    ioMoved.Shape = all;
  }
  static void Append(Resurfaced& ioMoved, const TopoDS_Shape& iOld, const TopoDS_Shape& iImage) {
    if (!ioMoved.Images.IsBound(iOld)) ioMoved.Images.Bind(iOld, {});
    if (!ioMoved.Images.Find(iOld).Contains(iImage)) ioMoved.Images.ChangeFind(iOld).Append(iImage);
  }

  const TopoDS_Shape& _Shape;
  const FaceMaps& _Maps;
  const std::vector<NewSurface>& _Walls;
  const DraftWay& _Way;
  const double _MostSteps, _KnownReach;
  WedgeTries& _Tries;
  TopoDS_Shape _Solid;
  std::optional<double> _Floor;  // to which wedges may go down
  TopTools_ListOfShape _Wedges;
  std::vector<std::pair<Handle(Geom_Surface), WedgeBlock>> _Blocks;  // by new surfaces
  TopTools_MapOfShape _NarrowFeatures;                               // see WedgeEnding
  bool _MaySlope = false;                                            // sides that lean are no steps
  bool _IsStraight = false;                                          // see WedgeEnding, too
  bool _HasComeOff = false;                                          // any of the solid, as such a feature does
  bool _HasOpened = false;                                           // a hollow
  bool _OpensBehind = false;                                         // the last wedges did, where they may not
  bool _AreOpen = false;                                             // some go on to the far end of their block
  bool _PassesFoot = false;                                          // one of these goes on below the solid
  bool _IsNearlyRight = false;                                       // but for narrow steps
  double _Steps = 0;                                                 // their area
  bool _HasRoof = false;                                             // over a wall that has gone back: its block ends too soon
  bool _HasFreeEnds = false;                                         // which tell nothing far beyond their faces
  bool _HasFeatures = false;                                         // that stand on the walls
  TopTools_MapOfShape _FilledBores;                                  // by the last wedges
};

using RunWedges = Resurfaced (WallsOnWedges::*)();
Resurfaced RunUnlessFailing(WallsOnWedges iWalls, RunWedges iRun) {
  Resurfaced moved;
  try {
    moved = (iWalls.*iRun)();
  } catch (const Standard_Failure&) {
  }
  moved.OpensHollows = iWalls.HasOpened();
  return moved;
}

}  // namespace

Resurfaced PutOnWedges(const TopoDS_Shape& iShape, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls,
                       const DraftWay& iWay, double iMostSteps) {
  return PutOnWedges(iShape, iMaps, iWalls, iWay, iMostSteps, *CreateWedgeTries());
}
Resurfaced PutOnWedges(const TopoDS_Shape& iShape, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls,
                       const DraftWay& iWay, double iMostSteps, WedgeTries& ioTries, double iKnownReach) {
  const Resurfaced moved = RunUnlessFailing({iShape, iMaps, iWalls, iWay, iMostSteps, ioTries, iKnownReach}, &WallsOnWedges::Run);
  if (!moved.Shape.IsNull() || !iWay.IsAdding()) return moved;
  const std::vector<NewSurface> whole = WithWholeRounds(iWalls);
  if (std::ranges::equal(whole, iWalls, {}, &NewSurface::Surface, &NewSurface::Surface)) return moved;
  Resurfaced round =
      RunUnlessFailing({iShape, iMaps, whole, iWay, iMostSteps, *CreateWedgeTries(ioTries.Cuts)}, &WallsOnWedges::Run);
  round.HasWideSteps = round.HasWideSteps || moved.HasWideSteps;
  round.AreFarOff = round.AreFarOff && moved.AreFarOff;
  round.OpensHollows = round.OpensHollows || moved.OpensHollows;
  return round;
}

Resurfaced PutOnStraightWedges(const TopoDS_Shape& iShape, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls,
                               const DraftWay& iWay, double iMostSteps, WedgeTries& ioTries) {
  return RunUnlessFailing({iShape, iMaps, iWalls, iWay, iMostSteps, ioTries}, &WallsOnWedges::RunStraight);
}

Resurfaced PutOnWedgesToFloor(const TopoDS_Shape& iShape, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls,
                              const DraftWay& iWay, double iMostSteps) {
  return RunUnlessFailing({iShape, iMaps, iWalls, iWay, iMostSteps, *CreateWedgeTries()}, &WallsOnWedges::RunToFloor);
}
