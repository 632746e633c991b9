/*
 * Finds the edges of a sharp chain where a wall bends about as tightly as the ball or tighter,
 * joins neighbouring ones to turns, and parts the chain there. Each edge's room decides whether it
 * is tight or belongs to the rim. For each turn a ball is then fitted against the floor and the
 * walls on which the rim goes on, with a way of its own for parallel walls. Edges of a turn whose
 * own face fits that ball are taken out of the rim, and new chains are sought along what remains.
 */
#include "round/TightTurns.h"

#include <BRepAdaptor_Curve.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <cmath>
#include <set>

#include "round/BallRoller.h"
#include "round/StripCorners.h"

namespace {

struct Roundest {
  // Of length one, or zero where no way stands out, as on a plane.
  gp_Vec Way;
  double Curvature;
};

// The way in which the surface bends most to the ball's side.
Roundest FindRoundest(const SurfacePoint& iAt, double iSign) {
  // The second three are taken from the change of the normal, so a curvature here is how much the
  // normal turns along the way for each unit of length. Times the sign, it is negative where the
  // wall closes round the ball.
  const double e = iAt.U * iAt.U, f = iAt.U * iAt.V, g = iAt.V * iAt.V, area = e * g - f * f;
  const double l = iAt.U * iAt.NormalU, m = (iAt.U * iAt.NormalV + iAt.V * iAt.NormalU) / 2, n = iAt.V * iAt.NormalV;
  const double mean = (e * n - 2 * f * m + g * l) / (2 * area), product = (l * n - m * m) / area;
  // Where both curvatures are equal, rounding may bring the difference just below zero.
  const double curvature = mean - iSign * std::sqrt(std::max(0.0, mean * mean - product));
  // Either row of the equations tells the way.
  gp_Vec2d way(f * curvature - m, l - e * curvature);
  // One row can vanish, for example where the way runs along a parameter line, so the longer
  // result is used.
  const gp_Vec2d other(g * curvature - n, m - f * curvature);
  if ((iAt.U * other.X() + iAt.V * other.Y()).Magnitude() > (iAt.U * way.X() + iAt.V * way.Y()).Magnitude()) way = other;
  const gp_Vec inSpace = iAt.U * way.X() + iAt.V * way.Y();
  const double length = inSpace.Magnitude();
  return {length > gp::Resolution() ? inSpace / length : gp_Vec(), curvature};
}

}  // namespace

// The room is 1 along a flat wall, 0 where the wall is as round as the ball and negative where it
// is tighter: a ball of 5 in a round wall of 10 has 1 - 5/10 = 0.5. It is measured only at the
// middle of the edge's parameters. Where no face leaves less than 1, oFace stays as it was.
double RoomAt(const SharpSolid& iSolid, int iEdge, double iSign, double iRadius, int& oFace) {
  const BRepAdaptor_Curve curve(iSolid.Net().GetEdge(iEdge));
  const double param = (curve.FirstParameter() + curve.LastParameter()) / 2;
  gp_Pnt point;
  gp_Vec along;
  curve.D1(param, point, along);
  double least = 1;
  if (along.Magnitude() < gp::Resolution()) return least;
  along.Normalize();
  for (const int border : iSolid.Net().BordersOf(iEdge)) {
    const int face = iSolid.Net().GetBorder(border).Face;
    const SurfacePoint at = iSolid.Net().Evaluate(face, iSolid.Net().ParamsOn(border, param));
    if (!at.IsGood) continue;
    const gp_Vec2d way = at.ParamsOf(along);
    double room = 1 + iSign * iRadius * ((at.NormalU * way.X() + at.NormalV * way.Y()) * along);
    // An edge that runs aslant round a wall as round as the ball keeps that in its place too.
    constexpr double leastPart = 0.3;
    const Roundest across = FindRoundest(at, iSign);
    // The part is the cosine of the angle between edge and roundest way, so this counts up to
    // about 72 degrees. An edge along a cylinder's axis has 0 and keeps its room.
    if (std::abs(across.Way * along) > leastPart) room = std::min(room, 1 + iSign * iRadius * across.Curvature);
    if (room >= least) continue;
    least = room;
    oFace = face;
  }
  return least;
}

// Between parallel walls, as at the end of a slot, a ball that touches both may be anywhere: this one is where the turn begins.
static bool TouchParallelWalls(const SharpSolid& iSolid, TightTurn& ioTurn) {
  constexpr double slack = 1e-4;  // in radii
  const auto at = [&](const BallContact& iContact) { return iSolid.Net().Evaluate(iContact.Face, iContact.Params); };
  const gp_Vec wall = at(ioTurn.On[1]).Normal, way = at(ioTurn.On[0]).Normal ^ wall;
  // The walls' normals must be opposite to within about 0.8 degrees, and the floor must not be
  // parallel to the wall, or there is no way along the slot.
  if (way.Magnitude() < SmoothAngle || at(ioTurn.On[2]).Normal * wall > slack - 1) return false;
  BallStation ball;
  ball.Radius = ioTurn.Radius;
  std::ranges::copy(ioTurn.On, ball.On);
  const BallRoller roller(iSolid.Net(), ioTurn.Radius, ioTurn.Sign);
  if (!roller.Touch(ball, iSolid.PointOf(ioTurn.Ends[0]), way.Normalized())) return false;
  // The roller only settles the floor and the first wall. The other wall has to be one radius away
  // by itself, to within 0.0005 for a radius of 5.
  ball.On[2].Params = iSolid.Net().FindFoot(ball.On[2].Face, ball.Centre);
  if (std::abs((at(ball.On[2]).Point - ball.Centre).Magnitude() - ioTurn.Radius) > slack * ioTurn.Radius) return false;
  // The turn is changed only now, so after a failure the search with three faces still starts from
  // the contacts at its ends.
  std::ranges::copy(ball.On, ioTurn.On);
  ioTurn.Centre = ball.Centre;
  return true;
}

// The middle of its arc from wall to wall.
static gp_Vec FindDeepest(const SharpSolid& iSolid, const TightTurn& iTurn) {
  const auto fromCentre = [&](int iContact) {
    return iSolid.Net().Evaluate(iTurn.On[iContact].Face, iTurn.On[iContact].Params).Point - iTurn.Centre;
  };
  gp_Vec way = fromCentre(1) + fromCentre(2);
  // Between parallel walls the two contacts are opposite and their sum is almost zero. The way
  // square to floor and wall contact is used then, turned to the side where the turn's first edge
  // lies.
  if (way.Magnitude() < 1e-3 * iTurn.Radius) {
    way = fromCentre(0) ^ fromCentre(1);
    const BRepAdaptor_Curve curve(iSolid.Net().GetEdge(iTurn.Edges[0]));
    if (way * (gp_Vec(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2).XYZ()) - iTurn.Centre) < 0) way.Reverse();
  }
  return iTurn.Centre + way.Normalized() * iTurn.Radius;
}

// The ball that touches the floor and both walls beside the turn. False where they don't hold it.
static bool FitTurn(const SharpSolid& iSolid, TightTurn& ioTurn, const std::set<int>& iRim) {
  std::map<int, std::vector<int>> edgesAt;
  for (const int edge : ioTurn.Edges) {
    TopoDS_Vertex ends[2];
    TopExp::Vertices(iSolid.Net().GetEdge(edge), ends[0], ends[1]);
    for (const TopoDS_Vertex& end : ends) edgesAt[iSolid.FindVertex(end)].push_back(edge);
  }
  int count = 0;
  for (const auto& [vertex, edges] : edgesAt) {
    // A vertex with one edge of the turn is an end of it. A closed turn has no such vertex and is
    // turned down by the count below.
    if (edges.size() != 1) continue;
    int next = -1;
    for (const int edge : iSolid.EdgesAt(vertex))
      if (iRim.contains(edge)) next = edge;
    if (next < 0 || count == 2) return false;
    // The wall goes on from the turn's own face, the other side of the edge is the floor.
    const auto findAt = [&](int iBorder) {
      const int face = iSolid.Net().GetBorder(iBorder).Face;
      return BallContact{face, iSolid.PlaceOfVertex(vertex, face)};
    };
    const auto normalAt = [&](const BallContact& iAt) { return iSolid.Net().Evaluate(iAt.Face, iAt.Params).Normal; };
    gp_Vec own;
    for (const int border : iSolid.Net().BordersOf(edges[0]))
      if (std::ranges::find(ioTurn.Faces, iSolid.Net().GetBorder(border).Face) != ioTurn.Faces.end())
        own = normalAt(findAt(border));
    BallContact beside[2] = {findAt(iSolid.Net().BordersOf(next)[0]), findAt(iSolid.Net().BordersOf(next)[1])};
    // The wall goes on smoothly from the turn's face, so its normal is nearer to that face's own
    // than the floor's is.
    if (normalAt(beside[0]) * own < normalAt(beside[1]) * own) std::swap(beside[0], beside[1]);
    // The floor is taken from the first end only; contacts 1 and 2 are the walls in the order of
    // the ends.
    if (count == 0) ioTurn.On[0] = beside[1];
    ioTurn.On[1 + count] = beside[0];
    ioTurn.Ends[count++] = vertex;
  }
  if (count != 2 || ioTurn.On[1].Face == ioTurn.On[2].Face) return false;
  const double radius = ioTurn.Radius;
  ioTurn.IsHalfRound = TouchParallelWalls(iSolid, ioTurn);
  if (!ioTurn.IsHalfRound && !TouchThreeFaces(iSolid.Net(), ioTurn.Sign * radius, ioTurn.On, ioTurn.Centre)) return false;
  // The contacts were found on the surfaces, which may go on past their faces. A ball that touches
  // only there isn't held.
  for (const BallContact& contact : ioTurn.On)
    if (!iSolid.Net().IsInside(contact.Face, contact.Params, 1e-2 * radius)) return false;
  ioTurn.Deepest = FindDeepest(iSolid, ioTurn);
  // The turn's own face has to pass through the deepest point, to within 0.005 for a radius of 5,
  // or 0.02 if it is free-form. One such face is enough.
  ioTurn.IsExact = std::ranges::any_of(ioTurn.Faces, [&](int iFace) {
    const gp_Pnt2d foot = iSolid.Net().FindFoot(iFace, ioTurn.Deepest);
    const double gap = (iSolid.Net().Evaluate(iFace, foot).Point - ioTurn.Deepest).Magnitude();
    return gap < (iSolid.IsFreeForm(iFace) ? 4e-3 : 1e-3) * radius;
  });
  return true;
}

std::vector<SharpChain> PartAtTurns(const SharpSolid& iSolid, const SharpChain& iChain, double iRadius,
                                    std::vector<TightTurn>& ioTurns) {
  std::set<int> rim;
  std::map<int, int> tight;  // edges, with their faces
  for (const int edge : iChain.Edges) {
    int face = -1;
    if (const double room = RoomAt(iSolid, edge, iChain.Sign, iRadius, face);
        room < (face >= 0 && iSolid.IsFreeForm(face) ? 0.03 : 5e-3))
      tight[edge] = face;
    else
      rim.insert(edge);
  }
  // With no rim edge left there is no wall beside a turn to hold the ball.
  if (tight.empty() || rim.empty()) return {iChain};
  bool isAnyExact = false;
  while (!tight.empty()) {
    TightTurn turn;
    turn.Radius = iRadius;
    turn.Sign = iChain.Sign;
    const auto take = [&](std::map<int, int>::iterator iEdge) {
      turn.Edges.push_back(iEdge->first);
      turn.Faces.push_back(iEdge->second);
      tight.erase(iEdge);
    };
    take(tight.begin());
    const auto isBeside = [&](const std::pair<const int, int>& iEdge) {
      TopoDS_Vertex common;
      return std::ranges::any_of(turn.Edges, [&](int iOther) {
        return TopExp::CommonVertex(iSolid.Net().GetEdge(iEdge.first), iSolid.Net().GetEdge(iOther), common);
      });
    };
    // Taking an edge can bring new neighbours and makes its iterator invalid, so the search starts
    // again from the front each time.
    for (auto next = std::ranges::find_if(tight, isBeside); next != tight.end(); next = std::ranges::find_if(tight, isBeside))
      take(next);
    int face = -1;
    // For a round wall this is its radius in radii of the ball: a room of -0.25 gives 0.8. Tight
    // edges have less than 0.03 of room, so the divisor isn't near zero.
    turn.Share = 1 / (1 - RoomAt(iSolid, turn.Edges[0], turn.Sign, iRadius, face));
    if (!FitTurn(iSolid, turn, rim)) {
      // Back in the rim, the edges stay in the chain and can serve as neighbours for turns fitted
      // later.
      rim.insert(turn.Edges.begin(), turn.Edges.end());
      continue;
    }
    // Such a turn is still reported, but the chain runs on through it.
    if (!turn.IsExact) rim.insert(turn.Edges.begin(), turn.Edges.end());
    isAnyExact = isAnyExact || turn.IsExact;
    ioTurns.push_back(turn);
  }
  if (!isAnyExact) return {iChain};
  // Of the chain's own edges, the rim now lacks only those of exact turns.
  return FindSharpChains(
      iSolid.Net(), [&](int iEdge) { return !rim.contains(iEdge); }, &iChain.Edges);
}
