/*
 * Drafts the walls of a solid, partly through the zones of the base operation and partly by
 * leaning walls on the solid itself, and then closes, settles and reports the result. TreatRest
 * goes on from what the zones have made, or from the input where they have made nothing.
 * DraftWalls repeats its draft with other demands until a judge, built once from the input and the
 * tool, finds no fault. Journals tie each new body to the one before, so that persistent cells are
 * carried on. The tool has to be set first, as many steps read it unchecked.
 */
#include "AutoDraft/ZorAutoDraftBody.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <string_view>
#include <utility>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseOracle.h"
#include "AutoBase/ZorAutoBaseZone.h"
#include "AutoBase/ZorAutoWorkBodyCreator.h"
#include "AutoDraft/ZorAutoDraftLinearZone.h"
#include "AutoDraft/ZorAutoDraftPolyLineExtractCouple.h"
#include "AutoDraft/ZorAutoDraftShell.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "AutoDraft/ZorAutoDraftWorkBodyCreator.h"
#include "ZorAutoDraftDiagnosis.h"
#include "build/ZorTopBoundary.h"
#include "cut/ZorCloseOperator.h"
#include "cut/ZorHybAssemble.h"
#include "cut/ZorHybSplit.h"
#include "cut/ZorKeptCells.h"
#include "cut/ZorSliverFaces.h"
#include "judge/ZorSkinJudge.h"
#include "lean/ZorMouldDraft.h"
#include "math/ZorMathConstants.h"
#include "persistent/ZorAutoBaseRemoveFace.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "persistent/ZorPersistentUtilities.h"
#include "search/ZorBodySearch.h"
#include "search/ZorVolumePosition.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

using Body = ZorAutoDraftBody;
using Faces = ZorListPtrZorPersistentFace;

Body::ZorAutoDraftBody(ZorTopOracle* iOracle) : ZorAutoBaseOperation(iOracle) {}
Body::~ZorAutoDraftBody() = default;

// The check holds a pointer to this operation, so the tool mustn't call it once the operation is
// gone. A null tool goes to the base class as well, but gets no check.
void Body::SetTool(ZorAutoDraftTool* iTool) {
  _Tool = iTool;
  ZorAutoBaseOperation::SetTool(iTool);
  if (_Tool) _Tool->SetResultCheck([this](ZorPersistentBody* sewn) { return CanBeFinished(sewn); });
}

// Finds the turn about the origin that brings the pulling direction to z, and its inverse. A pull
// along x gives the axis -y and a quarter turn.
void Body::ComputeDraftFrame() {
  if (!_Tool) return ZorQelnull();
  const ZorMathDirection &pull = _Tool->GetPullingDirection(), up(0, 0, 1);
  const bool isAlong = pull.IsParallel(up);
  // Directions that are parallel have no cross product to turn about, so x stands in for the axis.
  // The angle is then 0 for a pull along z and pi for one against it.
  const ZorMathVector axis = isAlong ? ZorMathVector(1, 0, 0) : pull ^ up;
  const double angle = !isAlong ? pull.GetAngleTo(up) : pull * up < 0 ? ZorPI : 0;
  const ZorMathLine line(ZorMathPoint(0, 0, 0), axis);
  const ZorMathTransformation toFrame(angle, line);
  ZorMathTransformation fromFrame;
  if (!toFrame.Inverse(fromFrame)) AutoFilletInternalError();
  _Tool->SetDraftFrame(toFrame, fromFrame);
}

// Collects the faces that have a draft already in the tool, from where DraftWalls adds them to
// those that it keeps.
void Body::InitAtomicOperation(ZorAutoBaseAtomicOperation* iShell) {
  ZorAutoDraftShell* const shell = iShell ? iShell->AsDraftShell() : nullptr;
  if (!shell || !_Tool) return ZorQelnull();
  for (ZorPersistentFace* const face : shell->GetExistingDraftFaces()) _Tool->AddExistingDraftFace(face);
}

// What is drafted above a parting is a skin, with the parting round it.
bool Body::HasTrimmingSkin() const { return GetWorkBodyCreator() && GetWorkBodyCreator()->GetAuxiliaryBody(); }

// With a trimming skin the draft is sewn into the skin of the shell, which only makes sense for a
// single one; any other number is an internal error.
ZorPersistentBody* Body::GetBodyToSewInto() {
  if (!HasTrimmingSkin()) return ZorAutoBaseOperation::GetBodyToSewInto();
  if (GetNumberOfAtomicOperations() != 1) AutoFilletInternalError();
  return GetAtomicOperation(1)->GetPersistentSkin();
}

// In Remove mode one face that the input doesn't contain whole is enough to keep the entire
// support out. Without a tool, an input or a support nothing is kept out.
bool Body::IsSupportKeptOutOfSewing(ZorAutoBasePolyLineSupport* iSupport) {
  const ZorPersistentBody* const input = GetInputBody(false);
  if (!_Tool || !input || !iSupport) return false;
  return _Tool->GetMode() == ZorAutoDraftTool::Remove &&
         !std::ranges::all_of(iSupport->GetFaces(),
                              [input](const ZorPersistentFace* face) { return input->ContainsWhole(face); });
}

void Body::ReportNothingToDo(bool iIsTreated, int iMostPolyLines) {
  if (!iIsTreated || iMostPolyLines == 0) AttachInputError(Oracle(), ZorErrors::TopOpInAutoDraftNoDraftToBeDone_ERR_8111);
}

void Body::ReportUndraftedFaces(ZorAutoBaseThreadContext* iContext) const {
  if (!GetResultBody()) return;
  ZorListPtrZorFace told;
  for (int i = 1; i <= GetNumberOfAtomicOperations(); i++)
    if (const ZorAutoDraftShell* const shell = GetAtomicOperation(i)->AsDraftShell())
      shell->ReportFacesNotDrafted(iContext, GetResultBody(), told);
}

// True if all domains are lumps. A body of one lump and one loose shell has two domains but only
// one of dimension 3, and fails, as do null and an empty body.
static bool IsSolid(const ZorBody* iBody) {
  const int count = iBody ? iBody->GetNumberOfDomains() : 0;
  return count > 0 && iBody->GetDomains(3, 3).Size() == count;
}

// The kept faces have to be those of the body that is to be drafted, so DraftWalls looks the
// persistent ones up in its start body first.
ZorMouldDraft Body::GetMouldDraft(const ZorListPtrZorFace& iKept) const {
  return {_Tool->GetPullingDirection(), _Tool->GetDraftAngle(), _Tool->GetMode() == ZorAutoDraftTool::Add,
          _Tool->GetPartingBody(), iKept};
}

// Leaning walls on the solid itself is for closed input and drafts on one side. OnZonesCreated and
// DraftAtOnce both ask this first.
bool Body::CanTreatRest() const {
  const ZorPersistentBody* const input = GetInputBody(false);
  return _Tool && !_Tool->IsBothSides() && input && IsSolid(input->GetBody(Oracle()->RetrieveThreadContext()));
}

// Those of curved rims alone, with what hangs together with them. The solid itself takes all other walls at one go.
void Body::OnZonesCreated(const ZorListPtrZorAutoBaseZone& iZones) {
  if (!CanTreatRest() || !IsNewest() || !HasUprightWall([this](const ZorFace* face) { return HangsFromCurve(face); })) return;
  // Only a linear zone of the draft with a support can count, and one face that hangs from a curve
  // is enough for it.
  const auto hangsFromCurve = [this](ZorAutoBaseZone* zone) {
    ZorAutoBaseLinearZone* const linear = zone->AsLinearZone();
    const ZorAutoDraftLinearZone* const ofDraft = linear ? linear->AsDraftLinearZone() : nullptr;
    const ZorAutoDraftPolyLineExtractCouple* const couple = ofDraft ? ofDraft->GetDraftCouple() : nullptr;
    return couple && couple->GetDraftSupport() &&
           std::ranges::any_of(
               ZorPersistentFace::GetListPOfPersistentFacesRepresentation(
                   Oracle()->RetrieveThreadContext(), couple->GetDraftSupport()->GetPersistentBody(), couple->GetFacesToDraft()),
               [this](const ZorFace* face) { return HangsFromCurve(face); });
  };
  ZorListPtrZorAutoBaseZone built;
  for (ZorAutoBaseZone* const zone : iZones)
    if (!built.Locate(zone) && hangsFromCurve(zone)) {
      // The zones that hang together with this one come in with it, so those found in built later
      // on needn't be looked at again.
      ZorListPtrZorAutoBaseZone place;
      zone->GetConnectedZones(place, false);
      built.Append(place);
    }
  // A second pass is needed because a zone early in the list may hang together with one that is
  // only found later.
  for (ZorAutoBaseZone* const zone : iZones)
    if (!built.Locate(zone)) zone->SetDeactivated(true);
}

// While this switch is off, OnZonesCreated leaves the zones as they are and HangsFromLines is true
// without a look at the walls.
bool Body::IsNewest() const { return Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP4); }

// Asks the question of the faces in supports that are not moldable. A support with a face to keep
// is passed over whole, with its other faces too.
template <class IsAsked>
bool Body::HasUprightWall(const IsAsked& iIsAsked) const {
  for (int i = 1; i <= GetNumberOfAtomicOperations(); i++)
    for (int k = 1; k <= GetAtomicOperation(i)->GetNumberOfPolyLineSupports(); k++) {
      ZorAutoBasePolyLineSupport* const support = GetAtomicOperation(i)->GetPolyLineSupport(k);
      if (support->AsDraftSupport()->GetMoldability() == NotMoldable && !_Tool->HasKeepFace(support) &&
          std::ranges::any_of(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(
                                  Oracle()->RetrieveThreadContext(), support->GetPersistentBody(), support->GetFaces()),
                              iIsAsked))
        return true;
    }
  return false;
}

bool Body::HangsFromCurve(const ZorFace* iWall) const { return ZorHangsFromCurve(iWall, GetMouldDraft({})); }

// True while the switch is off. In Remove mode with a parting, a single upright wall without a
// curved rim makes it false. Otherwise it is true if there are no upright walls at all, or if at
// least one of them hangs from a curve.
bool Body::HangsFromLines() const {
  if (!IsNewest()) return true;
  const auto hangsFromCurve = [this](const ZorFace* face) { return HangsFromCurve(face); };
  // What is removed above a parting needs lines for curved rims alone, and looking for them takes long where there are others.
  if (_Tool->GetMode() == ZorAutoDraftTool::Remove && _Tool->GetPartingBody())
    return !HasUprightWall(std::not_fn(hangsFromCurve));
  return !HasUprightWall([](const ZorFace*) { return true; }) || HasUprightWall(hangsFromCurve);
}

// Tells whether anything above the parting still needs a draft. In supports that are not moldable
// the steepness of a face decides; in those between, each face is judged for itself. Moldable
// supports and those with a face to keep are passed over.
bool Body::HasWalls() const {
  // For 5 degrees the sine is about 0.087: a face whose normal gives 0.05 with the pull is steeper
  // than the draft and counts as a wall, one with 0.1 leans enough. It is measured at one point
  // inside the face.
  const double sine = std::sin(_Tool->GetDraftAngle() * ZorDegreeToRadian);
  const auto isSteep = [&](const ZorFace* face) {
    ZorMathDirection normal;
    return face->GetNormal(face->GetInsideParam(), normal) && std::abs(normal * _Tool->GetPullingDirection()) < sine;
  };
  for (int i = 1; i <= GetNumberOfAtomicOperations(); i++)
    for (int k = 1; k <= GetAtomicOperation(i)->GetNumberOfPolyLineSupports(); k++) {
      ZorAutoBasePolyLineSupport* const support = GetAtomicOperation(i)->GetPolyLineSupport(k);
      const ZorAutoDraftMoldability moldability = support->AsDraftSupport()->GetMoldability();
      if (moldability == Moldable || _Tool->HasKeepFace(support)) continue;
      const ZorAutoDraftShell& shell = *GetAtomicOperation(i)->AsDraftShell();
      const auto isWall = [&](ZorFace* face) {
        if (!shell.RisesAboveParting(face)) return false;
        return moldability == NotMoldable ? isSteep(face)
                                          : shell.ComputeFaceMoldability(face, support->GetShell(), ZorAutoDraftAngleTolerance,
                                                                         {}, _Tool->GetPartingBody())
                                                    .Face != Moldable;
      };
      if (std::ranges::any_of(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(
                                  Oracle()->RetrieveThreadContext(), support->GetPersistentBody(), support->GetFaces()),
                              isWall))
        return true;
    }
  return false;
}

// The cast is unchecked, so the creator of the work body has to be the draft's own.
bool Body::MustDraftAtOnce() const {
  const auto* const creator = static_cast<const ZorAutoDraftWorkBodyCreator*>(GetWorkBodyCreator());
  return creator && creator->IsUncut();
}

// Drafts without zones. It refuses once the input itself has been drafted, as the same walls would
// only be tried again.
bool Body::DraftAtOnce(ZorPersistentCellsJournal* ioJournal) {
  if (!CanTreatRest() || _HasDraftedInput) return false;
  TreatRest(ioJournal);
  Oracle()->CheckForInterruption();
  return GetResultBody() != nullptr;
}

// Closes an open result if it can, then drafts the walls from there, or from the input if there is
// no result. Where Close or DraftWalls gives null the result stays what it was.
void Body::TreatRest(ZorPersistentCellsJournal* ioJournal) {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  if (GetResultBody() && !IsSolid(GetResultBody()->GetBody(context)))
    if (ZorPersistentBody* const closed = Close(GetResultBody())) SetResultBody(closed);
  // The exchange marks the input as drafted on the first visit and returns on the second. With a
  // result the flag isn't touched.
  if (!GetResultBody() && std::exchange(_HasDraftedInput, true)) return;  // in vain
  if (ZorPersistentBody* const drafted = DraftWalls(GetResultBody() ? GetResultBody() : GetInputBody(false), ioJournal))
    SetResultBody(drafted);
}

// Made at the first call and not renewed, so the input and the tool's settings have to be final by
// then. The tool has its angle in degrees, the judge wants radians.
const ZorSkinJudge& Body::GetJudge() const {
  if (!_Judge)
    _Judge =
        std::make_unique<ZorSkinJudge>(*GetInputBody(false)->GetBody(Oracle()->RetrieveThreadContext()),
                                       ZorAskedDraft{_Tool->GetPullingDirection(), _Tool->GetDraftAngle() * ZorDegreeToRadian,
                                                     _Tool->GetMode() == ZorAutoDraftTool::Add, _Tool->GetPartingBody()});
  return *_Judge;
}

// The faces of a solid that have become what is wrong with its draft, or else lie beside that. In the last
// turn, where the same comes again, both. Level ones have done nothing.
static ZorListPtrZorFace FindWallsToBlame(const std::vector<ZorSkinFault>& iFaults, const ZorBody& iDrafted,
                                          const ZorBody& iSolid, const ZorQelJournalList& iJournal, const ZorMathDirection& iPull,
                                          const ZorListPtrZorFace& iKnown, bool iIsLastChance) {
  const auto isLevel = [&](const ZorFace* iFace) {
    // The cosine of about 2.6 degrees: a face counts as level if its normal is no farther than
    // that from the pull, either way.
    constexpr double level = 0.999;
    ZorMathDirection normal;
    return iFace->GetNormal(iFace->GetInsideParam(), normal) && std::abs(normal * iPull) > level;
  };
  // For a level face that is gone from the draft: of the faces across its edges, the nearest to
  // the faulty place that is gone too and isn't level. Null if the place isn't on the face itself.
  const auto findNextWall = [&](ZorFace& ioFace, const ZorMathPoint& iPlace) {
    constexpr double near = 1e-3;
    ZorFace* nearest = nullptr;
    double least = ZorMathInfinite;
    if (ZorFindNearestOnCell(&ioFace, iPlace, near).Distance > near) return nearest;
    for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(&ioFace))
      for (ZorFace* const next : ZorTopTools::GetBorderedFaces(edge, &iSolid))
        if (next != &ioFace && !iDrafted.Contains(next) && !isLevel(next))
          if (const double distance = ZorFindNearestOnCell(next, iPlace, least).Distance; distance < least) {
            least = distance;
            nearest = next;
          }
    return nearest;
  };
  ZorListPtrZorFace faulty, walls;
  for (const ZorSkinFault& fault : iFaults)
    for (ZorFace* const face : fault.Faces) faulty.Append(face);
  const auto addOrigins = [&](ZorFace* iFace) {
    ZorQelJournal::Objects origins;
    iJournal.FindFirsts(iFace, origins);
    // The face is added to its own origins, since one that the draft has left alone has no entry
    // in the journal but is a face of the solid all the same. The test below drops what is known,
    // level or from elsewhere.
    origins.Append(iFace);
    for (ZorGeometry* const origin : origins)
      if (auto* const face = dynamic_cast<ZorFace*>(origin);
          face && iSolid.Contains(face) && !iKnown.Locate(face) && !isLevel(face))
        walls.Append(face);
  };
  for (ZorFace* const face : faulty) addOrigins(face);
  // Walls that have themselves turned into faulty faces are enough at first. Their neighbours are
  // only blamed if there are none, or in the last chance.
  if (walls.Size() > 0 && !iIsLastChance) return walls;
  for (ZorFace* const face : faulty)
    for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(face))
      for (ZorFace* const next : ZorTopTools::GetBorderedFaces(edge, &iDrafted)) addOrigins(next);
  // What has gone from a level face has gone with the next wall.
  for (const ZorSkinFault& fault : iFaults)
    for (ZorFace* const face : fault.Faces)
      if (!iDrafted.Contains(face) && iSolid.Contains(face))
        for (const ZorMathPoint& place : fault.Places)
          if (ZorFace* const next = findNextWall(*face, place)) addOrigins(next);
  return walls;
}

static bool HasCommonPlace(const std::vector<ZorSkinFault>& iFaults, const std::vector<ZorSkinFault>& iOthers,
                           double iTolerance) {
  // One pair of faults close to each other is enough. An empty list gives false, as in the first
  // turn of DraftWalls, which has no former faults.
  return std::ranges::any_of(iFaults, [&](const ZorSkinFault& iFault) {
    return std::ranges::any_of(iOthers,
                               [&](const ZorSkinFault& iOther) { return iFault.Where.DistanceTo(iOther.Where) <= iTolerance; });
  });
}

// Where walls meet but for a trifle, also with pieces of old ones, they leave faces without width. Null where none can go.
static ZorTemporary<ZorBody> WithoutSlivers(ZorBody* iDrafted, const ZorBody* iSolid, ZorTopData* ioTopData) {
  // Each pass works on the body of the pass before, until nothing is left to close. The body so
  // far is only replaced once the next one exists, so an error in a later pass doesn't lose it.
  ZorTemporary<ZorBody> closed;
  try {
    while (ZorBody* const next = ZorCloseSlivers(ioTopData, closed ? closed.get() : iDrafted, iSolid)) closed.reset(next);
  } catch (ZorXHContext&) {
    // The others stay.
  }
  return closed;
}

// A solid with all walls that can lean by themselves. Null when there are none. Where the result isn't sound, the walls to blame
// stay as they are.
ZorPersistentBody* Body::DraftWalls(ZorPersistentBody* iStart, ZorPersistentCellsJournal* ioJournal) const {
  // Each turn drafts the whole solid anew as asked demands, and then either takes the draft or
  // changes asked. Walls to blame first get wedges, then have to stay upright, and in the end are
  // kept out of the draft. Null comes back if the start is no solid, if no wall can be blamed any
  // more, or when the turns run out.
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorBody* const solid = iStart ? iStart->GetBody(context) : nullptr;
  if (!solid || !ioJournal) {
    ZorQelnull();
    return nullptr;
  }
  if (!IsSolid(solid)) return nullptr;

  Faces kept = _Tool->GetFacesToKeep();
  kept.Append(_Tool->GetExistingDraftFaces());
  ZorMouldDraft asked = GetMouldDraft(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, iStart, kept));
  // Shadows are only filled over a parting, and no longer after the first turn with faults.
  asked.FillsShadows = asked.Parting != nullptr;
  asked.Memory = ZorCreateDraftMemory();
  // The list as it was asked for. The one in asked grows with the walls to blame and goes back to
  // this when hollows are no longer opened.
  const ZorListPtrZorFace keptFaces = asked.KeptFaces;
  std::vector<ZorSkinFault> former;
  double formerVolume = 0;
  bool isLastChance = false;
  struct Draft {
    ZorTemporary<ZorBody> Drafted;
    ZorHandle<ZorQelJournalList> Journal;
    double Held;
  };
  std::optional<Draft> filled;  // whose corners reach far out
  const auto takeFilled = [&] {
    return filled ? TakeDraft(std::move(filled->Drafted), iStart, filled->Journal, ioJournal) : nullptr;
  };
  constexpr int mostTurns = 6;
  // The walls to blame may lean on wedges where their own places spoil something. With very many faces another try takes too
  // long.
  constexpr int mostFaces = 400;
  // A solid with 400 faces still gets its try with wedges, one with 401 doesn't.
  bool mayUseWedges = solid->GetCells<ZorFace>().Size() <= mostFaces;
  for (int turn = 0; turn < mostTurns; turn++) {
    // Every turn starts from the solid again, so entries of the turn before would tell of faces
    // that the new draft doesn't have.
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
    ZorTopData topData(Oracle()->GetSoftwareConfiguration(), journal);
    ZorTemporary<ZorBody> drafted;
    bool hasFilled = false;
    try {
      const ZorAutoOpCall call("ZorDraftForMould");
      drafted.reset(ZorDraftForMould(&topData, solid, asked, &hasFilled));
    } catch (ZorXHContext& caught) {
      Trace(caught.what());
    }
    // Either an error was caught or no wall has leaned. A filled draft that was put aside is then
    // still good; without one this gives null.
    if (!drafted) return takeFilled();
    ZorSkinFindings findings;
    std::vector<ZorSkinFault> faults = GetJudge().FindFaults(*drafted, false, &findings);
    if (!faults.empty())  // no wall has to stay for slivers, nor do they hide what else is wrong
      if (ZorTemporary<ZorBody> closed = WithoutSlivers(drafted.get(), solid, &topData)) {
        // The closed body is taken if it has no faults and holds in a file, or if every kind of
        // fault from before is gone. After faults A and B a remaining C is accepted, as it can be
        // dealt with below, but a remaining A is not.
        std::vector<ZorSkinFault> left = GetJudge().FindFaults(*closed, false, &findings);
        const auto isLeft = [&](const ZorSkinFault& iFault) {
          return std::ranges::find(left, std::string_view(iFault.What), &ZorSkinFault::What) != left.end();
        };
        if (left.empty() ? GetJudge().IsValidInFile(*closed) : std::ranges::none_of(faults, isLeft)) {
          drafted = std::move(closed);
          faults = std::move(left);
        }
      }
    // Where borders touch in the solid itself, that is wrong only as long as the draft has renewed them.
    if (!faults.empty())
      if (ZorTemporary<ZorBody> settled = BringBackCells(topData, drafted.get(), solid)) {
        // Kept apart, so that the findings of the draft itself stand if the settled body isn't
        // taken.
        ZorSkinFindings others;
        if (GetJudge().FindFaults(*settled, false, &others).empty()) {
          drafted = std::move(settled);
          findings = others;
          faults.clear();
        }
      }
    // A filled draft has been put aside and this turn was the try without filling, so one of the
    // two is returned here. If the filled one holds 0.10 of the skin, the other may hold 0.12 but
    // not 0.14, and mustn't have any fault.
    if (filled) {
      constexpr double few = 3e-2;  // of the skin
      return faults.empty() && findings.Held < filled->Held + few ? TakeDraft(std::move(drafted), iStart, journal, ioJournal)
                                                                  : takeFilled();
    }
    if (faults.empty() && hasFilled && findings.HasFarCorners) {  // where as little is held without filling, nothing is filled
      filled = Draft{std::move(drafted), journal, findings.Held};
      asked.FillsShadows = false;
      asked.KeepsFormer = true;
      continue;
    }
    // The judge is content, but the body wouldn't hold in a file. The wedges are blamed for it:
    // their walls stay upright from the next turn on, and the exchange empties the wedged list, so
    // that no wall is in both.
    if (faults.empty() && asked.WedgedFaces.Size() > 0 && !GetJudge().IsValidInFile(*drafted)) {
      asked.UprightFaces.Append(std::exchange(asked.WedgedFaces, {}));
      continue;
    }
    if (faults.empty()) return TakeDraft(std::move(drafted), iStart, journal, ioJournal);
    for (const ZorSkinFault& fault : faults) Trace(fault.What);
    // Both are only for the first try: from the first faults on, the slower and plainer way is
    // taken.
    asked.FillsShadows = asked.HurriesWalls = false;
    // The filling itself may have caused the faults, so the same walls get a turn without it
    // before any of them is blamed.
    if (hasFilled) continue;
    // The faults of this turn become the former ones in the same step, so each comparison is with
    // the last turn that got this far.
    const bool comesAgain = HasCommonPlace(faults, std::exchange(former, faults), Oracle()->Tolerance().Length());
    // When matter is removed above a parting, opening hollows can be what brings the fault back.
    // The blame so far may then be wrong, so the kept faces go back to those asked for and no wall
    // has to stay upright.
    if (comesAgain && asked.OpensHollows && !asked.IsAdding && asked.Parting) {
      asked.OpensHollows = false;
      asked.KeptFaces = keptFaces;
      asked.UprightFaces = {};
      continue;
    }
    // Where nothing at all has changed the walls that were to blame had no part in it, nor have others like them.
    constexpr double same = 1e-9;
    // The volume shows whether the last change had any effect. The limit is relative: for a volume
    // of 1000000, a difference below 0.001 counts as none.
    const double volume = ZorDynMassProperties3D(drafted.get()).GetVolume(), before = std::exchange(formerVolume, volume);
    const bool isSame = comesAgain && std::abs(volume - before) < same * volume;
    if (isSame && asked.WedgedFaces.Size() > 0) {  // they have leaned on wedges before, too
      asked.UprightFaces.Append(std::exchange(asked.WedgedFaces, {}));
      continue;
    }
    // Even the neighbours have been blamed by now, and the draft still comes out the same, so
    // further turns would bring nothing new.
    if (isSame && isLastChance) return nullptr;
    // The last chance comes when nothing has changed, or when faults return in the fifth of the
    // six turns, where turn is 4 and 4 + 2 makes 6. One more turn is then left to use what the
    // wider search finds.
    isLastChance = isSame || (comesAgain && turn + 2 == mostTurns);
    // Walls that are upright already may still lean over what sticks out of them.
    ZorListPtrZorFace known = asked.KeptFaces;
    known.Append(asked.UprightFaces);
    // The first search leaves out kept and upright faces. Only the first walls that it finds get
    // wedges, as the exchange clears the flag; later ones stay upright. If it finds none, the
    // second search lets upright walls be blamed once more, and these are then kept out of the
    // draft. Finding nothing there either ends the attempt.
    if (const ZorListPtrZorFace walls =
            FindWallsToBlame(faults, *drafted, *solid, *journal, asked.PullingDirection, known, isLastChance);
        walls.Size() > 0)
      (std::exchange(mayUseWedges, false) ? asked.WedgedFaces : asked.UprightFaces).Append(walls);
    else if (const ZorListPtrZorFace others =
                 FindWallsToBlame(faults, *drafted, *solid, *journal, asked.PullingDirection, asked.KeptFaces, isLastChance);
             others.Size() > 0)
      asked.KeptFaces.Append(others);
    else
      return nullptr;
    // What couldn't lean has taken most of the time, and would do so again.
    for (ZorFace* const face : solid->GetCells<ZorFace>())
      if (drafted->Contains(face) && !known.Locate(face)) asked.UprightFaces.Append(face);
  }
  return nullptr;
}

// What has come from nowhere gets an origin.
ZorPersistentBody* Body::TakeDraft(ZorTemporary<ZorBody> iDrafted, ZorPersistentBody* iStart, ZorQelJournalList* ioDone,
                                   ZorPersistentCellsJournal* ioJournal) const {
  const ZorBody* const solid = iStart->GetBody(Oracle()->RetrieveThreadContext());
  ZorListPtrZorCell created;
  for (ZorFace* const face : iDrafted->GetCells<ZorFace>()) {
    if (solid->Contains(face)) continue;
    // Faces of the solid that are still there have cells already, so only the others are reported
    // as created.
    created.Append(face);
    ZorQelJournal::Objects origins;
    ioDone->FindFirsts(face, origins);
    if (origins.Size() > 0) continue;
    // It lies on the parting, at the foot of a wall that has grown; else beside what it has taken the place of.
    const bool isOnParting = _Tool->GetPartingBody() && _Tool->GetMode() == ZorAutoDraftTool::Add;
    const ZorBody* const ground = isOnParting ? _Tool->GetPartingBody() : solid;
    // The cell of the parting or the solid that is nearest to a point inside the face becomes its
    // origin. This has to be in the journal before Follow reads it.
    const ZorMathPoint place = face->GetSurface()->EvalPoint(face->GetInsideParam());
    ioDone->ReportCreation(ZorListPtr<ZorGeometry>(ZorFindNearestOnBody(ground, place).Carrier), face);
  }
  // Takes the body over, so its faces had to be gathered before. They live on in the result, which
  // is why created can still be used.
  ZorPersistentBody* const result = Follow(std::move(iDrafted), iStart, ioDone);
  ioJournal->ReportCreationFromQelJournal(ioDone, created);
  return result;
}

// Beside planes that touch them, the engine may cut cones without end.
bool Body::HasSlimCones() const {
  // In radians, about 1.15 degrees: a draft of 1 degree is 0.0175 and counts as slim, one of 1.5
  // degrees is 0.0262 and doesn't.
  constexpr double slim = 0.02;
  return _Tool->GetDraftAngle() * ZorDegreeToRadian < slim && _Tool->GetConicalFacesToRemove().Size() > 0;
}

// Makes a second draft without zones and prefers it to a result with slim cones, unless it leans
// clearly less. The one that isn't chosen here is removed from the factory again.
void Body::AvoidSlimCones(ZorPersistentCellsJournal* ioJournal) {
  if (!GetResultBody() || !HasSlimCones()) return;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const bool isOpen = !IsSolid(GetResultBody()->GetBody(context));
  // What comes without zones has none, and would only be made again.
  if (!isOpen &&
      ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, GetResultBody(), _Tool->GetConicalFacesToRemove())
              .Size() == 0)
    return;
  // Starts from the input and not from the result, as the cones would be part of the body
  // otherwise.
  ZorPersistentBody* const other = DraftWalls(GetInputBody(false), ioJournal);
  if (!other) return;
  const auto measure = [&](const ZorPersistentBody* body) { return ZorDynMassProperties3D(body->GetBody(context)).GetVolume(); };
  const double before = measure(GetInputBody(false));
  const auto measureChange = [&](const ZorPersistentBody* body) { return std::abs(measure(body) - before); };
  // Compares how much matter each draft has added or removed. If the result has changed the volume
  // by 200, the other one has to reach 198. An open result has no proper volume, so it gives way
  // without the comparison.
  constexpr double enough = 0.99;  // else fewer walls lean
  if (isOpen || measureChange(other) >= enough * measureChange(GetResultBody()))
    SetResultBody(other);
  else
    other->GetPersistentCellFactory()->RemoveBody(other);
}

// The new body carries on what stood in the old ones.
ZorPersistentBody* Body::Follow(ZorTemporary<ZorBody> iBody, const ZorListPtrZorPersistentBody& iFrom,
                                const ZorQelJournalList* iJournal) const {
  // Null passes through, so callers can hand on what an operator gave them without a test of their
  // own.
  if (!iBody) return nullptr;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  FreezeZorBody(iBody.get());
  // The persistent body takes over what was built; the temporary holds nothing afterwards.
  ZorPersistentBody* const body = Oracle()->GetPersistentCellFactory()->CreatePersistentBody(context, iBody.release(), 1);
  const ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
  // All old bodies are looked up in the same journal, so it has to tell of the faces of each. A
  // body joined from two skins names both, or the cells of one would be lost.
  for (ZorPersistentBody* const from : iFrom) from->CreateCellsRepresentationFromJournal(context, body, iJournal, &spy);
  return body;
}

// The drafted skin without the parting round it, and of the skin below the part within: the two make a solid.
ZorPersistentBody* Body::JoinWithSkinBelow(ZorPersistentBody* iDrafted, ZorPersistentBody* iBelow) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorGeoFactory* const factory = context->GetFactory();
  const ZorAutoOpCall call("ZorHybTrim");
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  ZorTopData topData(Oracle()->GetSoftwareConfiguration(), journal);

  // The parting's faces as they stand in the drafted skin. They may be cut or in pieces there, so
  // they are found by their persistent faces.
  ZorListPtrZorFace ground;
  for (ZorPersistentSkin* const parting : _Tool->GetPartingSkins()) {
    Faces faces;
    parting->GetAllFaces(faces);
    ground.Append(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, iDrafted, faces));
  }
  const ZorTemporary<ZorBody> above(ZorPersistentUtilities::RemoveFaces(iDrafted->GetBody(context), ground));
  ZorBody* const below = iBelow->GetBody(context);
  // The split below works on a single shell, so a lower skin in several pieces can't be joined.
  if (!above || below->GetNumberOfDomains() != 1) return nullptr;
  // Without its ground the drafted skin ends where its walls meet the parting. These borders are
  // the lines along which the skin below is trimmed, so that both fit together.
  const ZorTemporary<ZorBody> rims(ZorGetBoundingWires(factory, &topData, above.get()));
  if (!rims) return nullptr;     // the part only touches the parting
  constexpr int keepsRight = 4;  // the drafted skin lies on the left, and so does the ground beyond it, also in holes
  const std::unique_ptr<ZorHybSplit> split(ZorCreateTopSplitShell(factory, &topData, below, rims.get(), keepsRight));
  split->Run();
  const ZorTemporary<ZorBody> within(split->GetResult());
  if (!within) return nullptr;
  ZorListPtrZorBody parts(above.get());
  parts.Append(within.get());
  const std::unique_ptr<ZorHybAssemble> joining(ZorCreateTopAssemble(factory, &topData, parts));
  joining->Run();
  ZorListPtrZorPersistentBody from(iDrafted);
  from.Append(iBelow);
  return Follow(ZorTemporary<ZorBody>(joining->GetResult()), from, journal);
}

// The solid with the voids of another one that it lacks, as work on a skin leaves them out. Null when it has them all.
static ZorTemporary<ZorBody> PutBackVoids(const ZorBody& iSolid, const ZorBody& iFrom) {
  ZorListPtr<ZorDomain> voids;
  // A shell at location -1 is a void of its volume. Its first face stands for all of them: if the
  // solid has that one, the void isn't missing.
  for (const ZorCell* const volume : iFrom.GetCells(3))
    for (ZorDomain* const shell : volume->GetOwnDomains())
      if (shell->GetLocation() == -1 && !iSolid.Contains(shell->GetCells<ZorFace>()[1])) voids.Append(shell);
  if (voids.Size() == 0) return nullptr;
  ZorTopBuilder builder(iSolid.GetFactory());
  // The faces are shared, but each new volume gets shells of its own, as the old ones belong to
  // the bodies that they came from.
  const auto copy = [&](const ZorDomain* iShell) {
    std::vector<ZorCellUse> faces;
    for (const ZorDomain::Entry& entry : iShell->GetEntries()) faces.push_back({entry.Cell, entry.Orientation, nullptr});
    return builder.CreateShell(faces);
  };
  ZorTemporary<ZorBody> whole(iSolid.GetFactory()->CreateBody());
  // A void goes to the volume that contains a point of its first face. One that lies in none of
  // them, because the draft has taken away the matter round it, is left out.
  for (const ZorVolume* const volume : iSolid.GetCells<ZorVolume>()) {
    ZorListPtr<ZorDomain> shells;
    for (const ZorDomain* const shell : volume->GetOwnDomains()) shells.Append(copy(shell));
    ZorVolumePosition position(volume);
    for (const ZorDomain* const shell : voids) {
      const ZorFace* const face = shell->GetCells<ZorFace>()[1];
      if (position.Find(face->GetSurface()->EvalPoint(face->GetInsideParam())) == -1) shells.Append(copy(shell));
    }
    ZorDomain* const lump = builder.CreateDomain(3);
    lump->AddCell(builder.CreateVolume(shells), 1);
    whole->AddDomain(lump);
  }
  return whole;
}

// Gives null when the operator returns no body, and lets its errors through to Close, which
// catches them.
ZorPersistentBody* Body::CloseBody(ZorPersistentBody* iBody) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorAutoOpCall call("ZorCloseOperator");
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  ZorTopData topData(Oracle()->GetSoftwareConfiguration(), journal);
  const std::unique_ptr<ZorCloseOperator> closing(
      ZorCreateCloseOperator(context->GetFactory(), &topData, iBody->GetBody(context)));
  closing->Run();
  ZorTemporary<ZorBody> closed(closing->GetResult());
  ZorPersistentBody* const input = GetInputBody(false);
  ZorTemporary<ZorBody> whole = closed && HasTrimmingSkin() ? PutBackVoids(*closed, *input->GetBody(context)) : nullptr;
  if (!whole) return Follow(std::move(closed), iBody, journal);
  // The voids that were put back come from the input, so it has to be an origin too for their
  // cells to be found.
  ZorListPtrZorPersistentBody from(iBody);
  from.Append(input);
  return Follow(std::move(whole), from, journal);
}

// With a trimming skin the draft is first joined with the skin below, otherwise it is closed by
// itself, provided that the input was a solid. Null stands for failure of any kind. The body that
// comes back is new and up to the caller: CanBeFinished removes it after a look, the others make
// it the result.
ZorPersistentBody* Body::Close(ZorPersistentBody* iDrafted) const {
  try {
    if (HasTrimmingSkin()) {
      ZorPersistentBody* const joined = JoinWithSkinBelow(iDrafted, GetWorkBodyCreator()->GetAuxiliaryBody());
      ZorPersistentBody* const closed = joined ? CloseBody(joined) : nullptr;
      if (joined) joined->GetPersistentCellFactory()->RemoveBody(joined);
      return closed;
    }
    if (IsSolid(GetInputBody(false)->GetBody(Oracle()->RetrieveThreadContext()))) return CloseBody(iDrafted);
  } catch (ZorXHContext&) {
    // It isn't closed.
  }
  return nullptr;
}

// The check that SetTool gives to the tool. It closes a sewn body on trial and lets it pass if
// that is a sound solid whose volume has changed the right way and in which the judge finds
// nothing wrong.
bool Body::CanBeFinished(ZorPersistentBody* iSewn) const {
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const bool isClosed = IsSolid(iSewn->GetBody(context));
  ZorPersistentBody* const closed = isClosed ? iSewn : Close(iSewn);
  // Once set it stays set, even if a later body can be closed. ReportNoDraft picks its error by
  // it.
  _HasOpenSkin = _HasOpenSkin || !closed;
  const ZorBody *const solid = closed ? closed->GetBody(context) : nullptr, *const input = GetInputBody(false)->GetBody(context);
  const auto measure = [](const ZorBody* body) { return ZorDynMassProperties3D(body).GetVolume(); };
  // The tests go from cheap to dear, and the first one guards the others against null. The mode
  // gives the sign that the change of volume has to have, and a draft that changes nothing fails
  // as well.
  const bool isGood = solid && IsSolid(solid) && ZorIsSoundBody(*solid) &&
                      (measure(solid) - measure(input)) * _Tool->GetMode() > 0 && GetJudge().IsSound(*solid, true);
  // Only what was closed here is removed; the sewn body is the caller's. It has to come after the
  // tests, which read the solid in it.
  if (closed && !isClosed) closed->GetPersistentCellFactory()->RemoveBody(closed);
  return isGood;
}

HRESULT Body::CloseResult() {
  if (!GetResultBody()) {
    ZorQelnull();
    return E_FAIL;
  }
  // TreatRest may have closed the result already, and then nothing is left to do.
  if (IsSolid(GetResultBody()->GetBody(Oracle()->RetrieveThreadContext()))) return S_OK;
  if (ZorPersistentBody* const closed = Close(GetResultBody())) {
    SetResultBody(closed);
    return S_OK;
  }
  AttachInputError(Oracle(), ZorErrors::TopOpInAutoDraftResultCannotBeClosed_ERR_8104);
  return E_FAIL;
}

// Tries to take the tool's reference cones out of the result. Those that stay are noted in the
// tool for ReportRemainingConicalFaces and counted in the check data, if there is any.
void Body::RemoveConicalFaces() {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  if (!GetResultBody() || !_Tool) return ZorQelnull();
  Faces cones;
  short side = 1;
  _Tool->GetReferenceFacesAndSide(cones, side);
  if (ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, GetResultBody(), cones).Size() == 0) return;
  // All cones count as remaining until a removal has worked. With slim cones or an open result
  // none is tried, so the whole list is reported.
  Faces remaining = cones;
  if (!HasSlimCones() && IsSolid(GetResultBody()->GetBody(context))) {
    ZorAutoBaseRemoveFace removal(context, Oracle()->GetSoftwareConfiguration(), GetResultBody(), cones);
    removal.SetMatterDirection(side);
    // Some cones may go while others stay: if one of four proves tricky, the result without the
    // other three is taken and only that one remains.
    removal.AllowPartialRemoveFace();
    Faces allowed = cones;
    allowed.Append(_Tool->GetRemovableFaces());
    removal.SetAllowedPersistentFacesToRemove(allowed);
    if (removal.Run() == 0 && removal.GetResult()) {
      SetResultBody(removal.GetResult());
      remaining = removal.GetTrickyPersistentFaces();
    }
  }
  for (ZorPersistentFace* const face : remaining) _Tool->AddRemainingConicalFace(face);
  if (ZorVLXAutoBaseCheckData* const counts = Oracle()->ReadCheckData())
    counts->SetNumberOfRemainingConicalFaces(remaining.Size());
}

// Besides its answer, this notes the covered faces of the body that was judged last, which
// ReportFilledSpace warns of. It mustn't be called for a mere trial after the final result has
// been judged.
bool Body::IsSound(const ZorBody& iResult) {
  ZorSkinFindings findings;
  const std::vector<ZorSkinFault> faults = GetJudge().FindFaults(iResult, false, &findings);
  _CoveredFaces = findings.Covered;
  return faults.empty();
}

void Body::ReportNoDraft(const ZorPersistentCellsJournal* iJournal) const {
  ReportNothingSewn(_HasOpenSkin ? ZorErrors::TopOpInAutoDraftResultCannotBeClosed_ERR_8104
                                 : ZorErrors::TopOpInAutoDraftNoDraftCouldBeCreated_ERR_8103,
                    iJournal, _Tool->GetDraftAngle());
}

void Body::ReportFilledSpace() const {
  if (_CoveredFaces.Size() > 0) WarnOfFaces(Oracle(), ZorErrors::TopOpInAutoDraftSpaceFilled_8116, _CoveredFaces);
}

// Asks the judge itself and not IsSound of this class, so trial bodies don't replace the covered
// faces that were noted.
void Body::SimplifyDraft(const ZorPersistentCellsJournal& iJournal, const ZorListPtrZorCell& iOthers) {
  Simplify(&iJournal, iOthers, [this](const ZorBody& simplified) { return GetJudge().IsSound(simplified); });
}

// An error is only traced and gives null, so callers go on with the body that they have. What was
// brought back is told to the journal in the top data.
ZorTemporary<ZorBody> Body::BringBackCells(ZorTopData& ioTopData, ZorBody* iDrafted, ZorBody* iSolid) const {
  ZorTemporary<ZorBody> kept;
  try {
    const ZorAutoOpCall call("ZorBringBackCells");
    kept.reset(ZorBringBackCells(&ioTopData, iDrafted, iSolid));
  } catch (ZorXHContext& caught) {
    Trace(caught.what());
  }
  return kept;
}

// What lies beside a draft has got a new border, often in the old place. Where a wall's new place meets that of a neighbour but
// for a trifle, a face without width is left between them, which files don't keep.
bool Body::SettleResult() {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  CloseSlivers([this](const ZorBody& iClosed) { return GetJudge().IsSound(iClosed); }, GetJudge().GetKnownFaces().get());
  // Fetched only now, since closing the slivers may have put another body in its place.
  ZorPersistentBody* const result = GetResultBody();
  if (!result) return false;
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  ZorTopData topData(Oracle()->GetSoftwareConfiguration(), journal);
  ZorTemporary<ZorBody> kept = BringBackCells(topData, result->GetBody(context), GetInputBody(false)->GetBody(context));
  // Where the old cells do harm, the result stays as it was. Judging it afresh also replaces the
  // covered faces that were noted for the rejected body.
  if (!kept || !IsSound(*kept)) return IsSound(*result->GetBody(context));
  SetResultBody(Follow(std::move(kept), result, journal));
  return true;
}

// Tells of the cones that RemoveConicalFaces has left, so it has to run after it. Cones that no
// longer appear in the result drop out of the list. While warnings are off, the faces are written
// to the output instead, numbered from 1.
void Body::ReportRemainingConicalFaces(ZorAutoBaseThreadContext* iContext) const {
  if (!GetResultBody()) return;
  if (!_Tool) return ZorQelnull();
  const ZorListPtrZorFace faces =
      ZorPersistentFace::GetListPOfPersistentFacesRepresentation(iContext, GetResultBody(), _Tool->GetRemainingConicalFaces());
  if (faces.Size() == 0) return;
  if (Oracle()->AreWarningsActive()) return WarnOfFaces(Oracle(), ZorErrors::TopOpInAutoDraftConicalFacesRemain_8102, faces);
  for (int i = 1; i <= faces.Size(); i++)
    ZorQelOutput::GetOut() << "Tricky Face #" << i << " " << faces[i]->GetPersistentTag() << "\n";
}
