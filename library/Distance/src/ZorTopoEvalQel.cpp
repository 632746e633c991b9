/*
 * Keeps places on a body as parameter objects and evaluates, nudges and moves them. A place can
 * hold a vertex, an edge with its curves and a face with its surface at once, and the
 * lowest-dimensional of these decides its dimension and its point. The CreateParam overloads build
 * places through Add, and the methods that take a place back check its type by a cast. Moves along
 * a curve go through PlaceOnEdge, which keeps the curve and surface parameters in step, and moves
 * across a face may end on an edge through TakeEdge.
 */
#include "ZorTopoEvalQel.h"

#include <algorithm>
#include <cmath>

#include "ZorGeometricSupport.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

// Reduces a place to its highest-dimensional support. A vertex gives way to a face or an edge, and
// an edge with its curves gives way to a face. A place with just a vertex stays as it is.
void ZorTopoEvalParamQel::ForceOnlyFaceSupport() {
  if (_Face || _Edge) _Vertex = nullptr;
  if (!_Face) return;
  _Edge = nullptr;
  _Curve = _PCurve = nullptr;
}

namespace {

// A null pointer and an object of another type both come out as null, and both are reported, so
// callers need a single test.
const ZorTopoEvalParamQel* Known(const ZorTopoEvalParam* iParam) {
  const auto* const param = dynamic_cast<const ZorTopoEvalParamQel*>(iParam);
  if (!param) ZorQelnull();
  return param;
}
ZorTopoEvalParamQel* Known(ZorTopoEvalParam* iParam) {
  return const_cast<ZorTopoEvalParamQel*>(Known(const_cast<const ZorTopoEvalParam*>(iParam)));
}

// The default argument is evaluated where Refuse is called, so the report carries the caller's
// place and not this one. The result 0 lets callers report and fail in one return.
int Refuse(const std::source_location& iPlace = std::source_location::current()) {
  ZorQelnull(iPlace);
  return 0;
}

void Put(const ZorMathVector& iVector, double* oCoords) {
  oCoords[0] = iVector.X;
  oCoords[1] = iVector.Y;
  oCoords[2] = iVector.Z;
}

// Which part of a step from within a box stays there.
double FindExit(const ZorSurLimits& iBox, const ZorSurParam& iFrom, double iU, double iV) {
  // Works on one direction. From 8 with a step of 4 and a high limit of 10 the share is (10 - 8) /
  // 4 = 0.5. A start already past the limit would give a negative share, which becomes 0. A step
  // of zero from within the limits reaches neither division.
  const auto along = [](double from, double step, double low, double high) {
    if (from + step > high) return std::max((high - from) / step, 0.0);
    if (from + step < low) return std::max((low - from) / step, 0.0);
    return 1.0;
  };
  return std::min(along(iFrom.U, iU, iBox.GetLow().U, iBox.GetHigh().U), along(iFrom.V, iV, iBox.GetLow().V, iBox.GetHigh().V));
}

// The same for older levels: there a step that leads out of the box doesn't start from one of its sides.
double FindExitFromInside(const ZorSurLimits& iBox, const ZorSurParam& iFrom, double iU, double iV) {
  constexpr double Nothing = 1e-9;  // of the step
  const double exit = FindExit(iBox, iFrom, iU, iV);
  const auto startsFromSide = [](double from, double step, double low, double high) {
    return step != 0 && std::min(std::abs(from - low), std::abs(high - from)) < Nothing * std::abs(step);
  };
  // A start on a side blocks the whole step even when the other direction is the one that leaves.
  // In a box from 0 to 10 both ways, (0, 5) with the step (2, 10) has an exit of 0.5 but yields 0.
  const bool isStuck = startsFromSide(iFrom.U, iU, iBox.GetLow().U, iBox.GetHigh().U) ||
                       startsFromSide(iFrom.V, iV, iBox.GetLow().V, iBox.GetHigh().V);
  return exit < 1 && isStuck ? 0 : exit;
}

constexpr double PerturbedShare = 0.001;  // of the way to the farther limit
// Goes toward the farther limit, so a value between the limits stays there: 2 in 0 to 10 becomes
// 2.008. At the exact middle the low limit is taken, and 5 becomes 4.995.
double Perturb(double iValue, double iLow, double iHigh) {
  return iValue + (iHigh - iValue <= iValue - iLow ? iLow - iValue : iHigh - iValue) * PerturbedShare;
}

}  // namespace

// The edge of a place, in the parameters of the curve on which the place moves.
struct ZorTopoEvalParamQel::EdgeSpan {
  const ZorCurve* Curve;
  double Place, Low, High;
  ZorVertex *LowVertex, *HighVertex;
  // Needs an edge that has an edge curve. The curve on the surface is preferred, and Place is read
  // from the parameter that belongs to the chosen curve, so Place, Low and High can be compared.
  explicit EdgeSpan(const ZorTopoEvalParamQel& iParam)
      : Curve(iParam._PCurve ? iParam._PCurve : iParam._Curve),
        Place((iParam._PCurve ? iParam._PCrvParam : iParam._CrvParam).GetValue()),
        LowVertex(iParam._Edge->GetStartVertex()),
        HighVertex(iParam._Edge->GetEndVertex()) {
    const ZorEdgeCurve* const edgeCurve = iParam._Edge->GetEdgeCurve();
    Low = edgeCurve->Convert(iParam._Edge->GetStartParam(), Curve).GetValue();
    High = edgeCurve->Convert(iParam._Edge->GetEndParam(), Curve).GetValue();
    // The chosen curve may run against the edge. Swapping the vertices with the limits keeps
    // LowVertex at Low, which MoveMonoParam relies on when it picks the vertex it has reached.
    if (Low <= High) return;
    std::swap(Low, High);
    std::swap(LowVertex, HighVertex);
  }
};

ZorTopoEvalQel::ZorTopoEvalQel(ZorBody* iBody, ZorGeoFactory* iFactory, ZorTopData* iTopData, unsigned char iChecksBorders)
    : ZorTopoEval(iFactory, iTopData), _Body(iBody), _ChecksBorders(iChecksBorders != 0) {
  if (iBody && iFactory && iTopData && iTopData->GetSoftwareConfiguration()) return;
  ZorQelnull();
  // Without a body, later calls that test for one refuse instead of working with an incomplete set
  // of factory and data.
  _Body = nullptr;
}
ZorTopoEvalQel::~ZorTopoEvalQel() = default;

ZorTopoEvalParamQel* ZorTopoEvalQel::Add() {
  // The list keeps the object and callers get a bare pointer, which they mustn't delete.
  _Params.emplace_back(new ZorTopoEvalParamQel(this));
  return _Params.back().get();
}

ZorTopoEvalParam* ZorTopoEvalQel::CreateParam(ZorFace* iFace, const double* iUV) {
  // Both values at ZordoubleMax mean that there is no place; one alone is let through.
  if (!iFace || !iUV || (iUV[0] == ZordoubleMax && iUV[1] == ZordoubleMax)) return nullptr;
  ZorTopoEvalParamQel* const param = Add();
  param->_Cell = param->_Face = iFace;
  param->_Surface = iFace->GetSurface();
  param->_SurParam = ZorTurnIntoFace(iFace, {iUV[0], iUV[1]});
  if (_ChecksBorders) DecideBestSupportsForParam(param);
  return param;
}

ZorTopoEvalParam* ZorTopoEvalQel::CreateParam(ZorEdge* iEdge, double iW) {
  if (!iEdge || iW == ZordoubleMax) return nullptr;
  ZorTopoEvalParamQel* const param = Add();
  param->_Cell = param->_Edge = iEdge;
  ZorEdgeCurve* const edgeCurve = iEdge->GetEdgeCurve();
  if (!edgeCurve) return param;
  // That of a face of this body, where the edge bounds one.
  const ZorListPtrZorFace faces = _Body ? ZorTopTools::GetBorderedFaces(iEdge, _Body) : ZorListPtrZorFace();
  ZorPCurve* const curve = faces.Size() ? iEdge->GetPCurve(faces[1]) : edgeCurve->GetPCurve();
  if (!curve) return param;
  // The curves must be set before PlaceOnEdge, which fills a parameter just for those that it
  // finds. No face is set, so MoveParam refuses such a place.
  param->_Curve = param->_PCurve = curve;
  param->_Surface = curve->GetSurface();
  param->PlaceOnEdge(edgeCurve->Convert(edgeCurve->CreateParam(iW), curve));
  return param;
}

ZorTopoEvalParam* ZorTopoEvalQel::CreateParam(ZorVertex* iVertex) {
  if (!iVertex) return nullptr;
  ZorTopoEvalParamQel* const param = Add();
  param->_Vertex = iVertex;
  return param;
}

ZorTopoEvalParam* ZorTopoEvalQel::CreateParam(const ZorTopoEvalParam* iParam) {
  const ZorTopoEvalParamQel* const from = Known(iParam);
  if (!from) return nullptr;
  ZorTopoEvalParamQel* const param = Add();
  SetParam(param, from);
  return param;
}

ZorTopoEvalParam* ZorTopoEvalQel::CreateParam(const double* iPoint, ZorTopoEvalCreateParamMode iMode) {
  if (!_Body) {
    ZorQelnull();
    return nullptr;
  }
  const ZorMathPoint point = iPoint ? ZorMathPoint(iPoint[0], iPoint[1], iPoint[2]) : ZorMathPoint();
  ZorGeometricSupport support;
  // Projection goes first unless the mode rules it out, and the nearest support is sought when the
  // mode allows it and projection found none.
  if (iMode != ZorNearestOnly) support = ZorGeometricSupport::FindGeometricSupportFromPoint(_Body, point);
  if (iMode != ZorProjectOnly && !support.IsFound())
    support = ZorGeometricSupport::FindMinDistGeometricSupportFromPoint(_Body, point);
  if (!support.IsFound()) {
    if (support.Cell)
      AppendWarning(
          ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis("TopOpInNewtonConvergeKO_ERR_5020", "ZorTopologicalOperators")));
    return nullptr;
  }
  ZorTopoEvalParamQel* const param = Add();
  param->_Cell = support.Cell;
  param->_Face = support.Face;
  param->_Surface = support.Surface;
  param->_SurParam = support.SurParam;
  param->_Edge = support.Edge;
  param->_Curve = param->_PCurve = support.PCurve;
  param->_CrvParam = param->_PCrvParam = support.CrvParam;
  return param;
}

int ZorTopoEvalQel::SetParam(ZorTopoEvalParam* ioParam, const ZorTopoEvalParam* iFrom) {
  const ZorTopoEvalParamQel* const from = Known(iFrom);
  ZorTopoEvalParamQel* const param = Known(ioParam);
  // Nothing is written unless both are good, so a bad source leaves the target as it was.
  if (!from || !param) return 0;
  *param = *from;
  return 1;
}

void ZorTopoEvalQel::GetQelParam(const ZorTopoEvalParamQel* iParam, ZorCell*& oCell, ZorFace*& oFace, ZorSurface*& oSurface,
                                 ZorEdge*& oEdge, ZorCurve*& oCurve, ZorPCurve*& oPCurve, ZorVertex*& oVertex,
                                 ZorSurParam& oSurParam, ZorCrvParam& oCrvParam, ZorCrvParam& oPCrvParam) {
  if (!Known(iParam)) return;
  oCell = iParam->_Cell;
  oFace = iParam->_Face;
  oSurface = iParam->_Surface;
  oEdge = iParam->_Edge;
  oCurve = iParam->_Curve;
  oPCurve = iParam->_PCurve;
  oVertex = iParam->_Vertex;
  oSurParam = iParam->_SurParam;
  oCrvParam = iParam->_CrvParam;
  oPCrvParam = iParam->_PCrvParam;
}

int ZorTopoEvalQel::GetParamSupportDimension(const ZorTopoEvalParam* iParam) {
  const ZorTopoEvalParamQel* const param = Known(iParam);
  // 0 is also the answer for a failure. The order matters where a place has several supports: one
  // that MoveMonoParam took to the end of an edge has a vertex and an edge, and counts as 0.
  if (!param || param->_Vertex) return 0;
  if (param->HasEdge()) return 1;
  return param->_Face && param->_Surface ? 2 : Refuse();
}

int ZorTopoEvalQel::EvalPoint(const ZorTopoEvalParam* iParam, double* oPoint, ZorCell*& oCell) {
  oCell = nullptr;
  const ZorTopoEvalParamQel* const param = Known(iParam);
  if (!param) return 0;
  ZorMathPoint point;
  if (param->_Vertex) {
    if (!param->_Vertex->GetPoint()) return Refuse();
    point = param->_Vertex->GetMathPoint();
    oCell = param->_Vertex;
  } else if (param->HasEdge()) {
    ZorCrvEvalLocal local;
    if (!MonoParEvaluate(param, ZorCrvEvalCommand::EvalPoint, local)) return 0;
    point = local.Point;
    oCell = param->_Edge;
  } else if (param->_Face && param->_Surface) {
    ZorSurEvalLocal local;
    if (!Evaluate(param, ZorSurEvalCommand::Point, local)) return 0;
    point = local.Point;
    oCell = param->_Face;
  } else {
    return 1;  // nowhere: the point stays
  }
  Put(point - ZorMathPoint(), oPoint);
  return 1;
}

int ZorTopoEvalQel::MonoParEvaluate(const ZorTopoEvalParam* iParam, int iCommand, ZorCrvEvalLocal& oLocal) {
  const ZorTopoEvalParamQel* const param = Known(iParam);
  if (!param || (!param->_PCurve && !param->_Curve)) return 0;
  oLocal = param->_PCurve ? param->_PCurve->Eval(param->_PCrvParam, iCommand) : param->_Curve->Eval(param->_CrvParam, iCommand);
  return 1;
}

// The command is ignored: the output pointers that aren't null choose what is computed, from the
// position up to the third derivative, two numbers for each.
int ZorTopoEvalQel::MonoParEvaluateUV(const ZorTopoEvalParam* iParam, int, double* oUV, double* oFirst, double* oSecond,
                                      double* oThird) {
  const ZorTopoEvalParamQel* const param = Known(iParam);
  if (!param || !param->_PCurve) return 0;
  double* const outputs[] = {oUV, oFirst, oSecond, oThird};
  for (int derivative = 0; derivative < 4; derivative++) {
    if (!outputs[derivative]) continue;
    const ZorSurParam value = param->_PCurve->EvalSurParam(param->_PCrvParam, derivative);
    outputs[derivative][0] = value.U;
    outputs[derivative][1] = value.V;
  }
  return 1;
}

int ZorTopoEvalQel::Evaluate(const ZorTopoEvalParam* iParam, int iCommand, ZorSurEvalLocal& oLocal) {
  const ZorTopoEvalParamQel* const param = Known(iParam);
  if (!param || !param->_Surface) return 0;
  // Reads the surface parameter even for a place on an edge. PlaceOnEdge refreshes it where there
  // is a curve on the surface.
  param->_Surface->Eval(param->_SurParam, iCommand, oLocal);
  return 1;
}

int ZorTopoEvalQel::Evaluate(const ZorTopoEvalParam* iParam, double* oPoint, double* oU, double* oV, double* oUU, double* oUV,
                             double* oVV) {
  ZorSurEvalLocal local;
  if (!Evaluate(iParam, ZorSurEvalCommand::Point | ZorSurEvalCommand::First | ZorSurEvalCommand::Second, local)) return 0;
  Put(local.Point - ZorMathPoint(), oPoint);
  Put(local.U, oU);
  Put(local.V, oV);
  Put(local.UU, oUU);
  Put(local.UV, oUV);
  Put(local.VV, oVV);
  return 1;
}

// Moves the place onto an edge of its face if ZorFindPosition finds one within the tolerance.
// Nothing changes unless that edge has a curve on the face. _SurParam is replaced by the point on
// the edge, so the place can shift a little.
bool ZorTopoEvalParamQel::TakeEdge(double iTolerance) {
  const ZorFacePosition position = ZorFindPosition(_Face, _SurParam, &iTolerance);
  ZorPCurve* const curve = position.Edge ? position.Edge->GetPCurve(_Face) : nullptr;
  if (!curve) return false;
  _Edge = position.Edge;
  _PCurve = curve;
  _Curve = _Edge->GetEdgeCurve();
  PlaceOnEdge(_Edge->GetEdgeCurve()->Convert(position.Param, curve));
  return true;
}

// The parameter must belong to _PCurve if there is one, otherwise to _Curve.
void ZorTopoEvalParamQel::PlaceOnEdge(const ZorCrvParam& iParam) {
  if (_PCurve) {
    _PCrvParam = iParam;
    _SurParam = _PCurve->EvalSurParam(iParam);
  }
  if (_Curve) _CrvParam = _Edge->GetEdgeCurve()->Convert(iParam, _Curve);
}

void ZorTopoEvalQel::DecideBestSupportsForParam(ZorTopoEvalParam* ioParam) {
  // Unlike Known, this passes over a null or foreign object without a report.
  auto* const param = dynamic_cast<ZorTopoEvalParamQel*>(ioParam);
  if (!param) return;
  if (!_Body || !param->_Face)
    ZorQelnull();
  else
    param->TakeEdge(GetFactory()->GetResolution());
}

int ZorTopoEvalQel::PerturbParam(ZorTopoEvalParam* ioParam) {
  ZorTopoEvalParamQel* const param = Known(ioParam);
  if (!param) return 0;
  if (param->_Vertex) return 1;
  if (param->HasEdge()) {
    const ZorTopoEvalParamQel::EdgeSpan span(*param);
    param->PlaceOnEdge(span.Curve->CreateParam(Perturb(span.Place, span.Low, span.High)));
    return 1;
  }
  if (!param->_Face || !param->_Surface) return Refuse();
  double lowU, highU, lowV, highV;
  param->_Face->GetLimits()->GetExtremities(lowU, highU, lowV, highV);
  param->_SurParam = {Perturb(param->_SurParam.U, lowU, highU), Perturb(param->_SurParam.V, lowV, highV)};
  return 1;
}

int ZorTopoEvalQel::MoveMonoParam(ZorTopoEvalParam* ioParam, double iStep, ZorTopoEvalClosePointDiagnostics& oDiagnostic,
                                  double& oRatio, int& oIsChanged) {
  oDiagnostic = ZorMovedInFull;
  oRatio = 1;
  oIsChanged = 0;
  ZorTopoEvalParamQel* const param = Known(ioParam);
  if (!param) return 0;
  if (!param->HasEdge()) return Refuse();
  const ZorTopoEvalParamQel::EdgeSpan span(*param);
  const double tolerance = ZorGetTolerance(GetFactory()).Parameter(), target = span.Place + iStep;
  // A step that would leave the edge by more than the tolerance isn't carried out at all; oRatio
  // tells which part of it would fit. From 8 in 0 to 10, a step of 4 gives (10 - 8) / 4 = 0.5.
  // Steps no longer than the tolerance give 0 instead of a quotient of tiny numbers.
  if (target < span.Low - tolerance || target > span.High + tolerance) {
    const double end = target < span.Low ? span.Low : span.High;
    oRatio = std::abs(iStep) > tolerance ? std::abs((end - span.Place) / iStep) : 0;
    oDiagnostic = ZorMoveCutShort;
    return 1;
  }
  param->PlaceOnEdge(span.Curve->CreateParam(target));
  // Low is tested first, so it wins on an edge shorter than the tolerance. The span still
  // describes the place before the move.
  if (std::abs(target - span.Low) < tolerance)
    param->_Vertex = span.LowVertex;
  else if (std::abs(target - span.High) < tolerance)
    param->_Vertex = span.HighVertex;
  else
    return 1;
  oIsChanged = 1;
  return 1;
}

int ZorTopoEvalQel::MoveParam(ZorTopoEvalParam* ioParam, double iU, double iV, ZorTopoEvalClosePointDiagnostics& oDiagnostic,
                              double& oRatio, int& oIsChanged) {
  oDiagnostic = ZorMovedInFull;
  oRatio = 1;
  oIsChanged = 0;
  ZorTopoEvalParamQel* const param = Known(ioParam);
  if (!param) return 0;
  if (!_Body || !param->_Face || !param->_Surface) return Refuse();

  const ZorSurParam from = param->_SurParam;
  const bool isOlder = GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "ZorTopoEvalQel::ZorTopoEvalQel") <
                       ZorQelVersionLevel_DistanceBodyBody_FpControlForTessMaxAngle;
  const double inBox = (isOlder ? FindExitFromInside : FindExit)(*param->_Face->GetLimits(), from, iU, iV);
  const ZorSurParam target{from.U + inBox * iU, from.V + inBox * iV};
  const bool crossesBorder = _ChecksBorders && inBox > 0 && ZorFindPosition(param->_Face, target).Side > 0;
  // The exit from the face is a share of the step already cut to the box, so it is scaled back to
  // the whole step: 0.5 to the box and half of that to the border make 0.25.
  const double share = crossesBorder ? inBox * ZorFindExit(param->_Face, from, target) : inBox;
  const double resolution = GetFactory()->GetResolution(), nothing = ZorGetTolerance(GetFactory()).Parameter();
  if (share < 1 - nothing) {
    oDiagnostic = ZorMoveCutShort;
    oRatio = share > nothing ? share : 0;
    // Then it stands on the border. Edges may run beside the border of the face by what the makers of the part found good enough.
    if (_ChecksBorders && !isOlder && oRatio == 0) oIsChanged = param->TakeEdge(100 * resolution);
    // The place hasn't been moved to the target. A stop at the border of the face counts as
    // success, one at the box alone gives 0.
    return crossesBorder;
  }
  param->_SurParam = target;
  oIsChanged = _ChecksBorders && param->TakeEdge(resolution);
  return 1;
}
