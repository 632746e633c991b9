/*
 * Finds the curve of a moved edge, its range, its gap and its curves in the parameters of the
 * faces beside it. Samples are taken along a guide in the moved skin and shifted so that the ends
 * meet the corners. A line or circle is tried on them first; cubics follow where none fits or
 * where a parameter curve is still lacking. The steps share one list of samples, whose parameters
 * run on the guide until a line or circle replaces them with its own. Run has to come before the
 * curves, the gap or the tolerance are read.
 */
#include "offset/MovedEdgeShape.h"

#include <ElCLib.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <gce_MakeCirc.hxx>

#include "engine/CubicThrough.h"

namespace {

constexpr double ExactDistance = 2e-7;  // mm, of samples from the line or circle that they make
constexpr double LeastGap = 1e-7;
// The two upper numbers set the least width of a piece in FitPieces; pieces themselves are not
// counted.
constexpr int FirstPieces = 4, MostPieces = 128, MostInBends = 1024;

}  // namespace

MovedEdgeShape::MovedEdgeShape(const MovedSkin& iSkin, const MovedEdge& iEdge, Start iStart)
    : _Skin(iSkin), _Edge(iEdge), _Start(iStart), _Low(iEdge.Places[0]), _High(iEdge.Places[1]) {
  for (const int i : {0, 1}) {
    // How far the moved corner lies from the station found at the edge's own end; Evaluate adds it
    // again.
    _Corrections[i] = iSkin.Vertices[iEdge.Ends[i]].Now - iSkin.FindStation(iEdge, iEdge.Places[i]).Point;
    // A side without a face counts as flat, so that no parameter curve is asked for there. It is
    // tested first because SheetOf would take the negative number as an index.
    _IsFlat[i] = iEdge.Sides[i].Face < 0 || SheetOf(i).Type() == GeomAbs_Plane;
  }
}

bool MovedEdgeShape::Run(double iMostGap) {
  TakeSamples();
  // Has to be asked before a fit, while Param still runs on the guide.
  _IsTurnedBack = std::ranges::any_of(
      _Samples, [&](const Sample& iSample) { return iSample.Slope * _Skin.OnGuide(_Edge, OnGuide(iSample.Param)).Tangent < 0; });
  // The second FitLine sees straightened samples, which stay in place only if they lie near enough
  // to both faces.
  const bool isElementary = FitLine() || (StraightenTouching() && FitLine()) || FitCircle();
  if (isElementary) {
    // Parameters are now lengths along the line or angles on the circle, so an edge that turns
    // back shows in parameters that stop rising.
    if (!IsRising()) return false;
    for (const int side : {0, 1})
      if (!_IsFlat[side]) FitStraight(side);
  }
  const auto isMissing = [&](int iSide) { return !_IsFlat[iSide] && OnFaces[iSide].IsNull(); };
  // A line or circle that was found stays as the curve. If a curved side got no straight parameter
  // curve, FitPieces makes cubics for the curved sides only, on fresh samples.
  if ((!isElementary || isMissing(0) || isMissing(1)) && !FitPieces(!isElementary, iMostGap)) return false;
  Gap = WithReserve(MeasureGap());
  First = _Samples.front().Param;
  Last = _Samples.back().Param;
  return Gap <= iMostGap;
}

// Between the places looked at it may be larger.
double MovedEdgeShape::WithReserve(double iSampled) { return iSampled > LeastGap / 2 ? 2 * iSampled + LeastGap : LeastGap; }

bool MovedEdgeShape::RunsToAndFro() const {
  // A negative product means that neighbouring slopes differ by more than a right angle. A turn
  // spread over several samples doesn't count.
  return std::ranges::adjacent_find(_Samples, [](const Sample& iFirst, const Sample& iSecond) {
           return iFirst.Slope * iSecond.Slope < 0;
         }) != _Samples.end();
}

double MovedEdgeShape::GetLength() const {
  double length = 0;
  // Chords are summed, so a bent edge comes out shorter than its curve.
  for (std::size_t i = 1; i < _Samples.size(); i++) length += (_Samples[i].Point - _Samples[i - 1].Point).Modulus();
  return length;
}

void MovedEdgeShape::StayOnFaces() {
  for (const int i : {0, 1}) {
    MovedSkin::Station end = _Skin.FindStation(_Edge, _Edge.Places[i]);
    const gp_XYZ corner = _Skin.Vertices[_Edge.Ends[i]].Now;
    // What the return to the faces takes away from a corner is kept, so that Evaluate can add it
    // and still end exactly there.
    _Misses[i] = corner - ReturnToFaces(corner, end);
  }
  _StaysOnFaces = true;
}

// Faces that touch each other all along don't tell where they cross.
gp_XYZ MovedEdgeShape::ReturnToFaces(const gp_XYZ& iPoint, MovedSkin::Station& ioStation) const {
  constexpr int rounds = 10;
  constexpr double lastStep = 1e-10;  // mm
  gp_XYZ point = iPoint;
  for (int round = 0; round < rounds; round++) {
    std::vector<StepWish> wishes;
    for (const int i : {0, 1}) {
      if (_Edge.Sides[i].Face < 0) continue;
      const MovedSheet::Foot foot = SheetOf(i).FindFoot(point, ioStation.Places[i]);
      // The rest is what the point lacks in height over the unmoved surface: at height 1.7 with a
      // way of 2 it is 0.3.
      wishes.push_back({foot.Normal, SheetOf(i).Move - foot.Normal * (point - foot.Point), 1});
    }
    // Two nearly equal normals with slightly different rests could ask for a long step sideways.
    // One wish with the mean of both replaces them: rests of 0.3 and 0.1 give 0.2.
    if (_Edge.IsSmooth && wishes.size() == 2)
      wishes = {{(wishes[0].Normal + wishes[1].Normal).Normalized(), (wishes[0].Rest + wishes[1].Rest) / 2, 1}};
    const gp_XYZ step = LeastStep(wishes);
    point += step;
    if (step.Modulus() < lastStep) break;
  }
  return point;
}

// The corners may lie beside the edge's own ends: what they miss is spread along it.
MovedSkin::Station MovedEdgeShape::Evaluate(double iParam, const MovedSkin::Station* iStart) const {
  MovedSkin::Station station = _Skin.FindStation(_Edge, iParam, iStart);
  const double ratio = (iParam - _Low) / (_High - _Low);
  station.Point += _Corrections[0] * (1 - ratio) + _Corrections[1] * ratio;
  // The point goes back to the faces after the corrections have been added, and the misses come
  // last; in another order the ends would leave the corners.
  if (_StaysOnFaces) station.Point = ReturnToFaces(station.Point, station) + _Misses[0] * (1 - ratio) + _Misses[1] * ratio;
  // Only the position along the chord is kept. The chord must have a length, which is why
  // StraightenTouching refuses edges whose two ends are the same vertex.
  if (_IsStraight) {
    const gp_XYZ start = _Skin.Vertices[_Edge.Ends[0]].Now, chord = _Skin.Vertices[_Edge.Ends[1]].Now - start;
    station.Point = start + chord * ((station.Point - start) * chord / chord.SquareModulus());
  }
  // The point has been shifted since the station was found, so its places on the faces are looked
  // up anew.
  for (const int i : {0, 1}) {
    if (_Edge.Sides[i].Face < 0) continue;
    // The start is taken from the old edge, at least a tenth away from its ends: a ratio of 0
    // starts at 0.1.
    if (SheetOf(i).IsElementary())  // a start beside the poles
      station.Places[i] = _Edge.Sides[i].At(std::clamp((iParam - _Edge.First) / (_Edge.Last - _Edge.First), 0.1, 0.9));
    SheetOf(i).FindFoot(station.Point, station.Places[i]);
  }
  return station;
}

double MovedEdgeShape::OnGuide(double iParam) const {
  // With CloseAtFirst a ratio of 0.25 goes to 0.0625 of the guide and 0.5 to 0.25, while both ends
  // stay in place. A distance that grows with the square root of the way then grows evenly with
  // the parameter, and its slope at the end stays finite. CloseAtLast mirrors this.
  const double length = _High - _Low, ratio = (iParam - _Low) / length;
  if (_Start == CloseAtFirst) return _Low + length * ratio * ratio;
  if (_Start == CloseAtLast) return _High - length * (1 - ratio) * (1 - ratio);
  return iParam;
}

MovedEdgeShape::Sample MovedEdgeShape::TakeSample(double iParam) const {
  const MovedSkin::Station here = Evaluate(OnGuide(iParam));
  // Exact comparison works because TakeSamples hands over _Low and _High unrounded.
  const bool isFirst = iParam == _Low, isEnd = isFirst || iParam == _High;
  // At the last end the step is negative, so that both neighbours lie within the range.
  const double step = 1e-4 * (_High - _Low) * (isFirst || !isEnd ? 1 : -1);
  // One-sided at the ends.
  const MovedSkin::Station near = Evaluate(OnGuide(isEnd ? iParam + step : iParam - step), &here);
  const MovedSkin::Station far = Evaluate(OnGuide(isEnd ? iParam + 2 * step : iParam + step), &here);
  // The one-sided formula is exact for parabolas: t * t at 0 with step 1 gives (4 * 1 - 0 - 4) / 2
  // = 0.
  const auto slopeOf = [&](const auto& iHere, const auto& iNear, const auto& iFar) {
    return isEnd ? (iNear * 4 - iHere * 3 - iFar) / (2 * step) : (iFar - iNear) / (2 * step);
  };
  Sample sample{iParam, here.Point, slopeOf(here.Point, near.Point, far.Point), {}, {}};
  for (const int i : {0, 1}) {
    sample.Places[i] = here.Places[i];
    sample.PlaceSlopes[i] = slopeOf(here.Places[i], near.Places[i], far.Places[i]);
  }
  return sample;
}

// Samples have to come in the order of the edge, as places are chosen next to those of the sample
// before. A jump between them would go straight into the cubics.
void MovedEdgeShape::AppendSample(double iParam) {
  Sample sample = TakeSample(iParam);
  for (const int side : {0, 1})
    if (!_Samples.empty() && _Edge.Sides[side].Face >= 0)
      sample.Places[side] = SheetOf(side).NextTo(sample.Places[side], _Samples.back().Places[side]);
  _Samples.push_back(sample);
}

void MovedEdgeShape::TakeSamples() {
  _Samples.clear();
  for (int i = 0; i < FirstPieces; i++) AppendSample(_Low + (_High - _Low) * i / FirstPieces);
  // The end is passed as it is, not computed, so that TakeSample recognizes it.
  AppendSample(_High);
  SettleEnds();
}

// Needs three samples or more. LeavePole comes last, because it replaces a coordinate of the place
// and slope that SlopeFromNext has derived from an arbitrary place.
void MovedEdgeShape::SettleEnds() {
  const std::size_t last = _Samples.size() - 1;
  if (Touches(_Samples[0])) SlopeFromNext(_Samples[0], _Samples[1], _Samples[2]);
  if (Touches(_Samples[last])) SlopeFromNext(_Samples[last], _Samples[last - 1], _Samples[last - 2]);
  LeavePole(_Samples[0], _Samples[1], _Samples[2]);
  LeavePole(_Samples[last], _Samples[last - 1], _Samples[last - 2]);
}

// At the pole of a free-form surface any parameter gives the same point: there the edge starts as it goes on.
void MovedEdgeShape::LeavePole(Sample& ioEnd, const Sample& iNext, const Sample& iSecond) const {
  for (const int side : {0, 1}) {
    if (_Edge.Sides[side].Face < 0 || SheetOf(side).IsElementary()) continue;
    const int free = SheetOf(side).FreeParameterAt(ioEnd.Places[side]);
    if (free == 0) continue;
    const gp_XY slope = (iSecond.Places[side] - iNext.Places[side]) / (iSecond.Param - iNext.Param);
    // Continues the line through the next two samples: with 0.3 at parameter 1 and 0.5 at 2, the
    // end at 0 gets 0.1 and the slope 0.2.
    ioEnd.Places[side].SetCoord(free, iNext.Places[side].Coord(free) + slope.Coord(free) * (ioEnd.Param - iNext.Param));
    ioEnd.PlaceSlopes[side].SetCoord(free, slope.Coord(free));
  }
}

// Divides the pieces that lie too far from the faces, and no others: curves of many pieces take the engine long ever after. Short
// ones only where the edge bends so tightly that they would miss the faces by much. What samples themselves miss stays.
bool MovedEdgeShape::FitPieces(bool iFitsCurve, double iMostGap) {
  // The factor 1.5 puts the limits between two halvings, where rounding can't decide. Pieces of
  // 1/64 of the range are still divided under the strict allowance, those of 1/128 only under the
  // loose one, and those of 1/1024 no more, which ends the loop.
  const double length = 1.5 * (_High - _Low), narrow = length / MostPieces, narrowest = length / MostInBends;
  for (TakeSamples();; SettleEnds()) {
    // The copy keeps the parameters on the guide. FollowCurve overwrites those in _Samples, and a
    // new sample halfway can be taken only on the guide.
    const std::vector<Sample> taken = _Samples;
    if (!iFitsCurve) FollowCurve();
    if (!IsRising()) return false;
    FitCubics(iFitsCurve);
    // The end of the last piece; the loop below adds the starts of all pieces, so that each sample
    // is measured once.
    double atSamples = MeasureGap(taken.size() - 2, 1);
    for (std::size_t i = 0; i + 1 < taken.size(); i++) atSamples = std::max(atSamples, MeasureGap(i, 0));
    // Dividing further can't mend what the samples miss, so the attempt ends early and Gap tells
    // by how much it failed.
    if (const double least = WithReserve(atSamples); least > iMostGap) {
      Gap = least;
      return false;
    }
    std::vector<char> isRough(taken.size());
    for (std::size_t i = 0; i + 1 < taken.size(); i++) {
      const double piece = taken[i + 1].Param - taken[i].Param;
      // With a tolerance of 1e-5, wide pieces may miss the faces by 1e-6 and narrow ones by 1e-4.
      isRough[i] = piece > narrowest && IsRough(i, piece > narrow ? _Skin._Moves.Tolerance / 10 : 10 * _Skin._Moves.Tolerance);
    }
    if (std::ranges::find(isRough, 1) == isRough.end()) return true;
    // Rebuilt from the copy in rising order, with one new sample in the middle of each rough
    // piece. SettleEnds then runs again, since the ends have new neighbours.
    _Samples.clear();
    for (std::size_t i = 0; i < taken.size(); i++) {
      _Samples.push_back(taken[i]);
      if (isRough[i]) AppendSample((taken[i].Param + taken[i + 1].Param) / 2);
    }
  }
}

// Whether more samples would bring a piece nearer to the faces. At the samples themselves it may miss them, as corners do.
bool MovedEdgeShape::IsRough(std::size_t iPiece, double iAllowed) const {
  constexpr double more = 1.5;
  // With 2e-6 at the worse end and 1e-6 allowed, the limit inside is 3e-6: 2.5e-6 passes, 4e-6
  // asks for a division.
  const double atEnds = std::max(MeasureGap(iPiece, 0), MeasureGap(iPiece, 1));
  return std::ranges::any_of(std::array{0.2, 0.5, 0.8},
                             [&](double iRatio) { return MeasureGap(iPiece, iRatio) > std::max(iAllowed, more * atEnds); });
}

// Two new surfaces that meet in an edge may touch each other at its end: places beside that are uncertain.
bool MovedEdgeShape::Touches(const Sample& iSample) const {
  return std::ranges::all_of(_Edge.Sides,
                             [&](const MovedSide& iSide) { return iSide.Face >= 0 && _Skin.Faces[iSide.Face].IsReplaced; }) &&
         IsSmoothAt(iSample, 0.01);
}
bool MovedEdgeShape::IsSmoothAt(const Sample& iSample, double iAngle) const {
  // An edge marked as smooth answers false, too, so neither the slopes at its ends nor its way are
  // replaced on this ground.
  if (_Edge.IsSmooth || _Edge.Sides[0].Face < 0 || _Edge.Sides[1].Face < 0) return false;
  // For small angles the difference of two unit normals is about the angle in radians; 0.01 is a
  // little over half a degree.
  return (SheetOf(0).Normal(iSample.Places[0]) - SheetOf(1).Normal(iSample.Places[1])).Modulus() < iAngle;
}

// Surfaces that touch all along the edge tell only roughly where: samples stray to both sides. Where the way from corner to
// corner lies as well on both, it is meant. At a corner a free-form surface may bend away.
bool MovedEdgeShape::StraightenTouching() {
  constexpr double touching = 0.1;
  if (_Edge.Ends[0] == _Edge.Ends[1] ||
      !std::all_of(_Samples.begin() + 1, _Samples.end() - 1, [&](const Sample& iOne) { return IsSmoothAt(iOne, touching); }))
    return false;
  const std::vector<Sample> strayed = _Samples;
  // Evaluate reads this flag, so it has to be set before the samples are taken.
  _IsStraight = true;
  TakeSamples();
  // The allowance grows to the largest miss at the ends: if a corner already lies 4e-6 off a face,
  // the samples between may do so as well.
  double gap = 0, allowed = _Skin._Moves.Tolerance / 10;
  for (const Sample& sample : _Samples) {
    const bool isEnd = &sample == &_Samples.front() || &sample == &_Samples.back();
    for (const int side : {0, 1}) {
      const MovedSheet& sheet = SheetOf(side);
      const gp_XY place = sample.Places[side];
      const double away = (sheet.Value(place) + sheet.Normal(place) * sheet.Move - sample.Point).Modulus();
      (isEnd ? allowed : gap) = std::max(isEnd ? allowed : gap, away);
    }
  }
  if (gap <= allowed) return true;
  // Flag and samples go back together, so that later fits see the edge as it was.
  _IsStraight = false;
  _Samples = strayed;
  return false;
}

void MovedEdgeShape::SlopeFromNext(Sample& ioEnd, const Sample& iNext, const Sample& iSecond) {
  const double near = iNext.Param - ioEnd.Param, far = iSecond.Param - ioEnd.Param;
  const auto slopeOf = [&](const auto& iEnd, const auto& iAtNext, const auto& iAtSecond) {
    // The slope at the end of a parabola through three samples, also where near and far are
    // negative. For t * t with near 1 and far 3 it is (1 * 3 - 9 / 3) / 2 = 0.
    return ((iAtNext - iEnd) * (far / near) - (iAtSecond - iEnd) * (near / far)) / (far - near);
  };
  ioEnd.Slope = slopeOf(ioEnd.Point, iNext.Point, iSecond.Point);
  for (const int side : {0, 1}) ioEnd.PlaceSlopes[side] = slopeOf(ioEnd.Places[side], iNext.Places[side], iSecond.Places[side]);
}

bool MovedEdgeShape::IsRising() const {
  // Equal parameters fail as well: a piece without length can't carry a cubic.
  return std::ranges::adjacent_find(_Samples, [](const Sample& iFirst, const Sample& iSecond) {
           return iFirst.Param >= iSecond.Param;
         }) == _Samples.end();
}

bool MovedEdgeShape::FitLine() {
  const gp_XYZ start = _Samples.front().Point, chord = _Samples.back().Point - start;
  const double length = chord.Modulus();
  // An edge that closes on itself has no direction.
  if (length == 0) return false;
  const gp_XYZ direction = chord / length;
  for (const Sample& sample : _Samples)
    if (((sample.Point - start) ^ direction).Modulus() >= ExactDistance) return false;
  Curve = new Geom_Line(gp_Pnt(start), gp_Dir(direction));
  // Parameters become lengths from the start, so the range is 0 to the length of the chord.
  for (Sample& sample : _Samples) sample.Param = (sample.Point - start) * direction;
  return true;
}

bool MovedEdgeShape::FitCircle() {
  const gp_XYZ start = _Samples.front().Point, middle = _Samples[_Samples.size() / 2].Point, end = _Samples.back().Point;
  // Compares the middle's distance from the chord with ExactDistance, multiplied out to avoid a
  // division. An edge that ends where it starts leaves here, too, since both sides are zero.
  if (((middle - start) ^ (end - start)).Modulus() <= ExactDistance * (end - start).Modulus()) return false;  // they make a line
  const gce_MakeCirc maker{gp_Pnt(start), gp_Pnt(middle), gp_Pnt(end)};
  if (!maker.IsDone() || maker.Value().Radius() >= 1e3 * (end - start).Modulus()) return false;
  gp_Dir axis = maker.Value().Axis().Direction();
  const gp_XYZ centre = maker.Value().Location().XYZ();
  // Turns the axis so that angles grow from the first sample to the second; otherwise IsRising
  // would refuse the edge.
  if (((start - centre) ^ (_Samples[1].Point - centre)) * axis.XYZ() < 0) axis.Reverse();
  const gp_Circ circle(gp_Ax2(gp_Pnt(centre), axis, gp_Dir(start - centre)), maker.Value().Radius());
  for (const Sample& sample : _Samples)
    if (circle.Distance(gp_Pnt(sample.Point)) >= ExactDistance) return false;
  Curve = new Geom_Circle(circle);
  for (Sample& sample : _Samples) sample.Param = ElCLib::Parameter(circle, gp_Pnt(sample.Point));
  // The circle's angles begin at the first sample, but rounding could give it nearly a full turn
  // instead of 0.
  _Samples.front().Param = 0;
  return true;
}

// A line in the parameters, where the samples lie on one and its points on the surface.
void MovedEdgeShape::FitStraight(int iSide) {
  const Sample &start = _Samples.front(), &end = _Samples.back();
  const gp_XY slope = (end.Places[iSide] - start.Places[iSide]) / (end.Param - start.Param);
  for (const Sample& sample : _Samples)
    if ((sample.Places[iSide] - start.Places[iSide] - slope * (sample.Param - start.Param)).Modulus() > 1e-8) return;
  // A Geom2d_Line advances by one per unit of parameter, so it serves only where the slope has
  // length one. Otherwise LineBetween gets the range as well.
  if (std::abs(slope.Modulus() - 1) < 1e-9) {
    const gp_Dir2d direction(slope);
    OnFaces[iSide] = new Geom2d_Line(gp_Pnt2d(start.Places[iSide] - direction.XY() * start.Param), direction);
  } else {
    OnFaces[iSide] = LineBetween(start.Places[iSide], end.Places[iSide], start.Param, end.Param);
  }
  // The corners' corrections pull the curve off the faces by themselves, which is not the fault of
  // the straight line.
  const double allowed = _Skin._Moves.Tolerance / 10 + _Corrections[0].Modulus() + _Corrections[1].Modulus();
  // Uneven ratios look between the samples. One miss drops the line, and Run turns to FitPieces
  // for it.
  for (const double ratio : {0.09, 0.23, 0.41, 0.68, 0.87})
    if (DistanceTo(iSide, start.Param + ratio * (end.Param - start.Param), start.Places[iSide]) > allowed)
      return OnFaces[iSide].Nullify();
}

// New samples get the parameters of the line or circle.
void MovedEdgeShape::FollowCurve() {
  const Handle(Geom_Circle) circle = Handle(Geom_Circle)::DownCast(Curve);
  const Handle(Geom_Line) line = Handle(Geom_Line)::DownCast(Curve);
  for (std::size_t i = 0; i < _Samples.size(); i++) {
    Sample& sample = _Samples[i];
    const gp_Pnt point(sample.Point);
    // The first sample on a circle is set to 0 for the same reason as in FitCircle.
    sample.Param = !line.IsNull() ? ElCLib::Parameter(line->Lin(), point) : i == 0 ? 0 : ElCLib::Parameter(circle->Circ(), point);
    const gp_XYZ tangent = Curve->DN(sample.Param, 1).XYZ();
    // Slopes were taken per unit of the guide. If the curve's parameter advances by 2 per unit and
    // a place by 6, the place's slope along the curve is 3.
    const double speed = sample.Slope * tangent / tangent.SquareModulus();
    for (gp_XY& slope : sample.PlaceSlopes) slope /= speed;
  }
}

void MovedEdgeShape::FitCubics(bool iFitsCurve) {
  // Curve and parameter curves share the samples' parameters; DistanceTo depends on that when it
  // compares them at one parameter.
  if (iFitsCurve)
    Curve = MakeCubic<Geom_BSplineCurve, TColgp_Array1OfPnt>(
        _Samples, [](const Sample& iSample) { return iSample.Point; }, [](const Sample& iSample) { return iSample.Slope; });
  for (const int side : {0, 1})
    if (!_IsFlat[side])
      OnFaces[side] = MakeCubic<Geom2d_BSplineCurve, TColgp_Array1OfPnt2d>(
          _Samples, [&](const Sample& iSample) { return iSample.Places[side]; },
          [&](const Sample& iSample) { return iSample.PlaceSlopes[side]; });
}

// Between the curve and the moved surface: at the same parameter, on planes at the foot.
double MovedEdgeShape::DistanceTo(int iSide, double iParam, const gp_XY& iStart) const {
  // The side must have a face, although one without counts as flat: callers check that first.
  const MovedSheet& sheet = SheetOf(iSide);
  const gp_XYZ point = Curve->Value(iParam).XYZ();
  if (!_IsFlat[iSide]) {
    const gp_XY place = OnFaces[iSide]->Value(iParam).XY();
    return (sheet.Value(place) + sheet.Normal(place) * sheet.Move - point).Modulus();
  }
  gp_XY place = iStart;
  const MovedSheet::Foot foot = sheet.FindFoot(point, place);
  return std::abs((point - foot.Point) * foot.Normal - sheet.Move);
}

double MovedEdgeShape::MeasureGap(std::size_t iPiece, double iRatio) const {
  double gap = 0;
  for (const int side : {0, 1})
    if (_Edge.Sides[side].Face >= 0) {
      // Ratio 0 is the piece's own sample and 1 the next one, so the last sample begins no piece.
      const double param = _Samples[iPiece].Param + iRatio * (_Samples[iPiece + 1].Param - _Samples[iPiece].Param);
      gap = std::max(gap, DistanceTo(side, param, _Samples[iPiece].Places[side]));
    }
  return gap;
}

double MovedEdgeShape::MeasureGap() const {
  double gap = 0;
  for (std::size_t i = 0; i + 1 < _Samples.size(); i++)
    for (const double ratio : {0., 0.2, 0.5, 0.8, 1.}) gap = std::max(gap, MeasureGap(i, ratio));
  return gap;
}

double MovedEdgeShape::GetTolerance() const {
  constexpr double wide = 1e-3, slack = 1.05;
  constexpr int steps = 20;
  // Small gaps keep their coarse reserve, which spares the close measuring.
  if (Gap < wide) return Gap;
  double gap = 0;
  for (std::size_t i = 0; i + 1 < _Samples.size(); i++)
    for (int step = 0; step <= steps; step++) gap = std::max(gap, MeasureGap(i, static_cast<double>(step) / steps));
  // With 21 places per piece a reserve of 5 % replaces the doubling: a sampled 0.01 gives about
  // 0.0105 instead of 0.02. The result never exceeds Gap.
  return std::min(Gap, slack * gap + LeastGap);
}
