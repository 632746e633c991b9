#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// What stays of bodies that are cut. Parts are what hangs together between the cuts.
struct ZorCutSelection {
  // 1 the side of a cutting skin that its oriented normal points to, or the left of a wire; -1 the other side.
  int Side = 0;
  // Without a side: parts that hold one of the first cells go. When there are second ones, only parts that hold one of those
  // stay.
  ZorListPtr<ZorCell> Removed, Kept;
};

// Null when the cutter misses or nothing stays. The resolution is how far apart the engine may join what it finds; 0: not at all.
ZorPlatformAPI ZorBody* ZorSplitSkin(ZorBody* iSkin, ZorBody* iCutter, const ZorCutSelection& iSelection, double iResolution,
                                     const ZorTopData& iTopData);
// Each of two skins is cut by the other; what stays is one skin, in the first one's sense. A skin that holds none of the chosen
// cells keeps the side that goes on with what stays of the other.
ZorPlatformAPI ZorBody* ZorTrimSkins(ZorBody* iFirst, ZorBody* iSecond, const ZorCutSelection& iSelection, double iResolution,
                                     const ZorTopData& iTopData);

// A skin that is cut, whole. With its faces in the body's order: the side and number of the part that each belongs to.
struct ZorCutSkin {
  ZorBody* Body = nullptr;
  struct Face {
    ZorFace* Cell;
    int Side, Part;
  };
  std::vector<Face> Faces;
  bool IsCut = false;  // the cutter leads through it from border to border, or round
};
ZorPlatformAPI ZorCutSkin ZorCutSkinApart(ZorBody* iSkin, ZorBody* iCutter, double iResolution, const ZorTopData& iTopData);

// Two skins that cut each other, both whole in one body, where they share the common edges. A face that both have in common
// stands in both lists.
struct ZorCutSkins {
  ZorBody* Body = nullptr;
  std::vector<ZorCutSkin::Face> Faces[2];
};
ZorPlatformAPI ZorCutSkins ZorCutSkinsApart(ZorBody* iFirst, ZorBody* iSecond, double iResolution, const ZorTopData& iTopData);
