/*
 * Builds the zone that closes a corner where three fillets of the same convexity meet. The creator
 * accepts a joint by its convexity, then makes a zone and an init object that know each other, and
 * ties each fillet end to the init under its own index. Zone and init each get their own
 * constructor. The ball handed to SetBall supplies the three points and planes that are later read
 * back by index.
 */
#include "AutoFillet/ZorAutoFilletTritangentZone.h"

#include <cmath>

#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoFillet/ZorAutoFillet3XReconvergerConstructor.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZoneInit.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletSphericalZoneConstructor.h"

using TritangentZone = ZorAutoFilletTritangentZone;
using TritangentZoneInit = ZorAutoFilletTritangentZoneInit;
using TritangentZoneCreator = ZorAutoFilletTritangentZoneCreator;

const char* TritangentZone::GetClassNameW() const { return "ZorAutoFilletTritangentZone"; }
const char* TritangentZone::GetTypeName() { return "TritangentZone"; }
void TritangentZone::CreateSphericalConstructor() {
  auto* const constructor = new ZorAutoFilletSphericalZoneConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}
// The same object is kept twice: here under its own type, and in the base class through SetInit.
// Set both together, or the two would point at different inits.
void TritangentZone::SetTritangentInit(TritangentZoneInit* iInit) {
  _TritangentInit = iInit;
  SetInit(iInit);
}

TritangentZoneInit::ZorAutoFilletTritangentZoneInit(ZorTopOracle* iOracle, TritangentZone* iZone)
    : ZorAutoBaseHardZoneInit(iOracle, iZone), _TritangentZone(iZone) {
  // Constructing the init is enough to tie it to the zone, so CreateZones makes no separate call.
  // A null zone is accepted and leaves the init untied.
  if (iZone) iZone->SetTritangentInit(this);
}
const char* TritangentZoneInit::GetClassNameW() const { return "ZorAutoFilletTritangentZoneInit"; }
double TritangentZoneInit::GetBuildCostEstimation() { return 0; }
void TritangentZoneInit::CreateReconvergerConstructor() {
  auto* const constructor = new ZorAutoFillet3XReconvergerConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}

HRESULT TritangentZoneInit::GetCommonRadiusAndOrientation(double& oRadius, int& oOrientation) const {
  for (int pair = 1; pair <= 3; ++pair) {
    // The list counts from 1 and the ends wanted stand at its odd places: pairs 1, 2 and 3 read
    // places 1, 3 and 5.
    ZorAutoBaseLinearZoneInit* const end = GetLinearZoneInits().GetOrNull(2 * pair - 1);
    const ZorAutoFilletBitangentLinearZoneInit* const filletEnd = end ? end->AsBitangentLinearZoneInit() : nullptr;
    const ZorAutoFilletBitangentPolyLineExtractCouple* const couple = filletEnd ? filletEnd->GetBitangentCouple() : nullptr;
    if (!couple) {
      ZorQelnull();
      return E_FAIL;
    }
    // The first pair sets the reference and the later ones are compared with it, not with each
    // other, so small differences in radius can't add up. Radii may differ by the length
    // tolerance, orientations not at all. On E_FAIL the outputs may already hold the values of the
    // first pair, so use them only after S_OK.
    if (pair == 1) {
      oRadius = couple->GetRadius();
      oOrientation = couple->GetOrientation();
    } else if (std::abs(couple->GetRadius() - oRadius) > Oracle()->Tolerance().Length() ||
               couple->GetOrientation() != oOrientation) {
      return E_FAIL;
    }
  }
  return S_OK;
}

void TritangentZoneInit::SetBall(const ZorAutoFilletCornerBall& iBall) {
  _Ball = iBall;
  _Solved = true;
}
const ZorMathPoint& TritangentZoneInit::GetPoint(int iPointIndex) const {
  // Points and planes are numbered from 0 to 2, unlike the lists here, which count from 1. _Solved
  // is not looked at, so SetBall must have run before the values mean anything.
  if (iPointIndex < 0 || iPointIndex >= 3) ZorFatalError("AssertionFailed:0 <= iPointIndex && iPointIndex < 3");
  return _Ball.Points[static_cast<std::size_t>(iPointIndex)];
}
const ZorMathPlane& TritangentZoneInit::GetPlane(int iPlaneIndex) const {
  if (iPlaneIndex < 0 || iPlaneIndex >= 3) ZorFatalError("AssertionFailed:0 <= iPlaneIndex && iPlaneIndex < 3");
  return _Ball.Planes[static_cast<std::size_t>(iPlaneIndex)];
}

const char* TritangentZoneCreator::GetClassNameW() const { return "ZorAutoFilletTritangentZoneCreator"; }
bool TritangentZoneCreator::IsConcerned(ZorAutoBaseSkeletonElement* iElement) {
  ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint();
  if (!joint) return false;
  int count = 0;
  // Both flags start as false, so a joint is refused unless the analysis sets them.
  bool areUsable = false, haveSameConvexity = false;
  AnalyseJointConvexity(joint, count, areUsable, haveSameConvexity);
  return count == 3 && areUsable && haveSameConvexity;
}

// Gives the fillet ends the indices 0, 1 and 2 in the order of the joint. A cartilage without a
// bone is skipped and uses up no index: fillet, gap, fillet, fillet still gives 0, 1, 2. If a
// later end fails, the earlier ones are already tied to the init.
HRESULT TritangentZoneCreator::TieFillets(const ZorAutoBaseSkeletonJoint& iJoint, TritangentZoneInit* iInit) const {
  int index = 0;
  for (const auto& cartilage : iJoint.GetCartilages()) {
    const ZorAutoBaseSkeletonBone* const bone = cartilage->GetBone();
    if (!bone) continue;
    const ZorAutoBaseLinearZone* const fillet = bone->GetLinearZone();
    ZorAutoBaseLinearZoneInit* const end = fillet ? fillet->GetLinearZoneInit(cartilage->GetBoneEnd()) : nullptr;
    ZorAutoFilletBitangentLinearZoneInit* const filletEnd = end ? end->AsBitangentLinearZoneInit() : nullptr;
    if (!filletEnd) {
      ZorQelnull();
      return E_FAIL;
    }
    filletEnd->CreateFrom3XConstructor(iInit, index++);
  }
  return S_OK;
}

HRESULT TritangentZoneCreator::CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                                           ZorListPtr<ZorAutoBaseTrack>& ioTracks,
                                           ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint();
  if (!joint) {
    ZorQelnull();
    return E_FAIL;
  }
  auto* const zone = new ZorAutoFilletTritangentZone(Oracle());
  // The zone goes into the list before any step that can fail, so it stays reachable there when
  // TieFillets gives up.
  ioZones.Append(zone);
  zone->CreateSphericalConstructor();
  auto* const init = new ZorAutoFilletTritangentZoneInit(Oracle(), zone);
  ioObjects.Append(init);
  if (TieFillets(*joint, init) != S_OK) return E_FAIL;
  init->CreateReconvergerConstructor();
  // The joint is marked only once all its fillets are tied; after a failure it is left unmarked.
  joint->SetAttachedObject(zone);
  joint->SetTreated(true);

  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorRawCollint sides;
  CreateCartilageTracks(joint, tracks, sides);
  ioTracks.Append(tracks);
  // The two lists run in parallel, one side for each track, so both must come unchanged from the
  // same CreateCartilageTracks call.
  zone->AddTracks(tracks, sides);
  RegisterNeighbourTracks(joint, init);
  return S_OK;
}
