/*
 * Thickens a solid or offsets a skin by running a ZorThick, with up to two further tries when the
 * first one is refused: on a body whose refused faces were replaced by smoother ones, then on the
 * input again with roundings no longer required. MakeThick builds the ZorThick of each try from
 * the same stored options, so the setters have to be called before RunOperator. _FirstTry stays
 * after the run, because the retries and the getters of faces ask it what was refused.
 */
#include "ZorThickPlus.h"

#include "Registration/ZorBrindleLoad.h"
#include "Registration/ZorOperatorIds.h"
#include "ZorBorderDerivationCleanerOpe.h"
#include "ZorRegularisedBody.h"
#include "ZorRobustOffsetTools.h"
#include "offset/ZorThick.h"
#include "stream/ZorQelVersionLevel.h"

ZorThickPlus::ZorThickPlus(ZorTopData* iTopData, ZorBody* iBody) : ZorRobustOffsetOperator(iBody, iTopData) {
  _Regularisation.IsOn = ZorSwitch.ZorRegularisator;
  if (IsAtLevel(ZorQelVersionLevel_Offset_ForceApproxC2)) SetApproxOffsetMode(2, 0);
}
ZorThickPlus::~ZorThickPlus() = default;

// Without an input the answer is false, so such an operator is treated as a skin.
bool ZorThickPlus::IsSolid() const { return _Input && _Input->GetDimension() == 3; }

void ZorThickPlus::SetMandatoryFacesToRemove(const ZorListPtrZorFace& iFaces, short iMode) {
  // Calls add up: faces given earlier stay in the list with their own mode.
  for (ZorFace* face : iFaces) _RemovedFaces.push_back({KeepAlive(face), iMode});
}
void ZorThickPlus::SetJournalTypeForFaceOffset(ZorQelJournal::Type iType, ZorQelJournalInfo* iInfo) {
  _FaceType = iType;
  // Takes over iInfo. The loader passes a freshly made one and doesn't release it.
  _FaceInfo = ZorHandle<ZorQelJournalInfo>::Adopt(iInfo);
}
void ZorThickPlus::SetG0DerivationBehaviourOnBoundary(int iIsActive, int iMode) {
  // 0 means off, and 1 to 3 stand for the modes -1 to 1. A mode of 5 is cut to 1 and stored as 3,
  // from which MakeThick gets 1 again by taking off 2.
  _G0Derivation = static_cast<short>(iIsActive ? std::clamp(iMode, -1, 1) + 2 : 0);
}
void ZorThickPlus::SetOffsetMixte(unsigned char iMode, unsigned char iBlamesTrickyFacesOnly) {
  // Mode 0 can't switch the regularisation off while the global switch is on.
  _Regularisation.IsOn = iMode != 0 || ZorSwitch.ZorRegularisator;
  _BlamesTrickyFacesOnly = iBlamesTrickyFacesOnly != 0;
}

// Each face's options go to what stands for it now.
std::unique_ptr<ZorThick> ZorThickPlus::MakeThick(const ZorRegularisedBody& iBody) {
  auto thick = std::make_unique<ZorThick>(GetTopData(), iBody.GetBody());
  thick->SetFreezeMode(GetFreezeMode());
  thick->SetDefaultOffsetValue(_DefaultOffset.value_or(0));
  for (const OwnOffset& own : _OwnOffsets) thick->Append(iBody.FindImages(own.Face), own.Value);
  if (!_Propagates) thick->SetPropagationOff();
  for (const RemovedFace& removed : _RemovedFaces) thick->SetMandatoryFacesToRemove(iBody.FindImages(removed.Face), removed.Mode);
  if (_FaceType) thick->SetJournalTypeForFaceOffset(*_FaceType, _FaceInfo);
  thick->SetThickBoundaryMappingRequired(_MapsBoundary);
  thick->SetSharpBorderMode(_SharpBorderMode);
  if (_G0Derivation > 0) thick->SetG0DerivationBehaviourOnBoundary(1, _G0Derivation - 2);
  RequireRoundings(*thick, iBody.IsChanged());
  Approximate(*thick);
  return thick;
}

int ZorThickPlus::RunOperator() {
  // A result that has been set is kept: running again answers 1 and computes nothing.
  if (_Result.HasBeenThere()) return 1;
  _FirstTry = MakeThick(ZorRegularisedBody(_Input));
  // Both are left by a failed replacement of faces. Without clearing them, GetTrickyFaces or the
  // throw at the end could show what belongs to an earlier run.
  _TrickyFaces = {};
  _RegularisationError = {};
  try {
    return ZorRunOrRetry(
        _Regularisation.IsOn,
        [&] {
          const int answer = _FirstTry->Run();
          SetResult(CleanBorders(*_FirstTry, _Input));
          return answer;
        },
        [&](ZorTopOpInError& ioRefusal) {
          // A nonzero answer ends the retries here; with 0 the run without roundings gets its
          // turn.
          if (const int answer = ZorTryOrZero([&] { return RunOnSmootherFaces(ioRefusal); })) return answer;
          return RunWithoutRoundings();
        });
  } catch (ZorXHContext&) {
    // With no error kept by RunOnSmootherFaces, the caught one goes on unchanged.
    if (!_RegularisationError) throw;
  }
  ZorError* const error = _RegularisationError;
  // The extra reference is for the throw, as the member keeps its own. Throwing after the catch
  // block means that the first error has been let go by then.
  error->AddRef();
  error->Throw();
}

// The largest one, along the normals of the faces, which lead into the matter of a solid. It must lead where the refused faces
// were to go.
double ZorThickPlus::GetOffsetToRegularise() {
  // The own values of a solid count outwards, against the normals, hence the change of sign. With
  // a default of 2 and own values 1 and -3, the offset starts at -2, 1 is too short to replace it,
  // and -3 makes it 3.
  const double side = IsSolid() ? -1 : 1;
  double offset = side * _DefaultOffset.value_or(0);
  // Below this level an own value counts by its length alone, so 3 gives 3 instead of -3, and the
  // refused way is left out.
  const bool keepsSign = IsAtLevel(ZorQelVersionLevel_Offset_ImproveOffsetDiagnosis);
  if (IsSolid())
    for (const OwnOffset& own : _OwnOffsets)
      if (std::abs(own.Value) > std::abs(offset)) offset = keepsSign ? -own.Value : std::abs(own.Value);
  return keepsSign ? ZorIncludeWay(offset, side * _FirstTry->GetRefusedWay()) : offset;
}

// An answer of 0 means that this way didn't help, and RunOperator goes on to the next one.
int ZorThickPlus::RunOnSmootherFaces(ZorTopOpInError& ioRefusal) {
  ZorListPtrZorFace faces;
  ZorRawCollint numbers;
  _FirstTry->GetFacesToRegularise(faces, numbers);
  if (faces.Size() == 0) return 0;
  ZorQelOutput::GetOut() << "ACTIONPLUS\n";
  ZorRegularisedBody body(_Input);
  try {
    if (!ReplaceFaces(body, *GetTopData(), faces, numbers, GetOffsetToRegularise())) return 0;
  } catch (ZorXHContext& caught) {
    // GetTrickyFaces shows these instead of those of the first try when only tricky faces are
    // blamed.
    _TrickyFaces = body.GetTrickyFaces();
    const auto* const error = dynamic_cast<const ZorTopOpInError*>(caught.Get());
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    if (error) error->GetDiagnosisList(diagnoses, _BlamesTrickyFacesOnly);
    if (diagnoses.Size() == 0) return 0;
    // Either the error itself is kept, for RunOperator to throw in place of the refusal, or its
    // diagnoses are put on the refusal. An error of another type has no diagnoses and was dropped
    // above.
    if (_BlamesTrickyFacesOnly)
      _RegularisationError = ZorHandle<ZorError>::Adopt(caught.Take());
    else
      ioRefusal.SetDiagnosisList(diagnoses, 1);
    return 0;
  }
  const std::unique_ptr<ZorThick> thick = MakeThick(body);
  const int answer = thick->Run();
  if (answer == 0) return 0;
  // The borders are mended against the body that was really moved, which is the smoothed one here
  // and not _Input.
  SetResult(CleanBorders(*thick, body.GetBody()));
  WarnOfReplacedFaces(ioRefusal);
  return answer;
}

int ZorThickPlus::RunWithoutRoundings() {
  if (!MayRoundingsVanish(*_FirstTry)) return 0;
  const std::unique_ptr<ZorThick> thick = MakeThick(ZorRegularisedBody(_Input));
  // Has to come after MakeThick, which sets what is required of the roundings, and before Run.
  thick->SetRoundingsRequired(false);
  const int answer = thick->Run();
  if (answer != 0) SetResult(CleanBorders(*thick, _Input));
  return answer;
}

// The result, with mended borders where the debug switch asks for it. Solids have none.
ZorBody* ZorThickPlus::CleanBorders(ZorThick& iThick, ZorBody* iMoved) {
  ZorBody* const result = iThick.GetResult();
  if (!ZorSwitch.ZorOffset_BorderDerivationCleaner || !result || IsSolid()) return result;
  const std::unique_ptr<ZorBorderDerivationCleanerOpe> cleaner(
      ZorCreateTopBorderDerivationCleaner(GetTopData(), iMoved, result, iThick.GetHookingEdgesList()));
  cleaner->Run();
  return cleaner->GetCleanedBody();
}

// The warning takes over what the refusal shows.
void ZorThickPlus::WarnOfReplacedFaces(ZorTopOpInError& ioRefusal) {
  constexpr int keepsWarnings = 701;
  if (GetWarningMode() != keepsWarnings) return;
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  ioRefusal.GetDiagnosisList(diagnoses, 1);
  // The two lists of places are gathered over all diagnoses, so that a single warning covers them.
  ZorListPtr<ZorBody> places, otherPlaces;
  for (const ZorQelDiagnosis* diagnosis : diagnoses) {
    ZorListPtr<ZorBody> first, second;
    diagnosis->GetLocation(first, second, 0);
    places.Append(first);
    otherPlaces.Append(second);
  }
  const auto warning = ZorHandle<ZorQelDiagnosis>::Adopt(
      new ZorQelDiagnosis("TopOpInThickPlusRegularizedFaces_ERR_6582", "ZorTopologicalOperators"));
  warning->SetLocation(places, otherPlaces, 0);
  AppendWarning(warning);
  ioRefusal.SetDiagnosisList({}, 0);
}

void ZorThickPlus::GetTrickyFaces(ZorListPtrZorFace& oFaces) const {
  oFaces = {};
  // After a success, or before any run, the list stays empty.
  if (_Result.HasBeenThere() || !_FirstTry) return;
  if (_BlamesTrickyFacesOnly && _TrickyFaces.Size() > 0)
    oFaces = _TrickyFaces;
  else
    _FirstTry->GetTrickyFaces(oFaces, _BlamesTrickyFacesOnly);
}
void ZorThickPlus::GetFacesToRegularise(ZorListPtrZorFace& oFaces, ZorRawCollint& oNumbers) const {
  oFaces = {};
  oNumbers = {};
  if (!_Result.HasBeenThere() && _FirstTry) _FirstTry->GetFacesToRegularise(oFaces, oNumbers);
}
void ZorThickPlus::GetFacesToIgnore(ZorListPtrZorFace& oFaces) const {
  oFaces = {};
  if (!_Result.HasBeenThere() && _FirstTry) _FirstTry->GetFacesToIgnore(oFaces);
}

const ZorString& ZorThickPlus::GetOperatorId() const { return ZorOperatorIds::ZorThickPlus; }
void ZorThickPlus::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(_Input, 33);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}
