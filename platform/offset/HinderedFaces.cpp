/*
 * Finds the faces whose way is too long for the space ahead of them, by fitting balls to places
 * spread over a meshed skin. FindHinderedFaces takes the longest way, from which BallsOnSkin
 * derives the sag of the mesh and the spacing of the places. At each place FindRoom shrinks a ball
 * and gives the part of the way that fits, FindHindered keeps the least part for each face, and
 * the faces are then sorted by it.
 */
#include "offset/HinderedFaces.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "judge/MeshedSkin.h"
#include "topology/ZorBodyTable.h"

namespace {

constexpr double SagOfSkin = 0.01, LeastSag = 1e-5;        // of the way, of the solid's size
constexpr double BallSpacing = 0.5, LeastSpacing = 0.015;  // the same
constexpr int BallsPerFace = 12, MostSeenClosely = 200, BallRounds = 20;
constexpr double Opposite = -0.85;       // cosine between the sides of a wall
constexpr double ClearlySmaller = 0.98;  // than the way

class BallsOnSkin {
 public:
  BallsOnSkin(const ZorBody& iSolid, const std::function<double(const ZorFace*)>& iWay, double iLongest)
      : _Table(iSolid.GetTable()),
        _Way(iWay),
        _Size(SizeOf(iSolid)),
        _Sag(std::max(SagOfSkin * iLongest, LeastSag * _Size)),
        _Skin(iSolid, _Sag) {}

  // With the part of its way that each has room for, at the narrowest place.
  std::map<const ZorFace*, double> FindHindered(double iLongest, bool iIsClose) {
    std::map<const ZorFace*, double> hindered;
    const double spacing = BallSpacing * iLongest;
    // The coarse look keeps a least spacing: for a way of 1 on a solid of size 200 it asks for 3
    // instead of 0.5.
    for (const MeshedSkin::Place& place : iIsClose ? _Skin.Spread(spacing, BallsPerFace, MostSeenClosely)
                                                   : _Skin.Spread(std::max(spacing, LeastSpacing * _Size), BallsPerFace))
      if (const auto [room, other] = FindRoom(place); room < 1)
        for (const ZorFace* const face : {iIsClose ? other : place.Face, const_cast<const ZorFace*>(place.Face)}) {
          double& least = hindered.try_emplace(face, room).first->second;
          least = std::min(least, room);
        }
    return hindered;
  }

 private:
  static double SizeOf(const ZorBody& iSolid) {
    return iSolid.GetBoundingBox().GetLow().DistanceTo(iSolid.GetBoundingBox().GetHigh());
  }

  // The ball shrinks until nothing is within it. 1 where nothing is in the way, else also the face that is.
  std::pair<double, const ZorFace*> FindRoom(const MeshedSkin::Place& iPlace) {
    const double way = _Way(iPlace.Face);
    const ZorMathVector towards = iPlace.Out * (way < 0 ? -1. : 1.);
    double radius = std::abs(way);
    MeshedSkin::Foot touched{};
    for (int round = 0; round < BallRounds && radius > 0; round++) {
      // Somewhat less than the radius, so that neither the place itself, which the ball touches,
      // nor the sag of the mesh counts as something within the ball.
      const double clear = 0.99 * radius - _Sag;
      if (clear <= 0) break;
      const MeshedSkin::Foot foot = _Skin.FindFoot(iPlace.Point + radius * towards, clear);
      const double height = (foot.Point - iPlace.Point) * towards;
      // A foot that isn't ahead of the place bounds no ball, and the division below needs a height
      // above 0.
      if (foot.Distance >= clear || height <= 0) break;
      // Radius of the ball that touches the skin at the place and passes through the foot. With a
      // way of 5 and a wall 6 thick it is 36 / 12 = 3, and the room becomes 0.6.
      radius = (foot.Point - iPlace.Point).SquareNorm() / (2 * height);
      touched = foot;
    }
    // A ball about as small as the sag tells of the mesh, not of the solid.
    if (touched.Triangle == 0 || radius < 2 * _Sag || radius >= ClearlySmaller * std::abs(way)) return {1, nullptr};
    const ZorFace* const other = _Skin.FindFacesAt(touched).front();
    // Another face only counts if both move to the same side of the matter, so that their ways run
    // towards each other, and if they look in nearly opposite directions.
    const bool isWall = other != iPlace.Face && _Way(other) * way > 0 && touched.Out * iPlace.Out < Opposite &&
                        !HaveCommonCorner(other, iPlace.Face);
    return {other == iPlace.Face || isWall ? radius / std::abs(way) : 1, other};
  }

  // A sharp edge between two faces is no thin wall.
  bool HaveCommonCorner(const ZorFace* iFirst, const ZorFace* iSecond) {
    // The pair is ordered, so the answer is kept once whichever face asks first.
    const auto [pair, isNew] = _Corners.try_emplace(std::minmax(iFirst, iSecond), false);
    if (!isNew) return pair->second;
    const auto cornersOf = [&](const ZorFace* iFace) {
      std::set<const ZorVertex*> corners;
      for (const int edge : _Table.EdgesOfFace(_Table.IndexOf(iFace)))
        corners.insert({_Table.Edges()[edge]->GetStartVertex(), _Table.Edges()[edge]->GetEndVertex()});
      return corners;
    };
    const std::set<const ZorVertex*> first = cornersOf(iFirst), second = cornersOf(iSecond);
    return pair->second = std::ranges::any_of(first, [&](const ZorVertex* iCorner) { return second.contains(iCorner); });
  }

  const ZorBodyTable& _Table;
  const std::function<double(const ZorFace*)>& _Way;
  // The order of these members matters: the sag is computed from the size, and the skin is meshed
  // with the sag.
  const double _Size, _Sag;
  const MeshedSkin _Skin;
  std::map<std::pair<const ZorFace*, const ZorFace*>, bool> _Corners;
};

}  // namespace

ZorListPtr<ZorFace> FindHinderedFaces(const ZorBody& iSolid, const std::function<double(const ZorFace*)>& iWay, bool iIsClose) {
  double longest = 0;
  for (const ZorFace* face : iSolid.GetTable().Faces()) longest = std::max(longest, std::abs(iWay(face)));
  ZorListPtr<ZorFace> faces;
  if (longest == 0) return faces;
  const std::map<const ZorFace*, double> hindered = BallsOnSkin(iSolid, iWay, longest).FindHindered(longest, iIsClose);
  std::vector<ZorFace*> sorted;
  for (ZorFace* face : iSolid.GetTable().Faces())
    if (hindered.contains(face)) sorted.push_back(face);
  // Faces with equal room stay in the order of the table.
  std::ranges::stable_sort(sorted, {}, [&](const ZorFace* iFace) { return hindered.at(iFace); });
  for (ZorFace* face : sorted) faces.Append(face);
  return faces;
}
