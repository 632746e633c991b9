/*
 * Fits half a ball into the round end of a bore or pin whose radius is that of the ball, and adds
 * its faces and new edges to a cluster. MakeDome leads: ReadBore turns the chain into a
 * NarrowBore, or refuses it, and the later steps take their measures from that. FindMouths and
 * HoldsBall then settle whether the ball fits before any shape is built. The dome is first built
 * whole round the axis, even across a gap in the rim. OpenMouths comes last and cuts away what
 * lies in the mouths, as it needs the finished pieces and their volume.
 */
#include "round/BoreDomes.h"

#include <BOPTools_AlgoTools3D.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <GProp_GProps.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Cone.hxx>
#include <gp_Cylinder.hxx>
#include <gp_Pln.hxx>
#include <optional>
#include <set>

#include "cut/ShapeSplitting.h"
#include "engine/ZorShapeParts.h"
#include "round/GrownWalls.h"
#include "round/LongerWalls.h"
#include "round/StripCorners.h"
#include "round/TightTurns.h"

// Also a floor that has stayed in parts.
static bool IsOneFloor(const SharpSolid& iSolid, int iFace, int iOther) {
  const BRepAdaptor_Surface &floor = *iSolid.Net().GetFace(iFace).Surface, &other = *iSolid.Net().GetFace(iOther).Surface;
  if (floor.GetType() != other.GetType()) return false;
  // Parallel axes alone would also accept two steps at different heights, so the distance between
  // the planes counts too.
  if (floor.GetType() == GeomAbs_Plane)
    return floor.Plane().Axis().IsParallel(other.Plane().Axis(), 1e-6) && floor.Plane().Distance(other.Plane().Location()) < 1e-6;
  return floor.GetType() == GeomAbs_Cone && floor.Cone().Axis().IsCoaxial(other.Cone().Axis(), 1e-6, 1e-6) &&
         floor.Cone().Apex().Distance(other.Cone().Apex()) < 1e-6;
}

// A round wall as wide as the ball, which rests in it with its middle on the axis: on a flat floor, or on a cone as a drill
// leaves it. The same with the sides of the matter exchanged at the end of a pin.
struct NarrowBore {
  // Taken from the first edge's wall; the walls of the other edges have to share its axis and
  // radius.
  gp_Cylinder Wall;
  std::vector<int> Walls, Floors;  // beside each edge of the rim
  gp_Vec Up, Rim;                  // out of the bore, and the middle of its rim
  // In radians, zero for a plane and never negative once ReadBore has accepted the bore.
  double Slope = 0;                // of the floor, down to the middle
  double Radius() const { return Wall.Radius(); }
  // Of the ring on the floor that the ball touches. Heights are those above the rim.
  double FootRadius() const { return Radius() * std::sin(Slope); }
  // Zero or negative, as the floor falls from the rim to the ring. With radius 10 and a slope of
  // 30 degrees the ring has radius 5 and lies at -2.89, and the ball's middle is at -2.89 + 8.66 =
  // 5.77.
  double FootHeight() const { return (FootRadius() - Radius()) * std::tan(Slope); }
  double Height() const { return FootHeight() + Radius() * std::cos(Slope); }  // of the ball's middle
  // Between the ball, the wall and the floor.
  double VolumeBeside() const {
    // A cylinder up to the ball's middle, plus the blunt cone below the rim, less the part of the
    // ball above the ring. On a flat floor the cone vanishes and pi * (r^3 - 2/3 r^3) is left, a
    // third of pi * r^3.
    const double square = Radius() * Radius(), foot = FootRadius(), ball = Radius() * std::cos(Slope);
    return M_PI *
           (square * Height() - (square + Radius() * foot + foot * foot) / 3 * FootHeight() - ball * (square - ball * ball / 3));
  }
};

// Walls and Floors get one entry for each edge in the order of the chain, and later loops use the
// same index for all three.
static std::optional<NarrowBore> ReadBore(const SharpSolid& iSolid, const StripChain& iChain) {
  NarrowBore bore;
  for (const int edge : iChain.Of.Edges) {
    int face = -1;
    // RoomAt has to come first, as it tells the face whose type is asked next.
    if (RoomAt(iSolid, edge, iChain.Of.Sign, iChain.Radius, face) > 1e-3 ||
        iSolid.Net().GetFace(face).Surface->GetType() != GeomAbs_Cylinder)
      return {};
    const gp_Cylinder own = iSolid.Net().GetFace(face).Surface->Cylinder();
    if (bore.Walls.empty()) bore.Wall = own;
    if (!own.Axis().IsCoaxial(bore.Wall.Axis(), 1e-6, 1e-6) || std::abs(own.Radius() - bore.Radius()) > 1e-6) return {};
    bore.Walls.push_back(face);
    for (const int border : iSolid.Net().BordersOf(edge))
      if (const int other = iSolid.Net().GetBorder(border).Face; other != face) {
        // The first floor is compared with itself. That turns away floors that are neither plane
        // nor cone.
        if (!IsOneFloor(iSolid, other, bore.Floors.empty() ? other : bore.Floors[0])) return {};
        bore.Floors.push_back(other);
      }
  }
  // An edge without exactly one face across from its wall would shift the two lists against each
  // other.
  if (bore.Floors.size() != bore.Walls.size()) return {};
  const BRepAdaptor_Surface& floor = *iSolid.Net().GetFace(bore.Floors[0]).Surface;
  const gp_Ax1 axis = floor.GetType() == GeomAbs_Plane ? floor.Plane().Axis() : floor.Cone().Axis();
  if (!axis.IsParallel(bore.Wall.Axis(), 1e-6)) return {};
  const int vertex = iSolid.FindVertex(TopExp::FirstVertex(iSolid.Net().GetEdge(iChain.Of.Edges[0])));
  const gp_Vec onRim = iSolid.PointOf(vertex), middle(bore.Wall.Location().XYZ()), along(bore.Wall.Axis().Direction());
  // The floor's normal at a corner of the rim, turned by the chain's sign, so that one reading
  // serves for bores and pins.
  const gp_Vec out = iSolid.Net().Evaluate(bore.Floors[0], iSolid.PlaceOfVertex(vertex, bore.Floors[0])).Normal * iChain.Of.Sign;
  bore.Up = out * along > 0 ? along : along.Reversed();
  // The corner's foot on the axis, as the cylinder's own location may be anywhere along it.
  bore.Rim = middle + along * ((onRim - middle) * along);
  // The normal leans towards the axis where the floor gets deeper to the middle. Parts of 0.5
  // inwards and 0.87 upwards give 30 degrees.
  bore.Slope = std::atan2(out * (bore.Rim - onRim) / bore.Radius(), out * bore.Up);
  // Exactly zero, since later steps ask for a slope above zero to tell a cone from a plane, and
  // rounding would leave a tiny one.
  if (floor.GetType() == GeomAbs_Plane) bore.Slope = 0;
  // A floor that rises to its middle has no ring below the rim for the ball to rest on.
  return bore.Slope < 0 ? std::nullopt : std::optional(bore);
}

// What interrupts the wall, or the floor, where the ball covers it. Its own walls then go on up to the ball.
struct BoreMouth {
  std::vector<int> Rims;
  double Sign;  // of the ball
  // At a right angle to Up, and not of unit length.
  gp_Vec Way;   // to there from the bore's axis
  Bnd_Box Place;
};

// None where something stands there.
static std::optional<std::vector<BoreMouth>> FindMouths(const SharpSolid& iSolid, const NarrowBore& iBore,
                                                        const StripChain& iChain) {
  // An empty list means that nothing interrupts the dome, while no list at all makes MakeDome give
  // up.
  constexpr int samples = 8;
  const FaceNet& net = iSolid.Net();
  const gp_Pnt centre((iBore.Rim + iBore.Up * iBore.Height()).XYZ());
  Bnd_Box place(centre, centre);
  place.Enlarge(iBore.Radius());
  std::set<int> faces(iBore.Walls.begin(), iBore.Walls.end()), rims;
  faces.insert(iBore.Floors.begin(), iBore.Floors.end());
  // Where the rim has a gap the wall may go on below it, as that of a pin does whose end lies partly on something.
  const auto addBelowBall = [&](int iEdge, double iLeast, Bnd_Box& ioPlace) {
    // Gathers those of nine places along an edge that are higher than iLeast and lower than the
    // ball's middle, and tells whether the box holds any. What only touches the dome's upper
    // border is no mouth, hence the small margin there.
    const BRepAdaptor_Curve curve(net.GetEdge(iEdge));
    for (int k = 0; k <= samples; ++k) {
      const gp_Pnt point = curve.Value(curve.FirstParameter() + (curve.LastParameter() - curve.FirstParameter()) * k / samples);
      const double height = (gp_Vec(point.XYZ()) - iBore.Rim) * iBore.Up;
      if (height > iLeast && height < iBore.Height() - 1e-3 * iBore.Radius()) ioPlace.Add(point);
    }
    return !ioPlace.IsVoid();
  };
  constexpr double anywhere = -1e300;
  for (const int face : faces) {
    // Edges of a wall count only from a little above the rim, those of a floor at any depth, as a
    // cone lies below the rim.
    const bool isWall = std::ranges::find(iBore.Walls, face) != iBore.Walls.end();
    for (const int border : FindSharpBorders(net, face, place))
      if (Bnd_Box below; std::ranges::find(iChain.Of.Edges, net.GetBorder(border).Edge) == iChain.Of.Edges.end() &&
                         addBelowBall(net.GetBorder(border).Edge, isWall ? 1e-3 * iBore.Radius() : anywhere, below))
        rims.insert(border);
  }
  std::vector<BoreMouth> mouths;
  for (std::vector<int>& part : PartRims(net, {rims.begin(), rims.end()})) {
    // One border that can't grow spoils the whole dome, as its opening couldn't be closed up to
    // the ball.
    if (!std::ranges::all_of(part, [&](int iRim) { return CanGrow(net, iRim, iChain.Of.Sign); })) return {};
    Bnd_Box own;
    for (const int rim : part) addBelowBall(net.GetBorder(rim).Edge, anywhere, own);
    // The walls grow up to the axis.
    constexpr double growth = 0.95;
    const gp_Pnt middle((own.CornerMin().XYZ() + own.CornerMax().XYZ()) / 2);
    const gp_Vec arm = gp_Vec(middle.XYZ()) - iBore.Rim, way = arm - iBore.Up * (arm * iBore.Up);
    Bnd_Box reach(middle, middle);
    // Short of the axis when the rim is closed, so that walls from opposite sides don't meet
    // there. With a gap in the rim they have to reach across the whole ball, which is 2 radii
    // wide.
    const double far = iChain.IsClosed ? growth * way.Magnitude() : 2.2 * iBore.Radius();
    // A cube with half side h has the diagonal h * sqrt(12). For a reach of 9.5 that makes h 2.74.
    reach.Enlarge(far / std::sqrt(12));  // its diagonal tells how far
    mouths.push_back({std::move(part), iChain.Of.Sign, way, reach});
  }
  return mouths;
}

static bool IsInMouth(const SharpSolid& iSolid, const NarrowBore& iBore, const std::vector<BoreMouth>& iMouths,
                      const gp_Vec& iPoint, double iSlack) {
  return std::ranges::any_of(iMouths, [&](const BoreMouth& iMouth) {
    // Grown walls may also enclose places beyond the axis, so a point counts only on the mouth's
    // own side of it.
    return (iPoint - iBore.Rim) * iMouth.Way >= 0 && IsBetweenWalls(iSolid.Net(), iMouth.Rims, iPoint, iMouth.Sign, iSlack);
  });
}

// Where the wall or the floor ends before, as at an older fillet, the ball would meet that at an angle.
static bool HoldsBall(const SharpSolid& iSolid, const NarrowBore& iBore, const std::vector<BoreMouth>& iMouths,
                      const StripChain& iChain) {
  // Tests the middle of each edge's stretch: the place on the wall level with the ball's middle,
  // and the one on the floor's ring. Each has to lie on its face or in a mouth.
  const double slack = 1e-3 * iBore.Radius();
  for (std::size_t k = 0; k < iBore.Walls.size(); ++k) {
    const BRepAdaptor_Curve rim(iSolid.Net().GetEdge(iChain.Of.Edges[k]));
    const gp_Vec onRim(rim.Value((rim.FirstParameter() + rim.LastParameter()) / 2).XYZ()), arm = onRim - iBore.Rim;
    const gp_Vec foot = iBore.Rim + arm * std::sin(iBore.Slope) + iBore.Up * iBore.FootHeight();
    // A flat floor is touched only at the pole, which isn't tested.
    for (const auto& [face, point] : {std::pair(iBore.Walls[k], onRim + iBore.Up * iBore.Height()), {iBore.Floors[k], foot}})
      if ((face == iBore.Walls[k] || iBore.Slope > 0) &&
          !iSolid.Net().IsInside(face, iSolid.Net().FindFoot(face, point), slack) &&
          !IsInMouth(iSolid, iBore, iMouths, point, slack))
        return false;
  }
  return true;
}

static TopoDS_Compound Gather(const std::vector<TopoDS_Face>& iFaces) {
  TopoDS_Compound all;
  BRep_Builder().MakeCompound(all);
  for (const TopoDS_Face& face : iFaces) BRep_Builder().Add(all, face);
  return all;
}

// Leaves out what lies in the open.
static bool OpenMouths(const SharpSolid& iSolid, const NarrowBore& iBore, const std::vector<BoreMouth>& iMouths,
                       StripCluster& ioDome) {
  std::vector<TopoDS_Face> walls;
  for (const BoreMouth& mouth : iMouths) {
    const std::vector<TopoDS_Face> grown = MakeGrownWalls(iSolid.Net(), mouth.Rims, mouth.Place, mouth.Sign);
    if (grown.empty()) return false;
    walls.insert(walls.end(), grown.begin(), grown.end());
  }
  TopTools_ListOfShape dome, tools;
  dome.Append(Gather(ioDome.Faces));
  tools.Append(Gather(walls));
  // All walls cut in one go, so that pieces between two mouths come out with common edges.
  ShapeSplitting splitting(dome, tools, 1e-5 * iBore.Radius());
  if (!splitting.IsDone()) return false;
  const auto areaOf = [](const std::vector<TopoDS_Face>& iFaces) {
    GProp_GProps size;
    BRepGProp::SurfaceProperties(Gather(iFaces), size);
    return size.Mass();
  };
  const Handle(IntTools_Context) context = new IntTools_Context;
  // Measured before the faces are cleared, as the share that is left refers to it.
  const double whole = areaOf(ioDome.Faces);
  ioDome.Faces.clear();
  TopTools_MapOfShape left;
  std::vector<StripCell> cells;
  // Faces go first: an edge stays only if it belongs to a face that stayed, and that is known
  // after all faces were sorted.
  for (const bool isOfFaces : {true, false})
    for (const StripCell& cell : ioDome.New) {
      if ((cell.Cell.ShapeType() == TopAbs_FACE) != isOfFaces) continue;
      for (const TopoDS_Shape& piece : splitting.PiecesOf(cell.Cell)) {
        gp_Pnt inside;
        gp_Pnt2d params;
        if (!isOfFaces && !left.Contains(piece)) continue;
        if (isOfFaces) {
          if (BOPTools_AlgoTools3D::PointInFace(TopoDS::Face(piece), inside, params, context) != 0) return false;
          // The cuts follow the mouth's walls, so one point inside a piece decides for all of it.
          if (IsInMouth(iSolid, iBore, iMouths, gp_Vec(inside.XYZ()), 0)) continue;
          ioDome.Faces.push_back(TopoDS::Face(piece));
          for (const TopoDS_Edge& edge : EdgesIn(piece)) left.Add(edge);
        }
        // A piece inherits the supports of the cell that it was cut from.
        cells.push_back({piece, cell.Supports, cell.Wall});
      }
    }
  ioDome.New = std::move(cells);
  const double open = 1 - areaOf(ioDome.Faces) / whole;
  // The volume is taken to shrink with the area, which is rough, so the slack grows by twice the
  // share cut off. With a change of 100, a slack of 10 and a quarter open these become 75 and 60.
  // The slack needs the full change and so comes first.
  ioDome.Slack += 2 * open * std::abs(ioDome.Change);
  ioDome.Change *= 1 - open;
  return !ioDome.Faces.empty();
}

// Where something interrupts the rim: from the chain's first end on round the axis to the other one.
struct RimGap {
  gp_Vec Middle, From, Axis;
  double Angle;
  gp_Vec PointAt(double iShare) const { return Middle + From.Rotated(gp_Ax1(gp::Origin(), gp_Dir(Axis)), iShare * Angle); }
};
static std::optional<RimGap> FindGap(const SharpSolid& iSolid, const NarrowBore& iBore, const StripChain& iChain) {
  // What the chain's length leaves of the full turn: a chain of 270 degrees leaves 90.
  const double angle = 2 * M_PI - iSolid.LengthOf(iChain.Of) / iBore.Radius();
  const gp_Vec from = iSolid.PointOf(iChain.Tips[0].Vertex), to = iSolid.PointOf(iChain.Tips[1].Vertex);
  // The sense of the chain isn't known, so both are tried. For a gap of half a turn both arrive at
  // the other end, and only the middle tells which way is free of the rim's edges.
  for (const double way : {angle, -angle}) {
    const RimGap gap{iBore.Rim, from - iBore.Rim, iBore.Up, way};
    const auto isAtMiddle = [&](int iEdge) { return iSolid.Net().GapToLine(iEdge, gap.PointAt(0.5)) < 0.01 * iBore.Radius(); };
    if ((gap.PointAt(1) - to).Magnitude() < 1e-3 * iBore.Radius() && std::ranges::none_of(iChain.Of.Edges, isAtMiddle))
      return gap;
  }
  return {};
}

// The solid has no closed faces: four pieces, which begin and end at vertices of the rim or between them.
bool MakeDome(const SharpSolid& iSolid, const StripChain& iChain, StripCluster& ioCluster) {
  const std::optional<NarrowBore> bore = ReadBore(iSolid, iChain);
  if (!bore) return false;
  const std::optional<std::vector<BoreMouth>> mouths = FindMouths(iSolid, *bore, iChain);
  if (!mouths || !HoldsBall(iSolid, *bore, *mouths, iChain)) return false;
  const std::optional<RimGap> gap = iChain.IsClosed ? std::nullopt : FindGap(iSolid, *bore, iChain);
  // A gap in the rim is allowed only where a mouth takes away the dome above it.
  if (!iChain.IsClosed && (!gap || !IsInMouth(iSolid, *bore, *mouths, gap->PointAt(0.5), 0))) return false;
  const gp_Vec centre = bore->Rim + bore->Up * bore->Height(), footCentre = bore->Rim + bore->Up * bore->FootHeight();

  BRep_Builder make;
  TopoDS_Vertex pole;
  make.MakeVertex(pole, gp_Pnt(footCentre.XYZ()), 1e-7);
  struct Spoke {  // down from the wall
    TopoDS_Vertex Top, Foot;
    TopoDS_Edge Arc;
  };
  // Neighbouring edges share the spoke at their common vertex, so that their pieces meet in one
  // and the same arc.
  std::map<int, Spoke> spokes;  // by vertex of the rim
  // On a flat floor the foot stays at the pole, where all pieces then meet. On a cone each spoke
  // gets its own foot on the ring.
  const auto makeSpoke = [&](const gp_Vec& iOnRim) {
    Spoke spoke{{}, pole, {}};
    make.MakeVertex(spoke.Top, gp_Pnt((iOnRim + bore->Up * bore->Height()).XYZ()), 1e-7);
    if (bore->Slope > 0)
      make.MakeVertex(spoke.Foot, gp_Pnt((footCentre + (iOnRim - bore->Rim) * std::sin(bore->Slope)).XYZ()), 1e-7);
    spoke.Arc = MakeBallArc(centre, spoke.Top, spoke.Foot);
    return spoke;
  };
  const auto addPiece = [&](const Spoke& iFrom, const Spoke& iTo, const TopoDS_Face& iWall, const TopoDS_Face& iFloor) {
    std::vector<TopoDS_Edge> arcs{MakeBallArc(centre, iFrom.Top, iTo.Top), iTo.Arc, iFrom.Arc};
    ioCluster.New.push_back({arcs[0], {iWall}, 1});
    // Only a cone gives the piece a fourth side, along the ring.
    if (bore->Slope > 0) {
      arcs.push_back(MakeBallArc(footCentre, iFrom.Foot, iTo.Foot));
      ioCluster.New.push_back({arcs[3], {iFloor}, 2});
    }
    const TopoDS_Face face = MakeBallFace(centre, bore->Radius(), iChain.Of.Sign, arcs);
    if (face.IsNull()) return false;
    ioCluster.Faces.push_back(face);
    ioCluster.New.push_back({face, {iFloor, iWall}});
    return true;
  };
  for (std::size_t k = 0; k < iChain.Of.Edges.size(); ++k) {
    const BRepAdaptor_Curve rim(iSolid.Net().GetEdge(iChain.Of.Edges[k]));
    const double from = rim.FirstParameter(), to = rim.LastParameter();
    // No piece spans more than 108 degrees. A full circle gives 2 / 0.6 = 3.33, so 4 pieces, and
    // half a circle 2.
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
      if (piece > 0 && !addPiece(last, spoke, wall, floor)) return false;
      last = spoke;
    }
  }
  if (gap) {
    const TopoDS_Face &wall = iSolid.Net().GetFace(bore->Walls[0]).Face, &floor = iSolid.Net().GetFace(bore->Floors[0]).Face;
    const int pieces = int(std::ceil(std::abs(gap->Angle) / (0.6 * M_PI)));
    // The spokes at both tips exist by now, as the loop over the edges made them.
    Spoke last = spokes.at(iChain.Tips[0].Vertex);
    for (int piece = 1; piece <= pieces; ++piece) {
      const Spoke spoke = piece == pieces ? spokes.at(iChain.Tips[1].Vertex) : makeSpoke(gap->PointAt(double(piece) / pieces));
      if (!addPiece(last, spoke, wall, floor)) return false;
      last = spoke;
    }
  }
  // The volume of the whole dome, which OpenMouths scales down afterwards.
  ioCluster.Change = iChain.Of.Sign * bore->VolumeBeside();
  ioCluster.Slack = 0.1 * std::abs(ioCluster.Change);
  return mouths->empty() || OpenMouths(iSolid, *bore, *mouths, ioCluster);
}
