#pragma once

#include <array>
#include <optional>

#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseUVWContextSet.h"

class ZorAutoBasePolyPoint;

// Places the vertices of a corner. A derived kind finds them for each pair of linear-zone ends; this one knows to which ends of
// tracks they belong.
class ZorBrindleTested ZorAutoBaseHardZoneInitConstructor : public ZorAutoBaseConstructor {
 public:
  using ZorAutoBaseConstructor::ZorAutoBaseConstructor;
  const char* GetClassNameW() const override;
  void SetExpectations() override;  // nothing

  void SetBuildableObject(ZorAutoBaseHardZoneInit* iInit);
  ZorAutoBaseHardZoneInit* GetInit() const { return _Init; }

 protected:
  // On the far side of the first end, on that of the second one, and between the two.
  using Candidates = std::array<std::optional<ZorAutoBaseUVContext>, 3>;
  struct CornerPlaces {
    void Add(const ZorAutoBaseUVContext& iContext, std::initializer_list<ZorAutoBaseGeoVertex*> iVertices, bool iReplaces);
    std::vector<ZorAutoBaseUVContext> Contexts;
    ZorListPtr<ZorAutoBaseGeoVertex> Vertices;  // each once
    ZorRawCollint Indices;                      // for each vertex its context, from 1
  };
  static const ZorAutoBaseUVContext* GetFirstUVWContext(const ZorAutoBasePolyPoint* iPoint);  // or null
  // The place between both ends comes before those that vertices have already.
  static void ChainBoundaryCurves3(const ZorAutoBaseLinearZoneInit* iFirst, const ZorAutoBaseLinearZoneInit* iSecond,
                                   const Candidates& iCandidates, CornerPlaces& ioPlaces);
  // Without a place between them: each end has its own one on the near side.
  static void ChainBoundaryCurves2(const ZorAutoBaseLinearZoneInit* iFirst, const ZorAutoBaseLinearZoneInit* iSecond,
                                   const std::array<std::optional<ZorAutoBaseUVContext>, 2>& iCandidates, CornerPlaces& ioPlaces);
  // Drops those that lie off the tracks round the corner. E_FAIL when the one between both ends is gone.
  HRESULT FilterCornerCandidates(ZorAutoBaseThreadContext* iContext, const ZorAutoBaseLinearZoneInit* iFirst,
                                 const ZorAutoBaseLinearZoneInit* iSecond, const ZorAutoBasePolyLineExtractTrack* iTrack,
                                 Candidates& ioCandidates) const;

 private:
  ZorAutoBaseHardZoneInit* _Init = nullptr;
};
