#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <algorithm>
#include <cmath>
#include <deque>
#include <numeric>

#include "engine/ZorShapeParts.h"
#include "round/SolidRounderRun.h"
#include "round/StripSplitting.h"

// Whether the ends of two strips take each other's place on a short edge between them, at a ledge: the later one then goes on
// over the fillet of the first. One that takes all of it waits for the other.
bool SolidRounderRun::IsLedgeTaken(const StripCluster& iCluster, const std::vector<StripCluster>& iReady) const {
  const auto isCap = [](const StripTip& iTip) { return iTip.Edge >= 0 && iTip.How == StripFinish::Cap && iTip.Cap >= 0; };
  const auto reachOf = [&](const StripTip& iTip, const gp_Vec& iWay) {
    double reach = 0;
    for (const TopoDS_Vertex& corner : iTip.End.Corners)
      if (!corner.IsNull())
        reach = std::max(reach, (gp_Vec(BRep_Tool::Pnt(corner).XYZ()) - _Solid.PointOf(iTip.Vertex)) * iWay / iWay.Magnitude());
    return reach;
  };
  const auto isReady = [&](int iChain) {
    return std::ranges::any_of(
        iReady, [&](const StripCluster& iOther) { return std::ranges::find(iOther.Chains, iChain) != iOther.Chains.end(); });
  };
  for (const int index : iCluster.Chains)
    for (const StripTip& tip : _Plan.Chains[index].Tips) {
      if (!isCap(tip)) continue;
      for (const SharpSolid::EdgeWay& side : _Solid.FindSidesOfCap(tip.Vertex, tip.Edge, tip.Cap)) {
        const auto others = _Plan.Endings.find(side.Vertex);
        if (others == _Plan.Endings.end()) continue;
        const double left = side.Way.Magnitude() - 0.01 * _Plan.Chains[index].Radius - reachOf(tip, side.Way);
        for (const ChainEnd& ending : others->second) {
          const StripChain& other = _Plan.Chains[ending.Chain];
          if (ending.Chain == index || other.Of.Sign != _Plan.Chains[index].Of.Sign) continue;
          if (left < 0) return true;
          if (isReady(ending.Chain) && isCap(other.Tips[ending.Tip]) &&
              reachOf(other.Tips[ending.Tip], side.Way.Reversed()) > left)
            return true;
        }
      }
    }
  return false;
}
