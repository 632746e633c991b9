/*
 * Front end of the automatic draft operator: the setters and preview calls are handed to the
 * implementation object held by the base class. The two creation functions build that
 * implementation first and give it to the operator, and the VLX one also asks for check data on
 * the result body. The implementation reads its settings while it runs, so parting body, faces to
 * keep and modes have to be set before the run.
 */
#include "ZorTopAutoDraft.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopAutoDraftImpl.h"
#include "ZorTopVLXAutoDraft.h"
#include "system/ZorEnvironment.h"

ZorTopAutoDraft::ZorTopAutoDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorTopAutoDraftImpl* iImpl)
    : ZorTopOperator(iFactory, iTopData, 1, iImpl) {}
ZorTopAutoDraft::~ZorTopAutoDraft() = default;
ZorTopVLXAutoDraft::~ZorTopVLXAutoDraft() = default;

// The implementation is cast from the first extensible, so a null or foreign one gives null after
// ZorQelnull. The callers test for that: validation then fails and the setters do nothing.
ZorTopAutoDraftImpl* ZorTopAutoDraft::GetAutoDraftImpl() {
  auto* const impl = dynamic_cast<ZorTopAutoDraftImpl*>(GetTopExtensible(0));
  if (!impl) ZorQelnull();
  return impl;
}

bool ZorTopAutoDraft::ValidateTopOutput(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) {
  ZorTopAutoDraftImpl* const impl = GetAutoDraftImpl();
  if (!impl) return false;
  // Read once, at the first validation, so a later change of the variable has no effect in the
  // same process.
  static const bool isRestricted = ZorMathDebug::_integerGetEnv("ZorAutoFilletRestrictedMapping") != 0;
  // The report has both.
  const bool isAsSharp = impl->CheckSharpEdgeMapping(iRecorded, ioReport);
  const bool isAlike = ZorTopOperator::ValidateTopOutput(iRecorded, ioReport);
  // The check data has to match in either mode. The variable only chooses whether the sharp edge
  // count or the comparison of the base class decides beside it.
  return impl->ValidateCheckData(iRecorded, ioReport) && (isRestricted ? isAsSharp : isAlike);
}

ZorExtQelReplay* ZorTopAutoDraft::IsRecordable(short& oFirst, short& oSecond) { return ZorCreateStreamFactory(oFirst, oSecond); }
const ZorString& ZorTopAutoDraft::GetDefaultOperatorId() { return ZorOperatorIds::TopAutoDraft; }

void ZorTopAutoDraft::SetPreviewOnly(bool iIs) {
  if (ZorTopAutoDraftImpl* const impl = GetAutoDraftImpl()) impl->SetPreviewOnly(iIs);
}
void ZorTopAutoDraft::GetPreviewScans(ZorListPtrZorAutoBaseScan& oScans) {
  if (ZorTopAutoDraftImpl* const impl = GetAutoDraftImpl()) impl->GetPreviewScans(oScans);
}
void ZorTopAutoDraft::SetPartingBody(ZorBody* iParting) {
  if (ZorTopAutoDraftImpl* const impl = GetAutoDraftImpl()) impl->SetPartingBody(iParting);
}
void ZorTopAutoDraft::AddKeepFace(ZorFace* iFace) {
  if (ZorTopAutoDraftImpl* const impl = GetAutoDraftImpl()) impl->AddKeepFace(KeepAlive(iFace));
}
void ZorTopAutoDraft::ActivateBothSidesMode() {
  if (ZorTopAutoDraftImpl* const impl = GetAutoDraftImpl()) impl->SetBothSides();
}
void ZorTopVLXAutoDraft::CreatePreviewBodies() {
  if (ZorTopAutoDraftImpl* const impl = GetAutoDraftImpl()) impl->CreatePreviewBodies();
}

ZorTopAutoDraft* ZorCreateTopAutoDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, double iDraftAngle,
                                       const ZorMathDirection& iPullingDirection, ZorTopAutoDraft::ZorAutoDraftMode iMode) {
  return new ZorTopAutoDraft(iFactory, iTopData, new ZorTopAutoDraftImpl(iBody, iDraftAngle, iPullingDirection, iMode));
}

ZorTopVLXAutoDraft* ZorCreateTopVLXAutoDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, double iDraftAngle,
                                             const ZorMathDirection& iPullingDirection, ZorTopAutoDraft::ZorAutoDraftMode iMode) {
  auto* const impl = new ZorTopAutoDraftImpl(iBody, iDraftAngle, iPullingDirection, iMode);
  // Has to come before the run, as GiveResult looks at this flag when it hands over the body.
  impl->SetAttachCheckDataOnResult();
  return new ZorTopVLXAutoDraft(iFactory, iTopData, impl);
}
