/*
 * Finds corner places by crossing the borders of two fillets instead of solving a ball. For a pair
 * of bitangent ends, the borders on the shared support become wire bodies and are intersected. The
 * crossing gives the place on that support and is carried across each fillet surface to give the
 * places on the outer supports. ComputeCornerContexts drives these steps, and Build chains the
 * places and creates the vertices. One pair that can't be solved fails the whole construction, and
 * CreateUnleashedConstructor supplies a ball-based constructor for the same init.
 */
#include "AutoFillet/ZorAutoFilletIntersectionInitConstructor.h"

#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZoneInit.h"
#include "AutoFillet/ZorAutoFilletGeneralized3XInitConstructor.h"
#include "AutoFillet/ZorAutoFilletRibbon.h"
#include "CornerTools.h"
#include "cut/ZorHybIntersect.h"
#include "cut/ZorTopologicalOperator.h"
#include "persistent/ZorTopJournalSpy.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

using IntersectionInitConstructor = ZorAutoFilletIntersectionInitConstructor;

const char* IntersectionInitConstructor::GetClassNameW() const { return "ZorAutoFilletIntersectionInitConstructor"; }
ZorAutoBaseConstructor* IntersectionInitConstructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) {
  ZorQelOutput::GetOut() << "ZorAutoFillet3XReconvergerConstructor: degrade in 3 generalized reconverger\n";
  auto* const constructor = new ZorAutoFilletGeneralized3XInitConstructor(Oracle());
  constructor->SetBuildableObject(GetInit());
  return constructor;
}

void IntersectionInitConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  ZorAutoBaseHardZoneInit* const init = GetInit();
  if (!init) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  CornerPlaces places;
  for (int pair = 1; pair <= init->GetPairTracks().Size(); ++pair) {
    ZorAutoBaseLinearZoneInit *const first = init->GetLinearZoneInits()[2 * pair - 1], *const second =
                                                                                           init->GetLinearZoneInits()[2 * pair];
    // Pairs with an end that isn't bitangent are passed over, and they don't keep the init from
    // being marked as solved below.
    if (!first->AsBitangentLinearZoneInit() || !second->AsBitangentLinearZoneInit()) continue;
    Candidates contacts;
    // This comes before the vertices are created, so places gathered from earlier pairs are simply
    // dropped with the local list.
    if (ComputeCornerContexts(context, ioCellsJournal, first, second, contacts) != S_OK) return SetFailure();
    ChainBoundaryCurves3(first, second, contacts, places);
  }
  init->SetAllPairsSolved(true);
  if (CreateCornerVertices(init, context, places.Contexts, places.Vertices, places.Indices)) SetBuilt();
}

std::optional<IntersectionInitConstructor::Crossing> IntersectionInitConstructor::Intersect(
    ZorAutoBaseThreadContext* iContext, ZorBody* iFirst, ZorBody* iSecond, const ZorMathPoint (&iNear)[2]) const {
  ZorSoftwareConfiguration* const configuration = Oracle()->GetSoftwareConfiguration();
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
  ZorTopData topData(configuration, journal);
  ZorTemporary<ZorBody> common;
  try {
    const std::unique_ptr<ZorHybIntersect> intersect(ZorCreateTopIntersect(iContext->GetFactory(), &topData, iFirst, iSecond));
    intersect->Run();
    common.reset(intersect->GetResult());
  } catch (ZorXHContext& caught) {
    // An error leaves common empty, which ends in the same empty result as borders that don't
    // meet.
    AutoFilletTrace(caught.what());
  }
  const ZorListPtr<ZorVertex> vertices = common ? common->GetCells<ZorVertex>() : ZorListPtr<ZorVertex>();
  // The search below dereferences what min_element finds, so the list mustn't be empty.
  if (vertices.Size() == 0) return {};
  const auto findNearest = [&](const ZorMathPoint& place) {
    return *std::ranges::min_element(vertices, {},
                                     [&](const ZorVertex* vertex) { return vertex->GetMathPoint().DistanceTo(place); });
  };
  const ZorVertex* const vertex = findNearest(iNear[0]);
  // Both fillet ends must agree on the nearest crossing, or it is unclear which one is the corner.
  // With crossings at 1 and 9 on a line, ends at 0 and 3 agree on 1, while ends at 0 and 10
  // disagree and give nothing.
  if (vertex != findNearest(iNear[1])) return {};
  ZorTopJournalSpy spy(configuration);
  // Dimension 1 asks the journal for the edges that met at the vertex. The place finders need them
  // to get back to the pieces of each border.
  spy.SetLookedUpDimension(1);
  Crossing crossing{vertex->GetMathPoint(), {}};
  spy.SpyCellParents(journal, vertex, crossing.Edges);
  return crossing;
}

// The first face that holds it.
IntersectionInitConstructor::Place IntersectionInitConstructor::FindPlace(ZorAutoBaseThreadContext* iContext,
                                                                          const ZorMathPoint& iPoint,
                                                                          const ZorPersistentFace* iFace,
                                                                          const ZorPersistentBody* iBody) const {
  if (!iBody) {
    ZorQelnull();
    return {};
  }
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  ZorTopologicalOperator positions(iContext->GetFactory(), &topData);
  ZorListPtrZorFace faces;
  // One persistent face may stand for several faces in the body, so they are tried in turn.
  iFace->GetFaceRepresentationInContainer(iContext, iBody, faces);
  for (ZorFace* const face : faces) {
    ZorSurParam param;
    short orientation = 0;
    // A face is passed over when its surface has no parameter for the point or no shell of the
    // body holds it. The orientation comes from that shell.
    if (face->GetSurface()->GetParam(iPoint, param) == 0 || !ZorTopTools::GetShell(iBody->GetBody(iContext), face, &orientation))
      continue;
    if (positions.CalculatePosition(face, param) != 1) return ZorAutoBaseUVContext(param.U, param.V, face, orientation);
    AutoFilletTrace("#t : CalculatePosition(SupportFace, SurParam, NULL) = ZorLocationOuter");
  }
  return {};
}

// The pieces of the border that the edges are, with the number of each.
static void FindPiecesOfBorder(const ZorAutoBaseThreadContext* iContext, const ZorAutoBaseGeoTrack& iBorder,
                               ZorListPtrZorCell& oEdges, ZorRawCollint& oPieces) {
  // The lists run in parallel: oPieces[i] is the number of the piece that oEdges[i] belongs to, so
  // a position found in one is used in the other.
  iBorder.GetEdgesInContainer(iContext, iBorder.GetReferenceBody(), oEdges, nullptr, &oPieces);
}

IntersectionInitConstructor::Place IntersectionInitConstructor::FindPlaceOnSupport(ZorAutoBaseThreadContext* iContext,
                                                                                   const Crossing& iCrossing,
                                                                                   const ZorAutoBaseGeoTrack* iBorder) const {
  ZorListPtrZorCell edges;
  ZorRawCollint pieces;
  FindPiecesOfBorder(iContext, *iBorder, edges, pieces);
  for (ZorCell* const crossed : iCrossing.Edges) {
    // Positions count from 1, and Locate gives 0 for an edge that isn't in this border.
    const int place = edges.Locate(crossed);
    const ZorPersistentFace* const support = place ? iBorder->GetPieceSideFace(pieces[place], 1) : nullptr;
    // Side 1 of a border is the support and side -1 the fillet. The first support found settles
    // the answer, even if FindPlace comes back empty.
    if (support) return FindPlace(iContext, iCrossing.Point, support, iBorder->GetSideBody(1));
  }
  return {};
}

IntersectionInitConstructor::Place IntersectionInitConstructor::FindPlaceAcross(ZorAutoBaseThreadContext* iContext,
                                                                                const Crossing& iCrossing,
                                                                                const ZorAutoBaseGeoTrack* iBorder,
                                                                                const ZorAutoBaseGeoTrack* iOpposite) const {
  const ZorAutoBaseUtilities utilities(Oracle(), iContext);
  ZorListPtrZorCell edges, opposites;
  ZorRawCollint pieces, oppositePieces;
  FindPiecesOfBorder(iContext, *iBorder, edges, pieces);
  FindPiecesOfBorder(iContext, *iOpposite, opposites, oppositePieces);
  for (ZorCell* const crossed : iCrossing.Edges) {
    const int place = edges.Locate(crossed);
    const ZorPersistentFace* const piece = place ? iBorder->GetPieceSideFace(pieces[place], -1) : nullptr;
    const ZorFace* const fillet = piece ? piece->GetFaceRepresentation(iContext, iBorder->GetSideBody(-1)) : nullptr;
    const auto* const edge = static_cast<const ZorEdge*>(crossed);
    const ZorPCurve* const curve = fillet ? edge->GetPCurve(fillet) : nullptr;
    ZorCrvParam param;
    // The way across starts from the point's parameter on this edge, so the edge needs a curve on
    // the fillet face and the point has to lie on it.
    if (!curve || edge->GetEdgeCurve()->GetParam(iCrossing.Point, param) == 0) continue;
    for (int i = 1; i <= opposites.Size(); ++i) {
      // The opposite edge must have a curve on the same fillet face, since the point is carried
      // over within that one surface.
      const ZorPCurve* const contact = static_cast<const ZorEdge*>(opposites[i])->GetPCurve(fillet);
      const ZorPersistentFace* const support = iOpposite->GetPieceSideFace(oppositePieces[i], 1);
      ZorCrvParam reported;
      // The parameter is first converted from the edge curve to its curve on the fillet surface,
      // and then carried to the contact curve on the other side.
      if (!contact || !support ||
          !utilities.ReportParamOnFilletSurfaceContact(fillet->GetSurface(), curve, edge->GetEdgeCurve()->Convert(param, curve),
                                                       contact, reported))
        continue;
      const ZorMathPoint across = fillet->GetSurface()->EvalPoint(contact->EvalSurParam(reported));
      // The point lies where the fillet touches the outer support, so it is looked up on the faces
      // of that support. The first opposite edge that works decides.
      return FindPlace(iContext, across, support, iOpposite->GetSideBody(1));
    }
  }
  return {};
}

HRESULT IntersectionInitConstructor::ComputeCornerContexts(ZorAutoBaseThreadContext* iContext,
                                                           ZorPersistentCellsJournal* ioCellsJournal,
                                                           const ZorAutoBaseLinearZoneInit* iFirst,
                                                           const ZorAutoBaseLinearZoneInit* iSecond, Candidates& oPlaces) const {
  ZorMathPoint near[2];
  const ZorAutoBaseGeoTrack *borders[2] = {}, *opposites[2] = {};
  ZorTemporary<ZorBody> wires[2];
  for (const int i : {0, 1}) {
    const ZorAutoBaseLinearZoneInit* const end = i == 0 ? iFirst : iSecond;
    const ZorAutoFilletBitangentLinearZone* const zone =
        end->GetLinearZone() ? end->GetLinearZone()->AsBitangentLinearZone() : nullptr;
    ZorAutoFilletRibbon* const ribbon = zone ? zone->GetFilletRibbon() : nullptr;
    if (!ribbon) {
      ZorQelnull();
      return E_FAIL;
    }
    // The first fillet ends on the shared support with its second point, the second fillet with its first one.
    ZorAutoBasePolyPoint* points[2] = {};
    // The ribbon has to be valid before its tracks and body are used below.
    if (end->GetEndPoints(points[0], points[1]) != S_OK || !ribbon->IsValid(iContext, ioCellsJournal)) return E_FAIL;
    points[1 - i]->GetPoint(near[i]);
    // With GetEnd() at 1, the first fillet has its shared border on side 1 and its outer one on
    // side -1, while the second fillet has them the other way round.
    const int side = i == 0 ? end->GetEnd() : -end->GetEnd();
    borders[i] = ribbon->GetGeoTracks().GetSideGeoTrack(side);
    opposites[i] = ribbon->GetGeoTracks().GetSideGeoTrack(-side);
    if (!borders[i] || !opposites[i]) return E_FAIL;
    wires[i].reset(borders[i]->CreateEdgesBody(iContext, ribbon->GetBody()));
    if (!wires[i]) return E_FAIL;
  }
  const std::optional<Crossing> crossing = Intersect(iContext, wires[0].get(), wires[1].get(), near);
  if (!crossing) return E_FAIL;
  // The order matches the candidates of the ball: first outer, second outer, shared. The crossing
  // lies on both borders, so the shared place is looked up from the first one alone.
  oPlaces = {FindPlaceAcross(iContext, *crossing, borders[0], opposites[0]),
             FindPlaceAcross(iContext, *crossing, borders[1], opposites[1]), FindPlaceOnSupport(iContext, *crossing, borders[0])};
  // A partial set is refused here, whereas ReconvergeSphere lets outer places stay empty.
  if (oPlaces[0] && oPlaces[1] && oPlaces[2]) return S_OK;
  Trace("#t : failed to create uvcontexts while building #o", ZorListPtr<ZorTopRibObject>(GetInit()));
  return E_FAIL;
}
