/*
 * Adapts the tritangent fillet to walls whose flagged ends run into corners formed with two
 * bitangent fillets. SetExpectations makes the zone wait for its neighbours and gives the corners
 * a degenerated constructor, so that Build finds finished fillets and can check them. LimitEnd
 * then ends this fillet at the limits of those two, or at a flat skin if they don't touch. The
 * rest of the construction runs in the base class, which calls back into the overrides here. If
 * the fillet is given up for a blend, the corners get fill constructors as well.
 */
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorAutoBaseVertexBuilder.h"
#include "AutoFillet/ZorAutoBaseDegeneratedHardZoneConstructor.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletTritangentFilletLinearZoneConstructor.h"
#include "AutoFillet/ZorAutoFilletWallPolyLineExtractCouple.h"
#include "cut/ZorHybSplit.h"
#include "math/ZorMathConstants.h"

using TritangentFilletLinearZoneConstructor3 = ZorAutoFilletTritangentFilletLinearZoneConstructor3;

void TritangentFilletLinearZoneConstructor3::GetColor(ZorAutoBaseColor& ioColor) { ioColor = {10, 15, 10}; }
bool TritangentFilletLinearZoneConstructor3::IsDoubleCircle() const { return true; }

static ZorListPtrZorAutoBaseZone GetNeighbours(const ZorAutoBaseZone* iZone) {
  ZorListPtrZorAutoBaseZone neighbours;
  iZone->GetNeighbourZones(neighbours, false, false, false);
  return neighbours;
}

// Null unless the end is flagged and its neighbour is a hard zone other than this one.
// SetExpectations and CreateUnleashedConstructor both rely on it, so they deal with the same
// corners.
ZorAutoBaseHardZone* TritangentFilletLinearZoneConstructor3::FindDegeneratedCorner(int iEnd) const {
  ZorAutoBaseZone* const neighbour = GetLinearZone()->GetEndFlag2(iEnd) ? GetLinearZone()->GetNeighbourZone(iEnd) : nullptr;
  return neighbour && neighbour != GetLinearZone() ? neighbour->AsHardZone() : nullptr;
}
TritangentFilletLinearZoneConstructor3::Fillets TritangentFilletLinearZoneConstructor3::GetCornerFillets(int iEnd) const {
  Fillets fillets;
  const ZorAutoBaseZone* const corner = GetLinearZone()->GetNeighbourZone(iEnd);
  const ZorListPtrZorAutoBaseZone neighbours = corner ? GetNeighbours(corner) : ZorListPtrZorAutoBaseZone();
  // A usable corner has exactly three neighbours: this zone and two fillets. Any other number
  // gives an empty list, which Build takes for a failure at a flagged end.
  if (neighbours.Size() != 3) return fillets;
  for (ZorAutoBaseZone* const zone : neighbours)
    if (zone != GetLinearZone() && zone->AsLinearZone()) fillets.Append(zone->AsLinearZone()->AsBitangentLinearZone());
  // Linear zones of another kind came in as null. Removing them can leave fewer than two, so
  // callers must still check the size.
  fillets.RemoveNulls();
  return fillets;
}

void TritangentFilletLinearZoneConstructor3::SetExpectations() {
  if (!GetLinearZone()) return ZorQelnull();
  for (const int side : {-1, 1}) {
    const ZorAutoBaseTrack* const track = GetLinearZone()->GetSideTrack(side);
    if (!track) return;
    // Two sides with two ends each make four vertex builders to wait for.
    for (const int end : {-1, 1}) SetExpecting(track->GetEndVertexBuilder(end));
  }
  for (const int end : {-1, 1}) {
    ZorAutoBaseHardZone* const corner = FindDegeneratedCorner(end);
    if (!corner) continue;
    // The list includes this zone. The corner's constructor gets it whole, but the loop leaves
    // this zone out, as it can't wait for itself.
    const ZorListPtrZorAutoBaseBuildableObject neighbours = GetNeighbours(corner);
    for (ZorAutoBaseBuildableObject* const zone : neighbours)
      if (zone != GetLinearZone()) SetExpecting(zone);
    auto* const constructor = new ZorAutoBaseDegeneratedHardZoneConstructor(Oracle(), neighbours);
    constructor->SetHardZone(corner);
    corner->SetConstructor(constructor);
  }
  // Comes last because the base class creates the constructors of the side tracks. A missing side
  // track returns above, before the corners are touched.
  ZorAutoFilletTritangentFilletLinearZoneConstructor::SetExpectations();
}
ZorAutoBaseConstructor* TritangentFilletLinearZoneConstructor3::CreateUnleashedConstructor(
    ZorListPtrZorAutoBaseConstructor& oForOthers) {
  for (const int end : {-1, 1}) {
    ZorAutoBaseHardZone* const corner = FindDegeneratedCorner(end);
    if (!corner) continue;
    // SetExpectations gave this corner a constructor meant for the tritangent fillet; next to a
    // blend it's to be filled instead.
    auto* const fill = new ZorAutoBaseFillZoneConstructor(Oracle());
    fill->SetBuildableObject(corner);
    oForOthers.Append(fill);
  }
  return ZorAutoFilletTritangentFilletLinearZoneConstructor::CreateUnleashedConstructor(oForOthers);
}

void TritangentFilletLinearZoneConstructor3::Build(ZorAutoBaseConstructionContext* iContext,
                                                   ZorPersistentCellsJournal* ioCellsJournal) {
  if (!GetLinearZone()) return ZorQelnull();
  for (const int end : {-1, 1}) {
    const ZorAutoBaseZone* const corner = GetLinearZone()->GetEndFlag2(end) ? GetLinearZone()->GetNeighbourZone(end) : nullptr;
    if (!corner) continue;
    const Fillets fillets = GetCornerFillets(end);
    // Checked before the base class builds, so that nothing is constructed next to an incomplete
    // corner.
    if (fillets.Size() != 2) return SetFailure();
    for (const ZorAutoFilletBitangentLinearZone* const fillet : fillets) {
      ZorAutoBaseLinkTrack* const link = fillet->GetLinkTrackTowards(corner);
      // Just a track that has geometry without the mark leads to failure; a missing link or
      // geometry is let through here.
      if (link && link->GetGeoTrack() && !link->GetGeoTrack()->GetMark()) return SetFailure();  // it isn't a whole fillet
    }
  }
  ZorAutoFilletTritangentFilletLinearZoneConstructor::Build(iContext, ioCellsJournal);
  // The shell exists only after the base class has built it, and stays null if that failed.
  if (const ZorPersistentShell* const shell = GetLinearZone()->GetPersistentShell())
    GetLinearZone()->SetFacesToHeal(shell->GetPersistentFaces());  // it may consist of pieces
}

// The faces to consume are those of the wall's own support, so the two side faces aren't needed.
// With several supports or none, oFaces stays empty and CreateSurfaces gives up.
bool TritangentFilletLinearZoneConstructor3::FindMiddleFaces(const ZorFace*, const ZorFace*,
                                                             ZorListPtrZorPersistentFace& oFaces) const {
  ZorAutoFilletWallPolyLineExtractCouple* const wall = GetLinearZone()->GetExtractCouple()->AsWallExtractCouple();
  ZorListPtr<ZorAutoBasePolyLineSupport> supports;
  if (wall) wall->GetSupports(supports);
  if (supports.Size() == 1) oFaces = supports[1]->GetFaces();
  return oFaces.Size() > 0;
}

bool TritangentFilletLinearZoneConstructor3::IsAcceptable(ZorAutoBaseThreadContext* iContext, const ZorBody* iFillet) const {
  // In radians, about 0.1745: an edge of 0.17 passes and one of 0.2 refuses the whole fillet.
  constexpr double largestAngle = 10 * ZorPI / 180;
  const ZorAutoBaseUtilities utilities(Oracle(), iContext);
  ZorListPtrZorEdge edges;
  ZorListPtrZorFace firsts, seconds;
  utilities.CountSharpEdges(iFillet, &edges, &firsts, &seconds);
  // The three lists run in parallel and count from 1. An edge without a face on both sides has no
  // angle and is skipped.
  for (int i = 1; i <= edges.Size(); ++i)
    if (firsts[i] && seconds[i] && utilities.ComputeEdgeSharpnessAngle(edges[i], firsts[i], seconds[i]) > largestAngle)
      return false;
  return true;
}

// Two fillets whose ends have a vertex in common: the limits of both, trimmed by each other, end this one too.
bool TritangentFilletLinearZoneConstructor3::LimitByTouchingFillets(ZorAutoBaseThreadContext* iContext,
                                                                    const ZorAutoBaseZone* iCorner, const Fillets& iFillets,
                                                                    End& oLimited) const {
  ZorBody* limits[2] = {};
  for (const int i : {0, 1}) {
    // The fillets count from 1, the local array from 0. LimitEnd calls this with exactly two
    // fillets.
    const ZorAutoFilletBitangentLinearZone& fillet = *iFillets[i + 1];
    ZorAutoBaseLinkTrack* const link = fillet.GetLinkTrackTowards(iCorner);
    ZorAutoBaseLinearZoneInit* const init = link ? fillet.GetLinearZoneInit(fillet.GetEndOfLinkTrack(link)) : nullptr;
    ZorPersistentBody* body = nullptr;
    ZorDomain* domain = nullptr;
    if (init) init->GetCuttingElement(body, domain);
    limits[i] = body ? body->GetBody(iContext) : nullptr;
    // A limit implies a link, since the body comes from the init and the init from the link; hence
    // link can be used without a test of its own.
    if (!limits[i] || !link->GetGeoTrack()) return false;
    // LimitEnd has made sure that each fillet has a single edge here, so Edges and Bodies grow in
    // step and belong together pairwise.
    ZorListPtrZorPersistentEdge edges;
    link->GetGeoTrack()->GetPersistentEdges(edges);
    oLimited.Edges.Append(edges);
    oLimited.Bodies.Append(fillet.GetResultBody());
  }
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  try {
    constexpr int awayFromNormals = 4, prolonged = 1;
    const std::unique_ptr<ZorHybTrim> trim(
        ZorCreateTopTrimShell(iContext->GetFactory(), &topData, limits[0], limits[1], awayFromNormals, prolonged));
    trim->Run();
    oLimited.Limit.reset(trim->GetResult());
  } catch (ZorXHContext& caught) {
    AutoFilletTrace(caught.what());
  }
  oLimited.Orientation = -1;
  // Edges are already filled if the trim fails, but false stops CreateSurfaces before BindTracks
  // could use them without a limit.
  return static_cast<bool>(oLimited.Limit);
}

bool TritangentFilletLinearZoneConstructor3::LimitEnd(ZorAutoBaseThreadContext* iContext, int iEnd, End& oLimited) {
  const ZorAutoBaseLinearZone& zone = *GetLinearZone();
  const ZorAutoBaseZone* const corner = zone.GetNeighbourZone(iEnd);
  // An end without a neighbour needs no limit, so the empty one counts as success.
  if (!corner) return true;
  const Fillets fillets = zone.GetEndFlag2(iEnd) ? GetCornerFillets(iEnd) : Fillets();
  ZorListPtrZorEdge ends;
  for (const ZorAutoFilletBitangentLinearZone* const fillet : fillets) {
    ZorAutoBaseLinkTrack* const link = fillet->GetLinkTrackTowards(corner);
    ZorListPtrZorPersistentEdge edges;
    if (link && link->GetGeoTrack()) link->GetGeoTrack()->GetPersistentEdges(edges);
    // A fillet that ends in several edges is left out. The size test below then fails and the flat
    // skin is used.
    if (edges.Size() == 1 && edges[1]) ends.Append(edges[1]->GetEdgeRepresentation(iContext, fillet->GetResultBody()));
  }
  ends.RemoveNulls();
  if (fillets.Size() == 2 && ends.Size() == 2 &&
      ZorAutoBaseUtilities(Oracle(), iContext).TestWetherTwoEdgesHaveAtLeastOneSameVertex(ends[1], ends[2]))
    return LimitByTouchingFillets(iContext, corner, fillets, oLimited);

  ZorAutoFilletWallPolyLineExtractCouple* const wall = zone.GetExtractCouple()->AsWallExtractCouple();
  double radius = 0;
  // The radius sets the size of the flat skin, so there's no going on without it.
  if (!wall || !wall->GetRadius(1, radius)) {
    ZorQelnull();
    return false;
  }
  ZorMathPoint places[2];
  ZorMathVector tangents[2];  // the sides run in opposite ways
  for (const int place : {0, 1}) {
    ZorAutoBaseTrack* const side = zone.GetSideTrack(place == 0 ? 1 : -1);
    ZorAutoBasePolyLineExtractTrack* const track = side ? side->AsPolyLineExtractTrack() : nullptr;
    if (!track) return false;
    // The second side runs the other way, so its opposite end lies at the same corner.
    const int end = place == 0 ? iEnd : -iEnd;
    // If a position or tangent isn't available, the end is left without a limit instead of failing
    // the zone.
    if (track->GetEndPosition(end, places[place]) != S_OK || track->GetEndTangent(end, tangents[place]) != S_OK) return true;
  }
  const ZorMathVector outwards = iEnd * (tangents[0] - tangents[1]) / 2;
  // Zero means that the places coincide or the chord runs along outwards, which gives no plane.
  if (((places[1] - places[0]) ^ outwards).SquareNorm() > 0)
    oLimited.Limit.reset(CreateEndSkin(iContext, places[0], places[1], outwards, radius, 2 * radius));
  return true;
}
