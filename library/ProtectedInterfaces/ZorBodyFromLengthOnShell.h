#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorCellPlace.h"
#include "topology/ZorTopOperator.h"

// A vertex on a shell, at a length along the geodesic that leaves a point in a direction; a negative length goes the other way.
// The vertex becomes one of the shell.
class ZorBrindleAPI ZorBodyFromLengthOnShell : public ZorTopOperator {
 public:
  enum ZorLengthType { LengthAbsolute = 0 };  // lengths are always that
  ZorBodyFromLengthOnShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody* iShell, const ZorBody* iOrigin,
                           const ZorMathDirection& iDirection, double iLength, ZorLengthType iType, ZorSkillValue iSkill);
  ZorBodyFromLengthOnShell(ZorGeoFactory* iFactory, const ZorBody* iShell, const ZorBody* iOrigin,
                           const ZorMathDirection& iDirection, double iLength, ZorLengthType iType, ZorSkillValue iSkill,
                           ZorQelJournalList* iJournal);

  // 0 done, 1 the shell doesn't reach that far, 99 the factory or the shell is missing.
  int Run() override;
  int RunOperator() override;
  void SetShell(const ZorBody* iShell);
  void SetVertex(const ZorBody* iOrigin);
  void SetFactory(ZorGeoFactory* iFactory);  // that the next runs build in

 private:
  struct Place : ZorPlaceOnFace {
    ZorMathPoint Point;
  };
  Place FindOrigin();
  ZorVertex* CreateVertexOnShell(const ZorPlaceOnFace& iPlace);
  // The result without a length, by version level.
  ZorBody* CreateBodyAtOrigin(const Place& iOrigin);
  ZorBody* ProjectOrigin();
  ZorHandle<ZorGeoFactory> _Container;
  ZorHandle<ZorBody> _Shell;
  ZorHandle<ZorBody> _Origin;
  ZorMathDirection _Direction;
  double _Length;
};
