/*
 * Finds the parts of an edge that can carry a strip, as shares from 0 to 1, and turns them into
 * places to cut it. FindStretches asks where a ball has room, FindPartsOfOneKind where the angle
 * keeps its sign. Both take samples along the edge, narrow each change down by halving, then join
 * or drop what is too short. AddStretches converts the shares to curve parameters and notes which
 * pieces have room.
 */
#include "round/Stretches.h"

#include <BRepAdaptor_Curve.hxx>
#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "round/BallRoller.h"
#include "round/StripSpots.h"

// Where an opening lies between two contacts of balls on one face: as a share of the way, in its middle.
static std::optional<double> FindOpeningBetween(const FaceNet& iNet, const BallContact& iFrom, const BallContact& iTo) {
  if (iFrom.Face != iTo.Face) return {};
  const gp_XY from = iFrom.Params.XY(), way = iTo.Params.XY() - from;
  const double low[2] = {std::min(from.X(), from.X() + way.X()), std::min(from.Y(), from.Y() + way.Y())};
  const double high[2] = {std::max(from.X(), from.X() + way.X()), std::max(from.Y(), from.Y() + way.Y())};
  double first = 1, last = 0;
  iNet.VisitBorders(iFrom.Face, low, high, [&](int iBorder) {
    const std::vector<gp_Pnt2d>& points = iNet.GetLine(iBorder).Points;
    for (std::size_t k = 0; k + 1 < points.size(); ++k) {
      const gp_XY start = points[k].XY() - from, step = points[k + 1].XY() - points[k].XY();
      // The cross products tell on which side of the way a segment's ends lie, and equal signs
      // mean no crossing. For a way of (4, 0) and a segment from (1, -1) to (1, 1) they are -4 and
      // 4, the crossing is at (1, 0), and the share is 0.25.
      const double beside = way ^ start, beyond = way ^ (start + step);
      if ((beside > 0) == (beyond > 0)) continue;
      const double share = ((start + step * (beside / (beside - beyond))) * way) / way.SquareModulus();
      if (share <= 0 || share >= 1) continue;
      first = std::min(first, share);
      last = std::max(last, share);
    }
  });
  // An opening needs two different crossings. With one, first equals last, and with none they keep
  // their starting order of 1 and 0, so either way nothing is returned.
  return first < last ? std::optional((first + last) / 2) : std::nullopt;
}

// The roller comes by value, so the settings made here do not reach the caller's. Both balls must
// be good and no farther apart than the longest opening.
static bool RollsPastOpenings(BallRoller iRoller, const BallStation& iFrom, const BallStation& iTo) {
  const double radius = iRoller.GetRadius(), away = (iTo.Centre - iFrom.Centre).Magnitude();
  iRoller.LongestOpening = BallRoller::UsualOpening * radius;
  if (!iFrom.IsGood() || !iTo.IsGood() || away > iRoller.LongestOpening) return false;
  iRoller.IsPastAnyWall = true;
  iRoller.StaysOpen = true;
  iRoller.LongestWay = 2 * away + radius;
  const BallStrip way = iRoller.Roll(iFrom);
  const std::vector<StripSpot> spots = SpotsNear(way, iTo.Centre, radius);
  StripSpot there;
  // It is not enough to arrive within a hundredth of a radius of the other ball: the way must also
  // have crossed an opening.
  return !way.Openings.empty() && !spots.empty() && NearestSpot(spots, iTo.Centre, radius, there) < 0.01 * radius;
}

std::vector<Stretch> FindStretches(const SharpSolid& iSolid, int iEdge, double iRadius, const EdgeCorners& iCorners,
                                   const BallRoom& iRoom) {
  constexpr double step = 0.4, corner = 3, leastRest = 0.05;  // in radii
  constexpr int mostSteps = 400, halvings = 5;
  BallRoller roller(iSolid.Net(), iRadius, -iSolid.Net().KindOf(iEdge));
  roller.IsPastGrooves = iRoom.IsPastGrooves;
  BallStation ball;  // the last one
  const int border = iSolid.Net().BordersOf(iEdge)[0];
  // Besides its answer this leaves the ball tried in the variable above, which callers read right
  // afterwards. Shares known to have no ball are not tried from the edge again: past grooves the
  // ball is started beyond them, else an empty station stands for it.
  const auto fits = [&](double iRatio) {
    if (iRoom.WithoutBall && iRoom.WithoutBall->contains(iRatio)) {
      ball = iRoom.IsPastGrooves ? roller.StartBeyondGrooves(border, iRatio) : BallStation();
    } else {
      ball = roller.StartAtEdge(border, iRatio);
      if (iRoom.WithoutBall && !iRoom.IsPastGrooves && !ball.IsGood()) iRoom.WithoutBall->insert(iRatio);
    }
    // The ball tested is a little smaller than the real one, so that the faces it just touches do
    // not count as being in its way.
    return ball.IsGood() && (iRoom.IsInThinWall || iSolid.IsBallFree(ball.Centre, 0.99 * iRadius));
  };
  const double length = iSolid.LengthOf(iEdge) / iRadius;
  // An edge 3 radii long gets 8 samples. Short edges still get 4, and long ones no more than 400.
  const int count = std::clamp(int(std::ceil(length / step)), 4, mostSteps);
  // The first share must have room and the second none. The one with room is returned, so that the
  // limit errs to the inner side, by at most 1/32 of the starting distance.
  const auto findLimit = [&](double iIn, double iOut) {
    for (int turn = 0; turn < halvings; ++turn) {
      const double middle = (iIn + iOut) / 2;
      (fits(middle) ? iIn : iOut) = middle;
    }
    return iIn;
  };
  // In the end also short stretches count that lie between two places without room.
  const int parts = iCorners.IsAtStart || iCorners.IsAtEnd ? 1 : 3;
  std::vector<std::pair<double, bool>> places;
  BallStation former;
  // Samples lie in the middle of equal parts. The extra turn at the end has no sample of its own
  // and serves to look between the last one and the edge's end.
  for (int k = 0; k <= count; ++k) {
    const double ratio = (k + 0.5) / count;
    const bool hasRoom = k < count && fits(ratio);
    // Copied now, since further tries below overwrite the ball.
    const BallStation now = ball;
    // Two neighbouring samples may both have room while an opening lies between them. A place in
    // its middle is then tried as well, so that the gap is not passed over.
    for (int contact = 0; contact < 2 && hasRoom && k > 0 && places.back().second; ++contact)
      if (const auto share = FindOpeningBetween(iSolid.Net(), former.On[contact], now.On[contact])) {
        const double between = ratio - (1 - *share) / count;
        places.emplace_back(between, fits(between));
      }
    former = now;
    // Between two samples without room the thirds are tried, until one has room. With 4 samples,
    // between 0.125 and 0.375, these are about 0.208 and 0.292.
    for (int part = 1; part < parts && !hasRoom && (k == 0 || !places.back().second); ++part)
      if (const double between = ratio - (1 - double(part) / parts) / count; between > 0 && between < 1)
        places.emplace_back(between, fits(between));
    if (k < count) places.emplace_back(ratio, hasRoom);
  }
  std::vector<Stretch> stretches;
  double before = 0;
  bool isOpen = false;
  for (const auto& [ratio, hasRoom] : places) {
    // A stretch starts at 0 if the very first place has room, and reaches to 1 until a place
    // without room closes it.
    if (hasRoom && !isOpen) stretches.push_back({before == 0 ? 0 : findLimit(ratio, before), 1});
    if (!hasRoom && isOpen) stretches.back().To = findLimit(before, ratio);
    isOpen = hasRoom;
    before = ratio;
  }
  const auto ballAt = [&](double iRatio) { return fits(iRatio) ? ball : BallStation(); };
  // Going from the back, an erased stretch does not shift those still to be looked at, and a
  // joined one can be joined again with the one before it.
  for (std::size_t k = stretches.size(); iRoom.IsPastOpenings && k-- > 1;) {
    if (!RollsPastOpenings(roller, ballAt(stretches[k - 1].To), ballAt(stretches[k].From))) continue;
    stretches[k - 1].To = stretches[k].To;
    stretches.erase(stretches.begin() + std::ptrdiff_t(k));
  }
  if (!stretches.empty()) {
    // Near a corner the limit moves to the edge's end: on an edge of 20 radii a stretch from 0.1
    // starts 2 radii away, less than 3, and so begins at 0.
    if (iCorners.IsAtStart && stretches.front().From * length < corner) stretches.front().From = 0;
    if (iCorners.IsAtEnd && (1 - stretches.back().To) * length < corner) stretches.back().To = 1;
  }
  std::erase_if(stretches, [&](const Stretch& iStretch) {
    const double share = iStretch.To - iStretch.From;
    // Where the strip may go on beyond the edge, a stretch at an end is dropped just below 0.05
    // radii, and one over the whole edge stays however short it is.
    if (iRoom.MayGoOn && (iStretch.From == 0 || iStretch.To == 1)) return share < 1 && share * length < leastRest;
    return share * length < LeastStretch;
  });
  return stretches;
}

std::vector<Stretch> FindPartsOfOneKind(const SharpSolid& iSolid, int iEdge, double iRadius) {
  constexpr int samples = 64, halvings = 24;
  constexpr double noAngle = 5e-4;     // a strip narrows to a point there
  constexpr double leastAngle = 0.09;  // in the middle: less is hardly seen, and strips on it take long
  constexpr double noGap = 0.1;        // in radii
  const int border = iSolid.Net().BordersOf(iEdge)[0];
  // Angles within the small limit to either side of zero count as smooth, so that noise does not
  // flip the sign.
  const auto kindAt = [&](double iRatio) {
    const double angle = iSolid.Net().AngleAt(border, iRatio);
    return angle > noAngle ? 1 : angle < -noAngle ? -1 : 0;
  };
  const auto findLimit = [&](double iIn, double iOut, int iKind) {
    for (int turn = 0; turn < halvings; ++turn) {
      const double middle = (iIn + iOut) / 2;
      (kindAt(middle) == iKind ? iIn : iOut) = middle;
    }
    return iIn;
  };
  std::vector<Stretch> parts;
  int last = 0;
  for (int k = 0; k <= samples; ++k) {
    const double ratio = double(k) / samples, before = double(k - 1) / samples;
    const int kind = kindAt(ratio);
    if (kind == last) continue;
    // A change straight from one sign to the other closes the old part and opens a new one in the
    // same turn. At the first sample nothing is open yet, so its negative predecessor is not used.
    if (last != 0) parts.back().To = findLimit(before, ratio, last);
    if (kind != 0) parts.push_back({k == 0 ? 0 : findLimit(ratio, before, kind), 1});
    last = kind;
  }
  std::erase_if(parts, [&](const Stretch& iPart) {
    return std::abs(iSolid.Net().AngleAt(border, (iPart.From + iPart.To) / 2)) < leastAngle;
  });
  // As a share of the edge: at radius 2 and length 40 it is 0.005.
  const double least = noGap * iRadius / iSolid.LengthOf(iEdge);
  for (std::size_t k = 0; k < parts.size(); ++k) {
    if (k == 0 && parts[k].From < least) parts[k].From = 0;
    if (k + 1 == parts.size() && 1 - parts[k].To < least) parts[k].To = 1;
    // Neighbours this close meet in the middle of their gap. Their limits are then equal, and
    // AddStretches makes one cut of them.
    if (k > 0 && parts[k].From - parts[k - 1].To < least) parts[k].From = parts[k - 1].To = (parts[k].From + parts[k - 1].To) / 2;
  }
  return parts;
}

// The stretches must come in rising order. Number is the count of cuts before a piece: for 0 to
// 0.3 and 0.6 to 1 the cuts lie at 0.3 and 0.6, and the pieces with room are 0 and 2.
void AddStretches(const SharpSolid& iSolid, int iEdge, const std::vector<Stretch>& iStretches, Division& ioDivision) {
  const TopoDS_Edge& edge = iSolid.Net().GetEdge(iEdge);
  const BRepAdaptor_Curve curve(edge);
  const double first = curve.FirstParameter(), last = curve.LastParameter();
  std::vector<double> params;
  for (const Stretch& stretch : iStretches) {
    const double from = first + stretch.From * (last - first);
    // A start equal to the last cut adds none, as it would make a piece without length.
    if (stretch.From > 0 && (params.empty() || params.back() < from)) params.push_back(from);
    ioDivision.WithRoom.push_back({edge, int(params.size())});
    if (stretch.To < 1) params.push_back(first + stretch.To * (last - first));
  }
  if (!params.empty()) ioDivision.At.Bind(edge, params);
}
