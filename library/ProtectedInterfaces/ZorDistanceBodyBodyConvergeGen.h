#pragma once

#include "ZorDistanceBodyBodyConverge.h"

// Newton's steps on faces, edges and vertices, kept on them and shortened until the distance shrinks.
class ZorBrindleAPI ZorDistanceBodyBodyConvergeGen : public ZorDistanceBodyBodyConverge {
 public:
  using ZorDistanceBodyBodyConverge::ZorDistanceBodyBodyConverge;
  HRESULT InitNewton() override;
  ZorMathDiagnostic NewtonStep(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond, ZorTopoEvalParam*& oFirst,
                               ZorTopoEvalParam*& oSecond, double& oDistance, int& oIsChanged) override;
  int ConvergenceCriteria(double iNewDistance, double iOldDistance, double iTolerance) override;
  ZorMathDiagnostic UpdateBest() override;

  // By what carries the two places, in either order.
  virtual ZorMathDiagnostic NewtonStepSurSur(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond, ZorTopoEvalParam*& oFirst,
                                             ZorTopoEvalParam*& oSecond, double& oDistance, int& oIsChanged);
  virtual ZorMathDiagnostic NewtonStepPCrvSur(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond, ZorTopoEvalParam*& oFirst,
                                              ZorTopoEvalParam*& oSecond, double& oDistance, int& oIsChanged);
  virtual ZorMathDiagnostic NewtonStepPCrvPCrv(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond, ZorTopoEvalParam*& oFirst,
                                               ZorTopoEvalParam*& oSecond, double& oDistance, int& oIsChanged);
  virtual ZorMathDiagnostic NewtonStepPtSur(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond, ZorTopoEvalParam*& oFirst,
                                            ZorTopoEvalParam*& oSecond, double& oDistance, int& oIsChanged);
  virtual ZorMathDiagnostic NewtonStepPtPCrv(ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond, ZorTopoEvalParam*& oFirst,
                                             ZorTopoEvalParam*& oSecond, double& oDistance, int& oIsChanged);

 private:
  // For places on cells of these dimensions, in either order.
  ZorMathDiagnostic Step(int iLowest, int iHighest, ZorTopoEvalParam* iFirst, ZorTopoEvalParam* iSecond,
                         ZorTopoEvalParam*& oFirst, ZorTopoEvalParam*& oSecond, double& oDistance, int& oIsChanged);
  bool TakeNearest(ZorTopoEvalParam*& ioFirst, ZorTopoEvalParam*& ioSecond, double& ioDistance, bool iAlsoInFaces);
  int _StepDepth = 0;  // a step may start once more from a perturbed pair
};
