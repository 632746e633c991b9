/*
 * Leans joined walls over a parting, if need be in the upper part of the solid alone, and puts the
 * parts together again. LeanJoinedWalls chooses the way: it leans the solid as a whole, or has
 * FindHalves cut it and LeanOnFloor lean what lies above, which JoinHalves then fuses with what
 * lies below. Cuts are kept in _Cut and _Memory, so that later attempts on the same shape find
 * them. Image maps are chained from step to step, as sets of walls are carried over by them. Where
 * a step fails nothing leans, and the solid stays as it was.
 */
#include "lean/MouldDrafter.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBndLib.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>
#include <vector>

#include "engine/EngineProgress.h"
#include "engine/TightCorners.h"
#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/LeaningWalls.h"
#include "lean/MouldSkin.h"
#include "lean/SoundSplitter.h"
#include "lean/WedgeBlock.h"

const MouldDrafter::CutSolid& MouldDrafter::FindHalves() {
  // Marked as known before the work begins, so a cut that fails isn't tried again: both lists of
  // Plain then stay empty and Upper stays null.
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
  // To remove matter over a parting of one face no cut is needed at first; ReachBelowParting tells
  // afterwards whether it was.
  const bool isCut = !_Parting.IsNull() && (_Request.IsAdding || !IsOneFace(_Parting));
  // Upper is null only when the engine couldn't cut. A solid that doesn't reach below the parting
  // is its own upper part and goes on.
  if (isCut && FindHalves().Plain.Upper.IsNull()) return;
  LeaningWalls leaning;
  if (isCut && FindHalves().HasBoth()) {
    leaning = LeanOnFloor(FindHalves());
  } else {
    leaning = ::LeanWalls(_Shape, _AllWalls, _Kept, _Wedged, _Way, _IsExact, MostCovered(), !_Parting.IsNull(), _Memory->Moves);
    _HasLeftWalls = leaning.HasLeftWalls;
    // Here the solid had nothing below the parting before its walls leaned, so whatever lies there
    // now has grown and can go.
    if (isCut)
      CutOffBelow(leaning);
    else if (ReachBelowParting(leaning))
      leaning = FindHalves().HasBoth() ? LeanOnFloor(FindHalves()) : LeaningWalls();
  }
  if (leaning.Leaning.IsEmpty()) return;
  // Follow moves _Shape on to the result, but AddLeftBeside has to compare both states.
  const TopoDS_Shape before = _Shape;
  Follow(leaning.Shape, leaning.Images, leaning.Leaning, leaning.Rounds);
  AddLeftBeside(before, leaning);
}

void MouldDrafter::AddLeftBeside(const TopoDS_Shape& iBefore, const LeaningWalls& iLeaning) {
  constexpr double crumbs = 1e-3;  // of what leans
  // With 2000 of leaning area, pieces of 2 or less are passed over.
  const double least = crumbs * SumAreas(iLeaning.Leaning);
  const auto isStep = [&](const TopoDS_Face& iFace) {
    return !_Leaning.Contains(iFace) && !_Rounds.Contains(iFace) && IsAboveParting(iFace) &&
           BRepAdaptor_Surface(iFace, false).GetType() == GeomAbs_Plane && std::abs(FindRise(iFace, _Way.Pull)) < LeastRise;
  };
  // First the faces from before, then their images: a face of the new shape that isn't among these
  // has come from no face and may be a step.
  TopTools_MapOfShape former;
  for (TopExp_Explorer face(iBefore, TopAbs_FACE); face.More(); face.Next()) {
    former.Add(face.Current());
    const TopTools_ListOfShape* const pieces = iLeaning.Images.Seek(face.Current());
    // Only walls of which some piece leans leave pieces behind. A wall that stayed as a whole
    // isn't set waiting here.
    if (!pieces || std::ranges::none_of(*pieces, [&](const TopoDS_Shape& iPiece) { return iLeaning.Leaning.Contains(iPiece); }))
      continue;
    for (const TopoDS_Shape& piece : *pieces)
      if (_AllWalls.Contains(piece) && AreaOf(piece) > least) _Waiting.Add(piece);
  }
  former = ImagesOf(former, iLeaning.Images);
  for (TopExp_Explorer face(_Shape, TopAbs_FACE); face.More(); face.Next())
    if (!former.Contains(face.Current()) && AreaOf(face.Current()) > least && isStep(TopoDS::Face(face.Current())))
      _Waiting.Add(face.Current());
  if (!_Request.IsAdding) return;
  // Beside walls that come forward others grow out from under what has covered them, as in the groove round an opening.
  Overhangs above(_Shape, _Request.Pull, *_FacesForLines), formerlyAbove(iBefore, _Request.Pull, *_FacesForLines);
  // A face counts when it has grown by more than the crumbs, was covered before and is open now.
  // With crumbs of 2, one that grew from 50 to 51 is passed over, and one that grew to 53 is
  // looked at.
  for (TopExp_Explorer each(iBefore, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    const TopTools_ListOfShape* const pieces = iLeaning.Images.Seek(face);
    if (!pieces || _Kept.Contains(face)) continue;
    for (const TopoDS_Shape& piece : *pieces)
      if (piece.ShapeType() == TopAbs_FACE && !_Waiting.Contains(piece) && AreaOf(piece) > AreaOf(face) + least &&
          isStep(TopoDS::Face(piece)) && above.LeaveOpen(TopoDS::Face(piece), MostCovered()) &&
          !formerlyAbove.LeaveOpen(face, MostCovered()))
        _Waiting.Add(piece);
  }
}

// Judged by the borders of what leans and of the rounds that followed. Without a parting nothing
// can reach below it.
bool MouldDrafter::ReachBelowParting(const LeaningWalls& iLeaning) const {
  if (_Parting.IsNull()) return false;
  bool reach = false;
  for (const TopTools_MapOfShape* const faces : {&iLeaning.Leaning, &iLeaning.Rounds})
    for (TopTools_MapOfShape::Iterator face(*faces); face.More(); face.Next())
      VisitBorders(TopoDS::Face(face.Value()),
                   [&](const WallBorder& iBorder) { reach = reach || HeightOverParting(iBorder.Point) < -Apart; });
  return reach;
}

bool MouldDrafter::IsCutByParting(const TopoDS_Shape& iSolid) const {
  const auto isBelow = [this](const gp_Pnt& iPoint) { return HeightOverParting(iPoint) < -Apart; };
  TopTools_IndexedMapOfShape edges;
  // Edges come first, as they are quick to test and mostly decide. The map holds an edge once,
  // though two faces share it. Degenerated ones have no curve in space to take points from.
  TopExp::MapShapes(iSolid, TopAbs_EDGE, edges);
  if (std::any_of(edges.cbegin(), edges.cend(), [&](const TopoDS_Shape& iEdge) {
        return !BRep_Tool::Degenerated(TopoDS::Edge(iEdge)) && std::ranges::any_of(PointsOn(TopoDS::Edge(iEdge)), isBelow);
      }))
    return true;
  for (TopExp_Explorer each(iSolid, TopAbs_FACE); each.More(); each.Next())  // a ball may do so between its borders
    if (const TopoDS_Face& face = TopoDS::Face(each.Current());
        BRepAdaptor_Surface(face, false).GetType() != GeomAbs_Plane &&
        AnyPlace(face, [&](const gp_Pnt& iPoint, const gp_Vec&) { return isBelow(iPoint); }))
      return true;
  return false;
}

void MouldDrafter::CutOffBelow(LeaningWalls& ioLeaning) const {
  if (!IsCutByParting(ioLeaning.Shape)) return;
  TopTools_ListOfShape drafted, parting, above;
  drafted.Append(ioLeaning.Shape);
  parting.Append(_Parting);
  SoundSplitter cut;
  if (cut.Split(drafted, parting) && HasVolumeOf(cut.Shape(), drafted))
    for (TopExp_Explorer part(cut.Shape(), TopAbs_SOLID); part.More(); part.Next())
      if (FindFarthestFromParting(part.Current()) > 0) above.Append(part.Current());
  // One solid has to remain above. None, as after a failed split or a changed volume, or several
  // make the whole attempt void, and LeanJoinedWalls then leaves the solid alone.
  if (above.Size() != 1) {
    ioLeaning = {};
    return;
  }
  const TopTools_DataMapOfShapeListOfShape images = ImagesAfter(cut, ioLeaning.Shape, above.First());
  // Images reach back to the solid before it leaned, so the cut is chained to them. Leaning and
  // Rounds hold faces of the leaned shape and need the images of the cut alone.
  FollowImages(ioLeaning.Images, images);
  ioLeaning = {above.First(), ioLeaning.Images, ImagesOf(ioLeaning.Leaning, images), ImagesOf(ioLeaning.Rounds, images),
               ioLeaning.HasLeftWalls};
}

LeaningWalls MouldDrafter::LeanOnFloor(const CutSolid& iSolid) {
  // A joined floor is known here only if seams were found near walls; then it goes first and the
  // plain one is the fallback. Otherwise the plain floor goes first, and seams are joined only
  // when nothing leans on it.
  if (iSolid.Joined)
    if (const LeaningWalls whole = JoinHalves(*iSolid.Joined, LeanAbove(*iSolid.Joined)); !whole.Leaning.IsEmpty()) return whole;
  const LeaningWalls whole = JoinHalves(iSolid.Plain, LeanAbove(iSolid.Plain));
  Halves joined = iSolid.Plain;
  if (!whole.Leaning.IsEmpty() || iSolid.Joined || !JoinFloors(joined)) return whole;
  return JoinHalves(joined, LeanAbove(joined));  // the engine may join them then
}

// Boxes are compared, not faces, so the answer may be yes where a seam only comes near. That costs
// one more attempt, not a wrong result.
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
    // A wall is no higher than the diagonal of its box, so its foot moves by no more than that
    // times the tangent. With a diagonal of 100 and a tangent of 0.05 the box grows by 5 on each
    // side.
    place.Enlarge(std::sqrt(place.SquareExtent()) * _Way.Sine / _Way.Cosine);
    if (std::ranges::any_of(seams, [&](const Bnd_Box& iSeam) { return !place.IsOut(iSeam); })) return true;
  }
  return false;
}

bool MouldDrafter::IsOneFace(const TopoDS_Shape& iShape) {
  // Stops at the second face instead of counting them. A shape without faces passes, too.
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
  // An empty list gives an empty compound, not a null shape, so a null Upper keeps its meaning of
  // a failed cut.
  return iSolids.Size() == 1 ? iSolids.First() : TopoDS_Shape(Gather(iSolids));
}

// Of half a turned part all vertices may lie on the parting.
double MouldDrafter::FindFarthestFromParting(const TopoDS_Shape& iPart) const {
  // The sign is kept with the greatest distance: heights of 3 and -8 give -8, which puts the part
  // below. A part that never leaves the parting gives 0.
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
  // The engine may fail at a foot that slants by a hair.
  if (!IsCutByParting(_Shape)) {
    // Images stay empty, as the faces are still those of the solid, and Below stays empty, so
    // HasBoth answers no.
    oHalves.Above = solid;
    oHalves.Upper = _Shape;
    return true;
  }
  parting.Append(_Parting);
  SoundSplitter cut;
  // The engine may report success and still lose a part, so the volume is compared as well.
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
      // The images then lead from the solid past the cut to the joined floor, so walls are still
      // found by their faces in the solid.
      FollowImages(ioHalves.Images, whole.Images);
      half = whole.Shape;
      hasJoined = true;
    }
  // Upper still holds the halves with seams and has to be made anew from the list.
  ioHalves.Upper = AsOneShape(ioHalves.Above);
  return hasJoined;
}

TopTools_MapOfShape MouldDrafter::FindEdgesWithinFloor(const TopoDS_Shape& iHalf) const {
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(iHalf, TopAbs_EDGE, TopAbs_FACE, owners);
  const auto isFloor = [this](const TopoDS_Shape& iFace) {
    bool isOn = true;
    VisitBorders(TopoDS::Face(iFace), [&](const WallBorder& iBorder) {
      // A floor looks down, within 60 degrees of straight against the pull, and its whole border
      // lies on the parting. A slanting face that only touches it with one edge fails the second
      // test.
      isOn = isOn && iBorder.Normal * _Way.Pull < -0.5 && std::abs(HeightOverParting(iBorder.Point)) < 1e-4;
    });
    return isOn;
  };
  TopTools_MapOfShape floor, edges;
  for (TopExp_Explorer face(iHalf, TopAbs_FACE); face.More(); face.Next())
    if (isFloor(face.Current())) floor.Add(face.Current());
  // An edge at the rim of the floor also belongs to a wall and is left out; only those with floor
  // on all sides are seams.
  for (int k = 1; k <= owners.Extent(); ++k)
    if (std::ranges::all_of(owners(k), [&](const TopoDS_Shape& iFace) { return floor.Contains(iFace); }))
      edges.Add(owners.FindKey(k));
  return edges;
}

LeaningWalls MouldDrafter::LeanAbove(const Halves& iHalves) {
  LeaningWalls leaning =
      ::LeanWalls(iHalves.Upper, ImagesOf(_AllWalls, iHalves.Images), ImagesOf(_Kept, iHalves.Images),
                  ImagesOf(_Wedged, iHalves.Images), _Way, _IsExact, MostCovered(), !_Parting.IsNull(), _Memory->Moves);
  // JoinHalves takes the direct parts of this shape for solids. A single solid would fall apart
  // into its shells there, so it is wrapped in a compound.
  if (iHalves.Above.Size() == 1) {
    TopTools_ListOfShape alone;
    alone.Append(leaning.Shape);
    leaning.Shape = Gather(alone);
  }
  // Once set it stays, even if a later attempt with another floor takes the place of this one.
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
  // Kept to compare corners of each fused solid with those that went in.
  const std::vector<TopoDS_Shape> before(all.begin(), all.end());
  // They meet at the parting alone, unless walls of several have come forward into each other. Where borders cross there at a
  // small angle, the engine may draw their corners together unless it takes for one what nearly touches.
  struct Joining {
    BOPAlgo_GlueEnum Glue;
    double Apart;
  };
  constexpr double nearlyTouching = 1e-5;
  TopoDS_Shape whole;
  std::unique_ptr<BRepAlgoAPI_Fuse> joining;
  // Gluing is tried first, as it spares the engine most intersections but needs parts that only
  // touch. The next way intersects in full, and the last one also takes for one what lies within
  // 1e-5.
  for (const auto& [glue, apart] : {Joining{BOPAlgo_GlueShift, 0}, {BOPAlgo_GlueOff, 0}, {BOPAlgo_GlueOff, nearlyTouching}}) {
    auto fusion = std::make_unique<BRepAlgoAPI_Fuse>();
    fusion->SetArguments(above);
    fusion->SetTools(iHalves.Below);
    // The same parts go into several attempts, and those below stay in memory for later ones, so
    // the engine mustn't change them.
    fusion->SetNonDestructive(true);
    fusion->SetGlue(glue);
    fusion->SetFuzzyValue(apart);
    fusion->Build(EngineProgress());
    const TopoDS_Shape made = FindSolid(*fusion);
    if (made.IsNull()) continue;
    const bool isSound = !HasMeltedCorners(made, before);
    // The first solid made is kept as a fallback, and only one without melted corners replaces it.
    // The operation is kept along with it, as it alone knows the images of its own result.
    if (isSound || whole.IsNull()) {
      whole = made;
      joining = std::move(fusion);
    }
    if (isSound) break;
  }
  if (whole.IsNull() || !HasVolumeOf(whole, all)) return {};
  const TopTools_DataMapOfShapeListOfShape joined = ImagesAfter(*joining, Gather(all), whole);
  // The order counts: from the solid to its halves, from these to the leaned ones, then to the
  // fused solid. Whether walls were left isn't passed on, as LeanAbove has noted it already.
  FollowImages(images, iLeaning.Images);
  FollowImages(images, joined);
  return {whole, images, ImagesOf(iLeaning.Leaning, joined), ImagesOf(iLeaning.Rounds, joined)};
}
