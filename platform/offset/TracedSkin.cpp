#include "offset/TracedSkin.h"

#include <cmath>
#include <span>

#include "offset/SkinTracer.h"

// Where two sides of a wall come to lie on each other, or all but touch, a way that is longer by less than the resolution
// decides.
MovedFacesResult TraceMovedFaces(const ZorBody* iSolid, const FaceMoves& iMoves, bool iIsRounded) {
  FaceMoves longer = iMoves;
  const double farther = 0.99 * iSolid->GetFactory()->GetResolution();
  longer.Offset = [&](const TopoDS_Face& iFace) {
    const double way = iMoves.Offset(iFace);
    return way == 0 ? 0 : way + std::copysign(farther, way);
  };
  using RoundCorners = SkinTracer::RoundCorners;
  struct Try {
    const FaceMoves& Moves;
    RoundCorners Round;
    double Detail;
  };
  const Try mitred[] = {{iMoves, RoundCorners::Sharp, 1},
                        {iMoves, RoundCorners::None, 1},
                        {longer, RoundCorners::Sharp, 1},
                        {longer, RoundCorners::None, 1}},
            rounded[] = {{iMoves, RoundCorners::All, 0.5}, {iMoves, RoundCorners::All, 1}, {longer, RoundCorners::All, 1}};
  MovedFacesResult result;
  for (const auto& [moves, round, detail] : iIsRounded ? std::span<const Try>(rounded) : std::span<const Try>(mitred)) {
    SkinTracer tracer(iSolid, moves, round, detail);
    if (round != RoundCorners::None && !tracer.HasRoundings()) continue;
    result = tracer.Run();
    if (!result.Shape.IsNull() || tracer.IsTooLong()) break;
  }
  return result;
}
