#include "offset/ZorShellOperator.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>

#include "cut/SewnFaces.h"
#include "engine/EngineProgress.h"
#include "engine/SolidsOfShells.h"
#include "engine/VolumeProperties.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorEngineBridge.h"
#include "engine/ZorShapeParts.h"
#include "fill/CreatedBody.h"
#include "judge/ZorSkinJudge.h"
#include "offset/HinderedFaces.h"
#include "offset/JoinedFaces.h"
#include "offset/SteppedFaces.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"
#include "topology/ZorBodyQueries.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorQelJournal.h"

// Whether a tool has taken anything from a solid: then it has left faces that the solid hasn't got by itself.
static bool HasTaken(BRepAlgoAPI_Cut& iCut, const TopoDS_Shape& iSolid, const TopoDS_Shape& iTool) {
  const auto imagesOf = [&](const TopoDS_Shape& iShape) {
    TopTools_MapOfShape images;
    for (const TopoDS_Face& face : FacesIn(iShape)) {
      images.Add(face);
      for (const TopoDS_Shape& image : iCut.Modified(face)) images.Add(image);
    }
    return images;
  };
  const TopTools_MapOfShape ofSolid = imagesOf(iSolid), ofTool = imagesOf(iTool);
  return std::ranges::any_of(FacesIn(iCut.Shape()),
                             [&](const TopoDS_Face& iFace) { return ofTool.Contains(iFace) && !ofSolid.Contains(iFace); });
}

// Whether so much is left as can't have been within the tool. Where both skins all but touch the engine may keep a crumb alone.
static bool HasLeftRest(const TopoDS_Shape& iSolid, const TopoDS_Shape& iTool, const TopoDS_Shape& iRest) {
  constexpr double precision = 1e-4, least = 0.9;
  return FindVolume(iRest, precision) > least * (FindVolume(iSolid, precision) - FindVolume(iTool, precision));
}

// What lies between a solid and others within it. When they are known to have nothing in common, the shells of these bound
// cavities.
static TopoDS_Shape TakeCavity(MovedFacesResult& ioWhole, MovedFacesResult& ioCavity, bool iAreApart, double iTolerance) {
  if (iAreApart) {
    std::vector<TopoDS_Shape> shells = PartsOfKind(ioWhole.Shape, TopAbs_SHELL);
    for (const TopoDS_Shape& shell : PartsOfKind(ioCavity.Shape, TopAbs_SHELL)) shells.push_back(shell.Reversed());
    const std::vector<TopoDS_Shape> walls = MakeSolids(shells, iTolerance);
    return walls.size() == 1 ? walls.front() : GatherShapes(walls);
  }
  TopTools_ListOfShape solids, cavities;
  solids.Append(ioWhole.Shape);
  cavities.Append(ioCavity.Shape);
  // Where both skins all but touch the engine may answer the solid as it was: what is nearer counts as common then.
  for (const double gap : {0., iTolerance / 10, iTolerance}) {
    BRepAlgoAPI_Cut cut;
    cut.SetArguments(solids);
    cut.SetTools(cavities);
    cut.SetFuzzyValue(gap);
    cut.Build(EngineProgress());
    if (cut.HasErrors() || !HasTaken(cut, ioWhole.Shape, ioCavity.Shape) ||
        !HasLeftRest(ioWhole.Shape, ioCavity.Shape, cut.Shape()))
      continue;
    FollowImages(cut, ioWhole);
    FollowImages(cut, ioCavity);
    return cut.Shape();
  }
  return {};
}

// Faces of the wall that go on from each other on one surface become one. The first side then tells of the faces of both.
static TopoDS_Shape JoinWall(const TopoDS_Shape& iWall, MovedFacesResult& ioWhole, MovedFacesResult& ioCavity) {
  std::vector<std::pair<TopoDS_Shape, TopoDS_Face>> origins;
  for (const MovedFacesResult* const side : {&ioWhole, &ioCavity})
    for (TopTools_DataMapIteratorOfDataMapOfShapeListOfShape old(side->Images); old.More(); old.Next())
      if (old.Key().ShapeType() == TopAbs_FACE)
        for (const TopoDS_Shape& image : old.Value())
          if (image.ShapeType() == TopAbs_FACE) origins.emplace_back(image, TopoDS::Face(old.Key()));
  MovedFacesResult joined;
  TakeJoined(iWall, {}, origins, joined);
  TopTools_IndexedMapOfShape left;
  TopExp::MapShapes(joined.Shape, left);
  for (MovedFacesResult* const side : {&ioWhole, &ioCavity}) {
    TopTools_DataMapOfShapeListOfShape images;
    for (TopTools_DataMapIteratorOfDataMapOfShapeListOfShape old(side->Images); old.More(); old.Next())
      if (old.Key().ShapeType() != TopAbs_FACE)
        for (const TopoDS_Shape& image : old.Value())
          if (left.Contains(image))
            (images.IsBound(old.Key()) ? images.ChangeSeek(old.Key()) : images.Bound(old.Key(), {}))->Append(image);
    side->Images = images;
  }
  for (TopTools_DataMapIteratorOfDataMapOfShapeListOfShape old(joined.Images); old.More(); old.Next())
    ioWhole.Images.Bind(old.Key(), old.Value());
  return joined.Shape;
}

static void CheckOpenings(const ZorBody* iSolid, const ZorListPtr<ZorFace>& iOpenings) {
  for (const ZorFace* opening : iOpenings)
    if (opening && iSolid && !iSolid->Contains(opening)) ZorRaise(ZorErrors::TopOpInNotLyingOn);
}

void ZorShellOperator::GetOpenFaceListAfterPropag(ZorListPtr<ZorFace>& oFaces) const {
  oFaces = _OpeningsSpread ? SpreadOverSmoothEdges(_Openings) : _Openings;
  oFaces.RemoveNulls();
}

// Whether an edge between an opening and another face is such a one.
static bool HasBorder(const ZorBody* iSolid, const ZorListPtr<ZorFace>& iOpenings, bool (*iIsSuch)(const ZorTopSharpness&)) {
  constexpr double smoothAngle = M_PI / 360;
  const ZorBodyTable& table = iSolid->GetTable();
  for (int edge = 0; edge < std::ssize(table.Edges()); edge++) {
    const auto uses = table.FacesOf(edge);
    if (uses.size() != 2) continue;
    ZorFace *const first = table.Faces()[uses[0].Face], *const second = table.Faces()[uses[1].Face];
    if ((iOpenings.Locate(first) > 0) == (iOpenings.Locate(second) > 0)) continue;
    ZorTopSharpness sharpness;
    table.Edges()[edge]->GetSharpness(nullptr, first, second, sharpness, nullptr, nullptr, smoothAngle);
    if (iIsSuch(sharpness)) return true;
  }
  return false;
}

// Where other faces stand on an opening, nothing can stick out of it without cutting off their walls.
static bool IsStoodOn(const ZorBody* iSolid, const ZorListPtr<ZorFace>& iOpenings) {
  return HasBorder(iSolid, iOpenings,
                   [](const ZorTopSharpness& iSharpness) { return iSharpness.Kind == 1 && iSharpness.Convexity < 0; });
}

static bool GoesOnSmoothly(const ZorBody* iSolid, const ZorListPtr<ZorFace>& iOpenings) {
  return HasBorder(iSolid, iOpenings, [](const ZorTopSharpness& iSharpness) { return iSharpness.Kind == 2; });
}

// The solid with flat openings raised, by more than the wall is thick: its closed cavity sticks out of them, and nowhere is it
// nearer to the other faces. Null where an opening isn't flat.
static TopoDS_Shape RaiseOpenings(const TopoDS_Shape& iSolid, const ZorListPtr<ZorFace>& iOpenings, double iHeight) {
  TopTools_ListOfShape solid, blocks;
  solid.Append(iSolid);
  for (const TopoDS_Face& face : FacesIn(iSolid)) {
    if (std::ranges::none_of(iOpenings, [&](const ZorFace* iOpening) { return ShapeOf(iOpening).IsSame(face); })) continue;
    const BRepAdaptor_Surface surface(face, false);
    if (surface.GetType() != GeomAbs_Plane) return {};
    const gp_Ax3 axes = surface.Plane().Position();
    const gp_Vec normal = gp_Vec(axes.XDirection()).Crossed(gp_Vec(axes.YDirection()));
    blocks.Append(BRepPrimAPI_MakePrism(face, normal * (face.Orientation() == TopAbs_REVERSED ? -iHeight : iHeight)).Shape());
  }
  BRepAlgoAPI_Fuse raised;
  raised.SetArguments(solid);
  raised.SetTools(blocks);
  raised.Build(EngineProgress());
  const std::vector<TopoDS_Shape> solids =
      raised.HasErrors() ? std::vector<TopoDS_Shape>() : PartsOfKind(raised.Shape(), TopAbs_SOLID);
  return solids.size() == 1 ? solids.front() : TopoDS_Shape();
}

// The edges on which the raised openings stand.
static ZorListPtr<ZorEdge> FindRims(const ZorListPtr<ZorFace>& iOpenings, const ZorBody* iRaised, double iTolerance) {
  ZorListPtr<ZorEdge> rims;
  for (ZorEdge* edge : iRaised->GetCells<ZorEdge>()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(ShapeOf(edge)));
    const ZorMathPoint middle = FromEngine(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2));
    const auto isOnBorder = [&](const ZorFace* iOpening) {
      return std::ranges::any_of(iOpening->GetBoundary(1), [&](ZorCell* iBorder) {
        return ZorFindNearestOnCell(iBorder, middle, iTolerance).Cell != nullptr;
      });
    };
    if (std::ranges::any_of(iOpenings, isOnBorder)) rims.Append(edge);
  }
  return rims;
}

// The face of the solid that a face of the raised one continues: what it lies on, or beside which the side of a raised part
// stands.
static const ZorFace* FindOrigin(const ZorBody* iSolid, const ZorListPtr<ZorFace>& iOpenings, const ZorFace* iRaised) {
  if (iSolid->Contains(iRaised)) return iRaised;
  const ZorBodyPlace place = ZorFindNearestOnBody(iSolid, iRaised->GetSurface()->EvalPoint(iRaised->GetInsideParam()));
  if (const auto* const face = dynamic_cast<const ZorFace*>(place.Cell)) return face;
  const ZorBodyTable& table = iSolid->GetTable();
  if (dynamic_cast<const ZorEdge*>(place.Cell))
    for (const ZorBodyTable::FaceUse& use : table.FacesOf(table.IndexOf(place.Cell)))
      if (iOpenings.Locate(table.Faces()[use.Face]) == 0) return table.Faces()[use.Face];
  return iOpenings[1];
}

struct ZorShellOperator::Side {
  MovedFacesResult Moved;
  ZorHandle<ZorBody> Body;  // that has moved
};

ZorShellOperator::Side ZorShellOperator::MoveSide(int iSide, const FaceValue& iValue, double iWayOfOpenings) {
  const bool isMoving = std::ranges::any_of(_Body->GetCells<ZorFace>(), [&](const ZorFace* iFace) { return iValue(iFace) != 0; });
  const bool isInitial = _UnregularizedBody && !isMoving;
  ZorListPtr<ZorFace> openings = _UnregularizedOpenings;
  if (!isInitial) GetOpenFaceListAfterPropag(openings);
  const ZorHandle<ZorBody> body = isInitial ? _UnregularizedBody : _Body;
  const auto move = [&](double iWay, bool iIsTrial) -> Side {
    const FaceValue ways = [&](const ZorFace* iFace) {
      return openings.Locate(const_cast<ZorFace*>(iFace)) ? iWay : isInitial ? 0 : iValue(iFace);
    };
    return {MoveBody(iSide, ways, isInitial ? ZorListPtr<ZorFace>() : _RemovedFaces[iSide], body, iIsTrial), body};
  };
  // Beside a face that goes over into an opening smoothly the cavity would end at its very border, and the wall with an edge.
  if (iWayOfOpenings != 0 && !isInitial && GoesOnSmoothly(body, openings))
    if (std::optional<Side> side = MoveRaised(iSide, iValue, iWayOfOpenings)) return *side;
  if (iWayOfOpenings != 0 && openings.Size() > 0 && !IsStoodOn(body, openings)) {
    try {
      return move(iWayOfOpenings, true);
    } catch (ZorXHContext&) {  // it can't stick out of the openings, but may end there
    }
  }
  if (iWayOfOpenings == 0 || openings.Size() == 0 || isInitial) return move(0, false);
  try {
    return move(0, false);
  } catch (ZorXHContext&) {
    const Refusal refusal = _Refused[iSide];
    if (std::optional<Side> side = MoveRaised(iSide, iValue, iWayOfOpenings)) return *side;
    _Refused[iSide] = refusal;  // the first one tells more
    throw;
  }
}

// With its openings raised before it moves; none where that isn't possible or doesn't help.
std::optional<ZorShellOperator::Side> ZorShellOperator::MoveRaised(int iSide, const FaceValue& iValue, double iThickness) {
  constexpr double higher = 1.1;  // than the wall is thick
  ZorListPtr<ZorFace> openings;
  GetOpenFaceListAfterPropag(openings);
  if (openings.Size() == 0 || _RemovedFaces[iSide].Size() > 0 || IsStoodOn(_Body, openings)) return {};
  try {
    TopoDS_Shape raised;
    CallEngine("raise openings", [&] { raised = RaiseOpenings(ShapeOf(_Body), openings, higher * iThickness); });
    if (raised.IsNull()) return {};
    const ZorTemporary<ZorBody> solid(ZorCreateBodyFromShape(GetFactory(), raised));
    const FaceValue values = [&](const ZorFace* iFace) { return iValue(FindOrigin(_Body, openings, iFace)); };
    const ZorListPtr<ZorEdge> rims = FindRims(openings, solid.get(), GetFactory()->GetResolution());
    return Side{MoveBody(iSide, values, {}, solid.get(), false, rims), _Body};
  } catch (const ZorXHContext& caught) {
    ZorRemoveShownBodies(*caught.Get());
    return {};
  }
}

// The outer solid ends at the openings; the inner one sticks out of them and is taken away. Which offset is the inner one may
// differ from face to face; the side that is to blame for a failure is the one that it is on the whole.
int ZorShellOperator::RunOperator() {
  CheckInput(3, 3);
  CheckOpenings(_Body, _Openings);
  CheckOpenings(_UnregularizedBody, _UnregularizedOpenings);
  ZorListPtr<ZorFace> openings;
  GetOpenFaceListAfterPropag(openings);
  const FaceValue values[] = {GetValues(0), GetValues(1)};
  double thickness = 0, thinnest = ZorMathInfinite, balance = 0;
  for (const ZorFace* face : _Body->GetCells<ZorFace>()) {
    const double way = values[1](face) - values[0](face);
    thickness = std::max(thickness, std::abs(way));
    thinnest = std::min(thinnest, std::abs(way));
    balance += way;
  }
  if (thickness <= GetFactory()->GetResolution()) ZorRaiseWithFigures(ZorErrors::TopOpInTooSmallLength, {thickness});
  const int inner = balance >= 0 ? 0 : 1, outer = 1 - inner;
  const auto valueOf = [&](bool iIsOuter) -> FaceValue {
    return [&values, iIsOuter](const ZorFace* iFace) {
      const auto [low, high] = std::minmax({values[0](iFace), values[1](iFace)});
      return iIsOuter ? high : low;
    };
  };
  std::vector<SideToCheck> sides{{outer, valueOf(true), _RemovedFaces[outer]}, {inner, valueOf(false), _RemovedFaces[inner]}};
  for (SideToCheck& side : sides) side.LeftOut.Append(openings);
  CheckRoundings(sides);
  Side whole, cavity;
  MoveBothSides([&](int iSide) {
    if (iSide == outer)
      whole = MoveSide(outer, valueOf(true), 0);
    else
      cavity = MoveSide(inner, valueOf(false), thickness);
  });
  const bool areApart = openings.Size() == 0 && thinnest > GetFactory()->GetResolution();
  ZorListPtr<ZorFace> removed = _RemovedFaces[0], wrong;
  removed.Append(_RemovedFaces[1]);
  const bool isJudged = _UnregularizedBody || (areApart && removed.Size() == 0);  // each side by itself, when it was moved
  ZorHandle<ZorQelJournalList> made;
  const auto hollow = [&]() -> ZorBody* {
    ZorBody* hollowed = nullptr;
    made = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
    CallEngine("hollow solid", [&] {
      TopoDS_Shape wall = TakeCavity(whole.Moved, cavity.Moved, areApart, GetFactory()->GetResolution());
      if (!wall.IsNull() && _SimplificationLevel > 0 && whole.Body == cavity.Body)
        wall = JoinWall(wall, whole.Moved, cavity.Moved);
      if (wall.IsNull() || PartsOfKind(wall, TopAbs_SOLID).empty() || HasFreeEdges(wall) || !BRepCheck_Analyzer(wall).IsValid())
        return;
      std::vector<Creation> creations = CollectCreations(whole.Moved, 0, whole.Body);
      const std::vector<Creation> more = CollectCreations(cavity.Moved, 0, cavity.Body);
      creations.insert(creations.end(), more.begin(), more.end());
      hollowed = ImportCreated(GetFactory(), wall, creations, made);
    });
    if (!hollowed || isJudged) return hollowed;
    ZorTemporary<ZorBody> judged(hollowed);
    const ZorSkinJudge judge(*_Body, ZorAskedOffset{valueOf(true), valueOf(false), openings, removed});
    wrong = judge.FindFacesToBlame(*hollowed, true);
    return wrong.Size() > 0 ? nullptr : judged.release();
  };
  const MovedFacesResult unmoved = whole.Moved;  // hollowing follows its faces
  ZorBody* result = hollow();
  if (!result) {
    const FaceValue ways = [&](const ZorFace* iFace) {
      return openings.Locate(const_cast<ZorFace*>(iFace)) ? 0 : valueOf(false)(iFace);
    };
    const ZorListPtr<ZorFace> hindered = FindHinderedFaces(*_Body, ways, true);
    if (hindered.Size() == 0 && !_UnregularizedBody)
      if (const std::optional<Side> raised = MoveRaised(inner, valueOf(false), thickness)) {
        whole.Moved = unmoved;
        cavity = *raised;
        result = hollow();
      }
    if (!result)
      Refuse(inner, wrong.Size() > 0 ? wrong : openings.Size() > 0 ? openings : _Body->GetCells<ZorFace>(), 0, hindered);
  }
  if (GetJournal()) made->Duplicate(GetJournal(), 1);
  ReportGoneFaces(*made);
  SetResult(result);
  return 1;
}
