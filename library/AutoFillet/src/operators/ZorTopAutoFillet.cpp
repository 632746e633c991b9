/*
 * Gives callers a set of fillet operators over an implementation object that holds options, radii
 * and faces. Setters and getters fetch that object through GetImpl and write to its options or
 * pass the call on; if it is missing, they do nothing or return null. The creators at the end
 * build the implementation, set its radii and wrap it in the matching operator. That pairing
 * matters, since the single fillet operator casts its implementation without a check.
 */
#include "ZorTopAutoFillet.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopMetaAutoFilletImpl.h"
#include "ZorTopSingleAutoFilletImpl.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"

ZorTopAutoFillet::ZorTopAutoFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorTopAutoFilletImpl* iImpl)
    : ZorTopOperator(iFactory, iTopData, 1, iImpl) {}
ZorTopAutoFillet::~ZorTopAutoFillet() = default;
ZorTopVLXAutoFillet::~ZorTopVLXAutoFillet() = default;
ZorTopSingleAutoFillet::~ZorTopSingleAutoFillet() = default;
ZorTopMetaAutoFillet::~ZorTopMetaAutoFillet() = default;

// An object of another type gives null just like a missing one. The error is reported here, so
// callers only need to test the pointer.
ZorTopAutoFilletImpl* ZorTopAutoFillet::GetImpl() {
  auto* const impl = dynamic_cast<ZorTopAutoFilletImpl*>(GetTopExtensible(0));
  if (!impl) ZorQelnull();
  return impl;
}

bool ZorTopAutoFillet::ValidateTopOutput(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) {
  ZorTopAutoFilletImpl* const impl = GetImpl();
  if (!impl) return false;
  // Read once per process, so a later change of the variable has no effect. A value other than 0
  // lets the restricted mapping decide instead of the general one.
  static const bool isRestricted = ZorMathDebug::_integerGetEnv("ZorAutoFilletRestrictedMapping") != 0;
  // The report has both.
  const bool isAsSharp = impl->ValidateRestrictedMapping(iRecorded, ioReport);
  const bool isAlike = ZorTopOperator::ValidateTopOutput(iRecorded, ioReport);
  // The check data has to pass in either case. It stands first so that it is still validated, and
  // can be reported, when the mapping has failed.
  return impl->ValidateCheckData(iRecorded, ioReport) && (isRestricted ? isAsSharp : isAlike);
}

ZorExtQelReplay* ZorTopAutoFillet::IsRecordable(short& oFirst, short& oSecond) { return ZorCreateStreamFactory(oFirst, oSecond); }
const ZorString& ZorTopAutoFillet::GetDefaultOperatorId() { return ZorOperatorIds::TopAutoFillet; }

// The faces go into the options, so an operator created later from this implementation's options
// starts with them as well. The same holds for the remove and only lists.
void ZorTopAutoFillet::AddKeepFace(ZorFace* iFace) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->AddFace(impl->Options()._KeepFaces, KeepAlive(iFace));
}
void ZorTopAutoFillet::AddRemoveFace(ZorFace* iFace) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->AddFace(impl->Options()._RemoveFaces, KeepAlive(iFace));
}
void ZorTopAutoFillet::AddOnlyFace(ZorFace* iFace) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->AddFace(impl->Options()._OnlyFaces, KeepAlive(iFace));
}
void ZorTopAutoFillet::AddKeepEdge(ZorEdge*) {}

// The radius and the switch for its check are set together, so even a radius of 0 turns the check
// on. The second argument is ignored.
void ZorTopAutoFillet::SetMinRadiusForCheck(double iRadius, int) {
  ZorTopAutoFilletImpl* const impl = GetImpl();
  if (!impl) return;
  impl->Options()._CurvatureCheck = true;
  impl->Options()._CurvatureCheckRadius = iRadius;
}
// Uses a switch and radius of its own: both checks can be active with different radii, and neither
// call changes the other's values.
void ZorTopAutoFillet::SetFatalMinRadiusForCheck(double iRadius, int) {
  ZorTopAutoFilletImpl* const impl = GetImpl();
  if (!impl) return;
  impl->Options()._FatalCurvatureCheck = true;
  impl->Options()._FatalCurvatureCheckRadius = iRadius;
}

ZorAutoFilletScan* ZorTopAutoFillet::GetFilletTracksPolyLines() {
  ZorTopAutoFilletImpl* const impl = GetImpl();
  return impl ? impl->GetFilletTracksPolyLines() : nullptr;
}
ZorAutoFilletScan* ZorTopAutoFillet::GetNonFilletBordersPolyLines() {
  ZorTopAutoFilletImpl* const impl = GetImpl();
  return impl ? impl->GetNonFilletBordersPolyLines() : nullptr;
}
// Without an implementation oScans is left as it came, so the caller should not take its content
// for a result. The same goes for oFaces below.
void ZorTopAutoFillet::GetPreviewScans(ZorListPtrZorAutoBaseScan& oScans) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->GetPreviewScans(oScans);
}
void ZorTopAutoFillet::GetPotentiallyMissingSliversAndCracks(ZorListPtrZorFace& oFaces) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->GetPotentiallyMissingSliversAndCracks(oFaces);
}

void ZorTopAutoFillet::AddPartingElement(ZorTopAutoFilletParting* iParting) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->AddPartingElement(iParting);
}
// Can only switch the option on, whereas SetPreviewOnly below takes a value and can be undone.
// CreateSwitch sets the same option when IsFirstVersion says so.
void ZorTopAutoFillet::ForceAutoFilletV1() {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->Options()._AutoFilletV1 = true;
}
void ZorTopAutoFillet::SetPreviewOnly(bool iIs) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->Options()._PreviewOnly = iIs;
}
void ZorTopAutoFillet::SetRadData(const ZorListPtrZorAutoFilletRadiusData& iRadii) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->SetRadData(iRadii);
}

void ZorTopVLXAutoFillet::UseBlendForLinearZones(bool iIs) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->Options()._UseBlendForLinearZones = iIs;
}
void ZorTopVLXAutoFillet::FitTrimRibbon(bool iIs) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->Options()._FitTrimRibbon = iIs;
}
void ZorTopVLXAutoFillet::UseEnhancedHardZonesManagement(bool iIs) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->Options()._UseEnhancedHardZonesManagement = iIs;
}
void ZorTopVLXAutoFillet::SewOnlyOneByOne(bool iIs) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->Options()._SewOnlyOneByOne = iIs;
}
// This and SetDoNotForceParanoidMode set two separate options: calling one does not clear the
// other, and neither can be taken back here.
void ZorTopVLXAutoFillet::ForceParanoidMode() {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->Options()._ForceParanoidMode = true;
}
void ZorTopVLXAutoFillet::SetDoNotForceParanoidMode() {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->Options()._DoNotForceParanoidMode = true;
}
void ZorTopVLXAutoFillet::SetFirstFilletThrow() {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->Options()._FirstFilletThrow = true;
}
void ZorTopVLXAutoFillet::SetAttachCheckDataOnResult(bool iIs) {
  if (ZorTopAutoFilletImpl* const impl = GetImpl()) impl->Options()._AttachCheckDataOnResult = iIs;
}

// The cast is not checked at run time. It holds because both creators of this operator below pass
// a ZorTopSingleAutoFilletImpl; a new creator has to do the same.
void ZorTopSingleAutoFillet::SetFullSuccessOnly(bool iIs) {
  if (auto* const impl = static_cast<ZorTopSingleAutoFilletImpl*>(GetImpl())) impl->SetFullSuccessOnly(iIs);
}
void ZorTopSingleAutoFillet::SetMute(int iLevel) {
  if (auto* const impl = static_cast<ZorTopSingleAutoFilletImpl*>(GetImpl())) impl->SetMute(iLevel);
}
ZorPersistentBody* ZorTopSingleAutoFillet::GetResultPersistentBody() {
  auto* const impl = static_cast<ZorTopSingleAutoFilletImpl*>(GetImpl());
  return impl ? impl->GetResultPersistentBody() : nullptr;
}

// True if the environment forces it, if there is no iTopData whose configuration could be asked,
// or if that configuration fails the Fillet_R18SP1 check. The variable is read once per process.
static bool IsFirstVersion(const ZorTopData* iTopData) {
  static const bool isForced = ZorMathDebug::_integerGetEnv("ZorForceAutoFilletV1") != 0;
  return isForced || !iTopData ||
         !ZorTopCheckRibVersion(ZorQelVersionLevel_Fillet_R18SP1, iTopData->GetSoftwareConfiguration(), "Fillet_R18SP1");
}

static ZorTopVLXAutoFillet* CreateSwitch(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, double iConvexRadius,
                                         double iConcaveRadius, const ZorListPtrZorAutoFilletRadiusData* iRadii) {
  auto* const impl = new ZorTopSwitchAutoFilletImpl(iBody);
  // Only ever switches the option on; otherwise the default of the new options stays.
  if (IsFirstVersion(iTopData)) impl->Options()._AutoFilletV1 = true;
  impl->SetRadii(iConvexRadius, iConcaveRadius);
  // An empty list is treated like a null one, so SetRadData is called only when there are radii to
  // set.
  if (iRadii && iRadii->Size() > 0) impl->SetRadData(*iRadii);
  return new ZorTopVLXAutoFillet(iFactory, iTopData, impl);
}

// Creates the same kind of operator as ZorCreateTopVLXAutoFillet but returns it as its base type
// and leaves the attaching of check data at its default.
ZorTopAutoFillet* ZorCreateTopAutoFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, double iConvexRadius,
                                         double iConcaveRadius, const ZorListPtrZorAutoFilletRadiusData* iRadii) {
  return CreateSwitch(iFactory, iTopData, iBody, iConvexRadius, iConcaveRadius, iRadii);
}

ZorTopVLXAutoFillet* ZorCreateTopVLXAutoFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                               double iConvexRadius, double iConcaveRadius,
                                               const ZorListPtrZorAutoFilletRadiusData* iRadii) {
  ZorTopVLXAutoFillet* const fillet = CreateSwitch(iFactory, iTopData, iBody, iConvexRadius, iConcaveRadius, iRadii);
  fillet->SetAttachCheckDataOnResult(true);
  return fillet;
}

ZorTopMetaAutoFillet* ZorCreateTopMetaAutoFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                 double iConvexRadius, double iConcaveRadius, ZorTopAutoFilletImpl* iOptions) {
  // Only the options of iOptions are taken, as a copy: its radii are not, and later changes to it
  // do not reach this operator. IsFirstVersion is not asked here, so _AutoFilletV1 is whatever
  // those options, or the defaults, say.
  auto* const impl = new ZorTopMetaAutoFilletImpl(iBody, iOptions ? iOptions->Options() : ZorAutoFilletOptions());
  impl->SetRadii(iConvexRadius, iConcaveRadius);
  return new ZorTopMetaAutoFillet(iFactory, iTopData, impl);
}

ZorTopSingleAutoFillet* ZorCreateTopSingleAutoFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                     double iConvexRadius, double iConcaveRadius,
                                                     ZorTopAutoFilletImpl* iOptions) {
  // Options are copied as for the meta fillet, which lets an outer operator pass its settings and
  // face lists on to a single run.
  auto* const impl = new ZorTopSingleAutoFilletImpl(iBody, iOptions ? iOptions->Options() : ZorAutoFilletOptions());
  impl->SetRadii(iConvexRadius, iConcaveRadius);
  return new ZorTopSingleAutoFillet(iFactory, iTopData, impl);
}

// Starts from a persistent body instead of a ZorBody. The faces to keep, to remove or to use alone
// are given as persistent faces to the constructor, and no options of another implementation are
// taken over, so further settings have to be made on the returned operator.
ZorTopSingleAutoFillet* ZorCreateTopSingleAutoFilletOnPersistentBody(
    ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorPersistentBody* iBody, ZorPersistentCellFactory* iCellFactory,
    double iConvexRadius, double iConcaveRadius, const ZorListPtrZorPersistentFace& iKeepFaces,
    const ZorListPtrZorPersistentFace& iRemoveFaces, const ZorListPtrZorPersistentFace& iOnlyFaces,
    ZorAutoBaseThreadContext* iContext) {
  auto* const impl = new ZorTopSingleAutoFilletImpl(iBody, iCellFactory, iContext, iKeepFaces, iRemoveFaces, iOnlyFaces);
  impl->SetRadii(iConvexRadius, iConcaveRadius);
  return new ZorTopSingleAutoFillet(iFactory, iTopData, impl);
}
