/*
 * Holds what one atomic operation works on, namely bodies, supports and poly-lines, and deletes
 * them in the end. CreatePolyLines drives the recognition: the tool's extractor finds frontiers,
 * each of them is made into a poly-line, and those that fail or are too short are dropped. An
 * error in between is kept as the recognition error and doesn't throw away what was found before.
 * Several methods hold only a neutral default, for instance an infinite poly-line length.
 */
#include "AutoBase/ZorAutoBaseAtomicOperation.h"

#include <algorithm>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseFrontiersExtractor.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoTool.h"
#include "Registration/ZorBrindleLoad.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"

using AtomicOperation = ZorAutoBaseAtomicOperation;

// Only reports a null and still passes it on, so the getters built on it can return null.
template <class T>
static T* Reported(T* iObject) {
  if (!iObject) ZorQelnull();
  return iObject;
}

AtomicOperation::ZorAutoBaseAtomicOperation(ZorTopOracle* iOracle)
    : ZorOracleObject(iOracle), _SupportSet(iOracle, false), _AttributeManager(ZorAttributeId.ZorFaceAutoBaseAttr) {}

AtomicOperation::~ZorAutoBaseAtomicOperation() {
  _CreationData.reset();
  for (const ZorAutoBasePolyLine* const polyLine : _PolyLines) delete polyLine;
  for (const ZorAutoBasePolyLineSupport* const support : _Supports) delete support;
  // For debugging the bodies can outlive the operation. All else is deleted by then.
  if (ZorAUTOOPDEBUG::AreWorkBodiesKept()) return;
  for (ZorPersistentBody* const body : _Bodies) body->GetPersistentCellFactory()->RemoveBody(body);
}

int AtomicOperation::GetProgressWeight() { return _Supports.Size(); }
ZorAutoDraftShell* AtomicOperation::AsDraftShell() { return nullptr; }
ZorAutoFilletShell* AtomicOperation::AsFilletShell() { return nullptr; }
void AtomicOperation::AnalyseBody() {}
bool AtomicOperation::IsValid() { return true; }
double AtomicOperation::GetPolyLineLength(ZorAutoBasePolyLine*) { return ZorMathInfinite; }

// Works once only. The body is in the list before AnalyseBody runs, so that the analysis can ask
// for it.
void AtomicOperation::SetBody(ZorPersistentBody* iBody) {
  if (_Bodies.Size() > 0) AutoFilletInternalError();
  AppendBody(iBody);
  AnalyseBody();
}

ZorPersistentBody* AtomicOperation::GetBody(int iPosition) const {
  if (iPosition < 1 || iPosition > _Bodies.Size()) AutoFilletInternalError();
  return _Bodies[iPosition];
}

// Needs exactly one body. An operation with two of them has to go through GetBody instead; the
// same holds for GetShell.
ZorPersistentSkin* AtomicOperation::GetPersistentSkin() const {
  if (_Bodies.Size() != 1) AutoFilletInternalError();
  return Reported(_Bodies[1]->GetPersistentSkin());
}

ZorShell* AtomicOperation::GetShell(ZorAutoBaseThreadContext* iContext) const {
  const ZorPersistentSkin* const skin = GetPersistentSkin();
  return skin ? skin->GetShell(iContext) : nullptr;
}

bool AtomicOperation::IsPersistentInside(const ZorPersistentCell* iCell) const {
  return Reported(iCell) && std::ranges::any_of(_Bodies, [&](const ZorPersistentBody* body) { return body->Contains(iCell); });
}

ZorPersistentBody* AtomicOperation::GetInputBody() const { return Reported(_InputBody); }
ZorPersistentBody* AtomicOperation::GetReferenceBody() const { return Reported(_ReferenceBody); }

void AtomicOperation::AddPolyLineSupport(ZorAutoBasePolyLineSupport* iSupport) {
  _Supports.Append(iSupport);
  // Numbers count from 1 like the positions, so the support with number 3 is the one at
  // GetPolyLineSupport(3).
  iSupport->SetNumber(_Supports.Size());
}

ZorAutoBasePolyLineSupport* AtomicOperation::GetPolyLineSupport(int iPosition) const {
  return Reported(_Supports.GetOrNull(iPosition));
}
ZorAutoBasePolyLine* AtomicOperation::GetPolyLine(int iPosition) const { return Reported(_PolyLines.GetOrNull(iPosition)); }

ZorAutoBasePolyLineSupportSet* AtomicOperation::GetPolyLineSupportSet() {
  // Filled anew on each call, so that supports added since the last one are included. The set
  // stays a member of the operation.
  _SupportSet.SetSupports(_Supports);
  return &_SupportSet;
}

void AtomicOperation::FlagSupportsTouchingFaces(const ZorListPtrZorPersistentFace& iFaces) {
  for (ZorAutoBasePolyLineSupport* const support : _Supports) {
    const auto isListed = [&](ZorPersistentFace* face) { return iFaces.Locate(face) != 0; };
    if (std::ranges::any_of(support->GetFaces(), isListed)) support->SetMarked(true);
  }
}

// False only when there is no tool or no extractor. When the extractor throws, the answer is still
// true and oFrontiers keeps what it holds by then.
bool AtomicOperation::ExtractFrontiers(ZorAutoBaseProgressBar* iBar, ZorAutoBaseFrontiers& oFrontiers,
                                       ZorPersistentBody* iInputBody) {
  oFrontiers.clear();
  if (!Reported(_Tool)) return false;
  const std::unique_ptr<ZorAutoBaseFrontiersExtractor> extractor = _Tool->CreateFrontiersExtractor(this, iInputBody);
  if (!extractor) return false;
  const ZorAutoOpCall call("FrontiersExtractor", 1);
  try {
    if (extractor->Run(iBar, oFrontiers) < 0) AutoFilletInternalError();
  } catch (ZorXHContext& caught) {
    KeepRecognitionError(caught);
  }
  return true;
}

// What was found so far stays good. Only the user's stop ends the run.
void AtomicOperation::KeepRecognitionError(ZorXHContext& ioCaught) {
  // Only the first error is kept. It is stored before the check for interruption, which may leave
  // this method.
  if (!_RecognitionError) _RecognitionError = ZorHandle<ZorError>::Adopt(ioCaught.Take());
  Oracle()->CheckForInterruption();
}

// Null when the frontier is missing or the poly-line can't be made. The caller has to go on with
// the next one then.
std::unique_ptr<ZorAutoBasePolyLine> AtomicOperation::CreatePolyLine(ZorAutoBaseFrontier* ioFrontier,
                                                                     ZorPersistentBody* iInputBody, bool iChecks,
                                                                     ZorListPtrZorAutoBasePolyPoint* ioOutside) {
  if (!Reported(ioFrontier)) return nullptr;
  auto polyLine = std::make_unique<ZorAutoBasePolyLine>(Oracle(), this);
  try {
    polyLine->InitFromFrontier(ioFrontier, iInputBody, iChecks, ioOutside);
    // Must follow the initialisation, since the length is asked of the finished poly-line.
    polyLine->SetProjectionDistance(GetPolyLineLength(polyLine.get()));
    return polyLine;
  } catch (ZorXHContext& caught) {
    // Comes first, because the poly-line is deleted on the way out, whether by the return or by a
    // stop in the next call.
    Forget(*polyLine, ioFrontier->Support, ioOutside);
    KeepRecognitionError(caught);
    return nullptr;
  }
}

// Nothing may know a poly-line that goes.
void AtomicOperation::Forget(ZorAutoBasePolyLine& iPolyLine, ZorAutoBasePolyLineSupport* ioSupport,
                             ZorListPtrZorAutoBasePolyPoint* ioOutside) {
  if (ioSupport) ioSupport->RemovePolyLine(&iPolyLine);
  if (ioOutside)
    for (int i = 1; i <= iPolyLine.GetNbPolyPoints(); i++) ioOutside->Remove(iPolyLine.GetPolyPoint(i));
}

bool AtomicOperation::CreatePolyLines(ZorAutoBaseProgressBar* iBar, int iStep, ZorPersistentBody* iInputBody, bool iChecks,
                                      ZorListPtrZorAutoBasePolyPoint* ioOutside) {
  if (iBar) iBar->StartStep(iStep, GetProgressWeight());
  ZorAutoBaseFrontiers frontiers;
  if (!ExtractFrontiers(iBar, frontiers, iInputBody)) return false;

  const ZorTimer timer;
  const bool dropsShortOnes = Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R18SP6);
  bool hasDropped = false;
  int weight = 0;  // bytes
  for (ZorAutoBaseFrontier& frontier : frontiers) {
    ZorAutoBasePolyLineSupport* const support = frontier.Support;
    std::unique_ptr<ZorAutoBasePolyLine> polyLine = CreatePolyLine(&frontier, iInputBody, iChecks, ioOutside);
    // The nodes have served their purpose once the poly-line was tried, even if that failed.
    frontier.ClearNodes();
    if (!polyLine) continue;
    const int points = polyLine->GetNbPolyPoints();
    // An open poly-line needs at least two points and a closed one three. A closed one with 2
    // points is dropped, an open one with 2 stays.
    if (dropsShortOnes && points <= (polyLine->IsClosed() ? 2 : 1)) {
      Forget(*polyLine, support, ioOutside);
      hasDropped = true;
      continue;
    }
    // Only for the output below: a poly-line of 10 points counts 24 * 10 + 208 = 448.
    weight += 24 * points + 208;
    // From here on the destructor is in charge of deleting it.
    AddPolyLine(polyLine.release());
  }
  ZorQelOutput::GetOut() << "Time spend in polyline creation : " << 1000 * timer.GetCpu()
                         << " ms\nPoids des frontieres : " << weight << "\n";
  // False only if short ones were dropped and the operation has no poly-line at all. Poly-lines
  // lost through errors alone don't make it fail; those are told by the recognition error.
  return !hasDropped || _PolyLines.Size() > 0;
}
