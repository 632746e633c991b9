/*
 * Keeps groups of faces as a graph whose links have a kind and can be coupled with each other at a
 * level, and turns groups into operations. A link is owned by the group that created it, and both
 * ends refer to it. When groups are merged, MergeLinks maps each link to one between the owners,
 * and TransferCouplingToMergedLink then carries the couplings over. CreateOperations writes its
 * operations last one first, because the caller reverses the finished list.
 */
#include "AutoFillet/ZorQelFilletAssistantGroup.h"

#include <algorithm>

#include "AutoFillet/ZorQelFilletAssistantGroupSet.h"

using Group = ZorQelFilletAssistantGroup;
using Link = ZorFilletAssistantGroupLink;
using Merged = ZorMergedFilletAssistantGroup;

// For a link from a group to itself this is the group again; null means that iGroup is at neither
// end.
Group* Link::GetOtherGroup(const Group* iGroup) const {
  return iGroup == _First ? _Second : iGroup == _Second ? _First : nullptr;
}

// MergeLinks must have run for all groups before this, since a coupled link without a merged link
// is skipped. Links inside one merged group have none, so couplings with them end here.
void Link::TransferCouplingToMergedLink() const {
  if (!_MergedLink) return;
  for (const Coupling& coupling : _Couplings)
    if (coupling.Link->_MergedLink) _MergedLink->_Couplings.push_back({coupling.Link->_MergedLink, coupling.Level});
}

// A link is inner if its far end is in iGroups too. It is then met from both ends, hence the check
// before appending. iOnly restricts whose links are read, but the far end is still looked up in
// the whole list.
void Link::GetLinksOfGroups(const Groups& iGroups, Links& oInner, const Group* iOnly, Links* oOuter) {
  oInner.Empty();
  if (oOuter) oOuter->Empty();
  for (const Group* const group : iGroups) {
    if (iOnly && group != iOnly) continue;
    for (Link* const link : group->GetLinks()) {
      Links* const links = iGroups.Locate(link->GetOtherGroup(group)) ? &oInner : oOuter;
      if (links && !links->Locate(link)) links->Append(link);
    }
  }
}

// Each coupled link is returned once, with the level of the first coupling that led to it.
std::vector<Link::Coupling> Link::GetCoupledLinks(const Links& iLinks, bool iOnlyOfSameKind) {
  std::vector<Coupling> coupled;
  for (const Link* const link : iLinks)
    for (const Coupling& coupling : link->_Couplings)
      if ((!iOnlyOfSameKind || coupling.Link->_Kind == link->_Kind) &&
          std::ranges::find(coupled, coupling.Link, &Coupling::Link) == coupled.end())
        coupled.push_back(coupling);
  return coupled;
}

bool Link::IsCoupledOutside(const Links& iLinks) {
  return std::ranges::any_of(iLinks, [&](const Link* link) {
    return std::ranges::any_of(link->_Couplings, [&](const Coupling& coupling) { return !iLinks.Locate(coupling.Link); });
  });
}

bool Link::HasAnyCoupledLink(const Links& iLinks) {
  return std::ranges::any_of(iLinks, [](const Link* link) { return !link->_Couplings.empty(); });
}

// Couples each link with every other one at iLevel, in both directions. A level at which some link
// is coupled only within iLinks is replaced: if A and B are coupled at level 1, coupling A, B and
// C at level 2 removes level 1 from them and leaves six entries of level 2.
void Link::CoupleLinks(const Links& iLinks, int iLevel) {
  std::vector<int> superseded;
  for (const Link* const link : iLinks)
    for (const Coupling& coupling : link->_Couplings) {
      const auto staysInside = [&](const Coupling& other) { return other.Level != coupling.Level || iLinks.Locate(other.Link); };
      if (std::ranges::all_of(link->_Couplings, staysInside)) superseded.push_back(coupling.Level);
    }
  // Removal waits until all levels are collected, because the test above reads the same couplings.
  for (Link* const link : iLinks)
    std::erase_if(link->_Couplings,
                  [&](const Coupling& coupling) { return std::ranges::find(superseded, coupling.Level) != superseded.end(); });
  for (Link* const link : iLinks)
    for (Link* const other : iLinks)
      if (other != link && std::ranges::none_of(link->_Couplings, [&](const Coupling& coupling) {
            return coupling.Link == other && coupling.Level == iLevel;
          }))
        link->_Couplings.push_back({other, iLevel});
}

Group::~ZorQelFilletAssistantGroup() = default;
Merged* Group::AsMergedGroup() { return nullptr; }
void Group::Number(int&) {}

// Two groups can have one link per kind, while a link of a group to itself is reused whatever its
// kind.
Link* Group::GetOrCreateLink(Group* iOther, int iKind) {
  for (Link* const link : _Links)
    if (link->GetOtherGroup(this) == iOther && (iOther == this || link->GetKind() == iKind)) return link;
  Link* const link = _OwnLinks.emplace_back(std::make_unique<Link>(this, iOther, iKind)).get();
  _Links.Append(link);
  // A link to itself is already in the list and would otherwise be there twice.
  if (iOther != this) iOther->_Links.Append(link);
  return link;
}

// Kind 0 takes links of all kinds, so a group linked by two kinds appears twice.
Group::Groups Group::GetLinkedGroups(int iKind) const {
  Groups linked;
  for (const Link* const link : _Links)
    if (iKind == 0 || link->GetKind() == iKind) linked.Append(link->GetOtherGroup(this));
  return linked;
}

ZorListPtrZorFace Group::GetFacesOfGroups(const Groups& iGroups) {
  ZorListPtrZorFace faces;
  for (Group* const group : iGroups) {
    ZorListPtrZorFace own;
    group->GetFaces(own);
    faces.Append(own);
  }
  faces.RemoveDuplicates();
  return faces;
}

// Each linked group needs its owner set beforehand. If A and B belong to M and C to N, links A-C
// and B-C of one kind share a single link M-N, while A-B gets none.
void Group::MergeLinks() const {
  for (Link* const link : _Links) {
    Merged *const first = link->GetFirstGroup()->GetOwner(), *const second = link->GetSecondGroup()->GetOwner();
    link->SetMergedLink(first == second ? nullptr : first->GetOrCreateLink(second, link->GetKind()));
  }
}

using Operation = ZorQelFilletAssistantOperation;

// After the reversal the load comes first and the final fillet follows it.
void ZorSupportFilletAssistantGroup::CreateOperations(Operations& ioOperations, bool iIsTop, const ZorBody*) {
  if (iIsTop) ioOperations.emplace_back(std::make_unique<Operation>(Operation::AutoFillet, 1))->SetFinal();
  ioOperations.push_back(std::make_unique<Operation>(Operation::LoadGroup, GetTag()));
}

void Merged::GetFaces(ZorListPtrZorFace& oFaces) {
  oFaces.Empty();
  for (const Groups& list : _Lists) oFaces.Append(GetFacesOfGroups(list));
  oFaces.RemoveDuplicates();
}

// Reserves one number per list before the nested groups get theirs: with the counter at 4 and
// three lists, these are 5 to 7 and nested groups go on from 8. A group that already has numbers
// keeps them, even if several lists reach it.
void Merged::Number(int& ioCounter) {
  if (_FirstNumber != 0) return;
  _FirstNumber = ioCounter + 1;
  ioCounter += static_cast<int>(_Lists.size());
  for (const Groups& list : _Lists)
    for (Group* const group : list) group->Number(ioCounter);
}

// No list is kept that lies wholly within another: A, B is ignored if A, B, C is there, and adding
// A, B, C removes A, B.
void Merged::AddGroupList(const Groups& iGroups) {
  const auto holds = [](const Groups& list, const Groups& other) {
    return std::ranges::all_of(other, [&](Group* group) { return list.Locate(group) > 0; });
  };
  if (std::ranges::any_of(_Lists, [&](const Groups& list) { return holds(list, iGroups); })) return;
  std::erase_if(_Lists, [&](const Groups& list) { return holds(iGroups, list); });
  _Lists.push_back(iGroups);
}

bool Merged::ContainsGroup(Group* iGroup) const {
  return std::ranges::any_of(_Lists, [&](const Groups& list) { return list.Locate(iGroup) > 0; });
}

void Merged::CreateOperations(Operations& ioOperations, bool iIsTop, const ZorBody* iBody) {
  using Grade = ZorFilletAssistantGroupGrade;
  const int count = static_cast<int>(_Lists.size());
  if (count > 1) {
    if (iIsTop) ioOperations.emplace_back(std::make_unique<Operation>(Operation::AutoFillet, 1))->SetFallback();
    ioOperations.push_back(std::make_unique<Operation>(Operation::Merge, count));
  }
  // Reversed here and once more with the finished list, so lists run in graded order. The groups
  // within a list are reversed only once and run from the last grade to the first.
  std::vector<int> order = Grade::FindOrder(_Lists, iBody);
  std::ranges::reverse(order);
  for (const int place : order) {
    const Groups& list = _Lists[static_cast<std::size_t>(place)];
    // A list of one group needs no fillet of its own and passes on what its member yields. The id
    // uses the place in _Lists, not the graded order, and so matches Number.
    if (list.Size() > 1) {
      ioOperations.push_back(std::make_unique<Operation>(Operation::AutoFillet, list.Size(), _FirstNumber + place));
      if (iIsTop && count == 1) ioOperations.back()->SetFinal();
    }
    for (Group* const group : Grade::Sort(list, iBody)) group->CreateOperations(ioOperations, false, iBody);
  }
}
