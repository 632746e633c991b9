#pragma once

#include <span>
#include <vector>

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// The faces of a support, when they all lie on one surface: points and tangents can then be tested before anything is built.
struct ZorSplineSupport {
  explicit ZorSplineSupport(const ZorBody* iSupport);
  double GetDistance(const ZorMathPoint& iPoint, ZorSurParam& oFoot) const;

  ZorSurface* Surface = nullptr;  // null: several, or none
  ZorSurLimits Limits;            // of all faces
};

struct ZorProjectedSpline {
  ZorTemporary<ZorBody> Body;    // null when nothing was found
  std::vector<ZorBody*> Missed;  // points that it doesn't pass
  bool CrossesSharpEdge = false;
};
// A wire through points laid on a support: the way that passes the first point, and others for points that it doesn't reach.
ZorProjectedSpline ZorProjectSpline(const ZorTopData& iTopData, ZorBody* iSpline, std::span<ZorBody* const> iPoints,
                                    ZorBody* iSupport);

// New wires, each edge and lone end from the support's cells below. Ends carry 1 for a start and 2 for an end.
void ZorReportSplineOnSupport(const ZorBody* iSpline, const ZorBody* iSupport, ZorQelJournalList* ioJournal);
