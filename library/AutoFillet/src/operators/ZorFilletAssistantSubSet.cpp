/*
 * Ranks lists of groups and breaks a set of linked groups into a tree of subsets. Decompose splits
 * the set into connected parts by alternating link kind, dissolves parts that no coupling ties to
 * the rest, moves loosely attached groups to the part they hang on, and removes parts left empty.
 * The leaves of the tree are what a caller merges. Grades are computed from links, couplings and
 * faces, and give the order in which lists or groups are handled.
 */
#include "AutoFillet/ZorFilletAssistantSubSet.h"

#include <algorithm>

#include "geometry/ZorSurface.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopTools.h"

using Grade = ZorFilletAssistantGroupGrade;
using Group = ZorQelFilletAssistantGroup;
using Groups = ZorListPtrZorQelFilletAssistantGroup;
using Link = ZorFilletAssistantGroupLink;
using Links = ZorListPtrZorFilletAssistantGroupLink;
using SubSet = ZorFilletAssistantSubSet;

// Whole numbers keep the share comparable with the other criteria: 1 of 3 gives 3333, and an empty
// list gives 0.
static int PerTenThousand(std::ptrdiff_t iPart, int iAll) { return iAll == 0 ? 0 : static_cast<int>(iPart * 10000 / iAll); }

Grade::ZorFilletAssistantGroupGrade(const Groups& iGroups, int iIndex, const ZorBody* iBody) {
  Links inner;
  Link::GetLinksOfGroups(iGroups, inner);
  const std::vector<Link::Coupling> coupled = Link::GetCoupledLinks(inner);
  Groups outer;
  for (const Link::Coupling& coupling : coupled) {
    outer.Append(coupling.Link->GetFirstGroup());
    outer.Append(coupling.Link->GetSecondGroup());
  }
  // Both ends of each coupled link were collected, so the groups of the list itself have to go
  // before the outside ones are counted.
  outer.Remove(iGroups);
  outer.RemoveDuplicates();

  const ZorListPtrZorFace faces = Group::GetFacesOfGroups(iGroups);
  const auto isPlanar = [](const ZorFace* face) { return face->GetSurface()->GetBaseSurface()->IsATypeOf(ZorType::Plane) != 0; };
  const auto isConvex = [](const Link* link) { return link->GetKind() == 1; };

  // Positions count from the first cell of the face's shell: if that has index 10, a face with
  // index 14 is at position 5. In lowest, 0 means that no position was found yet; without a body
  // both values stay 0.
  int highest = 0, lowest = 0;
  for (const ZorFace* const face : iBody ? faces : ZorListPtrZorFace()) {
    const ZorShell* const shell = ZorTopTools::GetShell(iBody, face);
    if (!shell) continue;
    const ZorBodyTable& table = iBody->GetTable();
    const int position = table.IndexOf(face) - table.IndexOf(shell->GetCell(1)) + 1;
    highest = std::max(highest, position);
    lowest = lowest == 0 ? position : std::min(lowest, position);
  }
  _Criteria = {outer.Size(),
               PerTenThousand(std::ranges::count_if(faces, isPlanar), faces.Size()),
               PerTenThousand(std::ranges::count_if(inner, isConvex), inner.Size()),
               static_cast<int>(coupled.size()),
               faces.Size(),
               highest,
               lowest,
               iIndex};
}

// Returns places counted from 0, best first: if the third of three lists ranks first and the
// others keep their order, the result is 2, 0, 1.
std::vector<int> Grade::FindOrder(const std::vector<Groups>& iLists, const ZorBody* iBody) {
  std::vector<Grade> grades;
  for (const Groups& list : iLists) grades.emplace_back(list, static_cast<int>(grades.size()), iBody);
  std::ranges::sort(grades, [](const Grade& first, const Grade& second) { return first.IsBefore(second); });
  std::vector<int> order;
  for (const Grade& grade : grades) order.push_back(grade.GetIndex());
  return order;
}

Groups Grade::Sort(const Groups& iGroups, const ZorBody* iBody) {
  Groups sorted;
  // Each group is graded as a list of its own. Places count from 0 but the list from 1, hence the
  // + 1.
  for (const int place : FindOrder(std::vector<Groups>(iGroups.begin(), iGroups.end()), iBody)) sorted.Append(iGroups[place + 1]);
  return sorted;
}

// A subset without children is its own leaf, so a set that could not be split yields itself.
void SubSet::GetLeaves(std::vector<const SubSet*>& ioLeaves) const {
  if (_Children.empty()) ioLeaves.push_back(this);
  for (const auto& child : _Children) child->GetLeaves(ioLeaves);
}

// Finds the parts connected by links of iKind. A group without such a link to another group in
// here is left out, so the children need not cover all groups: with links A-B and B-C and a lone
// D, the only part is A, B, C.
SubSet::Children SubSet::CreateComponents(int iKind) const {
  Children components;
  Groups visited;
  for (Group* const start : _Groups) {
    if (visited.Locate(start)) continue;
    Groups component(start);
    // The component grows while it is read, so its size must be asked for on each turn; this is
    // what reaches groups several links away.
    for (int i = 1; i <= component.Size(); i++)
      for (Group* const linked : component[i]->GetLinkedGroups(iKind))
        if (_Groups.Locate(linked) && !component.Locate(linked)) component.Append(linked);
    visited.Append(component);
    if (component.Size() > 1) components.push_back(std::make_unique<SubSet>(component, iKind));
  }
  return components;
}

// A link of the same kind that is coupled to one in here, leads out of here.
bool SubSet::IsCoupledOutsideIn(const SubSet& iParent) const {
  // Only groups of iParent that are missing here count as outside; a coupling that leads beyond
  // iParent does not matter.
  Links inner;
  Link::GetLinksOfGroups(_Groups, inner);
  return std::ranges::any_of(Link::GetCoupledLinks(inner, true), [&](const Link::Coupling& coupling) {
    return std::ranges::any_of(std::array{coupling.Link->GetFirstGroup(), coupling.Link->GetSecondGroup()},
                               [&](Group* group) { return iParent._Groups.Locate(group) && !_Groups.Locate(group); });
  });
}

void SubSet::Split(int iKind) {
  _Children = CreateComponents(iKind);
  // Below a subset of kind 0 a child may hold all groups. Further down such a child is dropped, so
  // each level is smaller than the one above and the recursion ends.
  std::erase_if(_Children, [&](const auto& child) {
    return child->IsCoupledOutsideIn(*this) || (_Kind != 0 && child->_Groups.Size() == _Groups.Size());
  });
  for (const auto& child : _Children) child->Split(-iKind);
}

// The steps depend on their order. Groups are hung on the simplified tree, and empty subsets are
// pruned last because HangGroups still walks over them while it moves groups.
void SubSet::Decompose(int iKind) {
  Split(iKind);
  Simplify();
  HangGroups(*this);
  PruneEmptyChildren();
}

// Works from the bottom up and returns true if this subset can be dissolved: its inner links are
// coupled only among themselves and the links leaving it have no couplings. The caller then puts
// its children in its place, or nothing if it has none. Decompose ignores the answer for the root,
// which stays.
bool SubSet::Simplify() {
  Children kept, parts;
  for (auto& child : _Children) {
    if (!child->Simplify())
      kept.push_back(std::move(child));
    else
      std::ranges::move(child->_Children, std::back_inserter(parts));
  }
  std::ranges::move(parts, std::back_inserter(kept));
  _Children = std::move(kept);
  Links inner, outer;
  Link::GetLinksOfGroups(_Groups, inner, nullptr, &outer);
  return !Link::IsCoupledOutside(inner) && !Link::HasAnyCoupledLink(outer);
}

bool SubSet::IsTopOfChain() const { return _Children.empty() || (_Children.size() == 1 && _Children[0]->IsTopOfChain()); }

// A group hangs here if each of its links has this subset's kind, is uncoupled and ends in this
// subset.
bool SubSet::IsHanging(const Group& iGroup) const {
  return std::ranges::all_of(iGroup.GetLinks(), [&](const Link* link) {
    return link->GetKind() == _Kind && link->GetCouplings().empty() && _Groups.Locate(link->GetOtherGroup(&iGroup));
  });
}

const SubSet& SubSet::FindDeepestWith(Group* iGroup) const {
  const auto child = std::ranges::find_if(_Children, [&](const auto& one) { return one->_Groups.Locate(iGroup) != 0; });
  return child == _Children.end() ? *this : (*child)->FindDeepestWith(iGroup);
}

static std::string NameOf(const SubSet& iPart) {
  return std::string(iPart.GetClassNameW()) + "@" + std::to_string(iPart.GetTag()) + "_";
}

void SubSet::HangGroups(SubSet& ioRoot) {
  // A subset takes groups in only if it has a kind, more than one group, and no branching below
  // its children.
  if (_Kind != 0 && _Groups.Size() > 1 &&
      std::ranges::all_of(_Children, [](const auto& child) { return child->IsTopOfChain(); })) {
    Groups candidates;
    for (const Group* const group : _Groups) candidates.Append(group->GetLinkedGroups(_Kind));
    candidates.Remove(_Groups);
    candidates.Intersect(ioRoot._Groups);
    candidates.RemoveDuplicates();
    // Candidates are tested against the groups as they were at the start, so one that was just
    // hung here cannot make the next one fit.
    const Groups before = _Groups;
    for (Group* const group : candidates) {
      if (!SubSet(before, _Kind).IsHanging(*group)) continue;
      const ZorListPtrZorFace faces = group->AsMergedGroup() ? ZorListPtrZorFace() : Group::GetFacesOfGroups(group);
      ZorQelOutput::GetOut() << "Hanging group: " << group->GetTag()
                             << " Tag: " << (faces.Size() > 0 ? faces[1]->GetPersistentTag() : 0) << " ("
                             << NameOf(ioRoot.FindDeepestWith(group)) << ") with SubSet: " << NameOf(*this) << "\n";
      // The group leaves the whole tree before it is put in along the path from the root to this
      // subset, so it does not stay in a second branch.
      ioRoot.TakeOut(group);
      ioRoot.PutIn(group, *this);
    }
  }
  std::vector<SubSet*> deepestFirst;
  for (const auto& child : _Children) deepestFirst.push_back(child.get());
  // Deeper children choose their groups first. Pointers are sorted instead of _Children, which
  // leaves the tree's own order as it is.
  std::ranges::stable_sort(deepestFirst, std::greater(), &SubSet::GetDepth);
  for (SubSet* const child : deepestFirst) child->HangGroups(ioRoot);
}

void SubSet::TakeOut(Group* iGroup) {
  _Groups.Remove(iGroup);
  for (const auto& child : _Children) child->TakeOut(iGroup);
}

// Returns whether iTarget, compared by address, lies in this branch. Only subsets on the way to it
// receive the group, so each parent keeps holding what its child holds.
bool SubSet::PutIn(Group* iGroup, const SubSet& iTarget) {
  const bool isHere =
      this == &iTarget || std::ranges::any_of(_Children, [&](const auto& child) { return child->PutIn(iGroup, iTarget); });
  if (isHere) _Groups.Append(iGroup);
  return isHere;
}

void SubSet::PruneEmptyChildren() {
  for (const auto& child : _Children) child->PruneEmptyChildren();
  std::erase_if(_Children, [](const auto& child) { return child->_Groups.Size() == 0; });
}

// A part that holds all of what it is part of adds nothing.
int SubSet::GetDepth() const {
  // Sizes 5, 5 and 3 from top to bottom give a depth of 1, since only the last step gets smaller.
  int depth = 0;
  for (const auto& child : _Children)
    depth = std::max(depth, child->GetDepth() + (child->_Groups.Size() == _Groups.Size() ? 0 : 1));
  return depth;
}
