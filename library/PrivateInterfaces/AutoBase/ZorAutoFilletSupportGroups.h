#pragma once

#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBasePolyLineSupport;

// Groups of supports that were met together, each support with a tag; tag 0 goes with any. Groups have numbers from 1.
class ZorBrindleTested ZorAutoFilletSupportGroups : public ZorOracleObject {
 public:
  using Supports = ZorListPtr<ZorAutoBasePolyLineSupport>;
  using ZorOracleObject::ZorOracleObject;

  void AddGroup(const Supports& iSupports, const ZorRawCollint& iTags);  // unless there is an equal one
  // The first group that holds all of them, or exactly them; 0 for none.
  int FindGroupIndex(const Supports& iSupports, const ZorRawCollint& iTags, bool iExactly) const;
  bool FindGroup(const Supports& iSupports, const ZorRawCollint& iTags, int& ioSize) const;  // and how many that group has
  int GetNbGroups() const { return static_cast<int>(_Groups.size()); }
  void GetGroup(int iGroup, Supports& oSupports, ZorRawCollint& oTags) const;

 private:
  struct Group {
    Supports Members;
    ZorRawCollint Tags;
  };
  std::vector<Group> _Groups;
};
