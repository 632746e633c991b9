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
  ZorTemporary<ZorBody> Body;  // null when nothing was found
  ZorListPtrZorBody Missed;    // points that it doesn't pass
  bool CrossesSharpEdge = false;
  bool IsWhole() const { return Body && Body->GetNumberOfDomains() == 1 && Missed.Size() == 0; }
};
// A wire through points laid on a support: the way that passes the first point, and others for points that it doesn't reach.
ZorProjectedSpline ZorProjectSpline(const ZorTopData& iTopData, ZorBody* iSpline, std::span<const ZorHandle<ZorBody>> iPoints,
                                    ZorBody* iSupport);
// What it was before: of all sheets of the projection those that pass points, as few as possible for each point. With
// `iKeepsConnections` also those that join two of them.
ZorProjectedSpline ZorProjectSplineInPieces(const ZorTopData& iTopData, ZorBody* iSpline,
                                            std::span<const ZorHandle<ZorBody>> iPoints, ZorBody* iSupport,
                                            bool iKeepsConnections);

// New wires, each edge from the support's cells below. Lone ends carry 1 for a start and 2 for an end; they come from the support
// too when asked or when there are several wires.
void ZorReportSplineOnSupport(const ZorBody* iSpline, const ZorBody* iSupport, bool iTellsBelowEnds,
                              ZorQelJournalList* ioJournal);
