/*
 * Rounds the edges of one body, and tries again with other settings when an attempt fails in a way
 * that these may cure. RunOperator prepares the input, builds one judge for all attempts and then
 * creates a Run object for each. A Run sets up the tool, builds and sews the fillets, finishes the
 * skin and delivers the body with its journal to the operator. Errors and warnings gather in the
 * oracle of the Run; RunOperator takes the error after Execute to choose the next attempt, and
 * silences the warnings of those it gives up.
 */
#include "ZorTopSingleAutoFilletImpl.h"

#include <algorithm>
#include <map>
#include <optional>
#include <unordered_map>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBaseOracle.h"
#include "AutoBase/ZorAutoBaseSession.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "AutoFillet/ZorAutoFilletBuildableObjectsGenerator.h"
#include "Registration/ZorOperatorIds.h"
#include "cut/ZorEndedCurves.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "persistent/ZorPersistentUtilities.h"
#include "round/ZorNarrowFaceRemoval.h"
#include "round/ZorTouchingHollows.h"
#include "search/ZorTopPropagationFace.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorTopTools.h"

// Everything that lives as long as one run. What warns and what fails is kept by the oracle until the end.
class ZorTopSingleAutoFilletImpl::Run {
 public:
  struct PartedSolid {  // whose hollows touched
    ZorHandle<ZorQelJournalList> Journal;
    ZorTemporary<ZorBody> Body;  // null: none did
  };
  // Settings of one attempt. Parted is a reference, so the parted solid must outlive all attempts.
  struct Attempt {
    bool MayFacesVanish;
    const PartedSolid& Parted;
    const ZorNarrowFaceRemoval* Passed = nullptr;  // with what the balls pass over
    bool IsCareful = false;                        // the engine checks each step, too, and what was sewn stays as it is
  };
  Run(ZorTopSingleAutoFilletImpl& ioOperator, const Attempt& iAttempt, const ZorSkinJudge& iJudge);
  Run(const Run&) = delete;
  Run& operator=(const Run&) = delete;
  ~Run();
  void Execute();
  // To be called before the Run is destroyed, as the error is held by its oracle.
  ZorError* TakeError() { return _Oracle.TakeAttachedError(); }
  // The destructor sends the collected warnings to the master operator; with none set, those of a
  // discarded attempt reach nobody.
  void DropWarnings() { _Oracle.SetMasterOperator(nullptr); }
  bool IsSpoilt() const { return _IsSpoilt; }          // there was a result, but no sound one
  bool IsIncomplete() const { return _IsIncomplete; }  // and so it isn't wanted

 private:
  bool HasFailed() const { return !_Oracle.NoErrorAttached(); }
  void WarnOfSeveralShells();
  void WarnOfUnsoundFaces(const ZorBody* iBody, const ZorBody* iKnown, const ZorNamedError& iWarning);
  ZorPersistentBody* FindInputBody();
  ZorPersistentBody* FindStartBody();
  void SetUpTool();
  void RoundEdges();
  void ComputePreview(const ZorListPtrZorAutoBasePolyPoint& iOutside);
  void Finish();
  std::vector<ZorSkinFault> FinishSkin();
  void Deliver();
  void FillJournal() const;

  ZorTopSingleAutoFilletImpl& _Impl;
  ZorAutoFilletOptions& _Options;
  // A copy, so RunOperator can change the settings for the next attempt while this one is still
  // alive.
  Attempt _Attempt;
  const ZorSkinJudge& _Judge;
  ZorAutoBaseSession _Session;
  ZorAutoBaseThreadContext _OwnContext;
  ZorAutoBaseThreadContext* _Context;
  // The order of the members matters from here: the oracle needs the context, the journal and both
  // bodies are made through the oracle, and the start body is derived from the input body.
  ZorAutoBaseOracle _Oracle;
  ZorPersistentCellsJournal _Journal;
  ZorPersistentBody *_InputBody, *_StartBody;  // the second one without what the balls pass over
  ZorAutoConstantFilletTool _Tool;
  ZorAutoFilletBody _Body;
  // Stays null if nothing was sewn or if the result was incomplete though full success was
  // demanded, or spoilt.
  ZorPersistentBody* _Rounded = nullptr;  // what the caller gets unless he stops the run
  bool _IsDelivered = false, _IsSpoilt = false, _IsIncomplete = false;
};

static ZorPersistentCellFactory* FindCellFactory(ZorPersistentCellFactory* iGiven,
                                                 std::unique_ptr<ZorPersistentCellFactory>& ioOwned,
                                                 ZorSoftwareConfiguration* iConfiguration) {
  if (iGiven) return iGiven;
  // Made at the first attempt and owned by the operator, so that it serves the later ones too and
  // its cells outlive a single Run.
  if (!ioOwned) ioOwned = std::make_unique<ZorPersistentCellFactory>(iConfiguration);
  return ioOwned.get();
}

ZorTopSingleAutoFilletImpl::Run::Run(ZorTopSingleAutoFilletImpl& ioOperator, const Attempt& iAttempt, const ZorSkinJudge& iJudge)
    : _Impl(ioOperator),
      _Options(ioOperator._Options),
      _Attempt(iAttempt),
      _Judge(iJudge),
      _Session(ioOperator.GetFactory()),
      _OwnContext(ioOperator.GetFactory()),
      _Context(ioOperator._ThreadContext ? ioOperator._ThreadContext : &_OwnContext),
      _Oracle(ioOperator.GetTopData()->GetSoftwareConfiguration(), ZorGetTolerance(ioOperator.GetFactory()), _Context,
              FindCellFactory(ioOperator._PersistentCellFactory, ioOperator._OwnedPersistentCellFactory,
                              ioOperator.GetTopData()->GetSoftwareConfiguration())),
      _Journal(_Oracle.GetPersistentCellFactory(), _Oracle.GetSoftwareConfiguration(), _Context, !_Options._AutoFilletV1),
      _InputBody(FindInputBody()),
      _StartBody(FindStartBody()),
      _Tool(&_Oracle),
      _Body(&_Oracle) {
  double from = 0, to = 100;
  ZorQelProgressBar* const bar = _Impl.GetParentProgressBar(from, to);
  _Oracle.SetQelProgressBar(bar, from, to);
  _Oracle.SetMasterOperator(_Impl._Operator);
  _Oracle.SetCheckData(ZorHandle<ZorVLXAutoBaseCheckData>::Adopt(new ZorVLXAutoBaseCheckData));
  if (!_Options._AutoFilletV1) {
    _Oracle.ActivateOracleSwitch(1);
    // _Options refers to the options of the operator, so this setting outlasts the Run.
    _Options._FitTrimRibbon = true;
  }
  if (_Options._ForceParanoidMode) _Oracle.ForceParanoidMode();
}

ZorTopSingleAutoFilletImpl::Run::~Run() {
  ZorPersistentBody* const rounded = _Body.GetResultBody();
  // A result that wasn't delivered is removed, be it refused, failed or interrupted. If it is
  // still the start body, it is left to the next line, which spares the input.
  if (!_IsDelivered && rounded != _StartBody) _Oracle.GetPersistentCellFactory()->RemoveBody(rounded);
  if (_StartBody != _InputBody) _Oracle.GetPersistentCellFactory()->RemoveBody(_StartBody, false);
  if (!ZorAUTOOPDEBUG::IsNoCleanDebugEnabled()) {
    for (ZorAutoFilletParting* const parting : _Options._PartingElements) parting->Clean();
    _Oracle.ReadCheckData()->Dump(ZorQelOutput::GetOut());
  }
  // Must come before the warnings are sent, which the last line does even if Execute was left by
  // an exception.
  if (_Impl._Mute > 0) _Oracle.RemoveWarning(8055);
  _Oracle.ReallySendWarnings();
}

ZorPersistentBody* ZorTopSingleAutoFilletImpl::Run::FindInputBody() {
  // A persistent input belongs to a caller who works through several passes; its cells are used as
  // they are, without freezing or creating anything.
  if (_Impl._PersistentInputBody) return _Impl._PersistentInputBody;
  FreezeZorBody(_Impl._InputBody);
  ZorPersistentBody* const body =
      _Oracle.GetPersistentCellFactory()->CreatePersistentBodyHelper(_Impl._InputBody, true, true, false, false);
  if (_Oracle.IsSwitchActive(ZorQelVersionLevel_AutoFillet_SkinJournal))
    body->CreateDomainDimAndBorderCellsFromBodyDomains(_Context);
  return body;
}

// Chooses the body that is really rounded: the one without narrow faces if there is one, else the
// one with parted hollows, else the input itself. In the last case both members point to the same
// body, which the destructor checks before it removes anything.
ZorPersistentBody* ZorTopSingleAutoFilletImpl::Run::FindStartBody() {
  ZorBody* start = _Attempt.Parted.Body.get();
  ZorQelJournalList* journal = _Attempt.Parted.Journal;
  if (_Attempt.Passed) {
    start = _Attempt.Passed->GetResult();
    journal = _Attempt.Passed->GetJournal();
  }
  if (!start) return _InputBody;
  ZorPersistentBody* const body = _Oracle.GetPersistentCellFactory()->CreatePersistentBody(_Context, start, 1);
  const ZorTopJournalSpy spy(_Oracle.GetSoftwareConfiguration());
  // Links the cells of the input with those of the changed body through the journal of that
  // change, so that the result can be traced to the faces the caller knows.
  _InputBody->CreateCellsRepresentationFromJournal(_Context, body, journal, &spy, 0);
  return body;
}

void ZorTopSingleAutoFilletImpl::Run::WarnOfSeveralShells() {
  const ZorBody* const body = _Impl._InputBody;
  // The body is null if the input was given as a persistent one; then there is no warning about
  // shells.
  if (!body || !_Oracle.IsSwitchActive(ZorQelVersionLevel_Fillet_R19SP1)) return;
  if (body->GetDomains(2, 2).Size() <= 1) return;
  const ZorNamedError& warning = ZorErrors::TopOpInAutoFilletMultipleShells_ERR_8063;
  _Oracle.SendWarning(ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(warning.Key, warning.Catalog)));
}

// In paranoid mode alone: the check takes as long as many a fillet.
void ZorTopSingleAutoFilletImpl::Run::WarnOfUnsoundFaces(const ZorBody* iBody, const ZorBody* iKnown,
                                                         const ZorNamedError& iWarning) {
  if (!_Oracle.IsParanoidModeForced() || !iBody || ZorIsSoundBody(*iBody)) return;
  ZorListPtrZorCell faces;
  bool isExplained = false;
  // Tests each face as a body of its own to find the culprits. An unsound face that iKnown already
  // contains explains the finding but isn't reported again. If each face is sound by itself, the
  // trouble lies in how they meet, and all are shown.
  for (ZorFace* const face : iBody->GetCells<ZorFace>()) {
    const ZorTemporary<ZorBody> alone(ZorPersistentUtilities::CreateBodyFromCellPack(face));
    if (ZorIsSoundBody(*alone)) continue;
    isExplained = true;
    if (!iKnown || !iKnown->Contains(face)) faces.Append(face);
  }
  if (!isExplained) faces = iBody->GetCells(2);  // they don't go together
  if (faces.Size() > 0) _Oracle.SendWarning(ZorDiagnoseCells(&_Oracle, iWarning, faces));
}

// Those that were given as persistent ones take the place of the options.
void ZorTopSingleAutoFilletImpl::Run::SetUpTool() {
  PersistentFaces faces = _Impl.FindPersistentFaces(_Oracle.GetPersistentCellFactory());
  if (_Impl._PersistentKeepFaces.Size() > 0) faces.Keep = _Impl._PersistentKeepFaces;
  if (_Impl._PersistentRemoveFaces.Size() > 0) faces.Remove = _Impl._PersistentRemoveFaces;
  if (_Impl._PersistentOnlyFaces.Size() > 0) faces.Only = _Impl._PersistentOnlyFaces;
  // Set for the attempt after balls have held each other up: the faces the caller allowed to
  // vanish must then stay.
  if (!_Attempt.MayFacesVanish) faces.Remove.Empty();
  _Impl.SetUpTool(_Tool, _Oracle, faces);
  // The tool keeps a callback that refers to this Run, which holds as both end together.
  _Tool.SetResultCheck([this](const ZorBody& iBody) { return _Judge.FindFaults(iBody); }, _Judge.GetKnownFaces());
  _Tool.SetChecksEachRound(_Attempt.IsCareful);
  _Tool.SetDivideInTheEnd(!_Options._PreviewOnly);  // where both sides are rounded as one, no fillet fails at the parting
  if (_Options._CurvatureCheck)
    ZorAUTOOPDEBUG::ForceHighCurvatureFailure() ? _Tool.SetCurvatureCheckFailureRadius(_Options._CurvatureCheckRadius)
                                                : _Tool.SetCurvatureCheckWarningRadius(_Options._CurvatureCheckRadius);
  // Comes last, so the fatal radius replaces a failure radius that the debug switch above may have
  // set.
  if (_Options._FatalCurvatureCheck) _Tool.SetCurvatureCheckFailureRadius(_Options._FatalCurvatureCheckRadius);
}

// Goes through the whole attempt. Problems are attached to the oracle instead of being returned,
// so HasFailed decides at each step whether to go on.
void ZorTopSingleAutoFilletImpl::Run::Execute() {
  WarnOfSeveralShells();
  SetUpTool();
  const ZorBody* const body = _InputBody->GetBody(_Context);
  // A persistent input is an intermediate body of several passes; checking it each time would
  // report the same faces again and again.
  if (!_Impl._PersistentInputBody) WarnOfUnsoundFaces(body, nullptr, ZorErrors::TopOpIntInvalidInput);
  if (_Impl._Mute == 0) _Tool.CheckExistingSameRadiusFillets(body);
  ZorAutoBaseProgressBar& bar = *_Oracle.ReadProgressBar();
  bar.AddStep(-2, 1);
  bar.AddStep(-3, 1);
  bar.AddStep(-4, 3);
  bar.AddStep(-5, 1);
  bar.AddStep(-6, 3);  // what comes after sewing, which has no steps of its own

  _Impl.CheckTooSmallInputRadius(_Oracle, body);
  if (!HasFailed()) RoundEdges();
  bar.ForceComplete();
  // Asked once more before delivery: if the user has stopped the run, no result is set and the
  // destructor removes what was built.
  _Oracle.CheckForInterruption();
  if (!HasFailed()) Deliver();
  if (HasFailed() && _Impl._Mute == 1 && !_Options._PreviewOnly) _Body.ComputeRemainingSharpEdges(1);
}

void ZorTopSingleAutoFilletImpl::Run::RoundEdges() {
  _Body.SetTool(&_Tool);
  const ZorAutoBaseUtilities utilities(&_Oracle, _Context);
  ZorQelOutput::GetOut() << "SharpEdges in input = " << utilities.CountSharpEdges(_InputBody->GetBody(_Context)) << "\n";

  ZorListPtrZorAutoBaseAtomicOperation shells;
  // Works on the start body but keeps the input as the original one; the two differ if narrow
  // faces were removed or hollows parted.
  _Body.Init(_StartBody, shells);
  _Body.SetOriginalBody(_InputBody);
  _Body.SetSewByConnectedGroups(_Options._SewOnlyOneByOne);
  if (ZorAUTOOPDEBUG::ShouldKeepInputBodyVisible())
    _Body.AutoFilletTrace(("  * input body " + std::to_string(_InputBody->GetBody(_Context)->GetPersistentTag())).c_str());
  _Body.AddAtomicOperations(shells);
  if (HasFailed()) return;
  _Oracle.CheckForInterruption();

  ZorListPtrZorAutoBasePolyPoint outside;
  // The points outside are collected for the preview alone.
  _Body.CreatePolyLines(false, _Options._PreviewOnly ? &outside : nullptr);
  if (HasFailed()) return;
  _Body.ComputePotentiallyMissingSliversAndCracks(_Impl._PotentiallyMissingSliversAndCracks);
  // Faces that were taken away beforehand aren't in the start body, so the fillet body can't know
  // of them and they are added here.
  if (_Attempt.Passed) _Impl._PotentiallyMissingSliversAndCracks.Append(_Attempt.Passed->GetGoneFaces());
  _Oracle.CheckForInterruption();
  if (_Options._PreviewOnly) return ComputePreview(outside);

  _Body.GenerateBuildableObjects();
  _Body.BuildAndSew(&_Journal);
  if (ZorAUTOOPDEBUG::IsGroupSurfacesDebugEnabled()) ZorAUTOOPDEBUG::CreateGroupBodies(_Context, _Body.GetConstructionBody());
  if (HasFailed()) return;
  // No result body and no error means that not a single fillet could be sewn, which has to be
  // reported as an error of its own.
  if (_Body.GetResultBody()) return Finish();
  _Body.ReportNothingSewn(ZorErrors::TopOpInAutoFilletNoFilletCouldBeCreated_6127, &_Journal, _Tool.GetAskedRadius());
}

void ZorTopSingleAutoFilletImpl::Run::ComputePreview(const ZorListPtrZorAutoBasePolyPoint& iOutside) {
  const std::unique_ptr<ZorAutoBuildableObjectsGenerator> generator = _Tool.CreateBuildableObjectsGenerator();
  generator->SetAtomicOperationsOf(&_Body);
  ZorListPtrZorAutoBaseScan scans;
  // The cast relies on _Tool being a constant fillet tool, whose generator is the one for fillets.
  static_cast<ZorAutoFilletBuildableObjectsGenerator&>(*generator).ComputePreviewScans(scans, &iOutside);
  // Scans of an earlier run or attempt are dropped, so that the preview shows just the present
  // one.
  _Impl._PreviewScans.clear();
  for (ZorAutoBaseScan* const scan : scans) _Impl._PreviewScans.emplace_back(scan);
}

// Takes the sewn body to its final form. First comes what adds fillets, then the count of edges
// still sharp, then the repairs, and at last the judgement of the skin.
void ZorTopSingleAutoFilletImpl::Run::Finish() {
  if (_Impl._Mute < 2) _Body.WarnOfMissingBlends();
  // The backup needs a closed input without free borders and no partings; otherwise the edges left
  // over stay sharp.
  if (_Options._PartingElements.Size() == 0 && _Body.CanTreatRest() && _Body.IsClosedInputWithoutFreeBorders() &&
      ZorAUTOOPDEBUG::IsUltimateBackupEnabled())
    _Body.CallFilletOnUnfilletedParts(&_Journal);
  const bool isComplete = !_Body.ComputeRemainingSharpEdges(_Impl._Mute);
  _Body.Heal();
  if (!_Attempt.IsCareful) _Body.FixSharpEdges(&_Journal);
  _Body.RemoveFatVertices();
  // Sharp edges left over matter only if full success was demanded. The Run then ends with neither
  // a result nor an error, which the caller recognises by the null body.
  _IsIncomplete = !isComplete && _Impl._FullSuccessOnly;
  if (_IsIncomplete) {
    ZorQelOutput::GetOut() << "Vembin Autofillet not fully OK\n";
    return;
  }
  // A single fault is enough to refuse the body; the loop goes on so that all of them are printed.
  for (const ZorSkinFault& fault : FinishSkin()) {
    _IsSpoilt = true;
    ZorQelOutput::GetOut() << "Result refused: " << fault.What << ", at " << fault.Where.X << " " << fault.Where.Y << " "
                           << fault.Where.Z << "\n";
  }
  // A spoilt result raises no error at first, because RunOperator answers it with a careful
  // attempt. Only that one reports the failure, unless full success was demanded, where the null
  // result says enough.
  if (!_IsSpoilt)
    _Rounded = _Body.GetResultBody();
  else if (_Attempt.IsCareful && !_Impl._FullSuccessOnly)
    _Body.ReportNothingSewn(ZorErrors::TopOpInAutoFilletNoFilletCouldBeCreated_6127, &_Journal, _Tool.GetAskedRadius());
}

// Faces are joined unless that spoils the skin: then they stay as they were sewn.
std::vector<ZorSkinFault> ZorTopSingleAutoFilletImpl::Run::FinishSkin() {
  // Closes slivers, divides at the partings and returns the faults of the outcome. It is a lambda
  // because it may have to be done twice, on the joined body and on the sewn one.
  const auto close = [&]() -> std::vector<ZorSkinFault> {
    const ZorBody* sound = nullptr;  // without slivers
    const auto isSound = [&](const ZorBody& iBody) {
      if (!_Judge.IsSound(iBody)) return false;
      sound = &iBody;
      return true;
    };
    _Body.CloseSlivers(isSound, _Judge.GetKnownFaces().get());
    _Body.DivideAtPartings(_Journal);
    if (ZorAUTOOPDEBUG::IsDumpZonesDebugEnabled()) _Body.DumpZones(ZorQelOutput::GetOut());
    const ZorBody* const result = _Body.GetResultBody()->GetBody(_Context);
    // If the body is the very one last found sound while slivers were closed, the costly check
    // isn't repeated. Dividing at partings can put another body in its place, and that one is
    // judged anew.
    return result == sound ? std::vector<ZorSkinFault>() : _Judge.FindFaults(*result);
  };
  // Joining is left out where later passes go on with the body and where a careful attempt wants
  // it as sewn.
  if (_Impl._FullSuccessOnly || _Attempt.IsCareful) return close();
  ZorPersistentBody* const sewn = _Body.GetResultBody();
  // Keeps the sewn body from being removed when Simplify puts another in its place, since it may
  // be needed again below.
  _Body.HoldResultBody();
  _Body.Simplify(&_Journal);
  const bool isAnyJoined = _Body.GetResultBody() != sewn;
  std::vector<ZorSkinFault> faults = close();
  // Going back helps only if something was joined; otherwise the same body would be judged a
  // second time with the same faults.
  if (!faults.empty() && isAnyJoined) {
    _Body.SetResultBody(sewn);
    faults = close();
  }
  _Body.ReleaseHeldBody();
  return faults;
}

// Passes the result to the operator. A preview gives an empty body, since its outcome lies in the
// scans; without a result nothing is set.
void ZorTopSingleAutoFilletImpl::Run::Deliver() {
  ZorBody* result = nullptr;
  if (_Options._PreviewOnly) result = _Impl.GetFactory()->CreateBody();
  if (_Rounded) result = _Rounded->GetBody(_Context);
  if (!result) return;
  if (_Rounded) {
    result->Complete(1, "ZorTopAutoFillet", _Impl.GetTopData());
    ZorDrawRoughEdges(result, _InputBody->GetBody(_Context), std::max(_Options._ConvexRadius, _Options._ConcaveRadius));
    ZorEndCurvesWithEdges(result, _InputBody->GetBody(_Context));
    WarnOfUnsoundFaces(result, _InputBody->GetBody(_Context), ZorErrors::TopOpIntRibbonInternalError);
    FillJournal();
    // The persistent result is of use only to a caller who gave his own cell factory and can go on
    // with it.
    if (_Impl._PersistentCellFactory) _Impl._ResultPersistentBody = _Rounded;
  }
  if (_Options._AttachCheckDataOnResult) result->PutAttribute(_Oracle.ReadCheckData());
  _Impl.SetResult(result);
  // Set last: an exception in the steps above leaves it false, and the destructor removes the
  // body.
  _IsDelivered = true;
}

void ZorTopSingleAutoFilletImpl::Run::FillJournal() const {
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(_Oracle.GetSoftwareConfiguration()));
  const bool onlyFaces = !_Oracle.IsSwitchActive(ZorQelVersionLevel_AutoFillet_SkinJournal);
  // Filled even if the caller keeps no journal, because the warning about new faces reads it.
  _Journal.FillQelJournal(journal, _InputBody, _Rounded, 0, 0, onlyFaces);
  if (_Impl._Mute < 2) _Body.WarnOfNewFaces(journal);
  ZorQelJournalList* const caller = _Impl.GetTopData()->GetJournal();
  if (!caller) return;
  if (!onlyFaces) _Body.ReportRoundedCells(journal);
  journal->Tass();
  // One reference for the journal of the caller, as the handle drops its own at the end of the
  // method.
  journal->AddRef();
  caller->InsertJournal(journal);
  if (ZorAUTOOPDEBUG::IsJournalDebugEnabled()) caller->Dump(ZorQelOutput::GetOut());
}

// The base class gets no body. GetInputBody derives it from the persistent one and the context, so
// code here must not rely on _InputBody.
ZorTopSingleAutoFilletImpl::ZorTopSingleAutoFilletImpl(ZorPersistentBody* iBody, ZorPersistentCellFactory* iCellFactory,
                                                       ZorAutoBaseThreadContext* iContext,
                                                       const ZorListPtrZorPersistentFace& iKeepFaces,
                                                       const ZorListPtrZorPersistentFace& iRemoveFaces,
                                                       const ZorListPtrZorPersistentFace& iOnlyFaces)
    : ZorTopAutoFilletImpl(nullptr),
      _PersistentInputBody(iBody),
      _PersistentKeepFaces(iKeepFaces),
      _PersistentRemoveFaces(iRemoveFaces),
      _PersistentOnlyFaces(iOnlyFaces),
      _PersistentCellFactory(iCellFactory),
      _ThreadContext(iContext) {}
ZorTopSingleAutoFilletImpl::~ZorTopSingleAutoFilletImpl() = default;

const ZorString& ZorTopSingleAutoFilletImpl::GetOperatorId() const { return ZorOperatorIds::TopSingleAutoFillet; }

// Balls roll on along edges that are bent alike between the same smooth skins: what was asked for one holds for all. Of several
// radii the largest is told, whose fillet reaches farthest.
static std::vector<ZorAskedFillet::OfEdge> FindOwnRadii(ZorBody* iBody, const ZorListPtrZorAutoFilletRadiusData& iRadii) {
  std::unordered_map<const ZorFace*, const ZorFace*> skins;  // by one of their faces
  struct Between {
    const ZorFace *First, *Second;
    short Convexity;
    auto operator<=>(const Between&) const = default;
  };
  // Describes an edge by the two skins it separates and the way it is bent. There is no answer for
  // an edge without exactly two faces, outside the known skins or inside a single one. Sorting the
  // skins makes the key the same from either side, and the convexity keeps hollow and outer edges
  // between the same skins apart.
  const auto find = [&](const ZorEdge* edge) -> std::optional<Between> {
    const ZorListPtrZorFace faces = ZorTopTools::GetBorderedFaces(edge, iBody);
    if (faces.Size() != 2 || !skins.contains(faces[1]) || !skins.contains(faces[2])) return std::nullopt;
    const auto [first, second] = std::minmax(skins[faces[1]], skins[faces[2]]);
    if (first == second) return std::nullopt;
    ZorTopSharpness sharpness;
    TopologicalBasic::GetGlobalSharpness(nullptr, edge, faces[1], faces[2], sharpness, nullptr, nullptr);
    return Between{first, second, sharpness.Convexity};
  };
  std::map<Between, double> shared;
  std::vector<ZorAskedFillet::OfEdge> radii;
  for (const ZorAutoFilletRadiusData* const data : iRadii) {
    for (ZorFace* const face : ZorTopTools::GetBorderedFaces(data->Edge, iBody)) {
      // A skin is spread out once, from the first of its faces that is met; that face then stands
      // for all the others.
      if (skins.contains(face)) continue;
      const std::unique_ptr<ZorTopPropagationFace> skin(ZorCreatePropagationFace(iBody->GetFactory(), nullptr, iBody, face));
      skin->Run();
      for (const ZorFace* const one : skin->GetFaces()) skins[one] = face;
    }
    // A new entry starts at 0, so the first radius is always taken. Radii of 2 and 3 on two edges
    // between the same skins give 3 for both.
    if (const auto between = find(data->Edge))
      shared[*between] = std::max(shared[*between], data->Radius);
    else
      radii.push_back({data->Edge, data->Radius});
  }
  if (shared.empty()) return radii;
  // Goes through all edges of the body, so that those between the same skins get the radius even
  // if the caller named just one of them. Edges without such a pair have kept their own above.
  for (const ZorEdge* const edge : iBody->GetCells<ZorEdge>())
    if (const auto between = find(edge); between && shared.contains(*between)) radii.push_back({edge, shared[*between]});
  return radii;
}

bool ZorTopSingleAutoFilletImpl::HasOwnRadii() const {
  return _Options._RadiusData.Size() > 0 &&
         GetQelLevel(GetTopData()->GetSoftwareConfiguration()) >= ZorQelVersionLevel_AutoFillet_MultiRadius;
}

// Tells the judge what the result may look like. The faces that may vanish are assigned here as a
// whole, so RunOperator has to append the removed ones afterwards.
ZorAskedFillet ZorTopSingleAutoFilletImpl::DescribeFillet() {
  ZorAskedFillet asked{_Options._ConvexRadius, _Options._ConcaveRadius};
  if (HasOwnRadii()) asked.OwnRadii = FindOwnRadii(GetInputBody(), _Options._RadiusData);
  asked.IsBlended = _Options._UseBlendForLinearZones;
  GetRemoveFacesForRecord(asked.MayVanish);
  return asked;
}

// Later passes begin with what the first one has left. With radii of their own edges have balls of several sizes, and partings
// cut faces that would have to be whole. Previews show lines on the solid as it is.
bool ZorTopSingleAutoFilletImpl::CanPassOverFaces() const {
  return !_PersistentInputBody && !_Options._AutoFilletV1 && !_Options._PreviewOnly && !HasOwnRadii() &&
         _Options._PartingElements.Size() == 0;
}

int ZorTopSingleAutoFilletImpl::RunOperator() {
  SetResult(nullptr);  // of an earlier run
  ZorAUTOOPDEBUG::Init();
  if (!IsFreezing()) return 0;
  if (!GetInputBody()) ZorRaise(ZorErrors::TopOpInNull);
  ZorNarrowFaceRemoval passed(GetInputBody(), _Options._ConvexRadius, _Options._ConcaveRadius);
  passed.SetKeptFaces(_Options._KeepFaces);
  passed.SetOnlyFaces(_Options._OnlyFaces);
  // Run is called only if faces may be passed over at all. Its answer decides whether the first
  // attempt starts from the reduced body.
  const bool isAnyPassed = CanPassOverFaces() && passed.Run(GetTopData()->GetSoftwareConfiguration());
  ZorAskedFillet asked = DescribeFillet();
  asked.MayVanish.Append(passed.GetGoneFaces());
  // Built once from the unchanged input, so all attempts are measured by the same standard
  // whatever body they start from.
  const ZorSkinJudge judge(*GetInputBody(), asked);
  ZorSoftwareConfiguration* const configuration = GetTopData()->GetSoftwareConfiguration();
  Run::PartedSolid parted{ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration)), {}};
  if (CanPassOverFaces()) parted.Body = ZorTemporary<ZorBody>(ZorPartTouchingHollows(GetInputBody(), parted.Journal));
  ZorError* error = nullptr;
  // Each further turn gives up the reduced body, forbids faces to vanish or turns on the careful
  // mode, and none of this is undone. So the loop ends after four attempts at the latest.
  for (Run::Attempt attempt{_Options._RemoveFaces.Size() > 0 || _PersistentRemoveFaces.Size() > 0, parted,
                            isAnyPassed ? &passed : nullptr};
       ;) {
    Run run(*this, attempt, judge);
    run.Execute();
    error = run.TakeError();
    // The reduced body is only an advantage: with any error, spoilt skin or incomplete result the
    // attempt is repeated without it, before other settings are touched.
    if (attempt.Passed && (error || run.IsSpoilt() || run.IsIncomplete())) {
      attempt.Passed = nullptr;
      run.DropWarnings();
      // The error of a given-up attempt is disposed of here, as it will never be thrown.
      if (error) error->Flush();
      continue;
    }
    // Balls hold each other up when the rim between the two sides of a thin plate may vanish.
    const bool isHeldUp =
        attempt.MayFacesVanish && error && error->GetId() == ZorErrors::TopOpInAutoFilletTooBigInputRadius_6126.Id;
    // Ends with success, with an error that no other setting cures, or with a careful attempt that
    // was spoilt as well. Otherwise the next line changes one setting: after a too big radius
    // faces may no longer vanish, after a spoilt skin the engine becomes careful.
    if (!isHeldUp && (!run.IsSpoilt() || attempt.IsCareful)) break;
    (isHeldUp ? attempt.MayFacesVanish : attempt.IsCareful) = !isHeldUp;
    run.DropWarnings();
    if (error) error->Flush();
  }
  // By now the last Run is destroyed, so its warnings have been sent before the error leaves the
  // operator.
  if (error) error->Throw();
  return 0;
}

ZorBody* ZorTopSingleAutoFilletImpl::GetInputBody() {
  // The same persistent body can look different in each context, so it is asked for the one the
  // caller works in.
  if (_PersistentInputBody && _ThreadContext) return _PersistentInputBody->GetBody(_ThreadContext);
  return _InputBody;
}

ZorListPtrZorFace ZorTopSingleAutoFilletImpl::FindFacesForRecord(const ZorListPtrZorPersistentFace& iPersistent,
                                                                 const ZorListPtrZorFace& iFaces) const {
  // Persistent faces win over those of the options, as in SetUpTool, but they can be translated
  // only with a persistent body and a context.
  if (iPersistent.Size() == 0 || !_PersistentInputBody || !_ThreadContext) return iFaces;
  return ZorPersistentFace::GetListPOfPersistentFacesRepresentation(_ThreadContext, _PersistentInputBody, iPersistent);
}
void ZorTopSingleAutoFilletImpl::GetKeepFacesForRecord(ZorListPtrZorFace& oFaces) {
  oFaces = FindFacesForRecord(_PersistentKeepFaces, _Options._KeepFaces);
}
// Also serves DescribeFillet, so what is recorded as removable is what the judge accepts as
// vanished.
void ZorTopSingleAutoFilletImpl::GetRemoveFacesForRecord(ZorListPtrZorFace& oFaces) {
  oFaces = FindFacesForRecord(_PersistentRemoveFaces, _Options._RemoveFaces);
}
void ZorTopSingleAutoFilletImpl::GetOnlyFacesForRecord(ZorListPtrZorFace& oFaces) {
  oFaces = FindFacesForRecord(_PersistentOnlyFaces, _Options._OnlyFaces);
}
