#pragma once

#include <array>

#include "AutoBase/ZorAutoBaseHardZone.h"
#include "AutoBase/ZorAutoBaseHardZoneCreator.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "math/ZorMathPlane.h"

class ZorAutoFilletTritangentZoneInit;

// The corner where three fillets of one convexity meet: a piece of the ball that touches all three supports.
class ZorBrindleTested ZorAutoFilletTritangentZone : public ZorAutoBaseHardZone {
 public:
  explicit ZorAutoFilletTritangentZone(ZorTopOracle* iOracle) : ZorAutoBaseHardZone(iOracle, nullptr) {}
  const char* GetClassNameW() const override;
  const char* GetTypeName() override;

  void CreateSphericalConstructor();
  void SetTritangentInit(ZorAutoFilletTritangentZoneInit* iInit);
  ZorAutoFilletTritangentZoneInit* GetTritangentInit() const { return _TritangentInit; }

 private:
  ZorAutoFilletTritangentZoneInit* _TritangentInit = nullptr;
};

// The ball at rest in the corner. Fillet k, in the order of the joint, ends between the contacts k - 1 and k; indices run from 0
// to 2 and round again.
struct ZorAutoFilletCornerBall {
  std::array<ZorMathPoint, 3> Points;  // contacts
  std::array<ZorMathPlane, 3> Planes;  // where the fillets end, which lie on the normal's side
  ZorMathPoint Centre;
  double Radius = 0;
  int Orientation = 0;  // 1 when the normals of the supports point to the centre, -1 when they point away
};

class ZorBrindleTested ZorAutoFilletTritangentZoneInit : public ZorAutoBaseHardZoneInit {
 public:
  ZorAutoFilletTritangentZoneInit(ZorTopOracle* iOracle, ZorAutoFilletTritangentZone* iZone);  // becomes the zone's init
  const char* GetClassNameW() const override;
  double GetBuildCostEstimation() override;

  void CreateReconvergerConstructor();
  // Of the three fillets. E_FAIL when they don't have the same, or one is missing.
  HRESULT GetCommonRadiusAndOrientation(double& oRadius, int& oOrientation) const;

  void SetBall(const ZorAutoFilletCornerBall& iBall);
  bool IsSolved() const { return _Solved; }  // the ball is known
  const ZorAutoFilletCornerBall& GetBall() const { return _Ball; }
  const ZorMathPoint& GetPoint(int iPointIndex) const;
  const ZorMathPlane& GetPlane(int iPlaneIndex) const;
  ZorAutoFilletTritangentZone* GetTritangentZone() const { return _TritangentZone; }

 private:
  ZorAutoFilletTritangentZone* _TritangentZone;
  ZorAutoFilletCornerBall _Ball;
  bool _Solved = false;
};

class ZorBrindleTested ZorAutoFilletTritangentZoneCreator : public ZorAutoBaseHardZoneCreator {
 public:
  using ZorAutoBaseHardZoneCreator::ZorAutoBaseHardZoneCreator;
  const char* GetClassNameW() const override;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override;
  HRESULT CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                      ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;

 private:
  HRESULT TieFillets(const ZorAutoBaseSkeletonJoint& iJoint, ZorAutoFilletTritangentZoneInit* iInit) const;
};
