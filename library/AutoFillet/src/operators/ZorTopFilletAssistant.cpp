/*
 * Analyses a body for automatic filleting without building any fillet. The operator forwards its
 * settings to an implementation object, whose run wraps the body in persistent cells, lets the
 * fillet body find groups of faces and derives from them a set of operations. Both sets stay in
 * the implementation until the getters hand them over, so the getters belong after the run. Errors
 * collect in the oracle during the analysis and are thrown once the working objects are gone.
 */
#include "ZorTopFilletAssistant.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseOracle.h"
#include "AutoBase/ZorAutoBaseSession.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopFilletAssistantImpl.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"
#include "system/ZorNamedErrors.h"

using Assistant = ZorTopFilletAssistant;
using Impl = ZorTopFilletAssistantImpl;

ZorTopFilletAssistantGroup::~ZorTopFilletAssistantGroup() = default;
ZorTopFilletAssistantGroupSet::~ZorTopFilletAssistantGroupSet() = default;
ZorTopFilletAssistantOperation::~ZorTopFilletAssistantOperation() = default;
ZorTopFilletAssistantOperationAutoFillet::~ZorTopFilletAssistantOperationAutoFillet() = default;
ZorTopFilletAssistantOperationLoadGroup::~ZorTopFilletAssistantOperationLoadGroup() = default;
ZorTopFilletAssistantOperationSet::~ZorTopFilletAssistantOperationSet() = default;

Assistant::ZorTopFilletAssistant(ZorGeoFactory* iFactory, ZorTopData* iTopData, Impl* iImpl)
    : ZorTopOperator(iFactory, iTopData, 1, iImpl) {}
Assistant::~ZorTopFilletAssistant() = default;

// Callers test the pointer again, so an operator without a matching implementation ignores the
// request or returns null.
Impl* Assistant::GetFilletAssistantImpl() {
  auto* const impl = dynamic_cast<Impl*>(GetTopExtensible(0));
  if (!impl) ZorQelnull();
  return impl;
}

ZorExtQelReplay* Assistant::IsRecordable(short& oFirst, short& oSecond) { return ZorCreateStreamFactory(oFirst, oSecond); }
const ZorString& Assistant::GetDefaultOperatorId() { return ZorOperatorIds::TopFilletAssistant; }

void Assistant::AddKeepFace(ZorFace* iFace) {
  if (Impl* const impl = GetFilletAssistantImpl()) impl->AddFace(impl->Options()._KeepFaces, KeepAlive(iFace));
}
void Assistant::AddRemoveFace(ZorFace* iFace) {
  if (Impl* const impl = GetFilletAssistantImpl()) impl->AddFace(impl->Options()._RemoveFaces, KeepAlive(iFace));
}
void Assistant::AddOnlyFace(ZorFace* iFace) {
  if (Impl* const impl = GetFilletAssistantImpl()) impl->AddFace(impl->Options()._OnlyFaces, KeepAlive(iFace));
}
void Assistant::AddPartingElement(ZorTopAutoFilletParting* iParting) {
  if (Impl* const impl = GetFilletAssistantImpl()) impl->AddPartingElement(iParting);
}
// release() ends the ownership here: the caller has to delete the set, best by wrapping it in a
// unique_ptr at once.
ZorTopFilletAssistantOperationSet* Assistant::GetFilletAssistantOperationSet() {
  Impl* const impl = GetFilletAssistantImpl();
  return impl ? impl->TakeOperationSet().release() : nullptr;
}
ZorTopFilletAssistantGroupSet* Assistant::GetFilletAssistantGroupSet() {
  Impl* const impl = GetFilletAssistantImpl();
  return impl ? impl->TakeGroupSet().release() : nullptr;
}

Assistant* ZorCreateTopFilletAssistantWithOptions(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                  double iConvexRadius, double iConcaveRadius, ZorTopAutoFilletImpl* iOptions) {
  // The new operator works on its own copy of the options, so faces added to it later don't show
  // up in iOptions. The radii are set afterwards, so the arguments have the last word.
  auto* const impl = new Impl(iBody, iOptions ? iOptions->Options() : ZorAutoFilletOptions());
  impl->SetRadii(iConvexRadius, iConcaveRadius);
  return new Assistant(iFactory, iTopData, impl);
}
Assistant* ZorCreateTopFilletAssistant(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, double iConvexRadius,
                                       double iConcaveRadius) {
  return ZorCreateTopFilletAssistantWithOptions(iFactory, iTopData, iBody, iConvexRadius, iConcaveRadius, nullptr);
}

const ZorString& Impl::GetOperatorId() const { return ZorOperatorIds::TopFilletAssistant; }

int Impl::RunOperator() {
  ZorAUTOOPDEBUG::Init();
  // Dropped before anything can fail: after an error the getters can't return the sets of an
  // earlier run.
  _GroupSet.reset();
  _OperationSet.reset();
  if (!_InputBody) ZorRaise(ZorErrors::TopOpInNull);
  ZorError* error = nullptr;
  {
    const ZorAutoBaseSession session(GetFactory());
    ZorAutoBaseThreadContext context(GetFactory());
    ZorSoftwareConfiguration* const configuration = GetTopData()->GetSoftwareConfiguration();
    ZorPersistentCellFactory cells(configuration);
    ZorAutoBaseOracle oracle(configuration, ZorGetTolerance(GetFactory()), &context, &cells);
    // Declared after the oracle and so destroyed before it, which keeps the oracle alive while its
    // warnings are sent.
    const struct End {  // also of a run that is stopped: the cells that partings know go with it
      ~End() {
        for (ZorAutoFilletParting* const parting : Partings) parting->Clean();
        Oracle.ReallySendWarnings();
      }
      const ZorListPtrZorAutoFilletParting& Partings;
      ZorAutoBaseOracle& Oracle;
    } end{_Options._PartingElements, oracle};
    double from = 0, to = 100;
    ZorQelProgressBar* const bar = GetParentProgressBar(from, to);
    oracle.SetQelProgressBar(bar, from, to);
    oracle.SetMasterOperator(_Operator);
    if (oracle.IsSwitchActive(ZorQelVersionLevel_AutoFillet_FixMix01)) oracle.ActivateOracleSwitch(1);
    ZorAutoConstantFilletTool tool(&oracle);
    tool.SetNoExtrapolation(true);
    tool.SetAssistantMode(true);
    SetUpTool(tool, oracle, FindPersistentFaces(&cells));
    CheckTooSmallInputRadius(oracle, _InputBody);
    // A radius refused by the check above has attached an error, and the analysis is skipped.
    if (oracle.NoErrorAttached()) Analyse(oracle, tool);
    if (ZorAUTOOPDEBUG::ShowEdgesBetweenTwoSmoothSkins()) {  // whoever looks at them wants no fillets
      const ZorNamedError& shown = ZorErrors::TopOpInAutoFilletNonManifold_ERR_8061;
      oracle.AttachError(new ZorTopOpInError(shown.Id, shown.Key, shown.Catalog));
    }
    error = oracle.TakeAttachedError();
  }
  // Thrown outside the block, when the partings have been cleaned, the warnings sent and the
  // session closed.
  if (error) error->Throw();
  return 0;
}

// Works in stages that attach errors instead of returning them, hence the test after each. An
// early return leaves both sets null.
void Impl::Analyse(ZorAutoBaseOracle& ioOracle, ZorAutoConstantFilletTool& ioTool) {
  FreezeZorBody(_InputBody);
  ZorPersistentBody* const input =
      ioOracle.GetPersistentCellFactory()->CreatePersistentBodyHelper(_InputBody, true, true, false, false);
  ioOracle.ReadProgressBar()->AddStep(-2, 1);
  ZorAutoFilletBody body(&ioOracle);
  body.SetTool(&ioTool);
  ZorListPtrZorAutoBaseAtomicOperation shells;
  body.Init(input, shells);
  body.AddAtomicOperations(shells);
  ioOracle.RemoveWarning(6121);
  if (!ioOracle.NoErrorAttached()) return;
  // Read once per process: changing the environment variable after the first analysis has no
  // effect.
  static const bool isWithoutPolyLines = ZorMathDebug::_integerGetEnv("ZorFilletAssistantNextGeneration") != 0;
  if (!isWithoutPolyLines) body.CreatePolyLines();
  if (!ioOracle.NoErrorAttached()) return;
  std::unique_ptr<ZorQelFilletAssistantGroupSet> groups = body.CreateFilletAssistantGroupSet();
  // The builder reads the groups by reference, so it must run before they are moved into the
  // member.
  _OperationSet = ZorFilletAssistantGroupSetBuilder(&ioOracle, *groups, _InputBody).Run();
  _GroupSet = std::move(groups);
}
