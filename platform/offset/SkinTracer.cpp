#include "offset/SkinTracer.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

constexpr double AsideInWays = 2e-3, AsideInResolutions = 4;
constexpr double SlackAside = 1. / 400;   // of heights, as part of what is taken aside
constexpr double ClearOfBorder = 1;       // in resolutions: nearer places count as on it
constexpr double LeastCrossing = 0.0065;  // sine of the angle between sheets that cross

double FindLongestWay(const MovedSkin& iSkin) {
  double longest = 0;
  for (const MovedFace& face : iSkin.Faces) longest = std::max(longest, std::abs(face.Sheet.Move));
  return longest;
}

}  // namespace

SkinTracer::SkinTracer(const ZorBody* iSolid, const FaceMoves& iMoves, RoundCorners iRound, double iDetail,
                       const std::set<int>& iRolled)
    : _Solid(*iSolid),
      _Skin(ShapeOf(iSolid), iMoves),
      _Roundings(AddRoundings(_Skin, iRound, iRolled)),
      _Beside(iDetail *
              std::max(AsideInWays * FindLongestWay(_Skin), AsideInResolutions * iSolid->GetFactory()->GetResolution())),
      _Free(*iSolid, _Skin, _Roundings, _Beside * SlackAside),
      _Lines(FindLines()) {
  for (int edge = 0; edge < std::ssize(_Lines); edge++)
    if (_Lines[edge] != edge) _More[_Lines[edge]].push_back(edge);
}

std::vector<int> SkinTracer::FindLines() const {
  constexpr double same = 1e-6;  // mm
  const auto sheetsOf = [&](const MovedEdge& iEdge) {
    return std::minmax({_Free.SheetOf(iEdge.Sides[0].Face), _Free.SheetOf(iEdge.Sides[1].Face)});
  };
  std::vector<int> lines;
  for (int number = 0; number < std::ssize(_Skin.Edges); number++) {
    const MovedEdge& edge = _Skin.Edges[number];
    lines.push_back(number);
    if (edge.IsDead || edge.IsPole || edge.IsFree() || !edge.IsSmooth || !edge.IsElementary) continue;
    const auto isOnLine = [&](int iOther) {
      const MovedEdge& other = _Skin.Edges[iOther];
      if (lines[iOther] != iOther || other.IsDead || other.IsPole || other.IsFree() || !other.IsSmooth || !other.IsElementary ||
          sheetsOf(other) != sheetsOf(edge))
        return false;
      return std::ranges::all_of(std::initializer_list<double>{0, 0.5, 1}, [&](double iRatio) {
        const gp_XYZ point = edge.Curve->Value(edge.First + iRatio * (edge.Last - edge.First)).XYZ();
        return (_Skin.OnGuide(other, _Skin.FindOnGuide(other, point, other.First)).Point - point).Modulus() < same;
      });
    };
    for (int other = 0; other < number && lines[number] == number; other++)
      if (isOnLine(other)) lines[number] = other;
  }
  return lines;
}

// Whether its sheets have to change places. Smooth edges on one line may know them in different orders.
bool SkinTracer::IsTurned(const Course& iWay) const {
  if (iWay.Smooth < 0) return iWay.Sheets[0] > iWay.Sheets[1];
  return iWay.Sheets[0] != _Free.SheetOf(_Skin.Edges[iWay.Smooth].Sides[0].Face);
}

// Pipes that are joined cross in that joint alone.
bool SkinTracer::CrossesAtJoint(const Course& iWay) const {
  return iWay.Smooth < 0 && std::ranges::any_of(_Roundings.Joints, [&](const auto& iJoint) {
           return std::ranges::is_permutation(iWay.Sheets, iJoint.second.Faces);
         });
}

// Onto both sheets, in the plane through a point.
bool SkinTracer::Settle(const Course& iWay, Spot& ioSpot, const gp_XYZ& iThrough, const gp_XYZ& iAlong) const {
  constexpr int rounds = 40;
  constexpr double lastStep = 1e-10;
  double miss = 0;
  for (int round = 0; round < rounds; round++) {
    std::vector<StepWish> wishes{{iAlong, iAlong * (iThrough - ioSpot.Point), 1}};
    miss = 0;
    for (const int side : {0, 1}) {
      const FreePlaces::Height height = _Free.Measure(iWay.Sheets[side], ioSpot.Point, ioSpot.Places[side]);
      ioSpot.Normals[side] = height.Normal;
      wishes.push_back({height.Normal, -_Free.GetSide() * height.Value, 1});
      miss = std::max(miss, std::abs(height.Value));
    }
    if (iWay.Smooth >= 0) {
      const MovedEdge& edge = _Skin.Edges[iWay.Smooth];
      ioSpot.Param = _Skin.FindOnGuide(edge, ioSpot.Point, ioSpot.Param);
      wishes.push_back(_Skin.WishOfWall(edge, ioSpot.Param, ioSpot.Point));
      wishes.back().Weight = 1;
    }
    const gp_XYZ step = LeastStep(wishes);
    if (step.Modulus() > 10 * _Free.GetLongestWay()) return false;
    ioSpot.Point += step;
    if (step.Modulus() < lastStep) break;
  }
  if (miss > _Beside / (iWay.Smooth >= 0 ? 2 : 1000)) return false;
  gp_XYZ along = ioSpot.Normals[0] ^ ioSpot.Normals[1];
  if (iWay.Smooth >= 0)
    along = _Skin.OnGuide(_Skin.Edges[iWay.Smooth], ioSpot.Param).Tangent;
  else if (along.Modulus() < LeastCrossing)
    return false;
  ioSpot.Along = along.Normalized() * (along * iAlong < 0 ? -1 : 1);
  return true;
}

FreePlaces::Answer SkinTracer::Find(int iSheet, const gp_XYZ& iPoint) const {
  gp_XYZ point = iPoint, normal;
  gp_XY place = _Free.StartFor(iSheet, iPoint);
  for (int round = 0; round < 2; round++) {
    const FreePlaces::Height height = _Free.Measure(iSheet, point, place);
    point -= height.Normal * (_Free.GetSide() * height.Value);
    normal = height.Normal;
  }
  return _Free.Ask(iSheet, point, normal);
}

// How far from an edge its sheets are clearly apart.
double SkinTracer::FindAside(const Course& iWay, const Spot& iSpot) const {
  constexpr double clearly = 3, most = 0.1;  // slacks, ways
  const double apart = clearly * std::max(_Free.GetSlack(iWay.Sheets[0]), _Free.GetSlack(iWay.Sheets[1]));
  double aside = _Beside;
  if (iWay.Smooth < 0) {
    aside = apart / std::max((iSpot.Normals[0] ^ iSpot.Normals[1]).Modulus(), 1e-9);
  } else {
    double bend = 0;
    for (const int side : {0, 1}) {
      const MovedSheet& sheet = _Skin.Faces[iWay.Sheets[side]].Sheet;
      const double own = sheet.Side * sheet.Curvature(iSpot.Places[side], Across(iSpot, side));
      bend += (side == 0 ? 1 : -1) * own / std::max(0.1, std::abs(1 - own * sheet.Move));
    }
    if (std::abs(bend) > 1e-6) aside = std::sqrt(2 * apart / std::abs(bend));
    if (const MovedEdge& edge = _Skin.Edges[iWay.Smooth]; edge.Ends[0] == edge.Ends[1])  // where a pipe ends, which may be short
      for (const int sheet : iWay.Sheets)
        if (const auto half = _Roundings.HalfLengths.find(sheet); half != _Roundings.HalfLengths.end())
          aside = std::min(aside, half->second);
  }
  const double least = std::max(_Beside, ClearOfBorder * _Solid.GetFactory()->GetResolution());
  return std::clamp(aside, least, std::max(least, most * _Free.GetLongestWay()));
}

// Whether another smooth edge goes on from that end: all faces touch each other there.
bool SkinTracer::IsFollowed(int iEdge, int iEnd) const {
  constexpr double straightOn = -0.9;
  const int vertex = _Skin.Edges[iEdge].Ends[iEnd];
  return std::ranges::any_of(_Skin.EdgesAt(vertex), [&](int iOther) {
    const MovedEdge& other = _Skin.Edges[iOther];
    return !other.IsPole && !other.IsFree() && other.IsSmooth && _Lines[iOther] != _Lines[iEdge] &&
           _Skin.FindRay(iOther, vertex) * _Skin.FindRay(iEdge, vertex) < straightOn;
  });
}

// Whether a place lies beyond an end from which another smooth edge goes on. Of several edges on one line the nearest tells.
bool SkinTracer::HasPassedEnd(const Course& iWay, const Spot& iSpot) const {
  struct Passed {
    int Edge, End;
    double Beyond;  // in the parameters, which all on a line share but for their start
  };
  const auto measure = [&](int iEdge, double iParam) -> Passed {
    const MovedEdge& edge = _Skin.Edges[iEdge];
    const double before = edge.First - iParam, behind = iParam - edge.Last;
    return {iEdge, before > behind ? 0 : 1, std::max(before, behind)};
  };
  Passed nearest = measure(iWay.Smooth, iSpot.Param);
  if (const auto more = _More.find(iWay.Smooth); more != _More.end())
    for (const int number : more->second) {
      const MovedEdge& edge = _Skin.Edges[number];
      const Passed other = measure(number, _Skin.FindOnGuide(edge, iSpot.Point));
      if (other.Beyond < nearest.Beyond) nearest = other;
    }
  const MovedEdge& edge = _Skin.Edges[nearest.Edge];
  return nearest.Beyond > 1e-6 * (edge.Last - edge.First) && IsFollowed(nearest.Edge, nearest.End);
}

// Whether a smooth edge hasn't passed its end there, and both its faces bend less tightly across it than they move. Else these
// cross each other. Where they begin to, the nearest places on them lie far from the edge: it tells itself how they bend.
bool SkinTracer::GoesOnSmoothly(const Course& iWay, const Spot& iSpot) const {
  if (HasPassedEnd(iWay, iSpot)) return false;
  const MovedEdge& edge = _Skin.Edges[iWay.Smooth];
  const double ratio = (iSpot.Param - edge.First) / (edge.Last - edge.First);
  return std::ranges::all_of(std::array{0, 1}, [&](int iSide) {
    if (ratio < 0 || ratio > 1) return _Skin.Faces[iWay.Sheets[iSide]].Sheet.GoesOn(iSpot.Places[iSide], Across(iSpot, iSide));
    const MovedSide& side = edge.Sides[iSide];
    const MovedSheet& sheet = _Skin.Faces[side.Face].Sheet;
    return sheet.GoesOn(side.At(ratio), sheet.Normal(side.At(ratio)) ^ iSpot.Along);
  });
}

// An edge has each of its sheets on one side.
bool SkinTracer::FindSides(const Course& iWay, const Spot& iSpot, int (&oSides)[2]) const {
  if (iWay.Smooth >= 0 && !GoesOnSmoothly(iWay, iSpot)) return false;
  const double aside = FindAside(iWay, iSpot);
  for (const int side : {0, 1}) {
    const gp_XYZ across = Across(iSpot, side) * aside;
    const bool isLeft = IsFree(iWay.Sheets[side], iSpot.Point + across),
               isRight = IsFree(iWay.Sheets[side], iSpot.Point - across);
    if (isLeft == isRight) return false;
    oSides[side] = isLeft ? 1 : -1;
  }
  return true;
}

bool SkinTracer::HoldsAt(const Course& iWay, const Spot& iSpot, const int (&iSides)[2]) const {
  if (iWay.Smooth >= 0 && !GoesOnSmoothly(iWay, iSpot)) return false;
  const double aside = FindAside(iWay, iSpot);
  for (const int side : {0, 1})
    if (!IsFree(iWay.Sheets[side], iSpot.Point + Across(iSpot, side) * (iSides[side] * aside))) return false;
  return true;
}
