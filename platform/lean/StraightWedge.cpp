/*
 * Builds the solid between a flat wall and a new plane in front of it, then fits its ends to what
 * adjoins the wall. MakeStraightWedge copies the wall, moves its edges along the wall's normal
 * onto the plane and closes the shell with side faces, which join at shared corners; it gives a
 * null shape where that can't be done. EndOnSlopes takes a wedge, cuts off what stands over
 * ridges, and then adds what is lacking in valleys and at round feet. A boolean step that gives no
 * solid leaves the shape as it came.
 */
#include "lean/StraightWedge.h"

#include <BOPTools_AlgoTools2D.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <IntTools_Context.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <vector>

#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "lean/DraftCells.h"
#include "lean/MouldSkin.h"
#include "lean/WedgeBlock.h"

namespace {

// Cells of the wall are moved straight out of it, as far as the new plane, which takes lines to lines and arcs to arcs of
// ellipses.
class StraightWedge {
 public:
  // Works on a copy, because FindCorner raises the tolerance of vertices, which would change the
  // solid that the wall belongs to.
  StraightWedge(const TopoDS_Face& iWall, const gp_Pln& iNew)
      : _Wall(TopoDS::Face(BRepBuilderAPI_Copy(iWall).Shape())), _New(iNew), _Normal(iNew.Axis().Direction()) {
    // The wall is flat, so the normal at whichever border comes last serves for all of it. Depths
    // are divided by its product with the plane's normal, so the plane must not stand square to
    // the wall.
    VisitBorders(_Wall, [&](const WallBorder& iBorder) { _Out = iBorder.Normal; });
    _Context = new IntTools_Context;
  }

  // To be called once for each object, as it fills the shell and the corners that are kept as
  // members.
  TopoDS_Shape Make() {
    _Make.MakeShell(_Shell);
    TopoDS_Face wall;
    _Make.MakeFace(wall, BRep_Tool::Surface(_Wall), Precision);
    const Handle(Geom_Surface) plane = new Geom_Plane(_New);
    TopoDS_Face top;
    _Make.MakeFace(top, plane, Precision);
    // The plane's own normal may point back towards the wall. Then the top face is turned and its
    // edges with it, so that seen from outside they still run as in the wall.
    const bool isTurned = _Normal * _Out < 0;
    for (TopoDS_Iterator wire(_Wall); wire.More(); wire.Next()) {
      TopoDS_Wire near, moved;
      _Make.MakeWire(near);
      _Make.MakeWire(moved);
      for (TopExp_Explorer each(wire.Value(), TopAbs_EDGE); each.More(); each.Next())
        for (const TopoDS_Edge& edge : DivideWhereTheyTouch(TopoDS::Edge(each.Current()))) {
          // One edge that can't be moved ends the whole attempt, since the shell would stay open
          // without its side.
          const TopoDS_Shape far = Move(edge);
          if (far.IsNull()) return {};
          _Make.Add(near, edge);
          _Make.Add(moved, isTurned ? far.Reversed() : far);
        }
      near.Closed(true);
      moved.Closed(true);
      // The iterator has already applied the wall's orientation to its wires, while the new face
      // is still forward. So those of a reversed wall are turned back.
      _Make.Add(wall, _Wall.Orientation() == TopAbs_REVERSED ? near.Reversed() : near);
      _Make.Add(top, moved);
    }
    // The wedge lies in front of the wall, so its outside is where the wall has its matter: the
    // face is used the other way round.
    _Make.Add(_Shell, wall.Oriented(TopAbs::Reverse(_Wall.Orientation())));
    _Make.Add(_Shell, isTurned ? top.Reversed() : top);
    _Shell.Closed(true);
    TopoDS_Solid solid;
    _Make.MakeSolid(solid);
    _Make.Add(solid, _Shell);
    BRepLib::SameParameter(solid, Precision, true);
    return solid;
  }

 private:
  static constexpr double Precision = 1e-7;

  gp_Pnt Image(const gp_Pnt& iPoint) const { return iPoint.Translated(_Out * DepthAt(iPoint)); }
  // Measured along the wall's normal, not square to the plane, and negative where the plane lies
  // behind the point. With a wall at z = 0 that faces up and the plane z = 2 + 0.1 x, the point at
  // x = 10 has depth 3.
  double DepthAt(const gp_Pnt& iPoint) const { return gp_Vec(iPoint, _New.Location()) * _Normal / (_Out * _Normal); }
  // A direction becomes parallel to the plane, whatever the depth: in the same example (1, 0, 0)
  // becomes (1, 0, 0.1).
  gp_Vec Image(const gp_Vec& iWay) const { return iWay - _Out * (iWay * _Normal / (_Out * _Normal)); }

  // Its edges lead out of the wall. Where there is no way to go it stays.
  struct Corner {
    // The wall's own vertex where that lies in the plane already; the side is null then.
    TopoDS_Vertex Far;
    TopoDS_Edge Side;
  };
  // Both edges that meet in a vertex get the same far vertex and the same side edge, which is what
  // joins neighbouring side faces. Indices in the map start at 1, those of the corners at 0.
  const Corner& FindCorner(const TopoDS_Vertex& iVertex) {
    const int known = _Vertices.FindIndex(iVertex);
    if (known > 0) return _Corners[known - 1];
    _Vertices.Add(iVertex);
    Corner& corner = _Corners.emplace_back();
    const gp_Pnt point = BRep_Tool::Pnt(iVertex);
    const double depth = DepthAt(point);
    if (std::abs(depth) < Touching) {
      corner.Far = iVertex;
      // The vertex now stands for its own image too, so its tolerance has to reach the plane.
      _Make.UpdateVertex(iVertex, std::abs(depth) + BRep_Tool::Tolerance(iVertex));
      return corner;
    }
    _Make.MakeVertex(corner.Far, Image(point), Precision);
    _Make.MakeEdge(corner.Side, new Geom_Line(point, gp_Dir(_Out)), Precision);
    _Make.Add(corner.Side, iVertex.Oriented(TopAbs_FORWARD));
    _Make.Add(corner.Side, corner.Far.Oriented(TopAbs_REVERSED));
    // The line's direction has unit length, so its parameters are distances from the wall.
    _Make.Range(corner.Side, 0, depth);
    return corner;
  }

  // A round rim may meet the new plane between its ends, where the side narrows to nothing.
  std::vector<TopoDS_Edge> DivideWhereTheyTouch(const TopoDS_Edge& iEdge) {
    constexpr int steps = 32;
    constexpr double least = 1e-4;  // pieces, as shares
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, from, to);
    if (curve.IsNull() || GeomAdaptor_Curve(curve).GetType() == GeomAbs_Line) return {iEdge};
    const auto depthAt = [&](double iRatio) { return DepthAt(curve->Value(from + (to - from) * iRatio)); };
    double place = 0;
    for (int k = 0; k <= steps; ++k)
      if (depthAt(double(k) / steps) < depthAt(place)) place = double(k) / steps;
    // Closes in on the lowest of the samples, beginning with half a step: from 0.5 it tries
    // 0.484375 and 0.515625, then half as far from the better place, and so on.
    for (double width = 0.5 / steps; width > 1e-9; width /= 2)
      for (const double next : {place - width, place + width})
        if (next > 0 && next < 1 && depthAt(next) < depthAt(place)) place = next;
    // Contact close to an end is left to the corner there, as a tiny piece would be of no use. An
    // edge whose lowest place is still off the plane stays whole.
    if (place < least || place > 1 - least || depthAt(place) > Touching) return {iEdge};
    const double middle = from + (to - from) * place;
    TopoDS_Vertex between;
    _Make.MakeVertex(between, curve->Value(middle), Precision);
    // Both pieces keep the curve and its parameters and share the new vertex, which FindCorner
    // then leaves in place.
    const auto makePiece = [&](const TopoDS_Vertex& iFirst, const TopoDS_Vertex& iLast, double iFrom, double iTo) {
      TopoDS_Edge piece;
      _Make.MakeEdge(piece, curve, Precision);
      _Make.Add(piece, iFirst.Oriented(TopAbs_FORWARD));
      _Make.Add(piece, iLast.Oriented(TopAbs_REVERSED));
      _Make.Range(piece, iFrom, iTo);
      piece.Orientation(iEdge.Orientation());
      return piece;
    };
    return {makePiece(TopExp::FirstVertex(iEdge), between, from, middle),
            makePiece(between, TopExp::LastVertex(iEdge), middle, to)};
  }

  // The new one, as it is directed in the wall. What lies between becomes a side.
  TopoDS_Edge Move(const TopoDS_Edge& iEdge) {
    // These follow the curve's parameters, whatever the edge's orientation, so the first belongs
    // to the lower one.
    const TopoDS_Vertex first = TopExp::FirstVertex(iEdge), last = TopExp::LastVertex(iEdge);
    // A closed rim, such as a whole circle with one vertex, is refused: it has to be divided
    // before.
    if (first.IsNull() || first.IsSame(last) || BRep_Tool::Degenerated(iEdge)) return {};
    const Corner start = FindCorner(first), end = FindCorner(last);
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, from, to);
    constexpr int steps = 8;
    double least = 1e300, most = 0;
    for (int k = 0; k <= steps; ++k) {
      const double depth = DepthAt(curve->Value(from + (to - from) * k / steps));
      least = std::min(least, depth);
      most = std::max(most, depth);
    }
    // Here the plane passes behind the wall, so no matter could be added.
    if (least < -Touching) return {};
    // An edge that lies in the plane bounds both the wall and the top, and needs no side.
    if (most < Touching) return iEdge;
    TopoDS_Edge far;
    const Range image = ImageOf({curve, from, to});
    _Make.MakeEdge(far, image.Curve, Precision);
    _Make.Add(far, start.Far.Oriented(TopAbs_FORWARD));
    _Make.Add(far, end.Far.Oriented(TopAbs_REVERSED));
    _Make.Range(far, image.From, image.To);
    far.Orientation(iEdge.Orientation());
    const bool isReversed = iEdge.Orientation() == TopAbs_REVERSED;
    // The corners were found in the order of the parameters, but the side needs them as the border
    // runs.
    AddSide(iEdge, far, isReversed ? end : start, isReversed ? start : end, {curve, from, to});
    return far;
  }

  struct Range {
    Handle(Geom_Curve) Curve;
    double From, To;
    gp_Pnt GetMiddle() const { return Curve->Value((From + To) / 2); }
  };
  Range ImageOf(const Range& iRange) const {
    const GeomAdaptor_Curve adaptor(iRange.Curve, iRange.From, iRange.To);
    if (adaptor.GetType() == GeomAbs_Line) {
      const gp_Pnt start = Image(iRange.Curve->Value(iRange.From)), end = Image(iRange.Curve->Value(iRange.To));
      return {new Geom_Line(start, gp_Dir(gp_Vec(start, end))), 0, start.Distance(end)};
    }
    if (adaptor.GetType() == GeomAbs_Circle) {
      const gp_Circ circle = adaptor.Circle();
      const gp_Vec x = Image(gp_Vec(circle.XAxis().Direction()) * circle.Radius()),
                   y = Image(gp_Vec(circle.YAxis().Direction()) * circle.Radius());
      // The images of the two radii are no longer square to each other, so the ellipse's axes are
      // found by turning them. From x = (10, 0, 0) and y = (0, 10, 5) the turn is atan2(0, -25) /
      // 2, a quarter: the major axis is y, the minor one -x. Parameters shift back by the turn, so
      // that the same places get the same ends.
      const double turn = std::atan2(2 * (x * y), x * x - y * y) / 2;
      const gp_Vec major = x * std::cos(turn) + y * std::sin(turn), minor = y * std::cos(turn) - x * std::sin(turn);
      const gp_Ax2 axes(Image(circle.Location()), gp_Dir(major ^ minor), gp_Dir(major));
      return {new Geom_Ellipse(axes, major.Magnitude(), minor.Magnitude()), iRange.From - turn, iRange.To - turn};
    }
    // Moving straight out onto a plane is an affine map, so it is exact to move the poles and keep
    // the weights. The conversion makes a new curve, and the edge's own stays as it is.
    const Handle(Geom_BSplineCurve) spline =
        GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(iRange.Curve, iRange.From, iRange.To));
    for (int k = 1; k <= spline->NbPoles(); ++k) spline->SetPole(k, Image(spline->Pole(k)));
    return {Handle(Geom_Curve)(spline), spline->FirstParameter(), spline->LastParameter()};
  }

  // Its border runs along the wall's, up, back, and down.
  void AddSide(const TopoDS_Edge& iNear, const TopoDS_Edge& iFar, const Corner& iFirst, const Corner& iLast,
               const Range& iRange) {
    gp_Pnt middle;
    gp_Vec tangent;
    iRange.Curve->D1((iRange.From + iRange.To) / 2, middle, tangent);
    // Seen from the front, the wall lies to the left of its directed border, so this points out of
    // the wedge.
    const gp_Vec out = (iNear.Orientation() == TopAbs_REVERSED ? -tangent : tangent) ^ _Out;
    const GeomAdaptor_Curve adaptor(iRange.Curve, iRange.From, iRange.To);
    Handle(Geom_Surface) surface;
    gp_Vec normal = tangent ^ _Out;
    if (adaptor.GetType() == GeomAbs_Line) {
      surface = new Geom_Plane(middle, gp_Dir(normal));
    } else if (adaptor.GetType() == GeomAbs_Circle) {
      // The seam lies on the other side.
      const gp_Pnt centre = adaptor.Circle().Location();
      // The arc lies in the flat wall, so a cylinder along the wall's normal holds both it and its
      // image. With the middle of the arc half a turn from the seam, an arc that isn't closed
      // stays clear of that.
      normal = gp_Vec(centre, middle);
      surface = new Geom_CylindricalSurface(gp_Ax3(centre, gp_Dir(_Out), gp_Dir(-normal)), adaptor.Circle().Radius());
    } else {
      surface = new Geom_SurfaceOfLinearExtrusion(new Geom_TrimmedCurve(iRange.Curve, iRange.From, iRange.To), gp_Dir(_Out));
    }
    // Round a hole the radius points into the wedge but out points to the axis, so the cylinder is
    // turned. At a convex outer arc both agree.
    const bool isTurned = normal * out < 0;
    TopoDS_Face side;
    _Make.MakeFace(side, surface, Precision);
    TopoDS_Wire border;
    _Make.MakeWire(border);
    // Where a corner lies in the plane there is no side edge, and the border closes without it, as
    // a triangle does.
    for (const TopoDS_Shape& edge : {TopoDS_Shape(iNear), TopoDS_Shape(iLast.Side), iFar.Reversed(),
                                     iFirst.Side.IsNull() ? TopoDS_Shape() : iFirst.Side.Reversed()}) {
      if (edge.IsNull()) continue;
      // Edges on planes can do without curves in the surface's parameters, those on other surfaces
      // can't.
      if (adaptor.GetType() != GeomAbs_Line) BOPTools_AlgoTools2D::BuildPCurveForEdgeOnFace(TopoDS::Edge(edge), side, _Context);
      _Make.Add(border, isTurned ? edge.Reversed() : edge);
    }
    border.Closed(true);
    _Make.Add(side, border);
    _Make.Add(_Shell, isTurned ? side.Reversed() : side);
  }

  const BRep_Builder _Make{};
  TopoDS_Face _Wall;
  gp_Pln _New;
  gp_Vec _Normal, _Out;
  Handle(IntTools_Context) _Context;
  TopoDS_Shell _Shell;
  TopTools_IndexedMapOfShape _Vertices;
  // References that FindCorner returns stay valid while a deque grows at its end.
  std::deque<Corner> _Corners;  // of each vertex
};

}  // namespace

TopoDS_Shape MakeStraightWedge(const TopoDS_Face& iWall, const gp_Pln& iNew) { return StraightWedge(iWall, iNew).Make(); }

namespace {

// A level border of a wall with a slope beyond it.
struct SlopeBorder {
  TopoDS_Edge Edge;
  gp_Vec Out, Away;  // from the wall: its normal, and over the edge
  gp_Vec Slope;      // the normal of that
  bool IsValley() const { return Slope * Away < 0; }
};

// Between the slope and what lies straight out of the border, as far as the new plane: in a valley the wedge lacks it, else it
// has that too much. Over a ridge it goes on past an end of the border where nothing of the wall lies beyond. Null where there
// is nothing between, or the slope doesn't get to the plane.
TopoDS_Shape MakeSpaceAtSlope(const SlopeBorder& iBorder, const TopoDS_Face& iWall, const gp_Pln& iNew) {
  constexpr double beside = 1e-3, least = 0.05, more = 1.1;
  const gp_Pnt first = BRep_Tool::Pnt(TopExp::FirstVertex(iBorder.Edge)), last = BRep_Tool::Pnt(TopExp::LastVertex(iBorder.Edge));
  const gp_Vec normal(iNew.Axis().Direction()), along = gp_Vec(first, last).Normalized();
  // Goes out by one for each unit of its length factor. With a slope at 45 degrees this is Out +
  // Away in a valley, and Out - Away over a ridge, where the slope is continued back in front of
  // the wall.
  const gp_Vec way = iBorder.Out - iBorder.Away * (iBorder.Out * iBorder.Slope / (iBorder.Away * iBorder.Slope));  // on the slope
  // The closing is how fast that way nears the plane, compared with going straight out: with depth
  // 2 and closing 0.8 it arrives after 2.5 times the way. The depth is taken at the first end and
  // used for the whole border.
  const double depth = gp_Vec(first, iNew.Location()) * normal / (iBorder.Out * normal),
               closing = way * normal / (iBorder.Out * normal);
  // A way that hardly nears the plane, or leads off it, would give huge or negative lengths.
  if (depth < Touching || closing < least) return {};
  const auto makePrism = [&](const gp_Pnt& iFrom, const gp_Pnt& iTo, std::initializer_list<gp_Vec> iCorners) {
    BRepBuilderAPI_MakePolygon border;
    for (const gp_Vec& corner : iCorners) border.Add(iFrom.Translated(corner));
    border.Close();
    const TopoDS_Face start = BRepBuilderAPI_MakeFace(gp_Pln(iFrom, gp_Dir(along)), border.Wire());
    return BRepPrimAPI_MakePrism(start, gp_Vec(iFrom, iTo)).Shape();
  };
  if (iBorder.IsValley()) return makePrism(first, last, {gp_Vec(), way * (depth / closing), iBorder.Out * depth});
  const PlacesInFace wall(iWall);
  ShapeAnalysis_Surface surface(BRep_Tool::Surface(iWall));
  // Looks just past the end, a little to either side of the border's line. If the wall goes on
  // there, the cut must stop at the end, or it would take away what belongs in front of that part.
  const auto findEnd = [&](const gp_Pnt& iEnd, const gp_Vec& iWay) {
    const bool goesOn = std::ranges::any_of(std::array{-beside, beside}, [&](double iAway) {
      return wall.IsInside(surface.ValueOfUV(iEnd.Translated(iWay * beside + iBorder.Away * iAway), Touching));
    });
    return goesOn ? iEnd : iEnd.Translated(iWay * depth);
  };
  // Reaches beyond the plane so that no sliver is left: with depth 2 and closing 0.8 the factor is
  // 2.75 where 2.5 would just arrive. A closing above 1 doesn't shorten it, as the corners
  // straight out need the full depth.
  const double far = more * depth / std::min(closing, 1.);
  return makePrism(findEnd(first, -along), findEnd(last, along),
                   {gp_Vec(), way * far, (iBorder.Out + iBorder.Away) * far, iBorder.Away * far});
}

std::vector<SlopeBorder> FindSlopes(const TopoDS_Face& iWall, const FaceMaps& iMaps, const gp_Vec& iPull) {
  constexpr double least = 0.1, most = 0.99, level = 1e-3;  // sines
  std::vector<SlopeBorder> found;
  VisitEdges(iWall, [&](const TopoDS_Edge& iEdge) {
    const auto own = BorderAt(iEdge, iWall, 0.5);
    // Either sign will do, so both the upper and the lower borders of a wall count, if they are
    // straight and level.
    if (!own || std::abs(own->Inward * iPull) < most || BRepAdaptor_Curve(iEdge).GetType() != GeomAbs_Line ||
        std::abs(own->Tangent.Normalized() * iPull) > level)
      return;
    for (const TopoDS_Shape& next : iMaps.OfEdge.FindFromKey(iEdge)) {
      const TopoDS_Face& face = TopoDS::Face(next);
      if (face.IsSame(iWall) || BRepAdaptor_Surface(face, false).GetType() != GeomAbs_Plane) continue;
      const auto slope = BorderAt(iEdge, face, 0.5);
      const double away = slope ? std::abs(slope->Normal * own->Inward) : 0;
      // Leaves out faces that nearly continue the wall and those nearly square to it, where the
      // wedge can end as it is. The slope must also face the same way as the wall.
      if (away > least && away < most && slope->Normal * own->Normal > least)
        found.push_back({iEdge, own->Normal, -own->Inward, slope->Normal});
    }
  });
  return found;
}

// What a wedge lacks in front of rounds that come smoothly out of the wall below it, as at its foot: down to where these end, and
// a little farther into the ground there.
std::vector<TopoDS_Shape> MakeSpacesAtFeet(const TopoDS_Face& iWall, const gp_Pln& iNew, const FaceMaps& iMaps,
                                           const gp_Vec& iPull) {
  constexpr double most = 0.99, level = 1e-3, more = 1.01;  // sines, but for the last one
  const gp_Vec normal(iNew.Axis().Direction());
  std::vector<TopoDS_Shape> spaces;
  VisitEdges(iWall, [&](const TopoDS_Edge& iEdge) {
    const auto own = BorderAt(iEdge, iWall, 0.5);
    // Unlike in FindSlopes the sign counts: the wall has to extend along the pull from this
    // border, so its top is left out.
    if (!own || own->Inward * iPull < most || BRepAdaptor_Curve(iEdge).GetType() != GeomAbs_Line ||
        std::abs(own->Tangent.Normalized() * iPull) > level)
      return;
    const gp_Pnt first = BRep_Tool::Pnt(TopExp::FirstVertex(iEdge)), last = BRep_Tool::Pnt(TopExp::LastVertex(iEdge));
    double height = 0;
    for (const TopoDS_Shape& next : iMaps.OfEdge.FindFromKey(iEdge)) {
      const TopoDS_Face& round = TopoDS::Face(next);
      if (round.IsSame(iWall) || BRepAdaptor_Surface(round, false).GetType() == GeomAbs_Plane || !IsSmooth(iEdge, iWall, round))
        continue;
      VisitBorders(round, [&](const WallBorder& iBorder) {
        const gp_Vec way(first, iBorder.Point);
        // Only points in front of the wall count, so a round that curves back behind it adds no
        // height. One that ends 3 below the border gives 3.03.
        if (way * own->Normal > Touching) height = std::max(height, more * -(way * own->Inward));
      });
    }
    const double depth = gp_Vec(first, iNew.Location()) * normal / (own->Normal * normal);
    if (height < Touching || depth < Touching) return;
    // The way down as it runs in the new plane, so that the front of the space continues the
    // leaning face of the wedge.
    const gp_Vec down = own->Inward * -height, front = down - own->Normal * (down * normal / (own->Normal * normal));
    BRepBuilderAPI_MakePolygon border;
    for (const gp_Vec& corner : {gp_Vec(), own->Normal * depth, own->Normal * depth + front, down})
      border.Add(first.Translated(corner));
    border.Close();
    const TopoDS_Face start = BRepBuilderAPI_MakeFace(gp_Pln(first, gp_Dir(gp_Vec(first, last))), border.Wire());
    spaces.push_back(BRepPrimAPI_MakePrism(start, gp_Vec(first, last)).Shape());
  });
  return spaces;
}

}  // namespace

// Applies one boolean operation to the wedge with all the spaces as tools. With no spaces, or
// where no solid comes out, the wedge is returned unchanged.
static TopoDS_Shape Combine(const TopoDS_Shape& iWedge, const TopTools_ListOfShape& iSpaces,
                            BRepAlgoAPI_BooleanOperation&& ioWay) {
  if (iSpaces.IsEmpty()) return iWedge;
  TopTools_ListOfShape wedge;
  wedge.Append(iWedge);
  ioWay.SetArguments(wedge);
  ioWay.SetTools(iSpaces);
  // Keeps the operation from altering the shapes passed in, as the wedge may still have to be
  // returned.
  ioWay.SetNonDestructive(true);
  ioWay.Build(EngineProgress());
  if (ioWay.IsDone() && !ioWay.HasErrors()) ioWay.SimplifyResult();
  const TopoDS_Shape made = FindSolid(ioWay),
                     divided = made.IsNull() ? made : DivideClosed(made).Shape;  // halves of bores have become one face
  return divided.IsNull() ? iWedge : divided;
}

// The wall has to be the one in the solid that the maps were made from, not a copy, as its edges
// are looked up there.
TopoDS_Shape EndOnSlopes(const TopoDS_Shape& iWedge, const TopoDS_Face& iWall, const gp_Pln& iNew, const FaceMaps& iMaps,
                         const gp_Vec& iPull) {
  TopTools_ListOfShape missing, needless;
  for (const SlopeBorder& border : FindSlopes(iWall, iMaps, iPull))
    if (const TopoDS_Shape space = MakeSpaceAtSlope(border, iWall, iNew); !space.IsNull())
      (border.IsValley() ? missing : needless).Append(space);
  for (const TopoDS_Shape& space : MakeSpacesAtFeet(iWall, iNew, iMaps, iPull)) missing.Append(space);
  // Cutting comes first: the spaces over ridges reach beyond the plane, and could otherwise take
  // away some of what has been added.
  return Combine(Combine(iWedge, needless, BRepAlgoAPI_Cut()), missing, BRepAlgoAPI_Fuse());
}
