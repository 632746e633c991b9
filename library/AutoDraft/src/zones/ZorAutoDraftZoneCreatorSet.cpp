/*
 * Sets up the creators of linear and hard zones for drafts and tells which skeleton elements the
 * side filter leaves out. That test goes from the element over its bone and extract couple to the
 * draft support, whose side it compares.
 */
#include "AutoDraft/ZorAutoDraftZoneCreatorSet.h"

#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoDraft/ZorAutoDraftPolyLineExtractCouple.h"
#include "AutoDraft/ZorAutoDraftPolyLineSupport.h"
#include "DraftZoneTools.h"

using Set = ZorAutoDraftZoneCreatorSet;

Set::ZorAutoDraftZoneCreatorSet(ZorTopOracle* iOracle, ZorAutoBaseBuildableObjectsInstanciator* iInstanciator)
    : ZorAutoBaseZoneCreatorSet(iOracle, iInstanciator),
      _LinearZones(iOracle, iInstanciator),
      _HardZones(iOracle, iInstanciator) {
  RegisterCreator(&_LinearZones);
  RegisterCreator(&_HardZones);
}

bool Set::IsExcluded(ZorAutoBaseSkeletonElement* iElement) {
  // A filter of 2 lets both sides through.
  if (!AreThere(iElement) || _SideFilter == 2) return false;
  const ZorAutoBaseSkeletonBone* bone = iElement->AsBone();
  // A joint is judged by the first of its cartilages that has a bone.
  if (const ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint())
    for (const auto& cartilage : joint->GetCartilages())
      if (!bone) bone = cartilage->GetBone();
  if (!bone) return false;
  ZorAutoDraftPolyLineExtractCouple* const couple =
      bone->GetExtractCouple() ? bone->GetExtractCouple()->AsDraftExtractCouple() : nullptr;
  ZorAutoBasePolyLineSupport* const support = couple ? couple->GetDraftSupport() : nullptr;
  const ZorAutoDraftPolyLineSupport* const draftSupport = support ? support->AsDraftSupport() : nullptr;
  // A link missing on the way means that the element stays in.
  return AreThere(draftSupport) && draftSupport->GetSide() != _SideFilter;
}
