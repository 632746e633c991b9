#include "round/ZorEdgesWithRoom.h"

#include <algorithm>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "round/Stretches.h"

std::vector<bool> ZorFindEdgesWithRoom(const ZorBody& iBody, const std::vector<ZorEdgeOfBall>& iEdges) {
  std::vector<bool> haveRoom(iEdges.size());
  if (iEdges.empty()) return haveRoom;
  CallEngine("room of balls", [&] {
    SharpSolid solid;
    solid.Read(ShapeOf(&iBody), 1e-3 * std::ranges::min(iEdges, {}, &ZorEdgeOfBall::Radius).Radius);
    for (std::size_t k = 0; k < iEdges.size(); ++k) {
      const int edge = solid.Net().FindEdge(ShapeOf(iEdges[k].Edge));
      haveRoom[k] = edge >= 0 && solid.IsSharp(edge) &&
                    (solid.Net().KindOf(edge) == 0 || !FindStretches(solid, edge, iEdges[k].Radius, true, true).empty());
    }
    TopTools_MapOfShape ends;
    const auto endsOf = [&](std::size_t iEdge) { return PartsOfKind(ShapeOf(iEdges[iEdge].Edge), TopAbs_VERTEX); };
    for (std::size_t k = 0; k < iEdges.size(); ++k)
      for (const TopoDS_Shape& end : haveRoom[k] ? endsOf(k) : std::vector<TopoDS_Shape>()) ends.Add(end);
    for (std::size_t k = 0; k < iEdges.size(); ++k)
      haveRoom[k] = std::ranges::any_of(endsOf(k), [&](const TopoDS_Shape& iEnd) { return ends.Contains(iEnd); });
  });
  return haveRoom;
}
