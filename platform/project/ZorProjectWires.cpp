/*
 * Projects a wire on a shell by choosing a point of the wire and one of its feet on the shell,
 * from which ZorProjectWireFrom follows the wire. The domain that comes back is wrapped in a new
 * body. The result is cleared before the search, so it stays null when no way is found, while the
 * return value is still 0: callers have to look at the result. The creators return null without a
 * factory, wire or shell.
 */
#include "project/ZorProjectWires.h"

#include <algorithm>

#include "project/WireProjector.h"
#include "system/ZorError.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"

ZorTopProjectWiresOnShell::ZorTopProjectWiresOnShell(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                     const ZorMathDirection* iDirection, ZorBody* iWire, ZorBody* iShell)
    : ZorTopOperator(iFactory, iTopData),
      _Wire(iWire),
      _Shell(iShell),
      _Direction(iDirection ? std::optional(*iDirection) : std::nullopt) {}

int ZorTopProjectWiresOnShell::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Wire, 1, 1, 1);
  ZorTopCheckType::IsBodyOneDimensionValid(_Shell, 2, 3, 1);
  if (_Wire->GetNumberOfDomains() != 1) ZorRaise(ZorErrors::TopOpInNonConnectedBody);
  SetResult(nullptr);
  const ZorDomain* const wire = _Wire->GetDomain(1);
  // The settings point into _Direction, so they must not outlive this operator; without a
  // direction the pointer is null.
  const ZorProjectionSettings settings{GetFactory(), _Shell, _Direction ? &*_Direction : nullptr, _MaxDistance,
                                       GetFactory()->GetResolution()};
  // The point of the wire with the foot to begin from, and where that foot should be.
  const ZorDirectedEdge first = ZorGetDirectedEdges(wire).front();
  ZorEdge* edge = first.Edge;
  ZorCrvParam param = first.GetFirstParam();
  ZorMathPoint wanted = edge->GetEdgeCurve()->Eval(param).Point;
  if (_Start && _Start->GetCells<ZorVertex>().Size() > 0) {
    wanted = _Start->GetCells<ZorVertex>()[1]->GetMathPoint();
    const ZorBodyPlace place = ZorFindNearestOnBody(_Wire, wanted);
    edge = static_cast<ZorEdge*>(place.Carrier);
    param = place.CurveParam;
  }
  // The feet belong to the point on the wire; the wanted point only ranks them. With feet 5 and 2
  // away from it, the one at 2 is taken, and equal distances keep the order in which they were
  // found.
  std::vector<ZorBodyPlace> feet =
      ZorFindFeetOnBody(_Shell, edge->GetEdgeCurve()->Eval(param).Point, settings.Direction, _MaxDistance);
  std::ranges::stable_sort(feet, {}, [&](const ZorBodyPlace& foot) { return foot.Point.DistanceTo(wanted); });
  if (feet.empty()) return 0;

  const ZorProjectedDomain projected = ZorProjectWireFrom(wire, edge, param.GetValue(), feet.front(), _Passages, settings);
  if (!projected.Domain) return 0;
  if (_IsWholeOnly && !projected.IsWhole) {
    // The domain already exists in the factory and no body will hold it, so it is removed here.
    GetFactory()->Remove(projected.Domain, 1);
    return 0;
  }
  ZorBody* const result = GetFactory()->CreateBody();
  result->AddDomain(projected.Domain);
  ZorReportProjection(projected, GetJournal());
  _CrossesSharpEdge = projected.CrossesSharpEdge;
  SetResult(result);
  return 0;
}

ZorTopProjectWiresOnShell* ZorCreateTopProjectWiresOnShell(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                           const ZorMathDirection* iDirection, ZorBody* iWire, ZorBody* iShell) {
  return iFactory && iWire && iShell ? new ZorTopProjectWiresOnShell(iFactory, iTopData, iDirection, iWire, iShell) : nullptr;
}

ZorTopSmartProject* ZorCreateTopSmartProject(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, ZorBody* iSupport,
                                             const ZorMathDirection* iDirection) {
  return iFactory && iWire && iSupport ? new ZorTopSmartProject(iFactory, iTopData, iDirection, iWire, iSupport) : nullptr;
}
