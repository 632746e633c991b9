#pragma once

#include <memory>
#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBaseHardZone;
class ZorAutoBaseLinearZone;
class ZorAutoBasePolyLineExtract;
class ZorAutoBasePolyLineExtractContainer;
class ZorAutoBasePolyLineExtractCouple;
class ZorAutoBaseSkeletonBone;
class ZorAutoBaseSkeletonJoint;
class ZorAutoBaseTrack;
class ZorAutoBaseZone;

// The graph along which the zones of a shell are laid out: a bone for each couple of extracts, which becomes a linear zone, and a
// joint where ends of bones meet, which becomes a hard zone. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseSkeletonElement : public ZorOracleObject {
 public:
  using ZorOracleObject::ZorOracleObject;
  ZorAutoBaseSkeletonElement(const ZorAutoBaseSkeletonElement&) = delete;
  ZorAutoBaseSkeletonElement& operator=(const ZorAutoBaseSkeletonElement&) = delete;
  virtual ZorAutoBaseSkeletonBone* AsBone();
  virtual ZorAutoBaseSkeletonJoint* AsJoint();
  virtual ZorAutoBaseZone* GetLinkedObject() = 0;  // the zone made of it, or null
  void SetTreated(bool iIs) { _Treated = iIs; }
  bool IsTreated() const { return _Treated; }

 private:
  bool _Treated = false;
};

// What stands around a joint: the end of a bone, a free extract between two of them, or, with neither, what closes an open chain.
class ZorBrindleTested ZorAutoBaseSkeletonCartilage : public ZorAutoBaseSkeletonElement {
 public:
  ZorAutoBaseSkeletonCartilage(ZorTopOracle* iOracle, ZorAutoBaseSkeletonBone* iBone, int iEnd)
      : ZorAutoBaseSkeletonElement(iOracle), _Bone(iBone), _BoneEnd(iEnd) {}
  ZorAutoBaseSkeletonCartilage(ZorTopOracle* iOracle, ZorAutoBasePolyLineExtract* iFreeExtract)
      : ZorAutoBaseSkeletonElement(iOracle), _FreeExtract(iFreeExtract) {}
  const char* GetClassNameW() const override;
  ZorAutoBaseZone* GetLinkedObject() override;  // has none: a null notice

  ZorAutoBaseSkeletonJoint* GetJoint() const { return _Joint; }
  ZorAutoBaseSkeletonBone* GetBone() const { return _Bone; }
  int GetBoneEnd() const { return _BoneEnd; }  // +1 or -1
  ZorAutoBasePolyLineExtract* GetFreeExtract() const { return _FreeExtract; }
  void SetTrack(ZorAutoBaseTrack* iTrack) { _Track = iTrack; }
  ZorAutoBaseTrack* GetTrack() const { return _Track; }

 private:
  friend class ZorAutoBaseSkeletonJoint;
  ZorAutoBaseSkeletonJoint* _Joint = nullptr;
  ZorAutoBaseSkeletonBone* _Bone = nullptr;
  int _BoneEnd = 0;
  ZorAutoBasePolyLineExtract* _FreeExtract = nullptr;
  ZorAutoBaseTrack* _Track = nullptr;
};

class ZorBrindleTested ZorAutoBaseSkeletonBone : public ZorAutoBaseSkeletonElement {
 public:
  ZorAutoBaseSkeletonBone(ZorTopOracle* iOracle, ZorAutoBasePolyLineExtractCouple* iCouple);  // which then knows it
  const char* GetClassNameW() const override;
  ZorAutoBaseSkeletonBone* AsBone() override;
  ZorAutoBaseZone* GetLinkedObject() override;

  ZorAutoBasePolyLineExtractCouple* GetExtractCouple() const { return _ExtractCouple; }
  ZorAutoBaseSkeletonCartilage* GetCartilage(int iEnd) const { return iEnd < 0 ? _CartilageMinus : _CartilagePlus; }  // or null
  ZorAutoBaseSkeletonCartilage* GetOtherCartilage(const ZorAutoBaseSkeletonCartilage* iCartilage) const;
  void SetLinearZone(ZorAutoBaseLinearZone* iZone) { _LinearZone = iZone; }
  ZorAutoBaseLinearZone* GetLinearZone() const { return _LinearZone; }

 private:
  friend class ZorAutoBaseSkeletonJoint;
  ZorAutoBasePolyLineExtractCouple* _ExtractCouple;
  ZorAutoBaseSkeletonCartilage* _CartilageMinus = nullptr;
  ZorAutoBaseSkeletonCartilage* _CartilagePlus = nullptr;
  ZorAutoBaseLinearZone* _LinearZone = nullptr;
};

class ZorBrindleTested ZorAutoBaseSkeletonJoint : public ZorAutoBaseSkeletonElement {
 public:
  using Cartilages = std::vector<std::unique_ptr<ZorAutoBaseSkeletonCartilage>>;
  ZorAutoBaseSkeletonJoint(ZorTopOracle* iOracle, Cartilages iCartilages);  // in order around it; the bones then know theirs
  const char* GetClassNameW() const override;
  ZorAutoBaseSkeletonJoint* AsJoint() override;
  ZorAutoBaseZone* GetLinkedObject() override;

  const Cartilages& GetCartilages() const { return _Cartilages; }
  ZorAutoBaseSkeletonCartilage* GetNeighbourCartilage(const ZorAutoBaseSkeletonCartilage* iCartilage, int iDirection) const;
  void SetAttachedObject(ZorAutoBaseHardZone* iZone) { _AttachedObject = iZone; }

 private:
  Cartilages _Cartilages;
  ZorAutoBaseHardZone* _AttachedObject = nullptr;
};

class ZorBrindleTested ZorAutoBaseSkeleton : public ZorOracleObject {
 public:
  using Bones = std::vector<std::unique_ptr<ZorAutoBaseSkeletonBone>>;
  using Joints = std::vector<std::unique_ptr<ZorAutoBaseSkeletonJoint>>;
  using ZorOracleObject::ZorOracleObject;
  const Bones& GetBones() const { return _Bones; }
  const Joints& GetJoints() const { return _Joints; }
  void GetElements(ZorListPtr<ZorAutoBaseSkeletonElement>& oElements) const;  // bones, then joints

 private:
  friend class ZorAutoBaseSkeletonBuilder;
  Bones _Bones;
  Joints _Joints;
};

class ZorBrindleTested ZorAutoBaseSkeletonBuilder : public ZorOracleObject {
 public:
  using ZorOracleObject::ZorOracleObject;
  // From the extracts of all poly-lines, which are sorted and completed, and their couples. Once for each couple.
  void CreateSkeleton(const ZorListPtr<ZorAutoBasePolyLineExtractContainer>& iContainers,
                      const ZorListPtr<ZorAutoBasePolyLineExtractCouple>& iCouples, ZorAutoBaseSkeleton& ioSkeleton);

 private:
  void CreateBones(ZorAutoBaseSkeleton::Bones& ioBones) const;
  void CreateJoints(ZorAutoBaseSkeleton::Joints& ioJoints) const;
  // False when it meets a couple without bone.
  bool CreateJointAt(ZorAutoBasePolyLineExtractCouple& ioCouple, int iSide, ZorAutoBaseSkeleton::Joints& ioJoints) const;

  ZorListPtr<ZorAutoBasePolyLineExtractCouple> _ExtractCouples;
};
