/*
 * Builds the surface of a wall's linear zone as one fillet that runs between the faces on both
 * sides and consumes the faces in the middle. CreateSurfaces leads the work: it limits the ends,
 * finds the three groups of faces, rounds, makes the result persistent and binds its borders to
 * the tracks of the zone. The journal filled during these steps lets BindTracks tell which border
 * came from which face, so it must be the same object throughout. LimitEnd, FindMiddleFaces,
 * IsDoubleCircle and IsAcceptable are the steps that variant 3 replaces.
 */
#include "AutoFillet/ZorAutoFilletTritangentFilletLinearZoneConstructor.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBaseGeoTrackKnowledge.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupportConnexion.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoFillet/ZorAutoFilletWallPolyLineExtractCouple.h"
#include "CornerTools.h"
#include "ZorDynAdvancedFillet.h"
#include "build/ZorTopSkin.h"
#include "persistent/ZorTopJournalSpy.h"
#include "topology/ZorQelJournal.h"

using TritangentFilletLinearZoneConstructor = ZorAutoFilletTritangentFilletLinearZoneConstructor;

static constexpr int signsOfTritangent[] = {1, -1};  // of sides and ends, in the order of their places

// The value itself is of no interest: initialising it runs the lambda, which registers the maker
// when the library's static objects are set up. Zones can thus get this constructor without naming
// its class.
static const bool isRegistered = [] {
  ZorAutoBaseLinearZone::RegisterTritangentMaker(
      [](ZorAutoBaseLinearZone* zone, ZorOracleObject* shellData, bool isSecondVariant) -> ZorAutoBaseConstructor* {
        TritangentFilletLinearZoneConstructor* const constructor =
            isSecondVariant ? new ZorAutoFilletTritangentFilletLinearZoneConstructor3(zone->Oracle())
                            : new TritangentFilletLinearZoneConstructor(zone->Oracle());
        constructor->SetBuildableObject(zone);
        constructor->SetShell(shellData);
        // As long as the extracts have their points.
        ZorListPtr<ZorAutoBasePolyLineSupport> supports;
        // The local list is dropped on return. Variant 3 puts the same question to the couple
        // again in FindMiddleFaces, when the surface is built.
        ZorAutoBasePolyLineExtractCouple* const couple = zone->GetExtractCouple();
        if (couple && couple->AsWallExtractCouple()) couple->AsWallExtractCouple()->GetSupports(supports);
        return constructor;
      });
  return true;
}();

const char* TritangentFilletLinearZoneConstructor::GetClassDesc() { return "Tritangent fillet"; }
int TritangentFilletLinearZoneConstructor::GetDisplayGroup() { return 3; }
void TritangentFilletLinearZoneConstructor::GetColor(ZorAutoBaseColor& ioColor) { ioColor = {15, 15, 15}; }
// Variant 3 answers true, and Round then switches the fillet operator to its double circle mode.
bool TritangentFilletLinearZoneConstructor::IsDoubleCircle() const { return false; }
// CreateSurfaces asks this before the body becomes persistent. Here each result passes, whereas
// variant 3 turns down fillets with sharp edges.
bool TritangentFilletLinearZoneConstructor::IsAcceptable(ZorAutoBaseThreadContext*, const ZorBody*) const { return true; }

void TritangentFilletLinearZoneConstructor::SetExpectations() {
  if (!GetLinearZone()) return ZorQelnull();
  for (const int side : {-1, 1}) {
    ZorAutoBaseTrack* const track = GetLinearZone()->GetSideTrack(side);
    // A missing side track ends the preparation before the base class has set its own
    // expectations. As -1 comes first, its track may already have a constructor by then.
    if (!track) return;
    track->CreateConstructor();
  }
  ZorAutoBaseLinearZoneConstructor::SetExpectations();
}
// The blend takes over the same zone. The list parameter is for constructors of other objects, of
// which there are none here; variant 3 adds those of its corners.
ZorAutoBaseConstructor* TritangentFilletLinearZoneConstructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) {
  ZorQelOutput::GetOut() << "[!!] Degrade tritangent fillet in blend\n";
  auto* const blend = new ZorAutoBaseBlendLinearZoneConstructor(Oracle());
  blend->SetBuildableObject(GetLinearZone());
  return blend;
}

// Makes a flat rectangle across the end of the fillet. Its plane holds the chord and the normal of
// chord and iOutwards, so it faces outwards as far as the chord allows. The chord mustn't be zero
// or parallel to iOutwards, or the second axis vanishes; callers test that first.
ZorBody* TritangentFilletLinearZoneConstructor::CreateEndSkin(ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iFirst,
                                                              const ZorMathPoint& iSecond, const ZorMathVector& iOutwards,
                                                              double iBeyond, double iAside) const {
  ZorGeoFactory* const factory = iContext->GetFactory();
  const ZorMathVector chord = iSecond - iFirst;
  const ZorTemporary<ZorPlane> plane(factory->CreatePlane(ZorMathPlane(iFirst, chord, chord ^ iOutwards)));
  // Lengths are counted from iFirst. With a chord of 10, iBeyond 10 and iAside 10, the skin
  // reaches from -10 to 20 along the chord and from -10 to 10 across it.
  const ZorSurLimits limits({-iBeyond, -iAside}, {chord.Norm() + iBeyond, iAside});
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  try {
    const std::unique_ptr<ZorTopSkin> skin(ZorCreateSkin(factory, &topData, plane.get(), &limits));
    skin->Run();
    return skin->GetResult();
  } catch (ZorXHContext& caught) {
    AutoFilletTrace(caught.what());
    return nullptr;
  }
}

// Ends the fillet with a flat skin through the last points of both sides. False means that the end
// can't be determined, and CreateSurfaces then gives up.
bool TritangentFilletLinearZoneConstructor::LimitEnd(ZorAutoBaseThreadContext* iContext, int iEnd, End& oLimited) {
  const ZorAutoBasePolyLineExtractCouple* const couple = GetLinearZone()->GetExtractCouple();
  // Because the sides run in opposite ways, the points facing each other at one end are end iEnd
  // of side 1 and end -iEnd of side -1.
  const ZorAutoBasePolyPoint *const first = couple->GetExtremityPoint(1, iEnd), *const second =
                                                                                    couple->GetExtremityPoint(-1, -iEnd);
  if (!first || !second || !first->IsActive() || !second->IsActive()) return false;
  ZorMathPoint places[2];
  ZorMathVector directions[2];  // the sides run in opposite ways
  first->GetPoint(places[0]);
  second->GetPoint(places[1]);
  first->ComputeChordDirection(directions[0]);
  second->ComputeChordDirection(directions[1]);
  // The difference adds up the opposite directions instead of cancelling them: for d and -d it
  // gives (d + d) / 2 = d. The factor iEnd turns the vector round at the other end, so it points
  // out of the fillet at both.
  const ZorMathVector chord = places[1] - places[0], outwards = iEnd * (directions[0] - directions[1]) / 2;
  // Grows with the chord: a chord of 10 and a unit vector at right angles to it give 10. The skin
  // is thus scaled to the width of the wall.
  const double aside = (chord ^ outwards).Norm();
  // Written as a negation so that a NaN is refused along with zero.
  if (!(aside > 0)) return false;
  // If the skin fails, the limit stays empty but the end still counts as settled; Round then adds
  // no limiting body for it.
  oLimited.Limit.reset(CreateEndSkin(iContext, places[0], places[1], outwards, chord.Norm(), aside));
  return true;
}

bool TritangentFilletLinearZoneConstructor::FindMiddleFaces(const ZorFace* iFirst, const ZorFace* iSecond,
                                                            ZorListPtrZorPersistentFace& oFaces) const {
  // A static_cast checks nothing at run time, so the shell data given to this constructor must
  // really be a support connexion.
  auto* const connexion = static_cast<ZorAutoBasePolyLineSupportConnexion*>(_ShellData);
  const ZorAutoBasePolyLineSupport *const first = ZorAutoBasePolyLineSupport::GetFromFace(iFirst),
                                          *const second = ZorAutoBasePolyLineSupport::GetFromFace(iSecond);
  if (!connexion || !first || !second) {
    ZorQelnull();
    return false;
  }
  ZorListPtrZorAutoBasePolyLineSupport between, besideSecond;
  connexion->GetNeighbourSupports(first, between, 0);
  connexion->GetNeighbourSupports(second, besideSecond, 0);
  // What borders on both sides lies between them: if the first support has neighbours A and B and
  // the second has B and C, B remains.
  between.Intersect(besideSecond);
  // A support listed twice would put its faces into oFaces twice.
  between.RemoveDuplicates();
  for (const ZorAutoBasePolyLineSupport* const support : between) oFaces.Append(support->GetFaces());
  return oFaces.Size() > 0;
}

ZorBody* TritangentFilletLinearZoneConstructor::Round(ZorAutoBaseThreadContext* iContext, ZorBody* iBody, ZorFace* iFirst,
                                                      ZorFace* iSecond, const ZorListPtrZorFace& iMiddle, const End (&iEnds)[2],
                                                      ZorQelJournalList* ioJournal) const {
  ZorDynRemoveFaceFilletRibbon ribbon(iFirst, iSecond, iMiddle);
  ribbon.SetSegmentationMode(2, 0);
  ribbon.SetRelimitationMode(0, 0);
  ribbon.SetMaxOption(0, 0);
  // The journal goes in with the operator's data, so that the origin of the new edges can be
  // looked up later.
  ZorTopData topData(Oracle()->GetSoftwareConfiguration(), ioJournal);
  const std::unique_ptr<ZorDynAdvancedFillet> fillet(ZorCreateDynAdvancedFillet(iContext->GetFactory(), &topData, iBody));
  if (!fillet) {
    ZorQelnull();
    return nullptr;
  }
  if (IsDoubleCircle()) fillet->SetDoubleCircleTritangentFilletMode();
  const ZorAutoOpCall call("ZorDynSolidFillet");
  try {
    // An empty limit is passed over, as happens at both places for a closed couple, where LimitEnd
    // isn't called.
    for (const End& end : iEnds)
      if (ZorBody* const limit = end.Limit.get()) fillet->AddLimitingElement(limit, limit->GetDomain(1), end.Orientation, 0);
    fillet->Append(&ribbon);
    fillet->Run();
    return fillet->GetResult();
  } catch (ZorXHContext& caught) {
    AutoFilletTrace(caught.what());
    ZorRemoveLocations(*caught.Get());
    return nullptr;
  }
}

// The tracks get the borders of the fillet: along the sides what came from their faces, at the ends what lies between.
bool TritangentFilletLinearZoneConstructor::BindTracks(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioBody,
                                                       const End (&iEnds)[2], const ZorQelJournalList* iJournal,
                                                       Surfaces& oSurfaces) const {
  using Knowledge = ZorAutoBaseGeoTrackFollowThroughJournalKnowledge;
  ZorAutoBaseLinearZone& zone = *GetLinearZone();
  ZorPersistentBody* const support = zone.GetSingleRelimitingBody();
  const bool isClosed = zone.GetExtractCouple()->IsClosed();
  // Both spies look for edges, but the sides' spy also demands a curve on the parent face. That is
  // why sides and ends don't share one.
  ZorTopJournalSpy ofSides(Oracle()->GetSoftwareConfiguration()), ofEnds(Oracle()->GetSoftwareConfiguration());
  ofSides.SetLookedUpDimension(1);
  ofSides.SetChildEdgeShouldHaveAPLineOnParentFace(true);
  ofEnds.SetLookedUpDimension(1);
  ZorAutoBaseGeoTrackCreator creator(Oracle(), ioBody, *iContext);
  creator.SetFacesOnRight();
  // The creator is handed raw pointers, so the ring has to outlive CreateGeoTracks. Known refers
  // to Declaration and is declared after it, so it's destroyed first; keep this order.
  struct Wanted {
    ZorAutoBaseTrack* Track = nullptr;
    std::unique_ptr<ZorAutoBaseGeoTrackDeclaration> Declaration;
    std::unique_ptr<Knowledge> Known;
  } ring[4];  // side +1, end +1, side -1, end -1
  for (const int place : {0, 1}) {
    // Place 0 has sign +1 and fills entries 0 and 1; place 1 has sign -1 and fills 2 and 3. Sides
    // get the even entries, ends the odd ones.
    Wanted &side = ring[2 * place], &end = ring[2 * place + 1];
    side.Track = zone.GetSideTrack(signsOfTritangent[place]);
    const ZorAutoBasePolyLineExtractTrack* const track = side.Track ? side.Track->AsPolyLineExtractTrack() : nullptr;
    if (!track || !track->GetSupport()) {
      ZorQelnull();
      return false;
    }
    side.Declaration = std::make_unique<ZorAutoBaseGeoTrackDeclaration>(&creator, 1, 0);
    side.Known = std::make_unique<Knowledge>(Oracle(), side.Declaration.get(), &ofSides, iJournal,
                                             track->GetSupport()->GetFaces(), support, true);
    // The end entries stay empty for a closed couple, which is why the loops below test
    // Declaration.
    if (isClosed) continue;
    end.Track = zone.GetEndLinkTrack(signsOfTritangent[place]);
    end.Declaration = std::make_unique<ZorAutoBaseGeoTrackDeclaration>(&creator, 1, 0);
    const End& limited = iEnds[place];
    // Without known edges the end keeps a bare declaration, defined by its links to the two sides.
    // Where there are edges, LimitEnd has also set Limit, so it can be dereferenced below.
    if (limited.Edges.Size() == 0) continue;
    end.Declaration->SetGeometry(&limited.Edges, limited.Bodies, true, false);
    end.Known =
        std::make_unique<Knowledge>(Oracle(), end.Declaration.get(), &ofEnds, iJournal, limited.Limit->GetCells(2), false);
  }
  for (const Wanted& wanted : ring) {
    if (wanted.Declaration) creator.AddDeclaration(wanted.Declaration.get());
    if (wanted.Known) creator.AddKnowledge(wanted.Known.get());
  }
  // Closes the border: 0 to 1, 1 to 2, 2 to 3, and (3 + 1) % 4 leads back to 0.
  if (!isClosed)
    for (const int i : {0, 1, 2, 3})
      ZorAutoBaseGeoTrackDeclaration::Link(ring[i].Declaration.get(), ring[(i + 1) % 4].Declaration.get());
  if (!creator.CreateGeoTracks()) return false;

  for (const int i : {0, 1, 2, 3}) {
    if (!ring[i].Declaration) continue;
    ZorAutoBaseGeoTrack* const geoTrack = ring[i].Declaration->GetGeoTrack();
    // Halving an odd index gives the place of the end: entry 1 is end +1 at place 0, entry 3 is
    // end -1 at place 1.
    const bool isEnd = i % 2 == 1;
    geoTrack->SetReferenceBody(ioBody);
    geoTrack->SetSideBody(-1, ioBody);
    if (!isEnd) geoTrack->SetSideBody(1, support);
    if (isEnd && _HasCaps) {
      geoTrack->SetMark(true);
      geoTrack->GetPersistentEdges(oSurfaces.EndEdges[i / 2]);
    }
    ring[i].Track->SetGeoTrack(geoTrack);
  }
  if (isClosed) return true;  // a ring, without ends
  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorRawCollint ends;
  // The two lists run in parallel and get four pairs: side +1 with ends +1 and -1, then side -1
  // with the same ends.
  for (const int side : signsOfTritangent)
    for (const int end : signsOfTritangent) {
      tracks.Append(zone.GetSideTrack(side));
      ends.Append(end);
    }
  SetTrackEndVertices(iContext, ioBody, tracks, ends, {});  // tracks without two ends do without vertices
  return true;
}

ZorPersistentBody* TritangentFilletLinearZoneConstructor::CreateSurfaces(ZorAutoBaseConstructionContext* iContext,
                                                                         ZorPersistentCellsJournal* ioCellsJournal,
                                                                         Surfaces& oSurfaces) {
  ZorAutoBaseLinearZone* const zone = GetLinearZone();
  ZorPersistentBody* const support = zone->GetSingleRelimitingBody();
  const ZorAutoBasePolyLineExtractCouple* const couple = zone->GetExtractCouple();
  if (!support || !couple) {
    ZorQelnull();
    return nullptr;
  }
  const int orientation = couple->GetOrientation();
  if (orientation == 0) return nullptr;  // it can't be told where the ball lies
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  End ends[2];
  // Done before the faces are searched, so a wall whose ends can't be limited is given up early.
  if (!couple->IsClosed())
    for (const int place : {0, 1})
      if (!LimitEnd(context, signsOfTritangent[place], ends[place])) return nullptr;
  ZorFace *first = nullptr, *second = nullptr;
  ZorListPtrZorPersistentFace middle;
  // The order matters: FindMiddleFaces starts from the two faces that FindEndFaces has just found.
  if (!FindEndFaces(context, couple, support, first, second) || !FindMiddleFaces(first, second, middle)) return nullptr;
  // The fillet operator works on plain faces, so the persistent ones are translated into those of
  // the support body.
  const ZorListPtrZorFace consumed = ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, support, middle);
  if (consumed.Size() == 0) return nullptr;

  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  // Held as a temporary until it has been accepted, so a refused fillet doesn't stay behind.
  ZorTemporary<ZorBody> fillet(Round(context, support->GetBody(context), first, second, consumed, ends, journal));
  if (!fillet || !IsAcceptable(context, fillet.get())) return nullptr;
  ZorBody* result = fillet.release();
  // It looks away from the ball, which lies in the matter of a wall.
  TemporaryCornerBody body(CreatePersistentBody(Oracle()->PersistentCellFactory(), result, orientation == 1, journal));
  // Up to the release at the end the body belongs to its guard, also when the tracks can't be
  // bound.
  if (!body || !BindTracks(context, body.get(), ends, journal, oSurfaces)) return nullptr;
  if (ioCellsJournal) zone->ReportConstructionJournal(context, ioCellsJournal, journal, body.get(), false);
  oSurfaces.CapMode = orientation;
  // BindTracks has collected the end edges under the same flag; change both together.
  oSurfaces.IsCapRequested = _HasCaps;
  oSurfaces.ResultIndex = _HasCaps ? 0 : 1;
  return body.release();
}
