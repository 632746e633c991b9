#pragma once

#include "AutoBase/ZorAutoBaseHardZoneInitConstructor.h"

class ZorAutoBaseGeoTrack;

// Places the vertices of a corner where the borders of neighbouring fillets cross on the support between them. All or none.
class ZorBrindleTested ZorAutoFilletIntersectionInitConstructor : public ZorAutoBaseHardZoneInitConstructor {
 public:
  using ZorAutoBaseHardZoneInitConstructor::ZorAutoBaseHardZoneInitConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;  // with balls

 private:
  HRESULT ComputeCornerContexts(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal,
                                const ZorAutoBaseLinearZoneInit* iFirst, const ZorAutoBaseLinearZoneInit* iSecond,
                                Candidates& oPlaces) const;
  // Where both wires cross; of several places the one that is nearest to both points. The edges are those that cross there.
  struct Crossing {
    ZorMathPoint Point;
    ZorListPtrZorCell Edges;
  };
  std::optional<Crossing> Intersect(ZorAutoBaseThreadContext* iContext, ZorBody* iFirst, ZorBody* iSecond,
                                    const ZorMathPoint (&iNear)[2]) const;
  using Place = std::optional<ZorAutoBaseUVContext>;
  Place FindPlace(ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iPoint, const ZorPersistentFace* iFace,
                  const ZorPersistentBody* iBody) const;
  // On the support along that border, and on the one along the other border of the fillet, straight across it.
  Place FindPlaceOnSupport(ZorAutoBaseThreadContext* iContext, const Crossing& iCrossing,
                           const ZorAutoBaseGeoTrack* iBorder) const;
  Place FindPlaceAcross(ZorAutoBaseThreadContext* iContext, const Crossing& iCrossing, const ZorAutoBaseGeoTrack* iBorder,
                        const ZorAutoBaseGeoTrack* iOpposite) const;
};
