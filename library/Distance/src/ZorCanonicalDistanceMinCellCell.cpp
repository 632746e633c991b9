/*
 * Measures the smallest distance of two cells by formula when they are points, lines, circles,
 * planes, cylinders or spheres. Each cell is reduced to a canonical form; Measure puts the cell of
 * higher dimension first and picks a class by both dimensions. That class proposes pairs of points
 * in Compute, often on the endless carriers, and Run takes the nearest pair that IsValid finds on
 * both bounded cells. A proposal off its cell is therefore harmless, but a missing one lets a
 * farther pair win.
 */
#include "Distance/ZorCanonicalDistanceMinCellCell.h"

#include "ZorDistanceUtilities.h"

using Kind = ZorCanonicalForm::Kind;

// Type stays Other unless a branch recognises the curve or surface, and Measure then answers
// NoClosedForm. The ends are in the parameters of the edge's curve: lengths along a line, radians
// round a circle.
ZorCanonicalForm::ZorCanonicalForm(ZorCell* iCell) : Type(Kind::Other) {
  if (iCell->GetDimension() == 0) {
    Type = Kind::Point;
    Origin = static_cast<const ZorVertex*>(iCell)->GetMathPoint();
  } else if (iCell->GetDimension() == 1) {
    const ZorDistancePointOnCell edge = ZorDistancePointOnCell::OnEdge(static_cast<ZorEdge*>(iCell), 0);
    Ends = {edge.Low[0], edge.High[0]};
    if (edge.Curve->GetTypeCode() == ZorType::Line) {
      const ZorMathLine line = static_cast<const ZorLine*>(edge.Curve)->GetMathLine();
      Type = Kind::Line;
      Origin = line.GetOrigin();
      Axis = line.GetDirection();
    } else if (edge.Curve->GetTypeCode() == ZorType::Circle) {
      const auto* const circle = static_cast<const ZorCircle*>(edge.Curve);
      Type = Kind::Circle;
      Origin = circle->GetCenter();
      Axis = circle->GetNormal();
      // Angles are counted from the circle's own parameter 0, so that EvalPoint and the atan2 in
      // FindOnEdge agree with the ends of the edge.
      First = ZorMathDirection(circle->EvalPoint(0) - Origin);
      Radius = circle->GetRadius();
    }
  } else if (iCell->GetDimension() == 2) {
    const ZorSurface* const surface = static_cast<const ZorFace*>(iCell)->GetSurface();
    const int type = surface->GetTypeCode();
    if (type == ZorType::Plane) {
      const ZorMathPlane plane = static_cast<const ZorPlane*>(surface)->GetMathPlane();
      Type = Kind::Plane;
      Origin = plane.GetOrigin();
      Axis = plane.GetNormal();
      First = plane.GetFirstDirection();
    } else if (type == ZorType::Cylinder || type == ZorType::Sphere) {
      const auto* const round = static_cast<const ZorQuadric*>(surface);
      const ZorMathAxis frame = round->GetAxis();
      Type = type == ZorType::Cylinder ? Kind::Cylinder : Kind::Sphere;
      Origin = frame.Origin;
      Axis = frame.Third;
      First = frame.First;
      Radius = round->GetRadius();
    }
  }
}

// The form as placed by its body. Radius and ends are taken over unchanged, so the placement has
// to keep lengths. For a circle the axis is rebuilt from two placed directions in its plane: with
// First = X, Axis = Z and a mirror of X, First becomes -X, Y stays, and -X ^ Y gives -Z. Then Axis
// ^ First is Y again and the angles still run the right way.
ZorCanonicalForm::ZorCanonicalForm(const ZorCanonicalForm& iOwn, const ZorDistancePlacement& iPlacement)
    : Type(iOwn.Type),
      Origin(iPlacement * iOwn.Origin),
      Axis(iPlacement * iOwn.Axis),
      First(iPlacement * iOwn.First),
      Radius(iOwn.Radius),
      Ends(iOwn.Ends) {
  // A mirror turns circles the other way round.
  if (Type == Kind::Circle) Axis = First ^ (iPlacement * (iOwn.Axis ^ iOwn.First));
}

// For edges only: the parameter is a length on a line and an angle on a circle. Whether it lies
// between the ends isn't checked here.
ZorMathPoint ZorCanonicalForm::EvalPoint(double iParam) const {
  if (Type == Kind::Line) return Origin + Axis * iParam;
  return Origin + (First * std::cos(iParam) + (Axis ^ First) * std::sin(iParam)) * Radius;
}

// Rounding is how far a point may lie beyond the ends or limits of a cell and still belong to it.
// Middles closer than SameMiddle count as one, since the direction between them would be noise.
static constexpr double Rounding = 1e-6, SameMiddle = 1e-9;  // mm

// Undoes the placement, translation first and then the turn, because the cell's ends, limits and
// geometry are known in its own coordinates. Without a placement both spaces are the same. On
// success the place is left in `_Place`, from where Run reads it; for a vertex its own point
// replaces the proposed one.
bool ZorCanonicalDistanceMinCellCell::PointOnCellData::IsValid(const ZorMathPoint& iPoint) {
  _Place.Point = _Placement
                     ? ZorMathPoint() + _Placement->TurnBack(iPoint - ZorMathPoint() - _Placement->GetMap().GetTranslation())
                     : iPoint;
  if (_Cell->GetDimension() == 1) return FindOnEdge();
  if (_Cell->GetDimension() == 2) return FindOnFace();
  _Place = ZorDistancePointOnCell::OnVertex(static_cast<ZorVertex*>(_Cell));
  return true;
}

bool ZorCanonicalDistanceMinCellCell::PointOnCellData::FindOnEdge() {
  auto* const edge = static_cast<ZorEdge*>(_Cell);
  const ZorMathPoint point = _Place.Point;
  const ZorMathVector place = point - _Own.Origin;
  double param = place * _Own.Axis, slack = Rounding;
  if (_Own.Type == Kind::Circle) {
    // The slack is a length, so on a circle it is turned into an angle: at a radius of 10 mm it is
    // 1e-7.
    slack /= _Own.Radius;
    param = std::atan2(place * (_Own.Axis ^ _Own.First), place * _Own.First);
    // Adds full turns until the angle is the first one not below the low end less the slack. With
    // ends 3 and 5, an atan2 of -2 becomes 4.28 and is inside. Without the slack here, an angle a
    // hair below the low end would jump a whole turn and be refused.
    param += Zor2PI * std::ceil((_Own.Ends.Low - slack - param) / Zor2PI);
  }
  if (param < _Own.Ends.Low - slack || param > _Own.Ends.High + slack) return false;
  _Place = ZorDistancePointOnCell::OnEdge(edge, param);
  // OnEdge has just replaced the whole place, so the point looked for is put back before the site
  // is settled.
  _Place.Point = point;
  return ZorSettleSite(_Place);
}

bool ZorCanonicalDistanceMinCellCell::PointOnCellData::FindOnFace() {
  auto* const face = static_cast<ZorFace*>(_Cell);
  const ZorMathPoint point = _Place.Point;
  ZorSurParam param;
  if (_Own.Type == Kind::Plane) {
    const ZorMathVector place = point - _Own.Origin;
    // The two parameters of a plane are lengths along its first direction and the one square to
    // it.
    param = {place * _Own.First, place * (_Own.Axis ^ _Own.First)};
  } else {
    if (!face->GetSurface()->GetParam(point, param)) return false;
    // U on cylinders and spheres is a length, not an angle, so a turn is the circumference. At
    // radius 10 it is 62.83: with a low limit of 50, a U of -5 becomes 57.83.
    const double turn = Zor2PI * _Own.Radius;
    param.U += turn * std::ceil((face->GetLimits()->GetLow().U - Rounding - param.U) / turn);
  }
  if (!face->GetLimits()->IsContaining(param, Rounding)) return false;
  _Place = ZorDistancePointOnCell::OnFace(face, param);
  _Place.Point = point;
  return ZorSettleSite(_Place);
}

// Keeps the list sorted by insertion, the nearest first and equal ones in the order they came.
// Pairs at the bound or beyond are dropped. The bound isn't tightened by a nearer pair, as that
// one may yet prove to lie off its cell.
void ZorCanonicalDistanceMinCellCell::Candidates::Add(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond) {
  const double square = (iSecond - iFirst).SquareNorm();
  if (square >= _Square) return;
  int place = _Count++;
  for (; place > 0 && square < _List[place - 1].SquareDistance; place--) _List[place] = _List[place - 1];
  _List[place] = {iFirst, iSecond, square};
}

double ZorCanonicalDistanceMinCellCell::GetAngle() const {
  return ZorDistanceUtilities::GetAngleTolerance(_First.GetCell()->GetFactory());
}

// NoClosedForm means that the formulas don't cover this pair of shapes. NoMinimum means that they
// do, but no proposal below the bound lies on both cells; this is also the answer when Compute
// succeeds without proposing anything. `oResult` is written only when a pair is found.
ZorCanonicalDistanceMinCellCell::Answer ZorCanonicalDistanceMinCellCell::Run(double iBound, ZorDistanceBodyBodyResult& oResult) {
  Candidates candidates(iBound);
  if (!Compute(candidates)) return Answer::NoClosedForm;
  for (const Candidate& candidate : candidates.Get()) {
    // The second cell is the simpler one.
    if (!_Second.IsValid(candidate.Point2) || !_First.IsValid(candidate.Point1)) continue;
    // The distance is measured anew between the places that IsValid left, not taken from the
    // candidate.
    oResult = {_First.GetPoint().DistanceTo(_Second.GetPoint()), {_First.GetPlace(), _Second.GetPlace()}};
    return Answer::Found;
  }
  return Answer::NoMinimum;
}

namespace {

ZorMathPoint ProjectOnAxis(const ZorCanonicalForm& iForm, const ZorMathPoint& iPoint) {
  return iForm.Origin + iForm.Axis * ((iPoint - iForm.Origin) * iForm.Axis);
}
ZorMathPoint ProjectOnPlane(const ZorCanonicalForm& iPlane, const ZorMathPoint& iPoint) {
  return iPoint - iPlane.Axis * ((iPoint - iPlane.Origin) * iPlane.Axis);
}
// From the middle towards the point as far as the radius; with any direction from the middle itself.
ZorMathPoint ProjectOnRound(const ZorCanonicalForm& iRound, const ZorMathPoint& iPoint) {
  const ZorMathPoint middle = iRound.Type == Kind::Cylinder ? ProjectOnAxis(iRound, iPoint) : iRound.Origin;
  const ZorMathVector aside = iPoint - middle;
  const double distance = aside.Norm();
  return middle + (distance > 0 ? aside / distance : iRound.First) * iRound.Radius;
}
ZorMathPoint ProjectOnFace(const ZorCanonicalForm& iForm, const ZorMathPoint& iPoint) {
  return iForm.Type == Kind::Plane ? ProjectOnPlane(iForm, iPoint) : ProjectOnRound(iForm, iPoint);
}
// The nearest point of the full circle, even where the edge is but an arc of it. From a point on
// the axis the whole circle is equally far, and the place at angle 0 stands for it.
ZorMathPoint ProjectOnCircle(const ZorCanonicalForm& iCircle, const ZorMathPoint& iPoint) {
  const ZorMathVector aside = ProjectOnPlane(iCircle, iPoint) - iCircle.Origin;
  const double distance = aside.Norm();
  return iCircle.Origin + (distance > 0 ? aside / distance : iCircle.First) * iCircle.Radius;
}
// Half the length of a chord so far from the middle.
double FindHalfChord(double iRadius, double iDistance) {
  // Zero when the distance exceeds the radius, so callers can use it as the sign that nothing is
  // cut. Radius 5 and distance 3 give 4, distance 6 gives 0.
  return std::sqrt(std::max(iRadius * iRadius - iDistance * iDistance, 0.0));
}

// Two edges, or an edge and a vertex.
class ZorCanonicalDistanceMinEdgeEdge final : public ZorCanonicalDistanceMinCellCell {
 public:
  using ZorCanonicalDistanceMinCellCell::ZorCanonicalDistanceMinCellCell;

 private:
  // A circle is compared with a vertex only; against another edge there is no closed form here.
  bool Compute(Candidates& oCandidates) const override {
    const ZorCanonicalForm &first = GetFirst(), &second = GetSecond();
    if (first.Type == Kind::Line && second.Type == Kind::Line) {
      CompareLines(first, second, oCandidates);
    } else if (second.Type != Kind::Point) {
      return false;
    } else if (first.Type == Kind::Line) {
      const double foot = (second.Origin - first.Origin) * first.Axis;
      // Distance grows steadily to both sides of the foot, so clamping it to the ends gives the
      // nearest point of the segment at once.
      oCandidates.Add(first.EvalPoint(std::clamp(foot, first.Ends.Low, first.Ends.High)), second.Origin);
    } else {
      oCandidates.Add(ProjectOnCircle(first, second.Origin), second.Origin);
      // The ends serve arcs that don't contain the circle's nearest place. They also cover a
      // vertex on the axis: the place at angle 0 may be off the arc, but the ends are just as far.
      for (const double end : {first.Ends.Low, first.Ends.High}) oCandidates.Add(first.EvalPoint(end), second.Origin);
    }
    return true;
  }

  // Of parallel ones an end of the second and the place beside it, if the first reaches that far; else an end of the first.
  static void CompareLines(const ZorCanonicalForm& iFirst, const ZorCanonicalForm& iSecond, Candidates& oCandidates) {
    const ZorMathVector apart = iFirst.Origin - iSecond.Origin;
    // At the nearest places each parameter follows from the other: one = cosine * other - first,
    // and other = cosine * one + second. Putting the second into the first gives the quotient
    // below. Take a first line along X from 0 to 10, and a second along Y from (4, 2) with ends 0
    // and 5: first is -4, second -2, so one is 4 and the foot -2 is clamped to 0. The distance is
    // 2.
    const double first = iFirst.Axis * apart, second = iSecond.Axis * apart, cosine = iFirst.Axis * iSecond.Axis;
    const double square = 1 - cosine * cosine;  // of the sine
    const auto limit = [](double param, const ZorCanonicalForm& line) {
      return std::clamp(param, line.Ends.Low, line.Ends.High);
    };
    // This start also serves parallel lines that don't overlap. With 0 to 10 and 12 to 15 on one
    // axis, the foot of 0 is clamped to the second's end at 12, and the last correction moves the
    // first place to 10.
    double one = iFirst.Ends.Low;
    // Nearly parallel lines would divide by almost nothing; the limit is a sine of 1e-7.
    if (square > 1e-14) {
      one = limit((cosine * second - first) / square, iFirst);
    } else {
      for (const double end : {iSecond.Ends.High, iSecond.Ends.Low})
        if (const double beside = cosine * end - first; limit(beside, iFirst) == beside) one = beside;
    }
    const double foot = cosine * one + second, other = limit(foot, iSecond);
    // Clamping returns an inside value unchanged, so the exact comparison tells whether the second
    // place was moved. If it was, the first place must follow it, or the pair would no longer be
    // nearest.
    if (other != foot) one = limit(cosine * other - first, iFirst);
    oCandidates.Add(iFirst.EvalPoint(one), iSecond.EvalPoint(other));
  }
};

// Where the edge comes nearest to the endless surface, or leaves it: one of its ends, or a place between them.
class ZorCanonicalDistanceMinFaceEdge final : public ZorCanonicalDistanceMinCellCell {
 public:
  using ZorCanonicalDistanceMinCellCell::ZorCanonicalDistanceMinCellCell;

 private:
  // Places between the ends come from the comparison for each pair of shapes. Those methods may
  // propose nothing, for instance when the edge is equally far everywhere, because the ends are
  // added afterwards. A plane and a line return earlier, as ComparePlaneLine adds the ends itself.
  bool Compute(Candidates& oCandidates) const override {
    const ZorCanonicalForm &face = GetFirst(), &edge = GetSecond();
    if (edge.Type == Kind::Line) {
      if (face.Type == Kind::Plane) return ComparePlaneLine(face, edge, oCandidates);
      if (face.Type == Kind::Cylinder) CompareCylinderLine(face, edge, oCandidates);
      if (face.Type == Kind::Sphere) CompareSphereLine(face, edge, oCandidates);
    } else {
      if (face.Type == Kind::Sphere) CompareSphereCircle(face, edge, oCandidates);
      if (face.Type == Kind::Plane) ComparePlaneCircle(face, edge, oCandidates);
      if (face.Type == Kind::Cylinder && !CompareCylinderCircle(face, edge, oCandidates)) return false;
    }
    for (const double end : {edge.Ends.Low, edge.Ends.High}) {
      const ZorMathPoint point = edge.EvalPoint(end);
      oCandidates.Add(ProjectOnFace(face, point), point);
    }
    return true;
  }

  static bool ComparePlaneLine(const ZorCanonicalForm& iPlane, const ZorCanonicalForm& iLine, Candidates& oCandidates) {
    // Height is that of the line's origin over the plane, with its sign, and rise is what one
    // millimetre along the line adds to it.
    const double rise = iLine.Axis * iPlane.Axis, height = (iLine.Origin - iPlane.Origin) * iPlane.Axis;
    const double low = height + iLine.Ends.Low * rise, high = height + iLine.Ends.High * rise;
    // Different signs rule out a rise of zero, so the division is defined. With height 2, rise
    // -0.5 and ends 0 and 10, the ends are at 2 and -3 and the crossing is at parameter 4. An end
    // exactly on the plane counts as above it; addEnd then gives it distance 0.
    if ((low < 0) != (high < 0)) {
      const ZorMathPoint crossing = iLine.EvalPoint(-height / rise);
      oCandidates.Add(crossing, crossing);
    }
    const auto addEnd = [&](double param, double above) {
      if (std::abs(above) >= oCandidates.GetBound()) return;
      const ZorMathPoint end = iLine.EvalPoint(param);
      oCandidates.Add(end - iPlane.Axis * above, end);
    };
    addEnd(iLine.Ends.Low, low);
    addEnd(iLine.Ends.High, high);
    return true;
  }

  static void ComparePlaneCircle(const ZorCanonicalForm& iPlane, const ZorCanonicalForm& iCircle, Candidates& oCandidates) {
    const ZorMathVector lean = iPlane.Axis ^ iCircle.Axis;
    // The length of the cross product is the sine between both planes, and so the most that a
    // millimetre within the circle's plane can climb.
    const double height = (iCircle.Origin - iPlane.Origin) * iPlane.Axis, rise = lean.Norm();
    // The circle comes no nearer than its middle's height less radius times rise. When the planes
    // are parallel it is equally far everywhere, and the ends added by Compute are enough.
    if (std::abs(height) - iCircle.Radius * rise >= oCandidates.GetBound() || rise < 1e-12) return;
    const ZorMathVector along = lean / rise, up = iCircle.Axis ^ along;  // in its plane
    // How far from the circle's middle, along the steepest direction, its plane meets the other
    // one. With height 6 and rise 0.5 this is -12: a circle of radius 20 crosses the plane 16 to
    // either side, while one of radius 10 stays clear and is nearest at -10, at height 1.
    const double across = -height / (up * iPlane.Axis);
    if (std::abs(across) < iCircle.Radius) {
      const double half = FindHalfChord(iCircle.Radius, across);
      for (const double side : {half, -half}) {
        const ZorMathPoint crossing = iCircle.Origin + up * across + along * side;
        oCandidates.Add(ProjectOnPlane(iPlane, crossing), crossing);
      }
    } else {
      const ZorMathPoint nearest = iCircle.Origin + up * std::copysign(iCircle.Radius, across);
      oCandidates.Add(ProjectOnPlane(iPlane, nearest), nearest);
    }
  }

  void CompareCylinderLine(const ZorCanonicalForm& iCylinder, const ZorCanonicalForm& iLine, Candidates& oCandidates) const {
    const ZorMathVector across = iCylinder.Axis ^ iLine.Axis, apart = iLine.Origin - iCylinder.Origin;
    const double sine = across.Norm();
    if (sine < GetAngle()) return;  // everywhere as far
    const double distance = std::abs(apart * across) / sine, param = (apart ^ iCylinder.Axis) * across / (sine * sine);
    if (distance - iCylinder.Radius >= oCandidates.GetBound()) return;
    // The line leaves the axis by only the sine for each unit of its length, so the half chord is
    // stretched by it. Radius 5, distance 3 and sine 0.5 give a half chord of 4 and 8 along the
    // line.
    const double half = FindHalfChord(iCylinder.Radius, distance) / sine;
    AddMiddle(iCylinder, iLine, param, half, oCandidates);
  }

  static void CompareSphereLine(const ZorCanonicalForm& iSphere, const ZorCanonicalForm& iLine, Candidates& oCandidates) {
    const double param = (iSphere.Origin - iLine.Origin) * iLine.Axis;
    const double distance = iLine.EvalPoint(param).DistanceTo(iSphere.Origin);
    if (distance - iSphere.Radius >= oCandidates.GetBound()) return;
    AddMiddle(iSphere, iLine, param, FindHalfChord(iSphere.Radius, distance), oCandidates);
  }

  // Its place nearest to the middle of the sphere, or farthest from it, or where it runs through.
  static void CompareSphereCircle(const ZorCanonicalForm& iSphere, const ZorCanonicalForm& iCircle, Candidates& oCandidates) {
    const ZorMathVector aside = ProjectOnPlane(iCircle, iSphere.Origin) - iCircle.Origin;
    const double distance = aside.Norm(), height = (iSphere.Origin - iCircle.Origin) * iCircle.Axis, radius = iCircle.Radius;
    if (distance < SameMiddle) return;  // everywhere as far
    const ZorMathVector towards = aside / distance, along = iCircle.Axis ^ towards;
    // Where the circle meets the sphere, measured from the circle's middle towards the sphere's.
    // With both middles 10 apart in the circle's plane, circle radius 6 and sphere radius 8 it is
    // 3.6, and the half chord is 4.8. A value beyond the circle's radius means that they don't
    // meet.
    const double across =
        (height * height + distance * distance + radius * radius - iSphere.Radius * iSphere.Radius) / (2 * distance);
    const auto add = [&](const ZorMathPoint& point) { oCandidates.Add(ProjectOnRound(iSphere, point), point); };
    if (std::abs(across) < radius) {
      const double half = FindHalfChord(radius, across);
      for (const double side : {half, -half}) add(iCircle.Origin + towards * across + along * side);
    } else {
      // Both extremes are needed: a circle outside the sphere is nearest at the near one, a circle
      // inside it at the far one.
      for (const double side : {radius, -radius}) add(iCircle.Origin + towards * side);
    }
  }

  // Next to the middle of a line beside a round surface, or where it runs through.
  static void AddMiddle(const ZorCanonicalForm& iRound, const ZorCanonicalForm& iLine, double iParam, double iHalf,
                        Candidates& oCandidates) {
    for (const double side : {iHalf, -iHalf}) {
      const double param = iParam + side;
      // No slack is needed, since Compute adds the ends of the edge anyway.
      if (param < iLine.Ends.Low || param > iLine.Ends.High) continue;
      const ZorMathPoint point = iLine.EvalPoint(param);
      oCandidates.Add(ProjectOnRound(iRound, point), point);
      // The line touches or passes by, so the other side would be the same place again.
      if (iHalf == 0) return;
    }
  }

  // Only circles square to the axis or in a plane along it have formulas here. A slanting one
  // makes Compute fail before the ends are added, so that they aren't taken for the minimum.
  bool CompareCylinderCircle(const ZorCanonicalForm& iCylinder, const ZorCanonicalForm& iCircle, Candidates& oCandidates) const {
    const double angle = GetAngle();
    if ((iCylinder.Axis ^ iCircle.Axis).SquareNorm() < angle * angle)
      CompareCircleAcross(iCylinder, iCircle, oCandidates);
    else if (std::abs(iCylinder.Axis * iCircle.Axis) < angle)
      CompareCircleAlong(iCylinder, iCircle, oCandidates);
    else
      return false;
    return true;
  }

  // The circle lies in a cross-section of the cylinder: two circles in a plane. Round one middle they are everywhere as far.
  static void CompareCircleAcross(const ZorCanonicalForm& iCylinder, const ZorCanonicalForm& iCircle, Candidates& oCandidates) {
    const ZorMathPoint middle = ProjectOnAxis(iCylinder, iCircle.Origin);
    const double distance = middle.DistanceTo(iCircle.Origin), radius = iCylinder.Radius, other = iCircle.Radius;
    if (distance < SameMiddle) return;
    const ZorMathVector aside = (iCircle.Origin - middle) / distance;
    if (distance >= radius + other) {
      oCandidates.Add(middle + aside * radius, iCircle.Origin - aside * other);
    } else if (distance <= std::abs(radius - other)) {
      // The smaller circle lies inside the larger one, and the gap is narrowest where the smaller
      // is shifted to. With cylinder radius 2, circle radius 10 and middles 3 apart, the gap is 5
      // on the side away from the circle's middle and 11 on the other.
      const ZorMathVector nearest = radius < other ? -aside : aside;
      oCandidates.Add(middle + nearest * radius, iCircle.Origin + nearest * other);
    } else {
      // The common chord, measured from the cylinder's axis. Radii 5 and 3 with middles 4 apart
      // give 4, and the circles cross 3 to either side of it.
      const double across = (radius * radius - other * other + distance * distance) / (2 * distance);
      const ZorMathVector along = (iCylinder.Axis ^ aside) * FindHalfChord(radius, across);
      for (const double side : {1.0, -1.0}) {
        const ZorMathPoint crossing = middle + aside * across + along * side;
        oCandidates.Add(crossing, crossing);
      }
    }
  }

  // The axis runs along the circle's plane, which cuts the cylinder in two lines or passes by. Between the lines, and beside
  // them, the circle is nearest where it reaches farthest to either side; an arc may have but one of these places.
  static void CompareCircleAlong(const ZorCanonicalForm& iCylinder, const ZorCanonicalForm& iCircle, Candidates& oCandidates) {
    const ZorMathVector across = iCylinder.Axis ^ iCircle.Axis, aside = iCircle.Origin - ProjectOnAxis(iCylinder, iCircle.Origin);
    // The two lines lie at plus and minus half from the axis, and centre is the offset of the
    // circle's middle on the same scale. Half is zero when the plane touches the cylinder or
    // passes by; the single line is then the one nearest to the axis.
    const double centre = aside * across, half = FindHalfChord(iCylinder.Radius, aside * iCircle.Axis);
    const auto add = [&](const ZorMathPoint& point) { oCandidates.Add(ProjectOnRound(iCylinder, point), point); };
    int count = 0;
    for (const double line : {half, -half}) {
      const double distance = line - centre;
      if (std::abs(distance) > iCircle.Radius || (half == 0 && count > 0)) continue;
      count++;
      const double rise = FindHalfChord(iCircle.Radius, distance);
      for (const double side : {rise, -rise}) add(iCircle.Origin + across * distance + iCylinder.Axis * side);
    }
    // Example with lines at 4 and -4: a circle of radius 6 about 0 reaches both and is done. One
    // of radius 2 about 3 reaches only the line at 4, so its extremes at 5 and 1 are added too.
    if (count == 2) return;  // to either side it leads away
    for (const double side : {iCircle.Radius, -iCircle.Radius}) add(iCircle.Origin + across * side);
  }
};

// Planes and cylinders are nearest to a plane at a border, and so are cylinders side by side.
class ZorCanonicalDistanceMinFaceFace final : public ZorCanonicalDistanceMinCellCell {
 public:
  using ZorCanonicalDistanceMinCellCell::ZorCanonicalDistanceMinCellCell;

 private:
  // Returning true without a candidate makes Run answer NoMinimum: nothing inside both faces needs
  // to be considered. This holds for two planes, a plane and a cylinder, and parallel cylinders.
  // Crossing cylinders, and a cylinder with a sphere, have no formula here.
  bool Compute(Candidates& oCandidates) const override {
    const ZorCanonicalForm &first = GetFirst(), &second = GetSecond();
    if (first.Type == Kind::Sphere && second.Type == Kind::Sphere) {
      CompareSpheres(first, second, oCandidates);
      return true;
    }
    if (first.Type == Kind::Cylinder && second.Type == Kind::Cylinder)
      return (first.Axis ^ second.Axis).SquareNorm() < GetAngle() * GetAngle();
    if (first.Type != Kind::Plane && second.Type != Kind::Plane) return false;
    const bool isSphereFirst = first.Type == Kind::Sphere;
    if (!isSphereFirst && second.Type != Kind::Sphere) return true;
    const ZorCanonicalForm &plane = isSphereFirst ? second : first, &sphere = isSphereFirst ? first : second;
    ZorMathPoint foot = ProjectOnPlane(plane, sphere.Origin), point;
    const double height = foot.DistanceTo(sphere.Origin);
    if (height > sphere.Radius)
      point = ProjectOnRound(sphere, foot);
    else  // any point of the circle where they cross: it leaves neither face without crossing a border
      point = foot = foot + plane.First * FindHalfChord(sphere.Radius, height);
    // Plane and sphere may come in either order, and the candidate must keep the order of the
    // cells.
    isSphereFirst ? oCandidates.Add(point, foot) : oCandidates.Add(foot, point);
    return true;
  }

  // On the line through both middles; round one middle they are everywhere as far.
  static void CompareSpheres(const ZorCanonicalForm& iFirst, const ZorCanonicalForm& iSecond, Candidates& oCandidates) {
    const ZorMathVector apart = iSecond.Origin - iFirst.Origin;
    const double distance = apart.Norm(), radius = iFirst.Radius, other = iSecond.Radius;
    if (distance < SameMiddle) return;
    const ZorMathVector towards = apart / distance;
    if (distance >= radius + other) {
      oCandidates.Add(iFirst.Origin + towards * radius, iSecond.Origin - towards * other);
    } else if (distance <= std::abs(radius - other)) {
      const ZorMathVector nearest = radius < other ? -towards : towards;
      oCandidates.Add(iFirst.Origin + nearest * radius, iSecond.Origin + nearest * other);
    } else {  // any point of the circle where they cross
      const double across = (radius * radius - other * other + distance * distance) / (2 * distance);
      // Some direction square to the line of middles is needed. The sphere's axis serves unless it
      // runs nearly along that line, where the product would be close to null; then the first
      // direction does.
      const ZorMathVector square = towards ^ (std::abs(towards * iFirst.Axis) < 0.9 ? iFirst.Axis : iFirst.First);
      const ZorMathPoint crossing = iFirst.Origin + towards * across + square * (FindHalfChord(radius, across) / square.Norm());
      oCandidates.Add(crossing, crossing);
    }
  }
};

// One proposal is enough: the foot on the endless surface. If it falls outside the face, Run
// answers NoMinimum.
class ZorCanonicalDistanceMinFaceVertex final : public ZorCanonicalDistanceMinCellCell {
 public:
  using ZorCanonicalDistanceMinCellCell::ZorCanonicalDistanceMinCellCell;

 private:
  bool Compute(Candidates& oCandidates) const override {
    oCandidates.Add(ProjectOnFace(GetFirst(), GetSecond().Origin), GetSecond().Origin);
    return true;
  }
};

}  // namespace

// The classes expect the cell of higher dimension first, so the other order is measured swapped
// and the sites of a found result are swapped back to the caller's order. Two vertices get
// NoClosedForm, as does a cell whose form is Other.
ZorCanonicalDistanceMinCellCell::Answer ZorCanonicalDistanceMinCellCell::Measure(PointOnCellData& ioFirst,
                                                                                 PointOnCellData& ioSecond, double iBound,
                                                                                 ZorDistanceBodyBodyResult& oResult) {
  const int first = ioFirst.GetCell()->GetDimension(), second = ioSecond.GetCell()->GetDimension();
  if (first < second) {
    const Answer answer = Measure(ioSecond, ioFirst, iBound, oResult);
    if (answer == Answer::Found) std::swap(oResult.Sites[0], oResult.Sites[1]);
    return answer;
  }
  if (ioFirst.GetForm().Type == Kind::Other || ioSecond.GetForm().Type == Kind::Other || first == 0) return Answer::NoClosedForm;
  if (first == 1) return ZorCanonicalDistanceMinEdgeEdge(ioFirst, ioSecond).Run(iBound, oResult);
  if (second == 0) return ZorCanonicalDistanceMinFaceVertex(ioFirst, ioSecond).Run(iBound, oResult);
  if (second == 1) return ZorCanonicalDistanceMinFaceEdge(ioFirst, ioSecond).Run(iBound, oResult);
  return ZorCanonicalDistanceMinFaceFace(ioFirst, ioSecond).Run(iBound, oResult);
}
