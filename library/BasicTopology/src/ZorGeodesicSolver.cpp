#include "ZorGeodesicSolver.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "ZorShellTools.h"
#include "ZorSkinWays.h"

// Of the promising directions that many are narrowed down.
static constexpr std::size_t MostWindows = 8;
// Directions tried all round when nothing else leads there, at last those that see through a gap of half a degree, and how much
// longer than the shortest way a straight one may be.
static constexpr int Directions = 72, FineDirections = 720;
static constexpr double MostDetour = 1.5;
static constexpr int MostShots = 20;
// The smallest angle from a known way at which another winding is looked for, and how much is added to each such angle for the
// next one: a share of it, up to the widest gap.
static constexpr double ClosestWinding = 0.002, WindingSpread = 0.4, WidestGap = 0.15;

namespace {
// What a shot may be off that only tells on which side of the point it passes, as a share of its length.
constexpr double RoughError = 1e-8;

// Shots from one place, told apart by their angle.
class Fan {
 public:
  Fan(const ZorGeodesicWalker& iWalker, const ZorPlaceOnFace& iStart, const ZorMathDirection& iZero, const ZorMathPoint& iTarget)
      : _Walker(iWalker), _Start(iStart), _Target(iTarget), _Zero(iZero) {
    ZorMathDirection normal;
    iStart.Face->GetNormal(iStart.Param, normal);
    _Quarter = normal ^ iZero;
  }
  ZorMathDirection GetDirection(double iAngle) const { return _Zero * std::cos(iAngle) + _Quarter * std::sin(iAngle); }
  std::vector<ZorGeodesicApproach> Shoot(double iAngle, double iLength) const {
    return ZorGeodesicWalker::FindApproaches(_Walker.Walk(_Start.Face, _Start.Param, GetDirection(iAngle), iLength), _Target);
  }
  // Each approach with the edges that were crossed before it, told by one number.
  std::vector<std::pair<std::uint64_t, ZorGeodesicApproach>> ShootAndTell(double iAngle, double iLength) const {
    const ZorGeodesicPath path = _Walker.Walk(_Start.Face, _Start.Param, GetDirection(iAngle), iLength, RoughError);
    std::vector<std::pair<std::uint64_t, ZorGeodesicApproach>> told;
    std::uint64_t crossed = 0;
    double before = 0;
    auto piece = path.Pieces.begin();
    for (const ZorGeodesicApproach& approach : ZorGeodesicWalker::FindApproaches(path, _Target)) {
      for (; piece != path.Pieces.end() && before + piece->GetLength() < approach.Length; ++piece) {
        before += piece->GetLength();
        crossed = (crossed + (piece->ExitEdge ? piece->ExitEdge->GetPersistentTag() : 1)) * 0x9E3779B97F4A7C15u;
      }
      told.emplace_back(crossed, approach);
    }
    return told;
  }
  const ZorPlaceOnFace& GetStart() const { return _Start; }

 private:
  const ZorGeodesicWalker& _Walker;
  ZorPlaceOnFace _Start;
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
    // Between directions this close a corner must lie.
    if (shot > 4 && best.Approach.Distance > std::abs(iSecond.Angle - iFirst.Angle) * best.Approach.Length * 10) break;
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

// Directions that cross the same edges see the point move smoothly from one side to the other.
static void SearchFan(const Fan& iFan, const std::vector<double>& iAngles, double iReach, double iResolution,
                      std::optional<ZorGeodesicShot>& ioBest) {
  struct Sighting : Aim {
    double Step;  // to the farther of the neighbouring directions
  };
  std::map<std::uint64_t, std::vector<Sighting>> windows;
  for (std::size_t direction = 0; direction < iAngles.size(); direction++) {
    const double here = iAngles[direction], before = direction > 0 ? here - iAngles[direction - 1] : 0,
                 after = direction + 1 < iAngles.size() ? iAngles[direction + 1] - here : 0;
    for (const auto& [crossed, approach] : iFan.ShootAndTell(here, iReach))
      windows[crossed].push_back({{here, approach}, std::max(before, after)});
  }
  struct Pair {
    Aim First, Second;
    double Length;
    double Spread;  // between both directions: what the length may be off, as a share
  };
  std::vector<Pair> pairs;
  // From where a direction passes the point, what it misses leads there at the latest: no way near it is longer than both
  // together.
  const auto lengthWithGap = [](const Aim& aim) { return aim.Approach.Length + aim.Approach.Distance; };
  for (const auto& [crossed, aims] : windows) {
    const Sighting& best = *std::ranges::min_element(aims, {}, lengthWithGap);
    bool isBestBracketed = false;
    for (std::size_t aim = 0; aim + 1 < aims.size(); aim++) {
      const Sighting &here = aims[aim], &next = aims[aim + 1];
      const double gap = next.Angle - here.Angle, length = std::min(here.Approach.Length, next.Approach.Length);
      // Directions apart pass a point that lies between them no farther than they spread.
      const bool isBetween = here.Approach.Offset * next.Approach.Offset <= 0 &&
                             here.Approach.Distance + next.Approach.Distance <= 4 * gap * length + iResolution;
      if (gap > here.Step || !isBetween) continue;
      pairs.push_back({here, next, length, gap});
      isBestBracketed = isBestBracketed || &here == &best || &next == &best;
    }
    // A narrow window may hold a single direction, and the best way of a wide one may lie just beyond its last direction.
    if (!isBestBracketed && best.Approach.Distance < 1.5 * best.Step * best.Approach.Length)
      pairs.push_back({best, {best.Angle, {}}, best.Approach.Length, best.Step});
  }
  // Every way round a tube passes the point's end of it somewhere: the shortest come first.
  std::ranges::sort(pairs, {}, [&](const Pair& pair) { return lengthWithGap(pair.First); });
  if (pairs.size() > MostWindows) pairs.resize(MostWindows);
  for (Pair& pair : pairs) {
    if (ioBest && pair.Length > (1 + pair.Spread) * ioBest->Length) continue;
    if (pair.First.Angle == pair.Second.Angle) {
      constexpr double beside = 1e-4;
      const std::vector<ZorGeodesicApproach> approaches = iFan.Shoot(pair.First.Angle + beside, 1.05 * pair.Length);
      const ZorGeodesicApproach* const second = Nearest(approaches, pair.Length);
      if (!second) continue;
      pair.Second = {pair.First.Angle + beside, *second};
    }
    const std::optional<ZorGeodesicShot> shot = Narrow(iFan, pair.First, pair.Second, iResolution);
    if (shot && (!ioBest || shot->Length < ioBest->Length)) ioBest = shot;
  }
}

static std::optional<Fan> MakeFan(const ZorGeodesicWalker& iWalker, const ZorPlaceOnFace& iStart, const ZorMathVector& iTowards,
                                  const ZorMathPoint& iTarget) {
  ZorMathDirection normal;
  if (!iStart.Face->GetNormal(iStart.Param, normal)) return std::nullopt;
  ZorMathVector along = iTowards - normal * (iTowards * normal);
  const ZorMathPoint from = iStart.Face->GetSurface()->EvalPoint(iStart.Param);
  if (along.Norm() < 1e-6 * iTowards.Norm()) along = ZorMathPlane(from, normal).GetFirstDirection();
  return Fan(iWalker, iStart, along, iTarget);
}

// One straight leg: towards the point itself, else as the coarse way sets out.
static std::optional<ZorGeodesicShot> FindLeg(const ZorGeodesicWalker& iWalker, const std::vector<ZorPlaceOnFace>& iStarts,
                                              const ZorMathPoint& iTarget, double iResolution, const ZorSkinWays::Way* iWay) {
  std::optional<ZorGeodesicShot> best;
  for (const ZorPlaceOnFace& start : iStarts) {
    const ZorMathPoint from = start.Face->GetSurface()->EvalPoint(start.Param);
    const ZorMathVector chord = iTarget - from;
    const std::optional<Fan> fan = MakeFan(iWalker, start, iWay ? iWay->Start : chord, iTarget);
    if (!fan) continue;
    if (!iWay) {
      SearchFan(*fan, {-0.001, 0, 0.001}, 1.1 * chord.Norm(), iResolution, best);
      continue;
    }
    std::vector<double> angles;
    for (const double angle : {-0.12, -0.06, -0.03, -0.015, -0.005, 0.0, 0.005, 0.015, 0.03, 0.06, 0.12}) angles.push_back(angle);
    SearchFan(*fan, angles, 1.1 * iWay->Length, iResolution, best);
    if (best && best->Length < 1.02 * iWay->Length) return best;
  }
  return best;
}

static double LengthOf(const std::vector<ZorGeodesicShot>& iLegs) {
  double length = 0;
  for (const ZorGeodesicShot& leg : iLegs) length += leg.Length;
  return length;
}

// Round corners the shortest way is a taut string: straight legs from one to the next. Empty when a leg isn't found.
static std::vector<ZorGeodesicShot> FindTautLine(const ZorGeodesicWalker& iWalker, const ZorBody* iBody, const ZorSkinWays& iWays,
                                                 const ZorSkinWays::Way& iWhole, const std::vector<ZorPlaceOnFace>& iStarts,
                                                 const ZorMathPoint& iTarget, double iResolution) {
  std::vector<ZorGeodesicShot> legs;
  std::vector<ZorPlaceOnFace> starts = iStarts;
  for (std::size_t corner = 0; corner <= iWhole.Corners.size(); corner++) {
    const bool isLast = corner == iWhole.Corners.size();
    const ZorMathPoint end = isLast ? iTarget : iWhole.Corners[corner]->GetMathPoint();
    if (starts.empty()) return {};
    const ZorSkinWays::Way way = iWays.Find(starts[0].Face->GetSurface()->EvalPoint(starts[0].Param), end);
    const std::optional<ZorGeodesicShot> leg = FindLeg(iWalker, starts, end, iResolution, &way);
    if (!leg) return {};
    legs.push_back(*leg);
    if (!isLast) starts = ZorFindPlacesOnShell(iBody, iWhole.Corners[corner]);
  }
  return legs;
}

// A straight way that is shorter than the one known, or nothing. Round a tube there is one for each winding, and the longer the
// tube, the closer together they set out: the directions tried lie densest beside the known one, and beside the opposite one,
// which leaves the tube's end over its other side.
static std::optional<ZorGeodesicShot> FindShorterWinding(const ZorGeodesicWalker& iWalker,
                                                         const std::vector<ZorPlaceOnFace>& iStarts, const ZorMathPoint& iTarget,
                                                         const ZorMathVector& iKnown, double iLength, double iResolution) {
  std::vector<double> angles{0, ZorPI};
  for (double angle = ClosestWinding; angle < ZorPIBY2; angle += std::min(WindingSpread * angle, WidestGap))
    angles.insert(angles.end(), {-angle, angle, angle - ZorPI, ZorPI - angle});
  std::ranges::sort(angles);
  std::optional<ZorGeodesicShot> best;
  for (const ZorPlaceOnFace& start : iStarts)
    if (const std::optional<Fan> fan = MakeFan(iWalker, start, iKnown, iTarget))
      SearchFan(*fan, angles, iLength, iResolution, best);
  return best && best->Length < iLength - iResolution ? best : std::nullopt;
}

static std::vector<ZorGeodesicShot> FindGoodWay(const ZorGeodesicWalker& iWalker, const ZorBody* iBody,
                                                const std::vector<ZorPlaceOnFace>& iStarts, const ZorMathPoint& iTarget,
                                                double iResolution) {
  if (iStarts.empty()) return {};
  const ZorMathPoint from = iStarts[0].Face->GetSurface()->EvalPoint(iStarts[0].Param);
  // Most often the way that sets out towards the point is the one.
  if (const auto leg = FindLeg(iWalker, iStarts, iTarget, iResolution, nullptr))
    if (leg->Length < 1.05 * from.DistanceTo(iTarget)) return {*leg};

  // A coarse mesh sees round corners.
  const std::shared_ptr<const ZorSkinWays> ways = ZorSkinWays::Of(iBody);
  const ZorSkinWays::Way whole = ways->Find(from, iTarget);
  if (!(whole.Length < ZorMathInfinite)) return {};
  const std::optional<ZorGeodesicShot> straight = FindLeg(iWalker, iStarts, iTarget, iResolution, &whole);
  if (straight && (whole.Corners.empty() || straight->Length < 1.005 * whole.Length)) return {*straight};

  std::vector<ZorGeodesicShot> legs;
  if (!whole.Corners.empty()) legs = FindTautLine(iWalker, iBody, *ways, whole, iStarts, iTarget, iResolution);
  if (straight) return straight->Length <= 1.005 * LengthOf(legs) || legs.empty() ? std::vector{*straight} : legs;
  if (!legs.empty()) return legs;

  // The shortest way runs along a rim. A straight one may still lead there elsewhere.
  std::optional<ZorGeodesicShot> other;
  for (const int directions : {Directions, FineDirections}) {
    std::vector<double> angles;
    for (int direction = 0; direction <= directions; direction++) angles.push_back(direction * Zor2PI / directions);
    for (const ZorPlaceOnFace& start : iStarts)
      if (const std::optional<Fan> fan = MakeFan(iWalker, start, iTarget - from, iTarget))
        SearchFan(*fan, angles, MostDetour * whole.Length, iResolution, other);
    if (other) break;
  }
  return other ? std::vector{*other} : std::vector<ZorGeodesicShot>();
}

std::vector<ZorGeodesicShot> ZorFindGeodesic(const ZorGeodesicWalker& iWalker, const ZorBody* iBody,
                                             const std::vector<ZorPlaceOnFace>& iStarts, const ZorMathPoint& iTarget,
                                             double iResolution) {
  std::vector<ZorGeodesicShot> legs = FindGoodWay(iWalker, iBody, iStarts, iTarget, iResolution);
  if (legs.empty()) return legs;
  const ZorMathPoint from = iStarts[0].Face->GetSurface()->EvalPoint(iStarts[0].Param);
  // Each shorter way sees the next one better. None is shorter than the straight line in space.
  for (double length = LengthOf(legs); length > from.DistanceTo(iTarget) + iResolution; length = LengthOf(legs)) {
    const auto shorter = FindShorterWinding(iWalker, iStarts, iTarget, legs.front().Direction, length, iResolution);
    if (!shorter) break;
    legs = {*shorter};
  }
  return legs;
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

void ZorReversePieces(std::vector<ZorGeodesicPiece>& ioPieces) {
  for (std::size_t piece = ioPieces.size(); piece-- > 0;) {
    ZorGeodesicPiece& own = ioPieces[piece];
    own.ExitEdge = piece > 0 ? ioPieces[piece - 1].ExitEdge : nullptr;
    const double length = own.GetLength();
    std::ranges::reverse(own.Nodes);
    for (ZorGeodesicPiece::Node& node : own.Nodes) {
      node.Length = length - node.Length;
      node.First = {-node.First.U, -node.First.V};
    }
  }
  std::ranges::reverse(ioPieces);
}

ZorGeodesicPath ZorExtendGeodesic(const ZorGeodesicWalker& iWalker, const std::vector<ZorGeodesicShot>& iLegs, double iBefore,
                                  double iAfter) {
  ZorGeodesicPath whole;
  for (std::size_t leg = 0; leg < iLegs.size(); leg++) {
    ZorGeodesicShot shot = iLegs[leg];
    if (leg + 1 == iLegs.size()) shot.Length += std::max(iAfter, 0.0);
    if (leg == 0 && iBefore > 0) {
      const ZorGeodesicPath back = iWalker.Walk(shot.Start.Face, shot.Start.Param, -shot.Direction, iBefore);
      if (back.IsEndless) return back;
      if (!back.Pieces.empty()) shot = {-back.EndDirection, shot.Length + back.Length, {back.EndFace, back.EndParam}};
    }
    ZorGeodesicPath path = iWalker.Walk(shot.Start.Face, shot.Start.Param, shot.Direction, shot.Length);
    path.Length += whole.Length;
    path.Pieces.insert(path.Pieces.begin(), whole.Pieces.begin(), whole.Pieces.end());
    whole = std::move(path);
  }
  return whole;
}
