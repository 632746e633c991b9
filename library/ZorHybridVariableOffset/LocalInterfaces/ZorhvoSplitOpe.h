#pragma once

#include "ZorBrindleExport.h"
#include "ZorhvoContext.h"

struct ZorBodyPlace;

// Cuts a skin by another one and removes the parts with given cells, or keeps a side: 1 where the cutter's normals point to, 4
// the other one. Where a plain cut gives nothing it is made wire by wire.
class ZorhvoSplitOpe : public ZorTopOperator {
 public:
  ZorhvoSplitOpe(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iCutter);
  ~ZorhvoSplitOpe() override;
  void AppendCellToRemove(const ZorListPtrZorCell& iCells) { _CellsToRemove.Append(iCells); }
  void SetSideSelect(int iSide) { _Side = iSide; }
  void SetNoExtrapolationCase(bool iIsActive) { _HasNoExtrapolation = iIsActive; }  // wire by wire at once

  const ZorString& GetOperatorId() const override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;
  int RunOperator() override;  // 0, or 1 when no way leads to a result

 private:
  ZorBody* SplitPlainly(bool iProlongs);
  ZorBody* SplitByWires();
  static int FindDomainUnder(const ZorBody* iWire, const ZorBody* iSkin);
  int FindSide(const ZorBody* iWire) const;  // 0 when it can't be told
  ZorTemporary<ZorBody> Prolong(ZorBody* iWire, ZorBody* iSkin) const;
  ZorTemporary<ZorBody> FindWay(ZorBody* iSkin, ZorVertex* iFrom, const ZorMathVector& iDirection) const;  // to the border
  ZorTemporary<ZorBody> FindShortestWay(const ZorBody* iSkin, const ZorBodyPlace& iFrom) const;

  ZorHandle<ZorBody> _Body, _Cutter;
  ZorListPtrZorCell _CellsToRemove;
  int _Side = 0;
  bool _HasNoExtrapolation = false;
  std::unique_ptr<ZorhvoContext> _Context;
  ZorHandle<ZorQelJournalList> _Report;
};

extern "C" ZorBrindleAPI ZorTopOperator* ZorLoadHVOSplit(ZorQelStream& ioStream);
