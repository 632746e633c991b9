/*
 * Places a ball in touch with two or three faces of a net, derives everything else from the
 * contacts, and tells where a contact leaves its face. Solve moves guessed contacts by Newton
 * steps until the offset points meet, then hands the evaluated points to Complete, which fills in
 * way, growth, centre and contact speeds and sets Fit. Between and Touch both go down that path,
 * while FindTip builds its station by hand and takes only CompleteContacts from it. The result is
 * carried in the BallStation, whose Along and Growth are read as input before they are
 * overwritten. So a station needs near contacts, a radius and, for a given sense, a way before it
 * is solved.
 */
#include "round/BallRoller.h"

#include <algorithm>
#include <cmath>

#include "round/BallSystem.h"
#include "round/GrownWalls.h"
#include "round/LongerWalls.h"

// Only first derivatives by the length change sign. Swell is a second derivative and keeps its
// sign, as do the places, the normals and Room.
void BallStation::Reverse() {
  Along.Reverse();
  Growth = -Growth;
  for (int i = 0; i < 3; ++i) {
    Way[i].Reverse();
    Turn[i].Reverse();
    Speed[i].Reverse();
  }
}

// The first station lies at length 0 whatever step is given, so the step counts only from the
// second on.
void BallPatch::Append(const BallStation& iStation, double iStep) {
  Length.push_back(Length.empty() ? 0 : Length.back() + iStep);
  Stations.push_back(iStation);
}

double BallStep(const BallStation& iFrom, const BallStation& iTo) {
  // Half the angle between the two ways is half the arc's angle, so the arc is chord * h / sin h.
  // A quarter circle of radius 1 has chord 1.4142 and h 0.7854, which gives 1.5708. Below 1e-4
  // both lengths agree to about 2e-9 of themselves, and the chord avoids 0 / 0.
  const double chord = (iTo.Centre - iFrom.Centre).Magnitude(), turn = iFrom.Along.Angle(iTo.Along) / 2;
  return turn < 1e-4 ? chord : chord * turn / std::sin(turn);
}

// The station's contacts and radius are the first guess. With two contacts the radius stays as
// given, with three it is solved for and changes.
bool BallRoller::Touch(BallStation& ioStation, const gp_Vec& iAt, const gp_Vec& iNormal) const {
  return _Contacts == 2 ? Solve<2>(ioStation, iAt, iNormal, nullptr) : Solve<3>(ioStation, iAt, iNormal, nullptr);
}

// The border takes the place of the plane, so point and normal are passed empty and Solve doesn't
// read them.
bool BallRoller::TouchOnBorder(BallStation& ioStation, int iContact, int iBorder, double& ioParam) const {
  OnEdge edge{iContact, iBorder, ioParam};
  return _Contacts == 2 ? Solve<2>(ioStation, {}, {}, &edge) : Solve<3>(ioStation, {}, {}, &edge);
}

// Newton: the offset points of all contacts agree, and lie in the plane, unless a contact is held on a border.
template <int Contacts>
bool BallRoller::Solve(BallStation& ioStation, const gp_Vec& iAt, const gp_Vec& iNormal, OnEdge* ioEdge) const {
  constexpr int mostTurns = 25;
  // Set before anything can fail, so that every early return leaves a station that isn't good.
  ioStation.Fit = BallFit::Lost;
  // The radius at the start stays the measure for tolerances and step limits, even while three
  // contacts change the radius itself.
  const double size = ioStation.Radius;
  if (!(size > 0)) return false;  // a guess ahead of a ball that shrinks
  for (int turn = 0; turn < mostTurns; ++turn) {
    SurfacePoint points[3];
    gp_Vec2d alongEdge;
    // The held contact is placed anew from the border's parameter at each turn; its own Params are
    // only a result here.
    if (ioEdge) _Net.GetBorder(ioEdge->Border).Curve->D1(ioEdge->Param, ioStation.On[ioEdge->Contact].Params, alongEdge);
    for (int i = 0; i < Contacts; ++i) points[i] = _Net.Evaluate(ioStation.On[i].Face, ioStation.On[i].Params);
    BallSystem<Contacts> system;
    if (!system.Fill(points, ioStation.Radius, _Sign, ioEdge ? ioEdge->Contact : -1, alongEdge)) return false;
    double beside = 0;
    if (ioEdge) {
      // The last row, elsewhere the plane's, pins the unknown that the held contact doesn't use,
      // which keeps the system square.
      system.Rows[system.Last][2 * ioEdge->Contact + 1] = 1;  // there is no second parameter
    } else {
      beside = ((system.Centre[0] + system.Centre[1]) * 0.5 - iAt) * iNormal;
      system.FillAlong(iNormal, -beside);
    }
    // Tested before the step, so the points still belong to the contacts and Complete can use them
    // without evaluating again. For a radius of 5 the limit is 5.1e-9.
    if (system.Gap + std::abs(beside) < 1e-9 * size + 1e-10) {
      // iNormal may be the station's own Along, as Between passes it. Complete overwrites that, so
      // the plane must not be used after this call.
      Complete(ioStation, points);
      // A solved place can still be Flat or Tight; then the answer is false and Fit tells which.
      return ioStation.IsGood();
    }
    double step[system.Size];
    if (!SolveSmallSystem(system.Rows, step)) return false;
    double longest = 0;
    for (const double each : step) longest = std::max(longest, std::abs(each));
    // Written as a negation so that a step that is not a number fails too.
    if (!(longest < 1e6 * size)) return false;
    // No unknown moves by more than four radii in one turn, and the direction of the step is kept.
    // With size 2 and a longest step of 40 the share is 8 / 40 = 0.2. The tiny addend avoids a
    // division by zero.
    const double share = std::min(1.0, 4 * size / (longest + 1e-300));
    for (int i = 0; i < Contacts; ++i) {
      const double u = share * step[2 * i] / system.Scale[2 * i], v = share * step[2 * i + 1] / system.Scale[2 * i + 1];
      if (ioEdge && ioEdge->Contact == i)
        ioEdge->Param += u;
      else
        ioStation.On[i].Params.Translate(gp_Vec2d(u, v));
    }
    if constexpr (Contacts == 3) {
      ioStation.Radius += share * step[6];
      // A ball that shrinks below a thousandth of its first radius is given up before the offsets
      // lose their meaning.
      if (!(ioStation.Radius > 1e-3 * size)) return false;
    }
  }
  return false;
}

// For contacts that were set without Solve: it evaluates the faces at their parameters first.
void BallRoller::Complete(BallStation& ioStation) const {
  SurfacePoint points[3];
  for (int i = 0; i < _Contacts; ++i) points[i] = _Net.Evaluate(ioStation.On[i].Face, ioStation.On[i].Params);
  Complete(ioStation, points);
}

void BallRoller::Complete(BallStation& ioStation, const SurfacePoint (&iPoints)[3]) const {
  ioStation.Fit = BallFit::Lost;
  ioStation.Room = 1;
  const double offset = _Sign * ioStation.Radius;
  for (int i = 0; i < _Contacts; ++i)
    if (!iPoints[i].IsGood) return;
  // The consumed face lies between the walls, which may be parallel.
  const int other = _Contacts - 1;
  const gp_Vec across = iPoints[0].Normal ^ iPoints[other].Normal;
  // The length of the product is the sine of the angle between the normals, so normals that point
  // against each other count as Flat as well as equal ones.
  if (across.Magnitude() < SmoothAngle || (_Contacts == 3 && (iPoints[1].Normal ^ iPoints[2].Normal).Magnitude() < SmoothAngle)) {
    ioStation.Fit = BallFit::Flat;
    return;
  }
  gp_Vec along = across.Normalized();
  // The product's sense depends on the order of the contacts. A way already in the station decides
  // it, so that neighbours along a strip don't flip; with a zero way the product's own sense
  // stays.
  if (ioStation.Along.SquareMagnitude() > 0 && along * ioStation.Along < 0) along.Reverse();
  double growth = 0;
  if (_Contacts == 3) {
    BallSystem<3> system;
    double step[system.Size];
    if (!system.Fill(iPoints, ioStation.Radius, _Sign)) return;
    // The same matrix now gives derivatives: the right sides become 0, so the contacts stay
    // together, and the plane moves on at speed 1.
    for (auto& row : system.Rows) row[system.Size] = 0;
    system.FillAlong(along, 1);
    if (!SolveSmallSystem(system.Rows, step)) return;
    // The centre's speed, from the first contact's offset surface and its growing radius. Dividing
    // by its length below turns the growth into one by the length that the centre runs.
    const gp_Vec way = system.U[0] * step[0] + system.V[0] * step[1] + system.Normal[0] * step[6];
    along = way.Normalized();
    growth = step[6] / way.Magnitude();
  } else if (ioStation.Growth != 0) {
    // The centre leaves each face as fast as the ball grows.
    growth = ioStation.Growth;
    // The part along the sum of the normals makes the way leave both faces at the rate of growth;
    // its square is 2 * growth² / sum, and the rest of the unit length is left for the edge's
    // direction. For square walls sum is 1: a growth of 0.5 leaves 0.5, so 0.7071 along the edge.
    // From a growth of 0.7071 on nothing is left and the ball can't roll.
    const double sum = 1 + iPoints[0].Normal * iPoints[1].Normal, rest = 1 - 2 * growth * growth / sum;
    if (!(rest > 0)) {
      ioStation.Fit = BallFit::Tight;
      return;
    }
    along = (iPoints[0].Normal + iPoints[1].Normal) * (_Sign * growth / sum) + along * std::sqrt(rest);
  }
  ioStation.Along = along;
  ioStation.Growth = growth;
  ioStation.Centre = (iPoints[0].Point + iPoints[1].Point + (iPoints[0].Normal + iPoints[1].Normal) * offset) * 0.5;
  // Along must be set before this call, since the contacts' speeds are worked out from it.
  if (!CompleteContacts(ioStation, iPoints)) {
    ioStation.Fit = BallFit::Tight;
    return;
  }
  // Between the contacts too each point of the strip must move on with the ball, or the strip folds: where the centre's way bends
  // towards a point, by no more than the radius.
  if (_Contacts == 2) {
    const gp_Vec &first = ioStation.Normal[0], &second = ioStation.Normal[1];
    // How far each contact falls behind the centre, which runs at speed 1.
    const double bend[2] = {1 - ioStation.Speed[0] * along, 1 - ioStation.Speed[1] * along}, cosine = first * second;
    const double share[2] = {bend[0] - bend[1] * cosine, bend[1] - bend[0] * cosine};
    // Both shares are positive only if the slowest point lies between the contacts; otherwise it
    // is a contact, which CompleteContacts has tested.
    if (share[0] > 0 && share[1] > 0) {
      // The greatest lag on the arc. With square normals and lags of 0.6 and 0.8 it is 1: that
      // point stands still and the ball is Tight, although both contacts move on.
      const double most = std::sqrt((share[0] * bend[0] + share[1] * bend[1]) / (1 - cosine * cosine));
      ioStation.Room = std::min(ioStation.Room, 1 - most);
      if (!(most < 0.99)) {
        ioStation.Fit = BallFit::Tight;
        return;
      }
    }
  }
  ioStation.Fit = BallFit::Good;
}

// False where a face is rounder than the ball.
bool BallRoller::CompleteContacts(BallStation& ioStation, const SurfacePoint (&iPoints)[3]) const {
  const double offset = _Sign * ioStation.Radius;
  const gp_Vec& along = ioStation.Along;
  for (int i = 0; i < _Contacts; ++i) {
    const SurfacePoint& at = iPoints[i];
    // The offset map in the tangent plane: it must keep every direction's sense.
    const gp_Vec u = at.U + at.NormalU * offset, v = at.V + at.NormalV * offset;
    // U and V need be neither square nor of unit length, so their products e, f and g are needed
    // to get the true determinant and trace.
    const double e = at.U * at.U, f = at.U * at.V, g = at.V * at.V, area = e * g - f * f;
    const double uu = at.U * u, vu = at.V * u, uv = at.U * v, vv = at.V * v;
    const double determinant = (uu * vv - vu * uv) / area, trace = (g * uu - f * vu - f * uv + e * vv) / area;
    // The determinant alone would pass a map that turns both directions round. A ball of radius 4
    // in a hollow sphere of radius 2 has factors -1 and -1: determinant 1, but trace -2.
    if (!(determinant > 1e-4) || !(trace > 0)) return false;
    // In a hollow cylinder of radius 10 a ball of radius 4 has the factors 1 and 0.6, so Room
    // becomes 0.6. The least over all contacts is kept.
    ioStation.Room = std::min(ioStation.Room, determinant / std::max(1.0, trace / 2));
    // The centre moves by the offset map of the contact's way, and along the normal as the ball grows.
    const double alongU = at.U * along, alongV = at.V * along, scale = determinant * area;
    // Cramer's rule for the two parameters' speeds. The products with U and V drop what runs along
    // the normal, so growth needs no term here.
    ioStation.Way[i] = gp_Vec2d((alongU * vv - alongV * uv) / scale, (uu * alongV - vu * alongU) / scale);
    ioStation.Normal[i] = at.Normal * _Sign;
    ioStation.Turn[i] = (at.NormalU * ioStation.Way[i].X() + at.NormalV * ioStation.Way[i].Y()) * _Sign;
    ioStation.Point[i] = at.Point;
    ioStation.Speed[i] = at.U * ioStation.Way[i].X() + at.V * ioStation.Way[i].Y();
  }
  return true;
}

// At an end of the edge between the faces, ahead and no farther than the strip's narrowing lets expect.
BallStation BallRoller::FindTip(const BallStation& iLast) const {
  constexpr double noAngle = 1e-3;
  const double narrowing = (iLast.Normal[0] - iLast.Normal[1]) * (iLast.Turn[1] - iLast.Turn[0]);
  // The gap between the normals divided by its rate of shrinking is the length left until they
  // agree; three times that is allowed. A gap of 0.1 that shrinks by 0.02 per length gives 5, so a
  // reach of 15.
  const double reach = 3 * (iLast.Normal[0] - iLast.Normal[1]).SquareMagnitude() / narrowing;
  BallStation best;
  if (!(narrowing > 0)) return best;
  double nearest = reach;
  for (const int index : _Net.GetFace(iLast.On[0].Face).Borders) {
    const FaceBorder& border = _Net.GetBorder(index);
    // Only an edge that both contacts' faces share can hold the tip.
    if (border.Mate < 0 || _Net.GetBorder(border.Mate).Face != iLast.On[1].Face) continue;
    for (const double ratio : {0.0, 1.0}) {
      if (std::abs(_Net.AngleAt(index, ratio)) > noAngle) continue;
      const double param = border.First + ratio * (border.Last - border.First);
      // The copy also brings face indices, radius and Fit. Nothing below sets Fit, so the tip is
      // good only if the last station was.
      BallStation tip = iLast;
      tip.On[0].Params = _Net.ParamsOn(index, param);
      tip.On[1].Params = _Net.ParamsOn(border.Mate, param);
      const SurfacePoint points[3] = {_Net.Evaluate(tip.On[0].Face, tip.On[0].Params),
                                      _Net.Evaluate(tip.On[1].Face, tip.On[1].Params)};
      if (!points[0].IsGood || !points[1].IsGood) continue;
      const gp_Vec normal = (points[0].Normal + points[1].Normal).Normalized();
      tip.Centre = (points[0].Point + points[1].Point) * 0.5 + normal * (_Sign * tip.Radius);
      const gp_Vec way = tip.Centre - iLast.Centre;
      const double length = way.Magnitude();
      // Keeps the nearest tip, and only one within about 26 degrees of the way ahead.
      if (length >= nearest || !(way * iLast.Along > 0.9 * length)) continue;
      const gp_Vec along = way * (2 / length) - iLast.Along;  // as on an arc
      // The centre moves in the tangent plane that both faces share there, so the part along the
      // normal is taken out.
      tip.Along = (along - normal * (along * normal)).Normalized();
      if (!CompleteContacts(tip, points)) continue;
      // Both contacts become one point, so that the strip ends with no width. This has to follow
      // CompleteContacts, which writes each contact's own point and normal.
      tip.Point[0] = tip.Point[1] = (points[0].Point + points[1].Point) * 0.5;
      tip.Normal[0] = tip.Normal[1] = normal * _Sign;
      nearest = length;
      best = tip;
    }
  }
  return best;
}

void BallRoller::AddTip(BallStrip& ioStrip, int iEnd) const {
  // The tip is sought for one fixed radius and two contacts only; other strips stay as they are.
  if (ioStrip.Patches.empty() || ioStrip.Ends[iEnd] != BallEnd::Flat || _Contacts != 2 || SizeAt) return;
  BallPatch& patch = iEnd == 0 ? ioStrip.Patches.front() : ioStrip.Patches.back();
  BallStation last = iEnd == 0 ? patch.Stations.front() : patch.Stations.back();
  // FindTip looks ahead along the way, so at the start the station is turned round, and the tip is
  // turned back before it is stored.
  if (iEnd == 0) last.Reverse();
  BallStation tip = FindTip(last);
  if (!tip.IsGood()) return;
  const double step = BallStep(last, tip);
  if (iEnd == 1) return patch.Append(tip, step);
  tip.Reverse();
  patch.Stations.insert(patch.Stations.begin(), tip);
  // Lengths count from the patch's first station, which is now the tip. With a step of 1.5 the
  // lengths 0, 2, 5 become 0, 1.5, 3.5, 6.5, and StartLength grows alike to mark the same place.
  for (double& length : patch.Length) length += step;
  patch.Length.insert(patch.Length.begin(), 0);
  ioStrip.StartLength += step;
}

// A cubic gives the guess and Touch puts it on the faces. Both stations must have their contacts
// on the same faces, as their parameters are mixed. Touch's answer isn't passed on, so the caller
// has to look at Fit.
BallStation BallRoller::Between(const BallStation& iFrom, const BallStation& iTo, double iShare) const {
  const double length = BallStep(iFrom, iTo);
  BallStation middle = iFrom;
  middle.Along = (iFrom.Along + iTo.Along).Normalized();
  middle.Radius = CubicBetween(iFrom.Radius, iFrom.Growth, iTo.Radius, iTo.Growth, length, iShare);
  if (_Contacts == 2 && length > 0) {
    const double x = iShare, change = (iTo.Radius - iFrom.Radius) / length;
    // First and second derivative of the cubic that gave the radius. From 2 to 3 over a length of
    // 4, with no growth at either end, the middle has growth 1.5 * 0.25 = 0.375 and swell 0. They
    // must be set before Touch, because Complete tilts the way by the growth.
    middle.Growth = 6 * x * (1 - x) * change + iFrom.Growth * (1 - x) * (1 - 3 * x) + iTo.Growth * x * (3 * x - 2);
    middle.Swell = (6 * (1 - 2 * x) * change + iFrom.Growth * (6 * x - 4) + iTo.Growth * (6 * x - 2)) / length;
  }
  for (int i = 0; i < _Contacts; ++i) middle.On[i].Params = ParamsBetween(iFrom, iTo, i, length, iShare);
  Touch(middle, CentreBetween(iFrom, iTo, length, iShare), middle.Along);
  return middle;
}

bool BallRoller::MayEnter(int iContact, int iBorder) const {
  const FaceBorder& border = _Net.GetBorder(iBorder);
  const std::vector<char>& allowed = Allowed[iContact];
  // The mate is tested first, since the face behind the border is looked up through it.
  return border.Mate >= 0 && _Net.IsSmooth(iBorder) && (allowed.empty() || allowed[_Net.GetBorder(border.Mate).Face]);
}

bool BallRoller::GoesOnAs(int iFace, int iOther, const gp_Vec& iPoint) const {
  const double hair = 1e-5 * _Radius;
  // The cheap tests come before the search for a foot. Equal types alone don't prove one surface;
  // the distance and the normal at the point decide below.
  if (iOther == iFace || _Net.GetFace(iOther).Surface->GetType() != _Net.GetFace(iFace).Surface->GetType() ||
      _Net.IsPlainlyAway(iOther, iPoint, hair))
    return false;
  const gp_Pnt2d foot = _Net.FindFoot(iOther, iPoint);
  const SurfacePoint at = _Net.Evaluate(iOther, foot);
  if ((at.Point - iPoint).Magnitude() >= hair || !_Net.IsInside(iOther, foot, 0)) return false;
  // Just at the border between both the side of what stands in the opening is there, too.
  return (at.Normal - _Net.Evaluate(iFace, _Net.FindFoot(iFace, iPoint)).Normal).Magnitude() < SmoothAngle;
}

// A hole in a wall whose rim is rounded, or what stands on a wall whose foot is. The other way round their walls have to go on up
// to the strip.
bool BallRoller::IsOpening(int iBorder) const {
  // A corner's edge is no opening whatever its walls are like, so this comes before the tests of
  // walls.
  if (std::ranges::find(CornerEdges, _Net.GetBorder(iBorder).Edge) != CornerEdges.end()) return false;
  return HasStraightWall(iBorder) || (IsPastAnyWall && CanGrow(_Net, iBorder, _Sign));
}
bool BallRoller::HasStraightWall(int iBorder) const {
  // A kind whose sign is opposite to the ball's side is enough; CanGoOn is asked only for the
  // others.
  return _Net.KindOf(_Net.GetBorder(iBorder).Edge) * _Sign < 0 || CanGoOn(_Net, iBorder, _Sign);
}

// Where the way of a contact in the parameter plane first leaves its face for good.
void BallRoller::FindExit(int iContact, int iFace, std::span<const gp_Pnt2d> iWay, Exit& ioExit, double iSlack) const {
  // The box round the way limits the visit to borders that may meet it.
  double low[2] = {1e300, 1e300}, high[2] = {-1e300, -1e300};
  for (const gp_Pnt2d& place : iWay)
    for (int k = 0; k < 2; ++k) {
      low[k] = std::min(low[k], place.Coord(k + 1));
      high[k] = std::max(high[k], place.Coord(k + 1));
    }
  const int pieces = int(iWay.size()) - 1;
  _Net.VisitBorders(iFace, low, high, [&](int index) {
    const BorderLine& line = _Net.GetLine(index);
    for (std::size_t k = 0; k + 1 < line.Points.size(); ++k) {
      const gp_XY start = line.Points[k].XY(), side = line.Points[k + 1].XY() - start;
      for (int piece = 0; piece < pieces; ++piece) {
        const gp_XY from = iWay[piece].XY(), way = iWay[piece + 1].XY() - from;
        const double cross = side ^ way;
        // Borders run with their face on the left, so a negative product means that the way
        // crosses to the outside.
        if (!(cross < 0)) continue;  // runs in, or beside
        // Shares of both pieces at their crossing. A side from (0, 0) to (1, 0) and a way from
        // (0.5, 1) to (0.5, -1) have the product -2 and give 0.5 and 0.5.
        const double onSide = ((from - start) ^ way) / cross, onWay = ((from - start) ^ side) / cross;
        // The small margin keeps a way through a corner from slipping between two pieces.
        if (onSide < -1e-6 || onSide > 1 + 1e-6 || onWay < -1e-6 || onWay > 1 + 1e-6) continue;
        // As a share of the whole way: halfway along the third of four pieces is 2.5 / 4 = 0.625.
        const double ratio = (piece + onWay) / pieces;
        // A way that keeps to the border within the slack stays on this face.
        if (ratio >= ioExit.Ratio || _Net.DistanceTo(index, iWay.back()) < iSlack) continue;
        // The border's parameter is interpolated between the line's points, so on a curved border
        // it is an estimate.
        ioExit = {iContact, index, line.Params[k] + onSide * (line.Params[k + 1] - line.Params[k]), ratio};
      }
    }
  });
}
