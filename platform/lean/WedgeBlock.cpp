/*
 * Builds the body between a wall and its leaning new surface, to be added to a solid or cut from
 * it. Find gathers points on the wall's borders and on those of smooth neighbours, then picks one
 * of three constructions: a prism between planes, a ring about a common axis, or sewn ruled faces
 * along a free outline. Each first sets the functions for depth and outward distance, from which
 * SetDepth gets margin and overlap, and then makes the shape with its lists of back and far faces.
 * The thin end, or tip, lies where both surfaces meet, and a wall that reaches past it gives no
 * block.
 */
#include "lean/WedgeBlock.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeSolid.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <ElCLib.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <span>

#include "engine/ZorEngineAccess.h"
#include "lean/DraftCells.h"
#include "lean/MouldSkin.h"
#include "lean/WallOutline.h"
#include "offset/MovedSheet.h"

// Recognition sees only the part of the surface within the face's parameters. If it finds nothing
// simpler, the face's own surface comes back.
Handle(Geom_Surface) PlainSurfaceOf(const TopoDS_Face& iFace) {
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace), known = RecogniseSurface(surface, box);
  return known.IsNull() ? surface : known;
}

// The normal is as long as the derivatives make it, not of unit length, so callers must normalise
// it or use its sign only.
std::pair<gp_Pnt, gp_Vec> PlaceWithin(const TopoDS_Face& iFace) {
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  const gp_XY middle = box.At(0.5, 0.5);
  gp_Pnt point;
  gp_Vec u, v;
  BRep_Tool::Surface(iFace)->D1(middle.X(), middle.Y(), point, u, v);
  const gp_Vec normal = iFace.Orientation() == TopAbs_REVERSED ? v ^ u : u ^ v;
  return {point, normal};
}

// Both ends are included, which makes 13 points; those of a closed edge begin and end at the same
// place.
std::vector<gp_Pnt> PointsOn(const TopoDS_Edge& iEdge) {
  constexpr int steps = 12;
  std::vector<gp_Pnt> points;
  const BRepAdaptor_Curve curve(iEdge);
  const double first = curve.FirstParameter(), step = (curve.LastParameter() - first) / steps;
  for (int k = 0; k <= steps; ++k) points.push_back(curve.Value(first + k * step));
  return points;
}

namespace {

constexpr double MostMissOfRound = 2e-3;  // of splines that approximate round walls: less than blocks overlap with those

struct WedgeSection {
  TopoDS_Face Face;
  TopoDS_Edge Back, Foot;  // at the wall, and across the far end
};

// From where the surfaces meet, with one more corner or none, to their far ends.
WedgeSection MakeSection(std::span<const gp_Pnt> iToWall, const gp_Pnt& iAtWall, const gp_Pnt& iAtNew) {
  BRepBuilderAPI_MakePolygon border;
  for (const gp_Pnt& corner : iToWall) border.Add(corner);
  border.Add(iAtWall);
  // Edge() returns the side added last, so it has to be read before the next corner goes in.
  const TopoDS_Edge back = border.Edge();
  border.Add(iAtNew);
  const TopoDS_Edge foot = border.Edge();
  border.Close();
  return {BRepBuilderAPI_MakeFace(border.Wire(), true).Face(), back, foot};
}

}  // namespace

// Needs at least one piece, and maps of the solid that the pieces belong to, as FindFromKey throws
// for an edge it doesn't know. The first piece stands for the surface of all, while the borders
// come from every piece. If the construction chosen for the surfaces fails, no other is tried.
std::optional<WedgeBlock> WedgeBlock::Find(const std::vector<TopoDS_Face>& iPieces, const Handle(Geom_Surface) & iNew,
                                           const FaceMaps& iMaps, const gp_Vec& iPull, double iSide, double iReach,
                                           bool iEndsOnPlanes) {
  WedgeBlock block;
  const GeomAdaptor_Surface from(PlainSurfaceOf(iPieces[0])), to(iNew);
  for (const TopoDS_Face& face : iPieces)
    VisitEdges(face, [&](const TopoDS_Edge& iEdge) {
      const std::vector<gp_Pnt> points = PointsOn(iEdge);
      block._Border.insert(block._Border.end(), points.begin(), points.end());
      // A round beside it may meet the new surface far from the border only.
      for (const TopoDS_Shape& next : iMaps.OfEdge.FindFromKey(iEdge))
        if (!next.IsSame(face) && !(iEndsOnPlanes && IsPlane(BRep_Tool::Surface(TopoDS::Face(next)))) &&
            IsSmooth(iEdge, face, TopoDS::Face(next)))
          VisitEdges(next, [&](const TopoDS_Edge& iOther) {
            const std::vector<gp_Pnt> others = PointsOn(iOther);
            block._Beside.insert(block._Beside.end(), others.begin(), others.end());
          });
    });
  // Both must be set before a construction starts, as SetDepth and the directions below rely on
  // them.
  block._Side = iSide;
  block._Reach = iReach;
  if (from.GetType() == GeomAbs_Plane && to.GetType() == GeomAbs_Plane) {
    gp_Vec normal;
    // A flat wall has the same normal at each border, so whichever comes last will do.
    VisitBorders(iPieces[0], [&](const WallBorder& iBorder) { normal = iBorder.Normal; });
    if (block.BetweenPlanes(from.Plane(), to.Plane(), normal)) return block;
  } else if (to.GetType() == GeomAbs_Cone) {
    block._GoesRound = iPieces.size() > 1;
    if (block.BetweenRounds(from, to.Cone(), iPieces[0])) return block;
  } else if (block.BetweenOutlines(iPieces[0], *iNew, iPull)) {
    return block;
  }
  return {};
}

double WedgeBlock::FindWayBeside(const gp_Pnt& iPoint) const {
  double way = 0;
  for (const gp_Pnt& other : _Beside) way = std::max(way, iPoint.Distance(other));
  return way;
}

// Call it once _DepthAt and the border points are there. A depth of 0.5 with a reach of 3 gives a
// margin of 1.5 and an overlap of 0.01. For depths below 0.25 the overlap stays at 0.005.
void WedgeBlock::SetDepth() {
  for (const gp_Pnt& point : _Border) _Depth = std::max(_Depth, _DepthAt(point));
  _Margin = _Reach * _Depth;
  _Overlap = std::max(0.02 * _Depth, 5e-3);
}

// A prism along the line where they meet.
bool WedgeBlock::BetweenPlanes(const gp_Pln& iFrom, const gp_Pln& iTo, const gp_Vec& iOut) {
  gp_Vec to(iTo.Axis().Direction()), normal(iFrom.Axis().Direction());
  if (normal * iOut < 0) normal.Reverse();
  if (to * normal < 0) to.Reverse();
  gp_Vec along = normal ^ to;
  if (along.Magnitude() < 1e-9) return false;
  along.Normalize();
  gp_Vec down = along ^ normal;
  // Down is the way along the wall in which the wedge gets thicker: the new plane moves outwards
  // there for side 1, and into the matter for side -1.
  if ((down * to) * _Side > 0) down.Reverse();
  // Signed by the side, per length down the wall. With a lean of 3 degrees it is 0.0524, so a
  // border 20 from the meeting line has a depth of 1.05. Points beyond that line get negative
  // depths, which is how a crossing shows below.
  const double slope = -(down * to) / (normal * to);  // outwards
  const gp_Pnt apex = iFrom.Location().Translated(down * (gp_Vec(iFrom.Location(), iTo.Location()) * to / (down * to)));
  _DepthAt = [=](const gp_Pnt& iPoint) { return std::abs(slope) * (down * gp_Vec(apex, iPoint)); };
  _OutwardOf = [=](const gp_Pnt& iPoint) { return normal * gp_Vec(apex, iPoint); };
  SetDepth();
  double left = 1e300, right = -1e300, low = 0;
  for (const gp_Pnt& point : _Border) {
    if (_DepthAt(point) < -10 * Touching) return false;  // it crosses the wall
    left = std::min(left, along * gp_Vec(apex, point));
    right = std::max(right, along * gp_Vec(apex, point));
    low = std::max(low, down * gp_Vec(apex, point));
  }
  for (const gp_Pnt& point : _Beside) {
    left = std::min(left, along * gp_Vec(apex, point));
    right = std::max(right, along * gp_Vec(apex, point));
    low = std::max(low, down * gp_Vec(apex, point));
  }
  low += _Margin;
  const gp_Pnt start = apex.Translated(along * (left - _Margin)), foot = start.Translated(down * low);
  // A triangle whose back starts on the meeting line and ends off the wall by the overlap: within
  // the matter for an added wedge, outside for one cut away. The new surface itself isn't shifted.
  const WedgeSection section =
      MakeSection({&start, 1}, foot.Translated(normal * (-_Side * _Overlap)), foot.Translated(normal * (slope * low)));
  BRepPrimAPI_MakePrism prism(section.Face, along * (right - left + 2 * _Margin));
  _Shape = prism.Shape();
  _Backs = prism.Generated(section.Back);
  _FarSides = prism.Generated(section.Foot);
  _FarSides.Append(prism.FirstShape());
  _FarSides.Append(prism.LastShape());
  return true;
}

// The result counts heights from the location of iAxis and along its direction, even if the
// surface's own axis runs the other way. A cone of radius 10 at height 5 that grows by 0.1 per
// height has 10 - 0.1 * 5 = 9.5 there.
std::optional<WedgeBlock::Radius> WedgeBlock::RadiusAlong(const GeomAdaptor_Surface& iSurface, const gp_Ax1& iAxis) {
  const bool isCone = iSurface.GetType() == GeomAbs_Cone;
  if (!isCone && iSurface.GetType() != GeomAbs_Cylinder) return {};
  const gp_Ax1 own = isCone ? iSurface.Cone().Axis() : iSurface.Cylinder().Axis();
  if (!own.IsParallel(iAxis, 1e-6) || gp_Lin(iAxis).Distance(own.Location()) > Touching) return {};
  if (!isCone) return Radius{iSurface.Cylinder().Radius(), 0};
  const gp_Cone cone = iSurface.Cone();
  const double growth = std::tan(cone.SemiAngle()) * (own.Direction() * iAxis.Direction() > 0 ? 1 : -1);
  const double height = gp_Vec(iAxis.Location(), own.Location()) * gp_Vec(iAxis.Direction());
  return Radius{cone.RefRadius() - growth * height, growth};
}

// A least squares line of distance from the axis over height; _Axis must be set before. Mean radii
// of 20 at height 0 and 19 at height 10 give a growth of -0.1 and a radius of 20 at the axis
// location. Points all at one height give no slope, and a single point too far off the line
// rejects the fit.
std::optional<WedgeBlock::Radius> WedgeBlock::FitRadius() const {
  const gp_Lin axis(*_Axis);
  const auto count = static_cast<double>(_Border.size());
  double height = 0, radius = 0, squares = 0, products = 0;
  for (const gp_Pnt& point : _Border) {
    height += ElCLib::Parameter(axis, point) / count;
    radius += axis.Distance(point) / count;
  }
  for (const gp_Pnt& point : _Border) {
    const double way = ElCLib::Parameter(axis, point) - height;
    squares += way * way;
    products += way * (axis.Distance(point) - radius);
  }
  if (squares < Touching) return {};
  const double growth = products / squares;
  const Radius fitted{radius - growth * height, growth};
  const auto isNear = [&](const gp_Pnt& iPoint) {
    return std::abs(axis.Distance(iPoint) - fitted.At(ElCLib::Parameter(axis, iPoint))) < MostMissOfRound;
  };
  return std::ranges::all_of(_Border, isNear) ? std::optional(fitted) : std::nullopt;
}

// Signed, from minus to plus half a turn, and zero at the middle. What the point has along the
// axis doesn't count.
double WedgeBlock::TurnOf(const gp_Pnt& iPoint) const {
  const gp_Vec way(_Axis->Direction()), out(_Axis->Location(), iPoint);
  return std::atan2((_Middle ^ out) * way, _Middle * (out - way * (out * way)));
}

bool WedgeBlock::IsBeside(const gp_Pnt& iPoint) const {
  constexpr double slack = 1e-4;
  if (!_Axis) return true;
  // Angles from TurnOf jump at half a turn, so this one is first brought into the period that
  // starts at the first border. For a ring from -0.5 to 5.78, a turn of -1 becomes 5.28 and lies
  // within.
  const double turn = ElCLib::InPeriod(TurnOf(iPoint), _FirstTurn - slack, _FirstTurn - slack + 2 * std::numbers::pi);
  return turn < _LastTurn + slack;
}

// Round the axis that both have.
bool WedgeBlock::BetweenRounds(const GeomAdaptor_Surface& iFrom, const gp_Cone& iTo, const TopoDS_Face& iWall) {
  constexpr double least = 1e-3, whole = 2 * std::numbers::pi;
  _Axis = iTo.Axis();
  _Rulings = gp_Vec(_Axis->Direction());
  const gp_Vec way(_Axis->Direction());
  const auto heightOf = [origin = _Axis->Location(), way](const gp_Pnt& iPoint) { return gp_Vec(origin, iPoint) * way; };
  std::optional<Radius> from = RadiusAlong(iFrom, *_Axis);
  const bool isFitted = !from;
  if (isFitted) from = FitRadius();
  if (!from) return false;
  const Radius to{iTo.RefRadius(), std::tan(iTo.SemiAngle())};
  const auto [place, normal] = PlaceWithin(iWall);
  _Middle = gp_Vec(_Axis->Location(), place) - way * heightOf(place);
  _Middle.Normalize();
  const double out = _Middle * normal > 0 ? 1 : -1;  // the matter is within, or outside
  const double slope = (to.Growth - from->Growth) * out * _Side;
  if (std::abs(slope) < 1e-9) return false;
  // Both radii are equal at the tip. A cylinder of radius 10 and a cone with 9 at the axis
  // location and a growth of 0.1 meet at height 1 / 0.1 = 10; at height 30 the gap is 0.1 * 20 =
  // 2. Down is where the gap grows, which may be either way along the axis.
  const double tip = (from->Here - to.Here) / (to.Growth - from->Growth), down = slope > 0 ? 1 : -1;
  _DepthAt = [=](const gp_Pnt& iPoint) { return slope * (heightOf(iPoint) - tip); };
  _OutwardOf = [=, axis = gp_Lin(*_Axis)](const gp_Pnt& iPoint) {
    return out * (axis.Distance(iPoint) - from->At(heightOf(iPoint)));
  };
  SetDepth();
  double low = 0, reach = 0;  // of the block and of the wall, from the tip
  for (const gp_Pnt& point : _Border) {
    // A fitted radius is only near the border points, so they may seem to lie beyond the tip by as
    // much as the fit allows.
    if (_DepthAt(point) < (isFitted ? -MostMissOfRound : -10 * Touching)) return false;  // it crosses the wall
    reach = std::max(reach, down * (heightOf(point) - tip));
    _FirstTurn = std::min(_FirstTurn, TurnOf(point));
    _LastTurn = std::max(_LastTurn, TurnOf(point));
  }
  low = reach;
  for (const gp_Pnt& point : _Beside) low = std::max(low, down * (heightOf(point) - tip));
  low += _Margin;
  // A hole may close farther on.
  for (const Radius& radius : {*from, to})
    if (const double growth = radius.Growth * down; growth < 0)
      low = std::min(low, (radius.At(tip) - _Overlap - least) / -growth);
  // The limit above may have shortened the block. With a radius of 5 at the tip, a growth of -0.1
  // and an overlap of 0.02 it ends at 4.979 / 0.1 = 49.79; if the wall goes further than that,
  // there is no block.
  if (low < reach || from->At(tip) < least) return false;

  if (_GoesRound) {  // from the side of this piece
    // The turns found so far come from all pieces. Only the first one's edges now decide where the
    // ring starts, and it ends a whole turn later.
    _FirstTurn = 0;
    VisitEdges(iWall, [&](const TopoDS_Edge& iEdge) {
      for (const gp_Pnt& point : PointsOn(iEdge)) _FirstTurn = std::min(_FirstTurn, TurnOf(point));
    });
    _LastTurn = _FirstTurn + whole;
  }
  const double narrowest = std::min({from->At(tip), from->At(tip + down * low), to.At(tip + down * low)});
  // The margin as an angle, measured where the ring is narrowest, so that it is at least as long
  // elsewhere. Each end takes at most a third of the turn left free, so the two never meet; a
  // whole ring leaves none and gets no margin. The limit on low keeps the divisor above zero.
  const double more = std::min(_Margin / narrowest, std::max(0., whole - _LastTurn + _FirstTurn) / 3);
  const gp_Vec start = _Middle.Rotated(*_Axis, _FirstTurn - more);
  const auto at = [&](double iHeight, double iRadius) { return _Axis->Location().Translated(way * iHeight + start * iRadius); };
  // Within the matter it goes along the wall: what is nearly a cylinder takes the engine long. Outside it may lie before others,
  // the more so the nearer to the tip.
  const double end = tip + down * low, beside = tip + down * std::min(_Overlap, low / 2);
  const std::array toWall{at(tip, from->At(tip)), at(beside, from->At(beside) - out * _Side * _Overlap)};
  // An added wedge takes both corners, so its back soon runs along the wall at the depth of the
  // overlap. One that is cut away takes the tip only, and its back moves off the wall evenly
  // towards the end.
  const WedgeSection section = MakeSection(std::span(toWall).first(_Side > 0 ? 2 : 1),
                                           at(end, from->At(end) - out * _Side * _Overlap), at(end, to.At(end)));
  BRepPrimAPI_MakeRevol ring(section.Face, *_Axis, _LastTurn - _FirstTurn + 2 * more);
  _Shape = ring.Shape();
  // Which way the section runs round the axis depends on side and direction, and so does whether
  // the solid comes out inside out.
  if (VolumeInside(_Shape) < 0) _Shape.Reverse();
  _Backs = ring.Generated(section.Back);
  _FarSides = ring.Generated(section.Foot);
  if (!_GoesRound) {
    _FarSides.Append(ring.FirstShape());
    _FarSides.Append(ring.LastShape());
    return true;
  }
  // A whole turn has no end faces, but faces that close on themselves. Once these are divided,
  // both lists must name the pieces instead, as the former faces are no longer in the shape.
  const DividedShape divided = DivideClosed(_Shape);
  if (divided.Shape.IsNull()) return false;
  for (TopTools_ListOfShape* const faces : {&_Backs, &_FarSides})
    for (const TopoDS_Shape& face : std::exchange(*faces, {})) divided.Pieces(face, *faces);
  _Shape = TopExp_Explorer(divided.Shape, TopAbs_SOLID).Current();
  return true;
}

// Their curves run along the wall's outline, each at its own distance from that.
bool WedgeBlock::BetweenOutlines(const TopoDS_Face& iWall, const Geom_Surface& iNew, const gp_Vec& iPull) {
  const std::shared_ptr<const WallOutline> outline = WallOutline::Find(iWall, iPull);
  if (!outline) return false;
  _Rulings = iPull;
  const auto heightOf = [iPull](const gp_Pnt& iPoint) { return iPull * gp_Vec(iPoint.XYZ()); };
  const gp_Pnt middle = iNew.Value(0, 0);
  // Takes V of the new surface as height along the pull, so one step of it gives the slope. If the
  // surface is 0.5 outside the outline at height 0 and the slope is -0.05, the tip lies at 0 + 0.5
  // / 0.05 = 10. A surface that doesn't go inwards along the pull is refused.
  const double ahead = outline->DistanceOf(middle), slope = outline->DistanceOf(iNew.Value(0, 1)) - ahead;  // outwards
  if (slope > -1e-9) return false;
  const double tip = heightOf(middle) - ahead / slope;
  // For side 1 this counts against the pull, and for side -1 along it, so that depths are positive
  // on either side's wedge.
  const auto belowTip = [=, side = _Side](const gp_Pnt& iPoint) { return side * (tip - heightOf(iPoint)); };
  _DepthAt = [=](const gp_Pnt& iPoint) { return -slope * belowTip(iPoint); };
  _OutwardOf = [=](const gp_Pnt& iPoint) { return outline->DistanceOf(iPoint); };
  SetDepth();
  double low = 0;
  for (const gp_Pnt& point : _Border) {
    if (_DepthAt(point) < -10 * Touching) return false;  // it crosses the wall
    low = std::max(low, belowTip(point));
  }
  for (const gp_Pnt& point : _Beside) low = std::max(low, belowTip(point));
  // Within the matter the leaning surface is as far from the outline beyond its tip.
  const double foot = tip - _Side * (low + _Margin), beyond = tip - _Side * _Overlap / slope;
  // The range covers all three heights, since a curve is taken at each of them.
  const Handle(Geom_Surface) leaning =
      outline->LeanFrom(tip, std::min({tip, foot, beyond}), std::max({tip, foot, beyond}), -slope);
  if (leaning.IsNull()) return false;
  const Handle(Geom_Surface) wide = ExtendSurface(leaning, _Margin);
  const auto curveAt = [&, level = heightOf(leaning->Value(0, 0))](double iHeight) {
    return Handle(Geom_BSplineCurve)::DownCast(wide->VIso(iHeight - level));
  };
  const Handle(Geom_BSplineCurve) atWall = curveAt(beyond);
  // Brought to the height of the foot, it becomes the far border of the back. VIso has made a new
  // curve, so the surface stays as it is.
  atWall->Translate(iPull * (foot - beyond));
  return SewBetween(*curveAt(tip), *atWall, *curveAt(foot));
}

// Five faces close the body: the back and the new surface, which share the curve at the tip, the
// foot between their far curves, and a triangle at either end. The triangles need the curves to
// start at the same end of the wall.
bool WedgeBlock::SewBetween(const Geom_BSplineCurve& iTip, const Geom_BSplineCurve& iAtWall, const Geom_BSplineCurve& iAtNew) {
  constexpr double precision = 1e-7;
  const auto faceBetween = [](const Geom_BSplineCurve& iFirst, const Geom_BSplineCurve& iSecond) {
    return BRepBuilderAPI_MakeFace(RuledBetween(iFirst, iSecond, 0, 1), precision).Face();
  };
  const auto triangle = [](const gp_Pnt& iFirst, const gp_Pnt& iSecond, const gp_Pnt& iThird) {
    return BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon(iFirst, iSecond, iThird, true).Wire(), true).Face();
  };
  const TopoDS_Face back = faceBetween(iTip, iAtWall);
  const std::array farSides{faceBetween(iAtWall, iAtNew), triangle(iTip.StartPoint(), iAtWall.StartPoint(), iAtNew.StartPoint()),
                            triangle(iTip.EndPoint(), iAtWall.EndPoint(), iAtNew.EndPoint())};
  BRepBuilderAPI_Sewing sewing(Touching);
  sewing.Add(back);
  sewing.Add(faceBetween(iTip, iAtNew));
  for (const TopoDS_Face& side : farSides) sewing.Add(side);
  sewing.Perform();
  const TopExp_Explorer shell(sewing.SewedShape(), TopAbs_SHELL);
  // A gap wider than the sewing tolerance leaves the shell open, and an open shell bounds no
  // solid.
  if (!shell.More() || !BRep_Tool::IsClosed(shell.Current())) return false;
  _Shape = BRepBuilderAPI_MakeSolid(TopoDS::Shell(shell.Current())).Solid();
  if (VolumeInside(_Shape) < 0) _Shape.Reverse();
  // Sewing may replace faces, so the lists take what the faces have become, not those that were
  // put in.
  _Backs.Append(sewing.Modified(back));
  for (const TopoDS_Face& side : farSides) _FarSides.Append(sewing.Modified(side));
  return true;
}
