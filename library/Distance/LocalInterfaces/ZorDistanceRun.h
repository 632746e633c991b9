#pragma once

#include "ZorDistanceBodyBody.h"
#include "ZorDistanceMinBodyBodyDriver.h"
#include "topology/ZorCloneManager.h"

// One measure between two bodies, again and again: what was learnt about a body stays until another one takes its side.
class ZorDistanceRun {
 public:
  struct Options {
    int Type = 0, Mode = 0;
    double UpperBound = ZorMathInfinite;  // older levels don't know it
    ZorMathPoint Reference;
    bool UsesReference = true;  // older levels always do
  };
  explicit ZorDistanceRun(const ZorTopData& iTopData) : _TopData(iTopData) {}
  // Nothing found: the pair has no cells. Raises "TopOpIntNotImplemented" for measures and bodies that it can't take.
  ZorDistanceBodyBodyResult Measure(const ZorBody* iFirst, const ZorBody* iSecond, const ZorDistancePlacement& iPlacement,
                                    const Options& iOptions);
  // Those that the last measure had to do without: they can't be meshed.
  const std::vector<ZorFace*>& GetMissingFaces() const { return _MissingFaces; }

 private:
  ZorDistanceBodyBodyResult FindMinimum(const ZorBody* iFirst, const ZorBody* iSecond, const ZorDistancePlacement& iPlacement,
                                        const Options& iOptions);
  ZorDistanceComputationData& GetModel(int iSide, const ZorBody* iBody);
  void CollectMissingFaces(std::initializer_list<const ZorDistanceComputationData*> iModels);
  const ZorTopData _TopData;
  std::unique_ptr<ZorDistanceComputationData> _Models[2];
  ZorDistanceBodyBodyResult _Last;  // in these models
  std::vector<ZorFace*> _MissingFaces;
};

// From the image of a body under a map back to the body itself. False when the site's cell is no image.
bool ZorReturnSite(const ZorCloneManager& iImages, const ZorBody* iBody, const ZorMathTransformation& iMap,
                   ZorDistancePointOnCell& ioSite);
