/*
 * Computes the line along which two strips meet, as an edge with its images on both surfaces, and
 * the point where a strip runs out between its two corners. StartCorner sorts a corner into
 * ruling, line or curve. Follow gives the place at a depth, by a formula for the first two kinds
 * and by Newton for curves. MakeSide builds an edge from such places, while FindTip walks two
 * corners down together until they cross. Depths count from a corner's own top, levels from a zero
 * that both tops share.
 */
#include "lean/DraftCorner.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_Line.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <span>

#include "round/CurvesThrough.h"

namespace {

// By Newton the point where two skins meet at a depth below the start, or where three skins meet.
bool Meet(std::span<const Handle(Geom_Surface)> iOn, const gp_Vec& iAlong, const gp_Pnt& iStart, double iDepth, double iScale,
          std::span<gp_Pnt2d> ioParams, gp_Pnt& oPoint) {
  constexpr int turns = 30;
  // Each turn takes the tangent plane of each surface at its present parameters and moves to the
  // point that three planes share. With two surfaces, the plane across iAlong at the depth is the
  // third.
  for (int turn = 0; turn < turns; ++turn) {
    gp_Pnt points[3];
    gp_Vec u[3], v[3], normals[3];
    double distances[3];
    for (std::size_t k = 0; k < iOn.size(); ++k) {
      iOn[k]->D1(ioParams[k].X(), ioParams[k].Y(), points[k], u[k], v[k]);
      normals[k] = u[k] ^ v[k];
      if (normals[k].Magnitude() < 1e-14) return false;
      normals[k].Normalize();
      distances[k] = normals[k] * gp_Vec(iStart, points[k]);
    }
    if (iOn.size() == 2) {
      normals[2] = iAlong;
      distances[2] = iDepth;
    }
    const double determinant = normals[0] * (normals[1] ^ normals[2]);
    if (std::abs(determinant) < 1e-7) return false;
    oPoint = iStart.Translated(((normals[1] ^ normals[2]) * distances[0] + (normals[2] ^ normals[0]) * distances[1] +
                                (normals[0] ^ normals[1]) * distances[2]) /
                               determinant);
    double gap = 0;
    for (std::size_t k = 0; k < iOn.size(); ++k) {
      const gp_Vec to(points[k], oPoint);
      gap = std::max(gap, to.Magnitude());
      ioParams[k].Translate(ParamStep(u[k], v[k], to));
    }
    // Running away counts as failure. A scale of zero fails here too, so a curve can't be followed
    // to depth zero.
    if (!(gap < 1e6 * iScale)) return false;
    if (gap < 1e-10 * (1 + iScale)) return true;
  }
  return false;
}

}  // namespace

TopoDS_Vertex MakeDraftVertex(const gp_Pnt& iPoint) {
  TopoDS_Vertex vertex;
  BRep_Builder().MakeVertex(vertex, iPoint, 1e-7);
  return vertex;
}

gp_Vec2d ParamStep(const gp_Vec& iU, const gp_Vec& iV, const gp_Vec& iStep) {
  // Least squares, in which the part of the step along the normal drops out: u = (2, 0, 0), v =
  // (0, 1, 0) and a step (4, 3, 5) give (2, 3). Parallel u and v make the determinant zero.
  const double uu = iU * iU, uv = iU * iV, vv = iV * iV, determinant = uu * vv - uv * uv;
  return {((iStep * iU) * vv - (iStep * iV) * uv) / determinant, ((iStep * iV) * uu - (iStep * iU) * uv) / determinant};
}

bool DraftCorner::Follow(const DraftWay& iWay, double iDepth, double iStep, gp_Pnt2d (&ioParams)[2], gp_Pnt& oPoint) const {
  const gp_Pnt top = BRep_Tool::Pnt(Top);
  if (Is != Curve) {
    // Straight corners are measured from the top and ignore the step. With Way * Along = 0.8 a
    // depth of 4 takes a length of 5. On a curved skin this length is added to the second
    // parameter, which must therefore run by length along the rulings. A missing skin is treated
    // like a plane.
    const double length = iDepth / (Way * iWay.Along);
    oPoint = top.Translated(Way * length);
    for (const int k : {0, 1})
      if (!IsPlane(On[k]))
        ioParams[k] = gp_Pnt2d(Params[k].X(), Params[k].Y() + length);
      else
        ioParams[k] = On[k].IsNull() ? gp_Pnt2d() : ParamsOnPlane(On[k], oPoint);
    return true;
  }
  for (const int k : {0, 1}) {  // a first guess along the line
    gp_Pnt point;
    gp_Vec u, v;
    On[k]->D1(ioParams[k].X(), ioParams[k].Y(), point, u, v);
    ioParams[k].Translate(ParamStep(u, v, Way * (iStep / (Way * iWay.Along))));
  }
  return Meet(On, iWay.Along, top, iDepth, iDepth, ioParams, oPoint);
}

DraftSide DraftCorner::MakeSide(const DraftWay& iWay, double iDepth, const TopoDS_Vertex& iEnd) const {
  const gp_Pnt top = BRep_Tool::Pnt(Top);
  const TopoDS_Vertex from = TopoDS::Vertex(Top.Oriented(TopAbs_FORWARD));
  gp_Pnt2d params[2] = {Params[0], Params[1]};
  gp_Pnt point = top;
  DraftSide side;
  if (Is != Curve) {
    Follow(iWay, iDepth, iDepth, params, point);
    side.End = iEnd.IsNull() ? MakeDraftVertex(point) : iEnd;
    BRepBuilderAPI_MakeEdge make(new Geom_Line(top, gp_Dir(Way)), from, side.End, 0., top.Distance(point));
    if (!make.IsDone()) throw DraftFailure{"a corner can't be made", Top};
    side.Edge = make;
    for (const int k : {0, 1}) {
      side.Foot[k] = params[k];
      // The edge and its image share one parameter, the length from the top.
      if (!IsPlane(On[k])) side.Image[k] = new Geom2d_Line(Params[k], gp_Dir2d(0, 1));
    }
    return side;
  }
  constexpr int steps = 24;
  std::vector<gp_Pnt> points;
  std::vector<gp_Pnt2d> images[2];
  // Each place is the first guess for the next, which keeps Newton near the solution. Step 0 is
  // the vertex itself.
  for (int step = 0; step <= steps; ++step) {
    if (step > 0 && !Follow(iWay, iDepth * step / steps, iDepth / steps, params, point))
      throw DraftFailure{"two strips don't meet", Top};
    points.push_back(point);
    for (const int k : {0, 1}) images[k].push_back(params[k]);
  }
  const Handle(Geom_Curve) curve = CurveThrough(points, 0, iDepth);
  double gap = 0;
  for (const int k : {0, 1}) {
    side.Foot[k] = params[k];
    const Handle(Geom2d_Curve) image = CurveThrough(images[k], 0, iDepth);
    if (!IsPlane(On[k])) side.Image[k] = image;
    // Between the steps the curve and its images may part, so 96 places are compared, four between
    // each two steps and none on a step. The largest gap, with a tenth to spare, becomes the
    // edge's tolerance: 2e-5 gives 2.2e-5.
    for (int step = 0; step < 4 * steps; ++step) {
      const double param = (step + 0.5) / (4 * steps) * iDepth;
      const gp_Pnt2d place = image->Value(param);
      gap = std::max(gap, On[k]->Value(place.X(), place.Y()).Distance(curve->Value(param)));
    }
  }
  if (gap > 1e-4) throw DraftFailure{"two strips don't meet", Top};
  side.End = iEnd.IsNull() ? MakeDraftVertex(point) : iEnd;
  BRepBuilderAPI_MakeEdge make(curve, from, side.End, 0., iDepth);
  if (!make.IsDone()) throw DraftFailure{"a corner can't be made", Top};
  side.Edge = make;
  BRep_Builder().UpdateEdge(side.Edge, std::max(1e-7, 1.1 * gap));
  return side;
}

DraftCorner StartCorner(const DraftWay& iWay, const TopoDS_Vertex& iTop, const SkinPlace& iBefore, const SkinPlace& iBehind,
                        const gp_Vec& iRuling) {
  DraftCorner corner;
  corner.Top = iTop;
  corner.On[0] = iBefore.On;
  corner.On[1] = iBehind.On;
  corner.Params[0] = iBefore.Params;
  corner.Params[1] = iBehind.Params;
  corner.Way = iBefore.Normal ^ iBehind.Normal;  // for convex and concave corners alike
  if (corner.Way.Magnitude() < SmoothCorner) {
    corner.Way = iRuling;
    corner.Is = DraftCorner::Ruling;
    return corner;
  }
  corner.Way.Normalize();
  if (corner.Way * iWay.Along < 0) corner.Way.Reverse();
  // A straight corner is depth / (Way * Along) long, so this limit keeps it within 20 times its
  // depth.
  if (corner.Way * iWay.Along < 0.05) throw DraftFailure{"two strips meet too flatly", iTop};
  corner.Is = IsPlane(iBefore.On) && IsPlane(iBehind.On) ? DraftCorner::Line : DraftCorner::Curve;
  return corner;
}

std::optional<DraftTip> FindTip(const DraftWay& iWay, const DraftStrip& iStrip, const DraftCorner& iFrom, const DraftCorner& iTo,
                                double iLevel) {
  const DraftCorner* const corners[2] = {&iFrom, &iTo};
  const double tops[2] = {iWay.LevelOf(iFrom.Top), iWay.LevelOf(iTo.Top)};
  DraftTip tip;
  // Two rulings of a cone meet at its apex, so no search is needed. The parameters on the cone
  // itself stay at (0, 0).
  if (iFrom.Is == DraftCorner::Ruling && iTo.Is == DraftCorner::Ruling) {
    if (!iStrip.IsCone) return {};
    const Handle(Geom_ConicalSurface) cone = Handle(Geom_ConicalSurface)::DownCast(iStrip.Surface);
    tip.Point = cone->Apex();  // where its rulings meet
    if (cone->SemiAngle() > 0 || iWay.LevelOf(tip.Point) > iLevel) return {};
    const double length = tip.Point.Distance(BRep_Tool::Pnt(iFrom.Top));
    const auto below = [&](const DraftCorner& iCorner, int iSide) {
      const gp_Pnt2d& params = iCorner.Params[iSide];
      return IsPlane(iCorner.On[iSide]) ? gp_Pnt2d() : gp_Pnt2d(params.X(), params.Y() + length);
    };
    tip.Params[0] = below(iFrom, 0);
    tip.Params[2] = below(iTo, 1);
    return tip;
  }
  const Handle(Geom_Surface) on[3] = {iFrom.On[0], iStrip.Surface, iTo.On[1]};
  if (on[0].IsNull() || on[2].IsNull()) return {};
  // The walk starts at the lower top. A strip's first parameter may grow or fall from one corner
  // to the other, and the sense holds which.
  const double start = std::max(tops[0], tops[1]), sense = iStrip.Params[1].X() - iStrip.Params[0].X();
  struct Place {
    gp_Pnt2d Params[2];
    gp_Pnt Point;
    double Depth = 0;
  } places[2];
  for (const int k : {0, 1}) {
    std::ranges::copy(corners[k]->Params, places[k].Params);
    places[k].Point = BRep_Tool::Pnt(corners[k]->Top);
  }
  constexpr int steps = 16;
  for (int step = 1; step <= steps; ++step) {
    Place next[2] = {places[0], places[1]};
    bool isThere = true;
    for (const int k : {0, 1}) {
      // Both corners go to the same level, each by its own depth: with tops at levels 2 and 3 and
      // iLevel 19, the first step reaches level 4, at depths 2 and 1.
      next[k].Depth = start + (iLevel - start) * step / steps - tops[k];
      isThere =
          isThere && corners[k]->Follow(iWay, next[k].Depth, next[k].Depth - places[k].Depth, next[k].Params, next[k].Point);
    }
    if (isThere && (next[1].Params[0].X() - next[0].Params[1].X()) * sense > 0) {
      std::ranges::copy(next, places);
      continue;
    }
    // Both corners have met since the last good place, or one has lost its way there.
    tip.Params = {places[0].Params[0], places[0].Params[1], places[1].Params[1]};
    const gp_Pnt last = places[0].Point;
    // Newton may land on another meeting of the three surfaces, so the tip has to lie near the
    // last good place. With corners 1 apart there and steps of 1, the reach is 2 + 4 = 6.
    const double reach = 2 * last.Distance(places[1].Point) + 4 * (iLevel - start) / steps;
    if (!Meet(on, iWay.Along, last, 0, iLevel - start, tip.Params, tip.Point)) return {};
    const double level = iWay.LevelOf(tip.Point);
    if (level > start && level < iLevel && tip.Point.Distance(last) < reach) return tip;
    return {};
  }
  // Each step was good, so the strip still has width at iLevel.
  return {};
}
