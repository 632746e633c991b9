#pragma once

#include <BRepAdaptor_Surface.hxx>
#include <Bnd_Box.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <vector>

// Boxes round what strips change, and round places where something is wrong.

Bnd_Box BoxOf(const std::vector<TopoDS_Face>& iFaces);
bool IsAnyMeeting(const std::vector<Bnd_Box>& iFirst, const std::vector<Bnd_Box>& iSecond);
bool IsAnyAt(const std::vector<TopoDS_Face>& iFaces, const Bnd_Box& iPlace);
// The smaller a bad cell is, the better it tells the place.
double ExtentOf(const Bnd_Box& iPlace);
double SmallestExtent(const std::vector<Bnd_Box>& iPlaces);
// A part of a face, which itself is far away from most of its own box: a square between points of the surface, which leaves that
// by less than the slack. Of an edge it is a line there and back.
struct FacePart {
  gp_Pnt Corners[4];  // each beside the next one
  double Slack;
  Bnd_Box Box() const;
  bool IsBeside(const FacePart& iOther) const;         // seen along one of both, which boxes may not tell
  double LeastDistanceTo(const gp_Pnt& iPoint) const;  // of the surface there, or less
};
// Row by row along the surface's second parameter.
std::vector<FacePart> PartsOver(const TopoDS_Face& iFace);
std::vector<Bnd_Box> BoxesOver(const TopoDS_Face& iFace);
std::vector<FacePart> PartsAlong(const TopoDS_Edge& iEdge);  // none where it is a pole
int CountRows(const BRepAdaptor_Surface& iSurface);
