/*
 * Puts the offset behind the platform's operator interface and hands nearly all work to the
 * implementation it owns. After the input and the modes are set there are two ways to a result:
 * Run, which comes to RunOperator and does everything, or ComputeConstraints, RunOnSubBody for
 * each skin and RunJoin. The flag _RunsInSteps and the state of _Result keep the two from mixing
 * and a result from being computed twice.
 */
#include "ZorHybridVariableOffsetOpe.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorHybridVariableOffsetImp.h"
#include "ZorhvoErrors.h"
#include "ZorhvoInputWire.h"
#include "ZorhvoSubBodyOffset.h"
#include "ZorhvoUtil.h"
#include "stream/ZorQelProgressBar.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorStoppableRun.h"

// Called while the base class is being initialized, as the factory is asked of the base surface
// there. A check in the constructor's body would come too late for a null surface.
static ZorBody* CheckInput(const ZorTopData* iTopData, ZorBody* iBaseSurface) {
  if (!iTopData || !iBaseSurface) ZorRaise(ZorErrors::TopOpInNull);
  return iBaseSurface;
}

// Cuts and extensions that fail are told by warnings, so they are kept from the start.
ZorHybridVariableOffsetOpe::ZorHybridVariableOffsetOpe(ZorTopData* iTopData, ZorBody* iBaseSurface)
    : ZorTopOperator(CheckInput(iTopData, iBaseSurface)->GetFactory(), iTopData) {
  constexpr int keepsWarnings = 701;
  SetWarningMode(keepsWarnings);
  // Comes last because the implementation is given this operator, whose base part is complete by
  // now.
  _Implementation = std::make_unique<ZorHybridVariableOffsetImp>(this, iBaseSurface);
}
ZorHybridVariableOffsetOpe::~ZorHybridVariableOffsetOpe() {
  // The implementation is destroyed after this body, so whatever it dumps on its way out follows
  // this line.
  ZorQelOutput::GetOut() << "HybridVariableOffset -- End of the destruction\n";
}

// The caller owns the operator. Null input is told by an error from the constructor, not by a null
// result.
ZorHybridVariableOffsetOpe* ZorCreateTopHybridVariableOffset(ZorTopData* iTopData, ZorBody* iBaseSurface) {
  ZorQelOutput::GetOut() << "HybridVariableOffset -- Beginning of the creation.\n";
  return new ZorHybridVariableOffsetOpe(iTopData, iBaseSurface);
}

void ZorHybridVariableOffsetOpe::AppendSubBody(ZorBody* iSkin, short iOrientation, const ZorListPtrZorFace& iFacesToRemove,
                                               const double* iValue) {
  _Implementation->AppendSubBody(iSkin, iOrientation, iFacesToRemove, iValue);
}
// The skin must have been given before. The faces count as the user's own, like those passed with
// the skin, so they are recorded for a replay.
void ZorHybridVariableOffsetOpe::AppendFacesToRemoveToSubBody(ZorBody* iSkin, const ZorListPtrZorFace& iFaces) {
  ZorhvoNeed(_Implementation->Context.FindSubBodyOffset(iSkin))->AppendFacesToRemove(iFaces, true);
}
void ZorHybridVariableOffsetOpe::AppendWireBody(ZorBody* iWire, const double* iFirstValue, const double* iLastValue) {
  _Implementation->AppendWireBody(iWire, iFirstValue, iLastValue);
}
void ZorHybridVariableOffsetOpe::AppendVertexBody(ZorBody* iVertex, double iValue) {
  _Implementation->AppendVertexBody(iVertex, iValue);
}
void ZorHybridVariableOffsetOpe::AppendMediumWireBody(ZorBody* iWire, double iValue) {
  _Implementation->AppendMediumWireBody(iWire, iValue);
}

// The modes are just stored, without a check, and take effect when the computation reads them.
// They have to be set before Run or ComputeConstraints.
void ZorHybridVariableOffsetOpe::SetMultiConstantMode(short iMode) { _Implementation->Context.MultiConstantMode = iMode; }
// Replaces the mode 3 that AppendMediumWireBody sets, so it belongs before the medium wires are
// appended.
void ZorHybridVariableOffsetOpe::SetMediumCurveMode(short iMode) { _Implementation->Context.MediumCurveMode = iMode; }
void ZorHybridVariableOffsetOpe::SetPartialResultMode(short iMode) { _Implementation->Context.PartialResultMode = iMode; }
void ZorHybridVariableOffsetOpe::SetCompositeOptionsMode(short iMode) { _Implementation->Context.CompositeOptionsMode = iMode; }
void ZorHybridVariableOffsetOpe::SetLinearDeformationMode(short iMode) { _Implementation->Context.LinearDeformationMode = iMode; }
void ZorHybridVariableOffsetOpe::SetTangentMultiConstantAllowedMode(short iMode) {
  _Implementation->Context.TangentMultiConstantAllowedMode = iMode;
}
void ZorHybridVariableOffsetOpe::SetLayDownTolerance(double iTolerance) { _Implementation->SetLayDownTolerance(iTolerance); }
void ZorHybridVariableOffsetOpe::SetQelProgressBar(ZorQelProgressBar* iProgressBar) {
  _Implementation->Context.ProgressBar = iProgressBar;
}
// Can be const because the mode is kept in the implementation's context and not in the operator
// itself.
void ZorHybridVariableOffsetOpe::SetQelMode(short iMode) const { _Implementation->Context.DebugObjectMode = iMode; }

// The platform records the operator as for a run.
void ZorHybridVariableOffsetOpe::ComputeConstraints() {
  // Must be set before Run: it makes RunOperator return at once, so that the platform does its
  // part around an empty run. The real computation comes after it.
  _RunsInSteps = true;
  Run();
  SetResult(nullptr);
  _Implementation->ComputeConstraints();
}
// Turns success into 0 and failure into 1, the reverse of what the implementation returns. What
// refused can then be asked for with the two getters for the skin.
short ZorHybridVariableOffsetOpe::RunOnSubBody(ZorBody* iSkin) { return _Implementation->RunOnSubBody(iSkin) ? 0 : 1; }
void ZorHybridVariableOffsetOpe::RunJoin() {
  if (_Result.HasBeenThere()) ZorhvoRaiseInternalData();  // the journal would tell everything twice
  SetResult(_Implementation->RunJoin());
}

// The returned 1 says nothing about success: it is the same when there was nothing to do, when the
// user stopped the run and when a result was made. Failures come as errors.
int ZorHybridVariableOffsetOpe::RunOperator() {
  // In steps the caller does the work, and a result that was made once isn't made again.
  if (_RunsInSteps || _Result.HasBeenThere()) return 1;
  ZorBody* result = nullptr;
  const auto run = [&] { result = _Implementation->Run(); };
  // The result leaves by the captured variable. A stopped run may have left something there, so it
  // is used only when the run came to its end. Of the 100 units of progress the constraints
  // advance 20 and the final join 10.
  const bool isDone = ZorRunUntilStopped(GetFactory(), _Implementation->Context.ProgressBar, 0, 100, run);
  SetResult(isDone ? result : nullptr);
  return 1;
}

void ZorHybridVariableOffsetOpe::GetTrickyFacesOnSubShellBody(ZorBody* iSkin, ZorListPtrZorFace& oFaces) const {
  const ZorhvoSubBodyOffset* const skin = _Implementation->Context.FindSubBodyOffset(iSkin);
  if (!skin) ZorhvoRaiseInvalidInput("this skin was never given");
  // Asks for the faces of all attempts. In a partial result the last attempt may have succeeded
  // just because the refusing faces were left out, and the caller still has to learn of them.
  oFaces = skin->GetTrickyFaces(true);
}
void ZorHybridVariableOffsetOpe::GetOffsetErrorOnSubShellBody(ZorBody* iSkin, ZorError*& oError) const {
  const ZorhvoSubBodyOffset* const skin = _Implementation->Context.FindSubBodyOffset(iSkin);
  if (!skin) ZorhvoRaiseInvalidInput("this skin was never given");
  // Null when the skin has no error. The skin keeps its own hold on the error it hands out.
  oError = skin->GetOffsetError();
}
void ZorHybridVariableOffsetOpe::GetErrorWithPartialResultMode(ZorError*& oError) const {
  // Stays null unless a skin failed in a full run with partial results on; ComputeConstraints
  // clears it.
  oError = _Implementation->PartialResultError;
}

const ZorString& ZorHybridVariableOffsetOpe::GetDefaultOperatorId() { return ZorOperatorIds::HybridVariableOffset; }
const ZorString& ZorHybridVariableOffsetOpe::GetOperatorId() const { return GetDefaultOperatorId(); }
ZorExtQelReplay* ZorHybridVariableOffsetOpe::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

void ZorHybridVariableOffsetOpe::RequireDefinitionOfInputAndOutputObjects() {
  const ZorhvoHybridVariableOffsetContext& context = _Implementation->Context;
  // The base surface is declared first, since the loader takes input body 1 for it.
  AddInputBody(context.BaseSurface, 32);
  for (const ZorhvoSubBodyOffset* skin : context.SubBodies.NewestFirst())
    if (skin->IsGiven()) AddInputBody(skin->GetBody(), 32);
  for (const ZorhvoInputWire* wire : context.InputWires.NewestFirst()) AddInputBody(wire->GetBody(), 32);
  for (const ZorhvoInputVertex* vertex : context.InputVertices.NewestFirst()) AddInputBody(vertex->Body, 32);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

void ZorHybridVariableOffsetOpe::WriteInput(ZorQelStream& ioStream) {
  // The platform's part goes before the record, and the loader reads them in the same order.
  ZorTopOperator::WriteInput(ioStream);
  _Implementation->WriteInput(ioStream);
}
void ZorHybridVariableOffsetOpe::Dump(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  _Implementation->Dump(ioOutput);
}
void ZorHybridVariableOffsetOpe::DumpOutput(ZorQelOutput& ioOutput) {
  ZorTopOperator::DumpOutput(ioOutput);
  _Implementation->DumpOutput(ioOutput);
}
