#include "Distance/ZorCanonicalDistanceMinCellCell.h"

using Kind = ZorCanonicalForm::Kind;

ZorCanonicalForm::ZorCanonicalForm(ZorCell* iCell) : Type(Kind::Other) {
  if (iCell->GetDimension() == 0) {
    Type = Kind::Point;
    Origin = static_cast<const ZorVertex*>(iCell)->GetMathPoint();
  } else if (iCell->GetDimension() == 1) {
    const ZorCurve* const curve = ZorDistancePointOnCell::OnEdge(static_cast<ZorEdge*>(iCell), 0).Curve;
    if (curve->GetTypeCode() == ZorType::Line) {
      const ZorMathLine line = static_cast<const ZorLine*>(curve)->GetMathLine();
      Type = Kind::Line;
      Origin = line.GetOrigin();
      Axis = line.GetDirection();
    } else if (curve->GetTypeCode() == ZorType::Circle) {
      const auto* const circle = static_cast<const ZorCircle*>(curve);
      Type = Kind::Circle;
      Origin = circle->GetCenter();
      Axis = circle->GetNormal();
      First = ZorMathDirection(curve->EvalPoint(0) - Origin);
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

ZorCanonicalForm::ZorCanonicalForm(const ZorCanonicalForm& iOwn, const ZorDistancePlacement& iPlacement)
    : Type(iOwn.Type),
      Origin(iPlacement * iOwn.Origin),
      Axis(iPlacement * iOwn.Axis),
      First(iPlacement * iOwn.First),
      Radius(iOwn.Radius) {}

static constexpr double Rounding = 1e-6;  // mm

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
  _Place = ZorDistancePointOnCell::OnEdge(edge, 0);
  double param = place * _Own.Axis, slack = Rounding;
  if (_Own.Type == Kind::Circle) {
    slack /= _Own.Radius;
    param = std::atan2(place * (_Own.Axis ^ _Own.First), place * _Own.First);
    param += Zor2PI * std::ceil((_Place.Low[0] - slack - param) / Zor2PI);
  }
  if (param < _Place.Low[0] - slack || param > _Place.High[0] + slack) return false;
  _Place.Param[0] = std::clamp(param, _Place.Low[0], _Place.High[0]);
  _Place.Point = point;
  return ZorSettleSite(_Place);
}

bool ZorCanonicalDistanceMinCellCell::PointOnCellData::FindOnFace() {
  auto* const face = static_cast<ZorFace*>(_Cell);
  const ZorMathPoint point = _Place.Point;
  ZorSurParam param;
  if (_Own.Type == Kind::Plane) {
    const ZorMathVector place = point - _Own.Origin;
    param = {place * _Own.First, place * (_Own.Axis ^ _Own.First)};
  } else {
    if (!face->GetSurface()->GetParam(point, param)) return false;
    const double turn = Zor2PI * _Own.Radius;
    param.U += turn * std::ceil((face->GetLimits()->GetLow().U - Rounding - param.U) / turn);
  }
  if (!face->GetLimits()->IsContaining(param, Rounding)) return false;
  _Place = ZorDistancePointOnCell::OnFace(face, param);
  _Place.Point = point;
  return ZorSettleSite(_Place);
}

static double FindSmallestAngle(const ZorGeoFactory* iFactory) {
  return iFactory->GetResolution() / (2 * ZorSQRT3 * iFactory->GetModelSize());
}

ZorCanonicalDistanceMinCellCell::ZorCanonicalDistanceMinCellCell(PointOnCellData& ioFirst, PointOnCellData& ioSecond)
    : _First(ioFirst), _Second(ioSecond), _Angle(FindSmallestAngle(ioFirst.GetCell()->GetFactory())) {}

ZorCanonicalDistanceMinCellCell::Answer ZorCanonicalDistanceMinCellCell::Run(double iBound, ZorDistanceBodyBodyResult& oResult) {
  Candidates candidates;
  const Answer answer = Compute(candidates);
  if (answer != Answer::Found) return answer;
  for (const Candidate& candidate : candidates.Get()) {
    if (candidate.Point1.DistanceTo(candidate.Point2) >= iBound) break;
    // The second cell is the simpler one.
    if (!_Second.IsValid(candidate.Point2) || !_First.IsValid(candidate.Point1)) continue;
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
// Half the length of a chord so far from the middle.
double FindHalfChord(double iRadius, double iDistance) {
  return std::sqrt(std::max(iRadius * iRadius - iDistance * iDistance, 0.0));
}

class ZorCanonicalDistanceMinEdgeEdge final : public ZorCanonicalDistanceMinCellCell {
 public:
  using ZorCanonicalDistanceMinCellCell::ZorCanonicalDistanceMinCellCell;

 private:
  Answer Compute(Candidates& oCandidates) const override {
    const ZorCanonicalForm &first = GetFirst(), &second = GetSecond();
    if (first.Type != Kind::Line || second.Type != Kind::Line) return Answer::NoClosedForm;
    if (AreParallel(first.Axis, second.Axis)) return Answer::Continuum;
    const ZorMathVector across = first.Axis ^ second.Axis, apart = second.Origin - first.Origin;
    const double square = across.SquareNorm();
    oCandidates.Add(first.Origin + first.Axis * ((apart ^ second.Axis) * across / square),
                    second.Origin + second.Axis * ((apart ^ first.Axis) * across / square));
    return Answer::Found;
  }
};

class ZorCanonicalDistanceMinFaceEdge final : public ZorCanonicalDistanceMinCellCell {
 public:
  using ZorCanonicalDistanceMinCellCell::ZorCanonicalDistanceMinCellCell;

 private:
  Answer Compute(Candidates& oCandidates) const override {
    const ZorCanonicalForm &face = GetFirst(), &edge = GetSecond();
    if (edge.Type == Kind::Line) {
      if (face.Type == Kind::Plane) return ComparePlaneLine(face, edge, oCandidates);
      if (face.Type == Kind::Cylinder) return CompareCylinderLine(face, edge, oCandidates);
      if (face.Type == Kind::Sphere) return CompareSphereLine(face, edge, oCandidates);
    } else if (edge.Type == Kind::Circle) {
      if (face.Type == Kind::Plane) return ComparePlaneCircle(face, edge, oCandidates);
      if (face.Type == Kind::Cylinder) return CompareCylinderCircle(face, edge, oCandidates);
    }
    return Answer::NoClosedForm;
  }

  Answer ComparePlaneLine(const ZorCanonicalForm& iPlane, const ZorCanonicalForm& iLine, Candidates& oCandidates) const {
    if (ArePerpendicular(iPlane.Axis, iLine.Axis)) return Answer::Continuum;
    oCandidates.Add(iLine.Origin + iLine.Axis * ((iPlane.Origin - iLine.Origin) * iPlane.Axis / (iLine.Axis * iPlane.Axis)));
    return Answer::Found;
  }

  Answer ComparePlaneCircle(const ZorCanonicalForm& iPlane, const ZorCanonicalForm& iCircle, Candidates& oCandidates) const {
    const double height = (iCircle.Origin - iPlane.Origin) * iPlane.Axis;
    ZorMathPoint nearest = iCircle.Origin + iCircle.First * iCircle.Radius;
    if (!AreParallel(iPlane.Axis, iCircle.Axis)) {
      const ZorMathVector along = ZorMathDirection(iPlane.Axis ^ iCircle.Axis), up = iCircle.Axis ^ along;  // in its plane
      const double rise = up * iPlane.Axis, across = -height / rise;
      if (std::abs(across) < iCircle.Radius) {
        const double half = FindHalfChord(iCircle.Radius, across);
        for (const double side : {half, -half}) oCandidates.Add(iCircle.Origin + up * across + along * side);
        return Answer::Found;
      }
      nearest = iCircle.Origin + up * std::copysign(iCircle.Radius, across);
    }
    oCandidates.Add(ProjectOnPlane(iPlane, nearest), nearest);
    return Answer::Found;
  }

  Answer CompareCylinderLine(const ZorCanonicalForm& iCylinder, const ZorCanonicalForm& iLine, Candidates& oCandidates) const {
    if (AreParallel(iCylinder.Axis, iLine.Axis)) return Answer::Continuum;
    const ZorMathVector across = iCylinder.Axis ^ iLine.Axis, apart = iLine.Origin - iCylinder.Origin;
    const double sine = across.Norm(), distance = std::abs(apart * across) / sine;
    const ZorMathPoint middle = iLine.Origin + iLine.Axis * ((apart ^ iCylinder.Axis) * across / (sine * sine));
    if (distance >= iCylinder.Radius) {
      oCandidates.Add(ProjectOnRound(iCylinder, middle), middle);
      return Answer::Found;
    }
    const double half = FindHalfChord(iCylinder.Radius, distance) / sine;
    for (const double side : {half, -half}) oCandidates.Add(middle + iLine.Axis * side);
    return Answer::Found;
  }

  Answer CompareSphereLine(const ZorCanonicalForm& iSphere, const ZorCanonicalForm& iLine, Candidates& oCandidates) const {
    const ZorMathPoint middle = ProjectOnAxis(iLine, iSphere.Origin);
    const double distance = middle.DistanceTo(iSphere.Origin);
    if (distance >= iSphere.Radius) {
      oCandidates.Add(ProjectOnRound(iSphere, middle), middle);
      return Answer::Found;
    }
    const double half = FindHalfChord(iSphere.Radius, distance);
    for (const double side : {half, -half}) oCandidates.Add(middle + iLine.Axis * side);
    return Answer::Found;
  }

  Answer CompareCylinderCircle(const ZorCanonicalForm& iCylinder, const ZorCanonicalForm& iCircle,
                               Candidates& oCandidates) const {
    if (AreParallel(iCylinder.Axis, iCircle.Axis)) return CompareCircleAcross(iCylinder, iCircle, oCandidates);
    if (ArePerpendicular(iCylinder.Axis, iCircle.Axis)) return CompareCircleAlong(iCylinder, iCircle, oCandidates);
    return Answer::NoClosedForm;
  }

  // The circle lies in a cross-section of the cylinder: two circles in a plane.
  Answer CompareCircleAcross(const ZorCanonicalForm& iCylinder, const ZorCanonicalForm& iCircle, Candidates& oCandidates) const {
    constexpr double SameMiddle = 1e-9;  // mm
    const ZorMathPoint middle = ProjectOnAxis(iCylinder, iCircle.Origin);
    const double distance = middle.DistanceTo(iCircle.Origin), radius = iCylinder.Radius, other = iCircle.Radius;
    if (distance < SameMiddle) return Answer::Continuum;
    const ZorMathVector aside = (iCircle.Origin - middle) / distance;
    if (distance >= radius + other) {
      oCandidates.Add(middle + aside * radius, iCircle.Origin - aside * other);
    } else if (distance <= std::abs(radius - other)) {
      const ZorMathVector nearest = radius < other ? -aside : aside;
      oCandidates.Add(middle + nearest * radius, iCircle.Origin + nearest * other);
    } else {
      const double across = (radius * radius - other * other + distance * distance) / (2 * distance);
      const ZorMathVector along = (iCylinder.Axis ^ aside) * FindHalfChord(radius, across);
      for (const double side : {1.0, -1.0}) oCandidates.Add(middle + aside * across + along * side);
    }
    return Answer::Found;
  }

  // The axis runs along the circle's plane, which cuts the cylinder in two lines or passes by. Between the lines, and beside
  // them, the circle is nearest where it reaches farthest to either side; an arc may have but one of these places.
  Answer CompareCircleAlong(const ZorCanonicalForm& iCylinder, const ZorCanonicalForm& iCircle, Candidates& oCandidates) const {
    const ZorMathVector across = iCylinder.Axis ^ iCircle.Axis, aside = iCircle.Origin - ProjectOnAxis(iCylinder, iCircle.Origin);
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
    if (count == 2) return Answer::Found;  // to either side it leads away
    const ZorMathPoint ends[] = {iCircle.Origin + across * iCircle.Radius, iCircle.Origin - across * iCircle.Radius};
    const auto gapAt = [&](const ZorMathPoint& point) { return point.DistanceTo(ProjectOnRound(iCylinder, point)); };
    const int nearer = gapAt(ends[0]) <= gapAt(ends[1]) ? 0 : 1;
    add(ends[nearer]);
    add(ends[1 - nearer]);
    return Answer::Found;
  }
};

class ZorCanonicalDistanceMinFaceFace final : public ZorCanonicalDistanceMinCellCell {
 public:
  using ZorCanonicalDistanceMinCellCell::ZorCanonicalDistanceMinCellCell;

 private:
  Answer Compute(Candidates& oCandidates) const override {
    const ZorCanonicalForm &first = GetFirst(), &second = GetSecond();
    const auto isStraight = [](const ZorCanonicalForm& form) { return form.Type == Kind::Plane || form.Type == Kind::Cylinder; };
    if (first.Type == Kind::Plane && second.Type == Kind::Sphere) {
      const Candidate nearest = ComparePlaneSphere(first, second);
      oCandidates.Add(nearest.Point1, nearest.Point2);
    } else if (first.Type == Kind::Sphere && second.Type == Kind::Plane) {
      const Candidate nearest = ComparePlaneSphere(second, first);
      oCandidates.Add(nearest.Point2, nearest.Point1);
    } else if ((first.Type == Kind::Plane && isStraight(second)) || (second.Type == Kind::Plane && isStraight(first))) {
      return Answer::Continuum;
    } else {
      return Answer::NoClosedForm;
    }
    return Answer::Found;
  }

  // Where they cross, any point of the circle: it leaves neither face without crossing a border.
  static Candidate ComparePlaneSphere(const ZorCanonicalForm& iPlane, const ZorCanonicalForm& iSphere) {
    const ZorMathPoint foot = ProjectOnPlane(iPlane, iSphere.Origin);
    const double distance = foot.DistanceTo(iSphere.Origin);
    if (distance >= iSphere.Radius) return {foot, ProjectOnRound(iSphere, foot)};
    const ZorMathPoint common = foot + iPlane.First * FindHalfChord(iSphere.Radius, distance);
    return {common, common};
  }
};

// The foot of a vertex on an edge or face.
class ZorCanonicalDistanceMinFaceVertex final : public ZorCanonicalDistanceMinCellCell {
 public:
  using ZorCanonicalDistanceMinCellCell::ZorCanonicalDistanceMinCellCell;

 private:
  Answer Compute(Candidates& oCandidates) const override {
    const ZorCanonicalForm& form = GetFirst();
    const ZorMathPoint& point = GetSecond().Origin;
    if (form.Type == Kind::Other) return Answer::NoClosedForm;
    if (form.Type == Kind::Point) oCandidates.Add(form.Origin, point);
    if (form.Type == Kind::Line) oCandidates.Add(ProjectOnAxis(form, point), point);
    if (form.Type == Kind::Plane) oCandidates.Add(ProjectOnPlane(form, point), point);
    if (form.Type == Kind::Cylinder || form.Type == Kind::Sphere) oCandidates.Add(ProjectOnRound(form, point), point);
    if (form.Type == Kind::Circle) oCandidates.Add(ProjectOnCircle(form, point), point);
    return Answer::Found;
  }
  static ZorMathPoint ProjectOnCircle(const ZorCanonicalForm& iCircle, const ZorMathPoint& iPoint) {
    const ZorMathVector aside = ProjectOnPlane(iCircle, iPoint) - iCircle.Origin;
    const double distance = aside.Norm();
    return iCircle.Origin + (distance > 0 ? aside / distance : iCircle.First) * iCircle.Radius;
  }
};

}  // namespace

ZorCanonicalDistanceMinCellCell::Answer ZorCanonicalDistanceMinCellCell::Measure(PointOnCellData& ioFirst,
                                                                                 PointOnCellData& ioSecond, double iBound,
                                                                                 ZorDistanceBodyBodyResult& oResult) {
  const int first = ioFirst.GetCell()->GetDimension(), second = ioSecond.GetCell()->GetDimension();
  if (first < second) {
    const Answer answer = Measure(ioSecond, ioFirst, iBound, oResult);
    if (answer == Answer::Found) std::swap(oResult.Sites[0], oResult.Sites[1]);
    return answer;
  }
  if (ioFirst.GetForm().Type == Kind::Other || ioSecond.GetForm().Type == Kind::Other) return Answer::NoClosedForm;
  if (second == 0) return ZorCanonicalDistanceMinFaceVertex(ioFirst, ioSecond).Run(iBound, oResult);
  if (first == 1) return ZorCanonicalDistanceMinEdgeEdge(ioFirst, ioSecond).Run(iBound, oResult);
  if (second == 1) return ZorCanonicalDistanceMinFaceEdge(ioFirst, ioSecond).Run(iBound, oResult);
  return ZorCanonicalDistanceMinFaceFace(ioFirst, ioSecond).Run(iBound, oResult);
}
