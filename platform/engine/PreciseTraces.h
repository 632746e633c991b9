#pragma once

#include <BRep_ListOfCurveRepresentation.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_TVertex.hxx>
#include <TopoDS_Shape.hxx>
#include <gp_Pnt.hxx>
#include <optional>
#include <vector>

#include "system/ZorExport.h"

// A file tells how rough it is, often by far too much, and readers draw an edge on the surfaces beside it no better than that.
// Where the edge bends strongly they miss it by more than they tell. Areas and volumes then go wrong, and the next file differs
// from the first one. Here such edges come back on their surfaces as precisely as they can be there, with the tolerances that
// they need. Free curves have places and parameters enough where they bend, so that the next reader sees the bends, too.
TopoDS_Shape DrawTracesPrecisely(const TopoDS_Shape& iShape);

struct MeetingLimits {
  double Rough = 1e-6;                // tolerance from which an edge is drawn anew
  std::optional<double> FromCorners;  // in which it has to end; else within what they cover, or next to that
};

// Where surfaces meet, the engine's intersections and sewing draw edges no better than some 1e-4, and one such edge spoils a
// whole file: its readers draw everything as roughly as the average. Here edges that only the new shape has come to lie on both
// surfaces, with the tolerances that they then need. Along surfaces that only touch they stay where they are, but free curves get
// places enough where they bend. Surfaces that met roughly before go on meeting in the same line.
ZorPlatformAPI void DrawMeetingsPrecisely(const TopoDS_Shape& ioNew, const TopoDS_Shape& iOld, const MeetingLimits& iLimits = {});

// Edges and vertices of a shape, but for those of another one, as they are now. Others that have them, too, may need them so
// again after they were drawn anew.
class ZorPlatformAPI FormerCells {
 public:
  FormerCells(const TopoDS_Shape& iShape, const TopoDS_Shape& iOther);
  void BringBack() const;

 private:
  struct Edge {
    Handle(BRep_TEdge) Cell;
    BRep_ListOfCurveRepresentation Curves;
    double Tolerance;
  };
  struct Vertex {
    Handle(BRep_TVertex) Cell;
    gp_Pnt Point;
    double Tolerance;
  };
  std::vector<Edge> _Edges;
  std::vector<Vertex> _Vertices;
};
