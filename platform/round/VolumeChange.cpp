/*
 * Turns the volume under a face and its area into integrals along its borders, so that no
 * triangles are needed. VolumeMeter adds these up with their signs: faces that go count against
 * those that come. Each face is measured once from a point of its own, then kept; FindVolume moves
 * that result to the point asked for. Planes need only AreaOfFlat, while other surfaces go through
 * VolumeUnder, which integrates along lines across the surface and then along the borders, with a
 * closed form from TurnedSurface where circles allow it. All of them get their border pieces from
 * VisitBorders and, where a piece needs it, sum with Integrate.
 */
#include "round/VolumeChange.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_Plane.hxx>
#include <Standard_Failure.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <optional>
#include <utility>

#include "cut/SewnFaces.h"
#include "engine/ZorShapeParts.h"

namespace {

// The integral of a smooth function, by Gauss' rule with eight places in each part.
template <class Function>
auto Integrate(double iFrom, double iTo, int iParts, const Function& iFunction) {
  // Only the positive halves of the symmetric places and weights are listed: k / 2 picks the pair,
  // an odd or even k the side.
  static constexpr double places[] = {0.1834346424956498, 0.5255324099163290, 0.7966664774136267, 0.9602898564975363};
  static constexpr double weights[] = {0.3626837833783620, 0.3137066458778873, 0.2223810344533745, 0.1012285362903763};
  // Half a part's width. From 0 to 1 in two parts it is 0.25, with centres at 0.25 and 0.75. It is
  // negative where the end lies before the start, which gives the integral its right sign.
  const double half = (iTo - iFrom) / (2 * iParts);
  // The sum has the type of the function's value, so numbers and SurfaceSum both work; a new type
  // needs +=, a product with a number on its left, and zero as its empty value.
  decltype(iFunction(iFrom)) sum{};
  for (int part = 0; part < iParts; ++part)
    for (int k = 0; k < 8; ++k)
      sum += weights[k / 2] * half * iFunction(iFrom + (2 * part + 1) * half + (k % 2 == 0 ? half : -half) * places[k / 2]);
  return sum;
}

// Calls the visitor for each smooth piece of a face's borders, by its curve in the surface's parameters, with 1 or -1 for its
// sense.
template <class Visit>
void VisitBorders(const TopoDS_Face& iForward, const Visit& iVisit) {
  // The face has to be forward: the explorer combines its orientation with that of each edge, so a
  // reversed one would turn every sense and the sign of every sum.
  for (TopExp_Explorer edge(iForward, TopAbs_EDGE); edge.More(); edge.Next()) {
    const TopAbs_Orientation sense = edge.Current().Orientation();
    // Internal and external edges bound no area. A seam comes twice, once in each sense, and each
    // time with its own curve in the parameters.
    if (sense != TopAbs_FORWARD && sense != TopAbs_REVERSED) continue;
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) line = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), iForward, from, to);
    const Geom2dAdaptor_Curve curve(line, from, to);
    if (curve.GetType() == GeomAbs_Line) {
      iVisit(curve, from, to, sense == TopAbs_REVERSED ? -1 : 1);
      continue;
    }
    // Gauss' rule is only good on smooth stretches, so a curve of several pieces is visited piece
    // by piece.
    TColStd_Array1OfReal knots(1, curve.NbIntervals(GeomAbs_CN) + 1);
    curve.Intervals(knots, GeomAbs_CN);
    for (int knot = 1; knot < knots.Upper(); ++knot)
      iVisit(curve, knots(knot), knots(knot + 1), sense == TopAbs_REVERSED ? -1 : 1);
  }
}

// Sums over a surface: three times the volume between it and a point, and its area as a vector.
struct SurfaceSum {
  double Volume = 0;
  gp_XYZ Area;
  SurfaceSum& operator+=(const SurfaceSum& iOther) {
    Volume += iOther.Volume;
    Area += iOther.Area;
    return *this;
  }
  // Together with += this is all that Integrate needs to sum volume and area in one go.
  friend SurfaceSum operator*(double iFactor, const SurfaceSum& iSum) { return {iFactor * iSum.Volume, iSum.Area * iFactor}; }
};

// A cylinder, cone, sphere or torus by its circles, whose parameter is the first one.
class TurnedSurface {
 public:
  explicit TurnedSurface(const BRepAdaptor_Surface& iSurface) : _Type(iSurface.GetType()) {
    if (_Type == GeomAbs_Cylinder)
      Set(iSurface.Cylinder().Position(), iSurface.Cylinder().Radius(), 0);
    else if (_Type == GeomAbs_Cone)
      Set(iSurface.Cone().Position(), iSurface.Cone().RefRadius(), iSurface.Cone().SemiAngle());
    else if (_Type == GeomAbs_Sphere)
      Set(iSurface.Sphere().Position(), 0, iSurface.Sphere().Radius());
    else if (_Type == GeomAbs_Torus)
      Set(iSurface.Torus().Position(), iSurface.Torus().MajorRadius(), iSurface.Torus().MinorRadius());
  }
  // Relies on the order of the engine's enumeration, where cylinder, cone, sphere and torus follow
  // right after the plane.
  static bool Is(const BRepAdaptor_Surface& iSurface) {
    return iSurface.GetType() > GeomAbs_Plane && iSurface.GetType() <= GeomAbs_Torus;
  }
  // Of a circle's part, for each length of the second parameter.
  SurfaceSum MeasureArc(double iFrom, double iTo, double iAlong, const gp_Pnt& iPoint) const {
    // The normal at an angle is Radius * (Rise * radial - Widening * axis). Its product with the
    // way from the point has only constants and a sine and cosine of the angle, so the arc is
    // integrated exactly, without places.
    const Section at = FindSection(iAlong);
    const gp_XYZ way = _Axes.Location().XYZ() - iPoint.XYZ(), axis = _Axes.Direction().XYZ();
    // The integral of the radial direction over the arc. It vanishes for a full turn, where only
    // the terms with the turn itself stay.
    const gp_XYZ outwards = _Axes.XDirection().XYZ() * (std::sin(iTo) - std::sin(iFrom)) +
                            _Axes.YDirection().XYZ() * (std::cos(iFrom) - std::cos(iTo));
    // In left-handed axes the cross product of the derivatives points the other way, so the sign
    // changes.
    const double turn = iTo - iFrom, factor = _Axes.Direct() ? at.Radius : -at.Radius;
    const double rest = at.Radius * at.Rise - at.Widening * (at.Height + way * axis);
    return {factor * (at.Rise * (way * outwards) + turn * rest), (outwards * at.Rise - axis * (at.Widening * turn)) * factor};
  }

 private:
  struct Section {  // and how it changes
    double Radius, Widening, Height, Rise;
  };
  void Set(const gp_Ax3& iAxes, double iFirst, double iSecond) {
    _Axes = iAxes;
    _Sizes[0] = iFirst;
    _Sizes[1] = iSecond;
  }
  // Widening and Rise are the derivatives of Radius and Height by the second parameter. A sphere
  // is taken as a torus whose first radius is 0; a cone's angle is fixed, so its sine and cosine
  // don't depend on the place.
  Section FindSection(double iAlong) const {
    const double sine = std::sin(_Type == GeomAbs_Cone ? _Sizes[1] : iAlong);
    const double cosine = std::cos(_Type == GeomAbs_Cone ? _Sizes[1] : iAlong);
    if (_Type == GeomAbs_Cylinder) return {_Sizes[0], 0, iAlong, 1};
    if (_Type == GeomAbs_Cone) return {_Sizes[0] + iAlong * sine, sine, iAlong * cosine, cosine};
    return {_Sizes[0] + _Sizes[1] * cosine, -_Sizes[1] * sine, _Sizes[1] * sine, _Sizes[1] * cosine};
  }

  const GeomAbs_SurfaceType _Type;
  gp_Ax3 _Axes;
  double _Sizes[2] = {0, 0};
};

// The volume between a face and a point: what lies under lines across the surface, summed up along the face's borders.
class VolumeUnder {
 public:
  // Without the restriction to the face's own range, the surface can also be evaluated on lines
  // that start outside its borders.
  VolumeUnder(const TopoDS_Face& iForward, const gp_Pnt& iPoint) : _Face(iForward), _Point(iPoint), _Surface(iForward, false) {
    for (const int way : {0, 1}) FindKnots(way);
    if (TurnedSurface::Is(_Surface)) _Turned.emplace(_Surface);
    // Turned surfaces keep to the first parameter, as MeasureArc is exact in that one only.
    _Across = !_Turned && _Knots[1].size() < _Knots[0].size() ? 1 : 0;  // the way that takes fewer parts
  }

  SurfaceSum Measure() const {
    // Where the lines across start. Any fixed start gives the same sum round closed borders, but
    // one at the lowest border lets pieces there drop out. The middle is looked at too, as a
    // curved piece may reach below its ends.
    double low = 1e300;
    VisitBorders(_Face, [&](const Geom2dAdaptor_Curve& iCurve, double iFrom, double iTo, int) {
      for (const double param : {iFrom, (iFrom + iTo) / 2, iTo}) low = std::min(low, iCurve.Value(param).Coord(_Across + 1));
    });
    SurfaceSum sum;
    VisitBorders(_Face, [&](const Geom2dAdaptor_Curve& iCurve, double iFrom, double iTo, int iSense) {
      const gp_Pnt2d first = iCurve.Value(iFrom), last = iCurve.Value(iTo);
      const bool isStraight = iCurve.GetType() == GeomAbs_Line;
      const auto isLevel = [&](int iWay, double iAt) {
        return isStraight && std::abs(first.Coord(iWay + 1) - iAt) < 1e-12 && std::abs(last.Coord(iWay + 1) - iAt) < 1e-12;
      };
      // Pieces along the start have lines of no length, and those that run along the lines don't
      // move sideways: both add nothing. On a rectangle of parameters only the side opposite the
      // start is left to integrate.
      if (isLevel(_Across, low) || isLevel(1 - _Across, first.Coord(2 - _Across))) return;
      const std::vector<double> places = FindKinkParams(iCurve, iFrom, iTo);
      for (std::size_t k = 1; k < places.size(); ++k) {
        const int parts =
            CountParts(1 - _Across, iCurve.Value(places[k - 1]).Coord(2 - _Across), iCurve.Value(places[k]).Coord(2 - _Across));
        sum += iSense * Integrate(places[k - 1], places[k], parts, [&](double iParam) {
                 gp_Pnt2d place;
                 gp_Vec2d way;
                 iCurve.D1(iParam, place, way);
                 const double step = way.Coord(2 - _Across);
                 return step == 0 ? SurfaceSum() : step * MeasureLine(low, place);
               });
      }
    });
    // By Green's theorem, the borders' integral along the second parameter is positive for a
    // forward face, and along the first one negative.
    return (_Across == 0 ? 1 : -1) * sum;
  }

 private:
  // Between which the surface is smooth, and turns by no more than an eighth. At kinks its parameters change their speed at once.
  void FindKnots(int iWay) {
    const bool isAngle = iWay == 0 ? _Surface.IsUPeriodic() : _Surface.IsVPeriodic();
    if (isAngle && _Surface.GetType() != GeomAbs_BSplineSurface) {
      // From -4 to 4 half turns in eighths of a turn, so that borders may lie some turns away from
      // the first period.
      for (int turn = -16; turn <= 16; ++turn) _Knots[iWay].push_back(turn * M_PI / 4);
      return;
    }
    _Knots[iWay] = FindLimits(iWay, GeomAbs_CN);
    // Places where the first derivative jumps are among those where any derivative does, so
    // without the latter there is nothing to look for.
    if (!_Knots[iWay].empty()) _Kinks[iWay] = FindLimits(iWay, GeomAbs_C1);
  }
  std::vector<double> FindLimits(int iWay, GeomAbs_Shape iSmoothness) const {  // between its pieces
    const int count = iWay == 0 ? _Surface.NbUIntervals(iSmoothness) : _Surface.NbVIntervals(iSmoothness);
    if (count < 2) return {};
    TColStd_Array1OfReal limits(1, count + 1);
    iWay == 0 ? _Surface.UIntervals(limits, iSmoothness) : _Surface.VIntervals(limits, iSmoothness);
    // The outer limits are left out: three pieces have four limits, of which the two in the middle
    // are returned.
    return {limits.begin() + 1, limits.end() - 1};
  }
  // Where a piece of the borders passes kinks, between its own ends.
  std::vector<double> FindKinkParams(const Geom2dAdaptor_Curve& iCurve, double iFrom, double iTo) const {
    constexpr int halvings = 40;
    const auto at = [&](double iParam) { return iCurve.Value(iParam).Coord(2 - _Across); };
    const double first = at(iFrom), last = at(iTo);
    std::vector<double> params{iFrom, iTo};
    for (const double kink : _Kinks[1 - _Across]) {
      // Compares the ends alone: a piece that passes a kink and comes back to the same side isn't
      // split.
      if (!(std::min(first, last) < kink && kink < std::max(first, last))) continue;
      double before = iFrom, after = iTo;
      // Halving keeps "before" on the first end's side, whether the piece rises or falls. Forty
      // steps narrow the span by about 1e12.
      for (int turn = 0; turn < halvings; ++turn) {
        const double middle = (before + after) / 2;
        ((at(middle) < kink) == (first < last) ? before : after) = middle;
      }
      params.push_back(before);
    }
    std::ranges::sort(params);
    return params;
  }
  // Eight places are enough for two smooth pieces that go on into each other.
  int CountParts(int iWay, double iFrom, double iTo) const {
    const auto [low, high] = std::minmax(iFrom, iTo);
    const std::vector<double>& knots = _Knots[iWay];
    // Counts knots strictly between the ends. A full turn from 0 has seven, which gives 1 + 7 / 2
    // = 4 parts of a quarter each. Where both ends are the same knot the difference is -1, which
    // rounds to 0 and still leaves one part.
    return 1 + int(std::ranges::lower_bound(knots, high) - std::ranges::upper_bound(knots, low)) / 2;
  }
  SurfaceSum MeasureLine(double iLow, const gp_Pnt2d& iTo) const {
    if (_Turned) return _Turned->MeasureArc(iLow, iTo.X(), iTo.Y(), _Point);
    const auto measure = [&](double iFrom, double iHigh) {
      return Integrate(iFrom, iHigh, CountParts(_Across, iFrom, iHigh), [&](double iParam) {
        gp_Pnt2d place = iTo;
        place.SetCoord(_Across + 1, iParam);
        gp_Pnt point;
        gp_Vec u, v;
        _Surface.D1(place.X(), place.Y(), point, u, v);
        const gp_Vec across = u ^ v;
        // The product with the normal, whose length is the surface's stretch at this place, gives
        // three times the volume for each unit of parameters.
        return SurfaceSum{gp_Vec(_Point, point) * across, across.XYZ()};
      });
    };
    const double high = iTo.Coord(_Across + 1);
    SurfaceSum sum;
    double from = iLow;
    // Kinks come in rising order, so each stretch begins where the last one ended: from 0 to 2.5
    // with kinks at 1 and 2, it measures 0 to 1, 1 to 2 and the rest below.
    for (const double kink : _Kinks[_Across])
      if (from < kink && kink < high) sum += measure(std::exchange(from, kink), kink);
    return sum += measure(from, high);
  }

  // Only a reference: the face must outlive this object, which Measure ensures by using it within
  // one statement.
  const TopoDS_Face& _Face;
  const gp_Pnt _Point;
  const BRepAdaptor_Surface _Surface;
  std::vector<double> _Knots[2], _Kinks[2];
  std::optional<TurnedSurface> _Turned;
  int _Across;
};

}  // namespace

double AreaOfFlat(const TopoDS_Face& iForward) {
  double area = 0;
  VisitBorders(iForward, [&](const Geom2dAdaptor_Curve& iCurve, double iFrom, double iTo, int iSense) {
    if (iCurve.GetType() == GeomAbs_Line) {
      // Half the cross product of the ends is the triangle with the origin. For a unit square from
      // the origin the four sides give 0, 0.5, 0.5 and 0.
      area += iSense * (iCurve.Value(iFrom).XY() ^ iCurve.Value(iTo).XY()) / 2;
      return;
    }
    area += iSense * Integrate(iFrom, iTo, 4, [&](double iParam) {
              gp_Pnt2d point;
              gp_Vec2d way;
              iCurve.D1(iParam, point, way);
              return (point.X() * way.Y() - point.Y() * way.X()) / 2;
            });
  });
  return area;
}

// On surfaces of revolution, strips between the borders and a circle of the surface have areas that add up.
std::optional<double> AreaOfTurned(const TopoDS_Face& iForward) {
  const GeomAdaptor_Surface surface(BRep_Tool::Surface(iForward));
  // The integral of the area's stretch from the circle at 0 up to the second parameter, so it is
  // negative below that circle.
  std::function<double(double)> widthAt;  // of the strip, times the radius
  switch (surface.GetType()) {
    case GeomAbs_Cylinder:
      widthAt = [radius = surface.Cylinder().Radius()](double iV) { return radius * iV; };
      break;
    case GeomAbs_Cone:
      widthAt = [radius = surface.Cone().RefRadius(), slope = std::sin(surface.Cone().SemiAngle())](double iV) {
        return (radius + slope * iV / 2) * iV;
      };
      break;
    case GeomAbs_Sphere:
      widthAt = [radius = surface.Sphere().Radius()](double iV) { return radius * radius * std::sin(iV); };
      break;
    case GeomAbs_Torus:
      widthAt = [major = surface.Torus().MajorRadius(), minor = surface.Torus().MinorRadius()](double iV) {
        return minor * (major * iV + minor * std::sin(iV));
      };
      break;
    default:
      return {};
  }
  double area = 0;
  VisitBorders(iForward, [&](const Geom2dAdaptor_Curve& iCurve, double iFrom, double iTo, int iSense) {
    // Subtracts because a forward face's upper border runs backwards. For half a cylinder of
    // radius 2 and height 3, the lower border at 0 adds nothing and the upper one gives -6 pi,
    // which makes the area 6 pi.
    area -= iSense * Integrate(iFrom, iTo, 4, [&](double iParam) {
              gp_Pnt2d point;
              gp_Vec2d way;
              iCurve.D1(iParam, point, way);
              return widthAt(point.Y()) * way.X();
            });
  });
  return area;
}

VolumeMeter::Cone VolumeMeter::Measure(const TopoDS_Face& iForward) {
  if (const auto plane = Handle(Geom_Plane)::DownCast(BRep_Tool::Surface(iForward)); !plane.IsNull()) {
    const gp_Ax3& axes = plane->Position();
    // The point lies in the plane, so there is no volume between them. The cross product of both
    // directions, not the plane's axis, gives the normal that fits the parameters, in left-handed
    // axes as well.
    return {axes.Location().XYZ(), 0, axes.XDirection().XYZ().Crossed(axes.YDirection().XYZ()) * AreaOfFlat(iForward)};
  }
  const gp_Pnt corner = BRep_Tool::Pnt(TopoDS::Vertex(TopExp_Explorer(iForward, TopAbs_VERTEX).Current()));
  const SurfaceSum sum = VolumeUnder(iForward, corner).Measure();
  return {corner.XYZ(), sum.Volume / 3, sum.Area};
}

double VolumeMeter::FindVolume(const TopoDS_Shape& iFace, const gp_XYZ& iPoint) {
  // The map's keys ignore orientation, so a face and its reverse share one entry. It is measured
  // forward, and the sign is put on at the end.
  if (!_Known.IsBound(iFace)) {
    if (_Known.Extent() >= _MostBeforeSweep) {  // faces that nobody else holds don't come again
      decltype(_Known) held;
      for (decltype(_Known)::Iterator known(_Known); known.More(); known.Next())
        if (known.Key().TShape()->GetRefCount() > 1) held.Bind(known.Key(), known.Value());
      _Known = held;
      // The limit grows with what is held, or each new face would start a sweep: 200 held faces
      // allow 400, while 50 leave it at 256.
      _MostBeforeSweep = std::max(2 * held.Extent(), fewFaces);
    }
    // Measured before it is bound: if that throws, no entry is left behind, and the next call
    // tries again.
    _Known.Bind(iFace, Measure(TopoDS::Face(iFace.Oriented(TopAbs_FORWARD))));
  }
  const Cone& cone = _Known.Find(iFace);
  // Moving the point adds a third of the shift's product with the area. A flat face of area 6,
  // facing away from a point 2 below it, gives 2 * 6 / 3 = 4.
  return (iFace.Orientation() == TopAbs_REVERSED ? -1 : 1) * (cone.Volume + (cone.Point - iPoint) * cone.Area / 3);
}

double VolumeMeter::FindChange(const std::vector<TopoDS_Shape>& iGone, const std::vector<TopoDS_Shape>& iNew,
                               const std::vector<MissingFace>& iMissing) {
  // With nothing new the change counts as 0, whatever is gone or missing.
  if (iNew.empty()) return 0;
  Bnd_Box box;
  for (const TopoDS_Shape& corner : PartsOfKind(GatherShapes(iNew), TopAbs_VERTEX))
    box.Add(BRep_Tool::Pnt(TopoDS::Vertex(corner)));
  // Where old, new and missing faces close up together, their areas cancel and the point doesn't
  // matter. Where they leave small gaps, a point in their midst keeps the error small, so the box
  // of the corners is close enough.
  const gp_XYZ centre = (box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2;
  double change = 0;
  try {
    for (const TopoDS_Shape& face : iGone) change -= FindVolume(face, centre);
    for (const TopoDS_Shape& face : iNew) change += FindVolume(face, centre);
  } catch (const Standard_Failure&) {
    // Compares as false with any number, so callers have to ask for it explicitly.
    return std::numeric_limits<double>::quiet_NaN();
  }
  // Counts as a flat face through its place, by the same rule as in FindVolume; its area vector
  // brings its own sense.
  for (const MissingFace& face : iMissing) change += face.Area * (face.At - gp_Vec(centre)) / 3;
  return change;
}
