/*
 * Puts the sides of a ring, given in any order and sense, into one chain and samples points,
 * tangents and normals along it. The constructor needs its order: chaining, then area and length
 * from samples, then the signs of the supports' normals, which are judged by that area. Later
 * samples carry these signs, and the estimated normals of sides without support build on them.
 */
#include "fill/RingOutline.h"

#include <BRepClass_FaceClassifier.hxx>
#include <BRep_Tool.hxx>
#include <Geom_Curve.hxx>
#include <algorithm>
#include <gp_Quaternion.hxx>
#include <optional>

#include "fill/SupportSkin.h"

namespace {

constexpr int StepsForArea = 12;
constexpr double Upright = 0.3;    // cosine to the mean plane's normal, below which that one tells nothing
constexpr double SideStep = 1e-3;  // away from the ring, in parts of its length

}  // namespace

RingOutline::RingOutline(const std::vector<RingSide>& iSides) : _Sides(iSides) {
  if (_Sides.empty()) return;
  ChainSides();
  const std::vector<RingPoint> points = Sample(StepsForArea);
  const gp_XYZ& origin = points.front().Point;
  for (std::size_t i = 0; i < points.size(); i++) {
    const gp_XYZ& next = points[(i + 1) % points.size()].Point;
    // The sum is square to the mean plane and as long as the area is large: a unit square running
    // counterclockwise seen from +z gives (0, 0, 1).
    _Area += (points[i].Point - origin).Crossed(next - origin) / 2;
    _Length += (next - points[i].Point).Modulus();
  }
  AlignNormals();
}

void RingOutline::ChainSides() {
  std::vector<Link> open;
  for (std::size_t i = 0; i < _Sides.size(); i++) {
    double first = 0, last = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(_Sides[i].Edge, first, last);
    open.push_back({i, false, _Sides[i].Support.IsNull() ? 0.0 : 1.0, curve->Value(first).XYZ(), curve->Value(last).XYZ()});
  }
  // The first side given sets the start and sense of the ring and is never turned.
  _Links.push_back(open.front());
  open.erase(open.begin());
  while (!open.empty()) {
    // A reference into _Links, so its last use has to come before the push_back below, which may
    // move them.
    const gp_XYZ& end = _Links.back().End;
    const auto missed = [&end](const Link& link) { return std::min((link.Start - end).Modulus(), (link.End - end).Modulus()); };
    const auto next = std::ranges::min_element(open, {}, missed);
    _WidestJoint = std::max(_WidestJoint, missed(*next));
    // With sides A to B, A to C and B to C, the third follows the first, then the second is turned
    // to run from C to A.
    if ((next->End - end).Modulus() < (next->Start - end).Modulus()) {
      next->IsReversed = true;
      std::swap(next->Start, next->End);
    }
    _Links.push_back(*next);
    open.erase(next);
  }
  _WidestJoint = std::max(_WidestJoint, (_Links.back().End - _Links.front().Start).Modulus());
}

// Where two supports meet, they share the tangent plane. Beyond a side without support the ring's own sense tells: that of its
// area or, where the support stands upright to that, of the corners at the side's ends.
void RingOutline::AlignNormals() {
  const std::vector<RingPoint> points = Sample(StepsForArea);
  const std::size_t count = points.size(), perSide = count / _Links.size();
  const gp_XYZ upwards = _Area.Modulus() > 0 ? _Area.Normalized() : gp_XYZ(0, 0, 0);
  // The mean cosine between the side's normals and the mean plane's. Where it is too small the
  // corners tell, positive when the ring turns left seen from the normal's tip.
  const auto senseOf = [&](std::size_t iFirst) {
    double sense = 0;
    for (std::size_t i = iFirst; i < iFirst + perSide; i++) sense += points[i].Normal * upwards / static_cast<double>(perSide);
    if (std::abs(sense) > Upright) return sense;
    const RingPoint &start = points[iFirst], &end = points[iFirst + perSide - 1];
    return start.Normal * points[(iFirst + count - 1) % count].Along.Crossed(start.Along) +
           end.Normal * end.Along.Crossed(points[(iFirst + perSide) % count].Along);
  };
  gp_XYZ last(0, 0, 0);
  double firstSense = 0;
  for (std::size_t i = 0; i < _Links.size(); i++) {
    if (_Links[i].NormalSign == 0) {
      last = gp_XYZ(0, 0, 0);
      continue;
    }
    const double sense = senseOf(i * perSide);
    // The first support keeps its sign and sets the sense. A side right after another support is
    // compared with that one's normal at the corner, a side after a gap with the first sense.
    if (firstSense == 0)
      firstSense = sense;
    else if (last.SquareModulus() > 0 ? last * points[i * perSide].Normal < 0 : sense * firstSense < 0)
      _Links[i].NormalSign = -1;
    // The sign goes in here because the points were sampled before any sign changed.
    last = points[(i + 1) * perSide - 1].Normal * _Links[i].NormalSign;
  }
  _IsClockwise = firstSense < 0;
}

void RingOutline::AddPoints(const Link& iLink, int iSteps, std::vector<RingPoint>& ioPoints, double iCrowding) const {
  const RingSide& side = _Sides[iLink.Side];
  double first = 0, last = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(side.Edge, first, last);
  if (iLink.IsReversed) std::swap(first, last);
  std::optional<SupportNormals> normals;
  if (!side.Support.IsNull()) normals.emplace(side.Edge, side.Support);
  for (int i = 0; i <= iSteps; i++) {
    const double even = static_cast<double>(i) / iSteps, turn = 2 * M_PI;
    // The ends stay, and the spacing near them shrinks toward 1 - iCrowding of the even one. With
    // 0.6 the quarter point moves from 0.25 to 0.25 - 0.6 / 6.283 = 0.155. Below 1 the points keep
    // their order.
    const double param = first + (last - first) * (even - iCrowding * std::sin(turn * even) / turn);
    gp_Pnt point;
    gp_Vec along;
    curve->D1(param, point, along);
    if (iLink.IsReversed) along.Reverse();
    ioPoints.push_back({point.XYZ(), normals ? normals->At(param, point) * iLink.NormalSign : gp_XYZ(0, 0, 0), 0,
                        along.Magnitude() > 0 ? along.Normalized().XYZ() : gp_XYZ(0, 0, 0)});
  }
}

int RingOutline::FindOpenSide() const {
  int balance = 0;
  for (const Link& link : _Links) {
    const TopoDS_Face& support = _Sides[link.Side].Support;
    if (support.IsNull()) continue;
    std::vector<RingPoint> points;
    AddPoints(link, 2, points);
    // Points left of the way along the ring, seen from the normal's tip. A support found only on
    // the right adds 1 to the balance, only on the left takes 1 away, so a result of 1 means that
    // the left is the open side.
    const gp_XYZ left = points[1].Normal.Crossed(points[1].Along) * (SideStep * _Length);
    const auto isOnSupport = [&](const gp_XYZ& iPoint) {
      return BRepClass_FaceClassifier(support, gp_Pnt(iPoint), Precision::Confusion()).State() == TopAbs_IN;
    };
    balance += isOnSupport(points[1].Point - left) - isOnSupport(points[1].Point + left);
  }
  return balance > 0 ? 1 : balance < 0 ? -1 : 0;
}

std::vector<RingPoint> RingOutline::Sample(int iStepsPerSide, double iCrowding) const {
  std::vector<RingPoint> points;
  for (const Link& link : _Links) AddPoints(link, iStepsPerSide, points, iCrowding);
  return points;
}

std::vector<gp_XYZ> RingOutline::EstimateNormals(const std::vector<RingPoint>& iPoints) const {
  // Expects points as Sample gives them, the same number for each side and at least two, since the
  // steps between them divide below.
  const std::size_t count = iPoints.size(), perSide = count / _Links.size();
  const double sign = _IsClockwise ? -1 : 1;
  const gp_XYZ upwards = _Area.Modulus() > 0 ? _Area.Normalized() * sign : gp_XYZ(0, 0, 1);
  // Two tangents span the plane of a corner. Most corners turn to the ring's inside.
  const auto normalAt = [&](const RingPoint& iBefore, const RingPoint& iAfter) {
    if (iBefore.IsTangent()) return iBefore.Normal;
    if (iAfter.IsTangent()) return iAfter.Normal;
    const gp_XYZ cross = iBefore.Along.Crossed(iAfter.Along) * sign;
    if (cross.Modulus() < 0.1) return upwards;
    return cross.Normalized() * (cross.Normalized() * upwards < -Upright ? -1 : 1);
  };
  const auto squareTo = [&upwards](const gp_XYZ& iAlong, const gp_XYZ& iNormal) {
    const gp_XYZ square = iNormal - iAlong * (iNormal * iAlong);
    return square.Modulus() > 1e-9 ? square.Normalized() : upwards;
  };
  std::vector<gp_XYZ> normals;
  for (const RingPoint& point : iPoints) normals.push_back(squareTo(point.Along, point.Normal));
  for (std::size_t first = 0; first < count; first += perSide) {
    if (_Links[first / perSide].NormalSign != 0) continue;
    // The start's normal is carried along the side without turning about it; what it then lacks to the end's comes in evenly.
    const std::size_t last = first + perSide - 1;
    normals[first] = squareTo(iPoints[first].Along, normalAt(iPoints[(first + count - 1) % count], iPoints[first]));
    for (std::size_t i = first + 1; i <= last; i++)
      normals[i] = gp_Quaternion(gp_Vec(iPoints[i - 1].Along), gp_Vec(iPoints[i].Along)).Multiply(gp_Vec(normals[i - 1])).XYZ();
    const gp_XYZ end = squareTo(iPoints[last].Along, normalAt(iPoints[last], iPoints[(last + 1) % count]));
    // A signed angle about the tangent. With 13 points on a side, a lack of 90 degrees adds 7.5
    // degrees from one point to the next.
    const double lacking = std::atan2(normals[last].Crossed(end) * iPoints[last].Along, normals[last] * end);
    for (std::size_t i = first; i <= last; i++) {
      const double angle = lacking * static_cast<double>(i - first) / static_cast<double>(perSide - 1);
      // A turn about the tangent; these two terms are enough because the normal is square to it.
      normals[i] = normals[i] * std::cos(angle) + iPoints[i].Along.Crossed(normals[i]) * std::sin(angle);
    }
  }
  return normals;
}
