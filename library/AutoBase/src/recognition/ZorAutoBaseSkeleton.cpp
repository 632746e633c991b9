/*
 * A skeleton is built from couples of polyline extracts: each couple becomes a bone, and the
 * places where bone ends meet become joints. A joint owns a circular list of cartilages, each
 * standing for a bone end or for the free extract between two bones. CreateSkeleton sorts the
 * extracts and fills the gaps, then makes all bones before any joint, because the walk in
 * CreateJointAt looks up the bones through their couples. The joined marks on the couples' sides
 * keep one end from entering two joints.
 */
#include "AutoBase/ZorAutoBaseSkeleton.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "stream/ZorQelOutput.h"
#include "stream/ZorQelVersionLevel.h"

using Element = ZorAutoBaseSkeletonElement;
using Cartilage = ZorAutoBaseSkeletonCartilage;
using Bone = ZorAutoBaseSkeletonBone;
using Joint = ZorAutoBaseSkeletonJoint;
using PolyLineExtractCouple = ZorAutoBasePolyLineExtractCouple;
using SkeletonBuilder = ZorAutoBaseSkeletonBuilder;

Bone* Element::AsBone() { return nullptr; }
Joint* Element::AsJoint() { return nullptr; }

const char* Cartilage::GetClassNameW() const { return "ZorAutoBaseSkeletonCartilage"; }
ZorAutoBaseZone* Cartilage::GetLinkedObject() {
  ZorQelnull();
  return nullptr;
}

// The couple is told of its bone here, which is how CreateJointAt later gets from a couple to its
// bone.
Bone::ZorAutoBaseSkeletonBone(ZorTopOracle* iOracle, PolyLineExtractCouple* iCouple) : Element(iOracle), _ExtractCouple(iCouple) {
  iCouple->SetBone(this);
}
const char* Bone::GetClassNameW() const { return "ZorAutoBaseSkeletonBone"; }
Bone* Bone::AsBone() { return this; }
ZorAutoBaseZone* Bone::GetLinkedObject() { return _LinearZone; }
Cartilage* Bone::GetOtherCartilage(const Cartilage* iCartilage) const {
  // A bone end without a joint has a null cartilage, so a null argument would otherwise match it.
  if (!iCartilage) return nullptr;
  return iCartilage == _CartilagePlus ? _CartilageMinus : iCartilage == _CartilageMinus ? _CartilagePlus : nullptr;
}

Joint::ZorAutoBaseSkeletonJoint(ZorTopOracle* iOracle, Cartilages iCartilages)
    : Element(iOracle), _Cartilages(std::move(iCartilages)) {
  // The links back are set on the member, since the parameter has been moved from. An end of -1
  // fills the minus slot of the bone and any other end the plus slot; cartilages without a bone
  // only learn their joint.
  for (const auto& cartilage : _Cartilages) {
    cartilage->_Joint = this;
    if (Bone* const bone = cartilage->_Bone)
      (cartilage->_BoneEnd < 0 ? bone->_CartilageMinus : bone->_CartilagePlus) = cartilage.get();
  }
}
const char* Joint::GetClassNameW() const { return "ZorAutoBaseSkeletonJoint"; }
Joint* Joint::AsJoint() { return this; }
ZorAutoBaseZone* Joint::GetLinkedObject() { return _AttachedObject; }
Cartilage* Joint::GetNeighbourCartilage(const Cartilage* iCartilage, int iDirection) const {
  const std::size_t count = _Cartilages.size();
  // The list is circular, and count - 1 steps forward equal one step back without going below
  // zero. With 4 cartilages, going back from place 0 gives (0 + 3) % 4 = 3. A direction of 0 also
  // goes back.
  for (std::size_t i = 0; i < count; ++i)
    if (_Cartilages[i].get() == iCartilage) return _Cartilages[(i + (iDirection > 0 ? 1 : count - 1)) % count].get();
  return nullptr;
}

void SkeletonBuilder::CreateSkeleton(const ZorListPtr<ZorAutoBasePolyLineExtractContainer>& iContainers,
                                     const ZorListPtr<PolyLineExtractCouple>& iCouples, ZorAutoBaseSkeleton& ioSkeleton) {
  if (iContainers.Locate(nullptr) || iCouples.Locate(nullptr)) return ZorQelnull();
  ZorQelOutput::GetOut() << "Creating skeleton from polylines... ";
  _ExtractCouples = iCouples;
  // All containers are sorted before the first one fills its gaps.
  for (ZorAutoBasePolyLineExtractContainer* const container : iContainers) container->SortExtracts();
  for (ZorAutoBasePolyLineExtractContainer* const container : iContainers) container->FillGaps();
  CreateBones(ioSkeleton._Bones);
  CreateJoints(ioSkeleton._Joints);
  ZorQelOutput::GetOut() << "done.\n";
}
void SkeletonBuilder::CreateBones(ZorAutoBaseSkeleton::Bones& ioBones) const {
  for (PolyLineExtractCouple* const couple : _ExtractCouples) ioBones.push_back(std::make_unique<Bone>(Oracle(), couple));
}
// A closed couple has no ends to join. Sides already taken by an earlier walk are skipped, so a
// joint isn't built again from each of its bones.
void SkeletonBuilder::CreateJoints(ZorAutoBaseSkeleton::Joints& ioJoints) const {
  for (PolyLineExtractCouple* const couple : _ExtractCouples)
    for (const int side : {1, -1})
      if (!couple->IsSideJoined(side) && !couple->IsClosed() && !CreateJointAt(*couple, side, ioJoints)) return ZorQelnull();
}

// Walks around the end of the couple from bone to bone, first forwards and, when that doesn't come back, backwards.
bool SkeletonBuilder::CreateJointAt(PolyLineExtractCouple& ioCouple, int iSide, ZorAutoBaseSkeleton::Joints& ioJoints) const {
  // False means that a couple without a bone was met. True also covers ends where no joint is
  // made, and their sides stay marked so that they aren't tried again.
  Joint::Cartilages after, before;  // the latter from the couple outwards
  const auto addGap = [&](const PolyLineExtractCouple& couple, int side, int direction, Joint::Cartilages& chain) {
    // Walking backwards swaps the roles of the two extracts, hence the product: side 1 uses
    // extract 1 forwards and -1 backwards.
    const ZorAutoBasePolyLineExtract* const extract = couple.GetExtract(side * direction);
    if (ZorAutoBasePolyLineExtract* const gap = extract ? extract->GetAdjacentExtract(direction) : nullptr)
      chain.push_back(std::make_unique<Cartilage>(Oracle(), gap));
  };
  const auto addBone = [&](PolyLineExtractCouple& couple, int side, Joint::Cartilages& chain) {
    chain.push_back(std::make_unique<Cartilage>(Oracle(), couple.GetBone(), side));
    // Marking the side at once is what lets the walk notice that it has come round.
    couple.SetSideJoined(side);
  };
  addBone(ioCouple, iSide, after);
  bool isRing = false;
  for (const int direction : {1, -1}) {
    Joint::Cartilages& chain = direction > 0 ? after : before;
    const PolyLineExtractCouple* current = &ioCouple;
    int side = iSide;
    while (true) {
      addGap(*current, side, direction, chain);
      int nextSide = 0;
      PolyLineExtractCouple* const next = current->GetNeighbourCouple(side, direction, nextSide);
      if (!next) break;
      if (next->IsSideJoined(nextSide)) {
        if (next != &ioCouple) return true;  // it runs into another joint
        // Back at the starting couple, the chain is complete and the backward walk isn't needed.
        isRing = true;
        break;
      }
      if (!next->GetBone()) return false;
      addBone(*next, nextSide, chain);
      current = next;
      side = nextSide;
    }
    if (isRing) break;
  }
  // The backward chain is reversed so that the whole runs one way round. Gap g1, bone B1 before
  // and bone B0, gap g2 after become B1, g1, B0, g2.
  Joint::Cartilages all(std::make_move_iterator(before.rbegin()), std::make_move_iterator(before.rend()));
  all.insert(all.end(), std::make_move_iterator(after.begin()), std::make_move_iterator(after.end()));
  if (!isRing) {
    // A lone bone with a gap on either side makes three cartilages, which is not enough for a
    // joint.
    if (all.size() <= 3) return true;
    const auto isLongGap = [](const Cartilage& cartilage) {
      return cartilage.GetFreeExtract() && cartilage.GetFreeExtract()->GetNbPolyPoints() >= 3;
    };
    // With this switch, an open chain must begin and end with free extracts of at least 3 points;
    // a bone at either end rules it out.
    if (Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP6) && (!isLongGap(*all.front()) || !isLongGap(*all.back())))
      return true;
    // An empty cartilage, with neither bone nor extract, closes the open chain, so it lies between
    // the last and first ones when neighbours are looked up.
    all.push_back(std::make_unique<Cartilage>(Oracle(), nullptr, 0));
  }
  ioJoints.push_back(std::make_unique<Joint>(Oracle(), std::move(all)));
  return true;
}

// The pointers are borrowed, and the elements stay owned by the skeleton. Bones come before
// joints.
void ZorAutoBaseSkeleton::GetElements(ZorListPtr<Element>& oElements) const {
  oElements.Empty();
  for (const auto& bone : _Bones) oElements.Append(bone.get());
  for (const auto& joint : _Joints) oElements.Append(joint.get());
}
