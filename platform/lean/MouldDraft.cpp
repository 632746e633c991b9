#include "lean/MouldDraft.h"

#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <Bnd_Box.hxx>
#include <IntCurvesFace_Intersector.hxx>
#include <Standard_Failure.hxx>
#include <Standard_NullObject.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/LeaningWalls.h"
#include "lean/MouldDrafter.h"
#include "lean/MouldShadows.h"
#include "lean/MouldSkin.h"
#include "lean/TurnedWall.h"

static double AreaOfLeaning(const MouldDraft& iDraft) {
  double area = 0;
  TopTools_MapOfShape once;  // one may have come from several walls
  for (TopTools_DataMapOfShapeListOfShape::Iterator wall(iDraft.Leaning); wall.More(); wall.Next())
    for (const TopoDS_Shape& face : wall.Value())
      if (once.Add(face)) area += AreaOf(face);
  return area;
}

// Faces that are wrong may have this share of what leans with them: for so little no whole wall stays.
constexpr double MostSlivers = 1e-4;

// Goes on from walls that lean as far as they can by themselves.
static MouldDraft TryRest(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest, MouldSkin& ioSkin,
                          MouldDrafter& ioWalls) {
  // Walls that are covered in part may still get strips.
  const bool isUntouched = !iRequest.Parting.IsNull() && ioWalls.IsUntouched();
  if (!isUntouched && !ioWalls.HasRest()) return ioWalls.GetDraft();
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
  const auto draftRest = [&](Care iCare) {
    MouldDrafter drafter = ioWalls;
    drafter.SetCare(iCare);
    drafter.LeaveStanding(standing);
    drafter.TurnWalls();
    const TopoDS_Shape turned = drafter.GetShape();
    for (const auto& [shape, result] : known)
      if (shape.IsEqual(turned)) return result;
    if (drafter.HasRest() || (isUntouched && drafter.IsUntouched())) drafter.HangStrips();
    if (drafter.FillUndercuts()) drafter.HangStrips();
    if (!iRequest.Parting.IsNull() && drafter.IsUntouched()) drafter.HangPartialStrips();
    if (drafter.FillUndercuts()) drafter.HangPartialStrips();
    Result& result = known.emplace_back(turned, Result()).second;
    result.Draft = drafter.GetDraft();
    if (result.Draft.Shape.IsNull()) return result;
    double area = 0;
    for (TopExp_Explorer face(result.Draft.Shape, TopAbs_FACE); face.More(); face.Next()) area += AreaOf(face.Current());
    const std::vector<TopoDS_Face> wrong = drafter.FindWrongFaces();  // those that lean too little are among them
    result.Wrong = wrong.empty() ? 0 : ioSkin.FindWrongArea(result.Draft.Shape, WithFaces(iSolid, result.Draft.Rounds)) / area;
    result.Inexact = 0;
    for (const TopoDS_Face& face : wrong) result.Inexact += AreaOf(face);
    result.Turned = drafter.FindTurnedBeside(wrong);
    return result;
  };
  Result result = draftRest(Care::None);
  // Walls that leave wrong faces beside them stay, or get strips.
  for (int turnsLeft = 3; turnsLeft > 0 && !result.Turned.IsEmpty(); --turnsLeft) {
    standing.Unite(result.Turned);
    const Result other = draftRest(Care::None);
    if (other.Inexact >= result.Inexact) break;
    result = other;
  }
  const MouldDraft sound = ioWalls.GetDraft();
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
  const bool isBetter = result.Wrong == 0 || (sound.Shape.IsNull() && !iRequest.Parting.IsNull() && result.Wrong <= mostPatches);
  MouldDraft best = isBetter ? result.Draft : sound;
  constexpr double most = 0.95;
  for (const auto& [turned, other] : known)
    if (other.Inexact < MostSlivers * (most * AreaOfLeaning(other.Draft) - AreaOfLeaning(best))) best = other.Draft;
  return best;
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

// Rounds lean by the angle unless that keeps walls from leaning at all.
MouldDraft DraftWalls(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  constexpr double most = 0.95;
  MouldSkin skin(iSolid, iRequest);
  std::vector<IdleCut> idleCuts;
  MouldDrafter exactWalls(iSolid, iRequest, skin, idleCuts);
  exactWalls.LeanWalls(true);
  const double plain = AreaOfLeaning(exactWalls.GetDraft()),
               hoped = exactWalls.HasLeftWalls() ? plain + exactWalls.GetOpenArea() : 0;
  const MouldDraft exact = DraftRest(iSolid, iRequest, skin, exactWalls);
  const double leaning = AreaOfLeaning(exact);
  if (leaning >= most * hoped) return exact;
  MouldDrafter walls(iSolid, iRequest, skin, idleCuts);
  walls.LeanWalls(false);
  if (AreaOfLeaning(walls.GetDraft()) <= (1 + 1e-6) * plain) return exact;  // what waited can't lean that way either
  const MouldDraft other = DraftRest(iSolid, iRequest, skin, walls);
  return leaning < most * AreaOfLeaning(other) ? other : exact;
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
      isRight = isRight && (iRequest.IsAdding || !skin.IsLeft(drafted, reach)) && IsDraftOf(drafted, iSolid, iRequest);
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

// With the shadows of bosses filled.
static MouldDraft DraftFilled(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  const FilledShadows filled = FillShadows(iSolid, iRequest.Pull, MakeWideParting(iSolid, iRequest.Parting));
  if (filled.Shape.IsNull()) return {};
  TopTools_MapOfShape kept;
  for (const TopoDS_Face& face : iRequest.Kept) kept.Add(face);
  MouldDraftRequest request = iRequest;
  request.Kept.clear();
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
  return wrong <= MostSlivers * AreaOfLeaning(draft) ? draft : MouldDraft();
}

MouldDraft DraftForMould(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  const bool hasParting = TopExp_Explorer(iRequest.Parting, TopAbs_FACE).More();
  if (hasParting && iRequest.FillsShadows) try {
      if (const MouldDraft draft = DraftFilled(iSolid, iRequest); !draft.Shape.IsNull()) return draft;
    } catch (const DraftFailure&) {
    } catch (const Standard_Failure&) {
    }
  MouldDraft draft = DraftWalls(iSolid, iRequest);
  if (draft.Shape.IsNull()) draft = DraftPieces(iSolid, iRequest, false);
  if (draft.Shape.IsNull() && !hasParting && !iRequest.IsAdding) draft = DraftPieces(iSolid, iRequest, true);
  return draft;
}

namespace {

// Tells quickly of most places beside a solid that they are.
class NearSkin {
 public:
  explicit NearSkin(const TopoDS_Shape& iSolid) {
    for (TopExp_Explorer each(iSolid, TopAbs_FACE); each.More(); each.Next()) {
      _Faces.push_back({TopoDS::Face(each.Current())});
      BRepBndLib::Add(each.Current(), _Faces.back().Box);
    }
  }
  // Whether the skin is met that near along the normal, before or behind the place.
  bool Meets(const gp_Pnt& iPoint, const gp_Vec& iNormal, double iReach) {
    Bnd_Box way;
    for (const double side : {-iReach, iReach}) way.Add(iPoint.Translated(iNormal * side));
    return std::ranges::any_of(_Faces, [&](Face& face) {
      if (face.Box.IsOut(way)) return false;
      if (!face.Intersector) face.Intersector = std::make_unique<IntCurvesFace_Intersector>(face.Shape, 1e-6);
      try {
        face.Intersector->Perform(gp_Lin(iPoint, iNormal), -iReach, iReach);
      } catch (const Standard_NullObject&) {  // beside the pole of a ball
        return false;
      }
      return face.Intersector->IsDone() && face.Intersector->NbPnt() > 0;
    });
  }

 private:
  struct Face {
    TopoDS_Face Shape;
    Bnd_Box Box = {};
    std::unique_ptr<IntCurvesFace_Intersector> Intersector = nullptr;
  };
  std::vector<Face> _Faces;
};

}  // namespace

// Whether a solid has lost more at the other one's skin than drafts take away, such as a boss on a wall.
static bool LacksFeature(const TopoDS_Shape& iSolid, const TopoDS_Shape& iOther, double iReach) {
  constexpr double tolerance = 1e-3;
  TopTools_IndexedMapOfShape current;
  TopExp::MapShapes(iSolid, TopAbs_FACE, current);
  BRepClass3d_SolidClassifier inSolid(iSolid), inOther(iOther);
  NearSkin skin(iSolid);
  for (TopExp_Explorer face(iOther, TopAbs_FACE); face.More(); face.Next())
    if (!current.Contains(face.Current()) &&
        AnyPlace(TopoDS::Face(face.Current()), [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
          if (skin.Meets(iPoint, iNormal, iReach)) return false;
          const bool isGone = std::ranges::any_of(std::array{1., 0.3, 0.1}, [&](double iShare) {  // it may be thin
            const gp_Pnt inside = iPoint.Translated(iNormal * (-iShare * iReach));
            inSolid.Perform(inside, tolerance);
            if (inSolid.State() != TopAbs_OUT) return false;
            inOther.Perform(inside, tolerance);
            return inOther.State() == TopAbs_IN;
          });
          if (!isGone) return false;
          const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iPoint).Vertex(), iSolid);
          return distance.IsDone() && distance.Value() > iReach;
        }))
      return true;
  return false;
}

// The engine's classifier misses some places of swept faces.
static bool IsOnSkin(const gp_Pnt& iPoint, const TopoDS_Shape& iSolid) {
  for (TopExp_Explorer shell(iSolid, TopAbs_SHELL); shell.More(); shell.Next())
    if (LiesOnNeutral(iPoint, shell.Current())) return true;
  return false;
}

bool IsDraftOf(const TopoDS_Shape& iDrafted, const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  constexpr double tolerance = 1e-3, mostPatches = 0.005;  // of the leaning faces' area: where walls meet there may be thin ones
  const gp_Vec pull(iRequest.Pull);
  const double sine = std::sin(iRequest.Angle);
  FacesAlong parting(iRequest.Parting, iRequest.Pull);
  Overhangs overhangs(iDrafted, iRequest.Pull);
  TopTools_IndexedMapOfShape old, current;
  TopExp::MapShapes(iSolid, TopAbs_FACE, old);
  TopExp::MapShapes(iDrafted, TopAbs_FACE, current);
  BRepClass3d_SolidClassifier before(iSolid), after(iDrafted);
  for (int k = 1; k <= old.Extent(); ++k)
    if (!current.Contains(old(k)) && AnyPlace(TopoDS::Face(old(k)), [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
          if (iNormal * pull < sine) return false;  // walls go
          after.Perform(iPoint, tolerance);
          return after.State() == (iRequest.IsAdding ? TopAbs_OUT : TopAbs_IN);
        }))
      return false;
  double leaning = 0, patches = 0;
  for (int k = 1; k <= current.Extent(); ++k) {
    if (old.Contains(current(k))) continue;
    bool isLeaning = false;
    const bool isPatch = AnyPlace(TopoDS::Face(current(k)), [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      const bool leans = std::abs(iNormal * pull - sine) < LeastRise;
      if (leans && isLeaning) return false;
      before.Perform(iPoint, tolerance);
      const bool isNew = before.State() != TopAbs_ON && !parting.Meet(iPoint, -tolerance, tolerance) && !IsOnSkin(iPoint, iSolid);
      isLeaning = isLeaning || (leans && isNew);  // what leaned before may be covered
      return !leans && isNew;
    });
    if (isLeaning && overhangs.Cover(TopoDS::Face(current(k)))) return false;
    if (isLeaning || isPatch) (isPatch ? patches : leaning) += AreaOf(current(k));
  }
  const double reach = FindReach(iSolid, iRequest);
  return patches <= mostPatches * leaning &&
         !(iRequest.IsAdding ? LacksFeature(iSolid, iDrafted, reach) : LacksFeature(iDrafted, iSolid, reach));
}
