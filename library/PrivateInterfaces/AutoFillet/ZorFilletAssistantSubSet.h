#pragma once

#include <array>

#include "AutoFillet/ZorQelFilletAssistantGroup.h"
#include "persistent/ZorTopOracle.h"

// In which order lists of groups are rounded: those first that have most to do with others, then those with most planes and most
// convex links. What counts last makes the order certain.
class ZorBrindleTested ZorFilletAssistantGroupGrade {
 public:
  using Groups = ZorListPtrZorQelFilletAssistantGroup;
  ZorFilletAssistantGroupGrade(const Groups& iGroups, int iIndex, const ZorBody* iBody);
  int GetIndex() const { return _Criteria.back(); }
  bool IsBefore(const ZorFilletAssistantGroupGrade& iOther) const { return _Criteria > iOther._Criteria; }

  static std::vector<int> FindOrder(const std::vector<Groups>& iLists, const ZorBody* iBody);  // their places, from 0
  static Groups Sort(const Groups& iGroups, const ZorBody* iBody);

 private:
  std::array<int, 8> _Criteria;
};

// A tree that takes a set of groups apart: into parts that hang together through links of one kind, these through links of the
// other kind, and so on. What is coupled stays in one part.
class ZorBrindleTested ZorFilletAssistantSubSet : public ZorTopRibObject {
 public:
  using Groups = ZorListPtrZorQelFilletAssistantGroup;
  using Children = std::vector<std::unique_ptr<ZorFilletAssistantSubSet>>;

  explicit ZorFilletAssistantSubSet(const Groups& iGroups, int iKind = 0) : _Groups(iGroups), _Kind(iKind) {}
  const char* GetClassNameW() const override { return "ZorFilletAssistantSubSet"; }
  const Groups& GetGroups() const { return _Groups; }
  const Children& GetChildren() const { return _Children; }
  void GetLeaves(std::vector<const ZorFilletAssistantSubSet*>& ioLeaves) const;

  void Decompose(int iKind);  // a root, by links of that kind first

 private:
  Children CreateComponents(int iKind) const;
  void Split(int iKind);
  bool IsCoupledOutsideIn(const ZorFilletAssistantSubSet& iParent) const;
  bool IsTopOfChain() const;
  bool Simplify();  // whether it needn't stay together
  // A group that only this part has to do with goes to it, from wherever it was.
  void HangGroups(ZorFilletAssistantSubSet& ioRoot);
  bool IsHanging(const ZorQelFilletAssistantGroup& iGroup) const;
  const ZorFilletAssistantSubSet& FindDeepestWith(ZorQelFilletAssistantGroup* iGroup) const;
  void TakeOut(ZorQelFilletAssistantGroup* iGroup);
  bool PutIn(ZorQelFilletAssistantGroup* iGroup, const ZorFilletAssistantSubSet& iTarget);  // and into all above it
  void PruneEmptyChildren();
  int GetDepth() const;

  Groups _Groups;
  Children _Children;
  int _Kind;  // of the links that hold it together; 0 for a root
};
