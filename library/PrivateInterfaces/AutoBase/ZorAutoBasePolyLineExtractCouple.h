#pragma once

#include "AutoBase/ZorAutoBasePolyLineExtract.h"

class ZorAutoBaseBuildableObject;
class ZorAutoBaseSkeletonBone;
class ZorAutoBaseLinearZone;
class ZorAutoDraftPolyLineExtractCouple;
class ZorAutoFilletWallPolyLineExtractCouple;
class ZorFace;
class ZorPersistentBody;

// Two extracts that face each other, of sides +1 and -1, with the kind of the couples of points that joined them. A linear zone
// is made from it and then owns it. Each operation derives its own; the virtual operations keep this order.
class ZorBrindleTested ZorAutoBasePolyLineExtractCouple : public ZorOracleObject {
 public:
  ZorAutoBasePolyLineExtractCouple(ZorTopOracle* iOracle, int iKind) : ZorOracleObject(iOracle), _Kind(iKind) {}
  ZorAutoBasePolyLineExtractCouple(const ZorAutoBasePolyLineExtractCouple&) = delete;
  ZorAutoBasePolyLineExtractCouple& operator=(const ZorAutoBasePolyLineExtractCouple&) = delete;
  const char* GetClassNameW() const override;
  virtual void SetExtract(int iNumber, ZorAutoBasePolyLineExtract* iExtract);  // number 1 is side +1, 2 side -1
  // Appends what has to be built for it.
  virtual ZorAutoBaseLinearZone* CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>& ioObjects);
  virtual bool IsBitangentCouple();
  virtual bool IsEnabled();
  virtual ZorAutoDraftPolyLineExtractCouple* AsDraftExtractCouple();
  virtual ZorAutoFilletWallPolyLineExtractCouple* AsWallExtractCouple();
  virtual void OnExtractsSet();
  virtual bool GetRadius(int iSide, double& oRadius);
  virtual bool IsPlainCouple();

  ZorAutoBasePolyLineExtract* GetExtract(int iSide) const;
  ZorAutoBasePolyPoint* GetExtremityPoint(int iSide, int iEnd) const;
  bool IsClosed() const;  // one of the two is
  bool HasSameSupport() const;
  // From the last point of that side to the first one of the other: the distance, and the angle between the normals.
  bool GetEndGap(int iSide, double& oDistance) const;
  bool ComputeEndAngle(int iSide, double& oAngle) const;
  // The couple that follows in that direction along the extract of side times direction, and the side on which it is met.
  ZorAutoBasePolyLineExtractCouple* GetNeighbourCouple(int iSide, int iDirection, int& oSide) const;
  // Of the body, under the extremities at one end: with mode 1 at the last point of side +1 if possible, else at its first one.
  bool FindEndFaces(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody, ZorFace*& oFirst, ZorFace*& oSecond,
                    int iMode) const;
  void GetCollidingSupports(ZorListPtr<ZorAutoBasePolyLineSupport>& oSupports) const;  // of the points of a fillet's walls
  void SetSideJoined(int iSide);                                                       // that end stands in a joint
  bool IsSideJoined(int iSide) const;
  int GetKind() const { return _Kind; }
  void SetOrientation(int iOrientation) { _Orientation = iOrientation; }
  int GetOrientation() const { return _Orientation == 1 || _Orientation == -1 ? _Orientation : 0; }
  void SetBone(ZorAutoBaseSkeletonBone* iBone) { _Bone = iBone; }
  ZorAutoBaseSkeletonBone* GetBone() const { return _Bone; }
  void Show(const ZorAutoBaseColor& iColor) const;  // for debugging: both extracts

 private:
  ZorAutoBasePolyLineExtract* _Extract1 = nullptr;
  ZorAutoBasePolyLineExtract* _Extract2 = nullptr;
  bool _JoinedPlus = false, _JoinedMinus = false;
  int _Orientation = 0;
  ZorAutoBaseSkeletonBone* _Bone = nullptr;
  int _Kind;
};
