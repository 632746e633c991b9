/*
 * Cuts the input body along its single parting and makes creation data for the pieces on both
 * sides. IsCutSkin tries a cut without keeping the pieces; SplitByParting does it for good, puts
 * the cut parting in place of the former one and hands both sides to
 * CreateShellCreationDataOfSide. That method builds persistent skins through CreateSkinsOfBody.
 * The journal filled by the split runs through the later steps, because it links the input cells
 * to the cells of the pieces.
 */
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoKeepFaceWorkBodyCreator.h"
#include "build/ZorTopBoundary.h"
#include "cut/ZorSkinSplit.h"
#include "persistent/ZorAutoBaseSplitUtilities.h"
#include "topology/ZorQelJournal.h"

using Creator = ZorAutoKeepFaceWorkBodyCreator;

// What cutting the input body has brought.
struct Creator::Cut {
  ZorAutoFilletParting* Parting;
  ZorPersistentBody* InputBody;
  const ZorQelJournalList* Journal;
  ZorListPtrZorEdge Edges;
};

// True if the parting body cuts a body with open borders apart. A body whose shells have no
// border, or a number of partings other than one, gives false, and the trial pieces are dropped on
// return.
bool Creator::IsCutSkin() {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorBody* const body = GetInputBody()->GetBody(context);
  if (!body || _Partings.Size() != 1 || !_Partings[1]->GetPartingBody()) return false;
  const bool hasBorders =
      std::ranges::any_of(body->GetDomains(2, 2), [](const ZorDomain* iDomain) { return BoundingOfDomain(iDomain).Size() > 0; });
  if (!hasBorders) return false;
  const ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  const ZorCutSkin cut = ZorCutSkinApart(body, _Partings[1]->GetPartingBody(), context->GetFactory()->GetResolution(), topData);
  const ZorTemporary<ZorBody> pieces(cut.Body);
  return cut.IsCut;
}

// False means no usable split: a null input, no cut parting or fewer than two pieces. Two sides
// with one skin each give 2 entries and so true; one skin alone gives false. Calling it with a
// number of partings other than one is an internal error.
bool Creator::SplitByParting(ShellData& oData, ZorListPtrZorPersistentEdge& oPartingEdges) {
  oData.clear();
  if (_Partings.Size() != 1) AutoFilletInternalError();
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorPersistentCellFactory* const cells = Oracle()->GetPersistentCellFactory();
  ZorPersistentBody* const inputBody = GetInputBody();
  ZorBody* const body = inputBody ? inputBody->GetBody(context) : nullptr;
  ZorPersistentBody* const parting = _Partings[1]->GetPersistentBody(context, cells);
  ZorBody* const partingBody = parting ? parting->GetBody(context) : nullptr;
  if (!body || !partingBody || !_Tool) {
    ZorQelnull();
    return false;
  }
  _Partings[1]->SetWorkBody(inputBody);

  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  Cut cut{_Partings[1], inputBody, journal, {}};
  ZorAutoBaseSplitUtilities::Side first, second;
  ZorBody* cutParting = nullptr;
  ZorListPtrZorFace cutFaces;
  ZorAutoBaseSplitUtilities(Oracle(), context)
      .AutoFilletPartingSplit(body, partingBody, first, second, cutParting, journal, cut.Edges, cutFaces);
  // Their shells live on in the skins.
  const ZorTemporary<ZorBody> bodies[] = {ZorTemporary<ZorBody>(first.Part), ZorTemporary<ZorBody>(first.OtherPart),
                                          ZorTemporary<ZorBody>(second.Part), ZorTemporary<ZorBody>(second.OtherPart)};
  if (!cutParting) return false;
  FreezeZorBody(cutParting);
  ZorPersistentBody* const newParting = cells->CreatePersistentBody(context, cutParting);
  ZorTopJournalSpy faceSpy(Oracle()->GetSoftwareConfiguration());
  faceSpy.SetCellsToTakeIntoAccount(cutParting->GetCells(2));
  parting->CreateCellsRepresentationFromJournal(context, newParting, journal, &faceSpy);
  newParting->CreateCellsFromZorBody(context);
  _Partings[1]->SetPersistentBody(newParting);
  // Noted here so that the destructor removes it.
  _BodiesOfCut.Append(newParting);

  // Tags 1 and -1 tell the two sides of the parting apart.
  if (first.Part && first.OtherPart) {
    CreateShellCreationDataOfSide(cut, first.Part, first.OtherPart, 1, oData);
    CreateShellCreationDataOfSide(cut, second.Part, second.OtherPart, -1, oData);
  }
  for (ZorEdge* const edge : cut.Edges) oPartingEdges.Append(ZorPersistentEdge::GetUniquePersistentEdgeFromZorEdge(cells, edge));
  oPartingEdges.RemoveDuplicates();
  for (ZorPersistentFace* const face : ZorPersistentFace::GetPersistentFaces(cells, cutFaces))
    _Tool->AddFaceKeptOutOfSewing(face);
  return oData.size() >= 2;
}

// Gives one skin per shell of the body. If a shell cannot be turned into a skin, the result ends
// with the skins made so far.
ZorListPtrZorPersistentSkin Creator::CreateSkinsOfBody(const Cut& iCut, const ZorBody* iBody) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorListPtrZorPersistentSkin skins;
  for (ZorDomain* const domain : iBody->GetDomains(2, 2)) {
    ZorShell* const shell = ZorTopRibObject::ConvertToShell(domain);
    ZorPersistentSkin* const skin =
        shell ? Oracle()->GetPersistentCellFactory()->CreatePersistentSkinFromZorShell(shell, context) : nullptr;
    if (!skin) {
      ZorQelnull();
      return skins;
    }
    const ZorListPtrZorEdge edges = shell->GetCells<ZorEdge>();
    ZorListPtrZorCell cells = shell->GetCells(2);
    cells.Append(edges);
    ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
    // The journal covers both sides, but just the faces and edges of this shell may become
    // representations in its skin.
    spy.SetCellsToTakeIntoAccount(cells);
    iCut.InputBody->CreateCellsRepresentationFromJournal(context, skin, iCut.Journal, &spy);
    for (ZorEdge* const edge : iCut.Edges)
      if (edges.Locate(edge)) skin->AddZorEdge(context, edge);
    skins.Append(skin);
  }
  return skins;
}

void Creator::CreateShellCreationDataOfSide(const Cut& iCut, ZorBody* iPart, ZorBody* iOtherPart, int iSide, ShellData& ioData) {
  if (!iPart || !iOtherPart) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  const ZorListPtrZorPersistentSkin skins = CreateSkinsOfBody(iCut, iPart), others = CreateSkinsOfBody(iCut, iOtherPart);
  // The other skins become the body of no creation data, so the creator has to keep and remove
  // them.
  _BodiesOfCut.Append(others);
  for (ZorPersistentSkin* const skin : skins) {
    const ZorBody* const body = skin->GetBody(context);
    // Two skins belong together when they share a face; the first match counts. Without one the
    // opposite skin is null, and CreateAtomicOperations then falls back to the whole body if there
    // are several parts.
    const auto touches = [&](const ZorPersistentSkin* other) {
      return std::ranges::any_of(other->GetBody(context)->GetCells(2), [&](const ZorCell* face) { return body->Contains(face); });
    };
    const auto opposite = std::ranges::find_if(others, touches);
    iCut.Parting->ComputeVerticesOnParting(context, Oracle(), skin, iCut.Edges);
    ioData.push_back(std::make_unique<ZorAutoFilletShellCreationData>(Oracle(), skin));
    ioData.back()->AddParting(iCut.Parting, iSide, opposite == others.end() ? nullptr : *opposite);
  }
}
