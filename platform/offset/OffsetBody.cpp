#include <BRepOffset_MakeOffset.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <cmath>

#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "judge/ZorSkinJudge.h"
#include "offset/FarMitres.h"
#include "offset/HinderedFaces.h"
#include "offset/HolesApart.h"
#include "offset/OffsetBody.h"
#include "offset/OffsetCells.h"
#include "offset/OffsetHalves.h"
#include "offset/Resurfaced.h"
#include "offset/SteppedFaces.h"
#include "offset/TracedSkin.h"
#include "offset/UntangledFaces.h"
#include "offset/WaysOfCells.h"
#include "topology/ZorBodyTable.h"

namespace {

// Where nothing moves.
MovedFacesResult KeepShape(const TopoDS_Shape& iShape) {
  MovedFacesResult result;
  result.Shape = iShape;
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(iShape, cells);
  for (int i = 1; i <= cells.Extent(); i++) result.Images.Bound(cells(i), {})->Append(cells(i));
  return result;
}

}  // namespace

MovedFacesResult OffsetByEngine(const TopoDS_Shape& iShape, const FaceMoves& iMoves) {
  MovedFacesResult result;
  const std::vector<TopoDS_Face> faces = FacesIn(iShape);
  const double move = iMoves.Offset(faces.front());
  try {
    BRepOffset_MakeOffset maker;  // its other constructor runs at once
    maker.Initialize(iShape, move, iMoves.Tolerance, BRepOffset_Skin, false, false, GeomAbs_Intersection);
    for (const TopoDS_Face& face : faces)
      if (const double own = iMoves.Offset(face); own != move) maker.SetOffsetOnFace(face, own);
    maker.MakeOffsetShape(EngineProgress());
    if (!maker.IsDone() || maker.Shape().IsNull()) return result;  // it claims success without a shape, too
    result.Shape = maker.Shape();
    if (iShape.ShapeType() == TopAbs_SHELL && result.Shape.ShapeType() == TopAbs_SOLID)
      if (const std::vector<TopoDS_Shape> shells = PartsOfKind(result.Shape, TopAbs_SHELL); shells.size() == 1)
        result.Shape = shells.front();
    TopTools_IndexedMapOfShape cells;
    TopExp::MapShapes(iShape, cells);
    for (int i = 1; i <= cells.Extent(); i++)
      if (cells(i).ShapeType() >= TopAbs_FACE && cells(i).ShapeType() != TopAbs_WIRE)
        if (const TopTools_ListOfShape& images = maker.Generated(cells(i)); !images.IsEmpty())
          result.Images.Bind(cells(i), images);
  } catch (const Standard_Failure&) {
    result.Shape.Nullify();
  }
  return result;
}

constexpr double VolumeSlack = 0.05;  // faces that run into each other sweep less than they would alone
constexpr double AnyVolume = 1e9;

static MovedFacesResult OffsetHolesApart(const ZorBody* iBody, const FaceMoves& iMoves, const MovedFacesResult& iFailed) {
  if (iFailed.Refused.empty()) return {};
  try {
    MovedFacesResult apart = MoveHolesApart(ShapeOf(iBody), iMoves, iFailed.Refused);
    JudgeOffset(iBody, iMoves, apart, VolumeSlack);
    return apart;
  } catch (const Standard_Failure&) {  // of the engine's cut, or of its check
    return {};
  }
}

static MovedFacesResult Untangle(const ZorBody* iBody, const FaceMoves& iMoves, const MovedFacesResult& iMoved) {
  if (iMoved.Shape.IsNull()) return {};
  try {
    MovedFacesResult untangled = iMoved;
    UntangleFaces(untangled);
    JudgeOffset(iBody, iMoves, untangled, VolumeSlack);
    return untangled;
  } catch (const Standard_Failure&) {  // of the engine's cuts, or of its check
    return {};
  }
}

// Whether no face moves against another one.
static bool HaveOneSide(const ZorBody* iBody, const FaceMoves& iMoves) {
  const std::vector<TopoDS_Face> faces = FacesIn(ShapeOf(iBody));
  return std::ranges::none_of(faces, [&](const TopoDS_Face& iFace) { return iMoves.Offset(iFace) < 0; }) ||
         std::ranges::none_of(faces, [&](const TopoDS_Face& iFace) { return iMoves.Offset(iFace) > 0; });
}

static MovedFacesResult OffsetCells(const ZorBody* iBody, const FaceMoves& iMoves) {
  if (!HaveOneSide(iBody, iMoves)) return {};
  constexpr std::size_t few = 15;
  for (const double growth : {4., 16., 2.}) {
    if (growth != 4 && iBody->GetTable().Faces().size() > few) break;  // it would take long
    try {
      MovedFacesResult moved = OffsetByCells(iBody, iMoves, growth);
      JudgeOffset(iBody, iMoves, moved, VolumeSlack);
      if (!moved.Shape.IsNull()) return moved;
    } catch (const Standard_Failure&) {  // of the engine's cuts, or of its check
    }
  }
  return {};
}

static MovedFacesResult OffsetHalves(const ZorBody* iBody, const FaceMoves& iMoves) {
  try {
    MovedFacesResult halves = OffsetInHalves(iBody, iMoves);
    JudgeOffset(iBody, iMoves, halves, VolumeSlack);
    return halves;
  } catch (const Standard_Failure&) {  // of the engine's cuts, or of its check
    return {};
  }
}

// Whatever vanishes on the way. What faces sweep is no measure then, nor are places near faces that stay, over which the corners
// of others may run: who lets some stay judges what comes of the whole.
static MovedFacesResult OffsetTraced(const ZorBody* iBody, const FaceMoves& iMoves) {
  if (!HaveOneSide(iBody, iMoves)) return {};
  FaceMoves moves = iMoves;
  if (std::ranges::any_of(FacesIn(ShapeOf(iBody)), [&](const TopoDS_Face& iFace) { return iMoves.Offset(iFace) == 0; }))
    moves.Judge = nullptr;
  try {
    MovedFacesResult traced = TraceMovedFaces(iBody, iMoves, false);
    traced.TakesSkin = traced.TakesSkin && moves.Judge;
    JudgeOffset(iBody, moves, traced, AnyVolume);
    return traced;
  } catch (const Standard_Failure&) {  // of the engine's check
    return {};
  }
}

static std::vector<TopoDS_Face> FindHinderedShapes(const ZorBody* iBody, const FaceMoves& iMoves, bool iIsClose) {
  std::vector<TopoDS_Face> faces;
  const auto wayOf = [&](const ZorFace* iFace) { return iMoves.Offset(TopoDS::Face(ShapeOf(iFace))); };
  for (const ZorFace* face : FindHinderedFaces(*iBody, wayOf, iIsClose)) faces.push_back(TopoDS::Face(ShapeOf(face)));
  return faces;
}

// Those that end in a corner of one of the faces.
static void AddRidgesAt(const std::vector<TopoDS_Face>& iFaces, const std::vector<TopoDS_Edge>& iRidges,
                        TopTools_MapOfShape& ioRidges) {
  TopTools_IndexedMapOfShape corners;
  for (const TopoDS_Face& face : iFaces) TopExp::MapShapes(face, TopAbs_VERTEX, corners);
  for (const TopoDS_Edge& ridge : iRidges)
    if (corners.Contains(TopExp::FirstVertex(ridge)) || corners.Contains(TopExp::LastVertex(ridge))) ioRidges.Add(ridge);
}

// Where the judge finds skin that others have taken, a ball rolls round the ridges there: round all that take some, however
// little, it might not find its way.
static MovedFacesResult MendOffset(const ZorBody* iBody, const FaceMoves& iMoves, const MovedSkin& iKnown,
                                   const std::vector<TopoDS_Face>& iDoubtful, MendingWay iWay) {
  FaceMoves moves = iMoves;
  TopTools_MapOfShape rolled;
  for (int before = -1; before < rolled.Extent();) {
    before = rolled.Extent();
    for (MovedFacesResult& mended : MendMovedFaces(iBody, moves, iKnown, iDoubtful, iWay)) {
      JudgeOffset(iBody, iMoves, mended, AnyVolume);
      if (!mended.Shape.IsNull()) return mended;
      if (mended.Reason == SkinAtFault) AddRidgesAt(mended.Refused, mended.Taking, rolled);
    }
    moves.Rolls = [&](const TopoDS_Edge& iEdge) { return rolled.Contains(iEdge) || (iMoves.Rolls && iMoves.Rolls(iEdge)); };
  }
  return {};
}

// Where some faces were moved wrongly though nothing is in their way: beside these, then beside all that don't hold.
static MovedFacesResult MendOffset(const ZorBody* iBody, const FaceMoves& iMoves, const MovedFacesResult& iJudged,
                                   const std::vector<MendingWay>& iWays) {
  if (!iJudged.Skin || !HaveOneSide(iBody, iMoves)) return {};
  const std::vector<TopoDS_Face> hindered = FindHinderedShapes(iBody, iMoves, false);
  if (std::ranges::any_of(iJudged.Refused, [&](const TopoDS_Face& iFace) {
        return std::ranges::any_of(hindered, [&](const TopoDS_Face& iOther) { return iOther.IsSame(iFace); });
      }))
    return {};
  try {
    const std::vector<TopoDS_Face> all = FacesIn(ShapeOf(iBody));
    for (const MendingWay way : iWays)
      if (const MovedFacesResult mended =
              MendOffset(iBody, iMoves, *iJudged.Skin, way == MendingWay::All ? all : iJudged.Refused, way);
          !mended.Shape.IsNull())
        return mended;
  } catch (const Standard_Failure&) {  // of the engine's check
  }
  return {};
}

// With a ball rolled round all ridges. Only where all faces move alike: the distance from the solid tells then what is right.
static MovedFacesResult OffsetRounded(const ZorBody* iBody, const FaceMoves& iMoves) {
  const std::vector<TopoDS_Face> faces = FacesIn(ShapeOf(iBody));
  const double way = iMoves.Offset(faces.front());
  if (!iMoves.Judge || std::ranges::any_of(faces, [&](const TopoDS_Face& iFace) { return iMoves.Offset(iFace) != way; }))
    return {};
  FaceMoves moves = iMoves;
  ZorAskedOffset asked{[way](const ZorFace*) { return way; }};
  asked.IsRounded = true;
  moves.Judge = std::make_shared<ZorSkinJudge>(*iBody, asked);
  try {
    MovedFacesResult traced = TraceMovedFaces(iBody, moves, true);
    JudgeOffset(iBody, moves, traced, AnyVolume);
    return traced;
  } catch (const Standard_Failure&) {  // of the engine's check
    return {};
  }
}

// By edges that are followed. Where faces take skin from others, though so little that the judge lets it pass, a ball rolls
// instead if it can.
static MovedFacesResult OffsetAlongEdges(const ZorBody* iBody, const FaceMoves& iMoves, const MovedFacesResult& iJudged) {
  constexpr double shortWay = 150;  // in resolutions: many faces are small beside it
  std::vector<MendingWay> ways{MendingWay::Usual};
  if (WaysOfCells(iBody, iMoves).Longest < shortWay * iBody->GetFactory()->GetResolution()) ways.push_back(MendingWay::Fine);
  const MovedFacesResult mended = MendOffset(iBody, iMoves, iJudged, ways);
  if (!mended.Shape.IsNull() && !mended.TakesSkin) return mended;
  const MovedFacesResult traced = OffsetTraced(iBody, iMoves);
  if (!traced.Shape.IsNull() && !traced.TakesSkin) return traced;
  if (mended.Shape.IsNull() && traced.Shape.IsNull()) return {};
  if (const MovedFacesResult rounded = OffsetRounded(iBody, iMoves); !rounded.Shape.IsNull()) return rounded;
  return mended.Shape.IsNull() ? traced : mended;
}

// From what takes least to what helps most. Larger solids in two parts, so that each is small enough for cells; where a part
// fails its faces are to blame. More than two parts seldom help, and take long.
static MovedFacesResult OffsetTangledSolid(const ZorBody* iBody, const FaceMoves& iMoves, const MovedFacesResult& iMoved,
                                           const MovedFacesResult& iJudged) {
  constexpr std::size_t many = 80, some = 30;
  const std::size_t count = iBody->GetTable().Faces().size();
  if (const MovedFacesResult apart = OffsetHolesApart(iBody, iMoves, iJudged); !apart.Shape.IsNull()) return apart;
  if (!iMoves.IsPart || count <= many)
    if (const MovedFacesResult untangled = Untangle(iBody, iMoves, iMoved); !untangled.Shape.IsNull()) return untangled;
  if (iJudged.Refusal == OffsetRefusal::Curved) return iJudged;  // other surfaces can help
  if (count > (iMoves.IsPart ? some : 2 * some)) return iJudged;
  const MovedFacesResult rest = count > some ? OffsetHalves(iBody, iMoves) : OffsetCells(iBody, iMoves);
  const bool tellsLess = rest.Refused.empty() || (!iJudged.Refused.empty() && rest.Refused.size() > iJudged.Refused.size());
  return rest.Shape.IsNull() && tellsLess ? iJudged : rest;
}

// Round the ridges that the caller names, whatever faces would do over them.
static MovedFacesResult OffsetRolled(const ZorBody* iBody, const FaceMoves& iMoves, const MovedFacesResult& iMoved) {
  try {
    MovedFacesResult rolled = RollBall(iBody, iMoves, iMoved);
    JudgeOffset(iBody, iMoves, rolled, AnyVolume);
    return rolled;
  } catch (const Standard_Failure&) {  // of the engine's check
    return {};
  }
}

// Where others stay, these needn't be made anew.
static MovedFacesResult OffsetSome(const ZorBody* iBody, const FaceMoves& iMoves) {
  const std::vector<TopoDS_Face> faces = FacesIn(ShapeOf(iBody));
  if (iBody->GetDimension() != 3 ||
      std::ranges::none_of(faces, [&](const TopoDS_Face& iFace) { return iMoves.Offset(iFace) == 0; }))
    return {};
  try {
    MovedFacesResult moved = MoveSomeFaces(ShapeOf(iBody), iMoves);
    JudgeOffset(iBody, iMoves, moved);
    return moved;
  } catch (const Standard_Failure&) {  // of the engine's check
    return {};
  }
}

// Without mitres that reach far, if possible. Those of parts, and of faces that step later, are their callers' concern.
static MovedFacesResult JudgeRounded(const ZorBody* iBody, const FaceMoves& iMoves, const MovedFacesResult& iMoved) {
  MovedFacesResult rounded = iMoved, own = iMoved;
  if (iBody->GetDimension() == 3 && (iMoves.Judge || iMoves.IsTrial) && RoundFarMitres(iBody, iMoves, rounded)) {
    JudgeOffset(iBody, iMoves, rounded);
    if (!rounded.Shape.IsNull()) return rounded;
  }
  JudgeOffset(iBody, iMoves, own);
  return own;
}

// Whether two sides of a wall or gap come to lie on each other: faces that went a little less far would leave a film there.
static bool ClosesUp(const ZorBody* iBody, const FaceMoves& iMoves) {
  constexpr double farther = 1.05;
  FaceMoves beyond = iMoves;
  beyond.Offset = [&](const TopoDS_Face& iFace) { return farther * iMoves.Offset(iFace); };
  return iBody->GetDimension() == 3 && !FindHinderedShapes(iBody, beyond, true).empty();
}

static MovedFacesResult OffsetEvenly(const ZorBody* iBody, const FaceMoves& iMoves) {
  if (std::ranges::all_of(FacesIn(ShapeOf(iBody)), [&](const TopoDS_Face& iFace) { return iMoves.Offset(iFace) == 0; }))
    return KeepShape(ShapeOf(iBody));
  if (const MovedFacesResult some = OffsetSome(iBody, iMoves); !some.Shape.IsNull()) return some;
  const MovedFacesResult moved = MoveFaces(ShapeOf(iBody), iMoves);
  if (iMoves.Rolls)
    if (const MovedFacesResult rolled = OffsetRolled(iBody, iMoves, moved); !rolled.Shape.IsNull()) return rolled;
  const MovedFacesResult own = JudgeRounded(iBody, iMoves, moved);
  if (own.RunsFar && !own.Shape.IsNull() && !iMoves.IsTrial) {
    const MovedFacesResult traced = OffsetTraced(iBody, iMoves);
    return traced.Shape.IsNull() || traced.RunsFar || traced.TakesSkin ? own : traced;
  }
  if (!own.Shape.IsNull()) return own;
  if (!moved.Shape.IsNull() && !ClosesUp(iBody, iMoves)) {
    const FaceMoves shorter = MakeShorter(iBody, iMoves);
    const MovedFacesResult less = JudgeRounded(iBody, iMoves, MoveFaces(ShapeOf(iBody), shorter));
    if (!less.Shape.IsNull()) return less;
  }
  if (iMoves.IsTrial) return own;
  if (iBody->GetDimension() == 3) {
    if (!iMoves.IsPart)
      if (const MovedFacesResult followed = OffsetAlongEdges(iBody, iMoves, own); !followed.Shape.IsNull()) return followed;
    const MovedFacesResult rest = OffsetTangledSolid(iBody, iMoves, moved, own);
    if (!rest.Shape.IsNull() || iMoves.IsPart) return rest;
    if (const MovedFacesResult mended = MendOffset(iBody, iMoves, own, {MendingWay::All}); !mended.Shape.IsNull()) return mended;
    if (const MovedFacesResult rounded = OffsetRounded(iBody, iMoves); !rounded.Shape.IsNull()) return rounded;
    const FaceMoves longer = MakeLonger(iBody, iMoves);  // a pin may come to touch the wall beside it
    const MovedFacesResult mended = MendOffset(iBody, longer, MoveFaces(ShapeOf(iBody), longer), {MendingWay::Usual});
    return mended.Shape.IsNull() ? rest : mended;
  }
  // Folds of a skin go unnoticed: it has no volume to be judged by.
  if (own.Refusal == OffsetRefusal::Curved) return own;
  MovedFacesResult other = OffsetByEngine(ShapeOf(iBody), iMoves);
  JudgeOffset(iBody, iMoves, other);
  return other.Shape.IsNull() ? own : other;
}

// Parts and trials are judged as a whole by their callers.
static std::shared_ptr<const ZorSkinJudge> FindJudge(const ZorBody* iBody, const FaceMoves& iMoves) {
  if (iBody->GetDimension() != 3 || iMoves.IsPart || iMoves.IsTrial) return nullptr;
  return std::make_shared<ZorSkinJudge>(
      *iBody, ZorAskedOffset{[&](const ZorFace* iFace) { return iMoves.Offset(TopoDS::Face(ShapeOf(iFace))); }});
}

// Faces that part from others go the rest of their way alone.
static MovedFacesResult OffsetInSteps(const ZorBody* iBody, const FaceMoves& iMoves, const FaceMoves& iFirst,
                                      const SteppedFaces& iSteps) {
  const MovedFacesResult together = OffsetEvenly(iBody, iFirst);
  MovedFacesResult moved = together;
  const bool hasRolled = RoundFarMitres(iBody, iMoves, moved);  // away from faces that step
  const auto finish = [&] {
    if (!moved.Shape.IsNull()) iSteps.Finish(moved);
    const bool isFound = !moved.Shape.IsNull();
    JudgeSkin(iBody, iMoves, moved);
    moved.TakesSkin = isFound && moved.Shape.IsNull();
  };
  finish();
  if (hasRolled && moved.Shape.IsNull()) {
    moved = together;
    finish();
  }
  return moved;
}

MovedFacesResult OffsetBody(const ZorBody* iBody, const FaceMoves& iMoves) {
  FaceMoves moves = iMoves;
  moves.Judge = FindJudge(iBody, iMoves);
  const SteppedFaces steps(iBody, moves);
  MovedFacesResult moved;
  if (steps.IsNeeded()) {
    FaceMoves first = steps.GetFirstMoves();
    first.Judge = nullptr;
    moved = OffsetInSteps(iBody, moves, first, steps);
    if (moved.TakesSkin && moves.Judge) {  // which goes unnoticed without a judge
      first.Judge = FindJudge(iBody, first);
      if (const MovedFacesResult judged = OffsetInSteps(iBody, moves, first, steps); !judged.Shape.IsNull()) moved = judged;
    }
  } else {
    moved = OffsetEvenly(iBody, moves);
    MovedFacesResult rounded = moved;
    if (moves.Judge && RoundFarMitres(iBody, moves, rounded)) JudgeOffset(iBody, moves, rounded, AnyVolume);
    if (!rounded.Shape.IsNull()) moved = rounded;
  }
  if (moved.Shape.IsNull() && iBody->GetDimension() == 3 && !iMoves.IsTrial && !iMoves.IsPart)
    moved.Hindered = FindHinderedShapes(iBody, iMoves, true);
  return moved;
}
