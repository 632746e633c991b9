#include "AutoFillet/ZorAutoFilletTurningBackZoneConstructor.h"

#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletSuperEdge.h"
#include "AutoFillet/ZorAutoFilletTurningBackZone.h"
#include "fillet/ZorTopPointEndedFilletManager.h"
#include "search/ZorTopPropagationEdge.h"

using Constructor = ZorAutoFilletTurningBackZoneConstructor;

const char* Constructor::GetClassNameW() const { return "ZorAutoFilletTurningBackZoneConstructor"; }
void Constructor::SetBuildableObject(ZorAutoFilletTurningBackZone* iZone) {
  ZorAutoBaseFillZoneConstructor::SetBuildableObject(iZone);
  _Zone = iZone;
}
ZorAutoBaseConstructor* Constructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) {
  ZorQelOutput::GetOut() << "[!!] Degrade turning back zone in fill\n";
  auto* const fill = new ZorAutoBaseFillZoneConstructor(Oracle());
  fill->SetBuildableObject(_Zone);
  return fill;
}

void Constructor::SetExpectations() {
  if (!_Zone) return ZorQelnull();
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _Zone->GetTracks(tracks);
  for (int i = 1; i <= tracks.Size(); ++i) {
    ZorAutoBaseTrack* const master = tracks[i]->GetMasterTrack();
    if (!master) return ZorQelnull();
    if (ZorAutoBasePolyLineExtractTrack* const gap = master->AsPolyLineExtractTrack()) {
      if (i == _Zone->GetRebuiltTrackIndex()) {
        gap->CreateConstructor();  // from the zone
        continue;
      }
      gap->CreateBasicConstructor();
    }
    SetExpecting(master);
  }
}

ZorPersistentBody* Constructor::FindCommonInputBody(ZorAutoBaseThreadContext* iContext) const {
  ZorPersistentBody* bodies[2] = {};
  const ZorAutoFilletSuperEdge* edges[2] = {};
  for (const int i : {0, 1}) {
    ZorAutoFilletBitangentLinearZone* const fillet = _Zone->GetFillet(i).Zone;
    bodies[i] = fillet ? fillet->GetSingleRelimitingBody() : nullptr;
    edges[i] = fillet ? fillet->GetSuperEdge() : nullptr;
    if (!bodies[i] || !edges[i]) return nullptr;
  }
  if (bodies[0] == bodies[1] || edges[0]->HasEdge(iContext, bodies[1])) return bodies[1];
  return edges[1]->HasEdge(iContext, bodies[0]) ? bodies[0] : nullptr;
}
ZorVertex* Constructor::FindCommonVertex(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                         Chains& oChains) const {
  ZorVertex* ends[2] = {};
  for (const int i : {0, 1}) {
    int orientation = 0;
    ZorTopPropagationEdge* const chain = _Zone->GetFillet(i).Zone->GetSuperEdge()->GetPropagation(iContext, iBody, orientation);
    if (!chain) return nullptr;
    ends[i] = _Zone->GetFillet(i).End * orientation == -1 ? chain->GetStartVertex() : chain->GetEndVertex();
    oChains.Append(chain);
  }
  return ends[0] == ends[1] ? ends[0] : nullptr;
}
ZorBody* Constructor::CreatePointEndedFillet(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                             ZorVertex* iVertex, const Chains& iChains) const {
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  ZorTopPointEndedFilletManager fillet(iContext->GetFactory(), &topData);
  fillet.SetVertexInCommun(iVertex);
  fillet.SetPropagationEdgeList(iChains);
  fillet.SetDistanceForExtrapolation(_Zone->GetExtrapolationDistance());
  fillet.SetInputBody(iBody->GetBody(iContext));
  fillet.Run();
  return fillet.GetResult();
}

void Constructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  if (!_Zone) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  const ZorPersistentBody* const body = _Zone->GetKeptTrackIndex() > 0 ? FindCommonInputBody(context) : nullptr;
  Chains chains;
  ZorVertex* const vertex = body ? FindCommonVertex(context, body, chains) : nullptr;
  if (!vertex || !CreatePointEndedFillet(context, body, vertex, chains)) return SetFailure();
  ZorRaiseNotImplemented("a zone along a point-ended fillet");
}
