/*
 * Finds where surfaces meet, starting from rough places, by replacing the surfaces again and again
 * with the planes that touch them. FindMeetingPoint moves one point by least squares towards any
 * number of surfaces. FindMeetingLine finds a few places beside an edge, draws a curve and two
 * traces through them at common parameters, and adds places wherever the middle between two
 * neighbours is off the surfaces. When no more are added, the line is bent towards the given
 * corners if they are near enough. Outlook is the shared step between space and surface
 * parameters.
 */
#include "engine/SurfaceMeeting.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <Eigen/Eigenvalues>
#include <GCPnts_QuasiUniformAbscissa.hxx>
#include <Geom2dAPI_Interpolate.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Line.hxx>
#include <Precision.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TColgp_HArray1OfPnt2d.hxx>
#include <algorithm>
#include <cmath>

namespace {

// In radians; for angles this small the sine is nearly the same, so it can be compared with the
// cross product of two unit normals.
constexpr double LeastAngle = 2e-3;  // at which surfaces cross rather than touch
constexpr double Enough = 1e-10;
constexpr int MostSteps = 12;

// A surface as it looks from one place on it.
struct Outlook {
  Outlook(const Handle(Geom_Surface) & iSurface, const gp_Pnt2d& iOn) {
    iSurface->D1(iOn.X(), iOn.Y(), Point, _ByU, _ByV);
    _Across = _ByU ^ _ByV;
    // Where the derivatives are parallel or vanish, as at the apex of a cone, the normal stays
    // zero. ToSurface divides by the square of the same product and needs a regular place.
    if (IsRegular()) Normal = _Across.Normalized();
  }
  bool IsRegular() const { return _Across.Magnitude() > gp::Resolution(); }
  // The change of U and V that goes this way along the touching plane; the part along the normal
  // drops out. With derivatives (2, 0, 0) and (0, 1, 0) the way (4, 3, 5) gives (2, 3).
  gp_Vec2d ToSurface(const gp_Vec& iWay) const {
    return gp_Vec2d((iWay ^ _ByV) * _Across, (_ByU ^ iWay) * _Across) / _Across.SquareMagnitude();
  }
  gp_Pnt Point;
  gp_Vec Normal;

 private:
  gp_Vec _ByU, _ByV, _Across;
};

// Index 0 stands for the first face and 1 for the second in all pairs here.
class Meeting {
 public:
  Meeting(const TopoDS_Edge& iEdge, const TopoDS_Face& iFirst, const TopoDS_Face& iSecond) : _Edge(iEdge) {
    double from = 0, to = 0;
    for (int side = 0; side < 2; ++side) {
      const TopoDS_Face& face = side == 0 ? iFirst : iSecond;
      _Surfaces[side] = BRep_Tool::Surface(face);
      _Traces[side] = BRep_Tool::CurveOnSurface(iEdge, face, from, to);
    }
  }

  // Through ever more places until it lies on both surfaces between them, too.
  std::optional<MeetingLine> Draw(const std::array<gp_Pnt, 2>& iEnds, double iMostWay, double iMostOff, double iMostBend) const {
    constexpr std::size_t most = 600;
    if (_Traces[0].IsNull() || _Traces[1].IsNull()) return {};
    std::vector<Place> places = FindFirst(iEnds, iMostWay);
    // Nothing found at first, or a single place, skips the loop and gives none.
    while (places.size() > 1 && places.size() < most) {
      const std::optional<Drawing> drawing = DrawThrough(places);
      if (!drawing) return {};
      std::vector<Place> finer;
      for (std::size_t i = 0; i < places.size(); ++i) {
        finer.push_back(places[i]);
        // Offs[i] belongs to the stretch after place i, so the last place has none.
        if (i + 1 == places.size() || drawing->Offs[i] <= Precision::Confusion()) continue;
        const std::optional<Place> between = Find(drawing->Between[i]);
        // A middle that isn't found, or is found too far away, leaves its stretch as it is; the
        // largest deviation decides later whether that will do.
        if (between && between->Point.Distance(drawing->Between[i].Point) < iMostWay) finer.push_back(*between);
      }
      // Either nothing was added or the limit is reached. The drawing still goes through the old
      // places, and it is the one that is judged and returned.
      if (finer.size() == places.size() || finer.size() >= most) {
        if (drawing->Line.Off > std::max(Precision::Confusion(), iMostOff)) return {};
        // Bend moves the places themselves, so the line must be drawn anew after it.
        if (!Bend(places, iEnds, iMostBend)) return drawing->Line;
        const std::optional<Drawing> bent = DrawThrough(places);
        return bent ? std::optional(bent->Line) : std::nullopt;
      }
      places = std::move(finer);
    }
    return {};
  }

 private:
  // A point of the line with its direction, and the same two in the parameters of each surface.
  struct Place {
    gp_Pnt Point;
    gp_Vec Way;
    gp_Pnt2d On[2];
    gp_Vec2d WayOn[2];
  };
  struct Drawing {
    MeetingLine Line;
    std::vector<Place> Between;  // of two places each
    std::vector<double> Offs;    // there
  };

  // Edges may be jagged: the way between neighbours tells more than that of the edge in one place.
  std::vector<Place> FindFirst(const std::array<gp_Pnt, 2>& iEnds, double iMostWay) const {
    constexpr int number = 8;
    const GCPnts_QuasiUniformAbscissa spread(_Edge, number + 1);
    if (!spread.IsDone() || spread.NbPoints() != number + 1) return {};
    std::vector<Place> rough, places;
    for (int i = 1; i <= number + 1; ++i) {
      const double at = spread.Parameter(i);
      rough.push_back({_Edge.Value(at), {}, {_Traces[0]->Value(at), _Traces[1]->Value(at)}, {}});
    }
    for (int i = 0; i <= number; ++i) {
      Place start = rough[i];
      // From the neighbour before to the one after: place 3 looks from 2 to 4. At the ends the
      // index is held, so place 0 looks from 0 to 1.
      start.Way = gp_Vec(rough[std::max(i - 1, 0)].Point, rough[std::min(i + 1, number)].Point);
      const bool isEnd = i == 0 || i == number;
      if (isEnd) start.Point = iEnds[i == 0 ? 0 : 1];
      std::optional<Place> place = Find(start);
      if (place && isEnd) {  // the nearest one to the corner
        // The first search went across the rough way. Repeated across the way of the line itself,
        // the plane through the corner meets the line about where it is nearest.
        start.Way = place->Way;
        place = Find(start);
      }
      if (place && place->Point.Distance(start.Point) > iMostWay) return {};
      if (!place && !isEnd) continue;
      if (!place) place = StandIn(rough[i], start.Point, start.Way);
      // Corners may have moved past the next places.
      while (i == number && places.size() > 1 && gp_Vec(places.back().Point, place->Point) * place->Way <= 0) places.pop_back();
      // Places must go forward along the way of the one before, or the line would fold back. One
      // in the middle that doesn't is dropped; at the end the whole search fails.
      if (places.empty() || gp_Vec(places.back().Point, place->Point) * places.back().Way > 0)
        places.push_back(*place);
      else if (isEnd)
        return {};
    }
    return places;
  }

  // Towards corners beside the line, where surfaces don't all meet in one point: a little all along it. False where there is no
  // need.
  bool Bend(std::vector<Place>& ioPlaces, const std::array<gp_Pnt, 2>& iEnds, double iMostWay) const {
    const gp_Vec ways[2] = {gp_Vec(ioPlaces.front().Point, iEnds[0]), gp_Vec(ioPlaces.back().Point, iEnds[1])};
    const double most = std::max(ways[0].Magnitude(), ways[1].Magnitude());
    // Corners already on the line need no bending, and those too far away get none: the line then
    // stays beside them.
    if (most < Precision::Confusion() || most > iMostWay) return false;
    std::vector<double> lengths(1, 0);
    for (std::size_t i = 1; i < ioPlaces.size(); ++i)
      lengths.push_back(lengths.back() + ioPlaces[i].Point.Distance(ioPlaces[i - 1].Point));
    for (std::size_t i = 0; i < ioPlaces.size(); ++i) {
      Place& place = ioPlaces[i];
      // By length along the line. With lengths 0, 2 and 8 the middle place has a share of 0.25 and
      // moves by 0.75 of the first way and 0.25 of the second.
      const double share = lengths[i] / lengths.back();
      const gp_Vec way = ways[0] * (1 - share) + ways[1] * share;
      place.Point.Translate(way);
      for (int side = 0; side < 2; ++side) place.On[side].Translate(Outlook(_Surfaces[side], place.On[side]).ToSurface(way));
    }
    return true;
  }

  // Where surfaces hardly cross a corner tells where the line ends.
  Place StandIn(const Place& iRough, const gp_Pnt& iCorner, const gp_Vec& iWay) const {
    Place place = iRough;
    place.Point = iCorner;
    place.Way = iWay.Normalized();
    for (int side = 0; side < 2; ++side) {
      const Outlook on(_Surfaces[side], place.On[side]);
      // One step on the touching plane brings the rough parameters to beside the corner; nothing
      // is repeated here, since Find has just failed at this place.
      place.On[side].Translate(on.ToSurface(gp_Vec(on.Point, iCorner)));
      place.WayOn[side] = on.ToSurface(place.Way);
    }
    return place;
  }

  // In the plane across the way there.
  std::optional<Place> Find(const Place& iStart) const {
    // Neighbours in the same point give no direction, and a zero vector can't be normalized.
    if (iStart.Way.Magnitude() < gp::Resolution()) return {};
    const gp_Vec along = iStart.Way.Normalized();
    Place place = iStart;
    for (int step = 0; step < MostSteps; ++step) {
      const Outlook on[2] = {{_Surfaces[0], place.On[0]}, {_Surfaces[1], place.On[1]}};
      if (!on[0].IsRegular() || !on[1].IsRegular()) return {};
      const gp_Vec line = on[0].Normal ^ on[1].Normal;
      // The volume spanned by both normals and the way, by which the meeting of three planes is
      // divided: the two that touch and the one across the way through the start. With normals X
      // and Y, the way along Z and the surfaces 3 and 4 away, it is 1 and the point moves by (3,
      // 4, 0). Near 0 the planes hardly cross, or their line runs within the plane across.
      const double crossing = line * along;
      if (std::abs(crossing) < LeastAngle) return {};
      // There the planes that touch the surfaces meet.
      place.Point = iStart.Point.Translated(((on[1].Normal ^ along) * (gp_Vec(iStart.Point, on[0].Point) * on[0].Normal) +
                                             (along ^ on[0].Normal) * (gp_Vec(iStart.Point, on[1].Point) * on[1].Normal)) /
                                            crossing);
      // The order of the normals decides the sign of their product; the way must keep to the
      // direction of the start.
      place.Way = line.Normalized() * (crossing < 0 ? -1 : 1);
      bool isThere = true;
      for (int side = 0; side < 2; ++side) {
        const gp_Vec left(on[side].Point, place.Point);
        // Compares the new point with the surface points this step began with. Both must be that
        // near for the search to end; the parameters still get their last correction below.
        isThere = isThere && left.Magnitude() < Enough;
        place.On[side].Translate(on[side].ToSurface(left));
        place.WayOn[side] = on[side].ToSurface(place.Way);
      }
      if (isThere) return place;
    }
    return {};
  }

  // The parameter is the length of the chords so far, the same for the curve and both traces. So
  // one value finds the same place on all three.
  std::optional<Drawing> DrawThrough(const std::vector<Place>& iPlaces) const {
    const int count = static_cast<int>(iPlaces.size());
    const Handle(TColStd_HArray1OfReal) lengths = new TColStd_HArray1OfReal(1, count);
    const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
    const Handle(TColgp_HArray1OfPnt2d) traced[2] = {new TColgp_HArray1OfPnt2d(1, count), new TColgp_HArray1OfPnt2d(1, count)};
    Drawing drawing;
    MeetingLine& line = drawing.Line;
    for (int i = 1; i <= count; ++i) {
      const Place& place = iPlaces[static_cast<std::size_t>(i) - 1];
      if (i > 1) line.Length += place.Point.Distance(points->Value(i - 1));
      lengths->SetValue(i, line.Length);
      points->SetValue(i, place.Point);
      for (int side = 0; side < 2; ++side) traced[side]->SetValue(i, place.On[side]);
    }
    line.Curve = DrawStraight<Geom_Line>(*points, *lengths);
    if (line.Curve.IsNull()) {
      GeomAPI_Interpolate through(points, lengths, false, gp::Resolution());
      // The ways are taken unscaled: they have unit length in space, which fits a parameter that
      // is a length, and those on the surfaces are the same ways in their parameters.
      through.Load(iPlaces.front().Way, iPlaces.back().Way, false);
      through.Perform();
      if (!through.IsDone()) return {};
      line.Curve = through.Curve();
    }
    for (int side = 0; side < 2; ++side) {
      // Decided for each trace on its own: a curved line may well be straight in the parameters of
      // a surface, as a circle round a cylinder is.
      line.Traces[side] = DrawStraight<Geom2d_Line>(*traced[side], *lengths);
      if (!line.Traces[side].IsNull()) continue;
      Geom2dAPI_Interpolate trace(traced[side], lengths, false, gp::Resolution());
      trace.Load(iPlaces.front().WayOn[side], iPlaces.back().WayOn[side], false);
      trace.Perform();
      if (!trace.IsDone()) return {};
      line.Traces[side] = trace.Curve();
    }
    // Places that were bent or stand in for others needn't lie on the surfaces, so they are
    // measured as well as the middles.
    for (const Place& place : iPlaces)
      for (int side = 0; side < 2; ++side)
        line.Off = std::max(line.Off, place.Point.Distance(_Surfaces[side]->Value(place.On[side].X(), place.On[side].Y())));
    for (int i = 1; i < count; ++i) {
      const double at = (lengths->Value(i) + lengths->Value(i + 1)) / 2;
      Place& between = drawing.Between.emplace_back();
      // The direction is kept, too, as Find searches across it when this middle is refined.
      line.Curve->D1(at, between.Point, between.Way);
      double& off = drawing.Offs.emplace_back(0);
      for (int side = 0; side < 2; ++side) {
        between.On[side] = line.Traces[side]->Value(at);
        off = std::max(off, between.Point.Distance(_Surfaces[side]->Value(between.On[side].X(), between.On[side].Y())));
      }
      line.Off = std::max(line.Off, off);
    }
    return drawing;
  }

  // None unless the points lie on a line, as far along it as told.
  template <class Line, class Points>
  static Handle(Line) DrawStraight(const Points& iPoints, const TColStd_Array1OfReal& iLengths) {
    const auto way = iPoints.Last().Coord() - iPoints.First().Coord();
    const double length = iLengths.Last();
    if (length < Precision::Confusion()) return {};
    for (int i = 1; i <= iPoints.Length(); ++i)
      if ((iPoints(i).Coord() - iPoints.First().Coord() - way * (iLengths(i) / length)).Modulus() > 10 * Enough) return {};
    // A line runs at unit speed, so the distance must equal the last parameter. A trace that
    // covers 0.1 in parameters over a length of 10 is refused, however straight, and gets
    // interpolated.
    if (std::abs(way.Modulus() - length) > 10 * Enough) return {};
    return new Line(iPoints.First(), way);
  }

  BRepAdaptor_Curve _Edge;
  Handle(Geom_Surface) _Surfaces[2];
  Handle(Geom2d_Curve) _Traces[2];
};

}  // namespace

// Takes the surfaces by value, since their places are moved along with the point.
std::optional<MeetingPoint> FindMeetingPoint(std::vector<SurfacePlace> iSurfaces, const gp_Pnt& iStart) {
  gp_Pnt point = iStart;
  for (int step = 0; step < MostSteps; ++step) {
    Eigen::Matrix3d normals = Eigen::Matrix3d::Zero();
    Eigen::Vector3d ways = Eigen::Vector3d::Zero();
    double off = 0;
    for (auto& [surface, on] : iSurfaces) {
      const Outlook outlook(surface, on);
      if (!outlook.IsRegular()) return {};
      on.Translate(outlook.ToSurface(gp_Vec(outlook.Point, point)));
      const Eigen::Vector3d normal(outlook.Normal.X(), outlook.Normal.Y(), outlook.Normal.Z());
      // Sums up the equations of least squares for the distances from all the touching planes.
      normals += normal * normal.transpose();
      const double across = gp_Vec(point, outlook.Point) * outlook.Normal;
      ways += normal * across;
      off = std::max(off, std::abs(across));
    }
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> directions(normals);
    Eigen::Vector3d way = Eigen::Vector3d::Zero();
    // Directions in which the normals say next to nothing are left out, so the point doesn't drift
    // along them. Two planes at right angles have the eigenvalues 1, 1 and 0, the last along their
    // common line. For a small angle a between two normals the smaller of their own two is about a
    // * a / 2, hence the square.
    for (int i = 0; i < 3; ++i)
      if (directions.eigenvalues()[i] > LeastAngle * LeastAngle)
        way += directions.eigenvectors().col(i) * (directions.eigenvectors().col(i).dot(ways) / directions.eigenvalues()[i]);
    point.Translate(gp_Vec(way.x(), way.y(), way.z()));
    // The first step looks from the given places, which may be far from the start, so it can't end
    // the search.
    if (step > 0 && way.norm() < Enough) return MeetingPoint{point, off};
  }
  return {};
}

std::optional<MeetingLine> FindMeetingLine(const TopoDS_Edge& iEdge, const TopoDS_Face& iFirst, const TopoDS_Face& iSecond,
                                           const std::array<gp_Pnt, 2>& iEnds) {
  constexpr double farther = 10;
  const BRepAdaptor_Curve edge(iEdge);
  // The search must reach as far as the edge is rough or its ends lie from the corners. The first
  // corner belongs to the first parameter of the edge.
  const double rough = BRep_Tool::Tolerance(iEdge), off = std::max({rough, edge.Value(edge.FirstParameter()).Distance(iEnds[0]),
                                                                    edge.Value(edge.LastParameter()).Distance(iEnds[1])});
  return Meeting(iEdge, iFirst, iSecond).Draw(iEnds, farther * off, rough, 2 * rough);
}
