#include "lean/MouldDrafter.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepAlgoAPI_Section.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <GProp_GProps.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_DataMapOfShapeReal.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "engine/EngineProgress.h"
#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/Isocline.h"
#include "lean/LeaningWalls.h"
#include "lean/MouldDraft.h"
#include "lean/MouldIslands.h"
#include "lean/MouldSkin.h"
#include "lean/SoundSplitter.h"
#include "lean/TurnedWall.h"
#include "lean/WallProfile.h"
#include "lean/WallRim.h"

double FindReach(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  constexpr double margin = 1.5;
  const gp_Vec pull(iRequest.Pull);
  Bnd_Box box;
  BRepBndLib::Add(iSolid, box, false);
  const gp_Pnt low = box.CornerMin(), high = box.CornerMax(), middle((low.XYZ() + high.XYZ()) / 2);
  const gp_Vec diagonal(low, high);
  const double half =
      (std::abs(diagonal.X() * pull.X()) + std::abs(diagonal.Y() * pull.Y()) + std::abs(diagonal.Z() * pull.Z())) / 2;
  double height = 2 * half;
  if (const TopExp_Explorer face(iRequest.Parting, TopAbs_FACE); face.More())
    if (const BRepAdaptor_Surface surface(TopoDS::Face(face.Current()), false); surface.GetType() == GeomAbs_Plane) {
      const gp_Vec normal(surface.Plane().Axis().Direction());
      height = std::min(height, half - gp_Vec(middle, surface.Plane().Location()) * normal / (pull * normal));
    }
  return margin * std::tan(iRequest.Angle) * height + Apart;
}

TopoDS_Shape MakeWideParting(const TopoDS_Shape& iSolid, const TopoDS_Shape& iParting) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iParting, TopAbs_FACE, faces);
  const BRepAdaptor_Surface surface(TopoDS::Face(faces(1)), false);
  if (faces.Extent() != 1 || surface.GetType() != GeomAbs_Plane) return iParting;
  Bnd_Box box;
  BRepBndLib::Add(iSolid, box);
  const gp_Pnt middle((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2);
  gp_Pln plane = surface.Plane();
  const gp_Vec normal(plane.Axis().Direction());
  plane.SetLocation(middle.Translated(normal * (gp_Vec(middle, plane.Location()) * normal)));
  const double reach = 3 * std::sqrt(box.SquareExtent());
  return BRepBuilderAPI_MakeFace(plane, -reach, reach, -reach, reach).Face();
}

// Where none may lean more than the angle.
static bool EveryFace(const TopoDS_Shape& /*face*/) { return true; }

TopoDS_Compound WithFaces(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iFaces) {
  const BRep_Builder make;
  TopoDS_Compound all;
  make.MakeCompound(all);
  make.Add(all, iShape);
  for (TopTools_MapOfShape::Iterator face(iFaces); face.More(); face.Next()) make.Add(all, face.Value());
  return all;
}

MouldDrafter::MouldDrafter(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, MouldSkin& ioSkin,
                           std::vector<IdleCut>& ioIdleCuts)
    : _Solid(iSolid),
      _Request(iRequest),
      _Skin(ioSkin),
      _IdleCuts(ioIdleCuts),
      _Way(iRequest.Pull, iRequest.Angle, iRequest.IsAdding),
      _Shape(iSolid),
      _Memory(iRequest.Memory ? iRequest.Memory : std::make_shared<DraftMemory>()),
      _Endurance(iSolid) {
  _Way.MayHurry = iRequest.HurriesWalls;
  for (const TopoDS_Face& face : iRequest.Kept) _Kept.Add(face);
  for (const TopoDS_Face& face : iRequest.Wedged) _Wedged.Add(face);
  if (TopExp_Explorer(iRequest.Parting, TopAbs_FACE).More()) PrepareParting();
}

void MouldDrafter::PrepareWalls() {
  ImprintParting();
  CollectWalls();
  constexpr std::size_t many = 8;  // from then on it is quicker not to look at all the others for each
  DraftIslands(many);
  _Seams = JoinWalls();
  if (!_Request.IsAdding) DivideLands();
}

void MouldDrafter::LeanWalls(bool iIsExact) {
  _IsExact = iIsExact;
  LeanJoinedWalls();
  JoinLands();
  DivideStanding(_Seams);
  LeanWaitingWalls();
}

void MouldDrafter::LeanWaitingWalls() {
  Walls waiting;
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next())
    if (_Waiting.Contains(each.Current())) waiting.push_back(TopoDS::Face(each.Current()));
  if (waiting.empty()) return;
  _Walls.clear();
  AddThinWalls(waiting);
  FacesAlong solid(_Shape, _Request.Pull, *_FacesForLines);
  if (_Parting.IsNull()) LeaveWallsWithoutGround(solid);
  if (_Walls.empty()) return;
  _AllWalls.Clear();
  for (const TopoDS_Face& wall : _Walls) _AllWalls.Add(wall);
  _Cut = std::make_shared<CutSolid>();
  const bool hasLeftOthers = _HasLeftWalls;
  if (!_Request.IsAdding) DivideLands();
  LeanJoinedWalls();
  JoinLands();
  _HasLeftWalls = _HasLeftWalls || hasLeftOthers;
}

void MouldDrafter::FindRest() {
  ImprintIsoclines();
  _Later.Clear();
  CollectWalls();
  DraftIslands(1);
}

double MouldDrafter::GetOpenArea() const {
  double open = 0;
  FacesAlong solid(_Shape, _Request.Pull, *_FacesForLines);
  const auto isAbove = [this](const gp_Pnt& iPoint) { return IsAboveParting(iPoint); };
  for (TopExp_Explorer face(_Shape, TopAbs_FACE); face.More(); face.Next()) {
    if (_Leaning.Contains(face.Current()) || _Kept.Contains(face.Current())) continue;
    open += MeasureStanding(TopoDS::Face(face.Current()), _Way.Pull, _Way.Sine, isAbove, solid, false);
  }
  return open;
}

bool MouldDrafter::HasRest() const {
  const double open = GetOpenArea();
  return open > 0 && Endurance(_Shape, _Parting.IsNull() ? 0 : 1).Allows(open / (open + SumAreas(_Leaning)));
}

std::vector<TopoDS_Face> MouldDrafter::FindWrongFaces() const {
  const TopTools_MapOfShape ofWalls = FindFacesOfWalls();
  return _Skin.FindWrongFaces(_Shape, WithFaces(_Solid, _Rounds),
                              [&](const TopoDS_Shape& iFace) { return ofWalls.Contains(iFace); });
}

TopTools_MapOfShape MouldDrafter::FindTurnedBeside(const std::vector<TopoDS_Face>& iFaces) const {
  TopTools_MapOfShape walls;
  for (const auto& [wall, beside] : _BesideTurned)
    if (std::ranges::any_of(iFaces, [&](const TopoDS_Face& iFace) { return beside.Contains(iFace); })) walls.Add(wall);
  return walls;
}

void MouldDrafter::TurnWalls() {
  const std::vector<Wall> walls = FindPlanesToTurn();
  const double area = GetWallArea();
  _Endurance = Endurance(_Shape);
  _SinceTurns.Clear();
  for (const Wall& wall : walls) {
    if (!_Endurance.Allows(wall.Area / area)) return;
    if (_Standing.Contains(wall.Face)) continue;
    for (const TopoDS_Face& face : FindPieces(wall.Face)) {
      if (!_AllWalls.Contains(face) || !_Endurance.Allows(AreaOf(face) / area)) continue;  // gone with another one
      if (!_Tried.Add(face)) continue;                                                     // in vain before
      bool hasTurned = false;
      try {
        hasTurned = Turn(face, wall.Face);
      } catch (const Standard_Failure&) {
      }
      _Endurance.Note(hasTurned);
    }
  }
}

MouldDraft MouldDrafter::GetDraft() const {
  MouldDraft draft;
  if (_Leaning.IsEmpty()) return draft;
  draft.Shape = _Shape;
  draft.Rounds = _Rounds;
  for (TopTools_DataMapOfShapeListOfShape::Iterator images(_Images); images.More(); images.Next())
    for (const TopoDS_Shape& image : images.Value()) {
      TopTools_DataMapOfShapeListOfShape& kind = _Leaning.Contains(image) ? draft.Leaning : draft.Images;
      if (!kind.IsBound(images.Key())) kind.Bind(images.Key(), {});
      kind.ChangeFind(images.Key()).Append(image);
    }
  return draft;
}

double MouldDrafter::GetWallArea() const {
  double area = 0;
  for (TopExp_Explorer face(_Shape, TopAbs_FACE); face.More(); face.Next())
    if (_AllWalls.Contains(face.Current())) area += AreaOf(face.Current());
  return area;
}

void MouldDrafter::PrepareParting() {
  _Way.MayOpenHoles = _Request.OpensHollows;
  _Parting = MakeWideParting(_Shape, _Request.Parting);
  _AtParting->Load(_Parting, 1e-6);
  if (IsOneFace(_Parting)) {
    const BRepAdaptor_Surface parting(TopoDS::Face(TopExp_Explorer(_Parting, TopAbs_FACE).Current()), false);
    if (parting.GetType() == GeomAbs_Plane && parting.Plane().Axis().IsParallel(gp_Ax1({}, _Request.Pull), 1e-9))
      _Way.Floor = _Way.Pull * gp_Vec(parting.Plane().Location().XYZ());
  }
}

double MouldDrafter::HeightOverParting(const gp_Pnt& iPoint) const {
  _AtParting->Perform(gp_Lin(iPoint, _Request.Pull), -Far, Far);
  double height = 0;
  for (int hit = 1; _AtParting->IsDone() && hit <= _AtParting->NbPnt(); ++hit)
    if (const double here = -_AtParting->WParameter(hit); height == 0 || std::abs(here) < std::abs(height)) height = here;
  return height;
}

bool MouldDrafter::IsAboveParting(const TopoDS_Face& iFace) const {
  if (_Parting.IsNull()) return true;
  double lowest = 0, highest = 0;
  const auto visit = [&](const gp_Pnt& iPoint) {
    const double height = HeightOverParting(iPoint);
    lowest = std::min(lowest, height);
    highest = std::max(highest, height);
  };
  VisitBorders(iFace, [&](const WallBorder& iBorder) { visit(iBorder.Point); });
  if (highest - lowest < 1e-4)  // half a ball may have all its borders on the parting
    AnyPlace(iFace, [&](const gp_Pnt& iPoint, const gp_Vec&) {
      visit(iPoint);
      return true;
    });
  return highest > 1e-4 && highest > -10 * lowest;  // a face that couldn't be cut there isn't
}

void MouldDrafter::ImprintParting() {
  if (_Parting.IsNull()) return;
  auto& known = _Memory->Imprints;
  auto imprint = std::ranges::find_if(known, [this](const auto& iOne) { return iOne.Solid.IsEqual(_Shape); });
  if (imprint == known.end()) imprint = known.insert(known.end(), {_Shape, CutAlongParting()});
  Take(imprint->Made);
}

bool MouldDrafter::RunsAlongFoot(const TopoDS_Edge& iLine, const TopoDS_Face& iFace) const {
  constexpr double near = 1e-4;
  const auto isOnParting = [this](const TopoDS_Edge& iEdge) {
    return std::ranges::all_of(PointsOn(iEdge), [&](const gp_Pnt& iPoint) { return std::abs(HeightOverParting(iPoint)) < near; });
  };
  const BRep_Builder make;
  TopoDS_Compound feet;
  make.MakeCompound(feet);
  bool isAllOn = true;
  VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
    if (isOnParting(iEdge))
      make.Add(feet, iEdge);
    else
      isAllOn = false;
  });
  if (isAllOn && BRepAdaptor_Surface(iFace, false).GetType() == GeomAbs_Plane) return true;
  return feet.NbChildren() > 0 && std::ranges::all_of(PointsOn(iLine), [&](const gp_Pnt& iPoint) {
           return BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(iPoint).Vertex(), feet).Value() < near;
         });
}

IsoclineCut MouldDrafter::CutAlongParting() const {
  BRepAlgoAPI_Section section(_Shape, _Parting, false);
  section.ComputePCurveOn1(false);
  section.Approximation(true);
  section.Build(EngineProgress());
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(_Shape, TopAbs_EDGE, edges);
  std::vector<IsoclineCut::Line> lines;
  for (TopExp_Explorer edge(section.Shape(), TopAbs_EDGE); edge.More(); edge.Next()) {  // some lie on edges of the solid
    TopoDS_Shape face;
    section.HasAncestorFaceOn1(edge.Current(), face);
    if (!edges.Contains(edge.Current()) && (face.IsNull() || !RunsAlongFoot(TopoDS::Edge(edge.Current()), TopoDS::Face(face))))
      lines.push_back({TopoDS::Edge(edge.Current()), {}});
  }
  return CutAlongLines(_Shape, lines);
}

void MouldDrafter::ImprintIsoclines() {
  ImprintIsoclines(_Request.Angle);
  if (!_Request.IsAdding) ImprintIsoclines(0);
}

void MouldDrafter::ImprintIsoclines(double iAngle) {
  std::vector<TopoDS_Face> faces;
  FacesAlong solid(_Shape, _Request.Pull, *_FacesForLines);
  for (TopExp_Explorer face(_Shape, TopAbs_FACE); face.More(); face.Next())
    if (!_Leaning.Contains(face.Current()) && IsAboveParting(TopoDS::Face(face.Current())) &&
        HasOpenStrip(TopoDS::Face(face.Current()), std::sin(iAngle), solid))
      faces.push_back(TopoDS::Face(face.Current()));
  Take(CutAtIsoclines(_Shape, faces, _Way.Pull, iAngle));
}

bool MouldDrafter::HasOpenStrip(const TopoDS_Face& iFace, double iLimit, FacesAlong& ioSolid) const {
  const auto isOpen = [&](const WallBorder& iBorder) {
    return !ioSolid.Meet(iBorder.Point.Translated((iBorder.Inward + iBorder.Normal + _Way.Pull) * Apart), 0, Far);
  };
  double least = 1, most = -1;
  bool isAnyOpen = false;
  for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    double before = 0, last = 0;  // above the limit
    for (const double ratio : {0.01, 0.25, 0.5, 0.75, 0.99}) {
      const auto border = BorderAt(edge, iFace, ratio);
      if (!border) continue;
      const double rise = border->Normal * _Way.Pull;
      least = std::min(least, rise);
      most = std::max(most, rise);
      isAnyOpen = isAnyOpen || (rise < _Way.Sine && isOpen(*border));
      if (before * (rise - iLimit) < 0 && !isAnyOpen) {
        double low = last, high = ratio;
        std::optional<WallBorder> there = border;
        for (int halving = 0; halving < 20 && there; ++halving) {
          there = BorderAt(edge, iFace, (low + high) / 2);
          if (there) ((there->Normal * _Way.Pull - iLimit) * before > 0 ? low : high) = (low + high) / 2;
        }
        isAnyOpen = there && isOpen(*there);
      }
      before = rise - iLimit;
      last = ratio;
    }
  }
  const auto isAbove = [&](double iRise) { return iRise > iLimit + LeastRise; };
  if (!isAnyOpen || least >= iLimit - LeastRise) return false;
  if (isAbove(most)) return true;
  // Half a ball may have all its borders at the foot.
  return BRepAdaptor_Surface(iFace, false).GetType() != GeomAbs_Plane &&
         AnyPlace(iFace, [&](const gp_Pnt&, const gp_Vec& iNormal) { return isAbove(iNormal * _Way.Pull); });
}

void MouldDrafter::Take(const IsoclineCut& iCut) {
  _Shape = iCut.Shape;
  FollowImages(_Images, iCut.Images);
  _Kept = ImagesOf(_Kept, iCut.Images);
  _Wedged = ImagesOf(_Wedged, iCut.Images);
  _Leaning = ImagesOf(_Leaning, iCut.Images);  // they may lie beside the cuts
  _Waiting = ImagesOf(_Waiting, iCut.Images);
  _Rounds = ImagesOf(_Rounds, iCut.Images);
}

double MouldDrafter::FindFoot(const TopoDS_Face& iFace) const {
  double foot = Far;
  for (TopExp_Explorer vertex(iFace, TopAbs_VERTEX); vertex.More(); vertex.Next())
    foot = std::min(foot, _Way.Pull * gp_Vec(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).XYZ()));
  return foot;
}

bool MouldDrafter::IsThin(const TopoDS_Face& iFace, const TopoDS_Shape& iOthers, Behind iBehind) const {
  const BRepAdaptor_Surface surface(iFace, false);
  if (surface.GetType() != GeomAbs_Plane) return false;
  const auto heightOf = [this](const gp_Pnt& iPoint) { return _Way.Pull * gp_Vec(iPoint.XYZ()); };
  const double foot = FindFoot(iFace);
  double top = -Far, highest = -Far;
  for (TopExp_Explorer vertex(iFace, TopAbs_VERTEX); vertex.More(); vertex.Next())
    top = std::max(top, heightOf(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()))));
  VisitBorders(iFace, [&](const WallBorder& iBorder) { top = std::max(top, heightOf(iBorder.Point)); });
  const int steps = _Way.MayOpenHoles ? 12 : 6;
  AnyPlace(
      iFace,
      [&](const gp_Pnt& iPoint, const gp_Vec&) {
        highest = std::max(highest, heightOf(iPoint));
        return false;
      },
      false, steps);
  // A hollow behind a small part of it may open.
  constexpr double most = 0.1;
  constexpr double waysToLeant = 7. / 6;
  TopTools_DataMapOfShapeReal feet;
  const auto footOf = [&](const TopoDS_Face& iOther) {
    if (!feet.IsBound(iOther)) feet.Bind(iOther, FindFoot(iOther));
    return feet.Find(iOther);
  };
  // A hollow that begins in the wall itself gets a wider mouth.
  TopTools_IndexedMapOfShape borders;
  TopExp::MapShapes(iFace, TopAbs_EDGE, borders);
  TopTools_DataMapOfShapeInteger beside;
  const auto isBeside = [&](const TopoDS_Face& iOther) {
    if (!beside.IsBound(iOther)) {
      bool touches = false;
      VisitEdges(iOther, [&](const TopoDS_Edge& iEdge) { touches = touches || borders.Contains(iEdge); });
      beside.Bind(iOther, touches);
    }
    return beside.Find(iOther) != 0;
  };
  std::optional<FacesAlong> behind;
  int all = 0, thin = 0, atTop = 0, thinAtTop = 0;
  AnyPlace(
      iFace,
      [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
        if (!behind) behind.emplace(iOthers, gp_Dir(iNormal), *_FacesForLines);
        // All places lie below the top. The highest ones stand for it.
        const double height = heightOf(iPoint);
        const bool isAtTop = height > highest - Apart;
        const double tangent = _Way.Sine / _Way.Cosine, level = isAtTop ? std::max(height, top) : height,
                     way = tangent * (level - foot);
        ++all;
        atTop += isAtTop;
        if (way <= Apart || !behind->MeetBehind(iPoint, Apart, [&](const TopoDS_Face& iOther) {
              if (iBehind == Behind::HasLeant) return waysToLeant * way;
              if (iBehind == Behind::Stays) return isBeside(iOther) ? 0 : way;
              // Bores that begin lower hardly come nearer than the wall itself goes, as they are narrow there.
              const bool isFlat = BRepAdaptor_Surface(iOther, false).GetType() == GeomAbs_Plane;
              const double its = std::clamp(tangent * (level - footOf(iOther)), 0., isFlat ? Far : way);
              return way + (iBehind == Behind::MayLean ? std::max(way, its) : its);
            }))
          return false;
        ++thin;
        thinAtTop += isAtTop;
        return isAtTop && !_Way.MayOpenHoles;
      },
      false, steps);
  // Above a parting a wall may even lean into a hollow that opens in its top, unless that takes most of it. A round end has
  // next to no top.
  const int mostAtTop = _Way.MayOpenHoles ? std::max(atTop, all / steps) / 2 : 0;
  return thinAtTop > mostAtTop || thin > most * all;
}

void MouldDrafter::AddThinWalls(Walls& ioThin) {
  const BRep_Builder make;
  TopoDS_Compound leaning;
  make.MakeCompound(leaning);
  for (const TopoDS_Face& wall : _Walls) make.Add(leaning, wall);
  TopoDS_Compound leant;
  make.MakeCompound(leant);
  for (TopTools_MapOfShape::Iterator face(_Leaning); face.More(); face.Next()) make.Add(leant, face.Value());
  std::ranges::stable_sort(ioThin, std::greater(), AreaOf);
  for (const TopoDS_Face& wall : ioThin) {
    if (IsThin(wall, _Shape, Behind::Stays) || IsThin(wall, leant, Behind::HasLeant)) continue;
    if (IsThin(wall, leaning, Behind::Leans)) {
      _Waiting.Add(wall);
      continue;
    }
    make.Add(leaning, wall);
    _Walls.push_back(wall);
  }
}

// By taking matter away nothing leaves the mould from under a roof, but for the roof itself. A flat wall, which leans with what
// covers it, may lie open at its ends alone, where a coarse grid has no place.
bool MouldDrafter::LiesOpen(const TopoDS_Face& iFace, FacesAlong& ioSolid) const {
  constexpr int fine = 24;
  constexpr double least = 0.05, undercut = -0.05;
  const bool isFlat = BRepAdaptor_Surface(iFace, false).GetType() == GeomAbs_Plane;
  if (isFlat && FindRise(iFace, _Way.Pull) < undercut) return false;  // it hides itself
  int all = 0, open = 0;
  const auto isOpen = [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
    const bool isHere = !ioSolid.Meet(iPoint.Translated(iNormal * Apart), 0, Far);
    ++all;
    open += isHere;
    return isHere;
  };
  if (AnyPlaceIfNarrow(iFace, isOpen)) return true;
  if (!isFlat) return false;
  // Most often places lie one above the other: there one line tells for all of them.
  struct Column {
    gp_Vec Foot;
    double Top;  // of what it meets
  };
  std::vector<Column> columns;
  all = open = 0;
  AnyPlace(
      iFace,
      [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
        const gp_Vec place = gp_Vec(iPoint.XYZ()) + iNormal * Apart, foot = place - _Way.Pull * (place * _Way.Pull);
        auto column =
            std::ranges::find_if(columns, [&](const Column& iKnown) { return (iKnown.Foot - foot).SquareMagnitude() < 1e-14; });
        if (column == columns.end()) {
          if (columns.size() > 2 * fine) return isOpen(iPoint, iNormal) && false;
          const std::vector<double> places = ioSolid.FindPlaces(place.XYZ());
          column = columns.insert(column, Column{foot, places.empty() ? -Far : place * _Way.Pull + places.front()});
        }
        ++all;
        open += column->Top < place * _Way.Pull;
        return false;
      },
      false, fine);
  return open > least * all;
}

void MouldDrafter::CollectWalls() {
  _Walls.clear();
  _AllWalls.Clear();
  _Waiting.Clear();
  Walls thin;  // those that can't lean with the one behind them
  FacesAlong solid(_Shape, _Request.Pull, *_FacesForLines);
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face face = TopoDS::Face(each.Current());
    const double rise = FindRise(face, _Way.Pull);  // each piece lies on one side of its isoclines
    if (rise > _Way.Sine - LeastRise || _Kept.Contains(face) || !IsAboveParting(face)) continue;
    const bool isBottom = _Parting.IsNull() && rise < -0.5 && !AnyPlace(face, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
                            return solid.Meet(iPoint.Translated((iNormal - _Way.Pull) * Apart), -Far, 0);
                          });
    const bool isOpen = _Request.IsAdding || LiesOpen(face, solid);
    if (!isBottom && isOpen)
      (!_Request.IsAdding && !_TakesThinWalls && IsThin(face, _Shape, Behind::MayLean) ? thin : _Walls).push_back(face);
  }
  AddThinWalls(thin);
  if (_Parting.IsNull() && !_IsInPieces) LeaveWallsWithoutGround(solid);
  for (const TopoDS_Face& wall : _Walls) _AllWalls.Add(wall);
}

// Whether there is nothing below most of a wall's foot.
static bool EndsInAir(const TopoDS_Face& iWall, const gp_Vec& iPull, FacesAlong& ioSolid) {
  constexpr double least = 0.3;  // no borders beside walls that lean
  constexpr std::array ratios{0.1, 0.3, 0.5, 0.7, 0.9};
  double foot = 0, open = 0;
  VisitEdges(iWall, [&](const TopoDS_Edge& iEdge) {
    const BRepAdaptor_Curve curve(iEdge);
    const double length = GCPnts_AbscissaPoint::Length(curve) / ratios.size();
    for (const double ratio : ratios) {
      const auto border = BorderAt(iEdge, iWall, ratio);
      if (!border || border->Inward * iPull < least) continue;
      foot += length;
      if (!ioSolid.Meet(border->Point.Translated(border->Normal * Apart), -Far, Apart)) open += length;
    }
  });
  return 2 * open > foot;
}

// Without a parting nothing ends the drafts of walls that reach down to where nothing is any more, unless they stand on something
// that sticks out of them. The pieces of a plane lean together, or not at all.
void MouldDrafter::LeaveWallsWithoutGround(FacesAlong& ioSolid) {
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  const auto reachesDown = [&](const TopoDS_Face& iWall) { return EndsInAir(iWall, _Way.Pull, ioSolid); };
  Walls planes, standing;
  for (const TopoDS_Face& wall : _Walls)
    if (BRepAdaptor_Surface(wall, false).GetType() == GeomAbs_Plane)
      planes.push_back(wall);
    else if (!reachesDown(wall))
      standing.push_back(wall);
  for (const Walls& pieces : Connect(planes, true))
    if (std::ranges::none_of(pieces, reachesDown) ||
        std::ranges::any_of(pieces, [&](const TopoDS_Face& iWall) { return StandsOnFeature(iWall, owners, _Way); }))
      standing.insert(standing.end(), pieces.begin(), pieces.end());
  _Walls = standing;
}

TopTools_DataMapOfShapeListOfShape MouldDrafter::ImagesAfter(BRepAlgoAPI_BuilderAlgo& ioOperation, const TopoDS_Shape& iBefore,
                                                             const TopoDS_Shape& iAfter) {
  TopTools_DataMapOfShapeListOfShape images;
  TopTools_IndexedMapOfShape old, result;
  TopExp::MapShapes(iBefore, old);
  TopExp::MapShapes(iAfter, result);
  for (int k = 1; k <= old.Extent(); ++k) {
    if (old(k).ShapeType() < TopAbs_FACE || old(k).ShapeType() == TopAbs_WIRE) continue;
    if (const TopTools_ListOfShape& pieces = ioOperation.Modified(old(k)); !pieces.IsEmpty())
      images.Bind(old(k), PartsIn(result, pieces));
    else if (!result.Contains(old(k)))
      images.Bind(old(k), {});
  }
  return images;
}

// Round faces one above the other. Side by side they might become closed ones.
static bool AreOneWall(const TopoDS_Edge& iSeam, const TopoDS_Face& iFirst, const TopoDS_Face& iSecond, const gp_Vec& iPull) {
  constexpr double same = 1e-6, level = 0.1;
  constexpr double alike = 1e-5, near = 1e-4;  // planes of real data differ a little
  const BRepAdaptor_Surface first(iFirst, false), second(iSecond, false);
  if (first.GetType() != second.GetType()) return false;
  if (first.GetType() == GeomAbs_Plane)
    return first.Plane().Axis().IsParallel(second.Plane().Axis(), alike) &&
           first.Plane().Distance(second.Plane().Location()) < near && IsSmooth(iSeam, iFirst, iSecond);
  if (first.GetType() != GeomAbs_Cylinder) return false;
  const gp_Cylinder one = first.Cylinder(), other = second.Cylinder();
  const auto border = BorderAt(iSeam, iFirst, 0.5);
  return border && std::abs(border->Inward * iPull) > 1 - level && std::abs(one.Radius() - other.Radius()) < same &&
         one.Axis().IsCoaxial(other.Axis(), same, same) && IsSmooth(iSeam, iFirst, iSecond);
}

// Planes that differ a little become one, and their borders move. Faces beside them that are no wider than that would collapse.
static bool LosesHairlines(const TopoDS_Face& iFirst, const TopoDS_Face& iSecond,
                           const TopTools_IndexedDataMapOfShapeListOfShape& iOwners) {
  constexpr double same = 1e-7, wider = 10;
  const BRepAdaptor_Surface surface(iFirst, false);
  if (surface.GetType() != GeomAbs_Plane) return false;
  const DraftWay::Span apart = FindSpan(iSecond, [&](const gp_Pnt& iPoint) { return surface.Plane().Distance(iPoint); });
  const auto isHairline = [&](const TopoDS_Shape& iFace) {
    GProp_GProps border;
    BRepGProp::LinearProperties(iFace, border);
    return 2 * AreaOf(iFace) < wider * apart.High * border.Mass();
  };
  bool loses = false;
  if (apart.High > same)
    for (const TopoDS_Face& face : {iFirst, iSecond})
      VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
        for (const TopoDS_Shape& next : iOwners.FindFromKey(iEdge)) loses = loses || isHairline(next);
      });
  return loses;
}

std::vector<TopoDS_Edge> MouldDrafter::JoinWalls() {
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  std::vector<TopoDS_Edge> seams;
  TopTools_MapOfShape between;
  for (int k = 1; k <= owners.Extent(); ++k) {
    const TopoDS_Edge& edge = TopoDS::Edge(owners.FindKey(k));
    const TopTools_ListOfShape& faces = owners(k);
    if (faces.Extent() == 2 && !faces.First().IsSame(faces.Last()) && _AllWalls.Contains(faces.First()) &&
        _AllWalls.Contains(faces.Last()) &&
        AreOneWall(edge, TopoDS::Face(faces.First()), TopoDS::Face(faces.Last()), _Way.Pull) &&
        !LosesHairlines(TopoDS::Face(faces.First()), TopoDS::Face(faces.Last()), owners) && between.Add(edge))
      seams.push_back(edge);
  }
  if (seams.empty()) return {};
  const JoinedPieces joined = JoinOnce(_Shape, between);
  if (joined.Shape.IsSame(_Shape)) return {};
  Follow(joined.Shape, joined.Images, {});
  return seams;
}

JoinedPieces MouldDrafter::JoinOnce(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iEdges) const {
  auto& known = _Memory->Joints;
  auto joint = std::ranges::find_if(known, [&](const auto& iOne) {
    return iOne.Solid.IsEqual(iShape) && iOne.Made.Edges.Extent() == iEdges.Extent() && iOne.Made.Edges.Contains(iEdges);
  });
  if (joint == known.end()) joint = known.insert(known.end(), {iShape, {iEdges, JoinAcross(iShape, iEdges)}});
  return joint->Made.Joined;
}

// From corners of walls to those across a level face that is narrower than the walls' way.
static std::vector<IsoclineCut::Line> FindLinesAcross(const TopoDS_Face& iLand, const TopTools_MapOfShape& iWalls,
                                                      const TopTools_IndexedDataMapOfShapeListOfShape& iOwners, double iWay) {
  constexpr double mitre = 1.5;
  TopTools_IndexedDataMapOfShapeListOfShape corners;
  TopExp::MapShapesAndAncestors(iLand, TopAbs_VERTEX, TopAbs_EDGE, corners);
  const auto isAtWall = [&](const TopoDS_Shape& iEdge) {
    const TopTools_ListOfShape& faces = iOwners.FindFromKey(iEdge);
    return iWalls.Contains(faces.First()) || iWalls.Contains(faces.Last());
  };
  std::vector<IsoclineCut::Line> lines;
  std::set<std::pair<int, int>> known;
  for (int corner = 1; corner <= corners.Extent(); ++corner) {
    const TopTools_ListOfShape& edges = corners(corner);
    if (!std::any_of(edges.begin(), edges.end(), isAtWall)) continue;
    const TopoDS_Vertex& from = TopoDS::Vertex(corners.FindKey(corner));
    int nearest = 0;
    double least = mitre * iWay;
    for (int other = 1; other <= corners.Extent(); ++other)
      if (const double distance = BRep_Tool::Pnt(from).Distance(BRep_Tool::Pnt(TopoDS::Vertex(corners.FindKey(other))));
          other != corner && distance < least) {
        least = distance;
        nearest = other;
      }
    if (nearest == 0) return {};
    const bool isEnd =
        std::any_of(edges.begin(), edges.end(), [&](const TopoDS_Shape& iEdge) { return corners(nearest).Contains(iEdge); });
    if (!isEnd && known.insert(std::minmax(corner, nearest)).second)
      lines.push_back({BRepBuilderAPI_MakeEdge(from, TopoDS::Vertex(corners.FindKey(nearest))).Edge(), {}});
  }
  return lines;
}

void MouldDrafter::DivideLands() {
  constexpr double level = 1 - 1e-9;
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  std::vector<IsoclineCut::Line> lines;
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& land = TopoDS::Face(each.Current());
    if (_Kept.Contains(land) || BRepAdaptor_Surface(land, false).GetType() != GeomAbs_Plane || FindRise(land, _Way.Pull) < level)
      continue;
    double foot = Far;
    VisitEdges(land, [&](const TopoDS_Edge& iEdge) {
      for (const TopoDS_Shape& next : owners.FindFromKey(iEdge))
        if (_AllWalls.Contains(next)) foot = std::min(foot, FindFoot(TopoDS::Face(next)));
    });
    const double height = FindFoot(land) - foot;
    if (height <= 0) continue;
    const std::vector<IsoclineCut::Line> its = FindLinesAcross(land, _AllWalls, owners, height * _Way.Sine / _Way.Cosine);
    lines.insert(lines.end(), its.begin(), its.end());
  }
  if (lines.empty()) return;
  const IsoclineCut cut = CutAlongLines(_Shape, lines);
  Follow(cut.Shape, cut.Images, {});
  for (const IsoclineCut::Line& line : cut.Lines) _LandSeams.Add(line.Edge);
}

void MouldDrafter::JoinLands() {
  TopTools_MapOfShape left;
  for (TopExp_Explorer edge(_Shape, TopAbs_EDGE); edge.More(); edge.Next())
    if (_LandSeams.Contains(edge.Current())) left.Add(edge.Current());
  if (left.IsEmpty()) return;
  const JoinedPieces joined = JoinOnce(_Shape, left);
  Follow(joined.Shape, joined.Images, {});
}

static bool LiesWithin(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace) {
  constexpr double near = 1e-5;
  const BRepAdaptor_Curve curve(iEdge);
  const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
  Bnd_Box box;
  BRepBndLib::Add(iFace, box);
  if (box.IsOut(middle)) return false;
  const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(middle).Vertex(), iFace);
  return distance.IsDone() && distance.Value() < near;
}

void MouldDrafter::DivideStanding(const std::vector<TopoDS_Edge>& iSeams) {
  std::vector<IsoclineCut::Line> lines;
  for (const TopoDS_Edge& seam : iSeams)
    for (TopTools_MapOfShape::Iterator wall(_AllWalls); wall.More(); wall.Next())
      if (LiesWithin(seam, TopoDS::Face(wall.Value()))) {
        lines.push_back({seam, {}});
        break;
      }
  if (lines.empty()) return;
  const IsoclineCut cut = CutAlongLines(_Shape, lines);
  _AllWalls = ImagesOf(_AllWalls, cut.Images);
  Take(cut);
}

const MouldDrafter::CutSolid& MouldDrafter::FindHalves() {
  if (std::exchange(_Cut->IsKnown, true)) return *_Cut;
  auto& known = _Memory->Halves;
  if (const auto cut = std::ranges::find_if(known, [this](const auto& iOne) { return iOne.Solid.IsEqual(_Shape); });
      cut != known.end())
    _Cut->Plain = cut->Made;
  else if (Halves halves; CutAtParting(halves))
    _Cut->Plain = known.emplace_back(_Shape, halves).Made;
  // Where faces of the solid lie on the parting, too, walls would end at seams of the floor, and stay.
  if (_Cut->HasBoth() && HasSeamsAtWalls(_Cut->Plain))
    if (Halves joined = _Cut->Plain; JoinFloors(joined)) _Cut->Joined = joined;
  return *_Cut;
}

void MouldDrafter::LeanJoinedWalls() {
  const bool isCut = !_Parting.IsNull() && (_Request.IsAdding || !IsOneFace(_Parting));
  if (isCut && FindHalves().Plain.Upper.IsNull()) return;
  LeaningWalls leaning;
  if (isCut && FindHalves().HasBoth()) {
    leaning = LeanOnFloor(FindHalves());
  } else {
    leaning = ::LeanWalls(_Shape, _AllWalls, _Kept, _Wedged, _Way, _IsExact, MostCovered(), !_Parting.IsNull(), _Memory->Moves);
    _HasLeftWalls = leaning.HasLeftWalls;
    if (isCut)
      CutOffBelow(leaning);
    else if (ReachBelowParting(leaning))
      leaning = FindHalves().HasBoth() ? LeanOnFloor(FindHalves()) : LeaningWalls();
  }
  if (!leaning.Leaning.IsEmpty()) Follow(leaning.Shape, leaning.Images, leaning.Leaning, leaning.Rounds);
}

bool MouldDrafter::ReachBelowParting(const LeaningWalls& iLeaning) const {
  if (_Parting.IsNull()) return false;
  bool reach = false;
  for (const TopTools_MapOfShape* const faces : {&iLeaning.Leaning, &iLeaning.Rounds})
    for (TopTools_MapOfShape::Iterator face(*faces); face.More(); face.Next())
      VisitBorders(TopoDS::Face(face.Value()),
                   [&](const WallBorder& iBorder) { reach = reach || HeightOverParting(iBorder.Point) < -Apart; });
  return reach;
}

void MouldDrafter::CutOffBelow(LeaningWalls& ioLeaning) const {
  TopTools_IndexedMapOfShape corners;
  TopExp::MapShapes(ioLeaning.Shape, TopAbs_VERTEX, corners);
  if (std::none_of(corners.cbegin(), corners.cend(), [this](const TopoDS_Shape& iCorner) {
        return HeightOverParting(BRep_Tool::Pnt(TopoDS::Vertex(iCorner))) < -Apart;
      }))
    return;
  TopTools_ListOfShape drafted, parting, above;
  drafted.Append(ioLeaning.Shape);
  parting.Append(_Parting);
  SoundSplitter cut;
  if (cut.Split(drafted, parting) && HasVolumeOf(cut.Shape(), drafted))
    for (TopExp_Explorer part(cut.Shape(), TopAbs_SOLID); part.More(); part.Next())
      if (FindFarthestFromParting(part.Current()) > 0) above.Append(part.Current());
  if (above.Size() != 1) {
    ioLeaning = {};
    return;
  }
  const TopTools_DataMapOfShapeListOfShape images = ImagesAfter(cut, ioLeaning.Shape, above.First());
  FollowImages(ioLeaning.Images, images);
  ioLeaning = {above.First(), ioLeaning.Images, ImagesOf(ioLeaning.Leaning, images), ImagesOf(ioLeaning.Rounds, images),
               ioLeaning.HasLeftWalls};
}

LeaningWalls MouldDrafter::LeanOnFloor(const CutSolid& iSolid) {
  if (iSolid.Joined)
    if (const LeaningWalls whole = JoinHalves(*iSolid.Joined, LeanAbove(*iSolid.Joined)); !whole.Leaning.IsEmpty()) return whole;
  const LeaningWalls whole = JoinHalves(iSolid.Plain, LeanAbove(iSolid.Plain));
  Halves joined = iSolid.Plain;
  if (!whole.Leaning.IsEmpty() || iSolid.Joined || !JoinFloors(joined)) return whole;
  return JoinHalves(joined, LeanAbove(joined));  // the engine may join them then
}

bool MouldDrafter::HasSeamsAtWalls(const Halves& iHalves) const {
  std::vector<Bnd_Box> seams;
  for (const TopoDS_Shape& half : iHalves.Above) {
    const TopTools_MapOfShape edges = FindEdgesWithinFloor(half);
    for (TopTools_MapOfShape::Iterator edge(edges); edge.More(); edge.Next()) BRepBndLib::Add(edge.Value(), seams.emplace_back());
  }
  if (seams.empty()) return false;
  const TopTools_MapOfShape walls = ImagesOf(_AllWalls, iHalves.Images);
  for (TopTools_MapOfShape::Iterator wall(walls); wall.More(); wall.Next()) {
    Bnd_Box place;  // up to where it would stand on the floor
    BRepBndLib::Add(wall.Value(), place);
    place.Enlarge(std::sqrt(place.SquareExtent()) * _Way.Sine / _Way.Cosine);
    if (std::ranges::any_of(seams, [&](const Bnd_Box& iSeam) { return !place.IsOut(iSeam); })) return true;
  }
  return false;
}

bool MouldDrafter::IsOneFace(const TopoDS_Shape& iShape) {
  TopExp_Explorer face(iShape, TopAbs_FACE);
  if (face.More()) face.Next();
  return !face.More();
}

double MouldDrafter::SumAreas(const TopTools_MapOfShape& iFaces) {
  double area = 0;
  for (TopTools_MapOfShape::Iterator face(iFaces); face.More(); face.Next()) area += AreaOf(face.Value());
  return area;
}

static TopoDS_Compound Gather(const TopTools_ListOfShape& iSolids) {
  const BRep_Builder make;
  TopoDS_Compound all;
  make.MakeCompound(all);
  for (const TopoDS_Shape& solid : iSolids) make.Add(all, solid);
  return all;
}

// There are more ways for a solid of its own than for several.
static TopoDS_Shape AsOneShape(const TopTools_ListOfShape& iSolids) {
  return iSolids.Size() == 1 ? iSolids.First() : TopoDS_Shape(Gather(iSolids));
}

// Of half a turned part all vertices may lie on the parting.
double MouldDrafter::FindFarthestFromParting(const TopoDS_Shape& iPart) const {
  double most = 0;
  for (TopExp_Explorer face(iPart, TopAbs_FACE); face.More(); face.Next())
    VisitBorders(TopoDS::Face(face.Current()), [&](const WallBorder& iBorder) {
      if (const double height = HeightOverParting(iBorder.Point); std::abs(height) > std::abs(most)) most = height;
    });
  return most;
}

bool MouldDrafter::CutAtParting(Halves& oHalves) const {
  TopTools_ListOfShape solid, parting;
  solid.Append(_Shape);
  parting.Append(_Parting);
  SoundSplitter cut;
  if (!cut.Split(solid, parting) || !HasVolumeOf(cut.Shape(), solid)) return false;
  oHalves.Images = ImagesAfter(cut, _Shape, cut.Shape());
  for (TopExp_Explorer each(cut.Shape(), TopAbs_SOLID); each.More(); each.Next())
    (FindFarthestFromParting(each.Current()) > 0 ? oHalves.Above : oHalves.Below).Append(each.Current());
  oHalves.Upper = AsOneShape(oHalves.Above);
  return true;
}

bool MouldDrafter::JoinFloors(Halves& ioHalves) const {
  bool hasJoined = false;
  for (TopoDS_Shape& half : ioHalves.Above)
    if (const TopTools_MapOfShape edges = FindEdgesWithinFloor(half); !edges.IsEmpty()) {
      const JoinedPieces whole = JoinOnce(half, edges);
      FollowImages(ioHalves.Images, whole.Images);
      half = whole.Shape;
      hasJoined = true;
    }
  ioHalves.Upper = AsOneShape(ioHalves.Above);
  return hasJoined;
}

TopTools_MapOfShape MouldDrafter::FindEdgesWithinFloor(const TopoDS_Shape& iHalf) const {
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(iHalf, TopAbs_EDGE, TopAbs_FACE, owners);
  const auto isFloor = [this](const TopoDS_Shape& iFace) {
    bool isOn = true;
    VisitBorders(TopoDS::Face(iFace), [&](const WallBorder& iBorder) {
      isOn = isOn && iBorder.Normal * _Way.Pull < -0.5 && std::abs(HeightOverParting(iBorder.Point)) < 1e-4;
    });
    return isOn;
  };
  TopTools_MapOfShape floor, edges;
  for (TopExp_Explorer face(iHalf, TopAbs_FACE); face.More(); face.Next())
    if (isFloor(face.Current())) floor.Add(face.Current());
  for (int k = 1; k <= owners.Extent(); ++k)
    if (std::ranges::all_of(owners(k), [&](const TopoDS_Shape& iFace) { return floor.Contains(iFace); }))
      edges.Add(owners.FindKey(k));
  return edges;
}

LeaningWalls MouldDrafter::LeanAbove(const Halves& iHalves) {
  LeaningWalls leaning =
      ::LeanWalls(iHalves.Upper, ImagesOf(_AllWalls, iHalves.Images), ImagesOf(_Kept, iHalves.Images),
                  ImagesOf(_Wedged, iHalves.Images), _Way, _IsExact, MostCovered(), !_Parting.IsNull(), _Memory->Moves);
  if (iHalves.Above.Size() == 1) {
    TopTools_ListOfShape alone;
    alone.Append(leaning.Shape);
    leaning.Shape = Gather(alone);
  }
  _HasLeftWalls = _HasLeftWalls || leaning.HasLeftWalls;
  return leaning;
}

LeaningWalls MouldDrafter::JoinHalves(const Halves& iHalves, const LeaningWalls& iLeaning) {
  if (iLeaning.Leaning.IsEmpty()) return {};
  TopTools_DataMapOfShapeListOfShape images = iHalves.Images;
  TopTools_ListOfShape above, all;
  for (TopoDS_Iterator solid(iLeaning.Shape); solid.More(); solid.Next()) above.Append(solid.Value());
  all = above;
  for (const TopoDS_Shape& solid : iHalves.Below) all.Append(solid);
  // They meet at the parting alone, unless walls of several have come forward into each other.
  TopoDS_Shape whole;
  std::optional<BRepAlgoAPI_Fuse> joining;
  for (const BOPAlgo_GlueEnum glue : {BOPAlgo_GlueShift, BOPAlgo_GlueOff}) {
    if (!whole.IsNull()) break;
    joining.emplace();
    joining->SetArguments(above);
    joining->SetTools(iHalves.Below);
    joining->SetNonDestructive(true);
    joining->SetGlue(glue);
    joining->Build(EngineProgress());
    whole = FindSolid(*joining);
  }
  if (whole.IsNull() || !HasVolumeOf(whole, all)) return {};
  const TopTools_DataMapOfShapeListOfShape joined = ImagesAfter(*joining, Gather(all), whole);
  FollowImages(images, iLeaning.Images);
  FollowImages(images, joined);
  return {whole, images, ImagesOf(iLeaning.Leaning, joined), ImagesOf(iLeaning.Rounds, joined)};
}

std::vector<Walls> MouldDrafter::Connect(const Walls& iWalls, bool iOnlySmoothly) {
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopTools_IndexedMapOfShape faces;
  for (const TopoDS_Face& wall : iWalls) {
    faces.Add(wall);
    TopExp::MapShapesAndAncestors(wall, TopAbs_EDGE, TopAbs_FACE, owners);
  }
  const auto normalAt = [](const TopoDS_Shape& iEdge, const TopoDS_Shape& iFace) {
    for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
      if (edge.Current().IsSame(iEdge))
        if (const auto border = BorderAt(TopoDS::Edge(edge.Current()), TopoDS::Face(iFace), 0.5)) return border->Normal;
    return gp_Vec();
  };
  constexpr double smooth = 0.01;
  std::vector<char> isDone(faces.Extent() + 1);
  std::vector<Walls> groups;
  for (int first = 1; first <= faces.Extent(); ++first) {
    if (isDone[first]) continue;
    isDone[first] = 1;
    Walls group{TopoDS::Face(faces(first))};
    for (std::size_t k = 0; k < group.size(); ++k)
      for (TopExp_Explorer edge(group[k], TopAbs_EDGE); edge.More(); edge.Next())
        for (const TopoDS_Shape& face : owners.FindFromKey(edge.Current())) {
          const int next = faces.FindIndex(face);
          if (isDone[next]) continue;
          if (iOnlySmoothly && (normalAt(edge.Current(), group[k]) ^ normalAt(edge.Current(), face)).Magnitude() >= smooth)
            continue;
          isDone[next] = 1;
          group.push_back(TopoDS::Face(faces(next)));
        }
    groups.push_back(group);
  }
  return groups;
}

void MouldDrafter::DraftIslands(std::size_t iLeast) {
  const int most = _AllWalls.Extent();
  for (TopTools_MapOfShape open = _AllWalls;;) {
    const std::vector<MouldIsland> islands = FindMouldIslands(_Shape, _Request.Pull, _Request.Angle, {_AllWalls, open, most});
    if (islands.size() < iLeast) return;
    MouldIslandExchange exchange(_Shape);
    TopTools_MapOfShape treated;
    for (const MouldIsland& island : islands) {
      for (const TopoDS_Face& face : island.Faces) open.Remove(face);
      if (!_Parting.IsNull() &&
          !std::ranges::all_of(island.Faces, [this](const TopoDS_Face& iFace) { return IsAboveParting(iFace); }))
        continue;
      MouldDraftRequest request{_Request.Pull, _Request.Angle, _Request.IsAdding};
      for (TopExp_Explorer face(island.Alone, TopAbs_FACE); face.More(); face.Next())
        if (!_AllWalls.Contains(face.Current())) request.Kept.push_back(TopoDS::Face(face.Current()));
      try {
        const MouldDraft draft = DraftWalls(island.Alone, request);
        if (draft.Shape.IsNull() || exchange.Put(island, draft))
          for (const TopoDS_Face& face : island.Faces) treated.Add(face);
      } catch (const DraftFailure&) {
      } catch (const Standard_Failure&) {
      }
    }
    if (!exchange.GetLeaning().IsEmpty()) {
      const TopoDS_Shape solid = exchange.MakeSolid();
      Follow(solid, exchange.GetImages(), exchange.GetLeaning());
    }
    treated = ImagesOf(treated, exchange.GetImages());
    treated.Intersect(_AllWalls);
    _Settled.Unite(treated);
  }
}

std::vector<MouldDrafter::Wall> MouldDrafter::FindPlanesToTurn() const {
  std::vector<Wall> walls;
  Overhangs overhangs(_Shape, _Request.Pull, *_FacesForLines);
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face face = TopoDS::Face(each.Current());
    if (_AllWalls.Contains(face) && IsSteepPlane(face) && overhangs.LeaveOpen(face, _Request.IsAdding ? MostCovered() : 0.5))
      walls.push_back({AreaOf(face), face});
  }
  std::ranges::stable_sort(walls, std::greater(), &Wall::Area);
  return walls;
}

bool MouldDrafter::IsSteepPlane(const TopoDS_Face& iFace) const {
  constexpr double steepest = 0.2;
  const BRepAdaptor_Surface surface(iFace, false);
  return surface.GetType() == GeomAbs_Plane && std::abs(gp_Vec(surface.Plane().Axis().Direction()) * _Way.Pull) < steepest;
}

std::vector<TopoDS_Face> MouldDrafter::FindPieces(const TopoDS_Face& iWall) const {
  std::vector<TopoDS_Face> pieces;
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next())
    if (each.Current().IsSame(iWall) || (_SinceTurns.IsBound(iWall) && _SinceTurns.Find(iWall).Contains(each.Current())))
      pieces.push_back(TopoDS::Face(each.Current()));
  return pieces;
}

TurnedWall MouldDrafter::FindTurned(const TopoDS_Face& iWall) {
  const auto known = std::ranges::find_if(
      *_KnownTurns, [&](const KnownTurn& iTurn) { return iTurn.Solid.IsEqual(_Shape) && iTurn.Wall.IsEqual(iWall); });
  if (known != _KnownTurns->end()) return known->Turned;
  _KnownTurns->push_back({_Shape, iWall, {}});  // should it fail, nothing comes of it next time either
  return _KnownTurns->back().Turned = TurnWithNeighbours(iWall);
}

double MouldDrafter::FindWrongBeside(const TurnedWall& iTurned, const MouldSkin::Choice& iIsExact) {
  if (iTurned.Shape.IsNull()) return 1e300;
  TopTools_MapOfShape rounds = ImagesOf(_Rounds, iTurned.Images);
  rounds.Unite(iTurned.Sides);
  return _Skin.FindWrongArea(iTurned.Shape, WithFaces(_Shape, rounds), iIsExact);
}

TurnedWall MouldDrafter::TurnWithNeighbours(const TopoDS_Face& iWall) {
  gp_Vec normal;
  gp_Pnt place;
  VisitBorders(iWall, [&](const WallBorder& iBorder) {
    normal = iBorder.Normal;
    place = iBorder.Point;
  });
  Walls near{iWall};  // with what may go on smoothly from it
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face face = TopoDS::Face(each.Current());
    if (face.IsSame(iWall) || _Kept.Contains(face) || _Leaning.Contains(face)) continue;
    double least = 1, most = -1, rise = 0;
    VisitBorders(face, [&](const WallBorder& iBorder) {
      least = std::min(least, iBorder.Normal * normal);
      most = std::max(most, iBorder.Normal * normal);
      rise += normal * gp_Vec(place, iBorder.Point);
    });
    if (least < -1e-3 || most < 0.5) continue;
    // The new place depends on walls alone, but it may cover other faces too. A round corner lies too far behind it.
    const bool isCovered = _Request.IsAdding ? rise > 1e-5 : rise < -1e-5;
    if (isCovered ? IsAboveParting(face) : _AllWalls.Contains(face) && least > 0.5) near.push_back(face);
  }
  const Walls group = Connect(near, true)[0], withBevels = Connect(near)[0];
  TurnedWall turned = TurnWall(_Shape, group, _Way, _Parting);
  if (turned.Shape.IsNull() && withBevels.size() > group.size()) turned = TurnWall(_Shape, withBevels, _Way, _Parting, false);
  if (turned.Shape.IsNull()) return turned;
  if (const double wrong = FindWrongBeside(turned, EveryFace); wrong > 0)
    if (const TurnedWall whole = WithoutFlanks(turned); FindWrongBeside(whole, EveryFace) < wrong) turned = whole;
  return turned;
}

bool MouldDrafter::Turn(const TopoDS_Face& iWall, const TopoDS_Face& iOrigin) {
  const TurnedWall turned = FindTurned(iWall);
  if (turned.Shape.IsNull()) return false;
  if (_Care != Care::None && FindWrongBeside(turned, _Care == Care::Any ? EveryFace : MouldSkin::Choice()) > 0) return false;
  TopTools_MapOfShape leaning;
  for (const TopoDS_Shape& face : turned.Leaning) leaning.Add(face);
  // Nor may the wall come to lie under something, or cover what leans already.
  Overhangs before(_Shape, _Request.Pull, *_FacesForLines), overhangs(turned.Shape, _Request.Pull, *_FacesForLines);
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  const auto wasCovered = [&](const TopoDS_Shape& iFace) {
    return CarriesFeature(TopoDS::Face(iFace), owners, _Way.Pull) || before.Cover(TopoDS::Face(iFace));
  };
  const auto isCovered = [&](const TopTools_MapOfShape& iFaces) {
    for (TopTools_MapOfShape::Iterator face(iFaces); face.More(); face.Next())
      if (overhangs.Cover(TopoDS::Face(face.Value()))) return true;
    return false;
  };
  if (isCovered(leaning) && !wasCovered(iWall)) return false;
  for (TopTools_MapOfShape::Iterator old(_Leaning); old.More(); old.Next()) {
    TopTools_MapOfShape one;
    one.Add(old.Value());
    if (isCovered(ImagesOf(one, turned.Images)) && !wasCovered(old.Value())) return false;
  }
  if (_Parting.IsNull() && !_Request.IsAdding) {
    FacesAlong solid(_Shape, _Request.Pull, *_FacesForLines);
    if (!HasStoodOnGround(iWall, turned.Leaning, _Way.Pull, solid)) return false;
  }
  FollowImages(_SinceTurns, turned.Images);
  Follow(turned.Shape, turned.Images, leaning, turned.Sides);
  TopTools_MapOfShape& beside = _BesideTurned.emplace_back(iOrigin, TopTools_MapOfShape()).second;
  for (const NewSurface& flank : turned.Flanks) beside.Add(flank.Face);
  return true;
}

TopTools_MapOfShape MouldDrafter::FindFacesOfWalls() const {
  return FindFacesOf({&_Images}, [this](const TopoDS_Face& iFace) {
    return _Leaning.Contains(iFace) || AnyPlace(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
             return iNormal * _Way.Pull < _Way.Sine - LeastRise && IsAboveParting(iPoint);
           });
  });
}

void MouldDrafter::Follow(const TopoDS_Shape& iDrafted, const TopTools_DataMapOfShapeListOfShape& iImages,
                          const TopTools_MapOfShape& iLeaning, const TopTools_MapOfShape& iRounds) {
  _Rounds = ImagesOf(_Rounds, iImages);
  _Rounds.Unite(iRounds);
  _Leaning = ImagesOf(_Leaning, iImages);
  _Leaning.Unite(iLeaning);
  _AllWalls = ImagesOf(_AllWalls, iImages);
  _AllWalls.Subtract(_Leaning);
  _Kept = ImagesOf(_Kept, iImages);
  _Wedged = ImagesOf(_Wedged, iImages);
  _Waiting = ImagesOf(_Waiting, iImages);
  for (auto& [wall, beside] : _BesideTurned) beside = ImagesOf(beside, iImages);
  FollowImages(_Images, iImages);
  FollowImages(_Later, iImages);
  _Shape = iDrafted;
}
