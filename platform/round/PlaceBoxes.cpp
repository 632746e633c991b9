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

static int CountParts(bool iIsSpline, int iKnots) {
  constexpr int few = 8, most = 64;
  return iIsSpline ? std::clamp(2 * iKnots, few, most) : few;
}
int CountRows(const BRepAdaptor_Surface& iSurface) {
  const bool isSpline = iSurface.GetType() == GeomAbs_BSplineSurface;
  return CountParts(isSpline, isSpline ? iSurface.NbVKnots() : 0);
}

std::vector<Bnd_Box> BoxesOver(const TopoDS_Face& iFace) {
  const BRepAdaptor_Surface surface(iFace);
  const bool isSpline = surface.GetType() == GeomAbs_BSplineSurface;
  const int across = CountParts(isSpline, isSpline ? surface.NbUKnots() : 0), along = CountRows(surface);
  const double from[2] = {surface.FirstUParameter(), surface.FirstVParameter()};
  const double step[2] = {(surface.LastUParameter() - from[0]) / across, (surface.LastVParameter() - from[1]) / along};
  std::vector<gp_XYZ> points;
  for (int i = 0; i <= across; ++i)
    for (int j = 0; j <= along; ++j) points.push_back(surface.Value(from[0] + i * step[0], from[1] + j * step[1]).XYZ());
  const auto at = [&](int i, int j) -> const gp_XYZ& { return points[std::size_t(i * (along + 1) + j)]; };
  std::vector<Bnd_Box> boxes;
  for (int i = 0; i < across; ++i)
    for (int j = 0; j < along; ++j) {
      Bnd_Box& box = boxes.emplace_back();
      double bends[2] = {0, 0};  // more than the surface leaves the corners' hull by
      for (const int k : {i, i + 1})
        for (const int l : {j, j + 1}) {
          box.Add(gp_Pnt(at(k, l)));
          if (k > 0 && k < across) bends[0] = std::max(bends[0], (at(k - 1, l) - at(k, l) * 2 + at(k + 1, l)).Modulus());
          if (l > 0 && l < along) bends[1] = std::max(bends[1], (at(k, l - 1) - at(k, l) * 2 + at(k, l + 1)).Modulus());
        }
      box.Enlarge((bends[0] + bends[1]) / 4);
    }
  return boxes;
}
