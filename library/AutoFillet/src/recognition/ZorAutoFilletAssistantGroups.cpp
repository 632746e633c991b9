/*
 * Builds one assistant group per polyline support of a fillet shell, links groups of neighbouring
 * supports, and couples links where several supports meet. The shell method makes the groups
 * first, then creates links from the connexion graph it keeps as creation data, and at last hands
 * groups and vertex groups to a Coupler. Links must exist before coupling, which collects them
 * from the groups. Groups are looked up by support number, so their list has to follow that
 * numbering. The body method runs this for its fillet shells and gathers the results in one set.
 */
#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBasePolyLineSupportConnexion.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "AutoFillet/ZorAutoFilletPolyLineSupport.h"
#include "AutoFillet/ZorAutoFilletShell.h"
#include "AutoFillet/ZorQelFilletAssistantGroupSet.h"
#include "system/ZorEnvironment.h"

namespace {

using Group = ZorQelFilletAssistantGroup;
using Groups = ZorListPtrZorQelFilletAssistantGroup;
using Supports = ZorListPtrZorAutoBasePolyLineSupport;

// Couples the links of supports that were met together, each time at a level of its own.
class Coupler {
 public:
  Coupler(ZorAutoFilletSupportGroups& iCorners, const Groups& iGroups) : _Corners(iCorners), _Groups(iGroups) {}

  // What balls on the support touch together, unless it meets at a plain corner.
  void CoupleRound(ZorAutoFilletPolyLineSupport& iSupport) {
    for (int number = 1; number <= iSupport.GetSupportGroups().GetNbGroups(); number++) {
      Supports supports;
      ZorRawCollint tags;
      iSupport.GetSupportGroups().GetGroup(number, supports, tags);
      // Thins out the list before the support itself joins it, so this support is never a
      // candidate for removal.
      RemoveThoseWithCorners(supports, tags);
      supports.Append(&iSupport);
      tags.Append(0);
      int size = 0;
      // The size is read only when a corner was found. A corner of size 3 is left alone; a corner
      // of size 4, or no corner at all, leads to a coupling.
      if (!_Corners.FindGroup(supports, tags, size) || size > PlainCorner) Couple(supports, &iSupport);
    }
  }
  void CoupleAtLargeCorners() {
    ZorAutoFilletSupportGroups done(nullptr);
    for (int number = 1; number <= _Corners.GetNbGroups(); number++) {
      Supports supports;
      ZorRawCollint tags;
      _Corners.GetGroup(number, supports, tags);
      if (supports.Size() <= PlainCorner) continue;
      int size = 0;
      ZorRawCollint anyTags;
      // Zeros stand in for the real tags, so corners with the same supports but different tags are
      // coupled once.
      for (int i = 0; i < supports.Size(); i++) anyTags.Append(0);
      if (done.FindGroup(supports, anyTags, size)) continue;
      done.AddGroup(supports, anyTags);
      Couple(supports, nullptr);
    }
  }

 private:
  static constexpr int PlainCorner = 3;  // supports that one ball can touch

  // Supports that have a corner with each of the others.
  void RemoveThoseWithCorners(Supports& ioSupports, ZorRawCollint& ioTags) const {
    const auto haveCorner = [&](int first, int second) {
      Supports pair(ioSupports[first]);
      pair.Append(ioSupports[second]);
      ZorRawCollint tags;
      tags.Append(ioTags[first]);
      tags.Append(ioTags[second]);
      int size = 0;
      return _Corners.FindGroup(pair, tags, size);
    };
    // Positions are collected first, so that each support is tested against the full list. With
    // corners A-B and A-C but none for B-C, A goes while B and C stay. A lone support goes too, as
    // there is no other to fail the test.
    std::vector<int> gone;
    for (int i = 1; i <= ioSupports.Size(); i++) {
      bool isGone = true;
      for (int k = 1; k <= ioSupports.Size() && isGone; k++) isGone = k == i || haveCorner(i, k);
      if (isGone) gone.push_back(i);
    }
    // Goes from the back, as removing position 1 before 3 would shift the later one to 2.
    for (auto place = gone.rbegin(); place != gone.rend(); ++place) {
      ioSupports.RemoveAt(*place);
      ioTags.RemoveAt(*place);
    }
  }

  void Couple(const Supports& iSupports, const ZorAutoBasePolyLineSupport* iOnly) {
    Groups groups;
    // Relies on the number of a support being its 1-based position in the group list.
    for (const ZorAutoBasePolyLineSupport* const support : iSupports) groups.Append(_Groups[support->GetNumber()]);
    ZorListPtrZorFilletAssistantGroupLink links;
    ZorFilletAssistantGroupLink::GetLinksOfGroups(groups, links, iOnly ? _Groups[iOnly->GetNumber()] : nullptr);
    // Counts on over both coupling passes, since one Coupler serves them, and also when the
    // coupling below is switched off. The first level is 1.
    _Level++;
    // Read once per process, so a later change of the variable has no effect. Values from 1 up
    // leave the links uncoupled.
    static const int decoupling = ZorMathDebug::_integerGetEnv("ZorAutoFilletDecouplingLevel");
    if (decoupling < 1) ZorFilletAssistantGroupLink::CoupleLinks(links, _Level);
  }

  ZorAutoFilletSupportGroups& _Corners;
  const Groups& _Groups;
  int _Level = 0;
};

// Leaves the edges between two groups in the factory where they hang together in several places.
void ShowEdgesBetween(const ZorAutoBaseUtilities& iUtilities, Group* iFirst, Group* iSecond) {
  const ZorListPtrZorFace first = Group::GetFacesOfGroups(iFirst), second = Group::GetFacesOfGroups(iSecond);
  ZorListPtrZorCell common;
  iUtilities.GetCommonBoundingCells(first, second, common);
  if (common.Size() == 0) return;
  ZorTemporary<ZorBody> body(iUtilities.CreateBodyFromCellPack(common));
  // Releasing the body from its temporary holder is what keeps it; one with a single domain stays
  // with the holder.
  if (body && body->GetNumberOfDomains() > 1) body.release();
}

}  // namespace

std::vector<std::unique_ptr<Group>> ZorAutoFilletShell::CreateFilletAssistantGroups(const ZorPersistentBody* iInputBody,
                                                                                    int iFirstTag) const {
  // Owns the groups, while the list below has plain pointers to them. These stay valid when the
  // vector grows, because the groups themselves don't move.
  std::vector<std::unique_ptr<Group>> made;
  Groups groups;
  for (int i = 1; i <= GetNumberOfPolyLineSupports(); i++) {
    const ZorListPtrZorFace faces = ZorPersistentFace::GetListPOfPersistentFacesRepresentation(
        Oracle()->RetrieveThreadContext(), iInputBody, GetPolyLineSupport(i)->GetFaces());
    // With a first tag of 5, three supports get the tags 5, 6 and 7.
    groups.Append(made.emplace_back(std::make_unique<ZorSupportFilletAssistantGroup>(iFirstTag + i - 1, faces)).get());
  }
  auto* const graph = static_cast<ZorAutoBasePolyLineSupportConnexion*>(GetCreationData());
  // Without a graph the groups are returned unlinked.
  if (!graph) return made;

  for (int i = 1; i <= groups.Size(); i++) {
    Supports neighbours;
    ZorRawCollint kinds;
    graph->GetNeighbourSupportsAndLinkKinds(GetPolyLineSupport(i), neighbours, kinds);
    // A kind of 0 gives a link of each sign, whereas 1 or -1 gives just the one of that sign.
    for (int k = 1; k <= neighbours.Size(); k++)
      for (const int kind : {1, -1})
        if (kinds[k] == 0 || kinds[k] == kind) groups[i]->GetOrCreateLink(groups[neighbours[k]->GetNumber()], kind);
    for (int k = 1; k <= neighbours.Size() && ZorAUTOOPDEBUG::ShowEdgesBetweenTwoSmoothSkins(); k++)
      if (kinds[k] != 0)
        ShowEdgesBetween({Oracle(), Oracle()->RetrieveThreadContext()}, groups[i], groups[neighbours[k]->GetNumber()]);
  }
  Coupler coupler(graph->GetVertexGroups(), groups);
  for (int i = 1; i <= groups.Size(); i++)
    if (ZorAutoFilletPolyLineSupport* const support = GetPolyLineSupport(i)->AsFilletSupport()) coupler.CoupleRound(*support);
  coupler.CoupleAtLargeCorners();
  return made;
}

std::unique_ptr<ZorQelFilletAssistantGroupSet> ZorAutoFilletBody::CreateFilletAssistantGroupSet() const {
  auto set = std::make_unique<ZorQelFilletAssistantGroupSet>();
  // The first tag is worked out once per shell, before its groups are appended. If the first shell
  // brings 3 groups with tags 1 to 3, the next one starts at 4.
  for (int i = 1; i <= GetNumberOfAtomicOperations(); i++)
    if (const ZorAutoFilletShell* const shell = GetAtomicOperation(i)->AsFilletShell())
      for (auto& group : shell->CreateFilletAssistantGroups(GetInputBody(false), set->GetNbGroups() + 1))
        set->Append(std::move(group));
  return set;
}
