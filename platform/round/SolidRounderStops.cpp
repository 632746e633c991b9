#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <algorithm>
#include <cmath>
#include <optional>

#include "round/CurvesThrough.h"
#include "round/SmallSystem.h"
#include "round/SolidRounderRun.h"

// Ends a strip before its contacts leave their faces, and before its tracks meet those of others.
bool SolidRounderRun::CutBack(int iChain, int iTip) {
  StripChain& chain = _Plan.Chains[iChain];
  const double radius = chain.Radius;
  gp_Vec vertex = _Solid.PointOf(chain.Tips[iTip].Vertex);
  chain.IsRefused = true;
  // Between a short strip and the end of another one no more than a fin would be left.
  constexpr double leastBeyondFin = 1.5;  // in radii
  if (_Progress.FindOpenEnd(_Solid.PointOf(chain.Tips[iTip].Vertex)) && _Solid.LengthOf(chain.Of) < leastBeyondFin * radius)
    return false;
  const auto findSpots = [&] {
    std::vector<StripSpot> spots = SpotsNear(chain.Way, vertex, 12 * radius);
    const double start = chain.Way.StartLength;
    if (start <= 0) return spots;
    // What lies beyond the place where the ball set out may be near, too. It didn't get there where it left that way only.
    std::erase_if(spots, [&](const StripSpot& iSpot) { return (LengthFrom(chain.Way, iSpot, false) < start) == (iTip == 1); });
    const auto awayFrom = [&](const StripSpot& iSpot) { return (iSpot.Point - vertex).Magnitude(); };
    const double atStart = spots.empty() ? 0 : awayFrom(iTip ? spots.front() : spots.back()) - 1e-6 * radius;
    if (std::ranges::none_of(spots, [&](const StripSpot& iSpot) { return awayFrom(iSpot) < atStart; })) spots.clear();
    return spots;
  };
  std::vector<StripSpot> spots = findSpots();
  if (spots.empty()) {  // the ball didn't get there
    vertex = (iTip ? chain.Way.Patches.back().Stations.back() : chain.Way.Patches.front().Stations.front()).Centre;
    spots = findSpots();
  }
  if (spots.size() < 2) return false;
  // Where the edge was divided its faces go on beyond that, and the strip with them.
  StripSpot atVertex;
  NearestSpot(spots, vertex, radius, atVertex);
  if (iTip == 0) std::ranges::reverse(spots);  // from the middle to the tip
  const auto isInside = [&](const StripSpot& iSpot) {
    for (int i = 0; i < 2; ++i) {
      const BallContact contact = ContactAt(chain.Way, iSpot, i);
      if (!_Solid.Net().IsInside(contact.Face, contact.Params, 1e-3 * radius)) return false;  // not where the next face begins
    }
    return true;
  };
  // A strip that is longer than its chain may lie on other faces beyond the chain's other end: these don't count.
  const auto isBesideChain = [&](const StripSpot& iSpot) {
    int count = 0;
    for (int i = 0; i < 2; ++i)
      count += std::ranges::any_of(chain.Of.Edges, [&](int iEdge) {
        return std::ranges::any_of(_Solid.Net().BordersOf(iEdge), [&](int iBorder) {
          return _Solid.Net().GetBorder(iBorder).Face == ContactAt(chain.Way, iSpot, i).Face;
        });
      });
    return count == 2 && isInside(iSpot);
  };
  const auto beside = std::ranges::find_if(spots, isBesideChain);
  std::size_t last = 0;
  for (std::size_t k = beside == spots.end() ? 0 : std::size_t(beside - spots.begin()); k < spots.size(); ++k) {
    if (!isInside(spots[k])) {
      if (last > 0) break;
    } else if (beside == spots.end() || isBesideChain(spots[k])) {
      last = k;
    }
  }
  StripSpot end = spots[last];
  if (last + 1 < spots.size() && spots[last + 1].Patch == end.Patch && spots[last + 1].Interval == end.Interval) {
    double outside = spots[last + 1].Share;
    for (int turn = 0; turn < 20; ++turn) {
      StripSpot middle = end;
      middle.Share = (end.Share + outside) / 2;
      (isInside(middle) ? end.Share : outside) = middle.Share;
    }
  }
  double back = LengthFrom(chain.Way, end, iTip == 1);
  back = std::max(back, LengthFrom(chain.Way, atVertex, iTip == 1) - radius);
  const auto givesWay = [&](const StripChain& iOther, int iOtherTip) {  // of two stops the longer strip's goes first
    return iOther.Tips[iOtherTip].How == StripFinish::Stop && _Solid.LengthOf(iOther.Of) < 0.99 * _Solid.LengthOf(chain.Of);
  };
  // Those that end at the same vertex, and stops near it: over an edge too short for the ball even the strip's own other end.
  for (const auto& [place, endings] : _Plan.Endings)
    for (const ChainEnd& other : endings) {
      const bool isSame = place == chain.Tips[iTip].Vertex, isOwn = other.Chain == iChain;
      if ((isOwn && other.Tip == iTip) || (!isOwn && givesWay(_Plan.Chains[other.Chain], other.Tip)) ||
          (!isSame && (_Plan.Chains[other.Chain].Tips[other.Tip].How != StripFinish::Stop ||
                       (_Solid.PointOf(place) - vertex).Magnitude() > 2 * radius)))
        continue;
      const BallStrip& way = _Plan.Chains[other.Chain].Way;
      std::vector<StripSpot> theirs = SpotsNear(way, _Solid.PointOf(place), 12 * radius), ours = spots;
      if (isOwn) {  // its ends alone: both halves meet in the middle anyway
        const auto isFarFrom = [&](int iEnd) {
          return [&, iEnd](const StripSpot& iSpot) {
            return LengthFrom(way, iSpot, iEnd == 1) > LengthFrom(way, iSpot, iEnd != 1) - radius;
          };
        };
        std::erase_if(theirs, isFarFrom(other.Tip));
        std::erase_if(ours, isFarFrom(iTip));
      }
      const std::vector<StripSpot> tracks[] = {OnTrack(_Solid.Net(), way, theirs, 0), OnTrack(_Solid.Net(), way, theirs, 1)};
      for (int i = 0; i < 2; ++i) {
        const std::vector<StripSpot> track = OnTrack(_Solid.Net(), chain.Way, ours, i);
        for (const std::vector<StripSpot>& theirTrack : tracks) {
          StripSpot own, their;
          if (NearestSpots(track, theirTrack, own, their, &vertex, 0.02 * radius) <= 0.02 * radius)
            back = std::max(back, LengthFrom(chain.Way, own, iTip == 1));
        }
      }
    }
  // The section there, or further in until it lies between the edge's own faces. An edge that fades out is left where it still is
  // just sharp enough for a stop that can be sewn, if it is anywhere.
  constexpr int mostTries = 48, fineTries = 24, halvings = 6;
  constexpr double noDepth = 0.002, safeDepth = 0.008, safeGap = 0.1;  // in radii; sewing moves things by 0.002
  const bool isSafe = _Solid.IsMarked(_Progress.Safe, chain.Of);
  const double leastDepth = isSafe ? safeDepth : safeDepth / 2, least = back + safeGap * radius;
  const auto placeAt = [&](double iBack) -> std::optional<StripPlace> {
    StripSpot spot;
    if (!SpotAt(chain.Way, iBack, iTip == 1, spot)) return {};
    const BallPatch& patch = chain.Way.Patches[spot.Patch];
    const BallStation station = Between(chain, patch.Stations[spot.Interval], patch.Stations[spot.Interval + 1], spot.Share);
    if (!station.IsGood() || !TraceStop(chain, station)) return {};
    return StripPlace{spot.Patch, spot.Interval, station};
  };
  const auto depthOf = [](const StripPlace& iPlace) {
    return 1 / std::cos(iPlace.Station.Normal[0].Angle(iPlace.Station.Normal[1]) / 2) - 1;
  };
  const auto isDeep = [&](const StripPlace& iPlace) { return depthOf(iPlace) > leastDepth; };
  std::optional<StripPlace> place;
  for (int tries = 0; tries < mostTries; ++tries) {
    const double before = back;
    back += (tries == 0 && !isSafe ? 0.3 * safeGap : tries < fineTries ? 0.1 : 0.4) * radius;  // contacts may lie far away
    const std::optional<StripPlace> next = placeAt(back);
    if (!next) continue;
    const bool isFading = place && !isDeep(*place);
    if (!place || isDeep(*next)) place = next;
    if (!isDeep(*place)) continue;
    double shallow = before;
    for (int turn = 0; turn < halvings && isFading; ++turn) {
      const double middle = (shallow + back) / 2;
      const std::optional<StripPlace> between = placeAt(middle);
      const bool isBetter = between && isDeep(*between);
      if (isBetter) place = between;
      (isBetter ? back : shallow) = middle;
    }
    break;
  }
  chain.Tips[iTip].IsRisky = place && (depthOf(*place) < safeDepth || back < least);
  chain.IsRefused = !place || depthOf(*place) < noDepth || !EndWay(chain, iTip, *place);
  return !chain.IsRefused;
}

BallStation SolidRounderRun::Between(const StripChain& iChain, const BallStation& iFrom, const BallStation& iTo,
                                     double iShare) const {
  return BallRoller(_Solid.Net(), iChain.Radius, iChain.Of.Sign).Between(iFrom, iTo, iShare);
}

// Where the section's plane meets an edge, if that is nearer than what is known.
bool SolidRounderRun::MeetSection(int iEdge, const BallStation& iStation, double& ioNearest, double& oParam) const {
  constexpr int samples = 64, halvings = 60;
  const gp_Vec centre = iStation.SectionCentre(), normal = iStation.SectionNormal();
  const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(iEdge));
  const auto fromCentre = [&](double iParam) { return gp_Vec(curve.Value(iParam).XYZ()) - centre; };
  const auto isAhead = [&](double iParam) { return fromCentre(iParam) * normal > 0; };
  const double step = (curve.LastParameter() - curve.FirstParameter()) / samples;
  bool isMet = false;
  for (int j = 0; j < samples; ++j) {
    double low = curve.FirstParameter() + step * j, high = low + step;
    const bool isLowAhead = isAhead(low);
    if (isLowAhead == isAhead(high)) continue;
    for (int turn = 0; turn < halvings; ++turn) (isAhead((low + high) / 2) == isLowAhead ? low : high) = (low + high) / 2;
    const double away = fromCentre(low).Magnitude();
    if (away >= ioNearest) continue;
    ioNearest = away;
    oParam = (low + high) / 2;
    isMet = true;
  }
  return isMet;
}

// The edge's border on the side of a contact. One contact may have left the edge's face for the next one: the fillet of another
// edge. -1 where the ball lies elsewhere.
int SolidRounderRun::BorderBeside(int iEdge, const BallStation& iStation, int iContact) const {
  const int own = _Solid.BorderOn(iEdge, iStation.On[iContact].Face),
            other = _Solid.BorderOn(iEdge, iStation.On[1 - iContact].Face);
  if (own >= 0 || other < 0) return own;
  for (const int border : _Solid.Net().BordersOf(iEdge))
    if (border != other && !_Solid.SmoothEdgesBetween(iStation.On[iContact].Face, _Solid.Net().GetBorder(border).Face).empty())
      return border;
  return -1;
}

// Where the section's plane meets the sharp edge that the ball rolls along.
bool SolidRounderRun::FindStopEdge(const StripChain& iChain, const BallStation& iStation, int& oEdge, double& oParam) const {
  double nearest = 20 * iChain.Radius;
  oEdge = -1;
  for (const int edge : iChain.Of.Edges) {
    const int first = BorderBeside(edge, iStation, 0), second = BorderBeside(edge, iStation, 1);
    if (first >= 0 && second >= 0 && first != second && MeetSection(edge, iStation, nearest, oParam)) oEdge = edge;
  }
  return oEdge >= 0;
}

// On a face, in a plane: from a contact to a point of a border. Empty where there is no such line, or where it leaves the face.
std::vector<gp_Pnt> SolidRounderRun::LineInPlane(const BallContact& iFrom, const gp_Pnt2d& iTo, const gp_Vec& iNormal,
                                                 double iSlack) const {
  constexpr int steps = 12, mostTurns = 20;
  std::vector<gp_Pnt> points;
  const gp_Vec start = _Solid.Net().Evaluate(iFrom.Face, iFrom.Params).Point,
               chord = _Solid.Net().Evaluate(iFrom.Face, iTo).Point - start;
  for (int j = 0; j <= steps; ++j) {
    const double share = double(j) / steps;
    gp_Pnt2d at(iFrom.Params.XY() * (1 - share) + iTo.XY() * share);
    const gp_Vec target = start + chord * share;
    for (int turn = 0; turn < mostTurns; ++turn) {
      const SurfacePoint point = _Solid.Net().Evaluate(iFrom.Face, at);
      const gp_Vec gap = target - point.Point;
      double rows[2][3] = {{point.U * iNormal, point.V * iNormal, gap * iNormal},
                           {point.U * chord, point.V * chord, gap * chord}};
      double step[2];
      if (!SolveSmallSystem(rows, step)) return {};
      at.Translate(gp_Vec2d(step[0], step[1]));
      if ((point.U * step[0] + point.V * step[1]).Magnitude() < 1e-10 * chord.Magnitude()) break;
    }
    const gp_Vec point = _Solid.Net().Evaluate(iFrom.Face, at).Point;
    if ((point - target).Magnitude() > 0.5 * chord.Magnitude() || !_Solid.Net().IsInside(iFrom.Face, at, iSlack)) return {};
    points.emplace_back(point.XYZ());
  }
  return points;
}

// From each contact to the sharp edge, by way of the edge between where the contact has left the edge's own face.
std::optional<SolidRounderRun::StopLines> SolidRounderRun::TraceStop(const StripChain& iChain,
                                                                     const BallStation& iStation) const {
  const gp_Vec normal = iStation.SectionNormal();
  const double slack = 2e-3 * iChain.Radius;
  int edge = -1;
  double param = 0;
  if (!FindStopEdge(iChain, iStation, edge, param)) return {};
  StopLines lines;
  lines.Corner = BRepAdaptor_Curve(_Solid.Net().GetEdge(edge)).Value(param);
  for (int i = 0; i < 2; ++i) {
    const int border = BorderBeside(edge, iStation, i);
    BallContact from = iStation.On[i];
    if (const int face = _Solid.Net().GetBorder(border).Face; face != from.Face) {
      int crossed = -1;
      double nearest = 20 * iChain.Radius, at = 0;
      for (const int between : _Solid.SmoothEdgesBetween(from.Face, face))
        if (MeetSection(between, iStation, nearest, at)) crossed = between;
      if (crossed < 0) return {};
      const BallContact place{face, _Solid.Net().ParamsOn(_Solid.BorderOn(crossed, face), at)};
      // A contact may lie just on the edge between, where nothing is left of the old face's width.
      if ((_Solid.Net().Evaluate(face, place.Params).Point - iStation.Point[i]).Magnitude() > 1e-4 * iChain.Radius)
        lines.Sides[i].push_back(
            LineInPlane(from, _Solid.Net().ParamsOn(_Solid.BorderOn(crossed, from.Face), at), normal, slack));
      from = place;
    }
    lines.Sides[i].push_back(LineInPlane(from, _Solid.Net().ParamsOn(border, param), normal, slack));
    if (std::ranges::any_of(lines.Sides[i], &std::vector<gp_Pnt>::empty)) return {};
    lines.Sides[i].front().front() = gp_Pnt(iStation.Point[i].XYZ());
  }
  return lines;
}

// Of the sharp edge between a stop and the chain's end, as the crow flies.
double SolidRounderRun::LengthLeftAt(const StripChain& iChain, int iTip) const {
  const BallStation& station = iTip ? iChain.Way.Patches.back().Stations.back() : iChain.Way.Patches.front().Stations.front();
  int edge;
  double param;
  if (!FindStopEdge(iChain, station, edge, param)) return 0;
  return BRepAdaptor_Curve(_Solid.Net().GetEdge(edge))
      .Value(param)
      .Distance(gp_Pnt(_Solid.PointOf(iChain.Tips[iTip].Vertex).XYZ()));
}

// The flat face between the strip's end and the edge that goes on sharp.
TopoDS_Face SolidRounderRun::MakeStop(StripChain& ioChain, int iTip) const {
  const BallStation& station = iTip ? ioChain.Way.Patches.back().Stations.back() : ioChain.Way.Patches.front().Stations.front();
  const std::optional<StopLines> lines = TraceStop(ioChain, station);
  return lines ? MakeStopFace(ioChain, iTip, *lines, station.SectionCentre(), station.Along) : TopoDS_Face();
}

TopoDS_Face SolidRounderRun::MakeStopFace(const StripChain& iChain, int iTip, const StopLines& iLines, const gp_Vec& iAt,
                                          const gp_Vec& iAlong) const {
  BRep_Builder make;
  const auto makeVertex = [&](const gp_Pnt& iPoint) {
    TopoDS_Vertex vertex;
    make.MakeVertex(vertex, iPoint, 1e-7);
    return vertex;
  };
  const TopoDS_Vertex corner = makeVertex(iLines.Corner);
  std::vector<TopoDS_Edge> ring{iChain.Tips[iTip].End.Edge};
  for (int i = 0; i < 2; ++i) {
    TopoDS_Vertex start = iChain.Tips[iTip].End.Corners[i];
    for (const std::vector<gp_Pnt>& points : iLines.Sides[i]) {
      const TopoDS_Vertex end = &points == &iLines.Sides[i].back() ? corner : makeVertex(points.back());
      TopoDS_Edge& line = ring.emplace_back();
      make.MakeEdge(line, CurveThrough(points, 0, 1), 1e-7);
      make.Add(line, start.Oriented(TopAbs_FORWARD));
      make.Add(line, end.Oriented(TopAbs_REVERSED));
      make.Range(line, 0, 1);
      start = end;
    }
  }
  // Convex: the stop looks to the strip. Concave: away from it.
  const double sense = (iTip ? -1 : 1) * -iChain.Of.Sign;
  return MakeFlatFace(iAt, iAlong * sense, ring);
}
