/*
 * Prepares linear zones made from skeleton bones whose couple is of the kind handled here. A zone
 * gets its default constructor, and its free ends may be bounded by the input body, by the parting
 * of the shell, or by both. The track option decides whether a zone counts as relimited by the
 * input body and whether it gives track cells.
 */
#include "AutoFillet/ZorAutoFilletBitangentLinearZoneCreator.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletShell.h"
#include "AutoFillet/ZorAutoFilletSuperEdge.h"
#include "search/ZorTopPropagationEdge.h"

using BitangentLinearZoneCreator = ZorAutoFilletBitangentLinearZoneCreator;

const char* BitangentLinearZoneCreator::GetClassNameW() const { return "ZorAutoFilletBitangentLinearZoneCreator"; }
bool BitangentLinearZoneCreator::IsConcerned(ZorAutoBaseSkeletonElement* iElement) {
  const ZorAutoBaseSkeletonBone* const bone = iElement->AsBone();
  return bone && bone->GetExtractCouple() && bone->GetExtractCouple()->GetKind() == 1;
}
void BitangentLinearZoneCreator::AssignConstructor(ZorAutoBaseLinearZone* ioZone) {
  ZorAutoFilletBitangentLinearZone* const zone = ioZone->AsBitangentLinearZone();
  if (zone && GetTrackOption() != 0) zone->SetRelimitedByInputBody(true);
  ioZone->CreateDefaultConstructor();
}

void BitangentLinearZoneCreator::HandleFreeEnds(ZorAutoBaseThreadContext* iContext, ZorAutoBaseLinearZone* ioZone,
                                                bool iIsPlusFree, bool iIsMinusFree) {
  ZorAutoFilletBitangentLinearZone* const zone = ioZone->AsBitangentLinearZone();
  if (ZorAUTOOPDEBUG::RelimitFreeFilletByInputBody() && _InputBody) {
    ioZone->AddRelimitingBody(_InputBody);
    if (zone) zone->SetRelimitedByInputBody(true);
    if (zone && GetTrackOption() == 0) zone->SetGivesNoTrackCells(true);
  }
  if (!zone || !_Shell) return;
  const ZorListPtrZorAutoFilletParting& partings = _Shell->GetPartings();
  if (partings.Size() > 1) AutoFilletInternalError();
  ZorPersistentBody* const oppositeSkin = _Shell->GetOppositeSkin();
  // A parting is used together with the opposite skin, so without either the free ends stay as
  // they are.
  if (partings.Size() == 0 || !oppositeSkin) return;

  int orientation = 0;
  ZorAutoFilletSuperEdge* const superEdge = zone->GetSuperEdge();
  const ZorTopPropagationEdge* const chain = superEdge ? superEdge->GetPropagation(iContext, oppositeSkin, orientation) : nullptr;
  bool hasParting = false;
  for (const int end : {1, -1}) {
    if (!(end > 0 ? iIsPlusFree : iIsMinusFree)) continue;
    // A chain that runs against the zone swaps its ends: with orientation -1, end 1 takes the
    // start vertex and end -1 the end vertex.
    const bool isChainEnd = (end > 0) == (orientation >= 0);
    const ZorVertex* const vertex = !chain ? nullptr : isChainEnd ? chain->GetEndVertex() : chain->GetStartVertex();
    // The parting is refused when a known vertex lies off it. Without a chain there is no vertex
    // to test, and a free end gets the parting untested.
    if (vertex && !partings[1]->IsVertexOnParting(iContext, Oracle(), vertex)) continue;
    zone->AddParting(partings[1], _Shell->GetPartingTags()[1], end, oppositeSkin);
    hasParting = true;
  }
  if (!hasParting) return;
  // One end with a parting is enough to change the link tracks at both ends, including an end that
  // isn't free.
  for (const int end : {1, -1})
    if (ZorAutoBaseLinkTrack* const link = zone->GetEndLinkTrack(end)) link->SetModeFlag(false);
}
