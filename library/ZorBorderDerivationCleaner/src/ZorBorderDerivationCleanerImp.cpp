/*
 * Mends the torn corners of an offset skin and assembles the pieces into a new body. Run has the
 * corners read from a filtered copy of the operator's journal, sorts them into those whose face
 * grows and those that get a patch, and turns a failed growth into patches. Grown faces replace
 * the old ones, patches are added, and the joined body becomes the result. Each attempt keeps its
 * own journal, which reaches the common one only on success; the common one goes to the operator's
 * journal at the end. Hooking edges that are still open then lead to a warning.
 */
#include "ZorBorderDerivationCleanerImp.h"

#include "Registration/ZorBrindleLoad.h"
#include "ZorCornerTreatment.h"
#include "build/ZorBodyOfCells.h"
#include "build/ZorRemoveFacesInShell.h"
#include "cut/ZorHybAssemble.h"
#include "topology/ZorTopOperator.h"
#include "topology/ZorTopTools.h"

namespace {

// What was made with a journal of its own counts only when all of it succeeds.
template <class Work>
ZorTemporary<ZorBody> TryTreatment(ZorTopData& ioTopData, const Work& iWork) {
  const auto steps = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(ioTopData.GetSoftwareConfiguration()));
  ZorTopData data(ioTopData.GetSoftwareConfiguration(), steps);
  try {
    ZorTemporary<ZorBody> body = iWork(data);
    // The handle gives back its own reference on leaving, so the journal that takes the steps
    // needs another one.
    steps->AddRef();
    ioTopData.GetJournal()->InsertJournal(steps);
    return body;
  } catch (ZorXHContext&) {
    return {};
  }
}

// Vertices come and go with the edges; nobody follows them.
void ForgetVertices(ZorQelJournalList& ioJournal) {
  ioJournal.Tass();
  // Gathered first and forgotten afterwards, so that the journal doesn't change while it is being
  // walked.
  ZorQelJournal::Objects vertices;
  for (ZorQelJournal* entry = ioJournal.Next(nullptr); entry; entry = ioJournal.Next(entry))
    if (const ZorQelJournalItem* const item = entry->CastToReportItem())
      for (const auto& objects : {item->GetFirstObjs(), item->GetLastObjs()})
        for (ZorGeometry* object : objects)
          if (dynamic_cast<const ZorVertex*>(object)) vertices.Append(object);
  ioJournal.ForgetObjects(vertices);
  ioJournal.Tass();
}

// What was made of a skin, and isn't part of it.
void IgnoreWhatCameAfter(const ZorBody& iSkin, ZorQelJournalList& ioJournal) {
  const auto isInSkin = [&](const ZorGeometry* object) {
    const auto* const cell = dynamic_cast<const ZorCell*>(object);
    return cell && iSkin.Contains(cell);
  };
  for (ZorQelJournal* entry = ioJournal.Next(nullptr); entry; entry = ioJournal.Next(entry))
    if (ZorQelJournalList* const list = entry->CastToJournalList())
      IgnoreWhatCameAfter(iSkin, *list);
    else if (const ZorQelJournalItem* const item = entry->CastToReportItem())
      if (std::ranges::any_of(item->Firsts(), isInSkin) && std::ranges::none_of(item->Lasts(), isInSkin)) entry->SetActiveMode(0);
}

}  // namespace

ZorBorderDerivationCleanerImp::ZorBorderDerivationCleanerImp(ZorTopOperator* iOperator, ZorBody* iBaseSkin, ZorBody* iOffsetSkin,
                                                             const ZorListPtrZorEdge& iHookingEdges)
    : BaseSkin(ZorNeedBorderData(iBaseSkin)),
      OffsetSkin(ZorNeedBorderData(iOffsetSkin)),
      HookingEdges(iHookingEdges),
      _Operator(ZorNeedBorderData(iOperator)) {
  // Run and CollectOrigins use the journal without a test.
  ZorNeedBorderData(_Operator->GetJournal());
}

ZorHandle<ZorQelJournalList> ZorBorderDerivationCleanerImp::CollectOrigins() const {
  const ZorQelJournalList& all = *_Operator->GetJournal();
  const auto origins = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(all.GetConfiguration()));
  // Entries are switched off next, which must not happen in the operator's own journal.
  all.Duplicate(origins, 0);
  IgnoreWhatCameAfter(*OffsetSkin, *origins);
  origins->Tass();
  return origins;
}

// The caller's journal keeps what it tells of the offset skin, beside what becomes of that.
void ZorBorderDerivationCleanerImp::Run() {
  const auto steps = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(_Operator->GetJournal()->GetConfiguration()));
  ZorTopData data(_Operator->GetTopData()->GetSoftwareConfiguration(), steps);
  const ZorHandle<ZorQelJournalList> origins = CollectOrigins();
  const ZorBorderCornerFinder finder(*origins, BaseSkin, HookingEdges);
  // Growing is given up only when the first switch is on and the second one off.
  const bool onlyPatches = ZorSwitch.ZorOffsetBorderDerivationCleanerTASC && !ZorSwitch.ZorOffsetBorderDerivationCleanerExtrapol;
  std::vector<ZorBorderBlock> patched;
  std::vector<ZorBorderBlock> grown;  // corners with one first face are treated together
  std::vector<ZorEdge*> torn;         // that bound the skin
  for (ZorBorderBlock& block : finder.Run()) {
    // Noted before a corner can be skipped, so that an untreated one can still lead to the
    // warning.
    for (const ZorBorderCorner& corner : block) torn.push_back(corner.HookingEdge);
    // Orient may swap the sides, so it has to come before the search by first face. Two corners in
    // one block share their first edge, and a swap in one of them would break that.
    if (block.size() == 1 && !ZorCornerTreatment(BaseSkin, OffsetSkin, finder, data).Orient(block.front())) continue;
    // The first face is replaced as a whole. Corners on the same face must therefore grow it
    // together, or two versions of it would end up in the result.
    const auto sameFace = std::ranges::find_if(
        grown, [&](const ZorBorderBlock& iOther) { return iOther.front().FirstFace == block.front().FirstFace; });
    if (onlyPatches || block.size() > 1)
      patched.push_back(block);
    else if (sameFace == grown.end())
      grown.push_back(block);
    else
      sameFace->push_back(block.front());
  }

  std::vector<ZorTemporary<ZorBody>> added;
  ZorListPtrZorCell replaced;
  for (const ZorBorderBlock& corners : grown) {
    ZorTemporary<ZorBody> face = TryTreatment(
        data, [&](ZorTopData& ioData) { return ZorCornerTreatment(BaseSkin, OffsetSkin, finder, ioData).GrowFace(corners); });
    if (face) {
      added.push_back(std::move(face));
      replaced.Append(corners.front().FirstFace);
    } else {
      // Each corner gets a patch of its own. If that fails too, the corner just stays open.
      for (const ZorBorderCorner& corner : corners) patched.push_back({corner});
    }
  }
  for (const ZorBorderBlock& block : patched) {
    ZorTemporary<ZorBody> patch = TryTreatment(
        data, [&](ZorTopData& ioData) { return ZorCornerTreatment(BaseSkin, OffsetSkin, finder, ioData).MakePatch(block); });
    if (patch) added.push_back(std::move(patch));
  }

  // The join works with plain pointers, so this body and the added ones must live until it has
  // run.
  ZorTemporary<ZorBody> rest;
  if (replaced.Size() > 0) rest.reset(ZorCreateBodyWithoutFaces(OffsetSkin, replaced));
  ZorListPtr<ZorBody> parts(replaced.Size() > 0 ? rest.get() : OffsetSkin.operator ZorBody*());
  for (const ZorTemporary<ZorBody>& part : added) parts.Append(part.get());
  const std::unique_ptr<ZorHybAssemble> join(ZorCreateNewTopAssemble(OffsetSkin->GetFactory(), &data, parts));
  join->Run();
  Result = ZorNeedBorderData(join->GetResult());
  // The join may answer one of its own parts. That one now belongs to the result and must not be
  // deleted with the others.
  for (ZorTemporary<ZorBody>& part : added)
    if (part == Result) part.release();
  ZorBodyPutName(Result, "Final Body");
  ForgetVertices(*steps);
  steps->AddRef();
  _Operator->GetJournal()->InsertJournal(steps);
  // An edge counts as mended when none of its images bounds exactly one face of the result. An
  // edge without any image is dropped too, while a single open image is enough to keep it.
  std::erase_if(torn, [&](ZorEdge* iEdge) {
    return std::ranges::none_of(join->GetImages(iEdge), [&](const ZorEdge* iImage) {
      ZorListPtrZorFace faces;
      return ZorTopTools::GetBnddFacesOnShell(iImage, nullptr, Result, faces) == 1;
    });
  });
  Warn(torn);
}

void ZorBorderDerivationCleanerImp::Warn(const std::vector<ZorEdge*>& iLeftEdges) const {
  constexpr int keepsWarnings = 701;
  if (iLeftEdges.empty() || _Operator->GetWarningMode() != keepsWarnings) return;
  ZorListPtr<ZorBody> places;
  // A diagnosis points at bodies, so each edge is wrapped into one.
  for (ZorEdge* edge : iLeftEdges) places.Append(CreateBodyMonoWireMonoEdge(edge, OffsetSkin->GetFactory()));
  const auto warning =
      ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis("TopOpInVarOffHighVariation_ERR_7634", "ZorTopologicalOperators"));
  warning->SetLocation(places, {}, 0);
  _Operator->AppendWarning(warning);
}
