/*
 * Decides whether a face can take an offset, by comparing it with the thresholds that ZorMaxOffset
 * finds, either over a box of parameters or along the pcurve of one edge. Both ways fold the
 * offset, the caller's sign and the surface's orientation into one signed number, and its sign
 * picks the threshold that counts. Run also leaves the largest offset it found in _MaxOffset.
 */
#include "ZorRegulCheck.h"

#include <cmath>

#include "geometry/ZorPointedSurface.h"
#include "math/ZorMathConstants.h"
#include "offset/ZorMaxOffset.h"
#include "stream/ZorQelVersionLevel.h"

ZorRegulCheck::Answer ZorRegulCheck::Run(const ZorFace* iFace, int iSign, double iOffset, const ZorSurLimits& iBox) {
  if (!iFace) ZorRaiseQelnull();
  short orientation = 1;
  ZorSurface* const surface = iFace->GetSurface(&orientation);
  ZorSurLimits box = !iBox.IsEmpty()                                                           ? iBox
                     : _Context.HasReached(ZorQelVersionLevel_Regul_FacesAdj_MaxOffsetOnBoxUV) ? *iFace->GetLimits()
                                                                                               : surface->GetLimits();
  // ZorIsPointedSurface gets box itself, so the search takes a copy made before it. A Pointed
  // answer leaves _MaxOffset as an earlier run set it.
  const ZorSurLimits whole = box;
  if (ZorIsPointedSurface(_Context.Configuration, surface, box, ZorGetTolerance(_Context.Factory).Length())) return Pointed;
  ZorMaxOffset search(_Context.Factory, _Context.Configuration, surface, whole);
  search.Run();
  const double offset = iOffset * iSign * orientation;
  const ZorMaxOffset::Threshold& threshold = offset > 0 ? search.GetPositiveThreshold() : search.GetNegativeThreshold();
  // A kind other than None or Finite counts as 0, which refuses even an offset of 0. A threshold
  // of -3 gives 3, and an offset of -3 is then impossible, because the comparison is strict.
  _MaxOffset = threshold.Kind == ZorMaxOffset::None     ? ZorMathInfinite
               : threshold.Kind == ZorMaxOffset::Finite ? std::abs(threshold.Offset)
                                                        : 0;
  return std::abs(offset) < _MaxOffset ? Possible : Impossible;
}

bool ZorRegulCheck::IsPossibleAt(const ZorEdge* iEdge, const ZorFace* iFace, int iSign, double iOffset) const {
  const ZorPCurve* const curve = iEdge->GetPCurve(iFace);
  if (!curve) return false;
  short orientation = 1;
  ZorSurface* const surface = iFace->GetSurface(&orientation);
  const double offset = iOffset * iSign * orientation;
  ZorMaxOffset::Type types[] = {ZorMaxOffset::Unknown, ZorMaxOffset::Unknown};
  double thresholds[] = {0, 0};
  try {
    const ZorCrvLimits limits = iEdge->GetLimits();
    // The edge's limits belong to its own curve and must be converted before they can bound the
    // pcurve.
    const ZorCrvLimits range(iEdge->GetEdgeCurve()->Convert(limits.GetLow(), curve),
                             iEdge->GetEdgeCurve()->Convert(limits.GetHigh(), curve));
    ZorMaxOffset(_Context.Factory, _Context.Configuration, surface, surface->GetLimits())
        .RunWithGuidePCurve(curve, range, offset > 0 ? 2 : 1, types[0], types[1], thresholds[0], thresholds[1]);
  } catch (const ZorXHContext&) {
    return false;
  }
  // Index 0 holds the result for positive offsets, 1 that for the others. A type still Unknown
  // refuses the offset.
  const int side = offset > 0 ? 0 : 1;
  return types[side] == ZorMaxOffset::None ||
         (types[side] == ZorMaxOffset::Finite && std::abs(offset) < std::abs(thresholds[side]));
}
