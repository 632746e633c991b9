#include "round/ZorEdgesWithRoom.h"

#include <algorithm>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "round/Stretches.h"

std::vector<bool> ZorFindEdgesWithRoom(const ZorBody& iBody, const std::vector<ZorEdgeOfBall>& iEdges, double iLeastRoom) {
  std::vector<bool> haveRoom(iEdges.size());
  if (iEdges.empty()) return haveRoom;
  CallEngine("room of balls", [&] {
    SharpSolid solid;
    solid.Read(ShapeOf(&iBody), 1e-3 * std::ranges::min(iEdges, {}, &ZorEdgeOfBall::Radius).Radius);
    const auto hasRoom = [&](int iEdge, double iRadius) {
      if (iEdge < 0 || !solid.IsSharp(iEdge) || solid.Net().KindOf(iEdge) == 0) return false;
      const double length = solid.LengthOf(iEdge) / iRadius;
      double room = 0;
      for (const Stretch& stretch :
           length < iLeastRoom ? std::vector<Stretch>() : FindStretches(solid, iEdge, iRadius, {true, true}, {.MayGoOn = true}))
        room += (stretch.To - stretch.From) * length;
      return room > 0 && room >= iLeastRoom;
    };
    for (std::size_t k = 0; k < iEdges.size(); ++k)
      haveRoom[k] = hasRoom(solid.Net().FindEdge(ShapeOf(iEdges[k].Edge)), iEdges[k].Radius);
    TopTools_MapOfShape ends;
    const auto endsOf = [&](std::size_t iEdge) { return PartsOfKind(ShapeOf(iEdges[iEdge].Edge), TopAbs_VERTEX); };
    for (std::size_t k = 0; k < iEdges.size(); ++k)
      for (const TopoDS_Shape& end : haveRoom[k] ? endsOf(k) : std::vector<TopoDS_Shape>()) ends.Add(end);
    for (std::size_t k = 0; k < iEdges.size(); ++k)
      haveRoom[k] = std::ranges::any_of(endsOf(k), [&](const TopoDS_Shape& iEnd) { return ends.Contains(iEnd); });
  });
  return haveRoom;
}
