/*
 * Drafts chosen faces of a body, either in the body itself or, once an automatic context is set,
 * as a separate skin of strips. RunOperator picks the way. Both ways walk the domains through
 * VisitAngles, which checks them and hands over a face list with its angle in radians. Failures of
 * the engine come back as errors that name cells of the body. Domains, context, healer and modes
 * are read during the run, so they must be set before it. Gaps between flat ends are closed last,
 * on the imported result.
 */
#include "lean/ZorDynSolidDraftQel.h"

#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <GProp_GProps.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <cmath>
#include <cstdio>

#include "cut/ZorGenericHealing.h"
#include "engine/ZorShapeImport.h"
#include "engine/ZorShapeParts.h"
#include "judge/ZorSkinJudge.h"
#include "lean/DraftRibbon.h"
#include "lean/DraftedBody.h"
#include "lean/ZorAutomaticDraftContext.h"
#include "round/FilletRibbons.h"
#include "round/NewCells.h"
#include "search/ZorBodySearch.h"
#include "search/ZorTopPropagationFace.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorTopTools.h"

ZorImplementClass(ZorDynSolidDraftQel, 1, ZorExtTopOperator, "ZorNull");

ZorDynSolidDraftQel::ZorDynSolidDraftQel(ZorGeoFactory*, ZorTopData* iTopData, ZorBody* iBody, ZorDynDraftType iType,
                                         ZorDynFillFunction iFillFunction, ZorDynFilletCreator iFilletCreator,
                                         ZorDynGapFillFunction iGapFillFunction)
    : _Body(iBody),
      _Type(iType),
      _FillFunction(iFillFunction),
      _FilletCreator(iFilletCreator),
      _GapFillFunction(iGapFillFunction),
      _HealerJournal(
          ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData ? iTopData->GetSoftwareConfiguration() : nullptr))) {
}
ZorDynSolidDraftQel::~ZorDynSolidDraftQel() = default;

namespace {

// In radians. Angles must keep this distance from 0 and from 90 degrees, as the tangent vanishes
// at one end and has no bound at the other.
constexpr double LeastAngle = 1e-6;

// Checks while it walks, so a fault in a later domain is raised after the earlier ones have been
// visited. DraftBody makes a full pass for the steepest angle first, so there a fault shows before
// anything is drafted.
template <class Visit>
void VisitAngles(const ZorListPtr<ZorDynDraftDomain>& iDomains, const Visit& iVisit) {
  for (const ZorDynDraftDomain* domain : iDomains) {
    if (!domain || domain->GetPullingDirection().Norm() == 0 || domain->GetRibbons().Size() == 0)
      ZorRaise(ZorErrors::TopOpInNull);
    for (const ZorDynDraftRibbon* ribbon : domain->GetRibbons()) {
      if (!ribbon || ribbon->GetAngles().Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
      for (const ZorDynDraftAngle* angle : ribbon->GetAngles()) {
        if (!angle || angle->GetFaces().Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
        const double radians = angle->GetDegrees() * ZorPI / 180;
        // The negated form also refuses NaN, for which both comparisons are false. 3 degrees
        // become 0.0524 and pass; 0, 90 and negative angles raise.
        if (!(radians > LeastAngle && radians < ZorPI / 2 - LeastAngle)) {
          char asked[64];
          std::snprintf(asked, sizeof asked, "a draft angle of %g degrees", angle->GetDegrees());
          ZorRaise(ZorErrors::TopOpIntInvalidInput, asked);
        }
        iVisit(*domain, *ribbon, angle->GetFaces(), radians);
      }
    }
  }
}

// The map finds a face whatever its orientation, and index 0 means absent. So a null face and a
// face of another body end in the same error.
std::vector<TopoDS_Face> FacesOf(const ZorListPtr<ZorFace>& iFaces, const TopTools_IndexedMapOfShape& iAll) {
  std::vector<TopoDS_Face> faces;
  for (const ZorFace* face : iFaces) {
    const int index = face ? iAll.FindIndex(ShapeOf(face)) : 0;
    if (index == 0) ZorRaise(ZorErrors::TopOpInNull);
    faces.push_back(TopoDS::Face(iAll(index)));  // with its orientation in the body
  }
  return faces;
}

// Looks for the failing shape among the faces, edges and vertices of the body. If none matches, or
// the failure names no shape, all faces of the request are blamed, so that the error has cells to
// show.
[[noreturn]] void RaiseFor(const DraftFailure& iFailure, const ZorBody* iBody, const ZorListPtr<ZorFace>& iFaces) {
  ZorListPtr<ZorCell> cells;
  for (const int dimension : {2, 1, 0})
    for (ZorCell* cell : iBody->GetCells(dimension))
      if (!iFailure.Blamed.IsNull() && ShapeOf(cell).IsSame(iFailure.Blamed)) cells.Append(cell);
  if (cells.Size() == 0) cells = iFaces;
  ZorRaiseForCells(ZorErrors::TopOpIntAllGeo, cells, {"draft", iFailure.Reason});
}

}  // namespace

int ZorDynSolidDraftQel::RunOperator() {
  if (!_Body || _Domains.Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
  ZorBody* result = nullptr;
  CallEngine("draft", [&] { result = _Context ? MakeRibbon() : DraftBody(); });
  // Entries of an earlier run must go before the healer works, or the copy below would hand them
  // to the caller's journal again.
  _HealerJournal->ClearFrom(_HealerJournal->Next(nullptr));
  SetResult(ZorHealBody(_Healer.get(), result));
  // The import inside MakeRibbon or DraftBody was given this same journal, so the healer's entries
  // follow those of the draft.
  if (ZorQelJournalList* const journal = GetTopData()->GetJournal()) _HealerJournal->Duplicate(journal, 1);
  return 0;
}

ZorBody* ZorDynSolidDraftQel::MakeRibbon() {
  // Negated for NaN, too: a height that is zero, negative or no number is refused before any strip
  // is built.
  if (!(_Context->GetDraftSkinHeight() > 0))
    ZorRaiseWithFigures(ZorErrors::TopOpInTooSmallLength, {_Context->GetDraftSkinHeight()});
  const TopoDS_Shape& body = ShapeOf(_Body);
  TopTools_IndexedMapOfShape all;
  TopExp::MapShapes(body, TopAbs_FACE, all);
  BRep_Builder make;
  TopoDS_Compound shells;
  make.MakeCompound(shells);
  std::vector<CellOrigin> origins;
  VisitAngles(_Domains, [&](const ZorDynDraftDomain& iDomain, const ZorDynDraftRibbon&, const ZorListPtr<ZorFace>& iFaces,
                            double iAngle) {
    const DraftWay way(ToEngine(iDomain.GetPullingDirection()), iAngle, _Context->IsAdding());
    // The limit for the rim starts a thousandth of a radian above the draft's own angle. The
    // stopping angle below can raise it but not lower it.
    DraftRibbonRequest request{body, FacesOf(iFaces, all), {}, way, _Context->GetDraftSkinHeight(), iAngle + 1e-3, {}, {}, {}};
    if (iDomain.GetType() == ZorDynDraftDomain::Neutral) {
      const ZorBody* const neutral = iDomain.GetNeutral();
      // Candidates are the faces of the neutral body or, without one, of the drafted body. Those
      // to be drafted themselves and those that aren't faces of this body drop out; if none is
      // left, there is nothing to start from and the run fails.
      for (ZorFace* face : neutral ? neutral->GetCells<ZorFace>() : _Body->GetCells<ZorFace>())
        if (iFaces.Locate(face) == 0 && all.Contains(ShapeOf(face))) request.Neutral.push_back(TopoDS::Face(ShapeOf(face)));
      if (request.Neutral.empty()) ZorRaise(ZorErrors::TopOpInNull);
    }
    if (_Context->IsStoppedBeforeCriticalPoint())
      request.SteepestRim = std::max(request.SteepestRim, _Context->GetCriticalPointStoppingAngle() * ZorPI / 180);
    if (const auto& start = _Context->GetRibbonStartPoint()) request.Start = ToEngine(start->Position);
    if (const auto& end = _Context->GetRibbonEndPoint()) request.End = ToEngine(end->Position);
    if (const auto& inner = _Context->GetRibbonInnerPoint()) request.Inner = ToEngine(*inner);
    try {
      const DraftRibbon ribbon = MakeDraftRibbon(request);
      make.Add(shells, ribbon.Shape);
      for (const DraftRibbon::Strip& strip : ribbon.Strips) {
        std::vector<ZorCell*> supports;
        for (const TopoDS_Face& support : strip.Supports) supports.push_back(FindFaceOf(_Body, support));
        // The strip and its other edges are traced to the first support, the upper edge to all of
        // them. A strip must therefore come with at least one support.
        origins.push_back({strip.Face, {supports[0]}});
        origins.push_back({strip.Upper, supports});
        for (const TopoDS_Edge& edge : EdgesIn(strip.Face))
          if (!edge.IsSame(strip.Upper)) origins.push_back({edge, {supports[0]}});
      }
    } catch (const DraftFailure& failure) {
      RaiseFor(failure, _Body, iFaces);
    }
  });
  // The strips of all domains were gathered in one compound, so several domains still give a
  // single body.
  return ImportNewCells(GetFactory(), shells, origins, GetTopData()->GetJournal());
}

ZorBody* ZorDynSolidDraftQel::DraftBody() {
  const ZorMathBox box = _Body->GetBoundingBox();
  double steepest = 0;
  VisitAngles(_Domains, [&](const auto&, const auto&, const auto&, double iAngle) { steepest = std::max(steepest, iAngle); });
  // The judge is told how far the skin may move: twice the diagonal of the box times the tangent
  // of the steepest angle. A diagonal of 100 and 3 degrees give about 10.5.
  const ZorSkinJudge judge(*_Body, ZorAskedMove{box.GetLow().DistanceTo(box.GetHigh()) * 2 * std::tan(steepest)});
  // Each trial shape becomes a body just for this check. One that can't be imported counts as
  // unsound.
  const auto isSound = [&](const TopoDS_Shape& iShape) {
    const ZorTemporary<ZorBody> drafted(ImportMade(GetFactory(), iShape));
    return drafted && judge.IsSound(*drafted);
  };
  // Mode 0 passes no offset at all, which is not the same as an offset of 0. For other modes a
  // negative offset counts as 0, so -2 ends the walls right at the tip.
  DraftedBody drafted(ShapeOf(_Body), isSound, _UntwistMode == 0 ? std::nullopt : std::optional(std::max(0.0, _UntwistOffset)));
  // Propagation in the first ribbon has to know the faces that later ribbons name, so they are
  // gathered in a pass of their own before any draft.
  TopTools_MapOfShape named;
  VisitAngles(_Domains, [&](const auto&, const auto&, const ZorListPtr<ZorFace>& iFaces, double) {
    for (const ZorFace* face : iFaces)
      if (face) named.Add(ShapeOf(face));
  });
  VisitAngles(_Domains, [&](const ZorDynDraftDomain& iDomain, const ZorDynDraftRibbon& iRibbon, const ZorListPtr<ZorFace>& iFaces,
                            double iAngle) {
    TopTools_IndexedMapOfShape all;
    TopExp::MapShapes(ShapeOf(_Body), TopAbs_FACE, all);
    const gp_Dir pull(ToEngine(iDomain.GetPullingDirection()));
    std::vector<TopoDS_Face> faces = FacesOf(iFaces, all);
    // Unlike in MakeRibbon, the drafted body doesn't stand in here for a neutral one that wasn't
    // given.
    if (iDomain.GetType() == ZorDynDraftDomain::Neutral && !iDomain.GetNeutral()) ZorRaise(ZorErrors::TopOpInNull);
    if (iRibbon.GetPropagation() == 1) faces = FindSmoothWalls(ShapeOf(_Body), faces, named, pull, iAngle);
    try {
      // All visits draft the same object, whose shape is taken once after the last of them. A
      // draft from a reflect line may do without a neutral body and then gets a null shape.
      if (iDomain.GetType() == ZorDynDraftDomain::Neutral)
        drafted.DraftFromNeutral(faces, ShapeOf(iDomain.GetNeutral()), pull, iAngle);
      else
        drafted.DraftFromReflectLine(faces, pull, iAngle, iDomain.GetNeutral() ? ShapeOf(iDomain.GetNeutral()) : TopoDS_Shape());
    } catch (const DraftFailure& failure) {
      RaiseFor(failure, _Body, iFaces);
    }
  });
  _TwistZones = drafted.GetTwists();
  ResultExpectation expectation;
  expectation.Dimension = 3;
  expectation.ClosedShells = true;
  ZorBody* const result = ImportResult(GetFactory(), drafted.GetShape(), {_Body}, {AnswerFrom(drafted.GetImages()), {}},
                                       expectation, GetTopData()->GetJournal());
  if (_GapFillMode == 0 || !_GapFillFunction) return result;
  ZorListPtr<ZorFace> caps;
  // The flat ends are shapes of the engine, but FillGaps needs faces of the imported result. The
  // cell nearest to the centre of an end links the two; where that is an edge or a vertex, the end
  // is passed over.
  for (const TopoDS_Shape& end : drafted.GetFlatEnds()) {
    GProp_GProps properties;
    BRepGProp::SurfaceProperties(end, properties);
    const ZorBodyPlace place = ZorFindNearestOnBody(result, FromEngine(properties.CentreOfMass()));
    if (auto* const cap = dynamic_cast<ZorFace*>(place.Cell)) caps.Append(cap);
  }
  // The first reflect domain with a neutral body supplies the parting for all gaps. Without such a
  // domain the gaps stay open.
  for (const ZorDynDraftDomain* const domain : _Domains)
    if (domain->GetType() == ZorDynDraftDomain::Reflect && domain->GetNeutral())
      return FillGaps(result, caps, domain->GetNeutral());
  return result;
}

namespace {

// A gap lies between caps that look at each other over faces that go on smoothly.
bool IsGapBetween(ZorFace* iFirst, ZorFace* iSecond, ZorBody* iBody) {
  const auto middleOf = [](const ZorFace* iFace) { return iFace->GetSurface()->EvalPoint(iFace->GetInsideParam()); };
  const ZorMathVector way = middleOf(iSecond) - middleOf(iFirst);
  const auto looksAlong = [&](const ZorFace* iFace, double iSign) {  // normals point into the matter
    ZorMathDirection normal;
    short side = 1;
    ZorTopTools::GetShell(iBody, iFace, &side);
    // Take caps at x = 0 and x = 10, so that the way is (10, 0, 0), both with side 1. The first
    // looks at the second if its inward normal is -x: the product is -10 and passes. The second
    // needs +x: 10 times its sign of -1 is -10, too.
    return iFace->GetNormal(iFace->GetInsideParam(), normal) && (normal * way) * double(side) * iSign < 0;
  };
  if (!looksAlong(iFirst, 1) || !looksAlong(iSecond, -1)) return false;
  const auto neighboursOf = [&](const ZorFace* iFace) {
    ZorListPtr<ZorFace> neighbours;
    for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(iFace))
      neighbours.Append(ZorTopTools::GetBorderedFaces(edge, iBody));
    neighbours.RemoveDuplicates();
    // Each border edge of the cap also reports the cap itself, which is no neighbour.
    neighbours.Remove(const_cast<ZorFace*>(iFace));
    return neighbours;
  };
  ZorTopData topData;
  // The search starts from all neighbours of the first cap at once. A single neighbour of the
  // second cap among the faces it reaches is enough for a gap.
  const std::unique_ptr<ZorTopPropagationFace> between(
      ZorCreatePropagationFace(iBody->GetFactory(), &topData, iBody, neighboursOf(iFirst)));
  between->Run();
  const ZorListPtr<ZorFace> reached = between->GetFaces();
  return std::ranges::any_of(neighboursOf(iSecond), [&](ZorFace* iFace) { return reached.Locate(iFace) > 0; });
}

}  // namespace

// One that can't be filled stays.
ZorBody* ZorDynSolidDraftQel::FillGaps(ZorBody* iDrafted, ZorListPtr<ZorFace> iCaps, ZorBody* iParting) {
  ZorBody* body = iDrafted;
  for (int i = 1; i <= iCaps.Size(); i++)
    for (int k = i + 1; k <= iCaps.Size(); k++) {
      // Every filling gives a new body, so caps are looked up anew for each pair. If filling
      // between caps 1 and 2 has used up both, the pairs 1-3 and 2-3 are skipped.
      if (!body->Contains(iCaps[i]) || !body->Contains(iCaps[k]) || !IsGapBetween(iCaps[i], iCaps[k], body)) continue;
      ZorTopData topData = *GetTopData();
      ZorBody* const filled = _GapFillFunction(GetFactory(), &topData, body, iParting, iCaps[i], iCaps[k]);
      if (!filled) continue;
      // The replaced body is given up here, even the one that was passed in, so the caller must go
      // on with the returned pointer.
      const ZorTemporary<ZorBody> before(body);
      body = filled;
    }
  return body;
}
