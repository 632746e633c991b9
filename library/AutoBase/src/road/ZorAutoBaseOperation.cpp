/*
 * Holds the state of an operation from its input body to its result. Init checks the input and
 * prepares a construction body and atomic operations, which AddAtomicOperations takes over.
 * CreatePolyLines then lets these find their lines, and GenerateBuildableObjects turns them into
 * zones and other objects to build. The rest looks after the bodies: the construction body is
 * private to the operation, while a result is removed once it is replaced, unless it is the input
 * or still held.
 */
#include "AutoBase/ZorAutoBaseOperation.h"

#include <algorithm>
#include <utility>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBuildableObjectsGenerator.h"
#include "AutoBase/ZorAutoTool.h"
#include "AutoBase/ZorAutoWorkBodyCreator.h"
#include "build/ZorTopBoundary.h"
#include "persistent/ZorPersistentCellsJournal.h"

using Operation = ZorAutoBaseOperation;
using Shells = ZorListPtrZorAutoBaseAtomicOperation;

static void DeleteShells(Shells& ioShells) {
  for (const ZorAutoBaseAtomicOperation* const shell : ioShells) delete shell;
  ioShells.Empty();
}

Operation::ZorAutoBaseOperation(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}

// The operation owns its buildable objects and atomic operations. The construction body goes last,
// as the atomic operations were given it as their reference body. The result body is left alone.
Operation::~ZorAutoBaseOperation() {
  for (const ZorAutoBaseBuildableObject* const object : _BuildableObjects) delete object;
  DeleteShells(_AtomicOperations);
  RemoveConstructionBody();
}

const char* Operation::GetClassNameW() const { return "ZorAutoBaseOperation"; }
// Called at the start of each FinishZones, so it can run twice within one BuildAndSew.
void Operation::OnZonesBuilt(const ZorListPtrZorAutoBaseZone&) {}
void Operation::InitAtomicOperation(ZorAutoBaseAtomicOperation*) {}
ZorPersistentBody* Operation::GetBodyToSewInto() { return _InputBody; }
// While this is false, FinishZones doesn't call TreatRest.
bool Operation::CanTreatRest() const { return false; }
void Operation::TreatRest(ZorPersistentCellsJournal*) {}
void Operation::OnZonesCreated(const ZorListPtrZorAutoBaseZone&) {}
void Operation::FindUntreated(ZorListPtrZorEdge&) const {}

void Operation::CreateAtomicOperations(Shells& oShells) {
  // The creator is kept in a member, so it lives on after this call until another one replaces it.
  SetWorkBodyCreator(_Tool ? _Tool->CreateWorkBodyCreator() : nullptr);
  if (!_WorkBodyCreator) return ZorQelnull();
  _WorkBodyCreator->SetInputBody(_InputBody);
  _WorkBodyCreator->CreateAtomicOperations(oShells);
}
void Operation::SetWorkBodyCreator(std::unique_ptr<ZorAutoWorkBodyCreator> iCreator) { _WorkBodyCreator = std::move(iCreator); }

void Operation::Init(ZorPersistentBody* iInputBody, Shells& oShells, ZorPersistentBody* iPreviousBody,
                     ZorQelJournalList* iJournal) {
  if (_ResultBody) AutoFilletInternalError();
  // Emptied before the input is checked, so that a return for a missing body leaves no old entries
  // with the caller.
  oShells.Empty();
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorBody* const body = iInputBody ? iInputBody->GetBody(context) : nullptr;
  if (!body) return ZorQelnull();
  _InputBody = iInputBody;
  // One domain of dimension 2 with a non-empty boundary is enough. The flag later decides whether
  // untreated edges at borders are looked for.
  _HasFreeBorders = std::ranges::any_of(body->GetDomains(2, 3), [](const ZorDomain* domain) {
    return domain->GetDimension() == 2 && BoundingOfDomain(domain).Size() > 0;
  });
  if (iPreviousBody && iJournal) {
    const ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
    iPreviousBody->CreateCellsRepresentationFromJournal(context, iInputBody, iJournal, &spy, 0);
  }
  // A repeated Init starts with an empty construction body, and the one from the time before is
  // dropped first.
  RemoveConstructionBody();
  _ConstructionBody = Oracle()->GetPersistentCellFactory()->CreatePersistentBody(context, context->GetFactory()->CreateBody(), 0);
  try {
    CreateAtomicOperations(oShells);
  } catch (...) {
    // Operations made before the failure would have no owner otherwise. The list is emptied as
    // well, so the caller holds no dangling pointers.
    DeleteShells(oShells);
    throw;
  }
}

void Operation::AddAtomicOperations(const Shells& iShells) {
  _AtomicOperations.Append(iShells);
  _AtomicOperations.RemoveNulls();
  // The construction body must exist by now, so Init comes first. The reference body is set before
  // InitAtomicOperation runs, and validity is checked only after both.
  for (ZorAutoBaseAtomicOperation* const shell : iShells) {
    if (!shell) return ZorQelnull();
    shell->SetReferenceBody(_ConstructionBody);
    InitAtomicOperation(shell);
    if (!shell->IsValid()) AutoFilletInternalError();
  }
}

ZorAutoBaseAtomicOperation* Operation::GetAtomicOperation(int iPosition) const {
  ZorAutoBaseAtomicOperation* const shell = _AtomicOperations.GetOrNull(iPosition);
  if (!shell) ZorQelnull();
  return shell;
}

void Operation::CreatePolyLines(bool iChecks, ZorListPtrZorAutoBasePolyPoint* ioOutside) {
  ZorAutoBaseProgressBar* const whole = Oracle()->ReadProgressBar();
  ZorAutoBaseProgressBar bar(Oracle(), 100, whole);
  // The step number is the position of the atomic operation, which is passed along with the bar
  // below. Operations without a positive weight get no step.
  for (int i = 1; i <= _AtomicOperations.Size(); i++)
    if (const int weight = _AtomicOperations[i]->GetProgressWeight(); weight > 0) bar.AddStep(i, weight);
  whole->StartStepWithChildBar(-2, &bar);

  bool isTreated = false;
  int most = 0;
  for (int i = 1; i <= _AtomicOperations.Size(); i++) {
    if (!_AtomicOperations[i]->CreatePolyLines(&bar, i, _InputBody, iChecks, ioOutside)) continue;
    isTreated = true;
    // This is the largest count of a single operation, not the sum: 3 and 5 lines give 5. An
    // operation that returns false doesn't count.
    most = std::max(most, _AtomicOperations[i]->GetNumberOfPolyLines());
  }
  // An error has to be attached before the report that there is nothing to do.
  if (most == 0) AttachRecognitionError();
  ReportNothingToDo(isTreated, most);
}

// Where nothing is found because something went wrong, the caller shall not read that there is nothing to do. The oracle keeps
// the first error.
void Operation::AttachRecognitionError() const {
  // Ends at the first operation that has an error; later ones aren't asked.
  for (const ZorAutoBaseAtomicOperation* const shell : _AtomicOperations)
    if (ZorError* const error = shell->GetRecognitionError()) {
      error->AddRef();
      return Oracle()->AttachError(error);
    }
}

void Operation::GenerateBuildableObjects() {
  if (!_Tool) return ZorQelnull();
  _Zones.Empty();
  _BuildableObjects.Empty();
  const std::unique_ptr<ZorAutoBuildableObjectsGenerator> generator = _Tool->CreateBuildableObjectsGenerator();
  if (!generator) return ZorQelnull();
  // The generator needs the border flag and the atomic operations before GenerateAll fills the
  // zones, the objects and the group sizes. The sizes divide the object list into consecutive
  // groups.
  generator->SetFreeBordersFlag(_HasFreeBorders);
  generator->SetAtomicOperations(_AtomicOperations);
  generator->GenerateAll(_Zones, _BuildableObjects, _GroupSizes);
}

// Null when there is no journal, when it names no created cells, or when there is no construction
// body.
ZorBody* Operation::ExtractCreatedCellsBody(const ZorPersistentCellsJournal* iJournal) const {
  ZorListPtrZorPersistentCell cells;
  if (iJournal) iJournal->GetAllCreatedCells(cells, true);
  return _ConstructionBody && cells.Size() > 0 ? _ConstructionBody->CreateExtractBody(Oracle()->RetrieveThreadContext(), cells)
                                               : nullptr;
}

void Operation::ReportNothingSewn(const ZorNamedError& iError, const ZorPersistentCellsJournal* iJournal, double iAsked) const {
  auto* const error = new ZorTopOpInError(iError.Id, iError.Key, iError.Catalog);
  error->SetParameters({iAsked});
  // What was built is shown with the error if there is any of it; otherwise the error goes out
  // without a diagnosis.
  if (ZorBody* const built = ExtractCreatedCellsBody(iJournal)) {
    auto* const diagnosis = new ZorQelDiagnosis(iError.Key, iError.Catalog);
    diagnosis->SetLocation(built, {}, 0);
    error->SetDiagnosisList(diagnosis, 0);
  }
  Oracle()->AttachError(error);
}

void Operation::RemoveConstructionBody() {
  if (_ConstructionBody && !ZorAUTOOPDEBUG::AreWorkBodiesKept())
    _ConstructionBody->GetPersistentCellFactory()->RemoveBody(_ConstructionBody);
  // The pointer is cleared even when work bodies are kept for debugging. The body then stays in
  // its factory, and a further call does nothing.
  _ConstructionBody = nullptr;
}

ZorPersistentBody* Operation::GetInputBody(bool iAllowNull) const {
  if (!_InputBody && !iAllowNull) ZorQelnull();
  return _InputBody;
}
ZorPersistentBody* Operation::GetConstructionBody() const {
  if (!_ConstructionBody) ZorQelnull();
  return _ConstructionBody;
}

void Operation::SetResultBody(ZorPersistentBody* iBody) {
  ZorPersistentBody* const former = std::exchange(_ResultBody, iBody);
  // Setting the same body again must not remove it, hence the comparison.
  if (former != iBody) RemoveUnheld(former);
}

// At least one body must be held. It is taken off the list before the check, or it would find
// itself there and stay. A body held twice is removed at the earliest with its second release.
void Operation::ReleaseHeldBody() {
  ZorPersistentBody* const held = _HeldBodies.back();
  _HeldBodies.pop_back();
  if (held != _ResultBody) RemoveUnheld(held);
}

// Doesn't look at the result body, so callers have to rule that out themselves.
void Operation::RemoveUnheld(ZorPersistentBody* iBody) {
  if (iBody && iBody != _InputBody && std::ranges::find(_HeldBodies, iBody) == _HeldBodies.end())
    iBody->GetPersistentCellFactory()->RemoveBody(iBody);
}

void Operation::DumpZones(ZorQelOutput& ioOutput) {
  const std::string stars(52, '*');
  ioOutput << stars << "\n\n AutoFillet Zones Dump <--\n\n" << _Zones.Size() << " zones\n\n";
  const ZorPersistentBody* const body = ZorAUTOOPDEBUG::IsConstructionBodyDebugEnabled() ? _ConstructionBody : _ResultBody;
  for (ZorAutoBaseZone* const zone : _Zones) {
    zone->Dump(body, ioOutput);
    ioOutput << "\n";
  }
  ioOutput << "\n" << stars << "\n";
}
