#pragma once

#include <memory>

#include "lean/ZorDynDraftDomain.h"
#include "round/ZorDynFilletRibbon.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopOperator.h"

class ZorAutomaticDraftContext;
class ZorDynDraftReorderZone;
class ZorDynDraftReorderZoneParams;
class ZorDynFillet;

using ZorDynDraftType = int;  // 0 plain
// Makes the fillets that a draft needs; the flag is the safe mode of many ribbons.
using ZorDynFilletCreator = ZorDynFillet* (*)(ZorGeoFactory*, ZorTopData*, ZorBody*, unsigned char);
// Closes a gap of a body between two cap faces, on both sides of the parting body.
using ZorDynGapFillFunction = ZorBody* (*)(ZorGeoFactory*, ZorTopData*, ZorBody*, ZorBody*, ZorFace*, ZorFace*);

// The engine of drafts. The result is the drafted body or, with an automatic context, the drafted strip alone as an open skin.
class ZorPlatformAPI ZorDynSolidDraftQel : public ZorExtTopOperator {
  ZorDeclareClass;
  ZorDynSolidDraftQel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorDynDraftType iType,
                      ZorDynFillFunction iFillFunction, ZorDynFilletCreator iFilletCreator,
                      ZorDynGapFillFunction iGapFillFunction);
  ~ZorDynSolidDraftQel() override;
  int RunOperator() override;

  void Add(ZorDynDraftDomain* iDomain) { _Domains.Append(iDomain); }
  void SetAutomaticDraftContext(ZorAutomaticDraftContext* iContext) { _Context = iContext; }

  // Replaced by each call, and deleted with the engine. It works with the journal below, which is the engine's.
  void SetHealer(ZorTopOperator* iHealer) { _Healer.reset(iHealer); }
  ZorTopOperator* GetHealer() const { return _Healer.get(); }
  ZorQelJournalList* GetTempHealerJournal() const { return _HealerJournal; }

  // Where drafted faces end beside one that goes on smoothly but stays, a gap is left to the next ones. On request, for any mode
  // but 0, the gap-fill function closes it, along the parting at which both drafts end.
  void SetAutomaticGapFillMode(int iMode) { _GapFillMode = iMode; }
  int GetAutomaticGapFillMode() const { return _GapFillMode; }

  // Leaning walls of a round hollow would pass through each other below its tip. Such a draft is refused; for any mode but 0 it
  // ends there, or flat at an offset before it.
  void SetAutomaticUntwistMode(int iMode) { _UntwistMode = iMode; }
  int GetAutomaticUntwistMode() const { return _UntwistMode; }
  void SetAutomaticUntwistOffset(double iOffset) { _UntwistOffset = iOffset; }
  double GetAutomaticUntwistOffset() const { return _UntwistOffset; }
  // Of the last run: where walls ended early, for that or between others.
  int GetNumberOfTwistZones() const { return _TwistZones; }

  // Kept for who asks: a strip keeps its angle all along, so that there is nothing to reorder.
  ZorDynDraftType GetType() const { return _Type; }
  ZorDynFillFunction GetFillFunction() const { return _FillFunction; }
  ZorDynFilletCreator GetFilletCreator() const { return _FilletCreator; }
  ZorDynGapFillFunction GetGapFillFunction() const { return _GapFillFunction; }
  void SetContinuityLevel(int iLevel, double iValue) { _Continuity = {iLevel, iValue}; }
  int GetContinuityLevel() const { return _Continuity.first; }
  double GetContinuityValue() const { return _Continuity.second; }
  void SetUntwistDraftFillFunction(ZorDynFillFunction iFunction) { _UntwistFillFunction = iFunction; }
  ZorDynFillFunction GetUntwistDraftFillFunction() const { return _UntwistFillFunction; }
  int GetReorderZone(int, ZorDynDraftReorderZone*, ZorDynDraftReorderZoneParams*,
                     ZorDynDraftReorderZoneParams** = nullptr) const {
    return 0;
  }
  int SetReorderZone(ZorDynDraftReorderZone*) { return 0; }
  int GetNumberOfLimitingElements() const { return 0; }
  void GetLimitingElement(int, double, ZorBody*, short& oOrientation, double* = nullptr) const { oOrientation = 0; }

 private:
  ZorBody* MakeRibbon();
  ZorBody* DraftBody();
  ZorBody* FillGaps(ZorBody* iDrafted, ZorListPtr<ZorFace> iCaps, ZorBody* iParting);

  ZorHandle<ZorBody> _Body;
  ZorDynDraftType _Type;
  ZorDynFillFunction _FillFunction, _UntwistFillFunction = nullptr;
  ZorDynFilletCreator _FilletCreator;
  ZorDynGapFillFunction _GapFillFunction;
  ZorListPtr<ZorDynDraftDomain> _Domains;
  ZorAutomaticDraftContext* _Context = nullptr;
  ZorHandle<ZorQelJournalList> _HealerJournal;
  std::unique_ptr<ZorTopOperator> _Healer;
  std::pair<int, double> _Continuity{0, 0};
  int _UntwistMode = 0, _GapFillMode = 0, _TwistZones = 0;
  double _UntwistOffset = 0;
};
