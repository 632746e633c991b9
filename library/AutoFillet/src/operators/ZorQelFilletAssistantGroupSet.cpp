/*
 * Plans the order in which groups are loaded, filleted and merged. Run decomposes the current
 * groups twice, starting from each link kind, and MergeBySubSets joins the leaves into a smaller
 * set of merged groups. This repeats until a round finds nothing to split, changes nothing or is
 * rejected. CreateOperationSet then numbers the last accepted set and writes its operations in
 * reverse before turning them round.
 */
#include "AutoFillet/ZorQelFilletAssistantGroupSet.h"

#include <algorithm>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "search/ZorTopPropagationFace.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorError.h"
#include "topology/ZorBody.h"

using Group = ZorQelFilletAssistantGroup;
using Groups = ZorListPtrZorQelFilletAssistantGroup;
using GroupSet = ZorQelFilletAssistantGroupSet;
using Link = ZorFilletAssistantGroupLink;
using Merged = ZorMergedFilletAssistantGroup;
using Operation = ZorQelFilletAssistantOperation;
using SubSet = ZorFilletAssistantSubSet;

// The output is written even if the answer is false, so it means a group only when this returns
// true. The two queries below behave likewise.
bool Operation::IsLoadGroup(int& oGroup) {
  oGroup = _Count;
  return _Kind == LoadGroup;
}
bool Operation::IsAutoFillet(int& oNbEntries, int& oId) {
  oNbEntries = _Count;
  oId = _Id;
  return _Kind == AutoFillet;
}
bool Operation::IsMerge(int& oNbEntries) {
  oNbEntries = _Count;
  return _Kind == Merge;
}

ZorTopFilletAssistantOperation* ZorQelFilletAssistantOperationSet::GetOperation(int iPosition) {
  // Positions count from 1; one out of range is reported and gives null.
  if (iPosition >= 1 && iPosition <= GetNbOperations()) return _Operations[static_cast<std::size_t>(iPosition) - 1].get();
  ZorQelnull();
  return nullptr;
}

void GroupSet::GetGroupFaces(int iGroup, ZorListPtrZorFace& oFaces) {
  oFaces.Empty();
  iGroup >= 1 && iGroup <= GetNbGroups() ? _Groups[static_cast<std::size_t>(iGroup) - 1]->GetFaces(oFaces) : ZorQelnull();
}

Groups GroupSet::GetGroups() const {
  Groups groups;
  for (const auto& group : _Groups) groups.Append(group.get());
  return groups;
}

// Parts that share a group end in one merged group but stay separate lists in it. With parts A-B,
// C-D and B-C, the third touches both earlier ones: the first takes over B-C and C-D, and the
// second is removed. Groups that no part holds become merged groups of one.
std::unique_ptr<GroupSet> GroupSet::MergeBySubSets(const std::vector<const SubSet*>& iParts) const {
  std::vector<std::unique_ptr<Merged>> merged;
  for (const SubSet* const part : iParts) {
    std::vector<Merged*> touched;  // in the order of the part's groups; the first one takes the others over
    for (Group* const group : part->GetGroups())
      for (const auto& known : merged)
        if (known->ContainsGroup(group) && std::ranges::find(touched, known.get()) == touched.end())
          touched.push_back(known.get());
    if (touched.empty()) {
      merged.push_back(std::make_unique<Merged>(part->GetGroups()));
      continue;
    }
    touched[0]->AddGroupList(part->GetGroups());
    for (std::size_t i = 1; i < touched.size(); ++i) {
      for (const Groups& list : touched[i]->GetGroupLists()) touched[0]->AddGroupList(list);
      std::erase_if(merged, [&](const std::unique_ptr<Merged>& known) { return known.get() == touched[i]; });
    }
  }

  auto set = std::make_unique<GroupSet>();
  // Members learn their owner here, and tags count from 1 in the order of appending.
  const auto append = [&](std::unique_ptr<Merged> group) {
    for (const Groups& list : group->GetGroupLists())
      for (Group* const member : list) member->SetOwner(group.get());
    group->SetTag(set->GetNbGroups() + 1);
    set->Append(std::move(group));
  };
  // Owners are cleared first, because a null owner is how the loop below finds the groups that no
  // part took.
  for (const auto& group : _Groups) group->SetOwner(nullptr);
  for (auto& group : merged) append(std::move(group));
  for (const auto& group : _Groups)
    if (!group->GetOwner()) append(std::make_unique<Merged>(Groups(group.get())));

  // All links need their merged link before couplings are carried over, as a coupling joins two of
  // them; hence two separate passes.
  for (const auto& group : _Groups) group->MergeLinks();
  for (const auto& group : _Groups)
    for (const Link* const link : group->GetLinks()) link->TransferCouplingToMergedLink();
  return set;
}

// All faces of the groups go on smoothly, and either all of them are bent alike or the first one like no other.
static bool FormOneShape(const Groups& iGroups, const ZorBody* iBody) {
  const ZorListPtrZorFace faces = Group::GetFacesOfGroups(iGroups);
  // Selection starts from the first face, so there must be one.
  if (!iBody || faces.Size() == 0) return false;
  constexpr int smooth = 3, bentAlike = 2;
  ZorListPtrZorFace selected;
  const auto selectsAll = [&](int mode) {
    return ZorPrasqShapeSelectFaces(iBody, faces[1], mode, selected) == 0 &&
           std::ranges::all_of(faces, [&](ZorFace* face) { return selected.Locate(face) > 0; });
  };
  // The last test reads what the bentAlike call selected, so the order of these calls matters.
  return selectsAll(smooth) && (selectsAll(bentAlike) || selected.Size() == 1);
}

// A corner is a group with at least three links of which two or more stay in the list: in A, B, C,
// an A linked to B, C and an outside D is one.
static bool HaveCorner(const Groups& iGroups) {
  return std::ranges::any_of(iGroups, [&](const Group* group) {
    const auto staysInside = [&](const Link* link) { return iGroups.Locate(link->GetOtherGroup(group)) > 0; };
    return group->GetLinks().Size() >= 3 && std::ranges::count_if(group->GetLinks(), staysInside) >= 2;
  });
}

// Looks only at lists of three groups that form one shape without a corner. The first of them with
// a matching member decides, and the answer is then whether all three have at least two links;
// other lists are passed over.
bool GroupSet::TakesShapeApart(const ZorBody* iBody) const {
  for (const auto& group : _Groups)
    for (const Groups& list : group->AsMergedGroup() ? group->AsMergedGroup()->GetGroupLists() : std::vector<Groups>()) {
      if (list.Size() != 3 || !FormOneShape(list, iBody) || HaveCorner(list)) continue;
      const bool areLinked = std::ranges::all_of(list, [](const Group* member) { return member->GetLinks().Size() >= 2; });
      const bool isFound = std::ranges::any_of(list, [](const Group* member) {
        if (member->GetLinks().Size() != 2) return false;
        const std::vector<Link::Coupling> coupled = Link::GetCoupledLinks(member->GetLinks(), true);
        return coupled.size() == 2 && coupled[0].Link->GetKind() == coupled[1].Link->GetKind();
      });
      if (isFound) return areLinked;
    }
  return false;
}

std::unique_ptr<ZorQelFilletAssistantOperationSet> GroupSet::CreateOperationSet(const ZorBody* iBody) const {
  const Groups groups = GetGroups();
  int counter = 0;
  // Merged groups use their numbers as ids in CreateOperations, so numbering comes first.
  for (Group* const group : groups) group->Number(counter);
  Group::Operations operations;
  // With several groups a fillet over all of them is the final operation; it is added first to end
  // up last. A single group is told that it is on top and marks its own final operation.
  if (groups.Size() > 1) operations.emplace_back(std::make_unique<Operation>(Operation::AutoFillet, groups.Size()))->SetFinal();
  for (Group* const group : ZorFilletAssistantGroupGrade::Sort(groups, iBody))
    group->CreateOperations(operations, groups.Size() == 1, iBody);
  std::ranges::reverse(operations);
  return std::make_unique<ZorQelFilletAssistantOperationSet>(std::move(operations));
}

std::unique_ptr<ZorQelFilletAssistantOperationSet> ZorFilletAssistantGroupSetBuilder::Run() const {
  std::vector<std::unique_ptr<GroupSet>> merged;  // groups refer to those of the set before
  const GroupSet* current = &_Groups;
  while (true) {
    SubSet byConvex(current->GetGroups()), byConcave(current->GetGroups());
    // A subset that is not decomposed holds all groups, so this puts them into one merged group in
    // a single round.
    if (ZorAUTOOPDEBUG::IsOnlyOneAutoFilletEnabled()) {
      merged.push_back(current->MergeBySubSets({&byConvex}));
      return merged.back()->CreateOperationSet(_Body);
    }
    byConvex.Decompose(1);
    byConcave.Decompose(-1);
    // Without children GetLeaves would return the whole set, and the merge would throw all groups
    // together.
    if (byConvex.GetChildren().empty() || byConcave.GetChildren().empty()) break;
    std::vector<const SubSet*> leaves;
    byConvex.GetLeaves(leaves);
    byConcave.GetLeaves(leaves);
    std::unique_ptr<GroupSet> next = current->MergeBySubSets(leaves);
    const bool isRejected = Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R19SP5) && next->TakesShapeApart(_Body);
    // Merged groups share no members, so a round cannot raise the number of groups; an equal
    // number means no progress, and stopping there ends the loop. A rejected set is dropped and
    // the plan is made from the one before.
    if (isRejected || next->GetNbGroups() == const_cast<GroupSet*>(current)->GetNbGroups()) break;
    current = merged.emplace_back(std::move(next)).get();
  }
  return current->CreateOperationSet(_Body);
}
