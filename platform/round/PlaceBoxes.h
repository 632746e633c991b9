#pragma once

#include <BRepAdaptor_Surface.hxx>
#include <Bnd_Box.hxx>
#include <TopoDS_Face.hxx>
#include <vector>

// Boxes round what strips change, and round places where something is wrong.

Bnd_Box BoxOf(const std::vector<TopoDS_Face>& iFaces);
bool IsAnyMeeting(const std::vector<Bnd_Box>& iFirst, const std::vector<Bnd_Box>& iSecond);
bool IsAnyAt(const std::vector<TopoDS_Face>& iFaces, const Bnd_Box& iPlace);
// The smaller a bad cell is, the better it tells the place.
double ExtentOf(const Bnd_Box& iPlace);
double SmallestExtent(const std::vector<Bnd_Box>& iPlaces);
// Of parts of a face, which itself is far away from most of its own box. Row by row along the surface's second parameter.
std::vector<Bnd_Box> BoxesOver(const TopoDS_Face& iFace);
int CountRows(const BRepAdaptor_Surface& iSurface);
