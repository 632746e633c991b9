/*
 * Chooses the way in which the distance between two bodies is computed. The dimensions decide
 * first, together with the level of the configuration; what the level does not admit falls through
 * to the older choices between the operator and tessellation.
 */
#include "ZorDistanceSituation.h"

#include "ZorDistanceUtilities.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"

ZorDistanceSituation IdentifySituation(const ZorBody* iFirst, const ZorBody* iSecond,
                                       const ZorSoftwareConfiguration* iConfiguration) {
  int isUniform[2], isFilled[2];
  const auto [low, high] =
      std::minmax({iFirst->GetDimension(&isUniform[0], &isFilled[0]), iSecond->GetDimension(&isUniform[1], &isFilled[1])});
  if (isUniform[0] && isFilled[0] && isUniform[1] && isFilled[1]) {
    const int level = GetQelLevel(iConfiguration, "ZorDistanceBodyBodyImpl::IdentifySituation");
    const bool knowsWires =
        level >= ZorQelVersionLevel_DistanceBodyBody_WireBodyNewImpl || ZorMathDebug::_integerGetEnv("Kwo_WIREBODYNEWIMPL") != 0;
    // Dimensions 1 and 1, or 0 and 2, pass here; 1 and 2 need the face level below.
    if (knowsWires && (high <= 1 || (low == 0 && high == 2))) return ZorDistanceSituation::CellPairs;
    const bool knowsFaces = level >= ZorQelVersionLevel_DistanceBodyBody_FaceFaceNewImpl;
    if (knowsFaces && (high == 3 || (low >= 1 && high == 2))) return ZorDistanceSituation::CellPairs;
  }
  if (iFirst->IsInfinite() && iSecond->IsInfinite()) return ZorDistanceSituation::Tessellation;
  // Reached with 1 and 2 at a low level, for instance: low is 1, so the planarity of the faces is
  // not asked.
  if (low < 2 || (ZorDistanceUtilities::IsPlanar(iFirst) && ZorDistanceUtilities::IsPlanar(iSecond)))
    return ZorDistanceSituation::OldOperator;
  return ZorDistanceSituation::Tessellation;
}
