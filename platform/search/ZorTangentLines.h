#pragma once

#include "geometry/ZorCurve.h"
#include "math/ZorMathPlane.h"

// Where a straight line touches two curves of a plane.
struct ZorTangentLine {
  ZorCrvParam First, Second;
};

// Every line tangent to both curves between their limits, ends included, in the order of the contacts on the first curve, then on
// the second. A straight stretch touches no line but its own and answers none. Curves that touch each other share a tangent
// there: such a line of length zero is answered too.
ZorPlatformAPI std::vector<ZorTangentLine> ZorFindTangentLines(const ZorCurve* iFirst, const ZorCrvLimits& iFirstLimits,
                                                               const ZorCurve* iSecond, const ZorCrvLimits& iSecondLimits,
                                                               const ZorMathPlane& iPlane);

// The contacts, in order, of every line through the point that is tangent to the curve. Of a straight stretch in line with the
// point one end is answered: it touches there all along.
ZorPlatformAPI std::vector<ZorCrvParam> ZorFindTangentLines(const ZorMathPoint& iPoint, const ZorCurve* iCurve,
                                                            const ZorCrvLimits& iLimits, const ZorMathPlane& iPlane);
