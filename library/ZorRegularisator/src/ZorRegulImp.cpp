/*
 * Replaces marked faces of a body by new ones that can take an offset. SetProblemFace collects the
 * faces; CompleteRun then sorts them into groups and has RunGroup replace one group after another,
 * each on the body that the last success left. Since faces are renewed on the way, the journal
 * ties the steps together: it leads from the caller's faces to those of the current body, so it
 * must take in a step before the next group is followed through it. GetFacesImages has images to
 * give only after a run that succeeded.
 */
#include "ZorRegulImp.h"

#include <algorithm>
#include <cmath>

#include "Registration/ZorBrindleLoad.h"
#include "ZorRegulCheck.h"
#include "ZorRegulGroup.h"
#include "ZorRegulZones.h"
#include "build/ZorBodyOfCells.h"
#include "project/ZorTopParallel.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorEdgeQueries.h"
#include "topology/ZorTopTools.h"

ZorRegulImp::ZorRegulImp(ZorTopData* iTopData, ZorBody* iBody) : _Body(iBody) {
  if (!iTopData) ZorRaiseQelnull();
  // A null body is let in here. The factory then stays null, and CompleteRun raises on it.
  Context.Factory = iBody ? iBody->GetFactory() : nullptr;
  Context.Configuration = iTopData->GetSoftwareConfiguration();
  _CallersJournal = iTopData->GetJournal();
}

ZorRegulImp::~ZorRegulImp() = default;

int ZorRegulImp::SetProblemFace(ZorFace* iFace, int iDiagnosis) {
  // A null face isn't refused until CompleteRun. What comes back is the count so far, 1 after the
  // first call, and a face given twice counts twice.
  _Problems.push_back({iFace, iDiagnosis});
  return static_cast<int>(_Problems.size());
}

int ZorRegulImp::CompleteRun() {
  if (!Context.Factory || _Problems.empty() || std::ranges::find(_Problems, nullptr, &ZorRegulProblem::Face) != _Problems.end())
    ZorRaiseQelnull();
  // Clears what an earlier run left, but not _Problems: a second run takes the same faces again
  // and starts from the body first given.
  _Result = nullptr;
  _TrickyFaces.Empty();
  _Diagnoses.clear();
  _Journal = Context.MakeJournal();
  ZorTemporary<ZorBody> made;
  for (const ZorRegulProblems& group : GroupFaces()) {
    ZorBody* const body = made ? made.get() : static_cast<ZorBody*>(_Body);
    // The group still names the caller's faces, which earlier groups may have renewed, so they are
    // turned into those of the current body first.
    ZorRegulStep step = RunGroup(body, ZorRegulFollow(group, *_Journal, body));
    if (step.Status == ZorRegulStatus::Done) {
      step.Journal->Duplicate(_Journal, 1);
      made = std::move(step.Body);
      continue;
    }
    // A failed group doesn't end the loop: the next goes on from the last good body, so that one
    // error can tell of several failures. The faces told are the caller's own, because
    // AddDiagnosis looks up their shells in _Body.
    const ZorListPtrZorFace faces = ZorRegulGetFaces(group);
    AddDiagnosis(step.Status == ZorRegulStatus::Deviates  ? ZorErrors::TopOpInRegulOffsetDeviation_ERR_6950
                 : step.Status == ZorRegulStatus::Refuses ? ZorErrors::TopOpInRegulOffsetOffsetability_ERR_6953
                                                          : ZorErrors::TopOpInRegulOffsetFailure_ERR_6952,
                 faces);
  }
  // Has to come before the next lines: the caller's journal then hears nothing of a run that was
  // done only in part, and _Result stays null.
  if (!_Diagnoses.empty()) RaiseFailure();
  if (_CallersJournal) _Journal->Duplicate(_CallersJournal, 1);
  _Result = made.release();
  return 0;
}

void ZorRegulImp::AddDiagnosis(const ZorNamedError& iError, const ZorListPtrZorFace& iFaces) {
  ZorRawCollint orientations;
  for (const ZorFace* face : iFaces) {
    short orientation = 0;
    ZorTopTools::GetShell(_Body, face, &orientation);
    orientations.Append(orientation);
  }
  auto diagnosis = ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(iError.Key, iError.Catalog));
  diagnosis->SetLocation(CreateBodyMonoShellMultiFace(iFaces, orientations, Context.Factory), {}, 0);
  _Diagnoses.push_back(diagnosis);
  _TrickyFaces.Append(iFaces);
}

void ZorRegulImp::RaiseFailure() {
  // The error thrown is the general one, whatever went wrong; its list of diagnoses holds the
  // particular ones. Both callers count on Throw not coming back.
  constexpr ZorNamedError failure = ZorErrors::TopOpInRegulOffsetFailure_ERR_6952;
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  for (ZorQelDiagnosis* diagnosis : _Diagnoses) {
    // The error's list gets a reference of its own, besides the one that _Diagnoses holds.
    diagnosis->AddRef();
    diagnoses.Append(diagnosis);
  }
  auto* const error = new ZorTopOpInError(failure.Id, failure.Key, failure.Catalog);
  error->SetDiagnosisList(diagnoses, 0);
  error->Throw();
}

// Faces that go on smoothly from each other are replaced together. Those that meet in a sharp edge can't be replaced at once.
std::vector<ZorRegulProblems> ZorRegulImp::GroupFaces() {
  std::vector<ZorRegulProblems> groups;
  // Below this level each problem is a group of its own, even when faces touch or were given
  // twice.
  if (!Context.HasReached(ZorQelVersionLevel_Regul_FacesAdj_MaxOffsetOnBoxUV)) {
    for (const ZorRegulProblem& problem : _Problems) groups.push_back({problem});
    return groups;
  }
  ZorTopData topData = Context.MakeTopData();
  ZorListPtrZorFace faces = ZorRegulGetFaces(_Problems);
  faces.RemoveDuplicates();
  for (const ZorListPtrZorFace& set : ZorRegulFindConnectedSets(faces)) {
    // Below the second level a set of two or more faces is refused even if its edges are smooth.
    // The loop goes on after a refusal, so that the error raised below names each refused set.
    if (set.Size() > 1 &&
        (!Context.HasReached(ZorQelVersionLevel_Regul_SmoothFacesAdj) || !CommonEdgesBetweenFacesAreSmooth(&topData, set, _Body)))
      AddDiagnosis(ZorErrors::TopOpInRegulOffsetFacesAdj_ERR_6951, set);
    // Lists count from 1, so this is the first face of the set. Its diagnosis holds for the whole
    // group; if a face was given twice, the earlier entry counts.
    const int diagnosis = std::ranges::find(_Problems, set[1], &ZorRegulProblem::Face)->Diagnosis;
    ZorRegulProblems& group = groups.emplace_back();
    for (ZorFace* face : set) group.push_back({face, diagnosis});
  }
  if (!_Diagnoses.empty()) RaiseFailure();
  return groups;
}

ZorRegulStep ZorRegulImp::RunGroup(ZorBody* iBody, const ZorRegulProblems& iProblems) const {
  try {
    // Zones are a first try only. Unless they end in Done, their step is dropped and the whole
    // group is run on the untouched iBody.
    if ((IsLocal || ZorSwitch.LocalRegul) && Context.HasReached(ZorQelVersionLevel_Regul_SplitLargeFaces))
      if (ZorRegulStep step = RunZones(iBody, iProblems); step.Status == ZorRegulStatus::Done) return step;
    const auto run = [&](bool iHoldsFreeEdges, std::unique_ptr<ZorRegulGroup>& oGroup) {
      oGroup = std::make_unique<ZorRegulGroup>(Context, iBody, iProblems, iHoldsFreeEdges);
      return oGroup->Run();
    };
    std::unique_ptr<ZorRegulGroup> group;
    ZorRegulStep step = run(Context.HasReached(ZorQelVersionLevel_Regul_FreeBorderConstraint), group);
    // Free edges that are held may be what made the group refuse, so it is run once more without
    // that. The group is made anew, and RunEnlarged reads the border and the largest offset of
    // this last one.
    if (step.Status == ZorRegulStatus::Refuses && group->HoldsFreeEdges()) step = run(false, group);
    if (step.Status == ZorRegulStatus::Refuses && Context.HasReached(ZorQelVersionLevel_Regul_ThinFace)) {
      constexpr double wide = 1.5, narrow = 1.06;  // what is wide bends less, what is narrow stays nearer to the old faces
      step = RunEnlarged(iBody, iProblems, *group, wide);
      if (step.Status == ZorRegulStatus::Deviates) step = RunEnlarged(iBody, iProblems, *group, narrow);
    }
    return step;
  } catch (const ZorXHContext&) {
    // An exception counts as a step that isn't done, so CompleteRun can still go on to the other
    // groups.
    return {};
  }
}

ZorRegulStep ZorRegulImp::RunZones(ZorBody* iBody, const ZorRegulProblems& iProblems) const {
  ZorRegulStep all;
  all.Journal = Context.MakeJournal();
  std::vector<ZorRegulProblems> zones;
  // Cutting is tried only if each diagnosis is 1. Otherwise, or when nothing was cut, the whole
  // group serves as the one zone.
  if (std::ranges::all_of(iProblems, [](const ZorRegulProblem& iProblem) { return iProblem.Diagnosis == 1; }))
    all.Body = ZorRegulCutZones(Context, iBody, iProblems, zones, all.Journal);
  if (!all.Body) zones = {iProblems};
  if (zones.empty()) return {};  // cut, but not where it was needed
  // Changed in a copy, because the run of the whole group that may follow needs Context as it was.
  ZorRegulContext context = Context;
  context.ConstructionMode = 1;
  for (const ZorRegulProblems& zone : zones) {
    ZorBody* const body = all.Body ? all.Body.get() : iBody;
    ZorRegulStep step = ZorRegulGroup(context, body, ZorRegulFollow(zone, *all.Journal, body), true).Run();
    // One zone that fails gives up the others too, as a body with only some zones replaced is of
    // no use to RunGroup.
    if (step.Status != ZorRegulStatus::Done) return step;
    step.Journal->Duplicate(all.Journal, 1);
    all.Body = std::move(step.Body);
  }
  // What is left of the old faces has to take the offset, too.
  ZorRegulCheck check(Context);
  for (const ZorRegulProblem& image : ZorRegulFollow(iProblems, *all.Journal, all.Body.get())) {
    short orientation = 1;
    ZorTopTools::GetShell(all.Body.get(), image.Face, &orientation);
    if (check.Run(image.Face, orientation, Context.Offset) == ZorRegulCheck::Impossible) return {};
  }
  all.Status = ZorRegulStatus::Done;
  return all;
}

// The new face gets more room: strips of the faces that the group goes on into smoothly are replaced with it. They are as wide as
// a rounding in a square corner grows when its radius does by what the group lacks, times the given number.
ZorRegulStep ZorRegulImp::RunEnlarged(ZorBody* iBody, const ZorRegulProblems& iProblems, const ZorRegulGroup& iRefused,
                                      double iWidth) const {
  ZorRegulStep failed;
  const ZorRegulBorder& border = iRefused.GetBorder();
  // Goes on only with a border of one loop and without free edges.
  if (border.GetNumberOfLoops() != 1 || !border.GetEdges(ZorRegulBorderEdge::Free).empty()) return failed;
  const double offset = std::abs(Context.Offset);
  // With an offset of 10, a group that takes 8, a resolution of 0.001 and iWidth 1.5, the three
  // are 1.95, 3 and 0.01, so the strips are 3 wide. With 1.06 it would be 2.12.
  const double width =
      std::max({0.13 * iWidth * offset, iWidth * (offset - iRefused.GetMaxOffset()), 10 * Context.Factory->GetResolution()});
  ZorListPtrZorFace neighbours;
  for (const ZorRegulBorderEdge& edge : border.GetEdges(ZorRegulBorderEdge::Smooth)) neighbours.Append(edge.Outer);
  neighbours.RemoveDuplicates();
  if (neighbours.Size() == 0) return failed;

  const ZorTemporary<ZorBody> skin = ZorRegulMakeSkin(Context, iBody, neighbours);
  const ZorTopParallelTool tool{{-1, width}, skin.get(), true};
  const ZorHandle<ZorQelJournalList> journal = Context.MakeJournal();
  ZorTopData topData = Context.MakeTopData(journal);
  std::vector<ZorTemporary<ZorBody>> parallels;
  for (const ZorTemporary<ZorBody>& wire : border.MakeWires(ZorRegulBorderEdge::Smooth)) {
    const std::unique_ptr<ZorTopParallel> parallel(ZorCreateTopParallel(Context.Factory, &topData, wire.get(), &tool));
    parallel->Run();
    if (!parallel->GetResult()) return failed;
    parallels.emplace_back(parallel->GetResult());
    for (ZorVertex* vertex : parallels.back()->GetCells<ZorVertex>()) journal->ReportCreation(wire->GetCells(1), vertex);
  }
  const ZorTemporary<ZorBody> cut = ZorRegulCutFaces(Context, iBody, neighbours, parallels, journal);
  if (!cut) return failed;

  ZorRegulProblems enlarged = ZorRegulFollow(iProblems, *journal, cut.get());
  const ZorListPtrZorFace group = ZorRegulGetFaces(enlarged);
  ZorListPtrZorFace pieces;
  for (ZorFace* neighbour : neighbours) pieces.Append(ZorRegulGetFaceImages(neighbour, *journal, cut.get()));
  // The loop runs over a copy taken before enlarged grows, so a piece gets in only if it shares an
  // edge with the group itself, not with another piece. The search keeps out a piece that was met
  // at an earlier edge.
  for (const ZorFace* face : group)
    for (const ZorEdge* edge : ZorTopTools::GetAllEdges(face))
      for (ZorFace* beside : ZorTopTools::GetBorderedFaces(edge, cut.get()))
        if (pieces.Locate(beside) > 0 && std::ranges::find(enlarged, beside, &ZorRegulProblem::Face) == enlarged.end())
          enlarged.push_back({beside, 1});
  ZorRegulStep step = ZorRegulGroup(Context, cut.get(), enlarged, false).Run();
  if (step.Status != ZorRegulStatus::Done) return step;
  // The cut comes first in this journal and the replacement after it, so that it leads from the
  // faces of iBody all the way to the result.
  step.Journal->Duplicate(journal, 1);
  step.Journal = journal;
  return step;
}

void ZorRegulImp::GetFacesImages(const ZorListPtrZorFace& iFaces, ZorListPtrZorFace& oImages) const {
  // Older callers read the images by the places of their faces.
  const bool isOneForEach = !Context.HasReached(ZorQelVersionLevel_Regul_SplitLargeFaces);
  ZorListPtrZorFace images;
  for (ZorFace* face : iFaces) {
    if (!face || !_Journal || !_Result) continue;
    const ZorListPtrZorFace own = ZorRegulGetFaceImages(face, *_Journal, _Result);
    // A face that became two gives its first image to older callers and both to newer ones.
    isOneForEach ? images.Append(own.GetOrNull(1)) : images.Append(own);
  }
  if (!isOneForEach) images.RemoveDuplicates();
  // Filled in last, so that one list can serve as both arguments.
  oImages = images;
}
