#include <algorithm>
#include <cmath>
#include <map>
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
  // Whether a place is one that the skin passes on its way, or may. Some faces leave no skin.
  bool Reach(const MeshedSkin& iOld, const ZorMathPoint& iPoint, double iSag, const ZorListPtr<ZorFace>& iGone) const {
    constexpr double farther = 1.04;  // what comes that near may be in the way, too
    const double most = farther * Longest - iSag;
    if (most <= 0) return false;
    if (AreEqual()) return iOld.FindFoot(iPoint, most, iGone).Distance < most;
    bool isReached = false;
    iOld.VisitNear(iPoint, most, [&](ZorFace* iFace, double iDistance) {
      isReached = isReached || (iDistance < farther * std::abs(Of(iFace)) - iSag && iGone.Locate(iFace) == 0);
    });
    return isReached;
  }
  double Longest = 0;

 private:
  double _Least = ZorMathInfinite, _Most = -ZorMathInfinite;
  std::unordered_map<const ZorFace*, double> _Ways;
};

// Around edges whose faces go different ways: where the corner comes to lie follows from both. An opening stays, and cuts off
// what leans over or under it and comes out of it on its way.
RidgeZone FindShiftedEdges(const MeshedSkin& iOld, const std::vector<WaysOfFaces>& iSkins, const ZorListPtr<ZorFace>& iOpenings,
                           double iTolerance) {
  return {iOld, 0, [&](const MeshedSkin::Ridge& iRidge, double iTurn) {
            double reach = 0;
            const bool isOpen = iOpenings.Locate(iRidge.Faces[0]) > 0;
            if (isOpen != (iOpenings.Locate(iRidge.Faces[1]) > 0)) {
              constexpr double upright = 0.02, flattest = 0.3;
              if (std::abs(std::cos(iTurn)) < upright || std::sin(iTurn) < flattest) return 0.;
              const ZorMathVector into = iRidge.Normals[isOpen] ^ (iRidge.To - iRidge.From);  // the wall, or out of it
              const bool standsOnIt = (into * iRidge.Normals[!isOpen] > 0) != isOpen;
              for (const WaysOfFaces& ways : iSkins)
                if (const double cut = (standsOnIt ? -1 : 1) * ways.Of(iRidge.Faces[isOpen]) / std::tan(iTurn); cut > 0)
                  reach = std::max(reach, cut + iTolerance);
              return reach;
            }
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

// Around edges whose faces go on until they meet; where three do, a little farther. Those of round ones may be left out where
// the edge is so sharp that nobody expects the faces there. At an opening the wall ends with a step, however smooth the edge is.
RidgeZone FindMitresOfOffset(const MeshedSkin& iOld, const std::vector<WaysOfFaces>& iSkins, const ZorListPtr<ZorFace>& iOpenings,
                             double iTolerance, bool iHasSharpRound) {
  return {iOld, 0, [&](const MeshedSkin::Ridge& iRidge, double iTurn) {
            double way = 0;
            for (const WaysOfFaces& ways : iSkins)
              for (const ZorFace* face : iRidge.Faces) way = std::max(way, std::abs(ways.Of(face)));
            constexpr double leastTurn = 0.05, farther = 1.25, leastCosine = 0.05, sharp = 2 * M_PI / 3;
            const bool isAtOpening = (iOpenings.Locate(iRidge.Faces[0]) > 0) != (iOpenings.Locate(iRidge.Faces[1]) > 0);
            const double whole = isAtOpening ? std::max(iTurn, M_PI / 2) : iTurn;
            const double turn = iHasSharpRound || std::ranges::all_of(iRidge.Faces, IsFlat) ? whole : std::min(whole, sharp);
            return whole < leastTurn ? 0 : farther * way / std::max(leastCosine, std::cos(turn / 2)) + iTolerance;
          }};
}

// Faces that go over into an opening smoothly. Their wall steps there; elsewhere walls go on to the border of an opening.
ZorListPtr<ZorFace> FindSmoothNeighbours(const MeshedSkin& iOld, const ZorListPtr<ZorFace>& iOpenings) {
  constexpr double smooth = 0.05;  // rad
  ZorListPtr<ZorFace> neighbours;
  if (iOpenings.Size() == 0) return neighbours;
  for (const MeshedSkin::Ridge& ridge : iOld.FindRidges())
    for (const int side : {0, 1})
      if (iOpenings.Locate(ridge.Faces[side]) == 0 && iOpenings.Locate(ridge.Faces[1 - side]) > 0 &&
          neighbours.Locate(ridge.Faces[side]) == 0 && ridge.Normals[0].GetAngleTo(ridge.Normals[1]) < smooth)
        neighbours.Append(ridge.Faces[side]);
  return neighbours;
}

// Whether places of the old skin are found again where they had to go.
class MovedPlaces {
 public:
  using Place = MeshedSkin::Place;
  MovedPlaces(const MeshedSkin& iOld, const MeshedSkin& iNew, const ZorBody& iOldBody, const ZorBody& iNewBody,
              const ZorAskedOffset& iAsked, const std::vector<WaysOfFaces>& iSkins, double iSag, double iTolerance)
      : _Old(iOld),
        _New(iNew),
        _NewBody(iNewBody),
        _Asked(iAsked),
        _Skins(iSkins),
        _Sag(iSag),
        _Tolerance(iTolerance),
        _Stepping(FindSmoothNeighbours(iOld, iAsked.Openings)),
        _AreFlat(std::ranges::all_of(iOldBody.GetCells<ZorFace>(), IsFlat)) {
    if (iAsked.Openings.Size() > 0 || !std::ranges::all_of(iSkins, &WaysOfFaces::AreEqual))
      _Shifted.emplace(FindShiftedEdges(iOld, iSkins, iAsked.Openings, iTolerance));
  }
  bool IsShifted(const Place& iPlace) const { return _Shifted && _Shifted->Holds(iPlace.Point); }
  bool IsAsked(const Place& iPlace) const {
    return _Asked.Openings.Locate(iPlace.Face) == 0 && _Asked.Removed.Locate(iPlace.Face) == 0 && !IsShifted(iPlace);
  }

  // How far the new skin is from there; 0 where it is there, or something is in the way.
  double FindMiss(const Place& iPlace, const WaysOfFaces& iWays) const {
    // Flat faces run on until they meet, which takes skin from those beside them.
    const double way = iWays.Of(iPlace.Face), most = std::max((_AreFlat ? 0.4 : 0.1) * std::abs(way), _Sag);
    const ZorMathPoint moved = iPlace.Point + way * iPlace.Out;
    double far = _New.GetDistance(moved);
    if (far <= std::max(most - _Sag, _Sag)) return 0;
    // Something nearer may be in the way or leave a hair of room, and a thin wall ends before.
    const ZorListPtr<ZorFace> gone = _Stepping.Locate(iPlace.Face) > 0 ? ZorListPtr<ZorFace>() : _Asked.Openings;
    if (iWays.Reach(_Old, iPlace.Point + (_AreFlat ? 1.1 : 1.05) * way * iPlace.Out, _Sag, gone)) return 0;
    if (way != 0 && _Old.IsInside(moved) != (way < 0)) return 0;
    // So near that both meshes together may have made the difference: the skins themselves tell.
    if (far <= most + _Tolerance) {
      const ZorMathPoint exact = ZorFindNearestOnCell(iPlace.Face, iPlace.Point).Point + way * iPlace.Out;
      far = ZorFindNearestOnBody(&_NewBody, exact, far + _Tolerance).Distance;
    }
    return far > most ? far : 0;
  }

  // Where others run on over a ridge they cover strips of a face, mostly too narrow for places all over the skin.
  struct Strip {
    double Area = 0, Farthest = 0;
    Place Worst = {};
  };
  std::map<ZorFace*, Strip> FindStrips(double iStep, double iLongest) const {
    std::map<ZorFace*, Strip> strips;
    for (const MeshedSkin::Ridge& ridge : _New.FindRidges()) {
      const ZorMathVector way = ridge.To - ridge.From;
      const double length = way.Norm();
      if (length == 0) continue;
      const int pieces = 1 + static_cast<int>(length / iLongest);
      for (int i = 0; i < pieces; i++)
        for (const int side : {0, 1})
          FollowStrip(ridge.From + (i + 0.5) / pieces * way, (side == 0 ? 1 : -1) / length * (way ^ ridge.Normals[side]),
                      length / pieces, iStep, strips);
    }
    return strips;
  }

 private:
  // From the border of a new face on over its surface, as long as it is missing there.
  void FollowStrip(ZorMathPoint iPoint, ZorMathVector iBeyond, double iWidth, double iStep,
                   std::map<ZorFace*, Strip>& ioStrips) const {
    constexpr int mostSteps = 12;
    constexpr double upright = 0.985;  // else the point lies over an edge
    for (int i = 0; i < mostSteps; i++) {
      iPoint = iPoint + iStep * iBeyond;
      const MeshedSkin::Foot foot = _Old.FindFoot(iPoint, ZorMathInfinite, _Asked.Openings);
      if (foot.Triangle == 0 || foot.Distance <= _Tolerance) return;
      const double height = (iPoint - foot.Point) * foot.Out < 0 ? -foot.Distance : foot.Distance;
      const Place place{foot.Point, (iPoint - foot.Point) / height, _Old.FindFacesAt(foot).front(), iWidth * iStep};
      if (place.Out * foot.Out < upright || !IsAsked(place)) return;
      if (_Stepping.Locate(place.Face) > 0 && _Old.GetDistance(iPoint, foot.Distance) < foot.Distance) return;
      double far = 0;
      for (const WaysOfFaces& ways : _Skins)
        if (std::abs(height - ways.Of(place.Face)) <= _Tolerance) far = std::max(far, FindMiss(place, ways));
      if (far == 0) return;
      Strip& strip = ioStrips[place.Face];
      strip.Area += place.Area;
      if (far > strip.Farthest) strip.Farthest = far, strip.Worst = place;
      iBeyond = ZorMathDirection(iBeyond - (iBeyond * place.Out) * place.Out);
    }
  }

  const MeshedSkin &_Old, &_New;
  const ZorBody& _NewBody;
  const ZorAskedOffset& _Asked;
  const std::vector<WaysOfFaces>& _Skins;
  const double _Sag, _Tolerance;
  const ZorListPtr<ZorFace> _Stepping;
  const bool _AreFlat;
  std::optional<RidgeZone> _Shifted;
};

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
  const MovedPlaces moved(_Old, _New, _OldBody, _NewBody, iAsked, skins, _Sag, tolerance);
  for (const Place& place : _Old.Spread(_Size / 20, 5))
    if (moved.IsAsked(place))
      for (const WaysOfFaces& ways : skins)
        if (const double far = moved.FindMiss(place, ways); far > 0)
          Blame(ways.Of(place.Face) == 0 ? "skin is lost" : "skin hasn't moved", place, far);
  constexpr double mostOfFace = 0.03, mostOfSize = 1. / 45;  // of what may be covered
  for (const auto& [face, strip] : moved.FindStrips(0.25 * _Unit, _Size / 60))
    if (strip.Area > std::min(mostOfFace * face->GetArea(), std::pow(mostOfSize * _Size, 2)))
      Blame("skin is covered", strip.Worst, strip.Farthest);

  std::optional<RidgeZone> mitres, sharpMitres;  // few need them
  const bool isOneWay = skins.size() == 1 && skins.front().AreEqual() && iAsked.Removed.Size() == 0;
  // On some free-form faces the engine's mesh is off by more than was asked for.
  const auto measure = [&](const Place& iPlace) {
    return ZorFindNearestOnBody(&_OldBody, ZorFindNearestOnCell(iPlace.Face, iPlace.Point).Point).Distance;
  };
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
    if (isRight || moved.IsShifted(place)) continue;
    if (foot.Distance < nearest && !hasOpenings)
      if (const double distance = measure(place); distance < nearest - tolerance)
        Blame("new skin is too near", place, nearest - distance);
    if (foot.Distance <= farthest) continue;
    if (!mitres) mitres = FindMitresOfOffset(_Old, skins, iAsked.Openings, tolerance, false);
    if (mitres->Holds(place.Point)) continue;
    if (!sharpMitres) sharpMitres = FindMitresOfOffset(_Old, skins, iAsked.Openings, tolerance, true);
    if (sharpMitres->Holds(place.Point))
      _RunsFar = true;
    else if (const double distance = measure(place); distance > farthest + tolerance)
      Blame("new skin is too far", place, distance - farthest);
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
