/*
 * Runs the drafting of a solid's walls as a sequence of steps on shared state, and gathers the
 * outcome. The constructor copies the request into sets and options. PrepareWalls must come before
 * LeanWalls, since it collects the walls and the seams the latter works with. Later steps look up
 * walls among the faces of the current _Shape, because earlier ones may have replaced or split
 * them. Two measures of area decide whether more effort is worthwhile: the share still open, and
 * each wall's share of all walls. GetDraft finally sorts the recorded images into leaning faces
 * and other changes.
 */
#include "lean/MouldDrafter.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRep_Builder.hxx>
#include <Bnd_Box.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <cmath>
#include <vector>

#include "lean/DraftCells.h"
#include "lean/LeaningWalls.h"
#include "lean/MouldDraft.h"
#include "lean/MouldSkin.h"

// Gives an upper estimate for how far a wall moves sideways: its height above the parting times
// the tangent of the angle, with a margin. For a box 40 high, a level parting 5 above its middle
// and 2 degrees, the height is 20 - 5 = 15 and the reach 1.5 * 0.0349 * 15, about 0.79, plus
// Apart.
double FindReach(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  constexpr double margin = 1.5;
  const gp_Vec pull(iRequest.Pull);
  Bnd_Box box;
  BRepBndLib::Add(iSolid, box, false);
  const gp_Pnt low = box.CornerMin(), high = box.CornerMax(), middle((low.XYZ() + high.XYZ()) / 2);
  const gp_Vec diagonal(low, high);
  const double half =
      (std::abs(diagonal.X() * pull.X()) + std::abs(diagonal.Y() * pull.Y()) + std::abs(diagonal.Z() * pull.Z())) / 2;
  double height = 0;
  for (TopExp_Explorer face(iRequest.Parting, TopAbs_FACE); face.More(); face.Next()) {
    const BRepAdaptor_Surface surface(TopoDS::Face(face.Current()), false);
    const bool isFlat = surface.GetType() == GeomAbs_Plane;
    const gp_Vec normal = isFlat ? gp_Vec(surface.Plane().Axis().Direction()) : pull;
    // Also keeps the division below away from zero.
    if (std::abs(pull * normal) < LeastRise) continue;  // the riser of a step
    // The quotient is the plane's offset from the box's middle along the pull, so it doesn't
    // matter which way the normal points. A curved face counts with the full height.
    height = std::max(height, isFlat ? half - gp_Vec(middle, surface.Plane().Location()) * normal / (pull * normal) : 2 * half);
  }
  // Without a parting, or with one at or above the top, the full height is taken; a parting below
  // the box can't give more than that either.
  return margin * std::tan(iRequest.Angle) * (height > 0 ? std::min(height, 2 * half) : 2 * half) + Apart;
}

// Replaces a single flat face by a square centred below or above the solid's middle, so that its
// border lies well outside. With a box diagonal of 50 the square is 300 wide. Other partings are
// returned as they are. There must be at least one face.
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
  // Drops the middle onto the plane; the plane itself stays where it was.
  plane.SetLocation(middle.Translated(normal * (gp_Vec(middle, plane.Location()) * normal)));
  const double reach = 3 * std::sqrt(box.SquareExtent());
  return BRepBuilderAPI_MakeFace(plane, -reach, reach, -reach, reach).Face();
}

// Gives the parting's height along the pull, from the origin, if it is one flat face square to the
// pull; else nothing. A plane through (3, 4, 12) gives 12 for a pull along +Z and -12 along -Z.
std::optional<double> FindFloor(const MouldDraftRequest& iRequest) {
  TopExp_Explorer face(iRequest.Parting, TopAbs_FACE);
  if (!face.More()) return {};
  const BRepAdaptor_Surface surface(TopoDS::Face(face.Current()), false);
  face.Next();
  if (face.More() || surface.GetType() != GeomAbs_Plane || !surface.Plane().Axis().IsParallel(gp_Ax1({}, iRequest.Pull), 1e-9))
    return {};
  return gp_Vec(iRequest.Pull) * gp_Vec(surface.Plane().Location().XYZ());
}

// Where none may lean more than the angle.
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
  _Way.MayUseWedges = !iRequest.StaysQuick;
  for (const TopoDS_Face& face : iRequest.Kept) _Kept.Add(face);
  for (const TopoDS_Face& face : iRequest.Wedged) _Wedged.Add(face);
  if (TopExp_Explorer(iRequest.Parting, TopAbs_FACE).More()) PrepareParting();
}

// The parting is imprinted first, so that walls are collected from faces already divided along it.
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

// A second pass, for walls that were put off. It replaces _Walls, _AllWalls and _Cut, so what the
// first pass held there is gone afterwards.
void MouldDrafter::LeanWaitingWalls() {
  Walls waiting;
  // Only those still in the shape count; the set may hold faces that have since been replaced.
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next())
    if (_Waiting.Contains(each.Current())) waiting.push_back(TopoDS::Face(each.Current()));
  if (waiting.empty()) return;
  _Walls.clear();
  if (_Request.IsAdding)
    _Walls = waiting;  // nothing opens behind them
  else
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
  // Walls left by either pass count.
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

// Judges the open share of open and leaning area together: 5 open beside 95 leaning gives 0.05.
// Testing for open area first avoids 0 / 0. A new Endurance is used, so failures noted in
// _Endurance have no influence.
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
  // Measured once, so that all shares refer to the same total even while turning changes the
  // shape.
  const double area = GetWallArea();
  _Endurance = Endurance(_Shape);
  _SinceTurns.Clear();
  for (const Wall& wall : walls) {
    // A refusal here ends all turning, whereas a piece refused below is merely skipped.
    if (!_Endurance.Allows(wall.Area / area)) return;
    if (_Standing.Contains(wall.Face)) continue;
    // Turning an earlier wall may have split or replaced this one.
    for (const TopoDS_Face& face : FindPieces(wall.Face)) {
      if (!_AllWalls.Contains(face) || !_Endurance.Allows(AreaOf(face) / area)) continue;  // gone with another one
      if (!_Tried.Add(face)) continue;                                                     // in vain before
      bool hasTurned = false;
      // A failure of the modelling library counts as a turn in vain and doesn't stop the other
      // walls. The face is already in _Tried, so it isn't attempted again.
      try {
        hasTurned = Turn(face, wall.Face);
      } catch (const Standard_Failure&) {
      }
      _Endurance.Note(hasTurned);
    }
  }
}

// One original face can be a key in both maps: if one of its images leans and another doesn't,
// each goes to its own list.
MouldDraft MouldDrafter::GetDraft() const {
  MouldDraft draft;
  if (_Leaning.IsEmpty()) return draft;
  draft.Shape = _Shape;
  draft.Rounds = _Rounds;
  for (TopTools_DataMapOfShapeListOfShape::Iterator images(_Images); images.More(); images.Next())
    for (const TopoDS_Shape& image : images.Value()) {
      TopTools_DataMapOfShapeListOfShape& kind = _Leaning.Contains(image) ? draft.Leaning : draft.Images;
      // Binding only once matters, as binding again would replace the list and lose images already
      // appended.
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
