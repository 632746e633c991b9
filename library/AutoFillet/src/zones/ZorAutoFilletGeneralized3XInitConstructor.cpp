/*
 * Finds where two neighbouring fillet strips should end at a corner, for the pairs of strip ends
 * of a hard zone init. For a pair of bitangent ends, a ball touching both outer supports and the
 * shared one is solved from the strip ends, and its contacts become corner places. Pairs left over
 * can get setback distances instead when the automatic setback switch is active. Both ways feed
 * the same CornerPlaces, with setback places chained after those of the ball, and Build creates
 * the vertices from them at the end.
 */
#include "AutoFillet/ZorAutoFilletGeneralized3XInitConstructor.h"

#include <cmath>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZoneInit.h"
#include "CornerTools.h"
#include "cut/ZorTopologicalOperator.h"
#include "round/ZorConnectSphereReconverge.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

using Generalized3XInitConstructor = ZorAutoFilletGeneralized3XInitConstructor;

const char* Generalized3XInitConstructor::GetClassNameW() const { return "ZorAutoFilletGeneralized3XInitConstructor"; }

void Generalized3XInitConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  ZorAutoBaseHardZoneInit* const init = GetInit();
  if (!init) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  const ZorListPtrZorAutoBaseLinearZoneInit& ends = init->GetLinearZoneInits();
  const ZorListPtrZorAutoBasePolyLineExtractTrack& tracks = init->GetPairTracks();
  if (tracks.Locate(nullptr)) return ZorQelnull();
  CornerPlaces places;
  std::vector<int> unsolved;
  bool areAllSolved = true;
  for (int pair = 1; pair <= tracks.Size(); ++pair) {
    // The lists count from 1 and a pair owns two neighbouring ends: pair 1 has ends 1 and 2, pair
    // 2 has ends 3 and 4.
    ZorAutoFilletBitangentLinearZoneInit* const first = ends[2 * pair - 1]->AsBitangentLinearZoneInit();
    ZorAutoFilletBitangentLinearZoneInit* const second = ends[2 * pair]->AsBitangentLinearZoneInit();
    Candidates contacts;
    if (first && second && ComputeSphereContexts(context, first, second, contacts) == S_OK &&
        FilterCornerCandidates(context, first, second, tracks[pair], contacts) == S_OK) {
      ChainBoundaryCurves3(first, second, contacts, places);
      continue;
    }
    unsolved.push_back(pair);
    // A pair with an end that isn't bitangent doesn't count as a failure here, but it stays in the
    // list so that the setback can try it.
    if (first && second) areAllSolved = false;
  }
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_AutomaticSetback)) {
    // The verdict starts afresh, because each unsolved pair gets a second chance and a setback
    // that works makes up for the failed ball.
    areAllSolved = true;
    for (const int pair : unsolved) {
      SetbackPlaces setbacks;
      if (ComputeSetbackContexts(ends[2 * pair - 1], ends[2 * pair], setbacks) == S_OK)
        ChainBoundaryCurves2(ends[2 * pair - 1], ends[2 * pair], setbacks, places);
      else
        areAllSolved = false;
    }
  }
  if (areAllSolved) init->SetAllPairsSolved(true);
  // Vertices are created even when some pairs stay unsolved; the object counts as built just when
  // this call succeeds.
  if (CreateCornerVertices(init, context, places.Contexts, places.Vertices, places.Indices)) SetBuilt();
}

HRESULT Generalized3XInitConstructor::ComputeSphereContexts(ZorAutoBaseThreadContext* iContext,
                                                            ZorAutoFilletBitangentLinearZoneInit* iFirst,
                                                            ZorAutoFilletBitangentLinearZoneInit* iSecond,
                                                            Candidates& oPlaces) const {
  const auto findStrip = [](const ZorAutoFilletBitangentLinearZoneInit* init) -> std::optional<Strip> {
    ZorAutoBasePolyPoint *first = nullptr, *second = nullptr;
    if (init->GetEndPoints(first, second) != S_OK) return {};
    // The radius starts at -1 so that a value left unset fails the test for a positive radius in
    // ReconvergeSphere.
    Strip strip{GetFirstUVWContext(first), GetFirstUVWContext(second), -1, 0};
    if (!strip.First || !strip.Second) return {};
    init->GetRadiusAndOrientation(strip.Radius, strip.Orientation);
    return strip;
  };
  const std::optional<Strip> first = findStrip(iFirst), second = findStrip(iSecond);
  // Up to three moves onto a neighbouring face, so at most four ball computations: with 3, 2, 1
  // and 0 steps left.
  constexpr int mostSteps = 3;
  return first && second ? ReconvergeSphere(iContext, *first, *second, oPlaces, mostSteps) : E_FAIL;
}

// What lies beyond the face over a smooth edge: the nearest place on the others of its support.
static std::optional<ZorAutoBaseUVContext> FindBeyond(ZorAutoBaseThreadContext* iContext, const ZorAutoBaseUVContext& iStart,
                                                      const ZorSurParam& iParam) {
  ZorAutoBasePolyLineSupport* const support = ZorAutoBasePolyLineSupport::GetFromFace(iStart.GetFace());
  const ZorBody* const body = support && support->GetFaces().Size() > 1 ? support->GetBody(iContext) : nullptr;
  short before = 0, after = 0;
  if (!body || !ZorTopTools::GetShell(body, iStart.GetFace(), &before)) return {};
  // The parameter may lie outside the start face, so the point comes from the geometry below it,
  // and the search on the body tells which face is nearest.
  const ZorBodyPlace nearest = ZorFindNearestOnBody(body, iStart.GetGeometry()->EvalPoint(iParam));
  auto* const face = dynamic_cast<ZorFace*>(nearest.Cell);
  if (!face || face == iStart.GetFace() || !ZorTopTools::GetShell(body, face, &after)) return {};
  // The sign follows the orientations of both faces in the shell: with 1 before and -1 after, the
  // start's orientation is reversed, so the ball stays on the same side of the skin.
  return ZorAutoBaseUVContext(nearest.SurfaceParam.U, nearest.SurfaceParam.V, face, iStart.GetOrientation() * before * after);
}

// The first strip ends on the shared support with its second place, the second strip with its first one.
HRESULT Generalized3XInitConstructor::ReconvergeSphere(ZorAutoBaseThreadContext* iContext, const Strip& iFirst,
                                                       const Strip& iSecond, Candidates& oPlaces, int iMostSteps) const {
  oPlaces = {};
  const BallSupport outerFirst(*iFirst.First, iFirst.Orientation), innerFirst(*iFirst.Second, iFirst.Orientation);
  const BallSupport innerSecond(*iSecond.First, iSecond.Orientation), outerSecond(*iSecond.Second, iSecond.Orientation);
  for (const BallSupport* const support : {&outerFirst, &innerFirst, &innerSecond, &outerSecond})
    if (!support->IsGood) return E_FAIL;
  // The inner places must share one surface, as the ball touches it once for both strips. The
  // outer ones must differ, or there would be no three separate contacts.
  if (innerFirst.Surface != innerSecond.Surface || outerFirst.Surface == outerSecond.Surface) return E_FAIL;
  if (!(iFirst.Radius > 0) || !(iSecond.Radius > 0)) return E_FAIL;

  const ZorSurParam low = innerFirst.Surface->GetLimits().GetLow(), turns = GetTurns(innerFirst.Surface);
  // The strips may end at different places on the shared surface, so the solver starts from a mean
  // of the two.
  const ZorSurParam middle{FindMeanParam({innerFirst.Param.U, innerSecond.Param.U}, low.U, turns.U),
                           FindMeanParam({innerFirst.Param.V, innerSecond.Param.V}, low.V, turns.V)};
  ZorGeoFactory* const factory = iContext->GetFactory();
  const ZorConstantFilletTool firstTool(iFirst.Radius), secondTool(iSecond.Radius);
  // The supports go in as first outer, shared, second outer, and GetParam numbers the contacts 1,
  // 2 and 3 in that order. Each strip has its own tool, so the two radii may differ.
  ZorConnectSphereReconverge ball(factory, nullptr, outerFirst.Surface, outerFirst.Sign, outerFirst.Limits, outerFirst.Param,
                                  &firstTool, innerFirst.Surface, innerFirst.Sign, innerSecond.Sign, innerFirst.Limits, middle,
                                  outerSecond.Surface, outerSecond.Sign, outerSecond.Limits, outerSecond.Param, &secondTool,
                                  true);
  ball.SetSolverMode(false);
  {
    const ZorAutoOpCall call("ZorConnectSphereReconverge");
    ball.Run();
  }
  if (ball.GetDiagnostic() == 0) return E_FAIL;

  ZorTopData topData(Oracle()->SoftwareConfiguration());
  ZorTopologicalOperator positions(factory, &topData);
  const auto findPlace = [&](int contact, const ZorAutoBaseUVContext& start) -> std::optional<ZorAutoBaseUVContext> {
    const ZorSurParam param = ball.GetParam(contact);
    // A contact outside the start's face counts as no place, though the ball itself has been
    // found.
    if (positions.CalculatePosition(start.GetFace(), param) == 1) return {};
    return ZorAutoBaseUVContext(param.U, param.V, start.GetFace(), start.GetOrientation());
  };
  auto& [ofFirst, ofSecond, between] = oPlaces;
  between = findPlace(2, *iFirst.Second);
  // The contact on the shared support is indispensable. A missing outer one still gives S_OK with
  // an empty entry, so callers have to test the entries.
  if (!between) return E_FAIL;
  ofFirst = findPlace(1, *iFirst.First);
  ofSecond = findPlace(3, *iSecond.Second);
  if ((ofFirst && ofSecond) || iMostSteps == 0) return S_OK;
  std::optional<ZorAutoBaseUVContext> nextFirst, nextSecond;
  if (!ofFirst) nextFirst = FindBeyond(iContext, *iFirst.First, ball.GetParam(1));
  if (!ofSecond) nextSecond = FindBeyond(iContext, *iSecond.Second, ball.GetParam(3));
  if (!nextFirst && !nextSecond) return S_OK;
  Strip first = iFirst, second = iSecond;
  // The copied strips point at local contexts, which last until the nested call returns. A side
  // that already has its place keeps its start.
  if (nextFirst) first.First = &*nextFirst;
  if (nextSecond) second.Second = &*nextSecond;
  Candidates next;
  // The moved ball replaces this one just when both outer contacts lie on their faces. Otherwise
  // the partial result stays, and a failed retry isn't an error.
  if (ReconvergeSphere(iContext, first, second, next, iMostSteps - 1) == S_OK && next[0] && next[1]) oPlaces = next;
  return S_OK;
}

namespace {

// Where one of the two strips ends, on the support between them.
struct StripEnd {
  const ZorAutoBasePolyLineExtract* Extract = nullptr;
  ZorAutoBasePolyPoint* Point = nullptr;
  // WantsPlace says whether this end needs a place of its own. The Has flags tell which values may
  // be read, since a missing value doesn't make Find fail.
  bool WantsPlace = true, HasRadius = false, HasAngle = false, HasGap = false, HasTangent = false;
  double Radius = 0, Angle = 0, Gap = 0;
  ZorMathPoint Place;
  ZorMathVector Away, Tangent;  // away from the fillet, and along the track

  // The track runs to this end (1) or begins here (-1).
  bool Find(const ZorAutoBaseLinearZoneInit& iInit, int iDirection) {
    const int end = iInit.GetEnd();
    ZorAutoBasePolyLineExtractCouple* const couple = iInit.GetLinearZone() ? iInit.GetLinearZone()->GetExtractCouple() : nullptr;
    // The side on the shared support depends on both end and direction: with GetEnd() at 1, the
    // first strip takes extract 1 and the second strip extract -1.
    Extract = couple ? couple->GetExtract(iDirection * end) : nullptr;
    if (!Extract) {
      ZorQelnull();
      return false;
    }
    WantsPlace = couple->IsPlainCouple();
    HasRadius = couple->GetRadius(end, Radius);
    HasAngle = couple->ComputeEndAngle(end, Angle);
    HasGap = couple->GetEndGap(end, Gap);
    Point = Extract->GetExtremity(iDirection);
    if (!Point) return false;
    Point->GetPoint(Place);
    Point->ComputeFilletSideDirection(Away);
    Away = -Away;
    HasTangent = Point->ComputeTangentDirection(Tangent);
    return true;
  }
  // Height of the arc over its chord, with the angle in radians: radius 10 and a quarter turn give
  // (1 - 0.707) * 10, about 2.93.
  double GetSagitta() const { return (1 - std::cos(Angle / 2)) * Radius; }
};

}  // namespace

// How far both strips have to stay back so that they don't run into each other.
HRESULT Generalized3XInitConstructor::ComputeSetbackContexts(const ZorAutoBaseLinearZoneInit* iFirst,
                                                             const ZorAutoBaseLinearZoneInit* iSecond,
                                                             SetbackPlaces& oPlaces) const {
  // Three tests propose distances: strips that cross, ends too close for their gaps and, if
  // neither applied, ends that meet nearly head on. For each strip the largest proposal counts.
  StripEnd first, second;
  if (!first.Find(*iFirst, 1) || !second.Find(*iSecond, -1) || !first.HasRadius || !second.HasRadius) return E_FAIL;
  const ZorMathVector way = second.Place - first.Place;
  const bool haveTangents = first.HasTangent && second.HasTangent;
  double ofFirst = 0, ofSecond = 0;
  bool isSet = false;
  const auto stayBack = [&](double firstDistance, double secondDistance) {
    ofFirst = std::max(ofFirst, firstDistance);
    ofSecond = std::max(ofSecond, secondDistance);
    isSet = true;
  };

  if (first.HasAngle && second.HasAngle && haveTangents && (way * first.Away > 0 || -(way * second.Away) > 0)) {
    const double offset = std::max(first.GetSagitta(), second.GetSagitta());
    const ZorMathPoint firstMoved = first.Place + offset * first.Away, secondMoved = second.Place + offset * second.Away;
    // Both ends were pushed out by the larger sagitta; if that makes them pass each other, the
    // strips cross. Ends 4 apart that face each other and move by 3 land at 3 and 1, so the
    // product is negative.
    if ((secondMoved - firstMoved) * way < 0) {
      stayBack(std::abs((secondMoved - first.Place) * first.Tangent), std::abs((firstMoved - second.Place) * second.Tangent));
      Trace("#t : strips cross at #o", ZorListPtr<ZorTopRibObject>(GetInit()));
    }
  }
  if (first.HasGap && second.HasGap) {
    const double cosine = std::cos(first.Away.GetAngleTo(second.Away) / 2);
    // Gaps of 6 and 9 with parallel directions give 1 * 9 / 3 = 3, so ends 2 apart stay back 1.5
    // each. With opposite directions the cosine is 0 and the test doesn't apply.
    const double least = cosine * cosine * std::max(first.Gap, second.Gap) / 3;
    if (way.Norm() < least) stayBack(least / 2, least / 2);
  }
  if (!isSet && first.WantsPlace != second.WantsPlace && haveTangents &&
      Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R19SP1) &&
      way.Norm() <= 20 * Oracle()->RetrieveThreadContext()->GetFactory()->GetResolution()) {
    const ZorMathDirection before = first.Tangent, after = second.Tangent;
    if (std::abs(before * after + 1) <= 0.01) {  // nearly opposite
      const double sine = std::abs(std::sin(before.GetAngleTo(-after)));
      // Ends 0.01 apart with a sine of 0.1 give a reach of 0.1 and a setback of 0.2. Within the
      // angular tolerance the division is avoided and the reach is 0, which still counts as set.
      const double reach = sine > Oracle()->Tolerance().Angle() ? way.Norm() / sine : 0;
      stayBack(2 * reach, 2 * reach);
    }
  }

  oPlaces = {};
  if (isSet && first.WantsPlace) oPlaces[0] = first.Extract->CreateUVContextAtDistance(1, ofFirst);
  if (isSet && second.WantsPlace) oPlaces[1] = second.Extract->CreateUVContextAtDistance(-1, ofSecond);
  // A wanted place that is missing, because no test applied or the extract gave none, fails the
  // pair, and a half result is cleared. If neither end wants a place, the pair succeeds with both
  // entries empty.
  if ((!first.WantsPlace || oPlaces[0]) && (!second.WantsPlace || oPlaces[1])) return S_OK;
  oPlaces = {};
  return E_FAIL;
}
