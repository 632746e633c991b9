#pragma once

#include "AutoBase/ZorAutoBasePolyLineExtract.h"

class ZorAutoBaseBone;
class ZorAutoBaseLinearZone;
class ZorAutoDraftPolyLineExtractCouple;
class ZorAutoFilletWallPolyLineExtractCouple;

// Two extracts that face each other, of sides +1 and -1, with the kind of the couples of points that joined them. A linear zone
// is made from it and then owns it. Each operation derives its own; the virtual operations keep this order.
class ZorBrindleTested ZorAutoBasePolyLineExtractCouple : public ZorOracleObject {
 public:
  ZorAutoBasePolyLineExtractCouple(ZorTopOracle* iOracle, int iKind) : ZorOracleObject(iOracle), _Kind(iKind) {}
  ZorAutoBasePolyLineExtractCouple(const ZorAutoBasePolyLineExtractCouple&) = delete;
  ZorAutoBasePolyLineExtractCouple& operator=(const ZorAutoBasePolyLineExtractCouple&) = delete;
  const char* GetClassNameW() const override;
  virtual void SetExtract(int iNumber, ZorAutoBasePolyLineExtract* iExtract);  // number 1 is side +1, 2 side -1
  virtual ZorAutoBaseLinearZone* CreateZone();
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
  int GetKind() const { return _Kind; }
  void SetOrientation(int iOrientation) { _Orientation = iOrientation; }
  int GetOrientation() const { return _Orientation == 1 || _Orientation == -1 ? _Orientation : 0; }
  void SetBone(ZorAutoBaseBone* iBone) { _Bone = iBone; }
  ZorAutoBaseBone* GetBone() const { return _Bone; }

 private:
  ZorAutoBasePolyLineExtract* _Extract1 = nullptr;
  ZorAutoBasePolyLineExtract* _Extract2 = nullptr;
  int _Orientation = 0;
  ZorAutoBaseBone* _Bone = nullptr;
  int _Kind;
};
