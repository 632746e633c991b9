#include "round/PlaceBoxes.h"

#include <BRepBndLib.hxx>
#include <algorithm>

Bnd_Box BoxOf(const std::vector<TopoDS_Face>& iFaces) {
  Bnd_Box box;
  for (const TopoDS_Face& face : iFaces) BRepBndLib::Add(face, box);
  return box;
}

bool IsAnyMeeting(const std::vector<Bnd_Box>& iFirst, const std::vector<Bnd_Box>& iSecond) {
  return std::ranges::any_of(iFirst, [&](const Bnd_Box& iOne) {
    return std::ranges::any_of(iSecond, [&](const Bnd_Box& iOther) { return !iOne.IsOut(iOther); });
  });
}

bool IsAnyAt(const std::vector<TopoDS_Face>& iFaces, const Bnd_Box& iPlace) {
  return std::ranges::any_of(iFaces, [&](const TopoDS_Face& iFace) { return !BoxOf({iFace}).IsOut(iPlace); });
}

double ExtentOf(const Bnd_Box& iPlace) { return iPlace.IsWhole() ? 1e300 : iPlace.SquareExtent(); }
double SmallestExtent(const std::vector<Bnd_Box>& iPlaces) {
  double smallest = 1e300;
  for (const Bnd_Box& place : iPlaces) smallest = std::min(smallest, ExtentOf(place));
  return smallest;
}
