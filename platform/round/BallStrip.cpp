/*
 * Turns the stations of a rolled ball into the faces of a strip. MakeStripSurfaces gives each
 * patch a flat, cylindrical or toroidal surface where its stations allow that, and else a
 * B-spline; one patch that needs the B-spline puts the whole strip on B-splines. MakeStripFaces
 * takes these surfaces in the order of the patches, makes the sections first and then hangs tracks
 * and faces between them, so that neighbours share edges and corners. The cubic pieces along the
 * strip come from the stations' positions and their derivatives by the length, and GapHalfway
 * measures how far such a piece strays from the ball.
 */
#include "round/BallStrip.h"

#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2dAPI_Interpolate.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "round/CurvesThrough.h"
#include "round/FlatStrip.h"

namespace {

using Form = StripSurface::Form;

// The circle in which the ball touches its strip, with derivatives by the centre's way.
struct SectionCircle {
  gp_Vec Centre, CentreSpeed;
  // Growth is the derivative of Radius.
  double Radius = 0, Growth = 0;
  gp_Vec Out[3], OutSpeed[3];  // unit vectors to the contacts
};

// How the ball's way bends as it grows: from how the normals turn.
gp_Vec BendOf(const BallStation& iStation) {
  // The way itself is (first + second) * growth / sum + across * share, a unit vector whose
  // product with either normal is growth; the result is its derivative, term by term. With square
  // normals and a growth of 0.5 the way is 0.5 along each normal and 0.707 along across, which has
  // the length 1. The normals must not be parallel, and twice the square of growth has to stay
  // below sum.
  const gp_Vec &first = iStation.Normal[0], &second = iStation.Normal[1];
  const double growth = iStation.Growth, sum = 1 + first * second,
               sumSpeed = iStation.Turn[0] * second + first * iStation.Turn[1];
  gp_Vec across = first ^ second, acrossSpeed = (iStation.Turn[0] ^ second) + (first ^ iStation.Turn[1]);
  // The sign goes into size, so that the division turns across to the side of Along.
  const double size = std::copysign(across.Magnitude(), across * iStation.Along);
  across /= size;
  // A unit vector changes only square to itself, so the part along across is taken out.
  acrossSpeed = (acrossSpeed / size) - across * (across * acrossSpeed / size);
  const double share = std::sqrt(1 - 2 * growth * growth / sum);
  const double shareSpeed = (growth * growth * sumSpeed / sum - 2 * growth * iStation.Swell) / (sum * share);
  return (first + second) * ((iStation.Swell - growth * sumSpeed / sum) / sum) +
         (iStation.Turn[0] + iStation.Turn[1]) * (growth / sum) + acrossSpeed * share + across * shareSpeed;
}

SectionCircle CircleOf(const BallStation& iStation, int iContacts) {
  SectionCircle circle{iStation.Centre, iStation.Along, iStation.Radius, iStation.Growth, {}, {}};
  // With a steady radius the circle is the ball's own great circle square to its way. Centre,
  // radius and their derivatives are then the station's, and only the directions are left to fill
  // in.
  if (iContacts == 2 && iStation.Growth == 0 && iStation.Swell == 0) {
    for (int i = 0; i < 2; ++i) {
      circle.Out[i] = iStation.Normal[i].Reversed();
      circle.OutSpeed[i] = iStation.Turn[i].Reversed();
    }
    return circle;
  }
  // A ball that grows touches beside its middle.
  if (iContacts == 2) {
    // The contacts lie behind the centre by the radius times the growth: for a radius of 5 and a
    // growth of 0.2 by 1, on a circle of radius sqrt(24) = 4.9. CentreSpeed is the derivative of
    // the centre shifted by this, for which BendOf gives the change of the way.
    const double beside = iStation.Radius * iStation.Growth;
    const double besideSpeed = iStation.Growth * iStation.Growth + iStation.Radius * iStation.Swell;
    circle.Centre = iStation.SectionCentre();
    circle.CentreSpeed = iStation.Along * (1 - besideSpeed) - BendOf(iStation) * beside;
  } else {  // in the plane through the three contacts
    const gp_Vec a = iStation.Point[1] - iStation.Point[0], b = iStation.Point[2] - iStation.Point[0];
    const gp_Vec aSpeed = iStation.Speed[1] - iStation.Speed[0], bSpeed = iStation.Speed[2] - iStation.Speed[0];
    // Three contacts in a line would make this zero and leave no plane. Otherwise the ball's
    // centre is dropped onto the plane along its normal, and the speeds follow by the product
    // rule.
    const gp_Vec across = a ^ b, acrossSpeed = (aSpeed ^ b) + (a ^ bSpeed);
    const gp_Vec normal = across.Normalized(), normalSpeed = (acrossSpeed - normal * (normal * acrossSpeed)) / across.Magnitude();
    const gp_Vec to = iStation.Point[0] - iStation.Centre, toSpeed = iStation.Speed[0] - iStation.Along;
    const double beside = to * normal, besideSpeed = toSpeed * normal + to * normalSpeed;
    circle.Centre += normal * beside;
    circle.CentreSpeed += normal * besideSpeed + normalSpeed * beside;
  }
  // Any contact would give the same radius, since all of them lie on the circle. Growth and the
  // directions below divide by it, so it has to come first.
  circle.Radius = (iStation.Point[0] - circle.Centre).Magnitude();
  circle.Growth = (iStation.Point[0] - circle.Centre) * (iStation.Speed[0] - circle.CentreSpeed) / circle.Radius;
  for (int i = 0; i < iContacts; ++i) {
    circle.Out[i] = (iStation.Point[i] - circle.Centre) / circle.Radius;
    circle.OutSpeed[i] = (iStation.Speed[i] - circle.CentreSpeed - circle.Out[i] * circle.Growth) / circle.Radius;
  }
  return circle;
}

// A pole with its weight, both with the derivative by the length; the pole is multiplied by the weight.
struct MovingPole {
  gp_Vec Point, Speed;
  double Weight = 1, WeightSpeed = 0;
};

// The pole between two contacts of the circle: the arc's ends have the weight 1.
MovingPole MiddlePole(const SectionCircle& iCircle, int iFrom, int iTo) {
  const gp_Vec &a = iCircle.Out[iFrom], &b = iCircle.Out[iTo], &aSpeed = iCircle.OutSpeed[iFrom], &bSpeed = iCircle.OutSpeed[iTo];
  MovingPole pole;
  // The weight is the cosine of half the arc's angle, 0.7071 for a quarter circle. At half a turn
  // it would be zero, and the divisions by it would fail; the floor keeps it at 1e-6 or above.
  const double weight = std::sqrt(std::max(1e-12, (1 + a * b) / 2)), weightSpeed = (aSpeed * b + a * bSpeed) / (4 * weight);
  const gp_Vec middle = (a + b) / (2 * weight), middleSpeed = (aSpeed + bSpeed) / (2 * weight) - middle * (weightSpeed / weight);
  pole.Weight = weight;
  pole.WeightSpeed = weightSpeed;
  // Divided by its weight the pole lies at the radius / weight from the centre, where the tangents
  // of both ends meet: for a quarter circle of radius 5 at 7.07.
  pole.Point = iCircle.Centre * weight + middle * iCircle.Radius;
  pole.Speed =
      iCircle.Centre * weightSpeed + iCircle.CentreSpeed * weight + middle * iCircle.Growth + middleSpeed * iCircle.Radius;
  return pole;
}

// Three poles across for each arc, cubic pieces along, with a common tangent where they meet. A consumed face has two arcs, since
// one of half a turn has no pole.
std::vector<MovingPole> PolesAcross(const BallStation& iStation, const BallStrip& iStrip) {
  // A contact keeps the weight 1 without change, so its point and speed can be taken as they are.
  const auto contact = [&](int i) { return MovingPole{iStation.Point[i], iStation.Speed[i]}; };
  if (iStrip.IsFlat) return {contact(0), contact(1)};
  const SectionCircle circle = CircleOf(iStation, iStrip.Contacts);
  if (iStrip.Contacts == 2) return {contact(0), MiddlePole(circle, 0, 1), contact(1)};
  // The consumed face's contact, 2, lies between those of the walls, hence the order 0, 2, 1.
  return {contact(0), MiddlePole(circle, 0, 2), contact(2), MiddlePole(circle, 2, 1), contact(1)};
}

// Of a cubic piece's inner pole: how far it lies beside the station.
double PoleStep(const BallPatch& iPatch, std::size_t iStation, bool iIsAfter) {
  // A third of the piece on the asked side, negative before the station and 0 where the patch
  // ends. With stations at 0, 3 and 9 the middle one gets -1 and 2, and the poles lie at 0, 1, 2,
  // 5, 7 and 9.
  if (iIsAfter) return iStation + 1 == iPatch.Length.size() ? 0 : (iPatch.Length[iStation + 1] - iPatch.Length[iStation]) / 3;
  return iStation == 0 ? 0 : (iPatch.Length[iStation - 1] - iPatch.Length[iStation]) / 3;
}
void KnotsAlong(const BallPatch& iPatch, double iScale, TColStd_Array1OfReal& oKnots, TColStd_Array1OfInteger& oTimes) {
  // Fourfold ends and double inner knots make room for just two poles at each station: for three
  // stations 4 + 2 + 4 knots less 4 are 6 poles.
  for (int k = oKnots.Lower(); k <= oKnots.Upper(); ++k) {
    oKnots(k) = iPatch.Length[k - 1] * iScale;
    oTimes(k) = k == oKnots.Lower() || k == oKnots.Upper() ? 4 : 2;
  }
}

Handle(Geom_Surface) MakeFreeSurface(const BallPatch& iPatch, const BallStrip& iStrip) {
  // Across there are 2 poles for a flat strip, 3 for one arc and 5 for two, as many as PolesAcross
  // returns.
  const int count = int(iPatch.Stations.size()), degree = iStrip.IsFlat ? 1 : 2, across = degree * (iStrip.Contacts - 1) + 1;
  TColgp_Array2OfPnt poles(1, across, 1, 2 * count);
  TColStd_Array2OfReal weights(1, across, 1, 2 * count);
  for (int k = 0; k < count; ++k) {
    const std::vector<MovingPole> row = PolesAcross(iPatch.Stations[k], iStrip);
    for (int side = 0; side < 2; ++side) {
      const double step = PoleStep(iPatch, k, side == 1);
      for (int j = 0; j < across; ++j) {
        // The step is made while the pole is still multiplied by its weight, since its derivative
        // is meant for that. Only then it is divided, as the surface wants plain poles and weights
        // apart.
        const double weight = row[j].Weight + row[j].WeightSpeed * step;
        poles(j + 1, 2 * k + 1 + side) = gp_Pnt(((row[j].Point + row[j].Speed * step) / weight).XYZ());
        weights(j + 1, 2 * k + 1 + side) = weight;
      }
    }
  }
  TColStd_Array1OfReal acrossKnots(1, iStrip.Contacts), alongKnots(1, count);
  TColStd_Array1OfInteger acrossTimes(1, iStrip.Contacts), alongTimes(1, count);
  for (int k = 1; k <= iStrip.Contacts; ++k) {
    // The parameter across runs from 0 to 1, with the consumed face's contact at 0.5.
    acrossKnots(k) = double(k - 1) / (iStrip.Contacts - 1);
    acrossTimes(k) = k == 1 || k == iStrip.Contacts ? degree + 1 : 2;
  }
  KnotsAlong(iPatch, 1, alongKnots, alongTimes);
  return new Geom_BSplineSurface(poles, weights, acrossKnots, alongKnots, acrossTimes, alongTimes, degree, 3);
}

// The track on its support, with the same parameter as the surface has along.
Handle(Geom2d_Curve) MakeTrackOnSupport(const BallPatch& iPatch, int iWall, double iScale) {
  const int count = int(iPatch.Stations.size());
  TColgp_Array1OfPnt2d poles(1, 2 * count);
  TColStd_Array1OfReal knots(1, count);
  TColStd_Array1OfInteger times(1, count);
  KnotsAlong(iPatch, iScale, knots, times);
  for (int k = 0; k < count; ++k)
    for (int side = 0; side < 2; ++side) {
      const BallStation& station = iPatch.Stations[k];
      // Way is used as the derivative of the parameters by the length, so the step stays a length
      // too. iScale changes only the knots, not the shape.
      poles(2 * k + 1 + side) = station.On[iWall].Params.Translated(station.Way[iWall] * PoleStep(iPatch, k, side == 1));
    }
  return new Geom2d_BSplineCurve(poles, knots, times, 3);
}

// The arc of a section whose ball doesn't change: from the first wall, past the consumed face, to the second.
struct SectionArc {
  gp_Vec From, Axis;
  double Angle;
};
SectionArc ArcOf(const BallStation& iStation, int iContacts) {
  const gp_Vec from = iStation.Normal[0].Reversed(), to = iStation.Normal[1].Reversed();
  if (iContacts == 2) return {from, (from ^ to).Normalized(), from.Angle(to)};
  const gp_Vec middle = iStation.Normal[2].Reversed();
  // Added up over the middle contact, since Angle gives at most half a turn, and at half a turn
  // the cross product of both ends would have no direction for the axis.
  return {from, (from ^ middle).Normalized(), from.Angle(middle) + middle.Angle(to)};
}

struct ExactForm {
  Form Kind = Form::Free;
  gp_Ax3 Axes;
  double Major = 0;
};

// Where the centre runs along a line or circle and the section doesn't turn in its plane.
ExactForm FindForm(const BallPatch& iPatch, int iContacts) {
  const BallStation& first = iPatch.Stations.front();
  const double size = first.Radius, slack = 1e-6 * size;
  // Turning normals rule out the cylinder only: around a torus they turn with the section. A
  // changing radius rules out both.
  bool isTurning = false;
  for (const BallStation& station : iPatch.Stations) {
    if (std::abs(station.Radius - size) > slack || std::abs(station.Growth) > 1e-6) return {};
    for (int i = 0; i < iContacts; ++i) isTurning = isTurning || (station.Normal[i] - first.Normal[i]).Magnitude() >= 1e-6;
  }
  // A start that is off by a hair has a tangent that leads past the end.
  const gp_Vec whole = iPatch.Stations.back().Centre - first.Centre;
  // Tries the first station's way and then the chord, if that is longer than the radius. The X
  // direction points to the first contact, so the cylinder's angle 0 is the first wall, which
  // MakeExactSurface relies on.
  for (const gp_Vec& along : {first.Along, whole.Magnitude() > size ? whole.Normalized() : first.Along})
    if (!isTurning && std::ranges::all_of(iPatch.Stations, [&](const BallStation& iStation) {
          return ((iStation.Centre - first.Centre) ^ along).Magnitude() < slack;
        }))
      return {Form::Cylinder, gp_Ax3(gp_Pnt(first.Centre.XYZ()), gp_Dir(along), gp_Dir(first.Normal[0].Reversed())), 0};
  const CentreCircle circle = FindCentreCircle(iPatch, slack);
  // A ring whose tube is as thick as its own radius would meet itself on the axis, so such a patch
  // is left to the free form.
  if (circle.Radius < 1.001 * size) return {};
  // Each normal is compared with the first by its parts along the axis and away from it, which
  // stay the same while the section only goes round. Here, as in MakeExactSurface, the X direction
  // counts as the one from the axis to the first centre.
  const gp_Vec normal(circle.Axes.Direction()), inward = -gp_Vec(circle.Axes.XDirection());
  for (const BallStation& station : iPatch.Stations) {
    const gp_Vec out = (station.Centre - gp_Vec(circle.Axes.Location().XYZ())) / circle.Radius;
    for (int i = 0; i < iContacts; ++i)
      if (std::abs((station.Normal[i] - first.Normal[i]) * normal) > 1e-6 ||
          std::abs(station.Normal[i] * out + first.Normal[i] * inward) > 1e-6)
        return {};
  }
  return {Form::Torus, circle.Axes, circle.Radius};
}

StripSurface MakeExactSurface(const BallPatch& iPatch, const ExactForm& iForm, int iContacts) {
  StripSurface result;
  result.Kind = iForm.Kind;
  // One station is enough, since FindForm lets only patches pass whose section stays the same.
  const BallStation& station = iPatch.Stations[0];
  const SectionArc arc = ArcOf(station, iContacts);
  const gp_Vec axis(iForm.Axes.Direction()), out(iForm.Axes.XDirection());
  if (iForm.Kind == Form::Cylinder) {
    result.Surface = new Geom_CylindricalSurface(iForm.Axes, station.Radius);
    result.Across[0] = 0;
    // The cylinder's angle rises about its own axis, so an arc that turns the other way ends at a
    // negative angle.
    result.Across[1] = arc.Axis * axis > 0 ? arc.Angle : -arc.Angle;
    return result;
  }
  result.Surface = new Geom_ToroidalSurface(iForm.Axes, iForm.Major, station.Radius);
  // Along a torus the parameter is an angle: with a major radius of 20 a length of 10 becomes 0.5.
  result.Scale = 1 / iForm.Major;
  // The angle round the tube is counted from outward towards the axis direction, so it rises for
  // an arc that turns about out ^ axis.
  result.Across[0] = std::atan2(arc.From * axis, arc.From * out);
  result.Across[1] = result.Across[0] + (arc.Axis * (out ^ axis) > 0 ? arc.Angle : -arc.Angle);
  // Both ends are lifted by a whole turn, so the span stays the same: -0.5 to 1 becomes 5.78 to
  // 7.28.
  if (std::min(result.Across[0], result.Across[1]) < 0)
    for (double& angle : result.Across) angle += 2 * M_PI;
  return result;
}

}  // namespace

double GapHalfway(const BallStation& iFrom, const BallStation& iTo, const BallStation& iMiddle, double iLength) {
  const std::vector<MovingPole> from = PolesAcross(iFrom, {}), to = PolesAcross(iTo, {});
  gp_Vec point;
  double weight = 0;
  for (std::size_t j = 0; j < from.size(); ++j) {
    // Halfway across, the three poles of an arc count 1/4, 1/2 and 1/4. The common factor drops
    // out of point / weight.
    const double share = j == 1 ? 2 : 1;
    point += CubicBetween(from[j].Point, from[j].Speed, to[j].Point, to[j].Speed, iLength, 0.5) * share;
    weight += CubicBetween(from[j].Weight, from[j].WeightSpeed, to[j].Weight, to[j].WeightSpeed, iLength, 0.5) * share;
  }
  // How far the surface's middle lies off the ball halfway, be it inside or outside.
  return std::abs((point / weight - iMiddle.Centre).Magnitude() - iMiddle.Radius);
}

// On a torus the length is the first parameter and the angle across the second; on the other
// surfaces it is the other way round. The share across is 0 at the first wall and 1 at the second,
// which lets TrackAt pass the wall's number.
gp_Pnt2d StripSurface::PlaceAt(double iShareAcross, double iLength) const {
  const double across = Across[0] + iShareAcross * (Across[1] - Across[0]);
  return IsRound() ? gp_Pnt2d(iLength * Scale, across) : gp_Pnt2d(across, iLength);
}
Handle(Geom2d_Line) StripSurface::SectionAt(double iLength) const {
  // The line starts at the first wall and goes towards the second, whichever way the parameter
  // runs. So it keeps step with the section's edge, whose range starts at 0.
  const double turn = IsRising() ? 1 : -1;
  return new Geom2d_Line(PlaceAt(0, iLength), IsRound() ? gp_Dir2d(0, turn) : gp_Dir2d(turn, 0));
}
Handle(Geom2d_Line) StripSurface::TrackAt(int iWall) const {
  return new Geom2d_Line(PlaceAt(iWall, 0), IsRound() ? gp_Dir2d(1, 0) : gp_Dir2d(0, 1));
}
Handle(Geom_Curve) StripSurface::CurveAt(int iWall) const {
  return IsRound() ? Surface->VIso(Across[iWall]) : Surface->UIso(Across[iWall]);
}

// Of a straight patch few stations tell all. The engine takes as long over a line that meets the surface as it has spans, and
// past openings the ball goes in short steps.
static BallPatch WithFewStations(const BallPatch& iPatch) {
  // The first and last station always stay. With a radius of 1, a length of 10 and a station at
  // each whole length, those at 0, 4 and 10 are left; one at 8 would be too close to the end.
  constexpr double apart = 4;  // radii
  BallPatch few;
  for (std::size_t k = 0; k < iPatch.Stations.size(); ++k) {
    const double step = apart * iPatch.Stations[k].Radius;
    const bool isInner = k > 0 && k + 1 < iPatch.Stations.size();
    if (isInner && (iPatch.Length[k] < few.Length.back() + step || iPatch.Length[k] > iPatch.Length.back() - step)) continue;
    few.Stations.push_back(iPatch.Stations[k]);
    few.Length.push_back(iPatch.Length[k]);
  }
  return few;
}

std::vector<StripSurface> MakeStripSurfaces(const BallStrip& iStrip) {
  std::vector<StripSurface> surfaces;
  for (const BallPatch& patch : iStrip.Patches) {
    if (iStrip.IsFlat)
      surfaces.push_back(MakeFlatSurface(patch));
    else if (const ExactForm form = FindForm(patch, iStrip.Contacts); form.Kind != Form::Free)
      surfaces.push_back(MakeExactSurface(patch, form, iStrip.Contacts));
    else
      surfaces.emplace_back();
  }
  // Neighbours share an edge with one parameter: exact only where all are.
  const bool isExact = std::ranges::none_of(surfaces, [](const StripSurface& iEach) { return iEach.Kind == Form::Free; });
  for (std::size_t k = 0; k < surfaces.size(); ++k) {
    if (!isExact) {
      // Kind has to be read before the reset below, and Length set after it. A patch that passed
      // for a cylinder keeps few stations as a free surface.
      const bool isStraight = surfaces[k].Kind == Form::Cylinder;
      surfaces[k] = {};
      surfaces[k].Surface = MakeFreeSurface(isStraight ? WithFewStations(iStrip.Patches[k]) : iStrip.Patches[k], iStrip);
    }
    surfaces[k].Length = iStrip.Patches[k].Length.back();
  }
  return surfaces;
}

namespace {

// So ends a strip on a face that it runs into squarely.
bool IsAtOneLength(const std::vector<StripEnd::Place>& iPlaces) {
  // Needs at least one place; MakeSection gets here only with a list that isn't empty.
  const auto [low, high] = std::ranges::minmax(iPlaces, {}, &StripEnd::Place::Length);
  return high.Length - low.Length < 1e-7;
}

// The section that runs straight between these places of the surface, with the length there as its parameter.
Handle(Geom_Curve) PlainSection(const StripSurface& iSurface, const gp_Pnt2d& iFrom, const gp_Pnt2d& iTo) {
  const gp_Pnt from = iSurface.Surface->Value(iFrom.X(), iFrom.Y()), to = iSurface.Surface->Value(iTo.X(), iTo.Y());
  if (iSurface.Kind == Form::Plane || iSurface.Kind == Form::Cone) return new Geom_Line(from, gp_Dir(gp_Vec(from, to)));
  const auto whole =
      Handle(Geom_Circle)::DownCast(iSurface.IsRound() ? iSurface.Surface->UIso(iFrom.X()) : iSurface.Surface->VIso(iFrom.Y()));
  // The surface's own circle is turned so that it starts at the first place and goes towards the
  // second. Its parameter is then the angle from there, which equals the distance between both
  // places in the surface's parameters.
  const gp_Circ circle = whole->Circ();
  const bool isRising = iSurface.IsRound() ? iTo.Y() > iFrom.Y() : iTo.X() > iFrom.X();
  const gp_Dir axis = isRising ? circle.Axis().Direction() : circle.Axis().Direction().Reversed();
  return new Geom_Circle(gp_Ax2(circle.Location(), axis, gp_Dir(gp_Vec(circle.Location(), from))), circle.Radius());
}

// Makes the strip's cells in their order: sections with their corners first, then the tracks and faces between them.
class StripMaker {
 public:
  StripMaker(const FaceNet& iNet, const BallStrip& iStrip, const std::vector<StripSurface>& iSurfaces, double iSign)
      : _Net(iNet), _Strip(iStrip), _Surfaces(iSurfaces), _Sign(iSign), _Count(iStrip.Patches.size()), _Sections(_Count + 1) {}

  // Section k starts patch k, and one more ends the last. A closed strip gets the first one again,
  // with the very same edge and corners, and so closes. The ends go into the result first, since
  // MakeSection reads them there and writes back the edge and corners it used.
  StripFaces Run(const StripEnd& iFirst, const StripEnd& iLast) {
    _Result.Ends[0] = iFirst;
    _Result.Ends[1] = iLast;
    for (std::size_t k = 0; k < _Count; ++k) _Sections[k] = MakeSection(k);
    _Sections[_Count] = _Strip.IsClosed ? _Sections[0] : MakeSection(_Count);
    for (std::size_t k = 0; k < _Count; ++k) MakeFace(k);
    return _Result;
  }

 private:
  struct Section {
    TopoDS_Edge Edge;
    TopoDS_Vertex Corners[2];
    // Null for a true section: PutSection then takes the straight line at the section's length.
    Handle(Geom2d_Curve) Slant;  // on its patch, where it is no true section
    double Length[2] = {0, 0};   // then, of the patch at the tracks
    bool IsReversed = false;     // runs from the second wall to the first
    TopoDS_Shape Along(TopAbs_Orientation iOrientation) const {
      return Edge.Oriented(IsReversed ? TopAbs::Reverse(iOrientation) : iOrientation);
    }
  };

  StripEnd* EndAt(std::size_t iSection) {
    // Null for an inner section or a closed strip, where nothing is given from outside and nothing
    // is handed back.
    if (_Strip.IsClosed || (iSection != 0 && iSection != _Count)) return nullptr;
    return &_Result.Ends[iSection == _Count];
  }

  // Where the supports have a kink, the balls on both sides differ; between free surfaces also the arcs.
  double GapAt(std::size_t iSection) const {
    if (iSection == _Count || (iSection == 0 && !_Strip.IsClosed)) return 0;
    const std::size_t last = iSection == 0 ? _Count - 1 : iSection - 1;
    const BallStation &here = _Strip.Patches[iSection].Stations.front(), &before = _Strip.Patches[last].Stations.back();
    // Three times the largest distance: contacts 0.001 apart give 0.003. It widens the tolerance
    // of the one edge that has to serve both patches.
    double gap = 3 * std::max({(here.Point[0] - before.Point[0]).Magnitude(), (here.Point[1] - before.Point[1]).Magnitude(),
                               (here.Centre - before.Centre).Magnitude()});
    // Asking the first surface is enough, since MakeStripSurfaces makes either all of them free or
    // none. Free surfaces run from 0 to 1 across, so equal shares can be compared.
    if (_Surfaces[0].Kind == Form::Free)
      for (const double across : {0.1, 0.3, 0.5, 0.7, 0.9})
        gap = std::max(gap, 1.5 * _Surfaces[last]
                                      .Surface->Value(across, _Surfaces[last].Length)
                                      .Distance(_Surfaces[iSection].Surface->Value(across, 0)));
    return gap;
  }

  Section MakeSection(std::size_t iSection) {
    StripEnd* const end = EndAt(iSection);
    // No patch starts at the last section, so it takes the end of the last patch.
    const StripSurface& surface = _Surfaces[std::min(iSection, _Count - 1)];
    gp_Pnt corners[2];
    double slack = 1e-7 + GapAt(iSection), last = 1;
    Section section = end && !end->Places.empty() ? MakeSlant(surface, *end, corners, slack, last)
                                                  : MakeArc(iSection, surface, corners, slack, last);
    // A given edge already has its corners and its range, so nothing is added to it below; only
    // tolerances may grow.
    const bool isGiven = end && !end->Edge.IsNull();
    // Both corners at one place: the strip runs out in a tip, and one vertex serves both walls.
    const bool isPoint = end && !isGiven && corners[0].Distance(corners[1]) < 1e-7;
    for (int i = 0; i < 2; ++i) {
      TopoDS_Vertex& corner = section.Corners[i];
      if (isPoint && i == 1) {
        corner = section.Corners[0];
      } else if (end && !end->Corners[i].IsNull()) {
        corner = end->Corners[i];
        // The given corner stays where it is, and its tolerance is widened to take in this strip's
        // corner: at a distance of 0.01 to 0.0101 plus the slack.
        _Make.UpdateVertex(corner, 1.01 * BRep_Tool::Pnt(corner).Distance(corners[i]) + slack);
      } else {
        _Make.MakeVertex(corner, corners[i], slack);
      }
      if (end) end->Corners[i] = corner;
      // A forward vertex starts the edge. That is the first wall's corner, unless the edge runs
      // from the second wall.
      if (!isGiven) _Make.Add(section.Edge, corner.Oriented((i == 0) != section.IsReversed ? TopAbs_FORWARD : TopAbs_REVERSED));
    }
    if (!isGiven) _Make.Range(section.Edge, 0, last);
    if (end) end->Edge = section.Edge;
    return section;
  }

  // The ball's own arc, or the line across a flat strip; nothing in space at the tip of one.
  Section MakeArc(std::size_t iSection, const StripSurface& iSurface, gp_Pnt (&oCorners)[2], double iSlack, double& oLast) {
    Section section;
    const BallStation& station =
        iSection == _Count ? _Strip.Patches.back().Stations.back() : _Strip.Patches[iSection].Stations.front();
    section.Length[0] = section.Length[1] = iSection == _Count ? iSurface.Length : 0;
    for (int i = 0; i < 2; ++i) oCorners[i] = gp_Pnt(station.Point[i].XYZ());
    if (oCorners[0].Distance(oCorners[1]) < 1e-7) {
      _Make.MakeEdge(section.Edge);
      // An edge without a curve in space has to be marked like this; it has only its line on the
      // surface. oLast keeps the caller's 1.
      _Make.Degenerated(section.Edge, true);
      return section;
    }
    // This curve runs from 0 to 1 across, which fits the value that the caller has set for oLast.
    if (iSurface.Kind == Form::Free) {
      _Make.MakeEdge(section.Edge, iSurface.Surface->VIso(section.Length[0]), iSlack);
      return section;
    }
    if (_Strip.IsFlat) {
      oLast = oCorners[0].Distance(oCorners[1]);
      _Make.MakeEdge(section.Edge, new Geom_Line(oCorners[0], gp_Dir(gp_Vec(oCorners[0], oCorners[1]))), iSlack);
      return section;
    }
    // The circle starts at the first contact and turns towards the second, so its angle keeps step
    // with the line from SectionAt.
    const SectionArc arc = ArcOf(station, _Strip.Contacts);
    const gp_Ax2 axes(gp_Pnt(station.Centre.XYZ()), gp_Dir(arc.Axis), gp_Dir(arc.From));
    _Make.MakeEdge(section.Edge, new Geom_Circle(axes, station.Radius), iSlack);
    oLast = arc.Angle;
    return section;
  }

  // An end that isn't a section, with the edge of the strip beyond, if that is given.
  Section MakeSlant(const StripSurface& iSurface, const StripEnd& iEnd, gp_Pnt (&oCorners)[2], double& ioSlack, double& oLast) {
    Section section;
    std::vector<gp_Pnt> points;
    std::vector<gp_Pnt2d> places;
    for (const StripEnd::Place& place : iEnd.Places) {
      places.push_back(iSurface.PlaceAt(place.Across, place.Length));
      points.push_back(iSurface.Surface->Value(places.back().X(), places.back().Y()));
    }
    section.IsReversed = iEnd.Places.front().Across > iEnd.Places.back().Across;
    const bool isStraight =
        (iSurface.Kind == Form::Plane && IsStraight(places)) || (iSurface.Kind != Form::Free && IsAtOneLength(iEnd.Places));
    // Measured in the surface's parameters, not in space: for a section of a cylinder or torus it
    // is the arc's angle, and so the range of the circle from PlainSection.
    const double chord = places.front().Distance(places.back());
    double first = 0, last = isStraight ? chord : 1;
    Handle(Geom_Curve) curve;
    if (!iEnd.Edge.IsNull())
      curve = BRep_Tool::Curve(iEnd.Edge, first, last);
    else if (isStraight)
      curve = PlainSection(iSurface, places.front(), places.back());
    else
      curve = CurveThrough(points, first, last);
    // The edge's curve and the one on the surface have to agree at equal parameters. A line does
    // so only where the range goes from 0 to the chord; for a given edge with another range a
    // curve is laid through the places over that range.
    if (isStraight && first == 0 && std::abs(last - chord) < 1e-7)
      section.Slant = new Geom2d_Line(places.front(), gp_Dir2d(gp_Vec2d(places.front(), places.back())));
    else
      section.Slant = CurveThrough(places, first, last);
    oLast = last;
    const int pieces = int(places.size()) - 1;
    for (int j = 0; j < pieces; ++j) {
      // Tested midway between the places, where nothing holds the two curves together. The
      // tolerance becomes half as much again as the worst distance found.
      const double param = first + (last - first) * (j + 0.5) / pieces;
      const gp_Pnt2d at = section.Slant->Value(param);
      ioSlack = std::max(ioSlack, 1.5 * curve->Value(param).Distance(iSurface.Surface->Value(at.X(), at.Y())));
    }
    if (iEnd.Edge.IsNull()) {
      _Make.MakeEdge(section.Edge, curve, ioSlack);
    } else {
      section.Edge = iEnd.Edge;
      // The edge is shared with whoever gave it, so the wider tolerance holds there too.
      _Make.UpdateEdge(section.Edge, ioSlack);
    }
    // The places may start at either wall, but lengths and corners are kept by wall: in a reversed
    // run the front place belongs to wall 1.
    const int start = section.IsReversed ? 1 : 0;
    section.Length[start] = iEnd.Places.front().Length;
    section.Length[1 - start] = iEnd.Places.back().Length;
    oCorners[start] = points.front();
    oCorners[1 - start] = points.back();
    return section;
  }

  void PutSection(const Section& iSection, const StripSurface& iSurface, double iLength, const TopoDS_Face& iFace) {
    const Handle(Geom2d_Curve) line =
        iSection.Slant.IsNull() ? Handle(Geom2d_Curve)(iSurface.SectionAt(iLength)) : iSection.Slant;
    _Make.UpdateEdge(iSection.Edge, line, iFace, 1e-7);
  }

  // Beyond a slanted end a free surface goes on, and may come back to the face: then feet on it would have two places.
  Handle(Geom_Surface) UsedPart(std::size_t iPatch) const {
    const StripSurface& surface = _Surfaces[iPatch];
    double from = 0, to = surface.Length;
    // The limits move inwards only. With a radius of 5 and a start that slants between the lengths
    // 2 and 3 the surface begins at 2 - 0.5 = 1.5.
    const auto moveTo = [&](const StripEnd& iEnd, double& ioLimit, bool iIsLast) {
      if (_Strip.IsClosed || iEnd.Places.empty()) return;
      const auto [low, high] = std::ranges::minmax(iEnd.Places, {}, &StripEnd::Place::Length);
      const double slack = 0.1 * _Strip.Patches[iPatch].Stations[0].Radius;
      ioLimit = iIsLast ? std::min(ioLimit, high.Length + slack) : std::max(ioLimit, low.Length - slack);
    };
    if (iPatch == 0) moveTo(_Result.Ends[0], from, false);
    if (iPatch + 1 == _Count) moveTo(_Result.Ends[1], to, true);
    if (surface.Kind != Form::Free || (from <= 0 && to >= surface.Length) || from >= to) return surface.Surface;
    // A copy is cut, since the tracks are still taken from the surface itself. Segment keeps the
    // parameters, so lines made for the whole surface also fit the part.
    const auto part = Handle(Geom_BSplineSurface)::DownCast(surface.Surface->Copy());
    if (part.IsNull()) return surface.Surface;
    double low[2], high[2];
    part->Bounds(low[0], high[0], low[1], high[1]);
    part->Segment(low[0], high[0], from, to);
    return Handle(Geom_Surface)(part);
  }

  void MakeFace(std::size_t iPatch) {
    const BallPatch& patch = _Strip.Patches[iPatch];
    const StripSurface& surface = _Surfaces[iPatch];
    const Section &start = _Sections[iPatch], &end = _Sections[iPatch + 1];
    TopoDS_Face face;
    _Make.MakeFace(face, UsedPart(iPatch), 1e-7);
    TopoDS_Edge tracks[2];
    for (int i = 0; i < 2; ++i) {
      // At a slanted end each wall has its own length, so the two tracks of a patch may differ. At
      // inner sections they run to the end of the patch.
      const double from = iPatch == 0 && !_Strip.IsClosed ? start.Length[i] : 0,
                   to = iPatch + 1 == _Count && !_Strip.IsClosed ? end.Length[i] : surface.Length;
      tracks[i] = MakeTrack(patch, surface, i, from * surface.Scale, to * surface.Scale);
      _Make.Add(tracks[i], start.Corners[i].Oriented(TopAbs_FORWARD));
      _Make.Add(tracks[i], end.Corners[i].Oriented(TopAbs_REVERSED));
      _Make.UpdateEdge(tracks[i], surface.TrackAt(i), face, 1e-7);
    }
    if (_Count == 1 && _Strip.IsClosed) {  // the same section twice
      // The edge is a seam: it lies on the face at both ends of its length and needs both lines in
      // one call, as a second call would replace the line of the first.
      _Make.UpdateEdge(start.Edge, surface.SectionAt(0), surface.SectionAt(surface.Length), face, 1e-7);
    } else {
      PutSection(start, surface, 0, face);
      PutSection(end, surface, surface.Length, face);
    }
    // Counter-clockwise in the surface's parameters.
    const bool isTurned = surface.IsRising() != surface.IsRound();
    // The wire goes along the start section, up the second track, back along the end section and
    // down the first track. With the length as second parameter and a rising one across this is
    // counter-clockwise. A falling parameter turns it round, and so does a torus with its swapped
    // parameters; both together cancel out.
    const TopAbs_Orientation with = isTurned ? TopAbs_FORWARD : TopAbs_REVERSED, against = TopAbs::Reverse(with);
    TopoDS_Wire wire;
    _Make.MakeWire(wire);
    _Make.Add(wire, start.Along(with));
    _Make.Add(wire, tracks[1].Oriented(with));
    _Make.Add(wire, end.Along(against));
    _Make.Add(wire, tracks[0].Oriented(against));
    // The builder doesn't set this flag by itself.
    wire.Closed(true);
    _Make.Add(face, wire);
    const BallContact(&on)[3] = patch.Stations[0].On;
    _Result.Supports.push_back({on[0].Face, on[1].Face, on[2].Face});
    // The ball lies outside for the sign 1: there the strip looks to its centre. Asked where it is widest, as it may have tips.
    const auto widthAt = [](const BallStation& iStation) { return (iStation.Point[1] - iStation.Point[0]).Magnitude(); };
    const auto widest = std::ranges::max_element(patch.Stations, {}, widthAt);
    const gp_Pnt2d place = surface.PlaceAt(0.5, patch.Length[std::size_t(widest - patch.Stations.begin())]);
    gp_Pnt point;
    gp_Vec u, v;
    surface.Surface->D1(place.X(), place.Y(), point, u, v);
    const gp_Vec toCentre = widest->Centre - gp_Vec(point.XYZ());
    // The face is oriented only now, because the wire was laid for the surface as it stands.
    _Result.Faces.push_back(TopoDS::Face(face.Oriented((u ^ v) * toCentre * _Sign > 0 ? TopAbs_FORWARD : TopAbs_REVERSED)));
  }

  TopoDS_Edge MakeTrack(const BallPatch& iPatch, const StripSurface& iSurface, int iWall, double iFrom, double iTo) {
    constexpr int samples = 10;
    StripTrack track;
    track.Wall = iWall;
    track.Face = iPatch.Stations[0].On[iWall].Face;
    track.OnSupport = MakeTrackOnSupport(iPatch, iWall, iSurface.Scale);
    // A curve of its own, so that cutting it below leaves the surface whole.
    const Handle(Geom_Curve) curve = iSurface.CurveAt(iWall);
    // Beyond a slanted end it may come back to the edge's own ends: who reads a file takes them for places there.
    if (const auto spline = Handle(Geom_BSplineCurve)::DownCast(curve); !spline.IsNull() && iFrom < iTo)
      spline->Segment(std::max(iFrom, spline->FirstParameter()), std::min(iTo, spline->LastParameter()));
    const BRepAdaptor_Surface& support = *_Net.GetFace(track.Face).Surface;
    // Eleven places, each at the same parameter on both curves. The largest distance between strip
    // and support is only recorded in Gap; the edge itself keeps 1e-7.
    for (int j = 0; j <= samples; ++j) {
      const double param = iFrom + (iTo - iFrom) * j / samples;
      const gp_Pnt2d place = track.OnSupport->Value(param);
      track.Gap = std::max(track.Gap, curve->Value(param).Distance(support.Value(place.X(), place.Y())));
    }
    _Make.MakeEdge(track.Edge, curve, 1e-7);
    _Make.Range(track.Edge, iFrom, iTo);
    // Each patch adds two, so the track of patch k at wall i is at 2 * k + i.
    _Result.Tracks.push_back(track);
    return track.Edge;
  }

  const FaceNet& _Net;
  // Held by reference, like the net and the surfaces: all three have to outlive the maker, which
  // MakeStripFaces uses within one call.
  const BallStrip& _Strip;
  const std::vector<StripSurface>& _Surfaces;
  const double _Sign;
  const std::size_t _Count;
  std::vector<Section> _Sections;
  BRep_Builder _Make;
  StripFaces _Result;
};

}  // namespace

// iSurfaces has to be what MakeStripSurfaces made for this same strip, since surfaces and patches
// are matched by their index and the sections rely on each Length.
StripFaces MakeStripFaces(const FaceNet& iNet, const BallStrip& iStrip, const std::vector<StripSurface>& iSurfaces, double iSign,
                          const StripEnd& iFirst, const StripEnd& iLast) {
  return StripMaker(iNet, iStrip, iSurfaces, iSign).Run(iFirst, iLast);
}

TopoDS_Shell StripFaces::MakeShell() const {
  BRep_Builder make;
  TopoDS_Shell shell;
  make.MakeShell(shell);
  // Nothing has to be sewn: neighbouring faces already share the edges of their sections.
  for (const TopoDS_Face& face : Faces) make.Add(shell, face);
  return shell;
}
