/*
 * Grades every joint between neighbouring edges of a wire by comparing the edge ends that meet
 * there. RunOperator builds a Passage for either side, with parameter, tangent and curvature, and
 * stores one Joint for each pair. The getters only read that list, so they have nothing to tell
 * until the operator has run.
 */
#include "curves/ZorWireContinuity.h"

#include <algorithm>

#include "math/ZorMathConstants.h"
#include "topology/ZorBody.h"
#include "topology/ZorDirectedEdge.h"

namespace {

// An end of an edge, seen along the wire.
struct Passage {
  ZorCrvParam Param;
  ZorMathDirection Tangent;
  ZorMathVector Curvature;
  Passage(const ZorDirectedEdge& iEdge, const ZorCrvParam& iParam) : Param(iParam), Tangent(iEdge.GetTangent(iParam)) {
    const ZorCrvEvalLocal place = iEdge.Edge->GetEdgeCurve()->Eval(Param, ZorCrvEvalCommand::EvalUpToSecondDerivative);
    // Curvature is the part of the second derivative across the tangent, over the squared speed.
    // The tangent enters twice, so its sign drops out and the direction of travel doesn't matter.
    if (const double speed = place.First.SquareNorm(); speed > 0)
      Curvature = (place.Second - Tangent * (place.Second * Tangent)) / speed;
  }
};

constexpr double curvatureShare = 0.02;     // by which curvatures may differ and still look the same
constexpr double straightCurvature = 1e-6;  // of a radius of a kilometre

}  // namespace

int ZorTopWireContinuity::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Wire, 1, 1, 1);
  // Otherwise a second run would add its joints to those of the first.
  _Joints.clear();
  for (int i = 1; i <= _Wire->GetNumberOfDomains(); i++) {
    const ZorDomain* const wire = _Wire->GetDomain(i);
    const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(wire);
    for (std::size_t next = wire->IsClosed() ? 0 : 1; next < edges.size(); next++) {
      const ZorDirectedEdge &first = edges[next == 0 ? edges.size() - 1 : next - 1], &second = edges[next];
      const Passage before(first, first.GetLastParam()), after(second, second.GetFirstParam());
      const double angle = before.Tangent.GetAngleTo(after.Tangent);
      const double bend = std::max(before.Curvature.Norm(), after.Curvature.Norm());
      int continuity = 0;
      if (angle <= GetFactory()->GetResolution(1)) {
        // Radii of 100 and 101 differ by 0.000099 in curvature, less than the 0.000201 allowed,
        // and give 2. Radii of 100 and 105 differ by 0.000476 and give 1.
        continuity = (before.Curvature - after.Curvature).Norm() <= curvatureShare * bend + straightCurvature ? 2 : 1;
        // Stands below the test of the angle, so an edge that turns back on its own curve at the
        // same parameter stays a corner.
        if (first.Edge->GetEdgeCurve() == second.Edge->GetEdgeCurve() && before.Param == after.Param) continuity = 3;
      }
      _Joints.push_back({second.GetFirstVertex(), continuity, angle * ZorRadianToDegree});
    }
  }
  return 0;
}

int ZorTopWireContinuity::GetLowestContinuity() const {
  int lowest = 3;
  for (const Joint& joint : _Joints) lowest = std::min(lowest, joint.Continuity);
  return lowest;
}

ZorTopWireContinuity* ZorCreateTopWireContinuity(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire) {
  return iFactory && iWire ? new ZorTopWireContinuity(iFactory, iTopData, iWire) : nullptr;
}
