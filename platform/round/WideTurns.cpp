#include "round/WideTurns.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Cone.hxx>
#include <gp_Cylinder.hxx>
#include <gp_Pln.hxx>
#include <optional>

#include "round/Attempt.h"
#include "round/ChainStrips.h"
#include "round/TightTurns.h"

// Also a floor that has stayed in parts.
static bool IsOneFloor(const SharpSolid& iSolid, int iFace, int iOther) {
  const BRepAdaptor_Surface &floor = *iSolid.Net().GetFace(iFace).Surface, &other = *iSolid.Net().GetFace(iOther).Surface;
  if (floor.GetType() != other.GetType()) return false;
  if (floor.GetType() == GeomAbs_Plane)
    return floor.Plane().Axis().IsParallel(other.Plane().Axis(), 1e-6) && floor.Plane().Distance(other.Plane().Location()) < 1e-6;
  return floor.GetType() == GeomAbs_Cone && floor.Cone().Axis().IsCoaxial(other.Cone().Axis(), 1e-6, 1e-6) &&
         floor.Cone().Apex().Distance(other.Cone().Apex()) < 1e-6;
}

// A round wall as wide as the ball, which rests in it with its middle on the axis: on a flat floor, or on a cone as a drill
// leaves it. The same with the sides of the matter exchanged at the end of a pin.
struct NarrowBore {
  gp_Cylinder Wall;
  std::vector<int> Walls, Floors;  // beside each edge of the rim
  gp_Vec Up, Rim;                  // out of the bore, and the middle of its rim
  double Slope = 0;                // of the floor, down to the middle
  double Radius() const { return Wall.Radius(); }
  // Of the ring on the floor that the ball touches. Heights are those above the rim.
  double FootRadius() const { return Radius() * std::sin(Slope); }
  double FootHeight() const { return (FootRadius() - Radius()) * std::tan(Slope); }
  double Height() const { return FootHeight() + Radius() * std::cos(Slope); }  // of the ball's middle
  // Between the ball, the wall and the floor.
  double VolumeBeside() const {
    const double square = Radius() * Radius(), foot = FootRadius(), ball = Radius() * std::cos(Slope);
    return M_PI *
           (square * Height() - (square + Radius() * foot + foot * foot) / 3 * FootHeight() - ball * (square - ball * ball / 3));
  }
};

static std::optional<NarrowBore> ReadBore(const SharpSolid& iSolid, const StripChain& iChain) {
  NarrowBore bore;
  for (const int edge : iChain.Of.Edges) {
    int face = -1;
    if (RoomAt(iSolid, edge, iChain.Of.Sign, iChain.Radius, face) > 1e-3 ||
        iSolid.Net().GetFace(face).Surface->GetType() != GeomAbs_Cylinder)
      return {};
    const gp_Cylinder own = iSolid.Net().GetFace(face).Surface->Cylinder();
    if (bore.Walls.empty()) bore.Wall = own;
    if (!own.Axis().IsCoaxial(bore.Wall.Axis(), 1e-6, 1e-6) || std::abs(own.Radius() - bore.Radius()) > 1e-6) return {};
    bore.Walls.push_back(face);
    for (const int border : iSolid.Net().BordersOf(edge))
      if (const int other = iSolid.Net().GetBorder(border).Face; other != face) {
        if (!IsOneFloor(iSolid, other, bore.Floors.empty() ? other : bore.Floors[0])) return {};
        bore.Floors.push_back(other);
      }
  }
  if (bore.Floors.size() != bore.Walls.size()) return {};
  const BRepAdaptor_Surface& floor = *iSolid.Net().GetFace(bore.Floors[0]).Surface;
  const gp_Ax1 axis = floor.GetType() == GeomAbs_Plane ? floor.Plane().Axis() : floor.Cone().Axis();
  if (!axis.IsParallel(bore.Wall.Axis(), 1e-6)) return {};
  const int vertex = iSolid.FindVertex(TopExp::FirstVertex(iSolid.Net().GetEdge(iChain.Of.Edges[0])));
  const gp_Vec onRim = iSolid.PointOf(vertex), middle(bore.Wall.Location().XYZ()), along(bore.Wall.Axis().Direction());
  const gp_Vec out = iSolid.Net().Evaluate(bore.Floors[0], iSolid.PlaceOfVertex(vertex, bore.Floors[0])).Normal * iChain.Of.Sign;
  bore.Up = out * along > 0 ? along : along.Reversed();
  bore.Rim = middle + along * ((onRim - middle) * along);
  bore.Slope = std::atan2(out * (bore.Rim - onRim) / bore.Radius(), out * bore.Up);
  if (floor.GetType() == GeomAbs_Plane) bore.Slope = 0;
  return bore.Slope < 0 ? std::nullopt : std::optional(bore);
}

// Where the wall or the floor ends before, as at an older fillet, the ball would meet that at an angle.
static bool HoldsBall(const SharpSolid& iSolid, const NarrowBore& iBore, const StripChain& iChain) {
  for (std::size_t k = 0; k < iBore.Walls.size(); ++k) {
    const BRepAdaptor_Curve rim(iSolid.Net().GetEdge(iChain.Of.Edges[k]));
    const gp_Vec onRim(rim.Value((rim.FirstParameter() + rim.LastParameter()) / 2).XYZ()), arm = onRim - iBore.Rim;
    const gp_Vec foot = iBore.Rim + arm * std::sin(iBore.Slope) + iBore.Up * iBore.FootHeight();
    for (const auto& [face, point] : {std::pair(iBore.Walls[k], onRim + iBore.Up * iBore.Height()), {iBore.Floors[k], foot}})
      if ((face == iBore.Walls[k] || iBore.Slope > 0) &&
          !iSolid.Net().IsInside(face, iSolid.Net().FindFoot(face, point), 1e-3 * iBore.Radius()))
        return false;
  }
  return true;
}

// The solid has no closed faces: four pieces, which begin and end at vertices of the rim or between them.
static bool MakeDome(const SharpSolid& iSolid, const StripChain& iChain, StripCluster& ioCluster) {
  if (!iChain.IsClosed) return false;
  const std::optional<NarrowBore> bore = ReadBore(iSolid, iChain);
  if (!bore || !HoldsBall(iSolid, *bore, iChain)) return false;
  const gp_Vec centre = bore->Rim + bore->Up * bore->Height(), footCentre = bore->Rim + bore->Up * bore->FootHeight();

  BRep_Builder make;
  TopoDS_Vertex pole;
  make.MakeVertex(pole, gp_Pnt(footCentre.XYZ()), 1e-7);
  struct Spoke {  // down from the wall
    TopoDS_Vertex Top, Foot;
    TopoDS_Edge Arc;
  };
  std::map<int, Spoke> spokes;  // by vertex of the rim
  const auto makeSpoke = [&](const gp_Vec& iOnRim) {
    Spoke spoke{{}, pole, {}};
    make.MakeVertex(spoke.Top, gp_Pnt((iOnRim + bore->Up * bore->Height()).XYZ()), 1e-7);
    if (bore->Slope > 0)
      make.MakeVertex(spoke.Foot, gp_Pnt((footCentre + (iOnRim - bore->Rim) * std::sin(bore->Slope)).XYZ()), 1e-7);
    spoke.Arc = MakeBallArc(centre, spoke.Top, spoke.Foot);
    return spoke;
  };
  for (std::size_t k = 0; k < iChain.Of.Edges.size(); ++k) {
    const BRepAdaptor_Curve rim(iSolid.Net().GetEdge(iChain.Of.Edges[k]));
    const double from = rim.FirstParameter(), to = rim.LastParameter();
    const int pieces = rim.GetType() == GeomAbs_Circle ? int(std::ceil((to - from) / (0.6 * M_PI))) : 2;
    TopoDS_Vertex ends[2];
    TopExp::Vertices(iSolid.Net().GetEdge(iChain.Of.Edges[k]), ends[0], ends[1]);
    const TopoDS_Face &wall = iSolid.Net().GetFace(bore->Walls[k]).Face, &floor = iSolid.Net().GetFace(bore->Floors[k]).Face;
    Spoke last;
    for (int piece = 0; piece <= pieces; ++piece) {
      Spoke spoke;
      if (piece == 0 || piece == pieces) {
        const int vertex = iSolid.FindVertex(ends[piece == 0 ? 0 : 1]);
        if (!spokes.contains(vertex)) spokes[vertex] = makeSpoke(iSolid.PointOf(vertex));
        spoke = spokes[vertex];
      } else {
        spoke = makeSpoke(gp_Vec(rim.Value(from + (to - from) * piece / pieces).XYZ()));
      }
      if (piece > 0) {
        std::vector<TopoDS_Edge> arcs{MakeBallArc(centre, last.Top, spoke.Top), spoke.Arc, last.Arc};
        ioCluster.New.push_back({arcs[0], {wall}, 1});
        if (bore->Slope > 0) {
          arcs.push_back(MakeBallArc(footCentre, last.Foot, spoke.Foot));
          ioCluster.New.push_back({arcs[3], {floor}, 2});
        }
        const TopoDS_Face face = MakeBallFace(centre, bore->Radius(), iChain.Of.Sign, arcs);
        if (face.IsNull()) return false;
        ioCluster.Faces.push_back(face);
        ioCluster.New.push_back({face, {floor, wall}});
      }
      last = spoke;
    }
  }
  ioCluster.Change = iChain.Of.Sign * bore->VolumeBeside();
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
