/*
 * Rounds between two sets of faces with a single radius and hands back the resulting body. Callers
 * first describe both sides through one of the two setters, where a later call replaces an earlier
 * one, then add limiting bodies, which pile up, and finally call Run. Run turns the sides into one
 * ribbon, sets its options from the flags, limits and version switches, and gives it to the fillet
 * operator. A missing side body, or a ZorXHContext thrown while the operator runs, comes back as
 * null.
 */
#include "AutoFillet/ZorAutoFilletFaceFaceFilletHelper.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "ZorDynAdvancedFillet.h"
#include "lean/ZorDynFillFunctions.h"
#include "stream/ZorQelVersionLevel.h"

using Helper = ZorAutoFilletFaceFaceFilletHelper;

void Helper::SetSupports(ZorBody* iBody, ZorFace* iFirst, ZorFace* iSecond) {
  _Sides[0] = {iBody, nullptr, 0, iFirst};
  _Sides[1] = {iBody, nullptr, 0, iSecond};
}
void Helper::SetDomainSupports(ZorBody* iBody1, ZorBody* iBody2, ZorDomain* iDomain1, ZorDomain* iDomain2,
                               const ZorListPtr<ZorFace>& iFaces1, const ZorListPtr<ZorFace>& iFaces2, short iOrientation) {
  _Sides[0] = {iBody1, iDomain1, iOrientation, iFaces1};
  _Sides[1] = {iBody2, iDomain2, iOrientation, iFaces2};
}
void Helper::AddLimitingBody(ZorBody* iBody, int iTag, bool iIsFilled) { _Limits.push_back({iBody, iTag, iIsFilled}); }

// The shells have to make up the whole body: as many as its domains, and at least one. A null body
// gives an empty list, so the size test stops before iBody is read.
ZorListPtr<ZorDomain> Helper::GetShells(const ZorBody* iBody) const {
  const ZorListPtr<ZorDomain> shells = iBody ? iBody->GetDomains(2, 2) : ZorListPtr<ZorDomain>();
  if (shells.Size() == 0 || shells.Size() != iBody->GetNumberOfDomains()) AutoFilletInternalError();
  return shells;
}

ZorBody* Helper::Run(double iRadius, ZorQelJournalList* ioJournal, ZorFilletCrossPartingLinker* iLinker,
                     bool iRelimitedByInputBody, bool iKeepsRelimitation) {
  const Side &first = _Sides[0], &second = _Sides[1];
  ZorTopData topData(Oracle()->GetSoftwareConfiguration(), ioJournal);
  const std::unique_ptr<ZorDynAdvancedFillet> fillet(
      first.Body && second.Body ? ZorCreateDynAdvancedFillet(_Context->GetFactory(), &topData, first.Body) : nullptr);
  if (!fillet) {
    ZorQelnull();
    return nullptr;
  }
  if (_HelpPoint) fillet->SetBestInInSelectionPoint(*_HelpPoint);
  fillet->DisableFatEdgesSimplification();
  if (ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle())) fillet->AddSupportJournalInfo(true);

  ZorDynFilletRadius radius(iRadius);
  // One domain on either side is enough to choose the form with bodies, domains and orientations.
  // Without domains the faces alone describe the sides, and the orientations go unused.
  ZorDynFaceFaceFilletRibbon ribbon =
      first.Domain || second.Domain
          ? ZorDynFaceFaceFilletRibbon(first.Body, first.Domain, first.Orientation, first.Faces, second.Body, second.Domain,
                                       second.Orientation, second.Faces, &radius)
          : ZorDynFaceFaceFilletRibbon(first.Faces, second.Faces, &radius);
  if (_InitMode) ribbon.SetFaceFaceInitMode(1);
  ribbon.SetSegmentationMode(2, 0);
  ribbon.SetReconfigFillFunction(ZorDynC1SingleFaceFilling, true);

  const bool isWhole = !iKeepsRelimitation && _Limits.empty();
  const bool isR17SP6 = Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP6);
  if (_Relimits) {
    ribbon.SetRelimitationMode(1, 0);
  } else {
    if (isWhole || isR17SP6) ribbon.SetRelimitationMode(0, 0);
    // The first case that fits decides: the input body wins over a whole fillet, and a linker
    // keeps the last case from touching the option.
    if (iRelimitedByInputBody) {
      ribbon.SetMaxOption(1, 0);
    } else if (isWhole) {
      ribbon.SetMaxOption(0, 0);
    } else if (!iLinker && Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP5)) {
      ribbon.SetMaxOption(0, 0);
      if (isR17SP6) fillet->EnableSuperMaxOption(true);
    }
  }
  if (isWhole) fillet->DisableRelimitation(true);
  for (const Limit& limit : _Limits)
    for (ZorDomain* const shell : GetShells(limit.Body))  // a parting meets the matter in several places
      fillet->AddLimitingElement(limit.Body, shell, static_cast<short>(limit.Tag), limit.IsFilled ? 2 : 0);
  if (iLinker) fillet->SetCrossPartingLinker(iLinker);
  if (_InitMode) ribbon.SetNotchRelimitationMode(0);
  if (_NoSimplification) ribbon.NoSimplif();

  // The operator gets the ribbon by address, so the ribbon and its radius are locals that last
  // through Run, and the options are set before this point.
  fillet->Append(&ribbon);
  const ZorAutoOpCall call("ZorDynSolidFillet");
  try {
    fillet->Run();
    return fillet->GetResult();
  } catch (ZorXHContext& caught) {
    // Callers get null here just as for a missing body; the reason goes to the trace.
    AutoFilletTrace(caught.what());
    ZorRemoveLocations(*caught.Get());
    return nullptr;
  }
}
