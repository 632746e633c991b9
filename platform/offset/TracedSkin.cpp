#include "offset/TracedSkin.h"

#include <cmath>
#include <utility>

#include "offset/SkinTracer.h"

// Where two sides of a wall come to lie on each other, or all but touch, a way that is longer by less than the resolution
// decides.
MovedFacesResult TraceMovedFaces(const ZorBody* iSolid, const FaceMoves& iMoves) {
  FaceMoves longer = iMoves;
  const double farther = 0.99 * iSolid->GetFactory()->GetResolution();
  longer.Offset = [&](const TopoDS_Face& iFace) {
    const double way = iMoves.Offset(iFace);
    return way == 0 ? 0 : way + std::copysign(farther, way);
  };
  MovedFacesResult result;
  for (const FaceMoves* const moves : {&iMoves, &std::as_const(longer)})
    for (const bool roundsCorners : {true, false}) {
      SkinTracer tracer(iSolid, *moves, roundsCorners);
      result = tracer.Run();
      if (!result.Shape.IsNull()) return result;
      if (tracer.IsTooLong()) return result;
      if (!tracer.HasRoundings()) break;
    }
  return result;
}
