#pragma once

#include <functional>
#include <initializer_list>

#include "math/ZorMathPoint.h"
#include "system/ZorError.h"

class ZorBody;
class ZorGeoFactory;

// What operators do where callers reach them.

// Runs what callers reach without ZorQelOperator::Run. They know no other errors than ours: what else is raised becomes a
// TopologicalOperatorsInternalError, or a ZorQelNoMoreMemoryError.
ZorPlatformAPI int ZorCallOperator(const std::function<int()>& iRun);

// Whether numbers can be lengths or places in the model: they are numbers, and none is longer than its large length. Without a
// factory the usual model size counts. Angles and ratios of this world are no larger either.
ZorPlatformAPI bool ZorIsWithinModel(const ZorGeoFactory* iFactory, std::initializer_list<double> iValues);
ZorPlatformAPI bool ZorIsWithinModel(const ZorGeoFactory* iFactory, const ZorMathVector& iVector);
ZorPlatformAPI bool ZorIsWithinModel(const ZorGeoFactory* iFactory, const ZorMathPoint& iPoint);
// Raises the error unless they can.
ZorPlatformAPI void ZorRequireWithinModel(const ZorGeoFactory* iFactory, std::initializer_list<double> iValues,
                                          const ZorRaisedError& iError);

// Raises the error with the figures that it speaks of.
[[noreturn]] ZorPlatformAPI void ZorRaiseWithFigures(const ZorRaisedError& iError, std::initializer_list<double> iFigures);

// Raises TopOpInNull when one of the bodies has been removed, for operators that measure what is in the model now.
ZorPlatformAPI void ZorRequireInModel(std::initializer_list<const ZorBody*> iBodies);
