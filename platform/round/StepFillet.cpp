/*
 * Builds the two fillets of a low step, where the ball of the upper edge and that of the lower one
 * touch each other at the wall. BallFinder solves for both balls at a place along the lower rim,
 * FindRow collects such pairs along the step, and MakeStrip turns them into a surface for each
 * ball, which StepMaker cuts into faces. On both surfaces u runs from the floor at 0 to the common
 * border at 1, and v is the share of the row's length; the borders rely on that. Failure shows as
 * an empty result.
 */
#include "round/StepFillet.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <BSplCLib.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "math/ZorMathRoots.h"
#include "round/CurvesThrough.h"
#include "round/SmallSystem.h"
#include "stream/ZorWatchedRun.h"

namespace {

// Along has length 1 and points the way the rim is walked, whichever way the edge's own curve
// runs. Wall and Floor are face indices in the net.
struct RimPoint {
  gp_Vec Point, Along;
  int Wall, Floor;
  double Length = 0;  // from the rim's start
};

// The start point tells at which end of the first edge to begin; each later edge is turned so that
// it begins nearer to where the last one ended.
std::vector<RimPoint> SampleRim(const std::vector<StepEdge>& iRim, const gp_Pnt& iStart) {
  constexpr int samplesOfEdge = 50;
  std::vector<RimPoint> points;
  gp_Pnt end = iStart;
  for (const StepEdge& step : iRim) {
    const BRepAdaptor_Curve curve(step.Edge);
    double from = curve.FirstParameter(), to = curve.LastParameter();
    if (curve.Value(to).Distance(end) < curve.Value(from).Distance(end)) std::swap(from, to);
    // The first edge gives 51 points and the others 50, as their first point is already there. A
    // doubled point would make a piece of no length, by which FindAt would divide.
    for (int i = points.empty() ? 0 : 1; i <= samplesOfEdge; ++i) {
      gp_Pnt point;
      gp_Vec along;
      curve.D1(from + (to - from) * i / samplesOfEdge, point, along);
      // Without a direction the rim can't be followed, so it ends with the points found so far.
      if (along.Magnitude() < gp::Resolution()) return points;
      // Lengths are sums of chords between the samples, not of the curve itself.
      const double length = points.empty() ? 0 : points.back().Length + (gp_Vec(point.XYZ()) - points.back().Point).Magnitude();
      points.push_back({gp_Vec(point.XYZ()), along.Normalized() * (to > from ? 1 : -1), step.Wall, step.Floor, length});
    }
    end = curve.Value(to);
  }
  return points;
}

// Straight on, to meet what lies aslant there.
void Extend(std::vector<RimPoint>& ioRim, bool iIsAtEnd, double iBy) {
  // Before the start Length becomes negative, so that 0 still is where the rim itself begins.
  if (ioRim.empty()) return;
  RimPoint beyond = iIsAtEnd ? ioRim.back() : ioRim.front();
  beyond.Length += iIsAtEnd ? iBy : -iBy;
  beyond.Point += beyond.Along * (iIsAtEnd ? iBy : -iBy);
  ioRim.insert(iIsAtEnd ? ioRim.end() : ioRim.begin(), beyond);
}

// Where the rim crosses the plane next to the point.
std::optional<RimPoint> CrossRim(const std::vector<RimPoint>& iRim, const gp_Vec& iAt, const gp_Vec& iNormal) {
  // Only a piece that goes from behind the plane to before it counts, in the sense of the normal.
  // Of several crossings the one nearest to the point wins.
  std::optional<RimPoint> nearest;
  double smallest = 1e300;
  for (std::size_t i = 1; i < iRim.size(); ++i) {
    const double before = (iRim[i - 1].Point - iAt) * iNormal, after = (iRim[i].Point - iAt) * iNormal;
    // Equal distances mean a piece that lies in the plane, where the division below would be by
    // zero.
    if (before > 0 || after < 0 || before == after) continue;
    // With -1 before and 3 after, the share is -1 / -4, a quarter of the piece.
    const gp_Vec point = iRim[i - 1].Point + (iRim[i].Point - iRim[i - 1].Point) * (before / (before - after));
    if ((point - iAt).Magnitude() >= smallest) continue;
    smallest = (point - iAt).Magnitude();
    // Faces, direction and length are those of the later sample; just the point is exact.
    nearest = iRim[i];
    nearest->Point = point;
  }
  return nearest;
}

// Index 0 stands for the upper rim with its ball inside the matter, 1 for the lower rim with its
// ball outside. _Feet changes in const methods, so one finder can't serve several threads at once.
class BallFinder {
 public:
  BallFinder(const FaceNet& iNet, const LowStep& iStep)
      : _Net(iNet),
        _Rims{SampleRim(iStep.Rims[0], iStep.Starts[0]), SampleRim(iStep.Rims[1], iStep.Starts[1])},
        _Radii{iStep.Radii[0], iStep.Radii[1]},
        _Sum(_Radii[0] + _Radii[1]),
        _Length(_Rims[1].empty() ? 0 : _Rims[1].back().Length) {
    // The rims are made longer by both radii where the step runs into a cap. _Length has been set
    // before this, so it is still that of the step alone, while GetEnd gives the extended end
    // there.
    for (std::vector<RimPoint>& rim : _Rims)
      for (const int end : {0, 1})
        if (iStep.Caps[end] >= 0) Extend(rim, end == 1, _Sum);
  }

  double GetLength() const { return _Length; }  // of the lower rim
  gp_Vec GetEnd(int iEnd) const { return iEnd == 0 ? _Rims[1].front().Point : _Rims[1].back().Point; }
  bool AreMeeting(int iEnd) const {
    if (_Rims[0].empty() || _Rims[1].empty()) return false;
    return (iEnd == 0 ? _Rims[0].front().Point - _Rims[1].front().Point : _Rims[0].back().Point - _Rims[1].back().Point)
               .Magnitude() < 1e-6;
  }
  // Up to where the step is as high as both radii, or the upper rim rises too steeply to lie above; 0 when neither comes.
  double FindHighPlace(bool& oIsBelowSteepRim) const {
    // The height at the first sample is taken as 0, as where a step fades in.
    double heightBefore = 0;
    for (std::size_t i = 1; i < _Rims[1].size(); ++i) {
      const std::optional<Section> section = FindSection(_Rims[1][i]);
      oIsBelowSteepRim = !section;
      // A missing section at the second sample gives the first one's length, which is 0 or less,
      // and callers take that as no place.
      if (!section) return _Rims[1][i - 1].Length;
      const double from = _Rims[1][i - 1].Length, to = _Rims[1][i].Length;
      // With a sum of 3 and heights of 2.8 and 3.2 the place lies half way between both samples.
      // The height before is still below the sum here, so the division is by more than zero.
      if (section->Height >= _Sum) return from + (to - from) * (_Sum - heightBefore) / (section->Height - heightBefore);
      heightBefore = section->Height;
    }
    return 0;
  }
  // How far along the lower rim those that touch the wall at the end are; 0 where that is nowhere.
  double FindLengthOf(const StepBalls& iEnd) const {
    // The plane through the lower ball's centre, across the way both balls roll, is crossed with
    // the lower rim. A null way makes both distances equal, so no piece is taken and the result is
    // 0.
    const gp_Vec way = FindWay(iEnd);
    double length = 0, smallest = 1e300;
    for (std::size_t i = 1; i < _Rims[1].size(); ++i) {
      const RimPoint &from = _Rims[1][i - 1], &to = _Rims[1][i];
      const double before = (iEnd.Centres[1] - from.Point) * way, after = (iEnd.Centres[1] - to.Point) * way;
      const double away = (iEnd.Centres[1] - from.Point).Magnitude();
      if (before * after > 0 || before == after || away >= smallest) continue;
      smallest = away;
      length = from.Length + (to.Length - from.Length) * before / (before - after);
    }
    return length;
  }
  bool AreOnTheirFaces(const StepBalls& iBalls) const {
    return std::ranges::all_of(std::array{iBalls.Floors[0], iBalls.Floors[1], iBalls.Wall}, [&](const BallContact& iContact) {
      return _Net.IsInside(iContact.Face, iContact.Params, 1e-3 * _Sum);
    });
  }
  // Where both touch the wall, at the end, or each other at the wall. A ring goes on past its start.
  std::optional<StepBalls> FindAt(double iLength, bool iIsEnd, bool iIsClosed, const StepBalls* iBefore = nullptr) const {
    // On a ring of length 10 a place at -1 becomes 9 and one at 11 becomes 1.
    const double length = iIsClosed ? iLength - _Length * std::floor(iLength / _Length) : iLength;
    // The search leaves out the first and the last sample, so there is a piece on either side of
    // the result. A length beyond the ends goes on straight along the outermost piece: with
    // samples at 2 and 3, 3.5 has a share of 1.5. It needs two samples or more.
    const auto next = std::ranges::upper_bound(_Rims[1].begin() + 1, _Rims[1].end() - 1, length, {}, &RimPoint::Length);
    const RimPoint &from = *(next - 1), &to = *next;
    const double share = (length - from.Length) / (to.Length - from.Length);
    RimPoint at = to;
    at.Point = from.Point + (to.Point - from.Point) * share;
    at.Along = (from.Along + (to.Along - from.Along) * share).Normalized();
    return Find(at, iIsEnd, iBefore);
  }

 private:
  struct Section {
    RimPoint Upper;
    gp_Vec Up, Out;  // from the lower floor, and out of the wall
    double Height;
  };

  // The search starts from the last foot on this face, which keeps it near the same part of the
  // surface while the places move along the step.
  gp_Pnt2d ParamsNear(int iFace, const gp_Vec& iPoint) const {
    const auto last = _Feet.find(iFace);
    return _Feet[iFace] = _Net.FindFoot(iFace, iPoint, last == _Feet.end() ? nullptr : &last->second);
  }
  // The height is measured along the lower floor's normal, from the lower rim to where the upper
  // rim crosses the plane across it.
  std::optional<Section> FindSection(const RimPoint& iLower) const {
    const std::optional<RimPoint> upper = CrossRim(_Rims[0], iLower.Point, iLower.Along);
    if (!upper) return {};
    const SurfacePoint floor = _Net.Evaluate(iLower.Floor, ParamsNear(iLower.Floor, iLower.Point)),
                       wall = _Net.Evaluate(iLower.Wall, ParamsNear(iLower.Wall, iLower.Point));
    if (!floor.IsGood || !wall.IsGood) return {};
    const gp_Vec out = wall.Normal - floor.Normal * (wall.Normal * floor.Normal);
    // What is left of the wall's normal is as long as the sine of its angle to the floor's. When
    // that is tiny the wall goes on from the floor smoothly, and there is no step to measure.
    if (out.Magnitude() < SmoothAngle) return {};
    return Section{*upper, floor.Normal, out.Normalized(), (upper->Point - iLower.Point) * floor.Normal};
  }

  // As between level floors at an upright wall, then exactly. The contacts may lie beside the next edges of the rims.
  std::optional<StepBalls> Find(const RimPoint& iLower, bool iIsEnd, const StepBalls* iBefore) const {
    // Makes a first guess for the three contacts, lets Solve make it exact, and repeats that while
    // a contact moves on to another face or the plane across has to turn.
    constexpr int mostTurns = 12;
    const std::optional<Section> section = FindSection(iLower);
    if (!section && !iBefore) return {};
    BallContact contacts[3];
    if (section) {
      // The clamp keeps the root below real, also for a step that is a little higher than both
      // balls or runs below its floor.
      const double height = std::clamp(section->Height, 0.0, _Sum), below = _Sum - height;
      // For radii 1 and 2 and a height of 1.5 the centres are 1.5 apart in height and 2.598 aside,
      // so this has length 0.866. The upper contact then lies 0.866 inside its rim, the lower one
      // 1.732 outside, and both balls meet at a height of 1.
      const gp_Vec aside = section->Out * (std::sqrt(_Sum * _Sum - below * below) / _Sum);
      const gp_Vec between = iLower.Point + section->Up * (height * _Radii[1] / _Sum);
      const int faces[3] = {section->Upper.Floor, iLower.Floor, iLower.Wall};
      const gp_Vec places[3] = {section->Upper.Point - aside * _Radii[0], iLower.Point + aside * _Radii[1], between};
      for (int i = 0; i < 3; ++i) contacts[i] = {faces[i], ParamsNear(faces[i], places[i])};
    } else {  // the upper rim rises too steeply to lie above
      // The contacts of the neighbouring balls are the first guess, so this works only close to
      // them.
      contacts[0] = iBefore->Floors[0];
      contacts[1] = iBefore->Floors[1];
      contacts[2] = iBefore->Wall;
    }
    gp_Vec way = section ? iLower.Along : FindWay(*iBefore);
    std::optional<StepBalls> balls = Solve(contacts, iLower.Point, way, iIsEnd);
    for (int turn = 1; turn < mostTurns && balls; ++turn) {
      // At the end the contacts alone fix both balls, and Solve doesn't use the plane, so it isn't
      // turned.
      const gp_Vec next = iIsEnd ? way : FindWay(*balls);
      // FindWay gives length 1 or a null vector; the first test tells these apart.
      const bool isTurned = next.Magnitude() > 0.5 && (next ^ way).Magnitude() > 1e-7;
      // EnterNext stands first as it changes the contacts, which must happen whether or not the
      // way turns too.
      if (!EnterNext(contacts) && !isTurned) break;
      if (isTurned) way = next;
      balls = Solve(contacts, iLower.Point, way, iIsEnd);
    }
    return balls;
  }
  // Between those on which both balls would roll along the wall, each on its own floor. Only with their centres across this one
  // do both strips go on smoothly where the balls part. Null beside a wall that a floor runs into.
  gp_Vec FindWay(const StepBalls& iBalls) const {
    const auto normalAt = [&](const BallContact& iAt) { return _Net.Evaluate(iAt.Face, iAt.Params).Normal; };
    const gp_Vec wall = normalAt(iBalls.Wall), upper = normalAt(iBalls.Floors[0]) ^ wall,
                 lower = normalAt(iBalls.Floors[1]) ^ wall;
    if (std::min(upper.Magnitude(), lower.Magnitude()) < SmoothAngle) return {};
    // Each way counts with the other ball's radius: with radii 1 and 3 the upper one has three
    // times the weight. The sign turns the lower way along the upper one, as they would otherwise
    // cancel out.
    return (upper.Normalized() * _Radii[1] + lower.Normalized() * std::copysign(_Radii[0], upper * lower)).Normalized();
  }
  // Those that lie beyond a smooth edge of their face. False when there is none.
  bool EnterNext(BallContact (&ioContacts)[3]) const {
    // A contact is moved to the face beyond the nearest smooth border, by the foot of the same
    // point there. Sharp borders aren't crossed.
    bool isAny = false;
    for (BallContact& contact : ioContacts) {
      if (_Net.IsInside(contact.Face, contact.Params, 1e-4 * _Sum)) continue;
      int nearest = -1;
      // Borders farther away than both radii aren't looked at.
      double smallest = _Sum;
      for (const int border : _Net.GetFace(contact.Face).Borders) {
        if (!_Net.IsSmooth(border)) continue;
        const double distance = _Net.DistanceTo(border, contact.Params);
        if (distance >= smallest) continue;
        smallest = distance;
        nearest = border;
      }
      if (nearest < 0) continue;
      const gp_Vec point = _Net.Evaluate(contact.Face, contact.Params).Point;
      const int next = _Net.GetBorder(_Net.GetBorder(nearest).Mate).Face;
      const gp_Pnt2d params = ParamsNear(next, point);
      // Looser than the test above, so that a contact right on the border is still taken by the
      // next face. Where it isn't on that one either it stays on its old face.
      if (!_Net.IsInside(next, params, 1e-3 * _Sum)) continue;
      contact = {next, params};
      isAny = true;
    }
    return isAny;
  }

  // Beside a wall that is higher than both balls they could only touch each other under an overhang.
  static bool IsOverhanging(const SurfacePoint (&iPoints)[3], const gp_Vec& iApart) {
    // At an upright wall the floor's normal is 90 degrees from the wall's. With 0.2 radians of
    // slack the line between the centres may lean to about 101 degrees from the floor's normal
    // before the balls are refused.
    constexpr double slack = 0.2;  // radians
    return std::ranges::any_of(std::array{0, 1}, [&](int iFloor) {
      return iPoints[iFloor].Normal.Angle(iApart) > iPoints[iFloor].Normal.Angle(iPoints[2].Normal) + slack;
    });
  }

  // Both balls touch each other at the wall, with their centres in the plane across; at the end they touch the wall there too.
  std::optional<StepBalls> Solve(BallContact (&ioContacts)[3], const gp_Vec& iAt, const gp_Vec& iAlong, bool iIsEnd) const {
    // Newton's method with six unknowns, the two surface parameters of each contact, and six
    // conditions. The contacts are moved in place, so they are changed even where no balls are
    // found.
    constexpr int mostTurns = 30;
    for (int turn = 0; turn < mostTurns; ++turn) {
      SurfacePoint points[3];
      for (int i = 0; i < 3; ++i) {
        points[i] = _Net.Evaluate(ioContacts[i].Face, ioContacts[i].Params);
        if (!points[i].IsGood) return {};
      }
      // Inside of the matter, and outside.
      const double offsets[2] = {-_Radii[0], _Radii[1]}, shares[2] = {_Radii[1] / _Sum, _Radii[0] / _Sum};
      StepBalls balls;
      for (int i = 0; i < 2; ++i) {
        balls.OnFloors[i] = points[i].Point;
        balls.Centres[i] = points[i].Point + points[i].Normal * offsets[i];
      }
      balls.Between = points[2].Point;
      const gp_Vec apart = balls.Centres[1] - balls.Centres[0];
      // The point between the centres where the balls touch: with radii 1 and 2 it is 2/3 of the
      // upper centre and 1/3 of the lower, so 1 away from the upper. The wall's contact has to
      // coincide with it.
      const gp_Vec miss = balls.Between - balls.Centres[0] * shares[0] - balls.Centres[1] * shares[1];
      // Six conditions in rows, with their right side in the last column.
      double rows[6][7] = {}, steps[6], scales[6];
      for (int column = 0; column < 6; ++column) {
        const int i = column / 2;
        const SurfacePoint& point = points[i];
        const gp_Vec& way = column % 2 == 0 ? point.U : point.V;
        const gp_Vec& turned = column % 2 == 0 ? point.NormalU : point.NormalV;
        // Divided by this length a step is a distance in space, so steps on surfaces with
        // different parameters can be compared with the radii.
        scales[column] = way.Magnitude();
        const auto movedBy = [&](double iOffset) { return (way + turned * iOffset) / scales[column]; };
        // At the end each centre, as reached from its floor, has to be the one reached from the
        // wall. That makes three rows for each ball; a floor's columns are zero in the other
        // ball's rows, and the wall's columns stand in both with the opposite sign.
        if (iIsEnd) {
          for (int ball = 0; ball < 2; ++ball)
            for (int k = 0; k < 3 && (i == 2 || i == ball); ++k)
              rows[3 * ball + k][column] = movedBy(offsets[ball]).Coord(k + 1) * (i == 2 ? -1 : 1);
          continue;
        }
        // Elsewhere rows 0 to 2 close the miss, row 3 sets the distance between the centres, and
        // rows 4 and 5 keep each centre in the plane across.
        const gp_Vec moved = movedBy(i == 2 ? 0 : offsets[i]), ofMiss = i == 2 ? moved : moved * -shares[i];
        for (int k = 0; k < 3; ++k) rows[k][column] = ofMiss.Coord(k + 1);
        // The wall's contact moves neither centre, so the rows that follow don't depend on it.
        if (i == 2) continue;
        rows[3][column] = apart * moved * (i == 0 ? -1 : 1) / _Sum;
        rows[4 + i][column] = moved * iAlong;
      }
      if (iIsEnd) {
        for (int row = 0; row < 6; ++row)
          rows[row][6] = (points[2].Point + points[2].Normal * offsets[row / 3] - balls.Centres[row / 3]).Coord(row % 3 + 1);
      } else {
        for (int k = 0; k < 3; ++k) rows[k][6] = -miss.Coord(k + 1);
        // Half the squared distance over the sum, made linear: this needs no root, and the row
        // stays a length like the others.
        rows[3][6] = -(apart.SquareMagnitude() - _Sum * _Sum) / (2 * _Sum);
        for (int i = 0; i < 2; ++i) rows[4 + i][6] = (iAt - balls.Centres[i]) * iAlong;
      }
      if (!SolveSmallSystem(rows, steps)) return {};
      double largest = 0;
      for (const double step : steps) largest = std::max(largest, std::abs(step));
      // The balls were built from the contacts before this tiny step, so they and the contacts
      // returned belong together.
      if (largest < 1e-9 * _Sum) {
        // Tested only once solved, as a guess on the way there may lean too far. At the end the
        // wall itself holds both balls.
        if (!iIsEnd && IsOverhanging(points, apart)) return {};
        for (int i = 0; i < 2; ++i) balls.Floors[i] = ioContacts[i];
        balls.Wall = ioContacts[2];
        return balls;
      }
      // No contact moves by more than half of both radii at a time in either direction, to keep
      // the search near its guess: with a sum of 3 and a largest step of 6 all steps are cut to a
      // quarter.
      const double share = std::min(1.0, _Sum / (2 * largest));
      for (int i = 0; i < 3; ++i) {
        gp_Pnt2d& params = ioContacts[i].Params;
        params.SetCoord(params.X() + share * steps[2 * i] / scales[2 * i],
                        params.Y() + share * steps[2 * i + 1] / scales[2 * i + 1]);
      }
    }
    return {};
  }

  const FaceNet& _Net;
  std::vector<RimPoint> _Rims[2];
  const double _Radii[2], _Sum, _Length;
  mutable std::map<int, gp_Pnt2d> _Feet;  // the last one on each face
};

// The balls along the step, and beyond its ends where it runs into something.
struct BallRow {
  // Places and Lengths go together, one length for each place.
  std::vector<std::optional<StepBalls>> Places;  // none at a tip
  gp_Vec Tips[2];
  std::vector<double> Lengths = {};  // along the lower rim

  int Size() const { return int(Places.size()); }
  gp_Vec GetTip(int iPlace) const { return Tips[iPlace == 0 ? 0 : 1]; }
  // The row may begin before the rim: with lengths from -2 to 10 the rim's own start is at 2 / 12,
  // not at 0. First and last length must differ.
  double ShareAt(double iLength) const { return (iLength - Lengths.front()) / (Lengths.back() - Lengths.front()); }
  double ParamOf(int iPlace) const { return ShareAt(Lengths[iPlace]); }
};

// Where the step fades out its balls come out from under each other at once, with the root of its height: there the places lie
// closer together.
double LengthAt(double iShare, bool iHasTipAtStart, bool iHasTipAtEnd) {
  // With a tip at the start only, the share 0.1 gives a length of 0.012 and 0.5 gives 0.293.
  if (iHasTipAtStart && iHasTipAtEnd) return (1 - std::cos(M_PI * iShare)) / 2;
  // Beyond 1 it goes on in a straight line with the slope it has there, so that the places past a
  // cap keep their distance.
  if (iHasTipAtStart) return iShare < 1 ? 1 - std::cos(M_PI / 2 * iShare) : 1 + M_PI / 2 * (iShare - 1);
  if (iHasTipAtEnd) return iShare > 0 ? std::sin(M_PI / 2 * iShare) : M_PI / 2 * iShare;
  return iShare;
}

// Without places where the balls find none.
BallRow FindRow(const BallFinder& iFinder, const LowStep& iStep, const StepBalls* iEnd, int iFewest) {
  constexpr int most = 96, around = 12;
  // Under an upper floor that rises the last balls lie beside the place where the step is as high as both.
  const double length = iEnd ? iFinder.FindLengthOf(*iEnd) : iFinder.GetLength();
  const double sum = iStep.Radii[0] + iStep.Radii[1];
  // Written this way it also turns away a length that isn't a number.
  if (!(length > 0)) return {};
  const bool hasCap = iStep.Caps[0] >= 0 || iStep.Caps[1] >= 0;
  // A length of 100 with radii that add up to 2 gives 50 pieces.
  int pieces = std::clamp(int(length / sum), iFewest, most);
  // On a short step between caps the pieces aren't made much shorter than a twelfth of both radii,
  // since the places beyond have the same distance: a length equal to both radii gives 12 instead
  // of 24.
  if (hasCap) pieces = std::min(pieces, std::max(4, int(around * length / sum)));
  BallRow row{{}, {iFinder.GetEnd(0), iFinder.GetEnd(1)}};
  // A tip is an end where the step fades out: on no ring, at no cap, and not where the end balls
  // are given.
  const bool hasTip[] = {!iStep.IsClosed && iStep.Caps[0] < 0, !iStep.IsClosed && iStep.Caps[1] < 0 && !iEnd};
  const auto lengthAt = [&](int iPlace) { return length * LengthAt(double(iPlace) / pieces, hasTip[0], hasTip[1]); };
  constexpr double mostBeyond = 400;  // of a step hardly longer than nothing there would be millions
  // How many places fit into both radii beyond a cap. The distance between them is measured on the
  // side away from a tip.
  const double beyond = std::floor(sum / (hasTip[0] ? lengthAt(pieces + 1) - length : -lengthAt(-1)));
  if (hasCap && beyond > mostBeyond) return {};
  // A ring runs twelve places past its start on both sides. There the balls repeat, so the surface
  // nearly agrees with itself where the ring closes, and Run can use the same edges on both sides.
  const int from = iStep.IsClosed       ? -around
                   : iStep.Caps[0] >= 0 ? -int(beyond)
                                        : 0,
            to = pieces + (iStep.IsClosed                ? around
                           : !iEnd && iStep.Caps[1] >= 0 ? int(beyond)
                                                         : 0);
  for (int i = from; i <= to; ++i) {
    const bool isTip = (i == 0 && hasTip[0]) || (i == pieces && hasTip[1]);
    // Only a step with given end balls gets a neighbour to start from; it helps where the upper
    // rim has no crossing.
    const StepBalls* const before = iEnd && !row.Places.empty() && row.Places.back() ? &*row.Places.back() : nullptr;
    // A place without balls stands for a tip, and given end balls are taken as they are, so that
    // the strips end exactly on them.
    if (isTip)
      row.Places.emplace_back();
    else if (i == pieces && iEnd)
      row.Places.emplace_back(*iEnd);
    else if (std::optional<StepBalls> balls = iFinder.FindAt(lengthAt(i), false, iStep.IsClosed, before))
      row.Places.push_back(std::move(balls));
    else if (i > pieces + 1)
      break;
    else if (i < -1) {
      // Too far before the step no balls are needed. What was found there is dropped, and the row
      // starts anew closer to it, as it may have no gaps. Past the end the row just stops, but a
      // failure on the step or right beside it ends the search.
      row.Places.clear();
      row.Lengths.clear();
      continue;
    } else
      return {};
    row.Lengths.push_back(lengthAt(i));
  }
  return row;
}

// Where a floor goes on with another curvature, only small steps follow it.
BallRow FindRow(const BallFinder& iFinder, const LowStep& iStep, const StepBalls* iEnd) {
  // The coarse row is made first and kept unless a contact leaves the floor of its rim's first
  // edge. It also stands in where the finer row finds no balls.
  constexpr int few = 24, many = 96;
  BallRow row = FindRow(iFinder, iStep, iEnd, few);
  const auto isBeyondFirstFaces = [&](const std::optional<StepBalls>& iBalls) {
    return iBalls &&
           (iBalls->Floors[0].Face != iStep.Rims[0].front().Floor || iBalls->Floors[1].Face != iStep.Rims[1].front().Floor);
  };
  if (std::ranges::none_of(row.Places, isBeyondFirstFaces)) return row;
  BallRow finer = FindRow(iFinder, iStep, iEnd, many);
  return finer.Places.empty() ? row : finer;
}

// A smooth way through a row of values; its poles take their place. False when there is none.
bool Interpolate(const BallRow& iRow, int iDimension, std::vector<double>& ioValues, TColStd_Array1OfReal& oKnots,
                 TColStd_Array1OfInteger& oTimes) {
  // A curve of degree 3 with as many poles as values. Both end knots count four times, and the
  // second and the last but one parameter get no knot: six places give the knots 0, p3, p4 and 1,
  // which makes 4 + 2 + 4 = 10 flat knots, the count + 4 that are needed. The caller's arrays must
  // hold count - 2.
  const int count = iRow.Size();
  TColStd_Array1OfReal params(1, count), flatKnots(1, count + 4);
  TColStd_Array1OfInteger orders(1, count);
  orders.Init(0);
  oTimes.Init(1);
  oTimes(1) = oTimes(count - 2) = 4;
  for (int i = 1; i <= count; ++i) params(i) = iRow.ParamOf(i - 1);
  for (int i = 1; i <= count - 2; ++i) oKnots(i) = i == 1 ? 0 : i == count - 2 ? 1 : params(i + 1);
  BSplCLib::KnotSequence(oKnots, oTimes, flatKnots);
  int problem = 0;
  // The values lie place after place, iDimension numbers each, and are overwritten with the poles
  // in the same order.
  BSplCLib::Interpolate(3, flatKnots, params, orders, iDimension, ioValues[0], problem);
  return problem == 0;
}

// Where the balls touch each other both strips go on smoothly: their common border runs a little aslant to the balls, so it takes
// part in telling the plane that touches both.
std::vector<gp_Vec> FindNormalsBetween(const BallRow& iRow) {
  // Lays a curve through the points where the balls touch and takes from the line between the
  // centres its part along that curve. Normals at tips stay null, and MakeStrip doesn't read them.
  // An empty result means that no curve was found.
  const int count = iRow.Size();
  std::vector<double> values;
  for (int i = 0; i < count; ++i) {
    const gp_Vec point = iRow.Places[i] ? iRow.Places[i]->Between : iRow.GetTip(i);
    for (int k = 1; k <= 3; ++k) values.push_back(point.Coord(k));
  }
  TColStd_Array1OfReal knots(1, count - 2);
  TColStd_Array1OfInteger times(1, count - 2);
  std::vector<gp_Vec> normals(count);
  if (!Interpolate(iRow, 3, values, knots, times)) return {};
  TColgp_Array1OfPnt poles(1, count);
  for (int i = 0; i < count; ++i) poles(i + 1) = gp_Pnt(values[3 * i], values[3 * i + 1], values[3 * i + 2]);
  const Handle(Geom_BSplineCurve) border = new Geom_BSplineCurve(poles, knots, times, 3);
  for (int i = 0; i < count; ++i) {
    if (!iRow.Places[i]) continue;
    gp_Pnt point;
    gp_Vec along;
    border->D1(iRow.ParamOf(i), point, along);
    const gp_Vec apart = iRow.Places[i]->Centres[1] - iRow.Places[i]->Centres[0];
    normals[i] = (apart - along * (apart * along / along.SquareMagnitude())).Normalized();
  }
  return normals;
}

// The middle pole of an arc: in its plane, and in those that touch the strip at both of its ends.
std::optional<gp_Vec> FindPole(const gp_Vec& iCentre, const gp_Vec& iFrom, const gp_Vec& iTo, const gp_Vec& iNormalAtTo) {
  // Solves for where three planes meet, counted from the arc's start: the one that touches the
  // ball there, the one across the given normal at the arc's end, and the arc's own. For a quarter
  // of radius 1 from (1, 0) to (0, 1) with the normal (0, 1) the pole is (1, 1).
  const gp_Vec from = (iFrom - iCentre).Normalized(), across = ((iFrom - iCentre) ^ (iTo - iCentre)).Normalized();
  double rows[3][4], point[3];
  for (int k = 0; k < 3; ++k) {
    rows[0][k] = from.Coord(k + 1);
    rows[1][k] = iNormalAtTo.Coord(k + 1);
    rows[2][k] = across.Coord(k + 1);
  }
  rows[0][3] = 0;
  rows[1][3] = (iTo - iFrom) * iNormalAtTo;
  rows[2][3] = 0;
  if (!SolveSmallSystem(rows, point)) return {};
  return iFrom + gp_Vec(point[0], point[1], point[2]);
}

// Arcs of one ball from its floor to the other ball, with a smooth way from each to the next. At the end of a part other fillets
// go on, and the arc is exact.
Handle(Geom_BSplineSurface) MakeStrip(const BallRow& iRow, const std::vector<gp_Vec>& iNormals, int iBall, bool iIsPart) {
  // Poles are interpolated multiplied by their weights and divided again afterwards, as a rational
  // surface needs it.
  constexpr int dimension = 12;  // three poles, each multiplied by its weight
  const int count = iRow.Size();
  std::vector<double> values;
  const auto add = [&](const gp_Vec& iPole, double iWeight) {
    for (int k = 1; k <= 3; ++k) values.push_back(iPole.Coord(k) * iWeight);
    values.push_back(iWeight);
  };
  for (int i = 0; i < count; ++i) {
    const std::optional<StepBalls>& balls = iRow.Places[i];
    if (!balls) {
      // All three poles fall on the tip, so the strip narrows to a point there.
      for (int k = 0; k < 3; ++k) add(iRow.GetTip(i), 1);
      continue;
    }
    const gp_Vec &centre = balls->Centres[iBall], &floor = balls->OnFloors[iBall];
    const bool isExact = iIsPart && i + 1 == count;
    // The radius at the common point is the ball's own normal there, and with it the arc is a true
    // circle. PlaceSection relies on that at the end of a part.
    const std::optional<gp_Vec> pole = FindPole(centre, floor, balls->Between, isExact ? balls->Between - centre : iNormals[i]);
    if (!pole) return {};
    add(floor, 1);
    // The cosine of half the angle makes the arc round: 0.707 for a right angle.
    add(*pole, std::cos((floor - centre).Angle(balls->Between - centre) / 2));
    // These poles have the weight 1 and are the same for both balls, so both surfaces have the
    // same curve at u = 1. That is why one common edge can serve both.
    add(balls->Between, 1);
  }
  TColStd_Array1OfReal knots(1, count - 2);
  TColStd_Array1OfInteger times(1, count - 2);
  if (!Interpolate(iRow, dimension, values, knots, times)) return {};
  TColgp_Array2OfPnt poles(1, 3, 1, count);
  TColStd_Array2OfReal weights(1, 3, 1, count);
  for (int j = weights.LowerRow(); j <= weights.UpperRow(); ++j)
    for (int i = 0; i < count; ++i) {
      // Four numbers for each of the three poles, twelve for each place.
      const double* const pole = &values[dimension * i + 4 * (j - 1)];
      weights(j, i + 1) = pole[3];
      poles(j, i + 1) = gp_Pnt(pole[0] / pole[3], pole[1] / pole[3], pole[2] / pole[3]);
    }
  TColStd_Array1OfReal across(1, 2);
  across(1) = 0;
  across(2) = 1;
  TColStd_Array1OfInteger acrossTimes(1, 2);
  acrossTimes.Init(3);
  // Degree 2 across, from the floor to the other ball, and 3 along the step.
  return new Geom_BSplineSurface(poles, weights, across, knots, acrossTimes, times, 2, 3);
}

// How the section that the strip ends with runs over it, at the section's own parameter.
Handle(Geom2d_Curve)
    PlaceSection(const TopoDS_Edge& iSection, const gp_Vec& iCentre, const gp_Vec& iFloor, const gp_Vec& iBetween) {
  // Finds u from the angle at the centre, as u doesn't grow evenly along a rational arc: on a
  // right angle, 30 degrees from the floor lie at 0.2588 / (0.2588 + 0.5) = 0.34. The places
  // follow the section's own direction, so u may also fall.
  constexpr int pieces = 24;
  const BRepAdaptor_Curve curve(iSection);
  const double from = curve.FirstParameter(), to = curve.LastParameter(), whole = (iFloor - iCentre).Angle(iBetween - iCentre);
  std::vector<gp_Pnt2d> places;
  for (int i = 0; i <= pieces; ++i) {
    const gp_Vec out = gp_Vec(curve.Value(from + (to - from) * i / pieces).XYZ()) - iCentre;
    // Rounding may put a point a little past either end of the arc, where the sines would leave
    // the range from 0 to 1.
    const double angle = std::clamp((iFloor - iCentre).Angle(out), 0.0, whole);
    const double before = std::sin(angle / 2), after = std::sin((whole - angle) / 2);
    places.emplace_back(before / (before + after), 1);
  }
  return CurveThrough(places, from, to);
}

TopoDS_Vertex MakeVertex(const gp_Pnt& iPoint) {
  TopoDS_Vertex vertex;
  BRep_Builder().MakeVertex(vertex, iPoint, 1e-7);
  return vertex;
}
// The curve ends with the edge: files don't keep an edge's range, and those of rings run past their start.
TopoDS_Edge MakeBorder(const Handle(Geom_Curve) & iCurve, double iFrom, double iTo, const TopoDS_Vertex& iStart,
                       const TopoDS_Vertex& iEnd) {
  // Segment cuts in place, so a copy is cut. The curve has to be a B-spline, or the cast gives
  // null. Its parameters stay as they were, and the lines on the surfaces count on that.
  BRep_Builder make;
  TopoDS_Edge edge;
  const Handle(Geom_BSplineCurve) curve = Handle(Geom_BSplineCurve)::DownCast(iCurve->Copy());
  curve->Segment(iFrom, iTo);
  make.MakeEdge(edge, curve, 1e-7);
  make.Range(edge, iFrom, iTo);
  make.Add(edge, iStart.Oriented(TopAbs_FORWARD));
  make.Add(edge, iEnd.Oriented(TopAbs_REVERSED));
  return edge;
}

// A line across both strips: where they begin or end, or where the faces of a ring part.
struct CrossLine {
  // These places are equal on a straight cut, and differ where a cap cuts the strips aslant.
  double Middle = 0, OnFloors[2] = {0, 0};  // places along, of the common border and the others
  TopoDS_Vertex Between, Corners[2];
  TopoDS_Edge Edges[2];
  Handle(Geom2d_Curve) Places[2];  // of the edges on the surfaces
  bool IsFromFloor[2] = {true, true};
};

// Holds net, step and row by reference. Run adds to _Result, so an object serves for a single run.
class StepMaker {
 public:
  // Where no smooth way was found the surfaces stay null, and Run gives an empty result.
  StepMaker(const FaceNet& iNet, const LowStep& iStep, const BallRow& iRow, bool iIsPart) : _Net(iNet), _Step(iStep), _Row(iRow) {
    const std::vector<gp_Vec> normals = FindNormalsBetween(_Row);
    for (const int ball : {0, 1})
      if (!normals.empty()) _Surfaces[ball] = MakeStrip(_Row, normals, ball, iIsPart);
  }

  StepFaces Run(double iLength, const StepBalls* iEnd, const TopoDS_Edge (&iSections)[2]) {
    if (_Surfaces[0].IsNull() || _Surfaces[1].IsNull()) return {};
    std::vector<CrossLine> lines;
    // A ring is cut into two halves, so that no border begins and ends at the same vertex. The
    // last line is a copy of the first with the same edges and vertices and only another place on
    // the surfaces, which closes the ring.
    if (_Step.IsClosed) {
      lines = {CutAcross(_Row.ShareAt(0)), CutAcross(_Row.ShareAt(iLength / 2))};
      CrossLine last = lines[0];
      SetPlace(last, _Row.ShareAt(iLength));
      lines.push_back(last);
    } else {
      for (const int end : {0, 1}) {
        CrossLine line;
        // Given end balls go before the cap or tip at the end. Without sections the strips get
        // edges of their own there.
        if (end == 1 && iEnd)
          line = iSections[0].IsNull() ? CutAcross(1) : EndAt(*iEnd, iSections);
        else if (_Step.Caps[end] < 0)
          line = EndAtTip(end);
        else
          line = EndOnCap(end, iLength);
        if (line.Between.IsNull()) return {};
        // Two edges for each cap, the start's first; StepEnd tells by this order which cap an edge
        // lies on.
        if (_Step.Caps[end] >= 0 && !(end == 1 && iEnd)) _Result.Ends.insert(_Result.Ends.end(), line.Edges, line.Edges + 2);
        lines.push_back(line);
      }
    }
    for (std::size_t i = 0; i + 1 < lines.size(); ++i) {
      // Made once for both balls, so that their faces share the edge and hang together.
      const TopoDS_Edge common =
          MakeBorder(_Surfaces[0]->UIso(1), lines[i].Middle, lines[i + 1].Middle, lines[i].Between, lines[i + 1].Between);
      for (const int ball : {0, 1}) MakeFace(ball, lines[i], lines[i + 1], common);
    }
    return _Result;
  }

 private:
  static void SetPlace(CrossLine& ioLine, double iPlace) {
    ioLine.Middle = ioLine.OnFloors[0] = ioLine.OnFloors[1] = iPlace;
    // A line with direction (1, 0) has u as its parameter, which is also that of the edges cut
    // straight across.
    for (Handle(Geom2d_Curve) & places : ioLine.Places) places = new Geom2d_Line({0, iPlace}, {1, 0});
  }
  CrossLine CutAcross(double iPlace) const {
    CrossLine line;
    SetPlace(line, iPlace);
    line.Between = MakeVertex(_Surfaces[0]->Value(1, iPlace));
    for (const int ball : {0, 1}) {
      line.Corners[ball] = MakeVertex(_Surfaces[ball]->Value(0, iPlace));
      line.Edges[ball] = MakeBorder(_Surfaces[ball]->VIso(iPlace), 0, 1, line.Corners[ball], line.Between);
    }
    return line;
  }
  CrossLine EndAtTip(int iEnd) const {
    BRep_Builder make;
    CrossLine line;
    // The row begins or ends with the tip itself, so the end's number 0 or 1 is also its place
    // along.
    SetPlace(line, iEnd);
    line.Between = line.Corners[0] = line.Corners[1] = MakeVertex(gp_Pnt(_Row.Tips[iEnd].XYZ()));
    // The surface still has a whole side in its parameters where it narrows to a point. An edge
    // without a curve closes the wire there.
    for (TopoDS_Edge& edge : line.Edges) {  // nothing in space
      make.MakeEdge(edge);
      make.Degenerated(edge, true);
      make.Add(edge, line.Between.Oriented(TopAbs_FORWARD));
      make.Add(edge, line.Between.Oriented(TopAbs_REVERSED));
    }
    return line;
  }
  CrossLine EndAt(const StepBalls& iEnd, const TopoDS_Edge (&iSections)[2]) const {
    CrossLine line;
    SetPlace(line, 1);
    // Sections that share no vertex give an empty line, which Run takes as a failure.
    if (!TopExp::CommonVertex(iSections[0], iSections[1], line.Between)) return {};
    for (const int ball : {0, 1}) {
      TopoDS_Vertex ends[2];
      TopExp::Vertices(iSections[ball], ends[0], ends[1]);
      // A section may run either way. Its other vertex is the corner on the floor, and the flag
      // lets MakeFace turn the edge rightly in the wire.
      line.IsFromFloor[ball] = !ends[0].IsSame(line.Between);
      line.Corners[ball] = ends[line.IsFromFloor[ball] ? 0 : 1];
      line.Edges[ball] = TopoDS::Edge(iSections[ball].Oriented(TopAbs_FORWARD));
      line.Places[ball] = PlaceSection(iSections[ball], iEnd.Centres[ball], iEnd.OnFloors[ball], iEnd.Between);
    }
    return line;
  }
  // Where the strips meet the surface of the face that the step runs into.
  CrossLine EndOnCap(int iEnd, double iLength) const {
    constexpr int pieces = 20;
    const int cap = _Step.Caps[iEnd];
    // A place on the step, both radii away from the cap or at its other end when the step is
    // shorter. The cap has to cross the strips between there and the end of the row.
    const double sum = _Step.Radii[0] + _Step.Radii[1],
                 inside = _Row.ShareAt(iEnd == 0 ? std::min(sum, iLength) : std::max(0.0, iLength - sum));
    const ZorMathInterval between{std::min<double>(inside, iEnd), std::max<double>(inside, iEnd)};
    CrossLine line;
    for (const int ball : {0, 1}) {
      std::vector<gp_Pnt> points;
      std::vector<gp_Pnt2d> places;
      // Kept from one point to the next as the start of the search.
      gp_Pnt2d foot = _Net.FindFoot(cap, gp_Vec(_Surfaces[ball]->Value(0, iEnd).XYZ()));
      for (int i = 0; i <= pieces; ++i) {
        const double across = double(i) / pieces;
        const auto heightOver = [&](double iPlace) {
          const gp_Vec point(_Surfaces[ball]->Value(across, iPlace).XYZ());
          foot = _Net.FindFoot(cap, point, &foot);
          const SurfacePoint at = _Net.Evaluate(cap, foot);
          return (point - at.Point) * at.Normal;
        };
        // On the step the strips have to lie behind the cap's surface, or no crossing can be told
        // from there.
        if (heightOver(inside) > 0) return {};
        const std::vector<double> met = ZorMathFindRoots(heightOver, between, {.Steps = 1});
        if (met.empty()) return {};
        places.emplace_back(across, met[0]);
        points.push_back(_Surfaces[ball]->Value(across, met[0]));
      }
      // The first point lies on the floor and the last on the common border.
      line.OnFloors[ball] = places.front().Y();
      line.Middle = places.back().Y();
      // Taken from the first ball only. The second one comes to the same point, and a vertex of
      // its own would part the strips.
      if (line.Between.IsNull()) line.Between = MakeVertex(points.back());
      line.Corners[ball] = MakeVertex(points.front());
      // Both curves run through their points from 0 to 1, so the edge has one parameter in space
      // and on the surface.
      line.Places[ball] = CurveThrough(places, 0, 1);
      line.Edges[ball] = MakeBorder(CurveThrough(points, 0, 1), 0, 1, line.Corners[ball], line.Between);
    }
    return line;
  }

  // Like its borders it doesn't run past itself.
  Handle(Geom_BSplineSurface) CutBetween(const CrossLine& iFrom, const CrossLine& iTo, int iBall) const {
    // The range has to hold the borders' ends and also the curve on a cap, which may bulge beyond
    // them. Straight cuts are lines, so the cast gives null and they are passed over.
    double low = std::min(iFrom.OnFloors[iBall], iFrom.Middle), high = std::max(iTo.OnFloors[iBall], iTo.Middle);
    for (const CrossLine* const line : {&iFrom, &iTo})
      if (const auto places = Handle(Geom2d_BSplineCurve)::DownCast(line->Places[iBall]); !places.IsNull())
        for (const gp_Pnt2d& pole : places->Poles()) {  // the curve lies between them
          low = std::min(low, pole.Y());
          high = std::max(high, pole.Y());
        }
    const Handle(Geom_BSplineSurface) surface = Handle(Geom_BSplineSurface)::DownCast(_Surfaces[iBall]->Copy());
    surface->Segment(0, 1, std::max(0.0, low), std::min(1.0, high));
    return surface;
  }
  void MakeFace(int iBall, const CrossLine& iFrom, const CrossLine& iTo, const TopoDS_Edge& iCommon) {
    // The wire goes round the surface's parameters: across at the start, along u = 1, back across
    // at the end, and back along u = 0.
    BRep_Builder make;
    const Handle(Geom_BSplineSurface) surface = CutBetween(iFrom, iTo, iBall);
    TopoDS_Face face;
    make.MakeFace(face, surface, 1e-7);
    const TopoDS_Edge track =
        MakeBorder(surface->UIso(0), iFrom.OnFloors[iBall], iTo.OnFloors[iBall], iFrom.Corners[iBall], iTo.Corners[iBall]);
    // Lines with direction (0, 1) have v as their parameter, like the borders cut from the
    // surface.
    make.UpdateEdge(track, new Geom2d_Line({0, 0}, {0, 1}), face, 1e-7);
    make.UpdateEdge(iCommon, new Geom2d_Line({1, 0}, {0, 1}), face, 1e-7);
    TopoDS_Wire wire;
    make.MakeWire(wire);
    const auto add = [&](const CrossLine& iLine, bool iIsStart) {
      const TopoDS_Edge& edge = iLine.Edges[iBall];
      make.UpdateEdge(edge, iLine.Places[iBall], face, 1e-7);
      // An edge without a curve in space has no range of its own yet, so it gets one on the face.
      if (BRep_Tool::Degenerated(edge)) make.Range(edge, face, 0, 1);
      // At the start the wire goes from the floor to the common border and at the end back. An
      // edge that already runs that way is used forward, others reversed.
      make.Add(wire, edge.Oriented(iLine.IsFromFloor[iBall] == iIsStart ? TopAbs_FORWARD : TopAbs_REVERSED));
    };
    add(iFrom, true);
    make.Add(wire, iCommon.Oriented(TopAbs_FORWARD));
    add(iTo, false);
    make.Add(wire, track.Oriented(TopAbs_REVERSED));
    wire.Closed(true);
    make.Add(face, wire);

    // A place with balls between both.
    int place = 1;
    while (place + 2 < _Row.Size() && _Row.ParamOf(place) < (iFrom.Middle + iTo.Middle) / 2) ++place;
    gp_Pnt point;
    gp_Vec across, along;
    surface->D1(0.5, _Row.ParamOf(place), point, across, along);
    // The faces' normals have to point out of the matter. The upper ball lies inside of it, so
    // there the normal points away from the centre; the lower one lies outside, so there it points
    // to the centre.
    const gp_Vec fromCentre = gp_Vec(point.XYZ()) - _Row.Places[place]->Centres[iBall];
    const bool isOutwards = (across ^ along) * fromCentre * (iBall == 0 ? 1 : -1) > 0;
    _Result.Faces[iBall].push_back(TopoDS::Face(face.Oriented(isOutwards ? TopAbs_FORWARD : TopAbs_REVERSED)));
    _Result.Tracks[iBall].push_back(track);
  }

  const FaceNet& _Net;
  const LowStep& _Step;
  const BallRow& _Row;
  Handle(Geom_BSplineSurface) _Surfaces[2];
  StepFaces _Result;
};

}  // namespace

// Gives the balls that touch the wall as well as each other, where the strips part. None where the
// step stays low along its whole length.
std::optional<StepBalls> FindStepBalls(const FaceNet& iNet, const LowStep& iStep) {
  const BallFinder finder(iNet, iStep);
  bool isBelowSteepRim = false;
  const double length = finder.FindHighPlace(isBelowSteepRim);
  std::optional<StepBalls> balls = length > 0 ? finder.FindAt(length, true, false) : std::nullopt;
  if (balls) balls->IsBelowSteepRim = isBelowSteepRim;
  // Below a steep rim the place is only the last sample with a section, so balls found from there
  // count just when they touch their faces within their borders.
  return balls && isBelowSteepRim && !finder.AreOnTheirFaces(*balls) ? std::nullopt : balls;
}

StepFaces MakeStepFaces(const FaceNet& iNet, const LowStep& iStep, const StepBalls* iEnd, const TopoDS_Edge (&iSections)[2]) {
  ZorGoOn();
  const BallFinder finder(iNet, iStep);
  if (!(finder.GetLength() > 0)) return {};
  // An end that is neither closed, nor at a cap, nor given by balls must be a tip, and there both
  // rims have to meet within 1e-6.
  for (const int end : {0, 1})
    if (!iStep.IsClosed && iStep.Caps[end] < 0 && !(end == 1 && iEnd) && !finder.AreMeeting(end)) return {};
  // StepMaker keeps a reference to the row, so it has to live until Run is through.
  const BallRow row = FindRow(finder, iStep, iEnd);
  if (row.Places.empty()) return {};
  return StepMaker(iNet, iStep, row, iEnd != nullptr).Run(finder.GetLength(), iEnd, iSections);
}

TopoDS_Shell MakePointedFillet(const FaceNet& iNet, const LowStep& iStep) {
  // Where the step gets as high as both balls the fillet ends there with straight cuts, as no
  // sections are given; otherwise it covers the whole step.
  const std::optional<StepBalls> end = FindStepBalls(iNet, iStep);
  const StepFaces fillet = MakeStepFaces(iNet, iStep, end ? &*end : nullptr);
  if (fillet.Faces[0].empty()) return {};
  BRep_Builder make;
  TopoDS_Shell shell;
  make.MakeShell(shell);
  // Faces are put in as they are, with no sewing: they already share the common edges and those
  // across. A failed fillet has given a null shell before this.
  for (const std::vector<TopoDS_Face>& faces : fillet.Faces)
    for (const TopoDS_Face& face : faces) make.Add(shell, face);
  return shell;
}
