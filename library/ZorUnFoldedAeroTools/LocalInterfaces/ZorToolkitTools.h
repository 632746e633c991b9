#pragma once

#include "ZorUnFoldedAeroHandles.h"
#include "build/ZorBodyOfCells.h"
#include "project/ZorHybProject.h"
#include "system/ZorError.h"
#include "topology/ZorQelJournal.h"

// What the classes of the toolkit share.

// Journal and top data of operators that run inside a tool: their items don't reach the caller by themselves.
struct ZorLocalRun {
  explicit ZorLocalRun(ZorSoftwareConfiguration* iConfiguration)
      : Journal(ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iConfiguration))), Data(iConfiguration, Journal) {}
  ZorHandle<ZorQelJournalList> Journal;
  ZorTopData Data;
};

inline void ZorInsertJournal(ZorQelJournalList* ioInto, ZorQelJournalList* iJournal) {
  iJournal->AddRef();  // the list takes one over
  ioInto->InsertJournal(iJournal);
}

// Runs it and takes the result, which may be changed.
inline ZorBody* ZorRunFor(ZorTopOperator* iOperator) {
  const std::unique_ptr<ZorTopOperator> owner(iOperator);
  if (!owner) return nullptr;
  owner->SetFreezeMode(0);
  owner->Run();
  return owner->GetResult();
}

// The platform's errors end in the answer; all others reach the caller.
template <class Run>
long ZorAnswerErrors(long iAnswer, const Run& iRun) {
  try {
    return iRun();
  } catch (const ZorXHContext&) {
    return iAnswer;
  }
}

// Leaves that domain of a projection and those that hang together with it over the curves and points under their cells. Wires
// that stay become one body. The result may be another body than before.
ZorBody* ZorKeepNearestPieces(ZorBody* iResult, int iNearest, ZorTopData* iTopData);

ZorVertex* ZorGetStartVertex(const ZorWire* iWire);  // of a closed one that where it closes
ZorVertex* ZorGetFirstVertex(const ZorBody* iBody);  // null when there is none
inline ZorMathPoint ZorGetCenter(const ZorMathBox& iBox) { return iBox.GetLow() + (iBox.GetHigh() - iBox.GetLow()) / 2; }
ZorTemporary<ZorBody> ZorMakePointBody(ZorGeoFactory* iFactory, const ZorMathPoint& iPoint);
