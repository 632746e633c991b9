#include "offset/EdgeImage.h"

#include <Geom2d_BSplineCurve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <algorithm>
#include <utility>
#include <vector>

#include "engine/CubicThrough.h"

namespace {

struct ImagePlace {
  double Param;
  gp_XY Place, Slope;
};

// On the cubic between two of them, which is quicker to ask than the whole spline.
gp_XY Between(const ImagePlace& iFrom, const ImagePlace& iTo, double iShare) {
  const double rest = 1 - iShare, length = iTo.Param - iFrom.Param;
  return iFrom.Place * (rest * rest * (1 + 2 * iShare)) + iTo.Place * (iShare * iShare * (3 - 2 * iShare)) +
         (iFrom.Slope * rest - iTo.Slope * iShare) * (iShare * rest * length);
}

}  // namespace

// Splines may bend anew at each knot.
EdgeImage ImageOnSheet(const MovedSheet& iSheet, const Handle(Geom_Curve) & iCurve, double iFirst, double iLast) {
  constexpr int mostPieces = 128;
  constexpr double exact = 5e-8;  // as well as the curve lies on the surface
  const GeomAdaptor_Curve curve(iCurve, iFirst, iLast);
  TColStd_Array1OfReal bends(1, curve.NbIntervals(GeomAbs_C2) + 1);
  curve.Intervals(bends, GeomAbs_C2);
  double former = RealLast();
  for (int pieces = 2;; pieces *= 2) {
    std::vector<ImagePlace> places;
    for (int bend = 1; bend < bends.Length(); bend++)
      for (int k = 0; k < pieces; k++) places.push_back({bends(bend) + (bends(bend + 1) - bends(bend)) * k / pieces, {}, {}});
    places.push_back({iLast, {}, {}});
    const auto lay = [&](ImagePlace& ioPlace, const gp_XY& iNear) {
      gp_Pnt point, foot;
      gp_Vec tangent, u, v;
      curve.D1(ioPlace.Param, point, tangent);
      ioPlace.Place = iNear;
      iSheet.FindFoot(point.XYZ(), ioPlace.Place);
      iSheet.Adaptor().D1(ioPlace.Place.X(), ioPlace.Place.Y(), foot, u, v);
      const double uu = u * u, uv = u * v, vv = v * v, determinant = uu * vv - uv * uv;
      if (determinant > 1e-12 * uu * vv)
        ioPlace.Slope = {(tangent * u * vv - tangent * v * uv) / determinant,
                         (tangent * v * uu - tangent * u * uv) / determinant};
    };
    const std::size_t middle = places.size() / 2;  // from there on, so that ends at poles follow
    lay(places[middle], iSheet.Middle);
    for (std::size_t k = middle + 1; k < places.size(); k++) lay(places[k], places[k - 1].Place);
    for (std::size_t k = middle; k-- > 0;) lay(places[k], places[k + 1].Place);
    double gap = 0, offset = 0;
    for (std::size_t k = 0; k + 1 < places.size(); k++)
      for (const double share : {0.2, 0.5, 0.8}) {  // halfway alone it may be right by symmetry
        const double param = places[k].Param + share * (places[k + 1].Param - places[k].Param);
        const gp_XYZ point = curve.Value(param).XYZ();
        gp_XY foot = Between(places[k], places[k + 1], share);
        gap = std::max(gap, (iSheet.Value(foot) - point).Modulus());
        offset = std::max(offset, (iSheet.FindFoot(point, foot).Point - point).Modulus());
      }
    // Where half as long pieces are hardly nearer, others won't be either.
    if (gap < offset + exact || pieces >= mostPieces || 2 * gap > std::exchange(former, gap)) {
      const auto image = MakeCubic<Geom2d_BSplineCurve, TColgp_Array1OfPnt2d>(
          places, [](const ImagePlace& iPlace) { return iPlace.Place; }, [](const ImagePlace& iPlace) { return iPlace.Slope; });
      return {Handle(Geom2d_Curve)(image), gap};
    }
  }
}
