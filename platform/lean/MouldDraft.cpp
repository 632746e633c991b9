#include "lean/MouldDraft.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/GroundWedges.h"
#include "lean/LeaningWalls.h"
#include "lean/MouldDrafter.h"
#include "lean/MouldShadows.h"
#include "lean/MouldSkin.h"
#include "lean/RoundWedges.h"
#include "lean/TurnedWall.h"
#include "lean/WallProfile.h"

static double AreaOfLeaning(const MouldDraft& iDraft) {
  double area = 0;
  TopTools_MapOfShape once;  // one may have come from several walls
  for (TopTools_DataMapOfShapeListOfShape::Iterator wall(iDraft.Leaning); wall.More(); wall.Next())
    for (const TopoDS_Shape& face : wall.Value())
      if (once.Add(face)) area += AreaOf(face);
  return area;
}

// Faces that are wrong may have this share of the skin: for so little no whole wall stays.
constexpr double MostSlivers = 1e-4;

// Goes on from walls that lean as far as they can by themselves.
static MouldDraft TryRest(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, MouldSkin& ioSkin,
                          MouldDrafter& ioWalls) {
  // Walls that are covered in part may still get strips.
  const bool isUntouched = !iRequest.Parting.IsNull() && ioWalls.IsUntouched();
  const MouldDraft plain = ioWalls.GetDraft();
  if (!isUntouched && !ioWalls.HasRest()) return plain;
  ioWalls.FindRest();

  struct Result {
    MouldDraft Draft;
    double Wrong = 1;            // share of the skin
    double Inexact = 1e300;      // area, with faces that come from walls and lean too much
    TopTools_MapOfShape Turned;  // the walls beside them
  };
  TopTools_MapOfShape standing;
  std::vector<std::pair<TopoDS_Shape, Result>> known;  // by what the walls that turn have made of the solid
  using Care = MouldDrafter::Care;
  const auto measure = [&](const MouldDrafter& iDrafter) {
    Result result;
    result.Draft = iDrafter.GetDraft();
    if (result.Draft.Shape.IsNull()) return result;
    double area = 0;
    for (TopExp_Explorer face(result.Draft.Shape, TopAbs_FACE); face.More(); face.Next()) area += AreaOf(face.Current());
    const std::vector<TopoDS_Face> wrong = iDrafter.FindWrongFaces();  // those that lean too little are among them
    result.Wrong = wrong.empty() ? 0 : ioSkin.FindWrongArea(result.Draft.Shape, WithFaces(iSolid, result.Draft.Rounds)) / area;
    result.Inexact = 0;
    for (const TopoDS_Face& face : wrong) result.Inexact += AreaOf(face);
    result.Turned = iDrafter.FindTurnedBeside(wrong);
    return result;
  };
  const auto draftRest = [&](Care iCare) {
    MouldDrafter drafter = ioWalls;
    drafter.SetCare(iCare);
    drafter.LeaveStanding(standing);
    drafter.TurnWalls();
    const TopoDS_Shape turned = drafter.GetShape();
    for (const auto& [shape, result] : known)
      if (shape.IsEqual(turned)) return result;
    const MouldDrafter whole = drafter;
    if (drafter.HasRest() || (isUntouched && drafter.IsUntouched())) drafter.HangStrips();
    if (drafter.FillUndercuts()) drafter.HangStrips();
    if (!iRequest.Parting.IsNull() && drafter.IsUntouched()) drafter.HangPartialStrips();
    if (drafter.FillUndercuts()) drafter.HangPartialStrips();
    if (known.empty() && drafter.GetShape().IsSame(ioWalls.GetShape())) return Result{drafter.GetDraft(), 1, 1e300, {}};
    Result result = measure(drafter);
    // No wall has to stay for strips that leave something wrong.
    if (result.Inexact > 0 && !whole.IsUntouched())
      if (const Result other = measure(whole); other.Inexact < result.Inexact) result = other;
    known.emplace_back(turned, result);
    return result;
  };
  Result result = draftRest(Care::None);
  const MouldDraft sound = ioWalls.GetDraft();
  if (result.Draft.Shape.IsSame(sound.Shape))  // nothing has come of it, unless of islands
    return AreaOfLeaning(sound) > (1 + 1e-6) * AreaOfLeaning(plain) ? sound : plain;
  // Walls that leave wrong faces beside them stay, or get strips.
  for (int turnsLeft = 3; turnsLeft > 0 && !result.Turned.IsEmpty(); --turnsLeft) {
    standing.Unite(result.Turned);
    const Result other = draftRest(Care::None);
    if (other.Inexact >= result.Inexact) break;
    result = other;
  }
  const double before = AreaOfLeaning(sound), after = AreaOfLeaning(result.Draft);
  standing.Clear();
  if (after > 0 && Endurance(iSolid, 2).Allows((after - before) / after)) {
    constexpr double most = 0.9;
    if (result.Wrong > 0)
      if (const Result other = draftRest(Care::Steep); other.Inexact < result.Inexact) result = other;
    // Walls that stay may get strips instead, so that with more care more may lean.
    if (const double rest = AreaOfLeaning(result.Draft); result.Inexact > 0 || rest < most * after)
      if (const Result other = draftRest(Care::Any);
          other.Inexact < result.Inexact || (other.Inexact == result.Inexact && AreaOfLeaning(other.Draft) > rest))
        result = other;
  }
  // Small patches, as of walls that couldn't lean, are better than nothing; but not where walls may have no ground.
  constexpr double mostPatches = 0.002;
  const bool isBetter = result.Wrong == 0 ||
                        (sound.Shape.IsNull() ? !iRequest.Parting.IsNull() && result.Wrong <= mostPatches
                                              : result.Inexact <= (1 + 1e-6) * measure(ioWalls).Inexact);  // it was there before
  MouldDraft best = isBetter ? result.Draft : sound;
  constexpr double most = 0.95, mostCrumbs = 2e-3;  // for those no wall has to stay that leans by itself
  for (const auto& [turned, other] : known)
    if (other.Inexact < mostCrumbs * (most * AreaOfLeaning(other.Draft) - AreaOfLeaning(best))) best = other.Draft;
  // For a few strips that are wrong no wall has to stay. Where there are many, other walls may give way to them, and where matter
  // is added, filled shadows may leave less.
  constexpr double few = 0.5;  // of what leans
  const bool isWrong = !iRequest.IsAdding && !best.Shape.IsSame(sound.Shape) &&
                       AreaOfLeaning(sound) > few * AreaOfLeaning(best) && iRequest.IsRight &&
                       !iRequest.IsRight(best.Shape, iSolid);
  // Nor are faces cut for crumbs.
  constexpr double crumbs = 1e-3;
  if (!plain.Shape.IsNull() && AreaOfLeaning(best) < (1 + crumbs) * AreaOfLeaning(plain)) return plain;
  return isWrong ? sound : best;
}

// What leans by itself isn't lost where the rest fails.
static MouldDraft DraftRest(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, MouldSkin& ioSkin,
                            MouldDrafter& ioWalls) {
  const MouldDraft plain = ioWalls.GetDraft();
  const auto isSound = [](const TopoDS_Shape& iShape) { return BRepCheck_Analyzer(iShape).IsValid(); };
  try {
    const MouldDraft draft = TryRest(iSolid, iRequest, ioSkin, ioWalls);
    if (draft.Shape.IsNull() || draft.Shape.IsSame(plain.Shape) || isSound(draft.Shape) || !isSound(iSolid)) return draft;
  } catch (const DraftFailure&) {
  } catch (const Standard_Failure&) {
  }
  return plain;
}

// Some may have been walls.
static double AreaWithRounds(const MouldDraft& iDraft) {
  double area = AreaOfLeaning(iDraft);
  for (TopTools_MapOfShape::Iterator face(iDraft.Rounds); face.More(); face.Next()) area += AreaOf(face.Value());
  return area;
}

// Rounds lean by the angle unless that keeps walls from leaning at all.
MouldDraft DraftWalls(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  constexpr double most = 0.95;
  MouldSkin skin(iSolid, iRequest);
  std::vector<IdleCut> idleCuts;
  MouldDrafter walls(iSolid, iRequest, skin, idleCuts);
  walls.PrepareWalls();
  MouldDrafter exactWalls = walls;
  exactWalls.LeanWalls(true);
  if (iRequest.StaysQuick) return exactWalls.GetDraft();
  const double plain = AreaWithRounds(exactWalls.GetDraft()),
               hoped = exactWalls.HasLeftWalls() ? plain + exactWalls.GetOpenArea() : 0;
  const MouldDraft exact = DraftRest(iSolid, iRequest, skin, exactWalls);
  const double leaning = AreaWithRounds(exact);
  if (leaning >= most * hoped) return exact;
  walls.LeanWalls(false);
  if (AreaWithRounds(walls.GetDraft()) <= (1 + 1e-6) * plain) return exact;  // what waited can't lean that way either
  const MouldDraft other = DraftRest(iSolid, iRequest, skin, walls);
  return leaning < most * AreaWithRounds(other) ? other : exact;
}

// Where no wall can be drafted as a whole: as many strips at one go as there can be.
static MouldDraft DraftPieces(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, bool iOfThinWalls) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iSolid, TopAbs_FACE, faces);
  const bool hasParting = TopExp_Explorer(iRequest.Parting, TopAbs_FACE).More();
  // Each takes the longer the more faces there are. Without a parting the first tries tell.
  const int mostFailures = std::clamp(1200 / faces.Extent(), 2, hasParting ? 12 : 4);
  const double reach = FindReach(iSolid, iRequest);
  MouldSkin skin(iSolid, iRequest);
  std::vector<IdleCut> idleCuts;
  auto drafter = std::make_unique<MouldDrafter>(iSolid, iRequest, skin, idleCuts);
  // To add matter above a parting is to fill undercuts, too.
  const bool hasWhole = hasParting && (iRequest.IsAdding || drafter->HasRest());
  const std::vector<TopoDS_Shape> rims = drafter->ChooseRims(iOfThinWalls);
  constexpr double least = 0.01;  // of the skin: pieces of walls that are covered elsewhere
  if (rims.empty() || !(hasWhole || drafter->GetOpenArea() > least * AreaOf(iSolid))) return {};
  std::vector<std::span<const TopoDS_Shape>> open{rims};
  for (int failures = 0; failures < mostFailures && !open.empty();) {
    const std::span<const TopoDS_Shape> piece = open.back();
    open.pop_back();
    auto next = std::make_unique<MouldDrafter>(*drafter);
    bool isRight = false;
    try {
      isRight = next->HangStripsFrom(piece);
      const TopoDS_Shape drafted = next->GetDraft().Shape;
      // Ends of strips may cut deep into the solid.
      isRight = isRight && (iRequest.IsAdding || !skin.IsLeft(drafted, reach)) &&
                (!iRequest.IsRight || iRequest.IsRight(drafted, iSolid));
    } catch (const Standard_Failure&) {
    }
    if (isRight) {
      drafter = std::move(next);
      continue;
    }
    ++failures;
    if (piece.size() > 1) {
      open.push_back(piece.subspan(piece.size() / 2));
      open.push_back(piece.first(piece.size() / 2));
    }
  }
  const MouldDraft draft = drafter->GetDraft();
  if (draft.Shape.IsNull()) return draft;
  // Crumbs don't count.
  if (!hasParting && AreaOfLeaning(draft) < least / 4 * AreaOf(iSolid)) return {};
  constexpr double precision = 1e-6;
  const double change = VolumeInside(draft.Shape, precision) - VolumeInside(iSolid, precision);
  return (change > 0) == iRequest.IsAdding ? draft : MouldDraft();
}

// Where the solid ends above a level parting, but for its bosses: the face that looks straight down with the most rounds and
// bevels beside it.
static TopoDS_Shape FindGround(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  constexpr double level = 1 - 1e-6, slope = 1e-2;
  const gp_Vec pull(iRequest.Pull);
  const std::optional<double> floor = FindFloor(iRequest);
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, owners);
  double most = 0;
  TopoDS_Shape ground;
  for (TopExp_Explorer each(iSolid, TopAbs_FACE); floor && each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    const BRepAdaptor_Surface surface(face, false);
    if (surface.GetType() != GeomAbs_Plane || FindRise(face, pull) > -level) continue;
    const gp_Pnt place = surface.Plane().Location();
    if (pull * gp_Vec(place.XYZ()) < *floor + Apart) continue;
    double beside = 0;
    VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
      for (const TopoDS_Shape& next : owners.FindFromKey(iEdge))
        if (const double rise = FindRise(TopoDS::Face(next), pull); rise < -slope && rise > -level) beside += AreaOf(next);
    });
    if (beside <= most) continue;
    most = beside;
    ground = MakeWideParting(iSolid, BRepBuilderAPI_MakeFace(gp_Pln(place, iRequest.Pull)).Face());
  }
  return ground;
}

// Rounds and bevels end at the parting, or where the solid does.
static FilledShadows FillFeet(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  const FilledShadows filled = FillShadows(iSolid, iRequest.Pull, MakeWideParting(iSolid, iRequest.Parting), true, true);
  const TopoDS_Shape ground = filled.Shape.IsNull() ? FindGround(iSolid, iRequest) : TopoDS_Shape();
  return ground.IsNull() ? filled : FillShadows(iSolid, iRequest.Pull, ground, true, true);
}

// With the shadows of bosses filled.
static MouldDraft DraftFilled(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, bool iAreFeet) {
  const FilledShadows filled =
      iAreFeet ? FillFeet(iSolid, iRequest)
               : FillShadows(iSolid, iRequest.Pull, MakeWideParting(iSolid, iRequest.Parting), iRequest.IsAdding, false);
  if (filled.Shape.IsNull()) return {};
  // What is wrong without rounds at the feet stays so once walls lean.
  if (iAreFeet && MouldSkin(iSolid, iRequest).FindWrongArea(filled.Shape, iSolid) > MostSlivers * AreaOf(filled.Shape)) return {};
  TopTools_MapOfShape kept;
  for (const TopoDS_Face& face : iRequest.Kept) kept.Add(face);
  MouldDraftRequest request = iRequest;
  request.Kept.clear();
  request.FillsShadows = false;  // they are
  request.StaysQuick = iAreFeet;
  kept = ImagesOf(kept, filled.Images);
  for (TopTools_MapOfShape::Iterator face(kept); face.More(); face.Next()) request.Kept.push_back(TopoDS::Face(face.Value()));
  MouldDraft draft = DraftWalls(filled.Shape, request);
  if (draft.Shape.IsNull()) return {};
  // Back to the solid's own cells.
  TopTools_DataMapOfShapeListOfShape images = filled.Images, leaning;
  for (TopTools_DataMapOfShapeListOfShape::Iterator old(filled.Images); old.More(); old.Next())
    for (const TopoDS_Shape& between : old.Value())
      if (const TopTools_ListOfShape* const walls = draft.Leaning.Seek(between)) {
        if (!leaning.IsBound(old.Key())) leaning.Bind(old.Key(), {});
        for (const TopoDS_Shape& wall : *walls) leaning.ChangeFind(old.Key()).Append(wall);
      }
  for (TopTools_DataMapOfShapeListOfShape::Iterator wall(draft.Leaning); wall.More(); wall.Next()) {
    if (!draft.Images.IsBound(wall.Key())) draft.Images.Bind(wall.Key(), {});
    if (!filled.Images.IsBound(wall.Key()) && !leaning.IsBound(wall.Key())) leaning.Bind(wall.Key(), wall.Value());
  }
  FollowImages(images, draft.Images);
  draft.Images = images;
  draft.Leaning = leaning;
  if (!iRequest.IsAdding) draft = TakeFromSolid(draft, iSolid, filled);
  // What is taken from the solid may lie in the shadows alone, which leaves nothing that leans.
  if (draft.Leaning.IsEmpty()) return {};
  FacesAlong parting(iRequest.Parting, iRequest.Pull);
  const TopTools_MapOfShape ofWalls = FindFacesOf({&draft.Images, &draft.Leaning}, [&](const TopoDS_Face& iFace) {
    return AnyPlace(iFace, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      return iNormal * gp_Vec(iRequest.Pull) < std::sin(iRequest.Angle) - LeastRise && parting.Meet(iPoint, -Far, -1e-4);
    });
  });
  const double wrong =
      MouldSkin(iSolid, iRequest).FindWrongArea(draft.Shape, WithFaces(iSolid, draft.Rounds), [&](const TopoDS_Shape& iFace) {
        return ofWalls.Contains(iFace);
      });
  return wrong <= MostSlivers * AreaOf(draft.Shape) ? draft : MouldDraft();
}

// Flat walls that still stand lean where something sticks out of them.
static MouldDraft DraftOverGround(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, const MouldDraft& iDraft) {
  constexpr double least = 2e-3;  // of the skin
  DraftWay way(iRequest.Pull, iRequest.Angle, iRequest.IsAdding);
  way.Floor = FindFloor(iRequest);
  if (TopExp_Explorer(iRequest.Parting, TopAbs_FACE).More() && !way.Floor) return iDraft;
  const TopoDS_Shape& shape = iDraft.Shape.IsNull() ? iSolid : iDraft.Shape;
  TopTools_MapOfShape kept;
  for (const TopoDS_Face& face : iRequest.Kept) kept.Add(face);
  kept = ImagesOf(kept, iDraft.Images);
  double area = 0;
  for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) area += AreaOf(face.Current());
  std::vector<TopoDS_Face> walls;
  FacesForLines known;
  std::optional<Overhangs> overhangs;
  const auto isOpen = [&](const TopoDS_Face& iWall, double iLeast) {
    if (!way.Floor) return true;
    if (FindSpan(iWall, [&](const gp_Pnt& iPoint) { return way.Pull * gp_Vec(iPoint.XYZ()); }).High < *way.Floor + Apart)
      return false;
    if (!iRequest.IsAdding) return true;
    if (!overhangs) overhangs.emplace(shape, iRequest.Pull, known);
    // A draft without filled shadows is compared with one that has them, which leans walls that are mostly covered.
    constexpr double most = 0.5;
    return overhangs->LeaveOpen(iWall, iRequest.FillsShadows ? 1 - iLeast / AreaOf(iWall) : most);
  };
  for (TopExp_Explorer each(shape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    const bool isFlat = BRepAdaptor_Surface(face, false).GetType() == GeomAbs_Plane;
    const double enough = (isFlat ? least : least / 2) * area;  // round ones come in pieces
    if (std::abs(FindRise(face, way.Pull)) < LeastRise && (isFlat || UprightRound::Find(face, way.Pull)) &&
        !kept.Contains(face) && AreaOf(face) > enough && isOpen(face, enough))
      walls.push_back(face);
  }
  // What is taken, or added above a parting, may be right by itself, and yet spoil the whole, unless that has been wrong before.
  JudgeDraft isRight = iRequest.IsRight;
  std::optional<bool> wasRight;
  if (isRight && (!iRequest.IsAdding || way.Floor))
    isRight = [&](const TopoDS_Shape& iDrafted, const TopoDS_Shape& iBefore) {
      if (iRequest.IsRight(iDrafted, iSolid)) return true;
      if (!wasRight) wasRight = iRequest.IsRight(shape, iSolid);
      return !*wasRight && iRequest.IsRight(iDrafted, iBefore);
    };
  const GroundWedges wedges = LeanOverGround(shape, walls, way, isRight);
  if (wedges.Shape.IsNull()) return iDraft;
  MouldDraft draft = iDraft;
  draft.Shape = wedges.Shape;
  draft.Rounds = ImagesOf(draft.Rounds, wedges.Images);
  const auto follow = [&](TopTools_DataMapOfShapeListOfShape& ioImages) {
    for (TopTools_DataMapOfShapeListOfShape::Iterator old(ioImages); old.More(); old.Next()) {
      TopTools_ListOfShape images;
      for (const TopoDS_Shape& image : old.Value())
        if (const TopTools_ListOfShape* const pieces = wedges.Images.Seek(image))
          for (const TopoDS_Shape& piece : *pieces) images.Append(piece);
        else
          images.Append(image);
      old.ChangeValue() = images;
    }
  };
  for (const auto& [wall, faces] : wedges.Leaning) {
    std::vector<TopoDS_Shape> origins;
    for (TopTools_DataMapOfShapeListOfShape::Iterator old(iDraft.Images); old.More(); old.Next())
      if (old.Value().Contains(wall)) origins.push_back(old.Key());
    if (origins.empty()) origins.push_back(wall);
    for (const TopoDS_Shape& origin : origins) {
      if (!draft.Leaning.IsBound(origin)) draft.Leaning.Bind(origin, {});
      for (TopTools_MapOfShape::Iterator face(faces); face.More(); face.Next())
        draft.Leaning.ChangeFind(origin).Append(face.Value());
    }
  }
  follow(draft.Leaning);
  FollowImages(draft.Images, wedges.Images);
  return draft;
}

// Of what leans too little above the parting, with nothing over it.
static double MeasureStanding(const TopoDS_Shape& iShape, const MouldDraftRequest& iRequest) {
  FacesAlong shape(iShape, iRequest.Pull), parting(MakeWideParting(iShape, iRequest.Parting), iRequest.Pull);
  const auto isAbove = [&](const gp_Pnt& iPoint) { return parting.Meet(iPoint, -Far, -Apart); };
  double standing = 0;
  for (TopExp_Explorer face(iShape, TopAbs_FACE); face.More(); face.Next())
    standing += MeasureStanding(TopoDS::Face(face.Current()), iRequest.Pull, std::sin(iRequest.Angle), isAbove, shape, true);
  return standing;
}

static MouldDraft TryFilled(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, bool iAreFeet = false) {
  try {
    MouldDraft draft = DraftFilled(iSolid, iRequest, iAreFeet);
    draft.HasFilledShadows = !draft.Shape.IsNull();
    return draft;
  } catch (const DraftFailure&) {
  } catch (const Standard_Failure&) {
  }
  return {};
}

// Rounds at the feet of walls, with mitres between them, are in the way of these. Without them walls lean in their places, or it
// is something else that keeps them: to try other ways would take as long again.
static MouldDraft WithSharpFoot(const MouldDraft& iBest, const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  const double much = 0.1 * AreaOf(iSolid), enough = much / 5;
  const double standing = MeasureStanding(iBest.Shape.IsNull() ? iSolid : iBest.Shape, iRequest);
  if (standing < much) return iBest;
  const MouldDraft other = TryFilled(iSolid, iRequest, true);
  return other.Shape.IsNull() || MeasureStanding(other.Shape, iRequest) > standing - enough ? iBest : other;
}

static std::optional<MouldDraft> TryPlain(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  try {
    return DraftWalls(iSolid, iRequest);
  } catch (const DraftFailure&) {
  } catch (const Standard_Failure&) {
  }
  return {};
}

// Where matter is removed walls mostly lean without filled shadows, too, and the more faces there are the longer it takes to fill
// these and to empty them again.
static bool LeavesLittle(const MouldDraft& iPlain, const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  if (iPlain.Shape.IsNull() || !iRequest.IsRight) return false;
  const double standing = MeasureStanding(iPlain.Shape, iRequest);
  return !Endurance(iSolid, 1).Allows(standing / (standing + AreaOfLeaning(iPlain))) && iRequest.IsRight(iPlain.Shape, iSolid);
}

static MouldDraft DraftWithShadows(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  const bool hasParting = TopExp_Explorer(iRequest.Parting, TopAbs_FACE).More();
  const std::optional<MouldDraft> plain =
      hasParting && iRequest.FillsShadows && !iRequest.IsAdding ? TryPlain(iSolid, iRequest) : std::nullopt;
  if (plain && LeavesLittle(*plain, iSolid, iRequest)) return *plain;
  const MouldDraft filled = hasParting && iRequest.FillsShadows ? TryFilled(iSolid, iRequest) : MouldDraft();
  const bool hasFilled = !filled.Shape.IsNull();
  // Walls that still stand may lean without that. Where few are left they aren't worth a second draft: it takes as long again,
  // and hardly ever leaves less.
  constexpr double few = 0.05;  // of the skin
  const double enough = hasFilled ? (iRequest.IsAdding ? 2e-3 : 0.1) * AreaOf(iSolid) : 0,
               standing = hasFilled ? MeasureStanding(filled.Shape, iRequest) : 0;
  if (hasFilled && standing < std::max(enough, few * AreaOf(iSolid))) return filled;
  MouldDraft draft = plain ? *plain : DraftWalls(iSolid, iRequest);
  if (hasFilled && (draft.Shape.IsNull() || MeasureStanding(draft.Shape, iRequest) > standing - enough)) draft = filled;
  if (hasParting && iRequest.IsAdding && iRequest.FillsShadows) draft = WithSharpFoot(draft, iSolid, iRequest);
  if (draft.Shape.IsNull()) draft = DraftPieces(iSolid, iRequest, false);
  if (draft.Shape.IsNull() && !hasParting && !iRequest.IsAdding) draft = DraftPieces(iSolid, iRequest, true);
  return draft;
}

MouldDraft DraftForMould(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  MouldDraftRequest whole = iRequest;
  whole.Kept.insert(whole.Kept.end(), iRequest.Upright.begin(), iRequest.Upright.end());
  if (!whole.Memory) whole.Memory = std::make_shared<DraftMemory>();
  if (std::exchange(whole.Memory->OpensHollows, whole.OpensHollows) != whole.OpensHollows)
    std::erase_if(whole.Memory->Moves, [](const KnownMove& iMove) { return iMove.Moved.OpensHollows; });
  const MouldDraft draft = DraftWithShadows(iSolid, whole);
  try {
    // Walls that are to stay upright may still lean over what sticks out of them, or beside what covers them.
    return DraftOverGround(iSolid, iRequest, draft);
  } catch (const Standard_Failure&) {
    return draft;
  }
}
