/*
 * Makes the border cleaner an operator that can be run, recorded, loaded again and dumped. The
 * work and the input objects lie in the implementation, which the constructor creates and
 * RunOperator starts. A record holds the tags of the offset skin and the hooking edges, together
 * with the creations that explain the offset's cells. Loading looks the cells up by these tags and
 * reports the creations to the journal, because the corners are found through the journal alone.
 * Only then is the operator built and its base state restored.
 */
#include "ZorBorderDerivationCleanerOpe.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorBorderCorner.h"
#include "ZorBorderDerivationCleanerImp.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

// The base class is built before the implementation looks at its input, so a null skin has to be
// bridged here; the implementation then raises the error. It also asks this operator for its
// journal, which works because the base part is complete by then.
ZorBorderDerivationCleanerOpe::ZorBorderDerivationCleanerOpe(ZorTopData* iTopData, ZorBody* iBaseSkin, ZorBody* iOffsetSkin,
                                                             const ZorListPtrZorEdge& iHookingEdges)
    : ZorTopOperator(iBaseSkin ? iBaseSkin->GetFactory() : nullptr, iTopData),
      _Implementation(CreateZorBorderDerivationCleanerImp(this, iBaseSkin, iOffsetSkin, iHookingEdges)) {}
ZorBorderDerivationCleanerOpe::~ZorBorderDerivationCleanerOpe() {
  ZorQelOutput::GetOut() << "ZorBorderDerivationCleanerOpe -- End of the destruction\n";
}

// The caller gets the operator unrun and has to delete it. Missing objects raise a different error
// here than in the constructor. An empty list of hooking edges is accepted.
ZorBorderDerivationCleanerOpe* ZorCreateTopBorderDerivationCleaner(ZorTopData* iTopData, ZorBody* iBaseSkin, ZorBody* iOffsetSkin,
                                                                   ZorListPtrZorEdge iHookingEdges) {
  ZorQelOutput::GetOut() << "BorderDerivationCleaner operator -- Beginning of the creation.\n";
  if (!iTopData || !iBaseSkin || !iOffsetSkin) ZorRaise(ZorErrors::TopOpInNull);
  auto* const cleaner = new ZorBorderDerivationCleanerOpe(iTopData, iBaseSkin, iOffsetSkin, iHookingEdges);
  ZorQelOutput::GetOut() << "successful contruction of BorderDerivationCleanerOpe.\n";
  return cleaner;
}
ZorBorderDerivationCleanerImp* CreateZorBorderDerivationCleanerImp(ZorTopOperator* iOperator, ZorBody* iBaseSkin,
                                                                   ZorBody* iOffsetSkin, ZorListPtrZorEdge iHookingEdges) {
  return new ZorBorderDerivationCleanerImp(iOperator, iBaseSkin, iOffsetSkin, iHookingEdges);
}

int ZorBorderDerivationCleanerOpe::RunOperator() {
  // A second run must not repeat the work, since the implementation would add its steps to the
  // journal once more.
  if (_Result.HasBeenThere()) return 1;
  _Implementation->Run();
  SetResult(_Implementation->Result);
  return 1;
}
ZorBody* ZorBorderDerivationCleanerOpe::GetCleanedBody() const { return _Implementation->Result; }

const ZorString& ZorBorderDerivationCleanerOpe::GetOperatorId() const { return ZorOperatorIds::ZorBorderDerivationCleaner; }
ZorExtQelReplay* ZorBorderDerivationCleanerOpe::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}
void ZorBorderDerivationCleanerOpe::RequireDefinitionOfInputAndOutputObjects() {
  // The base skin has to come first: loading fetches it as input body 1. The offset skin is found
  // by its tag in the record instead.
  AddInputBody(_Implementation->BaseSkin, 32);
  AddInputBody(_Implementation->OffsetSkin, 32);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

// Cells stand in the record by their tags.
struct CleanerRecord {
  static constexpr std::int16_t Version = 2;
  struct Creation {
    std::vector<std::uint32_t> Origins;
    std::uint32_t Made = 0;
    void Fields(ZorRecordFields& ioFields) {
      ioFields.List(Origins);
      ioFields(Made);
    }
  };
  std::uint32_t OffsetSkin = 0;
  std::vector<std::uint32_t> HookingEdges;
  std::vector<Creation> Creations;  // by the offset
  void Fields(ZorRecordFields& ioFields) {
    ioFields(OffsetSkin);
    ioFields.List(HookingEdges);
    // A record of version 1 ends before this list, and the creations stay empty.
    if (ioFields.GetVersion() >= 2) ioFields.List(Creations);
  }
};

void ZorBorderDerivationCleanerOpe::WriteInput(ZorQelStream& ioStream) {
  // The base class's part goes first, as loading reads it before the record.
  ZorTopOperator::WriteInput(ioStream);
  CleanerRecord record;
  record.OffsetSkin = _Implementation->OffsetSkin->GetPersistentTag();
  // A null edge raises an error here, as it couldn't be found again by a tag.
  for (const ZorEdge* edge : _Implementation->HookingEdges)
    record.HookingEdges.push_back(ZorNeedBorderData(edge)->GetPersistentTag());
  // The filtered copy leaves out steps that lead away from the offset skin, such as those that a
  // run of this operator has added.
  const ZorHandle<ZorQelJournalList> origins = _Implementation->CollectOrigins();
  for (ZorQelJournal* entry = origins->Next(nullptr); entry; entry = origins->Next(entry)) {
    const ZorQelJournalItem* const item = entry->CastToReportItem();
    const auto* const made = item ? dynamic_cast<const ZorCell*>(item->GetConstructedObject()) : nullptr;
    // Only what became part of the offset skin is recorded. A face made on the way and replaced
    // since is left out.
    if (!made || item->GetType() != ZorQelJournal::Creation || !_Implementation->OffsetSkin->Contains(made)) continue;
    CleanerRecord::Creation& creation = record.Creations.emplace_back();
    creation.Made = made->GetPersistentTag();
    for (const ZorGeometry* origin : item->GetFirstObjs())
      if (origin) creation.Origins.push_back(origin->GetPersistentTag());
  }
  ZorWriteRecord(ioStream, record);
}

ZorBorderDerivationCleanerOpe* ZorLoadZorBorderDerivationCleaner(ZorQelStream& ioStream, int, short) {
  ZorLoadedBase base(ioStream);
  // Without a factory or a base skin, or with an entry in First, nothing is loaded and the answer
  // is null. Damage found further on raises an error instead.
  if (!base.Factory || base.First.Size() > 0 || !base.GetInputBody(1)) return nullptr;
  CleanerRecord record;
  if (!ZorReadRecord(ioStream, record)) ZorRaiseInvalidBorderData();
  // The tag must lead to a body, and those of the hooking edges to edges; any other object counts
  // as invalid data.
  auto* const offset = ZorNeedBorderData(dynamic_cast<ZorBody*>(base.Factory->FindObject(record.OffsetSkin)));
  ZorListPtrZorEdge edges;
  for (const std::uint32_t tag : record.HookingEdges)
    edges.Append(ZorNeedBorderData(dynamic_cast<ZorEdge*>(base.Factory->FindObject(tag))));
  // A run of the loaded operator needs these reports to find its corners. The edges alone don't
  // tell which base cells they come from.
  if (ZorQelJournalList* const journal = base.TopData.GetJournal())
    for (const CleanerRecord::Creation& creation : record.Creations) {
      ZorQelJournal::Objects origins;
      for (const std::uint32_t tag : creation.Origins) origins.Append(dynamic_cast<ZorGeometry*>(base.Factory->FindObject(tag)));
      journal->Report(ZorQelJournal::Creation, origins, dynamic_cast<ZorGeometry*>(base.Factory->FindObject(creation.Made)));
    }
  // Held by a pointer that deletes it in case Restore raises; after that it belongs to the caller.
  auto cleaner = std::make_unique<ZorBorderDerivationCleanerOpe>(&base.TopData, base.GetInputBody(1), offset, edges);
  base.Restore(cleaner.get());
  return cleaner.release();
}

void ZorBorderDerivationCleanerOpe::Dump(ZorQelOutput& ioOutput) {
  constexpr const char* rule = "# -----------------------------\n";
  // A dump must also work on incomplete input, so a null edge is shown with tag 0 instead of
  // raising an error.
  const auto tag = [](const ZorEdge* edge) { return edge ? edge->GetPersistentTag() : 0; };
  ZorTopOperator::Dump(ioOutput);
  ioOutput << rule << "#     BorderDerivationCleaner     \n" << rule;
  ioOutput << "_BaseSurfaceBody = tag" << _Implementation->BaseSkin->GetPersistentTag() << "\n";
  ioOutput << "_OffsetSurfaceBody = tag" << _Implementation->OffsetSkin->GetPersistentTag() << "\n";
  for (int i = 1; i <= _Implementation->HookingEdges.Size(); i++)
    ioOutput << "Edge[" << i << "] = tag" << tag(_Implementation->HookingEdges[i]) << "\n";
  ioOutput << "\n";
}
