#pragma once

#include <memory>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "persistent/ZorPersistentBody.h"
#include "persistent/ZorTopOracle.h"
#include "topology/ZorQelJournal.h"

class ZorAutoBaseUtilities;

// What the draft's zones do in the same way.

struct DraftBodyRemover {
  void operator()(ZorPersistentBody* iBody) const { iBody->GetPersistentCellFactory()->RemoveBody(iBody); }
};
using TemporaryDraftBody = std::unique_ptr<ZorPersistentBody, DraftBodyRemover>;

// Reports a missing object.
template <class... Objects>
bool AreThere(const Objects*... iObjects) {
  if ((iObjects && ...)) return true;
  ZorQelnull();
  return false;
}

inline ZorHandle<ZorQelJournalList> MakeJournal(const ZorTopOracle* iOracle) {
  return ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iOracle->GetSoftwareConfiguration()));
}

// The result of the operator that `iCreate` makes; null when the operator fails.
template <class Create>
ZorBody* RunOperator(const char* iName, const Create& iCreate) {
  const ZorAutoOpCall call(iName);
  try {
    const std::unique_ptr<ZorTopOperator> made(iCreate());
    if (!AreThere(made.get())) return nullptr;
    made->Run();
    return made->GetResult();
  } catch (ZorXHContext&) {
    return nullptr;
  }
}

// Null for none.
ZorPersistentBody* MakePersistent(const ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, ZorBody* iBody);
// The same, where the body carries on what stood in those that an operator made it from.
ZorPersistentBody* MakePersistent(const ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, ZorBody* iBody,
                                  const ZorListPtrZorPersistentBody& iFrom, const ZorQelJournalList* iJournal);
// Also for a single body the result is a new one. It moves the bar of the run on.
ZorBody* AssembleBodies(const ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, const ZorListPtrZorBody& iBodies,
                        ZorQelJournalList* ioJournal, double iProgress = 0.1);
// The same, where the result stands for the cells of all.
ZorPersistentBody* AssemblePersistentBodies(const ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext,
                                            const ZorListPtrZorPersistentBody& iBodies);

// Where a side of a strip, or the ruling at its end, begins and ends as the strip's line runs.
struct StripLineEnd {
  ZorVertex* Vertex = nullptr;
  ZorEdge* Edge = nullptr;
  ZorMathVector GetTangent() const;
};
bool FindStripLineEnds(const ZorAutoBaseGeoTrack* iTrack, const ZorAutoBaseThreadContext* iContext,
                       const ZorPersistentBody* iBody, StripLineEnd (&oEnds)[2]);

// The only domain of dimension 2, or null.
ZorShell* GetOnlyShell(const ZorBody* iBody);
// Of the faces, with the orientations that they have in the shell.
ZorBody* MakeBodyOfFaces(const ZorShell* iShell, const ZorListPtrZorFace& iFaces);
// Loop by loop. False for a skin that crosses itself: its border has no sense.
bool FindBorder(const ZorAutoBaseUtilities& iUtilities, const ZorBody* iBody, const ZorShell* iShell, ZorListPtrZorEdge& oEdges,
                ZorRawCollint& oOrientations);
// Of a wire that lies on the skin, without what runs along the skin's border. Null when nothing is left.
ZorBody* MakeWireWithoutBorder(const ZorAutoBaseUtilities& iUtilities, const ZorDomain* iWire, const ZorBody* iSkin,
                               const ZorListPtrZorEdge& iBorder);
// A body that has one domain more.
ZorBody* MakeBodyWith(ZorAutoBaseThreadContext* iContext, ZorDomain* iFirst, ZorDomain* iSecond = nullptr);
