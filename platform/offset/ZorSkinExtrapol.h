#pragma once

#include <vector>

#include "topology/ZorBody.h"
#include "topology/ZorTopOperator.h"

struct MovedFacesResult;

// Lets a skin grow over chosen border edges, as far as told along its surfaces. Where two grown borders meet, they do so in a
// corner; where one stays, the growth ends at a new edge that carries on the one between their faces. What doesn't grow stays the
// same cells.
class ZorPlatformAPI ZorSkinExtrapol : public ZorTopOperator {
 public:
  ZorSkinExtrapol(ZorBody* iSkin, ZorTopData* iTopData)
      : ZorTopOperator(iSkin ? iSkin->GetFactory() : nullptr, iTopData), _Skin(iSkin) {}
  ~ZorSkinExtrapol() override;

  void Append(const ZorListPtr<ZorEdge>& iEdges, double iLength);
  void SetPropagationMode(int iMode) { _Propagates = iMode != 0; }                // 1: over edges that go on smoothly
  void SetPartialExtrapolationAllowed(int iMode) { _MayBePartial = iMode != 0; }  // 1: what can't grow stays as it is
  int RunOperator() override;
  using ZorTopOperator::GetResult;
  ZorBody* GetResult(ZorQelJournalList* iJournal) override;

  // Edges that didn't grow, also after an error.
  void GetTrickyEdges(ZorListPtr<ZorEdge>& oEdges) const { oEdges = _TrickyEdges; }
  void GetReverseMatterOutputFaces(ZorListPtr<ZorFace>& oFaces) const { oFaces = {}; }  // grown faces never turn round

  void DefineFactory(ZorGeoFactory* iFactory) { _WorkFactory = iFactory; }  // of the result; at first the skin's
  void SetExtremitiesMode(int iMode) { _ExtremitiesMode = iMode; }          // kept for who asks

 private:
  struct Growth {
    ZorEdge* Edge;
    double Length;
  };
  void Spread();
  MovedFacesResult Grow(const std::vector<Growth>& iGrowths) const;
  MovedFacesResult GrowInPart(const MovedFacesResult& iFailed);
  ZorBody* MoveToFactory(ZorBody* iResult);
  bool IsBlamed(const Growth& iGrowth, const MovedFacesResult& iFailed) const;

  ZorHandle<ZorBody> _Skin;
  std::vector<Growth> _Growths;
  ZorListPtr<ZorEdge> _TrickyEdges;
  bool _Propagates = false, _MayBePartial = false;
  int _ExtremitiesMode = 0;
  ZorHandle<ZorGeoFactory> _WorkFactory;
  ZorRemovable<ZorBody> _MovedResult;  // that one's
};
// The name under which some callers make it.
using ZorSkinExtrapolThickPlus = ZorSkinExtrapol;

ZorPlatformAPI ZorSkinExtrapol* ZorCreateSkinExtrapol(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin);
