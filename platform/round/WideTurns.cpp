#include "round/WideTurns.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Cylinder.hxx>
#include <gp_Pln.hxx>

#include "round/Attempt.h"
#include "round/ChainStrips.h"
#include "round/TightTurns.h"

// Also a floor that has stayed in parts.
static bool IsOnePlane(const SharpSolid& iSolid, int iFace, int iOther) {
  const auto surfaceOf = [&](int iOf) { return iSolid.Net().GetFace(iOf).Surface; };
  if (surfaceOf(iFace)->GetType() != GeomAbs_Plane || surfaceOf(iOther)->GetType() != GeomAbs_Plane) return false;
  const gp_Pln plane = surfaceOf(iFace)->Plane(), other = surfaceOf(iOther)->Plane();
  return plane.Axis().IsParallel(other.Axis(), 1e-6) && plane.Distance(other.Location()) < 1e-6;
}

// The solid has no closed faces: four pieces, which begin and end at vertices of the rim or between them.
static bool MakeDome(const SharpSolid& iSolid, const StripChain& iChain, StripCluster& ioCluster) {
  if (!iChain.IsClosed) return false;
  gp_Cylinder wall;
  std::vector<int> walls, floors;  // by edge
  for (const int edge : iChain.Of.Edges) {
    int face = -1;
    if (RoomAt(iSolid, edge, iChain.Of.Sign, iChain.Radius, face) > 1e-3 ||
        iSolid.Net().GetFace(face).Surface->GetType() != GeomAbs_Cylinder)
      return false;
    const gp_Cylinder own = iSolid.Net().GetFace(face).Surface->Cylinder();
    if (walls.empty()) wall = own;
    if (!own.Axis().IsCoaxial(wall.Axis(), 1e-6, 1e-6) || std::abs(own.Radius() - wall.Radius()) > 1e-6) return false;
    walls.push_back(face);
    for (const int border : iSolid.Net().BordersOf(edge))
      if (const int other = iSolid.Net().GetBorder(border).Face; other != face) {
        if (!IsOnePlane(iSolid, other, floors.empty() ? other : floors[0])) return false;
        floors.push_back(other);
      }
  }
  if (floors.size() != walls.size()) return false;
  const gp_Dir up = gp_Dir(iSolid.Net().Evaluate(floors[0], {}).Normal * iChain.Of.Sign);
  if (!up.IsParallel(wall.Axis().Direction(), 1e-6)) return false;
  const double radius = wall.Radius();
  const gp_Pln plane = iSolid.Net().GetFace(floors[0]).Surface->Plane();
  const double away = gp_Vec(wall.Location(), plane.Location()) * gp_Vec(up);
  const gp_Vec pole = gp_Vec(wall.Location().XYZ()) + gp_Vec(up) * away, centre = pole + gp_Vec(up) * radius;
  // The wall may end before, at an older fillet: the ball would meet that at an angle.
  for (std::size_t k = 0; k < walls.size(); ++k) {
    const FaceBorder& rim = iSolid.Net().GetBorder(iSolid.BorderOn(iChain.Of.Edges[k], walls[k]));
    gp_Pnt2d place = rim.Curve->Value((rim.First + rim.Last) / 2);
    place.SetY(place.Y() + radius * (up * iSolid.Net().GetFace(walls[k]).Surface->Cylinder().Axis().Direction()));
    if (!iSolid.Net().IsInside(walls[k], place, 1e-3 * radius)) return false;
  }

  BRep_Builder make;
  TopoDS_Vertex top;
  make.MakeVertex(top, gp_Pnt(pole.XYZ()), 1e-7);
  std::map<int, std::pair<TopoDS_Vertex, TopoDS_Edge>> spokes;  // by vertex of the rim
  const auto makeSpoke = [&](const gp_Vec& iOnRim) {
    TopoDS_Vertex foot;
    make.MakeVertex(foot, gp_Pnt((iOnRim + gp_Vec(up) * radius).XYZ()), 1e-7);
    return std::pair{foot, MakeBallArc(centre, foot, top)};
  };
  for (std::size_t k = 0; k < iChain.Of.Edges.size(); ++k) {
    const BRepAdaptor_Curve rim(iSolid.Net().GetEdge(iChain.Of.Edges[k]));
    const double from = rim.FirstParameter(), to = rim.LastParameter();
    const int pieces = rim.GetType() == GeomAbs_Circle ? int(std::ceil((to - from) / (0.6 * M_PI))) : 2;
    TopoDS_Vertex ends[2];
    TopExp::Vertices(iSolid.Net().GetEdge(iChain.Of.Edges[k]), ends[0], ends[1]);
    std::pair<TopoDS_Vertex, TopoDS_Edge> last;
    for (int piece = 0; piece <= pieces; ++piece) {
      const gp_Vec place(rim.Value(from + (to - from) * piece / pieces).XYZ());
      std::pair<TopoDS_Vertex, TopoDS_Edge> spoke;
      if (piece == 0 || piece == pieces) {
        const int vertex = iSolid.FindVertex(ends[piece == 0 ? 0 : 1]);
        if (!spokes.contains(vertex)) spokes[vertex] = makeSpoke(iSolid.PointOf(vertex));
        spoke = spokes[vertex];
      } else {
        spoke = makeSpoke(place);
      }
      if (piece > 0) {
        const TopoDS_Edge arc = MakeBallArc(centre, last.first, spoke.first);
        const TopoDS_Face face = MakeBallFace(centre, radius, iChain.Of.Sign, {arc, spoke.second, last.second});
        if (face.IsNull()) return false;
        ioCluster.Faces.push_back(face);
        ioCluster.New.push_back({face, {iSolid.Net().GetFace(floors[k]).Face, iSolid.Net().GetFace(walls[k]).Face}});
        ioCluster.New.push_back({arc, {iSolid.Net().GetFace(walls[k]).Face}, 1});
      }
      last = spoke;
    }
  }
  ioCluster.Change = iChain.Of.Sign * M_PI / 3 * std::pow(radius, 3);
  ioCluster.Slack = 0.1 * std::abs(ioCluster.Change);
  return true;
}

std::vector<StripCluster> WidenTurns(const RoundingView& iView, const ClusterMaker& iMaker, RoundingPlan& ioPlan,
                                     TopTools_MapOfShape& ioRefused) {
  const std::size_t count = ioPlan.Chains.size();
  std::vector<StripCluster> clusters;
  for (int index = 0; index < int(count); ++index)
    if (StripCluster dome; Attempt([&] { return MakeDome(iView.Solid, ioPlan.Chains[index], dome); })) {
      dome.Chains.push_back(index);
      clusters.push_back(std::move(dome));
    }
  for (const TightTurn& turn : ioPlan.Turns) {
    if (turn.IsExact || turn.Share > 1.006) continue;  // not tighter than the ball
    const auto isBetween = [&](int iEdge) {
      const std::vector<int>& borders = iView.Solid.Net().BordersOf(iEdge);
      const auto has = [&](int iFace) {
        return std::ranges::any_of(borders, [&](int iBorder) { return iView.Solid.Net().GetBorder(iBorder).Face == iFace; });
      };
      return borders.size() == 2 && has(turn.On[1].Face) && std::ranges::any_of(turn.Faces, has);
    };
    const std::vector<int>& around = iView.Solid.EdgesAt(turn.Ends[0]);
    const auto upright = std::ranges::find_if(around, isBetween);
    if (upright == around.end() || iView.Progress.Refused.Contains(iView.Solid.Net().GetEdge(*upright))) continue;
    StripChain& chain = ioPlan.Chains.emplace_back();
    chain.Of = {{*upright}, turn.Sign};
    chain.Radius = turn.Radius;
    chain.Start = *upright;
    BallRoller roller(iView.Solid.Net(), turn.Radius, turn.Sign);
    roller.Overrun = 4 * turn.Radius;
    BallStation start;
    start.Radius = turn.Radius;
    for (int i = 0; i < 2; ++i) start.On[i] = turn.On[1 + i];
    roller.Complete(start);
    if (start.IsGood()) chain.Way = roller.Roll(start);
    TopoDS_Vertex ends[2];
    TopExp::Vertices(iView.Solid.Net().GetEdge(*upright), ends[0], ends[1]);
    for (int tip = 0; tip < 2; ++tip) {
      chain.Tips[tip].Vertex = iView.Solid.FindVertex(ends[tip]);
      chain.Tips[tip].Edge = *upright;
      chain.Tips[tip].How = StripFinish::Cap;
    }
    StripCluster cluster;
    cluster.Chains.push_back(int(ioPlan.Chains.size()) - 1);
    bool isMade = !chain.Way.Patches.empty() && !chain.Way.IsClosed;
    if (isMade) {
      AlignTips(iView.Solid, chain);
      isMade = Attempt([&] { return iMaker.Make(cluster); });
    }
    if (!isMade) {
      iView.Solid.AddEdges(ioPlan.Chains.back().Of, ioRefused);
      continue;
    }
    cluster.Change *= 1 - turn.Share * turn.Share;
    clusters.push_back(std::move(cluster));
  }
  return clusters;
}
