/*
 * Gives walls their draft by joining wedge bodies to a solid, or cutting them out of it, in
 * batches that are checked before they count. LeanOverGround makes three passes with one
 * WedgeSetter: over plane walls, over those whose wedges failed, then over round walls. Each pass
 * finds wedges on the current shape and takes batches whose boxes are clear of each other. Where
 * matter is added, a batch is first tested for its open part. The setter's shape, images and
 * leaning faces change together in Take, so walls known from before have to be followed through
 * the images.
 */
#include "lean/GroundWedges.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBndLib.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <algorithm>
#include <cmath>
#include <memory>
#include <span>
#include <utility>

#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/FeatureStrips.h"
#include "lean/MouldSkin.h"
#include "lean/RoundWedges.h"
#include "lean/TouchingFiller.h"
#include "lean/WedgesAtWall.h"

namespace {

// Holds the solid as it is after the batches taken so far. A batch that is turned down leaves this
// state as it was, so that Set can try the same wedges again in smaller groups or as their open
// part.
class WedgeSetter {
 public:
  // The way and the judge are kept as references and must outlive the setter. Until a batch is
  // taken the result holds the solid alone, with no images.
  WedgeSetter(const TopoDS_Shape& iSolid, const DraftWay& iWay, const JudgeDraft& iIsRight) : _Way(iWay), _IsRight(iIsRight) {
    _Result.Shape = iSolid;
  }

  // What of wedges lies over their ground.
  std::vector<WallWedge> FindAir(std::span<const WallWedge> iWedges) {
    // Cuts the solid out of the bodies, the other way round than in SetTogether, and sorts the
    // pieces by wedge. If the engine fails the answer is empty, and then nothing of this batch is
    // set.
    const TopTools_ListOfShape bodies = BodiesOf(iWedges);
    TopTools_ListOfShape solid;
    solid.Append(_Result.Shape);
    TouchingFiller filler;
    if (!filler.Intersect(solid, bodies)) return {};
    BRepAlgoAPI_Cut cut(filler);
    cut.SetArguments(bodies);
    cut.SetTools(solid);
    cut.SetNonDestructive(true);
    cut.Build(EngineProgress());
    if (!cut.IsDone() || cut.HasErrors()) return {};
    // A share of the wedge's own volume: of a wedge of 500, pieces below 0.5 are dropped, and
    // count neither as open nor as covered.
    constexpr double crumbs = 1e-3;
    FacesAlong skin(_Result.Shape, _Way.Pull);
    std::vector<WallWedge> pieces;
    for (const WallWedge& wedge : iWedges) {
      // The cut holds the pieces of all bodies together. A piece is known as this wedge's by a
      // face that is the wedge's own or an image of one. Mouths get their images too, or
      // StandsOpen would test the trimmed mouths like other faces.
      TopTools_MapOfShape own, mouths = wedge.Mouths;
      for (TopExp_Explorer face(wedge.Body, TopAbs_FACE); face.More(); face.Next()) {
        own.Add(face.Current());
        for (const TopoDS_Shape& image : cut.Modified(face.Current())) {
          own.Add(image);
          if (wedge.Mouths.Contains(face.Current())) mouths.Add(image);
        }
      }
      // Counts the covered pieces. One is enough to keep the whole body from being used below, as
      // that would fill the covered place as well.
      int others = 0;
      const std::size_t first = pieces.size();
      for (TopExp_Explorer piece(cut.Shape(), TopAbs_SOLID); piece.More(); piece.Next()) {
        bool isOwn = false;
        for (TopExp_Explorer face(piece.Current(), TopAbs_FACE); face.More() && !isOwn; face.Next())
          isOwn = own.Contains(face.Current());
        if (!isOwn || VolumeInside(piece.Current()) < crumbs * VolumeInside(wedge.Body)) continue;
        const bool isOpen = StandsOpen(piece.Current(), wedge, mouths, skin);
        if (isOpen)
          pieces.push_back({piece.Current(), wedge.Wall, wedge.IsInOutline, wedge.Floor, {}, mouths});
        else
          ++others;
      }
      // Without an open piece the wedge is given up here, before the engine tries to join it.
      if (pieces.size() == first) NoteFailure(wedge);
      // The engine mostly does better with a wedge that reaches into its ground.
      if (others == 0 && pieces.size() == first + 1) pieces.back().Air = std::exchange(pieces.back().Body, wedge.Body);
    }
    return pieces;
  }

  // By halves where that fails, and at last only what lies over the ground.
  void Set(std::span<const WallWedge> iWedges) {
    // SetTogether changes the result only when it succeeds, so after a failure the same wedges can
    // be tried again on the same shape.
    if (iWedges.empty() || SetTogether(iWedges)) return;
    if (iWedges.size() == 1) {
      if (iWedges[0].Air.IsNull()) return NoteFailure(iWedges[0]);
      WallWedge air = iWedges[0];
      // Moves the open piece into the body and leaves Air null. The next call can therefore fail
      // only once more, and then ends in NoteFailure.
      air.Body = std::exchange(air.Air, {});
      return Set({&air, 1});
    }
    // The first half may change the shape, and the second is then intersected with what came of
    // it. With three wedges the halves are one and two, so neither is empty and the recursion
    // comes down to single wedges.
    Set(iWedges.first(iWedges.size() / 2));
    Set(iWedges.subspan(iWedges.size() / 2));
  }
  // Without leaning faces no batch has been taken. The empty result has a null shape, by which
  // callers see that nothing changed.
  GroundWedges GetResult() const { return _Result.Leaning.empty() ? GroundWedges() : _Result; }
  const TopoDS_Shape& GetShape() const { return _Result.Shape; }
  // What is left of walls whose borders couldn't go on in a wedge.
  std::vector<TopoDS_Face> FindFailed() const { return FindLeft(_Failed); }
  std::vector<TopoDS_Face> FindLeft(const std::vector<TopoDS_Face>& iWalls) const {
    // Takes walls of the solid the setter began with, not of a later shape. The search through the
    // current shape then drops those that are gone, and the map gives a wall once even if it was
    // noted twice.
    TopTools_MapOfShape walls;
    for (const TopoDS_Face& wall : iWalls) walls.Add(wall);
    return FacesAmong(ImagesOf(walls, _Result.Images));
  }
  // Starts a new pass: what was followed for an earlier one is forgotten, but the shape, images
  // and leaning faces stay.
  void SetWalls(const std::vector<TopoDS_Face>& iWalls) {
    _Walls.Clear();
    for (const TopoDS_Face& wall : iWalls) _Walls.Add(wall);
  }
  // What is left of them, with the upright sides of wedges, which go on from the next ones.
  std::vector<TopoDS_Face> GetWalls() const { return FacesAmong(_Walls); }

 private:
  void NoteFailure(const WallWedge& iWedge) {
    // Noted by its origin, so that FindLeft can still follow it after later batches have cut the
    // wall. Wedges outside the outline get no second pass.
    if (iWedge.IsInOutline) _Failed.push_back(FindOrigin(iWedge.Wall));
  }
  std::vector<TopoDS_Face> FacesAmong(const TopTools_MapOfShape& iFaces) const {
    std::vector<TopoDS_Face> found;
    for (TopExp_Explorer face(_Result.Shape, TopAbs_FACE); face.More(); face.Next())
      if (iFaces.Contains(face.Current())) found.push_back(TopoDS::Face(face.Current()));
    return found;
  }

  static TopTools_ListOfShape BodiesOf(std::span<const WallWedge> iWedges) {
    TopTools_ListOfShape bodies;
    for (const WallWedge& wedge : iWedges) bodies.Append(wedge.Body);
    return bodies;
  }

  // Whether a piece of a wedge rests on the solid with all that looks down, and has nothing over it, but for what goes on from
  // holes in the wall. Above a parting letters and the like may stand over some of what leans where it goes on in the outline.
  bool StandsOpen(const TopoDS_Shape& iPiece, const WallWedge& iWedge, const TopTools_MapOfShape& iMouths,
                  FacesAlong& ioSolid) const {
    // The sine of about 1.1 degrees: faces closer to upright than that are not tested for what is
    // under or over them.
    constexpr double steep = 0.02, near = 2e-3;
    constexpr double crumbs = 1e-3, mostCovered = 0.5;  // shares of its skin, and of what leans
    const double least = crumbs * AreaOf(iPiece);
    const auto isAtHole = [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      // Steps 0.01 away from the face, then goes straight back to just behind the wall. Where
      // there is no matter there, the wall has a hole, and what would be wrong at this place is
      // let pass.
      const gp_Pnt beyond = iPoint.Translated(iNormal * (5 * near));  // a countersink gets narrower
      return iWedge.IsInOutline && !ioSolid.IsInMatter(FindPlaceBehind(iWedge.Wall, beyond, near));
    };
    const auto isWrong = [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      const double rise = iNormal * _Way.Pull;
      // These places are in order: nearly upright ones, those on the parting, those with the
      // solid's skin right at them, and those with matter just beyond.
      if (std::abs(rise) < steep || LiesOnFloor(iPoint, iWedge) || ioSolid.Meet(iPoint, -near, near) ||
          ioSolid.IsInMatter(iPoint.Translated(iNormal * near)))
        return false;
      // What looks down has nothing to rest on by now, and is wrong. What looks up is wrong only
      // if a ray along the pull meets the solid; it starts a little off the face so as not to meet
      // what it stands on.
      return (rise < 0 || ioSolid.Meet(iPoint.Translated((iNormal + _Way.Pull) * near), 0, Far)) && !isAtHole(iPoint, iNormal);
    };
    double leaning = 0, covered = 0;
    for (TopExp_Explorer each(iPiece, TopAbs_FACE); each.More(); each.Next()) {
      const TopoDS_Face& face = TopoDS::Face(each.Current());
      if (AreaOf(face) < least || iMouths.Contains(face)) continue;
      int all = 0, wrong = 0;  // places
      // Only for leaning faces in the outline above a parting is some cover allowed. For them the
      // visit goes on to the end, as the share needs the full count; for others the first wrong
      // place decides.
      const bool isLeaning = iWedge.IsInOutline && _Way.Floor && std::abs(FindRise(face, _Way.Pull) - _Way.Sine) < LeastRise;
      AnyPlaceIfNarrow(face, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
        ++all;
        wrong += isWrong(iPoint, iNormal);
        return wrong > 0 && !isLeaning;
      });
      if (wrong > 0 && !isLeaning) return false;
      if (!isLeaning) continue;
      leaning += AreaOf(face);
      // Area weighted by the share of wrong places: a leaning face of 40 with 3 of 10 places wrong
      // adds 12, and alone it passes, as up to 20 may be covered.
      covered += AreaOf(face) * wrong / all;
    }
    // Without such leaning faces both sums are 0 and the piece counts as open.
    return covered <= mostCovered * leaning;
  }

  gp_Pnt FindPlaceBehind(const TopoDS_Face& iWall, const gp_Pnt& iPoint, double iFar) const {
    // Goes back along the wall's outward direction by the distance from the wall and iFar more:
    // from 0.3 before a plane with iFar 0.002 it moves 0.302. A wall that is not an upright round
    // must be a plane.
    if (const auto round = UprightRound::Find(iWall, _Way.Pull))
      return iPoint.Translated(-round->OutAt(iPoint) * (round->DistanceOf(iPoint) + iFar));
    const gp_Vec out = FindOutwards(iWall, _Way.Pull);
    const gp_Pnt wall = BRepAdaptor_Surface(iWall, false).Plane().Location();
    return iPoint.Translated(-out * (gp_Vec(wall, iPoint) * out + iFar));
  }

  bool LiesOnFloor(const gp_Pnt& iPoint, const WallWedge& iWedge) const {
    constexpr double near = 1e-4;
    // Height is measured from the origin along the pull and compared with the wedge's own floor.
    // For a way without a parting the answer is false.
    return _Way.Floor && std::abs(_Way.Pull * gp_Vec(iPoint.XYZ()) - iWedge.Floor) < near;
  }

  // Joins or cuts all bodies at once, and is true only if Take has made the outcome the new state.
  bool SetTogether(std::span<const WallWedge> iWedges) {
    const TopTools_ListOfShape bodies = BodiesOf(iWedges);
    TopTools_ListOfShape solid;
    solid.Append(_Result.Shape);
    TouchingFiller filler;
    if (!filler.Intersect(solid, bodies)) return false;
    // Both operations rest on the one intersection, and only the chosen one is built.
    // Non-destructive, as the same solid and bodies are used again if this attempt is turned down.
    BRepAlgoAPI_Fuse fusion(filler);
    BRepAlgoAPI_Cut cut(filler);
    BRepAlgoAPI_BooleanOperation& joining = _Way.IsAdding() ? static_cast<BRepAlgoAPI_BooleanOperation&>(fusion) : cut;
    joining.SetArguments(solid);
    joining.SetTools(bodies);
    joining.SetNonDestructive(true);
    joining.Build(EngineProgress());
    const TopoDS_Shape made = WithoutCrumbs(FindSolid(joining));
    constexpr int opening = 2;  // skins that touch in a vertex count for one
    // The number of shells must stay, so no void may arise or vanish, and the Euler number may
    // differ by 1 at most, which keeps out new handles. Take comes last because it changes the
    // state.
    return !made.IsNull() && made.NbChildren() == _Result.Shape.NbChildren() &&
           std::abs(FindEulerNumber(made) - FindEulerNumber(_Result.Shape)) < opening && Take(joining, made, iWedges);
  }

  // What is added may leave a little air within where faces all but meet.
  TopoDS_Shape WithoutCrumbs(const TopoDS_Shape& iMade) const {
    constexpr double most = 1e-6;  // of the solid
    // Only more shells than before point to new voids. They are filled if that adds less than a
    // millionth of the volume, such as 0.1 in a solid of 200000; otherwise the shape goes back as
    // it is and fails the shell count.
    if (!_Way.IsAdding() || iMade.IsNull() || iMade.NbChildren() <= _Result.Shape.NbChildren()) return iMade;
    const TopoDS_Shape filled = WithoutNewVoids(iMade, _Result.Shape);
    return VolumeInside(filled) - VolumeInside(iMade) < most * VolumeInside(filled) ? filled : iMade;
  }

  // Finds what became of the old cells and which faces the wedges brought, measures these, and
  // only then changes the result. Each return of false comes before the first change.
  bool Take(BRepAlgoAPI_BooleanOperation& ioJoining, const TopoDS_Shape& iMade, std::span<const WallWedge> iWedges) {
    TopTools_IndexedMapOfShape result;
    TopExp::MapShapes(iMade, result);
    TopTools_DataMapOfShapeListOfShape images;
    TopTools_MapOfShape known;
    const auto piecesOf = [&](const TopoDS_Shape& iCell) {
      TopTools_ListOfShape pieces;
      // The engine may name images that didn't get into the final shape; these are left out. The
      // others are given as the final shape holds them, so with the orientation they have there,
      // on which their rise depends.
      for (const TopoDS_Shape& piece : ioJoining.Modified(iCell))
        if (const int index = result.FindIndex(piece)) pieces.Append(result(index));
      return pieces;
    };
    for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX}) {
      TopTools_IndexedMapOfShape cells;
      TopExp::MapShapes(_Result.Shape, kind, cells);
      for (int k = 1; k <= cells.Extent(); ++k) {
        const TopTools_ListOfShape pieces = piecesOf(cells(k));
        // An untouched cell needs no image. One that has neither pieces nor a place in the result
        // is bound to an empty list below, which marks it as gone.
        if (pieces.IsEmpty() && result.Contains(cells(k))) {
          known.Add(cells(k));
          continue;
        }
        // Pieces of the old solid are known, so a wedge's face that fell together with one of them
        // isn't taken for new.
        for (const TopoDS_Shape& piece : pieces) known.Add(piece);
        images.Bind(cells(k), pieces);
      }
    }
    std::vector<std::pair<TopoDS_Face, TopTools_MapOfShape>> leaning;
    TopTools_MapOfShape upright;
    for (const WallWedge& wedge : iWedges) {
      TopTools_MapOfShape& own = leaning.emplace_back(FindOrigin(wedge.Wall), TopTools_MapOfShape()).second;
      for (TopExp_Explorer face(wedge.Body, TopAbs_FACE); face.More(); face.Next()) {
        TopTools_ListOfShape pieces = piecesOf(face.Current());
        // A face the engine left whole has no images, but may stand in the result itself.
        if (const int index = pieces.IsEmpty() ? result.FindIndex(face.Current()) : 0) pieces.Append(result(index));
        for (const TopoDS_Shape& piece : pieces)
          if (!known.Contains(piece)) own.Add(piece);
      }
      // All of it leans but for upright sides, and what lies within the ground or goes on from that.
      const double most = _Way.IsAdding() ? 0.01 : 0.2;
      double leaningArea = 0, otherArea = 0, ledges = 0;
      constexpr double mostLedges = 0.01;  // below steep sides of the ground
      // A copy, as faces are removed from the set during the loop.
      const TopTools_MapOfShape all = own;
      for (TopTools_MapOfShape::Iterator face(all); face.More(); face.Next()) {
        const double rise = FindRise(TopoDS::Face(face.Value()), _Way.Pull);
        // A level underside on the parting counts for neither area. As it is level, one vertex
        // tells its height.
        if (rise < -1 + LeastRise &&
            LiesOnFloor(BRep_Tool::Pnt(TopoDS::Vertex(TopExp_Explorer(face.Value(), TopAbs_VERTEX).Current())), wedge)) {
          own.Remove(face.Value());
          continue;
        }
        const bool isLeaning = std::abs(rise - _Way.Sine) < LeastRise;
        const bool isUpright = std::abs(rise) < LeastRise,
                   isBorder = (wedge.IsInOutline || !wedge.Mouths.IsEmpty()) && !isLeaning;  // of the wall
        // Faces that border the outline or the mouths are not held against the wedge, nor are
        // upright sides where matter is added.
        if (!isBorder && !(_Way.IsAdding() && isUpright)) (isLeaning ? leaningArea : otherArea) += AreaOf(face.Value());
        // Measured apart, because a cut may leave much other area, but hardly any of it may look
        // down.
        if (rise < -LeastRise && !isBorder) ledges += AreaOf(face.Value());
        if (isUpright) upright.Add(face.Value());
        if (!isLeaning) own.Remove(face.Value());
      }
      // By now only leaning faces are left in the set. One wedge that fails turns down the whole
      // batch, and Set then looks for it by halves.
      if (own.IsEmpty() || otherArea > most * leaningArea || ledges > mostLedges * leaningArea) return false;
    }
    // The judge sees the new shape beside the last accepted one, not the first. A null judge lets
    // everything pass.
    if (_IsRight && !_IsRight(iMade, _Result.Shape)) return false;
    FollowImages(_Result.Images, images);
    // Faces of earlier batches go through the images before the new ones are appended, since the
    // new ones belong to the new shape already. The same holds for the upright sides and the walls
    // below.
    for (auto& [wall, faces] : _Result.Leaning) faces = ImagesOf(faces, images);
    _Result.Leaning.insert(_Result.Leaning.end(), leaning.begin(), leaning.end());
    _Walls = ImagesOf(_Walls, images);
    _Walls.Unite(upright);
    _Result.Shape = iMade;
    return true;
  }

  // The wall of the solid before, of which one is left.
  TopoDS_Face FindOrigin(const TopoDS_Face& iWall) const {
    // Looks through the images backwards, from a piece to its key. A wall in none of the lists is
    // its own origin.
    for (TopTools_DataMapOfShapeListOfShape::Iterator images(_Result.Images); images.More(); images.Next())
      if (images.Value().Contains(iWall)) return TopoDS::Face(images.Key());
    return iWall;
  }

  const DraftWay& _Way;
  const JudgeDraft& _IsRight;
  GroundWedges _Result;
  std::vector<TopoDS_Face> _Failed;  // walls whose borders couldn't go on in wedges
  TopTools_MapOfShape _Walls;
};

}  // namespace

// Those that don't touch each other, as far as their boxes tell.
static std::vector<WallWedge> TakeApart(std::vector<WallWedge>& ioWedges) {
  std::vector<Bnd_Box> boxes;
  std::vector<WallWedge> apart, others;
  for (const WallWedge& wedge : ioWedges) {
    Bnd_Box box;
    BRepBndLib::Add(wedge.Body, box, false);
    // Compared only with the boxes already chosen. If B touches A and C but these don't touch each
    // other, A and C go now and B waits. The first wedge is always taken, so the list gets shorter
    // with each call.
    const bool isApart = std::ranges::all_of(boxes, [&](const Bnd_Box& iOther) { return iOther.IsOut(box); });
    if (isApart) boxes.push_back(box);
    (isApart ? apart : others).push_back(wedge);
  }
  ioWedges = others;
  return apart;
}

static std::vector<WallWedge> FindWedgesAtRounds(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls,
                                                 const DraftWay& iWay) {
  // Faces of the same round are handled together, even when they don't follow each other in the
  // list.
  std::vector<std::pair<UprightRound, std::vector<TopoDS_Face>>> groups;
  for (const TopoDS_Face& wall : iWalls)
    if (const auto round = UprightRound::Find(wall, iWay.Pull)) {
      const auto group = std::ranges::find_if(groups, [&](const auto& iGroup) { return iGroup.first.IsSame(*round); });
      (group == groups.end() ? groups.emplace_back(*round, std::vector<TopoDS_Face>()) : *group).second.push_back(wall);
    }
  if (groups.empty()) return {};
  const FaceMaps maps(iSolid);
  FacesAlong skin(iSolid, iWay.Pull);
  std::vector<WallWedge> wedges;
  for (const auto& [round, walls] : groups) {
    const std::vector<WallWedge> made = FindRoundWedges(maps, skin, round, walls, iWay);
    wedges.insert(wedges.end(), made.begin(), made.end());
  }
  return wedges;
}

static bool LieOnOnePlane(const TopoDS_Face& iWall, const TopoDS_Face& iOther, const gp_Vec& iPull) {
  constexpr double same = 1e-4, near = 1e-3;  // as they are in real data
  for (const TopoDS_Face& wall : {iWall, iOther})
    if (BRepAdaptor_Surface(wall, false).GetType() != GeomAbs_Plane) return false;
  // Outward directions are compared, so the two sides of a thin rib don't match, however close
  // they lie: their directions differ by 2.
  const gp_Vec out = FindOutwards(iWall, iPull);
  const gp_Vec between(BRepAdaptor_Surface(iWall, false).Plane().Location(),
                       BRepAdaptor_Surface(iOther, false).Plane().Location());
  return (FindOutwards(iOther, iPull) - out).Magnitude() < same && std::abs(between * out) < near;
}

// By their planes.
static std::vector<std::vector<TopoDS_Face>> Group(const std::vector<TopoDS_Face>& iWalls, const gp_Vec& iPull) {
  std::vector<std::vector<TopoDS_Face>> groups;
  for (const TopoDS_Face& wall : iWalls) {
    if (BRepAdaptor_Surface(wall, false).GetType() != GeomAbs_Plane) continue;
    const auto group = std::ranges::find_if(
        groups, [&](const std::vector<TopoDS_Face>& iGroup) { return LieOnOnePlane(iGroup[0], wall, iPull); });
    (group == groups.end() ? groups.emplace_back() : *group).push_back(wall);
  }
  return groups;
}

static std::vector<WallWedge> FindWedges(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay,
                                         bool iMayGoOn) {
  constexpr double same = 1e-6;
  FacesAlong skin(iSolid, iWay.Pull);
  std::vector<std::pair<gp_Vec, std::unique_ptr<FacesAlong>>> views;
  const FaceMaps maps(iSolid);
  std::vector<WallWedge> wedges;
  for (const std::vector<TopoDS_Face>& walls : Group(iWalls, iWay.Pull)) {
    const gp_Vec out = FindOutwards(walls[0], iWay.Pull);
    // Walls on parallel planes that look the same way share one view of the solid. These views
    // hold for this shape alone and are made anew in the next call.
    auto view = std::ranges::find_if(views, [&](const auto& iView) { return (iView.first - out).Magnitude() < same; });
    if (view == views.end()) view = views.emplace(view, out, std::make_unique<FacesAlong>(iSolid, out));
    const std::vector<WallWedge> made = FindWedgesAtWall(maps, skin, *view->second, out, walls, iWay, iMayGoOn);
    wedges.insert(wedges.end(), made.begin(), made.end());
  }
  return wedges;
}

// Those that don't touch each other at one go. Answers their walls.
static std::vector<TopoDS_Face> SetApart(std::vector<WallWedge>& ioWedges, const DraftWay& iWay, WedgeSetter& ioSetter) {
  std::vector<WallWedge> apart = TakeApart(ioWedges);
  std::vector<TopoDS_Face> walls;
  // Noted before FindAir drops wedges, so walls whose wedges came to nothing count as tried, too.
  for (const WallWedge& wedge : apart) walls.push_back(wedge.Wall);
  // Only added matter has to stand open; wedges to be cut out go on as they are.
  if (iWay.IsAdding()) apart = ioSetter.FindAir(apart);
  ioSetter.Set(apart);
  return walls;
}

// Above a parting walls beside those that lean by then are looked at anew, so that their wedges go on up to these.
static void LeanAll(const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay, bool iMayGoOn, WedgeSetter& ioSetter) {
  ioSetter.SetWalls(iWalls);
  std::vector<WallWedge> wedges = FindWedges(ioSetter.GetShape(), iWalls, iWay, iMayGoOn);
  const auto isAtAny = [&](const TopoDS_Face& iWall, const std::vector<TopoDS_Face>& iOthers) {
    return std::ranges::any_of(iOthers, [&](const TopoDS_Face& iOther) { return LieOnOnePlane(iOther, iWall, iWay.Pull); });
  };
  while (!wedges.empty()) {
    const TopoDS_Shape before = ioSetter.GetShape();
    const std::vector<TopoDS_Face> tried = SetApart(wedges, iWay, ioSetter);
    // The wedges at hand are kept as they are when matter is taken away, when there is no parting,
    // or when the batch changed nothing.
    if (!iWay.IsAdding() || !iWay.Floor || ioSetter.GetShape().IsSame(before)) continue;
    std::vector<TopoDS_Face> waiting, walls = ioSetter.GetWalls();
    std::erase_if(wedges, [&](const WallWedge& iWedge) {
      // Wedges on the plane of a wall just tried stay in the list. The others are dropped and
      // their walls noted, as they were made for the shape before this batch.
      if (isAtAny(iWedge.Wall, tried)) return false;
      waiting.push_back(iWedge.Wall);
      return true;
    });
    // Of the current walls, with the upright sides new wedges brought, those on the plane of a
    // waiting wall are looked at again.
    std::erase_if(walls, [&](const TopoDS_Face& iWall) { return !isAtAny(iWall, waiting); });
    if (walls.empty()) continue;
    const std::vector<WallWedge> anew = FindWedges(ioSetter.GetShape(), walls, iWay, iMayGoOn);
    wedges.insert(wedges.end(), anew.begin(), anew.end());
  }
}

GroundWedges LeanOverGround(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay,
                            const JudgeDraft& iIsRight) {
  WedgeSetter setter(iSolid, iWay, iIsRight);
  LeanAll(iWalls, iWay, true, setter);
  // The second pass takes what the first left of the failed walls, now with borders that may not
  // go on, and works on the shape the first one made.
  if (const std::vector<TopoDS_Face> left = setter.FindFailed(); !left.empty()) LeanAll(left, iWay, false, setter);
  // Round walls come last, as pieces of the walls given at the start in the shape the plane ones
  // have left. Their wedges are found once and set batch by batch, without another look.
  for (std::vector<WallWedge> wedges = FindWedgesAtRounds(setter.GetShape(), setter.FindLeft(iWalls), iWay); !wedges.empty();)
    SetApart(wedges, iWay, setter);
  return setter.GetResult();
}
