#pragma once

#include "AutoBase/ZorAutoBaseHardZoneInitConstructor.h"

class ZorAutoFilletBitangentLinearZoneInit;

// Places the vertices of any corner: where two fillets follow each other along one support, a ball that touches it and the outer
// supports of both; where there is none, at a distance from the ends of the tracks. Pairs without a solution get no vertices.
class ZorBrindleTested ZorAutoFilletGeneralized3XInitConstructor : public ZorAutoBaseHardZoneInitConstructor {
 public:
  using ZorAutoBaseHardZoneInitConstructor::ZorAutoBaseHardZoneInitConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;

 private:
  using SetbackPlaces = std::array<std::optional<ZorAutoBaseUVContext>, 2>;
  // They answer 0 or E_FAIL.
  HRESULT ComputeSphereContexts(ZorAutoBaseThreadContext* iContext, ZorAutoFilletBitangentLinearZoneInit* iFirst,
                                ZorAutoFilletBitangentLinearZoneInit* iSecond, Candidates& oPlaces) const;
  struct Strip {  // the places where it ends on both supports, and its ball
    const ZorAutoBaseUVContext *First, *Second;
    double Radius;
    int Orientation;
  };
  // The ball may roll on over so many smooth edges of the outer supports.
  HRESULT ReconvergeSphere(ZorAutoBaseThreadContext* iContext, const Strip& iFirst, const Strip& iSecond, Candidates& oPlaces,
                           int iMostSteps) const;
  HRESULT ComputeSetbackContexts(const ZorAutoBaseLinearZoneInit* iFirst, const ZorAutoBaseLinearZoneInit* iSecond,
                                 SetbackPlaces& oPlaces) const;
  bool CreateVertices(ZorAutoBaseThreadContext* iContext, const CornerPlaces& iPlaces) const;
};
