#pragma once

#include <Geom2d_Line.hxx>
#include <Geom_Surface.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Vertex.hxx>
#include <array>

#include "round/BallRoller.h"

// The surface that the ball leaves between two faces. Its sections are the ball's own arcs, from the first wall to the second.
// Where the centre runs along a line or circle it is a true cylinder or torus, of a flat strip a plane or cone; else exact at the
// stations and within the roller's tolerance between them.
struct ZorPlatformAPI StripSurface {
  enum class Form { Free, Cylinder, Torus, Plane, Cone };
  Handle(Geom_Surface) Surface;
  Form Kind = Form::Free;
  double Length = 0;
  double Scale = 1;           // a track's parameter runs to Length * Scale
  double Across[2] = {0, 1};  // the tracks' places on the surface

  bool IsRound() const { return Kind == Form::Torus || Kind == Form::Cone; }  // then the length comes first in the parameters
  bool IsRising() const { return Across[1] > Across[0]; }
  gp_Pnt2d PlaceAt(double iShareAcross, double iLength) const;
  Handle(Geom2d_Line) SectionAt(double iLength) const;
  Handle(Geom2d_Line) TrackAt(int iWall) const;
  Handle(Geom_Curve) CurveAt(int iWall) const;  // the same track in space
};
ZorPlatformAPI std::vector<StripSurface> MakeStripSurfaces(const BallStrip& iStrip);
// Halfway between two stations, from the middle of the surface to the ball that is there.
double GapHalfway(const BallStation& iFrom, const BallStation& iTo, const BallStation& iMiddle, double iLength);

// How a strip ends: at a section, or slantwise. What is given is used, what is missing made.
struct StripEnd {
  // On the end patch the share across and the length, at equal steps of the edge's parameter; empty for a section.
  struct Place {
    double Across, Length;
  };
  std::vector<Place> Places;
  TopoDS_Vertex Corners[2];  // on the tracks
  TopoDS_Edge Edge;          // from the first wall to the second; one that is given may run the other way
};

// A long edge of the strip.
struct StripTrack {
  TopoDS_Edge Edge;
  int Wall = 0, Face = 0;          // of the net
  Handle(Geom2d_Curve) OnSupport;  // in that face's parameters, with the edge's own parameter
  double Gap = 0;                  // between both
};

struct ZorPlatformAPI StripFaces {
  std::vector<TopoDS_Face> Faces;  // one for each patch, normals out of the matter; neighbours share their section's edge
  std::vector<std::array<int, 3>> Supports;  // of each face; -1 without a consumed one
  std::vector<StripTrack> Tracks;
  StripEnd Ends[2];
  TopoDS_Shell MakeShell() const;
};
StripFaces MakeStripFaces(const FaceNet& iNet, const BallStrip& iStrip, const std::vector<StripSurface>& iSurfaces, double iSign,
                          const StripEnd& iFirst = {}, const StripEnd& iLast = {});
