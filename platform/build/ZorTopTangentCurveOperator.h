#pragma once

#include "topology/ZorTopOperator.h"

// What tells one tangent curve from another: on each input whether it runs with the wire and to which side the wire bends there,
// its length, and where it touches each input (length along the wire).
struct ZorPlatformAPI ZorTopTangentCurveData {
  short TangentSide[2] = {0, 0};
  short CurvatureSide[2] = {0, 0};
  double Length = 0;
  double Position[2] = {0, 0};
  int Index = 0;             // from 1 within its group, set by sorting
  bool IsAmbiguous = false;  // another one of the group is as long, so that a small move of the inputs could exchange them
  // Tells results apart across groups.
  int GetIndexSignature() const;
};

// An operator that answers every curve tangent to its inputs. The caller may ask for one side of each input.
//
// Results with the same sides on all inputs form a group. Within a group they are numbered by length, equally long ones (within
// the resolution) by where they touch the first input, then the second. Lengths and positions move smoothly with the inputs, so
// that a number keeps its curve while the inputs move a little, but for those marked as ambiguous.
class ZorPlatformAPI ZorTopTangentCurveOperator : public ZorTopMultiResult {
 public:
  ZorTopTangentCurveOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iInputs);

  // 0 accepts both sides, 1 or -1 one side. Inputs count from 1.
  void SetTangentOrientation(int iSide, int iInput);
  void SetCurvatureOrientation(int iSide, int iInput);
  int GetTangentOrientation(int iInput) const;
  int GetCurvatureOrientation(int iInput) const;

  // Of the current result.
  virtual void GetOrientationOnWire(int& oTangent, int& oCurvature, int& oConflict,
                                    int iInput);  // conflict 2: the index is ambiguous
  virtual void GetDiscriminationIndex(int& oIndex);

 protected:
  bool IsWanted(const ZorTopTangentCurveData& iData) const;
  // Numbers them; entry i belongs to result i + 1.
  void SetTangentCurveData(std::vector<ZorTopTangentCurveData> iData);
  const ZorTopTangentCurveData* GetCurrentData();  // null without result
  const std::vector<ZorTopTangentCurveData>& GetTangentCurveData() const { return _Data; }

 private:
  int _Inputs;
  int _TangentOrientations[2] = {0, 0};
  int _CurvatureOrientations[2] = {0, 0};
  std::vector<ZorTopTangentCurveData> _Data;
};
