/*
 * Leans walls of a solid about a plane: each gets a new plane or cone that meets the old wall
 * where the plane cuts it, and the solid is rebuilt on these surfaces. TurnAboutPlane asks a
 * PlaneTurner for the surfaces, for how far they move and for the edges that stay, then tries
 * three ways in turn: the walls alone, the walls with the rounds beside them, and wedges at the
 * walls. One wall that can't turn ends it with a null result. FindPlaneOf can supply the plane
 * from a neutral shape.
 */
#include "lean/WallsAboutPlane.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRep_Tool.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_Plane.hxx>
#include <Standard_Failure.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/FollowingRounds.h"
#include "lean/WallWedges.h"
#include "lean/WedgeBlock.h"
#include "offset/MovedSheet.h"

namespace {

constexpr double Parallel = 1e-5;  // sine between axes of real data that are meant to be so

// Keeps a reference to the way, which must outlive it. HeightOf divides by the cosine between the
// plane's normal and the pull, so the plane mustn't stand along the pull; TurnAboutPlane lets
// through only 0.1 or more.
class PlaneTurner {
 public:
  PlaneTurner(const gp_Pln& iPlane, const DraftWay& iWay)
      : _Way(iWay), _Origin(iPlane.Location()), _Normal(iPlane.Axis().Direction()) {}

  Handle(Geom_Surface) Turn(const TopoDS_Face& iWall) const {
    const auto [point, out] = PlaceWithin(iWall);
    // The normal vanishes where the parameters degenerate, and then tells no direction to turn
    // from.
    if (out.Magnitude() < 1e-12) return {};
    const gp_Vec normal = out.Normalized();
    const GeomAdaptor_Surface adaptor(PlainSurfaceOf(iWall));
    switch (adaptor.GetType()) {
      case GeomAbs_Plane:
        return TurnPlane(point, normal);
      case GeomAbs_Cylinder:
        return TurnRound(iWall, adaptor.Cylinder().Axis(), point, normal);
      case GeomAbs_Cone:
        return TurnRound(iWall, adaptor.Cone().Axis(), point, normal);
      default:
        return {};
    }
  }

  // At most, of a point of the wall.
  double FindWay(const TopoDS_Face& iWall) const {
    double way = 0;
    VisitBorders(iWall, [&](const WallBorder& iBorder) {
      // The way per height is the tangent of the new lean plus that of the present one. For an
      // upright wall with a border 10 from the plane and a lean of 3 degrees that is 10 * 0.0524 =
      // 0.524, or 0.786 with the factor below. The cap at 0.9 keeps the root from zero where a
      // normal lies along the pull.
      const double rise = std::min(0.9, std::abs(iBorder.Normal * _Way.Pull));
      way = std::max(way, std::abs(HeightOf(iBorder.Point)) * (_Way.Sine / _Way.Cosine + rise / std::sqrt(1 - rise * rise)));
    });
    constexpr double corners = 1.5;  // places in the middle of edges don't tell the highest ones
    return corners * way;
  }
  bool Holds(const TopoDS_Edge& iEdge) const {
    const BRepAdaptor_Curve curve(iEdge);
    // The sample between the ends is off centre, so that an edge which crosses the plane halfway
    // and at both ends isn't taken for one within it.
    return std::ranges::all_of(std::initializer_list<double>{0, 0.4, 1}, [&](double iRatio) {
      const double param = curve.FirstParameter() + iRatio * (curve.LastParameter() - curve.FirstParameter());
      return std::abs(gp_Vec(_Origin, curve.Value(param)) * _Normal) < 1e-6;
    });
  }

 private:
  // Along the pulling direction.
  double HeightOf(const gp_Pnt& iPoint) const { return gp_Vec(_Origin, iPoint) * _Normal / (_Way.Pull * _Normal); }

  Handle(Geom_Surface) TurnPlane(const gp_Pnt& iPoint, const gp_Vec& iNormal) const {
    gp_Vec line = iNormal ^ _Normal;
    if (line.Magnitude() < 0.1) return {};
    line.Normalize();
    const auto lean = _Way.LeanAt(line, iNormal);
    if (!lean) return {};
    const gp_Vec down = line ^ iNormal;
    // Slides the point within the wall onto the plane. The divisor is the sine between the two,
    // which the check above keeps at 0.1 or more.
    const gp_Pnt onLine = iPoint.Translated(down * (gp_Vec(iPoint, _Origin) * _Normal / (down * _Normal)));
    return new Geom_Plane(onLine, gp_Dir(lean->Normal));
  }

  // A cone through the circle in which a level plane meets the wall.
  Handle(Geom_Surface)
      TurnRound(const TopoDS_Face& iWall, const gp_Ax1& iAxis, const gp_Pnt& iPoint, const gp_Vec& iNormal) const {
    // If either were slanted, the plane would cut the wall in an ellipse rather than a circle.
    if ((gp_Vec(iAxis.Direction()) ^ _Way.Pull).Magnitude() > Parallel || (_Normal ^ _Way.Pull).Magnitude() > Parallel) return {};
    const gp_Pnt centre = iAxis.Location().Translated(_Way.Pull * -HeightOf(iAxis.Location()));
    gp_Vec out(centre, iPoint);
    out -= _Way.Pull * (out * _Way.Pull);
    const double side = out * iNormal > 0 ? 1 : -1, rise = iNormal * _Way.Pull, tangent = _Way.Sine / _Way.Cosine;
    // A wall that is a cone already has another radius at the plane than at this point. If it
    // faces outwards, has radius 9 at height 10 and narrows by 0.1 per height, the plane cuts it
    // at 9 + 10 * 0.1 = 10.
    const double radius = out.Magnitude() + side * HeightOf(iPoint) * rise / std::sqrt(1 - rise * rise);
    double narrowest = radius;
    for (TopExp_Explorer vertex(iWall, TopAbs_VERTEX); vertex.More(); vertex.Next())
      narrowest = std::min(narrowest, radius - side * tangent * HeightOf(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()))));
    if (narrowest < 1e-3 * radius) return {};  // it would come to a point
    // The radius grows along the axis of a cone, so the axis goes against the pull for a wall that
    // faces away from it, and with the pull for a hole.
    return new Geom_ConicalSurface(gp_Ax3(centre, gp_Dir(side > 0 ? -_Way.Pull : _Way.Pull)), _Way.Angle, radius);
  }

  const DraftWay& _Way;
  gp_Pnt _Origin;
  gp_Vec _Normal;
};

}  // namespace

// The planes may face opposite ways. Without a face the result stays empty.
std::optional<gp_Pln> FindPlaneOf(const TopoDS_Shape& iNeutral) {
  std::optional<gp_Pln> plane;
  for (TopExp_Explorer face(iNeutral, TopAbs_FACE); face.More(); face.Next()) {
    const BRepAdaptor_Surface surface(TopoDS::Face(face.Current()), false);
    if (surface.GetType() != GeomAbs_Plane) return {};
    if (!plane) plane = surface.Plane();
    const gp_Pln& other = surface.Plane();
    if (!plane->Axis().IsParallel(other.Axis(), Parallel) || plane->Distance(other.Location()) > 1e-6) return {};
  }
  return plane;
}

Resurfaced TurnAboutPlane(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls, const gp_Pln& iPlane,
                          const DraftWay& iWay) {
  if (!(std::abs(gp_Vec(iPlane.Axis().Direction()) * iWay.Pull) >= 0.1)) return {};  // nor where a direction is no number
  const FaceMaps maps(iSolid);
  const PlaneTurner turner(iPlane, iWay);
  std::vector<NewSurface> surfaces;
  std::vector<GuidedEdge> guided;
  double reach = 0;
  for (const TopoDS_Face& wall : iWalls) {
    surfaces.push_back({wall, turner.Turn(wall)});
    if (surfaces.back().Surface.IsNull()) return {};
    reach = std::max(reach, turner.FindWay(wall));
    VisitEdges(wall, [&](const TopoDS_Edge& iEdge) {
      if (!turner.Holds(iEdge)) return;
      EdgeGuide guide;
      // The wall turns about an edge that lies in the plane, so this edge is to keep its present
      // curve.
      guide.Curve = BRep_Tool::Curve(iEdge, guide.First, guide.Last);
      guided.push_back({iEdge, guide});
    });
  }
  constexpr int near = 2, far = 6;  // rings of faces round the walls that may change
  const auto move = [&](const FollowingRounds& iRounds) {
    std::vector<NewSurface> all = surfaces;
    all.insert(all.end(), iRounds.Rounds.begin(), iRounds.Rounds.end());
    std::vector<GuidedEdge> borders = guided;
    borders.insert(borders.end(), iRounds.Borders.begin(), iRounds.Borders.end());
    Resurfaced moved = Resurface(iSolid, maps, all, reach, near, borders);
    // The wider search runs only when the narrow one says that it had too few faces to change.
    if (moved.IsTooNarrow) moved = Resurface(iSolid, maps, all, reach, far, borders);
    return moved;
  };
  Resurfaced moved = move({});
  if (!moved.Shape.IsNull()) return moved;
  // A failure of the engine in here leaves a null shape, so that the wedges still get their turn.
  try {
    const FollowingRounds rounds = FollowWithRounds(maps, surfaces, {}, reach);
    if (!rounds.Rounds.empty()) moved = move(rounds);
  } catch (const Standard_Failure&) {
    moved = {};
  }
  return moved.Shape.IsNull() ? PutOnWedges(iSolid, maps, surfaces, iWay, WidestSteps) : moved;
}
