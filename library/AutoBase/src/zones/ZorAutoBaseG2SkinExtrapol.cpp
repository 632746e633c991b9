/*
 * Extends a skin by a given length along chosen persistent edges and stores the outcome as a new
 * persistent skin. Run finds the edges in the body, calls the operator, and uses its journal to
 * carry the cells of the old body over to the new one.
 */
#include "AutoBase/ZorAutoBaseG2SkinExtrapol.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "offset/ZorSkinExtrapol.h"
#include "topology/ZorQelJournal.h"

const char* ZorAutoBaseG2SkinExtrapol::GetClassNameW() const { return "ZorAutoBaseG2SkinExtrapol"; }

HRESULT ZorAutoBaseG2SkinExtrapol::Run() {
  Oracle()->CheckForInterruption();
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorBody* const skin = _Body ? _Body->GetBody(context) : nullptr;
  if (!skin || _Edges.Locate(nullptr)) {
    ZorQelnull();
    return E_FAIL;
  }
  ZorListPtrZorEdge edges;
  // A persistent edge may be represented by several edges in the body, or by none, so the total is
  // tested after the loop.
  for (const ZorPersistentEdge* const edge : _Edges) {
    ZorListPtrZorEdge found;
    edge->GetEdgeRepresentationInContainer(context, _Body, found);
    edges.Append(found);
  }
  if (edges.Size() == 0) return E_FAIL;  // the operator would answer the skin itself
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->SoftwareConfiguration()));
  ZorTopData topData(Oracle()->SoftwareConfiguration(), journal);
  ZorBody* result = nullptr;
  ZorAUTOOPDEBUG::CallOperator("ZorSkinExtrapol");
  try {
    ZorSkinExtrapol extrapolation(skin, &topData);
    extrapolation.Append(edges, _Length);
    if (_PartialAllowed) extrapolation.SetPartialExtrapolationAllowed(1);
    extrapolation.Run();
    result = extrapolation.GetResult();
  } catch (ZorXHContext&) {
  }
  // Reached after an exception too, so the debug call opened above is closed in either case.
  ZorAUTOOPDEBUG::EndCallOperator("ZorSkinExtrapol");
  // Only a result in one domain is accepted. A rejected body is removed from the factory, unless
  // the operator answered the input skin, which still belongs to _Body.
  if (result && result->GetNumberOfDomains() != 1) {
    if (result != skin) context->GetFactory()->Remove(result, 1);
    result = nullptr;
  }
  if (!result) return E_FAIL;
  FreezeZorBody(result);
  _Result = _Body->GetPersistentCellFactory()->CreatePersistentSkin(context, result, 1);
  const ZorTopJournalSpy spy(Oracle()->SoftwareConfiguration());
  _Body->CreateCellsRepresentationFromJournal(context, _Result, journal, &spy);
  return S_OK;
}
