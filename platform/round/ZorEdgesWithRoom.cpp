/*
 * Finds where balls of given radii can roll along the sharp edges of a body, and what a rounded
 * body has missed of that. The two free functions read the body into a SharpSolid at each call and
 * then go through the edges one by one. ZorRoomOfBalls prepares the room once, from the body
 * before rounding, and can then be asked about several rounded bodies. Edges are matched between
 * platform and engine by their shapes.
 */
#include "round/ZorEdgesWithRoom.h"

#include <BRepAdaptor_Curve.hxx>
#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "round/BallRoller.h"
#include "round/MissedRoom.h"
#include "round/Stretches.h"

std::vector<bool> ZorFindEdgesWithRoom(const ZorBody& iBody, const std::vector<ZorEdgeOfBall>& iEdges, double iLeastRoom) {
  std::vector<bool> haveRoom(iEdges.size());
  // The minimum of an empty list is undefined, so this has to come before the radii are compared.
  if (iEdges.empty()) return haveRoom;
  CallEngine("room of balls", [&] {
    SharpSolid solid;
    solid.Read(ShapeOf(&iBody), 1e-3 * std::ranges::min(iEdges, {}, &ZorEdgeOfBall::Radius).Radius);
    const auto hasRoom = [&](int iEdge, double iRadius) {
      if (iEdge < 0 || !solid.IsSharp(iEdge) || solid.Net().KindOf(iEdge) == 0) return false;
      // Room is counted in radii, and stretches are shares of the edge: with length 10 and radius
      // 2, stretches from 0.1 to 0.4 and from 0.6 to 0.9 give 0.6 times 5, so 3.
      const double length = solid.LengthOf(iEdge) / iRadius;
      double room = 0;
      for (const Stretch& stretch :
           length < iLeastRoom ? std::vector<Stretch>() : FindStretches(solid, iEdge, iRadius, {true, true}, {.MayGoOn = true}))
        room += (stretch.To - stretch.From) * length;
      // With the default of 0 for the least room, the second test alone would accept an edge that
      // has none.
      return room > 0 && room >= iLeastRoom;
    };
    for (std::size_t k = 0; k < iEdges.size(); ++k)
      haveRoom[k] = hasRoom(solid.Net().FindEdge(ShapeOf(iEdges[k].Edge)), iEdges[k].Radius);
    // Ends are gathered in full before any answer is changed, so room passes to direct neighbours
    // only: with edges A, B and C in a row and room at A alone, B becomes true and C stays false.
    TopTools_MapOfShape ends;
    const auto endsOf = [&](std::size_t iEdge) { return PartsOfKind(ShapeOf(iEdges[iEdge].Edge), TopAbs_VERTEX); };
    for (std::size_t k = 0; k < iEdges.size(); ++k)
      for (const TopoDS_Shape& end : haveRoom[k] ? endsOf(k) : std::vector<TopoDS_Shape>()) ends.Add(end);
    for (std::size_t k = 0; k < iEdges.size(); ++k)
      haveRoom[k] = std::ranges::any_of(endsOf(k), [&](const TopoDS_Shape& iEnd) { return ends.Contains(iEnd); });
  });
  return haveRoom;
}

ZorListPtrZorFace ZorFindFacesInStrips(const ZorBody& iBody, const std::vector<ZorEdgeOfBall>& iEdges,
                                       const ZorListPtrZorFace& iFaces) {
  constexpr double step = 0.5;  // in radii
  ZorListPtrZorFace found;
  if (iEdges.empty() || iFaces.Size() == 0) return found;
  CallEngine("faces in strips of balls", [&] {
    SharpSolid solid;
    solid.Read(ShapeOf(&iBody), 1e-3 * std::ranges::min(iEdges, {}, &ZorEdgeOfBall::Radius).Radius);
    const FaceNet& net = solid.Net();
    std::vector<std::pair<int, ZorFace*>> faces;
    const auto hasFoot = [&](int iFace) {  // it stands on something, and has strips of its own there
      return std::ranges::any_of(net.GetFace(iFace).Borders,
                                 [&](int iBorder) { return net.KindOf(net.GetBorder(iBorder).Edge) < 0; });
    };
    for (ZorFace* const face : iFaces)
      if (const int number = net.FindFace(ShapeOf(face)); number >= 0 && !hasFoot(number)) faces.emplace_back(number, face);
    // The ball is tested at 0.99 of its radius because at full size it would touch the faces that
    // it rests on.
    const auto findBall = [&](int iEdge, double iRadius, double iRatio) {
      const BallStation ball = BallRoller(net, iRadius, -net.KindOf(iEdge)).StartAtEdge(net.BordersOf(iEdge)[0], iRatio);
      return ball.IsGood() && solid.IsBallFree(ball.Centre, 0.99 * iRadius) ? std::optional(ball) : std::nullopt;
    };
    const auto gapTo = [&](int iFace, const gp_Vec& iPlace) {
      double gap = 1e300;
      for (const int border : net.GetFace(iFace).Borders) gap = std::min(gap, net.GapToLine(net.GetBorder(border).Edge, iPlace));
      return gap;
    };
    for (const auto& [asked, radius] : iEdges) {
      const int edge = net.FindEdge(ShapeOf(asked));
      if (edge < 0 || !solid.IsSharp(edge) || net.KindOf(edge) == 0) continue;
      Bnd_Box reach = net.GetBoxOfEdge(edge);
      reach.Enlarge(radius);
      const auto isAtEnd = [&](int iFace) {  // what interrupts the edge, or lies beside it, ends the strip
        return std::ranges::any_of(PartsOfKind(net.GetEdge(edge), TopAbs_VERTEX), [&](const TopoDS_Shape& iVertex) {
          return std::ranges::any_of(solid.EdgesAt(solid.FindVertex(iVertex)),
                                     [&](int iEdge) { return solid.BorderOn(iEdge, iFace) >= 0; });
        });
      };
      const auto isNear = [&](const auto& iFace) { return !net.GetBox(iFace.first).IsOut(reach) && !isAtEnd(iFace.first); };
      if (std::ranges::none_of(faces, isNear)) continue;
      const BRepAdaptor_Curve curve(net.GetEdge(edge));
      // Steps are at most half a radius: length 3.2 and radius 2 give 4 samples, at 0.125, 0.375,
      // 0.625 and 0.875. These are the middles of equal parts, so the ends are never sampled.
      const int count = std::max(1, int(std::ceil(solid.LengthOf(edge) / (step * radius))));
      for (int k = 0; k < count; ++k) {
        const double ratio = (k + 0.5) / count;
        const gp_Vec place(curve.Value(std::lerp(curve.FirstParameter(), curve.LastParameter(), ratio)).XYZ());
        // The radius is a first guess that spares the search for a ball where no face is near. The
        // lambda isWithin refers to this variable, so once the contacts of the ball are known it
        // tests against the real width.
        double width = radius;
        const auto isWithin = [&](const auto& iFace) { return isNear(iFace) && gapTo(iFace.first, place) < width; };
        if (std::ranges::none_of(faces, isWithin)) continue;
        const std::optional<BallStation> ball = findBall(edge, radius, ratio);
        if (!ball) continue;
        width = std::max((ball->Point[0] - place).Magnitude(), (ball->Point[1] - place).Magnitude());
        // A face leaves the list as it is found, so later samples and edges can't add it again.
        std::erase_if(faces, [&](const auto& iFace) {
          if (!isWithin(iFace)) return false;
          found.Append(iFace.second);
          return true;
        });
      }
    }
  });
  return found;
}

ZorRoomOfBalls::ZorRoomOfBalls(const ZorBody& iBody, std::vector<ZorEdgeOfBall> iEdges) : _Edges(std::move(iEdges)) {
  CallEngine("room of balls", [&] {
    RoundingTask task;
    // Reads the member, as the parameter has been moved from.
    for (const ZorEdgeOfBall& edge : _Edges) task.Asked.push_back({TopoDS::Edge(ShapeOf(edge.Edge)), edge.Radius});
    _Room = std::make_unique<const MissedRoom>(ShapeOf(&iBody), task, true);
  });
}
// Defined here because MissedRoom has to be complete where its pointer is deleted.
ZorRoomOfBalls::~ZorRoomOfBalls() = default;

double ZorRoomOfBalls::FindMissedShare(const ZorBody& iRounded) const {
  double share = 0;
  CallEngine("room that balls missed", [&] { share = _Room->FindShare({ShapeOf(&iRounded), {}, {}}); });
  return share;
}

std::vector<ZorEdge*> ZorRoomOfBalls::FindMissedEdges(const ZorBody& iRounded) const {
  std::vector<ZorEdge*> missed;
  CallEngine("edges that balls missed", [&] {
    const TopTools_MapOfShape edges = _Room->FindEdges({ShapeOf(&iRounded), {}, {}});
    // Going through the edges asked for, not the engine's map, keeps their order in the answer.
    for (const ZorEdgeOfBall& edge : _Edges)
      if (edges.Contains(ShapeOf(edge.Edge))) missed.push_back(edge.Edge);
  });
  return missed;
}
