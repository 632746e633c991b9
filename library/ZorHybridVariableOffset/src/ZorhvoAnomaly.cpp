/*
 * Records the problems met during an offset and turns them into diagnoses. One table tells for
 * each kind which error it stands for and whether it is fatal. A new anomaly enters the context's
 * Anomalies family through its base class, and the two static methods later read that family:
 * RaiseFatal raises the fatal ones together, HandOverWarnings gives the others to the operator.
 */
#include "ZorhvoAnomaly.h"

#include "ZorhvoErrors.h"
#include "ZorhvoUtil.h"
#include "system/ZorNamedErrors.h"

namespace {

struct Description {
  ZorhvoAnomaly::Kind Kind;
  bool IsFatal;
  ZorNamedError Error;
};
constexpr Description Descriptions[] = {
    {ZorhvoAnomaly::NoConstraintOnVariableShell, true, ZorErrors::TopOpInVarOffNoConst_ERR_7632},
    {ZorhvoAnomaly::NotLieOnBoundary, true, ZorErrors::TopOpIntVarOffLieOnNoBoundary_ERR_7657},
    {ZorhvoAnomaly::Tearing, true, ZorErrors::TopOpInVarOffTearing_ERR_7631},
    {ZorhvoAnomaly::NoValueOnVariableWire, true, ZorErrors::TopOpInVarOffUnderDefined_ERR_7630},
    {ZorhvoAnomaly::WarningExtrapolation, false, ZorErrors::TopOpInVarOffExtrapolationPb_ERR_7659},
    {ZorhvoAnomaly::WarningSplit, false, ZorErrors::TopOpInVarOffSplitPb_ERR_7700},
    {ZorhvoAnomaly::VertexNotUsed, true, ZorErrors::TopOpIntVarOffVertexNotUsed_ERR_7701},
    {ZorhvoAnomaly::SplittingWireVertex, false, ZorErrors::TopOpIntVarOffSplittingWireVertex_ERR_7702},
    {ZorhvoAnomaly::ImplicitVertex, false, ZorErrors::TopOpIntVarOffImplicitVertex_ERR_7703},
    {ZorhvoAnomaly::RedundantVertex, false, ZorErrors::TopOpIntVarOffRedundantVertex_ERR_7704},
};
// The result of the search is dereferenced straight away, so a new kind needs its own row in the
// table.
const Description& Describe(ZorhvoAnomaly::Kind iKind) { return *std::ranges::find(Descriptions, iKind, &Description::Kind); }

}  // namespace

ZorhvoAnomaly::ZorhvoAnomaly(ZorhvoContext& ioContext, Kind iKind, const ZorListPtrZorCell& iCells)
    : ZorhvoAlgoElt(ioContext, ioContext.Anomalies), _Context(ioContext), _Kind(iKind), _Cells(iCells.begin(), iCells.end()) {}

bool ZorhvoAnomaly::IsFatal() const { return Describe(_Kind).IsFatal; }
const ZorNamedError& ZorhvoAnomaly::GetError() const { return Describe(_Kind).Error; }

ZorBody* ZorhvoAnomaly::GetHighlightBody() {
  // The body is built and named once, at the first request, and later calls return the same one.
  if (_HighlightBody) return _HighlightBody;
  ZorListPtrZorCell cells;
  for (ZorCell* cell : _Cells) cells.Append(cell);
  _HighlightBody = ZorhvoUtil::CreateBody(_Context, cells);
  ZorhvoUtil::NameBody(_Context, _HighlightBody, IsFatal() ? "Error" : "Warning", GetNumber());
  return _HighlightBody;
}

void ZorhvoAnomaly::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoAlgoElt::Dump(ioOutput);
  ioOutput << " Error Name = " << GetError().Key << "\n _ErrorType = " << (IsFatal() ? "FatalErrorType" : "WarningErrorType")
           << "\n";
  for (const ZorCell* cell : _Cells) ZorhvoUtil::DumpTag(ioOutput, "  _Cell", cell);
}

void ZorhvoAnomaly::RaiseFatal(const ZorhvoContext& iContext) {
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  std::vector<ZorhvoAnomaly*> anomalies = iContext.Anomalies.NewestFirst();
  std::erase_if(anomalies, [](const ZorhvoAnomaly* iAnomaly) { return !iAnomaly->IsFatal(); });
  // Neighbours of the same kind share one diagnosis. Only the inner loop moves i on, by at least
  // one, because the anomaly it starts with gave the kind. Kinds A, A, B, A give three diagnoses
  // with two, one and one places.
  for (std::size_t i = 0; i < anomalies.size();) {
    const Kind kind = anomalies[i]->GetKind();
    ZorListPtrZorBody places;
    for (; i < anomalies.size() && anomalies[i]->GetKind() == kind; i++) places.Append(anomalies[i]->GetHighlightBody());
    diagnoses.Append(ZorhvoUtil::Diagnose(Describe(kind).Error, places));
  }
  // Without a fatal anomaly the call simply returns.
  if (diagnoses.Size() > 0) ZorhvoUtil::RaiseAll(diagnoses);
}

void ZorhvoAnomaly::HandOverWarnings(const ZorhvoContext& iContext) {
  for (ZorhvoAnomaly* anomaly : iContext.Anomalies.NewestFirst())
    if (!anomaly->IsFatal()) {
      const auto warning =
          ZorHandle<ZorQelDiagnosis>::Adopt(ZorhvoUtil::Diagnose(anomaly->GetError(), anomaly->GetHighlightBody()));
      iContext.GetOperator()->AppendWarning(warning);
    }
}
