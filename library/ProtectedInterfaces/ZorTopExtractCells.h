#pragma once

#include <algorithm>
#include <vector>

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// What the extraction of edges and that of faces share: each cell is copied once, with its own geometry, into one new body. The
// copies stand apart, one domain for each, unless they are to be joined. The journal tells every copy from its original.
class ZorBrindleAPI ZorTopExtractCells : public ZorTopOperator {
 public:
  ~ZorTopExtractCells() override;
  // The copies are added to this body instead of a new one. A draft that was given before and is no result is removed.
  void SwitchDraft(ZorBody* iDraft);

  int RunOperator() override;  // 1, also when it has run before
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  void WriteInput(ZorQelStream& ioStream) override;
  void RequireDefinitionOfInputAndOutputObjects() override;

 protected:
  // Freeze mode 1 freezes the result, 0 leaves it open to edits.
  ZorTopExtractCells(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBodyFreezeMode iMode);
  void AddCell(ZorCell* iCell) {
    if (std::find(_Cells.begin(), _Cells.end(), iCell) == _Cells.end()) _Cells.emplace_back(iCell);
  }
  void AssembleResult() { _IsAssembled = true; }
  ZorCell* CloneIntoDraft(ZorCell* iCell);  // the copy
  void AssembleDraft();                     // what touches in the draft becomes one domain
  void DumpCells(ZorQelOutput& ioOutput, const char* iKind) const;

 private:
  virtual void Report(const ZorCell* iOriginal, ZorCell* iCopy) = 0;
  ZorBody* CopyCell(ZorCell* iCell);
  ZorBody* Assemble(const ZorListPtrZorBody& iBodies);

  std::vector<ZorHandle<ZorCell>> _Cells;
  ZorRemovable<ZorBody> _Draft;
  bool _IsAssembled = false;
  bool _HasRun = false;
};
