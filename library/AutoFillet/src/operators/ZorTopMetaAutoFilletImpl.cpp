/*
 * Rounds a body in one pass and, if edges stay sharp, tries a program of several passes over
 * groups of faces. RunOperator measures what the single pass leaves, asks the fillet assistant for
 * groups and operations, and lets Passes execute them with a stack of face lists. Each good pass
 * replaces the body that the next one starts from, while a shared cell factory and context let
 * faces and edges be found again in later bodies. The passes are delivered only if their sharp
 * edges are shorter in total; otherwise their body is removed and the outcome of the single pass,
 * be it a result or an error, stands.
 */
#include "ZorTopMetaAutoFilletImpl.h"

#include <utility>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorAutoOpConstructionContext.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "Registration/ZorOperatorIds.h"
#include "ZorTopFilletAssistantImpl.h"
#include "ZorTopSingleAutoFilletImpl.h"
#include "persistent/ZorPersistentBody.h"
#include "stream/ZorQelProgressBar.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

// Both pointers are null if the assistant has failed or wasn't asked, so Operations must be tested
// before CountPasses is called.
struct ZorTopMetaAutoFilletImpl::Program {
  std::unique_ptr<ZorTopFilletAssistantGroupSet> Groups;
  std::unique_ptr<ZorTopFilletAssistantOperationSet> Operations;

  // Adds one for each fillet operation; the two output values aren't needed here. A program of
  // load, load, merge, fillet, fillet has 2 passes.
  int CountPasses() const {
    int passes = 0, entries = 0, id = 0;
    for (int i = 1; i <= Operations->GetNbOperations(); i++) passes += Operations->GetOperation(i)->IsAutoFillet(entries, id);
    return passes;
  }
};

// The passes of a program, each over the body that the last good one has left.
class ZorTopMetaAutoFilletImpl::Passes {
 public:
  Passes(ZorTopMetaAutoFilletImpl& ioOperator, Program& iProgram, const ZorListPtrZorEdge& iLeft, double iFrom, double iTo);
  Passes(const Passes&) = delete;
  Passes& operator=(const Passes&) = delete;
  ~Passes();  // a body that isn't delivered goes
  void Run();
  // Null as long as no pass has succeeded. The body still belongs to this object, and goes with it
  // unless Deliver is called.
  const ZorBody* GetRoundedBody() const { return _Body == _InputBody ? nullptr : _Body->GetBody(&_Context); }
  void Deliver();

 private:
  // What the stack holds: faces to be rounded together, and whether the passes that treated them
  // so far succeeded. A freshly loaded group counts as good.
  struct Entry {
    ZorListPtrZorPersistentFace Faces;
    bool IsGood = true;
  };
  // The edge is kept as a persistent one because its ordinary edges differ from body to body;
  // SetRadii looks them up for each pass.
  struct KnownRadius {
    ZorPersistentEdge* Edge;
    double Radius;
  };
  void Load(int iGroup);
  Entry TakeEntries(int iCount);
  bool IsToBeRounded(ZorTopFilletAssistantOperation& iOperation, int iId, bool& ioIsGood);
  bool IsWorthIt(const ZorListPtrZorPersistentFace& iFaces, bool iIsLast) const;
  // Whether the next pass can build on it.
  bool Round(const ZorListPtrZorPersistentFace& iFaces, bool iIsLast);
  void SetRadii(ZorTopSingleAutoFillet& ioFillet) const;
  void KeepCheckData(ZorBody* ioBody);
  void WarnOfResult(bool iAlsoOfEdges);

  ZorTopMetaAutoFilletImpl& _Impl;
  const ZorAutoFilletOptions& _Options;
  Program& _Program;
  // The context and the cells must stay declared before the bodies, whose initialisers use them.
  ZorAutoBaseThreadContext _Context;
  ZorPersistentCellFactory _Cells;
  ZorPersistentBody* const _InputBody;
  // Equal to _InputBody until a pass succeeds. That comparison is the test, throughout the class,
  // for whether anything has changed and whether there is a body to remove.
  ZorPersistentBody* _Body;
  ZorListPtrZorPersistentFace _KeepFaces, _RemoveFaces;
  std::vector<ZorListPtrZorPersistentFace> _LeftPlaces;  // all faces round each edge that was left sharp
  // Faces of last passes that were skipped because the body was still the input. Run takes them up
  // at the end if another pass has changed it by then.
  ZorListPtrZorPersistentFace _PostponedFaces;
  std::vector<KnownRadius> _Radii;
  std::vector<Entry> _Stack;
  std::vector<std::pair<int, bool>> _Done;  // passes by their numbers, and whether what they got was good
  int _Runs = 0;
  ZorHandle<ZorError> _Error;  // of the last pass
  // The fillet operator is kept alive for its warnings, which are passed on, like the journal,
  // only if the passes win.
  struct GoodPass {
    std::unique_ptr<ZorTopSingleAutoFillet> Fillet;
    ZorHandle<ZorQelJournalList> Journal;
  };
  std::vector<GoodPass> _GoodPasses;
  bool _IsDelivered = false;
  ZorHandle<ZorVLXAutoBaseCheckData> _CheckData = ZorHandle<ZorVLXAutoBaseCheckData>::Adopt(new ZorVLXAutoBaseCheckData);
  // Where the share of the next pass begins on the progress bar, and how wide each share is: from
  // 30 to 100 with 7 passes it is 10.
  double _Progress, _Step;
};

static ZorPersistentBody* CreateInput(ZorPersistentCellFactory& ioCells, ZorAutoBaseThreadContext& ioContext, ZorBody* iBody) {
  FreezeZorBody(iBody);
  ZorPersistentBody* const body = ioCells.CreatePersistentBodyHelper(iBody, true, true, false, false);
  body->CreateDomainDimAndBorderCellsFromBodyDomains(&ioContext);
  return body;
}

// The program needs at least one pass, as the progress range is divided by their number;
// RunOperator comes here only with more than one.
ZorTopMetaAutoFilletImpl::Passes::Passes(ZorTopMetaAutoFilletImpl& ioOperator, Program& iProgram, const ZorListPtrZorEdge& iLeft,
                                         double iFrom, double iTo)
    : _Impl(ioOperator),
      _Options(ioOperator._Options),
      _Program(iProgram),
      _Context(ioOperator.GetFactory()),
      _Cells(ioOperator.GetTopData()->GetSoftwareConfiguration()),
      _InputBody(CreateInput(_Cells, _Context, ioOperator._InputBody)),
      _Body(_InputBody),
      _KeepFaces(ZorPersistentFace::GetPersistentFaces(&_Cells, ioOperator._Options._KeepFaces)),
      _RemoveFaces(ZorPersistentFace::GetPersistentFaces(&_Cells, ioOperator._Options._RemoveFaces)),
      _Progress(iFrom),
      _Step((iTo - iFrom) / iProgram.CountPasses()) {
  // The edges are registered with the input body now, while the pointers given in the options
  // still belong to the current body.
  for (const ZorAutoFilletRadiusData* const radius : _Options._RadiusData)
    _Radii.push_back({_InputBody->AddZorEdge(&_Context, radius->Edge), radius->Radius});
  // Collects the faces at both ends of the edge, which include its own two neighbours. Most of
  // them are met at both vertices, hence the removal of duplicates. IsWorthIt compares these
  // places with the faces of a pass.
  for (const ZorEdge* const edge : iLeft) {
    ZorListPtrZorFace faces;
    for (const ZorVertex* const vertex : {edge->GetStartVertex(), edge->GetEndVertex()})
      faces.Append(ZorTopTools::GetBorderedFaces(vertex, ioOperator._InputBody));
    faces.RemoveDuplicates();
    _LeftPlaces.push_back(ZorPersistentFace::GetPersistentFaces(&_Cells, faces));
  }
}

void ZorTopMetaAutoFilletImpl::Passes::Load(int iGroup) {
  ZorListPtrZorFace faces;
  _Program.Groups->GetGroupFaces(iGroup, faces);
  _Stack.push_back({ZorPersistentFace::GetPersistentFaces(&_Cells, faces)});
}

// Pops up to iCount entries and unites them. One bad entry makes the whole bad: a good one with
// face A and a bad one with face B give A and B, not good. If the stack runs short it takes what
// is there, and a count of 0 gives an empty good entry.
ZorTopMetaAutoFilletImpl::Passes::Entry ZorTopMetaAutoFilletImpl::Passes::TakeEntries(int iCount) {
  Entry all;
  for (int i = 0; i < iCount && !_Stack.empty(); i++) {
    all.Faces.Append(_Stack.back().Faces);
    all.IsGood &= _Stack.back().IsGood;
    _Stack.pop_back();
  }
  return all;
}

// A pass that comes again isn't made again.
bool ZorTopMetaAutoFilletImpl::Passes::IsToBeRounded(ZorTopFilletAssistantOperation& iOperation, int iId, bool& ioIsGood) {
  // The number 0 stands for no identity: such a pass is never looked up or recorded.
  const auto known = std::ranges::find(_Done, iId, &std::pair<int, bool>::first);
  const bool isKnown = iId != 0 && known != _Done.end();
  if (isKnown) ioIsGood &= known->second;
  // Records the state of the entries before the pass, not its outcome. When the number comes
  // again, this state is merged into the new one.
  if (iId != 0 && !isKnown) _Done.emplace_back(iId, ioIsGood);
  if (ZorAUTOOPDEBUG::IsOnlyOneAutoFilletEnabled()) return true;
  // Good entries get an ordinary pass the first time its number comes, and no fallback. Bad
  // entries get a pass only if it is a fallback or the final one; there the number plays no part.
  return ioIsGood ? !isKnown && !iOperation.IsFallback() : iOperation.IsFallback() || iOperation.IsFinal();
}

// Executes the program as a stack machine. Load 1, load 2, merge 2, fillet 1 makes one pass over
// the faces of both groups and leaves one entry. Operation numbers begin with 1.
void ZorTopMetaAutoFilletImpl::Passes::Run() {
  const int count = _Program.Operations->GetNbOperations();
  for (int i = 1; i <= count; i++) {
    ZorTopFilletAssistantOperation& operation = *_Program.Operations->GetOperation(i);
    ZorQelOutput::GetOut() << "@op@ Processing operation " << i << " / " << count << "\n";
    int number = 0, id = 0;
    if (operation.IsLoadGroup(number)) {
      Load(number);
    } else if (operation.IsMerge(number)) {
      _Stack.push_back(TakeEntries(number));
    } else if (operation.IsAutoFillet(number, id)) {
      Entry entry = TakeEntries(number);
      // Cleared even if the pass is then skipped, so that an error left at the end belongs to the
      // last fillet operation and not to an earlier one.
      _Error = nullptr;
      const bool isToBeRounded = IsToBeRounded(operation, id, entry.IsGood);
      // An entry comes back good only from a pass that was made and succeeded. Its faces go back
      // on the stack in either case, so that a later fallback can try them again.
      entry.IsGood = isToBeRounded && Round(entry.Faces, operation.IsFallback() || operation.IsFinal());
      _Stack.push_back(std::move(entry));
    }
  }
  // Without any good pass the body is still the input, and the postponed faces would be no more
  // worth a pass than before.
  if (_Body == _InputBody || _PostponedFaces.Size() == 0) return;
  // Set aside because Round writes _Error only on failure. If the extra pass succeeds, the error
  // of the regular last pass is restored for Deliver to judge.
  const ZorHandle<ZorError> before = std::exchange(_Error, nullptr);
  // Hands over a copy, since Round can append to _PostponedFaces while it reads its argument.
  Round(ZorListPtrZorPersistentFace(_PostponedFaces), true);
  if (!_Error) _Error = before;
}

// Translates the radii to the edges of the current body. An edge that was cut gives several
// entries with the same radius, one that has been rounded away gives none.
void ZorTopMetaAutoFilletImpl::Passes::SetRadii(ZorTopSingleAutoFillet& ioFillet) const {
  std::vector<ZorAutoFilletRadiusData> radii;
  for (const KnownRadius& known : _Radii) {
    ZorListPtrZorEdge edges;
    known.Edge->GetEdgeRepresentationInContainer(&_Context, _Body, edges);
    for (ZorEdge* const edge : edges) radii.push_back({nullptr, edge, known.Radius});
  }
  ZorListPtrZorAutoFilletRadiusData list;
  // A second loop, because the list holds addresses of vector elements: taken while the vector was
  // still growing, they could be left dangling.
  for (ZorAutoFilletRadiusData& radius : radii) list.Append(&radius);
  ioFillet.SetRadData(list);
}

// The pass over the whole has rounded all but a few places. Only there another order may help, and only after something has
// changed: an edge with all its neighbours under treatment, and these as before, stays as sharp. What the pass over the whole has
// rounded, the last one can round, which isn't worth its time unless something has changed before it.
bool ZorTopMetaAutoFilletImpl::Passes::IsWorthIt(const ZorListPtrZorPersistentFace& iFaces, bool iIsLast) const {
  if (_Body != _InputBody) return true;
  if (iIsLast) return false;
  ZorCellIndex treated;
  for (const ZorPersistentFace* const face : iFaces) treated.Add(face);
  // With a sharp place between A, B and C, a pass over A, B, C and D is refused, as it would meet
  // the same situation again. A pass over A and B alone is worth trying, since C stays out of it.
  return std::ranges::none_of(_LeftPlaces, [&](const ZorListPtrZorPersistentFace& place) {
    return std::ranges::all_of(place, [&](const void* face) { return treated.Find(face) != ZorCellIndex::Absent; });
  });
}

// Makes one pass with a single fillet operator on the current body. On failure _Body stays as it
// was, so the next pass starts from the last good one.
bool ZorTopMetaAutoFilletImpl::Passes::Round(const ZorListPtrZorPersistentFace& iFaces, bool iIsLast) {
  if (!IsWorthIt(iFaces, iIsLast)) {
    // The last one takes what it can get, unless another one comes before it.
    if (iIsLast) _PostponedFaces.Append(iFaces);
    // A skipped pass uses up its share of the progress bar like one that was made.
    _Progress += _Step;
    return false;
  }
  ZorSoftwareConfiguration* const configuration = _Impl.GetTopData()->GetSoftwareConfiguration();
  // Each pass writes into a journal of its own. That of a failed pass simply disappears, and the
  // caller's journal sees nothing before Deliver.
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
  ZorTopData topData(configuration, journal);
  std::unique_ptr<ZorTopSingleAutoFillet> fillet(
      ZorCreateTopSingleAutoFilletOnPersistentBody(_Impl.GetFactory(), &topData, _Body, &_Cells, _Options._ConvexRadius,
                                                   _Options._ConcaveRadius, _KeepFaces, _RemoveFaces, iFaces, &_Context));
  _Impl.Prepare(*fillet, _Progress, _Progress + _Step);
  _Progress += _Step;
  SetRadii(*fillet);
  fillet->UseBlendForLinearZones(_Options._UseBlendForLinearZones);
  fillet->UseEnhancedHardZonesManagement(_Options._UseEnhancedHardZonesManagement);
  fillet->SewOnlyOneByOne(_Options._SewOnlyOneByOne);
  fillet->SetAttachCheckDataOnResult(_Options._AttachCheckDataOnResult);
  if (_Options._ForceParanoidMode) fillet->ForceParanoidMode();
  if (_Options._CurvatureCheck) fillet->SetMinRadiusForCheck(_Options._CurvatureCheckRadius);
  if (_Options._FatalCurvatureCheck) fillet->SetFatalMinRadiusForCheck(_Options._FatalCurvatureCheckRadius);
  // Later passes build on this one, so it must round everything or count as failed; the last one
  // may leave edges sharp. Mute level 2 also silences the warnings about missing blends and new
  // faces that level 1 lets through.
  fillet->SetFullSuccessOnly(!iIsLast);
  fillet->SetMute(iIsLast ? 1 : 2);
  if (iIsLast) ZorQelOutput::GetOut() << "Last autofillet\n";
  _Runs++;
  try {
    fillet->Run();
  } catch (ZorXHContext& caught) {
    // An interruption by the user ends the whole operator. Any other error just makes this pass a
    // failed one.
    if (dynamic_cast<ZorQelInterruptionError*>(caught.Get())) throw;
    _Error = ZorHandle<ZorError>::Adopt(caught.Take());
  }
  ZorPersistentBody* const rounded = fillet->GetResultPersistentBody();
  // A result can be lacking without an error: that is how the single operator answers when full
  // success was demanded and some edge stayed sharp.
  if (!rounded || _Error) {
    ZorQelOutput::GetOut() << "@op@ AutoFillet #" << _Runs << " is KO\n";
    return false;
  }
  // The body of the previous good pass is no longer needed. The input is spared, because old faces
  // are recognised by it until the end.
  if (_Body != _InputBody) _Cells.RemoveBody(_Body);
  _Body = rounded;
  // The same preparation as CreateInput gives the input, since this body is the input of the next
  // pass.
  _Body->CreateDomainDimAndBorderCellsFromBodyDomains(&_Context);
  KeepCheckData(_Body->GetBody(&_Context));
  _GoodPasses.push_back({std::move(fillet), journal});
  return true;
}

// What each pass has counted is counted for the whole.
void ZorTopMetaAutoFilletImpl::Passes::KeepCheckData(ZorBody* ioBody) {
  const ZorQelAttrId& id = ZorVLXAutoBaseCheckData::GetId();
  // The counts are moved off the body into the common sum, which Deliver attaches if asked to.
  // Left in place, the figures of a single pass would travel on with it.
  if (const auto* const counted = static_cast<ZorVLXAutoBaseCheckData*>(ioBody->GetAttribute(id))) {
    counted->AddToOtherCheckData(*_CheckData);
    ioBody->RemoveAttribute(id);
  }
  _CheckData->AddSuccessfulMetaOperation();
}

// Each pass knows only its own faces, and later ones trim them and round what it has left: the last body tells what bends too
// sharply and what is sharp. Between faces of the input it was so before.
void ZorTopMetaAutoFilletImpl::Passes::WarnOfResult(bool iAlsoOfEdges) {
  constexpr int keepsWarnings = 701;
  if (_Impl._Operator->GetWarningMode() != keepsWarnings) return;  // the bodies that they show would stay in the model
  ZorTopOracle oracle(_Impl.GetTopData()->GetSoftwareConfiguration(), ZorGetTolerance(_Impl.GetFactory()), &_Context, &_Cells);
  const ZorAutoBaseUtilities utilities(&oracle, &_Context);
  const ZorBody* const body = _Body->GetBody(&_Context);
  // A face is old if one of its persistent cells is also represented in the input body, so a
  // trimmed input face still counts as old.
  const auto isOld = [&](const ZorFace* face) {
    return std::ranges::any_of(_Cells.GetPersistentCells(face), [&](const ZorPersistentCell* known) {
      return known->GetCellRepresentation(&_Context, _InputBody) != nullptr;
    });
  };
  const auto warn = [&](const ZorNamedError& warning, const ZorListPtrZorCell& cells) {
    if (cells.Size() > 0) _Impl._Operator->AppendWarning(ZorDiagnoseCells(&oracle, warning, cells));
  };
  if (_Options._CurvatureCheck && !ZorAUTOOPDEBUG::ForceHighCurvatureFailure()) {
    ZorListPtrZorCell faces;
    // Only new faces are examined, so that narrow bends the input already had aren't blamed on the
    // fillets.
    for (ZorFace* const face : body->GetCells<ZorFace>())
      if (!isOld(face)) faces.Append(face);
    const ZorTemporary<ZorBody> newFaces(utilities.CreateBodyFromCellPack(faces));
    warn(ZorErrors::TopOpInAutoFilletLowCurvatureGenerated_6124,
         ZorAutoOpConstructionContext::FindSharpBends(&oracle, newFaces.get(), _Options._CurvatureCheckRadius));
  }
  if (!iAlsoOfEdges) return;
  ZorListPtrZorEdge edges;
  ZorListPtrZorFace firsts, seconds;
  utilities.CountSharpEdges(body, &edges, &firsts, &seconds);
  ZorListPtrZorCell left, generated;
  // The three lists run in parallel and begin with 1: edges[i] lies between firsts[i] and
  // seconds[i]. Between two old faces the edge was merely left sharp; if at least one is new, as
  // between a wall and a fillet, the passes have generated it.
  for (int i = 1; i <= edges.Size(); i++) (isOld(firsts[i]) && isOld(seconds[i]) ? left : generated).Append(edges[i]);
  warn(ZorErrors::TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128, left);
  warn(ZorErrors::TopOpInAutoFilletSharpEdgeGenerated_8151, generated);
}

// Covers passes that lost the comparison as well as an exception on the way. The input body isn't
// removed here.
ZorTopMetaAutoFilletImpl::Passes::~Passes() {
  if (!_IsDelivered && _Body != _InputBody) _Cells.RemoveBody(_Body);
}

static void InsertJournal(const ZorTopData& iTopData, ZorQelJournalList* iJournal) {
  if (!iTopData.GetJournal()) return;
  // The added reference is for the receiving journal; the handle of the caller later gives up just
  // its own.
  iJournal->AddRef();
  iTopData.GetJournal()->InsertJournal(iJournal);
}

// Hands the result, warnings and journals to the operator. It belongs after Run, and only if
// GetRoundedBody has given a body.
void ZorTopMetaAutoFilletImpl::Passes::Deliver() {
  _IsDelivered = true;
  // Edges that the caller doesn't want rounded are nobody's news: then the passes know better.
  const bool isForAll = _Options._KeepFaces.Size() == 0 && _Options._OnlyFaces.Size() == 0;
  // Goes through the passes in the order they were made, so that the journals lead step by step
  // from the input to the result. Curvature warnings of single passes are dropped in any case,
  // because WarnOfResult judges the final body; those about sharp edges are dropped only if all
  // edges were to be rounded.
  for (const GoodPass& pass : _GoodPasses) {
    _Impl.TransferWarnings(*pass.Fillet, [&](std::string_view key) {
      return key != ZorErrors::TopOpInAutoFilletLowCurvatureGenerated_6124.Key &&
             (!isForAll || (key != ZorErrors::TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128.Key &&
                            key != ZorErrors::TopOpInAutoFilletSharpEdgeGenerated_8151.Key));
    });
    InsertJournal(*_Impl.GetTopData(), pass.Journal);
  }
  // If the caller has restricted the faces, sharp edges are reported only when the last pass
  // failed for another reason than having nothing to do.
  WarnOfResult(isForAll || (_Error && _Error->GetId() != ZorErrors::TopOpInAutoFilletNoFilletToBeDone_ERR_8053.Id));
  ZorBody* const result = _Body->GetBody(&_Context);
  if (_Options._AttachCheckDataOnResult) {
    ZorQelOutput::GetOut() << "Check data attached on result :\n";
    _CheckData->Dump(ZorQelOutput::GetOut());
    result->PutAttribute(_CheckData);
  }
  _Impl.SetResult(result);
}

const ZorString& ZorTopMetaAutoFilletImpl::GetOperatorId() const { return ZorOperatorIds::TopMetaAutoFillet; }

// The assistant is an optional help: if it fails, the empty program makes the caller keep to the
// single pass. It works on a silent copy of the top data and takes its options from this operator.
ZorTopMetaAutoFilletImpl::Program ZorTopMetaAutoFilletImpl::AskAssistant() {
  ZorTopData topData = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorTopFilletAssistant> assistant(ZorCreateTopFilletAssistantWithOptions(
      GetFactory(), &topData, _InputBody, _Options._ConvexRadius, _Options._ConcaveRadius, this));
  try {
    assistant->Run();
  } catch (ZorXHContext& caught) {
    if (dynamic_cast<ZorQelInterruptionError*>(caught.Get())) throw;
    return {};
  }
  // The getters give up ownership, so both sets go straight into unique pointers and outlive the
  // assistant.
  return {std::unique_ptr<ZorTopFilletAssistantGroupSet>(assistant->GetFilletAssistantGroupSet()),
          std::unique_ptr<ZorTopFilletAssistantOperationSet>(assistant->GetFilletAssistantOperationSet())};
}

static ZorListPtrZorEdge FindSharpEdges(const ZorTopData& iTopData, const ZorBody* iBody) {
  ZorTopOracle oracle(iTopData.GetSoftwareConfiguration(), ZorGetTolerance(iBody->GetFactory()), nullptr, nullptr);
  ZorListPtrZorEdge edges;
  ZorAutoBaseUtilities(&oracle, nullptr).CountSharpEdges(iBody, &edges);
  return edges;
}

// What one pass over the whole body has left sharp: edges of the input, as they were or shorter.
static ZorListPtrZorEdge FindLeft(const ZorListPtrZorEdge& iSharp, const ZorBody* iInput, const ZorQelJournalList* iJournal) {
  ZorListPtrZorEdge left;
  for (ZorEdge* const edge : iSharp) {
    // An edge that the input contains stands for itself. Any other is traced back through the
    // journal, and origins that aren't edges of the input, such as those of a fillet border, drop
    // out.
    ZorQelJournal::Objects firsts(edge);
    if (!iInput->Contains(edge)) iJournal->FindFirsts(edge, firsts);
    for (ZorGeometry* const first : firsts)
      if (auto* const origin = dynamic_cast<ZorEdge*>(first); origin && iInput->Contains(origin)) left.Append(origin);
  }
  // Two remaining pieces of one input edge lead to the same origin.
  left.RemoveDuplicates();
  return left;
}

// Most bodies are rounded in one go. What that leaves sharp may be rounded in several, but these may also stand in each other's
// way: the body with less sharp edges is the result.
int ZorTopMetaAutoFilletImpl::RunOperator() {
  SetResult(nullptr);  // of an earlier run
  ZorAUTOOPDEBUG::Init();
  if (!IsFreezing()) return 0;
  if (!_InputBody) ZorRaise(ZorErrors::TopOpInNull);
  const bool mayTryOtherWays = ZorAutoFilletBody::IsWorthOtherWays(*_InputBody);
  // The single pass gets 30 percent of the progress range if others may follow: from 0 to 100 the
  // middle is 30.
  const double firstPart = mayTryOtherWays ? 0.3 : 1;
  double from = 0, to = 100;
  ZorQelProgressBar* const bar = GetParentProgressBar(from, to);
  const double middle = from + firstPart * (to - from);

  ZorSoftwareConfiguration* const configuration = GetTopData()->GetSoftwareConfiguration();
  // Its own journal, which reaches the caller's only if this result is chosen.
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
  ZorTopData topData(configuration, journal);
  const std::unique_ptr<ZorTopSingleAutoFillet> whole(
      ZorCreateTopSingleAutoFillet(GetFactory(), &topData, _InputBody, _Options._ConvexRadius, _Options._ConcaveRadius, this));
  Prepare(*whole, from, middle);
  // Kept instead of thrown, because the several passes may still succeed where the single one
  // failed.
  ZorHandle<ZorError> error;
  try {
    whole->Run();
  } catch (ZorXHContext& caught) {
    if (dynamic_cast<ZorQelInterruptionError*>(caught.Get())) throw;
    error = ZorHandle<ZorError>::Adopt(caught.Take());
  }
  // Owns the body until release() below, so it is deleted if the passes win or an exception is
  // thrown. It is empty after a failure; then the edges of the input itself are measured, and any
  // real gain of the passes is enough.
  ZorTemporary<ZorBody> rounded(whole->GetResult());
  const ZorListPtrZorEdge sharp = FindSharpEdges(topData, rounded ? rounded.get() : static_cast<ZorBody*>(_InputBody));
  const double left = ZorAutoBaseUtilities::MeasureLength(sharp);
  Program program = left > 0 && mayTryOtherWays ? AskAssistant() : Program();
  if (program.Operations && program.CountPasses() > 1) {
    Passes passes(*this, program, FindLeft(sharp, _InputBody, journal), middle, to);
    passes.Run();
    const ZorBody* const other = passes.GetRoundedBody();
    // The passes must be better by more than the length tolerance. With 12 left by either way, the
    // single pass is kept.
    if (other &&
        ZorAutoBaseUtilities::MeasureLength(FindSharpEdges(topData, other)) < left - ZorGetTolerance(GetFactory()).Length()) {
      // What was said of the input still holds.
      TransferWarnings(*whole, [](std::string_view key) {
        return key == ZorErrors::TopOpIntInvalidInput.Key ||
               key == ZorErrors::TopOpInAutoFilletExistingSameRadiusFillet_6122.Key ||
               key == ZorErrors::TopOpInAutoFilletSnapping_ERR_8055.Key ||
               key == ZorErrors::TopOpInAutoFilletMultipleShells_ERR_8063.Key;
      });
      whole->GetPotentiallyMissingSliversAndCracks(_PotentiallyMissingSliversAndCracks);
      passes.Deliver();
      return 0;
    }
  }
  // The second part of the range may not have been used, or not up to its end.
  if (bar) bar->SetProgress(to);
  if (error) {
    // The handle gives up its reference while the exception leaves this function; the added one
    // keeps the error alive for whoever catches it.
    error->AddRef();
    error->Throw();
  }
  // From here on the body belongs to the operator, which takes over the results of the single
  // pass.
  rounded.release();
  TakeOver(*whole);
  InsertJournal(*GetTopData(), journal);
  return 0;
}
