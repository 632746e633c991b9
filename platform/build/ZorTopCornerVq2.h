#pragma once

#include "build/ZorTopCorner.h"

// Corners between two wires, or a wire and a point, in the plane of a shell.
class ZorPlatformAPI ZorTopCornerVq2 : public ZorTopCorner {
 public:
  ZorTopCornerVq2(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond, ZorBody* iSupport,
                  double iRadius, int iInputs = 2);
  int RunOperator() override { return ComputeCorner(); }

  void RewindCorners() override { BeginningResult(); }
  int NextCorner() override { return NextResult(); }
  ZorBody* GetCurrentCorner(ZorQelJournalList* ioJournal) override { return ZorTopMultiResult::GetResult(ioJournal); }
  int GetStartInput(int& oInput) override;
  void SetCurvatureOrientations(int iFirst, int iSecond, int iThird) override;
  void SetBeginOfCorner(int iInput) override { _BeginOfCorner = iInput; }
  void GetBeginOfCorner(int& oInput) override { oInput = _BeginOfCorner; }
  void GetCurvatureOrientations(int& oFirst, int& oSecond, int& oThird) override;
  void SetSupportTrimmingMode(int iMode) override { _SupportTrimmingMode = iMode; }
  void GetSupportTrimmingMode(int& oMode) override { oMode = _SupportTrimmingMode; }
  void SetCircleMode(ZorCircleMode iMode, double iStart, double iEnd) override;
  void GetCircleMode(ZorCircleMode& oMode, double& oStart, double& oEnd) override;
  // Raises when an input is no wire or point in the plane of the shell. 1 when there is no corner.
  int ComputeCorner() override;
  ZorBody* GetCornerFromInner(int iTangent1, int iTangent2, int iTangent3, int iCurvature1, int iCurvature2, int iCurvature3,
                              int iDiscriminationIndex, ZorQelJournalList* ioJournal) override;
  int SetInitialDirection(const ZorMathDirection&) override { return 1; }
  int GetDirection(ZorMathDirection&, bool&) override { return 1; }
  int SetTensions(const double (&)[2]) override { return 1; }
  int GetIndCurCorner() override { return GetNumCur(); }

 protected:
  ZorHandle<ZorBody> _Inputs[2];
  double _Radius;
  int _BeginOfCorner = 0;
  int _SupportTrimmingMode = 0;
  ZorCircleMode _CircleMode = ZorCircleDirect;
  double _StartAngle = 0, _EndAngle = 360;  // degrees

 private:
  ZorHandle<ZorBody> _Support;
};

// The planar corners between a wire and a wire or point on the shell. Null when one of them is missing.
ZorPlatformAPI ZorTopCorner* CreateTopCornerBiTgt(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                  ZorBody* iSecond, ZorBody* iSupport, double iRadius);
