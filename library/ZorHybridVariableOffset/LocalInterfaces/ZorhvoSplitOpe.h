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

  // Whether a cut took away some of the places where the skins meet, and beside them no more than lies between them and itself.
  // Whatever lies within the reach may go too.
  static bool IsCutAlong(const ZorhvoContext& iContext, const ZorListPtrZorCell& iContacts, const ZorBody* iBody,
                         const ZorBody* iCutter, const ZorBody* iResult, double iReach = 0);

 private:
  ZorBody* SplitPlainly(bool iProlongs);
  ZorBody* SplitByWires();
  ZorTemporary<ZorBody> SplitByWire(ZorBody* iWire, ZorBody* iSkin, int iSide, bool iIsShort);  // null when it can't be right
  static int FindDomainUnder(const ZorBody* iWire, const ZorBody* iSkin);
  int FindSide(const ZorBody* iWire) const;  // 0 when it can't be told
  // All three tell the journal what their edges come from.
  ZorTemporary<ZorBody> Prolong(ZorBody* iWire, ZorBody* iSkin, bool iIsShort, ZorQelJournalList* ioJournal) const;
  ZorTemporary<ZorBody> FindWay(ZorBody* iSkin, ZorVertex* iFrom, const ZorMathVector& iDirection,
                                ZorQelJournalList* ioJournal) const;  // to the border
  ZorTemporary<ZorBody> FindShortestWay(const ZorBody* iSkin, const ZorBodyPlace& iFrom, ZorQelJournalList* ioJournal) const;

  ZorHandle<ZorBody> _Body, _Cutter;
  ZorListPtrZorCell _CellsToRemove;
  int _Side = 0;
  bool _HasNoExtrapolation = false;
  std::unique_ptr<ZorhvoContext> _Context;
  ZorHandle<ZorQelJournalList> _Report;
};

extern "C" ZorBrindleAPI ZorTopOperator* ZorLoadHVOSplit(ZorQelStream& ioStream);
