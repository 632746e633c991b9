#pragma once

#include "AutoBase/ZorAutoBaseCoupleFinder.h"
#include "math/ZorMathPoint.h"

class ZorAutoDraftTool;

// Looks for the point from which the draft hangs that ends at a given point, and the other way round: in a cone of the draft
// angle along the pulling direction.
class ZorBrindleTested ZorAutoDraftCoupleFinder : public ZorAutoBaseCoupleFinder {
 public:
  ZorAutoDraftCoupleFinder(ZorTopOracle* iOracle, int iKind, const ZorAutoDraftTool* iTool);
  void ComputeCellSizes(std::array<double, 3>& oSizes) override;
  void CollectCandidateSegmentations(ZorAutoBasePolyPoint* iPoint,
                                     ZorListPtrZorAutoBasePolyLineSegmentation& ioSegmentations) override;
  ZorAutoBasePolyPoint* ChoosePartner(ZorAutoBasePolyPoint* iPoint, const ZorListPtr<ZorAutoBasePolyPoint>& iBefore,
                                      const ZorListPtr<ZorAutoBasePolyPoint>& iAfter) override;
  ZorAutoBasePolyPointCouple* CreateCouple(ZorAutoBasePolyPoint* iFirst, ZorAutoBasePolyPoint* iSecond) override;

 private:
  bool MayBeCoupled(ZorAutoBasePolyPoint* iPoint) const;
  std::vector<int> FindWays(ZorAutoBasePolyPoint* iPoint) const;
  void Search(ZorAutoBasePolyPoint* iPoint, int iWay, ZorListPtrZorAutoBasePolyLineSegmentation& ioSegmentations);
  bool IsBehindTransition(const ZorAutoBasePolyPoint* iPoint) const;
  // Grades the candidate when a draft may run between the two.
  bool EvaluateCandidate(ZorAutoBasePolyPoint* iPoint, ZorAutoBasePolyPoint* iCandidate) const;
  bool HaveSameObstacles(const ZorAutoBasePolyPoint* iEnd, const ZorAutoBasePolyPoint* iStart) const;
  bool ComputeRuling(const ZorAutoBasePolyPoint* iEnd, ZorAutoBasePolyPoint* iStart, const ZorMathVector& iPull,
                     ZorMathVector& oRuling) const;

  const ZorAutoDraftTool* _Tool;
  double _CosAngle, _SinAngle;
};
