/*
 * Samples the path of a strip's ball into spots, finds where two such lines come nearest, turns
 * spots into lengths and back, and cuts a part out of a strip. A spot names its patch, an interval
 * between two stations and a share of it, so its point can be moved onto a track while its place
 * on the strip stays the same. Samples may go through that move before the search, whose answer is
 * a spot again. Lengths rest on each patch's running Length, with one entry for each station.
 */
#include "round/StripSpots.h"

#include <algorithm>
#include <iterator>

// The search divides by this too, to turn a share of one piece into a share of the interval. A
// place halfway between samples 3 and 4 gets 3/8 + 0.5/8 = 0.4375, so lists whose answer is used
// must be sampled this densely.
constexpr int SpotsPerInterval = 8;

std::vector<StripSpot> SpotsNear(const BallStrip& iStrip, const gp_Vec& iNear, double iReach) {
  std::vector<StripSpot> spots;
  for (std::size_t p = 0; p < iStrip.Patches.size(); ++p) {
    const BallPatch& patch = iStrip.Patches[p];
    // A kept interval gives nine samples, both stations included. The station between two kept
    // intervals thus appears twice, with share 1 and then with share 0.
    for (std::size_t k = 0; k + 1 < patch.Stations.size(); ++k) {
      const BallStation &from = patch.Stations[k], &to = patch.Stations[k + 1];
      const gp_Vec chord = to.Centre - from.Centre;
      // If both centres coincide the product is zero too, and the lower bound gives share 0
      // instead of a division by zero.
      const double share = std::clamp((iNear - from.Centre) * chord / std::max(1e-300, chord.SquareMagnitude()), 0.0, 1.0);
      if ((from.Centre + chord * share - iNear).Magnitude() > iReach) continue;
      const double length = patch.Length[k + 1] - patch.Length[k];
      for (int j = 0; j <= SpotsPerInterval; ++j) {
        const double at = double(j) / SpotsPerInterval;
        spots.push_back({int(p), k, at, CentreBetween(from, to, length, at)});
      }
    }
  }
  return spots;
}

// The face is read from the interval's first station alone, so the contact must stay on one face
// for the whole interval.
BallContact ContactAt(const BallStrip& iStrip, const StripSpot& iSpot, int iContact) {
  const BallPatch& patch = iStrip.Patches[iSpot.Patch];
  const BallStation &from = patch.Stations[iSpot.Interval], &to = patch.Stations[iSpot.Interval + 1];
  const double length = patch.Length[iSpot.Interval + 1] - patch.Length[iSpot.Interval];
  return {from.On[iContact].Face, ParamsBetween(from, to, iContact, length, iSpot.Share)};
}

std::vector<StripSpot> OnTrack(const FaceNet& iNet, const BallStrip& iStrip, std::vector<StripSpot> iSpots, int iContact) {
  for (StripSpot& spot : iSpots) {
    const BallContact contact = ContactAt(iStrip, spot, iContact);
    spot.Point = iNet.Evaluate(contact.Face, contact.Params).Point;
  }
  return iSpots;
}

namespace {

// The way from a spot to the next one.
struct SpotPiece {
  // Index of the sample where the piece starts; it ends at the next sample of the same list.
  std::size_t Spot;
  gp_Vec Way;
  double Length;
};

// Some that follow each other, and a ball round them.
struct SpotRun {
  std::vector<SpotPiece> Pieces;
  gp_Vec Centre;
  double Reach = 0;
  bool IsFartherFrom(const SpotRun& iOther, double iDistance) const {
    // The factor outweighs rounding, so that pairs just at the limit are still compared. With a
    // limit of 1e300 the square is infinite and nothing is left out.
    const double most = 1.000001 * (iDistance + Reach + iOther.Reach);
    return (Centre - iOther.Centre).SquareMagnitude() > most * most;
  }
};

std::vector<SpotRun> FindRuns(const std::vector<StripSpot>& iSpots) {
  constexpr std::size_t mostPieces = 16;
  std::vector<SpotRun> runs;
  for (std::size_t k = 0; k + 1 < iSpots.size(); ++k) {
    const StripSpot &from = iSpots[k], &to = iSpots[k + 1];
    // Samples of different intervals aren't joined, since the intervals need not be neighbours and
    // a line across the gap would give false crossings. A run may still hold pieces from both
    // sides of such a gap.
    if (from.Patch != to.Patch || from.Interval != to.Interval) continue;
    if (runs.empty() || runs.back().Pieces.size() == mostPieces) runs.emplace_back().Pieces.reserve(mostPieces);
    const gp_Vec way = to.Point - from.Point;
    runs.back().Pieces.push_back({k, way, way.Magnitude()});
  }
  for (SpotRun& run : runs) {
    // A run is begun only when a piece is there to go in, so there is a middle one. Adding the
    // length to the distance of a piece's start makes the ball hold its far end too.
    run.Centre = iSpots[run.Pieces[run.Pieces.size() / 2].Spot].Point;
    for (const SpotPiece& piece : run.Pieces)
      run.Reach = std::max(run.Reach, (iSpots[piece.Spot].Point - run.Centre).Magnitude() + piece.Length);
  }
  return runs;
}

}  // namespace

// Returns the plain distance, or 1e300 with both spots left as they were if no pair beats the
// limit. The spots found keep the Point of the sample before them; only Share is moved on to the
// nearest place.
double NearestSpots(const std::vector<StripSpot>& iFirst, const std::vector<StripSpot>& iSecond, StripSpot& oFirst,
                    StripSpot& oSecond, const gp_Vec* iNear, double iMost) {
  // Two true crossings 2 and 5 away from the point rank 0.02 and 0.05, so the first wins though
  // both distances are zero.
  const double weight = iNear ? 0.01 : 0;  // of the way to the point: crossings are sharper than that
  const gp_Vec near = iNear ? *iNear : gp_Vec();
  const std::vector<SpotRun> runs = FindRuns(iFirst), others = FindRuns(iSecond);
  // This bounds the rank, not the distance. It is raised by the largest addition that a place on
  // the first line can get, or else a pair nearer than iMost could be lost just for lying far from
  // the point.
  double best = iMost, nearest = 1e300;
  for (const SpotRun& run : runs)
    best = std::max(best, 1.000001 * (iMost + weight * ((run.Centre - near).Magnitude() + run.Reach)));
  const auto compare = [&](const SpotPiece& iOwn, const SpotPiece& iOther) {
    const gp_Vec &a = iOwn.Way, &b = iOther.Way, between = iFirst[iOwn.Spot].Point - iSecond[iOther.Spot].Point;
    const double most = 1.000001 * (best + iOwn.Length + iOther.Length);
    if (between.SquareMagnitude() > most * most) return;
    // The nearest points of two segments.
    const double aa = a * a, ab = a * b, bb = b * b, toA = between * a, toB = between * b, determinant = aa * bb - ab * ab;
    // The determinant falls with the squared sine of the angle between the pieces. Below about a
    // millionth of a radian, or with a piece of no length, it can't be divided by, and the middle
    // serves as a start.
    double first = determinant > 1e-12 * aa * bb ? std::clamp((ab * toB - bb * toA) / determinant, 0.0, 1.0) : 0.5;
    // Clamping one share moves the best place on the other piece, so the second is found from the
    // clamped first, and then the first once more from the second.
    const double second = std::clamp((toB + first * ab) / std::max(1e-300, bb), 0.0, 1.0);
    first = std::clamp((second * ab - toA) / std::max(1e-300, aa), 0.0, 1.0);
    const double distance = (between + a * first - b * second).Magnitude();
    const double rank = distance + weight * (iFirst[iOwn.Spot].Point + a * first - near).Magnitude();
    if (rank >= best) return;
    best = rank;
    nearest = distance;
    oFirst = iFirst[iOwn.Spot];
    oFirst.Share += first / SpotsPerInterval;
    oSecond = iSecond[iOther.Spot];
    oSecond.Share += second / SpotsPerInterval;
  };
  // Most are far away, from each other or from the point.
  std::vector<const SpotRun*> close;
  for (const SpotRun& own : runs) {
    // The least that the way to the point adds anywhere on this run. The other line has to come
    // within what remains of the best rank; as that only falls, the list of close runs stays
    // sufficient while pairs are compared.
    const double least = weight * ((own.Centre - near).Magnitude() - own.Reach);
    if (least > 1.000001 * best) continue;
    close.clear();
    for (const SpotRun& other : others)
      if (!own.IsFartherFrom(other, best - std::max(0.0, least))) close.push_back(&other);
    for (const SpotPiece& piece : own.Pieces)
      for (const SpotRun* const other : close)
        for (const SpotPiece& otherPiece : other->Pieces) compare(piece, otherPiece);
  }
  return nearest;
}

// The point becomes a line of two samples, a billionth of the size long. They need the same patch
// and interval to be joined to a piece.
double NearestSpot(const std::vector<StripSpot>& iSpots, const gp_Vec& iPoint, double iSize, StripSpot& oSpot) {
  StripSpot other;
  return NearestSpots(iSpots, {{0, 0, 0, iPoint}, {0, 0, 1, iPoint + gp_Vec(1e-9 * iSize, 0, 0)}}, oSpot, other);
}

// With patches 10 and 6 long, a spot 4 into the second lies 14 from the start and 2 from the end.
double LengthFrom(const BallStrip& iStrip, const StripSpot& iSpot, bool iIsFromEnd) {
  const BallPatch& patch = iStrip.Patches[iSpot.Patch];
  const double at =
      patch.Length[iSpot.Interval] + iSpot.Share * (patch.Length[iSpot.Interval + 1] - patch.Length[iSpot.Interval]);
  double length = iIsFromEnd ? patch.Length.back() - at : at;
  const int count = int(iStrip.Patches.size()), step = iIsFromEnd ? 1 : -1;
  for (int p = iSpot.Patch + step; p >= 0 && p < count; p += step) length += iStrip.Patches[p].Length.back();
  return length;
}

// Lengths outside the patch aren't clamped but go on from its first or last interval: with
// stations at 0, 2 and 5, length 3 gives interval 1 and share 1/3, length 6 gives share 4/3. The
// interval must have some length, as it is divided by.
StripSpot SpotOnPatch(const BallStrip& iStrip, int iPatch, double iLength) {
  const BallPatch& patch = iStrip.Patches[iPatch];
  std::size_t k = 0;
  while (k + 2 < patch.Length.size() && patch.Length[k + 1] < iLength) ++k;
  const double length = patch.Length[k + 1] - patch.Length[k], share = (iLength - patch.Length[k]) / length;
  return {iPatch, k, share, CentreBetween(patch.Stations[k], patch.Stations[k + 1], length, share)};
}

bool SpotAt(const BallStrip& iStrip, double iLength, bool iIsFromEnd, StripSpot& oSpot) {
  const int count = int(iStrip.Patches.size());
  double rest = iLength;
  int p = iIsFromEnd ? count - 1 : 0;
  // A length that just uses up a patch goes on to the next, and at the strip's very end there is
  // none. From the end of patches 10 and 6 long, 8 leaves 2 in the first patch, which is 8 from
  // its start.
  for (; p >= 0 && p < count && rest >= iStrip.Patches[p].Length.back(); p += iIsFromEnd ? -1 : 1)
    rest -= iStrip.Patches[p].Length.back();
  if (p < 0 || p >= count) return false;
  oSpot = SpotOnPatch(iStrip, p, iIsFromEnd ? iStrip.Patches[p].Length.back() - rest : rest);
  return true;
}

// From rim to rim, and not only up to it.
static bool IsPassing(const BallStrip& iStrip, const BallStrip::Opening& iOpening) {
  constexpr double beside = 0.1;  // in radii
  const auto isOnTrack = [&](const gp_Vec& iRim) {
    return std::ranges::any_of(iStrip.Patches, [&](const BallPatch& iPatch) {
      for (std::size_t k = 0; k + 1 < iPatch.Stations.size(); ++k)
        for (const int contact : {0, 1}) {
          const gp_Vec &from = iPatch.Stations[k].Point[contact], way = iPatch.Stations[k + 1].Point[contact] - from;
          const double share = std::clamp((iRim - from) * way / std::max(1e-300, way.SquareMagnitude()), 0.0, 1.0);
          if ((from + way * share - iRim).Magnitude() < beside * iPatch.Stations[k].Radius) return true;
        }
      return false;
    });
  };
  // Each rim has to lie by one of the two tracks, but not all by the same one.
  return std::ranges::all_of(iOpening.Rims, isOnTrack);
}

BallStrip PartOf(const BallStrip& iStrip, const StripPlace* iFrom, const StripPlace* iTo) {
  const int count = int(iStrip.Patches.size());
  const int first = iFrom ? iFrom->Patch : 0, last = iTo ? iTo->Patch : count - 1;
  // On a ring, the part that passes the place where it was begun.
  const auto isAhead = [&] {
    return iTo->Interval > iFrom->Interval ||
           (iTo->Interval == iFrom->Interval && (iTo->Station.Centre - iFrom->Station.Centre) * iFrom->Station.Along > 0);
  };
  // If both places are the same, neither is ahead, and the part is the whole ring.
  const bool isRound = iFrom && iTo && (last < first || (last == first && !isAhead()));
  BallStrip result;
  result.Contacts = iStrip.Contacts;
  result.IsFlat = iStrip.IsFlat;
  result.Ends[0] = iFrom ? BallEnd::Limit : iStrip.Ends[0];
  result.Ends[1] = iTo ? BallEnd::Limit : iStrip.Ends[1];
  result.StartLength = iStrip.StartLength;
  if (iFrom) {
    const BallPatch& patch = iStrip.Patches[iFrom->Patch];
    // Takes off the length up to the station before the cut, and then the step from there to the
    // ball at the cut.
    result.StartLength -= LengthFrom(iStrip, {iFrom->Patch, iFrom->Interval, 0, {}}, false) +
                          BallStep(patch.Stations[iFrom->Interval], iFrom->Station);
  }
  if (!iFrom) result.EndBorder[0] = iStrip.EndBorder[0];
  if (!iTo) result.EndBorder[1] = iStrip.EndBorder[1];
  // A part that passes the start may visit its first patch twice, at first from iFrom to the
  // patch's end and at last up to iTo. From patch 1 of three round to patch 1 the order is 1, 2,
  // 0, 1, hence one turn more than there are patches.
  for (int turn = 0, p = first; turn <= count; ++turn, p = (p + 1) % count) {
    const BallPatch& old = iStrip.Patches[p];
    const bool isFirst = turn == 0 && iFrom, isLast = iTo && p == last && (turn > 0 || !isRound);
    BallPatch piece;
    const auto add = [&](const BallStation& iStation) {
      const double step = piece.Stations.empty() ? 0 : BallStep(piece.Stations.back(), iStation);
      // A cut may fall on a station. Adding both would leave an interval of almost no length, by
      // which shares can't be divided.
      if (piece.Stations.empty() || step > 1e-6 * iStation.Radius) piece.Append(iStation, step);
    };
    if (isFirst) add(iFrom->Station);
    // From interval 2 to interval 5 of one patch these are stations 3, 4 and 5, between the balls
    // at the two cuts.
    for (std::size_t k = isFirst ? iFrom->Interval + 1 : 0; k < old.Stations.size() && !(isLast && k > iTo->Interval); ++k)
      add(old.Stations[k]);
    if (isLast) add(iTo->Station);
    // Where the ring was begun both sides lie on the same faces: one patch, else a sliver may remain.
    if (piece.Stations.size() > 1 && !result.Patches.empty()) {
      BallPatch& before = result.Patches.back();
      const BallStation &end = before.Stations.back(), &start = piece.Stations.front();
      bool isOne = true;
      for (int i = 0; i < iStrip.Contacts; ++i)
        isOne = isOne && end.On[i].Face == start.On[i].Face && end.On[i].Params.Distance(start.On[i].Params) < 1e-6;
      if (isOne) {
        // The first station is left out because the patch before already ends there; the steps are
        // taken from the piece's own lengths.
        for (std::size_t k = 1; k < piece.Stations.size(); ++k)
          before.Append(piece.Stations[k], piece.Length[k] - piece.Length[k - 1]);
        piece = {};
      }
    }
    if (piece.Stations.size() > 1) result.Patches.push_back(piece);
    if (p == last && (turn > 0 || !isRound)) break;
  }
  // Tested against the part and not the whole strip, so an opening is dropped if one of its rims
  // was cut away.
  std::ranges::copy_if(iStrip.Openings, std::back_inserter(result.Openings),
                       [&](const BallStrip::Opening& iOpening) { return IsPassing(result, iOpening); });
  return result;
}
