#include "geometry/ZorFormulaCurve.h"

#include <Geom_BSplineCurve.hxx>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorGeoFactory.h"
#include "system/ZorError.h"

namespace {

constexpr int Degree = 5;
constexpr int DeepestHalving = 24;
constexpr std::size_t MostNodes = 100000;  // a helix of some ten thousand turns
constexpr double JustBeside = 1e-9;        // of a span: close enough to a knot for its tangent on that side
// Uneven, so that no turn of a periodic formula hides between them.
constexpr double Probes[] = {0.17, 0.31, 0.5, 0.69, 0.83};

// What the curve takes over from the formula at a place, seen from either side.
struct Node {
  double Param;
  ZorCrvEvalLocal Before, After;
  bool IsSmooth = true;
};

// The poles of the piece of degree five that has the place and both derivatives of the nodes.
struct Piece {
  ZorMathPoint Poles[Degree + 1];

  Piece(const Node& iLow, const Node& iHigh) {
    const ZorCrvEvalLocal &low = iLow.After, &high = iHigh.Before;
    const double step = (iHigh.Param - iLow.Param) / Degree, square = step * step * Degree / (Degree - 1);
    Poles[0] = low.Point;
    Poles[1] = low.Point + low.First * step;
    Poles[2] = low.Point + low.First * (2 * step) + low.Second * square;
    Poles[3] = high.Point - high.First * (2 * step) + high.Second * square;
    Poles[4] = high.Point - high.First * step;
    Poles[5] = high.Point;
  }
  ZorMathPoint EvalPoint(double iRatio) const {
    ZorMathPoint points[Degree + 1];
    std::copy(std::begin(Poles), std::end(Poles), points);
    for (int last = Degree; last > 0; last--)
      for (int i = 0; i < last; i++) points[i] += (points[i + 1] - points[i]) * iRatio;
    return points[0];
  }
};

class Fitter {
 public:
  Fitter(const ZorCurveFormula& iFormula, double iTolerance, double iAngle)
      : _Formula(iFormula), _Tolerance(iTolerance), _Angle(iAngle) {}

  std::vector<Node> Fit(const std::vector<double>& iKnots) {
    std::vector<Node> nodes{MakeKnot(iKnots, 0)};
    for (std::size_t i = 1; i < iKnots.size(); i++) Follow(MakeKnot(iKnots, i), 0, nodes);
    return nodes;
  }

 private:
  Node MakeKnot(const std::vector<double>& iKnots, std::size_t iIndex) const {
    const double knot = iKnots[iIndex];
    Node node{knot, {}, {}};
    if (iIndex > 0) node.Before = _Formula(knot - JustBeside * (knot - iKnots[iIndex - 1]));
    if (iIndex + 1 < iKnots.size()) node.After = _Formula(knot + JustBeside * (iKnots[iIndex + 1] - knot));
    node.Before.Point = node.After.Point = _Formula(knot).Point;
    if (iIndex == 0 || iIndex + 1 == iKnots.size()) return node;
    node.IsSmooth = node.Before.First.GetAngleTo(node.After.First) < _Angle;
    if (node.IsSmooth) {
      node.Before.First = node.After.First = (node.Before.First + node.After.First) / 2;
      node.Before.Second = node.After.Second = (node.Before.Second + node.After.Second) / 2;
    }
    return node;
  }

  // Adds the nodes from the last one to this one.
  void Follow(const Node& iTo, int iDepth, std::vector<Node>& ioNodes) const {
    const Node from = ioNodes.back();
    if (IsClose(from, iTo)) {
      ioNodes.push_back(iTo);
      return;
    }
    if (iDepth == DeepestHalving || ioNodes.size() == MostNodes)
      ZorRaise<ZorGeoObIntError>(__FILE__, __LINE__, 51, "TopOpIntInvalidInput", "ZorTopologicalOperators");
    const double middle = (from.Param + iTo.Param) / 2;
    const ZorCrvEvalLocal local = _Formula(middle);
    Follow({middle, local, local}, iDepth + 1, ioNodes);
    Follow(iTo, iDepth + 1, ioNodes);
  }

  bool IsClose(const Node& iLow, const Node& iHigh) const {
    const Piece piece(iLow, iHigh);
    return std::ranges::all_of(Probes, [&](double ratio) {
      const ZorMathPoint exact = _Formula(iLow.Param + (iHigh.Param - iLow.Param) * ratio).Point;
      return piece.EvalPoint(ratio).DistanceTo(exact) <= _Tolerance;
    });
  }

  const ZorCurveFormula& _Formula;
  double _Tolerance, _Angle;
};

// The second derivative goes on through smooth nodes: three knots there, five at kinks.
Handle(Geom_BSplineCurve) Join(const std::vector<Node>& iNodes) {
  std::vector<ZorMathPoint> poles;
  const int count = static_cast<int>(iNodes.size());
  TColStd_Array1OfReal knots(1, count);
  TColStd_Array1OfInteger multiplicities(1, count);
  for (int i = 0; i < count; i++) {
    const Node& node = iNodes[static_cast<std::size_t>(i)];
    const bool isEnd = i == 0 || i + 1 == count;
    knots(i + 1) = node.Param;
    multiplicities(i + 1) = isEnd ? Degree + 1 : node.IsSmooth ? 3 : Degree;
    if (i + 1 == count) break;
    const Node& next = iNodes[static_cast<std::size_t>(i) + 1];
    const Piece piece(node, next);
    if (i == 0) poles.push_back(piece.Poles[0]);
    if (isEnd || !node.IsSmooth) {
      poles.push_back(piece.Poles[1]);
    } else {
      const double back = (node.Param - iNodes[static_cast<std::size_t>(i) - 1].Param) / (next.Param - node.Param);
      poles.push_back(piece.Poles[1] - (piece.Poles[2] - piece.Poles[1]) * back);
    }
    poles.insert(poles.end(), {piece.Poles[2], piece.Poles[3]});
    if (i + 2 == count || !next.IsSmooth) poles.insert(poles.end(), {piece.Poles[4], piece.Poles[5]});
  }
  TColgp_Array1OfPnt points(1, static_cast<int>(poles.size()));
  for (int i = 1; i <= points.Length(); i++) points(i) = ToEngine(poles[static_cast<std::size_t>(i) - 1]);
  return new Geom_BSplineCurve(points, knots, multiplicities, Degree);
}

}  // namespace

ZorCurve* ZorCreateFormulaCurve(ZorGeoFactory* iFactory, const ZorCurveFormula& iFormula, const std::vector<double>& iKnots,
                                double iTolerance) {
  const std::vector<Node> nodes = Fitter(iFormula, iTolerance, iFactory->GetResolution(1)).Fit(iKnots);
  ZorCurve* curve = nullptr;
  CallEngine("curve along a formula", [&] {
    curve = iFactory->CreateEngineCurve(MakeEngineRef(Join(nodes)), {iKnots.front(), iKnots.back()});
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
