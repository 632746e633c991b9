/*
 * Works on the side track of a ribbon, the faces and edges along the side given by _Side, and
 * answers geometric questions about it. The base ribbon collects the faces of that track and can
 * extend them as a skin. The neutral ribbon finds a tangent by projecting a point onto its
 * propagated edges. The reflect ribbon cuts its support along the track, or finds the track vertex
 * nearest to a point and the tangent there. Much depends on the side track, and most methods treat
 * a missing one as an empty answer rather than a failure.
 */
#include "AutoBase/ZorAutoBaseG2SkinExtrapol.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftRibbon.h"
#include "DraftZoneTools.h"
#include "cut/ZorHybSplit.h"
#include "lean/ZorTopReflectLine.h"
#include "search/ZorPointSolutions.h"
#include "search/ZorTopPropagationEdge.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

// What corners ask a strip that is built.

using Ribbon = ZorAutoDraftRibbon;
using NeutralRibbon = ZorAutoDraftNeutralRibbon;
using ReflectRibbon = ZorAutoDraftReflectRibbon;

ZorAutoBaseGeoTrack* Ribbon::GetSideGeoTrack() const {
  ZorAutoBaseGeoTrack* const geoTrack = GetGeoTracks().GetSideGeoTrack(_Side);
  if (!geoTrack) ZorQelnull();
  return geoTrack;
}

// Appends to what the caller has. Duplicates are removed among the new faces only, not against
// those already in ioFaces.
void Ribbon::GetSideTrackFaces(ZorListPtrZorPersistentFace& ioFaces) const {
  const ZorAutoBaseGeoTrack* const geoTrack = GetSideGeoTrack();
  if (!geoTrack) return;
  ZorListPtrZorPersistentFace faces;
  geoTrack->GetSideFaces(1, faces);
  faces.RemoveNulls();
  faces.RemoveDuplicates();
  ioFaces.Append(faces);
}

// Copies the side faces into a skin of their own, follows the given edges along it and extends the
// skin there by iLength. Null means that a body was missing or no edge could be followed.
ZorPersistentBody* Ribbon::ExtrapolateSideSkin(ZorAutoBaseThreadContext* iContext, const ZorListPtrZorCell& iEdges,
                                               double iLength) const {
  ZorPersistentCellFactory* const cells = Oracle()->GetPersistentCellFactory();
  ZorListPtrZorPersistentFace sideFaces;
  GetSideTrackFaces(sideFaces);
  if (!AreThere(GetSourceBody())) return nullptr;
  const TemporaryDraftBody skin(GetSourceBody()->CreatePersistentExtractBody(iContext, sideFaces, 0, 0));
  if (!AreThere(skin.get())) return nullptr;
  ZorBody* const body = skin->GetBody(iContext);
  ZorListPtrZorEdge starts;
  // Edges that border no face of the skin cannot start a propagation on it and are left out. The
  // cast is unchecked, so iEdges must hold nothing but edges.
  for (ZorCell* const cell : iEdges)
    if (ZorTopTools::GetBorderedFaces(cell, body).Size() > 0) starts.Append(static_cast<ZorEdge*>(cell));
  ZorListPtrZorEdge edges;
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  try {
    const std::unique_ptr<ZorTopPropagationEdge> propagation(
        ZorCreatePropagationEdge(iContext->GetFactory(), &data, body, starts));
    if (propagation) {
      propagation->Run();
      edges = propagation->GetEdges();
    }
  } catch (ZorXHContext&) {
  }
  // Reached both when the propagation throws and when it finds nothing.
  if (edges.Size() == 0) {
    ZorQelnull();
    return nullptr;
  }
  // The skin gets its cells before its edges are looked up as persistent ones, which the
  // extrapolation takes as input.
  skin->CreateCellsFromZorBody(iContext, 0, 1, 0);
  ZorListPtrZorPersistentEdge persistentEdges;
  for (ZorEdge* const edge : edges) persistentEdges.Append(ZorPersistentEdge::GetUniquePersistentEdgeFromZorEdge(cells, edge));
  ZorAutoBaseG2SkinExtrapol extrapolation(Oracle(), skin.get(), persistentEdges, iLength);
  extrapolation.Run();
  return extrapolation.GetResult();
}

ZorBody* NeutralRibbon::GetNeutralFacesBody(ZorAutoBaseThreadContext* iContext) const {
  return AreThere(_NeutralBody) ? _NeutralBody->GetBody(iContext) : nullptr;
}

// The projection of a point onto one edge. With more than one solution Param is ambiguous, so both
// ways of choosing pass over such a place.
struct NeutralRibbon::Place {
  const ZorEdge* Edge;
  ZorCrvParam Param;
  double Distance;
  int Solutions;
};

// On each of the edges near the point.
bool NeutralRibbon::FindPlaces(const ZorMathPoint& iPoint, std::vector<Place>& oPlaces) const {
  for (const ZorEdge* const edge : _PropagatedEdges) {
    if (!AreThere(edge)) return false;
    try {
      const std::unique_ptr<ZorInclusionPtCrv> inclusion(
          ZorCreateInclusion(Oracle()->RetrieveThreadContext()->GetFactory(), Oracle()->GetSoftwareConfiguration(), iPoint,
                             edge->GetEdgeCurve(), edge->GetEdgeCurve(), Oracle()->Tolerance().Length(), 1));
      if (!AreThere(inclusion.get())) return false;
      // Without the limits the projection could land on the curve beyond the ends of the edge.
      inclusion->SetLimits(edge->GetLimits());
      inclusion->Run();
      const int count = inclusion->GetNumberOfPoints();
      if (count > 0) oPlaces.push_back({edge, inclusion->GetParam(), inclusion->GetDistance(), count});
    } catch (ZorXHContext&) {
      ZorQelOutput::GetOut() << "ZorAutoDraftNeutralRibbon::GetNonOrientedTangent() Throw in ZorInclusionPtCrv::Run()\n";
    }
  }
  return true;
}

// At equal distances the earlier edge stays. The result points into iPlaces and must not outlive
// it.
const NeutralRibbon::Place* NeutralRibbon::FindNearestPlace(const std::vector<Place>& iPlaces) const {
  const Place* nearest = nullptr;
  for (const Place& place : iPlaces)
    if (place.Solutions == 1 && (!nearest || place.Distance < nearest->Distance)) nearest = &place;
  return nearest;
}

// The older way: two edges may only share the point when it is their common vertex.
const NeutralRibbon::Place* NeutralRibbon::FindOnlyPlace(const std::vector<Place>& iPlaces) const {
  const Place* only = nullptr;
  const ZorVertex* shared = nullptr;
  int count = 0;
  // Two edges that meet at the point: the first counts 1 and its vertex is remembered, the second
  // makes 2 but has the same vertex, so the count falls back to 1 and the second edge is returned.
  // If they do not share a vertex there, the count stays 2 and the result is null.
  for (const Place& place : iPlaces) {
    if (count >= 2) break;
    count += place.Solutions;
    if (place.Solutions != 1) continue;
    only = &place;
    for (const auto& [param, vertex] : {std::pair(place.Edge->GetStartParam(), place.Edge->GetStartVertex()),
                                        std::pair(place.Edge->GetEndParam(), place.Edge->GetEndVertex())}) {
      if (!IsEqualForCrvParam(param, place.Param, place.Edge->GetEdgeCurve())) continue;
      // This comparison comes before the vertex is remembered, or the first edge would take back
      // its own count.
      if (vertex == shared) --count;
      if (!shared) shared = vertex;
    }
  }
  return count == 1 ? only : nullptr;
}

// The direction is that of the edge found, not of the strip, so a caller has to orient it. On
// false oTangent is left as it was.
bool NeutralRibbon::GetNonOrientedTangent(const ZorMathPoint& iPoint, ZorMathVector& oTangent) const {
  std::vector<Place> places;
  if (!FindPlaces(iPoint, places)) return false;
  const Place* const place =
      Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1) ? FindNearestPlace(places) : FindOnlyPlace(places);
  if (place) oTangent = place->Edge->GetTangent(place->Param);
  return place != nullptr;
}

ZorBody* ReflectRibbon::SplitAbove(ZorBody* iFaces, ZorBody* iLine, ZorTopData* iTopData) const {
  return RunOperator("ZorHybSplit", [&] {
    ZorHybSplit* const split = ZorCreateTopSplitShell(iFaces->GetFactory(), iTopData, iFaces, iLine, _Mode != -1 ? 4 : 1, 0);
    split->DesactiveFatEdgeTreatment();
    return split;
  });
}

// S_OK with a null oBody means that there is no side track to split along. The faces are added to
// ioFaces only after the split has succeeded.
HRESULT ReflectRibbon::SplitSupportAlongSideTrack(ZorListPtrZorPersistentFace& ioFaces, ZorPersistentBody*& oBody) const {
  oBody = nullptr;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorPersistentBody* const support = _Support ? _Support->GetPersistentExtractBody() : nullptr;
  const ZorBody* const supportBody = support ? support->GetBody(context) : nullptr;
  if (!AreThere(supportBody)) return E_FAIL;
  // The faces to split are made into a body from this shell, so a support without a single shell
  // is refused.
  const ZorShell* const shell = GetOnlyShell(supportBody);
  if (!shell) return E_FAIL;
  const ZorAutoBaseGeoTrack* const geoTrack = GetSideGeoTrack();
  if (!geoTrack) return S_OK;
  ZorListPtrZorPersistentFace sideFaces;
  GetSideTrackFaces(sideFaces);
  sideFaces.Intersect(_FacesToDraft);  // the line may go on along sharp edges
  ZorListPtrZorFace faces = ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, support, sideFaces);
  const ZorTemporary<ZorBody> toSplit(MakeBodyOfFaces(shell, faces));
  ZorListPtrZorCell edges;
  geoTrack->GetEdgesInContainer(context, GetBody(), edges);
  const ZorTemporary<ZorBody> line(ZorAutoBaseUtilities(Oracle(), context).CreateBodyFromCellPack(edges));
  if (!toSplit || !line) return E_FAIL;

  const auto journal = MakeJournal(Oracle());
  ZorTopData data(Oracle()->GetSoftwareConfiguration(), journal);
  // The first try cuts along the edges of the track itself. If that gives nothing, a reflect line
  // is computed afresh on the same faces and used instead.
  ZorBody* result = SplitAbove(toSplit.get(), line.get(), &data);
  if (!result && Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP3)) {
    ZorTopData silent = data.GetSilentCopy();
    const ZorTemporary<ZorBody> reflectLine(RunOperator("ZorTopReflectLine", [&] {
      // The operator gets the complement of the draft angle in radians: 3 degrees of draft become
      // 87, about 1.518.
      return ZorCreateTopReflectLine(context->GetFactory(), toSplit.get(), _PullingDirection,
                                     (90 - _DraftAngle) * ZorDegreeToRadian, &silent);
    }));
    if (reflectLine) result = SplitAbove(toSplit.get(), reflectLine.get(), &data);
  }
  oBody = MakePersistent(Oracle(), context, result, support, journal);
  if (!oBody) return E_FAIL;
  ioFaces.Append(sideFaces);
  return S_OK;
}

// Goes in three steps: the nearest vertex of the track edges beside iFaces, the steepest tangent
// there, then the point of iPoints nearest to that vertex. S_OK with a null oVertex means that
// none was found, and oTangent is then not set.
HRESULT ReflectRibbon::GetTangentAtNearestVertex(ZorAutoBaseThreadContext* iContext,
                                                 const ZorListPtr<ZorAutoBasePolyPoint>& iPoints, int iIndex,
                                                 const ZorListPtrZorFace& iFaces, ZorMathVector& oTangent, ZorVertex*& oVertex,
                                                 ZorAutoBasePolyPoint*& oPoint) const {
  oVertex = nullptr;
  oPoint = iPoints[iIndex];
  const ZorAutoBaseGeoTrack* const geoTrack = GetSideGeoTrack();
  if (!geoTrack || !AreThere(oPoint)) return S_OK;
  ZorMathPoint place;
  oPoint->GetPoint(place);
  ZorListPtrZorPersistentEdge persistentEdges;
  ZorListPtrZorPersistentFace faces;
  geoTrack->GetPersistentEdges(persistentEdges);
  // Edge i belongs to face i, so missing faces must stay in the list here, and the loop below
  // skips them.
  geoTrack->GetSideFaces(1, faces);
  ZorListPtrZorEdge edges;
  for (const ZorPersistentEdge* const edge : persistentEdges) {
    edges.Append(edge ? edge->GetEdgeRepresentation(iContext, GetBody()) : nullptr);
    if (!AreThere(edges[edges.Size()])) return E_FAIL;
  }
  double nearest = ZorMathInfinite;
  for (int i = 1; i <= edges.Size(); ++i) {
    if (!faces[i] || !iFaces.Locate(faces[i]->GetFaceRepresentation(iContext, GetSourceBody()))) continue;
    for (ZorVertex* const vertex : {edges[i]->GetStartVertex(), edges[i]->GetEndVertex()}) {
      // Squared lengths are enough to compare, and the same measure is used again for the points
      // below.
      const double distance = (vertex->GetMathPoint() - place).SquareNorm();
      if (distance >= nearest) continue;
      nearest = distance;
      oVertex = vertex;
    }
  }
  if (!oVertex) return S_OK;
  // Where the strip goes on along a sharp edge, that is the steeper one.
  HRESULT result = E_FAIL;
  // All edges of the track are tried, also those beside other faces. The vertex is an end of one
  // of them, so at least one tangent is found.
  for (const ZorEdge* const edge : edges) {
    if (edge->GetStartVertex() != oVertex && edge->GetEndVertex() != oVertex) continue;
    const ZorMathVector tangent = edge->GetTangent(edge->GetParam(oVertex));
    // Testing the result first keeps oTangent from being read before it is set. Of products 0.1
    // and -0.6 the second wins, as the sign does not matter.
    if (result == S_OK && std::abs(tangent * _PullingDirection) >= std::abs(oTangent * _PullingDirection)) continue;
    oTangent = tangent;
    result = S_OK;
  }
  // The variable nearest still holds the distance from the vertex to the point at iIndex, so
  // oPoint changes only for one that is strictly closer. With 4 for that point and 9 and 1 for
  // others, the one with 1 is taken.
  for (ZorAutoBasePolyPoint* const point : iPoints) {
    if (!AreThere(point)) return S_OK;
    point->GetPoint(place);
    const double distance = (oVertex->GetMathPoint() - place).SquareNorm();
    if (distance >= nearest) continue;
    nearest = distance;
    oPoint = point;
  }
  return result;
}
