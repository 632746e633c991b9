#pragma once

#include <memory>

#include "ZorBrindleExport.h"
#include "math/ZorMathNxNMatrix.h"
#include "topology/ZorTopOperator.h"

// Refines one pair of the deviation between two skins: from a point of the first body along its normal to the second one,
// followed as long as the distance grows. `Run` always answers 0, and the best pair is there in any case, at worst the given one;
// in warning mode 701 a warning tells what failed.
class ZorBrindleAPI ZorConvergePerDeviation : public ZorTopOperator {
 public:
  ZorConvergePerDeviation(ZorBody* iFirst, ZorBody* iSecond, const ZorMathPoint& iFirstPoint, const ZorMathPoint& iSecondPoint,
                          ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ~ZorConvergePerDeviation() override;
  int RunOperator() override;
  int GivesBodyAsResult() override { return 0; }

  void Set3DStepMax(double iLength) { _StepMax3D = iLength; }  // the farthest a step may lead beyond a face or edge; 1000
  void GetMathPoints(ZorMathPoint& oFirst, ZorMathPoint& oSecond) const;
  double GetDistance() const { return _BestDistance; }
  void GetSupportCells(ZorCell*& oFirst, ZorCell*& oSecond) const;

 private:
  struct Pair;
  enum Outcome { Grown, Settled, Stuck };
  HRESULT InitNewton();
  ZorMathDiagnostic Converge();
  Outcome ClimbOverFaces();
  Outcome ClimbAlongEdge(int iSide);
  Outcome Climb(int iLeader, bool iIsOnEdge, const double* iStep);
  bool Move(Pair& ioPair, int iSide, bool iIsOnEdge, double iU, double iV, bool& oHasLeft);
  bool Follow(Pair& ioPair, int iLeader) const;
  void SetBest();
  void Warn(const char* iKey);

  ZorHandle<ZorBody> _Body1, _Body2;
  std::unique_ptr<Pair> _Current;
  ZorMathPoint _BestPoint1, _BestPoint2;
  ZorCell *_BestCell1 = nullptr, *_BestCell2 = nullptr;
  double _BestDistance = 0;
  double _StepMax3D = 1000;
};
