#include "ZorGeodesicSolver.h"

#include <algorithm>
#include <cmath>

#include "math/ZorMathTransformation.h"

// Directions tried all round, and how far they are followed: this many times the distance, then twice that, and so on.
static constexpr int Directions = 72;
static constexpr double FirstReach = 1.7;
static constexpr int Doublings = 3;
static constexpr int MostShots = 60;

namespace {
// Shots from one place, told apart by their angle.
class Fan {
 public:
  Fan(const ZorGeodesicWalker& iWalker, const ZorShellPlace& iStart, const ZorMathDirection& iZero, const ZorMathPoint& iTarget)
      : _Walker(iWalker), _Start(iStart), _Target(iTarget), _Zero(iZero) {
    ZorMathDirection normal;
    iStart.Face->GetNormal(iStart.Param, normal);
    _Quarter = normal ^ iZero;
  }
  ZorMathDirection GetDirection(double iAngle) const { return _Zero * std::cos(iAngle) + _Quarter * std::sin(iAngle); }
  std::vector<ZorGeodesicApproach> Shoot(double iAngle, double iLength) const {
    return ZorGeodesicWalker::FindApproaches(_Walker.Walk(_Start.Face, _Start.Param, GetDirection(iAngle), iLength), _Target);
  }
  const ZorShellPlace& GetStart() const { return _Start; }

 private:
  const ZorGeodesicWalker& _Walker;
  ZorShellPlace _Start;
  ZorMathPoint _Target;
  ZorMathDirection _Zero, _Quarter;
};

struct Aim {
  double Angle;
  ZorGeodesicApproach Approach;
};
}  // namespace

// The approach that belongs to the one known from a neighbouring direction.
static const ZorGeodesicApproach* Nearest(const std::vector<ZorGeodesicApproach>& iApproaches, double iLength) {
  const ZorGeodesicApproach* nearest = nullptr;
  for (const ZorGeodesicApproach& approach : iApproaches)
    if (!nearest || std::abs(approach.Length - iLength) < std::abs(nearest->Length - iLength)) nearest = &approach;
  return nearest;
}

// Secant steps on the side to which the point lies, held between both aims when these have it on different sides.
static std::optional<ZorGeodesicShot> Narrow(const Fan& iFan, Aim iFirst, Aim iSecond, double iResolution) {
  const bool isBracketed = iFirst.Approach.Offset * iSecond.Approach.Offset < 0;
  Aim best = std::abs(iFirst.Approach.Offset) < std::abs(iSecond.Approach.Offset) ? iFirst : iSecond;
  int stays = 0;  // the same end of the bracket was kept that often
  for (int shot = 0; shot < MostShots; shot++) {
    if (best.Approach.Distance <= 1e-7 * iResolution) break;
    double share = iFirst.Approach.Offset / (iFirst.Approach.Offset - iSecond.Approach.Offset);
    if (isBracketed && stays > 2) share = 0.5;
    const double angle = iFirst.Angle + share * (iSecond.Angle - iFirst.Angle);
    if (!std::isfinite(angle) || angle == iFirst.Angle || angle == iSecond.Angle) break;
    const double reach = 1.05 * std::max(iFirst.Approach.Length, iSecond.Approach.Length) + iResolution;
    const std::vector<ZorGeodesicApproach> approaches = iFan.Shoot(angle, reach);
    const ZorGeodesicApproach* approach = Nearest(approaches, best.Approach.Length);
    if (!approach) return std::nullopt;
    const Aim next{angle, *approach};
    if (next.Approach.Distance < best.Approach.Distance) best = next;
    if (!isBracketed) {
      iFirst = iSecond;
      iSecond = next;
    } else if (next.Approach.Offset * iFirst.Approach.Offset < 0) {
      iSecond = iFirst;
      iFirst = next;
      stays = 0;
    } else {
      iFirst = next;
      stays++;
    }
  }
  // The distance stays when the point lies beyond a border, or the directions on both sides of a corner lead elsewhere.
  if (best.Approach.Distance > 0.1 * iResolution) return std::nullopt;
  return ZorGeodesicShot{iFan.GetDirection(best.Angle), best.Approach.Length, iFan.GetStart()};
}

static void SearchFan(const Fan& iFan, double iReach, double iResolution, std::optional<ZorGeodesicShot>& ioBest) {
  constexpr double step = Zor2PI / Directions;
  std::vector<std::vector<ZorGeodesicApproach>> approaches;
  for (int direction = 0; direction < Directions; direction++) approaches.push_back(iFan.Shoot(direction * step, iReach));
  struct Pair {
    Aim First, Second;
  };
  std::vector<Pair> pairs;
  for (int direction = 0; direction < Directions; direction++) {
    const auto& next = approaches[static_cast<std::size_t>((direction + 1) % Directions)];
    for (const ZorGeodesicApproach& first : approaches[static_cast<std::size_t>(direction)]) {
      const ZorGeodesicApproach* second = Nearest(next, first.Length);
      if (second && first.Offset * second->Offset <= 0 && std::abs(first.Length - second->Length) < 0.5 * iReach)
        pairs.push_back({{direction * step, first}, {(direction + 1) * step, *second}});
    }
  }
  // Short ways first: what can't be shorter than the best one needs no shot.
  std::ranges::stable_sort(pairs, {},
                           [](const Pair& pair) { return std::min(pair.First.Approach.Length, pair.Second.Approach.Length); });
  for (const Pair& pair : pairs) {
    if (ioBest && std::min(pair.First.Approach.Length, pair.Second.Approach.Length) > 1.2 * ioBest->Length) break;
    const std::optional<ZorGeodesicShot> shot = Narrow(iFan, pair.First, pair.Second, iResolution);
    if (shot && (!ioBest || shot->Length < ioBest->Length)) ioBest = shot;
  }
}

std::optional<ZorGeodesicShot> ZorFindGeodesicShot(const ZorGeodesicWalker& iWalker, const std::vector<ZorShellPlace>& iStarts,
                                                   const ZorMathPoint& iTarget, double iResolution) {
  std::optional<ZorGeodesicShot> best;
  for (int doubling = 0; doubling < Doublings && !best; doubling++)
    for (const ZorShellPlace& start : iStarts) {
      const ZorMathPoint from = start.Face->GetSurface()->EvalPoint(start.Param);
      ZorMathDirection normal;
      if (!start.Face->GetNormal(start.Param, normal)) continue;
      const ZorMathVector chord = iTarget - from;
      ZorMathVector along = chord - normal * (chord * normal);
      if (along.Norm() < 1e-6 * chord.Norm()) along = ZorMathPlane(from, normal).GetFirstDirection();
      const Fan fan(iWalker, start, along, iTarget);
      const double reach = FirstReach * std::pow(2, doubling) * chord.Norm();
      // Most often the way that sets out towards the point is the one.
      if (doubling == 0) {
        const std::vector<ZorGeodesicApproach> ahead = fan.Shoot(0, reach), beside = fan.Shoot(0.001, reach);
        if (!ahead.empty())
          if (const ZorGeodesicApproach* second = Nearest(beside, ahead[0].Length))
            if (const auto shot = Narrow(fan, {0, ahead[0]}, {0.001, *second}, iResolution);
                shot && (!best || shot->Length < best->Length))
              best = shot;
        // No other way can be much shorter than this one.
        if (best && best->Length < 1.05 * chord.Norm()) continue;
      }
      SearchFan(fan, reach, iResolution, best);
    }
  return best;
}

std::optional<ZorGeodesicShot> ZorRefineGeodesicShot(const ZorGeodesicWalker& iWalker, const ZorGeodesicShot& iNear,
                                                     const ZorMathPoint& iTarget, double iResolution) {
  const Fan fan(iWalker, iNear.Start, iNear.Direction, iTarget);
  const std::vector<ZorGeodesicApproach> ahead = fan.Shoot(0, 1.05 * iNear.Length),
                                         beside = fan.Shoot(0.001, 1.05 * iNear.Length);
  const ZorGeodesicApproach* first = Nearest(ahead, iNear.Length);
  const ZorGeodesicApproach* second = Nearest(beside, iNear.Length);
  return first && second ? Narrow(fan, {0, *first}, {0.001, *second}, iResolution) : std::nullopt;
}

ZorGeodesicPath ZorExtendGeodesic(const ZorGeodesicWalker& iWalker, const ZorGeodesicShot& iShot, double iBefore, double iAfter) {
  const double length = iShot.Length + std::max(iAfter, 0.0);
  if (iBefore <= 0) return iWalker.Walk(iShot.Start.Face, iShot.Start.Param, iShot.Direction, length);
  const ZorGeodesicPath back = iWalker.Walk(iShot.Start.Face, iShot.Start.Param, -iShot.Direction, iBefore);
  if (back.Pieces.empty()) return iWalker.Walk(iShot.Start.Face, iShot.Start.Param, iShot.Direction, length);
  return iWalker.Walk(back.EndFace, back.EndParam, -back.EndDirection, length + back.Length);
}
