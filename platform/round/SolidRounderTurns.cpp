/*
 * Finds the places along a rim where a wall is about as round as the rolling ball, or rounder, so
 * that the ball can't roll on there, and gives them a shape of their own. RoomAt measures one
 * edge; PartAtTurns gathers tight neighbours into turns, has FitTurn seek the ball that rests in
 * each, and cuts a rim only at turns whose wall already matches the ball. Fitted turns go to
 * _Plan.Turns, with face, edge and vertex numbers of the present solid, so WidenTurns must read
 * them before that solid changes. WidenTurns also tries a dome for each planned chain and sews all
 * that succeeded together.
 */
#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Cylinder.hxx>
#include <gp_Pln.hxx>

#include "round/ChainStrips.h"
#include "round/SolidRounderRun.h"

namespace {

struct Roundest {
  // Of unit length in space, or zero where the surface bends alike in all directions, as on a
  // plane or a sphere.
  gp_Vec Way;
  // Change of the normal per length along Way. Times the ball's sign it is negative where the
  // surface bends towards the ball: -0.1 in a hole of radius 10.
  double Curvature;
};

// The way in which the surface bends most to the ball's side.
Roundest FindRoundest(const SurfacePoint& iAt, double iSign) {
  // First fundamental form: it turns steps in parameters into lengths, as U and V need be neither
  // of unit length nor at right angles.
  const double e = iAt.U * iAt.U, f = iAt.U * iAt.V, g = iAt.V * iAt.V, area = e * g - f * f;
  // Second form, taken from the derivatives of the normal and so of opposite sign to the usual
  // one. The two mixed terms are averaged as they may differ by rounding.
  const double l = iAt.U * iAt.NormalU, m = (iAt.U * iAt.NormalV + iAt.V * iAt.NormalU) / 2, n = iAt.V * iAt.NormalV;
  const double mean = (e * n - 2 * f * m + g * l) / (2 * area), product = (l * n - m * m) / area;
  // Of the two principal curvatures this takes the one that leaves the ball least room: the
  // smaller for sign 1, the larger for sign -1. Where both are equal, rounding can bring the
  // root's argument below zero, hence the max.
  const double curvature = mean - iSign * std::sqrt(std::max(0.0, mean * mean - product));
  // Either row of the equations tells the way.
  gp_Vec2d way(f * curvature - m, l - e * curvature);
  const gp_Vec2d other(g * curvature - n, m - f * curvature);
  // One row can vanish though a way exists, so the longer result in space counts. If both vanish
  // there is no preferred way.
  if ((iAt.U * other.X() + iAt.V * other.Y()).Magnitude() > (iAt.U * way.X() + iAt.V * way.Y()).Magnitude()) way = other;
  const gp_Vec inSpace = iAt.U * way.X() + iAt.V * way.Y();
  const double length = inSpace.Magnitude();
  return {length > gp::Resolution() ? inSpace / length : gp_Vec(), curvature};
}

}  // namespace

// What is left between a wall and the ball that rolls along its rim, as a share of the way: 0 where both are equally round.
double SolidRounderRun::RoomAt(int iEdge, double iSign, double iRadius, int& oFace) const {
  const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(iEdge));
  // Only the middle of the edge is looked at, so that stands for its whole length.
  const double param = (curve.FirstParameter() + curve.LastParameter()) / 2;
  gp_Pnt point;
  gp_Vec along;
  curve.D1(param, point, along);
  // A wall that is flat or bends away has room of 1 or more. It doesn't count, and oFace then
  // keeps what the caller put there.
  double least = 1;
  if (along.Magnitude() < gp::Resolution()) return least;
  along.Normalize();
  for (const int border : _Solid.Net().BordersOf(iEdge)) {
    const int face = _Solid.Net().GetBorder(border).Face;
    const SurfacePoint at = _Solid.Net().Evaluate(face, _Solid.Net().ParamsOn(border, param));
    if (!at.IsGood) continue;
    const gp_Vec2d way = at.ParamsOf(along);
    // A ball of radius 5 in a hole of radius 10 has 1 - 5/10 = 0.5 left, in one of radius 5
    // nothing, and in one of radius 4 it gets -0.25.
    double room = 1 + iSign * iRadius * ((at.NormalU * way.X() + at.NormalV * way.Y()) * along);
    // An edge that runs aslant round a wall as round as the ball keeps that in its place too.
    constexpr double leastPart = 0.3;
    const Roundest across = FindRoundest(at, iSign);
    // The part is the cosine of the angle between them, so this holds up to some 72 degrees. A
    // straight edge along a cylinder stands at 90 degrees to its roundest way and isn't held up by
    // it.
    if (std::abs(across.Way * along) > leastPart) room = std::min(room, 1 + iSign * iRadius * across.Curvature);
    if (room >= least) continue;
    least = room;
    oFace = face;
  }
  return least;
}

// The ball that touches the floor and both walls beside the turn. False where they don't hold it.
bool SolidRounderRun::FitTurn(TightTurn& ioTurn, const std::set<int>& iRim) const {
  // A vertex with just one edge of the turn is an end of it. A turn that closes on itself has none
  // and fails below for want of two.
  std::map<int, std::vector<int>> edgesAt;
  for (const int edge : ioTurn.Edges) {
    TopoDS_Vertex ends[2];
    TopExp::Vertices(_Solid.Net().GetEdge(edge), ends[0], ends[1]);
    for (const TopoDS_Vertex& end : ends) edgesAt[_Solid.FindVertex(end)].push_back(edge);
  }
  int count = 0;
  for (const auto& [vertex, edges] : edgesAt) {
    if (edges.size() != 1) continue;
    int next = -1;
    for (const int edge : _Solid.EdgesAt(vertex))
      if (iRim.contains(edge)) next = edge;
    if (next < 0 || count == 2) return false;
    // The wall goes on from the turn's own face, the other side of the edge is the floor.
    const auto findAt = [&](int iBorder) {
      const int face = _Solid.Net().GetBorder(iBorder).Face;
      return BallContact{face, _Solid.PlaceOfVertex(vertex, face)};
    };
    const auto normalAt = [&](const BallContact& iAt) { return _Solid.Net().Evaluate(iAt.Face, iAt.Params).Normal; };
    gp_Vec own;
    for (const int border : _Solid.Net().BordersOf(edges[0]))
      if (std::ranges::find(ioTurn.Faces, _Solid.Net().GetBorder(border).Face) != ioTurn.Faces.end())
        own = normalAt(findAt(border));
    BallContact beside[2] = {findAt(_Solid.Net().BordersOf(next)[0]), findAt(_Solid.Net().BordersOf(next)[1])};
    // The wall beside runs on more or less smoothly from the turn's face, so of the two faces at
    // the next edge its normal agrees better with that face's normal.
    if (normalAt(beside[0]) * own < normalAt(beside[1]) * own) std::swap(beside[0], beside[1]);
    // Order matters to WidenTurns: the floor is at 0, the walls at 1 and 2, and the wall at 1 + i
    // belongs to Ends[i].
    if (count == 0) ioTurn.On[0] = beside[1];
    ioTurn.On[1 + count] = beside[0];
    ioTurn.Ends[count++] = vertex;
  }
  if (count != 2 || ioTurn.On[1].Face == ioTurn.On[2].Face) return false;
  const double radius = ioTurn.Radius;
  // The places at the turn's ends serve as first guess; from here on those in On are where the
  // ball touches.
  if (!TouchThreeFaces(_Solid.Net(), ioTurn.Sign * radius, ioTurn.On, ioTurn.Centre)) return false;
  gp_Vec middle;
  for (int i = 0; i < 3; ++i) {
    if (!_Solid.Net().IsInside(ioTurn.On[i].Face, ioTurn.On[i].Params, 1e-2 * radius)) return false;
    if (i > 0) middle += _Solid.Net().Evaluate(ioTurn.On[i].Face, ioTurn.On[i].Params).Point - ioTurn.Centre;
  }
  // Where the ball touches the walls at opposite points the two directions cancel out, and none
  // leads into the turn.
  if (middle.Magnitude() < 1e-3 * radius) return false;
  // The point of the ball halfway between both walls, where it reaches farthest into the turn. If
  // that lies on the turn's own wall, the wall has the ball's shape already: within 0.005 for
  // radius 5, or 0.02 on a free-form face.
  const gp_Pnt deepest((ioTurn.Centre + middle.Normalized() * radius).XYZ());
  ioTurn.IsExact = std::ranges::any_of(ioTurn.Faces, [&](int iFace) {
    ShapeAnalysis_Surface surface(BRep_Tool::Surface(_Solid.Net().GetFace(iFace).Face));
    // Called for its side effect: Gap tells the distance found by the latest projection.
    surface.ValueOfUV(deepest, 1e-7);
    return surface.Gap() < (_Solid.IsFreeForm(iFace) ? 4e-3 : 1e-3) * radius;
  });
  return true;
}

// The rim without the turns where the ball stays in its place.
std::vector<SharpChain> SolidRounderRun::PartAtTurns(const SharpChain& iChain, double iRadius) {
  if (!_Kind->IsRolled() || iRadius <= 0) return {iChain};
  std::set<int> rim;
  std::map<int, int> tight;  // edges, with their faces
  for (const int edge : iChain.Edges) {
    int face = -1;
    // Negative room counts as tight, too. An edge with no face found has room 1 and never gets
    // here as tight.
    if (const double room = RoomAt(edge, iChain.Sign, iRadius, face); room < (face >= 0 && _Solid.IsFreeForm(face) ? 0.03 : 5e-3))
      tight[edge] = face;
    else
      rim.insert(edge);
  }
  // A rim that is tight all round has no neighbours to hold the ball and stays whole, for MakeDome
  // to try.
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
        return TopExp::CommonVertex(_Solid.Net().GetEdge(iEdge.first), _Solid.Net().GetEdge(iOther), common);
      });
    };
    // The search starts anew after each edge taken, since that may be a neighbour to one passed
    // over before, and taking it invalidates its iterator.
    for (auto next = std::ranges::find_if(tight, isBeside); next != tight.end(); next = std::ranges::find_if(tight, isBeside))
      take(next);
    int face = -1;
    // Radius of the turn over that of the ball: room -0.25 gives 1 / 1.25 = 0.8, a turn of radius
    // 4 for a ball of 5. Tight edges have room below 0.03, so that the divisor can't be zero.
    turn.Share = 1 / (1 - RoomAt(turn.Edges[0], turn.Sign, iRadius, face));
    if (!FitTurn(turn, rim)) {
      rim.insert(turn.Edges.begin(), turn.Edges.end());
      continue;
    }
    // Such a turn remains part of the rim and is only noted, for WidenTurns to replace its wall.
    if (!turn.IsExact) rim.insert(turn.Edges.begin(), turn.Edges.end());
    isAnyExact = isAnyExact || turn.IsExact;
    _Plan.Turns.push_back(turn);
  }
  if (!isAnyExact) return {iChain};
  return FindSharpChains(
      _Solid.Net(), [&](int iEdge) { return !rim.contains(iEdge); }, &iChain.Edges);
}

// Round holes that are narrower than the ball, and bosses: their floor, or top, goes for half a ball of their own radius. The
// solid has no closed faces: four pieces, which begin and end at vertices of the rim or between them.
bool SolidRounderRun::MakeDome(const StripChain& iChain, StripCluster& ioCluster) const {
  if (!iChain.IsClosed) return false;
  int floor = -1;
  gp_Cylinder wall;
  std::vector<int> walls;  // by edge
  for (const int edge : iChain.Of.Edges) {
    int face = -1;
    // The order of the tests matters: without a face the room is 1, which ends it before face is
    // used as an index.
    if (RoomAt(edge, iChain.Of.Sign, iChain.Radius, face) > 1e-3 ||
        _Solid.Net().GetFace(face).Surface->GetType() != GeomAbs_Cylinder)
      return false;
    const gp_Cylinder own = _Solid.Net().GetFace(face).Surface->Cylinder();
    if (walls.empty()) wall = own;
    if (!own.Axis().IsCoaxial(wall.Axis(), 1e-6, 1e-6) || std::abs(own.Radius() - wall.Radius()) > 1e-6) return false;
    walls.push_back(face);
    for (const int border : _Solid.Net().BordersOf(edge))
      if (const int other = _Solid.Net().GetBorder(border).Face; other != face) {
        if (floor >= 0 && other != floor) return false;
        floor = other;
      }
  }
  if (floor < 0 || _Solid.Net().GetFace(floor).Surface->GetType() != GeomAbs_Plane) return false;
  // Towards the ball's centre. On a plane any parameters give the same normal.
  const gp_Dir up = gp_Dir(_Solid.Net().Evaluate(floor, {}).Normal * iChain.Of.Sign);
  if (!up.IsParallel(wall.Axis().Direction(), 1e-6)) return false;
  const double radius = wall.Radius();
  const gp_Pln plane = _Solid.Net().GetFace(floor).Surface->Plane();
  const double away = gp_Vec(wall.Location(), plane.Location()) * gp_Vec(up);
  // The pole is where the axis meets the floor. With radius 3 and the floor at height 0 the centre
  // is at height 3, and there the half ball meets the wall.
  const gp_Vec pole = gp_Vec(wall.Location().XYZ()) + gp_Vec(up) * away, centre = pole + gp_Vec(up) * radius;
  // The wall may end before, at an older fillet: the ball would meet that at an angle.
  for (std::size_t k = 0; k < walls.size(); ++k) {
    const FaceBorder& rim = _Solid.Net().GetBorder(_Solid.BorderOn(iChain.Of.Edges[k], walls[k]));
    gp_Pnt2d place = rim.Curve->Value((rim.First + rim.Last) / 2);
    // On a cylinder the second parameter is the length along its axis, and the product is 1 or -1,
    // as both directions are parallel.
    place.SetY(place.Y() + radius * (up * _Solid.Net().GetFace(walls[k]).Surface->Cylinder().Axis().Direction()));
    if (!_Solid.Net().IsInside(walls[k], place, 1e-3 * radius)) return false;
  }

  BRep_Builder make;
  TopoDS_Vertex top;
  make.MakeVertex(top, gp_Pnt(pole.XYZ()), 1e-7);
  // Neighbouring pieces must share the very same vertex and edge, not equal ones, for the faces to
  // hang together.
  std::map<int, std::pair<TopoDS_Vertex, TopoDS_Edge>> spokes;  // by vertex of the rim
  const auto makeSpoke = [&](const gp_Vec& iOnRim) {
    TopoDS_Vertex foot;
    make.MakeVertex(foot, gp_Pnt((iOnRim + gp_Vec(up) * radius).XYZ()), 1e-7);
    return std::pair{foot, MakeBallArc(centre, foot, top)};
  };
  for (std::size_t k = 0; k < iChain.Of.Edges.size(); ++k) {
    const BRepAdaptor_Curve rim(_Solid.Net().GetEdge(iChain.Of.Edges[k]));
    const double from = rim.FirstParameter(), to = rim.LastParameter();
    // No piece of a circle spans more than 108 degrees: a full one gives 2 / 0.6 = 3.3, hence 4
    // pieces, a half one 2, a quarter 1.
    const int pieces = rim.GetType() == GeomAbs_Circle ? int(std::ceil((to - from) / (0.6 * M_PI))) : 2;
    TopoDS_Vertex ends[2];
    TopExp::Vertices(_Solid.Net().GetEdge(iChain.Of.Edges[k]), ends[0], ends[1]);
    std::pair<TopoDS_Vertex, TopoDS_Edge> last;
    for (int piece = 0; piece <= pieces; ++piece) {
      const gp_Vec place(rim.Value(from + (to - from) * piece / pieces).XYZ());
      std::pair<TopoDS_Vertex, TopoDS_Edge> spoke;
      if (piece == 0 || piece == pieces) {
        const int vertex = _Solid.FindVertex(ends[piece == 0 ? 0 : 1]);
        // An edge that is a whole circle has one vertex at both ends, so its last piece finds the
        // first spoke here and closes the ring.
        if (!spokes.contains(vertex)) spokes[vertex] = makeSpoke(_Solid.PointOf(vertex));
        spoke = spokes[vertex];
      } else {
        spoke = makeSpoke(place);
      }
      if (piece > 0) {
        const TopoDS_Edge arc = MakeBallArc(centre, last.first, spoke.first);
        const TopoDS_Face face = MakeBallFace(centre, radius, iChain.Of.Sign, {arc, spoke.second, last.second});
        if (face.IsNull()) return false;
        ioCluster.Faces.push_back(face);
        ioCluster.New.push_back({face, {_Solid.Net().GetFace(floor).Face, _Solid.Net().GetFace(walls[k]).Face}});
        ioCluster.New.push_back({arc, {_Solid.Net().GetFace(walls[k]).Face}, 1});
      }
      last = spoke;
    }
  }
  // The cylinder of height radius less the half ball: (1 - 2/3) pi r^3. For radius 3 that is about
  // 28.3, with the sign of the chain.
  ioCluster.Change = iChain.Of.Sign * M_PI / 3 * std::pow(radius, 3);
  ioCluster.Slack = 0.1 * std::abs(ioCluster.Change);
  return true;
}

// Turns tighter than the ball get its radius, between the same walls. Only where all that is sharp may change: else they stay.
bool SolidRounderRun::WidenTurns() {
  if (!_Task.IsGainWanted) return false;
  // Chains added below are only there for the sewing, as clusters refer to chains by index. They
  // are cut off again after it.
  const std::size_t count = _Plan.Chains.size();
  std::vector<StripCluster> clusters;
  for (int index = 0; index < int(count); ++index)
    if (StripCluster dome; Attempt([&] { return MakeDome(_Plan.Chains[index], dome); })) {
      dome.Chains.push_back(index);
      clusters.push_back(std::move(dome));
    }
  for (const TightTurn& turn : _Plan.Turns) {
    // Room of 0.005, the limit for faces that aren't free-form, gives a share of 1.00503 and still
    // passes.
    if (turn.IsExact || turn.Share > 1.006) continue;  // not tighter than the ball
    const auto isBetween = [&](int iEdge) {
      const std::vector<int>& borders = _Solid.Net().BordersOf(iEdge);
      const auto has = [&](int iFace) {
        return std::ranges::any_of(borders, [&](int iBorder) { return _Solid.Net().GetBorder(iBorder).Face == iFace; });
      };
      return borders.size() == 2 && has(turn.On[1].Face) && std::ranges::any_of(turn.Faces, has);
    };
    // The upright edge sought here parts the first wall from the turn's face. A strip along it,
    // rolled between both walls, takes the place of that face.
    const std::vector<int>& around = _Solid.EdgesAt(turn.Ends[0]);
    const auto upright = std::ranges::find_if(around, isBetween);
    if (upright == around.end() || _Progress.Refused.Contains(_Solid.Net().GetEdge(*upright))) continue;
    StripChain& chain = _Plan.Chains.emplace_back();
    chain.Of = {{*upright}, turn.Sign};
    chain.Radius = turn.Radius;
    chain.Start = *upright;
    BallRoller roller(_Solid.Net(), turn.Radius, turn.Sign);
    roller.Overrun = 4 * turn.Radius;
    BallStation start;
    start.Radius = turn.Radius;
    // Skips the floor: this ball rolls up along the two walls only, from where FitTurn found it to
    // touch them.
    for (int i = 0; i < 2; ++i) start.On[i] = turn.On[1 + i];
    roller.Complete(start);
    if (start.IsGood()) chain.Way = roller.Roll(start);
    TopoDS_Vertex ends[2];
    TopExp::Vertices(_Solid.Net().GetEdge(*upright), ends[0], ends[1]);
    for (int tip = 0; tip < 2; ++tip) {
      chain.Tips[tip].Vertex = _Solid.FindVertex(ends[tip]);
      chain.Tips[tip].Edge = *upright;
      chain.Tips[tip].How = StripFinish::Cap;
    }
    StripCluster cluster;
    cluster.Chains.push_back(int(_Plan.Chains.size()) - 1);
    bool isMade = !chain.Way.Patches.empty() && !chain.Way.IsClosed;
    if (isMade) {
      AlignTips(_Solid, chain);
      isMade = Attempt([&] { return _Maker.Make(cluster); });
    }
    if (!isMade) {
      Refuse(_Plan.Chains.back());
      continue;
    }
    // What fills a corner grows with the square of the radius, and the present turn fills its part
    // already. With a share of 0.8 there remains 1 - 0.64 = 0.36 of the change.
    cluster.Change *= 1 - turn.Share * turn.Share;
    clusters.push_back(std::move(cluster));
  }
  Sew(clusters);
  _Plan.Chains.resize(count);
  return _IsChanged;
}
