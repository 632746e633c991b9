/*
 * Finds the conic arc that answers a set of points and tangents and makes a curve of it. Each
 * definition sets up the frame through Begin, then leaves two pairs of lines and the points to
 * pass through; Run mixes the pairs, derives the arc's middle pole and picks a spline or an
 * ellipse. A definition has to come before Run, and the tolerance before a definition with a
 * parameter, which already uses it.
 */
#include "curves/ZorPConicsComputation.h"

#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Ellipse.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <cmath>
#include <gp_Elips2d.hxx>

#include "engine/ZorEngineAccess.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr double NearlyZero = 1e-9;    // in the frame, where the definition is about 1 wide
constexpr double LargestWeight = 1e6;  // beyond, the arc is two straight lines for all purposes
// Arcs of ellipses with a smaller weight of the middle pole turn so far that a quadratic's parameters would bunch at their ends.
constexpr double SmallestWeight = 0.5;
constexpr double LargestEllipseWeight = 1 - 1e-6;  // beyond, all of the ellipse is too large for a model

gp_Pnt2d ToPoint(const ZorMathPoint2D& iPoint) { return {iPoint.X, iPoint.Y}; }

}  // namespace

ZorPConicsComputation::ZorPConicsComputation(ZorGeoFactory* iFactory, ZorSurface* iSurface)
    : _Factory(iFactory), _Surface(iSurface), _Tolerance(iFactory->GetResolution()) {}

// The frame lies round the points, the first and last of which are the arc's ends.
void ZorPConicsComputation::Begin(const Point* iPoints, std::size_t iCount) {
  _Origin = iPoints[0];
  // The greatest distance becomes the unit, so the thresholds in the frame hold for a definition
  // of any size. Each point is compared with all the others, not just its neighbours, and the
  // negated test refuses NaN as well.
  _Size = 0;
  for (std::size_t i = 0; i < iCount; i++)
    for (std::size_t j = 0; j < i; j++) {
      const double distance = iPoints[i].DistanceTo(iPoints[j]);
      if (!(distance > _Factory->GetResolution())) ZorRaise(ZorErrors::TopOpIntInvalidInput);
      _Size = std::max(_Size, distance);
    }
  _Start = Normalise(iPoints[0]);
  _End = Normalise(iPoints[iCount - 1]);
  _IsStraight = false;
}

// Points get 1 as third coordinate, tangent directions 0. The cross product of two such triples is
// the line through them, that of two lines is their meeting point, and a line times a point is 0
// when the point lies on it.
ZorMathVector ZorPConicsComputation::Normalise(const Point& iPoint) const {
  const ZorMathVector2D offset = (iPoint - _Origin) / _Size;
  return {offset.X, offset.Y, 1};
}

void ZorPConicsComputation::SetPConicsDefinition(const std::array<Point, 2>& iEnds,
                                                 const std::array<ZorMathDirection2D, 2>& iTangents, const Point& iPassing) {
  const Point points[] = {iEnds[0], iPassing, iEnds[1]};
  Begin(points, 3);
  const Triple chord = _Start ^ _End;
  // The tangents form one pair and the chord taken twice the other, so a mixture of both touches
  // the tangents at the ends.
  _Pairs[0] = {_Start ^ Triple(iTangents[0].X, iTangents[0].Y, 0), _End ^ Triple(iTangents[1].X, iTangents[1].Y, 0)};
  _Pairs[1] = {chord, chord};
  _Passing = {Normalise(iPassing)};
}

void ZorPConicsComputation::SetPConicsDefinition(const std::array<Point, 3>& iPoints, double iParameter) {
  // The passing point divides the way from the chord's middle to the meeting point. A parameter p
  // leads to the middle weight p / (1 - p): 0.5 gives 1, a parabola, and 0.75 gives 3.
  const Point middle = iPoints[0] + (iPoints[2] - iPoints[0]) / 2;
  const ZorMathVector2D rise = (iPoints[1] - middle) * iParameter;
  Begin(iPoints.data(), 3);
  _IsStraight = rise.Norm() <= _Tolerance;
  SetTangentLines(iPoints[1], middle + rise);
}

void ZorPConicsComputation::SetPConicsDefinition(const std::array<Point, 3>& iPoints, const Point& iPassing) {
  const Point points[] = {iPoints[0], iPoints[1], iPassing, iPoints[2]};
  Begin(points, 4);
  SetTangentLines(iPoints[1], iPassing);
}

void ZorPConicsComputation::SetTangentLines(const Point& iMeeting, const Point& iPassing) {
  const Triple meeting = Normalise(iMeeting), chord = _Start ^ _End;
  _Pairs[0] = {_Start ^ meeting, meeting ^ _End};
  _Pairs[1] = {chord, chord};
  _Passing = {Normalise(iPassing)};
}

void ZorPConicsComputation::SetPConicsDefinition(const std::array<Point, 5>& iPoints) {
  Begin(iPoints.data(), iPoints.size());
  const Triple second = Normalise(iPoints[1]), third = Normalise(iPoints[2]), fourth = Normalise(iPoints[3]);
  // Both pairs vanish at the start, the second point, the fourth and the end, so a mixture goes
  // through these four whatever its shares; the third point settles the shares.
  _Pairs[0] = {_Start ^ second, fourth ^ _End};
  _Pairs[1] = {_Start ^ fourth, second ^ _End};
  _Passing = {third, second, fourth};
}

void ZorPConicsComputation::SetPConicsDefinition(const std::array<Point, 4>& iPoints, const ZorMathDirection2D& iTangent,
                                                 int iPosition) {
  Begin(iPoints.data(), iPoints.size());
  const int free = iPosition == 1 ? 2 : 1;  // an inner point without tangent
  const Triple touching = Normalise(iPoints[static_cast<std::size_t>(iPosition)]);
  std::vector<Triple> others;
  for (int i = 0; i < 4; i++)
    if (i != iPosition && i != free) others.push_back(Normalise(iPoints[static_cast<std::size_t>(i)]));
  _Pairs[0] = {touching ^ Triple(iTangent.X, iTangent.Y, 0), others[0] ^ others[1]};
  _Pairs[1] = {touching ^ others[0], touching ^ others[1]};
  _Passing = {Normalise(iPoints[static_cast<std::size_t>(free)]), Normalise(iPoints[static_cast<std::size_t>(3 - free)])};
}

// The arc is (1-t)^2 S + 2 t (1-t) B + t^2 E in homogeneous coordinates, where the middle pole B lies on the tangents at both
// ends and its third coordinate is its weight. With one point of the arc the length and sign of B follow.
int ZorPConicsComputation::Run() {
  _Result = nullptr;
  if (_IsStraight) {
    const Point end = _Origin + ZorMathVector2D(_End.X, _End.Y) * _Size;
    _Result = _Factory->CreatePLine(_Surface, {_Origin.X, _Origin.Y}, {end.X, end.Y});
    return 0;
  }
  const auto evaluate = [](const LinePair& pair, const Triple& point) { return (pair.First * point) * (pair.Second * point); };
  // With each pair weighed by the other's value at the passing point, and one sign turned, the
  // mixture is 0 there.
  const double shares[] = {evaluate(_Pairs[1], _Passing[0]), -evaluate(_Pairs[0], _Passing[0])};
  const auto findTangent = [&](const Triple& point) {
    Triple line;
    for (const int i : {0, 1})
      line += (_Pairs[i].Second * (_Pairs[i].First * point) + _Pairs[i].First * (_Pairs[i].Second * point)) * shares[i];
    return line;
  };
  const Triple startTangent = findTangent(_Start), endTangent = findTangent(_End);
  if (startTangent.Norm() < NearlyZero * NearlyZero || endTangent.Norm() < NearlyZero * NearlyZero) return 1;
  const Triple meeting = ZorMathDirection(startTangent) ^ ZorMathDirection(endTangent);
  // This is 0 when the tangents meet on the chord. Parallel tangents pass: their meeting point has
  // 0 as third coordinate, which leads to weight 0, half an ellipse.
  const double volume = _Start * (meeting ^ _End);
  if (std::abs(volume) < NearlyZero) return 1;

  Triple middlePole;
  for (const Triple& point : _Passing) {
    // The point as a sum of start, meeting point and end. As the ends' shares go with (1-t)^2 and
    // t^2, twice the root of their product stands for 2 t (1-t), and dividing by it gives the pole
    // its length.
    const double start = point * (meeting ^ _End) / volume, middle = _Start * (point ^ _End) / volume,
                 end = _Start * (meeting ^ point) / volume;
    if (start < NearlyZero || end < NearlyZero) return 1;
    if (&point == &_Passing.front()) middlePole = meeting * (middle / (2 * std::sqrt(start * end)));
    if ((meeting * middle) * middlePole <= 0) return 1;  // on the other arc
  }
  if (middlePole.Z <= NearlyZero - 1 || middlePole.Z > LargestWeight) return 1;  // through infinity, or hardly round

  // Out of the frame.
  middlePole = {middlePole.X * _Size + _Origin.X * middlePole.Z, middlePole.Y * _Size + _Origin.Y * middlePole.Z, middlePole.Z};
  const Point end = _Origin + ZorMathVector2D(_End.X, _End.Y) * _Size;
  CallEngine("conic", [&] {
    const bool isEllipse = middlePole.Z < SmallestWeight || (!_IsLimited && middlePole.Z < LargestEllipseWeight);
    _Result = isEllipse ? MakeEllipse(end, middlePole) : MakeArc(end, middlePole);
  });
  return 0;
}

ZorPCurve* ZorPConicsComputation::MakeArc(const Point& iEnd, const Triple& iMiddlePole) {
  double weight = iMiddlePole.Z;
  const Point pole(iMiddlePole.X / weight, iMiddlePole.Y / weight);
  const double height = pole.DistanceTo(_Origin + (iEnd - _Origin) / 2);
  // The arc's top lies weight / (1 + weight) of the way from the chord's middle to the pole. With
  // weight 1.5 and a height of 10 it is 6 up, 1 above the parabola's.
  if (_ParabolaFirst && std::abs(weight / (1 + weight) - 0.5) * height <= _Tolerance) weight = 1;
  TColgp_Array1OfPnt2d poles(1, 3);
  TColStd_Array1OfReal weights(1, 3), knots(1, 2);
  TColStd_Array1OfInteger multiplicities(1, 2);
  poles(1) = ToPoint(_Origin);
  poles(2) = ToPoint(pole);
  poles(3) = ToPoint(iEnd);
  weights.Init(1);
  weights(2) = weight;
  knots(1) = 0;
  knots(2) = 1;
  multiplicities.Init(3);
  return _Factory->CreateEnginePCurve(MakeEngineRef(new Geom2d_BSplineCurve(poles, weights, knots, multiplicities, 2)), _Surface,
                                      {0, 1});
}

// Two conjugate radii, to the arc's top and along the chord, span the ellipse; turned by the right angle they are its axes.
ZorPCurve* ZorPConicsComputation::MakeEllipse(const Point& iEnd, const Triple& iMiddlePole) {
  const double weight = iMiddlePole.Z, half = std::acos(weight);
  const ZorMathVector2D pole(iMiddlePole.X, iMiddlePole.Y), start(_Origin.X, _Origin.Y), end(iEnd.X, iEnd.Y);
  // Ends (-1, 0) and (1, 0) with the middle pole (0, 1) of weight 0 give the centre (0, 0), up (0,
  // 1) and along (1, 0), a half circle.
  const ZorMathVector2D centre = ((start + end) / 2 - pole * weight) / (1 - weight * weight);
  const ZorMathVector2D up = (start + pole * 2 + end) / (2 * (1 + weight)) - centre, along = (end - start) / (2 * std::sin(half));
  // Seen from the centre, the arc is up * cos(a) + along * sin(a), from a = -half to half. The
  // turn is the a of the longest radius, so major comes out no shorter than minor, as the engine's
  // ellipse demands.
  const double turn = std::atan2(2 * (up * along), up.SquareNorm() - along.SquareNorm()) / 2;
  const ZorMathVector2D major = up * std::cos(turn) + along * std::sin(turn),
                        minor = along * std::cos(turn) - up * std::sin(turn);
  const gp_Ax22d axes(gp_Pnt2d(centre.X, centre.Y), gp_Dir2d(major.X, major.Y), (up ^ along) > 0);
  // The ellipse's parameter counts from the major axis, so the turn is taken off the start's
  // angle. The result lies above -3/2 pi, so adding one full turn is enough.
  double low = -half - turn;
  if (low < 0) low += Zor2PI;
  return _Factory->CreateEnginePCurve(MakeEngineRef(new Geom2d_Ellipse(gp_Elips2d(axes, major.Norm(), minor.Norm()))), _Surface,
                                      {low, low + (_IsLimited ? 2 * half : Zor2PI)});
}
