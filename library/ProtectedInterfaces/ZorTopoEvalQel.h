#pragma once

#include <memory>
#include <vector>

#include "ZorTopoEval.h"

class ZorBrindleAPI ZorTopoEvalParamQel : public ZorTopoEvalParam {
 public:
  void ForceOnlyFaceSupport() override;

 private:
  friend class ZorTopoEvalQel;
  struct EdgeSpan;
  explicit ZorTopoEvalParamQel(ZorTopoEval* iTopoEval) : ZorTopoEvalParam(iTopoEval) {}
  bool HasEdge() const { return _Edge && (_Curve || _PCurve); }
  bool TakeEdge(double iTolerance);             // of the face's border, where the place lies on it
  void PlaceOnEdge(const ZorCrvParam& iParam);  // on the p-curve, else on the curve

  ZorCell* _Cell = nullptr;  // on which it was made; none for a vertex
  ZorFace* _Face = nullptr;
  ZorSurface* _Surface = nullptr;  // of the face, else that of the p-curve
  ZorEdge* _Edge = nullptr;
  ZorCurve* _Curve = nullptr;  // carries `_CrvParam`
  ZorPCurve* _PCurve = nullptr;
  ZorVertex* _Vertex = nullptr;
  ZorSurParam _SurParam;
  ZorCrvParam _CrvParam, _PCrvParam;
};

// The evaluator of a body of the factory. It makes nothing there. With border checks places stay in their faces, else only within
// the parameter limits of these.
class ZorBrindleAPI ZorTopoEvalQel : public ZorTopoEval {
 public:
  ZorTopoEvalQel(ZorBody* iBody, ZorGeoFactory* iFactory, ZorTopData* iTopData, unsigned char iChecksBorders);
  ~ZorTopoEvalQel() override;
  int GivesBodyAsResult() override { return 0; }

  ZorTopoEvalParam* CreateParam(const double* iPoint, ZorTopoEvalCreateParamMode iMode) override;
  ZorTopoEvalParam* CreateParam(const ZorTopoEvalParam* iParam) override;
  int SetParam(ZorTopoEvalParam* ioParam, const ZorTopoEvalParam* iFrom) override;
  // Nothing is known of these.
  ZorTopoEvalParam* GetNextConnectingSupportParam(const ZorTopoEvalParam*, int) override { return nullptr; }
  int GetParamSupportContinuity(const ZorTopoEvalParam*, ZorTopoEvalContinuity&) override { return 0; }
  int GetParamSupportDimension(const ZorTopoEvalParam* iParam) override;
  int IsParamOnExternalBorder(const ZorTopoEvalParam*) override { return 0; }
  int IsParamOnInternalBorder(const ZorTopoEvalParam*) override { return 0; }
  int MoveParam(ZorTopoEvalParam* ioParam, double iU, double iV, ZorTopoEvalClosePointDiagnostics& oDiagnostic, double& oRatio,
                int& oIsChanged) override;
  int MoveMonoParam(ZorTopoEvalParam* ioParam, double iStep, ZorTopoEvalClosePointDiagnostics& oDiagnostic, double& oRatio,
                    int& oIsChanged) override;
  int PerturbParam(ZorTopoEvalParam* ioParam) override;
  int EvalPoint(const ZorTopoEvalParam* iParam, double* oPoint, ZorCell*& oCell) override;
  int MonoParEvaluate(const ZorTopoEvalParam* iParam, int iCommand, ZorCrvEvalLocal& oLocal) override;
  int MonoParEvaluateUV(const ZorTopoEvalParam* iParam, int iCommand, double* oUV, double* oFirst, double* oSecond,
                        double* oThird) override;
  int Evaluate(const ZorTopoEvalParam* iParam, double* oPoint, double* oU, double* oV, double* oUU, double* oUV,
               double* oVV) override;
  int Evaluate(const ZorTopoEvalParam* iParam, int iCommand, ZorSurEvalLocal& oLocal) override;
  void ApplyTransformation(const ZorMath3x3Matrix&, const ZorMathVector&) override {}

  // Null for a missing cell or parameter; (u, v) and w are missing when they are ZordoubleMax, (u, v) when both are.
  virtual ZorTopoEvalParam* CreateParam(ZorVertex* iVertex);
  virtual ZorTopoEvalParam* CreateParam(ZorEdge* iEdge, double iW);  // on the edge curve; it stays on the edge
  virtual ZorTopoEvalParam* CreateParam(ZorFace* iFace, const double* iUV);
  virtual void GetQelParam(const ZorTopoEvalParamQel* iParam, ZorCell*& oCell, ZorFace*& oFace, ZorSurface*& oSurface,
                           ZorEdge*& oEdge, ZorCurve*& oCurve, ZorPCurve*& oPCurve, ZorVertex*& oVertex, ZorSurParam& oSurParam,
                           ZorCrvParam& oCrvParam, ZorCrvParam& oPCrvParam);
  virtual void DecideBestSupportsForParam(ZorTopoEvalParam* ioParam);  // gives it the edge that it lies on

 private:
  ZorTopoEvalParamQel* Add();

  ZorBody* _Body;
  bool _ChecksBorders;
  std::vector<std::unique_ptr<ZorTopoEvalParamQel>> _Params;
};
