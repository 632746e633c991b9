#pragma once

#include <memory>
#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "ZorTopFilletAssistant.h"

class ZorFilletAssistantGroupLink;
class ZorMergedFilletAssistantGroup;
class ZorQelFilletAssistantGroup;
class ZorQelFilletAssistantOperation;
using ZorListPtrZorQelFilletAssistantGroup = ZorListPtr<ZorQelFilletAssistantGroup>;
using ZorListPtrZorFilletAssistantGroupLink = ZorListPtr<ZorFilletAssistantGroupLink>;

// What lies between two groups: convex edges, kind 1, or concave ones, -1. In questions kind 0 stands for both. Links that have
// to be rounded together are coupled, each coupling with a level.
class ZorBrindleTested ZorFilletAssistantGroupLink {
 public:
  using Groups = ZorListPtrZorQelFilletAssistantGroup;
  using Links = ZorListPtrZorFilletAssistantGroupLink;
  struct Coupling {
    ZorFilletAssistantGroupLink* Link;
    int Level;
  };

  ZorFilletAssistantGroupLink(ZorQelFilletAssistantGroup* iFirst, ZorQelFilletAssistantGroup* iSecond, int iKind)
      : _First(iFirst), _Second(iSecond), _Kind(iKind) {}
  int GetKind() const { return _Kind; }
  ZorQelFilletAssistantGroup* GetFirstGroup() const { return _First; }
  ZorQelFilletAssistantGroup* GetSecondGroup() const { return _Second; }
  ZorQelFilletAssistantGroup* GetOtherGroup(const ZorQelFilletAssistantGroup* iGroup) const;  // null for a stranger
  const std::vector<Coupling>& GetCouplings() const { return _Couplings; }

  // The link between the groups that have taken the two over; null when that is one and the same.
  void SetMergedLink(ZorFilletAssistantGroupLink* iLink) { _MergedLink = iLink; }
  void TransferCouplingToMergedLink() const;

  // Each link once. Inner ones join two of the groups; with an only group, they belong to that one.
  static void GetLinksOfGroups(const Groups& iGroups, Links& oInner, const ZorQelFilletAssistantGroup* iOnly = nullptr,
                               Links* oOuter = nullptr);
  static std::vector<Coupling> GetCoupledLinks(const Links& iLinks, bool iOnlyOfSameKind = false);  // each link once
  static bool IsCoupledOutside(const Links& iLinks);
  static bool HasAnyCoupledLink(const Links& iLinks);
  // Each to each other. Older couplings that stay among these links go.
  static void CoupleLinks(const Links& iLinks, int iLevel);

 private:
  ZorQelFilletAssistantGroup *_First, *_Second;
  int _Kind;
  std::vector<Coupling> _Couplings;
  ZorFilletAssistantGroupLink* _MergedLink = nullptr;
};

// A group with its links. A set of groups is deleted as a whole, and the links with it.
class ZorBrindleTested ZorQelFilletAssistantGroup : public ZorTopFilletAssistantGroup {
 public:
  using Groups = ZorListPtrZorQelFilletAssistantGroup;
  using Operations = std::vector<std::unique_ptr<ZorQelFilletAssistantOperation>>;

  explicit ZorQelFilletAssistantGroup(int iTag) : _Tag(iTag) {}
  ZorQelFilletAssistantGroup(const ZorQelFilletAssistantGroup&) = delete;
  ZorQelFilletAssistantGroup& operator=(const ZorQelFilletAssistantGroup&) = delete;
  ~ZorQelFilletAssistantGroup() override;
  int GetTag() override { return _Tag; }
  virtual ZorMergedFilletAssistantGroup* AsMergedGroup();
  virtual void Number(int& ioCounter);  // gives the lists of merged groups their numbers
  // Appends, last step first, what lays this group on the stack as one entry. The top one is all that there is.
  virtual void CreateOperations(Operations& ioOperations, bool iIsTop, const ZorBody* iBody) = 0;

  void SetTag(int iTag) { _Tag = iTag; }
  ZorMergedFilletAssistantGroup* GetOwner() const { return _Owner; }  // that has taken it over
  void SetOwner(ZorMergedFilletAssistantGroup* iOwner) { _Owner = iOwner; }

  ZorFilletAssistantGroupLink* GetOrCreateLink(ZorQelFilletAssistantGroup* iOther, int iKind);
  const ZorListPtrZorFilletAssistantGroupLink& GetLinks() const { return _Links; }
  ZorListPtrZorQelFilletAssistantGroup GetLinkedGroups(int iKind) const;
  // Each face once.
  static ZorListPtrZorFace GetFacesOfGroups(const Groups& iGroups);
  void MergeLinks() const;  // of groups that all have an owner

 private:
  int _Tag;
  ZorListPtrZorFilletAssistantGroupLink _Links;
  std::vector<std::unique_ptr<ZorFilletAssistantGroupLink>> _OwnLinks;  // those that were asked for here
  ZorMergedFilletAssistantGroup* _Owner = nullptr;
};

// The faces of one smooth region.
class ZorBrindleTested ZorSupportFilletAssistantGroup : public ZorQelFilletAssistantGroup {
 public:
  ZorSupportFilletAssistantGroup(int iTag, const ZorListPtrZorFace& iFaces) : ZorQelFilletAssistantGroup(iTag), _Faces(iFaces) {}
  void GetFaces(ZorListPtrZorFace& oFaces) override { oFaces = _Faces; }
  void CreateOperations(Operations& ioOperations, bool iIsTop, const ZorBody* iBody) override;

 private:
  ZorListPtrZorFace _Faces;
};

// Lists of groups, each of which is rounded on its own. None of them holds another one.
class ZorBrindleTested ZorMergedFilletAssistantGroup : public ZorQelFilletAssistantGroup {
 public:
  explicit ZorMergedFilletAssistantGroup(const Groups& iGroups) : ZorQelFilletAssistantGroup(0), _Lists{iGroups} {}
  void GetFaces(ZorListPtrZorFace& oFaces) override;
  ZorMergedFilletAssistantGroup* AsMergedGroup() override { return this; }
  void Number(int& ioCounter) override;
  void CreateOperations(Operations& ioOperations, bool iIsTop, const ZorBody* iBody) override;

  void AddGroupList(const Groups& iGroups);
  bool ContainsGroup(ZorQelFilletAssistantGroup* iGroup) const;
  const std::vector<Groups>& GetGroupLists() const { return _Lists; }

 private:
  std::vector<Groups> _Lists;
  int _FirstNumber = 0;  // of its lists, which count on from there
};
