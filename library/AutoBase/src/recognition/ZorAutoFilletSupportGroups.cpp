/*
 * Keeps groups of supports, each with a list of tags parallel to its members, and finds a group
 * again by its members in whatever order they come. It also picks the fillet radius by convexity.
 * Groups are numbered from 1, and 0 means none.
 */
#include "AutoBase/ZorAutoFilletSupportGroups.h"

#include "AutoBase/ZorAutoFilletRadiiSpecification.h"

// Without both faces, or with a convexity other than 1 or -1, this is reported and gives 0.
double ZorAutoFilletRadiiSpecification::GetRadius(const ZorFace* iFirst, const ZorFace* iSecond, int iConvexity) const {
  if (iFirst && iSecond && iConvexity == 1) return _ConvexRadius;
  if (iFirst && iSecond && iConvexity == -1) return _ConcaveRadius;
  ZorQelnull();
  return 0;
}

void ZorAutoFilletSupportGroups::AddGroup(const Supports& iSupports, const ZorRawCollint& iTags) {
  if (!FindGroupIndex(iSupports, iTags, true)) _Groups.push_back({iSupports, iTags});
}

// Tag 0 fits any other tag. Asking for A, B with tags 0, 2 finds the group B, A, C with tags 2, 1,
// 5, since both fit, but not with iExactly, as the sizes 3 and 2 differ. The first fitting group
// wins.
int ZorAutoFilletSupportGroups::FindGroupIndex(const Supports& iSupports, const ZorRawCollint& iTags, bool iExactly) const {
  for (int number = 1; number <= GetNbGroups(); number++) {
    const Group& group = _Groups[static_cast<std::size_t>(number) - 1];
    const int size = group.Members.Size();
    if (iExactly ? size != iSupports.Size() : size < iSupports.Size()) continue;
    int count = 0;
    for (int i = 1; i <= size; i++) {
      const int asked = iSupports.Locate(group.Members[i]);
      if (asked && (iTags[asked] == 0 || group.Tags[i] == 0 || iTags[asked] == group.Tags[i])) count++;
    }
    if (count == iSupports.Size()) return number;
  }
  return 0;
}

// ioSize stays untouched when nothing is found.
bool ZorAutoFilletSupportGroups::FindGroup(const Supports& iSupports, const ZorRawCollint& iTags, int& ioSize) const {
  const int found = FindGroupIndex(iSupports, iTags, false);
  if (found) ioSize = _Groups[static_cast<std::size_t>(found) - 1].Members.Size();
  return found != 0;
}

void ZorAutoFilletSupportGroups::GetGroup(int iGroup, Supports& oSupports, ZorRawCollint& oTags) const {
  oSupports.Empty();
  oTags.Empty();
  if (iGroup < 1 || iGroup > GetNbGroups()) return;
  oSupports = _Groups[static_cast<std::size_t>(iGroup) - 1].Members;
  oTags = _Groups[static_cast<std::size_t>(iGroup) - 1].Tags;
}
