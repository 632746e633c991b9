#pragma once

#include "ZorTopoEval.h"
#include "math/ZorMathNxNMatrix.h"

// Refines a pair of places on two bodies until their distance no longer shrinks. This is the frame: the steps are those of
// ZorDistanceBodyBodyConvergeGen. `Run` always answers 0; in warning mode 701 a warning tells what failed.
class ZorBrindleAPI ZorDistanceBodyBodyConverge : public ZorTopOperator {
 public:
  // A missing place is found from the point on its side. Evaluators and places stay the caller's.
  ZorDistanceBodyBodyConverge(ZorTopoEval* iFirstEval, ZorTopoEval* iSecondEval, const ZorMathPoint& iFirstPoint,
                              const ZorMathPoint& iSecondPoint, ZorGeoFactory* iFactory, ZorTopData* iTopData,
                              ZorTopoEvalParam* iFirstParam, ZorTopoEvalParam* iSecondParam);
  int RunOperator() override;
  int GivesBodyAsResult() override { return 0; }

  virtual HRESULT InitNewton();
  virtual ZorMathDiagnostic Converge();
  virtual ZorMathDiagnostic NewtonStep(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond, ZorTopoEvalParam*& oFirst,
                                       ZorTopoEvalParam*& oSecond, double& oDistance, int& oIsChanged);
  virtual int ConvergenceCriteria(double iNewDistance, double iOldDistance, double iTolerance);  // 0 stop, 1 there, 2 go on
  virtual ZorMathDiagnostic UpdateBest();

  void Set3DStepMax(double iLength) { _3DStepMax = iLength; }
  // The best pair. 0 with a null notice when there is none.
  double GetDistance(ZorMathPoint& oFirst, ZorMathPoint& oSecond, ZorCell*& oFirstCell, ZorCell*& oSecondCell);
  double GetDistance(const ZorTopoEvalParam* iFirst, const ZorTopoEvalParam* iSecond, ZorMathPoint& oFirst, ZorMathPoint& oSecond,
                     ZorCell*& oFirstCell, ZorCell*& oSecondCell);
  double GetTopoParamResult(ZorTopoEvalParam*& oFirst, ZorTopoEvalParam*& oSecond);

 protected:
  static constexpr double Settled = 1e-10;  // a change of the distance that is none
  bool HasEvaluators() const;               // with a null notice when not
  bool Measure(const ZorTopoEvalParam* iFirst, const ZorTopoEvalParam* iSecond, double& oDistance);

  ZorTopoEval *_TopoEval1, *_TopoEval2;
  ZorTopoEvalParam *_Param1, *_BestParam1 = nullptr, *_Param2, *_BestParam2 = nullptr;
  double _Distance = -1, _BestDistance = -1;  // until they are known
  double _3DStepMax = 1000;

 private:
  void CreateFirstData();
};
