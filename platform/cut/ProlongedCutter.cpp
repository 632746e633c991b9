/*
 * Grows a cutter until it can pass a skin: a skin cutter is extended over its borders, a wire is
 * led on from its ends along the skin and joined with the new pieces. A solid, or a cutter that
 * nothing could be added to, gives null.
 */
#include "cut/ProlongedCutter.h"

#include "build/ZorTopBoundary.h"
#include "cut/WireJoin.h"
#include "geodesic/ZorExtrapDirOnShell.h"
#include "offset/ZorSkinExtrapol.h"
#include "topology/ZorTopBuilder.h"

static ZorBody* ProlongSkin(ZorBody* iCutter, ZorBody* iSkin, ZorTopData iTopData) {
  ZorListPtr<ZorEdge> border;
  for (const ZorDomain* shell : iCutter->GetDomains(2, 2))
    for (ZorCell* edge : BoundingOfDomain(shell)) border.Append(static_cast<ZorEdge*>(edge));
  if (border.Size() == 0) return nullptr;
  ZorMathBox both = iSkin->GetBoundingBox();
  both.AddInside(iCutter->GetBoundingBox());
  ZorSkinExtrapol extension(iCutter, &iTopData);
  // The diagonal of the box round both bodies, which no distance between them exceeds: a box of 3
  // by 4 by 12 gives 13.
  extension.Append(border, (both.GetHigh() - both.GetLow()).Norm());
  extension.SetPartialExtrapolationAllowed(1);
  extension.Run();
  // Getting the cutter itself back means that nothing has grown.
  return extension.GetResult() == iCutter ? nullptr : extension.GetResult();
}

static ZorBody* ProlongWire(ZorBody* iCutter, ZorBody* iSkin, ZorTopData iTopData) {
  ZorGeoFactory* const factory = iCutter->GetFactory();
  ZorListPtr<ZorBody> pieces = iCutter;
  std::vector<ZorTemporary<ZorBody>> made;
  for (ZorDomain* domain : iCutter->GetDomains(1, 1)) {
    ZorVertex* ends[2] = {nullptr, nullptr};
    ZorMathVector tangents[2];
    static_cast<ZorWire*>(domain)->GetExtremities(ends[0], ends[1], &tangents[0], &tangents[1]);
    for (const int end : {0, 1}) {
      if (!ends[end]) continue;
      // The tangent at the first end is turned round, so that both lead out of the wire.
      ZorExtrapDirOnShell way(factory, &iTopData, iSkin, ends[end], end == 0 ? -tangents[0] : tangents[1]);
      way.Run();
      // An end that can't go on is passed over; the other may still do so.
      if (!way.GetResult()) continue;
      made.emplace_back(way.GetResult());
      pieces.Append(way.GetResult());
    }
  }
  return made.empty() ? nullptr : ZorJoinWires(pieces, factory->GetResolution(), iTopData);
}

ZorBody* ZorProlongCutter(ZorBody* iCutter, ZorBody* iSkin, const ZorTopData& iTopData) {
  if (iCutter->GetDimension() == 3) return nullptr;
  return iCutter->GetDimension() == 1 ? ProlongWire(iCutter, iSkin, iTopData) : ProlongSkin(iCutter, iSkin, iTopData);
}
