/*
 * Drafts the walls of a solid, or computes a preview of that. RunOperator puts a Run on the stack
 * that holds session, oracle, journal, tool and body; TreatSolid checks the inputs, drafts at once
 * or by way of polylines, and leaves the body in _Result. Errors are attached to the oracle on the
 * way, so HasFailed has to be asked between the steps, and the error is thrown only after the Run
 * has ended. A preview leaves its scans in the implementation, which outlives the Run. The
 * functions at the end dump the operator and compare its result with a recorded one.
 */
#include "ZorTopAutoDraftImpl.h"

#include <algorithm>
#include <cstdlib>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseOracle.h"
#include "AutoBase/ZorAutoBaseSession.h"
#include "AutoDraft/ZorAutoDraftBody.h"
#include "AutoDraft/ZorAutoDraftBuildableObjectsGenerator.h"
#include "AutoDraft/ZorAutoDraftPolyLineSupport.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "Registration/ZorOperatorIds.h"
#include "ZorAutoDraftDiagnosis.h"
#include "cut/ZorEndedCurves.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopTools.h"

using Impl = ZorTopAutoDraftImpl;

// Everything that lives as long as one run. What warns and what fails is kept by the oracle until the end.
class Impl::Run {
 public:
  explicit Run(Impl& ioOperator);
  Run(const Run&) = delete;
  Run& operator=(const Run&) = delete;
  ~Run();
  void Execute();
  ZorError* TakeError() { return _Oracle.TakeAttachedError(); }

 private:
  bool HasFailed() const { return !_Oracle.NoErrorAttached(); }
  // HasFailed goes first, since without an attached error there is no id to ask for. TreatSolid
  // uses this to tell a preview that found no lines from one that really failed.
  bool HasNoLines() const {
    return HasFailed() && _Oracle.GetAttachedError()->GetId() == ZorErrors::TopOpInAutoDraftNoDraftToBeDone_ERR_8111.Id;
  }
  void TreatSolid();
  void CheckInputs();
  bool IsPartingUsable() const;
  void CheckKeepFaces();
  void Draft();
  void Finish();
  ZorListPtrZorCell FindCellsToJoin() const;
  void GiveResult();
  void FillJournal() const;
  void ComputePreview();

  // The order of declaration is the order of construction: the oracle takes the context, and
  // journal, tool and body take the oracle. Destruction goes the other way round, so nothing
  // outlives what it points to.
  Impl& _Impl;
  ZorAutoBaseSession _Session;
  ZorAutoBaseThreadContext _Context;
  ZorAutoBaseOracle _Oracle;
  ZorPersistentCellsJournal _Journal;
  ZorAutoDraftTool _Tool;
  ZorAutoDraftBody _Body;
  // Stays null until Finish or ComputePreview gets to its end, and Execute gives the operator
  // nothing while it is null.
  ZorBody* _Result = nullptr;
};

static ZorPersistentCellFactory* Renew(std::unique_ptr<ZorPersistentCellFactory>& ioFactory,
                                       ZorSoftwareConfiguration* iConfiguration) {
  // The implementation owns the factory and the oracle is only lent the pointer. The factory of an
  // earlier run is destroyed here, and the new one stays after this run has ended.
  ioFactory = std::make_unique<ZorPersistentCellFactory>(iConfiguration);
  return ioFactory.get();
}

Impl::Run::Run(Impl& ioOperator)
    : _Impl(ioOperator),
      _Session(ioOperator.GetFactory()),
      _Context(ioOperator.GetFactory()),
      _Oracle(ioOperator.GetTopData()->GetSoftwareConfiguration(), ZorGetTolerance(ioOperator.GetFactory()), &_Context,
              Renew(ioOperator._CellFactory, ioOperator.GetTopData()->GetSoftwareConfiguration())),
      _Journal(_Oracle.GetPersistentCellFactory(), _Oracle.GetSoftwareConfiguration(), &_Context, true),
      _Tool(&_Oracle),
      _Body(&_Oracle) {
  double from = 0, to = 100;
  ZorQelProgressBar* const bar = _Impl.GetParentProgressBar(from, to);
  _Oracle.SetQelProgressBar(bar, from, to);
  _Oracle.SetMasterOperator(_Impl._Operator);
  // Needed from the start, since the destructor dumps the check data whatever has become of the
  // run, and GiveResult may attach it to the body.
  _Oracle.SetCheckData(ZorHandle<ZorVLXAutoBaseCheckData>::Adopt(new ZorVLXAutoBaseCheckData));
}

// Also runs while an exception leaves Execute, so the warnings gathered up to then are still sent.
Impl::Run::~Run() {
  if (!ZorAUTOOPDEBUG::IsNoCleanDebugEnabled()) _Oracle.ReadCheckData()->Dump(ZorQelOutput::GetOut());
  _Oracle.ReallySendWarnings();
}

void Impl::Run::Execute() {
  TreatSolid();
  _Oracle.ReadProgressBar()->ForceComplete();
  // Stands before GiveResult, so that an interrupted run leaves the null result that RunOperator
  // set at its start.
  _Oracle.CheckForInterruption();
  if (_Result && !HasFailed()) GiveResult();
}

// Up to three ways are tried in turn: a draft at once, polylines, and a draft at once again where
// the polylines failed. isDrafted tells that the body is already there and only Finish is left,
// whereas Draft still has to build it from the polylines.
void Impl::Run::TreatSolid() {
  FreezeZorBody(_Impl._InputBody);
  ZorPersistentBody* const input =
      _Oracle.GetPersistentCellFactory()->CreatePersistentBodyHelper(_Impl._InputBody, true, true, false, false);
  _Tool.SetDraft(_Impl._DraftAngle, _Impl._PullingDirection, _Impl.IsAdding() ? ZorAutoDraftTool::Add : ZorAutoDraftTool::Remove);
  _Tool.SetPreviewOnly(_Impl._PreviewOnly);
  _Tool.SetFacesToTreat(ZorPersistentFace::GetPersistentFaces(_Oracle.GetPersistentCellFactory(), _Impl._KeepFaces));
  const ZorMathBox& box = _Impl._InputBody->GetBoundingBox();
  // The size is the diagonal of the bounding box. An empty box has no corners to measure between
  // and counts as 0.
  _Tool.SetSolidSize(box.IsEmpty() ? 0 : box.GetLow().DistanceTo(box.GetHigh()));
  ZorAutoBaseProgressBar& bar = *_Oracle.ReadProgressBar();
  // Step -1 is declared only with a parting body, as nothing starts it otherwise. The second
  // arguments add up to 20 with a parting and to 16 without. Step -6 is opened by Finish with a
  // bar of its own.
  if (_Impl._PartingBody) bar.AddStep(-1, 4);
  bar.AddStep(-2, 5);
  bar.AddStep(-3, 1);
  bar.AddStep(-4, 6);
  bar.AddStep(-5, 2);
  bar.AddStep(-6, 2);

  CheckInputs();
  // An attached error doesn't leave the function by itself, so the run has to stop here before the
  // tool and the body are set up with refused inputs.
  if (HasFailed()) return;
  if (_Impl._PartingBody) {
    _Tool.SetPartingBody(_Impl._PartingBody, _Impl._BothSides);
    bar.StartStep(-1, 1);
  }
  _Body.SetTool(&_Tool);
  _Body.ComputeDraftFrame();
  ZorListPtrZorAutoBaseAtomicOperation shells;
  _Body.Init(input, shells);
  _Body.AddAtomicOperations(shells);
  // Has to wait until the atomic operations are in the body, because the check goes through their
  // skins.
  if (!_Impl._BothSides && !HasFailed()) CheckKeepFaces();
  // A preview and the mode for both sides don't draft at once. Unless something has failed they go
  // on to the polylines.
  const bool mustBeAtOnce = _Body.MustDraftAtOnce(), mayDraft = !_Impl._PreviewOnly && !_Impl._BothSides;
  // DraftAtOnce comes last in the chain because it does the work: it is called only if nothing has
  // failed and the body either demands it or doesn't hang from lines.
  bool isDrafted = !HasFailed() && mayDraft && (mustBeAtOnce || !_Body.HangsFromLines()) && _Body.DraftAtOnce(&_Journal);
  // Here the body had to be drafted at once and wasn't, though no error says why. With walls that
  // is reported as a missing draft, without them as nothing to do.
  if (!isDrafted && !HasFailed() && mustBeAtOnce && mayDraft)
    _Body.HasWalls() ? _Body.ReportNoDraft(&_Journal) : _Body.ReportNothingToDo(false, 0);
  if (!isDrafted && !HasFailed()) {
    _Body.CreatePolyLines();
    // Without a line to hang a draft from there may still be walls, between rounds. A preview doesn't try them.
    if (_Impl._PreviewOnly ? HasNoLines() && _Body.HasWalls() : HasFailed() && mayDraft && _Body.DraftAtOnce(&_Journal)) {
      // The error came from the polylines and no longer holds. It has to be taken off the oracle,
      // or HasFailed would end the run just below.
      _Oracle.TakeAttachedError()->Flush();
      isDrafted = true;
    }
  }
  if (HasFailed()) return;
  if (_Impl._PreviewOnly)
    ComputePreview();
  else
    isDrafted ? Finish() : Draft();
}

// Last, so that a run that fails or is stopped has none.
void Impl::Run::GiveResult() {
  _Impl.SetResult(_Result);
  if (_Impl._AttachCheckDataOnResult) _Result->PutAttribute(_Oracle.ReadCheckData());
  // In a preview nothing was drafted, so there is no result body in _Body to map the input to.
  if (!_Impl._PreviewOnly) FillJournal();
}

// A body of the wrong kind raises at once, whereas a bad parting or angle is attached as an error
// and ends TreatSolid after the return. Several solids are allowed, as long as each domain is a
// volume of one cell.
void Impl::Run::CheckInputs() {
  // Only zero or not matters. The loop goes on after a fault, so that each bad domain gets its
  // line before the raise.
  int faults = 0;
  for (int i = 1; i <= _Impl._InputBody->GetNumberOfDomains(); i++) {
    const ZorDomain* const domain = _Impl._InputBody->GetDomain(i);
    if (domain->GetDimension() != 3) {
      ZorQelOutput::GetOut() << "Input Body invalide car non-volumique\n";
      faults += 2;
    } else if (domain->GetNumberOfCells() != 1) {
      ZorQelOutput::GetOut() << "Input Body invalide\n";
      faults += 1;
    }
  }
  if (faults > 0 || _Impl._InputBody->GetNumberOfDomains() == 0 || _Impl._InputBody->GetFactory() != _Impl.GetFactory())
    ZorRaise<TopologicalOperatorsInternalError>(ZorErrors::TopOpIntNotImplemented,
                                                "a solid of the operator's own factory is needed");
  if (_Impl._PartingBody && !IsPartingUsable())
    AttachInputError(&_Oracle, ZorErrors::TopOpInAutoDraftPartingCannotBeUsed_ERR_8105);

  // By less upright walls would count as drafted.
  constexpr double smallest = ZorAutoDraftAngleTolerance * ZorRadianToDegree, largest = 15, rounding = 1e-9;
  const double angle = _Impl._DraftAngle;
  // The angle is in degrees. The test is a negated range, so a NaN, for which both comparisons are
  // false, is refused too. With the rounding 15.0000000005 still passes, while 15.00001 does not.
  if (!(angle >= smallest && angle <= largest + rounding)) {
    constexpr ZorNamedError error = ZorErrors::TopOpInAutoDraftAngleNotSupported_ERR_8107;
    auto* const report = new ZorTopOpInError(error.Id, error.Key, error.Catalog);
    report->SetParameters({angle});
    _Oracle.AttachError(report);
  }
}

// The tests don't return early, so the output can name several faults of one parting. A parting of
// another factory is refused without a line.
bool Impl::Run::IsPartingUsable() const {
  const ZorBody& parting = *_Impl._PartingBody;
  bool isUsable = parting.GetFactory() == _Impl.GetFactory();
  // An infinite parting passes only as a single plane, and only with the preprocessing switch
  // active.
  if (parting.IsInfinite()) {
    const ZorListPtrZorFace faces = parting.GetCells<ZorFace>();
    if (faces.Size() != 1 || !faces[1]->GetSurface()->IsATypeOf(ZorType::Plane) ||
        !_Oracle.IsSwitchActive(ZorQelVersionLevel_AutoDraft_PreProcessUpgrade)) {
      ZorQelOutput::GetOut() << "Parting Body invalide car infini\n";
      isUsable = false;
    }
  }
  if (parting.GetNumberOfDomains() > 1 && !_Oracle.IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP3)) {
    ZorQelOutput::GetOut() << "Parting Body invalide car multi-shell\n";
    isUsable = false;
  }
  // Each domain has to be a surface. Two shells and a wire make 3 domains, of which 2 have
  // dimension 2, so the counts differ and the parting is refused.
  if (parting.GetNumberOfDomains() == 0 || parting.GetDomains(3, 3).Size() > 0 ||
      parting.GetDomains(2, 2).Size() != parting.GetNumberOfDomains()) {
    ZorQelOutput::GetOut() << "Parting Body invalide car non surfacique\n";
    isUsable = false;
  }
  return isUsable;
}

// Follows each face to keep to the faces that stand for it in the treated skins, and refuses it if
// one of those has a support that can be molded at least in part.
void Impl::Run::CheckKeepFaces() {
  ZorListPtrZorFace refused;
  for (ZorFace* const face : _Impl._KeepFaces) {
    if (!_Impl._InputBody->Contains(face))
      AttachInputError(&_Oracle, ZorErrors::TopOpInAutoDraftFunctionalFacesDoNotBelongToInputBody_ERR_8113);
    const ZorListPtrZorPersistentFace known =
        ZorPersistentFace::GetPersistentFaceListFromZorFace(_Oracle.GetPersistentCellFactory(), face);
    for (int i = 1; i <= _Body.GetNumberOfAtomicOperations(); i++) {
      const ZorPersistentSkin* const skin = _Body.GetAtomicOperation(i)->GetPersistentSkin();
      for (const ZorFace* const one : ZorPersistentFace::GetListPOfPersistentFacesRepresentation(&_Context, skin, known)) {
        ZorAutoBasePolyLineSupport* const support = ZorAutoBasePolyLineSupport::GetFromFace(one);
        // One face may be represented by several pieces or in several skins. Locate keeps it from
        // being listed twice in the diagnosis.
        if (support && (support->AsDraftSupport()->GetMoldability() & MoldableOrPartly) && !refused.Locate(face))
          refused.Append(face);
      }
    }
  }
  // Of several solids any face may be named.
  if (refused.Size() == 0 || _Body.GetNumberOfAtomicOperations() != 1) return;
  const ZorNamedError& error = ZorErrors::TopOpInAutoDraftKeepFaceNotSupported_ERR_8108;
  AttachInputError(&_Oracle, error, ZorDiagnoseCells(&_Oracle, error, refused));
}

// Goes on from the polylines to a body. With both sides BuildAndSew is left out, and whether there
// is a result is asked only after AvoidSlimCones.
void Impl::Run::Draft() {
  _Body.GenerateBuildableObjects();
  if (!_Impl._BothSides) _Body.BuildAndSew(&_Journal);
  if (HasFailed()) return;
  _Body.AvoidSlimCones(&_Journal);
  // Finish counts on a result body, since FindCellsToJoin reads its cells straight away. Without
  // one the run ends in a report.
  if (_Body.GetResultBody()) return Finish();
  _Body.ReportNoDraft(&_Journal);
}

// Turns the raw result into the final body. _Result is set near the end, so each early return
// leaves it null and the operator without a result.
void Impl::Run::Finish() {
  ZorAutoBaseProgressBar& whole = *_Oracle.ReadProgressBar();
  ZorAutoBaseProgressBar bar(&_Oracle, 100, &whole);
  const bool isAdding = _Impl.IsAdding();
  // Declared under the same condition as it is started below, because only adding has a result to
  // close.
  if (isAdding) bar.AddStep(-61, 1);
  bar.AddStep(-62, 1);
  bar.AddStep(-63, 5);
  whole.StartStepWithChildBar(-6, &bar);
  if (isAdding) {
    bar.StartStep(-61, 1);
    _Body.CloseResult();
    if (HasFailed()) return;
  }
  bar.StartStep(-62, 1);
  // The cells are looked up here and not earlier, so that faces and edges made by CloseResult are
  // among them.
  _Body.SimplifyDraft(_Journal, FindCellsToJoin());
  bar.StartStep(-63, 1);
  _Body.RemoveConicalFaces();
  if (!_Body.SettleResult()) return _Body.ReportNoDraft(&_Journal);
  // The reports follow SettleResult, so they speak of the body that is really kept.
  _Body.ReportUndraftedFaces(&_Context);
  _Body.ReportFilledSpace();
  _Body.ReportRemainingConicalFaces(&_Context);
  _Result = _Body.GetResultBody()->GetBody(&_Context);
  if (!_Result) return ZorQelnull();
  _Result->Complete(1, "ZorTopAutoDraft", _Impl.GetTopData());
  ZorEndCurvesWithEdges(_Result, _Body.GetInputBody(false)->GetBody(&_Context));
}

// What the solid hasn't had, also where only the parting has cut it. Its own faces on the parting become one with that.
ZorListPtrZorCell Impl::Run::FindCellsToJoin() const {
  const ZorBody *const input = _Body.GetInputBody(false)->GetBody(&_Context), *const result =
                                                                                  _Body.GetResultBody()->GetBody(&_Context);
  ZorListPtrZorCell cells;
  // The volume itself is left out by its dimension. Of the faces, edges and vertices only those
  // absent from the input are taken.
  for (ZorCell* const cell : result->GetCells())
    if (cell->GetDimension() < 3 && !input->Contains(cell)) cells.Append(cell);
  // Edges around faces that stem from the parting are added whether or not the input had them,
  // since the test above would pass over the old ones.
  for (ZorPersistentSkin* const parting : _Tool.GetPartingSkins()) {
    ZorListPtrZorPersistentFace faces;
    parting->GetAllFaces(faces);
    for (const ZorFace* const face :
         ZorPersistentFace::GetListPOfPersistentFacesRepresentation(&_Context, _Body.GetResultBody(), faces))
      cells.Append(ZorTopTools::GetAllEdges(face));
  }
  // An edge can be new and also bound a parting face, or lie between two such faces, and would
  // then be in the list more than once.
  cells.RemoveDuplicates();
  return cells;
}

void Impl::Run::FillJournal() const {
  ZorQelJournalList* const caller = _Impl.GetTopData()->GetJournal();
  // A caller without a journal doesn't want one, so none is filled.
  if (!caller) return;
  // The entries are gathered in a list of their own, so Tass works on this run's entries before
  // they join those the caller already has.
  auto* const journal = new ZorQelJournalList(_Oracle.GetSoftwareConfiguration());
  if (_Impl.IsAdding())
    for (ZorPersistentSkin* const parting : _Tool.GetPartingSkins())
      _Journal.FillQelJournal(journal, parting, _Body.GetResultBody(), 1, 1, 1);
  _Journal.FillQelJournal(journal, _Body.GetInputBody(false), _Body.GetResultBody(), 0, 0, 1);
  journal->Tass();
  caller->InsertJournal(journal);
  if (ZorAUTOOPDEBUG::IsJournalDebugEnabled()) caller->Dump(ZorQelOutput::GetOut());
}

void Impl::Run::ComputePreview() {
  const std::unique_ptr<ZorAutoBuildableObjectsGenerator> generator = _Tool.CreateBuildableObjectsGenerator();
  generator->SetAtomicOperationsOf(&_Body);
  ZorListPtrZorAutoBaseScan scans;
  // The cast counts on the draft tool making the draft kind of generator.
  static_cast<ZorAutoDraftBuildableObjectsGenerator&>(*generator).ComputePreviewScans(scans);
  _Impl._PreviewScans.clear();
  // The raw scans pass into unique pointers here, so the implementation owns them until
  // GetPreviewScans gives them away.
  for (ZorAutoBaseScan* const scan : scans) _Impl._PreviewScans.emplace_back(scan);
  // An empty body stands for success. Were it null, Execute would treat the preview as a run
  // without result.
  _Result = _Impl.GetFactory()->CreateBody();
}

Impl::~ZorTopAutoDraftImpl() = default;
const ZorString& Impl::GetOperatorId() const { return ZorOperatorIds::TopAutoDraft; }

int Impl::RunOperator() {
  // Of an earlier run.
  SetResult(nullptr);
  // A run that isn't a preview leaves the scans of an earlier preview where they are.
  if (_PreviewOnly) _PreviewScans.clear();
  if (!GetFactory() || !GetTopData()->GetSoftwareConfiguration() || !_InputBody) ZorRaise(ZorErrors::TopOpInNull);
  ZorAUTOOPDEBUG::Init();
  ZorError* error = nullptr;
  {
    // The inner block ends the Run before the error is thrown. TakeError comes first because the
    // oracle goes with the Run, whose destructor then sends the warnings.
    Run run(*this);
    run.Execute();
    error = run.TakeError();
  }
  if (error) error->Throw();
  return 0;
}

// The caller becomes the owner of the scans. A second call gives an empty list, and
// CreatePreviewBodies finds nothing to build from afterwards.
void Impl::GetPreviewScans(ZorListPtrZorAutoBaseScan& oScans) {
  oScans.Empty();
  for (std::unique_ptr<ZorAutoBaseScan>& scan : _PreviewScans) oScans.Append(scan.release());
  _PreviewScans.clear();
}

void Impl::CreatePreviewBodies() {
  constexpr ZorBody::Color colors[] = {{0, 0, 15}, {0, 15, 0}, {15, 8, 0}, {15, 0, 0}};  // by type, from 1
  for (const std::unique_ptr<ZorAutoBaseScan>& scan : _PreviewScans) {
    const auto type = static_cast<std::size_t>(scan->GetType());
    ZorBody* const body = scan->CreateBody(GetFactory(), *GetTopData());
    // Type 3 takes colors[2], which is {15, 8, 0}. Types 0 and above 4 get no colour here, and a
    // negative one turns into a huge unsigned number that fails the upper bound.
    if (body && type >= 1 && type <= std::size(colors)) body->SetColor(colors[type - 1]);
  }
}

void Impl::Dump(ZorQelOutput& ioOutput) {
  ZorExtTopOperator::Dump(ioOutput);
  const auto write = [&](const char* label, bool is) { ioOutput << label << (is ? "YES" : "NO") << "\n"; };
  // A null body or face is written as tag 0, so an operator that is only partly set up can be
  // dumped too.
  ioOutput << "**** AutoDraft operation ****\nInputBody : " << (_InputBody ? _InputBody->GetPersistentTag() : 0)
           << "\nDraft Angle : " << _DraftAngle << "deg\nPullingDirection : (" << _PullingDirection.X << ", "
           << _PullingDirection.Y << ", " << _PullingDirection.Z << ")\nAutoDraft Mode : "
           << (_Mode == ZorTopAutoDraft::Add      ? "Add"
               : _Mode == ZorTopAutoDraft::Remove ? "Remove"
                                                  : "Undefined")
           << "\n";
  if (_PartingBody)
    ioOutput << "PartingBody : " << _PartingBody->GetPersistentTag() << "\n";
  else
    ioOutput << "No PartingBody\n";
  write("BothSides Mode : ", _BothSides);
  write("Preview Mode : ", _PreviewOnly);
  ioOutput << (_KeepFaces.Size() > 0 ? "Keep Faces : " : "No Keep Faces");
  for (const ZorFace* const face : _KeepFaces) ioOutput << (face ? face->GetPersistentTag() : 0) << " ";
  ioOutput << "\n";
}

// Without a result the answer is 2 and the base class isn't asked, since it would have nothing to
// check.
int Impl::CheckOutput(ZorQelOutput& ioReport) {
  const bool isThere = _Operator && _Operator->GetResult();
  ioReport << (isThere ? "   BodyResult existence : OK\n" : "<** No Result\n   BodyResult existence : KO\n");
  return isThere ? ZorExtTopOperator::CheckOutput(ioReport) : 2;
}

// Null unless both bodies are there.
static const ZorBody* FindExpected(ZorTopCheckJournal* iRecorded, const ZorBody* iResult, const char* iCheck,
                                   ZorQelOutput& ioReport) {
  // A missing journal leaves no trace in the report. A missing body does: the lines below say
  // which one is absent and mark the check as KO.
  if (!iRecorded) {
    ZorQelnull();
    return nullptr;
  }
  const ZorBody* const expected = iRecorded->GetOutputBody();
  if (expected && iResult) return expected;
  if (!iResult) ioReport << "<** No computed result\n";
  if (!expected) ioReport << "<** No expected result to compared with result\n";
  ioReport << "   " << iCheck << " : KO\n";
  return nullptr;
}

bool Impl::CheckSharpEdgeMapping(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) {
  const ZorBody* const result = _Operator ? _Operator->GetResult() : nullptr;
  const ZorBody* const expected = FindExpected(iRecorded, result, "BodyMapping", ioReport);
  if (!expected) return false;
  static const int tolerance = ZorMathDebug::_integerGetEnv("ZorAutoFilletRestrictedMappingTolerance");
  ZorTopOracle oracle(GetTopData()->GetSoftwareConfiguration(), ZorGetTolerance(GetFactory()), nullptr, nullptr);
  const ZorAutoBaseUtilities utilities(&oracle, nullptr);
  const int found = utilities.CountSharpEdges(result), wanted = utilities.CountSharpEdges(expected);
  ioReport << "   Reference Body Tag : " << expected->GetPersistentTag() << "\nNumber of sharp edges in result = " << found
           << "\nNumber of sharp edges in reference = " << wanted << "\n";
  // Only the numbers of sharp edges are compared, not which edges they are. With a tolerance of 2
  // and 12 wanted, 14 pass and 15 don't.
  return std::abs(found - wanted) <= tolerance;
}

bool Impl::ValidateCheckData(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) {
  const ZorBody* const result = _Operator ? _Operator->GetResult() : nullptr;
  const ZorBody* const expected = FindExpected(iRecorded, result, "VLXCheckData", ioReport);
  if (!expected) return false;
  const auto read = [](const ZorBody* body) {
    return static_cast<const ZorVLXAutoBaseCheckData*>(body->GetAttribute(ZorVLXAutoBaseCheckData::GetId()));
  };
  const ZorVLXAutoBaseCheckData nothing, *const counted = read(result), *const recorded = read(expected);
  // A recorded body without check data is replaced by an empty set, but a computed result without
  // any fails. GiveResult attaches it only if the operator was told to.
  if (!counted || !(recorded ? *recorded : nothing).CheckResultCheckData(*counted, result->GetFactory())) return false;
  ioReport << "   VLXCheckData : OK\n";
  return true;
}
