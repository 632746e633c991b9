#pragma once

#include <memory>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBaseGrade;
class ZorAutoBasePolyLineSegmentation;
class ZorAutoBasePolyPoint;
struct ZorAutoBaseColor;

// Two points that face each other across a future fillet or draft. Its sides are 1 and 2; another number, and what is missing, is
// a null notice. As long as it lives it stands in the lists of both points, once they have been told.
class ZorBrindleTested ZorAutoBasePolyPointCouple : public ZorOracleObject {
 public:
  ZorAutoBasePolyPointCouple(ZorTopOracle* iOracle, int iKind);
  ZorAutoBasePolyPointCouple(const ZorAutoBasePolyPointCouple&) = delete;
  ZorAutoBasePolyPointCouple& operator=(const ZorAutoBasePolyPointCouple&) = delete;
  ~ZorAutoBasePolyPointCouple() override;
  const char* GetClassNameW() const override;

  // Both points on one support is an internal error, unless sharp edges inside of smooth skins are treated, or they are draft
  // points.
  void SetPoint(int iSide, ZorAutoBasePolyPoint* iPoint, ZorAutoBasePolyLineSegmentation* iSegmentation);
  ZorAutoBasePolyPoint* GetPoint(int iSide) const;
  void GetPoints(ZorAutoBasePolyPoint*& oFirst, ZorAutoBasePolyPoint*& oSecond) const;
  int GetSide(const ZorAutoBasePolyPoint* iPoint) const;  // 0 for a stranger
  ZorAutoBasePolyPoint* GetOtherPoint(const ZorAutoBasePolyPoint* iPoint) const;
  bool GetVectorToOtherPoint(const ZorAutoBasePolyPoint* iPoint, ZorMathVector& oVector) const;
  ZorAutoBasePolyLineSegmentation* GetSegmentation(int iSide) const;
  ZorAutoBasePolyLineSegmentation* GetRootSegmentation(int iSide) const;

  int GetKind() const { return _Kind; }
  bool IsOfKind(int iKind) const { return _Kind == iKind; }
  void SetOrientation(int iOrientation) { _Orientation = iOrientation; }
  int GetOrientation() const { return _Orientation == 1 || _Orientation == -1 ? _Orientation : 0; }
  void SetFirstRadius(double iRadius) { _FirstRadius = iRadius; }
  double GetFirstRadius() const { return _FirstRadius; }
  void SetSecondRadius(double iRadius) { _SecondRadius = iRadius; }
  double GetSecondRadius() const { return _SecondRadius; }
  void SetExtraData(ZorAutoBaseGrade* iData);  // taken over, in the place of the one before
  ZorAutoBaseGrade* GetExtraData() const { return _ExtraData.get(); }

  bool HasSharpTurnNearPoints() const;  // more than 45 degrees between the neighbours of a point, both coupled alike
  bool AreDirectionsAwayFromChord() const;
  void Show(const ZorAutoBaseColor& iColor) const;  // for debugging: a line between the points

 private:
  bool HasSide(int iSide) const;

  int _Kind;
  ZorAutoBasePolyPoint* _Points[2] = {nullptr, nullptr};
  ZorAutoBasePolyLineSegmentation* _Segmentations[2] = {nullptr, nullptr};
  std::unique_ptr<ZorAutoBaseGrade> _ExtraData;
  int _Orientation = 0;
  double _FirstRadius = 0, _SecondRadius = 0;
};
using ZorListPtrZorAutoBasePolyPointCouple = ZorListPtr<ZorAutoBasePolyPointCouple>;

// Couples that are needed for a while.
struct ZorAutoBaseOwnCouples : ZorListPtrZorAutoBasePolyPointCouple {
  ZorAutoBaseOwnCouples() = default;
  ZorAutoBaseOwnCouples(const ZorAutoBaseOwnCouples&) = delete;
  ZorAutoBaseOwnCouples& operator=(const ZorAutoBaseOwnCouples&) = delete;
  ~ZorAutoBaseOwnCouples() { Clear(); }
  void Clear() {
    for (const ZorAutoBasePolyPointCouple* const couple : *this) delete couple;
    Empty();
  }
  void TakeFrom(ZorListPtrZorAutoBasePolyPointCouple& ioOther) {
    Append(ioOther);
    ioOther.Empty();
  }
};
