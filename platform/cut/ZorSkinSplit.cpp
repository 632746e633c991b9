/*
 * Cuts skins through each other and picks the pieces that stay, or hands back all pieces with
 * their sides and parts. Each operation runs under TryEngineWays: SkinFuse puts the bodies
 * together, SkinSides sorts the pieces of one skin by where they lie to the other, and the chosen
 * faces are healed and imported as one body. The split and trim functions return null when there
 * is no cut or nothing stays. The two functions that keep the skins apart also trace each face of
 * the new body back to its piece.
 */
#include "cut/ZorSkinSplit.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <Precision.hxx>
#include <ShapeAnalysis_Surface.hxx>

#include "cut/NearFaces.h"
#include "cut/SkinJoin.h"
#include "cut/SkinSides.h"
#include "system/ZorNamedErrors.h"

namespace {

ResultExpectation ExpectSkin() {
  ResultExpectation expectation;
  expectation.Dimension = 2;
  return expectation;
}

// For each piece whether it stays; nothing when none of the chosen cells belongs to the skin.
std::vector<bool> ChoosePieces(const SkinSides& iSides, const ZorBody* iSkin, const ZorCutSelection& iSelection) {
  std::vector<std::size_t> removed, kept;
  // Cells that aren't of this skin are passed over, so a trim can give one selection to both
  // skins.
  for (const bool isKept : {false, true})
    for (const ZorCell* cell : isKept ? iSelection.Kept : iSelection.Removed)
      if (iSkin->Contains(cell))
        for (const std::size_t part : iSides.FindParts(cell)) (isKept ? kept : removed).push_back(part);
  std::vector<bool> stays;
  // An empty list isn't the same as one full of false: in a trim it means that the other skin has
  // to decide.
  if (iSelection.Side == 0 && removed.empty() && kept.empty()) return stays;
  const auto isIn = [](const std::vector<std::size_t>& parts, std::size_t part) {
    return std::ranges::find(parts, part) != parts.end();
  };
  for (std::size_t i = 0; i < iSides.GetPieces().size(); i++) {
    const std::size_t part = iSides.GetPart(i);
    // A side overrules the cells. Otherwise, with part 0 removed, all others stay; with part 2
    // kept, it alone stays; a part in both lists goes.
    stays.push_back(iSelection.Side != 0 ? iSides.GetSide(i) == iSelection.Side
                                         : !isIn(removed, part) && (kept.empty() || isIn(kept, part)));
  }
  return stays;
}

// Of the pieces that stay, the side that most of them lie on.
int FindSide(const SkinSides& iSides, const std::vector<bool>& iStays) {
  int sum = 0;
  for (std::size_t i = 0; i < iStays.size(); i++)
    if (iStays[i]) sum += iSides.GetSide(i);
  // Sides of 1, 1 and -1 add up to 1 and give 1. A tie gives 1 as well.
  return sum >= 0 ? 1 : -1;
}

void AddStaying(SkinFuse& ioFuse, const SkinSides& iSides, const std::vector<bool>& iStays, std::vector<TopoDS_Shape>& ioFaces) {
  // Runs over iStays and not over the pieces, so an empty choice adds nothing.
  for (std::size_t i = 0; i < iStays.size(); i++)
    if (iStays[i]) ioFaces.push_back(ioFuse.Heal(iSides.GetPieces()[i].Face));
}

}  // namespace

ZorBody* ZorSplitSkin(ZorBody* iSkin, ZorBody* iCutter, const ZorCutSelection& iSelection, double iResolution,
                      const ZorTopData& iTopData) {
  return TryEngineWays(iResolution, [&](const EngineWay& way) {
    // Declared inside, so that each way starts from null again.
    ZorBody* result = nullptr;
    CallEngine("split of a skin", [&] {
      SkinFuse fuse(iSkin, iCutter, way);
      const SkinSides sides(fuse, iSkin, iCutter);
      if (!sides.IsCut()) return;
      std::vector<TopoDS_Shape> faces;
      AddStaying(fuse, sides, ChoosePieces(sides, iSkin, iSelection), faces);
      if (faces.empty()) return;
      ShapeHistory history = fuse.GetHistory();
      // The cutter is listed as a tool and the skin as the input, whereas a trim passes both skins
      // as inputs.
      history.Tools = {iCutter};
      result = ImportResult(iSkin->GetFactory(), CompoundOf(faces), {iSkin}, history, ExpectSkin(), iTopData.GetJournal());
    });
    return result;
  });
}

ZorBody* ZorTrimSkins(ZorBody* iFirst, ZorBody* iSecond, const ZorCutSelection& iSelection, double iResolution,
                      const ZorTopData& iTopData) {
  return TryEngineWays(iResolution, [&](const EngineWay& way) {
    ZorBody* result = nullptr;
    CallEngine("trim of two skins", [&] {
      SkinFuse fuse(iFirst, iSecond, way);
      const SkinSides first(fuse, iFirst, iSecond), second(fuse, iSecond, iFirst);
      // Both must be cut through; a cut in one skin alone gives no trim.
      if (!first.IsCut() || !second.IsCut()) return;
      std::vector<bool> staysOfFirst = ChoosePieces(first, iFirst, iSelection);
      std::vector<bool> staysOfSecond = ChoosePieces(second, iSecond, iSelection);
      // Normals go on over the cut where each skin keeps the same side of the other.
      if (staysOfFirst.empty() && staysOfSecond.empty()) return;
      // Reached when cells were chosen on one skin alone. The other then keeps the pieces on the
      // side where most of the chosen ones lie. At most one of these two lines applies, since both
      // lists empty has returned above.
      if (staysOfFirst.empty()) staysOfFirst = ChoosePieces(first, iFirst, {FindSide(second, staysOfSecond), {}, {}});
      if (staysOfSecond.empty()) staysOfSecond = ChoosePieces(second, iSecond, {FindSide(first, staysOfFirst), {}, {}});
      std::vector<TopoDS_Shape> faces;
      AddStaying(fuse, first, staysOfFirst, faces);
      AddStaying(fuse, second, staysOfSecond, faces);
      if (faces.empty()) return;
      OrientTogether(faces);
      result = ImportResult(iFirst->GetFactory(), CompoundOf(faces), {iFirst, iSecond}, fuse.GetHistory(), ExpectSkin(),
                            iTopData.GetJournal());
    });
    return result;
  });
}

// The engine takes long to find out by itself that a point lies far from a free-form face.
static bool IsFarFrom(const TopoDS_Face& iFace, const gp_Pnt& iPoint) {
  // Plane, cylinder, cone, sphere and torus come first in this enumeration, so a box is made for
  // other surfaces alone.
  if (BRepAdaptor_Surface(iFace, false).GetType() <= GeomAbs_Torus) return false;
  Bnd_Box box;
  BRepBndLib::Add(iFace, box, false);
  return box.IsOut(iPoint);
}

// The piece that a face of the result is, or is a part of; the number of pieces when it is none of them.
static std::size_t FindPiece(SkinFuse& ioFuse, const std::vector<SkinPiece>& iPieces, const ZorFace* iFace) {
  // Goes from the surest sign to the weakest: the images of old cells, then pieces on the very
  // same surface, then a point inside the face.
  std::vector<std::size_t> found;
  const auto add = [&](const auto& matches) {
    for (std::size_t i = 0; i < iPieces.size(); i++)
      if (matches(iPieces[i].Face)) found.push_back(i);
  };
  // An old cell, of the skin or of the cutter.
  ioFuse.VisitImages(ShapeOf(iFace),
                     [&](const TopoDS_Shape& iImage) { add([&](const TopoDS_Face& iPiece) { return iPiece.IsSame(iImage); }); });
  // A single image settles it. Several mean that an old face was divided, and the point has to
  // tell its pieces apart.
  if (found.size() == 1) return found.front();
  const ZorSurface* const surface = iFace->GetSurface();
  if (found.empty()) add([&](const TopoDS_Face& iPiece) { return BRep_Tool::Surface(iPiece) == EngineSurfaceOf(surface); });
  const ZorSurParam inside = iFace->GetInsideParam();
  // The inner parameters are divided by the surface's scales to get those of the engine.
  const gp_Pnt2d place(inside.U / surface->GetScaleU(), inside.V / surface->GetScaleV());
  for (const std::size_t piece : found)
    if (BRepTopAdaptor_FClass2d(iPieces[piece].Face, Precision::PConfusion()).Perform(place) == TopAbs_IN) return piece;
  // Where a closed face was divided, its parts may have other surfaces.
  const gp_Pnt point = ToEngine(surface->EvalPoint(inside));
  for (std::size_t piece = 0; piece < iPieces.size(); piece++) {
    if (IsFarFrom(iPieces[piece].Face, point)) continue;
    ShapeAnalysis_Surface under(BRep_Tool::Surface(iPieces[piece].Face));
    // The gap read in the next line belongs to this projection, so it must be made first. A point
    // off the surface has a foot on it too, and just the gap shows that.
    const gp_Pnt2d foot = under.ValueOfUV(point, Precision::Confusion());
    if (under.Gap() > Precision::Confusion()) continue;
    if (BRepTopAdaptor_FClass2d(iPieces[piece].Face, Precision::PConfusion()).Perform(foot) == TopAbs_IN) return piece;
  }
  return iPieces.size();
}

// With the sides and parts of the faces that belong to the skin.
static std::vector<ZorCutSkin::Face> FindFaces(SkinFuse& ioFuse, const SkinSides& iSides, const ZorBody* iWhole) {
  std::vector<ZorCutSkin::Face> faces;
  std::vector<std::size_t> parts;  // in the order of their first faces
  for (ZorFace* face : iWhole->GetCells<ZorFace>()) {
    const std::size_t piece = FindPiece(ioFuse, iSides.GetPieces(), face);
    // Faces that come from the other skin alone have no piece here and are left out.
    if (piece == iSides.GetPieces().size()) continue;
    if (std::ranges::find(parts, iSides.GetPart(piece)) == parts.end()) parts.push_back(iSides.GetPart(piece));
    // Parts are numbered anew from 1: faces in parts 5, 2, 5 get the numbers 1, 2, 1.
    const auto part = std::ranges::find(parts, iSides.GetPart(piece)) - parts.begin();
    faces.push_back({face, iSides.GetSide(piece), static_cast<int>(part) + 1});
  }
  return faces;
}

ZorCutSkin ZorCutSkinApart(ZorBody* iSkin, ZorBody* iCutter, double iResolution, const ZorTopData& iTopData) {
  return TryEngineWays(iResolution, [&](const EngineWay& way) {
    ZorCutSkin cut;
    CallEngine("cut through a skin", [&] {
      SkinFuse fuse(iSkin, iCutter, way);
      const SkinSides sides(fuse, iSkin, iCutter);
      std::vector<TopoDS_Shape> faces;
      // Every piece stays, so a body is made even where the cutter misses, and IsCut tells the two
      // cases apart.
      AddStaying(fuse, sides, std::vector<bool>(sides.GetPieces().size(), true), faces);
      ShapeHistory history = fuse.GetHistory();
      history.Tools = {iCutter};
      cut.Body = ImportResult(iSkin->GetFactory(), CompoundOf(faces), {iSkin}, history, ExpectSkin(), iTopData.GetJournal());
      cut.IsCut = sides.IsCut();
      cut.Faces = FindFaces(fuse, sides, cut.Body);
      // Each face needs a side and a part; one that can't be traced to its piece raises an error
      // instead of being left out.
      if (std::ssize(cut.Faces) != cut.Body->GetCells(2).Size()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
    });
    return cut;
  });
}

ZorCutSkins ZorCutSkinsApart(ZorBody* iFirst, ZorBody* iSecond, double iResolution, const ZorTopData& iTopData) {
  return TryEngineWays(iResolution, [&](const EngineWay& way) {
    ZorCutSkins cut;
    CallEngine("cut through two skins", [&] {
      SkinFuse fuse(iFirst, iSecond, way);
      const SkinSides first(fuse, iFirst, iSecond), second(fuse, iSecond, iFirst);
      std::vector<TopoDS_Shape> faces;
      // A face that is a piece of both skins goes in once, as twice the same face would spoil the
      // compound. It can then be listed for both skins below.
      for (const SkinSides* sides : {&first, &second})
        for (const SkinPiece& piece : sides->GetPieces())
          if (std::ranges::none_of(faces, [&](const TopoDS_Shape& face) { return face.IsSame(fuse.Heal(piece.Face)); }))
            faces.push_back(fuse.Heal(piece.Face));
      cut.Body = ImportResult(iFirst->GetFactory(), CompoundOf(faces), {iFirst, iSecond}, fuse.GetHistory(), ExpectSkin(),
                              iTopData.GetJournal());
      cut.Faces[0] = FindFaces(fuse, first, cut.Body);
      cut.Faces[1] = FindFaces(fuse, second, cut.Body);
    });
    return cut;
  });
}
