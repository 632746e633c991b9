/*
 * Refines a pair of places on two bodies, step by step, to bring them nearer to one another.
 * RunOperator measures the starting pair, lets InitNewton prepare it and then hands over to
 * Converge, which calls NewtonStep, judges the new distance with ConvergenceCriteria and closes
 * with UpdateBest. The current pair and its distance change during the loop, while a separate best
 * pair is what the getters hand out. The step, the criterion and the update here are defaults that
 * bring no progress, so a derived class has to supply working ones.
 */
#include "ZorDistanceBodyBodyConverge.h"

#include "ZorDistanceTrace.h"

static ZorTopoEvalParam* CreateFromPoint(ZorTopoEval* iEval, const ZorMathPoint& iPoint) {
  const double coords[] = {iPoint.X, iPoint.Y, iPoint.Z};
  return iEval->CreateParam(coords, ZorProjectElseNearest);
}

ZorDistanceBodyBodyConverge::ZorDistanceBodyBodyConverge(ZorTopoEval* iFirstEval, ZorTopoEval* iSecondEval,
                                                         const ZorMathPoint& iFirstPoint, const ZorMathPoint& iSecondPoint,
                                                         ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                         ZorTopoEvalParam* iFirstParam, ZorTopoEvalParam* iSecondParam)
    : ZorTopOperator(iFactory, iTopData),
      _TopoEval1(iFirstEval),
      _TopoEval2(iSecondEval),
      _Param1(iFirstParam),
      _Param2(iSecondParam) {
  // A param passed by the caller is used as it is, and its point is then ignored. With neither
  // param nor evaluator the param stays null, and CreateFirstData stops at that.
  if (!_Param1 && _TopoEval1) {
    ZorQelOutput::GetOut() << "Creating Param1 in ZorDistanceBodyBodyConverge::ZorDistanceBodyBodyConverge\n";
    _Param1 = CreateFromPoint(_TopoEval1, iFirstPoint);
  }
  if (!_Param2 && _TopoEval2) {
    _Param2 = CreateFromPoint(_TopoEval2, iSecondPoint);
    ZorQelOutput::GetOut() << "Creating Param2 in ZorDistanceBodyBodyConverge::ZorDistanceBodyBodyConverge\n";
  }
}

bool ZorDistanceBodyBodyConverge::HasEvaluators() const {
  if (_TopoEval1 && _TopoEval2) return true;
  ZorQelnull();
  return false;
}

void ZorDistanceBodyBodyConverge::CreateFirstData() {
  if (!_Param1 || !_Param2 || !_TopoEval1 || !_TopoEval2) {
    ZorQelnull();
    return;
  }
  Measure(_Param1, _Param2, _Distance);
  _BestDistance = _Distance;
  // The best pair gets params of its own instead of the same pointers, so moving the current pair
  // leaves it as it was.
  _BestParam1 = _TopoEval1->CreateParam(_Param1);
  _BestParam2 = _TopoEval2->CreateParam(_Param2);
}

int ZorDistanceBodyBodyConverge::RunOperator() {
  ZorQelOutput& out = ZorQelOutput::GetOut();
  CreateFirstData();
  out << Rule << "---> InitNewton \n";
  // S_OK is 0 and E_FAIL is negative, hence the comparison with 0.
  const bool isReady = InitNewton() >= 0;
  out << ShortRule << "Results after exacting (InitNewton):\n" << ShortRule;
  ZorMathDiagnostic diagnostic = ZorMathFailure;
  if (!isReady) {
    out << "InitNewton Exacting Failed!!\n";
  } else {
    out << "InitNewton Exacting OK!!   _Distance:" << _Distance << "\n";
    // At a resolution of 0.001, a distance below 0.000001 counts as touching and ends the run
    // without a warning.
    const double nullLength = GetFactory()->GetResolution() * 1e-3;
    if (_Distance < nullLength) {
      out << Rule << "---> Distance is NULL, no need to Run converge \n";
      return 0;
    }
    out << Rule << "---> Converge \n";
    diagnostic = Converge();
    out << (diagnostic == ZorMathOK ? "Convergence OK!!\n" : "Convergence Failed!!\n");
  }
  // The return value is 0 for failures too, so a caller learns of one through this warning,
  // appended in mode 701. The key tells a failed refinement of a usable start from a start that
  // failed already.
  if (GetWarningMode() == 701 && diagnostic != ZorMathOK) {
    const char* const key =
        isReady ? "TopOpInDistanceCalcWarningOnlyProjectedSol_ERR_5026" : "TopOpInDistanceCalcWarningFailed_ERR_5024";
    AppendWarning(ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(key, "ZorTopologicalOperators")));
  }
  return 0;
}

HRESULT ZorDistanceBodyBodyConverge::InitNewton() {
  if (GetFactory() && _TopoEval1 && _TopoEval2) return S_OK;
  ZorQelnull();
  return E_FAIL;
}

ZorMathDiagnostic ZorDistanceBodyBodyConverge::Converge() {
  if (!_Param1 || !_Param2 || !HasEvaluators()) return ZorMathFailure;
  const auto getDimensions = [&](const ZorTopoEvalParam* first, const ZorTopoEvalParam* second) {
    return std::pair(_TopoEval1->GetParamSupportDimension(first), _TopoEval2->GetParamSupportDimension(second));
  };
  ZorTopoEvalParam *first = nullptr, *second = nullptr;
  double distance = _Distance;
  constexpr int MostSteps = 20;
  // A criterion of 2 means go on, 1 settled, 0 farther apart. A settled step is still taken over
  // before the loop ends, whereas 0 breaks off first and leaves the former pair in place.
  for (int step = 0, criterion = 2; step < MostSteps && criterion != 1; step++) {
    int isChanged = 0;
    if (NewtonStep(_Param1, _Param2, first, second, distance, isChanged) != ZorMathOK) break;
    if (isChanged) {
      // A step onto another support is kept when it changes the dimensions, say from (2, 2) to (1,
      // 2), and the criterion isn't asked. With equal dimensions the loop ends and the step is
      // dropped.
      if (getDimensions(first, second) == getDimensions(_Param1, _Param2)) break;
    } else {
      criterion = ConvergenceCriteria(distance, _Distance, Settled);
      if (criterion == 0) break;
    }
    _Param1 = first;
    _Param2 = second;
    _Distance = distance;
  }
  // Earlier steps may have gained something even if the last one failed, so the verdict comes from
  // UpdateBest.
  return UpdateBest();
}

ZorMathDiagnostic ZorDistanceBodyBodyConverge::NewtonStep(ZorTopoEvalParam*, ZorTopoEvalParam*, ZorTopoEvalParam*&,
                                                          ZorTopoEvalParam*&, double&, int&) {
  return ZorMathFailure;
}
int ZorDistanceBodyBodyConverge::ConvergenceCriteria(double, double, double) { return 0; }
ZorMathDiagnostic ZorDistanceBodyBodyConverge::UpdateBest() { return ZorMathFailure; }

bool ZorDistanceBodyBodyConverge::Measure(const ZorTopoEvalParam* iFirst, const ZorTopoEvalParam* iSecond, double& oDistance) {
  ZorMathPoint points[2];
  // Both must start as null: GetDistance doesn't touch the second cell when the first place can't
  // be evaluated. The bool matters because a failure also yields distance 0, as if the places
  // touched.
  ZorCell* cells[2] = {nullptr, nullptr};
  oDistance = GetDistance(iFirst, iSecond, points[0], points[1], cells[0], cells[1]);
  return cells[0] && cells[1];
}

double ZorDistanceBodyBodyConverge::GetDistance(const ZorTopoEvalParam* iFirst, const ZorTopoEvalParam* iSecond,
                                                ZorMathPoint& oFirst, ZorMathPoint& oSecond, ZorCell*& oFirstCell,
                                                ZorCell*& oSecondCell) {
  if (!HasEvaluators()) return 0;
  const auto evaluate = [](ZorTopoEval* eval, const ZorTopoEvalParam* param, ZorMathPoint& point, ZorCell*& cell) {
    double coords[3] = {0, 0, 0};
    if (!param || !eval->EvalPoint(param, coords, cell)) cell = nullptr;
    if (cell) point = {coords[0], coords[1], coords[2]};
    return cell != nullptr;
  };
  if (evaluate(_TopoEval1, iFirst, oFirst, oFirstCell) && evaluate(_TopoEval2, iSecond, oSecond, oSecondCell))
    return oFirst.DistanceTo(oSecond);
  ZorQelnull();
  return 0;
}

double ZorDistanceBodyBodyConverge::GetDistance(ZorMathPoint& oFirst, ZorMathPoint& oSecond, ZorCell*& oFirstCell,
                                                ZorCell*& oSecondCell) {
  return GetDistance(_BestParam1, _BestParam2, oFirst, oSecond, oFirstCell, oSecondCell);
}

// Hands out the best params themselves, not copies, and measures them anew.
double ZorDistanceBodyBodyConverge::GetTopoParamResult(ZorTopoEvalParam*& oFirst, ZorTopoEvalParam*& oSecond) {
  oFirst = _BestParam1;
  oSecond = _BestParam2;
  double distance = 0;
  Measure(_BestParam1, _BestParam2, distance);
  return distance;
}
