/*
 * Turns the fillet tool's settings into atomic operations, repairs the zones around failed ones,
 * and measures afterwards which sharp edges are left. The tool comes first: its work body creator
 * splits the input body, and the faces it records at failed extrapolations are kept for the setup
 * of each atomic operation. Once zones are built, the neighbours of lost ones are either capped
 * with a setback body or deactivated. The measuring methods then trace faces of the result back to
 * the operations' skins, through persistent cells, to tell leftover edges from others.
 */
#include "AutoFillet/ZorAutoFilletBody.h"

#include <cstdio>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoKeepFaceWorkBodyCreator.h"
#include "system/ZorNamedErrors.h"

ZorAutoFilletBody::ZorAutoFilletBody(ZorTopOracle* iOracle) : ZorAutoBaseOperation(iOracle) { SetClosedInput(true); }
const char* ZorAutoFilletBody::GetClassNameW() const { return "ZorAutoFilletBody"; }

// The tool is held twice, typed here and in the base class, so both have to be set together.
void ZorAutoFilletBody::SetTool(ZorAutoConstantFilletTool* iTool) {
  _Tool = iTool;
  ZorAutoBaseOperation::SetTool(iTool);
}

void ZorAutoFilletBody::CreateAtomicOperations(ZorListPtrZorAutoBaseAtomicOperation& oShells) {
  if (!_Tool) {
    ZorQelnull();
    return;
  }
  std::unique_ptr<ZorAutoWorkBodyCreator> creator = _Tool->CreateWorkBodyCreator();
  creator->SetInputBody(GetInputBody(false));
  creator->CreateAtomicOperations(oShells);
  // The cast is unchecked, so the tool has to supply a creator of this type. The faces are read
  // before the creator is moved away on the next line, and InitAtomicOperation relies on them
  // being there.
  static_cast<ZorAutoKeepFaceWorkBodyCreator&>(*creator).GetFacesAtFailedExtrapolations(_FacesAtFailedExtrapolations);
  SetWorkBodyCreator(std::move(creator));
}

void ZorAutoFilletBody::InitAtomicOperation(ZorAutoBaseAtomicOperation* iShell) {
  iShell ? iShell->FlagSupportsTouchingFaces(_FacesAtFailedExtrapolations) : ZorQelnull();
}

bool ZorAutoFilletBody::IsSupportKeptOutOfSewing(ZorAutoBasePolyLineSupport* iSupport) {
  return iSupport && iSupport->HasFreeBorder();
}

// Stays silent if something was treated and at least one polyline came out of it. Treated input
// without a polyline is blamed on the radius, untreated input on there being nothing to fillet.
void ZorAutoFilletBody::ReportNothingToDo(bool iIsTreated, int iMostPolyLines) {
  if (iIsTreated && iMostPolyLines > 0) return;
  const ZorNamedError& error =
      iIsTreated ? ZorErrors::TopOpInAutoFilletTooBigInputRadius_6126 : ZorErrors::TopOpInAutoFilletNoFilletToBeDone_ERR_8053;
  auto* const report = new ZorTopOpInError(error.Id, error.Key, error.Catalog);
  if (_Tool) report->SetParameters({_Tool->GetAskedRadius()});
  Oracle()->AttachError(report);
}

// Whether the sides lean away from each other at that end, so that it can be capped as it is. Side -1 runs back.
static bool AreEndCouplesValid(const ZorAutoBaseLinearZone& iZone, int iEnd) {
  const ZorAutoBasePolyLineExtractCouple* const extracts = iZone.GetExtractCouple();
  for (const int side : {1, -1}) {
    // The end is mirrored for side -1: for end 1, side 1 is asked for extremity 1 and side -1 for
    // extremity -1. Without extracts there is no point on either side, and the end counts as not
    // valid.
    const ZorAutoBasePolyPoint* const point = extracts ? extracts->GetExtremityPoint(side, side * iEnd) : nullptr;
    if (!point) continue;
    for (const ZorAutoBasePolyPointCouple* const couple : point->GetContext()->GetCouples())
      if (couple->IsOfKind(extracts->GetKind()) && couple->AreDirectionsAwayFromChord()) return true;
  }
  return false;
}

namespace {

// Sorts zones by whether one or both of their ends are open. A zone stands in one of the two lists
// at most, and adding the same end twice changes nothing.
struct OpenEnds {
  struct End {
    ZorAutoBaseLinearZone* Zone;
    int Number;
  };
  std::vector<End> Single;
  ZorListPtrZorAutoBaseZone AtBothEnds;

  void Add(ZorAutoBaseLinearZone* iZone, int iEnd) {
    if (AtBothEnds.Locate(iZone)) return;
    const auto known = std::ranges::find(Single, iZone, &End::Zone);
    if (known == Single.end())
      Single.push_back({iZone, iEnd});
    else if (known->Number != iEnd) {
      // The second, different end moves the zone over: after ends 1 and -1 it is gone from Single,
      // and further calls for it return at once.
      Single.erase(known);
      AtBothEnds.Append(iZone);
    }
  }
};

void ClearMarks(const ZorListPtrZorAutoBaseZone& iZones) {
  for (ZorAutoBaseZone* const zone : iZones) zone->SetMark(false);
}

}  // namespace

void ZorAutoFilletBody::OnZonesBuilt(const ZorListPtrZorAutoBaseZone& iZones) {
  if (ZorAUTOOPDEBUG::IsInBuildOnlyMode()) return;
  // A list with a null entry is refused as a whole, since the loops below dereference each zone
  // unchecked.
  if (!_Tool || iZones.Locate(nullptr)) {
    ZorQelnull();
    return;
  }
  ClearMarks(iZones);
  ZorListPtrZorAutoBaseZone lost;  // with those that can't do without a failed one
  for (ZorAutoBaseZone* const zone : iZones) {
    if (zone->GetSewingState()) continue;
    ZorListPtrZorAutoBaseZone connected;
    zone->GetConnectedZones(connected, true);
    lost.Append(connected);
  }
  OpenEnds ends;
  // Looks at the zones next to the lost ones. Several lost zones can share a neighbour, which is
  // why the ends are gathered in OpenEnds and not handled on the spot.
  for (const ZorAutoBaseZone* const zone : lost) {
    ZorListPtrZorAutoBaseZone neighbours;
    zone->GetNeighbourZones(neighbours, true, false, false);
    for (ZorAutoBaseZone* const neighbour : neighbours) {
      ZorAutoBaseLinearZone* const linear = neighbour->AsLinearZone();
      // Zero stands for a neighbour that isn't linear or has no end towards the lost zone; neither
      // needs a cap.
      const int end = linear ? linear->GetEndTowardsZone(zone) : 0;
      if (end != 0 && !AreEndCouplesValid(*linear, end)) ends.Add(linear, end);
    }
  }
  // Runs after all ends are known, or a zone open at both ends would get a setback body before its
  // second end turned up. Those zones are switched off below instead.
  for (const OpenEnds::End& end : ends.Single)
    end.Zone->CreateSetbackBody(end.Number, _Tool->GetHalfLargestRadius(), GetConstructionBody(), 2 * _Tool->GetLargerRadius());
  for (ZorAutoBaseZone* const zone : ends.AtBothEnds) zone->SetDeactivated(true);
  ClearMarks(iZones);
}

// Collects faces of the original body behind supports that carry no polyline, though they have
// faces and a border of uniform sharpness. Supports whose faces the tool removes are left out.
// Without a tool the caller's list stays as it was.
void ZorAutoFilletBody::ComputePotentiallyMissingSliversAndCracks(ZorListPtrZorFace& oFaces) const {
  if (!_Tool) {
    ZorQelnull();
    return;
  }
  oFaces.Empty();
  for (int i = 1; i <= GetNumberOfAtomicOperations(); i++) {
    const ZorAutoBaseAtomicOperation& shell = *GetAtomicOperation(i);
    for (int k = 1; k <= shell.GetNumberOfPolyLineSupports(); k++) {
      ZorAutoBasePolyLineSupport* const support = shell.GetPolyLineSupport(k);
      if (support->GetPolyLines().Size() > 0 || support->GetFaces().Size() == 0 || !support->HasUniformBorderSharpness() ||
          _Tool->IsRemoveFaceSupport(support))
        continue;
      ZorListPtrZorFace faces;
      // The support's first face stands for the whole support. Lists here count from 1.
      support->GetFaces()[1]->GetFaceRepresentationInContainer(Oracle()->RetrieveThreadContext(), GetOriginalBody(), faces);
      oFaces.Append(faces);
    }
  }
}

// An edge is left over if the faces on both its sides can be traced to the skin of one and the
// same atomic operation. Edges and Convexities grow in step, so equal positions belong together.
// WarnOfNewFaces builds on this result, too.
ZorAutoFilletBody::SharpEdges ZorAutoFilletBody::FindRemainingSharpEdges(const ZorBody* iBody) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorPersistentCellFactory* const factory = Oracle()->GetPersistentCellFactory();
  const ZorAutoBaseUtilities utilities(Oracle(), context);
  ZorListPtrZorEdge edges;
  ZorListPtrZorFace firsts, seconds;
  ZorRawCollint convexities;
  const int count = utilities.CountSharpEdges(iBody, &edges, &firsts, &seconds, &convexities);

  // Where a skin was widened nobody may know which of its faces a face has become. All are treated unless the caller chose some.
  const bool isAllTreated = _Tool && _Tool->GetFacesToTreat().Size() == 0 && _Tool->GetOnlyFaces().Size() == 0;
  // A face that was joined to others stands for all of them.
  const auto findFacesIn = [&](const ZorPersistentBody* iSkin, const ZorFace* iFace) {
    return ZorPersistentCell::GetListPOfPersistentCellsRepresentation(context, iSkin, factory->GetPersistentCells(iFace));
  };
  const auto isOfInput = [&](const ZorFace* iFace) { return findFacesIn(GetInputBody(false), iFace).Size() > 0; };
  SharpEdges remaining;
  for (int i = 1; i <= count; i++) {
    // Tells after the inner loop whether some skin has claimed this edge.
    const int before = remaining.Edges.Size();
    for (int k = 1; k <= GetNumberOfAtomicOperations(); k++) {
      const ZorPersistentSkin* const skin = GetAtomicOperation(k)->GetPersistentSkin();
      const ZorListPtrZorCell firstFaces = findFacesIn(skin, firsts[i]), secondFaces = findFacesIn(skin, seconds[i]);
      if (firstFaces.Size() == 0 || secondFaces.Size() == 0) continue;
      remaining.Edges.Append(edges[i]);
      remaining.Convexities.Append(convexities[i]);
      // Both faces lie on one support and still touch there, so the sharp edge runs inside the
      // support. Such edges are listed a second time, for a warning of their own.
      if (ZorAutoBasePolyLineSupport::GetFromFace(static_cast<ZorFace*>(firstFaces[1])) ==
          ZorAutoBasePolyLineSupport::GetFromFace(static_cast<ZorFace*>(secondFaces[1]))) {
        ZorListPtrZorCell common;
        utilities.GetCommonBoundingCells(firstFaces, secondFaces, common);
        if (common.Size() > 0) remaining.InsideSupports.Append(edges[i]);
      }
      // The first matching skin is enough; going on could list the edge once per operation.
      break;
    }
    // Second chance for an edge that no skin claimed: it counts if everything was to be treated
    // and both its faces come from the input body.
    if (remaining.Edges.Size() > before || !isAllTreated || !isOfInput(firsts[i]) || !isOfInput(seconds[i])) continue;
    remaining.Edges.Append(edges[i]);
    remaining.Convexities.Append(convexities[i]);
  }
  return remaining;
}

bool ZorAutoFilletBody::ComputeRemainingSharpEdges(int iMuteLevel, ZorListPtrZorEdge* oEdges, ZorRawCollint* oConvexities) const {
  // Until there is a result, the input body is measured.
  const ZorPersistentBody* const measured = GetResultBody() ? GetResultBody() : GetInputBody(true);
  const ZorBody* const body = measured ? measured->GetBody(Oracle()->RetrieveThreadContext()) : nullptr;
  if (!body) {
    ZorQelnull();
    return false;
  }
  const SharpEdges remaining = FindRemainingSharpEdges(body);
  // Taken back even when muted, so that an earlier run's warning doesn't outlive its cause.
  Oracle()->RemoveWarning(6121);
  if (remaining.InsideSupports.Size() > 0 && iMuteLevel < 2)
    Oracle()->SendWarning(
        ZorDiagnoseCells(Oracle(), ZorErrors::TopOpInAutoFilletTooManyFilletsInInput_6121, remaining.InsideSupports));
  // A caller that passes a list gets the edges there and false in return, whether or not some are
  // left. The warning about missing fillets and the score are skipped for it.
  if (oEdges) {
    *oEdges = remaining.Edges;
    if (oConvexities) *oConvexities = remaining.Convexities;
    return false;
  }
  if (remaining.Edges.Size() > 0 && iMuteLevel < 2)
    Oracle()->SendWarning(
        ZorDiagnoseCells(Oracle(), ZorErrors::TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128, remaining.Edges));
  WriteScore(remaining.Edges.Size());
  return remaining.Edges.Size() > 0;
}

void ZorAutoFilletBody::WriteScore(int iRemaining) const {
  const ZorAutoBaseUtilities utilities(Oracle(), Oracle()->RetrieveThreadContext());
  int all = 0;
  for (int i = 1; i <= GetNumberOfAtomicOperations(); i++)
    all += utilities.CountSharpEdges(GetAtomicOperation(i)->GetPersistentSkin()->GetBody(Oracle()->RetrieveThreadContext()));
  // Without sharp edges in the skins there is no ratio, and the division below would be by zero.
  if (all == 0) return;
  ZorQelOutput& output = ZorQelOutput::GetOut();
  if (iRemaining == 0) output << "^_^ AutoFillet total success !\n";
  char line[256];
  // With 3 edges left out of 40 this is (1 - 0.075) * 100, written as 92.5%.
  std::snprintf(line, sizeof line, "^_^ AutoFillet score -> %.1f%% (%d remaining unfilleted edge(s) out of %d)\n",
                (1 - static_cast<double>(iRemaining) / all) * 100, iRemaining, all);
  output << line;
}
