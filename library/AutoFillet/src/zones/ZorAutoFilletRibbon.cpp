/*
 * Builds the strip of a rolling ball fillet between two walls and the geometric tracks along its
 * borders. Compute drives one Run: CreateBody makes the strip, CreateGeoTracks finds its sides and
 * ends, and ReportCells enters its cells in the caller's journal. This order is fixed, because the
 * first step fills the fillet's own journal and finds the parting, and the second decides which
 * ends lie on the input body. The ribbon takes the body only when both sides have their tracks.
 */
#include "AutoFillet/ZorAutoFilletRibbon.h"

#include "AutoBase/ZorAutoBaseGeoTrackKnowledge.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletFaceFaceFilletHelper.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "persistent/ZorTopJournalSpy.h"
#include "round/ZorFilletCrossPartingLinker.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

using Ribbon = ZorAutoFilletRibbon;
using BitangentLinearZone = ZorAutoFilletBitangentLinearZone;

static constexpr int signsOfRibbon[] = {1, -1};  // of sides and ends, in the order of their places

namespace {

// Tells the fillet how it may cross the parting: for a vertex on it, the two edges that meet
// there.
class CrossPartingLinker : public ZorFilletCrossPartingLinker {
 public:
  CrossPartingLinker(const ZorTopOracle& iOracle, const ZorAutoBaseThreadContext* iContext, const ZorAutoFilletParting* iParting)
      : _Cells(iOracle.GetPersistentCellFactory()), _Context(iContext), _Parting(iParting) {}
  void GetLinkedEdges(ZorVertex* iVertex, ZorListPtr<ZorEdge>& oEdges) override {
    // Emptied first, so a vertex without a persistent cell gives an empty list and not what was
    // there before.
    oEdges.Empty();
    ZorPersistentCell* const vertex = iVertex ? _Cells->GetUniquePersistentCell(iVertex) : nullptr;
    if (!vertex) return ZorQelnull();
    ZorListPtrZorPersistentEdge edges;
    _Parting->GetEdgesOfVertexOnParting(vertex->CastToVertex(), edges);
    for (const ZorPersistentEdge* const edge : edges) oEdges.Append(edge->GetEdgeRepresentation(_Context));
    // Only exactly two edges give a clear way through the vertex. With one, or with three, none
    // are returned.
    if (oEdges.Size() != 2) oEdges.Empty();
  }

 private:
  ZorPersistentCellFactory* _Cells;
  const ZorAutoBaseThreadContext* _Context;
  const ZorAutoFilletParting* _Parting;
};

}  // namespace

// One fillet on its way to a ribbon.
class ZorAutoFilletRibbon::Run {
 public:
  Run(ZorAutoFilletRibbon& ioRibbon, ZorAutoBaseThreadContext* iContext)
      : _Ribbon(ioRibbon),
        _Zone(*ioRibbon._Zone),
        _Oracle(ioRibbon.Oracle()),
        _Context(iContext),
        _Support(_Zone.GetSingleRelimitingBody()),
        _Journal(ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(_Oracle->GetSoftwareConfiguration()))) {}

  ZorPersistentBody* CreateBody();  // null when there is no such fillet
  bool CreateGeoTracks(ZorPersistentBody* ioBody);
  // Goes after CreateGeoTracks, since it reads the end tracks that were added to the ribbon there.
  void ReportCells(const ZorPersistentBody* iBody, ZorPersistentCellsJournal* ioCellsJournal) const;

 private:
  void AddLimits(ZorAutoFilletFaceFaceFilletHelper& ioFillet);
  // False for both ends until CreateGeoTracks has set _EndsOnInputBody. An end with a neighbour
  // zone is not counted, whatever limits it.
  bool IsRelimitedAt(int iEnd) const { return _EndsOnInputBody && !_Zone.GetNeighbourZone(iEnd); }

  // Members are initialised in this order: _Support needs _Zone and _Journal needs _Oracle, so
  // moving them would use references or pointers not set yet.
  ZorAutoFilletRibbon& _Ribbon;
  BitangentLinearZone& _Zone;
  ZorTopOracle* _Oracle;
  ZorAutoBaseThreadContext* _Context;
  ZorPersistentBody* _Support;
  // Written by the fillet and by the inversion, then read to trace the strip's edges and faces
  // back to the support.
  ZorHandle<ZorQelJournalList> _Journal;
  ZorAutoFilletParting* _Parting = nullptr;
  ZorPersistentBody* _PartingBody = nullptr;
  // By place: the first is for end 1, the second for end -1.
  bool _IsOnParting[2] = {};
  bool _EndsOnInputBody = false;
};

const char* Ribbon::GetClassNameW() const { return "ZorAutoFilletRibbon"; }
Ribbon* Ribbon::AsFilletRibbon() { return this; }
ZorAutoBaseLinearZone* Ribbon::GetLinearZone() { return _Zone; }
double Ribbon::GetRadius() const {
  const ZorAutoFilletBitangentPolyLineExtractCouple* const couple = _Zone->GetBitangentCouple();
  return couple ? couple->GetRadius() : 0;
}

void Ribbon::Run::AddLimits(ZorAutoFilletFaceFaceFilletHelper& ioFillet) {
  for (const int end : signsOfRibbon) {
    ZorPersistentBody* body = nullptr;
    ZorDomain* domain = nullptr;
    // An end without a limit leaves body null and adds nothing.
    if (ZorAutoBaseCuttingElement* const limit = _Ribbon.GetLimit(end)) limit->GetCuttingElement(body, domain);
    if (body) ioFillet.AddLimitingBody(body->GetBody(_Context), 1, false);
  }
  ZorRawCollint ends;
  ZorListPtrZorAutoFilletParting partings = _Zone.GetPartings(&ends);
  // Both ends may lie on the same parting, which then counts once. With none, or with two
  // different ones, _Parting stays null and both ends count as off the parting.
  partings.RemoveDuplicates();
  if (partings.Size() != 1) return;
  _Parting = partings[1];
  _PartingBody = _Parting->GetPersistentBody(_Context, _Oracle->GetPersistentCellFactory());
  ioFillet.AddLimitingBody(_PartingBody->GetBody(_Context), _Zone.GetPartingTags()[1], true);
  // If ends holds just -1, this gives false for place 0 and true for place 1.
  for (const int place : {0, 1}) _IsOnParting[place] = ends.Locate(signsOfRibbon[place]) > 0;
}

ZorPersistentBody* Ribbon::Run::CreateBody() {
  // Compute has made sure that there is a couple.
  const ZorAutoFilletBitangentPolyLineExtractCouple& couple = *_Zone.GetBitangentCouple();
  ZorFace *first = nullptr, *second = nullptr;
  if (!_Support || !couple.FindEndFaces(_Context, _Support, first, second, _Zone.GetSingleLimitedEnd())) return nullptr;
  ZorBody* const support = _Support->GetBody(_Context);
  ZorAutoFilletFaceFaceFilletHelper fillet(_Oracle, _Context);
  if (_Oracle->IsSwitchActive(ZorQelVersionLevel_AutoFillet_GoodFilletInInSelection))
    if (const ZorAutoBasePolyPoint* const end = couple.GetExtremityPoint(1, 1)) {
      ZorMathPoint point;
      end->GetPoint(point);
      fillet.SetHelpPoint(point);
    }
  // Has to run before the linker is made, as it sets _Parting.
  AddLimits(fillet);
  if (_Oracle->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet))
    fillet.SetDomainSupports(support, support, ZorTopTools::GetShell(support, first), ZorTopTools::GetShell(support, second),
                             first, second, static_cast<short>(couple.GetOrientation()));
  else
    fillet.SetSupports(support, first, second);
  // One zone that is the neighbour at both ends closes the fillet to a ring.
  const bool isRing = ZorAutoBaseIsSharpEdgeInSmoothSkinActive(_Oracle) && _Zone.GetNeighbourZone(1) &&
                      _Zone.GetNeighbourZone(1) == _Zone.GetNeighbourZone(-1);
  // Lives outside the call because the fillet gets only its address, or null without a parting.
  std::optional<CrossPartingLinker> linker;
  if (_Parting) linker.emplace(*_Oracle, _Context, _Parting);
  // Held as a temporary so that a strip refused below is dropped. On a box, which has 12 edges, 12
  // faces are accepted and 13 are not.
  ZorTemporary<ZorBody> strip(fillet.Run(couple.GetRadius(), _Journal, linker ? &*linker : nullptr,
                                         _Zone.IsRelimitedByInputBody(), isRing || _Zone.GivesNoTrackCells()));
  // With more pieces than the body has edges, the ball has gone round and round.
  if (!strip || strip->GetCells(2).Size() > support->GetCells(1).Size()) return nullptr;

  ZorBody* const result = strip.release();
  FreezeZorBody(result);
  ZorPersistentCellFactory* const factory = _Oracle->GetPersistentCellFactory();
  ZorPersistentBody* const body = factory->CreatePersistentBody(_Context, result, 1);
  body->CreateCellsFromZorBody(_Context);
  if (couple.GetOrientation() != 1) return body;
  // It looks away from the ball, which lies in the matter here.
  ZorPersistentBody* const inverted = body->Invert(_Context, _Journal);
  // The first body is taken out of the factory only if the inversion made another one; otherwise
  // it is the very body to be returned. A failed inversion returns null, which Compute treats as
  // no fillet.
  if (inverted != body) factory->RemoveBody(body);
  if (inverted) inverted->Freeze();
  return inverted;
}

bool Ribbon::Run::CreateGeoTracks(ZorPersistentBody* ioBody) {
  using Knowledge = ZorAutoBaseGeoTrackFollowThroughJournalKnowledge;
  ZorAutoBasePolyLineExtractTrack* tracks[2] = {};
  // Both sides must have a track with a support, because the journal is followed from the
  // support's faces. Nothing has been added to the ribbon yet when this fails.
  for (const int place : {0, 1}) {
    ZorAutoBaseTrack* const track = _Zone.GetSideTrack(signsOfRibbon[place]);
    tracks[place] = track ? track->AsPolyLineExtractTrack() : nullptr;
    if (!tracks[place] || !tracks[place]->GetSupport()) {
      ZorQelnull();
      return false;
    }
  }
  // Closed tracks have no ends that the input body could limit.
  _EndsOnInputBody = _Zone.IsRelimitedByInputBody() && _Oracle->IsSwitchActive(ZorQelVersionLevel_AutoFillet_SkinJournal) &&
                     !tracks[0]->IsClosed() && !tracks[1]->IsClosed();

  ZorAutoBaseGeoTrackCreator creator(_Oracle, ioBody, *_Context);
  creator.SetFacesOnRight();
  // Keys 0 and 1 are the sides, 2 and 3 the ends for places 0 and 1. An end that needs no track
  // stays null.
  std::unique_ptr<ZorAutoBaseGeoTrackDeclaration> declarations[4];  // by their keys
  // The creator is given plain pointers to these and to the declarations, so both must live until
  // CreateGeoTracks has run.
  std::vector<std::unique_ptr<Knowledge>> knowledges;
  ZorSoftwareConfiguration* const configuration = _Oracle->GetSoftwareConfiguration();
  // One for each side and one for the parting, as each side sets its own filter.
  ZorTopJournalSpy spies[] = {ZorTopJournalSpy(configuration), ZorTopJournalSpy(configuration), ZorTopJournalSpy(configuration)};
  for (ZorTopJournalSpy& spy : spies) spy.SetLookedUpDimension(1);
  const auto declare = [&](int key) {
    const bool isEnd = key >= 2;
    declarations[key] = std::make_unique<ZorAutoBaseGeoTrackDeclaration>(&creator, 1, isEnd ? 0 : 2);
    creator.AddDeclaration(declarations[key].get());
    return declarations[key].get();
  };
  const auto follow = [&](ZorAutoBaseGeoTrackDeclaration* declaration, const ZorTopJournalSpy& spy,
                          const ZorListPtrZorPersistentFace& faces, ZorPersistentBody* body) {
    knowledges.push_back(std::make_unique<Knowledge>(_Oracle, declaration, &spy, _Journal, faces, body, true));
    creator.AddKnowledge(knowledges.back().get());
  };
  for (const int side : {0, 1}) {
    ZorTopJournalSpy& spy = spies[side];
    spy.SetChildEdgeShouldHaveAPLineOnParentFace(true);
    if (ZorAutoBaseIsSharpEdgeInSmoothSkinActive(_Oracle)) {
      ZorRawCollint infos;  // one support may hold both sides
      // Side 0 keeps 101 and 201, side 1 keeps 102 and 202, which holds their edges apart even
      // where the faces are the same.
      infos.Append(101 + side);
      infos.Append(201 + side);
      spy.SetInfoToKeep(infos);
    }
    follow(declare(side), spy, tracks[side]->GetSupport()->GetFaces(), _Support);
  }
  ZorListPtrZorPersistentCell contactCells;
  ZorListPtrZorPersistentBody contactBodies;
  if (_Parting) _Parting->GetContactCellsAndBodies(contactCells, contactBodies);
  for (const int place : {0, 1}) {
    const int end = signsOfRibbon[place];
    // The other ends get no declaration and so no track from here.
    if (!_IsOnParting[place] && !IsRelimitedAt(end)) continue;
    ZorAutoBaseGeoTrackDeclaration* const declaration = declare(2 + place);
    // An end on the input body is only declared. It has no faces to follow and gets its place from
    // its links to the two sides.
    if (!_IsOnParting[place]) continue;
    if (_Zone.GetPartingTags().Size() > 1) {
      ZorListPtrZorPersistentFace faces;
      _PartingBody->GetAllFaces(faces);
      follow(declaration, spies[2], faces, _PartingBody);
    }
    if (contactCells.Size() > 0) declaration->SetGeometry(&contactCells, contactBodies, false, false);
    const ZorAutoBaseCuttingElement* const limit = _Zone.GetLinearZoneInit(end);
    if (limit && limit->GetCells()) declaration->SetGeometryOnBody(limit->GetCells(), limit->GetCellsBody(), true, false);
  }
  // Only neighbours that are both declared are linked. With both sides and key 3 but no key 2, the
  // links are 1 to 3 and 3 to 0; with no ends there are none.
  constexpr int ring[] = {0, 2, 1, 3, 0};  // as they follow each other round the strip
  for (int i = 0; i < 4; ++i)
    if (declarations[ring[i]] && declarations[ring[i + 1]])
      ZorAutoBaseGeoTrackDeclaration::Link(declarations[ring[i]].get(), declarations[ring[i + 1]].get());
  // Both sides are required, while an end may remain without a track.
  if (!creator.CreateGeoTracks() || !declarations[0]->GetGeoTrack() || !declarations[1]->GetGeoTrack()) return false;

  for (int key = 0; key < 4; ++key) {
    ZorAutoBaseGeoTrack* const geoTrack = declarations[key] ? declarations[key]->GetGeoTrack() : nullptr;
    if (!geoTrack) continue;
    _Ribbon.AddGeoTrack(geoTrack, key);
    // An end is marked as done and keeps the bodies it has; the side bodies below are for the two
    // long borders.
    if (key >= 2) {
      _Ribbon.SetSideDone(signsOfRibbon[key - 2]);
      continue;
    }
    geoTrack->SetReferenceBody(ioBody);
    // One side of the border lies on the support, the other on the strip itself.
    geoTrack->SetSideBody(1, _Support);
    geoTrack->SetSideBody(-1, ioBody);
  }
  return true;
}

void Ribbon::Run::ReportCells(const ZorPersistentBody* iBody, ZorPersistentCellsJournal* ioCellsJournal) const {
  for (const int place : {0, 1}) {
    // Edges are reported just for ends on the input body, and only if such an end got its track.
    // The faces of the strip follow in any case.
    const ZorAutoBaseGeoTrack* const geoTrack = IsRelimitedAt(signsOfRibbon[place]) ? _Ribbon.GetGeoTrack(2 + place) : nullptr;
    if (!geoTrack) continue;
    ZorListPtrZorCell edges;
    geoTrack->GetEdgesInContainer(_Context, iBody, edges);
    ioCellsJournal->ReportCreationFromQelJournal(_Journal, edges);
  }
  ioCellsJournal->ReportCreationFromQelJournal(_Journal, iBody->GetBody(_Context)->GetCells(2));
}

bool Ribbon::Compute(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  const ZorAutoFilletBitangentPolyLineExtractCouple* const couple = _Zone->GetBitangentCouple();
  if (!ioCellsJournal || !couple) {
    ZorQelnull();
    return false;
  }
  // A snapping couple gets no ribbon, and neither journal nor factory has been touched.
  if (couple->IsSnapping()) return false;
  Run run(*this, iContext);
  ZorPersistentBody* const body = run.CreateBody();
  if (!body) return false;
  if (!run.CreateGeoTracks(body)) {
    // Nobody has taken the body yet, so it is removed from the factory again.
    Oracle()->GetPersistentCellFactory()->RemoveBody(body);
    return false;
  }
  // Set only now, so that a ribbon whose tracks failed never shows a body.
  SetBody(body);
  run.ReportCells(body, ioCellsJournal);
  return true;
}
