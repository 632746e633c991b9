#pragma once

#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <array>
#include <gp_Pnt.hxx>
#include <gp_Pnt2d.hxx>
#include <optional>
#include <vector>

// A surface, and where on it to begin.
struct SurfacePlace {
  Handle(Geom_Surface) Surface;
  gp_Pnt2d On;
};

// Where surfaces meet, or as near as they come. Along those that hardly cross it stays beside the start.
struct MeetingPoint {
  gp_Pnt Point;
  double Off = 0;  // of the surfaces, at most
};
std::optional<MeetingPoint> FindMeetingPoint(std::vector<SurfacePlace> iSurfaces, const gp_Pnt& iStart);

// The line in which two surfaces meet, with its traces on them, all at the same parameter.
struct MeetingLine {
  Handle(Geom_Curve) Curve;
  Handle(Geom2d_Curve) Traces[2];
  double Length = 0;  // the last parameter; the first one is 0
  double Off = 0;     // of the surfaces, at most
};

// Finds that line beside an edge that follows it roughly, from beside one of these ends to beside the other. It lies on both
// surfaces, or at least within iMostOff. None where they hardly cross, or cross farther than iMostWay from the edge.
std::optional<MeetingLine> FindMeetingLine(const TopoDS_Edge& iEdge, const TopoDS_Face& iFirst, const TopoDS_Face& iSecond,
                                           const std::array<gp_Pnt, 2>& iEnds);
