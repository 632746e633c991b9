/*
 * The operator's outer shell: it takes the input, lets ZorRegulImp do the work and publishes the
 * result. The setters store each value twice, in the implementation for the run and in the
 * operator's own members for recording and dumping, so both must change together. WriteInput puts
 * the base operator's data first and its own record after it. ZorLoadZorRegul reads in the same
 * order and feeds a new operator through the same setters.
 */
#include "ZorRegul.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorRegulImp.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"

namespace {

// The order of the fields is the stored layout. A new field belongs at the end, behind a version
// test, or older records would be read wrongly.
struct RegulRecord {
  static constexpr std::int16_t Version = 2;
  struct Problem {
    std::int32_t Tag = 0, Diagnosis = 0;
    void Fields(ZorRecordFields& ioFields) { ioFields(Tag, Diagnosis); }
  };
  std::vector<Problem> Problems;
  double Offset = 0, Deviation = 0;
  std::int32_t ConstructionMode = 0;
  bool IsLocal = false;
  void Fields(ZorRecordFields& ioFields) {
    ioFields.List(Problems);
    ioFields(Offset, Deviation, ConstructionMode);
    // Records of version 1 stop before this field, which then keeps its default, false.
    if (ioFields.GetVersion() >= 2) ioFields(IsLocal);
  }
};

}  // namespace

ZorRegul::ZorRegul(ZorTopData* iTopData, ZorBody* iBody)
    : ZorTopOperator(iBody ? iBody->GetFactory() : nullptr, iTopData),
      _InputBody(iBody),
      _Imp(std::make_unique<ZorRegulImp>(iTopData, iBody)) {}

// Defined here, where ZorRegulImp is a complete type, as the owning pointer needs in order to
// delete it.
ZorRegul::~ZorRegul() = default;

int ZorRegul::Run() { return ZorTopOperator::Run(); }

const ZorString& ZorRegul::GetDefaultOperatorId() { return ZorOperatorIds::ZorRegul; }
const ZorString& ZorRegul::GetOperatorId() const { return GetDefaultOperatorId(); }

ZorExtQelReplay* ZorRegul::IsRecordable(short& oFirst, short& oSecond) { return ZorCreateStreamFactory(oFirst, oSecond); }

void ZorRegul::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(_InputBody, ZorModifiedInput);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

unsigned char ZorRegul::OnSurfFuzzyOfProgressEvent(double) { return 0; }

int ZorRegul::SetProblemFace(ZorFace* iFace, int iDiagnosis) {
  // Faces and diagnoses are parallel lists, paired by index when they are written, so both must
  // grow together.
  _ProblemFaces.Append(KeepAlive(iFace));
  _FaceDiagnoses.Append(iDiagnosis);
  return _Imp->SetProblemFace(iFace, iDiagnosis);
}

void ZorRegul::SetOffsetValue(double iOffset) { _Imp->Context.Offset = _Offset = iOffset; }
void ZorRegul::SetDeviationAllowed(double iDeviation) { _Imp->Context.DeviationAllowed = _DeviationAllowed = iDeviation; }
void ZorRegul::SetConstructionMode(int iMode) { _Imp->Context.ConstructionMode = _ConstructionMode = iMode; }
void ZorRegul::SetNoTrim(int iIs) { _Imp->Context.NoTrim = _NoTrim = iIs; }
void ZorRegul::SetLocalRegularization(unsigned char iIs) {
  _LocalRegularization = iIs;
  _Imp->IsLocal = iIs != 0;
}

int ZorRegul::RunOperator() {
  // An earlier result is cleared first, so none is left standing if the check or the run throws.
  SetResult(nullptr);
  ZorRequireWithinModel(GetFactory(), {_Offset, _DeviationAllowed}, ZorErrors::TopOpInRegulOffsetFailure_ERR_6952);
  const int code = _Imp->CompleteRun();
  // Set whatever the code says, so a caller has to look at the code as well as at the result.
  SetResult(_Imp->GetResult());
  return code;
}

int ZorRegul::GetFacesImages(ZorListPtrZorFace& iFaces, ZorListPtrZorFace& oImages) const {
  _Imp->GetFacesImages(iFaces, oImages);
  return 1;
}

int ZorRegul::GetRegulTrickyFaces(ZorListPtrZorFace& ioFaces) const {
  // Appends to what the caller's list already holds.
  ioFaces.Append(_Imp->GetTrickyFaces());
  return 1;
}

void ZorRegul::WriteInput(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  RegulRecord record{{}, _Offset, _DeviationAllowed, _ConstructionMode, _LocalRegularization != 0};
  // A null face is written with tag 0, which keeps each diagnosis at its own face.
  for (int i = 1; i <= _ProblemFaces.Size(); i++)
    record.Problems.push_back(
        {_ProblemFaces[i] ? static_cast<std::int32_t>(_ProblemFaces[i]->GetPersistentTag()) : 0, _FaceDiagnoses[i]});
  ZorWriteRecord(ioStream, record);
}

ZorRegul* ZorLoadZorRegul(ZorQelStream& ioStream) {
  const ZorLoadedBase base(ioStream);
  if (!base.Factory) return nullptr;
  // The body is the first object of the first list, or of the second when the first is empty.
  // Anything but a body ends the loading with null.
  auto* const body = dynamic_cast<ZorBody*>((base.First.Size() > 0 ? base.First : base.Second).GetOrNull(1));
  if (!body) return nullptr;
  RegulRecord record;
  if (!ZorReadRecord(ioStream, record)) {
    ZorQelnull();
    return nullptr;
  }
  // The base is const and the constructor wants a pointer to data it may change, hence the copy.
  ZorTopData topData = base.TopData;
  auto regul = std::make_unique<ZorRegul>(&topData, body);
  // A tag that leads to no face is left out together with its diagnosis; the other problems are
  // still set.
  for (const RegulRecord::Problem& problem : record.Problems)
    if (auto* const face = dynamic_cast<ZorFace*>(base.Factory->FindObject(problem.Tag)))
      regul->SetProblemFace(face, problem.Diagnosis);
  regul->SetOffsetValue(record.Offset);
  regul->SetDeviationAllowed(record.Deviation);
  regul->SetConstructionMode(record.ConstructionMode);
  regul->SetLocalRegularization(record.IsLocal);
  base.Restore(regul.get());
  // Until here the operator is deleted if a step throws; now it belongs to the caller.
  return regul.release();
}

void ZorRegul::Dump(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  const auto tagOf = [](const ZorIQelObject* iObject) { return iObject ? iObject->GetPersistentTag() : 0; };
  ioOutput << "**** Regularisation operation ****\nInputBody : " << tagOf(_InputBody) << "\nFaces :";
  for (const ZorFace* face : _ProblemFaces) ioOutput << " " << tagOf(face);
  ioOutput << "\nOffset Value : " << _Offset << "\nDeviation : " << _DeviationAllowed
           << "\nConstruction Mode : " << _ConstructionMode
           << "\nLocalRegularization : " << (_LocalRegularization ? "Activated" : "Desactivated") << "\n";
}
