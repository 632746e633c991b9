#pragma once

#include <array>
#include <vector>

#include "lean/DraftStrip.h"

// A piece of the line between two skins, from one vertex down to the next.
struct DraftSide {
  TopoDS_Edge Edge;
  Handle(Geom2d_Curve) Image[2];  // on the skin before it and behind it; none on planes
  gp_Pnt2d Foot[2];
  TopoDS_Vertex End;
};

// Where two skins meet. It starts at a vertex, and runs until one of the skins has ended or the skins are long enough.
struct DraftCorner {
  enum Kind { Ruling, Line, Curve };
  TopoDS_Vertex Top;
  Handle(Geom_Surface) On[2];
  gp_Pnt2d Params[2];
  gp_Vec Way;
  Kind Is = Line;

  // The places on both skins at a depth below the top, from places that lie higher by the step.
  bool Follow(const DraftWay& iWay, double iDepth, double iStep, gp_Pnt2d (&ioParams)[2], gp_Pnt& oPoint) const;
  // Down to a depth, or to a given vertex there.
  DraftSide MakeSide(const DraftWay& iWay, double iDepth, const TopoDS_Vertex& iEnd = {}) const;
};

struct SkinPlace {
  Handle(Geom_Surface) On;
  gp_Pnt2d Params;
  gp_Vec Normal;
};
// Between the skins of a place before the vertex and one behind it; where they are smooth it follows the ruling.
DraftCorner StartCorner(const DraftWay& iWay, const TopoDS_Vertex& iTop, const SkinPlace& iBefore, const SkinPlace& iBehind,
                        const gp_Vec& iRuling);

// Where a strip has lost its width between its two corners, above a level, with the parameters there on the skin before it, on
// itself and on the one behind it.
struct DraftTip {
  gp_Pnt Point;
  std::array<gp_Pnt2d, 3> Params;
};
std::optional<DraftTip> FindTip(const DraftWay& iWay, const DraftStrip& iStrip, const DraftCorner& iFrom, const DraftCorner& iTo,
                                double iLevel);

TopoDS_Vertex MakeDraftVertex(const gp_Pnt& iPoint);
// The step in the parameters that comes nearest to a step in space.
gp_Vec2d ParamStep(const gp_Vec& iU, const gp_Vec& iV, const gp_Vec& iStep);
