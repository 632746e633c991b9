#include "geometry/ZorFormulaCurve.h"

#include <Geom_BSplineCurve.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorGeoFactory.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr int DeepestHalving = 24;
constexpr std::size_t MostNodes = 100000;  // a helix of some ten thousand turns
constexpr int StretchSteps = 12;
constexpr double JustBeside = 1e-9;  // of a span: close enough to a knot for its tangent on that side
constexpr double SameJump = 1e-3;    // of a derivative: noise, or made even on both sides
// Uneven, so that no turn of a periodic formula hides between them.
constexpr double Probes[] = {0.17, 0.31, 0.5, 0.69, 0.83};

// What the curve takes over from the formula at a place, seen from either side.
struct FormulaNode {
  double Param;
  ZorCrvEvalLocal Before, After;
  int Continuity;  // number of derivatives that go on through it
};

// The poles of the piece that has the place and the derivatives of the nodes.
struct Piece {
  int Degree;
  ZorMathPoint Poles[6];

  Piece(const FormulaNode& iLow, const FormulaNode& iHigh, int iDegree) : Degree(iDegree) {
    const ZorCrvEvalLocal &low = iLow.After, &high = iHigh.Before;
    const double step = (iHigh.Param - iLow.Param) / Degree, square = step * step * Degree / (Degree - 1);
    Poles[0] = low.Point;
    Poles[1] = low.Point + low.First * step;
    if (Degree == 5) {
      Poles[2] = low.Point + low.First * (2 * step) + low.Second * square;
      Poles[3] = high.Point - high.First * (2 * step) + high.Second * square;
    }
    Poles[Degree - 1] = high.Point - high.First * step;
    Poles[Degree] = high.Point;
  }
  ZorMathPoint EvalPoint(double iRatio) const {
    ZorMathPoint points[6];
    std::copy(std::begin(Poles), std::end(Poles), points);
    for (int last = Degree; last > 0; last--)
      for (int i = 0; i < last; i++) points[i] += (points[i + 1] - points[i]) * iRatio;
    return points[0];
  }
};

// Lets both sides of a knot have the same derivative where they nearly do.
bool MakeEven(ZorMathVector& ioBefore, ZorMathVector& ioAfter) {
  if ((ioAfter - ioBefore).Norm() > SameJump * (ioBefore.Norm() + ioAfter.Norm())) return false;
  ioBefore = ioAfter = (ioBefore + ioAfter) / 2;
  return true;
}

class Fitter {
 public:
  Fitter(const ZorCurveFormula& iFormula, const ZorFormulaFit& iFit, double iAngle)
      : _Formula(iFormula), _Fit(iFit), _Angle(iAngle) {}

  // Halves each span until it fits. Nothing when one never does.
  std::vector<FormulaNode> Halve(const std::vector<double>& iKnots) const {
    std::vector<FormulaNode> nodes{MakeKnot(iKnots, 0)};
    for (std::size_t i = 1; i < iKnots.size(); i++)
      if (!Follow(MakeKnot(iKnots, i), 0, nodes)) return {};
    return nodes;
  }
  // Makes each arc as long as it can be: fewer of them, for more work. Stops when there are too many all the same.
  std::vector<FormulaNode> Stretch(const std::vector<double>& iKnots) const {
    std::vector<FormulaNode> nodes{MakeKnot(iKnots, 0)};
    for (std::size_t i = 1; i < iKnots.size(); i++) {
      const FormulaNode knot = MakeKnot(iKnots, i);
      while (!IsClose(nodes.back(), knot) && !HasTooManyArcs(nodes)) nodes.push_back(FindFarthest(nodes.back(), knot));
      nodes.push_back(knot);
    }
    return nodes;
  }
  bool HasTooManyArcs(const std::vector<FormulaNode>& iNodes) const {
    return _Fit.MostArcs > 0 && iNodes.size() > static_cast<std::size_t>(_Fit.MostArcs) + 1;
  }

 private:
  FormulaNode MakeNode(double iParam) const {
    const ZorCrvEvalLocal local = _Formula(iParam);
    return {iParam, local, local, _Fit.Degree == 5 ? 2 : 1};
  }

  FormulaNode MakeKnot(const std::vector<double>& iKnots, std::size_t iIndex) const {
    const double knot = iKnots[iIndex];
    FormulaNode node{knot, {}, {}, 0};
    if (iIndex > 0) node.Before = _Formula(knot - JustBeside * (knot - iKnots[iIndex - 1]));
    if (iIndex + 1 < iKnots.size()) node.After = _Formula(knot + JustBeside * (iKnots[iIndex + 1] - knot));
    node.Before.Point = node.After.Point = _Formula(knot).Point;
    if (iIndex == 0 || iIndex + 1 == iKnots.size()) return node;
    ZorMathVector &before = node.Before.First, &after = node.After.First;
    if (before.GetAngleTo(after) >= _Angle) return node;
    // One direction; each side keeps its pace.
    const double paceBefore = before.Norm(), paceAfter = after.Norm();
    if (paceBefore > 0 && paceAfter > 0) {
      const ZorMathVector along(ZorMathDirection(before / paceBefore + after / paceAfter));
      before = along * paceBefore;
      after = along * paceAfter;
    }
    if (!MakeEven(before, after)) return node;
    node.Continuity = _Fit.Degree == 5 && MakeEven(node.Before.Second, node.After.Second) ? 2 : 1;
    return node;
  }

  // Adds the nodes from the last one to this one.
  bool Follow(const FormulaNode& iTo, int iDepth, std::vector<FormulaNode>& ioNodes) const {
    const FormulaNode from = ioNodes.back();
    if (IsClose(from, iTo)) {
      ioNodes.push_back(iTo);
      return true;
    }
    if (iDepth == DeepestHalving || ioNodes.size() >= MostNodes) return false;
    return Follow(MakeNode((from.Param + iTo.Param) / 2), iDepth + 1, ioNodes) && Follow(iTo, iDepth + 1, ioNodes);
  }

  FormulaNode FindFarthest(const FormulaNode& iFrom, const FormulaNode& iTo) const {
    double reached = iFrom.Param, missed = iTo.Param;
    for (int step = 0; step < StretchSteps || reached == iFrom.Param; step++) {
      const double middle = (reached + missed) / 2;
      if (step > DeepestHalving || IsClose(iFrom, MakeNode(middle)))
        reached = middle;
      else
        missed = middle;
    }
    return MakeNode(reached);
  }

  bool IsClose(const FormulaNode& iLow, const FormulaNode& iHigh) const {
    const Piece piece(iLow, iHigh, _Fit.Degree);
    return std::ranges::all_of(Probes, [&](double ratio) {
      const ZorMathPoint exact = _Formula(iLow.Param + (iHigh.Param - iLow.Param) * ratio).Point;
      const ZorMathPoint fitted = piece.EvalPoint(ratio);
      return (_Fit.Distance ? _Fit.Distance(exact, fitted) : fitted.DistanceTo(exact)) <= _Fit.Tolerance;
    });
  }

  const ZorCurveFormula& _Formula;
  const ZorFormulaFit& _Fit;
  double _Angle;
};

// Every derivative that goes on through a node takes a knot and a pole away.
ZorFormulaSpline Join(const std::vector<FormulaNode>& iNodes, int iDegree) {
  std::vector<ZorMathPoint> poles{iNodes.front().After.Point};
  std::vector<double> knots;
  std::vector<int> multiplicities;
  for (std::size_t i = 0; i < iNodes.size(); i++) {
    const FormulaNode& node = iNodes[i];
    const bool isLast = i + 1 == iNodes.size();
    knots.push_back(node.Param);
    multiplicities.push_back(i == 0 || isLast ? iDegree + 1 : iDegree - node.Continuity);
    if (isLast) break;
    const FormulaNode& next = iNodes[i + 1];
    const Piece piece(node, next, iDegree);
    if (node.Continuity == 2 && i > 0) {
      const double back = (node.Param - iNodes[i - 1].Param) / (next.Param - node.Param);
      poles.push_back(piece.Poles[1] - (piece.Poles[2] - piece.Poles[1]) * back);
    } else {
      poles.push_back(piece.Poles[1]);
    }
    if (iDegree == 5) poles.insert(poles.end(), {piece.Poles[2], piece.Poles[3]});
    const int onwards = i + 2 == iNodes.size() ? 0 : next.Continuity;
    if (onwards < 2) poles.push_back(piece.Poles[iDegree - 1]);
    if (onwards < 1) poles.push_back(piece.Poles[iDegree]);
  }
  return {ZorKnotVector(iDegree, std::move(knots), std::move(multiplicities)), std::move(poles)};
}

}  // namespace

std::optional<ZorFormulaSpline> ZorFitFormula(const ZorGeoFactory* iFactory, const ZorCurveFormula& iFormula,
                                              const std::vector<double>& iKnots, const ZorFormulaFit& iFit) {
  const Fitter fitter(iFormula, iFit, iFactory->GetResolution(1));
  std::vector<FormulaNode> nodes = fitter.Halve(iKnots);
  if (fitter.HasTooManyArcs(nodes)) nodes = fitter.Stretch(iKnots);
  if (nodes.empty() || fitter.HasTooManyArcs(nodes)) return {};
  return Join(nodes, iFit.Degree);
}

ZorCurve* ZorCreateFormulaCurve(ZorGeoFactory* iFactory, const ZorCurveFormula& iFormula, const std::vector<double>& iKnots,
                                double iTolerance) {
  ZorFormulaFit fit;
  fit.Tolerance = iTolerance;
  const std::optional<ZorFormulaSpline> spline = ZorFitFormula(iFactory, iFormula, iKnots, fit);
  if (!spline) ZorRaise<ZorGeoObIntError>(ZorErrors::TopOpIntInvalidInput);
  // Not by the factory's door for splines, which bounds the number of points: a long helix has more.
  const std::vector<double>& knots = spline->Knots.GetKnots();
  TColgp_Array1OfPnt points(1, static_cast<int>(spline->Points.size()));
  std::ranges::transform(spline->Points, points.begin(), [](const ZorMathPoint& point) { return ToEngine(point); });
  TColStd_Array1OfReal engineKnots(1, static_cast<int>(knots.size()));
  TColStd_Array1OfInteger multiplicities(1, engineKnots.Length());
  std::ranges::copy(knots, engineKnots.begin());
  std::ranges::copy(spline->Knots.GetMultiplicities(), multiplicities.begin());
  ZorCurve* curve = nullptr;
  CallEngine("curve along a formula", [&] {
    const Handle(Geom_Curve) engineCurve = new Geom_BSplineCurve(points, engineKnots, multiplicities, spline->Knots.GetDegree());
    curve = iFactory->CreateEngineCurve(MakeEngineRef(engineCurve), {knots.front(), knots.back()});
  });
  return curve;
}

ZorCurveFormula ZorMakeHelixFormula(const ZorMathAxis& iFrame, double iRadius, double iRadiusStep, double iHeightStep) {
  return [=, growth = iRadiusStep / Zor2PI, climb = iHeightStep / Zor2PI](double angle) {
    const double radius = iRadius + growth * angle;
    const ZorMathVector towards = iFrame.First * std::cos(angle) + iFrame.Second * std::sin(angle);
    const ZorMathVector onwards = iFrame.Second * std::cos(angle) - iFrame.First * std::sin(angle);
    return ZorCrvEvalLocal{iFrame.Origin + towards * radius + iFrame.Third * (climb * angle),
                           towards * growth + onwards * radius + iFrame.Third * climb, onwards * (2 * growth) - towards * radius};
  };
}
