#pragma once

#include <Geom2d_Curve.hxx>
#include <Geom_Surface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <gp_Dir.hxx>
#include <gp_Pnt.hxx>
#include <gp_Pnt2d.hxx>
#include <gp_Vec.hxx>
#include <optional>

#include "system/ZorExport.h"

// A rim that comes nearer than this, and the draft angle, to the pulling direction carries no strip. 5 degrees.
constexpr double SteepestRim = 0.0872664626;
// Below this sine two skins go on into each other.
constexpr double SmoothCorner = 1e-4;

// Thrown where a draft can't be made, with the cell that it failed at.
struct DraftFailure {
  const char* Reason;
  TopoDS_Shape Blamed = {};
};

// How strips lean. To add matter they hang against the pulling direction and outwards, to remove it they stand along it and
// inwards; either way their normals lean towards the pulling direction by the angle.
struct DraftWay {
  DraftWay(const gp_Dir& iPull, double iAngle, bool iIsAdding)
      : Pull(iPull), Along(iIsAdding ? -Pull : Pull), Angle(iAngle), Sine(std::sin(iAngle)), Cosine(std::cos(iAngle)) {}
  bool IsAdding() const { return Along * Pull < 0; }
  double LevelOf(const gp_Pnt& iPoint) const { return Along * gp_Vec(iPoint.XYZ()); }
  double LevelOf(const TopoDS_Vertex& iVertex) const;
  struct Span {
    double Low = 1e300, High = -1e300;
  };
  Span SpanOf(const TopoDS_Edge& iEdge) const;

  // Of the leaning skin through a tangent: the normal next to the wall's, and the line of steepest descent. A skin made of these
  // lines leans alike everywhere. None where the tangent is steeper than the skin may be.
  struct Lean {
    gp_Vec Normal, Ruling;
  };
  std::optional<Lean> LeanAt(const gp_Vec& iTangent, const gp_Vec& iWallNormal) const;

  gp_Vec Pull, Along;  // the rulings run along the second
  double Angle, Sine, Cosine;
  bool MayOpenHoles = false;         // walls may lean right into hollows behind them, as above a parting
  bool MayHurry = true;              // large walls may take wide steps before others lean
  bool MayUseWedges = true;          // where walls can't lean in their places
  std::optional<double> Floor = {};  // the height of a level parting along the pull
};

// An edge as border of a face, taken in the sense that has the face on its left, seen from outside.
struct WallBorder {
  gp_Pnt Point;
  gp_Pnt2d Params;
  gp_Vec Tangent, Normal, Inward;
};
std::optional<WallBorder> BorderAt(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, double iRatio);
// Whether two faces go on into each other at the middle of an edge between them. At most by that angle they may turn there.
constexpr double SmoothTurn = 0.01;
bool IsSmooth(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const TopoDS_Face& iOther, double iMost = SmoothTurn);

// At three places of each edge.
template <class Visit>
void VisitBorders(const TopoDS_Face& iFace, const Visit& iVisit) {
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
    for (const double ratio : {0.25, 0.5, 0.75})
      if (const auto border = BorderAt(TopoDS::Edge(edge.Current()), iFace, ratio)) iVisit(*border);
}
// The mean sine of the outward normal over the plane across a direction, at these places. 0 where there are none.
double FindRise(const TopoDS_Face& iFace, const gp_Vec& iDirection);

bool LiesOnNeutral(const gp_Pnt& iPoint, const TopoDS_Shape& iNeutral);

// A leaning skin that hangs from an edge of a wall.
struct DraftStrip {
  TopoDS_Edge Edge;       // the strip's upper side
  TopoDS_Vertex Ends[2];  // in the sense of the wall's border, as all that comes in twos here
  Handle(Geom_Surface) Surface;
  Handle(Geom2d_Curve) Image;  // of the edge; none on planes
  gp_Vec Normal[2], Ruling[2], Tangent[2];
  gp_Pnt2d Params[2];
  bool IsPlane = false, IsCone = false;
  double Depth = 0;  // of a ruled spline: as its rim may arch, its sides must reach as far down as the longest ruling does

  gp_Vec NormalAt(const gp_Pnt2d& iParams, const gp_Vec& iPull) const;
};
// The line between a swept wall and a plane may come with hundreds of poles, though the wall is made from few. Then the edge gets
// the wall's own line.
void TakeLineOfWall(const TopoDS_Edge& ioEdge, const TopoDS_Face& iWall, const TopoDS_Face& iPlane);

// A plane for a line, a cone for a level circle, also where a spline says it, else a ruled spline, long enough and somewhat
// longer.
DraftStrip HangStrip(const DraftWay& iWay, const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, double iLength);

// What lies so far along each of two unit vectors, in their plane.
gp_Vec CombineWays(const gp_Vec& iFirst, double iAlongFirst, const gp_Vec& iSecond, double iAlongSecond);

bool IsPlane(const Handle(Geom_Surface) & iSurface);
gp_Pnt2d ParamsOnPlane(const Handle(Geom_Surface) & iPlane, const gp_Pnt& iPoint);
