#include <algorithm>
#include <cmath>
#include <optional>
#include <ranges>
#include <unordered_map>

#include "judge/RidgeZone.h"
#include "judge/SkinComparison.h"
#include "search/ZorBodySearch.h"

namespace {

// How far the faces of the old skin move to become one skin of the result.
class WaysOfFaces {
 public:
  WaysOfFaces(const ZorBody& iBody, const ZorAskedOffset::Way& iWay) {
    for (const ZorFace* face : iBody.GetCells<ZorFace>()) {
      const double way = _Ways[face] = iWay(face);
      Longest = std::max(Longest, std::abs(way));
      _Least = std::min(_Least, way);
      _Most = std::max(_Most, way);
    }
  }
  double Of(const ZorFace* iFace) const { return _Ways.at(iFace); }
  bool AreEqual() const { return _Most - _Least <= 1e-9 * Longest; }
  // Whether a place is one that the skin passes on its way, or may.
  bool Reach(const MeshedSkin& iOld, const ZorMathPoint& iPoint, double iSag) const {
    constexpr double farther = 1.04;  // what comes that near may be in the way, too
    const double most = farther * Longest - iSag;
    if (most <= 0) return false;
    if (AreEqual()) return iOld.GetDistance(iPoint, most) < most;
    bool isReached = false;
    iOld.VisitNear(iPoint, most, [&](const ZorFace* iFace, double iDistance) {
      isReached = isReached || iDistance < farther * std::abs(Of(iFace)) - iSag;
    });
    return isReached;
  }
  double Longest = 0;

 private:
  double _Least = ZorMathInfinite, _Most = -ZorMathInfinite;
  std::unordered_map<const ZorFace*, double> _Ways;
};

// Around edges whose faces go different ways: where the corner comes to lie follows from both.
RidgeZone FindShiftedEdges(const MeshedSkin& iOld, const std::vector<WaysOfFaces>& iSkins, double iTolerance) {
  return {iOld, 0, [&](const MeshedSkin::Ridge& iRidge, double iTurn) {
            double reach = 0;
            for (const WaysOfFaces& ways : iSkins) {
              const double one = ways.Of(iRidge.Faces[0]), other = ways.Of(iRidge.Faces[1]);
              if (std::abs(one - other) < iTolerance / 10) continue;
              constexpr double farther = 1.5, leastSine = 0.3;
              reach = std::max(reach,
                               farther * (std::abs(one) + std::abs(other)) / std::max(leastSine, std::sin(iTurn)) + iTolerance);
            }
            return reach;
          }};
}

// Around edges whose faces go on until they meet; where three do, a little farther.
RidgeZone FindMitresOfOffset(const MeshedSkin& iOld, const std::vector<WaysOfFaces>& iSkins, double iTolerance) {
  return {iOld, 0, [&](const MeshedSkin::Ridge& iRidge, double iTurn) {
            double way = 0;
            for (const WaysOfFaces& ways : iSkins)
              for (const ZorFace* face : iRidge.Faces) way = std::max(way, std::abs(ways.Of(face)));
            constexpr double leastTurn = 0.05, farther = 1.25, leastCosine = 0.05;
            return iTurn < leastTurn ? 0 : farther * way / std::max(leastCosine, std::cos(iTurn / 2)) + iTolerance;
          }};
}

}  // namespace

// Each place of the old skin is found again where it had to go, and the new skin is nowhere nearer to the old one, nor farther
// but in mitres. A hollowed solid has two skins with a wall between them.
void SkinComparison::Judge(const ZorAskedOffset& iAsked) {
  std::vector<WaysOfFaces> skins;
  for (const ZorAskedOffset::Way* const way : {&iAsked.Outer, &iAsked.Inner})
    if (*way) skins.emplace_back(_OldBody, *way);
  const bool hasOpenings = iAsked.Openings.Size() > 0;
  const double tolerance = 0.01 * _Unit + 2 * _Sag;
  const bool isWallClosed =
      skins.size() > 1 && !hasOpenings && std::ranges::all_of(_OldBody.GetCells<ZorFace>(), [&](const ZorFace* iFace) {
        return std::abs(skins[0].Of(iFace) - skins[1].Of(iFace)) > tolerance;
      });
  JudgeSolid({false, isWallClosed ? 1 : 0});
  if (iAsked.IsRounded) return JudgeRounded(iAsked.Outer(_OldBody.GetCells<ZorFace>()[1]));
  if (!CanSeePlaces()) return;
  const std::optional<RidgeZone> shifted =
      std::ranges::all_of(skins, &WaysOfFaces::AreEqual) ? std::nullopt : std::optional(FindShiftedEdges(_Old, skins, tolerance));
  const auto isShifted = [&](const Place& iPlace) { return shifted && shifted->Holds(iPlace.Point); };
  std::optional<RidgeZone> mitres;  // few need them
  // Flat faces run on until they meet, which takes skin from those beside them; beside openings walls end early.
  const bool mayMiss = hasOpenings || std::ranges::all_of(_OldBody.GetCells<ZorFace>(), [](const ZorFace* iFace) {
                         return dynamic_cast<ZorPlane*>(iFace->GetSurface()) != nullptr;
                       });
  const double mostMissing = mayMiss ? 0.4 : 0.1, depth = mayMiss ? 1.1 : 1.05;  // of the way

  for (const Place& place : _Old.Spread(_Size / 20, 5)) {
    if (iAsked.Openings.Locate(place.Face) > 0 || iAsked.Removed.Locate(place.Face) > 0 || isShifted(place)) continue;
    for (const WaysOfFaces& ways : skins) {
      const double way = ways.Of(place.Face);
      const ZorMathPoint moved = place.Point + way * place.Out;
      double far = _New.GetDistance(moved);
      const double most = mostMissing * std::abs(way) + _Sag;
      if (far <= most) continue;
      // So near that both meshes together may have made the difference: the new skin itself tells.
      if (far <= most + tolerance) far = ZorFindNearestOnBody(&_NewBody, moved, far + tolerance).Distance;
      if (far <= most) continue;
      // Something nearer may be in the way or leave a hair of room, and a thin wall ends before.
      if (ways.Reach(_Old, place.Point + depth * way * place.Out, _Sag)) continue;
      if (way == 0 || _Old.IsInside(moved) == (way < 0)) Blame(way == 0 ? "skin is lost" : "skin hasn't moved", place, far);
    }
  }

  const bool isOneWay = skins.size() == 1 && skins.front().AreEqual() && iAsked.Removed.Size() == 0;
  for (const Place& place : _New.Spread(_Size / 20, 5)) {
    const MeshedSkin::Foot foot = _Old.FindFoot(place.Point);
    if (isOneWay && std::abs(foot.Distance - skins.front().Longest) <= tolerance) continue;
    const std::vector<ZorFace*> faces = _Old.FindFacesAt(foot);
    if (std::ranges::any_of(faces, [&](ZorFace* iFace) { return iAsked.Removed.Locate(iFace) > 0; })) continue;
    double nearest = 0, farthest = 0;
    bool isRight = false;
    for (const WaysOfFaces& ways : skins) {
      const auto [least, most] =
          std::ranges::minmax(faces | std::views::transform([&](const ZorFace* iFace) { return std::abs(ways.Of(iFace)); }));
      isRight = isRight || (foot.Distance >= least - tolerance && foot.Distance <= most + tolerance);
      nearest = std::max(nearest, least);
      farthest = std::max(farthest, ways.Longest);
    }
    if (isRight || isShifted(place)) continue;
    if (foot.Distance < nearest && !hasOpenings) Blame("new skin is too near", place, nearest - foot.Distance);
    if (foot.Distance <= farthest) continue;
    if (!mitres) mitres = FindMitresOfOffset(_Old, skins, tolerance);
    if (!mitres->Holds(place.Point)) Blame("new skin is too far", place, foot.Distance - farthest);
  }
}

// Nothing but the distance from the old skin decides then: the new one lies where that is the way, and parts what is nearer from
// what is farther. Where that can't be seen no result is sound.
void SkinComparison::JudgeRounded(double iWay) {
  if (!CanSeePlaces() || !_New.IsWhole()) return Blame("skin can't be compared", _Size);
  const double way = std::abs(iWay), tolerance = 0.01 * _Unit + 2 * _Sag, spacing = _Size / 40;
  constexpr int least = 12;  // on each face
  for (const Place& place : _New.Spread(spacing, least))
    if (const double off = std::abs(_Old.GetDistance(place.Point) - way); off > tolerance)
      Blame("new skin lies at another distance", place, off);
  for (const Place& place : _Old.Spread(spacing, least))
    for (const double depth : {way - 2 * tolerance, way + 2 * tolerance, 1.5 * way, 3 * way}) {
      const ZorMathPoint point = place.Point + std::copysign(depth, iWay) * place.Out;
      const double far = _Old.GetDistance(point);
      if (std::abs(far - way) <= tolerance) continue;
      const bool wasInside = _Old.IsInside(point), isInside = iWay > 0 ? wasInside || far < way : wasInside && far > way;
      if (_New.IsInside(point) != isInside) Blame("new skin passes on the wrong side", place, std::abs(far - way));
    }
}
