/*
 * Closes a ring of sides with one face and reports how far it misses the ring. Sampled points are
 * tried on a few simple surfaces first, and the first that holds the ring within the aim is taken.
 * Failing that, free surfaces are fitted with various numbers of cells and the smallest miss
 * counts. Measuring a candidate also records how the ring runs in its parameters, which the
 * building of edges, wire and face then relies on.
 */
#include "fill/RingFill.h"

#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <functional>
#include <optional>
#include <span>

#include "fill/DevelopedRing.h"
#include "fill/HeightSurface.h"

namespace {

constexpr int StepsToCheck = 37;      // shares no place but the ends with the numbers of steps below
constexpr double WidestJoint = 0.02;  // between two sides, in parts of the ring's length
constexpr int StepsToFollow = 8;      // an edge round a closed surface, each far below half a period
constexpr int FewestChecks = 200;     // of a curve on the surface, which may waver within the gap
constexpr int CellsOfRing[] = {8, 16, 28, 48, 80};

// A surface, and where a point of the ring lies on it, next to the last place.
struct Candidate {
  Handle(Geom_Surface) Surface;
  // The last place picks among several answers, such as those a period apart, so points are asked
  // for in their order along the ring.
  std::function<gp_Pnt2d(const gp_XYZ& iPoint, const gp_Pnt2d& iLast)> Locate;
  gp_Pnt2d Near = {0, 0};  // where the ring lies, but for a period
  double Gap = 1e300, Angle = 1e300;
  double Area = 0;                  // of the ring in the parameters; negative when it runs clockwise
  bool IsTurned = false;            // the surface's normal is opposite to the ring's
  bool IsClosed = false;            // the ring doesn't run round a closed surface
  std::vector<gp_XYZ> Places = {};  // of the points, in the parameters

  // One scale for both aims, where 1 or less meets them. A gap of 2e-5 against 1e-5 and an angle
  // of 0.0005 against 0.001 give 2 and 0.5, so the miss is 2.
  double Miss(const RingFillAim& iAim) const { return std::max(Gap / iAim.Gap, Angle / iAim.Angle); }
};

// No farther than to a place that is missed by more than the most.
void Measure(const std::vector<RingPoint>& iPoints, Candidate& ioCandidate, double iMostGap = 1e300) {
  // Area and Places are added to without a reset, so a candidate is to be measured once.
  ioCandidate.Gap = ioCandidate.Angle = 0;
  const gp_Pnt2d start = ioCandidate.Locate(iPoints.front().Point, ioCandidate.Near);
  gp_Pnt2d last = start;
  double sense = 0;
  for (const RingPoint& wanted : iPoints) {
    const gp_Pnt2d place = ioCandidate.Locate(wanted.Point, last);
    // Half a cross product, one triangle of a fan from the start. The sum is positive when the
    // ring runs counterclockwise.
    ioCandidate.Area += (last.XY() - start.XY()).Crossed(place.XY() - start.XY()) / 2;
    last = place;
    ioCandidate.Places.emplace_back(place.X(), place.Y(), 0);
    gp_Pnt point;
    gp_Vec u, v;
    ioCandidate.Surface->D1(place.X(), place.Y(), point, u, v);
    ioCandidate.Gap = std::max(ioCandidate.Gap, (point.XYZ() - wanted.Point).Modulus());
    if (ioCandidate.Gap > iMostGap) return;
    if (!wanted.IsTangent()) continue;
    const gp_Vec normal = u.Crossed(v);
    // The first tangent point decides which way the normal counts; a surface that faces the other
    // way later on gets an angle near pi there.
    if (sense == 0) sense = normal * gp_Vec(wanted.Normal) < 0 ? -1 : 1;
    ioCandidate.Angle =
        std::max(ioCandidate.Angle, normal.Magnitude() > 0 ? (normal * sense).Angle(gp_Vec(wanted.Normal)) : M_PI);
  }
  ioCandidate.IsTurned = sense < 0;
  // After a turn round a cylinder the first point is found 2 pi, about 6.28, from the start; a
  // ring that closes gives nearly 0.
  ioCandidate.IsClosed = ioCandidate.Locate(iPoints.front().Point, last).Distance(start) < 1;  // else it is off by a period
}

Candidate OnSurface(const Handle(Geom_Surface) & iSurface, const gp_Pnt2d& iNear) {
  const Handle(ShapeAnalysis_Surface) feet = new ShapeAnalysis_Surface(iSurface);
  const double periodU = iSurface->IsUPeriodic() ? iSurface->UPeriod() : 0;
  const double periodV = iSurface->IsVPeriodic() ? iSurface->VPeriod() : 0;
  // Moves a parameter by whole periods next to the last one, so a ring can cross the seam without
  // a jump. With a period of 6.283, a last value of 6.2 and a foot at 0.1, the result is 6.383.
  const auto shifted = [](double iParam, double iLast, double iPeriod) {
    return iPeriod > 0 ? iParam + iPeriod * std::round((iLast - iParam) / iPeriod) : iParam;
  };
  return {iSurface,
          [=](const gp_XYZ& iPoint, const gp_Pnt2d& iLast) {
            const gp_Pnt2d foot = feet->ValueOfUV(iPoint, Precision::Confusion());
            return gp_Pnt2d(shifted(foot.X(), iLast.X(), periodU), shifted(foot.Y(), iLast.Y(), periodV));
          },
          iNear};
}

// The foot of a point near the surface, next to another one; none where it leaves the surface.
std::optional<gp_Pnt2d> FindNextFoot(const Geom_Surface& iSurface, const gp_XYZ& iPoint, gp_Pnt2d iNear) {
  // Each turn takes the surface as flat and solves for the step in u and v that best covers the
  // distance still missed. This needs a start close by; otherwise the turns may run out.
  constexpr int mostTurns = 12;
  constexpr double precision = 1e-9;
  double low[2], high[2];
  iSurface.Bounds(low[0], high[0], low[1], high[1]);
  for (int turn = 0; turn < mostTurns; turn++) {
    gp_Pnt point;
    gp_Vec u, v;
    iSurface.D1(iNear.X(), iNear.Y(), point, u, v);
    const gp_Vec missed(iPoint - point.XYZ());
    const double uu = u * u, uv = u * v, vv = v * v, size = uu * vv - uv * uv;
    // Parallel or vanishing derivatives give no unique step. The negated test also catches a size
    // that is not a number.
    if (!(size > 0)) return {};
    const gp_Vec2d step((vv * (missed * u) - uv * (missed * v)) / size, (uu * (missed * v) - uv * (missed * u)) / size);
    iNear.Translate(step);
    if (iNear.X() < low[0] || iNear.X() > high[0] || iNear.Y() < low[1] || iNear.Y() > high[1]) return {};
    if ((u * step.X() + v * step.Y()).Magnitude() < precision) return iNear;
  }
  return {};
}

// Normals that all pass through one point at one distance.
Handle(Geom_Surface) FindSphere(const std::vector<RingPoint>& iPoints) {
  // On a sphere a point is the centre plus the radius times its normal, so the least squares slope
  // of points over normals is the radius: 5 with outward normals, -5 with inward ones. The result
  // is a proposal that Measure has yet to confirm.
  gp_XYZ point(0, 0, 0), normal(0, 0, 0);
  double count = 0;
  for (const RingPoint& one : iPoints)
    if (one.IsTangent()) {
      point += one.Point;
      normal += one.Normal;
      count++;
    }
  if (count == 0) return {};
  point /= count;
  normal /= count;
  double together = 0, spread = 0;
  for (const RingPoint& one : iPoints)
    if (one.IsTangent()) {
      together += (one.Point - point) * (one.Normal - normal);
      spread += (one.Normal - normal).SquareModulus();
    }
  // Nearly parallel normals leave the radius undetermined; normals that cancel out, as round a
  // great circle, give no middle direction.
  if (spread < 1e-9 * count || normal.Modulus() < 1e-6) return {};
  const double radius = together / spread;
  if (std::abs(radius) < Precision::Confusion()) return {};
  // The ring lies round the direction of X, away from the poles and from the seam.
  const gp_Dir middle(normal * (radius < 0 ? -1 : 1));
  // With X along the middle direction the ring lies round the parameters (0, 0), which is also
  // where Near starts by default.
  return new Geom_SphericalSurface(gp_Ax3(point - normal * radius, gp_Ax2(gp::Origin(), middle).XDirection(), middle),
                                   std::abs(radius));
}

bool IsElementary(const Handle(Geom_Surface) & iSurface) {
  const GeomAbs_SurfaceType type = GeomAdaptor_Surface(iSurface).GetType();
  return type == GeomAbs_Plane || type == GeomAbs_Cylinder || type == GeomAbs_Cone || type == GeomAbs_Sphere ||
         type == GeomAbs_Torus;
}

// Surfaces that may hold the whole ring, simplest first. On a support's own surface the ring lies beside the support: edges that
// both share have one image there.
std::vector<Candidate> FindExactSurfaces(const RingOutline& iRing, const std::vector<RingPoint>& iPoints) {
  std::vector<Candidate> surfaces;
  const auto add = [&](const Handle(Geom_Surface) & surface, const gp_Pnt2d& near = {0, 0}) {
    surfaces.push_back(OnSurface(surface, near));
  };
  if (iRing.GetArea().Modulus() > 0) add(new Geom_Plane(iPoints.front().Point, iRing.GetArea()));
  for (const RingSide& side : iRing.GetSides()) {
    if (side.Support.IsNull()) continue;
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(side.Support);
    if (!IsElementary(surface) || std::ranges::find(surfaces, surface, &Candidate::Surface) != surfaces.end()) continue;
    double low[2], high[2];
    BRepTools::UVBounds(side.Support, low[0], high[0], low[1], high[1]);
    add(surface, {(low[0] + high[0]) / 2, (low[1] + high[1]) / 2});
  }
  if (const Handle(Geom_Surface) sphere = FindSphere(iPoints); !sphere.IsNull()) add(sphere);
  return surfaces;
}

// Whether more cells may do, as far as those before tell.
class Forecast {
 public:
  void Note(int iCells, double iMiss) {
    // Takes the miss to fall as a power of the number of cells: 49 with 16 cells and 16 with 28
    // give log(49/16) / log(28/16) = 2. Noted misses are above 1, which keeps the logarithms
    // finite.
    _Power = _Cells > 0 ? std::log(_Miss / iMiss) / std::log(static_cast<double>(iCells) / _Cells) : 0;
    _Cells = iCells;
    _Miss = iMiss;
  }
  bool MaySuffice(int iCells) const {
    constexpr int fewCells = 28;  // soon tried
    constexpr double slack = 2;
    // Without a falling trend the trial goes ahead. With power 2 and a miss of 16 at 28 cells, 48
    // cells promise 5.4 and are left out, while 80 promise 1.96 and are tried.
    return iCells <= fewCells || _Power <= 0 || _Miss * std::pow(static_cast<double>(_Cells) / iCells, _Power) < slack;
  }

 private:
  int _Cells = 0;
  double _Miss = 0, _Power = 0;
};

// Where both supports of a corner bend differently the tangent planes turn fastest beside it.
struct FitManner {
  double Crowding, SlopeWeight;
};
// Firm draws the samples toward the corners, Gentle spaces them evenly in the curve's parameter.
constexpr FitManner Firm{0.6, 1}, Gentle{0, UsualSlopeWeight};
constexpr double UsableMiss = 10;

Candidate FitFreeSurface(const RingOutline& iRing, const std::vector<RingPoint>& iPoints, const RingFillAim& iAim,
                         const FitManner& iManner) {
  Candidate best;
  const auto take = [&](Candidate candidate) {
    Measure(iPoints, candidate);
    const double miss = candidate.Miss(iAim);
    if (best.Surface.IsNull() || miss < best.Miss(iAim)) best = std::move(candidate);
    return miss;
  };
  const std::optional<ViewFrame> view = FindView(iRing);
  // Both fits answer -1 when no surface comes out, as a real miss is at least 0. The loops that
  // call this one are empty without a view.
  const auto takeHeight = [&](int iCells) {
    const Handle(Geom_Surface) surface =
        FitHeight(iRing.Sample(std::max(24, 4 * iCells), iManner.Crowding), *view, iCells, UsualMargin, iManner.SlopeWeight);
    if (surface.IsNull()) return -1.0;
    return take({surface, [view = *view](const gp_XYZ& iPoint, const gp_Pnt2d&) {
                   const gp_XYZ local = view.ToLocal(iPoint);
                   return gp_Pnt2d(local.X(), local.Y());
                 }});
  };
  const auto takeDeveloped = [&](const DevelopedRing& iDeveloped, int iCells) {
    const Handle(Geom_Surface) surface = iDeveloped.Fit(iCells, iManner.SlopeWeight);
    if (surface.IsNull()) return -1.0;
    const Handle(ShapeAnalysis_Surface) feet = new ShapeAnalysis_Surface(surface);
    return take({surface, [feet, surface](const gp_XYZ& iPoint, const gp_Pnt2d& iLast) {
                   // The quick local search comes first; where it fails, the library's own search
                   // starts from the same last place.
                   const std::optional<gp_Pnt2d> next = FindNextFoot(*surface, iPoint, iLast);
                   return next ? *next : feet->NextValueOfUV(iLast, iPoint, Precision::Confusion());
                 }});
  };
  std::vector<int> leftOut;
  Forecast heights, developed;
  for (const int cells : view ? std::span<const int>(CellsOfRing) : std::span<const int>()) {
    if (!heights.MaySuffice(cells)) {
      // Kept for the end, in case the developed surfaces give nothing usable either.
      leftOut.push_back(cells);
      continue;
    }
    const double miss = takeHeight(cells);
    if (miss < 0) break;
    if (miss <= 1) return best;
    heights.Note(cells, miss);
  }
  int skipped = 0;
  for (const int cells : CellsOfRing) {
    if (cells != CellsOfRing[std::size(CellsOfRing) - 1] && !developed.MaySuffice(cells)) {  // the most at once
      // Only 48 can come here, since up to 28 the forecast agrees without condition and 80 is
      // exempt. So the retry below is made with 48, after 80 has failed.
      skipped = cells;
      continue;
    }
    const std::optional<DevelopedRing> ring = DevelopedRing::Make(iRing, std::max(24, 4 * cells), iManner.Crowding);
    if (!ring) break;
    const double miss = takeDeveloped(*ring, cells);
    if (miss < 0) {  // what folds with few cells may lie smooth with more, and the other way round
      const std::optional<DevelopedRing> other =
          skipped > 0 ? DevelopedRing::Make(iRing, std::max(24, 4 * skipped), iManner.Crowding) : std::nullopt;
      if (other) takeDeveloped(*other, skipped);
      continue;
    }
    if (miss <= 1) break;
    developed.Note(cells, miss);
  }
  for (const int cells : leftOut)
    if (best.Miss(iAim) > UsableMiss && takeHeight(cells) < 0) break;
  return best;
}

Candidate FindBest(const RingOutline& iRing, const RingFillAim& iAim) {
  const std::vector<RingPoint> points = iRing.Sample(StepsToCheck);
  for (Candidate& candidate : FindExactSurfaces(iRing, points)) {
    Measure(points, candidate, iAim.Gap);
    // A ring that crosses itself on such a surface is refused at once, as the empty candidate
    // leads to no face. One that doesn't close there goes on to the next surface.
    if (candidate.Miss(iAim) <= 1 && candidate.IsClosed) return HasCrossing(candidate.Places) ? Candidate() : candidate;
  }
  Candidate firm = FitFreeSurface(iRing, points, iAim, Firm);
  if (!firm.Surface.IsNull() && firm.Miss(iAim) <= UsableMiss) return firm;
  Candidate gentle = FitFreeSurface(iRing, points, iAim, Gentle);  // folds less
  return gentle.Surface.IsNull() || (!firm.Surface.IsNull() && firm.Miss(iAim) <= gentle.Miss(iAim)) ? firm : gentle;
}

// The image of a curve that lies on the surface, at the same parameters: cubic pieces with the curve's own direction at their
// ends.
struct PCurve {
  Handle(Geom2d_BSplineCurve) Curve;
  double Deviation = 0;
};
PCurve ProjectCurve(const Handle(Geom_Curve) & iCurve, double iFirst, double iLast, const gp_Pnt2d& iStart, int iPieces,
                    const Candidate& iOn) {
  // With 4 pieces the multiplicities add up to 4 + 3 * 2 + 4 = 14, which less 4 for a cubic leaves
  // 10 poles, or 2 * 4 + 2. The two poles of an inner knot lie evenly about the place, so the
  // curve passes through it with the wanted derivative.
  TColgp_Array1OfPnt2d poles(1, 2 * iPieces + 2);
  TColStd_Array1OfReal knots(1, iPieces + 1);
  TColStd_Array1OfInteger multiplicities(1, iPieces + 1);
  gp_Pnt2d place = iStart;
  const double third = (iLast - iFirst) / iPieces / 3;
  for (int i = 0; i <= iPieces; i++) {
    knots(i + 1) = iFirst + 3 * third * i;
    multiplicities(i + 1) = i == 0 || i == iPieces ? 4 : 2;
    gp_Pnt point, onSurface;
    gp_Vec along, u, v;
    iCurve->D1(knots(i + 1), point, along);
    place = iOn.Locate(point.XYZ(), place);
    iOn.Surface->D1(place.X(), place.Y(), onSurface, u, v);
    const double uu = u * u, uv = u * v, vv = v * v, size = uu * vv - uv * uv;
    // The curve's derivative in terms of u and v by least squares, which drops the part that
    // sticks out of the surface.
    const gp_Vec2d way =
        size > 0 ? gp_Vec2d(vv * (along * u) - uv * (along * v), uu * (along * v) - uv * (along * u)) / size : gp_Vec2d(0, 0);
    poles(2 * i + 1) = i == 0 ? place : place.Translated(way * -third);
    poles(2 * i + 2) = i == iPieces ? place : place.Translated(way * third);
  }
  PCurve image{new Geom2d_BSplineCurve(poles, knots, multiplicities, 3)};
  const int checks = std::max(16 * iPieces, FewestChecks);
  for (int i = 0; i <= checks; i++) {
    const double param = iFirst + (iLast - iFirst) * i / checks;
    const gp_Pnt2d at = image.Curve->Value(param);
    image.Deviation = std::max(image.Deviation, iOn.Surface->Value(at.X(), at.Y()).Distance(iCurve->Value(param)));
  }
  return image;
}

// New edges on the curves of the ring's own, new corners between them.
class FaceBuilder {
 public:
  FaceBuilder(const RingOutline& iRing, const Candidate& iOn) : _Ring(iRing), _On(iOn), _Place(iOn.Near) {}

  void Build(RingFill& oFill) {
    const std::vector<RingOutline::Link>& links = _Ring.GetLinks();
    const double margin = _On.Gap + _Ring.GetWidestJoint();
    // Corner i lies midway between the end of the link before and the start of link i. A ring of
    // one side uses its one corner at both ends.
    std::vector<TopoDS_Vertex> corners(links.size());
    for (std::size_t i = 0; i < links.size(); i++)
      _Builder.MakeVertex(corners[i], gp_Pnt((links[i].Start + links[(i + links.size() - 1) % links.size()].End) / 2),
                          2 * margin + 2 * Precision::Confusion());
    // Stored in the order of the given sides, but made in the chain's order, because MakeEdge
    // starts where the edge before ended.
    oFill.Borders.resize(links.size());
    for (std::size_t i = 0; i < links.size(); i++)
      oFill.Borders[links[i].Side] = MakeEdge(links[i], corners[i], corners[(i + 1) % links.size()]);

    TopoDS_Wire wire;
    _Builder.MakeWire(wire);
    // The wire has to run counterclockwise in the parameters to enclose the face. In a clockwise
    // ring each edge is flipped, so a reversed link ends up forward.
    const bool isClockwise = _On.Area < 0;
    for (const RingOutline::Link& link : links)
      _Builder.Add(wire, oFill.Borders[link.Side].Oriented(link.IsReversed != isClockwise ? TopAbs_REVERSED : TopAbs_FORWARD));
    wire.Closed(true);
    _Builder.MakeFace(oFill.Face, _On.Surface, Precision::Confusion());
    _Builder.Add(oFill.Face, wire);
    oFill.Face.Orientation(_On.IsTurned ? TopAbs_REVERSED : TopAbs_FORWARD);
  }

 private:
  TopoDS_Edge MakeEdge(const RingOutline::Link& iLink, const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd) {
    double first = 0, last = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(_Ring.GetSides()[iLink.Side].Edge, first, last);
    // The image is made from the curve's own start, but a reversed link is entered at the curve's
    // end. The place is walked back in eighths, the last of them being the lookup below.
    if (iLink.IsReversed)
      for (int i = 0; i < StepsToFollow; i++)
        _Place = _On.Locate(curve->Value(last + (first - last) * i / StepsToFollow).XYZ(), _Place);
    const gp_Pnt2d start = _On.Locate(curve->Value(first).XYZ(), _Place);
    PCurve image;
    // Tries 1, 4, 16, 64 and 256 pieces. If none is close enough the last image stays, and its
    // deviation widens the edge's tolerance.
    for (int pieces = 1; pieces <= 256; pieces *= 4) {
      image = ProjectCurve(curve, first, last, start, pieces, _On);
      if (image.Deviation < 1.1 * _On.Gap + Precision::Confusion()) break;
    }
    _Place = iLink.IsReversed ? start : image.Curve->Value(last);

    TopoDS_Edge edge;
    _Builder.MakeEdge(edge, curve, 1.2 * std::max(image.Deviation, _On.Gap) + Precision::Confusion());
    // The 0 doesn't lower the tolerance set before, as UpdateEdge can only raise it. The range
    // follows because it is set on the curves the edge has by then.
    _Builder.UpdateEdge(edge, image.Curve, _On.Surface, TopLoc_Location(), 0);
    _Builder.Range(edge, first, last);
    // The forward vertex belongs to the curve's first parameter, which for a reversed link is
    // where the ring leaves it.
    _Builder.Add(edge, (iLink.IsReversed ? iEnd : iStart).Oriented(TopAbs_FORWARD));
    _Builder.Add(edge, (iLink.IsReversed ? iStart : iEnd).Oriented(TopAbs_REVERSED));
    return edge;
  }

  const RingOutline& _Ring;
  const Candidate& _On;
  BRep_Builder _Builder;
  gp_Pnt2d _Place;  // where the last edge ended
};

}  // namespace

RingFill FillRing(const std::vector<RingSide>& iSides, const RingFillAim& iAim) {
  RingFill fill;
  if (iSides.empty()) return fill;
  const RingOutline ring(iSides);
  // In a ring 100 mm long, ends more than 2 mm apart are refused, and the face stays null.
  if (ring.GetWidestJoint() > WidestJoint * ring.GetLength()) return fill;
  const Candidate best = FindBest(ring, iAim);
  if (best.Surface.IsNull()) return fill;
  FaceBuilder(ring, best).Build(fill);
  // A corner sits midway between two ends, so half the widest joint is missed even where the
  // surface holds the sampled points.
  fill.Gap = std::max(best.Gap, ring.GetWidestJoint() / 2);
  fill.Angle = best.Angle;
  return fill;
}
