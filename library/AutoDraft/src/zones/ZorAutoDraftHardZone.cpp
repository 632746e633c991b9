/*
 * Picks the skeleton joints that need a corner zone, builds the zone for them and measures how
 * long the draft skin gets at the end of a line. IsConcerned sorts the joints out, and CreateZones
 * then makes the tracks, gives them to a new zone, marks the sections on the points and sets up
 * the init object and the constructor. The marks stay on the points themselves, where later steps
 * can read them. ComputeDraftSkinHeight goes through the zone's tracks, so they must have been
 * added before it is called. Points of type DraftLimitByCollision stand for the ground and are
 * treated apart throughout.
 */
#include "AutoDraft/ZorAutoDraftHardZone.h"

#include "AutoBase/ZorAutoBaseBuildableObjectsInstanciator.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBasePolyLineExtract.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoDraft/ZorAutoDraftHardZoneConstructor.h"
#include "AutoDraft/ZorAutoDraftPolyhedron.h"
#include "DraftZoneTools.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

using HardZone = ZorAutoDraftHardZone;
using HardZoneCreator = ZorAutoDraftHardZoneCreator;
using Points = ZorListPtr<ZorAutoBasePolyPoint>;

const char* HardZone::GetClassNameW() const { return "ZorAutoDraftHardZone"; }
const char* HardZone::GetTypeName() { return "DraftHardZone"; }
HardZone* HardZone::AsDraftHardZone() { return this; }
void HardZone::CreateDefaultConstructor() {
  auto* const constructor = new ZorAutoDraftHardZoneConstructor(Oracle());
  constructor->SetHardZone(this);
  SetConstructor(constructor);
}

namespace {

// The supports round the points from an end of a line on, as far as something hangs there. False when something is missing.
bool CollectSupports(const Points& iPoints, int iEnd, const ZorShell* iShell, const ZorBody* iBody,
                     ZorListPtr<ZorAutoBasePolyLineSupport>& oSupports) {
  // One loop serves both directions, hence the two bounds: of four points, 1 visits 1, 2, 3, 4 and
  // -1 visits 4, 3, 2, 1. Another value of iEnd must not come in, as 0 would never move on.
  for (int i = iEnd > 0 ? 1 : iPoints.Size(); i >= 1 && i <= iPoints.Size(); i += iEnd) {
    if (!AreThere(iPoints[i])) return false;
    // What comes behind the first ground point belongs to another stretch of the line, not to this
    // end.
    if (iPoints[i]->GetDraftType() == DraftLimitByCollision) break;
    if (!AreThere(iPoints[i]->GetUVWContextSet())) return false;
    ZorListPtrZorFace faces;
    ZorListPtrZorEdge edges;
    iPoints[i]->GetUVWContextSet()->GetFaces(faces);
    iPoints[i]->GetUVWContextSet()->GetEdges(edges);
    // A point on an edge also counts for the faces on both sides of it, which are looked up in the
    // shell.
    for (const ZorEdge* const edge : edges) {
      ZorListPtrZorFace beside;
      ZorTopTools::GetBnddFacesOnShell(edge, iShell, iBody, beside, 2);
      faces.Append(beside);
    }
    for (const ZorFace* const face : faces) {
      oSupports.Append(ZorAutoBasePolyLineSupport::GetFromFace(face));
      // One face without a support spoils the whole list, which then ends in a null.
      if (!oSupports[oSupports.Size()]) return false;
    }
  }
  oSupports.RemoveDuplicates();
  return true;
}

}  // namespace

// From the highest point of the line down to the lowest place where something from there ends.
double HardZone::ComputeDraftSkinHeight(const ZorAutoBasePolyLineExtractTrack* iTrack, int iEnd,
                                        const ZorMathVector& iPullingDirection, double iDraftAngle, int iMode,
                                        const ZorPersistentBody* iBody) const {
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody* const body = iBody ? iBody->GetBody(context) : nullptr;
  // Missing input gives 0, as does an iEnd that names no end.
  if (!AreThere(iTrack, body) || (iEnd != 1 && iEnd != -1)) return 0;
  Points points;
  iTrack->GetPolyPoints(points);
  const ZorAutoBasePolyPoint* const first = points.GetOrNull(iEnd > 0 ? 1 : points.Size());
  if (!AreThere(first)) return 0;
  // No skin hangs where the line begins on the ground. The -1 sets this apart from the 0 for
  // missing input.
  if (first->GetDraftType() == DraftLimitByCollision) return -1;
  ZorMathPoint origin;
  first->GetPoint(origin);
  const auto heightOf = [&](const ZorAutoBasePolyPoint& point) {
    ZorMathPoint place;
    point.GetPoint(place);
    // Heights count from the first point along the pull, and iMode gives the sign: with a unit
    // direction and iMode -1, a point 5 further along the pull has the height -5.
    return iMode * (iPullingDirection * (place - origin));
  };
  ZorListPtr<ZorAutoBasePolyLineSupport> supports;
  const ZorListPtrZorDomain shells = body->GetDomains(2, 2);
  if (shells.Size() == 0 || !CollectSupports(points, iEnd, static_cast<ZorShell*>(shells[1]), body, supports)) return 0;

  // Both start at the height of the first point, so the range always contains it and is never
  // negative.
  double lowest = 0, highest = 0;
  ZorListPtr<ZorAutoBaseTrack> tracks;
  GetTracks(tracks);
  for (ZorAutoBaseTrack* const track : tracks) {
    const ZorAutoBasePolyLineExtractTrack* const extractTrack = track->AsPolyLineExtractTrack();
    if (!extractTrack) continue;
    Points ofTrack;
    extractTrack->GetPolyPoints(ofTrack);
    for (const ZorAutoBasePolyPoint* const point : ofTrack) {
      if (!AreThere(point)) return 0;
      // Of all the zone's tracks, those ground points count whose supports include one found near
      // this end. Others end something that hangs elsewhere.
      if (point->GetDraftType() != DraftLimitByCollision || !point->GetDraftFirstList()) continue;
      ZorListPtr<ZorAutoBasePolyLineSupport> common = *point->GetDraftFirstList();
      common.Intersect(supports);
      if (common.Size() > 0) lowest = std::min(lowest, heightOf(*point));
    }
  }
  // The whole line counts here, also what lies behind its first ground point.
  for (const ZorAutoBasePolyPoint* const point : points) highest = std::max(highest, heightOf(*point));
  // The range is measured along the pull, but the skin leans and is longer: 2 above and 10 below
  // at 60 degrees give 12 / 0.5 = 24.
  return (highest - lowest) / std::cos(iDraftAngle * ZorDegreeToRadian);
}

// True for exactly one face context and no edge context, so a point on an edge between two faces
// does not pass.
static bool IsInsideOneFace(const ZorAutoBasePolyPoint* iPoint) {
  const ZorAutoBaseUVWContextSet* const places = iPoint->GetUVWContextSet();
  return places && places->GetUVContexts().size() == 1 && places->GetWContexts().empty();
}

// Between two strips alone a corner is only needed where the line between them changes.
bool HardZoneCreator::HasTransitions(const ZorAutoBaseSkeletonJoint& iJoint) const {
  // The switch chooses between two rules. Without it, one edge transition with neighbours off the
  // ground on both sides is enough; with it, changes are counted over the extracts of both strips.
  const bool counts = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP3);
  int transitions = 0;
  bool staysOnFace = false;
  for (const auto& cartilage : iJoint.GetCartilages()) {
    const ZorAutoBasePolyLineExtract* const extract = cartilage->GetFreeExtract();
    for (int i = 1; extract && i <= extract->GetNbPolyPoints(); ++i) {
      ZorAutoBasePolyPoint* const point = extract->GetPolyPointAt(i);
      if (!point || point->GetDraftType() == DraftLimitByCollision) continue;
      // One flagged point rules the corner out, whatever was counted before.
      if (point->GetDraftFlag()) return false;
      ZorAutoBasePolyPoint *const previous = point->GetNeighbour(-1), *const next = point->GetNeighbour(1);
      const auto isOfType = [](const ZorAutoBasePolyPoint* neighbour, int type) {
        return neighbour && neighbour->GetDraftType() == type;
      };
      if (!counts) {
        if (point->IsDraftEdgeTransition(Oracle()) && previous && next && !isOfType(previous, DraftLimitByCollision) &&
            !isOfType(next, DraftLimitByCollision))
          return true;
        continue;
      }
      const int type = point->GetDraftType();
      // A change is looked for on both sides of a point. One towards the ground counts once, since
      // ground points are skipped above; one between two other points of an extract counts twice,
      // once from each.
      if (point->IsDraftEdgeTransition(Oracle()) || (previous && !isOfType(previous, type))) ++transitions;
      if (next && !isOfType(next, type)) ++transitions;
      const ZorAutoBasePolyPoint* const ground = isOfType(previous, DraftLimitByCollision) ? previous
                                                 : isOfType(next, DraftLimitByCollision)   ? next
                                                                                           : nullptr;
      // The exception below is for a single change, from a line found by angle to the ground, so
      // nothing else needs a look at its faces.
      if (transitions != 1 || type != DraftLimitByAngle || !ground) continue;
      if (!AreThere(point->GetUVWContextSet())) return false;
      staysOnFace = staysOnFace || (IsInsideOneFace(point) && IsInsideOneFace(ground));
    }
  }
  // By the newer rule a corner is left out just when there is one change and both its points lie
  // inside a single face each. No change at all still asks for a corner. By the older rule nothing
  // was found when the code gets here.
  return counts && (transitions != 1 || !staysOnFace);
}

bool HardZoneCreator::IsConcerned(ZorAutoBaseSkeletonElement* iElement) {
  const ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint();
  if (!joint || joint->GetCartilages().size() < 2) return false;
  // Three strips or more need a corner in any case, so the transitions matter for two alone.
  if (joint->GetCartilages().size() == 2 && !HasTransitions(*joint)) return false;
  // One strip with neither an extract couple on its bone nor a free extract keeps the whole joint
  // out.
  return std::ranges::all_of(joint->GetCartilages(), [](const auto& cartilage) {
    return (cartilage->GetBone() && cartilage->GetBone()->GetExtractCouple()) || cartilage->GetFreeExtract();
  });
}

// Marks where sections begin: at corners, and where the kind of the line changes. A change ends the section before it towards
// the ground, and from an edge to a face.
static bool MarkSections(ZorTopOracle* iOracle, const Points& iPoints) {
  // Checked once for the whole list, since the loop below uses both a point and the one before it.
  if (iPoints.Locate(nullptr)) {
    ZorQelnull();
    return false;
  }
  // The first point begins a section anyway, so it counts as marked and gets no mark.
  int last = 1;
  for (int i = 2; i <= iPoints.Size(); ++i) {
    // Angle, angle, ground, ground, angle without corners gives marks at 2 and 5: the way to the
    // ground marks the last point before it, the way back the first point after it.
    const int before = iPoints[i - 1]->GetDraftType(), type = iPoints[i]->GetDraftType();
    int mark = i;
    if (type == before) {
      if (type == DraftLimitByCollision || !iPoints[i]->IsDraftEdgeTransition(iOracle)) continue;
    } else if (type == DraftLimitByCollision || (before == DraftLimitOnSharpEdge && type == DraftLimitByAngle)) {
      mark = i - 1;
    }
    // A point can be named from both sides, as when 3 is a corner and 4 lies on the ground. It
    // begins one section all the same.
    if (mark == last) continue;
    iPoints[mark]->SetDraftMarked();
    last = mark;
  }
  return true;
}

HRESULT HardZoneCreator::CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                                     ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint();
  if (!AreThere(joint)) return E_FAIL;
  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorRawCollint sides;
  CreateCartilageTracks(joint, tracks, sides);
  // The tracks, and below the zone, go into the caller's lists before the steps that can fail, so
  // the caller also has them after E_FAIL.
  ioTracks.Append(tracks);
  auto* const zone = new ZorAutoDraftHardZone(Oracle(), nullptr);
  ioZones.Append(zone);
  // The sides run parallel to the tracks, one for each.
  zone->AddTracks(tracks, sides);
  for (ZorAutoBaseTrack* const track : tracks)
    if (const ZorAutoBasePolyLineExtractTrack* const extractTrack = track->AsPolyLineExtractTrack()) {
      Points points;
      extractTrack->GetPolyPoints(points);
      if (!MarkSections(Oracle(), points)) return E_FAIL;
    }
  ZorAutoBaseHardZoneInit* const init = GetInstanciator() ? GetInstanciator()->CreateHardZoneInit(zone) : nullptr;
  if (!AreThere(init)) return E_FAIL;
  ioObjects.Append(init);
  // This comes before the zone gets its constructor below, so the init object is set to wait by
  // then.
  init->SetWaitConstructor();
  RegisterNeighbourTracks(joint, init);
  zone->CreateDefaultConstructor();
  joint->SetAttachedObject(zone);
  // Reached only when all went well. After a failure the joint keeps its state and has no zone
  // attached.
  joint->SetTreated(true);
  return S_OK;
}
