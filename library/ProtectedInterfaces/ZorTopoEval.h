#pragma once

#include "ZorBrindleExport.h"
#include "geometry/ZorPCurve.h"
#include "math/ZorMath3x3Matrix.h"
#include "topology/ZorTopOperator.h"

class ZorTopoEval;

// A place on a body. It knows all that carries it: a face, from where it may have come to an edge of it, and from there to a
// vertex. The lowest of them tells how it can move. Made and owned by its evaluator.
class ZorBrindleAPI ZorTopoEvalParam {
 public:
  virtual ~ZorTopoEvalParam() = default;
  virtual void ForceOnlyFaceSupport() = 0;  // forgets edge and vertex; without a face the vertex alone
  virtual ZorTopoEval* GetTopoEval() const { return _TopoEval; }

 protected:
  explicit ZorTopoEvalParam(ZorTopoEval* iTopoEval) : _TopoEval(iTopoEval) {}
  ZorTopoEvalParam(const ZorTopoEvalParam&) = default;
  ZorTopoEvalParam& operator=(const ZorTopoEvalParam&) { return *this; }  // it stays its evaluator's

 private:
  ZorTopoEval* _TopoEval;
};

// How to find the place of a point in space: at its foot, and where there is none at the nearest point; or only one of them.
enum ZorTopoEvalCreateParamMode : int { ZorProjectElseNearest = 0, ZorNearestOnly = 1, ZorProjectOnly = 2 };
enum ZorTopoEvalClosePointDiagnostics : int { ZorMovedInFull = 0, ZorMoveCutShort = 1 };
enum ZorTopoEvalContinuity : int { ZorContinuityUnknown = 0 };

// Places on one body: makes, evaluates and moves them. Ints answer 1 for success and 0 for failure.
class ZorBrindleAPI ZorTopoEval : public ZorTopOperator {
 public:
  ZorTopoEval(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}

  // Three coordinates; null is the origin. Null when the body has no such place.
  virtual ZorTopoEvalParam* CreateParam(const double* iPoint, ZorTopoEvalCreateParamMode iMode) = 0;
  virtual ZorTopoEvalParam* CreateParam(const ZorTopoEvalParam* iParam) = 0;
  virtual int SetParam(ZorTopoEvalParam* ioParam, const ZorTopoEvalParam* iFrom) = 0;  // all but the evaluator
  virtual ZorTopoEvalParam* GetNextConnectingSupportParam(const ZorTopoEvalParam* iParam, int iNumber) = 0;
  virtual int GetParamSupportContinuity(const ZorTopoEvalParam* iParam, ZorTopoEvalContinuity& oContinuity) = 0;
  virtual int GetParamSupportDimension(const ZorTopoEvalParam* iParam) = 0;  // 2 in a face, 1 on an edge, 0 at a vertex
  virtual int IsParamOnExternalBorder(const ZorTopoEvalParam* iParam) = 0;
  virtual int IsParamOnInternalBorder(const ZorTopoEvalParam* iParam) = 0;

  // Both tell which part of the step fits when it doesn't fit as a whole: the place then stays. Reaching a border gives it the
  // edge, reaching an end the vertex, told by `oIsChanged`.
  virtual int MoveParam(ZorTopoEvalParam* ioParam, double iU, double iV, ZorTopoEvalClosePointDiagnostics& oDiagnostic,
                        double& oRatio, int& oIsChanged) = 0;
  virtual int MoveMonoParam(ZorTopoEvalParam* ioParam, double iStep, ZorTopoEvalClosePointDiagnostics& oDiagnostic,
                            double& oRatio, int& oIsChanged) = 0;
  virtual int PerturbParam(ZorTopoEvalParam* ioParam) = 0;  // a little away from the nearer limits

  virtual int EvalPoint(const ZorTopoEvalParam* iParam, double* oPoint, ZorCell*& oCell) = 0;
  // Along the edge that carries it.
  virtual int MonoParEvaluate(const ZorTopoEvalParam* iParam, int iCommand, ZorCrvEvalLocal& oLocal) = 0;
  // The same in the parameter plane: (u, v), and the derivatives that are asked for.
  virtual int MonoParEvaluateUV(const ZorTopoEvalParam* iParam, int iCommand, double* oUV, double* oFirst, double* oSecond,
                                double* oThird) = 0;
  // Of the surface, three components each.
  virtual int Evaluate(const ZorTopoEvalParam* iParam, double* oPoint, double* oU, double* oV, double* oUU, double* oUV,
                       double* oVV) = 0;
  virtual int Evaluate(const ZorTopoEvalParam* iParam, int iCommand, ZorSurEvalLocal& oLocal) = 0;
  virtual void ApplyTransformation(const ZorMath3x3Matrix& iMatrix, const ZorMathVector& iTranslation) = 0;
};
