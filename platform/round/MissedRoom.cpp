/*
 * Measures how much of the asked edges stayed sharp although the ball had room there. The
 * constructor samples the solid as given and keeps the places where a ball fits, with the length
 * each stands for. FindPlaces then picks those that still lie on a visibly sharp edge of a result;
 * FindShare sums their lengths and FindEdges collects their edges. One object can judge several
 * results, as the queries don't change it.
 */
#include "round/MissedRoom.h"

#include <BRepAdaptor_Curve.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "round/BallRoller.h"
#include "round/SharpSolid.h"

static constexpr double leastAngle = 0.17;  // less is hardly seen
static constexpr double mostAngle = 2.9;  // as keen as a blade: strips there cost skin beside it, and are taken back in any order

MissedRoom::MissedRoom(const TopoDS_Shape& iSolid, const RoundingTask& iTask, bool iIsPastGrooves) {
  constexpr double step = 0.7;  // in radii
  constexpr int fewest = 4;
  const double least = iIsPastGrooves ? 0.994 : 0.99;  // in radii: what of it has to be free
  SharpSolid solid;
  solid.Read(iSolid, 1e-3 * iTask.SmallestRadius());
  for (const EdgeToRound& asked : iTask.Asked) {
    const int edge = solid.Net().FindEdge(asked.Edge);
    if (edge < 0 || !solid.IsSharp(edge) || solid.Net().KindOf(edge) == 0) continue;
    const int border = solid.Net().BordersOf(edge)[0];
    const BallRoller roller(solid.Net(), asked.Radius, -solid.Net().KindOf(edge));
    const BRepAdaptor_Curve curve(asked.Edge);
    // An edge 10 long with a radius of 2 gives 10 / 1.4, rounded up to 8 pieces of 1.25, with a
    // ball tried at the middle of each. Short edges still get 4.
    const int count = std::max(fewest, int(std::ceil(solid.LengthOf(edge) / (step * asked.Radius))));
    for (int k = 0; k < count; ++k) {
      const double ratio = (k + 0.5) / count;
      const double angle = std::abs(solid.Net().AngleAt(border, ratio));
      if (angle < leastAngle || angle > mostAngle) continue;
      const BallStation ball = iIsPastGrooves ? roller.StartBeyondGrooves(border, ratio) : roller.StartAtEdge(border, ratio);
      // The ball touches its supports, so a slightly smaller one is tested: for a radius of 5 it
      // is 4.95, or 4.97 past grooves.
      if (!ball.IsGood() || !solid.IsBallFree(ball.Centre, least * asked.Radius)) continue;
      const gp_Pnt at = curve.Value(std::lerp(curve.FirstParameter(), curve.LastParameter(), ratio));
      _Places.push_back({gp_Vec(at.XYZ()), solid.LengthOf(edge) / count, asked.Radius, asked.Edge});
      _Length += _Places.back().Length;
    }
  }
}

double MissedRoom::FindShare(const RoundedSolid& iRounded) const {
  double missed = 0;
  for (const Place& place : FindPlaces(iRounded)) missed += place.Length;
  // Without places both lengths are 0; the test avoids dividing by it.
  return missed > 0 ? missed / _Length : 0;
}

TopTools_MapOfShape MissedRoom::FindEdges(const RoundedSolid& iRounded) const {
  TopTools_MapOfShape edges;
  for (const Place& place : FindPlaces(iRounded)) edges.Add(place.Edge);
  return edges;
}

// That are still sharp.
std::vector<MissedRoom::Place> MissedRoom::FindPlaces(const RoundedSolid& iRounded) const {
  constexpr double beside = 0.05;  // in radii
  if (_Places.empty()) return {};
  SharpSolid solid;
  solid.Read(iRounded.Shape, 1e-3 * _Places[0].Radius);
  const auto isSeen = [&](int iEdge) {  // free corner faces join others at a small angle
    // One of three spots with enough angle is enough, so an edge that fades out still counts.
    return std::ranges::any_of(std::array{0.1, 0.5, 0.9}, [&](double iRatio) {
      return std::abs(solid.Net().AngleAt(solid.Net().BordersOf(iEdge)[0], iRatio)) >= leastAngle;
    });
  };
  std::vector<std::pair<Bnd_Box, int>> sharp;
  for (int edge = 0; edge < solid.Net().GetEdgeCount(); ++edge)
    if (solid.IsSharp(edge) && isSeen(edge)) sharp.emplace_back(solid.Net().GetBoxOfEdge(edge), edge);
  std::vector<Place> places = _Places;
  // A place stays if a sharp edge passes within 0.05 radii, 0.2 for a radius of 4. The boxes spare
  // the measuring of edges far away.
  std::erase_if(places, [&](const Place& iPlace) {
    Bnd_Box near;
    near.Set(gp_Pnt(iPlace.Point.XYZ()));
    near.Enlarge(beside * iPlace.Radius);
    return std::ranges::none_of(sharp, [&](const auto& iSharp) {
      return !near.IsOut(iSharp.first) && solid.Net().GapToLine(iSharp.second, iPlace.Point) < beside * iPlace.Radius;
    });
  });
  return places;
}
