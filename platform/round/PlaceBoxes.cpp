/*
 * Covers faces and edges with small flat parts and boxes, so that questions of nearness can be
 * answered without intersecting the real geometry. A surface or curve is sampled in even steps of
 * its parameters, and each cell between the samples becomes a part, whose slack comes from the
 * samples' second differences. The boxes, the separation test and the distance bound all allow for
 * that slack, so they err towards nearness.
 */
#include "round/PlaceBoxes.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBndLib.hxx>
#include <BRep_Tool.hxx>
#include <algorithm>
#include <cmath>
#include <iterator>

#include "engine/ZorEngineAccess.h"
#include "mesh/ZorPolyTriangleTests.h"

Bnd_Box BoxOf(const std::vector<TopoDS_Face>& iFaces) {
  Bnd_Box box;
  for (const TopoDS_Face& face : iFaces) BRepBndLib::Add(face, box);
  return box;
}

// The box round all of iSecond turns far boxes away with one test before the pairs are tried. An
// empty list on either side gives false.
bool IsAnyMeeting(const std::vector<Bnd_Box>& iFirst, const std::vector<Bnd_Box>& iSecond) {
  Bnd_Box around;
  for (const Bnd_Box& box : iSecond) around.Add(box);
  return std::ranges::any_of(iFirst, [&](const Bnd_Box& iOne) {
    return !iOne.IsOut(around) && std::ranges::any_of(iSecond, [&](const Bnd_Box& iOther) { return !iOne.IsOut(iOther); });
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

// Only a spline's knots raise the count: 3 knots give 6, raised to 8, 10 give 20, and 40 are held
// at 64.
static int CountParts(bool iIsSpline, int iKnots) {
  constexpr int few = 8, most = 64;
  return iIsSpline ? std::clamp(2 * iKnots, few, most) : few;
}
int CountRows(const BRepAdaptor_Surface& iSurface) {
  const bool isSpline = iSurface.GetType() == GeomAbs_BSplineSurface;
  return CountParts(isSpline, isSpline ? iSurface.NbVKnots() : 0);
}

std::vector<FacePart> PartsOver(const TopoDS_Face& iFace) {
  const BRepAdaptor_Surface surface(iFace);
  const bool isSpline = surface.GetType() == GeomAbs_BSplineSurface;
  const int across = CountParts(isSpline, isSpline ? surface.NbUKnots() : 0), along = CountRows(surface);
  const double from[2] = {surface.FirstUParameter(), surface.FirstVParameter()};
  const double step[2] = {(surface.LastUParameter() - from[0]) / across, (surface.LastVParameter() - from[1]) / along};
  std::vector<gp_XYZ> points;
  for (int i = 0; i <= across; ++i)
    for (int j = 0; j <= along; ++j) points.push_back(surface.Value(from[0] + i * step[0], from[1] + j * step[1]).XYZ());
  // The second parameter runs innermost: with along = 8, point (2, 3) is at 2 * 9 + 3 = 21.
  const auto at = [&](int i, int j) -> const gp_XYZ& { return points[std::size_t(i * (along + 1) + j)]; };
  std::vector<FacePart> parts;
  for (int i = 0; i < across; ++i)
    for (int j = 0; j < along; ++j) {
      double bends[2] = {0, 0};  // more than the surface leaves the corners' hull by
      for (const int k : {i, i + 1})
        for (const int l : {j, j + 1}) {
          // A parabola with the second difference d rises d / 8 above its chord. The division by 4
          // below doubles that: 0.4 gives a slack of 0.1 for a rise of 0.05. Samples on the rim
          // lack a neighbour, so there the cell's inner corners speak for them.
          if (k > 0 && k < across) bends[0] = std::max(bends[0], (at(k - 1, l) - at(k, l) * 2 + at(k + 1, l)).Modulus());
          if (l > 0 && l < along) bends[1] = std::max(bends[1], (at(k, l - 1) - at(k, l) * 2 + at(k, l + 1)).Modulus());
        }
      parts.push_back({{at(i, j), at(i, j + 1), at(i + 1, j + 1), at(i + 1, j)}, (bends[0] + bends[1]) / 4});
    }
  return parts;
}

std::vector<Bnd_Box> BoxesOver(const TopoDS_Face& iFace) {
  std::vector<Bnd_Box> boxes;
  std::ranges::transform(PartsOver(iFace), std::back_inserter(boxes), &FacePart::Box);
  return boxes;
}

std::vector<FacePart> PartsAlong(const TopoDS_Edge& iEdge) {
  std::vector<FacePart> parts;
  if (BRep_Tool::Degenerated(iEdge)) return parts;
  const BRepAdaptor_Curve curve(iEdge);
  const bool isSpline = curve.GetType() == GeomAbs_BSplineCurve;
  const int count = CountParts(isSpline, isSpline ? curve.NbKnots() : 0);
  const double from = curve.FirstParameter(), step = (curve.LastParameter() - from) / count;
  std::vector<gp_XYZ> points;
  for (int i = 0; i <= count; ++i) points.push_back(curve.Value(from + i * step).XYZ());
  const auto bendAt = [&](int i) { return i > 0 && i < count ? (points[i - 1] - points[i] * 2 + points[i + 1]).Modulus() : 0; };
  // Diagonals of such a line there and back are parallel, so the part of an edge has no plane of
  // its own.
  for (int i = 0; i < count; ++i)
    parts.push_back({{points[i], points[i + 1], points[i + 1], points[i]},
                     std::max(bendAt(i), bendAt(i + 1)) / 4 + BRep_Tool::Tolerance(iEdge)});
  return parts;
}

Bnd_Box FacePart::Box() const {
  Bnd_Box box;
  for (const gp_Pnt& corner : Corners) box.Add(corner);
  box.Enlarge(Slack);
  return box;
}

// Looks for a gap along the normal of either part; false means only that neither shows one. The
// normal of an edge's part is zero and never decides, so there the face's must.
bool FacePart::IsBeside(const FacePart& iOther) const {
  const auto isBetween = [&](const FacePart& iAcross) {
    const gp_XYZ normal =
        (iAcross.Corners[2].XYZ() - iAcross.Corners[0].XYZ()) ^ (iAcross.Corners[3].XYZ() - iAcross.Corners[1].XYZ());
    const auto rangeOf = [&](const FacePart& iPart) {
      const auto at = [&](int iCorner) { return normal * (iPart.Corners[iCorner].XYZ() - Corners[0].XYZ()); };
      return std::minmax({at(0), at(1), at(2), at(3)});
    };
    const auto own = rangeOf(*this), other = rangeOf(iOther);
    // The normal isn't of unit length, so the slacks are scaled as the ranges are: at length 2,
    // parts 0.5 apart differ by 1, against 0.6 for slacks of 0.3 together.
    return std::max(own.first - other.second, other.first - own.second) > (Slack + iOther.Slack) * normal.Modulus();
  };
  return isBetween(*this) || isBetween(iOther);
}

// By the two triangles that the square is nearly made of.
double FacePart::LeastDistanceTo(const gp_Pnt& iPoint) const {
  const auto at = [&](int iCorner) { return FromEngine(Corners[iCorner]); };
  // How far the middle of the bilinear square is from the diagonal that both triangles share: one
  // corner lifted by 0.4 gives 0.1.
  const double twist = (Corners[0].XYZ() - Corners[1].XYZ() + Corners[2].XYZ() - Corners[3].XYZ()).Modulus() / 4;
  double least = 1e300;
  for (const int last : {1, 3}) {
    ZorPolyTriangleFoot foot;
    // Where this fails, 0 is a bound that claims no distance.
    if (ZorPolyPointTriangleDistance().Run(FromEngine(iPoint), at(0), at(2), at(last), foot) != 0) return 0;
    least = std::min(least, std::sqrt(foot.SquareDistance));
  }
  return least - twist - Slack;
}
