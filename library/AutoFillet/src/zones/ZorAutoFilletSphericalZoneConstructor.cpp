/*
 * Closes a corner where three fillets meet with a three-sided piece of a ball. It waits for the
 * init that holds the ball and for the link tracks, whose geo tracks are the ends of the fillets.
 * Build then checks these ends and collapses the gaps between them, creates the skin and lets the
 * fillets' end edges stand for its sides. Only then does it merge and create the shell, since the
 * sewing needs those shared edges. The substitute for this constructor is one that makes a fill.
 */
#include "AutoFillet/ZorAutoFilletSphericalZoneConstructor.h"

#include <cmath>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "CornerTools.h"
#include "build/ZorTopBorderedSkin.h"
#include "curves/ZorFunctionPCurve.h"
#include "geometry/ZorSphere.h"
#include "math/ZorMathConstants.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "topology/ZorQelJournal.h"

using SphericalZoneConstructor = ZorAutoFilletSphericalZoneConstructor;

void SphericalZoneConstructor::SetBuildableObject(ZorAutoFilletTritangentZone* iZone) {
  ZorAutoBaseHardZoneConstructor::SetBuildableObject(iZone);
  _TritangentZone = iZone;
}
const char* SphericalZoneConstructor::GetClassDesc() { return "Sphere"; }
ZorAutoBaseConstructor* SphericalZoneConstructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) {
  ZorQelOutput::GetOut() << "[!!] Degrade sphere in fill\n";
  auto* const constructor = new ZorAutoBaseFillZoneConstructor(Oracle());
  constructor->SetBuildableObject(GetHardZone());
  return constructor;
}
void SphericalZoneConstructor::SetExpectations() {
  if (!_TritangentZone || !_TritangentZone->GetTritangentInit()) return ZorQelnull();
  SetExpecting(_TritangentZone->GetTritangentInit());
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _TritangentZone->GetTracks(tracks);
  for (int i = tracks.Size(); i > 0; --i) {
    if (tracks[i]->AsLinkTrack())
      SetExpecting(tracks[i]);
    else
      tracks[i]->CreateConstructor();
  }
}

// The poles lie on the line through the middle contact, so that two sides are meridians.
ZorBody* SphericalZoneConstructor::CreateSphereSkin(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                    ZorQelJournalList* ioJournal, const ZorAutoFilletCornerBall& iBall,
                                                    Sides& oSides) {
  if (!iFactory || !ioJournal) {
    ZorQelnull();
    return nullptr;
  }
  const double radius = iBall.Radius;
  const ZorMathVector first = iBall.Points[0] - iBall.Centre, last = iBall.Points[2] - iBall.Centre;
  const ZorMathDirection up = iBall.Points[1] - iBall.Centre;
  // The vectors first and last are as long as the radius and up has length 1, so three
  // perpendicular contacts give plus or minus the radius squared. Near 0 the contacts lie in one
  // plane with the centre and span no triangle. Past this test first isn't parallel to up, and the
  // divisor normal * up below isn't 0.
  const double height = (first ^ last) * up;
  if (std::abs(height) <= radius * iFactory->GetResolution()) return nullptr;
  // The part of first that is perpendicular to up becomes along, and the three directions form a
  // right-handed frame.
  const ZorMathDirection across = up ^ first, along = across ^ up;

  // The first contact has the longitude 0. Contacts may run round the middle one in either sense.
  const double turn = std::atan2(across * last, along * last);
  // A negative turn is shifted by a full circle to keep low below high: -90 degrees gives the
  // range 270 to 360, with the first contact at its high end. The span stays below 180 degrees.
  const bool isFirstLow = turn > 0;
  const double low = isFirstLow ? 0 : turn + Zor2PI, high = isFirstLow ? turn : Zor2PI;
  const ZorMathVector &atLow = isFirstLow ? first : last, &atHigh = isFirstLow ? last : first;
  const double latitudes[] = {ZorPIBY2 - up.GetAngleTo(atLow), ZorPIBY2 - up.GetAngleTo(atHigh)};
  // The third side is a great circle; at the longitude of its phase it is farthest from the pole.
  const ZorMathVector normal = atLow ^ atHigh;
  // On this circle the latitude is -atan(slope * cos(longitude - phase)), which follows from
  // setting the product of a point with the normal to 0. The corners are ordered by longitude, so
  // normal * up is positive and slope isn't negative.
  const double slope = std::hypot(normal * along, normal * across) / (normal * up);
  const double phase = std::atan2(normal * across, normal * along);
  double lowest = std::min(latitudes[0], latitudes[1]);
  // The lowest point of the circle counts only if it falls between the two corners; otherwise the
  // lower corner is the limit. The remainder brings together angles a full circle apart: for the
  // range 270 to 360 and a phase of -45 degrees, the distance from the middle, 315, is 0.
  if (std::abs(std::remainder(phase - (low + high) / 2, Zor2PI)) < (high - low) / 2) lowest = -std::atan(slope);

  // The surface parameters are lengths of arc, angle times radius. Three perpendicular contacts
  // with a positive turn give 0 to a quarter of the circumference in both.
  ZorSurface* const sphere = ZorCreateSphere(iFactory, {iBall.Centre, along, across, up}, radius,
                                             ZorSurLimits({low * radius, lowest * radius}, {high * radius, ZorPIBY2 * radius}));
  const ZorSurParam lowCorner{low * radius, latitudes[0] * radius}, highCorner{high * radius, latitudes[1] * radius};
  ZorTemporary<ZorPCurve> bottom, upwards, downwards;
  if (up.IsParallel(normal)) {
    bottom.reset(iFactory->CreatePLine(sphere, lowCorner, highCorner));
  } else {
    const double same[] = {0, 1};
    bottom.reset(ZorCreateFunctionPCurve(sphere, ZorMathPolynomX(1, same), ZorMathArctanCosX(-radius, slope, 1 / radius, -phase),
                                         lowCorner.U, highCorner.U));
  }
  upwards.reset(iFactory->CreatePLine(sphere, highCorner, {highCorner.U, ZorPIBY2 * radius}));
  // The border runs from the low corner to the high corner, to the pole and back. At the pole the
  // parameters jump from the high to the low longitude, but in space this is a single point.
  downwards.reset(iFactory->CreatePLine(sphere, {lowCorner.U, ZorPIBY2 * radius}, lowCorner));

  ZorTopData topData(iConfiguration, ioJournal);
  ZorPCurve* const border[] = {bottom.get(), upwards.get(), downwards.get()};
  const std::unique_ptr<ZorTopOperator> skin(ZorCreateTopSkin(iFactory, &topData, sphere, 3, border, nullptr, nullptr));
  skin->SetFreezeMode(0);
  skin->Run();
  // The order doesn't depend on the sense of the contacts: last to first, first to middle, middle
  // to last. BindSides matches it with sides 1 to 3 of the init.
  oSides = {bottom.release(), isFirstLow ? downwards.release() : upwards.release(),
            isFirstLow ? upwards.release() : downwards.release()};
  return skin->GetResult();
}

// Gaps between two fillets that end at the ball are single points. False when a fillet doesn't end there.
bool SphericalZoneConstructor::CloseGaps(ZorListPtrZorPersistentCell& oFilletFaces) const {
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _TritangentZone->GetTracks(tracks);
  const auto isFilletEnd = [&](int i) {
    const ZorAutoBaseGeoTrack* const geoTrack = tracks[i]->AsLinkTrack() ? tracks[i]->GetGeoTrack() : nullptr;
    return geoTrack && geoTrack->GetMark();
  };
  // The tracks count from 1 and close into a ring: with 6 tracks the neighbours of 1 are 6 and 2,
  // and those of 6 are 5 and 1.
  const int count = tracks.Size();
  bool areAllThere = true;
  for (int i = 1; i <= count; ++i) {
    if (tracks[i]->AsLinkTrack()) {
      areAllThere &= isFilletEnd(i);
      ZorListPtrZorPersistentFace faces;
      if (const ZorAutoBaseGeoTrack* const geoTrack = tracks[i]->GetGeoTrack())
        geoTrack->GetSideFaces(tracks[i]->GetSide(_TritangentZone), faces);
      oFilletFaces.Append(faces);
    } else if (isFilletEnd(i > 1 ? i - 1 : count) && isFilletEnd(i % count + 1)) {
      if (ZorAutoBaseGeoTrack* const known = tracks[i]->GetGeoTrack())
        known->SetDegenerate(true);
      else
        tracks[i]->SetGeoTrack(ZorAutoBaseGeoTrack::CreateFlagged(Oracle()));
    }
  }
  oFilletFaces.RemoveNulls();
  oFilletFaces.RemoveDuplicates();
  return areAllThere;
}

// 1 when both run the same way. They lie together.
static int CompareSense(const ZorEdge* iFirst, const ZorEdge* iSecond) {
  const auto gap = [](const ZorVertex* first, const ZorVertex* second) {
    return first->GetMathPoint().DistanceTo(second->GetMathPoint());
  };
  // Both pairings are measured, so the ends needn't coincide exactly. An edge from 0 to 10 and one
  // from 10 to 0 give along 20 and back 0, hence -1.
  const double along =
      gap(iFirst->GetStartVertex(), iSecond->GetStartVertex()) + gap(iFirst->GetEndVertex(), iSecond->GetEndVertex());
  const double back =
      gap(iFirst->GetStartVertex(), iSecond->GetEndVertex()) + gap(iFirst->GetEndVertex(), iSecond->GetStartVertex());
  return along <= back ? 1 : -1;
}

// The edges where the fillets end stand for the sides too: the sewing finds them in both.
bool SphericalZoneConstructor::BindSides(ZorAutoBaseThreadContext* iContext, const Sides& iSides,
                                         const ZorQelJournalList* iJournal, ZorPersistentBody* ioBody) const {
  const ZorAutoBaseUtilities utilities(Oracle(), iContext);
  for (int i = 0; i < 3; ++i) {
    ZorAutoBaseLinkTrack* const link = _TritangentZone->GetTritangentInit()->GetLinearZoneSide(i + 1);
    const ZorAutoBaseGeoTrack* const geoTrack = link ? link->GetGeoTrack() : nullptr;
    ZorEdge* const side = utilities.FollowCurveWithJournal(iSides[static_cast<std::size_t>(i)], iJournal);
    if (!geoTrack || !side) {
      ZorQelnull();
      return false;
    }
    ZorListPtrZorPersistentEdge edges;
    geoTrack->GetPersistentEdges(edges);
    // A fillet end that is split into several edges can't stand for a single side of the skin.
    if (edges.Size() != 1) return false;
    int sense = 1;
    const ZorEdge* const end = edges[1]->GetEdgeRepresentation(iContext, geoTrack->GetReferenceBody(), &sense);
    if (!end) return false;
    // One factor relates the persistent edge to its representation in the fillet, the other
    // relates that representation to the side; two reversals cancel out.
    edges[1]->SetRepresentationInContainer(iContext, ioBody, side, sense * CompareSense(end, side));
  }
  return true;
}

void SphericalZoneConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  const ZorAutoFilletTritangentZoneInit* const init = _TritangentZone ? _TritangentZone->GetTritangentInit() : nullptr;
  if (!init) return ZorQelnull();
  ZorListPtrZorPersistentCell filletFaces;
  // CloseGaps changes tracks, so it comes last and runs only for a solved ball.
  if (ZorAUTOOPDEBUG::AreSphereZoneDisabled() || !init->IsSolved() || !CloseGaps(filletFaces)) return SetFailure();
  ZorQelOutput::GetOut() << "  * Build sphere body\n";
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->SoftwareConfiguration()));
  Sides sides;
  ZorBody* skin = CreateSphereSkin(context->GetFactory(), Oracle()->SoftwareConfiguration(), journal, init->GetBall(), sides);
  if (!skin) return SetFailure();
  // The normals of all shells point the same way: to the centre where those of the supports do.
  TemporaryCornerBody body(
      CreatePersistentBody(Oracle()->PersistentCellFactory(), skin, init->GetBall().Orientation > 0, journal));
  if (!body) return ZorQelnull();
  ZorListPtrZorPersistentFace faces;
  // Taken before the merge, so that the list holds the faces of the skin alone.
  body->GetAllFaces(faces);
  if (!BindSides(context, sides, journal, body.get())) return SetFailure();
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _TritangentZone->GetTracks(tracks);
  for (ZorAutoBaseTrack* const track : tracks) {
    ZorAutoBaseGeoTrack* const geoTrack = track->AsLinkTrack() ? track->GetGeoTrack() : nullptr;
    // CloseGaps reads the fillet's faces on the side that GetSide gives, so the ball's own face
    // belongs on the opposite one.
    if (geoTrack && !geoTrack->ComputeSideFaces(context, -track->GetSide(_TritangentZone), body.get(), body.get())) {
      AutoFilletTrace("Couldn't find geotrack support");
      return SetFailure();
    }
  }
  ZorPersistentBody* const target = iContext->ReadConstructionBody();
  if (target && !body->MergeBodyInto(context, target)) return SetFailure();

  ZorPersistentShell* const shell = body->CreatePersistentShell(context);
  if (!shell) return ZorQelnull();
  shell->SetColor({15, 15, 7, 0});
  _TritangentZone->SetPersistentShell(shell, 2);
  _TritangentZone->SetResultBody(body.release());
  _TritangentZone->SetResultIndex(1);
  if (ioCellsJournal && faces.Size() == 1) ioCellsJournal->ReportCreation(filletFaces, faces[1]);
  if (ZorVLXAutoBaseCheckData* const checkData = Oracle()->ReadCheckData()) checkData->AddSuccessfullyBuiltSphere();
  SetBuilt();
}
