#pragma once

#include "AutoFillet/ZorFilletAssistantSubSet.h"
#include "persistent/ZorTopOracle.h"

class ZorBrindleTested ZorQelFilletAssistantOperation : public ZorTopFilletAssistantOperation {
 public:
  enum Kind { LoadGroup, AutoFillet, Merge };
  // The count is that of stack entries, or the number of the group.
  ZorQelFilletAssistantOperation(Kind iKind, int iCount, int iId = 0) : _Kind(iKind), _Count(iCount), _Id(iId) {}
  bool IsLoadGroup(int& oGroup) override;
  bool IsAutoFillet(int& oNbEntries, int& oId) override;
  bool IsMerge(int& oNbEntries) override;
  bool IsFallback() override { return _IsFallback; }
  bool IsFinal() override { return _IsFinal; }
  void SetFallback() { _IsFallback = true; }
  void SetFinal() { _IsFinal = true; }

 private:
  Kind _Kind;
  int _Count, _Id;
  bool _IsFallback = false, _IsFinal = false;
};

class ZorBrindleTested ZorQelFilletAssistantOperationSet : public ZorTopFilletAssistantOperationSet {
 public:
  using Operations = ZorQelFilletAssistantGroup::Operations;
  explicit ZorQelFilletAssistantOperationSet(Operations iOperations) : _Operations(std::move(iOperations)) {}
  int GetNbOperations() override { return static_cast<int>(_Operations.size()); }
  ZorTopFilletAssistantOperation* GetOperation(int iPosition) override;

 private:
  Operations _Operations;
};

class ZorBrindleTested ZorQelFilletAssistantGroupSet : public ZorTopFilletAssistantGroupSet {
 public:
  using Groups = ZorListPtrZorQelFilletAssistantGroup;
  void GetGroupFaces(int iGroup, ZorListPtrZorFace& oFaces) override;
  int GetNbGroups() override { return static_cast<int>(_Groups.size()); }

  void Append(std::unique_ptr<ZorQelFilletAssistantGroup> iGroup) { _Groups.push_back(std::move(iGroup)); }
  Groups GetGroups() const;
  // A set where the groups of each part belong to one group, with the links and couplings between these.
  std::unique_ptr<ZorQelFilletAssistantGroupSet> MergeBySubSets(const std::vector<const ZorFilletAssistantSubSet*>& iParts) const;
  // Of a merged set: whether a list of three groups is one shape that should be rounded in one go.
  bool TakesShapeApart(const ZorBody* iBody) const;
  std::unique_ptr<ZorQelFilletAssistantOperationSet> CreateOperationSet(const ZorBody* iBody) const;

 private:
  std::vector<std::unique_ptr<ZorQelFilletAssistantGroup>> _Groups;
};

// Puts groups together that are to be rounded before others, and these again, until there is nothing left to tell apart.
class ZorBrindleTested ZorFilletAssistantGroupSetBuilder : public ZorOracleObject {
 public:
  ZorFilletAssistantGroupSetBuilder(ZorTopOracle* iOracle, const ZorQelFilletAssistantGroupSet& iGroups, const ZorBody* iBody)
      : ZorOracleObject(iOracle), _Groups(iGroups), _Body(iBody) {}
  std::unique_ptr<ZorQelFilletAssistantOperationSet> Run() const;

 private:
  const ZorQelFilletAssistantGroupSet& _Groups;
  const ZorBody* _Body;
};
